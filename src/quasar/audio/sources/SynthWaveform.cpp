/*
 * Builds tables of one wave cycle, either from 2048 samples by FFT or from a file, and writes them
 * to files. generate and load both make the buffers with clear, set each frame's samples, minimum
 * and maximum, and then call FinishFrame, which derives the rest from the samples. Frames are
 * finished in ascending order, as the last of 20 also yields the extra frame behind it. Files hold
 * plain floats or, behind s_aMagic, 16-bit points that are interpolated on reading.
 */
#include "quasar/audio/sources/SynthWaveform.h"
#include "dsp/oscillators/SineTables.h"
#include "dsp/spectral/LibFFT.h"
#include "platform/FileTools.h"
#include "platform/Memory.h"
#include <algorithm>
#include <cmath>
#include <cstring>
#include <fstream>
#include <vector>

namespace QuasarAudioLib2 {

static constexpr char s_aMagic[] = "QSRSYNWF";
static constexpr int kMagicSize = 8;
static constexpr int kFirstFileFrame = 4; // compressed files begin with it; the frames before become copies of it
static constexpr int kSize = SynthWaveform::kFrameSize;

void SynthWaveform::clear(int iFrames, int iGuardSamples)
{
    iFrames = std::max(iFrames, 0);
    // 20 frames get room for a 21st, the extra one.
    const size_t uFrames = size_t(iFrames) + (iFrames == kSynthFrames);
    CAlignedBuffer<float> samples(size_t(kSize + iGuardSamples) * uFrames), stats(size_t(4) * uFrames);
    m_Samples.Swap(samples);
    m_Stats.Swap(stats);
    m_iFrames = iFrames;
    m_iGuardSamples = iGuardSamples;
}

// Computes a frame's means, guard samples and polynomial, and the extra frame behind the last one. Minimum and maximum
// are set by the caller.
void SynthWaveform::FinishFrame(int i)
{
    float* pFrame = Frame(i);
    for (int iHalf = 0; iHalf < 2; ++iHalf) {
        float fSum = 0;
        for (int n = 0; n < kSize / 2; ++n)
            fSum += pFrame[iHalf * kSize / 2 + n];
        m_Stats[4 * i + iHalf] = fSum / (kSize / 2);
    }
    std::copy_n(pFrame, m_iGuardSamples, pFrame + kSize);
    // Needs the means from above. Frames 16 to 19 fill polynomials 1 to 4; the extra frame gets
    // none.
    if (i >= kFirstDull && i < kSynthFrames)
        FindPolynomial(pFrame, 0.5f * (m_Stats[4 * i] + m_Stats[4 * i + 1]), m_aPolynomials[i - kFirstDull + 1]);
    if (i != kSynthFrames - 1 || m_iFrames != kSynthFrames)
        return;
    // The second of two harmonics is the same half a cycle later, so the difference is the first one
    float* pFirst = Frame(kSynthFrames);
    // The mean cancels as well, so this frame swings around 0. A third harmonic would survive the
    // subtraction.
    for (int n = 0; n < kSize; ++n)
        pFirst[n] = 0.5f * (pFrame[n] - pFrame[(n + kSize / 2) % kSize]);
    // Goes one level deep: for frame 20 the test above returns.
    FinishFrame(kSynthFrames);
}

void SynthWaveform::FindPolynomial(const float* pFrame, float fMean, Polynomial& polynomial) const
{
    constexpr int kMost = Polynomial::kMost;
    const SineCosineLutTemplate<unsigned(kSize)> lut;
    // Chebyshev polynomials: cos(n x) is T_n(c), sin(n x) is s U_n(c). Both follow from the two before: 2 c times the
    // last one less the one before that.
    double aaT[kMost + 1][kMost + 1] = { { 1 }, { 0, 1 } }, aaU[kMost + 1][kMost + 1] = { {}, { 1 } };
    double aEven[kMost + 1] = {}, aOdd[kMost + 1] = {}, dPower = 0.0, dFound = 0.0;
    for (int i = 0; i < kSize; ++i)
        dPower += double(pFrame[i] - fMean) * double(pFrame[i] - fMean);
    polynomial = {};
    for (int n = 1; n <= kMost; ++n) {
        // Later rows need these even if this harmonic is skipped below. For n = 2 they become -1,
        // 0, 2 (2 c c - 1) and 0, 2 (2 c).
        for (int k = 0; n > 1 && k <= n; ++k) {
            aaT[n][k] = (k ? 2.0 * aaT[n - 1][k - 1] : 0.0) - aaT[n - 2][k];
            aaU[n][k] = (k ? 2.0 * aaU[n - 1][k - 1] : 0.0) - aaU[n - 2][k];
        }
        double dCos = 0.0, dSin = 0.0;
        // Over whole cycles a constant offset sums to nothing, so the mean needn't be subtracted
        // here.
        for (int i = 0; i < kSize; ++i) {
            dCos += double(pFrame[i]) * double(lut.getCosineValue(n * i % kSize)) * (2.0 / kSize);
            dSin += double(pFrame[i]) * double(lut.getSineValue(n * i % kSize)) * (2.0 / kSize);
        }
        // The harmonic's share of the sum of squares, comparable with dPower. Tiny ones are
        // skipped, so that rounding noise doesn't raise m_iHarmonics.
        const double dHarmonic = (dCos * dCos + dSin * dSin) * (0.5 * kSize);
        if (dHarmonic <= 1e-9 * dPower)
            continue;
        dFound += dHarmonic;
        polynomial.m_iHarmonics = n;
        for (int k = 0; k <= n; ++k) {
            aEven[k] += dCos * aaT[n][k];
            aOdd[k] += dSin * aaU[n][k];
        }
    }
    std::copy_n(aEven, kMost + 1, polynomial.m_aEven);
    std::copy_n(aOdd, kMost + 1, polynomial.m_aOdd);
    if (dFound < 0.9999 * dPower) // more than a hundredth of the amplitude is missing: higher harmonics
        polynomial.m_iHarmonics = 0;
}

void SynthWaveform::generate(const float* pCycle)
{
    // This replaces the old buffers before pCycle is read, so pCycle must not point into this
    // wave's own frames.
    clear(kSynthFrames, kGuardSamples);
    CLibFFT fft(11);
    std::vector<float> vRe(pCycle, pCycle + kSize), vIm(kSize), vFrameRe(kSize), vFrameIm(kSize);
    const DSPSplitComplex spectrum{ vRe.data(), vIm.data() }, frame{ vFrameRe.data(), vFrameIm.data() };
    fft.FwdFFT_C_IP(&spectrum);

    // With the upper half of the spectrum cleared, the wave is twice the real part; its mean comes out doubled
    float fHarmonics = kSize;
    int iEnd = kSize;
    for (int i = 0; i < m_iFrames; ++i) {
        // The first bin to remove: 1024 for frames 0 to 2, 724 for frame 3, and 8 for frame 16,
        // which keeps harmonics 1 to 7, as many as a Polynomial holds.
        const int iBegin = std::min(int(fHarmonics + 0.5f), kSize / 2);
        // Bins once cleared stay cleared, so each pass only clears from its own limit to the
        // previous one; the first also clears the upper half.
        std::fill(vRe.begin() + iBegin, vRe.begin() + iEnd, 0.0f);
        std::fill(vIm.begin() + iBegin, vIm.begin() + iEnd, 0.0f);
        iEnd = iBegin;
        fHarmonics /= 1.4142135f;

        // Goes to separate buffers, since the next frame needs the spectrum again.
        fft.InvFFT_C_OP(&spectrum, &frame);
        float* pFrame = Frame(i);
        for (int n = 0; n < kSize; ++n)
            pFrame[n] = vFrameRe[n] * (2.0f / kSize);
        const auto minMax = std::minmax_element(pFrame, pFrame + kSize);
        m_Stats[4 * i + 2] = *minMax.first;
        m_Stats[4 * i + 3] = *minMax.second;
        FinishFrame(i);
    }
}

float SynthWaveform::interpolate(float y0, float y1, float y2, float y3, float t, InterpolationType eType)
{
    // All curves run from y1 at t = 0 to y2 at t = 1. The last three are cubics that differ in
    // their slopes at both ends: the distance between the outer neighbours (y2 - y0 and y3 - y1)
    // times 1, 0.5 and 0.81. For points 0, 1, 2, 3 and t = 0.25, kInterpolateCatmullRom gives 1.25
    // and kInterpolateCubic 1.34375.
    switch (eType) {
    case kInterpolateLinear: return y1 * (1 - t) + y2 * t;
    case kInterpolateCubic: {
        const float a = y3 - y2 - y0 + y1;
        return ((a * t + (y0 - y1 - a)) * t + (y2 - y0)) * t + y1;
    }
    case kInterpolateCatmullRom: {
        const float a = 0.5f * (y3 - y0) + 1.5f * (y1 - y2), b = y0 - 2.5f * y1 + 2 * y2 - 0.5f * y3;
        return ((a * t + b) * t + 0.5f * (y2 - y0)) * t + y1;
    }
    case kInterpolateTension: {
        const float fSlope1 = 0.81f * (y2 - y0), fSlope2 = 0.81f * (y3 - y1);
        const float t2 = t * t, t3 = t2 * t, fTo2 = 3 * t2 - 2 * t3;
        return (1 - fTo2) * y1 + (t3 - 2 * t2 + t) * fSlope1 + fTo2 * y2 + (t3 - t2) * fSlope2;
    }
    default: return 0;
    }
}

// Files

int SynthWaveform::getNumFileSamples(int iFrame)
{
    // Counts other than 0 must divide 2048, or ReadCompressedFrame rejects the file.
    return iFrame < kFirstFileFrame ? 0
           : iFrame == 4            ? 2048
           : iFrame < 9             ? 1024
           : iFrame < 13            ? 512
           : iFrame < 17            ? 256
                                    : 128;
}

namespace {
// A frame as read, kept apart from the wave until the whole file has proved usable.
struct FileFrame
{
    float m_fMin, m_fMax;
    float m_aSamples[kSize];
};

// Reads the numbers of a file one after another
class ByteReader
{
public:
    explicit ByteReader(const std::vector<char>& vBytes) : m_p(vBytes.data()), m_pEnd(m_p + vBytes.size()) {}
    template <class T> bool Read(T* p, size_t uCount = 1)
    {
        if (size_t(m_pEnd - m_p) < uCount * sizeof(T))
            return false;
        // Copied because numbers may be unaligned: in version 1 the first frame's floats begin at
        // byte 14.
        std::memcpy(p, m_p, uCount * sizeof(T));
        m_p += uCount * sizeof(T);
        return true;
    }

private:
    const char *m_p, *m_pEnd;
};
}

static bool ReadRawFrame(ByteReader& file, FileFrame& frame)
{
    if (!file.Read(frame.m_aSamples, kSize))
        return false;
    const auto minMax = std::minmax_element(frame.m_aSamples, frame.m_aSamples + kSize);
    frame.m_fMin = *minMax.first;
    frame.m_fMax = *minMax.second;
    // One NaN or infinite sample rejects the whole file.
    return std::all_of(frame.m_aSamples, frame.m_aSamples + kSize, [](float f) { return std::isfinite(f); });
}

static bool ReadCompressedFrame(ByteReader& file, FileFrame& frame)
{
    uint16_t uPoints, aPoints[kSize];
    float aHead[4]; // smallest sample, range, two means that are computed again
    // Divisors of 2048 are powers of two up to 2048, so the points fit into aPoints and the mask
    // below can wrap indices.
    if (!file.Read(&uPoints) || !uPoints || kSize % uPoints || !file.Read(aHead, 4) || !file.Read(aPoints, uPoints))
        return false;
    frame.m_fMin = aHead[0];
    frame.m_fMax = aHead[0] + aHead[1];
    if (!std::isfinite(frame.m_fMin) || !std::isfinite(frame.m_fMax))
        return false;

    const int iStep = kSize / uPoints;
    // Neighbours wrap around the cycle: with 128 points, -1 becomes 127 and 128 becomes 0. The
    // factor is 1 / 65535.
    const auto point = [&](int i) { return aHead[0] + float(aPoints[i & (uPoints - 1)]) * 1.5259022e-05f * aHead[1]; };
    for (int j = 0; j < uPoints; ++j) {
        const float y0 = point(j - 1), y1 = point(j), y2 = point(j + 1), y3 = point(j + 2);
        frame.m_aSamples[j * iStep] = y1;
        for (int i = 1; i < iStep; ++i)
            frame.m_aSamples[j * iStep + i] =
                SynthWaveform::interpolate(y0, y1, y2, y3, float(i) / float(iStep), kInterpolateTension);
    }
    return true;
}

bool SynthWaveform::load(const std::string& sPath, int iFrames, int iGuardSamples, bool bNormalise)
{
    if (!IsFile(sPath))
        return false;
    std::ifstream stream(sPath, std::ios::binary);
    std::vector<char> vBytes(size_t(std::max(iFrames, kSynthFrames)) * kSize * sizeof(float));
    // A file shorter than the buffer ends in eof, which is fine; anything beyond the buffer is
    // ignored.
    if (!stream.read(vBytes.data(), std::streamsize(vBytes.size())) && !stream.eof())
        return false;
    vBytes.resize(size_t(stream.gcount()));

    ByteReader file(vBytes);
    uint16_t uFirst = 0;
    const bool bCompressed = vBytes.size() >= kMagicSize && !std::memcmp(vBytes.data(), s_aMagic, kMagicSize);
    if (bCompressed) {
        char aMagic[kMagicSize];
        uint16_t uVersion, uCount;
        // Version 1 has no first frame number, so uFirst stays 0 and all 20 frames must be there.
        // uFirst must lie below iFrames, or vFrames would have no frame to copy from.
        if (!file.Read(aMagic, kMagicSize) || !file.Read(&uVersion) || uVersion < 1 || uVersion > 2 ||
            (uVersion == 2 && !file.Read(&uFirst)) || uFirst >= std::max(iFrames, 1) || !file.Read(&uCount) ||
            uCount + uFirst != kSynthFrames)
            return false;
    }
    if (iFrames < 1)
        return true;
    std::vector<FileFrame> vFrames(iFrames - uFirst);
    for (FileFrame& frame : vFrames)
        if (!(bCompressed ? ReadCompressedFrame(file, frame) : ReadRawFrame(file, frame)))
            return false;

    // From here on nothing can reject the file, so the old wave may go.
    clear(iFrames, iGuardSamples);
    for (int i = 0; i < iFrames; ++i) {
        // With uFirst = 4, frames 0 to 4 all take the first stored one and frame 5 the second.
        const FileFrame& frame = vFrames[std::max(i - uFirst, 0)];
        const float fPeak = std::max(std::abs(frame.m_fMin), std::abs(frame.m_fMax));
        float* pFrame = Frame(i);
        std::copy_n(frame.m_aSamples, kSize, pFrame);
        // Interpolated samples can overshoot the stored minimum and maximum, hence the clamp. A
        // silent frame is left alone, as its peak of 0 can't be a divisor.
        if (bNormalise && fPeak > 0 && fPeak != 1)
            for (int n = 0; n < kSize; ++n)
                pFrame[n] = std::clamp(pFrame[n] / fPeak, -1.0f, 1.0f);
        m_Stats[4 * i + 2] = frame.m_fMin;
        m_Stats[4 * i + 3] = frame.m_fMax;
        // Comes after normalising, so that means, guard samples and polynomial match the final
        // samples.
        FinishFrame(i);
    }
    return true;
}

bool SynthWaveform::save(const std::string& sPath, bool bCompressed) const
{
    if (m_iFrames != kSynthFrames)
        return false;
    std::string sBytes;
    const auto write = [&](const auto* p, size_t uCount) {
        sBytes.append(reinterpret_cast<const char*>(p), uCount * sizeof(*p));
    };
    if (bCompressed) {
        // Version, first frame and count; load insists that the last two add up to 20.
        const uint16_t aHead[] = { 2, kFirstFileFrame, kSynthFrames - kFirstFileFrame };
        write(s_aMagic, kMagicSize);
        write(aHead, 3);
    }
    for (int i = bCompressed ? kFirstFileFrame : 0; i < m_iFrames; ++i) {
        const float* pFrame = getFrame(i);
        if (!bCompressed) {
            write(pFrame, kSize);
            continue;
        }
        const uint16_t uPoints = uint16_t(getNumFileSamples(i));
        const auto minMax = std::minmax_element(pFrame, pFrame + kSize); // getMinMax has the values before normalising
        const float fMin = *minMax.first, fRange = *minMax.second - fMin;
        uint16_t aPoints[kSize];
        for (int k = 0; k < uPoints; ++k) {
            // A flat frame has no range to divide by; its points become 0, which read back as
            // fMin.
            const float f = fRange > 0 ? (pFrame[k * (kSize / uPoints)] - fMin) / fRange : 0;
            // Adding 0.5 rounds to the nearest: 0.5 of the range is stored as 32768, and 1 still
            // fits as 65535.
            aPoints[k] = uint16_t(std::clamp(f, 0.0f, 1.0f) * 65535.0f + 0.5f);
        }
        write(&uPoints, 1);
        write(&fMin, 1);
        write(&fRange, 1);
        write(getHalfMeans(i), 2);
        write(aPoints, uPoints);
    }
    // Everything is gathered first, so the file is replaced in a single call.
    return ReplaceFileContent(sPath, sBytes);
}

void SynthWaveform::tickleMemory() const
{
    // The range includes guard samples and the extra frame, but not m_Stats.
    if (m_iFrames)
        TickleMemoryRange(m_Samples.data(), m_Samples.size() * sizeof(float));
}
}
