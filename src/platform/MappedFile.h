#pragma once
#include <cstddef>
#include <memory>
#include <string>

// A whole file as memory, read-only. All who open it at the same time share it.
class CMappedFile
{
public:
    static std::shared_ptr<const CMappedFile> Open(std::string const& sPath); // null when that can't be
    ~CMappedFile();
    CMappedFile(const CMappedFile&) = delete;
    CMappedFile& operator=(const CMappedFile&) = delete;

    unsigned char const* Bytes() const { return m_pBytes; }
    size_t Size() const { return m_uSize; }
    void Prefetch(size_t uFrom, size_t uBytes) const; // so that reading it does not wait for the disk

private:
    CMappedFile(unsigned char const* pBytes, size_t uSize) : m_pBytes(pBytes), m_uSize(uSize) {}
    unsigned char const* m_pBytes;
    size_t m_uSize;
};
