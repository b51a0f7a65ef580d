#pragma once
#include <memory>

inline namespace vxdsp {

// Gains of a ring of loudspeakers for one source on its plane. One speaker may be the centre (azimuth 0) and one the
// LFE (361 or more), which is never panned. Allocates only at construction; one thread.
class CSurroundGain
{
public:
    // Sum of the squared gains: whatever results, the number of speakers, or 1. The linear law ignores it.
    enum TLevelMode { kFree, kPowerOfSpeakers, kConstantPower };

    // pfAzimuths: in degrees, one per channel. pfGains: filled by CalcSurroundGain when that gets no array. bLinearLaw:
    // a simpler law in which the level falls linearly with the angle. bUnityScale: false makes all gains 3 dB lower.
    CSurroundGain(float const* pfAzimuths, float* pfGains, long lChannels, bool bLinearLaw, bool bUnityScale);
    ~CSurroundGain();

    bool SetChannelActivity(long lMask); // bit c switches channel c on; the LFE stays on
    bool SetChannelActivity(long lChannel, bool bOn);
    bool SetCenterActivity(bool bOn); // false when there is no centre
    void SetAzimuth(float fDegrees)
    {
        m_fAzimuth = fDegrees;
        m_bStale = true;
    }
    // 0 in the middle, 1 on the ring
    void SetRadius(float fRadius)
    {
        m_fRadius = fRadius;
        m_bStale = true;
    }
    void SetDiversity(float fDiversity) { SetRadius(1.0f - fDiversity); }
    void SetDefaultLevel(float fLevel)
    {
        m_fDefaultLevel = fLevel;
        m_bStale = true;
    }
    void SetLfeLevel(float fLevel)
    {
        m_fLfeLevel = fLevel;
        m_bStale = true;
    }
    void SetCenterLevel(float fLevel)
    {
        m_fCenterLevel = fLevel;
        m_bStale = true;
    }
    void SetLevelMode(TLevelMode eMode)
    {
        m_eLevelMode = eMode;
        m_bStale = true;
    }
    void SetUnityScale(bool bUnity)
    {
        m_bUnityScale = bUnity;
        m_bStale = true;
    }
    // fFront, fRear: separation of left and right in front and behind (1: apart, 0: both play the mean, -1: swapped).
    // fDepth: scales the distance to the front and to the back.
    void SetSeparation(bool bActive, float fFront, float fRear, float fDepth);

    // Writes the gains and answers true only if a setter was called since the last time. A level of 0 means the default
    // level.
    bool CalcSurroundGain(float fLevel, float* pfGains);

    long GetLfeChannel() const { return m_lLfe; } // -1: none
    long GetCenterChannel() const { return m_lCenter; }
    static float ViewAngle(float a, float b); // a - b, from -180 to below 180

private:
    struct TSpeaker
    {
        long m_lChannel;
        float m_fAzimuth, m_fSin, m_fCos;
        long m_lMirror;
    };

    float DistanceFactor(float fSource, long lSpeaker) const;
    void CalcLinear(float fLevel, float* pfGains);
    void CalcByDistance(float fLevel, float* pfGains);
    void Separate(float* pfGains) const;

    long m_lChannels, m_lSpeakers = 0;
    std::unique_ptr<float[]> m_pAzimuths;
    std::unique_ptr<TSpeaker[]> m_pSpeakers; // the active ones without the LFE, by azimuth
    std::unique_ptr<bool[]> m_pActive;
    float* m_pfDefaultGains;
    float m_fDefaultLevel = 1.0f, m_fAzimuth = 0.0f, m_fRadius = 1.0f, m_fLfeLevel = 1.0f, m_fCenterLevel = 1.0f;
    float m_fFront = 1.0f, m_fRear = 1.0f, m_fDepth = 1.0f;
    long m_lLfe = -1, m_lCenter = -1;
    bool m_bStale = false;
    bool m_bSeparation = false, m_bLinearLaw, m_bUnityScale;
    TLevelMode m_eLevelMode = kConstantPower;
};
}
