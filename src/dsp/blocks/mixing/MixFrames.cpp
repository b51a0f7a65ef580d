/*
 * Mixes in tiles of 8 or 32 frames. Mix walks through the control blocks and tracks how far each
 * tile lies between the block's two gains; MixTile turns that into a gain for each frame, sums all
 * inputs and only then writes. A tile's outputs may therefore be its inputs. MixFrames chooses the
 * variant by the number of outputs and by whether gains move.
 */
#include "dsp/blocks/mixing/MixFrames.h"
#include <algorithm>

inline namespace vxdsp {

// Writes only the first lCount lanes, so what lies behind the last frame stays untouched.
static inline void StoreSome(float* p, long lStride, long lCount, TFloat8 v)
{
    if (lStride == 1 && lCount == 8)
        return Store8(p, v);
#pragma GCC unroll 8
    for (long i = 0; i < 8; ++i)
        if (i < lCount)
            p[i * lStride] = v[i];
}

// Mixes kVectors times 8 frames, or lCount frames of one vector. The sums stay in registers until every input is in.
// vWay: how far the first eight frames are from gain lBlock to the next one, 0 to 1.
template <size_t kOutputs, long kVectors, bool kMoving>
[[gnu::always_inline]] static inline void MixTile(std::span<const TMixInput> inputs, long lRow,
                                                  std::span<float* const> outputs, long lFirst, long lStride,
                                                  long lCount, long lBlock, TFloat8 vWay, float fWayOf8, float fImpose)
{
    TFloat8 aavSum[kOutputs][kVectors];
#pragma GCC unroll 8
    for (auto& avSum : aavSum)
#pragma GCC unroll 8
        for (TFloat8& vSum : avSum)
            vSum = TFloat8{};
    for (const TMixInput& in : inputs) {
        TFloat8 avGain[kOutputs], avStep[kOutputs];
        for (size_t j = 0; j < kOutputs; ++j) {
            // The variant for 8 outputs serves three or more. With 5 outputs, rows 5 to 7 repeat
            // row 4, so nothing behind the table is read; their sums are dropped below.
            const float* pGain = in.m_pGains + long(kOutputs > 2 ? std::min(j, outputs.size() - 1) : j) * lRow + lBlock;
            avGain[j] = Splat8(pGain[0]);
            if (kMoving) {
                const TFloat8 vChange = Splat8(pGain[1] - pGain[0]);
                avGain[j] += vChange * vWay;
                avStep[j] = vChange * fWayOf8;
            }
        }
        for (long i = 0; i < kVectors; ++i) {
            const TFloat8 vIn = LoadSome(in.m_pIn + lFirst + 8 * i, lStride, lCount);
            for (size_t j = 0; j < kOutputs; ++j) {
                aavSum[j][i] += avGain[j] * vIn;
                if (kMoving)
                    avGain[j] += avStep[j];
            }
        }
    }
#pragma GCC unroll 8
    for (size_t j = 0; j < kOutputs; ++j) {
        if (kOutputs > 2 && j == outputs.size())
            break;
        float* pOut = outputs[j] + lFirst;
#pragma GCC unroll 8
        // At fImpose 0 the old content isn't even read: 0 times a leftover NaN or infinity would
        // be NaN.
        for (long i = 0; i < kVectors; ++i, pOut += 8)
            StoreSome(pOut, lStride, lCount,
                      fImpose == 0.0f ? aavSum[j][i] : aavSum[j][i] + fImpose * LoadSome(pOut, lStride, lCount));
    }
}

template <size_t kOutputs, bool kMoving>
static void Mix(std::span<const TMixInput> inputs, long lRow, std::span<float* const> outputs, const TMixFrames& frames,
                float fImpose)
{
    const long lStride = frames.m_lStride, lBlock = frames.m_lBlock;
    long lFirst = frames.m_lFirst, lLeft = frames.m_lFrames, lInBlock = 0, lLast = 0, k = -1;
    float fWay = 0.0f;
    TFloat8 vFirstWay = {}, vWay = {};
    while (lLeft > 0) {
        if (lInBlock == 0) {
            // A shorter last block still glides the whole way to its end gain, because fWay comes
            // from its real length. lBlock must be at least 1, or the loop wouldn't advance.
            lInBlock = std::min(lBlock, lLeft);
            ++k;
            if (lInBlock != lLast) { // a division for each block would hold up everything else
                lLast = lInBlock;
                fWay = 1.0f / float(lInBlock);
                vFirstWay = kCountTo8 * fWay;
            }
            vWay = vFirstWay;
        }
        // A block of 100 adjacent frames with two outputs goes as 32, 32, 32 and 4; with three
        // outputs it goes as twelve times 8, then 4.
        const bool bWide = kOutputs <= 2 && lStride == 1 && lInBlock >= 32;
        const long n = bWide ? 32 : std::min(lInBlock, 8L);
        if (bWide)
            MixTile<kOutputs, 4, kMoving>(inputs, lRow, outputs, lFirst, 1, 8, k, vWay, 8.0f * fWay, fImpose);
        else
            MixTile<kOutputs, 1, kMoving>(inputs, lRow, outputs, lFirst, lStride, n, k, vWay, 0.0f, fImpose);
        lFirst += n * lStride;
        lInBlock -= n;
        lLeft -= n;
        vWay += float(n) * fWay;
    }
}

void MixFrames(std::span<const TMixInput> inputs, long lRow, std::span<float* const> outputs, const TMixFrames& frames,
               float fImpose, bool bStill)
{
    // With no inputs and any other fImpose the outputs still have to be scaled, or cleared at 0.
    if (inputs.empty() && fImpose == 1.0f)
        return;
    const auto pMix = outputs.size() == 1   ? (bStill ? Mix<1, false> : Mix<1, true>)
                      : outputs.size() == 2 ? (bStill ? Mix<2, false> : Mix<2, true>)
                                            : (bStill ? Mix<8, false> : Mix<8, true>);
    pMix(inputs, lRow, outputs, frames, fImpose);
}
}
