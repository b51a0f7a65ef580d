/*
 * Turns one voice's parameters into pitch, envelopes and filter settings for each control block,
 * then runs filter and mixer for a group of voices at once. Start, Stop and the pitch setters
 * leave flags and targets, which the next Control takes up. Control writes its results into the
 * voice's lane of the shared buffers, where Render finds them, so it has to run for each voice of
 * a group before Render does.
 */
#include "instruments/zadivavavoveza/AttributeVoice.h"
#include <algorithm>

inline namespace vxdsp {

using L = CAttributeLanes;

namespace {
// Places of parameters behind an envelope's first one. An LFO has rate, curve and asymmetry.
enum EStage : int { kAttack, kDecay, kSustain = 4, kRelease };
} // namespace

// The vector must already reach iFirst + 5. With iFirst 27 this fills 27, 28, 31 and 32 and leaves
// 29 and 30 as they were, since sustain stands at 4.
void NameEnvelope(std::vector<TVoiceParameter>& v, int iFirst, int iEnvelope)
{
    const std::string sNumber = std::to_string(iEnvelope);
    const bool bAmplitude = iEnvelope == 1;
    for (const auto& [eStage, pName] :
         { std::pair(kAttack, "Attack"), { kDecay, "Decay" }, { kSustain, "Sustain" }, { kRelease, "Release" } })
        v[iFirst + eStage] = { "eParaEnv" + sNumber + pName,
                                       "Env " + sNumber + (bAmplitude ? " (Ampl) " : " ") + pName,
                                       "Envelope " + sNumber + (bAmplitude ? " (Amplitude)" : ""), eStage != kSustain };
}

void NameLfo(std::vector<TVoiceParameter>& v, int iFirst, int iLfo)
{
    const std::string sNumber = std::to_string(iLfo), sGroup = "Lfo " + sNumber;
    for (char const* pName : { "Rate", "Curve", "Asymmetry" })
        v[iFirst++] = { "eParaLfo" + sNumber + pName, sGroup + " " + pName, sGroup };
}

CZadivavavOvezaVoiceBase::CZadivavavOvezaVoiceBase(CProcData& procData, CAttributeLanes& lanes,
                                                   float const* pParameters)
    : m_ProcData(procData), m_Lanes(lanes), m_pParameters(pParameters), m_Note(procData, 0), m_Detune(procData, 0),
      m_Bend(procData, 0), m_aEnvelopes{ CADSRrc(procData), CADSRrc(procData), CADSRrc(procData) },
      m_Filter(procData, 1), m_Out(procData, 1, 2, nullptr)
{
    m_Note.SetOutput(0, &m_fNote);
    m_Detune.SetTime(10.0f);
    m_Bend.SetTime(50.0f);
    for (CSource* p : { &m_Detune, &m_Bend }) { // each adds to m_fNote
        p->SetInput(0, &m_fNote);
        p->SetOutput(0, &m_fNote);
    }
    for (long i = 0; i < kEnvelopes; ++i)
        m_aEnvelopes[i].SetOutput(0, m_afEnvelope + i);
    m_Filter.SetMode(CStateVarTV::kLowPass);
    m_Filter.SetCutoff(0.0f);
    m_Filter.SetQ(0.0f);
    m_Filter.SetModulation(0, lanes.Control(L::kCutoff));
    m_Filter.SetModulation(1, lanes.Control(L::kResonance));
    m_Filter.SetInput(0, lanes.Sound(L::kVoice));
    m_Filter.SetOutput(0, lanes.Sound(L::kVoice));
    m_Out.SetInput(0, lanes.Sound(L::kVoice));
    m_Out.SetOutput(0, lanes.Sound(L::kLeft));
    m_Out.SetOutput(1, lanes.Sound(L::kRight));
    m_Out.SetImposeLevel(1.0f);
    m_Out.SetModulation(0, 0, lanes.Control(L::kLevel));
    m_Out.SetLevelModOffset(0, 0.0f);
}

// The LFO gets addresses, not values, so the parameter array must stay where it is. The rate goes
// through pRate, because the raw parameter has to be mapped first. Slots 2 and 1 take curve and
// asymmetry, in that crossed order.
void CZadivavavOvezaVoiceBase::SetUpLfo(CPolyLfo& lfo, float* pOut, int iFirst, float* pRate)
{
    lfo.SetPhaseMode(0);
    lfo.SetWave(CPolyLfo::kSine);
    lfo.SetRate(5.0f);
    lfo.SetOutput(0, pOut);
    lfo.SetModulation(0, pRate);
    lfo.SetModulation(2, const_cast<float*>(m_pParameters + iFirst + 1));
    lfo.SetModulation(1, const_cast<float*>(m_pParameters + iFirst + 2));
}

void CZadivavavOvezaVoiceBase::Start(float fPitch, float fVelocity, long lMode)
{
    m_fVelocity = fVelocity;
    Set(m_Note, fPitch, lMode == kStartRestart);
    if (lMode == kStartLegato)
        return;
    // GetSignal counts a pending start as signal, so it must be asked before m_bStart is set.
    m_bFromSilence = lMode != kStartRestart || !GetSignal(); // else it goes on: a jump would click
    m_bStart = true;
    // A Stop left over from the previous note would release the new one in the same block.
    m_bStop = false;
}

void CZadivavavOvezaVoiceBase::Shutdown(long lBlocks)
{
    // A start still pending would bring the voice back in the next Control.
    m_bStart = false;
    m_aEnvelopes[0].Shutdown(lBlocks);
}

void CZadivavavOvezaVoiceBase::Reset()
{
    for (CSource* p : { &m_Note, &m_Detune, &m_Bend })
        p->Reset();
    for (CADSRrc& envelope : m_aEnvelopes)
        envelope.Reset();
    m_Filter.Reset();
    m_Out.Reset();
    m_bStart = m_bStop = false;
    m_bPitchMoves = true;
    ResetOscillators();
}

void CZadivavavOvezaVoiceBase::RunEnvelopes()
{
    for (long i = 0; i < m_lEnvelopes; ++i) {
        CADSRrc& envelope = m_aEnvelopes[i];
        const int iFirst = m_aiEnvelopes[i];
        // Sustain can change during a note, while the times are read just at its start or stop. A
        // value of 0.5 becomes a level of 0.25.
        if (const float f = std::min(Value(iFirst + kSustain), 1.0f); f != m_afSustain[i]) {
            m_afSustain[i] = f;
            envelope.SetSustain(f * f);
        }
        if (m_bStart) {
            // A value of 0.5 gives 5000 * (0.005 + 0.061875), about 334 ms; 1 gives 5000 ms.
            envelope.SetAttack(Time(Value(iFirst + kAttack), 5000.0f));
            envelope.SetDecay(Time(Value(iFirst + kDecay), 5000.0f));
            envelope.SetStart(0.0f, m_bFromSilence);
            envelope.Start();
        }
        if (m_bStop) {
            envelope.SetRelease(Time(Value(iFirst + kRelease), 5000.0f));
            envelope.Stop();
        }
        envelope.Process();
    }
}

void CZadivavavOvezaVoiceBase::FindPitch()
{
    if (const float f = Value(m_iGlide); f != m_fGlide) {
        m_fGlide = f;
        m_Note.SetTime(Time(f, 500.0f));
    }
    // While all three rest, m_fNote keeps its sum. If one moves, all run in this order, because
    // the sum is built anew from m_Note.
    if (m_bPitchMoves) {
        for (CSource* p : { &m_Note, &m_Detune, &m_Bend })
            p->Process();
        m_bPitchMoves = !m_Note.Rests() || !m_Detune.Rests() || !m_Bend.Rests();
    }
    // Aim may move m_fPitch, so the kept sum must stay apart from it.
    m_fPitch = m_fNote;
}

void CZadivavavOvezaVoiceBase::Control(long lLane)
{
    m_lLane = lLane;
    RunEnvelopes();
    if (m_bStart) {
        if (m_bFromSilence) // the filter still holds the last note, at full level
            m_Filter.Reset();
        m_Out.SetStart(60.0f, true); // also after a reset it begins at 0
        StartOscillators();
    }
    const bool bNew = m_bStart && m_bFromSilence;
    m_bStart = m_bStop = false;
    FindPitch();
    Aim();
    if (m_fLevel != m_fMaster)
        m_Out.SetMasterLevel(m_fMaster = m_fLevel);
    if (bNew) // the last note may have been louder
        m_Out.Start();
    // Written after Aim, which sets cutoff and resonance and may move the pitch.
    Put(L::kLevel, m_afEnvelope[0]);
    Put(L::kPitch, m_fPitch);
    Put(L::kCutoff, m_fCutoff);
    Put(L::kResonance, m_fResonance);
}

void CZadivavavOvezaVoiceBase::Render(TGroup const& group)
{
    // One call covers the oscillators of the whole group. Filter and mixer must follow in this
    // order, as each works on what the step before left in kVoice.
    group.m_apVoices[0]->RenderOscillators(group);
    group.Run([](CZadivavavOvezaVoiceBase& voice) -> ICGen& { return voice.m_Filter; });
    group.Run([](CZadivavavOvezaVoiceBase& voice) -> ICGen& { return voice.m_Out; });
}
}
