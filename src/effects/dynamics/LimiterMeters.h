/*
 * Gives both limiters the same set of live values: Define creates them under the plug-in's name,
 * and Info finds the one that is asked for by index and channel. The numbers in EMeter tie the two
 * together.
 */
#pragma once
#include "framework/MeterInfo.h"

inline namespace vxdsp {

// The live values of both limiters: levels of two channels and the reduction, in dB
struct TLimiterMeters
{
    // Right must be left plus 1, because Info adds the channel to the left number: index 1 with
    // channel 1 gives 16 + 1, kOutputRight.
    enum EMeter : unsigned { kInputLeft = 0, kInputRight = 1, kOutputLeft = 16, kOutputRight = 17, kReduction = 32 };

    static void Define(CSyncValues& meters, const std::string& sPlugIn, UIPostProcessAlg eReduction,
                       double dReductionDecay)
    {
        const UISyncManager::Session session(UISyncManager::SharedInstance(0));
        DefineLevels(meters, kInputLeft, sPlugIn + "Input", 12.0);
        DefineLevels(meters, kOutputLeft, sPlugIn + "Output", 0.0);
        meters.Define(kReduction, (sPlugIn + "GainReduction").c_str(), 0.0, 60.0, 0.0, eReduction, dReductionDecay);
    }

    static void const* Info(const CSyncValues& meters, void const* pID) // for GetSyncValueInfo
    {
        const VXSyncValueIDCpp id(pID);
        const long lChannel = id.GetChannel();
        // Stands before the channel check, because the one reduction value belongs to no single
        // channel.
        if (id.GetIndex() == 2)
            return MeterInfo("Reduction", 0.0, 60.0, meters.ID(kReduction), "dB", "GR");
        if (lChannel < 0 || lChannel > 1)
            return nullptr;
        switch (id.GetIndex()) {
        case 0: return MeterInfo("Input", -60.0, 12.0, meters.ID(kInputLeft + unsigned(lChannel)), "dB");
        case 1: return MeterInfo("Output", -60.0, 0.0, meters.ID(kOutputLeft + unsigned(lChannel)), "dB");
        default: return nullptr;
        }
    }
};
}
