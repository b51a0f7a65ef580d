#include "framework/Archiver.h"
#include "framework/ChunkStreams.h"
#include <doctest/doctest.h>
#include <cstring>
#include <random>
#include <stdexcept>
#include <string>

static std::string Bytes(std::initializer_list<int> bytes)
{
    std::string s;
    for (int i : bytes)
        s += char(i);
    return s;
}

TEST_CASE("An archive gives back what went in, in either byte order")
{
    CArchiver archiver(3);
    const auto pBlob = KolxAdopt(__KolxData::Create("abc", 3));
    archiver << short(0x1234) << 1.0f << -2LL << 0.5 << static_cast<__KolxData const*>(pBlob.Get())
             << static_cast<__KolxData const*>(nullptr);
    archiver.EncodeBytes("xy", 2);
    std::vector<char> v;
    CHECK(archiver.CreateData(v));
    CHECK(std::string(v.data(), 11) == Bytes({ 0, 3, 0, 0, 0, 0x34, 0x12, 0, 0, 0x80, 0x3F }));

    CUnArchiver in(v);
    CHECK(in.Version() == 3);
    CHECK(short(in) == 0x1234);
    CHECK(float(in) == 1.0f);
    CHECK((long long)(in) == -2);
    CHECK(double(in) == 0.5);
    __KolxData const *pRead, *pNull;
    in >> pRead >> pNull;
    CHECK(KolxEqual(pRead, pBlob.Get()));
    CHECK_FALSE(pNull);
    KolxRelease(pRead);
    CHECK(int(in) == 0); // two bytes are left: too few, and they stay
    CHECK(in.Size() == 2);
    CHECK(short(in) == 'x' + 256 * 'y');

    std::string s = Bytes({ 1, 5, 0, 0, 0, 0, 0, 0, 7, 0, 0, 0, 2, 'a', 'b' });
    CUnArchiver swapped(s.data(), s.size());
    CHECK(swapped.Version() == 5);
    CHECK(int(swapped) == 7);
    swapped >> pRead;
    REQUIRE(pRead);
    CHECK(std::string(static_cast<char const*>(pRead->Bytes()), 2) == "ba");
    KolxRelease(pRead);
}

TEST_CASE("A damaged length costs no memory")
{
    std::string s = Bytes({ 0, 1, 0, 0, 0, 0xFF, 0xFF, 0xFF, 0x7F, 9, 9 });
    CUnArchiver in(s.data(), s.size());
    __KolxData const* p;
    in >> p;
    CHECK_FALSE(p);
    CHECK(in.Size() == 2);
    s[8] = char(0x80);
    CUnArchiver negative(s.data(), s.size());
    CHECK_THROWS_WITH(negative >> p, "CUnArchiver::operator >> : length is negative");
}

TEST_CASE("Records are found by tag, read within their bounds, and turned into our byte order")
{
    unsigned char a[64] = {};
    CChunkWriter writer(a, sizeof a);
    REQUIRE(writer.WriteChunkHeader('ABCD', 20));
    writer.WriteInt32(7);
    writer.WriteFloat(0.5f);
    writer.WriteInt32(9);
    writer.WriteInt32(10); // no room
    REQUIRE(writer.WriteChunkHeader('EFGH', 8));
    REQUIRE(writer.WriteChunkHeader('ABCD', 16));
    const float af[] = { 1.0f, 2.0f, 3.0f };
    CHECK(writer.WriteFloatBuffer(af, 3) == 0);
    CHECK(writer.WriteFloatBuffer(af, 2) == 2);
    CHECK_FALSE(writer.WriteChunkHeader('IJKL', 21));

    const auto Check = [](CChunkReader reader) {
        CHECK(reader.FindChunk('ABCD'));
        CHECK(reader.GetBytesLeft() == 12);
        CHECK(reader.ReadInt32() == 7);
        CHECK(reader.ReadFloat() == 0.5f);
        CHECK(reader.ReadInt32() == 9);
        CHECK(reader.ReadInt32() == 0);
        REQUIRE(reader.FindNextChunk('ABCD'));
        float af[3];
        CHECK(reader.ReadFloatBuffer(af, 3) == 0);
        CHECK(reader.ReadFloatBuffer(af, 2) == 2);
        CHECK(af[1] == 2.0f);
        CHECK_FALSE(reader.FindNextChunk('ABCD'));
        CHECK(reader.FindChunk('EFGH'));
        CHECK(reader.ReadInt32() == 0);
    };
    Check(CChunkReader(a, sizeof a, false));

    for (size_t i = 0; i < 44; i += 4)
        std::reverse(a + i, a + i + 4);
    CHECK_FALSE(CChunkReader(a, sizeof a, false).FindChunk('ABCD'));
    CChunkSwapper swapper(a, sizeof a);
    unsigned uTag;
    unsigned char* pBody;
    int iLength, iChunks = 0;
    while (swapper.FindAndSwapNextChunk(uTag, &pBody, iLength)) {
        ++iChunks;
        for (int i = 8; i < iLength; i += 4)
            swapper.ReadAndSwapInt32();
    }
    CHECK(iChunks == 3);
    Check(CChunkReader(a, sizeof a, false));
}

TEST_CASE("Streams of any bytes are read without harm")
{
    std::mt19937 random(5);
    for (int n = 0; n < 20000; ++n) {
        std::vector<char> v(random() % 64);
        for (char& c : v)
            c = char(random() % 4 ? random() % 24 : random());
        CUnArchiver in(v);
        try {
            for (int i = 0; i < 8; ++i) {
                __KolxData const* p;
                in >> p;
                KolxRelease(p);
                (void)double(in);
            }
        } catch (std::logic_error const&) {
        }
        auto* p = reinterpret_cast<unsigned char*>(v.data());
        unsigned uTag;
        unsigned char* pBody;
        int iLength;
        CChunkReader reader(p, v.size(), false);
        for (unsigned u = 0; u < 24 && reader.FindNextChunk(u | u << 8); ++u)
            reader.ReadFloat();
        CChunkSwapper swapper(p, v.size());
        while (swapper.FindAndSwapNextChunk(uTag, &pBody, iLength))
            swapper.ReadAndSwapInt32();
    }
}
