/*
 * Sends synthetic voices and noise through the pitch corrector and measures which note comes out,
 * first on the effect object alone and then through the plug-in with a test host. The note is
 * measured in the second second of sound, so that the correction has the first one to settle.
 * Other cases turn root, scale and note switches and read back what the controls agree on, or let
 * them take over the key of the song.
 */
#include "../../Material.h"
#include "../delay/RunDelay.h"
#include "effects/pitch/DezodArirection.h"
#include "effects/pitch/ScaleMenu.h"
#include "framework/TestHost.h"
#include <doctest/doctest.h>

CPlugInShell* NewInstanceCDezodArirectionShell();

using FX = CDezodArirection;

// The pitch of the second second, as a note
static double HeardNote(std::vector<float> const& v, double dNear, float fFs)
{
    const auto search = [&](double dMiddle, double dRange, double dStep, long lFrames) {
        double dBest = 0.0, dNote = 0.0;
        for (double d = dMiddle - dRange; d < dMiddle + dRange; d += dStep)
            if (const double dLevel = std::abs(Partial(v.data() + long(fFs), lFrames, NoteHz(d) / double(fFs)));
                dLevel > dBest) {
                dBest = dLevel;
                dNote = d;
            }
        return dNote;
    };
    // The coarse pass looks at a quarter of a second, whose broad peaks are hard to miss in steps
    // of 0.1. The fine pass uses the narrower peaks of a whole second, and its range of 0.12
    // reaches a little beyond one coarse step. The result lies on a grid of 0.01, finer than the
    // tolerances of the checks.
    return search(search(dNear, 1.5, 0.1, long(fFs) / 4), 0.12, 0.01, long(fFs));
}

TEST_CASE("Pitch correction: a voice lands on the nearest note that is allowed")
{
    for (bool bNeural : { false, true })
        for (float fFs : { 48000.0f, 192000.0f })
            for (const auto& [dSung, dWanted] :
                 { std::pair(40.3, 40.0), { 57.3, 57.0 }, { 68.6, 69.0 }, { 60.8, 60.0 } }) {
                CAPTURE(bNeural);
                CAPTURE(fFs);
                CAPTURE(dSung);
                FX fx(fFs, 1, nullptr, 4096);
                fx.Coefficients(FX::kNeural, bNeural);
                // This is what the voice at 60.8 is for: note 61 would be only 0.2 away, but
                // without it 60 at a distance of 0.8 is nearer than 62 at 1.2.
                fx.Coefficients(FX::kUse + 1, 0.0f); // no C sharp
                fx.Coefficients(FX::kResponse, 20.0f);
                fx.SetOffline(true);
                fx.Reset();
                const TSound in = { Sung(2.0, fFs, [&](double) { return NoteHz(dSung); }) };
                const TSound out = Play(fx, in, 500);
                CHECK(std::abs(HeardNote(out[0], dWanted, fFs) - dWanted) < 0.05);
                CHECK(LargestBend(out[0], size_t(fFs)) < 1.5f * LargestBend(in[0], size_t(fFs)));
                if (dSung != 57.3)
                    continue;
                fx.Reset(); // and once more in other blocks
                CHECK(Difference(Play(fx, in, 37), out) < 1e-5f);
            }
}

TEST_CASE("Pitch correction: what stays as it is sung, and other tunings")
{
    const struct
    {
        char m_aWhat[40];
        // Switches for single notes count from C, so note 57 belongs to index 57 % 12 = 9, and
        // index 8 is its lower neighbour.
        std::vector<std::pair<long, float>> m_vValues;
        float m_fTuning; // of A by the host, cents
        // The expected note lies on the grid after tuning. A detune of 20 cents puts the target at
        // 57.2, so 57.3 comes down to it; a reference 30 cents higher puts it at 57.3, so 57.1
        // goes up although plain 57 would be closer.
        double m_dSung, m_dHeard;
    } aCases[] = {
        { "all is bypassed", { { FX::kBypassAll, 1 } }, 0, 57.3, 57.3 },
        { "this note is bypassed", { { FX::kBypass + 9, 1 } }, 0, 57.3, 57.3 },
        { "another note is", { { FX::kBypass + 8, 1 } }, 0, 57.3, 57.0 },
        { "between two notes", {}, 0, 57.5, 57.5 },
        { "no tolerance there", { { FX::kTolerance, 0 } }, 0, 57.47, 57.0 },
        { "detuned", { { FX::kDetune, 20 } }, 0, 57.3, 57.2 },
        { "another reference", { { 44, 0 }, { FX::kReference, 30 } }, 0, 57.1, 57.3 },
        { "the host's own tuning", {}, 30, 57.1, 57.3 },
        { "above the low range", { { FX::kLowRange, 1 } }, 0, 81.3, 81.3 },
        { "neural detection hears it there", { { FX::kLowRange, 1 }, { FX::kNeural, 1 } }, 0, 81.3, 81.0 },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        CTestPlugIn plugIn(NewInstanceCDezodArirectionShell(), 0);
        for (const auto& [lIndex, fValue] : c.m_vValues)
            plugIn->CtrlSetValue(lIndex, fValue);
        plugIn.m_Host.m_aNoteTuning[57] = c.m_fTuning;
        plugIn->SetValueForKey(KolxAdopt(KolxStringCreate("OfflineRendering")).Get(), kKolxTrue);
        plugIn->Reset();
        const std::vector<float> vIn = Sung(2.0, 48000.0f, [&](double) { return NoteHz(c.m_dSung); });
        std::vector<float> vOut;
        // Two seconds are 96000 frames, exactly 192 blocks of 500, so no rest is dropped.
        // HeardNote reads up to the last of these frames.
        for (size_t i = 0; i + 500 <= vIn.size(); i += 500) {
            std::copy_n(vIn.data() + i, 500, plugIn.m_vIn[0].data());
            plugIn.Run(500);
            vOut.insert(vOut.end(), plugIn.m_vOut[0].begin(), plugIn.m_vOut[0].begin() + 500);
        }
        CHECK(std::abs(HeardNote(vOut, c.m_dHeard, 48000.0f) - c.m_dHeard) < 0.03);
    }
}

TEST_CASE("Pitch correction: what has no pitch only comes later")
{
    FX fx(48000.0f, 1, nullptr, 512);
    fx.Reset();
    const std::vector<float> vNoise = Noise(48000, 0.3f);
    const TSound out = Play(fx, { vNoise }, 512);
    // The comparison starts at frame 4800, so the delay may not be longer than that, or the
    // unsigned index i - uLate would wrap around.
    const size_t uLate = size_t(fx.GetProcessDelay());
    // A high-pass lies between
    CHECK(Largest(4800, 48000, [&](size_t i) { return out[0][i] - vNoise[i - uLate]; }) < 0.05f);
}

TEST_CASE("Pitch correction: root, scale and notes agree")
{
    CTestPlugIn plugIn(NewInstanceCDezodArirectionShell());
    const auto turn = [&](long lIndex, float fValue) { CHECK(plugIn->CtrlSetValue(lIndex, fValue)); };
    const auto notes = [&] {
        std::string s;
        for (int i = 0; i < 12; ++i)
            s += plugIn->CtrlValue(FX::kUse + i) > 0.0f ? 'x' : '.';
        return s;
    };
    constexpr long kRoot = 17, kScale = 18;
    turn(kScale, 2.0f); // major, on the C that it remembers
    CHECK(plugIn->CtrlValue(kRoot) == 1.0f);
    CHECK(notes() == "x.x.xx.x.x.x");
    // The root counts from 1 for C, so 3 is D. D major has D, E, F sharp, G, A, B and C sharp, and
    // the string, which begins at C, reads .xx.x.xx.x.x.
    turn(kRoot, 3.0f);
    CHECK(notes() == ".xx.x.xx.x.x");
    turn(FX::kBypass, 1.0f); // C is bypassed, so it is in use
    CHECK(notes() == "xxx.x.xx.x.x");
    turn(FX::kBypass, 0.0f);
    turn(FX::kUse + 3, 1.0f); // the user's own
    CHECK(plugIn->CtrlValue(kScale) == float(kUserNotes));
    CHECK(plugIn->CtrlValue(kRoot) == 0.0f);
    const std::string sOwn = notes();
    turn(kScale, float(kAllNotes));
    CHECK(notes() == "xxxxxxxxxxxx");
    turn(kScale, float(kUserNotes));
    CHECK(notes() == sOwn);
    // The root has shown 0 since the user's own notes came in, but D is still remembered, which
    // makes the third character the only one in use.
    turn(kScale, 37.0f); // a single note, on the remembered root
    CHECK(notes() == "..x.........");
}

TEST_CASE("Pitch correction: takes the song's key whenever it begins to follow it")
{
    constexpr long kRoot = 17, kScale = 18, kFollow = 59;
    CTestPlugIn plugIn(NewInstanceCDezodArirectionShell());
    const auto follows = [&] { // the song is in C major
        plugIn.Run(64);
        plugIn->Idle();
        return plugIn->CtrlValue(kRoot) == 1.0f && plugIn->CtrlValue(kScale) == 2.0f;
    };
    plugIn->CtrlSetValue(kFollow, 1.0f);
    CHECK(follows());
    plugIn->CtrlSetValue(kFollow, 0.0f);
    plugIn->CtrlSetValue(kRoot, 5.0f);
    CHECK(!follows());
    plugIn->CtrlSetValue(kFollow, 1.0f);
    CHECK(follows());
    plugIn->CtrlSetValue(kRoot, 5.0f);
    CHECK(!follows()); // chosen since
    const std::vector<char> vSetting = SettingOf(*plugIn);
    // The stored root is 5, not that of the song. Loading counts as beginning to follow, so the
    // song's key replaces it again.
    plugIn->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr);
    CHECK(follows());

    // In a bounce, where nobody idles, from the block on in which the song's key changes
    plugIn->SetValueForKey(KolxAdopt(KolxStringCreate("OfflineRendering")).Get(), kKolxTrue);
    // The transport counts keys from 0 for C and the control from 1, so key 4 has to show as 5. No
    // Idle is called here: the block itself must take the key over.
    SetTransportState({ .lKey = 4 });
    plugIn.Run(64);
    CHECK(plugIn->CtrlValue(kRoot) == 5.0f);
    ResetTransportState();
}
