/*
 * Two overdrive effects that clip the part of the sound above a high-pass and add clean sound
 * before a last low-pass and a high shelf. CTS9Distortion turns settings into target coefficients,
 * which each channel's own copy approaches sample by sample. Its outer Run loads up to four
 * channels into lanes, picks an inner Run with or without glides, and stores the states again.
 * CTS9Simple works one channel at a time at the plain rate and glides just its shelf.
 */
#include "effects/distortion/TS9Distortion.h"
#include "dsp/RangeCheck.h"
#include "dsp/Units.h"
#include <algorithm>
#include <cmath>
#include <tuple>
#include <type_traits>
#include <utility>

inline namespace vxdsp {

// The weight of a one-pole low-pass
static float Weight(float fHz, float fFs) { return float(-std::expm1(-2.0 * M_PI * double(fHz) / double(fFs))); }

// Held below Nyquist: above, the tangent would be negative and the filter unstable
static float Tangent(float fHz, float fFs) { return std::tan(float(M_PI) * std::min(fHz / fFs, 0.49f)); }

// The shelf adds a share of the sound that a low-pass leaves out. Answers this share and the low-pass's weight. The
// filters here keep their output, not a sum that is large at low frequencies: that would burst out when the frequency
// is turned up.
static std::pair<float, float> HighShelf(float fGaindB, float fHz, float fFs)
{
    // A cut moves the low-pass down by its gain, so that it nearly mirrors the boost of the same
    // size: at about -6 dB, gain 0.5, a shelf at 3000 Hz uses 1500 Hz. At 0 dB the share is 0 and
    // the sound passes unchanged.
    const float fGain = GainFromDb(fGaindB), f = 1.0f / (1.0f + Tangent(fHz * std::min(fGain, 1.0f), fFs));
    return { f * (fGain - 1.0f), 2.0f - 2.0f * f };
}

CTS9Distortion::CTS9Distortion(float fFs, long lChannels, long lMaxFrames, bool bLowOversampling)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, lMaxFrames), m_iOversampling(bLowOversampling ? 2 : 8),
      m_vChannels(size_t(lChannels))
{}

long CTS9Distortion::Coefficients(const TSettings& settings, float fFs)
{
    CRangeCheck clamp;
    TSettings s = settings;
    s.m_fDriveDb = clamp(s.m_fDriveDb, 0.0f, 100.0f);
    for (float* pHz : { &s.m_fToneHz, &s.m_fClipFilterHz, &s.m_fLowPassHz, &s.m_fShelfHz })
        *pHz = clamp(*pHz, 20.0f, 20000.0f);
    s.m_fSymmetry = clamp(s.m_fSymmetry, -100.0f, 100.0f);
    s.m_fMix = clamp(s.m_fMix, 0.0f, 100.0f);
    s.m_fShelfDb = clamp(s.m_fShelfDb, -30.0f, 30.0f);
    fFs = clamp(fFs, 11000.0f, 400000.0f);

    // The clip filter and the alias filter run inside the oversampled loop, so their weights count
    // in its rate: 352.8 kHz for eight times 44.1 kHz.
    const float fFsOver = fFs * float(m_iOversampling);
    TCoeffs c;
    c[kInput] = GainFromDb(s.m_fInputDb);
    // The clipper divides by this offset, so drive is its slope near 0: 20 dB gives 0.1 and thus a
    // tenfold gain.
    c[kOffset] = GainFromDb(-s.m_fDriveDb);
    const float fSkew = std::sqrt(std::abs(s.m_fSymmetry * 0.01f));
    // Runs from -1 to 1: at 100 % it is 1.05 * 20 / 21 = 1. The 1.01 below then leaves bends of
    // 20.1 and 0.1; a bend of 0 would leave that side without a limit.
    const float a = std::copysign(1.05f * (1.0f - 1.0f / (20.0f * fSkew * fSkew * fSkew + 1.0f)), s.m_fSymmetry);
    c[kPositive] = (a + 1.01f) * 10.0f;
    c[kNegative] = (1.01f - a) * 10.0f;
    const float fTone = Tangent(s.m_fToneHz, fFs);
    c[kHighPass] = fTone / (1.0f + fTone);
    c[kClipFilter] = Weight(s.m_fClipFilterHz, fFsOver);
    c[kLowPass] = Weight(s.m_fLowPassHz, fFs);
    std::tie(c[kShelf1], c[kShelf2]) = HighShelf(s.m_fShelfDb, s.m_fShelfHz, fFs);
    const float fOutput = GainFromDb(s.m_fOutputDb), fMix = s.m_fMix * 0.01f;
    c[kClean] = (1.0f - fMix) * fOutput;
    // The side with the smaller bend can get the loudest, up to 1 / bend, and the root takes part
    // of that back: the factor is about 1 for bends of 10.1 and 0.1 for a bend of 0.1.
    c[kClipped] = fOutput * fMix * std::sqrt(std::min(c[kPositive], c[kNegative])) * 0.315f;
    // A second-order low-pass at 10 kHz in front of the clipper. Its weights share one divisor,
    // which gives it a gain of 1 for a constant input.
    const float t = 1.0f / Tangent(10000.0f, fFsOver), t1 = 1.2872f * t, t2 = 0.4142f * t * t;
    c[kAlias0] = 1.0f / (1.0f + t1 + t2);
    c[kAlias1] = (1.0f - t1 + t2) * c[kAlias0];
    c[kAlias2] = 2.0f * (1.0f - t2) * c[kAlias0];
    m_Coeffs = c;
    return clamp.Status();
}

void CTS9Distortion::Reset()
{
    // Just marks the channels. The next Run clears their states and jumps to the targets of that
    // moment, so Coefficients called after Reset takes effect without a glide.
    for (TChannel& channel : m_vChannels)
        channel.m_bReset = true;
}

long CTS9Distortion::OnProcess(TProcessInfo* pInfo)
{
    // Channels run side by side in lanes: the clipper's feedback leaves most of the processor idle
    for (long c = 0, n; c < m_lNumOutputs; c += n) {
        n = std::min(m_lNumOutputs - c, 4L);
        if (n == 1)
            Core(pInfo->m_ppInputs[c], pInfo->m_ppOutputs[c], pInfo->m_lFrames, c);
        else
            Run<TFloat4>(&m_vChannels[c], n, pInfo->m_ppInputs + c, pInfo->m_ppOutputs + c, pInfo->m_lFrames);
    }
    return pInfo->m_lFrames;
}

void CTS9Distortion::Core(float* pIn, float* pOut, long lFrames, long lChannel)
{
    Run<float>(&m_vChannels[lChannel], 1, &pIn, &pOut, lFrames);
}

template <class V> static float& Lane(V& v, long l)
{
    if constexpr (std::is_same_v<V, float>)
        return v;
    else
        return reinterpret_cast<float*>(&v)[l];
}

template <class V>
void CTS9Distortion::Run(TChannel* pChannels, long lChannels, float* const* ppIn, float* const* ppOut, long lFrames)
{
    TCoeffs const& targets = m_Coeffs;
    std::array<V, kNumCoeffs> coeffs{};
    std::array<V, kNumStates> state{};
    bool bSettled = true;
    for (long c = 0; c < lChannels; ++c) {
        TChannel& channel = pChannels[c];
        if (std::exchange(channel.m_bReset, false)) {
            channel.m_State = {};
            channel.m_Coeffs = targets;
        }
        for (size_t k = 0; k < kNumCoeffs; ++k) {
            // A glide covers a share of the remaining way and would hardly end by itself, so a
            // coefficient within 0.01 % of its target is set to it. The floor of 1e-10 serves
            // targets of 0. One channel still on its way sends the group through the gliding loop.
            if (std::abs(channel.m_Coeffs[k] - targets[k]) <= std::max(std::abs(targets[k]) * 0.0001f, 1e-10f))
                channel.m_Coeffs[k] = targets[k];
            else
                bSettled = false;
            Lane(coeffs[k], c) = channel.m_Coeffs[k];
        }
        for (size_t k = 0; k < kNumStates; ++k)
            Lane(state[k], c) = channel.m_State[k];
    }
    bSettled ? Run<false>(coeffs, state, lChannels, ppIn, ppOut, lFrames)
             : Run<true>(coeffs, state, lChannels, ppIn, ppOut, lFrames);
    for (long c = 0; c < lChannels; ++c) {
        TChannel& channel = pChannels[c];
        float fSum = 0.0f;
        for (size_t k = 0; k < kNumStates; ++k)
            fSum += channel.m_State[k] = Lane(state[k], c);
        for (size_t k = 0; k < kNumCoeffs; ++k)
            channel.m_Coeffs[k] = Lane(coeffs[k], c);
        if (!std::isfinite(fSum))
            channel.m_State = {}; // NaN and infinity don't stay
    }
}

template <class V> static V Gather(float const* const* pp, long i)
{
    if constexpr (std::is_same_v<V, float>)
        return pp[0][i];
    else
        return TFloat4{ pp[0][i], pp[1][i], pp[2][i], pp[3][i] };
}

template <bool bGlides, class V>
void CTS9Distortion::Run(std::array<V, kNumCoeffs>& coeffs, std::array<V, kNumStates>& state, long lChannels,
                         float* const* ppIn, float* const* ppOut, long lFrames) const
{
    constexpr float kGlide = 0.0026043057f, kTiny = 1e-10f; // kGlide: 20 ms at 44.1 kHz, as SmoothingWeight has it
    std::array<V, kNumCoeffs> c = coeffs;
    std::array<V, kNumStates> s = state;
    const float* apIn[4];
    // Gather reads four pointers for TFloat4, so unused lanes borrow the first input; their
    // results are neither written out nor stored.
    for (long l = 0; l < 4; ++l)
        apIn[l] = ppIn[l < lChannels ? l : 0];
    const float fInverse = 1.0f / float(m_iOversampling);
    for (long i = 0; i < lFrames; ++i) {
        if constexpr (bGlides)
            for (size_t k = 0; k < kNumCoeffs; ++k)
                c[k] += kGlide * (m_Coeffs[k] - c[k]);
        const V in = Gather<V>(apIn, i) * c[kInput] + kTiny;
        // The state moves by twice the rise, and low is the midpoint between its old and new
        // values. The coefficient T / (1 + T) belongs to this scheme.
        const V rise = c[kHighPass] * (in - s[kLow]), low = s[kLow] + rise, high = in - low;
        s[kLow] = low + rise;

        // Draws a line from the last high-passed sample to this one. Eight steps from 0 to 0.8
        // give 0, 0.1 and so on up to 0.7; the 0.8 opens the next frame, so kOldHigh changes after
        // the loop.
        const V step = (high - s[kOldHigh]) * fInverse;
        V sum{};
        for (int k = 0; k < m_iOversampling; ++k) {
            const V f0 = (c[kAlias0] * (s[kOldHigh] + float(k) * step) - c[kAlias1] * s[kAliased2]) -
                         c[kAlias2] * s[kAliased1]; // the newest state last: nothing else waits for it
            const V y = f0 + 2.0f * s[kAliased1] + s[kAliased2];
            s[kAliased2] = s[kAliased1];
            s[kAliased1] = f0;
            const V bend = y > 0.0f ? c[kPositive] : -c[kNegative];
            s[kClip] = c[kClipFilter] * (y / (c[kOffset] + bend * y)) + (1.0f - c[kClipFilter]) * s[kClip];
            sum += s[kClip];
        }
        s[kOldHigh] = high;
        s[kLowPassed] += c[kLowPass] * (c[kClean] * in + c[kClipped] * sum * fInverse - s[kLowPassed]);
        // Both shelf weights from HighShelf count on rest being taken before kShelved moves on, so
        // that update waits until the output is made.
        const V rest = s[kLowPassed] - s[kShelved], out = s[kLowPassed] + c[kShelf1] * rest;
        if constexpr (std::is_same_v<V, float>)
            ppOut[0][i] = out;
        else
            for (int l = 0; l < 4; ++l)
                if (l < lChannels)
                    ppOut[l][i] = out[l];
        s[kShelved] += c[kShelf2] * rest;
    }
    coeffs = c;
    state = s;
}

CTS9Simple::CTS9Simple(float fFs, long lChannels, long lMaxFrames)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, lMaxFrames), m_vChannels(size_t(lChannels))
{
    Coefficients(0.0f, 0.0f, fFs);
}

long CTS9Simple::Coefficients(float fDrivedB, float fTonedB, float fFs)
{
    CRangeCheck clamp;
    m_fOffset = GainFromDb(-clamp(fDrivedB, 0.0f, 100.0f));
    fTonedB = clamp(fTonedB, -30.0f, 30.0f);
    fFs = clamp(fFs, 11000.0f, 400000.0f);
    const float fTangent = Tangent(730.0f, fFs);
    m_fHighPass = fTangent / (1.0f + fTangent);
    m_fClipFilter = Weight(3000.0f, fFs);
    m_fLowPass = Weight(1500.0f, fFs);
    std::tie(m_fShelf1, m_fShelf2) = HighShelf(fTonedB, 3000.0f, fFs);
    return clamp.Status();
}

// Fresh states also put the shelf's weights at 0, so the shelf starts flat and glides to its
// targets; the other coefficients apply at once.
void CTS9Simple::Reset() { std::fill(m_vChannels.begin(), m_vChannels.end(), TState()); }

long CTS9Simple::OnProcess(TProcessInfo* pInfo)
{
    Independent_Channel_Processing(pInfo);
    return pInfo->m_lFrames;
}

void CTS9Simple::Core(float* pIn, float* pOut, long lFrames, long lChannel)
{
    // The fixed bends are those CTS9Distortion would get from a = 0.8: (0.8 + 1.01) * 10 and (1.01
    // - 0.8) * 10. Upward the clipper ends near 0.055, downward near 0.48.
    constexpr float kPositive = 18.1f, kNegative = 2.1f, kGlide = 0.001f, kTiny = 1e-10f;
    TState s = m_vChannels[lChannel];
    for (long i = 0; i < lFrames; ++i) {
        const float fIn = pIn[i] + kTiny, fRise = m_fHighPass * (fIn - s.m_fLow), fLow = s.m_fLow + fRise;
        const float fHigh = fIn - fLow;
        s.m_fLow = fLow + fRise;
        s.m_fClip +=
            m_fClipFilter * (fHigh / (m_fOffset + (fHigh > 0.0f ? kPositive : -kNegative) * fHigh) - s.m_fClip);
        s.m_fLowPass += m_fLowPass * (fIn + s.m_fClip - s.m_fLowPass);
        s.m_fShelf1 += kGlide * (m_fShelf1 - s.m_fShelf1);
        s.m_fShelf2 += kGlide * (m_fShelf2 - s.m_fShelf2);
        const float fRest = s.m_fLowPass - s.m_fShelf;
        pOut[i] = s.m_fLowPass + s.m_fShelf1 * fRest;
        s.m_fShelf += s.m_fShelf2 * fRest;
    }
    // A non-finite sum drops the whole state, shelf weights included, so the next block glides in
    // from a flat shelf.
    m_vChannels[lChannel] = std::isfinite(s.m_fLowPass + s.m_fShelf + s.m_fLow + s.m_fClip) ? s : TState();
}
}
