/*
 * Renders one block of sound for each voice and sends it to the filter and effect buses. The
 * preset is read once into the shared sound, then the voices run one after another, each with its
 * own stretch of scratch memory. Within a voice, zones and modulators come first, then the morphed
 * sources as one group, then those that are heard alone. The group goes through processGroup, and
 * so does a lone source, unless its settings stand still and the shorter processPlain will do.
 * Both build their sound in kBusSum, so one source must be routed before the next begins.
 */
#include "quasar/PresetInterface.h"
#include "quasar/audio/engine/VoiceShared.h"
#include "quasar/audio/voice/BlockGains.h"
#include "quasar/audio/voice/QuasarVoice.h"
#include "quasar/audio/zones/KAZoneInterface.h"
#include <algorithm>
#include <utility>

// The first step of a block: modulators, then the sound of the four sources

namespace QuasarAudioLib2 {

static constexpr int kPoints = kQuasarBlockPoints;
static constexpr float kLevelOfMany = 6.0f; // makes up for levels that are shared between sources

void QuasarVoice::processSources(const EngineBlock& block, QuasarVoice* const* ppVoices, int iVoices, float* pScratch)
{
    // The shared state is reached through the first voice, so an empty list has to leave before it
    // is touched.
    if (!iVoices)
        return;
    VoiceShared& shared = ppVoices[0]->m_Shared;
    shared.m_Sound.Read(block.m_Preset, block.m_fTempo);
    shared.m_XFades.reset();
    // Voice 2 starts at 2 * kVoiceScratch, so the caller must provide iVoices * kVoiceScratch
    // floats.
    for (int i = 0; i < iVoices; ++i)
        ppVoices[i]->processSources(block, pScratch + i * kVoiceScratch);
}

void QuasarVoice::processSources(const EngineBlock& block, float* pScratch)
{
    const Context c(block, *this);
    const VoiceSound& sound = c.m_Sound;
    m_pScratch = pScratch;
    m_uFilled = 0;
    // The bits gathered in the last block move to m_uSounded, and m_uSounds starts at 0 for
    // processPlain and processGroup to fill again.
    m_uSounded = std::exchange(m_uSounds, 0u);
    followZones(block.m_Preset);
    // This is settled before anything is rendered, so that a voice that leaves mono has two sides
    // for the whole block.
    if (m_bMono && (m_bCentred ? !sound.m_bCentred : sound.m_bPanned))
        leaveCentre();
    // The first two peaks are left alone: those of the sources start at 2, which is why meter is
    // called with 2 + source.
    std::fill_n(m_aPeaks + 2, kQuasarSources, 0.0f);
    advanceModulators(c);
    computePitch(c);
    followModulators(c);

    // followMorph overwrites m_uMorphed and m_Morph, so what the last block used has to be kept
    // before the call. A new note has no old way and takes the current one for both ends of the
    // block.
    const unsigned uWereMorphed = m_uMorphed; // a source that is switched while it is morphed isn't heard alone
    const MorphWay oldWay = m_dTime > 0.0 ? m_Morph : sound.m_Morph;
    const GroupFade fade = followMorph(c);
    bool aAlone[kQuasarSources] = {}, bAlone = false;
    SourceSet morphed;
    for (int s = 0; s < kQuasarSources; ++s) {
        const VoiceSound::Source& source = sound.m_aSources[s];
        if (m_iSource != -1 && m_iSource != s)
            continue;
        // A source joins the group, plays alone or does neither. The last is the case if it is
        // off, has no zone in the first two layers, or is still being switched while it is or was
        // morphed.
        if (m_uMorphed >> s & 1)
            morphed.Add(s);
        else if (source.m_Fade == ValuePair{ 1.0f, 1.0f } || !(source.m_bMorphed || (uWereMorphed >> s & 1)))
            aAlone[s] = source.m_bOn && (m_aZones[0][s].IsOn() || m_aZones[1][s].IsOn());
        bAlone = bAlone || aAlone[s];
        // The first morphed source is left out, since processGroup follows the bus on behalf of
        // the whole group.
        if (!aAlone[s] && s != morphed.m_iFirst)
            followBus(c, s, kBusSum); // silence
    }

    if (morphed.m_iCount)
        processMorphed(c, morphed, fade.m_Level);
    if (!bAlone)
        return;
    // Beside a morphed group, the lone sources take no part in the crossfade. They share one fixed
    // level, and the group fade still applies to it.
    if (morphed.m_iCount) {
        const float fLevel = LevelOutsideLine(block.m_bEqualPowerXFade);
        for (int s = 0; s < kQuasarSources; ++s)
            if (aAlone[s])
                processAlone(c, s, fade.Of(s, { fLevel, fLevel }));
        return;
    }
    // Without a group, the place on the pad crossfades the lone sources. The start of the block is
    // weighted in the old way and the end in the new one, so a change of the way glides across the
    // block instead of jumping at its edge.
    const ValuePair x = render(c, kMorphAllX), y = render(c, kMorphAllY);
    const auto Level = [&](int s, const MorphWay& way, float fX, float fY) {
        return m_Shared.m_XFades.get(way, fX, fY, block.m_bEqualPowerXFade)[s];
    };
    for (int s = 0; s < kQuasarSources; ++s)
        if (aAlone[s])
            processAlone(
                c, s, fade.Of(s, { Level(s, oldWay, x.m_fStart, y.m_fStart), Level(s, m_Morph, x.m_fEnd, y.m_fEnd) }));
}

// When other sources are morphed than before, all of them, old and new, fade out within this block and in within the
// next. When they are morphed in another way, all sources do: the others may have had another level
QuasarVoice::GroupFade QuasarVoice::followMorph(const Context& c)
{
    // A heard change takes two blocks. If sources 0 and 1 are morphed (binary 0011) and 1 and 2
    // shall be (0110), the first block returns the mask 0111 to fade out, while m_uMorphed and
    // m_Morph stay as they were. The next block adopts the new state and fades 0111 in.
    unsigned uMorphed = 0;
    for (int s = 0; s < kQuasarSources; ++s) {
        const VoiceSound::Source& source = c.m_Sound.m_aSources[s];
        if (source.m_bOn && source.m_bMorphed && (m_iSource == -1 || m_iSource == s))
            uMorphed |= 1u << s;
    }
    // While a return is due, no other fade out can start. The sources come back with the settings
    // that hold by then, and a change after that is found in a following block.
    const unsigned uReturn = std::exchange(m_uMorphReturns, 0u);
    const bool bOtherWay = (uMorphed || m_uMorphed) && m_Morph != c.m_Sound.m_Morph;
    if (m_dTime > 0.0 && !uReturn && (bOtherWay || (uMorphed != m_uMorphed && isMorphHeard(c, uMorphed)))) {
        m_uMorphReturns = bOtherWay ? (1u << kQuasarSources) - 1 : m_uMorphed | uMorphed;
        return { m_uMorphReturns, kFadesOut };
    }
    m_Morph = c.m_Sound.m_Morph;
    m_uMorphed = uMorphed;
    return m_dTime > 0.0 && uReturn ? GroupFade{ uReturn, kFadesIn } : GroupFade();
}

// Whether a change of the morphed sources is heard: not if the sources that come or go have no zone or no share, and
// don't lead
bool QuasarVoice::isMorphHeard(const Context& c, unsigned uMorphed) const
{
    // If one of the sets is empty, sources enter or leave the morph as a whole and are rendered on
    // another path, so the change counts as heard.
    if (!uMorphed || !m_uMorphed)
        return true;
    const bool bOwnPlaces = m_Morph.m_eMode >= kMorphElementsLine;
    const int iEnd = bOwnPlaces ? kMainFilterCutoff : kMorphEnvelopeX;
    MorphWeights most;
    // Finds the largest share of each source over the places in use, from the last values of their
    // controls. Each X control is followed by its Y, hence the step of 2. m_Morph is up to date
    // here, as followMorph asks only if the way is the same.
    for (int i = bOwnPlaces ? kMorphEnvelopeX : kMorphAllX; i < iEnd; i += 2) {
        const float fX = m_aRenderers[i].getLastValue(), fY = m_aRenderers[i + 1].getLastValue();
        const MorphWeights weights = morphWeights(c, { { fX, fX }, { fY, fY } }, false).m_End;
        for (int s = 0; s < kQuasarSources; ++s)
            most[s] = std::max(most[s], weights[s]);
    }
    // The first source with a zone leads, and a change to it is heard even at a share of 0. Say
    // source 0 has a zone: going from 0 and 1 to 0, 1 and 2, where 2 has no share, returns false,
    // while dropping 0 returns true. Only the first layer counts, as a group plays no other.
    bool bLeads = true;
    for (int s = 0; s < kQuasarSources; ++s) {
        if (!((uMorphed | m_uMorphed) >> s & 1) || !m_aZones[0][s].IsOn())
            continue;
        if (((uMorphed ^ m_uMorphed) >> s & 1) && (bLeads || most[s] > 0.0f))
            return true;
        bLeads = false;
    }
    return false;
}

// Both sides have been the same since the note began, so the right one can begin as a copy of the left one
void QuasarVoice::leaveCentre()
{
    // From here on finishSources writes a right side too, so the filters have to be ready for two
    // sides within the same block.
    m_bCentred = m_bMono = false;
    for (MMFilter& filter : m_aMainFilters)
        filter.joinSides();
}

// The controls are checked in each block until all have settled once. Then the value of m_uPlain
// is remembered, and later blocks need one comparison. So m_uPlain has to change whenever the
// still values do.
bool QuasarVoice::isAtRest(const Context& c, int iSource)
{
    const VoiceSound::Source& source = c.m_Sound.m_aSources[iSource];
    if (!source.m_bPlain || m_aAtRest[iSource] == c.m_Sound.m_uPlain)
        return source.m_bPlain;
    for (SourceControl e : kPlainControls)
        if (!m_aSourceRenderers[iSource][e].isSettledAt(source.m_aControls[e].m_fStill))
            return false;
    m_aAtRest[iSource] = c.m_Sound.m_uPlain;
    return true;
}

// The same as processGroup, where nothing but the pitch may move
void QuasarVoice::processPlain(const Context& c, int iSource, float fLevel)
{
    const VoiceSound::Source& source = c.m_Sound.m_aSources[iSource];
    const VoiceSound::Source::Plain& plain = source.m_Plain;
    // Without this mark, prepareSources could make the source wait in the middle of a note once it
    // leaves this path.
    for (int iLayer = 0; iLayer < m_iLayers; ++iLayer)
        m_aZones[iLayer][iSource].m_bStarted = true;
    const ActiveZone& zone = m_aZones[m_aZones[0][iSource].IsOn() ? 0 : 1][iSource];
    // sourceNote reads the tuning from these two arrays, so they have to be filled before it is
    // called.
    FillPoints(m_aFineTune, source.m_aControls[kSourceTuneFine].m_fStill);
    FillPoints(m_aCoarseTune, source.m_aControls[kSourceTuneCoarse].m_fStill);
    // Points 0 and 4 are the ends of the block. If the note is the same at both, one conversion to
    // Hz serves for the two.
    const float fNote = sourceNote(zone, source.m_iKeyTrack, 0, 0.0f);
    const float fNoteEnd = sourceNote(zone, source.m_iKeyTrack, 4, 0.0f);
    const float fHz = c.m_Sound.NoteHz(fNote);

    // Works on a copy, because pitch, kill gain and level belong to this voice, while the plain
    // settings belong to the sound.
    VAVoice::Settings settings = plain.m_Settings;
    settings.m_Hz = { fHz, fNoteEnd == fNote ? fHz : c.m_Sound.NoteHz(fNoteEnd) };
    settings.m_Gain = settings.m_Gain * killGain(iSource);
    for (int i = 0; i < 2; ++i)
        settings.m_aSides[i] = fLevel * (m_bMono ? plain.m_fLevel : plain.m_aSides[i]);
    // The sources use this bus in turn, so it may still hold the one before.
    clear(kBusSum);
    m_Analog.processOscillators(iSource, settings, Left(kBusSum), m_bMono ? nullptr : Right(kBusSum),
                                c.m_Block.m_Random);
    m_uFilled |= 1u << kBusSum;
    // Has to follow the oscillators: it lowers the kill gain they were given and may clear the
    // zone.
    advanceZoneFades(iSource);
    meter(c, 2 + iSource, kBusSum);
    followBus(c, iSource, kBusSum);
    m_uSounds |= 1u << iSource;
    const float fSend = source.m_aControls[kSourceSend].m_fStill;
    routeSum(source, { fSend, fSend });
}

void QuasarVoice::processAlone(const Context& c, int iSource, ValuePair level)
{
    if (m_dTime > 0.0) // a new note has its attack, whenever the source was switched on
        level = level * c.m_Sound.m_aSources[iSource].m_Fade;
    // The short path knows one level for the whole block. A level that moves, a control that
    // hasn't settled or a set bit in m_uFiltered therefore leads to processGroup.
    if (level.m_fStart == level.m_fEnd && isAtRest(c, iSource) && !(m_uFiltered >> iSource & 1))
        return processPlain(c, iSource, level.m_fStart * kLevelOfMany);
    SourceGroup group;
    group.m_Members.Add(iSource);
    group.m_Level = level * kLevelOfMany;
    group.m_Envelope = { kOnlySource[iSource], kOnlySource[iSource] };
    group.m_Pitch = group.m_Envelope;
    processGroup(c, group);
}

// All that are morphed are rendered as one source, whose settings lie between theirs. Elements may have places of their
// own on the morph pad
void QuasarVoice::processMorphed(const Context& c, const SourceSet& members, ValuePair level)
{
    SourceGroup group;
    group.m_Level = level;
    group.m_bMorphed = true;
    group.m_Members = members;
    const bool bOwnPlaces = m_Morph.m_eMode >= kMorphElementsLine;
    const auto Place = [&](VoiceControl eX) { return MorphPlace{ render(c, eX), render(c, VoiceControl(eX + 1)) }; };
    // With a common place, one X/Y pair is rendered once and serves for everything. Otherwise
    // envelope, pitch and the three elements below each render a pair of their own.
    const MorphPlace all = bOwnPlaces ? MorphPlace() : Place(kMorphAllX);
    group.m_Envelope = morphWeights(c, bOwnPlaces ? Place(kMorphEnvelopeX) : all, false);
    group.m_Pitch = morphWeights(c, bOwnPlaces ? Place(kMorphPitchX) : all, false);
    group.m_Additive = bOwnPlaces ? Place(kMorphAdditiveX) : all;
    group.m_Spectral = bOwnPlaces ? Place(kMorphSpectralX) : all;
    group.m_Formant = bOwnPlaces ? Place(kMorphFormantX) : all;
    // Sources without a zone for this note have no say in how fast and how high the others play
    bool aHeard[kQuasarSources], bAny = false;
    for (int s = 0; s < kQuasarSources; ++s) {
        aHeard[s] = members.m_aIn[s] && m_aZones[0][s].IsOn();
        bAny |= aHeard[s];
    }
    // If no member has a zone in the first layer, all members count, so that the weights aren't
    // shared out among nobody.
    for (WeightPair* const p : { &group.m_Envelope, &group.m_Pitch }) {
        p->m_Start.normalise(bAny ? aHeard : members.m_aIn);
        p->m_End.normalise(bAny ? aHeard : members.m_aIn);
    }
    processGroup(c, group);
}

WeightPair QuasarVoice::morphWeights(const Context& c, const MorphPlace& place, bool bCurved) const
{
    // A pad uses X and Y, a line uses X together with m_iLine. Both ends of the block get their
    // weights, so that a mix can move from one to the other. The curve needs both the caller's
    // wish and equal power in the block.
    const bool bPad = m_Morph.m_eMode == kMorphPad || m_Morph.m_eMode == kMorphElementsPad;
    const auto At = [&](float fX, float fY) {
        MorphWeights weights = bPad ? MorphWeights::onPad(fX, fY) : MorphWeights::onLine(fX, m_Morph.m_iLine);
        if (bCurved && c.m_Block.m_bEqualPowerXFade)
            weights.curve();
        return weights;
    };
    return { At(place.m_X.m_fStart, place.m_Y.m_fStart), At(place.m_X.m_fEnd, place.m_Y.m_fEnd) };
}

void QuasarVoice::processGroup(const Context& c, SourceGroup& group)
{
    // The first member stands for the group: meter, bus and routing are those of this source.
    const int iMaster = group.m_Members.m_iFirst;
    // The mark may be left from the source before. With it removed, a group that still waits
    // counts as silent for meter and followBus.
    m_uFilled &= ~(1u << kBusSum);
    const bool bPlays = prepareSources(c, group);
    if (bPlays) {
        // Has to follow prepareSources, which decides on m_bStereo. Clearing both sides in one go
        // relies on the right one lying directly behind the left one.
        std::fill_n(Left(kBusSum), group.m_bStereo ? 2 * kQuasarBlock : kQuasarBlock, 0.0f);
        if (c.m_Sound.m_bRecordings) {
            processFormants(c, group);
            processSpectral(c, group);
            processAdditive(c, group);
        }
        processAnalog(c, group);
        if (c.m_Sound.m_bRecordings)
            processGranular(c, group);
        // The filters work on the sum of the elements, so they come after the last of them and
        // before level and pan.
        filterSources(c, group);
        finishSources(c, group);
        m_uFilled |= 1u << kBusSum;
        m_uSounds |= 1u << iMaster;
    }
    // The fades of each member move on even while the group waits and adds no sound.
    for (int s = 0; s < kQuasarSources; ++s)
        if (group.m_Members.m_aIn[s])
            advanceZoneFades(s);

    const ValuePair send = renderMean(c, group.m_Members, group.m_Envelope, kSourceSend);
    meter(c, 2 + iMaster, kBusSum);
    followBus(c, iMaster, kBusSum);
    if (bPlays)
        routeSum(c.m_Sound.m_aSources[iMaster], send);
}

// Seconds until a source begins
static float WaitSeconds(float fControl, float fTempo)
{
    static constexpr float kBeats[] = { 32,       24,    16,     12,      8,        7,         6,         5,
                                        4,        3,     2,      1.5f,    1,        2 / 3.0f,  0.75f,     0.5f,
                                        1 / 3.0f, 0.25f, 0.125f, 0.0625f, 0.03125f, 0.015625f, 0.0078125f };
    if (fControl == 0.0f)
        return 0.0f;
    if (fControl == 1.0f)
        return 1e7f; // never
    // Higher controls mean longer waits, in 23 steps. A value of 0.5 gives the index int(11.5) =
    // 11, which is 1.5 beats, or 0.75 seconds at a tempo of 120. Holding the tempo at 1 or more
    // keeps the division from failing at 0.
    return kBeats[std::min(int((1.0f - fControl) * 22.0f + 0.5f), 22)] * 60.0f / std::max(fTempo, 1.0f);
}

bool QuasarVoice::prepareSources(const Context& c, SourceGroup& group)
{
    const SourceSet& members = group.m_Members;
    // A legacy morph weighs the pitch by the place of the envelope instead of its own.
    const WeightPair& pitchWeights = c.m_Sound.m_bLegacyMorph ? group.m_Envelope : group.m_Pitch;
    renderMean(c, members, group.m_Envelope, kSourcePan, m_aSourcePan);
    renderMean(c, members, pitchWeights, kSourceTuneFine, m_aFineTune);
    renderMean(c, members, pitchWeights, kSourceTuneCoarse, m_aCoarseTune);
    bool bRecordings = false;
    for (int s = 0; s < kQuasarSources; ++s)
        if (members.m_aIn[s]) {
            const VoiceSound::Source& source = c.m_Sound.m_aSources[s];
            render(c, s, kSourceVolume, m_aSourceLevels[s], true);
            const bool bCentred = source.m_bCentred && source.m_aControls[kVACount].m_fStill == 0.0f &&
                                  m_aSourceRenderers[s][kVACount].isSettledAt(0.0f);
            // One stereo member is enough to make the group stereo. A mono voice or a sound with
            // mono recordings rules that out, and a member in the centre whose kVACount rests at 0
            // doesn't ask for it.
            group.m_bStereo |= source.m_bStereo && !m_bMono && !c.m_Sound.m_bMonoRecordings && !bCentred;
            // Oscillators go to the centre by themselves within a block. Until then, the stages behind them still need
            // two sides
            if (m_dTime > 0.0 && !group.m_bStereo && !m_bMono && !group.m_bMorphed && !source.m_bNoise &&
                !source.HasRecording()) {
                const float* const pPans = m_Analog.lastPans(s);
                group.m_bStereo = (pPans && (!source.m_bStereo || pPans[0] != 0.5f)) ||
                                  ((m_uFiltered >> s & 1) && m_aSourceFilters[s].isStereo());
            }
            bRecordings |= source.HasRecording();
        }

    const float fWait = renderMean(c, members, group.m_Envelope, kSourceWait).m_fEnd;
    // Compared anew in each block, so a change of control or tempo during the wait moves the
    // start.
    const bool bBefore = m_dTime < double(WaitSeconds(fWait, c.m_Block.m_fTempo));
    const SourceMotion motion = bRecordings ? readMotion(c, group) : SourceMotion();
    group.m_bReverse = motion.m_bReverse;
    bool bAllPlay = true;
    for (int iLayer = 0; iLayer < (group.m_bMorphed ? 1 : m_iLayers); ++iLayer) {
        ActiveZone* const pZones = m_aZones[iLayer];
        bool bStarted = false; // a source that comes back joins the others
        // One member that has started takes the others along. If a wait of 2 seconds is raised to
        // 4 when the note is 2.5 seconds old, the layer plays on.
        for (int s = 0; s < kQuasarSources; ++s)
            bStarted |= members.m_aIn[s] && pZones[s].m_bStarted;
        // A source that plays isn't stopped by a longer wait
        const bool bWaits = bBefore && pZones[firstWithZone(members)].m_bWaits && !bStarted;
        for (int s = 0; s < kQuasarSources; ++s)
            if (members.m_aIn[s])
                pZones[s].m_bStarted = !bWaits;
        group.m_bBegins |= !bWaits && !bStarted;
        bAllPlay = bAllPlay && !bWaits;
        if (bRecordings && !bWaits)
            advanceRecordings(c, group, motion, iLayer);
    }
    if (bRecordings) {
        stepPlayheads(group);
        computeRecordingPitch(c, group);
    }
    return bAllPlay;
}

// A note as a source plays it
float QuasarVoice::sourceNote(const ActiveZone& zone, int iKeyTrack, int iPoint, float fTune) const
{
    // Mode 0 starts from the root key of the zone, 2 from m_aKey and the others from m_aBentKey.
    // Fine tuning reaches 1 semitone each way, coarse tuning 48: a coarse value of 0.625 adds 96 *
    // 0.125 = 12 semitones.
    const float fBase = iKeyTrack == 0   ? float(zone.m_iRootKey) + m_aTune[iPoint]
                        : iKeyTrack == 2 ? m_aKey[iPoint]
                                         : m_aBentKey[iPoint];
    return std::clamp(fBase + 2.0f * (m_aFineTune[iPoint] - 0.5f) + 96.0f * (m_aCoarseTune[iPoint] - 0.5f) + fTune,
                      0.0f, 127.0f);
}

// An element that was switched fades within a block; new notes have it or don't
ValuePair QuasarVoice::switchGain(const Context& c, int iSource, SourceElement eElement) const
{
    const ValuePair fade = c.m_Sound.m_aSources[iSource].m_aElementFades[eElement];
    return m_dTime > 0.0 ? fade : ValuePair{ fade.m_fEnd, fade.m_fEnd };
}

void QuasarVoice::mixZone(const Context& c, const SourceGroup& group, SourceElement eElement, const ActiveZone& zone,
                          bool bAlone, const SourceSet& members, const WeightPair& weights, ValuePair level,
                          ValuePair fade)
{
    // With bMix, the gains are applied within the scratch buffer and mixElement then adds it by
    // the weights. Otherwise the scratch buffer goes straight into the sum.
    const bool bMix = group.m_bMorphed && !c.m_Sound.m_bLegacyMorph;
    ValuePair gain = { 1.0f, 1.0f };
    float fPan = 0.5f;
    if (zone.IsOn()) {
        // Up to 12 dB
        const float fVolume = zone.m_pZone->getVolume(), fGain = 3.9810717f * fVolume * fVolume * fVolume;
        // A volume of 1 gives a gain of 3.98, and about 0.63 gives 1.
        gain = { fGain * zone.m_fKillGain, fGain * zone.m_fKillGain };
        // Ends where advanceZoneFades will leave m_fKillGain, so the next block goes on without a
        // jump. Both have to use the same killStep. The fade below is tied to m_fFadeStep in the
        // same way.
        if (zone.m_bKilled)
            gain.m_fEnd = fGain * std::max(zone.m_fKillGain - killStep(), 0.0f);
        if (!bMix && bAlone) {
            const float fXFade = zone.m_fXFade * zone.m_fXFade * zone.m_fXFade;
            gain = gain *
                   ValuePair{ fXFade * zone.m_fFade, fXFade * std::clamp(zone.m_fFade + zone.m_fFadeStep, 0.0f, 1.0f) };
        }
        fPan = zone.m_pZone->getPan();
    }
    if (bAlone)
        gain = gain * switchGain(c, members.m_iFirst, eElement);
    gain = gain * fade;
    float aLeft[kPoints], aRight[kPoints];
    // In a group that isn't stereo, the left side carries the sound and the pan of the zone is
    // left out.
    for (int k = 0; k < kPoints; ++k) {
        const float f = gain.At(k);
        aLeft[k] = group.m_bStereo ? f * PanGain(1.0f - fPan) : f;
        aRight[k] = f * PanGain(fPan);
    }
    const auto Add = [&](float* pIn, const float* pGains, float* pSum) {
        if (bMix)
            MulPoints(pIn, pGains, pIn);
        else
            MulAddPoints(pIn, pGains, pSum);
    };
    Add(Left(kBusScratch1), aLeft, Left(kBusSum));
    if (group.m_bStereo)
        Add(Right(kBusScratch1), aRight, Right(kBusSum));
    if (bMix)
        mixElement(members, weights, level, group.m_bStereo);
}

// Applies level and pan to the sum of the elements
void QuasarVoice::finishSources(const Context& c, const SourceGroup& group)
{
    const bool bLegacy = c.m_Sound.m_bLegacyMorph;
    const float fBoost = group.m_Members.m_iCount > 1 && c.m_Block.m_bEqualPowerXFade ? kLevelOfMany : 1.0f;
    float aLevels[kPoints];
    const float* const pVolume = m_aSourceLevels[group.m_Members.m_iFirst];
    const bool bMixed = group.m_bMorphed && !bLegacy; // the elements have been mixed by their sources' levels
    for (int k = 0; k < kPoints; ++k)
        aLevels[k] = fBoost * (bMixed ? 1.0f : LevelGain(bLegacy ? 1.0f : pVolume[k])) * group.m_Level.At(k);
    const SideGains gains(m_aSourcePan, aLevels, m_bMono, [](float f) { return f; });
    // The right side has to come first: without stereo it is made from the left one, which the
    // last line scales in place.
    if (!m_bMono)
        MulPoints(group.m_bStereo ? Right(kBusSum) : Left(kBusSum), gains.m_aRight, Right(kBusSum));
    MulPoints(Left(kBusSum), gains.m_aLeft, Left(kBusSum));
}

void QuasarVoice::routeSum(const VoiceSound::Source& source, ValuePair send)
{
    const ValuePair rest = { 1.0f - send.m_fStart, 1.0f - send.m_fEnd };
    // For one block the sound goes to both routings, with falling gains to the old one and rising
    // gains to the new one. A new note takes the new routing at once.
    if (source.m_iRouting != source.m_iOldRouting && m_dTime > 0.0) { // another routing takes over within a block
        routeSum(source.m_iOldRouting, rest * kFadesOut, send * kFadesOut);
        routeSum(source.m_iRouting, rest * kFadesIn, send * kFadesIn);
    } else {
        routeSum(source.m_iRouting, rest, send);
    }
}

// "F1/F2", "F1/FX A", "F2/FX A" … "F2/FX D"
void QuasarVoice::routeSum(int iRouting, ValuePair first, ValuePair second)
{
    // Routing 0 feeds both filters. Above it, odd numbers begin at filter 1 and even ones at
    // filter 2: routing 4 goes to filter 2 and, as (4 - 1) / 2 is 1, to the bus after kBusFxA.
    mix(kBusSum, iRouting == 0 || iRouting % 2 ? kBusFilter1 : kBusFilter2, first);
    mix(kBusSum, iRouting == 0 ? kBusFilter2 : kBusFxA + (iRouting - 1) / 2, second);
}
}
