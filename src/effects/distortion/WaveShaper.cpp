#include "effects/distortion/WaveShaper.h"
#include "effects/distortion/WaveShaperCurves.h"
#include <algorithm>

template <class F> auto CWaveShaper::WithCurve(eWSType eType, F&& f)
{
    switch (eType) {
    case kSine: return f(CWSCoreSine());
    case kLinCube: return f(CWSCoreLinCube());
    case kTube: return f(CWSCoreTube());
    case kSine2: return f(CWSCoreSine2());
    case kSquared: return f(CWSCoreSquared());
    case kDiode: return f(CWSCoreDiode());
    case k5thSoftClip: return f(CWSCore5thSuperSoft());
    case k9thSoftClip: return f(CWSCore9thSuperSoft());
    case k13thSoftClip: return f(CWSCore13thSuperSoft());
    case kZestTube: return f(CWSCoreZestTube());
    case kZestMech: return f(CWSCoreZestMech());
    case kZestBit: return f(CWSCoreZestBit());
    case kZestBit2: return f(CWSCoreZestBit2());
    case kOff:
    case kLinear: return f(CWSCoreLinear());
    case kOverdrive: return f(CWSCoreOverdrive());
    case kVariKnee: return f(CWSLogExpKnee());
    case kQuantec: return f(CWSQuantec());
    default: return f(CWaveShaperCore());
    }
}

static float GainOfScale(float fScale)
{
    const float f = std::max(fScale + 1.0f, 0.1f);
    return f * f * f;
}

float CWaveShaper::Evaluate(eWSType eType, float x, float fGain, float fShape)
{
    return WithCurve(eType, [=](auto curve) {
        curve.Set(curve.MapGain(GainOfScale(fGain)), curve.MapShape(ClipToOne(fShape)));
        return curve(x) - curve(0.0f);
    });
}

void CWaveShaper::SetInput(long lChannel, float* pBuffer)
{
    if (lChannel == 0 || lChannel == 1)
        m_apIn[lChannel] = pBuffer ? pBuffer : m_pNullBuf;
}
void CWaveShaper::SetOutput(long lChannel, float* pBuffer)
{
    if (lChannel != 0 && lChannel != 1)
        return;
    m_apOut[lChannel] = pBuffer ? pBuffer : m_pDummyBuf;
    if (lChannel == 1)
        m_lChannels = pBuffer ? 2 : 1;
}
void CWaveShaper::SetModulation(long lIndex, float* pBuffer)
{
    if (lIndex == 0 || lIndex == 1)
        m_apMod[lIndex] = pBuffer;
}

void CWaveShaper::SetOversampling(long lFactor)
{
    m_lOversampling = lFactor > 1 ? 2 : 1;
    m_pOversampler =
        m_lOversampling > 1 ? std::make_unique<TOversampler>(m_lFIRLength, m_pProcData.m_lMaxFrames) : nullptr;
}
void CWaveShaper::SetOVFIRLength(long lTaps)
{
    m_lFIRLength = std::clamp(lTaps, 4L, 16L);
    CalcOVFIRCoeffs();
}

// The curve's output for silence is taken away, and what goes in at the reference level comes out as large
template <class C> CWaveShaper::TState CWaveShaper::Target(const C&, float fGain, float fShape, float fDry, float fWet)
{
    TState state{ C::MapGain(fGain), C::MapShape(fShape), m_State.m_fOffset, m_State.m_fComp, fDry, fWet };
    const float fLevel = C::kUsesReferenceLevel ? std::abs(float(m_fReferenceLevel)) : 0.05f, fAmount = m_fCompAmount;
    const TKey key{ state.m_fGain, state.m_fShape, fLevel, fAmount };
    if (key == m_Measured)
        return state;
    m_Measured = key;
    C curve;
    curve.Set(state.m_fGain, state.m_fShape);
    state.m_fOffset = curve(0.0f);
    const float fSwing = std::abs(curve(fLevel) - curve(-fLevel));
    state.m_fComp = fSwing > 0.0f && fLevel > 0.0f ? std::pow(2.0f * fLevel / fSwing, fAmount) : 1.0f;
    return state;
}

template <class C>
void CWaveShaper::Render(C curve, const float* pIn, float* pOut, long lFrames, long lStride, const TState& from,
                         const TState& to) const
{
    const auto Run = [&](auto shape) {
        for (int i = 0; i < int(lFrames); ++i) // lanes turn an int into a float, but not a long
            pOut[i * lStride] = shape(pIn[i * lStride], float(i + 1));
    };
    if (from.m_fGain == to.m_fGain && from.m_fShape == to.m_fShape && from.m_fDry == to.m_fDry &&
        from.m_fWet == to.m_fWet && from.m_fComp == to.m_fComp) {
        curve.Set(to.m_fGain, to.m_fShape);
        const float fWet = to.m_fWet * to.m_fComp, fOffset = to.m_fOffset, fDry = to.m_fDry;
        return Run([=](float x, float) { return fDry * x + fWet * (curve(x) - fOffset); });
    }
    const float fStep = 1.0f / float(lFrames);
    const auto Between = [=](float a, float b, float i) { return a + (b - a) * fStep * i; };
    curve.Set(from.m_fGain, from.m_fShape); // some curves need long for a new shape, but not for the same one
    Run([=](float x, float i) {
        C here = curve;
        here.Set(Between(from.m_fGain, to.m_fGain, i), Between(from.m_fShape, to.m_fShape, i));
        return Between(from.m_fDry, to.m_fDry, i) * x + Between(from.m_fWet * from.m_fComp, to.m_fWet * to.m_fComp, i) *
                                                            (here(x) - Between(from.m_fOffset, to.m_fOffset, i));
    });
}

void CWaveShaper::RunOversampled(long lFrom, long lFrames, long lStride, long lChannels, const TState& from,
                                 const TState& to)
{
    TOversampler& over = *m_pOversampler;
    float* apHigh[2] = { over.m_vHigh.data(), over.m_vHigh.data() + 2 * m_pProcData.m_lMaxFrames };
    float* apLow[2] = { over.m_vLow.data(), over.m_vLow.data() + m_pProcData.m_lMaxFrames };
    for (long c = 0; c < lChannels; ++c)
        for (long i = 0; i < lFrames; ++i)
            apLow[c][i] = m_apIn[c][lFrom + i * lStride];
    over.m_Sampler.UpSampleBuffers(int(lChannels), int(lFrames), apLow, apHigh);
    TState wetFrom = from, wetTo = to;
    wetFrom.m_fDry = wetTo.m_fDry = 0.0f;
    WithCurve(m_eRunning, [&](auto curve) {
        for (long c = 0; c < lChannels; ++c)
            Render(curve, apHigh[c], apHigh[c], 2 * lFrames, 1, wetFrom, wetTo);
    });
    const long lDelay = GetLatency();
    const float fDryStep = (to.m_fDry - from.m_fDry) / float(lFrames);
    for (long c = 0; c < lChannels; ++c) {
        float* const pDry = over.m_aafDry[c];
        for (long i = 0; i < lFrames; ++i) { // the dry signal leaves as late as the other
            const float x = pDry[0];
            std::copy(pDry + 1, pDry + lDelay, pDry);
            pDry[lDelay - 1] = apLow[c][i];
            apLow[c][i] = x * (from.m_fDry + fDryStep * float(i + 1));
        }
    }
    float* apWet[2] = { over.m_vWet.data(), over.m_vWet.data() + m_pProcData.m_lMaxFrames };
    over.m_Sampler.DownSampleBuffers(int(lChannels), int(2 * lFrames), apHigh, apWet);
    for (long c = 0; c < lChannels; ++c)
        for (long i = 0; i < lFrames; ++i)
            m_apOut[c][lFrom + i * lStride] = apWet[c][i] + apLow[c][i];
}

void CWaveShaper::Process(long lStride, long lOffset, ICGen** ppNodes)
{
    if (!GetUsed())
        return;
    const long lFrames = m_pProcData.m_lFrames, lBlock = m_pProcData.m_lControlBlockSize, lChannels = m_lChannels;
    lOffset = RunGroup(lStride, lOffset, ppNodes, lStride == 1 ? lFrames : 1);
    if (lFrames < 1)
        return;
    const eWSType eType = m_eType;
    const float fDry = m_fDryScale, fWet = m_fWetScale;
    bool bJump = m_bReset.Exchange(false);
    if (bJump && m_pOversampler) {
        m_pOversampler->m_Sampler.Reset();
        std::fill_n(m_pOversampler->m_aafDry[0], 32, 0.0f);
    }
    if (eType != m_eRunning) {
        m_eRunning = eType;
        m_State = { 1.0f, 0.0f, 0.0f, 1.0f, fDry, fWet };
        m_Measured = {};
    }
    if (eType == kOff) {
        for (long c = 0; c < lChannels; ++c)
            for (long i = 0; m_apIn[c] != m_apOut[c] && i < lFrames; ++i)
                m_apOut[c][lOffset + i * lStride] = m_apIn[c][lOffset + i * lStride];
        return;
    }

    // In a group that lies node behind node every one has its own stretch of modulation
    const long lModOffset = lStride == 1 ? lOffset / lFrames * (lFrames / lBlock + 1) : lOffset;
    if (bJump) {
        m_State.m_fDry = fDry;
        m_State.m_fWet = fWet;
    }
    const float fStartDry = m_State.m_fDry, fStartWet = m_State.m_fWet;
    for (long lStart = 0, k = 0; lStart < lFrames; lStart += lBlock, ++k) {
        const long n = std::min(lBlock, lFrames - lStart), lMod = lModOffset + k * lStride;
        const float fGain = GainOfScale(m_fInputScale + (m_apMod[0] ? m_apMod[0][lMod] : 0.0f)),
                    fPart = float(lStart + n) / float(lFrames);
        const float fShape = ClipToOne(m_fShape + (m_apMod[1] ? m_apMod[1][lMod] : 0.0f));
        WithCurve(eType, [&](auto curve) {
            const TState to = Target(curve, fGain, fShape, fStartDry + (fDry - fStartDry) * fPart,
                                     fStartWet + (fWet - fStartWet) * fPart);
            if (bJump)
                m_State = to;
            bJump = false;
            const long lFrom = lOffset + lStart * lStride;
            if (m_pOversampler)
                RunOversampled(lFrom, n, lStride, lChannels, m_State, to);
            else
                for (long c = 0; c < lChannels; ++c)
                    Render(curve, m_apIn[c] + lFrom, m_apOut[c] + lFrom, n, lStride, m_State, to);
            m_State = to;
        });
    }
}
