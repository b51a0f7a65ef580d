/*
 * Runs one chosen filter model per block and hides the seams when the choice changes. A choice is
 * published through atomics and taken over at the start of the next block, where changed settings
 * are also passed on. The input is copied with a tiny bias, goes through the model in one or more
 * pieces, then through JoinOld, which smooths the change of model, and finally through Mix. The
 * copy stays untouched until then, because Mix needs it as the dry signal.
 */
#include "dsp/synthfilters/MMFilter.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

CMMFilter::CMMFilter(CProcData& procData, long lChannels, TypeAndMode eInitial, const TMMFilterSetup& setup)
    : CGenXFade(procData, int(lChannels), int(lChannels), setup.m_ppFadeBuffers, setup.m_fFadeInMs, setup.m_fFadeOutMs),
      m_lChannels(std::clamp(lChannels, 0L, kMaxChannels)), m_fFreqMin(setup.m_fFreqMin), m_fFreqMax(setup.m_fFreqMax),
      m_bLinearCutoff(setup.m_bLinearCutoff),
      m_lCompatMode(setup.m_lCompatMode), m_apIn{ m_pNullBuf, m_pNullBuf }, m_apOut{ m_pDummyBuf, m_pDummyBuf },
      m_vDry(size_t(m_lChannels * procData.m_lMaxFrames))
{
    // The control block doubles with the rate, so one modulation value still covers the same
    // stretch of time.
    if (setup.m_bOversample) {
        // Long blocks run in pieces: a node's context holds so many frames at most
        m_pDoubleData = std::make_unique<CProcData>(std::min(2 * procData.m_lMaxFrames, kMaxFrames),
                                                    2.0f * procData.m_fFs, 2 * procData.m_lControlBlockSize);
        m_vDouble.Allocate(size_t(m_lChannels * m_pDoubleData->m_lMaxFrames));
    }
    // Needs m_pDoubleData in place, as models are made for that context. If the initial type is
    // unknown, both choices stay at -1, m_pModel stays null and OnProcess does nothing.
    SetTypeAndMode(eInitial);
    UpdateCurrentFilter();
}

CMMFilterType* CMMFilter::SetTypeAndMode(long lTypeAndMode)
{
    CMMFilterType* pModel = m_Cache.GetFilter(lTypeAndMode, m_pDoubleData ? *m_pDoubleData : m_pProcData, m_lChannels,
                                              m_fFreqMin, m_fFreqMax, m_bLinearCutoff, m_lCompatMode);
    if (!pModel)
        return nullptr;
    // The pointer is stored before the release of m_lChosen, so whoever acquires the choice also
    // sees its model. An unknown type returned above and leaves the old choice running.
    m_apModels[CMMFilterCache::GetFilterType(lTypeAndMode)].store(pModel, std::memory_order_relaxed);
    m_lChosen.store(lTypeAndMode, std::memory_order_release);
    return pModel;
}

void CMMFilter::UpdateCurrentFilter()
{
    const long lChosen = m_lChosen.load(std::memory_order_acquire);
    if (lChosen == m_lApplied)
        return;
    m_lApplied = lChosen;
    FilterSpec const& spec = *CMMFilterCache::GetFilterSpec(lChosen);
    m_pModel = m_apModels[spec.type].load(std::memory_order_relaxed);
    m_pModel->SetMode(spec.mode);
    for (long i = 0; i < 3; ++i)
        m_pModel->SetModulation(i, m_apMod[i]);
    SendSettings(true);
    if (m_lCompatMode == 0)
        m_pModel->SetResonanceGainComp(spec.resonanceGainComp);
    m_pModel->Reset();
    // The input ramp in RunModel starts over. A pending reset sets this back to 1, so the very
    // first block isn't faded.
    m_fStart = 0.0f;
    m_fBias = CMMFilterType::NeedsBias(spec.type) ? 1e-10f : 0.0f;
}

void CMMFilter::SendSettings(bool bAll)
{
    // One snapshot is both compared and remembered: a setting that changes meanwhile on another
    // thread differs from m_Sent next time and is sent then.
    const TSettings now = { m_fCutoff, m_fResonance, m_fDrive, m_lCompatMode };
    if (bAll || now.m_lCompatMode != m_Sent.m_lCompatMode)
        m_pModel->SetCompatMode(now.m_lCompatMode);
    if (bAll || now.m_fCutoff != m_Sent.m_fCutoff)
        m_pModel->SetCutoff(now.m_fCutoff);
    if (bAll || now.m_fResonance != m_Sent.m_fResonance)
        m_pModel->SetResonance(now.m_fResonance);
    if (bAll || now.m_fDrive != m_Sent.m_fDrive)
        m_pModel->SetDrive(now.m_fDrive);
    m_Sent = now;
    // These two go by their flags even when bAll is set, so a value meant for an earlier model
    // isn't sent again to a new one.
    if (m_bNewGainComp.Take())
        m_pModel->SetResonanceGainComp(m_fGainComp);
    if (m_bNewClamp.Take())
        m_pModel->SetResonanceClamp(m_fClamp);
}

void CMMFilter::SetModulation(long lIndex, float* pBuffer)
{
    if (lIndex < 0 || lIndex > 3)
        return;
    // Kept even without a model, since UpdateCurrentFilter hands the pointers on; index 3 is for
    // Mix alone.
    m_apMod[lIndex] = pBuffer;
    if (lIndex < 3 && m_pModel)
        m_pModel->SetModulation(lIndex, pBuffer);
}
void CMMFilter::OnSetInput(long lIndex, float* pBuffer)
{
    if (lIndex >= 0 && lIndex < m_lChannels)
        m_apIn[lIndex] = In(pBuffer);
}
void CMMFilter::OnSetOutput(long lIndex, float* pBuffer)
{
    if (lIndex >= 0 && lIndex < m_lChannels)
        m_apOut[lIndex] = Out(pBuffer);
}

// Runs the whole block, or a piece of it that begins with a control block. A new model's input fades in, because a high
// pass would answer a sudden start with a step.
void CMMFilter::RunModel(long lFrom, long lFrames)
{
    // The ramp takes 1/300 s, 160 samples at 48 kHz, and m_fStart carries it across pieces and
    // blocks.
    const float fStart = m_fStart, fStep = 300.0f * m_pProcData.m_fInvFs;
    m_fStart = std::min(fStart + fStep * float(lFrames), 1.0f);
    const auto fadeIn = [=](long i) { return std::min(fStart + fStep * float(i), 1.0f); };
    if (!m_pDoubleData) {
        for (long c = 0; c < m_lChannels; ++c) {
            float* pIn = m_vDry.data() + c * m_pProcData.m_lMaxFrames;
            // The faded input is written to the output buffer, which the model then processes in
            // place, so the dry copy keeps its full level.
            if (fStart < 1.0f) {
                for (long i = 0; i < lFrames; ++i)
                    m_apOut[c][i] = fadeIn(i) * pIn[i];
                pIn = m_apOut[c];
            }
            m_pModel->SetInput(c, pIn);
            m_pModel->SetOutput(c, m_apOut[c]);
        }
        m_pModel->Process();
        return;
    }
    // Moves the pointers on to the piece's first control block: with blocks of 32, a piece from
    // frame 128 starts at value 4.
    for (long i = 0; i < 3; ++i)
        m_pModel->SetModulation(i, m_apMod[i] ? m_apMod[i] + lFrom / m_pProcData.m_lControlBlockSize : nullptr);
    const auto Work = [&](long c) { return m_vDouble.data() + c * m_pDoubleData->m_lMaxFrames; };
    for (long c = 0; c < m_lChannels; ++c) {
        float const* const pIn = m_vDry.data() + c * m_pProcData.m_lMaxFrames + lFrom;
        float* const pWork = Work(c);
        // Each sample is written twice; after the model has run, each pair is averaged back into
        // one sample.
        for (long i = 0; i < lFrames; ++i)
            pWork[2 * i] = pWork[2 * i + 1] = fadeIn(i) * pIn[i];
        m_pModel->SetInput(c, pWork);
        m_pModel->SetOutput(c, pWork);
    }
    m_pDoubleData->BeginBlock(2 * lFrames);
    m_pModel->Process();
    for (long c = 0; c < m_lChannels; ++c)
        for (long i = 0; i < lFrames; ++i)
            m_apOut[c][lFrom + i] = 0.5f * (Work(c)[2 * i] + Work(c)[2 * i + 1]);
}

// A new model starts from silence, somewhere else than the old one stopped: the step dies away within some milliseconds
void CMMFilter::JoinOld(bool bNewModel)
{
    const long lFrames = m_pProcData.m_lFrames;
    // At 48 kHz the step shrinks by about 1% per sample, to roughly a third after 2 ms.
    const float fKeep = 1.0f - 500.0f * m_pProcData.m_fInvFs;
    for (long c = 0; c < m_lChannels; ++c) {
        float* const pOut = m_apOut[c];
        // If the old output ended at 0.5 and the new one begins at 0.1, 0.4 is added to the first
        // sample. An unfinished older step may be overwritten, because m_afLast already contains
        // it.
        if (const float f = m_afLast[c] - pOut[0]; bNewModel && std::isfinite(f))
            m_afStep[c] = f;
        if (float f = m_afStep[c]; f != 0.0f) {
            for (long i = 0; i < lFrames; ++i, f *= fKeep)
                pOut[i] += f;
            // A remainder this small is dropped, which ends the loop above for later blocks.
            m_afStep[c] = std::abs(f) > 1e-6f ? f : 0.0f;
        }
        if (!std::isfinite(pOut[lFrames - 1])) { // NaN or infinity in the input doesn't stay in the model
            std::fill_n(pOut, lFrames, 0.0f);
            m_bResetPending = true;
        }
        m_afLast[c] = pOut[lFrames - 1];
    }
}

void CMMFilter::OnProcess(long, long, ICGen**)
{
    UpdateCurrentFilter();
    const long lFrames = m_pProcData.m_lFrames;
    if (!m_pModel || lFrames < 1)
        return;
    SendSettings(false);
    // After a reset nothing is smoothed: full input at once, no leftover step, mix straight at its
    // target, and JoinOld sees no new model.
    if (m_bResetPending.Exchange(false)) {
        m_pModel->Reset();
        m_fStart = 1.0f;
        m_bMixJumps = true;
        std::fill_n(m_afStep, kMaxChannels, 0.0f);
        m_lJoined = m_lApplied;
    }
    const float fBias = m_fBias;
    // A copy for the bias: the input may be the shared null buffer, or the output
    for (long c = 0; c < m_lChannels; ++c) {
        float* const pDry = m_vDry.data() + c * m_pProcData.m_lMaxFrames;
        for (long i = 0; i < lFrames; ++i)
            pDry[i] = m_apIn[c][i] + fBias;
    }
    // If the doubled context holds 256 frames, a block of 192 runs as 128 and 64.
    const long lPiece = m_pDoubleData ? m_pDoubleData->m_lMaxFrames / 2 : lFrames;
    for (long l = 0; l < lFrames; l += lPiece)
        RunModel(l, std::min(lPiece, lFrames - l));
    // Comes after the last piece, as it compares the block's first and last samples, and before
    // Mix, so that m_afLast holds the filter's output alone.
    JoinOld(std::exchange(m_lJoined, m_lApplied) != m_lApplied);
    Mix();
}

void CMMFilter::Mix()
{
    const float fMix = m_fMix;
    // Fully wet output needs no work, but only once an earlier ramp has arrived at 1.
    if (fMix == 1.0f && (m_fMixNow == 1.0f || m_bMixJumps)) {
        m_fMixNow = 1.0f;
        m_bMixJumps = false;
        return;
    }
    const long lFrames = m_pProcData.m_lFrames, lBlock = m_pProcData.m_lControlBlockSize;
    for (long lStart = 0, k = 0; lStart < lFrames; lStart += lBlock, ++k) {
        const long n = std::min(lBlock, lFrames - lStart);
        const float fTarget = m_apMod[3] && fMix != 1.0f ? std::clamp(fMix + m_apMod[3][k], 0.0f, 1.0f) : fMix;
        if (std::exchange(m_bMixJumps, false))
            m_fMixNow = fTarget;
        // Going from 0 to 1 over 32 samples ends at 31/32; the next control block then begins
        // exactly at the target.
        const float fStep = (fTarget - m_fMixNow) / float(n);
        for (long c = 0; c < m_lChannels; ++c) {
            float const* const pDry = m_vDry.data() + c * m_pProcData.m_lMaxFrames + lStart;
            float* const pOut = m_apOut[c] + lStart;
            for (long i = 0; i < n; ++i) {
                const float m = m_fMixNow + fStep * float(i);
                pOut[i] = m * pOut[i] + (1.0f - m) * pDry[i];
            }
        }
        // Set only after the channel loop, so that all channels follow the same ramp.
        m_fMixNow = fTarget;
    }
}
}
