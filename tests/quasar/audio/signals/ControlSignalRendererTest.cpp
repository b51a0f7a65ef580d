/*
 * Runs the control renderer block by block on made-up modulation sources and compares the points
 * it writes with values worked out by hand. Fixture stands in for a preset: it holds the source
 * values, the maps, the signal and the renderer, and notes what would be displayed. A test sets
 * the signal and its sources, then calls Render, once for each block. The renderer remembers its
 * last value from block to block, so the order of these calls matters; a new one starts right at
 * its target.
 */
#include "quasar/audio/signals/ControlSignalRenderer.h"
#include "quasar/audio/signals/Envelope.h"
#include "quasar/EmptyPreset.h"
#include <doctest/doctest.h>
#include <algorithm>
#include <cmath>

using namespace QuasarAudioLib2;
using doctest::Approx;

namespace {
struct Fixture : EmptyPreset
{
    Fixture()
    {
        // Type 0 has no sources and keeps its null pointer.
        for (int i = 1; i < kNumModTypes; ++i)
            m_apValues[i] = m_aValues[i];
        m_aLfoBipolar[1] = true;
        m_aMaps[2].setNumValuesPerPoint(2); // turns everything upside down
        // The first value of a point is the map's output: 0 gives 1 and 1 gives 0.
        m_aMaps[2].insert(0, { 1, 0.5f });
        m_aMaps[2].insert(1, { 0, 0.5f });
    }
    Envelope* getMmpEnvelopes() override { return m_aMaps; }
    void getMidiCtrlBiPolar(bool* p) const override { std::fill_n(p, 4, false); }
    void setParamModulatedDisplayValue(int id, float fValue) override
    {
        m_iShownID = id;
        m_fShown = fValue;
    }

    // Fills the five points of source i, so it's constant over a block.
    void SetSource(ModType eType, int i, float fValue) { std::fill_n(m_aValues[eType] + 5 * i, 5, fValue); }
    // Renders one block and returns its last point. The caller may pass room for five points to
    // see the way there.
    float Render(float* pPoints = nullptr, bool bMultiply = false)
    {
        float aPoints[5];
        pPoints = pPoints ? pPoints : aPoints;
        const ModSources sources(*this, 16000, m_apValues, m_aLfoBipolar);
        m_Renderer.getValues(sources, m_Signal, pPoints, true, bMultiply);
        return pPoints[4];
    }

    float m_aValues[kNumModTypes][35 * 5] = {};
    const float* m_apValues[kNumModTypes] = {};
    bool m_aLfoBipolar[16] = {};
    Envelope m_aMaps[32];
    ControlSignalCSD m_Signal;
    ControlSignalRenderer m_Renderer;
    int m_iShownID = -1;
    float m_fShown = -1;
};

// Switches on one slot. The type goes first, as the number is limited to what the current type
// has. iMap counts from 1, and 0 means no map. It also works on the signal of a slot, to modulate
// a depth.
void Modulate(ControlSignal& signal, int iSlot, ModType eType, int i, float fDepth, int iMap = 0)
{
    signal.setSlotSelector(iSlot, eType);
    signal.setSlotId(iSlot, i);
    signal.setSlotDepth(iSlot, fDepth);
    signal.setSlotOption(iSlot, iMap);
    signal.setSlotActive(iSlot, true);
}
}

TEST_CASE("Quasar rendered control: glides within 15 ms, also when it turns round on the way")
{
    Fixture f;
    f.m_Signal.m_iParamID = 77;
    // The first block jumps to the value, so it's spent on 0 before anything glides.
    CHECK(f.Render() == 0);
    float fLast = 0;
    const auto glide = [&](float fValue, int iBlocks) {
        f.m_Signal.m_fValue = fValue;
        for (int i = 0; i < iBlocks; ++i) {
            float aPoints[5];
            f.Render(aPoints);
            // A block starts with the point the last one ended with, which leaves four new
            // milliseconds in each.
            CHECK(aPoints[0] == Approx(fLast));
            for (int k = 0; k < 4; ++k)
                CHECK(std::abs(aPoints[k + 1] - aPoints[k]) < 0.068f); // a point is a millisecond
            fLast = aPoints[4];
        }
    };
    glide(1, 2);
    // Two blocks are 8 ms of 15. The next glide starts anew from there and has 15 ms again, so 11
    // / 15 of it are left after one block.
    CHECK(fLast == Approx(8 / 15.0));
    glide(0, 1); // back to where it came from
    CHECK(fLast == Approx(8 / 15.0 * 11 / 15));
    glide(0.3f, 5);
    // Five blocks are 20 ms, so the glide is over and the value has to be exact.
    CHECK(fLast == 0.3f);
    CHECK(f.m_fShown == 0.3f);
    CHECK(f.m_iShownID == 77);
}

TEST_CASE("Quasar rendered control: smoothing limits every movement")
{
    Fixture f;
    f.m_Signal.m_fSmoothing = 0.5f; // two seconds from end to end
    f.Render();
    Modulate(f.m_Signal, 0, kModPerform, 3, 1);
    f.SetSource(kModPerform, 3, 1);
    // 250 blocks of 4 ms are one second, half of the way from 0 to 1.
    for (int i = 0; i < 250; ++i)
        f.Render();
    CHECK(f.m_fShown == Approx(0.5).epsilon(0.001));
    f.m_Signal.setSlotActive(0, false); // no jump back
    // One block on the way down: 4 ms of 2 s are 0.002.
    CHECK(f.Render() == Approx(0.498).epsilon(0.001));
    // The 0.498 left take 249 blocks, so 260 are enough to reach exactly 0.
    for (int i = 0; i < 260; ++i)
        f.Render();
    CHECK(f.m_fShown == 0);
}

TEST_CASE("Quasar rendered control: what modulators do")
{
    const struct
    {
        char m_aWhat[48];
        // A plain function pointer, so the lambdas below can't capture anything and get the
        // fixture passed in.
        void (*m_pSetUp)(Fixture&);
        bool m_bMultiply;
        float m_fResult;
    } aCases[] = {
        { "a full source adds", [](Fixture& f) { Modulate(f.m_Signal, 9, kModAhdsr, 2, 0.6f); }, false, 0.4f },
        { "or takes away", [](Fixture& f) { Modulate(f.m_Signal, 0, kModAhdsr, 2, 0.45f); }, false, 0.1f },
        { "no depth", [](Fixture& f) { Modulate(f.m_Signal, 0, kModAhdsr, 2, 0.5f); }, false, 0.2f },
        { "a bipolar one at its peak adds half", [](Fixture& f) { Modulate(f.m_Signal, 0, kModLfo, 1, 1); }, false,
          0.7f },
        { "the result is limited", [](Fixture& f) { Modulate(f.m_Signal, 0, kModLfo, 1, 0); }, false, 0 },
        { "a map", [](Fixture& f) { Modulate(f.m_Signal, 0, kModLfo, 1, 0.6f, 3); }, false, 0.1f },
        { "a map that isn't there", [](Fixture& f) { Modulate(f.m_Signal, 0, kModLfo, 1, 0.6f, 33); }, false, 0.3f },
        { "scaled by a half", [](Fixture& f) { Modulate(f.m_Signal, 0, kModMseg, 0, 1); }, true, 0.1f },
        { "scaled by a half of the depth", [](Fixture& f) { Modulate(f.m_Signal, 0, kModMseg, 0, 0.75f); }, true,
          0.15f },
        { "muted by its opposite", [](Fixture& f) { Modulate(f.m_Signal, 0, kModAhdsr, 2, 0); }, true, 0 },
        { "a modulated depth",
          [](Fixture& f) {
              Modulate(f.m_Signal, 0, kModAhdsr, 2, 0.5f);
              // The depth becomes 0.7, which counts as 0.4, so the full source gives 0.2 + 0.4.
              Modulate(*f.m_Signal.getSlotSignal(0), 4, kModMseg, 0, 0.9f); // 0.5 + 0.5 * 0.4
          },
          false, 0.6f },
        { "a modulated depth of a depth",
          [](Fixture& f) {
              Modulate(f.m_Signal, 0, kModAhdsr, 2, 0.5f);
              Modulate(*f.m_Signal.getSlotSignal(0), 4, kModMseg, 0, 0.5f);
              // The middle depth becomes 0.75 and counts as 0.5; half of that from the source is
              // the 0.25 in the sum.
              Modulate(*f.m_Signal.getSlotSignal(0)->getSlotSignal(4), 0, kModMseg, 0, 1); // 0.5 + 0.5 * 0.25
          },
          false, 0.45f },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        // A new fixture for each case, so that no glide from the case before gets into the single
        // block.
        Fixture f;
        f.SetSource(kModAhdsr, 2, 1);
        f.SetSource(kModMseg, 0, 0.5f);
        f.SetSource(kModLfo, 1, 0.5f);
        f.m_Signal.m_fValue = 0.2f;
        c.m_pSetUp(f);
        CHECK(f.Render(nullptr, c.m_bMultiply) == Approx(c.m_fResult));
    }
}
