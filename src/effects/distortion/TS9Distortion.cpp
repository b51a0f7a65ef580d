#include "effects/distortion/TS9Distortion.h"
#include "dsp/RangeCheck.h"
#include "dsp/Units.h"
#include <algorithm>
#include <cmath>
#include <tuple>
#include <utility>

// Of one-pole low-passes
static float Weight(float fHz, float fFs) { return float(-std::expm1(-2.0 * M_PI * double(fHz) / double(fFs))); }

// Above half the rate a tangent changes its sign and the filter its stability
static float Tangent(float fHz, float fFs) { return std::tan(float(M_PI) * std::min(fHz / fFs, 0.49f)); }

static std::pair<float, float> HighShelf(float fGaindB, float fHz, float fFs)
{
    const float fGain = GainFromDb(fGaindB), f = 1.0f / (1.0f + Tangent(fHz * std::min(fGain, 1.0f), fFs));
    return { f * (fGain - 1.0f), 1.0f - 2.0f * f };
}

CTS9Distortion::CTS9Distortion(float fFs, long lChannels, long lMaxFrames, bool bLowOversampling)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, lMaxFrames), m_iOversampling(bLowOversampling ? 2 : 8),
      m_vChannels(size_t(lChannels))
{}

long CTS9Distortion::Coefficients(float fClipDrivedB, float fClipToneHz, float fClipSymmetryPercent, float fMixPercent,
                                  float fClipFilterHz, float fLowPassHz, float fHighShelfGaindB, float fHighShelfHz,
                                  float fInputGaindB, float fOutputGaindB, float fFs)
{
    CRangeCheck clamp;
    fClipDrivedB = clamp(fClipDrivedB, 0.0f, 100.0f);
    for (float* pHz : { &fClipToneHz, &fClipFilterHz, &fLowPassHz, &fHighShelfHz })
        *pHz = clamp(*pHz, 20.0f, 20000.0f);
    fClipSymmetryPercent = clamp(fClipSymmetryPercent, -100.0f, 100.0f);
    fMixPercent = clamp(fMixPercent, 0.0f, 100.0f);
    fHighShelfGaindB = clamp(fHighShelfGaindB, -30.0f, 30.0f);
    fFs = clamp(fFs, 11000.0f, 400000.0f);

    const float fFsOver = fFs * float(m_iOversampling);
    TCoeffs c;
    c[kInput] = GainFromDb(fInputGaindB);
    c[kOffset] = GainFromDb(-fClipDrivedB);
    const float fSkew = std::sqrt(std::abs(fClipSymmetryPercent * 0.01f));
    const float a = std::copysign(1.05f * (1.0f - 1.0f / (20.0f * fSkew * fSkew * fSkew + 1.0f)), fClipSymmetryPercent);
    c[kPositive] = (a + 1.01f) * 10.0f;
    c[kNegative] = (1.01f - a) * 10.0f;
    const float fTone = Tangent(fClipToneHz, fFs);
    c[kHighPass1] = fTone / (1.0f + fTone);
    c[kHighPass2] = 2.0f * c[kHighPass1] - 1.0f;
    c[kClipFilter] = Weight(fClipFilterHz, fFsOver);
    c[kLowPass] = Weight(fLowPassHz, fFs);
    std::tie(c[kShelf1], c[kShelf2]) = HighShelf(fHighShelfGaindB, fHighShelfHz, fFs);
    const float fOutput = GainFromDb(fOutputGaindB), fMix = fMixPercent * 0.01f;
    c[kClean] = (1.0f - fMix) * fOutput;
    c[kClipped] = fOutput * fMix * std::sqrt(std::min(c[kPositive], c[kNegative])) * 0.315f;
    const float t = 1.0f / Tangent(10000.0f, fFsOver), t1 = 1.2872f * t, t2 = 0.4142f * t * t;
    c[kAlias0] = 1.0f / (1.0f + t1 + t2);
    c[kAlias1] = (1.0f - t1 + t2) * c[kAlias0];
    c[kAlias2] = 2.0f * (1.0f - t2) * c[kAlias0];
    m_Coeffs = c;
    return clamp.Status();
}

void CTS9Distortion::Reset()
{
    for (TChannel& channel : m_vChannels)
        channel.m_bReset = true;
}

long CTS9Distortion::OnProcess(TProcessInfo* pInfo)
{
    Independent_Channel_Processing(pInfo);
    return pInfo->m_lFrames;
}

void CTS9Distortion::Core(float* pIn, float* pOut, long lFrames, long lChannel)
{
    TCoeffs const& targets = m_Coeffs;
    TChannel& channel = m_vChannels[size_t(lChannel)];
    if (std::exchange(channel.m_bReset, false)) {
        channel.m_State = {};
        channel.m_Coeffs = targets;
    }
    bool bSettled = true;
    for (size_t k = 0; bSettled && k < kNumCoeffs; ++k) {
        bSettled = std::abs(channel.m_Coeffs[k] - targets[k]) <= std::max(std::abs(targets[k]) * 0.0001f, 1e-10f);
        if (bSettled)
            channel.m_Coeffs[k] = targets[k];
    }
    bSettled ? Run<false>(channel, targets, pIn, pOut, lFrames) : Run<true>(channel, targets, pIn, pOut, lFrames);
    if (!std::isfinite(channel.m_State.m_fLowPass + channel.m_State.m_fShelf + channel.m_State.m_fHighPass +
                       channel.m_State.m_fClip))
        channel.m_State = {}; // a damaged input doesn't stay
}

template <bool bGlides>
void CTS9Distortion::Run(TChannel& channel, TCoeffs const& targets, float const* pIn, float* pOut, long lFrames) const
{
    constexpr float kGlide = 0.0026043057f, kTiny = 1e-10f;
    TCoeffs c = channel.m_Coeffs;
    TState s = channel.m_State;
    const float fInverse = 1.0f / float(m_iOversampling);
    for (long i = 0; i < lFrames; ++i) {
        if constexpr (bGlides)
            for (size_t k = 0; k < kNumCoeffs; ++k)
                c[k] += kGlide * (targets[k] - c[k]);
        const float fIn = pIn[i] * c[kInput] + kTiny;
        const float w = fIn - c[kHighPass2] * s.m_fHighPass;
        const float fHigh = fIn - c[kHighPass1] * (s.m_fHighPass + w);
        s.m_fHighPass = w;

        const float fStep = (fHigh - s.m_fOldHigh) * fInverse;
        float fSum = 0.0f;
        for (int k = 0; k < m_iOversampling; ++k) {
            const float f0 = (c[kAlias0] * (s.m_fOldHigh + float(k) * fStep) - c[kAlias1] * s.m_fAlias2) -
                             c[kAlias2] * s.m_fAlias1; // the newest last: nothing else waits for it
            const float y = f0 + 2.0f * s.m_fAlias1 + s.m_fAlias2;
            s.m_fAlias2 = s.m_fAlias1;
            s.m_fAlias1 = f0;
            s.m_fClip = c[kClipFilter] * (y / (c[kOffset] + (y > 0.0f ? c[kPositive] : -c[kNegative]) * y)) +
                        (1.0f - c[kClipFilter]) * s.m_fClip;
            fSum += s.m_fClip;
        }
        s.m_fOldHigh = fHigh;
        s.m_fLowPass += c[kLowPass] * (c[kClean] * fIn + c[kClipped] * fSum * fInverse - s.m_fLowPass);
        const float fShelf = c[kShelf1] * s.m_fLowPass - c[kShelf2] * s.m_fShelf;
        pOut[i] = s.m_fLowPass + (fShelf - s.m_fShelf);
        s.m_fShelf = fShelf;
    }
    channel.m_Coeffs = c;
    channel.m_State = s;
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

void CTS9Simple::Reset() { std::fill(m_vChannels.begin(), m_vChannels.end(), TState()); }

long CTS9Simple::OnProcess(TProcessInfo* pInfo)
{
    Independent_Channel_Processing(pInfo);
    return pInfo->m_lFrames;
}

void CTS9Simple::Core(float* pIn, float* pOut, long lFrames, long lChannel)
{
    constexpr float kPositive = 18.1f, kNegative = 2.1f, kGlide = 0.001f, kTiny = 1e-10f;
    TState s = m_vChannels[size_t(lChannel)];
    for (long i = 0; i < lFrames; ++i) {
        const float fIn = pIn[i] + kTiny, w = fIn - (2.0f * m_fHighPass - 1.0f) * s.m_fHighPass;
        const float fHigh = fIn - m_fHighPass * (s.m_fHighPass + w);
        s.m_fHighPass = w;
        s.m_fClip +=
            m_fClipFilter * (fHigh / (m_fOffset + (fHigh > 0.0f ? kPositive : -kNegative) * fHigh) - s.m_fClip);
        s.m_fLowPass += m_fLowPass * (fIn + s.m_fClip - s.m_fLowPass);
        s.m_fShelf1 += kGlide * (m_fShelf1 - s.m_fShelf1);
        s.m_fShelf2 += kGlide * (m_fShelf2 - s.m_fShelf2);
        const float fShelf = s.m_fShelf1 * s.m_fLowPass - s.m_fShelf2 * s.m_fShelf;
        pOut[i] = s.m_fLowPass + (fShelf - s.m_fShelf);
        s.m_fShelf = fShelf;
    }
    m_vChannels[size_t(lChannel)] = std::isfinite(s.m_fLowPass + s.m_fShelf + s.m_fHighPass + s.m_fClip) ? s : TState();
}
