#pragma once
#include "quasar/preset/text/QuasarLoadManager.h"
#include "quasar/preset/text/QuasarSaveManager.h"

namespace QuasarSharedLib2 {

// The lines of a section, in one place for saving and loading:
//
//     static void AhdsrLines(SectionLines& text, AhdsrSettings& ahdsr)
//     {
//         text.line(kAhdTrig, ahdsr.Trig);
//         if (text.hasSince(122))
//             text.line(kAhdSync, ahdsr.Sync);
//         text.line(kAhdAttck, ahdsr.Attck);
//     }
//
// A line that is missing gives the parameter its default.
class SectionLines
{
public:
    SectionLines(QuasarSaveManager& saver, bool bModulation) : m_pSaver(&saver), m_bModulation(bModulation) {}
    explicit SectionLines(QuasarLoadManager& loader) : m_pLoader(&loader) {}

    bool isLoading() const { return m_pLoader; }
    QuasarLoadManager* loader() const { return m_pLoader; }
    QuasarSaveManager* saver() const { return m_pSaver; } // null while loading
    bool hasSince(int iVersion) const { return !m_pLoader || m_pLoader->getVersion() >= iVersion; }
    bool expectMore() { return !m_pLoader || m_pLoader->getText().expectMore(); }
    bool hadBefore(int iVersion) const { return m_pLoader && m_pLoader->getVersion() < iVersion; } // never written

    bool section(QVR_SECTION_ID eID); // false: the text has none here
    void line(QuasarParamID id, bool& b);
    void line(QuasarParamID id, int& i);
    void line(QuasarParamID id, uint32_t& u);
    void line(QuasarParamID id, float& f, int iDecimals = 3);
    template <class T, class... Decimals> void line(QuasarParamID id, TShared<T>& shared, Decimals... decimals)
    {
        T value = shared;
        line(id, value, decimals...);
        if (isLoading())
            shared = value;
    }
    void line(QuasarParamID id, std::string& s);
    void line(QuasarParamID id, ControlSignalCSD& signal);
    void path(QuasarParamID id, std::string& sPath); // the file is looked for when the text is loaded
    bool curve(std::string_view sKey, Envelope& curve);
    void steps(SequencerSettings& seq);                 // as many as the sequencer has
    void flag(std::string_view sKey, TShared<bool>& b); // of no parameter; the line is only there if the flag is set
    void capability(QVR_CAPABILITY_KEY eKey, bool b);   // ignored while loading: the summary has it already

    // False, and the value as it was, when the line is missing
    bool lineIfThere(QuasarParamID id, bool& b);
    bool lineIfThere(QuasarParamID id, int& i); // not limited
    template <class T> bool lineIfThere(QuasarParamID id, TShared<T>& shared)
    {
        T value = shared;
        const bool bThere = lineIfThere(id, value);
        if (isLoading())
            shared = value;
        return bThere;
    }

    // For a line that the text may have, but whose value is only taken if bTake is set
    template <class T> void lineIf(bool bTake, QuasarParamID id, T& value)
    {
        T other = value;
        line(id, bTake ? value : other);
    }
    template <class T, size_t N> void lines(QuasarParamID idFirst, T (&aValues)[N])
    {
        for (size_t i = 0; i < N; ++i)
            line(idFirst + int(i), aValues[i]);
    }
    template <class T> void ofSources(QuasarParamID idFirst, QuasarPreset& preset, T SourceSettings::*pMember)
    {
        for (int s = 0; s < kQuasarSources; ++s)
            line(idFirst + s, preset.sources[s].*pMember);
    }

private:
    QuasarSaveManager* const m_pSaver = nullptr;
    QuasarLoadManager* const m_pLoader = nullptr;
    const bool m_bModulation = false;
};
}
