/*
 * Turns the settings of a block into levels, frequencies and pans of partials, and has them
 * played. For the block's end, and in a note's first block for its start too, it mixes the
 * sources, applies effects, formants and gain, and limits the results. The values at the end are
 * kept in the source as the start of the next block, together with the phases, so that partials go
 * on without a jump. reset() only marks a source as unused; its memory is set up by the first
 * process() of the note.
 */
#include "quasar/audio/sources/additive/AdditiveVoice.h"
#include "dsp/FastMath.h"
#include "platform/Memory.h"
#include "quasar/ControlScales.h"
#include "quasar/audio/samples/ZoneData.h"
#include "quasar/audio/sources/SynthWaveform.h"
#include "quasar/audio/sources/formant/FormantVoice.h"
#include <algorithm>
#include <cmath>
#include <utility>

namespace QuasarAudioLib2 {

// Level of each harmonic of a source with weight 1, before the volume control and the effects
// shape it.
static constexpr float kHarmonicLevel = 0.125f;

// What both ends of a block have in common. process() fills it in completely before
// computePartials() reads it.
struct AdditiveVoice::Block
{
    const AdditiveSettings& m_Settings;
    AdditiveWork& m_Work;
    AdditiveEffect* const* m_ppEffects; // null where there is none
    int m_iCount = 0;
    float m_fHighestHz = 0.0f;             // partials fade out towards it
    bool m_aWhitened[kQuasarSources] = {}; // the source's formants are taken out
    const float* m_pFormants = nullptr;    // gains of formants to put in; null: none
    bool m_bAutoGain = false;
};

AdditiveVoice::Source& AdditiveVoice::source(int iSource)
{
    Source& source = m_aSources[iSource];
    // After reset() the flag is false, so the first call of a note sets it and clears what the
    // last note left. Phases and partials stay as they are, since a count of -1 makes process()
    // start them anew.
    if (!std::exchange(m_aPlays[iSource], true)) {
        source.m_iCount = -1;
        source.m_Reader.reset();
        for (AdditiveEffectSlot& slot : source.m_aEffects)
            slot.clear();
    }
    return source;
}

void AdditiveVoice::prepare(int iSource) const
{
    PrepareMemoryForWriting(&m_aSources[iSource], sizeof m_aSources[iSource]);
}

int AdditiveVoice::getAdditiveDisplayData(int iSource, float* pAmps, float* pHz) const
{
    const Source& source = m_aSources[iSource];
    // A count of -1 means that no block is finished yet, so m_Now holds nothing to show.
    if (!m_aPlays[iSource] || source.m_iCount < 0)
        return 0;
    std::copy_n(source.m_Now.m_Levels.m_a, source.m_iCount, pAmps);
    std::copy_n(source.m_Now.m_Hz.m_a, source.m_iCount, pHz);
    return source.m_iCount;
}

void AdditiveVoice::startPhases(Source& source, const AdditiveSettings& settings, const ZoneAdditiveData* pData,
                                VXRandomnessSource& random) const
{
    const auto Fill = [&](float fPhase) {
        // A cycle is 2^32 units, so a phase of 0.25 becomes 0x40000000. Going through int64_t
        // makes negative phases wrap round, where a direct conversion to unsigned would be
        // undefined.
        std::fill_n(source.m_aPhases, std::size(source.m_aPhases), uint32_t(int64_t(double(fPhase) * 0x1p32)));
    };
    if (!settings.m_bResynth && settings.m_fPhase < 1.0f) {
        Fill(settings.m_fPhase);
        return;
    }
    // The recording may have fewer partials than there are phases, so those it doesn't cover begin
    // at 0.
    Fill(0.0f);
    if (!settings.m_bResynth)
        for (int i = 0; i < PartialRow::kMost; ++i)
            source.m_aPhases[i] = random.Next();
    else if (pData && !settings.m_bSamePhases)
        for (int i = 0; i < std::min(pData->numPartials, PartialRow::kMost); ++i)
            source.m_aPhases[i] = uint32_t(int64_t(double(pData->initialPhases[size_t(i)]) * 0x1p32));
}

// Mixes levels, deviations and pans of all sources. m_Reference gets the levels with their formants left in.
void AdditiveVoice::readSources(const Block& b, bool bEnd, Partials& out)
{
    const int iCount = b.m_iCount;
    float* const pLevels = out.m_Levels.m_a;
    float* const pDeviations = b.m_Work.m_Deviations.m_a;
    float* const pPans = out.m_Pans.m_a;
    float* const pReference = b.m_Work.m_Reference.m_a;
    float fSum = 0.0f, fHarmonics = 0.0f;
    bool bRecordings = false;
    for (const AdditiveSettings::Source& source : b.m_Settings.m_aSources) {
        fSum += source.m_fWeight;
        if (source.m_bResynth)
            bRecordings |= source.m_fWeight > 0.0f;
        else
            fHarmonics += source.m_fWeight;
    }
    // Levels are added up by weight, but deviations and pans are averages, so they need the
    // weights' share in the sum. With harmonics and a recording at 0.5 each, pans begin at 0.25,
    // and a recorded pan of 1 adds 0.5 to give 0.75.
    const float fShare = fSum > 0.0f ? 1.0f / fSum : 0.0f;
    std::fill_n(pLevels, iCount, kHarmonicLevel * fHarmonics);
    std::fill_n(pDeviations, iCount, 0.0f);
    std::fill_n(pReference, iCount, kHarmonicLevel * fHarmonics);
    std::fill_n(pPans, iCount, bRecordings ? 0.5f * fShare * fHarmonics : 0.5f);
    if (!bRecordings)
        return;

    for (int s = 0; s < kQuasarSources; ++s) {
        const AdditiveSettings::Source& source = b.m_Settings.m_aSources[s];
        const float fWeight = source.m_fWeight;
        if (!source.m_bResynth || fWeight <= 0.0f)
            continue;
        PartialRow* const aRead = b.m_Work.m_aRead;
        if (source.m_pData) {
            this->source(s).m_Reader.read(*source.m_pData, At(bEnd, source.m_Time), iCount, aRead[0].m_a, aRead[1].m_a,
                                          aRead[2].m_a);
        } else {
            // Without data the source adds no level, but its pans must still count as centred, or
            // the average would lean to the left.
            std::fill_n(aRead[0].m_a, iCount, 0.0f);
            std::fill_n(aRead[1].m_a, iCount, 0.0f);
            std::fill_n(aRead[2].m_a, iCount, 0.5f);
        }
        // Taken before the formants are divided out below, as auto gain compares with the
        // untouched levels.
        for (int i = 0; i < iCount; ++i)
            pReference[i] += fWeight * aRead[0][i];
        if (b.m_aWhitened[s])
            b.m_Settings.m_pFormants->mulInverseGains(s, source.m_fFormantHz, iCount, aRead[1].m_a, aRead[0].m_a);
        const float fOwn = fShare * fWeight, fVariation = fOwn * source.m_fPitchVariation;
        for (int i = 0; i < iCount; ++i) {
            pLevels[i] += fWeight * aRead[0][i];
            pDeviations[i] += fVariation * aRead[1][i];
            pPans[i] += fOwn * aRead[2][i];
        }
    }
}

// Level of the loudest partial. Those above 5 kHz count less, and from 7 kHz on not at all.
static float Loudness(const float* pLevels, const float* pHz, int iCount)
{
    float fMost = 0.0f;
    for (int i = 0; i < iCount; ++i) {
        // The weight falls in a straight line: at 6000 Hz it is 1000 * 0.0005 = 0.5.
        const float fShare = std::min(std::max((7000.0f - pHz[i]) * 0.0005f, 0.0f), 1.0f);
        fMost = std::max(fMost, fShare * pLevels[i]);
    }
    return fMost;
}

// Multiplies levels by the curve's gains at the partials' pitches. An octave is a tenth of the curve.
static void MulCurve(const Envelope& curve, float fShift, int iCount, const float* pHz, float* pLevels)
{
    int iHint = 0;
    for (int i = 0; i < iCount; ++i) {
        // Silent partials need no lookup, and a frequency of 0 has no logarithm. Written as
        // negations, the tests skip NaN as well.
        if (!(pLevels[i] > 0.0f) || !(pHz[i] > 0.0f))
            continue;
        // 440 Hz is note 69, and each doubling of the frequency adds 12 notes.
        const float fPlace = ControlOfNote(69.0f + 12.0f * ExactLog2(pHz[i] * (1.0f / 440.0f)));
        const float f = curve.getCurveValueAt(std::clamp(fPlace, 0.0f, 1.0f) + 0.5f - fShift, iHint);
        // A curve value of 0.5 gives a gain of 0.25, and the top of the curve, 1, gives 2.
        pLevels[i] *= 2.0f * f * f * f;
    }
}

// Frequencies come before formants, pans and the curve, which all look them up. fAutoGain is
// worked out only at the block's end and is otherwise just read, so the end has to be computed
// before the start.
void AdditiveVoice::computePartials(const Block& b, bool bEnd, float& fAutoGain, Partials& out)
{
    const AdditiveSettings& settings = b.m_Settings;
    const int iCount = b.m_iCount;
    float *const pLevels = out.m_Levels.m_a, *const pHz = out.m_Hz.m_a, *const pPans = out.m_Pans.m_a;
    readSources(b, bEnd, out);
    const AdditiveEffect* const* const ppEffects = b.m_ppEffects;
    if (ppEffects[1]) {
        ppEffects[1]->getHz(bEnd, iCount, b.m_Work.m_Deviations.m_a, pHz);
    } else {
        for (int i = 0; i < iCount; ++i)
            pHz[i] = (float(i + 1) + b.m_Work.m_Deviations[i]) * settings.m_fHz;
    }

    // A control of 0.5 gives a gain of 0.125.
    const float fControl = At(bEnd, settings.m_Level), fLevel = fControl * fControl * fControl;
    const auto Shape = [&](float* pValues) {
        for (int i = 0; i < iCount; ++i)
            pValues[i] *= fLevel;
        // Slot 1 changes pitches only, so it is left out here. A curve takes the place of both
        // level effects.
        for (const int iSlot : { 0, 2 })
            if (ppEffects[iSlot] && !settings.m_pCurve)
                ppEffects[iSlot]->mulAmps(bEnd, iCount, pValues);
    };
    Shape(pLevels);
    if (b.m_pFormants)
        FormantVoice::mulCurve(b.m_pFormants, iCount, pHz, pLevels);
    if (b.m_bAutoGain && bEnd) {
        float* const pReference = b.m_Work.m_Reference.m_a;
        // The reference goes through the same volume and effects, so that the ratio shows only
        // what the formants have changed.
        Shape(pReference);
        // The small addend prevents a division by zero when all partials are silent, and the limit
        // of 16 keeps nearly silent ones from being blown up.
        fAutoGain = std::min(Loudness(pReference, pHz, iCount) / (Loudness(pLevels, pHz, iCount) + 1e-10f), 16.0f);
    }

    // Partials fade out towards the highest frequency and below 25 Hz, and the last one by the fraction of the count
    const float fPartials = At(bEnd, settings.m_Count) + 0.000001f, fHighest = b.m_fHighestHz, fGain = fAutoGain;
    if (ppEffects[2]) {
        // readSources() has finished with this row, so it can hold the effect's pans. They count
        // as offsets from the centre: 0.7 moves a partial by 0.2 to the right of its own pan.
        float* const pPlaces = b.m_Work.m_aRead[2].m_a;
        ppEffects[2]->getPans(bEnd, iCount, pHz, pPlaces);
        for (int i = 0; i < iCount; ++i)
            pPans[i] += pPlaces[i] - 0.5f;
    }
    for (int i = 0; i < iCount; ++i) {
        const float fHz = std::min(std::max(pHz[i], 0.0f), fHighest);
        // The upper fade is 1000 Hz wide: with a limit of 15000 Hz, a partial at 14500 Hz gets
        // 0.5. At the low end, 12.5 Hz gives 0.5, too.
        const float fEdge = std::min(std::max((fHighest - fHz) * 0.001f, 0.0f), std::min(fHz * 0.04f, 1.0f));
        // With a count of 3.25, partials 0 to 2 are at full level, partial 3 gets 0.25 and later
        // ones nothing.
        const float fPart = std::min(std::max(fPartials - float(i), 0.0f), 1.0f);
        pLevels[i] = std::min(std::max(pLevels[i] * fGain, 0.0f), 1.0f) * fEdge * fPart;
        pHz[i] = fHz;
        pPans[i] = std::min(std::max(pPans[i], 0.0f), 1.0f);
    }
    if (settings.m_pCurve)
        MulCurve(*settings.m_pCurve, At(bEnd, settings.m_CurveShift), iCount, pHz, pLevels);
    // The oscillators load eight values at a time, so the places behind the last partial must hold
    // silence.
    for (PartialRow* p : { &out.m_Levels, &out.m_Hz, &out.m_Pans })
        std::fill(p->m_a + iCount, p->m_a + PartialRow::Padded(iCount), 0.0f);
}

void AdditiveVoice::process(int iSource, const AdditiveSettings& settings, const AdditiveEffectBlock& block,
                            float fSampleRate, AdditiveWork& work, float* pLeft, float* pRight)
{
    Source& source = this->source(iSource);
    AdditiveEffect* apEffects[3];
    for (int k = 0; k < 3; ++k) {
        // Must run before computePartials(), as the effects' answers there depend on the state
        // that process() brings up to date. An effect that is switched off leaves a null pointer.
        apEffects[k] = source.m_aEffects[k].get(settings.m_aEffects[k], block.m_Random);
        if (apEffects[k])
            apEffects[k]->process(settings.m_aaEffectParams[k], block);
    }
    Block b{ .m_Settings = settings, .m_Work = work, .m_ppEffects = apEffects };
    // The larger count rules, so that partials which fade out during the block are still played. A
    // count of 3.25 is rounded up to 4, while 3 stays 3.
    b.m_iCount = std::clamp(int(std::max(settings.m_Count.m_fStart, settings.m_Count.m_fEnd) + 0.999f), 0,
                            int(PartialRow::kMost));
    b.m_fHighestHz = std::min(0.5f * fSampleRate, 15000.0f);
    float fAutoGain = 1.0f;
    if (settings.m_pFormants) {
        float aTimes[kQuasarSources];
        for (int s = 0; s < kQuasarSources; ++s)
            aTimes[s] = settings.m_aSources[s].m_Time.m_fEnd;
        // Has to come before computePartials(), which divides out the formants of the sources
        // marked in m_aWhitened.
        b.m_pFormants = settings.m_pFormants->getFiltersAtTime(settings.m_iFormantSource, aTimes, b.m_aWhitened);
        b.m_bAutoGain = settings.m_bAutoGain || (!settings.m_bResynth && b.m_aWhitened[iSource] &&
                                                 settings.m_pFormants->hasAnalysedFormant(settings.m_iFormantSource));
    }

    // Each block begins where the last one ended. New partials fade in where they are at its end
    computePartials(b, true, fAutoGain, work.m_Next);
    if (source.m_iCount < 0) {
        startPhases(source, settings, settings.m_aSources[iSource].m_pData.get(), block.m_Random);
        computePartials(b, false, fAutoGain, source.m_Now);
    } else {
        // Growing from 3 partials to 5, partials 3 and 4 begin at level 0 with the frequency and
        // pan they have at the end, so that they neither glide nor wander while they fade in.
        for (int i = source.m_iCount; i < PartialRow::Padded(b.m_iCount); ++i) {
            source.m_Now.m_Levels[i] = 0.0f;
            source.m_Now.m_Hz[i] = work.m_Next.m_Hz[i];
            source.m_Now.m_Pans[i] = work.m_Next.m_Pans[i];
        }
    }

    // Kept away from 0 and 1, because the reader of asymmetric waves divides by the symmetry and
    // by 1 minus it.
    const float fSymmetry = std::clamp(settings.m_Symmetry.m_fEnd, 0.025f, 0.975f);
    const bool bSymmetric =
        std::abs(fSymmetry - 0.5f) < 0.0001f && settings.m_Symmetry.m_fStart == settings.m_Symmetry.m_fEnd;
    const PartialBlock partials{ source.m_Now, work.m_Next,         b.m_iCount,
                                 fSampleRate,  settings.m_bResynth, settings.m_bHoldPitch };
    if (settings.m_bSine && bSymmetric)
        partials.AddSines(source.m_aPhases, pLeft, pRight);
    else if (settings.m_pWave && settings.m_pWave->getNumFrames() >= SynthWaveform::kSynthFrames)
        partials.AddWaves(*settings.m_pWave, bSymmetric ? 0.5f : fSymmetry, source.m_aPhases, pLeft, pRight);
    // The end of this block becomes the start of the next. Only rows up to the padded count are
    // valid in m_Next, so no more is copied.
    const int iPadded = PartialRow::Padded(b.m_iCount);
    std::copy_n(work.m_Next.m_Levels.m_a, iPadded, source.m_Now.m_Levels.m_a);
    std::copy_n(work.m_Next.m_Hz.m_a, iPadded, source.m_Now.m_Hz.m_a);
    std::copy_n(work.m_Next.m_Pans.m_a, iPadded, source.m_Now.m_Pans.m_a);
    source.m_iCount = b.m_iCount;
}
}
