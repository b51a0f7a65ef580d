/*
 * Runs a block of audio through the model manager and then through two high-pass sections per
 * channel that take away a constant offset. Process measures the input first, because the length
 * of the silence so far picks the corner of the filter. Reset clears the manager and marks the
 * engine as fresh, so the next Process primes the filter with the first sample of each channel.
 */
#include "effects/mastering/ModelEngine.h"
#include "platform/VectorDSP.h"

inline namespace vxdsp {

static constexpr long kMemory = 40000;                         // frames that a model may remember
static constexpr float kCorner = 5.0f, kSilentCorner = 200.0f; // Hz

CModelEngine::CModelEngine(CProcData& procData, long lChannels, float fFadeMs, MLModelManager::TModelSet const& models)
    : m_Manager(procData, lChannels, fFadeMs, models), m_OffsetFilter(int(lChannels), 2, procData, false, true),
      m_vpBuffers(size_t(lChannels))
{
    for (int b : { 0, 1 }) {
        m_OffsetFilter.SetType(-1, b, eBQHighPass, false);
        m_OffsetFilter.SetQ(-1, b, 0.71f, -3.0f, false);
    }
    SetCorner(kCorner);
}

void CModelEngine::SetCorner(float fHz)
{
    // Process calls this for every block, so the filter is only set again when the corner really
    // changes. The corner starts at 0, which lets the constructor's call through.
    if (fHz == m_fCorner)
        return;
    m_fCorner = fHz;
    for (int b : { 0, 1 })
        m_OffsetFilter.SetFrequency(-1, b, fHz, true);
}

void CModelEngine::Reset()
{
    m_Manager.Reset();
    m_bFresh = true;
    m_lSilent = 0;
}

bool CModelEngine::WasSilentLong(float* const* ppIn, long lFrames)
{
    float fPeak = 0.0f;
    for (size_t c = 0; c < m_vpBuffers.size(); ++c)
        fPeak = std::max(fPeak, Vec::MaxMagnitude(ppIn[c], Vec::TLen(lFrames)));
    // The count stops at 40001, one more than kMemory, so it can't overflow in an endless silence.
    // A single block with a peak of 1e-5 or more sets it back to 0.
    m_lSilent = fPeak < 1e-5f ? std::min(m_lSilent + lFrames, kMemory + 1) : 0;
    return m_lSilent > kMemory;
}

void CModelEngine::Process(float* const* ppIn, float* const* ppOut, long lFrames)
{
    // After a long silence a higher corner quickly removes what the model still puts out
    SetCorner(WasSilentLong(ppIn, lFrames) ? kSilentCorner : kCorner);
    std::copy_n(ppIn, m_vpBuffers.size(), m_vpBuffers.begin());
    // The result is read through the pointers that the manager returns, which need not be those of
    // the input.
    const std::span<float*> played = m_Manager.ProcessModel(m_vpBuffers, int(lFrames));
    for (size_t c = 0; c < m_vpBuffers.size(); ++c) {
        if (m_bFresh) // an offset that is there from the start must not be a step
            m_OffsetFilter.Prime(played[c][0], int(c), 0);
        m_OffsetFilter.SetInput(long(c), played[c]);
        m_OffsetFilter.SetOutput(long(c), ppOut[c]);
    }
    if (m_bFresh)
        m_OffsetFilter.Reset();
    m_bFresh = false;
    m_OffsetFilter.Process();
}
}
