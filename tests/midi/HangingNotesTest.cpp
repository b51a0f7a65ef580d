#include "Sound.h"
#include "framework/PlugInShell.h"
#include "platform/Host.h"
#include "platform/MusicalContext.h"
#include <doctest/doctest.h>
#include <random>
#include <string>

CPlugInShell* NewInstanceCMidiTransposerShell();
CPlugInShell* NewInstanceCMidiNoteRepeaterShell();
CPlugInShell* NewInstanceCMidiRandomizerShell();
CPlugInShell* NewInstanceCMidiModifierShell();
CPlugInShell* NewInstanceCMidiVelocityDynamicShell();
CPlugInShell* NewInstanceCMidiChordTriggerShell();
CPlugInShell* NewInstanceCMidiModulationShell();

namespace {
struct TSounding : IMidiEventSink
{
    void MidiEvent(CMidiEvent<ZeroExtension>* pEvent) override
    {
        int& i = m_aNotes[pEvent->Channel()][pEvent->GetData1() & 127];
        if (pEvent->Kind() == 0x90) {
            ++i;
            ++m_iPlayed;
        } else if (pEvent->Kind() == 0x80) {
            i = std::max(i - 1, 0);
        }
    }
    int m_aNotes[16][128] = {}, m_iPlayed = 0;
};
}

TEST_CASE("MIDI effects: whatever is turned while notes are held, none hangs")
{
    const struct
    {
        std::string m_sName;
        CPlugInShell* (*m_Create)();
    } aEffects[] = {
        { "transposer", NewInstanceCMidiTransposerShell },    { "note repeater", NewInstanceCMidiNoteRepeaterShell },
        { "randomizer", NewInstanceCMidiRandomizerShell },    { "modifier", NewInstanceCMidiModifierShell },
        { "velocity", NewInstanceCMidiVelocityDynamicShell }, { "chord trigger", NewInstanceCMidiChordTriggerShell },
        { "modulator", NewInstanceCMidiModulationShell },
    };
    constexpr long kBlock = 480, kRate = 48000;
    for (auto const& effect : aEffects)
        for (unsigned uSeed = 1; uSeed <= 10; ++uSeed) {
            CAPTURE(effect.m_sName);
            CAPTURE(uSeed);
            CSpeakerHost host;
            const std::unique_ptr<CPlugInShell> pPlugIn(effect.m_Create());
            pPlugIn->SetHost(&host);
            REQUIRE(pPlugIn->SelectIOConfiguration(0));
            REQUIRE(pPlugIn->CPlugInShell::Setup(float(kRate), kBlock, 0, VXDSPPlugIn::kNormalQuality) == 0);
            std::mt19937 random(uSeed);
            const auto dice = [&](int n) { return int(random() % unsigned(n)); };
            bool abHeld[2][128] = {};
            TSounding sounding;
            long lTime = 0;
            const auto send = [&](int iChannel, int iNote) {
                bool& bHeld = abHeld[iChannel][iNote];
                bHeld = !bHeld;
                CMidiEvent<ZeroExtension> event(lTime + dice(kBlock), uint8_t((bHeld ? 0x90 : 0x80) | iChannel), iNote,
                                                bHeld ? 1 + dice(127) : 64);
                pPlugIn->MidiEvent(&event);
            };
            TransportState transport;
            transport.bPlaying = true;
            const auto run = [&] {
                transport.lPosition = lTime;
                SetTransportState(transport);
                TProcessInfo info(lTime, kBlock, nullptr, nullptr, &sounding);
                pPlugIn->Execute(&info);
                lTime += kBlock;
            };
            for (int i = 0; i < 300; ++i) {
                if (dice(2))
                    send(dice(2), 40 + dice(40));
                if (dice(8) == 0) {
                    const long l = 1 + dice(int(pPlugIn->GetNumControllers()) - 1);
                    if (pPlugIn->CtrlGetRange(l) > 0)
                        pPlugIn->CtrlSetFaderPosition(l, dice(int(pPlugIn->CtrlGetRange(l)) + 1), kSourceUser);
                }
                if (dice(20) == 0)
                    pPlugIn->Idle();
                run();
                if (dice(50) == 0)
                    pPlugIn->Reset();
            }
            for (int c : { 0, 1 })
                for (int k = 0; k < 128; ++k)
                    if (abHeld[c][k])
                        send(c, k);
            run();
            pPlugIn->SetBypass(); // no more echoes
            for (int i = 0; i < 20; ++i)
                run();
            int iHanging = 0;
            for (auto const& aChannel : sounding.m_aNotes)
                for (int i : aChannel)
                    iHanging += i;
            CHECK(iHanging == 0);
            CHECK(sounding.m_iPlayed > 0);
        }
    ResetTransportState();
}
