/*
 * Equalises one or two channels with either a chain of biquads or a linear-phase filter, and mixes
 * the result with a copy of the input delayed by the same time. SetBand only notes a target or
 * starts a fade; MoveBands then carries the bands there in small steps from OnProcess. The choice
 * of channels, the master gain and the silence around a change of rate are all expressed as six
 * gliding shares, which FindShares sets and Mix applies.
 */
#include "effects/eq/channel/ChannelEQ.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static constexpr float kGlideTime = 20.0f; // ms
static constexpr long kStep = 32;          // frames between the designs of a band that moves
static constexpr int kNumStages = 14;
// The first stage of each band, with the total as the last entry, so a band's count is the
// difference of two neighbours. The cuts own four stages each, 0 to 3 and 10 to 13, and the six
// bands between them one each.
static constexpr int kFirstStages[kNumEQBands + 1] = { 0, 4, 5, 6, 7, 8, 9, 10, kNumStages };

CChannelEQ::CChannelEQ(float fFs, long lChannels, bool bLinearPhase)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, kMaxFrames)
{
    // Exactly one of the two filters exists, and the other methods choose by testing which pointer
    // is set.
    if (bLinearPhase) {
        m_pLinear = std::make_unique<CLinearPhaseEQ>(fFs, lChannels, kMaxFrames);
        m_lLinearDelay = m_pLinear->GetDelay();
    } else {
        m_pChain = std::make_unique<CBiquadChainDualRateFX>(fFs, lChannels, kMaxFrames, kNumStages, true, false);
        for (int s = 0; s < kNumStages; ++s)
            m_pChain->SetActive(-1, s, false);
        // Doubled just long enough to ask for the delay. The two calls below then set the real
        // state, which stays doubled at sample rates under 40 kHz.
        m_pChain->SetDoubleRate(true);
        m_lDoubleDelay = m_pChain->GetProcessDelay();
    }
    SetDoubleRate(false);
    TakeDoubleRate();
    for (CGlide& share : m_aShares)
        share.SetLength(CGlide::Frames(kGlideTime, fFs));
    // Must come after both delays are known. The filter that was not built has a delay of 0, so
    // the maximum picks the right one.
    for (CHistoryBuffer& dry : m_aDry)
        dry = CHistoryBuffer(std::max(m_lLinearDelay, m_lDoubleDelay), kMaxFrames);
}

void CChannelEQ::SetBand(long lBand, TEQBand const& band)
{
    TMovingBand& moving = m_aBands[lBand];
    if (!m_pChain || moving.m_Target == band)
        return;
    moving.m_Target = band;
    const long lGlide = CGlide::Frames(kGlideTime, m_fFs);
    // What is left of an earlier fade is kept. At 48 kHz a glide takes 960 frames, so with 1500
    // left the wait is 540, and a new target again gives 1500.
    long lWait = std::max(moving.m_lLeft - lGlide, 0L);
    if (moving.m_Now.m_bOn != band.m_bOn || (IsEQCut(lBand) && moving.m_Now.m_fGain != band.m_fGain)) {
        // A band that was off is not heard, so it takes all new settings at once and has nothing
        // left to glide.
        if (!moving.m_Now.m_bOn)
            moving.m_Now = band;
        moving.m_Now.m_bOn = band.m_bOn;
        if (IsEQCut(lBand))
            moving.m_Now.m_fGain = band.m_fGain;
        ApplyBand(lBand, moving.m_Now, kGlideTime);
        lWait = lGlide;
    }
    // A new slope together with a new frequency takes 1920 frames at 48 kHz: 960 for the fade,
    // then 960 for the glide.
    moving.m_lLeft = moving.m_Now == band ? 0 : lWait + lGlide;
    m_bMoves |= moving.m_lLeft > 0;
}

void CChannelEQ::ApplyBand(long lBand, TEQBand const& band, float fMilliseconds)
{
    const TEQSections sections = SectionsOfEQBand(lBand, band);
    const int iFirst = kFirstStages[lBand], iStages = kFirstStages[lBand + 1] - iFirst;
    for (int s = 0; s < iStages; ++s) {
        const int iStage = iFirst + s;
        m_pChain->SetGlideTime(-1, iStage, fMilliseconds);
        // Stages that the present slope doesn't need are switched off, so a flatter cut leaves
        // part of its four unused.
        m_pChain->SetActive(-1, iStage, s < sections.m_lCount);
        if (s >= sections.m_lCount)
            continue;
        TBiquadParams const& section = sections.m_aParams[s];
        m_pChain->SetType(-1, iStage, section.m_lType, false);
        m_pChain->SetQ(-1, iStage, float(section.m_dQ), false);
        m_pChain->SetAiBi(-1, iStage, float(section.m_Proto.ai), float(section.m_Proto.bi), false);
        m_pChain->SetGaindB(-1, iStage, float(section.m_dGaindB), false);
        m_pChain->SetFrequency(-1, iStage, float(section.m_dFreq), true);
    }
}

void CChannelEQ::MoveBands(long lFrames)
{
    m_bMoves = false;
    const long lGlide = CGlide::Frames(kGlideTime, m_fFs);
    for (long b = 0; b < kNumEQBands; ++b) {
        TMovingBand& band = m_aBands[b];
        if (band.m_lLeft == 0)
            continue;
        if (band.m_lLeft > lGlide) {
            // Stops at exactly one glide length, so the movement begins with its full time: 970
            // frames left minus 32 becomes 960, not 938.
            band.m_lLeft = std::max(band.m_lLeft - lFrames, lGlide);
            m_bMoves = true;
            continue;
        }
        const bool bFromFlat = band.m_Now.m_fGain == 0.0f;
        if (band.m_lLeft <= lFrames) {
            band.m_Now = band.m_Target;
            band.m_lLeft = 0;
        } else {
            // A share of what remains, which makes equal steps: 32 of 960 frames is 1/30 of the
            // way, the next 32 of 928 is 1/29 of the rest. From 1000 to 2000 Hz each step
            // multiplies by 2^(1/30). Frequency and Q must be above 0 for this.
            const float fShare = float(lFrames) / float(band.m_lLeft);
            band.m_Now.m_fHz *= std::pow(band.m_Target.m_fHz / band.m_Now.m_fHz, fShare);
            band.m_Now.m_fQ *= std::pow(band.m_Target.m_fQ / band.m_Now.m_fQ, fShare);
            band.m_Now.m_fGain += fShare * (band.m_Target.m_fGain - band.m_Now.m_fGain);
            if (std::abs(band.m_Now.m_fGain) < 0.01f) // at 0 dB the band would stop and start again
                band.m_Now.m_fGain = 0.01f;
            band.m_lLeft -= lFrames;
            m_bMoves = true;
        }
        // Leaving or reaching 0 dB starts or stops the filter and needs a fade. The steps in
        // between are small enough to be taken directly.
        ApplyBand(b, band.m_Now, bFromFlat || band.m_Now.m_fGain == 0.0f ? kGlideTime : 0.0f);
    }
}

void CChannelEQ::TakeDoubleRate()
{
    m_bDoubleRate = m_bWantsDoubleRate;
    if (m_pChain)
        m_pChain->SetDoubleRate(m_bDoubleRate);
    m_lDryDelay = GetDelay(m_bDoubleRate);
}

void CChannelEQ::Reset()
{
    // One frame left makes MoveBands(1) put each moving band on its target, while bands at rest
    // stay at 0 and are skipped.
    for (TMovingBand& band : m_aBands)
        band.m_lLeft = std::min(band.m_lLeft, 1L);
    MoveBands(1);
    // Before FindShares, which returns only zeros as long as the wanted rate differs from the
    // present one.
    TakeDoubleRate();
    if (m_pLinear)
        m_pLinear->m_Filter.Reset();
    else
        m_pChain->Reset();
    for (CHistoryBuffer& dry : m_aDry)
        dry.Reset();
    float aShares[kNumShares];
    FindShares(aShares);
    for (int i = 0; i < kNumShares; ++i)
        m_aShares[i].JumpTo(aShares[i]);
}

// The middle or side of the filtered channels is the same as the filtered middle or side. So the choice of what is
// equalised is made after the filter, where it can fade.
void CChannelEQ::FindShares(float (&a)[kNumShares]) const
{
    const float fGain = m_fMasterGain;
    std::fill(std::begin(a), std::end(a), 0.0f);
    if (m_bDoubleRate != m_bWantsDoubleRate) // the delay is about to change, which only silence can hide
        return;
    switch (m_lNumOutputs > 1 ? m_eProcessing : kStereo) {
    case kStereo: a[kWet0] = a[kWet1] = fGain; break;
    case kLeftOnly:
        a[kWet0] = fGain;
        a[kDry1] = 1.0f;
        break;
    case kRightOnly:
        a[kWet1] = fGain;
        a[kDry0] = 1.0f;
        break;
    case kMidOnly:
    case kSideOnly:
        // For the middle, the left output is gain × (wet L + wet R) / 2 + (dry L - dry R) / 2: the
        // filtered middle plus the untouched side. The signs of the cross shares swap these roles
        // for the side. The master gain applies only to the filtered part.
        a[kWet0] = a[kWet1] = 0.5f * fGain;
        a[kDry0] = a[kDry1] = 0.5f;
        a[kWetCross] = m_eProcessing == kMidOnly ? 0.5f * fGain : -0.5f * fGain;
        a[kDryCross] = m_eProcessing == kMidOnly ? -0.5f : 0.5f;
        break;
    }
}

void CChannelEQ::Mix(float** ppOut, long lFrames)
{
    float aShares[kNumShares];
    FindShares(aShares);
    TRamp aRamps[kNumShares];
    for (int i = 0; i < kNumShares; ++i)
        aRamps[i] = m_aShares[i].To(aShares[i], lFrames);
    // Relies on the order of EShare, where everything from kWetCross on is zero in plain stereo.
    // Mono is always plain, so the other channel is never asked for there.
    const bool bPlain = std::all_of(aRamps + kWetCross, aRamps + kNumShares, [](TRamp const& r) { return r.Is(0.0f); });
    // Both outputs need the filtered sound of both channels, and the loop below overwrites the
    // first before the second is made.
    for (long c = 0; c < m_lNumOutputs && !bPlain; ++c)
        std::copy_n(ppOut[c], lFrames, m_aScratch[c]);
    for (long c = 0; c < m_lNumOutputs; ++c) {
        aRamps[kWet0 + c].Scale(ppOut[c], ppOut[c], lFrames);
        if (bPlain)
            continue;
        const long lOther = m_lNumOutputs - 1 - c;
        aRamps[kWetCross].Add(m_aScratch[lOther], ppOut[c], lFrames);
        aRamps[kDry0 + c].Add(m_apDry[c], ppOut[c], lFrames);
        aRamps[kDryCross].Add(m_apDry[lOther], ppOut[c], lFrames);
    }
}

void CChannelEQ::Analyze(float** ppSound, long lFrames)
{
    float* apSound[2] = { ppSound[0], m_lNumOutputs > 1 ? ppSound[1] : nullptr };
    if (m_lNumOutputs > 1 && (m_eProcessing == kMidOnly || m_eProcessing == kSideOnly)) {
        for (long i = 0; i < lFrames; ++i) {
            const float fLeft = ppSound[0][i], fRight = ppSound[1][i];
            // The factor 1/√2 keeps the power: the squares of middle and side add up to those of
            // left and right.
            m_aScratch[0][i] = 0.70710677f * (fLeft + fRight);
            m_aScratch[1][i] = 0.70710677f * (fLeft - fRight);
        }
        apSound[0] = m_aScratch[0];
        apSound[1] = m_aScratch[1];
    }
    TProcessInfo info(m_lPosition, lFrames, apSound, apSound);
    m_pAnalyzer->Process(&info);
}

long CChannelEQ::OnProcess(TProcessInfo* pInfo)
{
    const long lFrames = pInfo->m_lFrames;
    if (m_bMoves) {
        // While a band moves, no piece is longer than 32 frames, so a glide of 20 ms at 48 kHz has
        // 30 designs.
        if (lFrames > kStep) {
            ProcessPieces(pInfo, kStep);
            return 0;
        }
        MoveBands(lFrames);
    }
    // A change of rate takes three steps: FindShares asks for silence, the shares fade to 0, and
    // only then is the rate taken here. After that FindShares gives the normal shares again and
    // the sound fades in.
    if (m_bDoubleRate != m_bWantsDoubleRate &&
        std::all_of(std::begin(m_aShares), std::end(m_aShares),
                    [](CGlide const& share) { return share.Value() == 0.0f && !share.Moves(); }))
        TakeDoubleRate();
    for (long c = 0; c < m_lNumOutputs; ++c) { // first, because outputs may share buffers with inputs
        float* pDry = m_aDry[c].Append(lFrames);
        std::copy_n(pInfo->m_ppInputs[c], lFrames, pDry);
        m_apDry[c] = pDry - m_lDryDelay;
    }
    // Before the filter runs, for the same reason as the copy above: it may write over the input.
    if (m_eTap == kTapBefore)
        Analyze(pInfo->m_ppInputs, lFrames);
    if (m_pLinear)
        m_pLinear->m_Filter.Process(pInfo);
    else
        m_pChain->Process(pInfo);
    Mix(pInfo->m_ppOutputs, lFrames);
    if (m_eTap == kTapBehind)
        Analyze(pInfo->m_ppOutputs, lFrames);
    return 0;
}
}
