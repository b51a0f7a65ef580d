/*
 * Renders one group's oscillators, then its noise, for a block. processAnalog gathers the members
 * and lets the first source that has each element supply its wave or noise and its switches. Gain
 * sums what the members add, and Render chooses where the sound goes: a morph that is not legacy
 * goes through the scratch bus, from which mixElement adds it to the sum, while other groups are
 * rendered straight into the sum.
 */
#include "quasar/ControlScales.h"
#include "quasar/PresetInterface.h"
#include "quasar/audio/voice/BlockGains.h"
#include "quasar/audio/voice/QuasarVoice.h"
#include <algorithm>
#include <cmath>

// Oscillators and noise of a source, or of all sources that are morphed: then one set of oscillators plays, with
// settings between those of the members

namespace QuasarAudioLib2 {

static constexpr int kPoints = kQuasarBlockPoints;

static ValuePair Ends(const float* pPoints) { return { pPoints[0], pPoints[4] }; }
static ValuePair Cube(ValuePair v) { return v * v * v; }

// Four octaves up and down
static ValuePair NoiseRate(ValuePair tune)
{
    if (tune == ValuePair{ 0.5f, 0.5f })
        return { 1.0f, 1.0f };
    // A control of 1 is 48 semitones up, a rate of about 15.95, and 0 gives the inverse. The test
    // above spares this work when the noise is not tuned.
    const auto Rate = [](float f) { return std::exp2((f - 0.5f) * 96.0f * 0.083246f); }; // 1.0594 a semitone
    return { Rate(tune.m_fStart), Rate(tune.m_fEnd) };
}

// A group may have taken all zones of a source. Its oscillators and noise then fade with the last of them
ValuePair QuasarVoice::killGain(int iSource) const
{
    ValuePair gain = { 1.0f, 1.0f };
    for (int iLayer = 0; iLayer < m_iLayers; ++iLayer) {
        const ActiveZone& zone = m_aZones[iLayer][iSource];
        // One zone that still lives is enough for full gain. With none, a zone at kill gain 0.5
        // and a kill step of 0.25 fades from 0.5 to 0.25. A source with no zone on keeps 1.
        if (zone.IsLive())
            return { 1.0f, 1.0f };
        if (zone.IsOn())
            gain = { zone.m_fKillGain, std::max(zone.m_fKillGain - killStep(), 0.0f) };
    }
    return gain;
}

void QuasarVoice::processAnalog(const Context& c, const SourceGroup& group)
{
    const VoiceSound& sound = c.m_Sound;
    SourceSet members;
    int iVA = -1, iNoise = -1; // sources whose wave, noise and switches hold for all
    for (int s = 0; s < kQuasarSources; ++s) {
        const VoiceSound::Source& source = sound.m_aSources[s];
        if (!group.m_Members.m_aIn[s] || !source.IsAnalog() || (group.m_bMorphed && !m_aZones[0][s].IsOn()))
            continue;
        members.Add(s);
        if (source.m_bVA && iVA == -1)
            iVA = s;
        if (source.m_bNoise && iNoise == -1)
            iNoise = s;
    }
    if (!members.m_iCount)
        return;

    // weights are scaled over the whole group, so sources without this element keep their part of
    // the morph. shares is filled for a morph alone, and Gain reads it when there are several
    // members.
    WeightPair weights = group.m_Envelope, shares;
    if (group.m_bMorphed) {
        weights = morphWeights(c, group.m_Additive, true);
        weights.m_Start.normalise(group.m_Members.m_aIn);
        weights.m_End.normalise(group.m_Members.m_aIn);
        shares = morphWeights(c, group.m_Additive, false);
    }
    const bool bAlone = members.m_iCount == 1;
    const auto Mean = [&](SourceControl eControl) { return renderMean(c, members, weights, eControl); };
    // The gain of all members together, each with the level of its source; a single one has only its volume. parts gets
    // what each adds
    const auto Gain = [&](SourceControl eVolume, SourceElement eElement, bool VoiceSound::Source::*pIsOn,
                          WeightPair& parts) {
        ValuePair sum;
        for (int s = 0; s < kQuasarSources; ++s) {
            if (!members.m_aIn[s] || !(sound.m_aSources[s].*pIsOn))
                continue;
            float aPoints[kPoints];
            render(c, s, eVolume, aPoints, true);
            // A single member with volume 0.5 gives 0.125. Among several, a share of 0.5 and a
            // source level of 0.8 make it 0.5 * 0.5 * 0.8 = 0.2, without a cube. The kill and
            // switch gains come on top.
            const ValuePair part =
                killGain(s) * switchGain(c, s, eElement) *
                (bAlone ? Cube(Ends(aPoints)) : shares[s] * Ends(aPoints) * Ends(m_aSourceLevels[s]));
            parts.m_Start[s] = part.m_fStart;
            parts.m_End[s] = part.m_fEnd;
            sum = { sum.m_fStart + part.m_fStart, sum.m_fEnd + part.m_fEnd };
        }
        return sum;
    };
    const auto Render = [&](ValuePair gain, const WeightPair& parts, auto&& render) {
        const int iBus = group.m_bMorphed && !sound.m_bLegacyMorph ? kBusScratch1 : kBusSum;
        // The sum must not be cleared here, as it holds what other elements have added.
        if (iBus == kBusScratch1)
            clear(iBus);
        render(Left(iBus), group.m_bStereo ? Right(iBus) : nullptr);
        if (iBus == kBusScratch1)
            mixElement(members, parts, bAlone ? weights[members.m_iFirst] : gain, group.m_bStereo);
    };

    WeightPair parts;
    if (iVA != -1) {
        const VoiceSound::Source& source = sound.m_aSources[iVA];
        const ValuePair count = Mean(kVACount);
        VAVoice::Settings settings;
        settings.m_pWave = source.m_pWave;
        settings.m_Spread = source.m_Spread;
        settings.m_bWide = source.m_bWide;
        settings.m_Count = { 1.0f + 15.0f * count.m_fStart, 1.0f + 15.0f * count.m_fEnd };
        settings.m_Gain = Gain(kVAVolume, kVAElement, &VoiceSound::Source::m_bVA, parts);
        // One set of oscillators plays for all layers, so its pitch comes from one zone: that of
        // layer 0 if it is on, or else that of layer 1.
        const ActiveZone& zone = m_aZones[m_aZones[0][iVA].IsOn() ? 0 : 1][iVA];
        settings.m_Hz = { sound.NoteHz(sourceNote(zone, source.m_iKeyTrack, 0, 0.0f)),
                          sound.NoteHz(sourceNote(zone, source.m_iKeyTrack, 4, 0.0f)) };
        settings.m_Detune = Mean(kVADetune);
        settings.m_Symmetry = Mean(kVASymmetry);
        settings.m_Sync = Mean(kVASync);
        settings.m_fPhase = Mean(kVAPhase).m_fEnd;
        Render(settings.m_Gain, weights, [&](float* pLeft, float* pRight) {
            m_Analog.processOscillators(iVA, settings, pLeft, pRight, c.m_Block.m_Random);
        });
    }
    if (iNoise != -1) {
        parts = {}; // without what the oscillators add
        const ValuePair gain = Gain(kNoiseVolume, kNoiseElement, &VoiceSound::Source::m_bNoise, parts);
        VANoise::Settings settings;
        settings.m_Gain = gain * 0.25f;
        // The cube root takes back the cube in Gain. For a single source with volume 0.5 and its
        // other gains at 1, this ends at 0.125, where the line above gives 0.03125.
        if (sound.m_bLegacyNoiseVolume) // the control is the level, without a cube
            settings.m_Gain = ValuePair{ std::cbrt(gain.m_fStart), std::cbrt(gain.m_fEnd) } * 0.25f;
        settings.m_Rate = NoiseRate(Mean(kNoiseTune));
        settings.m_fHighCut = NoteOfControl(Mean(kNoiseHighCut).m_fEnd);
        settings.m_fLowCut = NoteOfControl(Mean(kNoiseLowCut).m_fEnd);
        // Several members are mixed by what their noise adds, so the level of a source without
        // noise does not count.
        Render(gain, bAlone ? weights : parts, [&](float* pLeft, float* pRight) {
            m_Analog.processNoise(iNoise, settings, sound.m_aSources[iNoise].m_Noise, pLeft, pRight,
                                  c.m_Block.m_Random);
        });
    }
}

// Adds an element that morphed sources have made together, at their common level
void QuasarVoice::mixElement(const SourceSet& members, WeightPair weights, ValuePair gain, bool bStereo)
{
    weights.m_Start.normalise(members.m_aIn);
    weights.m_End.normalise(members.m_aIn);
    float aPoints[kPoints];
    for (int k = 0; k < kPoints; ++k) {
        float fLevel = 0.0f;
        const float fWay = 0.25f * float(k);
        for (int s = 0; s < kQuasarSources; ++s)
            if (members.m_aIn[s])
                fLevel += ((1.0f - fWay) * weights.m_Start[s] + fWay * weights.m_End[s]) * m_aSourceLevels[s][k];
        // The mean is taken of the controls, before the cube. Equal weights with levels 0.8 and
        // 0.4 give 0.6 and so a LevelGain of 0.432; a mean of the two gains would be 0.576.
        aPoints[k] = LevelGain(fLevel) * gain.At(k);
    }
    MulAddPoints(Left(kBusScratch1), aPoints, Left(kBusSum));
    if (bStereo)
        MulAddPoints(Right(kBusScratch1), aPoints, Right(kBusSum));
}
}
