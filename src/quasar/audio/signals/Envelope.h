#pragma once
#include "platform/Shared.h"
#include <memory>
#include <vector>

namespace QuasarAudioLib2 {

// A curve of breakpoints. Each point has a place on the x axis and a fixed number of values. Places never decrease;
// several points may share one, which makes a vertical step.
//
// Values are addressed by point and number. An index of -1 stands for no point; indices that are passed in aren't
// checked. Lookups remember where they found something and search from there, so a walk along the curve costs next to
// nothing, and two threads may look at one curve.
//
// Curves that are read by getCurveValueAt have two values a point: the level, and how the way to the next point bends.
// That is the share of the way that is covered half-way, 0.5 being a straight line.
template <class T> class EnvelopeTemplate
{
public:
    explicit EnvelopeTemplate(int iValues) : m_iValues(iValues) {}
    EnvelopeTemplate(const EnvelopeTemplate& other) { *this = other; }
    EnvelopeTemplate& operator=(const EnvelopeTemplate& other);

    // Storage
    void clear() { m_iCache = m_iPoints = 0; }    // keeps the memory
    void resize(int iCapacity, int iValues = -1); // -1: as many values as before; then it only shrinks to 0
    void setNumValuesPerPoint(int iValues) { resize(m_iCapacity, iValues); }
    void transfer(EnvelopeTemplate& dest); // leaves this one empty
    void tickleMemory() const;
    size_t allocatedMemory() const { return sizeof(T) * m_iCapacity * (1 + m_iValues); }
    void resetCache() { m_iCache = 0; }

    // Points
    bool empty() const { return m_iPoints == 0; }
    int getNumPoints() const { return m_iPoints; }
    int getNumValuesPerPoint() const { return m_iValues; }
    T getX(int n) const { return m_pBlock[n]; }
    T minX() const { return m_iPoints ? getX(0) : 0; }
    T maxX() const { return m_iPoints ? getX(m_iPoints - 1) : 0; }
    int valueIndex(int n, int k) const { return n * m_iValues + k; }
    T getValue(int i) const { return Values()[i]; } // by valueIndex
    T getValue(int n, int k) const { return Values()[valueIndex(n, k)]; }
    void getValue(int n, T* pOut) const;
    void getValue(int n, std::vector<T>& vOut) const { getValue(n, vOut.data()); }
    T* getValuePtr(int n) { return Values() + valueIndex(n, 0); }
    const T* getValuePtr(int n) const { return Values() + valueIndex(n, 0); }
    void copyValue(T* pOut, int n) const { getValue(n, pOut); }
    void copyValue(int iTo, int iFrom);
    void setValue(int n, const std::vector<T>& vValues);
    void setValue(int n, T value, int k);

    // 0 when there are no points
    T getMin(int k) const;
    T getMax(int k) const;
    T getMean(int k) const;
    T getMean(T x0, T x1, int k) const; // of the points from x0 to x1; between two of them, the value half-way

    // Searches
    int findBefore(T x, int& iHint) const { return FindAfter(x, iHint) - 1; } // the last point up to x; -1 at the first
    int findBefore(T x) const { return findBefore(x, CHint(m_iCache)); }
    int findAfter(T x) const;
    int findNearest(T x) const; // the later one when both are as near
    bool hasPointAt(T x, T tolerance) const;
    int getNumPointsAt(T x, T tolerance) const;
    int findFirstPointAt(T x, T tolerance) const;
    int findLastPointAt(T x, T tolerance) const;

    // Values at any place; the first or last point's outside, 0 when there are none.
    // The first two are for one value a point
    T getValueAt(T x) const;
    T getValueAt(T x, int& iHint, T& slope) const; // outside, the slope isn't written
    void getValueAt(T x, std::vector<T>& vOut) const;
    void getValueAt(T x, T* pOut) const { getValueAt(x, pOut, CHint(m_iCache), nullptr); }
    void getValueAt(T x, T* pOut, int& iHint, T* pSlopes) const;
    T getCurveValueAt(T x) const { return getCurveValueAt(x, CHint(m_iCache)); }
    T getCurveValueAt(T x, int& iHint) const;
    bool hasCurveAfter(int n) const { return getValue(n, 1) != T(0.5); }

    // A new point comes behind others at the same place, but at the place of the first point it comes before. All but
    // the last answer their index
    int insert(T x, const std::vector<T>* pValues, T firstValue);
    int insert(T x, const std::vector<T>& vValues) { return insert(x, &vValues, 0); }
    int insert(T x, T firstValue) { return insert(x, nullptr, firstValue); }
    int insert(T x); // on the line; answers a point that is at x already, if points have values
    int insertEvenIfExists(T x);
    void insert(int iIndex, T x, const std::vector<T>& vValues); // the caller keeps the order
    void erase(int n);
    void erase(int iFirst, int iLast); // without iLast

    // Moves. A point stops at its neighbours
    bool setX(int n, T x) { return setX(n, x, 0); } // false: a neighbour was in the way
    bool setX(int n, T x, T minGap);
    void clampPointsX(T lo, T hi);
    void movePointsX(T from, T to, T delta, bool bAscending);
    void stretchPointsX(T fromStart, T fromEnd, T toStart, T toEnd);
    // Moves the points from r1 to r2; those beside them, from r0 to r1 and from r2 to r3, give way
    void stretchPointsXAroundRange(T r0, T r1, T r2, T r3, T delta);
    void slidePointsX(T a, T b, T delta); // moves all points behind b; those from a to b give way

    // Values
    void scale(T factor);
    void scale(T factor, int k);
    void scale(T factor, int k, T lo, T hi);
    void shift(T offset, int k);

private:
    class CHint // each search works on its own copy of m_iCache
    {
    public:
        explicit CHint(TShared<int>& iShared) : m_iShared(iShared), m_i(iShared) {}
        ~CHint() { m_iShared = m_i; }
        operator int&() { return m_i; }

    private:
        TShared<int>& m_iShared;
        int m_i;
    };

    T* Xs() { return m_pBlock.get(); }
    const T* Xs() const { return m_pBlock.get(); }
    T* Values() { return m_pBlock.get() + m_iCapacity; }
    const T* Values() const { return m_pBlock.get() + m_iCapacity; }

    int FindAfter(T x, int& iHint) const;
    int FirstFrom(T x) const; // -1: none
    int LastUpTo(T x) const;
    void MakeRoom(int iIndex);

    std::unique_ptr<T[]> m_pBlock; // all places, then the values of each point
    int m_iCapacity = 0;           // points
    int m_iPoints = 0;
    int m_iValues = 0;                 // of each point
    mutable TShared<int> m_iCache = 0; // where the next search begins
};

extern template class EnvelopeTemplate<float>;
extern template class EnvelopeTemplate<double>;

// The engine's curves
class Envelope : public EnvelopeTemplate<float>
{
public:
    explicit Envelope(int iValues = 1) : EnvelopeTemplate(iValues) {}
};
}
