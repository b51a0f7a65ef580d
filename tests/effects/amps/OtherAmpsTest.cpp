/*
 * Runs guitar and bass amplifier plug-ins, and a distortion pedal, through what happens to them in
 * a host: knobs turned, settings old and new loaded, work on other threads, changes in the middle
 * of the sound. Most tests turn controllers with Turn, then check the knobs with Shows or compare
 * the output of CTestPlugIn blocks. Where two runs are compared, both get the same input in the
 * same order, so a difference comes from what was changed between them. The flag for mobile hosts
 * is global and has to be put back after use.
 */
#include "../OldSetting.h"
#include "Sound.h"
#include "effects/amps/AmpDataSource.h"
#include "effects/amps/bass/BassAmp2Params.h"
#include "effects/amps/bass/BassAmp2Shell.h"
#include "effects/distortion/ProconRat.h"
#include "framework/TestHost.h"
#include <doctest/doctest.h>
#include <thread>
#include <tuple>

CPlugInShell* NewInstanceCGuitarAmp2Shell();
CPlugInShell* NewInstanceCBassAmp2Shell();
CPlugInShell* NewInstanceCBassAmpShell();
CPlugInShell* NewInstanceCGuitarAmpShell();

// Sets a controller as a user's move in the host's range, so the plug-in may adapt others to it,
// as when a model brings its rig.
static void Turn(CTestPlugIn& plugIn, int i, float f)
{
    plugIn->GetController(i)->SetValue(f, CCTRLController::kModeHost, nullptr, -1, kSourceUser);
}

static void Shows(CTestPlugIn& plugIn, std::initializer_list<std::pair<int, float>> values)
{
    // The captured index tells in a failure's message which controller was wrong.
    for (auto [i, f] : values) {
        CAPTURE(i);
        CHECK(plugIn->CtrlValue(i) == doctest::Approx(f));
    }
}

TEST_CASE("Bass Amp Jigsaw: models bring their rig; trims and both sets of compressor knobs survive saving")
{
    enum {
        kPreGain = 7,
        kChannel,
        kAmount = 26,
        kAttack,
        kModel = 47,
        kAmp,
        kSpeaker,
        kMicrophone,
        kMix = 64,
        kPage = 66
    };
    CTestPlugIn amp(NewInstanceCBassAmp2Shell(), 0);
    Shows(amp, { { kModel, 1 }, { kAmp, 1 }, { kSpeaker, 0 }, { kMicrophone, 3 }, { kMix, 0 }, { kPreGain, -6 } });
    Turn(amp, kModel, 2.0f);
    Shows(amp, { { kAmp, 3 }, { kSpeaker, 4 }, { kMicrophone, 4 }, { kPreGain, -9 } });
    // Model 4 keeps amplifier 3 but moves the mix to 100 and turns the page.
    Turn(amp, kModel, 4.0f);
    Shows(amp, { { kAmp, 3 }, { kMix, 100 }, { kPage, 1 } });
    Turn(amp, kModel, 2.0f);
    Turn(amp, kSpeaker, 1.0f);
    Turn(amp, kPreGain, 3.0f);
    // kAmount has one value for each position of kAttack: 2 is set before the switch goes to 1,
    // and 7 after it.
    Turn(amp, kAmount, 2.0f);
    Turn(amp, kAttack, 1.0f);
    Turn(amp, kAmount, 7.0f);
    Shows(amp, { { kModel, 0 } });

    std::vector<char> vSetting = SettingOf(*amp);
    // Model and amount are moved away, so that the load has something to bring back.
    Turn(amp, kModel, 3.0f);
    Turn(amp, kAmount, 1.0f);
    CHECK(amp->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr) == 0);
    Shows(amp, { { kModel, 0 }, { kAmp, 3 }, { kSpeaker, 1 }, { kPreGain, 3 }, { kAttack, 1 }, { kAmount, 7 } });
    // With the switch back at 0 its own amount appears, the 2 that no knob showed while the switch
    // was at 1.
    Turn(amp, kAttack, 0.0f);
    Shows(amp, { { kAmount, 2 } });
}

TEST_CASE("Bass Amp Jigsaw: old settings mix the amplifier with the DI; a partial load leaves the compressor alone")
{
    enum { kAmount = 26, kAttack, kModel = 47, kMix = 64 };
    CTestPlugIn amp(NewInstanceCBassAmp2Shell(), 0);
    // The first setting has 48 values and ends with kModel, the second has 64 and ends just before
    // kMix. Neither stores a mix, so it must come out as 50, and the model as 0 although 2 was
    // stored.
    for (size_t uCount : { size_t(kModel + 1), size_t(kMix) }) {
        std::vector<float> vValues;
        for (size_t i = 0; i < uCount; ++i)
            vValues.push_back(amp->CtrlValue(long(i)));
        vValues[kModel] = 2.0f;
        const std::vector<char> vSetting = Setting(*amp, vValues);
        CHECK(amp->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr) == 0);
        Shows(amp, { { kMix, 50 }, { kModel, 0 } });
    }
    Turn(amp, kAmount, 2.0f);
    const std::vector<char> vSetting = SettingOf(*amp);
    Turn(amp, kAmount, 7.0f);
    // The setting holds an amount of 2, the knob shows 7. Turning the switch there and back
    // fetches the amount that is kept for the position, which must still be 7.
    CHECK(amp->SetSettings(vSetting.data(), long(vSetting.size()), CPlugInShell::kLoadPlayersPart, nullptr) == 0);
    Turn(amp, kAttack, 1.0f);
    Turn(amp, kAttack, 0.0f);
    Shows(amp, { { kAmount, 7 } });
}

TEST_CASE("Vozuva Rev Ozo: a loudspeaker changes in long blocks as in short ones")
{
    enum { kSpeaker = 20 };
    std::vector<float> avSound[2];
    for (long lBlock : { 512L, 4096L }) {
        CTestPlugIn amp(NewInstanceCGuitarAmpShell(), 0, 48000.0f, lBlock);
        std::vector<float>& vSound = avSound[lBlock > 512];
        for (long i = 0; i < 8 * 4096; i += lBlock) {
            // Loudspeaker 11 comes at frames 0 and 16384, 14 at 8192 and 24576. Both block lengths
            // divide 8192, so the changes fall on the same frames in both runs.
            if (i % 8192 == 0)
                Turn(amp, kSpeaker, i % 16384 ? 14.0f : 11.0f);
            // 187.5 Hz has a period of 256 samples at 48 kHz. Every block holds whole periods, so
            // sines that each begin anew join without a click.
            std::ranges::copy(Sine(size_t(lBlock), 187.5f, 0.2f), amp.m_vIn[0].begin());
            amp.Run(lBlock);
            vSound.insert(vSound.end(), amp.m_vOut[0].begin(), amp.m_vOut[0].end());
        }
    }
    CHECK(Difference(avSound[0], avSound[1]) < 1e-4f);
}

TEST_CASE("Bass Amp Jigsaw: a way that rested begins from silence")
{
    enum { kMix = 64 };
    CTestPlugIn amp(NewInstanceCBassAmp2Shell(), 0);
    // Answers the largest output over all blocks, not just the last, so a short burst counts too.
    const auto play = [&](float fLevel, int iBlocks) {
        float fPeak = 0.0f;
        for (int i = 0; i < iBlocks; ++i) {
            std::ranges::copy(Noise(512, fLevel), amp.m_vIn[0].begin());
            amp.Run(512);
            KeepLargest(fPeak, Peak(amp.m_vOut[0]));
        }
        return fPeak;
    };
    CHECK(play(0.3f, 50) > 0.05f);
    Turn(amp, kMix, 100.0f);
    CHECK(play(0.3f, 10) > 0.05f);
    // The noise before this shows that the other way sounds. The silence, a little more than a
    // second, lets it fade, so that whatever comes after the next turn is left over in the way
    // that rested.
    play(0.0f, 100);
    Turn(amp, kMix, 0.0f);
    CHECK(play(0.0f, 20) < 1e-4f);
}

TEST_CASE("Amplifiers: while another model or sound comes it is never louder than before and after")
{
    const struct
    {
        CPlugInShell* (*m_pNew)();
        std::vector<std::tuple<int, float, float>> m_vTurned; // parameter, before, after
        bool m_bLoads = false;                                // else somebody turns them
    } aCases[] = { { NewInstanceCGuitarAmp2Shell, { { 11, 12.0f, 1.0f } } },
                   { NewInstanceCBassAmp2Shell, { { 47, 3.0f, 1.0f } } },
                   { NewInstanceCBassAmp2Shell, { { 47, 1.0f, 2.0f } } },
                   { NewInstanceCBassAmpShell, { { 2, 4.0f, 8.0f } } },
                   { NewInstanceCBassAmpShell, { { 2, 6.0f, 1.0f } } },
                   // From much gain and a low level to a clean sound
                   { NewInstanceCGuitarAmp2Shell, { { 2, 9.0f, 2.0f }, { 8, -20.0f, 0.0f } }, true },
                   { NewInstanceCGuitarAmpShell, { { 7, 9.0f, 2.0f }, { 13, -20.0f, 0.0f } }, true } };
    for (const auto& c : aCases) {
        CAPTURE(&c - aCases);
        CTestPlugIn amp(c.m_pNew(), 0);
        const auto turn = [&](bool bAfter) {
            for (auto [i, fBefore, fAfter] : c.m_vTurned)
                Turn(amp, i, bAfter ? fAfter : fBefore);
        };
        // Counts on across the calls of play, as a block of 512 frames doesn't hold whole periods
        // of 500. Starting anew each time would put a click into the input that the peaks would
        // pick up.
        size_t uFrame = 0;
        const auto play = [&](int iBlocks) {
            float fPeak = 0.0f;
            for (int i = 0; i < iBlocks; ++i) {
                // 0.002 * 500 is one full turn, so taking the count modulo 500 changes nothing in
                // the sine and keeps its argument small.
                for (float& f : std::span(amp.m_vIn[0]).first(512))
                    f = 0.1f * std::sin(float(2.0 * M_PI * 0.002 * double(uFrame++ % 500)));
                amp.Run(512);
                KeepLargest(fPeak, Peak(amp.m_vOut[0]));
            }
            return fPeak;
        };
        // The later sound is set first only to save it; then the plug-in goes back to the earlier
        // one and settles for 60 blocks, about 0.64 s.
        turn(true);
        const std::vector<char> vAfter = SettingOf(*amp);
        turn(false);
        play(60);
        const float fBefore = play(5);
        if (c.m_bLoads)
            amp->SetSettings(vAfter.data(), long(vAfter.size()), 0, nullptr);
        else
            turn(true);
        // The two are initialized in this order: first the 60 blocks with the change in them, then
        // 5 blocks of the settled sound.
        const float fBetween = play(60), fAfter = play(5);
        CHECK(fBetween < 1.5f * std::max(fBefore, fAfter));
    }
}

TEST_CASE("Older amplifiers: what they stored in former times, and microphones that fit the loudspeaker")
{
    // The enumerators without a number follow their neighbours: kMicrophone is 21 and kPosition
    // 22.
    enum { kOutput = 13, kAmp = 16, kToneStack = 18, kSpeaker = 20, kMicrophone, kPosition, kGain = 7 };
    CTestPlugIn amp(NewInstanceCGuitarAmpShell(), 0);
    Turn(amp, kSpeaker, 11.0f);
    Shows(amp, { { kMicrophone, 0 }, { kPosition, 0 } });
    Turn(amp, kSpeaker, 17.0f);
    Shows(amp, { { kMicrophone, 1 }, { kPosition, 1 } });

    // A smaller host's first version: a rig in place of its parts, and another level
    std::vector<float> vValues(15);
    vValues[2] = 11.0f; // an amplifier that it showed but didn't mean
    vValues[7] = 8.0f;
    vValues[14] = 2.0f;
    std::vector<char> vSetting = Setting(*amp, vValues);
    vSetting[4] = 1;
    CHECK(amp->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr) == 0);
    Shows(amp, { { kAmp, 3 }, { kToneStack, 3 }, { kSpeaker, 8 }, { kMicrophone, 2 }, { kPosition, 1 }, { kGain, 8 } });
    CHECK(amp->CtrlValue(kOutput) == -8.5f);
    vValues.resize(10); // earlier still, without a rig
    vSetting = Setting(*amp, vValues);
    // Setting builds its header anew from the plug-in's current one, so this byte has to be
    // written again each time.
    vSetting[4] = 1;
    CHECK(amp->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr) == 0);
    Shows(amp, { { kAmp, 6 }, { kSpeaker, 18 }, { kGain, 8 } });

    enum { kBassModel = 2, kPreamp = 4, kBassSpeaker = 110, kBassMicrophone };
    CTestPlugIn bass(NewInstanceCBassAmpShell(), 0);
    // Here the loudspeaker that a model brings must bring its microphone along: speaker 6 goes
    // with microphone 0, speaker 3 with 1.
    Turn(bass, kBassModel, 6.0f);
    Shows(bass, { { kPreamp, 6 }, { kBassSpeaker, 6 }, { kBassMicrophone, 0 } });
    Turn(bass, kBassModel, 4.0f);
    Shows(bass, { { kPreamp, 1 }, { kBassSpeaker, 3 }, { kBassMicrophone, 1 } });
}

TEST_CASE("Pedal distortion: clean and late when dry, and it clips where diodes do")
{
    // Resets the pedal before each sound, so that its delay holds nothing of the sound before.
    const auto play = [](CProconRat& rat, std::vector<float> v) {
        float* p = v.data();
        TProcessInfo info(0, long(v.size()), &p, &p);
        rat.Reset();
        rat.Process(&info);
        return v;
    };
    const std::vector<float> vNoise = Noise(4800, 0.5f);
    CProconRat rat(48000.0f, 1, 512, true);
    CHECK(rat.GetProcessDelay() == 48);
    rat.SetMix(0.0f);
    const std::vector<float> vDry = play(rat, vNoise);
    // Dry sound must be the input to the last bit, only 48 samples late, as GetProcessDelay says.
    // Starting at 48 keeps i - 48 from going below zero.
    CHECK(Largest(48, 4800, [&](size_t i) { return vDry[i] - vNoise[i - 48]; }) == 0.0f);
    rat.SetMix(1.0f);
    // The sine peaks at 0.08. With little drive it stays near that, between 0.04 and 0.1; with
    // much drive it must rise to about 1 and stop there.
    for (auto [fDrive, fLow, fHigh] : { std::tuple{ -40.0f, 0.04f, 0.1f }, std::tuple{ 40.0f, 0.8f, 1.1f } }) {
        CAPTURE(fDrive);
        CHECK(rat.Coefficients(fDrive, 20000.0f, 0.0f, 1.0f) == (fDrive < -20.0f ? 1005 : 0));
        const float fPeak = Peak(play(rat, Sine(4800, 300.0f, 0.08f)), 2400);
        CHECK(fPeak > fLow);
        CHECK(fPeak < fHigh);
    }
}

TEST_CASE(
    "Amplifiers on mobile hosts: a model sets all that has no parameter there, and settings of full hosts are refused")
{
    struct TCase
    {
        CPlugInShell* (*m_pMake)();
        int m_iModel, m_iAmp;
        float m_fModel, m_fAmp;
    };
    for (const TCase& c :
         { TCase{ NewInstanceCGuitarAmp2Shell, 10, 11, 2, 1 }, TCase{ NewInstanceCBassAmp2Shell, 47, 48, 2, 3 } }) {
        CAPTURE(c.m_iModel);
        CTestPlugIn full(c.m_pMake(), 0);
        std::vector<char> vFull = SettingOf(*full);

        // A static flag that both the plug-in made next and its loading of settings depend on. The
        // full plug-in and its setting have to be made before it is set. The checks below are
        // CHECK, not REQUIRE, so that a failed one still lets the loop reach the line that clears
        // it.
        CRuntimeFeatures::m_bSimplifyPlugInsForSXMobix = true;
        CTestPlugIn amp(c.m_pMake(), 0);
        CHECK(amp->SetSettings(vFull.data(), long(vFull.size()), 0, nullptr) != 0);
        Turn(amp, c.m_iModel, c.m_fModel);
        Shows(amp, { { c.m_iAmp, c.m_fAmp } });
        const auto play = [&] {
            amp->Reset();
            for (int i = 0; i < 20; ++i) {
                // The block's number seeds the noise, so blocks differ from each other but every
                // call of play gets the same input.
                std::ranges::copy(Noise(512, 0.2f, uint32_t(i)), amp.m_vIn[0].begin());
                amp.Run(512);
            }
            return amp.m_vOut[0];
        };
        const std::vector<float> v = play();
        CHECK(Peak(v) > 0.01f);
        std::vector<char> vOwn = SettingOf(*amp);
        Turn(amp, c.m_iModel, 3.0f);
        // The other model has to sound different first, or the next comparison would pass even if
        // loading did nothing.
        CHECK(Difference(play(), v) > 0.01f);
        CHECK(amp->SetSettings(vOwn.data(), long(vOwn.size()), 0, nullptr) == 0);
        CHECK(Difference(play(), v) < 1e-4f);
        CRuntimeFeatures::m_bSimplifyPlugInsForSXMobix = false;
    }
}

TEST_CASE("Bass Amp Jigsaw: a rig of one's own can't be chosen, it is made")
{
    using namespace BassAmp2;
    CTestPlugIn amp(NewInstanceCBassAmp2Shell(), 0);
    // Value 0 of the model stands for one's own rig. Its fader position is looked up first, as
    // whether it is enabled is asked by position and not by value.
    const auto isOffered = [&] {
        long lPosition = -1;
        amp->GetController(kModel)->MapValueToFaderPos(0.0f, lPosition);
        return amp->GetController(kModel)->GetFaderPosEnabled(lPosition);
    };
    CHECK(!isOffered());
    // Whatever speaker is set, this picks a different one, so that a change really happens.
    amp->CtrlSetValue(kSpeaker, amp->CtrlValue(kSpeaker) == 1.0f ? 2.0f : 1.0f); // another loudspeaker
    CHECK(amp->CtrlValue(kModel) == 0.0f);
    CHECK(isOffered());
    amp->CtrlSetValue(kModel, 2.0f);
    CHECK(!isOffered());
}

TEST_CASE("Amps: a bounce on another thread begins with the loudspeaker that was chosen")
{
    using namespace BassAmp2;
    // Only one block is rendered after the model changes, so a loudspeaker that came a block late
    // would show as a difference. The thread is joined at once; nothing runs at the same time.
    const auto bounce = [](bool bOtherThread) {
        CTestPlugIn amp(NewInstanceCBassAmp2Shell(), 0);
        amp->SetValueForKey(KolxAdopt(KolxStringCreate("OfflineRendering")).Get(), kKolxTrue);
        const auto play = [&] {
            amp->CtrlSetValue(kModel, 2.0f);
            amp->Reset();
            const std::vector<float> v = Noise(512, 0.2f);
            std::copy(v.begin(), v.end(), amp.m_vIn[0].begin());
            amp.Run(512);
        };
        bOtherThread ? std::thread(play).join() : play();
        return amp.m_vOut[0];
    };
    CHECK(Difference(bounce(true), bounce(false)) < 1e-5f);
}

TEST_CASE("Amp Jigsaw: a live thread hears a new amplifier from the first block on")
{
    enum : long { kAmp = 11 };
    const auto play = [](bool bLive) {
        CTestPlugIn amp(NewInstanceCGuitarAmp2Shell(), 0);
        amp->CtrlSetValue(kAmp, 19.0f); // one with a fine structure
        amp->Reset();
        const std::vector<float> v = Noise(512, 0.2f);
        std::copy(v.begin(), v.end(), amp.m_vIn[0].begin());
        // Only Run moves to the other thread; the knob and Reset stay on this one. The cast to
        // void gives both branches of the conditional the same type.
        bLive ? std::thread([&] { amp.Run(512); }).join() : void(amp.Run(512));
        return amp.m_vOut[0];
    };
    CHECK(Difference(play(true), play(false)) < 1e-5f);
}

TEST_CASE("Bass Amp Jigsaw: what one device is told from outside sounds like its knob, which stays")
{
    using namespace BassAmp2;
    const auto play = [](CTestPlugIn& amp) {
        for (int i = 0; i < 40; ++i) {
            std::ranges::copy(Noise(512, 0.2f), amp.m_vIn[0].begin());
            amp.Run(512);
        }
        return amp.m_vOut[0];
    };
    // m_lParam counts within the one device that m_pSet addresses, m_iKnob within the plug-in's
    // controllers. The DI case sets the mix to 100, since at 0 only the amplifier would be heard.
    const struct
    {
        void (CBassAmp2Shell::*m_pSet)(long, float);
        long m_lParam;
        float m_fValue;
        int m_iKnob;
        float m_fKnob, m_fMix;
    } aCases[] = {
        { &CBassAmp2Shell::SetAmpParameter, CBassAmp2FX::kModel, 2.0f, kChannel, 1.0f, 0.0f }, // the other channel
        { &CBassAmp2Shell::SetAmpParameter, CBassAmp2FX::kGain, 9.0f, kGain, 9.0f, 0.0f },
        { &CBassAmp2Shell::SetCabinetParameter, CSpeakerAndMicFX::kMicrophone, 4.0f, kMicrophone, 4.0f, 0.0f },
        { &CBassAmp2Shell::SetDIParameter, CBassAmp2DIFX::kGain, -12.0f, kDIGain, -12.0f, 100.0f },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_iKnob);
        CTestPlugIn amp(NewInstanceCBassAmp2Shell(), 0), turned(NewInstanceCBassAmp2Shell(), 0);
        for (CTestPlugIn* const p : { &amp, &turned }) {
            (*p)->SetValueForKey(KolxAdopt(KolxStringCreate("OfflineRendering")).Get(), kKolxTrue);
            Turn(*p, kMix, c.m_fMix);
        }
        const std::vector<float> vBefore = play(amp);
        const float fKnob = amp->CtrlValue(c.m_iKnob);
        (dynamic_cast<CBassAmp2Shell&>(*amp).*c.m_pSet)(c.m_lParam, c.m_fValue);
        // Lets the second plug-in run as many blocks as the first has had, so that both are in the
        // same state when the change comes.
        play(turned);
        Turn(turned, c.m_iKnob, c.m_fKnob);
        // Turning the channel knob also moves these levels, while the call from outside leaves all
        // knobs alone. Copying them back leaves only the channel itself to compare.
        for (int i : { kPreGain, kPreampTrim, kPowerTrim, kOutTrim }) // the other channel brings levels
            Turn(turned, i, amp->CtrlValue(i));
        const std::vector<float> vAfter = play(amp);
        CHECK(Difference(vAfter, play(turned)) < 0.02f * Peak(vAfter));
        // The change must be well audible, or the likeness checked before it would prove nothing.
        CHECK(Difference(vAfter, vBefore) > 0.2f * Peak(vAfter));
        CHECK(amp->CtrlValue(c.m_iKnob) == fKnob);
    }
}

// Checks a data source's bypass for the plug-in it came from. TSource has to be the class that
// MakeViewDataSource makes for eType, as the cast is unchecked.
template <class TSource> static void CheckBypass(CPlugInShell* pPlugIn, VXDSPViewDataSourceType eType)
{
    CTestPlugIn amp(pPlugIn, 0);
    const auto pSource = KolxAdopt(static_cast<TSource*>(amp->MakeViewDataSource(eType)));
    pSource->setShouldProvideData(true);
    REQUIRE(pSource->plugIn() != nullptr);
    // Off, on and off again, to see that the effect comes back. After 20 blocks the last one must
    // equal the input exactly with bypass on, and must differ from it with bypass off.
    for (int iBypass : { 0, 1, 0 }) {
        CAPTURE(iBypass);
        pSource->bypass(iBypass);
        for (int i = 0; i < 20; ++i) {
            std::ranges::copy(Noise(512, 0.1f), amp.m_vIn[0].begin());
            amp.Run(512);
        }
        CHECK((Difference(amp.m_vIn, amp.m_vOut) == 0.0f) == bool(iBypass));
    }
}

TEST_CASE("Amps: an editor lets the input through by its data source")
{
    CheckBypass<VXDSPGuitarAmp2DataSource>(NewInstanceCGuitarAmp2Shell(), kViewGuitarAmp);
    CheckBypass<VXDSPBassAmp2DataSource>(NewInstanceCBassAmp2Shell(), kViewBassAmp);
}
