/*
 * Plays file dialogs from a queue of prepared paths shared by open and save panels; each run takes
 * the oldest answer.
 */
#include "platform/kit/FilePanel.h"
#include <algorithm>
#include <deque>

inline namespace vxdsp {

static std::deque<std::string>& Answers()
{
    static std::deque<std::string> s_Answers;
    return s_Answers;
}
void KitFilePanel::PrepareAnswer(std::string sPath) { Answers().push_back(std::move(sPath)); }

bool KitFilePanel::RunModal()
{
    m_sPath.clear();
    if (!Answers().empty()) {
        // An empty answer is used up too, and counts as cancelled.
        m_sPath = std::move(Answers().front());
        Answers().pop_front();
    }
    return !m_sPath.empty();
}

bool KitSavePanel::RunModal()
{
    if (!KitFilePanel::RunModal())
        return false;
    const auto isAllowed = [this](std::string const& sType) { return m_sPath.ends_with("." + sType); };
    // With allowed types txt and md, "a.md" stays, while "a.doc" becomes "a.doc.txt".
    if (!allowedTypes.empty() && std::none_of(allowedTypes.begin(), allowedTypes.end(), isAllowed))
        m_sPath += "." + allowedTypes.front();
    return true;
}
}
