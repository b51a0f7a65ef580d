/*
 * Runs the signal path of a three-band waveshaper: the crossover splits each channel into band
 * buffers, a shaper per band distorts them, the post filters trim them and the mixer adds them up
 * into the outputs. The constructor wires all stages to the same buffers, so a block only has to
 * set the outer inputs and outputs and call the stages in order. Parameter changes go through
 * Coefficients, which designs the crossover first because the post filters follow its frequencies.
 */
#include "effects/distortion/MBWaveShaperFX.h"
#include "dsp/Units.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

// All stages keep working with m_ProcData, which is declared before them in the class and so is
// constructed first. The band buffers hold lMaxFrames, the longest block that OnProcess can take.
CMBWaveShaperFX::CMBWaveShaperFX(float fFs, long lChannels, long lMaxFrames)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, lMaxFrames), m_ProcData(lMaxFrames, fFs, 32.0f / 44000.0f),
      m_Crossover(m_ProcData, lChannels, kBands), m_aShaper{ CWaveShaper(m_ProcData), CWaveShaper(m_ProcData),
                                                             CWaveShaper(m_ProcData) },
      m_PostFilter(int(kBands * lChannels), 1, m_ProcData, true, true),
      m_Mixer(m_ProcData, unsigned(kBands * lChannels), unsigned(lChannels), 20.0f, false),
      m_vBands(size_t(kBands * lChannels), CAlignedBuffer<float>(size_t(lMaxFrames)))
{
    for (int c = 0; c < int(lChannels); ++c)
        for (int b = 0; b < kBands; ++b) {
            // One number stands for a band of a channel in the buffers, the post filter and the
            // mixer: band 2 of channel 1 is 3 * 1 + 2 = 5. CalcFilter and SetBandLevel count the
            // same way.
            const int i = kBands * c + b;
            float* const pBand = m_vBands[i].data();
            m_Crossover.SetOutputForBand(c, b, pBand);
            m_aShaper[b].SetInput(c, pBand);
            m_aShaper[b].SetOutput(c, pBand);
            m_PostFilter.SetInput(i, pBand);
            m_PostFilter.SetOutput(i, pBand);
            m_PostFilter.SetActive(i, 0, false, false);
            // The low and mid bands lose what lies above them, the high band what lies below it.
            m_PostFilter.SetType(i, 0, b < 2 ? eBQLowPass : eBQHighPass, false);
            m_PostFilter.SetQ(i, 0, 0.71f, -3.0f, true);
            m_Mixer.SetInput(i, pBand);
            m_Mixer.SetLevelForInOut(1.0f, unsigned(i), unsigned(c), 0.0f);
        }
    for (int i = 0; i < kBands - 1; ++i)
        m_Crossover.SetSlopeForIdx(i, 1.0f);
}

void CMBWaveShaperFX::DesignCrossover(long lParameter, float fValue)
{
    // Both pairs of numbers are consecutive, so the subtraction gives crossover point 0 or 1.
    switch (lParameter) {
    case kLowMidHz:
    case kMidHighHz: m_Crossover.SetFrequencyForIdx(int(lParameter - kLowMidHz), fValue); break;
    case kLowMidSlope:
    case kMidHighSlope: // at 12 it has always been as steep as at 24
        // 24 gives 1 and 18 gives 0.5. The formula would give 0 at 12, so that case is set to 1.
        m_Crossover.SetSlopeForIdx(int(lParameter - kLowMidSlope), fValue > 12.0f ? fValue / 12.0f - 1.0f : 1.0f);
        break;
    case kMinPhase: m_Crossover.SetMinPhase(fValue > 0.0f); break;
    }
}

void CMBWaveShaperFX::Coefficients(long lParameter, float fValue)
{
    // Must come first: CalcFilter reads the frequency back from the crossover.
    DesignCrossover(lParameter, fValue);
    switch (lParameter) {
    case kLowMidHz: CalcFilter(0); break;
    case kMidHighHz:
        // The mid and high bands meet at this frequency, so the filters of both move.
        CalcFilter(1);
        CalcFilter(2);
        break;
    case kPostFilter: m_PostFilter.SetActive(-1, 0, fValue > 0.0f, false); break; // fades
    default:
        // 207 is parameter 7 of band 1, the mid one. The bare multiples of 100 set nothing: 100
        // fails the test, and 200 and 300 leave parameter 0, which has no case.
        if (lParameter > kPerBand && lParameter < (kBands + 1) * kPerBand)
            SetBandParameter(int(lParameter / kPerBand) - 1, lParameter % kPerBand, fValue);
    }
}

void CMBWaveShaperFX::SetBandParameter(int iBand, long lParameter, float fValue)
{
    CWaveShaper& shaper = m_aShaper[iBand];
    switch (lParameter) {
    case kType: shaper.SetType(CWaveShaper::eWSType(std::max(fValue, 0.0f))); break;
    case kInputScale: shaper.SetInputScale(fValue); break;
    case kReferenceLevel: shaper.SetReferenceLevel(fValue); break;
    case kShape: shaper.SetShape(fValue); break;
    case kDry: shaper.SetDryScale(0.01f * fValue); break;
    case kWet: shaper.SetWetScale(0.01f * fValue); break;
    case kOversampling: { // bands with different latencies would cancel each other at the crossovers
        shaper.SetOversampling(long(fValue));
        m_abOversampling[iBand] = fValue >= 2.0f;
        const bool bAny = std::find(m_abOversampling, m_abOversampling + kBands, true) != m_abOversampling + kBands;
        // Every shaper is told, not just the changed one. That is also why GetProcessDelay may ask
        // the first shaper alone.
        for (CWaveShaper& any : m_aShaper)
            any.SetKeepsLatency(bAny);
        break;
    }
    case kLevelCompensation: shaper.EnableLevelComp(fValue > 0.0f); break;
    case kFilterOffset:
        m_afFilterOffset[iBand] = fValue;
        CalcFilter(iBand);
        break;
    case kCrossoverGain: m_Crossover.SetGainForIdx(iBand, GainFromDb(fValue)); break;
    }
}

void CMBWaveShaperFX::SetBandLevel(int iBand, float fGain)
{
    for (int c = 0; c < int(m_lNumOutputs); ++c)
        m_Mixer.SetLevelForInOut(fGain, unsigned(kBands * c + iBand), unsigned(c), 0.0f);
}

void CMBWaveShaperFX::CalcFilter(int iBand)
{
    // The offset is in octaves: 1 at 200 Hz gives 400 Hz, -1 at 5000 Hz gives 2500 Hz. Band 0
    // follows the first crossover point, the other two follow the second.
    const float fHz = std::exp2(m_afFilterOffset[iBand]) * m_Crossover.FrequencyForIdx(iBand > 0);
    // Steps from channel to channel within the band. Ten octaves above 5000 Hz would be far beyond
    // the audible range, so the result is limited.
    for (int i = iBand; i < int(m_vBands.size()); i += kBands)
        m_PostFilter.SetFrequency(i, 0, std::clamp(fHz, 20.0f, 20000.0f), true);
}

void CMBWaveShaperFX::Reset()
{
    m_Crossover.Reset();
    m_PostFilter.Reset();
    m_Mixer.Reset();
    for (CWaveShaper& shaper : m_aShaper)
        shaper.Reset();
}

long CMBWaveShaperFX::OnProcess(TProcessInfo* pInfo)
{
    m_ProcData.BeginBlock(pInfo->m_lFrames, m_lPosition);
    for (long c = 0; c < m_lNumOutputs; ++c) {
        m_Crossover.SetInput(c, pInfo->m_ppInputs[c]);
        m_Mixer.SetOutput(c, pInfo->m_ppOutputs[c]);
    }
    // The order is fixed: from here to the mixer, each stage overwrites the buffers that the one
    // before it has filled.
    m_Crossover.Process();
    for (CWaveShaper& shaper : m_aShaper)
        shaper.Process();
    m_PostFilter.Process();
    m_Mixer.Process();
    return pInfo->m_lFrames;
}

void CMBWaveShaperFX::TickleMemory() { m_PostFilter.TickleMemory(); }
}
