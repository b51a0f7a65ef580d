#pragma once
#include "platform/KolxObject.h"
#include <functional>
#include <string_view>
#include <unordered_map>
#include <vector>

inline namespace vxdsp {

// Strings, numbers, truth values, bytes and containers. "Create" functions, KolxStringFormat and KolxNumberWith...
// return a reference that the caller owns; everything else is borrowed. Containers retain what they hold. Not for the
// audio thread, except reading an object that somebody else holds; but finding a dictionary's value by a plain text
// allocates.

// Immutable text, UTF-8
class __KolxString final : public KolxObject
{
public:
    explicit __KolxString(std::string sText) : m_sText(std::move(sText)) {}
    KolxType Type() const override { return KolxType::String; }
    bool Equals(const KolxObject& other) const override;
    size_t Hash() const override { return std::hash<std::string>()(m_sText); }
    std::string Describe(int) const override { return m_sText; }
    const std::string& Text() const { return m_sText; }

private:
    std::string m_sText;
};

__KolxString* KolxStringCreate(char const* pText); // null for null and for invalid UTF-8
__KolxString* KolxStringCreate(char const* pText, long lBytes);
inline __KolxString* KolxStringCreate(const std::string& s) { return KolxStringCreate(s.data(), long(s.size())); }
char const* KolxStringUTF8(__KolxString const* pString); // null for null
// False, and pBuffer stays as it is, if the text doesn't fit
bool KolxStringGetUTF8(__KolxString const* pString, char* pBuffer, long lSize);
__KolxString* KolxStringFormat(char const* pFormat, ...); // printf, and %@ for an object
// Never 0 for different texts. Case, accents' spelling and width count last; runs of digits compare by value.
int KolxStringCompareLocalized(__KolxString const* a, __KolxString const* b);
std::u16string KolxStringUTF16(__KolxString const* pString);
std::u16string UTF16FromUTF8(std::string_view sText);
std::string UTF8FromUTF16(std::u16string_view sText); // an unpaired surrogate becomes U+FFFD
bool IsValidUTF8(std::string_view sText);
// Copies as much as fits, with a terminator, and never cuts a character in two. Answers the length of the source.
size_t utf8_strlcpy(char* pTo, char const* pFrom, size_t uSize);

// A number that remembers its kind
class __KolxNumber final : public KolxObject
{
public:
    enum Kind : uint8_t { kInt8 = 1, kInt16, kInt32, kInt64, kFloat32, kFloat64 };
    __KolxNumber(Kind eKind, long lValue) : m_eKind(eKind), m_lValue(lValue) {}
    __KolxNumber(Kind eKind, double dValue) : m_eKind(eKind), m_dValue(dValue) {}
    KolxType Type() const override { return KolxType::Number; }
    bool Equals(const KolxObject& other) const override;
    size_t Hash() const override;
    std::string Describe(int) const override;
    Kind GetKind() const { return m_eKind; }
    bool IsFloat() const { return m_eKind >= kFloat32; }
    long Long() const; // a float that does not fit is clamped
    double Double() const { return IsFloat() ? m_dValue : double(m_lValue); }

private:
    Kind m_eKind;
    union
    {
        long m_lValue;
        double m_dValue;
    };
};

__KolxNumber* KolxNumberCreate(__KolxNumber::Kind eKind, void const* pValue);
__KolxNumber* KolxNumberWithInt(int iValue);
__KolxNumber* KolxNumberWithLong(long lValue);
__KolxNumber* KolxNumberWithFloat(float fValue);
__KolxNumber* KolxNumberWithDouble(double dValue);

// True and false are two shared objects of a type of their own; no number equals them
class __KolxBoolean final : public KolxObject
{
public:
    constexpr explicit __KolxBoolean(bool b) : KolxObject(1 << 30), m_bValue(b) {}
    KolxType Type() const override { return KolxType::Boolean; }
    size_t Hash() const override { return m_bValue ? 1231 : 1237; }
    std::string Describe(int) const override { return m_bValue ? "true" : "false"; }
    bool Value() const { return m_bValue; }

private:
    bool m_bValue;
};
class __KolxNull final : public KolxObject
{
public:
    constexpr __KolxNull() : KolxObject(1 << 30) {}
    KolxType Type() const override { return KolxType::Null; }
    std::string Describe(int) const override { return "null"; }
};
extern __KolxBoolean const* const kKolxTrue;
extern __KolxBoolean const* const kKolxFalse;
extern __KolxNull const* const kKolxNull; // an object that stands for "nothing"; not a null pointer
inline __KolxBoolean const* KolxNumberWithBool(bool b)
{
    return static_cast<__KolxBoolean const*>(KolxRetain(b ? kKolxTrue : kKolxFalse));
}
inline bool KolxBoolIsTrue(void const* p) { return p == kKolxTrue; }

// Read a value of any type: 0 for null and for types other than numbers; a truth value is 0 or 1
int IntFromKolxNumber(void const* p);
long LongFromKolxNumber(void const* p);
bool BoolFromKolxNumber(void const* p);
double DoubleFromKolxNumber(void const* p);
bool KolxNumbersEqual(void const* a, void const* b); // numbers of the same value, or both null

// Immutable bytes
class __KolxData final : public KolxObject
{
public:
    static __KolxData* Create(void const* pBytes, long lLength);
    static __KolxData* CreateNoCopy(void const* pBytes, long lLength); // the caller keeps the bytes alive
    KolxType Type() const override { return KolxType::Data; }
    bool Equals(const KolxObject& other) const override;
    size_t Hash() const override;
    std::string Describe(int) const override;
    void const* Bytes() const { return m_pBytes; }
    long Length() const { return m_lLength; }

private:
    __KolxData() = default;
    std::string m_sOwned;
    void const* m_pBytes = nullptr;
    long m_lLength = 0;
};

class __KolxDate final : public KolxObject
{
public:
    explicit __KolxDate(double dSeconds) : m_dSeconds(dSeconds) {}
    KolxType Type() const override { return KolxType::Date; }
    bool Equals(const KolxObject& other) const override;
    size_t Hash() const override { return std::hash<double>()(m_dSeconds); }
    std::string Describe(int) const override;
    double Seconds() const { return m_dSeconds; } // since 1970
private:
    double m_dSeconds;
};

class __KolxArray final : public KolxObject
{
public:
    static __KolxArray* CreateMutable(long lCapacityHint = 0);
    static __KolxArray* CreateCopy(__KolxArray const* pArray);
    static __KolxArray* CreateMutableCopy(__KolxArray const* pArray);
    KolxType Type() const override { return KolxType::Array; }
    bool Equals(const KolxObject& other) const override;
    size_t Hash() const override { return m_vItems.size(); }
    std::string Describe(int iIndent) const override;

    long Count() const { return long(m_vItems.size()); }
    void const* At(long i) const { return i >= 0 && i < Count() ? m_vItems[i].Get() : nullptr; }
    void Append(void const* p) { Insert(Count(), p); }
    void Insert(long i, void const* p);
    void Replace(long i, void const* p);
    void Remove(long i);
    void Clear();
    void Sort(int (*pCompare)(void const*, void const*, void*), void* pContext);

private:
    explicit __KolxArray(bool bMutable) : m_bMutable(bMutable) {}
    bool MayChange() const;
    std::vector<KolxRef<KolxObject const>> m_vItems;
    bool m_bMutable;
};

// Keys are any objects, compared by value. Iteration follows the order of insertion.
class __KolxDictionary final : public KolxObject
{
public:
    static __KolxDictionary* CreateMutable(long lCapacityHint = 0);
    static __KolxDictionary* CreateCopy(__KolxDictionary const* pDictionary);
    static __KolxDictionary* CreateMutableCopy(__KolxDictionary const* pDictionary);
    KolxType Type() const override { return KolxType::Dictionary; }
    bool Equals(const KolxObject& other) const override;
    size_t Hash() const override { return m_vEntries.size(); }
    std::string Describe(int iIndent) const override;

    long Count() const { return long(m_vEntries.size()); }
    void const* Get(void const* pKey) const;
    void const* Get(char const* pKey) const;
    void Set(void const* pKey, void const* pValue); // a null value removes the key
    void Set(char const* pKey, void const* pValue);
    // Takes over a reference that the caller owns: Put("Gain", KolxNumberWithFloat(f))
    void Put(char const* pKey, void const* pNewValue)
    {
        Set(pKey, pNewValue);
        KolxRelease(pNewValue);
    }
    void Remove(void const* pKey);
    void Remove(char const* pKey);
    void ForEach(const std::function<void(void const* pKey, void const* pValue)>& f) const;
    void const* KeyAt(long i) const { return m_vEntries[i].first.Get(); }
    void const* ValueAt(long i) const { return m_vEntries[i].second.Get(); }

private:
    struct THash
    {
        size_t operator()(KolxObject const* p) const { return p->Hash(); }
    };
    struct TEqual
    {
        bool operator()(KolxObject const* a, KolxObject const* b) const { return a == b || a->Equals(*b); }
    };

    explicit __KolxDictionary(bool bMutable) : m_bMutable(bMutable) {}
    bool MayChange() const;
    std::vector<std::pair<KolxRef<KolxObject const>, KolxRef<KolxObject const>>> m_vEntries;
    std::unordered_map<KolxObject const*, size_t, THash, TEqual> m_Index;
    bool m_bMutable;
};

class __KolxSet final : public KolxObject
{
public:
    static __KolxSet* CreateMutable() { return new __KolxSet; }
    KolxType Type() const override { return KolxType::Set; }
    bool Equals(const KolxObject& other) const override;
    size_t Hash() const override { return size_t(Count()); }
    long Count() const { return m_pItems->Count(); }
    bool Contains(void const* p) const { return m_pItems->Get(p) != nullptr; }
    void Add(void const* p) { m_pItems->Set(p, p); }
    void Remove(void const* p) { m_pItems->Remove(p); }
    void ForEach(const std::function<void(void const*)>& f) const
    {
        m_pItems->ForEach([&](void const* p, void const*) { f(p); });
    }

private:
    __KolxSet() = default;
    KolxRef<__KolxDictionary> m_pItems = KolxAdopt(__KolxDictionary::CreateMutable());
};
}
