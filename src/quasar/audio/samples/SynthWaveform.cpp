/*
 * Builds, reads and writes single cycles with fewer and fewer harmonics. One block holds all
 * frames with their guard samples, then the half means, then the limits. clear() sets its size and
 * SetFrame() fills in one frame, so clear() has to come first, as in generate() and load(). A
 * packed file may keep fewer points of a frame, from which ReadFrame() interpolates the full
 * cycle.
 */
#include "quasar/audio/samples/SynthWaveform.h"
#include "platform/FileTools.h"
#include "platform/Memory.h"
#include "quasar/audio/samples/FFTWrapper.h"
#include "quasar/audio/samples/FileIO.h"
#include <algorithm>
#include <cmath>

namespace QuasarAudioLib2 {

static constexpr char kMagic[] = "QSRSYNWF";
static constexpr int kFirstPacked = 4; // those before differ from it in what nobody hears

SynthWaveform::TLimits SynthWaveform::Measure(float const* pSamples)
{
    const auto [pMin, pMax] = std::minmax_element(pSamples, pSamples + kSize);
    return { *pMin, *pMax };
}

void SynthWaveform::clear(int iFrames, int iGuardSamples)
{
    const int iHeld = std::max(iFrames, 0);
    // The 4 are two means and two limits for each frame: 20 frames with 8 guard samples take 20 *
    // 2060 = 41200 floats.
    m_Block.Allocate(size_t(iHeld) * size_t(kSize + 4 + iGuardSamples));
    m_iFrames = iHeld;
    m_iGuardSamples = iGuardSamples;
}

void SynthWaveform::SetFrame(int iFrame, float const* pSamples, TLimits const& limits, float fGain)
{
    float* p = m_Block.data() + size_t(iFrame) * Stride();
    auto* pLimits = const_cast<float*>(getMinMax(iFrame));
    pLimits[0] = limits.m_fMin;
    pLimits[1] = limits.m_fMax;
    // Only scaled frames are clamped: interpolated samples of a packed file can go past the limits
    // that the gain was made from.
    for (int i = 0; i < kSize; ++i)
        p[i] = fGain == 1.0f ? pSamples[i] : std::clamp(pSamples[i] * fGain, -1.0f, 1.0f);
    auto* pMeans = const_cast<float*>(getHalfMeans(iFrame));
    for (int h = 0; h < 2; ++h) {
        float fSum = 0.0f;
        for (int i = 0; i < kSize / 2; ++i)
            fSum += p[h * (kSize / 2) + i];
        pMeans[h] = fSum * (2.0f / kSize);
    }
    // Interpolating behind sample 2047 needs samples 0 and 1, which are then found at 2048 and
    // 2049.
    std::copy_n(p, m_iGuardSamples, p + kSize);
}

void SynthWaveform::generate(float const* pCycle)
{
    FFTWrapper fft(11);
    std::vector<std::complex<float>> vBins(kSize), vOut(kSize);
    fft.forward(pCycle, vBins.data());
    // Without the upper half the signal becomes complex, and twice its real part restores the
    // harmonics below bin 1024.
    std::fill(vBins.begin() + kSize / 2, vBins.end(), 0.0f);
    clear(kFrames, 8);
    float aSamples[kSize], fCutoff = float(kSize);
    for (int f = 0; f < kFrames; ++f, fCutoff /= 1.4142135f) {
        // Cutoffs only fall, so bins cleared for one frame stay cleared for the next. Frames 0 to
        // 2, with cutoffs of 2048, 1448 and 1024, keep all harmonics up to 1023; frame 3 ends at
        // 723 and the last at 2.
        for (int i = int(fCutoff + 0.5f); i < kSize / 2; ++i)
            vBins[size_t(i)] = 0.0f;
        fft.reverse(vBins.data(), vOut.data());
        for (int i = 0; i < kSize; ++i)
            aSamples[i] = 2.0f * vOut[size_t(i)].real();
        SetFrame(f, aSamples, Measure(aSamples), 1.0f);
    }
}

float SynthWaveform::interpolate(float y0, float y1, float y2, float y3, float t, InterpolationType eType)
{
    switch (eType) {
    case kInterpolateLinear: return y1 * (1.0f - t) + y2 * t;
    case kInterpolateCubic: {
        const float a = y3 - y2 - y0 + y1;
        return ((a * t + (2.0f * y0 - 2.0f * y1 + y2 - y3)) * t + (y2 - y0)) * t + y1;
    }
    case kInterpolateCatmullRom:
        return (((0.5f * y3 - 1.5f * y2 - 0.5f * y0 + 1.5f * y1) * t + (-0.5f * y3 + 2.0f * y2 + y0 - 2.5f * y1)) * t +
                (0.5f * y2 - 0.5f * y0)) *
                   t +
               y1;
    // Slopes are 0.81 of the difference where Catmull-Rom takes half, so it swings out further: 0,
    // 1, 1, 0 gives 1.2025 in the middle.
    case kInterpolateHermite: {
        const float t2 = t * t, t3 = t2 * t, m1 = 0.81f * (y2 - y0), m2 = 0.81f * (y3 - y1);
        return (2.0f * t3 - 3.0f * t2 + 1.0f) * y1 + (t3 - 2.0f * t2 + t) * m1 + (3.0f * t2 - 2.0f * t3) * y2 +
               (t3 - t2) * m2;
    }
    default: return 0.0f;
    }
}

// Each count but 0 divides kSize and is more than twice the highest harmonic that generate()
// leaves: frame 5 ends at 361 and keeps 1024 points. Packed files leave out frames with 0.
int SynthWaveform::getNumFileSamples(int iFrame)
{
    return iFrame < kFirstPacked ? 0
           : iFrame == 4         ? 2048
           : iFrame < 9          ? 1024
           : iFrame < 13         ? 512
           : iFrame < 17         ? 256
                                 : 128;
}

// A packed frame: points between its lowest and highest value, evenly spaced
bool SynthWaveform::ReadFrame(FileIO& io, float* pSamples, TLimits& limits)
{
    constexpr int n = kSize;
    uint16_t uPoints, uValue;
    float fMin, fRange, fMean;
    // Points have to be a whole number of samples apart. fMean is read twice just to get past both
    // means, which SetFrame() works out anew.
    if (!io.readValue(uPoints) || uPoints < 4 || uPoints > n || n % uPoints != 0 || !io.readValue(fMin) ||
        !io.readValue(fRange) || !io.readValue(fMean) || !io.readValue(fMean))
        return false;
    limits = { fMin, fMin + fRange };
    std::vector<float> v(uPoints);
    for (float& f : v) {
        if (!io.readValue(uValue))
            return false;
        f = fMin + float(uValue) * 1.5259022e-05f * fRange;
    }
    const size_t uStep = size_t(n) / uPoints;
    const auto point = [&](size_t i) { return v[i % uPoints]; };
    for (size_t i = 0; i < uPoints; ++i)
        for (size_t k = 0; k < uStep; ++k)
            pSamples[i * uStep + k] = k == 0 ? v[i]
                                             : interpolate(point(i + uPoints - 1), v[i], point(i + 1), point(i + 2),
                                                           float(k) / float(uStep), kInterpolateHermite);
    return true;
}

bool SynthWaveform::load(std::string const& sPath, int iFrames, int iGuardSamples, bool bNormalise)
{
    FileIO io;
    char acMagic[8];
    if (!io.openRead(sPath))
        return false;
    const bool bPacked = io.readBytes(acMagic, 8) && std::memcmp(acMagic, kMagic, 8) == 0;
    uint16_t uVersion, uFirst = 0, uCount;
    // Without the magic, these 8 bytes already belong to the first frame.
    if (!bPacked)
        io.seek(0);
    else if (!io.readValue(uVersion) || uVersion < 1 || uVersion > 2 ||
             (uVersion == 2 && (!io.readValue(uFirst) || uFirst >= iFrames)) || !io.readValue(uCount) ||
             uFirst + uCount != kFrames)
        return false;
    if (iFrames < 1)
        return true;
    if (iFrames > (bPacked ? kFrames : io.getLength() / int(kSize * sizeof(float))))
        return false;

    // The object's own block stays untouched until all checks have passed.
    std::vector<float> v(size_t(iFrames) * kSize);
    std::vector<TLimits> vLimits(v.size() / kSize);
    for (int f = uFirst; f < iFrames; ++f) {
        float* p = v.data() + size_t(f) * kSize;
        if (!(bPacked ? ReadFrame(io, p, vLimits[size_t(f)]) : io.readBytes(p, int(kSize * sizeof(float)))))
            return false;
        if (!bPacked)
            vLimits[size_t(f)] = Measure(p);
    }
    // NaN fails this comparison too.
    if (!std::all_of(v.begin(), v.end(), [](float f) { return std::abs(f) <= 1e6f; })) // would end up in every voice
        return false;
    clear(iFrames, iGuardSamples);
    for (int f = 0; f < iFrames; ++f) {
        // With a first frame of 4, frames 0 to 3 become copies of frame 4.
        const auto uFrom = size_t(std::max<int>(f, uFirst));
        TLimits const& limits = vLimits[uFrom];
        const float fPeak = std::max(std::abs(limits.m_fMin), std::abs(limits.m_fMax));
        SetFrame(f, v.data() + uFrom * kSize, limits, bNormalise && fPeak > 0.0f ? 1.0f / fPeak : 1.0f);
    }
    return true;
}

bool SynthWaveform::save(std::string const& sPath, bool bPacked) const
{
    if (m_iFrames < kFrames)
        return false;
    FileIO io;
    if (!io.openWrite(sPath, 204800))
        return false;
    if (bPacked) {
        io.writeBytes(kMagic, 8);
        // load() refuses a file whose first frame and count don't add up to kFrames.
        for (int i : { 2, kFirstPacked, kFrames - kFirstPacked })
            io.writeValue(uint16_t(i));
    }
    for (int f = bPacked ? kFirstPacked : 0; f < kFrames; ++f) {
        float const* p = getFrame(f);
        if (!bPacked) {
            io.writeBytes(p, int(kSize * sizeof(float)));
            continue;
        }
        const int iPoints = getNumFileSamples(f);
        // Measured anew, as the stored limits may be from before normalising.
        const TLimits limits = Measure(p);
        const float fRange = limits.m_fMax - limits.m_fMin;
        io.writeValue(uint16_t(iPoints));
        io.writeValue(limits.m_fMin);
        io.writeValue(fRange);
        io.writeBytes(getHalfMeans(f), 2 * sizeof(float));
        // Rounds to one of 65536 steps: between -1 and 1, a sample of 0 becomes 32768 and is read
        // back as about 0.000015. A flat frame writes 0 instead of dividing by its range of 0.
        for (int i = 0; i < iPoints; ++i)
            io.writeValue(
                uint16_t(fRange > 0.0f ? (p[i * (kSize / iPoints)] - limits.m_fMin) / fRange * 65535.0f + 0.5f : 0.0f));
    }
    return io.close();
}

void SynthWaveform::tickleMemory() const { TickleMemoryRange(m_Block.data(), allocatedMemory()); }
}
