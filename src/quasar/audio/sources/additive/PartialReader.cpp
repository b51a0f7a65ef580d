/*
 * Evaluates straight-line curves for many partials at one time, searching for points as rarely as
 * possible. read checks the time against the line kept for each partial, lets seek replace those
 * it has left, then computes values in plain loops. reset must come before the first read, as the
 * members have no initial values.
 */
#include "quasar/audio/sources/additive/PartialReader.h"
#include "quasar/audio/samples/ZoneData.h"
#include <algorithm>

namespace QuasarAudioLib2 {

static constexpr float kAlways = 1e7f;

void PartialReader::read(const ZoneAdditiveData& data, float fTime, int iCount, float* pLevels, float* pDeviations,
                         float* pPans)
{
    if (m_uVersion != data.version) {
        m_uVersion = data.version;
        m_iReady = 0;
    }
    // If the count grows from 100 to 200, only partials 100 to 199 are set up here; the others
    // keep their lines.
    for (; m_iReady < iCount; ++m_iReady) {
        m_Starts[m_iReady] = m_Ends[m_iReady] = -kAlways; // an empty range, so that seek is called
        m_aHints[m_iReady] = 0;
    }
    int iOutside = 0;
    for (int i = 0; i < iCount; ++i)
        iOutside |= int(fTime < m_Starts[i]) | int(fTime >= m_Ends[i]);
    if (iOutside)
        for (int i = 0; i < iCount; ++i)
            if (!(fTime >= m_Starts[i] && fTime < m_Ends[i]))
                seek(data, i, fTime);
    float* const apOut[3] = { pLevels, pDeviations, pPans };
    for (int k = 0; k < 3; ++k)
        for (int i = 0; i < iCount; ++i)
            apOut[k][i] = m_aValues[k][i] + (fTime - m_Starts[i]) * m_aSlopes[k][i];
}

void PartialReader::seek(const ZoneAdditiveData& data, int i, float fTime)
{
    const Envelope& partial = data.partialEnvelopes[size_t(i)];
    const int iPoints = partial.getNumPoints();
    // A side without a point stays open, so the first value holds before the curve and the last
    // one after it.
    m_Starts[i] = -kAlways;
    m_Ends[i] = kAlways;
    if (i >= data.numPartials || iPoints == 0 || partial.getNumValuesPerPoint() < 3) {
        for (int k = 0; k < 3; ++k) {
            m_aValues[k][i] = k == 2 ? 0.5f : 0.0f;
            m_aSlopes[k][i] = 0.0f;
        }
        return;
    }
    const int iBefore = partial.findBefore(fTime, m_aHints[i]); // -1 up to the first
    const int iFrom = std::max(iBefore, 0);
    if (iBefore >= 0)
        m_Starts[i] = partial.getX(iBefore);
    if (iBefore + 1 < iPoints)
        m_Ends[i] = partial.getX(iBefore + 1);
    // Points closer than a microsecond get slope 0, which avoids dividing by almost nothing.
    // Otherwise 0.2 at 1 s and 0.6 at 3 s give 0.2 per second.
    const bool bBetween = iBefore >= 0 && iBefore + 1 < iPoints && m_Ends[i] - m_Starts[i] >= 1e-6f;
    const float* const pFrom = partial.getValuePtr(iFrom);
    for (int k = 0; k < 3; ++k) {
        m_aValues[k][i] = pFrom[k];
        m_aSlopes[k][i] = bBetween ? (partial.getValuePtr(iFrom + 1)[k] - pFrom[k]) / (m_Ends[i] - m_Starts[i]) : 0.0f;
    }
}
}
