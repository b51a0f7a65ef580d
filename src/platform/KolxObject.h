#pragma once
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <string>
#include <utility>

inline namespace vxdsp {

enum class KolxType {
    Nothing, String, Number, Boolean, Null, Array, Dictionary, Set, Data, Date, URL, UUID, Bundle, Timer, Object
};

// The root of all reference-counted platform objects. They are passed as `void const*`, so it must stay at offset 0:
// derive from it first and by single inheritance.
class KolxObject
{
public:
    virtual ~KolxObject() = default;
    KolxObject(const KolxObject&) = delete;
    KolxObject& operator=(const KolxObject&) = delete;

    virtual KolxType Type() const { return KolxType::Object; }
    virtual bool Equals(const KolxObject& other) const { return this == &other; }
    virtual size_t Hash() const { return size_t(this) >> 4; }
    virtual std::string Describe(int iIndent) const;

    void Retain() const noexcept { m_iCount.fetch_add(1, std::memory_order_relaxed); }
    void Release() const noexcept
    {
        if (m_iCount.fetch_sub(1, std::memory_order_acq_rel) == 1)
            delete this;
    }
    int32_t RetainCount() const noexcept { return m_iCount.load(std::memory_order_relaxed); }

protected:
    constexpr explicit KolxObject(int32_t iCount = 1) : m_iCount(iCount) {}

private:
    mutable std::atomic<int32_t> m_iCount;
};

inline void const* KolxRetain(void const* p)
{
    if (p)
        static_cast<KolxObject const*>(p)->Retain();
    return p;
}
inline void KolxRelease(void const* p)
{
    if (p)
        static_cast<KolxObject const*>(p)->Release();
}
inline KolxType KolxTypeOf(void const* p) { return p ? static_cast<KolxObject const*>(p)->Type() : KolxType::Nothing; }

bool KolxEqual(void const* a, void const* b); // by value; null equals only null
size_t KolxHash(void const* p);
std::string KolxDescription(void const* p);
void KolxShowIf(bool bShow, void const* p); // prints the description to standard error

// Casts an object that was passed as `void const*`; null for null and for another type
template <class T> T const* KolxCast(void const* p)
{
    return p ? dynamic_cast<T const*>(static_cast<KolxObject const*>(p)) : nullptr;
}
template <class T> T* KolxCastMutable(void* p) { return p ? dynamic_cast<T*>(static_cast<KolxObject*>(p)) : nullptr; }

// Holds one reference
template <class T> class KolxRef
{
public:
    KolxRef() = default;
    KolxRef(std::nullptr_t) {}
    explicit KolxRef(T* p) : m_p(p) { KolxRetain(p); }
    KolxRef(const KolxRef& other) : KolxRef(other.m_p) {}
    KolxRef(KolxRef&& other) noexcept : m_p(std::exchange(other.m_p, nullptr)) {}
    template <class U> KolxRef(const KolxRef<U>& other) : KolxRef(static_cast<T*>(other.Get())) {}
    KolxRef& operator=(KolxRef other) noexcept
    {
        std::swap(m_p, other.m_p);
        return *this;
    }
    ~KolxRef() { KolxRelease(m_p); }

    // Takes over a reference that the caller owns
    static KolxRef Adopt(T* p)
    {
        KolxRef ref;
        ref.m_p = p;
        return ref;
    }
    T* Detach() { return std::exchange(m_p, nullptr); } // the caller then owns the reference
    T* Get() const { return m_p; }
    T* operator->() const { return m_p; }
    T& operator*() const { return *m_p; }
    explicit operator bool() const { return m_p != nullptr; }

private:
    T* m_p = nullptr;
};
template <class T> KolxRef<T> KolxAdopt(T* p) { return KolxRef<T>::Adopt(p); }

// Objects that are lent while such an object exists on the thread stay alive until it is destroyed
class KolxReleaseScope
{
public:
    KolxReleaseScope();
    ~KolxReleaseScope();
    KolxReleaseScope(const KolxReleaseScope&) = delete;
    KolxReleaseScope& operator=(const KolxReleaseScope&) = delete;

private:
    size_t m_uStart;
};

// Hands the caller's reference to the innermost KolxReleaseScope of this thread and returns the object. Without a
// scope the object lives until a turn of the main loop ends, on other threads until the thread ends.
void const* KolxLend(void const* p);
template <class T> T const* KolxLendRef(KolxRef<T> ref) { return static_cast<T const*>(KolxLend(ref.Detach())); }
void KolxEmptyRootScope(); // called by the main loop after each turn
}
