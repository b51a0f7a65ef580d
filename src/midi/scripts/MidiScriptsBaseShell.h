#pragma once
#include "midi/MidiPlugInShell.h"
#include "midi/scripts/MidiProcessor.h"
#include "midi/scripts/SentNotes.h"
#include "platform/MusicalContext.h"
#include <span>

inline namespace vxdsp {

class CCTRLMIDICtrlSelect;
class CDEPFaderEventLearn;
class CDEPMIDICtrlLearn;

// Hosts a MIDI processor: hands it the events of each block, sends on its events at the right time, and makes
// controllers for the parameters that it declares.
//
// Whoever uses the processor holds the script lock. The audio thread doesn't wait for it: while another thread has it,
// events that come in are kept for a later block. The main thread waits when it must, and otherwise tries again
// later. A render has time, and its events must not be late, so it waits too.
class CMidiScriptsBaseShell : public CMidiPlugInShell
{
public:
    static constexpr int kFirstScriptController = 20; // controllers below it are the shell's own

    CMidiScriptsBaseShell(char const* pName, char const* pShortName, long lSubID)
        : CMidiPlugInShell(pName, pShortName, nullptr, lSubID)
    {
        m_vSent.reserve(kMostSent);
        m_vEnds.reserve(kMostSent);
    }
    ~CMidiScriptsBaseShell() override;

    // Under the script lock
    virtual void CallProcessorProcessMidi(long lPosition, long lFrames);
    // Makes a controller from the processor's description of its parameter; false: there is nothing to show
    virtual bool CreateAndAddController(long lID);
    virtual void DeleteDependenciesForScriptControls();
    // True: a target may also be a MIDI controller, not only a learned parameter
    virtual bool UseExtendedControlSelection() const { return false; }

    // Runs a program of the user's own, for hosts that don't show its editor. The console gets what it prints, and why
    // it can't run.
    enum class EScript { NotTaken, Runs, Fails };
    virtual EScript TakeScript(std::string const& sScript, void (*pfnConsole)(char const* pText))
    {
        return EScript::NotTaken;
    }
    // The first error that occurred while it ran; no text: there was none
    struct TScriptError
    {
        std::string m_sText;   // may begin with the line
        bool m_bFatal = false; // it has failed at each note or in a block, or no longer runs
    };
    virtual TScriptError GetScriptError() { return {}; }

    void ProcessMidi(CMidiEventQueue& in, CMidiEventQueue& out, long lPosition, long lFrames) override;
    void OnReset() override;
    int GetFaderEventDictCount() const override { return m_iFaderSlots; }
    bool SetFaderEventDict(int iSlot, __KolxDictionary const* pDictionary) override;
    using CMidiPlugInShell::CtrlSetFaderPosition;
    void CtrlSetFaderPosition(long lIndex, long lPosition, EventSource eSource) override;

    bool TryLock() { return m_iWaiting == 0 && !m_bLocked.exchange(true, std::memory_order_acq_rel); }
    bool LockWithin(double dSeconds); // waits; TryLock fails meanwhile
    void Unlock() { m_bLocked.store(false, std::memory_order_release); }
    class CScriptLock // the main thread
    {
    public:
        explicit CScriptLock(CMidiScriptsBaseShell& shell);
        ~CScriptLock() { m_Shell.Unlock(); }
        CScriptLock(const CScriptLock&) = delete;

    private:
        CMidiScriptsBaseShell& m_Shell;
    };

protected:
    struct TBlock
    {
        long m_lPosition, m_lFrames;
        CMusicalContext m_Context; // its start and end lie exactly on beats that are less than half a frame away
        long m_lSong;              // song position of the first frame
        // What has happened since the last block that was played:
        bool m_bJumped; // the song stopped, started or went elsewhere
        int m_iWrapped; // how often the song went back to the cycle's start
        long m_lJumped; // by how many frames the host's position has jumped so far, in all
    };
    // The audio thread calls this for every block. The result begins where the last block that was played ended, so
    // that processors miss nothing.
    TBlock NextBlock(long lPosition, long lFrames);
    void SetPlayed(TBlock const& block);                                            // the block was played, or will be
    void PlayBlock(CMidiEventQueue& in, CMidiEventQueue& out, TBlock const& block); // under the lock
    bool HasWork();      // under the lock; true: something happens even in a block without events
    bool LockForBlock(); // for the audio thread; false: the processor isn't free, and this block isn't played now
    void DropStarts(CMidiEventQueue& queue, long lAfter); // removes notes that would begin after lAfter

    // For the main thread, under the lock. While a CRebuild lives, no other thread can turn a parameter.
    class CRebuild
    {
    public:
        explicit CRebuild(CMidiScriptsBaseShell& shell);
        ~CRebuild() { m_Shell.m_iTurning.fetch_add(kClosed, std::memory_order_acq_rel); }
        CRebuild(const CRebuild&) = delete;

    private:
        CMidiScriptsBaseShell& m_Shell;
    };
    void MakeLearnRules();
    void SetProcessor(std::unique_ptr<CMidiProcessor> pProcessor); // connects it; needs a CRebuild
    void RemoveScriptControllers();                                // needs a CRebuild
    void CacheValue(long lID, float fValue);                       // for the processor
    void IdleRules(); // also deletes controllers that were removed long ago

    static void MoveAll(CMidiEventQueue& from, CMidiEventQueue& to);
    CMidiEventQueue m_Missed{ 256 };              // events of blocks that weren't played
    TShared<bool> m_bResetPending{ false };       // the next block that is played resets the processor first
    long m_lNotesEnded = CMidiEventQueue::kNever; // when the last block ended all notes; kNever: it didn't
    TShared<bool> m_bFlooded{ false };            // there was no room for something that was sent
    std::unique_ptr<CMidiProcessor> m_pProcessor;
    CDEPMIDICtrlLearn* m_pMIDILearn = nullptr;
    CDEPFaderEventLearn* m_pFaderLearn = nullptr;
    std::map<long, CCTRLMIDICtrlSelect*> m_Targets; // parameters that say what a script turns

private:
    static constexpr int kClosed = 1 << 20;
    static void MIDIOutCallback(void* pShell, CMidiProcessorEvent& event, double dAfterMs, double dAfterBeats,
                                double dAtBeat);
    static void ParameterChangedCallback(void* pShell, long lParameter, float fValue);
    long FirstParameter() const { return m_pProcessor->UsesControllerIndices() ? 0 : kFirstScriptController; }
    void HandleMIDILoop(CMidiEventQueue& in, TBlock const& block);
    void HandleEvent(TEvent const& event, double dBeat);
    TBlock BlockAt(long lPosition, long lFrames);
    void SetNow(TBlock const& block, long lTime);

    // What the processor sends: SentEvents.cpp
    static constexpr int kNoKey = -1;
    static constexpr size_t kMostSent = CMidiEventQueue::kMaxEvents;
    struct TSent
    {
        TEvent m_Event;
        TDue m_Due;
        long m_lTime; // the frame for which it was sent, or the first one at which it can leave if that has passed
        long m_lNumber;
        int m_iNote = CSentNotes::kNone;
    };
    static int KeyOf(TEvent const& event) { return event.m_uPort << 11 | event.Channel() << 7 | (event.index & 127); }
    TEvent MakeEvent(CMidiProcessorEvent const& event) const;
    void Send(CMidiProcessorEvent const& event, double dAfterMs, double dAfterBeats, double dAtBeat);
    void Send(TEvent const& event, TDue const& due);
    TDue AfterFrames(double dFrames) const;
    TDue AtBeat(double dBeat, bool bAfterBeats) const;
    TDue AtFrame(long lTime) const;
    TDue NeverAt(long lTime) const { return { AtFrame(lTime).m_lFrameOrPlace, false, true }; }
    long PlaceAt(long lTime) const; // where in the song lTime is
    long TimeOf(TDue const& due, double dRound = 0.5) const;
    void FinishSending();
    bool IsNew(TSentNote const& note) const { return !m_vSent.empty() && note.m_lNumber >= m_vSent[0].m_lNumber; }
    void AddNote(TSent& start);
    void FindNotes();
    void FindNotesOfStroke(std::span<TSent* const> ends);
    void FindNoteBefore(TSent& end, bool bCuts);
    void FindNoteBehind(TSent& end, bool bOthers);
    long StrokeOf(int iKey);
    void EndWithKey();
    void SetEnd(TSent& end, int iNote);
    TDue EndBehind(TDue const& start, TDue const& end) const;
    TDue BeforeNext(TSent const& end);
    void ForgetOldNotes(TEvent const& event);
    void Enqueue(TEvent event, TDue const& due, int iNote = CSentNotes::kNone);
    void EnqueueEnd(TEvent const& event, long lTime);
    void Flood();
    void SendDue(long lTime);
    void CountPasses(int iPasses);
    void GoElsewhere();
    void EndWaiting(long lTime);
    void EndNotes(long lTime);

    // A controller that was removed. It is kept for a while, because another thread may still be reading it.
    struct TScriptController
    {
        std::unique_ptr<CCTRLController> m_pController;
        std::unique_ptr<TMidiProcessorParameterInfo> m_pInfo; // holds the controller's texts
        double m_dRemoved;
    };
    std::map<long, std::unique_ptr<TMidiProcessorParameterInfo>> m_Infos;
    std::vector<TScriptController> m_vRemoved;
    std::vector<std::unique_ptr<CDEPDependency>> m_vScriptDependencies;
    int m_iFaderSlots = 0;

    std::atomic<bool> m_bLocked{ false };
    std::atomic<int> m_iWaiting{ 0 }; // threads that wait for the lock
    std::atomic<int> m_iTurning{ 0 }; // threads that turn parameters; negative: none may

    // Used by the audio thread to follow the song
    long m_lNextSong = 0;
    bool m_bPlaying = false, m_bWraps = false; // in the last block; m_bWraps: the cycle ended there
    long m_lUnplayed = 0;                      // the first frame that wasn't played yet
    bool m_bJumped = false;                    // since the last block that was played
    int m_iWrapped = 0;
    long m_lJumped = 0;

    // Under the lock
    std::vector<TSent> m_vSent;       // what the processor has sent since the last FinishSending
    std::vector<TSent*> m_vEnds;      // the ends of notes among them, by pitch and time
    long m_lSent = 0;                 // how many events were sent so far
    CMidiEventQueue m_Waiting{ 256 }; // events that wait for a place in the song; their times are such places
    CSentNotes m_Notes;
    // A beat is one of the present metre. But what is sent as a key comes up is delayed by beats of the metre in which
    // the key went down. Otherwise, after a change of metre, echoes could end before they begin.
    uint8_t m_aauDenominator[16][128] = {}; // of the metre as each key went down
    double m_dBeatLength = 1.0; // length of a beat by which events are delayed, in beats of the present metre
    CMidiEventQueue* m_pOut = nullptr;
    CMidiEventQueue m_Kept{ 256 }; // events that a function puts back; empty between calls
    TBlock const* m_pBlock = nullptr;
    CMusicalContext const* m_pContext = nullptr; // for processors that count in beats
    long m_lEventTime = -1;
    double m_dBeat = 0.0, m_dSong = 0.0; // at that time; m_dSong counts on after the cycle's end
    long m_lGoneBack = 0;                // how far cycles have taken the song back since it last jumped
    bool m_bBehindJump = false;          // that time lies after the jump to the cycle's start, within the block
    bool m_bHandlesEvent = false;        // the processor handles an event: what it sends can't leave before that
    int m_iKeyDown = kNoKey;             // the key that goes down with this event
    long m_lStrokeUp = 0;                // the stroke of a key that ends with this event; 0: none
    bool m_bNewProcessor = false;        // the processor was replaced or removed: nobody ends the old one's notes
};
}
