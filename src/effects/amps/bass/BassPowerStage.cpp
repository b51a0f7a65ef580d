/*
 * Plays the signal through a tube power amplifier and then a filter that depends on amplifier and
 * cabinet. Gliding trims stand before and behind the amplifier, and the first one also copies the
 * input to the output buffers, where the rest works in place. The setters only change targets and
 * curves.
 */
#include "effects/amps/bass/BassPowerStage.h"
#include "effects/amps/bass/PowerToCabinet.h"
#include "framework/Interpolator.h"
#include <algorithm>

inline namespace vxdsp {

CBassPowerStage::CBassPowerStage(float fFs, long lChannels, CBasicFXHost* pHost, long lMaxFrames)
    : CBasicFX(fFs, lChannels, lChannels, pHost, lMaxFrames), m_Amp(fFs, lChannels, lMaxFrames, 4, 7),
      m_ToCabinet(fFs, lChannels, pHost, lMaxFrames, long(128.0f * std::max(fFs / 48000.0f, 1.0f))),
      m_In(CGlide::Frames(20.0f, fFs), 1.0f), m_Out(CGlide::Frames(20.0f, fFs), 1.0f)
{
    m_ToCabinet.SetAutoScaleRange(50.0f, 500.0f);
    // With lAmp 0 and lCabinet 0 this loads the first curve at full amount.
    SetCabinet(0, 0, 1.0f); // makes the curves here and not while it plays
}

void CBassPowerStage::SetTrims(float fIn, float fOut)
{
    m_In.Set(fIn);
    m_Out.Set(fOut);
}

// lAmp, 0 to 2, picks a row unchecked. For row 1 at knob 5 that means -24 dB, a drive of 18.3 and
// 2 dB.
void CBassPowerStage::SetMaster(long lAmp, float fKnob)
{
    // Over the knob: dB into the tubes, drive between them, dB behind them
    static constexpr float kKnob[] = { 0.0f, 2.5f, 5.0f, 7.5f, 10.0f };
    static constexpr struct
    {
        float m_aDrive[5], m_aInterstage[5], m_aPost[5];
    } kAmps[] = {
        { { -44, -16, -11, -4, 0 }, { 1.1f, 1.6f, 2.0f, 3.7f, 5.0f }, { -2.5f, -2.5f, -2.5f, -2.5f, -2.5f } },
        { { -60, -30, -24, -15, -3 }, { 18.3f, 18.3f, 18.3f, 10, 4 }, { 2, 2, 2, 3, 6 } },
        { { -32, -18, -6, -3, -1.5f }, { 2, 2, 2, 3, 5 }, { -2.5f, -2.5f, -2.5f, -2.5f, -2.5f } },
    };
    const auto Value = [=](const float(&values)[5]) {
        return CInterpolator::GetInterpolatedValue(kKnob, values, 5, fKnob);
    };
    m_Amp.Amp().SetDrive(Value(kAmps[lAmp].m_aDrive));
    m_Amp.Amp().SetInterstageDrive(Value(kAmps[lAmp].m_aInterstage));
    m_Amp.Amp().SetPostDrive(Value(kAmps[lAmp].m_aPost));
}

void CBassPowerStage::SetCabinet(long lAmp, long lCabinet, float fAmount)
{
    // Numbers each pair of amplifier and cabinet, so that a curve is loaded only when the pair
    // changes: amplifier 1 with cabinet 2 is 5. Cabinets have to stay within 0 to 2, or two pairs
    // would share a number. A negative one sets the amount to 0 and keeps the curve, so a return
    // to the same pair needs only the amount.
    const long lCurve = lCabinet < 0 ? m_lCurve : 3 * lAmp + lCabinet; // without a cabinet the last curve stays
    if (lCabinet < 0)
        fAmount = 0.0f;
    if (lCurve != m_lCurve && lCurve >= 0) {
        const TPowerToCabinet curve = PowerToCabinet(lAmp, lCabinet);
        m_ToCabinet.SetMagResponse(long(curve.m_Freqs.size()), const_cast<float*>(curve.m_Freqs.data()),
                                   const_cast<float*>(curve.m_Magnitudes.data()), 1);
    }
    if (fAmount != m_fAmount)
        m_ToCabinet.SetApplyAmount(fAmount, true);
    m_lCurve = lCurve;
    m_fAmount = fAmount;
}

void CBassPowerStage::Reset()
{
    m_Amp.Reset();
    m_ToCabinet.Reset();
    m_In.Jump();
    m_Out.Jump();
}

long CBassPowerStage::OnProcess(TProcessInfo* pInfo)
{
    TProcessInfo inPlace(pInfo->m_lPosition, pInfo->m_lFrames, pInfo->m_ppOutputs, pInfo->m_ppOutputs);
    // Taken once per block, so that all channels follow the same ramp.
    const TRamp in = m_In.Next(pInfo->m_lFrames), out = m_Out.Next(pInfo->m_lFrames);
    for (long c = 0; c < m_lNumOutputs; ++c)
        in.Scale(pInfo->m_ppInputs[c], pInfo->m_ppOutputs[c], pInfo->m_lFrames);
    m_Amp.Process(&inPlace);
    for (long c = 0; c < m_lNumOutputs; ++c)
        out.Scale(pInfo->m_ppOutputs[c], pInfo->m_ppOutputs[c], pInfo->m_lFrames);
    m_ToCabinet.Process(&inPlace);
    return pInfo->m_lFrames;
}
}
