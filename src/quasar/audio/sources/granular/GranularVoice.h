#pragma once
#include "platform/Random.h"
#include "quasar/Types.h"
#include "quasar/audio/sources/analog/ValuePair.h"
#include "quasar/audio/sources/granular/PlaceMotion.h"
#include "quasar/audio/sources/granular/SampleReader.h"
#include <optional>
#include <span>

namespace QuasarAudioLib2 {
class AudioFile;

// Settings for a block that both ways of playing a sample need. Arrays hold the block's five points
struct SampleSettings
{
    const AudioFile* m_pFile = nullptr;
    const float* m_pVolume = nullptr;   // a control whose cube is the gain
    ValuePair m_Level = { 1.0f, 1.0f }; // a gain, too
    const float* m_pHz = nullptr;
    int m_iRootKey = 60; // the note at which the sample has its own pitch
    LoopMode m_eLoop = kLoopNone;

    float GainAt(int i) const { return m_Level.At(i) * m_pVolume[i] * m_pVolume[i] * m_pVolume[i]; }
};

// Plays a sample from one end to the other, as a sampler does, with loops in it
class SamplePlayer
{
public:
    struct Settings : SampleSettings
    {
        // Seconds in the sample
        double m_dLoopStart = 0.0, m_dLoopEnd = 0.0; // start behind end: it turns once, then loops the other way
        float m_fXFade = -1.0f;                      // cross-fade before the loop's end; below 0: none
        float m_fPosition = 0.0f;                    // at which a note begins
        float m_fStart = 0.0f, m_fEnd = 0.0f;
        bool m_bReverse = false;
    };

    void reset()
    {
        m_dPlace = -1.0;
        m_fProgress = 0.0f;
    }
    void process(float fSampleRate, const Settings& settings, float* pLeft, float* pRight); // adds; pRight null: mono
    float getProgress() const { return m_fProgress; }                                       // 0 to 1, from start to end

private:
    struct Bounds;

    double m_dPlace = -1.0; // frames; -1: it hasn't begun
    bool m_bForwards = true, m_bWrapped = false;
    float m_fProgress = 0.0f;
};

// Plays a sample as grains, short pieces that overlap, at a place that its owner moves
class GrainCloud
{
public:
    static constexpr int kMaxDensity = 10, kMaxTaps = 8;
    static constexpr int kWindow = 500;

    struct Settings : SampleSettings
    {
        const float* m_pWindow = nullptr;     // level over a grain: kWindow values
        const float* m_pOldWindow = nullptr;  // of the last block, whose place it takes within this one; null: the same
        float m_fStart = 0.0f, m_fEnd = 0.0f; // seconds in the sample at the block's start and end
        ValuePair m_Loop;                     // seconds: from its end the place jumps back to its start
        bool m_bLed = false;                  // a handle moves the place; false: it goes by itself
        int m_iDensity = 1;                   // grains at once
        int m_iTaps = 1;                      // places at which each grain is played
        float m_fTapSpacing = 1.0f;           // 1: over the whole sample
        float m_fSize = 0.1f;                 // seconds
        float m_fStereoOffset = 0.0f;         // -1 to 1 sizes; below 0: left reads ahead
        float m_fRandomTime = 0.0f, m_fRandomPan = 0.0f;
        bool m_bFollowWave = false; // grains continue the wave of the grains before them
        bool m_bLegacy = false;     // grains may pass the end of a loop that turns
        bool m_bOver = false;       // no new grains begin, and the others fade out

        bool IsTone(const SampleSeam& loop) const;
        SampleSeam GrainLoop() const; // the loop that grains go round; empty: none
    };

    void reset();
    // Adds to the outputs; pRight null: mono
    void process(float fSampleRate, const Settings& settings, float* pLeft, float* pRight, VXRandomnessSource& random);

private:
    static constexpr int kNever = 1 << 30;
    static constexpr int kReplaced = -1; // m_iTap of a grain that was replaced

    struct Grain
    {
        double m_aPlaces[2] = {}; // frames, left and right
        float m_fStep, m_fAmplitude, m_fPan;
        int m_iElapsed, m_iLength; // frames of output
        int m_iFirst;              // frame of this block, or a later one, at which it begins
        int m_iTap;
        bool m_bLeftAhead;
        bool m_bTogether = false; // shares one wave with other taps
        // Besides its window, a grain fades within m_iFade frames: in where it replaces others, and out where others
        // replace it or a hit lies ahead
        int m_iFade = 1;
        int m_iCame = kNever, m_iGoes = kNever; // frames since it came, and until it is gone

        double Place() const { return m_aPlaces[m_bLeftAhead]; } // without the stereo offset
        float Presence(int iFrames) const                        // gain of those fades, iFrames from now: 0 to 1
        {
            const int i = std::min(m_iCame + iFrames, m_iGoes - iFrames);
            if (i >= m_iFade)
                return 1.0f;
            const float f = float(std::max(i, 0)) / float(m_iFade);
            return f * f * (3.0f - 2.0f * f); // corners would be heard
        }
        // Frames that this grain has left when the next one begins
        int Remaining(const Grain& next) const
        {
            return std::min(m_iLength - m_iElapsed, m_iGoes - m_iFade) - (next.m_iFirst - m_iFirst);
        }
    };
    struct Hit
    {
        double m_dPlace = -1e9; // frames
        int m_iFrame = 0; // output frame of this block at which the place comes to it; below 0: of an earlier block
    };
    struct Block; // data that all grains of a block share: GrainBlock.h
    struct Start;
    static constexpr int kSpare = 10;      // replaced grains stay until they have faded out
    static constexpr float kSpray = 0.05f; // seconds, at full random time

    std::span<const Grain> Grains() const { return { m_aGrains, size_t(m_iGrains) }; }
    void Add(const Grain& grain);
    void Scatter(const Block& block);
    // Clouds that follow the recording: GrainFollow.cpp
    void Follow(const Block& block);
    bool TurnsAtHit(const Block& block, int iTap) const;
    bool IsElsewhere(const Block& block, int iTap, double dPlace) const;
    bool EndsTooSoon(const Block& block, int iTap) const;
    std::optional<Hit> FindHit(const Block& block, int iTap) const;
    void Strike(const Block& block, int iTap, const Hit& hit);
    void Replace(const Block& block, const Grain& by);
    Grain PlacedGrain(const Block& block, int iFrame, int iTap, float fSpray, bool bLooks) const; // GrainStart.cpp
    void Render(const Block& block, float* pLeft, float* pRight);

    const AudioFile* m_pFile = nullptr; // the sample of all grains
    bool m_bBegun = false;
    int m_iSilent = 0;    // frames since the cloud was last heard
    int m_iCountdown = 0; // frames until the next grains
    int m_iUntilLook = 0; // frames until grains search for their wave again
    int m_iGrains = 0;
    PlaceMotion m_Motion;
    Hit m_aHits[kMaxTaps];                               // the last one of each tap
    VXRandomnessSource m_Alike{ "GrainCloud", 0, true }; // seeded by the key, whose notes sound alike each time
    Grain m_aGrains[(kMaxDensity + kSpare) * kMaxTaps];
};

// The samplers and grain clouds of a voice's sources
class GranularVoice
{
public:
    void reset(int iSource)
    {
        m_aPlayers[iSource].reset();
        m_aClouds[iSource].reset();
    }
    SamplePlayer& player(int iSource) { return m_aPlayers[iSource]; }
    const SamplePlayer& player(int iSource) const { return m_aPlayers[iSource]; }
    GrainCloud& cloud(int iSource) { return m_aClouds[iSource]; }

private:
    SamplePlayer m_aPlayers[kQuasarSources];
    GrainCloud m_aClouds[kQuasarSources];
};
}
