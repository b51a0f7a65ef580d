/*
 * Measures each channel with a CLevelMeter of its own and offers the readings in two ways.
 * OnProcess posts them to the UISyncManager, stamped with a sample position, and the getters serve
 * readers that poll, with the dirty flag as a sign of news. The meters are made in the constructor
 * and stay until the end; the setters hand their values to them. The meters share m_ProcData, so
 * BeginBlock has to run before they process.
 */
#include "effects/metering/LevelMeterFX.h"
#include <stdexcept>

inline namespace vxdsp {

CLevelMeterFX::CLevelMeterFX(float fFs, long lChannels, long lMaxFrames, bool bISPCapable)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, lMaxFrames), m_ProcData(lMaxFrames, fFs, 0.0004f)
{
    // Checked first, as the loop would otherwise write past the end of m_apMeters.
    if (lChannels > kMaxChannels)
        throw std::invalid_argument("CLevelMeterFX: too many channels");
    for (long c = 0; c < lChannels; ++c)
        m_apMeters[c] = std::make_unique<CLevelMeter>(m_ProcData, 1, bISPCapable);
    // Not 0, which in dB would look like full scale before the first block.
    for (TShared<float>& f : m_afPeaks)
        f = kNoLevel;
    UISyncManager::SharedInstance(0); // makes the manager here and not while it plays
}

void CLevelMeterFX::Reset()
{
    for (long c = 0; c < m_lNumInputs; ++c) {
        m_apMeters[c]->Reset();
        m_afPeaks[c] = kNoLevel;
    }
    // A cleared reading is news too, so readers that poll draw it.
    m_bDirty = true;
}

void CLevelMeterFX::ResetNoProcess()
{
    for (long c = 0; c < m_lNumInputs; ++c) {
        m_apMeters[c]->ResetNoProcess();
        m_afPeaks[c] = kNoLevel;
    }
    m_bDirty = true;
}

void CLevelMeterFX::Restart()
{
    // Clears the current readings; the loop then clears what builds up over a longer time, the
    // held peaks and margins.
    ResetNoProcess();
    for (long c = 0; c < m_lNumInputs; ++c) {
        m_apMeters[c]->PeakHoldReset();
        m_apMeters[c]->MarginReset();
        m_apMeters[c]->RMSMarginReset();
    }
}

long CLevelMeterFX::OnProcess(TProcessInfo* pInfo)
{
    m_ProcData.BeginBlock(pInfo->m_lFrames, pInfo->m_lPosition);
    for (long c = 0; c < m_lNumInputs; ++c) {
        CLevelMeter& meter = *m_apMeters[c];
        meter.SetInput(0, pInfo->m_ppInputs[c]);
        meter.Process();
        // Reading empties the meter's peak, so it is taken once per block and kept here, where any
        // number of readers can get it.
        m_afPeaks[c] = meter.GetAndResetPeak();
    }
    Bypass(pInfo, -1);

    UISyncManager* const pManager = UISyncManager::SharedInstance(0);
    // Stamped with the end of the block: one of 512 frames at position 1000 posts for 1512.
    const auto post = [=](UISyncManager::TID id, float f) {
        if (id != 0)
            pManager->SetValueAtSamplePosition(id, double(f), pInfo->m_lPosition + pInfo->m_lFrames, 0.0);
    };
    for (size_t i = 0; i < size_t(m_lNumInputs); ++i) {
        // The IDs go by slot, the readings by mapped channel. With a map of { 1, 0 } slot 0 posts
        // channel 1.
        const long c = m_pChannelMap ? m_pChannelMap[i] : long(i);
        const float fPeak = GetPeak(c), fRMS = GetRMS(c);
        post(m_aPeak[i], fPeak);
        post(m_aPeakHold[i], fPeak); // the editor's side holds it
        // Negated to fit the scale of the levels: a margin of 3 dB is posted as -3. Without a
        // reading, -kNoLevel turns into kNoLevel.
        post(m_aPeakMargin[i], -GetMargin(c));
        post(m_aRMS[i], fRMS);
        post(m_aRMSMargin[i], -GetRMSMargin(c));
    }
    m_bDirty = true;
    return pInfo->m_lFrames;
}

void CLevelMeterFX::SetRMSTimes(long lMode, float fAttackMs, float fReleaseMs)
{
    for (long c = 0; c < m_lNumInputs; ++c)
        m_apMeters[c]->SetRMSTimes(lMode, fAttackMs, fReleaseMs);
}
void CLevelMeterFX::SetPeakDecay(float fdBPerSecond)
{
    for (long c = 0; c < m_lNumInputs; ++c)
        m_apMeters[c]->m_fPeakDecay = fdBPerSecond;
}
void CLevelMeterFX::SetPeakHoldDecay(float fdBPerSecond)
{
    for (long c = 0; c < m_lNumInputs; ++c)
        m_apMeters[c]->m_fHoldDecay = fdBPerSecond;
}
void CLevelMeterFX::SetPeakHoldTime(float fMilliseconds)
{
    for (long c = 0; c < m_lNumInputs; ++c)
        m_apMeters[c]->m_fHoldTime = fMilliseconds;
}
void CLevelMeterFX::SetISP(bool bOn)
{
    for (long c = 0; c < m_lNumInputs; ++c)
        m_apMeters[c]->SetISP(bOn);
}

// Takes the copy from the last block and not the meter's own peak, which OnProcess has already
// emptied. Switching a reading off hides it here and in what is posted, while the meter goes on
// measuring.
float CLevelMeterFX::GetPeak(long c) const { return At(c) && m_bPeakOn ? float(m_afPeaks[c]) : kNoLevel; }
float CLevelMeterFX::GetPeakHold(long c) const { return At(c) && m_bPeakHoldOn ? At(c)->GetPeakHold() : kNoLevel; }
float CLevelMeterFX::GetRMS(long c) const { return At(c) && m_bRMSOn ? At(c)->GetRMS() : kNoLevel; }
float CLevelMeterFX::GetMargin(long c) const { return At(c) ? At(c)->GetMargin() : -kNoLevel; }
float CLevelMeterFX::GetRMSMargin(long c) const { return At(c) ? At(c)->GetRMSMargin() : -kNoLevel; }

// Clears the reading in the meter and also the values already posted under its ID, so that an old
// one doesn't show up after the reset. A channel out of range, other than -1, does nothing.
template <class F> void CLevelMeterFX::Restart(long lChannel, TIDs const& ids, F&& restart)
{
    for (long c = 0; c < m_lNumInputs; ++c)
        if (lChannel == -1 || c == lChannel) {
            restart(*m_apMeters[c]);
            UISyncManager::SharedInstance(0)->ResetParameterBuffer(ids[c]);
        }
}
void CLevelMeterFX::PeakReset(long c)
{
    // The returned peak is dropped; the call is made because it empties the meter.
    Restart(c, m_aPeak, [](CLevelMeter& meter) { meter.GetAndResetPeak(); });
}
void CLevelMeterFX::PeakHoldReset(long c)
{
    Restart(c, m_aPeakHold, [](CLevelMeter& meter) { meter.PeakHoldReset(); });
}
void CLevelMeterFX::MarginReset(long c)
{
    Restart(c, m_aPeakMargin, [](CLevelMeter& meter) { meter.MarginReset(); });
}
void CLevelMeterFX::RMSMarginReset(long c)
{
    Restart(c, m_aRMSMargin, [](CLevelMeter& meter) { meter.RMSMarginReset(); });
}
}
