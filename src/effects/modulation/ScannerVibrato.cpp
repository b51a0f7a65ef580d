/*
 * Makes vibrato by reading a delay line at a place that swings back and forth, and chorus by
 * mixing in the unmoved sound. In each block Sweep() computes the rotor's path and Split() parts
 * the inputs; the effect's share is brightened and goes through MoveByDelay(), the circuit, or
 * both during a fade. The bypassed sound is added last. The steps hand on their results in
 * m_Buffers, some of which serve twice, so their order matters.
 */
#include "effects/modulation/ScannerVibrato.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>
#include <utility>

inline namespace vxdsp {

static constexpr float kRate = 6.866f; // Hz, of the motor
static constexpr float kLineSeconds = 1.2e-3f;
static constexpr float kRingsOut = 0.03f;      // seconds
static constexpr float kFastest = 0.05f;       // samples a sample: the pitch bends no more than 5 %, whatever is turned
static constexpr float kFastestSweep = 100.0f; // lengths of the line a second, after a jump of the phase

// Rows stand in the order of eVibratoMode, which indexes them. A mix of 1 is vibrato alone;
// m_fVibrato is a share of kLineSeconds.
static constexpr struct TMode
{
    float m_fMix, m_fBend5 = 0.0f, m_fBend9 = 0.0f, m_fVibrato = 0.0f, m_fFilter = 0.0f;
} kModes[] = {
    { 0.0f },                               // C0: off; the other settings stay
    { 1.0f, 0.0f, 0.125f, 0.366f, 0.26f },  // V1
    { 0.55f, 0.0f, 0.125f, 0.366f, 0.26f }, // C1
    { 1.0f, 0.25f, 0.0f, 0.55f, 0.4f },     // V2
    { 0.35f, 0.25f, 0.0f, 0.55f, 0.4f },    // C2
    { 1.0f, 0.0f, 0.0f, 0.833f, 0.5f },     // V3
    { 0.35f, 0.0f, 0.0f, 0.833f, 0.5f },    // C3
};

// The line holds the longest delay, at intensity 2, plus a whole block, because a block is written
// before it is read: 115 + 512 + 16 = 643 samples at 48 kHz with blocks of 512.
CScannerVibrato::CScannerVibrato(CProcData& procData, bool bWithImpulseResponses)
    : CGen(procData), m_Buffers(size_t(procData.m_lMaxFrames)),
      m_Line(long(2.0f * kLineSeconds * procData.m_fFs) + procData.m_lMaxFrames + 16),
      m_Treble(1, 1, procData, false, false), m_Softening(1, 2, procData, false, false), m_pOutput(m_pDummyBuf)
{
    const float fHighest = 0.45f * procData.m_fFs;
    m_Treble.SetType(-1, 0, eBQHighShelf1, false);
    m_Treble.SetGaindB(-1, 0, 6.0f, false);
    m_Treble.SetFrequency(-1, 0, std::min(fHighest, 4200.0f), true);
    // A Bessel low pass of fourth order
    for (const int b : { 0, 1 }) {
        m_Softening.SetType(-1, b, eBQLowPass, false);
        m_Softening.SetAiBi(-1, b, b == 0 ? 1.3397f : 0.7743f, b == 0 ? 0.4889f : 0.3890f, false);
        m_Softening.SetFrequency(-1, b, std::min(fHighest, 2800.0f), true);
    }
    m_Treble.SetInput(0, m_Buffers.m_vIn.data());
    m_Treble.SetOutput(0, m_Buffers.m_vIn.data());
    m_Softening.SetInput(0, m_Buffers.m_vMoved.data());
    m_Softening.SetOutput(0, m_Buffers.m_vSoft.data());
    if (bWithImpulseResponses) {
        m_pCircuit = std::make_unique<CScannerVibratoDynIR>(procData);
        m_pCircuit->SetInput(0, m_Buffers.m_vIn.data());
        m_pCircuit->SetModulation(0, m_Buffers.m_vPhase.data());
        m_pCircuit->SetOutput(0, m_Buffers.m_vCircuit.data());
    }
    SetRate(kRate);
    const long lGlide = CGlide::Frames(20.0f, procData.m_fFs);
    for (CGlide* p : { &m_MixGlide, &m_FilterGlide, &m_aBypassGlide[0], &m_aBypassGlide[1], &m_CircuitGlide })
        p->SetLength(lGlide);
    Reset();
}

void CScannerVibrato::SetInput(long lInput, float* pBuffer)
{
    if (lInput == 0 || lInput == 1)
        m_apInput[lInput] = pBuffer ? pBuffer : m_pNullBuf;
}

void CScannerVibrato::SetOutput(long lOutput, float* pBuffer)
{
    if (lOutput == 0)
        m_pOutput = pBuffer ? pBuffer : m_pDummyBuf;
}

// An unknown mode, also a negative one, which size_t makes huge, gets a mix of 1 and keeps the
// other settings.
void CScannerVibrato::SetMode(eVibratoMode eMode)
{
    const size_t uMode = size_t(eMode);
    const TMode mode = uMode < std::size(kModes) ? kModes[uMode] : TMode{ 1.0f };
    m_fMix = mode.m_fMix;
    // C0 has no vibrato of its own, so the old sweep goes on while the mix glides to 0.
    if (mode.m_fVibrato > 0.0f) {
        m_fBend5 = mode.m_fBend5;
        m_fBend9 = mode.m_fBend9;
        m_fVibratoIntensity = mode.m_fVibrato;
        m_fFilterIntensity = mode.m_fFilter;
    }
    if (m_pCircuit)
        m_pCircuit->SetMode(eMode);
}

// Maps -1, 0 and 1 to the resistor positions 1, 0.5 and 0. The circuit hears of it only while in
// use, which spares the worker; SetScannerMode() sends the stored value when it switches over.
void CScannerVibrato::SetChorusInt(float f)
{
    m_fChorusIntensity = f;
    if (m_pCircuit && m_bCircuit)
        m_pCircuit->SetChorusInt(0.5f - 0.5f * f);
}

void CScannerVibrato::SetScannerMode(float f)
{
    m_bCircuit = m_pCircuit && f > 0.0f;
    SetChorusInt(m_fChorusIntensity);
}

// Vibrato modes ignore the chorus intensity. C2 at 0.5 gives 1.5 * 0.35 = 0.525.
float CScannerVibrato::Mix() const { return m_fMix >= 1.0f ? 1.0f : (m_fChorusIntensity + 1.0f) * m_fMix; }

// Whole turns don't count as a difference and a tiny one is ignored, so setting the same phase
// again doesn't disturb the finer double. floor() also wraps negative phases: -0.25 becomes 0.75.
void CScannerVibrato::SetPhase(float fPhase)
{
    const double dAway = double(fPhase) - m_dPhase;
    if (std::abs(dAway - std::round(dAway)) > 1e-5)
        m_dPhase = double(fPhase) - std::floor(double(fPhase));
}

void CScannerVibrato::SetBypass(long lInput, float fShare)
{
    if (lInput == 0 || lInput == 1)
        m_aBypass[lInput] = fShare;
}

void CScannerVibrato::TickleMemory()
{
    m_Line.TickleMemory();
    if (m_pCircuit)
        m_pCircuit->TickleMemory();
}

void CScannerVibrato::ClearDelay()
{
    m_Line.Clear();
    m_Softening.Reset();
}

void CScannerVibrato::Reset()
{
    ClearDelay();
    m_Treble.Reset();
    if (m_pCircuit)
        m_pCircuit->Reset();
    m_dPhase = 0.25;
    m_lWrite = m_lRinging = 0;
    // Makes the next block jump to all settings instead of gliding, and start the sweep at its
    // target.
    m_bStarts = true;
}

// Computes the scanner's angle and its position on the line, both from 0 to 1
void CScannerVibrato::Sweep(long lFrames)
{
    const float fPhase = float(m_dPhase), fStep = m_fStep;
    const float fBend5 = m_fBend5, fBend9 = m_fBend9, fStraight = 1.0f + fBend5 + fBend9;
    float *const pPhase = m_Buffers.m_vPhase.data(), *const pSweep = m_Buffers.m_vSweep.data();
    for (long i = 0; i < lFrames; ++i) {
        // Each angle comes straight from the block's first one, so rounding doesn't add up. The
        // cast cuts towards zero, which counts on a phase and a rate that aren't negative.
        const float p = fPhase + fStep * float(int(i) + 1), f = p - float(int(p));
        pPhase[i] = f;
        // t is a triangle, -1 at phase 0 and 1 at phase 0.5. The bends keep its ends in place: in
        // V2, t = 1 gives 1.25 - 0.25 = 1, while t = 0.5 gives 0.617. So the pick-up hurries
        // through the middle and slows down towards the ends.
        const float t = 4.0f * std::abs(f - float(int(f + 0.5f))) - 1.0f, t2 = t * t, t4 = t2 * t2;
        pSweep[i] = 0.5f + 0.5f * t * (fStraight - t4 * (fBend5 + fBend9 * t4));
    }
    m_dPhase += double(fStep) * double(lFrames);
    m_dPhase -= std::floor(m_dPhase);
}

// Splits the inputs into the sound for the effect and the sound that bypasses it
void CScannerVibrato::Split(long lFrames)
{
    const TRamp aAround[2] = { m_aBypassGlide[0].To(m_aBypass[0], lFrames),
                               m_aBypassGlide[1].To(m_aBypass[1], lFrames) };
    float *const pIn = m_Buffers.m_vIn.data(), *const pAround = m_Buffers.m_vAround.data();
    const float *const p0 = m_apInput[0], *const p1 = m_apInput[1];
    for (long i = 0; i < lFrames; ++i) {
        const float fAround = p0[i] * aAround[0].At(i) + p1[i] * aAround[1].At(i);
        pIn[i] = 1.45f * (p0[i] + p1[i] - fAround);
        pAround[i] = fAround;
    }
}

// Turns m_vSweep from places into delays in samples and overwrites m_vPhase. The circuit reads its
// angles there, so it must run first.
void CScannerVibrato::MoveByDelay(long lFrames)
{
    const float fDepth = kLineSeconds * m_pProcData.m_fFs * m_fVibratoIntensity;
    float *const pSweep = m_Buffers.m_vSweep.data(), *const pMoved = m_Buffers.m_vMoved.data();
    const TRamp filter = m_FilterGlide.To(m_fFilterIntensity, lFrames);
    float* const pSoftness = m_Buffers.m_vPhase.data(); // the angle is not needed any more
    // At 48 kHz the whole line takes at least 480 frames. The motor's own rate stays below both
    // limits: in V3 the delay moves about 0.014 samples a frame, against 0.05.
    const float fFastestSweep = kFastestSweep / m_pProcData.m_fFs;
    float fSweep = m_bStarts ? pSweep[0] : m_fSweep, fDelay = m_bStarts ? fDepth * pSweep[0] : m_fDelay;
    for (long i = 0; i < lFrames; ++i) {
        fSweep += std::clamp(pSweep[i] - fSweep, -fFastestSweep, fFastestSweep);
        pSoftness[i] = fSweep * filter.At(i);
        pSweep[i] = fDelay += std::clamp(fDepth * fSweep - fDelay, -kFastest, kFastest);
    }
    m_fSweep = fSweep;
    m_fDelay = fDelay;
    // Written first, since the delay can be shorter than the block, down to 0.
    m_Line.WriteAtPosition(m_lWrite, m_Buffers.m_vIn.data(), lFrames);
    m_Line.ReadDelayed(m_lWrite, 0, pSweep, pMoved, lFrames);
    m_lWrite += lFrames;

    // The far end of the line is darker
    m_Softening.Process();
    const float* const pSoft = m_Buffers.m_vSoft.data();
    for (long i = 0; i < lFrames; ++i)
        pMoved[i] += pSoftness[i] * (pSoft[i] - pMoved[i]);
}

void CScannerVibrato::Process()
{
    const long lFrames = m_pProcData.m_lFrames;
    if (!m_lUsed || lFrames < 1)
        return;
    if (m_bStarts) {
        m_MixGlide.JumpTo(Mix());
        m_FilterGlide.JumpTo(m_fFilterIntensity);
        m_CircuitGlide.JumpTo(m_bCircuit);
        for (int i : { 0, 1 })
            m_aBypassGlide[i].JumpTo(m_aBypass[i]);
    }
    Sweep(lFrames);
    Split(lFrames);
    float* const pOut = m_pOutput;
    const float* const pAround = m_Buffers.m_vAround.data();
    // Split() has moved the glides, so 1 means that they have arrived. The rotor has turned as
    // well, and is in its place when the effect returns.
    const bool bAround = m_aBypassGlide[0].Value() == 1.0f && m_aBypassGlide[1].Value() == 1.0f;
    if (bAround && m_lRinging <= 0) {
        Vec::Copy(pAround, pOut, Vec::TLen(lFrames));
        m_bStarts = false;
        m_bRests = true;
        return;
    }
    // At 48 kHz this starts at 1440 frames: with blocks of 512, three more are processed (928,
    // 416, -96) and the next is only copied.
    m_lRinging = bAround ? m_lRinging - lFrames : long(kRingsOut * m_pProcData.m_fFs);
    // Filters and delays that weren't processed for a while still hold an old sound: they are cleared
    const bool bRested = std::exchange(m_bRests, false);
    // Read before To() moves it: at 0 or 1, one of the two paths had faded out by the end of the
    // last block.
    const float fCircuit = m_CircuitGlide.Value();
    if (bRested)
        m_Treble.Reset();
    m_Treble.Process();
    const float *const pIn = m_Buffers.m_vIn.data(), *const pMoved = m_Buffers.m_vMoved.data();
    const TRamp circuit = m_CircuitGlide.To(m_bCircuit, lFrames), mix = m_MixGlide.To(Mix(), lFrames);
    // m_bCircuit is true only if there is a circuit, so the pointer is set here.
    if (!circuit.Is(0.0f)) {
        if (bRested || fCircuit == 0.0f)
            m_pCircuit->Reset();
        m_pCircuit->Process();
    }
    if (!circuit.Is(1.0f)) {
        if (bRested || fCircuit == 1.0f)
            ClearDelay();
        MoveByDelay(lFrames);
        // Only the delay needs this mix: the circuit's chorus responses hold the unmoved sound
        // already.
        mix.Mix(pIn, pMoved, m_Buffers.m_vMoved.data(), lFrames);
    }
    if (m_pCircuit)
        circuit.Mix(pMoved, m_Buffers.m_vCircuit.data(), m_Buffers.m_vMoved.data(), lFrames);
    m_bStarts = false;
    // Written after Split() has read both inputs, so the output may share a buffer with one of
    // them.
    for (long i = 0; i < lFrames; ++i)
        pOut[i] = pAround[i] + pMoved[i];
}
}
