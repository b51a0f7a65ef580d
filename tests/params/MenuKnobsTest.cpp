/*
 * Sends a menu and the knobs that depend on it to several plug-ins as automation within one block,
 * once with the menu first and once with the knobs first. The sent knob positions must win over
 * whatever the menu's new entry brings along. Afterwards only the menus go back to where they
 * started, and both orders must leave the same positions behind.
 */
#include "effects/amps/bass/BassAmp2Params.h"
#include "framework/TestHost.h"
#include "instruments/monolith/MonolithParams.h"
#include "instruments/organ/OrganParams.h"
#include <doctest/doctest.h>

CPlugInShell* NewInstanceCMinnowShell();
CPlugInShell* NewInstanceCMonolithShell();
CPlugInShell* NewInstanceCOrganShell();
CPlugInShell* NewInstanceCBassAmp2Shell();
CPlugInShell* NewInstanceCGuitarAmp2Shell();

TEST_CASE("Knobs that a song sends together with their menu are the new entry's, in any order")
{
    // The drum knobs used below lie kPerKnob apart: 600, 635 and 845.
    constexpr long kDrumCategory = 590, kDrumModule = 591, kDrumKnob = 600, kPerKnob = 35, kAmp = 11, kAmpEQ = 12,
                   kAmpReverb = 32;
    using TPoints = std::vector<std::pair<long, long>>; // a parameter and its position
    const struct
    {
        char m_aName[20];
        CPlugInShell* (*m_pFactory)();
        TPoints m_vPoints; // first the menus
        // How many of the leading points are menus. The drum synth has two, a category and a
        // module within it; the others keep the default of 1.
        long m_lMenus = 1;
    } aCases[] = {
        { "Drum Synth",
          NewInstanceCMinnowShell,
          { { kDrumCategory, 2 },
            { kDrumModule, 1 },
            { kDrumKnob, 30 },
            { kDrumKnob + kPerKnob, 700 },
            { kDrumKnob + 7 * kPerKnob, 3 } },
          2 },
        { "Monolith",
          NewInstanceCMonolithShell,
          { { Monolith::kEQModel, 2 }, { Monolith::kEQLow, 5 }, { Monolith::kEQHigh, 10 } } },
        { "Upper manual",
          NewInstanceCOrganShell,
          { { organ::kUpperPreset, 4 }, { organ::kUpperDrawbars, 7 }, { organ::kUpperDrawbars + 8, 1 } } },
        { "Lower manual",
          NewInstanceCOrganShell,
          { { organ::kLowerPreset, 4 }, { organ::kLowerDrawbars, 7 }, { organ::kLowerDrawbars + 8, 1 } } },
        { "Bass Amp Jigsaw",
          NewInstanceCBassAmp2Shell,
          { { BassAmp2::kCompAttack, 1 }, { BassAmp2::kCompAmount, 90 }, { BassAmp2::kCompGain, 20 } } },
        { "Amp Jigsaw", NewInstanceCGuitarAmp2Shell, { { kAmp, 13 }, { kAmpEQ, 2 }, { kAmpReverb, 1 } } },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aName);
        std::vector<long> avLeft[2]; // where the knobs stand once the song goes back to the first entry
        for (const bool bKnobsFirst : { false, true }) {
            CAPTURE(bKnobsFirst);
            CTestPlugIn plugIn(c.m_pFactory());
            // Works on a copy, because it may turn the order round. All points are sent before the
            // single Run, so they reach the same block.
            const auto automate = [&](TPoints v) {
                if (bKnobsFirst)
                    std::reverse(v.begin(), v.end());
                for (auto [lIndex, lPosition] : v)
                    plugIn->CtrlSetFaderPosition(lIndex, lPosition, kSourceAutomation);
                plugIn.Run(512);
            };
            // Must be read before the first automation, since afterwards the menus' starting
            // positions are gone.
            TPoints vBack(c.m_vPoints.begin(), c.m_vPoints.begin() + c.m_lMenus);
            for (auto& [lIndex, lPosition] : vBack)
                lPosition = plugIn->CtrlGetFaderPosition(lIndex);
            plugIn.Run(512);
            automate(c.m_vPoints);
            for (auto [lIndex, lPosition] : c.m_vPoints) {
                CAPTURE(lIndex);
                CHECK(plugIn->CtrlGetFaderPosition(lIndex) == lPosition);
            }
            // Sends the menus alone, without knobs, so the knobs end up wherever the change of
            // entry leaves them. With two menus the reversed order applies here too.
            automate(vBack);
            for (auto [lIndex, lPosition] : c.m_vPoints)
                avLeft[bKnobsFirst].push_back(plugIn->CtrlGetFaderPosition(lIndex));
        }
        // No fixed positions are expected, only that the order in which the points arrived makes
        // no difference.
        CHECK(avLeft[0] == avLeft[1]);
    }
}
