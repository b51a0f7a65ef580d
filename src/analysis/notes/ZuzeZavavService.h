#pragma once
#include "analysis/notes/ZuzeZavav.h"
#include <memory>

class CFileRef;

// The polyphonic tuner for hosts: of sound that comes block by block, or of a file
class VXDSPZuzeZavavService
{
public:
    explicit VXDSPZuzeZavavService(float fFs);
    explicit VXDSPZuzeZavavService(CFileRef& file); // for files with its sample rate
    ~VXDSPZuzeZavavService();

    // What the tuner says after this sound: one value a string, measured by expected frequency. The pointer stays the
    // same; null without a tuner or file. Each file begins anew, and sound goes on where it was before a file.
    float* GetTuneResult(float* pMono, long long llFrames);
    float* GetTuneResult(CFileRef& file);
    unsigned GetStringsDetected() const;             // bit 0: string 1
    float* CreateMonoBufferFromFile(CFileRef& file); // stays the service's; null when it can't be read

private:
    static constexpr long kBlock = 1024;
    struct TTuner
    {
        explicit TTuner(float fFs) : m_ProcData(kBlock, fFs, 0.0004f), m_Tuner(m_ProcData) {}
        CProcData m_ProcData;
        CZuzeZavav m_Tuner;
    };
    void Listen(TTuner& tuner, float* pMono, long long llFrames);

    float m_fFileFs = 0.0f; // of the file read last, and its sound
    long long m_llFrames = 0;
    std::unique_ptr<float[]> m_pMono;
    std::unique_ptr<TTuner> m_pLive;
    std::array<float, CZuzeZavav::kStrings> m_afResults{ 1.0f, 1.0f, 1.0f, 1.0f, 1.0f, 1.0f }; // of the latest sound
    unsigned m_uDetected = 0;
};
