#pragma once
#include "quasar/preset/assets/AudioAsset.h"
#include "quasar/preset/text/SectionLines.h"

// Modulators as sections of a text, for both ways. Texts are read into copies, which take the modulators' places when
// all is there.
namespace QuasarSharedLib2 {

struct ModMap // with its curve, which the preset keeps apart
{
    ModMapSettings m_Settings;
    Envelope m_Curve{ 2 };
};

// Reads or writes the section of a modulator. False: a sequencer or map has none, or a curve can't be read
bool modulatorSection(SectionLines& text, LfoSettings& lfo);
bool modulatorSection(SectionLines& text, AhdsrSettings& ahdsr);
bool modulatorSection(SectionLines& text, MsegSettings& mseg);
bool modulatorSection(SectionLines& text, SequencerSettings& seq);
bool modulatorSection(SectionLines& text, EnvFollowerSettings& follower);
bool modulatorSection(SectionLines& text, ModMap& map);

struct LoadedLfo
{
    LfoSettings m_Settings;
    AudioAssetRef m_Shape;
};
// bSyncedTimes: delay and attack of a synced one are notes already
bool readLfo(QuasarPreset& preset, QuasarLoadManager& loader, LoadedLfo& lfo, bool bSyncedTimes);

inline ModMap copyOfModMap(QuasarPreset const& preset, int i)
{
    const std::lock_guard lock(preset.m_Mutex);
    return { preset.modMaps[i], preset.modMapCurves[i] };
}
}
