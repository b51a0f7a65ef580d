/*
 * Keeps the nodes of one note and takes it from its start through the release to silence. The
 * constructor ties the nodes together through the lines of CVela2Lines: what one writes, another
 * reads as modulation or input. SetWave chooses the generator that an oscillator plays with.
 * Values that glide come in pairs, the aim in m_To and the present state in m_Now. Whether a
 * change jumps or goes smoothly mostly hangs on IsOn, the stage of the amplitude envelope, so
 * Start has to ask it before it starts that envelope.
 */
#include "instruments/vela2/Vela2Voice.h"
#include "platform/Convert.h"

inline namespace vxdsp {

using L = TVela2Lines;

static constexpr float kFineAttack = 2.0f; // control blocks: shorter attacks rise by the frame
static constexpr long kVectorPoints = 16, kVectorDims = 5;

// The integer picks the menu entry, but pulse width and FM index are reckoned from fValue itself,
// so that values between two entries count too.
TVela2Wave TVela2Wave::FromValue(int iOsc, float fValue)
{
    const int i = ToInt32(fValue);
    const auto analog = [](long lWaveform, float fWidth = 0.5f) { return TVela2Wave{ kAnalog, lWaveform, fWidth }; };
    if (i < 0)
        return {};
    if (i == Vela2Param::kDigital)
        return { kTable };
    if (iOsc == 0)
        switch (i) {
        case Vela2Param::kTriangle1: return analog(CBlitOsc::kTriangle);
        case Vela2Param::kSaw1: return analog(CBlitOsc::kSaw);
        case Vela2Param::kPulse1: return analog(CBlitOsc::kPulse);
        case Vela2Param::kNarrowPulse1: return analog(CBlitOsc::kPulse, 0.3333f);
        // For oscillator 1, whatever is no other entry is FM: 50 above kFM1 gives an index of 0.5.
        default: return { kFM, 0, 0.01f * (fValue - float(Vela2Param::kFM1)) };
        }
    switch (i) {
    case Vela2Param::kRingOrNoise:
        return iOsc == 1 ? TVela2Wave{ kAnalog, CBlitOsc::kPulse, 0.5f, true } : TVela2Wave{ kNoise };
    case Vela2Param::kSyncedSaw: return analog(CBlitOsc::kSyncedSaw);
    case Vela2Param::kSyncedPulse: return analog(CBlitOsc::kSyncedPulse);
    case Vela2Param::kTriangle: return analog(CBlitOsc::kTriangle);
    case Vela2Param::kSaw: return analog(CBlitOsc::kSaw);
    default: return analog(CBlitOsc::kPulse, 0.5f + 0.005f * (fValue - float(Vela2Param::kPulse)));
    }
}

CVela2Voice::CVela2Voice(CProcData& procData, CVela2Lines& lines, long lOutputs, float const* pfAngles)
    : m_Lfo(procData, false), m_Env1(procData), m_Env2(procData), m_Amp(procData, kFineAttack),
      m_Vector(procData, kVectorPoints, kVectorDims), m_aOscs{ TOsc(procData), TOsc(procData), TOsc(procData) },
      m_FM(procData), m_Noise(procData), m_Sine(procData), m_Filter1(procData, 1), m_Filter2(procData), m_Lines(lines)
{
    m_Lfo.SetOutput(0, lines[L::kLfo1]);
    m_Env1.SetOutput(0, lines[L::kEnv1]);
    m_Env2.SetOutput(0, lines[L::kEnv2]);
    m_Amp.SetOutput(0, lines[L::kAmp]);
    m_Amp.SetStopOnSusNull(true);
    static constexpr L::EControl kVectorLines[] = { L::kLevel1, L::kLevel2, L::kLevel3, L::kPadX, L::kPadY };
    for (long i = 0; i < kVectorDims; ++i)
        m_Vector.SetOutput(i, lines[kVectorLines[i]]);

    const auto line = [](L::EControl e, int i) { return L::EControl(e + i); };
    // The generators of one oscillator share its output line, so just the one that Tone names
    // should run.
    const auto wire = [&](COscillator& osc, int i, float* pOut) {
        osc.AllowStepCalc(false);
        osc.SetStepBuffer(lines[line(L::kSteps1, i)]); // shared, so that four voices run side by side
        osc.SetOutput(0, pOut);
    };
    for (int i = 0; i < 3; ++i) {
        TOsc& osc = m_aOscs[i];
        float* const pOut = lines[L::EAudio(L::kOsc1 + i)];
        osc.m_Pitch.SetModulation(0, lines[line(L::kPitch1, i)]);
        osc.m_Pitch.SetStepBuffer(lines[line(L::kSteps1, i)]);
        wire(osc.m_Analog, i, pOut);
        wire(osc.m_Table, i, pOut);
        osc.m_Analog.SetModulation(1, lines[line(L::kWave1, i)]);
        osc.m_Analog.SetSyncInput(lines[L::kMarks]);
    }
    wire(m_FM, 0, lines[L::kOsc1]);
    // The sine takes the step line of oscillator 1. Its output is set in WireFilters, together
    // with the filter that reads it.
    wire(m_Sine, 0, nullptr);
    m_FM.SetModulation(1, lines[L::kWave1]);
    m_FM.SetModulation(3, lines[L::kWaveB1]);
    m_Noise.SetOutput(0, lines[L::kOsc3]);
    m_Noise.SetLevel(0.35f);

    WireFilters(lines);
    m_Filter1.SetQ(0.0f);
    m_Filter1.SetMode(CStateVarTV::kLowPass);
    m_Filter2.SetFMModAmount(1.0f);

    if (lOutputs > 2) {
        m_pSurround = std::make_unique<CMixer>(procData, 1, lOutputs, pfAngles);
        m_pSurround->SetImposeLevel(1.0f); // adds to the other voices
        m_pSurround->SetCenterLevel(0.70710677f);
        // The marks line serves twice: for the sync marks between the oscillators, and as the
        // input of this mixer. The signal may go there only after the oscillators have read the
        // marks.
        m_pSurround->SetInput(0, lines[L::kMarks]);
        m_pSurround->SetModulation(0, 1, lines[L::kPan]);
        m_pSurround->SetModulation(0, 2, lines[L::kDiversity]);
    }
    const float fRate = procData.m_fFs * procData.m_fInvControlRate;
    const float f10 = SmoothingWeight(10.0f, fRate), f20 = SmoothingWeight(20.0f, fRate);
    // In the order of EControl: detune and bend take f10, pan and pressure f20. SetGlide replaces
    // the entries for pitch, random 2 and pan.
    m_Weights = TFloat8{ f10, 1.0f, f10, f20, f20, 1.0f, 1.0f, 1.0f };
    // Comes last, because AimPan asks whether there is a surround mixer.
    SetPlace(0.5f);
}

// Oscillators

COscillator* CVela2Voice::Tone(int i)
{
    switch (m_aWaves[i].m_eKind) {
    case TVela2Wave::kAnalog: return &m_aOscs[i].m_Analog;
    case TVela2Wave::kTable: return &m_aOscs[i].m_Table;
    case TVela2Wave::kFM: return &m_FM;
    // Off and noise have no phase to hand on, so callers must test for null.
    default: return nullptr;
    }
}

void CVela2Voice::SetWave(int i, TVela2Wave const& wave)
{
    COscillator* const pOld = Tone(i);
    const float fPhase = pOld ? pOld->GetPhase() : 0.0f;
    m_aWaves[i] = wave;
    if (wave.m_eKind == TVela2Wave::kAnalog) {
        m_aOscs[i].m_Analog.SetWaveform(wave.m_lWaveform);
        m_aOscs[i].m_Analog.SetPW(wave.m_fShape);
    }
    // A generator that merely changes its waveform or width keeps its own phase.
    if (COscillator* const pNew = Tone(i); pNew && pNew != pOld)
        pNew->OnSetPhase(fPhase);
    // Taken off when oscillator 2 is off, or the FM would go on reading a line that its oscillator
    // no longer writes.
    m_FM.SetModulation(2, m_aWaves[1].m_eKind == TVela2Wave::kOff ? nullptr : m_Lines[L::kOsc2]);
    CPitch& master = m_aOscs[0].m_Pitch;
    // The pitch node of oscillator 1 gives the marks for both others. It takes over the phase of
    // the tone only as sync begins.
    const bool bSync = m_aWaves[1].IsSynced() || m_aWaves[2].IsSynced(), bSyncBegins = bSync && !master.HasSyncOutput();
    if (bSyncBegins)
        master.SetSyncPhase(Tone(0) ? Tone(0)->GetPhase() : 0.0f);
    master.SetSyncOutput(bSync ? m_Lines[L::kMarks] : nullptr);
    if (bSyncBegins || !pOld != !Tone(i)) // an oscillator that has rested stands anywhere in its cycle
        ResetPhases();
}

void CVela2Voice::SetStartPhase(float fPhase)
{
    m_fStartPhase = fPhase;
    for (TOsc& osc : m_aOscs)
        for (COscillator* p : { static_cast<COscillator*>(&osc.m_Analog), static_cast<COscillator*>(&osc.m_Table) })
            p->SetStartPhase(fPhase);
    m_FM.SetStartPhase(fPhase);
}

// A sounding voice only notes the wish, and Start carries it out with the next note from silence.
// Marking the oscillators as in phase lets that note give them a head start again.
void CVela2Voice::ResetPhases()
{
    m_bPhasesWait = IsOn(); // while the voice sounds it would click
    if (m_bPhasesWait)
        return;
    for (TOsc& osc : m_aOscs) {
        osc.m_Analog.OnSetPhase(0.0f);
        osc.m_Table.OnSetPhase(0.0f);
        osc.m_bInPhase = true;
    }
    m_FM.OnSetPhase(0.0f);
    m_Sine.OnSetPhase(0.0f);
    m_aOscs[0].m_Pitch.SetSyncPhase(0.0f);
    m_bSineRuns = false;
}

// Starts the sine in phase with oscillator 1, if that has a phase
void CVela2Voice::StartSine()
{
    COscillator* const pTone = Tone(0);
    m_Sine.SetStartPhase(pTone ? pTone->GetPhase() : m_fStartPhase);
    m_Sine.Start();
}

// Starts the sine only as bOn goes from false to true; further calls with true leave it running.
void CVela2Voice::RunSine(bool bOn)
{
    if (bOn && !m_bSineRuns)
        StartSine();
    m_bSineRuns = bOn;
}

void CVela2Voice::WireFilters(CVela2Lines& lines)
{
    // Nothing to do if these lines are wired already. The pointer is null at first, so the call in
    // the constructor goes through. The sine moves along, as filter 2 reads its line.
    if (std::exchange(m_pFilterLines, &lines) == &lines)
        return;
    m_Sine.SetOutput(0, lines[L::kSine]);
    m_Filter1.SetOutput(0, lines[L::kFiltered1]);
    m_Filter1.SetModulation(0, lines[L::kCutoff1]);
    m_Filter1.SetModulation(1, lines[L::kReso1]);
    m_Filter2.SetOutput(0, lines[L::kFiltered2]);
    m_Filter2.SetModulation(0, lines[L::kCutoff2]);
    m_Filter2.SetModulation(1, lines[L::kReso2]);
    m_Filter2.SetModulation(2, lines[L::kSine]);
}

// Notes

void CVela2Voice::SetGlide(float fTime)
{
    m_fGlide = fTime;
    const CProcData& procData = m_Lfo.m_pProcData;
    const float fRate = procData.m_fFs * procData.m_fInvControlRate;
    // Random 2 moves along with the pitch, both by the note's own scale. Pan takes the unscaled
    // time, or 20 ms without glide.
    m_Weights[kPitch] = m_Weights[kRandom2] = SmoothingWeight(fTime * m_fGlideScale, fRate);
    m_Weights[kPan] = SmoothingWeight(fTime > 0.0f ? fTime : 20.0f, fRate);
}

void CVela2Voice::AimPan(bool bAtOnce)
{
    if (m_pSurround)
        m_pSurround->SetPan(0, 2.0f * m_fPlace - 1.0f);
    // Without surround both pans are joined: place 0.5 and MIDI pan 0.4 give 0.5 - 0.2 = 0.3. With
    // it, the mixer already has the place, as -1 to 1.
    Set(kPan, m_pSurround ? m_fMidiPan : m_fPlace - 0.5f * m_fMidiPan, bAtOnce);
}

void CVela2Voice::Reset()
{
    for (CGen* p : std::initializer_list<CGen*>{ &m_Lfo, &m_Env1, &m_Env2, &m_Amp, &m_Vector, &m_FM, &m_Noise, &m_Sine,
                                                 &m_Filter1, &m_Filter2 })
        p->Reset();
    for (TOsc& osc : m_aOscs) {
        osc.m_Analog.Reset();
        osc.m_Table.Reset();
    }
    if (m_pSurround)
        m_pSurround->Reset();
    // Must precede the copy to m_Now, which makes every gliding value jump to its aim.
    m_To[kBend] = m_To[kPressure] = 0.0f;
    m_Now = m_To;
    m_OwnNow = m_OwnTo;
    m_fLeft = m_fRight = 0.0f;
    m_lFine = 0;
    // The next note counts as the first again and has no pitch to glide from.
    m_bPlayed = m_bSineRuns = false;
    std::fill_n(m_afBehind, kNumNodes, 0.0f);
}

// An LFO that goes unheard for three calls of 2 blocks is 6 behind. The next call with its bit set
// adds nothing and makes up for all 6, and the count is back at 0.
void CVela2Voice::Follow(unsigned uHeard, float fBlocks)
{
    for (int i = 0; i < kNumNodes; ++i)
        m_afBehind[i] += uHeard >> i & 1 ? 0.0f : fBlocks;
    CatchUp(uHeard);
}

void CVela2Voice::CatchUp(unsigned uNodes)
{
    const auto follow = [=, this](ENode e, auto& node) {
        if (uNodes >> e & 1 && m_afBehind[e] > 0.0f)
            node.CatchUp(std::exchange(m_afBehind[e], 0.0f));
    };
    follow(kEnv1, m_Env1);
    follow(kEnv2, m_Env2);
    follow(kVector, m_Vector);
    follow(kLfo, m_Lfo);
}

void CVela2Voice::Start(float fPitch, float fVelocity, long lMode, float fRandom1, float fRandom2, float fMidiPan,
                        CVela2Router::TNoteValues const& mods, float fHeadStart)
{
    m_Env2.SetAttackMod(mods[CVela2Router::kEnv2Attack]);
    m_Env2.SetDecayMod(mods[CVela2Router::kEnv2Decay]);
    m_Env2.SetTimeMod(mods[CVela2Router::kEnv2Time]);
    m_Env2.SetReleaseMod(mods[CVela2Router::kEnv2Release]);
    m_Amp.SetAttackMod(mods[CVela2Router::kEnv3Attack]);
    m_Amp.SetDecayMod(mods[CVela2Router::kEnv3Decay]);
    m_Amp.SetTimeMod(mods[CVela2Router::kEnv3Time]);
    m_Amp.SetReleaseMod(mods[CVela2Router::kEnv3Release]);
    // A modulation of 0 gives 1 and leaves the glide time alone; 1 gives (4/3)^8, about 10 times
    // as long, and -3 gives 0.
    const float f = (mods[CVela2Router::kGlide] + 3.0f) * (1.0f / 3.0f), f4 = f * f * f * f;
    m_fGlideScale = f4 * f4;
    SetGlide(m_fGlide);

    // Read before the envelopes start below, as IsOn would then be true. Legato on a silent voice
    // is an ordinary start.
    const bool bSounds = IsOn(), bLegato = lMode == kStartLegato && bSounds;
    const bool bFirst = !std::exchange(m_bPlayed, true);
    if (m_bPhasesWait && !bSounds)
        ResetPhases();
    // Otherwise only the aim moves, and the pitch glides from where it stands. SetGlideStart also
    // sets m_bPlayed, so even a fresh voice can glide in from a given pitch.
    Set(kPitch, fPitch, lMode == kStartRestart || bFirst);
    Set(kVelocity, fVelocity, !bLegato);
    if (!bLegato || m_fGlide > 0.0f)
        Set(kRandom2, fRandom2, bFirst);
    m_fMidiPan = fMidiPan;
    AimPan(!bSounds);
    if (bLegato)
        return;
    Set(kRandom1, fRandom1, true);
    if (!bSounds) {
        Set(kPressure, 0.0f, true);
        m_Now[kBend] = m_To[kBend];
        m_OwnNow = m_OwnTo;
    }

    // A voice that still sounds goes on from where it is: a jump would click
    CatchUp();
    // SetStart has to come first in the condition, or a sounding voice would skip the call. Only
    // an attack from silence can get fine frames, one control block of them.
    m_lFine = m_Amp.SetStart(fVelocity, !bSounds) && !bSounds ? m_Amp.m_pProcData.m_lControlBlockSize : 0;
    m_Env1.SetStart(fVelocity, !bSounds);
    m_Env2.SetStart(fVelocity, !bSounds);
    m_Vector.SetStart(fVelocity, 0.0f, !bSounds);
    for (CGen* p : std::initializer_list<CGen*>{ &m_Amp, &m_Env1, &m_Env2, &m_Vector, &m_Lfo })
        p->Start();
    if (bSounds)
        return;
    m_bBegins = true;
    m_fLeft = m_fRight = 0.0f;
    for (int i = 0; i < 3; ++i) {
        TOsc& osc = m_aOscs[i];
        COscillator* const p = Tone(i) ? Tone(i) : i == 0 ? &m_Sine : nullptr; // without oscillator 1 the sine leads
        // The head start is given once after each reset of the phases. The flag is cleared only
        // when the skip really takes place, so a start without one leaves it for later.
        if (p && fHeadStart > 0.0f && std::exchange(osc.m_bInPhase, false)) {
            p->SkipCycles(fHeadStart, osc.m_Pitch);
            osc.m_Pitch.SkipCycles(fHeadStart); // the marks at which others begin again
        }
        if (Tone(i))
            p->Start();
    }
    if (Tone(0) || m_fStartPhase != -1.0f) // else it runs on, as the sine does
        m_aOscs[0].m_Pitch.SetSyncPhase(Tone(0) ? Tone(0)->GetPhase() : 0.0f);
    // The next RunSine(true) then starts the sine anew, at the phase oscillator 1 has by that
    // time.
    m_bSineRuns = false;
    // With the flag set the filters are merely started and may ring; without it they are reset.
    for (CGen* p : std::initializer_list<CGen*>{ &m_Filter1, &m_Filter2 })
        m_bFilterReset ? p->Start() : p->Reset();
    if (m_pSurround) {
        m_pSurround->SetStart(fPitch, false);
        m_pSurround->Start();
    }
}

void CVela2Voice::Stop()
{
    // The release has to begin where the nodes would stand had they not rested.
    CatchUp();
    for (CADSRrc* p : std::initializer_list<CADSRrc*>{ &m_Env1, &m_Env2, &m_Amp })
        p->Stop();
    m_Vector.SetStop();
    m_Vector.Stop();
}

long CVela2Voice::Shutdown(long lBlocks)
{
    if (!IsOn())
        return 0;
    // From 3 blocks on, one is taken off: 5 become 4 and 3 become 2, while 2 stay 2.
    m_Amp.Shutdown(lBlocks >= 3 ? lBlocks - 1 : lBlocks);
    return 1;
}
}
