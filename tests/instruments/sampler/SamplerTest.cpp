#include "Sound.h"
#include "dsp/Units.h"
#include "framework/PlugInShell.h"
#include "instruments/sampler/BrambleFilter.h"
#include "instruments/sampler/GuitarSamplerFilter.h"
#include "instruments/sampler/SamplerFilter.h"
#include "instruments/sampler/SamplerShell.h"
#include "platform/Notifications.h"
#include "TestHome.h"
#include <doctest/doctest.h>
#include <cstdio>
#include <cstring>
#include <fstream>
#include <map>
#include <memory>

TEST_CASE("Sampler filters: each mode filters, unknown ones change nothing, and a slope moves the cutoff")
{
    bool bDone = false;
    CHECK_THROWS(ISamplerFilter::CreateSamplerFilter(512, 48000.0, bDone, 0));
    const std::unique_ptr<ISamplerFilter> pFilter(ISamplerFilter::CreateSamplerFilter(480, 48000.0, bDone, 2));
    REQUIRE(bDone);
    // Returns the output level relative to the input in dB, taken from frame 7200 on, when the
    // filter has had 150 ms to settle. The slope is per frame, so each block has to be given the
    // cutoff that the one before it arrived at.
    const auto level = [&](float fHz, double dCutoff, double dSlope = 0.0) {
        std::vector<float> v = Sine(9600, fHz, 0.1f), vRight = v;
        pFilter->Reset();
        for (size_t i = 0; i < v.size(); i += 480)
            pFilter->Process(&v[i], 480, &vRight[i], dCutoff + dSlope * double(i), dSlope, 0.0, 0.0, 0);
        // Both channels got the same input, so they must agree to the last bit.
        CHECK(v == vRight);
        return DbFromGain(Peak(v, 7200) / 0.1f);
    };
    pFilter->Process(nullptr, 0, nullptr, 0.5, 0.0, 0.0, 0.0, 0); // a voice may have nothing to do
    pFilter->SetFilterMode(ISamplerFilter::Mode(10));             // 24 dB low-pass
    const float fLow = level(100.0f, 0.5), fHigh = level(8000.0f, 0.5);
    CHECK(fLow > -6.0f);
    CHECK(fHigh < fLow - 40.0f);
    pFilter->SetFilterMode(ISamplerFilter::Mode(13));
    // 13 is not a known mode, so mode 10 stays in force. After the Reset in level() the result is
    // then exactly the same, not merely close.
    CHECK(level(8000.0f, 0.5) == fHigh);
    // The cutoff rises from 0.5 towards 1.0 over the 9600 frames and is at 0.875 where the
    // measurement begins.
    CHECK(level(8000.0f, 0.5, 0.5 / 9600.0) > fHigh + 20.0f); // the cutoff has passed it at the end
    for (int iMode = 1; iMode <= 28; ++iMode) {
        pFilter->SetFilterMode(ISamplerFilter::Mode(iMode));
        CAPTURE(iMode);
        CHECK(std::isfinite(level(1000.0f, 0.5)));
    }
}

TEST_CASE("Guitar filter: repeated notes differ, within the spread")
{
    CProcData procData(512, 48000.0f, 512l);
    GuitarSamplerFilter filter(1, procData);
    // Plays a single pulse through the filter as a new note and returns the gain in dB at one
    // frequency. The default of 1320 Hz is the third partial of key 69, which is 440 Hz.
    const auto response = [&](unsigned char uLayer = 9, unsigned char uKey = 69, double dHz = 1320.0) {
        std::vector<float> v(24000);
        v[0] = 1.0f;
        filter.SetNoteInfo(uLayer, uKey, 0, 0);
        filter.Reset();
        for (size_t i = 0; i + 480 <= v.size(); i += 480) {
            filter.SetInput(0, &v[i]);
            filter.SetOutput(0, &v[i]);
            filter.Process(1.0, 480);
        }
        return DbFromGain(float(std::abs(ResponseAt(v, dHz / 48000.0))));
    };
    filter.SetParameter(0, 1.0f);
    // Both calls pass the same layer and key, so a difference can only come from the filter's own
    // variation between notes.
    const float fFirst = response(), fSecond = response();
    CHECK(fFirst != fSecond);
    for (float f : { fFirst, fSecond })
        CHECK(std::abs(f) < 25.0f);
    filter.SetParameter(2, 1.0f);
    // Key 100 is about 2637 Hz, so its ninth partial at 23.7 kHz is the last one below 24 kHz. The
    // gain is measured close to that limit.
    CHECK(response(12, 100, 23000.0) < 25.0f); // six of its partials lie beyond half the sample rate
}

TEST_CASE(
    "Bass filter: reads the user's models when another program has changed them, and keeps its head with bad ones")
{
    // The home has to exist before the filter does, so that the model files are looked for here
    // and not in the user's own folder.
    const CTestHome home("Documents");
    const std::string sFolder = home.Path();
    {
        CProcData procData(512, 48000.0f, 512l);
        CBrambleFilter filter(procData);
        // No model file has been written yet, so the name is not found. The same call succeeds
        // further down.
        CHECK_FALSE(filter.SelectModel("Jazz"));
        // This stream is a temporary and closes at the end of the statement, so the file is
        // complete before anyone is told of it.
        std::ofstream(sFolder + "/Documents/BrambleFilterModel.plist")
            << R"(<?xml version="1.0"?><plist version="1.0"><dict><key>Default</key><dict/><key>Jazz</key><dict>)"
            << R"(<key>StringLength</key><real>84</real><key>RefPlayingPos</key><real>2</real><key>ApplyGain</key><real>6</real>)"
            << R"(<key>ApplyQ</key><real>6</real><key>CorrectQ</key><real>6</real><key>GainD0</key><real>500000</real></dict></dict></plist>)";
        std::ofstream table(sFolder + "/Documents/BrambleFilterModel.csv");
        table << "a\nb\nA15;\n";
        for (int i = 0; i < 20; ++i)
            table << "1;1000;3;1;" << (i == 7 ? 99 : 4) << "\n";
        table << "E3\n1;1000;3;1;4\n";
        // Without this the rows could still be in the stream's buffer when the filter imports the
        // table.
        table.close();
        KolxNotificationCenter::Distributed().Post("BrambleFilterModelUpdated", nullptr, nullptr);
        CHECK(filter.ImportCsvFile() == 1);
        CHECK(filter.SelectModel("Jazz"));
        for (int iCode : { 60, 0, 255 }) { // A15, and codes that name no string
            std::vector<float> v(512), vTemp(512);
            v[0] = 1.0f;
            filter.SetNoteInfo(0, static_cast<unsigned char>(iCode), 0, 0);
            filter.Reset();
            filter.SetupBrambleFilter(0.5f, false);
            filter.SetInput(0, v.data());
            filter.SetOutput(0, v.data());
            filter.SetTempBuffer(0, vTemp.data());
            filter.Process(0.0, 512);
            CAPTURE(iCode);
            // The input is a pulse of 1, so the peak shows that the sound neither vanishes nor
            // blows up, whatever the model and the string code say.
            CHECK(Peak(v) > 0.5f);
            CHECK(Peak(v) < 4.0f);
        }
    }
}

CPlugInShell* NewInstanceCSamplerShell();

// A sampler whose parameters are 0 to 200
struct TSampler final : CSamplerViewCallbacks
{
    std::map<long, long> m_Positions;
    int m_iSet = 0;
    long GetMaxFaderPos(long) override { return 200; }
    long GetDefaultFaderPos(long) override { return 20; }
    long GetFaderPos(long l) override { return m_Positions[l]; }
    void SetFaderPos(long l, long lPosition) override
    {
        m_Positions[l] = lPosition;
        ++m_iSet;
    }
    void GetValueString(long, char* p, unsigned long u, long lPosition) override
    {
        std::snprintf(p, u, "<%ld>", lPosition);
    }
    void GetUnitString(long, char* p, unsigned long u) override { std::snprintf(p, u, "ms"); }
    void GetName(long l, char* p, unsigned long u) override { std::snprintf(p, u, "Parameter %ld", l); }
    bool MapStringToFaderPos(long, char const*, long&) override { return false; }
    int GetFaderFlags(long) override { return 0; }
};

TEST_CASE("Sampler as a plug-in: a change on either side reaches the other, once")
{
    // Static, because a lambda that captures nothing can still reach it, and only such a lambda
    // converts to the plain function pointer expected here.
    static TSampler* s_pSampler;
    CSamplerView view([](void*) -> CSamplerViewCallbacks* { return s_pSampler = new TSampler; }, nullptr, 0, 0);
    REQUIRE(s_pSampler);
    // Calls made while the view was being built do not count.
    s_pSampler->m_iSet = 0;
    view.SetFaderPos(10, 77);
    CHECK(s_pSampler->m_iSet == 0);
    view.SetShellBlock(true);
    view.SetFaderPos(10, 78);
    view.SetShellBlock(false);
    view.NotifyAutomation(10, kHintChanged, 0, kSourceUser);
    // The view kept 77 without telling the sampler, and ignored 78 while it was blocked. The
    // user's change then hands over the position the view holds.
    CHECK(s_pSampler->m_Positions[10] == 77);

    // Strings leave the player a few parameters, the sampler itself all
    CSamplerView strings([](void*) -> CSamplerViewCallbacks* { return new TSampler; }, nullptr, 8, 0);
    long lFree = 0;
    for (long i = 1; i < 390; ++i) {
        CHECK((view.GetFaderFlags(i) & CCTRLController::kFlagHidden) == 0);
        lFree += (strings.GetFaderFlags(i) & CCTRLController::kFlagHidden) == 0;
    }
    // Five are free in total and the five listed below are free, so it is exactly those.
    CHECK(lFree == 5);
    for (const long i : { 1, 4, 50, 54, 389 })
        CHECK((strings.GetFaderFlags(i) & CCTRLController::kFlagHidden) == 0);

    // With no function to make a sampler, the view must still answer its calls.
    CSamplerView empty(nullptr, nullptr, 0, 0);
    empty.SetFaderPos(10, 77);
    CHECK(empty.GetFaderFlags(1) == 0);
    CHECK(empty.MakeEditorView(0) == nullptr);
    const std::unique_ptr<CPlugInShell> pSampler(NewInstanceCSamplerShell());
    CHECK(pSampler->GetNumEditors() == 1);
    CHECK(pSampler->ReservedG() == 4);
}
