/*
 * Mixes the input to mono, feeds it to a spectrum analyzer and takes the strongest graph point
 * close to a hinted frequency. Process works only while searching is on and publishes the peak's
 * index and the number of frames heard; NewPeak turns these two into a frequency once enough has
 * been heard.
 */
#include "analysis/services/PeakFinder.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

CPeakFinder::CPeakFinder(CProcData& procData, long lPoints, long lOrder)
    : CGen(procData), m_Analyzer(procData, 1, lPoints, lOrder), m_Mono(size_t(procData.m_lMaxFrames))
{
    // Equal steps in octaves: 4 points give 20, 200, 2000 and 20000 Hz. The max avoids 0 / 0 for a
    // single point.
    for (long k = 0; k < lPoints; ++k)
        m_vFrequencies.push_back(20.0f * float(std::pow(10.0, 3.0 * double(k) / double(std::max(lPoints - 1, 1L)))));
    m_Analyzer.SetFrequencyTable(m_vFrequencies.data());
    m_Analyzer.SetPeakDecay(0.0f);
    SetHintFreq(1000.0f);
}

void CPeakFinder::Reset()
{
    m_Analyzer.Reset();
    m_lPeak = -1;
    m_lHeard = 0;
}

void CPeakFinder::SetHintFreq(float fHz)
{
    const auto above = std::lower_bound(m_vFrequencies.begin(), m_vFrequencies.end(), fHz);
    long l = above - m_vFrequencies.begin();
    if (above == m_vFrequencies.end() || (l > 0 && above[-1] / fHz > fHz / above[0])) // the nearer one in octaves
        --l;
    m_lNearest = l;
}

void CPeakFinder::Process()
{
    if (!m_bSearching || !m_apInputs[0])
        return;
    const long lFrames = m_pProcData.m_lFrames;
    for (long i = 0; i < lFrames; ++i)
        m_Mono[i] = m_apInputs[1] ? 0.5f * (m_apInputs[0][i] + m_apInputs[1][i]) : m_apInputs[0][i];
    m_Analyzer.SetInput(0, m_Mono.data());
    m_Analyzer.Process();
    // Below 5000 points the search covers one neighbour on each side, with 10000 points three.
    const long lPoints = long(m_vFrequencies.size()), lReach = lPoints / 5000 + 1;
    const float* const pGraph = m_Analyzer.GetSpectrumGraph(lPoints, 0);
    if (pGraph) {
        const long lLow = std::max(m_lNearest - lReach, 0L), lHigh = std::min(m_lNearest + lReach, lPoints - 1);
        m_lPeak = lLow + long(Vec::MaxIndex(pGraph + lLow, (unsigned long)(lHigh - lLow + 1)));
    }
    m_lHeard += lFrames;
}

float CPeakFinder::NewPeak() const
{
    // Read once, as Process may change it between the test and the use.
    const long lPeak = m_lPeak;
    return m_lHeard > long(0.5 * double(m_pProcData.m_fFs)) && lPeak >= 0 ? m_vFrequencies[lPeak] : 0.0f;
}
}
