/*
 * Sweeps a resonant filter over one or two channels. For each block, OnProcess copies the input
 * and the key signal, Move turns the key into an envelope, runs the LFO and writes a cutoff
 * position per frame, and the wet signal then passes in place through m_Pre, RunFilter and m_Post
 * before output gain and dry signal are applied. Positions are steps in m_vTunings, a table that
 * the constructor fills for the sample rate. Coefficients stores converted settings that the other
 * methods read, and Reset starts the channels from them.
 */
#include "effects/filters/AutoFilter.h"
#include "dsp/RangeCheck.h"
#include "dsp/Units.h"
#include <cmath>
#include <limits>
#include <stdexcept>

inline namespace vxdsp {

// Ratio between the level that triggers and the one that releases. With a threshold of -20 dB, or
// 0.1, a trigger needs a follower above 0.1 and the release starts at about 0.05, so a level that
// wavers around the threshold doesn't trigger again and again.
static constexpr float kHysteresis = 0.501187f; // 6 dB
// Added to the key and inside the state-variable filter, so that silence settles at this tiny
// value and doesn't decay into denormal numbers, which are slow on many processors.
static constexpr float kNoDenormals = 1e-10f;

// Indexed by EDistortion, so the rows must keep that enum's order. The gain multiplies the drive
// in SetDistortions.
static constexpr struct { CWaveShaper::eWSType m_eType; float m_fGain; } kDistortions[CAutoFilter::kNumDistortions] = {
    { CWaveShaper::kLinCube, 1.0f },          { CWaveShaper::k5thSoftClip, 0.7943282f }, { CWaveShaper::k9thSoftClip, 1.0f },
    { CWaveShaper::k13thSoftClip, 1.1220185f }, { CWaveShaper::kTube, 0.7079458f },      { CWaveShaper::kTanh, 3.1622777f },
    { CWaveShaper::kSine, 0.8912509f },
};

// Runs while the base class's arguments are evaluated, so a bad layout throws before anything is
// built. One input to two outputs passes, two inputs to one output throw.
static long CheckedOutputs(long lInputs, long lOutputs)
{
    if (lOutputs > 2 || (lInputs != 1 && lInputs != lOutputs))
        throw std::invalid_argument("configuration issue");
    return lOutputs;
}

// The unnamed last argument is ignored: the base class gets kMaxFrames instead. The state-variable
// filter runs three times per frame up to 60 kHz and once above. m_fCutoffWeight gives a time
// constant of 1 / 44.1 s, about 23 ms, at any sample rate.
CAutoFilter::CAutoFilter(float fFs, long lInputs, long lSideChains, long lOutputs, CBasicFXHost* pHost, long)
    : CBasicFX(fFs, lInputs, CheckedOutputs(lInputs, lOutputs), pHost, kMaxFrames), m_ProcData(kMaxFrames, fFs, 0.01f),
      m_vTunings(size_t(kSteps + 1)), m_Sync(fFs), m_Pre(m_ProcData), m_Post(m_ProcData),
      m_iOversampling(fFs <= 60000.0f ? 3 : 1), m_fCutoffWeight(-std::expm1(-44.1f / fFs))
{
    m_lNumKeys = lSideChains;
    const double dRate = 44100.0 / double(fFs);
    for (size_t j = 0; j < m_vTunings.size(); ++j) {
        // Steps are spaced evenly in pitch: entry 0 is 20 Hz, 512 is 632 Hz and 1024 is 20 kHz.
        // The cap keeps tan() away from its pole at half the sample rate; at 32 kHz it holds the
        // top entries at 15040 Hz.
        const double dHz = std::min(20.0 * std::pow(10.0, 3.0 * double(j) / double(kSteps)), 0.47 * double(fFs));
        const double w = M_PI * dHz / double(fFs), t = std::tan(w);
        double dPole = (t - 1.0) / (t + 1.0);
        // The pole turns positive above a quarter of the sample rate, where t exceeds 1. There it
        // is pulled back towards 0, for 20 kHz at a rate of 44.1 kHz by a factor of 5.
        if (dPole > 0.0)
            dPole /= 1.0 + dHz * dRate * 0.0002;
        constexpr double k = 0.00056982413; // 0.7^20.94395: at 0.35 of the sample rate m_fExtra is 0.5
        // For low frequencies, a ladder stage has a gain of m_fInput * 1.3 / (1 + pole), the 1.3
        // coming from the 0.3 in RunFilter. As 0.77 * 1.3 is about 1, the stage passes bass
        // unchanged; the two numbers belong together.
        m_vTunings[j] = { float(dPole), float((dPole + 1.0) * 0.77 / (1.0 + dHz * dRate * 3.3333333e-6)),
                          float(k / (std::pow(2.0 * dHz / double(fFs), 20.94395) + k)),
                          float(2.0 * std::sin(w / double(m_iOversampling))) };
    }
    for (long c = 0; c < lOutputs; ++c) {
        for (CAlignedBuffer<float>* p : { &m_aKey[c], &m_aDry[c], &m_aWet[c], &m_aPosition[c] })
            p->Allocate(size_t(kMaxFrames));
        // The shapers keep these pointers and work in place, so m_aWet must not be allocated again
        // later.
        for (CWaveShaper* p : { &m_Pre, &m_Post }) {
            p->SetInput(c, m_aWet[c].data());
            p->SetOutput(c, m_aWet[c].data());
        }
    }
    for (CWaveShaper* p : { &m_Pre, &m_Post })
        p->EnableLevelComp(false);
    for (CGlide* p : { &m_Dry, &m_Output, &m_Resonance, &m_Fatness, &m_LfoDepth, &m_EnvelopeDepth })
        p->SetLength(CGlide::Frames(20.0f, fFs));
    m_fFollowerRelease = Weight(100.0f);
    SetDistortions(kClassic, kClassic);
    // Converts the defaults, because the processing loops expect m_Settings in converted units and
    // not in percent.
    Coefficients({});
}

float CAutoFilter::Weight(float fMilliseconds) const { return SmoothingWeight(fMilliseconds, m_fFs); }

// Takes the amounts from m_Settings, so new amounts must be stored before the call. The curves are
// remembered, which lets Coefficients repeat the call with them. A curve out of range becomes
// curve 0.
void CAutoFilter::SetDistortions(int iPre, int iPost)
{
    const auto valid = [](int i) { return i >= 0 && i < kNumDistortions ? i : 0; };
    const struct
    {
        CWaveShaper& m_Shaper;
        int m_iCurve;
        float m_fAmount;
    } aSides[] = { { m_Pre, valid(iPre), m_Settings.m_fPreDistortion },
                   { m_Post, valid(iPost), m_Settings.m_fPostDistortion } };
    m_aCurves[0] = aSides[0].m_iCurve;
    m_aCurves[1] = aSides[1].m_iCurve;
    for (const auto& side : aSides) {
        const bool bOn = side.m_fAmount > 0.0f;
        side.m_Shaper.SetType(kDistortions[side.m_iCurve].m_eType);
        // An amount of 0 switches to the dry path alone, since the curve would bend the signal
        // even without extra drive.
        side.m_Shaper.SetDryScale(bOn ? 0.0f : 1.0f);
        side.m_Shaper.SetWetScale(bOn ? 1.0f : 0.0f);
        // With a gain of 1, an amount of 100 gives cbrt(2 * 0.5) - 1 = 0, and 400 gives cbrt(2.5)
        // - 1, about 0.36.
        side.m_Shaper.SetInputScale(
            std::cbrt((1.0f + 0.01f * side.m_fAmount) * kDistortions[side.m_iCurve].m_fGain * 0.5f) - 1.0f);
    }
}

// Expects settings in the units of TSettings. Passing m_Settings back in would convert the values
// twice, because some of them are overwritten here with their converted form.
long CAutoFilter::Coefficients(const TSettings& settings, bool bKeepLfoSmoothing)
{
    CRangeCheck clamp;
    TSettings& s = m_Settings = settings;
    s.m_fPreDistortion = clamp(s.m_fPreDistortion, 0.0f, 400.0f);
    s.m_fPostDistortion = clamp(s.m_fPostDistortion, 0.0f, 400.0f);
    // Must follow the two lines above, as it reads the clamped amounts from m_Settings.
    SetDistortions(m_aCurves[0], m_aCurves[1]);
    s.m_fCutoff = clamp(s.m_fCutoff, 0.0f, 100.0f);
    s.m_iMode = int(clamp(float(s.m_iMode), float(kLP6), float(kNoFilter)));
    s.m_iWaveform = int(clamp(float(s.m_iWaveform), kSawUp, kRandom));
    // Maps percent to the LFO's phase range: 50 becomes 0, so the pulse is high for half the
    // cycle, and 25 becomes -0.5, a quarter of it.
    s.m_fPulseWidth = 0.02f * clamp(s.m_fPulseWidth, 0.0f, 100.0f) - 1.0f;
    s.m_fLfoRateByEnvelope = 0.01f * clamp(s.m_fLfoRateByEnvelope, 0.0f, 100.0f);
    s.m_fSustain = 0.009f * clamp(s.m_fSustain, 0.0f, 100.0f); // 100 % is kTop
    s.m_fEnvelopeDynamic = 0.01f * clamp(s.m_fEnvelopeDynamic, 0.0f, 100.0f);
    s.m_fSyncPhase = clamp(s.m_fSyncPhase, -180.0f, 180.0f) / 180.0f;
    // 100 % becomes 4 and the limit of 200 % becomes 8. RunFilter treats the part above 3, or 75
    // %, separately.
    m_Resonance.Set(0.04f * clamp(s.m_fResonance, 0.0f, 200.0f));
    m_Fatness.Set(0.01f * clamp(s.m_fFatness, 0.0f, 100.0f));
    m_Output.Set(GainFromDb(clamp(s.m_fOutput, -100.0f, 20.0f)));
    m_Dry.Set(0.01f * s.m_fDry);
    // Depths are in steps of the tuning table, so 100 % moves the cutoff by 1023 steps, nearly its
    // whole length.
    m_LfoDepth.Set(0.01f * clamp(s.m_fLfoDepth, 0.0f, 100.0f) * float(kSteps - 1));
    m_EnvelopeDepth.Set(0.01f * clamp(s.m_fEnvelopeDepth, -100.0f, 100.0f) * float(kSteps - 1));

    m_fPhaseOffset = clamp(s.m_fStereoPhase, -180.0f, 360.0f) / 180.0f;
    const float fRate = clamp(s.m_fLfoHz, 0.0001f, 10000.0f) * 0.01f * clamp(s.m_fLfoScale, 50.0f, 200.0f);
    // A cycle is 2 long, from -1 to 1. At 1 Hz and 44.1 kHz the step is about 0.000045, which
    // makes 44100 frames per cycle.
    m_fLfoStep = 2.0f * fRate / m_fFs;
    if (s.m_bSynced)
        m_Sync.SetLfoRate(-s.m_iNoteValue, 1.0f);
    // Above 20 Hz the smoothing time shrinks to a fifth of a cycle, 2 ms at 100 Hz, because a
    // fixed 10 ms would flatten a fast LFO.
    if (!bKeepLfoSmoothing)
        m_fLfoWeight = Weight(s.m_bSynced || fRate <= 20.0f ? 10.0f : 200.0f / fRate);

    const float fFade = clamp(s.m_fLfoFadeMs, -10000.0f, 10000.0f);
    m_fFadeStart = fFade < 0.0f ? 1.0f : 0.0f;
    m_fFadeTarget = 1.0f - m_fFadeStart;
    m_fFadeWeight = Weight(std::abs(fFade));
    m_fThreshold = GainFromDb(clamp(s.m_fThreshold, -400.0f, 0.0f));
    m_fAttack = Weight(clamp(s.m_fAttackMs, 0.0f, 10000.0f));
    m_fDecay = Weight(clamp(s.m_fDecayMs, 0.0f, 10000.0f));
    m_fReleaseWeight = Weight(clamp(s.m_fReleaseMs, 0.0f, 10000.0f));
    // From a resonance of 60 on, the filter may sing for ever: songs rely on it
    m_lRegionGate = !s.m_bRegionGate          ? 0
                    : s.m_fResonance >= 60.0f ? std::numeric_limits<long>::max()
                                              : long(0.5f * m_fFs);
    return clamp.Status();
}

// Jumps all glides to their targets and restarts envelope, LFO and filters from the present
// settings. Cutoff and fade start at their final values, so nothing sweeps in after a reset.
void CAutoFilter::Reset()
{
    for (CGlide* p : { &m_Dry, &m_Output, &m_Resonance, &m_Fatness, &m_LfoDepth, &m_EnvelopeDepth })
        p->Jump();
    for (int c = 0; c < 2; ++c) {
        m_aChannels[c] = {};
        m_aChannels[c].m_dPhase = double(m_Settings.m_fSyncPhase);
        m_aChannels[c].m_fCutoff = CutoffOf(c);
        m_aChannels[c].m_fFade = m_fFadeTarget;
    }
    // The new object doesn't know the note value, so the rate has to be set again.
    m_Sync = CLfoSync(m_fFs);
    if (m_Settings.m_bSynced)
        m_Sync.SetLfoRate(-m_Settings.m_iNoteValue, 1.0f);
    m_Pre.Reset();
    m_Post.Reset();
    m_bJustReset = true;
}

float CAutoFilter::CutoffOf(long lChannel) const
{
    const float fSpread = lChannel == 0 ? m_Settings.m_fStereoSpread : -m_Settings.m_fStereoSpread;
    return 10.24f * (m_Settings.m_fCutoff + fSpread);
}

// A linear congruential generator that relies on unsigned overflow. The seed is part of the
// channel, so copying it makes the other channel draw the same values.
float CAutoFilter::NextRandom(TChannel& c)
{
    c.m_uSeed = c.m_uSeed * 1664525u + 1013904223u;
    return float(int32_t(c.m_uSeed)) / 2147483648.0f;
}

// Wraps a phase to the range from -1 to below 1
static double WrapPhase(double d) { return d - 2.0 * std::floor(0.5 * (d + 1.0)); }

// Runs envelope and LFO, and finds the cutoffs that follow from them
void CAutoFilter::Move(TChannel& channel, long lChannel, const float* pKey, long lFrames, TRamp const& lfoDepth,
                       TRamp const& envelopeDepth)
{
    // The loop works on a copy that is written back at the end; until then, the member holds the
    // state from before the block.
    TChannel c = channel;
    const TSettings& s = m_Settings;
    const float fStep = s.m_bSynced ? m_Sync.m_fPhaseIncrement : m_fLfoStep, fCutoff = CutoffOf(lChannel);
    float* const pPosition = m_aPosition[lChannel].data();
    for (long i = 0; i < lFrames; ++i) {
        // NaN fails the comparison and counts as silence, like absurdly large values. Otherwise
        // the follower could never recover from them.
        const float fLevel = std::abs(pKey[i]), fKey = fLevel < 1e15f ? fLevel + kNoDenormals : kNoDenormals;
        // Rises at once and falls smoothly with the 100 ms release.
        c.m_fFollower = fKey > c.m_fFollower ? fKey : c.m_fFollower + m_fFollowerRelease * (fKey - c.m_fFollower);
        // A trigger is possible from the release stage alone, so a held sound triggers once. The
        // level must fall to the lower limit before the next trigger.
        if (c.m_eStage == kRelease && c.m_fFollower > m_fThreshold) {
            c.m_eStage = kAttack;
            c.m_fFade = m_fFadeStart;
            if (s.m_bRetrigger) {
                c.m_fRandom = NextRandom(c);
                c.m_dPhase = -1.0;
            }
        } else if (c.m_eStage != kRelease && c.m_fFollower <= kHysteresis * m_fThreshold) {
            c.m_eStage = kRelease;
        }
        const float fTarget = c.m_eStage == kAttack ? 1.0f : c.m_eStage == kDecay ? s.m_fSustain : 0.0f;
        const float fWeight = c.m_eStage == kAttack ? m_fAttack : c.m_eStage == kDecay ? m_fDecay : m_fReleaseWeight;
        c.m_fEnvelope += fWeight * (fTarget - c.m_fEnvelope);
        // The attack aims at 1, which a smoothed value approaches ever more slowly, and is cut off
        // at 0.9 so that it ends in finite time.
        if (c.m_fEnvelope > kTop) {
            c.m_fEnvelope = kTop;
            c.m_eStage = c.m_eStage == kAttack ? kDecay : c.m_eStage;
        }
        c.m_fSlow += m_fCutoffWeight * (c.m_fFollower - c.m_fSlow);
        // At a dynamic of 0 the level has no effect. At 0.5 and a smoothed level of 0.1, the
        // envelope is scaled by 0.5 + 0.05 = 0.55.
        const float fEnvelope = (1.0f - s.m_fEnvelopeDynamic + s.m_fEnvelopeDynamic * c.m_fSlow) * c.m_fEnvelope;

        c.m_dPhase += double(fStep + s.m_fLfoRateByEnvelope * c.m_fEnvelope);
        if (c.m_dPhase >= 1.0) {
            c.m_dPhase = WrapPhase(c.m_dPhase);
            c.m_fRandom = NextRandom(c);
        }
        const float fPhase = float(c.m_dPhase);
        float fWave = fPhase;
        switch (s.m_iWaveform) {
        case kSawDown: fWave = -fPhase; break;
        // Starts a cycle at 1, falls to -1 at phase 0 and rises again, so a retrigger begins at
        // the top.
        case kTriangle: fWave = 2.0f * std::abs(fPhase) - 1.0f; break;
        case kPulse: fWave = fPhase <= s.m_fPulseWidth ? 1.0f : -1.0f; break;
        case kRandom: fWave = c.m_fRandom; break;
        }
        c.m_fLfo += m_fLfoWeight * (fWave - c.m_fLfo);
        c.m_fFade += m_fFadeWeight * (m_fFadeTarget - c.m_fFade);
        c.m_fCutoff += m_fCutoffWeight * (fCutoff - c.m_fCutoff);
        const float fPosition = c.m_fCutoff + envelopeDepth.At(i) * fEnvelope + lfoDepth.At(i) * c.m_fFade * c.m_fLfo;
        // TuningAt reads the entry after the position as well, so the upper limit of 1022.9 keeps
        // both inside the table.
        pPosition[i] = std::min(std::max(fPosition, 0.0f), float(kSteps) - 1.1f);
        if (lChannel == 0)
            m_fEnvelopeShown = fEnvelope / kTop;
    }
    if (lChannel == 0)
        m_fLfoShown = fStep <= Weight(100.0f) ? c.m_fLfo : 1.0f;
    channel = c;
}

// Interpolates linearly between neighbours: position 512.25 takes three quarters of entry 512 and
// one quarter of 513. The position must not be negative and must stay below kSteps.
CAutoFilter::TTuning CAutoFilter::TuningAt(float fPosition) const
{
    const long i = long(fPosition);
    const float f = fPosition - float(i);
    const TTuning &a = m_vTunings[i], &b = m_vTunings[size_t(i) + 1];
    return { a.m_fPole + f * (b.m_fPole - a.m_fPole), a.m_fInput + f * (b.m_fInput - a.m_fInput),
             a.m_fExtra + f * (b.m_fExtra - a.m_fExtra), a.m_fFrequency + f * (b.m_fFrequency - a.m_fFrequency) };
}

// Both channels in one loop, because each sample only waits for the last one of its own channel
template <int kChannels, class F> void CAutoFilter::Filter(long lFrames, F&& sample)
{
    TChannel aChannels[kChannels];
    std::copy_n(m_aChannels, kChannels, aChannels);
    for (long i = 0; i < lFrames; ++i)
        for (int c = 0; c < kChannels; ++c)
            m_aWet[c][i] = sample(aChannels[c], m_aWet[c][i], TuningAt(m_aPosition[c][i]), i);
    for (int c = 0; c < kChannels; ++c) {
        TChannel& s = aChannels[c];
        const float fSum =
            s.m_aStage[0] + s.m_aStage[1] + s.m_aStage[2] + s.m_aStage[3] + s.m_fLast + s.m_fBand + s.m_fLow;
        // One sum tests all seven filter values, as a NaN or infinity in any of them carries
        // through. Envelope and LFO are kept.
        if (!std::isfinite(fSum)) { // NaN or infinity would stay for ever
            std::fill_n(s.m_aStage, 4, 0.0f);
            s.m_fLast = s.m_fBand = s.m_fLow = 0.0f;
        }
        m_aChannels[c] = s;
    }
}

// Has a gain of 1.5 for small signals and reaches 1 with a slope of 0, so it joins the clamped
// range without a corner. 0.5 becomes 0.6875.
static float SoftClip(float x)
{
    x = std::min(std::max(x, -1.0f), 1.0f);
    return x * (1.5f - 0.5f * x * x);
}

template <int kChannels> void CAutoFilter::RunFilter(TFilterRamps const& ramps, long lFrames)
{
    const int iMode = m_Settings.m_iMode;
    for (TChannel& s : m_aChannels) { // an unused filter forgets its state
        if (iMode >= kHP) {
            std::fill_n(s.m_aStage, 4, 0.0f);
            s.m_fLast = 0.0f;
        }
        if (iMode < kHP || iMode == kNoFilter)
            s.m_fLow = s.m_fBand = 0.0f;
    }
    // The wet signal then goes from m_Pre to m_Post unfiltered.
    if (iMode == kNoFilter)
        return;
    if (iMode >= kHP) { // state-variable filter, oversampled with a held input
        const int iUpdates = m_iOversampling;
        return Filter<kChannels>(lFrames, [&, iUpdates](TChannel& s, float x, TTuning const& t, long i) {
            // Damping falls from 1.21 without resonance to 0.01 at 100 %, and the floor keeps it
            // positive beyond that.
            const float q = std::max(1.21f - 0.3f * ramps.m_Resonance.At(i), 0.01f);
            // This filter is stable while f * f + 2 * f * q stays below 4. At the cap of f = 2 -
            // q, the sum is 4 - q * q.
            const float f = std::min(t.m_fFrequency, 2.0f - q);
            float fHigh = 0.0f, fNotch = 0.0f;
            for (int n = 0; n < iUpdates; ++n) {
                s.m_fLow += f * s.m_fBand;
                fNotch = x - q * s.m_fBand;
                fHigh = fNotch - s.m_fLow + kNoDenormals;
                s.m_fBand += f * fHigh;
            }
            return iMode == kHP     ? fHigh
                   : iMode == kBP   ? s.m_fBand
                   : iMode == kLP   ? s.m_fLow
                   : iMode == kPeak ? s.m_fLow - fHigh
                                    : fNotch;
        });
    }
    Filter<kChannels>(lFrames, [&](TChannel& s, float x, TTuning const& t, long i) { // ladder
        const float fResonance = ramps.m_Resonance.At(i), fNormal = std::min(fResonance, 3.0f);
        // The feedback is the last frame's output, clipped so that self-oscillation stays bounded.
        // Fatness adds input in proportion to the resonance: with both at 100 %, x becomes up to 5
        // times as large before the feedback is taken off. At 0.35 of the sample rate, a resonance
        // of 4 counts as 3 + 0.5 * 1 = 3.5.
        x -= (SoftClip(s.m_fLast) - ramps.m_Fatness.At(i) * x) * (fNormal + t.m_fExtra * (fResonance - fNormal));
        float aTaps[4];
        for (int k = 0; k < 4; ++k) {
            const float fOld = s.m_aStage[k];
            s.m_aStage[k] = t.m_fInput * x - t.m_fPole * fOld;
            aTaps[k] = x = s.m_aStage[k] + 0.3f * fOld;
        }
        s.m_fLast = x;
        // kLP6 to kLP24 are 0 to 3 and pick the tap directly, while the feedback comes from the
        // fourth tap in all of them.
        return aTaps[iMode];
    });
}

// Sets the first channel's phase for the present position in the song. With retrigger, a trigger may move the phase
// away from the song until the bars and the LFO's cycles meet again.
void CAutoFilter::FollowSong(long lFrames)
{
    TChannel& c = m_aChannels[0];
    m_Sync.GetSyncPosition(m_lPosition, lFrames);
    if (m_Settings.m_bRetrigger && !m_bJustReset && !m_Sync.m_bSyncInBlock)
        return;
    // A sync phase of 180 degrees is stored as 1, which wraps to -1, so a cycle starts right at
    // the sync point.
    const double dBehind = std::fmod(double(m_Sync.m_fPhaseIncrement) * m_Sync.GetSyncDistance(), 2.0);
    const double dPhase = WrapPhase(double(m_Settings.m_fSyncPhase) - dBehind);
    // Falling by more than half a cycle counts as a wrap, such as from 0.95 to -0.98. A smaller
    // step back is a correction and keeps the random value.
    if (dPhase < c.m_dPhase - 1.0) // a cycle began between the blocks
        c.m_fRandom = NextRandom(c);
    c.m_dPhase = dPhase;
}

// The second channel's LFO is ahead of the first one's by the stereo phase, with the same random values
void CAutoFilter::FollowFirstChannel()
{
    const TChannel& first = m_aChannels[0];
    TChannel& c = m_aChannels[1];
    // With 90 degrees, or 0.5, a first phase of 0.8 gives 1.3, which wraps to -0.7. Setting this
    // for each block also stops the channels from drifting apart when their envelopes change the
    // LFO's rate.
    const double dPhase = WrapPhase(first.m_dPhase + double(m_fPhaseOffset));
    const bool bBegan = dPhase < c.m_dPhase - 1.0; // a cycle began between the blocks
    c.m_dPhase = dPhase;
    c.m_uSeed = first.m_uSeed;
    // The first channel's value, if its cycle has begun as well; else the value that it will have next
    if (bBegan)
        c.m_fRandom = dPhase >= first.m_dPhase ? first.m_fRandom : NextRandom(c);
}

long CAutoFilter::OnProcess(TProcessInfo* pInfo)
{
    const long lFrames = pInfo->m_lFrames, lOutputs = m_lNumOutputs;
    if (lFrames < 1 || lOutputs < 1)
        return lFrames;
    m_ProcData.BeginBlock(lFrames, m_lPosition);

    // Everything is read before the first output is written
    float* const* const ppKeys = pInfo->m_ppInputs + m_lNumInputs;
    for (long c = 0; c < lOutputs; ++c) {
        const float* const pIn = pInfo->m_ppInputs[m_lNumInputs == 1 ? 0 : c];
        // With fewer side chains than outputs, the last one serves the rest. A null pointer falls
        // back to the first side chain, and then to the input itself.
        const float* pKey = m_lNumKeys > 0 ? ppKeys[std::min(c, m_lNumKeys - 1)] : nullptr;
        if (!pKey && m_lNumKeys > 0)
            pKey = ppKeys[0];
        std::copy_n(pIn, lFrames, m_aDry[c].data());
        std::copy_n(pIn, lFrames, m_aWet[c].data());
        std::copy_n(pKey ? pKey : pIn, lFrames, m_aKey[c].data());
    }
    // The mean is taken before Move rectifies the key, so parts of opposite polarity cancel out.
    if (lOutputs == 2 && m_Settings.m_bLinked)
        for (long i = 0; i < lFrames; ++i)
            m_aKey[0][i] = m_aKey[1][i] = 0.5f * (m_aKey[0][i] + m_aKey[1][i]);

    // The first channel has to be placed before the second, which derives its phase from it. The
    // reset flag is cleared after FollowSong has read it.
    if (m_Settings.m_bSynced)
        FollowSong(lFrames);
    m_bJustReset = false;
    if (lOutputs == 2)
        FollowFirstChannel();
    const TRamp lfoDepth = m_LfoDepth.Next(lFrames), envelopeDepth = m_EnvelopeDepth.Next(lFrames);
    // Fills m_aPosition, which the filter reads below.
    for (long c = 0; c < lOutputs; ++c)
        Move(m_aChannels[c], c, m_aKey[c].data(), lFrames, lfoDepth, envelopeDepth);

    m_Pre.Process();
    const TFilterRamps ramps{ m_Resonance.Next(lFrames), m_Fatness.Next(lFrames) };
    lOutputs == 2 ? RunFilter<2>(ramps, lFrames) : RunFilter<1>(ramps, lFrames);
    m_Post.Process();

    const TRamp dry = m_Dry.Next(lFrames), output = m_Output.Next(lFrames);
    for (long c = 0; c < lOutputs; ++c) {
        // Writes the output, to which the dry signal is then added, so the output gain doesn't
        // affect the dry signal.
        output.Scale(m_aWet[c].data(), pInfo->m_ppOutputs[c], lFrames);
        if (!dry.Is(0.0f))
            dry.Add(m_aDry[c].data(), pInfo->m_ppOutputs[c], lFrames);
    }
    return lFrames;
}
}
