#pragma once
#include "dsp/filters/MinimalPhaseCrossover.h"
#include "dsp/glide/FilterGlide.h"
#include "dsp/glide/Glide.h"
#include "effects/remix/slicer/LoopClock.h"
#include "effects/remix/slicer/LoopPictures.h"
#include "effects/remix/slicer/SliceReader.h"
#include "framework/BasicFX.h"
#include "framework/ProcData.h"
#include "platform/ObjectHandOver.h"
#include <array>
#include <bitset>
#include <cmath>
#include <mutex>

inline namespace vxdsp {

namespace Chopshop {
constexpr int kNumPatterns = 11; // number 0 is off
using TPatterns = std::array<Pattern, kNumPatterns>;

// Records what comes in and plays it back in slices, in time with the host's song. Changes of the pattern, and jumps in
// it, cross-fade. "Turns" are changes of patterns by the song's automation.
class ChopshopFX final : public CBasicFX
{
public:
    ChopshopFX(float fFs, long lChannels);

    // The main thread
    // Played from the next TakePatterns on at the latest. uTurns: the count of Turns that these patterns include.
    void SetPatterns(TPatterns const& patterns, uint32_t uTurns = 0);
    uint32_t Turns() const { return m_uTurns; }
    void Update(); // now and then: slow songs need a longer recording
    void SetBypassed(bool bBypassed) { m_bBypassed = bBypassed; }
    CLoopPictures m_Pictures;

    // The audio thread
    void TakePatterns() { m_bNews = true; }
    void SelectPattern(int iPattern);
    void BeginTurns();                 // takes the main thread's patterns if they include all turns
    Pattern& Turn(int iPattern);       // the pattern, for the song to change; not number 0
    void HasTurned();                  // after Turn: counts it, and plays the pattern
    void SetMix(float fMix);           // values beyond 0 to 1 are ignored
    void SetXOverFrequency(float fHz); // only sound above it is sliced; beyond 20 to 10000 Hz: everything
    long RegionGate() const            // slices reach back by up to two loops; rounded up to seconds
    {
        return long(std::ceil(2.0 * m_Clock.Frames() / double(m_fFs)) * double(m_fFs));
    }
    double LoopPhase() const { return m_dPhase; } // after the last block, both as shares of the loop
    double ReadPhase() const { return m_dReadPhase; }

    void Reset() override;
    void TickleMemory() override;
    long OnProcess(TProcessInfo* pInfo) override;

private:
    static constexpr long kMaxFrames = CSliceReader::kMaxFrames; // CBasicFX cuts longer blocks up
    struct TRecording
    {
        CSliceReader::TLines m_vLines; // by channel
        long m_lFrom = 0;              // holds everything since this frame
        long Frames() const { return m_vLines[0].Size(); }
    };
    using TBuffers = std::vector<CAlignedBuffer<float>>;

    std::unique_ptr<TRecording> MakeRecording(long lFrames) const;
    long FramesNeeded() const;
    void TakeRecording();
    void TakeNews();
    void Record(TProcessInfo const* pInfo);
    void Play(long lFrom, long lTo, double dPhase);
    void FindSlice(double dPhase);
    void NextSlice(long lFrame);
    void StartSlice(long lFrame, bool bFollows);
    void Render(long lFrom, long lFrames);
    void Mix(TProcessInfo* pInfo);
    long FramesToEnd() const; // of the slice, from where it stands
    long FramesToWait(long lNow) const;

    // Main thread to audio
    struct TKnownPatterns
    {
        TPatterns m_aPatterns;
        uint32_t m_uTurns;
    };
    TObjectHandOver<TKnownPatterns> m_Patterns;
    TShared<uint32_t> m_uTurns{ 0 };
    TShared<float> m_fLongestLoop{ 4.0f }; // quarter notes
    TShared<double> m_dFramesPerQuarter;
    TShared<bool> m_bBypassed{ false }, m_bHasNextRecording{ false };
    std::mutex m_Mutex; // held while recordings change hands
    std::unique_ptr<TRecording> m_pOtherRecording;
    long m_lRecordingFrames; // of the longest one made

    // The audio thread
    std::unique_ptr<TRecording> m_pRecording, m_pNextRecording;
    bool m_bFillsNext = false;    // it takes over when it holds as much
    long m_lNow = 0;              // frames recorded since the reset
    std::vector<Slice> m_vSlices; // of the pattern that plays
    float m_fQuarterNotes = 4.0f;
    TDeclick m_Declick;
    int m_iPattern = 1;
    TPatterns m_aTurned; // changed by the song; the main thread's patterns follow
    std::bitset<kNumPatterns> m_Turned;
    bool m_bNews = true;

    CLoopClock m_Clock;
    CTempoMemory m_Tempos; // of the recording
    double m_dPhase = 0.0, m_dReadPhase = 0.0;
    long m_lSlice = 0;
    bool m_bElsewhere = true; // the song or the pattern has jumped: looks which slice it is
    bool m_bPlays = false;
    CSliceReader m_Reader, m_Leaving;
    long m_lReaderEnd = 0, m_lLeavingEnd = 0; // the frames at which they end
    long m_lJoin = 0, m_lJoinLeft = 0;
    bool m_bJoinsStart = false; // at a slice's start, whose first hit counts

    CProcData m_ProcData;
    CMinimalPhaseCrossoverFilter m_Crossover;
    CFilterGlide m_SplitFrequency;
    CGlide m_Mix, m_Split, m_Bypass;
    // Of the present block. m_bSplit: only its upper band is sliced; m_bInputOnly: it is the input, unchanged so far
    bool m_bSplit = false, m_bInputOnly = false;
    TBuffers m_vLow, m_vHigh, m_vWet, m_vLeavingWet;
    std::vector<float*> m_vpWet, m_vpLeaving;
};
}
}
