#pragma once
#include "platform/Random.h"
#include <doctest/doctest.h>
#include <cstdio>
#include <string>
#include <vector>

// What all test programs have in common. Included once a program.

inline bool g_bSameChance = true;

struct CTestRun final : doctest::IReporter
{
    explicit CTestRun(const doctest::ContextOptions&) {}
    // Chance begins the same way in every test case, so that one that passes today passes tomorrow
    void test_case_start(const doctest::TestCaseData&) override
    {
        if (g_bSameChance)
            SeedPlatformRandom32(1);
    }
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
    // A filter that finds nothing is a failure. A program may have no cases at all, as the machine has what they need.
    void test_run_end(const doctest::TestRunStats& run) override
    {
        if (run.numTestCases == 0 || run.numTestCasesPassingFilters > 0)
            return;
        std::fputs("No test case has this name; --list-test-cases lists them.\n", stderr);
        auto& counts = const_cast<doctest::TestRunStats&>(run); // the program's status follows them
        counts.numTestCasesPassingFilters = counts.numTestCasesFailed = 1;
    }
};
REGISTER_LISTENER("test-run", 1, CTestRun);

// Takes names as they stand in the tests: a comma before a space belongs to the name, others are between two filters
inline int RunTests(int iCount, char** ppWords)
{
    std::vector<std::string> vWords(ppWords, ppWords + iCount);
    std::vector<char const*> vpWords;
    for (std::string& s : vWords) {
        for (size_t u = 0; (u = s.find(", ", u)) != s.npos; u += 2)
            if (u > 0 && s[u - 1] != '\\')
                s.insert(u, 1, '\\');
        vpWords.push_back(s.c_str());
    }
    return doctest::Context(iCount, vpWords.data()).run();
}
