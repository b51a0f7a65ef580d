/*
 * Checks the measured data that the plug-ins load: spring, cabinet, head and rotor responses,
 * reference spectra, pitch tables and noise or drum sounds. Each test reads a whole file into a
 * string through the bundle lookup, walks its layout by byte offsets or as a property list, and
 * turns the samples into floats. The measures then reduce these to decay times, band levels or
 * phases, which are held against expected figures. The layout is checked along the way, since a
 * wrong size or count would make the later offsets point at other data. The tests share no state,
 * so they can run in any order.
 */
#include "framework/BundleTools.h"
#include "platform/Bundles.h"
#include "platform/PropertyLists.h"
#include "Measure.h"
#include <doctest/doctest.h>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <iterator>
#include <string>
#include <utility>

// Finds a file as the plug-ins do
static std::string Read(const std::string& sName, const char* pExtension)
{
    // A file that isn't found ends the test case here, with its name in the report.
    CFileRef file;
    CAPTURE(sName);
    REQUIRE(SetFileRefToDataFileInBundle(file, sName.c_str(), pExtension, nullptr));
    // Binary mode keeps every byte as it is, so that sizes and offsets agree with the file.
    std::ifstream stream(file.GetPath(), std::ios::binary);
    return { std::istreambuf_iterator<char>(stream), {} };
}

// Reads a number in the byte order of the machine. The copy through memcpy allows any offset,
// aligned or not; T must be trivially copyable.
template <class T> static T At(const std::string& s, size_t u)
{
    T value;
    REQUIRE(u + sizeof value <= s.size());
    std::memcpy(&value, s.data() + u, sizeof value);
    return value;
}
static std::vector<float> Floats(const std::string& s, size_t u, size_t uCount)
{
    // Comes before the allocation, so that a wrong count from a file fails the test instead of
    // asking for a huge vector.
    REQUIRE(u + 4 * uCount <= s.size());
    std::vector<float> v(uCount);
    std::memcpy(v.data(), s.data() + u, 4 * uCount);
    return v;
}
// The first chunk with that tag and value (-1: any) from uFrom to uTo; where it begins, or uTo
static size_t Find(const std::string& s, size_t uFrom, size_t uTo, const char* pTag, int iValue)
{
    // A chunk starts with its tag, then its size at 4 and its number at 8. The number is read only
    // where the tag fits. The size counts the header too, so adding it leads to the next chunk.
    while (uFrom < uTo && (std::memcmp(s.data() + uFrom, pTag, 4) || (iValue >= 0 && At<int>(s, uFrom + 8) != iValue)))
        uFrom += At<uint32_t>(s, uFrom + 4);
    return uFrom;
}
// Packs four ASCII characters with the first in the highest byte. Written in decimal this is also
// the name of many of the files: "DRV_" gives 0x4452565F, thus 1146246751.
static uint32_t Code(const char* p)
{
    return uint32_t(p[0]) << 24 | uint32_t(p[1]) << 16 | uint32_t(p[2]) << 8 | uint32_t(p[3]);
}

TEST_CASE("springs: decay, colour and chirped echoes")
{
    const std::string s = Read("1734423155", "data");
    struct
    {
        const char* m_pCode;
        double m_dT60Low, m_dT60High, m_dAt6k;
    } const aSprings[] = { // 6 kHz against 1 kHz
                           { "sisp", 2.2, 1.4, -28 }, { "mesp", 2.8, 1.8, -28 }, { "visp", 3.2, 2.1, -28 },
                           { "resp", 3.5, 2.3, -20 }, { "swre", 1.4, 1.4, 0 },   { "ware", 2.0, 2.0, -10 }
    };
    // uFrom steps from spring to spring by the size at offset 4; uFound counts those that the
    // table knows.
    size_t uFrom = 0, uFound = 0;
    for (; uFrom < s.size(); uFrom += At<uint32_t>(s, uFrom + 4)) {
        // The number of samples is at 16 and the samples follow at 20.
        const std::vector<float> v = Floats(s, uFrom + 20, At<uint32_t>(s, uFrom + 16));
        CHECK(v.size() <= 120000);
        double dEnergy = 0.0;
        for (float f : v)
            dEnergy += double(f) * double(f);
        // The root of the summed squares is the gain for white noise, so this keeps the springs
        // about equally loud. Approx adds 1 to the larger magnitude before it applies epsilon:
        // 0.53 with 0.1 accepts roughly 0.38 to 0.70. The tolerances further down work the same
        // way.
        CHECK(std::sqrt(dEnergy) == doctest::Approx(0.53).epsilon(0.1));
        for (const auto& spring : aSprings)
            if (Code(spring.m_pCode) == At<uint32_t>(s, uFrom)) {
                CAPTURE(std::string(spring.m_pCode));
                ++uFound;
                CHECK(T60(Filtered(v, 22050, 200), 22050) == doctest::Approx(spring.m_dT60Low).epsilon(0.1));
                CHECK(T60(Filtered(v, 22050, 3500), 22050) == doctest::Approx(spring.m_dT60High).epsilon(0.1));
                // Only an upper limit: "sisp" must lie more than 27 dB lower around 6 kHz than
                // around 1 kHz, but may lie lower still.
                CHECK(BanddB(v, 22050, 5000, 7200) - BanddB(v, 22050, 800, 1250) < spring.m_dAt6k + 1);
            }
    }
    // A spring that is missing from the file leaves the count short, which the loop alone would
    // not notice.
    CHECK(uFound == std::size(aSprings));
    // The sizes must lead exactly to the end, with nothing left over or cut off.
    CHECK(uFrom == s.size());
}

TEST_CASE("cabinets: speaker range, roll-off, and duller at the edge")
{
    // The order matters: the first 25 are tested as guitar cabinets, the last six, from "mbwl" on,
    // as bass cabinets. New codes must go into the right group, and the limit of 25 must move with
    // them.
    static const char* const kCodes[] = { "bfsr", "twdx", "mspl", "mbst", "encb", "bftr", "bfdx", "bfpr",
                                          "twbm", "twvi", "twch", "msjc", "msbr", "msjt", "mbcb", "ensm",
                                          "enbo", "orst", "orcb", "hihe", "hicb", "cuvi", "cuga", "cumd",
                                          "cumb", "mbwl", "mbwm", "mbws", "mbmp", "asvt", "ambc" };
    for (size_t c = 0; c < std::size(kCodes); ++c) {
        CAPTURE(std::string(kCodes[c]));
        const bool bBass = c >= 25;
        const std::string s = Read(std::to_string(Code(kCodes[c])), "data");
        // The cabinet's own chunk comes first and carries the same code as the file name.
        CHECK(Find(s, 0, 32, "DCMS", int(Code(kCodes[c]))) == 0);
        for (int iMicrophone : { 57, 87, 121, 20, 421, 609, 414 }) {
            // The walk steps over the cabinet's chunk by its size, so that size must not include
            // the microphones after it.
            const size_t uMicrophone = Find(s, 0, s.size(), "DMMS", iMicrophone);
            if (bBass && iMicrophone != 87 && iMicrophone != 20 && iMicrophone != 421) {
                // Bass cabinets have three of the seven microphones. For the others the search
                // must end exactly at the end of the file, which also proves that the chunk sizes
                // add up.
                CHECK(uMicrophone == s.size());
                continue;
            }
            REQUIRE(uMicrophone < s.size());
            // Unlike the cabinet's chunk, a microphone's size includes its responses, which start
            // after 12 bytes of header.
            const size_t uEnd = uMicrophone + At<uint32_t>(s, uMicrophone + 4);
            int iResponses = 0;
            for (size_t u = uMicrophone + 12; u < uEnd; u += At<uint32_t>(s, u + 4))
                ++iResponses;
            CHECK(iResponses == (bBass ? 15 : 10));
            // The sound itself is judged with one microphone, which both kinds of cabinet have.
            if (iMicrophone != 20)
                continue;
            // Finds a response by its number within this microphone only; the sample count is at
            // 24, the samples at 28.
            const auto response = [&](int x) {
                const size_t u = Find(s, uMicrophone + 12, uEnd, "RIMS", x);
                return Floats(s, u + 28, At<uint32_t>(s, u + 24));
            };
            const std::vector<float> vCentre = response(1), vEdge = response(5);
            const double dMean = bBass ? BanddB(vCentre, 44100, 80, 1000) : BanddB(vCentre, 44100, 150, 4000);
            // Steps of a third of an octave. The bands just meet: 80 Hz covers 71.2 to 89.6, the
            // next one at 100.8 Hz starts at 89.7.
            for (double f = bBass ? 60.0 : 80.0; f < (bBass ? 2000.0 : 5000.0); f *= 1.26)
                CHECK(std::abs(BanddB(vCentre, 44100, 0.89 * f, 1.12 * f) - dMean) < (bBass ? 8.0 : 10.0));
            CHECK(BanddB(vCentre, 44100, 9500, 10500) - dMean < (bBass ? -17.0 : -22.0));
            // Each side is the treble against the low end of the same response, so a difference in
            // overall level cancels out. The edge must be more than 5 dB duller.
            CHECK(BanddB(vEdge, 44100, 3600, 4400) - BanddB(vEdge, 44100, 150, 1000) <
                  BanddB(vCentre, 44100, 3600, 4400) - BanddB(vCentre, 44100, 150, 1000) - 5.0);
        }
    }
}

TEST_CASE("ears: time and level differences, a notch that rises with the source")
{
    const std::string s = Read("bip1", "data");
    CHECK(At<uint32_t>(s, 0) == 0x48535431);
    const int iAzimuths = At<int>(s, 12), iElevations = At<int>(s, 16);
    // 36 bytes of header, then for each direction another 36 and two ears of 256 floats, 2084
    // bytes in all.
    CHECK(s.size() == 36 + size_t(iAzimuths * iElevations) * (36 + 2 * 4 * 256));
    // Elevations start at -45 in steps of 15 degrees, and each holds a full circle of azimuths.
    // With 24 azimuths, say, elevation 0 and azimuth 90 give record 3 * 24 + 6 = 78. The azimuth
    // must stay below 360, or it runs into the next elevation. The left ear comes first, the right
    // one 1024 bytes later.
    const auto ear = [&](int iAzimuth, int iElevation, bool bRight) {
        const size_t u =
            36 + size_t((iElevation + 45) / 15 * iAzimuths + iAzimuth * iAzimuths / 360) * (36 + 2 * 4 * 256);
        CHECK(At<uint32_t>(s, u) == 0x48495231);
        return Floats(s, u + 36 + (bRight ? 1024 : 0), 256);
    };
    // By the phase at a frequency that the head hardly shades
    const auto delay = [&](int iAzimuth) {
        const double dPhase =
            PhaseOf(ear(iAzimuth, 0, true), 44100, 400.0) - PhaseOf(ear(iAzimuth, 0, false), 44100, 400.0);
        // In milliseconds. The remainder brings the difference of two wrapped phases back to half
        // a turn either way, so at 400 Hz delays up to 1.25 ms are unambiguous; the expected 0.75
        // ms is 0.3 of a turn.
        return std::remainder(dPhase, 2.0 * M_PI) / (2.0 * M_PI * 400.0) * 1000.0;
    };
    // Exactly zero, with no tolerance: from the front both ears must have the same phase.
    CHECK(delay(0) == 0.0);
    CHECK(delay(30) == doctest::Approx(0.35).epsilon(0.15));
    CHECK(delay(90) == doctest::Approx(0.75).epsilon(0.15));
    CHECK(delay(270) == doctest::Approx(-delay(90)).epsilon(0.01));
    // The right ear against the left for a source at azimuth 90, in a band of 10 % to either side.
    const auto level = [&](double f) {
        return BanddB(ear(90, 0, true), 44100, 0.9 * f, 1.1 * f) - BanddB(ear(90, 0, false), 44100, 0.9 * f, 1.1 * f);
    };
    CHECK(level(300) < 1.0);
    CHECK(level(3000) == doctest::Approx(13.0).epsilon(0.1));
    CHECK(level(5000) == doctest::Approx(16.0).epsilon(0.1));
    for (int iElevation : { -45, 0, 45 }) {
        const std::vector<float> v = ear(0, iElevation, false);
        // Starts above any real level, so that the first frequency is always taken.
        double dLowest = 0.0, dLevel = 1000.0;
        for (double f = 4500.0; f < 12000.0; f += 50.0)
            if (const double d = LeveldB(v, 44100, f); d < dLevel) {
                dLevel = d;
                dLowest = f;
            }
        // The notch is expected at 5500, 7500 and 9500 Hz for the three elevations.
        CHECK(dLowest == doctest::Approx(7500.0 + 2000.0 * iElevation / 45.0).epsilon(0.02));
    }
}

TEST_CASE("rotors: every set is there and swings as it turns")
{
    struct { const char* m_pCode; double m_dHz, m_dFrom, m_dTo; } const aSwings[] = {           // dB from the quietest to the loudest angle
        { "HFSS", 500, 3, 5 }, { "HFSS", 2000, 8, 13 }, { "HFSS", 4000, 13, 17 }, { "HFPS", 2000, 8, 13 }, { "HOPS", 4000, 10, 17 }, { "HOSS", 4000, 10, 17 },
        { "HMPS", 4000, 10, 17 }, { "HMSS", 4000, 10, 17 }, { "DRRM", 80, 0, 3 }, { "DRRM", 400, 6, 10 }, { "DRUM", 400, 6, 10 }, { "DFRM", 400, 5, 10 }, { "DFUM", 80, 0, 3 },
        { "DRV_", 80, 0, 3 }, { "DFVS", 80, 0, 3 }, { "HFVS", 500, 2, 12 }, { "HOVS", 500, 2, 12 }, { "HMVS", 500, 2, 12 }
    };
    for (const auto& swing : aSwings) {
        CAPTURE(std::string(swing.m_pCode));
        const std::string s = Read(std::to_string(Code(swing.m_pCode)), "pdIR");
        // pTop and pData below are plain pointers reached through pRoot, which stays in scope for
        // the whole pass.
        const auto pRoot =
            KolxAdopt(static_cast<KolxObject const*>(KolxPListCreateFromData(s.data(), long(s.size()), false)));
        auto const* pTop = KolxCast<__KolxDictionary>(KolxCast<__KolxDictionary>(pRoot.Get())->Get("$top"));
        const long lAngles = LongFromKolxNumber(pTop->Get("NumBuffers")),
                   lFrames = LongFromKolxNumber(pTop->Get("NumFramesPerIR"));
        auto const* pData = KolxCast<__KolxData>(pTop->Get("Channel0"));
        // Two bytes a sample, all angles one after the other. The indexing below relies on this
        // length.
        REQUIRE(pData->Length() == 2 * lAngles * lFrames);
        const double dScale = DoubleFromKolxNumber(pTop->Get("Scale0"));
        double dLowest = 1000.0, dHighest = -1000.0, dTail = 0.0, dPhase = 0.0, dShift = 0.0;
        for (long a = 0; a < lAngles; ++a) {
            std::vector<float> v(static_cast<size_t>(lFrames));
            for (long i = 0; i < lFrames; ++i)
                v[size_t(i)] = float(dScale * static_cast<int16_t const*>(pData->Bytes())[a * lFrames + i]);
            // The last 60 samples must have died away, to less than 33 steps of the 16-bit range.
            // A response needs at least 60 frames for this subtraction.
            for (size_t i = v.size() - 60; i < v.size(); ++i)
                dTail = std::max(dTail, double(std::abs(v[i])));
            // Stores the phase of this angle and hands back that of the angle before. For the
            // first angle there is none, so its result is not used.
            const double dOld = std::exchange(dPhase, PhaseOf(v, 44100, 1000.0));
            // Phase per step, times steps per turn, times 6.7 turns per second, is a frequency
            // offset; divided by the 1000 Hz it becomes a relative shift of pitch. With 36 angles,
            // a step of 0.5 radians gives 0.5 * 36 * 6.7 / 6283, about 0.019.
            if (a) // a change of phase is a change of pitch
                dShift = std::max(dShift, std::abs(std::remainder(dPhase - dOld, 2.0 * M_PI)) * double(lAngles) * 6.7 /
                                              (2.0 * M_PI * 1000.0));
            const double d = LeveldB(v, 44100, swing.m_dHz);
            dLowest = std::min(dLowest, d);
            dHighest = std::max(dHighest, d);
        }
        CHECK(dHighest - dLowest >= swing.m_dFrom);
        CHECK(dHighest - dLowest <= swing.m_dTo);
        CHECK(dTail < 0.001 * 32767.0 * dScale);
        if (std::string(swing.m_pCode) == "HOPS") { // without walls
            CHECK(dShift > 0.015);
            CHECK(dShift < 0.03);
        }
    }
}

TEST_CASE("rotors: with the player's corrections, changing the microphone keeps the loudness")
{
    struct
    {
        const char* m_pCode;
        double m_dCorrection, m_dFirst, m_dSecond;
    } const aSets[] = { // how much energy of each channel is heard
                        { "HFPS", 1.05, 1, 1 },         { "HFSS", 1.05, 1, 1 }, { "HFVS", 2.1, 0.625, 0.375 },
                        { "HOVS", 1.47, 0.625, 0.375 }, { "DRRM", 0.14, 1, 1 }, { "DFVS", 0.938, 0.625, 0.375 }
    };
    double dFirst = 0.0;
    for (const auto& set : aSets) {
        CAPTURE(std::string(set.m_pCode));
        const std::string s = Read(std::to_string(Code(set.m_pCode)), "pdIR");
        const auto pRoot =
            KolxAdopt(static_cast<KolxObject const*>(KolxPListCreateFromData(s.data(), long(s.size()), false)));
        auto const* pTop = KolxCast<__KolxDictionary>(KolxCast<__KolxDictionary>(pRoot.Get())->Get("$top"));
        // The mean energy per angle, so that sets with different numbers of angles can be
        // compared.
        const auto energy = [&](const std::string& sChannel) {
            auto const* pData = KolxCast<__KolxData>(pTop->Get(("Channel" + sChannel).c_str()));
            const double dScale = DoubleFromKolxNumber(pTop->Get(("Scale" + sChannel).c_str()));
            double d = 0.0;
            for (long i = 0; i < pData->Length() / 2; ++i)
                d += std::pow(dScale * static_cast<int16_t const*>(pData->Bytes())[i], 2.0);
            return d / double(LongFromKolxNumber(pTop->Get("NumBuffers")));
        };
        // The correction is a factor on the amplitude, hence outside the root, while the shares
        // weigh energies and belong inside.
        const double d = set.m_dCorrection * std::sqrt(set.m_dFirst * energy("0") + set.m_dSecond * energy("1"));
        // The first set becomes the reference for all that follow.
        dFirst = dFirst > 0.0 ? dFirst : d;
        CHECK(d == doctest::Approx(dFirst).epsilon(0.01));
    }
}

TEST_CASE("reference spectra fall like music, pitch probabilities add up, sounds have their levels")
{
    for (int i = 1; i <= 4; ++i) {
        const std::string s = Read("AM_Curve_" + std::to_string(i), "pst");
        CHECK(At<uint32_t>(s, 0) == s.size());
        CHECK(At<uint32_t>(s, 20) == 246);
        // The header is followed by a table of 4-byte entries, whose number is at 8; the chunk
        // with the bands comes after it.
        const size_t uChunk = 24 + 4 * At<uint32_t>(s, 8);
        CHECK(s.substr(uChunk, 4) == "SMMT");
        const auto uBands = At<uint32_t>(s, uChunk + 12);
        CHECK(At<uint32_t>(s, uChunk + 4) == 16 + 8 * uBands);
        // All frequencies come first, then all levels, so the same index belongs to both.
        const std::vector<float> vHz = Floats(s, uChunk + 16, uBands),
                                 vdB = Floats(s, uChunk + 16 + 4 * uBands, uBands);
        CHECK(vHz[101] == doctest::Approx(200.0f));
        // The slope in dB per octave between two bands far apart; about -5.5 to -3.7 passes.
        CHECK((vdB[231] - vdB[71]) / std::log2(vHz[231] / vHz[71]) == doctest::Approx(-4.5f).epsilon(0.15));
    }
    for (bool bForward : { false, true }) {
        const std::string s = Read(bForward ? "forwardTransProb" : "logTransProbT", "csv");
        // One file holds plain probabilities in 361 columns, the other logarithms in 360. The sums
        // run down the columns, so a column stands for the bin that is left.
        std::vector<double> vSums(bForward ? 361 : 360); // of what goes on from each bin
        const char* p = s.c_str();
        size_t uRows = 0;
        for (; *p; ++uRows)
            for (size_t i = 0; i < vSums.size(); ++i) {
                char* pEnd;
                const double d = std::strtod(p, &pEnd);
                // An entry of "-inf", which strtod can read, would count as a probability of 0.
                vSums[i] += bForward ? d : std::exp(d);
                // Holds each row to its exact number of values, with a bare line feed after the
                // last.
                REQUIRE(*pEnd == (i + 1 < vSums.size() ? ',' : '\n'));
                p = pEnd + 1;
            }
        // The table must be square.
        CHECK(uRows == vSums.size());
        for (double d : vSums)
            CHECK(d == doctest::Approx(1.0).epsilon(0.001));
    }
    struct { const char *m_pName, *m_pExtension; size_t m_uHeader, m_uFrames; double m_dPeak; } const aSounds[] = {
        { "Residue HF_96_67", "aif", 54, 5292, -12 }, { "Residue LF_74_63", "aif", 54, 11025, -12 }, { "Residue LF_89_65", "aif", 54, 11025, -12 },
        { "Sustained Cymbal", "aif", 54, 176400, -3 }, { "Clap", "aif", 54, 17640, -3 }, { "20210908_Standard", "wav", 44, 480000, -8 },
        { "20210908_EDM", "wav", 44, 480000, -8 }, { "20210908_Vintage", "wav", 44, 480000, -8 }, { "20210915_Rock", "wav", 44, 480000, -8 }
    };
    for (const auto& sound : aSounds) {
        CAPTURE(std::string(sound.m_pName));
        const std::string s = Read(sound.m_pName, sound.m_pExtension);
        // One channel of 16 bits and nothing after the samples.
        REQUIRE(s.size() == sound.m_uHeader + 2 * sound.m_uFrames);
        std::vector<float> v;
        float fPeak = 0.0f;
        for (size_t u = sound.m_uHeader; u < s.size(); u += 2) {
            const auto i = At<uint16_t>(s, u);
            // AIFF files begin with "FORM" and store the high byte first, so their bytes are
            // swapped; WAV files begin with "RIFF" and need no swap. The AIFF bytes 80 00 are read
            // as 0x0080, become 0x8000 and thus -1.0.
            v.push_back(float(int16_t(s[0] == 'F' ? uint16_t(i << 8 | i >> 8) : i)) / 32768.0f);
            KeepLargest(fPeak, v.back());
        }
        const bool bVocals = sound.m_uHeader == 44;
        // The AIFF sounds must meet their peak within a fraction of a dB, while the noises may
        // peak anywhere from about -12.8 to -4.9 dB.
        CHECK(20.0 * std::log10(fPeak) == doctest::Approx(sound.m_dPeak).epsilon(bVocals ? 0.35 : 0.01));
        if (bVocals) { // over whole seconds of the noise: what a long-term spectrum learns
            // Measures the first two seconds at 48 kHz.
            const auto band = [&](double f) {
                double d = 0.0;
                const std::vector<float> vPart = Filtered({ v.begin(), v.begin() + 96000 }, 48000, f, 2.0);
                for (float x : vPart)
                    d += double(x) * double(x);
                return 10.0 * std::log10(d / f); // a band-pass of constant Q lets more through higher up
            };
            // Two octaves apart, so 15 dB means a fall of 7.5 dB per octave.
            CHECK(band(500) - band(2000) == doctest::Approx(15.0).epsilon(0.2));
        }
        if (std::string(sound.m_pName) == "Sustained Cymbal") {
            double dQuietest = 1e9, dLoudest = 0.0;
            // 176400 frames make exactly eight blocks of 22050, so the inner loop stays within the
            // samples.
            for (size_t u = 0; u < v.size(); u += 22050) {
                double d = 0.0;
                for (size_t i = u; i < u + 22050; ++i)
                    d += double(v[i]) * double(v[i]);
                dQuietest = std::min(dQuietest, d);
                dLoudest = std::max(dLoudest, d);
            }
            CHECK(dLoudest < 1.58 * dQuietest); // 2 dB
        }
    }
    // The std::string makes this a comparison of the text, not of pointers.
    CHECK(KolxStringUTF8(VXLocalizedKolxString("CompressorSideChainMenuName")) == std::string("Side Chain"));
}
