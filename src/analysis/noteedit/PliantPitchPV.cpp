/*
 * Tells a phase vocoder, frame by frame, which band of pitches a voice has there and how loud its
 * peaks and the residual shall be. The pitch chunk arrives with the pliant data, and the two
 * levels are stored as their controllers change. Both take effect when the next frame is prepared.
 */
#include "analysis/noteedit/PliantPitchPV.h"
#include "analysis/stretch/PliantData.h"
#include "params/ScaleControllers.h"
#include <algorithm>

inline namespace vxdsp {

CEAPliantPitch_PV::CEAPliantPitch_PV(eElasticAudioType eType, int iChannels, int iMaxFrames)
    : CEAPhaseVocoder(eType, iChannels, iMaxFrames)
{
    IgnoreNotes();
    m_Processor.SetLaminationMode(CEAPhaseVocoderProcessor::kToValleys);
    NewController(std::make_unique<CCTRLLinear>("Peak Scale", "Peak", "", 0.0f, 1.0f, 100, this, false, "%f", 0),
                  kPeakScale, 1.0f);
    NewController(std::make_unique<CCTRLLinear>("Residual Scale", "Res", "", 0.0f, 1.0f, 100, this, false, "%f", 0),
                  kResidualScale, 1.0f);
}

void CEAPliantPitch_PV::SetEAPliantDataAndFileToRegionOffset(void* pData, unsigned long long)
{
    // A borrowed pointer: the pliant data must keep its chunk alive until another call replaces
    // it.
    m_pPitch = pData ? static_cast<tEAPliantData*>(pData)->pPitchChunk.get() : nullptr;
}

void CEAPliantPitch_PV::OnControlChange(long lIndex)
{
    if (lIndex == kPeakScale)
        m_fPeaks = propertyFloatValueWithCtrlIdx(kPeakScale);
    else if (lIndex == kResidualScale)
        m_fResidual = propertyFloatValueWithCtrlIdx(kResidualScale);
    else
        CEAPhaseVocoder::OnControlChange(lIndex);
}

// Sets the range of pitches in the frame's middle half, and the levels
void CEAPliantPitch_PV::PrepareFrame(int64_t iSource)
{
    float fFrom = 0.0f, fTo = 0.0f;
    const int64_t iStep = int64_t(m_Processor.FFTSize()) / 8;
    // Five places, from two to six eighths: with an FFT of 4096, iSource + 1024 to iSource + 3072.
    // Without a chunk the band stays 0 to 0.
    for (int64_t i = 2; m_pPitch && i <= 6; ++i) {
        const float fPeriod = m_pPitch->PeriodForFrame(unsigned(std::max<int64_t>(iSource + i * iStep, 0)));
        if (!(fPeriod > 1.0f))
            continue;
        // 0 means that no pitch was found yet, so it must not enter the minimum. Periods of 100
        // and 80 give 0.01 to 0.0125 cycles per frame of the source.
        fFrom = fFrom > 0.0f ? std::min(fFrom, 1.0f / fPeriod) : 1.0f / fPeriod;
        fTo = std::max(fTo, 1.0f / fPeriod);
    }
    m_Processor.SetTone(fFrom, fTo);
    m_Processor.SetScales(m_fPeaks, m_fResidual);
}
}
