/*
 * Runs the mastering engine on each block and passes the signal it leaves in m_apHeard to the
 * level, loudness and correlation meters and the analyser, so the engine must come first.
 * GetSpectrum later reads the analyser for display, apart from the audio path. Reset clears the
 * engine and the meters together, so that no reading outlives the sound it came from.
 */
#include "effects/mastering/DaroVazudoFX.h"

inline namespace vxdsp {

using V = CDaroVazudo;

CDaroVazudoFX::CDaroVazudoFX(float fFs)
    : CBasicFX(fFs, 2, 2, nullptr, kMaxFrames), m_Engine(fFs, kMaxFrames), m_Levels(fFs, 2, kMaxFrames, true),
      m_Loudness(fFs, 2, kMaxFrames, 2), m_Correlation(fFs, 2, kMaxFrames, 1),
      m_Analyzer(fFs, 2, kMaxFrames, V::kGraphPoints, 14), m_aHeard{ CAlignedBuffer<float>(kMaxFrames),
                                                                     CAlignedBuffer<float>(kMaxFrames) },
      m_Spectrum(V::kGraphPoints), m_apHeard{ m_aHeard[0].data(), m_aHeard[1].data() }
{
    m_Levels.SetISP(true);
    m_Correlation.ForAll([](CCorrelationMeter& meter) {
        meter.SetHoldEnabled(true);
        meter.SetHoldTime(600.0f);
        meter.SetHoldDecay(800.0f);
    });
    CSpectrumAnalyzer* const pAnalyzer = m_Analyzer.GetAnalyzer();
    // The engine's own frequencies make spectrum point i line up with point i of the equaliser
    // curves.
    pAnalyzer->SetFrequencyTable(m_Engine.GetGraphFrequencies());
    pAnalyzer->SetPeakDecay(10.0f);
}

void CDaroVazudoFX::Reset()
{
    m_Engine.Reset();
    m_Levels.Reset();
    m_Loudness.Reset();
    m_Correlation.Reset();
    m_Analyzer.Reset();
}

long CDaroVazudoFX::OnProcess(TProcessInfo* pInfo)
{
    m_Engine.Process(pInfo, m_apHeard);
    TProcessInfo heard(pInfo->m_lPosition, pInfo->m_lFrames, m_apHeard, m_apHeard);
    m_Levels.Process(&heard);
    m_Loudness.Process(&heard);
    m_Correlation.Process(&heard);
    m_Analyzer.Process(&heard);
    return pInfo->m_lFrames;
}

float* CDaroVazudoFX::GetSpectrum(float fSlope)
{
    // Too few points give null. The buffer is reused, so a result holds until the next call.
    if (m_Analyzer.GetAnalyzer()->GetGraphData(0, -1, m_Spectrum.data(), V::kGraphPoints) < V::kGraphPoints)
        return nullptr;
    for (long i = 0; i < V::kGraphPoints; ++i)
        m_Spectrum[i] = (m_Spectrum[i] + 3.0f * fSlope * float(i) / float(V::kGraphPoints - 1)) / 120.0f;
    return m_Spectrum.data();
}
}
