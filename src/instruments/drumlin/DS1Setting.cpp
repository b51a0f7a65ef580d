/*
 * Reads, writes and converts settings, which are one block of bytes with file records and names in
 * front and float words behind. CReader copies a block and compares places with its size, so what
 * is cut off reads as zero, -1 or empty. CWriter collects records, words and sections; Finish
 * completes directory and header, so it has to come last. Swap changes the byte order and follows
 * the directories of the swapped result to find parts that need other treatment.
 */
#include "instruments/drumlin/DS1Setting.h"
#include "instruments/drumlin/DS1Seq.h"
#include "instruments/drumlin/DS1VoiceFaders.h"
#include "platform/SystemServices.h"
#include <algorithm>
#include <cstddef>
#include <cstring>

inline namespace vxdsp {

// 25 records of 326 bytes take 8150 of the bytes before the names, and 25 names of 32 bytes end at
// 8974, two before the words.
static constexpr long kHead = DS1Setting::CWriter::kHead, kNames = 8174;
static constexpr uint32_t kMaker = 0x564F524E, kFormat = 0x50505354; // 'VORN', 'PPST'
static constexpr long kTopDirectory = 16, kSlots = 7;

bool DS1Setting::IsMaker(tSetHeader const& header)
{
    return header.magic1 == kMaker && header.magic2 == kFormat &&
           (header.plugInID == kDrumlin || header.plugInID == kCompact);
}

// Reading

DS1Setting::CReader::CReader(void const* pBlob, long lSize)
{
    if (lSize >= long(sizeof m_Header))
        m_Header = ReadSetHeader(pBlob);
    const auto* const p = static_cast<unsigned char const*>(pBlob);
    m_vBytes.assign(p, p + std::max(lSize, 0L));
    if (lSize > kHead) {
        m_vWords.resize(size_t(lSize - kHead) / 4);
        std::memcpy(m_vWords.data(), p + kHead, 4 * m_vWords.size());
    }
}

long DS1Setting::CReader::Whole(long l) const
{
    const float f = Word(l);
    // The size itself is allowed, since the end of a section lies one past its last word.
    return f >= 0.0f && f <= float(m_vWords.size()) ? long(f) : -1; // NaN as well
}

bool DS1Setting::CReader::HasSteps() const
{
    for (long i = Whole(6), lEnd = Whole(7); i >= 1 && i < lEnd; i += 3)
        if (Whole(i) == kSteps)
            return true;
    return false;
}

bool DS1Setting::CReader::IsWhole() const
{
    // If word 3 is 355, the directory gives places for the first drum and the other 24 follow at
    // steps of 355 words. An end at 1355 then needs 1355 + 24 * 355 = 9875 words.
    const long lWords = long(m_vWords.size()), lDrums = Word(3) == float(kDrumWords) ? kDrums : 1;
    if (lWords < kFirstDrumWord || (HasSteps() && lWords < kFixedWords) || Whole(5) < 0 || Whole(7) < 0)
        return false;
    // The negated comparison also refuses an end that is NaN.
    for (long i = Whole(6); i >= 1 && i < Whole(7); i += 3)
        if (Whole(i) != kSteps && !(Word(i + 2) + float(kDrumWords * (lDrums - 1)) <= float(lWords)))
            return false;
    return true;
}

std::span<unsigned char const> DS1Setting::CReader::Record(long lDrum) const
{
    const size_t uFrom = sizeof(tSetHeader) + size_t(kRecordBytes * lDrum);
    return uFrom + kRecordBytes <= m_vBytes.size() ? std::span(m_vBytes).subspan(uFrom, kRecordBytes)
                                                   : std::span<unsigned char const>();
}

std::string DS1Setting::CReader::Name(long lDrum) const
{
    const size_t uFrom = size_t(kNames + kNameBytes * lDrum);
    if (uFrom + kNameBytes > m_vBytes.size())
        return "";
    char const* const p = reinterpret_cast<char const*>(m_vBytes.data()) + uFrom;
    return std::string(p, strnlen(p, kNameBytes - 1));
}

std::span<unsigned char const> DS1Setting::CReader::BytesFrom(long lWord) const
{
    const size_t uFrom = size_t(kHead + 4 * lWord);
    return uFrom < m_vBytes.size() ? std::span(m_vBytes).subspan(uFrom) : std::span<unsigned char const>();
}

// The span points into the reader's own bytes, so it is valid only as long as the reader is.
std::span<unsigned char const> DS1Setting::CReader::Section(long lTag) const
{
    std::span<unsigned char const> section;
    ForSections(lTag, [&](long s, long e) {
        if (section.empty())
            section = BytesFrom(s).first(std::min(size_t(4 * (e - s)), BytesFrom(s).size()));
    });
    return section;
}

// Writing

void DS1Setting::CWriter::SetName(long lDrum, char const* pName)
{
    // The last byte keeps the zero from the constructor, so a long name is cut to 31 characters
    // and still ends.
    std::strncpy(reinterpret_cast<char*>(m_vBytes.data()) + kNames + kNameBytes * lDrum, pName, kNameBytes - 1);
}

// Each kind has its place in the directory
void DS1Setting::CWriter::AddSection(long lTag, std::vector<unsigned char> const& vBytes)
{
    if (vBytes.empty())
        return;
    static constexpr ETag kOrder[kSlots] = { kMaster, kMixer, kSequencer, kStepOffsets, kSamples, kGroupLevels, kInfo };
    // lFirst is taken before the bytes are added. A first section of 10 bytes starts at word
    // 29075, is filled up to 12 bytes and ends at 29078. lTag has to be in kOrder, as another one
    // would give slot 7, behind the directory.
    const long lSlot = std::find(kOrder, kOrder + kSlots, lTag) - kOrder, lFirst = (long(m_vBytes.size()) - kHead) / 4;
    m_vBytes.insert(m_vBytes.end(), vBytes.begin(), vBytes.end());
    m_vBytes.resize((m_vBytes.size() + 3) & ~size_t(3));
    float* const p = m_vWords.data() + kTopDirectory + 3 * lSlot;
    p[0] = float(lTag);
    p[1] = float(lFirst);
    p[2] = float((long(m_vBytes.size()) - kHead) / 4);
}

std::vector<unsigned char> const& DS1Setting::CWriter::Finish(uint8_t uSubType)
{
    // The header takes the size with the sections, so AddSection has to be done by now.
    const tSetHeader header = { uint32_t(m_vBytes.size()), 2,      0,       uSubType,
                                uint32_t(kFirstStep),      kMaker, kFormat, kDrumlin };
    std::memcpy(m_vBytes.data(), &header, sizeof header);
    CDS1VoiceFaders::CreateVoiceChunkData(m_vWords);
    m_vWords[2] = 327.0f;
    m_vWords[4] = float(kTopDirectory);
    m_vWords[5] = float(kTopDirectory + 3 * kSlots);
    for (size_t i = 0; i < std::size(kParams); ++i) {
        // Group levels have slot 5 in kOrder, not 3, so the fourth of kParams goes there.
        float* const p = m_vWords.data() + kTopDirectory + 3 * (i < 3 ? i : 5);
        p[0] = float(kParams[i].m_lTag);
        p[1] = float(kParams[i].m_lFirst);
        p[2] = float(kParams[i].m_lEnd);
    }
    std::memcpy(m_vBytes.data() + kHead, m_vWords.data(), 4 * m_vWords.size());
    return m_vBytes;
}

// The other byte order

void DS1Setting::Swap(unsigned char* pTo, unsigned char const* pFrom, long lSize)
{
    constexpr long kFiles = long(sizeof(tSetHeader));
    if (lSize <= kFiles)
        return;
    // Copying everything first brings over the names and odd bytes at the end; the swaps below
    // then write over the rest. The header isn't touched.
    std::memcpy(pTo + kFiles, pFrom + kFiles, size_t(lSize - kFiles));
    if (lSize < kHead)
        return;
    for (long d = 0; d < kDrums; ++d)
        SwapEmbeddedFSSpec(pTo + kFiles + kRecordBytes * d, pFrom + kFiles + kRecordBytes * d);
    PSwapCopyInt32(pTo + kHead, pFrom + kHead, (lSize - kHead) / 4);

    // Parts that aren't words are taken from pFrom again
    const CReader setting(pTo, lSize);
    const auto place = [&](std::span<unsigned char const> section) {
        return kHead + (section.data() - setting.BytesFrom(0).data());
    };
    const auto keep = [=](long lAt, long lBytes) { std::memcpy(pTo + lAt, pFrom + lAt, size_t(lBytes)); };
    const auto number = [=](long lAt) {
        uint32_t u;
        std::memcpy(&u, pTo + lAt, sizeof u);
        return long(u);
    };
    if (const auto samples = setting.Section(kSamples); samples.size() >= 4) {
        long i = place(samples), lLeft = std::min(number(i), kDrums);
        const long lEnd = i + long(samples.size());
        for (i += 4; lLeft > 0 && lEnd - i >= 8; --lLeft) {
            const long lLayers = number(i + 4);
            i += 8;
            if (lLayers < 1 || lLayers > kMostLayers || lEnd - i < lLayers * long(sizeof(TLayer)))
                break;
            for (long n = 0; n < lLayers; ++n, i += long(sizeof(TLayer))) {
                constexpr long kFile = offsetof(TLayer, m_File);
                SwapEmbeddedFSSpec(pTo + i + kFile, pFrom + i + kFile);
                // The padding shares a word with the last two bytes of the file, so the swap has
                // moved those bytes into it.
                std::fill_n(pTo + i + offsetof(TLayer, m_auPadding), 2, uint8_t(0));
            }
        }
    }
    if (const auto offsets = setting.Section(kStepOffsets); offsets.size() >= 4) {
        constexpr long kRecordHead = 16, kEntry = 40, kValues = 32;
        long i = place(offsets) + 4;
        const long lEnd = place(offsets) + long(offsets.size());
        // This count is a float, unlike that of the samples, so Whole reads it.
        for (long lLeft = setting.Whole((place(offsets) - kHead) / 4); lLeft > 0 && lEnd - i >= kRecordHead; --lLeft) {
            const long lEntries = number(i + 8);
            i += kRecordHead;
            if (lEntries > tDS1VoiceOffsets::kMax || lEnd - i < kEntry * lEntries)
                break;
            // The 32 values are single bytes, so they come unswapped from pFrom; the parameter and
            // the flags before them stay swapped.
            for (long n = 0; n < lEntries; ++n, i += kEntry)
                keep(i + kEntry - kValues, kValues);
        }
    }
    // The first word tells how many bytes follow; the section's own size limits a number that is
    // too large.
    if (const auto info = setting.Section(kInfo); info.size() > 4)
        keep(place(info) + 4, std::min(number(place(info)), long(info.size()) - 4));
}
}
