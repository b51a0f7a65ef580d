// The level of a zone over time, whatever its source plays of it: partials, sample or spectra
#include "quasar/audio/samples/AudioAnalyser.h"
#include "quasar/preset/partials/PartialEdit.h"
#include <algorithm>

namespace QuasarSharedLib2 {

using QuasarAudioLib2::Envelope;
using QuasarAudioLib2::ZoneSpectralData;

static float MeanLevel(ZoneSpectralData const& data, int iFrame)
{
    if (!data.legacyMode)
        return data.getAmpTotal(iFrame, 0) / float(data.halfFftSize);
    // With 1542 values per point and 2 channels this gives 256 bins, and the loop reads the values
    // 0 to 255 of the frame.
    const int iBins = data.legacyFrames.getNumValuesPerPoint() / data.getNumChannels() / 3 - 1;
    float fSum = 0.0f;
    for (int k = 0; k < iBins; ++k)
        fSum += data.legacyFrames.getValue(iFrame, k);
    return iBins > 0 ? fSum / float(iBins) : 0.0f;
}

// Lays out the times first, then lets each part of the source that is on add its level at them.
// Returns the last marker if it lies behind the sound, otherwise the duration.
float QuasarPreset::getZoneOverallEnvelope(int iSource, int iZone, Envelope& envelope, float fStart, float fSpan,
                                           float fStep, float fEnd, float& fDuration, bool bAlways)
{
    const std::lock_guard edit(m_EditMutex);
    envelope.clear();
    fDuration = 0.0f;
    QuasarZone* pZone = findZone(*this, iSource, iZone);
    if (!pZone)
        return 0.0f;

    // Fine where the editor looks, coarse around it
    const float fCoarse = std::max(875.0f / 44100.0f, fEnd / kMostPoints);
    // The gap grows with the span, so a tiny fStep can't flood the curve with points, and it is
    // never wider than the coarse one.
    const float fFine = std::min(std::max({ fStep, 1.0f / 44100.0f, fSpan / kMostPoints }), fCoarse);
    const float fSpanEnd = fStart + std::max(fSpan, 0.0f);
    const auto add = [&](float fFrom, float fTo, float fGap, int iFirst, bool bWithEnd) {
        for (int i = iFirst;; ++i) {
            // Multiplied rather than added up, so that rounding errors don't pile up over many
            // points.
            const float x = fFrom + float(i) * fGap;
            if (!(x < fTo || (bWithEnd && x == fTo)))
                break;
            envelope.insert(x, 0.0f);
        }
    };
    // Each stretch leaves its end to the next one, so the borders of the span aren't entered
    // twice.
    add(0.0f, fStart, fCoarse, 0, false);
    add(fStart, fSpanEnd, fFine, 0, false);
    add(fSpanEnd, fEnd, fCoarse, 0, true);

    const auto isOn = [&](QuasarParamID id) { return getParamFloat(id + iSource, true) > 0.0f; };
    int iHeard = 0;
    if (QuasarZone* pAnalysed = isOn(kAAdOn) && isOn(kAAdMode) ? zoneAt(iSource, iZone) : nullptr) {
        bool bSilent = true;
        fDuration = addAmplitudes(*pAnalysed, envelope, bSilent, fCoarse, fEnd, bAlways);
        iHeard += !bSilent;
    }
    // Each part that is on sets fDuration anew, so a later one overrides an earlier.
    if (isOn(kAGrOn)) {
        auto const* pSample = pZone->getSample();
        fDuration = pSample ? float(pSample->numFrames() / pSample->samplerate()) : 0.0f;
        iHeard += pSample && QuasarAudioLib2::AudioAnalyser::setEnvShapeFromAudioFile(envelope, *pSample, fCoarse, true,
                                                                                      0, 0, pSample->numFrames());
    }
    auto const* pQsa = pZone->getQsa();
    if (pQsa && isOn(kASpOn) && pQsa->spectralData->getNumFrames() > 0) {
        ZoneSpectralData const& data = *pQsa->spectralData;
        fDuration = spectralDuration(data);
        // Starts with step 1, as the grid may already have a point at fEnd.
        if (bAlways || fEnd < fDuration)
            add(fEnd, fDuration, fCoarse, 1, true);
        const float fFrames = float(data.getNumFrames()) / fDuration;
        bool bHeard = false;
        for (int i = 0; i < envelope.getNumPoints(); ++i) {
            const float x = envelope.getX(i);
            // 200 frames in 4 s make 50 per second, so 1.01 s reads frame 50. At exactly 4 s the
            // product is 200, which min() takes back to 199.
            const float f = x > fDuration ? 0.0f : MeanLevel(data, std::min(int(x * fFrames), data.getNumFrames() - 1));
            envelope.setValue(i, x > fDuration ? 0.0f : envelope.getValue(i, 0) + f, 0);
            bHeard |= f > 0.0f;
        }
        iHeard += bHeard;
    }

    WarpPoints const& markers = pZone->markers.times;
    for (int i = 0; i < markers.getNumPoints(); ++i)
        envelope.insertEvenIfExists(float(markers.getX(i)));
    const float fLastMarker = float(markers.maxX());
    const bool bMarkersGoOn = fLastMarker > fDuration;
    // The last marker got its own point in the loop above, so the end is left out here.
    if (bMarkersGoOn)
        add(fEnd, fLastMarker, fCoarse, 1, false);

    // Several parts are averaged and capped at 1, so the scaling below only acts when no more than
    // one was heard.
    if (iHeard > 1)
        for (int i = 0; i < envelope.getNumPoints(); ++i)
            envelope.setValue(i, std::min(envelope.getValue(i, 0) / float(iHeard), 1.0f), 0);
    if (const float fPeak = envelope.getMax(0); fPeak > 1.0f)
        envelope.scale(1.0f / fPeak);
    return bMarkersGoOn ? fLastMarker : fDuration;
}

} // namespace QuasarSharedLib2
