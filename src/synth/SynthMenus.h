/*
 * Holds constant choice tables for instruments to share, and declares the one menu that is built
 * at run time.
 */
#pragma once
#include "params/CTRLMenu.h"
#include "params/ParamTable.h"
#include <memory>

inline namespace vxdsp {

// Choices that many instruments offer

inline constexpr TParamEntry kVoicesMenu[] = { { "legato" }, { "mono" }, { "2" },  { "3" },  { "4" },  { "5" },
                                               { "6" },      { "7" },    { "8" },  { "9" },  { "10" }, { "11" },
                                               { "12" },     { "13" },   { "14" }, { "15" }, { "16" } };
inline constexpr TParamEntry kOnOffMenu[] = { { "Off" }, { "On" } };
// The values are channel numbers less one, so channel 16 is 15 and Off needs -1.
inline constexpr TParamEntry kMonoModeMenu[] = { { "Off", -1.0f },
                                                 { "On (Common Base Channel 1)", 0.0f, "On (Base Channel 1)" },
                                                 { "On (Common Base Channel 16)", 15.0f, "On (Base Channel 16)" } };

// The caller owns the menu. No transposition is entry 24, not entry 0.
std::unique_ptr<CCTRLMenu> MakeTransposeMenu(CCTRLDelegate* pDelegate); // two octaves either way
}
