#pragma once
#include "analysis/notes/ZuzeZavav.h"
#include <memory>

inline namespace vxdsp {

class CFileRef;

// The polyphonic tuner for hosts: of sound that comes block by block, or of a file
class VXDSPZuzeZavavService
{
public:
    explicit VXDSPZuzeZavavService(float fFs);
    explicit VXDSPZuzeZavavService(CFileRef& file); // for sound with the file's sample rate
    ~VXDSPZuzeZavavService();

    // The tuning after this sound: one value a string, measured divided by expected frequency. The pointer stays the
    // same; null without a tuner or file. Each file starts anew; live sound continues as if no file had been read.
    float* GetTuneResult(float* pMono, long long llFrames);
    float* GetTuneResult(CFileRef& file);
    unsigned GetStringsDetected() const;             // bit 0: string 1
    float* CreateMonoBufferFromFile(CFileRef& file); // belongs to the service; null when the file can't be read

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
}
