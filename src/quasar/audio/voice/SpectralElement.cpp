/*
 * Plays the spectral part of a group of sources, layer by layer. processSpectral picks the members
 * that are spectral, averages their controls by the morph weights, and for each layer starts the
 * players if needed, sets the pitches, runs the players for old and for new data into one scratch
 * bus, and mixes that. m_aSpectralPlays tells whether a layer's two players have been started;
 * stopSpectral clears it, so the next block with a zone there starts them afresh.
 */
#include "platform/Memory.h"
#include "quasar/ControlScales.h"
#include "quasar/PresetInterface.h"
#include "quasar/audio/engine/VoiceShared.h"
#include "quasar/audio/voice/BlockGains.h"
#include "quasar/audio/voice/QuasarVoice.h"
#include "quasar/audio/zones/KAZoneInterface.h"
#include <algorithm>
#include <bit>
#include <cmath>

// The spectra of a source's recordings, or of all that are morphed

namespace QuasarAudioLib2 {

// Only the players of the first layer are prepared, not those of the layers above it.
void QuasarVoice::prepareSpectra() const
{
    PrepareMemoryForWriting(&m_aSpectral[0], sizeof m_aSpectral[0]);
    PrepareMemoryForWriting(&m_aLegacySpectral[0], sizeof m_aLegacySpectral[0]);
}

// Stops this layer and those above it, so 0 stops the whole spectral part.
void QuasarVoice::stopSpectral(int iFirstLayer)
{
    for (int iLayer = iFirstLayer; iLayer < kLayers; ++iLayer)
        if (m_aSpectralPlays[iLayer]) {
            m_aSpectral[iLayer].stop();
            m_aLegacySpectral[iLayer].stop();
            m_aSpectralPlays[iLayer] = false;
        }
}

// Below the highest quality, sources begin one after the other, so that their frames aren't all computed in the same
// block. Those whose sounds begin sharply come first.
void QuasarVoice::startSpectral(const Context& c, int iLayer)
{
    bool aCounts[kQuasarSources] = {}, aSharp[kQuasarSources] = {}, bMorphed = false;
    unsigned uCount = 0;
    // At quality 4 nothing is counted, so no source waits.
    for (int s = 0; s < kQuasarSources && c.m_Sound.m_iQuality != 4; ++s) {
        const VoiceSound::Source& source = c.m_Sound.m_aSources[s];
        // Of the morphed sources only the first that qualifies is counted, and the others get no
        // wait of their own.
        const ActiveZone& zone = m_aZones[iLayer][s];
        if (!zone.IsOn() || !source.m_bOn || !source.m_bSpectral || source.m_Spectral.m_iMode != 0 ||
            (source.m_bMorphed && bMorphed))
            continue;
        bMorphed |= source.m_bMorphed;
        aCounts[s] = true;
        ++uCount;
        const auto pData = c.m_Block.m_Preset.getZoneSpectralData(s, zone.m_iZone);
        aSharp[s] = pData && pData->analysisFileFlag;
    }
    int aWaits[kQuasarSources] = {}, iWait = 0;
    // The first pass hands out the shortest waits to the sharp sources. Rounding the count up to a
    // power of two keeps the waits even: three sources get 0, 128 and 256.
    for (const bool bSharp : { true, false })
        for (int s = 0; s < kQuasarSources; ++s)
            if (aCounts[s] && aSharp[s] == bSharp) {
                aWaits[s] = iWait;
                iWait += 512 / int(std::bit_ceil(uCount));
            }
    m_aSpectral[iLayer].reset(aWaits);
    m_aLegacySpectral[iLayer].reset();
    m_aSpectralPlays[iLayer] = true;
}

// Gives each source in settings the frequency at which its spectrum is to sound. Without a morph
// they all follow the master's zone; in a morph each uses its own zone. processSpectral calls it
// only for layers in which the master's zone is on.
void QuasarVoice::spectralPitches(const Context& c, const SourceGroup& group, const SourceSet& members, int iMaster,
                                  int iLayer, SpectralSettings& settings) const
{
    const ActiveZone* const pZones = m_aZones[iLayer];
    QuasarPresetInterface& preset = c.m_Block.m_Preset;
    if (!c.m_Sound.m_aSources[iMaster].m_Spectral.m_bKeyTrack) {
        const float fNote = sourceNote(pZones[iMaster], 0, 4, 0.0f); // a recording as it is, in any tuning
        const float fHz = HzOfNote(fNote);
        for (auto& source : settings.m_aSources)
            source.m_fHz = fHz;
        return;
    }
    // In a morph, each source is moved from its root key to the common pitch between the sources
    float fWeights = 0.0f;
    for (int s = 0; s < kQuasarSources; ++s)
        fWeights += members.m_aIn[s] && pZones[s].IsOn() ? group.m_Pitch.m_End[s] : 0.0f;
    // A single spectral member can still be part of a pitch morph with sources that aren't
    // spectral. Its pitch weight then differs from 1.
    const bool bMorphs =
        (members.m_iCount > 1 || group.m_Pitch.m_End[iMaster] != 1.0f) && !c.m_Sound.m_bLegacyMorph && fWeights != 0.0f;
    for (int s = 0; s < kQuasarSources; ++s) {
        const ActiveZone& zone = pZones[bMorphs ? s : iMaster];
        if (!zone.IsOn())
            continue;
        // Spectra have the pitch that was found in the recording, but it may have been edited since. The common pitch
        // of a morph follows the edited one already
        float fOffset = bMorphs ? m_aPitchOffsets[iLayer][4]
                                : zone.m_fCorrection + ownTune(iLayer, pZones[s].IsOn() ? pZones[s] : zone);
        const int iSource = bMorphs ? s : iMaster;
        const Envelope* const pPitch = preset.getZonePitchOffset(iSource, zone.m_iZone);
        const Envelope* const pFound = preset.getZoneOriginalPitchOffset(iSource, zone.m_iZone);
        // Both curves are needed, as only their difference says how far the pitch was edited. If
        // 0.5 semitones were found and the edited curve is at 0 there, the spectrum has to go down
        // by 0.5.
        if (pPitch && pFound && !pPitch->empty() && !pFound->empty())
            fOffset +=
                (bMorphs ? 0.0f : zone.PitchAt(*pPitch, zone.m_fEndTime)) - zone.PitchAt(*pFound, zone.m_fEndTime);
        // Offsets are in semitones: with a layer at 220 Hz, an offset of 12 gives 440 Hz.
        settings.m_aSources[s].m_fHz = m_aLayerHz[iLayer][4] * std::exp2(fOffset / 12.0f);
    }
}

void QuasarVoice::processSpectral(const Context& c, const SourceGroup& group)
{
    const VoiceSound& sound = c.m_Sound;
    SourceSet members;
    for (int s = 0; s < kQuasarSources; ++s)
        if (group.m_Members.m_aIn[s] && sound.m_aSources[s].m_bSpectral)
            members.Add(s);
    if (!members.m_iCount)
        return;
    const int iFirst = members.m_iFirst;        // the source whose effects hold
    const int iMaster = firstWithZone(members); // its mode holds, and its zone's duration, pitch, volume and pan
    const bool bAlone = members.m_iCount == 1;

    WeightPair weights = group.m_Envelope, shares = weights;
    // Two sets of weights are needed. weights is normalised with all members of the group and
    // serves the controls, the levels and old data; shares keeps only the spectral members and
    // serves new data.
    if (group.m_bMorphed) {
        weights = shares = morphWeights(c, group.m_Spectral, true);
        weights.m_Start.normalise(group.m_Members.m_aIn);
        weights.m_End.normalise(group.m_Members.m_aIn);
        shares.m_Start.keep(members.m_aIn);
        shares.m_End.keep(members.m_aIn);
    }

    SpectralSettings settings;
    // Only the value at the block's end is taken, so these controls have one value for the whole
    // block.
    const auto Mean = [&](int iControl) { return renderMean(c, members, weights, SourceControl(iControl)).m_fEnd; };
    settings.m_fLowCutHz = HzOfControl(Mean(kSpectralLowCut));
    // Frequencies above half the sample rate can't occur, so at 48000 Hz the cut is at most 24000
    // Hz.
    settings.m_fHighCutHz = std::min(HzOfControl(Mean(kSpectralHighCut)), 0.5f * m_fSampleRate);
    settings.m_fCurveShift = Mean(kSpectralCurveShift);
    for (int i = 0; i < 2; ++i) {
        settings.m_aEffects[i] = sound.m_aSources[iFirst].m_Spectral.m_aEffects[i];
        // Each effect has four controls in a row, so the third one of the second effect is
        // kSpectralEffect1 + 6. They aren't computed for an effect that is off.
        for (int k = 0; k < 4 && settings.m_aEffects[i]; ++k)
            settings.m_aaEffectParams[i][k] = Mean(kSpectralEffect1 + 4 * i + k);
    }
    settings.m_bNoise = sound.m_aSources[iMaster].m_Spectral.m_iMode == 1;
    settings.m_bLegacyNoiseGain = sound.m_aSources[iFirst].m_Spectral.m_bLegacyNoiseGain;
    settings.m_bLegacyGain = sound.m_bLegacySpectralGain;
    settings.m_bNarrow = sound.m_iQuality == 0;
    settings.m_fTempo = c.m_Block.m_fTempo;

    const ValuePair level = weighByVolume(c, members, kSpectralVolume, weights, settings.m_aLevels);

    // A morphed group sounds in the first layer only.
    for (int iLayer = 0; iLayer < (group.m_bMorphed ? 1 : m_iLayers); ++iLayer) {
        const ActiveZone* const pZones = m_aZones[iLayer];
        if (!pZones[iMaster].IsOn())
            continue;
        // Players are started when the layer is first needed, after its zones are known, because
        // the waits depend on them.
        if (!m_aSpectralPlays[iLayer])
            startSpectral(c, iLayer);
        QuasarPresetInterface& preset = c.m_Block.m_Preset;
        settings.m_bOver = isOver(c, iLayer, iMaster, pZones[iMaster].m_fStartTime);
        spectralPitches(c, group, members, iMaster, iLayer, settings);
        settings.m_pFormants = formants(iLayer);
        // Needs the formants from the line above, and more than one spectral member.
        settings.m_bAutoGain = !bAlone && sound.m_bMorphAutoGain && settings.m_pFormants;

        // Spectra of old versions are played as they were then
        std::shared_ptr<const ZoneSpectralData> apData[kQuasarSources];
        // Members whose zone is on in this layer; the mix below needs them, even those without
        // analysed data.
        SourceSet present;
        int aFirst[2] = { -1, -1 }; // of today's, of old ones
        for (int s = 0; s < kQuasarSources; ++s) {
            SpectralSettings::Source& source = settings.m_aSources[s];
            source.m_fTimeStart = pZones[s].m_fStartTime;
            source.m_fTimeEnd = pZones[s].m_fEndTime;
            if (!members.m_aIn[s] || !pZones[s].IsOn())
                continue;
            present.Add(s);
            source.m_pCurve = sound.m_aSources[s].m_Spectral.m_pCurve;
            source.m_iRootKey = pZones[s].m_iRootKey;
            apData[s] = preset.getZoneSpectralData(s, pZones[s].m_iZone);
            // legacyMode serves as an index here, 0 for today's data and 1 for old. The first
            // source of each kind is passed to its player, and -1 means that this player has
            // nothing to do.
            if (apData[s] && aFirst[apData[s]->legacyMode] == -1)
                aFirst[apData[s]->legacyMode] = s;
        }

        if (aFirst[0] == -1 && aFirst[1] == -1)
            continue; // nothing was analysed
        // Cleared once for both kinds, since their players get the same buffers one after the
        // other. Clearing between them would lose the old spectra.
        clear(kBusScratch1);
        float* const pLeft = Left(kBusScratch1);
        float* const pRight = group.m_bStereo ? Right(kBusScratch1) : nullptr;
        for (const bool bLegacy : { true, false }) {
            if (aFirst[bLegacy] == -1)
                continue;
            for (int s = 0; s < kQuasarSources; ++s) {
                const ValuePair share = bLegacy ? weights[s] : shares[s];
                SpectralSettings::Source& source = settings.m_aSources[s];
                // A plain pointer into data that apData holds, which lives only for this layer. It
                // is set anew before each player runs, and is null for sources of the other kind,
                // so no source is played twice.
                source.m_pData = apData[s] && apData[s]->legacyMode == bLegacy ? apData[s].get() : nullptr;
                source.m_fWeightStart = share.m_fStart;
                source.m_fWeightEnd = share.m_fEnd;
            }
            // Generic, because the two kinds of player are different classes that take the same
            // arguments.
            const auto Process = [&](auto& voice) {
                voice.process(aFirst[bLegacy], settings, m_fSampleRate, m_Shared.m_SpectralWork, pLeft, pRight,
                              c.m_Block.m_Random);
            };
            if (bLegacy)
                Process(m_aLegacySpectral[iLayer]);
            else
                Process(m_aSpectral[iLayer]);
        }

        mixZone(c, group, kSpectralElement, pZones[iMaster], bAlone, present, weights, level);
    }
}

// Shows the lowest layer in which the source plays. Without one, the result is null and iBins is
// 0.
const float* QuasarVoice::getSpectralDisplayData(int iSource, int& iBins)
{
    for (int iLayer = 0; iLayer < kLayers; ++iLayer) {
        if (!m_aSpectralPlays[iLayer] || !m_aZones[iLayer][iSource].IsOn())
            continue;
        const float* const pOld = m_aLegacySpectral[iLayer].getSpectralDisplayData(iSource, iBins);
        // iBins was just set by the old player. If that has nothing to show, today's player is
        // asked and sets it again.
        return iBins ? pOld : m_aSpectral[iLayer].getSpectralDisplayData(iSource, iBins);
    }
    iBins = 0;
    return nullptr;
}
}
