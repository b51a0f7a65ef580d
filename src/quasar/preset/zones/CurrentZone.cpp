// The preset as editors see it: the current zone of the current source, and that source's other zones
#include "quasar/preset/QuasarPreset.h"
#include "quasar/ShellInterface.h"
#include "quasar/preset/assets/AudioAssetManager.h"
#include "quasar/preset/zones/QuasarZone.h"

namespace QuasarSharedLib2 {

// Functors. The preset takes the mutexes before the functor runs, so that their order is kept whatever the functor
// calls.

void QuasarPreset::callZoneDataReaderFunctor(ZoneDataReaderFunctor& functor) const
{
    // The group mutex comes before the edit mutex; taking them the other way round elsewhere could
    // deadlock.
    const std::lock_guard group(m_GroupMutex);
    const std::lock_guard edit(m_EditMutex);
    // The reader's getters aren't const, so constness is cast away for the call. A functor run
    // from here must still only read.
    functor(const_cast<QuasarPreset&>(*this));
}

void QuasarPreset::callZoneDataWriterFunctor(ZoneDataWriterFunctor& functor)
{
    // Held until the functor returns, so several stores made by one functor appear as a single
    // change to those who take the same locks.
    const FullLock lock(*this);
    functor(*this);
}

void QuasarPreset::callWarpMarkerDataReaderFunctor(WarpMarkerDataFunctor& functor) const
{
    // Only the edit mutex is taken, unlike for zone readers, so a marker functor can't count on
    // the group mutex being held.
    const std::lock_guard edit(m_EditMutex);
    functor(const_cast<QuasarPreset&>(*this));
}

void QuasarPreset::callWarpMarkerDataWriterFunctor(WarpMarkerDataFunctor& functor)
{
    const EditLock lock(*this);
    functor(*this);
}

// Partials

bool QuasarPreset::initAdditiveForSource(int iPartials, bool bRaiseOnly, bool bForceRaise, bool bKeepParams)
{
    // Editors set four of the seven values after the source; the fifth argument is fixed to false
    // and the last two to false and true. bKeepParams is the sixth. As these are all bools, the
    // compiler wouldn't notice a swapped order.
    return initAdditiveForSource(SCur, iPartials, bRaiseOnly, bForceRaise, false, bKeepParams, false, true);
}

void QuasarPreset::clearZoneAdditiveData(bool bClearPitch)
{
    // Like the other calls without a source or zone index, this picks the current source, then the
    // zone last chosen in that source, and leaves the work to the overload that takes both.
    clearZoneAdditiveData(SCur, currentZones[SCur], bClearPitch);
}

// Mode 0 doesn't count as resynthesis, even with the additive element on; isCurrSourceVAOrAddVA
// treats that mode as its own case.
bool QuasarPreset::isAdditiveResynthOn() { return getParamInt(kSAdOn, true) && getParamInt(kSAdMode, true) > 0; }

// Applies to the whole source, not just to its current zone. It is a plain store without a lock.
void QuasarPreset::setSourceStereo(bool bStereo) { sources[SCur].Stereo = bStereo; }

void QuasarPreset::createEmptyAdditivePartials(int iCount, float fValue)
{
    createEmptyAdditivePartials(SCur, currentZones[SCur], iCount, fValue);
}

void QuasarPreset::updateZoneEndPoint(bool bFullLoop, bool bFitMarkers, bool bFromZero)
{
    updateZoneEndPoint(SCur, currentZones[SCur], bFullLoop, bFitMarkers, bFromZero);
}

void QuasarPreset::setZoneImportImageFilename(std::string const& sName)
{
    const std::lock_guard edit(m_EditMutex);
    // Both indices are read once, so that the detaching and both names go to the same zone.
    const int iSource = SCur, iZone = currentZones[iSource];
    // The filename is stored in the asset, which several zones may share. Without detaching first,
    // the others would be renamed too. detachQsa takes m_EditMutex again, so the mutex has to
    // allow the same thread to lock it twice.
    if (QuasarZone* pZone = findZone(*this, iSource, iZone))
        pZone->detachQsa(); // only this one gets a new file
    setZoneFilename(iSource, iZone, importedQSAFilename(iSource, iZone, sName));
    setQsaSourceFilename(iSource, iZone, {});
}

void QuasarPreset::setZoneAudioAssetFlag() { setZoneAudioAssetFlag(SCur, currentZones[SCur]); }

void QuasarPreset::setZoneAdditiveDataEdited()
{
    const std::lock_guard edit(m_EditMutex);
    // Setting the flag goes through setDirtyQsa, which gives the zone its own copy of a shared
    // analysis before anything is marked.
    if (QuasarZone* pZone = findZone(*this, SCur, currentZones[SCur]))
        pZone->setEditedQsa(true);
}

int QuasarPreset::getZoneAdditiveNumPartials() const { return getZoneAdditiveNumPartials(SCur, currentZones[SCur]); }

void QuasarPreset::setZoneAdditiveNumPartials(int iPartials)
{
    setZoneAdditiveNumPartials(SCur, currentZones[SCur], iPartials);
}

Envelope* QuasarPreset::getZoneAdditivePartial(int iPartial) const
{
    return getZoneAdditivePartial(SCur, currentZones[SCur], iPartial);
}

void QuasarPreset::setZoneAdditivePartial(int iPartial, Envelope const& envelope)
{
    setZoneAdditivePartial(SCur, currentZones[SCur], iPartial, envelope);
}

float QuasarPreset::getZoneAdditiveStartPhase(int iPartial) const
{
    return getZoneAdditiveStartPhase(SCur, currentZones[SCur], iPartial);
}

void QuasarPreset::setZoneAdditiveStartPhase(int iPartial, float fPhase)
{
    setZoneAdditiveStartPhase(SCur, currentZones[SCur], iPartial, fPhase);
}

Envelope* QuasarPreset::getZonePitchOffset() const { return getZonePitchOffset(SCur, currentZones[SCur]); }

void QuasarPreset::setZonePitchOffset(Envelope const& envelope)
{
    setZonePitchOffset(SCur, currentZones[SCur], envelope);
}

// Reading zones

int QuasarPreset::getNumZones() { return numZones[SCur]; }
// An index within the current source; each source has its own entry in currentZones, so it can
// change when SCur does.
int QuasarPreset::getCurrentZoneIndex() { return currentZones[SCur]; }

bool QuasarPreset::isCurrSourceVAOrAddVA()
{
    // Adding SCur to a parameter's first ID gives the one of the current source, so the IDs of the
    // sources must follow one another.
    const auto get = [&](QuasarParamID id) { return getParamInt(id + SCur, true); };
    // The additive element decides alone when it is on: mode 0 gives true and mode 1 false,
    // whatever the granular and spectral switches say.
    if (get(kAAdOn))
        return get(kAAdMode) == 0;
    // With additive off, the source must have neither granular nor spectral switched on, and no
    // spectral data either.
    return !get(kAGrOn) && !get(kASpOn) && !hasSpectralData(SCur);
}

KAZone* QuasarPreset::copyZone(int iZone) const
{
    // Held while the copy is made, so that an edit under the same mutex can't change the zone
    // halfway through.
    const std::lock_guard edit(m_EditMutex);
    QuasarZone const* pZone = findZone(*this, SCur, iZone);
    // The copy has its own keys, levels and tunings but points to the same group objects as the
    // original. An index without a zone gives null.
    return pZone ? new QuasarZone(*pZone) : nullptr;
}

// From here on the zone is an argument and only the source is implied, so editors can read zones
// other than the current one.
int QuasarPreset::getZoneRootKey(int iZone) { return getZoneKey(SCur, iZone); }
int QuasarPreset::getZoneLowKey(int iZone) { return getZoneLoKey(SCur, iZone); }
int QuasarPreset::getZoneHighKey(int iZone) { return getZoneHiKey(SCur, iZone); }
int QuasarPreset::getZoneLowVelocity(int iZone) { return getZoneLoVel(SCur, iZone); }
int QuasarPreset::getZoneHighVelocity(int iZone) { return getZoneHiVel(SCur, iZone); }
float QuasarPreset::getZoneVolume(int iZone) { return getZoneVolume(SCur, iZone); }
float QuasarPreset::getZoneFineTune(int iZone) { return getZoneFineTune(SCur, iZone); }
float QuasarPreset::getZoneCoarseTune(int iZone) { return getZoneCoarseTune(SCur, iZone); }
float QuasarPreset::getZonePan(int iZone) { return getZonePan(SCur, iZone); }
int QuasarPreset::getZoneLoopMode(int iZone) { return getZoneLoopMode(SCur, iZone); }
int QuasarPreset::getZoneGroupIndex(int iZone) { return getZoneGroupIndex(SCur, iZone); }

// Writing zones

template <class T> static void Store(QuasarPreset& preset, int iZone, T KAZone::*pMember, T value)
{
    // Writes straight into the KAZone part of the zone, with no range check, so callers must pass
    // valid values. If there is no such zone, the value is dropped. No lock is taken here, which
    // is why the setters below belong inside a writer functor.
    if (QuasarZone* pZone = findZone(preset, preset.SCur, iZone))
        pZone->*pMember = value;
}

// Stored as given, without a check against the number of zones. The calls that work on the current
// zone read it afresh each time, so the choice applies from the next call.
void QuasarPreset::setCurrentZone(int iZone) { currentZones[SCur] = iZone; }
void QuasarPreset::deleteZone(int iZone) { deleteZone(SCur, iZone); }
void QuasarPreset::setZoneRootKey(int iZone, int iKey) { Store(*this, iZone, &KAZone::rootKey, iKey); }
void QuasarPreset::setZoneLowKey(int iZone, int iKey) { Store(*this, iZone, &KAZone::loKey, iKey); }
void QuasarPreset::setZoneHighKey(int iZone, int iKey) { Store(*this, iZone, &KAZone::hiKey, iKey); }
void QuasarPreset::setZoneLowVelocity(int iZone, int i) { Store(*this, iZone, &KAZone::loVel, i); }
void QuasarPreset::setZoneHighVelocity(int iZone, int i) { Store(*this, iZone, &KAZone::hiVel, i); }
void QuasarPreset::setZoneVolume(int iZone, float f) { Store(*this, iZone, &KAZone::volume, f); }
void QuasarPreset::setZoneFineTune(int iZone, float f) { Store(*this, iZone, &KAZone::fineTune, f); }
void QuasarPreset::setZoneCoarseTune(int iZone, float f) { Store(*this, iZone, &KAZone::coarseTune, f); }
void QuasarPreset::setZonePan(int iZone, float f) { Store(*this, iZone, &KAZone::pan, f); }
void QuasarPreset::setZoneLoopMode(int iZone, int iMode) { Store(*this, iZone, &KAZone::loopMode, iMode); }
// Goes by group index, not through Store, since the zone itself holds a pointer to its group.
void QuasarPreset::setZoneGroup(int iZone, int iGroup) { setZoneGroupIndex(SCur, iZone, iGroup); }

// Markers

// For a morphed source: the first morphed source with its granular element on, if any. Otherwise the source itself.
int QuasarPreset::getMorphWarpMarkerSource(int iSource)
{
    // All morphed sources get the same answer, so they work on one set of markers. If 1 and 3 are
    // morphed and only 3 has granular on, asking for 1 or 3 gives 3, while asking for an unmorphed
    // 0 gives 0.
    if (isSourceBeingMorphed(iSource, true))
        for (int s = 0; s < kQuasarSources; ++s)
            if (sources[s].GrOn && isSourceBeingMorphed(s, true))
                return s;
    return iSource;
}

WarpPoints* QuasarPreset::getCurrentZoneWarpMarkers() { return getZoneWarpMarkers(SCur, currentZones[SCur]); }

WarpPoints* QuasarPreset::getZoneWarpMarkers() const
{
    QuasarZone* pZone = findZone(*this, SCur, currentZones[SCur]);
    // Points into the zone itself, so it mustn't be kept after the functor returns: the zone may
    // be deleted or cleared by then.
    return pZone ? &pZone->markers.times : nullptr;
}

// Takes another source's own current zone, not the zone index of SCur.
WarpPoints* QuasarPreset::getZoneWarpMarkers(int iSource) { return getZoneWarpMarkers(iSource, currentZones[iSource]); }

void QuasarPreset::setZoneWarpMarkers(WarpPoints const& markers)
{
    setZoneWarpMarkers(SCur, currentZones[SCur], markers);
}

int QuasarPreset::addZoneWarpMarker(double dTime) { return addZoneWarpMarker(SCur, currentZones[SCur], dTime); }
int QuasarPreset::getZoneLoopStartIndex() { return getZoneLoopStartIndex(SCur, currentZones[SCur]); }
void QuasarPreset::setZoneLoopStartIndex(int iMarker) { setZoneLoopStartIndex(SCur, currentZones[SCur], iMarker); }
int QuasarPreset::getZoneLoopEndIndex() { return getZoneLoopEndIndex(SCur, currentZones[SCur]); }
void QuasarPreset::setZoneLoopEndIndex(int iMarker) { setZoneLoopEndIndex(SCur, currentZones[SCur], iMarker); }
bool QuasarPreset::getZoneLoopCrossfadeOn() { return getZoneLoopXE(SCur, currentZones[SCur]); }
void QuasarPreset::setZoneLoopCrossfadeOn(bool bOn) { setZoneLoopXFadeEnable(SCur, currentZones[SCur], bOn); }
float QuasarPreset::getZoneLoopCrossfade() { return getZoneLoopXF(SCur, currentZones[SCur]); }
void QuasarPreset::setZoneLoopCrossfade(float fLength) { setZoneLoopXFade(SCur, currentZones[SCur], fLength); }

// Spectra

bool QuasarPreset::initSpectralForSource(bool bKeepParams)
{
    // bKeepParams is the third argument here, between fixed values, not the sixth as in the
    // additive call.
    return initSpectralForSource(SCur, false, bKeepParams, true, false, true);
}

bool QuasarPreset::currentSourceHasSpectralData()
{
    const std::lock_guard edit(m_EditMutex);
    // Looks at zone 0, not at the current zone, so the answer is the same whichever zone is
    // chosen. The shared pointer keeps the data alive while its frames are counted.
    const auto pData = getZoneSpectralData(SCur, 0);
    return getParamInt(kSSpOn, true) && pData && pData->getNumFrames() > 0;
}

// Modes 0 and 1 count as standard, 2 and above don't.
bool QuasarPreset::hasStandardSpectralMode() { return getParamInt(kASpMode + SCur, true) < 2; }

std::shared_ptr<QuasarPreset::ZoneSpectralData> QuasarPreset::createNewSpectralData()
{
    // The manager is used without a test, so the shell must have one before editors ask for
    // spectral data.
    return getShellInterface()->getAudioAssetManager()->createNewSpectralData();
}

std::shared_ptr<QuasarPreset::ZoneSpectralData> QuasarPreset::getZoneSpectralData(int iSource)
{
    return getZoneSpectralData(iSource, currentZones[iSource]);
}

std::shared_ptr<QuasarPreset::ZoneSpectralData> QuasarPreset::copySpectralData(
    std::shared_ptr<ZoneSpectralData> const& pData)
{
    return getShellInterface()->getAudioAssetManager()->copySpectralData(pData);
}

void QuasarPreset::setZoneSpectralData(std::shared_ptr<ZoneSpectralData>& pData)
{
    // Editors can't set the last two flags; both are false on this path.
    setZoneSpectralData(SCur, currentZones[SCur], pData, false, false);
}

} // namespace QuasarSharedLib2
