/*
 * Translates type numbers from 15 on into CFDExcite's, so 16 becomes kFret; unknown ones change
 * nothing.
 */
#include "dsp/strings/FDExcite2D.h"

inline namespace vxdsp {

void CFDExcite2D::SetType(long lType)
{
    static constexpr long kOwn[] = { kDisturbBelow, kFret, kDamp, kValve, kIdle };
    if (lType < kNone || lType > k2DIdle)
        return;
    m_lType2D = lType;
    CFDExcite::SetType(lType < k2DDisturbBoth ? lType : kOwn[lType - k2DDisturbBoth]);
}
}
