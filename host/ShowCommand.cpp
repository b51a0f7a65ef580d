/*
 * Shows one plug-in's layouts and parameters, as text for people or as JSON for programs. Show
 * creates the plug-in in a chosen layout, notes its untouched positions, applies the settings from
 * the command line and only then prints, so the values are those after the settings. The JSON
 * carries the parameters in full, while the text drops headings, puts the parameters that hosts
 * reach first and may shorten a long list on a terminal.
 */
#include "Arguments.h"
#include "Commands.h"
#include "Errors.h"
#include "HostedPlugIn.h"
#include "Json.h"
#include "Layouts.h"
#include "Parameters.h"
#include "PlugInCatalogue.h"
#include "PlugInOptions.h"
#include "Texts.h"
#include "framework/PlugInShell.h"
#include <unistd.h>
#include <algorithm>
#include <cstdio>
#include <map>
#include <set>
#include <utility>

// The caller adds the brackets, so a layout without busses gives an empty text here and [] in the
// JSON.
static std::string Formats(CPlugInShell& plugIn, long lLayout, bool bInputs)
{
    std::string s;
    const long lCount = bInputs ? plugIn.QueryNumInputBusses(lLayout) : plugIn.QueryNumOutputBusses(lLayout);
    for (long b = 0; b < lCount; ++b)
        s += (b ? "," : "") + std::to_string(int(bInputs ? plugIn.QueryInputBusFormat(lLayout, b)
                                                         : plugIn.QueryOutputBusFormat(lLayout, b)));
    return s;
}

static void PrintJson(const TPlugInEntry& entry, CHostedPlugIn& hosted, const TPositions& defaults)
{
    CPlugInShell& plugIn = hosted.PlugIn();
    // JsonText has to bring its own quotation marks. m_sType is put between quotes as it is, so it
    // must not contain characters that JSON escapes.
    std::string s = "{\"id\":" + std::to_string(entry.m_lID) + ",\"sub\":" + std::to_string(entry.m_lSubID) +
                    ",\"name\":" + JsonText(entry.m_sName) + ",\"what\":" + JsonText(entry.m_sWhat) +
                    ",\"short_name\":" + JsonText(plugIn.GetShortNameText() ? plugIn.GetShortNameText() : "") +
                    ",\"category\":" + JsonText(entry.m_sCategory) + ",\"type\":\"" + entry.m_sType +
                    "\",\"latency\":" + std::to_string(long(hosted.Latency())) + ",\n \"io\":[";
    for (long i = 0; i < plugIn.GetNumIOConfigurations(); ++i)
        s += std::string(i ? ", " : "") + "{\"id\":" + std::to_string(plugIn.GetIOConfigList()[i]->id) +
             ",\"inputs\":[" + Formats(plugIn, i, true) + "],\"outputs\":[" + Formats(plugIn, i, false) + "]}";
    s += "],\n \"parameters\":[";
    bool bFirst = true;
    // The defaults come from the positions noted before any settings, so "default" and "value" can
    // differ.
    for (const TParameter& p : ListParameters(plugIn, &defaults)) {
        s += bFirst ? "\n  " : ",\n  ";
        bFirst = false;
        s += "{\"index\":" + std::to_string(p.m_lIndex) + ",\"name\":" + JsonText(p.m_sName) +
             ",\"short_name\":" + JsonText(p.m_sShortName) + ",\"group\":" + JsonText(p.m_sGroup) + ",\"unit\":" +
             JsonText(!p.m_bInUnit        ? ""
                      : p.IsInSemitones() ? "st"
                                          : PitchUnit(p.m_sUnit)) +
             ",\"kind\":" + JsonText(p.m_sKind) + ",\"min\":" + NumberText(p.m_fMin) +
             ",\"max\":" + NumberText(p.m_fMax) + ",\"positions\":" + std::to_string(p.m_lPositions) +
             ",\"default\":" + NumberText(p.m_fDefault) + ",\"default_text\":" + JsonText(p.m_sDefault) +
             ",\"value\":" + NumberText(p.m_fValue) + ",\"value_text\":" + JsonText(p.m_sText) +
             ",\"flags\":" + std::to_string(p.m_lFlags) + ",\"entries\":[";
        // The last character tells whether a comma is due: it is "[" before the first entry and
        // "}" after each one.
        for (const TParameter::TEntry& e : p.m_vEntries)
            s += std::string(s.back() == '[' ? "" : ",") + "{\"position\":" + std::to_string(e.m_lPosition) +
                 ",\"text\":" + JsonText(e.m_sText) + ",\"value\":" + NumberText(e.m_fValue) + "}";
        s += std::string("],\"for_hosts\":") + (p.IsForHosts() ? "true" : "false") + "}";
    }
    // Printed in one go, so an exception while the text is built leaves no half JSON behind.
    std::printf("%s]}\n", s.c_str());
}

// The text, filled up with spaces to a width in characters
static std::string Column(std::string s, long lWidth)
{
    s = Printable(s);
    // Counts the bytes that begin a UTF-8 character, because printf's own widths count bytes.
    // "Größe" has 7 bytes but 5 characters, so a width of 16 adds 11 spaces. Text wider than the
    // column isn't cut.
    const long lSeen = std::count_if(s.begin(), s.end(), [](char c) { return (c & 0xC0) != 0x80; });
    return s.append(size_t(std::max(lWidth - lSeen, 0L)), ' ');
}

static constexpr size_t kLongList = 250, kLongMenu = 100; // rows, bytes

// Prints the parameters, first those that hosts can reach. A terminal gets long lists shortened: long menus are cut,
// and of rows that differ only in the numbers of their names the first is shown.
static void PrintParameters(std::vector<TParameter> vParameters)
{
    std::erase_if(vParameters, [](auto& p) { return p.m_lFlags & CCTRLController::kFlagPlaceholder; }); // headings
    std::stable_partition(vParameters.begin(), vParameters.end(), [](auto& p) { return p.IsForHosts(); });
    const bool bShorten = vParameters.size() > kLongList && isatty(STDOUT_FILENO);
    std::map<std::string, long> longMenus; // the first parameter with each long menu
    std::set<std::string> shown;           // rows of a shortened list, without the numbers in their names
    bool bForHosts = true, bShortened = false;
    for (const TParameter& p : vParameters) {
        // The partition put these parameters behind those for hosts, so exchange lets the heading
        // out once, before the first of them.
        if (!p.IsForHosts() && std::exchange(bForHosts, false)) {
            const bool bCanBeSet =
                std::ranges::any_of(vParameters, [](auto& other) { return !other.IsForHosts() && !other.IsReadOut(); });
            std::printf("\nHosts don't show these now%s\n\n",
                        bCanBeSet
                            ? ", but they can be set: the editor's own, what others lead, what needs another choice"
                            : ", and they can't be set");
            // A row that resembles one above the heading is still shown once below it.
            shown.clear();
        }
        const std::string sName = (p.m_sGroup.empty() ? "" : p.m_sGroup + "/") + p.m_sName;
        std::string sRange = p.m_sRange;
        if (bShorten) {
            std::string sRow = sName;
            // Takes out the digits of the group, too. "Band 1 Gain" and "Band 12 Gain" become the
            // same name, but the second row is dropped only if its text and range agree as well.
            std::erase_if(sRow, [](char c) { return c >= '0' && c <= '9'; });
            if (!shown.insert(sRow + '\n' + p.m_sText + '\n' + sRange).second) {
                bShortened = true;
                continue;
            }
        }
        // emplace stores the full menu as the key before sRange is cut, and rows skipped above
        // don't get here, so "(as 12)" points to a parameter whose row is printed. This applies to
        // unshortened lists, too.
        if (const auto [it, bNew] = longMenus.emplace(sRange, p.m_lIndex); !bNew && sRange.size() > kLongMenu) {
            sRange = "(as " + std::to_string(it->second) + ")";
        } else if (const size_t uEnd = sRange.rfind(" | ", kLongMenu);
                   bShorten && sRange.size() > kLongMenu && uEnd != std::string::npos) {
            // Cuts at the last separator that starts at or before byte 100, so no entry is split:
            // with separators at 40, 90 and 130, the first 90 bytes stay. A menu without a
            // separator in that range stays whole.
            sRange = sRange.substr(0, uEnd) + " | ...";
            bShortened = true;
        }
        if (p.IsReadOut())
            sRange = "(shows) " + sRange;
        std::printf("%4ld  %s %s %s\n", p.m_lIndex, Column(sName, 32).c_str(), Column(p.m_sText, 16).c_str(),
                    Printable(sRange).c_str());
    }
    if (bShortened)
        std::printf("\nThis list is shortened: long menus are cut, and of rows that differ only in a number the first "
                    "is shown.\nWith '| less' behind the command you see all.\n");
}

static void Show(const std::vector<std::string>& vWords)
{
    const CArguments arguments(vWords, { "json", "set=*", "settings=", "file=*", "project=", "io=" });
    if (arguments.Plain().size() != 1)
        throw TUsageError("show takes one plug-in, by identifier or name");
    const TPlugInEntry entry = FindPlugIn(arguments.Plain()[0]);
    CHostedPlugIn::TSetup setup;
    // -1 stands for no --io, and only then does an effect get a layout picked for it, with an
    // instance made just for that question.
    setup.m_lLayout = arguments.Whole("io", -1, 0, 1000000);
    if (setup.m_lLayout < 0 && entry.m_sType == "effect") // because most sounds are stereo
        setup.m_lLayout = LayoutForStereo(*entry.Create());
    CHostedPlugIn hosted(entry, setup);
    // Has to stay before ApplySettings, which may change the positions.
    const TPositions defaults = PositionsOf(hosted.PlugIn());
    // Done before the first output, so a setting that throws leaves standard output empty.
    if (arguments.Has("set") || arguments.Has("settings") || arguments.Has("file")) {
        CheckTimes(arguments, 0.0);
        ApplySettings(arguments, hosted, {});
        hosted.Prepare({});
        hosted.Host().Check();
        hosted.Host().CheckAnswers();
    }
    if (arguments.Has("json")) {
        PrintJson(entry, hosted, defaults);
        return;
    }
    std::printf("%s (%s)%s, latency %ld frames\n", entry.m_sName.c_str(), entry.Number().c_str(),
                entry.m_sCategory.empty() ? "" : (", " + entry.m_sCategory).c_str(), long(hosted.Latency()));
    if (!entry.m_sWhat.empty())
        std::printf("%s\n", entry.m_sWhat.c_str());
    // hosted.Layout() is an identifier, as --io takes it, while the loop below counts places in
    // the list, so it is converted first.
    const long lLayouts = hosted.PlugIn().GetNumIOConfigurations(),
               lShown = hosted.PlugIn().GetIndexForIOConfigurationID(hosted.Layout());
    for (long i = 0; i < lLayouts; ++i)
        std::printf("%s--io %-3ld %s%s\n", i ? "" : "\n", hosted.PlugIn().GetIOConfigList()[i]->id,
                    DescribeLayout(hosted.PlugIn(), i).c_str(), i == lShown && lLayouts > 1 ? " (shown here)" : "");
    std::printf("\n");
    PrintParameters(ListParameters(hosted.PlugIn()));
}

const TCommand kShowCommand = {
    "show",
    "PLUGIN [--set KEY=VALUE]... [--settings FILE] [--file PATH]... [--project FOLDER] [--io ID]\n"
    "                      [--json]",
    Show,
    "Lists a plug-in's layouts and parameters, with what they stand at and what can be set.\n"
    "--set, --settings, --file, --project  show it as render would play it: a choice may bring other parameters\n"
    "--io ID                               the parameters of another layout than the stereo one\n"
    "--json                                for programs\n"
};
