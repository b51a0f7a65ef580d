/*
 * Makes a stereo reverb usable as a processing node: it holds the buffer pointers, translates
 * parameters for m_Reverb and runs it after the node's group. Pointers that aren't set refer to
 * shared null and dummy buffers, so Process can pass them on without a check. Cuts and damping are
 * kept here as well, because m_Reverb takes them in sets while callers change one value at a time.
 * Modes write a whole row of a table to m_Reverb.
 */
#include "effects/reverb/network/SchroederReverb.h"
#include <stdexcept>

inline namespace vxdsp {

CSchroederReverb::CSchroederReverb(CProcData& procData, long lChannels, const TReverbLimits& limits)
    : CGen(procData), m_lChannels(lChannels), m_apIn{ m_pNullBuf, m_pNullBuf }, m_apOut{ m_pDummyBuf, m_pDummyBuf },
      m_Reverb(limits)
{
    // m_apIn and m_apOut hold two pointers, and the setters check the index only against
    // m_lChannels. With one channel the second pair stays on the null and dummy buffers.
    if (lChannels > 2)
        throw std::invalid_argument("CSchroederReverb: lNumChannels > 2");
    m_Reverb.SetDecayTime(0.5f);
    m_Reverb.SetPreDelay(1.0f);
    m_Reverb.SetSampleRate(procData.m_fFs);
}

// An index out of range is ignored, and a null pointer brings back the silent default. Only the
// pointer is kept, so the buffer must live until it is replaced.
void CSchroederReverb::SetInput(long lIndex, float* pBuffer)
{
    if (lIndex >= 0 && lIndex < m_lChannels)
        m_apIn[lIndex] = pBuffer ? pBuffer : m_pNullBuf;
}

void CSchroederReverb::SetOutput(long lIndex, float* pBuffer)
{
    if (lIndex >= 0 && lIndex < m_lChannels)
        m_apOut[lIndex] = pBuffer ? pBuffer : m_pDummyBuf;
}

void CSchroederReverb::Process(long lStride, long lCount, ICGen** ppNodes)
{
    RunGroup(lStride, lCount, ppNodes);
    // With m_lUsed at 0 the reverb isn't called, so its own state doesn't move on either.
    if (m_lUsed)
        m_Reverb.Process(m_apIn, m_apOut, long(m_pProcData.m_lFrames), 1);
}

void CSchroederReverb::SetMix(float fMix)
{
    // The dry sound never goes away: a mix of 0.4 gives 0.8 dry and 0.4 wet, a mix of 1 gives 0.5
    // and 1.
    m_Reverb.SetDry(1.0f - 0.5f * fMix);
    m_Reverb.SetWet(fMix);
}

void CSchroederReverb::SetCut(ECuts eCuts, int iHigh, float fHz)
{
    // The reference makes the new value stay in m_aaCuts, so the other cut of the pair is sent
    // again unchanged. iHigh must be 0 or 1.
    float(&aHz)[2] = m_aaCuts[eCuts];
    aHz[iHigh] = fHz;
    // Exactly 20 Hz and 20000 Hz mean off; 20.5 Hz already switches the low cut on.
    const bool bLow = aHz[0] != 20.0f, bHigh = aHz[1] != 20000.0f;
    if (eCuts == kEarly) {
        m_Reverb.SetEarlyFilterFreqs(aHz[0], aHz[1]);
        m_Reverb.SetEarlyFilterEnable(bLow, bHigh);
    } else if (eCuts == kLate) {
        m_Reverb.SetLateFilterFreqs(aHz[0], aHz[1]);
        m_Reverb.SetLateFilterEnable(bLow, bHigh);
    } else {
        m_Reverb.SetOutputEQFreqs(aHz[0], aHz[1]);
        m_Reverb.SetOutputEQEnable(bLow, bHigh);
    }
}

// fValue must be one of the five fields sent below, otherwise the change is stored but doesn't
// reach the reverb.
void CSchroederReverb::SetDamping(float& fValue, float f)
{
    fValue = f;
    m_Reverb.SetCrossoverAndDamping(m_fLowMidHz, m_fMidHighHz, m_fHigh, m_fMid, m_fLow);
}

namespace {
struct TReverbMode
{
    int m_iRoomType;
    float m_fSize, m_fAttack, m_fSpread, m_fDiffusion, m_fDensity, m_fPreDelay, m_fWidth, m_fModulation;
    float m_fLowCut, m_fHighCut; // Hz
    bool m_bLowCut, m_bHighCut;
    float m_fLowMidHz, m_fMidHighHz, m_fHigh, m_fMid, m_fLow; // crossovers, and decay of the bands
};
} // namespace
// The row number is the mode. A row too few would compile and leave zeros at the end. Rows without
// a low cut carry 20 Hz, the value that SetCut takes as off.
static constexpr TReverbMode kModes[kNumReverbModes] = {
    { 4,  0.6f,  0.0f,  0.29f, 0.22f, 0.49f, 0.0f,  0.32f, 0.12f, 402.0f, 3015.0f,  true,  true, 185.0f, 1983.0f,  0.95f, 3.0f,  0.7f  }, // Default
    { 11, 0.53f, 0.0f,  0.26f, 0.7f,  0.09f, 0.0f,  0.7f,  0.1f,  63.0f,  9876.0f,  true,  true, 308.0f, 10615.0f, 0.74f, 0.92f, 0.88f }, // Room
    { 6,  0.75f, 0.13f, 0.2f,  0.65f, 0.94f, 31.0f, 0.89f, 0.13f, 20.0f,  10023.0f, false, true, 430.0f, 6723.0f,  0.7f,  1.0f,  0.9f  }, // Hall
    { 4,  0.66f, 0.0f,  1.0f,  0.4f,  1.0f,  0.0f,  1.0f,  0.12f, 20.0f,  10481.0f, false, true, 874.0f, 4692.0f,  0.66f, 1.0f,  0.88f }, // Ambience
    { 2,  0.44f, 0.3f,  0.15f, 0.19f, 0.54f, 32.0f, 0.89f, 0.0f,  20.0f,  14023.0f, false, true, 885.0f, 5485.0f,  0.17f, 1.0f,  0.85f }, // Chamber
    { 4,  0.63f, 0.03f, 0.35f, 0.63f, 0.8f,  10.0f, 0.89f, 0.08f, 405.0f, 10774.0f, true,  true, 445.0f, 6505.0f,  1.45f, 2.4f,  0.81f }, // Plate
    { 2,  0.05f, 0.55f, 1.0f,  0.56f, 0.0f,  0.0f,  1.0f,  0.0f,  213.0f, 19421.0f, true,  true, 385.0f, 4919.0f,  0.13f, 1.33f, 0.12f }, // Spring
    { 9,  0.6f,  1.0f,  1.0f,  0.78f, 1.0f,  0.0f,  0.98f, 0.1f,  249.0f, 13652.0f, true,  true, 659.0f, 8242.0f,  0.81f, 1.0f,  1.0f  }, // Reverse
    { 4,  0.7f,  0.12f, 0.52f, 0.8f,  0.85f, 18.0f, 1.0f,  0.1f,  109.0f, 4821.0f,  true,  true, 266.0f, 5650.0f,  0.41f, 1.39f, 0.77f }, // Space
};

// An unknown mode changes nothing. Decay time, mix and the early and late cuts aren't part of a
// mode and stay as they are. m_aaCuts and the damping fields aren't updated here, so a later
// SetCut for the output or SetDamping sends its own stored set in place of the mode's.
void CSchroederReverb::SetMode(SchroederReverbMode eMode)
{
    if (eMode < 0 || eMode >= kNumReverbModes)
        return;
    const TReverbMode& m = kModes[eMode];
    m_Reverb.SetRoomType(m.m_iRoomType);
    m_Reverb.SetRoomSize(m.m_fSize);
    m_Reverb.SetAttack(m.m_fAttack);
    m_Reverb.SetSpread(m.m_fSpread);
    m_Reverb.SetDiffusion(m.m_fDiffusion);
    m_Reverb.SetDensity(m.m_fDensity);
    // The table has no echo, so one set before is switched off here.
    m_Reverb.SetEcho(0.0f, 0.0f);
    m_Reverb.SetPreDelay(m.m_fPreDelay);
    m_Reverb.SetRoomWidth(m.m_fWidth);
    m_Reverb.SetAutoModulation(m.m_fModulation);
    m_Reverb.SetOutputEQFreqs(m.m_fLowCut, m.m_fHighCut);
    m_Reverb.SetOutputEQEnable(m.m_bLowCut, m.m_bHighCut);
    m_Reverb.SetCrossoverAndDamping(m.m_fLowMidHz, m.m_fMidHighHz, m.m_fHigh, m.m_fMid, m.m_fLow);
}
}
