// Records what passes, to be dragged into the song as a region
#include "midi/HeldNotes.h"
#include "midi/MidiPlugInShell.h"
#include <atomic>

namespace {
enum EFreezerParam : int { kRecord = 1, kNumParams };
} // namespace

static constexpr TParamRow kParams[] = {
    // index  kind               name      short     unit min max positions preset format
    { kRecord, EParamKind::OnOff, "Record", "Record", "",  0,  0,  0,        0, "%f", { .flags = CCTRLController::kFlagSwitch } },
};

namespace {
class CMidiFreezerShell final : public CMidiPlugInShell
{
public:
    CMidiFreezerShell() : CMidiPlugInShell("Diduduz", "Diduduz", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(344), kHasEditor | kMidiEffect, "", nullptr);
    }
    long GetNumControllers() const override { return kNumParams; }
    bool SupportsEditorViewControllers() override { return true; }
    long OnSetup() override
    {
        m_vRecorded.resize(kRoom);
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }
    void OnReset() override
    {
        CMidiPlugInShell::OnReset();
        EndHeld(m_lNextPosition); // their ends may be lost
    }
    void ProcessMidi(CMidiEventQueue& in, CMidiEventQueue& out, long lPosition, long lFrames) override;

    void UserIdle() override
    {
        if (const bool bHas = HasRecording(); bHas != std::exchange(m_bTold, bHas))
            BroadcastPropertyChange(MakePropertyID(kAvailable), nullptr, false);
    }
    void const* OnGetProperty(void const* pID) override
    {
        switch (VXPropertyIDCpp(pID).GetMainID()) {
        case kAvailable: return HasRecording() && !m_bLiveContext ? kKolxTrue : kKolxFalse;
        case kRegion: return TakeRegion();
        default: return CMidiPlugInShell::OnGetProperty(pID);
        }
    }
    void const* GetPropertyInfo(void const* pID) override
    {
        const long lID = VXPropertyIDCpp(pID).GetMainID();
        return lID == kAvailable || lID == kRegion ? VXPlugInUserDataCpp_PropertyInfo(false, true)
                                                   : CMidiPlugInShell::GetPropertyInfo(pID);
    }

private:
    enum EProperty : long { kAvailable = 1000, kRegion };
    static constexpr uint32_t kRoom = 8192;
    struct TRecorded
    {
        long m_lTime, m_lLength; // from the first event on; frames
        uint8_t m_auBytes[4];    // as the host has them: the last one is the articulation
    };
    struct TNote : THeldNote
    {
        long m_lTime = 0;
    };

    uint32_t First() const { return std::max(m_uTaken.load(), m_uFirst.load()); }
    bool HasRecording() const { return m_uMade.load(std::memory_order_acquire) != First(); }
    void Add(TEvent const& event, long lTime, long lLength);
    void End(TNote const& note, long lTime)
    {
        Add(note.Event(0, note.m_iKey, note.m_uVelocity), note.m_lTime, std::max(lTime - note.m_lTime, 1L));
    }
    void EndHeld(long lTime)
    {
        m_Held.TakeAll([](auto&) { return true; }, [=, this](TNote const& note) { End(note, lTime); });
    }
    void const* TakeRegion();

    // The audio thread writes, the main thread takes
    std::vector<TRecorded> m_vRecorded;
    std::atomic<uint32_t> m_uMade{ 0 }, m_uFirst{ 0 }, m_uTaken{ 0 }; // the second: where the newest recording begins
    bool m_bTold = false;                                             // the main thread's
    // The audio thread's
    CHeldNotes<TNote, 256> m_Held;
    long m_lStart = 0; // of the first event
    bool m_bRecords = false, m_bBegun = false;
};
} // namespace

void CMidiFreezerShell::Add(TEvent const& event, long lTime, long lLength)
{
    const uint32_t u = m_uMade.load(std::memory_order_relaxed);
    if (u - First() >= kRoom)
        return;
    m_vRecorded[u % kRoom] = { lTime - m_lStart,
                               lLength,
                               { uint8_t(event.Kind() | event.Channel()), uint8_t(event.GetData1()),
                                 uint8_t(event.Kind() == 0xC0 ? 0 : event.GetData2()), event.articulation } };
    m_uMade.store(u + 1, std::memory_order_release);
}

void CMidiFreezerShell::ProcessMidi(CMidiEventQueue& in, CMidiEventQueue& out, long lPosition, long)
{
    if (const long lJump = lPosition - m_lNextPosition) { // the recording goes on
        m_lStart += lJump;
        for (TNote& note : m_Held)
            note.m_lTime += lJump;
    }
    const bool bRecords = CtrlValue(kRecord) != 0.0f;
    if (bRecords && !m_bRecords) {
        m_uFirst = m_uMade.load();
        m_Held.clear();
        m_bBegun = false;
    }
    m_bRecords = bRecords;
    for (TEvent event; in.Out(event, true) == CMidiEventQueue::kDone; out.In(event, false)) {
        if (IsNoteOff(event)) { // also in the block in which the recording ends: often it is where the last chord does
            TEvent end = event; // it goes on as it is
            if (TNote note; m_Held.TakeEnded(end, note))
                End(note, event.m_lTime);
            continue;
        }
        if (!bRecords)
            continue;
        if (!std::exchange(m_bBegun, true))
            m_lStart = event.m_lTime;
        if (IsNoteOn(event))
            m_Held.push_back(TNote{ THeldNote(event, event.GetData2()), event.m_lTime });
        else
            Add(event, event.m_lTime, 0);
    }
    if (!bRecords)
        EndHeld(lPosition);
}

void const* CMidiFreezerShell::TakeRegion()
{
    const uint32_t uEnd = m_uMade.load(std::memory_order_acquire), uFirst = First();
    const bool bGoesOn = uFirst != m_uFirst; // a part of it was taken before, and isn't there as silence
    std::vector<TRecorded> vEvents;
    long lEnd = 0;
    for (uint32_t u = uFirst; u != uEnd; ++u) {
        vEvents.push_back(m_vRecorded[u % kRoom]);
        lEnd = std::max(lEnd, vEvents.back().m_lTime + vEvents.back().m_lLength);
    }
    if (vEvents.empty())
        return nullptr;
    std::stable_sort(vEvents.begin(), vEvents.end(),
                     [](TRecorded const& a, TRecorded const& b) { return a.m_lTime < b.m_lTime; });
    const long lStart = bGoesOn ? vEvents.front().m_lTime : 0;
    m_uTaken = uEnd;

    const auto pEvents = KolxAdopt(__KolxArray::CreateMutable(long(vEvents.size())));
    for (TRecorded const& event : vEvents) {
        static constexpr char const* kBytes[] = { "MB0", "MB1", "MB2", "MB3" };
        const auto pEvent = KolxAdopt(__KolxDictionary::CreateMutable());
        pEvent->Put("Pos", KolxNumberWithLong(event.m_lTime - lStart));
        pEvent->Put("Length", KolxNumberWithLong(event.m_lLength));
        for (int i = 0; i < 4; ++i)
            pEvent->Put(kBytes[i], KolxNumberWithLong(event.m_auBytes[i]));
        pEvents->Append(pEvent.Get());
    }
    const auto pRegion = KolxAdopt(__KolxDictionary::CreateMutable());
    pRegion->Put("Samplerate", KolxNumberWithFloat(GetSampleRate()));
    pRegion->Put("Tempo", KolxNumberWithFloat(m_fBPM));
    pRegion->Put("Regionlength", KolxNumberWithLong(lEnd - lStart));
    pRegion->Set("Events", pEvents.Get());
    return VXPlugInUserDataCpp_Dictionary(pRegion.Get());
}

CPlugInShell* NewInstanceCMidiFreezerShell() { return new CMidiFreezerShell; }
