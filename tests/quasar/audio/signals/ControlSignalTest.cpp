/*
 * Checks the slots of a control signal, which choose a modulator and its depth, where a depth is
 * itself a signal with slots, three levels deep. The tests set slots, then read them back after
 * limiting, counting, scaling, inverting and copying.
 */
#include "quasar/audio/signals/ControlSignal.h"
#include <doctest/doctest.h>
#include <initializer_list>

using namespace QuasarAudioLib2;
using doctest::Approx;

TEST_CASE("Quasar control signal: the number of a modulator is always one that its type has")
{
    // What is set, then what has to be stored. Types are limited to 0 to 9, and the number to the
    // last one of the stored type, so type 12 becomes 9 and its number 34 becomes 3.
    const struct
    {
        int m_iType, m_iID, m_iStoredType, m_iStoredID;
    } aCases[] = { { kModNoteProperty, 99, 5, 34 }, { kModMidi, 34, 9, 3 }, { 12, 34, 9, 3 }, { -3, 5, 0, 0 } };
    ControlSignalCSD parameter;
    ControlSignal* aSignals[] = { &parameter, parameter.getSlotSignal(4),
                                  parameter.getSlotSignal(4)->getSlotSignal(2) };
    for (ControlSignal* pSignal : aSignals) {
        for (const auto& c : aCases) {
            CAPTURE(c.m_iType);
            pSignal->setSlotSelector(0, c.m_iType);
            pSignal->setSlotId(0, c.m_iID);
            CHECK(pSignal->getSlotSelector(0) == c.m_iStoredType);
            CHECK(pSignal->getSlotId(0) == c.m_iStoredID);
        }
        pSignal->setSlotSelector(0, kModNoteProperty);
        pSignal->setSlotId(0, 34);
        // A change of type alone has to limit the number that is already there.
        pSignal->setSlotSelector(0, kModMidi); // it has four
        CHECK(pSignal->getSlotId(0) == 3);
    }
}

TEST_CASE("Quasar control signal: slots that are on")
{
    ControlSignalCSD signal;
    CHECK(signal.getFirstFreeSlot() == 0);
    CHECK(signal.getSlotDepth(3) == 1);
    signal.setSlotActive(3, true);
    signal.setSlotActive(7, true);
    // One more than the highest slot that is on, not how many are on.
    CHECK(signal.m_uNumModulators == 8);
    CHECK(signal.getNumSlotsOn() == 2);
    // Slots 0 to 7 are looked at: two are on, six have no type. Slot 1 then gets a type but stays
    // off, so it no longer counts.
    CHECK(signal.getNumSlotsOnOrNone() == 8);
    signal.setSlotSelector(1, kModLfo);
    CHECK(signal.getNumSlotsOnOrNone() == 7);
    signal.clearSlot(7);
    signal.resizeNumModulators();
    CHECK(signal.m_uNumModulators == 4);
    // A cleared slot has the depth that does nothing, unlike a new one, which has 1.
    CHECK(signal.getSlotDepth(7) == 0.5f);
    for (int n = 0; n < 10; ++n)
        signal.setSlotSelector(n, kModLfo);
    CHECK(signal.getFirstFreeSlot() == -1);
}

TEST_CASE("Quasar control signal: scaling and inverting reach all three levels; copies are their own")
{
    ControlSignalCSD signal;
    signal.m_fValue = 0.8f;
    signal.setSlotSelector(2, kModLfo);
    signal.setSlotActive(2, true);
    signal.setSlotDepth(2, 0.7f);
    // References into signal, which owns its slot signals; they show below what scale and invert
    // do at the deeper levels.
    ControlSignalCSD1& depth = *signal.getSlotSignal(2);
    depth.setSlotSelector(4, kModMseg);
    depth.setSlotActive(4, true);
    depth.setSlotDepth(4, 0.6f);
    ControlSignalCSD0& last = *depth.getSlotSignal(4);
    last.setSlotSelector(0, kModAhdsr);
    last.setSlotActive(0, true);
    last.setSlotDepth(0, 0.2f);

    // Copied before the signal changes, once by constructor and once by assignment, to see that
    // both copy the deeper levels too.
    ControlSignalCSD copy(signal), assigned;
    assigned = signal;
    // The value shrinks towards 0, but depths towards their neutral 0.5: 0.7 becomes 0.5 + 0.2 *
    // 0.5 = 0.6, and 0.2 becomes 0.35.
    CHECK(signal.scale(0.5f, false));
    CHECK(signal.m_fValue == Approx(0.4));
    CHECK(signal.getSlotDepth(2) == Approx(0.6));
    CHECK(depth.getSlotDepth(4) == Approx(0.55));
    CHECK(last.getSlotDepth(0) == Approx(0.35));
    // Turns x into 1 - x, which leaves a neutral depth where it is.
    signal.invert();
    CHECK(signal.m_fValue == Approx(0.6));
    CHECK(signal.getSlotDepth(2) == Approx(0.4));
    CHECK(last.getSlotDepth(0) == Approx(0.65));

    for (ControlSignalCSD* pCopy : { &copy, &assigned }) {
        CHECK(pCopy->getSlotSignal(2)->getSlotSignal(4)->getSlotDepth(0) == 0.2f);
        // With true the value too is scaled around 0.5. The result tells that something didn't
        // fit, and the value stops at 1.
        CHECK(!pCopy->scale(4, true)); // 0.8 would become 1.7
        CHECK(pCopy->m_fValue == 1);
    }
    // Assigning an empty signal has to take away the slots that were there.
    copy = ControlSignalCSD();
    CHECK(copy.getSlotSelector(2) == kModNone);
    CHECK(copy.m_uNumModulators == 0);
}
