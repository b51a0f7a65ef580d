/*
 * Lets an editor reach a plug-in that finds notes. MakeViewDataSource gives it a data source whose
 * getters put their questions to the plug-in through Ask, and news codes from the plug-in leave as
 * named notifications.
 */
#include "analysis/notes/NoteFinderBaseShell.h"

inline namespace vxdsp {

// These constants have external linkage only because the header declares them extern first.
char const* const VXDSPNoteFinderDataSourceEventsChangedNotification =
    "VXDSPNoteFinderDataSourceEventsChangedNotification";
char const* const VXDSPNoteFinderDataSourceReferenceEventsChangedNotification =
    "VXDSPNoteFinderDataSourceReferenceEventsChangedNotification";
char const* const VXDSPNoteFinderDataSourceFrameOffsetChangedNotification =
    "VXDSPNoteFinderDataSourceFrameOffsetChangedNotification";

void* CNoteFinderBaseShell::MakeViewDataSource(VXDSPViewDataSourceType)
{
    return new VXDSPNoteFinderViewDataSource(this);
}

// For the three codes handled here the argument must be a dictionary or null. Other codes go to
// the base class, and nothing is posted here.
void VXDSPNoteFinderViewDataSource::handleShellNotify_arguments(int iCode, void* pArgument)
{
    char const* pName = nullptr;
    switch (iCode) {
    case CNoteFinderBaseShell::kEventsChanged: pName = VXDSPNoteFinderDataSourceEventsChangedNotification; break;
    case CNoteFinderBaseShell::kReferencesChanged:
        pName = VXDSPNoteFinderDataSourceReferenceEventsChangedNotification;
        break;
    case CNoteFinderBaseShell::kFrameOffsetChanged:
        pName = VXDSPNoteFinderDataSourceFrameOffsetChangedNotification;
        break;
    default: VXDSPViewDataSourceBase::handleShellNotify_arguments(iCode, pArgument); return;
    }
    postNotificationName_userInfo(pName, static_cast<__KolxDictionary const*>(pArgument));
}

// Holds the lock until the question is answered. If the plug-in has gone or is of another kind,
// the cast gives null and the answer is null or 0, by value-initialisation. The return type is
// deduced, so this must stand above the getters.
template <class F> auto VXDSPNoteFinderViewDataSource::Ask(F&& question)
{
    const std::shared_lock lock(m_rwPlugInLock);
    auto* const p = dynamic_cast<CNoteFinderBaseShell*>(providingPlugIn());
    return p ? question(*p) : decltype(question(*p))();
}

VXDSPEvents* VXDSPNoteFinderViewDataSource::getEventsPointer()
{
    return Ask([](auto& shell) { return shell.GetAllEventsPointer(); });
}
VXDSPEvents* VXDSPNoteFinderViewDataSource::getReferenceEventsPointer()
{
    return Ask([](auto& shell) { return shell.GetReferenceEventsPointer(); });
}
long long* VXDSPNoteFinderViewDataSource::getFrameOffsetPointer()
{
    return Ask([](auto& shell) { return shell.GetFrameOffsetPointer(); });
}
long VXDSPNoteFinderViewDataSource::maxNoteReportDelay()
{
    return Ask([](auto& shell) { return shell.MaxNoteReportDelay(); });
}
// Null can also come from a living plug-in, as the base shell has no callback unless a subclass
// offers one.
CNoteFinderBaseShell::TChordCallback* VXDSPNoteFinderViewDataSource::getChordDetectedCallbackHandle()
{
    return Ask([](auto& shell) { return shell.GetChordDetectedCallbackHandle(); });
}
void** VXDSPNoteFinderViewDataSource::getChordDetectedCallbackContextHandle()
{
    return Ask([](auto& shell) { return shell.GetChordDetectedCallbackContextHandle(); });
}
}
