#include "dsp/spectral/LSPFormants.h"
#include "dsp/spectral/FloatMatrix.h"
#include "platform/LinearAlgebra.h"
#include <algorithm>
#include <atomic>
#include <cmath>
#include <complex>

inline namespace vxdsp {

namespace {
bool IsSet(bool& bCancel) { return std::atomic_ref<bool>(bCancel).load(std::memory_order_relaxed); }

// A series of cosines c[0] + c[1] cos(angle) + ..., given the cosines of some angles
void Evaluate(std::vector<double> const& c, const double* pCosines, double* pOut, size_t uCount)
{
    constexpr size_t kTogether = 16;
    for (size_t i = 0; i < uCount; i += kTogether) {
        double x[kTogether] = {}, b1[kTogether] = {}, b2[kTogether] = {};
        const size_t n = std::min(kTogether, uCount - i);
        std::copy_n(pCosines + i, n, x);
        for (size_t k = c.size() - 1; k > 0; --k)
            for (size_t j = 0; j < kTogether; ++j) {
                const double b = 2.0 * x[j] * b1[j] - b2[j] + c[k];
                b2[j] = b1[j];
                b1[j] = b;
            }
        for (size_t j = 0; j < n; ++j)
            pOut[i + j] = x[j] * b1[j] - b2[j] + c[0];
    }
}

// The angles of all zeros of the series. Their complex cosines are the eigenvalues of a matrix.
std::vector<double> AnglesByMatrix(std::vector<double> const& c)
{
    const size_t n = c.size() - 1;
    CFloatMatrix m(n, n);
    for (size_t i = 0; i < n; ++i) {
        if (i)
            m(i, i - 1) = 0.5;
        if (i + 1 < n)
            m(i, i + 1) = i ? 0.5 : 1.0;
    }
    for (size_t k = 0; k < n; ++k)
        m(n - 1, k) -= (n > 1 ? 0.5 : 1.0) * c[k] / c[n];
    const CFloatMatrix cosines = CFloatMatrix::EigenDecomp(m);
    std::vector<double> angles(n);
    for (size_t i = 0; i < n; ++i) {
        const std::complex<double> x(cosines(i, 0), cosines(i, 1));
        angles[i] = std::abs(std::arg(x + std::sqrt(x * x - 1.0)));
    }
    std::sort(angles.begin(), angles.end());
    return angles;
}

// The angles, 0 to pi and rising, at which a polynomial of even degree with mirrored coefficients is zero. On the unit
// circle it is a series of cosines.
std::vector<double> AnglesOfZeros(std::vector<double> const& p)
{
    const size_t n = p.size() / 2;
    std::vector<double> c(n + 1);
    for (size_t k = 0; k <= n; ++k)
        c[k] = k ? 2.0 * p[n - k] : p[n];

    // Its sign on a grid shows the zeros. Those that lie too close together, or off the circle, need the matrix.
    const size_t uGrid = 16 * n + 1;
    std::vector<double> x(uGrid), y(uGrid), low, high;
    for (size_t i = 0; i < uGrid; ++i)
        x[i] = std::cos(M_PI * double(i) / double(uGrid - 1 + !n));
    Evaluate(c, x.data(), y.data(), uGrid);
    for (size_t i = 1; i < uGrid; ++i)
        if ((y[i - 1] < 0.0) != (y[i] < 0.0)) {
            low.push_back(y[i] < 0.0 ? x[i] : x[i - 1]); // where the series is negative
            high.push_back(y[i] < 0.0 ? x[i - 1] : x[i]);
        }
    if (low.size() != n)
        return AnglesByMatrix(c);
    x.resize(n);
    for (int iHalving = 0; iHalving < 50; ++iHalving) {
        for (size_t i = 0; i < n; ++i)
            x[i] = 0.5 * (low[i] + high[i]);
        Evaluate(c, x.data(), y.data(), n);
        for (size_t i = 0; i < n; ++i)
            (y[i] < 0.0 ? low[i] : high[i]) = x[i];
    }
    for (double& d : x)
        d = std::acos(d);
    return x;
}
}

// The last frame, which the signal may not fill, ends just before the signal does
std::vector<double> CLSPFormants::PredictionErrors(bool& bCancel, float* pSignal, unsigned long uLength,
                                                   unsigned long uHop, unsigned long uWindow, unsigned long uOrder,
                                                   float* pLSPs)
{
    const long N = long(uLength), H = std::max(long(uHop), 1L), W = long(uWindow);
    std::vector<double> vErrors;
    CFloatMatrix coeffs(uOrder + 1, 1);
    for (long k = 0, lFrames = NumFrames(uLength, uHop, uWindow); k < lFrames; ++k) {
        if (IsSet(bCancel))
            return {};
        const bool bWhole = k * H + W < N;
        const long lStart = bWhole ? k * H : std::max(N - 1 - W, 0L);
        vErrors.push_back(LPCAuto(pSignal, int(lStart), int(bWhole ? W : N - 1 - lStart), int(uOrder + 1), coeffs));
        if (!pLSPs)
            continue;
        const CFloatMatrix lsps = LPCToLSP(coeffs);
        std::copy(lsps.m_vData.begin(), lsps.m_vData.end(), pLSPs + size_t(k) * uOrder);
    }
    return vErrors;
}

long CLSPFormants::NumFrames(unsigned long uLength, unsigned long uHop, unsigned long uWindow)
{
    const long H = std::max(long(uHop), 1L);
    return uLength > 0 ? std::max((H + long(uLength) - long(uWindow)) / H, 1L) : 0;
}

CLSPFormants::CLSPFormants(bool& bCancel, float* pSignal, unsigned long uLength, float fFs, unsigned long uHop,
                           unsigned long uWindow, unsigned long uOrder)
    : m_uOrder(uOrder), m_dHopSecs(float(uHop) / fFs)
{
    m_pLSPs = std::make_unique<float[]>(size_t(NumFrames(uLength, uHop, uWindow)) * uOrder);
    const std::vector<double> vErrors =
        PredictionErrors(bCancel, pSignal, uLength, uHop, uWindow, uOrder, m_pLSPs.get());
    m_uFrames = vErrors.size();
    if (vErrors.empty() || !SmoothTransients(bCancel, vErrors)) {
        m_pLSPs.reset();
        m_uFrames = 0;
        return;
    }
    m_pErrors = std::make_unique<float[]>(vErrors.size());
    std::copy(vErrors.begin(), vErrors.end(), m_pErrors.get());
}

// In an attack the prediction error jumps far above what is usual around it. False when cancelled.
bool CLSPFormants::SmoothTransients(bool& bCancel, std::vector<double> const& vErrors)
{
    const long lFrames = long(vErrors.size()), M = long(m_uOrder);
    const double dPerFrame = 0.0116099771 / m_dHopSecs; // frames per 512 samples at 44.1 kHz
    const long w = long(std::min(std::round(3.0 * dPerFrame), double(lFrames))),
               e = long(std::min(2.0 * dPerFrame, double(lFrames)));
    if (IsSet(bCancel))
        return false;
    if (lFrames - w <= w)
        return true;

    std::vector<double> vRatios(size_t(lFrames), 0.0);
    const double* const pErrors = vErrors.data();
    double* const pRatios = vRatios.data();
    for (long i = w + 1; i < lFrames - w; ++i) {
        if (IsSet(bCancel))
            return false;
        const float fMedian = Median(pErrors + i - w, pErrors + i + w);
        if (fMedian > 0.0f && pErrors[i] / fMedian > 1.0)
            pRatios[i] = pErrors[i] / fMedian;
    }

    constexpr double kEdge = 1.25;
    long lStart = 1;
    for (long i = w; i + 1 < lFrames - w; ++i) {
        if (pRatios[i] < kEdge && pRatios[i + 1] >= kEdge)
            lStart = i;
        if (!(pRatios[i] >= kEdge && pRatios[i + 1] < kEdge))
            continue;
        const long lEnd = i + 1, lMiddle = std::lround((double(lStart + lEnd) + 0.01) * 0.5);
        const double dBefore =
            e ? *std::min_element(pErrors + std::max(lStart - e, 0L), pErrors + lStart) : pErrors[lStart];
        const double dGrowth = pErrors[lMiddle] / dBefore; // infinite for an attack out of silence
        if (!(dGrowth > 12.0 || *std::max_element(pRatios + lStart, pRatios + lEnd + 1) > 9.0))
            continue;
        const double dEarlier = 0.1 * dGrowth - 1.0;
        const long lFrom = std::max(lStart - (dEarlier > 0.0 ? long(std::min(dEarlier, double(e))) : 0), 0L);

        // If the envelopes on both sides differ much, the frames keep most of their own
        const float* const pFrom = &m_pLSPs[lFrom * M];
        const float* const pTo = &m_pLSPs[lEnd * M];
        double dDistance = 0.0;
        for (long m = 0; m < M; ++m)
            dDistance += double(pFrom[m] - pTo[m]) * double(pFrom[m] - pTo[m]);
        const double dStraight = 1.0 - 0.75 * std::clamp((dDistance / double(M) - 8e-6) / 8e-6, 0.0, 1.0);
        for (long f = lFrom + 1; f < lEnd; ++f) {
            const double t = double(f - lFrom) / double(lEnd - lFrom);
            float* const pRow = &m_pLSPs[f * M];
            for (long m = 0; m < M; ++m)
                pRow[m] = float(dStraight * ((1.0 - t) * pFrom[m] + t * pTo[m]) + (1.0 - dStraight) * pRow[m]);
        }
    }
    return true;
}

bool CLSPFormants::GetLPCFormants(unsigned long uFrame, float* pLPC)
{
    return m_pLSPs && uFrame < m_uFrames && LSPToLPC(GetLSPFormants(uFrame), pLPC, m_uOrder, nullptr);
}

// The window of the last length that was asked for: nearly all frames have the same length
static std::vector<double> const& BlackmanWindow(int iLength)
{
    thread_local std::vector<double> s_vWindow;
    if (int(s_vWindow.size()) != iLength) {
        s_vWindow.resize(size_t(iLength));
        CLSPFormants::FillWithBlackman(s_vWindow.data(), iLength);
    }
    return s_vWindow;
}

double CLSPFormants::LPCAuto(float* pSignal, int iStart, int iLength, int iCoeffs, CFloatMatrix& coeffs)
{
    const size_t L = size_t(std::max(iLength, 0)), p = size_t(iCoeffs);
    std::vector<double> u = BlackmanWindow(int(L));
    for (size_t i = 0; i < L; ++i)
        u[i] *= pSignal[size_t(iStart) + i];
    CFloatMatrix r(p, 1);
    for (size_t j = 0; j < std::min(p, L); ++j)
        r(j) = Vec::Dot(u.data(), u.data() + j, L - j);
    if (!r.IsFinite()) // NaN or infinite: as if the frame were silent
        r.Clear();

    coeffs.SetSize(p, 1, true);
    // A signal that fewer coefficients predict gets fewer. The smallest eigenvalue of the correlation matrix is at
    // least the error's power over the squared sum of the coefficients: usually that is enough to tell.
    std::vector<double> vUnused(p);
    double dSum = 0.0;
    const bool bSolved =
        Vec::WienerLevinson(r.m_vData.data(), r.m_vData.data(), vUnused.data(), coeffs.m_vData.data(), p);
    for (double d : coeffs.m_vData)
        dSum += std::abs(d);
    if (p > 1 && !(bSolved &&
                   Vec::Dot(r.m_vData.data(), coeffs.m_vData.data(), p) > 1e-15 * double(p * p) * r(0) * dSum * dSum)) {
        coeffs.Clear();
        coeffs(0) = 1.0;
        const CFloatMatrix T = CFloatMatrix::Toeplitz(r.GetSubMat(0, 0, p - 2, 0));
        if (const unsigned long k = CFloatMatrix::Rank(T)) {
            const CFloatMatrix c = -r.GetSubMat(1, 0, k, 0).T() * CFloatMatrix::Inv(T.GetSubMat(0, 0, k - 1, k - 1));
            std::copy(c.m_vData.begin(), c.m_vData.end(), coeffs.m_vData.begin() + 1);
        }
    }
    return Vec::Dot(r.m_vData.data(), coeffs.m_vData.data(), p);
}

// The filter plus and minus its own mirror image: two polynomials whose zeros lie on the unit circle and alternate
CFloatMatrix CLSPFormants::LPCToLSP(CFloatMatrix const& coeffs)
{
    const size_t M = coeffs.m_vData.size() - 1;
    std::vector<double> P(M + 2), Q(M + 2);
    for (size_t i = 0; i < M + 2; ++i) {
        const double a = i <= M ? coeffs(i) : 0.0, b = i ? coeffs(M + 1 - i) : 0.0;
        P[i] = a + b;
        Q[i] = a - b;
    }
    // Divides by the known zeros, at Nyquist and at 0
    const auto divide = [](std::vector<double>& v, size_t uLag, double dSign) {
        for (size_t i = uLag; i < v.size(); ++i)
            v[i] += dSign * v[i - uLag];
        v.resize(v.size() - uLag);
    };
    if (M & 1)
        divide(Q, 2, 1.0);
    else {
        divide(P, 1, -1.0);
        divide(Q, 1, 1.0);
    }
    const std::vector<double> angles[2] = { AnglesOfZeros(P), AnglesOfZeros(Q) };
    CFloatMatrix out(M, 1);
    for (size_t i = 0; i < M; ++i)
        out(i) = angles[i & 1][i / 2] * 0.15915494309189535;
    return out;
}

bool CLSPFormants::LSPToLPC(float* pLSP, float* pLPC, unsigned long uOrder, double* pScratch)
{
    std::vector<double> vScratch(pScratch ? 0 : uOrder + 2);
    double* const p = pScratch ? pScratch : vScratch.data();
    std::fill_n(pLPC, uOrder + 1, 0.0f);
    for (unsigned long uSet = 0; uSet < 2; ++uSet) {
        // The fixed zeros first, then a pair for every other frequency
        std::fill_n(p, uOrder + 2, 0.0);
        p[0] = 1.0;
        unsigned long uDegree = 0;
        const auto times = [&](double b, double c) { // by 1 + b / z + c / z^2
            uDegree += c != 0.0 ? 2 : 1;
            for (unsigned long i = uDegree; i > 0; --i)
                p[i] += b * p[i - 1] + (i > 1 ? c * p[i - 2] : 0.0);
        };
        if (!(uOrder & 1))
            times(uSet ? -1.0 : 1.0, 0.0);
        else if (uSet)
            times(0.0, -1.0);
        // In an order that keeps neighbours apart: one after the other they would make huge coefficients and lose
        // precision
        for (unsigned long uFirst : { 0, 8, 4, 12, 2, 10, 6, 14 })
            for (unsigned long k = uSet + uFirst; k < uOrder; k += 16)
                times(-2.0 * std::cos(2.0 * M_PI * pLSP[k]), 1.0);
        for (unsigned long i = 0; i <= uOrder; ++i)
            pLPC[i] += float(0.5 * p[i]);
    }
    return true;
}

void CLSPFormants::FillWithBlackman(double* pWindow, int iLength)
{
    const double dStep = 2.0 * M_PI / double(iLength + 1); // so the peak stays below 1
    for (int i = 0; i < (iLength + 1) / 2; ++i)
        pWindow[iLength - 1 - i] = pWindow[i] = 0.42 - 0.5 * std::cos(dStep * i) + 0.08 * std::cos(2.0 * dStep * i);
}

float CLSPFormants::Median(double const* pBegin, double const* pEnd)
{
    return float(CFloatMatrix::Median(CFloatMatrix(std::vector<double>(pBegin, pEnd))));
}

void CLSPFormants::MakeSureLongEnough(double& dStart, double& dLength, double dMinimum)
{
    if (dLength >= dMinimum)
        return;
    dStart = std::max(dStart - (dMinimum - dLength) * 0.5, 0.0);
    dLength = dMinimum;
}
}
