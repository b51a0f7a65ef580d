#pragma once
#include <initializer_list>

// One of the small instruments: what its sound has otherwise than the defaults
struct TVela2Variant
{
    struct TValue
    {
        short m_iParam;
        float m_fValue;
    };
    char const *m_pName, *m_pShortName;
    float m_fVolume, m_fVoices;             // dB; to begin with
    std::initializer_list<long> m_Tolerant; // may have another value in a setting that fits
    std::initializer_list<TValue> m_Sound;
};
TVela2Variant const* FindVela2Variant(long lSubID); // null for the synthesizer itself
