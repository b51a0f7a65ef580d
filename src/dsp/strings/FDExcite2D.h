#pragma once
#include "dsp/strings/FDExcite.h"

inline namespace vxdsp {

// An exciter of a string on a neck. The types up to kBound are those of CFDExcite; the others follow here.
class CFDExcite2D : public CFDExcite
{
public:
    enum EType2D : long {
        k2DDisturbBoth = 15, // obstacles on both sides, of which only the lower one acts
        k2DFret, k2DDamp, k2DPushEnd, k2DIdle
    };
    using CFDExcite::CFDExcite;

    void SetType(long lType) override;
    long GetType() override { return m_lType2D; }

private:
    long m_lType2D = kImpulse;
};
}
