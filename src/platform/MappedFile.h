#pragma once
#include <cstddef>
#include <memory>
#include <string>

inline namespace vxdsp {

// A whole file as read-only memory. Everybody who opens it at the same time shares it.
class CMappedFile
{
public:
    static std::shared_ptr<const CMappedFile> Open(std::string const& sPath); // null: empty or missing
    ~CMappedFile();
    CMappedFile(const CMappedFile&) = delete;
    CMappedFile& operator=(const CMappedFile&) = delete;

    unsigned char const* Bytes() const { return m_pBytes; }
    size_t Size() const { return m_uSize; }
    void Prefetch(size_t uFrom, size_t uBytes) const; // reads a part ahead, so that using it doesn't wait for the disk

private:
    CMappedFile(unsigned char const* pBytes, size_t uSize) : m_pBytes(pBytes), m_uSize(uSize) {}
    unsigned char const* m_pBytes;
    size_t m_uSize;
};
}
