/*
 * Tests a vocoder, its filterbank relative and their plug-ins, mostly for what happens when
 * settings change while sound is stored inside. Vocode feeds a CMurmur directly with voice and
 * carrier; tests of saved songs, notes and automation go through CTestPlugIn. Settings are a plain
 * struct that a test alters and hands over again with Set, while filters, levels and oscillator
 * keep running. Whether Reset stands between two passes is therefore part of what is tested.
 */
#include "dsp/Units.h"
#include "effects/vocoder/Murmur.h"
#include "effects/vocoder/MurmurFB.h"
#include "framework/TestHost.h"
#include "Tuning.h"
#include <doctest/doctest.h>
#include <cstring>
#include <string>
#include <thread>

// Parameters, by the numbers that songs store
enum : int { kSynthesisIn = 2, kFreeze = 15, kOut = 43, kOutputLevel };

CPlugInShell* NewInstanceCMurmurShell();
CPlugInShell* NewInstanceCMurmurFBShell();

// The voice on the track, the carrier on the side chain, both stereo
static TSound Vocode(CMurmur& fx, std::vector<float> vVoice, std::vector<float> vCarrier, long lFirst = 0)
{
    // Works in blocks of 500 frames, less than the 512 that the constructors are given. vCarrier
    // must be at least as long as vVoice. Frames before lFirst are not played and stay zero in the
    // result.
    TSound out(2, std::vector<float>(vVoice.size()));
    for (long i = lFirst; i < long(vVoice.size()); i += 500) {
        float* apIn[] = { vVoice.data() + i, vVoice.data() + i, vCarrier.data() + i, vCarrier.data() + i };
        float* apOut[] = { out[0].data() + i, out[1].data() + i };
        TProcessInfo info(i, std::min(500L, long(vVoice.size()) - i), apIn, apOut);
        fx.Process(&info);
    }
    return out;
}

// Energy around a frequency, in dB of all
static float ShareAt(const std::vector<float>& v, double dHz)
{
    // The whole is the mean power of the second half. The part is summed from single frequencies
    // over the last 4800 frames, so v needs at least that many.
    double dAll = 0.0, dHere = 0.0;
    for (size_t i = v.size() / 2; i < v.size(); ++i)
        dAll += double(v[i]) * double(v[i]);
    // 4800 frames are 0.1 s, which sets frequencies 10 Hz apart cleanly side by side; with this
    // step no energy is counted twice.
    for (double f = dHz / 1.19; f < dHz * 1.19; f += 10.0) { // two thirds of an octave
        std::complex<double> sum;
        for (size_t i = v.size() - 4800; i < v.size(); ++i)
            sum += double(v[i]) * std::polar(1.0, -2.0 * M_PI * f * double(i) / 48000.0);
        // A sine of amplitude A gives A * 4800 / 2 as its sum, and so A * A / 2 here, its mean
        // power.
        dHere += std::norm(sum) / 4800.0 / 4800.0 * 2.0;
    }
    // The small addend holds the result at -100 dB when nothing is found. Complete silence divides
    // zero by zero, and a check on that result fails.
    return float(10.0 * std::log10(dHere / (dAll / double(v.size() - v.size() / 2)) + 1e-10));
}

TEST_CASE("Vocoder: where the voice has its sound, the carrier is heard")
{
    const std::vector<float> vNoise = Noise(48000, 0.3f);
    for (const float fHz : { 300.0f, 1000.0f, 4000.0f }) {
        CAPTURE(fHz);
        CMurmur fx(48000.0f, 2, 2, 2, nullptr, 512);
        CMurmur::TSettings s;
        s.m_eCarrier = CMurmur::kSideChain;
        s.m_Bands.m_lBands = 20;
        fx.Set(s);
        fx.Reset();
        const TSound out = Vocode(fx, Sine(48000, fHz, 0.3f), vNoise);
        CHECK(ShareAt(out[0], double(fHz)) > -7.0f); // elsewhere it is below -20
        s.m_fShift = 1.0f;                           // 2.49 octaves up
        s.m_Bands.m_fHigh = 1000.0f;
        fx.Set(s);
        fx.Reset();
        // Only 300 Hz lies below the new upper limit of 1000 Hz. Its sound is expected at 300 *
        // 5.62 = 1686 Hz, as 5.62 is 2 to the power of 2.49.
        if (fHz < 1000.0f)
            CHECK(ShareAt(Vocode(fx, Sine(48000, fHz, 0.3f), vNoise)[0], double(fHz) * 5.62) > -7.0f);
    }
}

TEST_CASE("Vocoder: the voice's consonants come in without a click")
{
    std::vector<float> vVowel = Sine(12240, 150.0f, 0.3f); // it has none
    // 80 frames are a quarter period of 150 Hz. The 12160 that remain are exactly 38 periods, so a
    // second pass joins the first without a step.
    vVowel.erase(vVowel.begin(), vVowel.begin() + 80);     // whole periods, from the highest point on
    const auto play = [&](CMurmur::EUnvoiced e) {
        CMurmur fx(48000.0f, 2, 2, 2, nullptr, 512);
        CMurmur::TSettings s;
        s.m_eCarrier = CMurmur::kSideChain;
        s.m_fUnvoicedLevel = 100.0f;
        fx.Set(s);
        fx.Reset();
        // The first pass is the same for every e, and the switch comes after it without a Reset.
        // As the vowel gives the consonants nothing to do, any difference to kOff would come from
        // the switching itself.
        Vocode(fx, vVowel, vVowel);
        s.m_eUnvoiced = e;
        fx.Set(s);
        return Vocode(fx, vVowel, vVowel);
    };
    for (const CMurmur::EUnvoiced e : { CMurmur::kNoise, CMurmur::kNoiseAdded, CMurmur::kBlend })
        CHECK(Difference(play(e), play(CMurmur::kOff)) < 1e-4f);
}

TEST_CASE("Vocoder: the oscillator plays the voice's note, or the one that is set")
{
    // The voice is at 150 Hz, and each case names the frequency expected from it. Bit 4 of the
    // notes is E, counted from C. Halfway is meant in hertz: (150 + 164.81) / 2 = 157.41. Note 57
    // is an octave below the tuning note, so 432 Hz gives 216 Hz.
    const struct
    {
        char m_aWhat[40];
        CTrackOscillator::TSettings m_Settings;
        double m_dHz;
    } aCases[] = {
        { "autocorrelation", {}, 150.0 },
        { "cepstrum", { .m_eTracker = CTrackOscillator::kCepstrum }, 150.0 },
        { "peaks", { .m_eTracker = CTrackOscillator::kPeaks }, 150.0 },
        { "drawn to E", { .m_fStrength = 1.0f, .m_uNotes = 1 << 4 }, 164.81 },
        { "halfway to E", { .m_fStrength = 0.5f, .m_uNotes = 1 << 4 }, 157.41 },
        { "an octave down", { .m_fTranspose = -12.0f }, 75.0 },
        { "a fixed note, tuned low", { .m_fTune = 432.0f, .m_iFixedNote = 57 }, 216.0 },
        { "frequency modulation", { .m_fRatio = 2.0f, .m_fFM = 0.02f }, 150.0 },
    };
    // Seven harmonics that fall with their number, so that all the trackers have a clear pitch to
    // find.
    std::vector<float> vVoice(96000);
    for (size_t i = 0; i < vVoice.size(); ++i)
        for (int n = 1; n < 8; ++n)
            vVoice[i] += 0.2f / float(n) * float(std::sin(2.0 * M_PI * 150.0 * n * double(i) / 48000.0));
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        CMurmur fx(48000.0f, 2, 2, 2, nullptr, 512);
        CMurmur::TSettings s;
        s.m_eCarrier = CMurmur::kOscillator;
        s.m_eOut = CMurmur::kCarrier;
        s.m_Oscillator = c.m_Settings;
        fx.Set(s);
        fx.Reset();
        const std::vector<float> v = Vocode(fx, vVoice, vVoice)[0];
        // The factor 1 - cos fades the second in and out and has a mean of 1. Without it, a strong
        // partial would spill over to the places 4 Hz away and spoil the comparison below. A sine
        // of amplitude A reads as A / 2.
        const auto at = [&](double dHz) { // strength of a partial over the last second
            std::complex<double> sum;
            for (size_t i = 48000; i < 96000; ++i)
                sum += double(v[i]) * (1.0 - std::cos(2.0 * M_PI * double(i) / 48000.0)) *
                       std::polar(1.0, -2.0 * M_PI * dHz * double(i) / 48000.0);
            return std::abs(sum) / 48000.0;
        };
        CHECK(at(c.m_dHz) > 0.05);
        CHECK(at(c.m_dHz) > 20.0 * at(c.m_dHz - 4.0)); // to the hertz
        CHECK(at(c.m_dHz) > 20.0 * at(c.m_dHz + 4.0));
    }
}

TEST_CASE("Vocoder: the oscillator's last position sounds as in songs that open with it, whatever came before")
{
    const auto play = [](std::initializer_list<int> waves) {
        CMurmur fx(48000.0f, 2, 2, 2, nullptr, 512);
        CMurmur::TSettings s;
        s.m_eCarrier = CMurmur::kOscillator;
        s.m_eOut = CMurmur::kCarrier;
        for (const int i : waves) {
            // The fixed note makes the oscillator sound though the voice is silent. Only the last
            // wave in the list is set when Reset comes.
            s.m_Oscillator = { .m_iFixedNote = 57, .m_iWave = i };
            fx.Set(s);
        }
        fx.Reset();
        return Vocode(fx, std::vector<float>(9600), std::vector<float>(9600))[0];
    };
    const std::vector<float> vLast = play({ 102 });
    CHECK(Peak(vLast) > 0.05f);
    // Compares exactly, sample for sample: nothing of wave 101 may be left over.
    CHECK(play({ 101, 102 }) == vLast);
    // Shows that the two waves do differ, without which the check above would prove nothing.
    CHECK(play({ 101 }) != vLast);
}

TEST_CASE("Vocoder: frequency modulation sounds the same whenever it is turned up")
{
    const auto fundamental = [](size_t uBefore) {
        CMurmur fx(48000.0f, 2, 2, 2, nullptr, 512);
        CMurmur::TSettings s;
        s.m_eCarrier = CMurmur::kOscillator;
        s.m_eOut = CMurmur::kCarrier;
        s.m_Oscillator = { .m_iFixedNote = 57, .m_fRatio = 2.0f };
        fx.Set(s);
        fx.Reset();
        // Lets the oscillator run for uBefore frames with no modulation, so that it is at another
        // point of its course when the depth is turned up. With 0 the vectors are empty and
        // nothing is processed.
        Vocode(fx, std::vector<float>(uBefore), std::vector<float>(uBefore));
        s.m_Oscillator.m_fFM = 0.1f;
        fx.Set(s);
        const std::vector<float> v = Vocode(fx, std::vector<float>(72000), std::vector<float>(72000))[0];
        // Measures from one second after the change on. 9600 frames hold 44 whole cycles of 220
        // Hz, the pitch of note 57.
        return DbFromGain(float(std::abs(Partial(v.data() + 48000, 9600, 220.0 / 48000.0))));
    };
    const float fExpected = fundamental(0);
    for (const size_t uBefore : { 1000, 24700, 30100 }) {
        CAPTURE(uBefore);
        CHECK(std::abs(fundamental(uBefore) - fExpected) < 0.5f);
    }
}

TEST_CASE("Vocoder: consonants that were off come back as loud as the carrier is by then")
{
    const std::vector<float> vVoice = Noise(48000, 0.2f), vLoud = Sine(48000, 220.0f, 0.8f),
                             vSoft = Sine(48000, 220.0f, 0.08f);
    // Each case takes the consonants away from the carrier in its own manner: by freezing, by
    // switching them off, or by using the oscillator at first.
    const struct
    {
        char m_aWhat[20];
        bool m_bFreeze;
        CMurmur::EUnvoiced m_eUnvoiced;
        CMurmur::ECarrier m_eBefore;
    } aCases[] = { { "frozen", true, CMurmur::kBlend, CMurmur::kSideChain },
                   { "switched off", false, CMurmur::kOff, CMurmur::kSideChain },
                   { "oscillator", false, CMurmur::kBlend, CMurmur::kOscillator } };
    for (auto const& c : aCases) {
        CAPTURE(c.m_aWhat);
        CMurmur fx(48000.0f, 2, 2, 2, nullptr, 512);
        CMurmur::TSettings s;
        s.m_eCarrier = c.m_eBefore;
        s.m_eUnvoiced = CMurmur::kBlend;
        s.m_fUnvoicedLevel = 100.0f;
        fx.Set(s);
        fx.Reset();
        // Three passes without a Reset: loud carrier, soft carrier with the case's setting, soft
        // carrier with the consonants back.
        Vocode(fx, vVoice, vLoud);
        s.m_bFreeze = c.m_bFreeze;
        s.m_eUnvoiced = c.m_eUnvoiced;
        fx.Set(s);
        Vocode(fx, vVoice, vSoft);
        s.m_bFreeze = false;
        s.m_eUnvoiced = CMurmur::kBlend;
        s.m_eCarrier = CMurmur::kSideChain;
        fx.Set(s);
        const std::vector<float> v = Vocode(fx, vVoice, vSoft)[0];
        // The loud carrier had ten times the level of the soft one. A level remembered from the
        // first pass would stand out at the start, compared with the settled second half.
        CHECK(Peak(v, 1200, 6000) < 1.5f * Peak(v, 24000));
    }
}

TEST_CASE("Vocoder: the oscillator may be chosen between any two blocks")
{
    CMurmur fx(48000.0f, 2, 2, 2, nullptr, 512);
    CMurmur::TSettings s;
    s.m_eCarrier = CMurmur::kSideChain;
    fx.Set(s);
    // One single block of 500 frames, and no Reset afterwards, so the switch finds the effect in
    // the middle of its work.
    Vocode(fx, Noise(500, 0.3f), Noise(500, 0.3f)); // ends within a control block
    s.m_eCarrier = CMurmur::kOscillator;
    s.m_eOut = CMurmur::kCarrier;
    fx.Set(s);
    CHECK(Peak(Vocode(fx, Noise(9600, 0.3f), Noise(9600, 0.3f))) > 0.01f);
}

static std::vector<char> Save(CTestPlugIn& plugIn)
{
    // The first call, without a buffer, only returns the size; the second fills the vector. No
    // setting may change between them.
    std::vector<char> v(size_t(plugIn->GetSettings(nullptr, nullptr)));
    plugIn->GetSettings(v.data(), nullptr);
    return v;
}

TEST_CASE("Vocoder: a frozen voice comes back with the song, after playback has started anew")
{
    CTestPlugIn saved(NewInstanceCMurmurShell()), loaded(NewInstanceCMurmurShell());
    const auto play = [](CTestPlugIn& p, float fVoice) {
        float fPeak = 0.0f;
        for (int n = 0; n < 40; ++n) {
            // The first two inputs are the voice, the other two the carrier. The noise depends on
            // n alone, so two calls with the same levels get the same sound.
            for (size_t c = 0; c < 4; ++c)
                std::ranges::copy(Noise(512, c < 2 ? fVoice : 0.3f, uint32_t(n + 1)), p.m_vIn[c].begin());
            p.Run(512);
            // Overwritten each time: only the peak of the last block is returned, after 39 blocks
            // to settle.
            fPeak = Peak(p.m_vOut[0]);
        }
        return fPeak;
    };
    saved->CtrlSetValue(kSynthesisIn, 1.0f); // the carrier from the side chain
    saved->CtrlSetValue(kOut, 0.0f);         // the vocoder is heard, and loud
    saved->CtrlSetValue(kOutputLevel, 20.0f);
    play(saved, 0.3f);
    saved->CtrlSetValue(kFreeze, 1.0f);
    // The voice is silent now, so what is heard must come from the levels that were frozen.
    const float fFrozen = play(saved, 0.0f);
    CHECK(fFrozen > 0.01f);
    const std::vector<char> vSettings = Save(saved);
    CHECK(vSettings.size() == 600);
    REQUIRE(loaded->SetSettings(vSettings.data(), 600, 0, nullptr) == 0);
    const std::vector<char> vAgain = Save(loaded); // before anything has played
    // Everything behind the header is compared as 4-byte floats, with a little room for rounding
    // on the way through loading and saving.
    for (size_t i = sizeof(tSetHeader); i < 600; i += 4) {
        float f0, f1;
        std::memcpy(&f0, vSettings.data() + i, 4);
        std::memcpy(&f1, vAgain.data() + i, 4);
        CHECK(f1 == doctest::Approx(f0).epsilon(1e-5));
    }
    // Must not clear the frozen levels that came with the settings, or the silent voice below
    // would give no sound.
    loaded->Reset();
    CHECK(play(loaded, 0.0f) == doctest::Approx(fFrozen).epsilon(0.01));

    // The filterbank has to turn down settings of the vocoder with an error, here any value other
    // than 0.
    CTestPlugIn other(NewInstanceCMurmurFBShell());
    CHECK(other->SetSettings(vSettings.data(), 600, 0, nullptr) != 0);
}

TEST_CASE("Vocoder: narrow bands that grow wide don't burst out with what they have stored")
{
    CMurmur fx(48000.0f, 2, 2, 2, nullptr, 512);
    CMurmur::TSettings s;
    s.m_Bands.m_lBands = 5;
    s.m_Bands.m_fHigh = 800.0f;
    s.m_fAttack = 0.2f;
    // Changes between five bands squeezed into 750 to 800 Hz and five spread over 75 to 800 Hz,
    // twice, without a Reset. What the narrow filters hold is still there when they widen.
    for (int i = 0; i < 4; ++i) {
        s.m_Bands.m_fLow = i % 2 ? 75.0f : 750.0f;
        fx.Set(s);
        CHECK(Peak(Vocode(fx, Noise(24000, 0.3f), Noise(24000, 0.3f))) < 0.1f);
    }
}

TEST_CASE("Vocoder: what it heard before it was switched to the voice is over when it comes back")
{
    CMurmur fx(48000.0f, 2, 2, 2, nullptr, 512);
    CMurmur::TSettings s;
    float fPeak = 0.0f;
    // Three passes: sound through the vocoder, silence while the voice is switched through,
    // silence through the vocoder again. fPeak is overwritten each time, so only the last one
    // counts; what is heard there would be left from the first.
    for (const auto& [eOut, fLevel] :
         { std::pair(CMurmur::kVocoder, 0.3f), { CMurmur::kVoice, 0.0f }, { CMurmur::kVocoder, 0.0f } }) {
        s.m_eOut = eOut;
        fx.Set(s);
        fPeak = Peak(Vocode(fx, Noise(24000, fLevel), Noise(24000, fLevel)));
    }
    CHECK(fPeak < 1e-6f);
}

TEST_CASE("Vocoder: bands that are taken from a frozen voice come back with their levels")
{
    CMurmur fx(48000.0f, 2, 2, 2, nullptr, 512);
    CMurmur::TSettings s;
    fx.Set(s);
    Vocode(fx, Noise(9600, 0.3f), Noise(9600, 0.3f));
    s.m_bFreeze = true;
    fx.Set(s);
    const CMurmur::TLevels levels = fx.GetLevels();
    // The tenth band is outside the five that remain in between. It must be above zero, or a lost
    // level would go unnoticed.
    CHECK(levels[9] > 0.0f);
    // Goes down to 5 bands and up to 10 while noise keeps coming in. Neither the change nor the
    // new sound may touch the frozen levels.
    for (const long lBands : { 5L, 10L }) {
        s.m_Bands.m_lBands = lBands;
        fx.Set(s);
        Vocode(fx, Noise(960, 0.3f), Noise(960, 0.3f));
    }
    CHECK(fx.GetLevels() == levels);
}

TEST_CASE("Vocoder: root and scale switch the notes, and a note switched by hand leaves them")
{
    CTestPlugIn p(NewInstanceCMurmurShell());
    enum { kC = 28, kRoot = 40, kScale };
    // One character a note, from C to B, so a scale can be read off as a pattern of keys.
    const auto notes = [](CTestPlugIn& plugIn) {
        std::string s;
        for (int i = 0; i < 12; ++i)
            s += plugIn->CtrlValue(kC + i) == 1.0f ? '1' : '0';
        return s;
    };
    CHECK(notes(p) == "111111111111");
    // Roots count from C = 1, and 0 stands for none. The pattern below is A major: C sharp, D, E,
    // F sharp, G sharp, A and B.
    p->CtrlSetValue(kRoot, 10.0f); // A, which makes it a major scale
    CHECK(p->CtrlValue(kScale) == 2.0f);
    CHECK(notes(p) == "011010101101");
    p->CtrlSetValue(kScale, 22.0f); // minor seventh
    CHECK(notes(p) == "100010010100");
    // Adds C sharp to A, C, E and G. The result is no longer the scale, so scale and root both
    // fall back to 0.
    p->CtrlSetValue(kC + 1, 1.0f);
    CHECK(p->CtrlValue(kScale) == 0.0f);
    CHECK(p->CtrlValue(kRoot) == 0.0f);
    const std::vector<char> vByHand = Save(p);
    p->CtrlSetValue(kScale, 20.0f); // minor, on the last root
    CHECK(p->CtrlValue(kRoot) == 10.0f);
    CHECK(notes(p) == "100010000100");
    // Scale 0 brings back the notes as they were switched by hand, C sharp included, not those of
    // the scale that was just left.
    p->CtrlSetValue(kScale, 0.0f);
    CHECK(notes(p) == "110010010100");

    CTestPlugIn loaded(NewInstanceCMurmurShell());
    // Gives the plug-in a root of its own first. After loading, nothing of it may show up in what
    // is saved again.
    loaded->CtrlSetValue(kRoot, 3.0f);
    REQUIRE(loaded->SetSettings(vByHand.data(), long(vByHand.size()), 0, nullptr) == 0);
    CHECK(Save(loaded) == vByHand);
    CTestPlugIn fresh(NewInstanceCMurmurShell());
    const std::vector<char> vAll = Save(fresh);
    REQUIRE(loaded->SetSettings(vAll.data(), long(vAll.size()), 0, nullptr) == 0);
    // The notes that scale 0 returns to must have been replaced by loading as well. Left over from
    // the song before, they would give 110010010100.
    loaded->CtrlSetValue(kScale, 0.0f); // of this song, not of the last one
    CHECK(notes(loaded) == "111111111111");
}

TEST_CASE("Filterbank: low sample rates are no louder")
{
    const auto level = [](float fFs, bool bHighPass) {
        CMurmurFB fx(fFs, 1, 2, nullptr, 512);
        CMurmurFB::TSettings s;
        // All levels of all sets are opened, so the sum depends on the bands themselves and not on
        // which set is heard.
        for (auto& set : s.m_aSets)
            for (float& f : set.m_aLevels)
                f = 1.0f;
        s.m_Bands.m_bHighPass = bHighPass;
        fx.Set(s);
        fx.Reset();
        std::vector<float> vIn = Noise(8192), vLeft(512), vRight(512);
        double dSum = 0.0;
        for (long i = 0; i < 8192; i += 512) {
            float *apIn[] = { &vIn[size_t(i)] }, *apOut[] = { vLeft.data(), vRight.data() };
            TProcessInfo info(i, 512, apIn, apOut);
            fx.Process(&info);
            for (size_t k = 0; k < vLeft.size(); ++k) // low bands lie on one side
                dSum += double(vLeft[k] * vLeft[k] + vRight[k] * vRight[k]);
        }
        // Total energy in dB. The input has the same 8192 samples at each rate, so the results can
        // be compared directly.
        return 10.0 * std::log10(dSum);
    };
    for (const bool bHighPass : { false, true })
        for (const float fFs : { 8000.0f, 22050.0f, 32000.0f }) {
            CAPTURE(fFs);
            // 44100 Hz is the reference, with the same filter setting; the lower rates may exceed
            // it by up to 5 dB.
            CHECK(level(fFs, bHighPass) < level(44100.0f, bHighPass) + 5.0);
        }
}

TEST_CASE("Filterbank: bands that were taken away come back without their old sound")
{
    CMurmurFB fx(48000.0f, 1, 2, nullptr, 512);
    CMurmurFB::TSettings s;
    s.m_aSets[0].m_aLevels.fill(1.0f);
    s.m_ToShift = { .m_fRate = 1.0f, .m_fDepth = 0.3f };
    std::vector<float> vOut[2] = { std::vector<float>(500), std::vector<float>(500) };
    // Sets the number of bands without a Reset and returns the highest peak of the left output
    // over all blocks, so a short burst is caught too.
    const auto play = [&](long lBands, bool bSounds, int iBlocks) {
        s.m_Bands.m_lBands = lBands;
        fx.Set(s);
        float fPeak = 0.0f;
        for (int n = 0; n < iBlocks; ++n) {
            std::vector<float> vIn = Noise(500, bSounds ? 0.5f : 0.0f, uint32_t(n + 1));
            float *apIn[] = { vIn.data() }, *apOut[] = { vOut[0].data(), vOut[1].data() };
            TProcessInfo info(0, 500, apIn, apOut);
            fx.Process(&info);
            fPeak = std::max(fPeak, Peak(vOut[0]));
        }
        return fPeak;
    };
    CHECK(play(20, true, 50) > 0.1f);
    // Four bands are taken away while they are full of sound. The 200 silent blocks then let the
    // other 16 die down, so that anything heard when 20 are back must have been kept in those
    // four.
    play(16, true, 50);
    play(16, false, 200);
    CHECK(play(20, false, 50) < 1e-5f);
}

TEST_CASE("Filterbank: a steeper slope doesn't burst out")
{
    CMurmurFB fx(48000.0f, 1, 2, nullptr, 512);
    CMurmurFB::TSettings s;
    s.m_aSets[0].m_aLevels.fill(1.0f);
    std::vector<float> vIn = Sine(48000, 100.0f, 0.4f), vOut(48000), vRight(512);
    for (long i = 0; i < 48000; i += 480) {
        // The second stage comes in at frame 24000, after 50 blocks, with the tone running on.
        s.m_Bands.m_bTwoStages = i >= 24000;
        fx.Set(s);
        float *apIn[] = { &vIn[size_t(i)] }, *apOut[] = { &vOut[size_t(i)], vRight.data() };
        TProcessInfo info(i, 480, apIn, apOut);
        fx.Process(&info);
    }
    // The steeper slope may settle louder or softer than before, so the limit follows the larger
    // of two levels: the one just before the switch and the one in the last 0.1 s.
    CHECK(Peak(vOut, 24000) < 1.5f * std::max(Peak(vOut, 19200, 24000), Peak(vOut, 43200)));
}

TEST_CASE("Filterbank: another number of bands keeps the shape of the levels")
{
    CTestPlugIn direct(NewInstanceCMurmurFBShell()), dragged(NewInstanceCMurmurFBShell());
    enum { kBands = 22 };
    const auto level = [](CTestPlugIn& p, int iBand) { return p->CtrlValue(iBand); };
    for (CTestPlugIn* p : { &direct, &dragged })
        for (int b = 1; b <= 10; ++b)
            (*p)->CtrlSetValue(b, 10.0f * float(b - 1));
    direct->CtrlSetValue(kBands, 19.0f);
    CHECK(level(direct, 1) == 0.0f);
    // Of 19 bands, the tenth lies halfway between the old fifth and sixth, which have 40 and 50.
    // The first and the last keep their places.
    CHECK(level(direct, 10) == doctest::Approx(45.0).epsilon(0.02));
    CHECK(level(direct, 19) == doctest::Approx(90.0).epsilon(0.02));
    // Five bands can't hold the shape of ten. The result is the same as in one step only if each
    // change starts from the levels that were drawn, not from those of the change before.
    for (const float fBands : { 7.0f, 5.0f, 12.0f, 19.0f })
        dragged->CtrlSetValue(kBands, fBands);
    for (int b = 1; b <= 19; ++b)
        CHECK(level(dragged, b) == level(direct, b));

    direct->Reset(); // playback starts: from here on the 19 levels count
    // Now the 19 levels are the source: each band of the ten takes every second of them, so the
    // fifth gets that of the ninth, 40.
    direct->CtrlSetValue(kBands, 10.0f);
    CHECK(level(direct, 10) == doctest::Approx(90.0).epsilon(0.02));
    CHECK(level(direct, 5) == doctest::Approx(40.0).epsilon(0.03));
}

TEST_CASE("Filterbank: a song that moves the bands comes back to the levels that were drawn, and sets its own")
{
    enum { kBands = 22, kShift = 27, kLevelB = 33 };
    CTestPlugIn p(NewInstanceCMurmurFBShell()), opened(NewInstanceCMurmurFBShell());
    // Sets a control by its fader position and names the source, automation unless told otherwise.
    // The tests below depend on automation and a hand being treated differently.
    const auto turn = [](CTestPlugIn& which, long lIndex, float fValue, EventSource eSource = kSourceAutomation) {
        long lPosition = 0;
        which->CtrlMapValueToFaderPos(lIndex, fValue, lPosition);
        which->CtrlSetFaderPosition(lIndex, lPosition, eSource);
    };
    const auto levels = [](CTestPlugIn& which, int iBands, int iFirst = 1) {
        std::string s;
        for (int b = 0; b < iBands; ++b)
            s += std::to_string(std::lround(which->CtrlValue(iFirst + b))) + " ";
        return s;
    };
    // 100 and 0 in turn, a shape that is lost with fewer bands and so shows whether the drawn
    // levels were kept.
    for (int b = 0; b < 10; ++b)
        turn(p, 1 + b, b % 2 ? 0.0f : 100.0f, kSourceUser);
    const std::string sDrawn = levels(p, 10);
    for (int i = 0; i < 2; ++i) {
        p->Reset(); // the song starts
        turn(p, kBands, 10);
        p.Run(480);
        CHECK(levels(p, 10) == sDrawn);
        turn(p, kShift, 0.1f + 0.1f * float(i));
        turn(p, kBands, 5);
        p.Run(480);
        // Five bands lie at 0, 2.25, 4.5, 6.75 and 9 among the old ten, counted from 0. At 2.25,
        // between 100 and 0, the level is 75.
        CHECK(levels(p, 5) == "100 75 50 25 0 ");
    }
    const std::vector<char> v = SettingOf(*p); // saved there
    REQUIRE(opened->SetSettings(v.data(), long(v.size()), 0, nullptr) == 0);
    CHECK(levels(opened, 5) == "100 75 50 25 0 ");
    CHECK(SettingOf(*opened) == v);
    // The settings were saved with five bands, so the drawn ten must have been stored along with
    // them to come back here.
    turn(opened, kBands, 10);
    CHECK(levels(opened, 10) == sDrawn);

    // Levels that come with the bands stay as they are set, those from before move along
    for (const int iFirst : { 1, int(kLevelB) }) {
        for (int b = 0; b < 20; ++b)
            turn(p, iFirst + b, 100.0f - 5.0f * float(b));
        if (iFirst == 1)
            turn(p, kBands, 20);
    }
    CHECK(levels(p, 20) == levels(p, 20, kLevelB));
    p.Run(480);
    const std::string sSet = levels(p, 20);
    turn(p, kBands, 19, kSourceUser); // a hand begins with what it sees
    // The last of 19 bands keeps the level of the last of 20, which is 100 - 5 * 19 = 5.
    CHECK(p->CtrlValue(19) == doctest::Approx(5.0).epsilon(0.1));
    turn(p, kBands, 20, kSourceUser);
    CHECK(levels(p, 20) == sSet);
}

TEST_CASE("Vocoder: between two phrases the oscillator stays on the last note, and glides from there")
{
    for (const auto eTracker : { CTrackOscillator::kAutocorrelation, CTrackOscillator::kCepstrum }) {
        CAPTURE(int(eTracker));
        // Faint noise lies under everything, so the pause is not pure silence and offers the
        // tracker something to go astray on.
        std::vector<float> vVoice = Noise(144000, 0.0005f);
        for (size_t i = 0; i < vVoice.size(); ++i)
            for (int n = 1; n < 8 && (i < 48000 || i >= 96000); ++n) // 150 Hz, a pause, 180 Hz
                vVoice[i] += 0.2f / float(n) *
                             float(std::sin(2.0 * M_PI * (i < 48000 ? 150.0 : 180.0) * n * double(i) / 48000.0));
        CMurmur fx(48000.0f, 2, 2, 2, nullptr, 512);
        CMurmur::TSettings s;
        s.m_eCarrier = CMurmur::kOscillator;
        s.m_eOut = CMurmur::kCarrier;
        s.m_Oscillator.m_eTracker = eTracker;
        s.m_Oscillator.m_fGlide = 100.0f;
        fx.Set(s);
        fx.Reset();
        const std::vector<float> v = Vocode(fx, vVoice, vVoice)[0];
        const auto cents = [&](long lFrom, double dHz) {
            return CentsOff(v.data() + lFrom, 4800, 2400, dHz / 48000.0);
        };
        // Ten places within the pause. Each must stay within 30 cents of 150 Hz.
        for (long l = 52000; l < 90000; l += 4000)
            CHECK(std::abs(cents(l, 150.0)) < 30.0);
        CHECK(std::abs(cents(130000, 180.0)) < 10.0);
        // 165 Hz lies between the two notes: 150 Hz is 165 cents below it and 180 Hz 151 cents
        // above. The limits let the whole glide through, but not one that begins an octave away.
        CHECK(cents(97000, 165.0) < 250.0); // up to the new note, not down from anywhere
        CHECK(cents(97000, 165.0) > -250.0);
    }
}

TEST_CASE("Vocoder: each part of a song has the root that comes with its scale")
{
    enum { kFirstNote = 28, kRoot = 40, kScale, kChromatic = 1, kMinor = 3 };
    CTestPlugIn p(NewInstanceCMurmurShell());
    const auto notes = [&] {
        std::string s;
        for (int n = 0; n < 12; ++n)
            s += p->CtrlValue(kFirstNote + n) != 0.0f ? '1' : '0';
        return s;
    };
    const auto automate = [&](long lRoot, long lScale) { // as hosts do, on a thread of their own
        // The thread is joined before Run, so the plug-in is never used by two threads at once.
        // The root comes first, then the scale.
        std::thread([&] {
            p->CtrlSetFaderPosition(kRoot, lRoot, kSourceAutomation);
            p->CtrlSetFaderPosition(kScale, lScale, kSourceAutomation);
        }).join();
        p.Run(480);
        return notes();
    };
    // A minor: C, D, E, F, G, A and B.
    CHECK(automate(10, kMinor) == "101011010101");
    CHECK(automate(0, kChromatic) == "111111111111");
    // Differs from A minor only at the top, with A sharp in place of B. A root remembered from the
    // first part would give the first pattern again.
    CHECK(automate(3, kMinor) == "101011010110"); // D, not A again
}
