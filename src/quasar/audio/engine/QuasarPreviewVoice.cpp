#include "quasar/audio/engine/QuasarPreviewVoice.h"
#include "quasar/ParamIDs.h"
#include "quasar/PresetInterface.h"
#include "quasar/audio/engine/EngineBlock.h"
#include "quasar/audio/samples/AudioFile.h"
#include "quasar/audio/samples/ZoneData.h"
#include "quasar/audio/voice/SampleRegion.h"
#include <algorithm>
#include <cmath>

namespace QuasarAudioLib2 {

static constexpr float kRelease = 0.005f; // seconds

void QuasarPreviewVoice::noteOn(int iSource, int iZone, float fNote, int iVelocity)
{
    m_Notes.Publish({ true, iSource, iZone, fNote, 0.5f + 0.5f * float(iVelocity) / 127.0f });
}

void QuasarPreviewVoice::noteOff() { m_Notes.Publish({}); }

void QuasarPreviewVoice::reset(float fSampleRate)
{
    m_fSampleRate = fSampleRate;
    m_Notes.Latest(); // what was asked for before is forgotten
    stop();
}

void QuasarPreviewVoice::stop()
{
    if (std::exchange(m_bPlays, false)) {
        m_Spectral.stop();
        m_LegacySpectral.stop();
    }
}

void QuasarPreviewVoice::start(QuasarPresetInterface& preset)
{
    stop();
    const int s = m_Note.m_iSource, z = m_Note.m_iZone;
    if (z < 0 || z >= preset.getNumZones(s))
        return;
    const float fTune = 2.0f * (preset.getZoneFineTune(s, z) - 0.5f) + 96.0f * (preset.getZoneCoarseTune(s, z) - 0.5f);
    m_fHz = 440.0f * std::exp2((m_Note.m_fNote + fTune - 69.0f) / 12.0f);
    m_Place = {};
    m_fReleased = -1.0f;
    m_bPlays = m_bFirstBlock = true;
    m_Granular.reset(s);
    static constexpr int kAtOnce[kQuasarSources] = {};
    m_Spectral.reset(kAtOnce);
    m_LegacySpectral.reset();
}

bool QuasarPreviewVoice::move(QuasarPresetInterface& preset, float& fStart, float& fEnd)
{
    const int s = m_Note.m_iSource, z = m_Note.m_iZone;
    const WarpPoints* const pMarkers = z < preset.getNumZones(s) ? preset.getZoneWarpMarkers(s, z) : nullptr;
    if (!pMarkers || pMarkers->maxX() <= pMarkers->minX())
        return false;
    SourceMotion motion;
    motion.m_apMarkers[s] = pMarkers;
    motion.m_aWeights[s] = 1.0f;
    motion.m_eLoop = LoopMode(preset.getZoneLoopMode(s, z));
    motion.m_iLoopStart = preset.getZoneLoopStartMarker(s, z);
    motion.m_iLoopEnd = preset.getZoneLoopEndMarker(s, z);
    motion.m_dSpeed = 1.0;
    motion.m_bReverse = preset.isSamplerReversed(s);
    motion.m_bFirstBlock = std::exchange(m_bFirstBlock, false);
    float aStart[kQuasarSources], aEnd[kQuasarSources];
    updateUnitSourceTimes(motion, m_fSampleRate, m_Place, aStart, aEnd);
    fStart = aStart[s];
    fEnd = aEnd[s];
    return true;
}

void QuasarPreviewVoice::process(QuasarPresetInterface& preset, SpectralWork& work, VXRandomnessSource& random,
                                 float* pLeft, float* pRight)
{
    if (m_Notes.HasNew()) {
        const Note& note = m_Notes.Latest();
        if (note.m_bOn) {
            m_Note = note;
            start(preset);
        } else
            m_fReleased = 0.0f;
    }
    float fStart, fEnd;
    if (!m_bPlays)
        return;
    if (!move(preset, fStart, fEnd))
        return stop();

    const int s = m_Note.m_iSource, z = m_Note.m_iZone;
    const bool bStereo = preset.isSourceStereo(s);
    alignas(32) float aSound[2][kQuasarBlock] = {};
    float* const pSecond = bStereo ? aSound[1] : nullptr;
    float aVolume[kQuasarBlockPoints], aHz[kQuasarBlockPoints];
    FillPoints(aVolume, m_Note.m_fGain);
    FillPoints(aHz, m_fHz);

    const AudioFile* const pFile = preset.isGranularOn(s) ? preset.getGranularData(s, z) : nullptr;
    const auto set = [&](SampleSettings& settings) {
        settings.m_pFile = pFile;
        settings.m_pVolume = aVolume;
        settings.m_pHz = aHz;
        settings.m_iRootKey = preset.getZoneKey(s, z);
        settings.m_eLoop = LoopMode(preset.getZoneLoopMode(s, z));
    };
    if (pFile && preset.getGranularMode(s) == 1) {
        SamplePlayer::Settings settings;
        set(settings);
        settings.m_fPosition = fStart;
        settings.m_bReverse = preset.isSamplerReversed(s);
        ReadSampleRegion(preset, s, z, { 0.0f, 1.0f }, settings);
        m_Granular.player(s).process(m_fSampleRate, settings, aSound[0], pSecond);
    } else if (pFile && preset.getGranularParams(s)) {
        GrainCloud::Settings settings;
        set(settings);
        settings.m_pWindow = preset.getGranularParams(s);
        settings.m_fStart = fStart;
        settings.m_fEnd = fEnd;
        settings.m_iDensity = 5;
        settings.m_fSize = 0.11645f;
        settings.m_fRandomTime = 0.03f;
        m_Granular.cloud(s).process(m_fSampleRate, settings, aSound[0], pSecond, random);
    }

    const auto pSpectra = preset.isSpectralOn(s) ? preset.getZoneSpectralData(s, z) : nullptr;
    if (pSpectra && pSpectra->getNumFrames() > 0) {
        SpectralSettings settings;
        SpectralSettings::Source& source = settings.m_aSources[s];
        source.m_pData = pSpectra.get();
        source.m_fWeightStart = source.m_fWeightEnd = 1.0f;
        source.m_fTimeStart = fStart;
        source.m_fTimeEnd = fEnd;
        source.m_fHz = m_fHz;
        source.m_iRootKey = preset.getZoneKey(s, z);
        std::copy_n(aVolume, kQuasarBlockPoints, settings.m_aLevels);
        settings.m_fHighCutHz = 20000.0f;
        settings.m_bNoise = preset.getSpectralMode(s) == 1;
        settings.m_bLegacyNoiseGain = preset.getBoolParamValue(kS1LegacySpectralNoiseGain + s);
        const auto play = [&](auto& voice) {
            voice.process(s, settings, m_fSampleRate, work, aSound[0], pSecond, random);
        };
        if (pSpectra->legacyMode)
            play(m_LegacySpectral);
        else
            play(m_Spectral);
    }

    const float fStep = 1.0f / m_fSampleRate;
    for (int i = 0; i < kQuasarBlock; ++i) {
        const float fGain = m_fReleased < 0.0f ? 1.0f : std::max(1.0f - m_fReleased / kRelease, 0.0f);
        m_fReleased += m_fReleased < 0.0f ? 0.0f : fStep;
        pLeft[i] += fGain * aSound[0][i];
        pRight[i] += fGain * aSound[bStereo][i];
    }
    if (m_fReleased >= kRelease)
        stop();
}
}
