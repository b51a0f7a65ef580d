/*
 * Drives the audio engine block by block with a preset, an empty shell and a queue of MIDI events,
 * and keeps the stereo output for tests to look at. Send and its helpers just fill the queue;
 * nothing reaches the engine until Run, which renders into two growing buffers, empties the queue
 * and moves the song on. So settings and events come first, then Run, then Notes or Peak.
 */
#pragma once
#include "quasar/EmptyShell.h"
#include "quasar/StandInPreset.h"
#include "quasar/audio/engine/QuasarAudio.h"
#include "quasar/audio/voice/QuasarVoice.h"
#include <algorithm>

// An engine that plays a preset
template <class Preset = StandInPreset> struct EngineRig
{
    EngineRig() { m_Audio.reset(48000.0f, &m_Preset); }

    // The channel goes beside the status byte, not in its low bits: a note on channel 2 is 0x90
    // with iChannel 2.
    void Send(int iStatus, int iData1, int iData2, int iOffset = 0, int iChannel = 0)
    {
        m_vEvents.push_back({ .sampleOffset = iOffset,
                              .status = uint8_t(iStatus),
                              .channel = uint8_t(iChannel),
                              .data1 = uint8_t(iData1),
                              .data2 = uint8_t(iData2) });
    }
    void NoteOn(int iNote, int iVelocity = 100) { Send(0x90, iNote, iVelocity); }
    void NoteOff(int iNote) { Send(0x80, iNote, 0); }
    void Pedal(bool bDown) { Send(0xb0, 64, bDown ? 127 : 0); }

    void Run(int iBlocks = 1)
    {
        for (; iBlocks > 0; --iBlocks) {
            m_vLeft.resize(m_vLeft.size() + kQuasarBlock);
            m_vRight.resize(m_vLeft.size());
            // Taken after both buffers have grown, as resize may move them.
            float* const pLeft = &m_vLeft[m_vLeft.size() - kQuasarBlock];
            m_Audio.process(m_Preset, kQuasarBlock, int(m_vEvents.size()), m_vEvents.data(), 120.0f, m_bRunning,
                            m_dSong, true, nullptr, nullptr, pLeft, &m_vRight[m_vLeft.size() - kQuasarBlock]);
            m_vEvents.clear();
            // At 120 beats a minute a second has two beats, hence samples * 2 / 48000.
            m_dSong += m_bRunning ? kQuasarBlock * 2.0 / 48000 : 0.0;
        }
    }
    // Rounds down to whole blocks, so a time shorter than one block runs nothing.
    void RunSeconds(float fSeconds) { Run(int(fSeconds * 48000.0f / kQuasarBlock)); }

    // Notes of the voices that play and weren't released, in ascending order
    std::vector<int> Notes() const
    {
        std::vector<int> vNotes;
        for (const auto* pVoice : m_Audio.getVoices().usedVoices())
            if (pVoice->isPlaying() && pVoice->isGateOpen())
                vNotes.push_back(pVoice->getNote());
        std::sort(vNotes.begin(), vNotes.end());
        return vNotes;
    }
    // uFrom counts samples of one channel; from the end on, or without output, the peak is 0.
    float Peak(size_t uFrom = 0) const
    {
        float f = 0.0f;
        for (size_t i = uFrom; i < m_vLeft.size(); ++i)
            f = std::max({ f, std::abs(m_vLeft[i]), std::abs(m_vRight[i]) });
        return f;
    }

    // The engine is declared after the shell and the preset that it is given, so it is destroyed
    // before them.
    EmptyShell m_Shell;
    Preset m_Preset;
    QuasarAudioLib2::QuasarAudio m_Audio{ &m_Shell, 48000.0f };
    std::vector<QuasarMidiEvent> m_vEvents; // of the next block
    bool m_bRunning = false;                // the host, at 120 beats a minute
    double m_dSong = 0.0;                   // beats
    std::vector<float> m_vLeft, m_vRight;
};
