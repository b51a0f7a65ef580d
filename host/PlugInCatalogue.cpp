/*
 * Gathers descriptions of plug-ins from three sources and finds the one that a user means. The
 * sources are the loader's table, two instruments with factories of their own, and factory
 * functions read from the library's ELF symbols. An entry starts with what its source knows;
 * Describe then creates the plug-in briefly to ask for the rest. FindAll searches the table first
 * and the other sources after it, and FindPlugIn turns its result into one entry or an error. The
 * loader is shared state: listing or finding plug-ins initialises it for a kind of host, and it
 * stays that way afterwards.
 */
#include "PlugInCatalogue.h"
#include "Arguments.h"
#include "Errors.h"
#include "Texts.h"
#include "framework/DSPLibLoader.h"
#include "framework/PlugInShell.h"
#include "quasar/shell/EntryPoints.h"
#include <dlfcn.h>
#include <elf.h>
#include <link.h>
#include <algorithm>
#include <cctype>
#include <cstdlib>
#include <cstring>
#include <map>
#include <set>

// The caller owns the plug-in. A factory may itself return null, so having one doesn't mean that
// the plug-in can be created.
std::unique_ptr<CPlugInShell> TPlugInEntry::Create() const
{
    return std::unique_ptr<CPlugInShell>(m_pFactory ? m_pFactory() : nullptr);
}

// A sub-identifier of 0 counts as none. FindAll reads the text back the same way: "154" means 154
// with sub-identifier 0.
std::string TPlugInEntry::Number() const
{
    return std::to_string(m_lID) + (m_lSubID ? ":" + std::to_string(m_lSubID) : "");
}

// Creates the plug-in and asks it
static void Describe(TPlugInEntry& entry)
{
    // Indexed by DrvPlugInType, so the order must follow the values of that enumeration, and a new
    // type needs a text here.
    static constexpr char const* kTypes[] = { "effect", "instrument", "midi" };
    // If nothing is created, the entry keeps the name from its source and m_bBuilt stays false;
    // callers rely on that flag.
    if (const std::unique_ptr<CPlugInShell> pPlugIn = entry.Create()) {
        entry.m_bBuilt = true;
        entry.m_sName = pPlugIn->GetNameText();
        const char* pCategory = pPlugIn->GetCategoryPath();
        entry.m_sCategory = pCategory ? pCategory : "";
        entry.m_sType = kTypes[pPlugIn->GetPlugInType()];
        entry.m_sWhat = pPlugIn->GetWhat() ? pPlugIn->GetWhat() : "";
        // Rows of the table keep the table's identifiers. Entries from elsewhere have index -1 and
        // take the plug-in's own.
        if (entry.m_lIndex < 0) {
            entry.m_lID = long(pPlugIn->GetPlugInID());
            entry.m_lSubID = pPlugIn->GetPlugInSubID();
        }
    }
}

// The table's rows for a kind of host; creates no plug-in
static std::vector<TPlugInEntry> ListRows(EHostKind eHost)
{
    // Must come before ExportedPlugs, which is read for this host. The entries hold copies, so
    // they stay usable when the loader is initialised for another host.
    CDSPLibLoader::InitPlugInsForHost(CDSPLibLoader::TDSPLibType(int(eHost)));
    std::vector<TPlugInEntry> vEntries;
    for (const auto& row : CDSPLibLoader::ExportedPlugs()) {
        TPlugInEntry entry;
        // Equals the row's position because no row is skipped. GetPlugInClassByIndex needs that,
        // or names would go to the wrong rows.
        entry.m_lIndex = long(vEntries.size());
        entry.m_lID = long(row.m_eID);
        entry.m_lSubID = long(row.m_lSubID);
        entry.m_sName = CDSPLibLoader::GetPlugInClassByIndex(entry.m_lIndex);
        entry.m_pFactory = row.m_pFactory;
        vEntries.push_back(std::move(entry));
    }
    return vEntries;
}

std::vector<TPlugInEntry> ListPlugIns(EHostKind eHost)
{
    std::vector<TPlugInEntry> vEntries = ListRows(eHost);
    for (TPlugInEntry& entry : vEntries)
        Describe(entry);
    return vEntries;
}

// All functions "NewInstance...()" that the library exports, by class name
static std::map<std::string, CPlugInShell* (*)()> ExportedFactories()
{
    std::map<std::string, CPlugInShell* (*)()> factories;
    Dl_info info;
    link_map* pMap = nullptr;
    // The address of one of the library's functions leads to the loaded object that contains it.
    // If that fails, the map stays empty and callers simply find fewer plug-ins.
    if (!dladdr1(reinterpret_cast<void*>(&CDSPLibLoader::UnInitPlugIns), &info, reinterpret_cast<void**>(&pMap),
                 RTLD_DL_LINKMAP) ||
        !pMap)
        return factories;
    const ElfW(Sym)* pSymbols = nullptr;
    const char* pNames = nullptr;
    const uint32_t* pHash = nullptr;
    // The dynamic loader has already made these pointers absolute, so the load address isn't added
    // here. Symbol values are still relative, which is why l_addr is added to them below.
    for (const ElfW(Dyn)* p = pMap->l_ld; p->d_tag != DT_NULL; ++p) {
        if (p->d_tag == DT_SYMTAB)
            pSymbols = reinterpret_cast<const ElfW(Sym)*>(p->d_un.d_ptr);
        else if (p->d_tag == DT_STRTAB)
            pNames = reinterpret_cast<const char*>(p->d_un.d_ptr);
        else if (p->d_tag == DT_GNU_HASH)
            pHash = reinterpret_cast<const uint32_t*>(p->d_un.d_ptr);
    }
    if (!pSymbols || !pNames || !pHash)
        return factories;

    // The hash table knows how many symbols there are: the last chain that a bucket starts ends at the last symbol.
    const uint32_t uBuckets = pHash[0], uFirst = pHash[1], uBloomWords = pHash[2];
    // After four header words comes the Bloom filter, whose words are as wide as an address, then
    // the buckets, then the chains. With 64-bit addresses, 2 filter words and 3 buckets, the
    // buckets start at word 4 + 2 * 2 = 8 and the chains at 11.
    const uint32_t* pBuckets = pHash + 4 + uBloomWords * (sizeof(ElfW(Addr)) / 4);
    const uint32_t* pChains = pBuckets + uBuckets;
    // A bucket holds the index of its chain's first symbol, or 0 if it is empty. If all are empty,
    // the maximum lies below uFirst and there is nothing to read.
    uint32_t uLast = *std::max_element(pBuckets, pBuckets + uBuckets);
    if (uLast < uFirst)
        return factories;
    // The lowest bit marks the end of a chain, and chain words start at symbol uFirst. With uFirst
    // 10 and a highest bucket of 25, reading starts at chain word 15; if word 17 is the first with
    // the bit set, the last symbol is 27.
    while (!(pChains[uLast - uFirst] & 1))
        ++uLast;

    for (uint32_t i = uFirst; i <= uLast; ++i) {
        // "_Z", the length of the name, "NewInstance", the class's name, and "v" for no arguments
        const char* p = pNames + pSymbols[i].st_name;
        // A value of 0 means that the symbol isn't defined here. A digit right after "_Z" means a
        // plain function name outside any namespace or class.
        if (!pSymbols[i].st_value || std::strncmp(p, "_Z", 2) != 0 || !std::isdigit((unsigned char)p[2]))
            continue;
        char* pName;
        const unsigned long uLength = std::strtoul(p + 2, &pName, 10);
        const std::string sName(pName);
        // For "_Z14NewInstanceFoov", uLength is 14 and sName is "NewInstanceFoov", 15 characters
        // with the final "v". Cutting the 11 letters of "NewInstance" leaves 14 - 11 = 3, "Foo".
        if (sName.size() != uLength + 1 || sName.back() != 'v' || sName.rfind("NewInstance", 0) != 0)
            continue;
        // The symbol's name doesn't tell the return type, so the cast relies on the naming
        // convention: an exported function NewInstance...() without arguments must return a
        // CPlugInShell*.
        factories[sName.substr(11, uLength - 11)] =
            reinterpret_cast<CPlugInShell* (*)()>(pMap->l_addr + pSymbols[i].st_value);
    }
    return factories;
}

std::vector<TPlugInEntry> ListInstruments()
{
    // The index -1 lets Describe replace these identifiers by the plug-in's own; the ones written
    // here remain if it can't be created.
    std::vector<TPlugInEntry> vEntries = { { -1, 313, 0, "Quasar", "", "", false, CreateQ2Instance },
                                           { -1, 313, 366, "Sample Quasar", "", "", false,
                                             CreateSampleQuasarInstance } };
    for (TPlugInEntry& entry : vEntries)
        Describe(entry);
    return vEntries;
}

std::vector<TPlugInEntry> ListUnlistedPlugIns()
{
    std::vector<TPlugInEntry> vEntries = ListInstruments();
    for (const auto& [sClass, pFactory] : ExportedFactories()) {
        const auto& tab = CDSPLibLoader::m_sPlugTab;
        // Compared by factory address, because the class name from the symbol needn't be the name
        // that the plug-in shows.
        if (std::any_of(std::begin(tab), std::end(tab),
                        [&, p = pFactory](const auto& row) { return row.m_pFactory == p; }))
            continue;
        TPlugInEntry entry;
        entry.m_sName = sClass;
        entry.m_pFactory = pFactory;
        Describe(entry);
        if (entry.m_bBuilt) // the pedal board has pedals that are no plug-ins of their own
            vEntries.push_back(std::move(entry));
    }
    return vEntries;
}

std::vector<std::string> SharedIdentifiers(const std::vector<TPlugInEntry>& vEntries)
{
    // A set, so that the same name from two factories counts once and raises no line. Entries that
    // aren't built are left out.
    std::map<std::string, std::set<std::string>> namesOf; // one plug-in may have several factories
    for (const TPlugInEntry& entry : vEntries)
        if (entry.m_bBuilt)
            namesOf[entry.Number()].insert(entry.m_sName);
    std::vector<std::string> vLines;
    for (const auto& [sNumber, names] : namesOf) {
        std::string sNames;
        for (const std::string& sName : names)
            sNames += (sNames.empty() ? "" : ", ") + sName;
        if (names.size() > 1)
            vLines.push_back("several plug-ins have the identifier " + sNumber + ": " + sNames);
    }
    return vLines;
}

// The plug-ins that fit, those in the table first; vOthers gets others, for suggestions
static std::vector<TPlugInEntry> FindAll(const std::string& sText, std::vector<TPlugInEntry>& vOthers)
{
    double dID = 0.0, dSubID = 0.0;
    const size_t uColon = sText.find(':');
    // "213:20" gives 213 and 20, and "154" gives 154 and 0. If either part is no number, the whole
    // text is taken as a name.
    const bool bByID = ReadNumber(sText.substr(0, uColon), dID) &&
                       (uColon == std::string::npos || ReadNumber(sText.substr(uColon + 1), dSubID));
    const auto Fits = [&](const TPlugInEntry& entry) {
        return bByID ? double(entry.m_lID) == dID && double(entry.m_lSubID) == dSubID
                     : PlainText(entry.m_sName) == PlainText(sText);
    };
    std::vector<TPlugInEntry> vRows = ListRows(EHostKind::All), vFound;
    CDSPLibLoader::InitPlugInsForHost(CDSPLibLoader::kMainHost); // because plug-ins ask which host they serve
    for (TPlugInEntry& entry : vRows) {
        // Rows already have their identifiers, so a search by number creates just the plug-ins
        // that fit. A search by name must create every one, since the row has only the class name
        // until then.
        if (!bByID || Fits(entry))
            Describe(entry);
        if (Fits(entry))
            vFound.push_back(std::move(entry));
        else if (entry.m_bBuilt)
            vOthers.push_back(std::move(entry));
    }
    // By name, the unlisted plug-ins are tried only if the table has no match, so the table wins.
    // By number they are always tried, and a shared identifier then gives several matches. Entries
    // with the label of a found one are dropped.
    if (bByID || vFound.empty()) // a new plug-in may have the identifier of an old one
        for (TPlugInEntry& entry : ListUnlistedPlugIns())
            if (std::none_of(vFound.begin(), vFound.end(), [&](auto& found) { return found.Label() == entry.Label(); }))
                (Fits(entry) ? vFound : vOthers).push_back(std::move(entry)); // else another factory of the same one
    return vFound;
}

// Names of plug-ins that are nearly right, or the plug-ins of a category with such a name
static std::string Suggest(const std::string& sText, const std::vector<TPlugInEntry>& vOthers)
{
    std::vector<std::string> vNames;
    std::string sOfKind, sKind;
    for (const TPlugInEntry& entry : vOthers) {
        vNames.push_back(entry.m_sName);
        // The user may have typed a kind of plug-in instead of a name; the message then lists the
        // plug-ins of that category.
        if (AreAlike(PlainText(sText), PlainText(entry.m_sCategory))) {
            sOfKind += (sOfKind.empty() ? "" : ", ") + entry.m_sName;
            sKind = entry.m_sCategory;
        }
    }
    return DidYouMean(sText, vNames) + (sKind.empty() ? "" : "; in " + sKind + " there are " + sOfKind);
}

TPlugInEntry FindPlugIn(const std::string& sText)
{
    std::vector<TPlugInEntry> vOthers;
    std::vector<TPlugInEntry> vFound = FindAll(sText, vOthers);
    if (vFound.empty())
        throw TUsageError("no plug-in '" + sText + "'; 'vxhost list' shows them" + Suggest(sText, vOthers));
    if (vFound.size() > 1) {
        std::string sList;
        for (const TPlugInEntry& entry : vFound)
            sList += (sList.empty() ? "" : ", ") + entry.Label();
        throw TUsageError("'" + sText + "' fits several plug-ins: " + sList);
    }
    // A single match that can't be created is a TFailure, as the text itself was right.
    if (!vFound[0].m_bBuilt)
        throw TFailure(vFound[0].Label() + " isn't in this build");
    return vFound[0];
}

std::string NameToType(const TPlugInEntry& entry)
{
    const std::string& sName = entry.m_sName;
    // Tries the name just as a user's input would be tried. That is slow, as a search by name
    // creates all plug-ins of the table, and it leaves the loader initialised for the main host.
    try {
        FindPlugIn(sName);
    } catch (const TUsageError&) {
        return entry.Number();
    }
    return sName.find(' ') == std::string::npos ? sName : '"' + sName + '"';
}
