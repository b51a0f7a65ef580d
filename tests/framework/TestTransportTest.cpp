/*
 * Runs a small MIDI effect in the test host, and checks where it hears the song and which notes
 * come back. The test changes the transport, runs a block, and then reads what the effect has put
 * into its members during that block. The song moves on after a block, so the first block behind
 * Play still begins where the song stood.
 */
#include "framework/TestHost.h"
#include <doctest/doctest.h>

// Writes down what it hears of the song, and sends back each note an octave higher
class CListener final : public CPlugInShell
{
public:
    CListener() : CPlugInShell("Listener", nullptr, nullptr, 0) { SetPluginInfo(EPlugInID(1), kMidiEffect, "", ""); }
    tIOConfig const* const* GetIOConfigList() const override { return s_aptNoSound; }
    long OnSetup() override { return 0; }
    void OnReset() override {}
    long GetNumControllers() const override { return 0; }
    void OnExecute(TProcessInfo* pInfo) override
    {
        const CMusicalContext song(pInfo->m_lPosition, pInfo->m_lFrames, GetSampleRate());
        m_dPosition = double(song.lBlockStart) / kSongUnitsPerQuarter;
        m_dBar = double(song.lBarStart) / kSongUnitsPerQuarter;
        m_bPlaying = song.bPlaying;
        m_lSample = pInfo->m_lPosition;
        if (m_Note.status) {
            m_Note.SetData1(m_Note.GetData1() + 12);
            pInfo->m_pEventSink->MidiEvent(&m_Note);
        }
        // Without this, the same note would go out again in the next block.
        m_Note.status = 0;
    }
    long MidiEvent(CMidiEvent<ZeroExtension>* pEvent) override
    {
        m_Note = *pEvent;
        return 0;
    }

    double m_dPosition = 0.0, m_dBar = 0.0;
    bool m_bPlaying = false;
    long m_lSample = 0;
    CMidiEvent<ZeroExtension> m_Note;
};

TEST_CASE("The test host's song stands, plays, jumps and cycles, and it collects what a MIDI effect sends")
{
    auto* const pListener = new CListener;
    CTestPlugIn plugIn(pListener);
    const auto block = [&](long lFrames = 480) { // 0.02 quarter notes at 120 a minute
        plugIn.Run(lFrames);
        return pListener->m_dPosition;
    };
    plugIn.m_Transport.JumpTo(1.0);
    CHECK(block() == doctest::Approx(1.0));
    CHECK(!pListener->m_bPlaying);
    CHECK(pListener->m_lSample == 24000);
    CHECK(block() == doctest::Approx(1.0));
    plugIn.m_Transport.Play();
    block();
    CHECK(block() == doctest::Approx(1.02));
    CHECK(pListener->m_bPlaying);
    // The block that ran while the song stood counts here, too: three blocks lie behind the jump.
    CHECK(pListener->m_lSample == 24000 + 3 * 480);
    plugIn.m_Transport.SetCycle(4.0, 4.05);
    plugIn.m_Transport.JumpTo(4.0);
    // The fourth block would begin at 4.06, which is 0.01 behind the end of the cycle, so it
    // begins at 4.0 + 0.01.
    for (double dExpected : { 4.0, 4.02, 4.04, 4.01 })
        CHECK(block() == doctest::Approx(dExpected));
    CHECK(pListener->m_dBar == doctest::Approx(4.0));

    plugIn.Note(plugIn.m_lPosition + 100, 60, 90);
    block();
    // A second block, to show that the note comes back once.
    block();
    REQUIRE(plugIn.m_pEventSink->m_vEvents.size() == 1);
    CHECK(plugIn.m_pEventSink->m_vEvents[0].GetData1() == 72);
}
