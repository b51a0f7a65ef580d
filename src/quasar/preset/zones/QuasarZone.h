#pragma once
#include "quasar/audio/samples/QsaFile.h"
#include "quasar/preset/assets/AudioAsset.h"
#include "quasar/preset/settings/QuasarSettings.h"
#include "quasar/preset/zones/KAZone.h"
#include "quasar/preset/zones/ZoneMarkers.h"

namespace QuasarSharedLib2 {

class QuasarPreset;

// Stands in place of a source file if the sound was drawn in the editor
inline constexpr char kEditorData[] = "EditorData";

// A zone with its sound: markers, and a sample or an analysis. Zones are shared; a copy of a zone has the same sound
// until one of the two changes it. A zone keeps its address while voices play it.
//
// Most operations lock the preset's m_EditMutex while they work, and its m_Mutex for the exchange. For the others,
// such as setFilename and setAudioAsset, the caller holds m_EditMutex. A zone that is in no list yet needs neither.
class QuasarZone final : public KAZone
{
public:
    typedef QuasarAudioLib2::QsaFile QsaFile;
    typedef QuasarAudioLib2::ZoneSpectralData ZoneSpectralData;

    QuasarZone(QuasarPreset& preset, int iSource); // all keys, no sound but one quiet partial
    QuasarZone(QuasarZone const&) = default;
    QuasarZone(QuasarZone&&) = default;
    QuasarZone& operator=(QuasarZone&&) = default;

    // Makes it like a new zone. bEqualise: also calls equaliseZoneWarpMarkers, unless bWholePreset is set. iZone -1:
    // the zone is in no list.
    void clear(bool bWholePreset, std::shared_ptr<KAZoneGroup> const& pGroup, int iSource, int iZone, bool bEqualise);
    void setDefaultGroup(int iSource);

    // Null: the zone has no analysis
    QsaFile* getQsa() const { return audioAsset ? audioAsset->getQsa() : nullptr; }
    QuasarAudioLib2::AudioFile* getSample() const // null also if it is empty
    {
        QuasarAudioLib2::AudioFile* p = audioAsset ? audioAsset->getSample() : nullptr;
        return p && p->numFrames() ? p : nullptr;
    }

    // Files
    void setFilename(std::string const& sPath);
    std::string extractFilenameRoot(std::string const& sPath) const; // the file's name, without what saving adds
    std::string getName() const;
    void setAudioAsset(AudioAssetRef asset);
    void setMissingAudioAsset(std::string const& sPath, AudioAssetType eType);

    // Call setDirtyQsa(true) before an analysis is changed: if it was loaded or is shared, this zone gets a copy
    void setDirtyQsa(bool bDirty);
    void detachQsa();                // only makes the copy, which then counts as edited
    void setEditedQsa(bool bEdited); // the analysis no longer matches its source file
    void setQsaNotSavedYet(bool bNotSaved);
    void setEditorData();
    void setupZoneForEditorData();

    // Partials
    void clearZoneAdditiveData(bool bClearPitch); // one quiet partial is left
    void createEmptyAdditivePartials(int iCount, float fLevel, bool bSeedPitch, bool bMarkDirty);
    // With m_Mutex held, unless the engine doesn't read qsa yet
    void addPartials(QsaFile& qsa, int iCount, float fLevel, bool bSeedPitch) const;
    void envelopeFromWarpMarkers(Envelope& envelope, float fLevel) const;
    Envelope& partialWeight(int iPartial); // weights of its points, which choose those that editors see
    void forgetPartialWeights() { m_vPartialWeights.clear(); }

    // Markers
    void swapWarpMarkers();
    void setLoopMarkersFromSample();
    // Moves the ends of the loop to whole frames, or to the file's own loop if that is less than 2 frames away
    void adjustLoopMarkersForLegacyPreset();

    // bAddSpec: the spectra are the noise beside the partials
    void setZoneSpectralData(std::shared_ptr<ZoneSpectralData> const& pData, bool bAddSpec, bool bLeaveEditedFlag);
    void computeZoneSpectralPeakBins(bool bAddSpec, std::shared_ptr<ZoneSpectralData> pData); // null: the zone's own
    void switchOffLegacySpectralMode();
    void enableSpectralMask(bool bOn);

    ZoneMarkers markers, otherMarkers; // those in use, and those for the other state of the source: morphed or not
    bool morphMarkersCurrent = false;  // markers are those for morphing
    std::string sourceFilename;        // the original sample, if the import changed its pitch or reversed it
    int pitchLockMode = kPitchLockOff; // PitchLockImportMode
    bool reverse = false, pitched = false;
    AudioAssetRef audioAsset;  // may be empty
    std::string fileReference; // as the preset's text has it
    std::string filenameRoot, savedFilename;

private:
    bool isShared() const { return audioAsset->hasFlag(AudioAsset::kLoaded) || audioAsset->getUseCount() > 1; }

    QuasarPreset* m_pPreset;
    std::vector<Envelope> m_vPartialWeights; // empty before the first is asked for
};

float spectralDuration(QuasarAudioLib2::ZoneSpectralData const& data); // seconds

// All zones of a preset are QuasarZones. Also finds deleted ones that notes still play. Null: there is none.
inline QuasarZone* findZone(QuasarSettings const& settings, int iSource, int iZone)
{
    auto const& vZones = settings.sourceZones[iSource];
    if (size_t(iZone) < vZones.size())
        return static_cast<QuasarZone*>(vZones[size_t(iZone)].get());
    auto const& vDeleted = settings.deletedZones[iSource];
    const auto uDeleted = size_t(iZone) - size_t(QuasarSettings::kFirstDeletedZone);
    return uDeleted < vDeleted.size() ? static_cast<QuasarZone*>(vDeleted[uDeleted].lock().get()) : nullptr;
}
template <class F> void forEachZone(QuasarSettings const& settings, int iSource, F&& f) // f(QuasarZone&)
{
    for (auto const& pZone : settings.sourceZones[iSource])
        f(static_cast<QuasarZone&>(*pZone));
}
bool hasSound(QuasarSettings const& settings, int iSource); // from a file, even if it is missing, or drawn

} // namespace QuasarSharedLib2
