/*
 * Ends notes and decides what becomes of their voices. A note-off first changes the list of held
 * keys, then goes through the voices of each source; there the oldest voice of the key returns to
 * another key that is still down, in mono and legato modes, or is released. While the pedal is
 * down, played keys and their voices are only marked as let go, and setSustain ends them when it
 * comes up. Voices of arpeggiators have contexts from 1, and releaseVoice ends them whatever the
 * pedal does. Transferred keys wait in a list of their own until they are played anew.
 */
#include "quasar/PresetInterface.h"
#include "quasar/audio/engine/QuasarArpeggiator.h"
#include "quasar/audio/engine/SourceSettings.h"
#include "quasar/audio/voice/QuasarVoice.h"
#include <algorithm>

// Keys that are let go, the pedal that holds them, and keys that move between voices and arpeggiators

namespace QuasarAudioLib2 {

// The list may hold the same key several times, so the lowest running number decides. Keys that
// only the pedal holds don't count, and channel -1 stands for all channels. Null if no key
// matches.
HeldNote* QuasarVoiceManager::oldestOfKey(int iNote, int iChannel)
{
    HeldNote* pOldest = nullptr;
    for (HeldNote& held : m_HeldNotes)
        if (held.m_bHeld && held.m_iNote == iNote && (iChannel == -1 || held.m_iChannel == iChannel) &&
            (!pOldest || held.m_uID < pOldest->m_uID))
            pOldest = &held;
    return pOldest;
}

void QuasarVoiceManager::expectNoteOff(const EngineBlock& block, int iNote, int iChannel)
{
    // returnToHeldNote passes over marked keys, so no voice moves to a key that ends later in the
    // same block.
    if (HeldNote* const p = oldestOfKey(iNote, block.m_iMidiMonoMode ? iChannel : -1))
        p->m_bEnds = true;
}

void QuasarVoiceManager::processNoteOffMidiEvent(const EngineBlock& block, int iNote, int iOffset, int iChannel)
{
    const int iWantedChannel = block.m_iMidiMonoMode ? iChannel : -1; // else any channel ends a note
    uint8_t& uStrikes = m_auStrikes[iNote & 127];
    // Stays at 0 for a note-off without a counted strike; the unsigned value would wrap to 255.
    uStrikes -= uStrikes > 0;
    // An arpeggiator has a key once, however often it was struck
    for (int k = 0; k < kQuasarArps && uStrikes == 0; ++k) {
        m_aArpeggiators[k].processNoteOffMidiEvent(iNote, m_bSustain);
        // Arpeggiator k plays in context k + 1, because 0 means played keys.
        if (m_aArpeggiators[k].notes().empty())
            releaseVoicesOfContext(block, k + 1, iOffset);
    }

    // The list has to change before noteOff below: noteOffForSource counts the keys that are still
    // down, and returnToHeldNote looks for one to go to.
    HeldNote* const pOldest = oldestOfKey(iNote, iWantedChannel);
    if (pOldest && m_bSustain)
        pOldest->m_bHeld = false;
    else if (pOldest)
        m_HeldNotes.erase(pOldest);

    noteOff(block, iNote, 0, iOffset, iWantedChannel);
}

void QuasarVoiceManager::noteOff(const EngineBlock& block, int iNote, int iContext, int iOffset, int iChannel)
{
    // Source -1 is the voice that plays all sources at once.
    for (int iSource = -1; iSource < kQuasarSources; ++iSource)
        noteOffForSource(block, iNote, iContext, iOffset, iChannel, iSource);
}

void QuasarVoiceManager::noteOffForSource(const EngineBlock& block, int iNote, int iContext, int iOffset, int iChannel,
                                          int iSource)
{
    // Ends the oldest voice of a played key, but all voices of an arpeggiator's note
    TBoundedList<QuasarVoice*, 128> voices;
    int iVoices = 0;
    for (QuasarVoice* pVoice : m_vUsedVoices) {
        if (pVoice->getNote() != iNote || pVoice->getContext() != iContext || pVoice->getSource() != iSource ||
            pVoice->isKilled() || !pVoice->isPlaying() || (iChannel != -1 && pVoice->getChannel() != iChannel))
            continue;
        iVoices += pVoice->isKeyDown();
        if (iContext != 0 || (pVoice->isKeyDown() && voices.empty()))
            voices.push_back(pVoice);
        else if (pVoice->isKeyDown() && pVoice->getTime() > voices[0]->getTime())
            voices[0] = pVoice;
    }
    if (voices.empty())
        return;
    // A key that was struck again before its last note ended may have only one voice, which is the new note's
    const auto isDown = [=](const HeldNote& held) {
        return held.m_bHeld && held.m_iNote == iNote && (iChannel == -1 || held.m_iChannel == iChannel);
    };
    // If a key struck twice has two voices, its first note-off leaves one key down: 2 <= 1 is
    // false, and the oldest voice ends. If it has one voice, 1 <= 1 holds, and the voice plays on.
    if (iContext == 0 && iVoices <= std::count_if(m_HeldNotes.begin(), m_HeldNotes.end(), isDown))
        return;

    const SourceSettings settings(block.m_Preset, iSource);
    const bool bReturns = iContext == 0 && (settings.IsMono() || settings.m_ePlayMode == kPlayLegato);
    for (QuasarVoice* pVoice : voices)
        if (!bReturns || !returnToHeldNote(block, *pVoice, settings, iOffset))
            releaseVoice(block, *pVoice, iOffset);
}

void QuasarVoiceManager::releaseVoice(const EngineBlock& block, QuasarVoice& voice, int iOffset)
{
    if (voice.getContext() == 0 && m_bSustain) {
        voice.setKeyDown(false); // the voice ends with the pedal
        return;
    }
    voice.noteOff(block, iOffset);
    // A voice time of 1.5 gives 0.5; from 3 on the speed is 1.
    m_fNoteSpeed = std::min(voice.getTime() / 3.0f, 1.0f);
    if (m_HeldNotes.empty())
        FillPoints(block.NoteProperty(kNoteHeld), 0.0f);
}

// The newest key that is still down takes over from the one that was let go. False: there is none
bool QuasarVoiceManager::returnToHeldNote(const EngineBlock& outerBlock, QuasarVoice& voice,
                                          const SourceSettings& settings, int iOffset)
{
    const auto HasVoice = [&](int iNote) {
        return std::any_of(m_vUsedVoices.begin(), m_vUsedVoices.end(), [&](const QuasarVoice* p) {
            return p != &voice && p->isKeyDown() && p->getContext() == 0 && p->getSource() == settings.m_iSource &&
                   p->getNote() == iNote;
        });
    };
    // Read before the voice is changed or killed, since the glide is measured from here.
    const float fPitch = voice.getPitch();
    // The newest key is last, so this goes from new to old and takes the first key that works.
    for (size_t i = m_HeldNotes.size(); i-- > 0;) {
        const HeldNote& held = m_HeldNotes[i];
        if (!held.m_bHeld || held.m_bEnds || held.m_iNote == voice.getNote() || HasVoice(held.m_iNote))
            continue;
        VoiceNote note{ .m_iNote = held.m_iNote,
                        .m_fPitchOffset = held.m_fPitchOffset,
                        .m_iOriginalKey = held.m_iNote,
                        .m_iVelocity = held.m_iVelocity,
                        .m_iOffset = iOffset,
                        .m_iChannel = held.m_iChannel };
        if (!chooseSources(outerBlock, note) || (settings.m_iSource >= 0 && !note.m_aSources[settings.m_iSource]))
            continue; // an arpeggiator plays this key
        int aKeyswitches[kQuasarSources];
        // The amount scales the glide below: from pitch 60 to key 72, an amount of 0.5 gives 12 *
        // 0.5 * 0.1 = 0.6 seconds.
        const float fAmount =
            readForNote(outerBlock, settings, held.m_iNote, held.m_fPitchOffset, held.m_iVelocity, aKeyswitches);
        // A copy, so that the keyswitches of this note don't get into the shared block, which
        // would keep a pointer to a local array.
        EngineBlock block = outerBlock;
        block.m_pKeyswitches = aKeyswitches;
        // Proportional to the distance in either glide mode
        const float fGlide = std::abs(fPitch - float(held.m_iNote)) * fAmount * 0.1f;
        const NoteSteps steps = noteSteps(settings.m_iSource + 1);
        const bool bRetrigger = settings.m_ePlayMode == kPlayRetrigger;
        // Retrigger prefers another voice and kills the old one only when the new one plays. If
        // none is to be had, the old voice glides to the key and is retriggered itself.
        QuasarVoice* pTaken = bRetrigger ? allocateVoice() : nullptr;
        if (pTaken) {
            pTaken->noteOn(block, note, { settings.m_iSource, true, fGlide, fPitch, steps });
            if (!pTaken->isPlaying())
                continue;
            voice.kill();
        } else {
            pTaken = &voice;
            if (!voice.setGlide(block, held.m_iNote, held.m_fPitchOffset, held.m_iNote, fGlide, held.m_iChannel))
                continue;
            if (bRetrigger) {
                voice.takeSources(block, note);
                voice.retrigger(block, held.m_iVelocity, iOffset, steps, true, true);
            }
        }
        pTaken->setAftertouch(0, held.m_fPressure);
        m_aLastNotes[settings.m_iSource + 1] = held.m_iNote;
        publishNote(block, *pTaken);
        return true;
    }
    return false;
}

void QuasarVoiceManager::setSustain(const EngineBlock& block, bool bDown, int iOffset)
{
    if (m_bSustain && !bDown) {
        for (int k = 0; k < kQuasarArps; ++k)
            m_aArpeggiators[k].switchOffSustain(k, block, *this, iOffset);
        m_HeldNotes.erase_if([](const HeldNote& held) { return !held.m_bHeld; });
        // Calls the voice's noteOff directly: m_bSustain is still true here, so releaseVoice would
        // only mark these voices once more.
        for (QuasarVoice* pVoice : m_vUsedVoices)
            if (pVoice->getContext() == 0 && !pVoice->isKeyDown())
                pVoice->noteOff(block, iOffset);
    }
    m_bSustain = bDown;
}

void QuasarVoiceManager::allNotesOff(const EngineBlock& block, int iOffset)
{
    for (int k = 0; k < kQuasarArps; ++k)
        m_aArpeggiators[k].allNotesOff(k, block, *this, iOffset);
    std::fill_n(m_auStrikes, std::size(m_auStrikes), uint8_t(0));
    const HeldNotes held = m_HeldNotes;
    m_HeldNotes.clear(); // so that no voice returns to one of them
    // The empty list also makes the key count in noteOffForSource 0, so no voice is kept for a
    // newer strike. With the pedal down, these voices are only marked and last until it comes up.
    for (const HeldNote& note : held)
        noteOff(block, note.m_iNote, 0, iOffset);
    // The calls above reach context 0 only, so voices of arpeggiators are ended here.
    for (QuasarVoice* pVoice : m_vUsedVoices)
        if (pVoice->getContext() != 0)
            pVoice->noteOff(block, iOffset);
}

void QuasarVoiceManager::transferAllHeldNotes()
{
    transferHeldNotesMatching([](const HeldNote&) { return true; });
}

void QuasarVoiceManager::addToTransferredNotes(const HeldNotes& notes)
{
    // Goes backwards to keep the order: putting A, B before a waiting C gives B, C and then A, B,
    // C.
    for (size_t i = notes.size(); i-- > 0;)
        m_TransferredNotes.insert_front(notes[i]);
}

void QuasarVoiceManager::processNoteOnsForTransferredNotes(const EngineBlock& block)
{
    for (size_t i = 0; i < m_TransferredNotes.size(); ++i)
        playKey(block, m_TransferredNotes[i], 0);
    // Emptied so that the next call doesn't play the same keys again.
    m_TransferredNotes.clear();
}
}
