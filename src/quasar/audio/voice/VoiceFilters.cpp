/*
 * Filters a group's sum in place, and runs each main filter over many voices in one call.
 * filterSources works for one voice with the settings of the group's first source. runMainFilter
 * gathers jobs from the voices that have input, still ring or must fade, processes them together,
 * then blends the fades and notes which voices without input still ring. These flags persist
 * between blocks, and resetFilters clears them.
 */
#include "quasar/audio/engine/VoiceShared.h"
#include "quasar/audio/voice/QuasarVoice.h"
#include <algorithm>
#include <cmath>

// The filters of sources, and the two main filters, which run for all voices at once

namespace QuasarAudioLib2 {

void QuasarVoice::resetFilters()
{
    for (SourceFilters& filters : m_aSourceFilters)
        filters.reset(m_fSampleRate);
    for (int i = 0; i < 2; ++i) {
        m_aMainFilters[i].reset(m_fSampleRate);
        m_aFilterRings[i] = false;
    }
}

void QuasarVoice::filterSources(const Context& c, const SourceGroup& group)
{
    const int iMaster = group.m_Members.m_iFirst;
    const SourceFilters::TSettings& settings = c.m_Sound.m_aSources[iMaster].m_Filters;
    // A source that hasn't sounded yet needs its filter set up before the first block goes through
    // it.
    if (!(m_uSounded >> iMaster & 1))
        m_aSourceFilters[iMaster].startWith(settings, !group.m_bBegins);
    // m_uFiltered still tells about the previous block here, so it must be read before it is set
    // below. A filter that was just switched off is processed once more.
    if (!settings.IsOn() && !(m_uFiltered >> iMaster & 1))
        return;
    SetBit(m_uFiltered, iMaster, settings.IsOn());
    SourceFilters::TJob job = {
        &m_aSourceFilters[iMaster], &settings, {}, Left(kBusSum), group.m_bStereo ? Right(kBusSum) : nullptr
    };
    const MorphWeights weights = group.m_bMorphed ? morphWeights(c, group.m_Formant, true).m_End : kOnlySource[iMaster];
    for (int f = 0; f < SourceFilters::kFilters; ++f) {
        if (!settings.m_on[f])
            continue;
        const auto control = [&](int i) {
            return renderMean(c, group.m_Members, { weights, weights }, SourceControl(kSourceFilterCutoff + 3 * f + i))
                .m_fEnd;
        };
        // Each filter has three controls in a row, so the second one takes those at 3, 4 and 5
        // after kSourceFilterCutoff.
        job.m_controls[f] = { control(0), control(1), control(2) };
    }
    SourceFilters::process(job);
}

// The switch state is read from the first voice, so the voices passed together must share the same
// sound.
void QuasarVoice::runMainFilter(const EngineBlock& block, QuasarVoice* const* ppVoices, int iVoices, int iFilter)
{
    if (!iVoices)
        return;
    // A filter that is switched fades in or out within this block, except for new notes
    const auto& [bOn, bSwitched, _] = ppVoices[0]->m_Shared.m_Sound.m_aMainFilters[iFilter];
    if (!bOn && !bSwitched)
        return;
    constexpr int kMost = 64;
    constexpr float kSilent = 1e-5f;
    // The arrays below hold 64 voices. Of 150 voices, two lots of 64 are done by recursion, and
    // the remaining 22 here.
    for (; iVoices > kMost; ppVoices += kMost, iVoices -= kMost)
        runMainFilter(block, ppVoices, kMost, iFilter);

    const int iBus = iFilter ? kBusFilter2 : kBusFilter1;
    MMFilter::TJob aJobs[kMost];
    float aaaControls[kMost][3][kQuasarBlockPoints];
    float aaUnfiltered[kMost][2 * kQuasarBlock]; // of those that fade
    QuasarVoice* apVoices[kMost];
    bool aRings[kMost], aFades[kMost]; // without input; while it is switched
    size_t uCount = 0;
    for (int i = 0; i < iVoices; ++i) {
        QuasarVoice& voice = *ppVoices[i];
        const Context c(block, voice);
        const VoiceSound::MainFilter& filter = c.m_Sound.m_aMainFilters[iFilter];
        // uCount only advances once a job is complete, so what a skipped voice wrote here is
        // overwritten by the next one.
        aFades[uCount] = bSwitched && voice.m_dTime > 0.0;
        if (!bOn && !aFades[uCount])
            continue;
        aRings[uCount] = !voice.isFilled(iBus);
        if (aRings[uCount] && !voice.m_aFilterRings[iFilter])
            continue;
        // The filter needs silence as its input to ring out, and an unfilled bus may hold old
        // samples. It counts as filled afterwards, because the tail is written to it.
        if (aRings[uCount])
            voice.clear(iBus);
        voice.m_uFilled |= 1u << iBus;
        voice.m_aFilterRings[iFilter] = true;
        if (aFades[uCount]) {
            // Copies both channels at once, which relies on the right one following the left
            // directly in memory. The blend and the silence test below rely on it too.
            std::copy_n(voice.Left(iBus), (voice.m_bMono ? 1 : 2) * kQuasarBlock, aaUnfiltered[uCount]);
            if (bOn)
                voice.m_aMainFilters[iFilter].startWithin(); // without its state from before it was off
        }

        auto& controls = aaaControls[uCount];
        for (int k = 0; k < 3; ++k) {
            voice.render(c, VoiceControl(kMainFilterCutoff + 3 * iFilter + k), controls[k]);
            if (filter.m_Settings.m_version < 1)
                controls[k][0] = controls[k][1] = controls[k][4]; // older ones move once a block
        }
        // Older filters get two equal points, so their controls stay constant within the block.
        const int iPoints = filter.m_Settings.m_version < 1 ? 2 : kQuasarBlockPoints;
        aJobs[uCount] = { &voice.m_aMainFilters[iFilter],
                          filter.m_Settings,
                          iPoints,
                          controls[0],
                          controls[1],
                          controls[2],
                          voice.Left(iBus),
                          voice.m_bMono ? nullptr : voice.Right(iBus) };
        apVoices[uCount++] = &voice;
    }
    MMFilter::processTogether({ aJobs, uCount });
    for (size_t i = 0; i < uCount; ++i)
        for (int k = 0; aFades[i] && k < (aJobs[i].m_right ? 2 : 1) * kQuasarBlock; ++k) {
            // Rises from 0 over the block and starts again for the right channel. Halfway, f is
            // 0.5 and the output is half filtered; a filter switched on ends filtered, one
            // switched off unfiltered.
            const float f = float(k % kQuasarBlock) / float(kQuasarBlock);
            float& fOut = aJobs[i].m_left[k];
            fOut += (bOn ? 1.0f - f : f) * (aaUnfiltered[i][k] - fOut);
        }
    // Only voices without input are tested, as a quiet moment in the input doesn't mean that the
    // tail has ended. Once no sample exceeds kSilent, the next block without input skips the
    // filter.
    for (size_t i = 0; i < uCount; ++i) {
        if (!aRings[i])
            continue;
        const float* const pFirst = aJobs[i].m_left;
        apVoices[i]->m_aFilterRings[iFilter] = std::any_of(pFirst, pFirst + (aJobs[i].m_right ? 2 : 1) * kQuasarBlock,
                                                           [](float f) { return std::abs(f) > kSilent; });
    }
}
}
