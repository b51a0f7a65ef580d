#pragma once
#include <array>
#include <memory>
#include <vector>

// What the mechanics of a key add to its note: a recorded click and a knock, louder by the strike
class CKeyNoise
{
public:
    enum ESound : int { kClick, kKnock, kNumSounds };

    explicit CKeyNoise(float fFs);

    void Reset() { m_aPlayers.fill({}); }
    // Fades out what the key still plays of it
    void Start(int iKey, ESound eSound, long lDelay, float fLevel, float fSemitones, float fLeft, float fRight);
    void Process(float* pLeft, float* pRight, long lFrames); // adds

    using TSounds = std::array<std::vector<float>, kNumSounds>;

private:
    static constexpr int kKeys = 88, kFading = 8;
    struct TPlayer
    {
        ESound m_eSound = kClick;
        bool m_bOn = false;
        long m_lDelay = 0;                 // frames until it begins
        double m_dAt = 0.0, m_dStep = 1.0; // in the recording; a frame
        float m_fLeft = 0.0f, m_fRight = 0.0f;
        float m_fFade = 1.0f, m_fFadeStep = 0.0f;
    };

    std::shared_ptr<TSounds const> m_pSounds;
    std::array<TPlayer, kNumSounds * kKeys + kFading> m_aPlayers; // the last ones end strikes that were repeated
    int m_iFading = 0;
};
