#include "quasar/PresetInterface.h"
#include "quasar/audio/engine/VoiceShared.h"
#include "quasar/audio/samples/ZoneData.h"
#include "quasar/audio/voice/QuasarVoice.h"
#include <algorithm>
#include <cmath>

// Partials: harmonics of the note, or those of a source's recording. Sources that are morphed become one set of them

namespace QuasarAudioLib2 {

static constexpr int kPoints = kQuasarBlockPoints;

// In the lower half up to 61, then up to 600
static float PartialCount(float fControl)
{
    return fControl <= 0.5f ? 1.0f + 120.0f * fControl : 60.0f + 1080.0f * (fControl - 0.5f);
}

// Of a recording whose own pitch moves, and whose analysis may have been told another one than its root key
float QuasarVoice::additivePitch(const Context& c, const SourceGroup& group, const SourceSet& members, int iMaster,
                                 int iLayer) const
{
    const ActiveZone* const pZones = m_aZones[iLayer];
    const MorphWeights& weights = c.m_Sound.m_bLegacyMorph ? group.m_Envelope.m_End : group.m_Pitch.m_End;
    const auto Ratio = [&](int s) {
        const bool bKnown = members.m_aIn[s] && pZones[s].IsOn() && pZones[s].m_iAnalysisPitch != -1;
        return bKnown ? std::exp2(float(pZones[s].m_iAnalysisPitch - pZones[s].m_iRootKey) / 12.0f) : 1.0f;
    };
    float fRatio = 0.0f;
    for (int s = 0; s < kQuasarSources; ++s)
        if (pZones[s].IsOn())
            fRatio += weights[s] * Ratio(c.m_Sound.m_bMorphKeepsPitch ? iMaster : s);
    return m_aLayerHz[iLayer][4] * fRatio * std::exp2(m_aPitchOffsets[iLayer][4] / 12.0f);
}

// Where the formants of a recording are counted from; 0: its pitch isn't known
static float AnalysedHz(QuasarPresetInterface& preset, int iSource, int iZone, int iAnalysisPitch, float fTime)
{
    const Envelope* const pPitch = preset.getZoneOriginalPitchOffset(iSource, iZone);
    if (!pPitch || pPitch->empty() || iAnalysisPitch < 0)
        return 0.0f;
    return 440.0f * std::exp2((pPitch->getValueAt(fTime) + float(iAnalysisPitch - 69)) / 12.0f);
}

void QuasarVoice::processAdditive(const Context& c, const SourceGroup& group)
{
    const VoiceSound& sound = c.m_Sound;
    SourceSet members;
    int iFirst = -1; // whose zones are played: a recording, if there is one
    for (int s = 0; s < kQuasarSources; ++s) {
        const VoiceSound::Source& source = sound.m_aSources[s];
        if (!group.m_Members.m_aIn[s] || !source.m_bAdditive || (group.m_bMorphed && !m_aZones[0][s].IsOn()))
            continue;
        members.Add(s);
        if (iFirst == -1 || (source.m_bResynth && !sound.m_aSources[iFirst].m_bResynth))
            iFirst = s;
    }
    if (!members.m_iCount)
        return;
    const bool bAlone = members.m_iCount == 1;
    const int iMaster = !bAlone && members.m_aIn[m_iMasterAdditiveSource] ? m_iMasterAdditiveSource : iFirst;
    const VoiceSound::Source& master = sound.m_aSources[iMaster];

    // How much each adds to the sound, and to the partials
    WeightPair weights = group.m_Envelope;
    if (group.m_bMorphed) {
        weights = morphWeights(c, group.m_Additive, true);
        weights.m_Start.keep(members.m_aIn);
        weights.m_End.keep(members.m_aIn);
    }
    MorphWeights shares = weights.m_End;
    shares.normalise(members.m_aIn);

    AdditiveSettings settings;
    const auto Mean = [&](int iControl) { return renderMean(c, members, weights, SourceControl(iControl)); };
    const auto Count = [&](float f) { return std::min(PartialCount(f), float(sound.m_iMaxPartials)); };
    const ValuePair count = Mean(kAdditiveCount);
    settings.m_CurveShift = Mean(kAdditiveCurveShift);
    settings.m_Symmetry = Mean(kAdditiveSymmetry);
    settings.m_Level = { 1.0f, 1.0f };
    ValuePair level = weights[iFirst];
    float aVolume[kPoints];
    if (bAlone) {
        render(c, iFirst, kAdditiveVolume, aVolume, true);
        settings.m_Level = { aVolume[0], aVolume[4] };
    } else {
        level = {};
        for (int s = 0; s < kQuasarSources; ++s) {
            if (!members.m_aIn[s])
                continue;
            render(c, s, kAdditiveVolume, aVolume, true);
            level.m_fStart += weights.m_Start[s] *= aVolume[0] * m_aSourceLevels[s][0];
            level.m_fEnd += weights.m_End[s] *= aVolume[4] * m_aSourceLevels[s][4];
        }
    }
    for (int i = 0; i < 3; ++i) {
        settings.m_aEffects[i] = master.m_Additive.m_aEffects[i];
        for (int k = 0; k < 4 && settings.m_aEffects[i]; ++k)
            settings.m_aaEffectParams[i][k] = Mean(kAdditiveEffect1 + 4 * i + k);
    }
    settings.m_pWave = master.m_Additive.m_pWave;
    settings.m_pCurve = master.m_Additive.m_pCurve;
    settings.m_bSine = master.m_Additive.m_bSine;
    settings.m_bHoldPitch = master.m_Additive.m_bHoldPitch;
    settings.m_bSamePhases = master.m_Additive.m_bSamePhases;
    settings.m_bResynth = master.m_bResynth;
    settings.m_fPhase = m_aPitchVariation[iMaster][4]; // of harmonics, whose pitch doesn't vary
    settings.m_iFormantSource = m_iFormantSource;

    const ValuePair voiceLevel = settings.m_Level;
    QuasarPresetInterface& preset = c.m_Block.m_Preset;
    for (int iLayer = 0; iLayer < (group.m_bMorphed ? 1 : m_iLayers); ++iLayer) {
        const ActiveZone* const pZones = m_aZones[iLayer];
        if (!pZones[iFirst].IsOn())
            continue;
        settings.m_pFormants = formants(iLayer);
        settings.m_bAutoGain = group.m_bMorphed && sound.m_bMorphAutoGain && settings.m_pFormants &&
                               (settings.m_bResynth ? !bAlone : sound.m_aSources[m_iFormantSource].m_bFormants);
        std::shared_ptr<const ZoneAdditiveData> apData[kQuasarSources];
        SourceSet present;
        int iPartials = 0;
        for (int s = 0; s < kQuasarSources; ++s) {
            const ActiveZone& zone = pZones[s];
            AdditiveSettings::Source& source = settings.m_aSources[s];
            source = {};
            if (!members.m_aIn[s] || !zone.IsOn())
                continue;
            present.Add(s);
            source.m_fWeight = shares[s];
            source.m_bResynth = sound.m_aSources[s].m_bResynth;
            source.m_Time = { zone.m_fStartTime, zone.m_fEndTime };
            source.m_fPitchVariation = m_aPitchVariation[s][4];
            if (source.m_bResynth) {
                apData[s] = preset.getZoneAdditiveData(s, zone.m_iZone);
                source.m_pData = apData[s].get();
                iPartials = std::max(iPartials, apData[s] ? apData[s]->numPartials : 0);
            }
            if (settings.m_pFormants)
                source.m_fFormantHz = AnalysedHz(preset, s, zone.m_iZone, zone.m_iAnalysisPitch, zone.m_fEndTime);
        }

        settings.m_Count = { Count(count.m_fStart), Count(count.m_fEnd) };
        settings.m_fHz = m_aLayerHz[0][4] * std::exp2(m_fHarmonicsTune / 12.0f);
        if (settings.m_bResynth) {
            const WarpPoints* const pMarkers = preset.getZoneWarpMarkers(iFirst, pZones[iFirst].m_iZone);
            const auto IsOver = [&](float fTime) {
                return pZones[iFirst].m_eLoop == kLoopNone && (!pMarkers || float(pMarkers->maxX()) <= fTime);
            };
            if (IsOver(pZones[iFirst].m_fStartTime))
                continue;
            settings.m_Level = voiceLevel;
            if (IsOver(pZones[iFirst].m_fEndTime)) // it may end in the middle of a sound
                settings.m_Level.m_fEnd = 0.0f;
            settings.m_Count = { std::min(settings.m_Count.m_fStart, float(iPartials)),
                                 std::min(settings.m_Count.m_fEnd, float(iPartials)) };
            settings.m_fHz = additivePitch(c, group, members, iMaster, iLayer);
        }

        clear(kBusScratch1);
        const AdditiveEffectBlock block = { preset, c.m_Block.m_Random, settings.m_fHz, c.m_Block.m_fTempo,
                                            float(kQuasarBlock) / m_fSampleRate };
        m_aAdditive[iLayer].process(iMaster, settings, block, m_fSampleRate, m_Shared.m_AdditiveWork,
                                    Left(kBusScratch1), group.m_bStereo ? Right(kBusScratch1) : nullptr);
        mixZone(c, group, kAdditiveElement, pZones[iFirst], bAlone, present, weights, level);
    }
}

int QuasarVoice::getAdditiveDisplayData(int iSource, float* pFirst, float* pSecond) const
{
    const int iCount =
        m_aZones[0][iSource].IsOn() ? m_aAdditive[0].getAdditiveDisplayData(iSource, pFirst, pSecond) : 0;
    std::fill(pFirst + iCount, pFirst + PartialRow::kMost, 0.0f);
    std::fill(pSecond + iCount, pSecond + PartialRow::kMost, 0.0f);
    return iCount;
}
}
