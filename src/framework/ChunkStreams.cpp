/*
 * Reads, writes and byte-swaps tagged records, all on one cursor: m_pPosition stands behind the
 * current record, m_pBody at its next value. Finding a record or writing a header enters it and
 * sets both; the value calls then go through Take, which moves m_pBody alone. A failed search or
 * header call leaves m_pBody null, so that value calls after it transfer nothing.
 */
#include "framework/ChunkStreams.h"
#include "platform/SystemServices.h"
#include <bit>
#include <cstring>

inline namespace vxdsp {

CChunkCursor::THeader CChunkCursor::HeaderAt(unsigned char const* p) const
{
    // Copied out because record lengths need not be multiples of 4, so a header can start at an
    // unaligned address.
    THeader header;
    std::memcpy(&header, p, sizeof header);
    return header;
}

unsigned char* CChunkCursor::Take(unsigned long uBytes)
{
    // Fits lets lengths from 1 to 7 pass, and Enter then puts the body behind the record's end:
    // length 5 gives -3 bytes left. The sign is tested before the cast, which would turn -3 into a
    // huge number.
    if (!m_pBody || GetBytesLeft() < 0 || uBytes > (unsigned long)GetBytesLeft())
        return nullptr;
    unsigned char* p = m_pBody;
    m_pBody += uBytes;
    return p;
}

bool CChunkReader::FindNextChunk(unsigned uTag, unsigned char const** ppBody, int& iLength)
{
    m_pBody = nullptr;
    // Walks with a local pointer: a search that finds nothing leaves m_pPosition alone, so another
    // tag can be looked for from the same place. Fits demands a length of at least 1, without
    // which p would stand still.
    for (unsigned char* p = m_pPosition; m_pEnd - p >= kHeader;) {
        const THeader header = HeaderAt(p);
        if (!Fits(p, header.m_iLength))
            break;
        if (header.m_uTag == uTag) {
            Enter(p, header.m_iLength);
            *ppBody = m_pBody;
            iLength = header.m_iLength;
            return true;
        }
        p += header.m_iLength;
    }
    *ppBody = nullptr;
    iLength = 0;
    return false;
}
bool CChunkReader::FindChunk(unsigned uTag, unsigned char const** ppBody, int& iLength)
{
    Rewind();
    return FindNextChunk(uTag, ppBody, iLength);
}
bool CChunkReader::FindChunk(unsigned uTag)
{
    Rewind();
    return FindNextChunk(uTag);
}
bool CChunkReader::FindNextChunk(unsigned uTag)
{
    unsigned char const* pBody;
    int iLength;
    return FindNextChunk(uTag, &pBody, iLength);
}

int CChunkReader::ReadInt32()
{
    int i = 0;
    ReadStruct(&i, 4);
    return i;
}
float CChunkReader::ReadFloat() { return std::bit_cast<float>(ReadInt32()); }
unsigned long CChunkReader::ReadFloatBuffer(float* pTo, unsigned long uCount)
{
    // The first test keeps 4 * uCount from wrapping round. With 10 bytes left, 3 floats need 12:
    // the result is 0 and nothing is consumed.
    return uCount <= SIZE_MAX / 4 && ReadStruct(pTo, 4 * uCount) ? uCount : 0;
}
unsigned long CChunkReader::ReadStruct(void* pTo, unsigned long uBytes)
{
    unsigned char const* p = Take(uBytes);
    if (!p)
        return 0;
    std::memcpy(pTo, p, uBytes);
    return uBytes;
}

bool CChunkWriter::WriteChunkHeader(unsigned uTag, int iLength)
{
    m_pBody = nullptr;
    // Stricter than the reader, as the 8 header bytes are written into the record: length 16
    // leaves 8 for the body.
    if (iLength < kHeader || !Fits(m_pPosition, iLength))
        return false;
    const THeader header = { uTag, iLength };
    std::memcpy(m_pPosition, &header, sizeof header);
    Enter(m_pPosition, iLength);
    return true;
}
unsigned long CChunkWriter::WriteFloatBuffer(float const* p, unsigned long uCount)
{
    return uCount <= SIZE_MAX / 4 && WriteStruct(p, 4 * uCount) ? uCount : 0;
}
unsigned long CChunkWriter::WriteStruct(void const* p, unsigned long uBytes)
{
    unsigned char* pTo = Take(uBytes);
    if (!pTo)
        return 0;
    std::memcpy(pTo, p, uBytes);
    return uBytes;
}

bool CChunkSwapper::FindAndSwapNextChunk(unsigned& uTag, unsigned char** ppBody, int& iLength)
{
    m_pBody = nullptr;
    *ppBody = nullptr;
    iLength = 0;
    if (m_pEnd - m_pPosition < kHeader)
        return false;
    // The length can be judged only after the swap. If it doesn't fit, the header stays swapped
    // and m_pPosition stays in front of it, so callers must stop at the first false.
    PSwapInt32(m_pPosition, 2);
    const THeader header = HeaderAt(m_pPosition);
    if (!Fits(m_pPosition, header.m_iLength))
        return false;
    Enter(m_pPosition, header.m_iLength);
    uTag = header.m_uTag;
    *ppBody = m_pBody;
    iLength = header.m_iLength;
    return true;
}
int CChunkSwapper::ReadAndSwapInt32()
{
    unsigned char* p = Take(4);
    int i = 0;
    if (p) {
        SwapInt32(p);
        std::memcpy(&i, p, 4);
    }
    return i;
}
float CChunkSwapper::ReadAndSwapFloat() { return std::bit_cast<float>(ReadAndSwapInt32()); }
}
