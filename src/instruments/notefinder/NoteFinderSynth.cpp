/*
 * Turns one channel of sound into notes and plays them with decaying-free simple tones. OnProcess
 * cuts the host's block where the analysis hops end, renders the voices for each piece, then hands
 * the input to m_Finder, whose new events TakeEvents turns into voices. Voices are kept even while
 * playing is off, since the notes for editors are gathered from them. Set, Reset and OnProcess
 * change the same voices without a lock, so they must not run at the same time.
 */
#include "instruments/notefinder/NoteFinderSynth.h"
#include "dsp/FiniteSound.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static constexpr float kFade = 0.005f; // seconds in which a level is reached

static long DecimationFor(float fFs, long lDownSampling)
{
    // A setting of 4 stays 4 at 44.1 kHz, becomes 8 at 96 kHz, and at 192 kHz would be 16 but is
    // held at 8.
    return std::clamp(lDownSampling * std::max(std::lround(fFs / 48000.0f), 1L), 1L, 8L);
}

CNoteFinderSynth::CNoteFinderSynth(float fFs, CBasicFXHost* pHost, long lDownSampling)
    : CBasicFX(fFs, 0, 1, pHost, 4096), m_ProcData(kHop, fFs, kHop),
      m_Finder(m_ProcData, DecimationFor(fFs, lDownSampling), true)
{
    m_lNumKeys = 1;
    Set({});
    Reset();
}

void CNoteFinderSynth::Set(TNoteFinderSynthSettings const& settings)
{
    // The old settings are kept for comparison, so that only a real change of the switches resets
    // the finder or ends voices.
    const TNoteFinderSynthSettings before = std::exchange(m_Settings, settings);
    const TNoteFinderSynthSettings& s = m_Settings;
    m_Finder.SetThreshold(std::clamp(s.m_fThreshold, -120.0f, -32.0f));
    m_Finder.SetAgeThreshold(std::clamp(s.m_lAge, 1L, 20L));
    m_Finder.SetSecondChanceTime(s.m_lSecondChance);
    m_Finder.SetAvgAmntPercentage(s.m_fAveraging);
    m_Finder.SetMinPartialsPerGroup(std::max(s.m_lPartials, 1L));
    m_Finder.SetMinPartialsPerLivingGroup(std::max(s.m_lLivingPartials, 1L));
    m_Finder.SetTypeOfEventsCollected(s.m_bNoteOns, s.m_bNoteOffs, s.m_bPressure);
    m_Finder.SetAnalysis(s.m_bAnalyses);
    if (s.m_bAnalyses != before.m_bAnalyses || s.m_bNoteOns != before.m_bNoteOns ||
        s.m_bNoteOffs != before.m_bNoteOffs || s.m_bPressure != before.m_bPressure) {
        m_Finder.Reset();
        // Must restart together with the finder, or the pieces in OnProcess would no longer end
        // where its spectra do.
        m_lDone = 0;
        for (TVoice& voice : m_aVoices) // no event would end them
            voice.m_bEnds = true;
    }
    // Voices that end stay on until OnProcess has faded them out. Switching the sound off ends
    // them the same way, without a jump in level.
    for (TVoice& voice : m_aVoices)
        if (voice.m_bOn && ((before.m_bPlays && !s.m_bPlays) || voice.m_bEnds)) {
            voice.m_bEnds = true;
            Aim(voice, 0.0f);
        }
}

void CNoteFinderSynth::Reset()
{
    m_Finder.Reset();
    m_aVoices.fill({});
    m_lDone = 0;
    m_lVoicesInUse = 0;
    m_auNotes[0] = m_auNotes[1] = 0;
}

CMySet<unsigned char> CNoteFinderSynth::GetNotes() const
{
    // Bit n % 64 of word n / 64 stands for note n: note 69 is bit 5 of word 1.
    CMySet<unsigned char> notes;
    for (unsigned n = 0; n < 128; ++n)
        if (m_auNotes[n / 64] >> n % 64 & 1)
            notes.insert((unsigned char)n);
    return notes;
}
CChordHeavy CNoteFinderSynth::GetChord() const
{
    CChordHeavy chord(CChordHeavy::DefaultWrapIntvl);
    const CMySet<unsigned char> notes = GetNotes();
    chord.SetWrapIntvlToNeuronalNetInputCount();
    chord.SetFromNoteNrSet(notes);
    chord.SetRootNoteAndEnh_ToLikeliestRegardingNoteSet(notes, 1);
    return chord;
}

// Voices

void CNoteFinderSynth::Tune(TVoice& voice, float fDetune) const
{
    // The angle per frame. The phase itself is left alone, so a sounding voice can be retuned
    // without a jump.
    const float fTurn = 2.0f * float(M_PI) * Frequency(voice.m_iNote, fDetune) / m_fFs;
    voice.m_fTurnSin = std::sin(fTurn);
    voice.m_fTurnCos = std::cos(fTurn);
}
void CNoteFinderSynth::Aim(TVoice& voice, float fLevel) const
{
    voice.m_fTarget = fLevel;
    // Starts from the present level, whatever it is. At 48 kHz the way takes 240 frames, so 0 to
    // 0.707 rises by about 0.0029 per frame.
    voice.m_fStep = (fLevel - voice.m_fLevel) / (kFade * m_fFs);
}

void CNoteFinderSynth::TakeEvents(long lCount)
{
    TFound found;
    const VXDSPEvents& events = *m_Finder.GetAllEventsPointer();
    // The new events are the last lCount in the list.
    const size_t uFirst = events.size() - std::min(size_t(lCount), events.size());
    for (size_t i = uFirst; i < events.size(); ++i) {
        const VXDSPEvent& event = events[i];
        // A note-on takes a free voice, other events the voice that holds their note. Ending
        // voices don't match, so a note can start again while its old voice still fades. With no
        // match the event is dropped.
        const auto voice = std::ranges::find_if(m_aVoices, [&](TVoice const& v) {
            return event.m_u16Status == 0x90 ? !v.m_bOn : v.m_bOn && !v.m_bEnds && v.m_iNote == event.m_u8Data1;
        });
        if (voice == m_aVoices.end())
            continue;
        if (event.m_u16Status == 0x80) {
            voice->m_bEnds = true;
            Aim(*voice, 0.0f);
            continue;
        }
        if (event.m_u16Status == 0x90)
            *voice = { .m_bOn = true, .m_iNote = event.m_u8Data1 };
        else if (event.m_u16Status != 0xA0)
            continue;
        const float fLevel = float(event.m_u8Data2) / 127.0f;
        Tune(*voice, event.m_fDetune);
        Aim(*voice, 0.707f * fLevel);
        const auto isSame = [&](VXDSPEvent const& e) { return e.m_u8Data1 == event.m_u8Data1; };
        // Only the first of the new events with this note number can enter the list, so no note
        // appears twice.
        if (found.m_lCount < long(kVoices) &&
            std::none_of(events.begin() + long(uFirst), events.begin() + long(i), isSame))
            found.m_aNotes[found.m_lCount++] = { Frequency(event.m_u8Data1, event.m_fDetune), fLevel };
    }
    m_Found.Publish(found);
}

// Four harmonics
void CNoteFinderSynth::Render(TVoice& voice, float* pOut, long lFrames) const
{
    float s = voice.m_fSin, c = voice.m_fCos, a = voice.m_fLevel;
    const float fStep = voice.m_fStep, fTarget = voice.m_fTarget;
    for (long i = 0; i < lFrames; ++i) {
        // Double-angle formulas give the second harmonic, from which the third and fourth follow
        // without further sine calls. The last term is 0.3 times the fourth, as sin(2x) * cos(2x)
        // is half of sin(4x).
        const float s2 = 2.0f * s * c, c2 = 1.0f - 2.0f * s * s;
        a = fStep > 0.0f ? std::min(a + fStep, fTarget) : std::max(a + fStep, fTarget);
        pOut[i] += a * (s + 0.707f * s2 + 0.5f * (s2 * c + c2 * s) + 0.6f * s2 * c2);
        // Both new values need the old sine, so it is replaced last.
        const float fNext = s * voice.m_fTurnCos + c * voice.m_fTurnSin;
        c = c * voice.m_fTurnCos - s * voice.m_fTurnSin;
        s = fNext;
    }
    // Approximates 1 / sqrt(s * s + c * c) near 1: a sum of 1.0002 gives 0.9999.
    const float fTrim = 1.5f - 0.5f * (s * s + c * c); // rounding would let the amplitude grow
    voice.m_fSin = s * fTrim;
    voice.m_fCos = c * fTrim;
    voice.m_fLevel = a;
}

long CNoteFinderSynth::OnProcess(TProcessInfo* pInfo)
{
    float const* const pIn = pInfo->m_ppInputs ? pInfo->m_ppInputs[0] : nullptr;
    float* const pOut = pInfo->m_ppOutputs[0];
    const long lLate = long(0.001f * m_Settings.m_fDelay * m_fFs);
    for (long l = 0, n; l < pInfo->m_lFrames; l += n) {
        // No piece crosses the end of a hop: with 200 frames done, a block of 128 is split into 56
        // and 72.
        n = std::min(kHop - m_lDone % kHop, pInfo->m_lFrames - l);
        if (pIn)
            CopyFinite(pIn + l, m_afIn, n);
        std::fill_n(m_afOut, n, 0.0f);
        uint64_t auNotes[2] = {};
        long lUsed = 0;
        for (TVoice& voice : m_aVoices) {
            if (!voice.m_bOn)
                continue;
            // With playing switched off, voices that are still audible go on until their fade is
            // over.
            if (m_Settings.m_bPlays || voice.m_fLevel > 0.0f)
                Render(voice, m_afOut, n);
            if (voice.m_bEnds && voice.m_fLevel <= 0.0f) {
                voice.m_bOn = false;
                continue;
            }
            ++lUsed;
            auNotes[voice.m_iNote / 64 & 1] |= uint64_t(1) << voice.m_iNote % 64;
        }
        // Gathered in locals first, so other threads don't see the notes vanish while the loop
        // runs.
        m_lVoicesInUse = lUsed;
        m_auNotes[0] = auNotes[0];
        m_auNotes[1] = auNotes[1];
        if (pOut)
            std::copy_n(m_afOut, n, pOut + l);

        m_ProcData.BeginBlock(n, m_lPosition + l - lLate);
        m_lDone += n;
        if (const long lEvents = m_Finder.ProcessBuffer(pIn ? m_afIn : nullptr))
            TakeEvents(lEvents); // heard from the next frame on
        if (m_Settings.m_bNoteOffs)
            continue;
        for (TVoice& voice : m_aVoices) // no event tells their end
            if (voice.m_bOn && !voice.m_bEnds && !m_Finder.Hears(voice.m_iNote)) {
                voice.m_bEnds = true;
                Aim(voice, 0.0f);
            }
    }
    m_fMeasuredTuning = m_Finder.GetMeasuredTuning();
    return pInfo->m_lFrames;
}
}
