/*
 * Turns a tree of objects into bytes and back, in a compact binary form or in XML. Reading goes
 * through KolxPListCreateFromData, which picks a reader by the first bytes; both readers take
 * their input from the front of a view and build the tree by recursion. Writing goes through
 * KolxPListCreateData, which walks the tree in the same way and gives no data if a part can't be
 * stored. The path and file functions wrap these two. Each writer and its reader have to be
 * changed together.
 */
#include "platform/PropertyLists.h"
#include "platform/Bundles.h"
#include "platform/FileTools.h"
#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>
#include <ctime>

inline namespace vxdsp {

// The root is level 0, so a value at level 64 still passes and one at 65 is refused. Both writers
// and both readers check this, which bounds their recursion on deeply nested input.
static constexpr int kMaxLevels = 64;
using TObject = KolxRef<KolxObject const>;
static TObject Own(KolxObject const* p) { return TObject::Adopt(p); }

// The binary form: a signature, then one value. A value is a tag and its content, little-endian; texts, bytes, arrays
// and dictionaries start with a 32-bit count.
static constexpr char kSignature[] = "kolxpl10";
namespace {
// Numbers use the tags between kTagNumber and kTagString: the tag is 2 plus the kind, so kind 1
// becomes tag 3. The values end up in stored data, so a new tag must not shift the old ones.
enum ETag : uint8_t { kTagFalse, kTagTrue, kTagNumber, kTagString = 16, kTagData, kTagDate, kTagArray, kTagDictionary };

class CBinaryWriter
{
public:
    // Appends p and what it holds to m_sOut, depth first. After false, m_sOut may end in the
    // middle of a tree and has to be thrown away, as KolxPListCreateData does.
    bool Write(void const* p, int iLevel)
    {
        if (iLevel > kMaxLevels)
            return false;
        switch (KolxTypeOf(p)) {
        case KolxType::Boolean: Put<uint8_t>(p == kKolxTrue ? kTagTrue : kTagFalse); return true;
        case KolxType::Number: {
            __KolxNumber const* pNumber = KolxCast<__KolxNumber>(p);
            Put(uint8_t(kTagNumber + int(pNumber->GetKind())));
            // A number is stored as a double or a long whatever its kind; the tag lets the reader
            // restore the kind.
            pNumber->IsFloat() ? Put(pNumber->Double()) : Put(pNumber->Long());
            return true;
        }
        case KolxType::String: {
            const std::string& s = KolxCast<__KolxString>(p)->Text();
            Put<uint8_t>(kTagString);
            return PutBytes(s.data(), s.size());
        }
        case KolxType::Data: {
            __KolxData const* pData = KolxCast<__KolxData>(p);
            Put<uint8_t>(kTagData);
            return PutBytes(pData->Bytes(), size_t(pData->Length()));
        }
        case KolxType::Date:
            Put<uint8_t>(kTagDate);
            Put(KolxCast<__KolxDate>(p)->Seconds());
            return true;
        case KolxType::Array: {
            __KolxArray const* pArray = KolxCast<__KolxArray>(p);
            Put<uint8_t>(kTagArray);
            Put(uint32_t(pArray->Count()));
            for (long i = 0; i < pArray->Count(); ++i)
                if (!Write(pArray->At(i), iLevel + 1))
                    return false;
            return true;
        }
        case KolxType::Dictionary: {
            __KolxDictionary const* pDictionary = KolxCast<__KolxDictionary>(p);
            Put<uint8_t>(kTagDictionary);
            Put(uint32_t(pDictionary->Count()));
            for (long i = 0; i < pDictionary->Count(); ++i) {
                __KolxString const* pKey = KolxCast<__KolxString>(pDictionary->KeyAt(i));
                if (!pKey || !PutBytes(pKey->Text().data(), pKey->Text().size()) ||
                    !Write(pDictionary->ValueAt(i), iLevel + 1))
                    return false;
            }
            return true;
        }
        default: return false;
        }
    }
    std::string m_sOut = kSignature;

private:
    // Copies the value as it lies in memory, so the little-endian form relies on a little-endian
    // machine.
    template <class T> void Put(T value) { m_sOut.append(reinterpret_cast<char const*>(&value), sizeof value); }
    bool PutBytes(void const* pBytes, size_t uLength)
    {
        if (uLength > UINT32_MAX)
            return false;
        Put(uint32_t(uLength));
        if (uLength)
            m_sOut.append(static_cast<char const*>(pBytes), uLength);
        return true;
    }
};

class CBinaryReader
{
public:
    CBinaryReader(std::string_view sIn, bool bMutable) : m_sIn(sIn), m_bMutable(bMutable) {}

    // Reads one value and removes its bytes from m_sIn. Null means that the input is cut short,
    // nested too deeply or malformed; it passes up through the enclosing containers, so no partial
    // tree comes out.
    TObject Read(int iLevel)
    {
        uint8_t uTag;
        if (iLevel > kMaxLevels || !Get(uTag))
            return nullptr;
        if (uTag == kTagTrue || uTag == kTagFalse)
            return TObject(uTag == kTagTrue ? kKolxTrue : kKolxFalse);
        if (uTag >= kTagNumber + int(__KolxNumber::kInt8) && uTag <= kTagNumber + int(__KolxNumber::kFloat64)) {
            const auto eKind = __KolxNumber::Kind(uTag - kTagNumber);
            double dValue;
            long lValue;
            if (eKind >= __KolxNumber::kFloat32)
                return Get(dValue) ? Own(new __KolxNumber(eKind, dValue)) : nullptr;
            return Get(lValue) ? Own(new __KolxNumber(eKind, lValue)) : nullptr;
        }
        switch (uTag) {
        case kTagString: return ReadString();
        case kTagData: {
            std::string_view s;
            return GetBytes(s) ? Own(__KolxData::Create(s.data(), long(s.size()))) : nullptr;
        }
        case kTagDate: {
            double dSeconds;
            return Get(dSeconds) && std::isfinite(dSeconds) ? Own(new __KolxDate(dSeconds)) : nullptr;
        }
        case kTagArray: {
            uint32_t uCount;
            // Each item takes at least one byte, its tag, so a count above the bytes left can't be
            // true. The check comes first so that such a count never reaches CreateMutable.
            if (!Get(uCount) || uCount > m_sIn.size())
                return nullptr;
            const auto pArray = KolxAdopt(__KolxArray::CreateMutable(uCount));
            while (uCount--) {
                const TObject pItem = Read(iLevel + 1);
                if (!pItem)
                    return nullptr;
                pArray->Append(pItem.Get());
            }
            return m_bMutable ? TObject(pArray) : Own(__KolxArray::CreateCopy(pArray.Get()));
        }
        case kTagDictionary: {
            uint32_t uCount;
            if (!Get(uCount) || uCount > m_sIn.size())
                return nullptr;
            const auto pDictionary = KolxAdopt(__KolxDictionary::CreateMutable());
            while (uCount--) {
                // The two are initialised from left to right, so the key is read before its value,
                // as they lie in the input.
                const TObject pKey = ReadString(), pValue = pKey ? Read(iLevel + 1) : nullptr;
                if (!pValue)
                    return nullptr;
                pDictionary->Set(pKey.Get(), pValue.Get());
            }
            return m_bMutable ? TObject(pDictionary) : Own(__KolxDictionary::CreateCopy(pDictionary.Get()));
        }
        default: return nullptr;
        }
    }
    bool AtEnd() const { return m_sIn.empty(); }

private:
    template <class T> bool Get(T& value)
    {
        if (m_sIn.size() < sizeof value)
            return false;
        std::memcpy(&value, m_sIn.data(), sizeof value);
        m_sIn.remove_prefix(sizeof value);
        return true;
    }
    bool GetBytes(std::string_view& s)
    {
        uint32_t uLength;
        if (!Get(uLength) || uLength > m_sIn.size())
            return false;
        s = m_sIn.substr(0, uLength);
        m_sIn.remove_prefix(uLength);
        return true;
    }
    TObject ReadString()
    {
        std::string_view s;
        return GetBytes(s) ? Own(KolxStringCreate(s.data(), long(s.size()))) : nullptr;
    }

    std::string_view m_sIn;
    bool m_bMutable;
};
} // namespace

// XML

static constexpr char kBase64[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

// Three bytes become four characters of six bits each; missing bytes count as 0 and their
// characters become '='. The single byte 0x4D gives u = 0x4D0000, hence the indices 19 and 16 and
// the text "TQ==".
static std::string ToBase64(__KolxData const* pData)
{
    std::string s;
    unsigned char const* p = static_cast<unsigned char const*>(pData->Bytes());
    const long n = pData->Length();
    for (long i = 0; i < n; i += 3) {
        const unsigned u =
            unsigned(p[i]) << 16 | (i + 1 < n ? unsigned(p[i + 1]) << 8 : 0) | (i + 2 < n ? p[i + 2] : 0);
        s += kBase64[u >> 18];
        s += kBase64[u >> 12 & 63];
        s += i + 1 < n ? kBase64[u >> 6 & 63] : '=';
        s += i + 2 < n ? kBase64[u & 63] : '=';
    }
    return s;
}

// Collects six bits per character in u and gives out a byte as soon as eight are there. For
// "TQ==", T is 19 and Q is 16, so u is 1232 with 12 bits; shifted right by 4 that is the byte 77,
// and the 4 bits left over are dropped. Old bits that leave u at the top do no harm, since no more
// than 12 are in use.
static TObject FromBase64(std::string_view sText)
{
    std::string s;
    unsigned u = 0, uBits = 0;
    for (char c : sText) {
        // strchr also finds the terminating zero, so without the test a zero byte would pass as
        // index 64.
        char const* p = c ? std::strchr(kBase64, c) : nullptr;
        if (p) {
            u = u << 6 | unsigned(p - kBase64);
            uBits += 6;
            if (uBits >= 8)
                s += char(u >> (uBits -= 8) & 255);
        } else if (c != '=' && c != ' ' && c != '\n' && c != '\r' && c != '\t') {
            return nullptr;
        }
    }
    return Own(__KolxData::Create(s.data(), long(s.size())));
}

// A carriage return becomes a character reference, since an XML parser turns a bare one into a
// line feed. Quotes can stay, because the text goes between tags and not into attributes.
static std::string Escaped(const std::string& sText)
{
    std::string s;
    for (char c : sText) {
        if (c == '<')
            s += "&lt;";
        else if (c == '>')
            s += "&gt;";
        else if (c == '&')
            s += "&amp;";
        else if (c == '\r')
            s += "&#13;";
        else
            s += c;
    }
    return s;
}

static bool WriteXML(std::string& sOut, void const* p, int iLevel)
{
    const std::string sIndent(size_t(iLevel), '\t');
    if (iLevel > kMaxLevels)
        return false;
    switch (KolxTypeOf(p)) {
    case KolxType::Boolean: sOut += sIndent + (p == kKolxTrue ? "<true/>\n" : "<false/>\n"); return true;
    case KolxType::Number: {
        const char* pTag = KolxCast<__KolxNumber>(p)->IsFloat() ? "real" : "integer";
        sOut += sIndent + "<" + pTag + ">" + KolxDescription(p) + "</" + pTag + ">\n";
        return true;
    }
    case KolxType::String:
        // XML can't contain control characters; the binary form can
        for (char c : KolxCast<__KolxString>(p)->Text())
            if ((unsigned char)c < 32 && c != '\t' && c != '\n' && c != '\r')
                return false;
        sOut += sIndent + "<string>" + Escaped(KolxCast<__KolxString>(p)->Text()) + "</string>\n";
        return true;
    case KolxType::Data: sOut += sIndent + "<data>" + ToBase64(KolxCast<__KolxData>(p)) + "</data>\n"; return true;
    case KolxType::Date: {
        const double dSeconds = KolxCast<__KolxDate>(p)->Seconds();
        if (!std::isfinite(dSeconds))
            return false;
        // Converting a double outside the range of time_t is undefined. The upper bound falls in
        // the year 9892, so the year never needs a fifth digit. The cast drops fractions of a
        // second, which the binary form keeps.
        const time_t t = time_t(std::clamp(dSeconds, -6e10, 2.5e11));
        tm parts;
        char aText[40];
        std::strftime(aText, sizeof aText, "%Y-%m-%dT%H:%M:%SZ", gmtime_r(&t, &parts));
        sOut += sIndent + "<date>" + aText + "</date>\n";
        return true;
    }
    case KolxType::Array: {
        sOut += sIndent + "<array>\n";
        __KolxArray const* pArray = KolxCast<__KolxArray>(p);
        for (long i = 0; i < pArray->Count(); ++i)
            if (!WriteXML(sOut, pArray->At(i), iLevel + 1))
                return false;
        sOut += sIndent + "</array>\n";
        return true;
    }
    case KolxType::Dictionary: {
        sOut += sIndent + "<dict>\n";
        __KolxDictionary const* pDictionary = KolxCast<__KolxDictionary>(p);
        for (long i = 0; i < pDictionary->Count(); ++i) {
            __KolxString const* pKey = KolxCast<__KolxString>(pDictionary->KeyAt(i));
            if (!pKey)
                return false;
            sOut += sIndent + "\t<key>" + Escaped(pKey->Text()) + "</key>\n";
            if (!WriteXML(sOut, pDictionary->ValueAt(i), iLevel + 1))
                return false;
        }
        sOut += sIndent + "</dict>\n";
        return true;
    }
    default: return false;
    }
}

namespace {
class CXMLReader
{
public:
    CXMLReader(std::string_view sIn, bool bMutable) : m_sIn(sIn), m_bMutable(bMutable) {}

    TObject ReadList()
    {
        std::string_view sTag;
        if (!OpenTag(sTag) || sTag != "plist")
            return nullptr;
        const TObject pTree = ReadValue(0);
        return pTree && CloseTag("plist") ? pTree : nullptr;
    }

private:
    void SkipSpace()
    {
        for (;;) {
            const size_t u = m_sIn.find_first_not_of(" \t\r\n");
            m_sIn.remove_prefix(u == std::string_view::npos ? m_sIn.size() : u);
            // The order matters: a comment may contain '>', so it has to be recognised before the
            // general case of a declaration.
            if (m_sIn.starts_with("<!--"))
                SkipPast("-->");
            else if (m_sIn.starts_with("<?"))
                SkipPast("?>");
            else if (m_sIn.starts_with("<!"))
                SkipPast(">");
            else
                return;
        }
    }
    void SkipPast(std::string_view sEnd)
    {
        const size_t u = m_sIn.find(sEnd);
        m_sIn.remove_prefix(u == std::string_view::npos ? m_sIn.size() : u + sEnd.size());
    }
    // Reads the name of the next opening tag; m_bEmpty tells whether the tag closes itself
    bool OpenTag(std::string_view& sTag)
    {
        SkipSpace();
        const size_t uEnd = m_sIn.find('>');
        if (!m_sIn.starts_with("<") || m_sIn.starts_with("</") || uEnd == std::string_view::npos)
            return false;
        // The slash is looked for before the name is cut at the first blank or slash, as the cut
        // removes it. Attributes, such as the version of a plist tag, are dropped here.
        sTag = m_sIn.substr(1, uEnd - 1);
        m_bEmpty = sTag.ends_with("/");
        sTag = sTag.substr(0, sTag.find_first_of(" \t\r\n/"));
        m_sIn.remove_prefix(uEnd + 1);
        return true;
    }
    // Also serves as the test for the end of a container: if another element follows, only white
    // space, comments and the like have been skipped, and the item can be read next. The check for
    // '>' keeps a closing tag "keys" from passing as "key".
    bool CloseTag(std::string_view sTag)
    {
        SkipSpace();
        if (!m_sIn.starts_with("</") || !m_sIn.substr(2).starts_with(sTag))
            return false;
        m_sIn.remove_prefix(2 + sTag.size());
        const size_t u = m_sIn.find_first_not_of(" \t\r\n");
        if (u == std::string_view::npos || m_sIn[u] != '>')
            return false;
        m_sIn.remove_prefix(u + 1);
        return true;
    }
    // Collects the content up to the closing tag and removes that too. Plain text, entities and
    // CDATA sections can alternate, so each round takes one piece. White space in the text is
    // kept, because SkipSpace doesn't run until the closing tag is due. A tag that closed itself
    // gives no text.
    bool Text(std::string_view sTag, std::string& sText)
    {
        while (!m_bEmpty) {
            if (m_sIn.starts_with("<![CDATA[")) {
                const size_t uEnd = m_sIn.find("]]>");
                if (uEnd == std::string_view::npos)
                    return false;
                sText += m_sIn.substr(9, uEnd - 9);
                m_sIn.remove_prefix(uEnd + 3);
            } else if (m_sIn.starts_with("<")) {
                return CloseTag(sTag);
            } else if (m_sIn.starts_with("&")) {
                if (!Entity(sText))
                    return false;
            } else {
                const size_t u = m_sIn.find_first_of("<&");
                if (u == std::string_view::npos)
                    return false;
                sText += m_sIn.substr(0, u);
                m_sIn.remove_prefix(u);
            }
        }
        return true;
    }
    bool Entity(std::string& sText)
    {
        // The longest code point, 10FFFF in hex or 1114111 in decimal, has its semicolon at index
        // 9, so the limit leaves room for one leading zero. It also keeps the number from
        // overflowing.
        const size_t uEnd = m_sIn.find(';');
        if (uEnd == std::string_view::npos || uEnd > 10)
            return false;
        const std::string_view s = m_sIn.substr(1, uEnd - 1);
        m_sIn.remove_prefix(uEnd + 1);
        static constexpr struct
        {
            std::string_view m_sName;
            char m_c;
        } kNames[] = { { "lt", '<' }, { "gt", '>' }, { "amp", '&' }, { "quot", '"' }, { "apos", '\'' } };
        for (const auto& name : kNames)
            if (s == name.m_sName) {
                sText += name.m_c;
                return true;
            }
        unsigned c = 0;
        const bool bHex = s.starts_with("#x");
        if (!s.starts_with("#") ||
            std::from_chars(s.data() + (bHex ? 2 : 1), s.data() + s.size(), c, bHex ? 16 : 10).ptr !=
                s.data() + s.size() ||
            c > 0x10FFFF)
            return false;
        // Writes the code point as UTF-8 in one to four bytes. Decimal 233 is 0xE9 and takes the
        // second branch: 0xC0 | 3 gives 0xC3, and 0x80 | 0x29 gives 0xA9.
        if (c < 0x80)
            sText += char(c);
        else if (c < 0x800)
            (sText += char(0xC0 | c >> 6)) += char(0x80 | (c & 63));
        else if (c < 0x10000)
            ((sText += char(0xE0 | c >> 12)) += char(0x80 | (c >> 6 & 63))) += char(0x80 | (c & 63));
        else
            (((sText += char(0xF0 | c >> 18)) += char(0x80 | (c >> 12 & 63))) += char(0x80 | (c >> 6 & 63))) +=
                char(0x80 | (c & 63));
        return true;
    }

    TObject ReadValue(int iLevel)
    {
        std::string_view sTag;
        if (iLevel > kMaxLevels || !OpenTag(sTag))
            return nullptr;
        if (sTag == "array") {
            const auto pArray = KolxAdopt(__KolxArray::CreateMutable());
            while (!m_bEmpty && !CloseTag(sTag)) {
                const TObject pItem = ReadValue(iLevel + 1);
                if (!pItem)
                    return nullptr;
                pArray->Append(pItem.Get());
                // The item may have closed itself and left m_bEmpty set. Without the reset the
                // loop would end as if the array itself had done so, and the remaining items and
                // the closing tag would stay unread.
                m_bEmpty = false;
            }
            return m_bMutable ? TObject(pArray) : Own(__KolxArray::CreateCopy(pArray.Get()));
        }
        if (sTag == "dict") {
            const auto pDictionary = KolxAdopt(__KolxDictionary::CreateMutable());
            while (!m_bEmpty && !CloseTag(sTag)) {
                std::string_view sKeyTag;
                std::string sKey;
                if (!OpenTag(sKeyTag) || sKeyTag != "key" || !Text(sKeyTag, sKey))
                    return nullptr;
                const TObject pKey = Own(KolxStringCreate(sKey)), pValue = pKey ? ReadValue(iLevel + 1) : nullptr;
                if (!pValue)
                    return nullptr;
                pDictionary->Set(pKey.Get(), pValue.Get());
                // Needed for the same reason as in arrays: the value, or even its key, may have
                // closed itself.
                m_bEmpty = false;
            }
            return m_bMutable ? TObject(pDictionary) : Own(__KolxDictionary::CreateCopy(pDictionary.Get()));
        }
        const std::string sKind(sTag);
        std::string sText;
        if (!Text(sKind, sText))
            return nullptr;
        if (sKind == "string")
            return Own(KolxStringCreate(sText));
        if (sKind == "true" || sKind == "false")
            return TObject(sKind == "true" ? kKolxTrue : kKolxFalse);
        if (sKind == "data")
            return FromBase64(sText);
        // from_chars accepts neither leading white space nor a plus sign, so both are cut off. If
        // the text holds nothing else, find_first_not_of gives npos, min turns that into the size,
        // and sPlain is empty.
        const std::string sPlain = sText.substr(std::min(sText.size(), sText.find_first_not_of(" \t\r\n+")));
        // For an empty sPlain, npos + 1 wraps to 0, so pLast equals pFirst and from_chars reports
        // an error.
        char const *pFirst = sPlain.data(), *pLast = pFirst + (sPlain.find_last_not_of(" \t\r\n") + 1);
        if (sKind == "integer") {
            long lValue;
            // ptr must reach pLast, or "12abc" would pass as 12. A value that doesn't fit into a
            // long is refused too.
            const auto result = std::from_chars(pFirst, pLast, lValue);
            return result.ec == std::errc() && result.ptr == pLast ? Own(KolxNumberWithLong(lValue)) : nullptr;
        }
        if (sKind == "real") {
            // 32-bit floats are written with enough digits for a cast to float to restore them
            double dValue;
            const auto result = std::from_chars(pFirst, pLast, dValue);
            return result.ec == std::errc() && result.ptr == pLast ? Own(KolxNumberWithDouble(dValue)) : nullptr;
        }
        if (sKind == "date") {
            tm parts = {};
            // Needs a terminated string, hence sPlain and not a view. timegm takes the parts as
            // UTC and so undoes the gmtime_r in WriteXML.
            char const* pEnd = strptime(sPlain.c_str(), "%Y-%m-%dT%H:%M:%SZ", &parts);
            return pEnd ? Own(new __KolxDate(double(timegm(&parts)))) : nullptr;
        }
        return nullptr;
    }

    std::string_view m_sIn;
    bool m_bMutable, m_bEmpty = false;
};
} // namespace

// The caller owns the reference it gets, which is why ReadPList adopts it.
void const* KolxPListCreateFromData(void const* pBytes, long lLength, bool bMutableContainers)
{
    // A null pointer or a length of 0 or less becomes an empty view, which matches neither form
    // and gives null.
    std::string_view s(static_cast<char const*>(pBytes), pBytes && lLength > 0 ? size_t(lLength) : 0);
    if (s.starts_with(kSignature)) {
        CBinaryReader reader(s.substr(sizeof kSignature - 1), bMutableContainers);
        TObject pTree = reader.Read(0);
        // Bytes left over after the value make the whole input invalid; pTree then releases what
        // was read.
        return reader.AtEnd() ? pTree.Detach() : nullptr;
    }
    // Skips white space and the three bytes of a UTF-8 byte order mark, which may stand before the
    // first tag.
    const size_t uStart = s.find_first_not_of(" \t\r\n\xEF\xBB\xBF");
    if (uStart == std::string_view::npos || s[uStart] != '<')
        return nullptr;
    return CXMLReader(s.substr(uStart), bMutableContainers).ReadList().Detach();
}

__KolxData* KolxPListCreateData(void const* pTree, int iFormat)
{
    std::string sOut;
    // Any format other than kPListBinary is written as XML.
    if (iFormat == kPListBinary) {
        CBinaryWriter writer;
        if (!writer.Write(pTree, 0))
            return nullptr;
        sOut = std::move(writer.m_sOut);
    } else {
        sOut = "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<plist version=\"1.0\">\n";
        if (!WriteXML(sOut, pTree, 0))
            return nullptr;
        sOut += "</plist>\n";
    }
    return __KolxData::Create(sOut.data(), long(sOut.size()));
}

void const* KolxPListCreateFromPath(const std::string& sPath, bool bMutableContainers)
{
    std::string sContent;
    return ReadFileContent(sPath, sContent)
               ? KolxPListCreateFromData(sContent.data(), long(sContent.size()), bMutableContainers)
               : nullptr;
}

bool KolxPListWritePath(void const* pTree, const std::string& sPath, int iFormat)
{
    // The tree is encoded in memory before the file is touched, so one that can't be stored leaves
    // the old file as it was.
    const auto pData = KolxAdopt(KolxPListCreateData(pTree, iFormat));
    return pData && ReplaceFileContent(sPath, { static_cast<char const*>(pData->Bytes()), size_t(pData->Length()) });
}

void const* KolxPListCreateFromFile(__KolxURL const* pURL, bool bMutableContainers)
{
    return pURL ? KolxPListCreateFromPath(pURL->Path(), bMutableContainers) : nullptr;
}
bool KolxPListWriteFile(void const* pTree, __KolxURL const* pURL, int iFormat)
{
    return pURL && KolxPListWritePath(pTree, pURL->Path(), iFormat);
}
}
