// Groups of zones, and the conditions under which they start
#include "quasar/audio/zones/KAZoneGroup.h"
#include "quasar/preset/text/PresetSections.h"
#include <algorithm>

namespace QuasarSharedLib2 {

namespace {
struct StartValues
{
    // One set of values serves all types of condition, halfway between the text and the engine's
    // classes. Fields that a type doesn't use keep these defaults.
    int m_iType = kStartAlways, m_iOp = kStartAnd, m_iPosition = 0, m_iFrom = 0, m_iTo = 0, m_iController = 0;
    float m_fFrom = 0.0f, m_fTo = 0.0f;
};
}

// Saving and loading share this list, so the order of the lines can't differ between them. A line
// is written from the value or read into it, hence the reference.
static void StartLines(SectionLines& text, StartValues& values)
{
    text.lineIfThere(kStType, values.m_iType); // conditions of an unknown type are left out
    text.line(kStLgcOp, values.m_iOp);
    // When loading, the type has only just been read, so its line must come before this switch.
    // Types without a case here have no values of their own in the text.
    switch (values.m_iType) {
    case kStartRoundRobin: text.line(kStRRPos, values.m_iPosition); break;
    case kStartKeyswitch:
        text.line(kStKSFrom, values.m_iFrom);
        text.line(kStKSTo, values.m_iTo);
        break;
    case kStartController:
        text.line(kStCtlID, values.m_iController);
        text.line(kStCtlFrm, values.m_fFrom);
        text.line(kStCtlTo, values.m_fTo);
        break;
    default: break;
    }
}

// The reverse of AddStart. The casts aren't checked at run time: they rely on getType telling the
// object's real class.
static StartValues ValuesOf(KAZoneGroup const& group, int iStart)
{
    const std::shared_ptr<KAZoneStartInterface> pStart = group.getStart(iStart);
    StartValues values;
    values.m_iType = pStart->getType();
    values.m_iOp = group.getLogicOp(iStart);
    if (values.m_iType == kStartRoundRobin)
        values.m_iPosition = static_cast<KAZoneStartRoundRobin const&>(*pStart).getPosition();
    else if (values.m_iType == kStartKeyswitch) {
        auto const& start = static_cast<KAZoneStartKeyswitch const&>(*pStart);
        values.m_iFrom = start.m_iFrom;
        values.m_iTo = start.m_iTo;
    } else if (values.m_iType == kStartController) {
        auto const& start = static_cast<KAZoneStartController const&>(*pStart);
        values.m_iController = start.m_eController;
        values.m_fFrom = start.m_fFrom;
        values.m_fTo = start.m_fTo;
    }
    return values;
}

// Each source has its own round robin and its own key switches
static void AddStart(QuasarPreset& preset, int iSource, KAZoneGroup& group, StartValues const& values)
{
    // Stays null for an unknown type, and for both kinds of round robin if the source has no
    // manager for them. Positions, keys and controller numbers are clamped because they may come
    // from a text: a position of -2 becomes 0.
    std::shared_ptr<KAZoneStartInterface> pStart;
    auto const& pRoundRobin = preset.roundRobinManagers[iSource];
    if (values.m_iType == kStartAlways)
        pStart = std::make_shared<KAZoneStartAlways>();
    else if (values.m_iType == kStartRoundRobin && pRoundRobin)
        pStart = std::make_shared<KAZoneStartRoundRobin>(pRoundRobin, std::clamp(values.m_iPosition, 0, kMaxZones));
    else if (values.m_iType == kStartRandomRoundRobin && pRoundRobin)
        pStart = std::make_shared<KAZoneStartRandomRoundRobin>(pRoundRobin);
    else if (values.m_iType == kStartKeyswitch)
        pStart = std::make_shared<KAZoneStartKeyswitch>(preset.keyswitchManagers[iSource],
                                                        std::clamp(values.m_iFrom, 0, kLastNoteKeyswitch),
                                                        std::clamp(values.m_iTo, 0, kLastNoteKeyswitch));
    else if (values.m_iType == kStartController)
        pStart = std::make_shared<KAZoneStartController>(
            preset.controllerManagers[iSource],
            KAZoneStartControllerID(std::clamp(values.m_iController, 0, kFirstMidiController + 127)), values.m_fFrom,
            values.m_fTo);
    // A condition that couldn't be made is dropped without an error. The operator is clamped
    // before the cast, so -1 becomes 0 and anything above kStartAndNot becomes kStartAndNot.
    if (pStart)
        group.addStart(pStart, KAZoneStartLogicOp(std::clamp(values.m_iOp, 0, int(kStartAndNot))));
}

// The conditions are rebuilt through ValuesOf and AddStart, not shared, because they are made with
// the managers of one source. If the new source has no round robin manager, the copy ends up with
// fewer conditions.
std::shared_ptr<KAZoneGroup> copyGroupFor(QuasarPreset& preset, int iSource, KAZoneGroup const& group)
{
    const auto pCopy = std::make_shared<KAZoneGroup>(iSource);
    // Emptied before anything is set, as in loadGroup, so that the copied conditions don't join
    // any that a new group comes with.
    pCopy->clear();
    pCopy->m_sName = group.m_sName;
    pCopy->m_eTrigger = group.m_eTrigger;
    pCopy->m_fFadeTime = group.m_fFadeTime;
    pCopy->m_iPolyphony = group.m_iPolyphony;
    for (int i = 0; i < group.getNumStarts(); ++i)
        AddStart(preset, iSource, *pCopy, ValuesOf(group, i));
    return pCopy;
}

static void GroupLines(SectionLines& text, KAZoneGroup& group, int& iStarts)
{
    int iTrigger = text.isLoading() ? int(kTriggerNoteStart) : group.m_eTrigger;
    if (text.hadBefore(84))
        group.m_sName.clear();
    else
        text.line(kGpName, group.m_sName);
    text.lineIfThere(kGpTrig, iTrigger); // without a trigger the group would never start
    // The mask keeps the low four bits and doesn't clamp: 17 becomes 1.
    if (text.isLoading())
        group.m_eTrigger = KAZoneTrigger(iTrigger & 15);
    text.line(kGpFadTim, group.m_fFadeTime);
    text.line(kGpPoly, group.m_iPolyphony);
    if (text.isLoading()) { // the engine doesn't check these values
        group.m_fFadeTime = std::clamp(group.m_fFadeTime, 0.0f, 3600.0f);
        group.m_iPolyphony = std::max(group.m_iPolyphony, 0);
    }
    // The count comes last because the lines of the conditions follow it. It goes out when saving
    // and comes back to loadGroup when loading.
    text.line(kStNum, iStarts);
}

bool QuasarPreset::saveGroup(QuasarSaveManager& saver, std::shared_ptr<KAZoneGroup> const& pGroup)
{
    // Held until the last condition is written, so that the count in the text matches the
    // conditions after it.
    const std::lock_guard lock(m_GroupMutex);
    SectionLines text(saver, false);
    int iStarts = pGroup->getNumStarts();
    GroupLines(text, *pGroup, iStarts);
    for (int i = 0; i < iStarts; ++i) {
        StartValues values = ValuesOf(*pGroup, i);
        StartLines(text, values);
    }
    return true;
}

// The counts in a text may be wrong: groups and conditions without a line don't exist
static size_t LineOf(QuasarLoadManager const& loader) { return loader.getText().getLineNumber(); }

bool QuasarPreset::loadGroup(QuasarLoadManager& loader, int iSource, KAZoneGroup& group)
{
    const size_t uFirst = LineOf(loader);
    SectionLines text(loader);
    int iStarts = 0;
    group.clear();
    GroupLines(text, group, iStarts);
    for (int i = 0; i < std::min(iStarts, kMaxZones); ++i) {
        // The line number tells whether StartLines found anything. With a count of 5 but lines for
        // two conditions, the third round doesn't move on and the loop ends with two.
        const size_t uStart = LineOf(loader);
        StartValues values;
        StartLines(text, values);
        if (LineOf(loader) == uStart)
            break;
        AddStart(*this, iSource, group, values);
    }
    // False if not a single line was taken, which ends the loop in loadGroups. The group has been
    // cleared even then.
    return LineOf(loader) != uFirst;
}

void loadGroups(QuasarLoadManager& loader, int iSource)
{
    QuasarPreset& preset = loader.getPreset();
    int iGroups = 0;
    loader.readIntParamValue(iGroups, kGpNum);
    for (int i = 0; i < std::min(iGroups, kMaxZones); ++i) {
        const auto pGroup = std::make_shared<KAZoneGroup>(iSource);
        if (!preset.loadGroup(loader, iSource, *pGroup))
            break;
        // Added only after it has loaded, so a count that is too high leaves no empty groups
        // behind.
        preset.addGroup(iSource, pGroup);
    }
}
}
