/*
 * Limits peaks by bending whole half-waves of a delayed signal rather than by moving a gain. Core
 * scales a channel into a history, FindHalfWaves writes a factor for each loud half-wave into a
 * parallel history, and the delayed output is bent with the factors found meanwhile. An optional
 * true-peak limiter and the ceiling follow. Coefficients sets targets, which Core approaches by
 * glides; OnProcess adds DC removal, the fade around a true-peak switch and the meters. Reset
 * takes over the targets at once, so the settings should be in place before it.
 */
#include "effects/dynamics/AdLimit.h"
#include "dsp/RangeCheck.h"
#include "platform/Lanes.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <stdexcept>

inline namespace vxdsp {

// Throws std::logic_error for more than kMaxChannels channels, before the channel vector is built.
// At 48 kHz the true-peak delay is 480 samples and the switch fade 240.
CAdLimit::CAdLimit(float fFs, long lChannels, long lMaxFrames, bool bTruePeakCapable)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, lMaxFrames), m_ProcData(lMaxFrames, fFs, 1L),
      m_HighPass(int(std::max(lChannels, 1L)), 1, m_ProcData, false, false),
      m_vChannels(size_t(lChannels <= kMaxChannels ? lChannels
                                                   : throw std::logic_error("CAdLimit: lNumChannels > kMaxChannels"))),
      m_Ramp(size_t(lMaxFrames)), m_Old(size_t(lMaxFrames)), m_bTruePeakCapable(bTruePeakCapable),
      m_fGlide(SmoothingWeight(10.0f, fFs)), m_lTruePeakDelay(long(0.01f * fFs)), m_lSwitchFade(long(0.005f * fFs))
{
    m_HighPass.SetType(-1, 0, eBQHighPass, false);
    m_HighPass.SetFrequency(-1, 0, 20.0f, true);
    for (auto& dry : m_aDry)
        dry.Allocate(size_t(lMaxFrames));
    // Covers 0.2 s, the upper limit of m_lDelay in Coefficients. Signal and factors need the same
    // reach, because Core reads both at the same distance behind the block.
    const long lHistory = long(0.2f * fFs) + 2;
    for (TChannel& channel : m_vChannels) {
        channel.m_Signal = CHistoryBuffer(lHistory, lMaxFrames);
        channel.m_Bend = CHistoryBuffer(lHistory, lMaxFrames, lHistory);
        channel.m_pInputMeter = std::make_unique<CLevelMeter>(m_ProcData, 1, bTruePeakCapable);
        channel.m_pOutputMeter = std::make_unique<CLevelMeter>(m_ProcData, 1, bTruePeakCapable);
        if (bTruePeakCapable) {
            channel.m_pTruePeak = std::make_unique<CLimiter>(m_ProcData, 1, true);
            // This look-ahead of 10 reappears as the 10 ms that Coefficients takes off the main
            // delay and as m_lTruePeakDelay. The three have to change together.
            channel.m_pTruePeak->Coefficients(CLimiter::eCoeffLookahead, 10.0f);
            channel.m_pTruePeak->Coefficients(CLimiter::eCoeffRelease, 2000.0f);
            channel.m_pTruePeak->Coefficients(CLimiter::eCoeffTruePeak, 1.0f);
        }
    }
}

long CAdLimit::Coefficients(const TSettings& settings, float fFs)
{
    CRangeCheck clamp;
    m_fInputScale = GainFromDb(clamp(settings.m_fInputScale, -100.0f, 100.0f));
    m_fGaindB = clamp(settings.m_fGain, 0.0f, 12.0f);
    m_fGain = GainFromDb(m_fGaindB);
    m_fCeiling = GainFromDb(clamp(settings.m_fCeiling, -2.0f, 0.0f));
    const float fLookahead = clamp(settings.m_fLookaheadMs, 20.0f, 200.0f);
    fFs = clamp(fFs, 1000.0f, 400000.0f);
    // Without the capability m_pTruePeak stays null, so the setting must not get through to the
    // code that uses the pointer.
    const bool bTruePeak = m_bTruePeakCapable && settings.m_bTruePeak;
    m_bTruePeak = bTruePeak;
    // With true peak on, the second limiter supplies 10 ms of the look-ahead: at 48 kHz and 20 ms
    // the delay here is 480 samples instead of 960. The upper bound uses the constructor's rate,
    // from which the histories were sized, not the rate passed in.
    m_lDelay = std::min(long(fFs * (fLookahead - (bTruePeak ? 10.0f : 0.0f)) / 1000.0f), long(0.2f * m_fFs));
    for (TChannel& channel : m_vChannels) {
        channel.m_pInputMeter->SetISP(settings.m_bTruePeak);
        channel.m_pOutputMeter->SetISP(settings.m_bTruePeak);
    }
    return clamp.Status();
}

void CAdLimit::Reset()
{
    m_HighPass.Reset();
    for (TChannel& channel : m_vChannels) {
        channel.m_Signal.Reset();
        channel.m_Bend.Reset();
        channel.m_InputGlide.Reset();
        channel.m_GainGlide.Reset();
        channel.m_CeilingGlide.Reset();
        channel.m_Delay.Reset(m_lDelay);
        channel.m_fPeak = channel.m_fLast = channel.m_fBlockPeak = 0.0f;
        channel.m_lAge = 0;
        channel.m_fShownPeak = 0.0f;
        channel.m_pInputMeter->Reset();
        channel.m_pOutputMeter->Reset();
        if (channel.m_pTruePeak)
            channel.m_pTruePeak->Reset();
    }
    // Takes over the switches without a fade. This also ends a true-peak change that was under
    // way.
    m_fDCRemoval = m_bRemoveDC;
    m_bPlaysTruePeak = m_bTruePeak;
    m_lFaded = 0;
    m_lFilling = 0;
    m_lLongestHalfWave = 0;
}

// The factor b for which x / (1 + b * |x|) turns the peak into exactly 1. A peak of 2 gives 0.5: 2
// becomes 1, 1 becomes 0.67, and quiet samples hardly change. Peaks up to 1 give 0, which leaves
// the half-wave as it is.
static float Bend(float fPeak) { return fPeak > 1.0f ? (fPeak - 1.0f) / fPeak : 0.0f; }

// Steps over groups of eight frames that surely belong to the present half-wave, and answers how many frames those are
static long WithinHalfWave(const float* p, long lFrames, float& fLast, float& fPeak)
{
    constexpr float kClear = 1e-15f; // the product of two samples above it doesn't underflow to 0
    // Also turns away a last sample of 0 or NaN, and a negative lFrames, which the caller passes
    // once the half-wave is longer than the delay.
    if (lFrames < 8 || !(std::abs(fLast) > kClear))
        return 0;
    // Flips negative half-waves upwards, so that one comparison checks the sign and the maximum
    // works on magnitudes.
    const TFloat8 sign = Splat8(fLast > 0.0f ? 1.0f : -1.0f);
    TFloat8 peak = Splat8(fPeak);
    long l = 0;
    for (; l + 8 <= lFrames; l += 8) {
        const TFloat8 v = Load8(p + l) * sign;
        // One doubtful sample leaves its whole group to the caller's loop, which tests sample by
        // sample. The peak has not taken in anything of that group yet.
        if (AnyNegative8(v - kClear))
            break;
        peak = v > peak ? v : peak;
    }
    if (l > 0) {
        for (int i = 0; i < 8; ++i)
            fPeak = std::max(fPeak, peak[i]);
        fLast = p[l - 1];
    }
    return l;
}

// Every half-wave gets the factor of its own peak when it ends. One that is longer than the look-ahead already plays
// while it lasts, with the factor of the peak so far, which is enough for the samples that play.
void CAdLimit::FindHalfWaves(TChannel& channel, const float* pSignal, float* pBend, long lFrames)
{
    const long lDelay = channel.m_Delay.ShorterDelay();
    float fPeak = channel.m_fPeak, fLast = channel.m_fLast;
    long lAge = channel.m_lAge;
    // A factor of 0 means no bending. The ends of half-waves fill in the rest, possibly only in a
    // later block.
    Vec::Clear(pBend, Vec::TLen(lFrames));
    for (long i = 0; i < lFrames; ++i) {
        // Stops before the half-wave gets as old as the delay, because from then on each new
        // sample must also write the factor of a sample that is about to play.
        const long lWithin = WithinHalfWave(pSignal + i, std::min(lFrames - i, lDelay - lAge), fLast, fPeak);
        lAge += lWithin;
        i += lWithin;
        if (i == lFrames)
            break;
        const float y = pSignal[i];
        // True for a change of sign and for silence alike: a zero ends the half-wave too, and
        // after a reset the first sample starts a new one.
        if (y * fLast <= 0.0f) {
            if (fPeak > 1.0f) {
                // With a delay of 480, a half-wave of 300 samples is filled completely, even where
                // it reaches back into earlier blocks. Of one with 600 only the last 480 are
                // filled; the first 120 got their factors below while it lasted.
                const long lUnplayed = std::min(lAge, lDelay);
                std::fill_n(pBend + i - lUnplayed, lUnplayed, Bend(fPeak));
                if (fPeak > channel.m_fBlockPeak)
                    channel.m_fShownPeak = channel.m_fBlockPeak = fPeak;
                if (lAge > m_lLongestHalfWave)
                    m_lLongestHalfWave = lAge;
            } else if (channel.m_fBlockPeak < 1.0f) {
                // A half-wave within range brings the display back to 1, which is no reduction,
                // unless a louder one has already ended in this block.
                channel.m_fShownPeak = channel.m_fBlockPeak = 1.0f;
            }
            fPeak = 0.0f;
            lAge = 0;
        }
        const float f = std::abs(y);
        fPeak = f > fPeak ? f : fPeak;
        // The peak includes the present sample and everything before it in this half-wave, hence
        // also the sample that plays now, so the factor suffices for that one.
        if (lAge >= lDelay)
            pBend[i - lDelay] = Bend(fPeak);
        ++lAge;
        fLast = y;
    }
    // Half-waves run across block borders, so the next call continues from here.
    channel.m_fPeak = fPeak;
    channel.m_fLast = fLast;
    channel.m_lAge = lAge;
}

// pIn and pOut may be the same buffer: the input is copied into the history before anything is
// written to pOut. m_Ramp serves three glides in turn, so each ramp must be applied before the
// next Run.
void CAdLimit::Core(float* pIn, float* pOut, long lFrames, long lChannel)
{
    TChannel& channel = m_vChannels[lChannel];
    const auto uFrames = Vec::TLen(lFrames);
    // Must precede FindHalfWaves, which asks m_Delay for its delay. End follows only when both
    // delays have been read and mixed.
    channel.m_Delay.Begin(m_lDelay, m_lTruePeakDelay);
    float *pSignal = channel.m_Signal.Append(lFrames), *pBend = channel.m_Bend.Append(lFrames);
    if (channel.m_InputGlide.Run(m_fInputScale, m_fGlide, m_Ramp.data(), lFrames))
        Vec::Mul(pIn, m_Ramp.data(), pSignal, uFrames);
    else
        Vec::Scale(pIn, channel.m_InputGlide.Value(), pSignal, uFrames);
    if (channel.m_GainGlide.Run(m_fGain, m_fGlide, m_Ramp.data(), lFrames))
        Vec::Mul(pSignal, m_Ramp.data(), pSignal, uFrames);
    else if (channel.m_GainGlide.Value() != 1.0f)
        Vec::Scale(pSignal, channel.m_GainGlide.Value(), pSignal, uFrames);

    FindHalfWaves(channel, pSignal, pBend, lFrames);
    // While the delay changes, each of the two signals needs the factors at its own delay: factors change at its zero
    // crossings
    const auto bend = [=](long lDelay, float* pTo) {
        // Signal and factor are read at the same distance, so that each sample meets the factor of
        // its own half-wave. Being negative offsets, they reach into the histories.
        const float *pDelayed = pSignal - lDelay, *pFactors = pBend - lDelay;
        for (long i = 0; i < lFrames; ++i) {
            const float x = pDelayed[i], y = x / (1.0f + pFactors[i] * std::abs(x));
            pTo[i] = y < -1.0f ? -1.0f : y > 1.0f ? 1.0f : y;
        }
    };
    bend(channel.m_Delay.Delay(), pOut);
    if (channel.m_Delay.Fades()) {
        bend(channel.m_Delay.OldDelay(), m_Old.data());
        channel.m_Delay.Mix(m_Old.data(), pOut, pOut, lFrames);
    }
    channel.m_Delay.End(lFrames);
    // Goes by what plays now, not by the setting: the old path has to continue until it has faded
    // out.
    if (m_bPlaysTruePeak) {
        channel.m_pTruePeak->SetInput(0, pOut);
        channel.m_pTruePeak->SetOutput(0, pOut);
        channel.m_pTruePeak->Process();
    }
    // Comes last, since everything before limits to 1. A ceiling of -2 dB then scales full level
    // to about 0.79.
    if (channel.m_CeilingGlide.Run(m_fCeiling, m_fGlide, m_Ramp.data(), lFrames))
        Vec::Mul(pOut, m_Ramp.data(), pOut, uFrames);
    else if (m_fCeiling != 1.0f)
        Vec::Scale(pOut, m_fCeiling, pOut, uFrames);
}

// To be called while the output is faded out, as emptying the delays would otherwise be heard. If
// the true-peak limiter comes in, m_lFilling extends the silence by its 10 ms, until sound has
// passed through it.
void CAdLimit::SwitchTruePeak()
{
    m_bPlaysTruePeak = m_bTruePeak;
    m_lFilling = m_bPlaysTruePeak ? m_lTruePeakDelay : 0;
    for (TChannel& channel : m_vChannels) {
        channel.m_Delay.Reset(m_lDelay);
        channel.m_pTruePeak->Reset();
    }
}

// Runs in three phases: m_lFaded counts up until the output is silent, stays there while
// m_lFilling runs down after the switch, then counts back to 0. With a fade of 240 samples, a
// count of 60 gives a gain of 0.75. The counters are shared, so the channels fade together.
void CAdLimit::FadeSwitch(TProcessInfo* pInfo)
{
    const bool bOut = m_bPlaysTruePeak != m_bTruePeak;
    const float fStep = 1.0f / float(m_lSwitchFade);
    long lFaded = m_lFaded, lFilling = m_lFilling;
    for (long i = 0; i < pInfo->m_lFrames; ++i) {
        if (bOut)
            lFaded = std::min(lFaded + 1, m_lSwitchFade);
        else if (lFilling > 0)
            --lFilling;
        else
            lFaded = std::max(lFaded - 1, 0L);
        for (long c = 0; c < m_lNumOutputs; ++c)
            if (pInfo->m_ppOutputs[c])
                pInfo->m_ppOutputs[c][i] *= float(m_lSwitchFade - lFaded) * fStep;
    }
    m_lFaded = lFaded;
    m_lFilling = lFilling;
}

// Writes the inputs without DC to the outputs. False: the high pass is off, and nothing was written.
bool CAdLimit::RemoveDC(float* const* ppIn, float* const* ppOut, long lFrames)
{
    const float fTo = m_bRemoveDC ? 1.0f : 0.0f, fFrom = m_fDCRemoval;
    if (fFrom == 0.0f && fTo == 0.0f)
        return false;
    // The filter did not run while it was off, so its state belongs to old sound.
    if (fFrom == 0.0f)
        m_HighPass.Reset();
    for (long c = 0; c < m_lNumInputs; ++c) {
        if (fFrom != fTo) // the outputs may be the inputs
            Vec::Copy(ppIn[c], m_aDry[c].data(), Vec::TLen(lFrames));
        m_HighPass.SetInput(c, ppIn[c]);
        m_HighPass.SetOutput(c, ppOut[c]);
    }
    m_HighPass.Process();
    // The exact comparison works because the clamp below makes the fade end at precisely 0 or 1.
    if (fFrom == fTo)
        return true;
    const float fStep = (fTo > fFrom ? 100.0f : -100.0f) / m_fFs; // 10 ms
    for (long i = 0; i < lFrames; ++i) {
        m_fDCRemoval = std::clamp(m_fDCRemoval + fStep, 0.0f, 1.0f);
        for (long c = 0; c < m_lNumInputs; ++c)
            ppOut[c][i] = m_aDry[c][i] + m_fDCRemoval * (ppOut[c][i] - m_aDry[c][i]);
    }
    return true;
}

long CAdLimit::OnProcess(TProcessInfo* pInfo)
{
    const long lFrames = pInfo->m_lFrames;
    if (m_bPlaysTruePeak != m_bTruePeak) { // at once when the output has faded out, wherever in the block
        const long lLeft = m_lSwitchFade - m_lFaded;
        if (lLeft > 0 && lLeft < lFrames) {
            // Splits the block at the frame where the fade-out is complete: with 100 samples left
            // in a block of 256, the switch falls on frame 100 rather than waiting for the next
            // block.
            ProcessPieces(pInfo, lFrames, lLeft);
            return lFrames;
        }
        if (lLeft == 0)
            SwitchTruePeak();
    }
    m_ProcData.BeginBlock(lFrames, pInfo->m_lPosition);
    const auto measure = [&](CLevelMeter& meter, float* pBuffer) {
        meter.SetInput(0, pBuffer);
        meter.Process();
    };
    // Read once, so that input and output meters run together even if the setting changes during
    // the block.
    const bool bMeters = m_bMetersActive;
    float *apIn[kMaxChannels] = {}, *apOut[kMaxChannels] = {};
    for (long c = 0; c < m_lNumInputs; ++c) {
        // Replacing missing buffers here spares RemoveDC, Core and the meters a test for null.
        apIn[c] = pInfo->m_ppInputs[c] ? pInfo->m_ppInputs[c] : CGen::m_pNullBuf;
        apOut[c] = pInfo->m_ppOutputs[c] ? pInfo->m_ppOutputs[c] : m_ProcData.m_pDummyBuf;
        // Has to happen before RemoveDC and Core write, as an output may be the same buffer as its
        // input.
        if (bMeters)
            measure(*m_vChannels[c].m_pInputMeter, apIn[c]);
    }
    const bool bRemovesDC = RemoveDC(apIn, apOut, lFrames);
    for (long c = 0; c < m_lNumInputs; ++c)
        Core(bRemovesDC ? apOut[c] : apIn[c], apOut[c], lFrames, c);
    // The second condition keeps the fade-in going after the switch, when the two flags are equal
    // again.
    if (m_bPlaysTruePeak != m_bTruePeak || m_lFaded > 0)
        FadeSwitch(pInfo);
    if (bMeters) {
        for (long c = 0; c < m_lNumInputs; ++c)
            measure(*m_vChannels[c].m_pOutputMeter, apOut[c]);
        Post(pInfo->m_lPosition + lFrames);
    }
    for (TChannel& channel : m_vChannels)
        channel.m_fBlockPeak = 0.0f;
    return lFrames;
}

void CAdLimit::Post(long lEnd)
{
    if (!m_pSyncValues || m_vChannels.empty())
        return;
    const auto take = [](CLevelMeter& meter, float fGaindB, TShared<float>& fHighest) {
        // The floor keeps silence at a finite level. The highest value accumulates over blocks
        // until GetLevelsForUI takes it away.
        const float f = std::max(meter.GetAndResetPeak() + fGaindB, -400.0f);
        fHighest = std::max(f, float(fHighest));
        return f;
    };
    // What leaves at the end of this block entered earlier by the process delay, so output levels
    // are posted at that position.
    const long lOut = lEnd - GetProcessDelay();
    float fIn = 0.0f, fOut = 0.0f;
    for (unsigned c = 0; c < 2; ++c) {
        if (c < m_vChannels.size()) { // mono shows on both sides
            fIn = take(*m_vChannels[c].m_pInputMeter, m_fGaindB, m_vChannels[c].m_fInputLevel);
            fOut = take(*m_vChannels[c].m_pOutputMeter, 0.0f, m_vChannels[c].m_fOutputLevel);
        }
        m_pSyncValues->Post(TLimiterMeters::kInputLeft + c, fIn, lEnd);
        m_pSyncValues->Post(TLimiterMeters::kOutputLeft + c, fOut, lOut);
    }
    m_pSyncValues->Post(TLimiterMeters::kReduction, GetShownPeak(), lEnd);
}

// Since a peak above 1 is bent down to 1, its level in dB is the reduction: 2 shows as about 6 dB.
// The loudest channel counts.
float CAdLimit::GetShownPeak() const
{
    float fPeak = 0.0f;
    for (TChannel const& channel : m_vChannels)
        fPeak = std::max(fPeak, float(channel.m_fShownPeak));
    return DbFromGain(fPeak);
}

// The result points to a member that the next call overwrites. Taking a level also restarts its
// maximum; a channel without a new one keeps the level shown before.
CAdLimit::TLevels const* CAdLimit::GetLevelsForUI()
{
    for (size_t c = 0; c < m_vChannels.size(); ++c) {
        TChannel& channel = m_vChannels[c];
        // kNoLevel: no block since the last call
        if (const float f = channel.m_fInputLevel.Exchange(kNoLevel); f != kNoLevel)
            m_Levels.m_aInput[c] = f;
        if (const float f = channel.m_fOutputLevel.Exchange(kNoLevel); f != kNoLevel)
            m_Levels.m_aOutput[c] = f;
        m_Levels.m_aPeak[c] = DbFromGain(channel.m_fShownPeak);
    }
    m_Levels.m_fSecondsAgo = float(SecondsSinceProcess());
    m_Levels.m_fOptimalOffset = GetOptimalOffset();
    m_Levels.m_uValid = 1;
    return &m_Levels;
}
}
