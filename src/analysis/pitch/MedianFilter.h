#pragma once
#include <vector>

inline namespace vxdsp {

// The last values of a signal, and statistics of them, which are 0 while there are no values
class CMedianFilter
{
public:
    explicit CMedianFilter(long lCapacity);
    void Reset();
    void SetLength(long lLength); // up to the capacity; a longer history is filled up with the mean
    long GetLength() const { return m_lLength; }
    float Push(float f); // answers how full it was before this value, 0 to 1; only a reset lowers that
    float GetFill() const { return m_fFill; }

    float GetAverage() const;
    float GetMedian();
    float GetVariance() const;
    float GetDeviation() const;
    float GetMaxMinusMin() const;
    float GetLastSlope() const; // how far the last value moved

private:
    long Valid() const { return m_lCount < m_lLength ? m_lCount : m_lLength; }

    std::vector<float> m_vValues, m_vSorted;
    float m_fFill = 0.0f;
    long m_lLength, m_lNext = 0, m_lCount = 0;
};
}
