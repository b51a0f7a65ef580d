#include "instruments/drumlin/DS1.h"
#include <algorithm>
#include <cmath>

namespace {
// Its voices are the key slots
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
        m_Drums.Start(m_Event, CDS1Backplane::kFirstKeySlot + v, fTuning, fPitch, fVelocity, lMode);
    }
    void Stop(long v, float fRelease) override { m_Drums.Stop(CDS1Backplane::kFirstKeySlot + v, fRelease); }
    long Shutdown(long v, long) override
    {
        m_Drums.PrepareShutdown(CDS1Backplane::kFirstKeySlot + v);
        return 0;
    }
    void Process(float**, float**) override {}

    static constexpr long kVoices = CDS1Backplane::kFirstSpareSlot - CDS1Backplane::kFirstKeySlot;
    CSynth::TEvent m_Event; // that is being handled

private:
    CDS1Backplane& m_Drums;
    CBasicFXHost* m_pHost;
};
} // namespace

// Without a host, since its resets would set the instrument's volume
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
    m_lClickOn = m_lClickOff = kNoClick;
}

void CDS1::SetMiniSynthKybdMode(bool bPolyphonic)
{
    m_pKeyArbiter->SetKeyboardMode(bPolyphonic ? kPoly : kMono);
    m_pKeyArbiter->Reset();
}

void CDS1::PrepareDS1VoiceMousePlay(bool bDown, long lDrum, bool bPreListen)
{
    (bDown ? m_lClickOn : m_lClickOff) = lDrum + (bPreListen ? kPreListenClick : 0);
}

// Before the block

void CDS1::ProcessAux(long lFrames, long lPosition)
{
    m_lBlockStart = lPosition;
    Backplane().BeginBlock(lFrames);
    m_pKeyArbiter->MidiAction(); // what is left is a reset
    PlayClick(m_lClickOn, true, lPosition);
    PlayClick(m_lClickOff, false, lPosition);
    if (Seq().IsOn())
        RunSequencer(lFrames, lPosition);
    TDS1News& news = Backplane().m_News;
    news.m_lState = Seq().GetState();
    if (!Seq().IsPlaying())
        news.m_lStep = -1;
}

void CDS1::PlayClick(TShared<long>& click, bool bOn, long lTime)
{
    if (click == kNoClick)
        return;
    const long l = click.Exchange(kNoClick);
    TEvent event(lTime, bOn ? 0x90 : 0x80, int(kFirstKey + l % kPreListenClick), 64);
    event.m_lTag = l >= kPreListenClick ? CDS1Backplane::kPreListen : CDS1Backplane::kClick;
    m_MidiQueue.In(event, false);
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

// The note carries its accent and its step, since others may come before it when it swings
void CDS1::Queue(tDS1SeqEvent const& from)
{
    TEvent event(from.m_lStart, 0x90, from.m_iKey, from.m_iVelocity);
    event.m_lTag = CDS1Backplane::kFromSequencer;
    event.m_uExtra = ++m_uSeqNotes;
    event.m_fFaderValue = from.m_fAccent;
    event.m_uFaderTarget = uint16_t(from.m_lStep);
    m_MidiQueue.In(event, false);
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
    case 0xA0: // an accent, which may come before the first note of its key
        m_MidiQueue.ClearEvent();
        return Backplane().SetPolyPressure(iData1, float(event.GetData2()) / 127.0f);
    default: break;
    }
    CSynth::MidiAction();
    if (uKind != 0xB0 || (iData1 != 64 && iData1 != 120 && iData1 != 123))
        return;
    m_pKeyArbiter->Handle(event);
    if (iData1 == 123)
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
        return; // it swung into a stop or a jump
    const long lDrum = std::min<long>(event.index - kFirstKey, CDS1Backplane::kKeyDrum);
    if (event.m_lTag == CDS1Backplane::kPreListen && !bOn)
        return drums.StopPreListen();
    if (event.index >= kFirstPitchedKey && event.m_lTag != CDS1Backplane::kPreListen) {
        const bool bOneDrum = drums.PlaysOneDrum();
        if (!bOn || !bOneDrum) // also of keys that went down before one drum took them all
            m_pKeyArbiter->Handle(event);
        if (!bOneDrum && (bOn || !bSequencer)) // a step's note ends under the pedal, too
            return;
    }
    if (bOn)
        drums.Start(event, lDrum, 0.0f, 0.0f, float(event.GetData2()) / 127.0f, 0);
    else
        drums.StopNote(event, m_bSustain && !bSequencer);
}
