#pragma once
#include "effects/distortion/Distortion.h"
#include "effects/modulation/ModDelay.h"
#include "effects/modulation/PhaserFX.h"
#include <initializer_list>

inline namespace vxdsp {

struct TVela2FXSettings
{
    enum EDistortion : long { kSoft, kHard };
    enum EModulation : long { kChorus, kFlanger, kPhaser };
    long m_lDistortion = kSoft, m_lModulation = kChorus;
    float m_fGain = 0.0f, m_fTone = 2000.0f;   // dB, Hz
    float m_fRate = 1.0f, m_fIntensity = 0.0f; // Hz, %
};

// The effects behind the voices. Each runs only while it is heard.
class CVela2FX
{
public:
    CVela2FX(float fFs, long lChannels, long lMaxFrames, TAudioBusFormat eFormat, float const* pfAngles);
    void Set(TVela2FXSettings const& settings);
    void Process(TProcessInfo* pInfo); // in place
    void Reset();
    // The distortions jump to settings that were changed meanwhile; the modulation effects go on
    void BeginFromSilence();
    long GetTail() const { return m_Phaser.RegionGate() + m_ModDelay.RegionGate() + long(0.1f * m_fFs); } // frames
    // Seconds that the phaser rings on behind the tail. Nearly full feedback takes up to 4.6 s to fall by 90 dB.
    static float PhaserRing(long lModulation, float fIntensity)
    {
        return lModulation == TVela2FXSettings::kPhaser && fIntensity > 90.0f ? 4.0f : 0.0f;
    }

private:
    void SetDistortion();
    void SetModulation();
    static void Settle(std::initializer_list<CBasicFX*> effects);

    const float m_fFs;
    COverdrive m_Overdrive;
    CDistortion m_Distortion;
    CPhaserFX m_Phaser;
    CModDelay m_ModDelay;
    TVela2FXSettings m_Settings;
    long m_alLeft[4] = {}; // frames in which each still runs after it was switched off
};
}
