#pragma once
#include "analysis/stretch/timing/Groove.h"
#include "analysis/stretch/timing/Slicer.h"
#include "dsp/glide/TakeOver.h"
#include "dsp/oscillators/modulation/TempoSync.h"
#include "effects/pitch/VoiceShifter.h"

inline namespace vxdsp {

// A voice that plays later where the groove says so, at its own pitch
class CSwungVoice final : public CVoiceShifter
{
public:
    CSwungVoice(float fFs, long lInputs, long lOutputs, CBasicFXHost* pHost, long lMaxFrames);
    void SetGroove(TGroove const& groove);
    void SetPlace(double dPlace, double dStep) // of the next frame of the output, in pairs of notes
    {
        m_dPlace = dPlace;
        m_dStep = dStep;
    }

private:
    void MakeShifts(float* pShifts, long lBlocks) override;

    TGroove m_Groove;
    double m_dPlace = 0.0, m_dStep = 0.0;
};

// Gives straight playing a swing and accents, in time with the song. A voice is bent, a beat is cut into slices.
class CSashay final : public CBasicFX, private CTempoClock
{
public:
    CSashay(float fFs, long lInputs, long lOutputs, CBasicFXHost* pHost, long lMaxFrames);
    void SetGroove(TGroove const& groove);
    void SetGrainSize(float fMilliseconds) { m_Voice.Coefficients(CVoiceShifter::kGrainSize, fMilliseconds); }
    void SetBeat(bool bBeat); // true: a beat; false: a voice
    long Latency(bool bBeat) { return bBeat ? m_Slicer.GetLatency() : m_Voice.GetProcessDelay(); }
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

private:
    static constexpr long kMaxFrames = 512;
    bool OtherIsNeeded(double dStep);
    void Play(bool bBeat, TProcessInfo* pInfo, double dPlace, double dStep, TRamp const* pAccents);
    void FadeToOther(TProcessInfo* pInfo, float* const* ppOther);

    TGroove m_Groove;
    bool m_bBeat = false;
    CSwungVoice m_Voice;
    CSlicer m_Slicer;
    bool m_bPlaysBeat = false; // the engine that is heard
    CTakeOver m_Other;         // the engine that isn't heard plays only while this runs
    std::vector<float> m_vOther[2];
    CGlide m_aAccents[2]; // of the first and the second note
};
}
