#pragma once
#include "dsp/blocks/mixing/MixWithDirection.h"
#include "dsp/blocks/mixing/StereoMixer.h"
#include "effects/analog/impulse/ResponseKernels.h"
#include "effects/analog/impulse/ResponseSet.h"
#include "platform/FileRef.h"
#include "platform/ObjectHandOver.h"
#include "platform/Worker.h"
#include <mutex>

inline namespace vxdsp {

// Convolves a mono input with an impulse response that moves from sample to sample, as from a turning loudspeaker. The
// modulation input chooses a place on the cycle of a response set, 0 to 1, and neighbouring responses are blended.
// Silent until a set is loaded; a new one fades in after the old one has faded out.
//
// Setters and processing belong to the audio thread. A subclass may make its own responses: it overrides LoadIRThread
// and calls StopLoading first thing in its destructor.
class CDynIR : public CGen
{
public:
    // iOutputs: one or two. bAdd: adds to the outputs and doesn't overwrite them.
    CDynIR(CProcData& procData, int iOutputs, bool bAdd, char const* pLoaderName = nullptr);
    ~CDynIR() override { StopLoading(); }

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetModulation;
    using CGen::SetOutput;
    void SetInput(long, float* pBuffer) override { m_pInput = In(pBuffer); }
    void SetOutput(long lChannel, float* pBuffer) override;
    void SetModulation(long, float* pBuffer) override { m_pModulation = In(pBuffer); }
    void Reset() override;
    void Process() override;
    void TickleMemory() // any thread
    {
        m_bTickle = true;
        m_Loader.Request();
    }

    void SetLevel(float fLevel) { m_fLevel = fLevel; }
    void SetInputInterleave(int iStep); // convolves only every so many samples: for inputs without treble
    // How far the second output is ahead on the cycle, in turns. Without effect on sets of middle and side. Sets of one
    // channel add a quarter turn at full width.
    void SetAngleOffset(float fTurns) { m_fAngleOffset = fTurns; }
    void SetMSBasisWidth(float fWidth); // 0: mono, 1: full; sets of middle and side: up to 2

    // The files that may be chosen, each with its level. Not the audio thread; answers the number for SelectIR.
    int AddIR(const CFileRef& file, float fLevel);
    void SelectIR(int iFile); // any thread
    void LoadIR(const CFileRef& file, float fLevel) { SelectIR(AddIR(file, fLevel)); }
    void TriggerLoadIR() // any thread: loads once more
    {
        m_bLoad = true;
        m_Loader.Request();
    }
    void WaitOffline() const { m_Loader.WaitOffline(); }
    bool IRLoaded() const { return m_Loader.IsIdle(); } // nothing loads and nothing waits to be loaded

protected:
    static constexpr long kChunk = 64; // samples that are convolved together
    struct TBlends
    {
        int m_aiFrom[kChunk], m_aiTo[kChunk]; // numbers of two responses
        float m_afShares[kChunk];             // of the second
    };
    // Chooses the responses for places on the cycle. A place counts responses: from 0 to below their number.
    virtual void IRForChannelAndIdx(const CResponseSet& set, const float* pPlaces, TBlends& blends, long lCount) const;
    virtual void LoadIRThread(); // makes a set and publishes it
    void Publish(std::unique_ptr<const CResponseSet> pSet)
    {
        m_pNewest = pSet.get();
        m_Sets.Publish(std::move(pSet));
    }
    void StopLoading() { m_Loader.Stop(); }

private:
    struct TOutput
    {
        float* m_pBuffer;
        CAlignedBuffer<float> m_Sums, m_Scratch;
    };
    struct TSource
    {
        CFileRef m_File;
        float m_fLevel;
    };

    void Work();
    const CResponseSet* TakeSet();
    void SetMixerLevels(const CResponseSet& set);
    float AngleOffset(const CResponseSet& set) const;
    void MakeRoom(long lFrames);
    void Convolve(const CResponseSet& set, long lFrames);
    void ConvolveOutputs(const CResponseSet& set, int iOutput, int iEnd, long lFirst, const float* pLevels,
                         const float* pPlaces, long lCount);

    const bool m_bAdd;
    const long m_lMaxResponse;
    std::vector<TOutput> m_vOutputs;
    CStereoMixer m_StereoMixer;
    CMixWithDirection m_DirectionMixer;
    float* m_pInput = m_pNullBuf;
    float* m_pModulation = m_pNullBuf;

    float m_fLevel = 1.0f, m_fAngleOffset = 0.0f, m_fWidth = 1.0f;
    bool m_bWidthChanged = true;
    long m_lInterleave = 1;
    TAddResponse* m_pAddWide = nullptr; // null: not for this processor or this interleave
    float m_fSmoothing;

    long m_lNext = 0;     // frame of the block at which the next sample is convolved
    long m_lRead = 0;     // the block's place in the sums
    long m_lSounding = 0; // frames from there on that hold sound; all later ones are 0
    float m_fPlayedLevel = 0.0f, m_fPlayedOffset = 0.0f;

    TObjectHandOver<CResponseSet> m_Sets;
    std::mutex m_SourceMutex;
    std::vector<TSource> m_vSources;
    TShared<int> m_iSource{ -1 };
    TShared<bool> m_bLoad{ false }, m_bTickle{ false };
    const CResponseSet* m_pNewest = nullptr; // used by the loader, which alone deletes sets
    CWorker m_Loader;                        // last: everything else is there when it starts
};
}
