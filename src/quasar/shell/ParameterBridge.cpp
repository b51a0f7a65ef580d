// Parameters as the host sees them. Its index is the parameter's own number. Menus, switches and numbers have their own
// positions; everything else has 10001.
#include "platform/Clocks.h"
#include "quasar/preset/QuasarPreset.h"
#include "quasar/preset/parameters/ParameterAccess.h"
#include "quasar/preset/parameters/ParameterTable.h"
#include "quasar/PlayingThread.h"
#include "quasar/shell/QuasarBaseShell.h"
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <optional>

inline namespace vxdsp {

using namespace QuasarSharedLib2;

// The highest position of a continuous parameter, not the count. CtrlMapStringToFaderPos and
// GetParameterMenuItems also recognize continuous parameters by this range, so a list must not
// reach it.
constexpr long kFinest = 10000;
constexpr int kNoID = 0;

static bool In(long id, int iFirst, int iLast) { return id >= iFirst && id <= iLast; }
// Main parameters are reported to the host as changes, the other served ones silently; see
// notifyControlChanged. An id that isn't served is refused by the setters.
static bool IsMain(long id) { return kModulatedParams.Has(id) || kSynthModeParams.Has(id); }
static bool IsServed(long id) { return IsMain(id) || kPlainParams.Has(id) || kSampleInstrumentParams.Has(id); }
static bool IsMidiCtrl(long id) { return In(id, kMIDICtrlA, kMIDICtrlD); }
static QuasarParamID ID(long id) { return QuasarParamID(int(id)); }

// Without a buffer or with size 0 nothing is written.
static void CopyText(char* pBuffer, unsigned long uSize, std::string const& s)
{
    if (pBuffer && uSize)
        utf8_strlcpy(pBuffer, s.c_str(), uSize);
}
// The reference owns the new string. Where callers write Text(s).Get(), the pointer holds until
// the end of that full expression, which is long enough for a constructor's argument.
static KolxRef<__KolxString> Text(std::string const& s) { return KolxAdopt(KolxStringCreate(s)); }

// Whether a parameter's values are whole numbers
static bool IsStepped(QuasarPreset& preset, long id)
{
    // Text parameters count as whole numbers, too: their value is the index of an entry.
    const ParamType eType = parameterInfo(preset, int(id)).type();
    return eType == kParamInt || eType == kParamBool || eType == kParamText;
}

QuasarParamStorage* QuasarBaseShell::StorageRecord(long id) const
{
    return m_pPreset && IsServed(id) ? m_pPreset->getParamStorageRecord(int(id)) : nullptr;
}

// Answers the highest position, one less than the number of positions: 2 for the three mono modes,
// 7 for eight pad names. It is 0 without a preset or for an unknown id, so callers that divide by
// it have to guard against that.
long QuasarBaseShell::CtrlGetRange(long id)
{
    if (id == kMidiMonoMode)
        return 2;
    if (id == kRemixCellNames)
        return 7;
    // Positions 5 to 122 stand for the stored values 1 to 118, and 0 for "off". SetPosition
    // explains the ones between.
    if (IsMidiCtrl(id))
        return 122;
    if (!m_pPreset || ParameterIndex(int(id)) < 0)
        return 0;
    const ParamType eType = parameterInfo(*m_pPreset, int(id)).type();
    const bool bFiles = eType == kParamText && fileListParamToResourceType(int(id)) != kNumResourceTypes;
    // kArpCur is modulated, but has few values
    if (eType == kParamInt || eType == kParamBool || bFiles || id == kArpCur)
        return std::max(m_pPreset->getValueCount(ID(id)) - 1, 0);
    return kFinest;
}

long QuasarBaseShell::CtrlGetFlags(long id)
{
    using C = CCTRLController;
    if (id > kQAZoomSampleEnd) // behind it are the editor's own parameters
        return 0;
    // What remains for parameters that aren't served and for most hidden ones. The branches below
    // replace these flags instead of adding to them.
    long lFlags = C::kFlagNotSaved | C::kFlagTakenOver | C::kFlagHidden;
    if (m_pPreset && IsServed(id)) {
        if (m_pPreset->isParamHidden(ID(id))) {
            // These three are hidden as well, but they lose kFlagNotSaved and count as fixed.
            if (id == kIsArpeggiated || id == kRemixCellNames || id == kIsLayered)
                lFlags = C::kFlagTakenOver | C::kFlagHidden | C::kFlagFixed;
        } else if (IsMain(id)) {
            lFlags = id == kRemixX || id == kRemixY ? C::kFlagLeads : 0;
        } else {
            const QuasarParameterInfo info = parameterInfo(*m_pPreset, int(id));
            const int iTable = info.flags();
            // kParamLimit frees a parameter only while m_zpmMode is on; kParamMidi does so in any
            // case.
            const bool bFree = iTable & kParamMidi || (iTable & kParamLimit && m_SystemFeatures.m_zpmMode);
            lFlags = C::kFlagTakenOver | (bFree ? C::kFlagUnrestricted : 0);
            switch (info.type()) {
            case kParamText: lFlags |= C::kFlagPlayedChoice | C::kFlagMenu; break;
            case kParamBool: lFlags |= C::kFlagPlayedChoice | C::kFlagMenu | C::kFlagSwitch; break;
            case kParamInt:
                lFlags |= iTable & kParamNumber ? C::kFlagPlayedChoice : C::kFlagPlayedChoice | C::kFlagMenu;
                break;
            default: break;
            }
            QuasarParamStorage const* const pRecord = StorageRecord(id);
            // The pitchbend range is disabled while its record is read-only. SetParameterState can
            // set that bit.
            if (id == kMidiMonoPitchbendRange && pRecord && pRecord->m_uState & QuasarParamStorage::kReadOnly)
                lFlags |= C::kFlagDisabled;
        }
    }
    // Comes last, so that a shell that hides its parameters does so for main and served ones
    // alike, whatever was chosen above.
    return lFlags | (m_lInfoFlags & kHidesParameters ? C::kFlagHidden | C::kFlagNotInUse : 0);
}

// The editor's views and the keys for snapshots stay with the instance
bool QuasarBaseShell::ComesBackOtherwise(long id) const
{
    return id == kEffectRack || id == kArpStepViewMode || id == kRmOctKey || id == kQAViewMode;
}

void QuasarBaseShell::CtrlGetName(long id, char* pBuffer, unsigned long uSize)
{
    char aText[32];
    // The name for an instance without a preset and for kNoParam. Negative ids are shown as 0000.
    std::snprintf(aText, sizeof aText, "Param %04ld", std::max(id, 0L));
    CopyText(pBuffer, uSize, m_pPreset && id != kNoParam ? m_pPreset->getParamName(int(id), true, false, true) : aText);
}

void QuasarBaseShell::CtrlGetPath(long id, char* pBuffer, unsigned long uSize)
{
    // Ids without a record fall into category 0.
    ParameterInfoRecord const* const pRecord = getParameterInfoRecord(int(id));
    CopyText(pBuffer, uSize,
             m_pPreset ? m_pPreset->getCategoryName(QuasarParamCategory(pRecord ? pRecord->category : 0)) : "");
}

long QuasarBaseShell::CtrlGetValueString(long id, char* pBuffer, unsigned long uSize, long lPosition)
{
    static constexpr char const* kMonoModes[] = { "Off", "On (Base Channel 1)", "On (Base Channel 16)" };
    std::string s;
    if (id == kMidiMonoMode) {
        s = In(lPosition, 0, 2) ? kMonoModes[lPosition] : "";
    } else if (m_pPreset && id != kNoParam) {
        const ParamType eType = parameterInfo(*m_pPreset, int(id)).type();
        // Whole numbers and texts take the position as it is. Others become a share of the range:
        // position 2500 of 10000 is 0.25. The lower limit of 1 avoids a division by zero.
        const float fValue = eType == kParamInt || eType == kParamText
                                 ? float(lPosition)
                                 : float(lPosition) / float(std::max(CtrlGetRange(id), 1L));
        // The names of the pads are eight parameters in a row from kPad1Lbl on, so the position
        // chooses the parameter instead of a value.
        s = id == kRemixCellNames
                ? m_pPreset->getParamString(kPad1Lbl + int(std::clamp(lPosition, 0L, 7L)), -1.0f, true)
                : m_pPreset->getParamString(ID(id), fValue, true);
    }
    CopyText(pBuffer, uSize, s);
    return 0;
}

long QuasarBaseShell::CtrlGetUnitString(long id, char* pBuffer, unsigned long uSize)
{
    CopyText(pBuffer, uSize, m_pPreset ? m_pPreset->getParamLabel(int(id)) : "");
    return 0;
}

// False means that the id isn't served. kNoParam, or a served id without a preset, succeeds with
// 0. fValue is written in every case, and GetParameterValue relies on that.
bool QuasarBaseShell::CtrlGetValue(long id, float& fValue)
{
    fValue = 0.0f;
    if (id != kNoParam && !IsServed(id))
        return false;
    if (id != kNoParam && m_pPreset)
        fValue = m_pPreset->getParamFloat(int(id), true);
    return true;
}

long QuasarBaseShell::CtrlGetFaderPosition(long id)
{
    constexpr long kPadNames = 1000000, kArpeggiated = 8191; // the numbers by which hosts ask for these two
    if (id == kPadNames)
        return kRemixCellNames;
    if (id == kArpeggiated)
        id = kIsArpeggiated;
    if (!m_pPreset || !IsServed(id))
        return 0;
    // Continuous values are rounded to the nearest position: 0.25 gives 2500. CtrlSetFaderPosition
    // divides by the same range, so the position survives the way there and back.
    if (!IsStepped(*m_pPreset, id)) {
        float fValue;
        CtrlGetValue(id, fValue);
        return long(fValue * float(CtrlGetRange(id)) + 0.5f);
    }
    const int iValue = m_pPreset->getParamInt(int(id), true);
    // Base channel 16 is stored as 16 and shown at position 2. SetPosition does the reverse.
    if (id == kMidiMonoMode)
        return std::min(iValue, 2);
    // While this slot waits for a controller, it shows "learn". Otherwise the stored value moves
    // up by 4, behind the lines and titles: 7 is at position 11, and 0 stays at "off".
    if (IsMidiCtrl(id))
        return m_iLearnSlot == id - kMIDICtrlA ? 2 : iValue ? iValue + 4 : 0;
    // A value without a position of its own shows the first one.
    return std::max(positionOfParamValue(int(id), iValue), 0);
}

// The place of a knob in m_aSentPositions: the knobs that can be automated first, the settings
// from kFirstKnobs on, and -1 for anything else. SendKnobsAgain uses the result as an index
// without a test, so the knobs it sends have to lie in these two ranges.
int QuasarBaseShell::EffectKnob(long id)
{
    return In(id, kEffectParams, kDAdEP12)  ? int(id) - kEffectParams
           : IsQuasarEffectSetting(int(id)) ? kFirstKnobs + int(id) - kEffectSettings
                                            : -1;
}

void QuasarBaseShell::RememberSent(long id, long lPosition)
{
    const int iKnob = EffectKnob(id);
    if (iKnob == -1)
        return;
    // The number grows with the first knob of a new moment. Older entries then carry a different
    // number and are out of date without being cleared. The test has to come before Set, which
    // makes the moment current.
    if (!m_SentMoment.IsNow(*this))
        ++m_uSentMoment;
    m_SentMoment.Set(*this);
    m_aSentPositions[iKnob] = TSentPosition{ m_uSentMoment, int32_t(lPosition) };
}

// A new effect begins with its default values. But when a song chooses an effect, the knobs that it sends at the same
// moment are meant for this effect, whichever comes first. So they are set again
void QuasarBaseShell::SendKnobsAgain(long idType)
{
    const auto send = [this](QuasarParamID eFirst, int iKnobs) {
        // The moment is tested again for each knob, so sending stops when it is over. Knobs that
        // didn't arrive in this moment keep the effect's default value.
        for (int id = eFirst; id < eFirst + iKnobs && m_SentMoment.IsNow(*this); ++id)
            if (const TSentPosition sent = m_aSentPositions[EffectKnob(id)]; sent.m_uMoment == m_uSentMoment)
                QuasarBaseShell::CtrlSetFaderPosition(id, sent.m_iPosition, kSourceAutomation);
    };
    constexpr int kOfPartials = 4 * kQuasarSources; // knobs of all sources: a morph has one effect for them
    // The types of one effect lie side by side for all sources, so the division finds the effect.
    // With four sources, offset 5 is the second effect of B: 5 / 4 = 1, and its 16 knobs begin 16
    // behind kAAdEP1.
    if (In(idType, kAAdEfT1, kDAdEfT3))
        send(kAAdEP1 + int(idType - kAAdEfT1) / kQuasarSources * kOfPartials, kOfPartials);
    else if (In(idType, kASpEfT1, kDSpEfT3))
        send(kASpEP1 + int(idType - kASpEfT1) / kQuasarSources * kOfPartials, kOfPartials);
    else if (const int i = int(idType) - kSlt1On; In(idType, kSlt1On, kSlt16Tp4) && i % 2) {
        // Just the odd offsets count as types, and half of the offset is the slot: 5 leads to slot
        // 2, counted from 0. Both the automated knobs and the settings are sent.
        send(QuasarEffectParam(0, i / 2, 0), kQuasarSlotParams);
        send(QuasarEffectSetting(0, i / 2, 0), kQuasarSlotParams);
    }
}

// Tells that the host or an editor has set a parameter. lBefore: its old position; -1: not known. One that is still
// there isn't reported, because hosts that link two plug-ins answer each report by setting the other one. Editors may
// show a position that was refused, so they are told.
void QuasarBaseShell::TellSet(long id, long lBefore, EventSource eSource)
{
    // For an unknown old position the change is reported in any case. Otherwise the position is
    // read again, because the preset may have limited or refused the new one.
    if (lBefore == -1 || CtrlGetFaderPosition(id) != lBefore)
        notifyControlChanged(int(id), eSource, -1);
    else if (!m_bSuppressBroadcasts && !CTellingLater::Here())
        BroadcastParameterValueChange(id, nullptr, false);
}

CMenuKnobs QuasarBaseShell::MakePadControls(QuasarBaseShell& shell)
{
    std::vector<long> vControls = CMenuKnobs::Row(kContrl1, kEnvRel + 1 - kContrl1);
    vControls.push_back(kPerVol);
    // Lets the pad's helper set parameters through SetPosition. Going through CtrlSetFaderPosition
    // would lead back into the helper. The cast needs a shell of this class, which MakePadControls
    // gets as its argument.
    const auto set = [](CPlugInShell& base, long id, long lPosition, EventSource eSource) {
        static_cast<QuasarBaseShell&>(base).SetPosition(id, lPosition, eSource);
    };
    return { shell, { kRemixX, kRemixY, kPerCur }, vControls, set };
}

// The way in for the host and the editors. Calling SetPosition directly leaves out what
// m_PadControls does for the pad and its controls.
void QuasarBaseShell::CtrlSetFaderPosition(long id, long lPosition, EventSource eSource)
{
    m_PadControls.CtrlSetFaderPosition(id, lPosition, eSource);
}

void QuasarBaseShell::SetPosition(long id, long lPosition, EventSource eSource)
{
    if (!m_pPreset || !IsServed(id))
        return;
    // Lives until the method returns, so it covers TellSet and the knobs that are sent again, too.
    std::optional<CPlayingThread> playing; // automation comes from the thread that plays
    if (eSource == kSourceAutomation) {
        playing.emplace();
        RememberSent(id, lPosition);
    }
    // Automation doesn't read the old position; -1 makes TellSet report it without a comparison.
    const long lBefore = eSource == kSourceAutomation ? -1 : CtrlGetFaderPosition(id);
    if (!IsStepped(*m_pPreset, id)) {
        m_pPreset->setParamFloat(int(id), float(lPosition) / float(std::max(CtrlGetRange(id), 1L)), true, eSource);
        setParamDirty(int(id), eSource);
    } else if (id == kMidiMonoMode) {
        // Positions outside 0 to 2 change nothing, but TellSet still lets editors show the old one
        // again.
        if (In(lPosition, 0, 2))
            m_pPreset->setParamInt(int(id), lPosition == 2 ? 16 : int(lPosition), true, kSourceLibrary);
    } else if (IsMidiCtrl(id)) {
        // "Off", a line, "learn", a line and a title; then the controllers from 2 on
        constexpr long kOff = 0, kLearn = 2, kFirst = 5;
        // Choosing any entry ends a running try, even a line or a title.
        m_iLearnSlot = -1;
        if (lPosition == kLearn) {
            m_dLearnStart = MonotonicSeconds();
            m_bLearnBegins = true;
            m_iLearned = -1; // forgets an earlier try
            // The slot is set last, when the start time is known and the earlier result is
            // forgotten.
            m_iLearnSlot = int(id) - kMIDICtrlA;
        } else if (lPosition == kOff || In(lPosition, kFirst, 122)) {
            // Position 0 stores 0, 5 stores 1 and 122 stores 118. The lines, the title and
            // positions beyond the range store nothing.
            m_pPreset->setParamInt(int(id), int(std::max(lPosition - 4, 0L)), true, kSourceLibrary);
            if (m_bSuppressBroadcasts)
                m_bEditorUpdatePending = true;
            else
                updateEditorGUI();
        }
    } else {
        constexpr long kFar = 1L << 30; // beyond any value
        // Keeps the conversion to int from changing the number where long is wider.
        // paramValueAtPosition then gets a large position instead of a wrapped one.
        const int iPosition = int(std::clamp(lPosition, -kFar, kFar));
        m_pPreset->setParamInt(int(id), paramValueAtPosition(int(id), iPosition), true,
                               eSource == kSourceAutomation ? eSource : kSourceLibrary);
        setParamDirty(int(id), eSource);
    }
    TellSet(id, lBefore, eSource);
    // Has to come after the new type is set, because the effect's defaults would replace knobs
    // that were sent before. For ids that aren't effect types nothing happens.
    if (eSource == kSourceAutomation)
        SendKnobsAgain(id);
}

// Takes the value itself, 0 to 1 for continuous parameters, and doesn't go through m_PadControls.
// A value that leads to the old position is stored but not reported to the host.
bool QuasarBaseShell::CtrlSetValue(long id, float fValue)
{
    if (!m_pPreset || !IsServed(id))
        return false;
    const long lBefore = CtrlGetFaderPosition(id);
    m_pPreset->setParamFloat(int(id), fValue, true, kSourceLibrary);
    setParamDirty(int(id), kSourceLibrary);
    TellSet(id, lBefore, kSourceLibrary);
    return true;
}

float QuasarBaseShell::CtrlGetPresetValue(long id)
{
    return m_pPreset && IsServed(id) ? m_pPreset->getParamDefaultFloat(ID(id)) : 0.0f;
}

bool QuasarBaseShell::CtrlGetFaderPosEnabled(long id, long lPosition)
{
    // A position can be chosen if its entry is both enabled and visible.
    return m_pPreset && m_pPreset->isParamItemEnabled(ID(id), int(lPosition)) &&
           m_pPreset->isParamItemVisible(ID(id), int(lPosition));
}

bool QuasarBaseShell::CtrlMapFaderPosToValue(long id, long lPosition, float& fValue)
{
    const long lRange = CtrlGetRange(id);
    // A range of 0 has a single position, whose value is 0.
    fValue = lRange ? float(lPosition) / float(lRange) : 0.0f;
    return true;
}

bool QuasarBaseShell::CtrlMapValueToFaderPos(long id, float fValue, long& lPosition)
{
    const long lRange = CtrlGetRange(id);
    // Rounds to the nearest position and keeps it within the range. With a range of 2, the value
    // 0.6 gives 1.7 and so position 1; negative values give 0.
    lPosition = std::clamp(long(fValue * float(lRange) + 0.5f), 0L, lRange);
    return true;
}

bool QuasarBaseShell::CtrlMapStringToFaderPos(long id, char const* pText, long& lPosition)
{
    const std::string sGiven = pText ? pText : "";
    const size_t uFirst = sGiven.find_first_not_of(' ');
    if (!m_pPreset || uFirst == std::string::npos)
        return false;
    const std::string sText = sGiven.substr(uFirst, sGiven.find_last_not_of(' ') + 1 - uFirst);
    // True if the text begins with what position l shows, followed by its end or a space. So "50
    // dB" fits a position that shows "50", but "505" doesn't. A position without text never fits.
    const auto shows = [&](long l) {
        char aText[64];
        CtrlGetValueString(id, aText, sizeof aText, l);
        const size_t u = std::strlen(aText);
        return u && sText.compare(0, u, aText) == 0 && (sText.size() == u || sText[u] == ' ');
    };
    // A negative result means that the text couldn't be read. lPosition then stays as it was,
    // unless one of the positions below shows the text.
    const float fValue = m_pPreset->convertStringToValue(ID(id), sText);
    const bool bRead = fValue >= 0.0f && CtrlMapValueToFaderPos(id, fValue, lPosition);
    const long lRange = CtrlGetRange(id), lNearest = bRead ? lPosition : 0;
    // Rounding can land beside the position that shows the given text, so the neighbours are tried
    // after the nearest one, then both ends. If none fits, the nearest one is still taken,
    // provided the text was read.
    if (lRange == kFinest) // values are finer than positions, and the ends may have words of their own
        for (const long l : { lNearest, lNearest + 1, lNearest - 1, 0L, lRange })
            if (l >= 0 && l <= lRange && shows(l)) {
                lPosition = l;
                return true;
            }
    return bRead;
}

// For editors

void const* QuasarBaseShell::GetParameterInfo(long id)
{
    if (!IsServed(id))
        return nullptr;
    std::string sName, sShort, sPrefix;
    if (m_pPreset) {
        sName = m_pPreset->getParamName(int(id), true, false, true);
        sShort = m_pPreset->getParamName(int(id), true, true, false);
        // Takes the prefix out of sName as well, so it has to run before the name is handed over.
        // The short name is fetched without one.
        sPrefix = m_pPreset->getPrefixAndRemoveFromName(sName);
    }
    const long lFlags = CtrlGetFlags(id), lRange = CtrlGetRange(id);
    long lDefault = 0;
    // The default goes to the editor as a position, by the same rounding as any other value.
    CtrlMapValueToFaderPos(id, CtrlGetPresetValue(id), lDefault);
    float fMin = 0.0f, fMax = 0.0f;
    CtrlMapFaderPosToValue(id, 0, fMin);
    CtrlMapFaderPosToValue(id, lRange, fMax);
    const KolxRef<__KolxString> pPrefix = sPrefix.empty() ? KolxRef<__KolxString>() : Text(sPrefix);
    return VXPlugInUserDataCpp_ParameterInfo(Text(sName).Get(), Text(sShort).Get(), pPrefix.Get(), lDefault, 0,
                                             lFlags & CCTRLController::kFlagSymmetric ? kFinest / 2 : 0, lRange, fMin,
                                             fMax, !(lFlags & CCTRLController::kFlagNotAutomated),
                                             lFlags & CCTRLController::kFlagSwitch, lFlags & CCTRLController::kFlagMenu,
                                             lFlags & CCTRLController::kFlagCentred);
}

void const* QuasarBaseShell::GetParameterMenuItems(long id)
{
    VXPlugInUserDataCpp_ParameterMenuItems items;
    std::vector<std::string> vItems;
    // Without a preset the list stays empty, so the loop below, which uses m_pPreset, isn't
    // entered.
    if (m_pPreset)
        m_pPreset->getParamItemValues(ID(id), vItems);
    // Parameters that can be modulated have more positions than entries
    const long lLast = std::max(long(vItems.size()) - 1, 1L), lRange = CtrlGetRange(id) == kFinest ? kFinest : lLast;
    // Finds the entry nearest to the position. With five entries and 10000 positions, 5000 gives
    // (20000 + 5000) / 10000 = 2. For plain lists lRange equals lLast, so position and entry are
    // the same. lLast is at least 1, which keeps both divisions valid.
    const long lCurrent = (CtrlGetFaderPosition(id) * lLast + lRange / 2) / lRange;
    for (int i = 0; i < int(vItems.size()); ++i) {
        std::string const& s = vItems[size_t(i)];
        // An empty text closes a sub-menu. It still counts as an entry, so the numbers of those
        // behind it stay right.
        if (s.empty()) {
            items.Add(VXPlugInUserDataCpp_ParameterMenuItem::VXPlugInUserDataCpp_ParameterMenuEndItem(i == lCurrent));
            continue;
        }
        // "Filter:Low" becomes the title "Low" in the menu "Filter". The first colon counts; later
        // ones stay in the title.
        const size_t uColon = s.find(':'); // behind a sub-menu's name
        const KolxRef<__KolxString> pTitle = Text(uColon == std::string::npos ? s : s.substr(uColon + 1));
        const KolxRef<__KolxString> pMenu =
            uColon == std::string::npos ? KolxRef<__KolxString>() : Text(s.substr(0, uColon));
        // The reverse of lCurrent: entry 1 of five gets (10000 + 2) / 4 = 2500. An entry "-" is a
        // line.
        items.Add({ int((i * lRange + lLast / 2) / lLast), pTitle.Get(), pTitle.Get(), nullptr, nullptr, pMenu.Get(),
                    s == "-", i == lCurrent, m_pPreset->isParamItemEnabled(ID(id), i),
                    m_pPreset->isParamItemVisible(ID(id), i) });
    }
    return items;
}

void const* QuasarBaseShell::GetParameterState(long id)
{
    const long lFlags = CtrlGetFlags(id);
    QuasarParamStorage const* const pRecord = StorageRecord(id);
    const uint32_t uState = pRecord ? uint32_t(pRecord->m_uState) : 0u;
    const bool bHidden = lFlags & CCTRLController::kFlagHidden;
    // Flags and record are combined: either one can make the parameter read-only or hidden. The
    // last argument looks at the flags alone and also asks for at least two positions.
    return VXPlugInUserDataCpp_ParameterState(
        lFlags & CCTRLController::kFlagDisabled || uState & QuasarParamStorage::kReadOnly,
        lFlags & CCTRLController::kFlagFixed, bHidden || uState & QuasarParamStorage::kHidden,
        !bHidden && CtrlGetRange(id) >= 1);
}

void QuasarBaseShell::SetParameterState(long id, void const* pState)
{
    const VXPlugInUserDataCpp_ParameterState state(pState);
    QuasarParamStorage* const pRecord = StorageRecord(id);
    if (!state.IsValid() || !pRecord)
        return;
    constexpr uint32_t kBoth = QuasarParamStorage::kHidden | QuasarParamStorage::kReadOnly;
    // Replaces these two bits and keeps the others of the record. Hidden and read-only are set
    // independently of each other.
    pRecord->m_uState = (pRecord->m_uState & ~kBoth) | (state.IsHidden() ? QuasarParamStorage::kHidden : 0u) |
                        (state.IsWriteable() ? 0u : QuasarParamStorage::kReadOnly);
}

void const* QuasarBaseShell::GetParameterValue(long id)
{
    // Longer texts are cut to the size of these buffers.
    char aText[64] = "", aUnit[8] = "";
    const long lPosition = CtrlGetFaderPosition(id);
    float fValue;
    CtrlGetValue(id, fValue);
    CtrlGetValueString(id, aText, sizeof aText, lPosition);
    CtrlGetUnitString(id, aUnit, sizeof aUnit);
    return VXPlugInUserDataCpp_ParameterValue(lPosition, fValue, Text(aText).Get(), Text(aUnit).Get());
}

void QuasarBaseShell::SetParameterPositionValue(long id, long lPosition)
{
    // Setting the position it already has does nothing, so the editor's repeated calls don't reach
    // the host as changes.
    if (CtrlGetFaderPosition(id) != lPosition)
        CtrlSetFaderPosition(id, lPosition, kSourceLibrary);
}

void QuasarBaseShell::SetParameterStringValue(long id, __KolxString const* pText)
{
    long lPosition = 0;
    if (!pText || pText->Text().empty())
        return;
    if (CtrlMapStringToFaderPos(id, pText->Text().c_str(), lPosition))
        SetParameterPositionValue(id, lPosition);
    // Also sent when the text couldn't be read or changed nothing: the editor's field then goes
    // back to the real value. An empty text returns before this.
    BroadcastParameterValueChange(id, nullptr, false);
}

void QuasarBaseShell::GetAllQuickHelpIDs(std::vector<std::string>& vIDs, std::vector<std::string>& vNames)
{
    vIDs.clear();
    vNames.clear();
    if (!m_pPreset)
        return;
    const auto add = [&](int iGroup, int iIndex, std::string const& sName) {
        char aKey[32];
        // A key is made of the lower 16 bits of the plug-in's ID, the group and the index. vIDs
        // and vNames grow together, so equal places belong together.
        std::snprintf(aKey, sizeof aKey, "%u_%u_%u", unsigned(m_ePlugInID) & 0xFFFF, unsigned(iGroup),
                      unsigned(iIndex));
        vIDs.push_back(aKey);
        vNames.push_back(sName);
    };
    for (int i = 0; i < kNumQuasarParams; ++i) {
        ParameterInfoRecord const& record = g_parameterInfo[i];
        const int id = record.id, iHelp = int(record.quickHelpID);
        if (!iHelp)
            continue;
        std::string sName;
        // An empty sName leaves a parameter out. This happens to repeated editor parameters and,
        // further down, to those whose help belongs to another one.
        if (kEditorParams.Has(id)) {
            if (!In(id, kGuiMod2Menu, kGuiMod10Menu) &&
                !In(id, kGuiGroupStarts002, kGuiGroupStarts080)) // the first one of those that repeat is enough
                sName = m_pPreset->getParamName(id, false, false, true);
        } else if (iHelp == id) {
            sName = m_pPreset->getParamCSDisplayName(id, -1);
        } else {
            // The parameter shares the help of another one. If that one stands for the current
            // source, it brings the entry itself, and so the copies for single sources are
            // skipped.
            ParameterInfoRecord const* const pOther = IsServed(iHelp) ? getParameterInfoRecord(iHelp) : nullptr;
            if (!In(id, kSAArpCur, kS4ArpLat) && !In(id, kMr2On, kM10Depth) &&
                !(pOther && pOther->currentSourceBaseID != kNoID))
                sName = m_pPreset->getParamCSDisplayName(id, -1);
        }
        // Editor parameters form group 1 and are counted from 1 there; the others keep their own
        // number in group 0.
        const bool bEditor = kEditorParams.Has(iHelp);
        if (!sName.empty())
            add(bEditor ? 1 : 0, bEditor ? iHelp - kEditorParams.m_iFirst + 1 : iHelp, sName);
    }

    constexpr int kAdditiveGroup = 16, kSpectralGroup = 17, kFirstRackGroup = 31, kFirstSetting = 33;
    // Type 0 has no entries. The others have four places each, even if a knob has no name: type 2,
    // knob 3 gets 4 * 1 + 3 + 1 = 8, so the numbers don't depend on which names exist.
    for (int t = 1; t < kNumAdditiveEffects; ++t)
        for (int p = 0; p < 4; ++p)
            if (const std::string s = m_pPreset->getAdditiveEffectParamName(AdditiveEffectType(t), p, 0, true, false);
                !s.empty())
                add(kAdditiveGroup, 4 * (t - 1) + p + 1, s);
    for (int t = 1; t < kNumSpectralEffects; ++t)
        for (int p = 0; p < 4; ++p)
            if (const std::string s = m_pPreset->getSpectralEffectParamName(SpectralEffectType(t), p, 0, true, false);
                !s.empty())
                add(kSpectralGroup, 4 * (t - 1) + p + 1, s);
    for (int e = 1; e <= kEffectWaveshaper; ++e) {
        if (In(e, kEffectOldDelay, kEffectOldBandReject))
            continue;
        const EffectTypeIndex eKind = getEffectTypeIndex(e);
        int iCount;
        EffectParameterInfo const* p = getEffectAutoParamsByIndex(eKind, iCount);
        // Automated knobs count from 1 and settings from 33, so an effect can have up to 32
        // automated knobs before the numbers meet.
        for (int j = 0; j < iCount; ++j)
            add(kFirstRackGroup + eKind, j + 1, p[j].name);
        p = getEffectNonAutoParamsByIndex(eKind, iCount);
        for (int j = 0; j < iCount; ++j)
            add(kFirstRackGroup + eKind, kFirstSetting + j, p[j].name);
    }
}

// Notifications. Changes while a block is rendered only leave a mark, which idle work reads.

void QuasarBaseShell::sendMessage(int id) { MarkMoved(id, false); }

void QuasarBaseShell::MarkMoved(int id, bool bByHost)
{
    // The marks have kMoved bits; ids outside would write behind them.
    if (id < 0 || id >= kMoved)
        return;
    // Id 130 is bit 2 of word 2. The bit is set before m_bMoved, so that a reader who finds the
    // flag also finds the bit. Several changes of one parameter merge into one mark.
    m_auMoved[bByHost][id / 64].fetch_or(uint64_t(1) << (id & 63), std::memory_order_release);
    m_bMoved = true;
}

void QuasarBaseShell::notifyControlChanged(int id, EventSource eSource, int iValue)
{
    // While changes are told later, neither host nor editors are called from here. The value isn't
    // kept, just the fact that it moved.
    if (CTellingLater::Here()) {
        MarkMoved(id, true); // what players move by MIDI comes through sendMessage
        return;
    }
    // The exchange lets one caller alone report the changed setting. During a setting operation
    // this is left out, and m_bChangeReported stays as it was.
    if (IsMain(id)) {
        // The first change after a reset or a save also marks the setting as changed
        if (!SettingOperation() && !m_bChangeReported.exchange(true))
            AutomationCallback(-1, kHintSettingDirty, iValue, eSource);
        AutomationCallback(id, kHintChanged, iValue, eSource);
    } else if (IsServed(id)) {
        AutomationCallback(id, kHintChangedSilently, iValue, eSource);
    }
    if (!m_bSuppressBroadcasts)
        BroadcastParameterValueChange(id, nullptr, false);
}

// The pad moves the performance controls, and chooses the snapshot; and the other way round
void QuasarBaseShell::setParamDirty(int id, EventSource)
{
    // Other parameters need nothing here; their own change is told through notifyControlChanged.
    if (id != kRemixX && id != kRemixY && id != kPerCur)
        return;
    if (CTellingLater::Here()) {
        m_bPadMoved = true;
        return;
    }
    // Covers the controls and the pad's axes, which lie in one row of ids. Their values may all
    // follow from the pad or the snapshot.
    for (int i = kContrl1; i <= kRemixY; ++i)
        BroadcastParameterValueChange(i, nullptr, false);
    for (int i : { kPerCur, kPerVol })
        BroadcastParameterValueChange(i, nullptr, false);
}

void QuasarBaseShell::broadcastParameterInfoChange(int id)
{
    // On the playing thread a single mark stands for all changes, whatever the id, so the list is
    // refreshed as a whole later.
    if (CPlayingThread::Here())
        m_bRefreshList = true;
    else if (!m_bSuppressBroadcasts)
        BroadcastParameterInfoChange(id, nullptr, CTellingLater::Here());
}

void QuasarBaseShell::broadcastParameterMenuItemsChange(int id)
{
    if (CPlayingThread::Here())
        m_bRefreshList = true;
    else
        BroadcastParameterMenuItemsChange(id, nullptr, CTellingLater::Here());
}

void QuasarBaseShell::broadcastParameterStateChange(int id)
{
    if (CPlayingThread::Here())
        m_bRefreshList = true;
    else if (!m_bSuppressBroadcasts)
        BroadcastParameterStateChange(id, nullptr, CTellingLater::Here());
}

void QuasarBaseShell::notifyParameterListChanged(int id)
{
    // The id is lost when this is told later: the mark asks for the complete list.
    if (CTellingLater::Here())
        m_bRefreshList = true;
    else if (!m_bSuppressBroadcasts)
        AutomationCallback(id, kHintDescriptionsChanged, -1, kSourceLibrary);
}

void QuasarBaseShell::broadcastPropertyChange(void const* pProperty)
{
    if (!m_bSuppressBroadcasts)
        BroadcastPropertyChange(pProperty, nullptr, CTellingLater::Here());
}

void QuasarBaseShell::notifyParameterMoved(int id)
{
    // The order matters to the host: it first drops the automation it has for the parameter, then
    // reads it again.
    for (const TAutoCallbackHint eHint : { kHintDropAutomation, kHintReadAutomation })
        AutomationCallback(id, eHint, -1, kSourceLibrary);
}

void QuasarBaseShell::triggerFullSettingUndoStep()
{
    // While changes are told later, the undo step is left out, not postponed: no mark is set for
    // it.
    if (!CTellingLater::Here())
        TriggerFullSettingUndoStep();
}

// The index -1 stands for no single parameter, as it does with kHintSettingDirty.
void QuasarBaseShell::notifyAllParametersHint21() { AutomationCallback(-1, TAutoCallbackHint(21), -1, kSourceLibrary); }
}
