#include "platform/AudioContainer.h"
#include "platform/Collections.h"
#include "quasar/ParamIDs.h"
#include "quasar/preset/QuasarPreset.h"
#include "quasar/preset/legacy/OldPresets.h"
#include "quasar/preset/text/QuasarPresetSummary.h"
#include "quasar/preset/text/QuasarSettingsLoader.h"
#include "quasar/shell/Quasar2Shell.h"
#include <cstring>

using namespace QuasarParams;

static constexpr long kFaderRange = 10000;

// Projects of earlier releases number automated parameters without gaps. Which ones they knew depends on the release,
// and in the first one on the preset, too.

// Answers how many of them a project may have automated. Those behind are only known by their numbers
int Quasar2Shell::buildLegacyAutomationMap(AutomationMapping eMapping, bool bPerSourceVoice, bool bArpSource)
{
    constexpr int kArpControls = (kSAArpLat - kSAArpCur) / kQuasarArps + 1;
    const bool bFirst = eMapping == kAutomationPlain;
    std::vector<int>& v = m_vOldAutomation;
    const auto add = [&v](int idFirst, int idLast) {
        for (int id = idFirst; id <= idLast; ++id)
            v.push_back(id);
    };
    const auto addArps = [&](int iFirst, int iLast) { // 0 is that of all sources
        for (int k = 0; k < kArpControls; ++k)
            add(kSAArpCur + k * kQuasarArps + iFirst, kSAArpCur + k * kQuasarArps + iLast);
    };
    v.clear();
    if (eMapping == kAutomationUnknown) {
        add(0, 416);
        return int(v.size());
    }
    add(0, kRemixY); // 0 is none
    add(kAAmp, kDAdNOsc);
    add(kASpVol, kDSpVol);
    add(kASpHp, kDF3Res);
    add(kAVAVol, kDPCorSp);
    add(kASpEP1, kDWait);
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
    const int iCount = int(v.size());
    if (!bFirst)
        add(kMidiMonoMode, kMidiMonoPitchbendRange);
    v.insert(v.end(), { kIsArpeggiated, kIsLayered, kRemixCellNames });
    if (!bFirst)
        add(kMIDICtrlA, kMIDICtrlD);
    return iCount;
}

int Quasar2Shell::convertLegacyAutomationIndex(long lIndex) const
{
    return lIndex >= 0 && size_t(lIndex) < m_vOldAutomation.size() ? m_vOldAutomation[size_t(lIndex)] : -1;
}

bool Quasar2Shell::CheckCompatibility(void const* pBlob, long lSize, std::vector<TConvertAutoParam>* pConversions)
{
    char const* pText = static_cast<char const*>(pBlob);
    if (!pText)
        return false;
    if (lSize < 0)
        lSize = long(strnlen(pText, 1 << 20));
    const auto pList = KolxAdopt(isPropertyList(pText, lSize)); // of another host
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
    if (!pConversions)
        return true;
    m_iAutomation = kTodaysAutomation;
    m_bUpWasDown = false;
    if (text.getVersion() > kPresetVersion)
        return true;
    m_bUpWasDown = text.getVersion() < 155;
    if (m_bUpWasDown)
        for (const long i : { kXyPad1y, kXyPad2y, kRemixY })
            pConversions->push_back({ i, kFaderRange });
    QuasarPresetSummary summary;
    summary.load(text);
    m_iAutomation = std::clamp(summary.presetMilestone, 0, int(kTodaysAutomation));
    if (m_iAutomation <= kOldNumbers) {
        const int iCount = buildLegacyAutomationMap(AutomationMapping(m_iAutomation), summary.perSourceVoices > 0,
                                                    summary.arpSource != 0);
        for (long i = kDelLRate; i < iCount; ++i) // performance controls have kept their numbers
            pConversions->push_back({ i, kFaderRange });
    } else if (m_iAutomation == kOldLoopEnds) {
        m_vOldAutomation.clear();
        for (long i = kAStrtch; i <= kDStrtch; ++i)
            pConversions->push_back({ i, kFaderRange });
    }
    return true;
}

// What old presets had upside down; they are loaded the right way up
static bool IsTurned(QuasarSharedLib2::QuasarPreset& preset, long id)
{
    switch (id) {
    case kXyPad1y:
    case kXyPad2y: return QuasarSharedLib2::movesMorphingUp(preset, int(id) - kContrl1);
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

bool Quasar2Shell::OnConvertLegacyAutomation(std::vector<TConvertAutoEvent>& vIn, std::vector<TConvertAutoEvent>& vOut,
                                             void const*, long)
{
    for (TConvertAutoEvent event : vIn) {
        if (event.flags & 1)
            continue;
        if (m_iAutomation <= kOldNumbers)
            event.index = convertLegacyAutomationIndex(event.index);
        if (const long s = event.index - kAStrtch;
            m_iAutomation <= kOldLoopEnds && s >= 0 && s < kQuasarSources && m_pPreset) {
            // The speed was the end of some loops
            const int iLoop = m_pPreset->getSourceLoopMode(int(s));
            if (iLoop == kLoopStartEnd || iLoop == kLoopStartLength)
                event.index = kAEnd + int(s);
        }
        if (m_bUpWasDown && m_pPreset && IsTurned(*m_pPreset, event.index))
            event.position = kFaderRange - event.position;
        vOut.push_back(event);
    }
    return true;
}
