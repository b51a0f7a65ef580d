/*
 * Turns one singer into a choir: the input is analysed for pitch and cut into grains, from which
 * six voices sing the held notes, and is mixed with its own delayed direct sound. CUnisonChoir
 * copies the host's input and leaves notes and timing to CSynth, while the backplane collects that
 * input and renders it in control blocks. Settings arrive as a whole through Set; bend and
 * modulation wheel come separately and have to survive it.
 */
#include "instruments/choir/UnisonChoir.h"
#include "dsp/FiniteSound.h"
#include <algorithm>

inline namespace vxdsp {

static constexpr long kFadeBlocks = 12; // control blocks in which a voice fades out when another note takes it

CUnisonChoirBackplane::CUnisonChoirBackplane(CProcData& procData, long lOutputs)
    : TGridBackplane(procData, lOutputs), m_Analyzer(m_ControlBlock, 1), m_Cutter(m_ControlBlock, 1, &m_Analyzer),
      m_HighPass(m_ControlBlock, 0.0f), m_Mixer(m_ControlBlock, 1 + kVoices, lOutputs, nullptr),
      m_Past(size_t(kDirectDelay))
{
    m_Analyzer.SetOrder(CAKF_PeriodicityAnalyzer::OrderForRate(procData.m_fFs));
    m_Analyzer.SetOverlap(8);
    m_Analyzer.SetMinFrequency(40.0f);
    m_Analyzer.SetMaxFrequency(1000.0f);
    m_Analyzer.SetDelegate(&m_Cutter);
    for (auto* p : { &m_In, &m_Direct, &m_Pitch, &m_Voicing })
        p->Allocate(size_t(m_ControlBlock.m_lControlBlockSize));
    m_HighPass.SetType(eBQHighPass);
    m_HighPass.SetFrequency(20.0f);
    m_HighPass.SetInput(0, m_In.data());
    m_HighPass.SetOutput(0, m_In.data());
    m_Analyzer.SetInput(0, m_In.data());
    m_Analyzer.SetOutput(1, m_Pitch.data());
    m_Analyzer.SetOutput(2, m_Voicing.data());
    m_Mixer.SetInput(0, m_Direct.data());
    for (long v = 0; v < kVoices; ++v) {
        m_apVoices[v] = std::make_unique<CUnisonChoirVoice>(m_ControlBlock, m_Cutter, m_Block, uint32_t(v + 1));
        m_Mixer.SetInput(v + 1, m_apVoices[v]->Output());
    }
    for (long c = 0; c < lOutputs; ++c)
        m_Mixer.SetOutput(c, Out(c));
    m_Mixer.SetSmoothing(20.0f);
}

void CUnisonChoirBackplane::Set(TUnisonChoirSettings const& s)
{
    // The bend is playing state, not a setting, so it is saved before the whole block is replaced.
    // Pitch, voicing and offset need no such care, as Render writes them anew.
    const float fBend = m_Block.m_fBend;
    m_Block = s.m_Voices;
    m_Block.m_fBend = fBend;
    m_fMaxOffset = s.m_fMaxOffset;
    m_Mixer.SetLevel(0, s.m_fDirectLevel);
    for (long v = 0; v < kVoices; ++v) {
        m_Mixer.SetLevel(v + 1, s.m_fVoicesLevel);
        // Spreads the voices evenly: at full spread they stand at -1, -0.6, -0.2, 0.2, 0.6 and 1.
        m_Mixer.SetPan(v + 1, s.m_fPanSpread * (2.0f * float(v) / float(kVoices - 1) - 1.0f));
    }
}

void CUnisonChoirBackplane::Reset()
{
    m_Cutter.Reset(); // resets the analyser, too
    m_HighPass.Reset();
    m_Mixer.Reset();
    for (auto& pVoice : m_apVoices)
        pVoice->Reset();
    for (auto* p : { &m_In, &m_Past })
        p->Clear();
    m_uPast = 0;
    ResetGrid();
}

// Renders a control block from the input that was collected during the last one
void CUnisonChoirBackplane::Render()
{
    const long lFrames = m_ControlBlock.m_lControlBlockSize;
    // The input is already a block late when it gets here, so the ring adds only the rest: with
    // blocks of 64 it is 1984, in all 2048. A block must not be longer than kDirectDelay.
    const size_t uDelay = size_t(kDirectDelay - lFrames);
    for (size_t i = 0; i < size_t(lFrames); ++i) {
        m_Past[m_uPast] = m_In[i];
        // The size is added before the subtraction to keep the unsigned index from wrapping. The
        // direct sound is taken before the high-pass, which overwrites m_In.
        m_Direct[i] = m_Past[(m_uPast + m_Past.size() - uDelay) % m_Past.size()];
        m_uPast = (m_uPast + 1) % m_Past.size();
    }
    m_HighPass.Process();
    m_Cutter.Process();
    // Read after the cutter has run, since the analyser behind it fills both buffers. Voices get
    // one value per block.
    m_Block.m_fPitch = m_Pitch[0];
    m_Block.m_fVoicing = m_Voicing[0];
    m_Block.m_fOffset = m_fMaxOffset * m_fWheel;
    for (auto& pVoice : m_apVoices)
        pVoice->Process(); // also silent ones, which keep following the input
    m_Mixer.Process();
}

CUnisonChoir::CUnisonChoir(float fFs, long lOutputs, CBasicFXHost* pHost, long lMaxFrames)
    : CSynth(fFs, 1, lOutputs, pHost, lMaxFrames, 1.0f / fFs), m_In(size_t(lMaxFrames))
{
    m_lNumVoices = CUnisonChoirBackplane::kVoices;
    // CSynth was given a block of one frame, hence the conversion: twelve blocks of 64 make 768.
    m_lShutdownBlocks = kFadeBlocks * CUnisonChoirBackplane::ControlBlockFor(fFs); // frames
    m_eKybdMode = kPoly;
    SetBackplane(new CUnisonChoirBackplane(m_ProcData, lOutputs));
    Set({});
    Reset();
}

void CUnisonChoir::Set(TUnisonChoirSettings const& s)
{
    m_lPolyphony = s.m_lVoices;
    m_fBendUp = s.m_fBendUp;
    m_fBendDown = s.m_fBendDown;
    Backplane().Set(s);
}

long CUnisonChoir::OnProcess(TProcessInfo* pInfo)
{
    // Without an input the choir hears silence.
    if (float const* const p = pInfo->m_ppInputs[0])
        CopyFinite(p, m_In.data(), pInfo->m_lFrames);
    else
        m_In.Clear();
    float* apIn[] = { m_In.data() };
    TProcessInfo info(pInfo->m_lPosition, pInfo->m_lFrames, apIn, pInfo->m_ppOutputs, pInfo->m_pEventSink);
    return CSynth::OnProcess(&info);
}
}
