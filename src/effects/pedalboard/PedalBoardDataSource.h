#pragma once
#include "framework/ViewDataSourceBase.h"
#include <vector>

inline namespace vxdsp {

class CPedalBoardShell;
class CStompBoxBaseShell;
class VXProxyPlugIn;

extern char const* const VXDSPPedalBoardDataSourceSlotsChangedNotification;

// The board as small editors see it. Questions that have no answer get null, -1 or an empty list, also when the board
// is gone.
class VXDSPPedalBoardDataSource final : public VXDSPViewDataSourceBase
{
public:
    explicit VXDSPPedalBoardDataSource(CPedalBoardShell* pBoard);

    void handleShellNotify_arguments(int iCode, void* pArgument) override;
    void bypass(bool bBypass);
    void* editorForStompBoxAtIndex(unsigned uSlot);
    VXProxyPlugIn* plugIn();
    CStompBoxBaseShell* plugInOfStompBoxAtIndex(unsigned uSlot);
    std::vector<int> stompBoxTypes();          // of the first five slots; -2: empty
    int typeOfStompBoxAtIndex(unsigned uSlot); // -2: empty
    long firstFaderIDOfStompBoxAtIndex(unsigned uSlot);
    long stompBoxIndexForFaderID(long lID);
    long maxFaderIDsPerStompbox() const;

private:
    template <class T, class F> T Ask(T none, F&& ask);

    CPedalBoardShell* m_pBoard; // valid while providingPlugIn() isn't null
};
}
