/*
 * Keeps the settings of the bands and turns them into designs for the audio thread. The setters
 * reach their bands through ForEach and store single values; with bCalc, Calc then designs a band
 * from all its stored values and publishes the result through m_Design, next to a copy of the
 * coefficients for the getters. Values can also be set without bCalc and then designed together by
 * CalcCoeffs. Reset and Prime only leave requests that the next block carries out.
 */
#include "dsp/filters/BiquadChain.h"
#include "platform/Memory.h"
#include <algorithm>
#include <cmath>
#include <complex>

inline namespace vxdsp {

CBiquadChain::CBiquadChain(int iChannels, int iBands, CProcData& procData, bool bInterpolate, bool bPerChannel)
    : CGen(procData), m_lNumChannels(iChannels), m_lNumBands(iBands), m_lNumColumns(bPerChannel ? iChannels : 1),
      m_bInterpolate(bInterpolate), m_lNumActiveChannels(iChannels), m_vInputs(size_t(iChannels), m_pNullBuf),
      m_vOutputs(size_t(iChannels), m_pDummyBuf), m_vBands(size_t(m_lNumColumns * iBands)), m_vRunning(m_vBands.size()),
      m_vNumRunning(size_t(m_lNumColumns)), m_vPasses(size_t(iChannels * PassesPerChannel()))
{
    // With a column per channel a band filters one channel and needs one pair of states; a shared
    // band needs a pair for each channel. At least one pair exists even without channels, since
    // index 0 is used without a check.
    for (TBand& band : m_vBands) {
        band.m_vZ1.resize(size_t(bPerChannel ? 1 : std::max(iChannels, 1)));
        band.m_vZ2.resize(band.m_vZ1.size());
        Calc(band);
    }
}

void CBiquadChain::SetInput(long lChannel, float* pBuffer)
{
    if (!pBuffer)
        pBuffer = m_pNullBuf;
    if (lChannel == -1)
        std::fill(m_vInputs.begin(), m_vInputs.end(), pBuffer);
    else if (lChannel >= 0 && lChannel < m_lNumChannels)
        m_vInputs[lChannel] = pBuffer;
}

void CBiquadChain::SetOutput(long lChannel, float* pBuffer)
{
    if (lChannel >= 0 && lChannel < m_lNumChannels)
        m_vOutputs[lChannel] = Out(pBuffer);
}

template <class F> void CBiquadChain::ForEach(int iChannel, int iBand, F&& change)
{
    if (iBand < 0 || iBand >= m_lNumBands)
        return;
    // A shared chain has one column, so the channel does not matter there. A channel beyond the
    // columns leaves the loop empty. With 2 columns of 4 bands, channel 1 and band 2 give index 1
    // * 4 + 2 = 6.
    const bool bAll = iChannel < 0 || m_lNumColumns == 1;
    for (long k = bAll ? 0 : iChannel; k < (bAll ? m_lNumColumns : std::min(iChannel + 1L, m_lNumColumns)); ++k)
        change(m_vBands[k * m_lNumBands + iBand]);
}

CBiquadChain::TBand* CBiquadChain::Find(int iChannel, int iBand)
{
    TBand* pFound = nullptr;
    ForEach(iChannel, iBand, [&](TBand& band) { pFound = &band; });
    return pFound;
}

void CBiquadChain::Calc(TBand& band)
{
    band.m_Design.Update([&] {
        TBiquadParams params;
        params.m_lType = band.m_lType;
        params.m_dFreq = band.m_dFreq * band.m_dFreqScale * double(m_pProcData.m_fInvFs);
        params.m_dQ = band.m_dQ;
        params.m_dGain = band.m_dGain;
        params.m_dGaindB = band.m_dGaindB;
        params.m_Proto = { band.m_dAi, band.m_dBi };
        TDesign design;
        design.m_Coeffs = DesignBiquad(params);
        design.m_lType = params.m_lType;
        // These exact comparisons work because SetGain and SetGaindB turn values close to neutral
        // into exactly 1 and 0: a gain of 1.0005 is stored as 1. Prepare treats an identity band
        // like one that is switched off.
        design.m_bIdentity = params.m_lType >= eBQPeak && params.m_lType <= eBQLowShelf2 && params.m_dGaindB == 0.0 &&
                             params.m_dGain == 1.0;
        const TCoreCoeffs& c = design.m_Coeffs;
        band.m_dDirect = c.direct;
        band.m_dA1 = c.a1;
        band.m_dA2 = c.a2;
        band.m_dB0 = c.b0;
        band.m_dB1 = c.b1;
        band.m_dB2 = c.b2;
        return design;
    });
}

void CBiquadChain::CalcCoeffs(int iChannel, int iBand)
{
    ForEach(iChannel, iBand, [&](TBand& band) { Calc(band); });
}

void CBiquadChain::ForceCalcAllCoeffs()
{
    for (TBand& band : m_vBands)
        Calc(band);
}

void CBiquadChain::SetType(int iChannel, int iBand, long lType, bool bCalc)
{
    ForEach(iChannel, iBand, [&](TBand& band) {
        band.m_lType = lType;
        // A scale left by a first-order section of SetQ_VariButtN would shift the corner of the
        // new type.
        band.m_dFreqScale = 1.0;
        if (bCalc)
            Calc(band);
    });
}

void CBiquadChain::SetFrequency(int iChannel, int iBand, float fHz, bool bCalc)
{
    ForEach(iChannel, iBand, [&](TBand& band) {
        band.m_dFreq = fHz;
        if (bCalc)
            Calc(band);
    });
}

void CBiquadChain::SetQ(int iChannel, int iBand, float fQ, float fAttenuation, bool bCalc)
{
    const TPrototype proto = PrototypeForQ(fQ, fAttenuation);
    ForEach(iChannel, iBand, [&](TBand& band) { band.m_dQ = fQ; });
    SetAiBi(iChannel, iBand, float(proto.ai), float(proto.bi), bCalc);
}

void CBiquadChain::SetQi(int iChannel, int iBand, float fQ, float fRatio, bool bCalc)
{
    const TPrototype proto = PrototypeForPoles(fQ, fRatio);
    SetAiBi(iChannel, iBand, float(proto.ai), float(proto.bi), bCalc);
}

void CBiquadChain::SetAiBi(int iChannel, int iBand, float ai, float bi, bool bCalc)
{
    ForEach(iChannel, iBand, [&](TBand& band) {
        band.m_dAi = ai;
        band.m_dBi = bi;
        band.m_dFreqScale = 1.0;
        if (bCalc)
            Calc(band);
    });
}

// The result depends on the type the band has now, so SetType comes first; called afterwards, it
// would also undo the frequency scale.
void CBiquadChain::SetQ_VariButtN(int iChannel, int iBand, float fResonance, int iOrder, int iSection, bool bCalc)
{
    TButterworthSection section;
    const bool bFound = MorphedButterworth(fResonance, iOrder, iSection, section);
    ForEach(iChannel, iBand, [&](TBand& band) {
        const long lType = band.m_lType;
        const bool bLowPass = lType == eBQLowPass || lType == eBQLowPass1;
        const bool bHighPass = lType == eBQHighPass || lType == eBQHighPass1;
        // Without a matching section, or with a first-order one for a type other than a low or
        // high pass, the band keeps its type and prototype and is not designed here, whatever
        // bCalc says.
        if (!bFound || (section.m_bFirstOrder && !bLowPass && !bHighPass)) {
            band.m_dFreqScale = 1.0;
            return;
        }
        if (section.m_bFirstOrder) { // moves the corner to where the gain at the frequency is right
            band.m_dFreqScale = section.FrequencyScale(bLowPass);
            band.m_lType = bLowPass ? eBQLowPass1 : eBQHighPass1;
        } else {
            band.m_dFreqScale = 1.0;
            band.m_dAi = section.m_Proto.ai;
            band.m_dBi = section.m_Proto.bi;
            // Turns a first-order type left by an earlier call back into the second-order one.
            if (bLowPass || bHighPass)
                band.m_lType = bLowPass ? eBQLowPass : eBQHighPass;
        }
        if (bCalc)
            Calc(band);
    });
}

void CBiquadChain::SetGain(int iChannel, int iBand, float fGain, bool bCalc)
{
    ForEach(iChannel, iBand, [&](TBand& band) {
        band.m_dGain = fGain > 0.999f && fGain < 1.001f ? 1.0 : double(fGain);
        if (bCalc)
            Calc(band);
    });
}

void CBiquadChain::SetGaindB(int iChannel, int iBand, float fdB, bool bCalc)
{
    ForEach(iChannel, iBand, [&](TBand& band) {
        // Minus infinity is limited, too
        band.m_dGaindB = std::abs(fdB) < 0.001f ? 0.0 : std::clamp(double(fdB), -140.0, 140.0);
        if (bCalc)
            Calc(band);
    });
}

void CBiquadChain::SetActive(int iChannel, int iBand, bool bOn, bool bCalc)
{
    ForEach(iChannel, iBand, [&](TBand& band) {
        band.m_bActive = bOn;
        if (bCalc)
            Calc(band);
    });
}

void CBiquadChain::SetGlideTime(int iChannel, int iBand, float fMilliseconds)
{
    const long lGlide = long(0.001f * fMilliseconds * m_pProcData.m_fFs);
    ForEach(iChannel, iBand, [&](TBand& band) { band.m_lGlide = lGlide; });
}

void CBiquadChain::Prime(float fValue, int iChannel, int iBand)
{
    ForEach(iChannel, iBand, [&](TBand& band) {
        if (band.m_lType != eBQHighPass)
            return;
        // For a constant input a high pass settles at an output of 0, so no feedback reaches the
        // states and they follow from the b coefficients alone. These are those of the last
        // design, so the band must be designed first.
        band.m_dPrime1 = fValue * (band.m_dB1 + band.m_dB2);
        band.m_dPrime2 = fValue * band.m_dB2;
    });
    // Comes last: a block that starts in between would otherwise use up the reset before the
    // values are there.
    Reset();
}

void CBiquadChain::SetTransposed(bool bTransposed)
{
    if (bTransposed != m_bTransposed)
        Reset();
    m_bTransposed = bTransposed;
}

void CBiquadChain::SetNumChannels(int iChannels)
{
    if (iChannels >= 0 && iChannels <= m_lNumChannels)
        m_lNumActiveChannels = iChannels;
}

void CBiquadChain::TickleMemory()
{
    TickleMemoryRange(m_vBands.data(), m_vBands.size() * sizeof(TBand));
}

double CBiquadChain::GetFrequency(int iChannel, int iBand)
{
    const TBand* pBand = Find(iChannel, iBand);
    return pBand ? pBand->m_dFreq.Get() : -1.0;
}

bool CBiquadChain::Active(int iChannel, int iBand)
{
    const TBand* pBand = Find(iChannel, iBand);
    return pBand && pBand->m_bActive;
}

long CBiquadChain::NumActive() const
{
    return std::count_if(m_vBands.begin(), m_vBands.end(),
                         [](const TBand& band) { return band.m_bActive && band.m_dGaindB != 0.0; });
}

float CBiquadChain::GortzelMagnitude(int iChannel, int iBand)
{
    const TBand* pBand = Find(iChannel, iBand);
    if (!pBand)
        return 0.0f;
    // The states of the first channel. The squared magnitude cannot be negative while |m_dA1| is
    // at most 2, but rounding can push it just below 0, where the root would give NaN.
    const double z1 = pBand->m_vZ1[0], z2 = pBand->m_vZ2[0];
    return float(std::sqrt(std::max(0.0, z1 * z1 + z2 * z2 - z1 * z2 * pBand->m_dA1)));
}

int CBiquadChain::GetAiBiLP2BP(float ai, float bi, float fBandwidth, float& ai1, float& bi1, float& ai2, float& bi2,
                               float& fGain) const
{
    // A first-order prototype gives one section: with ai = 1 and fBandwidth = 0.5, ai1 and fGain
    // become 0.5 and bi1 is 1.
    if (bi == 0.0f) {
        ai1 = fGain = fBandwidth / ai;
        bi1 = 1.0f;
        ai2 = bi2 = 0.0f;
        return 1;
    }
    using C = std::complex<double>;
    // Poles of 1 / (1 + ai s + bi s^2). Replacing s by (s + 1 / s) / fBandwidth turns each pole p
    // into the two roots of s^2 - 2 u s + 1 with u = fBandwidth * p / 2, which are u + r and u -
    // r.
    const C mid = -ai / (2.0 * bi), half = std::sqrt(C(double(ai) * ai / (4.0 * bi * bi) - 1.0 / bi));
    const C u1 = 0.5 * fBandwidth * (mid + half), u2 = 0.5 * fBandwidth * (mid - half); // the prototype's poles
    const C r1 = std::sqrt(u1 * u1 - 1.0), r2 = std::sqrt(u2 * u2 - 1.0);
    // Multiplies (1 - s / z1) (1 - s / z2) out into 1 + a s + b s^2. For a conjugate pair of
    // prototype poles, z1 and z2 are conjugates as well and the imaginary parts cancel.
    const auto Section = [](C z1, C z2, float& a, float& b) {
        a = float((-(z1 + z2) / (z1 * z2)).real());
        b = float((1.0 / (z1 * z2)).real());
    };
    Section(u1 + r1, u2 + r2, ai1, bi1);
    Section(u1 - r1, u2 - r2, ai2, bi2);
    fGain = fBandwidth * fBandwidth;
    return 2;
}
}
