/*
 * Keeps the list of open progress indicators, which work in progress updates and a user interface
 * reads. The worker acquires an indicator, reports values and releases it; the interface takes
 * copies of the list and can cancel an entry. Cancelling only sets a flag, which the worker learns
 * from the result of VXSetProgressIndicatorValue. One mutex guards the list.
 */
#include "platform/Progress.h"
#include "platform/Collections.h"
#include "platform/Forever.h"
#include <algorithm>
#include <mutex>

inline namespace vxdsp {

static std::mutex s_Mutex;
// Hold s_Mutex for as long as the reference is used.
static std::vector<TProgressIndicator>& Indicators()
{
    static TForever<std::vector<TProgressIndicator>> s_vIndicators;
    return *s_vIndicators;
}

// Calls f with the indicator, if it is open
template <class F> static void With(unsigned long uID, F&& f)
{
    const std::lock_guard<std::mutex> lock(s_Mutex);
    for (TProgressIndicator& indicator : Indicators())
        if (indicator.m_uID == uID)
            f(indicator);
}

static std::string TextOf(__KolxString const* pText) { return pText ? pText->Text() : ""; }

unsigned long VXAcquireProgressIndicator(__KolxString const* pTitle, int)
{
    static unsigned long s_uLast = kVXProgressIndicatorEmptyID;
    const std::lock_guard<std::mutex> lock(s_Mutex);
    // Counting up first means that the empty number is not given to the first indicator.
    Indicators().push_back({ ++s_uLast, TextOf(pTitle), "" });
    return s_uLast;
}

void VXSetProgressIndicatorInfoText(unsigned long uID, __KolxString const* pText)
{
    With(uID, [=](TProgressIndicator& indicator) { indicator.m_sText = TextOf(pText); });
}

int VXSetProgressIndicatorValue(unsigned long uID, float fValue, float)
{
    int iCancelled = 0;
    With(uID, [&](TProgressIndicator& indicator) {
        // 1.5 is kept as 1, -0.2 as 0.
        indicator.m_fValue = std::clamp(fValue, 0.0f, 1.0f);
        iCancelled = indicator.m_bCancelled;
    });
    // Also 0 if the indicator has been released.
    return iCancelled;
}

void VXReleaseProgressIndicator(unsigned long uID)
{
    const std::lock_guard<std::mutex> lock(s_Mutex);
    std::erase_if(Indicators(), [=](const TProgressIndicator& indicator) { return indicator.m_uID == uID; });
}

std::vector<TProgressIndicator> OpenProgressIndicators()
{
    const std::lock_guard<std::mutex> lock(s_Mutex);
    return Indicators();
}

void CancelProgressIndicator(unsigned long uID)
{
    With(uID, [](TProgressIndicator& indicator) { indicator.m_bCancelled = true; });
}

bool IsProgressIndicatorCancelled(unsigned long uID)
{
    bool bCancelled = false;
    With(uID, [&](TProgressIndicator& indicator) { bCancelled = indicator.m_bCancelled; });
    return bCancelled;
}
}
