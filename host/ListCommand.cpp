#include "Arguments.h"
#include "Commands.h"
#include "Errors.h"
#include "Json.h"
#include "PlugInCatalogue.h"
#include <algorithm>
#include <cstdio>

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
    std::vector<TPlugInEntry> vEntries = ListPlugIns(bAll && !arguments.Has("host") ? EHostKind::All : eHost);
    if (bAll)
        for (TPlugInEntry& entry : ListUnlistedPlugIns())
            vEntries.push_back(std::move(entry));

    if (arguments.Has("json")) {
        std::string s = "[";
        for (const TPlugInEntry& entry : vEntries) {
            s += s.size() > 1 ? ",\n " : "";
            s += "{\"index\":" + std::to_string(entry.m_lIndex) + ",\"id\":" + std::to_string(entry.m_lID) +
                 ",\"sub\":" + std::to_string(entry.m_lSubID) + ",\"name\":" + JsonText(entry.m_sName);
            if (entry.m_bBuilt)
                s += ",\"category\":" + JsonText(entry.m_sCategory);
            s += std::string(",\"built\":") + (entry.m_bBuilt ? "true}" : "false}");
        }
        std::printf("%s]\n", s.c_str());
        return;
    }
    // What works first
    std::stable_partition(vEntries.begin(), vEntries.end(), [](const TPlugInEntry& entry) { return entry.m_bBuilt; });
    for (const TPlugInEntry& entry : vEntries) {
        const std::string sID =
            std::to_string(entry.m_lID) + (entry.m_lSubID ? ":" + std::to_string(entry.m_lSubID) : "");
        std::printf("%-8s %-34s %s\n", sID.c_str(), entry.m_sName.c_str(),
                    entry.m_bBuilt ? entry.m_sCategory.c_str() : "not built");
    }
}

const TCommand kListCommand = { "list", "[--host main|live|desktop|mobile] [--all] [--json]", List };
