#pragma once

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

// Each thread that publishes has a transport of its own, so that tests can render in parallel; other threads see the
// state that was published last
void SetTransportState(TransportState const& state); // the audio thread, before each block; never waits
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
