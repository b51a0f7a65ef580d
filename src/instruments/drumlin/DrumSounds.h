#pragma once
#include <span>

inline namespace vxdsp {

// The sounds that the drum instruments bring along

// Sounds of the compact one: modules in four categories. A module is a whole setting: category and module (words 590
// and 591), eight knobs of 35 words from word 600 on, and the drum as CDS1VoiceFaders writes it.
static constexpr long kDrumCategories = 4, kDrumModuleWords = 1400;
struct TDrumModuleName
{
    char const* m_pName;
    long m_lCategory, m_lModule;
};
std::span<TDrumModuleName const> GetDrumModuleNames();
std::span<float const> GetDrumModule(long lCategory, long lModule); // empty when there is none

// Sounds of the large one: the drums of its first kit, as values of their parameters
static constexpr long kStartDrums = 11;
char const* GetStartDrumName(long lDrum);
std::span<float const> GetStartDrum(long lDrum); // CDS1Voice::kNumParams
}
