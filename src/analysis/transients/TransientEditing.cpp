/*
 * Edits lists of markers in place: sets the thresholds that decide which ones show, finds a marker
 * near a position, and drags or places one. The searches go through FirstFrom, which is a binary
 * search, so a list has to be in order of position before each of them, and both methods that move
 * markers sort again as their last step. Picking a marker by hand weighs nearness against strength
 * through BestOf and NearAndStrong. m_lTimeLock serves as the reach when the caller gives none.
 */
#include "analysis/transients/TransientService.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

// Edits of the markers in an editor. Lists are in order of position.

static constexpr float kAllVisible = 1e-6f;
using TIterator = CTransients::iterator;

// Gives list.end() if no marker lies at or behind the position. FirstFrom(list, p + 1) is thus the
// end of the markers that lie exactly at p.
static TIterator FirstFrom(CTransients& list, long long llPosition)
{
    return std::lower_bound(list.begin(), list.end(), llPosition,
                            [](CTransient const& t, long long ll) { return t.m_llPosition < ll; });
}

// The transient with the best score in a range, the first of equal ones; to: none has a score above 0
template <class F> static TIterator BestOf(TIterator from, TIterator to, F&& score)
{
    // Markers weaker than the best score so far are skipped without being scored, so a score must
    // not exceed the marker's strength.
    TIterator best = to;
    float fBest = 0.0f;
    for (TIterator t = from; t != to; ++t)
        if (t->m_fStrength >= fBest && score(*t) > fBest) {
            fBest = score(*t);
            best = t;
        }
    return best;
}

static auto NearAndStrong(long long llPosition, long long llTolerance)
{
    // The weight falls in a straight line from 1 at the position to 0 at the tolerance: with a
    // tolerance of 100, a marker of strength 0.8 at a distance of 25 scores 0.6. The tolerance
    // must be above 0, as it is the divisor.
    return [=](CTransient const& t) {
        return (1.0f - float(std::abs(t.m_llPosition - llPosition)) / float(llTolerance)) * t.m_fStrength;
    };
}

// ---- Showing and hiding

float VXDSPTransientService::SetDefaultVisibility(CTransients& list)
{
    SetVisibility(list, kAllVisible);
    return kAllVisible;
}

void VXDSPTransientService::SetVisibility(CTransients& list, float fThreshold)
{
    // The sign is dropped too, so markers that were taken out by a negative threshold come back
    // under the common rule. A threshold of 0 becomes 1e-6, because the stepping below skips
    // markers whose threshold isn't above 0.
    for (CTransient& t : list)
        t.m_fVisibility = std::max(std::abs(fThreshold), kAllVisible);
}

bool VXDSPTransientService::ListHasVisibleTransients()
{
    return std::any_of(m_List.begin(), m_List.end(), [](CTransient const& t) { return t.IsVisible(); });
}

bool VXDSPTransientService::ListIsEdited(CTransients const& list)
{
    return std::any_of(list.begin(), list.end(), [](CTransient const& t) { return t.IsEdited(); });
}

bool VXDSPTransientService::CanModifyVisibility(CTransients& list, int iDirection, long long llFrom, long long)
{
    // Hiding more needs two visible markers, so that one is left. Showing more needs a marker
    // whose threshold lies above its strength; those with a negative threshold don't count.
    if (list.size() < 2)
        return false;
    const TIterator from = FirstFrom(list, std::max(llFrom, 0LL));
    if (iDirection < 0)
        return std::count_if(from, list.end(), [](CTransient const& t) { return t.IsVisible(); }) >= 2;
    return std::any_of(from, list.end(),
                       [](CTransient const& t) { return t.m_fVisibility > 0.0f && t.m_fVisibility > t.m_fStrength; });
}

long VXDSPTransientService::ModifyVisibility(CTransients& list, long lDirection, long lFrom, long lTo)
{
    static constexpr size_t kMostSteps = 30;
    if (lTo < lFrom || list.size() < 2)
        return 0;
    const TIterator from = FirstFrom(list, std::max(lFrom, 0L));
    // Equal borders mean up to the end of the list. The max keeps the range from running backwards
    // when both borders are negative.
    const TIterator to = lTo > lFrom ? std::max(from, FirstFrom(list, lTo + 1)) : list.end();
    std::vector<float> vLevels;
    float fCurrent = 0.0f;
    for (TIterator t = from; t != to; ++t)
        if (t->m_fVisibility > 0.0f) {
            // The threshold of the first marker that takes part stands for the whole range.
            fCurrent = vLevels.empty() ? +t->m_fVisibility : fCurrent;
            vLevels.push_back(t->m_fStrength);
        }
    if (vLevels.empty())
        return 0;

    std::sort(vLevels.begin(), vLevels.end());
    vLevels.erase(std::unique(vLevels.begin(), vLevels.end()), vLevels.end());
    // Thins the levels to at most 30, so that a long list doesn't need hundreds of steps: 45
    // different strengths give a step of 2 and leave 23.
    const size_t uStep = vLevels.size() / kMostSteps + 1;
    size_t uKept = 0;
    for (size_t u = 0; u < vLevels.size(); u += uStep)
        vLevels[uKept++] = vLevels[u];
    vLevels.resize(uKept);

    // A direction of 0 or below raises the threshold by one level, others lower it. With levels
    // 0.2, 0.5 and 0.8 and a current threshold of 1e-6, lAbove is 0 and a raise leads to 0.5. At
    // either end nothing changes and the answer is 0.
    const long lAbove = std::lower_bound(vLevels.begin(), vLevels.end(), fCurrent) - vLevels.begin();
    const long lNext = std::min(lAbove, long(uKept) - 1) + (lDirection <= 0 ? 1 : -1);
    if (lNext < 0 || lNext >= long(uKept))
        return 0;
    for (TIterator t = from; t != to; ++t)
        if (t->m_fVisibility > 0.0f)
            t->m_fVisibility = vLevels[lNext];
    return lDirection;
}

// ---- Finding

long VXDSPTransientService::NextVisibleTransientIndex(CTransients& list, long lPosition, bool bBackwards)
{
    // A marker exactly at lPosition is skipped in both directions, so repeated calls with the
    // position found walk on through the list.
    if (bBackwards) {
        for (long l = FirstFrom(list, lPosition) - list.begin() - 1; l >= 0; --l)
            if (list[l].IsVisible())
                return l;
        return -1;
    }
    const TIterator found =
        std::find_if(FirstFrom(list, lPosition + 1), list.end(), [](CTransient const& t) { return t.IsVisible(); });
    return found == list.end() ? -1 : found - list.begin();
}

unsigned VXDSPTransientService::IndexOfClosestTr(CTransients& list, long long llPosition, long long llTolerance)
{
    long long llBest = llTolerance < 0 ? m_lTimeLock : llTolerance;
    unsigned uBest = unsigned(-1);
    // The end is fixed before llBest shrinks. With position 100 and tolerance 10, a marker at 90
    // counts and one at 110 doesn't; of two equally distant ones the later wins.
    const long long llEnd = llPosition + llBest;
    for (TIterator t = FirstFrom(list, llPosition - llBest); t != list.end() && t->m_llPosition < llEnd; ++t)
        if (const long long llDistance = std::abs(t->m_llPosition - llPosition); llDistance <= llBest) {
            llBest = llDistance;
            uBest = unsigned(t - list.begin());
        }
    return uBest;
}

CTransient* VXDSPTransientService::GetBestWithinTolerance(CTransients& list, long long llPosition, bool bAll,
                                                          long long llTolerance, int iMode)
{
    const long long llWithin = llTolerance ? llTolerance : m_lTimeLock;
    const TIterator from = FirstFrom(list, std::max(llPosition - llWithin, 0LL));
    // Without bAll, nothing behind a hidden one is found
    const TIterator hidden =
        bAll ? list.end() : std::find_if(list.begin(), list.end(), [](CTransient const& t) { return !t.IsVisible(); });
    // The first hidden marker may lie before the range, and then the max makes the range empty.
    const TIterator to = std::max(from, std::min(FirstFrom(list, llPosition + llWithin), hidden));
    const auto Distance = [=](CTransient const& t) { return std::abs(t.m_llPosition - llPosition); };
    TIterator best = to;
    if (iMode == kStrongest) {
        for (TIterator t = from; t != to; ++t)
            if (t->m_fStrength > 0.0f && (best == to || t->m_fStrength > best->m_fStrength ||
                                          (t->m_fStrength == best->m_fStrength && Distance(*t) < Distance(*best))))
                best = t;
    } else if (iMode == kClosest) {
        for (TIterator t = from; t != to; ++t)
            if (Distance(*t) < (best == to ? llWithin : Distance(*best)))
                best = t;
    } else if (iMode == kNearAndStrong)
        best = BestOf(from, to, NearAndStrong(llPosition, llWithin));
    // No match is the pointer behind the last element, not null, so callers compare with data() +
    // size(). The pointer holds until the list changes its size or order.
    return best == to ? list.data() + list.size() : &*best;
}

CTransient* VXDSPTransientService::DragTestTransient(CTransients& list, long long llPosition)
{
    // With a tolerance of 1 a neighbour one frame away scores 0, so this finds a marker exactly at
    // the position.
    return GetBestWithinTolerance(list, llPosition, false, 1, kNearAndStrong);
}

// ---- Moving

void VXDSPTransientService::DragTransient(CTransients& list, long long llFrom, long long llTo)
{
    const TIterator moved = FirstFrom(list, llFrom);
    if (moved == list.end() || moved->m_llPosition != llFrom)
        return;
    // Looked up before the move, while the list is still in order. At distance 0 the score is the
    // plain strength, so a marker of strength 0 at the target isn't merged.
    const TIterator there = BestOf(FirstFrom(list, llTo), FirstFrom(list, llTo + 1), NearAndStrong(llTo, 1));
    const bool bMerge = there != FirstFrom(list, llTo + 1) && there != moved;
    moved->m_llPosition = llTo;
    moved->m_iSliceOffset = 0;
    moved->m_uFlags |= CTransient::kEdited;
    // The dragged marker survives and the one it lands on goes. Erasing may shift elements, so
    // moved isn't used after this.
    if (bMerge)
        list.erase(there);
    list.SortByPos();
}

void VXDSPTransientService::PlaceTransient(CTransients& list, long long llPosition, bool bMove)
{
    const TIterator to = FirstFrom(list, llPosition + m_lTimeLock);
    const TIterator best =
        BestOf(FirstFrom(list, std::max(llPosition - m_lTimeLock, 0LL)), to, NearAndStrong(llPosition, m_lTimeLock));
    if (best == to)
        list.push_back({ .m_llPosition = llPosition, .m_uFlags = CTransient::kEdited });
    else {
        if (bMove) {
            best->m_llPosition = llPosition;
            best->m_iSliceOffset = 0;
        }
        // A marker taken out with -0.3 and strength 0.5 gets its threshold of 0.3 back. Otherwise
        // the threshold becomes the marker's own strength, so 0.8 over a strength of 0.5 turns
        // into 0.5.
        const bool bWasTakenOut = best->m_fVisibility < 0.0f && best->m_fStrength >= -best->m_fVisibility;
        best->m_fVisibility = bWasTakenOut ? -best->m_fVisibility : +best->m_fStrength;
        best->m_uFlags |= CTransient::kEdited;
    }
    list.SortByPos();
}
}
