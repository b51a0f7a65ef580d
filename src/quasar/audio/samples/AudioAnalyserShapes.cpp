// Levels over the time, the loops that they suggest, and formants
#include "dsp/spectral/LSPFormants.h"
#include "quasar/audio/samples/AudioAnalyser.h"
#include <algorithm>
#include <cmath>

namespace QuasarAudioLib2 {

bool AudioAnalyser::setEnvShapeFromAudioFile(Envelope& envelope, AudioFile const& file, float fStep, bool bAdd,
                                             int iChannel, unsigned uStart, unsigned uEnd)
{
    // The level follows peaks and falls in a straight line. A point stores the value at the end of
    // its stretch of samples, not the highest one in it. Times count from the file's start, not
    // from uStart.
    const float fRate = file.getSampleRate();
    // From 0 to full scale in 12.5 ms, because it falls all the time, and back in 50 ms
    const float fRise = 1.0f / (fRate * 0.01f), fFall = 1.0f / (fRate * 0.05f);
    // With no frames p stays null, and dEnd is then below dStart, so the loop does not run.
    uEnd = std::min(uEnd, file.numFrames());
    short const* p = uEnd > 0 ? file.getSamples(iChannel) : nullptr;
    float f = 0.0f;
    bool bHeard = false;
    unsigned u = uStart;
    const double dStart = double(uStart) / double(fRate), dEnd = double(uEnd) / double(fRate) - double(fStep);
    double dTime = dStart;
    // Each time is computed from i rather than added up, so rounding errors cannot grow. Points
    // end one step early to leave room for the closing zero: for one second in steps of 0.25 they
    // lie at 0, 0.25 and 0.5, and the zero at 0.75.
    for (int i = 1; dTime < dEnd; dTime = dStart + double(fStep) * i++) {
        // A point stands in the middle of its samples, so the first one gets half a step. At 44100
        // Hz and steps of 0.01 s it covers 220 frames, and the next one goes on from there to
        // frame 661.
        for (const auto uTo = unsigned((dTime + 0.5 * double(fStep)) * double(fRate)); u < std::min(uTo, uEnd); ++u) {
            const float fLevel = std::min(file.getGain() * std::abs(float(p[u])) * (1.0f / 32768.0f), 1.0f);
            f -= fFall;
            if (fLevel > f)
                f += std::min(fLevel - f, fRise);
            f = std::max(f, 0.0f);
        }
        bHeard |= f > 0.0f;
        if (!bAdd)
            envelope.insert(float(dTime), f);
        else if (const int iNearest = envelope.findNearest(float(dTime)); iNearest >= 0)
            envelope.setValue(iNearest, envelope.getValue(iNearest, 0) + f, 0);
    }
    if (!bAdd)
        envelope.insert(envelope.empty() ? 0.0f : envelope.maxX() + fStep, 0.0f);
    return bHeard;
}

void AudioAnalyser::computeAmpEnvFromSpectralData(Envelope& envelope, ZoneSpectralData const& data, int iBins)
{
    // Legacy points hold three values for each bin and channel. 3075 values of one channel give
    // 1025 bins, so iAll is 1024, the index of the last one.
    const int iValues = data.legacyFrames.getNumValuesPerPoint();
    const int iAll = data.legacyMode ? iValues / data.getNumChannels() / 3 - 1 : data.halfFftSize;
    if (iBins < 1 || iAll < 1)
        return;
    for (int f = 0; f < data.getNumFrames(); ++f) {
        float fSum = 0.0f;
        for (int k = 0; k < std::min(iBins, iAll + 1); ++k)
            fSum += data.legacyMode ? data.legacyFrames.getValue(f, k) : data.amp(data.record(f, 0), k);
        // Frames are a quarter of the FFT length apart, 512 samples if iAll is 1024. The sum is
        // divided by iBins even if there are fewer bins, so those beyond the last one count as
        // silent.
        envelope.insert(float(f * (iAll / 2)) / kAnalysisRate, fSum / float(iBins));
    }
}

bool AudioAnalyser::findPeakAmpInEnvelope(Envelope const& amplitude, float fMax, int iLookAhead, float& fPeak,
                                          float& fTime, int& iIndex)
{
    // Takes the first local maximum that is not exceeded iLookAhead points later, which passes
    // over ripples on a rising attack. On a plateau its first point counts. Without a peak the
    // results stay untouched, and analyseLoopMarkers relies on that.
    for (int i = 1; i < amplitude.getNumPoints() - iLookAhead; ++i)
        if (const float f = amplitude.getValue(i, 0); f > 0.15f * fMax && f > amplitude.getValue(i - 1, 0) &&
                                                      f >= amplitude.getValue(i + 1, 0) &&
                                                      f >= amplitude.getValue(i + iLookAhead, 0)) {
            fPeak = f;
            fTime = amplitude.getX(i);
            iIndex = i;
            return true;
        }
    return false;
}

bool AudioAnalyser::analyseLoopMarkers(LoopMode& eMode, Envelope const& amplitude, float fMax, bool bFindSustain)
{
    // Both markers at zero mean that the file brought no loop.
    const bool bLoop = m_Markers.m_dLoopStart != 0.0 || m_Markers.m_dLoopEnd != 0.0;
    eMode = bLoop ? kLoopContinuous : kLoopNone;
    if (bLoop)
        return true;
    if (!bFindSustain) {
        m_Markers.m_dLoopStart = m_Markers.m_dRegionStart;
        m_Markers.m_dLoopEnd = m_Markers.m_dRegionEnd;
        return false;
    }
    // Held at the last place behind the attack that is as loud as a quarter of the loudest one. A slow attack's own
    // peak may be its first ripple
    float fPeak = 0.0f, fPeakTime = 100000.0f;
    int iPeak = 0;
    findPeakAmpInEnvelope(amplitude, fMax, 20, fPeak, fPeakTime, iPeak);
    // Searched from the end, so the first hit is the latest place. Without a peak iPeak is 0 and
    // nearly the whole envelope is searched. Start and end are set alike: a point to hold, not a
    // stretch to repeat.
    for (int i = amplitude.getNumPoints() - 2; i > iPeak; --i)
        if (amplitude.getValue(i, 0) > 0.25f * fMax) {
            m_Markers.m_dLoopStart = m_Markers.m_dLoopEnd = double(amplitude.getX(i));
            return true;
        }
    const double dLength = m_Markers.m_dRegionEnd - m_Markers.m_dRegionStart;
    // Nothing is loud enough, so the point goes halfway between the attack and the region's end.
    // In a region from 0 to 8 with a peak at 1 it is 4.5. Without a peak the huge fPeakTime loses
    // against a quarter of the region, which gives 5.
    const double dFrom = std::min(m_Markers.m_dRegionStart + 0.25 * dLength, double(fPeakTime));
    m_Markers.m_dLoopStart = m_Markers.m_dLoopEnd = dFrom + 0.5 * (m_Markers.m_dRegionEnd - dFrom);
    return false;
}

void AudioAnalyser::adjustLoopMarkers(Envelope const& amplitude)
{
    if (amplitude.empty())
        return;
    constexpr double kAround = 1024.0 / 44100.0, kStep = 64.0 / 44100.0;
    const auto change = [&](double dTime) {
        const auto at = [&](double d) { return amplitude.getValue(amplitude.findNearest(float(d)), 0); };
        // The difference is relative to the louder side: 0.5 before and 0.4 after make 0.2.
        const float fBefore = at(dTime - kAround), fAfter = at(dTime + kAround), fMost = std::max(fBefore, fAfter);
        return fMost > 0.0f ? std::abs(fBefore - fAfter) / fMost : 1.0f; // silence is no place to hold a sound
    };
    const double dEnd = m_Markers.m_dLoopEnd;
    float fBest = change(dEnd);
    // A change of up to 7 percent is steady enough and leaves the loop alone. Otherwise the end
    // moves back by at most 40 steps, about 58 ms, and the earlier of two equally steady places
    // wins.
    if (fBest > 0.07f)
        for (int i = 0; i <= 40 && dEnd - kStep * i >= 0.0; ++i)
            if (const float f = change(dEnd - kStep * i); f <= fBest) {
                fBest = f;
                m_Markers.m_dLoopEnd = dEnd - kStep * i;
            }
    // Keeps the start from lying behind the moved end. A held point, where both were equal, thus
    // moves as a whole.
    m_Markers.m_dLoopStart = std::min(m_Markers.m_dLoopStart, m_Markers.m_dLoopEnd);
}

bool AudioAnalyser::extractFormants(Envelope& formants)
{
    constexpr int kHop = 512;
    std::vector<float> v = side();
    // Pre-emphasis lifts the high frequencies. It runs backwards because each value needs its
    // predecessor unfiltered, and on a copy because other analyses use the same samples.
    for (size_t i = v.size(); i-- > 1;)
        v[i] -= 0.97f * v[i - 1];
    CLSPFormants pairs(m_Job.stopFlag(), v.data(), v.size(), m_fRate, kHop, 2048, 58);
    if (m_Job.isCancelled())
        return false;
    const int iFrames = int(pairs.GetNumFrames()), iPairs = int(pairs.GetLSPOrder());
    formants = Envelope(iPairs);
    formants.resize(iFrames);
    for (int i = 0; i < iFrames; ++i) {
        float const* p = pairs.GetLSPFormants(size_t(i));
        // The first frame is stamped at sample 1024, half of the 2048 passed above, and the others
        // follow 512 samples apart.
        formants.insert(i, float(kHop * (i + 2)) / m_fRate, std::vector<float>(p, p + iPairs));
    }
    return true;
}
}
