/*
 * Writes the lines of a preset's text by appending to m_sText. Parameters pass through beginLine,
 * which leaves the line open for the value, and endLine, which finishes it; strings, integers and
 * floats differ only in how the value is made.
 */
#include "quasar/preset/parameters/ParameterTable.h"
#include "quasar/preset/text/Numbers.h"
#include "quasar/preset/text/QuasarSaveManager.h"
#include <algorithm>
#include <cmath>

namespace QuasarSharedLib2 {

std::string_view QuasarSaveManager::keyOf(QuasarParamID id)
{
    // An ID without a record gives an empty key.
    ParameterInfoRecord const* pRecord = getParameterInfoRecord(id);
    return pRecord ? pRecord->key : "";
}

void QuasarSaveManager::beginLine(std::string_view sKey) { m_sText.append(sKey) += " = "; }

void QuasarSaveManager::pushSection(QVR_SECTION_ID eID)
{
    endLine();
    (m_sText += '<').append(sectionName(eID)) += '>';
    endLine();
}

void QuasarSaveManager::saveString(std::string_view sLine)
{
    m_sText += sLine;
    endLine();
}

void QuasarSaveManager::saveStringValue(std::string_view sKey, std::string_view sValue)
{
    beginLine(sKey);
    const size_t uStart = m_sText.size();
    m_sText += sValue;
    // The loader splits at line breaks, so one within a value would turn its rest into another
    // line. Only the part from uStart on is touched.
    std::replace_if(
        m_sText.begin() + long(uStart), m_sText.end(), [](char c) { return c == '\r' || c == '\n'; }, ' ');
    endLine();
}

void QuasarSaveManager::saveIntValue(std::string_view sKey, int i) { saveStringValue(sKey, std::to_string(i)); }
void QuasarSaveManager::saveUIntValue(std::string_view sKey, uint32_t u) { saveStringValue(sKey, std::to_string(u)); }

void QuasarSaveManager::saveFloatValue(std::string_view sKey, float f, int iDecimals)
{
    beginLine(sKey);
    appendNumber(m_sText, std::isfinite(f) ? f : 0, iDecimals); // nothing reads "nan"
    endLine();
}

void QuasarSaveManager::saveFloatParamValue(QuasarParamID id, float f, int iDecimals)
{
    ParameterInfoRecord const* pRecord = getParameterInfoRecord(id);
    // A value that isn't finite becomes the parameter's default. Without a record it passes
    // through, and saveFloatValue writes 0.
    saveFloatValue(keyOf(id), std::isfinite(f) || !pRecord ? f : pRecord->defaultValue.m_f, iDecimals);
}
}
