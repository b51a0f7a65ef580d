/*
 * Widens a sound by mixing each channel with a copy of itself whose delay sweeps up and down.
 * OnProcess sets up the glides, the Independent_Channel_Processing calls then run Core for each
 * channel, and the phase and write position advance once afterwards. Core must therefore leave
 * this shared state alone, so that both channels find the same m_lWrite, m_dPhase and m_bStarts.
 */
#include "effects/modulation/Spreader.h"
#include "framework/Smoothing.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>
#include <stdexcept>

inline namespace vxdsp {

static constexpr long kMostDelay = 250;
// Core reaches this limit at 100 % and 0.25 sweeps a second: 5.53 * 100 / 0.25 = 2212.
static constexpr float kMostDepth = 2212.0f; // samples, at full intensity and the lowest rate
static constexpr float kGlideMs = 30.0f;

CSpreader::CSpreader(float fFs, long lInputs, long lOutputs)
    : CBasicFX(fFs, lInputs, lOutputs, nullptr, kPiece), m_fScale(std::max(std::round(fFs / 48000.0f), 1.0f)),
      m_MixGlide(CGlide::Frames(kGlideMs, fFs)), m_vShift(kPiece), m_vTap(kPiece + 2), m_vOld(kPiece)
{
    if (lInputs > lOutputs || lInputs < 1 || lOutputs > 2)
        throw std::invalid_argument("configuration issue");
    // Room for the widest sweep, the longest channel delay, one piece and 16 spare samples: 2212 +
    // 250 + 256 + 16 = 2734 at 48 kHz.
    for (long c = 0; c < lOutputs; ++c)
        m_vChannels.emplace_back(long(m_fScale * kMostDepth) + kMostDelay + kPiece + 16);
}

void CSpreader::Coefficients(long lParam, float fValue)
{
    switch (lParam) {
    case kIntensity: m_fIntensity = fValue; break;
    // Core divides by the rate, so it has to stay above 0.
    case kRate: m_fRate = std::max(fValue, 0.01f); break;
    case kChannelDelay: m_lDelay = std::clamp(long(fValue), 0L, kMostDelay); break;
    case kMix: m_fMix = 0.01f * fValue; break;
    default: break;
    }
}

void CSpreader::Reset()
{
    for (TChannel& channel : m_vChannels) {
        channel.m_Line.Clear();
        channel.m_aTap[0] = channel.m_aTap[1] = 0.0f;
    }
    m_dPhase = 0.0;
    m_bStarts = true;
}

long CSpreader::OnProcess(TProcessInfo* pInfo)
{
    const long lFrames = pInfo->m_lFrames;
    if (m_bStarts) {
        m_MixGlide.JumpTo(m_fMix);
        m_DelayFade.Reset(m_lDelay);
    }
    m_DelayFade.Begin(m_lDelay, CGlide::Frames(kGlideMs, m_fFs));
    m_Mix = m_MixGlide.To(m_fMix, lFrames);
    if (m_lNumInputs == m_lNumOutputs)
        Independent_Channel_Processing(pInfo);
    else
        Independent_Channel_Processing_MonoIn(pInfo);
    m_DelayFade.End(lFrames);
    m_lWrite += lFrames;
    // A sweep up and down takes two periods of the rate
    m_dPhase += 0.5 * double(m_fRate) / double(m_fFs) * double(lFrames);
    m_dPhase -= std::floor(m_dPhase);
    m_bStarts = false;
    return lFrames;
}

void CSpreader::Core(float* pIn, float* pOut, long lFrames, long lChannel)
{
    if (!pIn || !pOut)
        return;
    TChannel& channel = m_vChannels[lChannel];
    channel.m_Line.WriteAtPosition(m_lWrite, pIn, lFrames);

    // A triangle with rounded ends
    const float fPhase = float(m_dPhase) + 0.5f * float(lChannel), fStep = 0.5f * m_fRate / m_fFs;
    float* const pShift = m_vShift.data();
    for (long i = 0; i < lFrames; ++i) {
        // v runs from -0.5 to 0.5, and the cubic flattens both ends: 0.5 gives 0.5 * (1.5 - 0.5) +
        // 0.5 = 1, and -0.5 gives 0. Half a cycle on, v changes its sign, so one channel is
        // longest where the other is shortest.
        const float p = fPhase + fStep * float(int(i) + 1), v = 2.0f * std::abs(p - float(int(p + 0.5f))) - 0.5f;
        pShift[i] = v * (1.5f - 2.0f * v * v) + 0.5f;
    }
    // At a lower rate the delay sweeps farther
    const float fDepth = std::min(5.53f * m_fIntensity / m_fRate, kMostDepth) * m_fScale;
    const float fWeight = SmoothingWeight(52.1f, m_fFs);
    if (m_bStarts)
        channel.m_fDepth = fDepth;
    if (channel.m_fDepth == fDepth) {
        Vec::Scale(pShift, fDepth, pShift, Vec::TLen(lFrames));
    } else {
        float f = channel.m_fDepth;
        for (long i = 0; i < lFrames; ++i)
            pShift[i] *= f += fWeight * (fDepth - f);
        // The smoothing alone would only creep towards the target; this snap lets later blocks
        // take the plain scaling above.
        channel.m_fDepth = std::abs(fDepth - f) < 1e-3f ? fDepth : f;
    }

    float* const pTap = m_vTap.data() + 2;
    const long lDelay = m_DelayFade.Delay(), lOld = m_DelayFade.OldDelay();
    channel.m_Line.ReadDelayed(m_lWrite - lDelay, lDelay, pShift, pTap, lFrames);
    if (m_DelayFade.Fades()) {
        channel.m_Line.ReadDelayed(m_lWrite - lOld, lOld, pShift, m_vOld.data(), lFrames);
        m_DelayFade.Mix(m_vOld.data(), pTap, pTap, lFrames);
    }
    pTap[-1] = channel.m_aTap[0];
    pTap[-2] = channel.m_aTap[1];
    for (long i = 0; i < lFrames; ++i) {
        // The weights add up to 1, so low frequencies keep their level, while half the sample rate
        // is halved: 0.125 - 0.75 + 0.125 = -0.5.
        const float fWet = 0.125f * (pTap[i] + pTap[i - 2]) + 0.75f * pTap[i - 1];
        pOut[i] = pIn[i] + m_Mix.At(i) * (fWet - pIn[i]);
    }
    channel.m_aTap[0] = pTap[lFrames - 1];
    // After a block of a single frame this reads pTap[-1], the last value of the block before, so
    // the history stays in order.
    channel.m_aTap[1] = pTap[lFrames - 2];
}
}
