/*
 * Plays the recordings of one group's zones for a block, either as samples or as grains.
 * processGranular gathers the members and takes the mode from the first; playGranular works out
 * weights, volume and grain settings once, then goes through the layers, where playSample or the
 * source's grain cloud adds to one scratch bus. mixZone then takes that bus with the leading zone.
 * When the mode has just changed, playGranular runs twice in the block, once for each mode.
 */
#include "quasar/PresetInterface.h"
#include "quasar/audio/samples/AudioFile.h"
#include "quasar/audio/voice/BlockGains.h"
#include "quasar/audio/voice/QuasarVoice.h"
#include "quasar/audio/voice/SampleRegion.h"
#include "quasar/audio/zones/KAZoneInterface.h"
#include <algorithm>

// Samples of the zones that play: as a sampler has them, or in grains. Of sources that are morphed, the first one that
// has the element says which of the two, and its zone gives level and pan

namespace QuasarAudioLib2 {

static constexpr int kPoints = kQuasarBlockPoints;

void QuasarVoice::playSample(const Context& c, const SourceGroup& group, int iLayer, int iSource, ValuePair level,
                             const float* pVolume, const AudioFile& file, float* pLeft, float* pRight)
{
    QuasarPresetInterface& preset = c.m_Block.m_Preset;
    const ActiveZone& zone = m_aZones[iLayer][iSource];
    SamplePlayer::Settings settings;
    settings.m_pFile = &file;
    settings.m_pVolume = pVolume;
    float aHz[kPoints];
    recordingHz(iLayer, zone, aHz);
    // The settings keep a pointer to an array on the stack, so they hold good for this call alone.
    settings.m_pHz = aHz;
    settings.m_iRootKey = zone.m_iRootKey;
    settings.m_eLoop = zone.m_eLoop;
    settings.m_Level = level;
    settings.m_fPosition = zone.m_fStartTime;
    settings.m_bReverse = preset.isSamplerReversed(iSource);
    const ControlSignalRenderer* const pOwn = m_aSourceRenderers[iSource]; // the source's own controls, also in a morph
    ReadSampleRegion(preset, iSource, zone.m_iZone,
                     { pOwn[kSourcePosition].getLastValue(), pOwn[kSourceEnd].getLastValue() }, settings);
    // ReadSampleRegion must have filled in start and end by now. In a region from 1 to 5, position
    // 2 becomes 1 + 5 - 2 = 4.
    if (settings.m_bReverse != group.m_bReverse) // it goes the other way, so it begins as far from its own end
        settings.m_fPosition = settings.m_fStart + settings.m_fEnd - settings.m_fPosition;
    m_aGranular[iLayer].player(iSource).process(m_fSampleRate, settings, pLeft, pRight);
}

void QuasarVoice::processGranular(const Context& c, const SourceGroup& group)
{
    const VoiceSound& sound = c.m_Sound;
    SourceSet members;
    for (int s = 0; s < kQuasarSources; ++s)
        if (group.m_Members.m_aIn[s] && sound.m_aSources[s].m_bGranular && (!group.m_bMorphed || m_aZones[0][s].IsOn()))
            members.Add(s);
    if (!members.m_iCount)
        return;
    const VoiceSound::Source& first = sound.m_aSources[members.m_iFirst];
    // At time 0 there is no earlier sound to fade from, so a new note starts in its mode at full
    // gain.
    if (first.m_bSampler != first.m_bWasSampler && m_dTime > 0.0) { // the other mode takes over within a block
        playGranular(c, group, members, first.m_bWasSampler, kFadesOut);
        playGranular(c, group, members, first.m_bSampler, kFadesIn);
    } else {
        playGranular(c, group, members, first.m_bSampler, { 1.0f, 1.0f });
    }
}

void QuasarVoice::playGranular(const Context& c, const SourceGroup& group, const SourceSet& members, bool bSampler,
                               ValuePair fade)
{
    const VoiceSound& sound = c.m_Sound;
    const int iFirst = members.m_iFirst;
    const bool bAlone = members.m_iCount == 1;
    WeightPair weights = group.m_Envelope;
    if (group.m_bMorphed) {
        weights = morphWeights(c, group.m_Spectral, true);
        weights.m_Start.normalise(group.m_Members.m_aIn);
        weights.m_End.normalise(group.m_Members.m_aIn);
    }
    float aVolume[kPoints];
    const ValuePair level = weighByVolume(c, members, bSampler ? kSamplerVolume : kGranularVolume, weights, aVolume);

    GrainCloud::Settings grains;
    if (!bSampler) {
        const auto Mean = [&](SourceControl eControl) { return renderMean(c, members, weights, eControl).m_fEnd; };
        grains.m_pVolume = aVolume;
        // Rounds to between 1 and 8 taps: a control of 0.5 gives int(3.5 + 1.5) = 5, and 1 gives
        // int(8.5) = 8. Density goes from 1 to 10 in the same way. The sound's own limits then cap
        // both.
        grains.m_iTaps = std::min(int(7.0f * Mean(kGranularTaps) + 1.5f), sound.m_iMaxTaps);
        grains.m_fTapSpacing = Mean(kGranularTapSpacing);
        // Goes from 0.0029 at control 0 to 0.23 at 1, so a grain has some length even at the
        // lowest setting.
        grains.m_fSize = 0.2271f * Mean(kGranularSize) + 0.0029f;
        grains.m_iDensity = std::min(int(9.0f * Mean(kGranularDensity) + 1.5f), sound.m_iMaxGrains);
        grains.m_fRandomTime = Mean(kGranularRandomTime);
        grains.m_fRandomPan = Mean(kGranularRandomPan);
        grains.m_fStereoOffset = 2.0f * Mean(kGranularStereoOffset) - 1.0f;
        grains.m_bLegacy = sound.m_bLegacyGrains;
    }

    for (int iLayer = 0; iLayer < (group.m_bMorphed ? 1 : m_iLayers); ++iLayer) {
        const ActiveZone& first = m_aZones[iLayer][iFirst];
        if (!first.IsOn())
            continue;
        // Cleared once for the layer and not for each source, since the members of a morph add up
        // in it.
        clear(kBusScratch1);
        float* const pLeft = Left(kBusScratch1);
        float* const pRight = group.m_bStereo ? Right(kBusScratch1) : nullptr;
        for (int s = 0; s < kQuasarSources; ++s) {
            const ActiveZone& zone = m_aZones[iLayer][s];
            if (!members.m_aIn[s] || !zone.IsOn())
                continue;
            const AudioFile* const pFile = c.m_Block.m_Preset.getGranularData(s, zone.m_iZone);
            // A source without a recording, or with one of fewer than two frames, stays silent
            // while the others play on.
            if (!pFile || pFile->numFrames() < 2)
                continue;
            if (bSampler) {
                playSample(c, group, iLayer, s, weights[s], aVolume, *pFile, pLeft, pRight);
                continue;
            }
            grains.m_pFile = pFile;
            grains.m_pWindow = sound.m_aSources[s].m_pGrainWindow;
            grains.m_pOldWindow = sound.m_aSources[s].m_pOldGrainWindow;
            grains.m_bFollowWave = sound.m_aSources[s].m_bGrainsFollowWave;
            float aHz[kPoints];
            recordingHz(iLayer, zone, aHz);
            grains.m_pHz = aHz;
            grains.m_iRootKey = zone.m_iRootKey;
            // The leading zone says for all members whether they loop, and so also, below, whether
            // grains can be over. The loop itself is each zone's own.
            grains.m_eLoop = first.m_eLoop;
            grains.m_Level = weights[s];
            grains.m_fStart = zone.m_fStartTime;
            grains.m_fEnd = zone.m_fEndTime;
            grains.m_Loop = zone.m_Loop;
            grains.m_bLed = zone.m_Place.m_bLed;
            grains.m_bOver = first.m_eLoop == kLoopNone && zone.m_Place.m_dPlace > 1.0; // at 1, a hand may hold it
            if (grains.m_pWindow)
                m_aGranular[iLayer].cloud(s).process(m_fSampleRate, grains, pLeft, pRight, c.m_Block.m_Random);
        }

        // The fade is put on here, so when the mode changes both modes are rendered in full and
        // cross over in the mix.
        mixZone(c, group, kGranularElement, first, bAlone, members, weights, level, fade);
    }
}
}
