#pragma once
#include <cstdint>

namespace QuasarAudioLib2 {

// Numbers of iWidth bits, up to 16, one behind the other, the lowest bit first. Both answer the size of the packed
// bytes: 0 when there is nothing to do or the width is too large. Numbers that need more bits spoil those after them.
int packBits(const uint32_t* pValues, int iCount, int iWidth, uint8_t* pBytes);
int unpackBits(uint32_t* pValues, int iCount, int iWidth, const uint8_t* pBytes);
}
