#pragma once
#include "framework/BasicFX.h"
#include "loops/LooperCommands.h"
#include "loops/LoopTimeHelpers.h"

inline namespace vxdsp {

// While a group of loopers acts, none of them takes commands, so that all start in the same block
extern TShared<int32_t> g_playerAndLooperRefCountToAllowCommands; // number of group actions in progress
// Position of the last block without commands, or one of the two values below
extern std::atomic<int64_t> g_playerAndLooperTimeToAllowCommands;
constexpr int64_t kCommandsFromNextBlock = -1, kCommandsAnyTime = -2;
extern TShared<bool> g_playerAndLooperSomeoneSeekedThePlayhead;
extern TShared<double> g_lastTimeTransportStarted; // seconds; loopers that act together ask the host only once

// The gain of a short fade-in, x from 0 to 1. In a cross-fade both gains always add up to 1.
inline float ShortFade(float x) { return x * x * (3.0f - 2.0f * x); }

// What the loop recorder and the loop player have in common: commands from other threads, the transport mode, count-ins
// and short fades against clicks. Commands and settings may come from any thread; the engine reads them block by block.
class CLoopBaseFX : public CBasicFX, public CLoopTimeHelpers
{
public:
    // Without channels it throws std::invalid_argument
    CLoopBaseFX(float fFs, long lChannels, long lMaxFrames, bool bLive, CBasicFXHost* pHost);

    bool SendCommand(eLooperCommand eCommand) { return m_Commands.Send(eCommand); }
    void PatchStartingCommand()
    {
        m_bCountInAnew = false;
        SendCommand(kPatchStartingCommand);
    }
    void PatchStoppingCommand() { SendCommand(kPatchStoppingCommand); }
    void PlayCommand();
    void DeferredPlayCommand();
    void PlayReverseCommand() { SendCommand(kPlayReverseCommand); }
    void StopCommand() { SendCommand(kStopCommand); }
    void FadeOutCommand() { SendCommand(kFadeOutCommand); }
    eLooperCommand ReceiveCommand() { return m_Commands.Receive(); } // the audio thread
    bool CommandQueueEmpty() const { return m_Commands.IsEmpty(); }

    void SetCountIn(bool b) { m_bCountIn = b; }
    void SetCountInAnew(bool b) { m_bCountInAnew = b; } // before "Play": whether an engine that runs counts in, too
    void SetMetronome(bool b) { m_bMetronome = b; }
    void SetFadeTime(float fSeconds) { m_fFadeTime = fSeconds; }
    void SetGroup(long lGroup) { m_lGroup = lGroup; }
    void SetQuantizeMode(eLooperQuantizeType e) { m_eQuantize = e; }
    void SetSyncMode(eSyncMode e) { m_eSyncMode = e; }
    // In beats, 0: not set. If none was set before, clearing the loop clears the length, too.
    void SetLength(long lBeats);
    void SetPatchActive(bool b) { m_bPatchActive = b; } // inactive: nothing starts; for players the shell sees to it

    eLooperTransportMode transportMode() const { return m_eMode; }
    bool isStopped() const { return m_eMode < kLooperPlaying; }
    bool isPlaying() const { return m_eMode >= kLooperPlaying; }
    virtual bool CanBegin() const // whether "Play" would start it: it is stopped, or "Stop" is on its way
    {
        return m_bPatchActive && (isStopped() || m_Commands.Holds(kStopCommand));
    }
    bool IsPatchActive() const { return m_bPatchActive; }
    bool IsPlayRetained() const { return m_bPlayRetained; } // a play command is on its way
    long GetLoopLength() const { return m_lLength; }
    bool TakeCountInStart() { return m_bClickStart.Take(); } // the shell then asks the host to start or end the click
    bool TakeCountInEnd() { return m_bClickStop.Take(); }

protected:
    // The audio thread
    // Whether commands may be taken in this block; call it once a block, after TimeRefresh. bPoint: the block holds a
    // point that commands wait for, such as a beat, and this engine must not miss it. An engine that changes at this
    // point anyway passes false and may take them later, like those of the group that have already played this block.
    bool MayTakeCommands(bool bPoint);
    // If the group took its commands in time for such a point (dQuarters 0: for the song's start), but this engine had
    // already played that block: the frames since the point; else 0. The engine then starts as if it had started at the
    // point.
    long FramesMissed(double dQuarters, double dOrigin) const;
    // Whether such a point lies in the first lFrames of this block, or the song starts with the block
    bool HasPoint(double dQuarters, long lFrames, double dOrigin) const
    {
        return m_bHostPlaying &&
               (!m_bHostWasPlaying || (dQuarters > 0.0 && FrameOfNextPoint(dQuarters, lFrames, dOrigin) >= 0));
    }
    void StartWithCountIn(); // from here to half a beat before the same place in the next bar
    void StartClick();
    long FrameAfterCountIn(long lFrames); // advances the count-in: call it once a block
    void ResetCountIn() { m_bCountInArmed = m_bCountingIn = false; }
    void AntiClickPlaybackFadeIn(); // begins a fade-in of 5 ms, which the next function applies
    void RenderAntiClickStartingFadeIn(float* const* ppBuffers, long lFrames, long lOffset);
    void RenderSilence(float* const* ppBuffers, long lFrames) const;
    void ResetFadeOut();
    long Milliseconds(double d) const { return long(0.001 * d * double(m_fFs)); } // in frames

    const long m_lChannels;
    const bool m_bLive; // a host for live performances
    TShared<eLooperTransportMode> m_eMode{ kLooperStopped };
    TShared<long> m_lLength{ 0 };         // in beats
    TShared<bool> m_bClearToZero{ true }; // clearing the loop clears its length, too
    TShared<bool> m_bPatchActive{ false }, m_bPlayRetained{ false };
    TShared<bool> m_bCountIn{ false }, m_bMetronome{ false };
    TShared<bool> m_bCountInAnew{ false }; // an engine that runs also counts in before it starts again
    TShared<float> m_fFadeTime{ 1.0f };
    TShared<long> m_lGroup{ 0 };
    TShared<eSyncMode> m_eSyncMode{ kSyncOff };
    TShared<eLooperQuantizeType> m_eQuantize{ kSnapOff };
    TShared<long> m_lFadeOutLength{ 0 }, m_lFadeOutLeft{ 0 }; // of a fade that the user asked for

    // Without a group, a recorder's count-in is armed until the last beat of a bar and counts through the next bar; its
    // click ends half a beat before the bar line
    bool m_bCountInArmed = false, m_bCountingIn = false;
    double m_dLeftToCount = 0.0; // quarters; counted down, however the song cycles or is moved meanwhile
    TShared<bool> m_bClickStart{ false }, m_bClickStop{ false };
    CLooperCommandRing m_Commands;

private:
    TShared<long> m_lFadeInLeft{ 0 };
    long m_lFadeInLength = 0;
    const long m_lMostFrames; // of a block
    bool m_bHeldBack = false;
    int64_t m_llBlockBefore = kCommandsAnyTime;
    long m_lLate = 0; // frames since the block in which the group took its commands
};
}
