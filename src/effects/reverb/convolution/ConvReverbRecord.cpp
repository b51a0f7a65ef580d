/*
 * Turns a stored settings blob of any version into one fixed record and finds parameters in it.
 * Read copies what is there over zeroes, HasValue tells which values the blob really held, and
 * Convert gives old values their present meaning. Value and Waiting share Place, so a parameter's
 * two values follow the same index rules.
 */
#include "effects/reverb/convolution/ConvReverbRecord.h"
#include "effects/reverb/convolution/ConvReverbParams.h"
#include <algorithm>
#include <cstddef>
#include <cstring>

inline namespace vxdsp {

using namespace ConvReverb;

using TRecord = TConvReverbRecord;
static_assert(sizeof(TRecord) == 10368 && offsetof(TRecord, m_uMode) == 96 && offsetof(TRecord, m_afWaiting) == 328 &&
              offsetof(TRecord, m_iReferenceSize) == 1572 && offsetof(TRecord, m_afValues63) == 1832 &&
              offsetof(TRecord, m_acLongPath) == 2000 && offsetof(TRecord, m_aucReference) == 3024 &&
              offsetof(TRecord, m_afValues85) == 10192);

TRecord TRecord::Read(void const* pBlob, long lSize)
{
    TRecord record{};
    std::memcpy(&record, pBlob, size_t(std::clamp(lSize, long(sizeof(tSetHeader)), long(sizeof record))));
    // HasValue and Path trust this size, so it must not exceed what was passed in.
    record.m_Header.size = uint32_t(std::min(long(record.m_Header.size), lSize));
    return record;
}

void TRecord::SetPath(std::string const& sPath)
{
    if (sPath.size() < sizeof m_acPath - 1)
        std::memcpy(m_acPath, sPath.data(), sPath.size());
    else if (sPath.size() < sizeof m_acLongPath)
        std::memcpy(m_acLongPath, sPath.data(), sPath.size());
}

std::string TRecord::Path() const
{
    if (m_Header.size < offsetof(TRecord, m_afValues63))
        return "";
    if (m_acPath[0])
        return std::string(m_acPath, strnlen(m_acPath, sizeof m_acPath));
    return m_Header.version > 3 ? std::string(m_acLongPath, strnlen(m_acLongPath, sizeof m_acLongPath)) : "";
}

float* TRecord::Place(int i, bool bWaiting)
{
    // The three blocks cover 1 to 55, 63 to 83 and 85 to 106; other indexes give null.
    if (i > 0 && i < int(std::size(m_afValues)))
        return &(bWaiting ? m_afWaiting : m_afValues)[i];
    if (i >= kEQOn && i < kEQOn + int(std::size(m_afValues63)))
        return &(bWaiting ? m_afWaiting63 : m_afValues63)[i - kEQOn];
    if (i >= kPreDelaySync && i < kPreDelaySync + int(std::size(m_afValues85)))
        return &(bWaiting ? m_afWaiting85 : m_afValues85)[i - kPreDelaySync];
    return nullptr;
}

bool TRecord::HasValue(int i) const
{
    if (i == kBalanceHeight && m_Header.version < 6)
        return false;
    const size_t uEnd = size_t(reinterpret_cast<char const*>(const_cast<TRecord*>(this)->Value(i)) -
                               reinterpret_cast<char const*>(this)) +
                        sizeof(float);
    // kSize, index 86, needs version 5 and a size of at least 10200, where its float ends.
    const int iVersion = i < kEQOn ? 0 : i < kPreDelaySync ? 3 : 5;
    return m_Header.version >= iVersion && uEnd <= m_Header.size && (i >= kEQOn || i < int(m_Header.count));
}

void TRecord::Convert(float fSizePreset)
{
    const int iVersion = m_Header.version;
    // Run this once per record: -20 becomes offset -20 and pre-delay 0, and a second run would
    // clear the offset.
    if (iVersion < 2) { // a negative pre-delay was an offset into the file
        m_afValues[kOffset] = std::min(m_afValues[kPreDelay], 0.0f);
        m_afValues[kPreDelay] = std::max(m_afValues[kPreDelay], 0.0f);
    }
    // Quality 4 with a preset of 100 gives size 400, unless the length was preserved.
    if (iVersion < 5) { // a lower quality made the response longer
        *Value(kSize) = m_afValues[kPreserveLength] <= 0.0f ? m_afValues[kQuality] * fSizePreset : fSizePreset;
        *Value(kSpreadHigh) = 1.0f;
        if (m_uMode != 1)
            m_afValues[kSpreadLow] = 1.0f;
    }
}
}
