#pragma once
#include "platform/PlugInUsers.h"

inline namespace vxdsp {

// A drum that is dragged from one place of an editor to another
class CDrumlinUserData_VoiceDragData : public VXPlugInUserDataCpp
{
public:
    // lSetting: 0 the kit that plays, 1 the second one
    CDrumlinUserData_VoiceDragData(long lPlugIn, long lSourceVoice, long lSetting, bool bCopy, bool bCopySequences)
        : VXPlugInUserDataCpp("voiceDragData")
    {
        Put("plugIn", KolxNumberWithLong(lPlugIn));
        Put("sourceVoice", KolxNumberWithLong(lSourceVoice));
        Put("setting", KolxNumberWithLong(lSetting));
        PutBool("copy", bCopy);
        PutBool("copySequences", bCopySequences);
    }
    explicit CDrumlinUserData_VoiceDragData(void const* p) : VXPlugInUserDataCpp("voiceDragData", p) {}
    long GetPlugIn() const { return Long("plugIn"); }
    long GetSourceVoice() const { return Long("sourceVoice"); }
    long GetSetting() const { return Long("setting"); }
    bool ShouldCopy() const { return IsTrue("copy"); }
    bool ShouldCopySequences() const { return IsTrue("copySequences"); }
};
}
