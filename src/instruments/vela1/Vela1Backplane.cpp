/*
 * Makes the sound of all voices, eight at a time as the lanes of one vector. Set turns the
 * settings into weights and targets, Aim and AimEnvelopes hand them to the voices, and Start and
 * Stop begin and release notes. Process makes one LFO for all, lets Render add each sounding group
 * to m_vSum, turns off voices that have ended and adds up the lanes. Values glide to their targets
 * by a weight per frame, and the code looks for glides that have come to rest to save work. Setup
 * must allocate the buffers and tables before Process runs.
 */
#include "instruments/vela1/Vela1Backplane.h"
#include "dsp/Units.h"
#include "dsp/oscillators/LaneGroup.h"
#include "framework/Gen.h"
#include "instruments/vela1/Vela1Params.h"
#include "platform/LaneLimits.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>
#include <utility>

inline namespace vxdsp {

using S = TVela1Settings;

static constexpr float kNearlyNothing = 1e-10f; // keeps the filters moving
static constexpr float kLeastTime = 0.8f;       // ms: faster falls click
static constexpr float kHalfTime = 693.15f;     // for TimeWeight: half of the way in the time, instead of 90 %

// The phase at which a pulse rises. The higher the pitch, the nearer it is to the middle of the cycle.
static TFloat8 PulseWidth(TFloat8 width, TFloat8 step) { return width * Clamp8(1.0f - 2.5f * step, 0.0f, 1.0f); }

// A soft curve, from -1 to 1
static TFloat8 Bend8(TFloat8 v, float fGain) { return v * (1.5f * fGain - (0.5f * fGain) * (v * v)); }

// The weights are one-pole shares per frame: the high-pass lies at 20 Hz, and m_fSmooth has a time
// constant of 1 / 44.1 s, about 23 ms. m_EnvShare copies m_LfoShare and so begins at 1, too.
CVela1Backplane::CVela1Backplane(CProcData& procData, bool bRemote)
    : CSynthBackplane(procData, 1, 0), m_bRemote(bRemote), m_AmpByFilter(CGlide::Frames(10.0f, procData.m_fFs)),
      m_LfoShare(CGlide::Frames(4.0f, procData.m_fFs), 1.0f), m_EnvShare(m_LfoShare),
      m_fHighPass(-std::expm1(-float(2.0 * M_PI) * 20.0f / procData.m_fFs)),
      m_fSmooth(-std::expm1(-44.1f / procData.m_fFs)), m_fLevelGlide(SmoothingWeight(3.0f, procData.m_fFs))
{}

void CVela1Backplane::Setup()
{
    const size_t uFrames = size_t(m_pProcData.m_lMaxFrames);
    m_Lfo.Allocate(uFrames);
    m_Bend.Allocate(uFrames);
    m_vSum.resize(uFrames + kLanes); // the last frames may be fewer than are added up at once
    MakeTables();
}

void CVela1Backplane::MakeTables()
{
    m_Tables.Allocate(size_t(4 * (kCutoffs + 2)));
    const double dFs = double(m_pProcData.m_fFs), dRate = 44100.0 / dFs;
    // A row holds g, a, the limit of the resonance and one float that isn't filled, so that rows
    // are four floats apart. The two rows at the end repeat the last cutoff, because LookUp reads
    // the row after the one it needs.
    for (long i = 0; i < kCutoffs + 2; ++i) {
        const double f =
            std::min(20.0 * std::pow(10.0, 3.0 * double(std::min(i, kCutoffs - 1)) / double(kCutoffs)), 0.45 * dFs);
        // g is -1 at the lowest frequencies, 0 at a quarter of the sample rate and positive above.
        const double t = std::tan(M_PI * f / dFs);
        double g = (t - 1.0) / (t + 1.0);
        if (g > 0.0)
            g /= 1.0 + f * dRate * 0.0002;
        constexpr double kTop = 0.00056982413; // near Nyquist there is less resonance: at 0.35 dFs p[2] is 0.5
        float* const p = m_Tables.data() + 4 * i;
        p[0] = float(g);
        // A stage gains a * 1.3 / (1 + g) at 0 Hz. With the factor 0.77 that is 1.001 for low
        // cutoffs, so the bass keeps its level through four stages.
        p[1] = float((g + 1.0) * 0.77 / (1.0 + f * dRate * 3.3333333e-6));
        p[2] = float(kTop / (std::pow(2.0 * f / dFs, 20.94395) + kTop));
    }
}

float CVela1Backplane::TimeWeight(float fMs, float fNatural) const
{
    // The share of the remaining way that is made in one frame. With kHalfTime and 10 ms at 48
    // kHz, 480 frames leave exp(-0.693), one half. A time of 0 or less gives 1, a jump.
    return fMs > 0.0f ? -std::expm1(-fNatural / (fMs * m_pProcData.m_fFs)) : 1.0f;
}

void CVela1Backplane::TDepths::Set(int iTarget)
{
    *this = {};
    // The order must be that of the targets' numbers. Any other target, such as the LFO's amount,
    // leaves all depths at 0 and is dealt with in AimModulation.
    float* const ap[] = { &m_fPitch, &m_fPulseWidth, &m_fMix, &m_fCutoff, &m_fResonance, &m_fAmp, &m_fFM };
    if (iTarget >= 0 && size_t(iTarget) < std::size(ap))
        *ap[iTarget] = 1.0f;
}

// The setting

static S::TRange operator*(S::TRange r, float f) { return { r.m_fSoft * f, r.m_fHard * f }; }
// Used with a velocity or with the wheel, from 0 to 1: between 20 and 80, 0.5 gives 50.
static float At(S::TRange r, float f) { return r.m_fSoft + f * (r.m_fHard - r.m_fSoft); }

void CVela1Backplane::Set(S const& s)
{
    // m_Asked keeps the settings as they came. In m_Settings the LFO's depth is the scaled one in
    // use, and it must outlast the assignment if the old destination still has to fade out.
    const S::TRange lfoDepth = m_Settings.m_LfoDepth; // the depth that is heard now
    m_Settings = m_Asked = s;

    // Oscillator, driven into a soft curve
    const float fDrive = 0.5f + 0.04f * s.m_fDrive;
    m_fTrim = 1.0f - 0.003f * s.m_fDrive;
    m_fTriangle = m_fSawtooth = m_fPulse = m_fNoise = m_fExternal = m_fPulseWidth = 0.0f;
    // The share of the main oscillator; the sub-oscillator, noise and input get the rest. A mix of
    // 30 gives 0.7 and 0.3.
    m_fMain = 1.0f - 0.01f * s.m_fMix;
    // One value for each of four cycles of the main oscillator, read from the last to the first.
    // Changing signs in every cycle, as in the first row, sound one octave lower, and two pairs,
    // as in the third, two octaves lower.
    static constexpr float kSubSteps[][4] = { { -1, 1, -1, 1 },       { -1, -1, -1, 1 },
                                              { -1, -1, 1, 1 },       { -1, -0.33f, 0.33f, 1 },
                                              { -1, 0.5f, -0.5f, 1 }, { 0, 0, 0, kNearlyNothing } };
    std::fill_n(m_aSubSteps, 4, 0.0f);
    if (S::TSources const& sources = s.m_Sources; sources.m_bUsed) {
        m_fTriangle = 0.01f * sources.m_fTriangle;
        m_fSawtooth = 0.01f * sources.m_fSawtooth;
        m_fPulse = 0.01f * sources.m_fPulse;
        m_fNoise = 0.01f * sources.m_fNoise;
        m_fMain = 0.5f;
        // Adds two square waves: a changes its sign from entry to entry, b after two. With a = 0.5
        // and b = 0.2 the steps are 0.7, -0.3, 0.3 and -0.7.
        const float a = 0.01f * sources.m_fOneDown, b = 0.01f * sources.m_fTwoDown;
        const float aSteps[] = { a + b, b - a, a - b, -a - b };
        std::copy_n(aSteps, 4, m_aSubSteps);
        if (m_fTriangle + m_fSawtooth + m_fPulse + m_fNoise + a + b == 0.0f)
            m_fNoise = 1e-4f; // excites a filter that oscillates by itself
    } else {
        (s.m_iWave == S::kTriangle ? m_fTriangle : s.m_iWave == S::kSawtooth ? m_fSawtooth : m_fPulse) = fDrive;
        // Waves above kPulse are narrower pulses: kPulse + 30 means a width of 0.3. The pulse then
        // rises at phase 0.3 at low pitches and is high for 35 % of the cycle, not 50 %.
        if (s.m_iWave > S::kPulse)
            m_fPulseWidth = 0.01f * float(s.m_iWave - S::kPulse);
        if (s.m_iSubWave == S::kNoise)
            m_fNoise = fDrive;
        else if (s.m_iSubWave == S::kExternal)
            m_fExternal = fDrive;
        else
            for (int i = 0; i < 4; ++i)
                m_aSubSteps[i] = fDrive * kSubSteps[std::clamp(s.m_iSubWave, 0, int(S::kSubOff))][i];
    }
    m_fGlide = TimeWeight(s.m_fGlide);

    // Filter
    struct TMode
    {
        int m_iTap;
        float m_fFat, m_fBoost;
    };
    // By EFilterMode
    static constexpr TMode kModes[] = { { 1, 0, -4 }, { 2, 0, -6 }, { 3, 1, -14 },
                                        { 3, 0, -8 }, { 2, 1, 0 },  { 1, 0.5f, 0 } };
    // The tap is the stage that is heard, counted from 0: 1 gives 12 dB per octave, 3 gives 24 dB.
    // Numbers out of range fall back to k12dB.
    const TMode& mode = kModes[s.m_iFilterMode >= 0 && s.m_iFilterMode <= S::k12dBHalfFat ? s.m_iFilterMode : S::k12dB];
    m_iTap = mode.m_iTap;
    m_fFat = mode.m_fFat;
    // Lowers the input of the filter, and Render makes up for it at the output. At -6 dB the
    // signal enters at half its size, so the limit of the feedback lies twice as high against it
    // and resonance can grow louder.
    m_fBoost = s.m_bBoost ? GainFromDb(mode.m_fBoost) : 1.0f;
    m_fResonance = 0.04f * s.m_fResonance;

    // Envelopes
    m_AmpByFilter.Set(s.m_iAmpMode == S::kADSR);
    const bool bGate = s.m_iAmpMode == S::kGate;
    // The filter envelope aims at 2 and turns round at 1, half of the way, so a weight by
    // kHalfTime makes the attack last as long as it is set.
    m_fAttack = TimeWeight(s.m_fAttack, kHalfTime);
    m_fDecay = TimeWeight(std::max(s.m_fDecay, kLeastTime));
    m_fSustain = 0.01f * s.m_fSustain + kNearlyNothing;
    m_fRelease = TimeWeight(std::max(s.m_fRelease, kLeastTime));
    m_fAmpAttack = TimeWeight(bGate ? kLeastTime : s.m_fAttack, kHalfTime);
    m_fDamp = TimeWeight(bGate ? kLeastTime : s.m_fAttack);

    // If a destination changes while a note sounds, the old one fades out before the new one comes in
    const float fPeriod = s.m_fLfoRate != 0.0f ? 1000.0f / std::abs(s.m_fLfoRate) : 50.0f;
    // The random wave glides over 90 % of its way in a period. For synced rates MakeLfo replaces
    // this weight. Other waves glide just enough to round their edges, equally long at any rate:
    // 0.2 per frame at 44.1 kHz, 0.106 at 88.2 kHz.
    m_fLfoWeight =
        s.m_iLfoWave == S::kLfoRandom ? TimeWeight(fPeriod) : 1.0f - std::pow(0.8f, 44100.0f / m_pProcData.m_fFs);
    // The new destinations are taken over in Process, once the shares have reached 0. If no voice
    // sounds, nobody can hear a jump and AimModulation runs right here.
    m_bNewTargets = (s.m_iLfoTarget != m_iLfoTarget || s.m_iModTarget != m_iModTarget) && m_lNumVoicesInUse > 0;
    m_LfoShare.Set(m_bNewTargets ? 0.0f : 1.0f);
    m_EnvShare.Set(m_bNewTargets && s.m_iModTarget != m_iModTarget ? 0.0f : 1.0f);
    if (m_bNewTargets)
        m_Settings.m_LfoDepth = lfoDepth;
    else
        AimModulation();
    // Comes last, since the voices' targets are derived from the values above.
    AimVoices();
}

// LFO and modulation envelope, with their destinations
void CVela1Backplane::AimModulation()
{
    S const& s = m_Asked;
    m_iLfoTarget = s.m_iLfoTarget;
    m_iModTarget = s.m_iModTarget;
    // Squared, for fine steps at small vibratos and sweeps
    const auto square = [](float f) { return f * std::abs(f) * 0.0001f; };
    // Depths are brought to the unit of their destination. A cutoff depth of 50 becomes 0.25 * 512
    // = 128 positions in the filter table, a vibrato of 50 becomes 0.25 * 0.8 = 0.2 of the
    // frequency.
    S::TRange depth = s.m_LfoDepth * 0.01f;
    if (s.m_iLfoTarget == S::kPitch)
        depth = S::TRange{ square(s.m_LfoDepth.m_fSoft), square(s.m_LfoDepth.m_fHard) } *
                (s.m_iLfoWave == S::kLfoRectangle ? 1.0f : 0.8f);
    else if (s.m_iLfoTarget == S::kCutoff)
        depth = S::TRange{ square(s.m_LfoDepth.m_fSoft), square(s.m_LfoDepth.m_fHard) } * 512.0f;
    else if (s.m_iLfoTarget == S::kMix)
        depth = depth * 0.5f;
    else if (s.m_iLfoTarget == S::kResonance)
        depth = depth * 4.0f;
    m_Settings.m_LfoDepth = depth;
    m_LfoTo.Set(s.m_iLfoTarget);

    // Modulation envelope: it falls from its amount or rises to it. A rising pitch ends at the note's own.
    static constexpr float kScales[] = { 1.0f, 1.0f, 0.5f, 1024.0f, 4.0f, 1.0f, 634.88f, 1.0f };
    // With an amount of 20 and a positive time, a pitch envelope goes from -0.2 to 0: the note
    // begins at 0.8 of its frequency and rises to it. A negative time lets it fall from 1.2
    // instead.
    const bool bFromBelow = s.m_fModTime > 0.0f && s.m_iModTarget == S::kPitch;
    const S::TRange amount =
        s.m_ModEnv * (0.01f * kScales[std::clamp(s.m_iModTarget, 0, 7)] * (bFromBelow ? -1.0f : 1.0f));
    const bool bFalls = s.m_fModTime < 0.0f || bFromBelow;
    m_ModFrom = bFalls ? amount : S::TRange{ 0.0f, 0.0f };
    m_ModTo = bFalls ? S::TRange{ 0.0f, 0.0f } : amount;
    m_fModWeight = TimeWeight(std::abs(s.m_fModTime));
    m_EnvTo.Set(s.m_iModTarget);
    // An envelope for the amplifier replaces its steady level: without depth there is silence, and songs rely on it
    m_fSteadyAmp = s.m_iModTarget == S::kAmp ? 0.0f : 1.0f;
    // If the envelope steers the LFO's amount, the LFO has no steady part, and Render multiplies
    // it by the square of the envelope.
    m_fSteadyLfo = s.m_iModTarget == S::kLfoAmount ? 0.0f : 1.0f;
}

void CVela1Backplane::AimVoices()
{
    // Silent voices get their targets, too, because a later glide is measured against them.
    // Envelopes concern just those that sound.
    for (long v = 0; v < kMaxVoices; ++v) {
        Aim(v);
        if (!IsOn(v))
            continue;
        AimEnvelopes(v);
        // Between its new ends: the value may have moved a cutoff before, and a pitch now
        const auto [fLow, fHigh] =
            std::minmax({ At(m_ModFrom, m_aVoices[v].m_fVelocity), At(m_ModTo, m_aVoices[v].m_fVelocity) });
        // Without this the value could stay far outside, as a cutoff envelope counts in hundreds
        // of positions and a pitch envelope in fractions.
        TFloat8& vMod = Group(v).m_Mod;
        vMod[Lane(v)] = std::clamp(float(vMod[Lane(v)]), fLow, fHigh);
    }
}

void CVela1Backplane::Aim(long lVoice)
{
    static constexpr float kSpread[] = { 1.0f,   1.05f, 0.95f,  0.922f, 1.035f, 0.99f,  1.01f,   0.98f,
                                         0.963f, 1.09f, 1.021f, 0.97f,  1.015f, 0.991f, 0.9925f, 1.028f };
    TGroup& g = Group(lVoice);
    const TVoice& voice = m_aVoices[lVoice];
    const long l = Lane(lVoice);
    const S& s = m_Settings;
    // With an octave setting of 2 and no tuning, pitch 69 is 440 Hz. The phase runs from -1 to 1,
    // hence the factor 2 in the step: 0.0183 at 48 kHz.
    const float fHz =
        440.0f * std::exp2((voice.m_fPitch + voice.m_fTuning - 69.0f + 0.01f * s.m_fTune) / 12.0f + s.m_fOctave - 2.0f);
    g.m_StepTo[l] = 2.0f * fHz / m_pProcData.m_fFs;
    // In positions of the filter table, with pitch 64 as the centre: an octave above it, a setting
    // of 100 adds 100.
    g.m_KeyFollowTo[l] = (voice.m_fPitch - 64.0f) * s.m_fKeyFollow / 12.0f;
    // A setting of 50 is position 512. With full analog drift the second voice multiplies it by
    // 1.05 and opens up to 537.6; the pattern recurs after 16 voices.
    g.m_CutoffTo[l] =
        10.24f * s.m_fCutoff * (1.0f + (kSpread[lVoice % 16] - 1.0f) * 0.01f * s.m_fAnalog) + m_fBrightness;
    g.m_EnvDepthTo[l] = 10.24f * At(s.m_FilterEnv, voice.m_fVelocity);
    const auto square = [](float f) { return 0.0001f * f * f; };
    // Both the ends and the velocity are squared. From 0 to 100, a velocity of 0.5 gives a level
    // of 0.25.
    g.m_LevelTo[l] = At({ square(s.m_Amp.m_fSoft), square(s.m_Amp.m_fHard) }, voice.m_fVelocity * voice.m_fVelocity);
    g.m_ModTo[l] = At(m_ModTo, voice.m_fVelocity);
}

void CVela1Backplane::AimEnvelopes(long lVoice)
{
    TGroup& g = Group(lVoice);
    const long l = Lane(lVoice);
    constexpr float kAttackTo = 2.0f; // for a nearly straight rise; at 1 the decay begins
    if (m_aVoices[lVoice].m_bGate) {
        // The target 2 itself marks the attack, so no flag is needed. Render replaces it with the
        // sustain level when the envelope passes 1; after that, a changed sustain level may be
        // written here.
        const bool bAttack = g.m_FilterTo[l] == kAttackTo;
        g.m_FilterWeight[l] = bAttack ? m_fAttack : m_fDecay;
        if (!bAttack)
            g.m_FilterTo[l] = m_fSustain;
        g.m_AmpWeight[l] = m_fAmpAttack;
        // In ADSR mode the target is twice the level, while nextAmp stops at the level. So the
        // rise is nearly straight and arrives in the attack time.
        g.m_AmpTo[l] = g.m_LevelTo[l] * (m_Settings.m_iAmpMode == S::kADSR ? 2.0f : 1.0f) + kNearlyNothing;
    } else {
        g.m_FilterWeight[l] = g.m_AmpWeight[l] = m_fRelease;
        g.m_FilterTo[l] = 0.0f;
        // A curve that aims at 0 would creep towards it. Aiming slightly lower, it crosses 0 after
        // a finite time, from level 1 after about 9 time constants, and Process turns the voice
        // off.
        g.m_AmpTo[l] = -0.0001f; // below 0, so that the voice ends
    }
}

// Notes

void CVela1Backplane::Reset()
{
    m_aGroups = {};
    m_aVoices = {};
    ResetVoiceUsed();
    m_lNumVoicesInUse = 0;
    m_AmpByFilter.Jump();
    m_dLfoPhase = -1.0;
    m_fLfoSpeed = 1.0f;
    m_dSongPhase = kNowhere;
    m_fLfoOut = m_fLfoHeld = m_fBrightness = 0.0f;
    // A change of destinations that still waits for its fade is made now. It must come before the
    // shares return to 1, or the old destinations would be heard with the new settings.
    if (std::exchange(m_bNewTargets, false))
        AimModulation();
    for (CGlide* p : { &m_LfoShare, &m_EnvShare }) {
        p->Set(1.0f);
        p->Jump();
    }
    m_uLfoSeed = 1;
    // Different seeds, 1, 101, 201 and so on, keep the voices' noise and starting phases apart.
    for (long v = 0; v < kMaxVoices; ++v) {
        TGroup& g = Group(v);
        const long l = Lane(v);
        Aim(v);
        g.m_Cutoff[l] = g.m_CutoffTo[l];
        g.m_Fade[l] = 1.0f;
        g.m_Seed[l] = uint32_t(100 * v + 1);
    }
}

void CVela1Backplane::BeginBlock()
{
    // The mark tells Process which notes began since the destinations changed. As long as no
    // change is waiting, it is dropped at the next block.
    for (TVoice& voice : m_aVoices)
        voice.m_bNew &= m_bNewTargets;
}

float CVela1Backplane::GetGlideStart(long lVoice) const
{
    TVoice const& voice = m_aVoices[lVoice];
    if (!voice.m_bPlayed)
        return kNoPitch;
    TGroup const& g = m_aGroups[lVoice / kLanes];
    const long l = Lane(lVoice);
    // The pitch that the glide has reached: if the step is half of its target, this is 12
    // semitones below the voice's pitch. A silent voice answers with the step it was left at.
    return voice.m_fPitch + 12.0f * std::log2((g.m_On[l] != 0.0f ? g.m_Step[l] : voice.m_fLeftStep) / g.m_StepTo[l]);
}

void CVela1Backplane::SetGlideStart(long lVoice, float fPitch)
{
    TVoice& voice = m_aVoices[lVoice];
    voice.m_bPlayed = true;
    voice.m_fPitch = fPitch;
    // Aim converts the pitch into a step and a key follow, which are kept as if a note had ended
    // there. Start then glides from them.
    Aim(lVoice);
    voice.m_fLeftStep = Group(lVoice).m_StepTo[Lane(lVoice)];
    voice.m_fLeftKeyFollow = Group(lVoice).m_KeyFollowTo[Lane(lVoice)];
}

void CVela1Backplane::Start(long lVoice, float fTuning, float fPitch, float fVelocity, long lMode)
{
    TGroup& g = Group(lVoice);
    TVoice& voice = m_aVoices[lVoice];
    const long l = Lane(lVoice);
    // Legato needs a voice that sounds and whose key is still held. After a release the envelopes
    // begin again, even in legato mode.
    const bool bSounds = IsOn(lVoice), bLegato = lMode == kStartLegato && bSounds && voice.m_bGate;
    // With a voice for every key, the voice's number fixes the key, and fPitch is added to it.
    voice.m_fPitch = fPitch + (m_bKeyVoices ? float(m_pSynth->m_lLowestKey + lVoice) : 0.0f);
    voice.m_fTuning = fTuning;
    if (!bLegato)
        voice.m_fVelocity = fVelocity;
    voice.m_bGate = true;
    m_abVoiceInUse[lVoice] = true;
    Aim(lVoice);
    // The exchange stands first so that m_bPlayed is set in any case, also for a restart.
    if (!std::exchange(voice.m_bPlayed, true) || lMode == kStartRestart) { // nothing to glide from
        g.m_Step[l] = g.m_StepTo[l];
        g.m_KeyFollow[l] = g.m_KeyFollowTo[l];
    } else if (!bSounds) { // glides from where the last note left the pitch
        g.m_Step[l] = voice.m_fLeftStep;
        g.m_KeyFollow[l] = voice.m_fLeftKeyFollow;
    }
    // Takes back a fade that Shutdown may have begun, since the voice is needed again.
    g.m_Fade[l] = 1.0f;
    g.m_FadeStep[l] = 0.0f;
    if (bLegato)
        return;
    if (!bSounds) {
        // The note begins at the bender's place, and those that sound still glide there
        for (TGroup& group : m_aGroups)
            group.m_BendLeft += m_fBend - m_fBendTo;
        // The sum of bend and rest stays the same for the others: if the bend was 0.02 on its way
        // to 0.05, they get a rest of -0.03, which dies away in Render at the same speed. The new
        // voice gets no rest.
        m_fBend = m_fBendTo;
        g.m_BendLeft[l] = 0.0f;
        g.m_On[l] = 1.0f;
        g.m_Amp[l] = g.m_Filter[l] = 0.0f;
        g.m_Level[l] = g.m_LevelTo[l];
        g.m_Cutoff[l] = g.m_CutoffTo[l];
        g.m_EnvDepth[l] = g.m_EnvDepthTo[l];
        // An analog oscillator is never at rest: a note begins anywhere in its cycle
        const bool bAnalog = m_Settings.m_fAnalog != 0.0f || m_bKeyVoices;
        g.m_Seed[l] = g.m_Seed[l] * 1664525u + 1013904223u; // the noise runs on from note to note
        // The seed read as a signed number and scaled to -1 up to 1. Without drift, each note
        // begins at the start of a cycle and sounds the same.
        g.m_Phase[l] = bAnalog ? float(int32_t(g.m_Seed[l])) * 0x1p-31f : -1.0f;
        g.m_SubStep[l] = 3;
        g.m_Sample[l] = g.m_Pulse[l] = 0.0f;
        // Needs m_Step, which was set above. Later the width and the inverse step are renewed when
        // a cycle begins.
        g.m_Threshold[l] = PulseWidth(Splat8(m_fPulseWidth), g.m_Step)[l];
        g.m_InverseStep[l] = 1.0f / g.m_Step[l];
        g.m_Sub[l] = m_aSubSteps[3];
        // The high-pass begins where it would settle. From 0, a narrow pulse would start with a
        // thump.
        g.m_HighPass[l] = PulseMean();
        // The filter needs a small push to begin to oscillate. With drift it swells from 0.03,
        // otherwise it starts at 0.7, close to its full size.
        const bool bSings = m_Settings.m_fResonance > 63.0f; // oscillates without an input, but not from silence
        for (TFloat8* p : { &g.m_aStage[0], &g.m_aStage[1], &g.m_aStage[2], &g.m_aStage[3], &g.m_Feedback })
            (*p)[l] = !bSings ? 0.0f : bAnalog ? 0.03f : 0.7f;
    }
    voice.m_bNew = true;
    g.m_Mod[l] = At(m_ModFrom, fVelocity);
    // Must precede AimEnvelopes, which recognizes the attack by this value. If the voice still
    // sounds, its envelopes rise from where they are, without a click.
    g.m_FilterTo[l] = 2.0f;
    AimEnvelopes(lVoice);
}

// The mean of a narrow pulse, which the high-pass takes off
float CVela1Backplane::PulseMean() const
{
    // A pulse of width 0.5 is low for 75 % of the cycle, so its mean is -0.5, and the soft curve
    // makes -0.6875 of it when the trim is 1.
    const float f = std::clamp(-m_fPulseWidth * m_fPulse * m_fMain, -1.0f, 1.0f);
    return m_fTrim * f * (1.5f - 0.5f * f * f);
}

void CVela1Backplane::Stop(long lVoice, float)
{
    // The gate goes first, because AimEnvelopes chooses the release by it.
    m_aVoices[lVoice].m_bGate = false;
    AimEnvelopes(lVoice);
}

long CVela1Backplane::Shutdown(long lVoice, long lBlocks)
{
    if (!IsOn(lVoice))
        return 0;
    Stop(lVoice, 0.0f);
    // A block is one frame here. Half a step more, so that rounding can't leave a rest when the next note starts.
    Group(lVoice).m_FadeStep[Lane(lVoice)] = 1.0f / (float(std::max(lBlocks, 1L)) - 0.5f);
    return lBlocks;
}

void CVela1Backplane::TurnOff(long lVoice)
{
    TGroup& g = Group(lVoice);
    const long l = Lane(lVoice);
    // The lane is ready for the next note: silent, with a full fade factor and no fade under way.
    // Step and key follow are kept, because a new note may glide from them.
    g.m_On[l] = g.m_Amp[l] = g.m_Filter[l] = g.m_FadeStep[l] = 0.0f;
    g.m_Fade[l] = 1.0f;
    m_aVoices[lVoice].m_fLeftStep = g.m_Step[l];
    m_aVoices[lVoice].m_fLeftKeyFollow = g.m_KeyFollow[l];
    m_abVoiceInUse[lVoice] = false;
}

bool CVela1Backplane::SetNoteDetune(long lVoice, float fSemitones, bool)
{
    m_aVoices[lVoice].m_fTuning = fSemitones;
    // Moves the target alone; the pitch follows with the speed of the glide.
    Aim(lVoice);
    return true;
}

// With a voice for every key, released notes that still ring are damped when a new chord begins
void CVela1Backplane::FirstVoiceOn(float, long)
{
    // The targets are those of the release already, so a faster weight is enough to shorten it.
    for (long v = 0; v < kMaxVoices && m_bKeyVoices; ++v)
        if (!m_aVoices[v].m_bGate && IsOn(v))
            Group(v).m_AmpWeight[Lane(v)] = Group(v).m_FilterWeight[Lane(v)] = m_fDamp;
}

// Stored as the distance from a factor of 1: an octave up is 1, an octave down -0.5, and 0 means
// no bend.
void CVela1Backplane::SetPitchbend(float fSemitones) { m_fBendTo = std::exp2(fSemitones / 12.0f) - 1.0f; }

void CVela1Backplane::OnSetControlChange(long lController, float fValue)
{
    constexpr long kWheel = 1, kBrightness = 74;
    if (lController == kWheel || lController == kWheel + 32) {
        m_fWheelTo = fValue;
    } else if (lController == kBrightness) {
        // The middle position changes nothing, and 0.75 opens the filter by 307.2 positions. The
        // value is part of each voice's cutoff target, so all are aimed again; those that sound
        // glide there.
        m_fBrightness = (2.0f * fValue - 1.0f) * 614.4f;
        for (long v = 0; v < kMaxVoices; ++v)
            Aim(v);
    }
    // Remote control of Vela1, the largest of the plug-ins: parameters in the order of the controllers
    namespace P = Vela1Param;
    static constexpr signed char kFrom12[] = { P::kOctave,     P::kWaveform,   P::kOscMix,    P::kSubOscWave,
                                               P::kDrive,      P::kCutoff,     P::kResonance, P::kFilterMode,
                                               P::kADSRVelMin, P::kADSRVelMax, P::kAttack,    P::kDecay,
                                               P::kSustain,    P::kRelease,    P::kKeyFollow, P::kAmpMode,
                                               P::kAmpVelMin,  P::kAmpVelMax,  P::kChorus,    P::kModEnvDestination };
    static constexpr signed char kFrom102[] = { P::kModEnvTime, P::kModEnvVelMin,   P::kModEnvVelMax, P::kRate,
                                                P::kLFOWave,    P::kLFODestination, P::kLFOWheelMin,  P::kLFOWheelMax,
                                                P::kGlide,      P::kTune,           P::kAnalog,       P::kPBRangeUp,
                                                P::kOutLevel,   P::kVoices };
    if (!m_bRemote || !m_bMidiRemote)
        return;
    // Controllers 12 to 31 and 102 to 115 pick an entry by their distance from the first: 14 turns
    // kOscMix, 105 turns kRate. Others are ignored.
    if (lController >= 12 && lController < 12 + long(std::size(kFrom12)))
        m_pSynth->MidiChangedCtrl(kFrom12[lController - 12], fValue);
    else if (lController >= 102 && lController < 102 + long(std::size(kFrom102)))
        m_pSynth->MidiChangedCtrl(kFrom102[lController - 102], fValue);
}

// Sound

void CVela1Backplane::FollowSong(CLfoSync const& sync, long lSync, long lFrames)
{
    m_fSyncStep = sync.m_fPhaseIncrement;
    // -1 means that no synced frame lies in this block.
    m_lSyncFrame = sync.m_bSyncInBlock ? lSync : -1;
    // When the song starts or jumps, the next synced frame may be many bars away: the phase is set at once
    const double dStep = 0.5 * double(m_fSyncStep), dPhase = -dStep * sync.GetSyncDistance(),
                 dAway = dPhase - m_dSongPhase;
    // Whole cycles don't count: a distance of 2.0001 cycles is a distance of 0.0001. Up to two
    // frames are left to the correction at the synced frame, and larger ones are a jump.
    const bool bRuns = sync.IsRunning() && m_Settings.m_fLfoRate < 0.0f,
               bFollows = std::abs(dAway - std::round(dAway)) <= 2.0 * dStep;
    if (bRuns && !bFollows) {
        const double dBefore = dPhase - dStep; // the first frame makes a step, too
        // A quarter of a cycle before the synced frame, the fraction is 0.75 and the phase becomes
        // 0.5.
        if (lSync > 0)                         // else a cycle begins there
            m_dLfoPhase = 2.0 * (dBefore - std::floor(dBefore)) - 1.0;
        // When notes sound, the LFO creeps to its new place first and regains its speed within 10
        // ms, which avoids a click. In silence it may jump.
        m_fLfoSpeed = m_lNumVoicesInUse > 0 ? 0.0f : 1.0f;
    }
    // Where the song will be if it runs on, to be compared with in the next call.
    m_dSongPhase = bRuns ? dPhase + dStep * double(lFrames) : kNowhere;
}

// One LFO for all voices
void CVela1Backplane::MakeLfo(float const* pInput, long lFrames)
{
    const S& s = m_Settings;
    const bool bSynced = s.m_fLfoRate < 0.0f, bStands = s.m_fLfoRate == 0.0f;
    const float fStep = bSynced ? m_fSyncStep : 2.0f * s.m_fLfoRate / m_pProcData.m_fFs;
    // A synced random wave covers 90 % of the way to its next value in one period
    const float fWeight = s.m_iLfoWave == S::kLfoRandom && bSynced ? -std::expm1(-1.15f * fStep) : m_fLfoWeight;
    const float fFaster = 100.0f / m_pProcData.m_fFs; // per frame: fSpeed is back at 1 within 10 ms
    double dPhase = m_dLfoPhase;
    float fOut = m_fLfoOut, fSpeed = m_fLfoSpeed;
    for (long i = 0; i < lFrames; ++i) {
        // The phase runs from -1 to 1, so a cycle is 2 long, and 5 Hz at 48 kHz takes steps of
        // 0.00021.
        bool bBegins = (dPhase += double(fStep)) > 1.0;
        if (bBegins)
            dPhase -= 2.0;
        // Takes away the drift between the LFO and the song. A phase above 0 was late and its
        // cycle is cut short here; the flag lets a new random value be drawn.
        if (bSynced && i == m_lSyncFrame) {
            bBegins |= dPhase > 0.0; // else the cycle has just begun, a little early
            dPhase = -1.0;
        }
        if (bBegins) {
            m_uLfoSeed = m_uLfoSeed * 1664525u + 1013904223u;
            m_fLfoHeld = float(int32_t(m_uLfoSeed)) * 0x1p-31f;
        }
        // At rate 0 the wave rests at its end: the triangle and the rising wave stay at 1, the
        // falling one at -1.
        const float p = bStands ? 1.0f : float(dPhase);
        float fTo = 0.0f;
        switch (s.m_iLfoWave) {
        case S::kLfoTriangle: fTo = 2.0f * std::abs(p) - 1.0f; break;
        case S::kLfoFalling: fTo = -p; break;
        case S::kLfoRising: fTo = p; break;
        // 1 and 0, not 1 and -1: a trill leaves the note and returns to it.
        case S::kLfoRectangle: fTo = p < 0.0f; break;
        case S::kLfoSteps:
        case S::kLfoRandom: fTo = m_fLfoHeld; break;
        }
        if (s.m_iLfoWave == S::kLfoExternal)
            fOut = pInput ? pInput[i] : 0.0f;
        else
            fOut += fSpeed * fWeight * (fTo - fOut);
        fSpeed = std::min(fSpeed + fFaster, 1.0f);
        m_Lfo[i] = fOut;
    }
    m_dLfoPhase = dPhase;
    m_fLfoOut = fOut;
    m_fLfoSpeed = fSpeed;

    if (m_lNumVoicesInUse == 0) { // no glide: wheel and bender jump to the player's positions
        m_fWheel = m_fWheelTo;
        m_fBend = m_fBendTo;
    }
    // Wheel and bender rest most of the time
    const auto follow = [=, this](float f, float fTo) { return f + m_fSmooth * (fTo - f); };
    const TRamp way = m_LfoWay;
    float fDepth = At(s.m_LfoDepth, m_fWheel);
    // Asks whether one more step would still change the number. A glide stops when rounding
    // swallows its steps, often just short of the target, so a comparison with the target could
    // fail for good.
    if (!way.Moves() && follow(m_fWheel, m_fWheelTo) == m_fWheel) {
        fDepth *= way.m_fTo;
        Vec::Scale(m_Lfo.data(), fDepth, m_Lfo.data(), Vec::TLen(lFrames));
        // Lets Render skip the modulation if nothing can be heard of the LFO.
        m_bLfoHeard = fDepth != 0.0f;
    } else {
        for (long i = 0; i < lFrames; ++i) {
            m_fWheel = follow(m_fWheel, m_fWheelTo);
            m_Lfo[i] *= way.At(i) * At(s.m_LfoDepth, m_fWheel);
        }
        m_bLfoHeard = true;
    }
    // If this is false, Render need not calculate the pitch in every frame, unless something else
    // moves it.
    m_bBends = follow(m_fBend, m_fBendTo) != m_fBend;
    if (!m_bBends)
        std::fill_n(m_Bend.data(), lFrames, 1.0f + m_fBend);
    else
        for (long i = 0; i < lFrames; ++i)
            m_Bend[i] = 1.0f + (m_fBend = follow(m_fBend, m_fBendTo));
    m_lSyncFrame = m_lSyncFrame >= lFrames ? m_lSyncFrame - lFrames : -1; // counted from the next part of the block
}

// Interpolates between neighbours in the tables
inline void CVela1Backplane::LookUp(TFloat8 position, TFloat8& g, TFloat8& a, TFloat8& r) const
{
    // Position 100.25 reads rows 100 and 101 and goes a quarter of the way. Positions must lie
    // within 0 and kCutoffs - 1, which tuneFilter sees to. A load of eight floats fetches both
    // rows at once.
    const TInt8 index = __builtin_convertvector(position, TInt8);
    const TFloat8 fraction = position - __builtin_convertvector(index, TFloat8);
    TFloat8 aRows[8]; // for each voice its entry and the next one
    for (int i = 0; i < 8; ++i)
        aRows[i] = Load8(m_Tables.data() + 4 * index[i]);
    Transpose4(aRows);
    Transpose4(aRows + 4);
    const auto between = [&](int i) {
        const TFloat8 from = JoinLow8(aRows[i], aRows[i + 4]), to = JoinHigh8(aRows[i], aRows[i + 4]);
        return from + fraction * (to - from);
    };
    g = between(0);
    a = between(1);
    r = between(2);
}

// True if a lane would still change with its next step. It is a question of rounding, not of
// reaching the target.
static bool Moves(TFloat8 v, TFloat8 to, float fWeight) { return AnyLane(v + fWeight * (to - v) != v); }

// Nothing modulates the voices' filters, and their glides have come to rest
bool CVela1Backplane::IsFilterSteady(TGroup const& g) const
{
    // A filter envelope with any depth rules the steady state out, since it moves the cutoff. For
    // the modulation envelope its present value and its target must both be 0, or it would start
    // to move within the block.
    const bool bByLfo = m_LfoTo.m_fCutoff != 0.0f || m_LfoTo.m_fResonance != 0.0f,
               bByEnv = m_EnvTo.m_fCutoff != 0.0f || m_EnvTo.m_fResonance != 0.0f || m_EnvTo.m_fFM != 0.0f;
    return !(m_bLfoHeard && bByLfo) && !(bByEnv && AnyLane((g.m_Mod != 0.0f) | (g.m_ModTo != 0.0f))) &&
           !AnyLane((g.m_EnvDepth != 0.0f) | (g.m_EnvDepthTo != 0.0f)) && !Moves(g.m_Cutoff, g.m_CutoffTo, m_fSmooth) &&
           !Moves(g.m_KeyFollow, g.m_KeyFollowTo, m_fGlide);
}

template <bool kNoisy, bool kSteady> void CVela1Backplane::Render(TGroup& group, float const* pInput, long lFrames)
{
    // Works on a copy, which the last line writes back. The code for noise and for a moving filter
    // is left out by the template's switches.
    TGroup v = group;
    TFloat8* const pSum = m_vSum.data();
    const int iTap = m_iTap;
    const TRamp byFilter = m_ByFilter, envShare = m_EnvWay;

    // Most of the time little moves: values that rest are computed only once
    const auto nextAmp = [&] { return Min8(v.m_Amp + v.m_AmpWeight * (v.m_AmpTo - v.m_Amp), v.m_Level); };
    const auto nextFilter = [&] { return v.m_Filter + v.m_FilterWeight * (v.m_FilterTo - v.m_Filter); };
    const bool bModulated = m_bLfoHeard || m_fSteadyAmp != 1.0f || AnyLane((v.m_Mod != 0.0f) | (v.m_ModTo != 0.0f));
    const auto moves = [&](float TDepths::*pDepth) {
        return bModulated && (m_LfoTo.*pDepth != 0.0f || m_EnvTo.*pDepth != 0.0f);
    };
    const bool bLevel = Moves(v.m_Level, v.m_LevelTo, m_fLevelGlide), bGlides = Moves(v.m_Step, v.m_StepTo, m_fGlide);
    // If this is false, the envelopes rest and the first frame's gain holds for the whole block.
    const bool bEnvelopes = bLevel || byFilter.Moves() ||
                            AnyLane((v.m_FadeStep != 0.0f) | (nextAmp() != v.m_Amp) | (nextFilter() != v.m_Filter));
    // A rest below a millionth is cut off. Otherwise it would die away for a long time and keep
    // the pitch from coming to rest.
    v.m_BendLeft = v.m_BendLeft * v.m_BendLeft > 1e-12f ? v.m_BendLeft : TFloat8{};
    const bool bBends = m_bBends || AnyLane(v.m_BendLeft != 0.0f);
    const bool bPitch = bGlides || bBends || moves(&TDepths::m_fPitch), bMix = moves(&TDepths::m_fMix),
               bAmp = m_fSteadyAmp != 1.0f || moves(&TDepths::m_fAmp);

    // f, moved by the LFO and the modulation envelope
    TFloat8 lfo = {}, env = {};
    const auto modulated = [&](auto f, float fByLfo, float fByEnv) { return f + lfo * fByLfo + env * fByEnv; };
    TFloat8 step = {}, mix = Splat8(m_fMain), level = {}, gain = {};
    TFloat8 g = {}, a = {}, k = {};
    // Resonance above 3 is reduced near Nyquist: with k = 4 and r = 0.5 it ends at 3.5. Below 3, r
    // has no effect.
    const auto tuneFilter = [&](TFloat8 position) {
        TFloat8 r = {};
        LookUp(Clamp8(position, 0.0f, float(kCutoffs - 1)), g, a, r);
        k = Max8(kSteady ? Splat8(m_fResonance) : modulated(m_fResonance, m_LfoTo.m_fResonance, m_EnvTo.m_fResonance),
                 TFloat8{});
        if (AnyLane(k > 3.0f))
            k += (r - 1.0f) * Max8(k - 3.0f, TFloat8{});
    };
    if constexpr (kSteady)
        tuneFilter(v.m_KeyFollow + v.m_Cutoff);
    bool bAttack = AnyLane((v.m_FilterTo > 1.0f) | (v.m_Filter > 1.0f));
    // Silences the lanes that aren't in use and undoes what m_fBoost takes from the filter's
    // input.
    const TFloat8 on = v.m_On / m_fBoost;

    // A stage passes on its input times a, and some of its state. While a is constant, it is left out in the loop, and
    // applied at the end for all stages together.
    TFloat8 aShares[4] = { Splat8(1.0f), Splat8(1.0f), Splat8(1.0f), Splat8(1.0f) };
    for (int j = 0; kSteady && j < 4; ++j) {
        // The shares are a, a squared and so on up to the fourth power. The states are divided by
        // them here and multiplied again after the loop, so other blocks find them in their normal
        // form. With a moving filter the shares stay 1.
        aShares[j] = j > 0 ? a * aShares[j - 1] : a;
        v.m_aStage[j] /= aShares[j];
    }
    const TFloat8 heard = aShares[iTap], fedBack = aShares[3];
    TFloat8 feedback = v.m_Feedback / fedBack, aStage[4];
    std::copy_n(v.m_aStage, 4, aStage);

    const float fTriangle = m_fTriangle, fSawtooth = m_fSawtooth, fPulse = m_fPulse, fTrim = m_fTrim,
                fHighPass = m_fHighPass, fBoost = m_fBoost, fFat = m_fFat;
    for (long i = 0; i < lFrames; ++i) {
        if (bEnvelopes || i == 0) [[unlikely]] {
            v.m_Level += m_fLevelGlide * (v.m_LevelTo - v.m_Level);
            v.m_Amp = nextAmp();
            v.m_Filter = nextFilter();
            // Lane by lane, an envelope above 1 is set to exactly 1 and turns to its decay. The
            // search ends when no lane is left in its attack.
            if (bAttack) {
                const TInt8 top = v.m_Filter > 1.0f;
                v.m_Filter = top ? 1.0f : v.m_Filter;
                v.m_FilterTo = top ? Splat8(m_fSustain) : v.m_FilterTo;
                v.m_FilterWeight = top ? Splat8(m_fDecay) : v.m_FilterWeight;
                bAttack = AnyLane(v.m_FilterTo > 1.0f);
            }
            // In release the value can be below 0, which would turn the signal upside down; such
            // lanes are silent. In ADSR mode byFilter is 1, and the filter envelope takes over the
            // gain.
            const TFloat8 amp =
                v.m_Amp > 0.0f ? v.m_Amp + byFilter.At(i) * (v.m_Level * v.m_Filter - v.m_Amp) : TFloat8{};
            level = gain = amp * (on * v.m_Fade) * heard;
            v.m_Fade = Clamp8(v.m_Fade - v.m_FadeStep, 0.0f, 1.0f);
        }
        if (bModulated) [[unlikely]] {
            v.m_Mod += m_fModWeight * (v.m_ModTo - v.m_Mod);
            env = envShare.At(i) * v.m_Mod;
            lfo = m_Lfo[i] * (m_fSteadyLfo + (1.0f - m_fSteadyLfo) * env * env);
            if (bMix)
                mix = modulated(m_fMain, m_LfoTo.m_fMix, m_EnvTo.m_fMix);
            // With an amplitude envelope the steady part is 0, and the envelope alone opens the
            // voice. While its share fades out for a new destination, the steady part comes back,
            // so the note doesn't drop out.
            if (bAmp)
                gain = level * modulated(1.0f - envShare.At(i) * (1.0f - m_fSteadyAmp), m_LfoTo.m_fAmp, m_EnvTo.m_fAmp);
        }
        if (bPitch || i == 0) [[unlikely]] {
            v.m_Step += m_fGlide * (v.m_StepTo - v.m_Step);
            v.m_BendLeft -= m_fSmooth * v.m_BendLeft;
            // The lower limit keeps 1 / step finite. The upper one is a full cycle per frame, so
            // that taking 2 off once always brings the phase below 1.
            step =
                Clamp8(v.m_Step * modulated(m_Bend[i] + v.m_BendLeft, m_LfoTo.m_fPitch, m_EnvTo.m_fPitch), 1e-6f, 2.0f);
        }

        // Oscillator
        v.m_Phase += step;
        const TInt8 wraps = LaneByLane([](auto p) { return p >= 1.0f; }, v.m_Phase);
        TFloat8 fraction = {}; // of a frame since the edge
        if (AnyLane(wraps)) [[unlikely]] {
            const TFloat8 inverse = 1.0f / step;
            v.m_Phase = wraps ? v.m_Phase - 2.0f : v.m_Phase;
            // With a step of 0.02, a phase that reaches 1.005 wraps to -0.995: the edge was 0.005
            // / 0.02 = 0.25 frames ago.
            fraction = wraps ? (v.m_Phase + 1.0f) * inverse : TFloat8{};
            // Counts 3, 2, 1, 0 and begins again. The choice below picks m_aSubSteps[m_SubStep]
            // without a lookup for every lane.
            v.m_SubStep = wraps ? (v.m_SubStep - 1) & 3 : v.m_SubStep;
            const TFloat8 low = (v.m_SubStep & 1) == 0 ? Splat8(m_aSubSteps[0]) : Splat8(m_aSubSteps[1]),
                          high = (v.m_SubStep & 1) == 0 ? Splat8(m_aSubSteps[2]) : Splat8(m_aSubSteps[3]);
            v.m_Sub = wraps ? (v.m_SubStep < 2 ? low : high) : v.m_Sub;
            const TFloat8 width = modulated(m_fPulseWidth, m_LfoTo.m_fPulseWidth, m_EnvTo.m_fPulseWidth);
            // The width changes just where a cycle begins. If it moved within the cycle, the pulse
            // could cross its edge more than once.
            v.m_Threshold = wraps ? PulseWidth(width, step) : v.m_Threshold;
            v.m_InverseStep = wraps ? inverse : v.m_InverseStep;
        }
        const TFloat8 triangle = 2.0f * Max8(v.m_Phase, -v.m_Phase) - 1.0f;
        const TFloat8 pulse = LaneByLane([](auto p, auto end, auto high) { return p < end ? -high : high; }, v.m_Phase,
                                         v.m_Threshold, Splat8(fPulse));
        const TFloat8 sum = mix * (pulse + fSawtooth * v.m_Phase + fTriangle * triangle) + (1.0f - mix) * v.m_Sub;
        // The output is one frame late: the sample before is sent on now, so that an edge found in
        // this frame can still change it.
        TFloat8 now = Bend8(Clamp8(sum, -1.0f, 1.0f), fTrim), before = v.m_Sample;

        // An edge lies between two frames, and both are rounded off
        const TInt8 edge = wraps | LaneByLane([](auto a, auto b) { return a != b; }, pulse, v.m_Pulse);
        if (AnyLane(edge)) [[unlikely]] {
            const TInt8 rises = pulse > v.m_Pulse;
            // u is the time since the edge in frames, from 0 to 1. For a step from 1 to -1 in the
            // middle, at 0.5, the two samples become 0.6875 and -0.6875. An edge exactly on this
            // frame leaves the older sample as it was and puts the new one halfway.
            const TFloat8 u = Clamp8(rises ? (v.m_Phase - v.m_Threshold) * v.m_InverseStep : fraction, 0.0f, 1.0f),
                          w = u - 1.0f;
            const TFloat8 middle = 0.5f * (before + now), half = 0.5f * (before - now);
            before = edge ? middle + half * w * (0.5f * w * w - 1.5f) : before;
            now = edge ? middle - half * u * (1.5f - 0.5f * u * u) : now;
            v.m_Pulse = pulse;
        }
        if constexpr (kNoisy) {
            // One step of the generator per frame and lane. Noise and input are added after the
            // edges have been rounded, and have a soft curve of their own, so they don't distort
            // the oscillator.
            v.m_Seed = v.m_Seed * 1664525u + 1013904223u;
            const TFloat8 noise = __builtin_convertvector(TInt8(v.m_Seed), TFloat8) * 0x1p-31f;
            const TFloat8 extra = (1.0f - mix) * (m_fNoise * noise + m_fExternal * pInput[i]);
            before += Bend8(Clamp8(extra, -1.0f, 1.0f), fTrim);
        }
        v.m_Sample = now;
        // m_HighPass follows the mean of the signal at 20 Hz, and the filter gets what is left.
        const TFloat8 in = before - v.m_HighPass;
        v.m_HighPass += fHighPass * in;

        // Filter
        if constexpr (!kSteady) {
            v.m_Cutoff += m_fSmooth * (v.m_CutoffTo - v.m_Cutoff);
            v.m_EnvDepth += m_fSmooth * (v.m_EnvDepthTo - v.m_EnvDepth);
            v.m_KeyFollow += m_fGlide * (v.m_KeyFollowTo - v.m_KeyFollow);
            // The cutoff is a sum of table positions. Through m_fFM the triangle moves it at the
            // pitch of the note, as strongly as the envelope allows.
            tuneFilter(v.m_Filter * v.m_EnvDepth + v.m_KeyFollow + v.m_Cutoff + lfo * m_LfoTo.m_fCutoff +
                       env * (m_EnvTo.m_fCutoff + m_EnvTo.m_fFM * triangle));
        }
        TFloat8 x = fBoost * in + kNearlyNothing;
        // First, so that the compiler fuses this product and not the other
        const TFloat8 back = (k * fedBack) * feedback;
        // Limits the feedback, so that an oscillating filter stays bounded. In the fat modes the
        // input is added in the same measure: at low frequencies it cancels the feedback and the
        // bass stays. Without it, k = 2 leaves 1 / (1 + 1.5 * 2), a quarter of the bass.
        const TFloat8 u = Clamp8(k * fFat * x - back, -1.0f, 1.0f);
        x = (x + 1.5f * u) - (0.5f * u) * (u * u); // Bend8, written so that the feedback waits for two steps only
        // The stages' states are added up separately, so that no stage waits for another
        TFloat8 aPassed[4], passed = x, held = {}, power = Splat8(1.0f);
        for (int j = 0; j < 4; ++j) {
            // Both branches calculate the same filter: a stage passes on a times its input plus
            // 0.3 - g times its state. In the steady one the factors a are left to heard, fedBack
            // and the loop's end.
            if constexpr (kSteady) {
                held += aStage[j];
                aStage[j] = passed - g * aStage[j];
                passed = x + (0.3f - g) * held;
            } else {
                held = a * held + (0.3f - g) * aStage[j];
                aStage[j] = a * passed - g * aStage[j];
                power *= a;
                passed = power * x + held;
            }
            aPassed[j] = passed;
        }
        // The fourth stage feeds back whichever stage is heard, and it does so one frame later.
        feedback = passed;
        pSum[i] += gain * aPassed[iTap];
    }
    // Undoes the division from before the loop, since the next block may have another cutoff or a
    // moving filter.
    for (int j = 0; j < 4; ++j)
        v.m_aStage[j] = aShares[j] * aStage[j];
    v.m_Feedback = fedBack * feedback;
    group = v;
}

void CVela1Backplane::Process(float** ppIn, float** ppOut)
{
    const long lFrames = m_pProcData.m_lFrames;
    // The null buffer lets Render read an input without asking whether there is one.
    float const* const pInput = m_pSynth->GetNumInputs() > 0 && ppIn[0] ? ppIn[0] : CGen::m_pNullBuf;
    const bool bNewEnv = m_Asked.m_iModTarget != m_iModTarget;
    // The old destinations are silent now, so they can be exchanged unheard. If the envelope keeps
    // its destination, its share never left 1 and isn't waited for.
    if (m_bNewTargets && m_LfoShare.Value() == 0.0f && (!bNewEnv || m_EnvShare.Value() == 0.0f)) {
        m_bNewTargets = false;
        AimModulation();
        for (long v = 0; v < kMaxVoices && bNewEnv; ++v)
            if (m_aVoices[v].m_bNew) // its envelope has hardly begun
                Group(v).m_Mod[Lane(v)] = At(m_ModFrom, m_aVoices[v].m_fVelocity);
        // After the new marks were used, because AimVoices limits the envelope's values to the
        // range between the new ends.
        AimVoices();
        m_LfoShare.Set(1.0f);
        m_EnvShare.Set(1.0f);
    }
    // Both ramps must be taken before MakeLfo and Render, which read them frame by frame. Render
    // also needs the finished LFO and bend of this block.
    m_LfoWay = m_LfoShare.Next(lFrames);
    m_EnvWay = m_EnvShare.Next(lFrames);
    MakeLfo(pInput, lFrames);
    m_ByFilter = m_AmpByFilter.Next(lFrames);
    std::fill_n(m_vSum.begin(), lFrames, TFloat8{});
    long lUsed = 0;
    for (long lGroup = 0; lGroup < kGroups; ++lGroup) {
        TGroup& group = m_aGroups[lGroup];
        // A group without a sounding voice costs nothing. In the others, silent lanes are
        // calculated along and muted by m_On.
        if (!AnyLane(group.m_On != 0.0f))
            continue;
        const bool bSteady = IsFilterSteady(group);
        if (m_fNoise != 0.0f || m_fExternal != 0.0f)
            bSteady ? Render<true, true>(group, pInput, lFrames) : Render<true, false>(group, pInput, lFrames);
        else
            bSteady ? Render<false, true>(group, pInput, lFrames) : Render<false, false>(group, pInput, lFrames);
        for (long v = lGroup * kLanes; v < (lGroup + 1) * kLanes; ++v) {
            const long l = Lane(v);
            // A voice ends when its fade is over, or when it is released and has died away. A held
            // note with an amplitude of 0 stays, since it may have just begun.
            if (group.m_On[l] != 0.0f && (group.m_Fade[l] <= 0.0f || (!m_aVoices[v].m_bGate && group.m_Amp[l] <= 0.0f)))
                TurnOff(v);
            lUsed += group.m_On[l] != 0.0f;
        }
    }
    // Set, MakeLfo and FollowSong ask this number whether they may jump instead of gliding.
    m_lNumVoicesInUse = lUsed;
    // Eight frames of eight lanes are turned round, so that one sum of vectors yields eight
    // finished samples. With 20 frames, the third pass reads 8 rows and copies 4 samples; the
    // spare rows at the end of m_vSum make this possible.
    for (long i = 0; i < lFrames; i += kLanes) {
        TFloat8* const p = m_vSum.data() + i;
        Transpose8(p);
        float aSums[kLanes];
        Store8(aSums, ((p[0] + p[1]) + (p[2] + p[3])) + ((p[4] + p[5]) + (p[6] + p[7])));
        std::copy_n(aSums, std::min(kLanes, lFrames - i), ppOut[0] + i);
    }
}
}
