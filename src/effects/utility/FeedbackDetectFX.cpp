/*
 * Passes sound through while watching for acoustic feedback, and in kProtect mode fades it out
 * once found. OnProcess cuts each block into pieces for Listen, which feeds the meters and scores
 * clipping, and after every kStep frames JudgeTones looks for a lone, lasting tone. Either path
 * can raise m_eState to kFeedback, which OnProcess turns into kBlocked. The comparisons with
 * kFeedback rely on the order of the states.
 */
#include "effects/utility/FeedbackDetectFX.h"
#include <cmath>

inline namespace vxdsp {

// Clipping: each sample that stays at the signal's extreme scores one point. The score falls to a tenth in half a
// second.
static constexpr float kClippingScore = 30.0f, kHeavyScore = 500.0f, kScoreTime = 0.5f;
static constexpr float kHighsAbove = 5.0f; // dB above the lows
// Tones
static constexpr float kToneHz = 200.0f;
static constexpr float kToneShare = 35.0f, kToneAge = 138.0f; // percent of the energy, ms
static constexpr float kPartialShare = 1e-5f, kPartialAge = 49.0f;
static constexpr float kNearDb = 40.0f; // below the strongest partial
static constexpr long kMaxNear = 4, kMaxHarmonicPairs = 1;
static constexpr float kLevelFloor = -35.0f, kPeakFloor = -30.0f;    // dB
static constexpr float kFallingTime = 0.049f, kLastingTime = 0.203f; // seconds

static CTimeToFreqSetup TrackerSetup(const CProcData& procData)
{
    CTimeToFreqSetup setup(procData);
    // 2^12 = 4096 points, which at 48000 Hz puts the bins 11.7 Hz apart.
    setup.m_lLog2Size = 12;
    setup.m_lOverlap = 4;
    return setup;
}

CFeedbackDetectFX::CFeedbackDetectFX(float fFs, long lChannels)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, kStep), m_ProcData(kStep, fFs, 0.0004f),
      m_Highs(m_ProcData, lChannels), m_Lows(m_ProcData, lChannels),
      m_Tracker(m_ProcData, 1, TrackerSetup(m_ProcData), { .m_lMaxPartials = 8 }),
      m_Meter(m_ProcData, lChannels, false), m_Gain(CGlide::Frames(15.0f, fFs), 1.0f)
{
    m_Highs.SetCenterFrequency(1000.0f);
    m_Highs.SetRelBandwidth(-1.0f);
    m_Highs.SetFilterType(CAnalyzerBand::eHighPass);
    m_Lows.SetCenterFrequency(400.0f);
    m_Lows.SetRelBandwidth(-3.0f);
    for (CAnalyzerBand* pBand : { &m_Highs, &m_Lows }) {
        pBand->SetInputMode(3);
        pBand->SetRMSMode(0);
    }
    // The tracker stays connected to m_aMono, which Listen refills for each piece. The other
    // inputs point into the host's buffers and are set anew each time.
    m_Tracker.SetInput(0, m_aMono);
    m_Tracker.SetGlobalThreshold(-70.0f);
    m_Tracker.SetLocalThreshold(-15.0f);
    m_Tracker.SetMinEnergyPercentage(0.001f);
    m_Tracker.SetUseAbsoluteThresh(false);
    m_Meter.SetRMSTimes(0, 100.0f, 2000.0f);
}

void CFeedbackDetectFX::SetMode(EMode eMode)
{
    // Choosing the current mode again must not throw away what has been measured.
    if (eMode == m_eMode)
        return;
    m_eMode = eMode;
    Reset();
}

void CFeedbackDetectFX::StartAnew()
{
    for (CAnalyzerBand* pBand : { &m_Highs, &m_Lows }) {
        pBand->Reset();
        pBand->GetRMS(); // starts the measurement, which would otherwise begin when the sound clips
    }
    m_Tracker.Reset();
    m_Meter.Reset();
    m_aClipping = {};
    // No real level is below this, so JudgeTones needs three measurements before it can see a
    // fall.
    m_afLevels[0] = m_afLevels[1] = -1000.0f;
    m_lFalling = m_lLasting = 0;
    m_lLeft = kStep;
    m_Gain.Set(1.0f);
}

long CFeedbackDetectFX::OnProcess(TProcessInfo* pInfo)
{
    if (m_bResetPending.Exchange(false))
        StartAnew();
    float* apInputs[kMaxChannels];
    for (long lDone = 0, n; lDone < pInfo->m_lFrames && m_eMode != kOff; lDone += n) {
        // A piece never crosses a kStep boundary, so verdicts come at the same distance whatever
        // the host's block size. With 100 frames left and a block of 256, the first piece has 100.
        n = std::min(pInfo->m_lFrames - lDone, m_lLeft);
        for (long c = 0; c < m_lNumInputs; ++c)
            apInputs[c] = pInfo->m_ppInputs[c] + lDone;
        Listen(apInputs, n);
        m_lLeft -= n;
        if (m_lLeft == 0) {
            m_lLeft = kStep;
            JudgeTones();
        }
    }
    if (m_eMode == kProtect && m_eState == kFeedback) {
        // Leaving kFeedback here makes the fade start just once. The listening is done by now, so
        // scaling in place can't alter what was heard.
        m_eState = kBlocked;
        m_Gain.Set(0.0f);
    }
    const TRamp ramp = m_Gain.Next(pInfo->m_lFrames);
    for (long c = 0; c < m_lNumOutputs; ++c)
        ramp.Scale(pInfo->m_ppInputs[c], pInfo->m_ppOutputs[c], pInfo->m_lFrames);
    return pInfo->m_lFrames;
}

void CFeedbackDetectFX::Listen(float* const* ppInputs, long lFrames)
{
    m_ProcData.BeginBlock(lFrames);
    std::copy_n(ppInputs[0], lFrames, m_aMono);
    for (long c = 0; c < m_lNumInputs; ++c) {
        m_Highs.SetInput(c, ppInputs[c]);
        m_Lows.SetInput(c, ppInputs[c]);
        m_Meter.SetInput(c, ppInputs[c]);
        // A sum, not a mean: two equal channels look 6 dB louder to the tracker than either alone.
        if (c > 0)
            Vec::Add(m_aMono, ppInputs[c], m_aMono, Vec::TLen(lFrames));
    }
    m_Highs.Process();
    m_Lows.Process();
    m_Meter.Process();
    m_Tracker.Process();

    // The factor per sample. 2.3 is about ln 10, so after kScoreTime the product is exp(-2.3), or
    // 0.1.
    const float fDecay = std::exp(-2.3f / (m_fFs * kScoreTime));
    float fScore = 0.0f;
    for (long c = 0; c < m_lNumInputs; ++c) {
        m_aClipping[c].Process(ppInputs[c], lFrames, fDecay, long(m_fFs));
        fScore = std::max(fScore, m_aClipping[c].m_fScore);
    }
    // The heavier case comes first, so a single piece can lead from kOK straight to kFeedback. A
    // heavy score without loud highs still counts as clipping below.
    if (fScore > kHeavyScore && m_eState < kFeedback && HighsAreLoud())
        m_eState = kFeedback;
    else if (fScore > kClippingScore && m_eState == kOK)
        m_eState = kClipping;
}

void CFeedbackDetectFX::TClipping::Process(float const* pIn, long lFrames, float fDecay, long lPatience)
{
    TClipping t = *this;
    // An extreme that has not been reached for a second comes nearer
    const auto wait = [lPatience](long& lSince, float& fExtreme) {
        if (lSince++ < lPatience)
            return;
        // Counting starts over, so the extreme shrinks by a tenth per second of waiting: 1.0, 0.9,
        // 0.81. Otherwise one loud moment would hide later clipping at a lower level.
        lSince = 0;
        fExtreme *= 0.9f;
    };
    for (long i = 0; i < lFrames; ++i) {
        const float x = pIn[i];
        bool bAtExtreme = false;
        // A new extreme only moves the mark and isn't counted as reaching it. The floor of 0.001
        // further down keeps silence from scoring, as zeros would equal an extreme of 0.
        if (x > t.m_fMax) {
            t.m_fMax = x;
            t.m_lSinceMax = 0;
        } else if (x < t.m_fMin) {
            t.m_fMin = x;
            t.m_lSinceMin = 0;
        } else if (x >= 0.001f && x >= 0.9999f * t.m_fMax) {
            t.m_lSinceMax = 0;
            bAtExtreme = true;
        } else if (x <= -0.001f && x <= 0.9999f * t.m_fMin) {
            t.m_lSinceMin = 0;
            bAtExtreme = true;
        } else {
            wait(t.m_lSinceMax, t.m_fMax);
            wait(t.m_lSinceMin, t.m_fMin);
        }
        // A point needs two samples in a row at an extreme. With the maximum at 0.8, five samples
        // of 0.8 give four points, while a lone peak gives none.
        t.m_fScore = fDecay * (t.m_fScore + (bAtExtreme && t.m_bAtExtreme ? 1.0f : 0.0f));
        t.m_bAtExtreme = bAtExtreme;
    }
    *this = t;
}

bool CFeedbackDetectFX::HighsAreLoud()
{
    // In dB: highs at -20 and lows at -26 are 6 apart and pass, but -62 and -80 are too quiet to
    // judge.
    const float fHighs = m_Highs.GetRMS(), fLows = m_Lows.GetRMS();
    return std::max(fHighs, fLows) > -60.0f && fHighs - fLows > kHighsAbove;
}

// True: the strongest partial doesn't belong to a note, as few others are near its level and hardly any are in harmony
bool CFeedbackDetectFX::IsToneAlone()
{
    constexpr long kMaxPartials = 32;
    long alIndices[kMaxPartials];
    const long lPartials = m_Tracker.GetStrongestPeaks(0, kMaxPartials, alIndices, kPartialAge);
    // The count is tested first, since without a partial alIndices[0] is not set.
    if (lPartials < 1 || m_Tracker.GetPeakFreq(0, alIndices[0]) <= kToneHz ||
        m_Tracker.GetPeakLevel(0, alIndices[0]) <= -60.0f || m_Tracker.GetNumPeaks(kToneShare, kToneAge) < 1)
        return false;
    if (m_Tracker.GetNumPeaks(kPartialShare, kPartialAge) < 2)
        return true;
    long lNear = 0, lHarmonicPairs = 0;
    for (long i = 0; i < lPartials; ++i) {
        // The strongest counts itself, so kMaxNear = 4 leaves room for three others.
        lNear += m_Tracker.GetPeakLevel(0, alIndices[i]) > m_Tracker.GetPeakLevel(0, alIndices[0]) - kNearDb;
        for (long j = 0; j < i; ++j) {
            const float a = m_Tracker.GetPeakFreq(0, alIndices[i]), b = m_Tracker.GetPeakFreq(0, alIndices[j]),
                        fRatio = std::max(a, b) / std::min(a, b);
            // A ratio near a whole number is a harmonic pair. Partials at 300, 600 and 900 Hz give
            // 2, 3 and 1.5, thus two pairs, one too many for a lone tone.
            lHarmonicPairs += std::abs(fRatio - std::round(fRatio)) < 0.01f;
        }
    }
    return lNear <= kMaxNear && lHarmonicPairs <= kMaxHarmonicPairs;
}

void CFeedbackDetectFX::JudgeTones()
{
    const float fPeak = m_Meter.GetAndResetPeak(), fLevel = m_Meter.GetRMS();
    // Counts the frames over which the level keeps falling, as in a note that dies away. Beyond
    // kFallingTime, 2352 frames at 48000 Hz, the sound is not taken for feedback.
    m_lFalling = fLevel < m_afLevels[0] && m_afLevels[0] < m_afLevels[1] ? m_lFalling + kStep : 0;
    m_afLevels[1] = m_afLevels[0];
    m_afLevels[0] = fLevel;
    const bool bFeedback =
        fPeak > kPeakFloor && fLevel > kLevelFloor && float(m_lFalling) <= kFallingTime * m_fFs && IsToneAlone();
    // One verdict against it starts the count again, so the tone must hold without a gap for
    // kLastingTime, 9744 frames at 48000 Hz.
    m_lLasting = bFeedback ? m_lLasting + kStep : 0;
    // The test of the state keeps kBlocked from falling back to kFeedback.
    if (float(m_lLasting) >= kLastingTime * m_fFs && m_eState < kFeedback)
        m_eState = kFeedback;
}
}
