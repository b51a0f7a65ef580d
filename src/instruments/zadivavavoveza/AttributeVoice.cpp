#include "instruments/zadivavavoveza/AttributeVoice.h"
#include <algorithm>

CZadivavavOvezaVoiceBase::CZadivavavOvezaVoiceBase(CProcData& procData, float const* pParameters, long lOutputs)
    : m_ProcData(procData), m_pParameters(pParameters), m_vAudio(size_t(procData.m_lMaxFrames)), m_Note(procData, 0),
      m_Detune(procData, 0),
      m_Bend(procData, 0), m_aEnvelopes{ CADSRrc(procData), CADSRrc(procData), CADSRrc(procData) },
      m_Filter(procData, 1), m_Out(procData, 1, lOutputs, nullptr)
{
    m_Note.SetOutput(0, &m_fPitch);
    m_Detune.SetTime(10.0f);
    m_Bend.SetTime(50.0f);
    for (CSource* p : { &m_Detune, &m_Bend }) { // each adds to what stands there
        p->SetInput(0, &m_fPitch);
        p->SetOutput(0, &m_fPitch);
    }
    for (long i = 0; i < kEnvelopes; ++i)
        m_aEnvelopes[i].SetOutput(0, m_afEnvelope + i);
    m_Filter.SetMode(CStateVarTV::kLowPass);
    m_Filter.SetCutoff(0.0f);
    m_Filter.SetQ(0.0f);
    m_Filter.SetModulation(0, &m_fCutoff);
    m_Filter.SetModulation(1, &m_fResonance);
    m_Filter.SetInput(0, m_vAudio.data());
    m_Filter.SetOutput(0, m_vAudio.data());
    m_Out.SetInput(0, m_vAudio.data());
    m_Out.SetImposeLevel(1.0f);
    m_Out.SetModulation(0, 0, m_afEnvelope);
    m_Out.SetLevelModOffset(0, 0.0f);
}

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
    m_Note.SetValue(fPitch, lMode == kStartRestart);
    if (lMode == kStartLegato)
        return;
    m_bFromSilence = lMode != kStartRestart || !GetSignal(); // else it would jump
    m_bStart = true;
    m_bStop = false;
}

void CZadivavavOvezaVoiceBase::Shutdown(long lBlocks)
{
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
    ResetOscillators();
}

void CZadivavavOvezaVoiceBase::Process()
{
    for (long i = 0; i < kEnvelopes; ++i) {
        CADSRrc& envelope = m_aEnvelopes[i];
        TEnvelopeNumbers const& numbers = m_aNumbers[i];
        const float fSustain = std::min(Value(numbers.m_iSustain), 1.0f);
        envelope.SetSustain(fSustain * fSustain);
        if (m_bStart) {
            envelope.SetAttack(Time(Value(numbers.m_iAttack), 5000.0f));
            envelope.SetDecay(Time(Value(numbers.m_iDecay), 5000.0f));
            envelope.SetStart(0.0f, m_bFromSilence);
            envelope.Start();
        }
        if (m_bStop) {
            envelope.SetRelease(Time(Value(numbers.m_iRelease), 5000.0f));
            envelope.Stop();
        }
    }
    if (m_bStart) {
        m_Out.SetStart(60.0f, false);
        StartOscillators();
    }
    m_bStart = m_bStop = false;

    for (CADSRrc& envelope : m_aEnvelopes)
        envelope.Process();
    m_Note.SetTime(Time(Value(m_iGlide), 500.0f));
    for (CSource* p : { &m_Note, &m_Detune, &m_Bend })
        p->Process();
    Render();
    m_Filter.Process();
    m_Out.SetMasterLevel(m_fLevel);
    m_Out.Process();
}
