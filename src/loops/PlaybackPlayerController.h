#pragma once
#include "dsp/glide/Glide.h"
#include "loops/PlaybackPlayer.h"

inline namespace vxdsp {

// A part of a file that repeats, in frames; both 0: the whole loop
struct TPlaybackCycle
{
    bool m_bOn = false;
    double m_dStart = 0.0, m_dEnd = 0.0;
};

// Plays a file without a gap: two players take turns. Wherever playing goes on at another place, one fades out and the
// other in. At the end of a cycle this happens just before the end, so that the start of the cycle has its full attack,
// on its exact frame.
class CPlaybackPlayerController
{
public:
    CPlaybackPlayerController(float fFs, long lChannels, bool bAllModes);

    // Places are frames of the file
    void SetFile(TLoopFile const* pFile);       // null: none. What still fades out goes on reading the old one.
    void SetStyle(TPlaybackStyle const& style); // a new mode takes effect with the next start
    void SetCycle(TPlaybackCycle const& cycle);
    void Start(double dPosition, double dSince = 0.0); // as if it had begun dSince before
    void Stop();                                       // fades out
    void Reset();                                      // at once
    // Once, when playing reaches dFrom: goes on at dTo with another cycle; dTo below 0: stops
    void JumpAt(double dFrom, double dTo, TPlaybackCycle const& cycle);
    void CancelJump() { m_dJumpFrom = kNever; }
    bool WillJump() const { return m_dJumpFrom != kNever; }
    void FadeTo(float fGain, double dSeconds);               // the whole output, wherever it plays
    void EndFade();                                          // full level again, within 5 ms
    void Correct(double dFrames) { m_dPosition += dFrames; } // the song isn't where its tempo says

    void Render(float* const* ppOut, long lAt, long lFrames); // ppOut has to be silent

    bool IsPlaying() const { return m_bPlaying; } // false also after the end
    bool EndsWithin(long lFrames) const           // of the output, up to the file's end or a jump
    {
        return m_bPlaying && !m_Cycle.m_bOn && FramesTo(std::min(End(), m_dJumpFrom)) < double(lFrames + m_lFade);
    }
    bool IsActive() const { return m_aPlayers[0].IsActive() || m_aPlayers[1].IsActive(); }
    bool Plays(TLoopFile const* pFile) const { return m_aPlayers[0].Plays(pFile) || m_aPlayers[1].Plays(pFile); }
    bool IsFadedOut() const { return m_Output.Target() == 0.0f && !m_Output.Moves(); }
    bool IsFading() const { return m_Output.Moves(); }
    double Position() const { return m_dPosition; }
    double Speed() const { return m_Style.m_dSpeed; }
    double FramesTo(double dPlace) const { return (dPlace - m_dPosition) / m_Style.m_dSpeed; } // of the output

private:
    static constexpr double kNever = 1e300;

    double End() const;
    long AttackAt(double dPosition) const; // frames of the fade-in there
    void Jump();
    void SwitchTo(TPlaybackStart const& start, long lFadeIn, long lDelay = 0);
    void KeepTail(CPlaybackPlayer& player);
    void FollowSpeed();
    CPlaybackPlayer& Current() { return m_aPlayers[m_iCurrent]; }

    const double m_dFs;
    const long m_lChannels, m_lShort, m_lFade; // the fades in frames
    CPlaybackPlayer m_aPlayers[2];
    int m_iCurrent = 0;
    std::vector<CAlignedBuffer<float>> m_vTail; // the rest of a fade whose player has to start again
    std::vector<float*> m_vpTail;
    long m_lTailLeft = 0;
    TLoopFile const* m_pFile = nullptr;
    TPlaybackStyle m_Style;
    bool m_bPlaying = false;
    double m_dPosition = 0.0; // exact; players round it
    TPlaybackCycle m_Cycle, m_NextCycle;
    double m_dJumpFrom = kNever, m_dJumpTo = 0.0;
    long m_lSinceSwitch = 0;
    CGlide m_Output;
    float m_fOutput = 1.0f;
};
}
