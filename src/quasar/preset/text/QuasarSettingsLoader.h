#pragma once
#include "quasar/preset/QuasarPreset.h" // ChunkParamEntry
#include "quasar/preset/text/SectionNames.h"

namespace QuasarSharedLib2 {

constexpr int kMaxZones = 5000; // of a source, in a chunk with analyses; its groups are limited, too

// Hands out a preset's text line by line. Before the text there may be a chunk of bytes, which songs and undo steps
// bring along: analysis files of zones, or parameters. The caller keeps the bytes.
class QuasarSettingsLoader
{
public:
    enum EChunk : uint8_t { kNoChunk, kAnalysisFiles, kParameters, kUnknownChunk = 255 };

    QuasarSettingsLoader(char const* pData, size_t uSize);

    bool hasError() const { return m_bError; } // the chunk is damaged or of an unknown kind
    EChunk getChunk() const { return m_eChunk; }
    QVR_SECTION_ID getHeader() const { return m_eHeader; } // the first line; kSectionNone: no section that is known
    int getVersion() const { return m_iVersion; }          // -1: none

    // Lines are handed out without their line break
    bool getNextLine(); // false at the end, where the line is empty
    bool getNextNonEmptyLine();
    size_t getLineNumber() const { return m_uLineNumber; } // counts from 1
    bool hasLine() const { return m_uLength > 0; }
    bool isEmptyLine() const { return m_sContent.empty(); }
    std::string_view getLine() const { return m_sLine; }       // with blanks around it
    std::string_view getContent() const { return m_sContent; } // without blanks around it
    bool isSection(std::string_view& sName) const;

    // These say what should come next. If the text ends before it, or if its last line is something else, the text
    // broke off and wasn't read completely. A last line that has its values needs no line break. For expectMore, the
    // text may also end after a line break.
    bool expectMore();                                                  // false: nothing but blanks from here on
    bool expectParam(std::string_view& sKey, std::string_view& sValue); // in the current line
    void missValues() { m_bBrokeOff |= m_bWithinLine; }                 // the line had fewer values than it should
    bool brokeOff() const { return m_bBrokeOff || m_bLeftLastLine; }

    void rewind();               // before the first line of the text
    void skipHeaderAndVersion(); // after a rewind

    // The analysis file of a zone; empty: none
    std::string_view getAnalysisFile(int iSource, int iZone) const;
    std::vector<ChunkParamEntry> const& getParameters() const { return m_vParameters; }

private:
    bool identifySongChunk();
    bool readAnalysisFiles();
    bool readParameters();
    void identifyHeaderAndVersion();
    template <class T> bool readValue(T& value);

    std::string_view m_sData;
    size_t m_uCursor = 0; // of the current line
    size_t m_uLength = 0; // of the current line with its end
    size_t m_uChunkEnd = 0;
    size_t m_uLineNumber = 0;
    bool m_bWithinLine = false; // the text ends in the current line
    bool m_bBrokeOff = false, m_bLeftLastLine = false;
    std::string_view m_sLine, m_sContent;
    EChunk m_eChunk = kNoChunk;
    bool m_bError = false;
    QVR_SECTION_ID m_eHeader = kSectionNone;
    int m_iVersion = -1;
    std::vector<std::string_view> m_aAnalysisFiles[kQuasarSources];
    std::vector<ChunkParamEntry> m_vParameters;
};
}
