// Parts of a zone that depend on its sound: markers that follow the sample, and spectra
#include "quasar/ShellInterface.h"
#include "quasar/audio/samples/SpectralSoundAnalyser.h"
#include "quasar/preset/QuasarPreset.h"
#include "quasar/preset/assets/AudioAssetManager.h"
#include "quasar/preset/zones/QuasarZone.h"
#include <algorithm>
#include <cmath>

namespace QuasarSharedLib2 {

// Both marker sets and the flag change under one edit lock, so morphMarkersCurrent stays in step
// with what markers holds. A second call undoes the first.
void QuasarZone::swapWarpMarkers()
{
    const QuasarPreset::EditLock lock(*m_pPreset);
    std::swap(markers, otherMarkers);
    morphMarkersCurrent = !morphMarkersCurrent;
}

void QuasarZone::setLoopMarkersFromSample()
{
    const QuasarPreset::EditLock lock(*m_pPreset);
    auto const* pSample = getSample();
    if (!pSample || pSample->getLoopEndSample() <= 0 || pSample->getLoopStartSample() < 0)
        return; // the sample has no loop
    // Returns the index of the marker at a frame's time: frame 88200 at 44100 Hz looks for 2.0
    // seconds. A marker at exactly that time is reused, otherwise one is inserted.
    const auto markerAt = [&](int iFrame) {
        const double d = iFrame / pSample->samplerate();
        const int i = markers.times.findNearest(d);
        return i >= 0 && markers.times.getX(i) == d ? i : markers.times.insertEvenIfExists(d);
    };
    markers.loopStart = markerAt(pSample->getLoopStartSample());
    markers.loopEnd = markerAt(pSample->getLoopEndSample());
}

// Moves the loop markers to whole frames and, if they lie less than two frames from the sample's
// own loop points, onto those. At 44100 Hz a start at frame 1000.7 is floored to 1000; a sample
// loop starting at 1001 then pulls it to 1001.
void QuasarZone::adjustLoopMarkersForLegacyPreset()
{
    const QuasarPreset::EditLock lock(*m_pPreset);
    auto const* pSample = getSample();
    if (!pSample)
        return;
    const double dRate = pSample->samplerate();
    const int iLimit = int(std::min(double(pSample->getNumSamples()), markers.times.maxX() * dRate));
    const int iLoopStart = pSample->getLoopStartSample(), iLoopEnd = pSample->getLoopEndSample();
    markers.limitLoop();
    const auto isNear = [](double dFrame, int iFrame) { return std::abs(float(dFrame) - float(iFrame)) < 2.0f; };

    double dStart = std::floor(markers.times.getX(markers.loopStart) * dRate);
    if (iLoopStart >= 0 && iLoopStart <= iLimit && isNear(dStart, iLoopStart))
        dStart = iLoopStart;
    // The end is the frame after the last one in the loop, hence the added 1 here and for
    // iLoopEnd: 5000.4 becomes 5001.
    double dEnd = std::floor(markers.times.getX(markers.loopEnd) * dRate) + 1.0;
    if (iLoopEnd >= -1 && iLoopEnd < iLimit && isNear(dEnd, iLoopEnd + 1))
        dEnd = iLoopEnd + 1;
    markers.times.setX(markers.loopStart, dStart / dRate);
    markers.times.setX(markers.loopEnd, dEnd / dRate);
}

void QuasarZone::setZoneSpectralData(std::shared_ptr<ZoneSpectralData> const& pData, bool bAddSpec,
                                     bool bLeaveEditedFlag)
{
    const std::lock_guard edit(m_pPreset->m_EditMutex);
    if (!getQsa())
        return;
    // Null stands for newly created data. The peak bins are computed before m_Mutex is taken, so
    // that lock covers little more than the exchange.
    auto pNew = pData ? pData : m_pPreset->getShellInterface()->getAudioAssetManager()->createNewSpectralData();
    const bool bOther = pNew != getQsa()->spectralData;
    setDirtyQsa(true);
    QsaFile& qsa = *getQsa();
    if (bOther)
        computeZoneSpectralPeakBins(bAddSpec, pNew);
    const std::lock_guard lock(m_pPreset->m_Mutex);
    if (!bLeaveEditedFlag)
        qsa.sourceDetached = true;
    // pNew now holds the old data. It was declared before the lock, so its reference is dropped
    // after m_Mutex is released.
    if (bOther)
        qsa.spectralData.swap(pNew);
}

void QuasarZone::computeZoneSpectralPeakBins(bool bAddSpec, std::shared_ptr<ZoneSpectralData> pData)
{
    QsaFile const* pQsa = getQsa();
    if (!pData && pQsa)
        pData = pQsa->spectralData;
    // Without a QSA, given data can still be analysed with an empty pitch envelope, but not if
    // bAddSpec is set.
    if (pData && (pQsa || !bAddSpec))
        QuasarAudioLib2::SpectralSoundAnalyser::computeZoneSpectralPeakBins(
            *pData, bAddSpec, pQsa ? pQsa->pitchOffset : Envelope(), float(rootKey));
}

void QuasarZone::switchOffLegacySpectralMode()
{
    const std::lock_guard edit(m_pPreset->m_EditMutex);
    if (!getQsa())
        return;
    // The change is made on a copy, so the data in use stay as they are until setZoneSpectralData
    // exchanges them.
    const auto pCopy = m_pPreset->getShellInterface()->getAudioAssetManager()->copySpectralData(getQsa()->spectralData);
    pCopy->switchOffLegacyMode();
    setZoneSpectralData(pCopy, false, false);
}

void QuasarZone::enableSpectralMask(bool bOn)
{
    const std::lock_guard edit(m_pPreset->m_EditMutex);
    if (!getQsa())
        return;
    setDirtyQsa(true);
    ZoneSpectralData& data = *getQsa()->spectralData;
    std::vector<uint8_t> vMask;
    // The full-size mask is prepared before m_Mutex is taken. Existing bytes are kept and added
    // ones are zero. Switching off leaves the bytes in place, so switching on again brings the old
    // mask back.
    if (bOn && !data.hasMask) {
        vMask = data.mask;
        vMask.resize(size_t(data.getNumFrames()) * ZoneSpectralData::kMaskBytes * size_t(data.getNumChannels()));
    }
    const std::lock_guard lock(m_pPreset->m_Mutex);
    if (bOn && !data.hasMask)
        data.mask.swap(vMask);
    data.hasMask = bOn;
}

} // namespace QuasarSharedLib2
