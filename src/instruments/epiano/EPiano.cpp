/*
 * Plays an electric piano with one voice for each key and sends the stereo sum through an
 * equaliser, a drive, phaser, tremolo and chorus. Starting a key turns the values of a built-in or
 * a user's own model into a tone, which the tines and the key noise then render. The setters only
 * prepare targets and settings; ProcessFX decides block by block which effects run, fades them and
 * lets them rest after a second of silence. A new model has to be set before its equaliser, since
 * SetEqualizer looks the curve up by the current model.
 */
#include "instruments/epiano/EPiano.h"
#include "dsp/Units.h"
#include "framework/Interpolator.h"
#include "instruments/epiano/EPianoParams.h"
#include "platform/MidiControllers.h"
#include <algorithm>
#include <cmath>
#include <utility>

inline namespace vxdsp {

using T = TTineTone;

static constexpr float kDriveFade = 5.0f;       // ms
static constexpr float kToneGlide = 30.0f;      // ms of the equaliser: short blocks alone don't smooth a knob's steps
static constexpr float kMeasuredHarp = 1500.0f; // Hz: above it the measured models lose their highs

// The detuning of the keys is cleared, but the pitch bend stays. The loop therefore hands the bend
// alone to every key.
void CEPianoBackplane::Reset()
{
    m_Tines.Reset();
    m_Noise.Reset();
    m_aHarp[0].Reset();
    m_aHarp[1].Reset();
    std::fill(std::begin(m_afDetune), std::end(m_afDetune), 0.0f);
    for (int i = 0; i < CTines::kKeys; ++i)
        SetBend(i);
}

// Bend and detuning are added in semitones and become one frequency ratio: 2 and 0.5 give 2^(2.5 /
// 12), about 1.155.
void CEPianoBackplane::SetBend(int iKey) { m_Tines.SetBend(iKey, std::exp2((m_fBend + m_afDetune[iKey]) / 12.0f)); }

bool CEPianoBackplane::SetNoteDetune(long lKey, float fSemitones, bool)
{
    m_afDetune[lKey] = fSemitones;
    SetBend(int(lKey));
    return true;
}

// The bend is kept as well as applied, because a later detuning of a single key computes its ratio
// from both.
void CEPianoBackplane::SetPitchbend(float fSemitones)
{
    m_fBend = fSemitones;
    for (int i = 0; i < CTines::kKeys; ++i)
        SetBend(i);
}

void CEPianoBackplane::Start(long lKey, float fTuning, float fPitch, float fVelocity, long)
{
    // A newly published model is taken over only when a key starts. From then on it replaces the
    // built-in ones, also after a Reset.
    if (m_OwnModels.HasNew())
        m_pOwnModel = &m_OwnModels.Latest();
    // Voices count from 0, the models and the tuning formula from MIDI key 21.
    const int iKey = int(lKey) + 21;
    const float fChance = 0.01f * m_fWarmth * (pianos::Chance(iKey) - 0.5f);
    // Without warmth, MIDI key 69 gives 440 Hz, and an fPitch of 12 doubles that to 880 Hz.
    const float fHz = 440.0f * std::exp2((float(iKey - 69) + fPitch) / 12.0f) * (1.0f + fChance);
    const pianos::TValues values = m_pOwnModel ? m_pOwnModel->m_aKeys[lKey] : pianos::ValuesOf(m_iModel, iKey);
    const pianos::TKind kind = m_pOwnModel ? m_pOwnModel->m_Kind : pianos::KindOf(m_iModel);
    T tone = pianos::MakeTone(values, kind, iKey, fHz, m_Voicing, m_pProcData.m_fFs);
    tone.m_fThump *= pianos::ThumpShare(values, fVelocity);
    // -1 marks a tone that comes from a user's own model.
    tone.m_iModel = m_pOwnModel ? -1 : m_iModel;
    m_iLastKey = iKey;
    // Low keys on the left
    const float fPan = GetGenericVoicePanOffset(), fAt = float(lKey) / float(CTines::kKeys);
    // The keyboard is spread around the voice's pan and shrinks towards the edges, so that no key
    // leaves the range from -1 to 1. A pan of 0 uses the whole range, -0.5 only -1 to 0, and 0.5
    // only 0 to 1; the middle of the keyboard lands on the pan itself.
    const float fPlace = fPan < 0.0f ? fAt * (2.0f * fPan + 2.0f) - 1.0f : 1.0f - (1.0f - fAt) * (2.0f - 2.0f * fPan);
    const auto angle = [](float f) { return (0.5f * f + 0.5f) * 1.5707964f; };
    // The spread blends between each key at its own place and all keys at the pan. The factor
    // 1.4142135 makes up for the pan law: with no spread and a centred pan, each side gets
    // 1.4142135 * cos(45°) = 1 times the level.
    const float fSides = m_fLevel * m_fSpread, fMiddle = m_fLevel * 1.4142135f * (1.0f - m_fSpread);
    tone.m_fLeft = fSides * std::cos(angle(fPlace)) + fMiddle * std::cos(angle(fPan));
    tone.m_fRight = fSides * std::sin(angle(fPlace)) + fMiddle * std::sin(angle(fPan));
    // This replaces the detuning that the key's previous note left behind.
    SetNoteDetune(lKey, fTuning, true);
    m_Tines.Start(int(lKey), tone, fVelocity);
    m_abVoiceInUse[lKey] = true;
    // The noises grow with the square of the velocity: at 0.5 they have a quarter of their full
    // strength.
    const float fLoud = fVelocity * fVelocity;
    const long lDelay = tone.Delay(fVelocity, m_pProcData.m_fFs);
    m_Noise.Start(int(lKey), CKeyNoise::kClick, lDelay, fLoud * values[pianos::kHighNoise], values[pianos::kHighPitch],
                  tone.m_fLeft, tone.m_fRight);
    m_Noise.Start(int(lKey), CKeyNoise::kKnock, lDelay, fLoud * values[pianos::kLowNoise], values[pianos::kLowPitch],
                  tone.m_fLeft, tone.m_fRight);
}

long CEPianoBackplane::Shutdown(long lKey, long lBlocks)
{
    m_Tines.Shutdown(int(lKey));
    return lBlocks;
}

void CEPianoBackplane::Process(float**, float** ppOut)
{
    m_Tines.Process(ppOut[0], ppOut[1], m_pProcData.m_lFrames);
    m_Noise.Process(ppOut[0], ppOut[1], m_pProcData.m_lFrames);
    // A user's own model decides alone about this filter, which works on the sum of all keys: its
    // 0 turns the filter off even if a measured model is selected.
    const float fMeasured = m_iModel >= pianos::kFirstMeasured ? kMeasuredHarp : 0.0f;
    if (const float fHz = m_pOwnModel ? m_pOwnModel->m_fHarpHz : fMeasured; fHz > 0.0f)
        for (int c = 0; c < 2; ++c)
            m_aHarp[c].LowPass({ .m_fTo = COnePole::Weight(fHz, m_pProcData.m_fFs) }, ppOut[c], m_pProcData.m_lFrames);
    // Keys may fall silent during the block, so the flags and the count are renewed after
    // rendering. ProcessFX reads the count to find out whether anything sounds.
    for (int i = 0; i < CTines::kKeys; ++i)
        m_abVoiceInUse[i] = m_Tines.Sounds(i);
    m_lNumVoicesInUse = m_Tines.Count();
}

// Controllers 12 to 29 turn these parameters, in this order. The modulation wheel turns the tremolo's depth.
void CEPianoBackplane::OnSetControlChange(long lController, float fValue)
{
    namespace P = EPianoParam;
    // The index is the controller minus 12: controller 12 turns the first entry, 29 the eighteenth
    // and last. A new entry needs the limit in the range check below to move, too.
    static constexpr int kParams[] = { P::kModel,           P::kDecay,       P::kRelease,      P::kBell,
                                       P::kDamper,          P::kStereo,      P::kTreble,       P::kBass,
                                       P::kDriveGain,       P::kDriveTone,   P::kPhaserRate,   P::kPhaserColor,
                                       P::kPhaserStereo,    P::kTremoloRate, P::kTremoloDepth, P::kTremoloStereo,
                                       P::kChorusIntensity, P::kChorusRate };
    // Must come before the mode is read: the modeler has other parameters under these numbers and
    // switches this off.
    if (!m_bTurnsParameters)
        return;
    const bool bWheel = lController == kCCModWheel;
    // The mode is read from the parameter itself: a song that was just loaded may allow less than the one that still
    // fades out
    enum { kWheelOnly, kAll, kNone };
    const int iMode = int(m_pSynth->Host()->GetController(P::kMidiMode)->GetValue());
    // Also keeps the index within the table, since only the wheel gets past this with a number
    // outside 12 to 29.
    if (iMode == kNone || (!bWheel && (iMode == kWheelOnly || lController < 12 || lController > 29)))
        return;
    m_pSynth->MidiChangedCtrl(bWheel ? P::kTremoloDepth : kParams[lController - 12], fValue);
}

CEPiano::CEPiano(float fFs, CBasicFXHost* pHost)
    : CSynth(fFs, 0, 2, pHost, kMaxFrames, 1.0f / fFs), m_Block(kMaxFrames, fFs, 0.0004f),
      m_Equalizer(2, 6, m_Block, true, false), m_Overdrive(fFs, 2), m_Tubes(m_Block, 2, 4, 7),
      m_Phaser(fFs, 2, 2, kMaxFrames, 0), m_Tremolo(fFs, 2, 2, pHost, kMaxFrames, nullptr, nullptr),
      m_Chorus(fFs, 2, 2, kMaxFrames, nullptr), m_PhaserSync(fFs)
{
    m_lNumVoices = CTines::kKeys;
    m_eKybdMode = kKeyVoices;
    // Has to match the 21 that Start adds to a voice's number.
    m_lLowestKey = 21;
    SetBackplane(new CEPianoBackplane(m_ProcData));
    m_Tubes.SetPhaseSplitter(CTubePowerAmp::eV3);
    m_Tubes.SetPowerStage(CTubePowerAmp::eV3);
    m_Tubes.SetInterstageDrive(4.0f);
    m_Tubes.CalcResetValues(1);
    for (CGlide* p : { &m_OverdriveShare, &m_TubeShare })
        p->SetLength(CGlide::Frames(kDriveFade, fFs));
    for (int b = 0; b < m_Equalizer.NumBands(); ++b)
        m_Equalizer.SetGlideTime(-1, b, kToneGlide);
    // 100 % is a gain of 0 dB, so the sixth band starts without effect. The loop below leaves it
    // out, because SetEqualizer handles only the first five.
    SetBassBoost(100.0f);
    for (int b = 0; b < 5; ++b)
        m_Equalizer.SetActive(-1, b, false, true); // until SetEqualizer is called
}

void CEPiano::SetModel(int iModel)
{
    if (m_iModel == iModel)
        return RestartNewNotes(); // the model came with a loaded sound
    RestartVoices();              // notes that still ring would go on through the new equaliser
    ResetFX();
    // The synth's copy selects the equaliser, the backplane's the tones of the next notes. The
    // level and the curve stay those of the former model until SetEqualizer is called.
    Keys().m_iModel = m_iModel = iModel;
}

void CEPiano::SetEqualizer(bool bOn, float fBass, float fTreble)
{
    pianos::TEqualizer const& eq = pianos::EqualizerOf(m_iModel);
    const long alTypes[] = { eBQLowShelf1, eq.m_bShelf2 ? eBQLowShelf2 : eBQPeak, eBQPeak,
                             eq.m_bShelf4 ? eBQHighShelf2 : eBQPeak, eBQHighShelf1 };
    for (int b = 0; b < 5; ++b) {
        // Models count their bands from 1, hence b + 1. Bass and treble are added to the model's
        // own gains, and both add up if they name the same band. Switched off, the model's curve
        // still applies, without the user's part.
        const float fMore =
            bOn ? (b + 1 == eq.m_iBassBand ? fBass : 0.0f) + (b + 1 == eq.m_iTrebleBand ? fTreble : 0.0f) : 0.0f;
        m_Equalizer.SetType(-1, b, alTypes[b], false);
        m_Equalizer.SetFrequency(-1, b, eq.m_afHz[b], false);
        // The outer bands have a fixed Q; the model's list holds only the three between them, so
        // band 1 reads entry 0.
        m_Equalizer.SetQ(-1, b, b == 0 ? 0.5f : b == 4 ? 3.0f : eq.m_afQ[b - 1], -3.0f, false);
        m_Equalizer.SetActive(-1, b, b > 0 || eq.m_bLowest, false);
        m_Equalizer.SetGaindB(-1, b, eq.m_afGain[b] + fMore, true);
    }
    Keys().m_fLevel = GainFromDb(eq.m_fLevel);
}

// The boost is really a low shelf that cuts less and less: 0 % takes away 14 dB, 60 % takes 8.5 dB
// and 100 % nothing.
void CEPiano::SetBassBoost(float fPercent)
{
    static constexpr float kAt[] = { 0, 20, 40, 60, 80, 100 }, kGain[] = { -14, -12.5f, -11, -8.5f, -5, 0 };
    m_Equalizer.SetType(-1, 5, eBQLowShelf2, false);
    m_Equalizer.SetFrequency(-1, 5, 250.0f, false);
    m_Equalizer.SetQ(-1, 5, 0.5f, -3.0f, false);
    m_Equalizer.SetGaindB(-1, 5, CInterpolator::GetInterpolatedValue(kAt, kGain, 6, fPercent), true);
}

void CEPiano::SetDrive(EDrive eType, float fGain, float fToneHz)
{
    // Both shares are set on every call, so a change of type fades one drive out while the other
    // fades in.
    m_OverdriveShare.Set(fGain > 0.0f && eType == kOverdrive);
    m_TubeShare.Set(fGain > 0.0f && eType == kTubes);
    if (fGain <= 0.0f)
        return; // the drive fades out with its last settings
    // The third value falls more slowly than the gain rises: a gain of 10 gives about -6, 30 about
    // -15.
    m_Overdrive.Coefficients(fGain, fToneHz, -fGain / (0.0165f * fGain + 1.5f), 0.0f);
    m_Tubes.SetDrive(fGain - 10.0f);
}

void CEPiano::SetPhaser(TPhaser const& phaser)
{
    m_PhaserSettings = phaser;
    // A synced phaser takes its speed from the song, so a rate of 0 switches off only one that
    // runs freely.
    m_UsePhaser.m_bOn = phaser.m_bOn && (phaser.m_bSynced || phaser.m_fRate > 0.0f);
    if (phaser.m_bSynced)
        m_PhaserSync.SetSyncPeriod(phaser.m_fBars, phaser.m_fNotes);
    CPhaserFX::TSettings& settings = m_PhaserFXSettings;
    settings.m_fRate1 = phaser.m_bSynced ? -1.0f : phaser.m_fRate;
    settings.m_fRate2 = 1.0f;
    settings.m_fFeedback = 0.8f * phaser.m_fColor;
    settings.m_fSweepStart = 550.0f;
    settings.m_fSweepStop = 5500.0f;
    settings.m_fPhaseSpread = phaser.m_fStereo;
    // A mix of 0 lets the phaser fade out during the half second that TUse keeps it running.
    settings.m_fMix = m_UsePhaser.m_bOn ? 50.0f : 0.0f;
    settings.m_bWarmth = true;
    m_Phaser.Coefficients(settings);
}

void CEPiano::SetTremolo(float fDepth, float fRate, float fPhase)
{
    m_UseTremolo.m_bOn = fDepth > 0.0f;
    m_bTremoloInTime = fDepth > 0.0f && fRate < 0.0f;
    m_Tremolo.Coefficients({ .m_fDepth = fDepth,
                             .m_fRate = fRate,
                             .m_fSymmetry = 50.0f,
                             .m_fSmoothing = 40.0f,
                             .m_fStereoPhase = fPhase });
}

// The intensity is halved for the mix, so 100 % is an even blend of dry and delayed sound. At 0
// the mix fades out while the chorus still runs.
void CEPiano::SetChorus(float fIntensity, float fRate)
{
    m_UseChorus.m_bOn = fIntensity > 0.0f;
    CModDelay::TSettings& settings = m_ChorusSettings;
    settings.m_fMix = 0.5f * fIntensity;
    settings.m_fDepth = 10.0f;
    settings.m_Rates = { fRate, 0.7f, fRate, 0.7f };
    settings.m_fPhaseSpread = 180.0f;
    m_Chorus.Coefficients(settings);
}

void CEPiano::ResetFX()
{
    // Needed in addition to the next call, which leaves out a tremolo that is in time with the
    // song.
    m_Tremolo.Reset();
    ResetRestingFX();
    m_Tremolo.StartWithSong();
    m_bSounds = false;
}

void CEPiano::ResetRestingFX()
{
    m_Equalizer.Reset();
    m_Overdrive.Reset();
    m_Tubes.Reset();
    m_Phaser.Reset();
    if (!m_bTremoloInTime)
        m_Tremolo.Reset();
    m_Chorus.Reset();
    m_OverdriveShare.Jump();
    m_TubeShare.Jump();
    for (TUse* p : { &m_UsePhaser, &m_UseTremolo, &m_UseChorus })
        p->m_lOff = p->m_bOn ? 0 : TUse::kRested; // no fade-in is needed, since nothing sounds
    m_lSilent = 0;
    m_bRests = false;
}

void CEPiano::ProcessFX(TProcessInfo* pInfo)
{
    const long n = pInfo->m_lFrames;
    const bool bSounded = std::exchange(m_bSounds, Keys().m_lNumVoicesInUse > 0);
    m_lSilent = m_bSounds ? 0 : m_lSilent + n;
    // The count already includes this block, hence the + n: the effects get one full second of
    // silence to ring out before they are skipped.
    if (m_lSilent > long(float(kRest) * m_fFs) + n) {
        m_bRests = true;
        if (m_bTremoloInTime) // goes on: its slow edges begin long before the next note
            m_Tremolo.Process(pInfo);
        return;
    }
    if (m_bRests) // the effects must not go on from their old state, and glide to new settings
        ResetRestingFX();
    m_Block.BeginBlock(n, pInfo->m_lPosition);
    float** const pp = pInfo->m_ppOutputs;
    for (long c = 0; c < 2; ++c) {
        m_Equalizer.SetInput(c, pp[c]);
        m_Equalizer.SetOutput(c, pp[c]);
        m_Tubes.SetInput(c, pp[c]);
        m_Tubes.SetOutput(c, pp[c]);
    }
    // The reset skips the 30 ms glide, which would otherwise be heard in the attack.
    if (m_bSounds && !bSounded) // a first note has the settings that came with it
        m_Equalizer.Reset();
    m_Equalizer.Process();
    // A drive fades in while notes are held, but so fast that new notes keep their attack. Before a first note it
    // jumps.
    const auto drive = [&](CGlide& glide, auto& fx, auto&& process) {
        // Read before Next moves the glide on; afterwards it would no longer show that the drive
        // was at rest.
        const bool bRested = glide.Value() == 0.0f;
        if (bRested && !bSounded)
            glide.Jump();
        const TRamp share = glide.Next(n);
        if (share.Is(0.0f))
            return;
        if (bRested)
            fx.Reset();
        for (long c = 0; c < 2 && !share.Is(1.0f); ++c) {
            // The drives work in place, so the dry sound has to be kept for the mix after them. At
            // a full share neither the copy nor the mix is needed.
            std::copy_n(pp[c], n, m_aaDry[c]);
            share.Scale(pp[c], pp[c], n); // the input fades, too: tubes answer late, a step would be heard
        }
        process();
        for (long c = 0; c < 2 && !share.Is(1.0f); ++c)
            share.Mix(m_aaDry[c], pp[c], pp[c], n);
    };
    drive(m_OverdriveShare, m_Overdrive, [&] { m_Overdrive.Process(pInfo); });
    drive(m_TubeShare, m_Tubes, [&] { m_Tubes.Process(); });
    // Runs an effect; one that has rested is reset first
    const auto run = [&](TUse& use, auto& fx, auto&& process) {
        // Asking with 0 frames leaves the counter alone and tells whether the effect was still
        // running. The second call counts the block: at 48 kHz with blocks of 256, an effect runs
        // on for 93 blocks after it was switched off, since 94 would exceed 24000 frames.
        const bool bRested = !use.Runs(0, m_fFs);
        if (!use.Runs(n, m_fFs))
            return;
        if (bRested)
            fx.Reset();
        process();
    };
    // Runs even while the phaser itself rests, and before it, so that follow finds this block's
    // phase.
    if (m_PhaserSettings.m_bSynced)
        m_PhaserSync.Process(pInfo->m_lPosition, n);
    const auto follow = [&] {
        if (m_PhaserSettings.m_bSynced)
            m_Phaser.FollowSong(1, m_PhaserSync.GetPeriodRate(), m_PhaserSync.GetBlockPhase());
    };
    // Phaser and chorus are mixed with the dry sound: after a rest their mix is 0 for a block, then it glides in
    const auto mix = [&](TUse& use, auto& fx, auto const& settings, auto&& prepare) {
        const bool bRested = !use.Runs(0, m_fFs);
        if (!use.Runs(n, m_fFs))
            return;
        if (bRested) {
            auto none = settings;
            none.m_fMix = 0.0f;
            fx.Coefficients(none);
            fx.Reset();
        }
        // Has to follow the reset, which would otherwise come after the song's phase was set.
        prepare();
        fx.Process(pInfo);
        if (bRested)
            fx.Coefficients(settings);
    };
    mix(m_UsePhaser, m_Phaser, m_PhaserFXSettings, follow);
    run(m_UseTremolo, m_Tremolo, [&] { m_Tremolo.Process(pInfo); });
    mix(m_UseChorus, m_Chorus, m_ChorusSettings, [] {});
}
}
