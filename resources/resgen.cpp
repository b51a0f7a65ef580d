// Writes every generated file that the library opens, and copies the written ones:
//   resgen TEXT-FOLDER OUTPUT-FOLDER [NAME...]
// With names only those are made.
#include "datagen/Recipes.h"
#include "platform/PropertyLists.h"
#include <algorithm>
#include <atomic>
#include <cctype>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <exception>
#include <filesystem>
#include <fstream>
#include <stdexcept>
#include <string>
#include <string_view>
#include <thread>

using namespace datagen;
namespace fs = std::filesystem;

// Little-endian numbers one after the other. Chunks begin with their tag and their length, which includes both.
class CBytes
{
public:
    // Copies the value as it lies in memory, so its type decides how many bytes are written. That
    // is why callers spell out types such as Add<int32_t>: a plain literal might have another
    // width and shift all that follows.
    template <class T> CBytes& Add(T value)
    {
        const auto* p = reinterpret_cast<const char*>(&value);
        m_s.append(p, sizeof value);
        return *this;
    }
    // Writes neither a length nor a terminator; formats that need one add it themselves.
    CBytes& Text(std::string_view s)
    {
        m_s += s;
        return *this;
    }
    CBytes& Floats(const TSignal& v, double dPeak = 0.0) // dPeak: of all that belong together
    {
        // No finer than 2^-20 of the peak: so the last bits don't depend on the machine's mathematics
        const double dStep = std::exp2(std::ceil(std::log2(std::max(dPeak > 0.0 ? dPeak : Peak(v), 1e-30))) - 20.0);
        // With a peak of 0.85 the step is 2^-20, and with 4.0 it is 2^-18. Such multiples need
        // about 20 bits, so they fit a float exactly. The lower bound of 1e-30 keeps the logarithm
        // finite for silence.
        for (double d : v)
            Add(float(std::nearbyint(d / dStep) * dStep));
        return *this;
    }
    CBytes& Int16(const TSignal& v, double dScale, bool bBigEndian = false)
    {
        for (double d : v) {
            // The limit has to come before the cast, because converting a number outside the range
            // of int16_t is undefined. With a scale of 1, a sample of 1.0 becomes 32767 and one of
            // 1.5 does too.
            const auto i = uint16_t(int16_t(std::clamp(std::nearbyint(d * dScale * 32767.0), -32768.0, 32767.0)));
            Add(bBigEndian ? uint16_t(i << 8 | i >> 8) : i);
        }
        return *this;
    }
    // A numeric tag goes out with its lowest byte first, so the letters of a code from Code()
    // stand in reverse in the file. The overload below writes the letters of its tag as they are
    // read.
    CBytes& Chunk(uint32_t uTag, const CBytes& content)
    {
        return Add(uTag).Add(uint32_t(8 + content.m_s.size())).Text(content.m_s);
    }
    CBytes& Chunk(std::string_view sTag, const CBytes& content)
    {
        return Text(sTag).Add(uint32_t(8 + content.m_s.size())).Text(content.m_s);
    }
    // The reference lives no longer than this object. Whoever calls it on a temporary has to copy
    // the string or use it up within the same expression.
    const std::string& Bytes() const { return m_s; }

private:
    std::string m_s;
};

static std::string BigEndian(uint64_t u, int iBytes)
{
    std::string s;
    // The count drops before the shift, so the highest byte comes first: 0x400e with 2 bytes gives
    // 0x40, then 0x0e. Bytes above iBytes are dropped.
    while (iBytes-- > 0)
        s += char(u >> 8 * iBytes);
    return s;
}

// Samples of several channels have to be interleaved already; uRate counts frames, not samples.
static CBytes Wav(const TSignal& v, uint32_t uRate, uint16_t uChannels = 1)
{
    CBytes format, data, file;
    // Two channels make 4 bytes per frame, and at 44100 Hz 176400 bytes per second. The types of
    // these variables matter here, since Add writes 2 bytes for this one and 4 for its product
    // with uRate.
    const auto uFrame = uint16_t(2 * uChannels);
    format.Add<uint16_t>(1).Add(uChannels).Add(uRate).Add(uFrame * uRate).Add(uFrame).Add<uint16_t>(16);
    data.Int16(v, 1.0);
    // Lengths in RIFF leave out the 8 bytes of tag and length, unlike those of CBytes::Chunk,
    // which therefore can't be used here. Samples of 16 bits keep each length even, so no padding
    // is needed.
    const auto chunk = [](const char* pTag, const CBytes& content) {
        return CBytes().Text(pTag).Add(uint32_t(content.Bytes().size())).Text(content.Bytes()).Bytes();
    };
    file.Text("WAVE").Text(chunk("fmt ", format)).Text(chunk("data", data));
    return CBytes().Text(chunk("RIFF", file));
}

static CBytes Aiff(const TSignal& v)
{
    // The exponent is 16383 + 15, and the top 16 bits of the mantissa are 0xac44, which is 44100.
    const std::string sRate = BigEndian(0x400e, 2) + BigEndian(0xac44000000000000u, 8); // 44100 with ten bytes
    // The length 18 is made of 2 bytes for channels, 4 for frames, 2 for bits and 10 for the rate.
    const std::string sFormat =
        "COMM" + BigEndian(18, 4) + BigEndian(1, 2) + BigEndian(v.size(), 4) + BigEndian(16, 2) + sRate;
    // The 8 extra bytes are the offset and the block size, both zero. AIFF stores its samples with
    // the high byte first, hence the swap in Int16.
    const std::string sSound =
        "SSND" + BigEndian(8 + 2 * v.size(), 4) + BigEndian(0, 8) + CBytes().Int16(v, 1.0, true).Bytes();
    // The length counts the word AIFF and both chunks. For 17640 frames it is 4 + 26 + 35296 =
    // 35326.
    return CBytes().Text("FORM" + BigEndian(4 + sFormat.size() + sSound.size(), 4) + "AIFF" + sFormat + sSound);
}

static CBytes Springs()
{
    CBytes file;
    // One chunk for each code: rate, a zero, number of frames, then the samples. With 75000 frames
    // the length of a chunk is 8 + 12 + 300000 = 300020.
    for (const char* pCode : kSprings) {
        const TSignal v = Spring(pCode);
        file.Chunk(Code(pCode), CBytes().Add(int32_t(kSpringRate)).Add<int32_t>(0).Add(int32_t(v.size())).Floats(v));
    }
    return file;
}

// Tags and names of cabinets are read as numbers in memory order
static CBytes CabinetFile(const TCabinet& cabinet)
{
    CBytes file;
    file.Chunk("DCMS", CBytes().Add(Code(cabinet.m_pCode)).Add<int32_t>(kCabinetSteps));
    for (int iMicrophone : kMicrophones) {
        // Bass cabinets are written with three of the seven microphones, so the number of DMMS
        // chunks depends on the cabinet.
        if (cabinet.m_bBass && iMicrophone != 87 && iMicrophone != 20 && iMicrophone != 421)
            continue;
        CBytes microphone;
        microphone.Add<int32_t>(iMicrophone);
        for (int x = 0; x < kCabinetSteps; ++x) {
            // Guitar cabinets near (2) and far (8); bass cabinets in three distances
            const TSignal vNear = Cabinet(cabinet, iMicrophone, x, false),
                          vFar = Cabinet(cabinet, iMicrophone, x, true);
            TSignal vBetween = vNear;
            // The third distance is the mean of the other two, sample by sample. Both responses
            // must have the same length, as the index runs over the near one.
            for (size_t i = 0; i < vNear.size(); ++i)
                vBetween[i] = 0.5 * (vNear[i] + vFar[i]);
            // Adds to the chunk of the current microphone. Steps are counted from 0 in Cabinet but
            // from 1 in the file.
            const auto add = [&](uint32_t uPosition, const TSignal& v) {
                microphone.Chunk("RIMS", CBytes()
                                             .Add<int32_t>(x + 1)
                                             .Add(uPosition)
                                             .Add(int32_t(kCabinetRate))
                                             .Add<int32_t>(0)
                                             .Add(int32_t(v.size()))
                                             .Floats(v));
            };
            if (cabinet.m_bBass) {
                add(0, vNear);
                add(1, vBetween);
                add(2, vFar);
            } else {
                add(2, vNear);
                add(8, vFar);
            }
        }
        // The microphone is added after all its steps, because the length in front of a chunk has
        // to be known when it is written.
        file.Chunk("DMMS", microphone);
    }
    return file;
}

static CBytes Ears()
{
    constexpr int kAzimuths = 72, kElevations = 10, kFrames = 256;
    CBytes file;
    // This header describes the grid that the loops below run through: 72 azimuths, 10 elevations,
    // the lowest elevation and the distance to the next. Change them together.
    file.Chunk(0x48535431u, CBytes()
                                .Add<uint32_t>(1)
                                .Add<int32_t>(kAzimuths)
                                .Add<int32_t>(kElevations)
                                .Add(-45.0f)
                                .Add(15.0f)
                                .Add(1.5f)
                                .Add(44100.0f));
    // Elevation is the outer loop, so the 720 records come in rings of 72, from -45 to 90 degrees.
    // Azimuths are 5 degrees apart: a = 18 with e = 3 is 90 degrees at ear height.
    for (int e = 0; e < kElevations; ++e)
        for (int a = 0; a < kAzimuths; ++a) {
            const double dAzimuth = a * 360.0 / kAzimuths, dElevation = -45.0 + 15.0 * e;
            CBytes record;
            record.Add<uint32_t>(uint32_t(a)).Add<uint32_t>(uint32_t(e));
            for (int i = 0; i < 4; ++i)
                record.Add<uint32_t>(0);
            // kFrames has to be the number of samples that Ear returns, since Floats writes as
            // many as it gets. The fixed peak of 4.0 gives both ears and all directions the same
            // rounding step, whatever their own peaks are.
            record.Add<uint32_t>(kFrames)
                .Floats(Ear(dAzimuth, dElevation, false), 4.0)
                .Floats(Ear(dAzimuth, dElevation, true), 4.0);
            file.Chunk(0x48495231u, record);
        }
    return file;
}

// Doesn't create a folder: the name of a rotor has none, and main has made the output folder
// before any job runs.
static void RotorFile(const TRotor& rotor, const fs::path& path)
{
    const TRotorSet set = Rotor(rotor);
    const auto pTop = KolxAdopt(__KolxDictionary::CreateMutable()),
               pRoot = KolxAdopt(__KolxDictionary::CreateMutable());
    const auto number = [&](const char* pKey, long l) { pTop->Set(pKey, KolxAdopt(KolxNumberWithLong(l)).Get()); };
    const auto real = [&](const char* pKey, double d) {
        pTop->Set(pKey, KolxAdopt(KolxNumberWithFloat(float(d))).Get());
    };
    const auto data = [&](const std::string& sKey, const std::string& s) {
        // The length is passed along because the bytes may contain zeros.
        pTop->Set(sKey.c_str(), KolxAdopt(__KolxData::Create(s.data(), long(s.size()))).Get());
    };
    number("NumChannels", 2);
    // Each channel holds its angles one after the other, and these two numbers are what divides it
    // again. A horn with 128 angles of 384 frames takes 98304 bytes per channel.
    number("NumBuffers", long(set.m_uAngles));
    number("NumFramesPerIR", long(set.m_uFrames));
    number("LittleEndian", 1);
    number("BitDepth", 16);
    real("FileSamplerate", 44100.0);
    // Rotor weighs a middle and side pair for a turn by 30 degrees, so another angle here would
    // call for other weights there.
    real("Direction", -30.0);
    for (int c = 0; c < 2; ++c) {
        const std::string sChannel = std::to_string(c),
                          sRole = set.m_bMidSide ? (c ? "Side" : "Mid") : (c ? "Right" : "Left");
        const double dPeak = Peak(set.m_aChannels[size_t(c)]);
        // The terminating zero is part of the data: Mid takes 4 bytes.
        data("ChannelRole" + sChannel, sRole + '\0');
        // Each channel is stretched to the full 16 bits, and its Scale entry takes that back. With
        // a peak of 0.5 the loudest sample is stored as 32767, and 32767 * 0.5 / 32767 is 0.5
        // again. Both lines must use the same peak.
        data("Channel" + sChannel, CBytes().Int16(set.m_aChannels[size_t(c)], 1.0 / dPeak).Bytes());
        real(("Scale" + sChannel).c_str(), dPeak / 32767.0);
    }
    pRoot->Set("$top", pTop.Get());
    // The exception ends just this job; the worker in main reports it and goes on with the next.
    if (!KolxPListWritePath(pRoot.Get(), path.string(), kPListBinary))
        throw std::runtime_error("can't write " + path.string());
}

// Rhythms for the arpeggiator, a character for each sixteenth: X x o notes, loud to soft; C c chords; - goes on; .
// rests
static void GrooveFile(const fs::path& path)
{
    static constexpr const char* kGrooves[][2] = {
        { "Straight Eighths", "X-o-x-o-X-o-x-o-" },   { "Straight Sixteenths", "XoxoXoxoXoxoXoxo" },
        { "Off-Beat", "..X-..x-..X-..x-" },           { "Gallop", "X-xoX-xoX-xoX-xo" },
        { "3-3-2", "X--x--x-X--x--x-" },              { "Dotted", "X--x--x--x--x--x" },
        { "Shuffle", "X--ox--oX--ox--o" },            { "Trance Gate", "X.xX.xX.X.xX.xxo" },
        { "Chord Stabs", "C..c..C...c.C.c." },        { "Syncopated", "X.xX.x.x.X.xX.o." },
        { "Half-Time", "X-------x---o---" },          { "Triplet Feel", "X-oX-oX-oX-o" },
        { "Wandering", "X.oxX-.oX..xo-X." },
    };
    const auto pAll = KolxAdopt(__KolxDictionary::CreateMutable());
    int iNumber = 0;
    for (const auto& [pName, pSteps] : kGrooves) {
        const auto pGroove = KolxAdopt(__KolxDictionary::CreateMutable());
        const auto pList = KolxAdopt(__KolxArray::CreateMutable());
        for (const char* p = pSteps; *p; ++p) {
            // A dash makes no entry of its own, as its time is already in the length of the step
            // before. A rhythm therefore can't begin with one.
            if (*p == '-')
                continue;
            // Counts the character and the dashes behind it: the X of X--x gets 3. If nothing but
            // dashes or the end follows, the search returns npos, and adding 1 wraps around to 0;
            // the rest of the string is then the length, 2 for a closing o-.
            const size_t uLength = 1 + std::string_view(p + 1).find_first_not_of('-');
            const auto pStep = KolxAdopt(__KolxDictionary::CreateMutable());
            // Put is given the new object itself, while Set and Append get a pointer from a
            // reference that is held here. Keep to this pairing when adding entries.
            pStep->Put("Type", KolxStringCreate(*p == '.' ? "Rest" : std::tolower(*p) == 'c' ? "Chord" : "Note"));
            pStep->Put("Length", KolxNumberWithFloat(float(uLength ? uLength : std::strlen(p))));
            // Capitals of notes and chords are loud, at 110, and o is soft, at 64. The rest,
            // including rests, gets 88.
            pStep->Put("Velocity", KolxNumberWithInt(std::isupper(*p) ? 110 : *p == 'o' ? 64 : 88));
            pList->Append(pStep.Get());
        }
        pGroove->Put("Version", KolxNumberWithInt(1));
        // Counts characters, not entries of the list: 3-3-2 has 6 entries but 16 steps, and
        // Triplet Feel has 12 steps.
        pGroove->Put("ActiveSteps", KolxNumberWithInt(int(std::strlen(pSteps))));
        // The number follows the position in the table. New rhythms belong at its end, or the
        // identifiers of those behind them change.
        pGroove->Put("UUID", KolxStringFormat("6B1F0C52-8E3D-4A97-B2C4-%012d", ++iNumber));
        pGroove->Set("Steps", pList.Get());
        pAll->Set(pName, pGroove.Get());
    }
    if (!KolxPListWritePath(pAll.Get(), path.string(), kPListXML))
        throw std::runtime_error("can't write " + path.string());
}

// Patterns for step modulators: 0 to f the height of a sixteenth, . a rest. What is tied goes on towards the next step.
static void StepPatternFile(const fs::path& path)
{
    static constexpr struct
    {
        const char *m_pName, *m_pSteps;
        bool m_bTied;
        // In each row these three add up to at most 1; in Gate Sixteenths they reach 0.6.
        float m_fAttack, m_fHold, m_fRelease;
    } kPatterns[] = {
        { "Up", "0123456789abcdef", true, 0.5f, 0.0f, 0.5f },
        { "Down", "fedcba9876543210", true, 0.5f, 0.0f, 0.5f },
        { "Up and Down", "02468acefdb97531", true, 0.5f, 0.0f, 0.5f },
        { "Build-Up", "1.2.3.5.7.9abcdf", false, 0.05f, 0.8f, 0.15f },
        { "Off-Beat", "..ff..ff..ff..ff", false, 0.05f, 0.85f, 0.1f },
        { "Pumping", "058bdeff058bdeff", true, 0.3f, 0.7f, 0.0f },
        { "Gate Eighths", "f.f.f.f.f.f.f.f.", false, 0.05f, 0.8f, 0.15f },
        { "Gate Sixteenths", "ffffffffffffffff", false, 0.05f, 0.45f, 0.1f },
        { "Gallop", "f.fff.fff.fff.ff", false, 0.05f, 0.6f, 0.15f },
        { "3-3-2", "f..f..f.f..f..f.", false, 0.05f, 0.8f, 0.15f },
        { "Accents", "f373f373f373f3b7", false, 0.05f, 0.6f, 0.35f },
        { "Scattered", "7c2f5a0d8e3b619f", false, 0.1f, 0.8f, 0.1f },
    };
    const auto pAll = KolxAdopt(__KolxDictionary::CreateMutable());
    int iNumber = 0;
    for (const auto& pattern : kPatterns) {
        const auto pPattern = KolxAdopt(__KolxDictionary::CreateMutable());
        const auto pSteps = KolxAdopt(__KolxArray::CreateMutable());
        for (const char* p = pattern.m_pSteps; *p; ++p) {
            // For a digit the mask changes nothing. For a dot the search returns npos, which the
            // mask turns into 15 and so into a height of 1.0; bRest replaces that with 0 below.
            const float fValue = float(std::string_view("0123456789abcdef").find(*p) & 15) / 15.0f;
            const bool bRest = *p == '.';
            const auto pStep = KolxAdopt(__KolxDictionary::CreateMutable());
            // A 0 is still a note, with value and velocity 0. Just the dot makes a rest.
            pStep->Put("Type", KolxStringCreate(bRest ? "Rest" : pattern.m_bTied ? "NoteWithTie" : "Note"));
            pStep->Put("Length", KolxNumberWithFloat(1.0f));
            pStep->Put("Value", KolxNumberWithFloat(bRest ? 0.0f : fValue));
            // The fraction is cut off: an 8 has the height 8/15 and the velocity 67.
            pStep->Put("Velocity", KolxNumberWithInt(bRest ? 0 : int(127.0f * fValue)));
            pSteps->Append(pStep.Get());
        }
        pPattern->Put("Name", KolxStringCreate(pattern.m_pName));
        pPattern->Put("Version", KolxNumberWithInt(1));
        pPattern->Put("UUID", KolxStringFormat("91C4D27E-3A58-4B0F-A6E1-%012d", ++iNumber));
        // Every character makes one entry here, so the count of the list is the number of steps,
        // unlike in GrooveFile.
        pPattern->Put("ActiveSteps", KolxNumberWithInt(int(pSteps->Count())));
        pPattern->Put("MaxNumberOfSteps", KolxNumberWithInt(128));
        pPattern->Set("Steps", pSteps.Get());
        pPattern->Put("Attack", KolxNumberWithFloat(pattern.m_fAttack));
        pPattern->Put("AttackCurve", KolxNumberWithFloat(0.0f));
        pPattern->Put("Hold", KolxNumberWithFloat(pattern.m_fHold));
        pPattern->Put("Release", KolxNumberWithFloat(pattern.m_fRelease));
        pPattern->Put("ReleaseCurve", KolxNumberWithFloat(0.0f));
        pAll->Set(pattern.m_pName, pPattern.Get());
    }
    // This name lies in a folder of its own, which has to exist before the list can be written.
    fs::create_directories(path.parent_path());
    if (!KolxPListWritePath(pAll.Get(), path.string(), kPListXML))
        throw std::runtime_error("can't write " + path.string());
}

static void WavetableFile(const fs::path& path)
{
    const auto pAll = KolxAdopt(__KolxDictionary::CreateMutable());
    for (int i = 0; i < int(kWavetables.size()); ++i) {
        const auto pTable = KolxAdopt(__KolxDictionary::CreateMutable());
        const auto pSpectra = KolxAdopt(__KolxArray::CreateMutable());
        for (int r = 0; r < kWavetableRows; ++r) {
            // The string has to be a copy, because the CBytes behind it is gone at the end of the
            // line. It holds 64 floats, or 256 bytes, with the fundamental first.
            const std::string s = CBytes().Floats(WavetableRow(i, r)).Bytes();
            pSpectra->Append(KolxAdopt(__KolxData::Create(s.data(), long(s.size()))).Get());
        }
        pTable->Put("Version", KolxNumberWithInt(2));
        // The identifier is tied to the place in kWavetables, so new tables belong at the end.
        pTable->Put("UUID", KolxStringFormat("2D94E7A1-5B60-4F3C-9A18-%012d", i + 1));
        pTable->Set("Spectra", pSpectra.Get());
        pAll->Set(kWavetables[size_t(i)], pTable.Get());
    }
    if (!KolxPListWritePath(pAll.Get(), path.string(), kPListBinary))
        throw std::runtime_error("can't write " + path.string());
}

// How the pads and faders of the performance effects move their parameters. A parameter goes by its index; its way is a
// range of its fader, or stairs of some entries of a menu.
static void RemixMappingFile(const fs::path& path)
{
    using TSteps = std::vector<int>;
    // Entries are divided by m_iLast to get the position of the parameter from 0 to 1: entry 5 of
    // a menu that ends with 15 lies at 0.333. No entry may be greater than m_iLast.
    struct TStairs
    {
        int m_iLast;       // entry of the menu
        TSteps m_aSets[3]; // plain notes, also triplets, only triplets
    };
    static const TStairs
        kRates = { 15, { { 4, 5, 7, 9, 11, 13 }, { 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14 }, { 6, 8, 10, 12, 14 } } },
        kRepeats = { 11, { { 0, 1, 3, 5, 7, 9, 11 }, { 0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11 }, { 2, 4, 6, 8, 10 } } },
        kDelays = {
            23, { { 1, 4, 7, 10, 13, 16 }, { 1, 2, 4, 5, 7, 8, 10, 11, 13, 14, 16, 17 }, { 2, 5, 8, 11, 14, 17 } }
        };
    // A part moves in one of three ways, and set() looks for them in this order: fixed values, a
    // range without stairs, stairs. With fixed values or stairs, minimum and maximum are ignored.
    struct TPart
    {
        int m_iParam;
        // Equal numbers hold the parameter still, and a minimum above the maximum turns the
        // direction round, as with Vertical Fader 2.
        double m_dMin, m_dMax;
        const TStairs* m_pStairs = nullptr;
        std::vector<double> m_vFixed = {}; // one for each set
        const char* m_pName = nullptr;
    };
    struct TControl
    {
        const char* m_pKey;
        std::vector<TPart> m_vParts;
    };
    const TControl aControls[] = {
        { "Pad 1 X", { { 2, 0.0, 1.0 } } },
        { "Pad 1 Y", { { 3, 0.0, 0.85 } } },
        { "Pad 2 X", { { 39, 0.0, 1.0, &kRates }, { 37, 0.4, 0.4 }, { 38, 0.4, 0.4 } } },
        { "Pad 2 Y", { { 40, 0.5, 1.0 } } },
        { "Pad 3 X",
          { { 17, 0.27, 0.87 },
            { 13, 0.27, 0.87 },
            { 11, 0.5, 0.5 },
            { 19, 0.0, 0.0, nullptr, { 1.0, 1.0, 0.0 } },
            { 14, 0.0, 0.0, nullptr, { 1.0, 0.0, 1.0 } } } },
        { "Pad 3 Y", { { 18, 0.0, 0.8 }, { 15, 0.0, 0.7 }, { 12, 0.5, 1.0 } } },
        { "Pad 4 X", { { 30, 0.0, 1.0, &kRepeats } } },
        { "Pad 4 Y", { { 29, 0.0, 1.0 } } },
        { "Pad 5 X", { { 35, 0.0, 1.0 } } },
        { "Pad 5 Y", { { 34, 0.0, 1.0 } } },
        { "Pad 6 X", { { 27, 0.0, 1.0, &kDelays }, { 26, 0.7, 0.7 } } },
        { "Pad 6 Y", { { 25, 0.0, 0.9 } } },
        { "Vertical Fader 1", { { 5, 0.0, 1.0, &kRates } } },
        { "Vertical Fader 2", { { 45, 0.9, 0.05 } } },
        { "Horizontal Fader 1", { { 43, 0.0, 1.0, nullptr, {}, "Reverse Rate" } } },
        { "Horizontal Fader 2", { { 49, 0.0, 1.0, nullptr, {}, "Scratcher Rate" } } },
        { "Horizontal Fader 3", { { 32, 0.0, 1.0, nullptr, {}, "TapeStop Rate" } } },
    };
    // Parameters that a touch switches, counted from 1 like those above. Pad 3 switches two at
    // once.
    const std::pair<const char*, TSteps> aTouches[] = {
        { "Pad 1 Touch", { 1 } },  { "Pad 2 Touch", { 36 } }, { "Pad 3 Touch", { 16, 10 } },
        { "Pad 4 Touch", { 28 } }, { "Pad 5 Touch", { 33 } }, { "Pad 6 Touch", { 24 } },
        { "Vertical Fader 1 Touch", { 4 } }, { "Vertical Fader 2 Touch", { 44 } },
        { "Horizontal Fader 1 Touch", { 41 } },
        { "Horizontal Fader 2 Touch", { 46 } }, { "Horizontal Fader 3 Touch", { 31 } },
    };

    using TGraph = std::vector<std::pair<double, double>>;
    // Builds the entry of one parameter: its range and a graph whose X goes from 0 to 1 along the
    // fader. All kinds of parts and the touches go through here.
    const auto way = [](double dMin, double dMax, const TGraph& graph) {
        auto pWay = KolxAdopt(__KolxDictionary::CreateMutable());
        const auto pGraph = KolxAdopt(__KolxArray::CreateMutable());
        for (const auto& [x, y] : graph) {
            const auto pPoint = KolxAdopt(__KolxDictionary::CreateMutable());
            pPoint->Put("X", KolxNumberWithDouble(x));
            pPoint->Put("Y", KolxNumberWithDouble(y));
            pGraph->Append(pPoint.Get());
        }
        pWay->Put("Min", KolxNumberWithDouble(dMin));
        pWay->Put("Max", KolxNumberWithDouble(dMax));
        pWay->Set("ScalingGraph", pGraph.Get());
        return pWay;
    };
    // i picks the set: 0 plain notes, 1 also triplets, 2 only triplets. Fixed values therefore
    // need three entries. A plain range gives the same for each i.
    const auto set = [&](const TPart& part, size_t i) {
        if (!part.m_vFixed.empty())
            return way(part.m_vFixed[i], part.m_vFixed[i], { { 0.0, 0.0 }, { 1.0, 1.0 } });
        if (!part.m_pStairs)
            return way(part.m_dMin, part.m_dMax, { { 0.0, 0.0 }, { 1.0, 1.0 } });
        const TSteps& vSteps = part.m_pStairs->m_aSets[i];
        TGraph graph;
        // Each entry gives two points of equal height, the ends of its stair. With the six plain
        // rates the first stair goes from 0 to 1/6 at 4/15 and the second from 1/6 to 2/6 at 5/15;
        // the two points at 1/6 make the jump.
        for (size_t k = 0; k < vSteps.size(); ++k)
            for (size_t uEnd : { k, k + 1 })
                graph.emplace_back(double(uEnd) / double(vSteps.size()), double(vSteps[k]) / part.m_pStairs->m_iLast);
        auto pWay = way(0.0, 1.0, graph);
        // The number of columns equals the number of stairs, so a grid with equal columns meets
        // the jumps of the graph.
        const auto pGrid = KolxAdopt(__KolxDictionary::CreateMutable());
        pGrid->Put("Columns", KolxNumberWithInt(int(vSteps.size())));
        pWay->Set("GridDict", pGrid.Get());
        return pWay;
    };
    const auto pAll = KolxAdopt(__KolxDictionary::CreateMutable());
    // Serves both tables: vParts holds TPart for controls and plain numbers for touches, and make
    // turns one of them into its dictionary.
    const auto add = [&](const char* pKey, const auto& vParts, auto&& make) {
        const auto pParts = KolxAdopt(__KolxArray::CreateMutable());
        for (const auto& part : vParts)
            pParts->Append(make(part).Get());
        pAll->Set((std::string("FX Smart ") + pKey).c_str(), pParts.Get());
    };
    // The index is stored as text, not as a number: parameter 39 becomes the string 38.
    const auto target = [](KolxRef<__KolxDictionary>& pWay, int iParam) {
        pWay->Put("ParameterIndex", KolxStringCreate(std::to_string(iParam - 1))); // counted from 0
    };
    for (const TControl& control : aControls)
        add(control.m_pKey, control.m_vParts, [&](const TPart& part) {
            auto pPart = set(part, 0);
            target(pPart, part.m_iParam);
            if (part.m_pName)
                pPart->Put("Name", KolxStringCreate(part.m_pName));
            // The part itself carries set 0. Sets 1 and 2 are added just where the choice of notes
            // makes a difference, so a plain range has no alternatives.
            if (part.m_pStairs || !part.m_vFixed.empty()) {
                const auto pOthers = KolxAdopt(__KolxArray::CreateMutable());
                for (size_t i : { 1, 2 })
                    pOthers->Append(set(part, i).Get());
                pPart->Set("Alternatives", pOthers.Get());
            }
            return pPart;
        });
    for (const auto& [pKey, vSwitches] : aTouches)
        add(pKey, vSwitches, [&](int iParam) {
            // Reaches the full value within the first hundredth of the way, so the parameter acts
            // as a switch.
            auto pPart = way(0.0, 1.0, { { 0.0, 0.0 }, { 0.01, 1.0 }, { 1.0, 1.0 } });
            target(pPart, iParam);
            return pPart;
        });
    if (!KolxPListWritePath(pAll.Get(), path.string(), kPListXML))
        throw std::runtime_error("can't write " + path.string());
}

// A setting of the match equaliser that holds nothing but a spectrum
static CBytes ReferenceFile(int iStyle)
{
    constexpr int kBands = 370;
    const TShape spectrum = ReferenceSpectrum(iStyle);
    TSignal vHz(kBands), vLevels(kBands);
    double dMean = 0.0;
    for (int i = 0; i < kBands; ++i) {
        // A hundred bands for each factor of ten: band 1 is 20 Hz, band 101 is 200 Hz and band 301
        // is 20 kHz. Band 0 stands for 0 Hz and takes its level from 20 Hz, where the table
        // begins.
        vHz[size_t(i)] = i ? 20.0 * std::pow(10.0, (i - 1) / 100.0) : 0.0;
        dMean += (vLevels[size_t(i)] = spectrum(std::max(vHz[size_t(i)], 20.0))) / kBands;
    }
    // Without their mean the levels describe just the shape of the spectrum, not how loud it is.
    for (double& d : vLevels)
        d -= dMean;
    CBytes chunk;
    // The length includes the 16 bytes in front of the numbers: 16 + 2 * 1480 = 2976. Frequencies
    // and levels are rounded by their own peaks; the top band near 95.7 kHz makes the step of the
    // frequencies 0.125 Hz.
    chunk.Text("SMMT")
        .Add<int32_t>(16 + 4 * kBands * 2)
        .Add<int32_t>(1)
        .Add<int32_t>(kBands)
        .Floats(vHz)
        .Floats(vLevels);
    CBytes file;
    // The header takes 24 bytes and the size counts it too, so the whole file has 3000.
    file.Add(uint32_t(24 + chunk.Bytes().size()))
        .Add<uint16_t>(1)
        .Add<uint16_t>(0)
        .Add<uint32_t>(0)
        .Add(0x564F524Eu)
        .Add(0x50505354u)
        .Add<uint32_t>(246);
    return file.Text(chunk.Bytes());
}

static CBytes PitchTable(bool bForward)
{
    CBytes file;
    char ac[32];
    // A line of the file is a target and a column is a start, the other way round than the
    // arguments of PitchTransition. The forward table has one state more, which makes it 361 by
    // 361.
    for (int iTo = 0; iTo < kPitchBins + bForward; ++iTo) {
        for (int iFrom = 0; iFrom < kPitchBins + bForward; ++iFrom) {
            const bool bFromVoice = iFrom < kPitchBins, bToVoice = iTo < kPitchBins;
            double d = bFromVoice && bToVoice ? PitchTransition(iFrom, iTo) : 0.0;
            // Every column adds up to 1: from a pitch 0.98 is spread over all pitches and 0.02
            // leads to the last state; from there 0.98 stays and 0.02 is shared by the 360
            // pitches.
            if (bForward) // the last state has no pitch
                d = bFromVoice ? bToVoice ? 0.98 * d : 0.02 : bToVoice ? 0.02 / kPitchBins : 0.98;
            // The logarithm is finite because PitchTransition never returns zero.
            std::snprintf(ac, sizeof ac, bForward ? "%.4g" : "%.4f", bForward ? d : std::log(d));
            file.Text(iFrom ? "," : "").Text(ac);
        }
        file.Text("\n");
    }
    return file;
}

static CBytes Vocals(int iStyle)
{
    // Ten seconds at 48000 Hz. The seed differs by style, so the four files don't share their
    // noise.
    TSignal v = Noise(VocalSpectrum(iStyle), 0.0, 48000.0, 480000, 20210900u + uint64_t(iStyle));
    // A mean level of 0.1, or -20 dB, leaves room for the peaks of the noise before Int16 limits
    // them.
    Scale(v, 0.1 / std::sqrt(Energy(v) / double(v.size())));
    return Wav(v, 48000);
}

static CBytes Numbers(const TSignal& v)
{
    CBytes file;
    char ac[32];
    for (double d : v) {
        // Rounding to millionths can leave a negative zero, for example from -0.0000003. Adding
        // 0.0 makes it positive, so the text says 0 and not -0.
        std::snprintf(ac, sizeof ac, "%.6g\n", std::nearbyint(d * 1e6) * 1e-6 + 0.0);
        file.Text(ac);
    }
    return file;
}

// The name is the path below the output folder and also what the command line is compared with.
// The function receives the complete path.
struct TJob
{
    std::string m_sName;
    std::function<void(const fs::path&)> m_Make;
};

// Lists the work without doing it, so choosing a few names stays quick. The exceptions are
// QuasarWaves and QuasarTables, which are computed here because their names come with their
// numbers.
static std::vector<TJob> Jobs()
{
    std::vector<TJob> v;
    const auto add = [&v](std::string sName, std::function<CBytes()> make) {
        v.push_back({ std::move(sName), [make = std::move(make)](const fs::path& path) {
                         // The content is made before the file is opened, so a maker that throws
                         // leaves an earlier file as it was.
                         const CBytes bytes = make();
                         fs::create_directories(path.parent_path());
                         std::ofstream file(path, std::ios::binary);
                         file.write(bytes.Bytes().data(), std::streamsize(bytes.Bytes().size()));
                         // A stream that couldn't be opened or written to stays in its failed
                         // state, so this one test after the flush covers all three steps.
                         if (!file.flush())
                             throw std::runtime_error("can't write " + path.string());
                     } });
    };
    add("bip1.data", Ears);
    add(std::to_string(0x67613273) + ".data", Springs);
    // Capturing by reference works because kCabinets lives as long as the program; the same goes
    // for kRotors.
    for (const TCabinet& cabinet : kCabinets)
        add(std::to_string(Code(cabinet.m_pCode)) + ".data", [&cabinet] { return CabinetFile(cabinet); });
    // File names are the four letters of a code read as one decimal number: DRRM becomes
    // 1146245709.pdIR.
    for (const TRotor& rotor : kRotors)
        v.push_back({ std::to_string(Code(rotor.m_pCode)) + ".pdIR",
                      [&rotor](const fs::path& path) { RotorFile(rotor, path); } });
    // Styles count from 0, the names of the files from 1.
    for (int i = 0; i < 4; ++i)
        add("AM_Curve_" + std::to_string(i + 1) + ".pst", [i] { return ReferenceFile(i); });
    v.push_back({ "ArpeggiatorGrooves.plist", GrooveFile });
    v.push_back({ "Plug-In Settings/Brisk FX/BriskFXSequences.plist", StepPatternFile });
    v.push_back({ "LarkspurWavetable.plist", WavetableFile });
    v.push_back({ "RemixMapping.plist", RemixMappingFile });
    add("logTransProbT.csv", [] { return PitchTable(false); });
    add("forwardTransProb.csv", [] { return PitchTable(true); });
    // The order has to match the styles of VocalSpectrum.
    static constexpr const char* kVocals[] = { "20210908_Standard", "20210908_EDM", "20210908_Vintage",
                                               "20210915_Rock" };
    for (int i = 0; i < 4; ++i)
        add(std::string(kVocals[i]) + ".wav", [i] { return Vocals(i); });
    add("Residue HF_96_67.aif", [] { return Aiff(ResidueHigh()); });
    // This file and the next differ just in the seed of their noise.
    add("Residue LF_74_63.aif", [] { return Aiff(ResidueLow(74)); });
    add("Residue LF_89_65.aif", [] { return Aiff(ResidueLow(89)); });
    add("Sustained Cymbal.aif", [] { return Aiff(SustainedCymbal()); });
    add("Clap.aif", [] { return Aiff(Clap()); });
    // Copies the table into the job, because the vector is gone after the loop. A reference, as
    // used for the cabinets, would dangle.
    for (const TQuasarTable& wave : QuasarWaves())
        add("Quasar/" + wave.m_sName, [wave] { return CBytes().Floats(wave.m_v); });
    for (const TQuasarTable& table : QuasarTables())
        add("Quasar/" + table.m_sName, [table] { return Numbers(table.m_v); });
    // Here the index is enough, so the noise isn't computed until its job runs. Its two channels
    // are already interleaved, as Wav needs them.
    for (size_t i = 0; i < NumQuasarNoises(); ++i)
        add("Quasar/" + QuasarNoiseName(i), [i] { return Wav(QuasarNoise(i), 44100, 2); });
    return v;
}

int main(int iArgs, char** ppArgs)
try {
    if (iArgs < 3) {
        std::fprintf(stderr, "usage: resgen TEXT-FOLDER OUTPUT-FOLDER [NAME...]\n");
        return 2;
    }
    const fs::path text = ppArgs[1], output = ppArgs[2];
    const std::vector<std::string> vNames(ppArgs + 3, ppArgs + iArgs);
    fs::create_directories(output);
    std::vector<TJob> vJobs = Jobs();
    // Texts become jobs like the generated files, under their path below the text folder. Such a
    // path must differ from all generated names, or two threads could write to the same file.
    for (const auto& entry : fs::recursive_directory_iterator(text))
        if (entry.is_regular_file())
            vJobs.push_back({ fs::relative(entry.path(), text).string(), [path = entry.path()](const fs::path& to) {
                                 fs::create_directories(to.parent_path());
                                 fs::remove(to); // copies of write-protected texts can't be overwritten
                                 fs::copy_file(path, to);
                             } });
    if (!vNames.empty()) {
        // All names are checked before any job runs, so a mistyped one ends the program before a
        // file is written.
        for (const std::string& sName : vNames)
            if (std::none_of(vJobs.begin(), vJobs.end(), [&](const TJob& job) { return job.m_sName == sName; })) {
                std::fprintf(stderr, "resgen: there is no %s\n", sName.c_str());
                return 2;
            }
        std::erase_if(vJobs, [&](const TJob& job) {
            return std::find(vNames.begin(), vNames.end(), job.m_sName) == vNames.end();
        });
    }

    // The two variables that the threads change together. The list of jobs must stay as it is from
    // here on, since all threads read it without a lock.
    std::atomic<size_t> uNext{ 0 };
    std::atomic<bool> bFailed{ false };
    const auto work = [&] {
        // Taking a number and moving on is one atomic step, so each job runs exactly once and a
        // thread that finishes early takes the next. Numbers past the end stop the loop.
        for (size_t i; (i = uNext++) < vJobs.size();)
            try {
                vJobs[i].m_Make(output / vJobs[i].m_sName);
            } catch (const std::exception& e) {
                // Caught here because an exception that leaves a thread's function ends the whole
                // program. The other jobs go on, and the failure shows in the exit code.
                std::fprintf(stderr, "resgen: %s: %s\n", vJobs[i].m_sName.c_str(), e.what());
                bFailed = true;
            }
    };
    std::vector<std::thread> vThreads;
    // Counts from 1 because the main thread works too: with 8 processors 7 threads are started.
    // hardware_concurrency may return 0 if it doesn't know, and the main thread then does
    // everything.
    for (unsigned i = 1; i < std::max(std::thread::hardware_concurrency(), 1u); ++i)
        vThreads.emplace_back(work);
    work();
    // The threads use local variables of main, so they have to end before it returns; destroying a
    // thread that isn't joined would also end the program.
    for (std::thread& thread : vThreads)
        thread.join();
    // Gives 1 if any job failed, otherwise 0. Wrong arguments return 2 above.
    return bFailed;
} catch (const std::exception& e) {
    std::fprintf(stderr, "resgen: %s\n", e.what());
    return 1;
}
