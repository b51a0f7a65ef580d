#pragma once
#include <cfenv>
#include <cstdint>
#if defined(__SSE2__)
    #include <immintrin.h>
#endif

inline namespace vxdsp {

// While such an object exists, this thread treats denormal numbers as zero, so that recursions that ring out cost no
// time, and no calculation ends the process, even if the host has switched floating-point exceptions on. Its destructor
// restores the mode that was set before.
class CFlushDenormals
{
public:
#if defined(__SSE2__)
    CFlushDenormals() noexcept : m_uMode(_mm_getcsr())
    {
        if (!IsOn())
            _mm_setcsr(m_uMode | kMode);
    }
    ~CFlushDenormals()
    {
        if (!IsOn())
            _mm_setcsr(m_uMode);
    }

private:
    static constexpr uint32_t kMode = 0x8040 | 0x1F80;                // denormals are zero, exceptions are masked
    bool IsOn() const noexcept { return (m_uMode & kMode) == kMode; } // most hosts have set this mode already
    const uint32_t m_uMode;
#elif defined(__aarch64__)
    CFlushDenormals() noexcept
    {
        constexpr uint64_t kFlush = 1 << 24, kExceptions = 0x9F00;
        asm volatile("mrs %0, fpcr" : "=r"(m_uMode));
        asm volatile("msr fpcr, %0" : : "r"((m_uMode & ~kExceptions) | kFlush));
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

// For work beside blocks: while such an object exists, no calculation on this thread ends the process either, but
// denormal numbers are treated as before. New threads need one, too, because they inherit the mode of the thread that
// starts them.
class CNoFloatExceptions
{
public:
    CNoFloatExceptions() noexcept { std::feholdexcept(&m_Mode); }
    ~CNoFloatExceptions() { std::fesetenv(&m_Mode); }
    CNoFloatExceptions(const CNoFloatExceptions&) = delete;
    CNoFloatExceptions& operator=(const CNoFloatExceptions&) = delete;

private:
    std::fenv_t m_Mode;
};
}
