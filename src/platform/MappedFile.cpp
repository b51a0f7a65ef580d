/*
 * Maps regular files read-only and lets callers that open the same file at the same size share one
 * mapping. Open finds it by device and inode under a lock, in a table of weak pointers, which
 * don't keep a mapping alive. Releasing the last shared pointer unmaps the file.
 */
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
    using TFile = std::pair<dev_t, ino_t>; // a new file may have taken over the path
    static TForever<std::map<TFile, std::weak_ptr<const CMappedFile>>> s_Open;
    const std::lock_guard lock(s_Mutex);
    std::erase_if(*s_Open, [](auto const& entry) { return entry.second.expired(); });
    const int iFile = open(sPath.c_str(), O_RDONLY | O_CLOEXEC);
    if (iFile < 0)
        return nullptr;
    std::shared_ptr<const CMappedFile> pFile;
    if (struct stat info; fstat(iFile, &info) == 0 && S_ISREG(info.st_mode) && info.st_size > 0) {
        const size_t uSize = size_t(info.st_size);
        std::weak_ptr<const CMappedFile>& pShared = (*s_Open)[{ info.st_dev, info.st_ino }];
        pFile = pShared.lock();
        // A file that has grown or shrunk gets a new mapping, while earlier holders keep theirs.
        if (!pFile || pFile->Size() != uSize) {
            void* const p = mmap(nullptr, uSize, PROT_READ, MAP_SHARED, iFile, 0);
            if (p != MAP_FAILED)
                madvise(p, uSize, MADV_SEQUENTIAL);
            pFile.reset(p != MAP_FAILED ? new CMappedFile(static_cast<unsigned char*>(p), uSize) : nullptr);
            pShared = pFile;
        }
    }
    // The mapping stays valid without the descriptor.
    close(iFile);
    return pFile;
}

CMappedFile::~CMappedFile() { munmap(const_cast<unsigned char*>(m_pBytes), m_uSize); }

void CMappedFile::Prefetch(size_t uFrom, size_t uBytes) const
{
    static const size_t s_uPage = size_t(sysconf(_SC_PAGESIZE));
    // Clamping the length first keeps the sum from overflowing. With 4096-byte pages and a file of
    // 10000 bytes, 3000 bytes from 5000 end at 8000, so only the page at 4096 is touched.
    const size_t uEnd = uFrom < m_uSize ? uFrom + std::min(uBytes, m_uSize - uFrom) : 0;
    for (size_t i = uFrom / s_uPage * s_uPage; i < uEnd; i += s_uPage)
        (void)*static_cast<unsigned char const volatile*>(m_pBytes + i);
}
}
