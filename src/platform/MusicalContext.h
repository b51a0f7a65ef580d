#pragma once

inline namespace vxdsp {

// Song positions count in units of 1 / (960 * 2^32) quarter note; a tick is 1 / 15360 quarter note
constexpr double kSongUnitsPerQuarter = 960.0 * 4294967296.0;
constexpr int kSongUnitsToTicks = 28; // shift

// What the host publishes before each block, valid for the block's first frame
struct TransportState
{
    long lPosition = 0;     // sample position of the block
    long lSongPosition = 0; // units
    long lTempo = 120000;   // quarter notes per minute, times 1000; each plug-in also gets the tempo by SetBPM
    long lNumerator = 4, lDenominator = 4;
    long lBarStart = 0, lCycleStart = 0, lCycleEnd = 0; // units
    bool bPlaying = false, bCycling = false;
    long lKey = 0; // low 32 bits root, high 32 bits 0 major, 1 minor
    bool bStatus = false;
};

// Several songs may play at once, such as a bounce or a preview beside the live song, each on threads of its own. So
// plug-ins hear what was published for their block: by their own thread, or else by another one, which may have left
// them to it. A thread goes on with the song that it heard last if nothing was published for a block.
void SetTransportState(TransportState const& state); // the audio thread, before each block; never waits
void FollowTransport(long lPosition);                // plug-ins call it when their block begins
TransportState GetTransportState();
void ResetTransportState(); // tests

// Tempo, metre and song position of a block
class CMusicalContext
{
public:
    using TCallback = void (*)(long, long, float, CMusicalContext&, bool);
    CMusicalContext(long lPosition, long lFrames, float fSampleRate, TCallback pCallback = nullptr, bool bFlag = false);

    float fSampleRate;
    long lTempo;                   // as in TransportState, but always positive
    long lNumerator, lDenominator; // always at least 1
    // Units, at the first frame and behind the last; the end may lie beyond the cycle's end
    long lBlockStart, lBlockEnd;
    long lBarStart; // start of the bar in which the block starts
    long lCycleStart, lCycleEnd;
    bool bPlaying, bCycling;
    long lTick, lTickOffset; // first whole tick of the block, and its offset in samples
    long lBarTick, lCycleStartTick, lCycleEndTick;
    long lKey;
    bool bStatus;
};
}
