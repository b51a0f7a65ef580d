/*
 * Brings parameters and MIDI to the organ engine for both plug-ins. EngineChange passes a
 * parameter on at once or marks the effect that it belongs to, and ControllerChange then pushes
 * the drawbars and the marked effects together. That way an effect that depends on several
 * parameters is set once, from values that fit each other. MakeOrgan must come before all of this,
 * as the other methods work on the organ and presets that it makes.
 */
#include "instruments/organ/OrganShell.h"
#include "platform/Clocks.h"

inline namespace vxdsp {

using namespace organ;

// Above 32 kHz the organ can run at half the rate: 48000 Hz makes an engine of 24000 Hz inside the
// wrapper, while 32000 Hz stays as it is. Without a wrapper, m_pHalfRate stays null and Engine()
// is the organ itself. The wrapper and the presets refer to the organ, so it is made first.
void COrganShellBase::MakeOrgan(bool bHalfRate, bool bSimple)
{
    const bool bHalf = bHalfRate && GetSampleRate() > 32000.0f;
    m_pOrgan =
        std::make_unique<COrgan>(bHalf ? 0.5f * GetSampleRate() : GetSampleRate(), NumOutputChannels(), this, bSimple);
    m_pPresets = std::make_unique<COrganPresets>(*this, *m_pOrgan, GetPlugInSubID() != 0);
    if (bHalf)
        m_pHalfRate = std::make_unique<CHalfRateWrapperFX>(GetSampleRate(), m_pOrgan.get(), nullptr, 0.0f, 512);
}

void COrganShellBase::OnTickleMemory()
{
    m_bTickled = true;
    m_pOrgan->TickleMemory();
}

void COrganShellBase::OnIdle()
{
    const double dNow = MonotonicSeconds();
    // Once the host has called OnTickleMemory, this stops for good. Until then, the leakage's
    // memory is touched about once a second.
    if (!m_bTickled && dNow > m_dLastTickle + 1.0) {
        COrganLeakage::TickleMemory();
        m_dLastTickle = dNow;
    }
}

long COrganShellBase::MidiEvent(CMidiEvent<ZeroExtension>* pEvent)
{
    if (!m_pOrgan)
        return -1;
    if (!m_pHalfRate)
        return m_pOrgan->MidiEvent(pEvent, false);
    // The engine counts samples at half the rate, so sample 101 becomes 50. A copy is changed
    // because the event belongs to the caller.
    CMidiEvent<ZeroExtension> event = *pEvent;
    event.m_lTime >>= 1;
    return m_pOrgan->MidiEvent(&event, false);
}

void COrganShellBase::ControlChange(long lIndex)
{
    // One control with a sign stands for two parameters: -25 gives a level of 0.5 and harmonic 0,
    // +25 the same level and harmonic 1. While a setting is loaded this is skipped, since the
    // setting brings both parameters itself.
    if (lIndex == kPercussionLevel && !SettingOperation()) { // which harmonic, and how much of it
        const float f = CtrlValue(lIndex);
        SetParam(kPercLevel, 0.02f * std::abs(f));
        SetParam(kPercHarmonic, f >= 0.0f);
    }
    m_pPresets->ControlChange(lIndex);
}

// Engine

void COrganShellBase::EngineChange(long lIndex, float fValue)
{
    switch (lIndex) {
    case kEQLow:
    case kEQMid:
    case kEQHigh:
    case kEQLevel:
    case kEqualizerOn: m_uStale |= kStaleEQ; return;
    case kWahMode:
    case kWahOn: m_uStale |= kStaleWah; return;
    case kDistDrive:
    case kDistortionOn: m_uStale |= kStaleDrive; return;
    case kReverb:
    case kReverbMode:
    case kReverbOn: m_uStale |= kStaleReverb; return;
    // The master switch is a factor in these four effects but not in the rotary cabinet, so the
    // horn isn't marked.
    case kMasterFX: m_uStale |= kStaleEQ | kStaleWah | kStaleDrive | kStaleReverb; return;
    case kCabinet:
    case kHornDeflector:
    // Unlike the effects above, these also go to the organ, hence the break instead of a return.
    case kMicPosition: m_uStale |= kStaleHorn; break;
    default: break;
    }
    m_pOrgan->Coefficients(lIndex, fValue);
}

void COrganShellBase::ControllerChange(CCTRLController*)
{
    if (m_bLoaded) { // MIDI may have chosen another speed than the one that is shown
        m_pOrgan->Coefficients(kRotorSpeed, CtrlValue(kRotorSpeed));
        m_bLoaded = false;
    }
    PushDrawbars();
    PushEffects();
    if (IsSoftMuted())
        m_pOrgan->RestartNewKeys();
}

void COrganShellBase::PushDrawbars()
{
    static constexpr float kLevels[] = { 0.00562f, 0.0251f, 0.05f, 0.1f, 0.178f, 0.316f, 0.5f, 0.707f, 1.0f };
    // A leak of 0 still leaves about 5.6e-7 rather than silence, and a leak of 1 about 0.0056.
    const float fIn = (CtrlValue(kDrawbarLeak) + 0.0001f) * kLevels[0]; // the level of a drawbar that is pushed in
    const auto level = [=](long lPosition) { return lPosition > 0 ? kLevels[std::min(lPosition, 8L)] : fIn; };
    COrganBackplane& engine = m_pOrgan->Backplane();

    for (const EManual m : { organ::kUpper, organ::kLower }) {
        const long lPreset = m_pPresets->Chosen(m);
        float aLevels[kDrawbars];
        // Preset 0 means that no preset is chosen; its drawbars are all but silent, without regard
        // to the leak.
        for (long d = 0; d < kDrawbars; ++d)
            aLevels[d] = lPreset > 0 ? level(m_pPresets->Position(m, lPreset, d)) : 1e-7f;
        engine.SetDrawbars(m, aLevels);
    }
    const float aPedal[] = { level(long(CtrlValue(kPedal16))), level(long(CtrlValue(kPedal8))) };
    engine.SetDrawbars(organ::kPedal, aPedal);

    // A new preset strikes the percussion, but "Morph" doesn't. If only B has percussion, B strikes it only while the
    // morph goes in steps.
    const long lUpper = m_pPresets->Chosen(organ::kUpper);
    // Compares with the presets played so far, so it must come before the loop below, which
    // updates them. They start at -1, so the first call counts as a new preset.
    const bool bOnlyB = CtrlValue(kPercussionMode) != 0.0f, bNewPreset = m_alPlayed[organ::kUpper] != lUpper;
    engine.SetPercussion(CtrlValue(kPercussionOn) != 0.0f && (bOnlyB ? lUpper == COrganPresets::kB : lUpper > 0),
                         !bNewPreset ? COrganBackplane::kIfNew
                         : (bOnlyB ? CtrlValue(kMorphMode) != 0.0f : lUpper != COrganPresets::kMorphed)
                             ? COrganBackplane::kStrike
                             : COrganBackplane::kSilently);
    for (const EManual m : { organ::kUpper, organ::kLower })
        if (const long lPreset = m_pPresets->Chosen(m); std::exchange(m_alPlayed[m], lPreset) != lPreset)
            if (lPreset == 0 || !m_pPresets->IsSimple())
                engine.PresetChanged(m, lPreset > 0);
}

void COrganShellBase::PushEffects()
{
    COrganEffects& effects = m_pOrgan->Backplane().m_Effects;
    // Takes the marks and clears them in one go; effects without a mark keep their state.
    const unsigned uStale = std::exchange(m_uStale, 0u);
    const float fMaster = CtrlValue(kMasterFX);
    if (uStale & kStaleReverb) {
        const float f = CtrlValue(kReverb);
        // The square makes low settings finer: 10 gives 0.25 and 20 gives 1.
        effects.SetReverb(fMaster * CtrlValue(kReverbOn) != 0.0f, long(CtrlValue(kReverbMode)), 0.0025f * f * f);
    }
    if (uStale & kStaleEQ) {
        // When switched off, the equalizer isn't bypassed but gets 0 for its level and its three
        // bands, which must follow each other from kEQLow on.
        const float f = fMaster * CtrlValue(kEqualizerOn);
        effects.SetEQLevel(f * CtrlValue(kEQLevel));
        for (int i = 0; i < 3; ++i)
            effects.SetEQ(i, f * CtrlValue(kEQLow + i));
    }
    if (uStale & kStaleDrive)
        effects.SetDrive(fMaster * CtrlValue(kDistortionOn) * CtrlValue(kDistDrive));
    if (uStale & kStaleWah)
        effects.m_Wah.SetWahType(fMaster * CtrlValue(kWahOn) == 1.0f ? CWah::eWahType(int(CtrlValue(kWahMode)))
                                                                     : CWah::eWahType(-1));
    if (uStale & kStaleHorn) {
        // Position 0 gives horn mode 0 whatever the deflector says; otherwise the deflector
        // chooses between modes 1 and up.
        const int iRear = int(CtrlValue(kMicPosition));
        effects.m_Rotary.SetDynIRDrumMode(iRear);
        effects.m_Rotary.SetDynIRHornMode(iRear ? int(CtrlValue(kHornDeflector)) + 1 : 0);
    }
}
}
