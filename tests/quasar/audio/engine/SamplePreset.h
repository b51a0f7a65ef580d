/*
 * Gives tests a preset that plays one generated tone, and a rig that measures pitch and steps in
 * the output. The constructor builds the recording, loop markers and grain windows in memory; the
 * overrides hand out pointers to these members, which hold good only while the preset lives.
 */
#pragma once
#include "EngineRig.h"
#include "quasar/audio/samples/AudioFile.h"
#include "quasar/audio/samples/WarpPoints.h"
#include <cmath>

// Sources whose zones have a second of a tone at middle C, with a loop in it, and nothing else
struct SamplePreset : StandInPreset
{
    static constexpr int kFrames = 48000, kCycle = 183; // 262.3 Hz at 48 kHz
    static constexpr float kToneHz = 48000.0f / float(kCycle);

    SamplePreset()
    {
        Set(kOutputLimiterOn, 0);
        Set(kAhd1Attck, 0.0f);
        std::vector<short> v;
        for (int i = 0; i < kFrames; ++i)
            v.push_back(short(16000.0 * std::sin(2.0 * M_PI * i / kCycle)));
        short const* p = v.data();
        m_File.assign(&p, 1, kFrames, 48000.0f, 0.575f, false);
        // Times in seconds. The loop runs from frame 9150 to 27450, exactly 100 cycles, so its end
        // meets its start at the same phase. The loop getters name these two points by index, 1
        // and 2.
        for (double d : { 0.0, 50.0 * kCycle / 48000.0, 150.0 * kCycle / 48000.0, 1.0 })
            m_Markers.insertEvenIfExists(d);
        for (int i = 0; i < 500; ++i) {
            // Rises from 0 to almost 1 in the middle and falls back to 0 at 499; the second window
            // is its square, hence narrower.
            m_aaWindows[0][i] = float(0.5 - 0.5 * std::cos(2.0 * M_PI * i / 499.0));
            m_aaWindows[1][i] = m_aaWindows[0][i] * m_aaWindows[0][i];
        }
        for (int s = 0; s < kQuasarSources; ++s)
            Set(kAVAOn + s, 0);
        SetMode(0, 1);
    }
    void SetMode(int iSource, int iMode) // 0: grains, 1: sampler
    {
        Set(kAGrOn + iSource, 1);
        Set(kAGrMode + iSource, iMode);
    }
    bool isGranularOn(int s) override { return getBoolParamValue(kAGrOn + s); }
    int getGranularMode(int s) override { return getIntParamValue(kAGrMode + s); }
    QuasarAudioLib2::AudioFile* getGranularData(int, int) override { return &m_File; }
    // The parameter has to be 0 or 1, as there are just two windows.
    float* getGranularParams(int s) override { return m_aaWindows[getIntParamValue(kAGrWind + s)]; }
    QuasarAudioLib2::WarpPoints* getZoneWarpMarkers(int, int) override { return &m_Markers; }
    int getZoneLoopStartMarker(int, int) override { return 1; }
    int getZoneLoopEndMarker(int, int) override { return 2; }
    int getZoneLoopMode(int, int) override { return kLoopContinuous; }
    int getZoneKey(int, int) override { return 60; }
    // 0.5 leaves the pitch alone: key 72 is expected at twice kToneHz.
    float getZoneFineTune(int, int) override { return 0.5f; }
    float getZoneCoarseTune(int, int) override { return 0.5f; }

    QuasarAudioLib2::AudioFile m_File;
    QuasarAudioLib2::WarpPoints m_Markers;
    float m_aaWindows[2][500];
};

struct SampleRig : EngineRig<SamplePreset>
{
    // What has been played since a frame: pitch, and the largest step between two frames
    float Hz(size_t uFrom) const
    {
        int iCycles = 0;
        // Counts rises through zero, one per cycle: 48000 frames of 524.6 Hz give 524 or 525.
        // uFrom has to be less than the size, since the divisor is the number of frames left.
        for (size_t i = uFrom + 1; i < m_vLeft.size(); ++i)
            iCycles += m_vLeft[i] >= 0.0f && m_vLeft[i - 1] < 0.0f;
        return 48000.0f * float(iCycles) / float(m_vLeft.size() - uFrom);
    }
    float LargestStep(size_t uFrom) const
    {
        float f = 0.0f;
        for (size_t i = uFrom + 1; i < m_vLeft.size(); ++i)
            f = std::max(f, std::abs(m_vLeft[i] - m_vLeft[i - 1]));
        return f;
    }
};
