#pragma once
#include <map>
#include <string>
#include <vector>

// The words after the command: plain ones, and options with or without a value
class CArguments
{
public:
    // "plugin=" takes a value, "set=*" may be given several times, "json" takes none. Throws TUsageError for anything
    // else that starts with two dashes.
    CArguments(const std::vector<std::string>& vWords, const std::vector<std::string>& vOptions);

    const std::vector<std::string>& Plain() const { return m_vPlain; }
    bool Has(const std::string& sOption) const { return m_Options.count(sOption) != 0; }
    std::string Text(const std::string& sOption, const std::string& sDefault = "") const;
    std::vector<std::string> All(const std::string& sOption) const;
    double Number(const std::string& sOption, double dDefault, double dMin, double dMax) const;
    long Whole(const std::string& sOption, long lDefault, long lMin, long lMax) const;

    // The result, or the file to analyse; for a pipe the file that is read, if there is one
    inline static std::string m_sLastFile;

private:
    std::vector<std::string> m_vPlain;
    std::multimap<std::string, std::string> m_Options;
};

// Reads the whole text as a number with a point, whatever the locale; false if it isn't one, or not finite
bool ReadNumber(const std::string& sText, double& dValue);
// The shortest text that reads back as the same number
std::string NumberText(float fValue);
std::string NumberText(double dValue);
