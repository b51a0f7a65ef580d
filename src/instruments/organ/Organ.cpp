/*
 * Turns MIDI events into keys that go down and come up on two manuals and a pedal, while a master
 * backplane makes the sound. COrgan::MidiAction looks at an event, leaves what doesn't concern
 * keys to CSynth, and sends the rest through Lead and Route to a COrganManual. The manual's CSynth
 * part picks the voice, and its CManualPlane tells the COrganBackplane which key moved. Keys have
 * to be released before ranges or row offsets change, since a release finds its row by the
 * settings of the moment.
 */
#include "instruments/organ/Organ.h"
#include "instruments/organ/OrganParams.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

using namespace organ;

static constexpr float kControlTime = 0.0004f;
static constexpr long kFrames = 512;

// A manual's keys

namespace {
// Has no outputs and renders nothing. In polyphonic play the voice number is the key, counted from
// the manual's lowest; in mono play there is one voice, and the key comes from its pitch.
class CManualPlane final : public CSynthBackplane
{
public:
    CManualPlane(CProcData& procData, COrganManual& manual)
        : CSynthBackplane(procData, 0, 0), m_Manual(manual), m_Master(manual.m_Organ.Backplane())
    {
        m_b14BitControllers = false;
    }

    void Reset() override
    {
        std::fill_n(m_abDown, kMaxVoices, false);
        ResetVoiceUsed();
        m_lMonoKey = -1;
    }
    void Setup() override {}
    void Process(float**, float**) override {}
    void Start(long lVoice, float fDetune, float fPitch, float fVelocity, long lMode) override
    {
        m_abVoiceInUse[lVoice] = true; // until its key is up: nothing rings here
        long lKey = lVoice;
        if (m_Manual.IsMono()) {
            // Rounds to the nearest key, counted from note 36: a pitch of 47.6 gives long(48.1) -
            // 36 = 12.
            lKey = long(fPitch + 0.5f) - 36;
            // Out of range, or the key that sounds already: the old key stays down, and m_lMonoKey
            // still names it for Stop.
            if (lKey < 0 || lKey > 127 || lKey == m_lMonoKey)
                return;
            if (m_lMonoKey >= 0)
                m_Master.SetKey(m_Manual.m_eManual, int(m_lMonoKey), fVelocity, false);
            // After the release above, so that smart sustain cuts the tail of that key, too.
            if (m_lMonoKey >= 0 && lMode == kStartLegato)
                m_Master.EndTails(m_Manual.m_eManual);
            m_lMonoKey = lKey;
        } else if (std::exchange(m_abDown[lVoice], true)) {
            return;
        }
        m_Master.SetKeyDetune(m_Manual.m_eManual, int(lKey), fDetune);
        m_Master.SetKey(m_Manual.m_eManual, int(lKey), fVelocity, true);
    }
    void Stop(long lVoice, float fRelease) override
    {
        // In mono play the exchange leaves -1, so a second Stop sends nothing. Otherwise a Stop
        // sends its key up whether it was down or not.
        const long lKey = m_Manual.IsMono() ? std::exchange(m_lMonoKey, -1) : lVoice;
        m_abDown[lVoice] = m_abVoiceInUse[lVoice] = false;
        if (lKey >= 0)
            m_Master.SetKey(m_Manual.m_eManual, int(lKey), 0.5f + 0.5f * fRelease, false);
    }
    long Shutdown(long lVoice, long) override
    {
        Stop(lVoice, 0.0f);
        return 0;
    }
    void FirstVoiceOn(float fVelocity, long) override { m_Master.KeyPressed(m_Manual.m_eManual, fVelocity, true); }
    void AnyVoiceOn(float fVelocity, long) override { m_Master.KeyPressed(m_Manual.m_eManual, fVelocity, false); }
    void AnyVoiceOff(float fRelease) override { m_Master.KeyReleased(m_Manual.m_eManual, 0.5f + 0.5f * fRelease); }
    void SetPressure(float f) override { m_Master.SetPressure(f); }
    void SetExpression(float f) override { m_Master.SetExpression(f); }
    void SetNRPN(long lNumber, long lValue) override { m_Master.SetNRPN(lNumber, lValue); }
    void OnSetControlChange(long lController, float fValue) override
    {
        m_Master.SetControlOfManual(m_Manual.m_eManual, lController, fValue);
    }

private:
    COrganManual& m_Manual;
    COrganBackplane& m_Master;
    bool m_abDown[kMaxVoices] = {};
    long m_lMonoKey = -1;
};
}

COrganManual::COrganManual(COrgan& organ, EManual eManual, float fFs, long lMaxFrames, CBasicFXHost* pHost)
    : CSynth(fFs, 0, 0, pHost, lMaxFrames, kControlTime), m_Organ(organ), m_eManual(eManual)
{
    m_eKybdMode = kKeyVoices;
    m_lReleaseVelocityMode = 1;
    m_fDetuneKeyScaling = 0.0f;
    SetRange(36, eManual == organ::kPedal ? kPedalKeys : 73);
    // The plane asks the organ for its backplane as it is built, so the organ must have one by
    // now.
    SetBackplane(new CManualPlane(m_ProcData, *this));
    ResetMIDIHandlingVoiceAllocationAndBackplane();
}

void COrganManual::SetRange(long lLowestKey, long lKeys)
{
    m_lLowestKey = lLowestKey;
    m_lNumVoices = lKeys;
    m_lPolyphony = lKeys;
}

void COrganManual::ReleaseAll()
{
    // Goes straight to the backplane, so a sustain pedal can't hold a key back. It walks the
    // present count of voices, so it has to run before that count changes.
    for (long v = 0; v < m_lNumVoices; ++v)
        m_pBackplane->Stop(v, 0.0f);
    m_bSustain = false; // its pedal may belong to other keys now
    ResetVoices();
}

void COrganManual::SetMono(bool bMono)
{
    if (bMono == m_bMono)
        return;
    // While m_bMono and the voice count are still the old ones: Stop asks IsMono to find its key.
    ReleaseAll();
    m_bMono = bMono;
    m_eKybdMode = bMono ? kLegato : kKeyVoices;
    m_lNumVoices = m_lPolyphony = bMono ? 1 : kPedalKeys;
}

void COrganManual::ShutdownAllVoices()
{
    CSynth::ShutdownAllVoices();
    m_Organ.Backplane().CutTails(m_eManual); // of earlier keys, too
}

void COrganManual::OutOfRangeNoteOn(unsigned char uKey, unsigned char)
{
    m_Organ.PressPresetKey(m_eManual, uKey, true);
}
void COrganManual::OutOfRangeNoteOff(unsigned char uKey, unsigned char)
{
    m_Organ.PressPresetKey(m_eManual, uKey, false);
}

// The organ

COrgan::COrgan(float fFs, long lOutputs, CBasicFXHost* pHost, bool bSimple)
    : CSynth(fFs, 0, lOutputs, pHost, kFrames, kControlTime)
{
    m_lNumVoices = 0; // the manuals have the keys
    // NoteKey takes this capacity as its limit, so the list doesn't allocate while MIDI is
    // handled.
    m_vNewKeys.reserve(128);
    SetBackplane(new COrganBackplane(m_ProcData, *this, lOutputs, bSimple));
    for (long m = 0; m < kManuals; ++m)
        m_apManuals[m] = std::make_unique<COrganManual>(*this, EManual(m), fFs, kFrames, pHost);
    Reset();
}

// Any thread may ask for a reset
void COrgan::Reset()
{
    Backplane().m_Effects.m_Rotary.WaitOffline(); // the next block may be live
    CSynth::Reset();
}

void COrgan::ResetFX()
{
    for (auto& pManual : m_apManuals)
        pManual->ResetMIDIHandlingVoiceAllocationAndBackplane();
    TakeTuning(-1);
    ForgetKeys();
}

void COrgan::TakeTuning(long lTime)
{
    // Without a host the cents stay 0, which gives the wheels a ratio of 1.
    float aCents[128] = {};
    for (long i = 0; m_pHost && i < 128; ++i)
        aCents[i] = m_pHost->GetNoteTuning(i, lTime);
    Backplane().SetWheelTuning(aCents);
}

long COrgan::GetNumActiveVoices()
{
    long l = 0;
    for (auto& pManual : m_apManuals)
        l += pManual ? pManual->GetNumActiveVoices() : 0;
    return l;
}

void COrgan::SetSustainAsController(bool b)
{
    m_bSustainAsController = b;
    for (auto& pManual : m_apManuals) {
        if (!pManual)
            continue;
        if (b && !pManual->m_bSustainAsController) // a pedal that is down now would hold its keys for good
            pManual->Play(TEvent(0, 0xB0, kSustainPedal, 0));
        // After the pedal has gone up above, since from here on it counts as a plain controller.
        pManual->m_bSustainAsController = b;
    }
}

void COrgan::EnableMidiVolume(bool b)
{
    if (std::exchange(m_bMidiVolume, b) == b)
        return;
    EnableMidiVol(b);
    // The synth whose controller came last is told once more at the end, so its volume is the one
    // that stays.
    for (auto& pManual : m_apManuals)
        if (pManual)
            pManual->EnableMidiVol(b);
    m_pHeardVolume->EnableMidiVol(b); // all set the same gain
}

// Cases that end in a break change where keys go, and share the ReleaseKeys at the bottom. It may
// come after the change because it works on the manuals directly and not through the routing. The
// other cases return, and release keys themselves where they must.
void COrgan::Coefficients(long lParam, float fValue)
{
    const long l = long(fValue);
    switch (lParam) {
    case kUpperChannel: m_alChannels[kUpper] = l - 1; break;
    case kLowerChannel: m_alChannels[kLower] = l - 1; break;
    case kPedalChannel: m_alChannels[organ::kPedal] = l - 1; break;
    case kKeyboardMode: m_lKeyboardMode = l; break;
    case kLearnPedalSplit:
    case kLearnUpperSplit:
        // In multi mode the switch is set back to 0 while the request stays armed, which is why a
        // 0 in that mode doesn't clear m_lLearn.
        if (l != 0)
            m_lLearn = lParam;
        else if (m_lLearn == lParam && m_lKeyboardMode != kMulti)
            m_lLearn = 0;
        // The switch goes back at once; the first note in split mode sets the split point
        if (m_lKeyboardMode == kMulti)
            SetHostParam(lParam, 0.0f);
        return;
    case kPedalSplit: m_lPedalSplit = l; break;
    case kUpperSplit: m_lUpperSplit = l; break;
    case kTransposeUpper:
    case kTransposeLower:
    // Octaves to semitones: -1 becomes -12. The parameters must follow the order of EManual.
    case kTransposePedal: m_alTranspose[lParam - kTransposeUpper] = 12 * l; break;
    case kMidiToPresetKeys: m_bPresetKeys = l == 0; break;
    case kExtendedBass:
        // Comes first, as the release needs the old range and row offset to find the rows that are
        // down.
        ReleaseKeys();
        // Both ranges end at note 108: 36 + 73 - 1 and 24 + 85 - 1.
        for (const EManual m : { kUpper, kLower })
            m_apManuals[m]->SetRange(l ? 24 : 36, l ? 85 : 73);
        // Note 36 stays on row 12 either way: key 0 plus 12, or key 12 plus 0.
        Backplane().SetRowOffset(l ? 0 : 12);
        return;
    case kUltraBass:
        ReleaseKeys();
        Backplane().Coefficients(lParam, fValue);
        return;
    case kPedalSustain:
        Backplane().Coefficients(lParam, fValue);
        m_apManuals[organ::kPedal]->SetMono(fValue > 100.0f); // long tones would pile up
        ShowActivity(organ::kPedal);
        return;
    case kPitchbendUp:
        m_fBendUp = fValue;
        Backplane().SetBendRange(m_fBendUp, m_fBendDown);
        return;
    case kPitchbendDown:
        // 13 makes the bender a brake. With a range of 1 it goes down to -1, where MotorTarget is
        // 0.
        m_fBendDown = l == 13 ? 1.0f : fValue;
        Backplane().Coefficients(lParam, fValue);
        Backplane().SetBendRange(m_fBendUp, m_fBendDown);
        return;
    default: Backplane().Coefficients(lParam, fValue); return;
    }
    ReleaseKeys(); // else the ends of held keys would go to other manuals or keys
}

void COrgan::ReleaseKeys()
{
    for (auto& pManual : m_apManuals)
        pManual->ReleaseAll();
    ForgetKeys();
    m_bKeysReleased = true;
}

void COrgan::ForgetKeys()
{
    for (const EManual m : { kUpper, kLower })
        ReleasePresetKeys(m);
    for (const long l : { kUpperActivity, kLowerActivity, kPedalActivity, kWrongChannelActivity })
        SetHostParam(l, 0.0f);
}

void COrgan::ProcessAux(long, long lPosition)
{
    if (lPosition != m_lWholePosition)
        return;
    m_vNewKeys.clear();
    m_bKeysReleased = false;
    Backplane().BeginHostBlock();
}

void COrgan::RestartNewKeys()
{
    // Keys that are down have to come up before they start again, unless a parameter change has
    // released them already.
    if (!std::exchange(m_bKeysReleased, false)) {
        bool abPedals[kManuals]; // sustain pedals, which would hold the keys
        for (long m = 0; m < kManuals; ++m)
            abPedals[m] = m_apManuals[m]->ExchangeSustain(false);
        // Lead and not MidiAction, whose NoteKey would erase entries from the list during this
        // loop.
        for (const TEvent& event : m_vNewKeys)
            Lead(TEvent(0, uint8_t(0x80 | event.Channel()), event.GetData1(), 64));
        for (long m = 0; m < kManuals; ++m)
            m_apManuals[m]->ExchangeSustain(abPedals[m]);
    }
    for (const TEvent& event : m_vNewKeys)
        StartAgain(event);
}

// MIDI

void COrgan::NoteKey(const TEvent& event)
{
    if (EndsKeys(event))
        m_vNewKeys.clear();
    if (event.Kind() == 0xB0)
        return;
    // Takes out a key that comes up, and the earlier entry of one that goes down again, so a key
    // is listed once per channel.
    std::erase_if(m_vNewKeys,
                  [&](const TEvent& e) { return e.Channel() == event.Channel() && e.GetData1() == event.GetData1(); });
    // A note on with velocity 0 is a note off. When the list is full, further keys are left out of
    // it.
    if (event.Kind() == 0x90 && event.GetData2() > 0 && m_vNewKeys.size() < m_vNewKeys.capacity())
        m_vNewKeys.push_back(event);
}

void COrgan::SetHostParam(long lParam, float fValue)
{
    if (CCTRLController* const p = m_pHost ? m_pHost->GetController(int(lParam)) : nullptr;
        p && p->GetValue() != fValue)
        p->SetValue(fValue);
}

static constexpr long kCancels[] = { kUpperCancel, kLowerCancel };

void COrgan::ReleasePresetKeys(EManual eManual)
{
    m_auPresetKeys[eManual] = 0;
    if (m_abCancel[eManual].Exchange(false))
        SetHostParam(kCancels[eManual], 0.0f);
}

void COrgan::PressPresetKey(EManual eManual, long lKey, bool bDown)
{
    static constexpr long kPresets[] = { kUpperPreset, kLowerPreset };
    // Both manuals use the twelve keys below the upper one's range: if that starts at 36, key 24
    // gives 0, the cancel key, and key 35 gives 11.
    const long lPreset = lKey - (m_apManuals[kUpper]->m_lLowestKey - 12);
    if (eManual == organ::kPedal || !m_bPresetKeys || lPreset < 0 || lPreset > 11)
        return;
    if (lPreset == 0) {
        m_abCancel[eManual] = bDown;
        return SetHostParam(kCancels[eManual], bDown);
    }
    const uint32_t uBit = 1u << (lPreset - 1), uKeys = m_auPresetKeys[eManual];
    m_auPresetKeys[eManual] = bDown ? uKeys | uBit : uKeys & ~uBit;
    // A preset outlasts its key, unless the cancel key is held: then the release of the last
    // preset key selects preset 0.
    if (bDown)
        SetHostParam(kPresets[eManual], float(lPreset));
    else if (m_abCancel[eManual] && m_auPresetKeys[eManual] == 0)
        SetHostParam(kPresets[eManual], 0.0f);
}

void COrgan::ShowActivity(EManual eManual)
{
    const bool bPlays = IsPlaying(eManual);
    SetHostParam(kUpperActivity + long(eManual), bPlays);
    if (bPlays)
        SetHostParam(kWrongChannelActivity, 0.0f);
}

void COrgan::Route(EManual eManual, TEvent event)
{
    if (event.Kind() == 0x80 || event.Kind() == 0x90) {
        // The event is a copy, so manuals that share a channel each transpose the key that was
        // played.
        const long lKey = long(event.GetData1()) + m_alTranspose[eManual];
        if (lKey < 0 || lKey > 127)
            return;
        event.SetData1(int(lKey));
    } else if (EndsKeys(event) && eManual != organ::kPedal) {
        ReleasePresetKeys(eManual);
    }
    if (event.Kind() == 0xB0 && event.GetData1() == kMidiVolume)
        m_pHeardVolume = m_apManuals[eManual].get();
    m_apManuals[eManual]->Play(event);
}

void COrgan::RouteMulti(const TEvent& event)
{
    bool bFound = false;
    for (const EManual m : { kUpper, kLower, organ::kPedal })
        if (event.Channel() == m_alChannels[m]) {
            Route(m, event);
            ShowActivity(m);
            bFound = true;
        }
    if (!bFound)
        SetHostParam(kWrongChannelActivity, 1.0f);
}

bool COrgan::LearnSplit(long lKey)
{
    if (m_lLearn == 0)
        return false;
    // Taken and cleared at once, so that one key sets one split. The key becomes the lowest of the
    // manual above the split, as RouteSplit compares with >=.
    const long lSwitch = std::exchange(m_lLearn, 0);
    SetHostParam(lSwitch == kLearnUpperSplit ? kUpperSplit : kPedalSplit, float(lKey));
    SetHostParam(lSwitch, 0.0f);
    return true;
}

void COrgan::RouteSplit(const TEvent& event)
{
    if (event.Kind() == 0xB0) {
        for (const EManual m : { kUpper, kLower, organ::kPedal })
            Route(m, event);
        return;
    }
    const long lKey = event.GetData1();
    // With splits at 36 and 60, key 60 goes to the upper manual, 59 to the lower and 35 to the
    // pedal. If the splits cross, the upper one wins.
    const EManual m = lKey >= m_lUpperSplit ? kUpper : lKey >= m_lPedalSplit ? kLower : organ::kPedal;
    Route(m, event);
    ShowActivity(m);
}

// Controllers that let go of keys, or hold them
bool COrgan::IsForKeys(const TEvent& event) const
{
    // For controller events only: a note with the number 64 would match as well.
    return EndsKeys(event) || (event.GetData1() == kSustainPedal && !m_bSustainAsController);
}

void COrgan::MidiAction()
{
    TEvent event;
    // This leaves the event in the queue, as CSynth::MidiAction has to find it there.
    if (m_MidiQueue.Out(event, false) != CMidiEventQueue::kDone)
        return;
    const uint8_t uKind = event.Kind();
    if (uKind != 0x80 && uKind != 0x90 && uKind != 0xB0)
        return CSynth::MidiAction(); // also removes the event
    // In split mode the organ handles such a controller once, instead of three manuals doing so.
    if (m_lKeyboardMode == kSplit && uKind == 0xB0 && !IsForKeys(event)) {
        if (event.GetData1() == kMidiVolume)
            m_pHeardVolume = this;
        return CSynth::MidiAction();
    }
    m_MidiQueue.ClearEvent();
    const bool bKeyDown = uKind == 0x90 && event.GetData2() > 0;
    // LearnSplit stands before bKeyDown because a key that comes up can set the split, too.
    if (m_lKeyboardMode == kSplit && uKind != 0xB0 && LearnSplit(event.GetData1()) && bKeyDown)
        return;   // a key that comes up ends its note all the same
    if (bKeyDown) // the manuals don't know what controllers have moved here
        HandOverParameters();
    NoteKey(event);
    Lead(event);
}

void COrgan::Lead(const TEvent& event)
{
    if (m_lKeyboardMode == kMulti) {
        RouteMulti(event);
    } else if (m_lKeyboardMode == kSplit) {
        RouteSplit(event);
    } else {
        Route(kUpper, event);
        ShowActivity(kUpper);
    }
}
}
