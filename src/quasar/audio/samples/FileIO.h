#pragma once
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <string>
#include <type_traits>

namespace QuasarAudioLib2 {

// The bytes of a file or of a block of memory, read or written as little-endian numbers. Files are read whole when they
// are opened, and written whole when they are closed: beside the old one, which they then replace.
//
// Reading behind the end gives nothing, leaves the position where it is and answers false.
class FileIO
{
public:
    FileIO() = default;
    FileIO(FileIO const&) = delete;
    FileIO& operator=(FileIO const&) = delete;
    ~FileIO() { FreeOwn(); } // a file that was not closed is not written

    bool openRead(std::string const& sPath); // an empty file can't be opened
    bool openWrite(std::string const& sPath, int iCapacity);
    bool openReadMemory(char const* pData, int iSize); // stays the caller's
    // The caller's block, made by malloc. When it grows, both variables follow; the position tells how much was
    // written.
    bool openWriteMemory(char** ppData, int* piSize);
    bool close();

    int getPosition() const { return m_iPosition; }
    int getLength() const { return m_iLength; }
    int getRemaining() const { return m_iLength - m_iPosition; }
    bool seek(int iOffset); // while reading
    void getContentsAsString(std::string& s, int iFrom) const;
    void resizeBuffer(int iCapacity);

    template <class T> void writeValue(T value)
    {
        static_assert(std::is_arithmetic_v<T>);
        writeBytes(&value, sizeof value);
    }
    void writeBytes(void const* p, int iBytes);
    template <class T> bool readValue(T& value) { return readBytes(&value, sizeof value); }
    bool readBytes(void* p, int iBytes);
    char const* peek() const { return m_pBuffer + m_iPosition; }

private:
    enum EMode { kReadFile, kWriteFile, kReadMemory, kWriteMemory };
    bool IsReading() const { return m_eMode == kReadFile || m_eMode == kReadMemory; }
    void FreeOwn();

    std::string m_sPath; // to be written
    char* m_pBuffer = nullptr;
    char** m_ppCallerData = nullptr;
    int* m_piCallerSize = nullptr;
    int m_iLength = 0; // bytes that can be read
    int m_iCapacity = 0;
    int m_iPosition = 0; // while writing, also how much there is
    EMode m_eMode = kReadFile;
};

// The bytes that write(FileIO&) has written; none if it answers false
template <class F> std::string WrittenBytes(F&& write)
{
    struct TBlock
    {
        ~TBlock() { std::free(m_p); }
        char* m_p = nullptr;
        int m_iSize = 0;
    } block;
    FileIO io;
    io.openWriteMemory(&block.m_p, &block.m_iSize);
    return write(io) ? std::string(block.m_p, size_t(io.getPosition())) : std::string();
}

// A block of bytes out of a file
class FileBuffer
{
public:
    FileBuffer() = default;
    FileBuffer(FileBuffer const&) = delete;
    FileBuffer& operator=(FileBuffer const&) = delete;
    ~FileBuffer();

    void setContents(char const* p, int iBytes); // null: zeros
    // As many bytes as there are, up to the given number. False when there are fewer.
    bool readBufferFromFile(FileIO& io, int iBytes);

    char* data() { return m_p; }
    char const* data() const { return m_p; }
    int size() const { return m_iSize; }

private:
    void MakeRoom(int iBytes);

    char* m_p = nullptr;
    int m_iCapacity = 0, m_iSize = 0;
};
}
