#pragma once
#include <cstdint>
#if defined(__SSE2__)
    #include <immintrin.h>
#endif

// While such an object exists, this thread treats denormal numbers as zero, so that recursions that ring out cost no
// time. Its destructor restores the mode that was set before.
class CFlushDenormals
{
public:
#if defined(__SSE2__)
    CFlushDenormals() noexcept : m_bMine(!IsOn())
    {
        if (m_bMine) {
            m_uMode = _mm_getcsr();
            _mm_setcsr(m_uMode | 0x8040);
        }
    }
    ~CFlushDenormals()
    {
        if (m_bMine)
            _mm_setcsr(m_uMode);
    }

private:
    // Most hosts have set this mode already. A product that would be denormal tells that faster than the processor's
    // register.
    static bool IsOn() noexcept
    {
        float fTiny = 1e-39f, fLeast = 1.2e-38f;
        asm volatile("" : "+x"(fTiny), "+x"(fLeast));
        return fTiny == 0.0f && fLeast * 0.5f == 0.0f;
    }
    bool m_bMine;
    uint32_t m_uMode = 0;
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
