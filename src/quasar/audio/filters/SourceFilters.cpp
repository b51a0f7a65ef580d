#include "quasar/audio/filters/SourceFilters.h"
#include "quasar/PresetInterface.h"
#include <algorithm>

namespace QuasarAudioLib2 {

static constexpr int kFrames = 64, kFilters = 3;

void SourceFilters::reset(float fs)
{
    for (MMFilter& filter : m_filters)
        filter.reset(fs);
}

void SourceFilters::processTogether(QuasarPresetInterface& preset, std::span<const TJob> jobs)
{
    constexpr size_t kMost = 16;
    for (; jobs.size() > kMost; jobs = jobs.subspan(kMost))
        processTogether(preset, jobs.first(kMost));

    const bool bTruncate = preset.getLegBtRed(), bOversample = !preset.isMobixFilterOversamplingOff();
    float aaaWork[kMost][2][kFrames], aaaInput[kMost][2][kFrames]; // of sources whose filters lie side by side
    int aiOn[kMost];                                               // how many do; 0: one after the other
    for (size_t i = 0; i < jobs.size(); ++i) {
        const TJob& job = jobs[i];
        aiOn[i] = 0;
        if (!preset.isSourceFilterParallel(job.m_source))
            continue;
        for (int f = 0; f < kFilters; ++f)
            aiOn[i] += preset.isSourceFilterOn(job.m_source, f);
        float* const apBuffers[2] = { job.m_left, job.m_right };
        for (int c = 0; c < 2 && apBuffers[c] && aiOn[i]; ++c) {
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
            if (!preset.isSourceFilterOn(job.m_source, f))
                continue;
            const TControls& c = job.m_controls[f];
            auto& points = aaaPoints[uCount];
            std::fill_n(points[0], 2, c.m_cutoff);
            std::fill_n(points[1], 2, c.m_resonance);
            std::fill_n(points[2], 2, c.m_drive);
            float *pLeft = job.m_left, *pRight = job.m_right;
            if (aiOn[i]) {
                std::copy_n(aaaInput[i][0], kFrames, pLeft = aaaWork[i][0]);
                if (pRight)
                    std::copy_n(aaaInput[i][1], kFrames, pRight = aaaWork[i][1]);
            }
            const TMMFilterSettings settings = { preset.getSourceFilterType(job.m_source, f), bTruncate,
                                                 preset.getSourceFilterVersion(job.m_source, f), bOversample,
                                                 preset.isSourceFilterFat(job.m_source, f) ? kSaturationFat
                                                                                           : kSaturationDefault };
            aFilters[uCount] = {
                &job.m_filters->m_filters[f], settings, 2, points[0], points[1], points[2], pLeft, pRight
            };
            auJob[uCount++] = i;
        }
        MMFilter::processTogether({ aFilters, uCount });
        for (size_t k = 0; k < uCount; ++k) {
            const size_t i = auJob[k];
            float* const apBuffers[2] = { jobs[i].m_left, jobs[i].m_right };
            for (int c = 0; c < 2 && apBuffers[c] && aiOn[i]; ++c)
                for (int j = 0; j < kFrames; ++j)
                    apBuffers[c][j] += aaaWork[i][c][j] / float(aiOn[i]);
        }
    }
}

} // namespace QuasarAudioLib2
