#pragma once
#include <algorithm>
#include <cstddef>
#include <cstdint>

inline namespace vxdsp {

// Tagged records one behind the other in a buffer that belongs to the caller: a tag, the length of the whole record,
// its body. A length that makes no sense ends the stream.

class CChunkCursor
{
public:
    long GetBytesLeft() const { return m_pBody ? m_pPosition - m_pBody : 0; } // left in the current record

protected:
    CChunkCursor(unsigned char* pBuffer, unsigned long uSize)
        : m_pStart(pBuffer), m_pEnd(pBuffer + uSize), m_pPosition(pBuffer)
    {}

    struct THeader
    {
        uint32_t m_uTag;
        int32_t m_iLength;
    };
    static constexpr long kHeader = sizeof(THeader);
    THeader HeaderAt(unsigned char const* p) const;
    bool Fits(unsigned char const* pRecord, int iLength) const { return iLength >= 1 && iLength <= m_pEnd - pRecord; }
    void Enter(unsigned char* pRecord, int iLength)
    {
        m_pBody = pRecord + kHeader;
        m_pPosition = pRecord + iLength;
    }
    unsigned char* Take(unsigned long uBytes); // the next uBytes of the body; null: there are fewer

    unsigned char *m_pStart, *m_pEnd;
    unsigned char* m_pPosition;       // behind the current record
    unsigned char* m_pBody = nullptr; // the next value; null outside a record
};

class CChunkReader : private CChunkCursor
{
public:
    CChunkReader(unsigned char const* pBuffer, unsigned long uSize, bool b)
        : CChunkCursor(const_cast<unsigned char*>(pBuffer), uSize < kHeader ? 0 : uSize), m_b(b)
    {}
    void Rewind()
    {
        m_pPosition = m_pStart;
        m_pBody = nullptr;
    }
    bool FindChunk(unsigned uTag, unsigned char const** ppBody, int& iLength); // the first one
    // The next one behind the current record
    bool FindNextChunk(unsigned uTag, unsigned char const** ppBody, int& iLength);
    bool FindChunk(unsigned uTag);
    bool FindNextChunk(unsigned uTag);
    int ReadInt32();
    float ReadFloat();
    unsigned long ReadFloatBuffer(float* pTo, unsigned long uCount); // all uCount values, or 0
    unsigned long ReadStruct(void* pTo, unsigned long uBytes);
    unsigned char const* GetReadPointer() const { return m_pBody; }
    using CChunkCursor::GetBytesLeft;

private:
    [[maybe_unused]] bool m_b; // unused
};

class CChunkWriter : private CChunkCursor
{
public:
    CChunkWriter(unsigned char* pBuffer, unsigned long uSize) : CChunkCursor(pBuffer, uSize) {}
    bool WriteChunkHeader(unsigned uTag, int iLength); // iLength includes the header's 8 bytes; false: no room
    void WriteInt32(int i) { WriteStruct(&i, 4); }
    void WriteFloat(float f) { WriteStruct(&f, 4); }
    unsigned long WriteFloatBuffer(float const* p, unsigned long uCount); // all uCount values, or 0
    unsigned long WriteStruct(void const* p, unsigned long uBytes);
    unsigned char* GetWritePointer() const { return m_pBody; }
    using CChunkCursor::GetBytesLeft;
};

// Turns a stream of the other byte order into ours, in place: it swaps every header, and the values that the caller
// reads
class CChunkSwapper : private CChunkCursor
{
public:
    CChunkSwapper(unsigned char* pBuffer, unsigned long uSize) : CChunkCursor(pBuffer, uSize) {}
    bool FindAndSwapNextChunk(unsigned& uTag, unsigned char** ppBody, int& iLength);
    int ReadAndSwapInt32();
    float ReadAndSwapFloat();
    unsigned char* GetReadWritePointer() const { return m_pBody; }
};

// The same for a copy: swapBody(swapper, tag, length) is called for every record
template <class F> void CopyAndSwapChunks(unsigned char* pTo, unsigned char const* pFrom, long lSize, F&& swapBody)
{
    std::copy_n(pFrom, lSize, pTo);
    CChunkSwapper swapper(pTo, (unsigned long)lSize);
    unsigned uTag;
    unsigned char* pBody;
    int iLength;
    while (swapper.FindAndSwapNextChunk(uTag, &pBody, iLength))
        swapBody(swapper, uTag, iLength);
}
}
