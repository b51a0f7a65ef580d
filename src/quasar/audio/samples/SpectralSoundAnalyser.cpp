/*
 * Cuts a sound into overlapping frames and stores the level and phase of the bins as codes in a
 * ZoneSpectralData. analyse() runs CFrames over the sound, while COnsets picks the frames whose
 * unrounded phases are kept as well. Peaks are found in a second step from what was stored. There
 * each frame needs the peaks of the one before, so frames go in ascending order. Parting tones
 * from noise also needs the autocorrelation that analyse() keeps on request, and it overwrites the
 * levels, so a second run would scale them twice.
 */
#include "quasar/audio/samples/SpectralSoundAnalyser.h"
#include "dsp/Units.h"
#include "platform/Forever.h"
#include "quasar/ProgressBar.h"
#include "quasar/audio/samples/FFTWrapper.h"
#include "quasar/audio/signals/SampleAnalysis.h"
#include <algorithm>
#include <bit>
#include <cmath>

namespace QuasarAudioLib2 {

// The phase as a fraction of pi, within 1e-6
static float PhaseOf(std::complex<float> z)
{
    // The polynomial is the arc tangent over pi for ratios from 0 to 1, so the smaller part is
    // divided by the larger and the result unfolded. -1+1i gives 0.25, which its negative real
    // part turns into 0.75. The bound on the divisor gives an empty bin phase 0.
    const float x = std::abs(z.real()), y = std::abs(z.imag()), fLarge = std::max(x, y), fSmall = std::min(x, y);
    const float t = fSmall / std::max(fLarge, 1e-30f), t2 = t * t;
    float f =
        t *
        (0.31830265f +
         t2 * (-0.10587735f + t2 * (0.061606798f + t2 * (-0.037061733f + t2 * (0.016760072f + t2 * -0.0037309737f)))));
    f = y > x ? 0.5f - f : f;
    f = z.real() < 0.0f ? 1.0f - f : f;
    return z.imag() < 0.0f ? -f : f;
}

namespace {
// The spectra of both channels, one frame at a time
class CFrames
{
public:
    // iBins has to be a power of two, as the FFT is built from the exponent: 1024 bins make 2048
    // samples and 11.
    CFrames(int iBins, int iSamples, float const* pLeft, float const* pRight, bool bAutocorrelation)
        : m_iSize(2 * iBins), m_iSamples(iSamples), m_apSound{ pLeft, pRight },
          m_Fft(unsigned(std::countr_zero(unsigned(m_iSize)))), m_vWindow(size_t(m_iSize)),
          m_bAutocorrelation(bAutocorrelation)
    {
        for (int i = 0; i < m_iSize; ++i)
            m_vWindow[size_t(i)] = float(0.5 - 0.5 * std::cos(2.0 * M_PI * i / m_iSize));
        for (int c = 0; c < 2; ++c) {
            m_avIn[c].resize(size_t(m_iSize));
            m_avBins[c].resize(size_t(m_iSize));
            m_avAmps[c].resize(size_t(iBins) + 1);
            m_avPhases[c].resize(size_t(iBins) + 1);
            m_avLags[c].resize(bAutocorrelation ? size_t(m_iSize) : 0);
        }
    }

    void Transform(int iFrame)
    {
        // Frames may reach past the end. With 3000 samples and 1024 bins, frame 4 starts at 2048
        // and finds 952, and frame 6 finds none.
        const int iStart = iFrame * (m_iSize / 4), iThere = std::clamp(m_iSamples - iStart, 0, m_iSize);
        for (int c = 0; c < 2 && m_apSound[c]; ++c) {
            for (int i = 0; i < iThere; ++i)
                m_avIn[c][size_t(i)] = m_apSound[c][iStart + i] * m_vWindow[size_t(i)];
            std::fill(m_avIn[c].begin() + iThere, m_avIn[c].end(), 0.0f);
        }
        if (m_apSound[1])
            m_Fft.forward(m_avIn[0].data(), m_avIn[1].data(), m_avBins[0].data(), m_avBins[1].data());
        else
            m_Fft.forward(m_avIn[0].data(), m_avBins[0].data());
        for (int c = 0; c < 2 && m_apSound[c]; ++c) {
            std::complex<float>* p = m_avBins[c].data();
            float *pAmps = m_avAmps[c].data(), *pPhases = m_avPhases[c].data();
            for (int k = 0; k <= m_iSize / 2; ++k) {
                pAmps[k] = std::sqrt(p[k].real() * p[k].real() + p[k].imag() * p[k].imag());
                pPhases[k] = PhaseOf(p[k]);
            }
            // The inverse transform of the squared levels is the autocorrelation. It overwrites
            // the bins, so levels and phases have to be taken out first.
            if (m_bAutocorrelation) {
                for (int k = 0; k < m_iSize; ++k)
                    p[k] = std::norm(p[k]);
                m_Fft.reverse(p, m_avLags[c].data());
            }
        }
    }
    float const* Amps(int c) const { return m_avAmps[c].data(); }
    float const* Phases(int c) const { return m_avPhases[c].data(); }
    std::complex<float> const* Lags(int c) const { return m_avLags[c].data(); }

private:
    // The size has to stay declared before the FFT and the window, which are initialised from it.
    const int m_iSize, m_iSamples;
    float const* const m_apSound[2];
    FFTWrapper m_Fft;
    std::vector<float> m_vWindow, m_avIn[2], m_avAmps[2], m_avPhases[2];
    std::vector<std::complex<float>> m_avBins[2], m_avLags[2];
    const bool m_bAutocorrelation;
};

// The first frame is an onset, and each whose energy grows, and grows faster than before
class COnsets
{
public:
    // Energies of 1, 1 and 1.5 give ratios of 1 and 1.5, so the third frame is an onset. Steady
    // growth by 1.5 isn't, as the ratio stays the same. After the first frame or a silent one
    // there is no earlier ratio, and no onset until there is one.
    bool Next(float const* pAmps, int iBins)
    {
        double dSum = 0.0;
        for (int k = 0; k <= iBins; ++k)
            dSum += double(pAmps[k]);
        const double dEnergy = dSum * dSum;
        bool bOnset = m_bFirst;
        if (m_dEnergy > 0.0) {
            const double dRatio = dEnergy / m_dEnergy;
            bOnset |= m_dRatio > 0.0 && dRatio >= 1.2 && dRatio / m_dRatio >= 1.2;
            m_dRatio = dRatio;
        }
        m_bFirst = false;
        m_dEnergy = dEnergy;
        return bOnset;
    }

private:
    double m_dEnergy = 0.0, m_dRatio = 0.0;
    bool m_bFirst = true;
};
}

bool SpectralSoundAnalyser::analyse(int iBins, int iSamples, float const* pLeft, float const* pRight,
                                    ZoneSpectralData& data, bool& bSharp, QuasarJob const& job,
                                    bool bKeepAutocorrelation)
{
    // Four frames start in each transform length, and four more cover the rest: 5000 samples with
    // 1024 bins give 4 * 2 + 4 = 12.
    const int iChannels = pRight ? 2 : 1, iFrames = 4 * (iSamples / (2 * iBins)) + 4;
    // Runs at the start and again on cancelling, so that no half-filled data is left.
    const auto clear = [&] {
        data.clearData(iBins, iChannels, false);
        data.stereo = pRight != nullptr;
        data.analysisFileFlag = false;
    };
    clear();
    data.setNumFrames(iFrames, bKeepAutocorrelation);
    bSharp = false;
    float fPeak = 0.0f;
    for (float const* p : { pLeft, pRight }) {
        bSharp |= p && isSharpAttack(p, std::min(2 * iBins, iSamples), kAnalysisRate);
        for (int i = 0; p && i < iSamples; ++i)
            fPeak = std::max(fPeak, std::abs(p[i]));
    }
    // Up to a peak of 1.5, all tones fit as they are. Resampling may take recordings at full scale that far
    if (fPeak > 1.5f)
        data.ampScale *= fPeak;

    CFrames frames(iBins, iSamples, pLeft, pRight, bKeepAutocorrelation);
    COnsets onsets;
    std::vector<float> vPhases(size_t(iChannels * (iBins + 1)));
    bool bWasOnset = false;
    for (int f = 0; f < iFrames; ++f) {
        if (f % 512 == 0 && job.isCancelled()) {
            clear();
            return false;
        }
        frames.Transform(f);
        for (int c = 0; c < iChannels; ++c) {
            uint8_t* pRecord = data.record(f, c);
            float const *pAmps = frames.Amps(c), *pPhases = frames.Phases(c);
            for (int k = 0; k <= iBins; ++k) {
                data.setAmp(pRecord, k, pAmps[k]);
                pRecord[data.phaseOffset + k] = data.phaseCode(pPhases[k]);
            }
            std::copy_n(pPhases, iBins + 1, vPhases.data() + c * (iBins + 1));
            // These are lags 0 to iBins in samples, not bins. Tonality() reads them.
            if (bKeepAutocorrelation)
                for (int k = 0; k <= iBins; ++k)
                    data.frameBinValues[size_t(c)][size_t(f)][size_t(k)] = std::abs(frames.Lags(c)[k]);
        }
        const bool bOnset = onsets.Next(frames.Amps(0), iBins);
        // Frames overlap by three quarters, so of onsets in a row only the first counts. Its time
        // is the frame's start: frame 10 with 1024 bins is at 5120 / 44100 = 0.116 s.
        if (bOnset && !bWasOnset)
            data.onsetPhases.insert(float(f * (iBins / 2)) / kAnalysisRate, vPhases);
        bWasOnset = bOnset;
    }
    return true;
}

// How far a frequency lies from its bin, in bins. Frames are a quarter of the transform apart, so from one to the next
// the phase turns by half of pi for each bin
static float Deviation(int iBin, float fPhaseBefore, float fPhase)
{
    // A whole turn is 2, so taking off the nearest even number leaves -1 to 1, or -2 to 2 bins.
    // For bin 3 with phases 0.9 and then 0.5, f is -1.9, i goes from -1 to -2, and the remaining
    // 0.1 means 0.2 bins above.
    float f = fPhase - fPhaseBefore - 0.5f * float(iBin);
    int i = int(f);
    if (i & 1)
        i += i > 0 ? 1 : -1;
    return 2.0f * (f - float(i));
}

void SpectralSoundAnalyser::computeZoneSpectralPeakBinsForFrame(ZoneSpectralData& data, int iFrame, int iBins)
{
    static const TForever<std::vector<uint16_t>> s_vNone;
    const int iTo = std::min(std::max(iFrame, 1), data.numFrames - 1); // the first frame looks ahead
    for (int c = 0; c < data.numChannels; ++c) {
        uint8_t* pRecord = data.record(iFrame, c);
        uint8_t const* const pPhases = data.record(iTo, c) + data.phaseOffset;
        uint8_t const* const pPhasesBefore = data.record(std::max(iTo - 1, 0), c) + data.phaseOffset;
        std::vector<uint16_t> const& vBefore = iFrame > 0 ? data.peakBins[size_t(c)][size_t(iFrame) - 1] : *s_vNone;
        std::vector<uint16_t>& vPeaks = data.peakBins[size_t(c)][size_t(iFrame)];
        vPeaks.clear();
        // Deviations fill the end of the record, one byte for each peak, so the room there limits
        // the number of peaks.
        const auto uMost = size_t(data.frameBytes - data.freqDevOffset);
        auto before = vBefore.begin();
        for (int k = 0; k <= iBins && vPeaks.size() < uMost; ++k) {
            // Both neighbours need lower codes: 3, 5, 5, 2 has no peak.
            const uint32_t u = data.ampCode(pRecord, k);
            if ((k > 0 && data.ampCode(pRecord, k - 1) >= u) || (k < iBins && data.ampCode(pRecord, k + 1) >= u))
                continue;
            // A peak that only moved by one stays where it was, so that voices can follow it
            while (before != vBefore.end() && *before < k - 1)
                ++before;
            int iPeak = k;
            if (before != vBefore.end() && *before == k - 1)
                iPeak = k - 1;
            else if (k < iBins && std::find(before, vBefore.end(), k + 1) != vBefore.end()) {
                iPeak = k + 1;
                // Keeps the list ascending and free of duplicates: after a peak at 10 is stored as
                // 11, the search goes on at 13, which becomes 12 at the lowest.
                k += 2;
            }
            const float f = Deviation(iPeak, data.phase(pPhasesBefore[iPeak]), data.phase(pPhases[iPeak]));
            // Maps -2 to 2 bins onto a byte: 0 becomes 127 and 0.2 becomes 140. Until the peak is
            // added, the size is its index.
            pRecord[size_t(data.freqDevOffset) + vPeaks.size()] =
                uint8_t(std::clamp((f + 2.0f) * 0.25f * 255.0f, 0.0f, 255.0f));
            vPeaks.push_back(uint16_t(iPeak));
        }
        // Silence has equal codes and so no peak. Bin 0 keeps the list from being empty.
        if (vPeaks.empty())
            vPeaks.push_back(0);
    }
}

// How much of a frame is the same a cycle later: 0 to 1. Frames that are too short for two cycles can't tell
static float Tonality(float const* pLags, int iBins, float fCycle)
{
    const float fAll = *std::max_element(pLags, pLags + iBins + 1);
    if (fCycle >= float(iBins) || !(fAll > 0.0f))
        return 1.0f;
    float fMost = 0.0f;
    // Allows the pitch to be about 3 percent off: a cycle of 110 samples searches lags 106 to 114.
    // Lags end at half the frame, where fWindow is still 1/6, so it can't be zero.
    const int iLast = std::min(int(1.03f * fCycle + 1.0f), iBins);
    for (int i = int(0.97f * fCycle); i <= iLast; ++i) {
        const float fPart = float(i) / float(2 * iBins), fTurn = float(2.0 * M_PI) * fPart;
        const float fWindow = // fall of the autocorrelation by the frame's window alone
            (1.0f - fPart) * (2.0f + std::cos(fTurn)) / 3.0f + std::sin(fTurn) / float(2.0 * M_PI);
        fMost = std::max(fMost, pLags[i] / (fAll * fWindow));
    }
    return std::min(fMost, 1.0f);
}

void SpectralSoundAnalyser::computeZoneSpectralPeakBinsForAddSpecFrame(ZoneSpectralData& data, int iFrame, int iBins,
                                                                       bool bNoise, Envelope const& pitch,
                                                                       float fTranspose)
{
    // Has to come before the gains, so that peaks are those of the whole sound.
    computeZoneSpectralPeakBinsForFrame(data, iFrame, iBins);
    // Noise begins at the note's own frequency and is all there four octaves above
    const float fTime = float(iFrame * (iBins / 2) + iBins) / kAnalysisRate;
    const float fNote = (pitch.empty() ? 0.0f : pitch.getValueAt(fTime)) + fTranspose;
    const float fHz = HzOfNote(fNote), fSpacing = fHz / data.binHz;
    // Clamped as floats, since converting a value that int can't hold is undefined. iTo may lie
    // beyond the last bin, and the rise then isn't complete at the top.
    const int iFrom = int(std::clamp(fSpacing, 0.0f, float(iBins + 1))),
              iTo = int(std::clamp(HzOfNote(std::max(fNote + 48.0f, 0.0f)) / data.binHz, 0.0f, 1e9f));
    constexpr float kCovered = 2.0f; // bins on each side of a partial. Between them there is only noise
    for (int c = 0; c < data.numChannels; ++c) {
        uint8_t* pRecord = data.record(iFrame, c);
        const float fTonal =
            Tonality(data.frameBinValues[size_t(c)][size_t(iFrame)].data(), iBins, kAnalysisRate / fHz);
        const float fTones = std::cbrt(fTonal), fRest = 1.0f - fTonal * fTonal * fTonal;
        const float fGap = fSpacing - 2.0f * kCovered; // which makes up for the noise that partials cover
        // Puts the power lost at partials into the gaps. With partials 10 bins apart and fRest 0,
        // the gap of 6 gets sqrt(1 + 4 / 6) = 1.29, and 6 * 1.667 is the power of 10 bins again.
        // Tiny gaps would get huge gains and are left alone.
        const float fGaps = fGap > 0.5f ? std::sqrt(1.0f + 2.0f * kCovered * (1.0f - fRest * fRest) / fGap) : 1.0f;
        for (int k = 0; k <= iBins; ++k) {
            float fGain = fTones;
            if (bNoise) {
                const float fRise = k < iFrom ? 0.0f : k < iTo ? float(k - iFrom) / float(iTo - iFrom) : 1.0f;
                // With partials 10 bins apart, bin 21 is 1 away and covered, while bin 23 is 3
                // away and in a gap.
                const float fAway = std::abs(float(k) - std::round(float(k) / fSpacing) * fSpacing);
                fGain = (fAway < kCovered ? fRest : fGaps) * fRise * fRise;
            }
            data.setAmp(pRecord, k, data.amp(pRecord, k) * fGain);
        }
    }
}

void SpectralSoundAnalyser::computeZoneSpectralPeakBins(ZoneSpectralData& data, bool bNoise, Envelope const& pitch,
                                                        float fTranspose)
{
    if (data.legacyMode)
        return;
    data.clearPeakBins();
    for (int f = 0; f < data.numFrames; ++f)
        if (bNoise)
            computeZoneSpectralPeakBinsForAddSpecFrame(data, f, data.halfFftSize, true, pitch, fTranspose);
        else
            computeZoneSpectralPeakBinsForFrame(data, f, data.halfFftSize);
}
}
