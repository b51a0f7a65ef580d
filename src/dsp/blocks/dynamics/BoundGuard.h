#pragma once
#include "framework/Gen.h"
#include "platform/Shared.h"

inline namespace vxdsp {

// Mutes a feedback path that has run away, to protect what follows: the first sample that is too loud, infinite or NaN
// fades its buffer out, and silence follows until a reset. Works in place.
class CBoundGuard : public CGen
{
public:
    explicit CBoundGuard(CProcData& procData) : CGen(procData) {}

    using CGen::Process;
    using CGen::SetInput;
    void SetInput(long lIndex, float* pBuffer) override;
    void Reset() override { m_bTripped = false; }
    void Process() override;
    bool IsTripped() const { return m_bTripped; } // then the owner may want to reset the feedback path
    void SetThreshold(float fThreshold) { m_fThreshold = fThreshold; }

private:
    float* m_pBuffer = nullptr;
    TShared<float> m_fThreshold{ 100.0f };
    bool m_bTripped = false;
};
}
