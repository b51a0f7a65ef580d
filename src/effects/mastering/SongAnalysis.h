#pragma once
#include "effects/mastering/MasteringStages.h"
#include "platform/AlignedBuffer.h"
#include <functional>
#include <stop_token>

inline namespace vxdsp {

// Listens to a whole song and finds out how the mastering stages have to treat it. Meant for a thread of its own; has
// stages of its own, and overwrites the song.
class CSongAnalysis
{
public:
    struct TSong
    {
        float* m_ap[2];
        long m_lFrames;
    };
    struct TResult
    {
        TMasteringFindings m_Findings;
        std::unique_ptr<CMatchEQFX::CSpecData> m_pSpectrum;
    };

    // The progress is told as a number from 0 to 1
    CSongAnalysis(float fFs, TSong song, std::stop_token stop, std::function<void(float)> progress);
    bool Run(TResult& result); // false when it was stopped

private:
    static constexpr long kMaxFrames = 1024;
    static constexpr float kMaxGain = 24.0f; // dB: no song needs more

    template <class F> void ForBlocks(long lFrames, F&& f); // calls f(first frame, frames) for each block
    template <class F> float Loudness(const TSong& song, F&& treat);
    void FadeEnds();
    float Correlation(float fWidth);
    float FindWidth();
    void Match();
    void FindGains(TMasteringFindings& findings);
    void FindLimiterGain(TMasteringFindings& findings);
    float LoudnessAt(float fMacro);

    const float m_fFs;
    const TSong m_Song;
    std::stop_token m_Stop;
    std::function<void(float)> m_Progress;
    double m_dDone = 0.0; // runs over the song so far
    CMasteringStages m_Stages;
    CProcData m_ProcData; // for the meters
    CAlignedBuffer<float> m_aBlock[2];
    float* m_ap[2];
};
}
