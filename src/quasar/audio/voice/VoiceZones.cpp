/*
 * Chooses the zones that sound for a note and keeps them up to date until they are gone.
 * activateZones runs for the start of a note and again for its release, whose zones go into
 * further layers behind those that play. Each layer has one slot per source, so m_aZones is
 * indexed by layer, then by source. In each block followZones adapts the slots to edits of the
 * preset before the sound is made, and advanceZoneFades moves their gains on afterwards. Questions
 * about groups go through forLiveZones.
 */
#include "quasar/PresetInterface.h"
#include "quasar/audio/engine/QuasarAudio.h"
#include "quasar/audio/engine/VoiceShared.h"
#include "quasar/audio/voice/QuasarVoice.h"
#include "quasar/audio/zones/KAZoneGroup.h"
#include "quasar/audio/zones/KAZoneInterface.h"
#include <algorithm>
#include <cmath>
#include <utility>

// Which zones a note plays

namespace QuasarAudioLib2 {

void QuasarVoice::clearZone(ActiveZone& zone)
{
    // The reference moves to the shared list of retired zones, so the zone isn't destroyed here,
    // even if this voice was its last holder.
    if (zone.m_pZone)
        m_Shared.m_RetiredZones.Add(std::move(zone.m_pZone));
    zone = {};
}

// Zones are chosen by the key after coarse tuning, as that is set and as performance controls move it
static float CoarseTune(const EngineBlock& block, QuasarParamID id)
{
    const ControlSignal& signal = *block.m_Preset.getCSParamValue(id);
    float fValue = signal.m_fValue;
    // A depth of 0.5 is neutral. With a control at 1 and a depth of 0.5625, the value rises by
    // 0.125, which ZoneKey turns into 12 semitones. Modulators of other kinds have no say in the
    // choice.
    for (int i = 0; i < signal.m_uNumModulators; ++i)
        if (signal.isSlotActive(i) && signal.getSlotSelector(i) == kModPerform)
            fValue += block.m_Audio.getPerformControl(signal.getSlotId(i)) * 2.0f * (signal.getSlotDepth(i) - 0.5f);
    return std::clamp(fValue, 0.0f, 1.0f);
}

static int ZoneKey(const EngineBlock& block, int iSource, int iNote, float fPitchOffset)
{
    // Each of the two tunings rests at 0.5, hence the 1 that is taken off. If they are 0.625 and
    // 0.5, note 60 looks for zones at key 72. Fractions are rounded to the nearest key, and the
    // key stays within 0 to 127.
    const float fTune =
        96.0f * (CoarseTune(block, kTuneCrs) + CoarseTune(block, kATunCrs + iSource) - 1.0f) + fPitchOffset;
    return std::clamp(iNote + int(std::floor(fTune + 0.5f)), 0, 127);
}

bool QuasarVoice::HasZone(const EngineBlock& block, int iSource, int iNote, float fPitchOffset)
{
    QuasarPresetInterface& preset = block.m_Preset;
    // With -1, the sources that are on are searched. A source that is named is searched whether it
    // is on or not.
    for (int s = 0; s < kQuasarSources; ++s)
        if ((iSource == -1 ? preset.isSourceOn(s) : s == iSource) &&
            preset.hasMatchingZone(s, ZoneKey(block, s, iNote, fPitchOffset)))
            return true;
    return false;
}

bool QuasarVoice::OnlySwitches(const EngineBlock& block, int iSource, int iNote, float fPitchOffset)
{
    // The keyswitch is compared with the note as played, while HasZone moves the note by the
    // tuning first. So a key may switch and sound at once, and then the answer is false.
    for (int s = 0; s < kQuasarSources; ++s)
        if ((iSource == -1 || iSource == s) && block.m_Preset.hasMatchingKeyswitch(s, iNote))
            return !HasZone(block, iSource, iNote, fPitchOffset);
    return false;
}

// Where a zone fades in or out, its outermost key or velocity is silent: presets rely on it
static float XFadeGain(const KAZoneInterface& zone, int iKey, int iVelocity)
{
    // With a width of 4, the outermost key gives 0, the next one 0.25, and from the fourth inwards
    // it is 1. A width of 0 gives 1 everywhere. The caller has checked the range, so the distances
    // aren't negative. Note that getFadeTop belongs to the lowest velocity and getFadeBottom to
    // the highest.
    const auto Edge = [](int iInside, int iWidth) { return iInside < iWidth ? float(iInside) / float(iWidth) : 1.0f; };
    const float fGain =
        Edge(iKey - zone.getLoKey(), zone.getFadeLeft()) * Edge(zone.getHiKey() - iKey, zone.getFadeRight()) *
        Edge(iVelocity - zone.getLoVel(), zone.getFadeTop()) * Edge(zone.getHiVel() - iVelocity, zone.getFadeBottom());
    // The curve bends the product of the four edges, not each edge: 0.5 becomes about 0.71.
    return zone.getFadeMode() ? std::sin(fGain * 1.5707964f) : fGain;
}

void QuasarVoice::activateZones(const EngineBlock& block, bool bRelease)
{
    QuasarPresetInterface& preset = block.m_Preset;
    if (!bRelease) {
        for (auto& aLayer : m_aZones)
            for (ActiveZone& zone : aLayer)
                clearZone(zone);
        m_iLayers = 0;
        NoiseTable aNoises[kQuasarSources];
        for (int s = 0; s < kQuasarSources; ++s) {
            aNoises[s] = VoiceSound::ReadNoise(preset, s);
            const auto pManager = block.m_Audio.getKeyswitchManager(s);
            // The keyswitches are kept as they are when the note begins. A release doesn't read
            // them again, so its zones are matched by the same state.
            m_aKeyswitches[s] = { pManager->getPerformKeyswitch(), pManager->getLastKeyswitch(),
                                  block.m_pKeyswitches[s] };
        }
        m_Analog.reset(m_fSampleRate, aNoises, block.m_Random);
    }
    // This is 0 for a new note. For a release it is the first layer behind those in use, so
    // nothing that plays is overwritten.
    const int iFirstLayer = m_iLayers;
    stopSpectral(iFirstLayer);
    const auto eTrigger = KAZoneTrigger(
        bRelease ? int(kTriggerRelease) : kTriggerNoteStart | (m_bLegato ? kTriggerLegatoNote : kTriggerFirstNote));

    for (int s = 0; s < kQuasarSources; ++s) {
        if ((m_iSource != -1 && m_iSource != s) || !m_aTriggered[s] || !preset.isSourceOn(s) ||
            !(preset.isAdditiveOn(s) || preset.isSpectralOn(s) || preset.isGranularOn(s) || preset.isVAOn(s) ||
              preset.isNoiseOn(s)))
            continue;

        // Zones that were started by a note fade out while the release zones come in. With 50 fade
        // blocks, the step is -0.02 per block. Zones without a fade time in their group are left
        // as they are.
        if (bRelease)
            for (int iLayer = 0; iLayer < iFirstLayer; ++iLayer) {
                ActiveZone& zone = m_aZones[iLayer][s];
                if (!zone.IsOn() || zone.m_iFadeBlocks < 1)
                    continue;
                const auto& pGroup = zone.m_pZone->getGroup();
                if (pGroup && (pGroup->m_eTrigger & (kTriggerNoteStart | kTriggerFirstNote | kTriggerLegatoNote)))
                    zone.m_fFadeStep = -1.0f / float(zone.m_iFadeBlocks);
            }

        const int iKey = ZoneKey(block, s, m_iNote, m_fPitchOffset);
        int iLayer = iFirstLayer;
        // Each source fills the layers from the first one on by itself, so sources with 3 zones
        // and 1 zone take 3 layers, two of which have one slot in use. Zones that match once
        // kLayers is reached are dropped.
        for (int z = 0, iZones = preset.getNumZones(s); z < iZones && iLayer < kLayers; ++z) {
            std::shared_ptr<KAZoneInterface> pZone = preset.getZone(s, z);
            if (!pZone || !pZone->isInKeyAndVelocityRange(iKey, m_iVelocity))
                continue;
            const auto& pGroup = pZone->getGroup() ? pZone->getGroup() : pZone->getFallbackGroup();
            if (pGroup && pGroup->matches(iKey, eTrigger, m_aKeyswitches[s].m_iValue, &m_aKeyswitches[s])) {
                // The slot may have served an earlier note, so the elements are reset for it
                // before the new zone moves in. The layer number is raised only in the last of
                // these calls.
                m_aGranular[iLayer].reset(s);
                m_aAdditive[iLayer].reset(s);
                m_aFormants[iLayer].reset(s);
                fillZone(block, m_aZones[iLayer++][s], s, z, std::move(pZone), iKey, bRelease);
            }
        }
        m_iLayers = std::max(m_iLayers, iLayer);
    }
    // A release that finds no zones stops the voice only if no earlier layer is left either.
    if (m_iLayers == 0)
        stopPlaying();
}

// How far a recording lies beside its root key. An import tunes its zone to make up for that, so the fine tuning tells
// it where no analysis was kept
static float CentsBeside(QuasarPresetInterface& preset, int iSource, int iZone, float fFineTune)
{
    // A kept analysis goes first. Without one, but with granular data, a zone tuned up by 0.25
    // semitones is taken to lie 25 cents below its root key. With neither, the answer is 0.
    const Envelope* const pPitch = preset.getZoneOriginalPitchOffset(iSource, iZone);
    if (pPitch && !pPitch->empty())
        return preset.getZoneAnalysisCents(iSource, iZone);
    return preset.getGranularData(iSource, iZone) ? -100.0f * fFineTune : 0.0f;
}

void QuasarVoice::fillZone(const EngineBlock& block, ActiveZone& active, int iSource, int iZone,
                           std::shared_ptr<KAZoneInterface> pZone, int iKey, bool bRelease)
{
    // The reference to the zone stays valid until the end because pZone is moved into the slot in
    // the last line.
    clearZone(active);
    const KAZoneInterface& zone = *pZone;
    active.m_iZone = iZone;
    active.m_iRootKey = zone.getRootKey();
    active.m_iAnalysisPitch = block.m_Preset.getZoneAdditiveAnalysisPitch(iSource, iZone);
    active.m_fFineTune = 2.0f * (zone.getFineTune() - 0.5f);
    active.m_fTune = active.m_fFineTune + 96.0f * (zone.getCoarseTune() - 0.5f);
    active.m_fBeside = 0.01f * CentsBeside(block.m_Preset, iSource, iZone, active.m_fFineTune);
    active.m_fXFade = XFadeGain(zone, iKey, m_iVelocity);
    // Seconds become whole blocks, rounded to the nearest. Only the zone's own group counts here,
    // not the fallback group that may have let it match.
    if (zone.getGroup())
        active.m_iFadeBlocks = int(zone.getGroup()->m_fFadeTime * m_fSampleRate / float(kQuasarBlock) + 0.5f);
    // A release zone rises from 0 to 1 over its fade blocks. With 0 blocks it gets no fade, which
    // also avoids the division by 0.
    if (bRelease && active.m_iFadeBlocks) {
        active.m_fFade = 0.0f;
        active.m_fFadeStep = 1.0f / float(active.m_iFadeBlocks);
    }
    // prepareSources makes a zone wait only if this is set, so the zones of a release begin at
    // once.
    active.m_bWaits = !bRelease;
    active.m_Place.m_dDirection = block.m_Preset.isSamplerReversed(iSource) ? -1.0 : 1.0;
    active.m_pZone = std::move(pZone);
}

// The list may have changed since the last block
void QuasarVoice::followZones(QuasarPresetInterface& preset)
{
    bool bDeleted = false;
    for (int iLayer = 0; iLayer < m_iLayers; ++iLayer)
        for (int s = 0; s < kQuasarSources; ++s) {
            ActiveZone& zone = m_aZones[iLayer][s];
            // The answer is the new index of the zone. An index behind the end of the list marks a
            // deleted zone, which is killed and so fades out instead of breaking off. With -1, the
            // slot takes the zone that now stands at the old index, if there is one, and the
            // former one is retired.
            const int iFound = zone.IsOn() ? preset.followZone(s, zone.m_iZone, zone.m_pZone) : zone.m_iZone;
            if (iFound == zone.m_iZone)
                continue;
            if (iFound != -1) {
                zone.m_iZone = iFound;
                if (iFound >= preset.getNumZones(s))
                    bDeleted = zone.m_bKilled = true;
            } else if (auto pZone = preset.getZone(s, zone.m_iZone)) {
                m_Shared.m_RetiredZones.Add(std::exchange(zone.m_pZone, std::move(pZone)));
            }
        }
    if (!bDeleted)
        return;
    bool bPlays = false;
    forLiveZones([&](int, int) { return bPlays = true; });
    if (!bPlays) // a later key would get a voice without zones
        kill();
}

// At the end of each block
void QuasarVoice::advanceZoneFades(int iSource)
{
    bool bCleared = false;
    for (int iLayer = 0; iLayer < m_iLayers; ++iLayer) {
        ActiveZone& zone = m_aZones[iLayer][iSource];
        if (zone.m_fFadeStep == 0.0f && !zone.m_bKilled)
            continue;
        zone.m_fFade += zone.m_fFadeStep;
        // A fade that has arrived stops at 0 or 1. A zone that faded to 0 isn't cleared by this:
        // only a kill empties the slot.
        if (zone.m_fFade <= 0.0f || zone.m_fFade >= 1.0f) {
            zone.m_fFade = std::clamp(zone.m_fFade, 0.0f, 1.0f);
            zone.m_fFadeStep = 0.0f;
        }
        if (zone.m_bKilled) {
            zone.m_fKillGain -= killStep();
            if (zone.m_fKillGain <= 0.0f) {
                clearZone(zone);
                bCleared = true;
            }
        }
    }
    if (!bCleared)
        return;
    const auto IsEmpty = [](const ActiveZone* pLayer) {
        return std::none_of(pLayer, pLayer + kQuasarSources, [](const ActiveZone& zone) { return zone.IsOn(); });
    };
    // Empty layers are removed from the end only, so the others keep their numbers. If layers 0
    // and 2 of three are in use, all three stay, and once layer 2 is empty too, one is left.
    while (m_iLayers && IsEmpty(m_aZones[m_iLayers - 1]))
        --m_iLayers;
}

// How many zones of a group play is up to the voice manager

// Calls with layer and source, until the answer is true
template <class F> void QuasarVoice::forLiveZones(F&& call) const
{
    for (int iLayer = 0; iLayer < m_iLayers; ++iLayer)
        for (int s = 0; s < kQuasarSources; ++s)
            if (m_aZones[iLayer][s].IsLive() && call(iLayer, s))
                return;
}

int QuasarVoice::getActiveGroupsWithPoly(const KAZoneGroup** ppGroups) const
{
    // A group is listed once for each of its live zones, so the array needs room for m_iLayers *
    // kQuasarSources entries. Groups with a polyphony of 0 are left out.
    int iCount = 0;
    forLiveZones([&](int iLayer, int s) {
        const KAZoneGroup* const pGroup = m_aZones[iLayer][s].m_pZone->getGroup().get();
        if (pGroup && pGroup->m_iPolyphony != 0)
            ppGroups[iCount++] = pGroup;
        return false;
    });
    return iCount;
}

bool QuasarVoice::hasLiveZone() const
{
    bool bFound = false;
    forLiveZones([&](int, int) { return bFound = true; });
    return bFound;
}

bool QuasarVoice::hasActiveZoneWithinGroup(const KAZoneGroup* pGroup) const
{
    bool bFound = false;
    // Groups are compared by address, so a null pointer finds zones that have no group of their
    // own.
    forLiveZones([&](int iLayer, int s) { return bFound = m_aZones[iLayer][s].m_pZone->getGroup().get() == pGroup; });
    return bFound;
}

void QuasarVoice::killVoiceZoneWithinGroup(const KAZoneGroup* pGroup)
{
    forLiveZones([&](int iLayer, int s) {
        // The search ends at the first match, so each call kills one zone. It fades by killStep in
        // the following blocks before advanceZoneFades clears its slot.
        ActiveZone& zone = m_aZones[iLayer][s];
        return zone.m_bKilled = zone.m_pZone->getGroup().get() == pGroup;
    });
}

int QuasarVoice::getFirstActiveZoneWithinSource(int iSource) const
{
    // Answers with the index in the zone list of the source, not with a layer. -1 means that none
    // is live.
    for (int iLayer = 0; iLayer < m_iLayers; ++iLayer)
        if (m_aZones[iLayer][iSource].IsLive())
            return m_aZones[iLayer][iSource].m_iZone;
    return -1;
}
}
