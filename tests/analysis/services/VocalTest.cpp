/*
 * Feeds a synthetic voice to the vocal processor and checks levels, modes, settings and threads,
 * first through the plug-in with its controls, then through the bare node. In the plug-in tests a
 * voice comes in from a file, or by playing in mode 1 with the transport running; the analysis
 * that follows leaves mode 3, in which it is applied. A changed control is mostly followed by an
 * idle call, which does the pending work. The node tests choose modes or call single stages
 * themselves and read the results from plain buffers, which many stages change in place.
 */
#include "Sound.h"
#include "TempSoundFile.h"
#include "analysis/services/vocal/VocalEngineForHosts.h"
#include "framework/TestHost.h"
#include <atomic>
#include <cstring>
#include <doctest/doctest.h>
#include <thread>

// Parameters, by the numbers that songs store
enum : int { kMode = 1, kRange, kBalance = 22, kFirstStage = 42, kCompressor1 = 44, kReference = 168 };

CPlugInShell* NewInstanceCZaziVedShell();

// Syllables on changing notes
static std::vector<float> Voice(float fLevel)
{
    std::vector<float> v(48000 * 6);
    double dPhase = 0.0;
    for (size_t i = 0; i < v.size(); ++i) {
        const double t = double(i) / 48000.0, dSyllable = std::fmod(t, 0.4);
        // The phase is summed from frame to frame instead of computed from t, so a new note bends
        // it but makes no jump. The notes are 180, 220 and 260 Hz by turns.
        dPhase += (180.0 + 40.0 * std::floor(std::fmod(t / 0.4, 3.0))) / 48000.0;
        for (int h = 1; h < 12; ++h)
            v[i] += float(std::sin(2.0 * M_PI * dPhase * h) / h);
        // The envelope is a half sine of 0.3 seconds, then a rest of 0.1 seconds. It is zero at
        // both ends, so a syllable starts and stops without a click.
        v[i] *= fLevel * float(dSyllable < 0.3 ? std::sin(M_PI * dSyllable / 0.3) : 0.0);
    }
    return v;
}

class CVocal : public CTestPlugIn
{
public:
    CVocal() : CTestPlugIn(NewInstanceCZaziVedShell(), 1, 48000.0f) {}
    void Set(int iIndex, float fValue)
    {
        m_pPlugIn->GetController(iIndex)->SetValue(fValue, CCTRLController::kModeHost, nullptr, -1, kSourceUser);
    }
    void Load(std::vector<float> const& vVoice)
    {
        // The file object lives until the method returns, thus longer than the call that gets its
        // path. The tests read mode 3 right after Load, without an idle call, so the analysis is
        // finished by then.
        TTempSoundFile file(vVoice);
        m_pPlugIn->SetProperty(MakePropertyID(1005), KolxAdopt(KolxStringCreate(file.m_sPath)).Get());
    }
    std::vector<float> Play(std::vector<float> const& v)
    {
        std::vector<float> out;
        const size_t uBlock = m_vIn[0].size();
        // Only whole blocks go in. With blocks of 512, six seconds or 288000 frames give 562
        // blocks and 287744 frames, so a comparison with the source must allow for a shorter
        // result.
        for (size_t u = 0; u + uBlock <= v.size(); u += uBlock) {
            for (auto& in : m_vIn)
                std::copy_n(&v[u], uBlock, in.begin());
            Run(long(uBlock));
            out.insert(out.end(), m_vOut[0].begin(), m_vOut[0].end());
        }
        return out;
    }
};

// Measures the second half alone, so that gains and filters which are still settling at the start
// don't count. For a voice of six seconds that is the part from 3 to 6 seconds.
static float Rms(std::vector<float> const& v) { return std::sqrt(Vec::MeanSquare(&v[v.size() / 2], v.size() / 2)); }

TEST_CASE("Vocal processor: every voice comes out at the same level, silence as it was")
{
    const std::vector<float> vSoft = Voice(0.02f), vLoud = Voice(0.3f);
    CVocal soft, loud, silent;
    soft.Load(vSoft);
    loud.Load(vLoud);
    CHECK(soft->CtrlValue(kMode) == 3.0f);
    const float fSoft = Rms(soft.Play(vSoft)), fLoud = Rms(loud.Play(vLoud));
    CHECK(fSoft == doctest::Approx(fLoud).epsilon(0.05));
    // The soft voice itself has an RMS of about 0.011, so this bound can't be met without gain. It
    // keeps two equally quiet outputs from passing the comparison above.
    CHECK(fSoft > 0.03f);
    CHECK(fSoft < 0.5f);
    silent.Load(std::vector<float>(48000 * 6));
    CHECK(Peak(silent.Play(Noise(48000, 1e-4f))) < 3e-4f); // no gain was found
}

TEST_CASE("Vocal processor: a new range is analysed as soon as there is a capture")
{
    CVocal vocal;
    vocal.m_Transport.Play();
    vocal.Set(kMode, 1.0f);
    vocal.Play(Voice(0.1f));
    // No analysis is asked for here. The changed range alone has to make the next idle call
    // analyse what was played in mode 1, and that ends in mode 3.
    vocal.Set(kRange, 1.0f);
    vocal->Idle();
    CHECK(vocal->CtrlValue(kMode) == 3.0f);
}

TEST_CASE("Vocal processor: a new voice is applied by its own analysis")
{
    CVocal vocal;
    vocal.m_Transport.Play();
    std::vector<float> vLevels;
    // The soft voice comes twice, with one that is 15 times louder between them. The third level
    // shows whether anything of the loud voice's analysis is left over.
    for (const float fLevel : { 0.02f, 0.3f, 0.02f }) {
        const std::vector<float> vVoice = Voice(fLevel);
        vocal.Set(kMode, 1.0f);
        vocal.Play(vVoice);
        vocal.Set(kMode, 3.0f);
        vocal->Idle();
        vLevels.push_back(Rms(vocal.Play(vVoice)));
    }
    CHECK(vLevels[1] == doctest::Approx(vLevels[0]).epsilon(0.05));
    CHECK(vLevels[2] == doctest::Approx(vLevels[0]).epsilon(0.05));
}

TEST_CASE("Vocal processor: a host chooses another reference")
{
    const std::vector<float> vVoice = Sum(Voice(0.1f), Noise(48000 * 6, 0.01f)); // breath, too
    CVocal vocal;
    vocal.Load(vVoice);
    // Both renderings start from a reset, so a difference between them comes from the reference
    // and not from filters that still hold the end of an earlier pass.
    vocal->Reset();
    const std::vector<float> vStandard = vocal.Play(vVoice);
    vocal->SetParameterFloatingValue(kReference, 5.0f); // white noise is much brighter
    vocal->Idle();
    vocal->Reset();
    CHECK(vocal->CtrlValue(kMode) == 3.0f);
    CHECK(Difference(vocal.Play(vVoice), vStandard) > 0.05f * Peak(vStandard));
    CHECK(std::string(CZaziVedFX::MatchEQReferenceName(3)) == "20210915_Rock");
    // Behind the last reference the function gives null, which must be tested before a string is
    // made of it.
    CHECK(!CZaziVedFX::MatchEQReferenceName(6));
}

TEST_CASE("Vocal processor: too little is no capture; a setting holds what was found")
{
    const std::vector<float> vVoice = Voice(0.1f);
    CVocal first, second;
    first.Load(std::vector<float>(vVoice.begin(), vVoice.begin() + 48000));
    CHECK(first->CtrlValue(kMode) == 0.0f);
    first.Load(vVoice);
    first.Set(kBalance, 0.25f);
    // Called without a buffer, GetSettings just returns the size in bytes; the second call fills a
    // buffer of that size.
    std::vector<char> vSetting(size_t(first->GetSettings(nullptr, nullptr)));
    CHECK(vSetting.size() == 784);
    first->GetSettings(vSetting.data(), nullptr);
    CHECK(second->SetSettings(vSetting.data(), 700, 0, nullptr) != 0);
    REQUIRE(second->SetSettings(vSetting.data(), 784, 0, nullptr) == 0);
    CHECK(second->CtrlValue(kMode) == 3.0f);
    first->Reset();
    second->Reset();
    const std::vector<float> vFirst = first.Play(vVoice);
    CHECK(Difference(vFirst, second.Play(vVoice)) < 0.05f * Peak(vFirst)); // the correcting curve is kept roughly
    // Makes sure that the processing is audible at all. Otherwise two plug-ins that pass the voice
    // through would agree as well.
    CHECK(Difference(vFirst, vVoice) > 0.01f);

    // Without a capture there is no other analysis, but this one isn't lost
    second.Set(kCompressor1, 0.0f);
    second->Idle();
    // The setting brought an analysis but no capture. The changed stage can't be analysed anew, so
    // the idle call falls back to mode 0 and puts the switch back to the state that the kept
    // analysis belongs to. Choosing mode 3 then applies that analysis again.
    CHECK(second->CtrlValue(kMode) == 0.0f);
    CHECK(second->CtrlValue(kCompressor1) == 1.0f);
    second.Set(kMode, 3.0f);
    second->Idle();
    CHECK(second->CtrlValue(kMode) == 3.0f);
    second->Reset();
    CHECK(Difference(vFirst, second.Play(vVoice)) < 0.05f * Peak(vFirst));
}

TEST_CASE("Vocal processor: each choice of a mode counts, also when nothing plays meanwhile")
{
    const std::vector<float> vVoice = Voice(0.1f), vSilence(48000);
    CVocal vocal;
    vocal.Load(vVoice);
    // 9 * 512 = 4608 frames are 96 ms, well inside the first syllable of 300 ms. Whatever the
    // stages hold at this point would be heard in the silence later, unless leaving and choosing
    // the mode clears it.
    vocal.Play(std::vector<float>(vVoice.begin(), vVoice.begin() + 9 * 512)); // ends in a syllable
    vocal.Set(kMode, 0.0f);
    vocal.Play(vSilence);
    vocal.Set(kMode, 3.0f);
    CHECK(Peak(vocal.Play(vSilence)) < 1e-4f); // nothing of the old voice

    CVocal captures;
    captures.m_Transport.Play();
    captures.Set(kMode, 1.0f);
    captures.Play(vVoice);
    captures.Set(kMode, 0.0f);
    // No block runs between the two choices, yet the second must begin a new capture. If it went
    // unnoticed, the six seconds from before would still be there and the analysis would succeed.
    captures.Set(kMode, 1.0f);
    captures.Play(std::vector<float>(vVoice.begin(), vVoice.begin() + 48000));
    captures.Set(kMode, 2.0f);
    captures->Idle();
    CHECK(captures->CtrlValue(kMode) == 0.0f); // a second is too little
}

TEST_CASE("Vocal processor: a setting without an analysis leaves none")
{
    const std::vector<float> vVoice = Voice(0.1f);
    CVocal vocal, plain;
    vocal.Load(vVoice);
    // Switches off five stages, 42 to 46, so that the setting of this plug-in holds neither stages
    // nor an analysis.
    for (int i = kFirstStage; i < kFirstStage + 5; ++i)
        plain.Set(i, 0.0f);
    std::vector<char> vSetting(784);
    plain->GetSettings(vSetting.data(), nullptr);
    REQUIRE(vocal->SetSettings(vSetting.data(), 784, 0, nullptr) == 0);
    vocal.Set(kMode, 3.0f);
    vocal->Idle(); // analyses the capture for the stages that are shown: none
    CHECK(vocal->CtrlValue(kMode) == 3.0f);
    const std::vector<float> vOut = vocal.Play(vVoice);
    // With no stage at work the voice must pass unchanged. It is cut to the length of the output
    // because Play drops an incomplete last block.
    CHECK(Difference(vOut, std::vector<float>(vVoice.begin(), vVoice.begin() + long(vOut.size()))) < 1e-5f);
}

TEST_CASE("Vocal processor: a setting holds what was chosen last, and brings nothing of another voice")
{
    // A setting is seen as 784 / 4 = 196 floats here, and the spectrum as 90 of them from index
    // 78. The indices depend on the layout, so they must move along with it.
    constexpr int kNormalizer = kFirstStage + 4, kLowCutHz = 165, kSpectrum = 6 + 62 + 10; // in floats
    const std::vector<float> vVoice = Voice(0.1f);
    const auto load = [](CVocal& vocal, std::vector<float> const& vSetting) {
        REQUIRE(vocal->SetSettings(vSetting.data(), long(4 * vSetting.size()), 0, nullptr) == 0);
    };
    const auto play = [&](CVocal& vocal) {
        vocal->Reset();
        return vocal.Play(vVoice);
    };
    const auto save = [](CVocal& vocal) {
        std::vector<float> v(784 / 4);
        vocal->GetSettings(v.data(), nullptr);
        return v;
    };
    CVocal first, second, third, old;
    first.Load(vVoice);
    first.Set(kNormalizer, 1.0f);
    first->Idle();
    first.Set(kCompressor1, 0.0f);
    // Saved while the change of the compressor is still pending. The setting has to carry the
    // switch as it was chosen last, though no analysis has followed it.
    load(second, save(first)); // before the next idle call
    CHECK(second->CtrlValue(kCompressor1) == 0.0f);
    const float fLevel = Rms(play(second));
    CHECK(fLevel == doctest::Approx(Rms(play(first))).epsilon(0.05));
    // The second plug-in got its analysis from a setting and has nothing to analyse again. Saving
    // must therefore pass on the old state, and the third one plays at the same level.
    second.Set(kCompressor1, 1.0f); // without a capture it stays as it was
    load(third, save(second));
    CHECK(Rms(play(third)) == doctest::Approx(fLevel).epsilon(0.001));
    third->SetParameterFloatingValue(kLowCutHz, 40.0f);
    third->Idle();
    CHECK(third->CtrlValue(kMode) == 3.0f);

    std::vector<float> vOld = save(first);
    // Clears the spectrum to stand for a setting that has none. The first plug-in still has its
    // own from the capture; if loading kept it, it would sound different from the fresh one.
    std::fill(vOld.begin() + kSpectrum, vOld.begin() + kSpectrum + 90, 0.0f);
    load(old, vOld);
    load(first, vOld);
    CHECK(Difference(play(first), play(old)) < 1e-5f);

    first.Load(vVoice);
    first.Set(kMode, 2.0f); // "Analyze"
    load(second, save(first));
    CHECK(second->CtrlValue(kMode) == 3.0f);
}

TEST_CASE("Vocal processor: an editor shows the balance that is heard")
{
    struct TEditor final : VXPlugInUser
    {
        void PropertyChanged(void const* pID, void const*) override
        {
            // Other properties are ignored. For this one the curve is fetched anew inside the
            // notification, so m_pPlugIn has to be set before the editor is connected.
            if (VXPropertyIDCpp(pID).GetMainID() != 1003)
                return;
            __KolxDictionary const* const pGraph = KolxCast<__KolxDictionary>(m_pPlugIn->GetProperty(pID));
            __KolxData const* const pData = KolxCast<__KolxData>(pGraph->Get("y"));
            m_fHighest = static_cast<float const*>(pData->Bytes())[799];
        }
        CPlugInShell* m_pPlugIn = nullptr;
        float m_fHighest = 0.0f;
    } editor;
    CVocal vocal;
    editor.m_pPlugIn = &*vocal;
    const long long llUser = vocal->ConnectUser(&editor, true);
    // The expected ends are 7.2, 4.5 and 0 dB. Since the last value differs from the one before,
    // the zero has to come from a notification and not from the initial value of the field.
    for (const float fBalance : { 0.4f, 0.25f, 0.0f }) {
        const KolxReleaseScope scope;
        vocal.Set(kBalance, fBalance);
        vocal.Run(512);
        vocal->Idle();
        CHECK(editor.m_fHighest == doctest::Approx(18.0f * fBalance).epsilon(0.05));
    }
    vocal->DisconnectUser(llUser);
}

TEST_CASE("Vocal processor: the song may start and stop while a voice is analysed")
{
    const auto analyse = [](bool bResets) {
        CVocal vocal;
        std::atomic<bool> bDone{ false };
        // Resets as fast as it can while Load analyses; without resets the loop ends at once. The
        // flag is set after Load has returned, so the two do overlap, and the settings are then
        // compared byte by byte.
        std::thread song([&] {
            while (bResets && !bDone)
                vocal->Reset();
        });
        vocal.Load(Voice(0.1f));
        bDone = true;
        song.join();
        std::vector<char> vSetting(784);
        vocal->GetSettings(vSetting.data(), nullptr);
        return vSetting;
    };
    CHECK(analyse(true) == analyse(false));
}

TEST_CASE("Vocal processor: the voice stays processed while a host moves settings")
{
    constexpr long kMatchAmount = 169;
    const std::vector<float> vVoice = Voice(0.1f);
    const auto play = [&](bool bMoves) {
        CVocal vocal;
        vocal.Load(vVoice);
        vocal->Reset();
        std::atomic<bool> bDone{ false };
        std::thread host([&] {
            // Two values that differ by a hair alternate without a pause, from another thread than
            // the one that plays. The change itself is hardly audible, so a larger difference
            // means that the processing was interrupted.
            for (long l = 0; bMoves && !bDone; ++l)
                vocal->SetParameterFloatingValue(kMatchAmount, l % 2 ? 50.0f : 50.1f); // 50 is the default
        });
        const std::vector<float> vOut = vocal.Play(vVoice);
        bDone = true;
        host.join();
        return vOut;
    };
    const std::vector<float> vStill = play(false);
    const float fDifference = Difference(play(true), vStill) / Peak(vStill);
    CHECK(fDifference < 0.02f);
}

TEST_CASE("Vocal processor as a node: a host captures, analyses and applies by itself")
{
    CProcData procData(4096, 48000.0f, 16L);
    CZaziVed vocal(procData, 1, 3, 100);
    std::vector<float> vVoice = Voice(0.1f), vOut(4096);
    // SetMode returns the mode that is in force afterwards, not the one that was asked for. An
    // unknown mode such as 7 below changes nothing.
    CHECK(vocal.SetMode(3) == 0); // nothing to apply yet
    CHECK(vocal.SetMode(1) == 1);
    vocal.SetPlaying(true);
    for (size_t u = 0; u + 4096 <= vVoice.size(); u += 4096) {
        vocal.SetInput(0, &vVoice[u]);
        vocal.SetOutput(0, vOut.data());
        procData.BeginBlock(4096);
        vocal.Process();
    }
    // While it captures, the node passes the voice on unchanged. The buffer holds the last of 70
    // whole blocks, so its frame 100 is frame 282724 of the voice.
    CHECK(vOut[100] == vVoice[vVoice.size() / 4096 * 4096 - 4096 + 100]);
    float const* const pOverview = vocal.GetGraphData(0); // 120 seconds
    CHECK((pOverview[2] > 0.05f && pOverview[3] == 0.0f && pOverview[50] == 0.0f));
    long long llFrames = 48000;
    CHECK(vocal.OptimizeRecordingBufferRange(llFrames, 0) % 48000 == 0);
    CHECK(llFrames == 48000);
    CHECK(vocal.SetMode(2) == 2);
    CHECK(vocal.SetMode(3) == 3);
    CHECK(vocal.SetMode(7) == 3);
    vocal.SetInput(0, &vVoice[4096]);
    // The same input goes in eight times to let the gains settle; the output of the last round is
    // compared.
    for (int i = 0; i < 8; ++i) {
        procData.BeginBlock(4096);
        vocal.Process();
    }
    CHECK(Difference(vOut, std::vector<float>(&vVoice[4096], &vVoice[8192])) > 0.01f);

    vocal.SetMacro(1, 0.25f);
    float const* const pTilt = vocal.GetGraphData(1); // 20 Hz to 20 kHz
    CHECK(pTilt[0] == doctest::Approx(0.0f).epsilon(0.1));
    CHECK(pTilt[99] == doctest::Approx(4.5f).epsilon(0.15));
}

TEST_CASE("Vocal processor as a node: a host leads the stages itself")
{
    CProcData procData(1024, 48000.0f, 16L);
    CZaziVed vocal(procData, 1, 3, 100);
    std::vector<float> vVoice = Voice(0.1f);
    const auto lFrames = (long long)vVoice.size();
    vocal.SetInput(0, vVoice.data());
    vocal.Record(lFrames);
    vocal.SetMode(2);

    // The analysis by hand, on a copy of the capture
    vocal.ReInitAnalyzeBufferFromRecordingBuffer(0, lFrames);
    vocal.ProcessEQ(0, lFrames);
    vocal.ProcessMatchEQ(lFrames);
    vocal.AmplifyTo(-23.0f, 2, lFrames);
    // Approx scales its tolerance by one plus the larger value: 0.005 * (1 + 23) is about 0.12 dB
    // here.
    CHECK(vocal.AnalyzeLoudness(0, lFrames) == doctest::Approx(-23.0f).epsilon(0.005));
    for (int i = 0; i < 3; ++i)
        CHECK(vocal.ProcessCompressor(i, lFrames) > 0.5f);

    // The gain that was measured is used again, not measured anew
    CHECK(vocal.SetMode(3) == 3);
    std::vector<float> vHalf = Voice(0.05f), vOther = Voice(0.1f);
    // Both voices are asked to reach -23, but in mode 3 the stored gain is applied. The half voice
    // therefore stays half as loud; measured anew, the two would come out equal. The resets
    // between them must clear the stages but keep that gain.
    vocal.SetInput(0, vHalf.data());
    vocal.AmplifyTo(-23.0f, 2, lFrames);
    vocal.ResetProcessors();
    vocal.Reset();
    vocal.SetInput(0, vOther.data());
    vocal.AmplifyTo(-23.0f, 2, lFrames);
    CHECK(Rms(vOther) == doctest::Approx(2.0f * Rms(vHalf)));

    // All stages at once level the voice
    vOther = Voice(0.1f);
    vocal.SetInput(0, vOther.data());
    vocal.ProcessMainMasteringChain(lFrames);
    CHECK(Peak(vOther) == doctest::Approx(1.0f).epsilon(0.1));

    // Other ends of the tilt: 6 dB at most, and half of it down at the other side
    vocal.SetMacro(1, 1.0f);
    std::vector<float> vHigh = Sine(48000, 20000.0f, 0.1f), vLow = Sine(48000, 20.0f, 0.1f);
    vocal.SetInput(0, vHigh.data());
    vocal.ProcessMatchEQCorrectionAmount(12.0f, 48000);
    // A sine of 0.1 has an RMS of 0.0707. Up by 6 dB it doubles, and the low one falls by 3 dB to
    // 0.707 of it.
    CHECK(Rms(vHigh) == doctest::Approx(0.0707f * 2.0f).epsilon(0.05));
    vocal.SetInput(0, vLow.data());
    vocal.ProcessMatchEQCorrectionAmount(12.0f, 48000);
    CHECK(Rms(vLow) == doctest::Approx(0.0707f * 0.707f).epsilon(0.05));

    // By hand, too, a voice becomes brighter towards white noise, by at most 3 dB
    CHECK(vocal.SetMode(0) == 0);
    vocal.SetMatchEQReferenceId(5);
    const auto brightness = [](std::vector<float> const& v) {
        return std::abs(Partial(&v[96000], 9600, 1800.0 / 48000.0) / Partial(&v[96000], 9600, 180.0 / 48000.0));
    };
    std::vector<float> vTone = Noise(144000, 0.3f); // with the breath of a voice between them: dark, too
    // A low-pass of one pole, done in place: the element before is already filtered, this one
    // still noise. Its corner is near 0.02 * 48000 / (2 pi), about 150 Hz.
    for (size_t i = 1; i < vTone.size(); ++i)
        vTone[i] = vTone[i - 1] + 0.02f * (vTone[i] - vTone[i - 1]);
    vTone = Sum(vTone, Sum(Sine(144000, 180.0f, 0.2f), Sine(144000, 1800.0f, 0.02f)));
    const double dBefore = brightness(vTone);
    for (const int iMode : { 2, 3 }) {
        vocal.SetMatchEQMode(iMode);
        vocal.SetInput(0, vTone.data());
        vocal.ProcessMatchEQ(144000);
    }
    CHECK(brightness(vTone) > 1.3 * dBefore);

    // The low cut's other two sections
    std::vector<float> vCut = Sine(48000, 8000.0f, 0.1f);
    vocal.SetInput(0, vCut.data());
    // The first parameter alone leaves the tone at 8 kHz as it is. Once the second is 1, the tone
    // falls by 37 dB or more.
    vocal.SetInternalPD(167, 500.0f);
    vocal.ProcessEQ(0, 48000);
    CHECK(Rms(vCut) == doctest::Approx(0.0707f).epsilon(0.01));
    vocal.SetInternalPD(166, 1.0f);
    vocal.ProcessEQ(0, 48000);
    CHECK(Rms(vCut) < 0.001f);
}

TEST_CASE("Vocal processor as a node: levels of buffers")
{
    CProcData procData(1024, 48000.0f, 16L);
    CZaziVed vocal(procData, 2, 3, 800);
    std::vector<float> vLeft = Sine(48000, 1000.0f, 0.5f), vRight(48000), vBass = Sine(48000, 10.0f, 0.5f);
    // No input is set yet, and that is recorded as silence. The result tells the cases apart: 1
    // for silence, 3 for sound, 0 for no frames.
    CHECK(vocal.Record(48000) == 1); // silence
    vocal.SetInput(0, vLeft.data());
    vocal.SetInput(1, vRight.data());
    CHECK(vocal.Record(48000) == 3);
    CHECK(vocal.Record(0) == 0);
    const float fLoudness = vocal.AnalyzeLoudness(2, 48000);
    CHECK(vocal.AnalyzeLoudness(0, 48000) == doctest::Approx(fLoudness));
    vocal.StoreBuffers(48000);
    // Returns the gain in dB: from 0.5 to full scale it is 20 * log10(2) = 6.02. StoreBuffers has
    // to come first, since the buffers are changed in place and restored later.
    CHECK(vocal.NormalizePeak(0.0f, 48000) == doctest::Approx(6.02f).epsilon(0.01));
    CHECK(vocal.Peak(48000) == doctest::Approx(1.0f).epsilon(0.001));
    CHECK(vocal.AnalyzeLoudness(2, 48000) == doctest::Approx(fLoudness + 6.02f).epsilon(0.01));
    // Channel 1 is silent, so doubling it mustn't move the peak.
    vocal.AmplifyBy(6.0206f, 1, 48000); // the other channel
    CHECK(vocal.Peak(48000) == doctest::Approx(1.0f).epsilon(0.001));
    vocal.RestoreBuffers(48000);
    CHECK(vocal.Peak(48000) == doctest::Approx(0.5f).epsilon(0.001));
    vocal.SetOutput(0, vRight.data());
    vocal.ProcessOriginal(48000);
    CHECK(vRight == vLeft);
    vocal.SetInput(0, vBass.data());
    vocal.ProcessEQ(0, 48000);
    CHECK(Rms(vBass) < 0.02f);
}
