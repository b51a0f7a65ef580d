#pragma once
#include "framework/ViewDataSourceBase.h"
#include <vector>

class CPedalBoardShell;
class CStompBoxBaseShell;
class VXProxyPlugIn;

extern char const* const VXDSPPedalBoardDataSourceSlotsChangedNotification;

// A small editor's view of the board. What has no answer is null, -1 or empty, as without a board.
class VXDSPPedalBoardDataSource final : public VXDSPViewDataSourceBase
{
public:
    explicit VXDSPPedalBoardDataSource(CPedalBoardShell* pBoard);

    void handleShellNotify_arguments(int iCode, void* pArgument) override;
    void bypass(bool bBypass);
    void* editorForStompBoxAtIndex(unsigned uSlot);
    VXProxyPlugIn* plugIn();
    CStompBoxBaseShell* plugInOfStompBoxAtIndex(unsigned uSlot);
    std::vector<int> stompBoxTypes(); // of the first five slots
    int typeOfStompBoxAtIndex(unsigned uSlot);
    long firstFaderIDOfStompBoxAtIndex(unsigned uSlot);
    long stompBoxIndexForFaderID(long lID);
    long maxFaderIDsPerStompbox() const;

private:
    template <class T, class F> T Ask(T none, F&& ask);

    CPedalBoardShell* m_pBoard; // as long as it provides
};
