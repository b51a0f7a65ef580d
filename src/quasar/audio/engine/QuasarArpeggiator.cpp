#include "quasar/audio/engine/QuasarArpeggiator.h"
#include "platform/Random.h"
#include "quasar/ParamIDs.h"
#include "quasar/PresetInterface.h"
#include "quasar/audio/engine/QuasarAudio.h"
#include "quasar/audio/signals/RateSync.h"
#include "quasar/audio/voice/QuasarVoice.h"
#include <algorithm>
#include <cmath>

namespace QuasarAudioLib2 {

static constexpr float kSilence = 1e-5f;     // up to this level, a gate is closed
static constexpr float kHandSeconds = 0.05f; // no hand strikes all keys at once, nor on the beat

void QuasarArpeggiator::reset()
{
    m_Renderers = {}; // m_PatternRenderer goes on
}

void QuasarArpeggiator::clearState()
{
    m_Notes.clear();
    m_Place = {};
    m_iStep = 0;
    m_iGlideFrom = -1;
    m_fSinceKey = m_fSinceWrap = 0;
    m_Status.m_iMode = kArpOff;
    m_Status.m_iLatch = kLatchOff;
}

int QuasarArpeggiator::choice(const EngineBlock& block, ControlSignalRenderer& renderer, const ControlSignal* pSignal,
                              int iLast)
{
    renderer.skipGlide(*pSignal);
    return int(renderer.getEndValue(block.m_Mods, *pSignal, true) * float(iLast) + 0.5f);
}

void QuasarArpeggiator::updateArpStatus(int iArp, const EngineBlock& block, bool bRuns, bool bSuppressEvents)
{
    QuasarPresetInterface& preset = block.m_Preset;
    const Status old = m_Status;
    m_Status.m_iMode = bRuns ? choice(block, m_Renderers.m_Mode, preset.getArpMode(iArp), kArpChord) : int(kArpOff);
    if (m_Status.m_iMode != old.m_iMode && m_Notes.empty())
        m_Place = {}; // the next phrase begins where this mode does
    m_eEvent = kNothing;
    m_iGlideFrom = -1;
    for (float* const p : { &m_fSinceKey, &m_fSinceHand, &m_fSinceWrap, &m_fSinceTrigger })
        *p += kQuasarBlock / block.m_fSampleRate;

    const bool bWasOn = old.m_iMode != kArpOff, bSwitched = isOn() != bWasOn;
    if (!isOn() && !bWasOn)
        return; // nothing else matters
    if (!bWasOn) {
        m_Renderers.m_Split.reset();
        m_Renderers.m_Latch.reset();
    }
    m_Status.m_iSplit = choice(block, m_Renderers.m_Split, preset.getArpSplit(iArp), 127);
    m_Status.m_iLatch = choice(block, m_Renderers.m_Latch, preset.getArpLatch(iArp), kLatchAdd);
    if (bSuppressEvents)
        return;
    const bool bLatched = m_Status.m_iLatch != kLatchOff, bWasLatched = old.m_iLatch != kLatchOff;
    if (bSwitched) // latch and mode may go off at once
        m_eEvent = !isOn() && (bLatched || bWasLatched) ? kUnlatched : kSwitched;
    else if (bWasLatched && !bLatched)
        m_eEvent = kUnlatched;
    else if (m_Status.m_iSplit != old.m_iSplit)
        m_eEvent = kSplitMoved;
}

// Keys

int QuasarArpeggiator::orderOf(const HeldNote& note) const // a key's place: from the lowest one, or in order of arrival
{
    return int(std::count_if(m_Notes.begin(), m_Notes.end(), [&](const HeldNote& other) {
        return isByPitch() ? other.m_iNote < note.m_iNote : &other < &note;
    }));
}

// Removes a key; the others keep their turns
void QuasarArpeggiator::takeAway(HeldNote* pNote)
{
    const int iOrder = orderOf(*pNote);
    m_Notes.erase(pNote);
    if (m_Notes.empty())
        forgetPlace();
    else if (m_Place.m_iKey >= 0 && (isByPitch() || m_Status.m_iMode == kArpAsPlayed) &&
             iOrder <= m_Place.m_iPosition) {
        const bool bItsTurn = iOrder == m_Place.m_iPosition;
        const bool bDown =
            m_Status.m_iMode == kArpDown || (m_Status.m_iMode != kArpUp && isByPitch() && m_Place.m_iDirection < 0);
        if (!bItsTurn || !bDown)
            --m_Place.m_iPosition;
        if (bItsTurn && m_Place.m_iSounding < 0)
            goOn();
        else
            m_Place.m_bLetGo |= bItsTurn;
    }
}

void QuasarArpeggiator::forgetPlace()
{
    // Keys that came up one after another in silence took no turns
    if (m_Place.m_iKey >= 0 && m_Place.m_iSounding < 0) {
        m_Place.m_iOctave = m_Place.m_iNextOctave;
        m_Place.m_iDirection = m_Place.m_iNextDirection;
    }
    m_Place.m_iKey = m_Place.m_iSounding = -1;
    m_Place.m_bLetGo = false;
}

void QuasarArpeggiator::processNoteOnMidiEvent(int iArp, const EngineBlock& block, const HeldNote& note, int iOffset,
                                               bool bFirstNote)
{
    const auto isThis = [&](const HeldNote& held) { return held.m_uID == note.m_uID; };
    if (std::any_of(m_Notes.begin(), m_Notes.end(), isThis))
        return;
    if (bFirstNote && block.m_Preset.getArpTrigger(iArp, 0) != kTriggerOff) {
        if (m_eEvent == kNothing)
            m_eEvent = kPhraseStarts;
        beginPatterns(iOffset);
    }
    if (!takes(note.m_iNote))
        return;
    if (iArp > 0 && QuasarVoice::OnlySwitches(block, iArp - 1, note.m_iNote, note.m_fPitchOffset))
        return block.m_Audio.sendNoteOn(iArp - 1, note.m_iNote, note.m_iVelocity, false); // other sources may play it

    // The pattern's wrap counts as a key. Keys that are struck a little later count as struck on it
    const float fSinceKey = std::min(m_fSinceKey, m_fSinceWrap < kHandSeconds ? m_fLastRound : m_fSinceWrap);
    if (m_Status.m_iLatch == kLatchHold && fSinceKey > 1) {
        m_Notes.clear();
        m_eEvent = kNewChord;
    }
    m_fSinceKey = 0;
    if (m_Notes.empty())
        m_fSinceHand = 0;
    const auto isSame = [&](const HeldNote& held) { return held.m_iNote == note.m_iNote; };
    if (HeldNote* const p = std::find_if(m_Notes.begin(), m_Notes.end(), isSame); p != m_Notes.end()) {
        if (isByPitch()) {
            m_Notes.erase(p);
            m_Notes.push_back(note);
            return;
        }
        takeAway(p);
    }
    m_Notes.push_back(note);
    // The key is down again while it still sounds
    if (isByPitch() && m_Place.m_bLetGo && note.m_iNote == m_Place.m_iKey) {
        m_Place.m_iPosition = orderOf(note);
        m_Place.m_bLetGo = false;
    } else if (isByPitch() && (m_Place.m_iSounding >= 0 ? note.m_iNote < m_Place.m_iKey
                                                        : m_Place.m_iKey >= 0 && orderOf(note) <= m_Place.m_iPosition))
        ++m_Place.m_iPosition; // the key whose turn it is has moved up
}

void QuasarArpeggiator::processNoteOffMidiEvent(int iNote, bool bSustain)
{
    // Also for keys that the arpeggiator no longer takes since this block: they are still in its list, and go on
    // elsewhere with the next block
    HeldNote* p =
        std::find_if(m_Notes.begin(), m_Notes.end(), [&](const HeldNote& held) { return held.m_iNote == iNote; });
    if (p == m_Notes.end() || !p->m_bHeld)
        return;
    if (bSustain || m_Status.m_iLatch != kLatchOff) {
        p->m_bHeld = false;
        return;
    }
    takeAway(p);
}

void QuasarArpeggiator::allNotesOff(int iArp, const EngineBlock& block, QuasarVoiceManager& voices, int iOffset)
{
    m_Notes.clear();
    voices.releaseVoicesOfContext(block, iArp + 1, iOffset);
}

void QuasarArpeggiator::switchOffSustain(int iArp, const EngineBlock& block, QuasarVoiceManager& voices, int iOffset)
{
    if (m_Status.m_iLatch == kLatchOff)
        takeAwayIf([](const HeldNote& held) { return !held.m_bHeld; });
    if (m_Notes.empty())
        voices.releaseVoicesOfContext(block, iArp + 1, iOffset);
}

// Patterns

static bool IsWhole(double dBeats, double dUnit, double dTolerance)
{
    return std::abs(std::remainder(dBeats, dUnit)) <= dTolerance;
}

void QuasarArpeggiator::beginPatterns(int iOffset)
{
    for (StepSequencer& sequencer : m_aSequencers)
        sequencer.trigger(iOffset, true);
    m_fSinceTrigger = 0;
    m_dUnheardBeats = 0;
    m_iUnheardBlocks = kUnheardBlocks; // so that the patterns that aren't heard begin with this block, too
}

void QuasarArpeggiator::advanceArpSequencers(int iArp, const EngineBlock& block, QuasarVoiceManager& voices)
{
    // Time and trigger are those of the first pattern
    QuasarPresetInterface& preset = block.m_Preset;
    m_iPattern = choice(block, m_PatternRenderer, preset.getArpPattern(iArp), kQuasarArpPatterns - 1);
    const auto trigger = ArpTriggerMode(preset.getArpTrigger(iArp, 0));
    m_Renderers.m_Rate.skipGlide(*preset.getArpRate(iArp, 0));
    const float fRate = m_Renderers.m_Rate.getEndValue(block.m_Mods, *preset.getArpRate(iArp, 0), true);
    const float fSwing = m_Renderers.m_Swing.getEndValue(block.m_Mods, *preset.getArpSwing(iArp, 0), true);
    const float fLength = m_Renderers.m_Length.getEndValue(block.m_Mods, *preset.getArpLength(iArp, 0), true);
    const bool bSynced = preset.isArpSynced(iArp);

    float* apPoints[kNumLanes];
    for (int i = 0; i < kNumLanes; ++i)
        apPoints[i] = m_aLanes[i];
    const float aBefore[kNumLanes] = { 0, 0.5f, 0.5f, 0, 0 };
    const float* apValues[kNumLanes];
    const auto read = [&](int k) -> StepSequencer::Pattern {
        const ArpStep& steps = *preset.getArpStepData(iArp, k);
        const float* const apSteps[kNumLanes] = { &steps.Amp, &steps.Tune, &steps.Pan, &steps.ArpMod1, &steps.ArpMod2 };
        std::copy_n(apSteps, kNumLanes, apValues);
        return {
            .m_fStepBeats = getRateSyncTableEntryForValue(kRateSyncAll, fRate, !bSynced, bSynced),
            .m_iSteps = std::clamp(preset.getArpNumSteps(iArp, k), 0, kQuasarSteps),
            .m_iLanes = kNumLanes,
            .m_ppValues = apValues,
            .m_pBefore = aBefore,
            .m_pTies = &steps.Tie,
            .m_pLengths = &steps.Length,
            .m_pSwings = &steps.Swing,
            .m_fSwing = fSwing,
            .m_fAttack = 0,
            .m_fHold = std::clamp(fLength, 0.05f, 0.95f),
            .m_fRelease = 0,
            .m_iStride = sizeof(ArpStep) / sizeof(float),
            .m_iTieStride = sizeof(ArpStep),
            .m_bSynced = bSynced,
        };
    };
    const auto advance = [&](int k, const StepSequencer::Pattern& played) {
        return m_aSequencers[k].advance(block.m_fSampleRate, block.m_fTempo, block.m_bRunning, block.m_dSongPosition,
                                        trigger, played, apPoints);
    };
    const unsigned uModulating = preset.getModulatingArpPatterns();
    for (int k = 0; k < kQuasarArpPatterns && uModulating; ++k)
        if (k != m_iPattern && uModulating >> k & 1) {
            advance(k, read(k));
            CopyPoints(m_aLanes[kLaneGate], block.m_ppModValues[kModArpSequencer] + k * kQuasarBlockPoints);
        }
    const StepSequencer::Pattern pattern = read(m_iPattern);
    // Patterns that nobody hears only keep time, which has to be right when one of them is chosen
    const auto keepTime = [&](int iHeard) {
        StepSequencer::Pattern other = pattern;
        other.m_iLanes = 0;
        for (int k = 0; k < kQuasarArpPatterns; ++k) {
            if (k == iHeard || uModulating >> k & 1)
                continue;
            other.m_iSteps = preset.getArpNumSteps(iArp, k);
            if (!m_aSequencers[k].keepTime(trigger, m_dUnheardBeats, double(other.m_iSteps) * other.m_fStepBeats))
                advance(k, other);
        }
        m_dUnheardBeats = 0;
        m_iUnheardBlocks = 0;
    };
    const double dBlockBeats = kQuasarBlock * block.m_fTempo / 60.0 / block.m_fSampleRate;
    const int iHeard = std::exchange(m_iHeardPattern, m_iPattern);
    if (iHeard != m_iPattern && m_iUnheardBlocks < kUnheardBlocks)
        keepTime(iHeard);
    followSong(iArp, block, pattern, trigger, dBlockBeats);
    const int iStep = advance(m_iPattern, pattern);
    m_dUnheardBeats += dBlockBeats;
    if (++m_iUnheardBlocks >= kUnheardBlocks)
        keepTime(m_iPattern);

    const int iBefore = std::exchange(m_iStep, iStep);
    if (m_eEvent == kNothing && iStep >= 0 && iBefore >= 0 && iBefore < pattern.m_iSteps && pattern.IsTied(iBefore) &&
        pattern.Value(kLaneTune, iStep) != pattern.Value(kLaneTune, iBefore))
        m_iGlideFrom = m_Place.m_iSounding;
    if (iStep >= 0 && iStep < iBefore) { // the pattern begins again
        voices.resetNoteSteppedAModulationSources(iArp);
        if (m_eEvent == kNothing && pattern.m_iSteps >= 2 && preset.isArpCycleReset(iArp))
            m_eEvent = kPatternWrapped;
    }

    const int iRow = kNoteArpModA1 + 2 * std::max(iArp - 1, 0);
    CopyPoints(m_aLanes[kLaneMod1], block.NoteProperty(iRow));
    CopyPoints(m_aLanes[kLaneMod2], block.NoteProperty(iRow + 1));
    CopyPoints(m_aLanes[kLaneGate], block.m_ppModValues[kModArpSequencer] + m_iPattern * kQuasarBlockPoints);
}

// After a jump of the song, patterns may move, and the sounding note may be outdated
void QuasarArpeggiator::followSong(int iArp, const EngineBlock& block, const StepSequencer::Pattern& pattern,
                                   ArpTriggerMode eTrigger, double dBlockBeats)
{
    const double dSong = block.m_dSongPosition, dJump = dSong - std::exchange(m_dNextBeat, dSong + dBlockBeats);
    const float fOldTempo = std::exchange(m_aTempos[0], std::exchange(m_aTempos[1], block.m_fTempo));
    // Hosts with long blocks tell a new tempo late
    const double dLate = std::abs(block.m_fTempo - fOldTempo) / 60.0 * block.m_iHostFrames / block.m_fSampleRate;
    const double dNear = 2 * dBlockBeats + dLate, dStep = pattern.m_fStepBeats, dBeats = pattern.m_iSteps * dStep;
    m_dSounding += dBlockBeats;
    m_bOutdated = false;
    if (std::abs(dJump) <= dNear && !block.m_bSongStarts)
        return;

    const bool bFollows = eTrigger == kTriggerOff;
    if (bFollows ? IsWhole(dJump, dBeats, dNear) : !movePatterns(iArp, block, dStep, dBeats, dJump, dNear))
        return; // the notes go on as if nothing had happened
    // At the new place, the gate may be open for another step's note than the one that sounds
    const double dPlace = bFollows ? dSong : m_aSequencers[m_iPattern].getPhase() * dBeats;
    m_bOutdated = m_dSounding > dPlace - std::floor((dPlace + dNear) / dStep) * dStep + dNear;
}

// Patterns belong to places in the song: they move along with a jump, and are aligned with the song when it starts.
// False: they stay
bool QuasarArpeggiator::movePatterns(int iArp, const EngineBlock& block, double dStep, double dBeats, double dJump,
                                     double dNear)
{
    const double dPlace = m_aSequencers[m_iPattern].getPhase() * dBeats;
    if (dPlace < 0) { // they still wait for a beat line of the old place
        beginPatterns(0);
        return false;
    }
    const double dExact = dNear / 8; // with a larger tolerance, a jump from anywhere would pass for a cycle
    const int iTrigger = block.m_Preset.getArpTrigger(iArp, 0);
    // Patterns whose trigger waits for a grid other than sixteenths stay on the song's eighths
    const double dLine = iTrigger == kTriggerOn || iTrigger == kTrigger16th ? 0.25 : 0.5;
    const bool bCycles = !block.m_bSongStarts && (IsWhole(dJump, dLine, dExact) || IsWhole(dJump, dStep, dExact));
    const bool bBeganHere = m_fSinceTrigger * block.m_fTempo / 60 <= dNear;
    if (bCycles || bBeganHere || !block.m_Preset.isArpSynced(iArp))
        return false;
    const double dMove = block.m_bSongStarts ? block.m_dSongPosition - dPlace : dJump;
    for (int k = 0; k < kQuasarArpPatterns; ++k)
        m_aSequencers[k].move(dMove, block.m_Preset.getArpNumSteps(iArp, k) * dStep);
    return true;
}

// Notes

// Events since the last block move keys between voices and arpeggiator, and let the order of keys begin anew
void QuasarArpeggiator::answerEvent(int iArp, const EngineBlock& block, QuasarVoiceManager& voices)
{
    if (m_eEvent == kNothing)
        return;
    m_iStep = 0;
    if (m_eEvent != kPatternWrapped)
        m_iGlideFrom = -1;
    if (m_eEvent == kSwitched) {
        voices.transferAllHeldNotes();
        voices.addToTransferredNotes(m_Notes);
        m_Notes.clear();
        voices.killAllVoices();
    } else if (m_eEvent == kSplitMoved && isOn()) {
        // A key may be with voices and arpeggiator at once: sources without an arpeggiator play it directly
        voices.transferHeldNotesMatching([&](const HeldNote& held) {
            const auto isThis = [&](const HeldNote& own) { return own.m_uID == held.m_uID; };
            return takes(held.m_iNote) != std::any_of(m_Notes.begin(), m_Notes.end(), isThis);
        });
        for (const HeldNote& held : m_Notes)
            // Nothing would end keys that aren't held
            if (!takes(held.m_iNote) && (held.m_bHeld || voices.isSustainDown()))
                voices.addToTransferredNotes(held);
        takeAwayIf([&](const HeldNote& held) { return !takes(held.m_iNote); });
        if (m_Notes.empty())
            voices.releaseVoicesOfContext(block, iArp + 1, 0);
        voices.killTransferredVoices();
    } else if (m_eEvent == kUnlatched) {
        m_Notes.clear();
    }
    if (m_eEvent == kNewChord || m_eEvent == kUnlatched || block.m_Preset.getLegArpKl())
        voices.killVoicesOfContext(iArp + 1);
    if (m_eEvent == kSplitMoved)
        return;

    if (m_eEvent == kPatternWrapped)
        m_fLastRound = std::exchange(m_fSinceWrap, 0.0f);
    else
        m_fSinceKey = 0;
    const int iSounding = m_Place.m_iSounding;
    m_Place = {};
    if (m_eEvent == kPatternWrapped)
        m_Place.m_iSounding = m_iGlideFrom = iSounding; // the last step may be tied to the first
}

void QuasarArpeggiator::process(int iArp, const EngineBlock& block, QuasarVoiceManager& voices, const bool* pSources)
{
    if (m_Notes.empty() && m_eEvent == kNothing)
        return forgetPlace();
    m_iOctaves = choice(block, m_Renderers.m_Octave, block.m_Preset.getArpOctave(iArp), 3) + 1;
    answerEvent(iArp, block, voices);
    if (m_Notes.empty()) {
        m_Place.m_iSounding = -1;
        return;
    }

    // The gate opens or closes at one of the block's points
    const float* pGate = m_aLanes[kLaneGate];
    const float* pHighest = std::max_element(pGate + 1, pGate + kQuasarBlockPoints);
    const float* pLowest = std::min_element(pGate + 1, pGate + kQuasarBlockPoints);
    const auto offset = [&](const float* p) { return 16 * int(p - pGate - 1); };
    const bool bOpens = *pHighest > kSilence && pGate[0] <= kSilence;
    const bool bStaysOpen = bOpens || *pLowest > kSilence;

    const auto endNotes = [&](int iOffset) {
        if (m_Status.m_iMode != kArpChord)
            voices.noteOff(block, m_Place.m_iSounding, iArp + 1, iOffset);
        voices.releaseVoicesOfContext(block, iArp + 1, iOffset); // also what is left of a chord
        m_Place.m_iSounding = -1;
    };
    if (m_bOutdated && m_Place.m_iSounding >= 0 && bStaysOpen) { // the same key begins again
        endNotes(0);
        m_iGlideFrom = -1;
    }
    // The last point is the next block's first frame, and other keys may be down by then
    const bool bNow = m_eEvent == kPhraseStarts || std::max({ pGate[1], pGate[2], pGate[3] }) > kSilence;
    if (bNow && *pHighest > kSilence && (m_Place.m_iSounding < 0 || m_iGlideFrom >= 0))
        startNotes(iArp, block, voices, pSources, *pHighest, offset(pHighest));
    else if (m_Status.m_iMode == kArpChord && m_Place.m_iSounding >= 0 && bStaysOpen && m_fSinceHand < kHandSeconds)
        joinChord(iArp, block, voices, pSources, *pHighest);
    if (m_Place.m_iSounding >= 0 && !bStaysOpen) {
        endNotes(offset(pLowest));
        goOn();
        m_Place.m_iNextOctave = m_Place.m_iOctave;
        m_Place.m_iNextDirection = m_Place.m_iDirection;
    }

    const int iSource = std::max(iArp - 1, 0);
    voices.setPolyMod(0, iSource, m_aLanes[kLaneMod1][4]);
    voices.setPolyMod(1, iSource, m_aLanes[kLaneMod2][4]);
}

const HeldNote& QuasarArpeggiator::nextNote(const EngineBlock& block) const
{
    const int iCount = int(m_Notes.size());
    if (m_Status.m_iMode == kArpRandom)
        return m_Notes[size_t((block.m_Random.Next() & 0xffff) * unsigned(iCount) >> 16)];
    const int iPosition = m_Place.m_iPosition >= 0 && m_Place.m_iPosition < iCount ? m_Place.m_iPosition : 0;
    if (!isByPitch())
        return m_Notes[size_t(iPosition)];
    for (const HeldNote& note : m_Notes)
        if (orderOf(note) == iPosition)
            return note;
    return m_Notes[0];
}

int QuasarArpeggiator::pitchOf(const HeldNote& held) const
{
    const int iTranspose = int(std::round(m_aLanes[kLaneTune][4] * 96 - 48)) + 12 * m_Place.m_iOctave;
    return std::clamp(held.m_iNote + iTranspose, 0, 127);
}

void QuasarArpeggiator::startNote(int iArp, const EngineBlock& block, QuasarVoiceManager& voices, const bool* pSources,
                                  float fGate, int iOffset, const HeldNote& held)
{
    const float fOfKey = // without a glide, because notes are far apart
        ControlSignalRenderer().getEndValue(block.m_Mods, *block.m_Preset.getArpNoteVelocity(iArp), true);
    const float fVelocity = fGate * 127 * (1 - fOfKey) + fOfKey * float(held.m_iVelocity);
    VoiceNote note{ .m_iNote = pitchOf(held),
                    .m_fPitchOffset = held.m_fPitchOffset,
                    .m_iOriginalKey = held.m_iNote,
                    .m_iVelocity = std::clamp(int(fVelocity + 0.5f), 0, 127),
                    .m_iOffset = iOffset,
                    .m_iContext = iArp + 1,
                    .m_iChannel = held.m_iChannel,
                    .m_fPanOffset = m_aLanes[kLanePan][4] - 0.5f };
    for (int s = 0; s < kQuasarSources; ++s)
        note.m_aSources[s] = pSources[s] && block.m_Preset.isSourceOn(s);
    voices.noteOn(block, note);
    m_Struck.set(size_t(held.m_iNote));
}

// Adds the keys of a chord that were struck a little after its first ones
void QuasarArpeggiator::joinChord(int iArp, const EngineBlock& block, QuasarVoiceManager& voices, const bool* pSources,
                                  float fGate)
{
    for (const HeldNote& held : m_Notes)
        if (!m_Struck[size_t(held.m_iNote)])
            startNote(iArp, block, voices, pSources, fGate, 0, held);
}

void QuasarArpeggiator::startNotes(int iArp, const EngineBlock& block, QuasarVoiceManager& voices, const bool* pSources,
                                   float fGate, int iOffset)
{
    if (m_Place.m_iKey < 0)
        beginOrder();
    else if (m_Place.m_bLetGo) // a tied step leads to the next key
        goOn();
    const bool bChord = m_Status.m_iMode == kArpChord;
    const HeldNote& first = bChord ? m_Notes[0] : nextNote(block);
    const int iGlideFrom = m_iGlideFrom;
    m_Place.m_iKey = first.m_iNote;
    m_Place.m_iSounding = pitchOf(first);
    m_dSounding = 0;
    if (m_Place.m_iSounding == iGlideFrom)
        return; // the tied note goes on
    if (iGlideFrom >= 0)
        for (QuasarVoice* pVoice : voices.usedVoices())
            if (pVoice->getContext() == iArp + 1)
                pVoice->giveWay();
    m_Struck.reset();
    std::bitset<128> started;
    for (const HeldNote& held : m_Notes)
        if (bChord || &held == &first) {
            startNote(iArp, block, voices, pSources, fGate, iOffset, held);
            started.set(size_t(pitchOf(held)));
        }
    if (iGlideFrom < 0)
        return;
    if (!bChord)
        voices.noteOff(block, iGlideFrom, iArp + 1, iOffset);
    // Of a chord, ends all voices that haven't gone over to the new notes. A new note may have the same pitch as an old
    // one
    const auto isReplaced = [&](const QuasarVoice& voice) {
        return !started[size_t(voice.getNote())] ||
               std::any_of(voices.usedVoices().begin(), voices.usedVoices().end(), [&](const QuasarVoice* p) {
                   return p->isGateOpen() && p->getContext() == iArp + 1 && p->getNote() == voice.getNote() &&
                          p->getSource() == voice.getSource() && p->getTime() < voice.getTime();
               });
    };
    for (QuasarVoice* pVoice : voices.usedVoices())
        if (pVoice->getContext() == iArp + 1 && isReplaced(*pVoice))
            pVoice->noteOff(block, iOffset);
}

// Before the first note of a phrase, or of a pattern that begins anew
void QuasarArpeggiator::beginOrder()
{
    const bool bFromTop = m_Status.m_iMode == kArpDown || m_Status.m_iMode == kArpDownUp;
    m_Place.m_iPosition = bFromTop ? int(m_Notes.size()) - 1 : 0;
    if (m_Place.m_iOctave >= 0)
        return; // the order goes on in this octave
    m_Place.m_iOctave = bFromTop ? m_iOctaves - 1 : 0;
    m_Place.m_iDirection = bFromTop ? -1 : 1;
}

// Moves on to the next key, after a note has ended
void QuasarArpeggiator::goOn()
{
    if (m_Place.m_iKey < 0)
        return; // the first one is still to come
    const int iCount = int(m_Notes.size());
    const int iTwice = !std::exchange(m_Place.m_bLetGo, false); // the outer keys aren't played twice
    int &iPosition = m_Place.m_iPosition, &iOctave = m_Place.m_iOctave;
    switch (m_Status.m_iMode) {
    case kArpUp:
    case kArpAsPlayed:
    case kArpRandom:
        if (++iPosition >= iCount) {
            iPosition = 0;
            ++iOctave;
        }
        break;
    case kArpDown:
        if (--iPosition < 0) {
            iPosition = iCount - 1;
            --iOctave;
        }
        break;
    case kArpUpDown:
    case kArpDownUp:
        iPosition += m_Place.m_iDirection;
        if (iPosition < 0) {
            iPosition = iCount - 1;
            if (--iOctave < 0) {
                iOctave = 0;
                iPosition = iTwice;
                m_Place.m_iDirection = 1;
            }
        } else if (iPosition >= iCount) {
            iPosition = 0;
            if (++iOctave >= m_iOctaves) {
                iOctave = m_iOctaves - 1;
                iPosition = iCount - 1 - iTwice;
                m_Place.m_iDirection = -1;
            }
        }
        break;
    default: ++iOctave; break;
    }
    if (iOctave < 0) {
        iOctave = m_iOctaves - 1;
        m_Place.m_iDirection = 1;
    } else if (iOctave >= m_iOctaves) {
        iOctave = 0;
        m_Place.m_iDirection = -1;
    }
    iPosition = std::clamp(iPosition, 0, iCount - 1); // of a single key
}
}
