/*
 * Plays struck strings and sends their sum through a chain of effects. The backplane turns each
 * note into a frequency and a tone for one string; Process then moves both on in Glide, once for
 * each piece of the strings, whatever the length of the blocks. Bend, shared pressure and damper
 * arrive as goals that Glide approaches, or that JumpFromSilence takes over while nothing sounds.
 * CClavinet passes settings on to strings and effects, and its ProcessFX runs the colour filter
 * first, then the other effects in the chosen order, until the strings have been silent for about
 * a second.
 */
#include "instruments/clavinet/Clavinet.h"
#include "dsp/Units.h"
#include "dsp/oscillators/modulation/Router.h"
#include "framework/Smoothing.h"
#include "instruments/clavinet/ClavinetParams.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static constexpr float kReleaseTime = 0.1f, kLegatoTime = 0.003f; // seconds: pitch fall after the release, legato
static constexpr float kFadeTime = 0.0025f;

CClavinetBackplane::CClavinetBackplane(CProcData& procData, long lOutputs)
    : CSynthBackplane(procData, lOutputs, 0), m_Strings(procData), m_Right(size_t(procData.m_lMaxFrames))
{}

void CClavinetBackplane::Reset()
{
    m_Strings.Reset();
    std::fill(std::begin(m_aVoices), std::end(m_aVoices), TVoice());
    ResetVoiceUsed();
    // The count must be 0 before the jump, which does nothing while voices are in use.
    m_lNumVoicesInUse = 0;
    JumpFromSilence();
}

void CClavinetBackplane::JumpFromSilence()
{
    // Process updates this count at its end, so in the block of a first note it is still 0 and the
    // jump there takes effect.
    if (m_lNumVoicesInUse > 0)
        return;
    m_fBend = m_fBendGoal;
    m_fPressure = PressureGoal();
    m_fDamper = m_fDamperGoal;
}

// All parts are semitones and simply add up before the change to Hz. The shared pressure and the
// voice's own one count alike.
float CClavinetBackplane::Frequency(TVoice const& v) const
{
    const float fPressure = CRouter::PitchAmount(m_fPressureToPitch) * (m_fPressure + v.m_fPressure);
    return HzOfNote(v.m_fKey + v.m_fDetune + v.m_fBend + v.m_fBendLeft + m_fBend + fPressure);
}

TStringTone CClavinetBackplane::Tone(TVoice const& v) const
{
    const bool bStereo = m_lNumOutputs > 1;
    clavinet::TVoicing voicing = m_Voicing;
    if (!bStereo) // mono: everything is in the middle
        voicing.m_fPickupStereo = voicing.m_fKeyStereo = 0.0f;
    // The tone follows the played note, not the gliding pitch. It also depends on whether the key
    // is held and on the damper, so a change of either needs a new call of SetTone.
    return clavinet::MakeString(m_iModel, v.m_fNote, voicing, v.m_bHeld, m_fDamper, v.m_fPan, m_pProcData.m_fFs);
}

bool CClavinetBackplane::SetNoteDetune(long lVoice, float fSemitones, bool bAtOnce)
{
    TVoice& v = m_aVoices[lVoice];
    // Glide moves the detune to this goal, but only while the string sounds. A newly struck note
    // therefore needs the jump, or it would begin with the detune of the voice's previous note.
    v.m_fDetuneGoal = fSemitones;
    if (bAtOnce)
        v.m_fDetune = fSemitones;
    return true;
}

void CClavinetBackplane::Start(long lVoice, float fTuning, float fPitch, float fVelocity, long lMode)
{
    TVoice& v = m_aVoices[lVoice];
    // A slide needs a string that sounds under a held key; otherwise even a legato note is struck
    // anew. This must be found out before m_bHeld is set below.
    const bool bSlides = lMode == kStartLegato && v.m_bHeld && m_Strings.Sounds(int(lVoice));
    JumpFromSilence();
    SetNoteDetune(lVoice, fTuning, !bSlides);
    m_abVoiceInUse[lVoice] = v.m_bHeld = true;
    v.m_fKeyGoal = v.m_fNote = fPitch;
    v.m_fPan = m_lNumOutputs > 1 ? GetGenericVoicePanOffset() : 0.0f;
    if (bSlides) {
        // At 48 kHz the slide takes 0.003 * 48000 = 144 frames, so two semitones up make a step of
        // 2 / 144, about 0.014 per frame.
        v.m_fKeyStep = (v.m_fKeyGoal - v.m_fKey) / (kLegatoTime * m_pProcData.m_fFs);
        m_Strings.SetTone(int(lVoice), Tone(v));
        return;
    }
    v.m_fKey = fPitch;
    v.m_fKeyStep = 0.0f;
    // The note begins at the bender's place, and those that sound still glide there
    for (TVoice& voice : m_aVoices)
        voice.m_fBendLeft += m_fBend - m_fBendGoal;
    // With the bend at 0.5 on its way to 2, the loop gives the other voices -1.5, so their sum
    // stays at 0.5 as the shared bend jumps to 2. The loop has to run before this line, and the
    // new voice's own remainder is cleared after it.
    m_fBend = m_fBendGoal;
    v.m_fBendLeft = 0.0f;
    v.m_fBend = v.m_fBendGoal;
    if (lMode == kStartAttack)
        v.m_fPressure = 0.0f;
    const float c = m_fVelocityCurve;
    // Tone and Frequency read the voice, so pan, key, detune and bends must all be set by now. An
    // exponent of 0.5 turns the velocity 0.25 into 0.5; a curve of -0.3 gives 0.7 for every note.
    m_Strings.Start(int(lVoice), Tone(v), Frequency(v), clavinet::MakeTangent(m_iModel, fPitch, m_Voicing),
                    c > 0.0f ? std::pow(fVelocity, c) : 1.0f + c);
}

void CClavinetBackplane::Stop(long lVoice, float fRelease)
{
    TVoice& v = m_aVoices[lVoice];
    // Cleared before Tone is called, which then adds the losses of a released string.
    v.m_bHeld = false;
    m_Strings.Release(int(lVoice), clavinet::MakeTangent(m_iModel, v.m_fNote, m_Voicing), fRelease);
    m_Strings.SetTone(int(lVoice), Tone(v));
    // The fall is measured from the played note, but the step from the present pitch, so a release
    // in the middle of a slide still arrives in time. A fall of 2.4 semitones at 48 kHz is spread
    // over 4800 frames.
    v.m_fKeyGoal = v.m_fNote - clavinet::PitchFall(m_iModel, v.m_fNote, m_Voicing);
    v.m_fKeyStep = (v.m_fKeyGoal - v.m_fKey) / (kReleaseTime * m_pProcData.m_fFs);
}

long CClavinetBackplane::Shutdown(long lVoice, long lBlocks)
{
    // The result is the number of blocks that the voice still needs; 0 means that it is free at
    // once.
    if (!m_Strings.Sounds(int(lVoice)))
        return 0;
    if (lBlocks == 0) { // the voice is to be silent at once
        m_Strings.Silence(int(lVoice));
        m_abVoiceInUse[lVoice] = false;
        return 0;
    }
    m_Strings.FadeOut(int(lVoice), lBlocks - 1); // one less, so that the next note finds a silent string
    return lBlocks;
}

void CClavinetBackplane::SetExpression(float f)
{
    namespace P = ClavinetParam;
    // While controller 11 moves the damper or the wah, the scaling stays at 1, so that the pedal
    // doesn't change the volume as well.
    SetScalingByExpression(IsMoved(P::kDamperController, 11) || IsMoved(P::kWahController, 11) ? 1.0f : f);
}

void CClavinetBackplane::SetControllers(long lDamper, long lWah)
{
    m_lDamperController = lDamper;
    m_lWahController = lWah;
    const auto uses = [=](long l) { return lDamper == l || lWah == l; };
    // A controller that is assigned here loses its usual job: 7 no longer sets the volume, 10 the
    // pan, 11 the expression.
    m_pSynth->m_bVelocityAsController = uses(kVelocity);
    EnableMidiVol(!uses(7));
    EnableMidiPan(!uses(10));
    if (uses(11))
        SetScalingByExpression(1.0f);
    // PressureGoal hides the pressure while it is assigned. Clearing it keeps an old value from
    // bending the notes once the assignment ends.
    if (uses(kPressure))
        m_fPressureGoal = 0.0f;
}

float CClavinetBackplane::Param(int iParam) const { return m_pSynth->Host()->GetController(iParam)->GetValue(); }

// Controllers move the wah pedal and the damper at once, so that they count for a note that comes with them
void CClavinetBackplane::OnSetControlChange(long lController, float fValue)
{
    if (m_bGoesToRest)
        return;
    namespace P = ClavinetParam;
    if (IsMoved(P::kWahController, lController)) {
        m_pSynth->MidiChangedCtrl(P::kPedal, fValue);
        static_cast<CClavinet*>(m_pSynth)->Wah().SetPedalPosition(Param(P::kPedal));
    }
    if (IsMoved(P::kDamperController, lController)) {
        // Velocity works the other way round: a hard note of 0.8 sets the damper to 0.2. The goal
        // is then read back from the parameter instead of being taken from fValue.
        m_pSynth->MidiChangedCtrl(P::kDamper, lController == kVelocity ? 1.0f - fValue : fValue);
        m_fDamperGoal = Param(P::kDamper);
    }
}

float CClavinetBackplane::PressureGoal() const
{
    return m_lDamperController != kPressure && m_lWahController != kPressure ? m_fPressureGoal : 0.0f;
}

// Moves pitches, pressure and damper on by one piece of the strings, see CStrings::GetPiece
void CClavinetBackplane::Glide()
{
    const float fFrames = float(m_Strings.GetPiece());
    // The weights are derived from the number of pieces per second, 1500 for pieces of 32 frames
    // at 48 kHz, so that the glides don't depend on the length of a piece.
    const float fRate = m_pProcData.m_fFs / fFrames, fSlow = SmoothingWeight(50.0f, fRate),
                fFast = SmoothingWeight(10.0f, fRate);
    m_fBend += fSlow * (m_fBendGoal - m_fBend);
    m_fPressure += fSlow * (PressureGoal() - m_fPressure);
    // An exponential glide never quite arrives. Below this distance the damper snaps to its goal,
    // which ends the costly renewal of all tones in each piece.
    const bool bDamps = std::abs(m_fDamperGoal - m_fDamper) > 1e-4f;
    m_fDamper = bDamps ? m_fDamper + fSlow * (m_fDamperGoal - m_fDamper) : m_fDamperGoal;
    // The exchange stands first so that the flag is cleared even while the damper moves.
    const bool bChanged = std::exchange(m_bChanged, false) || bDamps;
    for (int i = 0; i < CStrings::kStrings; ++i) {
        if (!m_Strings.Sounds(i))
            continue;
        TVoice& v = m_aVoices[i];
        v.m_fDetune += fFast * (v.m_fDetuneGoal - v.m_fDetune);
        v.m_fBend += fFast * (v.m_fBendGoal - v.m_fBend);
        v.m_fBendLeft -= fSlow * v.m_fBendLeft;
        const float fStep = v.m_fKeyStep * fFrames;
        // A step that would reach or pass the goal lands on it: at 61.9 on the way to 62, a step
        // of 0.44 gives 62. A key that rests has a step and a distance of 0 and stays here, too.
        if (std::abs(fStep) >= std::abs(v.m_fKeyGoal - v.m_fKey)) {
            v.m_fKey = v.m_fKeyGoal;
            v.m_fKeyStep = 0.0f;
        } else {
            v.m_fKey += fStep;
        }
        m_Strings.SetFrequency(i, Frequency(v));
        if (bChanged)
            m_Strings.SetTone(i, Tone(v));
    }
}

void CClavinetBackplane::Process(float**, float** ppOut)
{
    JumpFromSilence(); // controllers that come right after the first note count for its start, too
    const long lFrames = m_pProcData.m_lFrames;
    float* const pRight = m_lNumOutputs > 1 ? ppOut[1] : m_Right.data();
    if (m_lNumOutputs == 1)
        std::fill_n(pRight, lFrames, 0.0f);
    // A piece may span two blocks. With pieces of 32 frames and a block of 48, the loop renders 32
    // and 16, and the next block first finishes the remaining 16 without another Glide.
    for (long i = 0, n = 0; i < lFrames; i += n) {
        if (m_Strings.GetPieceLeft() == m_Strings.GetPiece())
            Glide();
        n = std::min(m_Strings.GetPieceLeft(), lFrames - i);
        m_Strings.Process(ppOut[0] + i, pRight + i, n);
    }
    long lCount = 0;
    // Each flag is renewed from its string and counted in the same step. Here a voice becomes free
    // again after its string has rung out.
    for (int i = 0; i < CStrings::kStrings; ++i)
        lCount += m_abVoiceInUse[i] = m_Strings.Sounds(i);
    m_lNumVoicesInUse = lCount;
}

CClavinet::CClavinet(float fFs, long lOutputs, CBasicFXHost* pHost)
    : CSynth(fFs, 0, lOutputs, pHost, kMaxFrames, 1.0f / fFs), m_Block(kMaxFrames, fFs, 0.0004f),
      m_Color(int(lOutputs), 5, m_Block, true, false), m_Wah(m_Block, lOutputs),
      m_Chorus(fFs, lOutputs, lOutputs, kMaxFrames, 100.0f, 0, false),
      m_Flanger(fFs, lOutputs, lOutputs, kMaxFrames, 100.0f, 0, false),
      m_Phaser(fFs, lOutputs, lOutputs, kMaxFrames, 0), m_Compressor(fFs, 0, lOutputs, nullptr, kMaxFrames, false),
      m_Distortion(fFs, lOutputs), m_Sync(fFs)
{
    m_fTranspose = -12.0f; // an octave below other instruments: songs rely on it
    m_lNumVoices = CStrings::kStrings;
    // A control block of the synth is one frame long, so the fade is counted in frames: 120 at 48
    // kHz, and at least 1.
    m_lShutdownBlocks = std::max(long(kFadeTime * fFs), 1L); // frames
    SetBackplane(new CClavinetBackplane(m_ProcData, lOutputs));

    m_Wah.SetFxLeveldB(-2.0f);
    m_Wah.SetAutoGainDepth(0.4f);
    m_Wah.SetAutoWahAttack(50.0f);
    m_Wah.SetAutoWahRelease(150.0f);

    using C = CCompressorBase;
    // Linked channels get the same gain, which keeps the stereo image in place.
    if (lOutputs > 1)
        m_Compressor.SetLink(0, 1, true);
    for (auto [lIndex, fValue] : { std::pair(long(C::kThresholdDb), -8.0f),
                                   { long(C::kRatio), 1.0f },
                                   { long(C::kAttackMs), 10.0f },
                                   { long(C::kReleaseMs), 330.0f },
                                   { long(C::kKnee), 1.0f },
                                   { long(C::kAutoGainPointDb), 0.0f } })
        m_Compressor.Coefficients(-1, lIndex, fValue);

    using namespace ModulationDelay;
    for (CModulationDelay* p : { &m_Chorus, &m_Flanger }) {
        const bool bFlanger = p == &m_Flanger;
        p->SetParameter(kWidthMs, 2.27f);
        p->SetParameter(kFeedback, bFlanger ? 60.0f : 0.0f);
        p->SetParameter(kSmoothTime, 52.1f);
        p->SetParameter(kUnlinkLfos, 0.0f);
        p->SetParameter(kPhaseSpread, bFlanger ? 90.0f : 180.0f);
    }
}

void CClavinet::SetColor(int iSwitches)
{
    // The lowest four bits select one of 16 colours. A band with a negative type is only switched
    // off and keeps its former settings.
    clavinet::TColor const& color = clavinet::kColors[iSwitches & 15];
    for (int b = 0; b < 5; ++b) {
        clavinet::TColorBand const& band = color.m_aBands[b];
        const bool bOn = band.m_lType >= 0;
        if (bOn) {
            m_Color.SetType(-1, b, band.m_lType, false);
            m_Color.SetFrequency(-1, b, band.m_fHz, false);
            m_Color.SetQ(-1, b, band.m_fQ, -3.0f, false);
            m_Color.SetGaindB(-1, b, band.m_fdB, false);
            m_Color.SetGain(-1, b, band.m_fGain, true);
        }
        m_Color.SetActive(-1, b, bOn, true);
    }
    m_Color.SetUsed(iSwitches != 0);
}

void CClavinet::SetModel(int iModel)
{
    if (Keys().GetModel() == iModel)
        return RestartNewNotes(); // the model came with a loaded sound
    RestartVoices();              // strings that still ring would go on with the new model's losses
    ResetFX();
    Keys().SetModel(iModel);
}

void CClavinet::SetVoices(int iVoices)
{
    // Both 0 and 1 mean a single voice; they differ only in the keyboard mode.
    m_lPolyphony = std::max(iVoices, 1);
    SetKeyboardMode(iVoices == 0 ? kLegatoRestart : iVoices == 1 ? kMonoRestart : kPoly);
}

// Under the pedal a key has at most four strings: its repeats end its own oldest one, not a chord that rings on.
// Without the pedal a limit would swallow very short notes.
void CClavinet::MidiAction()
{
    m_lMaxVoicesPerNote = m_bSustain && m_cBaseChannel == 255 ? 4 : 0;
    // The limit is set first, so that the base class already goes by it.
    CSynth::MidiAction();
}

void CClavinet::SetModulation(EModulation e, float f)
{
    m_eModulation = e;
    // All three effects are set in each call, and those not chosen get a mix of 0.
    m_Chorus.SetParameter(ModulationDelay::kMix, e == kChorus ? f : 0.0f);
    m_Flanger.SetParameter(ModulationDelay::kMix, e == kFlanger ? f : 0.0f);
    CPhaserFX::TSettings settings;
    settings.m_fRate1 = m_bSynced ? -1.0f : m_fRate;
    settings.m_fRate2 = 1.0f;
    // Above 80 the feedback rises at half the speed: an intensity of 100 gives 80 + 10 = 90. The
    // mix below reaches its limit of 50 already at an intensity of 25.
    settings.m_fFeedback = std::min(f, 80.0f) + 0.5f * std::max(f - 80.0f, 0.0f);
    settings.m_fSweepStart = 600.0f;
    settings.m_fSweepStop = 5000.0f;
    settings.m_fStages = 6.0f;
    settings.m_fPhaseSpread = 90.0f;
    settings.m_fMix = e == kPhaser ? std::min(2.0f * f, 50.0f) : 0.0f;
    settings.m_bWarmth = true;
    m_Phaser.Coefficients(settings);
}

void CClavinet::SetRate(float fHz)
{
    // Kept because SetModulation writes all the phaser's settings anew, including this rate.
    m_fRate = fHz;
    for (CModulationDelay* p : { &m_Chorus, &m_Flanger }) {
        p->SetParameter(ModulationDelay::kLfo1RateL, fHz);
        p->SetParameter(ModulationDelay::kLfo1RateR, fHz);
    }
    m_Phaser.SetLfoRate(1, fHz);
    m_bSynced = false;
}

void CClavinet::SetSyncedRate(float fBars, float fNotes)
{
    m_Sync.SetSyncPeriod(fBars, fNotes);
    m_bSynced = true;
}

void CClavinet::FollowSong()
{
    // Rate and phase are those of the current block only after m_Sync.Process has run, which
    // ProcessFX sees to.
    const float fHz = m_Sync.GetPeriodRate(), fPhase = m_Sync.GetBlockPhase();
    for (CModulationDelay* p : { &m_Chorus, &m_Flanger })
        p->FollowSong(0, fHz, fPhase + 0.25f); // their phase 0 is the middle of a sweep, which is to turn on the beat
    m_Phaser.FollowSong(1, fHz, fPhase);
}

void CClavinet::ResetFX()
{
    m_Color.Reset();
    m_Wah.Reset();
    m_Chorus.Reset();
    m_Flanger.Reset();
    m_Phaser.Reset();
    m_Compressor.Reset();
    m_Distortion.Reset();
    // The silence is counted from 0 again, so the effects run for at least another second.
    m_lSilent = 0;
    m_bRests = false;
}

void CClavinet::ProcessFX(TProcessInfo* pInfo)
{
    const long n = pInfo->m_lFrames;
    const bool bSounds = Keys().m_lNumVoicesInUse > 0;
    if (bSounds && float(m_lSilent) > 0.05f * m_fFs) // nothing rings there: the note has the colour that came with it
        m_Color.Reset();
    m_lSilent = bSounds ? 0 : m_lSilent + n;
    // The effects get a full second to ring out. At 48 kHz with blocks of 256 frames, 188 silent
    // blocks are still processed, and the 189th is the first to be skipped.
    if (float(m_lSilent) > m_fFs + float(n)) {
        m_bRests = true;
        return;
    }
    if (m_bRests) // the effects must not go on from their old state, and glide to new settings
        ResetFX();
    // Colour and wah were built on m_Block, so it must describe this block before they run.
    m_Block.BeginBlock(n, pInfo->m_lPosition);
    // Both work in place, and take the buffers anew in each block because the caller passes them
    // in.
    for (long c = 0; c < Keys().m_lNumOutputs; ++c)
        for (CGen* p : { static_cast<CGen*>(&m_Color), static_cast<CGen*>(&m_Wah) }) {
            p->SetInput(c, pInfo->m_ppOutputs[c]);
            p->SetOutput(c, pInfo->m_ppOutputs[c]);
        }
    m_Color.Process();
    // The sync runs even if the modulation is off, so that its phase is right when the effect
    // comes on.
    if (m_bSynced)
        m_Sync.Process(pInfo->m_lPosition, n);
    for (int i = 0; i < kNumEffects; ++i) {
        // The shift binds tighter than the mask. An order of 720 is 1320 in octal; read from its
        // lowest digit it gives 0, 2, 3, 1: wah, compressor, distortion, modulation. Values from 4
        // to 7 are no effect and are skipped.
        const int e = m_iOrder >> 3 * i & 7;
        if (e >= kNumEffects)
            continue;
        if (!m_abOn[e] || m_bBypass) {
            // Forgetting the effect makes it start with a reset when it is switched on again.
            m_apRan[e] = nullptr;
            continue;
        }
        const auto run = [&](auto& fx, auto... info) {
            // The address is compared, not just the slot: a change from chorus to flanger within
            // kModulation resets the flanger, too.
            if (std::exchange(m_apRan[e], &fx) != &fx) // it must not go on with sound from long ago
                fx.Reset();
            if (e == kModulation && m_bSynced)
                FollowSong();
            fx.Process(info...);
        };
        switch (e) {
        case kWah: run(m_Wah); break;
        case kModulation:
            if (m_eModulation == kPhaser)
                run(m_Phaser, pInfo);
            else
                run(m_eModulation == kChorus ? m_Chorus : m_Flanger, pInfo);
            break;
        case kCompressor: run(m_Compressor, pInfo); break;
        case kDistortion: run(m_Distortion, pInfo); break;
        }
    }
}
}
