/*
 * Turns settings, notes and controllers into stereo sound, with up to four voices at a time in
 * interleaved lanes. Process moves the common controls on, collects the sounding voices and sends
 * each group through Render. There Begin fills the control lines and runs the oscillators, the
 * filter follows, and Add mixes the result into the stereo buffers. The groups take turns with
 * m_Lines, so whatever is needed later must be copied before the next group begins. Setters mostly
 * change targets that the controls glide to, and m_uVersion tells voices and resting groups that
 * their copies are out of date.
 */
#include "instruments/larkspur/LarkspurBackplane.h"
#include "dsp/oscillators/LaneGroup.h"
#include "framework/Smoothing.h"
#include "platform/MidiControllers.h"
#include <algorithm>
#include <cmath>
#include <numeric>
#include <tuple>

inline namespace vxdsp {

using S = TLarkspurSettings;
using L = CLarkspurLines;
using V = CLarkspurVoice;

static constexpr float kKeyToCutoff = 0.008361903f; // cutoff per semitone; 1 is the filters' whole range
static constexpr long kExpression = 11, kBrightnessControl = 74;

CLarkspurBackplane::CLarkspurBackplane(CProcData& procData)
    : CSynthBackplane(procData, 2, 0), m_Lines(procData),
      m_WaitingLines(procData), m_aShownLfos{ { procData, false }, { procData, false } }, m_Common(procData),
      m_vRows(size_t(procData.m_lNumControlBlocks + 2)), m_Left(size_t(4 * procData.m_lMaxFrames)),
      m_Right(m_Left.size())
{
    for (auto& p : m_avpVoices)
        p = std::make_unique<CLarkspurVoice>(procData, m_Lines);
    // These write to the same line as the voices' LFOs, and without lanes. That works because they
    // run only in blocks in which no voice sounds.
    for (CPolyLfo& lfo : m_aShownLfos)
        lfo.SetOutput(0, m_Lines[L::kLfo]);
    Set({});
}

// The setting

// Which oscillators run, as bits. The others rest, and stand anywhere in their cycles when a new note needs them.
static unsigned RunningOscillators(S const& s)
{
    // Bits 0 to 2 stand for first oscillator, second oscillator and sine, and the kind has a bit
    // of its own from 3 up. Kind 0 with a mix of 0.5 and no sine gives 1 + 2 + 8 = 11. Noise
    // leaves bit 0 clear, since RunOscillators then runs m_Noise in place of m_Osc1.
    const bool bNoise = s.m_iOscillator == S::kAnalog && s.m_iWave1 == 3;
    return unsigned(s.m_fMix < 1.0f && !bNoise) | unsigned(s.m_fMix > 0.0f) << 1 | unsigned(s.m_fSine > 0.0f) << 2 |
           8u << s.m_iOscillator;
}

void CLarkspurBackplane::Set(S const& s)
{
    const S old = std::exchange(m_Settings, s);
    // From here on each voice takes the settings at its next Update, and values kept for resting
    // groups no longer count.
    ++m_uVersion;
    // Must come before the jump below, which copies the new targets.
    AimCommon();
    if (s.m_iOscillator != old.m_iOscillator) // the values mean something else now: nothing to glide from
        for (ECommon e : { kShape1, kShape2, kSpecial, kFMShape })
            m_Common.m_From[e] = m_Common.m_To[e];
    if (s.m_lControlX != old.m_lControlX) { // the old controller's value must not stay for good
        m_Common.m_To[kControlX] = 0.0f;
        // SetExpression passes nothing on while this controller is a modulation source, so the
        // scaling that it set last would stay.
        if (s.m_lControlX == kExpression)
            SetScalingByExpression(1.0f);
        for (long v = 0; v < kMaxVoices; ++v)
            SetVoice(v, V::kControlX, 0.0f);
    }
    // Only bits that are new count: from 9 to 11 the second oscillator joins in and the sound
    // begins anew, from 11 to 9 nothing happens.
    if (RunningOscillators(s) & ~RunningOscillators(old) || s.m_fStartPhase != old.m_fStartPhase)
        BeginSound();
    if (s.m_fSpread != old.m_fSpread || s.m_lVoices != old.m_lVoices || s.m_lUnison != old.m_lUnison)
        Pan();
    // Deviate depends on unison, and gives synced LFOs no deviation of their rate.
    if (s.m_lUnison != old.m_lUnison || s.m_Lfo.m_bSynced != old.m_Lfo.m_bSynced ||
        s.m_Vibrato.m_bSynced != old.m_Vibrato.m_bSynced)
        Deviate();
}

void CLarkspurBackplane::SetLfoRates(float fLfo, float fVibrato)
{
    m_afRates[0] = fLfo;
    m_afRates[1] = fVibrato;
    // Rates reach the voices through Update, just like settings. Without a new version, sounding
    // voices would go on at the old rates.
    ++m_uVersion;
}

void CLarkspurBackplane::SetWavetable(CDigiOscWavetable* pTable)
{
    for (auto& p : m_avpVoices) {
        p->m_Table1.SetWavetable(pTable);
        p->m_Table2.SetWavetable(pTable);
    }
    // Starts the countdown in Process. It comes last, since Process could otherwise pass a voice
    // that has not been given the new table yet.
    m_lOldTables = kMaxVoices;
}

// Silent voices get new settings only when they start
void CLarkspurBackplane::Update(V& voice)
{
    // Start and Begin both call this, so a voice is up to date before it starts and before each
    // block that it sounds in. The comparison keeps that cheap.
    if (voice.m_uVersion == m_uVersion)
        return;
    voice.Apply(m_Settings);
    voice.m_uVersion = m_uVersion;
    voice.SetLfoRate(m_afRates[0]);
    voice.SetVibratoRate(m_afRates[1]);
    const auto isRouted = [this](S::ETarget e) {
        return std::any_of(m_Settings.m_aRoutes, std::end(m_Settings.m_aRoutes),
                           [=](S::TRoute const& r) { return r.m_iTarget == e && r.m_fAmount != 0.0f; });
    };
    // A route with an amount of 0 counts as none, and the LFO then gets no modulation line at all.
    voice.m_Lfo.SetModulation(0, isRouted(S::kToLfoRate) ? m_Lines[L::kLfoRate] : nullptr);
    voice.m_Vibrato.SetModulation(0, isRouted(S::kToVibratoRate) ? m_Lines[L::kVibratoRate] : nullptr);
}

void CLarkspurBackplane::AimCommon()
{
    const S& s = m_Settings;
    TCommon& to = m_Common.m_To;
    to[kCutoff] = s.m_fCutoff;
    // The controller's middle, 0.5, leaves the cutoff alone; 0.75 adds 0.3, and the ends add or
    // take 0.6.
    to[kBrightness] = s.m_bBrightness ? (2.0f * m_fBrightness - 1.0f) * 0.6f : 0.0f;
    to[kResonance] = s.m_fResonance;
    to[kMix] = s.m_fMix;
    to[kSineLevel] = s.m_fSine * s.m_fSine;
    to[kShapeByLfo] = s.m_fShapeByLfo;
    to[kShapeByEnv] = s.m_fShapeByEnv;
    to[kShape1] = s.m_fShape1;
    to[kShape2] = s.m_fShape2;
    to[kSpecial] = s.m_fSpecial;
    to[kFMShape] = s.m_fFMShape;
    to[kVibratoDepth] = s.m_fVibratoDepth;
    to[kCutoffByLfo] = s.m_fCutoffByLfo;
    to[kCutoffByEnv] = s.m_fCutoffByEnv;
    to[kKeyFollow] = s.m_fKeyFollow;
    to[kFilterFM] = s.m_fFilterFM;
    // Without a source the amount is 0, which MakeRows turns into a constant factor of 1: the full
    // depth.
    to[kLfoVia] = s.m_Lfo.m_iVia != 0 ? s.m_Lfo.m_fViaAmount : 0.0f;
    to[kVibratoVia] = s.m_Vibrato.m_iVia != 0 ? s.m_Vibrato.m_fViaAmount : 0.0f;
    SetWeights(s, m_pProcData.m_fFs * m_pProcData.m_fInvControlRate, m_VoiceWeights, m_Common.m_Weights);
}

void CLarkspurBackplane::SetWeights(S const& s, float fRate, TFloat8& voice, TCommon& common)
{
    const float f10 = SmoothingWeight(10.0f, fRate), f20 = SmoothingWeight(20.0f, fRate),
                f50 = SmoothingWeight(50.0f, fRate);
    const float fGlide = SmoothingWeight(s.m_fGlideTime, fRate);
    const bool bGlides = s.m_lVoices == S::kLegato && s.m_iGlide != 0 && !s.m_bAutobend;
    // A voice that is tied to the next note also moves to that note's place, and the smaller
    // weight makes it take at least its usual time.
    const float fPan = bGlides ? std::min(fGlide, f20) : f20;       // the pan position glides with the pitch
    voice = TFloat8{ f10, f10, f20, fPan, f20, f20, fGlide, 1.0f }; // by V::EControl
    common.fill(f20);
    common[kBend] = common[kMix] = f50;
    common[kWheel] = f10;
}

// A spread of positions that is the same each time
static void MakeSpread(long lCount, float* pSpread)
{
    // Shuffles the places with a generator that starts from a fixed seed, then spaces them evenly
    // from -1 to 1. The count must be 2 to 16: the array ends there, and one place would divide by
    // 0. Pan keeps to this.
    int aiOrder[16];
    std::iota(aiOrder, aiOrder + lCount, 0);
    uint32_t uSeed = 0;
    for (long i = 0; i < lCount - 1; ++i) {
        uSeed = uSeed * 1664525u + 1013904223u;
        // Takes the magnitude of the seed as a signed number. The subtraction is unsigned, so it
        // is defined for the lowest value, too.
        const uint32_t uSize = int32_t(uSeed) < 0 ? 0u - uSeed : uSeed;
        std::swap(aiOrder[i], aiOrder[i + long(uSize % uint32_t(lCount - i))]);
    }
    // Four places are -1, -1/3, 1/3 and 1, each used once.
    for (long i = 0; i < lCount; ++i)
        pSpread[i] = 2.0f * float(aiOrder[i]) / float(lCount - 1) - 1.0f;
}

void CLarkspurBackplane::Pan()
{
    const S& s = m_Settings;
    const bool bMono = s.m_lVoices < 2;
    const long lPlaces = !bMono && s.m_lVoices < 16 ? s.m_lVoices : 16, lStack = std::clamp(s.m_lUnison, 1L, 8L);
    // With unison, a note's centre and its partners' distance from it add up to 1 at most for a
    // spread from 0 to 1: a spread of 0.75 puts centres within 0.25 and partners within 0.75 of
    // them.
    const float fSpread = s.m_fSpread, fCentres = lStack < 2 ? fSpread : std::min(fSpread, 1.0f - fSpread);
    float afSpread[16] = {};
    MakeSpread(lPlaces, afSpread);
    for (size_t i = 0; i < m_afPlaces.size(); ++i) // positions of a single voice, from note to note
        m_afPlaces[i] = bMono ? fCentres * afSpread[i] : 0.0f;
    m_afPan.fill(0.0f);
    // Here v counts notes, not voices. GetUnisonStackVoice finds the voices of a note's other
    // partners.
    for (long v = 0; v < std::min(16L, kMaxVoices / lStack); ++v) {
        if (bMono && v > 0)
            break;
        const float fCentre = bMono ? 0.0f : fCentres * afSpread[v];
        for (long i = 0; i < lStack; ++i) { // unison partners in chords stand left and right in turn
            const long lVoice = i == 0 ? v : GetUnisonStackVoice(int(v), int(i));
            // Four partners and a spread of 0.6 give -0.6, -0.2, 0.2 and 0.6. In chords the signs
            // of the later ones alternate, which makes it -0.6, 0.2, -0.2 and 0.6: the same
            // places, dealt out in another order.
            float fPlace = lStack < 2 ? 0.0f : fSpread * (2.0f * float(i) / float(lStack - 1) - 1.0f);
            if (!bMono && i > 0)
                fPlace = i % 2 ? std::abs(fPlace) : -std::abs(fPlace);
            if (lVoice >= 0 && lVoice < kMaxVoices)
                m_afPan[lVoice] = fCentre + fPlace;
        }
    }
    // Sets targets only, so sounding voices glide to their new places.
    for (size_t v = 0; v < m_afPan.size(); ++v)
        m_avpVoices[v]->m_To[V::kPan] = m_afPan[v] + m_afPlaces[m_uPlace] + GetGenericVoicePanOffset();
}

void CLarkspurBackplane::Deviate()
{
    // Without variation all deviations become 0, which also takes back earlier ones.
    const float f = Varies(m_Settings.m_lUnison) ? 1.0f : 0.0f;
    uint32_t uSeed = 1;
    // Reads the seed as a signed number and scales it to -1 up to 1. As the seed starts at 1 in
    // each call, a voice gets the same deviation again whenever the settings are the same.
    const auto next = [&] { return float(int32_t(uSeed = uSeed * 1664525u + 1013904223u)) * 0x1p-31f; };
    const auto drawn = [&](float fMost) {
        // Two numbers are drawn even if fMost is 0, so syncing one LFO doesn't shift the values
        // that come after it. Their mean makes small deviations more likely than large ones: 0.5
        // and -0.1 with a most of 0.01 give 0.002.
        const float a = next(), b = next();
        return f * fMost * 0.5f * (a + b);
    };
    for (auto& p : m_avpVoices) {
        V::TDeviation d;
        d.m_fCutoff = drawn(0.01f);
        d.m_fResonance = drawn(0.1f);
        d.m_fEnvelopes = drawn(0.1f);
        // A synced LFO with a rate of its own would drift away from the song.
        d.m_fLfo = drawn(m_Settings.m_Lfo.m_bSynced ? 0.0f : 0.05f);
        d.m_fVibrato = drawn(m_Settings.m_Vibrato.m_bSynced ? 0.0f : 0.05f);
        p->SetDeviation(d);
    }
}

// Notes

void CLarkspurBackplane::Reset()
{
    // Makes the next Process drop the values that it has kept for resting groups.
    m_bTouched = true;
    for (auto& p : m_avpVoices)
        p->Reset();
    BeginSound();
    ResetVoiceUsed();
    m_lNumVoicesInUse = 0;
    m_uPlace = 0;
}

void CLarkspurBackplane::ResetBrightness()
{
    m_fBrightness = 0.5f;
    AimCommon();
    // Takes the new value at once. AimCommon alone would let the filter glide to it.
    m_Common.m_From[kBrightness] = m_Common.m_To[kBrightness];
}

void CLarkspurBackplane::Start(long lVoice, float fTuning, float fPitch, float fVelocity, long lMode)
{
    V& voice = Voice(lVoice);
    Update(voice);
    // A new note begins with the bender where it is now, while sounding voices finish their glide.
    // If the bend was at 1 on its way to 2, the common value becomes 2 and the other voices carry
    // a remainder of -1, which MakeRows adds and lets fade.
    if (!voice.IsOn()) {
        const float fLeft = m_Common.Jump(kBend);
        for (auto& p : m_avpVoices)
            p->m_fBendLeft += fLeft;
        voice.m_fBendLeft = 0.0f;
    }
    // Has to come before voice.Start, after which the voice would count as sounding and its detune
    // would glide from the last note's.
    SetNoteDetune(lVoice, fTuning, !voice.IsOn());
    // Voice 0 alone moves the place on, so the unison partners of a single voice move together.
    // For chords all places are 0.
    if (lVoice == 0)
        m_uPlace = (m_uPlace + 1) % m_afPlaces.size();
    voice.m_To[V::kPan] = m_afPan[lVoice] + m_afPlaces[m_uPlace] + GetGenericVoicePanOffset();
    voice.Start(fPitch, fVelocity, lMode, m_pSynth->m_fLastPitch, m_fHeadStart);
    m_abVoiceInUse[lVoice] = true;
    m_lLastVoice = lVoice;
}

long CLarkspurBackplane::Shutdown(long lVoice, long lBlocks)
{
    V& voice = Voice(lVoice);
    if (!voice.IsOn())
        return 0;
    voice.m_Amp.Shutdown(lBlocks >= 3 ? lBlocks - 1 : lBlocks);
    return 1;
}

bool CLarkspurBackplane::SetNoteDetune(long lVoice, float fSemitones, bool bAtOnce)
{
    Voice(lVoice).Set(V::kDetune, fSemitones, bAtOnce);
    return true;
}

void CLarkspurBackplane::OnSetVoiceControlChange(long lVoice, long lController, float fValue)
{
    if (lController == kCCModWheel)
        SetVoice(lVoice, V::kWheel, fValue);
    // Not an alternative to the case above: with the wheel chosen as this controller, both values
    // follow it.
    if (lController == m_Settings.m_lControlX)
        SetVoice(lVoice, V::kControlX, fValue);
}

void CLarkspurBackplane::OnSetControlChange(long lController, float fValue)
{
    if (lController == m_Settings.m_lControlX)
        m_Common.m_To[kControlX] = fValue;
    // The same controller may also be the modulation source above, and then does both.
    if (lController == kBrightnessControl && m_Settings.m_bBrightness) {
        m_fBrightness = fValue;
        AimCommon();
    }
}

void CLarkspurBackplane::SetExpression(float f)
{
    if (m_Settings.m_lControlX != kExpression)
        SetScalingByExpression(f);
}

// Sound

void CLarkspurBackplane::Process(float**, float** ppOut)
{
    const long lFrames = m_pProcData.m_lFrames;
    if (lFrames < 1)
        return;
    if (m_lNumVoicesInUse == 0) // nothing to glide from: bender, wheel and pressure are where the player has them
        m_Common.m_From = m_Common.m_To;
    m_Common.Begin(m_pProcData);
    // The flag comes first in the condition, so it is cleared even if the common controls have
    // changed as well.
    if (std::exchange(m_bTouched, false) || !m_Common.IsAsBefore())
        for (TResting& resting : m_aResting)
            resting.m_bRests = false;
    m_uGroup = 0;
    V* apOn[kMaxVoices];
    long lOn = 0;
    // Voices that fell silent in the last block are given back here, before groups are formed.
    ForVoicesInUse([&, this](long v) {
        if ((m_abVoiceInUse[v] = m_avpVoices[v]->IsOn()))
            apOn[lOn++] = m_avpVoices[v].get();
    });
    m_lNumVoicesInUse = lOn;
    if (lOn > 0 && !m_abVoiceInUse[m_lLastVoice]) // an older note shows the LFOs from here on
        m_lLastVoice = std::find(m_abVoiceInUse, m_abVoiceInUse + kMaxVoices, true) - m_abVoiceInUse;
    if (const long l = m_lOldTables; l > 0) { // silent voices let go of old tables, too, one in each call
        V& voice = *m_avpVoices[l - 1];
        if (!voice.IsOn())
            for (CDigiOsc2* p : { &voice.m_Table1, &voice.m_Table2 }) {
                const float fPhase = p->GetPhase(); // stacked voices stay in phase with each other
                p->Process(4, 0, nullptr);
                p->OnSetPhase(fPhase);
            }
        m_lOldTables -= 1;
    }

    m_bFirstGroup = true;
    long lLeft = lOn;
    // The last group must not wait, as no other would come to be filtered with it. Groups of 4, 4
    // and 2 leave 6, 2 and 0 voices.
    ForGroups(apOn, lOn, [&, this](TGroup const& group) { Render(group, (lLeft -= group.m_lCount) == 0); });
    if (lOn == 0)
        RunShownLfos();
    // Set after RunShownLfos, which by the old value recognizes the first silent block.
    m_bRests = lOn == 0;
    if (lOn > 0) {
        CompressInterleavedBuffer(m_Left.data(), ppOut[0], 4, 4, lFrames);
        CompressInterleavedBuffer(m_Right.data(), ppOut[1], 4, 4, lFrames);
    }
    // Notes on the beat begin up to so many frames behind it: on the grid, and once the voice's last note has faded
    const long lLatest = (m_pSynth->m_lShutdownBlocks + 2) * m_pProcData.m_lControlBlockSize;
    // Sync points move along with the blocks. One at frame 100 of a block of 128 becomes -28 and
    // is still there for notes that start a little late. One that lands on -1 is moved to -2,
    // because -1 stands for none.
    for (long& l : m_alSync)
        if (l != -1 && (l -= lFrames) < 0)
            l = l > -lLatest ? std::min(l, -2L) : -1; // none
    // A jump counts for the one block that it was reported for.
    std::fill_n(m_abJumps, 2, false);
    m_Common.End(m_pProcData);
}

// The LFOs go on from where the last note left them
void CLarkspurBackplane::RunShownLfos()
{
    V& last = *m_avpVoices[m_lLastVoice];
    for (auto [i, pVoiceLfo, lWave] : { std::tuple(0, &last.m_Lfo, m_Settings.m_Lfo.m_lWave),
                                        { 1, &last.m_Vibrato, m_Settings.m_Vibrato.m_lWave } }) {
        CPolyLfo& lfo = m_aShownLfos[i];
        lfo.SetWave(lWave);
        lfo.SetRate(m_afRates[i]);
        // Only at the start of a silence. Later the shown LFO is ahead of the voice's, which
        // stands still.
        if (!m_bRests)
            lfo.SetPhase(pVoiceLfo->GetPhase());
        if (m_alSync[i] != -1 && m_alSync[i] < m_pProcData.m_lFrames)
            lfo.SetSyncPoint(m_alSync[i], false);
        lfo.Process();
        m_afShown[i] = m_Lines[L::kLfo][m_pProcData.m_lNumSubBlocks - 1];
    }
}

// Two groups are filtered at once where that is possible
void CLarkspurBackplane::Render(TGroup const& group, bool bLast)
{
    const bool bRests = Begin(group);
    // One group at most waits at a time: the next one takes it along and leaves m_Waiting empty
    // again.
    const bool bWaits = m_Waiting.m_lCount == 0 && !bLast && CanWait(group);
    // The filters have to read the lines that their sound will be in once they run.
    for (V* p : group.m_apVoices)
        p->WireFilter(bWaits ? m_WaitingLines : m_Lines);
    if (bWaits) {
        m_Waiting = group;
        m_bWaitingRests = bRests;
        // The next group's Begin overwrites m_Lines. What the filter and Add still need is the
        // sound and these four controls.
        std::copy_n(m_Lines[L::kOsc1], 4 * m_pProcData.m_lFrames, m_WaitingLines[L::kOsc1]);
        for (L::EControl e : { L::kCutoff, L::kResonance, L::kAmp, L::kPan })
            std::copy_n(m_Lines[e], 4 * m_pProcData.m_lNumSubBlocks, m_WaitingLines[e]);
        return;
    }
    if (m_Waiting.m_lCount > 0) {
        // Runs the filters of both groups together, each on its own lines. The waiting group is
        // then added first.
        m_Waiting.RunWith(group, [](V& v) -> ICGen& { return *v.m_pFilter; });
        Add(std::exchange(m_Waiting, {}), m_WaitingLines, m_bWaitingRests);
    } else if (m_Settings.m_iFilter >= 0) {
        RunFilter(group);
    }
    Add(group, m_Lines, bRests);
}

bool CLarkspurBackplane::CanWait(TGroup const& group) const
{
    // Filter modulation and the sine use lines that are not copied for a waiting group, so they
    // must be off for the whole block.
    return m_Settings.m_iFilter >= 0 && m_Common.Stays(kFilterFM, 0.0f) && m_Common.Stays(kSineLevel, 0.0f) &&
           group.m_apVoices[0]->HasPlainFilter();
}

bool CLarkspurBackplane::Begin(TGroup const& group)
{
    // An oscillator may be left out only if the mix stays at the other end for the whole block;
    // during a glide both are needed. FM has just the one.
    const bool bFirst = m_Settings.m_iOscillator == S::kFM || !m_Common.Stays(kMix, 1.0f);
    const unsigned uHeard = unsigned(bFirst) << V::kFirst | unsigned(!m_Common.Stays(kMix, 0.0f)) << V::kSecond |
                            unsigned(!m_Common.Stays(kSineLevel, 0.0f)) << V::kSineOsc;
    for (long k = 0; k < group.m_lCount; ++k) {
        V& voice = *group.m_apVoices[k];
        Update(voice);
        voice.Follow(uHeard);
        voice.SetFilterFM(!m_Common.Stays(kFilterFM, 0.0f));
        // A point may be in this block or, as a negative number other than -1, behind it, which
        // lets a late note catch up with the beat.
        if (m_alSync[0] != -1 && m_alSync[0] < m_pProcData.m_lFrames)
            voice.m_Lfo.SetSyncPoint(m_alSync[0], true);
        if (m_alSync[1] != -1 && m_alSync[1] < m_pProcData.m_lFrames)
            voice.m_Vibrato.SetSyncPoint(m_alSync[1], true);
    }
    const long lBlocks = m_pProcData.m_lNumSubBlocks;
    TResting& resting = m_aResting[m_uGroup++];
    // Kept values belong to a group's position in the block. They count only if the same voices
    // with the same settings are there again.
    const bool bRests = resting.m_bRests && resting.m_uVersion == m_uVersion && resting.m_Group == group;
    TFloat4* pKept = resting.m_aValues;
    if (bRests)
        ForKeptLines([&](float* pLine) {
            for (long j = 0; j < lBlocks; ++j)
                Store4(pLine + 4 * j, *pKept);
            ++pKept;
        });
    else
        MakeRows(group);
    // LFOs run in resting groups, too, so that they are in the right phase when something uses
    // them. They come after the rows, which hold the modulation of their rates.
    group.Run([](V& v) -> ICGen& { return v.m_Lfo; });
    group.Run([](V& v) -> ICGen& { return v.m_Vibrato; });
    for (long k = 0; k < group.m_lCount; ++k) {
        V& voice = *group.m_apVoices[k];
        // The lanes are interleaved, so voice k has every fourth value from k on. The glide is
        // told of a jump of the song, which it could not tell from the values.
        voice.m_LfoGlide.Run(m_Lines[L::kLfo] + k, 4, lBlocks, m_abJumps[0]);
        voice.m_VibratoGlide.Run(m_Lines[L::kVibrato] + k, 4, lBlocks, m_abJumps[1]);
    }
    if (!bRests) {
        group.Run([](V& v) -> ICGen& { return v.m_FilterEnv; });
        group.Run([](V& v) -> ICGen& { return v.m_Amp; });
        RunControls(group);
        // Looks at what MakeRows and RunControls have just left behind, so it must follow them
        // directly, before another group overwrites it.
        resting.m_bRests = Rests(group);
        if (resting.m_bRests) {
            resting.m_uVersion = m_uVersion;
            resting.m_Group = group;
            // One value for each lane is enough: a group that rests has the same value in all
            // later blocks.
            ForKeptLines([&](float const* pLine) { *pKept++ = Load4(pLine + 4 * (lBlocks - 1)); });
        }
    }
    for (long k = 0; k < group.m_lCount; ++k)
        if (group.m_apVoices[k] == m_avpVoices[m_lLastVoice].get()) {
            m_afShown[0] = m_Lines[L::kLfo][4 * (lBlocks - 1) + k];
            m_afShown[1] = m_Lines[L::kVibrato][4 * (lBlocks - 1) + k];
        }
    if (m_Settings.m_iFilter >= 0 && !m_Common.Stays(kFilterFM, 0.0f))
        for (long k = 0; k < group.m_lCount; ++k)
            group.m_apVoices[k]->StartFMOsc(); // before the first oscillator moves on
    RunOscillators(group);
    return bRests;
}

template <class F> void CLarkspurBackplane::ForKeptLines(F&& f)
{
    // Saving and restoring both go through this list, so the order only has to be the same within
    // it. The outputs of the LFOs are missing, because those run on. A new control line that
    // RunControls or MakeRows writes has to be added here.
    static constexpr L::EControl kLines[kKeptLines] = { L::kLfoRate,   L::kVibratoRate, L::kAmp,     L::kPitch1,
                                                        L::kPitch2,    L::kSinePitch,   L::kShape1,  L::kShape2,
                                                        L::kFormant,   L::kInharmonic,  L::kFMShape, L::kCutoff,
                                                        L::kResonance, L::kDrive,       L::kFMDepth, L::kPan };
    for (L::EControl e : kLines)
        f(m_Lines[e]);
}

// Whether the controls of a group, which have just run, stay the same until something is changed, though the LFOs go on
bool CLarkspurBackplane::Rests(TGroup const& group) const
{
    if (!m_Common.Rests() || !m_bOwnRest)
        return false;
    TCommon const& common = m_Common.m_From;
    TRow const& row = m_vRows[size_t(m_pProcData.m_lNumSubBlocks - 1)];
    // A running LFO prevents rest only if it reaches a target: both the depth and the factor from
    // its via source must differ from 0.
    if (((common[kShapeByLfo] != 0.0f || common[kCutoffByLfo] != 0.0f) && AnyLane(row.m_LfoVia != 0.0f)) ||
        (common[kVibratoDepth] != 0.0f && AnyLane(row.m_VibratoVia != 0.0f)))
        return false;
    return std::all_of(group.m_apVoices, group.m_apVoices + group.m_lCount,
                       [](V const* p) { return p->m_Amp.Rests() && p->m_FilterEnv.Rests(); });
}

// Values that come from keys and controllers
void CLarkspurBackplane::MakeRows(TGroup const& group)
{
    const S& s = m_Settings;
    const TControlSteps steps(m_pProcData);
    TFloat4 note;
    for (int k = 0; k < 4; ++k)
        note[k] = group.m_apVoices[k]->m_fNote;
    // The four lanes are four voices, and all of them use the same weights.
    const TFloat8 aWeights[] = { m_VoiceWeights, m_VoiceWeights, m_VoiceWeights, m_VoiceWeights };
    TVoiceControls<V> of(group, aWeights);
    TBendLeft<V> bendLeft(group);
    for (long j = 0, lTo; j < steps.m_lCount; j = lTo) {
        of.Step(steps.Share(j));
        bendLeft.Step(WeightOfShare(m_Common.m_Weights[kBend], steps.Share(j)));
        const bool bRest = of.Rests() && bendLeft.Rests();
        // If everything comes to rest in step 1 of 4, that step fills rows 1 to 3 and the loop
        // ends.
        lTo = bRest && m_Common.Rests() ? steps.m_lCount : j + 1; // mostly nothing changes any more
        // Only rest from the first step on lets the whole group rest. A glide that ends in
        // mid-block would leave different values in the lines.
        if (j == 0)
            m_bOwnRest = bRest && steps.Share(0) == 1.0f;
        // Row j is where a step begins and row j + 1 where it ends.
        TCommon const& common = m_Common.Row(j + 1);
        // Each source is the sum of what the note itself has and what applies to all notes. The
        // order must be that of the sources in the settings.
        const TFloat4 aSources[] = { of[V::kVelocity], of[V::kWheel] + common[kWheel],
                                     of[V::kPressure] + common[kPressure], of[V::kControlX] + common[kControlX] };
        TFloat4 aTargets[S::kNumTargets] = {};
        // Each source has one route. Routes to the same target add up.
        for (int i = 0; i < S::kNumSources; ++i)
            aTargets[s.m_aRoutes[i].m_iTarget] += s.m_aRoutes[i].m_fAmount * aSources[i];
        // Fades between a constant depth and one that the sources set: with an amount of 0.5 the
        // factor is 0.5 with the wheel down and 1 with it up. The bits can be combined, and their
        // sources add up.
        const auto via = [&](int iVia, float fAmount) {
            TFloat4 v = {};
            for (auto [iBit, eSource] : { std::pair(1, S::kWheel), { 2, S::kPressure }, { 8, S::kVelocity } })
                if (iVia & iBit)
                    v += aSources[eSource];
            return fAmount * v + (1.0f - fAmount);
        };
        const TRow row = { note + of[V::kDetune] + of[V::kBend] + bendLeft.Value() + common[kBend],
                           of[V::kGlide],
                           via(s.m_Lfo.m_iVia, common[kLfoVia]),
                           via(s.m_Vibrato.m_iVia, common[kVibratoVia]),
                           aTargets[S::kToShape],
                           aTargets[S::kToCutoff],
                           aTargets[S::kToVariation] };
        std::fill(m_vRows.begin() + j, m_vRows.begin() + lTo, row);
        for (auto [eLine, v] : { std::pair(L::kPan, of[V::kPan]),
                                 { L::kLfoRate, aTargets[S::kToLfoRate] },
                                 { L::kVibratoRate, aTargets[S::kToVibratoRate] } })
            for (long i = j; i < lTo; ++i)
                Store4(m_Lines[eLine] + 4 * i, v);
    }
    // The voices take back the values reached, from which the next block goes on.
    of.Keep(group);
    bendLeft.Keep(group);
}

// Modulation of pitches, shapes and filter
void CLarkspurBackplane::RunControls(TGroup const& group)
{
    const S& s = m_Settings;
    // A glide moves the cutoff as far as key follow would move it for the same interval. Autobend
    // moves it in full, whatever the key follow is.
    const float fGlideToCutoff = !(s.m_iGlide & S::kGlideFilter) ? 0.0f : s.m_bAutobend ? 1.0f : s.m_fKeyFollow;
    const float fDriveSign = group.m_apVoices[0]->DriveSign();
    for (long j = 0; j < m_pProcData.m_lNumSubBlocks; ++j) {
        TRow const& row = m_vRows[j];
        TCommon const& common = m_Common.Row(j + 1);
        const auto line = [this, j](L::EControl e) { return m_Lines[e] + 4 * j; };
        const TFloat4 vibrato = Load4(line(L::kVibrato)), swing = Load4(line(L::kLfo)) * row.m_LfoVia,
                      env = Load4(line(L::kFilterEnv));
        const TFloat4 pitch = row.m_Pitch + vibrato * row.m_VibratoVia * common[kVibratoDepth];
        const TFloat4 pitch1 = s.m_iGlide & S::kGlideOsc1 ? pitch + row.m_Glide : pitch;
        Store4(line(L::kPitch1), pitch1);
        Store4(line(L::kSinePitch), pitch1);
        // Gets the pitch without the glide, since the second oscillator may glide differently or
        // not at all.
        AimOscillators(group, j, swing * common[kShapeByLfo] + env * common[kShapeByEnv], pitch);
        // Key 60 is the neutral point: with full key follow, pitch 72 adds 12 * kKeyToCutoff,
        // about 0.1. Vibrato is left out of this.
        Store4(line(L::kCutoff),
               common[kCutoff] + common[kBrightness] + row.m_ToCutoff + swing * common[kCutoffByLfo] +
                   env * common[kCutoffByEnv] +
                   kKeyToCutoff * (common[kKeyFollow] * (row.m_Pitch - 60.0f) + fGlideToCutoff * row.m_Glide));
        Store4(line(L::kResonance), Splat4(common[kResonance]));
        const float fFM = common[kFilterFM];
        // The sign picks the source: a positive amount follows the envelope, a negative one is
        // constant. An amount of 0.4 with the envelope at 0.5 gives a drive of 0.2 and a depth of
        // 0.1; -0.4 gives a drive of 0.4 and a depth of 0.2 with the filter's sign.
        Store4(line(L::kDrive), fFM > 0.0f ? env * fFM : Splat4(-fFM));
        Store4(line(L::kFMDepth), fFM > 0.0f ? 0.5f * fFM * env : Splat4(fDriveSign * -0.5f * fFM));
    }
}

void CLarkspurBackplane::AimOscillators(TGroup const& group, long j, TFloat4 shape, TFloat4 pitch)
{
    const S& s = m_Settings;
    TRow const& row = m_vRows[j];
    TCommon const& common = m_Common.Row(j + 1);
    const auto store = [this, j](L::EControl e, TFloat4 v) { Store4(m_Lines[e] + 4 * j, v); };
    // With this flag the second oscillator comes from the other side, while the first one glides
    // as usual.
    const TFloat4 glide = s.m_iGlide & S::kGlideOpposed ? -row.m_Glide : row.m_Glide;
    TFloat4 pitch2 = s.m_iGlide & S::kGlideOsc2 ? pitch + glide : pitch;
    const auto width = [&](float V::*pStart, TFloat4 v) { // oscillators add v to the width that they began with
        for (int k = 0; k < 4; ++k)
            v[k] -= group.m_apVoices[k]->*pStart;
        return v;
    };
    switch (s.m_iOscillator) {
    case S::kAnalog:
        store(L::kShape1, width(&V::m_fWidth1, common[kShape1] + 0.5f * (row.m_ToShape + shape)));
        store(L::kShape2, width(&V::m_fWidth2, common[kShape2] + 0.5f * (row.m_ToShape + shape)));
        break;
    case S::kSync:
        // Modulation moves the pitch of the second oscillator here, not the widths: 0.5 raises it
        // by 24 semitones.
        pitch2 += 48.0f * (row.m_ToShape + shape) + common[kSpecial];
        store(L::kShape1, width(&V::m_fWidth1, Splat4(common[kShape1])));
        store(L::kShape2, width(&V::m_fWidth2, Splat4(common[kShape2])));
        break;
    case S::kTable: {
        // The target splits the modulation: 0.25 sends three quarters to the shape and one quarter
        // to the formant.
        const TFloat4 toShape = row.m_ToShape + (1.0f - s.m_fShapeTarget) * shape;
        store(L::kShape1, common[kShape1] + toShape);
        store(L::kShape2, common[kShape2] + toShape);
        store(L::kFormant, row.m_ToVariation + s.m_fShapeTarget * shape);
        break;
    }
    default: {
        // Both parts fade along curves that keep them strong in the middle: 0 gives 1 and 0, 0.5
        // gives 0.75 for both, and 1 gives 0 and 1. The formant is kept from going below 0.
        const float h = s.m_fShapeTarget;
        store(L::kShape1, common[kShape1] + row.m_ToShape + (1.0f - h * h) * shape);
        store(L::kFormant,
              Max4(common[kShape2] + row.m_ToVariation + (1.0f - (1.0f - h) * (1.0f - h)) * shape, TFloat4{}));
        store(L::kInharmonic, common[kSpecial] + (s.m_iGlide & S::kGlideOsc2 ? glide * (1.0f / 6.0f) : TFloat4{}));
        store(L::kFMShape, Splat4(common[kFMShape]));
    }
    }
    store(L::kPitch2, pitch2);
}

void CLarkspurBackplane::RunOscillators(TGroup const& group)
{
    const S& s = m_Settings;
    if (s.m_iOscillator == S::kFM)
        return group.Run([](V& v) -> ICGen& { return v.m_FM; });
    // Must match the choice in Begin, which has told the voices what will be heard.
    const bool bFirst = !m_Common.Stays(kMix, 1.0f), bSecond = !m_Common.Stays(kMix, 0.0f);
    if (s.m_iOscillator == S::kTable) {
        if (bFirst)
            group.Run([](V& v) -> ICGen& { return v.m_Table1; });
        if (bSecond)
            group.Run([](V& v) -> ICGen& { return v.m_Table2; });
    } else {
        if (bSecond && s.m_iOscillator == S::kSync)
            group.Run([](V& v) -> ICGen& { return v.m_Clock; });
        if (bSecond)
            group.Run([](V& v) -> ICGen& { return v.m_Osc2; });
        if (bFirst && s.m_iOscillator == S::kAnalog && s.m_iWave1 == 3)
            group.Run([](V& v) -> ICGen& { return v.m_Noise; });
        else if (bFirst)
            group.Run([](V& v) -> ICGen& { return v.m_Osc1; });
    }
    if (!bSecond)
        return;
    float *const pOut = m_Lines[L::kOsc1], *const pSecond = m_Lines[L::kOsc2];
    const long lFrames = m_pProcData.m_lFrames, lBlock = m_pProcData.m_lControlBlockSize;
    // What follows reads the first oscillator's line, so the second has to be moved there even if
    // it is alone.
    if (!bFirst) {
        std::copy_n(pSecond, 4 * lFrames, pOut);
        return;
    }
    for (long lFrom = 0, j = 0; lFrom < lFrames; lFrom += lBlock, ++j) {
        const long lEnd = std::min(lFrom + lBlock, lFrames);
        // Glides evenly from row to row. From 0.2 to 0.6 in 4 frames it uses 0.3, 0.4, 0.5 and
        // 0.6, so the next block starts where this one ends. Dividing by the real length also
        // serves a shorter last block.
        float fMix = m_Common.Row(j)[kMix];
        const float fStep = (m_Common.Row(j + 1)[kMix] - fMix) / float(lEnd - lFrom);
        for (long i = lFrom; i < lEnd; ++i) {
            fMix += fStep;
            const TFloat4 a = Load4(pOut + 4 * i), b = Load4(pSecond + 4 * i);
            Store4(pOut + 4 * i, a + fMix * (b - a));
        }
    }
}

void CLarkspurBackplane::RunFilter(TGroup const& group)
{
    // Comes first, so that the filter finds the modulation of this block.
    if (!m_Common.Stays(kFilterFM, 0.0f))
        group.Run([](V& v) -> ICGen& { return v.m_FilterFM; });
    group.Run([](V& v) -> ICGen& { return *v.m_pFilter; });
}

// Sine, envelope and place in the panorama
void CLarkspurBackplane::Add(TGroup const& group, CLarkspurLines& lines, bool bSteady)
{
    const long lFrames = m_pProcData.m_lFrames, lBlock = m_pProcData.m_lControlBlockSize;
    float* const pSound = lines[L::kOsc1];
    if (!m_Common.Stays(kSineLevel, 0.0f)) {
        // Runs after the filter and is added to its output, so the sine stays unfiltered.
        group.Run([](V& v) -> ICGen& { return v.m_Sine; });
        float const* const pSine = m_Lines[L::kSine];
        for (long lFrom = 0, j = 0; lFrom < lFrames; lFrom += lBlock, ++j) {
            const long lEnd = std::min(lFrom + lBlock, lFrames);
            float fLevel = m_Common.Row(j)[kSineLevel];
            const float fStep = (m_Common.Row(j + 1)[kSineLevel] - fLevel) / float(lEnd - lFrom);
            for (long i = lFrom; i < lEnd; ++i)
                Store4(pSound + 4 * i, Load4(pSound + 4 * i) + (fLevel += fStep) * Load4(pSine + 4 * i));
        }
    }

    const auto gains = [&](long j, TFloat4& left, TFloat4& right) {
        const TFloat4 pan = Load4(lines[L::kPan] + 4 * j), amp = Load4(lines[L::kAmp] + 4 * j);
        // Positions beyond the sides are held there. In the middle both gains are 0.75; a pan of
        // 0.5 gives 0.4375 left and 0.9375 right, and at the far left the right gain is 0.
        const TFloat4 p = Min4(Max4(0.5f + 0.5f * pan, TFloat4{}), Splat4(1.0f)), q = 1.0f - p;
        left = amp * (1.0f - p * p);
        right = amp * (1.0f - q * q);
    };
    // The flag is true for the first group that is added in a block, which may be one that has
    // waited.
    AddVoices(group, m_pProcData, pSound, m_Left.data(), m_Right.data(), std::exchange(m_bFirstGroup, false), gains,
              bSteady);
}
}
