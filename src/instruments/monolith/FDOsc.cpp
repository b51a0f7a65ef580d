/*
 * Plays a simulated string with up to two exciters and two pickups, which it owns and hands to
 * CFDString as pointers. Process lets the string write the pickup signals, runs a guard on each,
 * mixes them if there is a mixer, and limits output 0 if m_bLimits is set. For a note, SetStart
 * sets up the parts with the element count that the string answers, and Start then sets them
 * going.
 */
#include "instruments/monolith/FDOsc.h"
#include <algorithm>

inline namespace vxdsp {

using E = CFDExcite;

namespace {
// What one exciter type number stands for: the type for CFDExcite with a width and a second tweak
// to go with it.
struct TOscExciter
{
    long m_lType;
    float m_fWidth, m_fTweak;
};
} // namespace
// SetExciteType counts these rows from 1, so their order fixes the numbers: 5 and 6 are both kBow,
// with widths 1 and 3. A row put in between would shift the later ones.
static constexpr TOscExciter kOscExciters[] = {
    { E::kImpulse, 3.5f, 0 }, { E::kStrike, 1, 0 }, { E::kGravStrike, 1, 0 }, { E::kPick, 1, 0 }, { E::kBow, 1, 0 },
    { E::kBow, 3, 0 }, { E::kBlowEnd, 1, 0 }, { E::kNoise, 2, 0 }, { E::kDisturb, 7, 0 }, { E::kDisturbBoth, 1, 0 },
    { E::kBouncing, 1, -0.5f }, { E::kMass, 3, 0 }, { E::kBound, 1, 0 },
};
static constexpr long kMaxElements = 128, kMost = 2;

CFDOsc::CFDOsc(CProcData& procData, long lExciters, long lPickups, bool bSeparate)
    : CFDString(procData, nullptr, 0, kMaxElements), m_Limiter(procData, 1, false)
{
    // The string gets pointers to these elements, so the vectors must never grow beyond what is
    // reserved here. Larger counts are cut to kMost for the same reason.
    m_vExciters.reserve(kMost);
    m_vPickups.reserve(kMost);
    m_vGuards.reserve(kMost);
    CFDPickup* apPickups[kMost] = {};
    for (long i = 0; i < std::min(lExciters, kMost); ++i)
        m_vExciters.emplace_back(procData, nullptr);
    for (long i = 0; i < std::min(lPickups, kMost); ++i) {
        apPickups[i] = &m_vPickups.emplace_back(procData);
        m_vGuards.emplace_back(procData);
    }
    const long lCount = long(m_vPickups.size());
    SetPickups(lCount, apPickups);
    OrderExciters();
    // A single pickup gets a mixer too, for its level and pan. Only two separate pickups do
    // without and have an output each.
    if (lCount > 0 && !(bSeparate && lCount == kMost)) {
        m_pMixer = std::make_unique<CMixer>(procData, int(lCount), 1, nullptr);
        for (long i = 0; i < lCount; ++i)
            m_pMixer->SetLevelModOffset(i, 1.0f); // nothing modulates it
    }
    // With two pickups mixed, the caller's buffer carries the first and this one the second. The
    // base class is called directly because SetOutput refuses index 1 when there is a mixer.
    if (m_pMixer && lCount == kMost) {
        m_Second.Allocate(size_t(procData.m_lMaxFrames));
        CFDString::SetOutput(1, m_Second.data());
        m_vGuards[1].SetInput(0, m_Second.data());
        m_pMixer->SetInput(1, m_Second.data());
    }
    m_Limiter.Coefficients(CLimiter::eCoeffInputGain, 12.0f);
    m_Limiter.Coefficients(CLimiter::eCoeffLookahead, 10.0f);
    m_Limiter.Coefficients(CLimiter::eCoeffSoftKnee, 1.0f);
    m_Limiter.Coefficients(CLimiter::eCoeffRelease, 200.0f);
    m_Limiter.Coefficients(CLimiter::eCoeffOutputCeiling, -0.5f);
}

void CFDOsc::SetOutput(long lIndex, float* pBuffer)
{
    if (lIndex < 0 || lIndex >= (m_pMixer ? 1 : long(m_vPickups.size())))
        return;
    CFDString::SetOutput(lIndex, pBuffer);
    m_vGuards[lIndex].SetInput(0, pBuffer);
    // The limiter has one channel and works in place on output 0.
    if (lIndex == 0) {
        m_Limiter.SetInput(0, pBuffer);
        m_Limiter.SetOutput(0, pBuffer);
    }
    if (m_pMixer) {
        m_pMixer->SetInput(0, pBuffer);
        m_pMixer->SetOutput(0, pBuffer);
    }
}

void CFDOsc::SetModulation(long lIndex, float* pBuffer)
{
    // Inputs 0 and 1 belong to the string, 2 and 3 to the exciters; an index without an exciter is
    // ignored.
    if (lIndex == 0 || lIndex == 1)
        CFDString::SetModulation(lIndex, pBuffer);
    else if (lIndex >= 2 && lIndex - 2 < long(m_vExciters.size()))
        m_vExciters[lIndex - 2].SetModulation(0, pBuffer);
}

void CFDOsc::Reset()
{
    CFDString::Reset();
    for (E& exciter : m_vExciters)
        exciter.Reset();
    for (CBoundGuard& guard : m_vGuards)
        guard.Reset();
    m_Limiter.Reset();
    if (m_pMixer)
        m_pMixer->Reset();
}

long CFDOsc::SetStart(float fKey, float fVelocity, float fRetriggerScale, float fStiffnessOffset)
{
    CFDString::Reset(); // it starts from rest
    // Must come before the exciters and pickups, which need its element count. Note that the base
    // class takes velocity before key.
    const long lElements = CFDString::SetStart(fVelocity, fKey, fRetriggerScale, fStiffnessOffset);
    for (E& exciter : m_vExciters)
        exciter.SetStart(fVelocity, fKey, lElements);
    for (CFDPickup& pickup : m_vPickups)
        pickup.SetStart(fKey, lElements);
    if (m_pMixer)
        m_pMixer->SetStart(fKey, false);
    return lElements;
}

void CFDOsc::Start()
{
    CFDString::Start();
    for (E& exciter : m_vExciters)
        exciter.Start();
    for (CFDPickup& pickup : m_vPickups)
        pickup.Start();
    if (m_pMixer)
        m_pMixer->Start();
}

void CFDOsc::Stop()
{
    // Pickups and mixer are not stopped, as Process still runs them while the string rings.
    CFDString::Stop();
    for (E& exciter : m_vExciters)
        exciter.Stop();
}

void CFDOsc::Process()
{
    if (!m_lUsed)
        return;
    // Each step works on what the one before left in the buffers: guards see the pickups one by
    // one before the mix, and the limiter comes last.
    CFDString::Process();
    for (CBoundGuard& guard : m_vGuards)
        guard.Process();
    if (m_pMixer)
        m_pMixer->Process();
    if (m_bLimits)
        m_Limiter.Process();
}

void CFDOsc::SetExciteType(long lExciter, long lType)
{
    // Numbers outside the table, such as 0, select kNone, which turns the exciter off. lExciter
    // must be the index of an existing exciter.
    const bool bKnown = lType >= 1 && lType <= long(std::size(kOscExciters));
    const TOscExciter type = bKnown ? kOscExciters[lType - 1] : TOscExciter{ E::kNone, 1.0f, 0.0f };
    E& exciter = m_vExciters[lExciter];
    exciter.SetType(type.m_lType);
    exciter.SetWidth(type.m_fWidth);
    exciter.SetTweak2(type.m_fTweak);
    // Needed after each change of type, since the type decides an exciter's place and whether it
    // is listed at all.
    OrderExciters();
}

// Masses act first, barriers last
void CFDOsc::OrderExciters()
{
    CFDExcite* apExciters[kMost];
    long n = 0;
    // Turn 0 picks masses, turn 2 barriers and turn 1 the rest, so an exciter is listed at most
    // once and the array can't overflow. With kBound first and kMass second, the list is second,
    // first. Exciters of the same turn keep their order.
    for (long lTurn = 0; lTurn < 3; ++lTurn)
        for (E& exciter : m_vExciters) {
            const long lType = exciter.GetType();
            if (lType != E::kNone && (lType == E::kMass ? 0 : lType == E::kBound ? 2 : 1) == lTurn)
                apExciters[n++] = &exciter;
        }
    SetExciters(n, apExciters);
}

void CFDOsc::SetPickupLevel(long l, float f)
{
    // Without a mixer, level and pan have nothing to act on and are ignored.
    if (m_pMixer)
        m_pMixer->SetLevel(l, f);
}

void CFDOsc::SetPickupPan(long l, float f)
{
    if (m_pMixer)
        m_pMixer->SetPan(l, f);
}

void CFDOsc::SetMaterial(float f)
{
    // One control drives both: the stiffness takes f as it is, the inner loss takes it through
    // MaterialFunc.
    SetStiffness(f);
    SetInnerLoss(MaterialFunc(f));
}
}
