/*
 * Brings the modulators of a voice up to date for one block and derives its pitch from them.
 * advanceModulators copies points from the engine or advances the voice's own modulators, and
 * leaves unused ones alone unless they are displayed or shown. computePitch then combines tuning,
 * glide and bends into key numbers. The followers get their parameters in advanceModulators, but
 * their points later, through followModulators or runFollowers, once what they listen to is ready.
 */
#include "quasar/PresetInterface.h"
#include "quasar/audio/voice/QuasarVoice.h"
#include <algorithm>
#include <bit>

// The modulators of a note, and its pitch. All that follows in a block reads their points

namespace QuasarAudioLib2 {

static constexpr int kPoints = kQuasarBlockPoints;

// Calls back with the index of each set bit, lowest first, as uBits & (uBits - 1) clears the
// lowest one: 0b1010 gives 1, then 3.
template <class F> static void ForBits(unsigned uBits, F&& call)
{
    for (; uBits; uBits &= uBits - 1)
        call(std::countr_zero(uBits));
}

// Where each note has a channel of its own, controllers of the base channel move all of them
void QuasarVoice::stepControllers(const Context& c)
{
    const EngineBlock& block = c.m_Block;
    // Row 0 holds the common ramps, and channel n has row n + 1. Row 0 here means that there is
    // nothing to add to the common ramp.
    const int iRow = block.m_iMidiMonoMode && m_iChannel != block.m_iBaseChannel ? m_iChannel + 1 : 0;
    // One bit for each controller, so the shift needs fewer of them than an unsigned has bits.
    const unsigned uAll = (1u << std::size(kControllers)) - 1;
    ForBits(m_bDisplayed ? uAll : c.m_Sound.m_uControllers, [&](int i) {
        const ControllerPlace& place = kControllers[i];
        float* const pPoints = m_apModValues[place.m_eType] + place.m_iID * kPoints;
        LinearRamp& common = m_aControllers[i][0];
        LinearRamp& own = m_aControllers[i][iRow];
        // A new note takes the present positions at once. Otherwise it would begin with the rest
        // of a movement made before it.
        if (m_dTime == 0.0) {
            common.Snap(common.m_fTarget);
            own.Snap(own.m_fTarget);
        }
        common.StepBlock(pPoints);
        if (iRow == 0)
            return;
        float aOwn[kPoints] = {};
        own.StepBlock(aOwn);
        // The sum of both ramps can leave the range of the controller: with a maximum of 1, 0.8
        // and 0.5 end at 1. Bipolar MIDI controllers may go down to -1, whatever their place says.
        const float fMin = place.m_eType == kModMidi && c.m_Mods.m_aMidiBipolar[i] ? -1.0f : place.m_fMin;
        for (int k = 0; k < kPoints; ++k)
            pPoints[k] = std::clamp(pPoints[k] + aOwn[k], fMin, place.m_fMax);
    });
}

void QuasarVoice::advanceModulators(const Context& c)
{
    const EngineBlock& block = c.m_Block;
    const VoiceSound& sound = c.m_Sound;
    QuasarPresetInterface& preset = block.m_Preset;
    if (m_bDisplayed || sound.m_Use.isAnyUsed(kModPerform))
        std::copy_n(block.m_ppModValues[kModPerform], kNumPerformValues * kPoints, m_apModValues[kModPerform]);
    if (m_bDisplayed || sound.m_Use.isAnyUsed(kModArpSequencer))
        std::copy_n(block.m_ppModValues[kModArpSequencer], kQuasarArpPatterns * kPoints,
                    m_apModValues[kModArpSequencer]);
    CopyPoints(block.NoteProperty(kNotePolyphony), notePoints(kNotePolyphony));
    stepControllers(c);

    // Modulators whose trigger is "Off" run in the engine. Unused ones rest, unless an editor may route them somewhere:
    // then all notes of a chord have to agree. Where each bounce is to have the same random values, all LFOs draw
    // theirs
    const auto Advance = [&](ModType eType, int iCount, auto&& getTrigger, auto&& advance) {
        const bool bAll = block.m_bShown || (block.m_bSameChance && eType == kModLfo);
        ForBits(bAll ? (1u << iCount) - 1 : sound.m_Use.ofFirst(iCount, eType), [&](int i) {
            float* const pPoints = m_apModValues[eType] + i * kPoints;
            // A trigger of 1 is "Off": the engine's points are copied, and the voice's own
            // modulator doesn't move.
            if ((preset.*getTrigger)(i) == 1)
                CopyPoints(block.m_ppModValues[eType] + i * kPoints, pPoints);
            else
                advance(i, pPoints);
        });
    };
    Advance(kModMseg, sound.m_iMsegs, &QuasarPresetInterface::getMsegTrigger,
            [&](int i, float* p) { m_aMsegs[i].advance(c.m_Mods, i, block.m_fTempo, p); });
    Advance(kModSequencer, sound.m_iSequencers, &QuasarPresetInterface::getSeqTrigger, [&](int i, float* p) {
        m_aSequencers[i].advance(c.m_Mods, i, block.m_fTempo, m_bDisplayed && i == sound.m_iShownSequencer, p);
    });
    Advance(kModAhdsr, sound.m_iAhdsrs, &QuasarPresetInterface::getAhdsrTrigger, [&](int i, float* p) {
        m_aAhdsrs[i].advance(c.m_Mods, i, block.m_fTempo, m_bDisplayed && i == sound.m_iShownAhdsr, p,
                             sound.m_aStillAhdsrs[i]);
    });
    Advance(kModLfo, sound.m_iLfos, &QuasarPresetInterface::getLfoTrigger, [&](int i, float* p) {
        m_aLfos[i].advance(c.m_Mods, i, block.m_fTempo, nullptr, m_bDisplayed && i == sound.m_iShownLfo, p,
                           block.m_Random);
    });

    // This loop covers the followers of all taps, but reads their parameters only. What they hear
    // in this block doesn't exist yet.
    for (unsigned uFollowers : sound.m_aFollowers)
        ForBits(uFollowers, [&](int i) {
            m_Followers[size_t(i)].readParams(c.m_Mods, i, m_bDisplayed && i == sound.m_iShownFollower);
        });
}

// Three results build on each other at each point: m_aTune is the tuning alone, m_aKey adds the
// gliding note, and m_aBentKey adds the bends.
void QuasarVoice::computePitch(const Context& c)
{
    const EngineBlock& block = c.m_Block;
    QuasarPresetInterface& preset = block.m_Preset;
    float aFine[kPoints], aCoarse[kPoints];
    render(c, kVoiceTuneFine, aFine);
    render(c, kVoiceTuneCoarse, aCoarse);

    // Bends of single keys follow slowly
    const float fFrom = m_fKeyBend, fMost = 5.0f * 16.0f / (0.05f * m_fSampleRate);
    // 0.5 is no bend, and 0.75 aims at 6 semitones up. The bend moves by at most fMost in a block,
    // about 0.033 semitones at 48000 Hz. Once the key is up, it stays where it was.
    if (isKeyDown())
        m_fKeyBend = std::clamp(24.0f * (preset.getPolyPitchBend(m_iNote) - 0.5f), fFrom - fMost, fFrom + fMost);
    const int iSlot = m_iSource + 1; // 0: all sources
    const float fUp = 2.0f * float(c.m_Sound.m_aBendsUp[iSlot]);
    const float fDown = -2.0f * float(c.m_Sound.m_aBendsDown[iSlot]); // its range is below 0
    const float* const pCommon = block.CommonBend();
    const float* const pOwn = block.BendOf(m_iChannel);
    const float fOwnRange = 2.0f * float(block.BendRangeOf(m_iChannel));

    const auto Rests = [&](VoiceControl e) { return m_aRenderers[e].isSettledAt(c.m_Sound.m_aControls[e].m_fStill); };
    // If nothing moves, point 0 is computed and copied to the others. Whatever else is to shift
    // the pitch within a block has to join this test, or it would stay at its first value.
    const bool bRests = Rests(kVoiceTuneFine) && Rests(kVoiceTuneCoarse) && !isGliding() && m_fKeyBend == fFrom &&
                        pCommon[0] == pCommon[4] && pOwn[0] == pOwn[4];
    for (int k = 0; k < kPoints; ++k) {
        if (k > 0 && bRests) {
            m_aTune[k] = m_aTune[0];
            m_aKey[k] = m_aKey[0];
            m_aBentKey[k] = m_aBentKey[0];
            continue;
        }
        // Both controls are centred at 0.5: fine at 0.75 adds half a semitone, coarse at 0.625
        // adds 12.
        m_aTune[k] = 2.0f * (aFine[k] - 0.5f) + 96.0f * (aCoarse[k] - 0.5f);
        m_aKey[k] = m_Pitch.At(m_dTime + double(16.0f * float(k) / m_fSampleRate)) + m_aTune[k];
        // The key bend runs from its old value at point 0 to the new one at point 4, so blocks
        // join without a step. For the common bend, a lower range of -2 makes fDown 4, and a bend
        // of -0.5 then gives -2 semitones.
        m_aBentKey[k] = m_aKey[k] + fFrom + 0.25f * float(k) * (m_fKeyBend - fFrom) +
                        pCommon[k] * (pCommon[k] > 0.0f ? fUp : fDown) + pOwn[k] * fOwnRange;
    }
    if (m_bDisplayed || c.m_Sound.m_Use.isUsed(kModNoteProperty, kNoteKeyFollow) ||
        c.m_Sound.m_Use.isUsed(kModNoteProperty, kNoteKeyFollowPitch))
        for (int k = 0, iLast = 0; k < kPoints; ++k) {
            // Key follow uses the nearest whole key, without bends. The tuned value is looked up
            // again only when that key changes; point 0 has no predecessor and always looks it up.
            const int iNote = int(m_aKey[k] + 0.5f);
            notePoints(kNoteKeyFollow)[k] = KeyFollow(iNote);
            notePoints(kNoteKeyFollowPitch)[k] =
                k > 0 && iNote == iLast ? notePoints(kNoteKeyFollowPitch)[k - 1] : TunedKeyFollow(preset, float(iNote));
            iLast = iNote;
        }
}

// Envelope followers

void QuasarVoice::followModulators(const Context& c)
{
    ForBits(c.m_Sound.m_aFollowers[VoiceSound::kHearsModulators], [&](int i) {
        m_Followers[size_t(i)].followModulator(c.m_Mods, i, m_apModValues[kModEnvFollower] + i * kPoints);
    });
}

// iTap selects the followers, iBus the sound they hear. An empty bus is handed on as null for both
// sides, and a mono voice gives its left channel twice.
void QuasarVoice::runFollowers(const Context& c, int iTap, int iBus)
{
    const unsigned uFollowers = c.m_Sound.m_aFollowers[iTap];
    const float* const pLeft = isFilled(iBus) ? Left(iBus) : nullptr;
    const float* const pRight = pLeft && !m_bMono ? Right(iBus) : pLeft;
    ForBits(uFollowers, [&](int i) {
        m_Followers[size_t(i)].followAudio(pLeft, pRight, m_apModValues[kModEnvFollower] + i * kPoints);
    });
    // The last level of the block before becomes the first of this one. It has to be moved before
    // MeasureLevels writes the entries from 1 on.
    m_aTapLevels[iTap][0] = m_aTapLevels[iTap][4];
    EnvelopeFollowerBlock::MeasureLevels(pLeft, pRight, m_aTapLevels[iTap] + 1);
}
}
