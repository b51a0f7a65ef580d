/*
 * Runs a chain of effect modules on mono or stereo sound, with a pad, two LFOs and an envelope
 * follower that modulate their parameters. Coefficients takes in parameter values: continuous ones
 * go to rows that hold a value per control block, while types and modes wait in the chain until
 * its Update hands them to Apply. OnProcess applies what is pending, copies the input to m_apSound
 * and works through the block in parts, for which Modulate fills the rows and Play then runs the
 * modules, the mix and the limiter. The modules read the rows through pointers connected once in
 * the constructor.
 */
#include "loops/multifx/ZestFX.h"
#include "dsp/FiniteSound.h"
#include "dsp/Units.h"
#include "loops/multifx/FilterKnobs.h"
#include "loops/multifx/NumberDisplay.h"
#include "loops/multifx/ZestParams.h"
#include "platform/VectorDSP.h"
#include <stdexcept>

inline namespace vxdsp {

using namespace Zest;

static constexpr float kFadeMs = 46.0f;

// Allows 1 to 1, 1 to 2 and 2 to 2 channels. It is called in the initializer of the base class, so
// a wrong configuration throws before any member is built. Later code relies on there being at
// least one input, and as many inputs as outputs if it isn't one.
static long CheckedOutputs(long lInputs, long lOutputs)
{
    if (lOutputs < 1 || lOutputs > 2 || (lInputs != 1 && lInputs != lOutputs))
        throw std::invalid_argument("configuration issue");
    return lOutputs;
}

CZestFX::TLfo::TLfo(CProcData& procData)
    : m_Lfo(procData, false), m_Song(procData.m_fFs), m_vValues(size_t(procData.m_lNumControlBlocks))
{
    // The LFO writes into the buffer that RunLfo then scales by the depth, and that the second LFO
    // may read as modulation of its rate.
    m_Lfo.SetOutput(0, m_vValues.data());
}
void CZestFX::TLfo::SetRate(float fHertz)
{
    // With song sync this is called for every part, so a rate that hasn't changed isn't passed on.
    if (std::exchange(m_fRate, fHertz) != fHertz)
        m_Lfo.SetRate(fHertz);
}

// The follower has its own copy of the process data, because it runs over stretches of a part
// whose lengths differ from what the modules process. m_vEnvelope has one value more than there
// are control blocks: the level at the start, then one for the end of each block.
CZestFX::CZestFX(float fFs, long lInputs, long lKeys, long lOutputs, long lMaxFrames, CSyncValues const* pShown)
    : CBasicFX(fFs, lInputs, CheckedOutputs(lInputs, lOutputs), nullptr, lMaxFrames), m_pShown(pShown),
      m_ProcData(lMaxFrames, fFs, std::min(lMaxFrames, 16L)), m_avSound{ CAlignedBuffer<float>(size_t(lMaxFrames)),
                                                                         CAlignedBuffer<float>(size_t(lMaxFrames)) },
      m_avReject(m_avSound),
      m_avWork(m_avSound), m_apSound{ m_avSound[0].data(), m_avSound[1].data() }, m_apWork{ m_avWork[0].data(),
                                                                                            m_avWork[1].data() },
      m_Rows(m_ProcData, kZestTargets), m_Pad(m_ProcData), m_aLfos{ TLfo(m_ProcData), TLfo(m_ProcData) },
      m_FollowerData(m_ProcData), m_Follower(m_FollowerData), m_vEnvelope(size_t(m_ProcData.m_lNumControlBlocks) + 1),
      m_BandPass(m_ProcData, lOutputs, m_apWork, kFadeMs, kFadeMs),
      m_Distortion1(m_ProcData, lOutputs, m_apWork, kFadeMs, kFadeMs),
      m_Distortion2(m_ProcData, lOutputs, m_apWork, kFadeMs, kFadeMs),
      m_Distortion3(m_ProcData, lOutputs, m_apWork, kFadeMs, kFadeMs),
      m_Filter(m_ProcData, lOutputs, eType_LP2_SVF,
               { .m_bOversample = true, .m_ppFadeBuffers = m_apWork, .m_fFadeInMs = kFadeMs, .m_fFadeOutMs = kFadeMs }),
      m_ModFX(m_ProcData, lOutputs, m_apWork, kFadeMs, kFadeMs),
      m_Bass(m_ProcData, lOutputs, m_apWork, kFadeMs, kFadeMs),
      m_Compressor(m_ProcData, lOutputs, m_apWork, kFadeMs, kFadeMs), m_BandReject(m_ProcData, m_BandPass),
      m_Mix(m_ProcData), m_Limiter(m_ProcData, lOutputs, m_apWork, kFadeMs, kFadeMs),
      m_InputGain(CGlide::Frames(20.0f, fFs), 1.0f)
{
    m_lNumKeys = lKeys;
    // Each module reads and writes the same buffers, so the chain can run them in another order
    // without new connections.
    for (CGen* p : std::initializer_list<CGen*>{ &m_BandPass, &m_Distortion1, &m_Distortion2, &m_Filter, &m_ModFX,
                                                 &m_Distortion3, &m_Bass, &m_Compressor, &m_BandReject }) {
        m_Chain.Add(*p); // in the order of kZestModules
        for (long c = 0; c < lOutputs; ++c) {
            p->SetInput(c, m_apSound[c]);
            p->SetOutput(c, m_apSound[c]);
        }
    }
    // What the band pass rejects goes to buffers of its own, which the band reject reads in place
    // of m_apSound. This has to come after the loop above, which connected its input to m_apSound;
    // its output stays there.
    for (long c = 0; c < lOutputs; ++c) {
        m_BandPass.SetBandRejectBuffer(c, m_avReject[c].data());
        m_BandReject.SetInput(c, m_avReject[c].data());
    }

    const struct { CGen& m_Module; long m_lInput, m_lParam; } aKnobs[] = {
        { m_BandPass, 0, kLowCutoff },          { m_BandPass, 1, kHighCutoff },
        { m_BandPass, 2, kLowResonance },       { m_BandPass, 3, kHighResonance },
        { m_BandReject, 0, kRejectMix },        { m_Distortion1, 0, kDrive1 },
        { m_Distortion2, 0, kDrive2 },          { m_Distortion3, 0, kDrive3 },
        { m_Filter, 0, kCutoff },               { m_Filter, 1, kResonance },
        { m_Filter, 2, kFilterDrive },          { m_Filter, 3, kFilterMix },
        { m_ModFX, CModFlanger::kMix, kModFXMix }, { m_ModFX, CModFlanger::kFrequency, kModFXRate },
        { m_Bass, 0, kBassAmount },             { m_Bass, 1, kBassTune },
        { m_Compressor, 0, kCompressorAmount }, { m_Compressor, 2, kCompressorRelease },
    };
    // From here on a module sees modulation just by reading its row, so the rows' memory must not
    // move.
    for (const auto& knob : aKnobs)
        knob.m_Module.SetModulation(knob.m_lInput, m_Rows.Row(ZestRow(knob.m_lParam)));
    for (long lParam : { kModFXMix, kModFXRate })
        m_Rows.KeepSteps(ZestRow(lParam));
    m_Filter.SetMix(0.0f);
    for (TParamEntry const& type : kFilterTypes) // creates every model, so that the audio thread needn't
        m_Filter.SetTypeAndMode(long(type.value));
    // The loop has left the last type of the menu selected, so the starting type is chosen again.
    m_Filter.SetTypeAndMode(eType_LP2_SVF);
    m_Filter.UpdateCurrentFilter();
    // Gives the module the delay, depth, spread and feedback of the first mode before a parameter
    // has arrived.
    Apply(kModFXMode, 0.0f);
}

void CZestFX::Coefficients(long lParam, float f)
{
    // Row 0 means that the parameter has none. One that has a row can still have a case below, as
    // the cutoff does.
    if (const long lRow = m_Rows.RowOf(lParam))
        m_Rows.Set(lRow, f);
    const bool bOn = f > 0.5f;
    // The value of a target menu is itself a parameter's index, so it is looked up in the same way
    // as lParam above. Only the cases for targets use the result.
    const long lRow = m_Rows.RowOf(long(f)); // for targets
    // Set for every parameter rather than for a chosen few, since drives, switches and targets all
    // decide which modules run. UpdateUsed then works it out once, however many values have come
    // in.
    m_bUsedChanged = true;
    switch (lParam) {
    case kBandPassOn: m_BandPass.SetUsed(bOn); break;
    case kModFXOn: m_ModFX.SetUsed(bOn); break;
    case kBassOn: m_Bass.SetUsed(bOn); break;
    case kCompressorOn: m_Compressor.SetUsed(bOn); break;
    case kDistortionOn: m_bDistortionOn = bOn; break;
    case kFilterOn: m_bFilterOn = bOn; break;
    // The row has the drive already; this copy lets UpdateUsed see whether the knob itself is at
    // 0.
    case kDrive1: m_afDrive[0] = f; break;
    case kDrive2: m_afDrive[1] = f; break;
    case kDrive3: m_afDrive[2] = f; break;
    case kCutoff: m_fCutoff = f; break;
    // Types and modes aren't set here: the chain gets the value together with the module it
    // concerns, and Apply sets it later, since a module such as CZestDistortion may change its
    // mode only while faded out.
    case kBandPassType: m_Chain.Change(lParam, f, m_BandPass); break;
    case kDistortionType1: m_Chain.Change(lParam, f, m_Distortion1); break;
    case kDistortionType2: m_Chain.Change(lParam, f, m_Distortion2); break;
    case kDistortionType3: m_Chain.Change(lParam, f, m_Distortion3); break;
    case kFilterType: m_Chain.Change(lParam, f, m_Filter); break;
    case kModFXMode: m_Chain.Change(lParam, f, m_ModFX); break;
    case kBassMode: m_Chain.Change(lParam, f, m_Bass); break;
    case kCompressorMode: m_Chain.Change(lParam, f, m_Compressor); break;
    // The limiter isn't one of the chain's modules, but its mode takes the same way through Update
    // and Apply.
    case kLimiter: m_Chain.Change(lParam, f, m_Limiter); break;
    case kInputGain: m_InputGain.Set(GainFromDb(f)); break;
    case kXOn:
    // The comparison serves as the index of the axis, 0 for X and 1 for Y; the LFOs below are
    // chosen in the same way.
    case kYOn: m_Pad.SetOn(lParam == kYOn, bOn); break;
    case kX:
    case kY: m_Pad.SetPosition(lParam == kY, f); break;
    case kXTarget1: m_Pad.SetTarget(0, 0, lRow); break;
    case kXTarget2: m_Pad.SetTarget(0, 1, lRow); break;
    case kYTarget1: m_Pad.SetTarget(1, 0, lRow); break;
    case kYTarget2: m_Pad.SetTarget(1, 1, lRow); break;
    case kXDepth1: m_Pad.SetDepth(0, 0, f); break;
    case kXDepth2: m_Pad.SetDepth(0, 1, f); break;
    case kYDepth1: m_Pad.SetDepth(1, 0, f); break;
    case kYDepth2: m_Pad.SetDepth(1, 1, f); break;
    case kEnvelopeOn: m_EnvelopeAim.SetOn(bOn); break;
    case kEnvelopeTarget: m_EnvelopeAim.SetRow(lRow); break;
    case kInputScale: m_Follower.SetInputGain(f); break;
    case kLfo1On:
    case kLfo2On: m_aLfos[lParam == kLfo2On].m_Aim.SetOn(bOn); break;
    case kLfo1Target:
    case kLfo2Target: m_aLfos[lParam == kLfo2Target].m_Aim.SetRow(lRow); break;
    case kLfo1Shape:
    case kLfo2Shape: m_aLfos[lParam == kLfo2Shape].m_Lfo.SetWave(long(f)); break;
    default: break;
    }
}

// Called back by the chain's Update, at the start of a block or in Reset, with values that
// Coefficients has passed to Change.
void CZestFX::Apply(long lParam, float f)
{
    const long l = long(f);
    switch (lParam) {
    case kBandPassType: return m_BandPass.SetMode(l);
    case kDistortionType1: return m_Distortion1.SetMode(l);
    case kDistortionType2: return m_Distortion2.SetMode(l);
    case kDistortionType3: return m_Distortion3.SetMode(l);
    case kFilterType:
        m_lFilterType = std::max(l, 0L); // settings may hold the value of a menu's separator, -1
        // Whether the filter runs depends on its type. Update is followed by UpdateUsed, so the
        // new type counts in the same block.
        m_bUsedChanged = true;
        m_Filter.SetTypeAndMode(m_lFilterType);
        break;
    case kModFXMode: {
        static constexpr struct
        {
            float m_fDelay, m_fDepth, m_fSpread, m_fFeedback;
        } kModes[] = { // seconds
                       { 0.001f, 0.002f, 0.0f, 0.0f },
                       { 0.002f, 0.003f, 1.0f, 0.15f },
                       { 0.004f, 0.001f, 1.0f, 0.0f },
                       { 0.001f, 0.005f, 1.0f, 0.65f }
        };
        // Values outside 1 to 3 fall back to the first entry, so the index stays inside the table.
        const auto& mode = kModes[l >= 1 && l <= 3 ? l : 0];
        // The module takes shares of 30 ms for the delay and of 5 ms for the depth. Mode 1 gives
        // 0.002 / 0.03, about 0.067, and 0.003 / 0.005 = 0.6; mode 3 reaches the full depth of 1.
        m_ModFX.SetDelay(mode.m_fDelay / 0.03f);
        m_ModFX.SetDepth(mode.m_fDepth / 0.005f);
        m_ModFX.SetStereoSpread(mode.m_fSpread);
        m_ModFX.SetFeedback(mode.m_fFeedback);
        break;
    }
    case kBassMode: return m_Bass.SetMode(l);
    case kCompressorMode: return m_Compressor.SetMode(l);
    case kLimiter: return m_Limiter.SetMode(l);
    default: break;
    }
}

// Lets UpdateUsed keep a module running whose knob is at 0 but which a modulator may raise.
bool CZestFX::IsAimedAt(long lRow) const
{
    return m_Pad.AimsAt(lRow) || m_EnvelopeAim.GetRow() == lRow || m_aLfos[0].m_Aim.GetRow() == lRow ||
           m_aLfos[1].m_Aim.GetRow() == lRow;
}

// Distortions and filters that do nothing because their amount is 0, and isn't modulated, don't run
void CZestFX::UpdateUsed()
{
    // Clearing the flag while reading it makes this cheap to call for every block.
    if (!std::exchange(m_bUsedChanged, false))
        return;
    CZestDistortion* const ap[] = { &m_Distortion1, &m_Distortion2, &m_Distortion3 };
    // Adding i to the first drive's row requires the rows of the three drives to follow one
    // another. A drive of 0.0005 counts as 0, so that distortion runs only if a modulator aims at
    // it.
    for (int i = 0; i < 3; ++i)
        ap[i]->SetUsed(m_bDistortionOn && (m_afDrive[i] >= 0.001f || IsAimedAt(ZestRow(kDrive1) + i)));
    // Only for types whose knob is an amount does a cutoff of 0 mean no effect; the others run
    // whatever the cutoff is.
    m_Filter.SetUsed(m_bFilterOn &&
                     (!FilterKnobs(m_lFilterType).m_bAmount || m_fCutoff >= 0.001f || IsAimedAt(ZestRow(kCutoff))));
}

void CZestFX::Reset()
{
    // Pending types come first, then the decision which modules run, and only then the resets, so
    // these meet the modules in their final state.
    m_Chain.Update([this](long lParam, float f) { Apply(lParam, f); }, true);
    UpdateUsed();
    m_Chain.Reset();
    m_Limiter.Reset();
    m_Mix.Reset();
    m_InputGain.Jump();
    m_Rows.Reset();
    m_Blocks.Reset();
    for (TLfo& lfo : m_aLfos) {
        lfo.m_Lfo.Reset();
        lfo.m_Aim.Reset();
    }
    m_EnvelopeAim.Reset();
    m_Pad.Reset();
    // The follower isn't reset here: with the flag cleared, RunEnvelope does it when the envelope
    // is next heard.
    m_bFollows = false;
}

void CZestFX::RunLfo(int iLfo)
{
    TLfo& lfo = m_aLfos[iLfo];
    if (!lfo.m_Aim.IsHeard()) {
        // Show posts this value, so an LFO that isn't heard is displayed at rest.
        lfo.m_fLast = 0.0f;
        return;
    }
    // Only the second LFO can have its rate modulated by the other one, because the first has
    // already run for this part. It reads values that were scaled by the first one's depth.
    const bool bRateMoves = iLfo == 1 && m_aLfos[0].m_Aim.GetRow() == ZestRow(kLfo2Rate);
    // Connected anew each time, so that null takes the buffer away once the first LFO aims
    // elsewhere.
    if (iLfo == 1)
        lfo.m_Lfo.SetModulation(0, bRateMoves ? m_aLfos[0].m_vValues.data() : nullptr);
    if (lfo.m_Song.IsOn()) {
        lfo.m_Song.BeginBlock({ m_ProcData.m_lPosition, m_ProcData.m_lFrames, nullptr, nullptr });
        lfo.SetRate(lfo.m_Song.GetHertz());
        // Following the song's phase would undo a modulated rate, so then only the basic rate
        // comes from the song.
        if (!bRateMoves)
            lfo.m_Lfo.FollowPhase(lfo.m_Song.GetPhase());
    }
    lfo.m_Lfo.Process();
    // The row already includes what earlier modulators have added to the depth. A value of 1 at
    // full depth becomes 0.5, and a negative depth turns the movement over.
    float const* const pDepth = m_Rows.Row(iLfo ? ZestRow(kLfo2Depth) : ZestRow(kLfo1Depth));
    for (long k = 0; k < m_ProcData.m_lNumSubBlocks; ++k)
        lfo.m_vValues[k] *= 0.5f * std::clamp(pDepth[k], -1.0f, 1.0f);
    lfo.m_fLast = lfo.m_vValues[size_t(m_ProcData.m_lNumSubBlocks) - 1];
    lfo.m_Aim.Add(m_Rows, lfo.m_vValues.data());
}

// Follows the side chain, or without one the sound itself. pOut: one value for the end of each control block.
void CZestFX::Follow(const TProcessInfo& info, long lFrom, long lFrames, float* pOut)
{
    float* const* const ppKeys = info.m_ppInputs + m_lNumInputs;
    // The keys lie behind the main inputs. The first one is preferred, and if it is null the last
    // one is taken; if that is null as well, pKey is null and the sound itself is followed.
    float* const pKey = m_lNumKeys < 1 ? nullptr : ppKeys[0] ? ppKeys[0] : ppKeys[m_lNumKeys - 1];
    // A channel without a key of its own gets pKey, so a mono side chain feeds both channels of a
    // stereo sound.
    for (long c = 0; c < m_lNumOutputs; ++c)
        m_Follower.SetInput(c, lFrom + (!pKey ? m_apSound[c] : c < m_lNumKeys && ppKeys[c] ? ppKeys[c] : pKey));
    m_Follower.SetOutput(0, pOut);
    m_FollowerData.BeginBlock(lFrames);
    m_Follower.Process();
    // Kept without the depth, as the level at which the next control block begins.
    m_fFollowed = pOut[m_FollowerData.m_lNumSubBlocks - 1];
}

void CZestFX::RunEnvelope(const TProcessInfo& info, long lFrom, long lFrames)
{
    const long lCount = m_ProcData.m_lNumSubBlocks, lBlock = m_ProcData.m_lControlBlockSize;
    float const* const pDepth = m_Rows.Row(ZestRow(kEnvelopeDepth));
    if (!m_EnvelopeAim.IsHeard()) { // with depth 0 it runs on, because it may take seconds to reach the sound's level
        m_bFollows = false;
        return;
    }
    // On the first part after a pause the follower starts from silence instead of from an old
    // level.
    if (!std::exchange(m_bFollows, true)) {
        m_Follower.Reset();
        m_fFollowed = 0.0f;
    }
    // Each control block has the level at which it begins
    float const *const pAttack = m_Rows.Row(ZestRow(kAttack)), *const pRelease = m_Rows.Row(ZestRow(kRelease));
    float* const pLevel = m_vEnvelope.data();
    // Follow writes the levels from the next slot on, each at the end of a control block, which
    // makes it the start of the one after.
    pLevel[0] = m_fFollowed;
    for (long k = 0, lEnd = 0; k < lCount; k = lEnd) { // in runs of blocks with the same times
        for (lEnd = k + 1; lEnd < lCount && pAttack[lEnd] == pAttack[k] && pRelease[lEnd] == pRelease[k];)
            ++lEnd;
        // The times are converted to milliseconds and set only when they differ from the last ones
        // used.
        if (std::exchange(m_fAttack, pAttack[k]) != pAttack[k])
            m_Follower.SetAttack(EnvelopeMsOf(std::clamp(pAttack[k], 0.0f, 1.0f)));
        if (std::exchange(m_fRelease, pRelease[k]) != pRelease[k])
            m_Follower.SetRelease(EnvelopeMsOf(std::clamp(pRelease[k], 0.0f, 1.0f)));
        // The last control block may be short. With 40 frames in blocks of 16, a run over blocks 1
        // and 2 has min(48, 40) - 16 = 24 frames and fills slots 2 and 3.
        Follow(info, lFrom + k * lBlock, std::min(lEnd * lBlock, lFrames) - k * lBlock, pLevel + k + 1);
    }
    // The depth is applied only after all runs, and m_fFollowed stays as it was, so the depth
    // never feeds back into the next part's starting level.
    for (long k = 0; k < lCount; ++k)
        pLevel[k] *= pDepth[k];
    m_fEnvelope = pLevel[lCount - 1];
    m_EnvelopeAim.Add(m_Rows, pLevel);
}

// Each modulator can also modulate those that come after it
void CZestFX::Modulate(const TProcessInfo& info, long lFrom, long lFrames)
{
    // Render has to come first, because the modulators add to what the rows hold.
    m_Rows.Render();
    m_Pad.Add(m_Rows);
    RunLfo(0);
    RunLfo(1);
    RunEnvelope(info, lFrom, lFrames);
}

void CZestFX::Play(const TProcessInfo& info, long lFrom, long lFrames)
{
    float const* apDry[2];
    float *apSound[2], *apOut[2];
    for (long c = 0; c < m_lNumOutputs; ++c) {
        // A mono input serves both outputs. The dry sound is the input itself, before the input
        // gain.
        apDry[c] = info.m_ppInputs[std::min(c, m_lNumInputs - 1)] + lFrom;
        apOut[c] = info.m_ppOutputs[c] + lFrom;
        apSound[c] = m_apSound[c];
        // Source and destination may overlap, which a forward copy to a lower address allows.
        // Parts still to come lie behind the frames overwritten here and stay intact.
        if (lFrom > 0) // the modules work where the buffers begin
            std::copy_n(m_apSound[c] + lFrom, lFrames, m_apSound[c]);
        // While the band pass is active, its reject buffers start at zero, so the band reject
        // finds nothing there from the part before.
        if (m_BandPass.GetActive())
            Vec::Clear(m_avReject[c].data(), Vec::TLen(lFrames));
        // The limiter works in the caller's output buffers, which can be others on each call, so
        // it is connected here and not in the constructor.
        m_Limiter.SetInput(c, apOut[c]);
        m_Limiter.SetOutput(c, apOut[c]);
    }
    m_Chain.Process();
    // The limiter follows the mix and the output level, so it acts on the dry share as well.
    m_Mix.Process(m_Rows.Row(ZestRow(kMix)), m_Rows.Row(ZestRow(kOutput)), apDry, apSound, apOut, m_lNumOutputs);
    m_Limiter.Process();
}

void CZestFX::TakePeaks(float const* const* ppSound, long lFrames, float* pPeaks) const
{
    // Peaks only grow from call to call, until Show has posted them and clears them.
    for (long c = 0; c < m_lNumOutputs; ++c)
        pPeaks[c] = std::max(pPeaks[c], Vec::MaxMagnitude(ppSound[c], Vec::TLen(lFrames)));
}

void CZestFX::Show(const TProcessInfo& info)
{
    TakePeaks(info.m_ppOutputs, info.m_lFrames, m_aafPeaks[1]);
    m_lSinceShown += info.m_lFrames;
    // At 48 kHz this is 480 frames: blocks of 128 are posted on every fourth call, after 512
    // frames.
    if (float(m_lSinceShown) < 0.01f * m_fFs) // often enough for a screen
        return;
    m_lSinceShown = 0;
    // The values belong to the end of this block, moved back by the plug-in's own delay.
    const long long llAt = info.m_lPosition + info.m_lFrames - GetProcessDelay();
    for (unsigned i = 0; i < 2; ++i) {
        m_pShown->Post(kShownLfo1 + i, double(m_aLfos[i].m_fLast), llAt);
        const long c = std::min(long(i), m_lNumOutputs - 1); // mono is shown on both
        m_pShown->Post(kShownInput + i, double(DbFromGain(m_aafPeaks[0][c])), llAt);
        m_pShown->Post(kShownOutput + i, double(DbFromGain(m_aafPeaks[1][c])), llAt);
    }
    m_pShown->Post(kShownEnvelope, m_bFollows ? double(m_fEnvelope) : 0.0, llAt);
    // Clears both rows at once, the input's peaks and the output's.
    std::fill_n(m_aafPeaks[0], 4, 0.0f);
}

long CZestFX::OnProcess(TProcessInfo* pInfo)
{
    const long lFrames = pInfo->m_lFrames;
    // An empty block leaves pending changes for the next one.
    if (lFrames < 1)
        return lFrames;
    m_Chain.Update([this](long lParam, float f) { Apply(lParam, f); });
    UpdateUsed();
    const TRamp gain = m_InputGain.Next(lFrames);
    for (long c = 0; c < m_lNumOutputs; ++c) {
        // The sound is worked on in m_apSound, so the caller's input stays available to Play as
        // the dry sound.
        CopyFinite(pInfo->m_ppInputs[std::min(c, m_lNumInputs - 1)], m_apSound[c], lFrames);
        gain.Scale(m_apSound[c], m_apSound[c], lFrames);
    }
    // Taken after the input gain, and before Play overwrites m_apSound with processed sound.
    if (m_pShown)
        TakePeaks(m_apSound, lFrames, m_aafPeaks[0]);
    m_Blocks.Run(
        *pInfo, [=, this](long lFrom, long lPart) { Modulate(*pInfo, lFrom, lPart); },
        [=, this](long lFrom, long lPart, bool bGoesOn) {
            // The follower has to hear these frames too, or its level would lag behind the sound.
            // The rows stay as they are: m_vEnvelope only receives the output, and m_fFollowed
            // carries the level on. This must precede Play, which overwrites the sound that is
            // followed.
            if (bGoesOn && m_bFollows)
                Follow(*pInfo, lFrom, lPart, m_vEnvelope.data());
            Play(*pInfo, lFrom, lPart);
        });
    if (m_pShown)
        Show(*pInfo);
    return lFrames;
}
}
