/*
 * Checks the parameter test plug-in from two sides: the texts and units a host gets for the
 * starting positions, and the values a second thread reads while the first keeps moving the
 * parameters.
 */
#include "framework/TestHost.h"
#include "platform/Preferences.h"
#include <doctest/doctest.h>
#include <algorithm>
#include <thread>

CPlugInShell* NewInstanceCParameterTestShell();

TEST_CASE("One parameter of every kind, as a host sees it")
{
    // Comes before the plug-in is made, so that its construction already finds this store.
    PrefsUseMemoryStore();
    CTestPlugIn plugIn(NewInstanceCParameterTestShell());
    std::string sAll;
    for (long i = 1; i < plugIn->GetNumControllers(); ++i) {
        char aText[64], aUnit[16];
        plugIn->CtrlGetValueString(i, aText, sizeof aText, plugIn->CtrlGetFaderPosition(i));
        plugIn->CtrlGetUnitString(i, aUnit, sizeof aUnit);
        // Parameters with a range of 0 don't appear in the list. A unit follows after a space only
        // if there is one, so "Off" stands alone.
        if (plugIn->CtrlGetRange(i) > 0)
            sAll += std::string(aText) + (*aUnit ? " " : "") + aUnit + ", ";
    }
    CHECK(sAll == "0.0 dB, 20.0 ms, 1000 Hz, 100.9 ms, Off, 25 %, 0.0 dB, 50.0 %, None, 1000.0 Hz, "
                  "Free, 503.8 ms, 2.0 Hz, 1.02 Hz, "
                  "Warm, On, -, A, None, 1 Mod Wheel, 24 bits, "
                  "50 %, 632.5 Hz, 1.51 k Hz, 2.0, 1.51 kHz, C3 (60), 0.00 dB, ");
}

TEST_CASE("The audio thread reads values while they change, and in the end has the last ones")
{
    CTestPlugIn plugIn(NewInstanceCParameterTestShell());
    const long lCount = plugIn->GetNumControllers();
    std::atomic<bool> bEnd{ false };
    std::thread reader([&] {
        float fSum = 0.0f;
        while (!bEnd)
            for (long i = 1; i < lCount; ++i)
                fSum += plugIn->CtrlValue(i);
        // Fails only if the sum is not a number: one such value read would stay in the sum to the
        // end.
        CHECK(fSum == fSum);
    });
    for (long lStep = 0; lStep < 300; ++lStep)
        for (long i = 1; i < lCount; ++i)
            plugIn->CtrlSetFaderPosition(i, lStep * 7919 % (plugIn->CtrlGetRange(i) + 1), kSourceUser);
    bEnd = true;
    // The thread uses the plug-in and locals by reference, so it must end before they do.
    reader.join();
    for (long i = 1; i < lCount; ++i) {
        CAPTURE(i);
        CCTRLController* pCtrl = plugIn->GetController(int(i));
        float fValue = 0.0f;
        // A negative position is taken as 0. The comparison is exact, as the same mapping has to
        // give the stored value.
        pCtrl->MapFaderPosToValue(std::max(pCtrl->GetPosition(), 0L), fValue);
        CHECK(pCtrl->GetValue() == fValue);
    }
}
