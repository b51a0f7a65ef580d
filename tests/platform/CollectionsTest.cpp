/*
 * Checks the reference-counted objects: their lifetime in release scopes, text order, property
 * lists in XML and binary form, and the rules for equal numbers and dictionary order. Create calls
 * return a reference the caller owns; KolxAdopt hands it to a KolxRef, which releases it at the
 * end of its life. Property list trees go through encode, decode and compare, then through cut and
 * altered copies.
 */
#include "platform/Collections.h"
#include "platform/PlugInUsers.h"
#include "platform/PropertyLists.h"
#include <doctest/doctest.h>
#include <cmath>

static KolxRef<__KolxString> Str(char const* p) { return KolxAdopt(KolxStringCreate(p)); }

TEST_CASE("Lent objects live until the innermost scope ends")
{
    const auto pString = Str("x");
    {
        const KolxReleaseScope outer;
        // KolxLend takes over the reference from KolxRetain and gives it back when the innermost
        // scope closes. The count goes 1, 2, 3, then 2 and 1 as the scopes end.
        KolxLend(KolxRetain(pString.Get()));
        {
            const KolxReleaseScope inner;
            KolxLend(KolxRetain(pString.Get()));
            CHECK(pString->RetainCount() == 3);
        }
        CHECK(pString->RetainCount() == 2);
    }
    CHECK(pString->RetainCount() == 1);
}

TEST_CASE("What a plug-in lends in IdleTick is released, even if the host never runs the main loop")
{
    struct CLender : VXProxyPlugIn
    {
        void UserIdle() override { KolxLend(KolxRetain(m_pString.Get())); }
        KolxRef<__KolxString> m_pString = Str("x");
    } lender;
    // No scope is open here, so IdleTick itself has to see to the release before it returns.
    lender.IdleTick();
    CHECK(lender.m_pString->RetainCount() == 1);
}

TEST_CASE("Texts sort as people expect")
{
    // Digits compare by value (2 before 10, 007 before 8), case does not outweigh a later letter,
    // and an accented e falls between e and f.
    const char* const aRising[][2] = { { "Part 2", "Part 10" }, { "abc", "ABD" },         { "e", "\xC3\xA9" },
                                       { "\xC3\xA9", "f" },     { "Part 007", "Part 8" }, { "a", "ab" } };
    for (const auto& pair : aRising) {
        CAPTURE(std::string(pair[0]));
        CHECK(KolxStringCompareLocalized(Str(pair[0]).Get(), Str(pair[1]).Get()) < 0);
        CHECK(KolxStringCompareLocalized(Str(pair[1]).Get(), Str(pair[0]).Get()) > 0);
    }
    // The same letter in its two spellings: next to each other, but not the same text
    CHECK(KolxStringCompareLocalized(Str("caf\xC3\xA9 1").Get(), Str("cafe\xCC\x81 2").Get()) < 0);
    // With the digits swapped the sign swaps too, so the spelling decides only when all else is
    // equal.
    CHECK(KolxStringCompareLocalized(Str("caf\xC3\xA9 2").Get(), Str("cafe\xCC\x81 1").Get()) > 0);
    CHECK(KolxStringCompareLocalized(Str("a").Get(), Str("A").Get()) != 0);
    // 0xC3 starts a two-byte character; without its second byte the text is refused.
    CHECK(KolxStringCreate("\xC3") == nullptr);
    char aShort[5];
    // Four bytes and the terminator fit, which would split the last character, so it is dropped
    // whole. The result is the full source length, 5, and tells the caller that the text was cut.
    CHECK(utf8_strlcpy(aShort, "abc\xC3\xA9", sizeof aShort) == 5);
    CHECK(std::string(aShort) == "abc");
}

// Put takes over the reference it is given, while Set and Append retain their own. That is why the
// temporaries passed to Append may die at the end of their statement, and why pArray needs no
// release after Put.
static KolxRef<__KolxDictionary> MakeTree()
{
    auto pTree = KolxAdopt(__KolxDictionary::CreateMutable());
    pTree->Put("text", KolxStringCreate("<a & b>\n\xC3\xA9"));
    pTree->Put("int", KolxNumberWithLong(-1234567890123L));
    pTree->Put("float", KolxNumberWithFloat(0.1f));
    pTree->Put("double", KolxNumberWithDouble(1.0 / 3.0));
    pTree->Set("yes", kKolxTrue);
    // The length is explicit because the data begins with a zero byte.
    pTree->Put("bytes", __KolxData::Create("\0\1\2\xFF", 4));
    pTree->Put("date", new __KolxDate(1e9));
    __KolxArray* pArray = __KolxArray::CreateMutable();
    pArray->Append(kKolxFalse);
    pArray->Append(KolxAdopt(__KolxArray::CreateMutable()).Get());
    pArray->Append(KolxAdopt(__KolxDictionary::CreateMutable()).Get());
    pArray->Append(Str("").Get());
    pTree->Put("list", pArray);
    return pTree;
}

TEST_CASE("Property lists come back whole in both encodings, and damaged ones not at all")
{
    const auto pTree = MakeTree();
    for (int iFormat : { kPListXML, kPListBinary }) {
        CAPTURE(iFormat);
        const auto pData = KolxAdopt(KolxPListCreateData(pTree.Get(), iFormat));
        REQUIRE(pData);
        const std::string s(static_cast<char const*>(pData->Bytes()), size_t(pData->Length()));
        const auto pBack =
            KolxAdopt(static_cast<KolxObject const*>(KolxPListCreateFromData(s.data(), long(s.size()), false)));
        REQUIRE(pBack);
        __KolxDictionary const* pDictionary = KolxCast<__KolxDictionary>(pBack.Get());
        REQUIRE(pDictionary);
        // Compared as float, and left out of the loop below: 0.1f widened to double is not the
        // double nearest to 0.1, so a short decimal may read back as a slightly different double.
        CHECK(float(DoubleFromKolxNumber(pDictionary->Get("float"))) == 0.1f);
        pTree->ForEach([&](void const* pKey, void const* pValue) {
            CAPTURE(KolxDescription(pKey));
            if (KolxDescription(pKey) != "float")
                CHECK(KolxEqual(pValue, pDictionary->Get(pKey)));
        });
        // Every prefix tried lacks at least 11 bytes, so more is gone than, say, a closing line
        // break.
        for (size_t u = 0; u + 10 < s.size(); ++u) {
            CHECK(KolxPListCreateFromData(s.data(), long(u), false) == nullptr);
            std::string sDamaged = s; // must not crash, hang or take all memory; may still be a list
            sDamaged[u] = char(~sDamaged[u]);
            KolxRelease(KolxPListCreateFromData(sDamaged.data(), long(sDamaged.size()), true));
        }
    }
    const auto pBad = KolxAdopt(__KolxDictionary::CreateMutable());
    // One value that a property list cannot hold makes the whole encoding fail.
    pBad->Put("null", KolxRetain(kKolxNull));
    CHECK(KolxPListCreateData(pBad.Get(), kPListXML) == nullptr);
    CHECK(KolxPListCreateData(KolxAdopt(new __KolxDate(NAN)).Get(), kPListXML) == nullptr);
    // 100000 nested arrays must be refused with null before a recursive reader could use up the
    // stack.
    const std::string sDeep = "<plist>" + [] {
        std::string s;
        for (int i = 0; i < 100000; ++i)
            s += "<array>";
        return s;
    }();
    CHECK(KolxPListCreateFromData(sDeep.data(), long(sDeep.size()), false) == nullptr);
}

TEST_CASE("Numbers equal by value, truth values equal no number, dictionaries keep their order")
{
    const auto pInt = KolxAdopt(KolxNumberWithInt(1)), pDouble = KolxAdopt(KolxNumberWithDouble(1.0));
    CHECK(KolxEqual(pInt.Get(), pDouble.Get()));
    // Equal keys need equal hashes, or the lookup near the end, with int 1 for a key stored as
    // 1.0, would miss.
    CHECK(KolxHash(pInt.Get()) == KolxHash(pDouble.Get()));
    CHECK(!KolxEqual(pInt.Get(), kKolxTrue));
    CHECK(LongFromKolxNumber(kKolxTrue) == 1);
    // Values out of range stop at the largest int and NaN gives 0; a plain C++ cast would be
    // undefined for both.
    CHECK(IntFromKolxNumber(KolxAdopt(KolxNumberWithDouble(1e30)).Get()) == 2147483647);
    CHECK(IntFromKolxNumber(KolxAdopt(KolxNumberWithDouble(NAN)).Get()) == 0);

    const auto pDictionary = KolxAdopt(__KolxDictionary::CreateMutable());
    for (char const* p : { "c", "a", "b", "d" })
        pDictionary->Set(p, pInt.Get());
    pDictionary->Set(pDouble.Get(), kKolxTrue);
    // Removing "a" closes the gap and keeps the order of the rest; setting "c" again changes its
    // value but not its place.
    pDictionary->Remove("a");
    pDictionary->Set("c", kKolxFalse);
    CHECK(KolxDescription(pDictionary.Get()) == "{\n  c = false\n  b = 1\n  d = 1\n  1 = true\n}");
    CHECK(pDictionary->Get(pInt.Get()) == kKolxTrue);
    // The same object comes back, not a copy, and "d" is still found after moving up one place.
    CHECK(pDictionary->Get("d") == pInt.Get());
}
