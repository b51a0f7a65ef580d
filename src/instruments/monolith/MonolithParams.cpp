// What each parameter sets in the sound
#include "dsp/Units.h"
#include "instruments/monolith/Monolith.h"
#include "instruments/monolith/MonolithParams.h"
#include <cmath>

// Translates a parameter number and its value into calls on the backplane or into fields of
// CMonolith. Coefficients offers the pair to one method after another; each returns true if it
// claims the number, and that ends the search. A number that no method claims has no effect here.
// Where parameters repeat for several objects, LFOs, envelopes or points, the methods calculate
// the index from the distance between the numbers, so they depend on the order and the gaps in
// EParam. Times that can follow the tempo go through helpers that return a mode along with the
// time.
inline namespace vxdsp {

using namespace Monolith;

void CMonolith::Coefficients(long i, float f)
{
    // SetRoute must come before SetFreeEnv: the routing parameters of the control envelopes, such
    // as kEnv1Target1, lie inside the range that SetFreeEnv claims, and it would accept them
    // without doing anything. SoftenModulation runs only for these four groups, after the new
    // value has been set.
    if (SetRoute(i, f) || SetMorphPoint(i, f) || SetFreeEnv(i, f) || SetMorphEnv(i, f))
        Backplane().SoftenModulation();
    else
        SetGlobal(i, f) || SetLfo(i, f) || SetStringAndObjects(i, f) || SetTone(i, f) || SetMorphPad(i, f) ||
            SetDelay(i, f);
}

bool CMonolith::SetGlobal(long i, float f)
{
    // The conversion cuts off the fraction, so 2.9 becomes 2. kRenderMode alone rounds to the
    // nearest number instead.
    const long l = long(f);
    if (i >= kVibratoAssign && i <= kMorphYAssign) { // assignments of MIDI controllers
        using B = CMonolithBackplane;
        // In the order of the parameters from kVibratoAssign to kMorphYAssign: kEnv1Assign lies 3
        // after the first and finds B::kForEnv1.
        static constexpr long kControls[] = { B::kForVibrato, B::kForCtrlA,  B::kForCtrlB, B::kForEnv1,
                                              B::kForEnv2,    B::kForMorphX, B::kForMorphY };
        Backplane().SetControlNumber(kControls[i - kVibratoAssign], l);
        return true;
    }
    switch (i) {
    // At least one voice always remains, and never more than m_lNumVoices.
    case kPolyphony: m_lPolyphony = std::clamp(l, 1L, m_lNumVoices); break;
    case kKeyboardMode: SetKybdMode(); break;
    case kGlideTime: Backplane().SetGlide(f); break;
    case kTune: m_fTune = 0.01f * f; break;
    case kWarmth: m_fUnisonDetune = 2.0f * f; break;
    // Both ranges are set together, so the one that does not change comes from its stored
    // parameter.
    case kBendUp: SetBendRanges(f, m_fBendDownParam); break;
    case kBendDown: SetBendRanges(m_fBendUpParam, f); break;
    case kLevel: Backplane().SetLevel(GainFromDb(f)); break;
    case kLimiterMode: SetLimiterMode(l); break;
    case kTranspose: m_fTranspose = f; break;
    case kMonoMode: SetBaseChannel(l); break;
    case kMonoBendRange: m_fChannelBendRange = f; break;
    case kRenderMode: Backplane().SetRenderMode(std::lround(f)); break;
    case kStringAnimation: Backplane().SetStringAnimation(f != 0.0f); break;
    default: return false;
    }
    return true;
}

// ---- Modulation

bool CMonolith::SetRoute(long i, float f)
{
    using B = CMonolithBackplane;
    // The parameters that belong to one router. A 0 means that the router has no such parameter;
    // real numbers begin at 1, so it matches none of them. Routers without a via source have their
    // amount in m_lMin.
    struct TRoute
    {
        long m_lRouter, m_lOn, m_lTarget, m_lVia, m_lMin, m_lMax;
    };
    static constexpr TRoute kRoutes[] = {
        { B::kVeloRouter1, kVeloOn1, kVeloTarget1, 0, kVeloAmount1, 0 },
        { B::kVeloRouter2, kVeloOn2, kVeloTarget2, 0, kVeloAmount2, 0 },
        { B::kLfo1Routers, kLfo1On1, kLfo1Target1, kLfo1Via1, kLfo1Amount1, kLfo1ViaAmount1 },
        { B::kLfo1Routers + 1, kLfo1On2, kLfo1Target2, kLfo1Via2, kLfo1Amount2, kLfo1ViaAmount2 },
        { B::kLfo2Routers, kLfo2On1, kLfo2Target1, kLfo2Via1, kLfo2Amount1, kLfo2ViaAmount1 },
        { B::kLfo2Routers + 1, kLfo2On2, kLfo2Target2, kLfo2Via2, kLfo2Amount2, kLfo2ViaAmount2 },
        { B::kJitter1Routers, kJitter1On1, kJitter1Target1, 0, kJitter1Amount1, 0 },
        { B::kJitter1Routers + 1, kJitter1On2, kJitter1Target2, 0, kJitter1Amount2, 0 },
        { B::kJitter2Routers, kJitter2On1, kJitter2Target1, 0, kJitter2Amount1, 0 },
        { B::kJitter2Routers + 1, kJitter2On2, kJitter2Target2, 0, kJitter2Amount2, 0 },
        { B::kRandomRouters, kRandom1On, kRandom1Target, 0, kRandom1Amount, 0 },
        { B::kRandomRouters + 1, kRandom2On, kRandom2Target, 0, kRandom2Amount, 0 },
        { B::kVibratoRouter, 0, 0, 0, kVibratoMinDepth, kVibratoMaxDepth },
        { B::kCtrlRouters, kCtrlAOn1, kCtrlATarget1, 0, kCtrlAAmount1, 0 },
        { B::kCtrlRouters + 1, kCtrlAOn2, kCtrlATarget2, 0, kCtrlAAmount2, 0 },
        { B::kCtrlRouters + 2, kCtrlBOn1, kCtrlBTarget1, 0, kCtrlBAmount1, 0 },
        { B::kCtrlRouters + 3, kCtrlBOn2, kCtrlBTarget2, 0, kCtrlBAmount2, 0 },
        { B::kEnv1Router + 1, kEnv1On1, kEnv1Target1, kEnv1Via1, kEnv1Amount1, kEnv1ViaAmount1 },
        { B::kEnv1Router + 2, kEnv1On2, kEnv1Target2, kEnv1Via2, kEnv1Amount2, kEnv1ViaAmount2 },
        { B::kEnv2Router + 1, kEnv2On1, kEnv2Target1, kEnv2Via1, kEnv2Amount1, kEnv2ViaAmount1 },
        { B::kEnv2Router + 2, kEnv2On2, kEnv2Target2, kEnv2Via2, kEnv2Amount2, kEnv2ViaAmount2 },
        { B::kMorphRouters, 0, 0, kMorphEnvDepthModSource, 0, 0 },
        { B::kMorphRouters + 1, 0, 0, kMorphEnvDepthModSource, 0, 0 },
    };
    CMonolithBackplane& b = Backplane();
    bool bFound = false;
    // Goes through the whole table even after a match, since one parameter may serve several
    // routers: kMorphEnvDepthModSource sets the via source of both morph routers.
    for (TRoute const& route : kRoutes) {
        const long r = route.m_lRouter;
        if (i == route.m_lOn)
            b.SetRouterActive(r, f != 0.0f);
        else if (i == route.m_lTarget)
            b.SetRouterDest(r, long(f));
        else if (i == route.m_lVia)
            b.SetRouterVia(r, long(f));
        else if (i == route.m_lMin)
            b.SetRouterMin(r, f);
        else if (i == route.m_lMax)
            b.SetRouterMax(r, f);
        else
            continue;
        bFound = true;
    }
    if (bFound)
        return true;
    switch (i) {
    // The value is already an entry of EModSource, so the curve is chosen by choosing the velocity
    // line that the router reads.
    case kVeloCurve1: b.SetRouterSource(b.kVeloRouter1, long(f)); return true;
    case kVeloCurve2: b.SetRouterSource(b.kVeloRouter2, long(f)); return true;
    case kCtrlAMode1: // controllers A and B: as they are, or as they were when the note began
    case kCtrlAMode2:
    case kCtrlBMode1:
    case kCtrlBMode2: {
        // The four mode parameters lie 4 apart and the routers follow one another: kCtrlBMode1 is
        // 8 after kCtrlAMode1 and gives the third router, the first one of controller B. The held
        // sources lie 5 above the direct ones, so kFromCtrlB, 3, becomes kFromHeldCtrlB, 8.
        const long r = b.kCtrlRouters + (i - kCtrlAMode1) / 4,
                   lSource = r < b.kCtrlRouters + 2 ? kFromCtrlA : kFromCtrlB;
        b.SetRouterSource(r, f != 0.0f ? lSource + kFromHeldCtrlA - kFromCtrlA : lSource);
        return true;
    }
    default: return false;
    }
}

bool CMonolith::SetLfo(long i, float f)
{
    CMonolithBackplane& b = Backplane();
    // LFO numbers on the backplane: 0 is the vibrato, 1 and 2 are the LFOs, 3 and 4 the jitters.
    // The jitters have only a rate here.
    if (i == kJitter1Bandwidth || i == kJitter2Bandwidth) {
        b.SetLfoRate(i == kJitter1Bandwidth ? 3 : 4, f);
        return true;
    }
    // For each parameter of the vibrato the corresponding one of LFO 1; 0: none. LFO 2 has the same ones as LFO 1.
    static constexpr long kVibrato[] = { kLfo1Waveform, kLfo1Rate, 0, 0, kLfo1PhaseVari, 0, kLfo1Curve };
    const bool bVibrato = i >= kVibratoWave && i <= kVibratoCurve;
    const long lLfo = bVibrato ? 0 : i >= kLfo2Waveform ? 2 : 1;
    // Everything is brought to the numbers of LFO 1, so that one switch serves three oscillators.
    // kLfo2Rate is 152 and becomes 134, kLfo1Rate. Numbers that belong to no LFO match no case and
    // are refused.
    const long lParam = bVibrato ? kVibrato[i - kVibratoWave] : lLfo == 2 ? i - kLfoStep : i;
    switch (lParam) {
    case kLfo1Waveform: b.SetLfoWave(lLfo, f); break;
    // Gets the original number i and not lParam, because the vibrato and the two LFOs must remain
    // distinguishable there.
    case kLfo1Rate: SetSyncableLfoRate(i, lLfo, f); break;
    case kLfo1RateModSource: b.SetLfoRateModSource(lLfo, long(f)); break;
    case kLfo1RateModAmount: b.SetLfoRateModAmount(lLfo, f); break;
    case kLfo1PhaseVari: b.SetLfoPhaseRnd(lLfo, f); break;
    case kLfo1Delay: b.SetLfoDelay(lLfo, f); break;
    case kLfo1Curve: b.SetLfoCurve(lLfo, f); break;
    default: return false;
    }
    return true;
}

// ---- The string, what acts on it, and what it passes

// The values that morph, by point
bool CMonolith::SetMorphPoint(long i, float f)
{
    // kLegacySurround is the first number after the morph values: from 444 to 578 there are 135
    // numbers, which is 5 points of 27.
    if (i < kFirstMorphValue || i >= kLegacySurround)
        return false;
    CMonolithBackplane& b = Backplane();
    // Number 500 is 56 after the first: point 2, value 2, the media loss. For the objects, value 9
    // gives (9 - 4) / 4 = 1, the second object. lObject has a meaning only in the cases of the
    // objects.
    const long lPoint = (i - kFirstMorphValue) / kMorphPointStep, lValue = (i - kFirstMorphValue) % kMorphPointStep,
               lObject = (lValue - kMorphObject1Position) / 4;
    switch (lValue) {
    case kMorphStiffness: b.SetStiffness(f, lPoint); break;
    case kMorphInnerLoss: b.SetInnerLoss(f, lPoint); break;
    case kMorphMediaLoss: b.SetMediaLoss(f, lPoint); break;
    case kMorphTensionMod: b.SetTensionMod(f, lPoint); break;
    case kMorphObject1Position:
    case kMorphObject2Position:
    case kMorphObject3Position: b.SetExcitePos(lObject, f, lPoint); break;
    case kMorphObject1Strength:
    case kMorphObject2Strength:
    case kMorphObject3Strength: b.SetExciteStrength(lObject, f, lPoint); break;
    case kMorphObject1Timbre:
    case kMorphObject2Timbre:
    case kMorphObject3Timbre: b.SetExciteTimbre(lObject, f, lPoint); break;
    case kMorphObject1Variation:
    case kMorphObject2Variation:
    case kMorphObject3Variation: b.SetExciteTweak1(lObject, f, lPoint); break;
    case kMorphPickupAPosition:
    case kMorphPickupBPosition: b.SetPickupPos(lValue - kMorphPickupAPosition, f, lPoint); break;
    case kMorphWaveShapeInScale: b.SetWaveShapeInScale(f, lPoint); break;
    case kMorphWaveShapeVariation: b.SetWaveShapeVari(f, lPoint); break;
    case kMorphFilterCutoff: b.SetFilterCutoff(f, lPoint); break;
    case kMorphFilterResonance: b.SetFilterResonance(f, lPoint); break;
    default: break;
    }
    // The places in a point's block that have no value of their own are claimed too, without
    // effect.
    return true;
}

bool CMonolith::SetStringAndObjects(long i, float f)
{
    CMonolithBackplane& b = Backplane();
    // Ends at the gate mode of object 3, which has no velocity parameter. Position, strength,
    // timbre and variation of the objects also fall into this range and are claimed without
    // effect; their values come by point through SetMorphPoint.
    if (i >= kObject1On && i <= kObject3GateMode) {
        static constexpr long kObjectStep = kObject2On - kObject1On;
        const long lObject = (i - kObject1On) / kObjectStep;
        // The objects lie 12 apart. kObject2Velocity, 78, is 20 after kObject1On: object 1, and 58
        // + 8 is kObject1Velocity.
        switch (kObject1On + (i - kObject1On) % kObjectStep) {
        case kObject1On: b.SetExciteUsed(lObject, f != 0.0f); break;
        case kObject1Type: b.SetExciteType(lObject, long(f)); break;
        case kObject1GateMode: b.SetExciteGateMode(lObject, long(f)); break;
        case kObject1Velocity: b.SetExciteVeloSens(lObject, f); break;
        default: break;
        }
        return true;
    }
    switch (i) {
    case kResolution: b.SetNumElements(long(f)); break;
    // The switch inverts the polarity of the second pickup by a negative level.
    case kPickupBPhase: b.SetPickupLevel(1, f != 0.0f ? -1.0f : 1.0f); break;
    // The pickups move apart, one to each side, whereas kKeyStereo moves both the same way.
    case kPickupStereo:
        b.SetPickupPan(0, f);
        b.SetPickupPan(1, -f);
        break;
    case kKeyStereo:
        b.SetKeyPan(0, f);
        b.SetKeyPan(1, f);
        break;
    case kSurroundRange: b.SetPanAngle(0.5f * f); break;
    case kSurroundDiversity: b.SetDiversity(f); break;
    case kLegacySurround: b.UseLegacySurroundLevelMode(f != 0.0f); break;
    default: return false;
    }
    return true;
}

// The shaper's scale and variation and the filter's cutoff and resonance match no case here, since
// each point of the morph has its own; SetMorphPoint sets them.
bool CMonolith::SetTone(long i, float f)
{
    CMonolithBackplane& b = Backplane();
    switch (i) {
    case kWaveShapeOn: b.SetWaveShapeUsed(f != 0.0f); break;
    case kWaveShapeType: b.SetWaveShapeType(long(f)); break;
    case kFilterOn: b.SetFilterUsed(f != 0.0f); break;
    case kFilterType: b.SetFilterType(long(f)); break;
    case kFilterKeyTrack: b.SetFilterKeyTrack(f); break;
    case kFilterVelocity: b.SetFilterVeloSens(f); break;
    // Envelope 0 is the one for the amplitude. After either attack time SetKybdMode runs again,
    // when the backplane already has the new value.
    case kAmpAttackSoft:
        b.SetEnvAttackSoft(0, f);
        SetKybdMode();
        break;
    case kAmpAttackHard:
        b.SetEnvAttackHard(0, f);
        SetKybdMode();
        break;
    case kAmpDecay: b.SetEnvDecay(0, f); break;
    case kAmpSustain: b.SetEnvSustain(0, f); break;
    case kAmpRelease: b.SetEnvRelease(0, f); break;
    default: return false;
    }
    return true;
}

// ---- Envelopes

bool CMonolith::SetFreeEnv(long i, float f)
{
    // Claims the whole range, including titles and numbers without a case below. Whatever else
    // must act on a number in this range has to be asked earlier in Coefficients.
    if (i < kEnv1RunMode || i > kEnv2LevelVelocity)
        return false;
    CMonolithBackplane& b = Backplane();
    // The comparison gives 0 or 1, and envelope 2 is brought to the numbers of envelope 1, which
    // lie 50 lower.
    const long lEnv = i >= kEnv2Title, lParam = i - kEnvStep * lEnv;
    // Each point has time, curve, variation and level in a row. kEnv2Curve3 becomes 253, which is
    // 9 after kEnv1Time1: point 1 + 9 / 4 = 3, and the remainder 1 is the curve.
    if (lParam >= kEnv1Time1 && lParam <= kEnv1Level4) {
        const long lPoint = 1 + (lParam - kEnv1Time1) / 4;
        long lMode;
        float fTime;
        switch ((lParam - kEnv1Time1) % 4) {
        case 0:
            GetSegmentTime(lEnv, lPoint, f, lMode, fTime);
            b.SetFreeEnvTime(lEnv, lPoint, fTime, lMode);
            break;
        case 1: b.SetFreeEnvCurve(lEnv, lPoint, f); break;
        case 2: b.SetFreeEnvVari(lEnv, lPoint, f); break;
        case 3: b.SetFreeEnvLevel(lEnv, lPoint, f); break;
        }
        return true;
    }
    switch (lParam) {
    case kEnv1RunMode: b.SetFreeEnvRunMode(lEnv, long(f)); break;
    case kEnv1Record: b.SetFreeEnvRecordEnable(lEnv, f != 0.0f); break;
    case kEnv1RecordTrigger: b.SetFreeEnvRecordTriggerMode(lEnv, long(f)); break;
    // Point 0 is the start: no segment leads to it, so it has only a level and stands outside the
    // groups of four.
    case kEnv1Level0: b.SetFreeEnvLevel(lEnv, 0, f); break;
    case kEnv1SustainMode: b.SetFreeEnvSustainMode(lEnv, long(f)); break;
    case kEnv1SustainPoint: b.SetFreeEnvSustainPoint(lEnv, long(f)); break;
    case kEnv1VariModSource: b.SetFreeEnvVariModSource(lEnv, long(f)); break;
    case kEnv1VariModAmount: b.SetFreeEnvVariModAmount(lEnv, f); break;
    case kEnv1LoopPoint: b.SetFreeEnvLoopPoint(lEnv, long(f)); break;
    // Percent become a factor: 100 leaves the times unchanged.
    case kEnv1TimeScale: b.SetFreeEnvTimeScale(lEnv, 0.01f * f); break;
    case kEnv1AttackVelocity: b.SetFreeEnvAttackVeloSens(lEnv, f); break;
    case kEnv1LevelVelocity: b.SetFreeEnvLevelVeloSens(lEnv, f); break;
    default: break;
    }
    return true;
}

// Belongs to the second group in Coefficients, so moving the pad does not call SoftenModulation.
// The backplane has a method of the same name with other arguments, which moves one axis.
bool CMonolith::SetMorphPad(long i, float f)
{
    switch (i) {
    case kSelectedPoint: Backplane().SelectMorphPoint(long(f)); break;
    case kMorphX: Backplane().SetMorphX(f); break;
    case kMorphY: Backplane().SetMorphY(f); break;
    case kMorphEnvScan: Backplane().SetMorphScan(f); break;
    default: return false;
    }
    return true;
}

bool CMonolith::SetMorphEnv(long i, float f)
{
    CMonolithBackplane& b = Backplane();
    if (i >= kMorphEnvLevelX0 && i <= kMorphEnvLevelY8) {
        // Point 0 has no time, so adding 1 makes all groups equal: time, X, Y. kMorphEnvLevelY3 is
        // 10 after the first: 11 / 3 gives point 3 and the remainder 2 gives Y.
        const long lPoint = (i - kMorphEnvLevelX0 + 1) / 3;
        long lMode;
        float fTime;
        switch ((i - kMorphEnvLevelX0 + 1) % 3) {
        case 0:
            // The envelope number -1 asks for the morph envelope. The time and the mode it returns
            // belong together and are passed on as a pair.
            GetSegmentTime(-1, lPoint, f, lMode, fTime);
            b.SetMorphEnvTime(lPoint, fTime, lMode);
            break;
        case 1: b.SetMorphEnvLevelX(lPoint, f); break;
        case 2: b.SetMorphEnvLevelY(lPoint, f); break;
        }
        return true;
    }
    switch (i) {
    case kMorphRunMode: b.SetMorphEnvRunMode(long(f)); break;
    case kMorphEnvSelected: b.SetMorphEnvSelectedPoint(long(f)); break;
    case kMorphRecord: b.SetFreeEnvRecordEnable(-1, f != 0.0f); break;
    case kMorphRecordTrigger: b.SetFreeEnvRecordTriggerMode(-1, long(f)); break;
    case kMorphEnvSustainMode: b.SetMorphEnvSustainMode(long(f)); break;
    case kMorphSustainPoint: b.SetMorphEnvSustainPoint(long(f)); break;
    case kMorphEnvLoopPoint: b.SetMorphEnvLoopPoint(long(f)); break;
    case kMorphEnvDepth: b.SetMorphEnvDepth(0.01f * f); break;
    case kMorphEnvDepthModAmount: b.SetMorphEnvDepthModAmount(f); break;
    case kMorphEnvTimeScale: b.SetMorphEnvTimeScale(0.01f * f); break;
    case kMorphEnvShape: // below 0: curved transitions; above 0: more of the recorded movement
        // At -0.5 the curve is -0.5 and the variation -1; at 0.5 the curve is 0 and the variation
        // -0.5. Both are set each time, so crossing 0 leaves nothing behind from the other side.
        b.SetMorphEnvCurve(-1, std::min(f, 0.0f));
        b.SetMorphEnvVari(-1, std::max(f, 0.0f) - 1.0f);
        break;
    default: return false;
    }
    return true;
}

// ---- Delay

bool CMonolith::SetDelay(long i, float f)
{
    CMonolithBackplane& b = Backplane();
    switch (i) {
    case kDelayOn: b.SetDelayUsed(f != 0.0f); break;
    case kDelayLevel: b.SetDelayLevel(0.01f * f); break;
    case kDelayBaseTime: {
        long lMode;
        float fTime;
        GetPolySyncTimeValAndMode(i, f, lMode, fTime);
        b.SetDelayTimeBase(fTime, lMode);
        break;
    }
    case kDelayInputBalance: b.SetDelayInputBalance(f); break;
    case kDelaySpread:
        // Each step of the spread multiplies by 0.9: 0 gives 1 and 2 gives 0.81. DelayTimeCoeffs
        // takes no arguments, so the field must be set before the call; the same holds for the two
        // grooves.
        m_fSpread = std::pow(0.9f, f);
        DelayTimeCoeffs();
        break;
    case kDelaySideGroove:
        m_fSideGroove = 0.01f * f;
        DelayTimeCoeffs();
        break;
    case kDelayFeedback:
        // Sets only the path from each channel back to itself; what goes from one channel to
        // another is left to DelayCrossfeedCoeffs. With more than two outputs the delay has four
        // channels.
        for (long c = 0; c < (m_lNumOutputs > 2 ? 4 : 2); ++c)
            b.SetDelayFeedback(c, c, 0.01f * f);
        break;
    case kDelayCrossfeed:
        m_fCrossfeed = 0.01f * f;
        DelayCrossfeedCoeffs(false);
        break;
    case kDelayHighDamp: b.SetDelayFeedbackLPFreq(f); break;
    case kDelayLowDamp: b.SetDelayFeedbackHPFreq(f); break;
    case kDelayWidth: b.SetDelayStereoBase(f); break;
    case kDelayDepthGroove:
        m_fDepthGroove = 0.01f * f;
        DelayTimeCoeffs();
        break;
    case kDelayCrossfeedMode:
        // The mode is stored before the coefficients are calculated. Only here is the argument
        // true; a new amount passes false.
        m_lCrossfeedMode = long(f);
        DelayCrossfeedCoeffs(true);
        break;
    default: return false;
    }
    return true;
}
}
