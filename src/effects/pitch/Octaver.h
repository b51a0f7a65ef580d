#pragma once
#include "analysis/pitch/AKFAnalyzer.h"
#include "dsp/filters/Biquad.h"
#include "dsp/glide/Glide.h"
#include "effects/distortion/WaveShaper.h"
#include <memory>
#include <vector>

inline namespace vxdsp {

// Adds one and two octaves below a single voice. A square wave at half the tracked pitch switches the sound's polarity,
// always at zero crossings; a tube warms the result. Settings of channel -1 are for all.
class COctaver : public CGen
{
public:
    COctaver(CProcData& procData, long lChannels);

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lChannel, float* pBuffer) override;
    void SetOutput(long lChannel, float* pBuffer) override;
    void Reset() override;
    void Process() override;
    long GetLatency() override;

    // From 0 to 100
    void SetDirectVol(long lChannel, float f);
    void SetOct1Vol(long lChannel, float f);
    void SetOct2Vol(long lChannel, float f);
    void SetTubeDrive(long lChannel, float f);

    void SetLPF0Cutoff(long lChannel, float fHz); // of the sound that tracker and dividers get
    void SetLPF1Cutoff(long lChannel, float fHz); // of the first octave
    void SetLPF2Cutoff(long lChannel, float fHz); // of the second octave

private:
    static constexpr long kPiece = 512;

    struct TChannel
    {
        explicit TChannel(CProcData& procData);
        void Reset();
        void Process(float const* pIn, float* pOut, long lFrames);
        void Divide(float fPitch, long lFrames);

        float *m_pInput = m_pNullBuf, *m_pOutput = nullptr;
        CAlignedBuffer<float> m_First{ kPiece }, m_Second{ kPiece };
        CBiquad m_LowPass, m_FirstLowPass, m_SecondLowPass;
        CAKF_Analyzer m_Tracker;
        float m_fPitch = 0.0f, m_fState = 0.0f; // the tracker's answers for the current piece
        CWaveShaper m_Tube;
        CGlide m_DirectVol, m_FirstVol, m_SecondVol, m_TubeVol;

        float m_fTracked = 0.0f, m_fPhase = 0.0f, m_fLast = 0.0f; // cycles a sample, cycles, the last sample
        bool m_bSquare = false, m_bAccepted = true; // the square wave: now, and when it last switched a divider
        bool m_bFirst = false, m_bSecond = false;   // the dividers
    };
    template <class F> void For(long lChannel, F&& set);

    CProcData m_Context;
    std::vector<std::unique_ptr<TChannel>> m_vChannels;
};
}
