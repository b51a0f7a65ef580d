/*
 * Runs a subclass between two mixers. The first fades the input into work buffers, where the
 * subclass works in place; the second mixes its result with the original input at opposite levels.
 * Process compares what SetUsed and SetActive ask for with the faders' target and starts a fade
 * when they differ. The subclass is called while its input fader sounds and is then reset once.
 * Without fade times both mixers stay null, and the calls go straight to the subclass.
 */
#include "dsp/blocks/mixing/GenXFade.h"
#include <algorithm>

inline namespace vxdsp {

CGenXFade::CGenXFade(CProcData& procData, int iInputs, int iOutputs, float** ppWork, float fFadeInMs, float fFadeOutMs)
    : CGen(procData), m_iInputs(iInputs), m_iOutputs(iOutputs), m_fFadeInMs(fFadeInMs), m_fFadeOutMs(fFadeOutMs)
{
    if (fFadeInMs == 0.0f && fFadeOutMs == 0.0f)
        return;
    const auto uBuffers = size_t(std::max(iInputs, iOutputs)), uFrames = size_t(procData.m_lMaxFrames);
    if (!ppWork)
        m_OwnWork.Allocate(uBuffers * uFrames);
    for (size_t i = 0; i < uBuffers; ++i)
        m_vWork.push_back(ppWork ? ppWork[i] : m_OwnWork.data() + i * uFrames);

    m_pInMixer = std::make_unique<CMixNtoM>(procData, unsigned(iInputs), unsigned(iInputs), fFadeInMs, false);
    // Inputs 0 to iOutputs - 1 carry the subclass's result, the next iOutputs the unprocessed
    // signal.
    m_pOutMixer = std::make_unique<CMixNtoM>(procData, unsigned(2 * iOutputs), unsigned(iOutputs), fFadeInMs, false);
    for (int i = 0; i < iInputs; ++i)
        m_pInMixer->SetOutput(i, m_vWork[i]);
    for (int i = 0; i < iOutputs; ++i)
        m_pOutMixer->SetInput(i, m_vWork[i]);
    SetFaderLevels(true, 0.0f);
}

void CGenXFade::SetInput(long lIndex, float* pBuffer)
{
    if (!m_pInMixer) {
        OnSetInput(lIndex, pBuffer);
        return;
    }
    m_pInMixer->SetInput(lIndex, In(pBuffer));
    // An input beyond the last output has no unprocessed route. An output beyond the last input
    // keeps a null one, which adds nothing.
    if (lIndex < m_iOutputs)
        m_pOutMixer->SetInput(m_iOutputs + lIndex, In(pBuffer));
    if (!m_bConnected) { // not in the constructor, where there is no subclass yet
        m_bConnected = true;
        for (int i = 0; i < m_iInputs; ++i)
            OnSetInput(i, m_vWork[i]);
        for (int i = 0; i < m_iOutputs; ++i)
            OnSetOutput(i, m_vWork[i]);
    }
}

void CGenXFade::SetOutput(long lIndex, float* pBuffer)
{
    if (m_pOutMixer)
        m_pOutMixer->SetOutput(lIndex, pBuffer);
    else
        OnSetOutput(lIndex, pBuffer);
}

// The subclass's result at 1 and the input at 0, or the other way round
void CGenXFade::SetFaderLevels(bool bOn, float fMs)
{
    const float fWet = bOn ? 1.0f : 0.0f;
    m_pInMixer->SetRampTime_ms(fMs);
    m_pOutMixer->SetRampTime_ms(fMs);
    for (int i = 0; i < m_iInputs; ++i)
        m_pInMixer->SetLevelForInOut(fWet, unsigned(i), unsigned(i), 0.0f);
    for (int i = 0; i < m_iOutputs; ++i) {
        m_pOutMixer->SetLevelForInOut(fWet, unsigned(i), unsigned(i), 0.0f);
        m_pOutMixer->SetLevelForInOut(1.0f - fWet, unsigned(m_iOutputs + i), unsigned(i), 0.0f);
    }
}

void CGenXFade::SetUsed(bool bUsed)
{
    // Only a change lifts SetActiveInternal(false); repeating the same value doesn't.
    // SetActive(false) outlasts both.
    if (m_bWanted.Exchange(bUsed) != bUsed && !m_bHeldOff)
        m_bActive = true;
}

void CGenXFade::Reset()
{
    SetActive(true);
    if (m_pInMixer) {
        m_bRunning = m_bOn = m_bWanted;
        SetFaderLevels(m_bOn, 0.0f);
        // Must follow SetFaderLevels: it adopts the levels still pending there and skips their
        // ramps.
        m_pInMixer->SetAllLevelsToTargetLevel();
        m_pOutMixer->SetAllLevelsToTargetLevel();
        m_bProcessing = false;
    }
    OnReset();
}

void CGenXFade::Process(long lStride, long lOffset, ICGen** ppNodes)
{
    const bool bWanted = m_bWanted;
    if (!m_pInMixer) {
        if (bWanted)
            OnProcess(lStride, lOffset, ppNodes);
        return;
    }
    // Faded out: neither mixer runs, and the output buffers aren't written.
    if (!bWanted && !m_bRunning)
        return;
    m_bRunning = true;
    if (const bool bOn = bWanted && m_bActive; bOn != m_bOn) {
        m_bOn = bOn;
        SetFaderLevels(bOn, bOn ? m_fFadeInMs : m_fFadeOutMs);
    }
    // Input 0 speaks for all of them, since SetFaderLevels moves them together.
    const bool bSounds = m_pInMixer->ActiveForInOut(0, 0); // before the block: it may end within it
    m_pInMixer->Process();
    if (bSounds) {
        m_bProcessing = true;
        OnProcess(lStride, lOffset, ppNodes);
    } else if (m_bProcessing) {
        m_bProcessing = false;
        OnReset();
    }
    // If the subclass is merely held off, bWanted is still true, and the mixers go on passing the
    // input.
    if (!bSounds && !bWanted)
        m_bRunning = false;
    m_pOutMixer->Process();
}
}
