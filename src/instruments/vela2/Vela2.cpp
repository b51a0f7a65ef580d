/*
 * Turns parameters and audio blocks into work for the voices in CVela2Backplane and for the
 * effects behind them. Coefficients passes most values on at once, but only notes those for
 * voicing, detune and effects; ApplyChanges then carries out each noted group once and has to
 * follow every batch of parameters. It also hands over the latest points of the vector envelope.
 * In each block ProcessAux keeps the synced LFO 2 and the synced envelope loop in step with the
 * song, and ProcessFX lets the effects ring on after the last voice. A phase of kNowhere is NaN,
 * which agrees with no position, so LFO 2 is synced afresh when the song runs.
 */
#include "instruments/vela2/Vela2.h"
#include "dsp/Units.h"
#include "instruments/vela2/Vela2Params.h"
#include "platform/Convert.h"
#include <algorithm>

inline namespace vxdsp {

using namespace Vela2Param;
using C = TVela2Common;
using V = CVela2Voice;

static constexpr float kControlTime = 0.0004f; // seconds

// Longer blocks are cut: the voices' buffers stay in the cache
static long Stretch(float fFs, long lMaxFrames)
{
    // At least 256 frames or four times the control rate's result, but never more than the host's
    // maximum. If the function returns 16, then 4 * 16 = 64 loses against 256; a host maximum of
    // 128 still gives 128.
    return std::min(lMaxFrames, std::max(256L, 4 * CProcData::ControlRateForFsAndTimeResolution(fFs, kControlTime)));
}

// Surround needs the speakers' directions
static float const* Angles(long lOutputs, TAudioBusFormat eFormat)
{
    return lOutputs > 2 ? AngleForChannelTab(eFormat) : nullptr;
}

CVela2::CVela2(float fFs, long lInputs, long lOutputs, CBasicFXHost* pHost, TAudioBusFormat eFormat, long lMaxFrames,
               long lMaxVoices)
    : CSynth(fFs, lInputs, lOutputs, pHost, Stretch(fFs, lMaxFrames), kControlTime), CVela2Controls(pHost),
      m_FX(fFs, lOutputs, Stretch(fFs, lMaxFrames), eFormat, Angles(lOutputs, eFormat)), m_Lfo2Sync(fFs),
      m_LoopSync(fFs)
{
    m_bSurround = lOutputs > 2;
    m_lNumVoices = std::min(lMaxVoices, CVela2Backplane::kVoices);
    m_lMaxVoicesPerNote = 4;
    m_fUnisonDetune = 0.01f;
    // Has to come before the calls below, which reach the voices through it. The flags for new
    // voices, effects and detune begin as true, so the first ApplyChanges sets up all three.
    SetBackplane(new CVela2Backplane(m_ProcData, lOutputs, lInputs, Angles(lOutputs, eFormat)));
    SetVectorData();
    ApplyChanges();
    Reset();
}

// Parameters

void CVela2::Coefficients(long lParam, float f)
{
    CVela2Backplane& voices = Backplane();
    const long l = ToInt32(f);
    // Parameters that repeat for each oscillator are split into an index and the number that the
    // first oscillator has: kOscOn + kPerOsc + 2 becomes oscillator 1 and kOscOn + 2.
    // SetOscillator thus needs only one set of cases. Routes below work alike.
    if (lParam >= kOscOn && lParam < kOscOn + 3 * kPerOsc)
        return SetOscillator(int((lParam - kOscOn) / kPerOsc), kOscOn + (lParam - kOscOn) % kPerOsc, f);
    if (lParam >= kTarget && lParam < kTarget + kRoutes * kPerRoute)
        return SetRoute(int((lParam - kTarget) / kPerRoute), kTarget + (lParam - kTarget) % kPerRoute, f);
    // These come in pairs, apart from the other route parameters: kRouteBypass + 5 is route 2 and
    // the second of its pair.
    if (lParam >= kRouteBypass && lParam < kRouteBypass + 2 * kRoutes)
        return SetRoute(int((lParam - kRouteBypass) / 2), kRouteBypass + (lParam - kRouteBypass) % 2, f);
    if ((lParam >= kTimeScale && lParam <= kVectorMode) || lParam == kVectorCurve)
        return SetVector(lParam, f);
    if (lParam >= kCtrlA && lParam <= kCtrlF)
        return voices.SetCtrlAssign(int(lParam - kCtrlA), l);

    const auto envelopes = [&](long lEnv, auto&& set) { voices.ForEnvelopes(lEnv, set); };
    // Envelopes 2 and 3 share the cases below. The value has a meaning only there, since it is
    // computed for every parameter that gets this far.
    const long lEnv = lParam < kAttackSoft + kPerEnv ? 2 : 3;
    switch (lParam) {
    case kVoices:
        // Voices, keyboard mode and unison are only noted here. SetVoices may restart what sounds,
        // and that should happen once for a whole batch.
        m_lVoicesSet = l;
        m_bNewVoices = true;
        break;
    case kKeyboardMode:
        m_lKeyboard = l;
        m_bNewVoices = true;
        break;
    case kUnison:
        m_bUnison = f > 0.0f;
        m_bNewVoices = true;
        break;
    case kTune: m_fTune = 0.01f * f; break;
    case kAnalog: {
        // Asked before and after the new value: where it ends the drift, the phases are set anew,
        // or they would stay wherever the drift had left them.
        const bool bDrifted = DriftsApart();
        m_fUnisonDetune = 4.0f * f;
        if (bDrifted && !DriftsApart())
            voices.ResetPhases();
        break;
    }
    case kBendUp:
        m_fBendRangeUp = f;
        SetBendRange();
        break;
    case kBendDown:
        m_fBendRangeDown = f;
        SetBendRange();
        break;
    case kMonoModeBendRange: m_fChannelBendRange = f; break;
    case kMidiMonoMode: SetBaseChannel(l); break;
    case kBeatDetune:
        // The parameter counts quarters: 2 gives a share of 0.5, and 4 puts the whole detune in
        // Hz. SetDetune combines it with the cents later.
        m_fBeatDetune = 0.25f * f;
        m_bNewDetune = true;
        break;
    case kGlide: voices.ForVoices([=](V& v) { v.SetGlide(f); }); break;
    case kVolume:
        // The volume isn't applied to the sound here; the host gets it as a gain.
        if (CSynth::m_pHost)
            CSynth::m_pHost->SetOutputGain(GainFromDb(f));
        break;
    case kOscStart: // free, soft, hard
        // Any value but 1 and 2 counts as free: the phases are set once now, and the voices get
        // -1. Soft gives them the start phase 0, hard gives -2.
        if (l != 1 && l != 2)
            voices.ResetPhases();
        voices.ForVoices([=](V& v) { v.SetStartPhase(l == 1 ? 0.0f : l == 2 ? -2.0f : -1.0f); });
        break;

    case kFilterReset: voices.ForVoices([=](V& v) { v.m_bFilterReset = f != 0.0f; }); break;
    case kSineLevel: voices.Set(C::kSineLevel, f); break;
    // A parameter of 0 leaves a drive of 0.5, the same value that the backplane begins with; 1
    // gives 4.5.
    case kDrive: voices.Set(C::kDrive, 4.0f * f + 0.5f); break;
    case kFilterRouting: voices.Set(C::kParallel, l != 0 ? 1.0f : 0.0f); break;
    case kFilterBlend: voices.Set(C::kBlend, f); break;
    case kFilterActivity: voices.Set(C::kBypass, l != 0 ? 1.0f : 0.0f); break;
    case kFilter1Mode: voices.ForVoices([=](V& v) { v.m_Filter1.SetMode(l); }); break;
    // The second filter's modes count one higher than the parameter, so that 0 chooses mode 1.
    case kFilter2Mode: voices.ForVoices([=](V& v) { v.m_Filter2.SetMode(l + 1); }); break;
    case kCutoff1: voices.SetCutoff(0, f); break;
    case kCutoff2: voices.SetCutoff(1, f); break;
    case kResonance1: voices.Set(C::kReso1, f); break;
    case kResonance2: voices.Set(C::kReso2, f); break;
    case kFatness: voices.ForVoices([=](V& v) { v.m_Filter2.SetFatness(f); }); break;
    case kFilterFM: voices.Set(C::kFM, f); break;

    case kLfo1Wave: voices.ForVoices([=](V& v) { v.m_Lfo.SetWave(l); }); break;
    case kLfo1Rate: voices.ForVoices([=](V& v) { v.m_Lfo.SetRate(f); }); break;
    case kLfo1Delay: voices.ForVoices([=](V& v) { v.m_Lfo.SetDelay(f); }); break;
    case kLfo2Wave: voices.Lfo2().SetWave(l); break;
    case kLfo2Rate:
        // A negative rate chooses a tempo sync by its number: -3 becomes sync setting 3. The
        // expected phase is forgotten in either case, so that a synced LFO finds its place again
        // in the next running block.
        m_bLfo2Synced = f < 0.0f;
        m_dLfo2Phase = kNowhere;
        if (m_bLfo2Synced)
            m_Lfo2Sync.SetLfoRate(int(-l), 0.5f);
        else
            voices.Lfo2().SetRate(f);
        break;

    case kEnv1Mode: envelopes(1, [=](CADSRrc& e) { e.SetSustain(f == 1.0f ? 1.0f : 0.0f); }); break;
    case kEnv1Trigger: voices.SetEnv1Trigger(l); break;
    case kEnv1AttackSoft: envelopes(1, [=](CADSRrc& e) { e.SetAttack(f); }); break;
    case kEnv1Attack: envelopes(1, [=](CADSRrc& e) { e.SetMaxVeloAttack(f); }); break;
    case kEnv1Decay:
        // One parameter serves both stages, so the envelope falls with the same setting whether
        // the key is held or not.
        envelopes(1, [=](CADSRrc& e) {
            e.SetDecay(f);
            e.SetRelease(f);
        });
        break;
    case kAttackSoft:
    case kAttackSoft + kPerEnv: envelopes(lEnv, [=](CADSRrc& e) { e.SetAttack(f); }); break;
    case kAttack:
    case kAttack + kPerEnv: envelopes(lEnv, [=](CADSRrc& e) { e.SetMaxVeloAttack(f); }); break;
    case kDecay:
    case kDecay + kPerEnv: envelopes(lEnv, [=](CADSRrc& e) { e.SetDecay(f); }); break;
    case kSustainTime:
    case kSustainTime + kPerEnv: envelopes(lEnv, [=](CADSRrc& e) { e.SetSusTime(f); }); break;
    case kSustain:
    case kSustain + kPerEnv: envelopes(lEnv, [=](CADSRrc& e) { e.SetSustain(f); }); break;
    case kRelease:
    case kRelease + kPerEnv: envelopes(lEnv, [=](CADSRrc& e) { e.SetRelease(f); }); break;
    case kVelocity:
    case kVelocity + kPerEnv: envelopes(lEnv, [=](CADSRrc& e) { e.SetVeloToLevel(f); }); break;

    case kDistType:
        m_FXSettings.m_lDistortion = l;
        m_bNewFX = true;
        break;
    case kDistGain:
        m_FXSettings.m_fGain = f;
        m_bNewFX = true;
        break;
    case kDistTone:
        m_FXSettings.m_fTone = f;
        m_bNewFX = true;
        break;
    case kModType:
        m_FXSettings.m_lModulation = l;
        m_bNewFX = true;
        break;
    case kModRate:
        m_FXSettings.m_fRate = f;
        m_bNewFX = true;
        break;
    case kModIntensity:
        m_FXSettings.m_fIntensity = f;
        m_bNewFX = true;
        break;

    case kPadXTarget: voices.Routes().Change(CVela2Router::kPadX).m_iTarget = int(l); break;
    case kPadYTarget: voices.Routes().Change(CVela2Router::kPadY).m_iTarget = int(l); break;
    // Both ends of the amount get the same value, because a pad's route has one amount parameter
    // only.
    case kPadXAmount: voices.Routes().SetAmounts(CVela2Router::kPadX, f, f); break;
    case kPadYAmount: voices.Routes().SetAmounts(CVela2Router::kPadY, f, f); break;

    case kSurroundRange:
    case kSurroundDiversity:
    case kLegacySurround:
        // The voices' surround panners are touched only with more than two outputs, the same
        // condition under which the backplane connects them.
        if (m_bSurround)
            voices.ForVoices([=](V& v) {
                if (lParam == kSurroundRange)
                    v.m_pSurround->SetPanAngle(0.5f * f);
                else if (lParam == kSurroundDiversity)
                    v.m_pSurround->SetDiversity(0, f);
                else
                    v.m_pSurround->SetLevelMode(f != 0.0f ? CSurroundGain::kFree : CSurroundGain::kConstantPower);
            });
        break;
    default: break;
    }
}

void CVela2::SetOscillator(int i, long lKind, float f)
{
    switch (lKind) {
    case kOscOn: Backplane().SetOscOn(i, f == 1.0f); break;
    case kSemitone: Backplane().ForVoices([=](V& v) { v.m_aOscs[i].m_Pitch.SetSemitone(f); }); break;
    case kDetune:
        // Kept in cents, because what the oscillator gets depends on the beat share too, and that
        // may come in the same batch.
        m_afDetune[i] = f;
        m_bNewDetune = true;
        break;
    case kWave: Backplane().SetOscWave(i, f); break;
    case kTable: Backplane().SetOscTable(i, long(f)); break;
    default: break;
    }
}

void CVela2::SetRoute(int i, long lKind, float f)
{
    CVela2Router& routes = Backplane().Routes();
    switch (lKind) {
    case kTarget: routes.Change(i).m_iTarget = int(f); break;
    case kSource: routes.Change(i).m_iSource = int(f); break;
    case kVia: routes.Change(i).m_iVia = int(f); break;
    // The two amounts arrive one by one, so each is stored together with the other as it stands.
    case kAmount: routes.SetAmounts(i, f, routes.GetMax(i)); break;
    case kAmountVia: routes.SetAmounts(i, routes.GetMin(i), f); break;
    // The parameter says bypass and the field says on, hence the comparison with 0.
    case kRouteBypass: routes.Change(i).m_bOn = f == 0.0f; break;
    case kViaInvert: routes.Change(i).m_bInverted = f != 0.0f; break;
    default: break;
    }
}

void CVela2::SetVector(long lParam, float f)
{
    const long l = ToInt32(f);
    // The new segment number counts points after their latest inserts and deletes. ApplyChanges
    // takes those over as well, but only after this parameter, when the number would already have
    // gone to the old points.
    if (lParam == kEndSeg || lParam == kSustainSeg || lParam == kLoopSeg) // the points may have new numbers
        Backplane().EditPoints(m_Points.Latest());
    const auto set = [this](auto&& f) { Backplane().ForVoices([&](V& v) { f(v.m_Vector); }); };
    switch (lParam) {
    case kTimeScale: {
        // Values less than 1 away from 100 snap to exactly 1: 99.5 gives 1, while 98 gives 0.98
        // and 200 gives 2.
        const float fScale = std::abs(f - 100.0f) < 1.0f ? 1.0f : 0.01f * f;
        set([=](CSegEnvV& e) {
            e.SetRelAttack(fScale);
            e.SetRelDecay(fScale);
            e.SetRelRelease(fScale);
        });
        break;
    }
    case kLoopSmooth: set([=](CSegEnvV& e) { e.SetLoopTime(f); }); break;
    case kLoopRate:
        m_bLoopSynced = f < 0.0f;
        if (m_bLoopSynced)
            m_LoopSync.SetLfoRate(int(-l), 0.5f);
        // Makes ProcessAux hand the synced period over in its next block, as no real period equals
        // 0. Without sync the period follows from the rate, 4 Hz giving 250 ms; a rate of 0 or a
        // synced one sets 0 for now.
        m_fLoopPeriod = 0.0f;
        set([=](CSegEnvV& e) { e.SetDesLoopDur(f > 0.0f ? 1000.0f / f : 0.0f); });
        break;
    // The point and the switch come as separate parameters in any order. Both are kept, and each
    // change sends the combined result, -1 standing for no solo.
    case kSelectPoint:
    case kPointSolo:
        (lParam == kSelectPoint ? m_lSoloPoint : m_lSoloOn) = l;
        set([this](CSegEnvV& e) { e.SetSoloPoint(m_lSoloOn != 0 ? m_lSoloPoint : -1); });
        break;
    case kEndSeg: set([=](CSegEnvV& e) { e.SetEndSeg(l); }); break;
    case kSustainSeg:
        set([=](CSegEnvV& e) {
            if (l != e.GetSustainSeg()) // else a voice that holds there would go on
                e.SetSustainSeg(l);
        });
        break;
    case kStopMode: set([=](CSegEnvV& e) { e.SetStopMode(l); }); break;
    case kLoopMode: set([=](CSegEnvV& e) { e.SetLoopMode(l); }); break;
    case kLoopCount: set([=](CSegEnvV& e) { e.SetLoopCnt(l); }); break;
    case kLoopSeg: set([=](CSegEnvV& e) { e.SetLoopSeg(l); }); break;
    case kVectorMode:
        // The modes become two shares between 0 and 1. They glide like other common values, so the
        // backplane can fade between the envelope's levels and the fixed ones.
        Backplane().Set(C::kVecMix, l == kVectorMix || l == kVectorMixAndPad ? 1.0f : 0.0f);
        Backplane().Set(C::kVecXY, l >= kVectorPad ? 1.0f : 0.0f);
        break;
    case kVectorCurve:
        set([=](CSegEnvV& e) {
            e.SetGlobalCurve(f);
            e.SetMode(f == 0.0f ? 0 : 3);
        });
        break;
    default: break;
    }
}

void CVela2::SetBendRange()
{
    // Both are set anew for either parameter, because the lower range may follow the upper one: up
    // 2 and down -1 bend by 2 both ways.
    m_fBendUp = m_fBendRangeUp;
    m_fBendDown = m_fBendRangeDown < 0.0f ? m_fBendRangeUp : m_fBendRangeDown;
}

// Detunes in cents, in Hz, or partly in each. Hz are computed for middle C and beat equally fast on every key.
void CVela2::SetDetune()
{
    m_fDetuneKeyScaling = m_fBeatDetune;
    for (int i = 0; i < 3; ++i) {
        // With a share of 0.5 and 10 cents, the beat part is 0.5 * 0.0058 * 262, about 0.76 Hz,
        // and 5 cents remain for the other part. A share of 0 leaves cents only.
        const float fCents = m_afDetune[i], fHertz = m_fBeatDetune * (std::exp2(fCents / 1200.0f) - 1.0f) * 262.0f;
        Backplane().ForVoices([=, this](V& v) {
            v.m_aOscs[i].m_Pitch.SetHertz(fHertz);
            v.m_aOscs[i].m_Pitch.SetCents((1.0f - m_fBeatDetune) * fCents);
        });
    }
}

void CVela2::SetVoices()
{
    static constexpr TKybdMode kModes[] = { kPoly, kMono, kLegato };
    const bool bPoly = m_lKeyboard < 1;
    const long lVoices = std::clamp(m_lVoicesSet, 1L, m_lNumVoices);
    m_eKybdMode = kModes[std::clamp(m_lKeyboard, 0L, 2L)];
    m_lPolyphony = bPoly ? lVoices : 1;
    // Polyphonic unison doubles each note. In the mono modes one note takes all voices, but at
    // least 2: with 8 voices the polyphony is 1 and the unison 8.
    m_lUnison = !m_bUnison ? 1 : bPoly ? 2 : std::max(lVoices, 2L);
    // Without unison the voices sit in the middle. Doubled notes use places 0.3 and 0.7, and mono
    // unison spreads over the full width.
    if (!m_bUnison)
        Backplane().SetPan(lVoices, 0.0f);
    else if (bPoly)
        Backplane().SetPanLeftRight(0.4f);
    else
        Backplane().SetPan(m_lUnison, 1.0f);
    // The same again changes nothing
    const std::array voicing{ lVoices, std::clamp(m_lKeyboard, 0L, 2L), long(m_bUnison) };
    // The stored voicing begins as zeros while the voice count is at least 1, so the first call
    // always goes on.
    if (std::exchange(m_Voicing, voicing) == voicing)
        return;
    // With nothing sounding there is nothing to restart or to clear from the effects.
    if (GetNumVoicesInUse() == 0)
        return Backplane().ResetPhases();
    RestartVoices(); // also their phases, and LFO 2
    m_FX.Reset();    // it still holds the sound that has faded out
    m_dLfo2Phase = kNowhere;
}

void CVela2::ApplyChanges()
{
    if (std::exchange(m_bNewVoices, false))
        SetVoices();
    if (std::exchange(m_bNewDetune, false))
        SetDetune();
    if (std::exchange(m_bNewFX, false)) {
        m_FX.Set(m_FXSettings);
        m_lRegionGate = m_FX.GetTail();
        // The tail that keeps the effects running also covers the ring of a phaser, which the
        // published gate leaves out.
        const float fRing = CVela2FX::PhaserRing(m_FXSettings.m_lModulation, m_FXSettings.m_fIntensity);
        const long lTail = m_lRegionGate + long(fRing * m_fFs);
        // Only a longer tail changes a countdown that is under way, and it starts that over: with
        // 300 frames left, a change from 1000 to 5000 sets 5000. A shorter one lets the old count
        // run out.
        if (std::exchange(m_lFXTail, lTail) < lTail && m_lFXLeft > 0) // what still sounds begins to ring
            m_lFXLeft = lTail;
    }
    // Handed over each time, changed or not; the backplane finds the differences and lets the
    // levels glide over the following blocks.
    Backplane().SetPoints(m_Points.Latest());
}

void CVela2::ResetFX()
{
    m_FX.Reset();
    Backplane().ResetBrightness(); // not when only voices restart: then the controller stays where the player has it
    m_dLfo2Phase = kNowhere;
}

// The block

void CVela2::ProcessAux(long lFrames, long lPosition)
{
    if (m_bLfo2Synced) {
        const long lSync = m_Lfo2Sync.GetSyncPosition(lPosition, lFrames);
        // The song may jump while the samples' position goes on, as in a cycle
        const double dStep = double(m_Lfo2Sync.m_fPhaseIncrement), dPhase = -dStep * m_Lfo2Sync.GetSyncDistance(),
                     dAway = dPhase - m_dLfo2Phase;
        // Phases are compared without their whole cycles. If 0.75 was expected and -0.25 is found,
        // they are -1 apart, which rounds away to 0. Two frames' worth of phase is tolerated; NaN
        // fails the test.
        const bool bRuns = m_Lfo2Sync.IsRunning(), bFollows = std::abs(dAway - std::round(dAway)) <= 2.0 * dStep;
        Backplane().Lfo2().SetStep(m_Lfo2Sync.m_fPhaseIncrement);
        // Otherwise the LFO runs on with its step, which spares it needless jumps.
        if (m_Lfo2Sync.m_bSyncInBlock || (bRuns && !bFollows))
            Backplane().Lfo2().SetSyncPoint(lSync, false);
        const bool bHeard = Backplane().Routes().IsRead(TVela2Lines::kLfo2);
        // The backplane runs LFO 2 only while a route reads it. Unread, it stands still and no
        // phase may be expected of it, so it is synced again once it is heard.
        m_dLfo2Phase = bRuns && bHeard ? dPhase + dStep * double(lFrames) : kNowhere;
    }
    if (m_bLoopSynced) {
        const long lSync = m_LoopSync.GetSyncPosition(lPosition, lFrames);
        const float fPeriod = m_LoopSync.m_fPeriodMs;
        // The period goes to all voices only when the tempo or the setting has changed it.
        if (m_fLoopPeriod != fPeriod)
            Backplane().ForVoices([=](V& v) { v.m_Vector.SetDesLoopDur(fPeriod); });
        m_fLoopPeriod = fPeriod;
        if (m_LoopSync.m_bSyncInBlock)
            Backplane().ForVoices([=](V& v) { v.m_Vector.SetLoopSyncPoint(lSync); });
    }
}

// Runs the effects as long as anything may still sound
void CVela2::ProcessFX(TProcessInfo* pInfo)
{
    // Each block with voices reloads the whole tail. If the effects had already stopped, they are
    // first told that they begin from silence.
    if (GetNumVoicesInUse() > 0) {
        if (m_lFXLeft <= 0)
            m_FX.BeginFromSilence();
        m_lFXLeft = m_lFXTail;
    } else if (m_lFXLeft > 0) {
        // A tail of 1000 frames lasts four blocks of 256, the fourth leaving -24. After that the
        // effects are skipped and the buffers stay as they are.
        m_lFXLeft -= pInfo->m_lFrames;
    } else {
        return;
    }
    m_FX.Process(pInfo);
}
}
