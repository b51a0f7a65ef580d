#pragma once
#include <string>
#include <vector>

// Asks the user for a file. Without a screen the answer is one that a test has prepared, else the user cancels.
class KitFilePanel
{
public:
    bool RunModal(); // false: cancelled
    std::string const& Path() const { return m_sPath; }
    static void PrepareAnswer(std::string sPath); // of the next panel that nobody answers yet; empty: cancelled

    std::string title, message, proposedName;
    std::vector<std::string> allowedTypes; // extensions; none: any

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
