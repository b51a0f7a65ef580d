/*
 * Finds the loudest magnitude of the active channels once a block and turns it into a decaying
 * peak, a hold value and a running maximum. Process does all the measuring. The getters read
 * shared values and at most raise flags that the next Process consumes, so a restarted peak or
 * hold changes at the start of a block. Mean squares are worked out by channel, only once GetRMS
 * has asked for them.
 */
#include "dsp/spectral/LevelMeter.h"
#include "dsp/Units.h"
#include "dsp/blocks/dynamics/TruePeak.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>
#include <limits>

inline namespace vxdsp {

static constexpr long kPast = CTruePeak::kTaps - 1;

CLevelMeter::CLevelMeter(CProcData& procData, long lChannels, bool bISPCapable)
    : m_Gen(procData), m_vChannels(size_t(std::max(lChannels, 0L))), m_lActive(long(m_vChannels.size())),
      m_uMeasured(procData.m_lTotalFrames)
{
    const long lMaxFrames = long(procData.m_lMaxFrames);
    if (bISPCapable) {
        m_pTruePeak = std::make_unique<CTruePeak>(procData.m_fFs, CTruePeak::kToMeasure);
        m_TruePeaks.Allocate(size_t(lMaxFrames + CHistoryBuffer::kPadding));
    }
    for (TChannel& channel : m_vChannels) {
        channel.pInput = CGen::m_pNullBuf;
        if (bISPCapable)
            channel.history = CHistoryBuffer(kPast, lMaxFrames, kPast);
    }
    SetRMSTimes(1, 0.0f, 0.0f);
}

// Defined here because the header only declares CTruePeak, and the unique_ptr needs the complete
// type to delete it.
CLevelMeter::~CLevelMeter() = default;

void CLevelMeter::SetInput(long lChannel, float* pBuffer)
{
    if (lChannel < 0 || lChannel >= long(m_vChannels.size()))
        return;
    m_vChannels[lChannel].pInput = pBuffer ? pBuffer : CGen::m_pNullBuf;
    // Only unconnected channels at the end are dropped: of four with 0 and 2 connected, three stay
    // active and channel 1 counts as silence.
    long lActive = long(m_vChannels.size());
    while (lActive > 0 && m_vChannels[size_t(lActive) - 1].pInput == CGen::m_pNullBuf)
        --lActive;
    m_lActive = lActive;
}

void CLevelMeter::SetRMSTimes(long lMode, float fAttackMs, float fReleaseMs)
{
    static constexpr float kTimes[4][2] = {
        { 0.0f, 0.0f }, { 1000.0f, 1000.0f }, { 125.0f, 125.0f }, { 35.0f, 1500.0f }
    };
    if (lMode < 0 || lMode > 3)
        return;
    const float fFs = m_Gen.m_pProcData.m_fFs;
    m_fAttack = SmoothingWeight(lMode ? kTimes[lMode][0] : fAttackMs, fFs);
    m_fRelease = SmoothingWeight(lMode ? kTimes[lMode][1] : fReleaseMs, fFs);
}

// Hold and margins are kept. The mean squares stand still until GetRMS is called again.
void CLevelMeter::ResetNoProcess()
{
    for (TChannel& channel : m_vChannels)
        channel.fMeanSquare = 0.0f;
    m_fPeak = kNoLevel;
    m_bRMS = false;
}

void CLevelMeter::Reset()
{
    ResetNoProcess();
    m_fHold = kNoLevel;
    MarginReset();
    RMSMarginReset();
    m_uMeasured = m_Gen.m_pProcData.m_lTotalFrames;
    for (TChannel& channel : m_vChannels)
        if (m_pTruePeak)
            channel.history.Reset();
}

void CLevelMeter::Process()
{
    const CProcData& data = m_Gen.m_pProcData;
    const long lFrames = long(data.m_lFrames), lActive = m_lActive;
    const float fSeconds = float(lFrames) * data.m_fInvFs;
    if (m_bRestartPeak.Exchange(false))
        m_fPeak = kNoLevel;
    // After the peak's restart, because the hold begins again from whatever the peak is now.
    if (m_bRestartHold.Exchange(false)) {
        m_fHold = m_fPeak;
        m_fHeld = 0.0f;
    }

    float fLoudest = 0.0f;
    // The total has to include this block: if 1000 frames were measured and 64 follow, it reads
    // 1064. Anything else means a gap.
    const bool bGap = m_uMeasured + uint64_t(lFrames) != data.m_lTotalFrames;
    m_uMeasured = data.m_lTotalFrames;
    // The plain sample peak counts as well, since the true peak lags behind and is 0 while m_bISP
    // is off.
    for (long c = 0; c < lActive; ++c)
        fLoudest = std::max({ fLoudest, Vec::MaxMagnitude(m_vChannels[c].pInput, Vec::TLen(lFrames)),
                              m_pTruePeak ? FindTruePeak(m_vChannels[c], bGap) : 0.0f });
    fLoudest = std::min(fLoudest, std::numeric_limits<float>::max()); // infinity would never fall again
    m_fMargin = std::max(float(m_fMargin), fLoudest);

    constexpr float kStop = -120.0f; // nothing falls any further
    const float fLevel = fLoudest > 0.0f ? 20.0f * std::log10(fLoudest) : kNoLevel, fPeak = m_fPeak, fHold = m_fHold;
    if (fLevel >= fHold) {
        m_fHold = fLevel;
        m_fHeld = 0.0f;
    } else if (const float fTime = m_fHoldTime; fTime >= 0.0f && fHold > kStop) {
        // Counted in whole blocks: with 20 ms of hold and blocks of 10 ms, three quieter blocks
        // pass and the fourth starts the fall.
        if (m_fHeld <= fTime)
            m_fHeld += fSeconds * 1000.0f;
        else
            m_fHold = fHold - m_fHoldDecay * fSeconds;
    }
    // A decay of 20 dB per second lowers the peak by 0.2 dB in a 10 ms block, but never below the
    // block's own level.
    m_fPeak = std::max(fLevel, fPeak > kStop ? fPeak - m_fPeakDecay * fSeconds : fPeak);

    for (long c = 0; c < lActive && m_bRMS; ++c)
        CalculateRMS(m_vChannels[c]);
}

// The true peak of the sound CTruePeak::kDelay frames ago
float CLevelMeter::FindTruePeak(TChannel& channel, bool bGap)
{
    const long lFrames = long(m_Gen.m_pProcData.m_lFrames);
    // Also while m_bISP is off: a jump in the history would make a peak of its own
    float* const pNew = channel.history.Append(lFrames);
    Vec::Copy(channel.pInput, pNew, Vec::TLen(lFrames));
    // The samples from before the gap don't join on to the new ones, so the filter starts from a
    // level line instead.
    if (bGap)
        std::fill_n(pNew - kPast, kPast, pNew[0]);
    if (!m_bISP)
        return 0.0f;
    Vec::Clear(m_TruePeaks.data(), Vec::TLen(lFrames));
    m_pTruePeak->Process(pNew, m_TruePeaks.data(), lFrames);
    return Vec::MaxMagnitude(m_TruePeaks.data(), Vec::TLen(lFrames));
}

void CLevelMeter::CalculateRMS(TChannel& channel)
{
    constexpr float kScale = 1e7f, kBias = 1e-10f; // keep a fading mean away from denormal numbers
    if (channel.pInput == CGen::m_pNullBuf) {
        channel.fMeanSquare = 0.0f;
        return;
    }
    const float fAttack = m_fAttack, fRelease = m_fRelease;
    const float* const p = channel.pInput;
    float s = channel.fMeanSquare * kScale;
    for (long i = 0, n = long(m_Gen.m_pProcData.m_lFrames); i < n; ++i) {
        // The weight is chosen for each sample: squares above the mean take the attack, those
        // below it the release.
        const float e = kScale * p[i] * p[i] - s;
        // In silence s settles at kBias / fRelease: a weight of 0.0001 gives 1e-6, which is a
        // power of 1e-13 after scaling back.
        s += (e >= 0.0f ? fAttack : fRelease) * e + kBias;
    }
    s = std::isfinite(s) ? s / kScale : 0.0f; // NaN or infinity would stay for ever
    channel.fMeanSquare = s;
    m_fRMSMargin = std::max(float(m_fRMSMargin), s);
}

float CLevelMeter::GetRMS()
{
    m_bRMS = true;
    float fLoudest = 0.0f;
    for (long c = 0; c < m_lActive; ++c)
        fLoudest = std::max(fLoudest, float(m_vChannels[c].fMeanSquare));
    return fLoudest > 0.0f ? FastPowerToDb(fLoudest) : kNoLevel;
}

float CLevelMeter::GetAndResetPeak()
{
    // Read first: once the flag is up, GetPeak answers kNoLevel until the next block.
    const float f = GetPeak();
    m_bRestartPeak = true;
    return f;
}

float CLevelMeter::GetAndResetPeakHold()
{
    const float f = GetPeakHold();
    m_bRestartHold = true;
    return f;
}

// A highest magnitude of 0.5 gives about 6 dB, 2.0 about -6 dB. Silence, or no block since the
// reset, gives 1e30.
float CLevelMeter::GetMargin()
{
    const float f = m_fMargin;
    return f > 0.0f ? -20.0f * std::log10(f) : -kNoLevel;
}

float CLevelMeter::GetRMSMargin()
{
    const float f = m_fRMSMargin;
    return f > 0.0f ? -FastPowerToDb(f) : -kNoLevel;
}
}
