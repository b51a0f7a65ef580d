#pragma once
#include "platform/FFT.h"

inline namespace vxdsp {

// Fourier transforms for one node: a set-up for 2^log2n points that serves all smaller sizes. Real spectra are packed
// and carry the scaling that platform/FFT.h states. A size of 0 means the set-up's own; a larger one leaves the data
// alone.
class CLibFFT
{
public:
    explicit CLibFFT(unsigned int uLog2n) { Setup(uLog2n); }
    virtual ~CLibFFT();
    CLibFFT(const CLibFFT&) = delete;
    CLibFFT& operator=(const CLibFFT&) = delete;

    void Setup(unsigned int uLog2n);

    void FwdFFT_R_IP(const DSPSplitComplex* pData, unsigned int uLog2n = 0) { RunReal(pData, pData, uLog2n, 1); }
    void InvFFT_R_IP(const DSPSplitComplex* pData, unsigned int uLog2n = 0) { RunReal(pData, pData, uLog2n, -1); }
    void FwdFFT_C_IP(const DSPSplitComplex* pData, unsigned int uLog2n = 0) { RunComplex(pData, pData, uLog2n, 1); }
    void InvFFT_C_IP(const DSPSplitComplex* pData, unsigned int uLog2n = 0) { RunComplex(pData, pData, uLog2n, -1); }
    // Without an output these work in place
    void FwdFFT_R_OP(const DSPSplitComplex* pIn, const DSPSplitComplex* pOut, unsigned int uLog2n = 0)
    {
        RunReal(pIn, pOut ? pOut : pIn, uLog2n, 1);
    }
    void InvFFT_R_OP(const DSPSplitComplex* pIn, const DSPSplitComplex* pOut, unsigned int uLog2n = 0)
    {
        RunReal(pIn, pOut ? pOut : pIn, uLog2n, -1);
    }
    void FwdFFT_C_OP(const DSPSplitComplex* pIn, const DSPSplitComplex* pOut, unsigned int uLog2n = 0)
    {
        RunComplex(pIn, pOut ? pOut : pIn, uLog2n, 1);
    }
    void InvFFT_C_OP(const DSPSplitComplex* pIn, const DSPSplitComplex* pOut, unsigned int uLog2n = 0)
    {
        RunComplex(pIn, pOut ? pOut : pIn, uLog2n, -1);
    }

    void ConjMulAdd(const DSPSplitComplex* pA, const DSPSplitComplex* pB, const DSPSplitComplex* pC,
                    const DSPSplitComplex* pD, unsigned int uCount);

private:
    void RunReal(const DSPSplitComplex* pIn, const DSPSplitComplex* pOut, unsigned int uLog2n, int iDir);
    void RunComplex(const DSPSplitComplex* pIn, const DSPSplitComplex* pOut, unsigned int uLog2n, int iDir);

    OpaqueFFTSetup* m_pSetup = nullptr;
    unsigned int m_uLog2n = 0;
};
}
