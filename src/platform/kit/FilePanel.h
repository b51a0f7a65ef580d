#pragma once
#include <string>
#include <vector>

inline namespace vxdsp {

// Asks the user for a file. There is no screen: the answer is the one that a test has prepared, otherwise the panel is
// cancelled.
class KitFilePanel
{
public:
    bool RunModal(); // false: cancelled
    std::string const& Path() const { return m_sPath; }
    static void PrepareAnswer(std::string sPath); // for the next panel without an answer; empty: cancelled

    std::string title, message, proposedName;
    std::vector<std::string> allowedTypes; // extensions; empty: any

protected:
    std::string m_sPath;
};

class KitOpenPanel : public KitFilePanel
{
public:
    bool choosesFiles = true, choosesFolders = false, choosesSeveral = false;
};

class KitSavePanel : public KitFilePanel
{
public:
    bool RunModal(); // a name without an allowed extension gets the first one
    bool createsFolders = true, hidesExtension = false;
};
}
