#include "platform/Random.h"
#include "quasar/ParamIDs.h"
#include "quasar/PresetInterface.h"
#include "quasar/audio/engine/QuasarArpeggiator.h"
#include "quasar/audio/engine/QuasarAudio.h"
#include "quasar/audio/engine/SourceSettings.h"
#include "quasar/audio/signals/ControlSignalRenderer.h"
#include "quasar/audio/voice/QuasarVoice.h"
#include <algorithm>
#include <cmath>

// How a note finds its voices

namespace QuasarAudioLib2 {

void QuasarVoiceManager::processNoteOnMidiEvent(const EngineBlock& block, const HeldNote& note, int iOffset)
{
    ++m_auStrikes[note.m_iNote & 127];
    playKey(block, note, iOffset);
}

void QuasarVoiceManager::playKey(const EngineBlock& block, const HeldNote& note, int iOffset)
{
    if (QuasarVoice::OnlySwitches(block, -1, note.m_iNote, note.m_fPitchOffset)) // a key switch belongs to no phrase
        return block.m_Audio.sendNoteOn(-1, note.m_iNote, note.m_iVelocity, false);

    const bool bArpeggiated = std::any_of(&m_aArpeggiators[0], &m_aArpeggiators[kQuasarArps],
                                          [&](const QuasarArpeggiator& arp) { return arp.takes(note.m_iNote); });
    if (bArpeggiated || QuasarVoice::HasZone(block, -1, note.m_iNote, note.m_fPitchOffset))
        block.m_Audio.triggerGlobalAhdsrs(block, !m_vUsedVoices.empty()); // but not for keys that play nothing

    bool bFirst = m_TransferredNotes.empty();
    for (int k = 0; k < kQuasarArps; ++k)
        bFirst = bFirst && m_aArpeggiators[k].notes().empty();
    for (int k = 0; k < kQuasarArps; ++k) {
        if (bFirst)
            resetNoteSteppedAModulationSources(k);
        m_aArpeggiators[k].processNoteOnMidiEvent(k, block, note, iOffset, bFirst);
    }

    VoiceNote voiceNote{ .m_iNote = note.m_iNote,
                         .m_fPitchOffset = note.m_fPitchOffset,
                         .m_iOriginalKey = note.m_iNote,
                         .m_iVelocity = note.m_iVelocity,
                         .m_bHeld = note.m_bHeld,
                         .m_iOffset = iOffset,
                         .m_iChannel = note.m_iChannel };
    const auto HasID = [&](const HeldNote& held) { return held.m_uID == note.m_uID; };
    if (!chooseSources(block, voiceNote) || std::any_of(m_HeldNotes.begin(), m_HeldNotes.end(), HasID))
        return;

    // A key that only the pedal still holds is down again
    m_HeldNotes.erase_if([&](const HeldNote& held) {
        return !held.m_bHeld && held.m_iNote == note.m_iNote && held.m_iChannel == note.m_iChannel;
    });
    if (m_HeldNotes.push_back(note))
        m_HeldNotes.back().m_fPressure = m_fPressure;
    if (!noteOn(block, voiceNote))
        m_HeldNotes.erase_if(HasID);
}

bool QuasarVoiceManager::chooseSources(const EngineBlock& block, VoiceNote& note) const
{
    const int iKey = note.m_iOriginalKey;
    bool bAny = false;
    for (int s = 0; s < kQuasarSources; ++s)
        bAny |= note.m_aSources[s] =
            !m_aArpeggiators[0].takes(iKey) && !m_aArpeggiators[s + 1].takes(iKey) && block.m_Preset.isSourceOn(s);
    return bAny;
}

bool QuasarVoiceManager::noteOn(const EngineBlock& block, const VoiceNote& note)
{
    block.m_Audio.noteStarts();
    if (!block.m_bPerSource)
        return noteOnForSource(block, note, -1);
    bool bTaken = false;
    for (int s = 0; s < kQuasarSources; ++s)
        if (note.m_aSources[s] && noteOnForSource(block, note, s))
            bTaken = true;
    return bTaken;
}

// Reads what may depend on the note: writes the key switches, and answers the glide. Then the note properties are as
// before, because effects follow the note only once it sounds
float QuasarVoiceManager::readForNote(const EngineBlock& block, const SourceSettings& settings, int iNote,
                                      float fPitchOffset, int iVelocity, int* pKeyswitches) const
{
    float* const pProperties = block.NoteProperty(0);
    float aHeard[kNumNoteProperties * kQuasarBlockPoints];
    std::copy_n(pProperties, std::size(aHeard), aHeard);
    publishKey(block, iNote, fPitchOffset);
    publishNoteSteps(block, iVelocity, noteSteps(settings.m_iSource + 1));
    for (int s = 0; s < kQuasarSources; ++s) {
        const ControlSignal& signal = *block.m_Preset.getCSParamValue(kAIntKSw + s);
        pKeyswitches[s] = int(9.0f * ControlSignalRenderer().getEndValue(block.m_Mods, signal, true) + 0.5f);
    }
    const float fGlide = settings.GlideAmount(block);
    std::copy_n(aHeard, std::size(aHeard), pProperties);
    return fGlide;
}

// The held voices that a new note of the same source and context meets
struct QuasarVoiceManager::HeldVoices
{
    bool m_bAny = false;
    QuasarVoice* m_pSame = nullptr;              // voice of the same key, which is struck again: its note begins anew
    TBoundedList<QuasarVoice*, 128> m_GivingWay; // may be taken over by the new note
    int m_iStaying = 0;                          // have priority over the new note
};

QuasarVoiceManager::HeldVoices QuasarVoiceManager::findHeldVoices(const SourceSettings& settings,
                                                                  const VoiceNote& note) const
{
    HeldVoices held;
    for (QuasarVoice* p : m_vUsedVoices) {
        if (!p->isKeyDown() || p->getContext() != note.m_iContext || p->getSource() != settings.m_iSource)
            continue;
        held.m_bAny = true;
        if (!p->hasLiveZone())
            continue; // a note that takes it over would be silent, too
        if (p->getNote() == note.m_iNote && note.m_iContext == 0)
            held.m_pSame = p;
        if (settings.MayTakeOver(*p, note.m_iNote))
            held.m_GivingWay.push_back(p);
        else
            ++held.m_iStaying;
    }
    return held;
}

// The held voice that goes over to the new note. Null: the note gets another voice, if any
QuasarVoice* QuasarVoiceManager::findVoiceToGlide(const SourceSettings& settings, const VoiceNote& note,
                                                  const HeldVoices& held) const
{
    if (settings.m_ePlayMode == kPlayRetrigger || held.m_pSame || held.m_GivingWay.empty())
        return nullptr;
    if (settings.IsMono())
        return held.m_GivingWay.front();
    if (settings.m_ePlayMode != kPlayLegato || held.m_iStaying >= settings.m_iLimit)
        return nullptr;

    // The voice with the nearest note. One that has just started or still glides is only taken if no voice is free
    constexpr int kTooFresh = 100; // added to the distance in semitones: outweighs most of them
    QuasarVoice* pNearest = nullptr;
    int iNearest = 1000;
    for (QuasarVoice* pVoice : held.m_GivingWay) {
        const int iDistance = std::abs(pVoice->getNote() - note.m_iNote) + (pVoice->getTime() < 0.2f ? kTooFresh : 0) +
                              (pVoice->isGliding() ? kTooFresh : 0);
        if (iDistance < iNearest) {
            iNearest = iDistance;
            pNearest = pVoice;
        }
    }
    return iNearest >= kTooFresh && int(m_vUsedVoices.size()) < m_iMaxVoices ? nullptr : pNearest;
}

bool QuasarVoiceManager::noteOnForSource(const EngineBlock& outerBlock, const VoiceNote& note, int iSource)
{
    SourceSettings settings(outerBlock.m_Preset, iSource);
    for (int i = 0; i < 4; ++i)
        FillPoints(outerBlock.NoteProperty(kNoteRandom1 + i), outerBlock.m_Random.Uniform());

    int aKeyswitches[kQuasarSources];
    settings.m_fGlide =
        readForNote(outerBlock, settings, note.m_iNote, note.m_fPitchOffset, note.m_iVelocity, aKeyswitches);
    EngineBlock block = outerBlock;
    block.m_pKeyswitches = aKeyswitches;

    const int iPrevious = std::exchange(m_aLastNotes[iSource + 1], note.m_iNote);
    const auto fPrevious = float(iPrevious >= 0 ? iPrevious : note.m_iNote);
    const HeldVoices held = findHeldVoices(settings, note);
    const bool bLegato = settings.m_ePlayMode == kPlayLegato && !held.m_pSame;
    const bool bBlocked = held.m_iStaying >= (bLegato ? 1 : settings.m_iLimit); // the staying voices have priority
    const bool bFirst = m_vUsedVoices.empty();
    bool bTaken = true;
    QuasarVoice* pVoice = findVoiceToGlide(settings, note, held); // plays the note
    if (pVoice) {
        bTaken = glideVoice(block, settings, note, *pVoice, settings.IsMono() ? fPrevious : pVoice->getPitch());
    } else if (bBlocked) { // the note may be heard once the others are let go
        bTaken = QuasarVoice::HasZone(block, iSource, note.m_iNote, note.m_fPitchOffset);
    } else if ((pVoice = allocateVoice())) {
        // Glides from the voice's own last pitch
        const bool bFromOwn = !settings.IsMono() && block.m_Preset.getLegPorta();
        bTaken = startVoice(block, settings, note, *pVoice, bFromOwn ? -1.0f : fPrevious, held.m_bAny, bFirst);
    } else if (const int i = findVoiceToKill(settings.m_ePriority, iSource, note.m_iContext, nullptr); i != -1) {
        pVoice = m_vUsedVoices[size_t(i)];
        bTaken = restartVoice(block, settings, note, *pVoice, held.m_bAny);
    }
    if (!pVoice || !bTaken) { // the note isn't heard
        m_aLastNotes[iSource + 1] = iPrevious;
        block.m_Audio.sendNoteOn(iSource, note.m_iNote, note.m_iVelocity, false);
        return bTaken;
    }

    if (settings.IsMono())
        for (QuasarVoice* pOther : m_vUsedVoices)
            if (pOther != pVoice && pOther->getSource() == iSource)
                pOther->kill();
    limitVoices(settings, note.m_iContext, held.m_pSame == pVoice ? nullptr : held.m_pSame);
    return true;
}

bool QuasarVoiceManager::startVoice(const EngineBlock& block, const SourceSettings& settings, const VoiceNote& note,
                                    QuasarVoice& voice, float fStartPitch, bool bLegato, bool bFirst)
{
    const NoteSteps steps = takeNoteSteps(settings.m_iSource + 1);
    const float fFrom = fStartPitch > 0.0f ? fStartPitch : voice.getPitch(), fTo = float(note.m_iNote);
    const float fGlide = settings.m_ePlayMode == kPlayLegato || fFrom == fTo ? 0.0f : settings.GlideTime(fFrom, fTo);
    voice.setAftertouch(0, m_fPressure); // the voice's last key may have been pressed harder
    voice.noteOn(block, note, { settings.m_iSource, bLegato, fGlide, fStartPitch, steps });
    if (!voice.isPlaying())
        return false;

    publishNote(block, voice); // first, because shared modulators may follow the note
    publishNoteSteps(block, note.m_iVelocity, steps);
    publishPolyphony(block);
    QuasarAudio& audio = block.m_Audio;
    // After silence, shared envelopes start over. Sequencers go on, and followers may still hear the last notes
    if (bFirst) {
        for (ModType eType : { kModAhdsr, kModMseg })
            std::fill_n(block.m_ppModValues[eType], kModInstances[eType] * kQuasarBlockPoints, 0.0f);
        audio.triggerGlobalAhdsrs(block, false);
        audio.advanceGlobalAhdsrs(block);
        audio.triggerGlobalMsegs(block);
        audio.advanceGlobalMsegs(block);
    }
    audio.triggerGlobalMods(block);
    return true;
}

bool QuasarVoiceManager::glideVoice(const EngineBlock& block, const SourceSettings& settings, const VoiceNote& note,
                                    QuasarVoice& voice, float fStartPitch)
{
    const float fGlide = settings.GlideTime(fStartPitch, float(note.m_iNote));
    if (!voice.setGlide(block, note.m_iNote, note.m_fPitchOffset, note.m_iOriginalKey, fGlide, note.m_iChannel))
        return false; // the voice keeps its old note
    voice.setKeyDown(note.m_bHeld);
    voice.setAftertouch(0, m_fPressure); // the voice's last key may have been pressed harder
    publishNote(block, voice);
    return true;
}

// For a note that comes while all voices sound: one of them leaves its old note and plays the new one from its
// beginning
bool QuasarVoiceManager::restartVoice(const EngineBlock& block, const SourceSettings& settings, const VoiceNote& note,
                                      QuasarVoice& voice, bool bLegato)
{
    if (!QuasarVoice::HasZone(block, settings.m_iSource, note.m_iNote, note.m_fPitchOffset))
        return false;
    voice.takeSources(block, note);
    voice.setGlide(block, note.m_iNote, note.m_fPitchOffset, note.m_iOriginalKey, 0.0f, note.m_iChannel);
    voice.restartTime(); // else the voice stays the oldest, and the next note takes it, too
    voice.setKeyDown(note.m_bHeld);
    voice.setAftertouch(0, m_fPressure);
    const NoteSteps steps = takeNoteSteps(settings.m_iSource + 1);
    voice.retrigger(block, note.m_iVelocity, note.m_iOffset, steps, bLegato, true);
    if (!voice.isPlaying())
        return false;
    publishNote(block, voice);
    publishNoteSteps(block, note.m_iVelocity, steps);
    block.m_Audio.triggerGlobalMods(block);
    return true;
}

// pFirst: the held voice that ends before all other held ones. May be null
void QuasarVoiceManager::limitVoices(const SourceSettings& settings, int iContext, QuasarVoice* pFirst)
{
    int iVoices = 0;
    for (const QuasarVoice* pVoice : m_vUsedVoices)
        iVoices += pVoice->isPlaying() && !pVoice->isKilled() && pVoice->getSource() == settings.m_iSource &&
                   pVoice->getContext() == iContext;
    for (; iVoices > settings.m_iLimit; --iVoices) {
        const int i = findVoiceToKill(settings.m_ePriority, settings.m_iSource, iContext, nullptr);
        if (i == -1)
            break;
        QuasarVoice* const pVoice = m_vUsedVoices[size_t(i)];
        (pVoice->isKeyDown() && pFirst && pFirst->isKeyDown() ? pFirst : pVoice)->kill();
    }
}

NoteSteps QuasarVoiceManager::noteSteps(int iSlot) const
{
    const auto Step = [&](StepCounter e) { return float(m_aSteps[iSlot][e]) / float(kStepCycles[e] - 1); };
    return { m_fNoteSpeed,     Step(kFlipFlop),  m_aSteps[iSlot][kFlipFlop2] > 1 ? 1.0f : 0.0f,
             Step(kSteppedA2), Step(kSteppedA3), Step(kSteppedA4),
             Step(kStepped4),  Step(kStepped8),  Step(kStepped16) };
}

NoteSteps QuasarVoiceManager::takeNoteSteps(int iSlot)
{
    const NoteSteps steps = noteSteps(iSlot);
    for (size_t i = 0; i < std::size(kStepCycles); ++i)
        m_aSteps[iSlot][i] = (m_aSteps[iSlot][i] + 1) % kStepCycles[i];
    return steps;
}

void QuasarVoiceManager::resetNoteSteppedAModulationSources(int iSlot)
{
    for (StepCounter e : { kSteppedA2, kSteppedA3, kSteppedA4 })
        m_aSteps[iSlot][e] = 0;
}

void QuasarVoiceManager::publishNoteSteps(const EngineBlock& block, int iVelocity, const NoteSteps& steps) const
{
    FillPoints(block.NoteProperty(kNoteVelocity), float(iVelocity) / 127.0f);
    FillPoints(block.NoteProperty(kNoteFlipFlop), steps.m_fFlipFlop);
    FillPoints(block.NoteProperty(kNoteFlipFlop2), steps.m_fFlipFlop2);
    FillPoints(block.NoteProperty(kNoteSteppedA2), steps.m_fSteppedA2);
    FillPoints(block.NoteProperty(kNoteSteppedA3), steps.m_fSteppedA3);
    FillPoints(block.NoteProperty(kNoteSteppedA4), steps.m_fSteppedA4);
    FillPoints(block.NoteProperty(kNoteStepped4), steps.m_fStepped4);
    FillPoints(block.NoteProperty(kNoteStepped8), steps.m_fStepped8);
    FillPoints(block.NoteProperty(kNoteStepped16), steps.m_fStepped16);
}

void QuasarVoiceManager::publishNote(const EngineBlock& block, const QuasarVoice& voice) const
{
    publishKey(block, voice.getNote(), voice.getPitchOffset());
}

void QuasarVoiceManager::publishKey(const EngineBlock& block, int iNote, float fPitchOffset) const
{
    const float fTuned = TunedKeyFollow(block.m_Preset, float(iNote) + fPitchOffset);
    FillPoints(block.NoteProperty(kNoteKeyFollowFixed), KeyFollow(iNote));
    FillPoints(block.NoteProperty(kNoteKeyFollow), KeyFollow(iNote));
    FillPoints(block.NoteProperty(kNoteKeyFollowPitchFixed), fTuned);
    FillPoints(block.NoteProperty(kNoteKeyFollowPitch), fTuned);
    FillPoints(block.NoteProperty(kNoteSpeed), m_fNoteSpeed);
    FillPoints(block.NoteProperty(kNoteHeld), 1.0f);
}

void QuasarVoiceManager::publishPolyphony(const EngineBlock& block) const
{
    int iMost = 0;
    if (block.m_bPerSource)
        for (int s = 0; s < kQuasarSources; ++s)
            iMost += block.m_Preset.isSourceOn(s) ? VoiceLimit(block.m_Preset, s) : 0;
    else
        iMost = VoiceLimit(block.m_Preset, -1);
    FillPoints(block.NoteProperty(kNotePolyphony),
               std::min(float(m_vUsedVoices.size()) / float(std::max(iMost, 1)), 1.0f));
}
}
