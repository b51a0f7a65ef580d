/*
 * Takes lines from the text's reader one after the other and turns them into typed values.
 * takeValue is the core: it accepts a key or an older spelling of it, drops lines of retired
 * parameters on the way, and leaves the reader on a line that belongs to something else. The typed
 * readers add the parsing of numbers and, if asked to, the parameter's default. As a line is used
 * up when it matches, parameters have to be asked for in the order of the text. Paths are read as
 * strings first and then converted to the places that files have today.
 */
#include "platform/FileRef.h"
#include "platform/Paths.h"
#include "quasar/ShellInterface.h"
#include "quasar/content/QuasarSystemFeatures.h"
#include "quasar/preset/parameters/ParameterAccess.h"
#include "quasar/preset/text/LegacyNames.h"
#include "quasar/preset/text/Numbers.h"
#include "quasar/preset/text/QuasarLoadManager.h"

namespace QuasarSharedLib2 {

// --- Keys

std::string_view QuasarLoadManager::getParamName(QuasarParamID id) const
{
    if (m_iVersion < 60)
        if (const std::string_view sOld = legacyParamKey(id); !sOld.empty())
            return sOld;
    ParameterInfoRecord const* pRecord = getParameterInfoRecord(id);
    // An id without a record gives an empty key, which paramNameMatches can't match with a key
    // that has characters.
    return pRecord ? pRecord->key : "";
}

// Second instances of effects had a "2" at the end of their keys, or in place of the last letter. Other numbers tell
// neighbours apart
bool QuasarLoadManager::paramNameMatches(std::string_view sExpected, std::string_view sFound)
{
    if (sExpected == sFound)
        return true;
    // Keys of the sample instrument began with "QQ" before
    if (sExpected.starts_with("QA") && sFound.starts_with("QQ") && sExpected.substr(2) == sFound.substr(2))
        return true;
    // Either side may have the added "2", so the rest is written for one order only.
    if (sExpected.size() < sFound.size())
        std::swap(sExpected, sFound); // now the longer one is first
    // One character is too little to go by: "A" would match "A2", and all pairs of one letter and
    // "2" would be the same.
    if (sFound.size() < 2)
        return false;
    // "Mix2" and "Mix" match, whichever was expected. "Mix3" and "Mix" don't, and neither do keys
    // whose lengths differ by two or more.
    if (sExpected.size() > sFound.size())
        return sExpected.size() == sFound.size() + 1 && sExpected.ends_with('2') && sExpected.starts_with(sFound);
    const char a = sExpected.back(), b = sFound.back();
    const auto isDigit = [](char c) { return c >= '0' && c <= '9'; };
    // Exactly one of the last characters must be a digit, and that digit a 2: "DelT2" matches
    // "DelTm", but "Env1" and "Env2" stay apart as both end in digits.
    return (a == '2' || b == '2') && isDigit(a) != isDigit(b) &&
           sExpected.substr(0, sExpected.size() - 1) == sFound.substr(0, sFound.size() - 1);
}

// Slots and rows of numbers that belong to it are skipped, too
bool QuasarLoadManager::isDeprecatedParam(std::string_view sKey)
{
    if (!isRetiredKey(sKey))
        return false;
    // Goes on to the first line that starts like a key or a section, or to an empty line, and
    // leaves the reader there for takeValue to test. isEmptyLine has to come before front(), which
    // needs a character.
    while (m_pText->getNextLine() && !m_pText->isEmptyLine()) {
        const char c = m_pText->getLine().front();
        if ((c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || c == '_' || c == '<')
            break;
    }
    return true;
}

// --- Lines

bool QuasarLoadManager::readSection(QVR_SECTION_ID eID)
{
    if (m_pText->isEmptyLine())
        m_pText->getNextLine();
    std::string_view sName;
    // After a failure the reader still stands on this line, so that a caller can try another
    // section, or treat this one as optional.
    if (!m_pText->isSection(sName) || sectionByName(sName) != eID)
        return false;
    m_pText->getNextLine();
    return true;
}

bool QuasarLoadManager::readString(std::string& sLine)
{
    sLine = m_pText->getLine();
    // Asked before the reader moves on, as the answer is about the line that was just copied.
    const bool bLine = m_pText->hasLine();
    m_pText->getNextLine();
    return bLine;
}

std::string QuasarLoadManager::getNextCSNameInPreset()
{
    std::string_view sKey, sValue;
    float f;
    // The number is only a test. The reader stays on the line, so that the caller can read the
    // value by the key it gets; a line that doesn't fit is skipped and gives an empty name.
    if (m_pText->expectParam(sKey, sValue) && takeNumber(sValue, f))
        return std::string(sKey);
    m_pText->getNextLine();
    return {};
}

// Callers parse sValue after the reader has moved on, so the view has to stay valid beyond its
// line. An empty sKey means the key of the id for this version.
bool QuasarLoadManager::takeValue(QuasarParamID id, std::string_view sKey, std::string_view& sValue)
{
    if (sKey.empty())
        sKey = getParamName(id);
    std::string_view sFound;
    // Comes round again only after isDeprecatedParam has moved the reader past a retired key, so
    // each turn looks at a new line.
    while (m_pText->expectParam(sFound, sValue)) {
        if (paramNameMatches(sKey, sFound)) {
            m_pText->getNextLine();
            return true;
        }
        // A foreign key isn't used up: the missing parameter just fails, and the next one is
        // compared with the same line.
        if (!isDeprecatedParam(sFound))
            break;
    }
    return false;
}

// Static because RecordOf returns a reference to it; the readers can then take a default without a
// test for null.
static constexpr ParameterInfoRecord kNoRecord;

static ParameterInfoRecord const& RecordOf(QuasarParamID id)
{
    ParameterInfoRecord const* pRecord = getParameterInfoRecord(id);
    return pRecord ? *pRecord : kNoRecord;
}

// True also when the default was taken, so the result doesn't tell whether the text had the line.
// Without an id or bDefault, b keeps the caller's value. A matching line with something other than
// a number is used up and then treated as missing.
bool QuasarLoadManager::readBoolParamValue(bool& b, QuasarParamID id, std::string_view sKey, bool bDefault)
{
    std::string_view sValue;
    int i;
    if (takeValue(id, sKey, sValue) && takeNumber(sValue, i)) {
        b = i != 0;
        return true;
    }
    if (!id || !bDefault)
        return false;
    b = RecordOf(id).defaultValue.m_i != 0;
    return true;
}

bool QuasarLoadManager::readIntParamValue(int& i, QuasarParamID id, std::string_view sKey, bool bDefault)
{
    std::string_view sValue;
    if (takeValue(id, sKey, sValue) && takeNumber(sValue, i))
        return true;
    if (!id || !bDefault)
        return false;
    i = RecordOf(id).defaultValue.m_i;
    return true;
}

bool QuasarLoadManager::readUIntParamValue(uint32_t& u, QuasarParamID id, std::string_view sKey, bool bDefault)
{
    std::string_view sValue;
    if (takeValue(id, sKey, sValue) && takeNumber(sValue, u))
        return true;
    if (!id || !bDefault)
        return false;
    u = uint32_t(RecordOf(id).defaultValue.m_i);
    return true;
}

bool QuasarLoadManager::readFloatParamValue(float& f, QuasarParamID id, std::string_view sKey, bool bDefault)
{
    std::string_view sValue;
    if (takeValue(id, sKey, sValue) && takeNumber(sValue, f))
        return true;
    if (!id || !bDefault)
        return false;
    f = RecordOf(id).defaultValue.m_f;
    return true;
}

bool QuasarLoadManager::readStringParamValue(std::string& s, QuasarParamID id, std::string_view sKey, bool bDefault)
{
    std::string_view sValue;
    // Any text will do here, also an empty one, so the default is only for a missing line.
    if (takeValue(id, sKey, sValue)) {
        s = sValue;
        return true;
    }
    if (!id || !bDefault)
        return false;
    ParameterInfoRecord const& record = RecordOf(id);
    s = record.type == kParamText ? record.defaultValue.m_p : "";
    return true;
}

bool QuasarLoadManager::readAndVerifySummaryFlag(QVR_CAPABILITY_KEY eKey)
{
    bool b;
    return readBoolValue(b, capabilityName(eKey));
}

bool QuasarLoadManager::readPathParamValue(std::string& sPath, QuasarParamID id, std::string_view sKey)
{
    const bool bRead = readStringParamValue(sPath, id, sKey);
    if (sPath.empty())
        return bRead;
    QuasarShellInterface& shell = *m_pPreset->getShellInterface();
    sPath = QuasarSystemFeatures::convertFileReference(sPath);
    switch (int(id)) {
    case kDataLoc:
    case kZnFile: break;
    case kPrsetLoc: {
        // Starts as a copy, so that there is still a path if the shell doesn't put in another one.
        std::string sResolved = sPath;
        shell.resolvePresetPath(sPath, sResolved, true);
        sPath = sResolved;
        break;
    }
    case kSFile:
    case kZnFileSrc: {
        sPath = convertSamplePath(sPath, false);
        const bool bInstrument =
            m_pFeatures && VXPathUtils::isValidFilenameExtension(VXPathUtils::filenameExtension(sPath),
                                                                 m_pFeatures->m_corvexFileExtensions, false);
        // Instrument files keep their converted path; only audio files are searched for. Without
        // m_pFeatures no extension counts as an instrument's, and each path is searched for.
        if (!bInstrument)
            sPath = findAudioFile(sPath, false, m_pPreset->getPlugInSubID() != kSampleInstrument);
        if (id == kSFile)
            shell.addToImportHistory(CFileRef(sPath.c_str()));
        break;
    }
    default:
        // In these four slots "Off" is a value and not a file's name, so it mustn't be converted.
        if (id >= kSFmtSS1 && id <= kSFmtSS4 && sPath == "Off")
            break;
        // The order matters: legacyLibraryFilename only knows paths that begin with the library
        // prefix, and convertLibraryPath puts that in front.
        sPath = legacyLibraryFilename(convertLibraryPath(sPath, true), id);
    }
    return bRead;
}
}
