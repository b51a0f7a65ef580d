#pragma once
#include "analysis/notes/PartialTracker.h"
#include "platform/Transients.h"

// Tells where partials of the first channel begin: those that have lived for ten spectra and were loudest before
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
