/*
 * Replaces the C library's pread and read in the test program, to let reads fail at a chosen
 * place. A request that would end behind s_lDriveFails fails whole with EIO: at 1000, 512 bytes
 * from 488 succeed, from 489 they don't.
 */
#pragma once
#include <atomic>
#include <cerrno>
#include <limits>
#include <sys/syscall.h>
#include <unistd.h>

// The drive fails behind this byte of each file
constexpr long kNeverFails = std::numeric_limits<long>::max();
static std::atomic<long> s_lDriveFails{ kNeverFails };
extern "C" ssize_t pread(int iFile, void* pTo, size_t uBytes, off_t lFrom)
{
    if (lFrom + long(uBytes) <= s_lDriveFails)
        return syscall(SYS_pread64, iFile, pTo, uBytes, lFrom);
    errno = EIO;
    return -1;
}
extern "C" ssize_t read(int iFile, void* pTo, size_t uBytes) // libsndfile's
{
    if (s_lDriveFails != kNeverFails && lseek(iFile, 0, SEEK_CUR) + long(uBytes) > s_lDriveFails) {
        errno = EIO;
        return -1;
    }
    return syscall(SYS_read, iFile, pTo, uBytes);
}
