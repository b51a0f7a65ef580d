/*
 * Plays synthetic songs to the mastering plug-in as a host would, and compares its sound, its
 * stored setting and its controllers. When the plug-in asks for playback, TSongHost runs the song
 * through that same plug-in; repeated Idle calls then bring the analysis to an end, seen as mode 4
 * in the setting. The later comparisons mostly load that setting, reset and play, so that two
 * instances start alike. Play sets a transport state outside the plug-in and has to reset it after
 * each song.
 */
#include "Sound.h"
#include "effects/mastering/DaroVazudoShell.h"
#include "effects/metering/LoudnessMeter.h"
#include "framework/SettingOf.h"
#include "platform/Host.h"
#include "platform/MusicalContext.h"
#include "platform/Notifications.h"
#include <chrono>
#include <cstring>
#include <doctest/doctest.h>
#include <fstream>
#include <functional>
#include <sys/resource.h>
#include <thread>

// Parameters, by the numbers that songs store
enum : int { kReanalyze = 2, kMode = 4, kCharacter = 11, kAutoEQ = 27, kFoundSoftest = 102, kFoundLoudest };
enum : int { kClean, kValve, kPunch };

CPlugInShell* NewInstanceCDaroVazudoShell();

namespace {
// Answers the plug-in's request for playback. The song runs to its end inside NotifyAutomation, so
// Execute is called many times before the request returns. Without an m_PlaySong the request is
// ignored.
struct TSongHost : CSpeakerHost
{
    long NotifyAutomation(long lID, TAutoCallbackHint eHint, long, EventSource) override
    {
        if (lID == -1 && eHint == kHintTakeOver && m_PlaySong)
            m_PlaySong();
        return 0;
    }
    std::function<void()> m_PlaySong;
};

struct TFinisher
{
    TFinisher() : m_pPlugIn(NewInstanceCDaroVazudoShell())
    {
        m_pPlugIn->SetHost(&m_Host);
        REQUIRE(m_pPlugIn->SelectIOConfiguration(0));
        REQUIRE(m_pPlugIn->CPlugInShell::Setup(48000.0f, 512, 0, VXDSPPlugIn::kNormalQuality) == 0);
    }
    void Change(int iIndex, float fValue)
    {
        m_pPlugIn->GetController(iIndex)->SetValue(fValue, CCTRLController::kModeHost, nullptr, -1, kSourceAutomation);
    }
    // Plays a song from position 0 in blocks of 512. It takes a copy, since the plug-in gets
    // pointers it may write through. A rest shorter than a block isn't played and stays zero:
    // 192000 frames are exactly 375 blocks, but of 288000 the last 256 stay silent.
    TSound Play(TSound song)
    {
        TransportState transport;
        transport.bPlaying = true;
        TSound out(2, std::vector<float>(song[0].size()));
        for (size_t u = 0; u + 512 <= song[0].size(); u += 512) {
            transport.lPosition = long(u);
            SetTransportState(transport);
            float *apIn[] = { &song[0][u], &song[1][u] }, *apOut[] = { &out[0][u], &out[1][u] };
            TProcessInfo info(long(u), 512, apIn, apOut);
            m_pPlugIn->Execute(&info);
        }
        ResetTransportState();
        return out;
    }
    std::vector<char> Setting() { return SettingOf(*m_pPlugIn); }

    // Declared before the plug-in, and so destroyed after it, because the plug-in was given its
    // address.
    TSongHost m_Host;
    std::unique_ptr<CPlugInShell> m_pPlugIn;
};
}

// The values begin at byte 20 of the setting and take 4 bytes each, so index 11 is at byte 64 and
// index 102 at byte 428. The setting has to reach that far; memcpy makes the alignment irrelevant.
static float Value(const std::vector<char>& vSetting, int iIndex) // of a parameter, or a finding in its place
{
    float f;
    std::memcpy(&f, vSetting.data() + 20 + 4 * iIndex, sizeof f);
    return f;
}

TEST_CASE("Finisher: hears a song, masters it, and knows it from its setting")
{
    // Silence, then sound on the right alone
    TSound song(2, std::vector<float>(4 * 48000));
    const std::vector<float> vNoise = Noise(3 * 48000, 0.05f), vTone = Sine(3 * 48000, 220.0f, 0.05f);
    for (size_t u = 0; u < vNoise.size(); ++u)
        song[1][48000 + u] = vNoise[u] + vTone[u];

    TFinisher finisher;
    finisher.m_Host.m_PlaySong = [&] { finisher.Play(song); };
    // The analysis gets at least ten seconds, 1000 rounds of 10 ms. If mode 4 doesn't come, the
    // REQUIRE below fails and the test doesn't hang.
    for (int i = 0; i < 1000 && Value(finisher.Setting(), 4) != 4.0f; ++i) {
        finisher.m_pPlugIn->Idle();
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    const std::vector<char> vSetting = finisher.Setting();
    REQUIRE(Value(vSetting, kMode) == 4.0f);
    CHECK(Value(vSetting, kFoundSoftest) < -20.0f);
    CHECK(Value(vSetting, kFoundLoudest) > -12.0f);

    finisher.m_pPlugIn->Reset();
    const TSound mastered = finisher.Play(song);
    CHECK(Peak(mastered[1]) > 2.0f * Peak(song[1]));

    TFinisher other;
    REQUIRE(other.m_pPlugIn->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr) == 0);
    other.m_pPlugIn->Idle();
    other.m_pPlugIn->Reset();
    const TSound again = other.Play(song);
    CHECK(Largest(0, again[1].size(), [&](size_t i) { return again[1][i] - mastered[1][i]; }) < 1e-4f);

    // A model that is chosen while nothing plays is there from the first frame on
    std::vector<char> vOtherModel = vSetting;
    const float fValve = 1.0f;
    std::memcpy(vOtherModel.data() + 20 + 4 * 11, &fValve, sizeof fValve);
    TFinisher fresh;
    TSound aPlayed[2];
    // One instance has already played with the former model, the other not at all. After the same
    // setting and a Reset they must sound alike. The comparison used as an index gives 0 for other
    // and 1 for fresh.
    for (TFinisher* p : { &other, &fresh }) {
        REQUIRE(p->m_pPlugIn->SetSettings(vOtherModel.data(), long(vOtherModel.size()), 0, nullptr) == 0);
        p->m_pPlugIn->Reset();
        aPlayed[p == &fresh] = p->Play(song);
    }
    CHECK(Peak(aPlayed[1][1]) > 0.1f);
    CHECK(Largest(0, song[0].size(), [&](size_t i) { return aPlayed[0][1][i] - aPlayed[1][1][i]; }) < 1e-4f);

    // A bounce has another model and amount from where the song changes them
    const auto bounce = [&](bool bEarly) {
        TFinisher late;
        REQUIRE(late.m_pPlugIn->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr) == 0);
        late.m_pPlugIn->SetValueForKey(KolxLend(KolxStringCreate("OfflineRendering")), kKolxTrue);
        TSound sound;
        std::thread([&] {
            for (const bool bChanges : { bEarly, !bEarly }) {
                if (bChanges) {
                    late.Change(kCharacter, kPunch);
                    late.Change(kAutoEQ, 200.0f);
                }
                sound = late.Play(song);
            }
        }).join();
        return sound;
    };
    const TSound early = bounce(true), late = bounce(false);
    // Frame 144000 is three seconds in, so only the last of the four seconds is compared and the
    // late change has time to settle.
    CHECK(Difference(std::vector<float>(early[1].begin() + 144000, early[1].end()),
                     std::vector<float>(late[1].begin() + 144000, late[1].end())) < 0.02f * Peak(early[1]));

    // One that begins during the analysis waits for it, while the host saves
    TFinisher hurried;
    hurried.m_Host.m_PlaySong = [&] { hurried.Play(song); };
    hurried.m_pPlugIn->Idle();
    hurried.m_pPlugIn->SetValueForKey(KolxLend(KolxStringCreate("OfflineRendering")), kKolxTrue);
    hurried.m_pPlugIn->Reset();
    // Without a buffer GetSettings returns just the size. It is asked before the song is rendered,
    // and the save afterwards must still fill exactly as many bytes.
    std::vector<char> vSaved(size_t(hurried.m_pPlugIn->GetSettings(nullptr, nullptr)));
    TSound hurriedSound;
    std::thread([&] { hurriedSound = hurried.Play(song); }).join();
    CHECK(hurried.m_pPlugIn->GetSettings(vSaved.data(), nullptr) == long(vSaved.size()));
    CHECK(Difference(hurriedSound, mastered) < 1e-4f);
    hurried.m_pPlugIn->Idle();
    CHECK(hurried.Setting() == vSetting);

    // What it hears when it listens again is to be saved
    finisher.Setting();
    finisher.m_pPlugIn->GetController(kReanalyze)->SetValue(1.0f);
    for (int i = 0; i < 1000 && !finisher.m_pPlugIn->IsSettingDirty(); ++i) {
        finisher.m_pPlugIn->Idle();
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    CHECK(finisher.m_pPlugIn->IsSettingDirty());

    // A setting that comes during an analysis holds
    finisher.m_pPlugIn->GetController(kReanalyze)->SetValue(1.0f);
    finisher.m_pPlugIn->Idle();
    REQUIRE(finisher.m_pPlugIn->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr) == 0);
    CHECK(finisher.m_pPlugIn->GetController(kReanalyze)->GetValue() == 0.0f);
    finisher.m_pPlugIn->Idle();
    CHECK(finisher.Setting() == vSetting);

    std::vector<char> vDamaged = vSetting; // no number
    // Four bytes of 0xFF make a NaN when read as a float. One such value, here at byte 232, is
    // enough for the setting to be refused.
    std::memset(vDamaged.data() + 20 + 4 * 53, 0xFF, 4);
    CHECK(other.m_pPlugIn->SetSettings(vDamaged.data(), long(vDamaged.size()), 0, nullptr) != 0);

    // The beginning of a song isn't faded in
    for (std::vector<float>& v : song)
        v.erase(v.begin(), v.begin() + 48000);
    other.m_pPlugIn->GetController(kCharacter)->SetValue(2.0f);
    other.m_pPlugIn->Reset();
    const size_t uDelay = size_t(other.m_pPlugIn->GetProcessDelay());
    const TSound begun = other.Play(song);
    CHECK(Peak(begun[1], uDelay, uDelay + 480) > 0.5f * Peak(begun[1]));
}

// Measures the integrated loudness from the second second on, so that the start doesn't count. In
// each block BeginBlock comes first, since the meter works with the procData it was built on.
static float LoudnessOf(TSound& sound)
{
    CProcData procData(512L, 48000.0f, 16L);
    CLoudnessMeter meter(procData, kBusStereo);
    for (size_t u = 48000; u + 512 <= sound[0].size(); u += 512) {
        procData.BeginBlock(512, long(u));
        for (long c = 0; c < 2; ++c)
            meter.SetInput(c, &sound[size_t(c)][u]);
        meter.Process();
    }
    return meter.GetIntegrated();
}

TEST_CASE("Finisher: each character has a sound of its own and is as loud as the others, whatever the loudness")
{
    TSound song(2, Noise(6 * 48000, 0.03f)); // beats above a chord
    for (size_t u = 0; u < song[0].size(); ++u) {
        const float t = float(u) / 48000.0f, fBeat = std::exp(-12.0f * std::fmod(t, 0.5f));
        float fChord = 0.0f;
        for (float fHz : { 110.0f, 220.0f, 277.2f, 329.6f, 880.0f })
            fChord += 0.03f * std::sin(6.2831853f * fHz * t);
        // Both channels get the left one's noise. Its gain falls from 4.3 on the beat towards 0.3,
        // and the 60 Hz sine starts anew every half second and fades along with it.
        song[0][u] = song[1][u] = fChord + song[0][u] * (0.3f + 4.0f * fBeat) +
                                  0.3f * fBeat * std::sin(6.2831853f * 60.0f * std::fmod(t, 0.5f));
    }
    TFinisher finisher;
    finisher.m_Host.m_PlaySong = [&] { finisher.Play(song); };
    for (int i = 0; i < 1000 && Value(finisher.Setting(), 4) != 4.0f; ++i) {
        finisher.m_pPlugIn->Idle();
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    std::vector<char> vSetting = finisher.Setting();
    REQUIRE(Value(vSetting, kMode) == 4.0f);
    for (float fLoudness : { -1.0f, 0.0f, 1.0f }) {
        float fClean = 0.0f;
        // Silent at first, so character 0 only has to differ from silence. After that each
        // character is compared with the one before it, not with all the others.
        TSound before(2, std::vector<float>(song[0].size()));
        for (float fCharacter : { 0.0f, 1.0f, 2.0f, 3.0f }) {
            CAPTURE(fLoudness);
            CAPTURE(fCharacter);
            std::memcpy(vSetting.data() + 20 + 4 * 11, &fCharacter, sizeof fCharacter);
            std::memcpy(vSetting.data() + 20 + 4 * 30, &fLoudness, sizeof fLoudness);
            REQUIRE(finisher.m_pPlugIn->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr) == 0);
            finisher.m_pPlugIn->Reset();
            TSound mastered = finisher.Play(song);
            const float f = LoudnessOf(mastered);
            // Character 0 has to come first in the list, since its loudness is the measure for the
            // rest.
            if (fCharacter == 0.0f)
                fClean = f;
            CHECK(std::abs(f - fClean) < 1.5f); // recorded music: 0.2
            CHECK(Difference(mastered, before) > 0.003f);
            before = mastered;
        }
    }

    // A song that begins with another character than was heard last begins as it would have anyway
    const struct { char m_aWhat[60]; int m_iLast, m_iTried, m_iFirst; bool m_bBounce, m_bLoaded; } aCases[] = {
        { "bounce",                                kClean, kClean, kPunch, true,  true },
        { "bounce, from one model to another",     kPunch, kPunch, kValve, true,  true },
        { "live",                                  kPunch, kPunch, kClean, false, true },
        { "live, chosen while the song stood",     kPunch, kValve, kValve, false, true },
        { "live, another one tried meanwhile",     kPunch, kValve, kPunch, false, true },
        { "live, nothing but an idle call has it", kClean, kClean, kPunch, false, false },
    };
    // Writes into the shared vSetting, which still holds the last loudness of the loops above, 1.
    // Both instances of a case therefore differ in the character at most.
    const auto load = [&](TFinisher& to, int iCharacter) {
        const float f = float(iCharacter);
        std::memcpy(vSetting.data() + 20 + 4 * kCharacter, &f, sizeof f);
        REQUIRE(to.m_pPlugIn->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr) == 0);
        to.m_pPlugIn->Reset();
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        TFinisher used, fresh;
        load(used, c.m_iLast);
        load(fresh, c.m_bLoaded ? c.m_iFirst : c.m_iLast);
        used.Play(song);
        used.m_pPlugIn->Reset();
        used.Change(kCharacter, float(c.m_iTried));
        used.m_pPlugIn->Idle();
        if (c.m_bBounce)
            used.m_pPlugIn->SetValueForKey(KolxLend(KolxStringCreate("OfflineRendering")), kKolxTrue);
        used.Change(kCharacter, float(c.m_iFirst));
        CHECK(Difference(used.Play(song), fresh.Play(song)) < 1e-4f);
    }

    auto& shell = dynamic_cast<CDaroVazudoShell&>(*finisher.m_pPlugIn); // as its editor does
    shell.SetBypassMode();
    CHECK(shell.BypassMode());
    CHECK(shell.GetController(kMode)->GetValue() == 0.0f);
    shell.SetApplyMode();
    CHECK(shell.ApplyMode());
    CHECK(shell.GetController(kMode)->GetValue() == 4.0f);
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__) // they need address space without end
TEST_CASE("Finisher: where there is no memory for a song it leaves the sound alone, and says so")
{
    TSound song(2, Noise(48000, 0.1f));
    TFinisher finisher;
    finisher.m_Host.m_PlaySong = [&] { finisher.Play(song); };
    TakeAlerts();

    long lPages = 0;
    std::ifstream("/proc/self/statm") >> lPages;
    rlimit before{};
    getrlimit(RLIMIT_AS, &before);
    // Leaves 50 MB beyond the address space in use: 100000 pages of 4096 bytes would give a limit
    // of 459.6 MB. The hard limit stays as it is, since an ordinary process couldn't raise it
    // again afterwards.
    const rlimit little{ rlim_t(lPages) * 4096 + 50'000'000, before.rlim_max };
    setrlimit(RLIMIT_AS, &little);
    finisher.m_pPlugIn->Idle();
    setrlimit(RLIMIT_AS, &before);

    CHECK(TakeAlerts().size() == 1);
    CHECK(dynamic_cast<CDaroVazudoShell&>(*finisher.m_pPlugIn).BypassMode());
    const TSound heard = finisher.Play(song);
    const size_t uDelay = size_t(finisher.m_pPlugIn->GetProcessDelay());
    // The difference must be exactly 0. Play gets through 93 whole blocks, 47616 frames, so frame
    // 40000 is still within what was played.
    CHECK(Largest(uDelay, 40000, [&](size_t i) { return heard[0][i] - song[0][i - uDelay]; }) == 0.0f);
}
#endif
