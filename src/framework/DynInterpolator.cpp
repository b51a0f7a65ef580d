/*
 * Keeps rows of values at breakpoints, sorted by position, and blends the two rows around a point.
 * Changes take the mutex exclusively and lookups share it, so lookups can run side by side but not
 * during a change. A lookup gives at most m_lNumValues values from the rows and fills up with
 * m_fDefaultValue. Data and the archive constructor of CFloatVector must agree on the order of
 * fields, as must the interpolator's Data and InitWithData.
 */
#include "framework/DynInterpolator.h"
#include "framework/Archiver.h"
#include <algorithm>
#include <mutex>
#include <stdexcept>

inline namespace vxdsp {

CDynInterpolator::CFloatVector::CFloatVector(float fBreakpoint, int iCount, float const* pValues)
    : m_fBreakpoint(fBreakpoint)
{
    // SetValuesForBreakPoint narrows its count to int: 3,000,000,000 arrives as a negative number
    // and ends here, before it can form a bad pointer range.
    if (iCount < 0)
        throw std::length_error("CFloatVector: negative length");
    m_Values.assign(pValues, pValues + iCount);
}

// uCount fixes the length of the row; 0 takes the stored length.
CDynInterpolator::CFloatVector::CFloatVector(CUnArchiver& archiver, unsigned long uCount) : m_Values(uCount)
{
    archiver >> m_fBreakpoint;
    if (archiver.Size() < sizeof(uint32_t))
        return;
    uint32_t uStored;
    archiver >> uStored;
    // Limits a damaged count to what is there: 1000 with 40 bytes left becomes 10, which also
    // bounds the resize.
    uStored = uint32_t(std::min<unsigned long>(uStored, archiver.Size() / sizeof(float)));
    if (uCount == 0)
        m_Values.resize(uStored);
    // Reads surplus values too, or the next breakpoint would start in the middle of this one. With
    // uCount 4, a stored 6 keeps the first four, and a stored 3 leaves the last value 0.
    for (uint32_t i = 0; i < uStored; ++i) {
        float f;
        archiver >> f;
        if (i < m_Values.size())
            m_Values[i] = f;
    }
}

bool CDynInterpolator::CFloatVector::Data(CArchiver& archiver) const
{
    archiver << m_fBreakpoint << uint32_t(m_Values.size());
    for (float f : m_Values)
        archiver << f;
    return true;
}

CDynInterpolator::CDynInterpolator(const CDynInterpolator& other)
{
    // Only the source needs a lock, since nobody else knows the new object yet. The mutex itself
    // isn't copied.
    const std::shared_lock lock(other.m_Mutex);
    m_lNumValues = other.m_lNumValues;
    m_fDefaultValue = other.m_fDefaultValue;
    m_Breakpoints = other.m_Breakpoints;
}

CDynInterpolator& CDynInterpolator::operator=(const CDynInterpolator& other)
{
    // Assigning to itself would lock the same mutex twice.
    if (this != &other) {
        // Takes both mutexes without deadlock, even if a = b and b = a run at the same time.
        const std::scoped_lock lock(m_Mutex, other.m_Mutex);
        m_lNumValues = other.m_lNumValues;
        m_fDefaultValue = other.m_fDefaultValue;
        m_Breakpoints = other.m_Breakpoints;
    }
    return *this;
}

void CDynInterpolator::SetValuesForBreakPoint(float const* pValues, unsigned long uCount, float fPosition)
{
    // Built before the lock, so that lookups don't wait while the values are copied.
    CFloatVector entry(fPosition, int(uCount), pValues);
    const std::lock_guard lock(m_Mutex);
    // The first entry not below the new one: either the same position, which is replaced, or the
    // place where inserting keeps the order that GetValuesForPoint needs. Positions must be
    // exactly equal to count as the same.
    const auto it = std::lower_bound(m_Breakpoints.begin(), m_Breakpoints.end(), entry);
    if (it != m_Breakpoints.end() && it->m_fBreakpoint == fPosition)
        *it = std::move(entry);
    else
        m_Breakpoints.insert(it, std::move(entry));
}

void CDynInterpolator::ClearBreakpoint(float fPosition)
{
    const std::lock_guard lock(m_Mutex);
    std::erase_if(m_Breakpoints, [&](const CFloatVector& entry) { return entry.m_fBreakpoint == fPosition; });
}

void CDynInterpolator::Clear(unsigned long uNumValues)
{
    const std::lock_guard lock(m_Mutex);
    m_lNumValues = uNumValues;
    m_Breakpoints.clear();
}

void CDynInterpolator::ResetValue(int i, float fValue)
{
    const std::lock_guard lock(m_Mutex);
    // A negative i becomes a huge size_t and so changes nothing.
    for (CFloatVector& entry : m_Breakpoints)
        if (size_t(i) < entry.m_Values.size())
            entry.m_Values[i] = fValue;
}

void CDynInterpolator::GetValuesForPoint(float x, float* pOut, unsigned long uCount) const
{
    const std::shared_lock lock(m_Mutex);
    // pOut stays untouched here, without default values; GetValueForPoint therefore presets its
    // result to 0.
    if (m_Breakpoints.empty())
        return;
    // Beyond the ends both neighbours are the outermost breakpoint
    const auto itNext = std::partition_point(m_Breakpoints.begin(), m_Breakpoints.end(),
                                             [&](const CFloatVector& entry) { return !(entry.m_fBreakpoint > x); });
    // With breakpoints 10 and 20, x = 15 gives a = 10 and b = 20; x = 5 gives 10 twice, x = 20
    // gives 20 twice.
    const CFloatVector &a = itNext == m_Breakpoints.begin() ? *itNext : itNext[-1],
                       &b = itNext == m_Breakpoints.end() ? a : *itNext;
    // With a single row there is no interval to divide by, so the factor is set directly.
    const float f = &a == &b ? 0.0f : GetInterpolationFactor(x, a.m_fBreakpoint, b.m_fBreakpoint);
    const unsigned long uValues =
        std::min({ m_lNumValues, uCount, (unsigned long)a.m_Values.size(), (unsigned long)b.m_Values.size() });
    for (unsigned long i = 0; i < uValues; ++i)
        pOut[i] = a.m_Values[i] + f * (b.m_Values[i] - a.m_Values[i]);
    // If 4 values are wanted and the shorter row has 3, the fourth is the default.
    std::fill(pOut + uValues, pOut + uCount, m_fDefaultValue);
}

float CDynInterpolator::GetValueForPoint(float x) const
{
    float f = 0.0f;
    GetValuesForPoint(x, &f, 1);
    return f;
}

// The stored format: number of breakpoints, the breakpoints, and from version 3 on the default value and the number of
// values
static constexpr int kFormat = 3;

bool CDynInterpolator::Data(void*& pBuffer, unsigned long& uSize) const
{
    CArchiver archiver(kFormat);
    const std::shared_lock lock(m_Mutex);
    archiver << (unsigned long long)m_Breakpoints.size();
    for (const CFloatVector& entry : m_Breakpoints)
        entry.Data(archiver);
    archiver << m_fDefaultValue << (unsigned long long)m_lNumValues;
    pBuffer = archiver.CreateData(uSize);
    return true;
}

bool CDynInterpolator::InitWithData(void const* pData, unsigned long uSize, unsigned long uCount)
{
    CUnArchiver archiver(static_cast<char*>(const_cast<void*>(pData)), uSize);
    if (archiver.Version() == 1)
        return false;
    std::vector<CFloatVector> breakpoints;
    long long llBreakpoints = 0;
    archiver >> llBreakpoints;
    // Less than a float is never consumed
    for (long long i = 0; i < llBreakpoints && archiver.Size() >= sizeof(float); ++i)
        breakpoints.emplace_back(archiver, uCount);
    // Data before version 3 lacks these two: the default stays as it is, and the first row's
    // length serves as the number of values.
    float fDefaultValue = m_fDefaultValue;
    unsigned long long ullValues = breakpoints.empty() ? 0 : breakpoints.front().m_Values.size();
    if (archiver.Version() >= 3)
        archiver >> fDefaultValue >> ullValues;

    const std::lock_guard lock(m_Mutex); // only now, because notes that start meanwhile look values up
    // The old rows move into the local vector, which is destroyed after the lock is released, so
    // freeing them holds up no lookup.
    m_Breakpoints.swap(breakpoints);
    m_fDefaultValue = fDefaultValue;
    m_lNumValues = ullValues;
    return true;
}

bool CDynInterpolator::operator==(const CDynInterpolator& other) const
{
    return m_lNumValues == other.m_lNumValues && m_fDefaultValue == other.m_fDefaultValue &&
           m_Breakpoints == other.m_Breakpoints;
}
}
