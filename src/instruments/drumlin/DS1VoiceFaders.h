#pragma once
#include "framework/PlugInShell.h"
#include "instruments/drumlin/DEPModulationSlider.h"

inline namespace vxdsp {

// The parameters of a drum sound, as blocks in a shell: block v starts at 1000 + Base(v), and a parameter's place in it
// is its number for CDS1Voice less 1000. Two more blocks serve the editor: one shows the selected drum, one how steps
// move its parameters. Also how a drum is written into settings. One thread at a time, except HandleLegacyDependency.
class CDS1VoiceFaders
{
public:
    static constexpr long kFirst = 1000, kBlock = 400, kVoices = 25, kMirror = 25, kStepOffsets = 26, kBlocks = 27;
    static constexpr long kWords = 355, kLinks = 13;
    static constexpr long Base(long lBlock) // without kFirst
    {
        return lBlock == kMirror ? 10000 : lBlock == kStepOffsets ? 10800 : kBlock * lBlock;
    }

    explicit CDS1VoiceFaders(CPlugInShell* pShell) : m_pShell(pShell) {}

    // bKeyTracking: the block has "Key Tracking" and "FilterKeyTrackAmt"; bAsideTracking hides the latter
    void Setup(long lBlock, bool bHostAccess, bool bModeMenu, bool bKeyTracking, bool bAsideTracking);
    void SetupDep(long lBlock);      // the rules, once all parameters are there
    void TakePositions(long lVoice); // for the rules: all parameters have come from a setting
    // "Osc1 Asymmetry" and "Osc1 FM" follow each other, as the oscillator's type says
    void HandleLegacyDependency(long lIndex);

    // Settings keep the drums in an array of floats: a directory, and from word 1000 on a record of kWords for each,
    // which is sorted by sections. Every reader keeps within the array; what is damaged is left out.
    static bool HasRoomFor(std::span<float const> words, long lVoice)
    {
        return lVoice >= 0 && kFirst + kWords * (lVoice + 1) <= long(words.size());
    }
    static void CreateVoiceChunkData(std::span<float> words); // the directory alone
    void SetSettingDataFromFaders(std::span<float> words, long lVoice, bool bWithModData) const;
    static bool SetVoiceDataFromSettingData(std::span<float, kBlock> out, std::span<float const> words, long lVoice);
    bool SetFadersFromSettingData(std::span<float const> words, long lVoice, bool bWithModData);
    // The distances of voice 0's modulation amounts lie in the record behind its parameters
    void SetSettingDataFromModViaAmntData(std::span<float> words) const;
    void SetFadersFromModViaAmntData(std::span<float const> words);
    // The distances of any drum that its parameters don't tell. Settings of the large instrument have them before the
    // records.
    using TDistances = std::array<float, kLinks>;
    TDistances HiddenDistances(long lVoice) const;
    void TakeHiddenDistances(long lVoice, TDistances const& distances); // after TakePositions
    static constexpr long WordOfDistances(long lVoice) { return 600 + kLinks * lVoice; }

    // lParam counts from 0. Both answer 0 if there is no such parameter, ValueAt also for mode and ramp of the LFOs.
    static float Preset(long lParam);
    static float ValueAt(long lParam, float fPart); // fPart: of its fader's range
    static constexpr long WordOfLink(long j) { return j < 10 ? 1283 + 2 * j : 1307 + 2 * (j - 10); }

private:
    struct THeading
    {
        int m_iPlace;
        char const* m_pName;
    };
    static constexpr int kNumHeadings = 18;
    static THeading const s_aHeadings[kNumHeadings];
    static std::span<TParamRow const> const s_Params, s_Envelope;
    static constexpr long kFirstEnvelope = 133, kEnvelopeBlock = 21;

    static TParamRow const* Find(long lParam);
    void Add(long lBlock, TParamRow const& row, long lFirst, int iFlags);

    CPlugInShell* m_pShell;
    CDEPModulationSlider* m_aapLinks[kVoices][kLinks] = {}; // owned by the shell
};
}
