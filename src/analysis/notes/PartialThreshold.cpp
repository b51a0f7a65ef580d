/*
 * Keeps a curve with one threshold in dB for each bin. Setters only store a value and flag the
 * curve as outdated; Compute, called with each spectrum's power, rebuilds it when flagged. While
 * polling, Compute first sorts spectra into silent, tonal and noisy, and the outcome goes through
 * the same setters.
 */
#include "analysis/notes/PartialThreshold.h"
#include "dsp/Units.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

// The threshold is this share of the noise's level in dB: above the noise, because levels are below 0 dB
static constexpr float kNoiseShare = 0.85f;

CPartialTrackerThreshold::CPartialTrackerThreshold(CTimeToFreq const& timeToFreq)
    : m_Setup(timeToFreq.Setup()), m_lFrameLength(timeToFreq.FrameLength()),
      m_pEstimator(std::make_unique<CNoiseFloorEstimatorNRSF>()), m_Curve(size_t(timeToFreq.GetNumBins())),
      m_Floor(size_t(timeToFreq.GetNumBins()))
{}

template <class T> void CPartialTrackerThreshold::Change(T& value, T newValue)
{
    // The flag is only ever raised here, so setting an equal value neither costs a rebuild nor
    // cancels one that is due.
    m_bRecompute |= value != newValue;
    value = newValue;
}

void CPartialTrackerThreshold::SetGlobalThreshold(float fDB) { Change(m_fGlobal, fDB); }
void CPartialTrackerThreshold::SetUseAbsoluteThresh(bool bOn) { Change(m_bAbsolute, bOn); }
void CPartialTrackerThreshold::SetUseNoiseFloor(bool bOn) { Change(m_bNoiseFloor, bOn); }
void CPartialTrackerThreshold::SetUseFreqDepThreshold(bool bOn, float fLastBinDB)
{
    Change(m_bFreqDependent, bOn);
    Change(m_fLastBin, fLastBinDB);
}

void CPartialTrackerThreshold::StartPollThresholdAlgo(float fSamples)
{
    m_Poll = {};
    // The last bit makes the count odd and at least 1. Overlap 4, 48000 samples and a frame of
    // 4096 give 46, which becomes 47.
    m_Poll.m_lLength = long(float(m_Setup.m_lOverlap) * fSamples) / m_lFrameLength | 1;
    m_bPolling = true;
}

void CPartialTrackerThreshold::Compute(float const* pPower, long lBins)
{
    // Polling comes first, so that a decision made in this spectrum already shapes its curve.
    if (m_bPolling)
        Poll(pPower, lBins);
    if (m_bRecompute)
        Prepare(pPower, lBins);
}

void CPartialTrackerThreshold::Poll(float const* pPower, long lBins)
{
    static constexpr float kSilence = -96.0f, kTonal = 25.0f; // dB; between peak and noise
    m_pEstimator->EstimateNoiseFloor(m_Floor.data(), pPower, int(lBins));
    const float fPeak = FastPowerToDb(Vec::MaxValue(pPower, Vec::TLen(lBins)));
    const float fFloor = FastPowerToDb(Vec::MaxValue(m_Floor.data(), Vec::TLen(lBins)));
    m_Poll.m_fHighestFloor = std::max(m_Poll.m_fHighestFloor, fFloor);
    // A peak at -20 dB over a floor of -50 counts as tonal, one over -40 as noisy.
    if (fPeak < kSilence && fFloor < kSilence)
        ++m_Poll.m_lSilent;
    else if (fPeak - fFloor > kTonal)
        ++m_Poll.m_lTonal;
    else
        ++m_Poll.m_lNoisy;
    if (++m_Poll.m_lDone >= m_Poll.m_lLength)
        Decide();
}

void CPartialTrackerThreshold::Decide()
{
    m_bPolling = false;
    // If silence is at least as frequent as either other kind, the settings stay as they were.
    if (m_Poll.m_lSilent >= std::max(m_Poll.m_lTonal, m_Poll.m_lNoisy))
        return;
    const bool bTonal = m_Poll.m_lTonal >= m_Poll.m_lNoisy;
    SetUseNoiseFloor(!bTonal);
    if (bTonal) {
        SetUseAbsoluteThresh(true);
        // A highest floor of -60 dB gives -51; one of -100 would give -85 and is raised to -80.
        SetGlobalThreshold(std::max(kNoiseShare * m_Poll.m_fHighestFloor, -80.0f));
    }
}

void CPartialTrackerThreshold::Prepare(float const* pPower, long lBins)
{
    if (m_bNoiseFloor) {
        m_pEstimator->EstimateNoiseFloor(m_Curve.data(), pPower, int(lBins));
        for (long i = 0; i < lBins; ++i)
            m_Curve[i] = kNoiseShare * FastPowerToDb(m_Curve[i]);
        // Returns with m_bRecompute still set, so the curve follows the noise in every spectrum.
        // The global and frequency-dependent settings have no effect in this mode.
        return;
    }
    m_bRecompute = !m_bAbsolute; // relative thresholds move with the sound
    FillCurve(m_bAbsolute ? 0.0f : FastPowerToDb(Vec::MaxValue(pPower, Vec::TLen(lBins))));
}

// Constant up to 60 Hz, then along the logarithm of the frequency to the last bin's threshold
void CPartialTrackerThreshold::FillCurve(float fAbove)
{
    static constexpr float kLevelBelow = 60.0f;
    Vec::Fill(m_fGlobal + fAbove, m_Curve.data(), Vec::TLen(m_Curve.size()));
    if (!m_bFreqDependent)
        return;
    const float fFirst = std::max(m_Setup.m_fFreqMin, kLevelBelow);
    // From -70 dB at 60 Hz to -90 at 6000 Hz, 600 Hz is halfway on the logarithmic scale and gets
    // -80.
    const float fSlope = (m_fLastBin - m_fGlobal) / std::log(m_Setup.m_fFreqMax / fFirst);
    for (size_t i = 0; i < m_Curve.size(); ++i) {
        const float fHz = m_Setup.m_fFreqMin + float(i) * m_Setup.m_fFreqRes;
        // Skipping the low bins also keeps a bin at 0 Hz away from the logarithm.
        if (fHz >= kLevelBelow)
            m_Curve[i] += fSlope * std::log(fHz / fFirst);
    }
}

float CPartialTrackerThreshold::AtFrequency(float fHz) const
{
    // The curve is flat in this case, so the first bin speaks for all.
    if (!m_bFreqDependent && !m_bNoiseFloor)
        return m_Curve[0];
    const long lBin = long((fHz - m_Setup.m_fFreqMin) / m_Setup.m_fFreqRes);
    // Frequencies outside the analysed range get the value of the nearest end.
    return m_Curve[std::clamp(lBin, 0L, long(m_Curve.size()) - 1)];
}
}
