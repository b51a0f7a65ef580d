#pragma once
#include "framework/PlugInShell.h"
#include "platform/FileRef.h"

// The form of the player's and the recorder's settings: values begin one place later than in others, because a word
// before them says whether a file follows. Chunks, like the file's name, begin at a fixed place.
class CLooperSettings
{
public:
    static constexpr uint32_t kFileChunk = 0x46494C45; // "FILE", as a number
    struct TChunk
    {
        uint32_t m_uID;
        KolxRef<__KolxData> m_pData; // or null: it is left out
    };

    explicit constexpr CLooperSettings(long lChunksAt) : m_lChunksAt(lChunksAt) {}

    void Swap(unsigned char* pTo, unsigned char const* pFrom, long lSize) const;
    long NumValues(tSetHeader const& header) const; // one more than there are, as they count from 1
    static float ValueAt(void const* pBlob, long lIndex);
    bool GetValue(void const* pBlob, long lSize, long lIndex, float& fValue) const; // of a compatible setting
    static bool HasFile(void const* pBlob);
    KolxRef<__KolxData> FindChunk(void const* pBlob, uint32_t uID) const;
    bool FindFile(void const* pBlob, CFileRef& file) const;

    long Size(std::span<TChunk const> chunks) const;
    // pBuffer has that size and already holds header and values as other settings do
    void Finish(void* pBuffer, long lValues, bool bFile, std::span<TChunk const> chunks) const;

private:
    long m_lChunksAt;
};
