#include "instruments/clavinet/ClavinetSettings.h"
#include "instruments/clavinet/ClavinetParams.h"
#include <cstring>

using namespace ClavinetParam;

namespace clavinet {

static constexpr uint32_t kConverted = 0x58585844, kPreset = 0x50505354; // "DXXX", 'PPST'
static constexpr long kHeader = long(sizeof(tSetHeader));

bool HasMark(void const* pBlob, uint32_t uMark)
{
    const tSetHeader header = ReadSetHeader(pBlob);
    char const* const p = static_cast<char const*>(pBlob);
    const uint64_t uEnd = header.size;
    for (uint64_t u = uint64_t(kHeader) + 4 * uint64_t(header.count); u + 8 <= uEnd;) {
        uint32_t au[2];
        std::memcpy(au, p + u, sizeof au);
        if (au[1] < 1 || u + au[1] > uEnd)
            return false;
        if (au[0] == uMark)
            return true;
        u += au[1];
    }
    return false;
}

void AddMark(std::vector<char>& vBlob, uint32_t uMark)
{
    const uint32_t au[] = { uMark, 8 };
    vBlob.insert(vBlob.end(), reinterpret_cast<char const*>(au), reinterpret_cast<char const*>(au) + sizeof au);
    tSetHeader header = ReadSetHeader(vBlob.data());
    header.size = uint32_t(vBlob.size());
    std::memcpy(vBlob.data(), &header, sizeof header);
}

bool IsForeign(void const* pBlob)
{
    return HasMark(pBlob, 0x58585842) || HasMark(pBlob, 0x58585843) ||  // "BXXX", "CXXX"
           (!HasMark(pBlob, kConverted) && HasMark(pBlob, 0x4D4D4D41)); // "AMMM"
}

bool HasLongRelease(void const* pBlob) { return HasMark(pBlob, kConverted) || !HasMark(pBlob, kMark); }

float ShorterRelease(int iModel, float f)
{
    return iModel == 12 ? 1.0f - 0.23178568f * (1.0f - f) : iModel == 13 ? 1.0f - 0.49941233f * (1.0f - f) : f;
}

std::vector<char> ConvertOldSetting(void const* pBlob, int iSubType)
{
    tSetHeader header = ReadSetHeader(pBlob);
    const int n = int(header.count);
    if (n < 46 || (!HasMark(pBlob, 0x58585841) && HasMark(pBlob, 0x4D4D4D41))) // "AXXX"
        return {};
    const auto old = [&](int i, float fMissing = 0.0f) {
        float f = fMissing;
        if (i < n)
            std::memcpy(&f, static_cast<char const*>(pBlob) + kHeader + 4 * i, 4);
        return f;
    };
    float af[kNumParams] = {};
    af[0] = af[45] = af[63] = kNoValue; // belong to no parameter
    // New index, old index, how many follow in the same order
    static constexpr int kMoved[][3] = {
        { kVoices, 1, 10 }, { kPage, 44, 1 }, { kShape, 11, 6 }, { kTensionMod, 17, 7 }, { kPickupStereo, 25, 6 },
        { kBrilliant, 31, 4 }, { kWahRange, 37, 2 }, { kPedal, 45, 1 }, { kEnvDepth, 39, 1 }, { kDistGain, 40, 2 },
        { kModIntensity, 42, 2 }
    };
    for (auto const& [iNew, iOld, iLength] : kMoved)
        for (int i = 0; i < iLength; ++i)
            af[iNew + i] = old(iOld + i);
    af[kVelocityCurve] = old(47, 1.0f);
    const int iPickups = int(old(24)) & 3;
    af[kPickupMode] = float(iPickups);
    af[kPickupAB] = float(iPickups & 1);
    af[kPickupCD] = float(iPickups >> 1);
    static constexpr float kOrders[] = { 720, 1672, 538, 209, 90, 1665 };
    const float fOrder = old(35) + 0.5f;
    af[kOrder] = fOrder >= 0.0f && fOrder < 6.0f ? kOrders[int(fOrder)] : 720.0f;
    af[kCompRatio] = old(46);
    af[kModMode] = old(48, 3.0f);
    af[kBypass] = old(49);
    const float fWah = old(36); // below 0: off
    af[kWahOn] = fWah >= 0.0f ? 1.0f : 0.0f;
    af[kDistOn] = old(40) > 0.0f ? 1.0f : 0.0f;
    af[kCompOn] = old(46) > 1.0f ? 1.0f : 0.0f;
    af[kModOn] = 1.0f;
    af[kWahMode] = fWah >= 0.0f ? fWah : iSubType != 0 || int8_t(header.subType) > 0 ? 3.0f : 6.0f;
    af[kMonoMode] = -1.0f;
    af[kMonoBendRange] = 48.0f;

    const auto uSize = uint32_t(kHeader + sizeof af);
    header = { uSize, 4, 0, uint8_t(iSubType & 127), kNumParams, header.magic1, kPreset, header.plugInID };
    std::vector<char> v(header.size);
    std::memcpy(v.data(), &header, sizeof header);
    std::memcpy(v.data() + kHeader, af, sizeof af);
    AddMark(v, kConverted);
    return v;
}
}
