/*
 * Runs sound through a chain of gate, pan, filter, two distortions, modulation effect, delay and
 * reverb, whose settings are moved by a pad and by step sequencer lanes. Coefficients stores the
 * settings, many of them in modulation rows that the modules read directly. Modulate renders these
 * rows and adds the pad and the lanes; ProcessPart then copies the input, runs the chain in place
 * and mixes the result with the input. OnProcess first applies waiting changes of type and mode,
 * then settles which modules run, and only then renders.
 */
#include "loops/multifx/BriskFX.h"
#include "dsp/FiniteSound.h"
#include "dsp/Units.h"
#include "loops/multifx/BriskFXParams.h"
#include "loops/multifx/FilterKnobs.h"
#include "platform/Memory.h"
#include "platform/VectorDSP.h"
#include <stdexcept>

inline namespace vxdsp {

using namespace Brisk;

static constexpr long kControlBlock = 16;
static constexpr float kFadeMs = 46.0f, kInputGainMs = 20.0f;

// The parameters of the modulation rows. The first row belongs to no parameter.
static constexpr long kModulated[] = {
    kNone,          kPan,         kFilterCutoff,   kFilterResonance, kFilterMix,
    kExciter,       kDirt,        kModFXDelay,     kModFXRate,       kModFXDepth,
    kModFXFeedback, kModFXMix,    kDelayMix,       kDelayFeedback,   kDelayCutoff,
    kReverbMix,     kMix,         kOutput,         Of(0, kDepth),    Of(0, kSwing),
    Of(0, kAttack), Of(0, kHold), Of(0, kRelease), Of(1, kDepth),    Of(1, kSwing),
    Of(1, kAttack), Of(1, kHold), Of(1, kRelease), Of(2, kDepth),    Of(2, kSwing),
    Of(2, kAttack), Of(2, kHold), Of(2, kRelease),
};

// Accepts one channel into one or two, and two into two; two into one throws. As it is called for
// an argument of the base class, a wrong configuration throws before any member is built.
static long CheckedChannels(long lInputs, long lOutputs)
{
    if (lInputs < 1 || lOutputs < 1 || lInputs > 2 || lOutputs > 2 || (lInputs != 1 && lInputs != lOutputs))
        throw std::invalid_argument("configuration issue");
    return lOutputs;
}

// The sequencer keeps a pointer to m_vSteps, so that vector must not be resized later. Its inputs
// 1 to 4 read the lane's rows for attack, hold, release and swing, in the order of aShape.
CBriskFX::TLane::TLane(CProcData& procData, CModulationRows& rows, int iLane)
    : m_Steps(procData), m_vSteps(size_t(procData.m_lNumControlBlocks)), m_vScaled(m_vSteps.size()),
      m_lDepthRow(rows.RowOf(Of(iLane, kDepth)))
{
    m_Steps.SetOutput(0, m_vSteps.data());
    m_PanAim.SetRow(rows.RowOf(kPan));
    const int aShape[] = { kAttack, kHold, kRelease, kSwing };
    for (int i = 0; i < 4; ++i) {
        const long lRow = rows.RowOf(Of(iLane, aShape[i]));
        m_Steps.SetModulation(i + 1, rows.Row(lRow));
        rows.SetAtOnce(lRow);
    }
}

// m_vBuffers is divided into four stretches of lMaxFrames: two channels of sound, then two work
// buffers. The modules that fade in and out share the work buffers.
CBriskFX::CBriskFX(float fFs, long lInputs, long lOutputs, long lMaxFrames)
    : CBasicFX(fFs, lInputs, CheckedChannels(lInputs, lOutputs), nullptr, lMaxFrames),
      m_ProcData(lMaxFrames, fFs, kControlBlock),
      m_vBuffers(size_t(4 * lMaxFrames)), m_apSound{ m_vBuffers.data(), m_vBuffers.data() + lMaxFrames },
      m_apWork{ m_apSound[1] + lMaxFrames, m_apSound[1] + 2 * lMaxFrames }, m_Rows(m_ProcData, kModulated),
      m_Pad(m_ProcData, m_Rows.RowOf(kPan)), m_Gate(m_ProcData, lOutputs), m_Pan(m_ProcData, lOutputs),
      m_Filter(m_ProcData, lOutputs, eType_LP2_SVF,
               { .m_bOversample = true, .m_ppFadeBuffers = m_apWork, .m_fFadeInMs = kFadeMs, .m_fFadeOutMs = kFadeMs }),
      m_Exciter(m_ProcData, lOutputs, m_apWork, kFadeMs, kFadeMs),
      m_Tube(m_ProcData, lOutputs, m_apWork, kFadeMs, kFadeMs),
      m_ModFX(m_ProcData, lOutputs, m_apWork, kFadeMs, kFadeMs),
      m_Delay(m_ProcData, lOutputs, long(6.0f * fFs), m_apWork, kFadeMs, kFadeMs),
      m_Reverb(m_ProcData, lOutputs, m_apWork, kFadeMs, kFadeMs), m_InputGain(CGlide::Frames(kInputGainMs, fFs), 1.0f),
      m_MixStage(m_ProcData, 1.3f), m_pMix(m_Rows.Row(m_Rows.RowOf(kMix))),
      m_pOutput(m_Rows.Row(m_Rows.RowOf(kOutput))), m_apLimited{ m_Rows.Row(m_Rows.RowOf(kDelayFeedback)),
                                                                 m_Rows.Row(m_Rows.RowOf(kDelayCutoff)) },
      m_Tempo(fFs)
{
    for (int i = 0; i < kLanes; ++i) {
        m_aLanes[i] = std::make_unique<TLane>(m_ProcData, m_Rows, i);
        // The gate has two inputs for each lane: the steps, which Aim connects or removes, and the
        // depth, which stays connected here.
        m_Gate.SetModulation(CBriskFXGate::kLanes + i, m_Rows.Row(m_aLanes[i]->m_lDepthRow));
    }
    // Creates a filter of every model, so that the audio thread needn't
    for (TypeAndMode e : { eType_LP2_XP, eType_LP2_MG, eType_LP2_K20, eType_LP2_BQ, eType_BP2_BQ_ZestFX,
                           eType_Bitcrusher, eType_Comb_PM, eType_RingMod, eType_Downsample, eType_LP2_SVF })
        m_Filter.SetTypeAndMode(e);
    m_Filter.SetMix(0.0f); // the modulation row holds the whole mix
    m_Exciter.SetMode(CZestDistortion::kExciter);
    m_Tube.SetMode(CZestDistortion::kDirt);

    for (long lParam : { long(kPan), long(kModFXDelay), long(kModFXRate), long(kModFXDepth), long(kModFXFeedback),
                         long(kModFXMix), long(kDelayMix), long(kDelayFeedback), long(kDelayCutoff), long(kReverbMix),
                         long(Of(0, kDepth)), long(Of(1, kDepth)), long(Of(2, kDepth)) })
        m_Rows.KeepSteps(m_Rows.RowOf(lParam));
    // Connects one input of a module to the row of one parameter, so that the module follows the
    // knob and its modulation without further calls.
    struct TWire
    {
        CGen& m_Module;
        long m_lInput, m_lParam;
    };
    for (const TWire& wire : { TWire{ m_Pan, 0, kPan },
                               { m_Filter, 0, kFilterCutoff },
                               { m_Filter, 1, kFilterResonance },
                               { m_Filter, 3, kFilterMix },
                               { m_Exciter, 0, kExciter },
                               { m_Tube, 0, kDirt },
                               { m_ModFX, CModFlanger::kDelay, kModFXDelay },
                               { m_ModFX, CModFlanger::kDepth, kModFXDepth },
                               { m_ModFX, CModFlanger::kFrequency, kModFXRate },
                               { m_ModFX, CModFlanger::kFeedback, kModFXFeedback },
                               { m_ModFX, CModFlanger::kMix, kModFXMix },
                               { m_Delay, CCrossfeedDelayMod::kMix, kDelayMix },
                               { m_Delay, CCrossfeedDelayMod::kFeedback, kDelayFeedback },
                               { m_Delay, CCrossfeedDelayMod::kTone, kDelayCutoff },
                               { m_Reverb, 1, kReverbMix } })
        wire.m_Module.SetModulation(wire.m_lInput, m_Rows.Row(m_Rows.RowOf(wire.m_lParam)));

    // The order of this list is the order in which the sound passes the modules. Input and output
    // are the same buffer, so each module works on the result of the one before.
    for (CGen* pModule : std::initializer_list<CGen*>{ &m_Gate, &m_Pan, &m_Filter, &m_Exciter, &m_Tube, &m_ModFX,
                                                       &m_Delay, &m_Reverb }) {
        for (long c = 0; c < lOutputs; ++c) {
            pModule->SetInput(c, m_apSound[c]);
            pModule->SetOutput(c, m_apSound[c]);
        }
        m_Chain.Add(*pModule);
    }
}

void CBriskFX::TickleMemory() { TickleMemoryRange(m_vBuffers.data(), m_vBuffers.size() * sizeof(float)); }

// Waiting changes are applied first, because a new filter type can alter which modules UpdateUsed
// turns on. Only then are the chain, the rows, the modulators and the glides set back.
void CBriskFX::Reset()
{
    m_Chain.Update([this](long lParam, float fValue) { ApplyInSilence(lParam, fValue); }, true);
    UpdateUsed();
    m_Chain.Reset();
    m_Rows.Reset();
    m_Pad.Reset();
    for (auto& pLane : m_aLanes) {
        pLane->m_Steps.Reset();
        pLane->m_Aim.Reset();
        pLane->m_PanAim.Reset();
    }
    m_Blocks.Reset();
    m_InputGain.Jump();
    m_MixStage.Reset();
}

void CBriskFX::Coefficients(long lParam, float fValue)
{
    // Numbers beyond kShownLane belong to lanes, kLaneStride apart. Whole strides are taken off,
    // so that LaneCoefficient sees the numbers of the first lane: one that lies two strides
    // further is passed on with lane index 2. Numbers beyond the last lane are ignored.
    if (lParam > kShownLane) {
        const long lLane = (lParam - kShownLane) / kLaneStride;
        return lLane < kLanes ? LaneCoefficient(int(lLane), lParam - lLane * kLaneStride, fValue) : void();
    }
    // Row 0 belongs to no parameter and must not take a value. The row for pan isn't set from here
    // either; it is moved by modulation.
    if (const long lRow = m_Rows.RowOf(lParam); lRow > 0 && lParam != kPan)
        m_Rows.Set(lRow, fValue);
    // Set for every parameter that gets here, whether or not it matters; the next OnProcess then
    // works out once which modules run, however many parameters have changed.
    m_bUsedMayChange = true;
    const bool bOn = fValue > 0.5f;
    // The value of a target parameter is itself the number of the parameter to be moved.
    const auto rowOf = [&] { return m_Rows.RowOf(long(fValue)); };
    switch (lParam) {
    case kFilterOn: m_bFilterOn = bOn; break;
    // Not applied here: the chain keeps the value until Update passes it to ApplyInSilence. The
    // modes of delay and reverb take the same way.
    case kFilterType: m_Chain.Change(lParam, fValue, m_Filter); break;
    case kFilterCutoff: m_fCutoff = fValue; break;
    case kDistortionOn: m_bDistortionOn = bOn; break;
    case kExciter: m_fExciter = fValue; break;
    case kDirt: m_fDirt = fValue; break;
    case kModFXOn: m_ModFX.SetUsed(bOn); break;
    case kDelayOn: m_Delay.SetUsed(bOn); break;
    case kDelaySync: m_bDelaySynced = bOn; break;
    case kDelayLeft:
    case kDelayRight: m_afDelayTimes[lParam - kDelayLeft] = fValue; break;
    case kDelayMode: m_Chain.Change(lParam, fValue, m_Delay); break;
    case kReverbOn: m_Reverb.SetUsed(bOn); break;
    case kReverbTime: m_Reverb.SetSize(fValue); break;
    case kReverbMode: m_Chain.Change(lParam, fValue, m_Reverb); break;
    case kInputGain: m_InputGain.Set(GainFromDb(fValue)); break;
    case kXOn:
    case kYOn: m_Pad.SetOn(int(lParam - kXOn), bOn); break;
    case kX:
    case kY: m_Pad.SetPosition(int(lParam - kX), fValue); break;
    case kXTarget1:
    case kXTarget2: m_Pad.SetTarget(0, lParam == kXTarget2, rowOf()); break;
    case kXDepth1:
    case kXDepth2: m_Pad.SetDepth(0, lParam == kXDepth2, fValue); break;
    case kYTarget1:
    case kYTarget2: m_Pad.SetTarget(1, lParam == kYTarget2, rowOf()); break;
    case kYDepth1:
    case kYDepth2: m_Pad.SetDepth(1, lParam == kYDepth2, fValue); break;
    case kShownLane: m_lShownLane = std::clamp(long(fValue), 0L, long(kLanes - 1)); break;
    default: break;
    }
}

// lParam has to be a number of the first lane already; iLane tells which lane is meant. Knobs that
// can be modulated go to that lane's own rows, the others straight to its sequencer.
void CBriskFX::LaneCoefficient(int iLane, long lParam, float fValue)
{
    TLane& lane = *m_aLanes[iLane];
    switch (lParam) {
    case kLaneOn: lane.m_bOn = fValue > 0.5f; return Aim(iLane);
    case kTarget: lane.m_lTarget = long(fValue); return Aim(iLane);
    case kDepth:
    case kSwing:
    case kAttack:
    case kHold:
    case kRelease: return m_Rows.Set(m_Rows.RowOf(Of(iLane, int(lParam))), fValue);
    case kRate: return lane.m_Steps.SetRate(fValue);
    case kAttackCurve: return lane.m_Steps.SetAttackCurve(fValue);
    // The release gets its curve with the sign turned: a value of 0.5 is passed on as -0.5.
    case kReleaseCurve: return lane.m_Steps.SetReleaseCurve(-fValue);
    case kNumSteps: return lane.m_Steps.SetNumSteps(long(fValue));
    default: break;
    }
    using TSetStep = void (CStepSequencer::*)(long, float);
    // Each step setting has a run of kMaxSteps numbers, one for each step, so kStepTie + 3 sets
    // the tie of the step with index 3.
    for (const auto& [iFirst, pSet] :
         std::initializer_list<std::pair<int, TSetStep>>{ { kStepValue, &CStepSequencer::SetStepAmp },
                                                          { kStepTie, &CStepSequencer::SetStepTie },
                                                          { kStepLength, &CStepSequencer::SetStepLength },
                                                          { kStepRest, &CStepSequencer::SetStepRest } })
        if (lParam >= iFirst && lParam < iFirst + kMaxSteps)
            return (lane.m_Steps.*pSet)(lParam - iFirst, fValue);
}

// Connects a lane to its target after a change of either the target or the switch. Pan goes
// through an aim of its own, because its steps are bipolar and get turned; the gate reads the
// steps directly; other targets are moved through their row.
void CBriskFX::Aim(int iLane)
{
    TLane& lane = *m_aLanes[iLane];
    const bool bPan = lane.m_lTarget == kPan, bGate = lane.m_lTarget == kGateMix || lane.m_lTarget == kGateAdd;
    lane.m_Steps.SetBipolar(bPan);
    lane.m_PanAim.SetOn(lane.m_bOn && bPan);
    lane.m_Aim.SetOn(lane.m_bOn);
    // Row 0 keeps the general aim away from pan, which would otherwise be moved twice.
    lane.m_Aim.SetRow(bPan ? 0 : m_Rows.RowOf(lane.m_lTarget));
    // These are the steps before scaling by depth, since the gate reads the depth at its other
    // input. A null pointer disconnects a lane that is off or aims elsewhere.
    m_Gate.SetModulation(iLane, lane.m_bOn && bGate ? lane.m_vSteps.data() : nullptr);
    if (bGate)
        m_Gate.SetGateMode(lane.m_lTarget == kGateAdd ? CBriskFXGate::kOpensWithHigh : CBriskFXGate::kClosesWithLow,
                           iLane);
    m_bUsedMayChange = true;
}

// Compares rows, not parameter numbers. A lane that moves pan has row 0 in m_Aim, so it doesn't
// match a parameter that has a row of its own.
bool CBriskFX::IsTarget(long lParam) const
{
    const long lRow = m_Rows.RowOf(lParam);
    return m_Pad.AimsAt(lRow) ||
           std::any_of(m_aLanes.begin(), m_aLanes.end(), [=](auto const& p) { return p->m_Aim.GetRow() == lRow; });
}

// Distortions and filters that do nothing because their amount is 0, and isn't modulated, don't run
void CBriskFX::UpdateUsed()
{
    // A knob at 0 isn't enough to stop a module: with a lane or the pad aimed at it, the amount
    // may rise at any moment.
    const auto changesSound = [this](long lParam, float fAmount) { return fAmount >= 0.001f || IsTarget(lParam); };
    // For types marked m_bAmount the cutoff knob counts as an amount, and the filter rests when
    // that does nothing. Filters of other types run whenever they are switched on.
    m_Filter.SetUsed(m_bFilterOn && (!FilterKnobs(m_lFilterType).m_bAmount || changesSound(kFilterCutoff, m_fCutoff)));
    m_Exciter.SetUsed(m_bDistortionOn && changesSound(kExciter, m_fExciter));
    m_Tube.SetUsed(m_bDistortionOn && changesSound(kDirt, m_fDirt));
    m_bUsedMayChange = false;
}

// The chain calls this from Update. Only three parameters are handed to m_Chain.Change, so
// whatever is neither the reverb's nor the delay's mode is the filter type.
void CBriskFX::ApplyInSilence(long lParam, float fValue)
{
    const auto lValue = long(fValue);
    if (lParam == kReverbMode) {
        m_Reverb.SetMode(SchroederReverbMode(lValue));
    } else if (lParam == kDelayMode) {
        m_Delay.SetFilterMode(CCrossfeedDelayMod::DelayMode(lValue));
    } else {
        m_lFilterType = std::max(lValue, 0L); // settings may hold the value of a menu's separator, -1
        m_Filter.SetTypeAndMode(m_lFilterType);
        m_Filter.SetDrive(m_lFilterType == eType_Peaking ? 0.5f : 0.0f);
        // The new type may treat its cutoff as an amount where the old one didn't, or the reverse.
        m_bUsedMayChange = true;
    }
}

// The pad comes first, so that it also moves the step modulators
void CBriskFX::Modulate()
{
    const auto uBlocks = Vec::TLen(m_ProcData.m_lNumSubBlocks);
    // Starts the rows from the knobs again, so that what the pad and the lanes add doesn't pile up
    // from block to block.
    m_Rows.Render();
    m_Pad.Add(m_Rows);
    for (auto& pLane : m_aLanes) {
        TLane& lane = *pLane;
        float *const pDepth = m_Rows.Row(lane.m_lDepthRow), *const pScaled = lane.m_vScaled.data();
        // Runs after the pad and the earlier lanes have been added, so their movement of this
        // lane's shape takes effect in the same block.
        lane.m_Steps.Process();
        // Knob and modulation together may leave the range: a depth of 0.8 moved by 0.5 gives 1.3
        // and is held at 1.
        Vec::Clip(pDepth, -1.0f, 1.0f, pDepth, uBlocks);
        Vec::Mul(lane.m_vSteps.data(), pDepth, pScaled, uBlocks);
        lane.m_Aim.Add(m_Rows, pScaled);
        if (lane.m_PanAim.IsHeard()) {
            // Works in place, so it has to follow m_Aim.Add. For such a lane m_fLast below takes
            // the turned value.
            Vec::Negate(pScaled, pScaled, uBlocks); // high steps are on the left
            lane.m_PanAim.Add(m_Rows, pScaled);
        }
        lane.m_fLast = pScaled[uBlocks - 1];
        lane.m_fLastStep = lane.m_vSteps[uBlocks - 1];
    }
    // Comes after all lanes, as each of them may still move these rows. A feedback of 0.9 raised
    // by 0.4 is limited to 1, for example.
    for (float* pRow : m_apLimited)
        Vec::Clip(pRow, 0.0f, 1.0f, pRow, uBlocks);
}

// When synced, times below 1 are parts of a whole note, others are bars
void CBriskFX::SetDelayTimes()
{
    m_Tempo.Process(m_ProcData.m_lPosition, m_ProcData.m_lFrames);
    for (long c = 0; c < 2; ++c) {
        const float f = m_afDelayTimes[c];
        // At 120 quarter notes a minute in 4/4, a whole note and a bar both last 2000 ms: 0.25
        // gives 500 ms, and 2 gives 4000 ms. Exactly 1 counts as a bar, which differs from a whole
        // note in other metres.
        m_Delay.SetDelayRate(c, !m_bDelaySynced ? f : f * (f < 1.0f ? m_Tempo.m_fWholeNoteMs : m_Tempo.m_fBarMs));
    }
}

// Handles one part of the host's block, lFrames from lFrom on, with the rows that Modulate has
// prepared.
void CBriskFX::ProcessPart(TProcessInfo* pInfo, long lFrom, long lFrames)
{
    const auto takePeak = [=](float& fPeak, float const* p) {
        fPeak = std::max(fPeak, Vec::MaxMagnitude(p, Vec::TLen(lFrames)));
    };
    const TRamp gain = m_InputGain.Next(lFrames);
    float const* apIn[2];
    float* apOut[2];
    for (long c = 0; c < m_lNumOutputs; ++c) {
        // A single input feeds both outputs.
        apIn[c] = pInfo->m_ppInputs[std::min(c, m_lNumInputs - 1)] + lFrom;
        apOut[c] = pInfo->m_ppOutputs[c] + lFrom;
        // The chain works on this copy, while apIn goes to the mix stage as it came, without the
        // input gain.
        CopyFinite(apIn[c], m_apSound[c], lFrames);
        gain.Scale(m_apSound[c], m_apSound[c], lFrames);
        // Peaks only grow here, from part to part: index 0 is the input after its gain, index 1
        // the final output.
        takePeak(m_aafPeaks[0][c], m_apSound[c]);
    }
    // Has to precede the chain, so that the delay runs with times that fit the tempo at this
    // position.
    if (m_Delay.GetUsed())
        SetDelayTimes();
    m_Chain.Process();
    m_MixStage.Process(m_pMix, m_pOutput, apIn, m_apSound, apOut, m_lNumOutputs);
    for (long c = 0; c < m_lNumOutputs; ++c)
        takePeak(m_aafPeaks[1][c], apOut[c]);
}

long CBriskFX::OnProcess(TProcessInfo* pInfo)
{
    const long lFrames = pInfo->m_lFrames;
    if (lFrames < 1)
        return 0;
    // Goes before the check below, because a new filter type sets m_bUsedMayChange and should
    // count in this same call.
    m_Chain.Update([this](long lParam, float fValue) { ApplyInSilence(lParam, fValue); });
    if (m_bUsedMayChange)
        UpdateUsed();
    // The first function renders the modulation, the second the sound of a part that uses it.
    m_Blocks.Run(
        *pInfo, [this](long, long) { Modulate(); },
        [=, this](long lFrom, long lPart, bool bGoesOn) {
            // The gate reads m_vSteps directly. When a part goes on, the first entry takes the
            // last step value that Modulate kept, so that the gate continues from there and not
            // from an older value.
            for (auto& pLane : m_aLanes)
                if (bGoesOn)
                    pLane->m_vSteps[0] = pLane->m_fLastStep;
            ProcessPart(pInfo, lFrom, lPart);
        });
    return lFrames;
}
}
