/*
 * Loads the impulse responses of a cabinet for one microphone and converts them to the wanted
 * sample rate. The file is nested: a cabinet chunk contains microphone chunks, and these contain
 * one chunk for each response. ReadCabinet goes down these levels with FindChunk and NextChunk,
 * which only hand out views into the file's bytes, so the vector with the file must outlive them.
 * The old grids take another way and need no file.
 */
#include "effects/amps/CabinetFile.h"
#include "effects/amps/OldCabinets.h"
#include "dsp/spectral/SRConvert.h"
#include "framework/BundleTools.h"
#include <algorithm>
#include <cmath>
#include <cstring>
#include <span>
#include <string>

inline namespace vxdsp {

static constexpr long kMaxX = 8, kMaxSamples = 1L << 16;
// Callers use the position in this list; the values are those that the microphone chunks carry.
static constexpr int kMicrophones[] = { 57, 87, 121, 20, 421, 609, 414 };

// The index is the number of the cabinet. The code gives both the name of the file and the value
// of its cabinet chunk.
static constexpr char kCodes[kNumCabinets][5] = {
    "diou", "bfsr", "twdx", "mspl", "mbst", "encb", "bftr", "bfdx", "bfpr", "twbm", "twvi", "twch", "msjc", "msbr", "msjt", "mbcb",
    "ensm", "enbo", "orst", "orcb", "hihe", "hicb", "cuvi", "cuga", "cumd", "cumb", "mbwl", "mbwm", "mbws", "ambc", "asvt", "mbmp",
};

// The first character becomes the highest byte: "abcd" gives 0x61626364, and a file with this code
// would be named by the decimal number 1633837924.
static constexpr int32_t Code(char const* p) { return p[0] << 24 | p[1] << 16 | p[2] << 8 | p[3]; }

namespace {
// Everything in these files is little-endian. A chunk is a tag, its length including this head, a value, and the
// content.
struct TChunk
{
    std::string_view m_sTag;
    int32_t m_iValue = 0;
    std::span<unsigned char const> m_Content;
};
} // namespace

// Gives 0 when the data end too early, which the range checks in ReadCabinet then refuse. The
// bytes are copied in their order, so this relies on a little-endian processor.
static int32_t ReadInt(std::span<unsigned char const> data, size_t uAt)
{
    int32_t i = 0;
    if (uAt + sizeof i <= data.size())
        std::memcpy(&i, data.data() + uAt, sizeof i);
    return i;
}

// Takes the next chunk off the data; false at its end or when it is damaged
static bool NextChunk(std::span<unsigned char const>& data, TChunk& chunk)
{
    constexpr size_t kHead = 12;
    // The detour over uint32_t turns a negative length into a huge one, which the next check
    // refuses. Lengths below 12 would not even cover the head.
    const size_t uLength = data.size() < kHead ? 0 : size_t(uint32_t(ReadInt(data, 4)));
    if (uLength < kHead || uLength > data.size())
        return false;
    chunk = { { reinterpret_cast<char const*>(data.data()), 4 },
              ReadInt(data, 8),
              data.subspan(kHead, uLength - kHead) };
    data = data.subspan(uLength);
    return true;
}

static bool FindChunk(std::span<unsigned char const> data, char const* pTag, int32_t iValue, TChunk& chunk)
{
    while (NextChunk(data, chunk))
        if (chunk.m_sTag == pTag && chunk.m_iValue == iValue)
            return true;
    return false;
}

static std::vector<unsigned char> ReadCabinetFile(long lCabinet)
{
    CFileRef file;
    if (lCabinet < 1 || lCabinet >= kNumCabinets ||
        !SetFileRefToDataFileInBundle(file, std::to_string(Code(kCodes[lCabinet])).c_str(), "data", nullptr))
        return {};
    return ReadWholeFile(file);
}

// Number of the microphone's distance on the grid, from 0; -1: not on this grid
static long DistanceFor(ECabinetGrid eGrid, int32_t iPosition)
{
    // -1 makes ReadCabinet skip a response. For the bass grid several position codes stand for the
    // same distance, for example 1, 3 and 30 for the middle one.
    if (eGrid == ECabinetGrid::Guitar)
        return iPosition == 2 ? 0 : iPosition == 8 ? 1 : -1;
    switch (iPosition) {
    case 0:
    case 20: return 0;
    case 1:
    case 3:
    case 30: return 1;
    case 2:
    case 6:
    case 40: return 2;
    default: return -1;
    }
}

std::vector<float> CabinetAtRate(std::vector<float> v, float fFrom, float fTo)
{
    // Rates that differ by up to one percent count as equal. From 44100 to 48000 Hz the ratio is
    // about 0.92, so this is converted.
    if (std::abs(fFrom / fTo - 1.0f) <= 0.01f)
        return v;
    // Room for the whole result, rounded up: 1000 samples at 44100 Hz need 2000 at 88200 Hz.
    // Afterwards the vector shrinks to what the converter delivered.
    std::vector<float> vOut(size_t(std::ceil(double(v.size()) * fTo / fFrom)));
    CSRConvert convert;
    vOut.resize(size_t(
        convert.Process(vOut.data(), long(vOut.size()), fTo, v.data(), long(v.size()), fFrom, 0, 1, nullptr, nullptr)));
    return vOut;
}

bool ReadCabinet(long lCabinet, long lMicrophone, ECabinetGrid eGrid, float fFs, TCabinetResponses& responses)
{
    if (eGrid == ECabinetGrid::OldGuitar || eGrid == ECabinetGrid::OldBass)
        return MakeOldCabinet(lCabinet, lMicrophone, eGrid == ECabinetGrid::OldBass, fFs, responses);
    if (lMicrophone < 0 || lMicrophone >= long(std::size(kMicrophones)))
        return false;
    const std::vector<unsigned char> vFile = ReadCabinetFile(lCabinet);
    TChunk cabinet, microphone, response;
    if (vFile.empty() || !FindChunk(vFile, "DCMS", Code(kCodes[lCabinet]), cabinet) ||
        !FindChunk(vFile, "DMMS", kMicrophones[lMicrophone], microphone))
        return false;

    // Collected apart from the caller's object, which is replaced only when everything has
    // succeeded.
    TCabinetResponses read;
    read.m_lNumX = eGrid == ECabinetGrid::Guitar ? 5 : ReadInt(cabinet.m_Content, 0);
    read.m_lNumZ = eGrid == ECabinetGrid::Guitar ? 2 : 3;
    if (read.m_lNumX < 1 || read.m_lNumX > kMaxX)
        return false;
    for (std::span<unsigned char const> rest = microphone.m_Content; NextChunk(rest, response);) {
        constexpr size_t kHead = 16;
        const std::span<unsigned char const> content = response.m_Content;
        const long lX = response.m_iValue - 1, lZ = DistanceFor(eGrid, ReadInt(content, 0));
        // Chunks of another kind or at a distance outside the grid are skipped, while wrong
        // numbers in a fitting one make the whole call fail.
        if (response.m_sTag != "RIMS" || lZ < 0)
            continue;
        const int32_t iRate = ReadInt(content, 4), iSamples = ReadInt(content, 12);
        // The order matters: content shorter than its head of 16 bytes yields 0 samples and is
        // refused before the subtraction at the end could wrap around.
        if (lX < 0 || lX >= read.m_lNumX || iRate < 8000 || iRate > 768000 || iSamples < 1 || iSamples > kMaxSamples ||
            size_t(iSamples) * sizeof(float) > content.size() - kHead)
            return false;
        std::vector<float> vSamples(static_cast<size_t>(iSamples)); // copied, because in the file they may be unaligned
        std::memcpy(vSamples.data(), content.data() + kHead, vSamples.size() * sizeof(float));
        // A single NaN or infinity would spread through everything that is later filtered with
        // this response.
        if (!std::ranges::all_of(vSamples, [](float f) { return std::isfinite(f); }))
            return false;
        read.m_vResponses.push_back({ lX, lZ, CabinetAtRate(std::move(vSamples), float(iRate), fFs) });
    }
    if (read.m_vResponses.empty())
        return false;
    responses = std::move(read);
    return true;
}

bool IsCabinetAvailable(long lCabinet)
{
    TChunk cabinet;
    // The file's bytes live only until the end of this expression, so nothing may use the content
    // of the chunk afterwards.
    return lCabinet == 0 || FindChunk(ReadCabinetFile(lCabinet), "DCMS", Code(kCodes[lCabinet]), cabinet);
}
}
