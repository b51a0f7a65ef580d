#pragma once
#include <array>
#include <atomic>
#include <cstdint>
#include <initializer_list>

inline namespace vxdsp {

// Commands for loop engines
enum eLooperCommand : int32_t {
    kNoCommand = -999,
    kStopCommand = -1,
    kPlayCommand = -2,
    kPlayReverseCommand = -7,
    kUndoCommand = -8,
    kRedoCommand = -9,
    kPatchStoppingCommand = -10, // also when another group starts: stop at the next point
    kRecordOnCommand = -11,
    kRecordOffCommand = -12,
    kRestartCommand = -13,
    kClearCommand = -14,
    kFadeOutCommand = -15,
    kDeferredPlayCommand = -16, // starts with the song
    kDeferredRecordCommand = -17,
    kPatchStartingCommand = -18,
    kEstablishLengthCommand = -20, // the recorder: the first take ends here
    kSeekCommand = -20             // the player
};

// Below 5 an engine stands, from 5 on it runs
enum eLooperTransportMode : int32_t {
    kLooperStopped = 0,
    kLooperWaitingToPlay = 1, // for the next beat or bar; players also for the song
    kLooperArmedToPlay = 2,   // the recorder: for the song to start
    kLooperArmedToRecord = 3,
    kLooperWaitingToRecord = 4,
    kLooperPlaying = 5,
    kLooperRecording = 6,
    kLooperStopping = 7,  // at the next beat or bar
    kLooperFadingOut = 8, // this and the next: only the player
    kLooperFadingIn = 9,
    kLooperBeginsAnew = 10, // this and the next: the recorder plays, and begins anew at the next beat or bar
    kLooperArmedAnew = 11   // the same, once the song runs
};

enum eLooperQuantizeType : int32_t { kSnapOff = 0, kSnapBeat = 1, kSnapBar = 2, kSnapMarker = 3 };
enum eSyncMode : int32_t { kSyncOff = 0, kSyncToHost = 1 };

// Commands on their way to the audio thread. Any thread may send, automation on the audio thread too.
class CLooperCommandRing
{
public:
    bool Send(eLooperCommand eCommand) // false when the engine has not been running for 1024 commands
    {
        uint64_t u = m_uWritten.load(std::memory_order_relaxed);
        do {
            if (u - m_uRead.load(std::memory_order_acquire) >= kSlots)
                return false;
        } while (!m_uWritten.compare_exchange_weak(u, u + 1, std::memory_order_relaxed));
        m_aSlots[u % kSlots].store(eCommand, std::memory_order_release);
        return true;
    }

    // The audio thread. A command that is just being written counts as not sent yet.
    eLooperCommand Next()
    {
        int32_t i;
        while ((i = m_aSlots[m_uRead.load(std::memory_order_relaxed) % kSlots].load(std::memory_order_acquire)) ==
               kNoCommand) // taken back
            Remove();
        return i ? eLooperCommand(i) : kNoCommand;
    }
    eLooperCommand Receive()
    {
        const eLooperCommand eCommand = Next();
        if (eCommand != kNoCommand)
            Remove();
        return eCommand;
    }
    bool IsEmpty() const
    {
        return m_uRead.load(std::memory_order_acquire) == m_uWritten.load(std::memory_order_acquire);
    }

    // Any thread: the newest one of these that is on its way, or kNoCommand
    eLooperCommand Newest(std::initializer_list<eLooperCommand> commands) const
    {
        const uint64_t uFirst = m_uRead.load(std::memory_order_acquire);
        for (uint64_t u = m_uWritten.load(std::memory_order_acquire); u > uFirst; --u)
            for (eLooperCommand e : commands)
                if (m_aSlots[(u - 1) % kSlots].load(std::memory_order_acquire) == e)
                    return e;
        return kNoCommand;
    }
    bool Holds(eLooperCommand eCommand) const { return Newest({ eCommand }) == eCommand; }
    void TakeBack(std::initializer_list<eLooperCommand> commands) // those that are still on their way
    {
        const uint64_t uEnd = m_uWritten.load(std::memory_order_acquire);
        for (uint64_t u = m_uRead.load(std::memory_order_acquire); u < uEnd; ++u)
            for (int32_t i : commands)
                m_aSlots[u % kSlots].compare_exchange_strong(i, kNoCommand);
    }

private:
    void Remove()
    {
        const uint64_t u = m_uRead.load(std::memory_order_relaxed);
        m_aSlots[u % kSlots].store(0, std::memory_order_release);
        m_uRead.store(u + 1, std::memory_order_release);
    }

    static constexpr uint64_t kSlots = 1024;
    std::array<std::atomic<int32_t>, kSlots> m_aSlots{}; // 0: free
    std::atomic<uint64_t> m_uWritten{ 0 }, m_uRead{ 0 };
};
}
