/*
 * Loads sound files into planes of 16-bit or float samples, writes them back, and hands them out
 * as floats. Loading fills a separate object: the file is opened and checked, ReadPlanes fills the
 * planes, Complete adds the frame behind the last one, and the markers are converted to the
 * object's own frames before it replaces the old content. The gain ties reading and writing
 * together: loading may store the sound softer, and the code that gives out floats or saves
 * multiplies by the gain again.
 */
#include "quasar/audio/samples/AudioFile.h"
#include "platform/AudioFileIO.h"
#include "platform/AudioFileMarks.h"
#include "platform/Memory.h"
#include "platform/SampleFormats.h"
#include "platform/SystemServices.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <climits>
#include <cmath>
#include <type_traits>
#include <utility>

namespace QuasarAudioLib2 {

// Full scale is 32768, so -32768 becomes exactly -1 while 32767 stays just below 1.
static float ToFloat(short i) { return float(i) * (1.0f / 32768.0f); }

// Lets the templates below call ToFloat for both sample types.
static float ToFloat(float f) { return f; }

template <class T>
AudioFileTemplate<T>::AudioFileTemplate(int iChannels, int iFrames, float fRate, float fTailSeconds)
    : m_iSamples(iFrames + 1), m_iChannels(iChannels), m_fRate(fRate), m_fTailSeconds(fTailSeconds)
{
    // Stride() is computed from the frame count, rate and tail, so these must be set first. Two
    // channels of 44100 frames at 44100 Hz with a tail of half a second take 2 * (44101 + 22050)
    // values.
    m_Samples.Allocate(size_t(iChannels) * Stride());
}

// Needs at least one frame. With 100 frames, index 100 gets a copy of index 0 or 99. Code that
// moves or replaces samples calls this again, or the extra frame and the hits would still belong
// to the old sound.
template <class T> void AudioFileTemplate<T>::Complete(bool bWrap)
{
    for (int c = 0; c < m_iChannels; ++c) {
        T* p = getSamples(c);
        p[m_iSamples - 1] = p[bWrap ? 0 : m_iSamples - 2];
    }
    if constexpr (std::is_same_v<T, short>) // only zones need hits
        m_Hits = FindHits(*this);
}

template <class T> bool AudioFileTemplate<T>::isSupportedFileType(unsigned uType)
{
    for (unsigned u : { kAudioFileTypeWave, kAudioFileTypeAIFF, kAudioFileTypeNative, kAudioFileTypeAAC,
                        kAudioFileTypeMP4, kAudioFileTypeMP3 })
        if (u == uType)
            return true;
    return false;
}

template <class T> std::vector<std::string> AudioFileTemplate<T>::supportedFileExtensions()
{
    std::vector<std::string> v;
    // The table ends with an entry whose extension is empty.
    for (TAudioFileExtension const* p = CFileUtilAudioFileExtensions; *p->m_pExtension; ++p)
        if (isSupportedFileType(p->m_uType))
            v.push_back(p->m_pExtension);
    return v;
}

// Reads interleaved frames into planes. Floats may go above full scale, where integers would be clipped: then all of
// the sound is stored softer, and fGain brings it back. Peaks beyond 24 dB are damage. They are clipped, or the rest
// would have too few bits
template <class T>
static bool ReadPlanes(CAudioFileIO& io, int iStart, int iFrames, std::vector<T*> const& vTo, float& fGain)
{
    const size_t uChannels = size_t(io.GetNumChannels());
    // Starting at 1 keeps the gain from falling below 1, so quiet files are stored as they are.
    float fPeak = 1.0f;
    const auto measure = [&](float const* pFrames, long, long lCount) {
        fPeak = std::max(fPeak, Vec::MaxMagnitude(pFrames, size_t(lCount) * uChannels));
    };
    // Measuring reads the whole range once more, so it is done only for 16-bit planes and this
    // sample kind. The peak covers all channels of the file, even those that are not kept.
    if (std::is_same_v<T, short> && io.Info().m_iSampleKind == 1 && io.ReadInPieces(iStart, iFrames, measure) != 0)
        return false;
    // With a peak of 2 the gain is 2, and a value of 1.5 is stored as 0.75 and read back as 1.5.
    fGain = fPeak < 16.0f ? fPeak : 1.0f;
    const float fScale = 1.0f / fGain;
    std::vector<float> vScaled;
    // lFrom indexes the planes directly, so it has to count from iStart and not from the file's
    // beginning.
    const auto take = [&](float const* pFrames, long lFrom, long lCount) {
        std::vector<T> v(size_t(lCount) * uChannels);
        if (fScale < 1.0f) {
            vScaled.resize(v.size());
            std::transform(pFrames, pFrames + v.size(), vScaled.begin(), [=](float f) { return f * fScale; });
            pFrames = vScaled.data();
        }
        GetConvertFloatToN(sizeof(T), std::is_same_v<T, float>)(v.data(), pFrames, long(v.size()), nullptr, 1);
        // There may be fewer planes than channels in the file. Stepping by uChannels skips the
        // others.
        for (size_t c = 0; c < vTo.size(); ++c)
            for (long i = 0; i < lCount; ++i)
                vTo[c][lFrom + i] = v[size_t(i) * uChannels + c];
    };
    return io.ReadInPieces(iStart, iFrames, take) == 0;
}

template <class T>
bool AudioFileTemplate<T>::load(std::string const& sPath, float fMaxSeconds, int iMaxChannels, int iStartFrame,
                                float fTailSeconds, bool bWrap)
{
    CAudioFileIO io;
    if (io.Open(sPath.c_str(), 0) != 0 || !isSupportedFileType(io.Info().m_uFileType))
        return false;
    AudioFileInfo const& info = io.Info();
    const auto fRate = float(info.m_uSampleRate);
    const int64_t llMax = fMaxSeconds > 0.0f ? int64_t(fRate * fMaxSeconds) : 0;
    const int64_t llThere = info.m_llFrames - iStartFrame;
    const bool bLimited = llMax > 0 && llThere > llMax;
    const int64_t llFrames = bLimited ? llMax : llThere;
    const int iChannels = iMaxChannels > 0 ? std::min(int(info.m_uChannels), iMaxChannels) : int(info.m_uChannels);
    // A start behind the file's end makes llFrames less than 1. Frames, tail and the extra frame
    // must together fit into an int, as m_iSamples and the indices are ints. The rate's test is
    // written this way round to refuse NaN, too.
    if (iStartFrame < 0 || llFrames < 1 || iChannels < 1 || !(fRate > 0.0f) ||
        llFrames >= INT_MAX - int64_t(fTailSeconds * fRate) - 1 ||
        !HVHardwareUtilities_HasEnoughMemoryFor(sizeof(T) * size_t(iChannels) * size_t(llFrames)))
        return false;

    // Filled apart from this object, which is replaced only when nothing can fail any more.
    AudioFileTemplate file(iChannels, int(llFrames), fRate, fTailSeconds);
    std::vector<T*> vPlanes;
    for (int c = 0; c < iChannels; ++c)
        vPlanes.push_back(file.getSamples(c));
    if (!ReadPlanes(io, iStartFrame, int(llFrames), vPlanes, file.m_fGain))
        return false;
    file.Complete(bWrap);
    file.m_bTruncated = bLimited;
    file.m_iOrigStart = iStartFrame;
    // Zero stands for no key in the file, but for a real key in this class, where -1 means none.
    file.m_iRootKey = info.m_uRootKey ? int(int8_t(info.m_uRootKey)) : -1;
    file.m_fBeats = float(info.Quarters());
    file.m_bOneShot = info.m_bNoStretch;
    file.m_fTempo = file.m_bOneShot ? 0.0f : float(info.m_dTempo);
    const bool bBeats = file.m_fBeats > 0.0f && info.m_llLoopLength == 0; // then it loops as a whole
    // Uses the whole file's length, even if only a part is loaded, because the beats are those of
    // the whole: 8 quarters in 176400 frames at 44100 Hz last 4 seconds, which makes 120.
    if (bBeats && info.m_dTempo == 0.0)
        file.m_fTempo = float(double(file.m_fBeats) * 60.0 * double(fRate) / double(info.m_llFrames));

    // Turns a start and length in the file into frames of this object. Loading from frame 1000, a
    // loop at 500 of 2000 frames becomes 0 to 1500. A length of 0 leaves both markers at 0. The
    // end is limited only to the range of int, so it may lie behind what was loaded.
    const auto place = [&](int64_t llStart, int64_t llLength, int& iStart, int& iEnd) {
        if (llLength == 0)
            return;
        llStart -= iStartFrame;
        iStart = int(std::clamp<int64_t>(llStart, 0, llFrames));
        if (llMax > 0 && iStart >= llMax)
            iStart = int(llMax - 1);
        iEnd = int(std::clamp<int64_t>(llStart + llLength, iStart, INT_MAX));
    };
    place(info.m_llRegionStart, info.m_llRegionLength, file.m_iRegionStart, file.m_iRegionEnd);
    place(bBeats ? 0 : info.m_llLoopStart, bBeats ? info.m_llFrames : info.m_llLoopLength, file.m_iLoopStart,
          file.m_iLoopEnd);
    *this = std::move(file);
    return true;
}

template <class T>
short AudioFileTemplate<T>::saveAsFormat(std::string const& sPath, unsigned uFileType, int iBits,
                                         int iMaxChannels) const
{
    const int iChannels = iMaxChannels > 0 ? std::min(m_iChannels, iMaxChannels) : m_iChannels;
    if (iChannels < 1 || m_iSamples < 2)
        return -50;
    const int iOwnBits = m_fGain > 1.0f ? 32 : 8 * int(sizeof(T)); // floats above full scale stay as they are
    CAudioFileIO io;
    if (const short s = io.CreateAndOpenChannels(
            sPath.c_str(), iChannels, iBits > 0 && iBits < iOwnBits ? iBits : iOwnBits, long(m_fRate), uFileType))
        return s;
    // Mixing happens only on the way to a single channel. If two of four are wanted, the first two
    // are written and the others left out.
    const bool bMix = iChannels == 1 && m_iChannels > 1;
    constexpr int kPiece = 16384;
    std::vector<float> v(size_t(kPiece * iChannels));
    short sResult = 0;
    for (int i = 0; i < m_iSamples - 1 && sResult == 0; i += kPiece) {
        const int n = std::min(kPiece, m_iSamples - 1 - i);
        for (int k = 0; k < n; ++k)
            for (int c = 0; c < iChannels; ++c) {
                float f = ToFloat(getSamples(c)[i + k]);
                for (int iOther = 1; bMix && iOther < m_iChannels; ++iOther)
                    f += ToFloat(getSamples(iOther)[i + k]);
                // The mean of all channels cannot be louder than the loudest of them: 0.5 and 0.25
                // make 0.375.
                v[size_t(k * iChannels + c)] = m_fGain * (bMix ? f / float(m_iChannels) : f);
            }
        sResult = io.Write(v.data(), i, n);
    }
    // The loop's end may lie behind the last frame in memory, so it is limited to what was
    // written.
    if (sResult == 0)
        sResult = WriteLoopAndKey(io, m_iLoopStart, std::min(m_iLoopEnd, m_iSamples - 1), m_iRootKey);
    // Closing can still fail, so its status is the result. After an earlier error the new file is
    // given up, and that error is returned.
    if (sResult == 0)
        return io.Close();
    io.Discard();
    return sResult;
}

template <class T>
bool AudioFileTemplate<T>::read(float** ppTo, unsigned uChannels, unsigned uStart, unsigned uFrames, bool bReverse,
                                bool, unsigned*)
{
    // Subtracting before comparing avoids an overflow of uStart + uFrames. The extra frame and the
    // tail are not counted as sound.
    const unsigned n = numFrames(), uThere = n > uStart ? std::min(n - uStart, uFrames) : 0;
    for (unsigned c = 0; c < uChannels; ++c) {
        float* pTo = ppTo[c];
        if (uThere > 0) {
            T const* p = getSamples(int(c));
            // Reversed, uStart counts from the end: with 100 frames and a start of 10, the first
            // frame read is 89.
            for (unsigned i = 0; i < uThere; ++i)
                pTo[i] = m_fGain * ToFloat(p[bReverse ? n - 1 - uStart - i : uStart + i]);
        }
        // What lies behind the end is filled with silence, even if nothing was there and the
        // answer is false.
        std::fill(pTo + uThere, pTo + uFrames, 0.0f);
    }
    return uThere > 0;
}

template <class T> T AudioFileTemplate<T>::getMaxAmp() const
{
    float fMax = 0.0f;
    for (int c = 0; c < m_iChannels; ++c)
        for (int i = 0; i < m_iSamples - 1; ++i)
            fMax = std::max(fMax, std::abs(float(getSamples(c)[i])));
    // Values are as in memory, without the gain. The magnitude of -32768 does not fit into a
    // short, hence the limit.
    return std::is_same_v<T, short> ? T(std::min(fMax, 32767.0f)) : T(fMax);
}

template <class T> void AudioFileTemplate<T>::tickleMemory() const
{
    TickleMemoryRange(m_Samples.data(), allocatedMemory());
}

void AudioFile::getSamplesFloat(float* pTo, int iChannel, int iStart, int iFrames) const
{
    // Unlike read, this does not limit the range or fill up with silence.
    short const* p = getSamples(iChannel) + iStart;
    for (int i = 0; i < iFrames; ++i)
        pTo[i] = getGain() * ToFloat(p[i]);
}

// The member functions are defined outside the header, so both sample types are instantiated here
// for other sources to link to. Those defined in AudioFileEditing.cpp are instantiated there.
template class AudioFileTemplate<short>;
template class AudioFileTemplate<float>;
}
