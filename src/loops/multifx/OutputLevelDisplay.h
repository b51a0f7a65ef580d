#pragma once
#include "params/StringMappers.h"

// The decibels of a multi-effect's output (CMixStage)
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
