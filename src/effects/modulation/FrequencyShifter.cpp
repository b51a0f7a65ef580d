/*
 * Shifts a sound's spectrum by a fixed number of Hertz, or ring-modulates it with a sine or a side
 * chain. For each block OnProcess picks the keys, and RunControls turns settings, envelope and LFO
 * into a mix and a phase step for every frame and into two carriers at the high rate. The
 * oversampled input then goes through Shift or RingModulate. Both pass each result to Feed, which
 * adds the delay, stores the sample for the feedback and mixes in the dry sound, before the
 * oversampler brings it back down. Most settings glide, and m_bStarts makes them jump in the first
 * block after a reset.
 */
#include "effects/modulation/FrequencyShifter.h"
#include "dsp/RingFrames.h"
#include "dsp/Units.h"
#include "dsp/oscillators/SineTables.h"
#include "effects/modulation/AllpassLanes.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>
#include <stdexcept>
#include <utility>

inline namespace vxdsp {

// Two networks of allpasses whose outputs are 90 degrees apart, the first one ahead: within 3.3 degrees from 30 Hz
// to 20 kHz at 88.2 and 96 kHz
static constexpr float kAhead[6] = { 0.99637347f, 0.97190326f, 0.76591319f, 0.59892315f, 0.23763144f, -0.41525722f };
static constexpr float kBehind[6] = { 0.99907434f, 0.99000555f, 0.91797066f, 0.57497811f, 0.50147569f, 0.07314893f };

static constexpr float kGlideMs = 50.0f;

// Runs inside the base class's initializer, so a bad layout throws before any member is built. One
// input may feed two outputs, but two inputs can't feed one.
static long CheckedOutputs(long lInputs, long lOutputs)
{
    if (lOutputs > 2 || (lInputs != 1 && lInputs != lOutputs))
        throw std::invalid_argument("configuration issue");
    return lOutputs;
}

// The delays take their length, 5 seconds at the high rate, from m_fHighFs, which must therefore
// stay declared before them. The last argument is ignored: the buffers hold kPiece frames, and
// OnProcess must not get more than that at once.
CFrequencyShifter::CFrequencyShifter(float fFs, long lInputs, long lKeys, long lOutputs, CBasicFXHost* pHost, long)
    : CBasicFX(fFs, lInputs, CheckedOutputs(lInputs, lOutputs), pHost, kPiece), m_fHighFs(fFs * float(FactorFor(fFs))),
      m_Oversampler(FactorFor(fFs), 4, kPiece), m_ProcData(kPiece, fFs, 1L), m_Follower(m_ProcData),
      m_Lfo(m_ProcData, false), m_LfoPeriod{ false, CTimeSync(fFs) }, m_DelayPeriod{ false, CTimeSync(fFs) }, m_aDelay{
          CFracDelay(long(5.0f * m_fHighFs)), CFracDelay(long(5.0f * m_fHighFs))
      }
{
    m_lNumKeys = lKeys;
    for (auto* p : { &m_vKeySum, &m_vEnvelope, &m_vLfo, &m_vMix, &m_vSilence, &m_vLost, &m_vStep })
        p->Allocate(kPiece);
    for (auto& v : m_avCarrier)
        v.Allocate(size_t(kPiece * FactorFor(fFs)));
    m_Follower.SetInput(0, m_vKeySum.data());
    m_Follower.SetOutput(0, m_vEnvelope.data());
    m_Follower.SetMaximum(1.0f);
    m_Lfo.SetOutput(0, m_vLfo.data());
    m_Lfo.SetWave(CPolyLfo::kBipolarSquare);
    for (CGlide* p : { &m_FrequencyGlide, &m_EnvToFrequencyGlide, &m_LfoToFrequencyGlide, &m_EnvToMixGlide,
                       &m_LfoToMixGlide, &m_MixGlide, &m_FeedbackGlide, &m_WidthGlide, &m_DelayMixGlide })
        p->SetLength(CGlide::Frames(kGlideMs, fFs));
    m_ModeGlide.SetLength(CGlide::Frames(10.0f, fFs));
    CalcBand();
}

// The exponential curve is a hyperbolic sine, which passes through 0 and treats both signs alike.
// As sinh(ln(10^5)) is about 50000, the factor 2e-5 brings the end of the scale back to fRange.
// With a range of 5000 Hz, a value of 0.5 gives about 15.8 Hz, against 2500 Hz on the linear
// scale.
float CFrequencyShifter::ShiftOfValue(float fValue, float fRange, bool bExponential)
{
    const float f = std::clamp(fValue, -1.0f, 1.0f);
    return fRange * (bExponential ? 2e-5f * std::sinh(11.512925f * f) : f); // 11.512925 = ln(10^5)
}

// Inverse of ShiftOfValue, with 5e4 = 1 / 2e-5. Shifts beyond the range end at -1 or 1, and fRange
// must not be 0.
float CFrequencyShifter::ValueOfShift(float fHertz, float fRange, bool bExponential)
{
    const float f = std::clamp(fHertz / fRange, -1.0f, 1.0f);
    return bExponential ? std::asinh(5e4f * f) / 11.512925f : f;
}

void CFrequencyShifter::Coefficients(long lParam, float fValue)
{
    // Sets either bars or notes and clears the other one. Hertz or milliseconds switch m_bSynced
    // off again, so the last one set of the three decides.
    const auto period = [fValue](TPeriod& p, bool bBars) {
        p.m_bSynced = true;
        p.m_Sync.SetSyncPeriod(bBars ? fValue : 0.0f, bBars ? 0.0f : fValue);
    };
    switch (lParam) {
    case kFrequency: m_fFrequency = fValue; break;
    case kRange: m_fRange = fValue; break;
    case kScale: m_bExponential = long(fValue) == 1; break;
    case kEnvToFrequency: m_fEnvToFrequency = fValue; break;
    case kLfoToFrequency: m_fLfoToFrequency = fValue; break;
    case kMode: // it changes while the output is muted, but the delay would repeat a step in the sound
        // Only a real change starts the fade; setting the same mode again leaves the glide alone.
        // RunControls then takes it from 0 back to 1 within 10 ms.
        if (const long lMode = long(fValue); std::exchange(m_lMode, lMode) != lMode)
            m_ModeGlide.JumpTo(0.0f);
        break;
    case kFeedback: m_fFeedback = fValue; break;
    case kStereoWidth: m_fStereoWidth = fValue; break;
    case kMix: m_fMix = fValue; break;
    case kEnvToMix: m_fEnvToMix = fValue; break;
    case kLfoToMix: m_fLfoToMix = fValue; break;
    case kEnvOn: m_bEnvOn = fValue > 0.0f; break;
    case kEnvSensitivity: m_Follower.SetInputGain(GainFromDb(fValue)); break;
    case kEnvAttack: m_Follower.SetAttack(fValue); break;
    case kEnvRelease: m_Follower.SetRelease(fValue); break;
    case kLfoOn: m_bLfoOn = fValue > 0.0f; break;
    case kLfoHertz:
        m_LfoPeriod.m_bSynced = false;
        m_Lfo.SetRate(fValue);
        break;
    case kLfoBars: period(m_LfoPeriod, true); break;
    case kLfoNotes: period(m_LfoPeriod, false); break;
    case kLfoSymmetry: m_Lfo.SetAsymmetry(fValue); break;
    case kLfoSmoothing: m_Lfo.SetCurve(0.5f * fValue); break;
    case kDelayMix: m_fDelayMix = fValue; break;
    case kDelayMs:
        m_DelayPeriod.m_bSynced = false;
        m_fDelayMs = fValue;
        break;
    case kDelayBars: period(m_DelayPeriod, true); break;
    case kDelayNotes: period(m_DelayPeriod, false); break;
    case kLowCut: m_fLowCut = fValue; break;
    case kHighCut: m_fHighCut = fValue; break;
    default: break;
    }
    if (lParam == kLowCut || lParam == kHighCut)
        CalcBand();
}

void CFrequencyShifter::CalcBand()
{
    // The two cuts may come in either order, since only their distance and their geometric mean
    // count. The mean sets the angle of the poles and the distance their radius: 20 and 5000 Hz at
    // a high rate of 96 kHz give a centre of 316 Hz and r = 0.837. The least width of 10 Hz keeps
    // r below 1, and widths above m_fHighFs / pi, which would make it negative, end at 0.
    const float fHighest = 0.49f * m_fHighFs, fHighCut = std::min(m_fHighCut, fHighest),
                fLowCut = std::min(m_fLowCut, fHighest);
    const double dRadians = 2.0 * M_PI / double(m_fHighFs), dWidth = std::max(std::abs(fHighCut - fLowCut), 10.0f);
    const double r = std::max(1.0 - 0.5 * dRadians * dWidth, 0.0);
    for (TChannel& channel : m_aChannels)
        channel.m_Band.SetPoles(r, dRadians * std::sqrt(double(fHighCut) * double(fLowCut)));
}

// The last level would stand still once processing stops, so it counts for 0.3 seconds only.
float CFrequencyShifter::GetEnvActivity() const { return SecondsSinceProcess() < 0.3 ? m_fActivity.Get() : 0.0f; }

long CFrequencyShifter::RegionGate() const
{
    // m_fDelaySet counts samples at the high rate and is -1 until the first block has run, hence
    // the lower limit and the division. At 48 kHz, 500 ms are 48000 such samples or 24000 frames,
    // and with feedback one round takes 510 ms.
    const float fDelay = m_fDelayMix > 0.0f ? std::max(m_fDelaySet, 0.0f) / float(m_Oversampler.GetFactor()) : 0.0f;
    constexpr float kFiltersMs = 10.0f; // delay of low tones in the allpasses
    return m_fFeedback > 0.0f ? RingFrames(1000.0f * fDelay / m_fFs + kFiltersMs, m_fFeedback, m_fFs) : long(fDelay);
}

void CFrequencyShifter::Reset()
{
    m_Oversampler.Reset();
    m_Follower.Reset();
    m_Lfo.Reset();
    for (CFracDelay& delay : m_aDelay)
        delay.Forget();
    std::fill(std::begin(m_avAllpass), std::end(m_avAllpass), TFloat4{});
    for (TChannel& channel : m_aChannels) {
        channel.m_fWet = 0.0f;
        channel.m_Band.Reset();
    }
    m_dPhase = 0.0;
    // The next block jumps to the current settings. The mode's fade jumps to 1 as well, so it
    // doesn't start from the emptied delay.
    m_bStarts = true;
}

void CFrequencyShifter::SetDelays()
{
    const float fMs = m_DelayPeriod.m_bSynced ? 1000.0f / m_DelayPeriod.m_Sync.GetPeriodRate() : m_fDelayMs;
    const float fDelay = std::clamp(0.001f * fMs * m_fHighFs, 2.0f, m_aDelay[0].GetMaxDelay());
    // An unchanged time must not start a new glide in the delay lines.
    if (fDelay == m_fDelaySet)
        return;
    m_fDelaySet = fDelay;
    // A new time is reached within 20 ms, or at once in the first block.
    for (CFracDelay& delay : m_aDelay)
        delay.SetDelay(fDelay, m_bStarts ? 0 : long(0.02f * m_fHighFs));
}

// Carrier and mix for every frame
void CFrequencyShifter::RunControls(const TProcessInfo& info)
{
    const long lFrames = info.m_lFrames;
    // Comes first, because the LFO's rate and SetDelays below read the periods that this updates.
    for (TPeriod* p : { &m_LfoPeriod, &m_DelayPeriod })
        if (p->m_bSynced)
            p->m_Sync.Process(m_lPosition, lFrames);
    if (m_LfoPeriod.m_bSynced) {
        m_Lfo.SetRate(m_LfoPeriod.m_Sync.GetPeriodRate());
        m_Lfo.FollowPhase(m_LfoPeriod.m_Sync.GetBlockPhase());
    }
    SetDelays();
    for (CFracDelay& delay : m_aDelay)
        delay.BeginBlock(lFrames * m_Oversampler.GetFactor());
    m_ProcData.BeginBlock(lFrames, m_lPosition);
    m_Follower.Process();
    m_fActivity = m_Follower.GetBlockMaximum();
    m_Lfo.Process();

    const auto ramp = [=, this](CGlide& glide, float fTarget) {
        if (m_bStarts)
            glide.JumpTo(fTarget);
        return glide.To(fTarget, lFrames);
    };
    // Each amount is turned into Hertz before it glides, so the parts add up in Hertz on the
    // exponential scale too. Switching the envelope or the LFO off takes its depth to 0 in a glide
    // and not in a step.
    const TRamp hertz = ramp(m_FrequencyGlide, Hertz(m_fFrequency)),
                envToHertz = ramp(m_EnvToFrequencyGlide, m_bEnvOn ? Hertz(m_fEnvToFrequency) : 0.0f),
                lfoToHertz = ramp(m_LfoToFrequencyGlide, m_bLfoOn ? Hertz(m_fLfoToFrequency) : 0.0f),
                mix = ramp(m_MixGlide, m_fMix), envToMix = ramp(m_EnvToMixGlide, m_bEnvOn ? m_fEnvToMix : 0.0f),
                lfoToMix = ramp(m_LfoToMixGlide, m_bLfoOn ? m_fLfoToMix : 0.0f);
    m_Feedback = ramp(m_FeedbackGlide, m_fFeedback);
    m_DelayMix = ramp(m_DelayMixGlide, m_fDelayMix);
    m_Width = ramp(m_WidthGlide, m_fStereoWidth);
    m_NewMode = ramp(m_ModeGlide, 1.0f);
    // SetDelays and all the ramps above read the flag, so it may fall only here.
    m_bStarts = false;
    const float *const pEnv = m_vEnvelope.data(), *const pLfo = m_vLfo.data();
    const float fPerHertz = 1.0f / m_fHighFs;
    for (long i = 0; i < lFrames; ++i) {
        // Cycles for each sample at the high rate: 960 Hz at 96 kHz are 0.01. A negative shift
        // makes the carrier run backwards.
        m_vStep[i] = fPerHertz * (hertz.At(i) + envToHertz.At(i) * pEnv[i] + lfoToHertz.At(i) * pLfo[i]);
        m_vMix[i] = std::clamp(mix.At(i) + envToMix.At(i) * pEnv[i] + lfoToMix.At(i) * pLfo[i], -1.0f, 1.0f);
    }

    const SineLutTemplate<2048> sine;
    const long lFactor = m_Oversampler.GetFactor();
    double dPhase = m_dPhase;
    for (long i = 0; i < lFrames * lFactor; ++i) {
        // With a ring sine the second carrier belongs to the right channel, and the width is its
        // lead in cycles. In the shift modes it is the cosine of the first one, a quarter cycle
        // ahead, and Shift applies the width itself.
        const float fPhase = float(dPhase), fAhead = m_lMode == kRingSine ? m_Width.At(i / lFactor) : 0.25f;
        m_avCarrier[0][i] = sine.getValueWrap(2048.0f * fPhase);
        m_avCarrier[1][i] = sine.getValueWrap(2048.0f * (fPhase + fAhead));
        dPhase += double(m_vStep[i / lFactor]);
        // Keeps the phase from 0 to 1 for either direction, as -0.01 becomes 0.99. Without it the
        // conversion to float would lose precision in a long run.
        dPhase -= std::floor(dPhase);
    }
    m_dPhase = dPhase;
}

static float SoftLimit(float f) // close to the hyperbolic tangent
{
    // With t = 2|f|, e is the series of exp(t) - 1, and e / (e + 2) is then the hyperbolic tangent
    // of |f|. For f = 1 it gives 0.758 where the exact value is 0.762. The result stays below 1,
    // which bounds what the feedback adds.
    const float t = std::min(2.0f * std::abs(f), 20.0f);
    const float e = t * (1.0f + t * (0.5f + t * (0.1666667f + t * (0.04166667f + t * 0.0083f))));
    return std::copysign(e / (e + 2.0f), f);
}

// Delays the changed sample w, keeps it for the feedback, and writes the mix with the dry sample x to pHigh
void CFrequencyShifter::Feed(float* pHigh, long lChannel, long i, float x, float w)
{
    const long lFrame = i / m_Oversampler.GetFactor();
    const float fDelayMix = m_DelayMix.At(lFrame), fMix = m_vMix[lFrame];
    CFracDelay& delay = m_aDelay[lChannel];
    w = KeptSample(w);
    if (m_NewMode.Moves()) // a new mode goes on from the old one's last sample
        w = delay.Tap(1) + m_NewMode.At(lFrame) * (w - delay.Tap(1));
    // Even without any delay in the mix the line is written, so that it already holds the recent
    // sound when the delay is turned up.
    if (fDelayMix != 0.0f)
        w += fDelayMix * (delay.ProcessOneStep(w) - w);
    else
        delay.Write(w);
    // Taken behind the delay but ahead of the dry mix: the feedback repeats with the delay time,
    // and the mix doesn't change its strength.
    m_aChannels[lChannel].m_fWet = w;
    pHigh[i] = x + fMix * (w - x);
}

void CFrequencyShifter::RingModulate(float* const* ppMain, float* const* ppKeys, long lFrames)
{
    const long lFactor = m_Oversampler.GetFactor();
    for (long c = 0; c < m_lNumOutputs; ++c)
        for (long i = 0; i < lFrames * lFactor; ++i) {
            const float x = ppMain[c][i], fFeedback = m_Feedback.At(i / lFactor);
            // This is the sample that Feed stored one step earlier, so the loop always has at
            // least one sample of delay.
            const float v = fFeedback != 0.0f ? SoftLimit(fFeedback * m_aChannels[c].m_fWet) : 0.0f;
            Feed(ppMain[c], c, i, x, ppKeys[c][i] * (x + v));
        }
}

void CFrequencyShifter::Shift(float* const* ppMain, long lFrames)
{
    const long lFactor = m_Oversampler.GetFactor();
    // Adding or subtracting the cosine product keeps either the sum or the difference of the
    // frequencies. With a shift of 100 Hz, 440 Hz become 540 Hz on both sides in kShift, but 340
    // Hz on the right in kShiftApart.
    const float fSide = m_lMode == kShift ? -1.0f : 1.0f; // of the right channel
    TFloat4 avState[6];
    std::copy_n(m_avAllpass, 6, avState);
    float fTurnCos = 1.0f, fTurnSin = 0.0f;
    for (long i = 0; i < lFrames * lFactor; ++i) {
        float aIn[2], aSum[2];
        const float fFeedback = m_Feedback.At(i / lFactor);
        for (long c = 0; c < 2; ++c) {
            aIn[c] = aSum[c] = ppMain[c][i];
            if (fFeedback == 0.0f)
                continue;
            TChannel& channel = m_aChannels[c];
            aSum[c] += channel.m_Band.BandPass(SoftLimit(fFeedback * channel.m_fWet));
        }
        // One vector carries both channels through both networks: left ahead, left behind, right
        // ahead, right behind. With one output the right half just runs on silence.
        TFloat4 v = { aSum[0], aSum[0], aSum[1], aSum[1] };
        for (int k = 0; k < 6; ++k) {
            const TFloat4 c = { kAhead[k], kBehind[k], kAhead[k], kBehind[k] }, y = c * v - avState[k];
            // A first-order allpass with a single state. Its coefficients must stay between -1 and
            // 1, or it would grow without end.
            avState[k] = v - c * y;
            v = y;
        }
        const float fSin = m_avCarrier[0][i], fCos = m_avCarrier[1][i];
        Feed(ppMain[0], 0, i, aIn[0], v[1] * fSin - v[0] * fCos);
        if (m_lNumOutputs < 2)
            continue;
        if (m_Width.Moves() || i == 0) { // the width is a phase offset of the right carrier
            // A width of 1 turns the carrier by half a cycle, so 0.25 means 45 degrees here but 90
            // degrees for the ring sine. The first pass always computes it, as the starting values
            // stand for no turn.
            const float fTurn = 3.1415927f * m_Width.At(i / lFactor);
            fTurnCos = std::cos(fTurn);
            fTurnSin = std::sin(fTurn);
        }
        // The brackets are the sine and cosine of the turned carrier, built by the addition
        // theorems, which saves two more table reads.
        Feed(ppMain[1], 1, i, aIn[1],
             v[3] * (fTurnCos * fSin + fTurnSin * fCos) + fSide * v[2] * (fTurnCos * fCos - fTurnSin * fSin));
    }
    for (int k = 0; k < 6; ++k)
        m_avAllpass[k] = Kept(avState[k]);
}

long CFrequencyShifter::OnProcess(TProcessInfo* pInfo)
{
    const long lFrames = pInfo->m_lFrames;
    float** const ppIn = pInfo->m_ppInputs;
    const auto orSilence = [this](float* p) { return p ? p : m_vSilence.data(); };
    // A mono input feeds both outputs, since the last input is then also the first. With one
    // output the second channel is silence.
    float* const apMain[2] = { orSilence(ppIn[0]), orSilence(m_lNumOutputs > 1 ? ppIn[m_lNumInputs - 1] : nullptr) };
    // A missing side-chain channel is replaced by the other one; without any, the sound modulates itself
    float* const pKeyL = m_lNumKeys > 0 ? ppIn[m_lNumInputs] : nullptr;
    float* const pKeyR = m_lNumKeys > 1 ? ppIn[m_lNumInputs + 1] : nullptr;
    float* const apKeys[2] = { pKeyL ? pKeyL : pKeyR ? pKeyR : apMain[0], pKeyR ? pKeyR : pKeyL ? pKeyL : apMain[1] };
    // The envelope follower hears this sum, so without a side chain it follows the input itself.
    // It has to be filled before RunControls, which runs the follower.
    Vec::Add(apKeys[0], apKeys[1], m_vKeySum.data(), Vec::TLen(lFrames));
    RunControls(*pInfo);
    if (m_lMode < kRingSine || m_lMode > kShiftApart)
        return lFrames;

    float* apHigh[4];
    // Channels 2 and 3 are what the sound is multiplied with. Only a side chain needs
    // oversampling, as the carriers are already made at the high rate.
    for (long c = 0; c < 4; ++c)
        apHigh[c] = c < 2 || m_lMode == kRingSideChain ? m_Oversampler.Up(c, c < 2 ? apMain[c] : apKeys[c - 2], lFrames)
                                                       : m_avCarrier[c - 2].data();
    const bool bShifts = m_lMode > kRingSideChain;
    if (!bShifts) // the shift begins without old sound when it is used again
        std::fill(std::begin(m_avAllpass), std::end(m_avAllpass), TFloat4{});
    // Shift leaves the band filter out while there is no feedback, so it is emptied here and old
    // sound can't come back with the next feedback.
    if (!bShifts || m_Feedback.Is(0.0f))
        for (TChannel& channel : m_aChannels)
            channel.m_Band.Reset();
    bShifts ? Shift(apHigh, lFrames) : RingModulate(apHigh, apHigh + 2, lFrames);
    for (long c = 0; c < m_lNumOutputs; ++c)
        m_Oversampler.Down(c, pInfo->m_ppOutputs[c] ? pInfo->m_ppOutputs[c] : m_vLost.data(), lFrames);
    return lFrames;
}
}
