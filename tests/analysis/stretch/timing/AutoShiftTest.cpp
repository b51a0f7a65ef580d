/*
 * Checks how the automatic shift plug-in keeps its scale, root and note switches consistent, and
 * that formant shifting leaves unpitched sound alone. The control tests set fader positions as the
 * user or as automation and read back what the plug-in made of the other controls. A special host
 * slips a change in from a second thread in the middle of such a reaction.
 */
#include "Sound.h"
#include "framework/TestHost.h"
#include <doctest/doctest.h>
#include <thread>
#include <utility>

CPlugInShell* NewInstanceCAutoShiftShell();

// Twelve note switches occupy 5 to 16, just below the root at 17; the scale follows at 18.
enum : long { kNotes = 5, kRoot = 17, kScale, kFormant = 28 };

// Automation switches a note off at the moment when the plug-in chooses a scale by itself
class CAutomatingHost : public CTestHost
{
public:
    long NotifyAutomation(long lID, TAutoCallbackHint, long, EventSource) override
    {
        // Taking the pointer out makes this happen once only, and leaves it null as proof that it
        // did.
        if (CPlugInShell* const p = lID == kScale ? std::exchange(m_pPlugIn, nullptr) : nullptr)
            std::thread([p] { p->CtrlSetFaderPosition(kNotes + 1, 0, kSourceAutomation); }).join();
        return 0;
    }
    CPlugInShell* m_pPlugIn = nullptr;
};

TEST_CASE("Automatic shift: a note that automation switches counts, also while a root is being chosen")
{
    // Declared before the plug-in, so that it is destroyed after it.
    CAutomatingHost host;
    CTestPlugIn plugIn(NewInstanceCAutoShiftShell());
    plugIn->SetHost(&host);
    host.m_pPlugIn = &*plugIn;
    plugIn->CtrlSetFaderPosition(kRoot, 3, kSourceUser);
    // Without the interruption the checks below would prove nothing.
    REQUIRE(!host.m_pPlugIn);
    CHECK(plugIn->CtrlValue(kScale) == 0.0f); // the user's own notes
    CHECK(plugIn->CtrlValue(kRoot) == 0.0f);
    // The switched note wins over the scale just being chosen: the controls fall back to the
    // user's own notes, with no root.
    CHECK(plugIn->CtrlValue(kNotes + 1) == 0.0f);
    CHECK(plugIn->CtrlValue(kNotes) == 1.0f);
}

TEST_CASE("Automatic shift: a scale has a root")
{
    CTestPlugIn plugIn(NewInstanceCAutoShiftShell());
    CCTRLController const& root = *plugIn->GetController(kRoot);
    plugIn->CtrlSetFaderPosition(kScale, 2, kSourceUser);
    CHECK(plugIn->CtrlValue(kRoot) == 1.0f);
    CHECK(!root.GetFaderPosEnabled(0));
    plugIn->CtrlSetFaderPosition(kRoot, 5, kSourceUser);
    plugIn->CtrlSetFaderPosition(kScale, 0, kSourceUser);
    CHECK(plugIn->CtrlValue(kRoot) == 0.0f);
    CHECK(!root.GetFaderPosEnabled(5));
    plugIn->CtrlSetFaderPosition(kScale, 3, kSourceUser);
    // The root chosen earlier comes back, although it read 0 while no scale was set.
    CHECK(plugIn->CtrlValue(kRoot) == 5.0f);
}

TEST_CASE("Automatic shift: a hiss stays as it is when the formants move")
{
    const std::vector<float> vHiss = Noise(48000, 0.1f);
    std::vector<float> avOut[2];
    for (bool bMoved : { false, true }) {
        CTestPlugIn plugIn(NewInstanceCAutoShiftShell());
        plugIn->CtrlSetValue(kFormant, bMoved ? 2.0f : 1.0f);
        plugIn->Reset();
        for (size_t i = 0; i + 480 <= vHiss.size(); i += 480) {
            for (auto& v : plugIn.m_vIn)
                std::copy_n(vHiss.data() + i, 480, v.data());
            plugIn.Run(480);
            avOut[bMoved].insert(avOut[bMoved].end(), plugIn.m_vOut[0].data(), plugIn.m_vOut[0].data() + 480);
        }
    }
    // Two silent outputs would be equal too.
    CHECK(Peak(avOut[0]) > 0.05f);
    CHECK(avOut[0] == avOut[1]);
}
