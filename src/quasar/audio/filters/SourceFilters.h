#pragma once
#include "quasar/audio/filters/MMFilter.h"

class QuasarPresetInterface;

namespace QuasarAudioLib2 {

// The three filters of one source in a voice, one after the other or side by side
class SourceFilters
{
public:
    explicit SourceFilters(float fs) : m_filters{ MMFilter(fs), MMFilter(fs), MMFilter(fs) } {}
    void reset(float fs);

    struct TControls
    {
        float m_cutoff = 1.0f, m_resonance = 0.0f, m_drive = 0.0f; // at the end of the block, 0 to 1
    };
    struct TJob
    {
        SourceFilters* m_filters;
        int m_source;            // 0 to 3
        TControls m_controls[3]; // only of filters that are on
        float *m_left, *m_right; // 64 frames in place; right null: mono
    };
    // Sources and voices that are ready at the same time share lanes: four stereo sources cost as much as one
    static void processTogether(QuasarPresetInterface& preset, std::span<const TJob> jobs);

private:
    MMFilter m_filters[3];
};

} // namespace QuasarAudioLib2
