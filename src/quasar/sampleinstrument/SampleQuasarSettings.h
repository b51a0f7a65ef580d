#pragma once
#include "quasar/ParamIDs.h"
#include "quasar/PresetInterface.h"

namespace QuasarSharedLib2 {

// How a source plays the recording, and the effects of each mode; menus offer only some of these
enum QuickSynthMode : int { kQuickGranular, kQuickAdditive, kQuickSpectral };

enum QuickAdditiveEffect : int {
    kQuickHarmonic,
    kQuickPulseSaw,
    kQuickPartials,
    kQuickPartialsLock,
    kQuickAddFormant,
    kQuickAddFormantSynth,
    kQuickBeating,
    kQuickStretch,
    kQuickShift,
    kQuickAutopan,
    kQuickEq,
    kQuickSpread,
    kNumQuickAdditive
};
enum QuickSpectralEffect : int {
    kQuickSpecFormant,
    kQuickSpecFormantSynth,
    kQuickLowHighCut,
    kQuickBloom,
    kQuickBlur,
    kQuickCloud,
    kQuickFreqStretch,
    kQuickGate,
    kQuickMetalize,
    kQuickNoise,
    kQuickNoiseStretch,
    kNumQuickSpectral
};

enum QuickPlayMode : int { kQuickClassic, kQuickScrub, kQuickLoop, kQuickBow, kQuickArp };

// The sample instrument's parameters beside the preset: kSynthModeParams and kSampleInstrumentParams. Members are named
// after their keys, without "QA"
class SampleQuasarSettings
{
public:
    SampleQuasarSettings(); // the table's defaults
    SampleQuasarSettings(SampleQuasarSettings const&) = delete;
    SampleQuasarSettings& operator=(SampleQuasarSettings const&) = delete;

    QuasarParamStorage* getParamStorageRecord(int id); // null: none of these

    TShared<float> SynthModeParam[kQuasarSources][4];
    TShared<int> SynthMode[kQuasarSources]; // QuickSynthMode
    TShared<int> SynthModeAdd[kQuasarSources], SynthModeSpec[kQuasarSources], SynthModeGran[kQuasarSources];
    TShared<int> PlayMode; // QuickPlayMode
    TShared<int> HorizontalSnap, ModSource[4];
    TShared<bool> FilterGlobalMode;
    TShared<int> SourceFilterType[kQuasarSources], FilterType; // positions of the short menu
    TShared<int> SelectedParamID, CurrentTarget, SelectSource; // selected in the editor
    TShared<bool> Edit[kQuasarSources], AllSources;

    // Recorded motion. The duration is a share of 64 beats, the loop's ends are shares of the duration
    TShared<bool> RecordEnable, RecordingPresent;
    TShared<int> RecordTrigger, RecordMode, LoopSmooth;
    TShared<float> RecordLoopStart, RecordLoopEnd, RecordDepthX, RecordDepthY, RecordDuration;
    TShared<float> LoopEnd[kQuasarSources]; // the heights' own levels at the loop's end

    // The recording
    TShared<bool> Preview, PitchLock, SampleLock, SampleReverse, SpeedSync[kQuasarSources];
    TShared<int> SamplePreviewRootKey, RootKey, SampleCommands, CurrentSample;

    // The editor's windows
    TShared<int> ViewMode, SplitSize, ZoomSampleStart, ZoomSampleEnd;
    TShared<bool> SplitResizable, ShowMixer, ShowModMatrix, ShowZoom;

private:
    template <class T> void keep(int id, TShared<T>& value);
    template <class T, int N> void keep(int idFirst, T (&a)[N]);

    QuasarParamStorage m_aStorage[90];
};

} // namespace QuasarSharedLib2
