/*
 * Keeps whole files or memory blocks in one buffer with a position that reads and writes move
 * along. An open function sets the mode, which decides who owns the buffer and what close does:
 * only a file being written reaches the disk, and only then. Writing grows the buffer as needed,
 * and for a caller's block passes the new address and size back. FileBuffer takes pieces out of
 * such a reader into memory of its own.
 */
#include "quasar/audio/samples/FileIO.h"
#include "platform/FileTools.h"
#include "platform/Paths.h"
#include <algorithm>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <new>

namespace QuasarAudioLib2 {

// Asks for at least one byte, because malloc(0) may return null, which would look like a failure
// here. The block must go back through std::free.
static char* Allocate(int iBytes, bool bZero = false)
{
    const auto uBytes = size_t(std::max(iBytes, 1));
    void* p = bZero ? std::calloc(uBytes, 1) : std::malloc(uBytes);
    if (!p)
        throw std::bad_alloc();
    return static_cast<char*>(p);
}

// Goes by the mode in which the buffer was opened, so each open function calls it before it sets
// its own mode. Otherwise a caller's block might be freed or an own one leaked.
void FileIO::FreeOwn()
{
    if (m_eMode == kReadFile || m_eMode == kWriteFile)
        std::free(m_pBuffer);
    m_pBuffer = nullptr;
    m_iLength = m_iCapacity = m_iPosition = 0;
}

bool FileIO::openRead(std::string const& sPath)
{
    FreeOwn();
    m_eMode = kReadFile;
    unsigned long long ullSize = 0;
    if (!VXFSUtils::fileSizeAndTimes(sPath, &ullSize, nullptr, nullptr) || ullSize == 0 || ullSize >= INT_MAX)
        return false;
    std::FILE* pFile = std::fopen(sPath.c_str(), "rb");
    if (!pFile)
        return false;
    const int iSize = int(ullSize);
    // Asks for one byte more than the size. If a file of 100 bytes yields 101, it has grown; if
    // not, the spare byte takes the closing zero. Allocate isn't used, as it would throw before
    // the file is closed.
    m_pBuffer = static_cast<char*>(std::malloc(size_t(iSize) + 1));
    const size_t uRead = m_pBuffer ? std::fread(m_pBuffer, 1, size_t(iSize) + 1, pFile) : 0;
    std::fclose(pFile);
    if (!m_pBuffer)
        throw std::bad_alloc();
    if (uRead == 0 || uRead > size_t(iSize)) { // it grew meanwhile: somebody is still writing it
        FreeOwn();
        return false;
    }
    m_pBuffer[uRead] = 0;
    // May be less than the size asked for at first, if the file has shrunk.
    m_iLength = int(uRead);
    m_iCapacity = iSize;
    return true;
}

bool FileIO::openWrite(std::string const& sPath, int iCapacity)
{
    FreeOwn();
    m_eMode = kWriteFile;
    // Finds a missing folder now rather than at close. A bare file name has an empty parent, which
    // means the current folder.
    if (sPath.empty() || !VXFSUtils::isDirectory(VXPathUtils::deleteLastPathComponent(sPath).empty()
                                                     ? "."
                                                     : VXPathUtils::deleteLastPathComponent(sPath)))
        return false;
    m_pBuffer = Allocate(iCapacity);
    m_iCapacity = iCapacity;
    m_sPath = sPath;
    return true;
}

bool FileIO::openReadMemory(char const* pData, int iSize)
{
    FreeOwn();
    m_eMode = kReadMemory;
    m_pBuffer = const_cast<char*>(pData); // only read
    m_iLength = m_iCapacity = iSize;
    return true;
}

// Writing starts at the front of the block. It may be null with size 0: the first write then
// allocates it.
bool FileIO::openWriteMemory(char** ppData, int* piSize)
{
    FreeOwn();
    m_eMode = kWriteMemory;
    m_ppCallerData = ppData;
    m_piCallerSize = piSize;
    m_pBuffer = *ppData;
    m_iCapacity = *piSize;
    return true;
}

bool FileIO::close()
{
    bool bWritten = true;
    // Must come before FreeOwn, which resets buffer and position. Only the bytes up to the
    // position are written, not the whole capacity.
    if (m_eMode == kWriteFile && m_pBuffer)
        bWritten = ReplaceFileContent(m_sPath, { m_pBuffer, size_t(m_iPosition) });
    FreeOwn();
    return bWritten;
}

bool FileIO::seek(int iOffset)
{
    if (!IsReading())
        return false;
    // Moves even when it answers false: with 10 bytes, seek(12) goes to 10.
    m_iPosition = std::clamp(iOffset, 0, m_iLength);
    return m_iPosition == iOffset;
}

void FileIO::getContentsAsString(std::string& s, int iFrom) const
{
    const int iEnd = IsReading() ? m_iLength : m_iPosition;
    // If there is nothing to copy, s keeps its old text.
    if (m_pBuffer && iFrom >= 0 && iEnd > iFrom)
        s.assign(m_pBuffer + iFrom, size_t(iEnd - iFrom));
}

void FileIO::resizeBuffer(int iCapacity)
{
    // Allocated before the old block is freed, so that a failure leaves the old one in place.
    char* p = Allocate(iCapacity);
    if (m_iPosition > 0)
        std::memcpy(p, m_pBuffer, size_t(std::min(m_iPosition, iCapacity)));
    std::free(m_pBuffer);
    m_pBuffer = p;
    m_iCapacity = iCapacity;
    // The caller's pointer still names the block that was just freed.
    if (m_eMode == kWriteMemory) {
        *m_ppCallerData = p;
        *m_piCallerSize = iCapacity;
    }
}

void FileIO::writeBytes(void const* p, int iBytes)
{
    if (iBytes < 1)
        return;
    // Added in 64 bits, as the sum may not fit an int.
    const long long llNeeded = (long long)m_iPosition + iBytes;
    if (llNeeded >= INT_MAX)
        throw std::bad_alloc();
    // At least doubles, so that many small writes copy little. With capacity 100 and 90 bytes
    // written, 20 more need 110 and get 200.
    if (llNeeded >= m_iCapacity) // one byte stays free
        resizeBuffer(int(std::min<long long>(std::max(2ll * m_iCapacity, llNeeded + 1), INT_MAX)));
    std::memcpy(m_pBuffer + m_iPosition, p, size_t(iBytes));
    m_iPosition += iBytes;
}

bool FileIO::readBytes(void* p, int iBytes)
{
    if (iBytes < 0 || iBytes > getRemaining())
        return false;
    if (iBytes > 0)
        std::memcpy(p, m_pBuffer + m_iPosition, size_t(iBytes));
    m_iPosition += iBytes;
    return true;
}

FileBuffer::~FileBuffer() { std::free(m_p); }

// Doesn't keep the old contents. A block that is large enough is reused without being cleared.
void FileBuffer::MakeRoom(int iBytes)
{
    if (m_p && m_iCapacity >= iBytes)
        return;
    char* p = Allocate(iBytes, true);
    std::free(m_p);
    m_p = p;
    m_iCapacity = iBytes;
}

void FileBuffer::setContents(char const* p, int iBytes)
{
    // The new block is filled before the old one goes, so p may point into the present contents.
    char* pNew = Allocate(iBytes, true);
    if (p && iBytes > 0)
        std::memcpy(pNew, p, size_t(iBytes));
    std::free(m_p);
    m_p = pNew;
    m_iCapacity = m_iSize = iBytes;
}

bool FileBuffer::readBufferFromFile(FileIO& io, int iBytes)
{
    m_iSize = 0;
    if (iBytes < 0)
        return false;
    const int iThere = std::min(iBytes, io.getRemaining()); // a wrong count asks for no more than the file holds
    MakeRoom(iThere);
    // A short file still leaves its bytes here: if 100 are asked for and 60 remain, size() is 60
    // and the answer false.
    m_iSize = io.readBytes(m_p, iThere) ? iThere : 0;
    return m_iSize == iBytes;
}
}
