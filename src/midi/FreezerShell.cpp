// Records what passes, to be dragged into the song as a region
#include "midi/HeldNotes.h"
#include "midi/MidiEffectProperties.h"
#include "midi/MidiPlugInShell.h"
#include "platform/MusicalContext.h"
#include <atomic>
#include <cmath>

inline namespace vxdsp {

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
        m_pWhat = "records the notes that pass";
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
    void ControlChange(long) override
    {
        if (!Records())
            m_bWasOff = true;
    }
    void OnReset() override
    {
        CMidiPlugInShell::OnReset();
        EndHeld(m_dNextBeat); // their ends may be lost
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
    using enum Diduduz::EProperty;
    static constexpr uint32_t kRoom = 8192;
    // Times are in beats, so that what was played to the song still fits it at another tempo
    struct TRecorded
    {
        double m_dStart, m_dEnd; // beats since the first event
        uint8_t m_auBytes[4];    // as the host has them: the last one is the articulation
    };
    struct TNote : THeldNote
    {
        double m_dStart = 0.0;
    };

    bool Records() const { return CtrlValue(kRecord) != 0.0f; }
    bool Begins() const { return m_bWasOff && Records(); } // with the next block
    uint32_t First() const { return std::max(m_uTaken.load(), m_uFirst.load()); }
    bool HasRecording() const { return !Begins() && m_uMade.load(std::memory_order_acquire) != First(); }
    double ToldTempo() const { return m_fBPM > 0.0f ? double(m_fBPM) : 120.0; }
    void Add(TEvent const& event, double dStart, double dEnd);
    void End(TNote const& note, double dBeat)
    {
        Add(note.Event(0, note.m_iKey, note.m_uVelocity), note.m_dStart, dBeat);
    }
    void EndHeld(double dBeat)
    {
        m_Held.TakeAll([](auto&) { return true; }, [=, this](TNote const& note) { End(note, dBeat); });
    }
    void const* TakeRegion();

    // The audio thread writes, the main thread takes
    std::vector<TRecorded> m_vRecorded;
    std::atomic<uint32_t> m_uMade{ 0 }, m_uFirst{ 0 }, m_uTaken{ 0 }; // m_uFirst: where the newest recording begins
    TShared<bool> m_bWasOff{ true };                                  // since the last block of a recording
    bool m_bTold = false;                                             // the main thread's
    // The audio thread's
    CHeldNotes<TNote, 256> m_Held;
    double m_dNextBeat = 0.0; // of the next block; it goes on when the song jumps
    double m_dStart = 0.0;    // of the first event
    bool m_bBegun = false;
};
} // namespace

void CMidiFreezerShell::Add(TEvent const& event, double dStart, double dEnd)
{
    const uint32_t u = m_uMade.load(std::memory_order_relaxed);
    if (u - First() >= kRoom)
        return;
    m_vRecorded[u % kRoom] = { dStart - m_dStart,
                               dEnd - m_dStart,
                               { uint8_t(event.Kind() | event.Channel()), uint8_t(event.GetData1()),
                                 uint8_t(event.Kind() == 0xC0 ? 0 : event.GetData2()), event.articulation } };
    m_uMade.store(u + 1, std::memory_order_release);
}

void CMidiFreezerShell::ProcessMidi(CMidiEventQueue& in, CMidiEventQueue& out, long lPosition, long lFrames)
{
    const CMusicalContext song(lPosition, lFrames, GetSampleRate()); // has a new tempo before the host tells it
    const double dTempo = song.bPlaying && song.lTempo > 1 ? 0.001 * double(song.lTempo) : ToldTempo(),
                 dFrame = dTempo / (60.0 * double(GetSampleRate())), dBlock = m_dNextBeat;
    const auto beatOf = [&](TEvent const& event) { return dBlock + dFrame * double(event.m_lTime - lPosition); };
    m_dNextBeat += dFrame * double(lFrames);
    const bool bRecords = Records();
    if (bRecords && m_bWasOff.Take()) {
        m_uFirst = m_uMade.load();
        m_Held.clear();
        m_bBegun = false;
    }
    for (TEvent event; in.Out(event, true) == CMidiEventQueue::kDone; out.In(event, false)) {
        if (IsNoteOff(event)) { // also in the block in which the recording ends: the last chord often ends there
            TEvent end = event; // it goes on as it is
            if (TNote note; m_Held.TakeEnded(end, note))
                End(note, beatOf(event));
            continue;
        }
        if (!bRecords)
            continue;
        if (!std::exchange(m_bBegun, true))
            m_dStart = beatOf(event);
        if (IsNoteOn(event))
            m_Held.push_back(TNote{ THeldNote(event, event.GetData2()), beatOf(event) });
        else
            Add(event, beatOf(event), beatOf(event));
    }
    if (!bRecords)
        EndHeld(dBlock);
}

void const* CMidiFreezerShell::TakeRegion()
{
    const uint32_t uEnd = m_uMade.load(std::memory_order_acquire), uFirst = First();
    const bool bGoesOn = uFirst != m_uFirst; // a part of it was taken before, and is left out, not silent
    std::vector<TRecorded> vEvents;
    for (uint32_t u = uFirst; u != uEnd; ++u)
        vEvents.push_back(m_vRecorded[u % kRoom]);
    if (vEvents.empty() || Begins())
        return nullptr;
    std::stable_sort(vEvents.begin(), vEvents.end(),
                     [](TRecorded const& a, TRecorded const& b) { return a.m_dStart < b.m_dStart; });
    const double dStart = bGoesOn ? vEvents.front().m_dStart : 0.0, dTempo = ToldTempo();
    const auto frameOf = [&](double dBeat) {
        return std::lround((dBeat - dStart) * 60.0 * double(GetSampleRate()) / dTempo);
    };
    m_uTaken = uEnd;

    long lEnd = 0;
    const auto pEvents = KolxAdopt(__KolxArray::CreateMutable(long(vEvents.size())));
    for (TRecorded const& event : vEvents) {
        static constexpr char const* kBytes[] = { "MB0", "MB1", "MB2", "MB3" };
        const auto pEvent = KolxAdopt(__KolxDictionary::CreateMutable());
        const long lOn = frameOf(event.m_dStart), lShortest = (event.m_auBytes[0] & 0xF0) == 0x90,
                   lOff = std::max(frameOf(event.m_dEnd), lOn + lShortest);
        lEnd = std::max(lEnd, lOff);
        pEvent->Put("Pos", KolxNumberWithLong(lOn));
        pEvent->Put("Length", KolxNumberWithLong(lOff - lOn));
        for (int i = 0; i < 4; ++i)
            pEvent->Put(kBytes[i], KolxNumberWithLong(event.m_auBytes[i]));
        pEvents->Append(pEvent.Get());
    }
    const auto pRegion = KolxAdopt(__KolxDictionary::CreateMutable());
    pRegion->Put("Samplerate", KolxNumberWithFloat(GetSampleRate()));
    pRegion->Put("Tempo", KolxNumberWithFloat(float(dTempo)));
    pRegion->Put("Regionlength", KolxNumberWithLong(lEnd));
    pRegion->Set("Events", pEvents.Get());
    return VXPlugInUserDataCpp_Dictionary(pRegion.Get());
}
}

CPlugInShell* NewInstanceCMidiFreezerShell() { return new CMidiFreezerShell; }
