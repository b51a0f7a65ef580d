#pragma once
#include "analysis/notes/ZuzeZavav.h"
#include <memory>

class CFileRef;

// The polyphonic tuner for hosts: of sound that comes block by block, or of a file
class VXDSPZuzeZavavService
{
public:
    explicit VXDSPZuzeZavavService(float fFs);
    explicit VXDSPZuzeZavavService(CFileRef const& file); // for files with its sample rate

    // What the tuner says after this sound: one value a string, measured by expected frequency. The pointer stays the
    // same; null without a tuner or file.
    float* GetTuneResult(float const* pMono, long long llFrames);
    float* GetTuneResult(CFileRef const& file);
    unsigned GetStringsDetected() const { return m_pTuner ? m_pTuner->GetStringsDetected() : 0; } // bit 0: string 1

private:
    static constexpr long kBlock = 1024;
    void Setup(float fFs);

    std::unique_ptr<CProcData> m_pProcData;
    std::unique_ptr<CZuzeZavav> m_pTuner;
};
