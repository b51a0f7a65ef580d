#include "platform/MusicalContext.h"
#include "platform/MainLoop.h"
#include "platform/RenderThread.h"
#include "platform/Shared.h"
#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <utility>

inline namespace vxdsp {

namespace {
// What a thread has published last. One thread writes, any may read.
class CPublished
{
public:
    void Write(TransportState const& state)
    {
        uint64_t uCount = m_uCount.load(std::memory_order_relaxed);
        if (uCount & 1 || !m_uCount.compare_exchange_strong(uCount, uCount + 1, std::memory_order_acquire))
            return; // a thread that shares this place is writing
        uint64_t auWords[kWords] = {};
        std::memcpy(auWords, &state, sizeof state);
        for (size_t i = 0; i < kWords; ++i)
            m_auWords[i].store(auWords[i], std::memory_order_release);
        m_uCount.store(uCount + 2, std::memory_order_release);
        m_dTime = MainLoop::CoarseNow();
    }
    TransportState Read() const
    {
        TransportState state;
        for (;;) {
            const uint64_t uCount = m_uCount.load(std::memory_order_acquire);
            uint64_t auWords[kWords];
            for (size_t i = 0; i < kWords; ++i)
                auWords[i] = m_auWords[i].load(std::memory_order_acquire);
            if (!(uCount & 1) && m_uCount.load(std::memory_order_relaxed) == uCount) {
                std::memcpy(static_cast<void*>(&state), auWords, sizeof state);
                return state;
            }
        }
    }
    long Position() const { return long(m_auWords[0].load(std::memory_order_relaxed)); }
    bool IsRecent() const { return MainLoop::CoarseNow() - m_dTime < 1.0; } // within a second
    void Forget() { m_dTime = -1e9; }

private:
    static constexpr size_t kWords = (sizeof(TransportState) + 7) / 8;
    static_assert(offsetof(TransportState, lPosition) == 0); // the first word
    // The words are whole if the count is even and the same before and after reading
    std::atomic<uint64_t> m_uCount{ 0 }, m_auWords[kWords] = {};
    TShared<double> m_dTime{ -1e9 }; // seconds
};
constexpr unsigned kPlaces = 64; // if more threads publish, some share one
constexpr long kLongestBlock = 8192;
CPublished s_aPublished[kPlaces];
std::atomic<unsigned> s_uThreads{ 0 };
std::atomic<CPublished*> s_pNewest{ nullptr };

thread_local TransportState s_Own;  // what this thread has published last
thread_local CPublished* s_pOwn;    // the same for the others; null: nothing yet
thread_local CPublished* s_pHeard;  // the song that plays on this thread; null: the newest
thread_local CPublished* s_pBefore; // what it played until then, or the same if it didn't go on
thread_local long s_lLastBlock;     // its position
} // namespace

void SetTransportState(TransportState const& state)
{
    if (!s_pOwn)
        s_pOwn = &s_aPublished[s_uThreads++ % kPlaces];
    s_Own = state;
    s_pOwn->Write(state);
    s_pHeard = s_pBefore = s_pOwn;
    s_pNewest = s_pOwn;
}

void FollowTransport(long lPosition)
{
    if (CRenderThread::IsPlaying())
        return; // a plug-in within another one
    const long lStep = lPosition - std::exchange(s_lLastBlock, lPosition);
    CPublished* const pHeard = s_pHeard;
    if (pHeard && pHeard->Position() == lPosition && (pHeard == s_pNewest || pHeard->IsRecent()))
        return; // nothing new, unless that song ended here long ago
    CPublished* pFound = nullptr;
    for (CPublished* p = s_aPublished; p < s_aPublished + std::min(s_uThreads.load(), kPlaces); ++p)
        if (p->Position() == lPosition && p->IsRecent() && (!pFound || p == s_pNewest))
            pFound = p;
    if (pFound) {
        const bool bGoesOn = lStep >= 0 && lStep <= kLongestBlock;
        s_pBefore = bGoesOn ? pHeard : pFound;
        s_pHeard = pFound;
    } else if (pHeard && pHeard->Position() > lPosition && pHeard->IsRecent()) {
        s_pHeard = s_pBefore; // it was a bounce on its way past a song that is published only when it changes
    }
}

TransportState GetTransportState()
{
    CPublished const* p = s_pHeard;
    if (!p || (!CRenderThread::IsPlaying() && !p->IsRecent())) // such as the main thread's, long after a bounce
        p = s_pNewest;
    return !p ? TransportState() : p == s_pOwn ? s_Own : p->Read();
}

void ResetTransportState()
{
    for (CPublished& p : s_aPublished)
        p.Forget();
    s_pHeard = s_pBefore = nullptr;
    s_pNewest = nullptr;
}

CMusicalContext::CMusicalContext(long lPosition, long lFrames, float fFs, TCallback, bool) : fSampleRate(fFs)
{
    const TransportState t = GetTransportState();
    lTempo = std::max(t.lTempo, 1L);
    lNumerator = std::max(t.lNumerator, 1L);
    lDenominator = std::max(t.lDenominator, 1L);
    lCycleStart = t.lCycleStart;
    lCycleEnd = t.lCycleEnd;
    bPlaying = t.bPlaying;
    bCycling = t.bCycling;
    lKey = t.lKey;
    bStatus = t.bStatus;
    lBarStart = t.lBarStart;
    lTickOffset = 0;
    lBlockStart = lBlockEnd = t.lSongPosition;
    const double dUnitsPerSample =
        bPlaying && fFs > 0.0f ? double(lTempo) / (60000.0 * double(fFs)) * kSongUnitsPerQuarter : 0.0;
    if (dUnitsPerSample > 0.0) {
        const auto songPosition = [&](long l) { // clipped where an absurd tempo would overflow
            return t.lSongPosition +
                   std::llround(std::clamp(double(l - t.lPosition) * dUnitsPerSample, -0x1p61, 0x1p61));
        };
        lBlockStart = songPosition(lPosition);
        lBlockEnd = songPosition(lPosition + lFrames);
        if (const long lCycle = lCycleEnd - lCycleStart; bCycling && lCycle > 0 && t.lSongPosition < lCycleEnd &&
                                                         lBlockStart >= lCycleEnd) { // the song has jumped back since
            const long lJumps = (lBlockStart - lCycleEnd) / lCycle + 1;
            lBlockStart -= lJumps * lCycle;
            lBlockEnd -= lJumps * lCycle;
        }
        const double dBar = kSongUnitsPerQuarter * 4.0 * double(lNumerator) / double(lDenominator);
        lBarStart += std::llround(std::floor(double(lBlockStart - lBarStart) / dBar) * dBar);
    }
    const long lUnitsPerTick = 1L << kSongUnitsToTicks;
    lTick = (lBlockStart + lUnitsPerTick - 1) >> kSongUnitsToTicks;
    if (dUnitsPerSample > 0.0)
        lTickOffset = std::lround(double((lTick << kSongUnitsToTicks) - lBlockStart) / dUnitsPerSample);
    lBarTick = lBarStart >> kSongUnitsToTicks;
    lCycleStartTick = lCycleStart >> kSongUnitsToTicks;
    lCycleEndTick = lCycleEnd >> kSongUnitsToTicks;
}
}
