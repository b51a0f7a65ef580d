/*
 * Implements the reference-counted value objects: texts, numbers, bytes, dates, arrays,
 * dictionaries and sets, with the C-style functions that create and read them. Texts are checked
 * for valid UTF-8 when they are created, and the conversion, comparison and formatting functions
 * build on one decoder, NextCharacter. Containers hold references to their items, and their copies
 * share the items. Copies that may not change are filled first and locked afterwards, and the
 * changing methods ask MayChange before they touch anything. Equality and hashing go by content,
 * which lets a temporary string find a dictionary key.
 */
#include "platform/Collections.h"
#include "platform/Forever.h"
#include <algorithm>
#include <cassert>
#include <charconv>
#include <cmath>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <limits>

inline namespace vxdsp {

// constinit makes the compiler reject any initialisation at run time, so these objects exist
// before other files' initialisers run. There is one object for each value, because
// LongFromKolxNumber recognises true by its address.
static constinit TForever<__KolxBoolean> s_True(true), s_False(false);
static constinit TForever<__KolxNull> s_Null;
__KolxBoolean const* const kKolxTrue = &*s_True;
__KolxBoolean const* const kKolxFalse = &*s_False;
__KolxNull const* const kKolxNull = &*s_Null;

// The cast isn't checked: callers compare Type() first.
template <class T> static T const& As(const KolxObject& object) { return static_cast<T const&>(object); }
static std::string Indent(int i) { return std::string(size_t(2 * i), ' '); }

// Text

// Bytes of the character that starts here; 0: not valid UTF-8
static size_t CharacterLength(std::string_view s)
{
    // Beyond the end this answers 0, which isn't a continuation byte, so a character that is cut
    // off is refused by the loop below. Empty text counts as one byte, so callers test for it
    // themselves.
    const auto Byte = [&](size_t i) { return i < s.size() ? (unsigned char)s[i] : 0u; };
    const unsigned c = Byte(0);
    if (c < 0x80)
        return 1;
    // 0xC0 and 0xC1 could only start needlessly long forms of ASCII, and from 0xF5 on the
    // characters would lie beyond U+10FFFF.
    const size_t n = c >= 0xC2 && c < 0xE0 ? 2 : c >= 0xE0 && c < 0xF0 ? 3 : c >= 0xF0 && c < 0xF5 ? 4 : 0;
    for (size_t i = 1; i < n; ++i)
        if ((Byte(i) & 0xC0) != 0x80)
            return 0;
    if ((c == 0xE0 && Byte(1) < 0xA0) || (c == 0xED && Byte(1) >= 0xA0) || (c == 0xF0 && Byte(1) < 0x90) ||
        (c == 0xF4 && Byte(1) >= 0x90))
        return 0; // too long a form, half a surrogate pair, or beyond the last character
    return n;
}

bool IsValidUTF8(std::string_view s)
{
    while (!s.empty()) {
        const size_t n = CharacterLength(s);
        if (!n)
            return false;
        s.remove_prefix(n);
    }
    return true;
}

static char32_t NextCharacter(std::string_view& s)
{
    // An invalid byte is taken as a character of its own value, so that loops over any text move
    // on. The text must not be empty.
    const size_t n = std::max<size_t>(1, CharacterLength(s));
    char32_t c = (unsigned char)s[0];
    if (n > 1) {
        // Removes the length bits of the first byte. For the bytes C3 A9, n is 2 and the mask
        // 0x1F, which leaves 3; then 3 << 6 | 0x29 gives U+00E9.
        c &= 0xFFu >> (n + 1);
        for (size_t i = 1; i < n; ++i)
            c = c << 6 | (unsigned(s[i]) & 0x3F);
    }
    s.remove_prefix(n);
    return c;
}

bool __KolxString::Equals(const KolxObject& other) const
{
    return other.Type() == KolxType::String && As<__KolxString>(other).m_sText == m_sText;
}

__KolxString* KolxStringCreate(char const* pText)
{
    return pText ? KolxStringCreate(pText, long(std::strlen(pText))) : nullptr;
}
__KolxString* KolxStringCreate(char const* pText, long lBytes)
{
    // Refusing invalid text here lets other code rely on valid UTF-8 in strings that were made
    // this way. Zero bytes within the given length are kept.
    if (!pText || lBytes < 0 || !IsValidUTF8({ pText, size_t(lBytes) }))
        return nullptr;
    return new __KolxString(std::string(pText, size_t(lBytes)));
}
char const* KolxStringUTF8(__KolxString const* pString) { return pString ? pString->Text().c_str() : nullptr; }

bool KolxStringGetUTF8(__KolxString const* pString, char* pBuffer, long lSize)
{
    // The terminating zero needs a place too: "abc" fits from a size of 4 on. If the text doesn't
    // fit, the buffer is left untouched.
    if (!pString || !pBuffer || long(pString->Text().size()) >= lSize)
        return false;
    std::memcpy(pBuffer, pString->Text().c_str(), pString->Text().size() + 1);
    return true;
}

size_t utf8_strlcpy(char* pTo, char const* pFrom, size_t uSize)
{
    const std::string_view sFrom(pFrom ? pFrom : "");
    if (pTo && uSize) {
        size_t n = std::min(sFrom.size(), uSize - 1);
        // Moves the cut back to the start of a character, so that none is split. With the two
        // bytes of U+00E9 and a size of 2, n goes from 1 to 0 and the result is empty.
        while (n < sFrom.size() && n > 0 && ((unsigned char)sFrom[n] & 0xC0) == 0x80)
            --n;
        std::memcpy(pTo, sFrom.data(), n);
        pTo[n] = 0;
    }
    // The full length, as strlcpy answers it: a result of uSize or more tells the caller that the
    // text was cut.
    return sFrom.size();
}

__KolxString* KolxStringFormat(char const* pFormat, ...)
{
    // Objects are turned into text here; the rest is left to printf, item by item
    std::string sOut;
    va_list args;
    va_start(args, pFormat);
    while (*pFormat) {
        if (*pFormat != '%') {
            sOut += *pFormat++;
            continue;
        }
        std::string sItem = "%";
        int iLongs = 0;
        // Collects one item's flags, width and length. A star is replaced by its number, so that
        // the snprintf calls below need just one argument: "%*d" with 5 and 42 is printed as "%5d"
        // with 42.
        for (++pFormat; *pFormat && std::strchr("-+ #0123456789.*hlqjzt", *pFormat); ++pFormat) {
            iLongs += *pFormat == 'l' || *pFormat == 'q' || *pFormat == 'z' || *pFormat == 'j' || *pFormat == 't';
            if (*pFormat == '*')
                sItem += std::to_string(va_arg(args, int));
            else
                sItem += *pFormat == 'q' ? 'l' : *pFormat;
        }
        // A lone percent sign at the end of the format is written as it is.
        const char c = *pFormat ? *pFormat++ : '%';
        sItem += c;
        char aText[512];
        switch (c) {
        case '%': sOut += '%'; continue;
        case '@': sOut += KolxDescription(va_arg(args, void const*)); continue;
        case 's': {
            char const* p = va_arg(args, char const*);
            // Plain text goes straight to the output, so its length isn't limited by aText.
            if (sItem == "%s") {
                sOut += p ? p : "(null)";
                continue;
            }
            std::snprintf(aText, sizeof aText, sItem.c_str(), p ? p : "(null)");
            break;
        }
        case 'd':
        case 'i':
        case 'u':
        case 'x':
        case 'X':
        case 'o':
        case 'c':
            // The length letters counted above all stand for 64 bits on 64-bit Linux, so a long is
            // read for them. Shorter types arrive as int through the promotion of variable
            // arguments.
            if (iLongs)
                std::snprintf(aText, sizeof aText, sItem.c_str(), va_arg(args, long));
            else
                std::snprintf(aText, sizeof aText, sItem.c_str(), va_arg(args, int));
            break;
        case 'p': std::snprintf(aText, sizeof aText, "%p", va_arg(args, void*)); break;
        // Any other letter takes a double, which is also what a float argument is promoted to.
        default: std::snprintf(aText, sizeof aText, sItem.c_str(), va_arg(args, double)); break;
        }
        sOut += aText;
    }
    va_end(args);
    // Null if the pieces put together aren't valid UTF-8.
    return KolxStringCreate(sOut);
}

// The letter without case, accent and width; 0 for a combining accent
static char32_t PlainLetter(char32_t c)
{
    // From U+00C0 to U+00FF
    static constexpr char kLatin1[] = "AAAAAAACEEEEIIIIDNOOOOOxOUUUUYTsaaaaaaaceeeeiiiidnooooo/ouuuuyty";
    static constexpr char kLatinA[] = "AaAaAaCcCcCcCcDdDdEeEeEeEeEeGgGgGgGgHhHhIiIiIiIiIiIiJjKkkLlLlLlLlLlNnNnNnnNnOoOo"
                                      "OoOoRrRrRrSsSsSsSsTtTtTtUuUuUuUuUuUuWwYyYZzZzZzs"; // U+0100 to U+017F
    if (c >= 0x300 && c < 0x370)
        return 0;
    // Full-width forms lie 0xFEE0 above ASCII: U+FF21 becomes 0x41, "A", and the last line makes
    // it "a".
    if (c >= 0xFF01 && c <= 0xFF5E)
        c -= 0xFEE0;
    // Latin letters are looked up in the tables. Greek capitals up to U+03A9 and Cyrillic ones
    // from U+0410 lie 32 below their small letters; what is between these two ranges stays as it
    // is.
    if (c >= 0xC0 && c < 0x100)
        c = char32_t(kLatin1[c - 0xC0]);
    else if (c >= 0x100 && c < 0x180 && c - 0x100 < sizeof kLatinA - 1)
        c = char32_t(kLatinA[c - 0x100]);
    else if (c >= 0x391 && c <= 0x42F)
        c += c <= 0x3A9 || c >= 0x410 ? 32 : 0;
    return c >= 'A' && c <= 'Z' ? c + 32 : c;
}

// 1 if the character has an accent, in either spelling: an accented letter, or a letter and a combining accent
static int AccentOf(char32_t c, char32_t cNext)
{
    return cNext >= 0x300 && cNext < 0x370 ? 1 : c >= 0xC0 && c < 0x180 && PlainLetter(c) != c ? 1 : 0;
}

// Compares letters without case and accents first, and runs of digits as numbers. The first
// difference in accents decides only if all of this is equal, and the bytes decide last, so 0
// means identical texts. For "resume" and "résumé" the letters are equal and the first accent
// difference is 0 - 1 = -1, so "resume" comes first. A null string counts as empty.
int KolxStringCompareLocalized(__KolxString const* a, __KolxString const* b)
{
    const std::string_view sA = a ? std::string_view(a->Text()) : std::string_view(),
                           sB = b ? std::string_view(b->Text()) : std::string_view();
    std::string_view p = sA, q = sB;
    int iAccents = 0;
    // The next plain letter, skipping combining accents; 0 at the end, so that a text sorts before
    // its own continuations.
    const auto Next = [](std::string_view& s) {
        char32_t c = 0;
        while (!s.empty() && !c)
            c = PlainLetter(NextCharacter(s));
        return c;
    };
    const auto IsDigit = [](std::string_view s) { return !s.empty() && s[0] >= '0' && s[0] <= '9'; };
    const auto Digits = [&](std::string_view& s) {
        // Drops leading zeros but keeps the last digit: "007" gives "7" and "000" gives "0".
        while (s.size() > 1 && s[0] == '0' && IsDigit(s.substr(1)))
            s.remove_prefix(1);
        size_t n = 0;
        while (n < s.size() && IsDigit(s.substr(n)))
            ++n;
        const std::string_view sDigits = s.substr(0, n);
        s.remove_prefix(n);
        return sDigits;
    };
    while (!p.empty() || !q.empty()) {
        if (IsDigit(p) && IsDigit(q)) {
            const std::string_view sP = Digits(p), sQ = Digits(q);
            // Without leading zeros the number with more digits is the larger: 9 comes before 10.
            // As nothing is converted, numbers of any length work.
            if (sP.size() != sQ.size())
                return sP.size() < sQ.size() ? -1 : 1;
            if (const int i = sP.compare(sQ))
                return i;
            continue;
        }
        // The look at the accents needs one character more than the comparison, so it runs on
        // copies and leaves p and q where they are.
        std::string_view p2 = p, q2 = q;
        if (!iAccents && !p.empty() && !q.empty()) {
            const char32_t cP = NextCharacter(p2), cQ = NextCharacter(q2);
            std::string_view p3 = p2, q3 = q2;
            iAccents =
                AccentOf(cP, p3.empty() ? 0 : NextCharacter(p3)) - AccentOf(cQ, q3.empty() ? 0 : NextCharacter(q3));
        }
        const char32_t cP = Next(p), cQ = Next(q);
        if (cP != cQ)
            return cP < cQ ? -1 : 1;
    }
    return iAccents ? iAccents : sA.compare(sB);
}

std::u16string KolxStringUTF16(__KolxString const* pString)
{
    return pString ? UTF16FromUTF8(pString->Text()) : std::u16string();
}
std::u16string UTF16FromUTF8(std::string_view s)
{
    std::u16string sOut;
    while (!s.empty()) {
        const char32_t c = NextCharacter(s);
        if (c < 0x10000) {
            sOut += char16_t(c);
        } else {
            // The constant is 0xD800 - (0x10000 >> 10), which takes off the offset and adds the
            // mark in one step. U+1F600 gives 0xD7C0 + 0x7D = 0xD83D, then 0xDC00 | 0x200 =
            // 0xDE00.
            sOut += char16_t(0xD7C0 + (c >> 10));
            sOut += char16_t(0xDC00 | (c & 0x3FF));
        }
    }
    return sOut;
}

std::string UTF8FromUTF16(std::u16string_view s)
{
    std::string sOut;
    for (size_t i = 0; i < s.size(); ++i) {
        char32_t c = s[i];
        if (c >= 0xD800 && c < 0xE000) {
            const bool bPair = c < 0xDC00 && i + 1 < s.size() && s[i + 1] >= 0xDC00 && s[i + 1] < 0xE000;
            // Half a pair on its own has no UTF-8 form and becomes the replacement character. In a
            // whole pair ++i uses up the second half.
            c = bPair ? 0x10000 + ((c & 0x3FF) << 10 | (s[++i] & 0x3FF)) : 0xFFFD;
        }
        const int iMore = c < 0x80 ? 0 : c < 0x800 ? 1 : c < 0x10000 ? 2 : 3;
        // The shifted 0xFF00 has the length mark in its low byte, and the cast drops the rest. For
        // U+20AC, iMore is 2: 0xE0 | 2 gives E2, and the loop adds 82 and AC.
        sOut += iMore == 0 ? char(c) : char(0xFF00 >> (iMore + 1) | c >> (6 * iMore));
        for (int k = iMore - 1; k >= 0; --k)
            sOut += char(0x80 | (c >> (6 * k) & 0x3F));
    }
    return sOut;
}

// Numbers

long __KolxNumber::Long() const
{
    if (!IsFloat())
        return m_lValue;
    // Converting a double outside the range of long is undefined, so the ends are handled apart;
    // 9.2e18 is just below 2^63. The negated comparison also lets NaN in here.
    if (!(m_dValue >= -9.2e18))
        return m_dValue < 0.0 ? std::numeric_limits<long>::min() : 0; // NaN becomes 0
    return m_dValue <= 9.2e18 ? long(m_dValue) : std::numeric_limits<long>::max();
}

bool __KolxNumber::Equals(const KolxObject& other) const
{
    if (other.Type() != KolxType::Number)
        return false;
    const __KolxNumber& n = As<__KolxNumber>(other);
    // Two integers are compared as such, because doubles can't tell all longs beyond 2^53 apart.
    // Otherwise the kind doesn't matter: 1 equals 1.0.
    return IsFloat() || n.IsFloat() ? Double() == n.Double() : m_lValue == n.m_lValue;
}
// Goes through double for all kinds, since an integer and a float that are equal must have the
// same hash.
size_t __KolxNumber::Hash() const { return std::hash<double>()(Double()); }
std::string __KolxNumber::Describe(int) const
{
    char aText[64];
    // Gives the shortest text that reads back as the same value. Floats are narrowed first, or
    // 0.1f would show the digits of its double, 0.10000000149011612.
    const auto result = m_eKind == kFloat32   ? std::to_chars(aText, aText + sizeof aText, float(m_dValue))
                        : m_eKind == kFloat64 ? std::to_chars(aText, aText + sizeof aText, m_dValue)
                                              : std::to_chars(aText, aText + sizeof aText, m_lValue);
    // to_chars writes no terminating zero, so the end comes from its result.
    return std::string(aText, result.ptr);
}

__KolxNumber* KolxNumberCreate(__KolxNumber::Kind eKind, void const* pValue)
{
    // pValue must point to a value of exactly the type that eKind names, as its bytes are read as
    // that type.
    switch (eKind) {
    case __KolxNumber::kInt8: return new __KolxNumber(eKind, long(*static_cast<int8_t const*>(pValue)));
    case __KolxNumber::kInt16: return new __KolxNumber(eKind, long(*static_cast<int16_t const*>(pValue)));
    case __KolxNumber::kInt32: return new __KolxNumber(eKind, long(*static_cast<int32_t const*>(pValue)));
    case __KolxNumber::kInt64: return new __KolxNumber(eKind, *static_cast<long const*>(pValue));
    case __KolxNumber::kFloat32: return new __KolxNumber(eKind, double(*static_cast<float const*>(pValue)));
    case __KolxNumber::kFloat64: return new __KolxNumber(eKind, *static_cast<double const*>(pValue));
    }
    return nullptr;
}
__KolxNumber* KolxNumberWithInt(int iValue) { return new __KolxNumber(__KolxNumber::kInt32, long(iValue)); }
__KolxNumber* KolxNumberWithLong(long lValue) { return new __KolxNumber(__KolxNumber::kInt64, lValue); }
__KolxNumber* KolxNumberWithFloat(float fValue) { return new __KolxNumber(__KolxNumber::kFloat32, double(fValue)); }
__KolxNumber* KolxNumberWithDouble(double dValue) { return new __KolxNumber(__KolxNumber::kFloat64, dValue); }

long LongFromKolxNumber(void const* p)
{
    // True isn't a number object and needs a case of its own. False, null and objects of other
    // types end up as 0 below.
    if (p == kKolxTrue)
        return 1;
    __KolxNumber const* pNumber = KolxCast<__KolxNumber>(p);
    return pNumber ? pNumber->Long() : 0;
}
int IntFromKolxNumber(void const* p)
{
    // Limits the value instead of cutting off bits: 3000000000 becomes 2147483647.
    return int(std::clamp(LongFromKolxNumber(p), long(std::numeric_limits<int>::min()),
                          long(std::numeric_limits<int>::max())));
}
double DoubleFromKolxNumber(void const* p)
{
    __KolxNumber const* pNumber = KolxCast<__KolxNumber>(p);
    // What isn't a number object goes through the integer version, which knows true.
    return pNumber ? pNumber->Double() : double(LongFromKolxNumber(p));
}
// Asks the double, as 0.5 would be cut to 0 as a long.
bool BoolFromKolxNumber(void const* p) { return DoubleFromKolxNumber(p) != 0.0; }
bool KolxNumbersEqual(void const* a, void const* b)
{
    return (!a && !b) || (KolxTypeOf(a) == KolxType::Number && KolxTypeOf(b) == KolxType::Number && KolxEqual(a, b));
}

// Bytes and dates

__KolxData* __KolxData::Create(void const* pBytes, long lLength)
{
    __KolxData* pData = new __KolxData;
    if (lLength > 0)
        pData->m_sOwned.assign(static_cast<char const*>(pBytes), size_t(lLength));
    // Taken after the assignment, which may give the string new memory.
    pData->m_pBytes = pData->m_sOwned.data();
    pData->m_lLength = std::max(lLength, 0L);
    return pData;
}
__KolxData* __KolxData::CreateNoCopy(void const* pBytes, long lLength)
{
    __KolxData* pData = new __KolxData;
    // The bytes stay the caller's and must outlive this object.
    pData->m_pBytes = pBytes;
    pData->m_lLength = std::max(lLength, 0L);
    return pData;
}
bool __KolxData::Equals(const KolxObject& other) const
{
    if (other.Type() != KolxType::Data || As<__KolxData>(other).m_lLength != m_lLength)
        return false;
    // Empty data may have a null pointer, which memcmp must not be given.
    return m_lLength == 0 || std::memcmp(As<__KolxData>(other).m_pBytes, m_pBytes, size_t(m_lLength)) == 0;
}
size_t __KolxData::Hash() const
{
    return std::hash<std::string_view>()({ static_cast<char const*>(m_pBytes), size_t(m_lLength) });
}
std::string __KolxData::Describe(int) const { return "<" + std::to_string(m_lLength) + " bytes>"; }

bool __KolxDate::Equals(const KolxObject& other) const
{
    return other.Type() == KolxType::Date && As<__KolxDate>(other).m_dSeconds == m_dSeconds;
}
std::string __KolxDate::Describe(int) const { return "<date " + std::to_string(m_dSeconds) + ">"; }

// Arrays

static __KolxArray* CopyInto(__KolxArray* pCopy, __KolxArray const* pArray)
{
    // A null array gives an empty copy.
    for (long i = 0; pArray && i < pArray->Count(); ++i)
        pCopy->Append(pArray->At(i));
    return pCopy;
}
__KolxArray* __KolxArray::CreateMutable(long lCapacityHint)
{
    __KolxArray* pArray = new __KolxArray(true);
    // The hint only saves reallocations. The limits keep a negative or huge one from throwing or
    // taking much memory; the array still grows beyond 1000.
    pArray->m_vItems.reserve(size_t(std::clamp(lCapacityHint, 0L, 1000L)));
    return pArray;
}
__KolxArray* __KolxArray::CreateMutableCopy(__KolxArray const* pArray) { return CopyInto(CreateMutable(), pArray); }
__KolxArray* __KolxArray::CreateCopy(__KolxArray const* pArray)
{
    __KolxArray* pCopy = CreateMutableCopy(pArray);
    // Locked only after it has been filled.
    pCopy->m_bMutable = false;
    return pCopy;
}
bool __KolxArray::MayChange() const
{
    // Debug builds stop here; where asserts are compiled out, callers get false and drop the
    // change silently.
    assert(m_bMutable);
    return m_bMutable;
}
bool __KolxArray::Equals(const KolxObject& other) const
{
    if (other.Type() != KolxType::Array || As<__KolxArray>(other).Count() != Count())
        return false;
    for (long i = 0; i < Count(); ++i)
        if (!KolxEqual(At(i), As<__KolxArray>(other).At(i)))
            return false;
    return true;
}
std::string __KolxArray::Describe(int iIndent) const
{
    std::string s = "(";
    for (const auto& pItem : m_vItems)
        s += "\n" + Indent(iIndent + 1) + pItem->Describe(iIndent + 1);
    return s + (m_vItems.empty() ? ")" : "\n" + Indent(iIndent) + ")");
}
void __KolxArray::Insert(long i, void const* p)
{
    // An index equal to Count() appends. Null is refused, since Describe dereferences the items
    // without a check.
    if (MayChange() && p && i >= 0 && i <= Count())
        m_vItems.insert(m_vItems.begin() + i, KolxRef<KolxObject const>(static_cast<KolxObject const*>(p)));
}
void __KolxArray::Replace(long i, void const* p)
{
    if (MayChange() && p && i >= 0 && i < Count())
        m_vItems[i] = KolxRef<KolxObject const>(static_cast<KolxObject const*>(p));
}
void __KolxArray::Remove(long i)
{
    if (MayChange() && i >= 0 && i < Count())
        m_vItems.erase(m_vItems.begin() + i);
}
void __KolxArray::Clear()
{
    if (MayChange())
        m_vItems.clear();
}
void __KolxArray::Sort(int (*pCompare)(void const*, void const*, void*), void* pContext)
{
    // Items that compare as equal keep their order. pCompare must order the items consistently, as
    // the standard sort requires.
    if (MayChange())
        std::stable_sort(m_vItems.begin(), m_vItems.end(),
                         [=](const auto& a, const auto& b) { return pCompare(a.Get(), b.Get(), pContext) < 0; });
}

// Dictionaries

__KolxDictionary* __KolxDictionary::CreateMutable(long) { return new __KolxDictionary(true); }
__KolxDictionary* __KolxDictionary::CreateMutableCopy(__KolxDictionary const* pDictionary)
{
    __KolxDictionary* pCopy = CreateMutable();
    if (pDictionary)
        pDictionary->ForEach([=](void const* pKey, void const* pValue) { pCopy->Set(pKey, pValue); });
    return pCopy;
}
__KolxDictionary* __KolxDictionary::CreateCopy(__KolxDictionary const* pDictionary)
{
    __KolxDictionary* pCopy = CreateMutableCopy(pDictionary);
    pCopy->m_bMutable = false;
    return pCopy;
}
bool __KolxDictionary::MayChange() const
{
    assert(m_bMutable);
    return m_bMutable;
}
bool __KolxDictionary::Equals(const KolxObject& other) const
{
    if (other.Type() != KolxType::Dictionary || As<__KolxDictionary>(other).Count() != Count())
        return false;
    // The order of the entries doesn't matter. As keys are unique and the counts are equal,
    // looking up one side's keys in the other is enough.
    return std::all_of(m_vEntries.begin(), m_vEntries.end(), [&](const auto& e) {
        return KolxEqual(e.second.Get(), As<__KolxDictionary>(other).Get(e.first.Get()));
    });
}
std::string __KolxDictionary::Describe(int iIndent) const
{
    std::string s = "{";
    for (const auto& [pKey, pValue] : m_vEntries)
        s += "\n" + Indent(iIndent + 1) + pKey->Describe(iIndent + 1) + " = " + pValue->Describe(iIndent + 1);
    return s + (m_vEntries.empty() ? "}" : "\n" + Indent(iIndent) + "}");
}
void const* __KolxDictionary::Get(void const* pKey) const
{
    // The index gives a key's position in m_vEntries, which keeps the entries in the order in
    // which they were added.
    const auto it = pKey ? m_Index.find(static_cast<KolxObject const*>(pKey)) : m_Index.end();
    return it == m_Index.end() ? nullptr : m_vEntries[it->second].second.Get();
}
void const* __KolxDictionary::Get(char const* pKey) const
{
    // A null or invalid key text gives a null string, which isn't found.
    const auto pString = KolxAdopt(KolxStringCreate(pKey));
    return Get(pString.Get());
}
void __KolxDictionary::Set(void const* pKey, void const* pValue)
{
    if (!MayChange() || !pKey)
        return;
    // Setting a null value removes the key, so a null from Get means that the key is absent.
    if (!pValue) {
        Remove(pKey);
        return;
    }
    // Takes its reference before the old value is let go, because that one may be the only owner
    // of the new value.
    const KolxRef<KolxObject const> pNew(static_cast<KolxObject const*>(pValue));
    const auto it = m_Index.find(static_cast<KolxObject const*>(pKey));
    if (it != m_Index.end()) {
        // The entry keeps its first key object and its place in the order.
        m_vEntries[it->second].second = pNew;
        return;
    }
    m_vEntries.emplace_back(KolxRef<KolxObject const>(static_cast<KolxObject const*>(pKey)), pNew);
    // The index points to the key object that the entry holds, which stays put when the vector
    // grows.
    m_Index.emplace(m_vEntries.back().first.Get(), m_vEntries.size() - 1);
}
void __KolxDictionary::Set(char const* pKey, void const* pValue)
{
    const auto pString = KolxAdopt(KolxStringCreate(pKey));
    Set(pString.Get(), pValue);
}
void __KolxDictionary::Remove(void const* pKey)
{
    const auto it = pKey && MayChange() ? m_Index.find(static_cast<KolxObject const*>(pKey)) : m_Index.end();
    if (it == m_Index.end())
        return;
    const size_t uGone = it->second;
    // The index goes first: the entry may hold the last reference to the key that the index still
    // points to.
    m_Index.erase(it);
    m_vEntries.erase(m_vEntries.begin() + long(uGone));
    // Entries behind the gap have moved down by one. With position 1 removed, 2 and 3 become 1 and
    // 2, and 0 stays. This makes removal linear in the number of entries.
    for (auto& entry : m_Index)
        entry.second -= entry.second > uGone;
}
void __KolxDictionary::Remove(char const* pKey)
{
    const auto pString = KolxAdopt(KolxStringCreate(pKey));
    Remove(pString.Get());
}
void __KolxDictionary::ForEach(const std::function<void(void const*, void const*)>& f) const
{
    // f must not add or remove entries here, as that would invalidate the loop's iterators.
    for (const auto& [pKey, pValue] : m_vEntries)
        f(pKey.Get(), pValue.Get());
}

bool __KolxSet::Equals(const KolxObject& other) const
{
    return other.Type() == KolxType::Set && KolxEqual(As<__KolxSet>(other).m_pItems.Get(), m_pItems.Get());
}
}
