/*
 * Renders test signals that replace the input: periodic waves, noise, chirps, maximum length
 * sequences, sweeps and constant bit patterns. OnProcess cuts a block at the times of waiting
 * notes and hands the pieces to Render, which picks one source, applies the gliding level and
 * copies the first channel to the others unless the noise is decorrelated. Phase, step and sweep
 * position run on from piece to piece. Coefficients changes the settings between them, and the
 * shared values tell other threads of the sweep's frequency, its end and the last note.
 */
#include "instruments/testosc/TestOscillator.h"
#include "dsp/Units.h"
#include <algorithm>
#include <cmath>
#include <cstring>

inline namespace vxdsp {

static constexpr double kTwoPi = 6.283185307179586;

// The glide's weight is 1 - exp(-46 / fFs). After 50 ms the step has therefore made 1 - exp(-2.3),
// about 90 % of its way, at any sample rate.
CTestOscillator::CTestOscillator(float fFs, long lInputs, long lOutputs, int iMaxFrames, CBasicFXHost* pHost)
    : CBasicFX(fFs, lInputs, lOutputs, pHost, iMaxFrames), m_ProcData(iMaxFrames, fFs, 1l), m_Blit(m_ProcData),
      m_Chirp(m_ProcData), m_MLS(m_ProcData), m_vNoise(size_t(lOutputs)), m_Level(CGlide::Frames(20.0f, fFs)),
      m_dWeight(-std::expm1(-2300.0 / (50.0 * double(fFs))))
{
    m_Blit.AllowStepCalc(false);
    m_Blit.SetPW(0.5f);

    constexpr long kBins = 2048;
    std::vector<float> vPink(kBins); // -3 dB per octave, 0 dB at 1 kHz
    // Bin i lies at i * fFs / 4096 Hz: at 48 kHz bin 1 is 11.7 Hz and gets a gain of 9.2. Bin 0
    // would divide by zero and keeps the 0 of the vector.
    for (long i = 1; i < kBins; ++i)
        vPink[i] = 1.0f / std::sqrt(float(i) * fFs / (2.0f * float(kBins)) / 1000.0f);
    for (long c = 0; c < lOutputs; ++c) {
        auto& pFilter = m_vPink.emplace_back(std::make_unique<CFFTFilter>(m_ProcData, 1, 12, 12));
        pFilter->SetMagSpectrum(0, kBins, vPink.data(), false);
        pFilter->FeedConvolver(0);
    }
    SeedNoise();
}

void CTestOscillator::SeedNoise()
{
    static constexpr uint32_t kSeeds[] = {
        0xf047d32b, 0xd35ed36b, 0x394e13ab, 0xaa2e5ecb, 0xe0f3b9eb, 0x81e6250b, 0x354da02b, 0xa7722b4b,
        0x889bc66b, 0x8d12718b, 0x6d1e2cab, 0xe506f7cb, 0xb514d2eb, 0xa18fbe0b, 0x72bfb92b, 0xf4ecc44b,
        0xf85edf6b, 0x515e0a8b, 0xd83245ab, 0x692390cb, 0xe479ebeb, 0x2e7d570b, 0x2f75d22b, 0xd3ab5d4b,
        0x0b65f86b, 0xcaeda38b, 0x0a8a5eab, 0xc68429cb, 0xff2304eb,
    };
    // Without decorrelation the generators share the first seed, and RenderNoise runs just the
    // first of them. With it, channel c takes seed c, and from the 30th channel on the seeds
    // recur.
    for (size_t c = 0; c < m_vNoise.size(); ++c)
        m_vNoise[c] = { kSeeds[m_bDecorrelated ? c % std::size(kSeeds) : 0] };
}

void CTestOscillator::Reset()
{
    m_dPhase = 0.0;
    m_lSwept = 0;
    m_bEndsSoon = m_bAgain = false; // a sweep that still runs begins anew, once
    SeedNoise();
    m_Blit.Reset();
    m_Blit.OnSetPhase(0.0f);
    m_dStep = m_dStepTarget;
    m_Chirp.Reset();
    m_MLS.Reset();
    for (auto& pFilter : m_vPink)
        pFilter->Reset();
    m_Level.Jump();
}

void CTestOscillator::Coefficients(int iParam, float fValue)
{
    const bool bOn = fValue > 0.0f;
    switch (iParam) {
    case kWaveform:
        // The waveform's number also holds the length of a chirp or MLS. Waveform 20 is the third
        // MLS, as kFirstMLS is 18: its order is 11 + 20 - 18 = 13, which makes 8191 frames.
        m_iWaveform = int(fValue);
        if (m_iWaveform == kSquare || m_iWaveform == kImpulses || m_iWaveform == kSaw)
            m_Blit.SetWaveform(m_iWaveform == kSquare     ? CBlitOsc::kPulse
                               : m_iWaveform == kImpulses ? CBlitOsc::kImpulses
                                                          : CBlitOsc::kSaw);
        else if (m_iWaveform >= kFirstMLS && m_iWaveform < kSmallestSquare)
            m_MLS.SetOrder(kFirstOrder + m_iWaveform - kFirstMLS);
        else if (m_iWaveform >= kFirstChirp && m_iWaveform < kFirstMLS)
            m_Chirp.SetOrder(kFirstOrder + m_iWaveform - kFirstChirp);
        break;
    case kAntiAlias: m_bAntiAlias = bOn; break;
    case kFrequency:
        // In cycles per frame: 1 kHz at 48 kHz is 0.0208. Before the first block there is nothing
        // to glide from, so the step jumps.
        m_dStepTarget = double(fValue) / double(m_fFs);
        if (!m_bHeard)
            m_dStep = m_dStepTarget;
        break;
    case kSweep: m_bSweep = bOn; break;
    case kSweepTime:
        // At least one frame, because RenderSweep divides by this length. The fades take a tenth
        // of the time, but 0.1 s at most: at 48 kHz a sweep of 0.5 s fades over 2400 frames, one
        // of 10 s over 4800.
        m_lSweepFrames = std::max(long(m_fFs * fValue), 1L);
        m_lFadeFrames = long(std::min(0.1f * fValue, 0.1f) * m_fFs);
        break;
    case kSweepStart: m_dStart = double(fValue) / double(m_fFs); break;
    case kSweepEnd: m_dEnd = double(fValue) / double(m_fFs); break;
    case kSweepTrigger:
        // Must be worked out before m_bRunning changes, since it asks whether a sweep was running
        // already. A trigger in the middle of a sweep doesn't move its position, and one during
        // its last block queues another.
        m_bAgain = bOn && m_bRunning && m_bEndsSoon;
        m_bRunning = bOn;
        m_bSweepEnded.Take(); // forgets an end that nobody has taken yet: the new sweep isn't over
        break;
    case kSweepRepeat: m_bRepeat = bOn; break;
    case kLevel: m_fLevel = fValue; break;
    case kLogarithmic: m_bLogarithmic = bOn; break;
    case kDim: m_bDim = bOn; break;
    case kDecorrelated:
        m_bDecorrelated = bOn;
        SeedNoise();
        break;
    default: return;
    }
    // Level and dim share one gain, so it is set anew after any known parameter. At -12 dB with
    // dim on it becomes -30 dB, a factor of 0.032.
    m_Level.Set(GainFromDb(m_fLevel - (m_bDim ? 18.0f : 0.0f)));
}

// Calls value with the phase and the step of every frame
template <class F> void CTestOscillator::Walk(float* pOut, long lFrames, F&& value)
{
    double dPhase = m_dPhase, dStep = m_dStep;
    for (long i = 0; i < lFrames; ++i) {
        dStep += m_dWeight * (m_dStepTarget - dStep);
        pOut[i] = value(dPhase, dStep);
        dPhase += dStep;
        // One subtraction is enough as long as a step is below 1, that is, the frequency is below
        // the sample rate. 0.98 + 0.03 wraps to 0.01.
        dPhase -= double(dPhase >= 1.0);
    }
    m_dPhase = dPhase;
    m_dStep = dStep;
}

void CTestOscillator::RenderWave(float* pOut, long lFrames)
{
    // For generators that keep their own phase. The glide of m_dStep is the same as in Walk, so
    // that a change between the two ways of rendering doesn't make the frequency jump; m_dPhase
    // stands still meanwhile.
    const auto Node = [&](CGen& node, float fScale) {
        float* const pSteps = m_Blit.GetStepBuffer();
        for (long i = 0; i < lFrames; ++i)
            pSteps[i] = float(m_dStep += m_dWeight * (m_dStepTarget - m_dStep));
        node.SetOutput(0, pOut);
        node.Process();
        if (fScale != 1.0f)
            Vec::Scale(pOut, fScale, pOut, Vec::TLen(lFrames));
    };
    switch (m_iWaveform) {
    case kSquare:
        if (m_bAntiAlias)
            return Node(m_Blit, 2.0f);
        return Walk(pOut, lFrames, [](double p, double) { return p < 0.5 ? 1.0f : -1.0f; });
    case kImpulses:
        if (m_bAntiAlias)
            return Node(m_Blit, 1.0f);
        return Walk(pOut, lFrames, [](double p, double dStep) { return p <= dStep ? 1.0f : 0.0f; });
    case kSaw:
        if (m_bAntiAlias)
            return Node(m_Blit, 2.0f);
        return Walk(pOut, lFrames, [](double p, double) { return float(2.0 * p - 1.0); });
    case kSmallestSquare: return Walk(pOut, lFrames, [](double p, double) { return p < 0.5 ? 0x1p-126f : -0x1p-126f; });
    case kZero: std::fill_n(pOut, lFrames, 0.0f); return;
    default: break;
    }
    // The MLS must be asked for before the chirps, whose condition its numbers fulfil too.
    // kSmallestSquare is higher still and has already returned above.
    if (m_iWaveform >= kFirstMLS)
        return Node(m_MLS, 1.0f);
    if (m_iWaveform >= kFirstChirp)
        return Node(m_Chirp, 1.0f);
    Walk(pOut, lFrames, [](double p, double) { return float(std::sin(kTwoPi * p)); });
}

void CTestOscillator::RenderNoise(float** ppOut, long lFrames)
{
    // When the channels are alike, one is rendered and Render copies it. The pink filter works in
    // place, with the same buffer as input and output.
    for (size_t c = 0; c < (m_bDecorrelated ? m_vNoise.size() : 1); ++c) {
        for (long i = 0; i < lFrames; ++i)
            ppOut[c][i] = m_vNoise[c]();
        if (m_iWaveform == kPinkNoise) {
            m_vPink[c]->SetInput(0, ppOut[c]);
            m_vPink[c]->SetOutput(0, ppOut[c]);
            m_vPink[c]->Process();
        }
    }
}

void CTestOscillator::RenderSweep(float* pOut, long lFrames)
{
    long i = 0;
    const double dLength = double(m_lSweepFrames);
    // From 20 Hz to 20 kHz, half of the time leads to 632 Hz on the logarithmic way and to 10010
    // Hz on the linear one. The logarithmic way needs a start and an end above 0.
    const auto StepAt = [&](long lFrame) {
        const double t = double(lFrame) / dLength;
        return m_bLogarithmic ? m_dStart * std::pow(m_dEnd / m_dStart, t) : m_dStart + (m_dEnd - m_dStart) * t;
    };
    const auto TurnBack = [&] { // at the sweep's end, or past it if its time was shortened
        if (m_lSwept < m_lSweepFrames)
            return;
        m_lSwept = 0;
        // While the sweep repeats, m_bAgain isn't looked at and so isn't used up. Otherwise it
        // grants one more run, and the end is reported after that one.
        if (!m_bRepeat && !std::exchange(m_bAgain, false)) {
            m_bRunning = false;
            m_bSweepEnded = true;
        }
    };
    if (m_bRunning)
        TurnBack();
    // A pass runs to the end of the block or of the sweep. With 1000 frames of sweep and blocks of
    // 512, the second block renders 488 frames; then 24 frames of the next sweep follow, or
    // silence.
    while (i < lFrames && m_bRunning) {
        const long n = std::min(lFrames - i, m_lSweepFrames - m_lSwept);
        // Calculated afresh in each pass, so that the rounding errors of the running product or
        // sum can't pile up over a long sweep.
        double dStep = StepAt(m_lSwept);
        const double dFactor = m_bLogarithmic ? std::pow(m_dEnd / m_dStart, 1.0 / dLength) : 1.0,
                     dMore = m_bLogarithmic ? 0.0 : (m_dEnd - m_dStart) / dLength;
        for (const long lEnd = i + n; i < lEnd; ++i, ++m_lSwept) {
            // Frames to the nearer end. With a fade of 2400 frames the window is 0 at the edge,
            // 0.5 after 1200 frames and 1 from 2400 on. Without a fade the division isn't reached.
            const long lEdge = std::min(m_lSwept, m_lSweepFrames - m_lSwept);
            const double dWindow = lEdge < m_lFadeFrames
                                       ? 0.5 - 0.5 * std::cos(0.5 * kTwoPi * double(lEdge) / double(m_lFadeFrames))
                                       : 1.0;
            pOut[i] = float(std::sin(kTwoPi * m_dPhase) * dWindow);
            m_dPhase += dStep;
            m_dPhase -= double(m_dPhase >= 1.0);
            dStep = dStep * dFactor + dMore;
        }
        TurnBack();
    }
    std::fill(pOut + i, pOut + lFrames, 0.0f);
    m_fSweepFrequency = m_bRunning ? float(StepAt(m_lSwept)) * m_fFs : 0.0f;
    if (!m_bRunning) {
        m_dPhase = 0.0;
        m_lSwept = 0;
    }
}

// The bits of constant waveforms, which the level must not change. Null: a sweep, or another waveform.
float const* CTestOscillator::ConstantBits() const
{
    // In the order of EWaveform from kPlusInfinity to kOne: kOne is entry 11 - 6 = 5. kZero has an
    // entry to keep the order, but RenderWave makes it.
    static constexpr uint32_t kBits[] = { 0x7F800000, 0xFF800000, 0xFF801010, 0, 1, 0x3F800000 };
    return !m_bSweep && m_iWaveform >= kPlusInfinity && m_iWaveform <= kOne && m_iWaveform != kZero
               ? reinterpret_cast<float const*>(kBits + (m_iWaveform - kPlusInfinity))
               : nullptr;
}

void CTestOscillator::PlayAt(long lTime, float fHertz)
{
    // When the list is full, the oldest note gives way. OnProcess stops at the first note that
    // must wait, so notes have to come in the order of their times.
    if (m_lNotes == kMaxNotes)
        std::copy(m_aNotes + 1, m_aNotes + m_lNotes--, m_aNotes);
    m_aNotes[m_lNotes++] = { lTime, fHertz };
}

long CTestOscillator::OnProcess(TProcessInfo* pInfo)
{
    float* apOut[8];
    long lDone = 0, lTaken = 0;
    // The host has jumped: notes that are left over from the last block are due now
    if (pInfo->m_lPosition != m_lExpectedPosition)
        for (long i = 0; i < m_lLeftOver; ++i)
            m_aNotes[i].m_lTime = pInfo->m_lPosition;
    while (lDone < pInfo->m_lFrames) {
        long n = pInfo->m_lFrames - lDone;
        for (const long lNow = pInfo->m_lPosition + lDone; lTaken < m_lNotes; ++lTaken) {
            // The piece ends where the next note is due. In a block from 1000 to 1256 with a note
            // at 1100, 100 frames keep the old frequency and 156 get the new one. Notes that are
            // late or due now take effect at once, and the last of them wins.
            if (const long lWait = m_aNotes[lTaken].m_lTime - lNow; lWait > 0) {
                n = std::min(n, lWait);
                break;
            }
            Coefficients(kFrequency, m_aNotes[lTaken].m_fHertz);
            m_fPlayed = m_aNotes[lTaken].m_fHertz;
        }
        for (long c = 0; c < m_lNumOutputs; ++c)
            apOut[c] = pInfo->m_ppOutputs[c] + lDone;
        Render(apOut, n);
        lDone += n;
    }
    // Notes beyond this block move to the front and keep their order.
    std::copy(m_aNotes + lTaken, m_aNotes + m_lNotes, m_aNotes);
    m_lNotes -= lTaken;
    m_lLeftOver = m_lNotes;
    m_lExpectedPosition = pInfo->m_lPosition + pInfo->m_lFrames;
    // Guesses that the next block is as long as this one. A trigger that comes while this is true
    // sets m_bAgain.
    m_bEndsSoon = m_bSweep && m_bRunning && !m_bRepeat && m_lSweepFrames - m_lSwept <= pInfo->m_lFrames;
    return pInfo->m_lFrames;
}

void CTestOscillator::Render(float** ppOut, long lFrames)
{
    m_ProcData.BeginBlock(lFrames);
    m_bHeard = true;
    const bool bEachItsOwn = m_bDecorrelated && !m_bSweep && IsNoise();
    if (!m_bSweep)
        m_fSweepFrequency = 0.0f;
    if (m_bSweep || IsNoise() || (m_iWaveform >= kPlusInfinity && m_iWaveform <= kOne))
        m_dStep = m_dStepTarget; // no glide, since the frequency isn't heard
    if (m_bSweep)
        RenderSweep(ppOut[0], lFrames);
    else if (IsNoise())
        RenderNoise(ppOut, lFrames);
    else if (float const* pConstant = ConstantBits())
        for (long i = 0; i < lFrames; ++i)
            std::memcpy(ppOut[0] + i, pConstant, sizeof(float));
    else
        RenderWave(ppOut[0], lFrames);

    // The ramp advances even if this waveform doesn't use it, so that the level is up to date when
    // another one follows. A gain below 1 would turn the smallest normal numbers into denormal
    // ones, hence the exception.
    const TRamp level = m_Level.Next(lFrames);
    if (!ConstantBits() && (m_bSweep || m_iWaveform != kSmallestSquare))
        for (long c = 0; c < (bEachItsOwn ? m_lNumOutputs : 1); ++c)
            level.Scale(ppOut[c], ppOut[c], lFrames);
    if (!bEachItsOwn)
        for (long c = 1; c < m_lNumOutputs; ++c)
            std::memcpy(ppOut[c], ppOut[0], size_t(lFrames) * sizeof(float));
}
}
