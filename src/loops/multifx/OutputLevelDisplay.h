#pragma once
#include "params/StringMappers.h"

inline namespace vxdsp {

// Shows a multi-effect's output level in dB, as CMixStage applies it
class COutputLevelDisplay : public CCTRLFaderposStringMapperImpl
{
public:
    COutputLevelDisplay(CCTRLController* pController, float fFullLevel)
        : CCTRLFaderposStringMapperImpl(pController), m_fFullLevel(fFullLevel)
    {}
    bool MapStringToFaderPos(char const* pText, long& lPosition) override;
    bool MapFaderPosToString(char* pBuffer, unsigned long uSize, long lPosition) override;

private:
    float m_fFullLevel;
};
}
