#pragma once
#include "framework/PlugInShell.h"

// Behind the parameters, settings of the amplifiers hold chunks: a tag, the chunk's length including these eight bytes,
// and its data. In those of the newer two, one chunk tells which kind of host
// wrote the setting.
constexpr uint32_t SettingTag(char const (&s)[5])
{
    return uint32_t(s[0]) << 24 | uint32_t(s[1]) << 16 | uint32_t(s[2]) << 8 | uint32_t(s[3]);
}
enum EEdition : uint32_t {
    kEditionNone = 0, kEditionFull = SettingTag("TZRO"), kEditionMobile9 = SettingTag("SX09"),
    kEditionMobile10 = SettingTag("SX10"), kEditionMobile = SettingTag("SX2x"),
    kEditionOther = SettingTag("MO02")                  // not ours; Amp Jigsaw refuses it
};

// The chunk with its tag and length; empty: there is none
std::span<char const> FindSettingChunk(void const* pBlob, long lSize, uint32_t uTag);
EEdition FindEdition(void const* pBlob, long lSize);
// Appends a chunk to the setting that the shell has written, and answers the new size. pBlob null: only answers the
// size.
long AppendSettingChunk(void* pBlob, long lSize, uint32_t uTag, std::span<float const> values = {});
inline long AppendEdition(void* pBlob, long lSize, uint32_t uTag) { return AppendSettingChunk(pBlob, lSize, uTag); }
