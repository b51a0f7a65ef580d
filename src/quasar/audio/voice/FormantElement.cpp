/*
 * Settles for one group and block whether formants are used, which source leads them and what
 * their settings are, then brings the layers' formants up to date. It makes no sound itself:
 * m_iFormantSource, m_aHasFormants and m_aFormants hold the outcome. processAdditive reads the
 * leading source, so this has to run before it in a block. Both early returns leave the group
 * without formants.
 */
#include "quasar/PresetInterface.h"
#include "quasar/audio/voice/QuasarVoice.h"
#include <algorithm>

// Formants of the additive and the spectral element. All sources that are morphed share them

namespace QuasarAudioLib2 {

void QuasarVoice::processFormants(const Context& c, const SourceGroup& group)
{
    const VoiceSound& sound = c.m_Sound;
    m_iFormantSource = -1;
    std::fill_n(m_aHasFormants, kLayers, false);
    QuasarPresetInterface& preset = c.m_Block.m_Preset;
    SourceSet members; // only sources that can have formants: where there is nothing to morph to, formants stay
    // Going down, the last source written to m_iFormantSource is the lowest one that has formants.
    for (int s = kQuasarSources - 1; s >= 0; --s) {
        const VoiceSound::Source& source = sound.m_aSources[s];
        const ActiveZone& zone = m_aZones[0][s];
        float* pInverse = nullptr;
        // A granular source counts only if its recording has formants, an additive or spectral one
        // in either case.
        if (!group.m_Members.m_aIn[s] || (group.m_bMorphed && !zone.IsOn()) ||
            !(source.m_bAdditive || source.m_bSpectral ||
              (source.m_bGranular && zone.IsOn() && preset.getZoneFormants(s, zone.m_iZone, &pInverse))))
            continue;
        members.Add(s);
        if (source.HasFormants())
            m_iFormantSource = s;
    }
    if (m_iFormantSource == -1)
        return;
    members.m_iFirst = m_iFormantSource;

    MorphWeights weights = group.m_Envelope.m_End;
    if (group.m_bMorphed) {
        weights = morphWeights(c, group.m_Formant, true).m_End;
        weights.normalise(members.m_aIn);
    }
    // Formants are worked out once a block, so the weights at its end stand for both ends.
    const auto Mean = [&](SourceControl eControl) {
        return renderMean(c, members, { weights, weights }, eControl).m_fEnd;
    };
    FormantSettings settings;
    settings.m_bAnalysis = sound.m_aSources[m_iFormantSource].m_bFormants;
    settings.m_bSynthesis = sound.m_aSources[m_iFormantSource].m_bVowels;
    settings.m_fShift = Mean(kFormantShift);
    settings.m_fSize = Mean(kFormantSize);
    settings.m_fCenter = Mean(kFormantCenter);
    settings.m_fKeyTrack = Mean(kFormantKeyTrack);
    settings.m_fSmooth = Mean(kFormantSmooth);
    settings.m_fVowelShift = Mean(kVowelShift);
    settings.m_fVowelSize = Mean(kVowelSize);
    settings.m_fVowelCenter = Mean(kVowelCenter);
    settings.m_fVowel = Mean(kVowel);

    // Where formants move with the key, recordings sound the same without filters, which would only come near to that.
    // Harmonics do need the filters. So do partials that are moved by more than the key: their vowels would move with
    // them
    const VoiceSound::Source& first = sound.m_aSources[m_iFormantSource];
    const AdditiveEffectType eMoves = first.m_Additive.m_aEffects[1];
    const bool bInPlace = first.m_bResynth && (eMoves == kAdditiveNone || eMoves == kAdditiveDissBeating);
    const bool bAsRecorded = !m_bCorrectsPitch && (bInPlace || !first.m_bAdditive);
    // While the pitch is not corrected, a lone spectral source needs no filters here, nor does a
    // resynthesis whose second effect leaves partials in place. Harmonics keep the filters, and so
    // do several members together.
    if (members.m_iCount == 1 && settings.MovesAlong() && bAsRecorded) {
        m_iFormantSource = -1;
        return;
    }

    const float fSeconds = float(kQuasarBlock) / m_fSampleRate;
    for (int iLayer = 0; iLayer < m_iLayers; ++iLayer) {
        const ActiveZone* const pZones = m_aZones[iLayer];
        if (!pZones[m_iFormantSource].IsOn())
            continue;
        m_aHasFormants[iLayer] = true;
        bool aPresent[kQuasarSources];
        float fRootKey = 0.0f;
        for (int s = 0; s < kQuasarSources; ++s) {
            // A member's zone may be on in one layer and off in another, so this is found anew for
            // each layer.
            aPresent[s] = members.m_aIn[s] && pZones[s].IsOn();
            if (!aPresent[s])
                continue;
            fRootKey += weights[s] * float(pZones[s].m_iRootKey);
            float* pInverse = nullptr;
            const Envelope* const pFormants = preset.getZoneFormants(s, pZones[s].m_iZone, &pInverse);
            const float* apVowels[4];
            for (int i = 0; i < 4; ++i)
                apVowels[i] = preset.getFormantCurve(s, i);
            m_aFormants[iLayer].setRecording(s, pFormants, pInverse, apVowels);
        }
        // The weighted root key, 63 for keys 60 and 72 at weights 0.75 and 0.25, holds for several
        // members with m_bMorphKeepsPitch. Otherwise the leading zone's key counts.
        if (members.m_iCount == 1 || !sound.m_bMorphKeepsPitch)
            fRootKey = float(pZones[m_iFormantSource].m_iRootKey);
        // In semitones, at the block's end: note 67 with root key 60 gives 7.
        settings.m_fKeyOffset = m_aLayerNotes[iLayer][4] - fRootKey;
        if (members.m_iCount == 1)
            m_aFormants[iLayer].process(m_iFormantSource, settings, fSeconds);
        else
            m_aFormants[iLayer].processMorph(aPresent, weights.m_a, settings, fSeconds);
    }
}
}
