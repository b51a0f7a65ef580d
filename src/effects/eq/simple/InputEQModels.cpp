/*
 * Holds the corrections for the inputs of mobile devices and finds the right ones from a device's
 * name. One table lists the models, each with an ID and up to six filter bands; the other maps a
 * family and a range of device numbers to two of these IDs, for microphone and line. A caller gets
 * the IDs from InputModelsOfDevice and then looks for them in InputModels.
 */
#include "effects/eq/simple/InputEQModels.h"
#include <charconv>

inline namespace vxdsp {

// The rows are not sorted by ID, so a model must be looked up by its ID and not by its place. Each
// band gives the filter's index, frequency, Q and gain: model 12 has just filter 2 at 56 Hz with a
// Q of 0.54 and 4 dB. Used bands must come first without a gap, because readers stop at the first
// frequency of 0.
static constexpr TInputModel kModels[] = {
    { 1, "Flat", "Flat", {} },
    { 2, "Generic", "Generic", { { 0, 30, 0.7f, 0 }, { 1, 68, 1.1f, 4 }, { 3, 490, 1, -2 }, { 5, 4150, 1.8f, -5 }, { 6, 8200, 0.7f, 2 }, { 7, 15600, 0.7f, 0 } } },
    { 4, "ZoSlate headset input", "ZoSlate input", { { 0, 70, 0.7f, 0 }, { 2, 90, 2.5f, 10 }, { 3, 100, 0.75f, 11 } } },
    { 3, "ZoSlate build-in mic", "ZoSlate mic", { { 2, 300, 0.31f, -2.5f }, { 3, 6600, 0.98f, -3 } } },
    { 5, "ZoSlate build-in mic", "ZoSlate mic", { { 2, 355, 0.83f, -1.5f }, { 3, 6400, 1.1f, -3 } } },
    { 11, "ZoCall3X headset input", "ZoCall3X input", { { 0, 70, 0.7f, 0 }, { 2, 100, 2.8f, 8 }, { 3, 100, 1, 5 } } },
    { 7, "ZoCall4 headset input", "ZoCall4 input", { { 0, 70, 0.7f, 0 }, { 2, 100, 2.8f, 10 }, { 3, 100, 1, 5 } } },
    { 6, "ZoCall build-in mic", "ZoCall mic", { { 2, 114, 0.75f, 3 }, { 4, 3450, 1.2f, 3 }, { 5, 6800, 1.2f, -3 }, { 6, 10000, 1, 2 } } },
    { 9, "ZoTuneGo4 headset input", "ZoTuneGo4 input", { { 2, 50, 0.54f, 4 }, { 6, 11000, 0.53f, 4 } } },
    { 12, "ZoTuneGo3 headset input", "ZoTuneGo3 input", { { 2, 56, 0.54f, 4 } } },
    { 8, "ZoTuneGo4 build-in mic", "ZoTuneGo4 mic", { { 4, 3800, 1.2f, 2.5f }, { 5, 6000, 1.5f, -3 }, { 6, 10200, 0.71f, 3 } } },
    { 10, "ZoCall headset input", "ZoCall input", { { 0, 70, 0.7f, 0 }, { 2, 100, 2.6f, 8 }, { 3, 290, 0.57f, -0.5f } } },
    { 13, "ZoSlate headset input", "ZoSlate input", { { 0, 70, 0.7f, 0 }, { 2, 100, 2.6f, 8 }, { 3, 200, 0.67f, -1 } } },
    { 14, "ZoSlate build-in mic", "ZoSlate mic", { { 2, 450, 0.83f, -1.5f }, { 3, 5000, 0.93f, -3 } } },
    { 19, "ZoCall build-in mic", "ZoCall mic", { { 2, 114, 0.67f, 2 }, { 4, 3450, 1.1f, 2 }, { 5, 9000, 0.93f, -2 } } },
    { 18, "ZoTune headset input", "ZoTune input", { { 0, 71, 0.7f, 0 }, { 2, 112, 2.5f, 9 }, { 3, 310, 0.57f, -0.5f } } },
    { 15, "ZoSlate headset input", "ZoSlate input", { { 0, 70, 0.7f, 0 }, { 2, 102, 2.3f, 10 }, { 3, 220, 0.79f, -1.5f } } },
    { 17, "ZoSlate build-in mic", "ZoSlate mic", { { 3, 375, 0.6f, -1.5f }, { 4, 10000, 0.71f, -2 } } },
    { 20, "ZoSlate build-in mic", "ZoSlate mic", { { 3, 245, 0.46f, -2 }, { 4, 6500, 0.6f, -2 } } },
    { 16, "ZoSlate headset input", "ZoSlate input", { { 0, 70, 0.7f, 0 }, { 2, 112, 2.2f, 10 }, { 3, 220, 0.79f, -1.5f } } },
};

namespace {
// Both ends of the minor range belong to it. The IDs in m_Inputs must exist in kModels.
struct TInputDevice
{
    char const* m_pFamily;
    int m_iMajor, m_iMinorFrom, m_iMinorTo;
    TInputsOfDevice m_Inputs;
};
} // namespace

// Numbers of the device, as in "ZoSlate2,5"
static constexpr TInputDevice kDevices[] = {
    // family, major, minor from and to, microphone, line
    { "ZoSlate", 1, 1, 1, { 3, 4 } },
    { "ZoSlate", 2, 1, 3, { 5, 1 } },
    { "ZoSlate", 2, 4, 4, { 1, 13 } },
    { "ZoSlate", 2, 5, 7, { 17, 15 } },
    { "ZoSlate", 3, 1, 3, { 14, 13 } },
    { "ZoSlate", 3, 4, 6, { 17, 16 } },
    { "ZoSlate", 4, 1, 6, { 20, 15 } },
    { "ZoTune", 3, 1, 1, { 1, 12 } },
    { "ZoTune", 4, 1, 1, { 8, 9 } },
    { "ZoTune", 5, 1, 1, { 1, 18 } },
    { "ZoCall", 2, 1, 1, { 1, 11 } },
    { "ZoCall", 3, 1, 3, { 6, 7 } },
    { "ZoCall", 4, 1, 1, { 6, 10 } },
    { "ZoCall", 5, 1, 4, { 19, 10 } },
    { "ZoCall", 6, 1, 2, { 19, 10 } },
};

// The span points to a static table, so it stays valid as long as the program runs.
std::span<TInputModel const> InputModels() { return kModels; }

TInputsOfDevice InputModelsOfDevice(std::string_view sDevice)
{
    for (TInputDevice const& device : kDevices) {
        const std::string_view sFamily = device.m_pFamily;
        // No family name begins with another one, so at most one family gets past this test.
        if (!sDevice.starts_with(sFamily))
            continue;
        const char *pNumber = sDevice.data() + sFamily.size(), *const pEnd = sDevice.data() + sDevice.size();
        int iMajor = 0, iMinor = 0;
        const auto major = std::from_chars(pNumber, pEnd, iMajor);
        // The end is checked before the comma is read, since a string_view need not end with a
        // zero. A name such as "ZoTuneGo4,1" passes as ZoTune but has no digit next, and gets the
        // flat models. The other rows of the family could not read it either, so the search ends
        // here.
        if (major.ec != std::errc() || major.ptr == pEnd || *major.ptr != ',' ||
            std::from_chars(major.ptr + 1, pEnd, iMinor).ec != std::errc())
            return {};
        // "ZoSlate2,5" gives 2 and 5, which fall into the row for 5 to 7: model 17 for the
        // microphone, 15 for the line.
        if (iMajor == device.m_iMajor && iMinor >= device.m_iMinorFrom && iMinor <= device.m_iMinorTo)
            return device.m_Inputs;
    }
    // Also reached by known families with unlisted numbers, such as "ZoSlate2,8"; both IDs are
    // then 1, the flat model.
    return {};
}
}
