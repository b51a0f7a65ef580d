#pragma once
#include "dsp/spectral/LibFFT.h"
#include "platform/AlignedBuffer.h"

inline namespace vxdsp {

// Convolution without delay, in segments of fixed length. A segment that has arrived whole is convolved by transforms.
// While one arrives in pieces, the response's first segment runs sample by sample, and transforms of the past give the
// rest.
inline constexpr long kFIRSegment = 256;
inline constexpr unsigned kFIROrder = 9; // order of the transforms, which take two segments
inline constexpr long kFIRDirect = 96;   // filters of up to so many taps are faster sample by sample anyway

// A response prepared for the convolution
struct TFIRResponse
{
    explicit TFIRResponse(long lLongest);                     // allocates, Set doesn't
    void Set(const float* pTaps, long lLength, CLibFFT& fft); // fft: of at least kFIROrder

    bool IsDirect() const { return m_vSpectra.empty(); }

    long m_lLength = 0; // 0: silence
    long m_lSegments = 0;
    CAlignedBuffer<float> m_vHead;    // the first segment's taps
    CAlignedBuffer<float> m_vSpectra; // by groups of 8 bins, then by segments: 8 real and 8 imaginary parts
};

// The past of one input channel
class CFIRHistory
{
public:
    void Setup(long lLongest); // taps of the longest response
    void Clear();
    void TickleMemory() const;

    // Appends frames to the present segment, which begins at lPos = 0
    void Add(const float* pIn, long lStride, long lPos, long lFrames);
    void Transform(CLibFFT& fft); // call it once the present segment is whole
    void NextSegment();

    // Adds the first segment's taps on lFrames frames from lPos on. pOut has room for 32 frames more.
    void AddHead(const TFIRResponse& response, long lPos, long lFrames, float* pOut) const;
    // Adds to sum the spectra of the transformed segments times those of the response's segments from lFirst on
    void AddSpectrum(const TFIRResponse& response, long lFirst, const DSPSplitComplex& sum) const;

private:
    CAlignedBuffer<float> m_vTime;    // the last segment, the present one, and room to read on
    CAlignedBuffer<float> m_vSpectra; // a ring in the order of TFIRResponse, the newest first
    CAlignedBuffer<float> m_vScratch;
    long m_lSegments = 0, m_lNewest = 0;
};

// Transforms a summed spectrum back and adds the segment to pOut
void AddSegment(const DSPSplitComplex& sum, CLibFFT& fft, float* pOut);
}
