#pragma once
#include "effects/reverb/network/ReverbLine.h"
#include "effects/reverb/network/ReverbPlan.h"

inline namespace vxdsp {

// Up to three diffusers in series, with echoes taken behind each of them: the first echoes are sharp, the last ones
// soft
template <class T> class CEarlyReflections
{
public:
    explicit CEarlyReflections(double dMaxRate);
    void Begin(size_t uNow);
    void Process(size_t uNow, const TReverbPlan& old, const TReverbPlan& now, const TPlanShare<T>& share,
                 const T* const (&apIn)[2], T* const (&apOut)[2], long lFrames);

private:
    void AddTaps(size_t uNow, const TReverbPlan& plan, const TPlanShare<T>& share, T* const (&apOut)[2],
                 long lFrames) const;

    CReverbLine<T> m_aStages[6], m_aDiffusers[6]; // left and right take turns
};
}
