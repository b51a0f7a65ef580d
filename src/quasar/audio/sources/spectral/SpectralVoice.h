#pragma once
#include "quasar/audio/sources/spectral/OverlappedFrames.h"
#include "quasar/audio/sources/spectral/SpectralKernels.h"
#include "quasar/audio/sources/spectral/SpectralSettings.h"

namespace QuasarAudioLib2 {

// Plays the spectra of up to four sources: at any pitch and speed, as tones or as noise. Sources that are morphed
// become one spectrum before they become sound. Nothing is cleared for a note; memory that no note has needed is never
// touched.
class SpectralVoice
{
public:
    // A note begins. pWaits: samples until each source's first frame, so that not all are computed at once
    void reset(int const* pWaits);
    void stop(); // gives back the memory of its effects, which all notes share
    // Adds a block. iSource: keeps the overlapping frames and the effects, which follow its pitch. pRight may be null
    void process(int iSource, SpectralSettings const& settings, float fSampleRate, SpectralWork& work, float* pLeft,
                 float* pRight, VXRandomnessSource& random);

    // The last frame that was kept for this, real and imaginary parts in turn. The next frame of iSource is kept for
    // the next call
    float const* getSpectralDisplayData(int iSource, int& iBins);

private:
    struct Source
    {
        float m_fReadTime;   // seconds in the recording; -1: none yet
        float m_fTransient;  // how much of an onset there was; only ever falls
        int m_iLastFrame;    // -1: none yet
        float m_fBlockEnd;   // seconds in the recording, where the last block has come to
        float m_fWayBack;    // seconds that the last blocks went back, faster than any glide, as a smoothed jump does
        bool m_bLeaptBack;   // the place has leapt back since the last frame, as in a loop
        bool m_bSharpStart;  // the last frame began without a fade
        bool m_bOnset;       // an onset has been reached and waits for the next frame
        float m_fOnsetTime;  // of the last onset
        float m_fTimeOffset; // seconds by which the recording is played later, so that onsets are heard
        int m_iOnsetHint;
        TonePhases m_aPhases[2];
        OverlappedFrames m_Output;
    };
    struct Frame // the frame that is being made
    {
        int m_iSource;
        float m_fWay, m_fGain; // place in the block, 0 to 1; gain
        bool m_bStereo;
        int m_iSources; // that take part
        int m_iBins, m_iHighest;
    };

    void findOnset(Source& source, SpectralSettings::Source const& settings, float fBlockSeconds);
    bool moveOn(Source& source, SpectralSettings::Source const& settings, float fWay); // false: the recording is over
    float startOf(Source& source, ZoneSpectralData const& data, int iFrame) const;
    void addSource(int s, SpectralSettings const& settings, Frame const& frame, float const* pInverse, float& fSharp,
                   SpectralWork& work, VXRandomnessSource& random);
    int computeFrame(SpectralSettings const& settings, Frame frame, SpectralWork& work, VXRandomnessSource& random);

    int m_iShownSource = -1, m_iShownBins = 0;
    SpectralEffectPair m_aEffects[kQuasarSources];
    Source m_aSources[kQuasarSources]; // set by reset: memory that no note has needed is never touched
    float m_aShown[2 * Spectrum::kMaxBins];
};
}
