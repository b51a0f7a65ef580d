#include "framework/TestHost.h"
#include <doctest/doctest.h>
#include <thread>
#include <utility>

CPlugInShell* NewInstanceCAutoShiftShell();

enum : long { kNotes = 5, kRoot = 17, kScale };

// Automation switches a note off at the moment when the plug-in chooses a scale by itself
class CAutomatingHost : public CTestHost
{
public:
    long NotifyAutomation(long lID, TAutoCallbackHint, long, EventSource) override
    {
        if (CPlugInShell* const p = lID == kScale ? std::exchange(m_pPlugIn, nullptr) : nullptr)
            std::thread([p] { p->CtrlSetFaderPosition(kNotes + 1, 0, kSourceAutomation); }).join();
        return 0;
    }
    CPlugInShell* m_pPlugIn = nullptr;
};

TEST_CASE("Automatic shift: a note that automation switches counts, also while a root is being chosen")
{
    CAutomatingHost host;
    CTestPlugIn plugIn(NewInstanceCAutoShiftShell());
    plugIn->SetHost(&host);
    host.m_pPlugIn = &*plugIn;
    plugIn->CtrlSetFaderPosition(kRoot, 3, kSourceUser);
    REQUIRE(!host.m_pPlugIn);
    CHECK(plugIn->CtrlValue(kScale) == 0.0f); // the user's own notes
    CHECK(plugIn->CtrlValue(kRoot) == 0.0f);
    CHECK(plugIn->CtrlValue(kNotes + 1) == 0.0f);
    CHECK(plugIn->CtrlValue(kNotes) == 1.0f);
}
