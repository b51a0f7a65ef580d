/*
 * Plays a stiff string like a fretted one: a higher note gets a shorter piece of the open string,
 * and cents carry the rest of its pitch. LayOut works out both, and Refret runs it again for a
 * string that may still sound. Pickups are held here as well as in the base, since Process lets
 * them work on the outputs once the base has run.
 */
#include "dsp/strings/FDString2D.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static constexpr float kFretLength = 3.77f; // elements

CFDString2D::CFDString2D(CProcData& procData, float const* pKeys, long lKeys)
    : CFDString(procData, pKeys, lKeys, kMaxElements)
{
    SetGraphFall(INFINITY);
    SetAnimation(true);
}

void CFDString2D::SetPickups(long lCount, CFDPickup2D** ppPickups)
{
    CFDPickup* apPickups[kMaxPickups] = {};
    const long n = std::clamp(lCount, 0L, kMaxPickups);
    // Clears the slots past the new count, so that Process skips pickups of an earlier, longer
    // list.
    std::fill(std::copy_n(ppPickups, n, m_apFields), std::end(m_apFields), nullptr);
    std::copy_n(ppPickups, n, apPickups);
    CFDString::SetPickups(n, apPickups);
}

void CFDString2D::SetExciters(long lCount, CFDExcite2D** ppExciters)
{
    CFDExcite* apExciters[kMaxExciters] = {};
    const long n = std::clamp(lCount, 0L, kMaxExciters);
    std::copy_n(ppExciters, n, apExciters);
    CFDString::SetExciters(n, apExciters);
}

void CFDString2D::LayOut(float fKey)
{
    SetCents(0.0f);
    const float fOpen = GetFrequency(m_fOpenNote), fRatio = fOpen / GetFrequency(fKey);
    const long lOpen = LongestStable(float(GetSetElements()), GetSetStiffness(), fOpen);
    long n = std::clamp(std::lround(float(lOpen) * fRatio), 1L, kMaxElements - 4);
    float fCents = 100.0f * (fKey - m_fOpenNote);
    for (long i = 0; i < kMaxExciters; ++i) {
        CFDExcite* const pFret = GetExciter(i);
        if (!pFret || pFret->GetType() != CFDExcite2D::k2DFret)
            continue;
        pFret->SetRelPosition(0.0f);
        if (pFret->GetUsed()) { // the elements that it touches hardly swing
            n = std::min(n + 4, kMaxElements - 4);
            // If 100 open elements give 50 an octave up, a used fret makes them 54 and lowers 1200
            // cents by about 123: 1200 * log2(1 - 3.77 / 55).
            fCents += 1200.0f * std::log2(1.0f - kFretLength / float(n + 1));
            break;
        }
    }
    SetElements(n, float(lOpen + 1) * std::sqrt(fRatio)); // the loss of an element stays as it is
    SetCents(fCents);
}

void CFDString2D::Refret(float fNote)
{
    // Read first, because LayOut replaces the number that KeepShape has to compare with.
    const long lBefore = GetNumActiveElements();
    LayOut(fNote);
    KeepShape(lBefore);
}

void CFDString2D::Process()
{
    CFDString::Process();
    for (long i = 0; i < kMaxPickups; ++i)
        if (m_lUsed && m_apFields[i] && m_apFields[i]->GetUsed() && GetOutput(i))
            m_apFields[i]->Hear(GetOutput(i), m_pProcData.m_lFrames);
}

long CFDString2D::GetGraphData(float* pOut, long lCapacity)
{
    float afHigh[kMaxElements];
    const long n = CFDString::GetGraphData(pOut, afHigh, std::min(lCapacity, kMaxElements));
    for (long i = 0; i < n; ++i)
        pOut[i] += afHigh[i]; // one of both is 0
    return n;
}
}
