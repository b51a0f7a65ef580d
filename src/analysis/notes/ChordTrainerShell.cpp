// "Chord Trainer": tells an editor whether the chord it shows was played
#include "analysis/notes/NoteFinderBaseShell.h"
#include "params/LinkRules.h"

inline namespace vxdsp {

namespace {
// Each OnExecute asks the finder for a score after the base class has run, and hands it to the
// editor's callback when it differs from the last one. A new chord, started by the Next Chord
// switch, clears that memory.
class CChordTrainerShell final : public TNoteFinderShell<CNoteFinderBlind>
{
public:
    CChordTrainerShell() : TNoteFinderShell("Chord Trainer", "CT1", "Tutelage - Chord Trainer", EPlugInID(278))
    {
        m_pWhat = "hears whether you play the right chord";
    }
    long GetNumControllers() const override { return 3; }

    void ControlChange(long lIndex) override
    {
        TNoteFinderShell::ControlChange(lIndex);
        // The switch going back to 0 arrives here as well and must not start another chord.
        if (lIndex != kNextChord || CtrlValue(kNextChord) == 0.0f)
            return;
        // With 0 as the last score, a new chord that gets the same nonzero result as the one
        // before is told again.
        m_lLastScore = 0;
        m_bPassed = false;
        Finder().PublishReferences();
        Finder().CheckForNextEvents();
    }
    void OnExecute(TProcessInfo* pInfo) override
    {
        TNoteFinderShell::OnExecute(pInfo);
        const long lScore = Finder().ChordAnalysis();
        if (lScore != m_lLastScore) {
            m_lLastScore = lScore;
            // Once passed, it stays passed until the next new chord, even if later scores are
            // worse.
            m_bPassed = m_bPassed || lScore == CNoteFinderBlind::kPassed;
            // The score is remembered above even when it isn't told, so the next real result
            // counts as a change.
            if (lScore != CNoteFinderBlind::kNothingToCheck)
                Tell(lScore);
        }
        // Only the number of events is compared, so growing and shrinking both count as news.
        if (const size_t uEvents = GetAllEventsPointer()->size(); uEvents != m_uEvents) {
            m_uEvents = uEvents;
            Tell(kNewEvents);
        }
    }

    // Editors write their callback there before they start the analysis. It is called on the audio thread, with a
    // result of CNoteFinderBlind::EChordResult or kNewEvents.
    TChordCallback* GetChordDetectedCallbackHandle() override { return &m_pCallback; }
    void** GetChordDetectedCallbackContextHandle() override { return &m_pContext; }
    long GetLastChordTrainerScore() const { return m_lLastScore; }
    bool GetChordTrainerPassed() const { return m_bPassed; } // since the last new chord

private:
    enum : int { kNextChord = 2 };
    // Goes through the same callback argument as EChordResult, so it must differ from the values
    // told there.
    enum : long { kNewEvents = 5 };

    void AddMoreControllers() override
    {
        static constexpr TParamRow kParams[] = {
            { kNextChord, EParamKind::OnOff, "Next Chord", "Chord", "", 0, 0, 0, 0 },
        };
        AddControllers(kParams);
        NewDependency(std::make_unique<CDEPAutoOff>(this, kNextChord, 0.0f, false));
    }
    void Tell(long lResult)
    {
        if (m_pCallback)
            m_pCallback(m_pContext, GetAllEventsPointer(), lResult);
    }

    TChordCallback m_pCallback = nullptr;
    void* m_pContext = nullptr;
    TShared<long> m_lLastScore{ 0 };
    TShared<bool> m_bPassed{ false };
    size_t m_uEvents = 0;
};
} // namespace
}

CPlugInShell* NewInstanceCChordTrainerShell() { return new CChordTrainerShell; }
