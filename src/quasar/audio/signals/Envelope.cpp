/*
 * Keeps a curve's places and values in one block of memory, and does searches, interpolation and
 * edits on it. The values begin behind room for m_iCapacity places, so a change of capacity moves
 * them and pointers into the block don't outlive a resize. Nearly all lookups go through
 * FindAfter, whose answer, the first point beyond x, also bounds the segment to interpolate. The
 * moving methods build on setX, which never lets a point pass its neighbour; so indices found
 * before a move stay valid, but the order in which points are moved matters.
 */
#include "quasar/audio/signals/Envelope.h"
#include "platform/Memory.h"
#include <algorithm>
#include <cmath>
#include <utility>

namespace QuasarAudioLib2 {

// Storage

template <class T> EnvelopeTemplate<T>& EnvelopeTemplate<T>::operator=(const EnvelopeTemplate& other)
{
    if (this == &other)
        return *this;
    // The copy is complete before a member changes, so a failed allocation leaves this curve as it
    // was. Unused capacity is copied, too, since the values' position depends on it.
    std::unique_ptr<T[]> pBlock;
    if (other.m_pBlock) {
        const size_t uSize = size_t(other.m_iCapacity) * (1 + other.m_iValues);
        pBlock = std::make_unique<T[]>(uSize);
        std::copy_n(other.m_pBlock.get(), uSize, pBlock.get());
    }
    m_pBlock = std::move(pBlock);
    m_iCapacity = other.m_iCapacity;
    m_iPoints = other.m_iPoints;
    m_iValues = other.m_iValues;
    m_iCache = 0;
    return *this;
}

template <class T> void EnvelopeTemplate<T>::resize(int iCapacity, int iValues)
{
    if (iValues == -1)
        iValues = m_iValues;
    // A smaller capacity alone is ignored. With another number of values the block is always
    // rebuilt, and points beyond the new capacity are dropped.
    if (m_pBlock && m_iCapacity >= iCapacity && iCapacity > 0 && iValues == m_iValues)
        return;

    std::unique_ptr<T[]> pBlock;
    const int iPoints = std::min(m_iPoints, iCapacity);
    if (iCapacity > 0) {
        pBlock = std::make_unique<T[]>(size_t(iCapacity) * (1 + iValues));
        std::copy_n(Xs(), iPoints, pBlock.get());
        // getValuePtr still reads by the old layout here, while the target is laid out by the new
        // one; that is why the members change only afterwards. Values that are added to a point
        // start at 0.
        for (int n = 0; n < iPoints; ++n)
            std::copy_n(getValuePtr(n), std::min(iValues, m_iValues), pBlock.get() + iCapacity + n * iValues);
    }
    m_pBlock = std::move(pBlock);
    m_iCapacity = iCapacity;
    m_iPoints = iPoints;
    m_iValues = iValues;
    m_iCache = 0;
}

template <class T> void EnvelopeTemplate<T>::transfer(EnvelopeTemplate& dest)
{
    if (this == &dest)
        return;
    dest.m_pBlock = std::move(m_pBlock);
    // The capacity has to go with the block: at 0, the next insert allocates afresh. The number of
    // values stays, so this curve can be filled again.
    dest.m_iCapacity = std::exchange(m_iCapacity, 0);
    dest.m_iPoints = std::exchange(m_iPoints, 0);
    dest.m_iValues = m_iValues;
    dest.m_iCache = m_iCache = 0;
}

template <class T> void EnvelopeTemplate<T>::tickleMemory() const
{
    if (m_iPoints)
        TickleMemoryRange(m_pBlock.get(), sizeof(T) * m_iPoints * (1 + m_iValues));
}

// Points

template <class T> void EnvelopeTemplate<T>::getValue(int n, T* pOut) const
{
    std::copy_n(getValuePtr(n), m_iValues, pOut);
}

template <class T> void EnvelopeTemplate<T>::copyValue(int iTo, int iFrom)
{
    std::copy_n(getValuePtr(iFrom), m_iValues, getValuePtr(iTo));
}

template <class T> void EnvelopeTemplate<T>::setValue(int n, const std::vector<T>& vValues)
{
    // The vector must hold at least m_iValues elements; its size isn't checked.
    std::copy_n(vValues.data(), m_iValues, getValuePtr(n));
    m_iCache = 0;
}

template <class T> void EnvelopeTemplate<T>::setValue(int n, T value, int k)
{
    Values()[valueIndex(n, k)] = value;
    m_iCache = 0;
}

template <class T> T EnvelopeTemplate<T>::getMin(int k) const
{
    T result = m_iPoints ? getValue(0, k) : 0;
    for (int n = 1; n < m_iPoints; ++n)
        result = std::min(result, getValue(n, k));
    return result;
}

template <class T> T EnvelopeTemplate<T>::getMax(int k) const
{
    T result = m_iPoints ? getValue(0, k) : 0;
    for (int n = 1; n < m_iPoints; ++n)
        result = std::max(result, getValue(n, k));
    return result;
}

template <class T> T EnvelopeTemplate<T>::getMean(int k) const
{
    T sum = 0;
    for (int n = 0; n < m_iPoints; ++n)
        sum += getValue(n, k);
    return m_iPoints ? sum / T(m_iPoints) : 0;
}

template <class T> T EnvelopeTemplate<T>::getMean(T x0, T x1, int k) const
{
    // With points at 0, 1 and 2, the range from 0.2 to 0.6 gives iFirst = 1 and iLast = 0: no
    // point lies inside, so the curve's value at 0.4 is taken.
    const int iFirst = FirstFrom(x0), iLast = LastUpTo(x1);
    if (iFirst >= 0 && iFirst <= iLast) {
        T sum = 0;
        for (int n = iFirst; n <= iLast; ++n)
            sum += getValue(n, k);
        return sum / T(iLast - iFirst + 1);
    }
    std::vector<T> vValues(m_iValues);
    getValueAt((x0 + x1) * T(0.5), vValues);
    return vValues[k];
}

// Searches

// The first point beyond x: 0 up to the first, the number of points from the last on
template <class T> int EnvelopeTemplate<T>::FindAfter(T x, int& iHint) const
{
    const T* pXs = Xs();
    // The hint is only a starting place. An outdated one costs some steps but can't change the
    // result, though it mustn't be negative.
    int i = iHint < m_iPoints ? iHint : 0;
    iHint = 0;
    if (!m_iPoints || !(x > pXs[0]))
        return 0;
    if (x >= pXs[m_iPoints - 1])
        return m_iPoints;
    // From here on x lies strictly between the first and the last place, which stops both loops
    // without a check of the index. Equal places are passed over: in 0, 1, 1, 2 an x of 1 gives 3.
    // So the places at i - 1 and i always differ, and the segment between them has a length.
    if (pXs[i] <= x) {
        while (pXs[i] <= x)
            ++i;
    } else {
        while (pXs[i - 1] > x)
            --i;
    }
    return iHint = i;
}

template <class T> int EnvelopeTemplate<T>::findAfter(T x) const
{
    if (!m_iPoints || x >= getX(m_iPoints - 1))
        return -1;
    return FindAfter(x, CHint(m_iCache));
}

template <class T> int EnvelopeTemplate<T>::findNearest(T x) const
{
    const int iAfter = FindAfter(x, CHint(m_iCache));
    if (iAfter == 0)
        return m_iPoints ? 0 : -1;
    if (iAfter == m_iPoints)
        return m_iPoints - 1;
    // Among points that share a place, this finds the first when x comes from the left, and the
    // last when x is at the place or right of it.
    return x - getX(iAfter - 1) < getX(iAfter) - x ? iAfter - 1 : iAfter;
}

template <class T> bool EnvelopeTemplate<T>::hasPointAt(T x, T tolerance) const
{
    const int n = findNearest(x);
    return n >= 0 && std::abs(getX(n) - x) <= tolerance;
}

template <class T> int EnvelopeTemplate<T>::getNumPointsAt(T x, T tolerance) const
{
    int iCount = 0;
    for (int n = 0; n < m_iPoints; ++n) {
        // Points slightly beyond x still count while they are within the tolerance; only one that
        // is farther ends the loop.
        if (std::abs(getX(n) - x) <= tolerance)
            ++iCount;
        else if (getX(n) > x)
            break;
    }
    return iCount;
}

template <class T> int EnvelopeTemplate<T>::findFirstPointAt(T x, T tolerance) const
{
    for (int n = 0; n < m_iPoints; ++n)
        if (std::abs(getX(n) - x) <= tolerance)
            return n;
    return -1;
}

template <class T> int EnvelopeTemplate<T>::findLastPointAt(T x, T tolerance) const
{
    for (int n = m_iPoints - 1; n >= 0; --n)
        if (std::abs(getX(n) - x) <= tolerance)
            return n;
    return -1;
}

template <class T> int EnvelopeTemplate<T>::FirstFrom(T x) const
{
    // Looks for an exact match first, because findAfter would skip points at x itself.
    const int n = findFirstPointAt(x, 0);
    return n >= 0 ? n : findAfter(x);
}

template <class T> int EnvelopeTemplate<T>::LastUpTo(T x) const
{
    // Needed for the first place, where findBefore answers -1 although a point is there.
    const int n = findLastPointAt(x, 0);
    return n >= 0 ? n : findBefore(x);
}

// Values at any place

template <class T> T EnvelopeTemplate<T>::getValueAt(T x) const
{
    T slope;
    return getValueAt(x, CHint(m_iCache), slope);
}

template <class T> T EnvelopeTemplate<T>::getValueAt(T x, int& iHint, T& slope) const
{
    const int i = FindAfter(x, iHint);
    // Indexing by point alone works because this overload expects one value a point.
    if (i == 0 || i == m_iPoints)
        return m_iPoints ? Values()[i ? i - 1 : 0] : 0;
    const T* pXs = Xs() + i;
    const T* pValues = Values() + i;
    slope = (pValues[0] - pValues[-1]) / (pXs[0] - pXs[-1]);
    return pValues[-1] + (x - pXs[-1]) * slope;
}

template <class T> void EnvelopeTemplate<T>::getValueAt(T x, std::vector<T>& vOut) const
{
    getValueAt(x, vOut.data(), CHint(m_iCache), nullptr);
}

template <class T> void EnvelopeTemplate<T>::getValueAt(T x, T* pOut, int& iHint, T* pSlopes) const
{
    const int i = FindAfter(x, iHint);
    if (!m_iPoints) {
        std::fill_n(pOut, m_iValues, T(0));
        return;
    }
    // At or beyond either end pSlopes isn't written, so a caller must not rely on it there.
    if (i == 0 || i == m_iPoints) {
        getValue(i ? i - 1 : 0, pOut);
        return;
    }
    const T* pFrom = getValuePtr(i - 1);
    const T* pTo = getValuePtr(i);
    const double dWay = double(x) - getX(i - 1), dSegment = double(getX(i)) - getX(i - 1);
    if (pSlopes) {
        // For a segment this short the slope is 0, and the result is the value of the point before
        // x.
        const double dInverse = dSegment < 1e-6 ? 0.0 : 1.0 / dSegment; // a step has no slope
        for (int k = 0; k < m_iValues; ++k) {
            const double dSlope = dInverse * (pTo[k] - pFrom[k]);
            pSlopes[k] = T(dSlope);
            pOut[k] = T(pFrom[k] + dWay * dSlope);
        }
    } else {
        const T t = T(dWay / dSegment);
        for (int k = 0; k < m_iValues; ++k)
            pOut[k] = pFrom[k] + t * (pTo[k] - pFrom[k]);
    }
}

template <class T> T EnvelopeTemplate<T>::getCurveValueAt(T x, int& iHint) const
{
    const int i = FindAfter(x, iHint);
    if (i == 0 || i == m_iPoints)
        return m_iPoints ? getValue(i ? i - 1 : 0, 0) : 0;
    const T* pFrom = getValuePtr(i - 1);
    const T level = *getValuePtr(i);
    const T start = getX(i - 1), segment = getX(i) - start;
    // So short a segment counts as a step, and the level behind it applies at once.
    if (segment < T(1e-5f))
        return level;
    const T t = (x - start) / segment;
    // At t = 0.5 the share below becomes 1 / (1 - k), which is the bend itself: 0.25 gives k = -3
    // and 0.5 / (0.5 + 1.5) = 0.25. A bend of 0.5 gives k = -1 and leaves t unchanged. The limits
    // keep k finite and below 0, so the divisor stays above 0 for t from 0 to 1.
    const T k = 1 - 1 / std::clamp(pFrom[1], T(0.005f), T(0.995f));
    return pFrom[0] + t / (t + k * (t - 1)) * (level - pFrom[0]);
}

// New points

// Moves the points from iIndex on up by one
template <class T> void EnvelopeTemplate<T>::MakeRoom(int iIndex)
{
    // The caller must have made sure of a free place. Copying runs backward because source and
    // target overlap.
    T* pXs = Xs();
    std::copy_backward(pXs + iIndex, pXs + m_iPoints, pXs + m_iPoints + 1);
    std::copy_backward(getValuePtr(iIndex), getValuePtr(m_iPoints), getValuePtr(m_iPoints + 1));
    ++m_iPoints;
    m_iCache = 0;
}

template <class T> int EnvelopeTemplate<T>::insert(T x, const std::vector<T>* pValues, T firstValue)
{
    // Grows by as many points as there are, but by 8 at least and 1024 at most: 0 to 8, 8 to 16,
    // 2000 to 3024. Xs() is fetched only after this, since resize replaces the block.
    if (m_iPoints >= m_iCapacity)
        resize(m_iPoints + std::clamp(m_iPoints, 8, 1024));
    const T* pXs = Xs();
    // In 0, 1, 1, 2 a new point at 1 gets index 3, behind its equals, while one at 0 gets index 0.
    const int n = !m_iPoints || x > pXs[0] ? int(std::upper_bound(pXs, pXs + m_iPoints, x) - pXs) : 0;
    MakeRoom(n);
    Xs()[n] = x;
    if (pValues)
        std::copy_n(pValues->data(), m_iValues, getValuePtr(n));
    else if (m_iValues > 0)
        *getValuePtr(n) = firstValue; // further values keep what was stored at this place
    return n;
}

template <class T> int EnvelopeTemplate<T>::insert(T x)
{
    // Without values every call adds a point, even where one exists.
    if (m_iValues > 0 && hasPointAt(x, 0))
        return findLastPointAt(x, 0);
    std::vector<T> vValues(m_iValues);
    getValueAt(x, vValues);
    return insert(x, vValues);
}

template <class T> int EnvelopeTemplate<T>::insertEvenIfExists(T x)
{
    std::vector<T> vValues(m_iValues);
    getValueAt(x, vValues);
    insert(x, vValues);
    // This is the new point, except at the first place, where the new one goes to the front and a
    // point behind it is answered.
    return findLastPointAt(x, 0);
}

template <class T> void EnvelopeTemplate<T>::insert(int iIndex, T x, const std::vector<T>& vValues)
{
    if (m_iPoints >= m_iCapacity)
        resize(m_iPoints + std::clamp(m_iPoints, 8, 1024));
    MakeRoom(iIndex);
    Xs()[iIndex] = x;
    std::copy_n(vValues.data(), m_iValues, getValuePtr(iIndex));
}

template <class T> void EnvelopeTemplate<T>::erase(int n)
{
    m_iCache = 0;
    // An index past the end is ignored here; the overload for ranges doesn't check.
    if (n < m_iPoints)
        erase(n, n + 1);
}

template <class T> void EnvelopeTemplate<T>::erase(int iFirst, int iLast)
{
    T* pXs = Xs();
    std::copy(pXs + iLast, pXs + m_iPoints, pXs + iFirst);
    std::copy(getValuePtr(iLast), getValuePtr(m_iPoints), getValuePtr(iFirst));
    m_iPoints -= iLast - iFirst;
    m_iCache = 0;
}

// Moves

template <class T> bool EnvelopeTemplate<T>::setX(int n, T x, T minGap)
{
    T* pXs = Xs();
    // The point stops at the gap instead of staying put: between neighbours at 1 and 2 with a gap
    // of 0.1, a wish for 0.5 ends at 1.1 and answers false. The left neighbour is asked first and
    // wins if both are too near.
    if (n >= 1 && pXs[n - 1] + minGap > x) {
        pXs[n] = pXs[n - 1] + minGap;
        return false;
    }
    if (n < m_iPoints - 1 && pXs[n + 1] - minGap < x) {
        pXs[n] = pXs[n + 1] - minGap;
        return false;
    }
    pXs[n] = x;
    m_iCache = 0;
    return true;
}

template <class T> void EnvelopeTemplate<T>::clampPointsX(T lo, T hi)
{
    T* pXs = Xs();
    // Points outside gather at the nearer limit, which keeps the order as long as lo isn't above
    // hi.
    for (int n = 0; n < m_iPoints; ++n)
        pXs[n] = pXs[n] < lo ? lo : pXs[n] > hi ? hi : pXs[n];
}

template <class T> void EnvelopeTemplate<T>::movePointsX(T from, T to, T delta, bool bAscending)
{
    // Moving 1, 2, 3 by 2 with the last point first gives 3, 4, 5; in ascending order 1 would stop
    // at 2, and 2 at 3. So a move to the left needs bAscending, and one to the right needs it
    // false.
    const int iFirst = FirstFrom(from), iLast = LastUpTo(to);
    if (iFirst < 0)
        return;
    // The points in front go first, otherwise they would stop the others
    if (bAscending)
        for (int n = iFirst; n <= iLast; ++n)
            setX(n, getX(n) + delta);
    else
        for (int n = iLast; n >= iFirst; --n)
            setX(n, getX(n) + delta);
}

template <class T> void EnvelopeTemplate<T>::stretchPointsX(T fromStart, T fromEnd, T toStart, T toEnd)
{
    // Prevents a division by 0 in the factor.
    if (fromStart == fromEnd)
        return;
    toEnd = std::max(toEnd, T(0.005));
    const T factor = (toEnd - toStart) / (fromEnd - fromStart);
    const int iFirst = FirstFrom(fromStart), iLast = LastUpTo(fromEnd);
    if (iFirst < 0 || iLast < iFirst || (toStart == fromStart && toEnd == fromEnd))
        return;

    // Both ends going left, or staying, means that the first point has to make way for the next;
    // otherwise the last one starts.
    const bool bAscending = toStart <= fromStart && toEnd <= fromEnd;
    for (int i = 0; i <= iLast - iFirst; ++i) {
        const int n = bAscending ? iFirst + i : iLast - i;
        // Stretching 0 to 4 onto 0 to 2 gives a factor of 0.5 and takes a point at 3 to 1.5.
        const T x = toStart + (getX(n) - fromStart) * factor;
        if (x <= 0 && n > 0) {
            if (getX(n) <= 0) // markers may begin with two points at 0
                continue;
            return; // no other point comes to 0
        }
        setX(n, std::max(x, T(0)));
    }
}

template <class T> void EnvelopeTemplate<T>::stretchPointsXAroundRange(T r0, T r1, T r2, T r3, T delta)
{
    // The side that the range moves towards shrinks first, then the range moves, then the other
    // side follows. With 0, 2, 4, 8 and a delta of 1, points at 1, 3, 4 and 6 end at 1.5, 4, 5 and
    // 6.5. Points already moved have left the next step's interval, so none moves twice.
    if (delta > 0)
        stretchPointsX(r2, r3, r2 + delta, r3);
    else if (delta < 0)
        stretchPointsX(r0, r1, r0, r1 + delta);
    if (delta != 0 && r1 != r2)
        movePointsX(r1, r2, delta, delta < 0);
    if (delta > 0)
        stretchPointsX(r0, r1, r0, r1 + delta);
    else if (delta < 0)
        stretchPointsX(r2, r3, r2 + delta, r3);
}

template <class T> void EnvelopeTemplate<T>::slidePointsX(T a, T b, T delta)
{
    // Found before anything moves, as the points behind b are told apart by their old places. At
    // -1 only the stretch remains to be done.
    const int iFirst = findAfter(b);
    // Going left, the points up to b must shrink together before those behind can follow; going
    // right, those behind leave first and the stretch comes last.
    if (b > a && delta <= 0)
        stretchPointsX(a, b, a, b + delta);
    if (iFirst >= 0 && delta > 0)
        for (int n = m_iPoints - 1; n >= iFirst; --n)
            setX(n, getX(n) + delta);
    else if (iFirst >= 0)
        for (int n = iFirst; n < m_iPoints; ++n)
            setX(n, getX(n) + delta);
    if (b > a && delta > 0)
        stretchPointsX(a, b, a, b + delta);
}

// Values

template <class T> void EnvelopeTemplate<T>::scale(T factor)
{
    // Values lie without gaps from point to point, so one loop reaches them all, including the
    // bends of a curve with two values a point.
    for (int i = 0; i < m_iPoints * m_iValues; ++i)
        Values()[i] *= factor;
}

template <class T> void EnvelopeTemplate<T>::scale(T factor, int k)
{
    for (int n = 0; n < m_iPoints; ++n)
        getValuePtr(n)[k] *= factor;
}

template <class T> void EnvelopeTemplate<T>::scale(T factor, int k, T lo, T hi)
{
    for (int n = 0; n < m_iPoints; ++n) {
        T& value = getValuePtr(n)[k];
        value *= factor;
        value = value < lo ? lo : value > hi ? hi : value;
    }
}

template <class T> void EnvelopeTemplate<T>::shift(T offset, int k)
{
    for (int n = 0; n < m_iPoints; ++n)
        getValuePtr(n)[k] += offset;
}

// The method bodies are visible only here and the header declares these two extern, so another
// element type needs its own line.
template class EnvelopeTemplate<float>;
template class EnvelopeTemplate<double>;
}
