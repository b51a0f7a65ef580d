#pragma once
#include "dsp/glide/Glide.h"
#include "dsp/strings/FDPickup.h"

inline namespace vxdsp {

// A magnetic pickup beside a string. It outputs the change of its field, which is stronger the nearer the string is.
class CFDPickup2D : public CFDPickup
{
public:
    explicit CFDPickup2D(CProcData& procData);

    void Reset() override;
    void Start() override // also while the string sounds: the last displacement then doesn't count
    {
        CFDPickup::Start();
        m_bJoins = true;
    }
    void SetZDistance(float f) { m_Distance.Set(f); } // of the string at rest
    void SetZSigma(float f) { m_Sigma.Set(f); }       // how steeply the field falls
    void Hear(float* pBuffer, long lFrames);          // displacements become sound

private:
    CGlide m_Distance, m_Sigma;
    float m_fLast = 0.0f; // displacement
    bool m_bJoins = false;
};
}
