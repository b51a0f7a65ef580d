/*
 * Runs up to three filters over blocks of 64 frames, either one after the other or side by side
 * with their mean as output. processTogether handles many sources at once and takes the order of
 * filters as given; it neither reads nor updates what is kept of the last block. process does this
 * for one source: it compares the order with that of the last block and either passes the job on
 * or lets FadeTo blend the two orders. So a switched filter fades only if the block goes through
 * process.
 */
#include "quasar/audio/filters/SourceFilters.h"
#include "quasar/PresetInterface.h"
#include <algorithm>
#include <utility>

namespace QuasarAudioLib2 {

static constexpr int kFrames = 64;

void SourceFilters::TSettings::Read(QuasarPresetInterface& preset, int source)
{
    m_parallel = preset.isSourceFilterParallel(source);
    for (int f = 0; f < kFilters; ++f) {
        m_on[f] = preset.isSourceFilterOn(source, f);
        // A filter that is off keeps its former settings, because FadeTo still runs it with them
        // for the block in which it fades out.
        if (m_on[f])
            m_filters[f] = { preset.getSourceFilterType(source, f), preset.getLegBtRed(),
                             preset.getSourceFilterVersion(source, f), !preset.isMobixFilterOversamplingOff(),
                             preset.isSourceFilterFat(source, f) ? kSaturationFat : kSaturationDefault };
    }
}

void SourceFilters::reset(float fs)
{
    for (MMFilter& filter : m_filters)
        filter.reset(fs);
}

void SourceFilters::processTogether(std::span<const TJob> jobs)
{
    constexpr size_t kMost = 16;
    // The work arrays below hold 16 jobs, so longer lists go through in full batches first and the
    // rest follows here.
    for (; jobs.size() > kMost; jobs = jobs.subspan(kMost))
        processTogether(jobs.first(kMost));

    // Parallel filters get the same input, and the output is their mean
    float aaaInput[kMost][2][kFrames], aaaWork[kMost][2][kFrames];
    for (size_t i = 0; i < jobs.size(); ++i) {
        const TJob& job = jobs[i];
        float* const apBuffers[2] = { job.m_left, job.m_right };
        // The buffers become the sum of the parallel filters, so they are cleared once their input
        // is saved. With all filters off they stay as they are and the dry sound passes.
        for (int c = 0; c < 2 && apBuffers[c] && job.m_settings->m_parallel && job.m_settings->IsOn(); ++c) {
            std::copy_n(apBuffers[c], kFrames, aaaInput[i][c]);
            std::fill_n(apBuffers[c], kFrames, 0.0f);
        }
    }

    for (int f = 0; f < kFilters; ++f) {
        MMFilter::TJob aFilters[kMost];
        float aaaPoints[kMost][3][2];
        size_t auJob[kMost], uCount = 0;
        for (size_t i = 0; i < jobs.size(); ++i) {
            const TJob& job = jobs[i];
            if (!job.m_settings->m_on[f])
                continue;
            // Both points of a control get the same value. The filter jobs point into aaaPoints,
            // so it has to live until they have been processed.
            const TControls& c = job.m_controls[f];
            auto& points = aaaPoints[uCount];
            std::fill_n(points[0], 2, c.m_cutoff);
            std::fill_n(points[1], 2, c.m_resonance);
            std::fill_n(points[2], 2, c.m_drive);
            float *pLeft = job.m_left, *pRight = job.m_right;
            // In series a filter works in the buffer itself and hears the one before it. In
            // parallel it gets a fresh copy, since it overwrites its input.
            if (job.m_settings->m_parallel) {
                std::copy_n(aaaInput[i][0], kFrames, pLeft = aaaWork[i][0]);
                if (pRight)
                    std::copy_n(aaaInput[i][1], kFrames, pRight = aaaWork[i][1]);
            }
            aFilters[uCount] = { &job.m_filters->m_filters[f],
                                 job.m_settings->m_filters[f],
                                 2,
                                 points[0],
                                 points[1],
                                 points[2],
                                 pLeft,
                                 pRight };
            // Jobs without this filter are left out, so the index of the job is kept to find its
            // buffers afterwards.
            auJob[uCount++] = i;
        }
        MMFilter::processTogether({ aFilters, uCount });
        for (size_t k = 0; k < uCount; ++k) {
            const size_t i = auJob[k];
            const TSettings& settings = *jobs[i].m_settings;
            // With two filters on, each adds half. The sum can't be 0, because this job has at
            // least filter f on.
            const float fShare = 1.0f / float(settings.m_on[0] + settings.m_on[1] + settings.m_on[2]);
            float* const apBuffers[2] = { jobs[i].m_left, jobs[i].m_right };
            for (int c = 0; c < 2 && apBuffers[c] && settings.m_parallel; ++c)
                for (int j = 0; j < kFrames; ++j)
                    apBuffers[c][j] += fShare * aaaWork[i][c][j];
        }
    }
}

void SourceFilters::startWith(const TOrder& order, bool within)
{
    // Taking over the order here keeps the next process from fading out of an order that belongs
    // to an earlier sound.
    m_order = order;
    for (int f = 0; within && f < kFilters; ++f)
        m_filters[f].startWithin();
}

void SourceFilters::process(const TJob& job)
{
    SourceFilters& filters = *job.m_filters;
    const TOrder from = std::exchange(filters.m_order, *job.m_settings);
    if (job.m_right && !filters.m_stereo)
        for (MMFilter& filter : filters.m_filters)
            filter.joinSides();
    filters.m_stereo = job.m_right;
    // The job has controls only for filters that are on. Those of a filter just switched off stay
    // from its last block, and FadeTo uses them.
    for (int f = 0; f < kFilters; ++f)
        if (job.m_settings->m_on[f])
            filters.m_controls[f] = job.m_controls[f];
    if (from == filters.m_order)
        processTogether({ &job, 1 });
    else
        filters.FadeTo(job, from);
}

// Each filter's share glides from its old value, and so does the change between series and parallel
void SourceFilters::FadeTo(const TJob& job, const TOrder& from)
{
    const TOrder& to = m_order;
    // Runs from a at frame 0 to 63/64 of the way at the last frame, so the next block goes on at
    // b.
    const auto Way = [](float a, float b, int i) { return a + (b - a) * float(i) / float(kFrames); };
    const auto Share = [](const TOrder& order, bool on) {
        return on ? 1.0f / float(order.m_on[0] + order.m_on[1] + order.m_on[2]) : 0.0f;
    };
    float* const apBuffers[2] = { job.m_left, job.m_right }; // in series
    float aaInput[2][kFrames], aaBeside[2][kFrames], aaWork[2][kFrames];
    const int channels = job.m_right ? 2 : 1;
    for (int c = 0; c < channels; ++c)
        for (int i = 0; i < kFrames; ++i) {
            aaInput[c][i] = apBuffers[c][i];
            // Without filters the parallel output is the dry sound. When the first filter comes
            // on, the dry share falls from 1 to 0 while the filter's share rises from 0 to 1.
            aaBeside[c][i] = Way(!from.IsOn(), !to.IsOn(), i) * apBuffers[c][i];
        }
    for (int f = 0; f < kFilters; ++f) {
        const bool wasOn = from.m_on[f], on = to.m_on[f];
        if (!wasOn && !on)
            continue;
        if (!wasOn)
            m_filters[f].startWithin(); // without what it heard before
        // The filter's input lies between the series signal and the original input, as far as the
        // change to parallel has come.
        for (int c = 0; c < channels; ++c)
            for (int i = 0; i < kFrames; ++i)
                aaWork[c][i] =
                    apBuffers[c][i] + Way(from.m_parallel, to.m_parallel, i) * (aaInput[c][i] - apBuffers[c][i]);
        const TControls& controls = m_controls[f];
        m_filters[f].process(job.m_settings->m_filters[f], controls.m_cutoff, controls.m_resonance, controls.m_drive,
                             aaWork[0], job.m_right ? aaWork[1] : nullptr);
        for (int c = 0; c < channels; ++c)
            for (int i = 0; i < kFrames; ++i) {
                // Both outputs are built at once: in series the filter fades against being
                // bypassed, beside it its share glides, for example from 1 to 0.5 when a second
                // filter joins. The last loop blends the two.
                apBuffers[c][i] += Way(wasOn, on, i) * (aaWork[c][i] - apBuffers[c][i]);
                aaBeside[c][i] += Way(Share(from, wasOn), Share(to, on), i) * aaWork[c][i];
            }
    }
    for (int c = 0; c < channels; ++c)
        for (int i = 0; i < kFrames; ++i)
            apBuffers[c][i] += Way(from.m_parallel, to.m_parallel, i) * (aaBeside[c][i] - apBuffers[c][i]);
}

} // namespace QuasarAudioLib2
