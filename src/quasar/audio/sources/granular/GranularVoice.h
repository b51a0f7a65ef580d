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

// What both ways of playing a sample need to know in a block. Arrays hold the block's five points
struct SampleSettings
{
    const AudioFile* m_pFile = nullptr;
    const float* m_pVolume = nullptr; // a control whose cube is the gain
    const float* m_pHz = nullptr;
    int m_iRootKey = 60; // the note at which it is played as it is
    LoopMode m_eLoop = kLoopNone;
};

// Plays a sample from one end to the other, as a sampler does, with loops in it
class SamplePlayer
{
public:
    struct Settings : SampleSettings
    {
        float m_fLevelStart = 1.0f, m_fLevelEnd = 1.0f;
        // Seconds in the sample
        double m_dLoopStart = 0.0, m_dLoopEnd = 0.0; // the other way round: it turns at the loop's end
        float m_fXFade = -1.0f;                      // before the loop's end; below 0: none
        float m_fPosition = 0.0f;                    // where it begins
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

// Plays a sample as short pieces that lie over each other, at a place that its owner moves
class GrainCloud
{
public:
    static constexpr int kMaxDensity = 10, kMaxTaps = 8;
    static constexpr int kWindow = 500;

    struct Settings : SampleSettings
    {
        const float* m_pWindow = nullptr; // how a grain's level goes: kWindow values
        float m_fLevel = 1.0f;
        float m_fStart = 0.0f, m_fEnd = 0.0f; // seconds: where the block begins and ends
        ValuePair m_Loop;                     // seconds: from its end the place jumps back to its start
        bool m_bLed = false;                  // the place doesn't go by itself
        int m_iDensity = 1;                   // grains at once
        int m_iTaps = 1;                      // places at which each of them is played
        float m_fTapSpacing = 1.0f;           // 1: over the whole sample
        float m_fSize = 0.1f;                 // seconds
        float m_fStereoOffset = 0.0f;         // -1 to 1 sizes; below 0: left reads ahead
        float m_fRandomTime = 0.0f, m_fRandomPan = 0.0f;
        bool m_bFollowWave = false; // grains go on with the wave of those before them
        bool m_bLegacy = false;     // they may pass the end of a loop that turns
        bool m_bOver = false;       // nothing new begins; what was played fades out

        bool IsTone(const SampleSeam& loop) const;
        SampleSeam GrainLoop() const; // that grains go round
    };

    void reset();
    // Adds to what is there; pRight null: mono
    void process(float fSampleRate, const Settings& settings, float* pLeft, float* pRight, VXRandomnessSource& random);

private:
    static constexpr int kNever = 1 << 30;
    static constexpr int kReplaced = -1; // instead of a tap

    struct Grain
    {
        double m_aPlaces[2] = {}; // frames, left and right
        float m_fStep, m_fAmplitude, m_fPan;
        int m_iElapsed, m_iLength; // frames of output
        int m_iFirst;              // at which it begins in this block
        int m_iTap;
        bool m_bLeftAhead;
        bool m_bTogether = false; // it goes on with one wave with other taps
        // Beside its window it fades within m_iFade frames: in where it replaces others, and out where others replace
        // it or a hit lies ahead
        int m_iFade = 1;
        int m_iCame = kNever, m_iGoes = kNever; // frames since it came, and until it is gone

        double Place() const { return m_aPlaces[m_bLeftAhead]; } // without the stereo offset
        float Presence(int iFrames) const                        // by those fades, so much later: 0 to 1
        {
            const int i = std::min(m_iCame + iFrames, m_iGoes - iFrames);
            if (i >= m_iFade)
                return 1.0f;
            const float f = float(std::max(i, 0)) / float(m_iFade);
            return f * f * (3.0f - 2.0f * f); // corners would be heard
        }
        // Frames that it still has when another one begins
        int Remaining(const Grain& next) const
        {
            return std::min(m_iLength - m_iElapsed, m_iGoes - m_iFade) - (next.m_iFirst - m_iFirst);
        }
    };
    struct Hit
    {
        double m_dPlace = -1e9; // frames
        int m_iFrame = 0;       // of output, in this block, at which the place comes to it
    };
    struct Block; // what all grains of a block share: GrainBlock.h
    struct Start;
    static constexpr int kSpare = 10;      // those that end are there until they are gone
    static constexpr float kSpray = 0.05f; // seconds, for the whole of random time

    std::span<const Grain> Grains() const { return { m_aGrains, size_t(m_iGrains) }; }
    void Add(const Grain& grain);
    void Scatter(const Block& block);
    // Those that follow the recording: GrainFollow.cpp
    void Follow(const Block& block);
    bool TurnsAtHit(const Block& block, int iTap) const;
    bool IsElsewhere(const Block& block, int iTap, double dPlace) const;
    bool EndsTooSoon(const Block& block, int iTap) const;
    std::optional<Hit> FindHit(const Block& block, int iTap) const;
    void Strike(const Block& block, int iTap, const Hit& hit);
    void Replace(const Block& block, const Grain& by);
    Grain PlacedGrain(const Block& block, int iFrame, int iTap, float fSpray, bool bLooks) const; // GrainStart.cpp
    void Render(const Block& block, float* pLeft, float* pRight);

    const AudioFile* m_pFile = nullptr; // whose grains these are
    bool m_bBegun = false;
    int m_iCountdown = 0; // frames until the next grains
    int m_iUntilLook = 0; // frames until they look for their wave
    int m_iGrains = 0;
    PlaceMotion m_Motion;
    Hit m_aHits[kMaxTaps];                               // the last one of each tap
    VXRandomnessSource m_Alike{ "GrainCloud", 0, true }; // for what a note does alike each time
    Grain m_aGrains[(kMaxDensity + kSpare) * kMaxTaps];
};

// What a voice plays of its sources' samples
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
