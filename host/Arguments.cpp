/*
 * Sorts the words of a command into plain ones and options, then hands out the options as text or
 * as checked numbers. The constructor matches names against the declared options and keeps values
 * as text; a number is parsed only when Number or Whole asks for it, so a bad one throws then.
 * m_sLastFile is static: the latest object with two plain words sets it for the whole program.
 */
#include "Arguments.h"
#include "Errors.h"
#include "platform/FileTools.h"
#include <algorithm>
#include <charconv>
#include <cmath>

CArguments::CArguments(const std::vector<std::string>& vWords, const std::vector<std::string>& vOptions)
{
    const auto Takes = [&](const std::string& sOption) {
        return std::find(vOptions.begin(), vOptions.end(), sOption) != vOptions.end();
    };
    for (size_t i = 0; i < vWords.size(); ++i) {
        const std::string& sWord = vWords[i];
        // Only two dashes make an option, so "-" and "-3" stay plain words.
        if (sWord.rfind("--", 0) != 0) {
            m_vPlain.push_back(sWord);
            continue;
        }
        const size_t uEquals = sWord.find('=');
        // In "--gain=3" the sign is at 6, so the name is the 4 characters from position 2.
        const std::string sName = sWord.substr(2, uEquals == std::string::npos ? uEquals : uEquals - 2);
        // If only "json" is declared, "--json=1" matches nothing and is refused as unknown.
        const bool bRepeats = Takes(sName + "=*"), bPlain = uEquals == std::string::npos && Takes(sName);
        if (!bRepeats && !bPlain && !Takes(sName + "="))
            throw TUsageError("unknown option --" + sName);
        if (!bRepeats && Has(sName))
            throw TUsageError("--" + sName + " is given twice");
        // A flag is stored with an empty text, so that Has finds it. A value without a sign is the
        // next word, even if that begins with two dashes.
        if (bPlain)
            m_Options.emplace(sName, "");
        else if (uEquals != std::string::npos)
            m_Options.emplace(sName, sWord.substr(uEquals + 1));
        else if (i + 1 == vWords.size())
            throw TUsageError("--" + sName + " needs a value");
        else
            m_Options.emplace(sName, vWords[++i]);
    }
    if (m_vPlain.size() == 2) {
        const bool bPipe = m_vPlain[1] == "-"; // the other word may be notes, or what to analyse
        m_sLastFile = !bPipe ? m_vPlain[1] : IsFile(m_vPlain[0]) ? m_vPlain[0] : "";
    }
}

std::string CArguments::Text(const std::string& sOption, const std::string& sDefault) const
{
    const auto it = m_Options.find(sOption);
    return it == m_Options.end() ? sDefault : it->second;
}

std::vector<std::string> CArguments::All(const std::string& sOption) const
{
    std::vector<std::string> vTexts;
    const auto range = m_Options.equal_range(sOption);
    for (auto it = range.first; it != range.second; ++it)
        vTexts.push_back(it->second);
    return vTexts;
}

double CArguments::Number(const std::string& sOption, double dDefault, double dMin, double dMax) const
{
    if (!Has(sOption))
        return dDefault;
    double dValue;
    const std::string sText = Text(sOption);
    // ReadNumber must come first, because dValue is only set when a number was found. The default
    // above is returned without a range check.
    if (!ReadNumber(sText, dValue) || dValue < dMin || dValue > dMax)
        throw TUsageError("--" + sOption + " is '" + sText + "'; it takes a number from " + NumberText(dMin) + " to " +
                          NumberText(dMax));
    return dValue;
}

long CArguments::Whole(const std::string& sOption, long lDefault, long lMin, long lMax) const
{
    const double dValue = Number(sOption, double(lDefault), double(lMin), double(lMax));
    // Number has checked the range already, so the cast below fits. "1e3" gives 1000, "2.5"
    // throws.
    if (dValue != std::floor(dValue))
        throw TUsageError("--" + sOption + " takes a whole number, not " + Text(sOption));
    return long(dValue);
}

bool ReadNumber(const std::string& sText, double& dValue)
{
    const char* pBegin = sText.c_str();
    const char* pEnd = pBegin + sText.size();
    // from_chars accepts a minus sign, but no plus sign.
    if (*pBegin == '+')
        ++pBegin;
    const auto result = std::from_chars(pBegin, pEnd, dValue);
    // from_chars stops at the first character it can't use: "12x" fails here, though dValue is 12
    // by then. It also reads "inf" and "nan", which isfinite refuses.
    return result.ec == std::errc() && result.ptr == pEnd && std::isfinite(dValue);
}

// The type matters: 0.1f gives "0.1", but the same value as a double would need many more digits.
template <class T> static std::string Shortest(T value)
{
    char aText[64];
    return std::string(aText, std::to_chars(aText, aText + sizeof aText, value).ptr);
}
std::string NumberText(float fValue) { return Shortest(fValue); }
std::string NumberText(double dValue) { return Shortest(dValue); }
