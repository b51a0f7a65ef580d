/*
 * Recovers an impulse response from a recording of a test signal by dividing the recording's
 * spectrum by the signal's. DecodeResponse brings both to the same length with ReadSpectrum, calls
 * Divide for each channel, transforms back, levels the result and has Write store it as a 24-bit
 * file. In between, each channel stays in one buffer that is transformed in place: even samples or
 * real parts fill its first half, odd samples or imaginary parts its second.
 */
#include "effects/reverb/convolution/ResponseDecoder.h"
#include "dsp/spectral/LibFFT.h"
#include "platform/AlignedBuffer.h"
#include "platform/AudioFileIO.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <bit>
#include <cmath>
#include <vector>

inline namespace vxdsp {

static constexpr long kPiece = 4096;

// One channel, as a spectrum with its real parts first
static CAlignedBuffer<float> ReadSpectrum(CAudioFileIO& io, long lChannel, CLibFFT& fft, long lLength)
{
    const long lChannels = io.GetNumChannels(), lHalf = lLength / 2;
    CAlignedBuffer<float> spectrum(static_cast<size_t>(lLength));
    std::vector<float> vPiece(size_t(kPiece * lChannels));
    for (long lStart = 0; lStart < io.GetNumFrames(); lStart += kPiece) {
        const long n = std::min(io.GetNumFrames() - lStart, kPiece);
        // The result of Read isn't checked. Frames that it leaves untouched count as silence, not
        // as a repeat of the previous piece.
        std::fill(vPiece.begin(), vPiece.end(), 0.0f);
        io.Read(vPiece.data(), lStart, n);
        for (long i = 0; i < n; ++i) {
            const float f = vPiece[i * lChannels + lChannel];
            // With a length of 16, sample 4 goes to index 2 and sample 5 to 2 + 8 = 10. A single
            // NaN or infinity would spread to all bins in the transform, so it becomes 0.
            spectrum[(lStart + i) / 2 + (lStart + i) % 2 * lHalf] = std::isfinite(f) ? f : 0.0f;
        }
    }
    const DSPSplitComplex data{ spectrum.data(), spectrum.data() + lHalf };
    fft.FwdFFT_R_IP(&data);
    return spectrum;
}

// Frequencies that the test signal lacks are silent in the response
static void Divide(CAlignedBuffer<float>& of, CAlignedBuffer<float> const& by)
{
    const size_t uHalf = of.size() / 2;
    const auto power = [&](size_t i) { return by[i] * by[i] + by[uHalf + i] * by[uHalf + i]; };
    float fLargest = 0.0f;
    // Starts at 1 because index 0 would mix bin 0 with Nyquist, which is kept in the place of its
    // imaginary part.
    for (size_t i = 1; i < uHalf; ++i)
        fLargest = std::max(fLargest, power(i));
    // As a power, this is 120 dB below the strongest bin. The comparisons are strict, so a bin of
    // 0 is never a divisor.
    const float fSilence = 1e-12f * fLargest;
    for (size_t i : { size_t(0), uHalf }) // bin 0 and Nyquist are real
        of[i] = by[i] * by[i] > fSilence ? of[i] / by[i] : 0.0f;
    for (size_t i = 1; i < uHalf; ++i) {
        // Both parts are copied first, since the first result overwrites one that the second still
        // needs. 1 + 2i divided by 3 + 4i has the power 25 and gives 11 / 25 = 0.44 and 2 / 25 =
        // 0.08.
        const float fRe = of[i], fIm = of[uHalf + i], fScale = power(i) > fSilence ? 1.0f / power(i) : 0.0f;
        of[i] = fScale * (fRe * by[i] + fIm * by[uHalf + i]);
        of[uHalf + i] = fScale * (fIm * by[i] - fRe * by[uHalf + i]);
    }
}

// All channels must be as long as the first, and there must be at least one.
static bool Write(CFileRef const& output, std::vector<CAlignedBuffer<float>> const& vChannels, long lRate)
{
    constexpr unsigned kAIFF = 0x41494646;
    const long lChannels = long(vChannels.size()), lLength = long(vChannels[0].size());
    CAudioFileIO io;
    if (io.CreateAndOpen(output, lLength, TAudioBusFormat(lChannels), 24, lRate, kAIFF) != 0)
        return false;
    std::vector<float> vPiece(size_t(kPiece * lChannels));
    for (long lStart = 0; lStart < lLength; lStart += kPiece) {
        const long n = std::min(lLength - lStart, kPiece);
        for (long i = 0; i < n; ++i)
            for (long c = 0; c < lChannels; ++c) { // even samples come first, then the odd ones
                const size_t u = size_t(lStart + i);
                vPiece[i * lChannels + c] = vChannels[c][u / 2 + u % 2 * size_t(lLength / 2)];
            }
        if (io.Write(vPiece.data(), lStart, n) != 0)
            return false;
    }
    // An error on closing counts as a failure, too, even if each piece was written.
    return io.Close() == 0;
}

bool DecodeResponse(CFileRef const& recording, CFileRef const& testSignal, CFileRef const& output)
{
    CAudioFileIO coded, test;
    if (coded.Open(recording, 0) != 0 || test.Open(testSignal, 0) != 0 || coded.GetNumChannels() < 1 ||
        test.GetNumChannels() < 1)
        return false;
    // Both files get the same power of two, so that their bins match. 100000 frames become 131072,
    // which is 2 to the power of 17, and the output is as long.
    const size_t uFrames = size_t(std::max({ coded.GetNumFrames(), test.GetNumFrames(), 16L }));
    const long lLength = long(std::bit_ceil(uFrames));
    CLibFFT fft{ unsigned(std::countr_zero(size_t(lLength))) };
    const CAlignedBuffer<float> signal = ReadSpectrum(test, 0, fft, lLength);
    if (Vec::MaxMagnitude(signal.data(), signal.size()) == 0.0f)
        return false;
    std::vector<CAlignedBuffer<float>> vChannels;
    float fPeak = 0.0f;
    // Channels after the second are ignored.
    for (long c = 0; c < std::min(coded.GetNumChannels(), 2L); ++c) {
        CAlignedBuffer<float>& response = vChannels.emplace_back(ReadSpectrum(coded, c, fft, lLength));
        Divide(response, signal);
        const DSPSplitComplex data{ response.data(), response.data() + lLength / 2 };
        fft.InvFFT_R_IP(&data);
        fPeak = std::max(fPeak, Vec::MaxMagnitude(response.data(), response.size()));
    }
    // One factor for both channels keeps their balance: peaks of 4 and 1 become 0.9995 and about
    // 0.25. It also makes the scale of the transforms irrelevant. A silent result stays as it is.
    for (CAlignedBuffer<float>& response : vChannels)
        if (fPeak > 0.0f)
            Vec::Scale(response.data(), 0.9995f / fPeak, response.data(), response.size());
    return Write(output, vChannels, coded.GetSampleRate());
}
}
