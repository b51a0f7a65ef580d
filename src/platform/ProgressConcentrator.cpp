/*
 * Merges the jobs filed under one name into a single progress indicator that shows the mean of
 * their progress. Request and Update only change the registry; Process pushes its state to the
 * indicators, so one appears at the first Process after a Request. Release takes it away with the
 * last job of the name. All of them hold the registry's mutex throughout, so each sees whole jobs.
 */
#include "platform/ProgressConcentrator.h"
#include "platform/Collections.h"
#include "platform/Forever.h"
#include "platform/Progress.h"
#include <map>
#include <mutex>

inline namespace vxdsp {

namespace {
struct TJob
{
    float m_fProgress = 0.0f;
    std::string m_sDetail, m_sStatus;
};
struct TName
{
    std::map<unsigned long, TJob> m_Jobs;
    unsigned long m_uIndicator = kVXProgressIndicatorEmptyID; // empty until the indicator is first shown
};
struct TRegistry
{
    std::mutex m_Mutex;
    std::map<std::string, TName> m_Names;
    unsigned long m_uProcessCaller = 0;
};
TRegistry& Registry()
{
    static TForever<TRegistry> s_Registry;
    return *s_Registry;
}

// Needs at least one job, since it dereferences begin() and divides by the count. Release ensures
// this by erasing a name along with its last job.
void Show(std::string const& sName, TName& name)
{
    const auto& [uID, first] = *name.m_Jobs.begin();
    if (name.m_uIndicator == kVXProgressIndicatorEmptyID) {
        const std::string sTitle = first.m_sDetail.empty() ? sName : sName + ": " + first.m_sDetail;
        name.m_uIndicator = VXAcquireProgressIndicator(KolxAdopt(KolxStringCreate(sTitle)).Get(), 3);
    }
    const size_t uJobs = name.m_Jobs.size();
    const std::string sStatus = uJobs == 1 ? first.m_sStatus : std::to_string(uJobs) + " instances";
    VXSetProgressIndicatorInfoText(name.m_uIndicator, KolxAdopt(KolxStringCreate(sStatus)).Get());
    float fSum = 0.0f;
    for (auto const& [uJob, job] : name.m_Jobs)
        fSum += job.m_fProgress;
    VXSetProgressIndicatorValue(name.m_uIndicator, fSum / float(uJobs));
}
}

void CProgressBarConcentrator::Request(char const* pName, unsigned long uID, char const* pDetail, char const* pStatus)
{
    const std::lock_guard<std::mutex> lock(Registry().m_Mutex);
    Registry().m_Names[pName].m_Jobs[uID] = { 0.0f, pDetail ? pDetail : "", pStatus ? pStatus : "" };
}

void CProgressBarConcentrator::Update(char const* pName, unsigned long uID, float fProgress)
{
    const std::lock_guard<std::mutex> lock(Registry().m_Mutex);
    if (const auto i = Registry().m_Names.find(pName); i != Registry().m_Names.end())
        if (const auto j = i->second.m_Jobs.find(uID); j != i->second.m_Jobs.end())
            j->second.m_fProgress = fProgress;
}

void CProgressBarConcentrator::Release(char const* pName, unsigned long uID)
{
    const std::lock_guard<std::mutex> lock(Registry().m_Mutex);
    // Gives up the claim even if the job is unknown, so that the next caller of Process can take
    // over should the old one have stopped calling.
    Registry().m_uProcessCaller = 0;
    const auto i = Registry().m_Names.find(pName);
    if (i == Registry().m_Names.end() || !i->second.m_Jobs.erase(uID) || !i->second.m_Jobs.empty())
        return;
    // If Process hasn't run since the Request, this is still the empty ID, which does nothing.
    VXReleaseProgressIndicator(i->second.m_uIndicator);
    Registry().m_Names.erase(i);
}

void CProgressBarConcentrator::Process(unsigned long uCaller)
{
    const std::lock_guard<std::mutex> lock(Registry().m_Mutex);
    unsigned long& uOwner = Registry().m_uProcessCaller;
    if (Registry().m_Names.empty()) {
        uOwner = 0;
        return;
    }
    if (uOwner != 0 && uOwner != uCaller)
        return;
    uOwner = uCaller;
    for (auto& [sName, name] : Registry().m_Names)
        Show(sName, name);
}
}
