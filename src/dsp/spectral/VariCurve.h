#pragma once
#include <vector>

inline namespace vxdsp {

// Bends a straight line from 0 to 1 up or down and keeps its ends. For callers outside the library.
class VariCurve
{
public:
    void SetCurve(double dCurve); // -1 sags, 0 is straight, 1 bulges
    double Process(double x) const { return Process(x, 1.0); }
    double Process(double x, double dMax) const; // the same for 0 to dMax
    void Process(std::vector<float>& vIn, std::vector<float>& vOut) const;

private:
    double m_dCurve = 0.0;
};
}
