// The parameters that a script declares in its array "PluginParameters"
#include "midi/scripts/javascript/JavaScriptMidiProcessor.h"
#include <strings.h>
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

using TInfo = TMidiProcessorParameterInfo;
static constexpr double kMostEntries = 4000.0; // of a menu
static constexpr double kReadTime = 2.0;       // seconds of processor time, for all parameters

// Leaves 0 if the array is missing or its length isn't a positive number. Limiting the length
// before the conversion keeps a value such as 1e300 within the range of the integer. The count may
// exceed kMostParameters; ReadParameters stops there.
void CJavaScriptMidiProcessor::CountParameters()
{
    m_uParameters = 0;
    const JSContextRef c = m_Engine.Context();
    if (JSObjectHasProperty(c, m_Engine.Global(), CScriptText("PluginParameters")))
        if (const JSValueRef length = Read("PluginParameters.length", nullptr); length && JSValueIsNumber(c, length))
            if (const double d = NumberOf(c, length); d > 0.0)
                m_uParameters = (unsigned long)std::min(d, 1e9);
}

void CJavaScriptMidiProcessor::ReadParameters()
{
    if (!m_Engine.WhyStopped()) { // otherwise the present ones stay
        // One allowance covers the count and all entries, since reading a property can run the
        // script's own getters.
        m_Engine.Allow(kReadTime);
        CountParameters();
        m_vParameters.clear();
        // If the script is stopped on the way, the list ends early and can be shorter than
        // m_uParameters, so an index must be checked against the list itself.
        for (unsigned long i = 0; i < std::min(m_uParameters, kMostParameters) && !m_Engine.WhyStopped(); ++i)
            m_vParameters.push_back(DescribeParameter(i));
    }
    if (m_Engine.WhyStopped())
        ReportStop();
}

// Gives the caller a copy of its own. An index outside the list gives a default description
// instead of null.
std::unique_ptr<TInfo> CJavaScriptMidiProcessor::CreateParameterInfo(long lParameter)
{
    const bool bThere = lParameter >= 0 && size_t(lParameter) < m_vParameters.size();
    return std::make_unique<TInfo>(bThere ? m_vParameters[lParameter] : TInfo());
}

// Reads each property as an expression with the entry as "this". What is missing or of the wrong
// type keeps its default, mostly with a message on the console, so one bad entry doesn't stop the
// others.
TInfo CJavaScriptMidiProcessor::DescribeParameter(unsigned long uParameter)
{
    TInfo info;
    const JSContextRef c = m_Engine.Context();
    const std::string sEntry = "PluginParameters[" + std::to_string(uParameter) + "]";
    const JSValueRef entry = Read(sEntry, nullptr);
    // Returns the defaults rather than skipping the entry, so that later parameters keep their
    // indices.
    if (!entry || !JSValueIsObject(c, entry))
        return info;
    const JSObjectRef self = JSValueToObject(c, entry, nullptr);
    // Later reads can run getters that take the entry out of the array; this keeps it from being
    // collected meanwhile. It must be paired with the unprotect at the end, so there may be no
    // early return in between.
    JSValueProtect(c, self);

    const auto say = [&](std::string const& sText) { ConsoleOutput(sEntry + sText); };
    // Leaves s as it was unless the value is a string, which is how defaults survive.
    const auto text = [&](std::string const& sExpression, std::string& s) {
        const JSValueRef value = Read(sExpression, self);
        const bool bText = value && JSValueIsString(c, value);
        if (bText)
            s = TextOf(c, value);
        return bText;
    };
    const auto number = [&](char const* pExpression, double& d) {
        const JSValueRef value = Read(pExpression, self);
        // Tested as a float, since that is how limits and defaults are stored: 1e300 is finite as
        // a double but not as a float, and is refused.
        const bool bNumber = value && JSValueIsNumber(c, value) && std::isfinite(float(NumberOf(c, value)));
        if (bNumber)
            d = NumberOf(c, value);
        return bNumber;
    };
    const auto isTrue = [&](char const* pExpression) {
        const JSValueRef value = Read(pExpression, self);
        // Only a real true counts; 1 or "true" don't set a flag.
        return value && JSValueIsBoolean(c, value) && JSValueToBoolean(c, value);
    };
    const auto entries = [&]() -> long { // -1: there is no list
        const JSValueRef values = Read("this.valueStrings", self);
        double dLength;
        // A string passes as a list too, with its characters as entries. The length is limited, so
        // a huge one can't make the menu loop endless.
        return values && (JSValueIsObject(c, values) || JSValueIsString(c, values)) &&
                       number("this.valueStrings.length", dLength)
                   ? long(std::clamp(dLength, 0.0, kMostEntries))
                   : -1;
    };
    double d;

    if (!text("this.name", info.m_sName)) {
        info.m_sName = "Parameter " + std::to_string(uParameter);
        say(" is missing a name\t");
    }
    text("this.unit", info.m_sUnit);

    static constexpr struct { char const* m_pWord; int m_iType; } kTypes[] = {
        { "menu", TInfo::kMenu }, { "momentary", TInfo::kMomentary }, { "checkbox", TInfo::kCheckbox },
        { "text", TInfo::kText }, { "target", TInfo::kTarget },       { "log", TInfo::kLog },
    };
    // Case doesn't matter. An unknown word keeps the default type without a message; only a
    // missing type is reported.
    if (std::string sType; text("this.type", sType)) {
        for (auto const& type : kTypes)
            if (strcasecmp(sType.c_str(), type.m_pWord) == 0)
                info.m_iType = type.m_iType;
    } else {
        say(" does not have an entry for type - defaulting to linear\n");
    }
    const bool bScale = info.m_iType == TInfo::kLinear || info.m_iType == TInfo::kLog;

    // Rounds to the nearest whole number, at least 1: 2.6 gives 3, and 0 gives 1.
    if (number("this.numberOfSteps", d))
        info.m_iSteps = int(std::clamp(d + 0.5, 1.0, 1e6));
    else if (bScale)
        say(" does not have an entry for numberOfSteps - defaulting to " + std::to_string(info.m_iSteps) + "\n");

    if (bScale) {
        if (number("this.minValue", d))
            info.m_fMin = float(d);
        else
            say(" is missing a minValue\n");
        if (number("this.maxValue", d))
            info.m_fMax = float(d);
        else
            say(" is missing a maxValue\n");
    } else if (info.m_iType == TInfo::kCheckbox) {
        for (std::string const sKey : { "minValue", "maxValue" })
            if (number(("this." + sKey).c_str(), d))
                say(" has superfluous entry \"" + sKey + "\" - not used for type \"checkbox\"\n");
    } else if (info.m_iType == TInfo::kMomentary) {
        // A momentary button takes just the first string, as its label.
        if (std::string sLabel; entries() > 0 && text("this.valueStrings[0]", sLabel))
            info.m_vValues.push_back(sLabel);
    } else if (info.m_iType == TInfo::kMenu) {
        const long lEntries = entries();
        // The value of a menu is the index of its entry, so three entries give a maximum of 2.
        // Without a list it becomes an Off/On menu with maximum 1.
        info.m_fMax = lEntries < 0 ? 1.0f : float(lEntries - 1);
        if (lEntries < 0)
            info.m_vValues = { "Off", "On" };
        for (long i = 0; i < lEntries; ++i)
            if (std::string s; text("this.valueStrings[" + std::to_string(i) + "]", s))
                info.m_vValues.push_back(s);
    }

    // Targets, texts and momentary buttons may leave out the default without a message.
    if (number("this.defaultValue", d))
        info.m_fDefault = float(d);
    else if (info.m_iType != TInfo::kTarget && info.m_iType != TInfo::kText && info.m_iType != TInfo::kMomentary)
        say(" is missing a defaultValue\n");
    // Automation is on unless the script turns it off; the other two flags have to be asked for.
    info.m_uFlags = (isTrue("this.disableAutomation") ? 0u : unsigned(TInfo::kAutomatable)) |
                    (isTrue("this.hidden") ? unsigned(TInfo::kHidden) : 0u) |
                    (isTrue("this.readOnly") ? unsigned(TInfo::kReadOnly) : 0u);
    JSValueUnprotect(c, self);
    return info;
}
}
