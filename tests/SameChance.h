/*
 * Seeds the platform's random numbers with 1 before each test case, through a doctest listener
 * that runs beside the usual reporter. A test that clears g_bSameChance affects the cases that
 * start after it, until it is set again.
 */
#pragma once
#include "platform/Random.h"
#include <doctest/doctest.h>

// Chance begins the same way in every test case, so that one that passes today passes tomorrow. Included once a
// program.
inline bool g_bSameChance = true;

struct CSameChance final : doctest::IReporter
{
    explicit CSameChance(const doctest::ContextOptions&) {}
    void test_case_start(const doctest::TestCaseData&) override
    {
        if (g_bSameChance)
            SeedPlatformRandom32(1);
    }
    // doctest runs a case again for its further subcases; seeding here too makes a subcase
    // independent of the chance used up by those before it.
    void test_case_reenter(const doctest::TestCaseData& test) override { test_case_start(test); }
    void test_case_end(const doctest::CurrentTestCaseStats&) override {}
    void test_case_exception(const doctest::TestCaseException&) override {}
    void test_case_skipped(const doctest::TestCaseData&) override {}
    void subcase_start(const doctest::SubcaseSignature&) override {}
    void subcase_end() override {}
    void log_assert(const doctest::AssertData&) override {}
    void log_message(const doctest::MessageData&) override {}
    void report_query(const doctest::QueryData&) override {}
    void test_run_start() override {}
    void test_run_end(const doctest::TestRunStats&) override {}
};
REGISTER_LISTENER("same-chance", 1, CSameChance);
