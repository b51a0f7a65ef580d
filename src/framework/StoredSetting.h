#pragma once
#include "framework/ChunkStreams.h"
#include <cstdint>
#include <span>
#include <vector>

inline namespace vxdsp {

class CPlugInShell;

// The head of a setting. Floats follow: usually the value of each parameter at its index, where no parameter has index
// 0. Some plug-ins add records behind them.
struct tSetHeader
{
    uint32_t size; // of the whole setting
    uint16_t version;
    uint8_t swapped; // not 0: written in the other byte order
    uint8_t subType; // 0: any
    uint32_t count;  // of the values
    uint32_t magic1, magic2;
    uint32_t plugInID;
};
static_assert(sizeof(tSetHeader) == 24);
tSetHeader ReadSetHeader(void const* pBlob); // copies it unswapped; the blob needn't be aligned

// A copy of a setting, which can be changed before it is loaded or given to a host
class CStoredSetting
{
public:
    // Stands for a parameter that the plug-in didn't have when it stored the setting
    static constexpr float kMissing = 1e30f;

    CStoredSetting() = default;                             // a header of zeros
    CStoredSetting(tSetHeader const& header, long lValues); // with that many values, which are 0
    CStoredSetting(void const* pBlob, long lSize);          // at least a header, in this machine's byte order
    // From a file or a host: in any byte order and perhaps damaged, so ask IsWhole
    static CStoredSetting FromOutside(CPlugInShell& shell, void const* pBlob, long lSize);
    bool IsWhole() const; // false: cut off, or too short for its values

    tSetHeader Header() const { return ReadSetHeader(m_vBytes.data()); }
    void SetHeader(tSetHeader const& header);
    void const* Data() const { return m_vBytes.data(); }
    long Size() const { return long(m_vBytes.size()); }

    long Count() const;                              // of the values
    float Get(long i, float fNone = kMissing) const; // fNone: the answer if there is no place i
    void Set(long i, float fValue);                  // does nothing if there is no place i
    void SetCount(long lValues);                     // only says how many there are; for forms of their own

    bool HasRecord(uint32_t uTag) const;
    // Both answers point into this object
    std::span<unsigned char const> Record(uint32_t uTag) const&; // the first one's contents; empty if there is none
    std::span<unsigned char const> Record(uint32_t uTag) && = delete;
    CChunkReader Records() const&;
    CChunkReader Records() && = delete;

    void AddRecord(uint32_t uTag, void const* pBytes = nullptr, size_t uBytes = 0);
    void Add(void const* pBytes, size_t uBytes); // to the record that was added last
    void AddInt32(int32_t i) { Add(&i, sizeof i); }
    void AddFloat(float f) { Add(&f, sizeof f); }
    void Append(void const* pBytes, size_t uBytes); // behind everything, without a record
    void AppendZeros(size_t uBytes);

private:
    void StoreSize();

    std::vector<unsigned char> m_vBytes = std::vector<unsigned char>(sizeof(tSetHeader));
    size_t m_uRecord = 0; // where the last record that was added begins
};
}
