/*
 * Drives each channel into a hard or soft curve, darkens it with a one-pole low-pass, sets its
 * level and blends it with the input. Coefficients turns dB and Hz into gains and a filter weight
 * and sets them as targets of the glides; OnProcess moves towards these, while Reset jumps there
 * and clears the filters.
 */
#include "effects/distortion/Distortion.h"
#include "dsp/RangeCheck.h"
#include "dsp/Units.h"
#include "framework/Interpolator.h"
#include <algorithm>

inline namespace vxdsp {

namespace {
// The output level that compensates a drive, both in dB
struct TDriveCompensation
{
    float m_aDrive[5], m_aLevel[5];
};
} // namespace
static constexpr TDriveCompensation kCompensation[2][2] = { // by ECurve: classic, enhanced
    { { { 0.0f, 21.6f,      29.1f,      50.0f,      100.0f }, { 0.0f, -3.2f,  -4.0f,  -5.4f,  -5.4f } },
      { { 0.0f, 16.535433f, 26.771654f, 31.102362f, 100.0f }, { 0.0f, -7.5f,  -10.7f, -9.6f,  -9.6f } } },
    { { { 0.0f, 10.6f,      16.1f,      24.0f,      100.0f }, { 0.0f, -3.2f,  -4.0f,  -5.4f,  -5.4f } },
      { { 0.0f, 24.0f,      50.0f,      75.0f,      100.0f }, { 0.0f, -15.0f, -15.0f, -15.0f, -15.0f } } },
};

CDistortion::CDistortion(float fFs, long lChannels, ECurve eCurve)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, kMaxFrames), m_eCurve(eCurve), m_vFilters(size_t(lChannels))
{
    for (CGlide* p : { &m_Drive, &m_Tone, &m_Output, &m_Wet })
        p->SetLength(CGlide::Frames(20.0f, fFs));
    m_Wet.Set(1.0f);
}

long CDistortion::Coefficients(float fDrive, float fTone, float fOutput, float fCompensation)
{
    CRangeCheck clamp;
    fDrive = clamp(fDrive, -20.0f, 100.0f);
    fOutput = clamp(fOutput, -100.0f, 40.0f);
    // Other values mean no compensation, which also keeps the table index at 0 or 1.
    if (fCompensation == 1.0f || fCompensation == 2.0f) {
        TDriveCompensation const& c = kCompensation[m_eCurve][int(fCompensation) - 1];
        // Added while both are still in dB, and after the clamp, so the sum may drop below -100.
        fOutput += CInterpolator::GetInterpolatedValue(c.m_aDrive, c.m_aLevel, 5, fDrive);
    }
    m_Drive.Set(GainFromDb(fDrive));
    m_Tone.Set(COnePole::Weight(clamp(fTone, 20.0f, 20000.0f), m_fFs));
    m_Output.Set(GainFromDb(fOutput));
    return clamp.Status();
}

void CDistortion::Reset()
{
    for (CGlide* p : { &m_Drive, &m_Tone, &m_Output, &m_Wet })
        p->Jump();
    for (COnePole& filter : m_vFilters)
        filter.Reset();
}

// Bends softly into -1 and clips hard at 1, which pushes the wave off centre: songs rely on it
static void ShapeHard(float* p, long lFrames)
{
    for (long i = 0; i < lFrames; ++i) {
        // With u = x + 1 the curve is x * (x + 2): small signals double, and 1 is reached at x =
        // 0.414. Without the lower bound the parabola would rise again below -1.
        const float u = std::max(p[i], -1.0f) + 1.0f;
        p[i] = std::min(u * u - 1.0f, 1.0f);
    }
}

// Bends softly into -1 and 1
static void ShapeSoft(float* p, long lFrames)
{
    for (long i = 0; i < lFrames; ++i) {
        // The cubic is flat at -1 and 1 and turns back beyond them: an unclamped 2 would give -1.
        const float u = std::min(std::max(p[i], -1.0f), 1.0f);
        p[i] = u * (1.5f - 0.5f * u * u);
    }
}

long CDistortion::OnProcess(TProcessInfo* pInfo)
{
    const long lFrames = pInfo->m_lFrames;
    // Taken once per block, so that all channels get the same ramps; inside the loop each channel
    // would move the glides on.
    const TRamp drive = m_Drive.Next(lFrames), tone = m_Tone.Next(lFrames), output = m_Output.Next(lFrames),
                wet = m_Wet.Next(lFrames);
    for (long c = 0; c < m_lNumOutputs; ++c) {
        // m_aWet serves one channel after another and holds one block, which kMaxFrames limits to
        // 512 frames.
        drive.Scale(pInfo->m_ppInputs[c], m_aWet, lFrames);
        m_eCurve == kHard ? ShapeHard(m_aWet, lFrames) : ShapeSoft(m_aWet, lFrames);
        m_vFilters[c].LowPass(tone, m_aWet, lFrames);
        output.Scale(m_aWet, m_aWet, lFrames);
        wet.Mix(pInfo->m_ppInputs[c], m_aWet, pInfo->m_ppOutputs[c], lFrames);
    }
    return lFrames;
}
}
