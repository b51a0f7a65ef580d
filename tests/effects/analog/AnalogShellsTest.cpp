/*
 * Runs whole plug-ins through their shells, as a host would. Controllers are set by index, the
 * input buffers are filled once, and the peak over a number of blocks decides between silence and
 * sound. The last test copies settings from one instance to another as bytes and damages them on
 * the way.
 */
#include "Sound.h"
#include "framework/BundleTools.h"
#include "framework/TestHost.h"
#include <doctest/doctest.h>
#include <chrono>
#include <thread>

// Parameters, by the numbers that songs store
enum : int { kPhaseSplitter = 4, kPowerStage };
enum : int { kDynIRMode = 3 };
enum : int { kNonLinDrive = 3, kNonLinMix = 6 };

CPlugInShell* NewInstanceCTubePowerAmpShell();
CPlugInShell* NewInstanceCDynConvolverShell();
CPlugInShell* NewInstanceCNonLinConvolverShell();

static float PeakOf(CTestPlugIn& plugIn, int iBlocks)
{
    float fPeak = 0.0f;
    for (int i = 0; i < iBlocks; ++i) {
        plugIn.Run(512);
        KeepLargest(fPeak, Peak(plugIn.m_vOut));
    }
    return fPeak;
}

// Sets the value as if the user had turned the control; iIndex is the position that the enums
// above give.
static void Turn(CTestPlugIn& plugIn, int iIndex, float fValue)
{
    plugIn->GetController(iIndex)->SetValue(fValue, 62, nullptr, -1, kSourceUser);
}

// The same noise goes into each input and stays there until the next Feed. The input buffers must
// hold at least 512 samples, the length that PeakOf runs.
static void Feed(CTestPlugIn& plugIn, float fLevel)
{
    const std::vector<float> vNoise = Noise(512, fLevel);
    for (auto& v : plugIn.m_vIn)
        std::copy(vNoise.begin(), vNoise.end(), v.begin());
}

TEST_CASE("Tube Power Amp: every combination is silent without a signal, and sounds with one")
{
    CTestPlugIn plugIn(NewInstanceCTubePowerAmpShell());
    CHECK(plugIn.m_lStatus == 0);
    CHECK(plugIn->GetProcessDelay() == 48);
    // Counts through four phase splitters times four power stages: i = 6 gives splitter 1 and
    // stage 2.
    for (int i = 0; i < 16; ++i) {
        CAPTURE(i);
        Turn(plugIn, kPhaseSplitter, float(i / 4));
        Turn(plugIn, kPowerStage, float(i % 4));
        Feed(plugIn, 0.0f);
        PeakOf(plugIn, 5); // the last combination fades out
        CHECK(PeakOf(plugIn, 10) < 1e-4f);
        Feed(plugIn, 0.3f);
        CHECK(PeakOf(plugIn, 20) > 0.1f);
    }
}

TEST_CASE("IR Leslie: plays the library's rotors")
{
    CTestPlugIn plugIn(NewInstanceCDynConvolverShell());
    CHECK(plugIn.m_lStatus == 0);
    Feed(plugIn, 0.3f);
    // The library may be here without its files
    const bool bRotors = plugIn->GetController(kDynIRMode)->GetMaxPosition() > 0;
    // Waits up to 1000 rounds for the rotors to be heard, running a block each time. Without
    // rotors all rounds pass, and the check below then expects silence.
    for (int i = 0; i < 1000 && PeakOf(plugIn, 1) < 0.05f; ++i)
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    CHECK((PeakOf(plugIn, 10) > 0.05f) == bRotors);
}

TEST_CASE("Nonlinear Convolver: settings")
{
    CTestPlugIn plugIn(NewInstanceCNonLinConvolverShell()), other(NewInstanceCNonLinConvolverShell());
    Turn(plugIn, kNonLinDrive, 6.0f);
    Turn(plugIn, kNonLinMix, 25.0f);
    // A null buffer only asks for the size, which then has to match what the real call answers.
    std::vector<char> vSetting(size_t(plugIn->GetSettings(nullptr, nullptr)));
    CHECK(plugIn->GetSettings(vSetting.data(), nullptr) == long(vSetting.size()));
    std::vector<char> vAgain(vSetting.size()); // also without asking for the size first
    CHECK(plugIn->GetSettings(vAgain.data(), nullptr) == long(vSetting.size()));
    CHECK(vAgain == vSetting);
    CHECK(other->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr) == 0);
    CHECK(other->GetController(kNonLinDrive)->GetValue() == 6.0f);
    CHECK(other->GetController(kNonLinMix)->GetValue() == 25.0f);

    // Another plug-in's, a longer archive than there is, and cut short
    for (size_t uAt : { size_t(20), size_t(26) }) {
        // Each round damages one byte of a fresh copy, so the two errors are tested apart.
        std::vector<char> vBad = vSetting;
        vBad[uAt] ^= 0x40;
        CHECK(other->SetSettings(vBad.data(), long(vBad.size()), 0, nullptr) == kErrSetting);
    }
    // Here the bytes are good, but only the first 26 are handed over.
    CHECK(other->SetSettings(vSetting.data(), 26, 0, nullptr) == kErrSetting);
}
