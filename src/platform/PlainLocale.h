#pragma once
#include <locale.h>

inline namespace vxdsp {

// While such an object exists, its thread writes numbers with a point and compares letters as in English, whatever
// locale the host has set
class CPlainLocale
{
public:
    CPlainLocale() : m_Before(uselocale(Plain())) {}
    ~CPlainLocale() { uselocale(m_Before); }
    CPlainLocale(const CPlainLocale&) = delete;
    CPlainLocale& operator=(const CPlainLocale&) = delete;

private:
    static locale_t Plain()
    {
        static const locale_t s_Plain = newlocale(LC_ALL_MASK, "C", nullptr);
        return s_Plain;
    }
    const locale_t m_Before;
};
}
