/*
 * Renders the voices of the FM synthesizer, eight side by side in a group: a wave from a table
 * shifts the phases of two detuned sines, and a plain sine an octave below the note joins them.
 * Setters and Start mostly write targets, the fields with To, which Render approaches step by step
 * so that changes don't click. Process first moves the values common to all voices, then runs
 * envelopes and Render group by group, and finally sums the lanes. The groups share the envelope
 * rows, so a group must be rendered before the next one's envelopes run.
 */
#include "instruments/glint1/MiniFMBackplane.h"
#include "dsp/FastMath.h"
#include "dsp/oscillators/LaneGroup.h"
#include "dsp/oscillators/modulation/Router.h"
#include "framework/Smoothing.h"
#include <algorithm>
#include <cmath>
#include <cstring>

inline namespace vxdsp {

using S = TMiniFMSettings;

static constexpr long kPressureControl = 130, kExpressionControl = 11;
static constexpr float kLeastRelease = 0.8f; // ms: faster falls click

static TFloat8 Exp2(TFloat8 v)
{
    return Join8(ExactExp2(__builtin_shufflevector(v, v, 0, 1, 2, 3)),
                 ExactExp2(__builtin_shufflevector(v, v, 4, 5, 6, 7)));
}
static TFloat8 Nearest(TFloat8 v) // whole number
{
    // Around 1.5 * 2^23 floats are whole numbers, so the addition rounds: 2.7 becomes 3. This
    // holds for magnitudes below 2^22, and only if the compiler may not reorder float sums.
    constexpr float kShift = 12582912.0f;
    return (v + kShift) - kShift;
}
static TFloat8 Wrapped(TFloat8 phase)
{
    // Takes off one cycle at most, so the phase must be below 2; hence the limits on the steps in
    // Render.
    return LaneByLane([](auto p) { return p >= 1.0f ? p - 1.0f : p; }, phase);
}
static TFloat8 Sine(TFloat8 cycles) // any number of them
{
    // First to half a cycle either way, then mirrored into the quarters next to 0, where the short
    // series is accurate: 2.4 becomes 0.4 and then 0.1, which has the same sine.
    TFloat8 x = cycles - Nearest(cycles);
    x = LaneByLane([](auto v) { return v > 0.25f ? 0.5f - v : v < -0.25f ? -0.5f - v : v; }, x);
    const TFloat8 x2 = x * x;
    return x * (6.2831853f + x2 * (-41.341702f + x2 * (81.605249f + x2 * (-76.705859f + x2 * 42.058694f))));
}

namespace {
struct TSamples
{
    TFloat8 m_Value, m_Way; // at the sample, and from there to the next one
};
} // namespace
// Reads each voice's own table, where both values lie side by side and are loaded together. lAhead: distance to another
// wave's table.
static inline TSamples LookUp(float const* const* ppTables, TInt8 sample, long lAhead)
{
    int32_t ai[8];
    std::memcpy(ai, &sample, sizeof ai);
    // A double is only a carrier for two floats. The order 0, 1, 4, 5 and 2, 3, 6, 7 lets the
    // shuffles below stay within the halves of the vectors.
    double ad[8];
    for (long l = 0; l < 8; ++l)
        std::memcpy(&ad[l], ppTables[l] + lAhead + 2 * long(ai[l]), sizeof(double));
    const auto a = TFloat8(TDouble4{ ad[0], ad[1], ad[4], ad[5] }), b = TFloat8(TDouble4{ ad[2], ad[3], ad[6], ad[7] });
    return { __builtin_shufflevector(a, b, 0, 2, 8, 10, 4, 6, 12, 14),
             __builtin_shufflevector(a, b, 1, 3, 9, 11, 5, 7, 13, 15) };
}

CMiniFMBackplane::TWeights CMiniFMBackplane::TWeights::OfShare(float f) const
{
    return { WeightOfShare(m_fFast, f), WeightOfShare(m_fMiddle, f), WeightOfShare(m_fSlow, f),
             WeightOfShare(m_fGlide, f), WeightOfShare(m_fModDecay, f) };
}

CMiniFMBackplane::CMiniFMBackplane(CProcData& procData)
    : CSynthBackplane(procData, 2, 0), m_AmpRows(size_t(8 * (procData.m_lNumControlBlocks + 1))),
      m_ModRows(m_AmpRows.size()), m_vLeft(size_t(procData.m_lMaxFrames)), m_vRight(m_vLeft.size()),
      m_vCommon(size_t(procData.m_lNumControlBlocks + 1))
{
    const float fRate = procData.m_fFs * procData.m_fInvControlRate;
    m_Weights.m_fFast = SmoothingWeight(10.0f, fRate);
    m_Weights.m_fMiddle = SmoothingWeight(20.0f, fRate);
    m_Weights.m_fSlow = SmoothingWeight(50.0f, fRate);
    for (long v = 0; v < kVoices; ++v) {
        auto& pVoice = m_avpVoices[v];
        pVoice = std::make_unique<TVoice>(procData);
        // Four voices share a row, and a group has two rows: voice 13 is lane 5 and belongs to the
        // second. The groups use the same two rows in turn.
        const long lRow = 4 * (v % kLanes / 4) * (procData.m_lNumControlBlocks + 1);
        pVoice->m_Amp.SetOutput(0, m_AmpRows.data() + lRow);
        pVoice->m_Mod.SetOutput(0, m_ModRows.data() + lRow);
        pVoice->m_Amp.SetStopOnSusNull(true);
    }
}

// The setting

void CMiniFMBackplane::Set(S const& s)
{
    if (s.m_lFMControl != m_Settings.m_lFMControl) // the old controller's value must not stay for good
        m_FM.m_fTo = 0.0f;
    if (s.m_lVibratoControl != m_Settings.m_lVibratoControl)
        m_Vibrato.m_fTo = 0.0f;
    const bool bNewPitch = s.m_fEnvToPitch != m_Settings.m_fEnvToPitch;
    m_Settings = s;
    if (IsExpressionTaken())
        SetScalingByExpression(1.0f);
    const float fRate = m_pProcData.m_fFs * m_pProcData.m_fInvControlRate;
    m_Weights.m_fGlide = SmoothingWeight(s.m_fGlide, fRate);
    m_Weights.m_fModDecay = SmoothingWeight(s.m_Mod.m_fDecay, fRate);
    m_Intensity.m_fTo = 0.25f * s.m_fIntensity;
    m_EnvToFM.m_fTo = 0.25f * s.m_fEnvToFM;
    m_ControlToFM.m_fTo = 0.3f * s.m_fFMControl;
    // A positive amount acts on FM and is squared: 0.5 gives 0.0625. A negative one gives 0 here
    // and becomes vibrato in Render.
    m_LfoToFM.m_fTo = 0.25f * std::max(s.m_fLfoAmount, 0.0f) * s.m_fLfoAmount;
    m_Wave.m_fTo = s.m_fWave;
    // Half of the detuning is in Hz: this half beats equally fast on every key. It is computed for middle C.
    m_fDetune = std::exp2(0.5f * s.m_fDetune / 1200.0f);
    // For 10 cents this is 0.76 Hz, as much as the other 5 cents make at 262 Hz. An octave higher
    // those make 1.52 Hz, while this part stays at 0.76.
    m_fHzUp = 0.5f * 262.0f * (std::exp2(s.m_fDetune / 1200.0f) - 1.0f);
    m_fHzDown = 0.5f * 262.0f * (1.0f - std::exp2(-s.m_fDetune / 1200.0f));
    for (long v = 0; v < kVoices; ++v) {
        TVoice& voice = *m_avpVoices[v];
        for (auto [pEnvelope, times] : { std::pair(&voice.m_Amp, s.m_Amp), { &voice.m_Mod, s.m_Mod } }) {
            pEnvelope->SetAttack(times.m_fAttack);
            pEnvelope->SetMaxVeloAttack(times.m_fAttack);
            pEnvelope->SetDecay(times.m_fDecay);
            pEnvelope->SetSustain(times.m_fSustain);
            pEnvelope->SetRelease(std::max(times.m_fRelease, kLeastRelease));
            pEnvelope->SetVeloToLevel(s.m_fVelocity);
        }
        Group(v).m_ModOffsetTo[Lane(v)] = ModulatorOffset(v);
        if (bNewPitch) // because the envelope's effect on the pitch jumps, too
            Group(v).m_ModOffset[Lane(v)] = ModulatorOffset(v);
    }
    MakeGains();
}

void CMiniFMBackplane::SetSpread(bool bWide, bool bMono)
{
    // In mono mode even voices go left and odd ones right, otherwise the lower half goes left and
    // the upper half right.
    for (long v = 0; v < kVoices; ++v)
        m_afPan[v] = !bWide ? 0.0f : (bMono ? v % 2 == 0 : v < kVoices / 2) ? -1.0f : 1.0f;
    MakeGains();
}

void CMiniFMBackplane::MakeGains()
{
    constexpr float kMaster = 0.25118864f; // -12 dB
    const float fSpread = m_Settings.m_fDetune != 0.0f ? 1.0f : 0.0f;
    const float aPans[] = { -fSpread, fSpread, 0.0f },
                aLevels[] = { 1.0f, 1.0f, 2.0f * m_Settings.m_fSub * m_Settings.m_fSub };
    for (long v = 0; v < kVoices; ++v)
        for (long i = 0; i < 3; ++i) {
            // The places of oscillator and voice add up and are clamped: with detuning, a voice on
            // the left has its first sine hard left and its second in the middle, where both
            // channels get 1 - 0.25 = 0.75 of the level.
            const float fRight = std::clamp(0.5f + 0.5f * (aPans[i] + m_afPan[v]), 0.0f, 1.0f), fLeft = 1.0f - fRight;
            Group(v).m_aGainsTo[0][i][Lane(v)] = kMaster * aLevels[i] * (1.0f - fRight * fRight);
            Group(v).m_aGainsTo[1][i][Lane(v)] = kMaster * aLevels[i] * (1.0f - fLeft * fLeft);
        }
    m_lGainsLeft = long(0.01f * m_pProcData.m_fFs);
}

void CMiniFMBackplane::JumpToGains(TGroup& group) { std::copy_n(group.m_aGainsTo[0], 6, group.m_aGains[0]); }

// Cancels what the envelope does to the modulator's pitch at the sustain level, so that a held
// note settles at its own pitch. If the envelope's peak is worth 12 semitones and sustain is 0.5,
// the offset is -6: the pitch falls from +6 to 0. The voice's m_fLevel must be set before.
float CMiniFMBackplane::ModulatorOffset(long lVoice) const
{
    return -CRouter::PitchAmount(m_Settings.m_fEnvToPitch) * m_avpVoices[lVoice]->m_fLevel *
           m_Settings.m_Mod.m_fSustain;
}

// Notes

void CMiniFMBackplane::Reset()
{
    for (long v = 0; v < kVoices; ++v) {
        TVoice& voice = *m_avpVoices[v];
        voice.m_Amp.Reset();
        voice.m_Mod.Reset();
        voice.m_fTuning = voice.m_fBend = 0.0f;
        voice.m_bPlayed = false;
    }
    // This clears the gains as well, so MakeGains has to follow. Its targets are then taken at
    // once, which is why m_lGainsLeft goes back to 0.
    m_aGroups = {};
    MakeGains();
    std::for_each(m_aGroups.begin(), m_aGroups.end(), JumpToGains);
    m_lGainsLeft = 0;
    ResetVoiceUsed();
    m_lNumVoicesInUse = 0;
    JumpToValues();
}

void CMiniFMBackplane::JumpToValues()
{
    for (TSmooth* p : { &m_Bend, &m_Pressure, &m_Vibrato, &m_FM, &m_Intensity, &m_EnvToFM, &m_LfoToFM, &m_ControlToFM })
        p->m_fValue = p->m_fTo;
    if (std::exchange(m_Wave.m_fValue, m_Wave.m_fTo) != m_Wave.m_fTo)
        m_aWaves[m_iWaves].Play(m_Wave.m_fValue);
}

void CMiniFMBackplane::AimOffset(long lVoice, bool bAtOnce)
{
    const TVoice& voice = *m_avpVoices[lVoice];
    TGroup& g = Group(lVoice);
    const long l = Lane(lVoice);
    g.m_OffsetTo[l] = voice.m_fTuning + voice.m_fBend;
    if (bAtOnce)
        g.m_Offset[l] = g.m_OffsetTo[l];
}
bool CMiniFMBackplane::SetNoteDetune(long lVoice, float fSemitones, bool bAtOnce)
{
    m_avpVoices[lVoice]->m_fTuning = fSemitones;
    AimOffset(lVoice, bAtOnce);
    return true;
}
void CMiniFMBackplane::SetVoicePitchbend(long lVoice, float fSemitones)
{
    m_avpVoices[lVoice]->m_fBend = fSemitones;
    AimOffset(lVoice, !IsOn(lVoice));
}
void CMiniFMBackplane::SetPolyPressure(long lVoice, float f)
{
    Group(lVoice).m_PressureTo[Lane(lVoice)] = f;
    if (!IsOn(lVoice))
        Group(lVoice).m_Pressure[Lane(lVoice)] = f;
}

void CMiniFMBackplane::Start(long lVoice, float fTuning, float fPitch, float fVelocity, long lMode)
{
    TVoice& voice = *m_avpVoices[lVoice];
    TGroup& g = Group(lVoice);
    const long l = Lane(lVoice);
    const bool bSounds = IsOn(lVoice);
    if (!bSounds) { // the note begins at the bender's place, and those that sound still glide there
        // The pitches that sound stay as they are: with the bend at 0.5 on its way to 2, the
        // voices get -1.5 and the common value becomes 2. The remainder fades with the weight the
        // bend itself glides with.
        for (TGroup& group : m_aGroups)
            group.m_BendLeft += m_Bend.m_fValue - m_Bend.m_fTo;
        m_Bend.m_fValue = m_Bend.m_fTo;
        g.m_BendLeft[l] = 0.0f;
    }
    SetNoteDetune(lVoice, fTuning, !bSounds);
    m_abVoiceInUse[lVoice] = true;
    g.m_NoteTo[l] = fPitch;
    // A voice's first note and a restart begin at their own pitch; other notes glide from the one
    // the voice played last.
    if (!std::exchange(voice.m_bPlayed, true) || lMode == kStartRestart) // nothing to glide from
        g.m_Note[l] = fPitch;
    // Only pitch and tuning change; envelopes, level and phases run on. On a silent voice a legato
    // note starts like others.
    if (lMode == kStartLegato && bSounds)
        return;
    // With a sensitivity of 0.5, a velocity of 0.4 gives 0.7. ModulatorOffset reads this further
    // down.
    voice.m_fLevel = 1.0f - m_Settings.m_fVelocity * (1.0f - fVelocity);
    if (lMode == kStartAttack)
        g.m_Pressure[l] = g.m_PressureTo[l] = 0.0f;
    const bool bGoesOn = lMode == kStartRestart && bSounds; // on from the present level and phase: a jump would click
    for (CADSRrc* pEnvelope : { &voice.m_Mod, &voice.m_Amp }) {
        pEnvelope->SetStart(fVelocity, !bGoesOn);
        pEnvelope->Start();
    }
    g.m_ModOffset[l] = g.m_ModOffsetTo[l] = ModulatorOffset(lVoice);
    if (bGoesOn)
        return;
    g.m_Lfo[l] = 0.25f; // at its maximum
    g.m_CarrierA[l] = g.m_CarrierB[l] = g.m_Modulator[l] = g.m_Sub[l] = g.m_Amp[l] = 0.0f;
    g.m_Index[l] = -1.0f; // Render lets it begin at its next value
}

void CMiniFMBackplane::Stop(long lVoice, float)
{
    m_avpVoices[lVoice]->m_Amp.Stop();
    m_avpVoices[lVoice]->m_Mod.Stop();
}

long CMiniFMBackplane::Shutdown(long lVoice, long lBlocks)
{
    if (!IsOn(lVoice))
        return 0;
    m_avpVoices[lVoice]->m_Amp.Shutdown(lBlocks >= 3 ? lBlocks - 1 : lBlocks);
    return 1;
}

void CMiniFMBackplane::OnSetControlChange(long lController, float fValue)
{
    // Render reads the pressure values themselves. The two conditions below don't exclude each
    // other: one controller may steer both FM and vibrato.
    if (lController == kPressureControl)
        return;
    if (lController == m_Settings.m_lFMControl)
        m_FM.m_fTo = fValue;
    if (lController == m_Settings.m_lVibratoControl)
        m_Vibrato.m_fTo = fValue;
}
bool CMiniFMBackplane::IsExpressionTaken() const
{
    return m_Settings.m_lFMControl == kExpressionControl || m_Settings.m_lVibratoControl == kExpressionControl;
}
void CMiniFMBackplane::SetExpression(float f) { SetScalingByExpression(IsExpressionTaken() ? 1.0f : f); }

// Sound

void CMiniFMBackplane::RunEnvelopes(long lGroup)
{
    // The call on the first of four envelopes is given all four. They fill the rows that Render
    // reads next.
    for (long lFirst = lGroup * kLanes; lFirst < (lGroup + 1) * kLanes; lFirst += 4) {
        ICGen *apAmp[4], *apMod[4];
        for (long i = 0; i < 4; ++i) {
            apAmp[i] = &m_avpVoices[lFirst + i]->m_Amp;
            apMod[i] = &m_avpVoices[lFirst + i]->m_Mod;
        }
        apAmp[0]->Process(4, 4, apAmp);
        apMod[0]->Process(4, 4, apMod);
    }
}

template <bool kMoves> void CMiniFMBackplane::Render(long lGroup, long lFrames, bool bMorphs)
{
    // Works on a copy that is written back at the end. kMoves is for gains that glide or a wave
    // that morphs; the other variant saves the second table and the gain steps.
    TGroup v = m_aGroups[lGroup];
    const S& s = m_Settings;
    const float fInvFs = m_pProcData.m_fInvFs, fInvAll = 1.0f / float(lFrames);
    const long lBlock = m_pProcData.m_lControlBlockSize, lRow = 4 * (m_pProcData.m_lNumControlBlocks + 1);
    const float fEnvToPitch = CRouter::PitchAmount(s.m_fEnvToPitch);
    // The vibrato lies between a fixed part and the sum of this and the controller's part: an LFO
    // amount of -0.3 and a controller amount of 0.5 give 0.3 to 0.8.
    const float fVibrato = std::max(-s.m_fLfoAmount, 0.0f), fVibratoMin = CRouter::PitchAmount(fVibrato),
                fVibratoMax = CRouter::PitchAmount(std::min(fVibrato + s.m_fVibratoControl, 1.0f));
    const bool bPressureToFM = s.m_lFMControl == kPressureControl,
               bPressureToVibrato = s.m_lVibratoControl == kPressureControl;
    const bool bSub = kMoves || s.m_fSub != 0.0f; // while its level still glides, too
    float const *const pWaves = m_aWaves[m_iWaves].Played(), *const pNext = m_aWaves[m_iWaves ^ int(bMorphs)].Played();
    TFloat8 inUse{}; // silent voices don't glide: they keep the pitch of their last note
    for (long l = 0; l < kLanes; ++l)
        inUse[l] = float(m_abVoiceInUse[lGroup * kLanes + l]);
    const auto row = [=](CAlignedBuffer<float> const& rows, long j) {
        return Join8(Load4(rows.data() + 4 * j), Load4(rows.data() + lRow + 4 * j));
    };

    for (long lFrom = 0, j = 0; lFrom < lFrames; lFrom += lBlock, ++j) {
        const long n = std::min(lBlock, lFrames - lFrom);
        const TCommon& common = m_vCommon[j];
        const TWeights& weights = n < lBlock ? m_LastWeights : m_Weights;
        // Glides, envelopes and LFO
        v.m_Note += weights.m_fGlide * inUse * (v.m_NoteTo - v.m_Note);
        v.m_Offset += weights.m_fFast * (v.m_OffsetTo - v.m_Offset);
        v.m_BendLeft -= weights.m_fSlow * v.m_BendLeft;
        v.m_Pressure += weights.m_fMiddle * (v.m_PressureTo - v.m_Pressure);
        v.m_ModOffset += weights.m_fModDecay * (v.m_ModOffsetTo - v.m_ModOffset);
        const TFloat8 env = row(m_ModRows, j), amp = row(m_AmpRows, j), pressure = v.m_Pressure + common.m_fPressure;
        v.m_Lfo = Wrapped(v.m_Lfo + std::min(s.m_fLfoRate * fInvFs * float(n), 1.0f));
        // A triangle between -1 and 1: phase 0 gives 0, 0.25 gives 1, and 0.75 gives -1.
        const TFloat8 turn = Wrapped(v.m_Lfo + 0.25f), slope = 4.0f * turn - 2.0f,
                      lfo = 1.0f - (slope < 0.0f ? -slope : slope);
        const TFloat8 via = bPressureToVibrato ? pressure : Splat8(common.m_fVibrato);
        const TFloat8 pitch = v.m_Note + v.m_Offset + v.m_BendLeft + common.m_fBend +
                              lfo * (fVibratoMin + (fVibratoMax - fVibratoMin) * via);

        // Pitches as steps in cycles per frame
        const auto step = [=](TFloat8 semitones) {
            return 440.0f * fInvFs * Exp2((semitones - 69.0f) * (1.0f / 12.0f));
        };
        // Neither beyond Nyquist nor backwards: the detuning in Hz can exceed a very low carrier.
        // Wrapped relies on this range.
        const auto limited = [](TFloat8 steps) {
            return steps < 0.0f ? TFloat8{} : steps > 0.5f ? Splat8(0.5f) : steps;
        };
        // Note 24 is 32.7 Hz, before the carrier's factor. Only the two carriers are fixed; the
        // modulator and the lower sine still follow the key.
        constexpr float kFixedPitch = 24.0f;
        const TFloat8 note = step(pitch), carrier = s.m_fCarrier * (s.m_bFixedPitch ? step(Splat8(kFixedPitch)) : note);
        const TFloat8 stepA = limited(carrier / m_fDetune - m_fHzDown * fInvFs),
                      stepB = limited(carrier * m_fDetune + m_fHzUp * fInvFs);
        const TFloat8 stepModulator = limited(s.m_fModulator * step(pitch + env * fEnvToPitch + v.m_ModOffset)),
                      stepSub = limited(0.5f * note);
        float const* apWaves[kLanes];
        // Each voice has its own level: at 0.01 cycles per frame 64 partials would reach 0.64, but
        // 32 only 0.32, so it is level 2.
        for (long l = 0; l < kLanes; ++l)
            apWaves[l] = pWaves + CFMWaves::LevelFor(stepModulator[l]) * CFMWaves::kRow;

        // The index of the modulation
        const TFloat8 control = bPressureToFM ? pressure : Splat8(common.m_fControl);
        // The index made of this is in cycles: an amount of 0.25 gives 50 * 0.0625 = 3.125.
        // Squared, a negative amount acts like a positive one, and no real index is below 0.
        const TFloat8 amount =
            common.m_fIntensity + common.m_fEnvToFM * env + common.m_fControlToFM * control + common.m_fLfoToFM * lfo;
        // At Nyquist a modulator would only alternate between two random phases: it is switched off
        const TFloat8 index = stepModulator < 0.5f ? 50.0f * amount * amount : TFloat8{};
        // A negative index is the mark that Start leaves for a new note, which takes its value at
        // once instead of ramping to it.
        v.m_Index = v.m_Index < 0.0f ? index : v.m_Index;
        const TFloat8 indexStep = (index - v.m_Index) * (1.0f / float(n)),
                      ampStep = (amp - v.m_Amp) * (1.0f / float(n));

        // Divided by the frames that are left, but by no fewer than the block has, so that the
        // glide doesn't overshoot: with 480 left and blocks of 64, the block from frame 448
        // divides by 64, not by 32.
        TFloat8 aaGainSteps[2][3] = {};
        if constexpr (kMoves)
            for (long c = 0; c < 2; ++c)
                for (long k = 0; k < 3; ++k)
                    aaGainSteps[c][k] =
                        (v.m_aGainsTo[c][k] - v.m_aGains[c][k]) / float(std::max(m_lGainsLeft - lFrom, n));

        // Equal steps are not enough to drop the second carrier: while the phases still differ
        // from an earlier detuning, it would jump.
        const bool bModulated = AnyLane((v.m_Index != 0.0f) | (index != 0.0f)),
                   bDetuned = AnyLane((stepA != stepB) | (v.m_CarrierA != v.m_CarrierB));

        for (long i = lFrom; i < lFrom + n; ++i) {
            v.m_Modulator = Wrapped(v.m_Modulator + stepModulator);
            v.m_Index += indexStep;
            v.m_Amp += ampStep;
            TFloat8 moved = {};
            if (bModulated) {
                // Phase 0.3 lies at 307.2, which is sample 307 and a fraction of 0.2.
                const TFloat8 place = v.m_Modulator * float(CFMWaves::kSamples);
                const TInt8 sample = __builtin_convertvector(place, TInt8) & int32_t(CFMWaves::kSamples - 1);
                const TFloat8 fraction = place - __builtin_convertvector(sample, TFloat8);
                auto [value, way] = LookUp(apWaves, sample, 0);
                if constexpr (kMoves) {
                    // The share grows from 0 towards 1 over the whole call, not the block, so that
                    // the next call can go on with the new table alone. If only the gains glide,
                    // both tables are the same.
                    const auto [nextValue, nextWay] = LookUp(apWaves, sample, pNext - pWaves);
                    value += fInvAll * float(i) * (nextValue - value);
                    way += fInvAll * float(i) * (nextWay - way);
                }
                moved = v.m_Index * (value + fraction * way);
            }
            v.m_CarrierA = Wrapped(v.m_CarrierA + stepA);
            v.m_CarrierB = bDetuned ? Wrapped(v.m_CarrierB + stepB) : v.m_CarrierA;
            if constexpr (kMoves)
                for (long c = 0; c < 2; ++c)
                    for (long k = 0; k < 3; ++k)
                        v.m_aGains[c][k] += aaGainSteps[c][k];
            const TFloat8 a = Sine(v.m_CarrierA + moved), b = bDetuned ? Sine(v.m_CarrierB + moved) : a;
            TFloat8 left = v.m_aGains[0][0] * a + v.m_aGains[0][1] * b,
                    right = v.m_aGains[1][0] * a + v.m_aGains[1][1] * b;
            if (bSub) {
                v.m_Sub = Wrapped(v.m_Sub + stepSub);
                const TFloat8 sub = Sine(v.m_Sub);
                left += v.m_aGains[0][2] * sub;
                right += v.m_aGains[1][2] * sub;
            }
            m_vLeft[i] += v.m_Amp * left;
            m_vRight[i] += v.m_Amp * right;
        }
    }
    m_aGroups[lGroup] = v;
}

void CMiniFMBackplane::Process(float**, float** ppOut)
{
    const long lFrames = m_pProcData.m_lFrames;
    if (lFrames < 1)
        return;
    if (m_lNumVoicesInUse == 0) // nothing to glide from
        JumpToValues();
    const TControlSteps steps(m_pProcData);
    m_LastWeights = m_Weights.OfShare(steps.m_fLast);
    // Once for all groups, since each Step moves the value on.
    for (long j = 0; j < steps.m_lCount; ++j) {
        const TWeights& w = j < steps.m_lCount - 1 ? m_Weights : m_LastWeights;
        m_vCommon[j] = { m_Bend.Step(w.m_fSlow),       m_Vibrato.Step(w.m_fMiddle),    m_FM.Step(w.m_fMiddle),
                         m_Pressure.Step(w.m_fMiddle), m_Intensity.Step(w.m_fMiddle),  m_EnvToFM.Step(w.m_fMiddle),
                         m_LfoToFM.Step(w.m_fMiddle),  m_ControlToFM.Step(w.m_fMiddle) };
    }
    const bool bMorphs = m_Wave.m_fValue != m_Wave.m_fTo;
    if (bMorphs) {
        // One step per call, as each needs a new table; the weight allows for the length of the
        // call.
        m_Wave.Step(SmoothingWeight(20.0f, m_pProcData.m_fFs / float(lFrames)));
        // Without this the approach would drag on and a table would be mixed at each call.
        if (std::abs(m_Wave.m_fTo - m_Wave.m_fValue) < 0.001f)
            m_Wave.m_fValue = m_Wave.m_fTo;
        // Goes into the idle table while Render still reads the present one; they change roles
        // after the last group.
        m_aWaves[m_iWaves ^ 1].Play(m_Wave.m_fValue);
    }

    std::fill_n(m_vLeft.begin(), lFrames, TFloat8{});
    std::fill_n(m_vRight.begin(), lFrames, TFloat8{});
    long lUsed = 0;
    for (long g = 0; g < kGroups; ++g) {
        long lOn = 0;
        // Asked before the envelopes run, so a voice that ends during this call is still rendered.
        for (long v = g * kLanes; v < (g + 1) * kLanes; ++v)
            lOn += m_abVoiceInUse[v] = IsOn(v);
        lUsed += lOn;
        if (lOn > 0) {
            RunEnvelopes(g);
            bMorphs || m_lGainsLeft > 0 ? Render<true>(g, lFrames, bMorphs) : Render<false>(g, lFrames, false);
        }
        // A silent group has no glide to render and takes the new gains at once; in the others
        // this removes rounding errors when the glide is over.
        if (lOn == 0 || m_lGainsLeft <= lFrames)
            JumpToGains(m_aGroups[g]);
    }
    m_lGainsLeft = std::max(m_lGainsLeft - lFrames, 0L);
    m_lNumVoicesInUse = lUsed;
    m_iWaves ^= int(bMorphs);
    for (long i = 0; i < lFrames && lUsed > 0; ++i) {
        ppOut[0][i] = Sum8(m_vLeft[i]);
        ppOut[1][i] = Sum8(m_vRight[i]);
    }
}
}
