#pragma once
#include "framework/Gen.h"
#include "platform/AlignedBuffer.h"
#include "platform/Shared.h"
#include <vector>

inline namespace vxdsp {

// Plays its input backwards in segments, faded at their edges. Two segments make a ring that is
// written forwards while the mirrored position is read. The segments can be steered to start at a musical moment.
class CReverser : public CGen
{
public:
    CReverser(CProcData& procData, long lChannels, float fMaxMs = 16000.0f); // the longest segment

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lChannel, float* pBuffer) override;
    void SetOutput(long lChannel, float* pBuffer) override;
    void Reset() override; // carried out by the next block
    void Process() override;

    // A channel of -1: all
    virtual void SetDelay(long lChannel, float fMilliseconds);       // segment length
    virtual void SetDelaySmooth(long lChannel, float fMilliseconds); // how long the glide to a new length takes
    virtual void SetDry(long lChannel, float fPercent);
    virtual void SetWet(long lChannel, float fPercent);
    virtual void SetSyncPoint(long lFrames); // a segment shall start in lFrames frames; -1: no sync
    virtual void SetSyncPhase(float fPhase); // jumps to this place in a segment, 0 to 1

private:
    struct TChannel
    {
        TShared<long> m_lTarget, m_lSyncPoint{ -1 }; // ring length to reach; frames until the sync
        TShared<float> m_fSmoothing, m_fDry{ 1.0f }, m_fWet{ 1.0f }, m_fPhase{ -1.0f };
        float *m_pIn = m_pNullBuf, *m_pOut = nullptr;
        CAlignedBuffer<float> m_Ring;
        double m_dLength = 0.0; // two segments, gliding
        long m_lWrite = 0;
        // The parts of the ring written since the last reset: from 0 to m_lValid, and from m_lValidFrom to m_lValidTo.
        // The rest reads as silence, so that a reset needn't clear a long ring.
        long m_lValid = 0, m_lValidFrom = 0, m_lValidTo = 0;
        // Sync in progress: frames left and the write position at its end; the present write position and its step per
        // frame
        long m_lSyncLeft = 0, m_lSyncTarget = 0;
        double m_dSyncPos = 0.0, m_dSyncStep = 0.0;
    };
    template <class F> void ForEachChannel(long lChannel, F&& f);
    void StartSync(TChannel& c, long lFrames);
    static void Store(TChannel& c, long lPos, float f);
    void Process(TChannel& c, bool bReset);

    std::vector<TChannel> m_vChannels;
    const float m_fMaxMs;
    long m_lFade; // frames at each edge of a segment
    TShared<bool> m_bReset{ true };
};
}
