/*
 * Resynthesizes a sound from its strongest lasting partials. In each block the tracker analyses
 * the input first, then the peaks that are old enough are packed into the lowest oscillators, and
 * the oscillators render the output. The effect runs one such chain per channel, on processing
 * data that the channels share.
 */
#include "effects/utility/SinusoidalModeling.h"
#include "dsp/Units.h"

inline namespace vxdsp {

static constexpr float kBaseHz = 10.0f; // of the oscillators, whose frequencies are ratios

CSinusoidalModeling::CSinusoidalModeling(CProcData& procData, long lPartials, CTimeToFreqSetup const& setup,
                                         bool bHistory)
    : CGen(procData), m_Tracker(procData, 1, setup, { .m_lMaxPartials = lPartials, .m_bHistory = bHistory }),
      m_Oscillators(procData, lPartials), m_lNumOscillators(lPartials),
      m_fLevel(std::ldexp(2.0f, int(setup.m_lZeroPadLog2)))
{
    // Frequencies are set as multiples of this base: a partial at 440 Hz gets the ratio 44.
    m_Oscillators.SetSemitone(NoteOfHz(kBaseHz));
    m_Oscillators.SetWaveform(CAddOsc::kTable);
    for (long i = 0; i < lPartials; ++i)
        m_Oscillators.SetActive(i, false);
}

void CSinusoidalModeling::Reset()
{
    m_Tracker.Reset();
    m_Oscillators.Reset();
    m_lPlaying = 0;
}

void CSinusoidalModeling::Process()
{
    if (!GetUsed())
        return;
    m_Tracker.Process();
    long lNext = 0;
    for (CPartialTrackerPeak const& partial : *m_Tracker.GetCurrentPeaks(0)) {
        // The last condition keeps lNext inside the bank. Skipped peaks leave no gap, so a partial
        // can move to another oscillator when an earlier one ends.
        if (!partial.IsValid() || partial.m_lAge < kMinAge || lNext == m_lNumOscillators)
            continue;
        m_Oscillators.SetActive(lNext, true);
        m_Oscillators.SetFreq(lNext, partial.m_fFreq / kBaseHz);
        m_Oscillators.SetLevel(lNext++, m_fLevel * GainFromDb(partial.m_fLevel));
    }
    // If 5 played before and 3 do now, oscillators 3 and 4 stay active at level 0 for this block
    // and are switched off in the next.
    for (long i = lNext; i < m_lNumOscillators; ++i) {
        m_Oscillators.SetActive(i, i < m_lPlaying); // fades out in one more block
        m_Oscillators.SetLevel(i, 0.0f);
    }
    m_lPlaying = lNext;
    m_Oscillators.Process();
}

CSinusoidalModelingFX::CSinusoidalModelingFX(float fFs, long lChannels, long lMaxFrames, long lPartials)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, lMaxFrames), m_ProcData(lMaxFrames, fFs, 16L)
{
    CTimeToFreqSetup setup(m_ProcData);
    setup.m_lLog2Size = 12;
    for (long c = 0; c < lChannels; ++c)
        m_vpChannels.push_back(std::make_unique<CSinusoidalModeling>(m_ProcData, lPartials, setup, true));
}

void CSinusoidalModelingFX::Reset()
{
    for (auto& pChannel : m_vpChannels)
        pChannel->Reset();
}

long CSinusoidalModelingFX::OnProcess(TProcessInfo* pInfo)
{
    // Once per block and before any channel, as they all work on this data.
    m_ProcData.BeginBlock(pInfo->m_lFrames);
    for (size_t c = 0; c < m_vpChannels.size(); ++c) {
        m_vpChannels[c]->SetInput(0, pInfo->m_ppInputs[c]);
        m_vpChannels[c]->SetOutput(0, pInfo->m_ppOutputs[c]);
        m_vpChannels[c]->Process();
    }
    return pInfo->m_lFrames;
}
}
