#pragma once
#include "effects/reverb/spring/SpringNode.h"

inline namespace vxdsp {

struct TSpringRecord;

// The spring of the first amps: always the four built-in responses, 0 to 3
class CGAP1SpringReverb final : public CSpringNode
{
public:
    CGAP1SpringReverb(CProcData& procData, long lChannels);

private:
    std::shared_ptr<const std::vector<TSpringRecord>> m_pRecords; // at this instance's rate
};
}
