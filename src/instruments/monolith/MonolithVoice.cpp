/*
 * Renders one voice of a string model: exciters move the string, pickups feed two sound buffers,
 * and mixer, wave shaper, filter and limiter work on these in place before they reach the outputs.
 * Setup connects the nodes through lines of a shared control bus and must come before rendering.
 * In a block, ProcessSrcNoMod fills the lines that depend on no modulation, ProcessSrcMod runs
 * LFOs, envelopes and the pitch sum, SoftenTargets smooths jumps in the target lines, and
 * ProcessDst makes the sound. Start tells a fresh note from a new stroke on a ringing string and
 * from legato, and this decides what is reset and what goes on.
 */
#include "instruments/monolith/MonolithVoice.h"
#include "framework/ControlSteps.h"
#include "instruments/monolith/MonolithParams.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>
#include <stdexcept>

inline namespace vxdsp {

static constexpr float kKeys[] = { 24.0f, 60.0f, 96.0f }; // low, middle and high in key scaling
static constexpr float kInvKeyRange = 1.0f / 59.795f;     // semitones in half the filter's range
static constexpr float kLimiterScale = 0.121346116f;
// Sets how quickly SoftenTargets lets a jump die away.
static constexpr float kTargetMs = 20.0f;

CMonolithVoice::CMonolithVoice(CProcData& p, long lMaxElements, long lExciters, long lPickups, long lOutputs,
                               float const* pfAngles)
    : m_ProcData(p), m_lOutputs(lOutputs), m_Detune(p, 0), m_Pitch(p, 0), m_Cutoff(p, 0), m_Velocity(p, 0),
      m_Convex(p, 0), m_Concave(p, 0), m_VoiceBend(p, 0), m_VoicePressure(p, 0), m_RandomA(p, 0), m_RandomB(p, 0),
      m_VibratoCtrl(p, 2), m_CtrlA(p, 2), m_CtrlB(p, 2), m_HeldA(p, 0), m_HeldB(p, 0),
      m_KeyScale(p), m_aLfos{ CPolyLfo(p, false), CPolyLfo(p, false), CPolyLfo(p, false), CPolyLfo(p, false),
                              CPolyLfo(p, false) },
      m_aCtrlEnvs{ CSegEnv(p, 5), CSegEnv(p, 5) }, m_MorphEnv(p, 9, 2), m_AmpEnv(p), m_PitchRouter(p),
      m_String(p, kKeys, 3, lMaxElements), m_aGuards{ CBoundGuard(p), CBoundGuard(p) }, m_PickupMixer(p, 2, 2, nullptr),
      m_WaveShaper(p), m_Filter(p, 1L), m_Limiter(p), m_fTargetWeight(WeightOfTime(p, kTargetMs))
{
    // Setup and ListExciters collect pointers in arrays of these fixed sizes, so larger counts
    // have to be refused here.
    if (lExciters > kMaxExciters || lPickups > kMaxPickups)
        throw std::invalid_argument("configuration issue");
    // Without this mixer the voice adds its two channels straight to the outputs, and the surround
    // settings have no effect.
    if (lOutputs > 2 && pfAngles)
        m_pSurroundMixer = std::make_unique<CMixer>(p, 2, lOutputs, pfAngles);
    for (long i = 0; i < lExciters; ++i)
        m_vpExciters.push_back(std::make_unique<CFDExcite>(p, nullptr));
    for (long i = 0; i < lPickups; ++i)
        m_vpPickups.push_back(std::make_unique<CFDPickup>(p));
}

template <class TEnv> static void SetUpPoints(TEnv& env, long lShape, long lSustain)
{
    // Segments count from 1; point 0 has no segment that leads to it.
    for (long s = 1; s <= env.GetEndSeg(); ++s) {
        env.SetShape(s, lShape);
        env.SetCurve(s, 0.0f);
        env.SetMapDepth(s, 0.0f);
    }
    env.SetGlobalCurve(0.0f);
    env.SetSustainSeg(lSustain);
    env.SetLoopSeg(2);
    env.SetAttackPeak(1);
}
void CMonolithVoice::SetUp(CSegEnv& env)
{
    env.SetMode(CSegEnv::kShapes);
    SetUpPoints(env, CSegEnv::kArchedMap, 3);
}
void CMonolithVoice::SetUp(CSegEnvV& env)
{
    env.SetMode(2); // by point
    SetUpPoints(env, CSegEnvV::kCurvedMap, 7);
}

// Divides the two buffers among the nodes. The bus has one line of m_lNumControlBlocks values for
// each ELine, and the audio buffer one channel of m_lMaxFrames for each index. Both must outlive
// the voice's use of them, because the nodes keep pointers into them.
void CMonolithVoice::Setup(float* pBus, float* pAudio)
{
    const auto line = [=, this](long l) { return pBus + l * m_ProcData.m_lNumControlBlocks; };
    const auto audio = [=, this](long l) { return pAudio + l * m_ProcData.m_lMaxFrames; };
    // SoftenTargets walks through the lines from here on by index, so the targets must follow each
    // other in ELine.
    m_pTargets = line(kStiffness);
    m_pNote = line(kNote);
    m_pGlide = line(kGlide);
    for (long i : { 0, 1 }) {
        // Channels 0 and 1 are the voice's working buffers, and the outputs start at channel 2.
        m_apSound[i] = audio(i);
        m_apOutputs[i] = audio(2 + i);
        // The guards, mixer and effects are given the buffer that the string writes to, so the
        // order of the calls in ProcessDst is also the order of the effects.
        m_aGuards[i].SetInput(0, m_apSound[i]);
        m_String.SetOutput(i, m_apSound[i]);
        m_PickupMixer.SetInput(i, m_apSound[i]);
        m_PickupMixer.SetOutput(i, m_apSound[i]);
        m_PickupMixer.SetLevelModOffset(i, 0.0f);
        m_PickupMixer.SetModulation(i, 0, line(kAmp));
        // Opposite pan positions keep the two pickup channels apart while the amplitude envelope
        // acts on both.
        m_PickupMixer.SetPan(i, i == 0 ? -1.0f : 1.0f);
        for (ICGen* p :
             { static_cast<ICGen*>(&m_WaveShaper), static_cast<ICGen*>(&m_Filter), static_cast<ICGen*>(&m_Limiter) }) {
            p->SetInput(i, m_apSound[i]);
            p->SetOutput(i, m_apSound[i]);
        }
    }
    if (m_pSurroundMixer) {
        m_pSurroundMixer->SetImposeLevel(1.0f);
        m_pSurroundMixer->SetCenterLevel(0.707f);
        for (long i = 0; i < m_lOutputs; ++i)
            m_pSurroundMixer->SetOutput(i, audio(2 + i));
        for (long i : { 0, 1 }) {
            m_pSurroundMixer->SetInput(i, m_apSound[i]);
            m_pSurroundMixer->SetModulation(i, 2, line(kDiversity + i));
        }
        SetDiversity(0.1f);
    }
    for (long i : { 0, 1 }) {
        OutputMixer().SetPan(i, 0.0f);
        OutputMixer().SetModulation(i, 1, line(kPickupPan + i));
    }

    // The string and what belongs to it
    m_String.SetModulation(0, line(kPitch));
    for (long i = 0; i < 4; ++i)
        m_String.SetModulation(1 + i, line(kStiffness + i));
    CFDPickup* apPickups[kMaxPickups] = {};
    for (size_t i = 0; i < m_vpPickups.size(); ++i) {
        apPickups[i] = m_vpPickups[i].get();
        apPickups[i]->SetModulation(0, line(kPickupPosition + long(i)));
    }
    m_String.SetPickups(long(m_vpPickups.size()), apPickups);
    // The bus has four lines for each of three exciters, so the third one's second line is kObject
    // + 9. Exciters beyond the third get no modulation here.
    for (size_t i = 0; i < std::min(m_vpExciters.size(), size_t(3)); ++i) {
        for (long k = 0; k < 4; ++k)
            m_vpExciters[i]->SetModulation(k, line(kObject + 4 * long(i) + k));
        m_vpExciters[i]->SetModulation(5, line(kGlide));
    }
    ListExciters();

    // Effects on the string's sound
    for (long i : { 0, 1 }) {
        m_WaveShaper.Set(&CWaveShaper::SetModulation, i, line(kWaveShape + i));
        m_Filter.Set(&CStateVarTV::SetModulation, i, line(kCutoff + i));
    }
    m_WaveShaper.Set(&CWaveShaper::SetReferenceLevel, 0.15f);
    m_Filter.Set(&CStateVarTV::SetQMode, 3L);
    SetFilterType(1);
    m_Limiter.SetType(CWaveShaper::kTanh);
    m_Limiter.SetInputScale(kLimiterScale);

    // Sources. Detune, glide and the voice's bend add up to the note's pitch.
    const struct
    {
        CSource* m_pSource;
        ELine m_eOut;
        float m_fMs;
    } aSources[] = {
        { &m_Detune, kNote, 10.0f },   { &m_Pitch, kGlide, 0.0f },     { &m_VoiceBend, kNote, 10.0f },
        { &m_Cutoff, kCutoff, 20.0f }, { &m_RandomA, kRandomA, 0.0f }, { &m_RandomB, kRandomB, 0.0f },
        { &m_CtrlA, kCtrlA, 20.0f },   { &m_CtrlB, kCtrlB, 20.0f },    { &m_VibratoCtrl, kVibratoCtrl, 20.0f },
        { &m_HeldA, kHeldA, 0.0f },    { &m_HeldB, kHeldB, 0.0f },     { &m_Velocity, kVelocity, 0.0f },
        { &m_Convex, kConvex, 0.0f },  { &m_Concave, kConcave, 0.0f }, { &m_VoicePressure, kPressure, 20.0f },
    };
    for (auto const& s : aSources) {
        s.m_pSource->SetOutput(0, line(s.m_eOut));
        s.m_pSource->SetTime(s.m_fMs);
    }
    // Input and output are the same line, so the bend is added to the note. ProcessSrcNoMod
    // therefore runs this source after the note has been summed.
    m_VoiceBend.SetInput(0, line(kNote));
    m_VoicePressure.SetInput(0, line(kChannelPressure));
    m_KeyScale.SetInput(0, line(kNote));
    m_KeyScale.SetOutput(0, line(kKeyScale));
    // Key 60 gives 0, and an octave above it gives 12 / 59.795, about 0.2.
    m_KeyScale.SetAdd(-60.0f);
    m_KeyScale.SetScale(kInvKeyRange);
    m_PitchRouter.SetInput(0, line(kNote));
    m_PitchRouter.SetOutput(0, line(kPitch));
    m_PitchRouter.SetModulation(1, line(kBend));
    m_PitchRouter.SetMin(1.0f);
    m_PitchRouter.SetMax(1.0f);
    m_PitchRouter.SetAddMode(CRouter::kAddSource);
    EnableVoiceCtrlProcessing(false);

    // Modulators
    for (long i = 0; i < kLfos; ++i) {
        CPolyLfo& lfo = m_aLfos[i];
        lfo.SetOutput(0, line(kLfo + i));
        // The first three LFOs take a controller as modulation; the other two are the jitters,
        // which make noise.
        if (i < 3) {
            lfo.SetModulation(3, line(kCtrlA));
            lfo.SetStartPhase(-1.0f); // runs on; the backplane sets the phase
        } else {
            lfo.SetWave(CPolyLfo::kNoise);
            lfo.SetCurve(0.0f);
        }
    }
    for (long i : { 0, 1 }) {
        m_aCtrlEnvs[i].SetOutput(0, line(i == 0 ? kEnv1 : kEnv2));
        SetUp(m_aCtrlEnvs[i]);
    }
    m_MorphEnv.SetOutput(0, line(kMorphEnvX));
    m_MorphEnv.SetOutput(1, line(kMorphEnvY));
    SetUp(m_MorphEnv);
    m_AmpEnv.SetOutput(0, line(kAmp));
    m_AmpEnv.SetStopOnSusNull(true);
    // With no decay and a sustain of 1 the envelope does not shape a held note; the string's own
    // movement does that.
    m_AmpEnv.SetDecay(0.0f);
    m_AmpEnv.SetSustain(1.0f);
    m_AmpEnv.SetRelease(10000.0f);
}

// ---- Notes

template <class F> void CMonolithVoice::ForEachNode(F&& f)
{
    // The nodes have different types, so f must be callable with each of them, as a generic lambda
    // is.
    for (CSource* p :
         { &m_Detune, &m_Pitch, &m_Cutoff, &m_Velocity, &m_Convex, &m_Concave, &m_VoiceBend, &m_VoicePressure,
           &m_RandomA, &m_RandomB, &m_VibratoCtrl, &m_CtrlA, &m_CtrlB, &m_HeldA, &m_HeldB })
        f(*p);
    for (long i = 0; i < 3; ++i) // not the jitters: after a reset they would be alike in all voices
        f(m_aLfos[i]);
    for (CSegEnv& env : m_aCtrlEnvs)
        f(env);
    for (CBoundGuard& guard : m_aGuards)
        f(guard);
    for (CGen* p : { static_cast<CGen*>(&m_MorphEnv), static_cast<CGen*>(&m_AmpEnv), static_cast<CGen*>(&m_String),
                     static_cast<CGen*>(&m_PickupMixer), static_cast<CGen*>(&m_WaveShaper),
                     static_cast<CGen*>(&m_Filter), static_cast<CGen*>(&m_Limiter) })
        f(*p);
    if (m_pSurroundMixer)
        f(*m_pSurroundMixer);
    for (auto& p : m_vpPickups)
        f(*p);
    for (auto& p : m_vpExciters)
        f(*p);
}

// Returns the voice to silence. It also serves ProcessDst when a guard has tripped.
void CMonolithVoice::Reset()
{
    ForEachNode([](auto& node) { node.Reset(); });
    // Bend and pressure of a single voice stay switched off until SetPitchbend or SetPressure is
    // called for it.
    m_VoiceBend.SetUsed(false);
    m_VoicePressure.SetUsed(false);
    m_lFadeLeft = 0;
    // The next block then takes its targets as they are instead of gliding to them from those of
    // an old note.
    m_bTargetsKnown = false;
}

// The voice counts as sounding while envelope, string and pickup mixer all carry a signal, and
// after that for as long as the filter still rings.
bool CMonolithVoice::GetSignal()
{
    return (m_AmpEnv.GetStage() != CADSRrc::kIdle && m_String.GetSignal() && m_PickupMixer.GetSignal()) ||
           m_Filter.GetSignal();
}

// Begins a note in one of three ways. Fresh: nothing is carried over. New stroke: a ringing string
// goes on and is struck again. Legato: pitch, velocity and its curves move on, but nothing is
// started.
void CMonolithVoice::Start(float fKey, float fVelocity, long lMode, float fRandomA, float fRandomB, float fBendRange)
{
    // Higher modes start no note.
    if (lMode > kStartLegato)
        return;
    // kStartAttack makes the note fresh even if the voice sounds. Otherwise a sounding voice gives
    // bSounds without bAnew, and legato gives neither.
    const bool bSounds = lMode != kStartAttack && GetSignal(), bAnew = lMode != kStartLegato && !bSounds;
    m_fVelocity = fVelocity;
    m_fKey = fKey;
    // A note that takes over the voice cancels a fade begun by Shutdown.
    m_lFadeLeft = 0;
    m_bTargetsKnown = m_bTargetsKnown && !bAnew;
    // The range counts as at least 2 semitones, with 2 more in reserve. A range of 2 gives
    // 2^(-4/12), about 0.79, and a range of 12 gives 2^(-14/12), about 0.45.
    m_String.SetNoteOnMaxRelFreq(std::exp2(-(std::max(fBendRange, 2.0f) + 2.0f) / 12.0f)); // room to bend

    const bool bAttack = lMode == kStartAttack, bLegato = lMode == kStartLegato;
    m_Pitch.SetValue(fKey, false);
    m_Velocity.SetValue(fVelocity, bAttack);
    // Both curves keep 0 and 1 in place and bend the middle: a velocity of 0.5 becomes 0.75 here
    // and 0.25 in m_Concave.
    m_Convex.SetValue((2.0f - fVelocity) * fVelocity, bAttack);
    m_Concave.SetValue(fVelocity * fVelocity, bAttack);
    m_RandomA.SetValue(fRandomA, !bLegato);
    m_RandomB.SetValue(fRandomB, !bLegato);
    // Samples the controllers as the note begins; later movements reach m_CtrlA and m_CtrlB but
    // not these held values.
    m_HeldA.SetValue(m_CtrlA.GetValue(!bLegato), !bLegato);
    m_HeldB.SetValue(m_CtrlB.GetValue(!bLegato), !bLegato);
    if (bLegato)
        return;
    // Legato returns before this line, so the glide line keeps measuring from the key that was
    // last struck.
    m_fStruckKey = fKey;
    if (bAnew) { // the voice's controllers have stood still since its last note
        m_VoicePressure.SetValue(0.0f, true);
        for (CSource* p : { &m_VoicePressure, &m_VoiceBend, &m_CtrlA, &m_CtrlB, &m_VibratoCtrl })
            p->Reset();
    }

    // The jitters are left running, as in ForEachNode.
    for (long i = 0; i < 3; ++i) {
        m_aLfos[i].Start();
        if (bAnew)
            m_aLfos[i].Forget();
    }
    for (CSegEnv& env : m_aCtrlEnvs) {
        env.SetStart(fVelocity, 0.0f, bAnew);
        env.Start();
    }
    m_MorphEnv.SetStart(fVelocity, 0.0f, bAnew);
    m_MorphEnv.Start();

    // A string that still rings stays as loud as it was, although its envelope starts again at 1
    const float fLevel = bSounds ? m_AmpEnv.GetLevel() : 1.0f;
    // The level was read above because the envelope is about to restart; m_String.SetStart
    // receives it below, so the string can make up for the change.
    m_AmpEnv.SetStart(fVelocity, bAnew);
    m_AmpEnv.Start();
    // The old positions must be read before SetStart replaces them, or the glide below would have
    // no starting point.
    const float afPlaces[] = { OutputMixer().GetStartPan(0), OutputMixer().GetStartPan(1) };
    OutputMixer().SetStart(fKey, false);
    if (bSounds) {
        m_AmpEnv.SetLevel(1.0f);
        // Moving from 0.3 to -0.1 adds 0.4 to the rest, so the sound begins where it was and
        // SoftenTargets takes it to the new place. The array starts at kStiffness, hence the
        // offset.
        for (long i : { 0, 1 }) // its sound glides to the new pan position
            m_aTargets[kPickupPan - kStiffness + i].m_fRest += afPlaces[i] - OutputMixer().GetStartPan(i);
    } else {
        // No sound is to go on, so remains of an earlier note are cleared from the string and the
        // effects.
        m_String.Reset();
        m_WaveShaper.Reset();
        m_Filter.Reset();
        if (m_pSurroundMixer)
            m_pSurroundMixer->Start();
    }
    m_PickupMixer.Start();
    // The string goes first because it answers the number of elements for this key, which exciters
    // and pickups need to find their places on it.
    const long lElements = m_String.SetStart(fVelocity, fKey, fLevel, 0.0f);
    m_String.Start();
    for (auto& p : m_vpExciters) {
        p->SetStart(fVelocity, fKey, lElements);
        p->Start();
    }
    for (auto& p : m_vpPickups) {
        p->SetStart(fKey, lElements);
        // On a ringing string the pickups keep running.
        if (bAnew)
            p->Start();
    }
    // Reads the key and velocity stored at the top of this method.
    CalcFilterCutoff(bAttack);
}

// Tells envelopes, string and exciters that the key was released. The sound may go on, so
// GetSignal and not this call shows when the voice is free.
void CMonolithVoice::Stop()
{
    for (CSegEnv& env : m_aCtrlEnvs) {
        env.SetStop();
        env.Stop();
    }
    m_MorphEnv.SetStop();
    m_MorphEnv.Stop();
    m_AmpEnv.Stop();
    m_String.Stop();
    for (auto& p : m_vpExciters)
        p->Stop();
}

// Begins a fade over the given number of control blocks, at least one, and answers false if the
// voice is silent already. With 4 blocks of 32 frames the fade takes 128 frames.
bool CMonolithVoice::Shutdown(long lControlBlocks)
{
    if (!GetSignal())
        return false;
    // A second call during the fade leaves its length and progress as they are.
    if (m_lFadeLeft == 0)
        m_lFadeLeft = m_lFadeLength = std::max(lControlBlocks, 1L) * m_ProcData.m_lControlBlockSize;
    return true;
}

void CMonolithVoice::SetPitchbend(float fSemitones)
{
    // A silent voice takes the bend at once, while a sounding one moves to it smoothly.
    m_VoiceBend.SetValue(fSemitones, !GetSignal());
    // A bend of 0 does not switch the source on, but once on it stays on until Reset, so that a
    // return to 0 is still carried out.
    if (fSemitones != 0.0f && !m_VoiceBend.GetUsed())
        m_VoiceBend.SetUsed(true);
}

void CMonolithVoice::SetPressure(float f)
{
    m_VoicePressure.SetValue(f, !GetSignal());
    // Unlike a bend, a pressure of 0 counts as use.
    m_VoicePressure.SetUsed(true);
}

void CMonolithVoice::EnableVoiceCtrlProcessing(bool bOn)
{
    for (CSource* p : { &m_VibratoCtrl, &m_CtrlA, &m_CtrlB })
        p->SetUsed(bOn);
}

void CMonolithVoice::SetCtrlValue(TCtrl eCtrl, bool bCommon, float f)
{
    // These sources add up two parts: part 0 is common to the voices, part 1 belongs to this one.
    // Other controllers are ignored.
    if (eCtrl >= kCtrlASource && eCtrl <= kVibratoSource)
        Ctrl(eCtrl).SetSubValue(f, bCommon ? 0 : 1, false);
}

void CMonolithVoice::SetInput(long lIndex, float* pBuffer)
{
    // All exciters get the same buffer; indices other than 0 are ignored.
    for (auto& p : m_vpExciters)
        if (lIndex == 0)
            p->SetInput(0, pBuffer);
}

// ---- Rendering

void CMonolithVoice::ProcessSrcNoMod()
{
    // Detune writes the note line and the key its own line, and the loop then needs both.
    m_Detune.Process();
    m_Pitch.Process();
    for (long j = 0; j < long(m_ProcData.m_lNumSubBlocks); ++j) {
        m_pNote[j] += m_pGlide[j];
        m_pGlide[j] -= m_fStruckKey;
    }
    m_KeyScale.Process(); // without the bend
    for (CSource* p : { &m_Cutoff, &m_RandomA, &m_RandomB, &m_HeldA, &m_HeldB, &m_CtrlA, &m_CtrlB, &m_VibratoCtrl,
                        &m_Velocity, &m_Convex, &m_Concave, &m_VoiceBend, &m_VoicePressure })
        p->Process();
}

// The pitch router adds the bend line to the note, so that line must be filled before this call.
void CMonolithVoice::ProcessSrcMod()
{
    for (CPolyLfo& lfo : m_aLfos)
        lfo.Process();
    for (CSegEnv& env : m_aCtrlEnvs)
        env.Process();
    m_MorphEnv.Process();
    m_AmpEnv.Process();
    m_PitchRouter.Process();
}

// Moves the controllers to their goals without a glide and answers whether one of them was still
// on its way.
bool CMonolithVoice::TakeHeadStart()
{
    bool bMoves = false;
    for (CSource* p : { &m_VoicePressure, &m_VoiceBend, &m_CtrlA, &m_CtrlB, &m_VibratoCtrl }) {
        // The comparison has to come before the reset, which makes both values equal.
        bMoves = bMoves || p->GetValue(true) != p->GetValue(false);
        p->Reset();
    }
    return bMoves;
}

// Hides jumps in the target lines. The difference between the expected value and the new one is
// kept as a rest, added to the line and made smaller with each step. uLeaping has one bit for each
// target that may jump, so there can be at most 32 targets.
void CMonolithVoice::SoftenTargets(bool bChanged, bool bStruck, uint32_t uLeaping)
{
    const TControlSteps steps(m_ProcData);
    // The lines from kDiversity on matter only with more than two outputs.
    const long lTargets = m_lOutputs > 2 ? kNumLines - kStiffness : kDiversity - kStiffness, lLast = steps.m_lCount - 1;
    for (long l = 0; l < lTargets; ++l) {
        float* const p = m_pTargets + l * m_ProcData.m_lNumControlBlocks;
        TTarget& target = m_aTargets[l];
        const bool bObject = l >= kObject - kStiffness && l < kPickupPosition - kStiffness;
        // The first block after a reset or a fresh note has nothing to glide from, and a newly
        // struck object should take its values at once. If the last value was 0.5, its step 0.01
        // and the new one is 0.3, the rest grows by 0.21.
        if (!m_bTargetsKnown || (bStruck && bObject))
            target = {};
        else if (bChanged && !(uLeaping >> l & 1)) // the movement that modulation was making anyway is no jump
            target.m_fRest += target.m_fLast + target.m_fStep - p[0];
        // With one step in a block, a jump and a movement look the same. The step kept for the
        // next forecast is then limited to about twice the old one, so that a jump is not expected
        // to go on.
        const float fStep = p[lLast] - (lLast > 0 ? p[lLast - 1] : target.m_fLast),
                    fLikely = bChanged && lLast == 0 ? 2.0f * std::abs(target.m_fStep) + 1e-4f : INFINITY;
        target.m_fStep = std::clamp(fStep, -fLikely, fLikely);
        // Read before the rest is added, so that the next comparison is made with the target
        // itself and not with its smoothed value.
        target.m_fLast = p[lLast];
        for (long j = 0; j <= lLast && target.m_fRest != 0.0f; ++j) {
            target.m_fRest -= WeightOfShare(m_fTargetWeight, steps.Share(j)) * target.m_fRest;
            // Ends the glide for good; the loop then skips this target until its next jump.
            if (std::abs(target.m_fRest) < 1e-6f)
                target.m_fRest = 0.0f;
            p[j] += target.m_fRest;
        }
    }
    m_bTargetsKnown = true;
}

void CMonolithVoice::ProcessDst()
{
    m_String.Process();
    // The guards check the string's output before the mixer and the effects use it.
    for (CBoundGuard& guard : m_aGuards)
        guard.Process();
    m_PickupMixer.Process();
    TakeWaveShape();
    m_WaveShaper.Process();
    m_Filter.Process();
    m_Limiter.Process();
    // Fading after the limiter covers the tails of all effects as well.
    if (m_lFadeLeft > 0)
        FadeOut();
    if (m_pSurroundMixer)
        m_pSurroundMixer->Process();
    else
        for (long i : { 0, 1 })
            Vec::Add(m_apSound[i], m_apOutputs[i], m_apOutputs[i], Vec::TLen(m_ProcData.m_lFrames));
    // Clears the voice so that a runaway state is not carried into the next block.
    if (m_aGuards[0].IsTripped() || m_aGuards[1].IsTripped())
        Reset();
}

// Changes the type while the wave shaper is faded out, because a direct change would click
void CMonolithVoice::TakeWaveShape()
{
    if (m_lWaveShape == m_lOldWaveShape)
        return;
    // The first call with a new type switches the shaper off and returns. Once its fade is over, a
    // later call sets the type, and the same flag switches it on again.
    const bool bSilent = !m_WaveShaper.GetActive();
    if (bSilent) {
        m_lOldWaveShape = m_lWaveShape;
        m_WaveShaper.Set(&CWaveShaper::SetType, CWaveShaper::eWSType(m_lWaveShape));
    }
    m_WaveShaper.SetActive(bSilent);
}

void CMonolithVoice::FadeOut()
{
    const long lFrames = m_ProcData.m_lFrames, n = std::min(m_lFadeLeft, lFrames);
    // The position is worked out from the frames left, so the fade continues across blocks: with
    // 64 of 128 frames left it starts at 0.5.
    const float fStep = 1.0f / float(m_lFadeLength), fFrom = float(m_lFadeLeft) * fStep;
    for (float* p : m_apSound) {
        for (long i = 0; i < n; ++i) {
            const float f = fFrom - float(i + 1) * fStep;
            // The cubic has no slope at either end, which avoids a kink where the fade starts and
            // stops; 0.5 stays 0.5 and 0.25 becomes about 0.16.
            p[i] *= f * f * (3.0f - 2.0f * f);
        }
        // The fade can end inside a block, and what follows must be silent.
        std::fill(p + n, p + lFrames, 0.0f);
    }
    m_lFadeLeft -= n;
    if (m_lFadeLeft == 0) {
        // With the envelope idle and the filter cleared, GetSignal answers false and the voice is
        // free.
        m_AmpEnv.Reset();
        m_String.Reset(); // or releasing the key would bring back the rest of its sound
        m_Filter.Reset();
    }
}

// ---- Settings

void CMonolithVoice::SetExciteType(long i, long lObject)
{
    struct TObject
    {
        long m_lType;
        float m_fWidth, m_fTweak;
    };
    using E = CFDExcite;
    // In the order of Monolith::EObjectType; the last two are in no menu
    static constexpr TObject kObjects[] = {
        { E::kNone, 1.0f, 0.0f },       { E::kImpulse, 3.5f, 0.0f },     { E::kStrike, 1.0f, 0.0f },
        { E::kGravStrike, 1.0f, 0.0f }, { E::kPick, 1.0f, 0.0f },        { E::kBow, 1.0f, 0.0f },
        { E::kBow, 3.0f, 0.0f },        { E::kBlow, 3.0f, 0.0f },        { E::kNoise, 2.0f, 0.0f },
        { E::kDisturb, 7.0f, 0.0f },    { E::kDisturbBoth, 1.0f, 0.0f }, { E::kBouncing, 1.0f, -0.5f },
        { E::kMass, 3.0f, 0.0f },       { E::kBound, 1.0f, 0.0f },       { E::kDamp, 1.0f, 0.0f },
        { E::kExternal, 1.0f, 0.0f },   { E::kBowWide, 3.0f, 0.0f },     { E::kValve, 1.0f, 0.0f },
    };
    // Numbers outside the table give the first entry, which is no object.
    TObject const& object = kObjects[lObject > 0 && lObject < long(std::size(kObjects)) ? lObject : 0];
    CFDExcite& exciter = *m_vpExciters[i];
    // Entries 5 and 6 are both kBow with widths 1 and 3, so changing between them only alters the
    // width while the bow goes on.
    if (exciter.GetType() != object.m_lType) // the same type again would stop the object
        exciter.SetType(object.m_lType);
    exciter.SetWidth(object.m_fWidth);
    exciter.SetTweak2(object.m_fTweak);
    // The order of the exciters depends on their types, so it has to be built again.
    ListExciters();
}

// In the order in which they act: masses and dampers, what moves the string, barriers
void CMonolithVoice::ListExciters()
{
    CFDExcite* apExciters[kMaxExciters] = {};
    long lCount = 0;
    const auto add = [&](auto&& belongs) {
        // Within a group the exciters keep their own order.
        for (auto& p : m_vpExciters)
            if (belongs(p->GetType()))
                apExciters[lCount++] = p.get();
    };
    const auto isLoad = [](long l) { return l == CFDExcite::kDamp || l == CFDExcite::kMass; };
    add(isLoad);
    add([=](long l) { return l != CFDExcite::kNone && l != CFDExcite::kBound && !isLoad(l); });
    const long lFirstBound = lCount;
    add([](long l) { return l == CFDExcite::kBound; });
    // Barriers act in reverse order. With a bow, a barrier, a mass and a barrier as exciters 0 to
    // 3, the list is 2, 0, 3, 1; exciters without an object are left out.
    std::reverse(apExciters + lFirstBound, apExciters + lCount);
    m_String.SetExciters(lCount, apExciters);
}

void CMonolithVoice::SetPanAngle(float fDegrees)
{
    if (m_pSurroundMixer)
        m_pSurroundMixer->SetPanAngle(fDegrees);
}
void CMonolithVoice::SetDiversity(float f)
{
    for (long i = 0; i < 2 && m_pSurroundMixer; ++i)
        m_pSurroundMixer->SetDiversity(i, f);
}
void CMonolithVoice::UseLegacySurroundLevelMode(bool bLegacy)
{
    if (m_pSurroundMixer)
        m_pSurroundMixer->SetLevelMode(CSurroundGain::TLevelMode(bLegacy ? 0 : 2));
}

void CMonolithVoice::SetFilterType(long lType)
{
    // In the order of Monolith::EFilterType
    static constexpr long kModes[] = { CStateVarTV::kLowPass, CStateVarTV::kLowPass,  CStateVarTV::kHighPass,
                                       CStateVarTV::kPeak,    CStateVarTV::kBandPass, CStateVarTV::kNotch };
    // Numbers outside the table give a low pass.
    m_Filter.Set(&CStateVarTV::SetMode, kModes[lType > 0 && lType < long(std::size(kModes)) ? lType : 0]);
}

void CMonolithVoice::CalcFilterCutoff(bool bAtOnce)
{
    // Velocity scales the cutoff and the key shifts it, with key 60 as neutral. A cutoff of 0.8,
    // sensitivity 0.5 and velocity 0.5 give 0.8 * 0.75 = 0.6; key 72 with full tracking adds about
    // 0.2.
    m_Cutoff.SetValue(m_fFilterCutoff * (1.0f - m_fFilterVeloSens * (1.0f - m_fVelocity)) +
                          m_fFilterKeyTrack * (m_fKey - 60.0f) * kInvKeyRange,
                      bAtOnce);
}

// lMode: Monolith::ESustainMode
template <class TEnv> static void SetSustainMode(TEnv& env, long lMode)
{
    using enum Monolith::ESustainMode;
    // In kFinish the envelope runs to its end whether or not the key is released.
    env.SetStopMode(lMode == kFinish ? TEnv::kIgnoreStop : TEnv::kReleaseAtStop);
    // The loop modes are converted by their distance from the first, so both enumerations must
    // list them in the same order.
    env.SetLoopMode(lMode >= kLoopForward && lMode <= kLoopAlternate ? lMode - kLoopForward + TEnv::kForward
                                                                     : TEnv::kNoLoop);
}
template <class TEnv> static void SetTimeScale(TEnv& env, float fScale)
{
    env.SetRelAttack(fScale);
    env.SetRelDecay(fScale);
    env.SetRelRelease(fScale);
}

void CMonolithVoice::SetFreeEnvTimeScale(long i, float fScale)
{
    // Other indices are ignored; the morph envelope has its own methods.
    if (i == 0 || i == 1)
        SetTimeScale(m_aCtrlEnvs[i], fScale);
}
void CMonolithVoice::SetFreeEnvSustainMode(long i, long lMode)
{
    if (i == 0 || i == 1)
        SetSustainMode(m_aCtrlEnvs[i], lMode);
}
void CMonolithVoice::SetMorphEnvTimeScale(float fScale) { SetTimeScale(m_MorphEnv, fScale); }
void CMonolithVoice::SetMorphEnvSustainMode(long lMode) { SetSustainMode(m_MorphEnv, lMode); }

void CMonolithVoice::SetMorphEnvLevel(long lPoint, int iAxis, float f)
{
    float const* const p = m_MorphEnv.GetLevel(lPoint);
    // There is no level to change if the envelope does not have this point.
    if (!p)
        return;
    // The envelope takes both axes together, so the other one is copied to keep its value. iAxis
    // must be 0 or 1.
    float af[] = { p[0], p[1] };
    af[iAxis] = f;
    m_MorphEnv.SetLevel(lPoint, af);
}

void CMonolithVoice::SetMorphEnvCurve(long lSegment, float f)
{
    // A negative segment means the curve of the whole envelope, and SetMorphEnvVari follows the
    // same rule.
    if (lSegment < 0)
        m_MorphEnv.SetGlobalCurve(f);
    else
        m_MorphEnv.SetCurve(lSegment, f);
}
void CMonolithVoice::SetMorphEnvVari(long lSegment, float f)
{
    if (lSegment < 0)
        m_MorphEnv.SetGlobalMapDepth(f);
    else
        m_MorphEnv.SetMapDepth(lSegment, f);
}

void CMonolithVoice::SetTempoData(float fBarMs, float fWholeNoteMs)
{
    // Generic because the free envelopes and the morph envelope have different types but need the
    // same two durations.
    const auto set = [=](auto& env) {
        env.SetBarDuration(fBarMs);
        env.SetWholeNoteDuration(fWholeNoteMs);
    };
    for (CSegEnv& env : m_aCtrlEnvs)
        set(env);
    set(m_MorphEnv);
}
}
