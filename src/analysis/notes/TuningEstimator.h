#pragma once
#include "analysis/notes/GlobalTuning.h"
#include "analysis/notes/PartialTracker.h"
#include <memory>

inline namespace vxdsp {

class CFileRef;

// Finds the concert pitch of a recording. For callers outside the library.
class VXDSPTuningEstimator
{
public:
    VXDSPTuningEstimator(float* pMono, long long llFrames, float fFs); // pMono belongs to the caller
    explicit VXDSPTuningEstimator(CFileRef& file);
    ~VXDSPTuningEstimator();

    void SetGlobalTuning(float fReferenceHz); // A, 440 unless set; only frequencies above 0
    float Analysis();                         // Hz, within half a semitone of the reference; 0: nothing heard
    void Reset();

private:
    static constexpr long kBlock = 256;
    void Setup(float fFs);

    std::unique_ptr<float[]> m_pOwned;
    float const* m_pMono = nullptr;
    long long m_llFrames = 0;
    std::unique_ptr<CProcData> m_pProcData;
    std::unique_ptr<CPartialTracker> m_pTracker;
    CGlobalTuning m_Tuning;
    float m_fReference = 440.0f;
};
}
