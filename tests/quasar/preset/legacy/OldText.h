/*
 * Builds the text of a preset as a given version lays it out and loads it into a rig, so that a
 * test has to state just the lines it cares about. The caller's lines come first in their section,
 * then filler entries that depend on the version. The finished text goes to loadOld, which takes
 * it through the load manager and hands back the error.
 */
#pragma once
#include "quasar/preset/parameters/ParameterTable.h"
#include "quasar/preset/text/LegacyNames.h"
#include "quasar/preset/text/QuasarLoadManager.h"
#include "quasar/preset/zones/ZoneRig.h"

// Presets as earlier versions have written them: all sections are there, with the given lines and no others. Lines of a
// section come in the order of the text
enum EOldSection {
    kInHeader,
    kInPerform,
    kInFilters,
    kInMaster,
    kInArp,
    kInMorph,
    kInEffects,
    kInSourceA,
    kInSourceB,
    kInSourceC,
    kInSourceD,
    kInModulators,
    kNumOldSections
};

struct OldLine
{
    EOldSection m_eSection;
    QuasarParamID m_eID; // 0: the text stands for itself
    std::string m_sText;
};
typedef std::vector<OldLine> OldLines;

// Versions up to 59 use the legacy key if there is one. Without one, and from version 60 on, the
// key comes from the parameter table.
inline std::string oldKey(int iVersion, QuasarParamID id)
{
    const std::string_view sOld = iVersion < 60 ? legacyParamKey(id) : std::string_view();
    return std::string(sOld.empty() ? getParameterInfoRecord(id)->key : sOld);
}

inline std::string oldText(int iVersion, OldLines const& vLines)
{
    // The order must match EOldSection, whose values index this table and set the order of
    // writing. The four sources share one tag, so just their position tells them apart.
    static constexpr char const* kTags[kNumOldSections] = { "quasarpreset", "perform", "filters", "master",
                                                            "arp",          "morph",   "effects", "source",
                                                            "source",       "source",  "source",  "modulators" };
    std::string s;
    const auto add = [&s](std::string const& sKey, int iValue) { s += sKey + " = " + std::to_string(iValue) + "\n"; };
    for (int e = 0; e < kNumOldSections; ++e) {
        if (e == kInArp && iVersion < 6)
            continue;
        s += "<" + std::string(kTags[e]) + ">\n";
        if (e == kInHeader)
            add("Version", iVersion);
        // Set by the first line that is written to the modulators section, and then the zero
        // counts below are left out: a caller who gives such a line must give the counts as well.
        // A kArpNum line that is dropped, outside versions 13 to 104, doesn't set it.
        bool bCounts = false;
        for (OldLine const& line : vLines)
            if (line.m_eSection == e && (line.m_eID != kArpNum || (iVersion >= 13 && iVersion <= 104))) {
                s += (line.m_eID ? oldKey(iVersion, line.m_eID) + " = " : "") + line.m_sText + "\n";
                bCounts |= e == kInModulators;
            }
        // Version 91 gets patterns with 0 steps, later ones get 4 steps and ArpDefault. The latch,
        // count and trigger lines end with version 104.
        if (e == kInArp && iVersion >= 91) {
            for (int a = 0; a < kQuasarArps && iVersion < 105; ++a)
                add("ArpLatch", 0);
            if (iVersion < 105)
                s += "arpNum = 16\narpCur = 0\n";
            for (int i = 0; i < kQuasarArpPatterns * kQuasarArps; ++i) {
                if (iVersion < 105)
                    s += "arpTrig = 0\narpDurFree = 0\n";
                s += iVersion < 92 ? "arpNumSteps = 0\n" : "arpNumSteps = 4\nArpDefault = 1\n";
            }
        }
        if (e == kInEffects && iVersion >= 75) {
            add("NumEffects", 0);
            for (int i = 1; i <= 22; ++i)
                add("LegacyMap" + std::to_string(i), -1);
        }
        if (e >= kInSourceA && e <= kInSourceD) {
            if (iVersion >= 118 && iVersion <= 135)
                s += "SFmtFOn = 0\nSFmtTyp = 0\n";
            add(oldKey(iVersion, kZnNum), 0);
        }
        if (e == kInModulators && !bCounts) {
            for (const QuasarParamID id : { kLfoNum, kAhdNum, kMsgNum, kSeqNum, kMmpNum })
                add(oldKey(iVersion, id), 0);
            if (iVersion >= 13 && iVersion <= 104)
                add(oldKey(iVersion, kArpNum), 0);
        }
    }
    return s + "End = 0\n"; // values that are missing aren't behind the end
}

inline QuasarLoadError loadOld(ZoneRig& rig, std::string const& sText, QuasarLoadMode eMode = kLoadModePresetFile)
{
    QuasarSettingsLoader text(sText.data(), sText.size());
    QuasarLoadManager loader("", rig.m_p.get(), eMode, 0);
    // The rig loads only after a successful initialise, but finalise is called either way and is
    // told how it went.
    QuasarLoadError eError = loader.initialise(text);
    if (eError == kLoadOK)
        eError = rig->load(loader, nullptr);
    loader.finalise(eError);
    return eError;
}
