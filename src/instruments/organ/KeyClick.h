#pragma once
#include <cstdint>

inline namespace vxdsp {

// How contacts bounce when they close or open. All contacts of an organ share the settings.
struct TContactClicks
{
    int32_t m_iLength = 0;   // frames, for the softest key
    float m_fClosing = 1.0f; // how loud the clicks are
    float m_fOpening = 1.0f;
    float m_fSensitivity = 1.0f; // to the velocity, 0 to 1
};

// Moves a level from one value to another with such a click: a ramp, with a short hum and noise on it
class CContactClick
{
public:
    // iContact: 0 to 18; the higher, the later the contact moves
    void Start(const TContactClicks& clicks, float fVelocity, float fFrom, float fTo, int iContact, float fFs);
    void Reset(uint32_t uSeed)
    {
        m_iLeft = 0;
        m_uRandom = uSeed;
    }
    bool IsOver() const { return m_iLeft == 0; }
    // Writes the next levels, lStride floats apart. Answers how many: fewer than lFrames when the click ends.
    long Render(float* pLevels, long lStride, long lFrames);

private:
    int32_t m_iLength = 0, m_iLeft = 0, m_iNoiseLength = 1; // m_iNoiseLength: how long each value of the noise lasts
    float m_fStart = 0.0f, m_fSlope = 0.0f;                 // of the ramp
    float m_fHum = 0.0f, m_fHumStep = 0.0f, m_fNoise = 0.0f;
    float m_fFrom = 0.0f, m_fChange = 0.0f;
    uint32_t m_uRandom = 1;
};

// The click of a whole manual: noise that dies away. Simple organs have it in place of their contacts' clicks, and the
// pedal has it in any organ.
class CManualClick
{
public:
    explicit CManualClick(float fFs);
    void Reset()
    {
        m_fLevel = 0.0f;
        m_iLeft = 0;
        m_bAttacks = false;
    }
    void Press(float fVelocity);
    void Release(float fVelocity);
    bool IsHeard() const { return m_iLeft > 0 || m_fLevel > 1e-5f; }
    void Process(const float* pNoise, float* pInOut, long lFrames);

    float m_fOnLevel = 0.0f, m_fOffLevel = 0.0f;
    float m_fVelocityAmount = 1.0f;              // 0 to 1
    float m_fShortest = 0.0f, m_fLongest = 0.0f; // frames

private:
    float Loudness(float fVelocity) const;

    const float m_fWeight;
    float m_fLevel = 0.0f, m_fTarget = 0.0f, m_fFall = 0.0f;
    int32_t m_iLeft = 0;
    bool m_bAttacks = false, m_bOn = false;
};
}
