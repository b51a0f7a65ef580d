#pragma once
#include <array>
#include <memory>
#include <vector>

inline namespace vxdsp {

// The noise of a key's mechanics, a recorded click and a knock, which hard strikes make louder
class CKeyNoise
{
public:
    enum ESound : int { kClick, kKnock, kNumSounds };

    explicit CKeyNoise(float fFs);

    void Reset() { m_aPlayers.fill({}); }
    // lDelay: frames. If the key still plays the same sound, that fades out.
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
        double m_dAt = 0.0, m_dStep = 1.0; // position in the recording, and its step per frame
        float m_fLeft = 0.0f, m_fRight = 0.0f;
        float m_fFade = 1.0f, m_fFadeStep = 0.0f;
    };

    std::shared_ptr<TSounds const> m_pSounds;
    std::array<TPlayer, kNumSounds * kKeys + kFading> m_aPlayers; // the last kFading: sounds of keys struck again
    int m_iFading = 0;
};
}
