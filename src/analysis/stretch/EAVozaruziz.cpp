/*
 * Stretches by overlapping grains. For each one, PlaceGrain chooses where to read the source,
 * ApplyWindow shapes the two halves, and Add lays them into the output. The falling half of a
 * grain and the rising half of the next share length and crossfade, which m_uRise and
 * m_fRiseCrossfade carry over, so the controls may change between grains.
 */
#include "analysis/stretch/EAVozaruziz.h"
#include "dsp/oscillators/SineShape.h"
#include "params/ScaleControllers.h"
#include "platform/Convert.h"
#include <algorithm>

inline namespace vxdsp {

CEAVozaruziz::CEAVozaruziz(eElasticAudioType eType, int iChannels, int iMaxFrames)
    : CEAFrames(eType, iChannels, iMaxFrames, kMaxSize)
{
    NewController(std::make_unique<CCTRLLog>("Grain Size", "GraSze", "ms", 0.1f, 500.0f, 99, this, false, "%f", -2),
                  kGrainSize, 50.0f);
    NewController(std::make_unique<CCTRLLinear>("Crossfade", "Xfade", "%", 0.0f, 100.0f, 100, this, false, "%f", 0),
                  kCrossfade, 100.0f);
    SubClassConstructionFinished();
}

void CEAVozaruziz::SetSamplerate(double dFs)
{
    CEAFrames::SetSamplerate(dFs);
    OnControlChange(kGrainSize);
}

void CEAVozaruziz::OnControlChange(long lIndex)
{
    const double dValue = double(propertyFloatValueWithCtrlIdx(int(lIndex)));
    // 50 ms at 44100 Hz are 2205 frames, thus a half of 1102. The lower limit of 2 keeps a half at
    // one frame or more, since RenderFrame returns it as the step to the next grain.
    if (lIndex == kGrainSize)
        m_uHalf = unsigned(std::clamp(ToInt32(m_dFs * 0.001 * dValue), 2, int(kMaxSize)) / 2);
    if (lIndex == kCrossfade)
        m_fCrossfade = 0.01f * float(dValue);
}

// The first grain begins half a grain early, so at iPosition it is fully risen and the next one
// starts to fade in.
int64_t CEAVozaruziz::StartAt(int64_t iPosition)
{
    m_uRise = m_uHalf;
    m_fRiseCrossfade = m_fCrossfade;
    return iPosition - int64_t(m_uRise);
}

// Where the source is read for a grain
int64_t CEAVozaruziz::PlaceGrain(int64_t iPosition, unsigned uRise, unsigned uSize)
{
    const int64_t iCentre = iPosition + uRise, iEnd = iPosition + uSize;
    tMarkerRange range = m_Source.LookAt(double(iCentre));
    if (range.IsVoid())
        return m_Source.ToSource(iPosition + m_iAhead);
    m_WarpMarkerChecker.SetAndCheckNewMarker(range, true);
    const bool bStart = range.bStartAtTransient && range.iWarpPos > iPosition;
    const bool bEnd = range.bEndAtTransient && range.WarpEnd() < iEnd;
    // With a transient at both ends of the range inside the grain, the one nearer to the centre
    // wins. If the grain starts at 1000 and the transient belongs at 1200 and lies at 5000 in the
    // source, reading starts at 4800.
    if (bStart && !(bEnd && range.WarpEnd() - iCentre < iCentre - range.iWarpPos))
        return range.iOriginalPos - (range.iWarpPos - iPosition);
    if (bEnd)
        return range.OriginalEnd() - (range.WarpEnd() - iPosition);
    int64_t iSource = ToInt64(range.OriginalPosForWarpPos(double(iCentre))) - int64_t(uRise);
    if (range.bEndAtTransient)
        iSource = std::min(iSource, range.OriginalEnd() - int64_t(uSize));
    // Applied last, so the range's start wins where its source is shorter than the grain.
    if (range.bStartAtTransient)
        iSource = std::max(iSource, range.iOriginalPos);
    return iSource;
}

// The windows of two halves that lie over each other always add up to 1
void CEAVozaruziz::ApplyWindow(unsigned uRise, unsigned uFall)
{
    const auto apply = [this](unsigned uFrom, unsigned uFrames, float fCrossfade, bool bFalls) {
        // With a crossfade of 0.5 and 1000 frames, the window moves from frame 250 to 750 and is
        // flat outside. The floor of 0.001 avoids a division by zero.
        const float fSlope = 1.0f / (std::max(fCrossfade, 0.001f) * float(uFrames));
        const float fSign = bFalls ? -1.0f : 1.0f, fMiddle = 0.5f * float(uFrames);
        for (unsigned c = 0; c < m_uChannels; ++c) {
            float* p = m_vpFrame[c] + uFrom;
            for (int i = 0; i < int(uFrames); ++i) {
                const float x = std::min(std::max((float(i) - fMiddle) * fSlope, -0.5f), 0.5f);
                p[i] *= 0.5f + fSign * 0.5f * SineOfHalfTurns(x);
            }
        }
    };
    apply(0, uRise, m_fRiseCrossfade, false);
    m_fRiseCrossfade = m_fCrossfade;
    apply(uRise, uFall, m_fRiseCrossfade, true);
}

// A grain rises as the last one falls, so that its size may change at any time
unsigned CEAVozaruziz::RenderFrame(int64_t iPosition)
{
    // m_uHalf may change meanwhile, so it is read once; the same value becomes the next grain's
    // rise.
    const unsigned uRise = m_uRise, uFall = m_uHalf;
    const int64_t iSource = PlaceGrain(iPosition, uRise, uRise + uFall);
    m_iAhead = m_Source.ToCut(iSource) - iPosition;
    Read(m_vpFrame.data(), iSource, uRise + uFall);
    ApplyWindow(uRise, uFall);
    Add(uRise + uFall, iPosition);
    m_uRise = uFall;
    return uRise;
}
}
