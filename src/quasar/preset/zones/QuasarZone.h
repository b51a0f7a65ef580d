#pragma once
#include "quasar/audio/samples/QsaFile.h"
#include "quasar/preset/assets/AudioAsset.h"
#include "quasar/preset/settings/QuasarSettings.h"
#include "quasar/preset/zones/KAZone.h"
#include "quasar/preset/zones/ZoneMarkers.h"

namespace QuasarSharedLib2 {

class QuasarPreset;

// In place of a source file: the sound was drawn
inline constexpr char kEditorData[] = "EditorData";

// A zone with its sound: markers, and a sample or an analysis. Zones are shared; a copy has the same sound until one of
// them changes it. They hold their place in memory while voices play them.
//
// Operations take the preset's edit mutex while they work and its own for the exchange. A zone that is in no list yet
// needs neither.
class QuasarZone final : public KAZone
{
public:
    typedef QuasarAudioLib2::QsaFile QsaFile;
    typedef QuasarAudioLib2::ZoneSpectralData ZoneSpectralData;

    QuasarZone(QuasarPreset& preset, int iSource); // all keys, no sound but one quiet partial
    QuasarZone(QuasarZone const&) = default;
    QuasarZone(QuasarZone&&) = default;
    QuasarZone& operator=(QuasarZone&&) = default;

    // As a new one. Its markers are brought in line with those of the others, if asked to; iZone -1: it isn't listed
    void clear(bool bWholePreset, std::shared_ptr<KAZoneGroup> const& pGroup, int iSource, int iZone, bool bEqualise);
    void setDefaultGroup(int iSource);

    // Null when its sound is something else
    QsaFile* getQsa() const { return audioAsset ? audioAsset->getQsa() : nullptr; }
    QuasarAudioLib2::AudioFile* getSample() const // or when it is empty
    {
        QuasarAudioLib2::AudioFile* p = audioAsset ? audioAsset->getSample() : nullptr;
        return p && p->numFrames() ? p : nullptr;
    }

    // Files
    void setFilename(std::string const& sPath);
    std::string extractFilenameRoot(std::string const& sPath) const; // what people see
    std::string getName() const;
    void setAudioAsset(AudioAssetRef asset);
    void setMissingAudioAsset(std::string const& sPath, AudioAssetType eType);

    // Whoever changes an analysis says so first: one that others play, too, becomes a copy
    void setDirtyQsa(bool bDirty);
    void detachQsa();                // only the copy
    void setEditedQsa(bool bEdited); // it no longer is what its source file sounds like
    void setQsaNotSavedYet(bool bNotSaved);
    void setEditorData();
    void setupZoneForEditorData();

    // Partials
    void clearZoneAdditiveData(bool bClearPitch); // one quiet partial is left
    void createEmptyAdditivePartials(int iCount, float fLevel, bool bSeedPitch, bool bMarkDirty);
    void addPartials(QsaFile& qsa, int iCount, float fLevel, bool bSeedPitch) const; // the engine doesn't read it yet
    void envelopeFromWarpMarkers(Envelope& envelope, float fLevel) const;
    Envelope& partialWeight(int iPartial); // what the editor derived from a partial
    void forgetPartialWeights() { m_vPartialWeights.clear(); }

    // Markers
    void swapWarpMarkers();
    void setLoopMarkersFromSample();
    void adjustLoopMarkersForLegacyPreset(); // to whole frames, and to the file's own loop if it is as near

    // Spectra. bAddSpec: they are the noise beside the partials
    void setZoneSpectralData(std::shared_ptr<ZoneSpectralData> const& pData, bool bAddSpec, bool bLeaveEditedFlag);
    void computeZoneSpectralPeakBins(bool bAddSpec, std::shared_ptr<ZoneSpectralData> pData); // null: its own
    void switchOffLegacySpectralMode();
    void enableSpectralMask(bool bOn);

    ZoneMarkers markers, otherMarkers; // what plays, and what does with the other kind of morphing
    bool morphMarkersCurrent = false;  // markers are those for morphing
    std::string sourceFilename;        // of an import that changed the sound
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

// All zones of a preset are such ones. Null: there is none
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
bool hasSound(QuasarSettings const& settings, int iSource); // from a file, or drawn

} // namespace QuasarSharedLib2
