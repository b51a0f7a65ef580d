#pragma once
#include "platform/PlugInTypes.h"
#include "platform/SpeakerLayouts.h"
#include <functional>
#include <memory>

inline namespace vxdsp {

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter" // their names say what an override gets

class CAudioDataProvider;
class CFilePathStorage;
class CFileRef;
class __KolxDictionary;

namespace VXDSP {
class PluginNotificationContext
{
public:
    virtual ~PluginNotificationContext() = default;
    virtual int Close() { return 0; }
};
class PluginNotificationHandler
{
public:
    virtual ~PluginNotificationHandler() = default;
    virtual PluginNotificationContext* Open(char const*) { return new PluginNotificationContext; } // the caller owns it
};
}

enum eAudioFileDialogFlags : int {};

// Questions to the host's sampler about an instrument file (CHost::SamplerInstrumentQuery). kSamplerOpen answers a
// handle for all others; groups, zones and sounds are handles, too, and 0 is none.
enum ESamplerQuery : int {
    kSamplerOpen, kSamplerClose,
    kSamplerLoadFile,     // item: a CFileRef; success: the low 16 bits of the answer are 0
    kSamplerLoadSettings, // item and argument: data and size; success: not 0
    kSamplerFirstZone = 6, kSamplerNextZone = 8,

    // About a zone. Levels in dB
    kSamplerZoneSoundLowVelocity, kSamplerZoneSoundHighVelocity, kSamplerZoneLevel, kSamplerZoneGroupLevel,
    kSamplerZoneSound, kSamplerSoundFile, // kSamplerSoundFile is asked with a sound
    kSamplerZoneSoundLowKey, kSamplerZoneSoundHighKey, kSamplerZoneRootKey, kSamplerZoneFixedPitch,
    // About a zone's sound
    kSamplerSoundChannels = 21, kSamplerSoundFrames, kSamplerSoundRate, kSamplerSoundData,

    // Groups. Levels in thousandths of a dB
    kSamplerPrepareGroups, kSamplerFirstGroup, kSamplerNextGroup, kSamplerGroupName, // the name: a char const*
    kSamplerGroupLowKey, kSamplerGroupHighKey, kSamplerGroupLowVelocity, kSamplerGroupHighVelocity,
    kSamplerGroupPlaysOnNoteOn, kSamplerGroupPlaysOnNoteOff, kSamplerGroupVolume, kSamplerGroupPan,
    // Conditions for a group to play: whether there is one, then its values
    kSamplerGroupNeedsA = 39, kSamplerGroupValueA, kSamplerGroupNeedsB, kSamplerGroupValueB, kSamplerGroupNeedsTempo,
    kSamplerGroupLowTempo, kSamplerGroupHighTempo, kSamplerGroupNeedsKeyswitch, kSamplerGroupKeyswitch,
    kSamplerGroupNeedsController, kSamplerGroupController, kSamplerGroupLowController, kSamplerGroupHighController,
    kSamplerGroupNeedsC, kSamplerGroupLowC, kSamplerGroupHighC,
    kSamplerGroupGoesOn, kSamplerGroupAfter, // groups that take turns

    // Zones. Levels in thousandths of a dB
    kSamplerZoneGroup = 60, kSamplerZoneLowKey = 62, kSamplerZoneHighKey, kSamplerZoneLowVelocity,
    kSamplerZoneHighVelocity, kSamplerZoneStart, kSamplerZoneEnd, // frames
    kSamplerZoneLoops = 69, kSamplerZoneLoopStart, kSamplerZoneLoopEnd, kSamplerZoneLoopCrossfade,
    kSamplerZoneFineTune = 75, kSamplerZoneCoarseTune, kSamplerZoneVolume, kSamplerZonePan, kSamplerZoneOneShot,
    kSamplerZoneRate, kSamplerZoneChannels, kSamplerZoneFile // the file: a CFileRef const*, the host's
};
static_assert(kSamplerGroupHighC == 54 && kSamplerGroupAfter == 56 && kSamplerZoneFile == 82);

// What a host offers its plug-ins. A host overrides what it has; the defaults are neutral answers. It has to outlive
// the plug-ins.
class CHost
{
public:
    using TPreviewCallback = int (*)(void* pContext, CFileRef* pFile, eAudioFileDialogFlags eFlags);

    virtual ~CHost() = default;
    virtual float GetTuningReference() { return 0.0f; } // for tuners and pitch correction: cents above 440 Hz
    // For instruments, which don't ask for the reference: cents from equal temperament at 440 Hz
    virtual float GetNoteTuning(long lNote, long lTime) { return 0.0f; }
    virtual int ReservedQueryA() { return 1; }
    // Called on any thread. lValue isn't the parameter's position: ask CtrlGetFaderPosition for that. guide/editors.md
    // tells what to record.
    virtual long NotifyAutomation(long lID, TAutoCallbackHint eHint, long lValue, EventSource eSource) { return 0; }
    virtual void Notice(int iCode) {} // 1: Space Jigsaw can't read all of its response; 2: the disk is full
    virtual float GetChannelAngle(TAudioBusFormat eFormat, long lChannel) { return 1000.0f; } // degrees, left negative
    virtual float GetChannelElevation(TAudioBusFormat eFormat, long lChannel) { return 1000.0f; }
    virtual char const* GetChannelName(TAudioBusFormat eFormat, long lChannel) { return nullptr; }
    virtual int GetChannelID(TAudioBusFormat eFormat, long lChannel) { return -1; }
    // The song's file or folder, where Quasar keeps new recordings; null: it hasn't been saved yet. Called on any
    // thread; the caller deletes the answer.
    virtual CFileRef* GetProjectFile() { return nullptr; }
    // pInOut: where the dialog begins, then the chosen file; false: cancelled. If pPreview isn't null, it plays a file:
    // call it with pContext, the file and 8, and with 16 to end the preview.
    virtual bool OpenFileDialog(long lKinds, long lOption, char const* pTitle, TPreviewCallback pPreview,
                                void* pContext, CFileRef* pInOut)
    {
        return false;
    }
    virtual bool SaveFileDialog(long lKind, char const* pTitle, CFileRef* pInOut) { return false; }
    virtual bool CheckFile(char const* pPath) { return false; }
    virtual bool GetHostState() { return false; }
    // Reads a file for the loop player: answer a new CRAMPlayer (loops/RAMPlayer.h), or null if it has no frames
    virtual CAudioDataProvider* OpenDiskStream(CFileRef const& file) { return nullptr; }
    virtual VXDSP::PluginNotificationHandler* CreateChangeGroupProvider()
    {
        return new VXDSP::PluginNotificationHandler;
    }
    virtual long long SamplerInstrumentQuery(int iSelector, long long llHandle, long long llItem, long long llArgument)
    {
        return 0;
    }
    virtual void RunSampleInstrumentCommand() {}
    virtual void PluginLoadBegins() {}
    virtual void LoadBegins() {}
    virtual void LoadEnds() {}
    virtual void PluginLoadEnds() {}
    // A setting names this file. Answer 0 if it is there, or if you put its new place into file; else -43. Leave
    // pHandled as it is.
    // iKind: 0 Space Jigsaw, 1 Drumlin, 2 and 3 Quasar, 4 loop player, 5 loop recorder
    // iMode, a sum: 1 you may ask the user, 2 you may tell the user that the file is missing, 4 neither
    virtual int FindSampleFile(int iKind, CFilePathStorage& file, int iMode, bool* pHandled,
                               __KolxDictionary* pSettings)
    {
        if (pHandled)
            *pHandled = false;
        return -1;
    }
    // Copies an outside file into the project. Later, on the main thread, done is told where the file is now and
    // whether the project is still the same. False: the host has no such service, and the file is used where it lies.
    virtual bool ImportFileToProject(CFileRef const& file, int iKind, std::function<void(CFileRef const&, bool)> done)
    {
        return false;
    }
};

// A host with the standard speaker positions
class CSpeakerHost : public CHost
{
public:
    float GetChannelAngle(TAudioBusFormat e, long c) override { return Has(e, c) ? AngleForChannelTab(e)[c] : 1000.0f; }
    float GetChannelElevation(TAudioBusFormat e, long c) override
    {
        return Has(e, c) ? GetElevationAngleForChannel(e, ChannelIDsForFormat(e)[c]) : 1000.0f;
    }
    char const* GetChannelName(TAudioBusFormat e, long c) override
    {
        return Has(e, c) ? GetChannelLabel(ChannelIDsForFormat(e)[c]) : nullptr;
    }
    int GetChannelID(TAudioBusFormat e, long c) override { return Has(e, c) ? ChannelIDsForFormat(e)[c] : -1; }

private:
    static bool Has(TAudioBusFormat e, long c) { return c >= 0 && c < NumChannelsForFormat(e); }
};
}

#pragma GCC diagnostic pop
