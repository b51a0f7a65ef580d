#pragma once
#include "params/StringMappers.h"

inline namespace vxdsp {

// Ways to show values of both multi-effects' parameters, for the member finish of a TParamRow table's rows

template <auto first, auto last> void ShowRange(CCTRLController& c)
{
    c.m_pStringMapper = std::make_unique<CCTRLMapperRangeDisplay>(&c, float(first), float(last));
}
inline void ShowHertz(CCTRLController& c)
{
    c.m_pStringMapper = std::make_unique<CCTRLMapperLogRangeDisplay>(&c);
    c.m_pStringMapper->SetMinRepresentationValue(20.0f);
    c.m_pStringMapper->SetMaxRepresentationValue(20000.0f);
}
inline void ShowModFXRate(CCTRLController& c) // of CModFlanger
{
    static constexpr float kValues[] = { 0.0f, 0.5f, 1.0f }, kHertz[] = { 0.0f, 2.0f, 20.0f };
    c.m_pStringMapper = std::make_unique<CCTRLMapperInterpolator>(&c, kValues, kHertz, 3, "%2.2f");
}
}
