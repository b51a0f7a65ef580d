#include "Parameters.h"
#include "Arguments.h"
#include "Errors.h"
#include "HostedPlugIn.h"
#include "ParameterPlaces.h"
#include "Texts.h"
#include "framework/PlugInShell.h"
#include "platform/MainLoop.h"
#include "platform/Notifications.h"
#include <cxxabi.h>
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <iterator>
#include <set>
#include <typeinfo>

using C = CCTRLController;

// Some plug-ins have no controller objects. Their hidden parameters can be set by index, but aren't listed.
static long Flags(CPlugInShell& plugIn, long l)
{
    C const* const p = plugIn.GetController(int(l));
    return p ? p->GetFlags() : plugIn.CtrlGetFlags(l);
}
static bool Exists(CPlugInShell& plugIn, long l)
{
    return plugIn.GetController(int(l)) || (l > 0 && plugIn.CtrlGetRange(l) > 0);
}
// Whether the plug-in keeps the parameter as it is, because it wouldn't load a setting with another value
static bool IsKept(CPlugInShell& plugIn, long l)
{
    C const* const p = plugIn.GetController(int(l));
    return p && p->CheckFlag(C::kFlagFixed) && p->CheckFlag(C::kFlagHidden) &&
           (p->CheckFlag(C::kFlagNotSaved) || p->ValueLoadingBlockedByRestriction());
}
static bool IsListed(CPlugInShell& plugIn, long l)
{
    return Exists(plugIn, l) && !IsKept(plugIn, l) &&
           (plugIn.GetController(int(l)) || !(Flags(plugIn, l) & C::kFlagHidden));
}

static long LastPosition(CPlugInShell& plugIn, long l)
{
    C const* const p = plugIn.GetController(int(l));
    return p ? p->GetMaxPosition() : plugIn.CtrlGetRange(l);
}

// The text that a call writes into a buffer
template <class F> static std::string Text(F&& call)
{
    char aText[256] = "";
    call(aText, sizeof aText);
    return aText;
}
static std::string Name(CPlugInShell& plugIn, long l)
{
    C const* const p = plugIn.GetController(int(l));
    return Text([&](char* pText, size_t u) { p ? p->GetName(pText, u) : plugIn.CtrlGetName(l, pText, u); });
}
static std::string ShortName(CPlugInShell& plugIn, long l)
{
    if (C const* const p = plugIn.GetController(int(l)))
        return p->m_pShortName ? p->m_pShortName : p->m_pName;
    return Text([&](char* pText, size_t u) { plugIn.CtrlGetShortName(l, pText, u); });
}
static std::string Group(CPlugInShell& plugIn, long l)
{
    if (C const* const p = plugIn.GetController(int(l)))
        return p->m_pPath ? p->m_pPath : "";
    return Text([&](char* pText, size_t u) { plugIn.CtrlGetPath(l, pText, u); });
}

static std::string Kind(C const* pCtrl, long lFlags)
{
    if (!pCtrl)
        return lFlags & C::kFlagSwitch ? "Switch" : lFlags & C::kFlagMenu ? "Menu" : "Value";
    int iStatus;
    char* const p = abi::__cxa_demangle(typeid(*pCtrl).name(), nullptr, nullptr, &iStatus);
    const std::string s = p ? p : "";
    std::free(p);
    return s.starts_with("vxdsp::") ? s.substr(7) : s;
}

static std::string ShownNow(CPlugInShell& plugIn, long l)
{
    return ShownAt(plugIn, l, plugIn.GetParameterPositionValue(l)).All();
}

static std::vector<TParameter::TEntry> Entries(CPlugInShell& plugIn, long l, long lLast)
{
    std::vector<TParameter::TEntry> vEntries;
    if (plugIn.GetController(int(l)) || lLast <= 1) { // then the plug-in lists no items, or leaves some out
        for (long lPosition = 0; lPosition <= lLast; ++lPosition)
            if (const TShown shown = ShownAt(plugIn, l, lPosition); shown.m_bThere)
                vEntries.push_back({ lPosition, shown.m_sText, shown.m_fValue });
        return vEntries;
    }
    const KolxReleaseScope scope;
    const VXPlugInUserDataCpp_ParameterMenuItems items(plugIn.GetParameterMenuItems(l));
    for (long i = 0; items.IsValid() && i < items.Count(); ++i) {
        const VXPlugInUserDataCpp_ParameterMenuItem item(items.At(i));
        if (item.IsEnd() || item.IsSeparator() || !item.IsVisible() || !item.GetTitle())
            continue;
        const std::string sPath = item.GetPath() ? item.GetPath()->Text() : "";
        vEntries.push_back({ item.GetTag(), (sPath.empty() ? "" : sPath + ": ") + item.GetTitle()->Text(),
                             ShownAt(plugIn, l, item.GetTag()).m_fValue });
    }
    return vEntries;
}

static TParameter Describe(CPlugInShell& plugIn, long l, long lDefault)
{
    C const* const pCtrl = plugIn.GetController(int(l));
    TParameter p = {};
    p.m_lIndex = l;
    p.m_sName = Name(plugIn, l);
    p.m_sShortName = ShortName(plugIn, l);
    p.m_sGroup = Group(plugIn, l);
    p.m_lPositions = LastPosition(plugIn, l);
    p.m_lFlags = Flags(plugIn, l);
    p.m_sKind = Kind(pCtrl, p.m_lFlags);
    const TShown now = ShownAt(plugIn, l, plugIn.GetParameterPositionValue(l)),
                 byDefault = ShownAt(plugIn, l, lDefault);
    p.m_sText = now.All();
    p.m_fValue = now.m_fValue;
    p.m_sDefault = byDefault.All();
    p.m_fDefault = byDefault.m_fValue;
    if (p.m_lFlags & C::kFlagMenu)
        p.m_vEntries = Entries(plugIn, l, p.m_lPositions);
    if (p.m_vEntries.empty()) {
        DescribeScale(plugIn, p);
    } else {
        p.m_sUnit = now.m_sUnit;
        p.m_fMin = ShownAt(plugIn, l, 0).m_fValue;
        p.m_fMax = ShownAt(plugIn, l, p.m_lPositions).m_fValue;
        for (const TParameter::TEntry& entry : p.m_vEntries)
            if (!PlainText(entry.m_sText).empty())
                p.m_sRange += (p.m_sRange.empty() ? "" : " | ") + entry.m_sText;
    }
    return p;
}

static TParameter Describe(CPlugInShell& plugIn, long l)
{
    return Describe(plugIn, l, plugIn.GetParameterPositionValue(l));
}

// Read-outs have a flag of their own, or are fixed and not saved, or are values that are fixed and hidden from hosts.
// Other fixed parameters follow from something that can change, and menus that follow others can still be set, unless
// the plug-in itself calls them read-outs.
bool TParameter::IsReadOut() const
{
    constexpr long kShows = C::kFlagFixed | C::kFlagNotSaved, kLedMenu = C::kFlagMenu | C::kFlagTakenOver;
    const bool bCanBeSet = (m_lFlags & kLedMenu) == kLedMenu && m_sGroup.find("Read-Outs") == std::string::npos;
    constexpr long kHidden = C::kFlagsInternal | C::kFlagFixed;
    const bool bShown = (m_lFlags & (kHidden | C::kFlagMenu | C::kFlagLed)) == kHidden;
    return m_lFlags & C::kFlagReadout || bShown || ((m_lFlags & kShows) == kShows && !bCanBeSet);
}

bool TParameter::IsForHosts() const
{
    return (m_lFlags & (C::kFlagsInternal | C::kFlagAccessible)) != C::kFlagsInternal;
}

bool TParameter::IsInSemitones() const { return PlainText(m_sUnit) == "s" && m_fMin < 0.0f; }

TPositions PositionsOf(CPlugInShell& plugIn)
{
    TPositions positions;
    for (long i = 0; i < plugIn.GetNumControllers(); ++i)
        if (IsListed(plugIn, i))
            positions[i] = { Name(plugIn, i), ShownNow(plugIn, i), plugIn.GetParameterPositionValue(i) };
    return positions;
}

// Automation takes the way by which every host sends it
static void Move(CPlugInShell& plugIn, long l, long lPosition, EventSource eSource)
{
    C* const p = plugIn.GetController(int(l));
    if (p && (eSource != kSourceAutomation || !plugIn.CtrlIsHostAccessible(p)))
        p->SetFaderPosition(lPosition, C::kModeHost, nullptr, -1, eSource, false);
    else
        plugIn.CtrlSetFaderPosition(l, lPosition, eSource);
}

// Whether the parameter moves others, as macros do: a macro falls back, while the others keep their new positions
static bool MovesOthers(CPlugInShell& plugIn, long lIndex)
{
    const auto Others = [&] {
        std::vector<long> vPositions;
        for (long i = 0; i < plugIn.GetNumControllers(); ++i)
            if (C const* const p = plugIn.GetController(int(i)); i != lIndex && plugIn.CtrlIsHostAccessible(p))
                vPositions.push_back(p->GetPosition());
        return vPositions;
    };
    const std::vector<long> vBefore = Others();
    for (const long l : { 0L, LastPosition(plugIn, lIndex) }) {
        Move(plugIn, lIndex, l, kSourceUser);
        if (Others() != vBefore)
            return true;
    }
    return false;
}

std::vector<std::string> ListUnsaved(CHostedPlugIn& hosted, CPlugInShell& loaded)
{
    CPlugInShell& plugIn = hosted.PlugIn();
    std::vector<long> vUnsaved;
    for (const long l : hosted.m_Set)
        if (IsListed(plugIn, l) &&
            (!Exists(loaded, l) || Name(loaded, l) != Name(plugIn, l) || ShownNow(loaded, l) != ShownNow(plugIn, l)))
            vUnsaved.push_back(l);
    std::vector<std::string> vNames;
    for (const long l : vUnsaved)
        if (!MovesOthers(loaded, l))
            vNames.push_back(Name(plugIn, l));
    return vNames;
}

static long DefaultOf(CPlugInShell& plugIn, long l, const TPositions& defaults)
{
    if (const auto it = defaults.find(l); it != defaults.end())
        if (const auto& [sName, sShown, lPosition] = it->second;
            sName == Name(plugIn, l) && sShown == ShownAt(plugIn, l, lPosition).All())
            return lPosition;
    const KolxReleaseScope scope;
    const VXPlugInUserDataCpp_ParameterInfo info(plugIn.GetParameterInfo(l));
    return info.IsValid() ? info.GetDefaultPosition() : 0;
}

std::vector<TParameter> ListParameters(CPlugInShell& plugIn, TPositions const* pDefaults)
{
    std::vector<TParameter> vParameters;
    for (long i = 0; i < plugIn.GetNumControllers(); ++i)
        if (IsListed(plugIn, i))
            vParameters.push_back(pDefaults ? Describe(plugIn, i, DefaultOf(plugIn, i, *pDefaults))
                                            : Describe(plugIn, i));
    return vParameters;
}

// Tells how to list the parameters in this layout, because another one may have others
static std::string HowToList(const CHostedPlugIn& hosted)
{
    return "'vxhost show " + NameToType(hosted.Entry()) +
           (hosted.Layout() < 0 ? "" : " --io " + std::to_string(hosted.Layout())) + "' lists them";
}

long FindParameter(CHostedPlugIn& hosted, const std::string& sKey, const std::string& sValue)
{
    CPlugInShell& plugIn = hosted.PlugIn();
    if (double dIndex; ReadNumber(sKey, dIndex))
        for (long i = 0; i < plugIn.GetNumControllers(); ++i)
            if (double(i) == dIndex && Exists(plugIn, i))
                return i;
    const std::string sPlain = PlainText(sKey);
    std::vector<long> vFound, vKept;
    std::vector<std::string> vNames;
    bool bGroups = false;
    for (long i = 0; i < plugIn.GetNumControllers(); ++i) {
        // A heading may have the same name as a parameter
        if (!Exists(plugIn, i) || Flags(plugIn, i) & C::kFlagPlaceholder)
            continue;
        const bool bListed = IsListed(plugIn, i);
        if (!bListed && !plugIn.GetController(int(i)))
            continue;
        const std::string sRead = Name(plugIn, i), sName = PlainText(sRead), sGroup = Group(plugIn, i);
        if (bListed)
            vNames.push_back(sRead);
        if (sName != sPlain && PlainText(sGroup) + "/" + sName != sPlain)
            continue;
        bGroups |= !sGroup.empty();
        (bListed ? vFound : vKept).push_back(i);
    }
    if (vFound.size() > 1) {
        std::vector<long> vFitting;
        std::copy_if(vFound.begin(), vFound.end(), std::back_inserter(vFitting),
                     [&](long i) { return FindPlace(plugIn, Describe(plugIn, i), sValue).m_lPosition >= 0; });
        if (vFitting.size() > 1)
            std::erase_if(vFitting, [&](long i) { return Flags(plugIn, i) & C::kFlagNotInUse; });
        if (vFitting.size() == 1)
            return vFitting[0];
        throw TUsageError("'" + sKey + "' names several parameters, " + std::to_string(vFound[0]) + " and " +
                          std::to_string(vFound[1]) + "; use the index" + (bGroups ? " or Group/Name" : ""));
    }
    if (vFound.empty() && vKept.empty())
        throw TUsageError("no parameter '" + sKey + "'; " + HowToList(hosted) + DidYouMean(sKey, vNames));
    return vFound.empty() ? vKept[0] : vFound[0];
}

// Whether the value does something at once and then falls back, as some menu entries do, mostly to an entry that says
// nothing. The same holds for what only hosts tell a plug-in. Plug-ins without controller objects also keep choices
// that only show once something else is on.
static bool IsCommand(CPlugInShell& plugIn, const TParameter& p)
{
    // Hidden but not taken over: parameters that hosts can't reach are both
    constexpr long kTold = C::kFlagHidden | C::kFlagNotSaved;
    if (p.m_lFlags & (C::kFlagCommand | C::kFlagMomentary) || (p.m_lFlags & (kTold | C::kFlagTakenOver)) == kTold)
        return true;
    std::string sRest = PlainText(ShownNow(plugIn, p.m_lIndex));
    std::erase_if(sRest, [](char c) { return c == '-' || c == ' '; });
    return !p.m_vEntries.empty() && (p.m_lFlags & C::kFlagNotSaved || !plugIn.GetController(int(p.m_lIndex)) ||
                                     sRest.empty() || sRest == "none");
}

// Whether another parameter of the same name replaces it at present, such as a delay in the other unit
static bool IsReplaced(CPlugInShell& plugIn, const TParameter& p)
{
    if (!(p.m_lFlags & C::kFlagNotInUse) || p.m_lFlags & C::kFlagTakenOver)
        return false;
    for (long i = 0; i < plugIn.GetNumControllers(); ++i)
        if (Exists(plugIn, i) && !(Flags(plugIn, i) & (C::kFlagNotInUse | C::kFlagPlaceholder)) &&
            Name(plugIn, i) == p.m_sName)
            return true;
    return false;
}

// Prints a text once, however often lanes and repeated songs bring that value; for changes while it plays, only one
// text for each parameter
static void Tell(const TParameter& p, EventSource eSource, const std::string& sText)
{
    static std::set<std::string> s_Told;
    if (s_Told.insert(sText).second &&
        (eSource != kSourceAutomation || s_Told.insert(std::to_string(p.m_lIndex) + p.m_sName).second))
        std::fprintf(stderr, "vxhost: %s\n", Printable(sText).c_str());
}

// Answers why the value can't be set, or an empty text. bOther: the parameter got the nearest number instead.
static std::string TrySet(CHostedPlugIn& hosted, const TParameter& p, const std::string& sValue, EventSource eSource,
                          bool& bOther)
{
    CPlugInShell& plugIn = hosted.PlugIn();
    const long l = p.m_lIndex;
    if (p.IsReadOut())
        return p.m_sName + " can't be set: it only shows something";
    if (IsKept(plugIn, l))
        return p.m_sName + " can't be set: the plug-in keeps it as it is";
    if (IsReplaced(plugIn, p))
        return p.m_sName + " isn't in use with the other settings";
    const TPlace place = FindPlace(plugIn, p, sValue);
    const long lPosition = place.m_lPosition;
    bOther = place.m_bOther;
    if (lPosition < 0)
        return p.m_sName + " can't be '" + sValue + "'; it takes " + p.m_sRange;
    C* const pCtrl = plugIn.GetController(int(l));
    if (pCtrl && pCtrl->GetPosition() == lPosition) {
        // So that rules hear where the lane wants it
        if (eSource == kSourceAutomation && pCtrl->GetFaderPosEnabled(lPosition))
            Move(plugIn, l, lPosition, eSource);
        return "";
    }
    const bool bFree = !pCtrl || pCtrl->GetFaderPosEnabled(lPosition); // else it gets another position
    if (!bFree && p.m_lFlags & (C::kFlagCommand | C::kFlagMomentary | C::kFlagNotSaved)) {
        Tell(p, eSource, "'" + sValue + "' has nothing to do");
        return "";
    }
    const std::string sWanted = ShownAt(plugIn, l, lPosition).All();
    const size_t uFiles = hosted.Host().m_vFiles.size();
    hosted.Host().m_bCancelled = false;
    Move(plugIn, l, lPosition, eSource);
    // Some plug-ins apply the change in an idle call, and the first one after a block may still leave it to the next
    // block
    for (int i = 0; !pCtrl && eSource == kSourceAutomation && i < 2; ++i)
        if (plugIn.GetParameterPositionValue(l) != lPosition)
            hosted.Idle();
    hosted.Host().Check();
    if (plugIn.GetParameterPositionValue(l) == lPosition || ShownNow(plugIn, l) == sWanted ||
        (bFree && IsCommand(plugIn, p)) || hosted.Host().m_vFiles.size() < uFiles ||
        hosted.Host().m_bCancelled) // the parameter has loaded a file, or asked for one
        return "";
    return p.m_sName + " can't be '" + sValue + "' with the other settings; it is " + ShownNow(plugIn, l);
}

// Finds the parameter that keeps a value from being set, by trying others, the nearest ones first. Leaves the plug-in
// in any state.
static std::string FindObstacle(CHostedPlugIn& hosted, long lIndex, const std::string& sValue, EventSource eSource)
{
    constexpr double kPatience = 1.0; // seconds
    constexpr long kMostEntries = 40;
    CPlugInShell& plugIn = hosted.PlugIn();
    hosted.Host().m_vFiles.clear(); // so that no menu entry gets a file to write
    SetAlertHandler([](AlertRecord const&) { return 0; });
    const double dEnd = MainLoop::Now() + kPatience;
    for (long n = 2; n < 2 * plugIn.GetNumControllers(); ++n) {
        const long i = lIndex + (n % 2 ? n / 2 : -n / 2); // -1, 1, -2, 2 and so on
        C* const pOther = plugIn.GetController(int(i));
        if (!pOther || !pOther->CheckFlag(C::kFlagMenu | C::kFlagSwitch) ||
            pOther->CheckFlag(C::kFlagMomentary | C::kFlagHidden | C::kFlagFixed) ||
            pOther->GetMaxPosition() > kMostEntries)
            continue;
        const long lBefore = pOther->GetPosition();
        const auto Set = [&](long l) {
            plugIn.GetController(int(i))->SetFaderPosition(l, C::kModeHost, nullptr, -1, eSource, false);
        };
        for (long l = 0; l <= plugIn.GetController(int(i))->GetMaxPosition() && MainLoop::Now() < dEnd; ++l) {
            if (l == lBefore)
                continue;
            Set(l);
            if (bool bOther;
                Exists(plugIn, lIndex) && TrySet(hosted, Describe(plugIn, lIndex), sValue, eSource, bOther).empty())
                return "; --set \"" + Name(plugIn, i) + "=" + ShownNow(plugIn, i) + "\" before it allows that";
        }
        Set(lBefore);
    }
    return "";
}

void SetParameter(CHostedPlugIn& hosted, long lIndex, const std::string& sValue, EventSource eSource)
{
    CPlugInShell& plugIn = hosted.PlugIn();
    const TParameter p = Describe(plugIn, lIndex);
    bool bOther = false;
    std::string sWhyNot = TrySet(hosted, p, sValue, eSource, bOther);
    if (sWhyNot.empty()) {
        hosted.m_Set.insert(lIndex);
        if (bOther)
            Tell(p, eSource, p.m_sName + " is " + ShownNow(plugIn, lIndex) + ", the nearest to " + sValue);
        return;
    }
    try {
        if (!p.IsReadOut() && !IsKept(plugIn, lIndex))
            sWhyNot += FindObstacle(hosted, lIndex, sValue, eSource);
    } catch (const TFailure&) { // a parameter that was tried needs more than a new value
    }
    throw TUsageError(sWhyNot);
}
