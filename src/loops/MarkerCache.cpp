/*
 * Serves reads of a sound from windows kept in memory around given positions, and from a disk
 * stream elsewhere. UpdateCache() and ClearCache() build a new list of windows and publish it
 * through m_HandOver, where read() picks it up. read() cuts a request into pieces at the end of
 * the sound, and ReadPiece() chooses the source of each. A new stream serves reads ahead at once,
 * but others after commitDiscStream().
 */
#include "loops/MarkerCache.h"
#include "platform/AudioFileIO.h"
#include "platform/VectorDSP.h"
#include <algorithm>

inline namespace vxdsp {

// A marker at 10000 has a window from 7952 up to, but not including, 24336.
static constexpr long long kPreroll = 2048, kWindow = 16384; // frames
static constexpr unsigned kMaxChannels = 64;

void CMarkerCacheAudioProvider::UpdateCache(CFileRef const& file, std::vector<long long> const& vPositions)
{
    CAudioFileIO io; // opened once: a file with many markers takes long to open
    TWindows vNew;
    const auto find = [](TWindows const& v, long long llKey) {
        return std::find_if(v.begin(), v.end(), [=](auto const& p) { return *p == llKey; });
    };
    for (long long llKey : vPositions) {
        if (find(vNew, llKey) != vNew.end())
            continue;
        // Windows are matched by position, not by file, so after a change of file ClearCache() has
        // to come first. A window that is found is shared, not read again.
        const auto itOld = find(m_vWindows, llKey);
        if (itOld == m_vWindows.end() && !io.IsOpen())
            io.Open(file, 2);
        vNew.push_back(itOld != m_vWindows.end() ? *itOld
                                                 : std::make_shared<CachedAudio>(io, llKey, kPreroll, kWindow));
    }
    std::sort(vNew.begin(), vNew.end(), [](auto const& a, auto const& b) { return *a < *b; });
    // This compares pointers. As both lists are sorted by position, equal sets of reused windows
    // are equal here, and nothing is published.
    if (vNew == m_vWindows)
        return;
    m_vWindows = std::move(vNew);
    Publish();
}

void CMarkerCacheAudioProvider::ClearCache()
{
    m_vWindows.clear();
    Publish();
}

void CMarkerCacheAudioProvider::TickleMemory() const
{
    for (auto const& pWindow : m_vWindows)
        pWindow->TickleMemory();
}

void CMarkerCacheAudioProvider::ReadPiece(CAudioDataProvider& stream, TWindows const* pWindows, float** ppTo,
                                          unsigned uChannels, unsigned uStart, unsigned uFrames, bool bReverse,
                                          bool bAhead)
{
    const Range<long long> range{ uStart, uFrames };
    if (pWindows)
        for (auto const& pWindow : *pWindows)
            if (pWindow->IsCached(range) && pWindow->Read(ppTo, uChannels, uStart, uFrames)) {
                // The stream is still called below, but without buffers, so it learns the position
                // and doesn't overwrite the window's sound.
                ppTo = nullptr;
                break;
            }
    stream.read(ppTo, uChannels, uStart, uFrames, bReverse, bAhead, nullptr);
}

bool CMarkerCacheAudioProvider::read(float** ppTo, unsigned uChannels, unsigned uStart, unsigned uFrames, bool bReverse,
                                     bool bAhead, unsigned*)
{
    CAudioDataProvider* const pStream = bAhead ? m_pPending : m_pCurrent;
    if (!pStream)
        return false;
    if (!ppTo) {
        pStream->read(nullptr, uChannels, uStart, uFrames, bReverse, bAhead, nullptr);
        return true;
    }
    // Reads ahead may come from any thread, so they stay away from the hand-over.
    TWindows const* const pWindows = bAhead ? nullptr : m_HandOver.TakeNew();
    // A mono track hears both sides, each at half its level
    const bool bMix = uChannels == 1 && pStream->numChannels() > 1, bLoop = m_bLoop;
    const unsigned uLength = pStream->numFrames(),
                   uOwn = bMix ? 2 : std::min({ uChannels, pStream->numChannels(), kMaxChannels });
    float *apTo[kMaxChannels], aRight[1024] = {};
    for (unsigned uDone = 0, n; uDone < uFrames; uDone += n) {
        // In 64 bits, because start plus offset may exceed 32.
        const uint64_t uPosition = uint64_t(uStart) + uDone;
        // Also guards the modulo below against a length of 0. Past the end of a sound that doesn't
        // loop there is silence, and the read still succeeds.
        if (uLength == 0 || uOwn == 0 || (!bLoop && uPosition >= uLength)) {
            for (unsigned c = 0; c < uChannels; ++c)
                Vec::Clear(ppTo[c] + uDone, uFrames - uDone);
            return true;
        }
        const unsigned uFrom = unsigned(uPosition % uLength);
        // With 1000 frames, a looped read of 256 from 900 takes 100 frames there and then 156 from
        // 0.
        n = std::min(uFrames - uDone, uLength - uFrom);
        if (bMix)
            n = std::min(n, unsigned(std::size(aRight)));
        // When mixing, the second channel has no buffer of the caller's and goes to aRight, which
        // is why pieces are then limited to its 1024 frames.
        for (unsigned c = 0; c < uOwn; ++c)
            apTo[c] = c < uChannels ? ppTo[c] + uDone : aRight;
        ReadPiece(*pStream, pWindows, apTo, uOwn, uFrom, n, bReverse, bAhead);
        for (unsigned i = 0; i < n && bMix; ++i)
            apTo[0][i] = 0.5f * (apTo[0][i] + aRight[i]);
        for (unsigned c = uOwn; c < uChannels; ++c) // a mono file is heard on both sides
            Vec::Copy(apTo[uOwn - 1], ppTo[c] + uDone, n);
    }
    return true;
}
}
