#pragma once
#include "dsp/blocks/delay/SimpleDelay.h"
#include "dsp/blocks/mixing/MixNtoM.h"
#include "dsp/filters/FIRFilter.h"
#include "dsp/glide/TakeOver.h"
#include "effects/analog/impulse/HarmonicKernels.h"
#include "platform/FileRef.h"
#include "platform/Worker.h"

inline namespace vxdsp {

// A device with distortion, from one measurement: the input and its powers are convolved with a kernel each. Silent
// until a file is loaded. Setters and processing belong to the audio thread, except where it says otherwise.
class CNonLinIR : public CGen
{
public:
    CNonLinIR(CProcData& procData, int iChannels);
    ~CNonLinIR() override { m_Loader.Stop(); }

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lChannel, float* pBuffer) override;
    void SetOutput(long lChannel, float* pBuffer) override;
    void Reset() override;
    void Process() override;
    void TickleMemory();

    void SetDrive(float fGain); // gain into the device, taken back behind it
    void SetTrim(float fGain);
    void SetMix(float fMix);
    void SetDelay(float fMs);             // of the dry sound
    void SetNumHarmonics(int iHarmonics); // 1 to 9; any thread; loads the file again

    void LoadIR(const CFileRef& file); // not the audio thread; a file that does not exist changes nothing
    bool IRLoaded() const { return m_Loader.IsIdle(); }
    bool HasIR() const { return m_iKernels > 0; }

private:
    using TFilters = std::vector<std::unique_ptr<CFIRFilter>>; // by channel

    std::shared_ptr<TFilters> MakeFilters(long lLongest);
    void TakeLongerFilters();
    void SetMixerLevels();
    void LoadIRThread();

    const long m_lChannels;
    std::vector<float*> m_vOutputs;
    std::vector<CAlignedBuffer<float>> m_vDriven; // by channel
    CAlignedBuffer<float> m_aPowers[kMaxHarmonics];
    std::shared_ptr<TFilters> m_pFilters, m_pOld;
    CAlignedBuffer<float> m_Old; // output of m_pOld
    CTakeOver m_New;
    bool m_bSounds = false;
    int m_iPowers = 0; // powers of the input that a filter may still need
    CMixNtoM m_InputMixer, m_OutputMixer;
    CSimpleDelay m_DryDelay;
    float m_fDrive = 1.0f, m_fTrim = 1.0f, m_fMix = 1.0f;

    std::shared_ptr<TFilters> m_pNewest; // used by the loader
    long m_lLongest = 0;                 // the longest kernel that m_pNewest can take, in frames
    std::mutex m_FilterMutex;
    std::shared_ptr<TFilters> m_pLonger; // on their way to the audio thread
    long m_lLongerFrames = 0;            // of their longest kernel
    TShared<bool> m_bLonger{ false };

    std::mutex m_FileMutex;
    CFileRef m_File;
    TShared<int> m_iHarmonics{ 5 }, m_iKernels{ 0 };
    CWorker m_Loader; // last: everything else is there when it starts
};
}
