/*
 * Builds the transpose menu, whose 49 entries carry -24 to 24 semitones as their values.
 */
#include "synth/SynthMenus.h"
#include <cstdio>

inline namespace vxdsp {

std::unique_ptr<CCTRLMenu> MakeTransposeMenu(CCTRLDelegate* pDelegate)
{
    constexpr int kModulatedKey = 0x808000; // what a host may do with it
    auto pMenu = std::make_unique<CCTRLMenu>("Transpose", "Transpose", "", 49, pDelegate, kModulatedKey, true);
    for (int i = 0; i < 49; ++i) {
        const int iSemitones = i - 24;
        char acText[16] = "None";
        // Whole octaves get their own text: entry 12 is -12 and reads "-1 Oct", entry 31 reads "+7
        // s".
        if (iSemitones != 0)
            std::snprintf(acText, sizeof acText, iSemitones % 12 ? "%+d s" : "%+d Oct",
                          iSemitones % 12 ? iSemitones : iSemitones / 12);
        pMenu->SetSelectionName(i, acText, nullptr, nullptr, float(iSemitones), false);
    }
    return pMenu;
}
}
