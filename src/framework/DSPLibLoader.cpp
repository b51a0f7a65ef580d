/*
 * Gives a host its list of plug-ins and creates them by position or identifier. The plug-in table
 * is included three times under different macros: to declare the factories, to fill m_sPlugTab and
 * to list the class names. InitPlugInsForHost sets the feature flags and copies the rows whose
 * host bits match into ExportedPlugs. Indices taken and returned by the other methods refer to
 * that list, so it has to run before them; UnInitPlugIns empties it.
 */
#include "framework/DSPLibLoader.h"
#include "framework/PlugInShell.h"
#include "platform/FileRef.h"
#include "platform/Forever.h"
#include "platform/MainLoop.h"
#include "platform/SystemServices.h"

#define PLAIN(hosts, Class, id, sub) CPlugInShell* NewInstance##Class();
#define VARIANT(hosts, Class, id, sub) CPlugInShell* NewInstance##Class##_##sub();
#include "framework/PlugInTable.inc"
#undef PLAIN
#undef VARIANT
__attribute__((weak)) CPlugInShell* NewInstanceCMidiJavaScriptShell(); // null in builds without JavaScriptCore

inline namespace vxdsp {

#define PLAIN(hosts, Class, id, sub) { hosts, NewInstance##Class, EPlugInID(id), sub },
#define VARIANT(hosts, Class, id, sub) { hosts, NewInstance##Class##_##sub, EPlugInID(id), sub },
static CDSPLibLoader::TPlugInRow const kRows[] = {
#include "framework/PlugInTable.inc"
};
constinit std::span<CDSPLibLoader::TPlugInRow const> const CDSPLibLoader::m_sPlugTab = kRows;
#undef PLAIN
#undef VARIANT

#define PLAIN(hosts, Class, id, sub) #Class,
#define VARIANT(hosts, Class, id, sub) #Class,
// Comes from the same include as kRows, so entry i here names the class of row i;
// GetPlugInClassByIndex relies on that.
static constexpr char const* kClasses[] = {
#include "framework/PlugInTable.inc"
};
#undef PLAIN
#undef VARIANT

bool CRuntimeFeatures::m_bMusicalContextIsProvided, CRuntimeFeatures::m_bSidechainsAreSupported,
    CRuntimeFeatures::m_bMustSuppressDialogs;
bool CRuntimeFeatures::m_bLiveContext, CRuntimeFeatures::m_bSupportsSwitchableMIDIMonoMode,
    CRuntimeFeatures::m_bSimplifyPlugInsForSXdeskoOS;
bool CRuntimeFeatures::m_bSimplifyPlugInsForSXMobix, CRuntimeFeatures::m_bConfigured;

static void Configure(CDSPLibLoader::TDSPLibType eType)
{
    using L = CDSPLibLoader;
    const bool bMain = eType == L::kMainHost, bLive = eType == L::kLiveHost, bNoSong = eType == L::kHostWithoutSong,
               bDesktop = eType == L::kSimpleDesktopHost, bMobile = eType == L::kSimpleMobileHost;
    // Compares whole values, not bits: a combination such as 1 | 8 = 9 equals none of the kinds
    // and leaves the flags as they were.
    if (!bMain && !bLive && !bNoSong && !bDesktop && !bMobile)
        return;
    CRuntimeFeatures::m_bMusicalContextIsProvided = !bNoSong;
    CRuntimeFeatures::m_bSidechainsAreSupported = !bNoSong;
    CRuntimeFeatures::m_bMustSuppressDialogs = bDesktop || bMobile;
    CRuntimeFeatures::m_bLiveContext = bLive;
    CRuntimeFeatures::m_bSupportsSwitchableMIDIMonoMode = bMain || bLive || bNoSong;
    CRuntimeFeatures::m_bSimplifyPlugInsForSXdeskoOS = bDesktop;
    CRuntimeFeatures::m_bSimplifyPlugInsForSXMobix = bMobile;
    SetSkiffleHost(bDesktop, bMobile);
}

void CRuntimeFeatures::ConfigureForTryout()
{
    // Sets the flags as for the main host but builds no list, so ExportedPlugs stays as it is.
    Configure(CDSPLibLoader::kMainHost);
    m_bConfigured = true;
}

std::vector<CDSPLibLoader::TPlugInRow>& CDSPLibLoader::ExportedPlugs()
{
    static TForever<std::vector<TPlugInRow>> s_vPlugs;
    return *s_vPlugs;
}

long CDSPLibLoader::InitPlugInsForHost(TDSPLibType eType)
{
    MainLoop::Claim();
    // Configure knows the five plain kinds only, so the others are mapped first: 128 and 512
    // become 1, 256 becomes 8. For 512 the mask below keeps its own bit as well, 512 | 1 = 513.
    const TDSPLibType eServed = eType == kMainHostToo || eType == kMainHostWithMore ? kMainHost
                                : eType == kLiveHostToo                             ? kLiveHost
                                                                                    : eType;
    // The bits that rows of m_sPlugTab have
    const uint64_t uMask = unsigned(eType == kMainHostWithMore ? eType | kMainHost : eServed);
    Configure(eServed);
    CRuntimeFeatures::m_bConfigured = true;
    // A second call thus replaces the list instead of adding to it, and indices from before no
    // longer hold.
    ExportedPlugs().clear();
    for (TPlugInRow const& row : m_sPlugTab)
        if (row.m_uHosts & uMask)
            ExportedPlugs().push_back(row);
    VUraDER::Initialise();
    VUraDER::SetFastMode();
    return long(ExportedPlugs().size());
}

void CDSPLibLoader::UnInitPlugIns()
{
    VUraDER::SetDefaultMode();
    // The other feature flags keep the values of the last host.
    CRuntimeFeatures::m_bConfigured = false;
    ExportedPlugs().clear();
}

char const* CDSPLibLoader::GetPlugInClassByIndex(long lIndex)
{
    // No range check here, unlike in NewPlugInByIndex: lIndex must lie within the exported list.
    TPlugInRow const& wanted = ExportedPlugs()[lIndex];
    // Rows for other hosts are left out of the exported list, so its index doesn't fit kClasses.
    // The pair of identifiers leads back to the table row.
    for (size_t i = 0; i < m_sPlugTab.size(); ++i)
        if (m_sPlugTab[i].m_eID == wanted.m_eID && m_sPlugTab[i].m_lSubID == wanted.m_lSubID)
            return kClasses[i];
    return "";
}

long CDSPLibLoader::GetPlugInIndexByIDOrSubID(EPlugInID eID)
{
    auto const& vPlugs = ExportedPlugs();
    // Runs from the back, so the last of several matches wins. An empty list ends the loop at
    // once.
    for (long i = long(vPlugs.size()); i-- > 0;)
        if (eID > 127 ? vPlugs[i].m_eID == eID && vPlugs[i].m_lSubID == 0 : vPlugs[i].m_lSubID == long(eID))
            return i;
    return -1;
}

long CDSPLibLoader::GetPlugInIndexByIDAndSubID(EPlugInID eID, long lSubID)
{
    auto const& vPlugs = ExportedPlugs();
    for (long i = long(vPlugs.size()); i-- > 0;)
        if (vPlugs[i].m_eID == eID && vPlugs[i].m_lSubID == lSubID)
            return i;
    return -1;
}

CPlugInShell* CDSPLibLoader::NewPlugInByIndex(long lIndex)
{
    auto const& vPlugs = ExportedPlugs();
    // Also catches the -1 of a failed lookup, so the creators by identifier answer null for an
    // unknown plug-in, and for a row whose factory this build lacks.
    if (lIndex < 0 || size_t(lIndex) >= vPlugs.size() || !vPlugs[lIndex].m_pFactory)
        return nullptr;
    return vPlugs[lIndex].m_pFactory();
}

std::vector<CFileRef> CDSPLibLoader::GetFilesUsedInSetting(void const* pSetting)
{
    std::vector<CFileRef> vFiles;
    const uint32_t uID = CPlugInShell::GetPlugInIDFromSetting(pSetting);
    // ~0u is taken as a setting without an identifier. Otherwise a temporary plug-in is created
    // just to interpret the setting, and deleted once it has added its files; if none can be
    // created, the list stays empty.
    if (uID != ~0u)
        if (const std::unique_ptr<CPlugInShell> pPlugIn{ NewPlugInByIDOrSubID(EPlugInID(uID)) })
            pPlugIn->GetUsedFiles(pSetting, vFiles);
    return vFiles;
}
}
