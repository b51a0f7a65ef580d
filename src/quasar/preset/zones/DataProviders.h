/*
 * Splits a preset into five abstract interfaces, so that an editor depends only on the part it
 * works on: partials, reading zones, writing zones, warp markers or spectra. Three of them come
 * with a functor class. An editor derives from it, passes an object to the matching call function,
 * and gets the interface back as the argument of operator() while the preset holds its locks.
 * Several accesses made in one functor therefore see one consistent state.
 */
#pragma once
#include <memory>
#include <string>

// Being inline, the namespace lets its names be used without a prefix.
inline namespace vxdsp {
class KAZone;
}

namespace QuasarAudioLib2 {
// Declarations are enough, as the interfaces use these types only through pointers, references and
// shared pointers. Code that looks inside them needs their own headers.
class Envelope;
class WarpPoints;
class ZoneSpectralData;
}

// What editors see of a preset: its current zone, or the zones of its current source. Indices of sources and partials
// aren't checked. Many reads and stores take no lock: run them inside the functors, which the preset calls with the
// right mutexes held.

inline namespace vxdsp {

// Partials, phases and pitch of the current zone. It has no functor of its own, so nothing here
// groups several calls under one lock.
class AdditiveDataProvider
{
public:
    // Virtual, so that an implementation can be deleted through the interface.
    virtual ~AdditiveDataProvider() = default;
    // Works on the current source, with no zone argument, whereas the partial calls below go to
    // its current zone.
    virtual bool initAdditiveForSource(int iPartials, bool bRaiseOnly, bool bForceRaise, bool bKeepParams) = 0;
    virtual void clearZoneAdditiveData(bool bClearPitch) = 0;
    virtual bool isAdditiveResynthOn() = 0;
    virtual void setSourceStereo(bool bStereo) = 0;
    virtual void createEmptyAdditivePartials(int iCount, float fValue) = 0;
    virtual void updateZoneEndPoint(bool bFullLoop, bool bFitMarkers, bool bFromZero) = 0;
    virtual void setZoneImportImageFilename(std::string const& sName) = 0;
    virtual void setZoneAudioAssetFlag() = 0;
    virtual void setZoneAdditiveDataEdited() = 0;
    virtual int getZoneAdditiveNumPartials() const = 0;
    virtual void setZoneAdditiveNumPartials(int iPartials) = 0;
    // Gives direct access to the stored envelope, not a copy; the setter below takes a whole
    // envelope instead.
    virtual QuasarAudioLib2::Envelope* getZoneAdditivePartial(int iPartial) const = 0;
    virtual void setZoneAdditivePartial(int iPartial, QuasarAudioLib2::Envelope const& envelope) = 0;
    virtual float getZoneAdditiveStartPhase(int iPartial) const = 0;
    virtual void setZoneAdditiveStartPhase(int iPartial, float fPhase) = 0;
    virtual QuasarAudioLib2::Envelope* getZonePitchOffset() const = 0;
    virtual void setZonePitchOffset(QuasarAudioLib2::Envelope const& envelope) = 0;
};

// Declared ahead because the reader and its functor refer to each other.
class ZoneDataReaderFunctor;
// Takes zone indices within the current source, so a loop over all its zones runs from 0 to
// getNumZones() - 1 inside one functor; otherwise the count could change between calls.
class ZoneDataReader
{
public:
    virtual ~ZoneDataReader() = default;
    virtual int getNumZones() = 0;
    virtual int getCurrentZoneIndex() = 0;
    virtual bool isCurrSourceVAOrAddVA() = 0;
    virtual KAZone* copyZone(int iZone) const = 0; // the caller deletes it
    virtual int getZoneRootKey(int iZone) = 0;
    virtual int getZoneLowKey(int iZone) = 0;
    virtual int getZoneHighKey(int iZone) = 0;
    virtual int getZoneLowVelocity(int iZone) = 0;
    virtual int getZoneHighVelocity(int iZone) = 0;
    virtual float getZoneVolume(int iZone) = 0;
    virtual float getZoneFineTune(int iZone) = 0;
    virtual float getZoneCoarseTune(int iZone) = 0;
    virtual float getZonePan(int iZone) = 0;
    virtual int getZoneLoopMode(int iZone) = 0;
    virtual int getZoneGroupIndex(int iZone) = 0;
    // Const, so a preset that is only readable can still be examined. The functor gets a non-const
    // reader because the getters aren't const.
    virtual void callZoneDataReaderFunctor(ZoneDataReaderFunctor& functor) const = 0;
};
// Results have to be kept in members of the derived class, as operator() returns nothing.
class ZoneDataReaderFunctor
{
public:
    virtual ~ZoneDataReaderFunctor() = default;
    virtual void operator()(ZoneDataReader& zones) = 0;
};

class ZoneDataWriterFunctor;
// Kept apart from the reader, so a functor that gets only a ZoneDataReader has no setters to call.
// The setters return nothing, so an index without a zone goes unreported.
class ZoneDataWriter
{
public:
    virtual ~ZoneDataWriter() = default;
    virtual void setCurrentZone(int iZone) = 0;
    virtual void insertZone(KAZone const* pZone, int iGroup) = 0;
    // Indices found before a deletion may no longer fit the zones that remain, so look them up
    // again.
    virtual void deleteZone(int iZone) = 0;
    virtual void setZoneRootKey(int iZone, int iKey) = 0;
    virtual void setZoneLowKey(int iZone, int iKey) = 0;
    virtual void setZoneHighKey(int iZone, int iKey) = 0;
    virtual void setZoneLowVelocity(int iZone, int iVelocity) = 0;
    virtual void setZoneHighVelocity(int iZone, int iVelocity) = 0;
    virtual void setZoneVolume(int iZone, float fVolume) = 0;
    virtual void setZoneFineTune(int iZone, float fTune) = 0;
    virtual void setZoneCoarseTune(int iZone, float fTune) = 0;
    virtual void setZonePan(int iZone, float fPan) = 0;
    virtual void setZoneLoopMode(int iZone, int iMode) = 0;
    virtual void setZoneGroup(int iZone, int iGroup) = 0; // -1: none
    virtual void callZoneDataWriterFunctor(ZoneDataWriterFunctor& functor) = 0;
};
class ZoneDataWriterFunctor
{
public:
    virtual ~ZoneDataWriterFunctor() = default;
    virtual void operator()(ZoneDataWriter& zones) = 0;
};

class WarpMarkerDataFunctor;
// Reads and writes share this interface, unlike those for zones, so the type doesn't stop a
// functor from changing markers under the reader's lock.
class WarpMarkerDataProvider
{
public:
    virtual ~WarpMarkerDataProvider() = default;
    virtual int getCurrentSource() = 0;
    // Ask this first when a source may be morphed, then pass the result to
    // getZoneWarpMarkers(int).
    virtual int getMorphWarpMarkerSource(int iSource) = 0;
    virtual bool isSourceBeingMorphed(int iSource, bool bRequireOn) const = 0;
    virtual QuasarAudioLib2::WarpPoints* getCurrentZoneWarpMarkers() = 0;
    virtual QuasarAudioLib2::WarpPoints* getZoneWarpMarkers() const = 0;
    virtual QuasarAudioLib2::WarpPoints* getZoneWarpMarkers(int iSource) = 0;
    virtual void setZoneWarpMarkers(QuasarAudioLib2::WarpPoints const& markers) = 0;
    virtual int addZoneWarpMarker(double dTime) = 0;
    virtual void deleteZoneWarpMarker(int iMarker) = 0; // in all morphed zones, and only there
    virtual int getZoneLoopStartIndex() = 0;
    virtual void setZoneLoopStartIndex(int iMarker) = 0;
    virtual int getZoneLoopEndIndex() = 0;
    virtual void setZoneLoopEndIndex(int iMarker) = 0;
    virtual bool getZoneLoopCrossfadeOn() = 0;
    virtual void setZoneLoopCrossfadeOn(bool bOn) = 0;
    virtual float getZoneLoopCrossfade() = 0;
    virtual void setZoneLoopCrossfade(float fLength) = 0;
    virtual void callWarpMarkerDataReaderFunctor(WarpMarkerDataFunctor& functor) const = 0;
    // Choose this one as soon as the functor changes a marker or the loop, since the reader's
    // variant takes a different lock.
    virtual void callWarpMarkerDataWriterFunctor(WarpMarkerDataFunctor& functor) = 0;
};
// The same functor class serves both calls, so the caller decides by the call whether it reads or
// writes.
class WarpMarkerDataFunctor
{
public:
    virtual ~WarpMarkerDataFunctor() = default;
    virtual void operator()(WarpMarkerDataProvider& markers) = 0;
};

// Spectral data passes through here as shared pointers, so an editor can keep working on data
// after the zone has moved on to other data.
class SpectralDataProvider
{
public:
    virtual ~SpectralDataProvider() = default;
    virtual bool initSpectralForSource(bool bKeepParams) = 0;
    virtual bool currentSourceHasSpectralData() = 0;
    virtual bool hasStandardSpectralMode() = 0;
    // This and the next method have the same signatures in AdditiveDataProvider. In a class
    // derived from both, one definition overrides both.
    virtual void updateZoneEndPoint(bool bFullLoop, bool bFitMarkers, bool bFromZero) = 0;
    virtual void setZoneImportImageFilename(std::string const& sName) = 0;
    virtual std::shared_ptr<QuasarAudioLib2::ZoneSpectralData> createNewSpectralData() = 0;
    virtual std::shared_ptr<QuasarAudioLib2::ZoneSpectralData> getZoneSpectralData(int iSource) = 0;
    // For changing spectra without touching the object that others may hold: copy, edit the copy,
    // then hand it to setZoneSpectralData.
    virtual std::shared_ptr<QuasarAudioLib2::ZoneSpectralData> copySpectralData(
        std::shared_ptr<QuasarAudioLib2::ZoneSpectralData> const& pData) = 0;
    virtual void setZoneSpectralData(std::shared_ptr<QuasarAudioLib2::ZoneSpectralData>& pData) = 0;
};
}
