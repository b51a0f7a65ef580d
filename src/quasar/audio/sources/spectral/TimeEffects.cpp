/*
 * Four effects that change spectra over time: smear outputs a running mean of past frames, blur
 * lets bins glide between values picked now and then, shuffle swaps groups of bins, and shimmer
 * delays bins by varying times with feedback. parametersChanged turns parameters into frames, bins
 * and gains, and process then changes one Spectrum in place, counting as one frame of time. Smear,
 * blur and shimmer carry state from call to call, which reset starts anew. m_iBins must be set
 * before any of this, since loops and scales depend on it.
 */
#include "quasar/audio/sources/spectral/TimeEffects.h"
#include "dsp/oscillators/SineTables.h"
#include <algorithm>
#include <cmath>
#include <cstring>

namespace QuasarAudioLib2 {

static constexpr float kRate = 44100.0f;

// Smear

void SpectralEffectAveraging::reset()
{
    // The history itself isn't cleared: with m_iFrames at 0, sum skips frames from before the
    // reset.
    m_iFrames = 0;
    std::fill_n(m_aSumRe, m_iBins + 1, 0.0);
    std::fill_n(m_aSumIm, m_iBins + 1, 0.0);
    m_Phases.fill(m_iBins, m_Random);
}

void SpectralEffectAveraging::parametersChanged(bool const* pChanged, float const* pParams, bool, float)
{
    // From 20 frames at 0 to 600 at 1, as far as kMostFrames allows; 0.5 gives 310.
    m_iLength = std::clamp(int(pParams[1] * 580.0f + 0.5f) + 20, 1, kMostFrames);
    m_bRandomPhases = pParams[3] >= 0.5f;
    if (!pChanged[2])
        return;
    // The factor from one bin to the next. Over all bins the exponent adds up to 1.75 times the
    // parameter, so at 1 the top bin is raised by 35 dB against bin 0.
    const float fRatio = std::pow(10.0f, 5.0f / float(2 * m_iBins) * 0.7f * pParams[2]);
    m_bTilted = fRatio != 1.0f;
    float f = 1.0f;
    for (int k = 0; k <= m_iBins; ++k, f *= fRatio)
        m_aTilt[k] = f;
}

// iAge: 0 for the newest frame
void SpectralEffectAveraging::sum(int iAge, double dGain)
{
    if (iAge > m_iFrames)
        return;
    // The ring has one slot more than the longest span, because a frame is still needed when it
    // leaves the sum.
    Spectrum const& frame = m_aHistory[(m_iFrames - iAge) % (kMostFrames + 1)];
    for (int k = 0; k <= m_iBins; ++k) {
        m_aSumRe[k] += dGain * double(frame.m_aRe[k]);
        m_aSumIm[k] += dGain * double(frame.m_aIm[k]);
    }
}

void SpectralEffectAveraging::process(Spectrum& x, float)
{
    Spectrum& newest = m_aHistory[m_iFrames % (kMostFrames + 1)];
    std::copy_n(x.m_aRe, m_iBins + 1, newest.m_aRe);
    std::copy_n(x.m_aIm, m_iBins + 1, newest.m_aIm);
    sum(0, 1.0);

    // The length changes by a few frames at a time, since each frame that joins or leaves takes its time
    constexpr int kMostSteps = 24;
    const int iSpan = m_iFrames == 0 ? m_iLength : std::clamp(m_iLength, m_iSpan - kMostSteps, m_iSpan + kMostSteps);
    if (m_iFrames > 0) {
        // The newest frame has made the others one older, so the sum now holds ages 0 to m_iSpan.
        // From a span of 100 to 97, ages 100 to 97 leave; from 100 to 103, ages 101 and 102 join.
        // With an equal span, just the oldest leaves.
        for (int iAge = m_iSpan; iAge >= iSpan; --iAge)
            sum(iAge, -1.0);
        for (int iAge = m_iSpan + 1; iAge < iSpan; ++iAge)
            sum(iAge, 1.0);
    }
    m_iSpan = iSpan;
    ++m_iFrames;

    // Divides by the full span even while fewer frames have come, so a steady sound fades in after
    // a reset.
    const double dGain = 15.848933 / double(iSpan); // the mean, raised by 24 dB
    for (int k = 0; k <= m_iBins; ++k) {
        x.m_aRe[k] = float(m_aSumRe[k] * dGain);
        x.m_aIm[k] = float(m_aSumIm[k] * dGain);
    }
    if (m_bRandomPhases)
        m_Phases.turn(x, m_Random);
    if (m_bTilted)
        for (int k = 0; k <= m_iBins; ++k) { // also turns phases by an eighth
            const float fRe = x.m_aRe[k], fIm = x.m_aIm[k];
            x.m_aRe[k] = m_aTilt[k] * (fRe - fIm);
            x.m_aIm[k] = m_aTilt[k] * (fRe + fIm);
        }
}

// Blur

void SpectralEffectBlur::reset()
{
    m_Phases.fill(m_iBins, m_Random);
    m_Now.clear(m_iBins + 1);
    m_Step.clear(m_iBins + 1);
    m_bFirstWays = true;
}

void SpectralEffectBlur::parametersChanged(bool const*, float const* pParams, bool, float)
{
    m_fSeconds = 0.1f + 9.9f * pParams[1];
    m_fVariance = 10.0f * pParams[2];
    const float fGate = 42.0f * pParams[3] - 60.0f;
    m_fThreshold = fGate > -60.0f ? std::pow(10.0f, 0.1f * fGate) : 0.0f;
}

void SpectralEffectBlur::process(Spectrum& x, float)
{
    // Frames a second, as lengths are counted: a quarter of the true number, with noise half of it
    const float fFrames = kRate / float(2 * m_iBins);
    // The first lengths are spread between both settings, so that bins don't all pick a new value
    // in the same frame. Steps are 0 after reset, so a bin stays silent until its first length is
    // over.
    if (m_bFirstWays)
        for (int k = 0; k <= m_iBins; ++k)
            m_aFrames[k] = std::max(int(fFrames * (m_fSeconds + m_Random.Uniform() * (m_fVariance - m_fSeconds))), 1);
    m_bFirstWays = false;

    for (int k = 0; k <= m_iBins; ++k) {
        const float fRe = x.m_aRe[k], fIm = x.m_aIm[k];
        x.m_aRe[k] = m_Now.m_aRe[k];
        x.m_aIm[k] = m_Now.m_aIm[k];
        // The bin has arrived and takes its present input as the next goal, or 0 if that is below
        // the gate. From 0 to 1 in 4 frames, the step is 0.25. The minimum of 2 also catches a
        // negative length, which a large variance can cause.
        if (m_aFrames[k] < 1) {
            const float fVariance = m_fVariance * m_Random.Bipolar();
            m_aFrames[k] = int(std::max(fFrames * (m_fSeconds + fVariance), 2.0f));
            const float fStep = 1.0f / float(m_aFrames[k]);
            const float fGate = fRe * fRe + fIm * fIm < m_fThreshold * m_fThreshold ? 0.0f : 1.0f;
            m_Step.m_aRe[k] = (fGate * fRe - m_Now.m_aRe[k]) * fStep;
            m_Step.m_aIm[k] = (fGate * fIm - m_Now.m_aIm[k]) * fStep;
            continue;
        }
        --m_aFrames[k];
        m_Now.m_aRe[k] += m_Step.m_aRe[k];
        m_Now.m_aIm[k] += m_Step.m_aIm[k];
    }
    m_Phases.turn(x, m_Random);
}

// Shuffle

void SpectralEffectShuffle::parametersChanged(bool const*, float const* pParams, bool, float)
{
    const float fScale = float(2 * m_iBins) / 200.0f;
    m_iSwaps = int(20.0f * pParams[1] * fScale);
    m_iRange = int(10.0f * pParams[2] * fScale);
    // With 1024 bins, fScale is 10.24 and a group has 10 to 512 bins; with 256 bins it has 2 to
    // 128.
    m_iGroup = std::max(int((49.0f * pParams[3] + 1.0f) * fScale), 0);
}

void SpectralEffectShuffle::process(Spectrum& x, float)
{
    const int n = m_iBins, iLast = n - m_iGroup - 1;
    for (int i = 0; i < m_iSwaps; ++i) {
        const int iFrom = std::min(RandomUpTo(m_Random, n - m_iGroup) + 1, iLast);
        int iWay = RandomUpTo(m_Random, m_iRange + 1);
        if (!(m_Random.Next() & 1))
            iWay = -iWay;
        int iTo = std::abs(iFrom + iWay);
        // Targets beyond either end are mirrored back: with 1024 bins, 1000 + 50 becomes 998. The
        // clamp then keeps the whole group inside the spectrum and leaves bin 0 in place.
        iTo = std::clamp(iTo > n ? 2 * n - iTo : iTo, 1, iLast);
        if (iTo == iFrom)
            continue;
        for (float* p : { x.m_aRe, x.m_aIm }) {
            float aGroup[Spectrum::kSize];
            std::copy_n(p + iFrom, m_iGroup, aGroup);
            // Groups overlap if they start less than m_iGroup bins apart, so this copy must allow
            // for overlap.
            std::memmove(p + iFrom, p + iTo, size_t(m_iGroup) * sizeof(float));
            std::copy_n(aGroup, m_iGroup, p + iTo);
        }
    }
    m_Phases.turn(x, m_Random);
}

// Shimmer

void SpectralEffectShimmer::reset()
{
    m_dPhase = 0.0;
    m_iFrame = 0;
    m_Last.clear(m_iBins + 1);
    // Clearing the marks is enough, since delayed bins without a mark are read as 0.
    std::memset(m_aFilled, 0, sizeof m_aFilled);
}

void SpectralEffectShimmer::parametersChanged(bool const*, float const* pParams, bool, float)
{
    const float f = pParams[1];
    // From 0.01 Hz to 50 Hz; the high power leaves much of the range to slow rates, with less than
    // 1 Hz at 0.5.
    m_fRateHz = 49.87f * f * f * f * f * f * f + 0.12f * f + 0.01f;
    // A delay of kFrames would wrap round to the frame that is played now.
    m_fMostFrames = std::min(250.0f * pParams[2], float(kFrames - 1));
    m_fFeedback = 0.98f * pParams[3];
}

void SpectralEffectShimmer::process(Spectrum& x, float)
{
    constexpr unsigned kSteps = 1024;
    const SineLutTemplate<kSteps> lut;
    const float fBinStep = 1.0f / float(m_iBins + 1);
    // The phase can round up to 1 as a float, which would point past the table's last step.
    float fPhase = std::min(float(m_dPhase) * float(kSteps), float(kSteps) - 0.001f);
    for (int k = 0; k <= m_iBins; ++k) {
        const float fGain = 0.25f + 0.75f * (0.15f + 0.85f * float(k) * fBinStep);
        const int iDelay = int((0.5f + 0.5f * lut.getValue(fPhase)) * m_fMostFrames);
        // Bins are written ahead into the frame in which they will be heard. A delay of 0 lands in
        // the present frame, so this loop must run before the one that reads it. Bins that meet in
        // one frame are added.
        const int iFrame = (m_iFrame + iDelay) % kFrames;
        Spectrum& frame = m_aDelayed[iFrame];
        uint64_t& uFilled = m_aFilled[iFrame][k / 64];
        const uint64_t uBit = uint64_t(1) << (k % 64);
        frame.m_aRe[k] = (uFilled & uBit ? frame.m_aRe[k] : 0.0f) + fGain * x.m_aRe[k];
        frame.m_aIm[k] = (uFilled & uBit ? frame.m_aIm[k] : 0.0f) + fGain * x.m_aIm[k];
        uFilled |= uBit;
        // One turn of the sine is spread over all bins, so neighbours get slightly different
        // delays.
        fPhase += fBinStep * float(kSteps);
        fPhase -= fPhase >= float(kSteps) ? float(kSteps) : 0.0f;
    }

    Spectrum const& now = m_aDelayed[m_iFrame];
    uint64_t* pFilled = m_aFilled[m_iFrame];
    for (int k = 0; k <= m_iBins; ++k) {
        const bool bFilled = pFilled[k / 64] >> (k % 64) & 1;
        // The last output returns with a factor of at most 0.98, so the echo dies away once input
        // stops.
        m_Last.m_aRe[k] = x.m_aRe[k] = (bFilled ? now.m_aRe[k] : 0.0f) + m_fFeedback * m_Last.m_aRe[k];
        m_Last.m_aIm[k] = x.m_aIm[k] = (bFilled ? now.m_aIm[k] : 0.0f) + m_fFeedback * m_Last.m_aIm[k];
    }
    // Frees the frame for its next turn in the ring; its old values no longer count.
    std::fill_n(pFilled, kWords, uint64_t(0));
    m_iFrame = (m_iFrame + 1) % kFrames;
    m_dPhase += double(m_fRateHz) * double(m_iBins / 2) / double(kRate);
    m_dPhase -= std::floor(m_dPhase);
}
}
