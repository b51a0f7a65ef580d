#pragma once
#include "dsp/blocks/mixing/MixNtoM.h"

inline namespace vxdsp {

// Mixes left and right, or middle and side, to left and right. The stereo image can be turned and made narrower or
// wider.
class CMixWithDirection : public CMixNtoM
{
public:
    enum eInputMode : int { eLeftRight = 0, eRightLeft = 1, eMidSide = 2, eSideMid = 3 };

    CMixWithDirection(CProcData& procData, float fRampMs, bool bAdd);

    void SetDirection(float fDegrees) { Change(m_fDirection, fDegrees); } // positive: to the left
    void SetBasisWidth(float fWidth) { Change(m_fWidth, fWidth); }        // 0 mono, 1 as it is, 2 widest
    void SetInputMode(eInputMode eMode) { Change(m_eMode, eMode); }
    void CalcCoeficients();

private:
    template <class T> void Change(T& value, T newValue)
    {
        if (value == newValue)
            return;
        value = newValue;
        CalcCoeficients();
    }

    float m_fDirection = 0.0f, m_fWidth = 1.0f;
    eInputMode m_eMode = eLeftRight;
};
}
