/*
 * Splits a preset's text into lines and parameters by moving one cursor over the caller's bytes,
 * which have to outlive the loader because lines and analysis files are views into them. The
 * constructor first reads a chunk of bytes, if there is one, remembers where it ends and then
 * looks for the header and version behind it. That leaves the cursor some lines into the text, so
 * rewind comes before a full read, and skipHeaderAndVersion after it leads to the lines behind the
 * header.
 */
#include "quasar/preset/text/QuasarSettingsLoader.h"
#include "quasar/preset/text/Numbers.h"
#include <cstring>

namespace QuasarSharedLib2 {

QuasarSettingsLoader::QuasarSettingsLoader(char const* pData, size_t uSize) : m_sData(pData, uSize)
{
    m_bError = !identifySongChunk();
    m_uChunkEnd = m_uCursor;
    if (!m_bError)
        identifyHeaderAndVersion();
}

// --- The chunk in front of the text. Its numbers are little-endian, as everything we run on

template <class T> bool QuasarSettingsLoader::readValue(T& value)
{
    // The cursor never passes the end of the data, so this subtraction can't wrap around.
    if (m_sData.size() - m_uCursor < sizeof value)
        return false;
    // Values lie in the chunk without alignment, so they are copied out instead of being read
    // through a pointer.
    std::memcpy(&value, m_sData.data() + m_uCursor, sizeof value);
    m_uCursor += sizeof value;
    return true;
}

bool QuasarSettingsLoader::identifySongChunk()
{
    // Three letters, four bytes of version and one of kind make up the 8. Anything else is plain
    // text, which is no error and leaves the cursor at 0.
    if (m_sData.size() < 8 || !m_sData.starts_with("qvr"))
        return true;
    m_uCursor = 3;
    uint32_t uVersion;
    uint8_t uKind;
    if (!readValue(uVersion) || !readValue(uKind))
        return false;
    // Any other kind ends in an error, as its length isn't known and so the start of the text
    // isn't either.
    m_eChunk = uKind == kAnalysisFiles || uKind == kParameters ? EChunk(uKind) : kUnknownChunk;
    return m_eChunk == kAnalysisFiles ? readAnalysisFiles() : m_eChunk == kParameters && readParameters();
}

bool QuasarSettingsLoader::readAnalysisFiles()
{
    uint32_t uLists;
    if (!readValue(uLists) || uLists > kQuasarSources)
        return false;
    for (uint32_t s = 0; s < uLists; ++s) {
        uint32_t uFiles;
        if (!readValue(uFiles) || uFiles > kMaxZones)
            return false;
        for (uint32_t i = 0; i < uFiles; ++i) {
            int32_t iSize;
            if (!readValue(iSize) || iSize < 0 || size_t(iSize) > m_sData.size() - m_uCursor)
                return false;
            // Empty files are stored, too, so that the position in the list remains the index of
            // the zone.
            m_aAnalysisFiles[s].push_back(m_sData.substr(m_uCursor, size_t(iSize)));
            m_uCursor += size_t(iSize);
        }
    }
    return true;
}

bool QuasarSettingsLoader::readParameters()
{
    for (;;) {
        ChunkParamEntry entry;
        uint8_t uKind;
        if (!readValue(entry.m_uID))
            return false;
        // ID 0 ends the list and has no kind behind it. Data that stops before it counts as
        // damaged.
        if (entry.m_uID == 0)
            return true;
        if (!readValue(uKind))
            return false;
        entry.m_eKind = ChunkParamEntry::EKind(uKind);
        if (uKind == ChunkParamEntry::kText) {
            const size_t uEnd = m_sData.find('\0', m_uCursor);
            if (uEnd == m_sData.npos)
                return false;
            entry.m_sText = m_sData.substr(m_uCursor, uEnd - m_uCursor);
            m_uCursor = uEnd + 1;
        } else if (uKind == ChunkParamEntry::kInt ? !readValue(entry.m_i)
                                                  : uKind != ChunkParamEntry::kFloat || !readValue(entry.m_f))
            return false;
        m_vParameters.push_back(std::move(entry));
    }
}

std::string_view QuasarSettingsLoader::getAnalysisFile(int iSource, int iZone) const
{
    // The cast turns a negative source into a huge number, so one comparison covers both ends.
    if (unsigned(iSource) >= kQuasarSources || iZone < 0 || size_t(iZone) >= m_aAnalysisFiles[iSource].size())
        return {};
    return m_aAnalysisFiles[iSource][size_t(iZone)];
}

// --- Lines

bool QuasarSettingsLoader::getNextLine()
{
    // m_uLength still belongs to the previous line here. At the end it becomes 0, so that further
    // calls stay where they are.
    m_uCursor += m_uLength;
    m_uLength = 0;
    m_sLine = m_sContent = {};
    m_bWithinLine = m_bLeftLastLine = false;
    if (m_uCursor >= m_sData.size())
        return false;

    const size_t uEnd = m_sData.find('\n', m_uCursor);
    m_uLength = uEnd == m_sData.npos ? m_sData.size() - m_uCursor : uEnd + 1 - m_uCursor;
    m_sLine = m_sData.substr(m_uCursor, m_uLength);
    if (m_sLine.ends_with('\n'))
        m_sLine.remove_suffix(1);
    if (m_sLine.ends_with('\r'))
        m_sLine.remove_suffix(1);
    m_sContent = skipBlanks(m_sLine);
    // In a line of blanks nothing is found, and npos + 1 is 0, which leaves the content empty.
    m_sContent = m_sContent.substr(0, m_sContent.find_last_not_of(" \t") + 1);
    m_bWithinLine = uEnd == m_sData.npos && !m_sContent.empty();
    ++m_uLineNumber;
    return true;
}

bool QuasarSettingsLoader::getNextNonEmptyLine()
{
    while (getNextLine())
        if (!isEmptyLine())
            return true;
    return false;
}

static bool IsKeyChar(char c, bool bFirst)
{
    return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || c == '_' ||
           (!bFirst && ((c >= '0' && c <= '9') || c == '-'));
}

bool QuasarSettingsLoader::expectMore()
{
    if (!isEmptyLine() || m_sData.find_first_not_of(" \t\r\n", m_uCursor) != m_sData.npos)
        return true;
    // Without a line break there may have been more
    const size_t uLast = m_sData.find_last_not_of(" \t");
    // Blanks at the very end don't count: after "a = 1" and a line break the text is complete,
    // after "a = 1" alone it may not be.
    m_bBrokeOff |= uLast != m_sData.npos && m_sData[uLast] != '\n';
    return false;
}

bool QuasarSettingsLoader::expectParam(std::string_view& sKey, std::string_view& sValue)
{
    sKey = sValue = {};
    if (!expectMore())
        m_bBrokeOff = true;
    m_bLeftLastLine = m_bWithinLine; // until the caller takes the line
    size_t u = 0;
    while (u < m_sContent.size() && IsKeyChar(m_sContent[u], u == 0))
        ++u;
    const std::string_view sRest = skipBlanks(m_sContent.substr(u));
    // "Gain = 3" gives the key "Gain" and the value "3". A key without "=" or with "==" is no
    // parameter, and both views stay empty.
    if (u == 0 || !sRest.starts_with('=') || sRest.starts_with("=="))
        return false;
    sKey = m_sContent.substr(0, u);
    sValue = skipBlanks(sRest.substr(1));
    if (sValue.empty())
        missValues();
    return true;
}

bool QuasarSettingsLoader::isSection(std::string_view& sName) const
{
    const bool bSection = m_sContent.size() >= 3 && m_sContent.starts_with('<') && m_sContent.ends_with('>');
    sName = bSection ? m_sContent.substr(1, m_sContent.size() - 2) : std::string_view();
    return bSection;
}

// --- The header

static bool IsPresetHeader(QVR_SECTION_ID eID)
{
    return eID == kSectionQuasarPreset || eID == kSectionQuickQuasarPreset;
}

void QuasarSettingsLoader::identifyHeaderAndVersion()
{
    std::string_view sName, sKey, sValue;
    if (!getNextNonEmptyLine() || !isSection(sName))
        return;
    m_eHeader = sectionByName(sName);
    if (!IsPresetHeader(m_eHeader))
        return;
    int iVersion;
    // A line that isn't a valid version stays the current one, and m_iVersion stays -1.
    if (getNextLine() && expectParam(sKey, sValue) && sKey == "Version" && takeNumber(sValue, iVersion) &&
        iVersion >= 0) {
        m_iVersion = iVersion;
        getNextLine();
    }
}

void QuasarSettingsLoader::rewind()
{
    // Header, version and chunk remain known. The length has to be 0, or the next getNextLine
    // would skip that many bytes.
    m_uCursor = m_uChunkEnd;
    m_uLength = m_uLineNumber = 0;
    m_sLine = m_sContent = {};
    m_bWithinLine = m_bBrokeOff = m_bLeftLastLine = false;
}

void QuasarSettingsLoader::skipHeaderAndVersion()
{
    // Takes the same steps as identifyHeaderAndVersion, so both stop at the same line: the
    // version's line is passed only if it was accepted, and a text without a preset header stays
    // at its first line.
    if (!m_bError && getNextNonEmptyLine() && IsPresetHeader(m_eHeader) && getNextLine() && m_iVersion >= 0)
        getNextLine();
}
}
