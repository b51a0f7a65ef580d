#pragma once
#include <memory>
#include <vector>

inline namespace vxdsp {

class CFloatMatrix;

// The spectral envelope of a signal over time: line spectral frequencies by linear prediction, frame by frame. Across
// short attacks they are interpolated between the frames before and after. The constructor does all the work.
class CLSPFormants
{
public:
    // Another thread may set bCancel: then there are no frames
    CLSPFormants(bool& bCancel, float* pSignal, unsigned long uLength, float fFs, unsigned long uHop,
                 unsigned long uWindow, unsigned long uOrder);

    unsigned long GetNumFrames() const { return m_uFrames; }
    unsigned long GetLSPOrder() const { return m_uOrder; }
    double GetHopSizeSecs() const { return m_dHopSecs; }
    // In cycles per sample, rising
    float* GetLSPFormants(unsigned long uFrame) { return m_pLSPs ? &m_pLSPs[uFrame * m_uOrder] : nullptr; }
    float* GetLSPError(unsigned long uFrame) { return m_pErrors ? &m_pErrors[uFrame] : nullptr; }
    bool GetLPCFormants(unsigned long uFrame, float* pLPC); // order + 1 coefficients

    // The energy of each frame's prediction error, without making an object; pLSPs, if given, receives the line
    // spectral frequencies. Empty when cancelled.
    static std::vector<double> PredictionErrors(bool& bCancel, float* pSignal, unsigned long uLength,
                                                unsigned long uHop, unsigned long uWindow, unsigned long uOrder,
                                                float* pLSPs = nullptr);
    // Finds the coefficients 1, a1 ... of the prediction-error filter for a piece of the signal; answers the error's
    // energy
    static double LPCAuto(float* pSignal, int iStart, int iLength, int iCoeffs, CFloatMatrix& coeffs);
    static CFloatMatrix LPCToLSP(CFloatMatrix const& coeffs);
    // pScratch: 8 * order + 10 values, or null
    static bool LSPToLPC(float* pLSP, float* pLPC, unsigned long uOrder, double* pScratch);
    static void FillWithBlackman(double* pWindow, int iLength);
    static float Median(double const* pBegin, double const* pEnd);
    static void MakeSureLongEnough(double& dStart, double& dLength, double dMinimum);

private:
    static long NumFrames(unsigned long uLength, unsigned long uHop, unsigned long uWindow);
    bool SmoothTransients(bool& bCancel, std::vector<double> const& vErrors);

    std::unique_ptr<float[]> m_pLSPs, m_pErrors;
    unsigned long m_uFrames = 0, m_uOrder;
    double m_dHopSecs;
};
}
