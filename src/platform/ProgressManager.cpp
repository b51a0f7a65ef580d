/*
 * Counts the steps of long work and passes the result to the host at a limited rate. Each
 * indicator has a stack of contexts: a push splits the step under way, an increment counts in the
 * top context, and a pop completes one step of the context below. These calls only change the
 * records under m_Mutex; the new state goes out through refreshAll, which therefore has to be
 * called repeatedly.
 */
#include "platform/ProgressManager.h"
#include "platform/Clocks.h"
#include "platform/Collections.h"
#include "platform/Progress.h"
#include <algorithm>

inline namespace vxdsp {

// Each context divides one step of the context below it. With 1 of 4 steps done, and 1 of 2 in a
// context above, this gives 1/4 + 1/8 = 0.375.
float VXProgressIndicatorManager::TIndicator::Value() const
{
    float fValue = 0.0f, fStep = 1.0f; // fStep: a step's share of the whole
    for (const TContext& context : m_vContexts) {
        fStep /= float(std::max(context.m_uSteps, 1u));
        fValue += fStep * float(context.m_uDone);
    }
    return fValue;
}

// Holds m_Mutex while f runs, so f must not call a method that locks it again. An unknown ID does
// nothing.
template <class F> void VXProgressIndicatorManager::With(unsigned long uID, F&& f)
{
    const std::lock_guard<std::mutex> lock(m_Mutex);
    for (TIndicator& indicator : m_vIndicators)
        if (indicator.m_uID == uID)
            f(indicator);
}

void VXProgressIndicatorManager::Show(TIndicator& indicator)
{
    if (!indicator.m_sText.empty())
        VXSetProgressIndicatorInfoText(indicator.m_uID, KolxAdopt(KolxStringCreate(indicator.m_sText)).Get());
    VXSetProgressIndicatorValue(indicator.m_uID, indicator.Value());
    indicator.m_bChanged = false;
    indicator.m_dShown = MonotonicSeconds();
}

VXProgressIndicatorManager::~VXProgressIndicatorManager()
{
    for (const TIndicator& indicator : m_vIndicators)
        VXReleaseProgressIndicator(indicator.m_uID);
}

unsigned long VXProgressIndicatorManager::newProgressIndicator(const std::string& sTitle, float fInterval,
                                                               unsigned uSteps, bool bCanBeCancelled)
{
    const unsigned long uID = VXAcquireProgressIndicator(KolxAdopt(KolxStringCreate(sTitle)).Get(), 1);
    const std::lock_guard<std::mutex> lock(m_Mutex);
    m_vIndicators.push_back({ uID, fInterval, bCanBeCancelled, {}, "" });
    if (uSteps)
        m_vIndicators.back().m_vContexts.push_back({ uSteps });
    return uID;
}

void VXProgressIndicatorManager::pushNewContext(unsigned long uID, unsigned uSteps)
{
    With(uID, [=](TIndicator& indicator) { indicator.m_vContexts.push_back({ uSteps }); });
}

void VXProgressIndicatorManager::popCurrentContext(unsigned long uID)
{
    With(uID, [](TIndicator& indicator) {
        // The lowest context stays, as there is none below it to receive the finished step.
        if (indicator.m_vContexts.size() < 2)
            return;
        indicator.m_vContexts.pop_back();
        TContext& below = indicator.m_vContexts.back();
        below.m_uDone = std::min(below.m_uDone + 1, below.m_uSteps);
        indicator.m_bChanged = true;
    });
}

void VXProgressIndicatorManager::incrementProgressIndicator(unsigned long uID, unsigned uCount,
                                                            const std::string& sText)
{
    With(uID, [&](TIndicator& indicator) {
        if (!indicator.m_vContexts.empty()) {
            TContext& context = indicator.m_vContexts.back();
            // Adds no more than is left, so m_uDone can't pass m_uSteps: at 3 of 5, a uCount of 10
            // adds 2.
            context.m_uDone += std::min(uCount, context.m_uSteps - context.m_uDone);
        }
        if (!sText.empty())
            indicator.m_sText = sText;
        indicator.m_bChanged = true;
    });
}

bool VXProgressIndicatorManager::wasProgressIndicatorCancelled(unsigned long uID)
{
    bool bCancelled = false;
    With(uID,
         [&](TIndicator& indicator) { bCancelled = indicator.m_bCanBeCancelled && IsProgressIndicatorCancelled(uID); });
    return bCancelled;
}

void VXProgressIndicatorManager::deleteProgressIndicator(unsigned long uID)
{
    const std::lock_guard<std::mutex> lock(m_Mutex);
    if (std::erase_if(m_vIndicators, [=](const TIndicator& indicator) { return indicator.m_uID == uID; }))
        VXReleaseProgressIndicator(uID);
}

void VXProgressIndicatorManager::refreshAll()
{
    const std::lock_guard<std::mutex> lock(m_Mutex);
    // A change that comes too soon keeps m_bChanged set, so a later call shows it.
    for (TIndicator& indicator : m_vIndicators)
        if (indicator.m_bChanged && MonotonicSeconds() >= indicator.m_dShown + indicator.m_fInterval)
            Show(indicator);
}
}
