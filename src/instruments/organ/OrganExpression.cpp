/*
 * Mixes the dry sound with a quiet copy whose bass and treble are raised, each with its own gain.
 * SetPedal and SetLevel only store targets; Process glides towards them, and Reset jumps there at
 * once.
 */
#include "instruments/organ/OrganExpression.h"
#include "platform/Preferences.h"
#include <algorithm>

inline namespace vxdsp {

COrganExpression::COrganExpression(CProcData& procData)
    : m_ProcData(procData), m_Shelves(1, 2, procData, false, false), m_Coloured(size_t(procData.m_lMaxFrames)),
      m_Dry(CGlide::Frames(20.0f, procData.m_fFs)), m_Wet(CGlide::Frames(20.0f, procData.m_fFs))
{
    bool bExists = false;
    m_fFadeOut = PrefsGetBool("hollinNoFadeOutExp", bExists) && bExists ? 0.0f : 16.0f / 127.0f;
    static constexpr struct
    {
        long m_lType;
        float m_fHz, m_fQ, m_fdB;
    } kBands[] = { { eBQLowShelf2, 156.0f, 0.67f, 22.0f }, { eBQHighShelf2, 4400.0f, 0.56f, 12.0f } };
    for (int i = 0; i < 2; ++i) {
        m_Shelves.SetType(0, i, kBands[i].m_lType, false);
        m_Shelves.SetFrequency(0, i, kBands[i].m_fHz, false);
        m_Shelves.SetQ(0, i, kBands[i].m_fQ, -3.0f, false);
        m_Shelves.SetGaindB(0, i, kBands[i].m_fdB, true);
    }
    m_Shelves.SetGain(0, 0, 0.04466836f, true); // -27 dB
    m_Shelves.SetOutput(0, m_Coloured.data());
}

void COrganExpression::SetPedal(float f)
{
    // The two curves nearly meet at this position: dry is about 0.124 above and 0.127 below, wet
    // about 1 on both sides. Fully open, dry is 1 and wet 0.022.
    if (f > 0.35088f) {
        m_fDry = 1.35f * f - 0.35f;
        m_fWet = 1.522f - 1.5f * f;
    } else {
        const float f2 = 2.89f * f * f;
        m_fDry = f2 * f2;
        // A fade-out of 0 never gets to the division, as f isn't below 0.
        m_fWet = f < m_fFadeOut ? f / m_fFadeOut : 1.0f;
    }
}

void COrganExpression::Reset()
{
    m_Shelves.Reset();
    m_Dry.JumpTo(m_fDry * m_fLevel);
    m_Wet.JumpTo(m_fWet * m_fLevel);
}

void COrganExpression::Process(float* pInOut)
{
    const long lFrames = m_ProcData.m_lFrames;
    // The shelves must read the input before the dry gain overwrites it in place.
    m_Shelves.SetInput(0, pInOut);
    m_Shelves.Process();
    m_Dry.To(m_fDry * m_fLevel, lFrames).Scale(pInOut, pInOut, lFrames);
    m_Wet.To(m_fWet * m_fLevel, lFrames).Add(m_Coloured.data(), pInOut, lFrames);
}
}
