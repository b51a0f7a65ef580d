#pragma once
#include "params/StringMappers.h"

inline namespace vxdsp {

// Shows a controller's value as the number that it stands for, by two functions that lead there and back
class CNumberDisplay : public CCTRLFaderposStringMapperImpl
{
public:
    struct TScale
    {
        char const* m_pFormat;
        float (*m_pfnNumber)(float fValue);
        float (*m_pfnValue)(float fNumber);
    };
    CNumberDisplay(CCTRLController* pController, TScale const& scale) // scale must outlive this
        : CCTRLFaderposStringMapperImpl(pController), m_Scale(scale)
    {}
    bool MapStringToFaderPos(char const* pText, long& lPosition) override;
    bool MapFaderPosToString(char* pBuffer, unsigned long uSize, long lPosition) override;

private:
    TScale const& m_Scale;
};

// Attack or release of an envelope follower: 10 ms to 1 s in the lower half of the knob, up to 10 s in the upper one
constexpr float EnvelopeMsOf(float fValue)
{
    return fValue <= 0.5f ? 10.0f + 1980.0f * fValue : 1000.0f + 18000.0f * (fValue - 0.5f);
}
}
