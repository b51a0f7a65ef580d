/*
 * Plays a measured device: the driven input is clipped, raised to its powers, convolved with a
 * kernel for each, and mixed with a delayed dry copy. LoadIR and SetNumHarmonics ask a loader
 * thread for new kernels. It writes them into the newest filters or, if they are too long for
 * those, into new ones that the audio thread takes over through m_pLonger. Two mutexes guard the
 * file and the filters on their way between threads, and m_iKernels tells Process whether there is
 * anything to play.
 */
#include "effects/analog/impulse/NonLinIR.h"
#include "platform/VectorDSP.h"
#include <algorithm>

inline namespace vxdsp {

// The m_vDriven buffers feed both paths. The dry delay works in place on them, and the output
// mixer sees them behind the wet inputs: with two channels, inputs 0 and 1 are wet, 2 and 3 dry.
CNonLinIR::CNonLinIR(CProcData& procData, int iChannels)
    : CGen(procData), m_lChannels(iChannels), m_vOutputs(size_t(iChannels), m_pDummyBuf),
      m_Old(size_t(procData.m_lMaxFrames)), m_New(CGlide::Frames(20.0f, procData.m_fFs)),
      m_InputMixer(procData, unsigned(iChannels), unsigned(iChannels), 20.0f, false),
      m_OutputMixer(procData, 2 * unsigned(iChannels), unsigned(iChannels), 20.0f, false),
      m_DryDelay(procData, 4096, iChannels), m_Loader("CNonLinIR::Load", [this] { LoadIRThread(); })
{
    for (CAlignedBuffer<float>& power : m_aPowers)
        power.Allocate(size_t(procData.m_lMaxFrames));
    for (long c = 0; c < iChannels; ++c) {
        m_vDriven.emplace_back(size_t(procData.m_lMaxFrames));
        float* const pDriven = m_vDriven.back().data();
        m_InputMixer.SetOutput(c, pDriven);
        m_DryDelay.SetInput(c, pDriven);
        m_DryDelay.SetOutput(c, pDriven);
        m_OutputMixer.SetInput(iChannels + c, pDriven);
    }
    m_pFilters = m_pNewest = MakeFilters(long(0.5f * procData.m_fFs));
    m_DryDelay.SetDry(0.0f);
    m_DryDelay.SetWet(1.0f);
    SetMixerLevels();
}

// Called by the constructor and later by the loader alone, so m_lLongest needs no lock. The
// filters of all channels read the same m_aPowers, so channels have to be processed one after the
// other. Outputs are connected by SetOutput or TakeLongerFilters.
std::shared_ptr<CNonLinIR::TFilters> CNonLinIR::MakeFilters(long lLongest)
{
    m_lLongest = lLongest;
    auto pFilters = std::make_shared<TFilters>();
    for (long c = 0; c < m_lChannels; ++c) {
        pFilters->push_back(std::make_unique<CFIRFilter>(m_pProcData, CFIRFilter::kMatrix, kMaxHarmonics, 1, lLongest));
        CFIRFilter& filter = *pFilters->back();
        filter.SetAutoScaleMode(CFIRFilter::kNone);
        filter.SetRelWindowWidth(0.0f);
        for (long i = 0; i < kMaxHarmonics; ++i)
            filter.SetInput(i, m_aPowers[i].data());
    }
    return pFilters;
}

// The old filters play on until the new ones have heard enough to take over. The loader deletes them later.
void CNonLinIR::TakeLongerFilters()
{
    // While a takeover runs, m_pOld is still playing, so the next filters have to wait.
    if (!m_bLonger || m_New.Runs())
        return;
    // The audio thread doesn't wait for the loader. m_bLonger stays set, so the next block tries
    // again.
    const std::unique_lock lock(m_FilterMutex, std::try_to_lock);
    if (!lock.owns_lock())
        return;
    // With A playing, B waiting and Z left over in m_pOld, the two swaps put A into m_pOld, B into
    // m_pFilters and Z into m_pLonger. Z is let go when the loader next assigns m_pLonger, not
    // here.
    m_pOld.swap(m_pFilters);
    m_pFilters.swap(m_pLonger);
    m_bLonger = false;
    for (size_t c = 0; c < m_pFilters->size(); ++c) {
        (*m_pFilters)[c]->SetOutput(0, m_vOutputs[c]);
        (*m_pOld)[c]->SetOutput(0, m_Old.data());
    }
    // The takeover lasts as long as the longest new kernel, but at most a second. After silence
    // there is nothing to blend from.
    if (m_bSounds)
        m_New.Begin(std::min(m_lLongerFrames, long(m_pProcData.m_fFs)));
}

void CNonLinIR::SetInput(long lChannel, float* pBuffer)
{
    if (lChannel >= 0 && lChannel < m_lChannels)
        m_InputMixer.SetInput(lChannel, pBuffer ? pBuffer : m_pNullBuf);
}

void CNonLinIR::SetOutput(long lChannel, float* pBuffer)
{
    if (lChannel < 0 || lChannel >= m_lChannels)
        return;
    float* const p = m_vOutputs[lChannel] = pBuffer ? pBuffer : m_pDummyBuf;
    (*m_pFilters)[lChannel]->SetOutput(0, p);
    m_OutputMixer.SetInput(lChannel, p);
    m_OutputMixer.SetOutput(lChannel, p);
}

void CNonLinIR::Reset()
{
    m_Loader.WaitOffline();
    m_InputMixer.Reset();
    m_OutputMixer.Reset();
    m_DryDelay.Reset();
    for (auto& pFilter : *m_pFilters)
        pFilter->Reset();
    m_bSounds = false;
    m_New.Stop();
}

void CNonLinIR::TickleMemory()
{
    for (auto& pFilter : *m_pFilters)
        pFilter->TickleMemory();
}

void CNonLinIR::SetDrive(float fGain)
{
    m_fDrive = fGain;
    SetMixerLevels();
}

void CNonLinIR::SetTrim(float fGain)
{
    m_fTrim = fGain;
    SetMixerLevels();
}

void CNonLinIR::SetMix(float fMix)
{
    m_fMix = fMix;
    SetMixerLevels();
}

void CNonLinIR::SetDelay(float fMs) { m_DryDelay.SetDelayTime(long(std::max(fMs, 0.0f) * 0.001f * m_pProcData.m_fFs)); }

// Both paths have been through the drive, so both are divided by it, and it must not be 0. With a
// drive of 2, a mix of 0.75 and a trim of 1, the wet level is 0.375 and the dry one 0.125. Trim
// leaves the dry path alone.
void CNonLinIR::SetMixerLevels()
{
    for (unsigned c = 0; c < unsigned(m_lChannels); ++c) {
        m_InputMixer.SetLevelForInOut(m_fDrive, c, c, 0.0f);
        m_OutputMixer.SetLevelForInOut(m_fMix * m_fTrim / m_fDrive, c, c, 0.0f);
        m_OutputMixer.SetLevelForInOut((1.0f - m_fMix) / m_fDrive, unsigned(m_lChannels) + c, c, 0.0f);
    }
}

void CNonLinIR::SetNumHarmonics(int iHarmonics)
{
    iHarmonics = std::clamp(iHarmonics, 1, kMaxHarmonics);
    if (m_iHarmonics.Exchange(iHarmonics) != iHarmonics)
        m_Loader.Request();
}

void CNonLinIR::LoadIR(const CFileRef& file)
{
    if (!file.Exists())
        return;
    {
        const std::lock_guard lock(m_FileMutex);
        m_File = file;
    }
    m_Loader.Request();
}

void CNonLinIR::LoadIRThread()
{
    // Works on a copy, so that m_FileMutex isn't held while the file is read.
    CFileRef file;
    {
        const std::lock_guard lock(m_FileMutex);
        file = m_File;
    }
    if (!file.IsValid())
        return;
    const std::vector<std::vector<float>> vKernels = LoadHarmonicKernels(file, m_iHarmonics, m_pProcData.m_fFs);
    size_t uLongest = 0;
    for (const auto& vKernel : vKernels)
        uLongest = std::max(uLongest, vKernel.size());
    const bool bLonger = long(uLongest) > m_lLongest;
    if (bLonger)
        m_pNewest = MakeFilters(long(uLongest));
    const float fSilence = 0.0f;
    const float fLevel = 44100.0f / m_pProcData.m_fFs; // higher rates have more frames of the same response
    for (auto& pFilter : *m_pNewest) {
        ++pFilter->m_lUpdateLock; // all kernels at once
        // Each of the nine inputs gets a response. Where there is no kernel, a single silent frame
        // replaces what an earlier file left.
        for (size_t i = 0; i < kMaxHarmonics; ++i) {
            const bool bThere = i < vKernels.size() && !vKernels[i].empty();
            pFilter->SetIR(long(i), 0, bThere ? long(vKernels[i].size()) : 1, 0,
                           bThere ? vKernels[i].data() : &fSilence, fLevel);
        }
        --pFilter->m_lUpdateLock;
    }
    if (bLonger) {
        const std::lock_guard lock(m_FilterMutex);
        m_pLonger = m_pNewest;
        m_lLongerFrames = long(uLongest);
        m_bLonger = true;
    }
    // Set last, so that a first load stays silent until its kernels are in place. An unusable file
    // gives 0 and silences the output.
    m_iKernels = int(vKernels.size());
}

void CNonLinIR::Process()
{
    const Vec::TLen uFrames = Vec::TLen(m_pProcData.m_lFrames);
    m_Loader.WaitOffline();
    TakeLongerFilters();
    if (m_iKernels == 0) {
        for (float* p : m_vOutputs)
            Vec::Clear(p, uFrames);
        m_bSounds = false;
        m_New.Stop();
        return;
    }
    m_bSounds = true;
    // Never falls: after a change from five kernels to three, the filters still read powers 4 and
    // 5, whose buffers would otherwise repeat an old block.
    m_iPowers = std::max(m_iPowers, m_iKernels.Get());
    const TRamp share = m_New.Next(m_pProcData.m_lFrames);
    m_InputMixer.Process();
    for (size_t c = 0; c < m_pFilters->size(); ++c) {
        float* const pSound = m_aPowers[0].data();
        // Between -1 and 1, the range of a cosine, the powers stay in that range too. The dry path
        // isn't clipped.
        Vec::Clip(m_vDriven[c].data(), -1.0f, 1.0f, pSound, uFrames);
        for (int i = 1; i < m_iPowers; ++i)
            Vec::Mul(m_aPowers[i - 1].data(), pSound, m_aPowers[i].data(), uFrames);
        (*m_pFilters)[c]->Process();
        if (!share.Is(1.0f)) {
            (*m_pOld)[c]->Process();
            share.Mix(m_Old.data(), m_vOutputs[c], m_vOutputs[c], m_pProcData.m_lFrames);
        }
    }
    // Has to follow the loop, because the delay overwrites m_vDriven, from which the powers are
    // made.
    m_DryDelay.Process();
    m_OutputMixer.Process();
}
}
