/*
 * Changes a spectrum in place, frame by frame: by moved copies, by peaks drawn apart, by bands
 * that ring on, or by gliding band-passes. In each effect, parametersChanged turns the controls
 * into members, and process applies these to the bins, so parametersChanged has to come first. The
 * two effects that move bins build their result in a second spectrum through AddMoved; the other
 * two multiply by a mask. Those two also carry levels or glides over from frame to frame, which
 * reset clears.
 */
#include "quasar/audio/sources/spectral/FrequencyEffects.h"
#include "quasar/ControlScales.h"
#include <algorithm>
#include <cmath>

namespace QuasarAudioLib2 {

static constexpr float kRate = 44100.0f;

// Adds iCount bins from iFrom on, moved by iShift, as far as there are bins for them
static void AddMoved(Spectrum const& x, int iFrom, int iCount, int iShift, float fGain, int iBins, Spectrum& sum)
{
    // Both ends are cut so that k and k + iShift stay within 0 to iBins. With 1024 bins and a
    // shift of -200, k runs from 200 to 1024 and lands on 0 to 824.
    const int iFirst = std::max({ iFrom, -iShift, 0 }),
              iEnd = std::min({ iFrom + iCount, iBins + 1 - iShift, iBins + 1 });
    for (int k = iFirst; k < iEnd; ++k) {
        sum.m_aRe[k + iShift] += fGain * x.m_aRe[k];
        sum.m_aIm[k + iShift] += fGain * x.m_aIm[k];
    }
}

// Freq Shift

void SpectralEffectBinShift::parametersChanged(bool const*, float const* pParams, bool, float)
{
    // From -200 to 200 bins; a control at 0.5 gives int(200.5) - 200 = 0.
    m_iShift = int(pParams[1] * 400.0f + 0.5f) - 200;
    // 2 to 11 copies. The same control sets the feedback, so at 0 the second copy has no level.
    m_iCopies = int(pParams[2] * 9.0f + 0.5f) + 2;
    m_fFeedback = 0.99f * pParams[2];
    m_iCutoff = std::max(int(pParams[3] * float(m_iBins) * 0.5f), 0);
}

void SpectralEffectBinShift::process(Spectrum& x, float)
{
    Spectrum sum;
    sum.clear(m_iBins + 1);
    float fGain = 1.0f;
    // Starts at 1, so the unmoved sound is left out; with a shift of 0, though, all copies fall on
    // the same bins and add up. It stops before a copy that would lie wholly outside: with a shift
    // of 200 and 1024 bins, the fifth is the last.
    for (int i = 1; i <= m_iCopies && std::abs(i * m_iShift) <= m_iBins; ++i, fGain *= m_fFeedback)
        AddMoved(x, 0, m_iBins + 1, i * m_iShift, fGain, m_iBins, sum);
    for (int k = m_iCutoff; k < m_iBins; ++k)
        sum.m_aRe[k] = sum.m_aIm[k] = 0.0f;
    x = sum;
}

// Freq Stretch

void SpectralEffectStretch::parametersChanged(bool const*, float const* pParams, bool, float)
{
    m_fAlpha = 2.0f * pParams[1];
    m_fBeta = 0.5f + pParams[2];
    m_fVariance = pParams[3];
}

void SpectralEffectStretch::process(Spectrum& x, float)
{
    const int n = m_iBins;
    // Drawn anew for each frame, so the stretch varies between frames; with a variance of 0, no
    // random number is used up.
    const float fBeta = m_fVariance != 0.0f ? m_fBeta + m_Random.Uniform() * (m_fVariance - m_fBeta) : m_fBeta;
    float aPower[Spectrum::kSize];
    for (int k = 0; k <= n; ++k)
        aPower[k] = x.m_aRe[k] * x.m_aRe[k] + x.m_aIm[k] * x.m_aIm[k];
    int aPeaks[Spectrum::kMaxBins / 4 + 1], iPeaks = 0;
    for (int k = 2; k < n - 1; ++k)
        if (aPower[k] > std::max({ aPower[k - 2], aPower[k - 1], aPower[k + 1], aPower[k + 2] })) {
            // With the loop's own step, the next candidate is four bins on, which keeps the count
            // within aPeaks.
            aPeaks[iPeaks++] = k;
            k += 3;
        }

    Spectrum sum;
    sum.clear(n + 1);
    const float fHalf = float((n + 1) / 2);
    for (int i = 0, iStart = 0; i < iPeaks; ++i) {
        // A peak takes along the bins up to halfway to the next one; the first also has those
        // below it, the last those above. Without peaks, the frame falls silent.
        const int iPeak = aPeaks[i], iEnd = i + 1 < iPeaks ? (iPeak + aPeaks[i + 1]) / 2 : n + 1;
        // With 1024 bins, alpha 2 and beta 1, peak 100 gives 1.195 * 1.195 - 1 = 0.428, times 512
        // is 219.3, so it goes to bin 220. With alpha 1 it stays at 100.
        const float fPlace = fBeta * std::pow(float(2 * iPeak) / float(n + 1) + 1.0f, m_fAlpha) - 1.0f;
        AddMoved(x, iStart, iEnd - iStart, int(std::ceil(fPlace * fHalf)) - iPeak, 1.0f, n, sum);
        iStart = iEnd;
    }
    x = sum;
}

// Metallize

void SpectralEffectFilterBank::reset() { m_Last.clear(m_iBins + 1); }

// iBin must be within 0 to m_iBins. Widths 0 and 1 both give a single bin; bin 0 is only set when
// it is the centre.
void SpectralEffectFilterBank::place(int iBin, int iWidth)
{
    m_aMask[iBin] = 1.0f;
    for (int i = 1; i < iWidth; ++i) {
        if (i < iBin)
            m_aMask[iBin - i] = 1.0f;
        if (iBin + i <= m_iBins)
            m_aMask[iBin + i] = 1.0f;
    }
}

void SpectralEffectFilterBank::parametersChanged(bool const* pChanged, float const* pParams, bool bPitch,
                                                 float fPitchHz)
{
    m_fFeedback = std::min(pParams[3], 0.99f); // without any loss, it would grow for ever
    if (!pChanged[1] && !pChanged[2] && !bPitch)
        return;
    constexpr int kMostBands = 400;
    std::fill_n(m_aMask, m_iBins + 1, 0.0f);
    const float fBinsPerHz = float(2 * m_iBins) / kRate, fInterval = std::exp2(2.0f * pParams[1]);
    const int iWidth = int(std::lround(10.0f - 10.0f * pParams[2]));
    float fBin = fPitchHz * fBinsPerHz;
    // The pitch comes first, then 0.5, 1, 1.5 and so on times the interval and the pitch. At 440
    // Hz with 1024 bins, the first band is at bin 20.
    for (int i = 1; i <= kMostBands && fBin >= 0.0f && std::round(fBin) <= float(m_iBins); ++i) {
        place(int(std::round(fBin)), iWidth);
        fBin = 0.5f * fInterval * float(i) * fPitchHz * fBinsPerHz;
    }
}

void SpectralEffectFilterBank::process(Spectrum& x, float)
{
    // What is stored is the output, so each bin decays by the feedback: at 0.99 to half in 69
    // frames. Bins outside the mask decay too, so old bands ring on after the pitch has changed.
    for (int k = 0; k <= m_iBins; ++k) {
        m_Last.m_aRe[k] = x.m_aRe[k] = x.m_aRe[k] * m_aMask[k] + m_fFeedback * m_Last.m_aRe[k];
        m_Last.m_aIm[k] = x.m_aIm[k] = x.m_aIm[k] * m_aMask[k] + m_fFeedback * m_Last.m_aIm[k];
    }
}

// Glide

void SpectralEffectGliding::reset()
{
    for (Glider& glider : m_aGliders)
        glider.m_iFrames = 0;
}

void SpectralEffectGliding::parametersChanged(bool const*, float const* pParams, bool, float)
{
    m_fHighestHz = HzOfControl(pParams[1]);
    m_iWidth = int(pParams[2] * 49.0f + 0.5f) + 1;
    m_fShift = pParams[3];
}

void SpectralEffectGliding::process(Spectrum& x, float fTempo)
{
    static constexpr float kBeats[] = { 256,       128,       64,       32,       24,       16,       12,
                                        8,         7,         6,        5,        4,        3,        2,
                                        1.5f,      1,         2 / 3.0f, 0.75f,    0.5f,     1 / 3.0f, 0.375f,
                                        0.25f,     1 / 6.0f,  0.1875f,  0.125f,   1 / 12.f, 0.09375f, 0.0625f,
                                        1 / 24.0f, 0.046875f, 0.03125f, 1 / 48.0f };
    const float fFrameSeconds = float(m_iBins) * 0.5f / kRate;
    // A rate serves as a length here, so slow settings make short glides
    const float fLongest = fTempo / (60.0f * kBeats[std::clamp(int(m_fShift * 31.0f), 0, 31)]);
    // Below 523 Hz both ends of the range are 1200, so new glides all rise by an octave a second.
    const float fSlowest = m_fHighestHz < 523.0f ? 1200.0f : -1200.0f; // cents a second

    float aMask[Spectrum::kSize];
    std::fill_n(aMask, m_iBins + 1, 0.0f);
    for (Glider& glider : m_aGliders) {
        if (glider.m_iFrames == 0) {
            // The value isn't used, but drawing it shifts what later draws from this source
            // return. The glider stays silent in this frame and the next, which gives it new
            // values.
            m_Random.Next();
            glider.m_iFrames = -1;
            continue;
        }
        if (glider.m_iFrames == -1) {
            glider.m_fHz = std::clamp(m_fHighestHz + m_Random.Uniform() * (1.0f - m_fHighestHz), 0.0f, 0.5f * kRate);
            const float fCents = fSlowest + m_Random.Uniform() * (1200.0f - fSlowest);
            glider.m_fRatio = std::exp2(fCents / 1200.0f * fFrameSeconds);
            // At least 1, since 0 would mean that it has ended. At a tempo of 120 and m_fShift
            // 0.5, kBeats[15] is 1, so the longest glide is 2 s, or 172 frames of 1024 bins.
            glider.m_iFrames = std::max(int(std::lround(fLongest * (1.0f - m_Random.Uniform()) / fFrameSeconds)), 1);
            continue;
        }
        --glider.m_iFrames;
        const int iBin = int(std::lround(glider.m_fHz * float(m_iBins + 1) / (0.5f * kRate)));
        if (iBin >= 1 && iBin <= m_iBins) {
            // Width 3 around bin 46 gives bins 45 to 47. Gliders that overlap don't add up, as the
            // mask is set to 1.
            const int iFrom = std::max(int(std::ceil(float(iBin) - 0.5f * float(m_iWidth))), 0);
            std::fill(aMask + iFrom, aMask + std::min(iFrom + m_iWidth, m_iBins + 1), 1.0f);
        }
        glider.m_fHz = std::min(glider.m_fHz * glider.m_fRatio, kRate);
    }
    for (int k = 0; k <= m_iBins; ++k) {
        x.m_aRe[k] *= aMask[k];
        x.m_aIm[k] *= aMask[k];
    }
}
}
