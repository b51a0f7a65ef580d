/*
 * Prints the catalogue's plug-ins for one kind of host, or all of them. The entries are gathered
 * first, with instruments or unlisted plug-ins added where they aren't there yet. Then they go out
 * either as a JSON array in the order of gathering or as a table sorted and headed by category.
 */
#include "Arguments.h"
#include "Commands.h"
#include "Errors.h"
#include "Json.h"
#include "PlugInCatalogue.h"
#include <algorithm>
#include <cstdio>
#include <tuple>

static void List(const std::vector<std::string>& vWords)
{
    const CArguments arguments(vWords, { "host=", "json", "all" });
    if (!arguments.Plain().empty())
        throw TUsageError("list takes no plug-in; 'vxhost show PLUGIN' shows one");
    const std::string sHost = arguments.Text("host", "main");
    const EHostKind eHost =
        sHost == "main"      ? EHostKind::Main
        : sHost == "live"    ? EHostKind::Live
        : sHost == "desktop" ? EHostKind::Desktop
        : sHost == "mobile"  ? EHostKind::Mobile
                             : throw TUsageError("no host '" + sHost + "'; there are main, live, desktop and mobile");
    const bool bAll = arguments.Has("all");
    // --all widens the list to all hosts only if --host is absent. With both, the named host's
    // entries come first and the unlisted ones are still added.
    std::vector<TPlugInEntry> vEntries = ListPlugIns(bAll && !arguments.Has("host") ? EHostKind::All : eHost);
    if (bAll || eHost == EHostKind::Main)
        for (TPlugInEntry& entry : bAll ? ListUnlistedPlugIns() : ListInstruments())
            if (std::ranges::none_of(vEntries, [&](auto& listed) {
                    // Compares with the growing list, so the added entries can't repeat each other
                    // either.
                    return listed.Label() == entry.Label() && listed.m_sWhat == entry.m_sWhat;
                }))
                vEntries.push_back(std::move(entry)); // else another factory of the same one
    // Goes to the error stream, so that standard output stays valid JSON with --json.
    if (bAll)
        for (const std::string& sShared : SharedIdentifiers(vEntries))
            std::fprintf(stderr, "vxhost: %s\n", sShared.c_str());

    if (arguments.Has("json")) {
        std::string s = "[";
        for (const TPlugInEntry& entry : vEntries) {
            // The opening bracket is one character; anything longer means that an entry precedes
            // and needs a comma.
            s += s.size() > 1 ? ",\n " : "";
            s += "{\"index\":" + std::to_string(entry.m_lIndex) + ",\"id\":" + std::to_string(entry.m_lID) +
                 ",\"sub\":" + std::to_string(entry.m_lSubID) + ",\"name\":" + JsonText(entry.m_sName) +
                 ",\"what\":" + JsonText(entry.m_sWhat);
            // Entries that aren't built get no category, and their type is null.
            if (entry.m_bBuilt)
                s += ",\"category\":" + JsonText(entry.m_sCategory) + ",\"type\":\"" + entry.m_sType + "\"";
            s += entry.m_bBuilt ? ",\"built\":true}" : ",\"type\":null,\"built\":false}";
        }
        std::printf("%s]\n", s.c_str());
        return;
    }
    // Sorts by category. Old plug-ins and tests come last: their categories begin with a dash.
    const auto Group = [](const TPlugInEntry& entry) {
        std::string s = !entry.m_bBuilt ? "Not in this build" : entry.m_sCategory;
        if (s.empty())
            s = entry.m_sType == "midi" ? "MIDI" : "Others";
        // False sorts before true: "Dynamics" comes before "-Old", and "Not in this build" after
        // both. The empty category has been replaced above, so s[0] is a real character.
        return std::tuple(!entry.m_bBuilt, s[0] == '-', s);
    };
    // A stable sort, so that entries of one category keep the order in which they were gathered.
    std::stable_sort(vEntries.begin(), vEntries.end(), [&](auto& a, auto& b) { return Group(a) < Group(b); });
    for (size_t i = 0; i < vEntries.size(); ++i) {
        const TPlugInEntry& entry = vEntries[i];
        // Relies on the sort: a heading is due wherever the group differs from the previous
        // entry's.
        if (i == 0 || Group(entry) != Group(vEntries[i - 1]))
            std::printf("%s%s\n", i ? "\n" : "", std::get<2>(Group(entry)).c_str());
        std::printf("  %-8s %-34s %s\n", entry.Number().c_str(), entry.m_sName.c_str(),
                    (entry.m_sWhat.empty() ? entry.m_sType : entry.m_sWhat).c_str());
    }
    if (!bAll && eHost == EHostKind::Main)
        std::printf("\n--host live lists loop player and recorder too, --all everything there is.\n");
}

const TCommand kListCommand = { "list", "[--host main|live|desktop|mobile] [--all] [--json]", List };
