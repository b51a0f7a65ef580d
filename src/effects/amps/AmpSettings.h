#pragma once
#include "framework/StoredSetting.h"

inline namespace vxdsp {

// Settings of the amplifiers have records. In those of the newer two, one of them tells which kind of host wrote the
// setting.
constexpr uint32_t SettingTag(char const (&s)[5])
{
    return uint32_t(s[0]) << 24 | uint32_t(s[1]) << 16 | uint32_t(s[2]) << 8 | uint32_t(s[3]);
}
enum EEdition : uint32_t {
    kEditionNone = 0, kEditionFull = SettingTag("TZRO"), kEditionMobile9 = SettingTag("SX09"),
    kEditionMobile10 = SettingTag("SX10"), kEditionMobile = SettingTag("SX2x"),
    kEditionOther = SettingTag("MO02")                  // not ours; Amp Jigsaw refuses it
};

inline EEdition FindEdition(CStoredSetting const& setting)
{
    for (EEdition e : { kEditionFull, kEditionMobile9, kEditionMobile10, kEditionMobile, kEditionOther })
        if (setting.HasRecord(e))
            return e;
    return kEditionNone;
}
}
