/*
 * Feeds a synthetic voice to the choir, with or without a held key, and measures single
 * frequencies in what comes out. Sing makes the input and collects the output; LevelAt then judges
 * its second half, when the onset is over. Both count on 48000 samples a second.
 */
#include "framework/TestHost.h"
#include "Sound.h"
#include <doctest/doctest.h>

CPlugInShell* NewInstanceCUnisonChoirShell();

enum { kMode = 2, kBendUp, kDirectLevel = 11 };

// What the choir makes of a voice at 196 Hz while a key is held
static std::vector<float> Sing(CTestPlugIn& p, int iKey, int iBend = 8192)
{
    std::vector<float> vVoice(96000), vOut;
    for (size_t i = 0; i < vVoice.size(); ++i)
        for (int n = 1; n < 10; ++n)
            vVoice[i] += 0.1f / float(n) * float(std::sin(2.0 * M_PI * 196.0 * n * double(i) / 48000.0));
    // Key 0 stands for no key at all, so no note is sent.
    if (iKey)
        p.Note(0, iKey, 100);
    // The bend has 14 bits, low seven first: 8192, the centre, is sent as 0 and 64, and 16383 as
    // 127 and 127.
    CMidiEvent<ZeroExtension> bend(0, 0xE0, iBend & 127, iBend >> 7);
    p->MidiEvent(&bend);
    for (size_t i = 0; i < vVoice.size(); i += 480) {
        std::copy_n(vVoice.begin() + long(i), 480, p.m_vIn[0].begin());
        p.Run(480);
        vOut.insert(vOut.end(), p.m_vOut[0].begin(), p.m_vOut[0].begin() + 480);
    }
    return vOut;
}

static double LevelAt(const std::vector<float>& v, double dHz) // in the last second
{
    return std::abs(Partial(v.data() + 48000, 48000, dHz / 48000.0));
}

TEST_CASE("Unison choir: voices sing the singer's note, bent or not, or the one that is played")
{
    const struct
    {
        char m_aWhat[40];
        float m_fMode;
        int m_iBend;
        // Key 57 is held in each case, but its 220 Hz are expected in mode 1 only. In mode 0 a
        // full bend of 12 semitones doubles 196 to 392.
        double m_dHz;
    } aCases[] = { { "as the singer", 0, 8192, 196.0 },
                   { "an octave up", 0, 16383, 392.0 },
                   { "the key's note", 1, 8192, 220.0 } };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        CTestPlugIn p(NewInstanceCUnisonChoirShell(), 0);
        // The input itself contains 196 Hz and, as its second partial, 392, which could pass for
        // the choir.
        p->CtrlSetValue(kDirectLevel, 0.0f);
        p->CtrlSetValue(kBendUp, 12.0f);
        p->CtrlSetValue(kMode, c.m_fMode);
        const std::vector<float> v = Sing(p, 57, c.m_iBend);
        CHECK(LevelAt(v, c.m_dHz) > 0.02);
        // A narrow peak is asked for: at 196 Hz, 6 Hz is about half a semitone.
        CHECK(LevelAt(v, c.m_dHz) > 10.0 * LevelAt(v, c.m_dHz - 6.0));
        CHECK(LevelAt(v, c.m_dHz) > 10.0 * LevelAt(v, c.m_dHz + 6.0));
    }
}

TEST_CASE("Unison choir: without a key only the singer is heard, as late as the host knows")
{
    CTestPlugIn p(NewInstanceCUnisonChoirShell(), 0);
    const std::vector<float> v = Sing(p, 0);
    // Exactly zero up to the reported delay: sound any earlier would mean that the host is told
    // too much.
    CHECK(Peak(v, 0, size_t(p->GetProcessDelay())) == 0.0f);
    CHECK(LevelAt(v, 196.0) > 0.06);
}
