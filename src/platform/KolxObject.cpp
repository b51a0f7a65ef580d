#include "platform/KolxObject.h"
#include <cstdio>
#include <vector>

std::string KolxObject::Describe(int) const
{
    char aText[40];
    std::snprintf(aText, sizeof aText, "<object %p>", static_cast<void const*>(this));
    return aText;
}

bool KolxEqual(void const* a, void const* b)
{
    return a == b || (a && b && static_cast<KolxObject const*>(a)->Equals(*static_cast<KolxObject const*>(b)));
}
size_t KolxHash(void const* p) { return p ? static_cast<KolxObject const*>(p)->Hash() : 0; }
std::string KolxDescription(void const* p) { return p ? static_cast<KolxObject const*>(p)->Describe(0) : "(null)"; }

void KolxShowIf(bool bShow, void const* p)
{
    if (bShow)
        std::fprintf(stderr, "%s\n", KolxDescription(p).c_str());
}

namespace {
// A stack of lent objects for each thread; a scope owns the objects above its start
struct TLent
{
    std::vector<void const*> m_vObjects;
    int m_iScopes = 0;

    void CutTo(size_t uStart)
    {
        while (m_vObjects.size() > uStart) { // one by one, because a destructor may lend again
            void const* p = m_vObjects.back();
            m_vObjects.pop_back();
            KolxRelease(p);
        }
    }
    ~TLent() { CutTo(0); }
};
} // namespace
static thread_local TLent s_Lent;

KolxReleaseScope::KolxReleaseScope() : m_uStart(s_Lent.m_vObjects.size()) { ++s_Lent.m_iScopes; }
KolxReleaseScope::~KolxReleaseScope()
{
    s_Lent.CutTo(m_uStart);
    --s_Lent.m_iScopes;
}

void const* KolxLend(void const* p)
{
    if (p)
        s_Lent.m_vObjects.push_back(p);
    return p;
}

void KolxEmptyRootScope()
{
    if (s_Lent.m_iScopes == 0)
        s_Lent.CutTo(0);
}
