#pragma once
#include "analysis/notes/PartialTracker.h"
#include "dsp/glide/Glide.h"
#include "dsp/spectral/AnalyzerBand.h"
#include "dsp/spectral/LevelMeter.h"
#include "framework/BasicFX.h"

inline namespace vxdsp {

// Listens for acoustic feedback: a loud tone without harmonics that lasts, or highs that clip. In the mode kProtect it
// then mutes the output.
class CFeedbackDetectFX final : public CBasicFX
{
public:
    enum EMode : int { kOff, kDetect, kProtect };
    enum EState : int { kOK, kClipping, kSines, kFeedback, kBlocked }; // only rises until a reset
    static constexpr long kMaxChannels = 8;

    CFeedbackDetectFX(float fFs, long lChannels);

    void SetMode(EMode eMode); // a change starts the detection anew
    void Reset() override      // any thread
    {
        m_bResetPending = true;
        m_eState = kOK;
    }
    long OnProcess(TProcessInfo* pInfo) override;
    EState GetState() const { return m_eState; }

private:
    static constexpr long kStep = 512; // frames between two checks of the tones

    struct TClipping // of a channel
    {
        void Process(float const* pIn, long lFrames, float fDecay, long lPatience);
        float m_fMax = 0.0f, m_fMin = 0.0f, m_fScore = 0.0f;
        long m_lSinceMax = 0, m_lSinceMin = 0;
        bool m_bAtExtreme = false;
    };

    void StartAnew();
    void Listen(float* const* ppInputs, long lFrames);
    bool HighsAreLoud();
    bool IsToneAlone();
    void JudgeTones();

    CProcData m_ProcData;
    CAnalyzerBand m_Highs, m_Lows;
    CPartialTracker m_Tracker;
    CLevelMeter m_Meter;
    float m_aMono[kStep];
    std::array<TClipping, kMaxChannels> m_aClipping;
    CGlide m_Gain;

    EMode m_eMode = kOff;
    TShared<EState> m_eState{ kOK };
    TShared<bool> m_bResetPending{ true };
    long m_lLeft = kStep;                // frames until the next check
    float m_afLevels[2];                 // dB, the latest first
    long m_lFalling = 0, m_lLasting = 0; // frames for which the level has fallen, and a tone has counted as feedback
};
}
