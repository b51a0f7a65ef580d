/*
 * Holds responses and input as spectra of segments and multiplies them, so that long convolutions
 * stay cheap. TFIRResponse::Set cuts a response into segments; CFIRHistory keeps the last two
 * segments of samples and a ring of their spectra. Add comes first, then Transform once the
 * segment is full, then NextSegment, which gives up the older half that Transform reads. AddHead
 * computes the first response segment from samples, AddSpectrum sums products of spectra, and
 * AddSegment turns the sum back into samples.
 */
#include "dsp/filters/FIRSegments.h"
#include "platform/Lanes.h"
#include "platform/Memory.h"
#include <algorithm>
#include <cstring>

inline namespace vxdsp {

static constexpr long kBins = kFIRSegment; // packed: the first holds 0 Hz and Nyquist
static constexpr long kGroup = 16;         // floats of 8 bins

// Rounds up, and counts an empty response as one segment.
static long Segments(long lTaps) { return std::max((lTaps + kFIRSegment - 1) / kFIRSegment, 1L); }

// Transforms two segments of samples into place lSegment of a table with lSegments spectra
static void TransformInto(const float* pTime, float fScale, float* pSplit, CLibFFT& fft, float* pTable, long lSegment,
                          long lSegments)
{
    const DSPSplitComplex split = { pSplit, pSplit + kBins };
    for (long i = 0; i < kBins; ++i) {
        split.re[i] = pTime[2 * i] * fScale;
        split.im[i] = pTime[2 * i + 1] * fScale;
    }
    fft.FwdFFT_R_IP(&split, kFIROrder);
    for (long g = 0; g < kBins / 8; ++g) {
        // The same 8 bins of all segments lie side by side, so AddSpectrum reads memory in order.
        // With 4 segments, group 2 of segment 1 starts at float (2 * 4 + 1) * 16 = 144. The place
        // depends on lSegments, so reader and writer must use the same count.
        float* p = pTable + (g * lSegments + lSegment) * kGroup;
        Store8(p, Load8(split.re + 8 * g));
        Store8(p + 8, Load8(split.im + 8 * g));
    }
}

TFIRResponse::TFIRResponse(long lLongest) : m_vHead(size_t(kFIRSegment))
{
    if (lLongest > kFIRDirect)
        m_vSpectra.Allocate(size_t(Segments(lLongest) * 2 * kBins));
}

void TFIRResponse::Set(const float* pTaps, long lLength, CLibFFT& fft)
{
    m_lLength = lLength;
    m_lSegments = Segments(lLength);
    // The zeros behind a short response are needed: AddTaps takes taps in pairs and may read past
    // the last one.
    m_vHead.Clear();
    std::copy_n(pTaps, std::min(lLength, kFIRSegment), m_vHead.data());
    if (IsDirect())
        return;
    alignas(64) float aTime[2 * kFIRSegment] = {}, aSplit[2 * kBins];
    for (long s = 0; s < m_lSegments; ++s) {
        const long lTaps = std::min(lLength - s * kFIRSegment, kFIRSegment);
        // Clears what the previous segment left behind a shorter last one. The second half of
        // aTime stays zero, which leaves the second half of each product free of wraparound.
        std::fill_n(std::copy_n(pTaps + s * kFIRSegment, lTaps, aTime), kFIRSegment - lTaps, 0.0f);
        // The transforms there and back scale by four times their length
        TransformInto(aTime, 1.0f / float(8 * kFIRSegment), aSplit, fft, m_vSpectra.data(), s, m_lSegments);
    }
}

void CFIRHistory::Setup(long lLongest)
{
    // The previous and the present segment, and room for AddHead to read past the frames that are
    // there.
    m_vTime.Allocate(2 * kFIRSegment + 32);
    if (lLongest <= kFIRDirect)
        return;
    m_lSegments = Segments(lLongest);
    m_vSpectra.Allocate(size_t(m_lSegments * 2 * kBins));
    m_vScratch.Allocate(2 * kBins);
}

void CFIRHistory::Clear()
{
    m_vTime.Clear();
    m_vSpectra.Clear();
}

void CFIRHistory::TickleMemory() const
{
    TickleMemoryRange(m_vTime.data(), m_vTime.size() * sizeof(float));
    TickleMemoryRange(m_vSpectra.data(), m_vSpectra.size() * sizeof(float));
}

void CFIRHistory::Add(const float* pIn, long lStride, long lPos, long lFrames)
{
    float* p = m_vTime.data() + kFIRSegment + lPos;
    for (long i = 0; i < lFrames; ++i)
        p[i] = pIn[i * lStride];
}

void CFIRHistory::Transform(CLibFFT& fft)
{
    if (!m_lSegments)
        return;
    // The ring runs backwards, with 4 segments 3, 2, 1, 0 and 3 again. From m_lNewest upwards the
    // spectra thus get older, in the order in which the response's segments apply.
    m_lNewest = (m_lNewest ? m_lNewest : m_lSegments) - 1;
    TransformInto(m_vTime.data(), 1.0f, m_vScratch.data(), fft, m_vSpectra.data(), m_lNewest, m_lSegments);
}

void CFIRHistory::NextSegment()
{
    std::memcpy(m_vTime.data(), m_vTime.data() + kFIRSegment, size_t(kFIRSegment) * sizeof(float));
}

// kVectors times 8 frames at once. Two taps that lie 8 frames apart share what they read of the input, and have sums of
// their own, so that additions don't wait for one another.
template <int kVectors> static void AddTaps(const float* pTaps, long lTaps, const float* pIn, float* pOut)
{
    TFloat8 aSum[kVectors] = {}, aLater[kVectors] = {};
    for (long lFirst = 0; lFirst < 8; ++lFirst)
        for (long k = lFirst; k < lTaps; k += 16) {
            // Tap k needs the input k frames back, tap k + 8 the same vectors one place earlier,
            // so one extra vector serves both. With 20 taps, the round at k = 16 also reads tap
            // 24, which must be zero.
            TFloat8 aIn[kVectors + 1];
            for (int v = 0; v <= kVectors; ++v)
                aIn[v] = Load8(pIn + 8 * (v - 1) - k);
            for (int v = 0; v < kVectors; ++v)
                aSum[v] += pTaps[k] * aIn[v + 1];
            for (int v = 0; v < kVectors; ++v)
                aLater[v] += pTaps[k + 8] * aIn[v];
        }
    for (int v = 0; v < kVectors; ++v)
        Store8(pOut + 8 * v, Load8(pOut + 8 * v) + (aSum[v] + aLater[v]));
}

void CFIRHistory::AddHead(const TFIRResponse& response, long lPos, long lFrames, float* pOut) const
{
    const float* pIn = m_vTime.data() + kFIRSegment + lPos;
    const long lTaps = std::min(response.m_lLength, kFIRSegment);
    long i = 0;
    // Rounds up to whole vectors: 40 frames take one run of 32 and one of 8, while 9 frames take a
    // run of 32 and write 23 too many. pOut needs room for them, and the caller ignores them.
    for (; i + 8 < lFrames; i += 32)
        AddTaps<4>(response.m_vHead.data(), lTaps, pIn + i, pOut + i);
    for (; i < lFrames; i += 8)
        AddTaps<1>(response.m_vHead.data(), lTaps, pIn + i, pOut + i);
}

namespace {
// Sums of products of two groups of bins over a run of segments
struct TBinSum
{
    // The four products stay apart until the end, because AddSpectrum needs the first and second
    // alone for the packed bin.
    TFloat8 m_aRR[2] = {}, m_aII[2] = {}, m_aRI[2] = {}, m_aIR[2] = {};

    void Add(const float* pX, const float* pH, long lCount, long lStrideX, long lStrideH)
    {
        TBinSum s = *this;
        for (long i = 0; i < lCount; ++i, pX += kGroup, pH += kGroup)
            for (int g = 0; g < 2; ++g) {
                const TFloat8 xr = Load8(pX + g * lStrideX), xi = Load8(pX + g * lStrideX + 8);
                const TFloat8 hr = Load8(pH + g * lStrideH), hi = Load8(pH + g * lStrideH + 8);
                s.m_aRR[g] += xr * hr;
                s.m_aII[g] += xi * hi;
                s.m_aRI[g] += xr * hi;
                s.m_aIR[g] += xi * hr;
            }
        *this = s;
    }
};
} // namespace

void CFIRHistory::AddSpectrum(const TFIRResponse& response, long lFirst, const DSPSplitComplex& sum) const
{
    const long lCount = std::min(response.m_lSegments, m_lSegments) - lFirst;
    const long lStrideX = m_lSegments * kGroup, lStrideH = response.m_lSegments * kGroup;
    // The run is split where the ring ends. With 4 places, m_lNewest at 3 and 3 response segments
    // from lFirst 0, segment 0 meets place 3, then segments 1 and 2 meet places 0 and 1.
    const long lToEnd = std::min(lCount, m_lSegments - m_lNewest);
    for (long g = 0; g < kBins / 8; g += 2) {
        const float* pX = m_vSpectra.data() + g * lStrideX;
        const float* pH = response.m_vSpectra.data() + g * lStrideH + lFirst * kGroup;
        TBinSum s;
        s.Add(pX + m_lNewest * kGroup, pH, lToEnd, lStrideX, lStrideH);
        s.Add(pX, pH + lToEnd * kGroup, lCount - lToEnd, lStrideX, lStrideH);
        for (int i = 0; i < 2; ++i) {
            TFloat8 vRe = s.m_aRR[i] - s.m_aII[i], vIm = s.m_aRI[i] + s.m_aIR[i];
            if (g + i == 0) { // 0 Hz and Nyquist are two real numbers
                vRe[0] = s.m_aRR[0][0];
                vIm[0] = s.m_aII[0][0];
            }
            Store8(sum.re + 8 * (g + i), Load8(sum.re + 8 * (g + i)) + vRe);
            Store8(sum.im + 8 * (g + i), Load8(sum.im + 8 * (g + i)) + vIm);
        }
    }
}

void AddSegment(const DSPSplitComplex& sum, CLibFFT& fft, float* pOut)
{
    // Works in place, so the sum is lost and must be cleared before its next use. No scaling is
    // needed here, as Set has put it into the response.
    fft.InvFFT_R_IP(&sum, kFIROrder);
    for (long i = 0; i < kFIRSegment / 2; ++i) { // the first half wraps around: it belongs to the segment before
        pOut[2 * i] += sum.re[kFIRSegment / 2 + i];
        pOut[2 * i + 1] += sum.im[kFIRSegment / 2 + i];
    }
}
}
