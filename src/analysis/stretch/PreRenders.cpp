/*
 * Keeps finished stretched copies by factor, and notes which factors are being made. Find and
 * TryFind hand out shared ownership, and Add, Clear and RemoveUnused free copies that only the
 * cache still holds. One mutex guards the lists, so a use count of 1 can't rise while it is
 * checked.
 */
#include "analysis/stretch/PreRenders.h"
#include <algorithm>
#include <cmath>
#include <iterator>

inline namespace vxdsp {

void CPreRenderCache::Add(TPreRender pCopy)
{
    const std::lock_guard lock(m_Mutex);
    std::erase_if(m_vRetired, IsUnused);
    // If each copy is being played, none is dropped, and the list grows beyond the limit for now.
    if (int(m_vCopies.size()) >= PreRenderInfo::__iMaxResults)
        if (const auto it = std::find_if(m_vCopies.begin(), m_vCopies.end(), IsUnused); it != m_vCopies.end())
            m_vCopies.erase(it);
    m_vCopies.push_back(std::move(pCopy));
}

TPreRender CPreRenderCache::Search(double dFrom, double dWidth) const
{
    // An exact factor gets a tolerance, as it may have been rounded: 1.5 matches from 1.4999985 to
    // 1.5000015.
    const double dMargin = dWidth == 0.0 ? 1e-6 * std::abs(dFrom) : 0.0;
    const double dStart = dFrom - dMargin, dEnd = dFrom + (dWidth == 0.0 ? dMargin : dWidth);
    for (TPreRender const& pCopy : m_vCopies)
        if (pCopy->StretchFactor() >= dStart && pCopy->StretchFactor() < dEnd)
            return pCopy;
    return nullptr;
}

TPreRender CPreRenderCache::Find(double dFrom, double dWidth) const
{
    const std::lock_guard lock(m_Mutex);
    return Search(dFrom, dWidth);
}

bool CPreRenderCache::TryFind(double dFrom, double dWidth, TPreRender& pCopy) const
{
    const std::unique_lock lock(m_Mutex, std::try_to_lock);
    // True with a null pCopy means that there is no such copy.
    if (lock.owns_lock())
        pCopy = Search(dFrom, dWidth);
    return lock.owns_lock();
}

void CPreRenderCache::RemoveUnused()
{
    const std::lock_guard lock(m_Mutex);
    std::erase_if(m_vCopies, IsUnused);
    std::erase_if(m_vRetired, IsUnused);
}

void CPreRenderCache::Clear()
{
    const std::lock_guard lock(m_Mutex);
    std::move(m_vCopies.begin(), m_vCopies.end(), std::back_inserter(m_vRetired));
    m_vCopies.clear();
    m_InProgress.clear();
    std::erase_if(m_vRetired, IsUnused);
}

size_t CPreRenderCache::Size() const
{
    const std::lock_guard lock(m_Mutex);
    return m_vCopies.size();
}

bool CPreRenderCache::Begin(double dFactor)
{
    const std::lock_guard lock(m_Mutex);
    // After true, End has to follow with the identical number, or the factor stays taken until
    // Clear.
    return m_InProgress.insert(dFactor).second;
}

void CPreRenderCache::End(double dFactor)
{
    const std::lock_guard lock(m_Mutex);
    m_InProgress.erase(dFactor);
}
}
