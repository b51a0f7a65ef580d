/*
 * Plays a single zone as a preview, through the sound engines that are switched on for its source.
 * noteOn and noteOff just publish a note, and process picks it up at the next block. There start
 * prepares the engines, move finds the stretch of the zone for this block, and the play functions
 * add their sound to a buffer that is faded and mixed into the output. m_fReleased steers the end:
 * it is negative while the note is held, then counts the seconds since the release.
 */
#include "quasar/audio/engine/QuasarPreviewVoice.h"
#include "dsp/Units.h"
#include "quasar/ElementModes.h"
#include "quasar/ParamIDs.h"
#include "quasar/PresetInterface.h"
#include "quasar/audio/engine/EngineBlock.h"
#include "quasar/audio/engine/VoiceShared.h"
#include "quasar/audio/samples/AudioFile.h"
#include "quasar/audio/samples/ZoneData.h"
#include "quasar/audio/voice/SampleRegion.h"
#include <algorithm>
#include <cmath>

namespace QuasarAudioLib2 {

static constexpr float kRelease = 0.005f; // seconds

void QuasarPreviewVoice::noteOn(int iSource, int iZone, float fNote, int iVelocity)
{
    // Velocity moves the gain between 0.5 and 1, so soft previews stay audible: 0 gives 0.5, 64
    // about 0.75 and 127 gives 1.
    m_Notes.Publish({ true, iSource, iZone, fNote, 0.5f + 0.5f * float(iVelocity) / 127.0f });
}

// process looks at m_bOn of the published note and starts the fade when it isn't set.
void QuasarPreviewVoice::noteOff() { m_Notes.Publish({}); }

void QuasarPreviewVoice::reset(float fSampleRate)
{
    m_fSampleRate = fSampleRate;
    m_Notes.Latest(); // forgets notes from before the reset
    stop();
}

void QuasarPreviewVoice::stop()
{
    // The exchange lets the spectral voices stop once; further calls do nothing.
    if (std::exchange(m_bPlays, false)) {
        m_Spectral.stop();
        m_LegacySpectral.stop();
    }
}

void QuasarPreviewVoice::start(QuasarPresetInterface& preset)
{
    stop();
    const int s = m_Note.m_iSource, z = m_Note.m_iZone;
    // stop has cleared m_bPlays, so with an invalid zone the voice simply stays silent.
    if (z < 0 || z >= preset.getNumZones(s))
        return;
    // Both settings rest at 0.5. In semitones, a fine tune of 0.75 adds 0.5, and a coarse tune of
    // 0.625 adds 12.
    const float fTune = 2.0f * (preset.getZoneFineTune(s, z) - 0.5f) + 96.0f * (preset.getZoneCoarseTune(s, z) - 0.5f);
    m_fHz = HzOfNote(m_Note.m_fNote + fTune);
    m_Place = {};
    m_fReleased = -1.0f;
    m_bPlays = m_bFirstBlock = true;
    m_Granular.reset(s);
    m_Additive.reset(s);
    static constexpr int kAtOnce[kQuasarSources] = {};
    // Both spectral voices are made ready, as the data of the zone decides only in playSpectra
    // which of them plays.
    m_Spectral.reset(kAtOnce);
    m_LegacySpectral.reset();
}

bool QuasarPreviewVoice::move(Sound& sound)
{
    QuasarPresetInterface& preset = sound.m_Preset;
    const int s = m_Note.m_iSource, z = m_Note.m_iZone;
    // The preset may lose zones while the note sounds, so the index is checked in each block. On
    // false, process stops the voice.
    const WarpPoints* const pMarkers = z < preset.getNumZones(s) ? preset.getZoneWarpMarkers(s, z) : nullptr;
    if (!pMarkers || pMarkers->maxX() <= pMarkers->minX())
        return false;
    // Motion is described for all sources, but only the zone's own gets markers and a weight, and
    // only its results are read below.
    SourceMotion motion;
    motion.m_apMarkers[s] = pMarkers;
    motion.m_aWeights[s] = 1.0f;
    motion.m_eLoop = LoopMode(preset.getZoneLoopMode(s, z));
    motion.m_iLoopStart = preset.getZoneLoopStartMarker(s, z);
    motion.m_iLoopEnd = preset.getZoneLoopEndMarker(s, z);
    motion.m_dSpeed = 1.0;
    motion.m_bReverse = preset.isSamplerReversed(s);
    // True just once after start.
    motion.m_bFirstBlock = std::exchange(m_bFirstBlock, false);
    float aStart[kQuasarSources], aEnd[kQuasarSources];
    ValuePair aLoops[kQuasarSources];
    updateUnitSourceTimes(motion, m_fSampleRate, m_Place, aStart, aEnd, aLoops);
    sound.m_fStart = aStart[s];
    sound.m_fEnd = aEnd[s];
    sound.m_Loop = aLoops[s];
    // Samplers end by themselves; all others would stand still there
    const bool bSampler = preset.isGranularOn(s) && preset.getGranularMode(s) == kGranularSampler;
    const bool bAtEnd = motion.m_bReverse ? m_Place.m_dPlace <= 0.0 : m_Place.m_dPlace >= 1.0;
    // Begins the fade, and only if none is running: setting it to 0 again and again would hold the
    // gain at 1.
    if (bAtEnd && motion.m_eLoop == kLoopNone && !bSampler && m_fReleased < 0.0f)
        m_fReleased = 0.0f;
    return true;
}

void QuasarPreviewVoice::playSample(const Sound& sound)
{
    const int s = m_Note.m_iSource, z = m_Note.m_iZone;
    QuasarPresetInterface& preset = sound.m_Preset;
    const AudioFile* const pFile = preset.getGranularData(s, z);
    if (!pFile)
        return;
    // The players read volume and pitch as points. The arrays stand outside the lambda because the
    // settings keep pointers to them until process is done.
    float aVolume[kQuasarBlockPoints], aHz[kQuasarBlockPoints];
    FillPoints(aVolume, m_Note.m_fGain);
    FillPoints(aHz, m_fHz);
    const auto set = [&](SampleSettings& settings) {
        settings.m_pFile = pFile;
        settings.m_pVolume = aVolume;
        settings.m_pHz = aHz;
        settings.m_iRootKey = preset.getZoneKey(s, z);
        settings.m_eLoop = LoopMode(preset.getZoneLoopMode(s, z));
    };
    if (preset.getGranularMode(s) == kGranularSampler) {
        SamplePlayer::Settings settings;
        set(settings);
        settings.m_fPosition = sound.m_fStart;
        settings.m_bReverse = preset.isSamplerReversed(s);
        ReadSampleRegion(preset, s, z, { 0.0f, 1.0f }, settings);
        m_Granular.player(s).process(m_fSampleRate, settings, sound.m_pLeft, sound.m_pRight);
        return;
    }
    GrainCloud::Settings settings;
    set(settings);
    settings.m_pWindow = preset.getGranularParams(s);
    settings.m_bFollowWave = preset.doGrainsFollowWave(s);
    settings.m_fStart = sound.m_fStart;
    settings.m_fEnd = sound.m_fEnd;
    settings.m_Loop = sound.m_Loop;
    // Density, size and random time are constants here, so the preset doesn't alter them in a
    // preview.
    settings.m_iDensity = 5;
    settings.m_fSize = 0.11645f;
    settings.m_fRandomTime = 0.03f;
    if (settings.m_pWindow)
        m_Granular.cloud(s).process(m_fSampleRate, settings, sound.m_pLeft, sound.m_pRight, sound.m_Random);
}

void QuasarPreviewVoice::playPartials(const Sound& sound)
{
    const int s = m_Note.m_iSource, z = m_Note.m_iZone;
    QuasarPresetInterface& preset = sound.m_Preset;
    const auto pData = preset.getZoneAdditiveData(s, z);
    // Leaves the buffer as it is, so other engines of the source are still heard.
    if (!pData)
        return;
    AdditiveSettings settings;
    AdditiveSettings::Source& source = settings.m_aSources[s];
    source.m_fWeight = 1.0f;
    source.m_bResynth = settings.m_bResynth = true;
    source.m_pData = pData;
    source.m_Time = { sound.m_fStart, sound.m_fEnd };
    source.m_fPitchVariation = 1.0f;
    // Equal values in a pair keep it steady within the block; all partials of the data are used.
    settings.m_Count = { float(pData->numPartials), float(pData->numPartials) };
    settings.m_Level = { m_Note.m_fGain, m_Note.m_fGain };
    settings.m_Symmetry = settings.m_CurveShift = { 0.5f, 0.5f };
    settings.m_pWave = preset.getAdditiveShapeWaveform(s);
    settings.m_bSine = preset.isAdditiveShapeSine(s);

    // Keeps the recording's deviation from its root key
    const int iAnalysed = preset.getZoneAdditiveAnalysisPitch(s, z);
    const Envelope* const pPitch = preset.getZoneOriginalPitchOffset(s, z);
    // In semitones: analysed at 62 with root key 60 gives 2, plus the pitch curve at the end of
    // this block. -1 means that there is no analysed pitch, and this part is 0.
    const float fOffset = (iAnalysed == -1 ? 0.0f : float(iAnalysed - preset.getZoneKey(s, z))) +
                          (pPitch && !pPitch->empty() ? pPitch->getValueAt(sound.m_fEnd) : 0.0f);
    // 2 semitones make a factor of about 1.122. m_fHz itself stays unchanged, or the offset would
    // add up from block to block.
    settings.m_fHz = m_fHz * std::exp2(fOffset / 12.0f);
    const AdditiveEffectBlock block = { preset, sound.m_Random, settings.m_fHz, 120.0f,
                                        float(kQuasarBlock) / m_fSampleRate };
    m_Additive.process(s, settings, block, m_fSampleRate, sound.m_Shared.m_AdditiveWork, sound.m_pLeft, sound.m_pRight);
}

void QuasarPreviewVoice::playSpectra(const Sound& sound)
{
    const int s = m_Note.m_iSource, z = m_Note.m_iZone;
    QuasarPresetInterface& preset = sound.m_Preset;
    const auto pData = preset.getZoneSpectralData(s, z);
    if (!pData || pData->getNumFrames() == 0)
        return;
    SpectralSettings settings;
    SpectralSettings::Source& source = settings.m_aSources[s];
    // A plain pointer; pData has to live until the voice has processed the block.
    source.m_pData = pData.get();
    source.m_fWeightStart = source.m_fWeightEnd = 1.0f;
    source.m_fTimeStart = sound.m_fStart;
    source.m_fTimeEnd = sound.m_fEnd;
    source.m_fHz = m_fHz;
    source.m_iRootKey = preset.getZoneKey(s, z);
    FillPoints(settings.m_aLevels, m_Note.m_fGain);
    settings.m_fHighCutHz = 20000.0f;
    settings.m_bNoise = preset.getSpectralMode(s) == kSpectralNoise;
    settings.m_bLegacyNoiseGain = preset.getBoolParamValue(kS1LegacySpectralNoiseGain + s);
    // Generic, because the two spectral voices have different types but take the same arguments.
    const auto play = [&](auto& voice) {
        voice.process(s, settings, m_fSampleRate, sound.m_Shared.m_SpectralWork, sound.m_pLeft, sound.m_pRight,
                      sound.m_Random);
    };
    if (pData->legacyMode)
        play(m_LegacySpectral);
    else
        play(m_Spectral);
}

void QuasarPreviewVoice::process(QuasarPresetInterface& preset, VoiceShared& shared, VXRandomnessSource& random,
                                 float* pLeft, float* pRight)
{
    if (m_Notes.HasNew()) {
        const Note& note = m_Notes.Latest();
        if (note.m_bOn) {
            // A new note replaces the sounding one at once, without a fade.
            m_Note = note;
            start(preset);
        } else
            m_fReleased = 0.0f;
    }
    if (!m_bPlays)
        return;
    const int s = m_Note.m_iSource;
    const bool bStereo = preset.isSourceStereo(s);
    alignas(32) float aSound[2][kQuasarBlock] = {};
    // A mono source gets no right buffer, and the mix below then reads the left one for both
    // sides.
    Sound sound = { preset, shared, random, 0.0f, 0.0f, {}, aSound[0], bStereo ? aSound[1] : nullptr };
    if (!move(sound))
        return stop();
    if (preset.isGranularOn(s))
        playSample(sound);
    if (preset.isAdditiveOn(s) && preset.getAdditiveMode(s) == kAdditiveResynthesis)
        playPartials(sound);
    if (preset.isSpectralOn(s))
        playSpectra(sound);

    const float fStep = 1.0f / m_fSampleRate;
    // Adds to the output, which may already contain other sound. At 48 kHz the fade takes 240
    // frames, with a gain of 0.5 after 120; the lower limit keeps the rest of the block silent
    // rather than inverted.
    for (int i = 0; i < kQuasarBlock; ++i) {
        const float fGain = m_fReleased < 0.0f ? 1.0f : std::max(1.0f - m_fReleased / kRelease, 0.0f);
        // The clock stands still while the note is held.
        m_fReleased += m_fReleased < 0.0f ? 0.0f : fStep;
        pLeft[i] += fGain * aSound[0][i];
        pRight[i] += fGain * aSound[bStereo][i];
    }
    // Checked after the mix, so the block with the end of the fade is still heard.
    if (m_fReleased >= kRelease)
        stop();
}
}
