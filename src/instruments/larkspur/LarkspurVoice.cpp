/*
 * Prepares one synthesizer voice for rendering: it wires oscillators, LFOs, envelopes and filters
 * to signal lines shared with neighbouring voices, passes settings on to them, and starts and
 * stops the note. Alternative oscillators write to the same line and the filters work on it in
 * place, so a change of type needs no new wiring. Apply() has to precede Start(), which reads
 * glide, waveforms and start phase from the stored settings. During a note, Follow() and
 * StartFMOsc() align oscillators that had rested, with NotePhase() as the common measure and
 * m_uHeard as the record of those that ran.
 */
#include "instruments/larkspur/LarkspurVoice.h"
#include <algorithm>
#include <cmath>
#include <tuple>

inline namespace vxdsp {

using S = TLarkspurSettings;
using L = CLarkspurLines;

static constexpr float kFineAttack = 1.5f; // control blocks: shorter attacks rise frame by frame

// m_pFilter is declared ahead of the filters, so it takes the address of m_FourPole before that
// member is constructed. Calling through it has to wait for the constructor's body.
CLarkspurVoice::CLarkspurVoice(CProcData& procData, CLarkspurLines& lines)
    : m_Lfo(procData, false), m_Vibrato(procData, false), m_Amp(procData, kFineAttack), m_FilterEnv(procData),
      m_Osc1(procData), m_Osc2(procData), m_Noise(procData), m_Clock(procData), m_Table1(procData, kTableOrder),
      m_Table2(procData, kTableOrder), m_FM(procData), m_Sine(procData), m_FilterFM(procData), m_pFilter(&m_FourPole),
      m_FourPole(procData), m_StateVar(procData, 3)
{
    m_Lfo.SetOutput(0, lines[L::kLfo]);
    m_Vibrato.SetOutput(0, lines[L::kVibrato]);
    m_Amp.SetOutput(0, lines[L::kAmp]);
    m_FilterEnv.SetOutput(0, lines[L::kFilterEnv]);
    for (CADSRrc* pEnvelope : { static_cast<CADSRrc*>(&m_Amp), &m_FilterEnv }) {
        pEnvelope->SetStopOnSusNull(true);
        pEnvelope->SetAttackOvershoot(1.5f);
    }

    const auto wire = [&](COscillator& osc, L::EControl ePitch, L::EControl eSteps, L::EAudio eOut) {
        osc.SetModulation(0, lines[ePitch]);
        osc.SetStepBuffer(lines[eSteps]); // shared, so that four voices run side by side
        osc.SetOutput(0, lines[eOut]);
    };
    for (COscillator* p : std::initializer_list<COscillator*>{ &m_Osc1, &m_Table1, &m_FM })
        wire(*p, L::kPitch1, L::kSteps1, L::kOsc1);
    for (COscillator* p : std::initializer_list<COscillator*>{ &m_Osc2, &m_Table2 })
        wire(*p, L::kPitch2, L::kSteps2, L::kOsc2);
    // The clock runs at the first oscillator's pitch, and its marks are the sync input of m_Osc2,
    // so the synced sound keeps the pitch of kPitch1.
    wire(m_Clock, L::kPitch1, L::kSteps1, L::kMarks);
    wire(m_Sine, L::kSinePitch, L::kSineSteps, L::kSine);
    wire(m_FilterFM, L::kSinePitch, L::kFMSteps, L::kFM);
    m_Clock.SetBase(1.0f);
    m_Clock.SetSyncOutput(lines[L::kMarks]);
    m_Osc2.SetSyncInput(lines[L::kMarks]);
    m_Noise.SetOutput(0, lines[L::kOsc1]);
    m_Osc1.SetModulation(1, lines[L::kShape1]);
    m_Osc2.SetModulation(1, lines[L::kShape2]);
    m_Table1.SetModulation(1, lines[L::kShape1]);
    m_Table2.SetModulation(1, lines[L::kShape2]);
    m_Table1.SetModulation(3, lines[L::kFormant]);
    m_Table2.SetModulation(3, lines[L::kFormant]);
    m_FM.SetModulation(CFFMOscLight::kFormant, lines[L::kFormant]);
    m_FM.SetModulation(CFFMOscLight::kInharmonicity, lines[L::kInharmonic]);
    m_FM.SetModulation(CFFMOscLight::kAsymmetryA, lines[L::kFMShape]);
    m_FM.SetModulation(CFFMOscLight::kAsymmetryB, lines[L::kFMShape]);
    m_FM.SetModulation(CFFMOscLight::kFMBtoA, lines[L::kShape1]);

    constexpr CMMFilterType::Type kModels[] = { CMMFilterType::kBee, CMMFilterType::kOTA, CMMFilterType::kMS20 };
    for (size_t i = 0; i < 3; ++i)
        m_apModelled[i].reset(CMMFilterType::createFilter(kModels[i], procData, 1, 20.0f, 20000.0f, false, 0));
    for (CGen* p : std::initializer_list<CGen*>{ &m_FourPole, &m_StateVar, m_apModelled[0].get(), m_apModelled[1].get(),
                                                 m_apModelled[2].get() }) {
        p->SetInput(0, lines[L::kOsc1]);
        p->SetOutput(0, lines[L::kOsc1]);
        p->SetModulation(0, lines[L::kCutoff]);
        p->SetModulation(1, lines[L::kResonance]);
    }
    m_FourPole.SetModulation(2, lines[L::kFM]);
    m_FourPole.SetModulation(3, lines[L::kFMDepth]);
    m_StateVar.SetModulation(3, lines[L::kFM]);
    m_StateVar.SetModulation(4, lines[L::kFMDepth]);
    for (auto& p : m_apModelled)
        p->SetModulation(2, lines[L::kDrive]);
    m_pFilterLines = &lines;
    // Apply() switches filters only when the type differs from the stored one, so mode and fatness
    // of the starting type have to be set here.
    SetFilter(0);
}

void CLarkspurVoice::WireFilter(CLarkspurLines& lines)
{
    if (std::exchange(m_pFilterLines, &lines) == &lines)
        return;
    const auto wire = [&](auto& filter) {
        filter.SetInput(0, lines[L::kOsc1]);
        filter.SetOutput(0, lines[L::kOsc1]);
        filter.SetModulation(0, lines[L::kCutoff]);
        filter.SetModulation(1, lines[L::kResonance]);
    };
    wire(m_FourPole);
    wire(m_StateVar);
}

// Filter types: four of a ladder, five of a state-variable filter, and three of each model
void CLarkspurVoice::SetFilter(int iType)
{
    struct TRow
    {
        int m_iFilter;
        long m_lMode;
    };
    // Negative values name the plain filters, so that 0 to 2 can index m_apModelled directly. Type
    // 13, for example, reads row { 1, 4 }: the second model, kOTA, in mode 4.
    enum { kFourPole = -2, kStateVar };
    static constexpr TRow kRows[] = {
        { kFourPole, 3 },
        { kFourPole, 3 },
        { kFourPole, 2 },
        { kStateVar, CStateVarTV::kLowPass },
        { kFourPole, 0 },
        { kStateVar, CStateVarTV::kHighPass },
        { kStateVar, CStateVarTV::kBandPass },
        { kStateVar, CStateVarTV::kNotch },
        { kStateVar, CStateVarTV::kPeak },
        { 0, 0 },
        { 0, 1 },
        { 0, 2 },
        { 1, 3 },
        { 1, 4 },
        { 1, 5 },
        { 2, 0 },
        { 2, 1 },
        { 2, 2 },
    };
    if (iType < 0 || size_t(iType) >= std::size(kRows))
        return;
    const auto [iFilter, lMode] = kRows[iType];
    if (iFilter == kFourPole) {
        m_FourPole.SetMode(lMode);
        // Types 0 and 1 share a ladder mode and differ in nothing but this.
        m_FourPole.SetFatness(iType == 0 ? 0.5f : 0.0f);
        m_pFilter = &m_FourPole;
    } else if (iFilter == kStateVar) {
        m_StateVar.SetMode(lMode);
        m_pFilter = &m_StateVar;
    } else {
        m_apModelled[iFilter]->SetMode(lMode);
        m_pFilter = m_apModelled[iFilter].get();
    }
    // The chosen filter may still hold state from its last use, because Reset() and Start() clear
    // only the current one.
    m_pFilter->Reset();
}

// Clearing m_bFMRuns makes the next StartFMOsc() take up the note's phase again. The amount is
// just a switch; the depth comes through line kFMDepth.
void CLarkspurVoice::SetFilterFM(bool bOn)
{
    if (std::exchange(m_bFilterFM, bOn) == bOn) // mostly
        return;
    m_bFMRuns = false;
    m_FourPole.SetFMModAmount(bOn ? 1.0f : 0.0f);
    m_StateVar.SetFMModAmount(bOn ? 1.0f : 0.0f);
}

// old refers to m_Settings, so the copy at the end has to stay last, after the comparisons.
void CLarkspurVoice::Apply(S const& s)
{
    const S& old = m_Settings;
    if (s.m_iFilter != old.m_iFilter)
        SetFilter(s.m_iFilter);
    if (s.m_iOscillator != old.m_iOscillator) // other oscillators take their phase from the first one of the new type
        m_uHeard = 1u << kFirst;
    m_bFMRuns = m_bFMRuns && s.m_iOscillator == old.m_iOscillator && s.m_iFilter == old.m_iFilter;
    m_FourPole.SetVintageMode(s.m_fVintage != 0.0f);

    const bool bSync = s.m_iOscillator == S::kSync;
    m_Osc1.SetWaveform(s.m_iWave1);
    const long lSynced = s.m_iWave2 == CBlitOsc::kPulse ? CBlitOsc::kSyncedPulse : CBlitOsc::kSyncedSaw;
    m_Osc2.SetWaveform(bSync ? lSynced : s.m_iWave2);
    m_Osc2.SetSyncOffset(s.m_fTimbre);
    // Half of the detuning is a ratio. The other half is in Hz, and beats equally fast on every key; it is computed for
    // middle C.
    const float fHertz = 131.0f * (std::exp2(s.m_fCents / 1200.0f) - 1.0f);
    for (COscillator* p : std::initializer_list<COscillator*>{ &m_Osc2, &m_Table2 }) {
        p->SetSemitone(bSync ? 0.0f : s.m_fSemitone);
        p->SetCents(bSync ? 0.0f : 0.5f * s.m_fCents);
        p->SetHertz(bSync ? 0.0f : fHertz);
    }
    m_FM.SetModulationBaseValue(CFFMOscLight::kMix, s.m_fMix);
    for (CDigiOsc2* p : { &m_Table1, &m_Table2 })
        p->SetWaveOrdering(s.m_bReversed ? CDigiOsc2::kReversed : CDigiOsc2::kForward);
    for (COscillator* p : std::initializer_list<COscillator*>{ &m_Osc1, &m_Osc2, &m_Clock, &m_Table1, &m_Table2, &m_FM,
                                                               &m_Sine, &m_FilterFM })
        p->SetStartPhase(s.m_fStartPhase);

    for (auto [pLfo, lfo] : { std::pair(&m_Lfo, &s.m_Lfo), { &m_Vibrato, &s.m_Vibrato } }) {
        pLfo->SetWave(lfo->m_lWave);
        pLfo->SetStartPhase(lfo->m_bRestarts ? -2.0f : -1.0f);
    }
    for (auto [pEnvelope, to, from] : { std::tuple(static_cast<CADSRrc*>(&m_Amp), s.m_AmpEnv, old.m_AmpEnv),
                                        std::tuple(&m_FilterEnv, s.m_FilterEnv, old.m_FilterEnv) }) {
        // Version 0 marks a voice without settings so far. Its envelopes need decay, sustain and
        // release even where these equal the defaults in m_Settings.
        const bool bFirst = m_uVersion == 0;
        pEnvelope->SetAttack(to.m_fAttack);
        pEnvelope->SetMaxVeloAttack(to.m_fAttack);
        if (bFirst || to.m_fDecay != from.m_fDecay)
            pEnvelope->SetDecay(to.m_fDecay);
        if (bFirst || to.m_fSustain != from.m_fSustain)
            pEnvelope->SetSustain(to.m_fSustain);
        if (bFirst || to.m_fRelease != from.m_fRelease)
            pEnvelope->SetRelease(to.m_fRelease);
        pEnvelope->SetVeloToLevel(to.m_fVelocity);
    }
    m_Settings = s;
}

// The curve for the LFO rates is nearly symmetrical as a ratio: a deviation of 0.1 gives a factor
// of 1.30, and -0.1 gives 0.76. The factors take effect with the next SetLfoRate() and
// SetVibratoRate().
void CLarkspurVoice::SetDeviation(TDeviation const& d)
{
    const auto scale = [](float f) { return std::pow(1.0f + f / 3.0f, 8.0f); };
    m_fLfoScale = scale(d.m_fLfo);
    m_fVibratoScale = scale(d.m_fVibrato);
    m_Amp.SetTimeMod(d.m_fEnvelopes);
    m_FilterEnv.SetTimeMod(d.m_fEnvelopes);
    m_FourPole.SetCutoff(d.m_fCutoff);
    m_FourPole.SetResonance(d.m_fResonance);
    m_StateVar.SetCutoff(d.m_fCutoff);
    m_StateVar.SetQ(d.m_fResonance);
    for (auto& p : m_apModelled) {
        p->SetCutoff(d.m_fCutoff);
        p->SetResonance(d.m_fResonance);
    }
}

void CLarkspurVoice::Reset()
{
    for (CGen* p : std::initializer_list<CGen*>{ &m_Lfo, &m_Vibrato, &m_Amp, &m_FilterEnv, &m_Osc1, &m_Osc2, &m_Clock,
                                                 &m_Table1, &m_Table2, &m_FM, &m_Sine, &m_FilterFM, m_pFilter })
        p->Reset();
    // Pan outlives a reset, so its target is saved before the controls are cleared. m_fNote may
    // keep its old value: with m_bPlayed off, the next Start() replaces it before use.
    const float fPan = m_To[kPan];
    m_Now = m_To = TFloat8{};
    Set(kPan, fPan, true);
    m_fLeft = m_fRight = 0.0f;
    m_lFine = 0;
    m_bPlayed = m_bFMRuns = false;
}

// There are three paths. Legato on a sounding voice changes just pitch, glide and velocity. A
// restart on a sounding voice also starts envelopes and LFOs again, but keeps oscillator phases,
// pan and filter state. Otherwise the note starts from scratch, even in legato mode if the voice
// was off.
void CLarkspurVoice::Start(float fPitch, float fVelocity, long lMode, float fLastPitch, float fHeadStart)
{
    const S& s = m_Settings;
    const bool bSounds = IsOn(), bLegato = lMode == kStartLegato && bSounds;
    if (!std::exchange(m_bPlayed, true))
        m_fNote = fLastPitch > -100.0f ? fLastPitch : fPitch;
    // The pitch begins somewhere else and glides to the note
    const bool bDetached = s.m_lVoices == S::kLegato && lMode == kStartRestart; // only notes that overlap glide
    // If the voice was at note 60 with a glide of -2 left, a new note 67 gets 60 - 2 - 67 = -9 and
    // begins at 58, where the pitch just was. This needs the old m_fNote, which is replaced
    // further down. With autobend, a legato note keeps what is left of the bend.
    if (s.m_iGlide == 0 || (bDetached && !s.m_bAutobend))
        Set(kGlide, 0.0f, true);
    else if (!s.m_bAutobend)
        Set(kGlide, m_fNote + m_Now[kGlide] - fPitch, true);
    else if (!bLegato)
        Set(kGlide, s.m_fAutobend, true);
    // Set() wrote the offset to the target as well. Without this line the pitch would stay beside
    // the note.
    m_To[kGlide] = 0.0f;
    m_fNote = fPitch;
    Set(kVelocity, fVelocity, true);
    if (bLegato)
        return;

    for (EControl e : { kBend, kWheel, kControlX })
        m_Now[e] = m_To[e];
    if (lMode == kStartAttack)
        Set(kPressure, 0.0f, true);
    const bool bGoesOn = lMode == kStartRestart && bSounds; // on from the present level: a jump would click
    // SetStart() has to stay on the left of the &&, as it must run for a restart too. A restart
    // gets no fine attack, because it does not rise from zero.
    m_lFine = m_Amp.SetStart(fVelocity, !bGoesOn) && !bGoesOn ? m_Amp.m_pProcData.m_lControlBlockSize : 0;
    m_FilterEnv.SetStart(fVelocity, !bGoesOn);
    m_Amp.Start();
    m_FilterEnv.Start();
    m_Lfo.Start();
    m_Vibrato.Start();
    m_LfoGlide.Reset();
    m_VibratoGlide.Reset();
    if (bGoesOn)
        return;
    m_fLeft = m_fRight = 0.0f;
    m_Now[kPan] = m_To[kPan];
    m_fWidth1 = s.m_fShape1;
    m_fWidth2 = s.m_fShape2;
    m_Osc1.SetPW(m_fWidth1);
    m_Osc2.SetPW(m_fWidth2);
    // A voice gets its head start once, until its phases begin anew. If fHeadStart is 0, the &&
    // leaves m_bInPhase as it is, so that a later note can still use it.
    const bool bAnew = std::exchange(m_bNewSound, false);
    m_bInPhase |= bAnew;
    const bool bSkips = fHeadStart > 0.0f && std::exchange(m_bInPhase, false);
    if (bAnew)
        m_Clock.RandomizePhase(0.0f); // the phase of its marks, the only one that it has
    for (COscillator* p :
         std::initializer_list<COscillator*>{ &m_Osc1, &m_Osc2, &m_Clock, &m_Table1, &m_Table2, &m_FM, &m_Sine }) {
        if (bAnew) {
            // Like a new one, nearly in phase with those of other voices. FM begins in its trough, at -0.25.
            p->OnSetPhase(p == &m_FM ? -0.25f : 0.0f);
            p->Reset();
        }
        if (bSkips)
            p->SkipCycles(fHeadStart);
        p->Start();
    }
    // Each waveform has a place of its own for a hard start. One place counts for all, or they would cancel each
    // other's fundamental.
    if (s.m_fStartPhase < -1.0f) {
        // The phases have to be read after the loop above, since Start() puts the oscillators at
        // their places.
        float fPhase = NotePhase(kAllOscillators);
        if (s.m_iOscillator == S::kAnalog || s.m_iOscillator == S::kSync) {
            // That of the louder oscillator. Noise has none
            fPhase = s.m_fMix > 0.5f || s.m_iWave1 == 3 ? m_Osc2.GetPhase() : m_Osc1.GetPhase();
            if (s.m_fSine > 0.0f) // all waveforms are high at 0.125, but narrow pulses end before
                fPhase = std::min(fPhase, 0.125f);
        }
        for (COscillator* p : std::initializer_list<COscillator*>{ &m_Osc1, &m_Osc2, &m_Sine })
            p->OnSetPhase(fPhase);
        if (s.m_lUnison < 2) // stacked voices run on: always at the same distances, they could cancel each other
            m_Clock.SetSyncPhase(fPhase);
    }
    m_pFilter->Reset();
    m_bFMRuns = false;
    // With these bits set, the next Follow() finds no oscillator new and leaves the phases as they
    // were set here.
    m_uHeard = kAllOscillators; // they begin together
}

void CLarkspurVoice::Stop()
{
    m_Amp.Stop();
    m_FilterEnv.Stop();
}

// Expresses the phase of a running oscillator in cycles of the note. The second one is faster by
// its semitones, so its phase is divided by that ratio: 0.4 at +12 semitones gives 0.2. Noise has
// no phase to offer, and a synced oscillator restarts with the note's cycle, so the clock answers
// for it.
float CLarkspurVoice::NotePhase(unsigned uRunning)
{
    const S& s = m_Settings;
    const bool bNoise = s.m_iOscillator == S::kAnalog && s.m_iWave1 == 3, bTable = s.m_iOscillator == S::kTable;
    if (s.m_iOscillator == S::kFM) // FM counts half cycles; its trough is at -0.25
        return 0.5f * (m_FM.GetPhase() + 0.25f);
    if (uRunning >> kFirst & 1 && !bNoise)
        return bTable ? m_Table1.GetPhase() : m_Osc1.GetPhase();
    if (s.m_iOscillator == S::kSync)
        return m_Clock.GetSyncPhase();
    return (bTable ? m_Table2.GetPhase() : m_Osc2.GetPhase()) / std::exp2(s.m_fSemitone / 12.0f);
}

// Going from bits 1 to 7 makes 7 & ~1 = 6 new: the second oscillator and the sine. The phase comes
// from those that ran before, so it is read before one is changed.
void CLarkspurVoice::Follow(unsigned uHeard)
{
    const unsigned uBefore = std::exchange(m_uHeard, uHeard), uNew = uHeard & ~uBefore;
    if (uNew == 0) // mostly
        return;
    const S& s = m_Settings;
    const float fPhase = NotePhase(uBefore);
    if (uNew >> kFirst & 1)
        (s.m_iOscillator == S::kTable ? static_cast<COscillator&>(m_Table1) : m_Osc1).OnSetPhase(fPhase);
    if (uNew >> kSineOsc & 1)
        m_Sine.OnSetPhase(fPhase);
    if (uNew >> kSecond & 1) {
        // At +12 semitones a note phase of 0.7 becomes 1.4, which wraps to 0.4. The clock takes
        // the note's phase itself, as it runs at the note's pitch.
        const float fSecond = fPhase * std::exp2(s.m_fSemitone / 12.0f);
        m_Clock.SetSyncPhase(fPhase);
        (s.m_iOscillator == S::kTable ? static_cast<COscillator&>(m_Table2) : m_Osc2)
            .OnSetPhase(fSecond - std::floor(fSecond));
    }
}

// Sets the phase once per run. Start(), Reset(), Apply() and SetFilterFM() end a run by clearing
// m_bFMRuns.
void CLarkspurVoice::StartFMOsc()
{
    if (!std::exchange(m_bFMRuns, true))
        m_FilterFM.OnSetPhase(NotePhase(m_uHeard));
}
}
