/*
 * Connects the host's MIDI events, controllers and audio blocks to one CVela1 engine and the
 * effects behind it. The engine's sound passes the optional overdrive and the gliding volume in
 * the first output channel, is copied to the second, and goes through the optional chorus last. A
 * changed controller hands the whole sound to the engine again and then lets the derived shell set
 * its effects. MakeEngine has to run before controller changes and audio blocks, which use the
 * engine without asking for it.
 */
#include "instruments/vela1/VelaShell.h"
#include "dsp/Units.h"
#include <algorithm>

inline namespace vxdsp {

CVelaShell::CVelaShell(TModel const& model, char const* pSideChainMenu, char const* pSideChainItem)
    : CPlugInShell(model.m_pName, nullptr, model.m_pMenuName, 0), m_Model(model)
{
    SetPluginInfo(EPlugInID(model.m_lID), kInstrument | kHasEditor, s_pSynthesizerPath, s_pSynthesizerLegacyPath,
                  pSideChainMenu, pSideChainItem);
}

void CVelaShell::MakeEngine()
{
    // Busses count from 0, so this is the second input bus; without one the engine gets 0 key
    // channels.
    const long lKeys = GetNumInputBusses() > 1 ? GetNumChannelsOnInputBus(1) : 0;
    m_Volume = CGlide(CGlide::Frames(10.0f, GetSampleRate()), 1.0f);
    m_pSynth = std::make_unique<CVela1>(GetSampleRate(), lKeys, this, GetMaxFrames(), m_Model.m_eType);
}

// The softer end is a share of the hard one: 50 with a softness of 20 gives 0.01 * 50 * 80 = 40,
// thus the range 40 to 50. Softness 0 makes both ends equal.
TVela1Settings::TRange Soften(float fHard, float fSoftness) { return { 0.01f * fHard * (100.0f - fSoftness), fHard }; }

long CVelaShell::MidiEvent(CMidiEvent<ZeroExtension>* pEvent)
{
    CheckAndHandleRPN(pEvent, -1);
    return m_pSynth ? m_pSynth->MidiEvent(pEvent, false) : -1;
}

void CVelaShell::SetPBRangeFromRPN(int iRange, bool)
{
    for (auto [iIndex, fValue] : { std::pair(m_Model.m_iBendDown, -1.0f), { m_Model.m_iBendUp, float(iRange) } })
        if (CCTRLController* const p = GetController(iIndex))
            p->SetValue(fValue);
}

void CVelaShell::ControlChange(long) // sets how long the last note rings
{
    constexpr float kToSilence = 4.0f, kChorus = 50.0f; // multiples of the release, and ms of the chorus behind it
    // A release of 500 ms gives 4 * 500 + 50 = 2050 ms, about 98400 frames at 48 kHz.
    SetRegionGate(long(0.001f * (kToSilence * Sound().m_fRelease + kChorus) * GetSampleRate()));
}

void CVelaShell::ControllerChange(CCTRLController*)
{
    m_pSynth->Set(Sound());
    SetEffects();
    if (IsSoftMuted()) // notes that began during the fade have lost their attack
        m_pSynth->RestartNewNotes();
}

void CVelaShell::SetChorus(long lKind)
{
    struct TRow
    {
        float m_fMix, m_fDepth, m_fRate1, m_fRate2, m_fRateMix, m_fPhase;
    };
    static constexpr TRow kRows[] = {
        { 0, 0, 0.5f, 5.2f, 20, 0 },
        { 50, 10, 0.5f, 0.5f, 0, 180 },
        { 50, 15, 0.833f, 0.5f, 0, 90 },
        { 50, 12.5f, 0.5f, 5.6f, 28, 180 },
    };
    // Any kind outside 1 to 3 takes row 0, whose mix and depth are 0.
    const TRow& row = kRows[lKind > 0 && lKind < 4 ? lKind : 0];
    m_pChorus->Coefficients({ .m_fMix = row.m_fMix,
                              .m_fDepth = row.m_fDepth,
                              .m_Rates = { row.m_fRate1, row.m_fRate2, row.m_fRate1, row.m_fRate2 },
                              .m_fLfoMix = row.m_fRateMix,
                              .m_fPhaseSpread = row.m_fPhase });
}

void CVelaShell::SetOverdrive(float fPercent, float fVolume)
{
    m_pOverdrive->SetWet(fPercent != 0.0f);
    m_pOverdrive->Coefficients(0.2f * fPercent, 12000.0f, 0.0f, 0.0f);
    m_Volume.Set(GainFromDb(fVolume));
}

void CVelaShell::OnExecute(TProcessInfo* pInfo)
{
    if (m_pSynth->GetNumVoicesInUse() == 0) { // no glide while nothing sounds
        m_Volume.Jump();
        if (m_pOverdrive)
            m_pOverdrive->Reset();
    }
    m_pSynth->Process(pInfo);
    // The effects work in place: input and output are both the buffers that the synth has just
    // filled.
    TProcessInfo fx(pInfo->m_lPosition, pInfo->m_lFrames, pInfo->m_ppOutputs, pInfo->m_ppOutputs);
    if (m_pOverdrive)
        m_pOverdrive->Process(&fx);
    m_Volume.Next(fx.m_lFrames).Scale(fx.m_ppInputs[0], fx.m_ppOutputs[0], fx.m_lFrames);
    // Up to here only channel 0 has passed the overdrive and the volume; the chorus needs both
    // channels filled.
    if (NumOutputChannels() == 2)
        std::copy_n(pInfo->m_ppOutputs[0], pInfo->m_lFrames, pInfo->m_ppOutputs[1]);
    if (m_pChorus)
        m_pChorus->Process(&fx);
}

void CVelaShell::OnReset()
{
    // The list's type is spelled out because three different pointer types can't be deduced to
    // one.
    for (CBasicFX* p : std::initializer_list<CBasicFX*>{ m_pSynth.get(), m_pOverdrive.get(), m_pChorus.get() })
        if (p)
            p->Reset();
    m_Volume.Jump();
}
}
