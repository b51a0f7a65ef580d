// Adds a click to what passes, as notes
#include "midi/MidiPlugInShell.h"
#include "platform/MusicalContext.h"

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
    }
    long GetNumControllers() const override { return kNumParams; }
    bool SupportsEditorViewControllers() override { return true; }
    long OnSetup() override
    {
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }

    void ProcessMidi(CMidiEventQueue& in, CMidiEventQueue& out, long lPosition, long lFrames) override
    {
        for (TEvent event; in.Out(event, true) == CMidiEventQueue::kDone;)
            out.In(event, false);
        const CMusicalContext context(lPosition, lFrames, GetSampleRate());
        if (!context.bPlaying || lFrames < 1 || context.lBlockEnd <= context.lBlockStart)
            return;
        // Every beat whose first frame lies in the block
        const double dBeat = 4.0 * kSongUnitsPerQuarter / double(context.lDenominator),
                     dFrame = double(context.lBlockEnd - context.lBlockStart) / double(lFrames);
        const double dStart = double(context.lBlockStart - context.lBarStart);
        for (long lBeat = long(std::ceil((dStart - 0.5 * dFrame) / dBeat));; ++lBeat) {
            const long lAt = std::lround((double(lBeat) * dBeat - dStart) / dFrame);
            if (lAt >= lFrames)
                return;
            if (lAt >= 0)
                Click(out, lPosition + lAt, lBeat % context.lNumerator == 0);
        }
    }

private:
    void Click(CMidiEventQueue& out, long lTime, bool bBar)
    {
        const uint8_t uChannel = uint8_t(CtrlValue(kChannel) - 1.0f);
        const int iNote = int(CtrlValue(bBar ? kBarNote : kBeatNote)),
                  iVelocity = int(CtrlValue(bBar ? kBarVelocity : kBeatVelocity));
        out.In(TEvent(lTime, 0x90 | uChannel, iNote, iVelocity), false);
        out.In(TEvent(lTime + long(0.1f * GetSampleRate()), 0x80 | uChannel, iNote, iVelocity), false);
    }
};
} // namespace

CPlugInShell* NewInstanceCMidiMetronomeShell() { return new CMidiMetronomeShell; }
