/*
 * Sends the sound in place through overdrive, distortion, phaser and modulation delay, one after
 * the other, with at most one of the first two and one of the last two switched on. Set turns the
 * settings into coefficients for all four, including those that are off, and Process decides from
 * the same settings which have to run. An effect that was switched off runs on for 0.2 s, so that
 * it can fade out.
 */
#include "instruments/vela2/Vela2FX.h"
#include <algorithm>

inline namespace vxdsp {

using S = TVela2FXSettings;

CVela2FX::CVela2FX(float fFs, long lChannels, long lMaxFrames, TAudioBusFormat eFormat, float const* pfAngles)
    : m_fFs(fFs), m_Overdrive(fFs, lChannels), m_Distortion(fFs, lChannels),
      m_Phaser(fFs, lChannels, lChannels, lMaxFrames, eFormat),
      m_ModDelay(fFs, lChannels, lChannels, lMaxFrames, pfAngles)
{
    // Coefficients come before Reset, which already processes a frame with them.
    SetDistortion();
    SetModulation();
    Reset();
}

void CVela2FX::Set(S const& s)
{
    m_Settings = s;
    SetDistortion();
    SetModulation();
}

void CVela2FX::SetDistortion()
{
    // At 2 dB both formulas give m_fTone, so nothing jumps there. At 1 dB, 2000 Hz and a rate of
    // 48000 Hz the result is 0.5 * (2000 + 24000) = 13000 Hz.
    const S& s = m_Settings;
    // Below 2 dB: the less gain, the more of the highs pass
    const float fTone =
        s.m_fGain > 2.0f ? s.m_fTone : 0.5f * (s.m_fGain * s.m_fTone + (2.0f - s.m_fGain) * 0.5f * m_fFs);
    const auto set = [&](CDistortion& unit, bool bOn, float fOutput) {
        unit.Coefficients(bOn ? s.m_fGain : 0.0f, std::clamp(fTone, 20.0f, 20000.0f), fOutput, 0.0f);
        unit.SetWet(bOn && s.m_fGain != 0.0f ? 1.0f : 0.0f);
    };
    set(m_Overdrive, s.m_lDistortion == S::kSoft, -3.5f);
    set(m_Distortion, s.m_lDistortion == S::kHard, -6.0f);
}

void CVela2FX::SetModulation()
{
    const S& s = m_Settings;
    // bFlanger is also true for the phaser, but the delay's mix is 0 then.
    const bool bFlanger = s.m_lModulation != S::kChorus, bPhaser = s.m_lModulation == S::kPhaser;
    m_ModDelay.Coefficients({ .m_fMix = bPhaser ? 0.0f : s.m_fIntensity,
                              .m_fDepth = 10.0f,
                              .m_Rates = { s.m_fRate, 1.0f, s.m_fRate, 1.0f },
                              .m_fFeedback = bFlanger ? 60.0f : 0.0f,
                              .m_fPhaseSpread = bFlanger ? 90.0f : 180.0f,
                              .m_fAllpassFreqL = 100.0f,
                              .m_fAllpassFreqR = 100.0f });
    // The mix is full at an intensity of 25; above that only the feedback grows. Intensity 10
    // gives mix 20 and feedback 10, intensity 40 gives 50 and 40.
    const float fPhaser = bPhaser ? s.m_fIntensity : 0.0f;
    m_Phaser.Coefficients({ .m_fRate1 = s.m_fRate,
                            .m_fRate2 = 1.0f,
                            .m_fFeedback = fPhaser,
                            .m_fSweepStart = 400.0f,
                            .m_fSweepStop = 8000.0f,
                            .m_fStages = 6.0f,
                            .m_fPhaseSpread = 90.0f,
                            .m_fMix = std::min(2.0f * fPhaser, 50.0f) });
}

void CVela2FX::Process(TProcessInfo* pInfo)
{
    const S& s = m_Settings;
    const bool bDistorts = s.m_fGain != 0.0f, bModulates = s.m_fIntensity != 0.0f;
    // The order is that of the chain, and also the index into m_alLeft.
    const std::pair<CBasicFX*, bool> aEffects[] = { { &m_Overdrive, bDistorts && s.m_lDistortion == S::kSoft },
                                                    { &m_Distortion, bDistorts && s.m_lDistortion == S::kHard },
                                                    { &m_Phaser, bModulates && s.m_lModulation == S::kPhaser },
                                                    { &m_ModDelay, bModulates && s.m_lModulation != S::kPhaser } };
    for (size_t i = 0; i < 4; ++i) {
        auto [pEffect, bOn] = aEffects[i];
        long& lLeft = m_alLeft[i];
        // While an effect is on, the count is filled up again in each call. At 48000 Hz it is 9600
        // frames: with blocks of 512, 18 more are processed after switching off, and the 19th is
        // skipped.
        lLeft = bOn ? long(0.2f * m_fFs) : std::max(lLeft - pInfo->m_lFrames, 0L);
        if (lLeft > 0)
            pEffect->Process(pInfo);
    }
}

void CVela2FX::Reset() { Settle({ &m_Overdrive, &m_Distortion, &m_Phaser, &m_ModDelay }); }

void CVela2FX::BeginFromSilence() { Settle({ &m_Overdrive, &m_Distortion }); }

// Resets effects and runs them for a frame of silence, so that they glide when they are switched on later
void CVela2FX::Settle(std::initializer_list<CBasicFX*> effects)
{
    // One float per channel is enough, as the block is a single frame long. Input and output are
    // the same buffers.
    float aSilence[8] = {};
    float* apSilence[8];
    for (size_t c = 0; c < 8; ++c)
        apSilence[c] = aSilence + c;
    TProcessInfo silence(0, 1, apSilence, apSilence);
    for (CBasicFX* p : effects) {
        p->Reset();
        p->Process(&silence);
    }
}
}
