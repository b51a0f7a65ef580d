/*
 * Turns pressed keys and drawbar settings into the sound of 91 tonewheels, which turn on even when
 * unheard. A contact or a drawbar changes the level a wheel has on a bus; MoveLevel starts a
 * click, a ramp or a fall towards it, and the next calls of Process carry it out. Process renders
 * the wheels in groups of eight, low and high range together, and adds them up for each bus.
 * Levels on the move are written out frame by frame as gains. Drawbars set with SetBusbar wait for
 * ApplyBusbars.
 */
#include "instruments/organ/Tonewheels.h"
#include "dsp/oscillators/SineShape.h"
#include "framework/Smoothing.h"
#include "platform/LaneLimits.h"
#include <algorithm>
#include <cmath>
#include <utility>

inline namespace vxdsp {

using namespace organ;

// About -140 dB. A fall that gets here jumps to its target, as multiplying alone would not bring
// it to 0.
static constexpr float kSilent = 1e-7f;

CTonewheels::CTonewheels(float fFs, bool bSimple) : m_fFs(fFs), m_bSimple(bSimple)
{
    for (int i = 0; i < kWheels; ++i) {
        const TWheelRecord& record = kWheelRecords[i];
        TLanes& lanes = m_aLanes[RangeOf(i)];
        // A place is a lane in the vectors. A low and a high wheel with the same place share a
        // compartment and leak into each other in RunGroup: wheels 0 and 48 at place 0, 41 and 84
        // at 36. Wheels 36 to 40 get 43 to 47, where the high range has no wheel.
        const int p = PlaceOf(i);
        lanes.m_aDamping[p] = 1.0f / std::max(record.m_fQ, 0.5f);
        lanes.m_aLeakage[p] = bSimple ? 0.0f : record.m_fLeakage;
        lanes.m_aLeakageGroup[p] = kLeakageGroups[i];
        SetHertz(i, WheelHertz(i));
    }
    for (long m = 0; m < kManuals; ++m)
        SetRelease(EManual(m), 10.0f);
    SetFilterDeviation(1.0f);
    Reset();
}

// Deep wheels 36 to 40 are alone in their compartments; they stand behind the others
int CTonewheels::PlaceOf(int i) { return i >= kPlaces ? i - kPlaces : i < 36 ? i : i >= 41 ? i - 5 : i + 7; }

// Clears what sounds and which contacts are closed; busbar levels, tuning and filters are settings
// and stay. A key held meanwhile has to be pressed anew, and its release finds nothing to open.
void CTonewheels::Reset()
{
    for (TLanes& lanes : m_aLanes) {
        std::fill_n(lanes.m_aBand, kPlaces, 0.0f);
        std::fill_n(lanes.m_aLow, kPlaces, 0.0f);
        std::fill_n(lanes.m_aWobble, kPlaces, 0.0f);
        for (auto& aLevel : lanes.m_aLevel)
            std::fill_n(aLevel, kPlaces, 0.0f);
    }
    for (TWheel& wheel : m_aWheels) {
        for (auto& aContacts : wheel.m_aaContacts)
            std::fill_n(aContacts, kBusbars, 0.0f);
        wheel.m_iClosed = 0;
    }
    for (int i = 0; i < kWheels; ++i) {
        m_aLanes[RangeOf(i)].m_aPhase[PlaceOf(i)] = std::fmod(0.618f * float(i), 2.0f) - 1.0f; // not all in line
        for (int b = 0; b < kBuses; ++b) {
            m_aaMoves[i][b].m_eKind = TMove::kNone;
            m_aaMoves[i][b].m_Click.Reset(2654435769u * uint32_t(kBuses * i + b + 1)); // seeds far from each other
        }
    }
    std::fill_n(m_aDecays, kWheels, TDecay());
    std::fill_n(m_abHeard, int(kBuses), false);
    std::fill_n(m_abLeftOut, kWheels, false);
    m_bLimited = false;
    m_iMoving = 0;
    m_lToWobble = 0;
    m_uRandom = 14;
    std::fill_n(m_abRests, kGroups, true);
}

bool CTonewheels::IsSilent() const
{
    return m_iMoving == 0 && std::none_of(m_abHeard, m_abHeard + kBuses, [](bool b) { return b; });
}

// Settings

void CTonewheels::SetWave(int i)
{
    const TWheel& wheel = m_aWheels[i];
    TLanes& lanes = m_aLanes[RangeOf(i)];
    // Coefficients of a t + b t^3 + c t^5 for t from -0.5 to 0.5. Whatever the shape, the value at
    // 0.5 is 1 and the slope there is 0, so the wave has no corner where Turn folds it; the shape
    // changes the slope at 0. With shape 0, a is pi, as for sin(pi t), b about -5.13 and c about
    // 2.27.
    const float a = 4.0f * wheel.m_fShape + 3.1415927f, b = 8.0f * (2.5f - a), c = 16.0f * (a - 3.0f);
    const float aShape[] = { a, b, c };
    for (int k = 0; k < 3; ++k)
        lanes.m_aShape[k][PlaceOf(i)] = wheel.m_fLevel * aShape[k];
    const float fCrosstalk = m_bSimple ? 0.0f : m_fCrosstalk * kWheelRecords[i].m_fCrosstalk;
    lanes.m_aCrosstalk[PlaceOf(i)] = wheel.m_fLevel * fCrosstalk;
}

void CTonewheels::SetHertz(int i, float fHz)
{
    m_aWheels[i].m_fHertz = fHz;
    // A turn is 2 long, from -1 to 1: 441 Hz at a sample rate of 44100 Hz makes 0.02 a frame. The
    // limit stands for 0.45 of the sample rate.
    m_aLanes[RangeOf(i)].m_aStep[PlaceOf(i)] = std::min(2.0f * fHz / m_fFs, 0.9f);
}

void CTonewheels::SetLevel(int i, float fLevel)
{
    m_aWheels[i].m_fLevel = fLevel;
    SetWave(i);
}

void CTonewheels::SetShape(int i, float f)
{
    m_aWheels[i].m_fShape = m_bSimple ? 0.0f : f;
    SetWave(i);
}

void CTonewheels::SetCrosstalk(float f)
{
    m_fCrosstalk = f;
    for (int i = 0; i < kWheels; ++i)
        SetWave(i);
}

void CTonewheels::SetFilterDeviation(float fRatio)
{
    // 5 at ratio 1, 2.5 at 1.5, and 0 from about 1.71 on. CalcLevels uses it when a level is next
    // worked out.
    m_fRobbing = std::max(5.0f - 10.0f * (fRatio - 1.0f) * (fRatio - 1.0f), 0.0f);
    for (int i = 0; i < kWheels; ++i) {
        TLanes& lanes = m_aLanes[RangeOf(i)];
        // The lowest twelve share 600 Hz, the other low wheels have three times their pitch, and
        // only the high range follows fRatio. SetHertz doesn't move these frequencies, since they
        // come from WheelHertz.
        const float fHz = i < 12 ? 600.0f : WheelHertz(i) * (i < kPlaces ? 3.0f : fRatio);
        const float q = lanes.m_aDamping[PlaceOf(i)];
        // The usual coefficient of a state-variable filter, held under a bound that depends on the
        // damping, as the recursion would run away above its stability limit. The bound is 0.828
        // for damping 2 and about 1.9 for 0.1.
        lanes.m_aCoeff[PlaceOf(i)] =
            std::min(2.0f * std::sin(3.1415927f * std::min(fHz / m_fFs, 0.45f)), 0.207f * q * q + 2.0f - q);
    }
}

void CTonewheels::SetRandomFM(float f)
{
    for (int i = 0; i < kWheels; ++i)
        m_aLanes[RangeOf(i)].m_aDepth[PlaceOf(i)] = m_bSimple ? 0.0f : 20.0f * f * kWheelRecords[i].m_fRandomFM;
}

void CTonewheels::SetAttack(float fSlowestMs, float fFastestMs)
{
    m_fSlowAttack = 0.001f * fSlowestMs;
    m_fFastAttack = 0.001f * fFastestMs;
}

template <class F> void CTonewheels::ForTails(EManual eManual, F&& f)
{
    // Lower manual and pedal list their bus twice, so f may meet the same step twice and must not
    // change it further the second time. The percussion falls along with the upper manual.
    for (auto& aMoves : m_aaMoves)
        for (const int b : { int(eManual), eManual == kUpper ? int(kPercussionBus) : int(eManual) })
            if (aMoves[b].m_eKind == TMove::kFall)
                f(aMoves[b].m_fStep);
}

void CTonewheels::SetRelease(EManual eManual, float fMs)
{
    const float fNew = 1.0f - SmoothingWeight(fMs, m_fFs), fOld = std::exchange(m_aManuals[eManual].m_fRelease, fNew);
    // Levels that were cut end as soon as before
    ForTails(eManual, [=](float& fStep) { fStep = fStep == fOld ? fNew : fStep; });
}

void CTonewheels::CutTails(EManual eManual)
{
    // The smaller factor falls faster, so tails that are shorter already keep their pace. The
    // manual's own release stays as it is for keys let go later.
    const float fFast = 1.0f - SmoothingWeight(10.0f, m_fFs);
    ForTails(eManual, [=](float& fStep) { fStep = std::min(fStep, fFast); });
}

void CTonewheels::SetPercussionBusbar(int iBusbar)
{
    if (m_iPercussionBusbar == iBusbar)
        return;
    float aStrikes[kRows]; // levels of the held keys' strikes, which go on with the new wheels
    for (int iRow = 0; iRow < kRows; ++iRow) {
        // All strikes are read before any is written, because the new wheel of one key may be the
        // old wheel of another.
        const int i = PercussionWheel(iRow);
        aStrikes[iRow] = i >= 0 && PercussionContact(m_aWheels[i]) > 0.0f ? m_aDecays[i].m_fLevel : -1.0f;
    }
    m_iPercussionBusbar = iBusbar;
    for (int i = 0; i < kWheels; ++i)
        MoveLevel(kPercussionBus, i, PercussionContact(m_aWheels[i]), kDrawbar, 0.0f, 0);
    for (int iRow = 0; iRow < kRows; ++iRow)
        if (aStrikes[iRow] >= 0.0f)
            TriggerPercussion(iRow, aStrikes[iRow]);
}

void CTonewheels::SetPolyphonicPercussion(bool b, float fDecay)
{
    m_bPolyPercussion = b;
    m_fPercussionDecay = fDecay;
}

// Contacts

TContact CTonewheels::ContactOf(int iRow, int iBusbar) const
{
    // Row 12 gets wheel 0 over busbar 1, and nothing over busbar 0.
    if (m_bFirstWheelsDown && iBusbar < 2 && iRow >= 12 && iRow < 24) // the octave below has the other contact
        return iBusbar == 1 ? TContact{ iRow - 12, kContacts[iRow][0].m_fTaper } : TContact();
    return kContacts[iRow][iBusbar];
}

void CTonewheels::SetKey(EManual eManual, int iKey, float fVelocity, bool bDown)
{
    if (iKey < 0 || iKey >= (eManual == kPedal ? kPedalKeys : kRows))
        return;
    if (eManual == kPedal) {
        for (int i = 0; i < kPedalContacts; ++i)
            SetContact(kPedal, PedalWheel(iKey, i), i, bDown ? 1.0f : 0.0f, fVelocity, 0);
        return;
    }
    // The click gets a number from 18 for the first busbar down to 1 for the last. A release looks
    // its contacts up again, so ContactOf must answer as it did for the press.
    for (int i = 0; i < kBusbars; ++i) {
        const TContact contact = ContactOf(iKey, i);
        SetContact(eManual, contact.m_iWheel, i, bDown ? contact.m_fTaper : 0.0f, fVelocity, kBusbars - i);
    }
}

// A wheel has one slot per manual and busbar, with the taper in it, or 0 when open. m_iClosed
// counts the closed slots of all manuals. It stays right only while a slot goes between 0 and one
// taper, as an equal value returns early and any other change counts as one contact more or less.
void CTonewheels::SetContact(EManual eManual, int iWheel, int iBusbar, float fValue, float fVelocity, int iNumber)
{
    if (iWheel < 0 || m_aWheels[iWheel].m_aaContacts[eManual][iBusbar] == fValue)
        return; // a key that was not down opens nothing
    TWheel& wheel = m_aWheels[iWheel];
    wheel.m_aaContacts[eManual][iBusbar] = fValue;
    wheel.m_iClosed += fValue > 0.0f ? 1 : -1;
    CalcLevels(eManual, iWheel, fValue > 0.0f ? kCloses : kOpens, fVelocity, iNumber);
}

// Only notes the level, so that several drawbars cost one pass over the wheels in ApplyBusbars.
// Without |= an unchanged busbar would wipe out the mark of an earlier change.
void CTonewheels::SetBusbar(EManual eManual, int iBusbar, float fLevel)
{
    TManual& manual = m_aManuals[eManual];
    manual.m_bNewLevels |= manual.m_aBusbars[iBusbar] != fLevel;
    manual.m_aBusbars[iBusbar] = fLevel;
}

void CTonewheels::ApplyBusbars()
{
    for (long m = 0; m < kManuals; ++m) {
        if (!m_aManuals[m].m_bNewLevels)
            continue;
        m_aManuals[m].m_bNewLevels = false;
        for (int i = 0; i < kWheels; ++i)
            if (m_aWheels[i].m_iClosed > 0)
                CalcLevels(EManual(m), i, kDrawbar, 0.0f, 0);
    }
}

// Busbar 6 goes on in busbar 7 for keys that find no wheel on it, which is why PercussionContact
// adds the two.
int CTonewheels::PercussionWheel(int iRow) const
{
    const int i = kContacts[iRow][m_iPercussionBusbar].m_iWheel;
    return i < 0 && m_iPercussionBusbar == 6 ? kContacts[iRow][7].m_iWheel : i;
}

float CTonewheels::PercussionContact(const TWheel& wheel) const
{
    const float* const p = wheel.m_aaContacts[kUpper];
    return m_iPercussionBusbar == 5 ? p[5] : p[6] + p[7];
}

// The more contacts a wheel feeds, the less each of them gets
void CTonewheels::CalcLevels(EManual eManual, int i, EReason eReason, float fVelocity, int iNumber)
{
    const TWheel& wheel = m_aWheels[i];
    const float* const pContacts = wheel.m_aaContacts[eManual];
    const float* const pBusbars = m_aManuals[eManual].m_aBusbars;
    float fSum = 0.0f;
    for (int k = 0; k < kBusbars; ++k)
        fSum += pContacts[k] * pBusbars[k];
    // With m_fRobbing at 5, one contact gives 1, two give 6/7 and seven give a half; with 0 it is
    // a plain 1/n. The percussion bus below gets neither this share nor the drawbars.
    const float fShare = wheel.m_iClosed > 0 ? (m_fRobbing + 1.0f) / (float(wheel.m_iClosed) + m_fRobbing) : 1.0f;
    MoveLevel(EBus(eManual), i, fShare * fSum, eReason, fVelocity, iNumber);
    if (eManual == kUpper)
        MoveLevel(kPercussionBus, i, PercussionContact(wheel), eReason, fVelocity, iNumber);
}

void CTonewheels::MoveLevel(EBus eBus, int i, float fTarget, EReason eReason, float fVelocity, int iNumber)
{
    TMove& move = m_aaMoves[i][eBus];
    // Moves start from the level reached so far, so that a new target in mid-move makes no jump.
    const float fLevel = LevelOf(i, eBus);
    if (move.m_eKind == TMove::kNone ? fLevel == fTarget : move.m_fTarget == fTarget)
        return;
    const TManual& manual = m_aManuals[eBus == kPercussionBus ? long(kUpper) : long(eBus)];
    const bool bRises = fTarget > fLevel;
    // Counts a move only if none was under way, since RunMove takes it off just once, at the end.
    m_iMoving += move.m_eKind == TMove::kNone;
    move.m_fTarget = fTarget;
    // A click needs a contact that moves the same way as the level. When a level rises because
    // another contact opened and left it a larger share, it gets a ramp.
    if (!m_bSimple && (bRises ? eReason == kCloses : eReason == kOpens && manual.m_bReleaseClick)) {
        move.m_eKind = TMove::kClick;
        move.m_Click.Start(m_Clicks, fVelocity, fLevel, fTarget, iNumber, m_fFs);
    } else if (bRises || manual.m_bReleaseClick) { // a drawbar that is pushed in steps down too
        // Goes from the slow time at velocity 0 to the fast one at 1, shortened for higher wheels:
        // wheel 90 takes about half as long as wheel 0. At least one frame must remain, as the
        // step divides by it.
        const float fSeconds =
            (m_fSlowAttack + fVelocity * (m_fFastAttack - m_fSlowAttack)) * (1.0f - float(i) / 182.0f);
        move.m_eKind = TMove::kRamp;
        move.m_lLeft = std::max(long(fSeconds * m_fFs), 1L);
        move.m_fStep = (fTarget - fLevel) / float(move.m_lLeft);
    } else {
        move.m_eKind = TMove::kFall;
        move.m_fStep = manual.m_fRelease;
    }
}

void CTonewheels::TriggerPercussion(int iRow, float fLevel)
{
    // Sets just the level that m_fSmooth follows, so a wheel struck again while it sounds makes no
    // step.
    if (const int i = PercussionWheel(iRow); i >= 0)
        m_aDecays[i].m_fLevel = fLevel;
}

// Sound

// Writes the levels of a wheel that moves
void CTonewheels::RunMove(TMove& move, float& fLevel, float* pGains, long lFrames)
{
    float f = fLevel;
    long n = 0;
    if (move.m_eKind == TMove::kClick) {
        n = move.m_Click.Render(pGains, 8, lFrames);
        f = n > 0 ? pGains[8 * (n - 1)] : f;
        if (move.m_Click.IsOver())
            move.m_eKind = TMove::kNone;
    } else if (move.m_eKind == TMove::kRamp) {
        for (; n < lFrames && move.m_lLeft > 0; ++n, --move.m_lLeft)
            pGains[8 * n] = f += move.m_fStep;
        if (move.m_lLeft == 0)
            move.m_eKind = TMove::kNone;
    } else {
        for (; n < lFrames && f > std::max(move.m_fTarget, kSilent); ++n)
            pGains[8 * n] = f *= move.m_fStep;
        if (f <= std::max(move.m_fTarget, kSilent))
            move.m_eKind = TMove::kNone;
    }
    if (move.m_eKind == TMove::kNone) {
        // Landing on the exact target takes away rounding errors and the overshoot of the last
        // factor.
        f = move.m_fTarget;
        --m_iMoving;
    }
    for (; n < lFrames; ++n)
        pGains[8 * n] = f;
    fLevel = f;
}

float* CTonewheels::GainsOf(int iWheel, EBus eBus, long lFrames)
{
    const int iGroup = PlaceOf(iWheel) / 8;
    const ERange eRange = RangeOf(iWheel);
    auto& aGains = m_aGains[eBus][eRange][iGroup];
    // The first wheel of a group to need gains in a piece fills all eight lanes, so that
    // neighbours at rest keep their levels. Filling again would wipe out the moves already
    // written.
    if (!m_abMoving[eBus][eRange][iGroup]) {
        m_abMoving[eBus][eRange][iGroup] = true;
        std::fill_n(aGains, lFrames, Load8(m_aLanes[eRange].m_aLevel[eBus] + 8 * iGroup));
    }
    return reinterpret_cast<float*>(aGains) + PlaceOf(iWheel) % 8;
}

void CTonewheels::RunMoves(long lFrames)
{
    for (auto& aaRange : m_abMoving)
        for (auto& aGroups : aaRange)
            std::fill_n(aGroups, kGroups, false);
    for (int i = 0; i < kWheels && m_iMoving > 0; ++i)
        for (int b = 0; b < kBuses; ++b)
            if (m_aaMoves[i][b].m_eKind != TMove::kNone) {
                float* const pGains = GainsOf(i, EBus(b), lFrames);
                RunMove(m_aaMoves[i][b], LevelOf(i, EBus(b)), pGains, lFrames);
            }
    if (!m_bPolyPercussion)
        return;
    const float fWeight = SmoothingWeight(5.0f, m_fFs), fKeep = 1.0f - m_fPercussionDecay;
    for (int i = 0; i < kWheels; ++i) {
        TDecay& decay = m_aDecays[i];
        if (LevelOf(i, kPercussionBus) == 0.0f && m_aaMoves[i][kPercussionBus].m_eKind == TMove::kNone)
            continue;
        float* const pGains = GainsOf(i, kPercussionBus, lFrames);
        for (long k = 0; k < lFrames; ++k) {
            // The strike loses a fixed part of its level per frame, and the gain follows it with a
            // smoothing of 5 ms, which takes the edge off its start.
            decay.m_fLevel *= fKeep;
            decay.m_fSmooth += fWeight * (decay.m_fLevel - decay.m_fSmooth);
            pGains[8 * k] *= decay.m_fSmooth;
        }
        if (decay.m_fSmooth < kSilent)
            decay = {};
    }
}

// Wheels beyond the allowed number fade out, and in again, within a piece
void CTonewheels::LimitWheels(long lFrames)
{
    int iCount = 0;
    m_bLimited = false;
    const auto limit = [&](int i, bool bOut) {
        const bool bWasOut = std::exchange(m_abLeftOut[i], bOut);
        m_bLimited |= bOut;
        if (!bOut && !bWasOut)
            return;
        // The gain goes from 1 to 0 in the piece in which a wheel drops out, over four frames as
        // 0.75, 0.5, 0.25 and 0; then it stays at 0 until the way back. The wheel's level is left
        // alone, so it can return to it.
        const float fFrom = bWasOut ? 0.0f : 1.0f, fStep = ((bOut ? 0.0f : 1.0f) - fFrom) / float(lFrames);
        for (int b = 0; b < kBuses; ++b)
            if (LevelOf(i, EBus(b)) != 0.0f || m_abMoving[b][RangeOf(i)][PlaceOf(i) / 8]) {
                float* const pGains = GainsOf(i, EBus(b), lFrames);
                for (long k = 0; k < lFrames; ++k)
                    pGains[8 * k] *= fFrom + float(k + 1) * fStep;
            }
    };
    const auto isUsed = [this](int i) {
        for (int b = 0; b < kBuses; ++b)
            if (LevelOf(i, EBus(b)) != 0.0f || m_aaMoves[i][b].m_eKind != TMove::kNone)
                return true;
        return false;
    };
    for (int i = 0; i < kPlaces; ++i) {
        // Decided before the pair is counted, so that both wheels of a compartment stay or go
        // together. With a limit of 10 and nine in use, two more that play make 11, and the
        // compartments after them are out.
        const bool bOut = iCount >= m_iMostWheels;
        const int iOther = PlaceOf(i) + kPlaces; // in the same compartment
        for (const int w : { i, iOther })
            if (w < kWheels) {
                iCount += isUsed(w);
                limit(w, bOut);
            }
    }
}

// Wheels run a little unevenly: each gets a new speed at fixed times
void CTonewheels::Wobble()
{
    // Process counts this down and draws new speeds at exactly 0, so the lengths it is called with
    // must add up to kPiece without stepping over it.
    m_lToWobble = kPiece;
    const float fWeight = SmoothingWeight(2.4f, m_fFs / float(kPiece)); // as noise below 300 Hz does
    for (TLanes& lanes : m_aLanes)
        for (int p = 0; p < kPlaces; ++p) {
            m_uRandom = 1664525u * m_uRandom + 1013904223u;
            lanes.m_aWobble[p] += fWeight * (0.14f * float(int32_t(m_uRandom)) * 0x1p-31f - lanes.m_aWobble[p]);
        }
}

namespace {
// Eight wheels of one range, while they are worked on
struct TEight
{
    TFloat8 m_vPhase, m_vStep, m_avShape[3], m_vDamping, m_vCoeff, m_vBand, m_vLow;

    TFloat8 Turn()
    {
        m_vPhase += m_vStep;
        // Takes off one turn at most, and only at the upper end, so a step has to lie between 0
        // and 2.
        m_vPhase -= LaneByLane([](auto v) { return v >= 1.0f ? 2.0f : 0.0f; }, m_vPhase);
        const TFloat8 vRises = 1.0f - m_vPhase, vFalls = -1.0f - m_vPhase;
        // Folds the phase into -0.5 to 0.5, where the polynomial holds: 0.7 becomes 0.3, and -0.8
        // becomes -0.2.
        const TFloat8 t = Max8(Min8(m_vPhase, vRises), vFalls), t2 = t * t;
        return t * (m_avShape[0] + t2 * (m_avShape[1] + t2 * m_avShape[2]));
    }
    void Filter(TFloat8 v)
    {
        // The part with m_vCoeff is the step that m_vLow takes in the next line, so the high-pass
        // already reckons with the new low-pass. With the two lines swapped it would count twice.
        const TFloat8 vHigh = (v - m_vLow) - (m_vDamping + m_vCoeff) * m_vBand;
        m_vLow += m_vCoeff * m_vBand;
        m_vBand += m_vCoeff * vHigh;
    }
};
}

// Each lane takes the one of v whose number, from 0 to 7, it has in vFrom
static TFloat8 Pick(TFloat8 v, TInt8 vFrom)
{
#if defined(__AVX2__)
    return __builtin_ia32_permvarsf256(v, vFrom);
#else
    TFloat8 vPicked = {};
    for (int k = 0; k < 8; ++k)
        vPicked[k] = v[vFrom[k]];
    return vPicked;
#endif
}

template <bool SIMPLE>
void CTonewheels::RunGroup(int iGroup, TFloat8 (*pTones)[kPiece], const float* pLeakage, long lFrames)
{
    TEight a[kRanges];
    TFloat8 avCrosstalk[kRanges], avLeakage[kRanges];
    TInt8 avGroup[kRanges];
    const int p = 8 * iGroup;
    for (int r = 0; r < kRanges; ++r) {
        const TLanes& lanes = m_aLanes[r];
        a[r] = { Load8(lanes.m_aPhase + p),
                 Load8(lanes.m_aStep + p) * (1.0f + Load8(lanes.m_aDepth + p) * Load8(lanes.m_aWobble + p)),
                 { Load8(lanes.m_aShape[0] + p), Load8(lanes.m_aShape[1] + p), Load8(lanes.m_aShape[2] + p) },
                 Load8(lanes.m_aDamping + p),
                 Load8(lanes.m_aCoeff + p),
                 Load8(lanes.m_aBand + p),
                 Load8(lanes.m_aLow + p) };
        avCrosstalk[r] = Load8(lanes.m_aCrosstalk + p);
        avLeakage[r] = m_fLeakage * Load8(lanes.m_aLeakage + p);
        avGroup[r] = *reinterpret_cast<const TInt8*>(lanes.m_aLeakageGroup + p);
    }
    TEight low = a[kLow], high = a[kHigh];
    for (long i = 0; i < lFrames; ++i) {
        const TFloat8 vLow = low.Turn(), vHigh = high.Turn();
        if (SIMPLE) {
            pTones[kLow][i] = vLow;
            pTones[kHigh][i] = vHigh;
            continue;
        }
        const TFloat8 vLeakage = Load8(pLeakage + 8 * i);
        // Crosstalk comes from the bare tones and not from the other filter's output, so neither
        // range has to go first. Each lane picks its leakage group from this frame's eight values.
        low.Filter(vLow + avCrosstalk[kLow] * vHigh + avLeakage[kLow] * Pick(vLeakage, avGroup[kLow]));
        high.Filter(vHigh + avCrosstalk[kHigh] * vLow + avLeakage[kHigh] * Pick(vLeakage, avGroup[kHigh]));
        pTones[kLow][i] = low.m_vLow;
        // Times the damping, the band-pass has a gain of about 1 at its centre, whatever the Q.
        pTones[kHigh][i] = high.m_vDamping * high.m_vBand;
    }
    a[kLow] = low;
    a[kHigh] = high;
    for (int r = 0; r < kRanges; ++r) {
        TLanes& lanes = m_aLanes[r];
        Store8(lanes.m_aPhase + p, a[r].m_vPhase);
        Store8(lanes.m_aBand + p, a[r].m_vBand);
        Store8(lanes.m_aLow + p, a[r].m_vLow);
    }
}

static bool IsZero(const float* p)
{
    return std::all_of(p, p + 8, [](float f) { return f == 0.0f; });
}

// RunMoves comes before LimitWheels, which fades the gains written there. lFrames must be above 0
// and at most kPiece, the size of the buffers.
void CTonewheels::Process(TSound& sound, const float* pLeakage, long lFrames)
{
    if (m_lToWobble == 0)
        Wobble();
    m_lToWobble -= lFrames;
    RunMoves(lFrames);
    if (m_iMostWheels < kWheels || m_bLimited)
        LimitWheels(lFrames);

    TFloat8 aaaSums[kBuses][kRanges][kPiece], aaTones[kRanges][kPiece];
    bool abHeard[kBuses][kRanges] = {};
    for (int g = 0; g < kGroups; ++g) {
        bool abPlays[kBuses][kRanges], bPlays = false;
        // Both ranges of a group are worked on if either is heard on some bus, because each leaks
        // into the other.
        for (int b = 0; b < kBuses; ++b)
            for (int r = 0; r < kRanges; ++r)
                bPlays |= abPlays[b][r] = m_abMoving[b][r][g] || !IsZero(m_aLanes[r].m_aLevel[b] + 8 * g);
        if (!bPlays) {
            Turn(g, float(lFrames));
            m_abRests[g] = true;
            continue;
        }
        if (std::exchange(m_abRests[g], false) && !m_bSimple)
            Wake(g);
        if (m_bSimple)
            RunGroup<true>(g, aaTones, pLeakage, lFrames);
        else
            RunGroup<false>(g, aaTones, pLeakage, lFrames);
        for (int b = 0; b < kBuses; ++b)
            for (int r = 0; r < kRanges; ++r) {
                if (!abPlays[b][r])
                    continue;
                TFloat8* const pSum = aaaSums[b][r];
                // The sums start without a value; the first group that plays in one clears it, and
                // those left untouched are not read below.
                if (!abHeard[b][r])
                    std::fill_n(pSum, lFrames, TFloat8{});
                abHeard[b][r] = true;
                const TFloat8 vLevel = Load8(m_aLanes[r].m_aLevel[b] + 8 * g), *const pGains = m_aGains[b][r][g];
                if (m_abMoving[b][r][g])
                    for (long i = 0; i < lFrames; ++i)
                        pSum[i] += pGains[i] * aaTones[r][i];
                else
                    for (long i = 0; i < lFrames; ++i)
                        pSum[i] += vLevel * aaTones[r][i];
            }
    }
    for (int b = 0; b < kBuses; ++b) {
        m_abHeard[b] = abHeard[b][kLow] || abHeard[b][kHigh];
        for (int r = 0; r < kRanges; ++r)
            for (long i = 0; i < lFrames; ++i)
                sound[b][r][i] = abHeard[b][r] ? Sum8(aaaSums[b][r][i]) : 0.0f;
    }
}

// Wheels that nobody hears keep turning all the same
void CTonewheels::Turn(int iGroup, float fFrames)
{
    for (TLanes& lanes : m_aLanes)
        for (int p = 8 * iGroup; p < 8 * iGroup + 8; ++p) {
            const float fStep = lanes.m_aStep[p] * (1.0f + lanes.m_aDepth[p] * lanes.m_aWobble[p]),
                        f = lanes.m_aPhase[p] + 1.0f + fFrames * fStep;
            // Works for negative frame counts too, as Wake needs. Phase 0.9 and 64 frames of 0.02
            // make f 3.18, and the phase becomes 0.18.
            lanes.m_aPhase[p] = f - 2.0f * std::floor(0.5f * f) - 1.0f;
        }
}

// Their filters missed that. They hear the last moments now, or a key would click dully when it is played alone.
void CTonewheels::Wake(int iGroup)
{
    static constexpr float kNoLeakage[8 * kPiece] = {};
    TFloat8 aaTones[kRanges][kPiece];
    // Whole pieces, 16 ms at most. The wheels turn back by that time and then run forward again,
    // so the phases end where they were, but for rounding, while the filters have taken up the
    // tone. What is rendered here is thrown away.
    const int iPieces = int(0.016f * m_fFs / float(kPiece));
    Turn(iGroup, -float(iPieces * kPiece));
    for (int i = 0; i < iPieces; ++i)
        RunGroup<false>(iGroup, aaTones, kNoLeakage, kPiece);
}
}
