#pragma once
#include "quasar/audio/effects/ambience/Worker.h"

namespace QuasarAudioLib2 {

struct AmbienceSettings
{
    // A change of these makes a new network
    float m_fSize = 1.0f; // mean length of a line, ms
    int m_iPairs = 1;     // of lines, up to 64
    int m_iSeed = 1000;   // decides where the lines are

    float m_fTime = 1500.0f;                             // until the sound has lost 60 dB, ms
    float m_fLowCorner = 60.0f, m_fHighCorner = 6000.0f; // Hz
    float m_fLowTime = 0.5f, m_fHighTime = 0.5f;         // decay beyond the corners, as a multiple of m_fTime
    float m_fDiffusion = 1000.0f;                        // where the all-passes turn the phase by 90 degrees, Hz
    bool m_bHold = false;                                // the present sound goes on for ever, no input comes in
};

// Turns settings into the plan, the filters and the gains of the reverb's network. A new network takes the place of the
// old one in silence: the reverb fades out, and in again.
class ClickFreePlanner
{
public:
    ClickFreePlanner(float fSampleRate, Worker& worker) : m_fSampleRate(fSampleRate), m_Worker(worker) {}

    void Set(const AmbienceSettings& settings);
    void tick(int iFrames); // after the worker has processed as many frames
    void snap();            // applies all settings at once, without a fade
    const Worker::Plan& GetPlan() const { return m_Plan; }

private:
    void Rebuild(float fFadeSeconds);
    void Arrange(const int* piReaders, const int* piGaps, int* piPlaces);
    void ChangeFilters(int iFrames); // the change takes iFrames
    void ChangeGains(float fSeconds);

    const float m_fSampleRate;
    Worker& m_Worker;
    AmbienceSettings m_Settings, m_Built{ .m_iPairs = 0 }; // m_Built: of the newest network, or of the one to come
    int m_iFadeFrames = 0;                                 // left until the new network comes
    int m_iLines = 0;
    Worker::Plan m_Plan;
    alignas(32) float m_afWays[Worker::kMaxLines]; // frames from where a line writes to where its reader is
};

} // namespace QuasarAudioLib2
