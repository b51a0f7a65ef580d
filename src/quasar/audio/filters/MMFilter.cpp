#include "quasar/audio/filters/MMFilter.h"

namespace QuasarAudioLib2 {

MMFilter::MMFilter(float fs) : m_sampleRate(fs) { reset(fs); }
MMFilter::~MMFilter() = default;

void MMFilter::reset(float fs)
{
    m_sampleRate = fs;
    for (KAFilterBiquad& filter : m_biquads)
        filter.setSampleRate(fs);
}

void MMFilter::processTogether(std::span<const TJob> jobs)
{
    for (const TJob& job : jobs)
        job.m_filter->process(job.m_settings, job.m_left, job.m_right);
}

void MMFilter::process(const TMMFilterSettings& settings, float* left, float* right)
{
    for (KAFilterBiquad& filter : m_biquads) {
        filter.setCutoff(12.0f + 120.0f * settings.m_cutoff);
        filter.setResonance(settings.m_resonance);
    }
    m_biquads[0].process(left, 64);
    if (right)
        m_biquads[1].process(right, 64);
}

void MMFilter::processA(int type, int points, float* cutoff, float* resonance, float* drive, float*, float* left,
                        float* right, bool truncate, bool, bool, int version, bool oversample,
                        MMFilterSaturationType saturation)
{
    if (points > 1)
        process({ type, cutoff[points - 1], resonance[points - 1], drive[points - 1], truncate, version, oversample,
                  saturation },
                left, right);
}

void MMFilter::processMonoA(int type, int points, float* cutoff, float* resonance, float* drive, float*, float* left,
                            bool truncate, bool, bool, int version, bool oversample, MMFilterSaturationType saturation)
{
    processA(type, points, cutoff, resonance, drive, nullptr, left, nullptr, truncate, false, false, version,
             oversample, saturation);
}

} // namespace QuasarAudioLib2
