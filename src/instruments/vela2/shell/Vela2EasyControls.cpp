/*
 * Lets one control move several parameters of the instrument at once. Each row of m_tMacroPara
 * names a control and its targets, and a target either runs straight between two end positions or
 * follows one of kCurves. CCTRLMacroVela2::SetFaderPosition goes through the targets of its row,
 * works out a position for each, with MapCurve where a curve is named, and hands it to that
 * parameter's controller. The path leads one way: nothing here reads a target back to move the
 * control.
 */
#include "instruments/vela2/shell/Vela2EasyControls.h"
#include "instruments/vela2/Vela2Params.h"
#include "instruments/vela2/shell/Vela2Shell.h"
#include <algorithm>
#include <initializer_list>

inline namespace vxdsp {

using namespace Vela2Param;

// A target that follows a curve; its two end positions stay 0 and are not used. iCurve is the
// place in kCurves, now 0 to 34, so a curve put in between would shift all those after it. Curve 0
// is a real curve, so a straight target needs a negative index.
static constexpr TMacroPara::TTarget Curve(int iParam, int iCurve) { return { short(iParam), 0, 0, short(iCurve) }; }

// Seven for each instrument
// clang-format off
const TMacroPara CVela2Shell::m_tMacroPara[] = {
    { 175, "Mix", 127, { { kOscX, 200, 110 }, { kOscY, 0, 155 }, { kDrive, 0, 15 } } },
    { 176, "Tuning", 9, { Curve(kSemitone, 4), Curve(kSemitone + kOsc2, 5), Curve(kSemitone + kOsc3, 6), Curve(kAnalog, 7), Curve(kDetune, 8), Curve(kDetune + kOsc2, 9) } },
    { 177, "Cutoff", 0, { { kCutoff1, 0, 500 }, { kCutoff2, 0, 500 } } },
    { 178, "Resonance", 22, { { kResonance1, 0, 64 }, { kResonance2, 0, 64 } } },
    { 179, "Attack", 0, { { kAttackSoft, 0, 127 }, { kAttack, 0, 127 }, { kAttackSoft + kEnv3, 0, 53 }, { kAttack + kEnv3, 0, 53 }, Curve(kAmount + 8 * kPerRoute, 10), Curve(kAmount + 9 * kPerRoute, 11), Curve(kEnv1Decay, 12) } },
    { 180, "Decay", 100, { { kDecay, 20, 87 }, { kDecay + kEnv3, 20, 126 }, Curve(kRelease, 13), Curve(kRelease + kEnv3, 14) } },
    { 181, "Sustain", 90, { { kSustain, 0, 127 }, { kSustain + kEnv3, 0, 127 } } },
    { 182, "Glide", 0, { { kGlide, 0, 127 } } },
    { 183, "Mix", 127, { { kOscX, 200, 110 }, { kOscY, 0, 155 } } },
    { 184, "Cutoff", 45, { { kCutoff2, 0, 500 }, { kAmountVia, 173, 140 } } },
    { 185, "Resonance", 50, { { kResonance2, 0, 100 } } },
    { 186, "Attack", 25, { Curve(kAttackSoft, 18), { kAttack, 0, 127 }, Curve(kAttackSoft + kEnv3, 18), { kAttack + kEnv3, 0, 127 } } },
    { 187, "Decay", 95, { { kDecay, 12, 88 }, { kDecay + kEnv3, 20, 127 }, { kSustain, 14, 116 }, { kRelease + kEnv3, 18, 38 } } },
    { 188, "Richness", 8, { Curve(kAnalog, 15), Curve(kDetune, 16), Curve(kDetune + kOsc2, 17) } },
    { 189, "Modulation", 64, { Curve(kLfo1Rate, 19), { kAnalog, 20, 83 }, { kDetune + kOsc2, 52, 64 }, { kDetune + kOsc3, 48, 36 } } },
    { 190, "Character", 0, { { kFilterBlend, 100, 0 }, { kSineLevel, 50, 0 } } },
    { 191, "Cutoff", 100, { { kCutoff1, 0, 500 }, { kCutoff2, 0, 500 } } },
    { 192, "Resonance", 40, { { kResonance1, 0, 80 }, { kResonance2, 0, 80 } } },
    { 193, "Cutoff Envelope", 114, { { kAmount, 100, 149 }, { kAmountVia, 100, 200 } } },
    { 194, "Duration", 0, { { kRelease + kEnv3, 40, 88 }, { kAttackSoft + kEnv3, 0, 127 }, { kAttack + kEnv3, 0, 89 }, Curve(kDecay, 20) } },
    { 195, "Animation", 104, { { kModIntensity, 0, 63 }, Curve(kAmount + kPerRoute, 21) } },
    { 196, "Modulation", 94, { { kAnalog, 0, 63 }, { kLfo1Rate, 45, 93 } } },
    { 197, "Cutoff", 32, { { kCutoff2, 0, 500 } } },
    { 198, "Resonance", 10, { { kResonance2, 0, 80 } } },
    { 199, "Attack", 91, { { kAttackSoft, 0, 127 }, { kAttack, 0, 127 }, { kAttackSoft + kEnv3, 0, 51 }, { kAttack + kEnv3, 0, 51 }, Curve(kOscX, 22), Curve(kOscY, 34), Curve(kDrive, 23), Curve(kDetune + kOsc2, 24), Curve(kDetune + kOsc3, 25) } },
    { 200, "Decay", 99, { { kDecay, 30, 127 }, { kDecay + kEnv3, 40, 127 } } },
    { 201, "Sustain", 113, { { kSustain, 0, 82 }, { kSustain + kEnv3, 5, 127 } } },
    { 202, "Release", 82, { { kRelease, 80, 127 }, { kRelease + kEnv3, 0, 127 } } },
    { 203, "Sync", 44, { { kSemitone + kOsc2, 24, 60 }, { kSemitone + kOsc3, 24, 60 }, { kAmount + 7 * kPerRoute, 100, 83 }, { kSineLevel, 0, 30 } } },
    { 204, "Sync Modulation", 33, { { kLfo2Rate, 119, 210 }, Curve(kAmount + 2 * kPerRoute, 26), Curve(kAmount + 6 * kPerRoute, 26) } },
    { 205, "Sync Envelope", 107, { { kAmountVia + kPerRoute, 100, 200 }, { kAmountVia + 3 * kPerRoute, 100, 200 } } },
    { 206, "Cutoff", 59, { { kCutoff2, 0, 500 } } },
    { 207, "Attack", 0, { { kAttackSoft + kEnv3, 0, 127 }, { kAttack + kEnv3, 0, 127 }, { kRelease, 80, 127 }, { kRelease + kEnv3, 20, 117 }, { kModIntensity, 0, 50 }, { kAnalog, 13, 53 }, { kOscX, 0, 158 }, { kOscY, 100, 28 } } },
    { 208, "Decay", 86, { { kDecay, 30, 127 }, Curve(kDecay + kEnv3, 27) } },
    { 209, "Sustain", 100, { { kSustain, 0, 82 }, { kSustain + kEnv3, 0, 127 } } },
    { 210, "Mix", 20, { { kOscX, 200, 0 }, { kOscY, 200, 100 } } },
    { 211, "Tuning", 42, { { kSemitone + kOsc2, 0, 72 } } },
    { 212, "Harmonics", 0, { { kTable + kOsc2, 0, 99 } } },
    { 213, "Timbre", 22, { { kCutoff1, 250, 500 }, { kAmount + 7 * kPerRoute, 100, 130 } } },
    { 214, "Attack", 0, { { kAttackSoft, 0, 127 }, { kAttack, 0, 127 }, Curve(kAttackSoft + kEnv3, 0), { kAttack + kEnv3, 0, 101 }, { kSustain, 0, 95 }, { kSustain + kEnv3, 0, 127 }, { kModIntensity, 0, 44 } } },
    { 215, "Decay", 113, { { kDecay, 20, 88 }, { kDecay + kEnv3, 23, 127 }, Curve(kAnalog, 1) } },
    { 216, "Release", 71, { Curve(kRelease + kEnv3, 2) } },
    { 217, "Tuning", 42, { { kSemitone + kOsc2, 0, 72 } } },
    { 218, "Harmonics", 0, { { kTable + kOsc2, 0, 99 } } },
    { 219, "Timbre", 32, { { kCutoff1, 250, 500 }, { kAmount + 7 * kPerRoute, 100, 130 } } },
    { 220, "Timbre Envelope", 74, { { kAmountVia + kPerRoute, 100, 200 } } },
    { 221, "Decay", 30, { { kDecay, 0, 127 } } },
    { 222, "Richness", 0, { { kAnalog, 0, 127 } } },
    { 223, "Distortion", 0, { { kDrive, 0, 100 }, Curve(kDistGain, 3) } },
    { 224, "Balance", 60, { { kOscX, 168, 0 }, Curve(kOscY, 28) } },
    { 225, "Modulation", 42, { Curve(kModIntensity, 31), Curve(kAnalog, 32), Curve(kFilterFM, 33) } },
    { 226, "Harmonics", 53, { { kTable, 0, 99 }, { kTable + kOsc2, 0, 99 } } },
    { 227, "Harmonic Steps", 37, { { kAmount + 2 * kPerRoute, 100, 195 }, Curve(kAmount + 3 * kPerRoute, 29) } },
    { 228, "Cutoff", 36, { Curve(kCutoff2, 30), { kResonance2, 40, 0 } } },
    { 229, "Cutoff Steps", 44, { { kAmount + kPerRoute, 100, 192 }, { kAmount + 4 * kPerRoute, 100, 160 } } },
    { 230, "Duration", 81, { { kAttackSoft + kEnv3, 0, 101 }, { kAttack + kEnv3, 0, 101 }, { kRelease + kEnv3, 13, 89 } } },
};

namespace {
// Positions of the target by those of the control, 0 to 127: straight from point to point, or in steps
struct TCurve
{
    struct TPoint
    {
        // Position of the control, then that of the target. Points must rise in m_iAt and begin at
        // 0, because MapCurve takes the point before the first one that lies above the control.
        short m_iAt, m_iTo;
    };
    // In steps, a value holds until the next point is reached: { 0, 36 }, { 112, 24 } gives 36 up
    // to 111 and 24 from 112.
    bool m_bSteps;
    // The list only refers to its points. They last because kCurves is static; a curve made inside
    // a function and handed out would point at points that are gone.
    std::initializer_list<TPoint> m_Points;
};
} // namespace
static constexpr TCurve kCurves[] = {
    { false, { { 0, 20 }, { 32, 25 }, { 64, 51 }, { 96, 76 }, { 127, 101 } } },
    { false, { { 0, 0 }, { 32, 0 }, { 64, 34 }, { 96, 50 }, { 127, 64 } } },
    { false, { { 0, 0 }, { 10, 20 }, { 20, 30 }, { 21, 30 }, { 30, 39 }, { 31, 39 }, { 40, 48 }, { 41, 48 }, { 50, 57 },
               { 51, 57 }, { 60, 66 }, { 61, 66 }, { 70, 75 }, { 71, 75 }, { 80, 84 }, { 81, 84 }, { 90, 93 }, { 91, 93 },
               { 100, 102 }, { 101, 102 }, { 110, 111 }, { 111, 111 }, { 127, 127 } } },
    { false, { { 0, 0 }, { 32, 0 }, { 64, 4 }, { 96, 36 }, { 127, 67 } } },
    // Eight intervals between the oscillators; 8 and 9 detune them within each
    { true, { { 0, 36 }, { 112, 24 } } },
    { true, { { 0, 36 }, { 48, 43 }, { 80, 48 } } },
    { true, { { 0, 36 }, { 16, 24 }, { 32, 48 }, { 48, 36 }, { 64, 24 }, { 80, 36 }, { 96, 24 }, { 112, 36 } } },
    { true, {} },
    { true, {} },
    { true, {} },
    { false, { { 0, 64 }, { 32, 96 }, { 64, 97 }, { 127, 97 } } },
    { false, { { 0, 64 }, { 31, 33 }, { 32, 32 }, { 36, 32 }, { 37, 33 }, { 127, 33 } } },
    { false, { { 0, 0 }, { 32, 38 }, { 64, 45 }, { 127, 45 } } },
    { false, { { 0, 90 }, { 90, 90 }, { 127, 127 } } },
    { false, { { 0, 0 }, { 32, 14 }, { 64, 29 }, { 96, 44 }, { 127, 64 } } },
    { false, { { 0, 0 }, { 32, 11 }, { 64, 38 }, { 96, 64 }, { 127, 90 } } },
    { false, { { 0, 51 }, { 32, 55 }, { 64, 59 }, { 96, 64 }, { 127, 68 } } },
    { false, { { 0, 50 }, { 32, 46 }, { 64, 41 }, { 96, 37 }, { 127, 32 } } },
    { false, { { 0, 16 }, { 32, 48 }, { 64, 80 }, { 96, 112 }, { 127, 127 } } },
    { false, { { 0, 48 }, { 32, 66 }, { 64, 84 }, { 96, 85 }, { 127, 85 } } },
    { false, { { 0, 60 }, { 32, 79 }, { 64, 98 }, { 96, 117 }, { 127, 127 } } },
    { false, { { 0, 64 }, { 64, 64 }, { 96, 65 }, { 127, 96 } } },
    { false, { { 0, 127 }, { 32, 81 }, { 64, 70 }, { 127, 70 } } },
    { false, { { 0, 0 }, { 10, 10 }, { 127, 10 } } },
    { true, { { 0, 50 }, { 2, 51 }, { 7, 52 }, { 14, 53 }, { 21, 54 }, { 28, 55 }, { 36, 56 }, { 42, 57 } } },
    { true, { { 0, 50 }, { 1, 49 }, { 7, 48 }, { 14, 47 }, { 21, 46 }, { 28, 45 }, { 35, 44 }, { 42, 43 } } },
    { false, { { 0, 64 }, { 32, 98 }, { 64, 112 }, { 96, 124 }, { 127, 127 } } },
    { false, { { 0, 70 }, { 32, 86 }, { 64, 102 }, { 96, 118 }, { 127, 127 } } },
    { false, { { 0, 32 }, { 61, 93 }, { 67, 93 }, { 127, 63 } } },
    { false, { { 0, 64 }, { 32, 64 }, { 64, 96 }, { 96, 112 }, { 127, 127 } } },
    { false, { { 0, 60 }, { 32, 92 }, { 64, 124 }, { 96, 127 }, { 127, 127 } } },
    { false, { { 0, 0 }, { 32, 16 }, { 64, 32 }, { 96, 47 }, { 127, 47 } } },
    { false, { { 0, 0 }, { 32, 16 }, { 64, 32 }, { 96, 48 }, { 127, 60 } } },
    { false, { { 0, 0 }, { 100, 0 }, { 112, 12 }, { 127, 42 } } },
    { false, { { 0, 0 }, { 32, 22 }, { 64, 28 }, { 127, 28 } } },
};
// clang-format on

static long MapCurve(int iCurve, long p)
{
    // These three are calculated, and their entries in kCurves are empty, there just to keep the
    // numbering. They must be dealt with before the search below, which needs at least one point.
    // All three start again every 16 positions, in time with the steps of curves 4 to 6.
    constexpr int kAnalogSteps = 7, kDetuneDown = 8, kDetuneUp = 9;
    if (iCurve == kAnalogSteps) {
        static constexpr short kSteps[16] = { 0, 5, 9, 11, 14, 18, 22, 26, 29, 33, 37, 41, 44, 48, 52, 55 };
        // Position 50 is the third in its group of 16, so it gives kSteps[2], which is 9.
        return kSteps[p % 16];
    }
    if (iCurve == kDetuneDown || iCurve == kDetuneUp) {
        // The first group goes the whole way, 0 to 15; the later ones go half as far, 0 to 8.
        // Position 15 gives 35 and 65, position 16 is back at 50 for both, and position 20 gives
        // (4 + 1) / 2 = 2, so 48 and 52.
        const long lCents = p < 16 ? p : (p % 16 + 1) / 2;
        return iCurve == kDetuneDown ? 50 - lCents : 50 + lCents;
    }
    TCurve const& curve = kCurves[iCurve];
    // Strictly above, so that a control that stands exactly on a point gets that point's own
    // value.
    auto const* const pNext = std::find_if(curve.m_Points.begin(), curve.m_Points.end(),
                                           [p](TCurve::TPoint point) { return point.m_iAt > p; });
    // There is a point before pNext only because p is not negative and each list that gets here
    // begins at 0.
    const TCurve::TPoint from = pNext[-1];
    // Past the last point its value holds, which also keeps the code below from reading the end of
    // the list.
    if (curve.m_bSteps || pNext == curve.m_Points.end())
        return from.m_iTo;
    // Added before the cut to an integer, this rounds to the nearest but sends halves down. On
    // curve 0, position 16 lies halfway from 20 to 25: 22.5 + 0.49 is cut to 22. The cut works as
    // rounding down because no curve goes below 0.
    constexpr float kHalfDown = 0.49f;
    return long(float(from.m_iTo) +
                float((p - from.m_iAt) * (pNext->m_iTo - from.m_iTo)) / float(pNext->m_iAt - from.m_iAt) + kHalfDown);
}

// 127 steps from 0 to 127 make the position of the control the same number that the points of the
// curves count in.
CCTRLMacroVela2::CCTRLMacroVela2(TMacroPara const& para, CCTRLDelegate* pDelegate, CBasicFXHost* pParams)
    : CCTRLLinear(para.m_pName, para.m_pName, "", 0.0f, 127.0f, 127, pDelegate, false, "%.0f", 0), m_Para(para),
      m_pParams(pParams)
{}

// Moves the targets first and the control itself last. The targets get kModeHost whatever lMode
// is, while the control keeps the caller's mode. The unnamed arguments are dropped: -1 and
// kSourceLibrary go out in their place.
void CCTRLMacroVela2::SetFaderPosition(long lPosition, long lMode, CDEPDependency* pSender, long, EventSource, bool)
{
    // MapCurve relies on this: a negative position would make it read before the first point.
    const long p = std::clamp(lPosition, 0L, GetMaxPosition());
    const float f = float(p) / float(GetMaxPosition());
    for (TMacroPara::TTarget const& target : m_Para.m_aTargets) {
        // Parameter 0 ends the list, so it can't be a target itself.
        if (target.m_iParam == 0)
            break;
        CCTRLController* const pTarget = m_pParams->GetController(target.m_iParam);
        // A parameter without a controller is passed over, and the remaining targets still move.
        if (!pTarget)
            continue;
        const long lMax = pTarget->GetMaxPosition();
        // Ends are positions on the target's own scale and may fall as well as rise. From 200 to
        // 110 with the control at 64, f is 0.504 and the sum 154.65, which rounds to 155.
        long lTo = long(f * float(target.m_iTo) + (1.0f - f) * float(target.m_iFrom) + 0.5f);
        // On a scale with 200 as its highest position, a curve value of 64 becomes 64 * 200 / 127,
        // cut to 100. Scales that end at 127 or below take the value as it is.
        if (target.m_iCurve >= 0) // curves count to 127, also for longer scales
            lTo = lMax < 128 ? MapCurve(target.m_iCurve, p) : MapCurve(target.m_iCurve, p) * lMax / 127;
        pTarget->SetFaderPosition(lTo, kModeHost, pSender, -1, kSourceLibrary, false);
    }
    CCTRLLinear::SetFaderPosition(p, lMode, pSender, -1, kSourceLibrary, false);
}
}
