/*
 * Makes noise from a linear congruential sequence whose values can be held for a random number of
 * frames, longer as the dirt rises. Generate goes through the control blocks, takes the hold from
 * HoldScale and a level correction from RateGain, and fills sixteen frames at a time where nothing
 * is held. Hold and random state carry over between calls, while Start goes back to the seed, so
 * strikes with equal settings repeat the same noise. m_Filter gets its settings here, but Generate
 * writes the noise unfiltered.
 */
#include "instruments/drumlin/PercNoise.h"
#include "platform/Random.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

char const* const CPercNoise::FilterModeStr[kNumFilterModes] = { "byp", "LP", "HP", "BP" };
// In the order of FilterModeStr; m_lFilterMode is the index into this table, and so is
// kHighPassMode.
static constexpr long kFilterModes[CPercNoise::kNumFilterModes] = { CStateVarTV::kThrough, CStateVarTV::kLowPass,
                                                                    CStateVarTV::kHighPass, CStateVarTV::kBandPass };
static constexpr long kHighPassMode = 2;
static constexpr float kHighPassLimit = 0.9f, kLimitBelowFs = 50000.0f; // nearer to Nyquist the filter would ring
static constexpr float kLongestHold = 0.005f;                           // seconds, as the mean

namespace {
// Sixteen values of the sequence at once, each of which uses two of its states: a state is the first one times a factor
// plus an offset
struct TNoiseRun
{
    static constexpr int kLength = 16;
    // Begins with factor 1 and offset 0, which leave a state unchanged. Value i uses the state
    // after 2 * i + 1 steps; the step skipped after it stands for the second random() that
    // Generate draws for the hold. The last pair jumps all 32 steps.
    constexpr TNoiseRun()
    {
        uint32_t a = 1, c = 0;
        for (int i = 0; i < kLength; ++i) {
            Advance(a, c);
            m_aFactor[i] = a;
            m_aOffset[i] = c;
            Advance(a, c);
        }
        m_uLastFactor = a;
        m_uLastOffset = c;
    }
    static constexpr void Advance(uint32_t& a, uint32_t& c)
    {
        a *= 1664525u;
        c = c * 1664525u + 1013904223u;
    }
    uint32_t m_aFactor[kLength] = {}, m_aOffset[kLength] = {}, m_uLastFactor = 0, m_uLastOffset = 0;
};
} // namespace
static constexpr TNoiseRun kRun;

CPercNoise::CPercNoise(CProcData& procData) : CGen(procData), m_pOutput(m_pDummyBuf), m_Filter(procData, 1)
{
    m_Random.m_uState = PlatformRandom32() & 0x7FFFFFFF;
}

void CPercNoise::SetOutput(long lIndex, float* pBuffer)
{
    if (lIndex == 0)
        m_pOutput = Out(pBuffer);
}

void CPercNoise::SetModulation(long lIndex, float* pBuffer)
{
    if (lIndex == 3)
        m_pDirtMod = In(pBuffer);
    else if (lIndex == 0)
        m_pCutoffMod = pBuffer;
}

void CPercNoise::Reset()
{
    // Makes Generate draw a new value at once; m_fHeld can stay, as it is only used while a hold
    // lasts.
    m_lHold = 0;
    m_Filter.Reset();
}

void CPercNoise::Start()
{
    Reset();
    m_Random.m_uState = m_uSeed;
}

void CPercNoise::SetFilterMode(long lMode)
{
    if (lMode < 0 || lMode >= kNumFilterModes)
        return;
    m_lFilterMode = lMode;
    m_Filter.SetMode(kFilterModes[lMode]);
    // Applied again because the limit depends on the mode just stored. m_fCutoff keeps the
    // unlimited value, so a cutoff of 1 that is 0.9 in high-pass at 44.1 kHz returns to 1 in
    // low-pass.
    SetCutoff(m_fCutoff);
}

void CPercNoise::SetCutoff(float f)
{
    m_fCutoff = f;
    const bool bLimit = m_lFilterMode == kHighPassMode && m_pProcData.m_fFs < kLimitBelowFs;
    m_Filter.SetCutoff(bLimit ? std::min(f, kHighPassLimit) : f);
}

float CPercNoise::HoldScale(long lControlBlock) const
{
    // Squared below, so low dirt is finely graded: at 48 kHz, 1 gives 240 frames, but 0.5 gives
    // 60.
    const float x = std::clamp(m_fDirt + m_pDirtMod[lControlBlock], 0.0f, 1.0f);
    return m_pProcData.m_fFs * kLongestHold * x * x;
}

// Above 48 kHz, part of the noise lies where it can't be heard: the gain makes up for that. Values that are held for
// longer have less of it there.
float CPercNoise::RateGain(float fHoldScale) const
{
    constexpr float kReference = 48000.0f;
    const float fFs = m_pProcData.m_fFs;
    if (fFs <= kReference)
        return 1.0f;
    const auto seconds = [=](float fRate) { // the mean duration of a value
        const float fFrames = fHoldScale * fRate / fFs;
        // A value lasts one frame plus its hold, and cutting the hold to whole frames costs half a
        // frame on average, hence + 0.5. At 96 kHz without hold the gain is the root of 2, about
        // 1.41; with a scale of 120 it is about 1.002.
        return (fFrames < 0.5f ? 1.0f : fFrames + 0.5f) / fRate;
    };
    return std::sqrt(seconds(kReference) / seconds(fFs));
}

void CPercNoise::Generate()
{
    const long lFrames = m_pProcData.m_lFrames, lBlock = m_pProcData.m_lControlBlockSize;
    TRandomSequence random = m_Random;
    float fHeld = m_fHeld;
    long lHold = m_lHold;
    for (long lStart = 0, k = 0; lStart < lFrames; lStart += lBlock, ++k) {
        const long lEnd = std::min(lStart + lBlock, lFrames);
        const float fScale = HoldScale(k);
        for (long i = lStart; i < lEnd;) {
            if (lHold > 0) {
                // A hold may be longer than the block; the rest of it goes on in the next block or
                // call.
                const long n = std::min(lHold, lEnd - i);
                std::fill_n(m_pOutput + i, n, fHeld);
                lHold -= n;
                i += n;
            } else if (fScale < 0.5f && lEnd - i >= TNoiseRun::kLength) { // every frame has a value of its own
                // Below 0.5 the hold would always be cut to 0 frames, so none needs to be drawn.
                // The products rely on unsigned wrap-around.
                const uint32_t u = random.m_uState;
                for (int j = 0; j < TNoiseRun::kLength; ++j)
                    m_pOutput[i + j] = float(int32_t(u * kRun.m_aFactor[j] + kRun.m_aOffset[j])) * 0x1p-31f;
                random.m_uState = u * kRun.m_uLastFactor + kRun.m_uLastOffset;
                i += TNoiseRun::kLength;
            } else {
                m_pOutput[i++] = fHeld = random();
                // Counts the frames after this one: a scale of 60 gives 0 to about 120 more.
                lHold = long(fScale * (1.0f + random()));
            }
        }
        // Scales the output and not fHeld, or a value held into the next block would get the gain
        // twice.
        if (const float fGain = RateGain(fScale); fGain != 1.0f)
            for (long i = lStart; i < lEnd; ++i)
                m_pOutput[i] *= fGain;
    }
    m_Random = random;
    m_fHeld = fHeld;
    m_lHold = lHold;
}

// Draws a random walk, whose steps are the noise's values
void CPercNoise::GetGraphData(float* pBuffer, long lPoints) const
{
    // A sequence of its own, so drawing doesn't disturb the noise that plays.
    TRandomSequence random{ m_uSeed };
    float f = 0.0f;
    for (long i = 0, lHold = 0; i < lPoints; ++i, --lHold) {
        if (lHold <= 0) {
            const float fStep = random();
            // A step that would leave -1 to 1 is taken the other way: 0.7 plus 0.5 would be 1.2,
            // so the walk goes to 0.2.
            f += std::abs(f + fStep) > 1.0f ? -fStep : fStep;
            lHold = long(m_fDirt * (1.0f + random())) + 1;
        }
        pBuffer[i] = 0.5f * f;
    }
}
}
