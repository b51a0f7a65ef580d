/*
 * Gives each kept parameter a storage record that points at the member holding its value, and sets
 * that member to the parameter table's default. The constructor does this through the two forms of
 * keep, which find the record with getParamStorageRecord, the same lookup that callers use later.
 * Records hold addresses of members, so the object has to stay where it was built.
 */
#include "quasar/sampleinstrument/SampleQuasarSettings.h"
#include "quasar/preset/parameters/ParameterTable.h"
#include <type_traits>

namespace QuasarSharedLib2 {

QuasarParamStorage* SampleQuasarSettings::getParamStorageRecord(int id)
{
    if (id >= kQAS1SynthModeParam1 && id <= kQAS4SynthModeParam4)
        return &m_aStorage[id - kQAS1SynthModeParam1];
    // These records follow the 16 knob values: kQAS1SynthMode + 3 gives index 19. The range may
    // span at most 74 identifiers, as the array has 90 records.
    if (id >= kQAS1SynthMode && id <= kQAZoomSampleEnd)
        return &m_aStorage[16 + id - kQAS1SynthMode];
    return nullptr;
}

// The identifier must lie in one of the two ranges above, since the record is used without a test
// for null.
template <class T> void SampleQuasarSettings::keep(int id, TShared<T>& value)
{
    getParamStorageRecord(id)->m_pStorage = &value;
    const ParamDefault standard = getParameterInfoRecord(id)->defaultValue;
    // The default is read from the field that fits the type; for a bool, any integer but 0 becomes
    // true.
    if constexpr (std::is_same_v<T, float>)
        value = standard.m_f;
    else
        value = T(standard.m_i);
}

// Elements take consecutive identifiers, so an array's order must match that of the enumeration.
template <class T, int N> void SampleQuasarSettings::keep(int idFirst, T (&a)[N])
{
    for (int i = 0; i < N; ++i)
        keep(idFirst + i, a[i]);
}

// The synchronisation of loops (kQAS1LoopSpeedSync) isn't kept anywhere
SampleQuasarSettings::SampleQuasarSettings()
{
    // Identifiers run through the sources before the next knob, while the member is indexed by
    // source first: k = 2, s = 1 pairs offset 9 with SynthModeParam[1][2].
    for (int k = 0; k < 4; ++k)
        for (int s = 0; s < kQuasarSources; ++s)
            keep(kQAS1SynthModeParam1 + (4 * k + s), SynthModeParam[s][k]);
    keep(kQAS1SynthMode, SynthMode);
    keep(kQAS1SynthModeAdd, SynthModeAdd);
    keep(kQAS1SynthModeSpec, SynthModeSpec);
    keep(kQAS1SynthModeGran, SynthModeGran);
    keep(kQAPlayMode, PlayMode);
    keep(kQAHorizontalSnap, HorizontalSnap);
    keep(kQAModSource1, ModSource);
    keep(kQAFilterGlobalMode, FilterGlobalMode);
    keep(kQAS1FilterType, SourceFilterType);
    keep(kQAFilterType, FilterType);
    keep(kQASelectedParamID, SelectedParamID);
    keep(kQACurrentTarget, CurrentTarget);
    keep(kQASelectSource, SelectSource);
    keep(kQAS1Edit, Edit);
    keep(kQAAllSources, AllSources);

    keep(kQARecordEnable, RecordEnable);
    keep(kQARecordingPresent, RecordingPresent);
    keep(kQARecordTrigger, RecordTrigger);
    keep(kQARecordMode, RecordMode);
    keep(kQALoopSmooth, LoopSmooth);
    keep(kQARecordLoopStart, RecordLoopStart);
    keep(kQARecordLoopEnd, RecordLoopEnd);
    keep(kQARecordDepthX, RecordDepthX);
    keep(kQARecordDepthY, RecordDepthY);
    keep(kQARecordDuration, RecordDuration);
    keep(kQAS1LoopEnd, LoopEnd);

    keep(kQAPreview, Preview);
    keep(kQAPitchLock, PitchLock);
    keep(kQASampleLock, SampleLock);
    keep(kQASampleReverse, SampleReverse);
    keep(kQAS1SpeedSync, SpeedSync);
    keep(kQASamplePreviewRootKey, SamplePreviewRootKey);
    keep(kQARootKey, RootKey);
    keep(kQASampleCommands, SampleCommands);
    keep(kQACurrentSample, CurrentSample);

    keep(kQAViewMode, ViewMode);
    keep(kQASplitSize, SplitSize);
    keep(kQAZoomSampleStart, ZoomSampleStart);
    keep(kQAZoomSampleEnd, ZoomSampleEnd);
    keep(kQASplitResizable, SplitResizable);
    keep(kQAShowMixer, ShowMixer);
    keep(kQAShowModMatrix, ShowModMatrix);
    keep(kQAShowZoom, ShowZoom);
}

} // namespace QuasarSharedLib2
