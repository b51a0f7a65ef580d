/*
 * Models an analogue octave divider at a raised sample rate. For each piece and channel,
 * ProcessPiece oversamples the sound and derives two filtered copies, one to compare and one for
 * the thresholds. Compare turns these into flip-flop states of 0 or 1 in m_First and m_Second,
 * which the two stages then replace with sound. The second stage is fed by the filtered first
 * octave, so the stages must run in this order. The three levels are mixed in the oversampler's
 * buffer before it goes back down.
 */
#include "effects/pitch/Octaver2.h"
#include "dsp/FastMath.h"
#include "dsp/FiniteSound.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static constexpr float kInputGain = 1.3645831f, kFirstGain = 0.6309574f, kSecondGain = 0.4954502f; // 2.7, -4, -6.1 dB
static constexpr float kAttack = 62.5f, kRelease = 5.681818f; // of the thresholds, per second

// 44100 Hz thus runs at 176400 and 96000 Hz at 192000, so the circuit sees similar rates.
static long FactorFor(float fFs) { return fFs < 50000.0f ? 4 : 2; }

COctaver2FX::TChannel::TChannel(CProcData& p)
    : m_aIn{ { p, 0.0f }, { p, 0.0f }, { p, 0.0f } },
      m_Shelf(p, 0.0f), m_aFirst{ { p, 0.0f }, { p, 0.0f } }, m_aSecond{ { p, 0.0f }, { p, 0.0f } }
{
    // Allocation comes first, because design hands the buffers' addresses to the filters.
    for (auto* pBuffer : { &m_Heard, &m_Threshold, &m_First, &m_Second })
        pBuffer->Allocate(size_t(p.m_lMaxFrames));
    // Every filter works in place, so those that share a buffer form a chain in the order they are
    // run. For the filters with a Q, it is sqrt(bi) / ai: sqrt(0.9976) / 0.7034 = 1.42.
    const auto design = [](CBiquad& filter, long lType, float fHz, float* pBuffer, float ai = 1.2872f,
                           float bi = 0.4142f) {
        filter.SetType(lType);
        filter.SetAiBi(ai, bi);
        filter.SetFrequency(fHz);
        filter.SetInput(0, pBuffer);
        filter.SetOutput(0, pBuffer);
    };
    design(m_aIn[0], eBQLowPass1, 750.3f, m_Heard.data());
    design(m_aIn[1], eBQLowPass, 680.7f, m_Heard.data(), 0.7033898f, 0.9976284f); // Q 1.42
    design(m_aIn[2], eBQLowPass1, 14614.0f, m_Heard.data());
    design(m_Shelf, eBQHighShelf1, 170.0f, m_Threshold.data());
    // Well above 170 Hz the thresholds follow a sound of about 0.71 times the compared one.
    m_Shelf.SetGaindB(-3.0f);
    design(m_aFirst[0], eBQLowPass1, 340.0f, m_First.data());
    design(m_aFirst[1], eBQLowPass, 330.0f, m_First.data(), 0.674874f, 0.9976284f); // Q 1.48
    design(m_aSecond[0], eBQLowPass1, 159.4f, m_Second.data());
    design(m_aSecond[1], eBQLowPass, 130.0f, m_Second.data(), 0.674874f, 0.9976284f); // Q 1.48
}

void COctaver2FX::TChannel::Reset()
{
    for (auto* p : { m_aIn, m_aIn + 1, m_aIn + 2, &m_Shelf, m_aFirst, m_aFirst + 1, m_aSecond, m_aSecond + 1 })
        p->Reset();
    m_fUpper = m_fLower = 0.0f;
    m_bLow = m_bFirst = m_bSecond = false;
    m_FirstStage = m_SecondStage = {};
}

COctaver2FX::COctaver2FX(float fFs, long lChannels, long lMaxFrames)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, lMaxFrames), m_Oversampler(FactorFor(fFs), lChannels, kPiece),
      m_High(kPiece * FactorFor(fFs), fFs * float(FactorFor(fFs)), kPiece)
{
    for (long c = 0; c < lChannels; ++c)
        m_vChannels.push_back(std::make_unique<TChannel>(m_High));
    // Counted in oversampled frames, as OnProcess advances the levels by these: 20 ms at 176400 Hz
    // are 3528.
    for (CGlide& level : m_aLevels)
        level.SetLength(CGlide::Frames(20.0f, m_High.m_fFs));
}

long COctaver2FX::Coefficients(long lIndex, float fLevel)
{
    // Other indices are ignored. This sets only a target, which the level glides to in the
    // following pieces.
    if (lIndex >= 0 && lIndex < kNumLevels)
        m_aLevels[lIndex].Set(fLevel);
    return 0;
}

void COctaver2FX::Reset()
{
    m_Oversampler.Reset();
    for (auto& pChannel : m_vChannels)
        pChannel->Reset();
    for (CGlide& level : m_aLevels)
        level.Jump();
}

long COctaver2FX::OnProcess(TProcessInfo* pInfo)
{
    for (long lDone = 0, n; lDone < pInfo->m_lFrames; lDone += n) {
        n = std::min(kPiece, pInfo->m_lFrames - lDone);
        m_High.BeginBlock(n * m_Oversampler.GetFactor());
        // Taken once a piece, before the loop over the channels, so that all channels share one
        // ramp and the glides advance only once.
        TRamp aLevels[kNumLevels];
        for (size_t k = 0; k < kNumLevels; ++k)
            aLevels[k] = m_aLevels[k].Next(m_High.m_lFrames);
        for (size_t c = 0; c < m_vChannels.size(); ++c)
            ProcessPiece(pInfo->m_ppInputs[c] + lDone, pInfo->m_ppOutputs[c] + lDone, n, c, aLevels);
    }
    return pInfo->m_lFrames;
}

// A comparator whose thresholds follow the sound's peaks. Each time it goes low, the first flip-flop switches, and
// every second time the second one does, too.
void COctaver2FX::TChannel::Compare(long lFrames, float fRate)
{
    // Time constants of 16 and 176 ms. At 176400 Hz the attack is only about 0.00035 a frame, and
    // expm1 keeps the precision that 1 - exp would lose.
    const float fAttack = -std::expm1(-kAttack / fRate), fRelease = -std::expm1(-kRelease / fRate);
    for (long i = 0; i < lFrames; ++i) {
        const float x = m_Heard[i], fThreshold = m_Threshold[i];
        m_fUpper += (fThreshold > m_fUpper ? fAttack : fRelease) * (fThreshold - m_fUpper);
        m_fLower += (fThreshold < m_fLower ? fAttack : fRelease) * (fThreshold - m_fLower);
        const bool bBelow = x<m_fUpper, bAbove = x> m_fLower;
        // Between the thresholds both tests hold and the state stays. With thresholds of 0.5 and
        // -0.4, 0.6 sets it high, 0.1 changes nothing, and -0.45 sets it low and switches. In
        // silence, with all three at 0, both tests fail and nothing switches either.
        if (bBelow != bAbove && std::exchange(m_bLow, bBelow) < bBelow) {
            m_bFirst = !m_bFirst;
            m_bSecond ^= m_bFirst;
        }
        m_First[i] = m_bFirst;
        m_Second[i] = m_bSecond;
    }
}

// pSwitch: the flip-flop's state, which is replaced by the result. fBend: how sharply the diode's curve bends, per
// volt. Most of the time the diode blocks, and then no exponential is needed, nor for small steps.
void COctaver2FX::TStage::Process(float const* pIn, float* pSwitch, float fGain, float fBend, float fFs, long lFrames)
{
    constexpr float kLog2E = 1.44269504f, kLeak = 1e-5f;
    const float fPerSiemens = 0.25f / (1e-6f * fFs); // share of a voltage that the capacitor takes in a frame
    float fLast = m_fLast, fCharge = m_fCharge;
    for (long i = 0; i < lFrames; ++i) {
        const bool bOn = pSwitch[i] != 0.0f;
        // The diode is taken from the previous frame's voltage, which avoids solving an equation
        // for the current one.
        const float fPower = -fBend * fLast;
        float fDiode;
        // With a bend of 400 this is above 0.05 V, where the exponential is below 1e-8 and can be
        // dropped next to the 1.
        if (fPower < -20.0f)
            fDiode = -kLeak / fLast;
        else if (std::abs(fPower) < 0.01f)
            fDiode = -kLeak * fBend * (1.0f + 0.5f * fPower);
        else
            fDiode = kLeak * (ExactExp2(kLog2E * fPower) - 1.0f) / fLast;
        const float f = fPerSiemens * ((bOn ? 1.0f / 74000.0f : 1.0f / 24000.0f) - fDiode);
        fLast = pIn[i] - fCharge;
        // The exact share for a constant conductance stays below 1, so the charge cannot
        // overshoot, however much the diode conducts. Below 0.01 two terms of the series are
        // within 2e-7.
        fCharge += (f < 0.01f ? f - 0.5f * f * f : 1.0f - ExactExp2(-kLog2E * f)) * fLast;
        pSwitch[i] = bOn ? fGain * fLast : -fGain * fLast;
    }
    m_fLast = fLast;
    m_fCharge = fCharge;
}

void COctaver2FX::ProcessPiece(float const* pIn, float* pOut, long lFrames, size_t uChannel, TRamp const* pLevels)
{
    TChannel& channel = *m_vChannels[uChannel];
    // m_First is only borrowed here for the host's frames; Up has to read it before Compare writes
    // the states there.
    CopyFinite(pIn, channel.m_First.data(), lFrames);
    float* const pSound = m_Oversampler.Up(long(uChannel), channel.m_First.data(), lFrames);
    const long lHigh = m_High.m_lFrames;
    Vec::Scale(pSound, kInputGain, pSound, Vec::TLen(lHigh));
    // Only the copy is filtered: pSound stays as it is for the first stage and the direct level.
    Vec::Copy(pSound, channel.m_Heard.data(), Vec::TLen(lHigh));
    for (CBiquad& filter : channel.m_aIn)
        filter.Process();
    Vec::Copy(channel.m_Heard.data(), channel.m_Threshold.data(), Vec::TLen(lHigh));
    channel.m_Shelf.Process();

    channel.Compare(lHigh, m_High.m_fFs);
    float *const pFirst = channel.m_First.data(), *const pSecond = channel.m_Second.data();
    channel.m_FirstStage.Process(pSound, pFirst, kFirstGain, 400.0f, m_High.m_fFs, lHigh);
    for (CBiquad& filter : channel.m_aFirst)
        filter.Process();
    // A bend of 40 is softer: the diode counts as blocked only above 0.5 V, not 0.05 V.
    channel.m_SecondStage.Process(pFirst, pSecond, kSecondGain, 40.0f, m_High.m_fFs, lHigh);
    for (CBiquad& filter : channel.m_aSecond)
        filter.Process();

    // Scales in place, so it has to wait until the first stage has read pSound.
    pLevels[kDirect].Scale(pSound, pSound, lHigh);
    pLevels[kOctave1].Add(pFirst, pSound, lHigh);
    pLevels[kOctave2].Add(pSecond, pSound, lHigh);
    m_Oversampler.Down(long(uChannel), pOut, lFrames);
}
}
