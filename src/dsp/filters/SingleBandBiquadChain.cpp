/*
 * Plays one EQ band out of a chain that holds separate bands for all five shapes. Every setter
 * stores its value and then calls UpdateCut, UpdateShape or both; each of these returns unless the
 * current mode is its own, so at most one reaches the chain. Because the values are stored, a
 * shape selected later starts with the latest settings.
 */
#include "dsp/filters/SingleBandBiquadChain.h"

inline namespace vxdsp {

using namespace SingleBandBiquadChain;

// Each shape has bands of its own, so that a change of shape fades from one to the other
static constexpr struct { int m_iFirst, m_iCount; long m_lType; } kShapes[] = {
    { 0, 4, eBQHighPass },                              // eLowCut
    { 4, 1, eBQLowShelf2 },
    { 5, 1, eBQPeak },
    { 6, 1, eBQHighShelf2 },
    { 7, 4, eBQLowPass },                               // eHighCut
};
// The sum of the counts above: 4 + 1 + 1 + 1 + 4. The first indices must follow on from each other
// without overlap.
static constexpr int kNumBands = 11;

CSingleBandBiquadChain::CSingleBandBiquadChain(int iChannels, CProcData& procData, bool bInterpolate, bool bPerChannel)
    : m_Chain(iChannels, kNumBands, procData, bInterpolate, bPerChannel)
{
    m_Chain.SetDoublePrecision(true);
    for (int b = 0; b < kNumBands; ++b)
        m_Chain.SetGlideTime(-1, b, 20.0f);
    // Mode -1 selects no shape: it gives every band its type and leaves all of them off.
    SetFilterMode(Mode(-1));
}

void CSingleBandBiquadChain::SetFilterMode(Mode eMode)
{
    m_eMode = eMode;
    for (const auto& shape : kShapes)
        for (int b = shape.m_iFirst; b < shape.m_iFirst + shape.m_iCount; ++b) {
            // Every shape is switched off first, so that the previous one cannot go on beside the
            // new one.
            m_Chain.SetActive(-1, b, false, false);
            m_Chain.SetType(-1, b, shape.m_lType, true);
        }
    if (IsCut())
        UpdateCut();
    else if (IsShelfOrPeak()) {
        UpdateShape();
        m_Chain.SetActive(-1, kShapes[eMode].m_iFirst, true, false);
    }
}

// The cuts take one second-order section for every two orders
void CSingleBandBiquadChain::UpdateCut()
{
    // Any other order, such as the initial 0, leaves the sections as they are, so a cut stays off
    // until its order is set.
    const bool bKnownOrder = (m_iOrder >= 1 && m_iOrder <= 4) || m_iOrder == 6 || m_iOrder == 8;
    if (!m_bActive || !IsCut() || !bKnownOrder)
        return;
    // Rounded up, so that odd orders get a section for the last pole: order 3 takes 2 sections,
    // order 8 all 4.
    const int iFirst = kShapes[m_eMode].m_iFirst, iSections = (m_iOrder + 1) / 2;
    for (int s = 0; s < 4; ++s) {
        if (s < iSections) {
            m_Chain.SetFrequency(-1, iFirst + s, m_fFrequency, false);
            m_Chain.SetQ_VariButtN(-1, iFirst + s, m_fQ, m_iOrder, s + 1, true);
        }
        // Sections past the count are switched off, as three of them are when the order falls from
        // 8 to 2.
        m_Chain.SetActive(-1, iFirst + s, s < iSections, false);
    }
}

void CSingleBandBiquadChain::UpdateShape()
{
    if (!IsShelfOrPeak())
        return;
    const int iBand = kShapes[m_eMode].m_iFirst;
    m_Chain.SetFrequency(-1, iBand, m_fFrequency, false);
    // The two Q values are stored apart, so a change of the peak's Q does not alter a shelf.
    m_Chain.SetQ(-1, iBand, m_eMode == ePeak ? m_fQ : m_fShelfQ, -3.0f, false);
    m_Chain.SetGaindB(-1, iBand, m_fGaindB, true);
}

void CSingleBandBiquadChain::SetFrequency(float fHz)
{
    m_fFrequency = fHz;
    UpdateCut();
    UpdateShape();
}

void CSingleBandBiquadChain::SetOrder(int iOrder)
{
    m_iOrder = iOrder;
    UpdateCut();
}

void CSingleBandBiquadChain::SetQ(float fQ)
{
    m_fQ = fQ;
    UpdateCut();
    UpdateShape();
}

void CSingleBandBiquadChain::SetShelfQ(float fQ)
{
    m_fShelfQ = fQ;
    UpdateShape();
}

void CSingleBandBiquadChain::SetGain(float fdB)
{
    m_fGaindB = fdB;
    UpdateShape();
}

void CSingleBandBiquadChain::SetActive(bool bOn)
{
    m_bActive = bOn;
    if (IsShelfOrPeak())
        m_Chain.SetActive(-1, kShapes[m_eMode].m_iFirst, bOn, false);
    else if (IsCut() && bOn)
        UpdateCut();
    else if (IsCut())
        for (int s = 0; s < 4; ++s)
            m_Chain.SetActive(-1, kShapes[m_eMode].m_iFirst + s, false, false);
}

CSingleBandBiquadChainFX::CSingleBandBiquadChainFX(float fFs, long lChannels, long lMaxFrames, bool bPerChannel)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, lMaxFrames), m_ProcData(lMaxFrames, fFs, 0.0004f),
      m_Chain(int(lChannels), m_ProcData, true, bPerChannel)
{}

long CSingleBandBiquadChainFX::OnProcess(TProcessInfo* pInfo)
{
    Node_Processing(pInfo, m_ProcData, m_Chain);
    return 0;
}
}
