#pragma once
#include "dsp/oscillators/modulation/PolyLfo.h"
#include "effects/modulation/PhaseCatchUp.h"
#include "platform/AlignedBuffer.h"

inline namespace vxdsp {

// The triangles that sweep the lamp phasers, for two channels
class CSweepLfo
{
public:
    CSweepLfo(float fFs, long lMaxFrames, float fSpeed); // fSpeed: factor for all rates

    void SetRate(float fHz) { m_Lfo.SetRate(m_fSpeed * fHz); }
    void SetOffset(float f) { m_fOffset = f; }     // -1 to 1: the middle of the sweep
    void SetRange(float f) { m_fRange = f; }       // 0 to 1
    void SetStereoWidth(float f) { m_fWidth = f; } // cycles by which the second channel is ahead
    void SetSyncPoint(long lFrame, bool bRecorded) { m_Lfo.SetSyncPoint(lFrame, bRecorded); } // see CPolyLfo
    void FollowSong(float fHz, float fPhase); // the phase of the next block's first frame, from 0 to 1
    void Reset();
    void Process(long lFrames);
    const float* Offset() const { return m_vOffset.data(); }
    const float* Swing(long lChannel) const { return m_avSwing[lChannel].data(); } // -1 to 1, times the range

private:
    CProcData m_ProcData;
    CPolyLfo m_Lfo; // the phase of the triangles
    CAlignedBuffer<float> m_avSwing[2], m_vOffset;
    float m_fSpeed, m_fOffset = 0.0f, m_fRange = 1.0f, m_fWidth = 0.0f;
    CGlide m_OffsetGlide, m_RangeGlide, m_WidthGlide;
    CPhaseCatchUp m_CatchUp;
    bool m_bStarts = true;
};
}
