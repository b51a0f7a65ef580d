/*
 * Renders overlapping frames, a quarter of their size apart in the output, whose phases the
 * processor adjusts. For each one RenderFrame asks PlaceFrame where to read, hands the processor
 * the distances to the frame before in source and output, and adds the result to the sums. Both
 * positions are kept for the next frame, and for PlaceFrame, which goes on from them behind the
 * map.
 */
#include "analysis/stretch/EAPhaseVocoder.h"
#include "params/CTRLMenu.h"
#include "platform/Convert.h"
#include <algorithm>

inline namespace vxdsp {

CEAPhaseVocoder::CEAPhaseVocoder(eElasticAudioType eType, int iChannels, int iMaxFrames)
    : CEAFrames(eType, iChannels, iMaxFrames, CEAPhaseVocoderProcessor::kMaxSize), m_Processor(m_uChannels)
{
    m_Processor.SetWindowType(CEAPhaseVocoderProcessor::kHann);
    m_Processor.SetHopFraction(kHop);
    SetSamplerate(m_dFs);
    NewController(std::make_unique<CCTRLMenuOnOff>("Complex", "Complex", this), kComplex, 1.0f);
    SubClassConstructionFinished();
}

// A frame lasts about as long at every rate
void CEAPhaseVocoder::SetSamplerate(double dFs)
{
    CEAFrames::SetSamplerate(dFs);
    const unsigned uBefore = m_Processor.FFTSize();
    unsigned uSize = dFs < 68100.0 ? 4096 : dFs < 136200.0 ? 8192 : 16384;
    m_Processor.SetFFTSizeAndSamplerate(uSize, dFs);
    // Frames in the sums still have the old size, so a new size needs a new start.
    if (uSize != uBefore)
        StartAgain();
}

void CEAPhaseVocoder::OnControlChange(long lIndex)
{
    if (lIndex == kComplex)
        m_bTransients = propertyFloatValueWithCtrlIdx(kComplex) > 0.0f;
}

int64_t CEAPhaseVocoder::StartAt(int64_t iPosition)
{
    m_Processor.Clear();
    m_bNearEnd = false;
    // At 4096 frames with a hop of 1024 this is 3072 earlier; a frame one hop before that would
    // end right at iPosition.
    return iPosition - int64_t(m_Processor.FFTSize() - Hop());
}

// Where the source is read for a frame. Half a frame on either side of a transient plays unstretched.
CEAPhaseVocoder::TPlace CEAPhaseVocoder::PlaceFrame(int64_t iPosition)
{
    const int64_t iHalf = int64_t(m_Processor.FFTSize()) / 2, iCentre = iPosition + iHalf;
    tMarkerRange range = m_Source.LookAt(double(iCentre));
    m_WarpMarkerChecker.SetAndCheckNewMarker(range, false);
    if (range.IsVoid()) // behind the end of the map the sound goes on
        return { m_Source.ToSource(m_iLastSource) + (iPosition - m_iLastFrame), 0.0f };

    const int64_t iShorter = std::min(range.iOriginalLength, range.iWarpLength);
    // The end gets its room first, the start only if the range is longer than both rooms. A range
    // of 3000 with half frames of 2048 has room at its end alone. So rooms never use up the range,
    // and the divisor below stays positive.
    const int64_t iEndRoom = range.bEndAtTransient && iShorter > iHalf ? iHalf : 0;
    const int64_t iStartRoom = range.bStartAtTransient && iShorter > iEndRoom + iHalf ? iHalf : 0;
    const int64_t iIn = iCentre - range.iWarpPos, iToEnd = range.iWarpLength - iIn;
    const bool bNearEnd = iToEnd <= iEndRoom;
    const float fReset = bNearEnd ? (m_bNearEnd ? 1.0f : 0.5f) : iIn < iStartRoom ? 1.0f : 0.0f;
    m_bNearEnd = bNearEnd;
    if (bNearEnd)
        return { range.OriginalEnd() - iToEnd - iHalf, fReset };
    if (iIn < iStartRoom)
        return { range.iOriginalPos + iIn - iHalf, fReset };
    // The part between the rooms takes up the whole change: 11096 frames stretched to 18096, with
    // 2048 at either side, run at 7000 / 14000 = 0.5.
    const double dSpeed =
        double(range.iOriginalLength - iStartRoom - iEndRoom) / double(range.iWarpLength - iStartRoom - iEndRoom);
    return { range.iOriginalPos + iStartRoom + ToInt64(double(iIn - iStartRoom) * dSpeed) - iHalf, fReset };
}

unsigned CEAPhaseVocoder::RenderFrame(int64_t iPosition)
{
    const unsigned uSize = m_Processor.FFTSize();
    const TPlace place = PlaceFrame(iPosition);
    Read(m_vpFrame.data(), place.m_iSource, uSize);
    const int64_t iSource = m_Source.ToCut(place.m_iSource);
    PrepareFrame(place.m_iSource);
    m_Processor.EnableTransientDetection(m_bTransients);
    m_Processor.PhaseAdjust(m_vpFrame.data(), double(iSource - m_iLastSource), double(iPosition - m_iLastFrame),
                            m_uChannels, place.m_fReset);
    Add(uSize, iPosition);
    m_iLastSource = iSource;
    m_iLastFrame = iPosition;
    return Hop();
}
}
