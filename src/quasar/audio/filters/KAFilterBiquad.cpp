/*
 * Runs second-order filters over short blocks of sound, in place, and redesigns them while their
 * settings move. Setters store targets and mark a design as pending; the next block walks from the
 * current to the target values in groups of four frames and asks updateFilter for coefficients on
 * the way. Owners may instead write coefficients through the make methods, and the block can then
 * blend from the last ones heard to the new ones. Two filters with equal settings share this work
 * for a stereo pair. The last two inputs and outputs carry the signal from block to block.
 */
#include "quasar/audio/filters/KAFilterBiquad.h"
#include <algorithm>
#include <cmath>
#include <tuple>

namespace QuasarAudioLib2 {

// Designs at half the sample rate and above would be unstable
static float Guard(float fs, float f, float fShare = 0.5f) { return std::min(f, fShare * 0.94393057f * fs); }

// With the current values equal to the targets nothing is left to glide, so the next block starts
// right at the set values. m_heard off keeps it from blending with coefficients of the forgotten
// signal.
void KAFilterBiquad::clearHistory()
{
    m_currentCutoff = m_targetCutoff;
    m_currentResonance = m_targetResonance;
    m_pending = true;
    m_heard = false;
    m_y1 = m_y2 = m_x1 = m_x2 = 0.0f;
}

void KAFilterBiquad::setMode(unsigned int mode)
{
    m_mode = mode;
    m_pending = true;
}

void KAFilterBiquad::setSampleRate(float fs)
{
    m_sampleRate = fs;
    clearHistory();
}

void KAFilterBiquad::setCutoff(float note)
{
    // Twelve notes double the frequency: 81 gives 440 * 2^(12 / 12) = 880 Hz. The limit needs the
    // stored rate, which is 0 in a new object and would hold the cutoff at 0 Hz.
    m_targetCutoff = std::min(440.0f * std::exp2((note - 69.0f) * (1.0f / 12.0f)), 0.5f * m_sampleRate);
    m_pending = true;
}

void KAFilterBiquad::setResonance(float resonance)
{
    m_targetResonance = resonance;
    m_pending = true;
}

void KAFilterBiquad::setDrive(float drive)
{
    m_drive = drive;
    m_pending = true;
}

void KAFilterBiquad::updateFilter(float cutoffHz, float resonance)
{
    // q runs from 1 to 7, and the band-pass takes it as its bandwidth. The frequency limit depends
    // on the design: at 44100 Hz it is about 20814 Hz by default, 15610 Hz for the band-pass and
    // 19149 Hz for the notch.
    const float fs = m_sampleRate, q = 1.0f + 6.0f * resonance, f = Guard(fs, cutoffHz);
    switch (m_mode) {
    case kLowPass: m_c.LowPass(fs, f, q, true); break;
    case kBandPass: m_c.BandPass(fs, Guard(fs, cutoffHz, 0.375f), q); break;
    case kHighPass: m_c.HighPass(fs, f, q, true); break;
    case kNotch: m_c.Notch(fs, Guard(fs, cutoffHz, 0.46f), q - 0.99f, false); break;
    case kPeak: m_c.Peaking(fs, f, 1.0f, q); break;
    case kAllPass: m_c.AllPass(fs, f, q, false); break;
    // The bandwidth shrinks as the cutoff rises: resonance 0.5 gives 100 / 1000 = 0.1 at 1000 Hz
    // and 0.05 at 2000 Hz.
    case kFormant: m_c.BandPass(fs, f, std::max(2.0f, 200.0f * resonance) / cutoffHz, 2.0f * resonance); break;
    case kMatchedPeak:
        // A drive of 0, 0.5 and 1 gives a bandwidth of 0.25, 1 and 4; resonance 0.5 is 0 dB.
        m_c.MatchedPeaking(fs, f, std::exp2(4.0f * m_drive - 2.0f), 48.0f * resonance - 24.0f, false);
        break;
    case kMatchedNotch: m_c.MatchedPeaking(fs, f, q - 0.99f, -200.0f, true); break;
    default: break;
    }
}

// A straight line between two stable designs stays stable, because the stable pairs of a1 and a2
// form a triangle.
static TBiquadCoeffs Between(const TBiquadCoeffs& a, const TBiquadCoeffs& b, float f)
{
    return { a.b0 + f * (b.b0 - a.b0), a.b1 + f * (b.b1 - a.b1), a.b2 + f * (b.b2 - a.b2), a.a1 + f * (b.a1 - a.a1),
             a.a2 + f * (b.a2 - a.a2) };
}

// A design while its cutoff falls by a share in each frame. The filter's own swing then keeps its size. By itself it
// would keep its slope and grow, and a cutoff that goes up and down would pump it up
static TBiquadCoeffs Falling(const TBiquadCoeffs& c, float fShare)
{
    // Of the input above the cutoff; very wide designs have 0 / 0
    const float fPassed = (c.b0 - c.b1 + c.b2) / std::max(1.0f - c.a1 + c.a2, 1e-6f);
    // a2 is the square of the radius of complex poles, so it shrinks by the share: 0.9 becomes
    // 0.891 at 0.01. As a1 gains what a2 loses, and b1 and b2 move likewise, the gain at 0 Hz
    // stays the same.
    const float f = fShare * c.a2;
    return { c.b0, c.b1 + fPassed * f, c.b2 - fPassed * f, c.a1 + f, c.a2 - f };
}

// Runs one filter, or two with the same settings, which then share the designs and are computed in parallel
template <int kFilters> void KAFilterBiquad::Run(KAFilterBiquad* const* filters, float* const* buffers, int n)
{
    if (n < 4)
        return;
    n = std::min(n, 64);
    KAFilterBiquad& first = *filters[0];
    // Changed settings win over coefficients written by an owner. Without them, a design that
    // differs from the last one heard is blended in; otherwise the coefficients stay constant.
    const bool bGlide = first.m_pending, bNewDesign = !bGlide && first.m_heard && !(first.m_last == first.m_c);
    float fCutoff = first.m_currentCutoff, fResonance = first.m_currentResonance, fCutoffStep = 0.0f,
          fResonanceStep = 0.0f;
    if (bGlide) {
        // A fall stops at half the present cutoff: from 1000 Hz to 200 Hz this block reaches 500
        // Hz, the next 250 Hz and the third 200 Hz.
        const float fReached = std::max(first.m_targetCutoff, 0.5f * fCutoff);
        first.m_pending = fReached > first.m_targetCutoff; // the fall goes on in the next block
        fCutoffStep = 4.0f * (fReached - fCutoff) / float(n);
        fResonanceStep = 4.0f * (first.m_targetResonance - fResonance) / float(n);
        first.m_currentCutoff = fReached;
        first.m_currentResonance = first.m_targetResonance;
    }

    float x1[kFilters], x2[kFilters], y1[kFilters], y2[kFilters];
    for (int k = 0; k < kFilters; ++k) {
        x1[k] = filters[k]->m_x1;
        x2[k] = filters[k]->m_x2;
        y1[k] = filters[k]->m_y1;
        y2[k] = filters[k]->m_y2;
    }
    float fFall = 0.0f; // share by which the cutoff falls in a frame
    for (int i = 0; i + 3 < n; i += 4) {
        // A change of mode or drive alone moves neither value, so one design at the start serves
        // the whole block.
        if (bGlide && (i == 0 || fCutoffStep != 0.0f || fResonanceStep != 0.0f)) {
            first.updateFilter(fCutoff, fResonance);
            // A step spans four frames, hence the quarter. From 1000 to 500 Hz in 64 frames the
            // step is -31.25 Hz and the first share 0.0078.
            fFall = fCutoffStep < 0.0f ? -0.25f * fCutoffStep / fCutoff : 0.0f;
            fCutoff += fCutoffStep;
            fResonance += fResonanceStep;
        }
        // The blend is taken at the end of each group: in 64 frames it goes from 4 / 64 to 64 /
        // 64, so the block ends on the new design.
        const TBiquadCoeffs c = bNewDesign     ? Between(first.m_last, first.m_c, float(i + 4) / float(n))
                                : fFall > 0.0f ? Falling(first.m_c, fFall)
                                               : first.m_c;
        float aaZeros[kFilters][4]; // computed first: only the poles depend on the sample before
        for (int k = 0; k < kFilters; ++k)
            for (int j = 0; j < 4; ++j) {
                const float x = buffers[k][i + j];
                aaZeros[k][j] = c.b0 * x + c.b1 * x1[k] + c.b2 * x2[k];
                x2[k] = x1[k];
                x1[k] = x;
            }
        for (int j = 0; j < 4; ++j)
            for (int k = 0; k < kFilters; ++k) {
                const float y = (aaZeros[k][j] - c.a2 * y2[k]) - c.a1 * y1[k];
                y2[k] = y1[k];
                y1[k] = y;
                buffers[k][i + j] = y;
            }
    }
    if (fCutoffStep != 0.0f || fResonanceStep != 0.0f)
        first.updateFilter(first.m_currentCutoff, first.m_currentResonance); // the steps end just before the target

    for (int k = 0; k < kFilters; ++k) {
        filters[k]->m_last = first.m_c;
        filters[k]->m_heard = true;
        // A filter that has run away or got to NaN starts again
        const bool bSound = std::abs(y1[k]) <= 1000.0f && std::abs(y2[k]) <= 1000.0f;
        // The comparison is written so that NaN fails it too.
        filters[k]->m_y1 = bSound ? y1[k] : 0.0f;
        filters[k]->m_y2 = bSound ? y2[k] : 0.0f;
        filters[k]->m_x1 = std::isfinite(x1[k]) ? x1[k] : 0.0f;
        filters[k]->m_x2 = std::isfinite(x2[k]) ? x2[k] : 0.0f;
    }
}

void KAFilterBiquad::process(float* buffer, int n)
{
    KAFilterBiquad* const pThis = this;
    Run<1>(&pThis, &buffer, n);
}

void KAFilterBiquad::process2(float* a, float* b, int n, KAFilter* partner)
{
    KAFilterBiquad& other = static_cast<KAFilterBiquad&>(*partner);
    const auto settings = [](const KAFilterBiquad& f) {
        return std::tuple(f.m_mode, f.m_sampleRate, f.m_pending, f.m_currentCutoff, f.m_currentResonance,
                          f.m_targetCutoff, f.m_targetResonance, f.m_drive);
    };
    // While a design is pending, the old coefficients need not match, since the block replaces
    // them.
    if (settings(*this) != settings(other) ||
        !(m_pending || (m_c == other.m_c && m_last == other.m_last && m_heard == other.m_heard))) {
        KAFilter::process2(a, b, n, partner);
        return;
    }
    KAFilterBiquad* const apFilters[2] = { this, &other };
    float* const apBuffers[2] = { a, b };
    Run<2>(apFilters, apBuffers, n);
    // Run moves the glide of the first filter only. Without these copies the partner would fall
    // behind and the settings would differ in the next block.
    other.m_c = m_c;
    other.m_pending = m_pending;
    other.m_currentCutoff = m_currentCutoff;
    other.m_currentResonance = m_currentResonance;
}

void KAFilterBiquad::makeLowPassFilter(float fs, float f, float qOrBandwidth, bool useQ)
{
    m_c.LowPass(fs, Guard(fs, f), qOrBandwidth, useQ);
}

void KAFilterBiquad::makeHighPassFilter(float fs, float f, float qOrBandwidth, bool useQ)
{
    m_c.HighPass(fs, Guard(fs, f), qOrBandwidth, useQ);
}

void KAFilterBiquad::makeNotchFilter(float fs, float f, float qOrBandwidth, bool useQ)
{
    m_c.Notch(fs, Guard(fs, f, 0.46f), qOrBandwidth, useQ);
}

void KAFilterBiquad::makeAllpassFilter(float fs, float f, float qOrBandwidth, bool useQ)
{
    m_c.AllPass(fs, Guard(fs, f), qOrBandwidth, useQ);
}

void KAFilterBiquad::makeBandPassFilter(float fs, float f, float bandwidth)
{
    m_c.BandPass(fs, Guard(fs, f, 0.375f), bandwidth);
}

void KAFilterBiquad::makeBandPassConstantSkirtFilter(float fs, float f, float bandwidth, float gain)
{
    m_c.BandPass(fs, Guard(fs, f), bandwidth, gain);
}

void KAFilterBiquad::makePeakingEQFilter(float fs, float f, float bandwidth, float gainDb)
{
    m_c.Peaking(fs, Guard(fs, f), bandwidth, gainDb);
    // Nothing pending means that the next block keeps this design instead of computing that of the
    // mode.
    m_pending = false;
}

void KAFilterBiquad::makePeakingEQFilterMZTi(float fs, float f, float bandwidth, float gainDb, bool scaleQ)
{
    m_c.MatchedPeaking(fs, Guard(fs, f), bandwidth, gainDb, scaleQ);
    m_pending = false;
}

// Leaves the signal memory and m_last alone, so this filter blends from its own last sound to the
// copied design.
void KAFilterBiquad::copyFilterCoeffs(const KAFilterBiquad& from)
{
    m_c = from.m_c;
    m_mode = from.m_mode;
    m_pending = false;
}

void KAFilterBiquadBP::clearHistory()
{
    m_band.clearHistory();
    m_peak.clearHistory();
}

void KAFilterBiquadBP::setSampleRate(float fs)
{
    m_band.setSampleRate(fs);
    m_peak.setSampleRate(fs);
}

void KAFilterBiquadBP::setCutoff(float note)
{
    m_band.setCutoff(note);
    m_peak.setCutoff(note);
}

void KAFilterBiquadBP::setResonance(float resonance)
{
    m_band.setResonance(resonance);
    // Makes the peak stronger than in the plain mode: its gain is 1 + 6 * 3 * resonance, so 10 dB
    // at 0.5 and 19 dB at 1.
    m_peak.setResonance(3.0f * resonance);
}

void KAFilterBiquadBP::setDrive(float drive)
{
    m_band.setDrive(drive);
    m_peak.setDrive(drive);
}

void KAFilterBiquadBP::process(float* buffer, int n)
{
    m_band.process(buffer, n);
    m_peak.process(buffer, n);
}

void KAFilterBiquadBP::process2(float* a, float* b, int n, KAFilter* partner)
{
    KAFilterBiquadBP& other = static_cast<KAFilterBiquadBP&>(*partner);
    // Each stage decides for itself whether the channels can share a design. The peak works on the
    // output of the band-pass, so the order of the calls has to match process.
    m_band.process2(a, b, n, &other.m_band);
    m_peak.process2(a, b, n, &other.m_peak);
}

} // namespace QuasarAudioLib2
