/*
 * Takes a copy of the input, runs it through the unit that the mode selects, and mixes the dry
 * sound in last. The QRS path filters at the host's rate, converts down, runs the unit, converts
 * back and filters again; the YardStick works directly at the host's rate. Both paths share the
 * copied input and the output buffers. Changing between the units clears what the chain still
 * holds.
 */
#include "effects/reverb/roomsimulator/RoomSimulatorChain.h"
#include "dsp/FiniteSound.h"
#include <algorithm>

inline namespace vxdsp {

RoomSimulatorChain::RoomSimulatorChain(float fFs, long lInputs, long lOutputs)
    : CBasicFX(fFs, lInputs, lOutputs, nullptr, kFrames), m_ProcData(kFrames, fFs, 1L),
      m_QRS(std::min(kQRSFs, fFs), lInputs, lOutputs, true), m_YardStick(fFs, lInputs, lOutputs, false),
      m_InputFilter(m_ProcData, lInputs, true), m_OutputFilter(m_ProcData, lOutputs, false),
      m_Converter(m_ProcData, int(lInputs), int(lOutputs), 1),
      m_DryMixer(lInputs, lOutputs, CGlide::Frames(20.0f, fFs), true)
{
    m_Converter.SetSamplerate(kQRSFs, 1);
    constexpr long kRow = kFrames + 16;
    // One block for all rows: dry and unit input have a row for each input, the unit output one
    // for each output.
    m_Buffers.Allocate(size_t(kRow * (2 * lInputs + lOutputs)));
    float* p = m_Buffers.data();
    for (auto [pRows, lRows] : { std::pair(&m_vDry, lInputs), { &m_vUnitIn, lInputs }, { &m_vUnitOut, lOutputs } })
        for (long i = 0; i < lRows; ++i, p += kRow)
            pRows->push_back(p);
}

void RoomSimulatorChain::Set(const TRoomSettings& settings)
{
    // Changes among the three YardStick modes stay within one unit and need no reset here. m_eMode
    // is set before Unit() is used, so the settings reach the unit that will run.
    const bool bOtherUnit = (settings.m_eMode == kRoomQRS) != (m_eMode == kRoomQRS);
    m_eMode = settings.m_eMode;
    Unit().Set(settings);
    for (long o = 0; o < m_lNumOutputs; ++o) {
        const TRoomOutput& output = settings.m_aOutputs[o];
        const bool bAll = output.m_iDrySource == TRoomOutput::kAllInputs;
        const long lSource = std::min(long(output.m_iDrySource), m_lNumInputs - 1);
        // For all inputs the level is shared out: with two inputs and a level of 1, each gets 0.5.
        const float fGain = bAll ? output.m_fDryLevel / float(m_lNumInputs) : output.m_fDryLevel;
        for (long i = 0; i < m_lNumInputs; ++i)
            m_DryMixer.SetGain(i, o, bAll || i == lSource ? fGain : 0.0f);
    }
    if (bOtherUnit) {
        // Reset marks the chain as fresh. The old mark is put back so that a chain already playing
        // isn't reset once more at its next block.
        const bool bFresh = m_bFresh;
        Reset();
        Unit().Restart();
        m_bFresh = bFresh;
    }
}

void RoomSimulatorChain::Reset()
{
    Unit().Reset();
    m_InputFilter.Reset();
    m_OutputFilter.Reset();
    m_Converter.Reset();
    m_DryMixer.Reset();
    m_bFresh = true;
}

void RoomSimulatorChain::Filter(RoomSimulatorAntiAliasFilter& filter, long lChannels, float** ppIn, float** ppOut)
{
    for (long c = 0; c < lChannels; ++c) {
        filter.SetInput(c, ppIn[c]);
        filter.SetOutput(c, ppOut[c]);
    }
    filter.Process();
}

void RoomSimulatorChain::RunQRS(float** ppOut, long lFrames)
{
    Filter(m_InputFilter, m_lNumInputs, m_vDry.data(), m_vUnitIn.data());
    TProcessInfo unit(0,
                      m_Converter.ConvertForward(m_vUnitIn.data(), m_vUnitIn.data(), int(m_lNumInputs), int(lFrames)),
                      m_vUnitIn.data(), m_vUnitOut.data());
    // A short block may yield no frame at the lower rate. The way back still runs, as the host
    // needs all its frames.
    if (unit.m_lFrames > 0)
        m_QRS.Process(&unit);
    m_Converter.ConvertBackward(m_vUnitOut.data(), ppOut, int(m_lNumOutputs), int(lFrames));
    Filter(m_OutputFilter, m_lNumOutputs, ppOut, ppOut);
}

long RoomSimulatorChain::OnProcess(TProcessInfo* pInfo)
{
    if (m_bFresh)
        Reset(); // settings made since the last reset apply from the first frame on
    m_bFresh = false;
    const long lFrames = pInfo->m_lFrames;
    m_ProcData.BeginBlock(lFrames, pInfo->m_lPosition);
    for (size_t c = 0; c < m_vDry.size(); ++c) // the outputs may be the inputs
        CopyFinite(pInfo->m_ppInputs[c], m_vDry[c], lFrames);
    if (m_eMode == kRoomQRS) {
        RunQRS(pInfo->m_ppOutputs, lFrames);
    } else {
        TProcessInfo unit(pInfo->m_lPosition, lFrames, m_vDry.data(), pInfo->m_ppOutputs);
        m_YardStick.Process(&unit);
    }
    // Comes after the unit has written the outputs, and uses the copy because these may have
    // replaced the inputs.
    m_DryMixer.Process(m_vDry.data(), pInfo->m_ppOutputs, lFrames);
    return lFrames;
}
}
