#include "framework/DSPLibLoader.h"
#include "framework/PlugInShell.h"
#include "platform/FileRef.h"
#include "platform/MainLoop.h"
#include "platform/SystemServices.h"

#define PLAIN(hosts, Class, id, sub) __attribute__((weak)) CPlugInShell* NewInstance##Class();
#define VARIANT(hosts, Class, id, sub) __attribute__((weak)) CPlugInShell* NewInstance##Class##_##sub();
#include "framework/PlugInTable.inc"
#undef PLAIN
#undef VARIANT

#define PLAIN(hosts, Class, id, sub) { hosts, NewInstance##Class, EPlugInID(id), sub },
#define VARIANT(hosts, Class, id, sub) { hosts, NewInstance##Class##_##sub, EPlugInID(id), sub },
CDSPLibLoader::TPlugInRow const CDSPLibLoader::m_sPlugTab[kNumPlugIns] = {
#include "framework/PlugInTable.inc"
};
#undef PLAIN
#undef VARIANT

#define PLAIN(hosts, Class, id, sub) #Class,
#define VARIANT(hosts, Class, id, sub) #Class,
static constexpr char const* kClasses[CDSPLibLoader::kNumPlugIns] = {
#include "framework/PlugInTable.inc"
};
#undef PLAIN
#undef VARIANT

bool CRuntimeFeatures::m_bMusicalContextIsProvided, CRuntimeFeatures::m_bSidechainsAreSupported,
    CRuntimeFeatures::m_bMustSuppressDialogs;
bool CRuntimeFeatures::m_bLiveContext, CRuntimeFeatures::m_bSupportsSwitchableMIDIMonoMode,
    CRuntimeFeatures::m_bSimplifyPlugInsForSXdeskoOS;
bool CRuntimeFeatures::m_bSimplifyPlugInsForSXMobix, CRuntimeFeatures::m_bConfigured;

static void Configure(int iType)
{
    if (iType != 1 && iType != 8 && iType != 16 && iType != 32 && iType != 64)
        return;
    CRuntimeFeatures::m_bMusicalContextIsProvided = iType != 16;
    CRuntimeFeatures::m_bSidechainsAreSupported = iType != 16;
    CRuntimeFeatures::m_bMustSuppressDialogs = iType == 32 || iType == 64;
    CRuntimeFeatures::m_bLiveContext = iType == 8;
    CRuntimeFeatures::m_bSupportsSwitchableMIDIMonoMode = iType == 1 || iType == 8 || iType == 16;
    CRuntimeFeatures::m_bSimplifyPlugInsForSXdeskoOS = iType == 32;
    CRuntimeFeatures::m_bSimplifyPlugInsForSXMobix = iType == 64;
    SetSkiffleHost(iType == 32, iType == 64);
}

void CRuntimeFeatures::ConfigureForTryout()
{
    Configure(1);
    m_bConfigured = true;
}

std::vector<CDSPLibLoader::TPlugInRow>& CDSPLibLoader::ExportedPlugs()
{
    static std::vector<TPlugInRow> s_vPlugs;
    return s_vPlugs;
}

long CDSPLibLoader::InitPlugInsForHost(TDSPLibType eType)
{
    MainLoop::Claim();
    const int iType = eType == 128 || eType == 512 ? 1 : eType == 256 ? 8 : int(eType);
    const uint64_t uMask = eType == 512 ? 0x201 : uint64_t(unsigned(iType));
    Configure(iType);
    CRuntimeFeatures::m_bConfigured = true;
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
    CRuntimeFeatures::m_bConfigured = false;
    ExportedPlugs().clear();
}

char const* CDSPLibLoader::GetPlugInClassByIndex(long lIndex)
{
    TPlugInRow const& wanted = ExportedPlugs()[lIndex];
    for (long i = 0; i < kNumPlugIns; ++i)
        if (m_sPlugTab[i].m_eID == wanted.m_eID && m_sPlugTab[i].m_lSubID == wanted.m_lSubID)
            return kClasses[i];
    return "";
}

long CDSPLibLoader::GetPlugInIndexByIDOrSubID(EPlugInID eID)
{
    auto const& vPlugs = ExportedPlugs();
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
    if (lIndex < 0 || size_t(lIndex) >= vPlugs.size() || !vPlugs[lIndex].m_pFactory)
        return nullptr;
    return vPlugs[lIndex].m_pFactory();
}

std::vector<CFileRef> CDSPLibLoader::GetFilesUsedInSetting(void const* pSetting)
{
    std::vector<CFileRef> vFiles;
    const uint32_t uID = CPlugInShell::GetPlugInIDFromSetting(pSetting);
    if (uID != ~0u)
        if (const std::unique_ptr<CPlugInShell> pPlugIn{ NewPlugInByIDOrSubID(EPlugInID(uID)) })
            pPlugIn->GetUsedFiles(pSetting, vFiles);
    return vFiles;
}
