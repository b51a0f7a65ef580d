/*
 * Puts a pedal board plug-in into a test host and checks the order of its pedals, its sound, its
 * stored settings and what it tells the host. TBoard fills a board from a list and calls Idle
 * once. A case then changes the board through its methods or controllers, often calls Idle again
 * before it looks further, and compares samples, parameter values or the list from Types(). A
 * pedal's knobs are reached by number, as its first fader plus an offset, where +1 is the pedal's
 * own switch. Two cases run a second thread that plays the part of a song's automation while the
 * main thread acts as the user.
 */
#include "Sound.h"
#include "effects/pedalboard/PedalBoardDataSource.h"
#include "effects/pedalboard/PedalBoardShell.h"
#include "framework/TestHost.h"
#include <atomic>
#include <cstring>
#include <doctest/doctest.h>
#include <filesystem>
#include <fstream>
#include <limits>
#include <thread>
#include <unistd.h>

using C = CCTRLController;
using B = CPedalBoardShell;
static constexpr auto kSplitter = eSBBaseTypeSplitter, kMixer = eSBBaseTypeMixer, kGrit = eSBBaseTypeRat,
                      kFuzz = eSBBaseTypeFuzz, kCandy = eSBBaseTypeCandyFuzz, kEQ = eSBBaseTypeGraphicEQ;

// The plug-in lives in the base class, which is built first, so m_Board can be bound to it as a
// reference. The cast holds because NewPlugIn makes nothing but a B.
struct TBoard : CTestPlugIn
{
    explicit TBoard(std::initializer_list<ESBBaseStompBoxType> pedals = {}, long lLayout = 2)
        : CTestPlugIn(NewPlugIn(), lLayout), m_Board(static_cast<B&>(*m_pPlugIn))
    {
        // The list is read from left to right and slot i must follow directly on those already
        // filled, as a gap is refused. CHECK evaluates its expression once, so i++ inside it moves
        // on by one for each pedal.
        int i = 0;
        for (ESBBaseStompBoxType e : pedals)
            CHECK(m_Board.InsertStompBoxAtProcessSlot(i++, e, nullptr, true, false));
        m_Board.Idle();
    }
    static CPlugInShell* NewPlugIn() { return new B; }

    std::vector<int> Types() const
    {
        // Stops at the first slot that is not in use, so the length of the result is the number of
        // pedals and boxes only as long as the board keeps its slots without gaps.
        std::vector<int> v;
        for (int s = 0; s < B::kMaxSlots && m_Board.IsProcessSlotInUse(s); ++s)
            v.push_back(m_Board.GetStompboxTypeForProcessSlot(s));
        return v;
    }
    std::vector<float> Play(const std::vector<float>& vIn)
    {
        // Feeds the same signal to each input channel and returns the first output channel alone.
        // Only whole blocks of 512 are played: 4096 samples make 8 blocks, a remainder is dropped,
        // and fewer than 512 samples give an empty result.
        std::vector<float> vOut;
        for (size_t i = 0; i + 512 <= vIn.size(); i += 512) {
            for (auto& v : m_vIn)
                std::copy_n(vIn.data() + i, 512, v.begin());
            Run(512);
            vOut.insert(vOut.end(), m_vOut[0].begin(), m_vOut[0].end());
        }
        return vOut;
    }
    std::vector<char> Setting() { return SettingOf(m_Board); }

    B& m_Board;
};

TEST_CASE("Pedalboard: boxes come in pairs around pedals, and go with the last of them")
{
    TBoard board({ kGrit, kFuzz, kCandy });
    B& b = board.m_Board;
    CHECK(!b.TestInsertStompBoxAtProcessSlot(5, kEQ)); // a gap
    CHECK(!b.TestInsertStompBoxAtProcessSlot(3, kSplitter));
    // Both positions count slots as they are before the insertion, and a box goes in front of what
    // stands there; -1 means the outer end. Here the splitter goes to the very front and the mixer
    // in front of kCandy in slot 2. The later call with (1, -1) puts the splitter before slot 1
    // and the mixer at the end.
    CHECK(b.InsertSplitMixAtProcessSlot(-1, 2, false));
    CHECK(board.Types() == std::vector<int>{ kSplitter, kGrit, kFuzz, kMixer, kCandy });
    CHECK(!b.MoveStompBoxToProcessSlot(0, 2)); // next to its mixer
    CHECK(!b.MoveStompBoxToProcessSlot(3, 1));
    CHECK(b.MoveStompBoxToProcessSlot(0, 1));
    CHECK(board.Types() == std::vector<int>{ kGrit, kSplitter, kFuzz, kMixer, kCandy });
    // Slot 2 holds kFuzz, the last pedal between the boxes. Deleting it takes both boxes along, so
    // three entries go with one call.
    CHECK(b.DeleteStompBoxFromProcessSlot(2));
    CHECK(board.Types() == std::vector<int>{ kGrit, kCandy });
    CHECK(b.InsertSplitMixAtProcessSlot(1, -1, false));
    CHECK(board.Types() == std::vector<int>{ kGrit, kSplitter, kCandy, kMixer });
    CHECK(!b.InsertSplitMixAtProcessSlot(1, -1, false)); // nothing would stand between them
    CHECK(b.DeleteSplitMixFromProcessSlot(1, -1));
    CHECK(board.Types() == std::vector<int>{ kGrit, kCandy });
    // Inserts until the board refuses. The limit it meets is ten pedals, and boxes do not count
    // towards it: the pair still fits on the full board and makes twelve slots in use.
    while (b.InsertStompBoxAtProcessSlot(0, kEQ, nullptr, true, false)) {
    }
    CHECK(board.Types().size() == 10);
    CHECK(b.InsertSplitMixAtProcessSlot(0, -1, false));
    CHECK(board.Types().size() == 12);
}

TEST_CASE("Pedalboard: it sounds like its pedals in a row, and changes without a click")
{
    // At 48 kHz a tone of 187.5 Hz has a period of 256 samples, so a block of 512 holds exactly
    // two. Playback can therefore start again from the beginning of vIn at any block without a
    // jump in the input.
    const auto vIn = Sine(512 * 60, 187.5f, 0.1f);
    TBoard board({ kEQ, kEQ });
    // A gain of 6 dB on the first equalizer turns the amplitude of 0.1 into 0.1 * 10^(6/20) =
    // 0.1995. The second one stays flat, so that is also the level at the output.
    board.m_Board.GetController(B::kFirstPedalParam + 9)->SetValue(6.0f, C::kModeHost, nullptr, -1, kSourceUser);
    board->Reset();
    const auto vBefore = board.Play(vIn);
    CHECK(*std::max_element(vBefore.end() - 512, vBefore.end()) == doctest::Approx(0.1995).epsilon(0.01));
    // fWas carries the last sample over from one round to the next, so a jump at the very edge
    // where the pedals change counts as well as one within a block.
    float fWas = vBefore.back(), fSlope = 0.0f;
    for (int i = 0; i < 20; ++i) { // pedals come and go while it plays
        // Even rounds insert a third equalizer in the middle and odd rounds take it out, so the
        // board alternates between two and three pedals. The added one is flat, so the level stays
        // the same and a steeper slope can only come from the change itself.
        i % 2 ? board.m_Board.DeleteStompBoxFromProcessSlot(1)
              : board.m_Board.InsertStompBoxAtProcessSlot(1, kEQ, nullptr, true, false);
        board->Idle();
        for (float f : board.Play({ vIn.begin(), vIn.begin() + 512 * 8 })) {
            fSlope = std::max(fSlope, std::abs(f - fWas));
            fWas = f;
        }
    }
    CHECK(fSlope < 0.01f); // of the tone itself: 0.005
}

TEST_CASE("Pedalboard: both busses are heard through the mixer, in time")
{
    TBoard board({ kEQ, kGrit });
    B& b = board.m_Board;
    CHECK(b.InsertSplitMixAtProcessSlot(0, -1, false));
    b.Idle();
    REQUIRE(board.Types() == std::vector<int>{ kSplitter, kEQ, kGrit, kMixer });
    const long lGrit = b.GetStompBoxForProcessSlot(2)->GetProcessDelay();
    REQUIRE(lGrit > 0);
    CHECK(b.GetProcessDelay() == lGrit);
    // Moves kGrit to the second bus, beside kEQ instead of behind it. The delay of the board stays
    // that of the slower branch, lGrit, since the branches must meet in time at the mixer.
    b.GetController(B::Slot(B::kSlotBus, 2))->SetValue(1.0f, C::kModeHost, nullptr, -1, kSourceUser);
    b.Idle();
    CHECK(b.GetProcessDelay() == lGrit);
    b.GetController(int(b.GetFirstFaderIDOfStompBoxAtProcessSlot(3)) + 2)
        ->SetValue(0.0f, C::kModeHost, nullptr, -1, kSourceUser); // only bus A, which waits for B
    b.Reset();
    // A single impulse shows the delay in samples. Only the branch without kGrit is heard, yet the
    // peak must come lGrit late: with a delay of 48 the impulse from sample 100 comes out at 148.
    // Without the wait it would still be at 100.
    std::vector<float> vIn(4096);
    vIn[100] = 1.0f;
    const auto vOut = board.Play(vIn);
    CHECK(std::max_element(vOut.begin(), vOut.end()) - vOut.begin() == 100 + lGrit);
}

TEST_CASE("Pedalboard: a setting brings back pedals, their knobs and macros; a damaged one changes nothing")
{
    TBoard board({ kGrit, kCandy });
    // The third fader of kCandy runs from 0 to 30. Linked to the first macro it follows its value,
    // so 1.0 gives 30 and 0.5 gives 15.
    const int iDrive = int(board.m_Board.GetFirstFaderIDOfStompBoxAtProcessSlot(1)) + 2;
    board.m_Board.GetController(B::kMacroTarget)->SetValue(float(iDrive), C::kModeHost, nullptr, -1, kSourceUser);
    board.m_Board.GetController(B::kMacroValue)->SetValue(1.0f, C::kModeHost, nullptr, -1, kSourceUser);
    CHECK(board.m_Board.CtrlValue(iDrive) == 30.0f);
    // There is no Idle between this and Setting(), so the stored setting must contain a pedal that
    // has only just been inserted.
    board.m_Board.InsertStompBoxAtProcessSlot(2, kFuzz, nullptr, true, false); // and save at once
    const auto vSetting = board.Setting();

    TBoard other({ kEQ });
    // The cuts fall at 8 bytes, at 8032 bytes and nine bytes before the end. Each must be refused
    // as a whole: the board still has its one equalizer afterwards, not some of the pedals that
    // could be read before the cut.
    for (size_t uCut : { size_t(8), size_t(4) + 24 + 4 * 2001, vSetting.size() - 9 }) {
        auto vDamaged = vSetting;
        vDamaged.resize(uCut);
        CHECK(other->SetSettings(vDamaged.data(), long(uCut), 0, nullptr) != 0);
    }
    CHECK(other.Types() == std::vector<int>{ kEQ });
    CHECK(other->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr) == 0);
    CHECK(other.Types() == std::vector<int>{ kGrit, kCandy, kFuzz });
    CHECK(other.m_Board.CtrlValue(iDrive) == 30.0f);
    CHECK(other.m_Board.CtrlValue(B::kMacroTarget) == float(iDrive));
    // Turning the macro shows that the link itself works after loading, and not only that the
    // number of its target was restored. It also leaves the knob at 15 while the setting holds 30,
    // which the next load needs.
    other.m_Board.GetController(B::kMacroValue)->SetValue(0.5f, C::kModeHost, nullptr, -1, kSourceUser);
    CHECK(other.m_Board.CtrlValue(iDrive) == 15.0f);
    // The knobs belong to the sound
    CHECK(other->SetSettings(vSetting.data(), long(vSetting.size()), B::kLoadPlayersPart, nullptr) == 0);
    // With kLoadPlayersPart the load succeeds but leaves the knob alone; a full load would have
    // put it back to 30.
    CHECK(other.m_Board.CtrlValue(iDrive) == 15.0f);
}

TEST_CASE("Pedalboard: a song may choose what the macros turn while the user turns knobs")
{
    TBoard board({ kCandy, kFuzz });
    B& b = board.m_Board;
    const int iDrive = B::kFirstPedalParam + 2;
    const auto set = [&b](int iID, float f, EventSource eSource) {
        b.GetController(iID)->SetValue(f, C::kModeHost, nullptr, -1, eSource);
    };
    std::atomic<bool> bDone{ false };
    std::thread song([&] {
        // The targets lie two parameters apart, with the macro values between them. In each round
        // half of the macros are linked to the knob and the others are released with -1, and the
        // next round swaps them, so links change constantly under the user's hand.
        for (int i = 0; i < 2000; ++i)
            for (int k = 0; k < B::kMacros; ++k)
                set(B::kMacroTarget + 2 * k, (i + k) % 2 ? float(iDrive) : -1.0f, kSourceAutomation);
        bDone = true;
    });
    for (int i = 0; !bDone; ++i)
        set(iDrive, float(i % 30), kSourceUser);
    song.join();

    set(iDrive, 0.0f, kSourceUser);
    set(iDrive, 15.0f, kSourceUser);
    // A knob turned by the user takes its linked macros with it: 15 in a range of 0 to 30 is 0.5.
    // The last round has i = 1999, so i + k is odd, and thus linked, for even k; hence the step of
    // 2.
    for (int k = 0; k < B::kMacros; k += 2) // the last round left these linked
        CHECK(b.CtrlValue(B::kMacroValue + 2 * k) == 0.5f);
}

TEST_CASE("Pedalboard: a song may automate switches and knobs while the user adds and removes pedals")
{
    TBoard board({ kCandy, kFuzz });
    B& b = board.m_Board;
    std::atomic<bool> bDone{ false };
    // This thread both automates and plays, in short blocks of 64 frames, so parameter changes and
    // audio meet the insertions and deletions of the main thread at many different moments.
    std::thread song([&] {
        for (int i = 0; i < 2000; ++i) {
            for (int s = 0; s < 3; ++s)
                for (int iID : { B::kSlotState + s, B::Module(B::kFirstPedalParam + 1, s), // the pedal's own switch
                                 B::Module(B::kFirstPedalParam + 2, s) })
                    if (C* const p = b.GetController(iID))
                        p->SetFaderPosition(i % 2, C::kModeHost, nullptr, -1, kSourceAutomation, false);
            board.Run(64);
        }
        bDone = true;
    });
    // A round ends with the deletion of what it inserted, and bDone is looked at only between
    // rounds, so the board is back to its two pedals when the loop ends.
    while (!bDone) {
        CHECK(b.InsertStompBoxAtProcessSlot(1, kEQ, nullptr, true, false));
        b.Idle();
        b.DeleteStompBoxFromProcessSlot(1);
        b.Idle();
    }
    song.join();
    CHECK(board.Types() == std::vector<int>{ kCandy, kFuzz });
    // After all the changes a slot's switch must still be tied to the pedal that now stands there.
    // Slot 0 is turned off and slot 1 on, so a switch tied to the wrong pedal would show.
    for (int s = 0; s < 2; ++s) {
        b.GetController(B::kSlotState + s)->SetFaderPosition(s);
        CHECK(b.GetStompBoxForProcessSlot(s)->GetBypassController()->GetPosition() == s);
    }
}

TEST_CASE("Pedalboard: a pedal that is cut off before its setting opens without one")
{
    auto vSetting = TBoard({ kGrit }).Setting();
    const std::string sTag = "xoBS";
    const size_t uPedal =
        size_t(std::search(vSetting.begin(), vSetting.end(), sTag.begin(), sTag.end()) - vSetting.begin());
    // Keeps 23 bytes counted from the start of the tag. If the tag is not found, uPedal is the
    // full size and the REQUIRE below stops the case.
    const uint32_t uCut = 23, uSize = uint32_t(uPedal) + uCut; // within the length of the pedal's setting
    REQUIRE(uSize < vSetting.size());
    vSetting.resize(uSize);
    // Both lengths are set to match the cut, the one of the whole at the start and the one of the
    // pedal behind its tag. The loader thus sees a complete setting with a short pedal in it, and
    // must accept it, unlike a setting that was merely cut off.
    std::memcpy(vSetting.data(), &uSize, 4);
    std::memcpy(&vSetting[uPedal + 4], &uCut, 4);
    std::fill(vSetting.end() - 3, vSetting.end(), char(-1));

    TBoard other({ kEQ });
    CHECK(other->SetSettings(vSetting.data(), long(uSize), 0, nullptr) == 0);
    CHECK(other.Types() == std::vector<int>{ kGrit });
}

TEST_CASE("Pedalboard: a board opens with all its pedals in a host of the longest blocks")
{
    TBoard board({ eSBBaseTypeWhammy, kEQ });
    const auto vSetting = board.Setting();
    // TBoard has no parameter for the block length, so the plug-in is made directly, with blocks
    // of up to 8192 frames. The setting comes from a board with the default length.
    CTestPlugIn other(TBoard::NewPlugIn(), 2, 48000.0f, 8192);
    CHECK(other->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr) == 0);
    const auto& b = static_cast<B&>(*other);
    CHECK(b.GetStompboxTypeForProcessSlot(0) == eSBBaseTypeWhammy);
    CHECK(b.GetStompboxTypeForProcessSlot(1) == kEQ);
}

TEST_CASE("Pedalboard: pedals of another setting can be taken over with their knobs")
{
    TBoard board({ kGrit, kCandy, kEQ });
    board.m_Board.InsertSplitMixAtProcessSlot(0, 1, false);
    board.m_Board.GetController(int(board.m_Board.GetFirstFaderIDOfStompBoxAtProcessSlot(3)) + 2)
        ->SetValue(7.0f, C::kModeHost, nullptr, -1, kSourceUser);
    const auto vSetting = board.Setting();
    const CStoredSetting setting(vSetting.data(), long(vSetting.size()));

    TBoard other;
    B& b = other.m_Board;
    // Without a dialog the request falls back to 0 at once, and the import below is refused
    // because the board is not in import mode. SetImportMode enters that mode directly.
    b.GetController(B::kImportMode)->SetValue(1.0f, C::kModeHost, nullptr, -1, kSourceUser); // no dialog here
    CHECK(b.CtrlValue(B::kImportMode) == 0.0f);
    CHECK(!b.ImportSettings(setting, false));
    b.SetImportMode(true);
    CHECK(b.ImportSettings(setting, false));
    // The setting also holds a splitter and a mixer, but the pool lists only its three pedals, in
    // their order. -1 marks a free place.
    for (int i = 0; i < 4; ++i)
        CHECK(b.GetStompboxTypeForImportPoolSlot(i) == std::array{ int(kGrit), int(kCandy), int(kEQ), -1 }[size_t(i)]);
    // Source 1 is the second pedal in the pool, kCandy. It stood in slot 3 of the other board,
    // behind the mixer, where its knob was set to 7.
    b.GetController(B::kImportSource)->SetValue(1.0f, C::kModeHost, nullptr, -1, kSourceUser);
    b.GetController(B::kDropAction)->SetValue(5.0f, C::kModeHost, nullptr, -1, kSourceUser);
    b.Idle();
    CHECK(other.Types() == std::vector<int>{ kCandy });
    CHECK(b.CtrlValue(b.GetFirstFaderIDOfStompBoxAtProcessSlot(0) + 2) == 7.0f);
}

// The user looks at files in the dialog and then cancels it
class CPreviewHost : public CTestHost
{
public:
    bool OpenFileDialog(long, long, char const*, TPreviewCallback preview, void* pBoard, CFileRef*) override
    {
        // The pool is read between the two calls for a file, while that file is being looked at.
        // Returning false at the end tells the board that the user chose nothing.
        for (CFileRef& file : m_vFiles) {
            preview(pBoard, &file, eAudioFileDialogFlags(8));
            m_vShown.push_back(static_cast<B*>(pBoard)->GetStompboxTypeForImportPoolSlot(0));
            preview(pBoard, &file, eAudioFileDialogFlags(16));
        }
        return false;
    }
    std::vector<CFileRef> m_vFiles;
    std::vector<int> m_vShown;
};

TEST_CASE("Pedalboard: the import dialog shows the pedals of the file that is looked at")
{
    // Declared before the board, so that it is destroyed after it and the board never holds a host
    // that is gone.
    CPreviewHost host;
    for (ESBBaseStompBoxType e : { kGrit, kFuzz }) {
        // The process id and the pedal type in the name keep test runs at the same time, and the
        // two files of this run, apart.
        const std::string sPath =
            std::filesystem::temp_directory_path() / ("vxdsp-" + std::to_string(getpid()) + "-" + std::to_string(e));
        const auto vSetting = TBoard({ e }).Setting();
        // The stream is a temporary, so the file is written out and closed at the end of this
        // statement, before the dialog reads it.
        std::ofstream(sPath, std::ios::binary).write(vSetting.data(), std::streamsize(vSetting.size()));
        host.m_vFiles.emplace_back(sPath.c_str());
    }
    TBoard board;
    board->SetHost(&host);
    board.m_Board.GetController(B::kImportMode)->SetValue(1.0f, C::kModeHost, nullptr, -1, kSourceUser);
    CHECK(host.m_vShown == std::vector<int>{ kGrit, kFuzz });
    for (CFileRef const& file : host.m_vFiles)
        std::filesystem::remove(file.GetPath());
}

TEST_CASE("Pedalboard: with mono input it turns stereo at the first pedal that does, also where that is off")
{
    for (ESBBaseStompBoxType e : { kGrit, kEQ, eSBBaseTypeGrandTremolo }) {
        TBoard board({ e }, 1);
        REQUIRE(board->NumInputChannels() == 1);
        REQUIRE(board->NumOutputChannels() == 2);
        board->Reset();
        board.Play(Sine(512 * 10, 187.5f, 0.1f));
        CHECK(board.m_vOut[0] == board.m_vOut[1]);
        // Two silent channels would be equal too, so the level is checked as well.
        CHECK(*std::max_element(board.m_vOut[0].begin(), board.m_vOut[0].end()) > 0.05f);
        board->CtrlSetValue(B::kSlotState, 0.0f);
        board.Play(Sine(512 * 10, 187.5f, 0.1f));
        CHECK(Peak(board.m_vOut) == doctest::Approx(0.1).epsilon(0.01));
    }
}

TEST_CASE("Pedalboard: a slot's switch is its pedal's, and a pedal that is off delays nothing")
{
    TBoard board({ kGrit, kEQ });
    B& b = board.m_Board;
    // The whole delay comes from kGrit. With that pedal off it falls to 0, so kEQ adds nothing.
    REQUIRE(b.GetProcessDelay() == 48);
    const auto turn = [&b](int iID, float f) {
        b.GetController(iID)->SetValue(f, C::kModeHost, nullptr, -1, kSourceUser);
    };
    turn(B::kSlotState, 0.0f);
    CHECK(b.CtrlValue(B::kFirstPedalParam + 1) == 0.0f);
    CHECK(b.GetProcessDelay() == 0);
    turn(B::kFirstPedalParam + 1, 1.0f);
    CHECK(b.CtrlValue(B::kSlotState) == 1.0f);
    CHECK(b.GetProcessDelay() == 48);
}

TEST_CASE("Pedalboard: an editor lets the input through without a click")
{
    TBoard board({ kEQ });
    // 12 dB turn 0.1 into 0.398, so the two states differ clearly in level. The peak is taken from
    // the last block of eight, when the fade is over.
    board.m_Board.GetController(B::kFirstPedalParam + 9)->SetValue(12.0f, C::kModeHost, nullptr, -1, kSourceUser);
    board->Reset();
    const auto vIn = Sine(512 * 8, 187.5f, 0.1f);
    std::vector<float> vOut;
    for (bool bPass : { false, true, false, true }) {
        board.m_Board.SetPassThrough(bPass);
        const auto v = board.Play(vIn);
        CHECK(Peak(v, v.size() - 512) == doctest::Approx(bPass ? 0.1 : 0.398).epsilon(0.02));
        vOut.insert(vOut.end(), v.begin(), v.end());
    }
    // At 0.398 the tone itself moves by at most about 0.0098 between samples, which leaves little
    // room for a jump when switching.
    CHECK(LargestJump(vOut) < 0.015f);
}

TEST_CASE("Pedalboard: an empty one plays on through its first idle call")
{
    // TBoard would already call Idle in its constructor, so the plug-in is made directly to hear
    // it before its first one. The input is constant, so even one faded or missing sample would
    // bring the minimum below 0.5.
    CTestPlugIn board(TBoard::NewPlugIn(), 2);
    for (auto& v : board.m_vIn)
        std::ranges::fill(v, 0.5f);
    for (int i = 0; i < 4; ++i) {
        board.Run(512);
        CHECK(*std::ranges::min_element(board.m_vOut[0]) == 0.5f);
        board->Idle();
    }
}

TEST_CASE("Pedalboard: what has rested while the input came through begins anew")
{
    TBoard board({ eSBBaseTypeSpringBox });
    board.Play(Noise(512 * 40, 0.3f));
    // First the spring rests while silence passes through, then it is switched back in. Its old
    // ringing must not go on from where it stopped. The first three blocks are left out to give
    // the fade time.
    for (bool bPass : { true, false }) {
        board.m_Board.SetPassThrough(bPass);
        const auto v = board.Play(std::vector<float>(512 * 40));
        CHECK(Peak(v, 512 * 3) < 1e-5f);
    }
}

TEST_CASE("Pedalboard: a hidden splitter sends the same to both busses, whatever hosts set")
{
    TBoard board({ kGrit });
    B& b = board.m_Board;
    REQUIRE(b.InsertSplitMixAtProcessSlot(0, -1, true));
    b.Idle();
    const int iMode = int(b.GetFirstFaderIDOfStompBoxAtProcessSlot(0)) + 2;
    const auto turn = [&] { b.GetController(iMode)->SetValue(1.0f, C::kModeHost, nullptr, -1, kSourceAutomation); };
    turn();
    CHECK(b.CtrlValue(iMode) == 0.0f);
    b.SetVisibilityOfStompboxAtProcessSlot(0, true);
    turn();
    CHECK(b.CtrlValue(iMode) == 1.0f);
    // Stored while the splitter is visible and its mode is 1. Hiding it puts the mode back to 0,
    // and loading brings back the 1, which a splitter that was still hidden would refuse.
    const auto vSetting = board.Setting();
    b.SetVisibilityOfStompboxAtProcessSlot(0, false);
    CHECK(b.CtrlValue(iMode) == 0.0f);
    CHECK(b.SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr) == 0);
    CHECK(b.CtrlValue(iMode) == 1.0f);
}

TEST_CASE("Pedalboard: in simple hosts the expression pedal finds the wah")
{
    // Switches the simplified mode on for the lifetime of this object. The destructor switches it
    // off even when a failed REQUIRE leaves the case early, so later cases are not affected. It
    // must stand before the board, which is built in that mode.
    struct CSimpleHost : CRuntimeFeatures
    {
        CSimpleHost() { m_bSimplifyPlugInsForSXMobix = true; }
        ~CSimpleHost() { m_bSimplifyPlugInsForSXMobix = false; }
    } simple;
    TBoard board({ kFuzz, eSBBaseTypeModernWah });
    B& b = board.m_Board;
    C const* const pPosition = b.GetStompBoxForProcessSlot(1)->GetPedalPositionController();
    // Nobody has chosen a target here: the board linked the macro to the wah's position by itself,
    // and releases it with -1 once the wah is gone.
    CHECK(b.CtrlValue(B::kMacroTarget) == float(pPosition->GetIndex()));
    b.GetController(B::kMacroValue)->SetValue(1.0f, C::kModeHost, nullptr, -1, kSourceUser);
    CHECK(pPosition->GetPosition() == pPosition->GetMaxPosition());
    b.DeleteStompBoxFromProcessSlot(1);
    b.Idle();
    CHECK(b.CtrlValue(B::kMacroTarget) == -1.0f);
}

TEST_CASE("Pedalboard: without boxes there is only one bus")
{
    struct CSimpleHost : CRuntimeFeatures
    {
        CSimpleHost() { m_bSimplifyPlugInsForSXMobix = true; }
        ~CSimpleHost() { m_bSimplifyPlugInsForSXMobix = false; }
    } simple;
    TBoard board({ kFuzz, kFuzz });
    B& b = board.m_Board;
    // Without a splitter and mixer a second bus would lead nowhere, so the board takes the choice
    // back by the next Idle.
    b.GetController(B::Slot(B::kSlotBus, 0))->SetValue(1.0f, C::kModeHost, nullptr, -1, kSourceUser);
    b.Idle();
    CHECK(b.CtrlValue(B::Slot(B::kSlotBus, 0)) == 0.0f);
    CHECK(b.InsertStompBoxAtProcessSlot(2, kFuzz, nullptr, true, false));
    b.Idle();
    CHECK(board.Types() == std::vector<int>{ kFuzz, kFuzz, kFuzz });
}

TEST_CASE("Pedalboard: hosts hear how long its pedals sound on")
{
    constexpr long kEndless = std::numeric_limits<long>::max();
    TBoard board({ kFuzz, eSBBaseTypeSpringBox });
    B& b = board.m_Board;
    const long lSpring = b.GetRegionGate();
    CHECK(lSpring > 48000);
    const auto isTold = [&] { return board.m_Host.TakeReports().find("-1:5 ") != std::string::npos; };
    CHECK(isTold());

    C* const pState = b.GetStompBoxForProcessSlot(1)->GetBypassController();
    // Off and on again without a call to Idle: both the new length and the report to the host must
    // be there at once. The 0 also shows that kFuzz does not sound on.
    for (float fOn : { 0.0f, 1.0f }) {
        pState->SetValue(fOn, C::kModeHost, nullptr, -1, kSourceUser);
        CHECK(b.GetRegionGate() == (fOn != 0.0f ? lSpring : 0));
        CHECK(isTold());
    }
    CHECK(b.InsertStompBoxAtProcessSlot(2, eSBBaseTypeSpringBox, nullptr, true, false)); // rings on after the first
    b.Idle();
    CHECK(b.GetRegionGate() == 2 * lSpring);
    CHECK(b.InsertStompBoxAtProcessSlot(3, eSBBaseTypeEcho, nullptr, true, false));
    b.Idle();
    CHECK(b.GetRegionGate() == kEndless);

    const std::vector<char> vSetting = board.Setting();
    TBoard loaded;
    CHECK(loaded->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr) == 0);
    // Asked without an Idle after loading, so the length must already be known when SetSettings
    // returns.
    CHECK(loaded->GetRegionGate() == kEndless);
    CHECK(b.DeleteStompBoxFromProcessSlot(3));
    b.Idle();
    CHECK(b.GetRegionGate() == 2 * lSpring);

    // Side by side only the longer one counts
    CHECK(b.InsertSplitMixAtProcessSlot(1, 3, false));
    b.Idle();
    CHECK(board.Types() == std::vector<int>{ kFuzz, kSplitter, eSBBaseTypeSpringBox, eSBBaseTypeSpringBox, kMixer });
    b.GetController(B::Slot(B::kSlotBus, 3))->SetValue(1.0f, C::kModeHost, nullptr, -1, kSourceUser);
    b.Idle();
    CHECK(b.GetRegionGate() == lSpring);
}

TEST_CASE("Pedalboard: an editor asks its data source, which outlives the board")
{
    // Declared outside the inner block so that it lives on when the board is destroyed. It must
    // then answer with an empty list and -1 instead of reaching for the board.
    KolxRef<VXDSPPedalBoardDataSource> pSource;
    {
        TBoard board({ kGrit, kFuzz });
        pSource = KolxAdopt(static_cast<VXDSPPedalBoardDataSource*>(board.m_Board.MakeViewDataSource(kViewPedalboard)));
        pSource->setShouldProvideData(true);
        const std::vector<int> vTypes = pSource->stompBoxTypes();
        REQUIRE(vTypes.size() == 5);
        CHECK(vTypes[1] == kFuzz);
        CHECK(vTypes[2] < 0);
        const long lFirst = pSource->firstFaderIDOfStompBoxAtIndex(1);
        CHECK(lFirst >= B::kFirstPedalParam);
        CHECK(pSource->stompBoxIndexForFaderID(lFirst + 2) == 1);
        CHECK(pSource->plugInOfStompBoxAtIndex(0) == board.m_Board.GetStompBoxForProcessSlot(0));
    }
    CHECK(pSource->stompBoxTypes().empty());
    CHECK(pSource->typeOfStompBoxAtIndex(0) == -1);
}
