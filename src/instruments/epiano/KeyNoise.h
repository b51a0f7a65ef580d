#pragma once
#include <array>
#include <memory>
#include <vector>

// What the mechanics of a key add to its note: a recorded knock, louder by the strike
class CKeyNoise
{
public:
    explicit CKeyNoise(float fFs);

    void Reset() { m_aPlayers.fill({}); }
    void Start(int iKey, float fLevel, float fLeft, float fRight); // fades out what the key still plays
    bool Sounds(int iKey) const { return m_aPlayers[size_t(iKey)].m_lLeft > 0; }
    void Process(float* pLeft, float* pRight, long lFrames); // adds

private:
    static constexpr int kKeys = 88, kFading = 8;
    struct TPlayer
    {
        long m_lAt = 0, m_lLeft = 0; // frames
        float m_fLeft = 0.0f, m_fRight = 0.0f;
        float m_fFade = 1.0f, m_fStep = 0.0f; // a sample
    };

    std::shared_ptr<std::vector<float> const> m_pRecording;
    std::array<TPlayer, kKeys + kFading> m_aPlayers; // the last ones end strikes that were repeated
    int m_iFading = 0;
};
