/*
 * Makes two triangle sweeps and a gliding offset, a block at a time. One oscillator supplies the
 * phase; Process turns it into both triangles, the second ahead by the stereo width. When the song
 * leads, FollowSong has to come before the block's Process.
 */
#include "effects/modulation/SweepLfo.h"
#include <cmath>

inline namespace vxdsp {

static constexpr float kMiddle = 0.75f; // phase at which the triangle rises through its middle

CSweepLfo::CSweepLfo(float fFs, long lMaxFrames, float fSpeed)
    : m_ProcData(lMaxFrames, fFs, 1L), m_Lfo(m_ProcData, false), m_vOffset(size_t(lMaxFrames)), m_fSpeed(fSpeed)
{
    for (auto& vSwing : m_avSwing)
        vSwing.Allocate(size_t(lMaxFrames));
    // The oscillator writes its ramp into the left swing buffer, where Process replaces it by the
    // triangle.
    m_Lfo.SetOutput(0, m_avSwing[0].data());
    m_Lfo.SetWave(CPolyLfo::kRisingRamp);
    m_Lfo.SetSyncPhase(kMiddle);
    SetRate(0.1f);
    for (CGlide* p : { &m_OffsetGlide, &m_RangeGlide, &m_WidthGlide })
        p->SetLength(CGlide::Frames(50.0f, fFs));
    m_CatchUp.SetLength(CGlide::Frames(50.0f, fFs));
    Reset();
}

void CSweepLfo::FollowSong(float fHz, float fPhase)
{
    SetRate(fHz);
    const float f = kMiddle + m_fSpeed * fPhase;
    // The old phase has to be read before FollowPhase moves it, as m_CatchUp needs both to bridge
    // the jump.
    m_CatchUp.Follow(m_Lfo.GetPhase(), f);
    m_Lfo.FollowPhase(f - std::floor(f));
}

void CSweepLfo::Reset()
{
    m_Lfo.Reset();
    m_bStarts = true;
}

void CSweepLfo::Process(long lFrames)
{
    if (m_bStarts) {
        m_OffsetGlide.JumpTo(m_fOffset);
        m_RangeGlide.JumpTo(m_fRange);
        m_WidthGlide.JumpTo(m_fWidth);
        m_CatchUp.Reset();
    }
    m_bStarts = false;
    m_ProcData.BeginBlock(lFrames);
    m_OffsetGlide.To(m_fOffset, lFrames).Write(m_vOffset.data(), lFrames);
    const TRamp range = m_RangeGlide.To(m_fRange, lFrames), width = m_WidthGlide.To(m_fWidth, lFrames),
                away = m_CatchUp.Next(lFrames);
    m_Lfo.Process();
    float *const pLeft = m_avSwing[0].data(), *const pRight = m_avSwing[1].data();
    // -1 at whole cycles, 0 at a quarter and 1 at a half, also for negative phases.
    const auto triangle = [](float fCycles) { return 4.0f * std::abs(fCycles - std::round(fCycles)) - 1.0f; };
    for (long i = 0; i < lFrames; ++i) {
        const float p = 0.5f * pLeft[i] + away.At(i), r = range.At(i);
        pLeft[i] = r * triangle(p);
        pRight[i] = r * triangle(p + width.At(i));
    }
}
}
