/*
 * Passes notes to the keyswitch, controller and round-robin managers of the sources, and previews
 * to players of their own. setupZoneStartManagers has to come first, since sendNoteOn and
 * sendNoteOff skip sources without managers. Previewed zones go to m_aPreviewVoices, one voice for
 * each zone, and don't touch the managers.
 */
#include "quasar/audio/engine/QuasarAudio.h"
#include "quasar/audio/zones/ZoneStartManagers.h"
#include <algorithm>

// The managers that decide which zones start, and previews of sounds and zones

namespace QuasarAudioLib2 {

// Created once, for the first preset, which shares them
void QuasarAudio::setupZoneStartManagers(QuasarPresetInterface* pPreset)
{
    for (int s = 0; s < kQuasarSources; ++s) {
        // All three are made together, so one stands for the others. Replacing them would leave
        // holders of the shared pointers with stale managers.
        if (m_apKeyswitch[s])
            continue;
        m_apKeyswitch[s] = std::make_shared<KAKeyswitchManager>(pPreset, s);
        m_apController[s] = std::make_shared<KAControllerManager>(pPreset);
        m_apRoundRobin[s] = std::make_shared<KARoundRobinManager>();
    }
}

std::shared_ptr<KARoundRobinManagerInterface> QuasarAudio::getRoundRobinManager(int iSource)
{
    return m_apRoundRobin[iSource];
}

std::shared_ptr<KAKeyswitchManagerInterface> QuasarAudio::getKeyswitchManager(int iSource)
{
    return m_apKeyswitch[iSource];
}

std::shared_ptr<KAControllerManagerInterface> QuasarAudio::getControllerManager(int iSource)
{
    return m_apController[iSource];
}

void QuasarAudio::sendNoteOn(int iSource, int iNote, int iVelocity, bool bPlayed)
{
    for (int s = 0; s < kQuasarSources; ++s)
        if ((iSource == -1 || iSource == s) && m_apRoundRobin[s]) {
            // With bPlayed false, the round robin doesn't learn of the note, while keyswitches and
            // controllers do.
            if (bPlayed)
                m_apRoundRobin[s]->noteOn(iNote, iVelocity, m_Random);
            m_apKeyswitch[s]->noteOn(iNote, iVelocity, m_Random);
            m_apController[s]->noteOn(iNote, iVelocity, m_Random);
        }
}

void QuasarAudio::sendNoteOff(int iSource, int iNote)
{
    for (int s = 0; s < kQuasarSources; ++s)
        if ((iSource == -1 || iSource == s) && m_apRoundRobin[s]) {
            m_apRoundRobin[s]->noteOff(iNote);
            m_apKeyswitch[s]->noteOff(iNote);
            m_apController[s]->noteOff(iNote);
        }
}

void QuasarAudio::previewAudio(const float* pLeft, const float* pRight, int iFrames)
{
    m_AudioPreview.Start(pLeft, pRight, iFrames, m_fSampleRate);
}

void QuasarAudio::previewZonesStart(int iSource, const std::vector<int>& vZones, float fNote, int iVelocity)
{
    // Zones beyond the number of preview voices are left out; voices beyond the number of zones
    // keep what they have.
    for (size_t i = 0; i < std::min(vZones.size(), std::size(m_aPreviewVoices)); ++i)
        m_aPreviewVoices[i].noteOn(iSource, vZones[i], fNote, iVelocity);
}

void QuasarAudio::previewZonesEnd()
{
    // The zones of the preview aren't remembered, so all voices get the note-off.
    for (QuasarPreviewVoice& voice : m_aPreviewVoices)
        voice.noteOff();
}
}
