#include "platform/KolxObject.h"
#include "platform/Forever.h"
#include <cstdio>
#include <vector>

inline namespace vxdsp {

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
};
} // namespace

// When a process ends, what belongs to the main thread is destroyed before static objects. Plug-ins in these may still
// lend objects.
static TLent& Lent()
{
    static thread_local TForever<TLent> s_Lent;
    static thread_local const struct TEnd
    {
        ~TEnd()
        {
            s_Lent->CutTo(0);
            s_Lent->m_vObjects.shrink_to_fit();
        }
    } s_End;
    return *s_Lent;
}

KolxReleaseScope::KolxReleaseScope() : m_uStart(Lent().m_vObjects.size()) { ++Lent().m_iScopes; }
KolxReleaseScope::~KolxReleaseScope()
{
    TLent& lent = Lent();
    lent.CutTo(m_uStart);
    --lent.m_iScopes;
}

void const* KolxLend(void const* p)
{
    if (p)
        Lent().m_vObjects.push_back(p);
    return p;
}

void KolxEmptyRootScope()
{
    if (TLent& lent = Lent(); lent.m_iScopes == 0)
        lent.CutTo(0);
}
}
