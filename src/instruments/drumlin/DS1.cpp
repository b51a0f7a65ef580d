#include "instruments/drumlin/DS1.h"
#include "platform/MidiControllers.h"
#include <algorithm>
#include <bit>
#include <cmath>

inline namespace vxdsp {

namespace {
// The backplane of CDS1KeyArbiter: its voices are the key slots
class CDS1PolyPlane final : public CSynthBackplane
{
public:
    CDS1PolyPlane(CProcData& procData, CDS1Backplane& drums, CBasicFXHost* pHost)
        : CSynthBackplane(procData, 2, 0), m_Drums(drums), m_pHost(pHost)
    {}
    void Reset() override
    {
        for (long v = 0; v < kVoices; ++v)
            Stop(v, 0.0f);
    }
    void Setup() override {}
    void Start(long v, float, float fPitch, float fVelocity, long lMode) override
    {
        const float fTuning = m_pHost ? 0.01f * m_pHost->GetNoteTuning(std::lround(fPitch), m_Event.m_lTime) : 0.0f;
        CSynth::TEvent event = m_Event;
        if (event.Kind() != 0x90 || event.GetData2() == 0) { // another note's end: a key that is still held comes back
            event.m_lTag = CDS1Backplane::kReturned;
            event.m_uExtra = 0;
        }
        m_Drums.Start(event, CDS1Backplane::kFirstKeySlot + v, fTuning, fPitch, fVelocity, lMode);
    }
    void Stop(long v, float fRelease) override { m_Drums.Stop(CDS1Backplane::kFirstKeySlot + v, fRelease); }
    long Shutdown(long v, long) override
    {
        m_Drums.PrepareShutdown(CDS1Backplane::kFirstKeySlot + v);
        return 0;
    }
    void Process(float**, float**) override {}

    static constexpr long kVoices = CDS1Backplane::kFirstSpareSlot - CDS1Backplane::kFirstKeySlot;
    CSynth::TEvent m_Event; // the event that is being handled

private:
    CDS1Backplane& m_Drums;
    CBasicFXHost* m_pHost;
};
} // namespace

// Has no host, because its resets would set the instrument's volume
CDS1KeyArbiter::CDS1KeyArbiter(CSynth& parent, CDS1Backplane& backplane)
    : CSynth(48000.0f, 0, 2, nullptr, CDS1::kMaxFrames, 0.0f)
{
    m_lNumVoices = m_lPolyphony = CDS1PolyPlane::kVoices;
    m_eKybdMode = kPoly;
    auto* const pPlane = new CDS1PolyPlane(m_ProcData, backplane, parent.Host());
    SetBackplane(pPlane);
    backplane.SetKeyPlane(pPlane);
}

void CDS1KeyArbiter::Handle(TEvent const& event)
{
    static_cast<CDS1PolyPlane&>(*m_pBackplane).m_Event = event;
    m_MidiQueue.In(event, false);
    MidiAction();
}

CDS1::CDS1(float fFs, long lInputs, long lOutputs, CBasicFXHost* pHost, long lStereoGroups, long lMonoGroups)
    : CSynth(fFs, lInputs, lOutputs, pHost, kMaxFrames, 0.0f) // events count in samples
{
    m_lNumVoices = m_lPolyphony = 60;
    m_lLowestKey = kFirstKey;
    m_eKybdMode = kKeyVoices;
    SetBackplane(new CDS1Backplane(m_ProcData, pHost, lOutputs, lStereoGroups, lMonoGroups));
    m_pKeyArbiter = std::make_unique<CDS1KeyArbiter>(*this, Backplane());
    Reset();
}

CDS1::~CDS1() { Backplane().SetKeyPlane(nullptr); }

void CDS1::ResetFX()
{
    m_pKeyArbiter->Reset();
    for (TClicks& clicks : m_aClicks)
        clicks.m_uPressed = clicks.m_uPlayed = 0;
}

void CDS1::SetMiniSynthKybdMode(bool bPolyphonic)
{
    if (m_bPolyphonicKeys.Exchange(bPolyphonic) == bPolyphonic)
        return; // held keys go on
    m_pKeyArbiter->SetKeyboardMode(bPolyphonic ? kPoly : kMono);
    m_pKeyArbiter->Reset();
}

void CDS1::PrepareDS1VoiceMousePlay(bool bDown, long lDrum, bool bPreListen)
{
    std::atomic<uint64_t>& uPressed = m_aClicks[bPreListen].m_uPressed;
    const uint64_t u = uint64_t(1) << lDrum;
    bDown ? uPressed.fetch_or(u | u << 32) : uPressed.fetch_and(~u);
}

// Before the block

void CDS1::ProcessAux(long lFrames, long lPosition)
{
    m_lBlockStart = lPosition;
    Backplane().BeginBlock(lFrames);
    m_pKeyArbiter->MidiAction(); // handles a reset that is pending
    PlayClicks(false, lPosition);
    PlayClicks(true, lPosition);
    if (Seq().IsOn())
        RunSequencer(lFrames, lPosition);
    TDS1News& news = Backplane().m_News;
    news.m_lState = Seq().GetState();
    if (!Seq().IsPlaying())
        news.m_lStep = -1;
}

void CDS1::PlayClicks(bool bPreListen, long lTime)
{
    TClicks& clicks = m_aClicks[bPreListen];
    if (clicks.m_uPressed == clicks.m_uPlayed)
        return;
    const uint64_t u = clicks.m_uPressed.fetch_and(~uint32_t(0));
    const uint32_t uDown = uint32_t(u), uNew = uint32_t(u >> 32);
    const auto play = [&](uint32_t uDrums, bool bOn) {
        for (; uDrums != 0; uDrums &= uDrums - 1) {
            TEvent event(lTime, bOn ? 0x90 : 0x80, int(kFirstKey + std::countr_zero(uDrums)), 64);
            event.m_lTag = bPreListen ? CDS1Backplane::kPreListen : CDS1Backplane::kClick;
            m_MidiQueue.In(event, false);
        }
    };
    play(clicks.m_uPlayed & (uNew | ~uDown), false);
    play(uNew, true);
    play(uNew & ~uDown, false); // released since the last block, too
    clicks.m_uPlayed = uDown;
}

// In pieces that hold one step at most
void CDS1::RunSequencer(long lFrames, long lPosition)
{
    CDS1Seq& seq = Seq();
    TDS1News& news = Backplane().m_News;
    for (long lDone = 0, n = 0; lDone < lFrames; lDone += n) {
        n = std::min(seq.GetMaxFrames(), lFrames - lDone);
        const long lNews = seq.Process(lPosition + lDone, n);
        if (lNews & CDS1Seq::kNewPattern)
            news.m_lNewPattern = seq.GetPlayingPattern();
        if (lNews & CDS1Seq::kHalted) {
            m_uSeqStoppedAt = m_uSeqNotes;
            continue;
        }
        for (tDS1SeqEvent event; !(event.m_lFlags & tDS1SeqEvent::kLast);) {
            event = seq.GetEvent();
            if (event.m_lFlags & tDS1SeqEvent::kNewStep)
                news.m_lStep = event.m_lStep;
            if (event.m_lFlags & tDS1SeqEvent::kNote)
                Queue(event);
        }
    }
}

// Whether an event starts or ends more than one note, or mutes
bool CDS1::IsForAllNotes(TEvent const& event)
{
    switch (event.Kind()) {
    case 0x90: return event.m_lTag == CDS1Backplane::kPlayed && Backplane().KeysMute();
    case 0xB0: return event.GetData1() == kCCAllSoundOff || event.GetData1() == kCCAllNotesOff;
    default: return event.status >= 0xFA && event.status <= 0xFC; // MIDI Start, Continue, Stop
    }
}

// Queues a note of the sequencer and its end. The note carries its accent and its step, since others may come before it
// when it swings. It comes before notes that are played at the same time, but behind events that concern all notes.
void CDS1::Queue(tDS1SeqEvent const& from)
{
    TEvent event(from.m_lStart, 0x90, from.m_iKey, from.m_iVelocity);
    event.m_lTag = CDS1Backplane::kFromSequencer;
    event.m_uExtra = ++m_uSeqNotes;
    event.m_fFaderValue = from.m_fAccent;
    event.m_uFaderTarget = uint16_t(from.m_lStep);
    const bool bBehind =
        m_MidiQueue.Any([&](TEvent const& other) { return other.m_lTime == from.m_lStart && IsForAllNotes(other); });
    m_MidiQueue.In(event, bBehind);
    event.SetMidi1Message(0x80, from.m_iKey, 64);
    event.m_lTime = from.m_lEnd;
    m_MidiQueue.In(event, false);
}

// Events

void CDS1::MidiAction()
{
    TEvent event;
    if (m_MidiQueue.Out(event, false) != CMidiEventQueue::kDone)
        return CSynth::MidiAction();
    const uint8_t uKind = event.Kind();
    const int iData1 = event.GetData1();
    switch (uKind) {
    case 0x80:
    case 0x90: m_MidiQueue.ClearEvent(); return PlayNote(event, uKind == 0x90 && event.GetData2() > 0);
    case 0xA0: // an accent for all drums, which may come before the first note
        m_MidiQueue.ClearEvent();
        return Backplane().SetPolyPressure(iData1, float(event.GetData2()) / 127.0f);
    default: break;
    }
    CSynth::MidiAction();
    if (uKind != 0xB0 || (iData1 != kCCSustain && iData1 != kCCAllSoundOff && iData1 != kCCAllNotesOff))
        return;
    m_pKeyArbiter->Handle(event);
    if (iData1 == kCCAllNotesOff)
        Backplane().ReleaseAll();
    else if (!m_bSustain)
        Backplane().ReleasePedal();
}

void CDS1::PlayNote(TEvent& event, bool bOn)
{
    CDS1Backplane& drums = Backplane();
    const bool bSequencer = event.m_lTag == CDS1Backplane::kFromSequencer;
    if (event.index < kFirstKey || event.index > 127)
        return;
    if (bOn && bSequencer && (event.m_lTime < m_lBlockStart || event.m_uExtra <= m_uSeqStoppedAt))
        return; // its swing has delayed it past a stop or a jump
    const long lDrum = std::min<long>(event.index - kFirstKey, CDS1Backplane::kKeyDrum);
    if (event.m_lTag == CDS1Backplane::kPreListen && !bOn)
        return drums.StopPreListen(lDrum);
    long lDown = 0; // played notes that hold the key, whatever it plays
    if (event.m_lTag == CDS1Backplane::kPlayed) {
        long& lHeld = m_aNote[event.index].m_lHeld;
        lDown = lHeld = std::max(lHeld + (bOn ? 1 : -1), 0L);
    }
    const bool bMutes = bOn && event.m_lTag == CDS1Backplane::kPlayed && drums.KeysMute();
    if (event.index >= kFirstPitchedKey && event.m_lTag != CDS1Backplane::kPreListen && !bMutes) {
        const bool bOneDrum = drums.PlaysOneDrum();
        if (!bOn || !bOneDrum) // also for keys that went down before one drum took them all
            m_pKeyArbiter->Handle(event);
        if (!bOneDrum && (bOn || !bSequencer)) // a step's note ends under the pedal, too
            return;
    }
    if (bOn)
        drums.Start(event, lDrum, 0.0f, 0.0f, float(event.GetData2()) / 127.0f, 0);
    else
        drums.StopNote(event, m_bSustain && !bSequencer, lDown);
}
}
