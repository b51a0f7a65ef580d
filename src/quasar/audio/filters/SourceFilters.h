#pragma once
#include "quasar/audio/filters/MMFilter.h"

inline namespace vxdsp {
class QuasarPresetInterface;
}

namespace QuasarAudioLib2 {

// The three filters of one source in a voice, in series or in parallel
class SourceFilters
{
public:
    static constexpr int kFilters = 3;

    struct TOrder // which filters are on, and whether they are in parallel
    {
        bool IsOn() const { return m_on[0] || m_on[1] || m_on[2]; }
        bool operator==(const TOrder&) const = default;

        bool m_on[kFilters] = {}, m_parallel = false;
    };
    struct TSettings : TOrder // of a source, the same for all voices
    {
        void Read(QuasarPresetInterface& preset, int source); // 0 to 3
        TMMFilterSettings m_filters[kFilters];
    };
    struct TControls
    {
        float m_cutoff = 1.0f, m_resonance = 0.0f, m_drive = 0.0f; // at the end of the block, 0 to 1
    };
    struct TJob
    {
        SourceFilters* m_filters;
        const TSettings* m_settings;
        TControls m_controls[kFilters]; // of filters that are on
        float *m_left, *m_right;        // 64 frames in place; right null: mono
    };
    // Sources that are ready at the same time share lanes: four stereo ones cost as much as one
    static void processTogether(std::span<const TJob> jobs);

    void reset(float fs);

    // The same for one source. Filters that were switched since the last block fade, so call it for one more block
    // after the last filter was switched off
    static void process(const TJob& job);
    bool isStereo() const { return m_stereo; }        // in the last block
    void startWith(const TOrder& order, bool within); // the source begins, or comes back within a note

private:
    void FadeTo(const TJob& job, const TOrder& from);

    MMFilter m_filters[kFilters];
    // Of the last block
    TOrder m_order;
    TControls m_controls[kFilters];
    bool m_stereo = false;
};

} // namespace QuasarAudioLib2
