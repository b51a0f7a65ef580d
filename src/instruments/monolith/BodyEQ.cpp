/*
 * Filters a signal in place through a chain of biquad bands and then a convolution, both set from
 * a model number and four tweaks. SetModel and SetTweak only store a value and request a design;
 * Design later reads the stored values, sets the bands and loads the response if the model is a
 * different one. GetGraphData draws the same settings, with the biquads' own response and a second
 * convolution filter.
 */
#include "instruments/monolith/BodyEQ.h"
#include "dsp/Units.h"
#include <algorithm>
#include <cmath>
#include <utility>

inline namespace vxdsp {

static constexpr int kBodyBands = 8, kRumble = 8; // the last band is a high-pass against rumble
static constexpr float kFadeMs = 10.0f;

// The result sizes both convolution filters, so that each model's response fits, and is part of
// the tail.
static long Longest(TBodyResponses const& responses)
{
    size_t u = 0;
    for (TBodyResponse const& r : responses)
        u = std::max(u, r.m_v.size());
    return long(u);
}

// Shared by the playing filter and the one for the graph, so that the curve is scaled like the
// sound.
static void SetUp(CFIRFilter& filter)
{
    filter.SetAutoScaleMode(CFIRFilter::kAverage);
    filter.SetAutoScaleRange(50.0f, 15000.0f);
    filter.SetAutoScaleSmoothing(12.0f);
}

CBodyEQ::CBodyEQ(CProcData& procData, long lChannels)
    : CGenXFade(procData, int(lChannels), int(lChannels), nullptr, kFadeMs, kFadeMs),
      m_pResponses(GetBodyResponses(procData.m_fFs)), m_lLongest(Longest(*m_pResponses)),
      m_Formants(int(lChannels), kBodyBands + 1, procData, true, false),
      m_Response(procData, CFIRFilter::kOneForAll, lChannels, lChannels, m_lLongest)
{
    SetUp(m_Response);
    // Design only touches the bands below kRumble, so these settings hold for every model.
    m_Formants.SetType(-1, kRumble, eBQHighPass, false);
    m_Formants.SetFrequency(-1, kRumble, 20.0f, false);
    m_Formants.SetQ(-1, kRumble, 0.707f, -3.0f, true);
    for (int i = 0; i < kBodyBands; ++i)
        m_Formants.SetGlideTime(-1, i, kFadeMs);
    auto afFrequencies = GetGraphFrequencies();
    m_Formants.FillResponseLUT(kGraphPoints, afFrequencies.data(), m_adGraphTable);
    m_Design.Request();
}

// ---- The sound

void CBodyEQ::OnSetOutput(long lIndex, float* pBuffer)
{
    // The formants write into this buffer, and the response reads and overwrites it. OnProcess
    // must therefore run them in this order.
    m_Formants.SetOutput(lIndex, pBuffer);
    m_Response.SetInput(lIndex, pBuffer);
    m_Response.SetOutput(lIndex, pBuffer);
}

void CBodyEQ::OnReset()
{
    m_Design.FinishOffline();
    m_Formants.Reset();
    m_Response.Reset();
}

void CBodyEQ::OnProcess()
{
    m_Design.FinishOffline();
    m_Formants.Process();
    m_Response.Process();
}

// ---- Settings

long CBodyEQ::SetModel(long lModel)
{
    if (lModel < 0 || lModel >= kBodyModels)
        return m_lModel;
    const long lBefore = m_lModel.Exchange(lModel);
    // Requested after the new value is stored, so that the design finds it.
    m_Design.Request();
    return lBefore;
}

void CBodyEQ::SetTweak(long lWhich, float fValue)
{
    if (lWhich < 1 || lWhich > 4)
        return;
    m_afTweaks[lWhich - 1] = fValue;
    m_Design.Request();
}

void CBodyEQ::SetUsed(bool bUsed)
{
    CGenXFade::SetUsed(bUsed);
    // Kept for GetGraphData, which draws a flat line while this is off.
    m_bOn = bUsed;
    m_bGraphChanged = true;
}

void CBodyEQ::DesignBand(int iBand, TBodyBand const& band)
{
    // A band without a type keeps its old settings and is only switched off. One with a type gets
    // its settings before it is switched on.
    if (band.m_lType >= 0) {
        m_Formants.SetType(-1, iBand, band.m_lType, false);
        m_Formants.SetFrequency(-1, iBand, band.m_fFreq, false);
        m_Formants.SetQ(-1, iBand, band.m_fQ, -3.0f, false);
        m_Formants.SetGaindB(-1, iBand, band.m_fGain, true);
    }
    m_Formants.SetActive(-1, iBand, band.m_lType >= 0, false);
}

void CBodyEQ::Design()
{
    const long lModel = m_lModel;
    const float t0 = m_afTweaks[0], t1 = m_afTweaks[1], t2 = m_afTweaks[2], t3 = m_afTweaks[3];
    TBodyBand aBands[kBodyBands];
    if (lModel == 0) {
        aBands[0] = { eBQLowShelf1, 80.0f, 1.0f, 24.0f * t0 };
        // The middle frequency runs from 100 Hz to 10 kHz. At the default t3 of 0.69 it is 1000 *
        // 10^0.38, about 2400 Hz.
        aBands[1] = { eBQPeak, 1000.0f * std::pow(10.0f, 2.0f * t3 - 1.0f), 1.0f, 24.0f * t1 };
        aBands[2] = { eBQHighShelf1, 12000.0f, 1.0f, 24.0f * t2 };
    } else {
        // The six formants go to bands 1 to 6. Bands 0 and 7 keep type -1 and are switched off
        // below.
        std::copy(std::begin(kBodies[lModel].m_aBands), std::end(kBodies[lModel].m_aBands), aBands + 1);
        for (TBodyBand& band : aBands) {
            if (band.m_lType < 0)
                continue;
            // Stretching pivots on 1 kHz: with t1 = 0 and t2 = 1, 500 Hz becomes 250 Hz, 2000 Hz
            // becomes 4000 Hz and 1000 Hz stays. The upper limit keeps bands below half the sample
            // rate.
            band.m_fFreq = std::clamp(std::pow(10.0f, t1) * band.m_fFreq * std::pow(0.001f * band.m_fFreq, t2), 10.0f,
                                      0.4f * m_pProcData.m_fFs);
            // A negative strength turns the gains around, but shelves only by half: at t0 = -1 a
            // peak of 12 dB becomes -12 dB, a shelf of -11 dB becomes 5.5 dB.
            band.m_fGain *= band.m_lType == eBQPeak || t0 >= 0.0f ? t0 : 0.5f * t0;
        }
    }
    for (int i = 0; i < kBodyBands; ++i)
        DesignBand(i, aBands[i]);
    ++m_Response.m_lUpdateLock; // length, mix and response belong together
    // A mere tweak passes -1, so the response isn't loaded again. m_lLoaded starts at -1, so the
    // first design does load one.
    Load(m_Response, std::exchange(m_lLoaded, lModel) == lModel ? -1 : lModel, t3);
    --m_Response.m_lUpdateLock;
    m_bGraphChanged = true;
}

// fAmount up to 0.25 fades the response in, above that makes it longer. lModel -1: keeps the response.
void CBodyEQ::Load(CFIRFilter& filter, long lModel, float fAmount)
{
    if (m_lModel != 0) {
        filter.SetRelLength(std::max(fAmount, 0.2f));
        // An amount of 0.1 gives a mix of 0.4 at length 0.2; 0.69 gives a full mix at length 0.69.
        filter.SetMix(fAmount > 0.25f ? 1.0f : 4.0f * fAmount);
    }
    if (lModel < 0)
        return;
    TBodyResponse const& response = (*m_pResponses)[lModel];
    filter.SetIR(0, 0, long(response.m_v.size()), response.m_lPeak, response.m_v.data(), 1.0f);
}

// ---- The graph

std::array<float, CBodyEQ::kGraphPoints> const& CBodyEQ::GetGraphFrequencies()
{
    static const auto s_af = [] {
        std::array<float, kGraphPoints> af;
        // There are 33 points per decade: point 0 is 20 Hz, point 33 is 200 Hz and point 99 is 20
        // kHz.
        for (size_t i = 0; i < af.size(); ++i)
            af[i] = 20.0f * std::pow(10.0f, float(i) / 33.0f);
        return af;
    }();
    return s_af;
}

long CBodyEQ::GetGraphData(float* pdB)
{
    // Cleared before the settings are read, so a design that ends while this runs marks the graph
    // as changed again.
    m_bGraphChanged = false;
    // Gains are linear until the last loop, and 1 stands for 0 dB. Each filter takes the curve so
    // far as input and writes it back; the rumble band is left out.
    std::fill_n(pdB, kGraphPoints, 1.0f);
    if (m_bOn) {
        for (int i = 0; i < kBodyBands; ++i)
            m_Formants.FrequencyResponse(0, i, pdB, pdB, m_adGraphTable, kGraphPoints);
        if (!m_pShown) {
            m_pShown = std::make_unique<CFIRFilter>(m_pProcData, CFIRFilter::kOneForAll, 1, 1, m_lLongest);
            SetUp(*m_pShown);
        }
        const long lModel = m_lModel;
        // m_lShown is separate from m_lLoaded because the two filters may hold different models at
        // a given moment.
        Load(*m_pShown, std::exchange(m_lShown, lModel) == lModel ? -1 : lModel, m_afTweaks[3]);
        auto afFrequencies = GetGraphFrequencies();
        m_pShown->FrequencyResponse(pdB, pdB, afFrequencies.data(), kGraphPoints);
    }
    for (long i = 0; i < kGraphPoints; ++i)
        pdB[i] = FastLinToDB(pdB[i]);
    return kGraphPoints;
}
}
