/*
 * Owns a fixed pool of voices, hands out free ones, chooses which must end and runs the used ones
 * block by block. The pool in m_vVoices stays as built, while m_vUsedVoices points to the voices
 * handed out since, and nearly every search, count and kill goes through that list. Killing or
 * releasing only tells a voice to end: it stays listed until it no longer plays, and process() or
 * a full list then drops it. Arpeggiators get their status and patterns here as well, and they
 * reach the voices through the reference to this manager that they are given.
 */
#include "quasar/audio/engine/QuasarVoiceManager.h"
#include "quasar/ParamIDs.h"
#include "quasar/PresetInterface.h"
#include "quasar/ShellInterface.h"
#include "quasar/audio/engine/QuasarArpeggiator.h"
#include "quasar/audio/engine/SourceSettings.h"
#include "quasar/audio/engine/VoiceShared.h"
#include "quasar/audio/voice/QuasarVoice.h"
#include "quasar/audio/zones/KAZoneGroup.h"
#include <algorithm>

namespace QuasarAudioLib2 {

// With a limit of 32 there are 33 voices, and the scratch buffer has room for 33 as well, since
// all of them may be in use in the same block.
QuasarVoiceManager::QuasarVoiceManager(VoiceShared& shared, float fSampleRate)
    : m_iMaxVoices(shared.m_pShell->getMaxVoices()), m_Scratch(size_t(m_iMaxVoices + 1) * kVoiceScratch),
      m_aArpeggiators(new QuasarArpeggiator[kQuasarArps])
{
    // Both lists get their full size now. A voice is listed at most once, so push_back() in
    // allocateVoice() never has to ask for memory.
    m_vVoices.reserve(size_t(m_iMaxVoices + 1));
    m_vUsedVoices.reserve(size_t(m_iMaxVoices + 1));
    for (int i = 0; i <= m_iMaxVoices; ++i)
        m_vVoices.push_back(std::make_unique<QuasarVoice>(shared, fSampleRate));
    std::fill_n(m_aLastNotes, kQuasarArps, -1);
}

QuasarVoiceManager::~QuasarVoiceManager() = default;

QuasarArpeggiator& QuasarVoiceManager::arpeggiator(int iArp) { return m_aArpeggiators[iArp]; }

bool QuasarVoiceManager::hasKeys() const
{
    return !m_HeldNotes.empty() || !m_TransferredNotes.empty() ||
           std::any_of(&m_aArpeggiators[0], &m_aArpeggiators[kQuasarArps],
                       [](const QuasarArpeggiator& arp) { return !arp.notes().empty(); });
}

bool QuasarVoiceManager::holdsNotes() const
{
    return hasKeys() || countVoices([](const QuasarVoice& voice) { return voice.isGateOpen(); }) > 0;
}

void QuasarVoiceManager::reset(QuasarAudio* pAudio, float fSampleRate, QuasarPresetInterface* pPreset)
{
    // clearNotes() leaves the pedal, the last notes, the note speed and the step counters alone,
    // so that notes can be cleared without losing them. A full reset has to add these itself.
    clearNotes(pAudio, fSampleRate, pPreset);
    m_bSustain = false;
    std::fill_n(m_aLastNotes, kQuasarArps, -1);
    m_fNoteSpeed = 0.5f;
    for (auto& aSteps : m_aSteps)
        std::fill(std::begin(aSteps), std::end(aSteps), 0);
    for (int k = 0; k < kQuasarArps; ++k)
        m_aArpeggiators[k].reset();
}

void QuasarVoiceManager::clearNotes(QuasarAudio* pAudio, float fSampleRate, QuasarPresetInterface* pPreset)
{
    // These are only pointers: the voices belong to m_vVoices, and each of them is reset below,
    // used or not.
    m_vUsedVoices.clear();
    std::fill_n(m_auStrikes, std::size(m_auStrikes), uint8_t(0));
    m_HeldNotes.clear();
    m_TransferredNotes.clear();
    m_fPressure = 0.0f;
    for (const auto& pVoice : m_vVoices)
        pVoice->reset(pAudio, fSampleRate, pPreset);
    for (int k = 0; k < kQuasarArps; ++k)
        m_aArpeggiators[k].clearState();
    m_iNumUsedVoices = 0;
}

// Voices take up little memory until they play spectra or partials. Without this, the first chords would wait for
// memory from the system
void QuasarVoiceManager::prepareSpectra(QuasarPresetInterface& preset)
{
    const bool bPerSource = preset.isPerSourceVoiceMode();
    // Per source, the limits of the sources that qualify add up; otherwise the limit of the whole
    // instrument counts once, however many qualify. Limits of 4 and 6 give 10 voices, doubled to
    // 20, but never more than the pool has.
    const auto countNeeded = [&](auto plays) {
        int iVoices = 0;
        for (int s = 0; s < kQuasarSources; ++s)
            if (plays(s))
                iVoices = bPerSource ? iVoices + VoiceLimit(preset, s) : VoiceLimit(preset, -1);
        return std::min(2 * iVoices, int(m_vVoices.size())); // while a chord fades, the next one has voices of its own
    };
    const auto playsSpectra = [&](int s) { return preset.isSourceOn(s) && preset.isSpectralOn(s); };
    const auto playsPartials = [&](int s) { return preset.isSourceOn(s) && preset.isAdditiveOn(s); };
    // The voices at the front are prepared because allocateVoice() searches from the front and so
    // takes them first.
    for (int i = countNeeded(playsSpectra); i-- > 0;)
        m_vVoices[size_t(i)]->prepareSpectra();
    // The count covers all additive sources together, and each of these sources is prepared in
    // that many voices, because a voice from the front may get any of them.
    const int iAdditive = countNeeded(playsPartials);
    for (int s = 0; s < kQuasarSources; ++s)
        for (int i = playsPartials(s) ? iAdditive : 0; i-- > 0;)
            m_vVoices[size_t(i)]->preparePartials(s);
}

void QuasarVoiceManager::dropFinishedVoices()
{
    // The others keep their order, which usedVoices() promises to be that of allocation.
    std::erase_if(m_vUsedVoices, [](const QuasarVoice* p) { return !p->isPlaying(); });
}

// Answers the first voice that neither plays nor is listed. A voice that was handed out but not
// started is dropped by the next process(), so a caller whose start fails need not give it back.
QuasarVoice* QuasarVoiceManager::allocateVoice()
{
    if (m_vUsedVoices.size() == m_vVoices.size())
        dropFinishedVoices();
    // Not playing isn't enough: a voice may be listed and not started yet, or finished and not
    // dropped yet. Listed twice, it would be processed twice in a block.
    for (const auto& pVoice : m_vVoices) {
        if (pVoice->isPlaying() ||
            std::find(m_vUsedVoices.begin(), m_vUsedVoices.end(), pVoice.get()) != m_vUsedVoices.end())
            continue;
        m_vUsedVoices.push_back(pVoice.get());
        return pVoice.get();
    }
    return nullptr;
}

int QuasarVoiceManager::findVoiceToKill(VoicePriorityType ePriority, int iSource, int iContext,
                                        const KAZoneGroup* pGroup) const
{
    // Released voices go first, the oldest of them; then the one that priority wants least. The larger, the sooner.
    int iFound = -1;
    // The score of the best candidate so far. It only compares with scores of the same kind, held
    // or released, because a score may be a time or a note.
    float fFound = 0.0f;
    bool bFoundReleased = false;
    for (size_t i = 0; i < m_vUsedVoices.size(); ++i) {
        const QuasarVoice& voice = *m_vUsedVoices[i];
        // Killed voices are passed over: they are ending already, and callers that kill in a loop
        // need another voice each time.
        if (!voice.isPlaying() || voice.isKilled() || (iSource != -2 && voice.getSource() != iSource) ||
            (iContext != -1 && voice.getContext() != iContext) || (pGroup && !voice.hasActiveZoneWithinGroup(pGroup)))
            continue;
        // A voice that gives way counts as released even while its key is down.
        const bool bReleased = !voice.isKeyDown() || voice.givesWay();
        // Time grows while a voice plays, so the largest is the oldest. Released voices keep this
        // score whatever the priority.
        float f = voice.getTime();
        // With priority for the lowest, held notes 60 and 64 score 60 and 64, so 64 goes; for the
        // highest they score -60 and -64, so 60 goes. With any other number, held voices are never
        // chosen.
        if (!bReleased)
            switch (ePriority) {
            case kPriorityNewest: break;
            case kPriorityOldest: f = -f; break;
            case kPriorityLowest: f = float(voice.getNote()); break;
            case kPriorityHighest: f = -float(voice.getNote()); break;
            default: continue;
            }
        // A released voice replaces a held one whatever their scores, and never the reverse.
        // Within one kind the larger score wins, and among equals the one allocated first.
        if (iFound == -1 || (bReleased && !bFoundReleased) || (bReleased == bFoundReleased && f > fFound)) {
            iFound = int(i);
            fFound = f;
            bFoundReleased = bReleased;
        }
    }
    return iFound;
}

void QuasarVoiceManager::killAllVoices()
{
    for (QuasarVoice* pVoice : m_vUsedVoices)
        pVoice->kill();
}

// Has to run while the transferred notes are still listed. It compares the original key, not the
// note that sounds, since the two can differ.
void QuasarVoiceManager::killTransferredVoices()
{
    for (QuasarVoice* pVoice : m_vUsedVoices)
        for (const HeldNote& note : m_TransferredNotes)
            if (pVoice->getOriginalKey() == note.m_iNote)
                pVoice->kill();
}

void QuasarVoiceManager::killVoicesOfContext(int iContext)
{
    for (QuasarVoice* pVoice : m_vUsedVoices)
        if (pVoice->getContext() == iContext)
            pVoice->kill();
}

void QuasarVoiceManager::releaseVoicesOfContext(const EngineBlock& block, int iContext, int iOffset)
{
    for (QuasarVoice* pVoice : m_vUsedVoices)
        if (pVoice->getContext() == iContext)
            pVoice->noteOff(block, iOffset);
}

bool QuasarVoiceManager::killNVoices(int iCount, VoicePriorityType ePriority)
{
    // Each kill takes its voice out of the next search, so every round finds another. If the
    // candidates run out, those killed so far stay killed.
    for (; iCount > 0; --iCount) {
        const int i = findVoiceToKill(ePriority, -2, -1, nullptr);
        if (i == -1)
            return false;
        m_vUsedVoices[size_t(i)]->kill();
    }
    return true;
}

bool QuasarVoiceManager::killVoicesToN(int iCount, VoicePriorityType ePriority)
{
    // Voices that are fading after a kill don't count. With 10 playing, 2 of them killed, and a
    // limit of 6, 8 count and 2 more are killed.
    const int iSounding = countVoices([](const QuasarVoice& voice) { return !voice.isKilled(); });
    return iSounding > iCount && killNVoices(iSounding - iCount, ePriority);
}

void QuasarVoiceManager::allSoundOff()
{
    for (int k = 0; k < kQuasarArps; ++k)
        m_aArpeggiators[k].clearNotes();
    std::fill_n(m_auStrikes, std::size(m_auStrikes), uint8_t(0));
    m_HeldNotes.clear();
    killAllVoices();
}

// Asks only about voices that play, as the list may still hold finished ones.
template <class F> int QuasarVoiceManager::countVoices(F&& counts) const
{
    return int(std::count_if(m_vUsedVoices.begin(), m_vUsedVoices.end(),
                             [&](const QuasarVoice* p) { return p->isPlaying() && counts(*p); }));
}

template <class F> QuasarVoice* QuasarVoiceManager::newestVoice(F&& counts) const
{
    QuasarVoice* pNewest = nullptr;
    // The shortest time is the newest; of voices with equal times, the one allocated first wins.
    for (QuasarVoice* pVoice : m_vUsedVoices)
        if (pVoice->isPlaying() && counts(*pVoice) && (!pNewest || pVoice->getTime() < pNewest->getTime()))
            pNewest = pVoice;
    return pNewest;
}

QuasarVoice* QuasarVoiceManager::getNewestVoice() const
{
    return newestVoice([](const QuasarVoice&) { return true; });
}

QuasarVoice* QuasarVoiceManager::getNewestVoiceForSource(int iSource) const
{
    return newestVoice([=](const QuasarVoice& voice) { return voice.getSource() == iSource; });
}

QuasarVoice* QuasarVoiceManager::getNewestVoicePrioritisingSource(int iSource) const
{
    // An arpeggiator's number is the source + 1 and its context one more. Source B is 1, so its
    // arpeggiator is 2 and its context 3.
    QuasarVoice* const pVoice = iSource == -1 ? nullptr : newestVoice([=](const QuasarVoice& voice) {
        return voice.getSource() == iSource || voice.getContext() == iSource + 2; // of the source's arpeggiator
    });
    return pVoice ? pVoice : getNewestVoice();
}

bool QuasarVoiceManager::hasVoiceOnChannel(int iChannel) const
{
    const auto plays = [=](const QuasarVoice& voice) { return voice.isKeyDown() && voice.getChannel() == iChannel; };
    return countVoices(plays) > 0;
}

void QuasarVoiceManager::updateDisplayedVoices(const EngineBlock& block)
{
    // Entries that stay null match no voice, so while nothing is shown, each voice is told that it
    // isn't displayed.
    const QuasarVoice* apShown[kQuasarSources] = {};
    if (block.m_bShown && !block.m_bPerSource)
        apShown[0] = getNewestVoice();
    for (int s = 0; block.m_bShown && block.m_bPerSource && s < kQuasarSources; ++s)
        apShown[s] = getNewestVoiceForSource(s);
    for (QuasarVoice* pVoice : m_vUsedVoices)
        pVoice->setDisplayed(std::find(std::begin(apShown), std::end(apShown), pVoice) != std::end(apShown));
}

int QuasarVoiceManager::getMaxNumUsedVoices(bool bReset)
{
    if (!bReset)
        return m_iMaxNumUsedVoices;
    m_iMaxNumUsedVoices = 0;
    return 0;
}

float QuasarVoiceManager::getSignalLevel(int iIndex) const
{
    float fLevel = 0.0f;
    for (const QuasarVoice* pVoice : m_vUsedVoices)
        if (pVoice->isPlaying())
            fLevel = std::max(fLevel, pVoice->getSignalLevel(iIndex));
    return fLevel;
}

void QuasarVoiceManager::updateArpStatus(const EngineBlock& block, bool bSuppressEvents)
{
    const bool bPerSource = block.m_Preset.getIntParamValue(kArpSourc) != 0; // else one runs for all sources
    // Per source, numbers 1 to 4 run, else number 0 alone. One that is still on though it no
    // longer should run gets a full update with bRuns false; the rest just stay off.
    for (int k = 0; k < kQuasarArps; ++k)
        if (const bool bRuns = bPerSource == (k != 0); bRuns || m_aArpeggiators[k].isOn())
            m_aArpeggiators[k].updateArpStatus(k, block, bRuns, bSuppressEvents);
        else
            m_aArpeggiators[k].stayOff();
}

void QuasarVoiceManager::processArp(const EngineBlock& block)
{
    // Patterns are modulators, too, so they run without keys. In silence they may rest: the next key starts them, or
    // the song tells where they are
    const bool bPerSource = block.m_Preset.getIntParamValue(kArpSourc) != 0;
    const bool bRests = block.m_bSilent && !hasKeys();
    // The flag serves as a number here: k goes from 1 to 4 per source, else it is 0 only.
    for (int k = bPerSource; k <= (bPerSource ? kQuasarSources : 0); ++k)
        if (bRests)
            m_aArpeggiators[k].restPatterns();
        else
            m_aArpeggiators[k].advanceArpSequencers(k, block, *this);

    if (std::all_of(&m_aArpeggiators[0], &m_aArpeggiators[kQuasarArps], [](const auto& arp) { return arp.rests(); }))
        return;

    // Number 0 serves the sources that have none of their own
    bool aSources[kQuasarSources];
    // Each source thus belongs to one arpeggiator at most: to its own when that is on, else to
    // number 0.
    for (int s = 0; s < kQuasarSources; ++s)
        aSources[s] = !m_aArpeggiators[s + 1].isOn();
    m_aArpeggiators[0].process(0, block, *this, aSources);
    for (int k = 1; k < kQuasarArps; ++k) {
        for (int s = 0; s < kQuasarSources; ++s)
            aSources[s] = s == k - 1;
        m_aArpeggiators[k].process(k, block, *this, aSources);
    }
}

// Groups of zones may limit how many of them sound. Only the surplus zones end, not their voices
void QuasarVoiceManager::limitZoneGroups(const EngineBlock& block)
{
    struct GroupCount
    {
        const KAZoneGroup* m_pGroup;
        int m_iZones;
    };
    TBoundedList<GroupCount, 256> groups;
    for (const QuasarVoice* pVoice : m_vUsedVoices) {
        if (pVoice->isKilled())
            continue; // its zones are on their way out
        // A group counts once for each entry it has here, so one voice can add several zones to
        // it.
        const KAZoneGroup* aGroups[QuasarVoice::kMaxActiveZones];
        const int iZones = pVoice->getActiveGroupsWithPoly(aGroups);
        for (int i = 0; i < iZones; ++i) {
            const auto p = std::find_if(groups.begin(), groups.end(),
                                        [&](const GroupCount& count) { return count.m_pGroup == aGroups[i]; });
            if (p != groups.end())
                ++p->m_iZones;
            else
                groups.push_back({ aGroups[i], 1 });
        }
    }
    for (const GroupCount& count : groups) {
        const int iSlot = block.m_bPerSource ? count.m_pGroup->m_iSource + 1 : 0;
        const auto ePriority = VoicePriorityType(block.m_Preset.getIntParamValue(kPriority + iSlot));
        // With 5 zones and a polyphony of 3 this runs twice. Each search asks for a voice with an
        // active zone in the group, so it relies on the zones ended before no longer being active.
        for (int iZones = count.m_iZones; iZones > count.m_pGroup->m_iPolyphony; --iZones) {
            const int i = findVoiceToKill(ePriority, -2, -1, count.m_pGroup);
            if (i == -1)
                break;
            m_vUsedVoices[size_t(i)]->killVoiceZoneWithinGroup(count.m_pGroup);
        }
    }
}

void QuasarVoiceManager::process(const EngineBlock& block)
{
    // Comes first, so that finished voices neither count as used nor take up scratch memory.
    dropFinishedVoices();
    const int iVoices = int(m_vUsedVoices.size());
    m_iNumUsedVoices = iVoices;
    if (iVoices > m_iMaxNumUsedVoices)
        m_iMaxNumUsedVoices = iVoices;
    // Before the early return, so that a polyphony of zero is published, too.
    publishPolyphony(block);
    if (!iVoices)
        return;
    limitZoneGroups(block);
    updateDisplayedVoices(block);

    // Each stage runs for all voices before the next one begins.
    QuasarVoice::processSources(block, m_vUsedVoices.data(), iVoices, m_Scratch.data());
    QuasarVoice::processMainFilters(block, m_vUsedVoices.data(), iVoices);
    for (QuasarVoice* pVoice : m_vUsedVoices)
        pVoice->processOutput(block);

    // Follows the loop because it copies values between voices: each has to be through with the
    // block.
    propagateEnvFollowerModValuesToAllVoices(block.m_Preset, block.m_Preset.getIntParamValue(kEfNum),
                                             block.m_ppModValues[kModEnvFollower]);
}

// Voices that one note has started share the values of followers: they come from the voice that plays the followed
// source. Main filters are each voice's own; inputs outside of voices are the same for all
void QuasarVoiceManager::propagateEnvFollowerModValuesToAllVoices(QuasarPresetInterface& preset, int iCount,
                                                                  const float* pValues)
{
    constexpr int kOutsideVoices = 6; // inputs from here on
    for (int k = 0; k < iCount; ++k) {
        if (!preset.isEnvFollowerInUse(k))
            continue;
        // Each follower has kQuasarBlockPoints values in a row, so follower 2 starts at twice that
        // number.
        const int iFirst = k * kQuasarBlockPoints;
        // -1 means that no particular source is followed: any voice of the same note will do.
        const int iHeard = preset.getEnvFollowerType(k) == kModEnvFollower ? preset.getEnvFollowerSource(k) : -1;
        // Main filters, so each voice keeps the values it has.
        if (iHeard >= kQuasarSources && iHeard < kOutsideVoices)
            continue;
        for (QuasarVoice* const pVoice : m_vUsedVoices) {
            const float* pFrom = pValues + iFirst;
            if (iHeard < kOutsideVoices) {
                // Voices of one note are known by equal note and equal time. One whose source is
                // below 0 plays for the whole instrument and fits any followed source. The search
                // runs backwards, so the voice allocated last wins.
                const auto p = std::find_if(m_vUsedVoices.rbegin(), m_vUsedVoices.rend(), [&](QuasarVoice* p) {
                    return p->getNote() == pVoice->getNote() && p->getTime() == pVoice->getTime() &&
                           (iHeard < 0 || p->getSource() < 0 || p->getSource() == iHeard);
                });
                // Only possible when a source is followed, as otherwise a voice at least finds
                // itself.
                if (p == m_vUsedVoices.rend()) {
                    pVoice->letFollowerGo(k);
                    continue;
                }
                pFrom = (*p)->getModValues(kModEnvFollower) + iFirst;
            }
            std::copy_n(pFrom, kQuasarBlockPoints, pVoice->getModValues(kModEnvFollower) + iFirst);
        }
    }
}

// Adds to what pOut holds already, so the caller decides what the sum starts from. Only this
// follower's points are touched.
void QuasarVoiceManager::computeGlobalEnvFollowerModValues(QuasarPresetInterface& preset, int iSource, int iFollower,
                                                           float* pOut)
{
    float* const pPoints = pOut + iFollower * kQuasarBlockPoints;
    const bool bOfSource = iSource < kQuasarSources; // else a main filter, which all voices have
    for (QuasarVoice* pVoice : m_vUsedVoices) {
        const int iVoiceSource = pVoice->getSource();
        // A voice for the whole instrument counts for a source only while that source is on.
        if (!pVoice->isPlaying() ||
            (bOfSource && iVoiceSource != iSource && !(iVoiceSource == -1 && preset.isSourceOn(iSource))))
            continue;
        const float* const pVoicePoints = pVoice->getModValues(kModEnvFollower) + iFollower * kQuasarBlockPoints;
        for (int k = 0; k < kQuasarBlockPoints; ++k)
            pPoints[k] += pVoicePoints[k];
    }
    // Clamped after the sum, not per voice: 0.4 and 0.8 add up to 1.2 and give 1.
    for (int k = 0; k < kQuasarBlockPoints; ++k)
        pPoints[k] = std::clamp(pPoints[k], 0.0f, 1.0f);
}
}
