/*
 * Turns the routes of the modulation matrix into plans by means of constant tables and adds their
 * products of source, via and amount to the control lines. Update takes over changed routes and
 * sets the shares by which they fade, Begin collects the routes that have an effect, and Run
 * applies them in two passes, before and after LFO 1. Routes to note values take no part in Begin
 * and Run: AtNoteStart evaluates them from the wanted routes. MakePlan serves both ways, so a
 * route means the same in each.
 */
#include "instruments/vela2/Vela2Router.h"
#include "dsp/oscillators/modulation/Router.h"

inline namespace vxdsp {

using L = TVela2Lines;
using C = TVela2Common;

namespace {
// What a source or via reads: its control line and the level from which on its values exist.
struct TSourceRow
{
    L::EControl m_eLine;
    int m_iLevel;
    bool m_bAtNoteStart; // its value is known by then
};
} // namespace
// In the order of TVela2Matrix::ESource and EVia
static constexpr TSourceRow kSourceRows[CVela2Router::kSources] = {
    { L::kLfo1, 3, false },     { L::kLfo2, 1, true },     { L::kEnv1, 2, false },    { L::kEnv2, 2, false },
    { L::kAmp, 2, false },      { L::kOnes, 1, true },     { L::kKeyboard, 1, true }, { L::kVelocity, 1, true },
    { L::kBender, 1, true },    { L::kWheel, 1, true },    { L::kTouch, 1, true },    { L::kCtrlA, 1, true },
    { L::kCtrlB, 1, true },     { L::kPadX, 2, false },    { L::kPadY, 2, false },    { L::kCtrlC, 1, true },
    { L::kCtrlD, 1, true },     { L::kCtrlE, 1, true },    { L::kCtrlF, 1, true },    { L::kWheelTouch, 1, false },
    { L::kRandom1, 1, true },   { L::kRandom2, 1, true },  { L::kSideChain, 1, true }
};
// The first row belongs to kNone. MakePlan uses it when there is no via, so that a plan still
// names a valid line.
static constexpr TSourceRow kViaRows[CVela2Router::kVias] = {
    { L::kOnes, 1, true },      { L::kKeyboard, 1, true }, { L::kVelocity, 1, true }, { L::kWheel, 1, true },
    { L::kTouch, 1, true },     { L::kCtrlA, 1, true },    { L::kCtrlB, 1, true },    { L::kCtrlC, 1, true },
    { L::kCtrlD, 1, true },     { L::kCtrlE, 1, true },    { L::kCtrlF, 1, true },    { L::kPadX, 2, false },
    { L::kPadY, 2, false },     { L::kWheelTouch, 1, true }, { L::kBender, 1, true }, { L::kLfo1, 3, false },
    { L::kLfo2, 1, true },      { L::kEnv1, 2, false },    { L::kEnv2, 2, false },    { L::kAmp, 2, false },
    { L::kRandom1, 1, true },   { L::kRandom2, 1, true },  { L::kSideChain, 1, true }
};

namespace {
// What a target moves: up to three control lines, or one note value.
struct TTargetRow
{
    int m_iLevel;
    int m_iOutputs; // 0 with level 1: a note value
    L::EControl m_aeLines[3] = {};
    int m_iNoteValue = 0;
    // Factor of the last line if there are several. -1 moves the last line against the others, as
    // for kApart, where pitch 2 rises while pitch 3 falls.
    float m_fLastScale = 1.0f;
};
} // namespace
// A row for a note value: level 1, no lines, and the index into TNoteValues.
static constexpr TTargetRow At(CVela2Router::ENoteValue e) { return { 1, 0, {}, e }; }
// In the order of TVela2Matrix::ETarget
static constexpr TTargetRow kTargetRows[CVela2Router::kTargets] = {
    { 3, 0 },
    { 3, 3, { L::kPitch1, L::kPitch2, L::kPitch3 } },
    { 3, 1, { L::kPitch2 } },
    { 3, 1, { L::kPitch3 } },
    { 3, 2, { L::kPitch2, L::kPitch3 }, 0, -1.0f },     // detune
    { 3, 3, { L::kWave1, L::kWave2, L::kWave3 } },
    { 3, 1, { L::kWave1 } },
    { 3, 1, { L::kWave2 } },
    { 3, 1, { L::kWave3 } },
    { 3, 1, { L::kSineLevel } },
    { 3, 1, { L::kLevelScale } },
    { 3, 1, { L::kLevel1 } },
    { 3, 1, { L::kLevel2 } },
    { 3, 1, { L::kLevel3 } },
    { 3, 1, { L::kCutoff1 } },
    { 3, 1, { L::kReso1 } },
    { 3, 1, { L::kCutoff2 } },
    { 3, 1, { L::kReso2 } },
    { 3, 1, { L::kFM } },
    { 3, 2, { L::kCutoff1, L::kCutoff2 } },
    { 3, 2, { L::kCutoff2, L::kCutoff1 }, 0, -1.0f },   // apart
    { 3, 1, { L::kAmpMod } },
    { 3, 1, { L::kPan } },
    { 2, 1, { L::kLfoRate } },
    At(CVela2Router::kEnv2Decay),
    At(CVela2Router::kEnv2Time),
    At(CVela2Router::kEnv3Decay),
    At(CVela2Router::kEnv3Time),
    At(CVela2Router::kGlide),
    { 3, 1, { L::kPitch1 } },
    { 3, 1, { L::kBlend } },
    { 3, 1, { L::kWaveB1 } },
    { 3, 1, { L::kWaveB2 } },
    { 3, 1, { L::kWaveB3 } },
    { 3, 3, { L::kWaveB1, L::kWaveB2, L::kWaveB3 } },
    At(CVela2Router::kEnv2Attack),
    At(CVela2Router::kEnv3Attack),
    At(CVela2Router::kEnv2Release),
    At(CVela2Router::kEnv3Release),
    { 2, 1, { L::kAsymmetry } },
    { 2, 1, { L::kCurve } },
    { 3, 1, { L::kDiversity } },
};

// An index out of range counts as level 1, in line with MakePlan, which lets such a source read
// kOnes.
int CVela2Router::SourceLevel(int i) { return i >= 0 && i < kSources ? kSourceRows[i].m_iLevel : 1; }
int CVela2Router::ViaLevel(int i) { return i >= 0 && i < kVias ? kViaRows[i].m_iLevel : 1; }
int CVela2Router::TargetLevel(int i, bool bSurround)
{
    // Level 0 is below that of every source, so without surround nothing may feed kDiversity.
    return i < 0 || i >= kTargets ? 3 : i == TVela2Matrix::kDiversity && !bSurround ? 0 : kTargetRows[i].m_iLevel;
}
bool CVela2Router::IsNoteValue(int i, ENoteValue e)
{
    // The level has to be tested too: m_iNoteValue is 0 in the rows of ordinary targets, which is
    // also the value of kEnv2Decay.
    return i >= 0 && i < kTargets && kTargetRows[i].m_iLevel == 1 && kTargetRows[i].m_iNoteValue == e;
}

float CVela2Router::Highest(TRoute const& route, float fMin, float fMax)
{
    // Amounts and inputs combine linearly in each factor, so the highest result lies at an end of
    // their ranges and trying the ends is enough.
    const TPlan plan = MakePlan(route);
    if (plan.m_ePass != kAtNoteStart)
        return 0.0f;
    const auto lowest = [](L::EControl e) { // the highest value counts as 1 for all sources
        const bool bBothWays =
            e == L::kKeyboard || e == L::kBender || e == L::kLfo2 || e == L::kRandom1 || e == L::kRandom2;
        return bBothWays ? -1.0f : 0.0f;
    };
    if (plan.m_bInverted)
        std::swap(fMin, fMax);
    // fFrom and fTo are the amounts at the lowest and the highest via. With amounts 0.2 and 0.5,
    // the wheel as via gives 0.2 to 0.5, while the bender, which reaches -1, gives -0.1 to 0.5.
    const float fLow = lowest(plan.m_eSource), fFrom = plan.m_bVia ? std::lerp(fMin, fMax, lowest(plan.m_eVia)) : fMin,
                fTo = plan.m_bVia ? fMax : fMin;
    // A source that goes both ways turns a negative amount into a gain: LFO 2 with -0.5 and no via
    // can add 0.5. The 0 is for routes that can only lower the value.
    return std::max({ 0.0f, fFrom, fTo, fLow * fFrom, fLow * fTo });
}

CVela2Router::CVela2Router()
{
    // These indices are the router's own, 10 and 11, while the values are the menu entries of the
    // same names. The targets stay kNowhere until Change sets them.
    m_aWanted[kPadX].m_iSource = TVela2Matrix::kPadX;
    m_aWanted[kPadY].m_iSource = TVela2Matrix::kPadY;
}

void CVela2Router::SetAmounts(int iRoute, float fMin, float fMax)
{
    m_aAmounts[iRoute] = { fMin, fMax };
    m_bChanged = true;
}

CVela2Router::TPlan CVela2Router::MakePlan(TRoute const& route)
{
    // A plan starts as kNever, and each early return below leaves it so: the route then reads and
    // writes nothing.
    TPlan plan;
    if (!route.m_bOn || route.m_iTarget <= TVela2Matrix::kNowhere || route.m_iTarget >= kTargets)
        return plan;
    const TSourceRow source = route.m_iSource >= 0 && route.m_iSource < kSources ? kSourceRows[route.m_iSource]
                                                                                 : TSourceRow{ L::kOnes, 1, true };
    const bool bVia = route.m_iVia > TVela2Matrix::kNone && route.m_iVia < kVias;
    const TSourceRow via = kViaRows[bVia ? route.m_iVia : 0];
    const TTargetRow& target = kTargetRows[route.m_iTarget];
    // LFO 1 can't feed what has to be known before it runs, such as its own rate, neither as
    // source nor as via.
    const bool bOfLfo = source.m_eLine == L::kLfo1 || via.m_eLine == L::kLfo1;
    if (target.m_iLevel == 1 ? !source.m_bAtNoteStart : target.m_iLevel == 2 && bOfLfo)
        return plan;
    plan.m_ePass = target.m_iLevel == 1 ? kAtNoteStart : target.m_iLevel == 2 ? kBeforeLfo : kAfterLfo;
    plan.m_eSource = source.m_eLine;
    plan.m_eVia = via.m_eLine;
    plan.m_bVia = bVia;
    plan.m_bInverted = bVia && route.m_bInverted;
    plan.m_iNoteValue = target.m_iNoteValue;
    plan.m_iOutputs = target.m_iOutputs;
    // Copies all three entries, of which only the first m_iOutputs count.
    std::copy_n(target.m_aeLines, 3, plan.m_aeOutputs);
    plan.m_fLastScale = target.m_fLastScale;
    // Relies on the three pitch lines being neighbours in EControl. The pass is tested as well
    // because rows of note values leave their lines at zero, which isn't a choice of line.
    plan.m_bPitch = plan.m_ePass == kAfterLfo && target.m_aeLines[0] >= L::kPitch1 && target.m_aeLines[0] <= L::kPitch3;
    return plan;
}

bool CVela2Router::Update(CVela2Common& common, bool bSilent)
{
    // Stays set while a route fades out, so that the following calls try again until it can
    // change.
    if (!m_bChanged)
        return false;
    m_bChanged = false;
    bool bRewired = false;
    for (size_t r = 0; r < size_t(kRoutes); ++r) {
        const bool bNew = m_aWanted[r] != m_aHeard[r];
        // A route may change at once if nothing sounds, if its old plan did nothing, or if its
        // share has sunk below kGone. Otherwise it has to fade out first.
        const bool bTake =
            bNew && (bSilent || m_aPlans[r].m_ePass == kNever || common.m_From[C::kShare + r] < C::kGone);
        if (bTake) {
            m_aHeard[r] = m_aWanted[r];
            m_aPlans[r] = MakePlan(m_aHeard[r]);
            common.m_From[C::kShare + r] = 0.0f;
            bRewired = true;
        }
        // Pitch amounts are converted according to the plan that is heard, which during a fade-out
        // is still the old one.
        const auto amount = [&](float f) { return m_aPlans[r].m_bPitch ? CRouter::PitchAmount(f) : f; };
        // A waiting route heads for 0, all others for 1. One that was just taken over starts from
        // 0 and so fades in.
        common.m_To[C::kShare + r] = bNew && !bTake ? 0.0f : 1.0f;
        common.m_To[C::kMin + r] = amount(m_aAmounts[r].first);
        common.m_To[C::kMax + r] = amount(m_aAmounts[r].second);
        if (bTake) { // nothing is heard of it yet
            // Without this the amounts would glide from those of the old route, which may even
            // have been in other units.
            common.m_From[C::kMin + r] = common.m_To[C::kMin + r];
            common.m_From[C::kMax + r] = common.m_To[C::kMax + r];
        }
        m_bChanged = m_bChanged || (bNew && !bTake);
    }
    if (!bRewired)
        return false;
    m_bReplanned = true;
    m_abRead.fill(false);
    m_abWritten.fill(false);
    // Plans of note values count as readers too, but have no outputs to mark as written.
    for (const TPlan& plan : m_aPlans) {
        if (plan.m_ePass == kNever)
            continue;
        m_abRead[plan.m_eSource] = m_abRead[plan.m_eVia] = true;
        for (int i = 0; i < plan.m_iOutputs; ++i)
            m_abWritten[plan.m_aeOutputs[i]] = true;
    }
    return true;
}

float CVela2Router::ShareOf(L::EControl e, CVela2Common::TRow const& row) const
{
    float fShare = 0.0f;
    for (size_t r = 0; r < size_t(kRoutes); ++r)
        if (m_aPlans[r].m_ePass == kAfterLfo && m_aPlans[r].m_aeOutputs[0] == e)
            fShare += row[C::kShare + r];
    // Several routes may lead to the same line: shares of 0.7 and 0.6 count as 1.
    return std::min(fShare, 1.0f);
}

void CVela2Router::Begin(CVela2Common const& common, CVela2Lines& lines)
{
    // The active routes are kept from the last call if neither common values nor plans changed.
    // They hold pointers into the lines, which therefore must stay where they are. m_bReplanned is
    // cleared only when the common values are as before, so an extra rebuild can follow, with the
    // same result.
    if (common.IsAsBefore() && !std::exchange(m_bReplanned, false))
        return;
    m_uActive = 0;
    for (size_t r = 0; r < size_t(kRoutes); ++r) {
        const TPlan& plan = m_aPlans[r];
        // Relies on the order of EPass: kNever and kAtNoteStart come before kBeforeLfo. A route
        // whose amounts are and remain 0 is left out as well.
        if (plan.m_ePass < kBeforeLfo || (common.Stays(C::kMin + r, 0.0f) && common.Stays(C::kMax + r, 0.0f)))
            continue;
        TActive& active = m_aActive[m_uActive++];
        active = { plan.m_ePass, plan.m_bVia, plan.m_iOutputs,       C::kShare + r,
                   C::kMin + r,  C::kMax + r, lines[plan.m_eSource], lines[plan.m_eVia],
                   {},           {} };
        // Exchanges the indices and not the amounts, so an inverted route reads kMax without the
        // via and kMin with all of it.
        if (plan.m_bInverted)
            std::swap(active.m_uAtNone, active.m_uAtFull);
        for (int i = 0; i < plan.m_iOutputs; ++i) {
            active.m_apOutputs[i] = lines[plan.m_aeOutputs[i]];
            active.m_afScales[i] = i > 0 && i == plan.m_iOutputs - 1 ? plan.m_fLastScale : 1.0f;
        }
    }
}

void CVela2Router::Run(bool bBeforeLfo, CVela2Common const& common, long lBlocks) const
{
    // Adds to what the lines already hold, so they need their basic values before the first pass.
    for (size_t u = 0; u < m_uActive; ++u) {
        const TActive& route = m_aActive[u];
        if (route.m_ePass != (bBeforeLfo ? kBeforeLfo : kAfterLfo))
            continue;
        const auto amounts = [&](long j) {
            CVela2Common::TRow const& row = common.Row(j);
            const float fShare = row[route.m_uShare], fNone = fShare * row[route.m_uAtNone];
            // Returns the amount without the via and the way to the amount with all of it, both
            // scaled by the share. Share 0.5 with amounts 0.2 and 0.6 gives 0.1 and 0.2, so a full
            // via leads to 0.3.
            return std::pair(fNone, fShare * row[route.m_uAtFull] - fNone);
        };
        float const *const pSource = route.m_pSource, *const pVia = route.m_pVia;
        if (common.Rests()) { // two control blocks at a time; lines have room for one more
            // Nothing moves, so row 0 holds for all blocks. With three blocks, the loops below
            // still handle 16 values instead of 12.
            const auto [fNone, fWay] = amounts(0);
            for (int i = 0; i < route.m_iOutputs; ++i) {
                float* const pOut = route.m_apOutputs[i];
                const float fScale = route.m_afScales[i];
                if (route.m_bVia)
                    for (long k = 0; k < 4 * lBlocks; k += 8)
                        Store8(pOut + k,
                               Load8(pOut + k) + fScale * (Load8(pSource + k) * (fNone + fWay * Load8(pVia + k))));
                else
                    for (long k = 0; k < 4 * lBlocks; k += 8)
                        Store8(pOut + k, Load8(pOut + k) + fScale * (fNone * Load8(pSource + k)));
            }
            continue;
        }
        for (long j = 0; j < lBlocks; ++j) {
            // Block j uses row j + 1, so the last block arrives at the final values of the call.
            const auto [fNone, fWay] = amounts(j + 1);
            TFloat4 v = Load4(pSource + 4 * j);
            // Calculated once per block and shared by all outputs, which differ only in their
            // scale.
            v *= route.m_bVia ? fNone + fWay * Load4(pVia + 4 * j) : Splat4(fNone);
            for (int i = 0; i < route.m_iOutputs; ++i) {
                float* const pOut = route.m_apOutputs[i] + 4 * j;
                Store4(pOut, Load4(pOut) + route.m_afScales[i] * v);
            }
        }
    }
}
}
