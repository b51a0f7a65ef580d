/*
 * Runs a guitar amplifier block by block: preamp, springs, tremolo or vibrato, power stage, an
 * optional fine structure filter and an output filter. The preamp writes to the output buffers,
 * and the later stages work on them in place. Coefficients only stores values and raises flags.
 * OnProcess then moves the knobs, sets the devices through Voice or VoicePreamp, resets what has
 * to start anew and clears the flags before it processes. The derived class supplies the springs
 * and the gain curve through virtual methods.
 */
#include "effects/amps/GuitarAmpEngine.h"
#include "dsp/Units.h"
#include "effects/amps/FineStructure.h"
#include "framework/Interpolator.h"
#include "params/SyncControllers.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static constexpr float kGlide = 1.5f; // ms, for filters that follow the gliding knobs

// lChannels must not exceed 2, the size of m_aEffect. The amps need at least one entry and must
// outlive the engine, since m_pModel points into them. The size given to m_FineStructure grows
// with the sample rate above 48 kHz: 512 at 44.1 and 48 kHz, 1024 at 96 kHz.
CGuitarAmpEngine::CGuitarAmpEngine(float fFs, long lChannels, CBasicFXHost* pHost, std::span<const TGuitarAmp> amps,
                                   std::span<const CModelEQ::EModel> toneStacks)
    : CBasicFX(fFs, lChannels, lChannels, pHost, kMaxFrames), m_ProcData(kMaxFrames, fFs, 0.0008f), m_Amps(amps),
      m_ToneStacks(toneStacks), m_Preamp(m_ProcData, lChannels), m_Effect(m_ProcData, lChannels), m_Song(fFs),
      m_Power(m_ProcData), m_FineStructure(m_ProcData, lChannels, long(512.0f * std::max(fFs / 48000.0f, 1.0f)), 306),
      m_Output(int(lChannels), 1, m_ProcData, true, false), m_EffectShare(CGlide::Frames(20.0f, fFs)), m_Start(fFs),
      m_pModel(&amps[0])
{
    ClearStages(m_Output);
    PrepareAmpShaper(m_Power, fFs);
    FineStructure(1); // makes the curves here and not while it plays
    m_Preamp.SetGlideTime(kGlide);
    m_Output.SetGlideTime(-1, 0, kGlide);
    for (long c = 0; c < lChannels; ++c)
        m_aEffect[c].Allocate(kMaxFrames);
}

void CGuitarAmpEngine::Coefficients(long lParam, float fValue)
{
    if (lParam == kModel || lParam == kToneStack) {
        m_bJumps = true; // settings bring them, too: in a glide the old drive would meet the new level
        // Compares with the old value, so it has to come before the store below. The same model
        // sent again makes the knobs jump but does not by itself reset springs and effect.
        m_bNewSound |= fValue != m_afParams[lParam];
        m_bReset |= m_bNewSound;
    }
    m_afParams[lParam] = fValue;
    m_bChanged = true;
}

void CGuitarAmpEngine::SetSpeed(const CCTRLPolySync& speed, float fValue)
{
    const long lType = speed.GetValueType(fValue);
    m_bFollowsSong = lType != 0;
    if (m_bFollowsSong)
        m_Song.SetSyncPeriod(lType == 1 ? fValue / speed.GetBarValue() : 0.0f, lType == 1 ? 0.0f : fValue);
    else
        m_Effect.SetRate(fValue);
}

// Sets all devices as the parameters ask for
void CGuitarAmpEngine::Voice()
{
    const auto Level = [this](EParam eParam) { return 0.2f * m_afParams[eParam] - 1.0f; };

    // Comes first, as VoicePreamp and the power stage settings below read m_pModel.
    SelectModel();
    VoicePreamp();

    const auto uToneStack = size_t(m_afParams[kToneStack]);
    CModelEQ& tone = m_Preamp.ToneStack();
    tone.SetParam(CModelEQ::kMidSwitch, 2.0f, false);
    tone.SetParam(CModelEQ::kModel, float(m_ToneStacks[uToneStack < m_ToneStacks.size() ? uToneStack : 0]), false);
    tone.SetParam(CModelEQ::kLow, Level(kBass), false);
    tone.SetParam(CModelEQ::kMid, Level(kMids), false);
    tone.SetParam(CModelEQ::kHigh, Level(kTreble), true);

    SelectSpring(long(m_afParams[kReverbType]));
    Springs().SetOn(m_afParams[kReverb] != 0.0f);
    Springs().SetWet(SpringLevel(m_afParams[kReverbLevel]));

    m_Effect.SetModel(long(m_afParams[kEffectType]));
    m_Effect.SetDepth(0.1f * m_afParams[kEffectDepth]);

    m_Power.SetType(m_pModel->m_ePower);
    m_Power.SetShape(m_pModel->m_fPowerShape);
    // The cubic curve runs without oversampling, whose filters would take from the treble
    m_Power.SetOversampling(m_fFs < 80000.0f && m_pModel->m_ePower != CWaveShaper::kLinCube ? 2 : 1);
}

void CGuitarAmpEngine::SelectModel()
{
    // An unknown ID keeps the model chosen before, which at the start is the first entry.
    if (const auto p = std::ranges::find(m_Amps, long(m_afParams[kModel]), &TGuitarAmp::m_lID); p != m_Amps.end())
        m_pModel = &*p;
    VoiceFineStructure(m_pModel->m_uFineStructure);
}

// Gains before and behind a distortion have to rise and fall together. So these knobs glide themselves, and not the
// gains that follow from them.
static constexpr CGuitarAmpEngine::EParam kGliding[] = { CGuitarAmpEngine::kGain, CGuitarAmpEngine::kMaster,
                                                         CGuitarAmpEngine::kPresence };

bool CGuitarAmpEngine::KnobsMove() const
{
    for (size_t i = 0; i < std::size(kGliding); ++i)
        if (m_aKnobs[i].Value() != m_afParams[kGliding[i]])
            return true;
    return false;
}

void CGuitarAmpEngine::MoveKnobs(long lFrames)
{
    for (size_t i = 0; i < std::size(kGliding); ++i) {
        CGlide& knob = m_aKnobs[i];
        const float fTo = m_afParams[kGliding[i]];
        if (m_bJumps)
            knob.JumpTo(fTo);
        // The time follows the distance, 25 ms per knob unit and at least 10 ms: from 0 to 10 it
        // takes 0.25 s, or 12000 frames at 48 kHz, and a step of 0.2 takes 10 ms. The length is
        // set only at rest, so a target that changes during a glide keeps the length already set.
        if (!knob.Moves())
            knob.SetLength(long(m_fFs * std::max(0.025f * std::abs(fTo - knob.Value()), 0.01f)));
        knob.To(fTo, lFrames);
    }
}

void CGuitarAmpEngine::VoicePreamp()
{
    static constexpr float kKnob[] = { 0.0f, 2.5f, 5.0f, 7.5f, 10.0f },
                           kMasterdB[] = { -60.0f, -10.0f, 0.0f, 4.0f, 12.0f };
    // Has to be a copy, because the knobs add their gains to it; in the model itself they would
    // pile up with each call. Master adds 0 dB at 5 and 12 dB at 10.
    TAmpVoicing voicing = m_pModel->m_Voicing;
    VoiceGain(*m_pModel, m_aKnobs[0].Value(), voicing);
    voicing.m_aStages[2].m_fGaindB += CInterpolator::GetInterpolatedValue(kKnob, kMasterdB, 5, m_aKnobs[1].Value());
    m_Preamp.Set(voicing, AmpPresence(m_pModel->m_ePresence, 0.2f * m_aKnobs[2].Value() - 1.0f));
    const TChainStage output[] = { { m_pModel->m_ePower == CWaveShaper::kOff ? eBQPeak : eBQHighPass, 20.0f, 0.707f,
                                     0.0f, GainFromDb(voicing.m_fOutputdB), true } };
    ApplyStages(m_Output, output, m_aOutput);
}

void CGuitarAmpEngine::VoiceFineStructure(unsigned uNumber)
{
    // Voice comes here after any parameter change, so an unchanged number has to return before the
    // response is set again.
    if (uNumber == m_uFineStructure)
        return;
    m_uFineStructure = uNumber;
    // The filter keeps its old response here, but OnProcess leaves it out while the number is 0.
    if (uNumber == 0)
        return;
    const TFineStructure fine = FineStructure(uNumber);
    m_FineStructure.SetMagResponse(long(fine.m_Freqs.size()), const_cast<float*>(fine.m_Freqs.data()),
                                   const_cast<float*>(fine.m_Levels.data()), 0);
}

void CGuitarAmpEngine::Reset()
{
    // Springs, effect and the other stages are reset in the next OnProcess, where this flag also
    // makes the knobs jump.
    m_bReset = true;
    m_bNewSound = false; // the next block begins at full level
    SelectModel();
    m_FineStructure.Reset(); // waits for its design: that block may be live
}

void CGuitarAmpEngine::Run(CGen& node, float* const* ppBuffers)
{
    for (long c = 0; c < m_lNumOutputs; ++c) {
        node.SetInput(c, ppBuffers[c]);
        node.SetOutput(c, ppBuffers[c]);
    }
    node.Process();
}

void CGuitarAmpEngine::RunEffect(const TProcessInfo& info)
{
    // Stands before the early return, so that the rate follows the song while the effect is off,
    // too.
    if (m_bFollowsSong && m_Song.Process(m_lPosition, info.m_lFrames))
        m_Effect.SetRate(m_Song.GetPeriodRate());
    // Has to be read before To moves the share. An effect that comes back from rest is reset, so
    // that nothing from its last use is heard.
    const bool bRested = m_EffectShare.Value() == 0.0f;
    const TRamp share = m_EffectShare.To(m_afParams[kEffect] != 0.0f, info.m_lFrames);
    if (share.Is(0.0f))
        return;
    if (bRested)
        m_Effect.Reset();
    if (m_bFollowsSong)
        m_Effect.FollowPhase(m_Song.GetBlockPhase());
    for (long c = 0; c < m_lNumOutputs; ++c) {
        m_Effect.SetInput(c, info.m_ppOutputs[c]);
        m_Effect.SetOutput(c, m_aEffect[c].data());
    }
    m_Effect.Process();
    for (long c = 0; c < m_lNumOutputs; ++c)
        share.Mix(info.m_ppOutputs[c], m_aEffect[c].data(), info.m_ppOutputs[c], info.m_lFrames);
}

long CGuitarAmpEngine::OnProcess(TProcessInfo* pInfo)
{
    constexpr long kPiece = 64;
    m_bJumps |= m_bReset;
    const bool bMoves = !m_bJumps && KnobsMove();
    // The preamp is voiced once per call, so longer blocks are cut while a knob glides. The flags
    // stay set for the pieces.
    if (bMoves && pInfo->m_lFrames > kPiece) {
        ProcessPieces(pInfo, kPiece);
        return pInfo->m_lFrames;
    }
    // bMoves was taken before this, so the piece in which a knob arrives still voices the preamp
    // with the final value.
    MoveKnobs(pInfo->m_lFrames);
    if (m_bChanged || m_bReset)
        Voice();
    else if (bMoves)
        VoicePreamp();
    if (m_bReset) {
        Springs().Reset();
        m_Effect.Reset();
        m_EffectShare.JumpTo(m_afParams[kEffect] != 0.0f);
    }
    if (m_bJumps) {
        m_Preamp.Reset();
        m_Power.Reset();
        m_FineStructure.Reset();
        m_Output.Reset();
        // Only a plain Reset() skips the soft start. A model or tone stack that was set since then
        // begins softly, even if its value is the same.
        m_bReset && !m_bNewSound ? m_Start.Skip() : m_Start.Begin();
    }
    m_bChanged = m_bReset = m_bJumps = m_bNewSound = false;

    m_ProcData.BeginBlock(pInfo->m_lFrames, m_lPosition);
    m_Preamp.Process(m_Start.Inputs(*pInfo, m_lNumInputs), pInfo->m_ppOutputs);
    Run(Springs(), pInfo->m_ppOutputs);
    RunEffect(*pInfo);
    Run(m_Power, pInfo->m_ppOutputs);
    if (m_uFineStructure)
        Run(m_FineStructure, pInfo->m_ppOutputs);
    Run(m_Output, pInfo->m_ppOutputs);
    return pInfo->m_lFrames;
}

void CGuitarAmpEngine::TickleMemory()
{
    m_Preamp.TickleMemory();
    m_Effect.TickleMemory();
    m_FineStructure.TickleMemory();
}
}
