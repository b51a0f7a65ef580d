#pragma once
#include <vector>

inline namespace vxdsp {

// A plain complex transform in single precision on interleaved values, without scaling. Its forward direction has the
// positive exponent. The pointer is one float before the first real part: the values are data[1] to data[2 n].
// For callers outside the library.
class CFFT
{
public:
    virtual ~CFFT() = default;
    void Setup(long lPoints); // a power of two
    void Calc(float* pData);
    void ICalc(float* pData);

private:
    void four(double dTheta2Pi);

    long m_lPoints = 0;
    float* m_pData = nullptr;
    std::vector<long> m_vSwap; // for odd positions: where to swap with, or 0
};

class CLibDCT
{
public:
    // Checks a prime factor of a transform length: counts the twos, accepts 3 and 5, and clears bOK for all others
    static void CheckDivisor(bool& bOK, long& lTwos, long lDivisor);
};
}
