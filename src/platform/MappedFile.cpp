#include "platform/MappedFile.h"
#include "platform/Forever.h"
#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>
#include <algorithm>
#include <map>
#include <mutex>

inline namespace vxdsp {

static std::mutex s_Mutex;

std::shared_ptr<const CMappedFile> CMappedFile::Open(std::string const& sPath)
{
    static TForever<std::map<std::string, std::weak_ptr<const CMappedFile>>> s_Open;
    const std::lock_guard lock(s_Mutex);
    std::erase_if(*s_Open, [](auto const& entry) { return entry.second.expired(); });
    if (const auto it = s_Open->find(sPath); it != s_Open->end())
        if (auto pShared = it->second.lock())
            return pShared;

    const int iFile = open(sPath.c_str(), O_RDONLY | O_CLOEXEC);
    if (iFile < 0)
        return nullptr;
    struct stat info;
    void* p = MAP_FAILED;
    if (fstat(iFile, &info) == 0 && S_ISREG(info.st_mode) && info.st_size > 0)
        p = mmap(nullptr, size_t(info.st_size), PROT_READ, MAP_SHARED, iFile, 0);
    close(iFile);
    if (p == MAP_FAILED)
        return nullptr;
    madvise(p, size_t(info.st_size), MADV_SEQUENTIAL);
    std::shared_ptr<const CMappedFile> pFile(new CMappedFile(static_cast<unsigned char*>(p), size_t(info.st_size)));
    (*s_Open)[sPath] = pFile;
    return pFile;
}

CMappedFile::~CMappedFile() { munmap(const_cast<unsigned char*>(m_pBytes), m_uSize); }

void CMappedFile::Prefetch(size_t uFrom, size_t uBytes) const
{
    static const size_t s_uPage = size_t(sysconf(_SC_PAGESIZE));
    const size_t uEnd = uFrom < m_uSize ? uFrom + std::min(uBytes, m_uSize - uFrom) : 0;
    for (size_t i = uFrom / s_uPage * s_uPage; i < uEnd; i += s_uPage)
        (void)*static_cast<unsigned char const volatile*>(m_pBytes + i);
}
}
