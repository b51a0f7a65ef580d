#include "quasar/audio/sources/spectral/SpectralKernels.h"
#include "dsp/oscillators/SineTables.h"
#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>

namespace QuasarAudioLib2 {

static constexpr unsigned kSteps = 128; // in a turn; old sounds were made with as many
static constexpr int kStepShift = 25;
static const SineCosineLutTemplate<kSteps> s_Lut;

// The phase of an analysed byte; 255 is a whole turn
static uint32_t PhaseOf(uint8_t u) { return uint32_t(u) * 0x01010101u + 0x80000000u; }
static uint32_t Turns(double d) { return uint32_t(int64_t(d * 0x1p32)); }

static void ReadAmps(ZoneSpectralData const& data, uint8_t const* pRecord, float fGain, float* pAmps)
{
    const float fScale = fGain * data.ampScale * 0x1p-31f;
    for (int k = 0; k <= kSpectralBins; ++k) {
        uint32_t u;
        std::memcpy(&u, pRecord + 4 * k, sizeof u);
        pAmps[k] = fScale * float(int32_t(u >> 1));
    }
}

// Splits the bins between two peaks halfway between their real frequencies. Chords and low notes have tones three bins
// apart, and the bins beside each are half as loud: one that moved with the wrong peak would be a false tone
void AnalysedFrame::FindEnds()
{
    for (int i = 0; i + 1 < m_iPeaks; ++i) {
        const int iHalfway = int(std::ceil(0.5f * (m_aPeakPlaces[i] + m_aPeakPlaces[i + 1])));
        m_aEnds[i] = std::min(std::max(iHalfway, m_pPeaks[i] + 1), int(m_pPeaks[i + 1]));
    }
    if (m_iPeaks > 0)
        m_aEnds[m_iPeaks - 1] = kSpectralBins + 1;
}

void AnalysedFrame::ReadTones(ZoneSpectralData const& data, int iFrame, int iChannel, float fBetween, float fGain)
{
    uint8_t const* const pRecord = data.record(iFrame, iChannel);
    uint8_t const* const pPhases = pRecord + data.phaseOffset;
    ReadAmps(data, pRecord, fBetween > 0.0f ? (1.0f - fBetween) * fGain : fGain, m_aAmps);
    for (int k = 0; k <= kSpectralBins; ++k)
        m_aPhases[k] = PhaseOf(pPhases[k]);

    auto const& vFrames = data.peakBins[size_t(iChannel)];
    m_iPeaks = 0;
    if (size_t(iFrame) < vFrames.size()) {
        m_pPeaks = vFrames[size_t(iFrame)].data();
        m_iPeaks = std::min(int(vFrames[size_t(iFrame)].size()), data.frameBytes - data.freqDevOffset);
    }
    for (int i = 0; i < m_iPeaks; ++i) { // the analysis rounds down: without the half, all would be flat
        const float fCode = float(pRecord[data.freqDevOffset + i]) + 0.5f;
        m_aPeakPlaces[i] = float(m_pPeaks[i]) + fCode * (4.0f / 255.0f) - 2.0f;
    }
    if (fBetween <= 0.0f)
        return FindEnds();

    // Between two frames, levels are interpolated, and phases go on from one frame to the next. How fast they go on
    // also tells the frequency.
    uint8_t const* const pNext = data.record(iFrame + 1, iChannel);
    float aNext[Spectrum::kSize];
    ReadAmps(data, pNext, fBetween * fGain, aNext);
    for (int k = 0; k <= kSpectralBins; ++k)
        m_aAmps[k] += aNext[k];
    uint8_t const* const pNextPhases = pNext + data.phaseOffset;
    for (int i = 0; i < m_iPeaks; ++i) {
        const int u = m_pPeaks[i];
        const uint32_t uWay = PhaseOf(pNextPhases[u]) - m_aPhases[u] - (uint32_t(u) << 30); // a quarter turn a bin
        const float fPlace = float(u) + 4.0f * float(int32_t(uWay)) * 0x1p-32f;
        m_aPeakPlaces[i] += fBetween * (fPlace - m_aPeakPlaces[i]);
    }
    FindEnds();
    // Around a peak all phases go on by the same amount, but for a little
    const auto iBetween = int32_t(fBetween * 256.0f);
    for (int i = 0, iFrom = 0; i < m_iPeaks; ++i) {
        const int u = m_pPeaks[i], iTo = m_aEnds[i];
        const uint32_t uWay = PhaseOf(pNextPhases[u]) - PhaseOf(pPhases[u]), uPart = (uWay >> 8) * uint32_t(iBetween);
        for (int k = iFrom; k < iTo; ++k) {
            const auto iOff = int32_t(PhaseOf(pNextPhases[k]) - PhaseOf(pPhases[k]) - uWay);
            m_aPhases[k] += uPart + uint32_t((iOff >> 8) * iBetween);
        }
        iFrom = iTo;
    }
}

// Four bins of the recording make one, with their mean power: tones are narrower than that
void AnalysedFrame::ReadNoise(ZoneSpectralData const& data, int iFrame, int iChannel, float fBetween, float fGain,
                              int iBins)
{
    uint8_t const* const pRecord = data.record(iFrame, iChannel);
    uint8_t const* const pNext = fBetween > 0.0f ? data.record(iFrame + 1, iChannel) : pRecord;
    m_aAmps[0] = fGain * data.amp(pRecord, 0);
    for (int j = 1; j <= iBins; ++j) {
        float fPower = 0.0f;
        for (int k = 4 * j - 3; k <= 4 * j; ++k) {
            if (data.hasMask && data.isMasked(iFrame, iChannel, k))
                continue;
            const float f = data.amp(pRecord, k), fHere = f + fBetween * (data.amp(pNext, k) - f);
            fPower += fHere * fHere;
        }
        m_aAmps[j] = fGain * 0.5f * std::sqrt(fPower);
    }
}

void AnalysedFrame::Mask(ZoneSpectralData const& data, int iFrame, int iChannel, int iHighest)
{
    for (int k = 1; k <= iHighest; ++k)
        if (data.isMasked(iFrame, iChannel, k))
            m_aAmps[k] = 0.0f;
}

void AddTones(AnalysedFrame const& frame, float fRatio, int iHighest, TonePhases& phases, Spectrum& out)
{
    constexpr int kBins = kSpectralBins;
    float const* const pLut = s_Lut.getLut();
    if (phases.m_bFirst) { // bins that no peak reaches may have one later
        std::copy_n(frame.m_aPhases, kBins + 1, phases.m_aPhases);
        std::fill_n(phases.m_aMoves, kBins + 1, std::numeric_limits<int16_t>::min()); // none yet
    }
    for (int i = 0; i < frame.m_iPeaks; ++i) {
        // How many whole bins a peak moves up, by its real frequency. Counted from its bin, high ratios would miss the
        // new frequency by more than one bin, and frames that overlap would cancel each other out. Close to the middle
        // between two bins it moves as far as in the last frame, otherwise a steady tone would flutter
        const int u = frame.m_pPeaks[i];
        const float fMove = frame.m_aPeakPlaces[i] * (fRatio - 1.0f);
        const int iNear = std::max(int(std::lround(fMove)), -u), iLast = phases.m_aMoves[u];
        const bool bStays = std::abs(fMove - float(iLast)) < 0.55f;
        const int iMove = bStays * iLast + !bStays * iNear; // a branch would be taken at random where there is noise
        if (u + iMove >= iHighest)
            break;
        phases.m_aMoves[u] = int16_t(iMove);
        const float fLast = phases.m_bFirst ? 0.0f : phases.m_aAmps[u];
        const bool bStarts = fLast == 0.0f || frame.m_aAmps[u] >= 2.0f * fLast;
        const uint32_t uTurn =
            bStarts ? 0
                    : phases.m_aPhases[u] + Turns(0.25 * double(fRatio * frame.m_aPeakPlaces[i])) - frame.m_aPhases[u];
        const int iFrom = std::max(i > 0 ? frame.m_aEnds[i - 1] : 0, -iMove);
        const int iTo = std::max(std::min({ frame.m_aEnds[i], kBins - iMove, iHighest + 1 - iMove }), u + 1);
        float *const pRe = out.m_aRe + iMove, *const pIm = out.m_aIm + iMove;
        const uint32_t uHalf = uint32_t(iMove) << 31; // from bin to bin, the phase in a frame's middle turns by a half
        for (int k = iFrom; k < iTo; ++k) {
            const uint32_t uPhase = frame.m_aPhases[k] + uTurn;
            phases.m_aPhases[k] = uPhase;
            float const* const p = pLut + 2 * ((uPhase + uHalf) >> kStepShift);
            pRe[k] += frame.m_aAmps[k] * p[0];
            pIm[k] += frame.m_aAmps[k] * p[1];
        }
    }
    std::copy_n(frame.m_aAmps, kBins + 1, phases.m_aAmps);
    phases.m_bFirst = false;
}

void SetNoise(AnalysedFrame const& frame, float fRatio, int iBins, int iHighest, VXRandomnessSource& random,
              Spectrum& out)
{
    const int iCount = std::min(int(std::min(float(iBins) / std::max(fRatio, 1e-6f), float(iBins))), iHighest);
    const auto To = [fRatio](int k) { return int(float(k) * fRatio + 0.5f); };
    for (int k = 0; k <= iCount;) { // played lower, some meet in one bin: their mean power
        const int iTo = To(k);
        float fPower = 0.0f;
        int n = 0;
        for (; k <= iCount && To(k) == iTo; ++k, ++n)
            fPower += frame.m_aAmps[k] * frame.m_aAmps[k];
        const float fAmp = std::sqrt(fPower / float(n));
        float const* const p = s_Lut.getLut() + 2 * (random.Next() >> kStepShift);
        out.m_aRe[iTo] = fAmp * p[0];
        out.m_aIm[iTo] = fAmp * p[1];
    }
}

float LoudestPeak(Spectrum const& spectrum, int iBins)
{
    const auto Power = [&](int k) {
        return 0.5f * (spectrum.m_aRe[k] * spectrum.m_aRe[k] + spectrum.m_aIm[k] * spectrum.m_aIm[k]) + 1e-14f;
    };
    float fPeak = Power(1), fBefore = Power(0), fHere = Power(1);
    for (int k = 1; k < iBins; ++k) {
        const float fAfter = Power(k + 1);
        if (fHere > std::max({ fPeak, fBefore, fAfter }))
            fPeak = fHere;
        fBefore = fHere;
        fHere = fAfter;
    }
    return std::sqrt(fPeak);
}
}
