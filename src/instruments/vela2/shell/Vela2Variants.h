#pragma once
#include <initializer_list>

// What an instrument starts with, told by what it has otherwise than the defaults. The small ones stay at it.
struct TVela2Variant
{
    // As the menus of the matrix count
    enum ESource : short {
        kLfo1,
        kLfo2,
        kEnv1,
        kEnv2,
        kEnv3,
        kMax,
        kKeys,
        kVelocity,
        kWheel = 9,
        kTouch,
        kRandom = 20
    };
    enum EVia : short { kNone, kByKeys, kByVelocity, kByWheel, kByTouch, kByEnv1 = 17, kByEnv2, kByRandom = 20 };
    enum ETarget : short {
        kPitch = 1, kPitch2, kPitch3, kApart, kWaves, kWave1, kWave2, kWave3, kSine, kLevel, kLevel1, kLevel2, kLevel3,
        kCutoff1, kReso1, kCutoff2, kReso2, kFM, kCutoffs, kCutoffsApart, kAmp, kPan, kLfo1Rate, kEnv2Decay,
        kEnv2Time, kEnv3Decay, kEnv3Time, kPitch1 = 29, kBlend, kWaveB1, kEnv2Attack = 35, kEnv3Attack, kEnv2Release,
        kEnv3Release
    };
    struct TRoute
    {
        short m_iRoute; // 1 to 10
        ESource m_eSource;
        ETarget m_eTarget;
        EVia m_eVia;
        float m_fAmount, m_fAmountVia; // amounts that a control moves stand as it says
    };
    struct TValue
    {
        short m_iParam;
        float m_fValue;
    };
    char const *m_pName, *m_pShortName, *m_pWhat;
    float m_fVolume, m_fVoices;             // dB; to begin with
    std::initializer_list<long> m_Tolerant; // may have another value in a setting that fits
    std::initializer_list<TRoute> m_Routes;
    std::initializer_list<TValue> m_Values;

    float Value(long lParam, float fPreset) const;
};
TVela2Variant const& Vela2VariantOf(long lSubID);
