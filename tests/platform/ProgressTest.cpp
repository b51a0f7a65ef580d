#include "platform/Progress.h"
#include "platform/ProgressConcentrator.h"
#include <doctest/doctest.h>

TEST_CASE("Progress: indicators hold their values, and a cancel reaches the work")
{
    const unsigned long uID = VXAcquireProgressIndicator(nullptr, 3);
    CHECK(uID != kVXProgressIndicatorEmptyID);
    CHECK(VXSetProgressIndicatorValue(uID, 2.0f) == 0);
    REQUIRE(OpenProgressIndicators().size() == 1);
    CHECK(OpenProgressIndicators()[0].m_fValue == 1.0f);
    CancelProgressIndicator(uID);
    CHECK(VXSetProgressIndicatorValue(uID, 0.5f) == 1);
    VXReleaseProgressIndicator(uID);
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
    CHECK(Shown().m_fValue == 0.25f);
    C::Release("Room", 1);
    C::Process(2);
    CHECK(Shown().m_sText == "Opening Cave");
    C::Release("Room", 2);
    CHECK(OpenProgressIndicators().empty());
}
