/*
 * Computes test signals one frame at a time and adds a prepared loop of partials to them.
 * SetSettings turns a frequency into a phase step and a rotation, and AddWave uses these to build
 * the wave, the pure sine and the impulses under gliding levels. SetPartials builds its loop by an
 * inverse FFT in buffers of its own and publishes it through m_Loop, where AddPartials picks it up
 * once the old loop has faded out. AddWave must run first, because it overwrites the output and
 * AddPartials adds to it.
 */
#include "effects/utility/FunctionGenerator.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static constexpr uint32_t kSeed = 0xF047D32B;

// A linear congruential generator that relies on unsigned overflow. The 32 bits are then read as
// signed and divided by 2^31. The caller owns the state, so steps, impulses and their distances
// have independent positions in the sequence.
static float NextRandom(uint32_t& u) // from -1 to 1
{
    u = u * 1664525u + 1013904223u;
    return float(int32_t(u)) * 0x1p-31f;
}

// Factors for the samples after and before an edge, which round it. t: time from the edge to the sample after it, 0 to
// 1 frame.
static float AfterEdge(float t) { return t * (1.5f - 0.5f * t * t); }
// At t = 0.25 the sample after the edge gets 0.367 and the one before it 0.914: the nearer a
// sample lies to the edge, the more it is pulled to 0.
static float BeforeEdge(float t) { return AfterEdge(1.0f - t); }

CFunctionGenerator::CFunctionGenerator(float fFs, long lChannels)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, kMaxFrames)
{
    for (CGlide& glide : m_aLevels)
        glide.SetLength(CGlide::Frames(20.0f, fFs));
    m_LoopFade = CGlide(CGlide::Frames(20.0f, fFs));
    Reset();
}

void CFunctionGenerator::Reset()
{
    for (CGlide& glide : m_aLevels)
        glide.Jump();
    m_fPhase = m_fSaw = m_fPulse = m_fHeld = m_fSin = m_fDirt = 0.0f;
    m_fCos = 1.0f;
    m_lDirtWait = 0;
    // The same seed after each reset makes the noise repeatable.
    m_uSteps = m_uDirt = m_uDirtTimes = kSeed;
    // The newest loop is taken at once here, without the fade that AddPartials waits for.
    m_pLoop = &m_Loop.Latest();
    m_LoopFade.JumpTo(1.0f);
    m_uLoopPos = 0;
}

void CFunctionGenerator::SetSettings(TSettings const& settings)
{
    m_Settings = settings;
    for (size_t i = 0; i < kNumLevels; ++i)
        m_aLevels[i].Set(settings.m_aLevels[i]);
    // The lower limit keeps m_fStep above 0, as NextWave and NextPulse divide by it; the upper one
    // keeps it below 1, so one subtraction of 2 is enough at a wrap.
    const double dTurns =
        std::clamp(double(settings.m_fHz), 0.01, std::min(20000.0, 0.49 * double(m_fFs))) / double(m_fFs);
    // A period is 2 long, from -1 to 1: 1000 Hz at 48000 Hz gives a step of 0.0417.
    m_fStep = float(2.0 * dTurns);
    m_fRotSin = float(std::sin(2.0 * M_PI * dTurns));
    m_fRotCos = float(std::cos(2.0 * M_PI * dTurns));
}

void CFunctionGenerator::SetPartials(TPartials const& partials)
{
    const auto uOrder = unsigned(std::clamp(partials.m_lOrder, 3L, long(kMaxOrder)));
    // A real FFT of 2^n frames works on half as many complex bins. Order 12 gives 2048 bins for
    // 4096 frames, and 1000 Hz at 48000 Hz falls on bin 85.
    const long lBins = 1L << (uOrder - 1);
    const double dBinsPerHz = 2.0 * double(lBins) / double(m_fFs);
    const long lFirst = std::max(std::lround(double(partials.m_fStartHz) * dBinsPerHz), 1L),
               lLast = std::min(std::lround(double(partials.m_fStopHz) * dBinsPerHz), lBins);

    m_aReal.fill(0.0f);
    m_aImag.fill(0.0f);
    for (long k = std::min(lFirst, lLast); k <= std::max(lFirst, lLast); ++k) {
        // Bin 0 and the bin at half the sample rate share one packed slot; both stay empty.
        if (k < 1 || k >= lBins)
            continue;
        // The phase is a parabola over the bins. With a crest of 1 its slope runs from -pi to pi
        // per bin between 0 and lLast, which spreads the partials in time over the whole loop and
        // keeps the peak low.
        const double t = double(k) / double(std::max(lLast, 1L));
        const double dPhase =
            double(partials.m_fPhase) * M_PI / 180.0 - M_PI * (1.0 - t) * t * double(lLast) * double(partials.m_fCrest);
        m_aReal[k] = float(std::cos(dPhase));
        m_aImag[k] = float(std::sin(dPhase));
    }
    const DSPSplitComplex spectrum{ m_aReal.data(), m_aImag.data() };
    m_FFT.InvFFT_R_IP(&spectrum, uOrder);
    float* const pSound = m_NewLoop.m_aSound.data();
    for (long i = 0; i < lBins; ++i) {
        pSound[2 * i] = spectrum.re[i];
        pSound[2 * i + 1] = spectrum.im[i];
    }
    m_NewLoop.m_uFrames = 2 * size_t(lBins);
    // The loudest sample is brought to m_fLevel. Without any partial the peak is 0, and the factor
    // 0 avoids a division by it.
    const float fPeak = Vec::MaxMagnitude(pSound, m_NewLoop.m_uFrames);
    Vec::Scale(pSound, fPeak > 0.0f ? partials.m_fLevel / fPeak : 0.0f, pSound, m_NewLoop.m_uFrames);
    m_Loop.Publish(m_NewLoop);
}

CFunctionGenerator::TWave CFunctionGenerator::NextWave()
{
    float fBefore = 1.0f, fAfter = 1.0f, fSaw = m_fSaw;
    m_fPhase += m_fStep;
    if (m_fPhase >= 1.0f) {
        m_fPhase -= 2.0f;
        // With a step of 0.1, phase 0.95 goes to 1.05 and wraps to -0.95, so t is 0.5. Both
        // factors are 0.6875, and the saw passes through 0.653 and -0.653.
        const float t = (m_fPhase + 1.0f) / m_fStep;
        fAfter = AfterEdge(t);
        fBefore = BeforeEdge(t);
        fSaw *= fBefore;
        m_fHeld = NextRandom(m_uSteps);
    }
    m_fSaw = m_fPhase * fAfter;
    // w runs from -0.5 to 0.5, where the cubic reaches -1 and 1 with a slope of 0, so it resembles
    // a sine without corners at the turns.
    const float w = std::abs(m_fPhase) - 0.5f;
    return { fSaw, w * (3.0f - 4.0f * w * w), NextPulse(fBefore, fAfter), m_fHeld };
}

// Returns the sample held back from the last frame and holds the new one. The pulse rises at the
// threshold and falls at the wrap of the phase, so the fall takes over the saw's factors.
float CFunctionGenerator::NextPulse(float fWrapBefore, float fWrapAfter)
{
    const float fThreshold = 2.0f * m_Settings.m_fPulseWidth - 1.0f, fSide = m_fPhase > fThreshold ? 1.0f : -1.0f;
    float fOut = m_fPulse;
    if (fOut * fSide >= 0.0f) {
        m_fPulse = fSide;
    } else if (fSide > 0.0f) {
        // A pulse width that has just shrunk can put the crossing more than a frame back; t then
        // stays at 1.
        const float t = std::min((m_fPhase - fThreshold) / m_fStep, 1.0f);
        m_fPulse = AfterEdge(t);
        fOut = -BeforeEdge(t);
    } else {
        m_fPulse = -fWrapAfter;
        fOut = fWrapBefore;
    }
    return fOut;
}

float CFunctionGenerator::NextSine()
{
    // Turns the pair by one step. The new cosine is kept aside because the sine still needs the
    // old one.
    const float fOut = m_fSin, fCos = m_fCos * m_fRotCos - m_fSin * m_fRotSin;
    m_fSin = m_fSin * m_fRotCos + m_fCos * m_fRotSin;
    m_fCos = fCos;
    return fOut;
}

float CFunctionGenerator::NextDirt()
{
    if (--m_lDirtWait > 0)
        return m_fDirt *= 1.0f - m_Settings.m_fDirtDecay;
    const float fRange = m_Settings.m_fDirtMax - m_Settings.m_fDirtMin;
    // Limits of 10 and 20 with a random value of -0.5 give 15 frames. With both at 0 the wait is
    // over at once, and every frame gets a new random value.
    m_lDirtWait = std::lround(m_Settings.m_fDirtMin + fRange * std::abs(NextRandom(m_uDirtTimes)));
    return m_fDirt = NextRandom(m_uDirt);
}

void CFunctionGenerator::AddWave(float const* pIn, float* pOut, long lFrames)
{
    TRamp aRamps[kNumLevels];
    for (size_t i = 0; i < kNumLevels; ++i)
        aRamps[i] = m_aLevels[i].Next(lFrames);
    for (long i = 0; i < lFrames; ++i) {
        const auto level = [&](ELevel e) { return aRamps[e].At(i); };
        const TWave wave = NextWave();
        const float fMixed = level(kSaw) * wave.m_fSaw + level(kSine) * wave.m_fSine + level(kPulse) * wave.m_fPulse +
                             level(kSteps) * wave.m_fSteps;
        // Both generators advance in every frame, whatever their levels, so their phases run on
        // while unheard. The input is read before pOut[i] is written, which lets both be the same
        // buffer.
        const float fWave = fMixed + level(kPureSine) * (NextSine() - fMixed), fIn = pIn[i];
        pOut[i] = level(kInput) * fIn + fWave * (level(kRing) * fIn + level(kOscillator)) + level(kOffset) +
                  level(kDirt) * NextDirt();
    }
    // Rounding lets the rotating pair shrink or grow; this pulls its length back to 1.
    const float fTrim = 1.5f - 0.5f * (m_fCos * m_fCos + m_fSin * m_fSin);
    m_fCos *= fTrim;
    m_fSin *= fTrim;
}

void CFunctionGenerator::AddPartials(float* pOut, long lFrames)
{
    // A new loop first drives the share to 0; only a block that starts at 0 switches the pointer,
    // so the jump between two loops is not heard.
    if (m_Loop.HasNew() && m_LoopFade.Value() == 0.0f)
        m_pLoop = &m_Loop.Latest();
    const TRamp share = m_LoopFade.To(m_Loop.HasNew() ? 0.0f : 1.0f, lFrames);
    // The mask wraps the position, which works because the length is a power of two. The position
    // itself runs on across blocks and loops.
    for (long i = 0; m_pLoop && i < lFrames; ++i)
        pOut[i] += share.At(i) * m_pLoop->m_aSound[(m_uLoopPos + size_t(i)) & (m_pLoop->m_uFrames - 1)];
    m_uLoopPos += size_t(lFrames);
}

long CFunctionGenerator::OnProcess(TProcessInfo* pInfo)
{
    AddWave(pInfo->m_ppInputs[0], pInfo->m_ppOutputs[0], pInfo->m_lFrames);
    AddPartials(pInfo->m_ppOutputs[0], pInfo->m_lFrames);
    return pInfo->m_lFrames;
}
}
