/*
 * Packs small numbers into a stream of bits and reads them back. Both pass the bits through a
 * 32-bit buffer that needs at most 23 of them at a time.
 */
#include "quasar/audio/signals/BitPacking.h"

namespace QuasarAudioLib2 {

int packBits(const uint32_t* pValues, int iCount, int iWidth, uint8_t* pBytes)
{
    if (iWidth > 16 || iCount < 1)
        return 0;
    uint32_t uBits = 0;
    int iBits = 0, iBytes = 0;
    for (int i = 0; i < iCount; ++i) {
        // With a width of 3, the values 5 and 3 become 5 + 3 * 8 = 29, a single byte.
        uBits |= pValues[i] << iBits;
        for (iBits += iWidth; iBits >= 8; iBits -= 8) {
            pBytes[iBytes++] = uint8_t(uBits);
            uBits >>= 8;
        }
    }
    if (iBits > 0)
        pBytes[iBytes++] = uint8_t(uBits);
    return iBytes;
}

int unpackBits(uint32_t* pValues, int iCount, int iWidth, const uint8_t* pBytes)
{
    if (iWidth > 16 || iWidth < 1 || iCount < 1)
        return 0;
    uint32_t uBits = 0;
    int iBits = 0, iBytes = 0;
    for (int i = 0; i < iCount; ++i) {
        // Bytes are fetched only when needed, so none past the packed ones is read.
        for (; iBits < iWidth; iBits += 8)
            uBits |= uint32_t(pBytes[iBytes++]) << iBits;
        pValues[i] = uBits & ((1u << iWidth) - 1);
        uBits >>= iWidth;
        iBits -= iWidth;
    }
    return iBytes;
}
}
