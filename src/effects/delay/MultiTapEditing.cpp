// The buttons of the multi-tap delay that change its taps. They only turn parameters; the rules do the rest.
#include "effects/delay/MultiTapDelayShell.h"
#include "params/CTRLMenu.h"
#include "platform/MainLoop.h"
#include <algorithm>

inline namespace vxdsp {

using C = CCTRLController;
using namespace MultiTap;

// Takes the first tap that is not in use and puts it half a grid pair behind the latest one, or
// 100 ms without sync: a last tap at 400 ms gives 500. Without any taps fLast is -1, which gives
// 99. The time is set before the use, so the tap doesn't come into use at its old place. When all
// 26 are in use, nothing happens.
void CMultiTapDelayShell::AddTapBehindLast()
{
    long t = 0;
    while (t < kTaps && Position(Index(t, kUse)) > 0)
        ++t;
    if (t == kTaps)
        return;
    const long lCount = m_pOrdering->Count();
    const float fLast = lCount > 0 ? CtrlValue(Index(m_pOrdering->TapAt(lCount - 1), kTime)) : -1.0f;
    const float fStep = m_pQuantize->IsSynced() ? 0.5f * m_pQuantize->Grid().m_fPair : 100.0f;
    Set(Index(t, kTime), fLast + fStep);
    SetPosition(Index(t, kUse), 1);
    Set(kDisplayedTap, float(t));
}

void CMultiTapDelayShell::DeleteDisplayedTap()
{
    if (const float f = CtrlValue(kDisplayedTap); f >= 0.0f)
        SetPosition(Index(std::lround(f), kUse), 0);
}

void CMultiTapDelayShell::StartClock()
{
    m_dRecordStart = MainLoop::Now();
    m_dPlayedStart = m_dPlayed;
}

// Seconds since the recording began. For buttons that automation presses, the played time counts, so that a bounce
// records the same taps.
double CMultiTapDelayShell::SinceStart(bool bSong) const
{
    return bSong ? m_dPlayed - m_dPlayedStart : MainLoop::Now() - m_dRecordStart;
}

// The first touch starts the clock, and each further one makes a tap. The button "last" makes the last tap.
void CMultiTapDelayShell::RecordButton(bool bLast, bool bSong)
{
    const double dSeconds = SinceStart(bSong);
    // m_iRecorded is -1 while nothing records, else the number of taps made so far. After a
    // timeout this same touch goes on below as the first one of a new recording, unless it is the
    // button for the last tap.
    if (m_iRecorded >= 0 && dSeconds > kLongestRecording)
        EndRecording(false, true);
    if (m_iRecorded >= 0) {
        RecordTap(dSeconds);
        if (bLast || m_iRecorded == kTaps)
            EndRecording(!bLast, false);
        return;
    }
    // EndRecording restarts the clock after a full recording, so dSeconds counts from the last tap
    // here. Ignored touches leave it running.
    if (bLast || (m_bFull && dSeconds <= 2.0)) // who taps on after the last tap doesn't start a new recording
        return;
    StartClock();
    m_bSongRecords = bSong;
    m_bFull = false;
    const bool bFeedback = Position(kFeedbackOn) > 0;
    SetPosition(kFeedbackOn, 0);
    m_bFeedbackSuspended = bFeedback;
    m_iRecorded = 0;
    // This also takes every tap out of use, as the default of kUse is 0.
    for (long t = 0; t < kTaps; ++t)
        for (int i = 0; i < kTapSlots; ++i)
            SetToDefault(Index(t, i), C::kModeRule);
    Tell(kRecordingBegins);
    SetPosition(kAutoZoom, 0);
    Set(kZoom, 1.0f);
}

void CMultiTapDelayShell::RecordTap(double dSeconds)
{
    const long t = m_iRecorded++;
    Set(Index(t, kTime), float(dSeconds * 1000.0));
    SetPosition(Index(t, kUse), 1);
    SetPosition(kDisplayedTap, t);
    Set(kFeedbackTap, float(t)); // the newest tap is fed back
}

// Feedback comes back only when the button for the last tap ended the recording; after a full or
// timed-out one it stays off. m_iRecorded is cleared first, so whoever asks during the
// notifications already hears that nothing records.
void CMultiTapDelayShell::EndRecording(bool bFull, bool bTimedOut)
{
    m_iRecorded = -1;
    if (m_bFeedbackSuspended && !bFull && !bTimedOut)
        SetPosition(kFeedbackOn, 1);
    m_bFeedbackSuspended = false;
    m_bFull = bFull;
    if (bFull) {
        StartClock();
        Tell(kAllTapsRecorded);
    }
    Tell(kRecordingEnds);
    SetPosition(kAutoZoom, 1);
    Tell(kRecordingEnded);
    if (bTimedOut)
        Tell(kRecordingTimedOut);
}

std::vector<long> CMultiTapDelayShell::CollectTaps(long lMask) const
{
    // Bit t stands for tap t, so a mask of 10 gives taps 1 and 3, which are then put in order of
    // rank. Equal ranks keep the order of the letters.
    std::vector<long> v;
    for (long t = 0; t < kTaps; ++t)
        if (lMask >> t & 1)
            v.push_back(t);
    std::stable_sort(v.begin(), v.end(),
                     [this](long a, long b) { return m_pOrdering->RankOf(a) < m_pOrdering->RankOf(b); });
    return v;
}

// Pairs the taps by their place in the lists and leaves the surplus of the longer one alone.
// Positions can be copied as they are because all taps have the same ranges.
void CMultiTapDelayShell::CopyBetweenTaps(std::vector<long> const& vFrom, std::vector<long> const& vTo)
{
    Tell(kManyChange, 1);
    for (size_t i = 0; i < std::min(vFrom.size(), vTo.size()); ++i)
        for (int iParam : kSoundParams)
            SetPosition(Index(vTo[i], iParam), Position(Index(vFrom[i], iParam)));
}

void CMultiTapDelayShell::ScaleTimes(std::vector<long> const& vTaps, bool bDouble)
{
    const bool bSynced = m_pQuantize->IsSynced();
    for (long t : vTaps) {
        C& ctrl = *GetController(Index(t, bSynced ? kGridPosition : kTime));
        ctrl.ChangeMouseState(true, nullptr, -1); // hosts record it as one gesture
        if (bSynced) {
            const long l = ctrl.GetPosition();
            // Halving rounds down but stops at 1: 5 becomes 2, and 1 stays 1. Odd positions swing,
            // so the time isn't always exactly doubled: with a pair of 1000 ms and a swing of 660,
            // position 3 at 1660 ms goes to 6 at 3000.
            SetPosition(Index(t, kGridPosition), bDouble ? 2 * l : std::max(l / 2, 1L), C::kModeHost);
        } else {
            Set(Index(t, kTime), ctrl.GetValue() * (bDouble ? 2.0f : 0.5f), C::kModeHost);
        }
        ctrl.ChangeMouseState(false, nullptr, -1);
    }
    Tell(kTimesScaled);
}

// A menu of commands, for one tap or for all that are selected with it
void CMultiTapDelayShell::DoAction()
{
    // These numbers are the places in the kActions menu, where separators take 2, 4 and 7.
    enum { kCopy, kPaste, kReset = 3, kDouble = 5, kHalve, kDelete = 8, kNothing };
    const long lAction = Position(kAction), lTap = Position(kActionTap), lSelected = Position(kSelectedTaps);
    if (lAction == kNothing)
        return;
    // A tap outside the selection is handled alone, even if others are selected. With no tap given
    // the list is empty and no command runs, yet the menu is still put back at the end.
    const std::vector<long> vTaps = lTap >= kTaps           ? std::vector<long>()
                                    : lSelected >> lTap & 1 ? CollectTaps(lSelected)
                                                            : std::vector{ lTap };
    if (!vTaps.empty() && lAction != kCopy)
        Tell(kManyChange, 1);
    switch (vTaps.empty() ? long(kNothing) : lAction) {
    case kCopy:
        m_vCopied.resize(vTaps.size());
        for (size_t i = 0; i < vTaps.size(); ++i)
            for (size_t k = 0; k < std::size(kSoundParams); ++k)
                m_vCopied[i][k] = Position(Index(vTaps[i], kSoundParams[k]));
        // Paste stays disabled from AddParameters on until something has been copied.
        static_cast<CCTRLMenu*>(GetController(kAction))->EnableSelection(kPaste, true, true);
        break;
    case kPaste: // starts again with the first copied tap when they run out
        for (size_t i = 0; i < vTaps.size() && !m_vCopied.empty(); ++i)
            for (size_t k = 0; k < std::size(kSoundParams); ++k)
                SetPosition(Index(vTaps[i], kSoundParams[k]), m_vCopied[i % m_vCopied.size()][k]);
        break;
    case kReset:
        for (long t : vTaps)
            for (int i : kSoundParams)
                SetToDefault(Index(t, i), C::kModeLoad);
        break;
    case kDouble:
    case kHalve: ScaleTimes(vTaps, lAction == kDouble); break;
    case kDelete:
        for (long t : vTaps)
            SetPosition(Index(t, kUse), 0);
        break;
    }
    SetPosition(kAction, kNothing, C::kSnap | C::kFilter | C::kUpdate);
}
}
