#pragma once
#include "framework/BundleTools.h"
#include "framework/PlugInShell.h"
#include <span>
#include <string>
#include <vector>

inline namespace vxdsp {

// How settings of the drum synthesizer lie in memory: a header, a file and a name for each drum, then words, which are
// floats: the parameters from 200 on, a record for each drum, the steps. Sections of various sizes follow. Two
// directories in the words tell where everything is.
namespace DS1Setting {
static constexpr uint32_t kDrumlin = 238, kCompact = 281; // plug-in IDs; settings of the compact one hold one drum
static constexpr long kDrums = 25, kNameBytes = 32, kRecordBytes = 326, kFixedWords = 29075, kFirstStep = 9875;
static constexpr long kDrumWords = 355, kFirstDrumWord = 1000;
enum ETag : long {
    kMaster = 10, kMixer = 20, kSequencer = 50, kGroupLevels = 55, kStepOffsets = 60, kSamples = 70, kInfo = 80,
    kSteps = 510
};
// The parameters that sections of the first four tags hold
struct TSection
{
    long m_lTag, m_lFirst, m_lEnd;
};
static constexpr TSection kParams[] = {
    { kMaster, 200, 214 }, { kMixer, 214, 390 }, { kSequencer, 390, 496 }, { kGroupLevels, 496, 521 }
};

// Samples of a drum are stored as the drum's number, the number of layers, then one of these for each layer
#pragma pack(push, 1)
struct TLayer
{
    float m_fVelLow, m_fVelHigh;
    int32_t m_iGain;
    float m_fTune;
    uint8_t m_auSpare[16];
    TFSSpec m_File;
    uint8_t m_auPadding[2];
};
#pragma pack(pop)
static_assert(sizeof(TLayer) == 104);
static constexpr long kMostLayers = 16;

bool IsMaker(tSetHeader const& header); // whether one of the two plug-ins made the setting
void Swap(unsigned char* pTo, unsigned char const* pFrom, long lSize); // changes the byte order behind the header

// Reads a setting that came from outside. Whatever lies beyond its end, or is said to lie there, isn't there.
class CReader
{
public:
    CReader(void const* pBlob, long lSize);
    bool IsWhole() const; // nothing that the directories name is cut off, except for the sections behind the words
    tSetHeader const& Header() const { return m_Header; }
    std::span<float const> Words() const { return m_vWords; }
    float Word(long l) const { return l >= 0 && l < long(m_vWords.size()) ? m_vWords[l] : 0.0f; }
    long Whole(long l) const; // a word's value as the number of a word in here; -1: it is none
    std::span<unsigned char const> Record(long lDrum) const;
    std::string Name(long lDrum) const;
    bool HasSteps() const;
    // Calls f(first word, end) for every section of this kind
    template <class F> void ForSections(long lTag, F&& f) const
    {
        for (long i = Whole(4), lEnd = Whole(5); i >= 1 && i < lEnd; i += 3)
            if (const long s = Whole(i + 1), e = Whole(i + 2); Whole(i) == lTag && s >= 1 && e > s)
                f(s, e);
    }
    std::span<unsigned char const> Section(long lTag) const; // the first one, as bytes; may be empty
    std::span<unsigned char const> BytesFrom(long lWord) const;

private:
    tSetHeader m_Header = {};
    std::vector<unsigned char> m_vBytes;
    std::vector<float> m_vWords;
};

class CWriter
{
public:
    CWriter() : m_vBytes(kHead + 4 * kFixedWords) {}
    unsigned char* Record(long lDrum) { return m_vBytes.data() + sizeof(tSetHeader) + kRecordBytes * lDrum; }
    void SetName(long lDrum, char const* pName);
    void SetWord(long l, float f) { m_vWords[l] = f; }
    std::span<float> Words() { return m_vWords; }
    void AddSection(long lTag, std::vector<unsigned char> const& vBytes); // in the order of their tags; empty: none
    std::vector<unsigned char> const& Finish(uint8_t uSubType);

    static constexpr long kHead = 8976; // bytes before the words

private:
    std::vector<unsigned char> m_vBytes;
    std::vector<float> m_vWords = std::vector<float>(size_t(kFixedWords));
};
}
}
