// Adds a click to what passes, as notes
#include "midi/MidiPlugInShell.h"
#include "platform/MusicalContext.h"
#include <cmath>

inline namespace vxdsp {

namespace {
enum EMetronomeParam : int { kChannel = 1, kBarNote, kBarVelocity, kBeatNote, kBeatVelocity, kNumParams };
} // namespace

static constexpr TParamRow kParams[] = {
    // index        kind                name             short           unit  min  max  positions preset
    { kChannel,      EParamKind::Linear, "MIDI Channel",  "MIDI Channel", "",   1,   16,  15,  10 },
    { kBarNote,      EParamKind::Linear, "Bar Note",      "Bar Note",     "",   0,   127, 127, 91 },
    { kBarVelocity,  EParamKind::Linear, "Bar Velocity",  "Bar Vel",      "",   0,   127, 127, 127 },
    { kBeatNote,     EParamKind::Linear, "Beat Note",     "Beat Note",    "",   0,   127, 127, 84 },
    { kBeatVelocity, EParamKind::Linear, "Beat Velocity", "Beat Vel",     "",   0,   127, 127, 112 },
};

namespace {
class CMidiMetronomeShell final : public CMidiPlugInShell
{
public:
    CMidiMetronomeShell() : CMidiPlugInShell("Metronome", "Metronome", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(354), kMidiEffect, "", nullptr);
        m_pWhat = "metronome that plays notes on an instrument";
    }
    long GetNumControllers() const override { return kNumParams; }
    bool SupportsEditorViewControllers() override { return true; }
    long OnSetup() override
    {
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }

    void OnReset() override
    {
        CMidiPlugInShell::OnReset();
        m_bEndClicks = true;
    }
    void ProcessMidi(CMidiEventQueue& in, CMidiEventQueue& out, long lPosition, long lFrames) override
    {
        EndClicks(out, lPosition);
        for (TEvent event; in.Out(event, true) == CMidiEventQueue::kDone;)
            out.In(event, false);
        const CMusicalContext context(lPosition, lFrames, GetSampleRate());
        if (!context.bPlaying || lFrames < 1 || context.lBlockEnd <= context.lBlockStart)
            return;
        // A beat belongs to the nearest frame. Many lie right between two, and would get lost between two blocks if
        // rounding decided to which one they belong.
        constexpr double kHalf = 0.5001;
        const double dBeat = 4.0 * kSongUnitsPerQuarter / double(context.lDenominator),
                     dFrame = double(context.lBlockEnd - context.lBlockStart) / double(lFrames);
        // Clicks on the song's beats from position lSong on, between the frames dFrom and dTo of the block
        const auto click = [&](long lSong, double dFrom, double dTo) {
            const double dStart = double(lSong - context.lBarStart);
            for (long lBeat = long(std::ceil((dStart - kHalf * dFrame) / dBeat));; ++lBeat) {
                const double dAt = dFrom + (double(lBeat) * dBeat - dStart) / dFrame + kHalf;
                if (dAt >= dTo)
                    return;
                Click(out, lPosition + long(dAt), lBeat % context.lNumerator == 0);
            }
        };
        const double dEnd = double(lFrames), dCycleEnd = double(context.lCycleEnd - context.lBlockStart) / dFrame;
        const bool bCycles =
            context.bCycling && context.lCycleEnd > context.lCycleStart && dCycleEnd > (m_bAtCycleEnd ? -kHair : kHair);
        click(context.lBlockStart, 0.0, bCycles ? std::min(dCycleEnd, dEnd) : dEnd);
        if (bCycles && dCycleEnd < dEnd)
            click(context.lCycleStart, dCycleEnd, dEnd);
        m_bAtCycleEnd = bCycles && std::abs(dCycleEnd - dEnd) <= kHair;
    }

private:
    // A reset drops the clicks' ends that are on their way, so clicks that sound end at once then; other notes sound on
    void EndClicks(CMidiEventQueue& out, long lPosition)
    {
        m_Ends.Move(lPosition - m_lNextPosition);
        const bool bAll = std::exchange(m_bEndClicks, false);
        for (TEvent end; m_Ends.Look() < (bAll ? CMidiEventQueue::kNever : lPosition);) {
            m_Ends.Out(end, true);
            if (end.m_lTime >= lPosition) {
                end.m_lTime = lPosition;
                out.In(end, false);
            }
        }
    }
    void Click(CMidiEventQueue& out, long lTime, bool bBar)
    {
        const uint8_t uChannel = uint8_t(CtrlValue(kChannel) - 1.0f);
        const int iNote = int(CtrlValue(bBar ? kBarNote : kBeatNote)),
                  iVelocity = int(CtrlValue(bBar ? kBarVelocity : kBeatVelocity));
        out.In(TEvent(lTime, 0x90 | uChannel, iNote, iVelocity), false);
        const TEvent end(lTime + long(0.1f * GetSampleRate()), 0x80 | uChannel, iNote, iVelocity);
        out.In(end, false);
        m_Ends.In(end, false);
    }

    static constexpr double kHair = 0.01; // frames: the host's song positions are rounded
    CMidiEventQueue m_Ends{ 16 };         // of clicks that sound
    bool m_bEndClicks = false;
    // The last block ended there; the host may still report the cycle's end instead of its start
    bool m_bAtCycleEnd = false;
};
} // namespace
}

CPlugInShell* NewInstanceCMidiMetronomeShell() { return new CMidiMetronomeShell; }
