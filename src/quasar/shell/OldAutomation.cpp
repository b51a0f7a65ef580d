/*
 * Translates the automation of older projects to today's parameter numbers and values.
 * CheckCompatibility reads a saved setting, keeps its song version and its way of numbering in the
 * shell, and lists the parameters whose events need a conversion. For gapless numbering it has
 * buildLegacyAutomationMap fill m_vOldAutomation. ConvertLegacyAutomation rewrites events from
 * this state, so it has to run after CheckCompatibility for the same setting. Some of its choices
 * also depend on what m_pPreset uses, so the preset of that setting should be there by then.
 */
#include "platform/AudioContainer.h"
#include "platform/Collections.h"
#include "quasar/ParamIDs.h"
#include "quasar/preset/QuasarPreset.h"
#include "quasar/preset/legacy/OldPresets.h"
#include "quasar/preset/text/LegacyNames.h"
#include "quasar/preset/text/QuasarPresetSummary.h"
#include "quasar/preset/text/QuasarSettingsLoader.h"
#include "quasar/shell/Quasar2Shell.h"
#include <cstring>

inline namespace vxdsp {

using namespace QuasarParams;

static constexpr long kFaderRange = 10000;

// Projects of earlier releases number automated parameters without gaps. Which ones they knew depends on the release,
// and in the first one on the preset, too.

// Answers how many of the parameters in m_vOldAutomation a project may have automated. The ones behind are only known
// by their numbers
int Quasar2Shell::buildLegacyAutomationMap(AutomationMapping eMapping, bool bPerSourceVoice, bool bArpSource)
{
    constexpr int kArpControls = (kSAArpLat - kSAArpCur) / kQuasarArps + 1;
    const bool bFirst = eMapping == kAutomationPlain;
    std::vector<int>& v = m_vOldAutomation;
    // Both ends are included. An entry's place in the vector is the old number, so the order of
    // the calls below is the format itself: moving one shifts whatever follows.
    const auto add = [&v](int idFirst, int idLast) {
        for (int id = idFirst; id <= idLast; ++id)
            v.push_back(id);
    };
    // Each control has kQuasarArps neighbouring ids, one for each arpeggiator, so (1,
    // kQuasarSources) adds the sources' ids control by control.
    const auto addArps = [&](int iFirst, int iLast) { // 0: the arpeggiator of all sources
        for (int k = 0; k < kArpControls; ++k)
            add(kSAArpCur + k * kQuasarArps + iFirst, kSAArpCur + k * kQuasarArps + iLast);
    };
    v.clear();
    // Here old and new numbers are the same: 417 entries, 0 to 416.
    if (eMapping == kAutomationUnknown) {
        add(0, 416);
        return int(v.size());
    }
    add(0, kRemixY); // 0 is no parameter
    add(kAAmp, kDAdNOsc);
    add(kASpVol, kDSpVol);
    add(kASpHp, kDF3Res);
    add(kAVAVol, kDPCorSp);
    add(kASpEP1, kDWait);
    // The first numbering has either the four portamentos of the sources or the common one further
    // down, depending on the preset. Later ones have both. The arpeggiators follow the same
    // pattern.
    if (!bFirst || bPerSourceVoice)
        add(kS1Porta, kS4Porta);
    add(kMorAllX, kMorFiltY);
    add(kMorPtchX, kMorPtchY);
    add(kF1Cut, kTuneFine);
    if (!bFirst || !bPerSourceVoice)
        v.push_back(kPorto);
    v.push_back(kVolume);
    add(kLfo1Rate, kSeq16Relse);
    if (!bFirst || !bArpSource)
        addArps(0, 0);
    if (!bFirst || bArpSource)
        addArps(1, kQuasarSources);
    add(kEfxMastA, kEfxMastD);
    add(kEffectParams, kEffectParams + kQuasarRackParams - 1);
    v.push_back(kRemxRate);
    if (bFirst)
        add(kMidiMonoMode, kMidiMonoPitchbendRange);
    // For later numberings the MIDI mono parameters come behind this count: an event with their
    // number can still be translated, but they aren't announced as automated.
    const int iCount = int(v.size());
    if (!bFirst)
        add(kMidiMonoMode, kMidiMonoPitchbendRange);
    v.insert(v.end(), { kIsArpeggiated, kIsLayered, kRemixCellNames });
    if (!bFirst)
        add(kMIDICtrlA, kMIDICtrlD);
    return iCount;
}

// A number outside the map gives -1, which none of the range tests in ConvertLegacyAutomation
// accepts.
int Quasar2Shell::convertLegacyAutomationIndex(long lIndex) const
{
    return lIndex >= 0 && size_t(lIndex) < m_vOldAutomation.size() ? m_vOldAutomation[size_t(lIndex)] : -1;
}

// Parameters of elements that other elements have replaced. The table has source A's; B's to D's come right behind them
static constexpr struct
{
    // m_iMade is source A's bit in m_uOtherElements; it is shifted left by 1 to 3 for B to D.
    // m_fScale multiplies the position, with kFaderRange as the limit: at 8.0, 1000 becomes 8000
    // and 2000 becomes 10000.
    int m_iFrom, m_iTo, m_iMade;
    float m_fScale;
} kOtherElements[] = {
    { kAAdVol, kAVAVol, QuasarSharedLib2::kMadeAnalog, 0.7372f }, // the same level
    { kAAdSym, kAVASym, QuasarSharedLib2::kMadeAnalog, 1.0f },
    { kAAdNOsc, kAVANOsc, QuasarSharedLib2::kMadeAnalog, 8.0f },
    { kAAdEP1 + 4 * kQuasarSources, kAVAUnis, QuasarSharedLib2::kMadeAnalog, 1.0f }, // from version 126 on
    { kASpVol, kANsVol, QuasarSharedLib2::kMadeNoise, 1.0f },
    { kASpHp, kANsHp, QuasarSharedLib2::kMadeNoise, 1.0f },
    { kASpLp, kANsLp, QuasarSharedLib2::kMadeNoise, 1.0f },
};

bool Quasar2Shell::CheckCompatibility(void const* pBlob, long lSize, std::vector<TConvertAutoParam>* pConversions)
{
    char const* pText = static_cast<char const*>(pBlob);
    if (!pText)
        return false;
    // A negative size means that the length isn't known. The search for the closing zero ends
    // after 1 MiB.
    if (lSize < 0)
        lSize = long(strnlen(pText, 1 << 20));
    // Has to stay in scope to the end, because pText may point into data taken from this list.
    const auto pList = KolxAdopt(isPropertyList(pText, lSize)); // from another host
    if (auto const* const pWrapper = KolxCast<__KolxDictionary>(pList.Get());
        pWrapper && uint32_t(LongFromKolxNumber(pWrapper->Get("manufacturer"))) == FourCC("KesA") &&
        uint32_t(LongFromKolxNumber(pWrapper->Get("subtype"))) == FourCC("KeC2"))
        if (__KolxData const* const pInner = SettingIn(*pWrapper)) {
            pText = static_cast<char const*>(pInner->Bytes());
            lSize = pInner->Length();
        }

    using namespace QuasarSharedLib2;
    QuasarSettingsLoader text(pText, size_t(lSize));
    if (text.hasError() || (text.getHeader() != kSectionQuasarPreset && text.getHeader() != kSectionQuickQuasarPreset))
        return false;
    // Without a list the question is just whether the setting can be read. The state of an earlier
    // check stays untouched.
    if (!pConversions)
        return true;
    // Set before the version test, so that a setting from a newer release leaves with today's
    // numbering and an empty list.
    m_iAutomation = kTodaysAutomation;
    m_iSongVersion = text.getVersion();
    if (text.getVersion() > kPresetVersion)
        return true;
    for (long i = kContrl1; performControlPlaces(m_iSongVersion) && i < kXyPad1x; ++i)
        pConversions->push_back({ i, kFaderRange });
    if (m_iSongVersion < 155)
        for (const long i : { kXyPad1y, kXyPad2y, kRemixY })
            pConversions->push_back({ i, kFaderRange });
    QuasarPresetSummary summary;
    summary.load(text);
    // A milestone above the known ones counts as today's, a negative one as the first.
    m_iAutomation = std::clamp(summary.presetMilestone, 0, int(kTodaysAutomation));
    if (m_iAutomation <= kOldNumbers) {
        const int iCount = buildLegacyAutomationMap(AutomationMapping(m_iAutomation), summary.perSourceVoices > 0,
                                                    summary.arpSource != 0);
        // These are old numbers, as the host knows them. The lists further down hold today's ids,
        // so they are left out for old numberings.
        for (long i = kDelLRate; i < iCount; ++i) // the parameters before have kept their numbers
            pConversions->push_back({ i, kFaderRange });
    } else if (m_iAutomation == kOldLoopEnds) {
        m_vOldAutomation.clear();
        for (long i = kAStrtch; i <= kDStrtch; ++i)
            pConversions->push_back({ i, kFaderRange });
    }
    if (m_iAutomation > kOldNumbers && m_iSongVersion < 162)
        for (const auto& moved : kOtherElements)
            for (int s = 0; s < kQuasarSources; ++s)
                pConversions->push_back({ moved.m_iFrom + s, kFaderRange });
    if (m_iAutomation > kOldNumbers && m_iSongVersion < 164)
        for (const long i : { kMorGranX, kMorGranY })
            pConversions->push_back({ i, kFaderRange });
    return true;
}

// Parameters whose values old presets store upside down; loading turns them
static bool IsTurned(QuasarSharedLib2::QuasarPreset* pPreset, long id)
{
    switch (id) {
    case kXyPad1y:
    // Whether these two are turned depends on the preset. Without one they stay as they are.
    case kXyPad2y: return pPreset && QuasarSharedLib2::movesMorphingUp(*pPreset, int(id) - kContrl1);
    case kRemixY:
    case kMorAllY:
    case kMorTimeY:
    case kMorAddY:
    case kMorSpecY:
    case kMorFiltY:
    case kMorPtchY: return true;
    default: return false;
    }
}

// The steps build on one another: first today's number, then the moves between parameters, and the
// value is turned last.
bool Quasar2Shell::ConvertLegacyAutomation(std::vector<TConvertAutoEvent>& vIn, std::vector<TConvertAutoEvent>& vOut,
                                           void const*, long)
{
    for (TConvertAutoEvent event : vIn) {
        // Events with this bit are dropped, so vOut can be shorter than vIn.
        if (event.flags & 1)
            continue;
        if (m_iAutomation <= kOldNumbers)
            event.index = convertLegacyAutomationIndex(event.index);
        if (int const* const pPlaces = QuasarSharedLib2::performControlPlaces(m_iSongVersion);
            pPlaces && event.index >= kContrl1 && event.index < kXyPad1x)
            event.index = kContrl1 + pPlaces[event.index - kContrl1];
        for (const auto& moved : kOtherElements)
            if (const long s = event.index - moved.m_iFrom; s >= 0 && s < kQuasarSources && m_pPreset &&
                                                            m_pPreset->m_uOtherElements & (moved.m_iMade << s) &&
                                                            (moved.m_iTo != kAVAUnis || m_iSongVersion >= 126)) {
                event.index = moved.m_iTo + s;
                event.position = std::min(std::lround(float(event.position) * moved.m_fScale), kFaderRange);
                // One move for an event is enough; the new number isn't looked up again.
                break;
            }
        if (const long s = event.index - kAGrVol; // samplers used the volume of grains
            m_iSongVersion < 116 && s >= 0 && s < kQuasarSources && m_pPreset && m_pPreset->isSamplerOn(int(s)))
            event.index = kASampVl + int(s);
        if ((event.index == kMorGranX || event.index == kMorGranY) && m_iSongVersion < 164 && m_pPreset &&
            QuasarSharedLib2::morphsGrains(*m_pPreset))
            event.index += kMorSpecX - kMorGranX; // they morph with spectra now
        if (const long s = event.index - kAStrtch;
            m_iAutomation <= kOldLoopEnds && s >= 0 && s < kQuasarSources && m_pPreset) {
            // The speed was the end of some loops
            const int iLoop = m_pPreset->getSourceLoopMode(int(s));
            if (iLoop == kLoopStartEnd || iLoop == kLoopStartLength)
                event.index = kAEnd + int(s);
        }
        // Must follow the move of grains to spectra: an event that went from kMorGranY to
        // kMorSpecY is turned, while one still at kMorGranY isn't. 2500 becomes 7500.
        if (m_iSongVersion < 155 && IsTurned(m_pPreset.get(), event.index))
            event.position = kFaderRange - event.position;
        vOut.push_back(event);
    }
    return true;
}
}
