#pragma once
#include <memory>
#include <span>

namespace QuasarAudioLib2 {

enum MMFilterSaturationType : int { kSaturationDefault, kSaturationNormal, kSaturationFat = 2 };

// The kind of a filter. Cutoff (see NoteOfControl), resonance and drive, all from 0 to 1, are passed apart.
struct TMMFilterSettings
{
    int m_type = 0;          // see FilterInfo.h
    bool m_truncate = false; // how older presets reduce bits
    int m_version = 1;       // 0 for filters of older presets
    bool m_oversample = true;
    MMFilterSaturationType m_saturation = kSaturationDefault;
};

// The filter of voices and effects: 39 types, each a mode of a filter model. Works on 64 frames in place. A new type
// under a held note fades in.
class MMFilter
{
public:
    explicit MMFilter(float fs = 44100.0f);
    MMFilter(const MMFilter&) = delete;
    MMFilter& operator=(const MMFilter&) = delete;
    ~MMFilter();

    void reset(float fs); // forgets the signal; allocates if the rate is higher than ever
    void startWithin(); // the same in the middle of a signal: the input fades in, or each echo would begin with a click

    void process(const TMMFilterSettings& settings, float cutoff, float resonance, float drive, float* left,
                 float* right); // right null: mono

    // For a filter that was mono and goes on in stereo: the right side gets the state of the left one
    void joinSides();
    // True for models of circuits, where that is fast; combs have to copy their delay lines
    static bool canJoinSides(const TMMFilterSettings& settings);

    // Processes many filters at a time, mainly those of voices: equal models share vector lanes. The result is the same
    // as one after another, in a fraction of the time.
    struct TJob
    {
        MMFilter* m_filter;
        TMMFilterSettings m_settings;
        int m_points; // of the controls: the first is the start of the block, the last its end; 2, 3, 5, 9 or 17
        const float *m_cutoff, *m_resonance, *m_drive;
        float *m_left, *m_right; // right null: mono
    };
    static void processTogether(std::span<const TJob> jobs);

    // The same for one filter. The fourth array, the two flags in the middle and the saturation have no effect.
    void processA(int type, int points, float* cutoff, float* resonance, float* drive, float*, float* left,
                  float* right, bool truncate, bool, bool, int version, bool oversample,
                  MMFilterSaturationType saturation);
    void processMonoA(int type, int points, float* cutoff, float* resonance, float* drive, float*, float* left,
                      bool truncate, bool, bool, int version, bool oversample, MMFilterSaturationType saturation);

private:
    struct TModels;
    struct TControls
    {
        float m_cutoff, m_resonance, m_drive;
    };

    static TControls Point(const TJob& job, int i) { return { job.m_cutoff[i], job.m_resonance[i], job.m_drive[i] }; }
    static int PartsOf(const TJob& job);
    bool IsNew(const TMMFilterSettings& settings) const
    {
        return settings.m_type != m_type || settings.m_oversample != m_oversample;
    }
    void SetType(const TMMFilterSettings& settings, const TControls& controls);
    void SetControls(TControls controls);
    void Run(const TJob& job);
    void Switch(const TJob& job);
    void Guard(float* left, float* right);

    std::unique_ptr<TModels> m_models;
    float m_sampleRate = 0.0f, m_maxNote = 0.0f;
    int m_type = -1; // -1: the next block sets up the models
    bool m_oversample = true, m_fadeIn = false;
    TControls m_controls = { -1.0f, -1.0f, -1.0f }; // present values of the models
};

} // namespace QuasarAudioLib2
