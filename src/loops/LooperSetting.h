#pragma once
#include "framework/StoredSetting.h"
#include "platform/FileRef.h"
#include <bit>

inline namespace vxdsp {

// A setting of the player or the recorder, to be read. Values stand one place later than in others, because the first
// place says whether a file follows. Records, like the file's name, begin at a fixed place.
class CLooperSetting : public CStoredSetting
{
public:
    static constexpr uint32_t kFileRecord = 0x46494C45; // "FILE", as a number

    // lPlaces: before the records
    CLooperSetting(void const* pBlob, long lSize, long lPlaces)
        : CStoredSetting(pBlob, lSize), m_lStored(long(Header().count))
    {
        SetCount(lPlaces); // where Records looks for them
    }
    long NumValues() const { return std::min(m_lStored, Count() - 1); } // one more than there are, as they count from 1
    float Value(long lIndex) const { return Get(lIndex + 1); }
    bool HasFile() const { return std::bit_cast<uint32_t>(Get(0, 0.0f)) != 0; }
    bool FindFile(CFileRef& file) const
    {
        const auto record = Record(kFileRecord);
        return file.SetFromBinaryPList(KolxAdopt(__KolxData::Create(record.data(), long(record.size()))).Get(), true);
    }

private:
    const long m_lStored;
};
}
