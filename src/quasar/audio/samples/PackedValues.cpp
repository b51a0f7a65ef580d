/*
 * Stores floats as whole numbers of a few bits each, scaled to a range, and restores them. Write
 * and Read handle one array and put neither count, width nor range into the data, so both sides
 * must agree on them. The partial and bin functions add small headers with ranges and widths, and
 * each reader must follow the order of its writer.
 */
#include "quasar/audio/samples/PackedValues.h"
#include "quasar/audio/signals/BitPacking.h"
#include <algorithm>
#include <cmath>

namespace QuasarAudioLib2 {

// Rounds up to whole bytes: 3 values of 6 bits are 18 bits and take 3 bytes. The product is made
// in 64 bits, as it may exceed an int.
static int PackedSize(int iCount, int iBits) { return int((int64_t(iCount) * iBits + 7) / 8); }

void CPackedValues::Write(FileIO& io, float const* pValues, int iCount, int iBits, float fRange, bool bSigned)
{
    if (iCount < 1 || iBits < 1)
        return;
    const auto fSteps = float((1 << iBits) - 1);
    // Signed values are shifted up by the range first. With 10 bits and range 2, 0 becomes 2 *
    // 255.75 + 0.5 = 512, which Read turns into about 0.002.
    const float fScale = bSigned ? fSteps / fRange * 0.5f : fSteps / fRange, fOffset = bSigned ? fRange : 0.0f;
    m_vInts.resize(size_t(iCount));
    for (int i = 0; i < iCount; ++i) {
        const float f = std::fma(pValues[i] + fOffset, fScale, 0.5f);
        // The cast cuts off, so the 0.5 above makes it round. Negative numbers and NaN fail the
        // comparison and become 0, since casting them to unsigned is undefined.
        m_vInts[size_t(i)] = f > 0.0f ? uint32_t(std::min(f, fSteps)) : 0u;
    }
    m_vBytes.resize(size_t(PackedSize(iCount, iBits)));
    packBits(m_vInts.data(), iCount, iBits, m_vBytes.data());
    io.writeBytes(m_vBytes.data(), int(m_vBytes.size()));
}

bool CPackedValues::Read(FileIO& io, float* pValues, int iCount, int iBits, float fRange, bool bSigned)
{
    const int iBytes = PackedSize(iCount, iBits);
    // Checked before anything is unpacked, because unpackBits reads straight from the buffer. The
    // negated form also refuses a range that is NaN.
    if (iBits > 16 || iBytes > io.getRemaining() || !(fRange >= 0.0f && fRange <= 1e9f))
        return false;
    // With 0 bits the values stay as they were, so callers fill in defaults beforehand.
    if (iCount < 1 || iBits < 1)
        return true;
    m_vInts.resize(size_t(iCount));
    unpackBits(m_vInts.data(), iCount, iBits, reinterpret_cast<uint8_t const*>(io.peek()));
    const float fSteps = float((1 << iBits) - 1), fScale = (bSigned ? 2.0f * fRange : fRange) / fSteps;
    const float fLow = bSigned ? -fRange : 0.0f;
    // Rounding may carry the highest step just past the range.
    for (int i = 0; i < iCount; ++i)
        pValues[i] = std::clamp(std::fma(float(m_vInts[size_t(i)]), fScale, fLow), fLow, fRange);
    // peek didn't move the position, so the bytes are stepped over here.
    return io.seek(io.getPosition() + iBytes);
}

void CPackedValues::WritePartial(FileIO& io, int iCount, float const* pAmps, float const* pFreqs, float const* pPans,
                                 bool bNoPan)
{
    float fAmp = 0.0f, fFreq = 0.0f;
    bool bPan = false;
    for (int i = 0; i < iCount; ++i) {
        fAmp = std::max(fAmp, pAmps[i]);
        fFreq = std::max(fFreq, std::abs(pFreqs[i]));
        // The nearest places, 31/63 and 32/63, are half a step off the middle. Pans within a
        // quarter step of it aren't stored, and the reader sets exactly 0.5.
        bPan |= !bNoPan && std::abs(pPans[i] - 0.5f) > 0.25f / 63.0f; // none of the 64 places is the middle itself
    }
    // The ranges become divisors in Write, so they mustn't be 0. In a silent partial, frequency
    // deviations beyond 1 are clipped.
    if (!(fAmp > 0.0f))
        fAmp = fFreq = 1.0f;
    else if (!(fFreq > 0.0f))
        fFreq = 1.0f;
    io.writeValue(fAmp);
    io.writeValue(fFreq);
    io.writeValue(uint8_t(bPan));
    // With the 9 bytes above, 100 values take 9 + 100 + 125 = 234 bytes, and 75 more with pans.
    Write(io, pAmps, iCount, 8, fAmp);
    Write(io, pFreqs, iCount, 10, fFreq, true);
    if (bPan)
        Write(io, pPans, iCount, 6, 1.0f);
}

bool CPackedValues::ReadPartial(FileIO& io, int iCount, float* pAmps, float* pFreqs, float* pPans)
{
    float fAmp, fFreq;
    uint8_t uPan;
    if (!io.readValue(fAmp) || !io.readValue(fFreq) || !io.readValue(uPan) || !Read(io, pAmps, iCount, 8, fAmp) ||
        !Read(io, pFreqs, iCount, 10, fFreq, true))
        return false;
    // The range is the largest deviation, or 1 if there is none. None of the 1,024 steps is 0 itself
    if (fFreq == 1.0f && std::all_of(pFreqs, pFreqs + iCount, [](float f) { return std::abs(f) < 0.001f; }))
        std::fill_n(pFreqs, iCount, 0.0f);
    // Without stored pans, no bytes follow for them.
    if (uPan == 1)
        return Read(io, pPans, iCount, 6, 1.0f);
    std::fill_n(pPans, iCount, 0.5f);
    return true;
}

void CPackedValues::WriteBins(FileIO& io, int iQuarter, float fMax, float fMaxBelow, int iCount, float const* pAmps,
                              float const* pFreqs, float const* pPhases, bool bCompact)
{
    // Widths by quarter, the fourth also standing for later ones; the second row is the compact
    // one.
    static constexpr struct
    {
        int m_iAmp, m_iOther;
    } kBits[2][4] = { { { 15, 8 }, { 7, 7 }, { 6, 6 }, { 3, 2 } }, { { 13, 7 }, { 6, 6 }, { 5, 5 }, { 0, 0 } } };
    int iAmp = 0, iOther = 0;
    if (fMax >= 0.00001f) {
        const float fRatio = fMaxBelow / fMax;
        // Bins much softer than those given by fMaxBelow get fewer bits. In quarter 1, not
        // compact, a ratio of 20 leaves 7 - 2 = 5 for both widths.
        const int iLess = fRatio > 15.0f ? 2 : fRatio > 1.05f ? 1 : 0;
        iAmp = std::max(kBits[bCompact][std::min(iQuarter, 3)].m_iAmp - iLess, 0);
        iOther = std::max(kBits[bCompact][std::min(iQuarter, 3)].m_iOther - iLess, 0);
    }
    // No width exceeds 15, so two fit in a byte: 5 and 5 give 85.
    io.writeValue(uint8_t(iAmp << 4 | iOther));
    io.writeValue(uint8_t(iOther));
    io.writeValue(fMax);
    Write(io, pAmps, iCount, iAmp, fMax);
    // Nothing in the data tells whether frequencies follow, so the reader must pass null in the
    // same cases.
    if (pFreqs)
        Write(io, pFreqs, iCount, iOther, 1.0f);
    Write(io, pPhases, iCount, iOther, 2.0f);
}

bool CPackedValues::ReadBins(FileIO& io, int iCount, float* pAmps, float* pFreqs, float* pPhases)
{
    uint8_t uBits, uPhaseBits = 0;
    float fMax;
    // The second width is read only if phases are wanted, so a null pPhases suits only data
    // without that byte.
    if (!io.readValue(uBits) || (pPhases && !io.readValue(uPhaseBits)) || !io.readValue(fMax))
        return false;
    std::fill_n(pAmps, iCount, 0.0f);
    if (!Read(io, pAmps, iCount, uBits >> 4, fMax))
        return false;
    if (pFreqs) {
        std::fill_n(pFreqs, iCount, 0.0f);
        if (!Read(io, pFreqs, iCount, uBits & 15, 1.0f))
            return false;
    }
    if (!pPhases)
        return true;
    // The middle of the range 0 to 2, which stays if the width is 0.
    std::fill_n(pPhases, iCount, 1.0f);
    return Read(io, pPhases, iCount, uPhaseBits, 2.0f);
}
}
