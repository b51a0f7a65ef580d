#pragma once
#include <cstdint>

inline namespace vxdsp {

// Float to integer, rounded towards zero, for values from outside: clipped to the type's range, and NaN becomes 0. A
// plain cast of such values is undefined and gives far-off table indices.
template <class F> inline int32_t ToInt32(F f)
{
    if (!(f >= F(-2147483648.0)))
        return f == f ? INT32_MIN : 0;
    return f < F(2147483648.0) ? int32_t(f) : INT32_MAX;
}

template <class F> inline int64_t ToInt64(F f)
{
    if (!(f >= F(-9223372036854775808.0)))
        return f == f ? INT64_MIN : 0;
    return f < F(9223372036854775808.0) ? int64_t(f) : INT64_MAX;
}
}
