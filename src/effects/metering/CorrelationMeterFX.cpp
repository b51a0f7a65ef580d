/*
 * Runs one correlation meter for each channel pair, passes the audio on and posts the readings for
 * display. OnProcess builds the sum of the chosen channels before the meters run, because a pair
 * may use it as a side. Readings are posted only after all the meters have finished, and the dirty
 * flag tells a polling owner that there is something new.
 */
#include "effects/metering/CorrelationMeterFX.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <stdexcept>

inline namespace vxdsp {

// The sum buffer exists only with more than two channels, so a pair may use kSum only on such a
// bus.
CCorrelationMeterFX::CCorrelationMeterFX(float fFs, long lChannels, long lMaxFrames, long lPairs)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, lMaxFrames), m_ProcData(lMaxFrames, fFs, 0.0004f),
      m_vPairs(size_t(lPairs)), m_vSummed(size_t(lChannels)), m_Sum(lChannels > 2 ? size_t(lMaxFrames) : 0)
{
    if (lPairs == 1 && lChannels != 2)
        throw std::invalid_argument("CCorrelationMeterFX: channel configuration issue");
    for (TPair& pair : m_vPairs)
        pair.m_pMeter = std::make_unique<CCorrelationMeter>(m_ProcData);
    if (lPairs == 1)
        SetChannelPair(0, 0, 1);
}

void CCorrelationMeterFX::SetChannelPair(long lPair, long lFirst, long lSecond)
{
    // Channels are checked only against the upper end, which lets the negative kSum and kNone
    // through. A request that does not fit is ignored and the pair stays as it was.
    if (lPair < 0 || lPair >= GetNumPairs() || std::max(lFirst, lSecond) >= m_lNumInputs)
        return;
    m_vPairs[lPair].m_lFirst = lFirst;
    m_vPairs[lPair].m_lSecond = lSecond;
}
void CCorrelationMeterFX::SetChannelActive(long lChannel, bool bOn)
{
    if (lChannel >= 0 && lChannel < m_lNumInputs)
        m_vSummed[lChannel] = bOn;
}

void CCorrelationMeterFX::Reset()
{
    ForAll([](CCorrelationMeter& meter) { meter.Reset(); });
}
void CCorrelationMeterFX::ResetNoProcess()
{
    ForAll([](CCorrelationMeter& meter) { meter.ResetNoProcess(); });
}
void CCorrelationMeterFX::ResetHold()
{
    for (TPair& pair : m_vPairs) {
        pair.m_pMeter->ResetHold();
        // The meter's flag affects only readings still to come, so the buffers of the extremes
        // already posted are reset as well.
        for (UISyncManager::TID id : { pair.m_IDs.m_HoldMin, pair.m_IDs.m_HoldMax, pair.m_IDs.m_LongTimeMin })
            UISyncManager::SharedInstance(0)->ResetParameterBuffer(id);
    }
}

void CCorrelationMeterFX::MakeSum(TProcessInfo const* pInfo)
{
    const auto uFrames = Vec::TLen(pInfo->m_lFrames);
    // Cleared first, since the channels are added in place; with no channel chosen the sum is
    // silence.
    Vec::Clear(m_Sum.data(), uFrames);
    for (long c = 0; c < m_lNumInputs; ++c)
        if (m_vSummed[c] && pInfo->m_ppInputs[c])
            Vec::Add(m_Sum.data(), pInfo->m_ppInputs[c], m_Sum.data(), uFrames);
}

long CCorrelationMeterFX::OnProcess(TProcessInfo* pInfo)
{
    m_ProcData.BeginBlock(pInfo->m_lFrames, pInfo->m_lPosition);
    const auto sums = [](TPair const& pair) { return pair.m_lFirst == kSum || pair.m_lSecond == kSum; };
    // Built once per block however many pairs use it, and not at all if none does.
    if (!m_Sum.empty() && std::any_of(m_vPairs.begin(), m_vPairs.end(), sums))
        MakeSum(pInfo);
    const auto source = [&](long l) { return l == kSum ? m_Sum.data() : pInfo->m_ppInputs[l]; };
    for (TPair& pair : m_vPairs) {
        // A missing side would index the inputs with -1. The pair's meter is not run and keeps its
        // last readings.
        if (pair.m_lFirst == kNone || pair.m_lSecond == kNone)
            continue;
        pair.m_pMeter->SetInput(0, source(pair.m_lFirst));
        pair.m_pMeter->SetInput(1, source(pair.m_lSecond));
        pair.m_pMeter->Process();
    }
    Bypass(pInfo, -1);
    m_bDirty = true;

    const auto post = [=](UISyncManager::TID id, float f) {
        // Readings describe the state after the last frame, so they carry the block's end: a block
        // of 512 frames from position 1000 posts at 1512.
        if (id != 0)
            UISyncManager::SharedInstance(0)->SetValueAtSamplePosition(id, double(f),
                                                                       pInfo->m_lPosition + pInfo->m_lFrames, 0.0);
    };
    for (TPair const& pair : m_vPairs) {
        CCorrelationMeter const& meter = *pair.m_pMeter;
        post(pair.m_IDs.m_Correlation, meter.GetCorrelation());
        post(pair.m_IDs.m_HoldMin, meter.GetCorrHoldMin());
        post(pair.m_IDs.m_HoldMax, meter.GetCorrHoldMax());
        post(pair.m_IDs.m_LongTimeMin, meter.GetCorrLongTimeMin());
        post(pair.m_IDs.m_Balance, meter.GetBalance());
        post(pair.m_IDs.m_CorrForBalance, meter.GetCorrForBalance());
    }
    return pInfo->m_lFrames;
}
}
