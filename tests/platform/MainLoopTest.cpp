/*
 * Covers what runs on or around the main thread: timers and queued tasks, notifications, the song
 * position, and texts, resources and preferences read from files. Time in the main loop moves when
 * a test advances it, so seconds pass without waiting. The transport state and the platform
 * configuration are global, so the cases that set them put them back at the end, and the loop's
 * cases leave no timer or task of theirs running.
 */
#include "platform/Bundles.h"
#include "platform/Clocks.h"
#include "platform/MainLoop.h"
#include "platform/MusicalContext.h"
#include "platform/Notifications.h"
#include "platform/PlatformConfig.h"
#include "platform/Preferences.h"
#include <doctest/doctest.h>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <limits>

TEST_CASE("Main loop: timers and tasks run in the order of their times, without sleeping")
{
    // Static because the timer's callback is a plain function and can't capture. It outlives the
    // case, hence the clear.
    static std::string s_sLog;
    s_sLog.clear();
    // An interval of 0 makes a timer that fires once. The text travels as the bare context
    // pointer, so it must outlive the timer.
    const auto Timer = [](double dFirst, double dInterval, char const* pText) {
        return KolxAdopt(KolxTimerCreate(
            MainLoop::Now() + dFirst, dInterval, 0.0,
            [](__KolxRunLoopTimer*, void* p) { s_sLog += static_cast<char const*>(p); }, const_cast<char*>(pText)));
    };
    const auto pEvery = Timer(1.0, 0.5, "e"), pOnce = Timer(1.2, 0.0, "o");
    KolxTimerAdd(pEvery.Get());
    KolxTimerAdd(pOnce.Get());
    MainQueue::Async([] {
        s_sLog += "a";
        MainQueue::Async([] { s_sLog += "b"; });
    });
    MainQueue::AsyncAfter(1.3, [] { s_sLog += "d"; });
    CHECK(s_sLog == "");
    const uint64_t uBefore = MonotonicTicks();
    MainLoop::Advance(2.1);
    // a and b run at once, though b is queued only by a; then e at 1.0, o at 1.2, d at 1.3, and e
    // again at 1.5 and 2.0.
    CHECK(s_sLog == "abeodee");
    CHECK(double(MonotonicTicks() - uBefore) * 1e-9 >= 2.1);
    KolxTimerInvalidate(pEvery.Get());
    MainLoop::Advance(5.0);
    CHECK(s_sLog == "abeodee");
}

TEST_CASE("Main loop: a task that queues itself again doesn't hold up the turn")
{
    static bool s_bGoOn;
    static int s_iRuns;
    s_bGoOn = true;
    s_iRuns = 0;
    // A named type, since a lambda couldn't queue a copy of itself by name.
    struct TTask
    {
        void operator()() const
        {
            ++s_iRuns;
            if (s_bGoOn)
                MainQueue::Async(TTask());
        }
    };
    MainQueue::Async(TTask());
    MainLoop::RunOnce();
    MainLoop::RunOnce();
    // A task queued during a turn waits for the next, so two turns make two runs.
    CHECK(s_iRuns == 2);
    s_bGoOn = false;
    // Runs the copy still waiting, which now queues no other, so that nothing is left for later
    // cases.
    MainLoop::RunOnce();
}

TEST_CASE("Notifications: observers may leave during a call")
{
    KolxNotificationCenter center;
    // The array elements only lend their addresses as the observers' identities.
    int iFirst = 0, iSecond = 0, aObserver[2];
    center.AddObserver(&aObserver[0], "a", nullptr, [&](Notification const&) {
        ++iFirst;
        center.RemoveObserver(&aObserver[1]);
    });
    // Without a name it hears everything: the first "b", but not "a", because the first observer
    // removes it during that very call, nor the last "b".
    center.AddObserver(&aObserver[1], nullptr, nullptr, [&](Notification const&) { ++iSecond; });
    center.Post("b", nullptr, nullptr);
    center.Post("a", nullptr, nullptr);
    center.Post("b", nullptr, nullptr);
    CHECK(iFirst == 1);
    CHECK(iSecond == 1);
}

TEST_CASE("Musical context: song position from the transport, also before and after the block that was published")
{
    TransportState state;
    state.lPosition = 48000;
    state.lSongPosition = long(4.0 * kSongUnitsPerQuarter); // second bar
    state.lBarStart = state.lSongPosition;
    state.bPlaying = true;
    SetTransportState(state);
    const auto Quarters = [](long l) { return double(l) / kSongUnitsPerQuarter; };
    // A quarter note lasts 24000 frames here, so this block runs from quarter 4 to 5.
    const CMusicalContext now(48000, 24000, 48000.0f);
    CHECK(Quarters(now.lBlockStart) == doctest::Approx(4.0));
    CHECK(Quarters(now.lBlockEnd) == doctest::Approx(5.0));
    CHECK(now.lTick == 4 * 15360);
    // One quarter earlier is quarter 3, in the bar that starts at 0. Frame 192000 is six quarters
    // later, at quarter 10, in the bar that starts at 8.
    const CMusicalContext before(24000, 1, 48000.0f), later(48000 * 4, 1, 48000.0f), none(0, 0, 0.0f);
    CHECK(Quarters(before.lBarStart) == doctest::Approx(0.0));
    CHECK(Quarters(later.lBarStart) == doctest::Approx(8.0));
    // Even without a sample rate the context has a usable tempo, in thousandths of a beat per
    // minute.
    CHECK(none.lTempo == 120000);
    state.bCycling = true; // back to the second bar after each of its quarter notes
    state.lCycleStart = state.lSongPosition;
    state.lCycleEnd = state.lSongPosition + long(kSongUnitsPerQuarter);
    SetTransportState(state);
    // The cycle is 24000 frames long: 23999 is just before its end, 24000 is back at the start,
    // and 60000 and 84000 both lie half a quarter into it.
    for (const auto& [lFrame, dQuarters] :
         { std::pair(23999L, 5.0), { 24000L, 4.0 }, { 60000L, 4.5 }, { 84000L, 4.5 } })
        CHECK(Quarters(CMusicalContext(48000 + lFrame, 1, 48000.0f).lBlockStart) ==
              doctest::Approx(dQuarters).epsilon(1e-4));
    state.lTempo = std::numeric_limits<long>::max(); // absurd, but time still goes on
    SetTransportState(state);
    const CMusicalContext absurd(48000, 512, 48000.0f);
    CHECK(absurd.lBlockStart == state.lSongPosition);
    CHECK(absurd.lBlockEnd > absurd.lBlockStart);
    ResetTransportState();
    CHECK(!CMusicalContext(0, 64, 48000.0f).bPlaying);
}

TEST_CASE("Bundles and preferences: texts, resources and values from files")
{
    // An array and not a pointer to a literal, because mkdtemp writes the name it chose over the
    // X's.
    char aFolder[] = "/tmp/vxdsp-test-XXXXXX";
    REQUIRE(mkdtemp(aFolder));
    const std::filesystem::path folder(aFolder);
    std::filesystem::create_directories(folder / "B.framework/Resources/Sub");
    // The line "rubbish" must not keep the parser from the entry behind it, whose quotes are
    // escaped.
    std::ofstream(folder / "B.framework/Resources/Localizable.strings")
        << "/* a comment */\n\"Off\" = \"Aus\";\nrubbish\n\"Quote\" = \"a \\\"b\\\"\";\n";
    std::ofstream(folder / "B.framework/Resources/Sub/x.data") << "1";
    const auto pURL = KolxAdopt(__KolxURL::CreateFromPath((folder / "B.framework/").c_str(), true));
    const auto pBundle = KolxAdopt(KolxBundleCreate(pURL.Get()));
    REQUIRE(pBundle);
    const KolxReleaseScope scope;
    const auto Text = [&](char const* pKey) {
        return VXLocalizedKolxStringWithDefaultValue(pKey, "?", pBundle.Get())->Text();
    };
    CHECK(Text("Off") == "Aus");
    CHECK(Text("Quote") == "a \"b\"");
    CHECK(Text("None") == "?");
    CHECK(KolxAdopt(KolxBundleCopyResourceURL(pBundle.Get(), "x", "data", "Sub")));
    CHECK(!KolxBundleCopyResourceURL(pBundle.Get(), "y", "data", nullptr));

    PlatformConfig config;
    // Set before anything is saved, so that the preferences go to the temporary folder.
    config.home = aFolder;
    SetPlatformConfig(config);
    bool bExists;
    PrefsSet("MiddleC", kKolxTrue);
    REQUIRE(PrefsSynchronize());
    CHECK(std::filesystem::exists(HostDataFolder() + "/Preferences.plist"));
    CHECK(PrefsGetBool("MiddleC", bExists));
    // A boolean isn't taken for an integer: the result is 0 and bExists turns false. The && makes
    // sure that bExists is read after the call has set it.
    CHECK((PrefsGetInt("MiddleC", bExists) == 0 && !bExists));
    SetPlatformConfig(PlatformConfig());
    std::filesystem::remove_all(folder);
}
