#pragma once
#include "analysis/notes/PartialTracker.h"
#include "platform/Transients.h"

inline namespace vxdsp {

// Finds where partials of the first channel begin. They count once they are ten spectra old, if they were loudest
// before that and above -50 dB. For callers outside the library.
class CPartialDetector final : public CPartialTracker
{
public:
    CPartialDetector(CProcData& procData, long lChannels, long lMaxPartials, CTimeToFreqSetup const& setup);

    using CPartialTracker::Process;
    void Reset() override;
    void Process() override;

    CTransients GetPartialTransients() const { return m_Transients; } // since the last reset

private:
    static constexpr long kAge = 10;
    void Report();
    CTransients m_Transients;
};
}
