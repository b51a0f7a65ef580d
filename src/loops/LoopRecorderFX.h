#pragma once
#include "dsp/glide/Glide.h"
#include "loops/LoopBaseFX.h"
#include "loops/LoopBuffers.h"
#include "platform/HandOver.h"

inline namespace vxdsp {

class CFileRef;

// Wraps a position into a loop of lFrames
inline long Wrap(long lPosition, long lFrames) { return (lPosition % lFrames + lFrames) % lFrames; }

// A recorded loop: its sound, its length and its place in the song
struct TRecordedLoop
{
    CLoopStream m_Sound;
    TShared<long> m_lFrames{ 0 }, m_lBeats{ 0 }; // m_lBeats 0: a first take that still goes on
    TShared<bool> m_bReversed{ false };          // plays its sound backwards
    double m_dStart = 0.0;                       // the song's quarter on which it was meant to begin
    // Frames from m_dStart to the start of its sound, as hands aren't exact
    long m_lLate = 0;
    TShared<uint32_t> m_uVersion{ 0 }; // a new number for every change
    uint32_t m_uImport = 0;            // number of the last import that it knows of
};

// Records a loop in time with the song, plays it in either direction, and adds to it. Each pass that has added
// something is a take. The last three can be undone, but never the first. All sound lies in blocks that takes share, so
// that none of this copies a loop.
class CLoopRecorderFX final : public CLoopBaseFX
{
public:
    enum eWhenTransportStartsMode : int32_t { kDoNothing = 0, kClear = 1, kClearAndRecord = 2, kRecord = 3, kPlay = 4 };
    static constexpr long kMaxSeconds = 128;

    CLoopRecorderFX(float fFs, long lChannels, long lMaxFrames, bool bLive, CBasicFXHost* pHost);

    // Commands, from any thread
    void RecordOnCommand() { SendCommand(kRecordOnCommand); }
    void RecordOffCommand() { SendCommand(kRecordOffCommand); }
    void DeferredRecordCommand() { SendCommand(kDeferredRecordCommand); }
    void UndoCommand() { SendCommand(kUndoCommand); }
    void RedoCommand() { SendCommand(kRedoCommand); }
    void ClearCommand() { SendCommand(kClearCommand); }
    void EstablishLoopLengthCommand() { SendCommand(kEstablishLengthCommand); }

    // Settings: the audio thread, before a block
    enum EMonitoring : long { kMonitorOn, kMonitorWhileRecording, kMonitorOff };
    void SetMonitoringMode(long lMode) { m_lMonitoring = lMode; }
    void SetWhenTransportStartsMode(eWhenTransportStartsMode e) { m_eWhenTransportStarts = e; }
    void SetNumerator(long l) { m_lNumerator = l; }
    void SetDenominator(long l) { m_lDenominator = l; }
    void SetPlayFromMode(long lMode) { m_bPlayFromSong = lMode == 1; }
    void SetShouldSetConcertTempoAfterRecord(bool b) { m_bSetsConcertTempo = b; }
    void SetClearToZero(bool b) { m_bClearToZero = b; } // any thread

    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

    // For the shell: whether it has happened since the last question
    bool TakeConcertTempo() { return m_bConcertTempo.Take(); } // the song is to get the first take's tempo
    bool TakeWaveformChanged() { return m_bWaveformChanged.Take(); }
    bool TakeOutOfMemory() { return m_bOutOfMemory.Take(); } // some of the recording is lost

    // The state, for any thread
    bool isBufferEmpty() const { return !m_bHasSound; }
    bool isLengthEstablished() const { return m_lLength != 0; }
    bool CanBegin() const override // an imported file that waits will stop the present loop
    {
        return m_iImport != kNoImport ? IsPatchActive() : CLoopBaseFX::CanBegin() && (m_lLength != 0 || !m_bLive);
    }
    bool WaitsForSong() const // or will, after the commands that are on their way
    {
        const eLooperCommand eOff = m_lLength == 0 ? kRecordOffCommand : kStopCommand; // a loop plays instead
        const eLooperCommand e = m_Commands.Newest({ kDeferredPlayCommand, kDeferredRecordCommand, kPlayCommand,
                                                     kRecordOnCommand, kStopCommand, kPatchStoppingCommand, eOff });
        return e == kNoCommand ? m_eMode == kLooperArmedToPlay || m_eMode == kLooperArmedToRecord
                               : e == kDeferredPlayCommand || e == kDeferredRecordCommand;
    }
    bool isRecording() const
    {
        return m_eMode == kLooperArmedToRecord || m_eMode == kLooperWaitingToRecord || m_eMode == kLooperRecording;
    }
    bool isFadingOut() const { return m_lFadeOutLeft > 0; }
    bool IsWhereSongIs() const { return m_bWhereSongIs; } // playing from the song's position would change nothing
    bool IsClearedToZero() const { return m_bClearToZero; }
    long looperLength() const { return m_lLength ? m_lLength.Get() : kMaxBeats; } // beats
    double totalSeconds() const { return double(frameModulo()) / double(m_fFs); }
    long frameModulo() const { return m_lShownCycle; } // frames of looperLength()
    double GetTempo() const { return m_dShownTempo; }  // quarter notes a minute
    double PlaybackPositionAsFraction() const
    {
        return isPlaying() && m_lShownCycle > 0 ? double(m_lShownPosition) / double(m_lShownCycle) : 0.0;
    }
    double PlaybackPositionInBeats() const { return PlaybackPositionAsFraction() * double(looperLength()); }
    using CLoopTimeHelpers::BeatsPerBar;
    // Pairs of largest and smallest sample; silence becomes a thin line
    void GetWaveformArrayWithSeconds(float fStart, float fEnd, int iPoints, float* pPairs) const;
    void SuspendDrawing() { m_bDrawBlank = true; } // draws silence until the clear that is on its way

    // Files: the main thread
    enum eImportResult : int { kImported = 0, kNoFile = 2, kUnusable = 3, kNoTempo = 4, kTooLong = 6 };
    // The file replaces the loop; a refused file changes nothing. bOfSetting: the loop gets its place in the song back.
    int ImportFile(CFileRef const& file, bool bOfSetting = false);
    short ExportTapeLoop(CFileRef const& file); // 0 or an error; then there is no new file
    TRecordedLoop const& GetNewestLoop();       // while recording up to a second old; valid until the next call
    bool HasNewerLoop() const                   // newer than GetNewestLoop answers, now or soon; call it before that
    {
        return m_Commands.Newest(kThatChangeLoop) != kNoCommand || m_bMayChange.load(std::memory_order_acquire) ||
               m_bChanged.load(std::memory_order_acquire);
    }
    uint32_t GetImportedVersion() const { return m_Imported.m_uVersion; } // of the last file
    bool AllocateMoreBuffersIfNeccesary() { return m_Buffers.AllocateMoreBuffersIfNeccesary(m_lReserve); }

private:
    // The end of a recording: the input fades out in the loop, whatever the transport does. If recording goes on, it
    // only fades out in the take.
    struct TPunchOut
    {
        CLoopStream* m_pSound = nullptr;
        long m_lPosition = 0, m_lLeft = 0, m_lLength = 1;
        bool m_bReversed = false;
        bool m_bSeam = false;  // the loop fades in meanwhile: here its end meets its start
        float m_fLevel = 1.0f; // lower when recording had only just begun

        bool FillsUp() const { return m_lLeft > m_lLength; } // at full level until the loop is full, then fades out
        void Fade() { m_lLeft = std::min(m_lLeft, m_lLength); }
    };
    static constexpr long kTakes = 4, kMostLeftOut = 8;
    static constexpr std::initializer_list<eLooperCommand> kThatChangeLoop = {
        kClearCommand, kFadeOutCommand,  kPlayReverseCommand,   kUndoCommand,
        kRedoCommand,  kRecordOnCommand, kDeferredRecordCommand
    };

    // LoopRecorderFX.cpp: the transport
    float MonitorGain() const;
    void TakeCommands(long lFrames);
    void DoNextCommand();
    void DoCommand(eLooperCommand eCommand);
    void FollowSong();
    struct TPoints // points of the song that commands wait for, in quarters; m_dDistance 0: they don't wait
    {
        double m_dDistance, m_dOrigin;
    };
    TPoints PointsOf(eLooperQuantizeType eSnap) const;
    bool WillChange() const // at the next point; also true while recording
    {
        return m_eMode != kLooperStopped && m_eMode != kLooperPlaying;
    }
    long CountIn(long lFrames);
    long PointInBlock(long lFrames);
    long FrameOfChange(long lFrames); // advances the count-in: call it once a block
    void ChangeAt(long lFrame);
    void Arm(eLooperTransportMode eMode);
    void BeginAnew(eLooperTransportMode eMode);
    void GoOn();
    double SongPosition(long lFrame) const;
    void Start(eLooperTransportMode eMode, long lFrame);
    void Stop(eLooperTransportMode eMode = kLooperStopped);
    void CloseTake();
    void Reverse();
    void TurnRound();
    bool MustWait(eLooperCommand eCommand) const;
    bool IsCleared() const;
    long FramesJustMissed() const;
    void KeepPlace(long lFrame);
    bool IsTaking() const { return m_eMode == kLooperRecording && !m_bTurnsRound; } // the input goes into the loop

    // LoopRecorderTakes.cpp: lengths and takes
    double FramesPerBeat() const;
    eLooperQuantizeType SnapTo() const { return m_eSyncMode == kSyncOff ? kSnapOff : m_eQuantize.Get(); }
    long BeatsPerBar() const { return BeatsPerBar(m_lNumerator, m_lDenominator); }
    // In beats; a take's length is a multiple of it
    long TakeUnit() const { return SnapTo() == kSnapBeat ? 1L : m_lTakeBar.Get(); }
    double Cycle() const;
    void StartPass();
    void EndPass();
    long GuessLengthFromFrames(long lFrames) const;
    double TempoOf(long lBeats, double dFrames) const;
    bool EstablishLoopLength(bool bEnds);
    void FoldOverhang(long lFrames, bool bSeam);
    bool EndRecording(bool bFillsUp = false);
    bool IsTakeEnding() const
    {
        return m_PunchOut.m_lLeft > 0 && m_lTake >= 0 && m_PunchOut.m_pSound == &m_aTakes[m_lTake % kTakes];
    }
    // Less than a quarter of a beat, recorded around the loop's end, is no pass of its own: the player was a little
    // early or late, and meant the pass beside it
    bool IsShort() const { return 4 * m_lLength * m_lTaken < m_lPassFrames; }
    void ReopenTake();
    void PunchOut(CLoopStream& sound, long lFade, bool bSeam);
    void Commit();
    void Undo();
    void Redo();
    void ShowTake(long lTake);
    void FadeAway(double dSeconds);
    void ForgetTakes();
    void FullClear();
    void Changed() { m_bChanged.store(true, std::memory_order_relaxed); }

    // LoopRecorderSound.cpp
    static void ReadLoop(TRecordedLoop const& loop, long lPosition, float* const* ppTo, long lFrames, long lChannels);
    void ReadPass(TRecordedLoop const& loop, long lPosition, float* const* ppTo, long lFrames);
    long Sound(long lPosition, float* const* ppTo, long lFrames, long lFadeOutLeft);
    long LeftOut(TRecordedLoop const& loop) const
    {
        return std::clamp(loop.m_lFrames - m_lPassFrames, 0L, kMostLeftOut);
    }
    long FirstMoving(long lPosition) const { return std::max(m_lPassFrames - m_lShort - lPosition, 0L); }
    float ShareMoved(long lPosition) const;
    void Render(float* const* ppIn, float* const* ppOut, long lFrames);
    void Record(float* const* ppIn, long lFrames);
    void RecordMissed(float* const* ppIn);
    void RenderPunchOut(float* const* ppIn, long lFrames);
    void TakeTail();
    void RenderTail(float* const* ppOut, long lFrames);
    void EndHere(TRecordedLoop& loop);
    void Publish(long lFrames);

    // LoopRecorderFiles.cpp
    void TakeImport();

    // Settings
    long m_lMonitoring = kMonitorOn;
    TShared<long> m_lNumerator{ 4 }, m_lDenominator{ 4 };
    bool m_bPlayFromSong = false, m_bSetsConcertTempo = false;
    eWhenTransportStartsMode m_eWhenTransportStarts = kDoNothing;

    CLoopBuffers m_Buffers; // outlives the streams
    const long m_lReserve;  // frames that must be free for what may be recorded until the next idle pass
    TRecordedLoop m_Loop, m_Fading;
    CLoopStream m_aTakes[kTakes]; // a ring
    long m_lTake = -1, m_lOldest = 0, m_lNewest = -1;
    bool m_bHeard = false;  // something has been recorded since the last take
    long m_lTaken = 0;      // frames recorded since the last take, heard or not
    bool m_bGoesOn = false; // recording went on after the last take

    // The present pass through the loop. If the song's beats fall between frames, some passes leave out the loop's last
    // frames. Over their last 5 ms, playing and recording cross-fade to a position that is later by as many frames, so
    // that no pass has a gap or a jump.
    long m_lPosition = 0, m_lPassFrames = 1, m_lSinceStart = 0;
    double m_dCarry = 0.0;
    double m_dTempo = 120.0;       // of its own, quarter notes a minute
    TShared<long> m_lTakeBar{ 4 }; // beats of the bar in which a take has begun
    long m_lHole = 0;              // frames of the loop that its first recording hasn't reached yet
    bool m_bSongStopped = false;   // the song has stopped, and the loop hasn't followed yet
    long m_lCountInLeft = 0;       // frames of a count-in while the song stands
    long m_lMissed = 0;            // frames since the point at which it should have begun
    bool m_bLengthGoes = false;    // the loop was cleared while it ran: if it stays silent, a stop clears its length
    bool m_bTurnsRound = false;    // the loop reverses as soon as the recording has faded out

    const long m_lShort, m_lSeam; // 5 and 20 ms in frames, of fades against clicks
    long m_lRecordFadeLeft = 0;
    TPunchOut m_PunchOut;
    CAlignedBuffer<float> m_aTail[CLoopBuffers::kMaxChannels]; // what sounded before a change
    long m_lTailLeft = 0;
    long m_lHand = 0;      // frames by which a hand may be late, with the block that a command waits for
    const long m_lHistory; // frames of earlier input that m_aIn keeps before this block's
    CAlignedBuffer<float> m_aIn[CLoopBuffers::kMaxChannels];
    CAlignedBuffer<float> m_aMix[CLoopBuffers::kMaxChannels], m_aMoved[CLoopBuffers::kMaxChannels];
    CGlide m_Monitor;

    std::atomic<bool> m_bMayChange{ false }; // a command may change the loop in this block
    std::atomic<bool> m_bChanged{ false };   // the loop has changed since it was published
    long m_lSincePublished = 0;
    TRecordedLoop m_Unfinished;       // the loop as it is published while recording goes on
    THandOver<TRecordedLoop> m_Loops; // for the main thread
    TShared<bool> m_bHasSound{ false }, m_bConcertTempo{ false }, m_bWaveformChanged{ false }, m_bDrawBlank{ false },
        m_bOutOfMemory{ false }, m_bWhereSongIs{ false };
    TShared<long> m_lShownPosition{ 0 }, m_lShownCycle{ 0 };
    TShared<double> m_dShownTempo{ 120.0 };

    // A file's loop on its way to the audio thread
    enum EImport : int { kNoImport, kImportWaits, kImportIsTaken };
    std::atomic<int> m_iImport{ kNoImport };
    TRecordedLoop m_Import;
    TRecordedLoop m_Imported; // the same, for the main thread
    TRecordedLoop const* m_pNewest = &m_Imported;
    std::atomic<uint32_t> m_uVersions{ 0 };
};
}
