#pragma once
#include "dsp/blocks/delay/DelayHead.h"
#include "dsp/glide/Glide.h"
#include "framework/Gen.h"
#include "platform/AlignedBuffer.h"
#include <vector>

inline namespace vxdsp {

// A delay of up to six seconds whose time glides and can be modulated, and whose echoes may pass a chain of other nodes
// before they are heard and fed back. Channel -1 stands for all channels. Belongs to the audio thread.
class CDelayExtFB : public CGen
{
public:
    // The nodes belong to the caller and have to live as long. With nodes a delay lasts at least a block.
    CDelayExtFB(CProcData& procData, long lChannels, long lNodes = 0, CGen** ppNodes = nullptr);

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetModulation;
    using CGen::SetOutput;
    void SetInput(long lChannel, float* pBuffer) override;
    void SetOutput(long lChannel, float* pBuffer) override;
    void SetModulation(long lChannel, float* pBuffer) override; // a value per control block; null: none
    virtual void SetLFO(long lChannel, float* pBuffer);         // likewise
    void Reset() override;
    void Process() override;
    void Start() override;
    void Stop() override;

    virtual bool HasExtFBModule() const { return !m_vNodes.empty(); }
    virtual void SetExtFBModule(long lNodes, CGen** ppNodes); // a chain with a null pointer changes nothing
    virtual void SetDelay(long lChannel, float fMs);
    virtual void SetDelaySmooth(long lChannel, float fMs); // 90 % of the way in this time
    virtual void SetFeedback(long lChannel, float fGain);  // -1 to 1
    virtual void SetFeedbackSmooth(long lChannel, float fMs);
    virtual void SetLFOIntensity(long lChannel, float fSamples);
    virtual void SetModIntensity(long lChannel, float fSamples);
    virtual void SetDry(long lChannel, float fPercent);
    virtual void SetWet(long lChannel, float fPercent);
    virtual void SetWetSmooth(long lChannel, float fMs);

private:
    static constexpr long kPiece = 512;

    struct TChannel
    {
        explicit TChannel(long lLongest) : m_Line(lLongest) {}
        CInterpolatedDelayLine m_Line;
        CDelayHead m_Head;
        long m_lDelay = 0;      // samples, to which the head moves
        float m_fWeight = 1.0f; // smoothing weight of the head, per frame
        CGlide m_Feedback, m_Wet;
        float m_fDry = 1.0f, m_fLfoDepth = 0.0f, m_fModDepth = 1.0f;
        float *m_pIn = m_pNullBuf, *m_pOut = nullptr, *m_pLfo = nullptr, *m_pMod = nullptr;
    };

    template <class F> void ForEach(long lChannel, F&& f);
    void MoveHead(TChannel& channel);
    void Write(TChannel& channel, const float* pEcho, long lFrom, long lFrames);

    std::vector<TChannel> m_vChannels;
    std::vector<CGen*> m_vNodes;
    long m_lWrite = 0;
    bool m_bFresh = true; // nothing was played since the reset
    CAlignedBuffer<float> m_Way, m_Echo;
};
}
