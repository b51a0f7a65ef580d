#pragma once
#include "instruments/vela2/Vela2Params.h"
#include <initializer_list>

inline namespace vxdsp {

// The sound that an instrument starts with, as differences from the defaults. The small instruments keep to it.
struct TVela2Variant
{
    using enum TVela2Matrix::ESource;
    using enum TVela2Matrix::EVia;
    using enum TVela2Matrix::ETarget;
    struct TRoute
    {
        short m_iRoute; // 1 to 10
        TVela2Matrix::ESource m_eSource;
        TVela2Matrix::ETarget m_eTarget;
        TVela2Matrix::EVia m_eVia;
        float m_fAmount, m_fAmountVia; // if a control moves an amount, the control counts
    };
    struct TValue
    {
        short m_iParam;
        float m_fValue;
    };
    char const *m_pName, *m_pShortName, *m_pWhat;
    float m_fVolume, m_fVoices;             // dB; to begin with
    std::initializer_list<long> m_Tolerant; // parameters that don't count when a setting is compared
    std::initializer_list<TRoute> m_Routes;
    std::initializer_list<TValue> m_Values;

    float Value(long lParam, float fPreset) const;
};
TVela2Variant const& Vela2VariantOf(long lSubID);
}
