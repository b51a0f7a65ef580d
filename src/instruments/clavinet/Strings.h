#pragma once
#include "framework/ProcData.h"
#include "platform/AlignedBuffer.h"
#include "platform/Lanes.h"
#include "platform/Random.h"
#include <array>

inline namespace vxdsp {

// The tangent under a key: a short push when it hits the string, a small one back when it lets go
struct TTangentTone
{
    float m_fLevel = 1.0f, m_fShapeSoft = 0.0f, m_fShapeHard = 0.0f; // shape of the push: 0 constant, 1 rises from 0
    float m_fRubber = 0.0f, m_fSupport = 0.0f;                       // hardness, during the contact and after it
    float m_fDent = 0.0f;                                            // less force in the middle of the contact
    float m_fNoise = 0.0f, m_fNoiseVelocity = 0.0f;                  // amount, and the exponent of the velocity for it
    float m_fReleaseLevel = 0.0f, m_fReleaseVelocity = 0.0f, m_fReleaseTone = 0.0f;
};

class CTangent
{
public:
    void Strike(TTangentTone const& tone, float fVelocity, float fFs);
    void Release(TTangentTone const& tone, float fVelocity, float fFs);
    bool IsActive() const { return m_lLeft > 0; }
    void Reset() // the noise generator goes on
    {
        m_lLeft = 0;
        m_fSoft = m_fOut = 0.0f;
    }
    void Process(float* pOut, long lStride, long lFrames); // writes

private:
    TTangentTone m_Tone;
    long m_lLeft = 0, m_lContact = 0, m_lLength = 1; // frames
    bool m_bStrikes = false;
    float m_fForce = 0.0f, m_fStep = 0.0f, m_fSoft = 0.0f, m_fOut = 0.0f;
    float m_fWeight = 1.0f, m_fSupportWeight = 1.0f, m_fOutWeight = 1.0f, m_fNoise = 0.0f;
    uint32_t m_uRandom = PlatformRandom32(); // a random start: the same noise in all keys would add up in a chord
};

struct TStringTone
{
    static constexpr int kStages = 20;

    float m_afSpread[kStages] = {};       // coefficients of the allpasses that make a stiff string's partials sharp
    int m_iStages = 0, m_iBehind = 0;     // number of allpasses; how many of them lie behind the tangent
    float m_fTone = 1.0f, m_fHold = 1.0f; // losses per round of the loop: weight of a low-pass at 44.1 kHz, gain
    float m_fTension = 0.0f;              // how much sharper loud notes are
    float m_afPlace[2] = { 0.5f, 0.5f };  // places of the pickups, 0 to 1 from the bridge to the string's end
    float m_fLeak = 0.0f;                 // share that the pickups' integrators keep per frame, at 44.1 kHz
    float m_aafGains[2][2] = {};          // by pickup and side
};

// Struck strings, computed eight at a time: each is a delay loop with losses, heard by two pickups
class CStrings
{
public:
    static constexpr int kStrings = 24;

    explicit CStrings(CProcData& procData);

    void Reset();
    // A string that still sounds is struck again, and goes on with the new tone
    void Start(int iString, TStringTone const& tone, float fHz, TTangentTone const& tangent, float fVelocity);
    void SetTone(int iString, TStringTone const& tone); // changes all but the allpasses
    void SetFrequency(int iString, float fHz) { At(iString).m_afHz[iString % kLanes] = fHz; }
    void Release(int iString, TTangentTone const& tangent, float fVelocity)
    {
        m_aTangents[iString].Release(tangent, fVelocity, m_fFs);
    }
    void FadeOut(int iString, long lFrames);
    void Silence(int iString);
    bool Sounds(int iString) const { return m_aBanks[iString / kLanes].m_abSounds[iString % kLanes]; }
    void Process(float* pLeft, float* pRight, long lFrames); // adds; lFrames: up to GetPieceLeft()

    // Pitch and tone of the strings glide in pieces of this many frames. Pieces count from the last reset, whatever the
    // host's blocks.
    long GetPiece() const { return m_lPiece; }
    long GetPieceLeft() const { return m_lPiece - m_lPieceDone; }

private:
    static constexpr int kLanes = 8, kBanks = kStrings / kLanes;

    // Where each string's line is read: how many frames ago
    struct TTap
    {
        std::array<int, kLanes> m_aiFrames = {};
    };
    struct TLoop // a tap between two frames, by a first-order allpass
    {
        TTap m_Tap;
        TFloat8 m_vWeight = {}, m_vLastIn = {}, m_vLastOut = {};
    };
    struct TBank
    {
        bool m_abSounds[kLanes] = {}, m_abMoved[kLanes] = {};                       // the latter: a pickup has moved
        float m_afHz[kLanes] = {}, m_afDelay[kLanes] = {}, m_afSpread[kLanes] = {}; // frames: line, allpasses
        float m_afTone[kLanes] = {}, m_afHold[kLanes] = {}, m_afTension[kLanes] = {}, m_aafPlace[2][kLanes] = {};
        long m_alSilent[kLanes] = {};
        int m_aiStages[kLanes] = {};

        TLoop m_Loop, m_LoopTo;                // the latter: at the end of the piece, if it glides
        TTap m_aaTaps[2][2], m_aaTapsTo[2][2]; // each pickup hears the string at two places of the loop
        bool m_bGlides = false;
        TFloat8 m_avIn[TStringTone::kStages] = {}, m_avOut[TStringTone::kStages] = {},
                m_avKeep[TStringTone::kStages] = {}, m_avState[TStringTone::kStages] = {},
                m_avStruck[TStringTone::kStages + 1] = {};
        TFloat8 m_vTone = {}, m_vToneStep = {}, m_vToneGoal = {}, m_vHold = {}, m_vHoldStep = {}, m_vHoldGoal = {};
        TFloat8 m_vLow = {}, m_vPeak = {}, m_vPeakFall = {}, m_vLoudness = {}, m_vLoudest = {}; // the last: of a piece
        TFloat8 m_avPickup[2] = {}, m_vLeak = {}, m_vLeakStep = {}, m_vLeakGoal = {};
        TFloat8 m_aavGains[2][2] = {}, m_aavGainSteps[2][2] = {}, m_aavGainGoals[2][2] = {};
        TFloat8 m_vLevel = {}, m_vLevelStep = {};
        CAlignedBuffer<float> m_Line; // by frame and string
    };

    TBank& At(int iString) { return m_aBanks[iString / kLanes]; }
    void Aim(TBank& bank, int iLane, TStringTone const& tone);
    bool Tune(TBank& bank, int iLane, bool bNew);
    void BeginPiece(TBank& bank);
    void EndPiece(TBank& bank);
    bool Strike(int iBank, long lFrames);
    template <bool bGlides> void Run(TBank& bank, float* pLeft, float* pRight, long lFrames, bool bStruck);
    TFloat8 Load(TBank const& bank, TTap const& tap, long lNow) const
    {
        TFloat8 v;
        for (int l = 0; l < kLanes; ++l)
            v[l] = bank.m_Line[((lNow - tap.m_aiFrames[size_t(l)]) & m_lMask) * kLanes + l];
        return v;
    }

    const float m_fFs, m_fStep; // the latter: 44.1 kHz over the sample rate
    const long m_lMask, m_lPiece;
    long m_lNow = 0, m_lPieceDone = 0;
    std::array<TBank, kBanks> m_aBanks;
    std::array<CTangent, kStrings> m_aTangents;
    CAlignedBuffer<float> m_Force;
};
}
