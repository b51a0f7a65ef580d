#include "analysis/stretch/EAPhaseVocoder.h"
#include "analysis/stretch/AudioDataProvider.h"
#include "analysis/stretch/SourceReading.h"
#include "params/CTRLMenu.h"
#include "platform/Convert.h"
#include <algorithm>
#include <cmath>

CEAPhaseVocoder::CEAPhaseVocoder(eElasticAudioType eType, int iChannels, int iMaxFrames)
    : CEAPropertyCtrl(eType), m_uChannels(unsigned(iChannels)), m_Processor(m_uChannels),
      m_Sums(m_uChannels, CEAPhaseVocoderProcessor::kMaxSize), m_Resampler(m_uChannels, unsigned(iMaxFrames), this),
      m_vpFrame(m_uChannels), m_vpOut(m_uChannels)
{
    for (unsigned c = 0; c < m_uChannels; ++c) {
        m_vFrame.emplace_back(CEAPhaseVocoderProcessor::kMaxSize);
        m_vpFrame[c] = m_vFrame[c].data();
    }
    m_Processor.SetWindowType(CEAPhaseVocoderProcessor::kHann);
    m_Processor.SetHopFraction(m_fHopFraction);
    SetSamplerate(m_dFs);
    m_RealTime.Reset(0);
    m_Source.SetMap(&m_RealTime);
    NewController(std::make_unique<CCTRLMenuOnOff>("Complex", "Complex", this), kComplex, 1.0f);
    SubClassConstructionFinished();
}

// A frame lasts about as long at every rate
void CEAPhaseVocoder::SetSamplerate(double dFs)
{
    m_dFs = dFs;
    SetFFTSize(dFs < 68100.0 ? 4096 : dFs < 136200.0 ? 8192 : 16384);
}

void CEAPhaseVocoder::SetFFTSize(unsigned uSize)
{
    const unsigned uBefore = m_Processor.FFTSize();
    m_Processor.SetFFTSizeAndSamplerate(uSize, m_dFs);
    if (m_Processor.FFTSize() != uBefore)
        m_bStarted = false;
}

void CEAPhaseVocoder::SetWarpMarkerProvider(WarpMarkerProvider* pProvider)
{
    m_Resampler.SetWarpMarkerProvider(pProvider);
    m_Source.SetMap(pProvider ? static_cast<WarpMarkerProvider*>(&m_Resampler) : &m_RealTime);
}

void CEAPhaseVocoder::SetTransposeAndTempo(double dTranspose, float, eElasticPreRenderMode)
{
    CAudioDataProvider const* pSource = m_Source.Source();
    if (!pSource || !(m_dFs > 0.0))
        return;
    m_Resampler.setResampleFactor(std::exp2(dTranspose / 12.0) * pSource->samplerate() / m_dFs, true);
    m_RealTime.SetStretchFactorAtPosition(m_dStretch * m_Resampler.Factor(), m_iPlayed);
}

void CEAPhaseVocoder::SetTransposeAndStretchfactor(double dTranspose, double dFactor, eElasticPreRenderMode eMode)
{
    m_dStretch = dFactor;
    SetTransposeAndTempo(dTranspose, 0.0f, eMode);
}

void CEAPhaseVocoder::OnControlChange(long lIndex)
{
    const float fValue = propertyFloatValueWithCtrlIdx(int(lIndex));
    if (lIndex == kComplex)
        m_bTransients = fValue > 0.0f;
}

void CEAPhaseVocoder::reset()
{
    m_Resampler.reset();
    m_RealTime.Reset(0);
    m_RealTime.SetStretchFactorAtPosition(m_dStretch * m_Resampler.Factor(), 0);
    m_WarpMarkerChecker.Reset();
    m_bStarted = false;
}

int CEAPhaseVocoder::renderStretchedLoop(double dPosition, unsigned uFrames, float** ppOutputs)
{
    CAudioDataProvider const* pSource = m_Source.Source();
    if (!pSource || !pSource->numChannels()) {
        SilenceChannels(ppOutputs, m_uChannels, uFrames);
        return pSource ? -1 : 0;
    }
    m_Processor.EnableTransientDetection(m_bTransients);
    m_Resampler.resample(dPosition, uFrames, ppOutputs, false);
    return 0;
}

void CEAPhaseVocoder::getData(double dPosition, unsigned uFrames, float** ppTo)
{
    const int64_t iPosition = ToInt64(dPosition);
    if (!m_bStarted || iPosition != m_iPlayed)
        StartAt(iPosition);
    for (unsigned uDone = 0, n; uDone < uFrames; uDone += n) {
        n = std::min(uFrames - uDone, Hop());
        for (; m_iFrame < m_iPlayed + int64_t(n); m_iFrame += Hop())
            RenderFrame(m_iFrame);
        for (unsigned c = 0; c < m_uChannels; ++c)
            m_vpOut[c] = ppTo[c] + uDone;
        m_Sums.Read(m_vpOut.data(), m_uChannels, n);
        m_iPlayed += n;
    }
}

void CEAPhaseVocoder::StartAt(int64_t iPosition)
{
    m_Processor.Clear();
    m_Sums.Clear();
    m_Source.Reset();
    m_iPlayed = iPosition;
    m_iFrame = iPosition - int64_t(m_Processor.FFTSize() - Hop()); // all that reach into it
    m_bStarted = true;
    m_bNearEnd = false;
}

// Where the source is read for a frame with that centre. Half a frame on either side of a transient plays as it is.
CEAPhaseVocoder::TPlace CEAPhaseVocoder::PlaceFrame(int64_t iCentre)
{
    const int64_t iHalf = int64_t(m_Processor.FFTSize()) / 2;
    tMarkerRange range = m_Source.Enter(double(iCentre));
    m_WarpMarkerChecker.SetAndCheckNewMarker(range, false);
    if (range.IsVoid()) // nothing is known behind the end: the sound goes on to there
        return { m_Source.Rolled(m_iLastSource) + (m_iFrame - m_iLastFrame), 0.0f };

    const int64_t iShorter = std::min(range.iOriginalLength, range.iWarpLength);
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
    const double dSpeed =
        double(range.iOriginalLength - iStartRoom - iEndRoom) / double(range.iWarpLength - iStartRoom - iEndRoom);
    return { range.iOriginalPos + iStartRoom + ToInt64(double(iIn - iStartRoom) * dSpeed) - iHalf, fReset };
}

void CEAPhaseVocoder::RenderFrame(int64_t iPosition)
{
    const unsigned uSize = m_Processor.FFTSize();
    const TPlace place = PlaceFrame(iPosition + uSize / 2);
    if (const int64_t i = m_Source.Read(m_vpFrame.data(), m_uChannels, place.m_iSource, uSize); i >= 0)
        m_RealTime.SetOriginalTransientPosition(i);
    const int64_t iSource = m_Source.Unrolled(place.m_iSource);
    m_Processor.PhaseAdjust(m_vpFrame.data(), double(iSource - m_iLastSource), double(iPosition - m_iLastFrame),
                            m_uChannels, place.m_fReset);
    m_Sums.Sum(m_vpFrame.data(), m_uChannels, uSize, int(iPosition - m_iPlayed));
    m_iLastSource = iSource;
    m_iLastFrame = iPosition;
}
