#include "platform/MusicalContext.h"
#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstdint>
#include <cstring>

// The published state in words. One thread writes, any may read: the words are whole if the count is even and the same
// before and after reading.
static constexpr size_t kWords = (sizeof(TransportState) + 7) / 8;
static std::atomic<uint64_t> s_aWords[kWords];
static std::atomic<uint64_t> s_uCount{ 0 };
static thread_local TransportState s_Own;
static thread_local bool s_bOwn;
static thread_local uint64_t s_uOwnEpoch;
static std::atomic<uint64_t> s_uEpoch{ 1 }; // a reset makes every thread forget its own state

void SetTransportState(TransportState const& state)
{
    s_Own = state;
    s_bOwn = true;
    s_uOwnEpoch = s_uEpoch.load(std::memory_order_relaxed);
    uint64_t uCount = s_uCount.load(std::memory_order_relaxed);
    if (uCount & 1 || !s_uCount.compare_exchange_strong(uCount, uCount + 1, std::memory_order_acquire))
        return; // another thread is writing; either state will do
    uint64_t aWords[kWords] = {};
    std::memcpy(aWords, &state, sizeof state);
    for (size_t i = 0; i < kWords; ++i)
        s_aWords[i].store(aWords[i], std::memory_order_release);
    s_uCount.store(uCount + 2, std::memory_order_release);
}

TransportState GetTransportState()
{
    if (s_bOwn && s_uOwnEpoch == s_uEpoch.load(std::memory_order_relaxed))
        return s_Own;
    TransportState state;
    for (;;) {
        const uint64_t uCount = s_uCount.load(std::memory_order_acquire);
        if (uCount == 0)
            return state;
        uint64_t aWords[kWords];
        for (size_t i = 0; i < kWords; ++i)
            aWords[i] = s_aWords[i].load(std::memory_order_acquire);
        if (!(uCount & 1) && s_uCount.load(std::memory_order_relaxed) == uCount) {
            std::memcpy(static_cast<void*>(&state), aWords, sizeof state);
            return state;
        }
    }
}

void ResetTransportState()
{
    s_uEpoch.fetch_add(1);
    SetTransportState(TransportState());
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
                                                         lBlockStart >= lCycleEnd) { // the part after a jump back
            lBlockStart -= lCycle;
            lBlockEnd -= lCycle;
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
