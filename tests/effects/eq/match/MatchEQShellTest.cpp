/*
 * Tests the matching equaliser through its plug-in shell, as a host and an editor use it:
 * controllers, properties, settings and idle calls. The player feeds white noise to the main input
 * and duller noise to the side chain, so that a successful match can be heard as a loss of
 * brightness. Most tests first call Learn(), then change something and compare curves, sound or
 * saved bytes, often with a second instance that knows the first one only by its setting or the
 * clipboard.
 */
#include "NoiseFile.h"
#include "effects/eq/match/MatchEQShell.h"
#include "framework/TestHost.h"
#include "platform/SystemServices.h"
#include <chrono>
#include <cstring>
#include <doctest/doctest.h>
#include <thread>

using namespace MatchEQ;

CPlugInShell* NewInstanceCMatchEQShell();
using C = CCTRLController;

// Plays a tone mix into it, and another one into its side chain
class CPlayedMatchEQ : public CTestPlugIn
{
public:
    explicit CPlayedMatchEQ(float fFs = 48000.0f) : CTestPlugIn(NewInstanceCMatchEQShell(), 1, fFs) {}

    void Set(int iIndex, float fValue)
    {
        // Goes in through the controller as a user's change, with the mode of the host.
        m_pPlugIn->GetController(iIndex)->SetValue(fValue, C::kModeHost, nullptr, -1, kSourceUser);
    }
    // Noise, in the side chain through a low pass; answers the main output
    std::vector<float> Play(long lBlocks)
    {
        std::vector<float> out;
        for (long b = 0; b < lBlocks; ++b) {
            for (size_t c = 0; c < m_vIn.size(); ++c) {
                // A new seed for each channel and block keeps the noises independent. Every
                // instance counts from 1, so two instances that have played equally long get the
                // same noise next.
                const std::vector<float> noise = Noise(m_vIn[c].size(), 0.2f, m_uSeed++ * 7919u);
                std::copy(noise.begin(), noise.end(), m_vIn[c].begin());
                // Channels from 2 on are the side chain. Each frame keeps 0.9 of the one before,
                // which makes neighbours alike and the noise dull; the state runs on from one
                // block and channel to the next.
                for (size_t i = 0; i < m_vIn[c].size() && c >= 2; ++i)
                    m_vIn[c][i] = m_fLow += 0.1f * (m_vIn[c][i] - m_fLow);
            }
            Run(long(m_vIn[0].size()));
            out.insert(out.end(), m_vOut[0].begin(), m_vOut[0].end());
        }
        return out;
    }
    // Leaves both spectra learnt and the match on: the side chain's dull noise is the reference,
    // the main input's white noise the current sound.
    void Learn()
    {
        Set(kMatchLearnReference, 1);
        Play(200);
        Set(kMatchLearnCurrent, 1);
        Play(200);
        m_pPlugIn->Reset(); // the song stops
        for (std::vector<float>& v : m_vIn)
            std::fill(v.begin(), v.end(), 0.0f);
        // Run() is called directly, since Play() would fill the inputs with noise again.
        for (int i = 0; i < 20; ++i)
            Run(long(m_vIn[0].size()));
        Set(kMatchMatch, 1);
    }
    std::vector<char> Settings() { return SettingOf(*m_pPlugIn); }
    // True if the shell takes the setting. Damaged spectra are no reason to refuse it, as the
    // cases below check.
    bool Load(std::vector<char> const& v) { return m_pPlugIn->SetSettings(v.data(), long(v.size()), 0, nullptr) == 0; }
    __KolxDictionary const* Property(long lMain)
    {
        return KolxCast<__KolxDictionary>(m_pPlugIn->GetProperty(MakePropertyID(lMain)));
    }
    // Copies the floats, so the result doesn't depend on how long the property lives.
    std::vector<float> Curve(long lGraph, int iChannel)
    {
        __KolxData const* p =
            KolxCast<__KolxData>(Property(lGraph)->Get(KolxAdopt(KolxNumberWithLong(iChannel)).Get()));
        float const* pFloats = static_cast<float const*>(p->Bytes());
        return { pFloats, pFloats + p->Length() / 4 };
    }

private:
    uint32_t m_uSeed = 1;
    float m_fLow = 0.0f; // of both channels
};

static float Brightness(std::vector<float> const& v) // of noise: the share that changes from frame to frame
{
    // For neighbours with a correlation of r the share is 2 * (1 - r): white noise has r = 0 and
    // gives 2, the low pass has r = 0.9 and gives 0.2.
    double dAll = 0.0, dChanges = 0.0;
    // Only the second half counts, which leaves out the time a filter needs to settle. Two frames
    // are the least this works with, because of v[i - 1].
    for (size_t i = v.size() / 2; i < v.size(); ++i) {
        dAll += double(v[i]) * v[i];
        dChanges += double(v[i] - v[i - 1]) * (v[i] - v[i - 1]);
    }
    return float(dChanges / dAll);
}

TEST_CASE("Match EQ: learns the side chain's sound and gives it to the track, and a setting remembers it")
{
    CPlayedMatchEQ eq;
    const float fBefore = Brightness(eq.Play(50));
    CHECK(fBefore == doctest::Approx(2.0f).epsilon(0.05)); // white
    eq.Learn();
    CHECK(eq->CtrlValue(kMatchAction) == 0.0f);
    CHECK(eq->CtrlValue(kMatchLearnCurrent) == 0.0f);
    CHECK(eq->CtrlValue(kMatchView) == float(kViewCurve));
    const float fAfter = Brightness(eq.Play(50));
    CHECK(fAfter == doctest::Approx(0.2f).epsilon(0.2)); // as the low pass makes it

    // This instance never learnt, so it can sound like the first one only through the setting.
    CPlayedMatchEQ other;
    CHECK(other.Load(eq.Settings()));
    CHECK(Brightness(other.Play(50)) == doctest::Approx(fAfter).epsilon(0.05));
}

TEST_CASE("Match EQ: settings, whole and damaged, of other byte order and of old")
{
    CPlayedMatchEQ eq;
    eq.Learn();
    const std::vector<char> vWhole = eq.Settings();
    // A chunk has 16 bytes of header and 3 arrays of 309 floats, 3724 bytes. The whole setting is
    // then 112 + 2 * 3724 = 7560 bytes.
    const uint32_t uPoints = 309, uChunk = 16 + 4 * uPoints * 3; // two channels and the frequencies
    REQUIRE(vWhole.size() == 112 + 2 * uChunk);
    CHECK(std::string(&vWhole[112], 4) == "SMMT");
    CHECK(std::string(&vWhole[112 + uChunk], 4) == "SMUC");
    // Answers a copy of the whole setting with one value overwritten at a byte offset, so that a
    // case differs in that place alone.
    const auto With = [&](size_t uOffset, auto value) {
        std::vector<char> v = vWhole;
        std::memcpy(&v[uOffset], &value, sizeof value);
        return v;
    };
    std::vector<char> vSwapped = vWhole;
    PSwapInt32(vSwapped.data(), long(vSwapped.size() / 4));
    vSwapped[6] = 1; // version, byte order and sub-type are fields of their own
    vSwapped[4] = 0;
    vSwapped[5] = 1;
    vSwapped[7] = 0;
    std::vector<char> vBare(vWhole.begin(), vWhole.begin() + 112);
    // The size at the start has to shrink to 112 as well, low byte first.
    vBare[0] = 112;
    vBare[1] = vBare[2] = 0;

    // The first chunk begins at 112, with its channel count at 120 and its point count at 124.
    // Four times 0x40000001 is 4 in 32 bits, so a size worked out that way would look small
    // enough. The bad level is the eleventh of the first channel, behind the header and 309
    // frequencies.
    const struct { char m_aWhat[40]; std::vector<char> m_vSetting; bool m_bReference; } aCases[] = {
        { "as saved",                 vWhole,                       true },
        { "of other byte order",      vSwapped,                     true },
        { "more channels than there", With(120, int32_t(1000000)),  false },
        { "more points than there",   With(124, int32_t(0x40000001)), false },
        { "a level that is none",     With(112 + 16 + 4 * uPoints + 40, NAN), false },
        { "without spectra",          vBare,                        false },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        CPlayedMatchEQ loaded;
        CHECK(loaded.Load(c.m_vSetting));
        const KolxReleaseScope scope;
        const std::vector<float> v = loaded.Curve(1003, 0), vExpected = eq.Curve(1003, 0);
        // A damaged reference is dropped rather than loaded in part, while the controllers of the
        // same setting still arrive, as the next check shows.
        CHECK((v == vExpected) == c.m_bReference);
        CHECK(loaded->CtrlValue(kMatchMatch) == 1.0f);
        CHECK(std::isfinite(Peak(loaded.Play(10))));
    }

    // From before there were views
    for (const bool bMatch : { false, true }) {
        // Controller values start at byte 24 with four bytes each. A view of 0 is what an old
        // setting has there, and loading then chooses the view by whether the match was on.
        std::vector<char> vOld = With(24 + 4 * kMatchView, 0.0f);
        const float fMatch = bMatch;
        std::memcpy(&vOld[24 + 4 * kMatchMatch], &fMatch, 4);
        CPlayedMatchEQ loaded;
        CHECK(loaded.Load(vOld));
        CHECK(loaded->CtrlValue(kMatchView) == float(bMatch ? kViewCurve : kViewCurrent));
    }
}

TEST_CASE("Match EQ: a bell is dragged out of the curve")
{
    const KolxReleaseScope scope;
    CPlayedMatchEQ eq;
    CHECK(eq.Curve(1006, 0).size() == 308);
    CHECK(eq.Curve(1006, 1).empty()); // all channels have the same
    // The middle of the graph, which is point 154 of the 308 looked at below.
    eq.Set(kMatchMouseX, 0.5f);
    eq.Set(kMatchMouseStart, 0.5f); // on the curve, which is flat
    CHECK(eq->CtrlValue(kMatchModifyQ) == doctest::Approx(10.0f));
    eq.Set(kMatchMouseButton, 1);
    eq.Set(kMatchMouseGain, 0.2f);
    // Dragging by 0.2 gives 6 dB, so a whole unit would be 30 dB; the 0.3 of the next test gives
    // 9.
    CHECK(eq->CtrlValue(kMatchModifyGain) == doctest::Approx(6.0f));
    eq.Set(kMatchMouseQ, -1.0f);
    CHECK(eq->CtrlValue(kMatchModifyQ) == doctest::Approx(0.3f).epsilon(0.1));
    eq.Set(kMatchMouseButton, 0);
    eq->UserIdle();
    // With the button up and the editor idled, the bell's own gain and Q are back at 0, but the
    // curve keeps the shape as a modification.
    CHECK(eq->CtrlValue(kMatchUseModify) == 1.0f);
    CHECK(eq->CtrlValue(kMatchModifyGain) == 0.0f);
    CHECK(eq->CtrlValue(kMatchModifyQ) == 0.0f);
    const std::vector<float> v = eq.Curve(1006, 0);
    CHECK(v[154] == doctest::Approx(0.1f).epsilon(0.01)); // 6 of 60 dB
    // Far from its centre even this wide bell must fall off, or it would be a mere change of
    // level.
    CHECK(v[20] < 0.07f);
}

TEST_CASE("Match EQ: a bell that was switched off with the match comes back with it, also from a setting")
{
    const KolxReleaseScope scope;
    CPlayedMatchEQ eq;
    eq.Learn();
    // The learnt curve isn't flat, so the bell is measured against this value.
    const float fWithout = eq.Curve(1006, 0)[154];
    eq.Set(kMatchMouseX, 0.5f);
    eq.Set(kMatchMouseButton, 1);
    eq.Set(kMatchMouseGain, 0.3f);
    eq.Set(kMatchMouseButton, 0);
    const float fWith = eq.Curve(1006, 0)[154];
    REQUIRE(fWith == doctest::Approx(fWithout + 0.15f).epsilon(0.02)); // 9 of 60 dB
    eq->UserIdle();                                                    // an editor that was open before
    eq.Set(kMatchMatch, 0);
    CPlayedMatchEQ loaded;
    CHECK(loaded.Load(eq.Settings()));
    // With the match off the curve is flat, bell included. The setting has to carry the bell all
    // the same, or it couldn't come back below.
    CHECK(loaded.Curve(1006, 0)[154] == 0.0f);
    loaded.Set(kMatchMatch, 1);
    CHECK(loaded.Curve(1006, 0)[154] == doctest::Approx(fWith).epsilon(0.001));

    eq.Set(kMatchLearnCurrent, 1); // the bell was for another spectrum
    eq.Play(200);
    eq.Set(kMatchLearnCurrent, 0);
    CPlayedMatchEQ learnt;
    CHECK(learnt.Load(eq.Settings()));
    // Both the instance itself and the one loaded from its setting must have forgotten the bell.
    for (CPlayedMatchEQ* p : { &eq, &learnt }) {
        p->Set(kMatchMatch, 1);
        CHECK(p->Curve(1006, 0)[154] == doctest::Approx(fWithout).epsilon(0.05));
    }
}

TEST_CASE("Match EQ: the editor's grids, files and the clipboard")
{
    const KolxReleaseScope scope;
    CPlayedMatchEQ eq(44100.0f), other(44100.0f);
    const auto Part = [&](long lGrid, char const* pPart) {
        return KolxCast<__KolxDictionary>(eq.Property(lGrid)->Get(pPart));
    };
    CHECK(Part(1000, "lines")->Count() == 10);
    CHECK(Part(1000, "lines")->Get("20k") != nullptr);
    CHECK(Part(1001, "lines")->Count() == 13);
    CHECK(Part(1001, "lines")->Get("-30") != nullptr);

    const CNoiseFile file(2, 50000);
    eq->SetProperty(MakePropertyID(1012), KolxAdopt(KolxStringCreate("file://" + file.m_sPath)).Get());
    // Choosing a file switches the view at once, before anything has been read.
    CHECK(eq->CtrlValue(kMatchView) == float(kViewCurrent));
    CHECK(KolxBoolIsTrue(eq.Property(1009)->Get("active")));
    CHECK(!KolxBoolIsTrue(eq.Property(1008)->Get("active")));
    // However fast the file is read, the button is free just when its progress has ended
    bool bReads = true;
    // Polls for up to 2000 * 5 ms, about 10 seconds, so that a reading that never ends fails the
    // check after the loop instead of hanging the test.
    for (int i = 0; i < 2000 && bReads; ++i) {
        eq->Idle();
        bReads = KolxBoolIsTrue(eq.Property(1009)->Get("active"));
        CHECK(eq->ControllerEnabled(kMatchMatch) == !bReads);
        CHECK(eq->GetPendingTaskProgress() == (bReads ? -1.0f : 100.0f));
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    CHECK(eq->ControllerEnabled(kMatchMatch));
    const std::vector<float> v = eq.Curve(1004, 0);
    CHECK(v[150] < 0.8f);

    const auto CanPaste = [](CPlayedMatchEQ& p) {
        return p->GetController(kMatchReferenceActions)->GetFaderPosEnabled(2);
    };
    other->Idle();
    CHECK(!CanPaste(other));
    eq.Set(kMatchCurrentActions, kSpectrumCopy);
    // The action falls back to 0 once it is done, like a button.
    CHECK(eq->CtrlValue(kMatchCurrentActions) == 0.0f);
    // Gives the other instance the chance to notice what was copied here.
    other->Idle();
    CHECK(CanPaste(other));
    other.Set(kMatchReferenceActions, kSpectrumPaste);
    // One instance's current spectrum is now the other's reference, value for value.
    CHECK(other.Curve(1003, 1) == eq.Curve(1004, 1));
}

TEST_CASE("Match EQ: whatever changes a spectrum is a change to save")
{
    const KolxReleaseScope scope;
    CPlayedMatchEQ eq;
    eq.Learn();
    // Without this the first case could count as a change through the view alone.
    eq.Set(kMatchView, kViewCurrent); // where learning leads
    // Makes one change and answers whether the shell calls it one, after checking that against the
    // saved bytes: the flag must be up exactly when the setting differs.
    const auto Changes = [&](auto change) { // and saves it
        const std::vector<char> vBefore = eq.Settings();
        eq->Idle();
        CHECK_FALSE(eq->IsSettingDirty());
        change();
        // Read before Settings() is called again, since that counts as a save.
        const bool bDirty = eq->IsSettingDirty();
        CHECK(bDirty == (eq.Settings() != vBefore));
        return bDirty;
    };
    CHECK(Changes([&] {
        eq.Set(kMatchLearnCurrent, 1);
        eq.Play(200);
        eq.Set(kMatchLearnCurrent, 0);
    }));
    // Copying only reads the spectrum, so there must be nothing to save.
    CHECK_FALSE(Changes([&] { eq.Set(kMatchCurrentActions, kSpectrumCopy); }));
    CHECK(Changes([&] { eq.Set(kMatchReferenceActions, kSpectrumPaste); }));
    CHECK(Changes([&] { eq.Set(kMatchReferenceActions, kSpectrumClear); }));
    const CNoiseFile file(2, 50000);
    CHECK(Changes([&] {
        eq->SetProperty(MakePropertyID(1012), KolxAdopt(KolxStringCreate("file://" + file.m_sPath)).Get());
        // This save falls between the start and the end of the reading. The flag must therefore go
        // up when the spectrum arrives, not just when the file is chosen.
        SettingOf(*eq); // saved before the file has been read
        for (int i = 0; i < 2000 && eq->GetPendingTaskProgress() < 0.0f; ++i) {
            eq->Idle();
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        }
    }));
    CHECK(eq.Load(eq.Settings()));
    eq->Idle();
    CHECK_FALSE(eq->IsSettingDirty());
}
