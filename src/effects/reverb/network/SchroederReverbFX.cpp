/*
 * Throws on bad channel counts while the base class arguments are evaluated, before any member
 * exists.
 */
#include "effects/reverb/network/SchroederReverbFX.h"
#include <stdexcept>

inline namespace vxdsp {

long CSchroederReverbFX::CheckedOutputs(long lInputs, long lOutputs)
{
    if (lInputs > lOutputs || lOutputs > 2)
        throw std::invalid_argument("configuration issue");
    return lOutputs;
}
}
