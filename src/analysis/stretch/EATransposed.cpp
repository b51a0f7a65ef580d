/*
 * Connects an engine that works in its own time with an output that is transposed. Render asks the
 * resampler for a block, and the resampler fetches what it needs from the engine as its client.
 * The engine reports its position through StartsAt and Advance, and reads the source through
 * m_Source. Whatever changes pitch, stretch or a sample rate ends in SetFactor.
 */
#include "analysis/stretch/EATransposed.h"
#include "analysis/stretch/AudioDataProvider.h"
#include "analysis/stretch/SourceReading.h"
#include <cmath>

inline namespace vxdsp {

CEATransposed::CEATransposed(eElasticAudioType eType, int iChannels, int iMaxFrames)
    : CEAPropertyCtrl(eType), m_uChannels(unsigned(iChannels)), m_Resampler(m_uChannels, unsigned(iMaxFrames), this)
{
    m_RealTime.Reset(0);
    m_Source.SetMap(&m_RealTime);
}

void CEATransposed::SetWarpMarkerProvider(WarpMarkerProvider* pProvider)
{
    m_Resampler.SetWarpMarkerProvider(pProvider);
    // A host's map reaches the source through the resampler, which is a map provider itself, and
    // thus in the client's time. Without one, m_RealTime stands in, so m_Source has a map in both
    // cases.
    m_Source.SetMap(pProvider ? static_cast<WarpMarkerProvider*>(&m_Resampler) : &m_RealTime);
}

void CEATransposed::SetSamplerate(double dFs)
{
    m_dFs = dFs;
    SetFactor();
}

void CEATransposed::SetAudioDataProvider(CAudioDataProvider* pProvider)
{
    m_Source.SetSource(pProvider);
    SetFactor();
}

void CEATransposed::SetTransposeAndTempo(double dTranspose, float, eElasticPreRenderMode)
{
    m_dTranspose = dTranspose;
    SetFactor();
}

void CEATransposed::SetTransposeAndStretchfactor(double dTranspose, double dFactor, eElasticPreRenderMode eMode)
{
    m_dStretch = dFactor;
    SetTransposeAndTempo(dTranspose, 0.0f, eMode);
}

void CEATransposed::SetFactor()
{
    CAudioDataProvider const* pSource = m_Source.Source();
    const double dRates = pSource && pSource->samplerate() > 0.0 && m_dFs > 0.0 ? pSource->samplerate() / m_dFs : 1.0;
    m_Resampler.setResampleFactor(std::exp2(m_dTranspose / 12.0) * dRates, true);
    // Twelve semitones up at equal rates give a factor of 2. The resampler then uses up the
    // engine's sound twice as fast, so the engine has to stretch by 2 * m_dStretch for the length
    // to come out right. The new factor counts from m_iPlayed, and what was played before keeps
    // its place.
    m_RealTime.SetStretchFactorAtPosition(m_dStretch * m_Resampler.Factor(), m_iPlayed);
}

void CEATransposed::reset()
{
    CEAPropertyCtrl::reset();
    m_Resampler.reset();
    m_RealTime.Reset(0);
    m_RealTime.SetStretchFactorAtPosition(m_dStretch * m_Resampler.Factor(), 0);
    m_bStarted = false;
    m_iPlayed = 0; // position from which the next stretch factor counts
}

int CEATransposed::Render(double dPosition, bool, unsigned uFrames, float** ppOutputs)
{
    CAudioDataProvider const* pSource = m_Source.Source();
    if (pSource && pSource->numChannels()) {
        m_Resampler.resample(dPosition, uFrames, ppOutputs, false);
        return 0;
    }
    SilenceChannels(ppOutputs, m_uChannels, uFrames);
    // A source without channels is an error; no source at all is plain silence.
    return pSource ? -1 : 0;
}

bool CEATransposed::StartsAt(int64_t iPosition)
{
    const bool bStarts = !m_bStarted || iPosition != m_iPlayed;
    if (bStarts)
        m_Source.Reset(m_bStarted && iPosition > m_iPlayed); // a jump ahead: the resampler leaves out rests
    m_iPlayed = iPosition;
    m_bStarted = true;
    m_Source.MoveTo(iPosition);
    return bStarts;
}

void CEATransposed::Read(float** ppTo, int64_t iSource, unsigned uFrames)
{
    if (const int64_t i = m_Source.Read(ppTo, m_uChannels, iSource, uFrames); i >= 0)
        m_RealTime.SetOriginalTransientPosition(i);
}
}
