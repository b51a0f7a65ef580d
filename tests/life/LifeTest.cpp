// What holds for every plug-in, tested over the whole table: a plug-in that is built is covered without a new line.
//   test-life                 all of them
//   test-life --plugin=154    one, by identifier, identifier:sub-identifier or name
//   test-life --long          with more random settings, and chance that differs each time
//   test-life --shard=2/8     every eighth, from the second on
#define DOCTEST_CONFIG_IMPLEMENT
#include "TestRun.h"
#include "Sound.h"
#include "TestHome.h"
#include "AllocationCount.h"
#include "DecimalComma.h"
#include "framework/Gen.h"
#include "framework/SettingOf.h"
#include "framework/TestHost.h"
#include "host/TemporaryFolder.h"
#include "platform/FileRef.h"
#include "platform/PlatformConfig.h"
#include "platform/Random.h"
#include "quasar/preset/parameters/ParameterAccess.h"
#include "../../host/PlugInCatalogue.h"
#include <doctest/doctest.h>
#include <sys/resource.h>
#include <algorithm>
#include <atomic>
#include <cctype>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <exception>
#include <limits>
#include <map>
#include <memory>
#include <mutex>
#include <random>
#include <set>
#include <string>
#include <thread>
#include <tuple>
#include <vector>

// Filled by main before the tests run, and read by them through ForEachPlugIn: one entry with
// --plugin, else the built plug-ins of this shard.
static std::vector<TPlugInEntry> s_vPlugIns;

// Far above what any plug-in should put out for a full-scale input, far below a recursion that runs away
static constexpr float kBound = 1000.0f;
// The block length that CLife is set up for unless a test says otherwise. A call of Run or Sound
// must not ask for longer blocks than its object was made for.
static constexpr long kMaxFrames = 512;

// FullScale is a random sequence of -1 and 1. Denormal stays below 1.18e-38, the smallest normal
// float, where arithmetic may become slow or be flushed to 0.
enum class ESignal { Noise, Silence, FullScale, Denormal };

// One plug-in, set up in one layout at one rate. Run makes up its input as it goes and watches
// level, status and allocations; Sound plays a fixed programme and returns it for comparison. The
// random generator starts from the same seed in each object, so two that are made alike and called
// alike get the same samples and notes.
class CLife : public CTestPlugIn
{
public:
    CLife(const TPlugInEntry& entry, long lLayout, float fFs, long lMaxFrames = kMaxFrames)
        : CLife(entry.Create(), lLayout, fFs, lMaxFrames)
    {}
    // For a plug-in that has already been through something, such as settings loaded before its
    // set-up. release() ends the unique_ptr's ownership, so the caller has nothing left to delete.
    CLife(std::unique_ptr<CPlugInShell> pPlugIn, long lLayout, float fFs, long lMaxFrames = kMaxFrames)
        : CTestPlugIn(pPlugIn.release(), lLayout, fFs, lMaxFrames)
    {
        m_Host.m_bRecord = false;
    }

    // Renders one block; answers the largest magnitude, or infinity when a sample is not finite
    float Run(ESignal eSignal, long lFrames)
    {
        for (auto& v : m_vIn)
            for (long i = 0; i < lFrames; ++i)
                v[size_t(i)] = Sample(eSignal);
        // A plug-in that leaves an output alone is then measured as silent there, not by what the
        // block before has left.
        for (auto& v : m_vOut)
            std::fill(v.begin(), v.end(), 0.0f);
        // Four events at the quarters of the block: 512 frames give the offsets 0, 128, 256 and
        // 384, a single frame gives 0 four times. Silence sends none, so that notes can fade. The
        // events are sent before counting starts; what MidiEvent allocates is the business of the
        // test with the flood of notes.
        for (long i = 0; i < 4 && m_pPlugIn->IsInstrument() && eSignal != ESignal::Silence; ++i)
            PlaySomething(m_lPosition + i * lFrames / 4);
        {
            // Lives around the rendering alone, because making input and notes is the test's own
            // work. The count belongs to the calling thread, so another thread that turns knobs
            // meanwhile doesn't add to it.
            const CAllocationCount allocations;
            // A status other than 0 is kept, and later blocks that succeed don't clear it. Tests
            // may therefore look at m_lStatus once, after many blocks.
            if (const long lStatus = CTestPlugIn::Run(lFrames))
                m_lStatus = lStatus;
            m_lAllocations += allocations.Get();
        }
        float fPeak = 0.0f;
        for (const auto& v : m_vOut)
            for (long i = 0; i < lFrames; ++i)
                KeepLargest(fPeak, v[size_t(i)]);
        return fPeak;
    }

    // Bursts of noise with notes, the same in blocks of any lengths, which are used over and over
    TSound Sound(long lFrames, const std::vector<long>& vBlocks = { kMaxFrames })
    {
        TSound in, out(m_vOut.size());
        for (uint32_t c = 0; c < m_vIn.size(); ++c) {
            // The seed depends on the channel, so that left and right differ and channels that are
            // swapped or mixed up can be heard in a comparison.
            in.push_back(Noise(size_t(lFrames), 0.25f, c + 1));
            // Frames 0 to 1499 are loud, 1500 to 2999 a hundredth of that, 40 dB less, and so on.
            // This makes gates, compressors and envelopes move.
            for (size_t i = 0; i < in[c].size(); ++i)
                in[c][i] *= i / 1500 % 2 ? 0.01f : 1.0f;
        }
        // Notes start from the same seed whatever Run has drawn before. Without this a used
        // plug-in would get other notes than a new one, and their sounds could not be compared.
        m_Random.seed(1);
        for (long lDone = 0, lNote = 0, b = 0; lDone < lFrames; ++b) {
            // The lengths are taken in turn and the last block is cut to what is left. With 32,
            // 64, 441, 1 and 100, which make 638, 12000 frames hold 18 full turns and 516 frames
            // more: 32, 64, and 420 instead of 441.
            const long n = std::min(vBlocks[size_t(b) % vBlocks.size()], lFrames - lDone);
            for (size_t c = 0; c < in.size(); ++c)
                std::copy_n(in[c].data() + lDone, n, m_vIn[c].data());
            // Events stand on a grid of 128 frames that doesn't depend on the blocks. A block of
            // 441 frames that begins at 96 gets those of 128, 256, 384 and 512, at the offsets 32,
            // 160, 288 and 416. So any division into blocks plays the same notes at the same
            // times.
            for (; lNote < lDone + n && m_pPlugIn->IsInstrument(); lNote += 128)
                PlaySomething(m_lPosition + lNote - lDone);
            CTestPlugIn::Run(n);
            for (size_t c = 0; c < out.size(); ++c) {
                // A test may have pointed an output elsewhere, such as at an input's buffer, and
                // then the sound is there. An output that was taken away with a null pointer is
                // read from its own buffer instead. The loop goes by m_vOut, so pointers that a
                // test has added behind the layout's channels are not touched.
                const float* p = m_vpOut[c] ? m_vpOut[c] : m_vOut[c].data();
                out[c].insert(out[c].end(), p, p + n);
            }
            lDone += n;
        }
        return out;
    }

    // A reset leaves bender, wheel and pressure where the player has them, and some plug-ins the pedal
    void CentreControls()
    {
        if (!m_pPlugIn->IsInstrument())
            return;
        // Bend, modulation wheel, pedal and channel pressure, on all 16 channels. The bend's data
        // 0 and 64 make 64 * 128 + 0 = 8192, the middle of 0 to 16383; the others go to 0.
        for (int iChannel = 0; iChannel < 16; ++iChannel) // one of them may stand for all
            for (const auto& [iStatus, iFirst, iSecond] :
                 { std::tuple(0xE0, 0, 64), { 0xB0, 1, 0 }, { 0xB0, 64, 0 }, { 0xD0, 0, 0 } }) {
                CMidiEvent<ZeroExtension> event(m_lPosition, uint8_t(iStatus | iChannel), iFirst, iSecond);
                m_pPlugIn->MidiEvent(&event);
            }
        // One more block, in which the plug-in can take the events in before its settings are read
        // or a sound is compared.
        CTestPlugIn::Run(kMaxFrames);
    }

    long m_lAllocations = 0;

private:
    void PlaySomething(long lTime) // a note, controller, bend or pressure
    {
        // Note-on stands here twice, so it comes in two of six draws on average, and the others in
        // one each.
        static constexpr uint8_t kKinds[] = { 0x90, 0x90, 0x80, 0xB0, 0xE0, 0xD0 };
        const uint8_t uKind = kKinds[m_Random() % 6];
        // Keys go from 36 to 83, controllers are the wheel, 1, or the pedal, 64. Whatever the
        // kind, a call draws three numbers, so the sequence stays in step. The second byte may be
        // 0, which makes a note-on a note-off.
        const int iFirst = int(uKind == 0xB0 ? (m_Random() % 2 ? 64 : 1) : 36 + m_Random() % 48);
        CMidiEvent<ZeroExtension> event(lTime, uKind, iFirst, int(m_Random() % 128));
        m_pPlugIn->MidiEvent(&event);
    }

    float Sample(ESignal eSignal)
    {
        // Drawn before the signal is looked at, so that silence moves the generator on as noise
        // does. The 32-bit number 0 becomes -1 and the largest becomes 1.
        const float f = float(m_Random()) * (2.0f / 4294967295.0f) - 1.0f;
        switch (eSignal) {
        case ESignal::Noise: return 0.25f * f;
        case ESignal::FullScale: return f < 0.0f ? -1.0f : 1.0f;
        case ESignal::Denormal: return 1e-39f * f;
        default: return 0.0f;
        }
    }

    std::mt19937 m_Random{ 1 };
};

// Runs a test for the chosen plug-ins one after the other, with the plug-in's name in any message.
// A return inside the test leaves that plug-in alone and goes on with the next, while a REQUIRE
// that fails ends the whole test case.
template <class F> static void ForEachPlugIn(F&& test)
{
    for (const TPlugInEntry& entry : s_vPlugIns) {
        const std::string sPlugIn =
            std::to_string(entry.m_lID) + ":" + std::to_string(entry.m_lSubID) + " " + entry.m_sName;
        CAPTURE(sPlugIn);
        test(entry);
        // Looked at after each plug-in, so that one that writes into a shared buffer is named
        // itself, and not a later one that reads wrong values from it. A NaN compares unequal to
        // anything and is found too.
        const auto isKept = [](const float* p, float f) {
            return std::all_of(p, p + CGen::kSharedBufFrames, [f](float x) { return x == f; });
        };
        REQUIRE(isKept(CGen::m_pNullBuf, 0.0f)); // which everybody reads
        REQUIRE(isKept(CGen::m_pOnesBuf, 1.0f));
    }
}

// Rounds with random settings: a few each time, all of them with --long
static bool s_bLong = false;
// 25 rounds become 6 and 12 become 3, but at least 2 are left: 4 would become 1 and is raised.
// Round numbers serve as seeds, so a short run does the first rounds of a long one.
static unsigned Rounds(unsigned uAll) { return s_bLong ? uAll : std::max(uAll / 4, 2u); }

// The same for layouts and channels, of which some plug-ins have very many: the first, the last, and some between them
static std::vector<long> Some(long lAll, long lMost)
{
    std::vector<long> v;
    const long lCount = s_bLong ? lAll : std::min(lAll, lMost);
    for (long i = 0; i < lCount; ++i)
        v.push_back(lCount > 1 ? i * (lAll - 1) / (lCount - 1) : 0);
    return v;
}

// At least 1, even for a plug-in that lists no layouts. So the last layout, NumLayouts - 1, is
// never negative, and min(1, NumLayouts - 1) is the second layout where there is one, else the
// first.
static long NumLayouts(const TPlugInEntry& entry) { return std::max(1L, entry.Create()->GetNumIOConfigurations()); }

// What a host offers its users. Plug-ins without controller objects have thousands of parameters, most of them hidden,
// and menus that do something: load, save, draw lots.
static bool IsOffered(CPlugInShell& plugIn, long i)
{
    // A controller object is enough, even when it is hidden. The flag and the command test count
    // only for parameters without one.
    return plugIn.GetController(int(i)) ||
           (!(plugIn.CtrlGetFlags(i) & CCTRLController::kFlagHidden) && !QuasarSharedLib2::isParamCommand(int(i)));
}

static float ValueOf(CPlugInShell& plugIn, long i)
{
    float f = 0.0f;
    return plugIn.CtrlGetValue(i, f) ? f : plugIn.CtrlValue(i); // hosts don't see every controller
}

// How often knobs are turned: once each, but where there are ten thousand, most are alike
static long Turns(CPlugInShell& plugIn)
{
    // Parameters are turned from index 1 on, so there is one fewer than controllers. With a single
    // controller or none this is 0 or less, and loops that count it down don't run, which TurnOne
    // relies on.
    const long l = plugIn.GetNumControllers() - 1;
    return l < 10000 ? l : 3000;
}

TEST_CASE("Every plug-in runs in every layout, at every rate, with blocks of any length and any signal")
{
    ForEachPlugIn([](const TPlugInEntry& entry) {
        const long lLayouts = NumLayouts(entry);
        for (long lLayout = 0; lLayout < lLayouts; ++lLayout)
            for (float fFs : { 44100.0f, 48000.0f, 96000.0f }) {
                // Five layouts make nine runs: the first and the last at three rates, the three
                // between them at 48 kHz only.
                if (fFs != 48000.0f && lLayout != 0 && lLayout != lLayouts - 1)
                    continue; // the rates matter less between the layouts
                CAPTURE(lLayout);
                CAPTURE(fFs);
                // One object goes through all signals and lengths without a reset, so each signal
                // meets the state that the one before has left. Silence comes last, when tails run
                // out and values get very small.
                CLife life(entry, lLayout, fFs);
                REQUIRE(life.m_lStatus == 0);
                float fPeak = 0.0f;
                for (ESignal eSignal : { ESignal::Noise, ESignal::FullScale, ESignal::Denormal, ESignal::Silence })
                    for (long lFrames : { 512L, 1L, 63L, 100L, 17L, 512L })
                        fPeak = std::max(fPeak, life.Run(eSignal, lFrames));
                // Run answers infinity for samples that are not finite, so this one comparison
                // finds a NaN too, which std::max alone could lose.
                CHECK(fPeak < kBound);
                life.m_pPlugIn->Reset();
                CHECK(life.Run(ESignal::Silence, 512) < kBound);
                // Counts the blocks of all signals and the one after the reset. What set-up and
                // Reset allocate is not in it, as neither is called within Run.
                CHECK(life.m_lAllocations == 0);
            }
    });
}

TEST_CASE("Every plug-in takes an empty block and any longer one, whatever its menus say")
{
    constexpr long kLongest = 8192;
    ForEachPlugIn([](const TPlugInEntry& entry) {
        CLife life(entry, std::min(1L, NumLayouts(entry) - 1), 48000.0f, kLongest);
        CHECK(life.m_lStatus == 0);
        // A return instead of REQUIRE: the plug-ins that follow are still tested when this one
        // can't be set up for such long blocks.
        if (life.m_lStatus != 0)
            return;
        CPlugInShell& plugIn = *life.m_pPlugIn;
        // Pairs of parameter and position, one for each entry of the menus and switches that are
        // offered. Those with a range of 100 or more are left out.
        std::vector<std::pair<long, long>> vEntries;
        for (long i = 1; i < plugIn.GetNumControllers(); ++i)
            for (long l = 0, lMax = plugIn.CtrlGetRange(i); l <= lMax && lMax < 100 && IsOffered(plugIn, i); ++l)
                if (plugIn.CtrlGetFlags(i) & (CCTRLController::kFlagMenu | CCTRLController::kFlagSwitch))
                    vEntries.push_back({ i, l });
        std::mt19937 random(1);
        // Up to 300 entries, spread from the first to the last, or all with --long. Nothing is put
        // back between them, so later entries meet whatever the earlier ones have chosen.
        for (long l : Some(long(vEntries.size()), 300)) {
            const auto [i, lPosition] = vEntries[size_t(l)];
            CAPTURE(i);
            CAPTURE(lPosition);
            plugIn.CtrlSetFaderPosition(i, lPosition, kSourceUser);
            // An empty block directly after the change, one of 1 to 8192 frames, and an empty one
            // again. An empty block must neither lose the change nor do what needs at least one
            // frame.
            for (long lFrames : { 0L, 1 + long(random() % kLongest), 0L })
                CHECK(life.Run(ESignal::Noise, lFrames) < kBound);
        }
        CHECK(life.Run(ESignal::Noise, kLongest) < kBound);
        CHECK(life.m_lStatus == 0);
        // Clearing destroys the vectors of the channels and gives their memory back. If the
        // plug-in has kept a pointer to a buffer of the last block and follows it in TickleMemory,
        // it reads freed memory, which an address sanitizer reports.
        for (auto* const pBuffers : { &life.m_vIn, &life.m_vOut }) // the host's: gone
            pBuffers->clear();
        plugIn.TickleMemory();
    });
}

TEST_CASE("Every plug-in says what it does, and has an identifier of its own")
{
    ForEachPlugIn([](const TPlugInEntry& entry) {
        CHECK_FALSE(entry.m_sWhat.empty());
        CHECK(entry.m_sWhat.size() <= 45); // its column in lists
    });
    // Looks at the whole catalogue, also at plug-ins that are not built and at those of other
    // shards. With s_vPlugIns two plug-ins that share an identifier could stand in different
    // shards and never meet.
    std::vector<TPlugInEntry> vAll = ListUnlistedPlugIns();
    for (TPlugInEntry& entry : ListPlugIns(EHostKind::All))
        vAll.push_back(std::move(entry));
    for (const std::string& sShared : SharedIdentifiers(vAll))
        FAIL_CHECK(sShared);
}

TEST_CASE("An identifier means the same layout in every plug-in")
{
    // Lives outside the loop, since plug-ins are compared with each other: whichever uses an
    // identifier first settles what it means for those that follow. With --plugin a plug-in is
    // compared with itself alone.
    std::map<long, std::vector<int>> formats; // songs store the identifier
    ForEachPlugIn([&](const TPlugInEntry& entry) {
        const auto pPlugIn = entry.Create();
        // The list ends with a null pointer, and a plug-in without layouts may have no list at
        // all.
        for (tIOConfig const* const* ppLayout = pPlugIn->GetIOConfigList(); ppLayout && *ppLayout; ++ppLayout) {
            tIOConfig const& layout = **ppLayout;
            if (layout.id >= 85 && layout.id <= 108) // ways down to fewer channels: each plug-in counts its own
                continue;
            CAPTURE(layout.id);
            // The number of inputs, then for each bus its speakers and a -1. The -1 keeps buses
            // apart: two mono buses are L, -1, R, -1, but one stereo bus is L, R, -1. The number
            // tells where the inputs end and the outputs begin.
            std::vector<int> v{ int(layout.numInputs) };
            const auto add = [&v](TAudioBusFormat eFormat) { // by its speakers: 7.1 has two names
                v.insert(v.end(), ChannelIDsForFormat(eFormat),
                         ChannelIDsForFormat(eFormat) + NumChannelsForFormat(eFormat));
                v.push_back(-1);
            };
            std::for_each_n(layout.inputs, layout.numInputs, add);
            std::for_each_n(layout.outputs, layout.numOutputs, add);
            // try_emplace leaves an entry that is already there as it is and returns it. The first
            // plug-in with an identifier thus compares its layout with itself, the later ones with
            // the first one's.
            CHECK(formats.try_emplace(layout.id, v).first->second == v);
        }
    });
}

TEST_CASE("Whoever announces an editor lets it be opened")
{
    static const std::set<std::pair<long, long>> s_OldEditors = { // older hosts bring theirs along
        { 158, 0 }, { 188, 0 }, { 195, 0 }, { 213, 0 }, { 214, 0 }, { 220, 0 },
        { 221, 0 }, { 253, 0 }, { 253, 1 }, { 268, 0 }, { 272, 0 }, { 301, 0 },
    };
    ForEachPlugIn([](const TPlugInEntry& entry) {
        const auto pPlugIn = entry.Create();
        // Checked in both directions: a plug-in in the list must not support view controllers, and
        // one outside it must. So an entry has to leave the list as soon as its editor supports
        // them. Entries with a negative m_lIndex and plug-ins without editors are not asked.
        if (entry.m_lIndex >= 0 && pPlugIn->GetNumEditors() > 0)
            CHECK_MESSAGE(pPlugIn->SupportsEditorViewControllers() !=
                              s_OldEditors.contains({ entry.m_lID, entry.m_lSubID }),
                          "does its shell override SupportsEditorViewControllers?");
    });
}

TEST_CASE("Every parameter of every plug-in can stand at both ends and in the middle")
{
    ForEachPlugIn([](const TPlugInEntry& entry) {
        CLife life(entry, std::min(1L, NumLayouts(entry) - 1), 48000.0f);
        REQUIRE(life.m_lStatus == 0);
        CPlugInShell& plugIn = *life.m_pPlugIn;
        for (long i = 1; i < plugIn.GetNumControllers(); ++i) {
            // The position is remembered before anything is turned and comes last in the loop
            // below, so that the next parameter is tried with the others where they were.
            const long lMax = plugIn.CtrlGetRange(i), lBefore = plugIn.CtrlGetFaderPosition(i);
            if (lMax <= 0 || !IsOffered(plugIn, i))
                continue;
            for (long lPosition : { 0L, lMax, lMax / 2, lBefore }) {
                CAPTURE(i);
                CAPTURE(lPosition);
                {
                    const CAllocationCount allocations; // automation changes it on the audio thread
                    plugIn.CtrlSetFaderPosition(i, lPosition, kSourceAutomation);
                    // Read before CtrlGetFlags is called, so that only the change itself counts.
                    // Parameters with kFlagTakenOver may allocate here; TurnOne leaves them out of
                    // automation as well.
                    const long lAllocations = allocations.Get();
                    if (!(plugIn.CtrlGetFlags(i) & CCTRLController::kFlagTakenOver))
                        life.m_lAllocations += lAllocations;
                }
                // Noise right after each change, so that an extreme position has to show in the
                // level at once, and the blocks are counted for allocations too.
                CHECK(life.Run(ESignal::Noise, 128) < kBound);
            }
        }
        CHECK(life.m_lAllocations == 0);
    });
}

static bool HasDecimalComma(const std::string& s)
{
    // A comma counts when it has a digit on both sides: "1,5" does, "A, B" and "Attack, 2" don't.
    // A comma at the end is no problem, as s[s.size()] is a null character. The casts keep bytes
    // above 127 from reaching isdigit as negative numbers, which is undefined.
    for (size_t u = s.find(','); u != s.npos; u = s.find(',', u + 1))
        if (u > 0 && std::isdigit(uint8_t(s[u - 1])) && std::isdigit(uint8_t(s[u + 1])))
            return true;
    return false;
}

TEST_CASE("What a parameter shows can be typed in again, and has a decimal point in every country")
{
    // main has switched to a locale with a decimal comma. Without one the test could pass however
    // the plug-ins format their numbers, so it refuses to run.
    REQUIRE(std::string(std::localeconv()->decimal_point) == ",");
    ForEachPlugIn([](const TPlugInEntry& entry) {
        CLife life(entry, std::min(1L, NumLayouts(entry) - 1), 48000.0f);
        CPlugInShell& plugIn = *life.m_pPlugIn;
        for (long i = 1; i < plugIn.GetNumControllers(); ++i)
            for (long n = 0, lSteps = IsOffered(plugIn, i) ? std::min(plugIn.CtrlGetRange(i), 40L) : 0;
                 lSteps > 0 && n <= lSteps; ++n) {
                // At most 41 positions, with both ends among them: a range of 127 gives n * 127 /
                // 40, that is 0, 3, 6 and so on up to 127. A range of 40 or less is gone through
                // one by one. Parameters that are not offered, or have no range, get no steps.
                plugIn.CtrlSetFaderPosition(i, n * plugIn.CtrlGetRange(i) / lSteps, kSourceUser);
                char acName[100], acText[100], acUnit[100], acAgain[100];
                plugIn.CtrlGetName(i, acName, sizeof acName);
                // Asks for the position that the parameter has now, which the plug-in may have
                // chosen otherwise than it was told.
                plugIn.CtrlGetValueString(i, acText, sizeof acText, plugIn.CtrlGetFaderPosition(i));
                CHECK(!HasDecimalComma(std::string(acName) + " " + acText));
                plugIn.CtrlGetUnitString(i, acUnit, sizeof acUnit);
                if (plugIn.CtrlGetFlags(i) & CCTRLController::kFlagMenu && (!*acText || std::strcmp(acText, "-") == 0))
                    continue; // hidden entries, lines and buttons
                // With the unit and with blanks around it, as people may type or paste it: a text
                // "3.0" with the unit "dB" becomes " 3.0 dB ".
                const std::string sTyped = " " + std::string(acText) + " " + acUnit + " ";
                CAPTURE(i);
                CAPTURE(sTyped);
                long lPosition = 0;
                CHECK(plugIn.CtrlMapStringToFaderPos(i, sTyped.c_str(), lPosition));
                plugIn.CtrlGetValueString(i, acAgain, sizeof acAgain, lPosition);
                // Compares the texts and not the positions, because several positions may show the
                // same rounded text and any of them will do.
                CHECK(std::string(acAgain) == acText);
                // Nothing is checked about the answers here. It is enough that both calls come
                // back.
                plugIn.CtrlMapStringToFaderPos(i, nullptr, lPosition); // no text, and no room for one
                plugIn.CtrlGetValueString(i, nullptr, 0, lPosition);
            }
    });
}

TEST_CASE("A flood of notes allocates nothing")
{
    ForEachPlugIn([](const TPlugInEntry& entry) {
        CLife life(entry, 0, 48000.0f);
        if (!life.m_pPlugIn->IsInstrument())
            return;
        {
            const CAllocationCount allocations;
            // 3000 events without a block between them, so that whatever keeps them until the next
            // block has to cope with more than it can have made room for, and without asking for
            // memory. The block afterwards adds its own allocations to the same count.
            for (int i = 0; i < 3000; ++i) {
                CMidiEvent<ZeroExtension> event(i % 64, i % 2 ? 0x90 : 0x80, i % 128, 100);
                life.m_pPlugIn->MidiEvent(&event);
            }
            life.m_lAllocations = allocations.Get();
        }
        life.Run(ESignal::Silence, 64);
        CHECK(life.m_lAllocations == 0);
    });
}

// Puts one parameter, drawn at random, to a random position. The plug-in needs at least two
// controllers, or the first modulo would divide by 0; callers see to that. The same generator
// state leads to the same turn in two plug-ins alike, on which comparisons of sounds are built.
static void TurnOne(CPlugInShell& plugIn, std::mt19937& random, EventSource eSource)
{
    const long i = 1 + long(random() % (unsigned long)(plugIn.GetNumControllers() - 1));
    // Switching the host's bypass by chance would let many rounds compare nothing but the
    // untouched input.
    if (i == plugIn.GetSpecialControl(CPlugInShell::kControlOnOff)) // the host's bypass
        return;
    if (eSource == kSourceUser || !(plugIn.CtrlGetFlags(i) & CCTRLController::kFlagTakenOver)) {
        // Both ends can come: a range of 10 has the eleven positions 0 to 10.
        const long lPosition = long(random() % (unsigned long)(plugIn.CtrlGetRange(i) + 1));
        if (IsOffered(plugIn, i))
            plugIn.CtrlSetFaderPosition(i, lPosition, eSource);
    }
}

// The round is the seed, so two objects of the same plug-in get the same settings in the same
// round. Tests that compare two ways of playing begin with this on both sides.
static void TurnAll(CLife& life, unsigned uRound)
{
    std::mt19937 random(uRound);
    for (long n = Turns(*life.m_pPlugIn); n > 0; --n)
        TurnOne(*life.m_pPlugIn, random, kSourceUser);
    // After the turning, so that what is played next starts from the new settings rather than on
    // the way to them.
    life.m_pPlugIn->Reset();
}

// From which second on two sounds at 48 kHz differ, and how loud the difference is beside the sound
static std::string DescribeDifference(const TSound& sound, const TSound& expected, float fTolerance)
{
    // Also keeps the loops below from reading past the shorter sound, and sound[0] from being read
    // when there are no channels.
    if (sound.size() != expected.size() || sound.empty() || sound[0].size() != expected[0].size())
        return "it has another length or other channels";
    // The search in each channel ends at the earliest difference found so far, so the result is
    // the earliest of all channels. Where nothing differs it stays at the length of the sound.
    size_t uFirst = sound[0].size();
    for (size_t c = 0; c < sound.size(); ++c)
        for (size_t i = 0; i < uFirst; ++i)
            if (!(std::abs(sound[c][i] - expected[c][i]) < fTolerance))
                uFirst = i;
    // The levels are 20 * log10 of the largest magnitudes. A silent sound is taken as 1e-10, or
    // -200 dB, because the logarithm of 0 is not finite.
    char acText[120];
    std::snprintf(acText, sizeof acText,
                  "it sounds otherwise from second %.4f on; the difference is at %.1f dB, the sound at %.1f dB",
                  double(uFirst) / 48000.0, 20.0 * std::log10(double(Difference(sound, expected))),
                  20.0 * std::log10(std::max(double(Peak(expected)), 1e-10)));
    return acText;
}

// What plays at random differs from one time to another: there it is enough that the sound is finite. Where chance has
// only a few sounds to choose from, the same one may come several times in a row.
template <class F> static void CheckAlike(const TSound& sound, const TSound& expected, float fTolerance, F&& playAgain)
{
    CHECK(std::isfinite(Peak(sound)));
    if (Difference(sound, expected) < fTolerance)
        return;
    bool bRandom = false;
    // Stops at the first repetition that isn't equal to the last bit. A plug-in without chance
    // gives the same sound 20 times and then fails. The repetitions cost time only where sounds
    // differ.
    for (int i = 0; i < 20 && !bRandom; ++i)
        bRandom = playAgain() != expected;
    CHECK_MESSAGE(bRandom, DescribeDifference(sound, expected, fTolerance));
}

namespace {
// As songs keep it
struct TSetting
{
    // Asks for the size with null pointers first and then fills a buffer of that size. A negative
    // answer counts as 0, since it would become a huge size_t.
    explicit TSetting(CPlugInShell& plugIn) : m_vBytes(size_t(std::max(0L, plugIn.GetSettings(nullptr, nullptr))))
    {
        plugIn.GetSettings(m_vBytes.data(), m_pDictionary.Get());
    }
    // Can be loaded any number of times and into several plug-ins, as neither the bytes nor the
    // reference to the dictionary change. The flags choose what is taken from it, such as
    // kLoadPlayersPart.
    long Load(CPlugInShell& plugIn, long lFlags = 0) const
    {
        return plugIn.SetSettings(m_vBytes.data(), long(m_vBytes.size()), lFlags, m_pDictionary.Get());
    }
    KolxRef<__KolxDictionary> m_pDictionary = KolxAdopt(__KolxDictionary::CreateMutable());
    std::vector<char> m_vBytes;
};
} // namespace

// Starts the plug-in and the time anew, so that objects with different pasts can be compared. The
// 8 * 512 = 4096 frames hold a loud stretch, a soft one and the beginning of another loud one.
static TSound SoundFromReset(CLife& life)
{
    life->Reset();
    // The notes' times count from here, and whatever follows the position has to start from the
    // same one in both objects.
    life.m_lPosition = 0;
    return life.Sound(8 * kMaxFrames);
}

// In whatever order the parameters depend on each other, and whatever was played before
TEST_CASE("Every plug-in takes any settings back and then sounds the same")
{
    for (unsigned uRound = 0; uRound < Rounds(25); ++uRound)
        ForEachPlugIn([uRound](const TPlugInEntry& entry) {
            const unsigned uPeculiarities = entry.Create()->GetPeculiarities();
            if (uPeculiarities & CPlugInShell::kFollowsHost)
                return;
            CAPTURE(uRound);
            const long lLayout = std::min(1L, NumLayouts(entry) - 1);
            const bool bPlays = !(uPeculiarities & CPlugInShell::kGoesOnThroughReset);
            // Three objects with different pasts: saved is turned and its settings are read, fresh
            // has seen nothing, and used was turned in another way. The last two load the settings
            // of the first, and then all three must sound alike.
            CLife saved(entry, lLayout, 48000.0f), fresh(entry, lLayout, 48000.0f), used(entry, lLayout, 48000.0f);
            REQUIRE(saved.m_lStatus == 0);
            // The size before anything is turned. It is used further down for a host that asked
            // early and reserved that much.
            const long lCount = saved.m_pPlugIn->GetNumControllers(),
                       lEarlySize = std::max(0L, saved->GetSettings(nullptr, nullptr));
            std::mt19937 random(uRound);
            for (CLife* pLife : { &saved, &used })
                for (long n = 0, lTurns = 3 * Turns(*pLife->m_pPlugIn) + 3; n < lTurns && lCount > 1; ++n) {
                    // As many turns as there are controllers, three times over: with 100 of them 3
                    // * 99 + 3 = 300. One generator serves both objects, so used gets other turns
                    // than saved.
                    TurnOne(*pLife->m_pPlugIn, random, random() % 2 ? kSourceUser : kSourceAutomation);
                    // One turn in lCount is followed by a block, about three blocks for each
                    // object. The number is drawn before bPlays is looked at, so the turns are the
                    // same whether it plays or not.
                    if (random() % (unsigned long)lCount == 0 && bPlays)
                        pLife->Run(ESignal::Noise, kMaxFrames);
                }

            for (CLife* pLife : { &saved, &used })
                if (bPlays)
                    pLife->CentreControls();

            const auto pDictionary = KolxAdopt(__KolxDictionary::CreateMutable());
            std::vector<char> vSettings;
            // The first pass uses the early size, or asks when that was 0. If the plug-in tells
            // another size afterwards, the settings have outgrown the buffer or shrunk, and the
            // second pass, with the 0, asks again and reads them whole.
            for (long lSize : { lEarlySize, 0L }) { // some hosts have asked long before
                lSize = lSize ? lSize : std::max(0L, saved->GetSettings(nullptr, nullptr));
                // Eight bytes more than the plug-in is told about. Any of them that is no longer
                // an x was written past the end.
                vSettings.assign(size_t(lSize) + 8, 'x');
                saved->GetSettings(vSettings.data(), pDictionary.Get());
                CHECK(std::count(vSettings.end() - 8, vSettings.end(), 'x') == 8); // it keeps to the size that it told
                vSettings.resize(size_t(lSize));
                if (saved->GetSettings(nullptr, nullptr) == lSize)
                    break;
            }
            CHECK(SettingOf(*saved) == SettingOf(*saved)); // by the bytes hosts see whether something has changed
            // Loading makes such a plug-in let go of something that the settings don't hold. By
            // loading its own settings saved gives that up as well, as fresh and used will.
            if (uPeculiarities & CPlugInShell::kLetsGoOnLoad)
                saved.m_pPlugIn->SetSettings(vSettings.data(), long(vSettings.size()), 0, pDictionary.Get());
            std::vector<std::pair<long, float>> vSaved; // notes may change some of them later
            for (long i = 1; i < lCount; ++i)
                if (IsOffered(*saved.m_pPlugIn, i) &&
                    !(saved.m_pPlugIn->CtrlGetFlags(i) & CCTRLController::kFlagNotSaved) &&
                    !saved.m_pPlugIn->ComesBackOtherwise(i))
                    vSaved.push_back({ i, ValueOf(*saved.m_pPlugIn, i) });
            // Loads into one object and compares the values at once, before it plays. They must be
            // equal to the last bit: a value that comes back only nearly the same would drift each
            // time a song is saved and opened.
            const auto load = [&](CLife& life) {
                REQUIRE(life.m_pPlugIn->SetSettings(vSettings.data(), long(vSettings.size()), 0, pDictionary.Get()) ==
                        0);
                for (const auto& [i, f] : vSaved) {
                    CAPTURE(i);
                    CHECK(ValueOf(*life.m_pPlugIn, i) == f);
                }
            };
            load(fresh);
            load(used);
            // What it has recorded isn't in fresh, so the sounds can't be compared. The values
            // above are.
            if (uPeculiarities & CPlugInShell::kPlaysWhatItRecorded)
                return;
            const TSound sound = SoundFromReset(fresh);
            for (CLife* pLife : { &saved, &used })
                CheckAlike(SoundFromReset(*pLife), sound, 1e-4f, [&] {
                    // A new object for each repetition, since fresh has played already.
                    CLife another(entry, lLayout, 48000.0f);
                    load(another);
                    return SoundFromReset(another);
                });
        });
}

// What a host may call at any time, without a set-up too
static void CallEverything(CPlugInShell& plugIn)
{
    const KolxReleaseScope scope;
    char acText[100];
    float fValue = 0.0f;
    long lValue = 0, lPoints = 0;
    float *pX = nullptr, *pY = nullptr;
    std::vector<CFileRef> vFiles(1);
    TProcessInfo block;
    // The block is as its constructor leaves it, and comes before any set-up. A plug-in must
    // notice by itself that it isn't ready.
    plugIn.Execute(&block);
    for (uint8_t uStatus : { 0x90, 0xB0, 0xE0, 0x80 }) {
        CMidiEvent<ZeroExtension> event(0, uStatus, 64, 64);
        plugIn.MidiEvent(&event);
    }
    plugIn.Idle();
    plugIn.IdleTick();
    plugIn.TickleMemory();
    plugIn.Reset();
    plugIn.SetBPM(plugIn.GetSampleRate() + 100.0f);
    plugIn.SetIsOnBus(true);
    plugIn.SetIsOnBus(false);
    plugIn.SetBypass();
    plugIn.ClrBypass();
    plugIn.NotifyTuningChanged(0);
    plugIn.GetProcessDelay();
    plugIn.GetNumUsedVoices();
    plugIn.GetMaxNumUsedVoices(true);
    plugIn.GetPendingTaskProgress();
    plugIn.GetPatchName();
    plugIn.GetKeyLabel(60, acText, sizeof acText);
    plugIn.GetRespondsToNoteNr(60);
    plugIn.GetArticulationLabel(plugIn.GetArticulationIDLimit() - 1, acText, sizeof acText);
    plugIn.SetRootKey(60, true);
    plugIn.GetRootKey();
    for (int i = 0; i <= CPlugInShell::kControlOnOff; ++i)
        plugIn.GetSpecialControl(CPlugInShell::TSpecialControl(i));
    plugIn.SetFaderEventDict(0, plugIn.GetFaderEventDict(0));
    // The first, the second and the last. With a single controller index 1 lies past the end, and
    // with none the last one is -1, so indexes that don't exist have to be borne as well.
    for (long i : { 0L, 1L, plugIn.GetNumControllers() - 1 }) {
        plugIn.CtrlGetRange(i);
        plugIn.CtrlGetFlags(i);
        plugIn.CtrlSetUIHighlightFlag(i);
        plugIn.CtrlClrUIHighlightFlag(i);
        plugIn.CtrlGetName(i, acText, sizeof acText);
        plugIn.CtrlGetNameNoAccessCheck(i, acText, sizeof acText);
        plugIn.CtrlGetShortName(i, acText, sizeof acText);
        plugIn.CtrlGetPath(i, acText, sizeof acText);
        plugIn.CtrlGetPathNoAccessCheck(i, acText, sizeof acText);
        plugIn.CtrlGetValueString(i, acText, sizeof acText, 0);
        plugIn.CtrlGetUnitString(i, acText, sizeof acText);
        plugIn.CtrlGetValue(i, fValue);
        plugIn.CtrlSetFaderPosition(i, plugIn.CtrlGetFaderPosition(i), kSourceUser);
        plugIn.CtrlGetPresetValue(i);
        plugIn.CtrlGetFaderPosEnabled(i, 0);
        plugIn.CtrlMapFaderPosToValue(i, 0, fValue);
        plugIn.CtrlMapValueToFaderPos(i, 0.0f, lValue);
        plugIn.CtrlMapStringToFaderPos(i, "1", lValue);
        plugIn.GetXYPath(i, lPoints, &pX, &pY);
    }
    plugIn.GetUsedFiles(vFiles);
    plugIn.SetUsedFiles(vFiles, vFiles, false);
    // The caller owns this path and has to release it, as with the data sources for views below.
    KolxRelease(plugIn.GetCurrentSettingPath());
    plugIn.GetEditorName(0);
    plugIn.CloseEditor(0);
    plugIn.ExtParsVisibilityChange(true);
    plugIn.DisableEditor(true);
    plugIn.EnableEditor();
    plugIn.GetMostImportantParameterIDs();
    for (char const* pKey : { "OfflineRendering", "Other" }) {
        plugIn.SetValueForKey(KolxLend(KolxStringCreate(pKey)), kKolxTrue);
        plugIn.GetValueForKey(KolxLend(KolxStringCreate(pKey)));
    }
    // Goes from 0 to 20 and then from 1000 to 1099. Each code comes once as a property and twice
    // as a notification, with no value and with a number, which need not be what that code
    // expects.
    for (long l = 0; l < 1100; l = l == 20 ? 1000 : l + 1) {
        plugIn.GetProperty(MakePropertyID(l));
        for (void const* p : { static_cast<void const*>(nullptr), KolxLend(KolxNumberWithLong(1)) })
            plugIn.Notify(l, p);
    }
    // Events for the indexes 0 to 49, however few parameters the plug-in has.
    std::vector<TConvertAutoEvent> vOld(50), vNew;
    for (long l = 0; l < 50; ++l)
        vOld[size_t(l)].index = l;
    plugIn.ConvertLegacyAutomation(vOld, vNew, nullptr, 0);
    if (void* const pView = plugIn.MakeEditorView(0, kChannelEditor))
        plugIn.CloseEditorView(pView);
    for (auto eType :
         { kViewWaveform, kViewFileMarkers, kViewGuitarAmp, kViewPedalboard, kViewBassAmp, kViewDrumSynth })
        KolxRelease(plugIn.MakeViewDataSource(eType));
}

TEST_CASE("Without a set-up no call does harm, and settings and bypass wait for it")
{
    ForEachPlugIn([](const TPlugInEntry& entry) {
        const long lLayout = std::min(1L, NumLayouts(entry) - 1);
        // Declared before the plug-in, so that it is destroyed after it: the plug-in holds a
        // pointer to it.
        CTestHost host;
        std::unique_ptr<CPlugInShell> pEarly = entry.Create();
        CallEverything(*pEarly);
        CHECK(pEarly->Setup(48000.0f, kMaxFrames, 0, CPlugInShell::kNormalQuality) != 0); // no host
        pEarly->SetHost(&host);
        CallEverything(*pEarly);
        CHECK(pEarly->Setup(48000.0f, kMaxFrames, 0, CPlugInShell::kNormalQuality) != 0); // no layout
        CallEverything(*pEarly);
        // Before a set-up there is nothing to save, and the size says so.
        CHECK(entry.Create()->GetSettings(nullptr, nullptr) == 0);

        CLife saved(entry, lLayout, 48000.0f);
        // Taken before the knobs are turned, and whole after it. Loading part over whole therefore
        // changes something, but with kLoadPlayersPart no more than that part.
        const TSetting part(*saved.m_pPlugIn);
        TurnAll(saved, 1);
        const TSetting whole(*saved.m_pPlugIn);
        for (bool bBypass : { false, true }) {
            CAPTURE(bBypass);
            const auto load = [&](CPlugInShell& plugIn) {
                CHECK(whole.Load(plugIn) == 0);
                part.Load(plugIn, CPlugInShell::kLoadPlayersPart);
                if (bBypass)
                    plugIn.SetBypass();
            };
            // The usual order, set-up first and then settings and bypass. It is the reference for
            // the plug-in below, which gets settings and bypass before it has a host or a layout.
            const auto playLate = [&] {
                CLife late(entry, lLayout, 48000.0f);
                load(*late.m_pPlugIn);
                late->Reset();
                return late.Sound(8 * kMaxFrames);
            };
            pEarly = entry.Create();
            load(*pEarly);
            pEarly->SetHost(&host);
            pEarly->SelectIOConfiguration(lLayout);
            // One too short and one too long, at a rate that isn't used afterwards. A set-up that
            // fails must neither use up the waiting settings nor leave anything behind for the one
            // that follows.
            for (long lMaxFrames : { 0L, CGen::kMaxFrames + 1 })
                CHECK(pEarly->Setup(96000.0f, lMaxFrames, 0, CPlugInShell::kNormalQuality) == kErrMaxFrames);
            // Read before a set-up has succeeded: a host that saves the song now must get back the
            // bytes that it has loaded.
            CHECK(SettingOf(*pEarly) == whole.m_vBytes);
            // Sets the waiting plug-in up at last. From here on it must sound like the one that
            // was loaded after its set-up.
            CLife early(std::move(pEarly), lLayout, 48000.0f);
            const TSound sound = playLate();
            CheckAlike(early.Sound(8 * kMaxFrames), sound, 1e-4f * std::max(1.0f, Peak(sound)), playLate);
        }
    });
}

TEST_CASE("Plug-ins that would crash or be silent without their files can't be set up until files can be opened")
{
    const std::set<std::string> names = { "Inkwell", "Quasar", "Rotor Cabinet" };
    ForEachPlugIn([&](const TPlugInEntry& entry) {
        if (!names.contains(entry.m_sName))
            return;
        CTestHost host;
        const std::unique_ptr<CPlugInShell> pPlugIn = entry.Create();
        pPlugIn->SetHost(&host);
        pPlugIn->SelectIOConfiguration(0);
        rlimit files;
        REQUIRE(getrlimit(RLIMIT_NOFILE, &files) == 0);
        // Only the soft limit goes to 0. The hard one stays, because without special rights a
        // process can't raise it again once it is lowered.
        const rlimit none = { 0, files.rlim_max };
        setrlimit(RLIMIT_NOFILE, &none);
        const long lStatus = pPlugIn->Setup(48000.0f, kMaxFrames, 0, CPlugInShell::kNormalQuality);
        // Put back before anything is checked, since the limit holds for the whole process and a
        // message may need a file too.
        setrlimit(RLIMIT_NOFILE, &files);
        CHECK(lStatus != 0);
        // The same object again: a set-up that has failed must leave it able to try once more.
        CHECK(pPlugIn->Setup(48000.0f, kMaxFrames, 0, CPlugInShell::kNormalQuality) == 0);
    });
}

// As played live and as rendered later. While parameters move it may differ for a block: many changes glide over one.
TEST_CASE("Every plug-in sounds the same in blocks of any length")
{
    for (unsigned uRound = 0; uRound < Rounds(8); ++uRound)
        ForEachPlugIn([uRound](const TPlugInEntry& entry) {
            CAPTURE(uRound);
            if (entry.Create()->GetPeculiarities() & CPlugInShell::kOwnTimeGrid)
                return;
            // A new object for each way of dividing, turned alike by the round's seed. Sound keeps
            // input and notes at the same frames, so the blocks are the only thing that differs.
            const auto play = [&](const std::vector<long>& vBlocks, long lMaxFrames = kMaxFrames) {
                CLife life(entry, std::min(1L, NumLayouts(entry) - 1), 48000.0f, lMaxFrames);
                TurnAll(life, uRound);
                return life.Sound(12000, vBlocks);
            };
            const TSound sound = play({ 512 });
            // The edges of oscillators that run hot show differences in rounding most
            const float fTolerance = 2e-4f * std::max(1.0f, Peak(sound));
            {
                INFO("in blocks of 32, 64, 441, 1 and 100 frames in turn, compared with 512");
                CheckAlike(play({ 32, 64, 441, 1, 100 }), sound, fTolerance, [&] { return play({ 512 }); });
            }
            // Set up for just this length and played in it: 750 blocks of 16 frames, or 4096, 4096
            // and 3808.
            for (long lMaxFrames : { 16L, 4096L }) { // hosts that never send more, and those that might
                INFO("in blocks of ", lMaxFrames, " frames, compared with 512");
                CheckAlike(play({ lMaxFrames }, lMaxFrames), sound, fTolerance, [&] { return play({ 512 }); });
            }
        });
}

TEST_CASE("Every plug-in plays a block that is longer than it was set up for like its pieces")
{
    ForEachPlugIn([](const TPlugInEntry& entry) {
        const auto play = [&](long lFrames) {
            // Set up for 64 frames, then given 60 or 480 at a time. 4800 is a multiple of both, so
            // no short block is left at the end, and 480 frames are exactly eight of the smaller
            // blocks.
            CLife life(entry, NumLayouts(entry) - 1, 48000.0f, 64);
            life.AllowBlocksOf(lFrames);
            return life.Sound(4800, { lFrames });
        };
        const TSound sound = play(60);
        CheckAlike(play(480), sound, 1e-6f * std::max(1.0f, Peak(sound)), [&] { return play(60); });
    });
}

TEST_CASE("Every plug-in may write over its inputs and does without any channel")
{
    for (unsigned uRound = 0; uRound < Rounds(4); ++uRound)
        ForEachPlugIn([uRound](const TPlugInEntry& entry) {
            CAPTURE(uRound);
            if (entry.Create()->GetPeculiarities() & CPlugInShell::kLeavesOutputs)
                return;
            for (long lLayout : Some(NumLayouts(entry), 6)) {
                CAPTURE(lLayout);
                // connect changes the pointers after the knobs were turned and before anything is
                // played. The sounds differ in nothing but how buffers are connected.
                const auto play = [&](auto&& connect) {
                    CLife life(entry, lLayout, 48000.0f);
                    TurnAll(life, uRound);
                    connect(life);
                    return life.Sound(6000);
                };
                // Two pointers more than the layout has, to an address where nothing is mapped. A
                // plug-in that takes its number of channels from elsewhere than the layout crashes
                // on them. The sound that comes out is the reference as well.
                const TSound sound = play([](CLife& life) { // nothing is behind the layout's channels
                    for (auto* p : { &life.m_vpIn, &life.m_vpOut })
                        p->insert(p->end(), 2, reinterpret_cast<float*>(8));
                });
                const TSound inPlace = play([](CLife& life) {
                    // As many pairs as there are both inputs and outputs. The plug-in then
                    // overwrites an input while it writes the output, so it must have read
                    // whatever it still needs of it.
                    for (size_t c = 0; c < std::min(life.m_vpOut.size(), life.m_vpIn.size()); ++c)
                        life.m_vpOut[c] = life.m_vpIn[c];
                });
                CheckAlike(inPlace, sound, 1e-4f * std::max(1.0f, Peak(sound)), [&] { return play([](CLife&) {}); });

                const size_t uInputs = CLife(entry, lLayout, 48000.0f).m_vpIn.size();
                // Counts the inputs first and then the outputs: with two of each, 0 and 1 are
                // inputs, 2 and 3 are the outputs 0 and 1. Up to four are tried, spread over both.
                for (long lMissing : Some(long(uInputs + sound.size()), 4)) {
                    const auto uMissing = size_t(lMissing);
                    CAPTURE(uMissing);
                    // Just finite, not equal: a missing channel may rightly change what the others
                    // play.
                    CHECK(std::isfinite(Peak(play([&](CLife& life) {
                        (uMissing < uInputs ? life.m_vpIn[uMissing] : life.m_vpOut[uMissing - uInputs]) = nullptr;
                    }))));
                }
                // The swap gives up the array of pointers too, where clear would leave the old
                // pointers in memory to be read by mistake.
                CHECK(std::isfinite(Peak(play([](CLife& life) { std::vector<float*>().swap(life.m_vpIn); }))));
            }
        });
}

// Between 0 and 4 kHz, at any rate the same sound
static std::vector<float> SmoothNoise(size_t uFrames, float fFs)
{
    // 4000 random points for each second, the same ones at any rate. The two extra ones make room
    // for u + 1 at the end: 48000 frames reach x = 3999.9 and need the points 3999 and 4000 of
    // 4002.
    const std::vector<float> vPoints = Noise(size_t(4000.0f * float(uFrames) / fFs) + 2);
    std::vector<float> v(uFrames);
    for (size_t i = 0; i < uFrames; ++i) {
        const double x = 4000.0 * double(i) / fFs;
        const size_t u = size_t(x);
        // Goes from 0 to 1 along half a cosine, flat at both ends, so there is no corner at the
        // points that would add high frequencies.
        const auto w = float(0.5 - 0.5 * std::cos(M_PI * (x - double(u))));
        v[i] = vPoints[u] + w * (vPoints[u + 1] - vPoints[u]);
    }
    return v;
}

TEST_CASE("Every plug-in is as loud at every sample rate")
{
    for (unsigned uRound = 0; uRound < Rounds(12); ++uRound)
        ForEachPlugIn([uRound](const TPlugInEntry& entry) {
            CAPTURE(uRound);
            if (entry.Create()->GetPeculiarities() & CPlugInShell::kMeasuresInFrames)
                return;
            // Plays one second, and measures the blocks that begin after its middle, when the
            // plug-in has had time to settle.
            const auto levels = [&](float fFs) { // of the second half, in dB
                CLife life(entry, std::min(1L, NumLayouts(entry) - 1), fFs);
                TurnAll(life, uRound);
                const std::vector<float> v = SmoothNoise(size_t(fFs), fFs);
                // A floor for each channel: 1e-6 * fFs divided by fFs is 1e-6, or -60 dB. Without
                // it silence would give the logarithm of 0, and noise far below hearing could
                // differ by many dB.
                std::vector<float> vLevels(life.m_vOut.size(), 1e-6f * fFs);
                for (size_t i = 0; i + size_t(kMaxFrames) <= v.size(); i += size_t(kMaxFrames)) {
                    for (auto& vIn : life.m_vIn)
                        std::copy_n(v.data() + i, kMaxFrames, vIn.data());
                    // The base's Run, since the one of CLife would put its own signal over these
                    // inputs.
                    life.CTestPlugIn::Run(kMaxFrames);
                    for (size_t c = 0; c < vLevels.size() && 2 * i > v.size(); ++c)
                        for (float f : life.m_vOut[c])
                            vLevels[c] += f * f;
                }
                for (float& f : vLevels)
                    f = 10.0f * std::log10(f / fFs);
                return vLevels;
            };
            CHECK(Difference(levels(48000.0f), levels(192000.0f)) < 1.5f);
        });
}

TEST_CASE("Every plug-in that lets a sound through is as late as it reports, and tells every change of it")
{
    for (unsigned uRound = 0; uRound < Rounds(6); ++uRound)
        ForEachPlugIn([uRound](const TPlugInEntry& entry) {
            CAPTURE(uRound);
            CLife life(entry, std::min(1L, NumLayouts(entry) - 1), 44100.0f);
            if (life.m_vIn.empty() || life.m_vOut.empty())
                return;
            // What a host knows: the delay it has asked for once, and again whenever the plug-in
            // said that it had changed. At the end this must be the plug-in's true delay, so a
            // change that isn't told shows.
            struct TTold
            {
                CPlugInShell* m_pPlugIn;
                long m_lDelay;
            } told = { &*life.m_pPlugIn, life.m_pPlugIn->GetProcessDelay() };
            life.m_pPlugIn->SetHostNotificationCallback(
                [](void* p, long lCode) {
                    TTold& told = *static_cast<TTold*>(p);
                    if (lCode == CPlugInShell::kNewsProcessDelay)
                        told.m_lDelay = told.m_pPlugIn->GetProcessDelay();
                },
                &told);
            if (uRound > 0) // first as it comes
                TurnAll(life, uRound);
            if (life.m_pPlugIn->GetPeculiarities() & (CPlugInShell::kEarlyMonitor | CPlugInShell::kIsDelay)) {
                life.CTestPlugIn::Run(kMaxFrames);
                CHECK(told.m_lDelay == life.m_pPlugIn->GetProcessDelay());
                return; // what comes out is late on purpose, or early
            }
            // Searches up to 10000 frames, or up to twice what is reported: 8000 make 16000. The
            // 12000 frames on top keep the oldest input that is compared within vIn, also after
            // the last, incomplete block was left out.
            const long lReported = life.m_pPlugIn->GetProcessDelay(), lLongest = std::max(10000L, 2 * lReported),
                       lFrames = lLongest + 12000, lPart = 1024;
            const std::vector<float> vIn = Noise(size_t(lFrames), 0.1f);
            std::vector<float> vOut;
            for (long i = 0; i + kMaxFrames <= lFrames; i += kMaxFrames) {
                for (auto& v : life.m_vIn)
                    std::copy_n(vIn.data() + i, kMaxFrames, v.data());
                life.CTestPlugIn::Run(kMaxFrames);
                vOut.insert(vOut.end(), life.m_vOut[0].begin(), life.m_vOut[0].end());
            }
            // The last 1024 frames of both. By then the output has long got past its own delay.
            const float *pOut = vOut.data() + vOut.size() - lPart, *pIn = vIn.data() + vOut.size() - lPart;
            const auto product = [](const float* a, const float* b) {
                float f = 0.0f;
                for (long i = 0; i < lPart; ++i)
                    f += a[i] * b[i];
                return f;
            };
            // Slides the input back frame by frame and keeps the shift at which the product with
            // the output is largest. The magnitude counts, so a plug-in that turns the polarity
            // round is measured too. If the first input frame comes out at 300, the largest
            // product is at l = 300.
            long lLate = 0;
            float fLargest = 0.0f;
            for (long l = 0; l <= lLongest; ++l)
                if (const float f = std::abs(product(pOut, pIn - l)); f > fLargest) {
                    fLargest = f;
                    lLate = l;
                }
            // Else it makes another sound of it
            if (fLargest > 0.9f * std::sqrt(product(pOut, pOut) * product(pIn - lLate, pIn - lLate)))
                CHECK(lLate == lReported);
            CHECK(told.m_lDelay == life.m_pPlugIn->GetProcessDelay());
        });
}

TEST_CASE("Every plug-in comes back after samples that are no numbers, and sounds as if nothing had happened")
{
    for (unsigned uRound = 0; uRound < Rounds(8); ++uRound)
        ForEachPlugIn([uRound](const TPlugInEntry& entry) {
            CAPTURE(uRound);
            // One block filled with the given value, then over 8 seconds of ordinary sound, then
            // the part that is compared. Both plays get the same bursts and notes, so nothing but
            // the first block can make them differ.
            const auto play = [&](float fBurst) {
                CLife life(entry, std::min(1L, NumLayouts(entry) - 1), 48000.0f);
                TurnAll(life, uRound);
                for (auto& v : life.m_vIn)
                    std::fill(v.begin(), v.end(), fBurst);
                life.CTestPlugIn::Run(kMaxFrames);
                life.Sound(400000); // long releases end
                return life.Sound(12000);
            };
            // Infinity counts as nothing, or as loud: then it may open a gate that stays open
            for (const auto& [fBad, fGood] : { std::pair(std::numeric_limits<float>::quiet_NaN(), 0.0f),
                                               { std::numeric_limits<float>::infinity(), 100.0f } }) {
                CAPTURE(fBad);
                // With the infinity the comparison is with a block at 100, and a plug-in that
                // remembers loudness may rightly keep that in mind.
                if (fGood != 0.0f && (entry.Create()->GetPeculiarities() & CPlugInShell::kRemembersLoudness))
                    continue;
                const TSound bad = play(fBad), sound = play(fGood);
                const float fTolerance = 1e-3f * std::max(1.0f, Peak(sound));
                // Either is good: as after the harmless value, or as after silence. The third play
                // is needed only when the first comparison fails.
                if (Difference(bad, sound) < fTolerance || Difference(bad, play(0.0f)) < fTolerance)
                    continue;
                CheckAlike(bad, sound, fTolerance, [&] { return play(fGood); });
            }
        });
}

TEST_CASE("Parameters may be turned and settings loaded while blocks are processed and automation turns them too")
{
    ForEachPlugIn([](const TPlugInEntry& entry) {
        CLife life(entry, std::min(1L, NumLayouts(entry) - 1), 48000.0f);
        REQUIRE(life.m_lStatus == 0);
        CPlugInShell& plugIn = *life.m_pPlugIn;
        const long lCount = plugIn.GetNumControllers();
        const std::vector<char> vSetting = SettingOf(plugIn);
        std::atomic<bool> bDone{ false };
        float fPeak = 0.0f;
        // Plays the host's audio thread: an automated turn, then a block, 200 times. The main
        // thread turns, idles and loads until this is done, so how the two interleave differs from
        // run to run.
        std::thread audio([&] {
            std::mt19937 random(4);
            for (int i = 0; i < 200; ++i) {
                if (lCount > 1)
                    TurnOne(plugIn, random, kSourceAutomation);
                // Written by this thread alone. The main thread reads it after join, so it needs
                // no atomic.
                fPeak = std::max(fPeak, life.Run(ESignal::Noise, 64));
            }
            bDone = true;
        });
        std::mt19937 random(3);
        for (int i = 0; !bDone && lCount > 1; ++i) {
            TurnOne(plugIn, random, kSourceUser);
            if (i % 16 == 0)
                plugIn.Idle();
            // Now and then the settings are read and the first ones loaded again, in the middle of
            // blocks and automation. In between there are 255 turns, so that the blocks meet more
            // than one state.
            if (i % 256 == 255) {
                SettingOf(plugIn);
                plugIn.SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr);
            }
        }
        audio.join();
        // Counts are kept by thread, and Run counts on the audio thread. So what loading and
        // idling allocate on this one doesn't matter here.
        CHECK(life.m_lAllocations == 0);
        // All gains of a plug-in may stand at their maximum together: the compressor's then make 2e8 of this noise
        CHECK(fPeak < 1e10f);
    });
}

TEST_CASE("A bounce doesn't mind a main thread that idles, saves and asks for texts")
{
    ForEachPlugIn([](const TPlugInEntry& entry) {
        CLife life(entry, std::min(1L, NumLayouts(entry) - 1), 48000.0f);
        CPlugInShell& plugIn = *life.m_pPlugIn;
        // Collected before the bounce starts. From then on it is just read, by both threads.
        std::vector<long> vAutomated;
        for (long i = 1; i < plugIn.GetNumControllers(); ++i)
            if (!(plugIn.CtrlGetFlags(i) & CCTRLController::kFlagNotAutomated) && IsOffered(plugIn, i))
                vAutomated.push_back(i);
        plugIn.SetValueForKey(KolxLend(KolxStringCreate("OfflineRendering")), kKolxTrue);
        std::atomic<bool> bDone{ false };
        float fPeak = 0.0f;
        std::thread bounce([&] {
            std::mt19937 random(5);
            for (int i = 0; i < 100; ++i) {
                for (int n = 0; n < 4 && !vAutomated.empty(); ++n) {
                    const long l = vAutomated[random() % vAutomated.size()];
                    plugIn.CtrlSetFaderPosition(l, long(random() % (unsigned long)(plugIn.CtrlGetRange(l) + 1)),
                                                kSourceAutomation);
                }
                fPeak = std::max(fPeak, life.Run(ESignal::Noise, 64));
            }
            bDone = true;
        });
        // Counted here and checked after the join, so that the other thread has ended by then
        // whatever comes out.
        int iTooLong = 0; // more than the host was told to make room for
        for (size_t u = 0; !bDone; ++u) {
            plugIn.Idle();
            // Settings may grow between the two calls, as automation goes on meanwhile. The 10000
            // bytes more keep such a growth within the buffer, and it is counted instead: told
            // 500, the buffer has 10500, and any answer above 500 is one too long.
            std::vector<char> vSetting(size_t(plugIn.GetSettings(nullptr, nullptr)) + 10000);
            if (plugIn.GetSettings(vSetting.data(), nullptr) > long(vSetting.size()) - 10000)
                ++iTooLong;
            char acText[100];
            if (!vAutomated.empty())
                plugIn.CtrlGetValueString(vAutomated[u % vAutomated.size()], acText, sizeof acText, 0);
        }
        bounce.join();
        CHECK(iTooLong == 0);
        CHECK(fPeak < 1e10f);
    });
}

// Some hold one lock around blocks and what they hear of
TEST_CASE("A bounce and a main thread that loads, turns knobs and idles don't wait for each other")
{
    // A host with one lock, held around each block and needed in each notice of a changed
    // parameter. If the plug-in calls the host while it holds a lock that its own processing
    // needs, the two threads wait for each other.
    struct CLockingHost : CTestHost
    {
        bool Enter() // false: never
        {
            // 300000 tries with 100 microseconds between them make at least 30 seconds. Then
            // m_bStuck tells the other callers to give up too, so a deadlock ends as a failed
            // check rather than a test that hangs.
            for (int i = 0; i < 300000 && !m_bStuck; ++i) {
                if (m_Lock.try_lock())
                    return true;
                std::this_thread::sleep_for(std::chrono::microseconds(100));
            }
            m_bStuck = true;
            return false;
        }
        long NotifyAutomation(long, TAutoCallbackHint, long, EventSource) override
        {
            if (Enter())
                m_Lock.unlock();
            return 0;
        }
        // Recursive, because a plug-in may send its notice from within a block, on the thread that
        // holds the lock already.
        std::recursive_mutex m_Lock;
        std::atomic<bool> m_bStuck{ false };
    };
    ForEachPlugIn([](const TPlugInEntry& entry) {
        CLockingHost host;
        CLife life(entry, std::min(1L, NumLayouts(entry) - 1), 48000.0f);
        CPlugInShell& plugIn = *life.m_pPlugIn;
        if (plugIn.GetNumControllers() < 2)
            return;
        plugIn.SetHost(&host);
        const std::vector<char> vSetting = SettingOf(plugIn);
        plugIn.SetValueForKey(KolxLend(KolxStringCreate("OfflineRendering")), kKolxTrue);
        std::atomic<bool> bDone{ false };
        std::atomic<int> iLoads{ 0 };
        std::thread bounce([&] {
            std::mt19937 random(5);
            // At least 50 blocks, and more until the main thread has loaded five times. Enter
            // stands last, so the lock isn't taken when the loop is over anyway; when Enter gives
            // up, the loop ends and with it the main thread's.
            for (int i = 0; (i < 50 || iLoads < 5) && host.Enter(); ++i) {
                TurnOne(plugIn, random, kSourceAutomation);
                life.Run(ESignal::Noise, 64);
                host.m_Lock.unlock();
                std::this_thread::sleep_for(std::chrono::milliseconds(1)); // else the other one hardly ever gets it
            }
            bDone = true;
        });
        std::mt19937 random(6);
        for (; !bDone; ++iLoads) {
            // The host's lock isn't held here. The plug-in's notices have to take it themselves,
            // while the bounce may be inside a block.
            plugIn.SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr);
            TurnOne(plugIn, random, kSourceUser);
            plugIn.Idle();
        }
        bounce.join();
        CHECK(!host.m_bStuck);
        plugIn.SetHost(&life.m_Host);
    });
}

// As automation and people do it together, while settings come in
TEST_CASE("However parameters were turned on two threads, a plug-in sounds like a new one with its settings")
{
    for (unsigned uRound = 0; uRound < Rounds(12); ++uRound)
        ForEachPlugIn([uRound](const TPlugInEntry& entry) {
            constexpr unsigned uLeftOut =
                CPlugInShell::kGoesOnThroughReset | CPlugInShell::kPlaysWhatItRecorded | CPlugInShell::kFollowsHost;
            if (entry.Create()->GetPeculiarities() & uLeftOut)
                return;
            CAPTURE(uRound);
            const long lLayout = std::min(1L, NumLayouts(entry) - 1);
            CLife turned(entry, lLayout, 48000.0f);
            REQUIRE(turned.m_lStatus == 0);
            CPlugInShell& plugIn = *turned.m_pPlugIn;
            if (plugIn.GetNumControllers() < 2)
                return;
            // Another set of settings, which is loaded in between. Their values differ from those
            // that the two threads are turning to, so a load that gets mixed up with a turn can
            // leave a trace.
            CLife other(entry, lLayout, 48000.0f);
            TurnAll(other, uRound);
            const TSetting setting(*other.m_pPlugIn);
            std::atomic<bool> bDone{ false };
            std::thread audio([&] {
                std::mt19937 random(uRound);
                for (int i = 0; i < 100; ++i) {
                    // None to seven changes before a block of 64 to 511 frames.
                    for (unsigned n = unsigned(random()) % 8; n > 0; --n)
                        TurnOne(plugIn, random, kSourceAutomation);
                    turned.Run(ESignal::Noise, 64 + long(random() % 448));
                }
                bDone = true;
            });
            std::mt19937 random(uRound + 100);
            // Goes on for 100 turns even when the audio thread has ended sooner. So the settings
            // are loaded at least once, at i = 63.
            for (int i = 0; !bDone || i < 100; ++i) {
                TurnOne(plugIn, random, kSourceUser);
                if (i % 16 == 0)
                    plugIn.Idle();
                if (i % 64 == 63)
                    setting.Load(plugIn);
            }
            audio.join();
            // Notes of the blocks may have left bend, wheel or pedal somewhere. A new plug-in
            // doesn't have that, and settings need not tell it.
            turned.CentreControls();
            for (long i = 1; i < plugIn.GetNumControllers(); ++i)
                if (CCTRLController* const p = plugIn.GetController(int(i));
                    p && std::strcmp(p->m_pName, "Freeze") == 0)
                    plugIn.CtrlSetFaderPosition(i, 0, kSourceUser); // a sound that is held is no setting
            // Twenty silent blocks, about a fifth of a second, each with an idle call. Changes
            // that wait for either of the two threads can arrive before the settings are read.
            for (int i = 0; i < 20; ++i) {
                turned.Run(ESignal::Silence, kMaxFrames);
                plugIn.Idle();
            }

            // Read when everything has come to rest. What the plug-in says here and what it plays
            // must agree: a value that is shown but never reached the sound is what this test
            // finds.
            const TSetting now(plugIn);
            if (plugIn.GetPeculiarities() & CPlugInShell::kLetsGoOnLoad)
                now.Load(plugIn);
            // Makes the reference and also serves as playAgain, so both come from the same
            // settings in a new object.
            const auto fresh = [&] {
                CLife life(entry, lLayout, 48000.0f);
                now.Load(*life.m_pPlugIn);
                return SoundFromReset(life);
            };
            const TSound sound = fresh();
            CheckAlike(SoundFromReset(turned), sound, 1e-3f * std::max(1.0f, Peak(sound)), fresh);
        });
}

namespace {
// A song that puts switches and menus elsewhere, some on each beat, where a chord begins and noise gets loud
class CChoiceSong
{
public:
    // Keeps a reference to the entry, which must outlive the song. The seed settles the changes,
    // so that both plays get the same ones.
    CChoiceSong(const TPlugInEntry& entry, unsigned uSeed) : m_Entry(entry)
    {
        const auto pLife = Make();
        CPlugInShell& plugIn = **pLife;
        std::vector<long> vChoices;
        for (long i = 1; i < plugIn.GetNumControllers(); ++i)
            if (const long lFlags = plugIn.CtrlGetFlags(i);
                lFlags & (CCTRLController::kFlagMenu | CCTRLController::kFlagSwitch) &&
                !(lFlags & CCTRLController::kFlagNotAutomated) && plugIn.CtrlGetRange(i) > 0 && IsOffered(plugIn, i) &&
                i != plugIn.GetSpecialControl(CPlugInShell::kControlOnOff))
                vChoices.push_back(i);
        // No beats then: Play returns nothing and the test has nothing to compare.
        if (vChoices.empty())
            return;
        std::mt19937 random(uSeed);
        // Five choices make 27 beats, 30 or more the full 100.
        m_vBeats.resize(std::min<size_t>(12 + 3 * vChoices.size(), 100));
        for (auto& vChanges : m_vBeats)
            for (unsigned n = 1 + unsigned(random()) % 3; n > 0; --n) {
                // Half of the changes go back to the position that a new plug-in has. If all were
                // drawn freely, the song would soon be far from the usual settings and rarely
                // return to them.
                const long i = vChoices[random() % vChoices.size()], lHome = plugIn.CtrlGetFaderPosition(i),
                           lAny = long(random() % (unsigned long)(plugIn.CtrlGetRange(i) + 1));
                vChanges.push_back({ i, random() % 2 ? lHome : lAny });
            }
    }

    // What comes out on a beat
    struct TBeat
    {
        bool operator==(const TBeat&) const = default;
        TSound m_Sound;
        std::vector<long> m_vSent; // frame, status and both data of each event
    };

    // In a bounce everything is the rendering thread's work, and idle calls never come. Else the main thread plays,
    // with an idle call before and behind each block.
    std::vector<TBeat> Play(bool bBounce) const
    {
        const CTestHome home("Plug-In Settings"); // some save what a menu says
        // Before each play, since both must draw the same random numbers wherever they come from
        // the platform's generator.
        SeedPlatformRandom32(1);
        const auto pLife = Make();
        CLife& life = *pLife;
        std::vector<TBeat> vBeats;
        const auto play = [&] {
            for (const auto& vChanges : m_vBeats)
                vBeats.push_back(PlayBeat(life, vChanges, !bBounce));
        };
        // A beat is 6144 frames, 0.128 seconds, which is 468.75 beats a minute. So each beat falls
        // on the start of a block, where the changes are made.
        life.m_Transport.SetTempo(60.0 * 48000.0 / double(kBeat));
        life.m_Transport.Play();
        if (bBounce) {
            life->SetValueForKey(KolxLend(KolxStringCreate("OfflineRendering")), kKolxTrue);
            // Everything runs on a thread of its own, while this one waits in join. Work that a
            // plug-in leaves to the main thread is not done then, and the sound shows it.
            std::thread(play).join();
        } else {
            play();
        }
        return vBeats;
    }

    // Asks a new plug-in for names and texts, as the ones that have played are gone. It is called
    // only for a beat that differs.
    std::string Describe(size_t uBeat) const
    {
        const auto pLife = Make();
        std::string s;
        for (const auto& [i, lPosition] : m_vBeats[uBeat]) {
            char acName[100], acValue[100];
            (*pLife)->CtrlGetName(i, acName, sizeof acName);
            (*pLife)->CtrlGetValueString(i, acValue, sizeof acValue, lPosition);
            s += (s.empty() ? "" : ", ") + std::string(acName) + " to " + acValue;
        }
        return s;
    }

private:
    using TChanges = std::vector<std::pair<long, long>>; // parameters and their positions
    static constexpr long kBeat = 12 * kMaxFrames;

    std::unique_ptr<CLife> Make() const
    {
        return std::make_unique<CLife>(m_Entry, std::min(1L, NumLayouts(m_Entry) - 1), 48000.0f);
    }

    static TBeat PlayBeat(CLife& life, const TChanges& vChanges, bool bIdle)
    {
        // The changes come first, then the chord, both on the first frame of the beat. The keys
        // are let go at the half, where the noise drops to a hundredth as well.
        for (const auto& [i, lPosition] : vChanges)
            life->CtrlSetFaderPosition(i, lPosition, kSourceAutomation);
        for (int iKey : { 48, 60, 67 }) {
            life.Note(life.m_lPosition, iKey, 100);
            life.Note(life.m_lPosition + kBeat / 2, iKey, 0);
        }
        TBeat beat;
        beat.m_Sound.resize(life.m_vOut.size());
        for (long lDone = 0; lDone < kBeat; lDone += kMaxFrames) {
            for (size_t c = 0; c < life.m_vIn.size(); ++c) {
                const float fLevel = lDone < kBeat / 2 ? 0.25f : 0.0025f;
                // The seed depends on block and channel but not on the beat. Each beat therefore
                // gets the same input, and two beats differ by their settings and by what is still
                // sounding.
                std::ranges::copy(Noise(size_t(kMaxFrames), fLevel, uint32_t(lDone) + uint32_t(c) + 1),
                                  life.m_vIn[c].begin());
            }
            if (bIdle)
                life->Idle();
            life.CTestPlugIn::Run(kMaxFrames);
            if (bIdle)
                life->Idle();
            for (size_t c = 0; c < life.m_vOut.size(); ++c)
                beat.m_Sound[c].insert(beat.m_Sound[c].end(), life.m_vOut[c].begin(), life.m_vOut[c].end());
        }
        // Some plug-ins send no events and have no sink. The events are cleared after being
        // copied, so that the next beat lists its own alone.
        if (life.m_pEventSink) {
            for (const auto& event : life.m_pEventSink->m_vEvents)
                beat.m_vSent.insert(beat.m_vSent.end(),
                                    { event.m_lTime, event.status, event.GetData1(), event.GetData2() });
            life.m_pEventSink->m_vEvents.clear();
        }
        return beat;
    }

    const TPlugInEntry& m_Entry;
    std::vector<TChanges> m_vBeats;
};

// Where bounces still differ. Whoever mends one takes it out. To see how it does, name it, which leaves none out:
//   test-life --plugin=300 --test-case="Switches and menus*"         (with --long: more thoroughly)
const std::set<long> s_BouncesDiffer = {
    300, // Arpeggiator: "Capture" together with another pattern
    // For good:
    200, // EP-modeler takes its parameters with idle calls: it makes pianos, not songs
    246, // Match EQ: "Clear", "Paste" and the like are for hands
};
} // namespace

TEST_CASE("Switches and menus that songs automate on the beat sound and send the same in a bounce without idle calls")
{
    for (unsigned uRound = 0; uRound < Rounds(20); ++uRound)
        ForEachPlugIn([uRound](const TPlugInEntry& entry) {
            // The list counts when several plug-ins are tested. Named alone, a plug-in on it is
            // tested like any other.
            if (s_vPlugIns.size() > 1 && s_BouncesDiffer.contains(entry.m_lID))
                return;
            CAPTURE(uRound);
            const CChoiceSong song(entry, uRound);
            const auto vPlayed = song.Play(false), vBounced = song.Play(true);
            for (size_t u = 0; u < vPlayed.size(); ++u) {
                const TSound &played = vPlayed[u].m_Sound, &bounced = vBounced[u].m_Sound;
                const float fTolerance = 1e-4f * std::max(1.0f, Peak(played));
                const bool bSendsSame = vBounced[u].m_vSent == vPlayed[u].m_vSent;
                if (bSendsSame && Difference(bounced, played) < fTolerance)
                    continue;
                const std::string sBeat = song.Describe(u),
                                  sDifference = bSendsSame ? DescribeDifference(bounced, played, fTolerance)
                                                           : "it sends other events";
                CAPTURE(sBeat);
                // Plays live once more and compares to the last bit. If two live plays differ
                // already, the bounce may differ too.
                const bool bRandom = song.Play(false) != vPlayed;
                CHECK_MESSAGE(bRandom, sDifference);
                // Later beats carry the first difference on, so they would say nothing new.
                break;
            }
        });
}

TEST_CASE("A mix or a wet level that comes up from 0 begins without an edge")
{
    // In blocks of 512 frames: the level is 0 up to frame 20480, goes up there at once, and from
    // 35840 on the sound counts as settled.
    constexpr size_t kBlocks = 90, kChange = 40, kSteady = 70;
    ForEachPlugIn([](const TPlugInEntry& entry) {
        const long lLayout = std::min(1L, NumLayouts(entry) - 1);
        // Chosen by name, from the controller objects of plug-ins that have inputs and are no
        // instruments. Each is then tried in a new object, so that they don't affect each other.
        std::vector<int> vMixes;
        {
            CLife life(entry, lLayout, 48000.0f);
            for (int i = 1; i < life.m_pPlugIn->GetNumControllers() && !life.m_pPlugIn->IsInstrument(); ++i)
                if (const CCTRLController* const p = life.m_pPlugIn->GetController(i); p && !life.m_vIn.empty())
                    if (const std::string sName = p->m_pName; sName.ends_with("Mix") || sName.starts_with("Wet"))
                        vMixes.push_back(i);
        }
        for (int i : vMixes) {
            CLife life(entry, lLayout, 48000.0f);
            CPlugInShell& plugIn = *life.m_pPlugIn;
            const std::string sName = plugIn.GetController(i)->m_pName;
            CAPTURE(sName);
            const auto turn = [&](long lPosition) {
                plugIn.GetController(i)->SetFaderPosition(lPosition, CCTRLController::kModeHost, nullptr, -1,
                                                          kSourceUser, false);
            };
            turn(0);
            std::vector<float> vOut;
            for (size_t b = 0; b < kBlocks; ++b) {
                if (b == kChange)
                    turn(plugIn.CtrlGetRange(i));
                for (auto& v : life.m_vIn)
                    for (size_t k = 0; k < size_t(kMaxFrames); ++k) {
                        const float t = float(b * size_t(kMaxFrames) + k) / 48000.0f;
                        // Rises along half a cosine within a tenth of a second, 4800 frames, and
                        // stays at 1.
                        const float fIn = 0.5f - 0.5f * std::cos(3.1415927f * std::min(10.0f * t, 1.0f));
                        v[k] = 0.0f;
                        for (float fHz : { 110.0f, 165.0f, 220.0f }) // comes softly: its beginning echoes too
                            v[k] += 0.1f * fIn * std::sin(6.2831853f * fHz * t);
                    }
                life.CTestPlugIn::Run(kMaxFrames);
                vOut.insert(vOut.end(), life.m_vOut[0].begin(), life.m_vOut[0].end());
            }
            const size_t uChange = kChange * size_t(kMaxFrames), uSteady = kSteady * size_t(kMaxFrames);
            // How sharply the sound bends by itself: in the later half of the time at 0, and at
            // the full level when it has settled. The stretch between, from the frame before the
            // change on, may bend four times as much. The 1e-4 is for sounds that hardly bend at
            // all.
            const float fOwn = std::max(LargestBend(vOut, uChange / 2, uChange - 1), LargestBend(vOut, uSteady)),
                        fEdge = LargestBend(vOut, uChange - 1, uSteady);
            CHECK(fEdge < 4.0f * fOwn + 1e-4f);
        }
    });
}

// While knobs move, a sound may be louder than with the same settings at rest, but not by orders of magnitude: that is
// a burst into the speakers.
TEST_CASE("However fast knobs are turned, no plug-in bursts out")
{
#if defined(__SANITIZE_THREAD__) // fifty times as long, with little to find where one thread turns and plays
    const unsigned uRounds = 1;
#else
    const unsigned uRounds = Rounds(24);
#endif
    ForEachPlugIn([=](const TPlugInEntry& entry) {
        const long lLayout = std::min(1L, NumLayouts(entry) - 1);
        for (unsigned uRound = 0; uRound < uRounds; ++uRound) {
            CAPTURE(uRound);
            CLife life(entry, lLayout, 48000.0f);
            CPlugInShell& plugIn = *life.m_pPlugIn;
            if (plugIn.GetNumControllers() < 2)
                return;
            std::mt19937 random(uRound);
            std::vector<std::vector<char>> vSettings;
            float fPeak = 0.0f;
            for (int i = 0; i < 200; ++i) {
                // Round 0 turns one knob before each block, round 5 between 1 and 26. The later
                // rounds are the wilder ones.
                for (unsigned n = 1 + unsigned(random()) % (1 + 5 * uRound); n > 0; --n)
                    TurnOne(plugIn, random, kSourceUser);
                TurnOne(plugIn, random, kSourceAutomation);
                const float f = life.Run(ESignal::Noise, 64);
                // Compared before fPeak is raised, so the settings of each new loudest block are
                // kept, besides those of each tenth one.
                if (i % 10 == 0 || f > fPeak) // among them the loudest one
                    vSettings.push_back(SettingOf(plugIn));
                fPeak = std::max(fPeak, f);
            }
            // Nobody would call this a burst, and the settings need not be played again.
            if (fPeak < 4.0f)
                continue;
            float fStill = 0.0f;
            // Each of the settings that were kept, at rest in a new object. The loudest of them
            // says what the plug-in can rightly reach, and the moving sound is measured against
            // it.
            for (const std::vector<char>& v : vSettings) {
                CLife still(entry, lLayout, 48000.0f);
                still.m_pPlugIn->SetSettings(v.data(), long(v.size()), 0, nullptr);
                still.m_pPlugIn->Reset();
                for (int i = 0; i < 100; ++i)
                    fStill = std::max(fStill, still.Run(ESignal::Noise, 64));
            }
            // At least 0.5 is assumed for the sound at rest, so a peak up to 150 passes in any
            // case.
            CHECK(fPeak < 300.0f * std::max(fStill, 0.5f)); // make-up and automatic gain may be up for a moment: 110
        }
    });
}

// Hosts may keep plug-ins in static objects, and their threads may play until the process has ended. Then the library's
// static objects are destroyed first.
static struct TKept
{
    std::vector<std::pair<std::string, std::unique_ptr<CLife>>> m_vLives;

    void Play()
    {
        for (auto& [sPlugIn, pLife] : m_vLives) {
            std::mt19937 random(1);
            float fPeak = 0.0f;
            for (int i = 0; i < 400; ++i) {
                for (int n = 0; n < 4 && pLife->m_pPlugIn->GetNumControllers() > 1; ++n)
                    TurnOne(*pLife->m_pPlugIn, random, kSourceAutomation);
                fPeak = std::max(fPeak, pLife->Run(ESignal::Noise, 64));
            }
            // Written with a not, so that a NaN fails as well; infinity does anyway.
            if (!(fPeak < 1e6f)) { // a resonance reaches 1e4
                std::fprintf(stderr, "%s doesn't last until the process ends\n", sPlugIn.c_str());
                // The tests have ended and main has given its result, so the exit code is the one
                // way left to report a failure. _Exit leaves at once, without the remaining
                // destructors.
                std::_Exit(1);
            }
        }
    }
    ~TKept()
    {
        // On a new thread, like a host's audio thread that is still running: it has none of the
        // main thread's thread-local objects. The join keeps the plug-ins alive until it has
        // played.
        std::thread([this] { Play(); }).join();
        // Deletes the plug-ins here, on the thread that ends the process, and only after the last
        // block.
        m_vLives.clear();
    }
} s_Kept;

TEST_CASE("Every plug-in may play and be deleted while the process ends")
{
    ForEachPlugIn([](const TPlugInEntry& entry) {
        s_Kept.m_vLives.emplace_back(entry.m_sName, std::make_unique<CLife>(entry, 1, 48000.0f));
        // One block while everything still exists, so that whatever is made at the first block is
        // there before the process ends.
        s_Kept.m_vLives.back().second->Run(ESignal::Noise, 64);
    });
    SpoilFreedMemory(); // the last test case, because it never frees anything again
}

int main(int iCount, char** ppWords)
{
    // Before any plug-in is made, so that text made during construction meets the comma too.
    UseDecimalComma();
    std::string sPlugIn;
    unsigned long uShard = 1, uShards = 1;
    // Words that aren't known here are passed over, since RunTests gets the whole list again for
    // its own options. Where --shard has no numbers that can be read, the 1/1 stays and everything
    // is tested.
    for (int i = 1; i < iCount; ++i) {
        if (std::strcmp(ppWords[i], "--long") == 0) {
            s_bLong = true;
            g_bSameChance = false;
        }
        if (std::strncmp(ppWords[i], "--plugin=", 9) == 0)
            sPlugIn = ppWords[i] + 9;
        else if (std::strncmp(ppWords[i], "--shard=", 8) == 0)
            std::sscanf(ppWords[i] + 8, "%lu/%lu", &uShard, &uShards);
    }
    if (!sPlugIn.empty()) {
        try {
            s_vPlugIns.push_back(FindPlugIn(sPlugIn));
        } catch (const std::exception& e) {
            std::fprintf(stderr, "test-life: %s\n", e.what());
            // 2 for a plug-in that can't be found, apart from what the tests return.
            return 2;
        }
    } else {
        std::vector<TPlugInEntry> vAll = ListUnlistedPlugIns();
        for (TPlugInEntry& entry : ListPlugIns(EHostKind::All))
            vAll.push_back(std::move(entry));
        // Counts built plug-ins alone, because u++ comes after the && and isn't reached for the
        // others. So the shards stay equal in size: 2/8 takes those where u is 1, 9, 17 and so on.
        unsigned long u = 0;
        for (TPlugInEntry& entry : vAll)
            if (entry.m_bBuilt && u++ % uShards == uShard - 1)
                s_vPlugIns.push_back(std::move(entry));
    }
    // Made after the plug-ins are chosen and before a test runs, so that tests neither read nor
    // change the user's own files.
    const TFolder home; // for what plug-ins save
    PlatformConfig config = GetPlatformConfig();
    config.home = home.m_Path.string();
    SetPlatformConfig(config);
    const int iResult = RunTests(iCount, ppWords);
    // Shows how many were chosen: with none of them built the tests would pass without having
    // tested anything.
    std::printf("%zu plug-ins\n", s_vPlugIns.size());
    return iResult;
}
