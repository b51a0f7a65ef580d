#include "quasar/audio/engine/QuasarVoiceManager.h"
#include "quasar/audio/voice/QuasarVoice.h"
#include <algorithm>

// Controllers of channels go to all voices, also to silent ones, so that a voice which starts later knows their values

namespace QuasarAudioLib2 {

void QuasarVoiceManager::setPitchbendMod(int iRow, float fValue)
{
    for (const auto& pVoice : m_vVoices)
        pVoice->setPitchbendMod(iRow, fValue);
}

void QuasarVoiceManager::setAftertouch(int iRow, float fValue)
{
    if (iRow == 0) {
        m_fPressure = fValue;
        for (HeldNote& held : m_HeldNotes)
            held.m_fPressure = fValue;
    }
    for (const auto& pVoice : m_vVoices)
        pVoice->setAftertouch(iRow, fValue);
}

void QuasarVoiceManager::setModWheel(int iRow, float fValue)
{
    for (const auto& pVoice : m_vVoices)
        pVoice->setModWheel(iRow, fValue);
}

void QuasarVoiceManager::setModMidiValue(int iController, int iRow, float fValue)
{
    for (const auto& pVoice : m_vVoices)
        pVoice->setModMidiValue(iController, iRow, fValue);
}

// Sets the pressure of a played key and its voices, but not of notes that arpeggiators play
float QuasarVoiceManager::setPolytouch(float fValue, int iKey)
{
    for (HeldNote& held : m_HeldNotes)
        if (held.m_iNote == iKey)
            held.m_fPressure = fValue;
    float fLargest = 0;
    for (QuasarVoice* pVoice : m_vUsedVoices) {
        if (pVoice->getOriginalKey() == iKey && pVoice->getContext() == 0)
            pVoice->setAftertouch(0, fValue);
        fLargest = std::max(fLargest, pVoice->getAftertouch(0));
    }
    return fLargest;
}

void QuasarVoiceManager::setPolyMod(int iMod, int iArp, float fValue)
{
    for (QuasarVoice* pVoice : m_vUsedVoices)
        pVoice->setPolyMod(iMod, iArp, fValue);
}
}
