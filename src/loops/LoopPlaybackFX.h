#pragma once
#include "loops/LoopBaseFX.h"
#include "loops/LoopFile.h"
#include "loops/PlaybackPlayerController.h"
#include "platform/HandOver.h"
#include "platform/ObjectHandOver.h"
#include "platform/Snapshot.h"

inline namespace vxdsp {

// Where playing is to go on. Places are frames of the file.
struct TLoopSeek
{
    double m_dTarget = -1.0; // below 0: only the cycle changes
    // As if the file had played since the song's start or, if it doesn't follow the song, since the host's sample 0
    bool m_bRelative = false;
    TPlaybackCycle m_Cycle;
    uint32_t m_uJump = 0; // a new number for each target
};

// Plays a sound file in time with the song, or at its own speed. The main thread prepares a new file completely while
// the present one plays; commands from any thread take effect at once or at the next beat, bar or marker.
class CLoopPlaybackFX final : public CLoopBaseFX
{
public:
    using TFile = std::shared_ptr<TLoopFile>;

    CLoopPlaybackFX(float fFs, long lChannels, long lMaxFrames, bool bLive, CBasicFXHost* pHost);

    // Files: the main thread. A file that can't be opened leaves the present one as it is; a new file ends playing.
    eLooperErrorCodes OpenFileCommand(CFileRef const& file, bool bFindPitch, CLoopStreamSource& streams);
    void FreeFileIO();
    bool PreviewFileStart(CFileRef const& file, CLoopStreamSource& streams); // ends playing
    void PreviewFileStop();
    void KeepReady(); // the sound where playing will begin, in memory; also deletes files that are no longer played
    TLoopFile* GetFile() const { return m_pFile.get(); }
    // For every other thread: f gets the file or null
    template <class F> auto WithFile(F&& f) const
    {
        return m_Files.Read([&](TFile const* p) { return f(p ? p->get() : nullptr); });
    }
    // Pairs of largest and smallest sample; -1 and 1 after the end of the sound
    void GetWaveformArrayWithSeconds(float fStart, float fEnd, int iPoints, float* pPairs) const;

    // Commands, from any thread
    void SuperSeek(TLoopSeek seek);

    // Settings: the audio thread, before a block
    void SetElasticAudioMode(EPliantMode e) { m_Style.m_eMode = e; }
    void SetPitchSemitones(long l) { m_lSemitones = l; }
    void SetPitchCents(long l) { m_lCents = l; }
    void SetStartWithTransport(bool b);

    void Reset() override;
    long Process(TProcessInfo* pInfo) // a whole block of the host, which is cut up
    {
        m_lWholeBlock = pInfo->m_lFrames;
        return CBasicFX::Process(pInfo);
    }
    long OnProcess(TProcessInfo* pInfo) override;
    void TickleMemory() override;

    // For the shell: whether it has happened since the last question
    bool TakeStoppedAtEnd() { return m_bStoppedAtEnd.Take(); }
    bool TakeWasPlayingAtReset() { return m_bWasPlayingAtReset.Take(); }

    // The state, for any thread
    bool hasAudioDataToPlay() const { return m_lFileFrames > 0; }
    bool CanBegin() const override // "Play" also restarts an engine that fades or gets a new file
    {
        return m_bPatchActive && hasAudioDataToPlay() &&
               (CLoopBaseFX::CanBegin() || m_eMode > kLooperStopping || m_Commands.Holds(kFadeOutCommand) ||
                m_EngineFiles.HasNew());
    }
    // These two take commands into account that are still on their way to the engine
    bool isPlayingOrGoingToPlaySoon() const // not while it waits for a beat, or is about to stop, as at the end
    {
        const eLooperCommand e =
            m_Commands.Newest({ kPlayCommand, kDeferredPlayCommand, kStopCommand, kPatchStoppingCommand });
        return e == kNoCommand ? isPlaying() && m_eMode != kLooperStopping && !m_bEndsSoon && !m_EngineFiles.HasNew()
                               : e == kPlayCommand || e == kDeferredPlayCommand;
    }
    bool WaitsToPlay() const
    {
        const eLooperCommand e = m_Commands.Newest(
            { kPlayCommand, kDeferredPlayCommand, kPatchStartingCommand, kStopCommand, kPatchStoppingCommand });
        return e == kNoCommand ? m_eMode == kLooperWaitingToPlay && !m_EngineFiles.HasNew()
                               : e != kStopCommand && e != kPatchStoppingCommand;
    }
    bool IsFadingOut() const { return m_lFadeOutLeft > 0; }
    bool EndsSoon() const { return m_bEndsSoon; } // with the next block, so "Play" means a new start
    bool IsCycleActive() const { return m_bCycleActive; }
    double PendingSeek() const { return m_dPendingSeek; } // seconds of the file; below 0: none
    double PlaybackPositionAsFraction() const
    {
        const double dSeconds = fileTotalSeconds();
        return dSeconds > 0.0 ? std::clamp(double(m_dShownPosition) / dSeconds, 0.0, 1.0) : 0.0;
    }

private:
    void Show(TFile pFile);
    static TLoopFile* TakeFile(TObjectHandOver<TFile>& files, CPlaybackPlayerController& controller);
    void TakeFiles();
    void HostClockStopped(long lPosition) override;
    void DoCommand(eLooperCommand eCommand);
    void Play(bool bDeferred);
    void FadeOut();
    void Seek(TLoopSeek const& seek);
    void PrepareCountIn(bool bDeferred);
    void Stop();
    void FollowSong(long lFrames);
    // The file's beats for so many quarters of the song. Both count quarters, whatever the song's metre is; only a beat
    // value that the user has chosen makes the file faster or slower.
    double FileQuarters(double dSong) const
    {
        return m_lFileDenominator == 4 ? dSong : TranslateHostToFileBeats(dSong);
    }
    long FrameOfChange();
    double SnapDistance() const; // of the points that commands wait for, in quarters; 0: they don't wait
    bool WaitsForMarker() const { return m_eQuantize == kSnapMarker && isPlaying(); }
    bool WillChange() const // at the next point, even without a new command
    {
        return m_eMode == kLooperWaitingToPlay || m_eMode == kLooperStopping || m_bWillJump || WaitsForMarker();
    }
    void ChangeAt(long lFrame);
    double Target(double dFrame) const;
    double Missed() const { return double(m_lMissed) * m_Controller.Speed(); } // in frames of the file
    double NextMarker() const;
    void FollowController(bool bWouldJump);

    // Settings
    TPlaybackStyle m_Style;
    long m_lSemitones = 0, m_lCents = 0;
    bool m_bStartWithTransport = false;

    TFile m_pFile; // the main thread's
    TSnapshot<TFile> m_Files;
    TObjectHandOver<TFile> m_EngineFiles, m_Previews;
    THandOver<TLoopSeek> m_Seeks;
    TShared<double> m_dAskedTarget{ -1.0 }; // this and the next two: of the last seek with a target
    TShared<bool> m_bAskedRelative{ false };
    TShared<uint32_t> m_uAskedJump{ 0 };

    // The audio thread's
    CPlaybackPlayerController m_Controller, m_Preview;
    TLoopFile* m_pPlaying = nullptr;
    TLoopSeek m_Seek;
    bool m_bWillJump = false;                            // at the next point
    long m_lCountInBeats = 0, m_lLastBeat = -1;          // m_lLastBeat: number in its bar, from 0
    long m_lBeatFrame = -1, m_lBarFrame = -1;            // frames of this block on which they begin; -1: none
    double m_dBeat = 1.0, m_dBar = 4.0, m_dOrigin = 0.0; // beats and bars in quarters, and where they count from
    long m_lWholeBlock = 0;   // frames of the host's block if it begins here, where groups take their commands; else 0
    long m_lHostFrames = 0;   // of the host's last block
    long m_lMissed = 0;       // frames since the point at which the rest of the group has begun
    double m_dSongBeat = 0.0; // where the song should be now, in quarters

    TShared<bool> m_bEndsSoon{ false }, m_bStoppedAtEnd{ false }, m_bWasPlayingAtReset{ false },
        m_bCycleActive{ false };
    TShared<long> m_lNextPlace{ 0 }; // frame of the file to keep in memory; below 0: done
    TShared<double> m_dShownPosition{ 0.0 }, m_dPendingSeek{ -1.0 };
    CGlide m_BesidePreview{ 1, 1.0f }; // the level of everything but the preview
};
}
