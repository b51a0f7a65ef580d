/*
 * Writes analysis files byte by byte for versions 0 to 21, loads them and compares the result with
 * values worked out by hand. Build puts the bytes together with CBytes and, for the frames of
 * versions 3 to 16, OldBins; TAnalysis loads them from memory into additive and spectral data that
 * it shares with its QsaFile. The same bytes, cut short or overwritten, then show how a damaged
 * file ends. The last test goes the other way: it saves an analysis and loads it again, within the
 * step size of the codes. Numbers in Build and in the checks belong together and have to change
 * together.
 */
#include <doctest/doctest.h>
#include "quasar/audio/samples/FileIO.h"
#include "quasar/audio/samples/QsaFile.h"
#include <cmath>
#include <cstring>
#include <string>

using namespace QuasarAudioLib2;

namespace {
// The bytes of a file, as their description has them
class CBytes
{
public:
    // Keeps the low eight bits of i, so U16 and U32 can pass shifted numbers without masking them:
    // U16(32768) appends 0 and then 128.
    CBytes& U8(int i)
    {
        m_s += char(i);
        return *this;
    }
    CBytes& U32(uint32_t u)
    {
        // Low byte first, whatever order the machine itself has.
        for (int i = 0; i < 4; ++i)
            U8(int(u >> 8 * i));
        return *this;
    }
    CBytes& U16(int i) { return U8(i).U8(i >> 8); }
    CBytes& F32(float f)
    {
        uint32_t u;
        // Copies the bits as they are; a conversion to uint32_t would turn 0.5 into 0.
        std::memcpy(&u, &f, 4);
        return U32(u);
    }
    // Packs values of iBits each, lowest bit first, and fills the last byte with zeros, so the
    // next call starts on a whole byte. { 0, 1023 } with 10 bits takes 20 bits and gives the three
    // bytes 0x00, 0xfc, 0x0f.
    CBytes& Bits(std::initializer_list<int> values, int iBits)
    {
        std::string s((values.size() * size_t(iBits) + 7) / 8, '\0');
        size_t uBit = 0;
        for (int i : values)
            for (int b = 0; b < iBits; ++b, ++uBit)
                s[uBit / 8] = char(s[uBit / 8] | (i >> b & 1) << uBit % 8);
        m_s += s;
        return *this;
    }
    std::string m_s;
};

struct TAnalysis
{
    // The two data objects have to stand before m_File: members are initialised in the order of
    // their declaration, and m_File is constructed from both.
    std::shared_ptr<ZoneAdditiveData> m_pAdditive = std::make_shared<ZoneAdditiveData>();
    std::shared_ptr<ZoneSpectralData> m_pSpectral = std::make_shared<ZoneSpectralData>();
    QsaFile m_File{ m_pAdditive, m_pSpectral };
    // Clears first, so one TAnalysis can load many files in a row without leftovers from the last
    // one. The bytes in s have to outlive the call, which they do even as a temporary.
    bool Load(std::string const& s, QsaLoadCallbacks const& callbacks = {})
    {
        FileIO io;
        m_File.clear();
        return io.openReadMemory(s.data(), int(s.size())) && m_File.load(io, callbacks);
    }
};
}

// Nine bins: quarters of 3, 2, 2 and 2. All silent but bin 3, which has half of the loudest level.
static void OldBins(CBytes& b, int iVersion, int iFreq)
{
    // Head of a quarter: the code widths for level and frequency in the two halves of a byte, and
    // from version 9 on a byte for the width of the phases. A width of 0 means that no codes
    // follow, just the quarter's level.
    const auto quarter = [&](int iBits) {
        b.U8(iBits << 4 | iBits);
        if (iVersion >= 9)
            b.U8(iBits);
    };
    quarter(0);
    b.F32(0.0f);
    quarter(4);
    // Bin 3 is the first of this quarter's two. Its level code is the highest, 15 of 15, so it
    // gets 0.5 * 100 = 50.
    b.F32(0.5f).Bits({ 15, 0 }, 4).Bits({ iFreq, 0 }, 4);
    if (iVersion >= 9)
        b.Bits({ 15, 0 }, 4);
    for (int i = 0; i < 2; ++i) {
        quarter(0);
        b.F32(0.0f);
    }
}

static std::string Build(int iVersion)
{
    CBytes b;
    b.U8('Q').U8('S').U8('A').U8(iVersion);
    // The zero has to be added by hand, as the literal's own doesn't get into the string. The
    // backslashes are expected to come back as slashes.
    if (iVersion >= 6)
        b.m_s += std::string("\\sounds\\a.wav") + '\0';
    if (iVersion >= 13)
        b.U8(0);
    b.F32(100.0f); // the loudest level
    if (iVersion >= 1)
        b.F32(0.25f).F32(0.5f).F32(0.75f).F32(1.0f);
    // Two points at 0 and 1, the second twice as high, so the middle has 1.5 times fValue: 45 for
    // 30 and 30 for 20. Before version 11 there is one curve, and both offsets are expected to
    // have its 45.
    const auto curve = [&b](float fValue) { b.U32(2).F32(0.0f).F32(1.0f).F32(fValue).F32(2.0f * fValue); };
    if (iVersion >= 11) {
        curve(30.0f);
        curve(20.0f);
    }

    b.U32(1);
    // Of these four points three are expected to stay, with those at 0.01 and 0.02 as the second
    // and third.
    if (iVersion >= 7) // two are too close to the one before
        b.U32(4).F32(0.0f).F32(0.005f).F32(0.01f).F32(0.02f).F32(1.0f).F32(2.0f).F32(3.0f).F32(4.0f);
    if (iVersion < 11)
        curve(30.0f);
    if (iVersion >= 12)
        b.U32(57);
    b.U32(1).F32(0.125f).U32(2).F32(0.0f).F32(0.5f);
    // Both forms hold the same two points of three values. The old one has them point by point as
    // floats; the newer one has a peak and a range, then a column of codes for each value. Codes 0
    // and 1023 stand for the two ends of the range, -2 and 2.
    if (iVersion < 5)
        b.F32(1.0f).F32(-2.0f).F32(0.0f).F32(0.0f).F32(2.0f).F32(1.0f);
    else
        b.F32(1.0f).F32(2.0f).U8(1).Bits({ 255, 0 }, 8).Bits({ 0, 1023 }, 10).Bits({ 0, 63 }, 6);

    b.U32(1);
    if (iVersion < 3) {
        // A bin is two bytes that share 16 bits: ten for the level, six for the frequency. 128 and
        // 0 give level 128 * 4 = 512 of 1023 and the lowest frequency code, two bins below; 0 and
        // 63 give silence and three bins above.
        b.U32(2).U32(5);
        for (int f = 0; f < 2; ++f) {
            b.F32(0.5f * float(f));
            for (int k = 0; k < 5; ++k)
                b.U8(k == 3 ? 128 : 0).U8(k == 3 ? 0 : 63);
        }
    } else if (iVersion < 17) {
        b.U32(3).U32(9);
        if (iVersion >= 10)
            b.U32(1);
        if (iVersion >= 15)
            b.U32(1);
        if (iVersion >= 4) { // phases at the beginning
            b.U32(1).F32(0.0f);
            for (int k = 0; k < 9; ++k)
                b.F32(0.25f);
        }
        for (int f = 0; f < 3; ++f) {
            // The first frame lies before zero. The times are expected to move along with it, so
            // that the frames start at 0 and the last, at 1.99 here, ends up at 2.
            b.F32(-0.01f + float(f));
            OldBins(b, iVersion, 9); // 4 * 9 / 15 - 2 = 0.4 bins above
        }
        if (iVersion >= 16)
            b.U32(0);
    } else {
        b.U8(0).U32(1).U32(1025).U32(1).U32(1).U32(0);
        // The first quarter of 1025 bins has 257, the others 256. Levels take 8 bits, frequencies
        // none and phases 2, hence 514 bits in 65 bytes further down.
        b.U8(8 << 4).U8(2).F32(0.5f);
        for (int k = 0; k < 257; ++k)
            b.U8(k == 3 ? 255 : 0);
        b.m_s += std::string((257 * 2 + 7) / 8, '\xff'); // all phases are 1
        for (int i = 0; i < 3; ++i)
            b.U16(0).F32(0.0f);
        // Set bits let a bin through. With the low four set in a byte, bin 4 is expected to be
        // open and bin 5 masked.
        b.U32(1).U32(128).m_s += std::string(128, '\x0f');
    }

    // Two points of three values, where 65535 stands for 0.5. The file has no times for them; the
    // loader has to work them out.
    if (iVersion >= 14)
        b.U32(1).U32(2).U32(3).U16(0).U16(32768).U16(65535).U16(1).U16(2).U16(3);
    if (iVersion >= 17)
        b.U8(1);
    if (iVersion >= 18)
        b.U8(1).U32(60);
    if (iVersion >= 19)
        b.U8(1).U32(12).F32(120.0f).F32(0.9f);
    if (iVersion >= 20)
        b.F32(-7.0f);
    return b.m_s;
}

// Version 21 has the same bytes as 20 but for its number, and has to open too.
TEST_CASE("Analysis files of all versions open")
{
    for (int v = 0; v <= 21; ++v) {
        CAPTURE(v);
        TAnalysis a;
        QsaFile const& q = a.m_File;
        REQUIRE(a.Load(Build(v)));
        CHECK(q.version == unsigned(v));
        CHECK(q.sourceFilename == (v >= 6 ? "/sounds/a.wav" : ""));
        CHECK(q.soundIsPitched == (v < 13));
        CHECK(q.markers.m_aPositions[3] == (v >= 1 ? 1.0f : 0.0f));
        CHECK(q.pitchOffset.getValueAt(0.5f) == 45.0f);
        CHECK(q.originalPitchOffset.getValueAt(0.5f) == (v >= 11 ? 30.0f : 45.0f));
        CHECK(q.additiveAnalysisPitch == (v >= 18 ? 60 : v >= 12 ? 57 : -1));

        Envelope const& markers = a.m_pAdditive->overallEnvelope;
        REQUIRE(markers.getNumPoints() == (v >= 7 ? 3 : 0));
        if (v >= 7) {
            CHECK(markers.getX(1) == 0.01f);
            CHECK(markers.getValue(1, 0) == 3.0f);
            CHECK(markers.getValue(2, 0) == 4.0f);
        }
        REQUIRE(a.m_pAdditive->numPartials == 1);
        CHECK(a.m_pAdditive->initialPhases[0] == 0.125f);
        Envelope const& partial = a.m_pAdditive->partialEnvelopes[0];
        const float aExpected[] = { 1.0f, -2.0f, 0.0f, 0.0f, 2.0f, 1.0f };
        REQUIRE(partial.getNumPoints() == 2);
        for (int i = 0; i < 6; ++i)
            CHECK(partial.getValue(i) == aExpected[i]);

        ZoneSpectralData const& s = *a.m_pSpectral;
        CHECK(s.legacyMode == (v < 17));
        CHECK_FALSE(s.stereo);
        if (v < 3) {
            REQUIRE(s.legacyFrames.getNumPoints() == 2);
            CHECK(s.legacyFrames.getX(1) == 0.5f);
            CHECK(s.legacyFrames.getValue(1, 3) == doctest::Approx((v < 2 ? 200.0 : 100.0) * 512.0 / 1023.0));
            CHECK(s.legacyFrames.getValue(1, 5 + 3) == doctest::Approx(4410.0 * 1.0)); // two bins below
            CHECK(s.legacyFrames.getValue(1, 5 + 2) == doctest::Approx(4410.0 * 5.0)); // three above
        } else if (v < 17) {
            REQUIRE(s.legacyFrames.getNumPoints() == 3);
            CHECK(s.legacyFrames.getX(0) == 0.0f);
            // A frame holds its levels, then its frequencies, then its phases, nine of each here;
            // hence the offsets 9 and 18 below.
            CHECK(s.legacyFrames.getX(2) == doctest::Approx(2.0));
            CHECK(s.legacyFrames.getValue(1, 3) == doctest::Approx(50.0));
            CHECK(s.legacyFrames.getValue(1, 2) == 0.0f);
            const double dBin = 3.4, dFreq = 22050.0 / 9.0 * dBin;
            CHECK(s.legacyFrames.getValue(1, 9 + 3) == doctest::Approx(dFreq));
            // Old ones follow the phase from the onset on: half a turn of pi a bin and frame
            const double dPhase = v >= 9 ? 1.0 : std::remainder((v >= 4 ? 0.25 : 0.0) + dBin / 2.0, 2.0);
            // With dBin / 2 = 1.7 this is 1.95 - 2 = -0.05 for versions 4 to 8, and 1.7 - 2 = -0.3
            // for version 3.
            CHECK(s.legacyFrames.getValue(2, 18 + 3) == doctest::Approx(dPhase));
            CHECK(s.analysisFileFlag == (v >= 15));
        } else {
            REQUIRE(s.numFrames == 1);
            CHECK(s.amp(s.record(0, 0), 3) == doctest::Approx(50.0));
            CHECK(s.ampCode(s.record(0, 0), 2) == 0);
            CHECK(s.record(0, 0)[s.phaseOffset + 256] == 255); // 1
            CHECK(s.record(0, 0)[s.phaseOffset + 257] == 128); // 0, in a silent quarter
            REQUIRE(s.hasMask);
            CHECK_FALSE(s.isMasked(0, 0, 4));
            CHECK(s.isMasked(0, 0, 5));
        }

        REQUIRE(q.formantEnvelope.getNumPoints() == (v >= 14 ? 2 : 0));
        if (v >= 14) {
            CHECK(q.formantEnvelope.getX(0) == doctest::Approx(1024.0 / 44100.0)); // as extractFormants places them
            CHECK(q.formantEnvelope.getX(1) == doctest::Approx(1536.0 / 44100.0));
            CHECK(q.formantEnvelope.getValue(0, 1) == doctest::Approx(0.25).epsilon(1e-4));
            CHECK(q.formantEnvelope.getValue(0, 2) == doctest::Approx(0.5));
        }
        CHECK(q.sourceDetached == (v >= 17));
        CHECK(q.pitchAnalysed == (v >= 18));
        CHECK(q.onsetCount == (v >= 19 ? 12 : 0));
        CHECK(q.tempo == (v >= 19 ? 120.0f : 0.0f));
        CHECK(q.analysisPitchCents == (v >= 20 ? -7.0f : 0.0f));
    }
}

TEST_CASE("Damaged analysis files are refused, whatever they claim")
{
    TAnalysis a;
    for (int v : { 0, 4, 8, 12, 16, 20 }) {
        CAPTURE(v);
        const std::string s = Build(v);
        // A cut file may still open if it lacks fewer than 30 bytes or has no frames. What version
        // 20 has after its formants comes to 23 bytes. Beyond the first 250 bytes a step of 97
        // keeps the test short.
        for (size_t u = 0; u < s.size(); u += u < 250 ? 1 : 97)
            if (a.Load(s.substr(0, u)))
                CHECK((u + 30 > s.size() || a.m_pSpectral->getNumFrames() == 0)); // some writers stopped there
        // Starts behind the letters and the version, so that the loader gets as far as the damage.
        // As an integer the wrong values are huge, negative or a believable count; the first three
        // are also NaN as floats.
        for (size_t u = 4; u + 4 <= s.size(); u += u < 250 ? 1 : 97)
            for (uint32_t uWrong : { 0x7fffffffu, 0xffffffffu, 0x7fc00000u, 100000u }) {
                std::string sWrong = s;
                std::memcpy(sWrong.data() + u, &uWrong, 4);
                // Whether it opens doesn't matter here, as some changes do no harm. What counts is
                // that it returns and hasn't taken memory for a false count.
                a.Load(sWrong, QsaLoadCallbacks::Standard());
                CHECK(a.m_File.allocatedMemory() < 100000000u);
            }
    }
}

// Saves to memory and returns the bytes. They are copied to s before the stream is closed and its
// buffer freed, which is up to this function.
static std::string Save(QsaFile const& file, bool bCompact = false, bool bMono = false, int iMaxPartials = 0)
{
    char* p = nullptr;
    int iSize = 0;
    std::string s;
    FileIO io;
    io.openWriteMemory(&p, &iSize);
    CHECK(file.save(io, "", nullptr, true, true, true, iMaxPartials, bCompact, bMono));
    io.getContentsAsString(s, 0);
    io.close();
    free(p);
    return s;
}

TEST_CASE("An analysis comes back as it was written")
{
    TAnalysis a, b;
    a.m_File.clear();
    CHECK(Save(a.m_File).size() == 57);

    QsaFile& q = a.m_File;
    q.sourceFilename = "/x/y.wav";
    q.pitchOffset.insert(0.0f, 3.0f);
    q.markers.m_aPositions[2] = 1.5f;
    q.tempoAnalysed = true;
    q.tempo = 99.5f;
    q.soundIsPitched = false;
    q.additiveAnalysisPitch = -2000000000;
    a.m_pAdditive->numPartials = 12;
    for (int i = 0; i < 12; ++i) {
        Envelope& envelope = a.m_pAdditive->partialEnvelopes[size_t(i)];
        envelope.setNumValuesPerPoint(3);
        // The level peaks at i + 4 and the second value runs from -0.02 to 0.02, so the code steps
        // of partial 7 are 11 / 255 and 0.04 / 1023. The checks allow half a step.
        for (int k = 0; k < 5; ++k)
            envelope.insert(0.1f * float(k), { float(i + k), i == 3 ? 0.0f : 0.01f * float(k - 2), 0.25f });
    }
    a.m_pSpectral->ampScale = 4096.0f; // far above full scale
    a.m_pSpectral->setNumFrames(3, false);
    for (int c = 0; c < 2; ++c)
        for (int f = 0; f < 3; ++f)
            for (int k = 0; k <= kSpectralBins; ++k) {
                uint8_t* p = a.m_pSpectral->record(f, c);
                // The left channel has its one peak at bin 40, the right at bin 80, so that mixed
                // up channels would show.
                a.m_pSpectral->setAmp(p, k, 3000.0f / float(1 + std::abs(k - 40 * (c + 1))));
                p[a.m_pSpectral->phaseOffset + k] = uint8_t(k);
            }
    // Two channels of 1025 phases; index 2049 is the last of the right one.
    a.m_pSpectral->onsetPhases.insert(0.5f, std::vector<float>(2050, 0.3f));

    REQUIRE(b.Load(Save(q), QsaLoadCallbacks::Standard()));
    CHECK(b.m_File.sourceFilename == "/x/y.wav");
    CHECK(b.m_File.additiveAnalysisPitch == -1); // no note
    CHECK(b.m_File.markers.m_aPositions[2] == 1.5f);
    CHECK(b.m_File.tempo == 99.5f);
    CHECK_FALSE(b.m_File.soundIsPitched);
    REQUIRE(b.m_pAdditive->numPartials == 12);
    Envelope const& partial = b.m_pAdditive->partialEnvelopes[7];
    CHECK(std::abs(partial.getValue(3, 0) - 10.0f) <= 0.5f * 11.0f / 255.0f);
    CHECK(std::abs(partial.getValue(3, 1) - 0.01f) <= 0.02f / 1023.0f);
    CHECK(std::abs(partial.getValue(3, 2) - 0.25f) <= 0.5f / 63.0f);
    CHECK(b.m_pAdditive->partialEnvelopes[3].getValue(3, 1) == 0.0f); // in tune
    REQUIRE(b.m_pSpectral->numFrames == 3);
    CHECK(b.m_pSpectral->stereo);
    CHECK(b.m_pSpectral->onsetPhases.getValue(0, 2049) == 0.3f);
    uint8_t const* p = b.m_pSpectral->record(2, 1);
    CHECK(b.m_pSpectral->amp(p, 80) == doctest::Approx(3000.0));
    CHECK(b.m_pSpectral->amp(p, 90) == doctest::Approx(3000.0 / 11.0).epsilon(1e-3));
    CHECK(std::abs(int(p[b.m_pSpectral->phaseOffset + 90]) - 90) <= 1);
    CHECK(b.m_pSpectral->peakBins[1][2] == std::vector<uint16_t>{ 80 });

    // Compact, mono and with at most 10 of the 12 partials. The third value isn't kept then and
    // reads 0.5 instead of 0.25.
    REQUIRE(b.Load(Save(q, true, true, 10)));
    CHECK(b.m_pAdditive->numPartials == 10);
    CHECK(b.m_pAdditive->partialEnvelopes[7].getValue(3, 2) == 0.5f);
    CHECK_FALSE(b.m_pSpectral->stereo);
    // Still the left channel's full peak: a mean with the right one's 3000 / 41 would be about
    // half of it.
    CHECK(b.m_pSpectral->amp(b.m_pSpectral->record(0, 0), 40) == doctest::Approx(3000.0));
}
