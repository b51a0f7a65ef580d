/*
 * Multiplies the magnitudes of a chain's filter bands over a list of frequencies and turns the
 * products into dB values or into a line for drawing. The calculations start from a sine and
 * cosine table of the frequencies, which FillResponseLUT makes once for use with many bands.
 * CBiquadChain's functions write input curve times magnitude, so bands combine by passing one
 * buffer through them in turn. CBiquadChainResponse keeps such a table for its logarithmic grid;
 * GetEQValues and GetXYPath share result buffers, so one overwrites the arrays of the other.
 */
#include "dsp/filters/BiquadChainResponse.h"
#include "dsp/Units.h"
#include "dsp/filters/BiquadChain.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static constexpr long kMaxOnes = CGen::kSharedBufFrames;

long CBiquadChain::FillResponseLUT(long lCount, float* pfFreqs, double* pdLUT)
{
    FillSineTable(double(m_pProcData.m_fFs), pfFreqs, lCount, pdLUT);
    return 4 * lCount;
}

// Answers 0 for success and 1 for a band that is not found or a null input with too many points,
// the reverse of GetGraphData. A null input stands for a curve of ones; pIn and pOut may be the
// same buffer.
long CBiquadChain::FrequencyResponse(int iChannel, int iBand, float* pIn, float* pOut, double* pdLUT, long lCount)
{
    const TBand* pBand = Find(iChannel, iBand);
    if (!pBand || (!pIn && lCount > kMaxOnes))
        return 1;
    if (!pIn)
        pIn = m_pOnesBuf;
    if (!pBand->m_bActive) {
        Vec::Copy(pIn, pOut, (unsigned long)std::max(lCount, 0L));
        return 0;
    }
    ApplyMagnitude(pBand->Designed(), pdLUT, pIn, pOut, lCount);
    return 0;
}

long CBiquadChain::FrequencyResponse(float* pIn, float* pOut, double* pdLUT, long lCount)
{
    if (!pIn && lCount > kMaxOnes)
        return 1;
    Vec::Copy(pIn ? pIn : m_pOnesBuf, pOut, (unsigned long)std::max(lCount, 0L));
    for (int b = 0; b < m_lNumBands; ++b)
        if (Active(0, b))
            FrequencyResponse(0, b, pOut, pOut, pdLUT, lCount);
    return 0;
}

long CBiquadChain::GetGraphData(float* pOut, long lCount, int iChannel, long lBand, long lScale)
{
    if (!pOut || lCount < 1 || !m_pSineTable)
        return 0;
    Vec::Fill(1.0f, pOut, (unsigned long)lCount);
    // A band number from m_lNumBands upwards means the whole chain. The input is pOut filled with
    // ones and not null, so the limit of kMaxOnes does not apply here.
    if ((lBand < m_lNumBands ? FrequencyResponse(iChannel, int(lBand), pOut, pOut, m_pSineTable, lCount)
                             : FrequencyResponse(pOut, pOut, m_pSineTable, lCount)) != 0)
        return 0;
    // With lScale 24, +24 dB becomes 0.5 and -24 dB becomes -0.5.
    const float fScale = 1.0f / float(2 * lScale);
    for (long i = 0; i < lCount; ++i)
        pOut[i] = fScale * FastLinToDB(pOut[i]);
    return 1;
}

CBiquadChainResponse::CBiquadChainResponse(CBiquadChain* pChain, long lPoints, float fFreqMin, float fFreqMax)
    : m_pChain(pChain), m_lNumPoints(lPoints), m_fFreqMin(fFreqMin), m_fDecades(std::log10(fFreqMax / fFreqMin)),
      m_vFreqs(size_t(lPoints)), m_vRelX(size_t(lPoints)), m_vMags(size_t(lPoints)),
      m_vPathX(size_t(lPoints + pChain->NumBands() + 2)), m_vPathY(m_vPathX.size()),
      m_vMarks(size_t(pChain->NumBands())), m_vLUT(size_t(4 * lPoints))
{
    for (long i = 0; i < lPoints; ++i) {
        m_vRelX[i] = float(i) / float(std::max(lPoints - 1, 1L));
        // From 20 to 20000 Hz there are 3 decades, so the point at 0.5 gets 20 * 10^1.5, about 632
        // Hz.
        m_vFreqs[i] = fFreqMin * std::pow(10.0f, m_fDecades * m_vRelX[i]);
    }
    pChain->FillResponseLUT(lPoints, m_vFreqs.data(), m_vLUT.data());
}

float CBiquadChainResponse::Freq2RelX(float fFreq) const { return std::log10(fFreq / m_fFreqMin) / m_fDecades; }

float CBiquadChainResponse::GetEQValueAtFreq(long lBand, float fFreq)
{
    double aLUT[4];
    float fMagnitude = 1.0f;
    m_pChain->FillResponseLUT(1, &fFreq, aLUT);
    const long lError = lBand == -1 ? m_pChain->FrequencyResponse(&fMagnitude, &fMagnitude, aLUT, 1)
                                    : m_pChain->FrequencyResponse(0, int(lBand), &fMagnitude, &fMagnitude, aLUT, 1);
    return lError ? 0.0f : FastLinToDB(fMagnitude);
}

long CBiquadChainResponse::GetEQValues(long& lCount, float** ppdB)
{
    lCount = 0;
    if (m_lNumPoints < 1 || m_pChain->FrequencyResponse(nullptr, m_vMags.data(), m_vLUT.data(), m_lNumPoints) != 0)
        return 0;
    for (size_t i = 0; i < m_vMags.size(); ++i)
        m_vPathY[i] = FastLinToDB(m_vMags[i]);
    lCount = m_lNumPoints;
    *ppdB = m_vPathY.data();
    return 1;
}

long CBiquadChainResponse::EQSingleBandResponse(long* plBands, int iCount, float* pOut, double* pdLUT, long lPoints)
{
    long lFailed = 0;
    // The first band starts from ones, the later ones multiply what pOut holds. With iCount 0
    // nothing is written.
    for (int i = 0; i < iCount; ++i)
        lFailed += m_pChain->FrequencyResponse(0, int(plBands[i]), i ? pOut : nullptr, pOut, pdLUT, lPoints);
    return lFailed;
}

// Leaves points out where the curve is nearly straight, puts the exact points of the bands' frequencies in, and begins
// and ends outside the graph, at half its height.
long CBiquadChainResponse::GetXYPath(long lBand, long& lCount, float** ppX, float** ppY)
{
    lCount = 0;
    const long n = m_lNumPoints;
    if (n < 1 ||
        (lBand == -1 ? m_pChain->FrequencyResponse(nullptr, m_vMags.data(), m_vLUT.data(), n)
                     : m_pChain->FrequencyResponse(0, int(lBand), nullptr, m_vMags.data(), m_vLUT.data(), n)) != 0)
        return 0;
    // The buffers have room for one point per grid frequency, one per band and the two ends.
    const auto Emit = [&](float x, float y) {
        m_vPathX[lCount] = x;
        m_vPathY[lCount++] = y;
    };
    const long lMarks = lBand == -1 ? m_pChain->NumBands() : 1;
    for (long b = 0; b < lMarks; ++b) // read once: each may give one point, also while knobs turn
        m_vMarks[b] = float(m_pChain->GetFrequency(-1, int(lBand == -1 ? b : lBand)));
    const auto Level = [&](long i) { return i < n ? FastLinToDB(m_vMags[i]) : -200.0f; };
    float fBefore = 0.0f, fHere = Level(0), fNext, fLast = fHere;
    long lLast = 0;
    Emit(-0.1f, 0.5f);
    for (long i = 0; i < n; ++i, fBefore = fHere, fHere = fNext) {
        fNext = Level(i + 1);
        bool bMarked = false;
        for (long b = 0; i > 0 && b < lMarks; ++b) {
            const float fFreq = m_vMarks[b];
            // Both comparisons are strict, so a frequency falls into one interval at most, and one
            // equal to a grid frequency needs no point of its own.
            if (fFreq > m_vFreqs[i - 1] && fFreq < m_vFreqs[i]) {
                Emit(Freq2RelX(fFreq), dB2RelY(GetEQValueAtFreq(lBand, fFreq)));
                bMarked = true;
            }
        }
        const bool bTurns = (fHere - fBefore) * (fNext - fHere) < 0.0f;
        // With 200 points at most 10 in a row are left out, so a flat line keeps the points 0, 11,
        // 22 and so on. Below 20 points n / 20 is 0 and none is left out.
        if (i > 0 && i < n - 1 && !bMarked && !bTurns && std::abs(fLast - fHere) <= 0.1f &&
            std::abs(fBefore - 2.0f * fHere + fNext) <= 0.02f && i - lLast <= n / 20)
            continue;
        Emit(m_vRelX[i], dB2RelY(fHere));
        fLast = fHere;
        lLast = i;
    }
    Emit(1.1f, 0.5f);
    *ppX = m_vPathX.data();
    *ppY = m_vPathY.data();
    return 1;
}
}
