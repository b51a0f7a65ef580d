/*
 * Rounds 32-bit integer samples to a shorter word after adding noise, in fixed-point arithmetic.
 * Mode checks the request and sets step, mask and filter; Process then sends each sample through
 * one of three routines. NextPowr1 filters its noise, NextPowr2_3 feeds filtered past errors back,
 * and NextHighNoise reads prepared sequences. Reset returns their history and noise positions to
 * the start but keeps the mode. DoPowr1 and DoPowr2_3 do the first two jobs in floating point, on
 * state held by the caller.
 */
#include "effects/mastering/Dithering.h"
#include "platform/Random.h"
#include <algorithm>
#include <cmath>
#include <limits>
#include <memory>
#include <new>
#include <utility>

inline namespace vxdsp {

static constexpr CDithering::POWr1_Struct kPowr1Low = { { 1.564645, 0.7301, -0.411287, -0.25, 0.0233 } },
                                          kPowr1High = { { 2.234, 0.553, 0.528, -0.273, 0.0233 } };
// The first number is the order: c[0] weighs the newest error and c[1] to c[iOrder] the ones
// before it, so order 4 uses five coefficients.
static constexpr CDithering::POWr2_3_Struct kPowr2Low = { 4, { 1.45, -1.25, 0.67, -0.2, 0.06 } },
                                            kPowr2High = { 2, { 2.065, -1.597, 0.445 } },
                                            kPowr3Low = { 8,
                                                          { 2.202739, -3.209792, 3.970114, -4.403745, 3.667517,
                                                            -2.65633, 1.644083, -0.767123, 0.117737 } },
                                            kPowr3High = { 4, { 2.84847, -3.81317, 2.86369, -1.17808, 0.20538 } };

namespace {
// Noise that changes its sign from sample to sample, in eight sequences, and the order in which they follow each other
struct THighNoise
{
    // The full cycle lasts 4096 * 2048 = 8388608 samples, about 190 seconds at 44.1 kHz.
    static constexpr size_t kLength = 4096, kOrder = 2048;
    std::array<std::array<int8_t, kLength>, 8> m_aSequences;
    std::array<uint8_t, kOrder> m_aOrder;

    THighNoise()
    {
        uint32_t u = 1;
        // The fixed start makes the tables the same in every run. The lowest bits of such a
        // generator repeat after few steps, so they are shifted out.
        const auto random = [&u] { return (u = u * 1664525 + 1013904223) >> 8; };
        constexpr int8_t kStart[] = { 3, -16, 37, -66, 92, -115, 126, -127 };
        constexpr uint8_t kFirst[] = { 2, 6, 0, 3, 7, 4, 5, 1, 3, 2, 4, 7, 6, 5, 1, 0 };
        for (auto& sequence : m_aSequences) {
            // Slow noise, because inverting every other sample then moves all of it near Nyquist
            float fSlow = 0.0f, fSlower = 0.0f;
            const uint32_t uPhase = random() % kLength;
            for (size_t i = 0; i < kLength; ++i) {
                fSlow += 0.12f * (float(random() % 2001) - 1000.0f - fSlow);
                fSlower += 0.12f * (fSlow - fSlower);
                const float f = 60.0f * std::sin(0.0245437f * float(i + uPhase)) + 0.35f * fSlower; // period 256
                sequence[i] = int8_t(std::clamp(i % 2 ? -f : f, -127.0f, 127.0f));
            }
        }
        std::copy(std::begin(kStart), std::end(kStart), m_aSequences[0].begin());
        for (size_t i = 0; i < kOrder; i += 8) {
            uint8_t* const p = &m_aOrder[i];
            for (uint8_t k = 0; k < 8; ++k)
                p[k] = k;
            // Shuffles 0 to 7, so each group of eight plays every sequence once; kFirst consists
            // of two such groups and keeps this rule.
            for (size_t k = 7; k > 0; --k)
                std::swap(p[k], p[random() % (k + 1)]);
        }
        std::copy(std::begin(kFirst), std::end(kFirst), m_aOrder.begin());
    }
};
} // namespace
static const THighNoise& HighNoise()
{
    static const THighNoise noise;
    return noise;
}

CDithering::CDithering(int iChannel) : m_iChannel(iChannel), m_uSeed(uint32_t(iChannel)) {}

int CDithering::Supported(int iBits, int iType, int iRate)
{
    // The rate is checked last, so kBadRate means that type and bits were acceptable.
    if (iType < kPowr1 || iType > kHighNoise)
        return kBadType;
    const bool bHigh = iType == kHighNoise;
    if (bHigh ? iBits != 16 : iBits < 8 || iBits > 24)
        return kBadBits;
    return iRate < 44000 || iRate > (bHigh ? 50000 : 98000) ? kBadRate : kFine;
}

int CDithering::Mode(int iBits, int iType, int iRate)
{
    if (const int iResult = Supported(iBits, iType, iRate)) {
        if (iResult == kBadRate)
            m_iType = 0; // no dither, rather than what was chosen before
        return iResult;
    }
    if (iType != m_iType || iBits != m_iBits) { // errors of another word length would be far too large
        m_llFeedback = 0;
        m_aErrors = {};
    }
    m_iType = iType;
    m_iBits = iBits;
    // For 16 bits this is 32768, half of a step of 65536, and the mask is 0xFFFF0000. Adding the
    // half before masking rounds to the nearest step.
    m_llHalfStep = 0x40000000 >> (iBits - 1);
    m_iMask = int32_t(0xFFFFFFFFu << (32 - iBits));
    const bool bLow = iRate < 60000;
    if (iType == kPowr1) {
        POWr1_Struct filter = bLow ? kPowr1Low : kPowr1High;
        LoadPOW1(&filter);
    } else if (iType != kHighNoise) {
        POWr2_3_Struct filter = iType == kPowr2 ? bLow ? kPowr2Low : kPowr2High : bLow ? kPowr3Low : kPowr3High;
        LoadPOW2_3(&filter);
    } else
        HighNoise(); // made now, not while it plays
    return kFine;
}

// Each accepted Mode call for kPowr1 loads the built-in filter again, so a caller's own filter has
// to be loaded after it.
void CDithering::LoadPOW1(POWr1_Struct* p)
{
    for (size_t i = 0; i < 5; ++i)
        m_aPowr1[i] = int64_t(p->c[i] * double((1 << 29) - 1));
}
void CDithering::LoadPOW2_3(POWr2_3_Struct* p)
{
    m_iOrder = std::clamp(p->iOrder, 0, 8);
    for (size_t i = 0; i < 9; ++i)
        m_aPowr23[i] = int64_t(p->c[i] * double((1 << 28) - 1));
}

void CDithering::Reset()
{
    m_llFeedback = 0;
    m_aErrors = {};
    m_uSeed = uint32_t(m_iChannel);
    m_uDriver = m_uPosition = 0;
}

int64_t CDithering::Noise()
{
    m_uSeed = m_uSeed * 1664525 + 32767;
    return int32_t(m_uSeed) >> m_iBits;
}
int32_t CDithering::Shorten(int64_t ll) const
{
    // Clamped before the mask, so that loud input stops at the highest step, 0x7FFF0000 for 16
    // bits, and does not wrap.
    return int32_t(std::clamp<int64_t>(ll, INT32_MIN, INT32_MAX)) & m_iMask;
}

int32_t CDithering::NextPowr1(int32_t iIn)
{
    const auto times = [](int64_t c, int64_t x) { return (c * x) >> 29; };
    const int iShift = 32 - m_iBits;
    // The input does not enter v: only noise passes through the filter and its feedback, and
    // m_aErrors holds two filter states here rather than errors. The clamp on xNew keeps its
    // products with the built-in coefficients within 64 bits.
    const int64_t v = Noise() - m_llFeedback, x1 = m_aErrors[0], x2 = m_aErrors[1],
                  xNew = std::clamp<int64_t>(v + times(m_aPowr1[2], x1) + times(m_aPowr1[3], x2), INT32_MIN, INT32_MAX),
                  y = times(m_aPowr1[0], xNew) + times(m_aPowr1[1], x1);
    // The squared term is divided by one step, 2^iShift, so that the curve is the same at every
    // word length.
    m_llFeedback = y - times(m_aPowr1[4], (std::abs(y) * y) >> iShift);
    m_aErrors[0] = xNew;
    m_aErrors[1] = x1;
    return Shorten(iIn + m_llHalfStep + v);
}

int32_t CDithering::NextPowr2_3(int32_t iIn)
{
    const int64_t d = std::clamp<int64_t>(iIn - m_llFeedback, INT32_MIN, INT32_MAX), llNoise = Noise() + Noise();
    const int32_t iOut = Shorten(m_llHalfStep + llNoise + d);
    // Where the output clips, the error would have no limit
    const int64_t llError = std::clamp<int64_t>(iOut - d, -8 * m_llHalfStep, 8 * m_llHalfStep);
    // The sum is taken before llError joins the history, so m_aErrors[0] is still the previous
    // sample's error.
    int64_t llSum = m_aPowr23[0] * llError;
    for (size_t i = 0; i < size_t(m_iOrder); ++i)
        llSum += m_aPowr23[i + 1] * m_aErrors[i];
    m_llFeedback = llSum >> 28;
    std::copy_backward(m_aErrors.begin(), m_aErrors.end() - 1, m_aErrors.end());
    m_aErrors[0] = llError;
    return iOut;
}

int32_t CDithering::NextHighNoise(int32_t iIn)
{
    const THighNoise& noise = HighNoise();
    // The channel number shifts the choice, so up to eight neighbouring channels that run in step
    // play different sequences.
    const size_t uSequence = (size_t(m_iChannel) + noise.m_aOrder[m_uDriver]) % 8;
    const int64_t llNoise = noise.m_aSequences[uSequence][m_uPosition];
    if (++m_uPosition == THighNoise::kLength) {
        m_uPosition = 0;
        m_uDriver = (m_uDriver + 1) % THighNoise::kOrder;
    }
    // A 16-bit step is 65536 here, so a noise value of 32 moves the sample by one step and 127 by
    // almost four. The scaling is fixed because Supported lets only 16 bits through for this kind.
    return Shorten(iIn + m_llHalfStep + (1 << 10) + llNoise * (1 << 11));
}

void CDithering::Process(int* pIn, int* pOut, int iFrames, int iStride)
{
    // With a stride of 2, indices 0, 2, 4 and so on are handled, and the samples between them are
    // left alone.
    for (int i = 0; i < iFrames * iStride; i += iStride)
        pOut[i] = m_iType == kPowr1       ? NextPowr1(pIn[i])
                  : m_iType == kHighNoise ? NextHighNoise(pIn[i])
                  : m_iType != 0          ? NextPowr2_3(pIn[i])
                                          : pIn[i];
}

static double RandomHalfStep() { return double(PlatformRandom32()) * 0x1p-32 - 0.5; }
static double WholeStep(double d) { return std::clamp(std::floor(d + 0.5), -128.0, 127.0); }

// Works like NextPowr1 with a step of 1. pState carries the filter from call to call, so each
// stream needs its own.
void CDithering::DoPowr1(POWr1_Struct* p, POWr1_State_Struct* pState, double dIn, double& dOut)
{
    const double v = RandomHalfStep() - pState->feedback, x = v + p->c[2] * pState->x1 + p->c[3] * pState->x2,
                 y = p->c[0] * x + p->c[1] * pState->x1;
    pState->feedback = y - p->c[4] * std::abs(y) * y;
    pState->x2 = std::exchange(pState->x1, x);
    dOut = WholeStep(dIn + v);
}

void CDithering::DoPowr2_3(POWr2_3_Struct* p, POWr2_3_State_Struct* pState, double dIn, double& dOut)
{
    // This clamp also limits the error: the two noises add at most 1 and the rounding 0.5, so
    // dError stays within 1.5 and needs no limit of its own.
    const double d = std::clamp(dIn - pState->feedback, -128.0, 127.0);
    dOut = WholeStep(d + RandomHalfStep() + RandomHalfStep());
    const double dError = dOut - d;
    pState->feedback = p->c[0] * dError;
    for (int i = 0; i < std::clamp(p->iOrder, 0, 8); ++i)
        pState->feedback += p->c[i + 1] * pState->e[i];
    std::copy_backward(pState->e, pState->e + 7, pState->e + 8);
    pState->e[0] = dError;
}

CDithering* VXDSPDitheringService::Create(int iChannel) { return new (std::nothrow) CDithering(iChannel); }
int VXDSPDitheringService::Supported(int iBits, int iType, int iRate)
{
    return CDithering::Supported(iBits, iType, iRate);
}
}
