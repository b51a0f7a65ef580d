// How samples are cut, resampled and changed in memory
#include "analysis/noteedit/PitchFlattening.h"
#include "platform/SystemServices.h"
#include "quasar/audio/samples/AudioFile.h"
#include <algorithm>
#include <cmath>
#include <cstring>
#include <type_traits>

namespace QuasarAudioLib2 {

// From a value in the sample's own range, where 32768 is full scale for 16 bits
template <class T> static T Store(float f)
{
    // Adding one half makes the cast round positive values to the nearest: 2.6 becomes 3. Limiting
    // comes first, because converting a float that does not fit into a short is undefined: 40000
    // becomes 32767.
    if constexpr (std::is_same_v<T, short>)
        return short(std::clamp(f + 0.5f, -32768.0f, 32767.0f));
    else
        return f;
}

template <class T>
bool AudioFileTemplate<T>::assign(T const* const* ppChannels, int iChannels, int iFrames, float fRate,
                                  float fTailSeconds, bool bWrap)
{
    if (iChannels < 1 || iFrames < 1)
        return false;
    // The copy is complete before this object changes, so the channels may point into this object
    // itself, as they can when copySegment cuts a piece out of its own sample. Gain, markers, key
    // and tempo go back to their defaults.
    AudioFileTemplate file(iChannels, iFrames, fRate, fTailSeconds);
    for (int c = 0; c < iChannels; ++c)
        std::copy_n(ppChannels[c], iFrames, file.getSamples(c));
    file.Complete(bWrap);
    *this = std::move(file);
    return true;
}

template <class T>
bool AudioFileTemplate<T>::copySegment(AudioFileTemplate const& source, int iStart, int iLength, int iLoopStart,
                                       int iLoopEnd, float fTailSeconds, bool bWrap)
{
    // Added in 64 bits, as the sum may exceed an int. The limit includes the extra frame: of a
    // source with 100 frames, a segment at 90 of length 20 gets 11 frames, the last of them that
    // copy.
    const bool bTruncated = int64_t(iStart) + iLength > source.m_iSamples;
    const int n = bTruncated ? source.m_iSamples - std::max(iStart, 0) : iLength;
    // Thousands of zones may each play another part of one file
    if (iStart < 0 || n < 1 || source.m_Samples.empty() ||
        !HVHardwareUtilities_HasEnoughMemoryFor(sizeof(T) * size_t(source.m_iChannels) * size_t(n)))
        return false;
    // Must be read before assign, which resets the gain to 1 if the source is this object.
    const float fGain = source.m_fGain;
    std::vector<T const*> vChannels;
    for (int c = 0; c < source.m_iChannels; ++c)
        vChannels.push_back(source.getSamples(c) + iStart);
    if (!assign(vChannels.data(), source.m_iChannels, n, source.m_fRate, fTailSeconds, bWrap))
        return false;
    // Set only after assign, which would overwrite them. The root key, beats, tempo and region of
    // the source are not taken over.
    m_fGain = fGain;
    m_iOrigStart = iStart;
    m_bTruncated = bTruncated;
    if (iLoopEnd != 0) {
        // Cuts the loop to the segment. A loop from 1000 to 5000 in a segment at 2000 of 2000
        // frames becomes 0 to 2000. One that ends before the segment gives 0 to 0 and is dropped.
        const int iFrom = std::clamp(iLoopStart - iStart, 0, n - 1), iTo = std::clamp(iLoopEnd - iStart, 0, n);
        if (iFrom < iTo) {
            m_iLoopStart = iFrom;
            m_iLoopEnd = iTo;
        }
    }
    return true;
}

// Each of these reads up to the copied frame behind the last one

template <class T> static void ResampleLinear(T const* pIn, int iIn, T* pOut, int iOut)
{
    const double dStep = double(iIn) / double(iOut);
    for (int i = 0; i < iOut; ++i) {
        // Multiplied anew each time, so no error adds up. The last position stays below iIn, so k
        // + 1 reaches the copied frame at most.
        const double d = dStep * double(i);
        const int k = int(d);
        const float f = float(d - k), a = float(pIn[k]), b = float(pIn[k + 1]);
        pOut[i] = Store<T>(a + (b - a) * f);
    }
}

// Makes four frames out of three, at positions 0, 0.75, 1.5 and 2.25, from which the fixed weights
// follow. iOut only tells where to stop, so this suits the ratio 4 to 3 alone.
template <class T> static void ResampleLinear3To4(T const* pIn, int iIn, T* pOut, int iOut)
{
    for (int i = 0, j = 0; i < iOut; i += 4, j += 3) {
        const auto in = [&](int k) { return float(pIn[std::min(j + k, iIn)]); };
        // In the last group the frame that follows would be the copied one or lie behind it. It is
        // continued in a straight line instead: after 10 and 14 comes 18.
        const float a = in(0), b = in(1), c = in(2), d = j < iIn - 3 ? in(3) : 2.0f * c - b;
        const float aOut[] = { a, 0.25f * a + 0.75f * b, 0.5f * (b + c), 0.75f * c + 0.25f * d };
        // The last group may be incomplete if iOut is no multiple of 4.
        for (int k = 0; k < 4 && i + k < iOut; ++k)
            pOut[i + k] = Store<T>(aOut[k]);
    }
}

template <class T> static void ResampleQuadratic(T const* pIn, int iIn, T* pOut, int iOut)
{
    const double dStep = double(iIn) / double(iOut);
    for (int i = 0; i < iOut; ++i) {
        const double d = dStep * double(i);
        const int k = int(d);
        const float f = float(d - k), x0 = k < 1 ? 0.0f : float(pIn[k - 1]), x1 = float(pIn[k]), x2 = float(pIn[k + 1]);
        // A parabola through three neighbours: f = 0 gives x1 and f = 1 gives x2. Values 0, 4 and
        // 4 give 4.5 halfway between the last two. Before the first frame there is silence.
        pOut[i] = Store<T>(x1 + 0.5f * f * ((x0 + x2 - 2.0f * x1) * f + (x2 - x0)));
    }
}

template <class T> static void ResampleCubic(T const* pIn, int iIn, T* pOut, int iOut)
{
    const double dStep = double(iIn) / double(iOut);
    for (int i = 0; i < iOut; ++i) {
        const double d = dStep * double(i);
        const int k = int(d);
        // Only x3 can lie behind the copied frame, and then it counts as silence.
        const float f = float(d - k), x0 = k < 1 ? 0.0f : float(pIn[k - 1]), x1 = float(pIn[k]), x2 = float(pIn[k + 1]),
                    x3 = k + 2 <= iIn ? float(pIn[k + 2]) : 0.0f;
        // A cubic through x1 and x2 whose slope at each is half the difference of the neighbours,
        // so pieces join without a kink. Values 0, 0, 8 and 8 give 4 in the middle.
        const float c1 = 0.5f * (x2 - x0), w = x1 - x2 + c1, c3 = 0.5f * (x3 - x1) + (x1 - x2) + w, c2 = -(w + c3);
        pOut[i] = Store<T>(((c3 * f + c2) * f + c1) * f + x1);
    }
}

template <class T> void AudioFileTemplate<T>::resample(float fRate, ResampleMode eMode)
{
    if (fRate == m_fRate || m_iSamples < 2 || !(fRate > 0.0f))
        return;
    const float fRatio = fRate / m_fRate;
    // Rounded to whole frames: 1000 frames from 44100 to 48000 Hz become 1088. If the length stays
    // the same, the rate is not changed either.
    const int iIn = m_iSamples - 1, iOut = int(float(iIn) * fRatio + 0.5f);
    if (iOut == iIn || iOut < 1)
        return;
    if (eMode == kResampleLinear3To4IfExact)
        eMode = int64_t(iOut) * 3 == int64_t(iIn) * 4 ? kResampleLinear3To4 : kResampleLinear;
    const auto run = eMode == kResampleLinear3To4  ? ResampleLinear3To4<T>
                     : eMode == kResampleQuadratic ? ResampleQuadratic<T>
                     : eMode == kResampleCubic     ? ResampleCubic<T>
                                                   : ResampleLinear<T>;
    AudioFileTemplate file(m_iChannels, iOut, fRate, m_fTailSeconds);
    for (int c = 0; c < m_iChannels; ++c) {
        run(getSamples(c), iIn, file.getSamples(c), iOut);
        // The extra frame is taken over, because whether it copies the first or the last frame is
        // not known here.
        file.getSamples(c)[iOut] = getSamples(c)[iIn];
    }
    // Only the samples are exchanged, so key, tempo and gain survive. Length and rate must change
    // along with them, since Stride() depends on both.
    m_Samples.Swap(file.m_Samples);
    m_iSamples = file.m_iSamples;
    m_fRate = fRate;
    // Zero stays zero, because a loop end of 0 means that there is none. Markers may lie far
    // behind the end, so the product is limited to the largest int.
    for (int* p : { &m_iRegionStart, &m_iRegionEnd, &m_iLoopStart, &m_iLoopEnd })
        if (*p > 0)
            *p = int(std::min(double(*p) * double(fRatio) + 0.5, 2147483647.0));
}

template <class T> void AudioFileTemplate<T>::scale(float fGain)
{
    if (fGain == 1.0f)
        return;
    // Includes the extra frame, so that interpolation at the end finds the same level. m_fGain is
    // not touched.
    for (int c = 0; c < m_iChannels; ++c)
        for (int i = 0; i < m_iSamples; ++i)
            getSamples(c)[i] = Store<T>(float(getSamples(c)[i]) * fGain);
}

template <class T> void AudioFileTemplate<T>::reverse(bool bWrap, bool bReverseMarkers)
{
    if (m_iSamples < 2)
        return;
    const int n = m_iSamples - 1;
    // The extra frame stays out of the turn, and Complete then fills it to match the new order.
    for (int c = 0; c < m_iChannels; ++c)
        std::reverse(getSamples(c), getSamples(c) + n);
    Complete(bWrap);
    // The old end becomes the start: with 100 frames, 20 to 50 turns into 50 to 80. An end below 1
    // means no range, and both become 0.
    const auto turn = [n](int& iStart, int& iEnd) {
        const int iOldStart = iStart;
        iStart = iEnd < 1 ? 0 : n - iEnd;
        iEnd = iEnd < 1 ? 0 : n - iOldStart;
    };
    if (bReverseMarkers) {
        turn(m_iRegionStart, m_iRegionEnd);
        turn(m_iLoopStart, m_iLoopEnd);
    }
}

template <class T> bool AudioFileTemplate<T>::flattenPitch(float fPitch, bool bWrap, PitchLockImportMode eMode)
{
    if (m_iChannels < 1 || m_iSamples < 2)
        return false;
    const ePitchLockMode eLock = eMode == kPitchLockOctaveAndFifth ? kLockOctaveAndFifth
                                 : eMode == kPitchLockOctave       ? kLockOctave
                                                                   : kLockPitch;
    std::vector<std::vector<float>> vSound;
    // Samples are written only after this has succeeded, so a failure leaves the sound as it was.
    if (!PliantPitchOffLineProcess(nullptr, this, fPitch, eLock, vSound))
        return false;
    // read hands out samples with the gain applied, so it is divided out before storing, or it
    // would count twice. With a gain of 2, a result of 0.5 is stored as 8192 and read back as 0.5.
    const float fFullScale = (std::is_same_v<T, short> ? 32768.0f : 1.0f) / m_fGain;
    for (int c = 0; c < m_iChannels && c < int(vSound.size()); ++c)
        for (int i = 0; i < m_iSamples - 1 && i < int(vSound[size_t(c)].size()); ++i)
            getSamples(c)[i] = Store<T>(vSound[size_t(c)][size_t(i)] * fFullScale);
    Complete(bWrap);
    return true;
}

// The class instantiation in AudioFile.cpp does not see the bodies defined here, so they are
// instantiated one by one. A further template member in this file needs its own line.
#define EDITING(T)                                                                                              \
    template bool AudioFileTemplate<T>::assign(T const* const*, int, int, float, float, bool);                  \
    template bool AudioFileTemplate<T>::copySegment(AudioFileTemplate const&, int, int, int, int, float, bool); \
    template void AudioFileTemplate<T>::resample(float, ResampleMode);                                          \
    template void AudioFileTemplate<T>::scale(float);                                                           \
    template void AudioFileTemplate<T>::reverse(bool, bool);                                                    \
    template bool AudioFileTemplate<T>::flattenPitch(float, bool, PitchLockImportMode);
EDITING(short)
EDITING(float)
#undef EDITING
}
