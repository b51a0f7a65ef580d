/*
 * Drives progress indicators on three levels: the plain functions, the concentrator that merges
 * jobs of one name, and the manager with nested steps. Each test plays both the work and the user,
 * reading what is shown from OpenProgressIndicators and cancelling by ID. Indicators must be gone
 * before the next test, as they share one list.
 */
#include "platform/Progress.h"
#include "platform/ProgressConcentrator.h"
#include "platform/ProgressManager.h"
#include <doctest/doctest.h>

TEST_CASE("Progress: indicators hold their values, and a cancel reaches the work")
{
    const unsigned long uID = VXAcquireProgressIndicator(nullptr, 3);
    CHECK(uID != kVXProgressIndicatorEmptyID);
    // The result says whether to stop: 0 to go on, 1 once cancelled. The value is held to 1.0 at
    // most.
    CHECK(VXSetProgressIndicatorValue(uID, 2.0f) == 0);
    REQUIRE(OpenProgressIndicators().size() == 1);
    CHECK(OpenProgressIndicators()[0].m_fValue == 1.0f);
    CancelProgressIndicator(uID);
    CHECK(VXSetProgressIndicatorValue(uID, 0.5f) == 1);
    VXReleaseProgressIndicator(uID);
    // A second release changes nothing, and a released ID no longer reports its cancel.
    VXReleaseProgressIndicator(uID);
    CHECK(VXSetProgressIndicatorValue(uID, 0.5f) == 0);
    CHECK(OpenProgressIndicators().empty());
}

TEST_CASE("Progress: jobs of one name share an indicator, which the first caller moves until a job ends")
{
    using C = CProgressBarConcentrator;
    const auto Shown = [] { return OpenProgressIndicators().at(0); };
    C::Update("Room", 1, 0.5f); // nobody asked for it
    C::Process(1);
    CHECK(OpenProgressIndicators().empty());
    C::Request("Room", 1, nullptr, "Opening Hall");
    C::Update("Room", 1, 0.5f);
    C::Process(1);
    CHECK(Shown().m_sTitle == "Room");
    CHECK(Shown().m_sText == "Opening Hall");
    CHECK(Shown().m_fValue == 0.5f);
    C::Request("Room", 2, nullptr, "Opening Cave");
    C::Process(2); // not its turn
    CHECK(Shown().m_sText == "Opening Hall");
    C::Process(1);
    CHECK(Shown().m_sText == "2 instances");
    // The mean of both jobs: job 1 stands at 0.5 and job 2 has reported nothing yet, so (0.5 + 0)
    // / 2.
    CHECK(Shown().m_fValue == 0.25f);
    C::Release("Room", 1);
    C::Process(2);
    CHECK(Shown().m_sText == "Opening Cave");
    C::Release("Room", 2);
    CHECK(OpenProgressIndicators().empty());
}

TEST_CASE("Progress: a step can have steps of its own, and the user cancels only what may be cancelled")
{
    VXProgressIndicatorManager manager("Test");
    const unsigned long uID = manager.newProgressIndicator("Loading", 0.0f, 4);
    const auto Value = [&] {
        // Values are read after a refresh, which brings the manager's state to the open
        // indicators.
        manager.refreshAll();
        return OpenProgressIndicators().at(0).m_fValue;
    };
    manager.incrementProgressIndicator(uID, 1, "Source A");
    CHECK(Value() == 0.25f);
    CHECK(OpenProgressIndicators()[0].m_sText == "Source A");
    // Divides the next quarter into two steps, so one of them adds 0.125 to 0.25. Too many steps
    // can't leave that quarter: after the pop the value is 0.5.
    manager.pushNewContext(uID, 2);
    manager.incrementProgressIndicator(uID, 1, "");
    CHECK(Value() == 0.375f);
    manager.incrementProgressIndicator(uID, 5, ""); // more than there are
    manager.popCurrentContext(uID);
    CHECK(Value() == 0.5f);
    CHECK_FALSE(manager.wasProgressIndicatorCancelled(uID));
    CancelProgressIndicator(uID);
    CHECK(manager.wasProgressIndicatorCancelled(uID));
    manager.deleteProgressIndicator(uID);
    CHECK(OpenProgressIndicators().empty());

    // The last argument forbids cancelling, so the user's cancel has no effect.
    const unsigned long uFixed = manager.newProgressIndicator("Saving", 0.0f, 4, false);
    CancelProgressIndicator(uFixed);
    CHECK_FALSE(manager.wasProgressIndicatorCancelled(uFixed));
}
