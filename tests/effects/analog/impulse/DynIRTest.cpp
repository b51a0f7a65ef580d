/*
 * Tests the convolver whose response changes with a modulation signal, using sets of responses
 * written to a temporary folder. Each response is a single click, so that the position and height
 * of the clicks in the output tell which response and which file channel were used, and in what
 * share. A small engine joins CProcData and CDynIR: it loads a file, waits for it and plays sound
 * in blocks. Most tests first play silence, because a newly loaded set fades in and would
 * otherwise be measured too low.
 */
#include "Sound.h"
#include "effects/analog/impulse/DynIR.h"
#include "host/TemporaryFolder.h"
#include "platform/PropertyLists.h"
#include <doctest/doctest.h>
#include <cstring>
#include <thread>

static constexpr float kFs = 44100.0f;
static constexpr long kResponses = 8, kFrames = 400;

// Response b of channel c has a single click, 20 frames in at the earliest: each is later than the one before and has
// its own level
static long Delay(long c, long b) { return 20 + 10 * b + 3 * c; }
// Response 3 of channel 1 has its click at 53 with height 0.85. Since responses are 10 frames
// apart and channels 3, no two clicks fall on the same frame.
static float Level(long c, long b) { return 0.5f + 0.05f * float(b) + 0.2f * float(c); }

// These are the claims in the file's header. Write stores two channels of 8 * 400 samples whatever
// they say, less m_lMissing, so a changed count makes the header disagree with the data.
struct TFile
{
    long m_lChannels = 2, m_lResponses = kResponses, m_lFrames = kFrames;
    int m_iBits = 32;
    const char* m_apRoles[2] = { "Left", "Right" };
    double m_dFs = kFs;
    long m_lMissing = 0; // samples that are promised, but not there
    float m_fBad = 0.0f;
};

// A file of the same name is replaced, so tests that need two sets at once have to name them
// differently. The folder is static and serves all calls until the program ends.
static CFileRef Write(const TFile& file, const char* pName = "set.pdIR")
{
    const auto pRoot = KolxAdopt(__KolxDictionary::CreateMutable()),
               pTop = KolxAdopt(__KolxDictionary::CreateMutable());
    pTop->Put("NumChannels", KolxNumberWithInt(int(file.m_lChannels)));
    pTop->Put("NumBuffers", KolxNumberWithInt(int(file.m_lResponses)));
    pTop->Put("NumFramesPerIR", KolxNumberWithInt(int(file.m_lFrames)));
    pTop->Put("FileSamplerate", KolxNumberWithFloat(float(file.m_dFs)));
    pTop->Put("LittleEndian", KolxNumberWithInt(1));
    pTop->Put("BitDepth", KolxNumberWithInt(file.m_iBits));
    for (long c = 0; c < 2; ++c) {
        std::vector<float> v(size_t(kResponses * kFrames - file.m_lMissing));
        for (long b = 0; b < kResponses; ++b)
            v[size_t(b * kFrames + Delay(c, b))] = Level(c, b);
        // Sample 5 lies before the earliest click at 20, so the default of 0 changes nothing.
        v[5] = file.m_fBad;
        const std::string sNumber = std::to_string(c);
        const std::string sRole = file.m_apRoles[c];
        // The length includes the terminating zero.
        pTop->Put(("ChannelRole" + sNumber).c_str(), __KolxData::Create(sRole.c_str(), long(sRole.size()) + 1));
        if (file.m_iBits == 16) {
            std::vector<int16_t> vShort(v.size());
            // Levels are stored as ten-thousandths, and Scale undoes it: 0.85 becomes 8500. The
            // highest level, 1.05, gives 10500 and fits into 16 bits.
            std::transform(v.begin(), v.end(), vShort.begin(),
                           [](float f) { return int16_t(std::lround(f * 10000.0f)); });
            pTop->Put(("Scale" + sNumber).c_str(), KolxNumberWithFloat(1e-4f));
            pTop->Put(("Channel" + sNumber).c_str(), __KolxData::Create(vShort.data(), long(vShort.size()) * 2));
        } else {
            pTop->Put(("Channel" + sNumber).c_str(), __KolxData::Create(v.data(), long(v.size()) * 4));
        }
    }
    pRoot->Set("$top", pTop.Get());
    static const TFolder s_Folder;
    const std::string sPath = s_Folder.m_Path / pName;
    KolxPListWritePath(pRoot.Get(), sPath, kPListBinary);
    return CFileRef(sPath.c_str());
}

struct TEngine
{
    explicit TEngine(int iOutputs = 1, bool bAdd = false) : m_IR(m_Data, iOutputs, bAdd), m_vOut(size_t(iOutputs)) {}

    // Comes back only when the engine reports the set as loaded. A file that cannot be read has to
    // be reported too, or this would wait for ever.
    void Load(const CFileRef& file)
    {
        m_IR.LoadIR(file, 1.0f);
        while (!m_IR.IRLoaded())
            std::this_thread::yield();
    }
    // Answers the outputs
    TSound Run(const std::vector<float>& vIn, const std::vector<float>& vPlaces, long lBlock = 256,
               float fBefore = 0.0f)
    {
        // fBefore is what already lies in the outputs. An engine that adds has to keep it, one
        // that replaces has to overwrite it.
        TSound out(m_vOut.size(), std::vector<float>(vIn.size(), fBefore));
        std::vector<float> vSound = vIn, vModulation = vPlaces;
        for (size_t i = 0; i < vIn.size(); i += size_t(lBlock)) {
            m_Data.BeginBlock(std::min(lBlock, long(vIn.size() - i)));
            // Input, modulation and outputs move along with the block, so vPlaces needs at least
            // as many values as vIn.
            m_IR.SetInput(&vSound[i]);
            m_IR.SetModulation(0, &vModulation[i]);
            for (size_t c = 0; c < out.size(); ++c)
                m_IR.SetOutput(long(c), &out[c][i]);
            m_IR.Process();
        }
        // Bytes are compared instead of numbers, because one case plays at NAN, which is not equal
        // to itself.
        CHECK(std::memcmp(vModulation.data(), vPlaces.data(), 4 * vPlaces.size()) == 0); // others may use it too
        return out;
    }
    TSound RunAt(float fPlace, const std::vector<float>& vIn)
    {
        return Run(vIn, std::vector<float>(vIn.size(), fPlace));
    }

    // Has to stand before m_IR, which is constructed with it and so needs it to exist first.
    CProcData m_Data{ 512, kFs, 64L };
    CDynIR m_IR;
    // Only its size is used, as the number of outputs.
    TSound m_vOut;
};

static std::vector<float> Click(size_t uFrames, size_t uAt)
{
    std::vector<float> v(uFrames);
    v[uAt] = 1.0f;
    return v;
}

TEST_CASE("Moving responses: neighbours are blended, the last one with the first")
{
    const CFileRef file = Write({});
    // A place runs from 0 to 1 around the cycle of eight: 2.25 / 8 is response 2 with a quarter of
    // response 3. Beyond either end it wraps, so 1.0 is response 0 and -0.125 is response 7; NAN
    // counts as 0.
    const struct { float m_fPlace; long m_lFrom, m_lTo; float m_fShare; } aCases[] = {
        { 0.0f,          0, 1, 0.0f },
        { 2.25f / 8.0f,  2, 3, 0.25f },
        { 7.5f / 8.0f,   7, 0, 0.5f },
        { 1.0f,          0, 1, 0.0f },
        { -0.125f,       7, 0, 0.0f },
        { NAN,           0, 1, 0.0f },
    };
    for (int iBits : { 32, 16 }) {
        TEngine engine;
        CHECK(Peak(engine.RunAt(0.0f, Noise(600))) == 0.0f); // nothing loaded yet
        engine.Load(iBits == 32 ? file : Write({ .m_iBits = 16 }, "16.pdIR"));
        engine.RunAt(0.0f, std::vector<float>(20000)); // fades in
        for (const auto& c : aCases) {
            CAPTURE(c.m_fPlace);
            const std::vector<float> vOut = engine.RunAt(c.m_fPlace, Click(1000, 100))[0];
            std::vector<float> vExpected(1000);
            // For place 2.25 / 8 the click at 100 comes back at 140 with 0.75 * 0.6 = 0.45 and at
            // 150 with 0.25 * 0.65 = 0.1625.
            vExpected[size_t(100 + Delay(0, c.m_lFrom))] += (1.0f - c.m_fShare) * Level(0, c.m_lFrom);
            vExpected[size_t(100 + Delay(0, c.m_lTo))] += c.m_fShare * Level(0, c.m_lTo);
            CHECK(Difference(vOut, vExpected) < 2e-4f);
        }
    }
}

TEST_CASE("Moving responses: the same as each sample's response added up, in blocks of any length")
{
    const CFileRef file = Write({});
    const std::vector<float> vNoise = Noise(3000, 0.5f);
    std::vector<float> vPlaces(3000);
    for (size_t i = 0; i < 3000; ++i)
        vPlaces[i] = 0.5f + 0.5f * std::sin(float(i) * 0.003f);
    // With a step of 3 only samples 0, 3, 6 and so on enter the convolution, and the expected sum
    // skips the others too.
    for (int iStep : { 1, 3 }) {
        std::vector<float> vExpected(3000);
        for (size_t i = 0; i < 3000; i += size_t(iStep)) {
            const float p = 8.0f * vPlaces[i];
            // The remainder brings place 1.0, where p is 8, back to response 0, and gives response
            // 7 the first as its neighbour.
            const long b = long(p) % 8, n = (b + 1) % 8;
            for (const auto& [lIndex, fShare] :
                 { std::pair(b, 1.0f - (p - std::floor(p))), std::pair(n, p - std::floor(p)) })
                if (const size_t u = i + size_t(Delay(0, lIndex)); u < 3000)
                    vExpected[u] += vNoise[i] * fShare * Level(0, lIndex);
        }
        for (long lBlock : { 512L, 37L, 1L }) {
            CAPTURE(lBlock);
            TEngine engine;
            engine.m_IR.SetInputInterleave(iStep);
            engine.Load(file);
            engine.RunAt(0.0f, std::vector<float>(40000));
            // 40000 is not a multiple of 3, so the skipping of samples has to start anew here to
            // agree with the sum above, which counts from sample 0.
            engine.m_IR.Reset();
            CHECK(Difference(engine.Run(vNoise, vPlaces, lBlock)[0], vExpected) < 1e-3f);
        }
    }
}

TEST_CASE("Moving responses: stereo")
{
    // The last two columns are the factors with which file channels 0 and 1 should arrive at the
    // left and right output. The roles decide which channel is which, not their order in the file.
    const struct { char m_aWhat[40]; const char* m_apRoles[2]; float m_fWidth, m_aLeft[2], m_aRight[2]; } aCases[] = {
        // what                     roles                 width  left from channels 0, 1   right
        { "pair",                   { "Left", "Right" },  1.0f,  { 1.0f, 0.0f },            { 0.0f, 1.0f } },
        { "pair, mono",             { "Left", "Right" },  0.0f,  { 1.0594f, 0.0f },         { 1.0594f, 0.0f } },
        { "the other way, mono",    { "Right", "Left" },  0.0f,  { 0.0f, 1.0594f },         { 0.0f, 1.0594f } },
        { "middle and side, mono",  { "Mid", "Side" },    0.0f,  { 0.5f, 0.0f },            { 0.5f, 0.0f } },
        { "middle and side",        { "Mid", "Side" },    1.0f,  { 0.25f, 0.4330127f },     { 0.75f, -0.4330127f } },
        { "side and middle",        { "Side", "Mid" },    1.0f,  { 0.4330127f, 0.25f },     { -0.4330127f, 0.75f } },
    };
    int iFile = 0;
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        TFile file;
        std::copy_n(c.m_apRoles, 2, file.m_apRoles);
        TEngine engine(2);
        engine.m_IR.SetMSBasisWidth(c.m_fWidth);
        // Each case writes a file of its own, named 1 to 6.
        engine.Load(Write(file, std::to_string(++iFile).c_str()));
        engine.RunAt(0.0f, std::vector<float>(20000));
        const TSound out = engine.RunAt(0.0f, Click(1000, 100));
        // The click of channel 0 arrives at 120 and that of channel 1 at 123, so both shares can
        // be read from one output.
        for (size_t ch = 0; ch < 2; ++ch) {
            CHECK(std::abs(out[0][size_t(100 + Delay(long(ch), 0))] - c.m_aLeft[ch] * Level(long(ch), 0)) < 1e-3f);
            CHECK(std::abs(out[1][size_t(100 + Delay(long(ch), 0))] - c.m_aRight[ch] * Level(long(ch), 0)) < 1e-3f);
        }
    }

    // The second output may be ahead on the cycle
    TEngine engine(2);
    engine.m_IR.SetAngleOffset(0.25f);
    engine.Load(Write({}));
    engine.RunAt(0.0f, std::vector<float>(20000));
    // The first output is at 0.875 * 8 = 7, the second a quarter ahead at 1.125, which wraps to
    // response 1. Their clicks come at 190 and 133.
    const TSound out = engine.RunAt(0.875f, Click(1000, 100));
    CHECK(out[0][size_t(100 + Delay(0, 7))] == doctest::Approx(Level(0, 7)).epsilon(1e-3));
    CHECK(out[1][size_t(100 + Delay(1, 1))] == doctest::Approx(Level(1, 1)).epsilon(1e-3));
}

TEST_CASE("Moving responses: another set fades in, added sound stays")
{
    const CFileRef first = Write({}), second = Write({ .m_dFs = kFs / 2 }, "second.pdIR");
    TEngine engine(1, true);
    // Nothing is loaded yet, so what lay in the output has to stay exactly as it was.
    CHECK(Peak(engine.Run(Noise(600), std::vector<float>(600), 256, 0.25f)) == 0.25f);
    engine.Load(first);
    engine.RunAt(0.0f, std::vector<float>(20000));
    const std::vector<float> vTone = Sine(22050, 100.0f, 0.5f, kFs);
    const TSound before = engine.RunAt(0.0f, vTone);
    // The sine's 0.5 times the level 0.5 of response 0.
    CHECK(Peak(before[0]) == doctest::Approx(0.25).epsilon(0.01));
    engine.Load(second);
    // No silence is played first, so that the change from one set to the other falls into the
    // measured sound.
    const TSound after = engine.RunAt(0.0f, vTone);
    CHECK(LargestJump(after[0]) < 2.2f * LargestJump(before[0])); // twice as loud
    CHECK(Peak(after[0], 10000) > 0.1f);
}

TEST_CASE("Moving responses: sets are chosen while another thread plays")
{
    TEngine engine;
    // Both files are added before the sound starts; from then on they are only chosen by the
    // numbers that AddIR answered.
    const int aFiles[] = { engine.m_IR.AddIR(Write({}, "first"), 1.0f), engine.m_IR.AddIR(Write({}, "second"), 0.5f) };
    engine.m_IR.SelectIR(aFiles[0]);
    while (!engine.m_IR.IRLoaded())
        std::this_thread::yield();
    std::atomic<long> lBlocks{ 0 };
    std::atomic<bool> bStop{ false };
    float fJump = 0.0f, fPeak = 0.0f;
    std::thread audio([&] {
        // 441 samples are exactly one period of 100 Hz at 44.1 kHz, so the same block played again
        // and again is an unbroken tone. vOut has one more place, for the sample before the block.
        std::vector<float> vTone = Sine(441, 100.0f, 0.5f, kFs), vPlaces(441), vOut(442);
        engine.m_IR.SetInput(vTone.data());
        engine.m_IR.SetModulation(0, vPlaces.data());
        engine.m_IR.SetOutput(0, &vOut[1]);
        for (; !bStop; ++lBlocks) {
            // Keeps the last sample of the block before in front of the new one, so that a jump at
            // the seam is found as well.
            vOut[0] = vOut[441];
            engine.m_Data.BeginBlock(441);
            engine.m_IR.Process();
            KeepLargest(fJump, LargestJump(vOut));
            KeepLargest(fPeak, Peak(vOut));
        }
    });
    for (int i = 0; i < 20; ++i) {
        engine.m_IR.SelectIR(aFiles[i % 2]);
        // Lets at least 30 blocks, 0.3 seconds of sound, pass before the next choice.
        for (const long lFrom = lBlocks; lBlocks < lFrom + 30;)
            std::this_thread::yield();
    }
    bStop = true;
    // fJump and fPeak are not atomic: the audio thread writes them, and they are read only after
    // it has ended.
    audio.join();
    // The louder set gives 0.5 * 0.5 = 0.25; the other was added with gain 0.5 and reaches half of
    // that.
    CHECK(fPeak == doctest::Approx(0.25).epsilon(0.02));
    CHECK(fJump < 0.01f); // a tone of this level has 0.0036
}

TEST_CASE("Moving responses: files that cannot be used are silent")
{
    // Each case changes the one or two fields that spoil it. Nine responses of 400 frames, for
    // example, would need 3600 samples where 3200 are stored.
    const struct { char m_aWhat[32]; TFile m_File; } aCases[] = {
        { "no responses",         { .m_lResponses = 0 } },
        { "more than there are",  { .m_lResponses = 9 } },
        { "far too many",         { .m_lResponses = 1 << 30, .m_lFrames = 1 << 30 } },
        { "less than none",       { .m_lFrames = -400 } },
        { "a third channel",      { .m_lChannels = 3 } },
        { "24 bits",              { .m_iBits = 24 } },
        { "no rate",              { .m_dFs = 0.0 } },
        { "a sample missing",     { .m_lMissing = 1 } },
        { "no number",            { .m_fBad = NAN } },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        CHECK(CResponseSet::Load(Write(c.m_File, "bad.pdIR"), kFs) == nullptr);
    }
    TEngine engine;
    // A file that is not there must neither block the loading nor keep the next file from playing.
    engine.Load(CFileRef("/nothing/there.pdIR"));
    CHECK(Peak(engine.RunAt(0.0f, Noise(20000))) == 0.0f);
    engine.Load(Write({}));
    CHECK(Peak(engine.RunAt(0.0f, Noise(20000))) > 0.1f);
}
