/*
 * Tests VelvetVerb on three levels: the tables that turn macros into a room's sound, the effect on
 * its own, and the whole plug-in in a test host. Effect cases start from Defaults, change a few
 * fields and hand the setting over with Set; where something has to change during the sound, Run
 * calls back with the frame and the callback sets it again. Decay, level and bends are then
 * measured on the output. Plug-in cases go through the control values instead and read the
 * latency, the gate and the properties that a host would see.
 */
#include "effects/reverb/velvet/VelvetParams.h"
#include "dsp/filters/OnePole.h"
#include "effects/dynamics/Run.h"
#include "effects/reverb/Decay.h"
#include "effects/reverb/velvet/VelvetVerbFX.h"
#include "framework/TestHost.h"
#include "platform/Collections.h"
#include <doctest/doctest.h>

CPlugInShell* NewInstanceCVelvetVerbShell();

using TSettings = CVelvetVerbFX::TSettings;

// Only the reverb is heard, as dry is 0 and wet is 1. The macros are copied by position, so their
// order here must match that of m_a. The last number of each damping band is its decay ratio, and
// 1 in all four lets every band decay alike.
static TSettings Defaults()
{
    TSettings s;
    s.m_fDry = 0.0f;
    s.m_fWet = 1.0f;
    const float aMacros[] = { 0.0f, 1.0f, 0.0f, 0.5f, 0.6f, 0.5f, 100.0f, 0.25f };
    std::copy_n(aMacros, std::size(aMacros), s.m_Macros.m_a);
    s.m_Swing = { CSwingSource::kRandom, 0.25f, 0.7f, 0.0f };
    const CReverbTank::TBand aFlat[] = { { 300, 1, 1 }, { 500, 0.7f, 1 }, { 2000, 0.7f, 1 }, { 4000, 1, 1 } };
    std::copy_n(aFlat, std::size(aFlat), s.m_aDamping);
    return s;
}

TEST_CASE("VelvetVerb: what the rooms make of the knobs")
{
    TRoomMacros macros = Defaults().m_Macros;
    const TRoomSound room = kRoomTypes[0].Sound(macros), theatre = kRoomTypes[3].Sound(macros);
    const struct { float m_fIs, m_fShould; } aCases[] = {
        { room.m_fDecayDiff1,        0.7f },      // beyond the last point
        { room.m_fEarlySize,         525.59f },
        { room.m_fLateNumTankPaths,  5.5f },
        { room.m_fEarlyDiffusion,    0.376f },
        { room.m_fLateLevel,         0.8f },      // on a point
        { room.m_fEarlyWidth,        85.0f },
        { room.m_fEarlyModAmount,    0.4f },
        { theatre.m_fNetDecayTime,   1.0f },
        { theatre.m_fLateHighCut,    8850.0f },
        { theatre.m_fEarlyHighCut,   9200.0f },
    };
    for (const auto& c : aCases)
        CHECK(c.m_fIs == doctest::Approx(c.m_fShould));
    // A knob value far too high must be limited on the way: 100 gives 45.2 in this room.
    macros[EMacro::Decay] = 100.0f;
    CHECK(kRoomTypes[12].Sound(macros).m_fNetDecayTime == doctest::Approx(45.2f));
}

TEST_CASE("VelvetVerb: every room decays in its time, at every rate and quality, and bands in theirs")
{
    // The expected time is m_fTime times m_fRatio: 2 s at 0.4 should measure 0.8 s, and 1 s at 1.5
    // should measure 1.5 s.
    const struct { long m_lRoom; float m_fFs, m_fTime; CVelvetVerbFX::EQuality m_eQuality; float m_fRatio; } aCases[] = {
        { 0,  48000.0f,  2.0f, CVelvetVerbFX::kHigh,  1.0f },
        { 1,  44100.0f,  0.7f, CVelvetVerbFX::kLow,   1.0f },
        { 6,  96000.0f,  1.0f, CVelvetVerbFX::kUltra, 1.0f },
        { 12, 48000.0f,  1.0f, CVelvetVerbFX::kHigh,  1.0f },
        { 0,  48000.0f,  2.0f, CVelvetVerbFX::kHigh,  0.4f },
        { 0,  192000.0f, 1.0f, CVelvetVerbFX::kLow,   1.5f },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_lRoom);
        CAPTURE(c.m_fRatio);
        CVelvetVerbFX fx(c.m_fFs, 2, 2);
        TSettings s = Defaults();
        s.m_lRoom = c.m_lRoom;
        s.m_eQuality = c.m_eQuality;
        s.m_Macros[EMacro::Decay] = c.m_fTime;
        s.m_fBalance = 1.0f;
        s.m_aDamping[0] = { 6000.0f, 1.0f, c.m_fRatio }; // below it lies nearly everything
        fx.Set(s);
        fx.Reset();
        // Noise up to 1 kHz, so that only that band is measured
        std::vector<float> v = Noise(size_t(0.05f * c.m_fFs));
        // Adds silence behind the 0.05 s of noise, enough for one and a half times the longer of
        // the two decays. It comes before the filters, so that their own ringing isn't cut off.
        v.resize(size_t(1.5f * c.m_fTime * std::max(c.m_fRatio, 1.0f) * c.m_fFs));
        // Three passes of a one-pole filter fall by 18 dB per octave together. Each pass uses a
        // new filter, which starts from rest.
        for (int i = 0; i < 3; ++i)
            COnePole().LowPass(TRamp{ 0, 0, COnePole::Weight(1000.0f, c.m_fFs), 0 }, v.data(), long(v.size()));
        const TSound out = Run(fx, { v, v }, { 512, 300 });
        for (const auto& side : out)
            CHECK(DecayTime(side, double(c.m_fFs)) == doctest::Approx(c.m_fTime * c.m_fRatio).epsilon(0.08));
    }
}

TEST_CASE("VelvetVerb: at low quality tank rooms have nothing above 11 kHz, and are as early as else")
{
    for (const long lRoom : { 0L, 4L, 13L })
        for (const float fFs : { 48000.0f, 192000.0f }) {
            CAPTURE(lRoom);
            CAPTURE(fFs);
            CVelvetVerbFX fx(fFs, 2, 2);
            TSettings s = Defaults();
            s.m_lRoom = lRoom;
            s.m_eQuality = CVelvetVerbFX::kLow;
            s.m_fBalance = 0.4f; // both parts of it
            fx.Set(s);
            fx.Reset();
            std::vector<float> v(size_t(0.5f * fFs));
            v[0] = 1.0f;
            v = Run(fx, { v, v }, { 512, 1, 300 })[0];
            // 384 frames at 48 kHz. The peak up to frame 365 must stay below a twentieth of the
            // peak between 365 and 403, so the reverb neither starts early nor comes late.
            const size_t uFirst = size_t(0.008f * fFs); // the pre-delay
            CHECK(Peak(v, 0, uFirst - uFirst / 20) < 0.05f * Peak(v, uFirst - uFirst / 20, uFirst + uFirst / 20));
            double dMiddle = 0.0, dHigh = 0.0;
            // Adds up the power at 30 points from 2 to 4.9 kHz and at 30 from 12.5 to 21.2 kHz,
            // all of them below half of the lower rate. The limit of 1e-4 is 40 dB.
            for (int i = 0; i < 30; ++i) {
                dMiddle += std::norm(ResponseAt(v, (2000.0 + 100.0 * i) / double(fFs)));
                dHigh += std::norm(ResponseAt(v, (12500.0 + 300.0 * i) / double(fFs)));
            }
            CHECK(dHigh < 1e-4 * dMiddle);
        }
}

TEST_CASE("VelvetVerb: a frozen tail stays as loud as it was, and new sound doesn't reach it")
{
    // Carries the level of the first pass, with the short pre-delay, into the second; 0 means that
    // it isn't known yet.
    double dShort = 0.0;
    for (const float fPreDelay : { 8.0f, 500.0f }) {
        CVelvetVerbFX fx(48000.0f, 2, 2);
        TSettings s = Defaults();
        s.m_fPreDelay = fPreDelay;
        fx.Set(s);
        fx.Reset();
        const size_t uAll = 12 * 48000;
        TSound in = { Noise(uAll, 0.3f), Noise(uAll, 0.3f, 2) };
        for (auto& v : in)
            std::fill(v.begin() + 48000, v.begin() + 10 * 48000, 0.0f); // comes back for the last two seconds
        const TSound out = Run(fx, in, { 512 }, [&](long lFrame) {
            // Frame 40000 lies within the first second of noise, so its last 8000 frames are
            // played into a room that is already frozen.
            s.m_bFreeze = lFrame >= 40000;
            fx.Set(s);
        });
        const auto level = [&](size_t uSecond) {
            double dSum = 0.0;
            for (size_t i = uSecond * 48000; i < (uSecond + 1) * 48000; ++i)
                dSum += double(out[0][i]) * double(out[0][i]);
            return std::sqrt(dSum);
        };
        CHECK(level(3) > 0.3 * level(0));
        CHECK(level(9) == doctest::Approx(level(3)).epsilon(0.15));
        // Second 11 has noise at the input again, so a rise over second 9 would mean that it got
        // into the frozen tail.
        CHECK(level(11) == doctest::Approx(level(9)).epsilon(0.1));
        if (dShort == 0.0)
            dShort = level(3);
        CHECK(level(3) == doctest::Approx(dShort).epsilon(0.3)); // what was on its way doesn't pile up
    }
}

TEST_CASE("VelvetVerb: with a long pre-delay, too, each sound is heard once, as Freeze stood when it was played")
{
    // A hit of 50 ms at 0.5 s, and what is set at some time around it
    const auto level = [](double dAfter, auto&& turn) {
        CVelvetVerbFX fx(48000.0f, 2, 2);
        TSettings s = Defaults();
        s.m_fPreDelay = 500.0f;
        TSound in = { Noise(96000, 0.3f), Noise(96000, 0.3f, 2) };
        for (auto& v : in)
            for (size_t i = 0; i < v.size(); ++i)
                v[i] *= i >= 24000 && i < 26400 ? 1.0f : 0.0f;
        const TSound out = Run(fx, in, { 480, 7 }, [&](long lFrame) {
            turn(s, double(lFrame) / 48000.0);
            fx.Set(s);
        });
        return Peak(out[0], size_t(48000.0 * dAfter), out[0].size());
    };
    const float fPlain = level(1.5, [](TSettings&, double) {});
    const auto freeze = [](double dFrom, double dTo) {
        return [=](TSettings& s, double d) { s.m_bFreeze = d >= dFrom && d < dTo; };
    };
    CHECK(level(1.5, freeze(0.7, 9.0)) > 0.5f * fPlain);  // played just before
    // The hit enters the pre-delay while frozen and would leave it at 1 s, when the freeze is
    // already over. It must stay silent all the same, because the moment of playing decides.
    CHECK(level(0.0, freeze(0.2, 0.7)) < 1e-4f * fPlain); // played meanwhile
    const auto delay = [](float fMs) {
        return [=](TSettings& s, double d) { s.m_fPreDelay = d < 0.7 ? 500.0f : fMs; };
    };
    // At 0.7 s the hit has been waiting for 0.2 s, further back than the new 100 ms reach, so
    // simply moving the read point would skip it.
    CHECK(level(1.5, delay(100.0f)) > 0.9f * fPlain);
    CHECK(level(1.5, delay(900.0f)) > 0.9f * fPlain);
    CHECK(level(1.5, delay(900.0f)) < 1.1f * fPlain); // once, not twice
}

TEST_CASE("VelvetVerb: nothing clicks when it is turned, from room to room and from quality to quality too")
{
    // Gives the largest bend while one thing is turned every 0.2 s, 14 times in all. The random
    // numbers start from the same seed in each call, so every knob gets the same sequence. The
    // lambda goes back to Defaults before each turn, which keeps the other knobs out of it.
    const auto bend = [](auto&& turn) {
        CVelvetVerbFX fx(48000.0f, 2, 2);
        TSettings s = Defaults();
        fx.Set(s);
        fx.Reset();
        uint32_t uRandom = 1;
        const std::vector<float> vSine = Sine(144000, 200.0f, 0.5f);
        const TSound out = Run(fx, { vSine, vSine }, { 480 }, [&](long lFrame) {
            // Works only because 9600 is a multiple of the block of 480; with other blocks the
            // callback could miss these frames.
            if (lFrame % 9600 != 0 || lFrame == 0)
                return;
            uRandom = uRandom * 1664525u + 1013904223u;
            s = Defaults();
            // The upper 24 bits, scaled to 0 up to just below 1, fit a float exactly. So 14 * f
            // never gives a room above 13, and 3 * f no quality above 2.
            turn(s, float(uRandom >> 8) * 0x1p-24f);
            fx.Set(s);
        });
        // Leaves out the first 8000 frames, where the sine sets in.
        return std::max(LargestBend(out[0], 8000), LargestBend(out[1], 8000));
    };
    const float fStill = bend([](TSettings&, float) {}), fLoudest = bend([](TSettings&s, float) { s.m_lRoom = 11; });
    // The room must stay the first row, as the check below recognises it by its address. The
    // lambdas capture nothing, which lets them turn into plain function pointers.
    const struct { char m_aWhat[20]; void (*m_pTurn)(TSettings&, float); } aKnobs[] = {
        { "room",         [](TSettings& s, float f) { s.m_lRoom = long(14.0f * f); } },
        { "quality",      [](TSettings& s, float f) { s.m_eQuality = CVelvetVerbFX::EQuality(long(3.0f * f)); } },
        { "size",         [](TSettings& s, float f) { s.m_Macros[EMacro::Size] = f; } },
        { "density",      [](TSettings& s, float f) { s.m_Macros[EMacro::Density] = f; } },
        { "distance",     [](TSettings& s, float f) { s.m_Macros[EMacro::Distance] = f; } },
        { "attack",       [](TSettings& s, float f) { s.m_Macros[EMacro::Attack] = f; } },
        { "width",        [](TSettings& s, float f) { s.m_Macros[EMacro::Width] = 150.0f * f; } },
        { "decay",        [](TSettings& s, float f) { s.m_Macros[EMacro::Decay] = 0.25f + 5.0f * f; } },
        { "pre-delay",    [](TSettings& s, float f) { s.m_fPreDelay = 900.0f * f; } },
        { "balance",      [](TSettings& s, float f) { s.m_fBalance = f; } },
        { "mono lows",    [](TSettings& s, float f) { s.m_bMonoLows = f < 0.5f; s.m_fMonoHz = 300.0f; } },
        { "damping",      [](TSettings& s, float f) { s.m_aDamping[1].m_fRatio = 0.1f + 1.9f * f; } },
        { "modulation",   [](TSettings& s, float f) { s.m_Swing.m_fAmount = f; } },
        { "freeze",       [](TSettings& s, float f) { s.m_bFreeze = f < 0.5f; } },
        { "wet",          [](TSettings& s, float f) { s.m_fWet = f; } },
    };
    for (const auto& knob : aKnobs) {
        CAPTURE(knob.m_aWhat);
        // Rooms differ in loudness, so turning the room is measured against the loudest one, and
        // the other knobs against the sound with nothing turned.
        CHECK(bend(knob.m_pTurn) < 5.0f * (&knob == aKnobs ? fLoudest : fStill) + 1e-4f);
    }
}

TEST_CASE("VelvetVerb: mono lows make the reverb late: the dry sound waits, unless the pre-delay is long enough")
{
    CTestPlugIn plugIn(NewInstanceCVelvetVerbShell(), 2);
    const long lLatency = CMonoMaker::DelayWhenOn(48000.0f);
    plugIn->CtrlSetValue(Velvet::kMonoMaker, 1.0f);
    // The pre-delay of 8 ms, 384 frames at 48 kHz, already covers part of the wait, so only the
    // rest is reported. With 100 ms, 4800 frames, all of it is covered.
    CHECK(plugIn->GetProcessDelay() == lLatency - 384); // 8 ms
    plugIn->CtrlSetValue(Velvet::kPreDelay, 100.0f);
    CHECK(plugIn->GetProcessDelay() == 0);
    // Without a pre-delay the dry sound has to wait for the whole latency. Wet is 0, so the
    // impulse comes back alone, at full level and exactly at that frame.
    plugIn->CtrlSetValue(Velvet::kPreDelay, 0.0f);
    plugIn->CtrlSetValue(Velvet::kWet, 0.0f);
    plugIn->Reset();
    for (auto& v : plugIn.m_vIn)
        v[0] = 1.0f;
    std::vector<float> vOut;
    for (int i = 0; i < 10; ++i) {
        plugIn.Run(512);
        vOut.insert(vOut.end(), plugIn.m_vOut[0].begin(), plugIn.m_vOut[0].end());
        for (auto& v : plugIn.m_vIn)
            v[0] = 0.0f;
    }
    CHECK(vOut[size_t(lLatency)] == doctest::Approx(1.0f));
}

TEST_CASE("VelvetVerb: hosts that stop it behind a region hear no end of it, however short the decay is")
{
    // Attack and size are at 100 with a short decay, so that the room's own build-up, not the
    // decay time, determines how long it sounds.
    for (const float fRoom : { 2.0f, 4.0f, 8.0f, 9.0f, 13.0f }) {
        CAPTURE(fRoom);
        CTestPlugIn plugIn(NewInstanceCVelvetVerbShell(), 2);
        for (const auto& [iParam, fValue] : { std::pair(Velvet::kRoom, fRoom),
                                              { Velvet::kDecay, 0.3f },
                                              { Velvet::kAttack, 100.0f },
                                              { Velvet::kSize, 100.0f },
                                              { Velvet::kDry, 0.0f } })
            plugIn->CtrlSetValue(iParam, fValue);
        plugIn->Reset();
        std::vector<float> vOut;
        for (int i = 0; i < 300; ++i) {
            // The noise stops after ten blocks. The seed changes with the block, so the noise
            // doesn't repeat itself.
            for (auto& v : plugIn.m_vIn)
                std::ranges::copy(Noise(512, i < 10 ? 0.3f : 0.0f, uint32_t(i + 1)), v.begin());
            plugIn.Run(512);
            vOut.insert(vOut.end(), plugIn.m_vOut[0].begin(), plugIn.m_vOut[0].end());
        }
        // The input ends at frame 5120, and the plug-in states how long it goes on after that. The
        // run must reach beyond this point, or there would be nothing left to check, hence the
        // REQUIRE.
        const size_t uEnd = size_t(10 * 512 + plugIn->GetRegionGate());
        REQUIRE(uEnd < vOut.size());
        CHECK(Peak(vOut, uEnd) < 0.005f * Peak(vOut));
    }
}

TEST_CASE("VelvetVerb: decay in bars of the song, ratios in dB, and what freezing ends with")
{
    CTestPlugIn plugIn(NewInstanceCVelvetVerbShell(), 2);
    // Runs a short block first, so that the plug-in has processed with the new values and the
    // song's tempo before the time is read.
    const auto decay = [&] {
        plugIn.Run(64);
        return DoubleFromKolxNumber(plugIn->GetProperty(MakePropertyID(1006)));
    };
    plugIn->CtrlSetValue(Velvet::kDecaySync, 1.0f);
    plugIn->CtrlSetValue(Velvet::kDecay, 1.0f); // a bar
    CHECK(decay() == doctest::Approx(2.0f));    // at 120
    // A quarter of the bar that lasted 2 s, so 0.5 s.
    plugIn->CtrlSetValue(Velvet::kDecay, 0.25f);
    CHECK(decay() == doctest::Approx(0.5f));

    // Ratio and gain are two controls for one thing, so setting either must move the other: here
    // the ratio leads, and below it the gain.
    plugIn->CtrlSetValue(int(Velvet::kDamping) + Velvet::kDampRatio, 0.55f);
    CHECK(plugIn->CtrlValue(Velvet::kDampingGain) == doctest::Approx(-12.0f).epsilon(0.02));
    plugIn->CtrlSetValue(Velvet::kDampingGain, 3.0f);
    CHECK(plugIn->CtrlValue(int(Velvet::kDamping) + Velvet::kDampRatio) == doctest::Approx(1.5f).epsilon(0.02));

    for (const auto& [iParam, fValue] : { std::pair(3, 5.0f), { 17, 0.0f } }) { // another room, another quality
        // Switched on again in each round, because the change in the round before has ended it.
        plugIn->CtrlSetValue(Velvet::kFreeze, 1.0f);
        plugIn->CtrlSetValue(iParam, fValue);
        CHECK(plugIn->CtrlValue(Velvet::kFreeze) == 0.0f);
    }
}
