/*
 * Scans the text of a preset once, line by line, and fills a QuasarPresetSummary without building
 * the preset. load() takes its first flags from the text's header, then follows the section lines
 * to know which source or tag entry the next keys belong to. Most keys are offered to the preset's
 * own tables, then to the current source's and last to the capabilities; the first that knows a
 * key ends the search, and unknown keys are dropped. The loader moves on with all this and isn't
 * put back.
 */
#include "quasar/preset/text/QuasarPresetSummary.h"
#include "quasar/preset/text/Numbers.h"
#include "quasar/preset/text/QuasarSettingsLoader.h"
#include <utility>

namespace QuasarSharedLib2 {

using Summary = QuasarPresetSummary;

// Flags of the summary, by capability
static constexpr uint32_t kCapabilityFlags[kNumCapabilities] = { 0,
                                                                 Summary::kMobileQualityMode,
                                                                 Summary::kExtraLoopAndTempoParameters,
                                                                 Summary::kConvertedRingModMix,
                                                                 Summary::kSteppedNoteProperties,
                                                                 Summary::kModTriggerModes,
                                                                 Summary::kMidiModulators,
                                                                 Summary::kNormalisedLfos,
                                                                 Summary::kSyncedLfoAttackAndDelay,
                                                                 Summary::kNewAdditiveEffects,
                                                                 Summary::kNewAddMagnetRange,
                                                                 Summary::kNewSpectralEffects,
                                                                 Summary::kRescaledAcousticReverbGateAttack,
                                                                 Summary::kNewCRStartEnd,
                                                                 Summary::kDottedTripletSyncRates,
                                                                 Summary::kMidiCC74AutoAssignment };

// load() starts from these flags. Capability lines further down can still set or clear them, since
// TakeCapability() changes single bits.
static uint32_t FlagsOfHeader(QVR_SECTION_ID eHeader)
{
    switch (eHeader) {
    case kSectionQuasarPreset: return 0;
    case kSectionQuickQuasarPreset: return Summary::kOfSampleInstrument;
    case kSectionSource:
        return Summary::kSteppedNoteProperties | Summary::kNewAdditiveEffects | Summary::kNewAddMagnetRange |
               Summary::kNewSpectralEffects;
    default: return Summary::kSteppedNoteProperties;
    }
}

// Calls take with the member pointer of the row that has this key. True means that the key is
// known, not that its value could be read: a known key with a bad number isn't offered to the next
// table.
template <class T, class Value> static bool Find(T const& table, std::string_view sKey, Value&& take)
{
    for (const auto& row : table)
        if (row.m_sKey == sKey) {
            take(row.m_pMember);
            return true;
        }
    return false;
}

// Keys that count once for the whole preset
static bool TakePresetValue(Summary& summary, std::string_view sKey, std::string_view sValue)
{
    static constexpr struct
    {
        std::string_view m_sKey;
        std::string Summary::*m_pMember;
    } kTexts[] = { { "Product", &Summary::product },
                   { "Author", &Summary::author },
                   { "Comments", &Summary::comments },
                   { "Tags", &Summary::tags },
                   { "Attribs", &Summary::attributes } };
    static constexpr struct
    {
        std::string_view m_sKey;
        int Summary::*m_pMember;
    } kNumbers[] = { { "PresetMilestone", &Summary::presetMilestone },
                     { "MorAll", &Summary::morphAll },
                     { "PerSrcVc", &Summary::perSourceVoices },
                     { "NmVoices", &Summary::numVoices } };

    if (Find(kTexts, sKey, [&](auto p) { summary.*p = sValue; }) ||
        Find(kNumbers, sKey, [&](auto p) { takeNumber(sValue, summary.*p); }))
        return true;
    // The names with a digit are checked by length, ends and digit together. S3NmVoc has 7
    // characters and goes to sourceVoices[2]; Slt2Type has 8 and sets its flag whatever the value
    // is.
    if (sKey == "PresetId")
        takeNumber(sValue, summary.presetId);
    else if (sKey.size() == 7 && sKey[0] == 'S' && sKey[1] >= '1' && sKey[1] <= '4' && sKey.ends_with("NmVoc"))
        takeNumber(sValue, summary.sourceVoices[sKey[1] - '1']);
    else if (sKey.size() == 8 && sKey.starts_with("Slt") && sKey[3] >= '1' && sKey[3] <= '5' && sKey.ends_with("Type"))
        summary.summaryFlags |= Summary::kHasEffectSlots;
    else
        return false;
    return true;
}

// Keys that stand in the section of each source
static bool TakeSourceValue(Summary& summary, int iSource, std::string_view sKey, std::string_view sValue)
{
    static constexpr struct
    {
        std::string_view m_sKey;
        bool (Summary::*m_pMember)[kQuasarSources];
    } kSwitches[] = { { "SOn", &Summary::sourceOn },     { "SAdOn", &Summary::additiveOn },
                      { "SSpOn", &Summary::spectralOn }, { "SVAOn", &Summary::vaOn },
                      { "SNsOn", &Summary::noiseOn },    { "SGrOn", &Summary::granularOn } };
    static constexpr struct
    {
        std::string_view m_sKey;
        int (Summary::*m_pMember)[kQuasarSources];
    } kNumbers[] = { { "SGrMode", &Summary::granularMode }, { "ZnNum", &Summary::zoneCount } };
    static constexpr struct
    {
        std::string_view m_sKey;
        std::vector<std::string> (Summary::*m_pMember)[kQuasarSources];
    } kLists[] = { { "ZnFile", &Summary::zoneFileNames }, { "ZnFileSrc", &Summary::zoneSourceFileNames } };

    // The cast turns -1, the state before the first source section, into a huge number, so one
    // comparison turns away both that and surplus source sections. The key then goes on to
    // TakeCapability().
    if (unsigned(iSource) >= kQuasarSources)
        return false;
    // Any number but 0 switches on. If the value isn't a number, the member stays as it was and i
    // isn't read.
    const auto takeSwitch = [&](auto p) {
        int i;
        if (takeNumber(sValue, i))
            (summary.*p)[iSource] = i != 0;
    };
    if (sKey == "SFile") {
        summary.sourceFile[iSource] = sValue;
        return true;
    }
    // The keys in kLists add an entry with every line, in the order of the text, while the other
    // keys overwrite.
    return Find(kSwitches, sKey, takeSwitch) ||
           Find(kNumbers, sKey, [&](auto p) { takeNumber(sValue, (summary.*p)[iSource]); }) ||
           Find(kLists, sKey, [&](auto p) { (summary.*p)[iSource].emplace_back(sValue); });
}

static void TakeCapability(Summary& summary, std::string_view sKey, std::string_view sValue)
{
    const QVR_CAPABILITY_KEY eKey = capabilityByName(sKey);
    int i;
    if (eKey == kCapNone || !takeNumber(sValue, i))
        return;
    // These two keys are read the other way round: 1 gives true != true, so the flag is cleared,
    // and 0 sets it. For the other keys any number but 0 sets the flag.
    const bool bInverted = eKey == kCapLegacySpectralFX || eKey == kCapLegacyCRStartEnd;
    if ((i != 0) != bInverted)
        summary.summaryFlags |= kCapabilityFlags[eKey];
    else
        summary.summaryFlags &= ~kCapabilityFlags[eKey];
}

// Takes a section's lines unchanged, up to the first empty one
template <class Line> static void TakeRawSection(QuasarSettingsLoader& text, std::string& sRaw, Line&& line)
{
    std::string_view sKey, sValue;
    // The loader still stands on the section's own line, so it moves on before the first line is
    // taken. It stops on the empty line, which the loop in load() then steps over. The line of a
    // next section doesn't stop it.
    while (text.getNextLine() && !text.isEmptyLine()) {
        sRaw.append(text.getLine()) += '\n';
        if (text.expectParam(sKey, sValue))
            line(sKey, sValue);
    }
}

bool QuasarPresetSummary::load(QuasarSettingsLoader& text)
{
    // Comes before the error test, so that a damaged chunk leaves an empty summary and not the
    // values of an earlier load.
    clear();
    if (text.hasError())
        return false;
    summaryFlags = FlagsOfHeader(text.getHeader());

    int iSource = -1;
    bool bTagging = false;
    std::pair<std::string, std::string> category;
    // A tag entry is stored when its section ends. std::exchange() empties both strings, so an
    // entry that lacks its name or category doesn't inherit the one before.
    const auto endCategory = [&] {
        if (bTagging)
            categories.push_back(std::exchange(category, {}));
    };
    const auto takePad = [this](std::string_view sKey, std::string_view sValue) {
        // Labels are joined with blanks in the order of their lines, not of their digits.
        if (sKey.size() == 7 && sKey.starts_with("Pad") && sKey[3] >= '1' && sKey[3] <= '8' && sKey.ends_with("Lbl")) {
            if (!padLabels.empty())
                padLabels += ' ';
            padLabels += sValue;
        }
    };
    const auto takeArp = [this](std::string_view sKey, std::string_view sValue) {
        if (sKey == "ArpSourc")
            takeNumber(sValue, arpSource);
    };

    std::string_view sName, sKey, sValue;
    for (; text.hasLine(); text.getNextLine()) {
        if (text.isSection(sName)) {
            // Must run before bTagging changes, which still tells about the section that ends
            // here.
            endCategory();
            const QVR_SECTION_ID eID = sectionByName(sName);
            bTagging = eID == kSectionTagging;
            switch (eID) {
            // The number of a source is the count of source sections so far, from 0 on.
            case kSectionSource: ++iSource; break;
            case kSectionEnvFollow: summaryFlags |= kHasEnvFollowers; break;
            case kSectionExtensions:
                // Replaces a PresetMilestone from further up; one further down replaces this.
                presetMilestone = 1;
                summaryFlags |= kHasExtensions;
                break;
            case kSectionPerform: TakeRawSection(text, performText, takePad); break;
            case kSectionArp: TakeRawSection(text, arpText, takeArp); break;
            default: break;
            }
        } else if (text.expectParam(sKey, sValue)) {
            if (bTagging && sKey == "Name")
                category.second = sValue;
            else if (bTagging && sKey == "Category")
                category.first = sValue;
            else if (sKey == "Impulse") {
                if (sValue != "n/a")
                    impulseFiles.emplace_back(sValue);
            } else if (!TakePresetValue(*this, sKey, sValue) && !TakeSourceValue(*this, iSource, sKey, sValue))
                TakeCapability(*this, sKey, sValue);
        }
    }
    // A tag section at the end of the text has no section line after it that would store its
    // entry.
    endCategory();
    return true;
}

// Gives the first file name in the order of the sources, or an empty string if there is none or
// the flag isn't set.
std::string QuasarPresetSummary::getPrimarySample() const
{
    if (has(kOfSampleInstrument))
        for (std::string const& sFile : sourceFile)
            if (!sFile.empty())
                return sFile;
    return {};
}
}
