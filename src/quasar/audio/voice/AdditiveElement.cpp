/*
 * Plays one group's additive element for a block. processAdditive picks the members, takes the
 * switches from a master source and the means of the controls from all members, then goes through
 * the layers: readPartials fills in the recordings, the pitch is found, m_aAdditive renders into a
 * scratch bus and mixZone takes it from there. The leading formant source is settled by
 * processFormants, which has to run earlier in the block. Where values come as five points, 0 is
 * the block's start and 4 its end.
 */
#include "quasar/PresetInterface.h"
#include "quasar/audio/engine/VoiceShared.h"
#include "quasar/audio/samples/ZoneData.h"
#include "quasar/audio/voice/QuasarVoice.h"
#include <algorithm>
#include <cmath>

// Partials: harmonics of the note, or those of a source's recording. Sources that are morphed become one set of
// partials

namespace QuasarAudioLib2 {

static constexpr int kPoints = kQuasarBlockPoints;

// The control's lower half goes up to 61 partials, the upper one to 600
static float PartialCount(float fControl)
{
    // A control of 0.25 gives 31 partials, 0.75 gives 330 and 1 gives 600. The result need not be
    // whole.
    return fControl <= 0.5f ? 1.0f + 120.0f * fControl : 60.0f + 1080.0f * (fControl - 0.5f);
}

// The pitch at which partials are played. It follows the recording's own pitch, and makes up for an analysis that was
// told another pitch than the root key
float QuasarVoice::additivePitch(const Context& c, const SourceGroup& group, const SourceSet& members, int iMaster,
                                 int iLayer) const
{
    const ActiveZone* const pZones = m_aZones[iLayer];
    const MorphWeights& weights = c.m_Sound.m_bLegacyMorph ? group.m_Envelope.m_End : group.m_Pitch.m_End;
    const auto Ratio = [&](int s) {
        const bool bKnown = members.m_aIn[s] && pZones[s].IsOn() && pZones[s].m_iAnalysisPitch != -1;
        // An analysis at note 62 of a recording with root key 60 gives 2^(2/12), about 1.122.
        // Where the analysis pitch is not known, or the source is not a member, the ratio is 1 and
        // leaves the note as it is.
        return bKnown ? std::exp2(float(pZones[s].m_iAnalysisPitch - pZones[s].m_iRootKey) / 12.0f) : 1.0f;
    };
    float fRatio = 0.0f;
    // With m_bMorphKeepsPitch the master's ratio stands for all sources, so differences between
    // their recordings do not bend the pitch as the weights move.
    for (int s = 0; s < kQuasarSources; ++s)
        if (pZones[s].IsOn())
            fRatio += weights[s] * Ratio(c.m_Sound.m_bMorphKeepsPitch ? iMaster : s);
    return m_aLayerHz[iLayer][4] * fRatio * std::exp2(m_aPitchOffsets[iLayer][4] / 12.0f);
}

// The pitch that a recording has at fTime, which tells where its partials lie among its formants; 0: not known
static float AnalysedHz(QuasarPresetInterface& preset, int iSource, int iZone, int iAnalysisPitch, float fTime)
{
    const Envelope* const pPitch = preset.getZoneOriginalPitchOffset(iSource, iZone);
    if (!pPitch || pPitch->empty() || iAnalysisPitch < 0)
        return 0.0f;
    return 440.0f * std::exp2((pPitch->getValueAt(fTime) + float(iAnalysisPitch - 69)) / 12.0f);
}

QuasarVoice::SourceSet QuasarVoice::additiveMembers(const Context& c, const SourceGroup& group) const
{
    const VoiceSound::Source* const pSources = c.m_Sound.m_aSources;
    SourceSet members;
    for (int s = 0; s < kQuasarSources; ++s) {
        // A morph plays in layer 0 alone, so a source whose zone is off there has nothing to add.
        if (!group.m_Members.m_aIn[s] || !pSources[s].m_bAdditive || (group.m_bMorphed && !m_aZones[0][s].IsOn()))
            continue;
        members.Add(s);
        // Recordings go before harmonics: if source 0 has harmonics and 1 and 2 have recordings,
        // m_iFirst moves to 1 and stays there, as that one has a recording already.
        if (pSources[s].m_bResynth && !pSources[members.m_iFirst].m_bResynth)
            members.m_iFirst = s;
    }
    return members;
}

static AdditiveSettings SwitchesOf(const VoiceSound::Source& source)
{
    AdditiveSettings settings;
    settings.m_bResynth = source.m_bResynth;
    settings.m_bSamePhases = source.m_Additive.m_bSamePhases;
    settings.m_pWave = source.m_Additive.m_pWave;
    settings.m_bSine = source.m_Additive.m_bSine;
    settings.m_bHoldPitch = source.m_Additive.m_bHoldPitch;
    settings.m_pCurve = source.m_Additive.m_pCurve;
    std::copy_n(source.m_Additive.m_aEffects, 3, settings.m_aEffects);
    return settings;
}

// Fills in recordings and times of the members in a layer; answers how many partials there are
int QuasarVoice::readPartials(const Context& c, const SourceSet& members, int iLayer, AdditiveSettings& settings) const
{
    QuasarPresetInterface& preset = c.m_Block.m_Preset;
    int iPartials = 0;
    for (int s = 0; s < kQuasarSources; ++s) {
        if (!members.m_aIn[s])
            continue;
        const ActiveZone& zone = m_aZones[iLayer][s];
        AdditiveSettings::Source& source = settings.m_aSources[s];
        source.m_bResynth = c.m_Sound.m_aSources[s].m_bResynth;
        source.m_Time = { zone.m_fStartTime, zone.m_fEndTime };
        source.m_fPitchVariation = m_aPitchVariation[s][4];
        if (source.m_bResynth)
            source.m_pData = preset.getZoneAdditiveData(s, zone.m_iZone);
        if (source.m_pData)
            iPartials = std::max(iPartials, source.m_pData->numPartials);
        if (settings.m_pFormants)
            source.m_fFormantHz = AnalysedHz(preset, s, zone.m_iZone, zone.m_iAnalysisPitch, zone.m_fEndTime);
    }
    // This goes by the master's switch. If it wants recordings and no member has data, the answer
    // is 0, which also brings the count in processAdditive down to 0.
    return settings.m_bResynth ? iPartials : PartialRow::kMost;
}

void QuasarVoice::processAdditive(const Context& c, const SourceGroup& group)
{
    const VoiceSound& sound = c.m_Sound;
    const SourceSet members = additiveMembers(c, group);
    if (!members.m_iCount)
        return;
    const int iFirst = members.m_iFirst; // the source whose zone gives volume, pan and end
    const bool bAlone = members.m_iCount == 1;
    const int iMaster = !bAlone && members.m_aIn[m_iMasterAdditiveSource] ? m_iMasterAdditiveSource : iFirst;
    AdditiveSettings settings = SwitchesOf(sound.m_aSources[iMaster]);
    settings.m_fPhase = m_aPitchVariation[iMaster][4]; // with harmonics, this control sets the phase
    settings.m_iFormantSource = m_iFormantSource;

    // How much each adds to the sound, and to the partials
    WeightPair weights = group.m_Envelope;
    if (group.m_bMorphed) {
        weights = morphWeights(c, group.m_Additive, true);
        weights.m_Start.keep(members.m_aIn);
        weights.m_End.keep(members.m_aIn);
    }
    // weights hold the members' part of the whole morph and go into the level, while shares are
    // scaled to a total of 1 to blend the partials. With 0.5 and 0.3 for two members and 0.2 for a
    // source without the element, the shares are 0.625 and 0.375.
    MorphWeights shares = weights.m_End;
    shares.normalise(members.m_aIn);
    for (int s = 0; s < kQuasarSources; ++s)
        settings.m_aSources[s].m_fWeight = shares[s];

    // Takes an int because the controls of the effects are found by counting: parameter 2 of
    // effect 1 is kAdditiveEffect1 + 6.
    const auto Mean = [&](int iControl) { return renderMean(c, members, weights, SourceControl(iControl)); };
    const ValuePair count = Mean(kAdditiveCount);
    settings.m_CurveShift = Mean(kAdditiveCurveShift);
    settings.m_Symmetry = Mean(kAdditiveSymmetry);
    float aVolume[kPoints];
    const ValuePair level = weighByVolume(c, members, kAdditiveVolume, weights, aVolume);
    for (int i = 0; i < 3; ++i)
        for (int k = 0; k < 4 && settings.m_aEffects[i]; ++k)
            settings.m_aaEffectParams[i][k] = Mean(kAdditiveEffect1 + 4 * i + k);

    for (int iLayer = 0; iLayer < (group.m_bMorphed ? 1 : m_iLayers); ++iLayer) {
        const ActiveZone& first = m_aZones[iLayer][iFirst];
        // Harmonics do not end with a recording, so this can hold for resynthesis alone. If the
        // start time is over, the layer is skipped; if the end time is, the level falls to 0
        // across this block instead of stopping with a step.
        const auto IsOver = [&](float fSeconds) { return settings.m_bResynth && isOver(c, iLayer, iFirst, fSeconds); };
        if (!first.IsOn() || IsOver(first.m_fStartTime))
            continue;
        // This has to come before readPartials, which looks up the recordings' pitch for the
        // formants only if they are set.
        settings.m_pFormants = formants(iLayer);
        settings.m_bAutoGain = group.m_bMorphed && sound.m_bMorphAutoGain && settings.m_pFormants &&
                               (settings.m_bResynth ? !bAlone : sound.m_aSources[m_iFormantSource].m_bFormants);
        const auto fMost = float(std::min(readPartials(c, members, iLayer, settings), sound.m_iMaxPartials));
        settings.m_Count = { std::min(PartialCount(count.m_fStart), fMost),
                             std::min(PartialCount(count.m_fEnd), fMost) };
        // The recording may end within this block
        settings.m_Level = { aVolume[0], IsOver(first.m_fEndTime) ? 0.0f : aVolume[4] };
        // Harmonics take the note of layer 0 whatever the layer; a tune of 12 semitones doubles
        // it.
        settings.m_fHz = settings.m_bResynth ? additivePitch(c, group, members, iMaster, iLayer)
                                             : m_aLayerHz[0][4] * std::exp2(m_fHarmonicsTune / 12.0f);

        clear(kBusScratch1);
        const AdditiveEffectBlock block = { c.m_Block.m_Preset, c.m_Block.m_Random, settings.m_fHz, c.m_Block.m_fTempo,
                                            float(kQuasarBlock) / m_fSampleRate };
        m_aAdditive[iLayer].process(iMaster, settings, block, m_fSampleRate, m_Shared.m_AdditiveWork,
                                    Left(kBusScratch1), group.m_bStereo ? Right(kBusScratch1) : nullptr);
        mixZone(c, group, kAdditiveElement, first, bAlone, members, weights, level);
    }
}

// Reads layer 0 alone. Both arrays must have room for PartialRow::kMost values: those beyond the
// count are set to 0, and with the zone off that is the whole array, so no old partials stay in
// view.
int QuasarVoice::getAdditiveDisplayData(int iSource, float* pFirst, float* pSecond) const
{
    const int iCount =
        m_aZones[0][iSource].IsOn() ? m_aAdditive[0].getAdditiveDisplayData(iSource, pFirst, pSecond) : 0;
    std::fill(pFirst + iCount, pFirst + PartialRow::kMost, 0.0f);
    std::fill(pSecond + iCount, pSecond + PartialRow::kMost, 0.0f);
    return iCount;
}
}
