/*
 * Makes a reverb tail of a chosen shape by feeding the input several times, with computed gains,
 * into pairs of feedback loops. Coefficients only plans: gains and filters glide to their targets,
 * while envelope and delays wait in m_NextEnvelope and m_NextDelays until OnProcess picks them up.
 * RunPiece then sends the sound through the echoes, the high cut, the crossover and the allpasses,
 * and adds the delayed dry sound. Two sets of echoes share the work: one plays while the other
 * catches up with a new envelope, and then they crossfade.
 */
#include "effects/reverb/classic/Grotto.h"
#include "dsp/FiniteSound.h"
#include "dsp/RangeCheck.h"
#include "dsp/Units.h"
#include <cmath>
#include <stdexcept>

inline namespace vxdsp {

// Frames from echo to echo, at 44.1 and 48 kHz
static constexpr long kDistances[] = { 882, 1279, 1075, 1509, 1634, 1193, 978 };
// Left and right differ a little, which widens the sound
static constexpr float kAllpassSeconds[2][4] = { { 0.001f, 0.00585f, 0.0197f, 0.0093f },
                                                 { 0.00101f, 0.00595f, 0.01901f, 0.00925f } };
static constexpr double kLoop = 0.984375; // a little below 1: rounding errors die out
static constexpr long kHaste = 16; // how many times faster than they sound new echoes hear what was played before

// Runs while the base class is being initialized, so a bad configuration throws before anything is
// allocated. The limit of two matches the channel arrays.
static long CheckedOutputs(long lInputs, long lOutputs)
{
    if (lInputs > lOutputs || lOutputs > 2)
        throw std::invalid_argument("configuration issue");
    return lOutputs;
}

CGrotto::CGrotto(float fFs, long lInputs, long lOutputs)
    : CBasicFX(fFs, lInputs, CheckedOutputs(lInputs, lOutputs), nullptr, kMaxBlock), m_ProcData(kMaxBlock, fFs, 1L),
      m_HighCut(int(lInputs), 1, m_ProcData, true, false), m_Lows(int(lInputs), 1, m_ProcData, true, false),
      m_Highs(int(lInputs), 1, m_ProcData, true, false)
{
    const long lScale = std::max(std::lround(fFs / 48000.0f), 1L); // else higher rates have more echoes, and are louder
    for (long k = 0; k < kMaxTrains; ++k)
        m_aDistances[k] = lScale * kDistances[k];
    m_DelayFade.SetLength(CGlide::Frames(30.0f, fFs));
    for (CGlide* p : { &m_DryGain, &m_WetGain, &m_LowGain, &m_NextInput })
        p->SetLength(CGlide::Frames(20.0f, fFs));
    m_PresentShare.SetLength(CGlide::Frames(50.0f, fFs));
    m_Highs.SetType(-1, 0, eBQHighPass, true);
    for (CBiquadChain* p : { &m_HighCut, &m_Lows, &m_Highs })
        p->SetGlideTime(-1, 0, 20.0f);
    for (long c = 0; c < lInputs; ++c) {
        m_aDry[c].Allocate(long(5.0f * fFs) + kMaxBlock, size_t(c));
        for (TEchoes& echoes : m_aEchoes) {
            // Pre-delay and the four phases last up to 1000 ms each, which makes 5 s. The rest is
            // room for rounding to whole echoes; index 4 has the longest distance, 1634.
            echoes.m_aInputs[c].Allocate(long(5.0f * fFs) + 6 * m_aDistances[4] + kMaxBlock, size_t(c));
            for (size_t k = 0; k < kMaxTrains; ++k) {
                echoes.m_aaFirst[c][k].Allocate(m_aDistances[k], 2 * k);
                echoes.m_aaSecond[c][k].Allocate(m_aDistances[k], 2 * k + 1);
            }
        }
        // The high cut works in place, and both crossover filters read its result. So it has to be
        // processed before them.
        m_HighCut.SetInput(c, m_aaWet[c]);
        m_HighCut.SetOutput(c, m_aaWet[c]);
        m_Lows.SetInput(c, m_aaWet[c]);
        m_Lows.SetOutput(c, m_aaLow[c]);
        m_Highs.SetInput(c, m_aaWet[c]);
        m_Highs.SetOutput(c, m_aaHigh[c]);
    }
    // The longest allpass takes 0.0197 s, and a spread of 200 % stretches it by 1.5 to 0.02955 s.
    for (long c = 0; c < lOutputs; ++c)
        for (CReverbLine<float>& line : m_aaAllpasses[c])
            line.Allocate(long(0.03f * fFs));
}

// The settings come by value, so clamping leaves the caller's copy alone. Nothing here touches the
// echoes that sound, so a call between two blocks can't tear them.
long CGrotto::Coefficients(TSettings s)
{
    CRangeCheck clamp;
    const auto hold = [&](float& f, float fMin, float fMax) { f = clamp(f, fMin, fMax); };
    hold(s.m_fDry, 0.0f, 100.0f);
    hold(s.m_fDryDelay, 0.0f, 5000.0f);
    hold(s.m_fWet, 0.0f, 400.0f);
    for (float* p : { &s.m_fPreDelay, &s.m_fAttack, &s.m_fDecay, &s.m_fHold, &s.m_fRelease })
        hold(*p, 0.0f, 1000.0f);
    hold(s.m_fSustain, 0.0f, 100.0f);
    hold(s.m_fDensity, 0.0f, 100.0f);
    hold(s.m_fCrossover, 20.0f, 10000.0f);
    hold(s.m_fLowLevel, -100.0f, 12.0f);
    hold(s.m_fHighCut, 1000.0f, 6000.0f);
    hold(s.m_fSpread, 0.0f, 200.0f);

    // Density 0 gives 1 train, 50 gives 4 and 100 gives 7. PlanTrain needs the number for its
    // gains, so it is set before the loop below.
    m_NextEnvelope.m_lTrains = long(1.0f + 6.0f * s.m_fDensity * 0.01f);
    m_DryGain.Set(0.01f * s.m_fDry);
    m_WetGain.Set(0.01f * s.m_fWet);
    m_LowGain.Set(GainFromDb(s.m_fLowLevel));
    m_NextDelays.m_lDry = long(s.m_fDryDelay * 0.001f * m_fFs);
    m_HighCut.SetFrequency(-1, 0, s.m_fHighCut, true);
    m_Lows.SetFrequency(-1, 0, s.m_fCrossover, true);
    m_Highs.SetFrequency(-1, 0, s.m_fCrossover, true);
    // PlanTrain raises this to the longest train, so it must start from 0.
    m_NextEnvelope.m_lLength = 0;
    for (long k = 0; k < kMaxTrains; ++k)
        PlanTrain(s, k);
    for (long c = 0; c < 2; ++c)
        for (long k = 0; k < kAllpasses; ++k)
            m_NextDelays.m_aaAllpasses[c][k] =
                std::max(long(m_fFs * (s.m_fSpread / 200.0f + 0.5f) * kAllpassSeconds[c][k]), 1L);
    return clamp.Status();
}

// Two loops in series turn each tap into a ramp. So the sound enters them once for each corner of the envelope, with
// the change of slope there as its gain, and a last time to end the envelope.
void CGrotto::PlanTrain(const TSettings& s, long k)
{
    const long lDistance = m_aDistances[k];
    // Whole echoes, at least one: at 48 kHz, 100 ms are 4800 frames, or 5 echoes at a distance of
    // 882, and 10 ms still count as 1. Without the minimum a phase could have no echo, and the
    // gain below would be divided by 0.
    const auto count = [&](float fMs) {
        return std::max(double(long(double(fMs) * 0.001 * double(m_fFs) / double(lDistance))), 1.0);
    };
    const double dAttack = count(s.m_fAttack), dDecay = count(s.m_fDecay), dHold = count(s.m_fHold),
                 dRelease = count(s.m_fRelease), dLevel = 0.01 * double(s.m_fSustain);
    const double aEnd[4] = { dAttack, dAttack + dDecay, dAttack + dDecay + dHold, dAttack + dDecay + dHold + dRelease };
    const double aLevel[4] = { 1.0, dLevel, dLevel, 0.0 };

    double aGain[kCorners];
    // The sum of the first n taps, dEchoes echoes after the first one
    const auto level = [&](long n, double dEchoes) {
        double dSum = 0.0;
        for (long i = 0; i < n; ++i) {
            // Each tap after the first enters one echo after the end of the phase before it.
            const double dSince = dEchoes - (i == 0 ? 0.0 : aEnd[i - 1] + 1.0);
            dSum += aGain[i] * (dSince + 1.0) * std::pow(kLoop, dSince);
        }
        return dSum;
    };
    for (long i = 0; i < 4; ++i) {
        const double dSince = i == 0 ? dAttack : aEnd[i] - aEnd[i - 1] - 1.0;
        // What the earlier taps leave missing at the end of this phase, divided by what a tap of
        // gain 1 has grown to by then. For an attack of 5 echoes the first gain is 1 / (6 *
        // kLoop^5), about 0.18.
        aGain[i] = (aLevel[i] - level(i, aEnd[i])) / ((dSince + 1.0) * std::pow(kLoop, dSince));
    }
    // The sum is already 0 at the end of the release, and this makes it 0 one echo later too. A
    // sum of such ramps that is 0 at two neighbouring echoes stays 0, so the tail ends there
    // except for rounding.
    aGain[4] = -level(4, aEnd[3] + 1.0);

    TTrain& train = m_NextEnvelope.m_aTrains[k];
    const long lPreDelay = long(s.m_fPreDelay * 0.001f * m_fFs) + 1;
    for (long i = 0; i < kCorners; ++i) {
        train.m_aAt[i] = lPreDelay + (i == 0 ? 0 : (long(aEnd[i - 1]) + 1) * lDistance);
        // The trains' echoes mostly fall on different frames, so their powers add up. With 4
        // trains each gain is halved, which keeps the loudness about the same at any density.
        train.m_aGain[i] = float(aGain[i] / std::sqrt(double(m_NextEnvelope.m_lTrains)));
    }
    // The second loop is heard one distance after its input, hence the addition.
    m_NextEnvelope.m_lLength = std::max(m_NextEnvelope.m_lLength, train.m_aAt[kCorners - 1] + lDistance);
}

void CGrotto::Forget(TEchoes& echoes, size_t uNow)
{
    for (long c = 0; c < m_lNumInputs; ++c) {
        echoes.m_aInputs[c].Begin(uNow);
        for (long k = 0; k < kMaxTrains; ++k) {
            echoes.m_aaFirst[c][k].Begin(uNow);
            echoes.m_aaSecond[c][k].Begin(uNow);
        }
    }
}

void CGrotto::Reset()
{
    for (long c = 0; c < m_lNumInputs; ++c)
        m_aDry[c].Begin(m_uNow);
    // The other set needs nothing here: with a share of 1 it isn't played, and OnProcess clears it
    // before its next use.
    Forget(m_aEchoes[m_lPresent], m_uNow);
    for (long c = 0; c < m_lNumOutputs; ++c)
        for (CReverbLine<float>& line : m_aaAllpasses[c])
            line.Begin(m_uNow);
    for (CBiquadChain* p : { &m_HighCut, &m_Lows, &m_Highs })
        p->Reset();
    for (CGlide* p : { &m_DryGain, &m_WetGain, &m_LowGain })
        p->Jump();
    m_PresentShare.JumpTo(1.0f);
    m_lBehind = 0;
    m_DelayFade.Stop();
    m_bFresh = true;
}

long CGrotto::OnProcess(TProcessInfo* pInfo)
{
    if (m_bFresh) {
        Reset(); // settings made since the last reset apply from the first frame on
        m_aEchoes[m_lPresent].m_Envelope = m_NextEnvelope;
        m_Delays = m_OldDelays = m_NextDelays;
        // Has to follow Reset, which sets the flag again.
        m_bFresh = false;
    }
    // Another envelope would tear the echoes that are on their way. So new ones first hear the sound that still rings,
    // and then take over.
    if (const TEnvelope& envelope = m_aEchoes[m_lPresent].m_Envelope;
        envelope != m_NextEnvelope && m_lBehind == 0 && m_PresentShare.Value() == 1.0f) {
        // Starts only when the last change has caught up and faded completely, because there are
        // just two sets. Envelopes planned in the meantime replace each other, and the newest one
        // is taken then.
        TEchoes& next = m_aEchoes[m_lPresent ^ 1];
        next.m_Envelope = m_NextEnvelope;
        // Older sound has either rung out in the present envelope or would have done so in the new
        // one. With lengths of 20000 and 50000 frames, 20000 are enough.
        m_lBehind = std::min(envelope.m_lLength, m_NextEnvelope.m_lLength);
        Forget(next, m_uNow - size_t(m_lBehind));
        // What is replayed may begin in the middle of a sound, so it fades in instead of clicking.
        m_NextInput.JumpTo(0.0f);
    }
    for (long lDone = 0, n; lDone < pInfo->m_lFrames; lDone += n) {
        // A fade that has begun is finished first, since it knows only one old and one new set of
        // delays. Later changes wait in m_NextDelays.
        if (!m_DelayFade.Moves() && m_Delays != m_NextDelays) {
            m_Delays = m_NextDelays;
            m_DelayFade.Start();
        }
        n = m_DelayFade.Next(pInfo->m_lFrames - lDone);
        RunPiece(pInfo, lDone, n);
        m_uNow += size_t(n);
        if (m_DelayFade.Advance(n))
            m_OldDelays = m_Delays;
    }
    return pInfo->m_lFrames;
}

// Replays the input kept by the present echoes to the next ones, whose clock runs m_lBehind frames
// behind m_uNow. What they sound like meanwhile is dropped. With 30000 frames to go and a piece of
// 256, 4096 are heard and 25904 remain; the piece itself then adds 256, as it isn't in the input
// line yet.
void CGrotto::CatchUp(long lFrames)
{
    const TEchoes& present = m_aEchoes[m_lPresent];
    for (long lLeft = std::min(kHaste * lFrames, m_lBehind), n; lLeft > 0; lLeft -= n, m_lBehind -= n) {
        n = std::min(lLeft, CReverbLine<float>::kMaxFrames);
        const TRamp input = m_NextInput.To(1.0f, n);
        for (long c = 0; c < m_lNumInputs; ++c) {
            input.Scale(present.m_aInputs[c].Read(m_uNow, m_lBehind), m_aInput, n);
            RunTrains(m_aEchoes[m_lPresent ^ 1], m_uNow - size_t(m_lBehind), c, m_aInput, m_aOut, n);
        }
    }
    // At 0 the next echoes have heard everything up to m_uNow. They become the present ones with a
    // share of 0, and RunPiece fades them in during the same piece.
    if (m_lBehind > 0) {
        m_lBehind += lFrames;
    } else {
        m_lPresent ^= 1;
        m_PresentShare.JumpTo(0.0f);
    }
}

void CGrotto::RunPiece(TProcessInfo* pInfo, long lFrom, long lFrames)
{
    // Must come first: it uses m_aInput and m_aOut as scratch space, and it may change which
    // echoes are present and their share.
    if (m_lBehind > 0)
        CatchUp(lFrames);
    const TRamp dry = m_DryGain.Next(lFrames), wet = m_WetGain.Next(lFrames), low = m_LowGain.Next(lFrames),
                present = m_PresentShare.To(1.0f, lFrames);
    const auto share = m_DelayFade.Share<float>();
    for (long c = 0; c < m_lNumInputs; ++c) {
        CopyFinite(pInfo->m_ppInputs[c] + lFrom, m_aInput, lFrames);
        for (long lDone = 0, n; lDone < lFrames; lDone += n) {
            n = std::min(lFrames - lDone, CReverbLine<float>::kMaxFrames);
            const size_t uNow = m_uNow + size_t(lDone);
            m_aDry[c].Write(uNow, m_aInput + lDone, n);
            float aRead[CReverbLine<float>::kMaxFrames];
            const float* const p =
                m_aDry[c].Read(uNow, m_OldDelays.m_lDry, m_Delays.m_lDry, share.From(lDone), aRead, n);
            std::copy_n(p, n, m_aaDelayed[c] + lDone);
        }
        RunTrains(m_aEchoes[m_lPresent], m_uNow, c, m_aInput, m_aaWet[c], lFrames);
        // During the fade both sets hear the same input, so the old tail goes on naturally while
        // it gets quieter.
        if (!present.Is(1.0f)) {
            RunTrains(m_aEchoes[m_lPresent ^ 1], m_uNow, c, m_aInput, m_aOut, lFrames);
            present.Mix(m_aOut, m_aaWet[c], m_aaWet[c], lFrames);
        }
    }
    m_ProcData.BeginBlock(lFrames);
    m_HighCut.Process();
    m_Lows.Process();
    m_Highs.Process();
    for (long c = 0; c < m_lNumInputs; ++c) {
        low.Scale(m_aaLow[c], m_aaWet[c], lFrames);
        for (long i = 0; i < lFrames; ++i)
            m_aaWet[c][i] -= m_aaHigh[c][i]; // inverted: songs rely on it
    }

    for (long c = 0; c < m_lNumOutputs; ++c) {
        // A single input feeds both outputs; their different allpass lengths then make it stereo.
        const long lInput = std::min(c, m_lNumInputs - 1);
        const float* pIn = m_aaWet[lInput];
        // The first allpass to run reads the wet sound, the others work in place on m_aOut.
        for (long k = kAllpasses; k-- > 0;) {
            for (long lDone = 0, n; lDone < lFrames; lDone += n) {
                n = std::min(lFrames - lDone, CReverbLine<float>::kMaxFrames);
                RunAllpass(m_aaAllpasses[c][k], m_uNow + size_t(lDone), m_OldDelays.m_aaAllpasses[c][k],
                           m_Delays.m_aaAllpasses[c][k], 0.7f, share.From(lDone), pIn + lDone, m_aOut + lDone, n);
            }
            pIn = m_aOut;
        }
        float* const pOut = pInfo->m_ppOutputs[c] + lFrom;
        // Overwrites the output, and the wet sound is added to it. The inputs of this piece were
        // all copied above, so an output may share its buffer with an input.
        dry.Scale(m_aaDelayed[lInput], pOut, lFrames);
        wet.Add(m_aOut, pOut, lFrames);
    }
}

// Runs one channel through one set of echoes, overwriting pOut. uFrom is the set's own time, which
// CatchUp puts in the past. Calls for a set must follow each other without gaps, because the loops
// read what earlier calls wrote.
void CGrotto::RunTrains(TEchoes& echoes, size_t uFrom, long lInput, const float* pIn, float* pOut, long lFrames)
{
    constexpr float g = float(kLoop);
    for (long lDone = 0, n; lDone < lFrames; lDone += n) {
        n = std::min(lFrames - lDone, CReverbLine<float>::kMaxFrames);
        const size_t uNow = uFrom + size_t(lDone);
        // Written before the corners are read: without a pre-delay the first corner lies only 1
        // frame back, within this very stretch.
        echoes.m_aInputs[lInput].Write(uNow, pIn + lDone, n);
        std::fill_n(pOut + lDone, n, 0.0f);
        for (long k = 0; k < echoes.m_Envelope.m_lTrains; ++k) {
            const TTrain& train = echoes.m_Envelope.m_aTrains[k];
            const float* apCorners[kCorners]; // first, because g++ would look for them again in each frame
            for (long j = 0; j < kCorners; ++j)
                apCorners[j] = echoes.m_aInputs[lInput].Read(uNow, train.m_aAt[j]);
            float aSum[CReverbLine<float>::kMaxFrames] = {};
            for (long i = 0; i < n; ++i)
                for (long j = 0; j < kCorners; ++j)
                    aSum[i] += train.m_aGain[j] * apCorners[j][i];
            CReverbLine<float>&first = echoes.m_aaFirst[lInput][k], &second = echoes.m_aaSecond[lInput][k];
            const float* const pFirst = first.Read(uNow, m_aDistances[k]);
            for (long i = 0; i < n; ++i)
                aSum[i] += g * pFirst[i];
            first.Write(uNow, aSum, n);
            const float* const pSecond = second.Read(uNow, m_aDistances[k]);
            for (long i = 0; i < n; ++i) {
                // The output is the second loop's delayed sound, while aSum, which already holds
                // the first loop's result, goes on into the second one.
                pOut[lDone + i] += pSecond[i];
                aSum[i] += g * pSecond[i];
            }
            second.Write(uNow, aSum, n);
        }
    }
}
}
