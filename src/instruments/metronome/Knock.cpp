/*
 * Makes metronome clicks by striking resonant filters and letting them ring. Start sets cutoff and
 * resonance, then strikes a voice; Process adds the sounding voices to the output and drops those
 * that have faded. It also posts whether a click began since the last block.
 */
#include "instruments/metronome/Knock.h"
#include <algorithm>
#include <stdexcept>

inline namespace vxdsp {

void CKnockVoice::End()
{
    // The output is fLevel * fLow + fRest, so moving the product into the rest keeps it
    // continuous: level 0.5 and low 0.4 add 0.2. It is a sum because an earlier rest may still be
    // fading.
    m_fRest += m_fLevel * m_fLow;
    m_fBand = m_fLow = 0.0f;
}
void CKnockVoice::Strike(float fLevel)
{
    // Has to come before the new level is set, as it needs the level of the old click.
    End();
    m_fLevel = fLevel;
    m_fBand = 0.7f;
}

void CKnockVoice::SetCutoff(float f)
{
    m_fCutoff = std::clamp(f, 0.0f, 1.0f);
    CalcCoeffs();
}
void CKnockVoice::SetQ(float f)
{
    m_fQ = f;
    CalcCoeffs();
}

void CKnockVoice::CalcCoeffs()
{
    const float fHertz = 20.0f * std::pow(1000.0f, m_fCutoff);
    // The square gives finer control near 0: 0 yields 1.4, 0.5 about 1.05, and 1 the minimum of
    // 0.01, a long ring.
    m_fDamping = std::clamp(1.4f - 1.39f * m_fQ * m_fQ, 0.01f, 1.4f);
    m_fCoeff = std::min(2.0f * std::sin(3.14159265f * std::min(fHertz / m_fFs, 0.5f)),
                        0.8f * (0.207f * m_fDamping * m_fDamping + 2.0f - m_fDamping)); // unstable near 1
}

void CKnockVoice::Process(float* pOut, long lFrames)
{
    const float fCoeff = m_fCoeff, fDamping = m_fDamping, fLevel = m_fLevel, fRestDecay = m_fRestDecay;
    float fBand = m_fBand, fLow = m_fLow, fRest = m_fRest;
    for (long i = 0; i < lFrames; ++i) {
        fBand -= fCoeff * (fDamping * fBand + fLow);
        // Uses the band value just computed. With the previous one, a lightly damped filter would
        // gain energy instead of fading.
        fLow += fCoeff * fBand;
        fRest *= fRestDecay;
        pOut[i] += fLevel * fLow + fRest;
    }
    m_fBand = fBand;
    m_fLow = fLow;
    m_fRest = fRest;
}

// Hands its argument back so that the check can run inside the constructor's initializer list,
// before the first voice is made.
static CProcData const& OneOutput(CProcData const& procData, long lOutputs)
{
    if (lOutputs != 1)
        throw std::invalid_argument("CKnockBackplane: only 1 channel, please");
    return procData;
}

CKnockBackplane::CKnockBackplane(CProcData& procData, long lOutputs)
    : CSynthBackplane(procData, lOutputs, 0), m_aVoices{ CKnockVoice(OneOutput(procData, lOutputs).m_fFs),
                                                         CKnockVoice(procData.m_fFs), CKnockVoice(procData.m_fFs),
                                                         CKnockVoice(procData.m_fFs) }
{}

void CKnockBackplane::Reset()
{
    for (CKnockVoice& voice : m_aVoices)
        voice.Reset();
    ResetVoiceUsed();
    m_lNumVoicesInUse = 0;
}

void CKnockBackplane::Start(long lVoice, float fTuning, float fPitch, float fVelocity, long)
{
    constexpr float kMiddleC = 0.372f;
    CKnockVoice& voice = m_aVoices[lVoice];
    // Key 60 without tuning gives 0.372, about 261 Hz. Twelve semitones add 0.1003, which doubles
    // the frequency.
    voice.SetCutoff(kCutoffPerSemitone * (fTuning + fPitch + m_fTuning - 60.0f) + kMiddleC);
    voice.SetQ(Resonance(m_fTonality));
    // With a share of 0.75 and velocity 0.5, the level is 0.25 + 0.75 * 0.25 = 0.4375.
    voice.Strike(1.0f - m_fLevelViaVel + m_fLevelViaVel * fVelocity * fVelocity);
    m_abVoiceInUse[lVoice] = m_bStruck = true;
}

void CKnockBackplane::SetTonality(float f)
{
    m_fTonality = f;
    for (CKnockVoice& voice : m_aVoices)
        voice.SetQ(Resonance(f));
}

void CKnockBackplane::Process(float**, float** ppOut)
{
    const long lFrames = m_pProcData.m_lFrames;
    m_lNumVoicesInUse = 0;
    for (long v = 0; v < kVoices; ++v) {
        m_abVoiceInUse[v] = m_abVoiceInUse[v] && m_aVoices[v].GetSignal();
        if (m_abVoiceInUse[v]) {
            m_aVoices[v].Process(ppOut[0], lFrames);
            ++m_lNumVoicesInUse;
        }
    }
    if (m_pActivity)
        m_pActivity->Post(0, m_bStruck ? 1.0 : 0.0, m_pProcData.m_lPosition + lFrames);
    m_bStruck = false;
}

CKnock::CKnock(float fFs, long lOutputs, CBasicFXHost* pHost, long lMaxFrames, long lVoices)
    : CSynth(fFs, 0, lOutputs, pHost, lMaxFrames, 1.0f / fFs) // a click is heard on its frame
{
    // m_aVoices has a fixed size, so a larger request is cut to it.
    m_lNumVoices = std::min(lVoices, CKnockBackplane::kVoices);
    m_lPolyphony = m_lNumVoices;
    SetBackplane(new CKnockBackplane(m_ProcData, lOutputs));
    Reset();
}
}
