/*
 * Plays the Larkspur shell as a host would and judges it by its sound. A test sets controls
 * through CTestPlugIn, renders notes with PlayNotes and measures the result as pitch, level, peak
 * or sample difference. The plug-in keeps its state between PlayNotes calls, so a change made
 * between two calls falls under notes that still sound; note times count from the start of the
 * call. Where two runs are compared, the random generator is seeded alike if chance would
 * otherwise make them differ. WithChunks serves the test of saved settings, which builds settings
 * byte by byte.
 */
#include "../History.h"
#include "instruments/larkspur/LarkspurParams.h"
#include "instruments/larkspur/LarkspurSettings.h"
#include "platform/Random.h"
#include <cstring>
#include <tuple>
#include <doctest/doctest.h>
#include <numeric>

using namespace Larkspur;

CPlugInShell* NewInstanceCLarkspurShell();

TEST_CASE("Larkspur: every oscillator is in tune, at any sample rate and block length")
{
    for (float fFs : { 44100.0f, 96000.0f })
        for (int iType = 0; iType < 4; ++iType)
            for (float fMix : { 0.0f, 1.0f }) {
                if (iType == 1 && fMix == 1.0f)
                    continue; // its second oscillator is meant to be elsewhere
                CTestPlugIn plugIn(NewInstanceCLarkspurShell(), 6, fFs);
                // CtrlSetValue takes a float even for menus, so the type index is converted.
                plugIn->CtrlSetValue(kOscType, float(iType));
                plugIn->CtrlSetValue(kOscMix, fMix);
                plugIn->CtrlSetValue(kTune, 20.0f);
                // Key 57 is 220 Hz, twelve semitones below 440 Hz at key 69. Odd types are
                // rendered in blocks of 512 samples and even ones in blocks of 100, so both
                // lengths occur without another loop.
                const TSound out = PlayNotes(plugIn, { { 0.0, 1.5, 57 } }, 1.0, iType % 2 ? 512 : 100);
                CAPTURE(fFs);
                CAPTURE(iType);
                CAPTURE(fMix);
                // The 20 set on kTune must come out as 20 cents. Approx scales its tolerance by
                // one plus the larger value, so 0.05 allows about 0.05 * 21, or roughly one cent.
                CHECK(CentsOff(out[0], 0.5, 220.0, double(fFs)) == doctest::Approx(20.0).epsilon(0.05));
            }
}

TEST_CASE("Larkspur: two waveforms and the sine add up, however short the attack is")
{
    constexpr float kAnalog = 0.0f, kSync = 1.0f, kFM = 3.0f, kTriangle = 0.0f, kSaw = 1.0f, kPulse = 2.0f;
    // The first entry spells out std::tuple because the element type is deduced from it alone; the
    // plain braces behind it are converted to that type.
    for (const auto& [fType, fFirst, fSecond] : { std::tuple(kAnalog, kSaw, kPulse),
                                                  { kAnalog, kPulse, kSaw },
                                                  { kAnalog, kSaw, kTriangle },
                                                  { kSync, kPulse, kPulse },
                                                  { kFM, kSaw, kSaw } })
        for (const auto& [fMix, fSine] : { std::pair(0.3f, 0.0f), { 0.6f, 0.0f }, { 0.3f, 0.5f }, { 0.6f, 0.8f } }) {
            CAPTURE(fType);
            CAPTURE(fFirst);
            CAPTURE(fMix);
            CAPTURE(fSine);
            // Returns the level of the 220 Hz partial in the second quarter of a second. The 12000
            // samples at 48 kHz hold exactly 55 periods, and they start long after the attack, so
            // only the steady part of the note counts.
            const auto fundamental = [=](float fAttack) { // dB
                CTestPlugIn plugIn(NewInstanceCLarkspurShell(), 6);
                for (auto [i, f] : { std::pair(int(kOscType), fType),
                                     { kAnalogWave1, fFirst },
                                     { kAnalogWave2, fSecond },
                                     { kSyncWave1, fFirst },
                                     { kSyncWave2, fSecond },
                                     { kSyncAmount, 0.0f },
                                     { kFMIntensity, 0.0f },
                                     { kOscMix, fMix },
                                     { kSine, fSine },
                                     { kAmpAttack, fAttack } })
                    plugIn->CtrlSetValue(i, f);
                const TSound out = PlayNotes(plugIn, { { 0.0, 0.5, 57 } }, 0.5);
                return 20.0 * std::log10(std::abs(Partial(out[0].data() + 12000, 12000, 220.0 / 48000.0)));
            };
            // Partials of the same frequency add up according to their phases. If the attack time
            // changed how the oscillators and the sine stand to each other, part of the
            // fundamental would cancel and the two levels would move apart by more than this 1 dB.
            CHECK(std::abs(fundamental(0.0f) - fundamental(5.0f)) < 1.0);
        }
}

TEST_CASE("Larkspur: with the shortest attack a note is there at once")
{
    constexpr float kTriangle = 0.0f, kSaw = 1.0f, kPulse = 2.0f, kNoise = 3.0f;
    for (const auto& [fFirst, fWidth, fMix, fSine] : { std::tuple(kSaw, 50.0f, 0.0f, 0.9f),
                                                       { kPulse, 50.0f, 0.0f, 0.9f },
                                                       { kPulse, 10.0f, 0.0f, 0.1f },
                                                       { kNoise, 50.0f, 0.5f, 0.0f } }) {
        CAPTURE(fFirst);
        CAPTURE(fWidth);
        // One of the cases uses noise, and a fixed seed makes its first millisecond the same on
        // every run.
        SeedPlatformRandom32(1);
        CTestPlugIn plugIn(NewInstanceCLarkspurShell(), 6, 48000.0f);
        for (auto [i, f] : { std::pair(int(kAnalogWave1), fFirst),
                             { kAnalogWidth1, fWidth },
                             { kAnalogWave2, kTriangle },
                             { kOscMix, fMix },
                             { kSine, fSine },
                             { kAmpAttack, 0.0f } })
            plugIn->CtrlSetValue(i, f);
        // Key 33 is 55 Hz, with a period of about 873 samples at 48 kHz. The low note makes the
        // check below strict.
        const TSound out = PlayNotes(plugIn, { { 0.0, 0.5, 33 } }, 0.5);
        // 48 samples are 1 ms, about an eighteenth of the period. A sine that started at zero
        // would have reached only about 0.34 of its peak by then, so 0.7 demands a start near the
        // top of the wave as well as a fast envelope.
        CHECK(Peak(out[0], 0, 48) > 0.7f * Peak(out[0]));
    }
}

TEST_CASE("Larkspur: stacked voices with sync are as loud with the shortest attack as with others")
{
    for (const float fUnison : { 1.0f, 4.0f }) { // 2 and 4 voices
        CAPTURE(fUnison);
        // Measures the energy of ten notes played in turn on one plug-in. Detuned voices may meet
        // in other phases for each note, and the sum evens out such differences before the two
        // attacks are compared.
        const auto level = [=](float fAttack) { // dB
            SeedPlatformRandom32(1);
            CTestPlugIn plugIn(NewInstanceCLarkspurShell(), 6);
            for (auto [i, f] : { std::pair(int(kOscType), 1.0f),
                                 { kOscMix, 1.0f },
                                 { kPolyphony, 1.0f },
                                 { kUnison, fUnison },
                                 { kVoiceDetune, 0.1f },
                                 { kAmpAttack, fAttack } })
                plugIn->CtrlSetValue(i, f);
            double dSum = 0.0;
            for (int i = 0; i < 10; ++i) {
                const std::vector<float> v = PlayNotes(plugIn, { { 0.0, 0.2, 45 } }, 0.3)[0];
                // The running sum is passed in as the initial value, so the squares of all ten
                // notes add up. This is energy, hence the factor 10 rather than 20 in the decibels
                // below.
                dSum = std::inner_product(v.begin(), v.end(), v.begin(), dSum);
            }
            return 10.0 * std::log10(dSum);
        };
        CHECK(std::abs(level(0.0f) - level(5.0f)) < 2.0);
    }
}

TEST_CASE("Larkspur: a glide begins at the last note and an autobend at its depth; both end at the note")
{
    // The last member has a default, so a case names its voice setting only where it differs from
    // 8. Here 1 stands for mono and 0 for legato.
    const struct
    {
        char m_aWhat[40];
        float m_fType, m_fDepth;
        int m_iKey;
        double m_dStart; // semitones away from the note
        float m_fVoices = 8.0f;
    } aCases[] = { { "up from the last note", 0.0f, 0.0f, 69, -12.0 },
                   { "mono: up from the last note", 0.0f, 0.0f, 69, -12.0, 1.0f },
                   { "legato: not after a gap", 0.0f, 0.0f, 69, 0.0, 0.0f },
                   { "down from above", 1.0f, 12.0f, 69, 12.0 },
                   { "up from below", 1.0f, -12.0f, 69, -12.0 } };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        CTestPlugIn plugIn(NewInstanceCLarkspurShell(), 6, 48000.0f);
        // With kFMIntensity at 0 this type gives a plain wave that crosses zero upwards once per
        // period. The counting below depends on that, as more partials could add crossings.
        for (auto [i, f] : { std::pair(kOscType, 3.0f),
                             { kPolyphony, c.m_fVoices },
                             { kFMIntensity, 0.0f },
                             { kGlideOn, 1.0f },
                             { kGlideTime, 400.0f },
                             { kGlideType, c.m_fType },
                             { kAutobend, c.m_fDepth },
                             { kAmpAttack, 0.0f } })
            plugIn->CtrlSetValue(i, f);
        const TSound out = PlayNotes(plugIn, { { 0.0, 0.1, 57 }, { 0.5, 2.0, c.m_iKey } }, 2.4);
        // Upward crossings per second are the average frequency of the window. The window has to
        // begin after the first sample, because each step also looks at the sample before.
        const auto crossings = [&](double dFrom, double dTo) { // of zero, upwards
            int n = 0;
            for (long i = long(dFrom * 48000.0); i < long(dTo * 48000.0); ++i)
                n += out[0][size_t(i - 1)] < 0.0f && out[0][size_t(i)] >= 0.0f;
            return double(n) / (dTo - dFrom);
        };
        // 90 % of the way in the time: an eighth of it in the first 50 ms, on average
        const double dEarly = 12.0 * std::log2(crossings(0.505, 0.555) / 440.0);
        // An exponential approach that covers 90 % in 400 ms is on average still 0.87 of the
        // distance away during its first 50 ms, or about 10.4 of 12 semitones. Near 240 Hz such a
        // window holds only about 12 crossings, and one more or less shifts the result by some 1.4
        // semitones, hence the wide tolerance of 2.
        CHECK(std::abs(dEarly - 0.87 * c.m_dStart) < 2.0);
        // This is 1.5 s after the second note began, almost four glide times, so what is left of
        // the glide must be inaudible.
        CHECK(std::abs(CentsOff(out[0], 2.0, 440.0, 48000.0)) < 3.0);
    }
}

TEST_CASE("Larkspur: no note hangs, whatever comes while it is held")
{
    // One plug-in goes through all the combinations, so a voice left over from one of them would
    // also show up in the next.
    CTestPlugIn plugIn(NewInstanceCLarkspurShell(), 6, 48000.0f);
    for (float fVoices : { 0.0f, 1.0f, 2.0f, 16.0f })
        for (float fUnison : { 0.0f, 8.0f }) {
            CAPTURE(fVoices);
            CAPTURE(fUnison);
            plugIn->CtrlSetValue(kPolyphony, fVoices);
            plugIn->CtrlSetValue(kUnison, fUnison);
            // Key 60 is struck again at 0.1 while its first note is still held, and that second
            // note already ends at 0.2. The other ends all lie behind this call's 0.25 s, so every
            // setting starts the next step with keys down.
            PlayNotes(plugIn,
                      { { 0.0, 0.3, 60 }, { 0.05, 0.3, 64 }, { 0.1, 0.1, 60 }, { 0.1, 0.4, 67 }, { 0.15, 0.4, 71 } },
                      0.25);
            CHECK(plugIn->GetNumUsedVoices() > 0);
            // The type changes under the held notes. The remainder by 4 keeps it in the range from
            // 0 to 3; 16 voices, for example, give type 0.
            plugIn->CtrlSetValue(kOscType, std::fmod(fVoices, 4.0f));
            // Negative starts stand for notes begun in the call before, so only their ends happen
            // here: the first at -0.25 + 0.3 = 0.05 s, the last at 0.3 s. That leaves 1.2 s for
            // the releases before no voice may be in use.
            PlayNotes(plugIn, { { -0.25, 0.3, 60 }, { -0.2, 0.3, 64 }, { -0.15, 0.4, 67 }, { -0.1, 0.4, 71 } }, 1.5);
            CHECK(plugIn->GetNumUsedVoices() == 0);
        }
}

// A setting with other chunks behind its values
static std::vector<char> WithChunks(CPlugInShell& plugIn,
                                    std::vector<std::pair<uint32_t, std::vector<int32_t>>> vChunks,
                                    std::vector<std::pair<long, float>> vValues = {}, uint32_t uCount = 904)
{
    // A setting is a header of 24 bytes, then one float per value, then the chunks. Starting from
    // a real one of this plug-in keeps the other header fields and the values that aren't
    // replaced.
    std::vector<char> v = SettingOf(plugIn);
    for (auto [i, f] : vValues)
        std::memcpy(v.data() + 24 + 4 * i, &f, 4);
    // This cuts off the chunks that the plug-in wrote itself and, with a smaller uCount, the last
    // values too. It has to come after the values are replaced and before chunks are appended.
    v.resize(24 + 4 * uCount);
    for (auto const& [uTag, vBody] : vChunks) {
        // The size in a chunk's head includes the head's own 8 bytes, so a body of one number
        // gives 12 and an empty body gives 8.
        const uint32_t aHead[] = { uTag, uint32_t(8 + 4 * vBody.size()) };
        v.insert(v.end(), reinterpret_cast<char const*>(aHead), reinterpret_cast<char const*>(aHead + 2));
        v.insert(v.end(), reinterpret_cast<char const*>(vBody.data()),
                 reinterpret_cast<char const*>(vBody.data() + vBody.size()));
    }
    // Size and count must match what was built, so the header is written back last, when the final
    // length is known.
    tSetHeader header = ReadSetHeader(v.data());
    header.size = uint32_t(v.size());
    header.count = uCount;
    std::memcpy(v.data(), &header, sizeof header);
    return v;
}

TEST_CASE("Larkspur: settings of this and of older versions")
{
    constexpr uint32_t kMarker = 0x58585846, kLegacy = 0x56313161, kOrder = 0x574D5031, kOther = 0x58585841;
    CTestPlugIn plugIn(NewInstanceCLarkspurShell(), 6, 48000.0f);
    // SetSettings reports success as 0, which becomes true here.
    const auto load = [&](std::vector<char> const& v) {
        return plugIn->SetSettings(v.data(), long(v.size()), 0, nullptr) == 0;
    };
    // 24 bytes of header, 904 values of 4 bytes and an empty chunk of 8 bytes make 3648.
    CHECK(plugIn->GetSettings(nullptr, nullptr) == 3648);
    plugIn->CtrlSetValue(kReversed, 1.0f);
    // Turning kReversed on adds 12 bytes, which is a chunk head and one number.
    CHECK(plugIn->GetSettings(nullptr, nullptr) == 3660);
    // kReversed was on when this setting was taken, yet it comes back off, because the kOrder
    // chunk that carries it is left out. The load after this one adds that chunk with -1 and turns
    // it on again.
    CHECK(load(WithChunks(*plugIn, { { kMarker, {} } })));
    CHECK(plugIn->CtrlValue(kReversed) == 0.0f);
    CHECK(load(WithChunks(*plugIn, { { kMarker, {} }, { kOrder, { -1 } } })));
    CHECK(plugIn->CtrlValue(kReversed) == 1.0f);

    // Values with no chunk behind them are refused, and so is kOther, whether alone or behind
    // kMarker. In front of kLegacy the same kOther is accepted further down.
    CHECK_FALSE(load(WithChunks(*plugIn, {})));
    CHECK_FALSE(load(WithChunks(*plugIn, { { kOther, {} } })));
    CHECK_FALSE(load(WithChunks(*plugIn, { { kMarker, {} }, { kOther, {} } })));

    plugIn->CtrlSetValue(kCutoff, 0.1f); // what a short one doesn't know gets its default
    plugIn->CtrlSetValue(kAmpDecay, 500.0f);
    // With 600 values the setting ends before kAmpDecay but after kCutoff. So the cutoff of 0.1
    // survives, while the decay of 500 must not stay as it was and falls back to its default of
    // 100.
    CHECK(load(WithChunks(*plugIn, { { kMarker, {} } }, {}, 600)));
    CHECK(plugIn->CtrlValue(kCutoff) == doctest::Approx(0.1f));
    CHECK(plugIn->CtrlValue(kAmpDecay) == doctest::Approx(100.0f).epsilon(0.05));

    for (float fUnison : { 0.0f, 4.0f }) { // the first version
        // kLegacy makes the values be converted as they are loaded. Some checks below therefore
        // expect other numbers or other controls than the ones written here: the value at index
        // 213 arrives as kGlideTime, and the wave of kLfoWave also arrives in kVibWave.
        CHECK(load(WithChunks(*plugIn, { { kOther, {} }, { kLegacy, {} } },
                              { { kUnison, fUnison },
                                { kGlideOn, 1.0f },
                                { kGlideType, 0.0f },
                                { kGlideMode, 0.0f },
                                { 213, 250.0f },
                                { kLfoWave, 3.0f },
                                { kAmpAttack, 0.1f },
                                { kLfoVia, 0.0f } })));
        // Spread and detune depend on whether unison was on: 0 gives 0 and 0.05, while 4 gives 1
        // and 0.22.
        CHECK(plugIn->CtrlValue(kSpread) == (fUnison > 0.0f ? 1.0f : 0.0f));
        CHECK(plugIn->CtrlValue(kVoiceDetune) == doctest::Approx(fUnison > 0.0f ? 0.22f : 0.05f));
        CHECK(plugIn->CtrlValue(kGlideMode) == 2.0f);
        CHECK(plugIn->CtrlValue(kGlideTime) == doctest::Approx(250.0f).epsilon(0.02));
        CHECK(plugIn->CtrlValue(kVibWave) == 3.0f);
        CHECK(plugIn->CtrlValue(kAmpAttack) == doctest::Approx(0.4f).epsilon(0.1));
        CHECK(plugIn->CtrlValue(kLfoViaAmount) == 0.0f);
    }
}

TEST_CASE("Larkspur: bends, wheel and pressure reach their notes")
{
    // The event is stamped with the current position, so it takes effect at the start of the next
    // block that is rendered. The low four bits of the status are the channel.
    const auto send = [](CTestPlugIn& plugIn, int iStatus, int iData1, int iData2) {
        CMidiEvent<ZeroExtension> event(plugIn.m_lPosition, uint8_t(iStatus), iData1, iData2);
        plugIn->MidiEvent(&event);
    };
    // Plays a plain tone at full sustain, so that pitch and level can be read long after the
    // attack. The extra settings come last and can override the basic ones.
    struct CSine : CTestPlugIn
    {
        explicit CSine(std::vector<std::pair<long, float>> const& vMore)
            : CTestPlugIn(NewInstanceCLarkspurShell(), 6, 48000.0f)
        {
            for (auto [i, f] : { std::pair(long(kOscType), 3.0f), { kFMIntensity, 0.0f }, { kAmpSustain, 1.0f } })
                (*this)->CtrlSetValue(i, f);
            for (auto [i, f] : vMore)
                (*this)->CtrlSetValue(i, f);
        }
    };

    CSine all({ { kBendRange, 12.0f } });
    // Two data bytes of 127 make 16383, the upper end of the bend with its centre at 8192. With a
    // range of 12 semitones key 57 therefore sounds at 440 Hz instead of 220 Hz.
    send(all, 0xE0, 127, 127);
    CHECK(std::abs(CentsOff(PlayNotes(all, { { 0.0, 2.0, 57 } }, 1.5)[0], 1.0, 440.0, 48000.0)) < 2.0);

    // A channel for each note: the second one is bent alone, by a quarter of 48 semitones
    CSine mono({ { kMonoMode, 0.0f } });
    mono.Note(0, 57, 100, 1);
    mono.Note(0, 57, 100, 2);
    // The data bytes make 80 * 128 = 10240, which is 2048 above the centre and so a quarter of the
    // way up. A quarter of 48 semitones is one octave, so the note on channel 2 goes to 440 Hz and
    // the one on channel 1 must stay at 220 Hz.
    send(mono, 0xE2, 0, 80);
    const TSound out = PlayNotes(mono, {}, 1.5);
    CHECK(std::abs(CentsOff(out[0], 1.0, 220.0, 48000.0)) < 2.0);
    CHECK(std::abs(CentsOff(out[0], 1.0, 440.0, 48000.0)) < 2.0);

    // Darker and brighter: what the controllers add to the cutoff
    for (auto [iStatus, iController, iTo, iAmount] : { std::tuple(0xB0, 1, kWheelTo, kWheelAmount),
                                                       { 0xB0, 4, kControlXTo, kControlXAmount },
                                                       { 0xD0, 127, kPressureTo, kPressureAmount } }) {
        CAPTURE(iTo);
        double ad[2];
        for (int i = 0; i < 2; ++i) {
            CSine p({ { kCutoff, 0.1f }, { iTo, 2.0f }, { iAmount, 0.8f } });
            p.Note(0, 69, 100);
            // The note is already sounding when the controller arrives, so the change has to reach
            // a running voice and not just the next note.
            p.Run(512);
            // The first round is the reference without a controller. Channel pressure has a single
            // data byte, which is why its entry carries 127 where the others have a controller
            // number.
            if (i == 1)
                send(p, iStatus, iController, 127);
            ad[i] = Peak(PlayNotes(p, {}, 1.0)[0]);
        }
        CHECK(ad[1] > 10.0 * ad[0]);
    }
}

TEST_CASE("Larkspur: after a jump of the song, or with another rate, the synced vibrato goes on as the song has it")
{
    // Returns the pitch, in semitones from 440 Hz, in several short windows after the jump. fRate
    // applies only before the jump; from there on all runs share the rate 0.5 and the same place
    // in the song, so they should give the same curve.
    const auto pitches = [](double dBefore, float fRate) {
        CTestPlugIn plugIn(NewInstanceCLarkspurShell(), 6, 48000.0f);
        for (auto [i, f] : { std::pair(int(kOscType), 3.0f),
                             { int(kFMIntensity), 0.0f },
                             { int(kVibSync), 1.0f },
                             { int(kVibRate), fRate },
                             { int(kVibViaAmount), 0.0f },
                             { int(kVibratoDepth), 1.0f },
                             { int(kAmpAttack), 0.0f } })
            plugIn->CtrlSetValue(i, f);
        plugIn.m_Transport.Play();
        PlayNotes(plugIn, { { 0.0, 9.0, 69 } }, dBefore);
        plugIn->CtrlSetValue(kVibRate, 0.5f);
        plugIn.m_Transport.JumpTo(6.5); // a quarter of the vibrato's period away
        const TSound out = PlayNotes(plugIn, {}, 0.5);
        std::vector<double> v;
        for (double d = 0.05; d < 0.2; d += 0.05) {
            int n = 0;
            double dFirst = 0.0, dLast = 0.0;
            for (long i = long(d * 48000.0); i < long((d + 0.04) * 48000.0); ++i)
                if (out[0][size_t(i - 1)] < 0.0f && out[0][size_t(i)] >= 0.0f) {
                    // Places the crossing between the two samples by a straight line. With -0.1
                    // followed by 0.3 it lies 0.75 of a sample before i. Whole samples would be
                    // too coarse for a vibrato of one semitone, as a period at 440 Hz has only
                    // about 109 of them.
                    dLast = double(i) - double(out[0][size_t(i)]) / double(out[0][size_t(i)] - out[0][size_t(i - 1)]);
                    if (n++ == 0)
                        dFirst = dLast;
                }
            // n crossings enclose n - 1 periods. A window of 40 ms holds about 17 periods at this
            // pitch, so there are enough crossings to divide by their distance.
            v.push_back(12.0 * std::log2(48000.0 * (n - 1) / (dLast - dFirst) / 440.0));
        }
        return v;
    };
    // At 120 beats per minute 3.25 s are 6.5 beats, so in this run the jump would lead to where
    // the song already is. The runs compared with it arrive from another place or with another
    // rate.
    const std::vector<double> vExpected = pitches(3.25, 0.5f);
    for (const std::vector<double>& v : { pitches(1.5, 0.5f), pitches(3.25, 0.25f) })
        for (size_t i = 0; i < v.size(); ++i)
            CHECK(v[i] == doctest::Approx(vExpected[i]).epsilon(0.1));
    // The reference itself has to move, or a vibrato that stands still would pass the comparison.
    CHECK(std::abs(vExpected[0] - vExpected.back()) > 0.05);
}

TEST_CASE("Larkspur: the vibrato stays within its depth where the song jumps to the end of a wave")
{
    CTestPlugIn plugIn(NewInstanceCLarkspurShell(), 6, 48000.0f);
    for (auto [i, f] : { std::pair(int(kOscType), 3.0f),
                         { int(kFMIntensity), 0.0f },
                         { int(kVibWave), -1.0f }, // a falling saw
                         { int(kVibSync), 1.0f },
                         { int(kVibRate), 0.25f },
                         { int(kVibViaAmount), 0.0f },
                         { int(kVibratoDepth), 12.0f } })
        plugIn->CtrlSetValue(i, f);
    plugIn.m_Transport.Play();
    PlayNotes(plugIn, { { 0.0, 9.0, 69 } }, 1.55); // near the top
    plugIn.m_Transport.JumpTo(6.99);
    const std::vector<float> v = PlayNotes(plugIn, {}, 0.1)[0];
    size_t uShortest = v.size(), uLast = 0;
    // Finds the shortest distance between two changes of sign, which is half a cycle at the
    // highest pitch reached. The piece before the first change is left out, as it is cut off at
    // the start; uLast is 0 until then, which no real change can give because i begins at 1.
    for (size_t i = 1; i < v.size(); ++i)
        if ((v[i - 1] < 0.0f) != (v[i] < 0.0f)) {
            if (uLast > 0)
                uShortest = std::min(uShortest, i - uLast);
            uLast = i;
        }
    // An octave above key 69 is 880 Hz, where half a cycle lasts 27.3 samples. Counted in whole
    // samples that can come out as 27, and 26 leaves one more to spare. A vibrato that overshoots
    // its 12 semitones gives shorter distances.
    CHECK(uShortest >= 26); // half a cycle, an octave above the note
}

TEST_CASE("Larkspur: a synced LFO moves the filter without a click when its rate is turned")
{
    CTestPlugIn plugIn(NewInstanceCLarkspurShell(), 6, 48000.0f);
    for (auto [i, f] : { std::pair(int(kOscType), 3.0f),
                         { int(kFMIntensity), 0.0f },
                         { int(kLfoRate), 0.25f },
                         { int(kLfoViaAmount), 0.0f },
                         { int(kCutoff), 0.3f },
                         { int(kCutoffByEnv), 0.0f },
                         { int(kCutoffByLfo), 0.5f } })
        plugIn->CtrlSetValue(i, f);
    plugIn.m_Transport.Play();
    const TSound before = PlayNotes(plugIn, { { 0.0, 9.0, 45 } }, 3.2);
    plugIn->CtrlSetValue(kLfoRate, 0.375f);
    // The sound before the change sets the measure for what is normal. Its first second is
    // skipped, so that the sharp start of the note doesn't raise the limit.
    CHECK(LargestBend(PlayNotes(plugIn, {}, 0.2)[0]) < 2.0f * LargestBend(before[0], 48000));
}

TEST_CASE("Larkspur: a note on the beat stays in step with it when its synced LFO gets another rate")
{
    constexpr double kBeat = 60.0 / 117.0; // not on the grid on which notes begin
    constexpr long kBlock = 37;
    for (const auto& [dStart, fVoices] : { std::pair(0.0, 8.0f), { 4.0 * kBeat, 8.0f }, { 4.0 * kBeat, 1.0f } }) {
        CAPTURE(dStart);
        CAPTURE(fVoices); // with one, the note before fades first
        // Both runs end with the rate 0.125 and differ only in the rate of the first beat. If the
        // LFO takes its phase from the beat, that past leaves no trace; if it merely went on from
        // where the other rate had brought it, the filter would move differently.
        const auto play = [=](float fRate) {
            SeedPlatformRandom32(1);
            CTestPlugIn plugIn(NewInstanceCLarkspurShell(), 6, 48000.0f);
            for (auto [i, f] : { std::pair(int(kLfoRate), fRate),
                                 { kLfoViaAmount, 0.0f },
                                 { kCutoffByLfo, 0.5f },
                                 { kPolyphony, fVoices } })
                plugIn->CtrlSetValue(i, f);
            plugIn.m_Transport.SetTempo(117.0);
            plugIn.m_Transport.Play();
            // With a start on beat 4, the note from beat 3 ends just as the new one begins, which
            // forces a single voice to change over. With a start at 0 that earlier note lies
            // beyond the rendered time.
            PlayNotes(plugIn, { { 3.0 * kBeat, kBeat, 50 }, { dStart, 9.0, 57 } }, dStart + kBeat, kBlock);
            plugIn->CtrlSetValue(kLfoRate, 0.125f);
            // This stretch is not compared, so that the sound has time to settle after the change
            // of rate.
            PlayNotes(plugIn, {}, 0.1, kBlock);
            return PlayNotes(plugIn, {}, 0.5, kBlock);
        };
        const TSound sound = play(0.125f);
        CHECK(Difference(play(0.5f), sound) < 0.5f * Peak(sound));
    }
}

TEST_CASE("Larkspur: a filter that is modulated in its frequency rings no louder than one that isn't")
{
    // Negative modulation and a low sample rate are covered as well. At 8000 Hz keys 111 and 118,
    // about 4978 and 7459 Hz, even lie above half the sample rate.
    for (const auto& [fFM, fFs] : { std::pair(1.0f, 48000.0f), { -1.0f, 48000.0f }, { 1.0f, 8000.0f } })
        for (const int iKey : { 99, 111, 118 }) {
            CAPTURE(fFM);
            CAPTURE(fFs);
            CAPTURE(iKey);
            CTestPlugIn plugIn(NewInstanceCLarkspurShell(), 1, fFs);
            plugIn->CtrlSetValue(kFilterType, 3.0f); // 12 dB "Creamy"
            plugIn->CtrlSetValue(kResonance, 1.0f);
            plugIn->CtrlSetValue(kFilterFM, fFM);
            CHECK(Peak(PlayNotes(plugIn, { { 0.0, 0.5, iKey } }, 0.5)) < 12.0f);
        }
}

TEST_CASE("Larkspur: notes of stacked voices stay equally loud when a wavetable is chosen while one plays")
{
    SeedPlatformRandom32(1);
    CTestPlugIn plugIn(NewInstanceCLarkspurShell(), 6);
    // With a detune of 0 stacked voices keep for the whole note the phases they started with. If
    // choosing the table shifted some voices against others, notes on those voices would stay
    // louder or softer, and the loop below would find them.
    for (auto [i, f] : { std::pair(kOscType, 2.0f),
                         { kPolyphony, 8.0f },
                         { kUnison, 1.0f },
                         { kVoiceDetune, 0.0f },
                         { kAmpRelease, 20.0f } })
        plugIn->CtrlSetValue(i, f);
    // The note begins at 0.5 and is still held when the call ends at 0.6, so the table changes
    // under it. The next call contains only its end and a rest in which it fades.
    PlayNotes(plugIn, { { 0.5, 0.15, 48 } }, 0.6);
    plugIn->CtrlSetValue(kWavetables, 10000.0f); // the first one that came with it
    PlayNotes(plugIn, { { -0.1, 0.15, 48 } }, 1.0);
    float fLoudest = 0.0f, fSoftest = 1e9f;
    for (int i = 0; i < 8; ++i) { // each has voices of its own
        // The 7200 samples from 0.1 to 0.25 s lie inside the held part of the note, and 130.81 Hz
        // is key 48.
        const float f =
            std::abs(Partial(PlayNotes(plugIn, { { 0.0, 0.3, 48 } }, 0.8)[0].data() + 4800, 7200, 130.81 / 48000.0));
        fLoudest = std::max(fLoudest, f);
        fSoftest = std::min(fSoftest, f);
    }
    CHECK(fLoudest < 1.12f * fSoftest); // 1 dB
}

TEST_CASE("Larkspur: whatever is turned under a note that has come to rest is heard")
{
    const auto play = [](long lParam, float fValue) {
        SeedPlatformRandom32(1);
        CTestPlugIn plugIn(NewInstanceCLarkspurShell(), 6);
        plugIn->CtrlSetValue(kCutoff, 0.6f);
        PlayNotes(plugIn, { { 0.0, 9.0, 45 }, { 0.0, 9.0, 52 } }, 4.0, 64);
        // 0 means that nothing is turned, which gives the reference run. It goes through the same
        // calls with the same block length, so the two sounds can be compared sample by sample.
        if (lParam > 0)
            plugIn->CtrlSetValue(lParam, fValue);
        PlayNotes(plugIn, {}, 0.2, 64);
        return PlayNotes(plugIn, {}, 0.1, 64)[0];
    };
    const std::vector<float> vBefore = play(0, 0.0f);
    for (auto [lParam, fValue] : { std::pair(long(kAmpSustain), 0.2f),
                                   { kCutoff, 0.2f },
                                   { kCutoffByLfo, 1.0f },
                                   { kCutoffByEnv, 1.0f },
                                   { kKeyFollow, 1.0f },
                                   { kOscMix, 1.0f } }) {
        CAPTURE(lParam);
        const std::vector<float> vAfter = play(lParam, fValue);
        float fMost = 0.0f;
        for (size_t i = 0; i < vAfter.size(); ++i)
            fMost = std::max(fMost, std::abs(vAfter[i] - vBefore[i]));
        CHECK(fMost > 0.003f);
    }
}

// In tune with each other, oscillators and stacked voices are only as loud as they are together in phase
TEST_CASE("Larkspur: notes are as loud after anything as when the song has just been loaded")
{
    // Two sounds whose level depends on phases: stacked voices, and both oscillators mixed
    // equally. The histories below pair them with what was set before.
    const THistory::TChanges stack = { { kUnison, 1.0f } }, both = { { kOscMix, 0.5f } };
    // The list type is written out because nested braces alone give the compiler nothing to deduce
    // it from.
    for (const THistory& history :
         std::initializer_list<THistory>{ { "the song was stopped often", stack, {}, 200 },
                                          { "unison was off", stack, { { kUnison, 0.0f } } },
                                          { "it was monophonic", stack, { { kPolyphony, 1.0f } } },
                                          { "voices drifted apart", stack, { { kVoiceDetune, 0.5f } } },
                                          { "notes began hard", both, { { kAmpAttack, 0.1f } } },
                                          { "only the first oscillator played", both, { { kOscMix, 0.0f } } },
                                          { "only the second one did", both, { { kOscMix, 1.0f } } },
                                          { "the first one was noise", both, { { kAnalogWave1, 3.0f } } },
                                          { "it was another type", both, { { kOscType, 1.0f } } },
                                          { "the sine was off", { { kSine, 1.0f } }, { { kSine, 0.0f } } } }) {
        CAPTURE(history.m_aWhat);
        CHECK(LevelChange(NewInstanceCLarkspurShell, history) < 1.2);
    }
}

TEST_CASE("Larkspur: with FM a note is filtered as the one before")
{
    CTestPlugIn plugIn(NewInstanceCLarkspurShell(), 6);
    for (auto [i, f] : { std::pair(kOscType, 3.0f), { kFilterType, 7.0f }, { kFilterFM, -0.5f }, { kCutoff, 0.5f } })
        plugIn->CtrlSetValue(i, f);
    // The note lasts 0.3 s of the 0.8 s, so it can die away before the next one. What differs
    // between two levels is then what the filter kept from earlier notes, not a tail ringing into
    // the measurement.
    const auto level = [&] { return Peak(PlayNotes(plugIn, { { 0.0, 0.3, 48 } }, 0.8)); };
    const float fFirst = level();
    for (int i = 0; i < 24; ++i) // each voice three times
        CHECK(level() == doctest::Approx(fFirst).epsilon(0.02));
}

TEST_CASE("Larkspur: controllers act as the player has them, not as an older sound or older voices did")
{
    const auto control = [](CTestPlugIn& plugIn, int iStatus, int iController, int iValue) {
        CMidiEvent<ZeroExtension> event(plugIn.m_lPosition, uint8_t(iStatus), iController, iValue);
        plugIn->MidiEvent(&event);
    };
    // A slide that was up stays in no voice when another controller takes its place
    CTestPlugIn mono(NewInstanceCLarkspurShell(), 6);
    for (auto [i, f] : { std::pair(kMonoMode, 0.0f),
                         { kControlX, 74.0f },
                         { kControlXTo, 2.0f },
                         { kControlXAmount, 0.8f },
                         { kCutoff, 0.2f } })
        mono->CtrlSetValue(i, f);
    // Plays one note on channel 1 and returns its peak after the first 0.1 s. A velocity of 0 ends
    // it, and the half second behind lets its voice become free.
    const auto note = [&] {
        mono.Note(mono.m_lPosition, 48, 100, 1);
        const float fLevel = Peak(PlayNotes(mono, {}, 0.3)[0], 4800);
        mono.Note(mono.m_lPosition, 48, 0, 1);
        PlayNotes(mono, {}, 0.5);
        return fLevel;
    };
    const float fDark = note();
    // 0xB1 is a controller on channel 1, where the notes are played. It is sent while no key is
    // held, so voices that start later have to pick it up.
    control(mono, 0xB1, 74, 127);
    for (int i = 0; i < 8; ++i) // in every voice
        CHECK(note() > 3.0f * fDark);
    control(mono, 0xB1, 74, 0);
    // Controller 4 has not been sent, so the notes must be as dark as the first one. A voice that
    // kept the 127 from before would be bright.
    mono->CtrlSetValue(kControlX, 4.0f);
    for (int i = 0; i < 8; ++i)
        CHECK(note() < 1.1f * fDark);

    // New voices leave the brightness where it is, until a reset
    CTestPlugIn plugIn(NewInstanceCLarkspurShell(), 6);
    const auto level = [&] { return Peak(PlayNotes(plugIn, { { 0.0, 9.0, 48 } }, 0.3)[0], 4800); };
    control(plugIn, 0xB0, 74, 0);
    const float fClosed = level();
    plugIn->CtrlSetValue(kUnison, 1.0f);
    PlayNotes(plugIn, {}, 0.1);
    // Two stacked voices can at most double the level, so a factor of 3 lets them through but not
    // a filter that has opened.
    CHECK(level() < 3.0f * fClosed);
    plugIn->Reset();
    CHECK(level() > 10.0f * fClosed);
}

TEST_CASE("Larkspur: the chord that begins with a new sound has its attack")
{
    for (auto [lParam, fValue] :
         { std::pair(long(kAnalogWave1), 2.0f), { kFilterType, 3.0f }, { kOscType, 3.0f }, { kFXOn, 1.0f } }) {
        CAPTURE(lParam);
        CTestPlugIn plugIn(NewInstanceCLarkspurShell(), 6, 48000.0f, 1024);
        // Without sustain a note consists of its attack and a short decay. If a fade covered the
        // beginning, nothing loud would follow to hide it.
        for (auto [i, f] : { std::pair(kAmpAttack, 0.0f), { kAmpDecay, 50.0f }, { kAmpSustain, 0.0f } })
            plugIn->CtrlSetValue(i, f);
        const auto chord = [&](double dSeconds, size_t uFrom = 0) {
            const double dLength = 0.8 * dSeconds;
            return Peak(PlayNotes(plugIn, { { 0.0, dLength, 48 }, { 0.0, dLength, 55 } }, dSeconds, 1024)[0], uFrom);
        };
        const float fOld = plugIn->CtrlValue(lParam);
        // This short chord still rings when the sound is changed right after it, which makes the
        // change need a fade.
        chord(0.05);
        plugIn->CtrlSetValue(lParam, fValue);
        // The first block fades out, the next one in
        const float fWhileOneRings = chord(0.5, 1024), fBehind = chord(0.5);
        CHECK(fWhileOneRings > 0.3f * fBehind);
        plugIn->CtrlSetValue(lParam, fOld);
        // Plays the old sound and lets it fall silent, so the same change now happens in a rest
        // and must leave nearly the full attack.
        chord(0.5);
        plugIn->CtrlSetValue(lParam, fValue);
        CHECK(chord(0.5) > 0.7f * fBehind); // after a rest nothing fades out
    }
}

TEST_CASE("Larkspur: an oscillator that is turned up under a chord joins it as one that has played all along")
{
    const std::pair<long, float> aCases[] = { { kSine, 1.0f }, { kOscMix, 0.5f }, { kOscType, 0.0f } };
    for (auto [lParam, fValue] : aCases) {
        CAPTURE(lParam);
        std::vector<double> avLevels[2];
        for (const bool bLate : { false, true }) {
            SeedPlatformRandom32(1);
            CTestPlugIn plugIn(NewInstanceCLarkspurShell(), 6);
            plugIn->CtrlSetValue(kFilterOn, 0.0f);
            if (lParam == kOscType) // from Sync, with both oscillators
                for (auto [i, f] : { std::pair(kOscMix, 0.5f), { kOscType, 1.0f } })
                    plugIn->CtrlSetValue(i, f);
            // The early run has the oscillator from the beginning, the late one gets it only under
            // the chord. The same setting further down changes nothing for the early run, so both
            // run through the same steps.
            if (!bLate)
                plugIn->CtrlSetValue(lParam, fValue);
            // An earlier note gives the voices a past, so the chord doesn't start on untouched
            // oscillators.
            PlayNotes(plugIn, { { 0.0, 0.31, 50 } }, 0.5);
            PlayNotes(plugIn, { { 0.0, 9.0, 48 }, { 0.0, 9.0, 55 }, { 0.0, 9.0, 64 } }, 0.77);
            plugIn->CtrlSetValue(lParam, fValue);
            PlayNotes(plugIn, {}, 0.5);
            const std::vector<float> v = PlayNotes(plugIn, {}, 0.5)[0];
            // One level per key of the chord, in the same order for both runs. An oscillator that
            // joined in another phase would add to or cancel the partial of its note and so change
            // its level.
            for (int iKey : { 48, 55, 64 })
                avLevels[bLate].push_back(
                    std::abs(Partial(v.data(), 24000, 440.0 * std::exp2((iKey - 69) / 12.0) / 48000.0)));
        }
        for (size_t i = 0; i < 3; ++i)
            CHECK(avLevels[1][i] == doctest::Approx(avLevels[0][i]).epsilon(0.06));
    }
}

TEST_CASE("Larkspur: lines in menus can't be chosen, and every target can, whatever comes first")
{
    CTestPlugIn plugIn(NewInstanceCLarkspurShell(), 6);
    for (long l = 0; l <= plugIn->CtrlGetRange(kFilterType); ++l) {
        // The text is read at the position the control really took, not at l. A line, shown as
        // "-", must have led to some other entry.
        plugIn->CtrlSetFaderPosition(kFilterType, l, kSourceUser);
        char acText[64] = "";
        plugIn->CtrlGetValueString(kFilterType, acText, sizeof acText, plugIn->CtrlGetFaderPosition(kFilterType));
        // Comparing with a std::string compares the characters; two plain char pointers would only
        // be compared as addresses.
        CHECK(acText != std::string("-"));
    }
    constexpr float kVariation = float(TLarkspurSettings::kToVariation), kFM = 3.0f;
    for (long l : { kVelocityTo, kWheelTo, kPressureTo, kControlXTo }) {
        plugIn->CtrlSetValue(kOscType, 0.0f);
        // The target is set while another oscillator type is active. It must be accepted there and
        // still be in place when FM is chosen.
        plugIn->CtrlSetValue(l, kVariation);
        plugIn->CtrlSetValue(kOscType, kFM);
        CHECK(plugIn->CtrlValue(l) == kVariation);
    }
}

TEST_CASE("Larkspur: what a song sends together with the effect's type is that type's, in either order")
{
    for (bool bTypeFirst : { true, false }) {
        CAPTURE(bTypeFirst);
        CTestPlugIn plugIn(NewInstanceCLarkspurShell(), 6);
        for (auto [i, f] : { std::pair(kFXOn, 1.0f), { kFXIntensity, 0.6f }, { kFXRate, 1.0f } })
            plugIn->CtrlSetValue(i, f);
        PlayNotes(plugIn, {}, 0.1);
        const auto automate = [&](long i, long l) { plugIn->CtrlSetFaderPosition(i, l, kSourceAutomation); };
        const float fRate = plugIn->CtrlValue(kFXRate);
        if (bTypeFirst)
            automate(kFXType, 1);
        automate(kFXIntensity, 10);
        // Of two changes that come together the later one counts, so 20 is expected below.
        automate(kFXIntensity, 20);
        automate(kFXRate, 90);
        if (!bTypeFirst)
            automate(kFXType, 1);
        // Rendering a little with no notes ends the group of changes that belong together. What
        // follows counts as sent later.
        PlayNotes(plugIn, {}, 0.1);
        CHECK(plugIn->CtrlGetFaderPosition(kFXIntensity) == 20);
        CHECK(plugIn->CtrlGetFaderPosition(kFXRate) == 90);
        // The first type must have kept its own intensity and rate; what was sent along with the
        // other type must not have leaked into it.
        automate(kFXType, 0);
        PlayNotes(plugIn, {}, 0.1);
        CHECK(plugIn->CtrlValue(kFXIntensity) == doctest::Approx(0.6f));
        CHECK(plugIn->CtrlValue(kFXRate) == fRate);
        automate(kFXType, 1); // and back, by itself
        CHECK(plugIn->CtrlGetFaderPosition(kFXIntensity) == 20);

        automate(kFXIntensity, 30);
        // Position 9 is refused, so the 30 sent just before belongs to the type that was already
        // active. Going to type 0 and back shows that it was stored there.
        automate(kFXType, 9); // beyond the menu, so it stays
        PlayNotes(plugIn, {}, 0.1);
        for (long lType : { 0, 1 })
            automate(kFXType, lType);
        CHECK(plugIn->CtrlGetFaderPosition(kFXIntensity) == 30);
    }
}

TEST_CASE("Larkspur: a song reaches what an oscillator has before its type comes")
{
    CTestPlugIn plugIn(NewInstanceCLarkspurShell(), 6);
    for (float fType : { 0.0f, 1.0f, 2.0f, 3.0f }) {
        CAPTURE(fType);
        plugIn->CtrlSetValue(kOscType, fType);
        for (long i : { kAutobend, kAnalogWave2, kSyncAmount, kSyncWave2, kTableShape1, kDetune, kFMInharmonic }) {
            CAPTURE(i);
            // Takes the end of the range that differs from the current position, so the change is
            // a real one for every control: 0 if it is above 0, otherwise the top.
            const long l = plugIn->CtrlGetFaderPosition(i) > 0 ? 0 : plugIn->CtrlGetRange(i);
            plugIn->CtrlSetFaderPosition(i, l, kSourceAutomation);
            CHECK(plugIn->GetController(int(i))->GetPosition() == l);
        }
    }
    // What plays goes on meanwhile, without a fade
    TSound aSounds[2];
    for (size_t i : { 0, 1 }) {
        SeedPlatformRandom32(1);
        CTestPlugIn song(NewInstanceCLarkspurShell(), 6);
        PlayNotes(song, {}, 0.1);
        song.Note(song.m_lPosition, 48, 100);
        PlayNotes(song, {}, 0.2);
        // Flipping the lowest bit always gives another position, such as 1 for 0 or 2 for 3.
        if (i == 1)
            song->CtrlSetFaderPosition(kSyncWave2, song->CtrlGetFaderPosition(kSyncWave2) ^ 1, kSourceAutomation);
        aSounds[i] = PlayNotes(song, {}, 0.1);
    }
    // With equal seeds the two sounds must match sample for sample. There is no tolerance, as even
    // a short fade would be a difference.
    CHECK(aSounds[0] == aSounds[1]);
}
