#pragma once
#include <cstdint>
#if defined(__SSE2__)
#include <immintrin.h>
#endif

// While one of these lives, this thread treats denormal numbers as zero, so that recursions that ring out cost no time.
// The mode that was set before comes back at the end.
class CFlushDenormals
{
public:
#if defined(__SSE2__)
    CFlushDenormals() noexcept : m_uMode(_mm_getcsr()) { _mm_setcsr(m_uMode | 0x8040); }
    ~CFlushDenormals() { _mm_setcsr(m_uMode); }
private:
    uint32_t m_uMode;
#elif defined(__aarch64__)
    CFlushDenormals() noexcept
    {
        asm volatile("mrs %0, fpcr" : "=r"(m_uMode));
        asm volatile("msr fpcr, %0" : : "r"(m_uMode | (uint64_t(1) << 24)));
    }
    ~CFlushDenormals() { asm volatile("msr fpcr, %0" : : "r"(m_uMode)); }
private:
    uint64_t m_uMode;
#else
    CFlushDenormals() noexcept {}
#endif
public:
    CFlushDenormals(const CFlushDenormals&) = delete;
    CFlushDenormals& operator=(const CFlushDenormals&) = delete;
};
