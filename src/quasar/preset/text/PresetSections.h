#pragma once
#include "quasar/preset/text/SectionLines.h"

// The sections of a whole preset, in the order of its text. One function reads and writes each of them; false: the text
// has no such section there
namespace QuasarSharedLib2 {

// Values of a preset's header that need more than storing
struct PresetHeader
{
    // Attributes, tags and columns: as texts of the preset database
    std::string name, author, attributes, tags, searchAttributes, searchText, searchColumns;
    std::string dataLocation, presetLocation;
    uint32_t presetId = 0;
    int quality = 3, sort = 0, octaveKey = 0, guiMode = 0;
    std::string browse1, browse2;
    bool oldSpectralEngine = false; // versions 78 to 144
};

// Data that a load needs until its end
struct PresetLoad
{
    explicit PresetLoad(QuasarLoadManager& l);

    QuasarLoadManager& loader;
    const int version;
    // restoresInstance: for projects and tests, the instance becomes what it was. takesInstanceSettings: settings that
    // belong to the instance are taken from the text; otherwise they stay.
    const bool restoresInstance, takesInstanceSettings;
    PresetHeader header;
    float lfoPeaks[kQuasarModulators] = {}; // of their shapes
    ControlSignalCSD granularX, granularY;  // morphing, before version 164
    int oldPatterns = 0;                    // arpeggiator patterns among the modulators, before version 105
};

void headerSection(SectionLines& text, QuasarPreset& preset, PresetHeader& header);
void fillHeader(QuasarSaveManager& saver, PresetHeader& header);
void applyHeader(PresetLoad& load);
void tellDatabase(PresetLoad& load);

bool performSection(SectionLines& text, QuasarPreset& preset, PresetLoad* pLoad);
std::string trimLabel(std::string const& sText);
bool filtersSection(SectionLines& text, QuasarPreset& preset);
bool masterSection(SectionLines& text, QuasarPreset& preset);
bool arpSection(SectionLines& text, QuasarPreset& preset);
bool morphSection(SectionLines& text, QuasarPreset& preset, PresetLoad* pLoad);
bool extensionsSection(SectionLines& text, QuasarPreset& preset, PresetLoad* pLoad);
void loadExtensions(PresetLoad& load); // also for texts without extensions
void oldSoundSection(SectionLines& text, QuasarPreset& preset);

bool saveEffectCurves(QuasarSaveManager& saver, int iRack, int iSlot, int iType); // also the impulse response

// Of sources
void loadGroups(QuasarLoadManager& loader, int iSource);
std::shared_ptr<KAZoneGroup> copyGroupFor(QuasarPreset& preset, int iSource, KAZoneGroup const& group);
void chooseZoneFile(QuasarSaveManager& saver, int iSource, int iZone);
bool saveZoneAudio(QuasarSaveManager& saver, int iSource, int iZone);
void saveZone(QuasarSaveManager& saver, QuasarZone& zone, int iSource, int iZone);
std::shared_ptr<QuasarZone> readZone(QuasarLoadManager& loader, int iSource, int iZone, bool bLegacy); // null: bad text
void updateByCapabilities(PresetLoad& load);
void tuneToSemitones(QuasarPreset& preset); // texts have four digits, so semitones are up to half a cent off
}
