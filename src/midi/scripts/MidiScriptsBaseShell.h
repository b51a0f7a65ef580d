#pragma once
#include "midi/MidiPlugInShell.h"
#include "midi/scripts/MidiProcessor.h"
#include "midi/scripts/SentNotes.h"
#include "platform/MusicalContext.h"
#include <span>

class CCTRLMIDICtrlSelect;
class CDEPFaderEventLearn;
class CDEPMIDICtrlLearn;

// Hosts a MIDI processor: hands it the events of each block, takes what it sends to the right place in time, and makes
// parameters of the shell from those that it declares.
//
// Whoever uses the processor holds the script lock. The audio thread only tries it: while somebody else is at work,
// what comes in waits for a later block. The main thread waits for it when it must, and else comes again. A render has
// time, and its events may not come late: it waits too.
class CMidiScriptsBaseShell : public CMidiPlugInShell
{
public:
    static constexpr int kFirstScriptController = 20; // those below are the shell's own

    CMidiScriptsBaseShell(char const* pName, char const* pShortName, long lSubID)
        : CMidiPlugInShell(pName, pShortName, nullptr, lSubID)
    {
        m_vSent.reserve(kMostSent);
        m_vEnds.reserve(kMostSent);
    }
    ~CMidiScriptsBaseShell() override;

    // Under the script lock
    virtual void CallProcessorProcessMidi(long lPosition, long lFrames);
    // Made from the processor's description; false when there is nothing to show
    virtual bool CreateAndAddController(long lID);
    virtual void DeleteDependenciesForScriptControls();
    virtual bool UseExtendedControlSelection() const { return false; } // targets may be more than controllers

    // A program of the user's own, for hosts without its editor. The console gets what it prints, and why it can't run.
    enum class EScript { NotTaken, Runs, Fails };
    virtual EScript TakeScript(std::string const& sScript, void (*pfnConsole)(char const* pText))
    {
        return EScript::NotTaken;
    }
    // What went wrong first while it ran; no text: nothing
    struct TScriptError
    {
        std::string m_sText;   // with the line, if it is known
        bool m_bFatal = false; // it has failed at each note, or doesn't run any more
    };
    virtual TScriptError GetScriptError() { return {}; }

    void ProcessMidi(CMidiEventQueue& in, CMidiEventQueue& out, long lPosition, long lFrames) override;
    void OnReset() override;
    int GetFaderEventDictCount() const override { return m_iFaderSlots; }
    bool SetFaderEventDict(int iSlot, __KolxDictionary const* pDictionary) override;
    using CMidiPlugInShell::CtrlSetFaderPosition;
    void CtrlSetFaderPosition(long lIndex, long lPosition, EventSource eSource) override;

    bool TryLock() { return m_iWaiting == 0 && !m_bLocked.exchange(true, std::memory_order_acq_rel); }
    bool LockWithin(double dSeconds); // waits, and has the next turn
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
        CMusicalContext m_Context; // both ends lie on their beats, where these are less than half a frame away
        long m_lSong;              // song position of the first frame
        // Before it, and since the last block that was played:
        bool m_bJumped; // the song stopped, started or went elsewhere
        int m_iWrapped; // so often it went back to the cycle's start
        long m_lJumped; // frames that the host's position has jumped so far
    };
    // The audio thread, for every block. It begins where the last one that was played has ended: processors miss
    // nothing.
    TBlock NextBlock(long lPosition, long lFrames);
    void SetPlayed(TBlock const& block);                                            // it is, or will be
    void PlayBlock(CMidiEventQueue& in, CMidiEventQueue& out, TBlock const& block); // under the lock
    bool HasWork();                                       // under the lock: a block without events would do something
    bool LockForBlock();                                  // the audio thread; false: the block has to do without
    void DropStarts(CMidiEventQueue& queue, long lAfter); // notes that were to begin later

    // The main thread, under the lock. While one of these lives, no other thread turns a parameter.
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
    void IdleRules();                                              // also lets go of what was removed long ago

    static void MoveAll(CMidiEventQueue& from, CMidiEventQueue& to);
    CMidiEventQueue m_Missed{ 256 };              // what came in for blocks that were not played
    TShared<bool> m_bResetPending{ false };       // for whoever has the processor next
    long m_lNotesEnded = CMidiEventQueue::kNever; // by the last block: when all notes ended there
    TShared<bool> m_bFlooded{ false };            // what was sent has found no room
    std::unique_ptr<CMidiProcessor> m_pProcessor;
    CDEPMIDICtrlLearn* m_pMIDILearn = nullptr;
    CDEPFaderEventLearn* m_pFaderLearn = nullptr;
    std::map<long, CCTRLMIDICtrlSelect*> m_Targets; // parameters that choose what a script turns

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
        long m_lTime; // the frame for which it was sent, or the present one if that has passed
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
    long PlaceAt(long lTime) const; // where the song is then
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

    // A controller outlives its place: another thread may still be reading it
    struct TScriptController
    {
        std::unique_ptr<CCTRLController> m_pController;
        std::unique_ptr<TMidiProcessorParameterInfo> m_pInfo; // holds its texts
        double m_dRemoved;
    };
    std::map<long, std::unique_ptr<TMidiProcessorParameterInfo>> m_Infos;
    std::vector<TScriptController> m_vRemoved;
    std::vector<std::unique_ptr<CDEPDependency>> m_vScriptDependencies;
    int m_iFaderSlots = 0;

    std::atomic<bool> m_bLocked{ false };
    std::atomic<int> m_iWaiting{ 0 }; // for the lock
    std::atomic<int> m_iTurning{ 0 }; // threads that turn parameters; negative: none may

    // The audio thread's: where the song goes on
    long m_lNextSong = 0;
    bool m_bPlaying = false, m_bWraps = false; // the last block: the cycle ends in it
    long m_lUnplayed = 0;                      // what begins there was not played
    bool m_bJumped = false;                    // since
    int m_iWrapped = 0;
    long m_lJumped = 0;

    // Under the lock
    std::vector<TSent> m_vSent;       // at once, and not yet complete
    std::vector<TSent*> m_vEnds;      // among them, by pitch and time
    long m_lSent = 0;                 // events so far
    CMidiEventQueue m_Waiting{ 256 }; // for the song; their times are places in it
    CSentNotes m_Notes;
    // Beats are those of the metre, but what a key's end sends waits as long as what its start has sent, also when
    // another metre has begun: echoes would end before they begin.
    uint8_t m_aauDenominator[16][128] = {}; // of the metre as each key went down
    double m_dBeatLength = 1.0;             // to wait for, in the present ones
    CMidiEventQueue* m_pOut = nullptr;
    CMidiEventQueue m_Kept{ 256 }; // for a moment
    TBlock const* m_pBlock = nullptr;
    CMusicalContext const* m_pContext = nullptr; // for processors that count in beats
    long m_lEventTime = -1;
    double m_dBeat = 0.0, m_dSong = 0.0; // there; the latter counts on behind the cycle's end
    long m_lGoneBack = 0;                // since it last jumped: all cycles
    bool m_bBehindJump = false;          // to the cycle's start, within the block
    bool m_bHandlesEvent = false;        // before which nothing is sent
    int m_iKeyDown = kNoKey;             // with that event
    long m_lStrokeUp = 0;                // the stroke of a key that ends with it; 0: none
    bool m_bNewProcessor = false;        // or none: notes of the last one are nobody's any more
};
