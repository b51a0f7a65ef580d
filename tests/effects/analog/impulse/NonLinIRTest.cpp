/*
 * Writes a made-up measured response to a binary property list and checks that CNonLinIR turns a
 * sine into the harmonics stored there, at several sample rates and while one response replaces
 * another. Write builds the file, Run plays a signal through the effect in blocks, and Wait holds
 * the test until the response is in. The sound tests therefore call LoadIR, then Wait, then Run.
 * The last test skips the effect and asks LoadHarmonicKernels directly, which must return nothing
 * for a damaged file.
 */
#include "Sound.h"
#include "effects/analog/impulse/NonLinIR.h"
#include "host/TemporaryFolder.h"
#include "platform/PropertyLists.h"
#include <doctest/doctest.h>
#include <thread>

static constexpr float kFs = 48000.0f;
static constexpr long kFirst = 6000;                               // where the linear response begins
static constexpr double kPositions[] = { 5000, 4400, 4000, 3700 }; // harmonics 2, 3, 4, and the end of the list
// Entry i is the level of harmonic i + 1: the first belongs to the click at kFirst, the others to
// the first three of kPositions.
static constexpr float kLevels[] = { 0.8f, 0.3f, 0.2f, 0.1f };
// 44100 / 48000 is 0.91875, so the second harmonic is expected at 0.3 * 0.91875 = 0.276.
static constexpr float kLoudness = 44100.0f / kFs; // at every rate as loud as frame by frame at 44.1 kHz

// Every harmonic answers with a click 10 frames in, of a few frames' width so that the conversion keeps it
static CFileRef Write(const char* pMissing = "", long lStop = kFirst + 1000, double dSecond = kPositions[0],
                      size_t uFrames = 8000)
{
    std::vector<float> v(uFrames);
    const auto click = [&](size_t uAt, float fLevel) {
        // The three weights add up to 1, so at low frequencies the click's gain is fLevel itself.
        v[uAt + 9] += 0.25f * fLevel;
        v[uAt + 10] += 0.5f * fLevel;
        v[uAt + 11] += 0.25f * fLevel;
    };
    click(kFirst, kLevels[0]);
    for (size_t i = 0; i < 3; ++i)
        click(size_t(kPositions[i]), kLevels[i + 1]);
    const auto pRoot = KolxAdopt(__KolxDictionary::CreateMutable());
    const auto pPositions = KolxAdopt(__KolxArray::CreateMutable());
    // dSecond changes only the stored position of the second harmonic; its click stays at 5000.
    for (double d : kPositions)
        pPositions->Append(KolxAdopt(KolxNumberWithDouble(d == kPositions[0] ? dSecond : d)).Get());
    pRoot->Put("IR0", __KolxData::Create(v.data(), long(v.size()) * 4));
    pRoot->Put("LittleEndian", KolxNumberWithInt(1));
    pRoot->Put("BitDepth", KolxNumberWithInt(32));
    pRoot->Put("FileSamplerate", KolxNumberWithDouble(kFs));
    pRoot->Put("1stHarmonicStart", KolxNumberWithInt(int(kFirst)));
    pRoot->Put("1stHarmonicStop", KolxNumberWithInt(int(lStop)));
    pRoot->Set("Harmonics", pPositions.Get());
    pRoot->Put("NumChannels", KolxNumberWithInt(1));
    // Done after all keys are in, so that one call can leave a single key out of an otherwise
    // complete file.
    pRoot->Remove(pMissing);
    static const TFolder s_Folder;
    // Each call overwrites the same path, so let a pending load finish before calling Write again.
    const std::string sPath = s_Folder.m_Path / "harmonics";
    KolxPListWritePath(pRoot.Get(), sPath, kPListBinary);
    return CFileRef(sPath.c_str());
}

// Works in place on its own copy. The length must be a multiple of 480, since the last block isn't
// shortened.
static std::vector<float> Run(CNonLinIR& ir, CProcData& data, std::vector<float> v)
{
    for (size_t i = 0; i < v.size(); i += 480) {
        data.BeginBlock(480);
        ir.SetInput(0, &v[i]);
        ir.SetOutput(0, &v[i]);
        ir.Process();
    }
    return v;
}

static void Wait(const CNonLinIR& ir)
{
    // There is no time limit: if a response never loads, the test hangs here.
    while (!ir.IRLoaded())
        std::this_thread::yield();
}

TEST_CASE("Measured distortion: a sine gets the harmonics that were measured")
{
    CProcData data(480, kFs, 64L);
    CNonLinIR ir(data, 1);
    const std::vector<float> vTone = Sine(24000, 300.0f, 1.0f);
    CHECK(Peak(Run(ir, data, vTone)) == 0.0f); // nothing loaded yet
    ir.LoadIR(Write());
    for (int iHarmonics : { 4, 2, 1 }) {
        CAPTURE(iHarmonics);
        ir.SetNumHarmonics(iHarmonics);
        Wait(ir);
        // This pass is thrown away; it lets the change of harmonics and the old tail pass before
        // anything is measured.
        Run(ir, data, vTone);
        const std::vector<float> vOut = Run(ir, data, vTone);
        for (int i = 0; i < 5; ++i) {
            const float fExpected = i < iHarmonics ? kLoudness * kLevels[i] : 0.0f;
            // 16000 frames hold exactly 100 periods of 300 Hz, so the harmonics don't leak into
            // each other. The fifth is beyond the list and must be absent each time.
            CHECK(std::abs(std::abs(Partial(&vOut[8000], 16000, double(i + 1) * 300.0 / kFs)) - fExpected) < 0.005f);
        }
    }

    // Twice the drive clips; it is taken back behind the device, and the dry sound is not clipped
    ir.SetDrive(2.0f);
    Run(ir, data, vTone);
    // The loop left one harmonic switched on: the sine clipped at 1 gives 0.8, halved again for
    // the drive 0.4, and times 0.91875 about 0.37.
    CHECK(Peak(Run(ir, data, vTone)) == doctest::Approx(0.4 * kLoudness).epsilon(0.02));
    ir.SetMix(0.0f);
    Run(ir, data, vTone);
    CHECK(Difference(Run(ir, data, vTone), vTone) < 1e-5f);
}

TEST_CASE("Measured distortion: as loud at every sample rate")
{
    for (const float fFs : { 44100.0f, 96000.0f }) {
        CAPTURE(fFs);
        CProcData data(480, fFs, 64L);
        CNonLinIR ir(data, 1);
        ir.SetNumHarmonics(4);
        ir.LoadIR(Write());
        Wait(ir);
        const std::vector<float> vTone = Sine(96000, 300.0f, 1.0f, fFs), vOut = Run(ir, data, vTone);
        for (int i = 0; i < 4; ++i)
            CHECK(std::abs(std::abs(Partial(&vOut[48000], 48000, double(i + 1) * 300.0 / double(fFs))) -
                           kLoudness * kLevels[i]) < 0.005f);
    }
}

TEST_CASE("Measured distortion: a longer response takes over without a click")
{
    CProcData data(480, kFs, 64L);
    CNonLinIR ir(data, 1);
    const std::vector<float> vTone = Sine(96000, 100.0f, 0.5f);
    ir.LoadIR(Write());
    Wait(ir);
    Run(ir, data, vTone);
    // The clicks stay where they were and only the length grows, to 46000 and 86000 frames, so old
    // and new response sound alike and an extra bend can only come from the changeover.
    for (long lFrames : { 40000, 80000 }) {
        CAPTURE(lFrames);
        ir.LoadIR(Write("", kFirst + lFrames, kPositions[0], size_t(kFirst + lFrames)));
        Wait(ir);
        const std::vector<float> vChange = Run(ir, data, vTone);
        // The second run, after the changeover, shows how much the plain tone bends.
        CHECK(LargestBend(vChange) < 2.0f * LargestBend(Run(ir, data, vTone)));
    }
}

TEST_CASE("Measured distortion: damaged files")
{
    CHECK(LoadHarmonicKernels(Write(), 9, kFs).size() == 4); // no more than there are
    for (const char* pKey : { "IR0", "LittleEndian", "BitDepth", "FileSamplerate", "1stHarmonicStart",
                              "1stHarmonicStop", "Harmonics", "NumChannels" })
        CHECK(LoadHarmonicKernels(Write(pKey), 4, kFs).empty());
    // One frame more than the 8000 in the file.
    CHECK(LoadHarmonicKernels(Write("", 8001), 4, kFs).empty());
    // Stop equals start, which leaves the linear response empty.
    CHECK(LoadHarmonicKernels(Write("", kFirst), 4, kFs).empty());
    // 6000 leaves no room before the linear response, 1 breaks the falling order because 4400
    // follows, and the others are no usable frame at all.
    for (double dSecond : { 6000.0, 1.0, -1.0, double(NAN), 1e300 })
        CHECK(LoadHarmonicKernels(Write("", kFirst + 1000, dSecond), 4, kFs).empty());
}
