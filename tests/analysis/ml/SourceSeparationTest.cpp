/*
 * Splits a mix into six stem files and checks that they add up to the mix again, and that a
 * cancelled or empty run writes nothing. A second test feeds made-up hardware to the check for
 * availability. The order in the first test matters: the runs that must fail come while the folder
 * is still empty.
 */
#include "Sound.h"
#include "TempSoundFile.h"
#include "analysis/ml/SourceSeparation.h"
#include "platform/Hardware.h"
#include <doctest/doctest.h>

using namespace VXDSP;

TEST_CASE("Source separation: the stems of a long file add up to it; a cancelled one leaves nothing")
{
    static constexpr long kRate = 48000, kFrames = 13 * kRate; // just above one chunk's hop
    // These are interleaved stereo samples, two for each frame. The sine has 300 Hz when the
    // samples are read as one row, so each channel of the file holds 600 Hz.
    std::vector<float> vMix = Sum(Sine(size_t(2 * kFrames), 300.0f, 0.2f), Noise(size_t(2 * kFrames), 0.1f));
    TTempSoundFile file(vMix, kRate, 2);
    const auto folder = std::filesystem::path(file.m_sPath + "-stems");
    std::filesystem::create_directory(folder);
    std::vector<CFileRef> vStems;
    for (int s = 0; s < 6; ++s)
        vStems.emplace_back((folder / (std::to_string(s) + ".wav")).c_str());
    const auto pService = GetProductionAudioSourceSeparationServiceFactory()->CreateService(0);
    // The callback's return value decides whether the separation goes on; false cancels it.
    const auto separate = [&](long lFrames, bool bGoOn) {
        return pService->Process(file.m_Ref, kAudioFileTypeWave, kRate, 0, int(lFrames), vStems,
                                 [=](float, std::optional<int>) { return bGoOn; });
    };
    CHECK_FALSE(separate(kRate, false));
    CHECK_FALSE(separate(0, true));
    CHECK(std::filesystem::is_empty(folder));

    REQUIRE(separate(kFrames, true));
    // Starts at zero and gathers the stems one after another.
    std::vector<float> vSum(vMix.size()), vStem(vMix.size());
    for (CFileRef const& stem : vStems) {
        CAudioFileIO io(stem, 0);
        CHECK(io.GetNumFrames() == kFrames);
        io.Read(vStem.data(), 0, kFrames);
        vSum = Sum(vSum, vStem);
    }
    // What lies above 20 kHz was lost on the way to the model: look at the sine only
    for (const long lFrom : { 4800L, 12 * kRate - 4800, kFrames - 9600 }) {
        // lFrom counts frames, hence the factor of two below. The three places lie near the start,
        // just before 12 s and near the end.
        CAPTURE(lFrom);
        // The partials are subtracted as complex numbers, so a shift in time would show as well as
        // a wrong level. 9600 samples hold 60 whole cycles of the sine.
        const auto error = Partial(&vSum[size_t(2 * lFrom)], 9600, 300.0 / 48000.0) -
                           Partial(&vMix[size_t(2 * lFrom)], 9600, 300.0 / 48000.0);
        CHECK(std::abs(error) < 1e-3);
    }
    std::filesystem::remove_all(folder);
}

TEST_CASE("Source separation: where it is available")
{
    struct THardware final : HVHardwareUtilitiesProtocol
    {
        THardware(int iFamily, int iCpu) : m_iFamily(iFamily), m_iCpu(iCpu) {}
        int SocFamily() override { return m_iFamily; }
        int machineCpuType() override { return m_iCpu; }
        unsigned long long physicalRAM() override { return 1000; }
        int m_iFamily, m_iCpu;
    };
    // The first case needs exactly the 1000 that the hardware reports, so the limit itself is
    // enough. The second and third differ in the family alone: with CPU type 12, 1600 will do and
    // 1599 won't.
    const struct
    {
        int iFamily, iCpu;
        unsigned long long ullMemory;
        bool bAvailable;
    } aCases[] = { { -1, 0x0100000C, 1000, true }, { 1600, 12, 1, true }, { 1599, 12, 1, false },
                   { -1, 0x01000007, 1, false },   { -1, 7, 1, false },   { -1, 12, 1001, false } };
    for (const auto& c : aCases) {
        THardware hardware(c.iFamily, c.iCpu);
        CHECK(AudioSourceSeparationServiceIsAvailable(c.ullMemory, &hardware) == c.bAvailable);
    }
}
