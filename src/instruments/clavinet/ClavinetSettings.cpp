/*
 * Tells by their marks where clavinet settings come from, and brings those of the first versions
 * into today's order of parameters. The shell converts an old setting first and then loads the
 * result like any other. The mark that the conversion leaves makes HasLongRelease true, so that
 * second pass also adapts the release.
 */
#include "instruments/clavinet/ClavinetSettings.h"
#include "instruments/clavinet/ClavinetParams.h"

inline namespace vxdsp {

using namespace ClavinetParam;

namespace clavinet {

static constexpr uint32_t kConverted = 0x58585844; // "DXXX"

bool IsForeign(CStoredSetting const& setting)
{
    return setting.HasRecord(0x58585842) || setting.HasRecord(0x58585843) ||  // "BXXX", "CXXX"
           (!setting.HasRecord(kConverted) && setting.HasRecord(0x4D4D4D41)); // "AMMM"
}

bool HasLongRelease(CStoredSetting const& setting)
{
    return setting.HasRecord(kConverted) || !setting.HasRecord(kMark);
}

float ShorterRelease(int iModel, float f)
{
    // Scales the distance from 1, so 1 stays 1, while 0 becomes about 0.77 for model 12 and 0.50
    // for 13. EngineChange cubes that distance, so the damping factor shrinks by the same ratio at
    // each knob position, to about 1/80 and 1/8.
    return iModel == 12 ? 1.0f - 0.23178568f * (1.0f - f) : iModel == 13 ? 1.0f - 0.49941233f * (1.0f - f) : f;
}

bool ConvertOldSetting(CStoredSetting const& setting, CStoredSetting& to)
{
    // At least 46 values must be there, for the old indices 0 to 45. Those from 46 to 49 may be
    // absent.
    if (setting.Count() < 46 || (!setting.HasRecord(0x58585841) && setting.HasRecord(0x4D4D4D41))) // "AXXX"
        return false;
    const auto old = [&](int i, float fNone = 0.0f) { return setting.Get(i, fNone); };
    float af[kNumParams] = {};
    af[0] = af[45] = af[63] = CStoredSetting::kMissing; // belong to no parameter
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
    // The low bit is the A/B switch and the high bit C/D: 2 gives A and D.
    af[kPickupAB] = float(iPickups & 1);
    af[kPickupCD] = float(iPickups >> 1);
    static constexpr float kOrders[] = { 720, 1672, 538, 209, 90, 1665 };
    // Adding 0.5 rounds to the nearest entry: 3 gives 209. Numbers outside 0 to 5 give 720.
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
    af[kWahMode] = fWah >= 0.0f ? fWah : to.Header().subType != 0 || int8_t(setting.Header().subType) > 0 ? 3.0f : 6.0f;
    af[kMonoMode] = -1.0f;
    af[kMonoBendRange] = 48.0f;

    for (int i = 0; i < kNumParams; ++i)
        to.Set(i, af[i]);
    to.AddRecord(kConverted);
    return true;
}
}
}
