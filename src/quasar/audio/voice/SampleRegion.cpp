/*
 * Turns a zone's warp markers into seconds for the sample player. The first and last marker bound
 * what is played, and the loop comes either from loopPlace, as shares of that span, or from two
 * marker indices.
 */
#include "quasar/audio/voice/SampleRegion.h"
#include "quasar/PresetInterface.h"
#include "quasar/audio/samples/AudioFile.h"
#include "quasar/audio/samples/WarpPoints.h"
#include <algorithm>

namespace QuasarAudioLib2 {

void ReadSampleRegion(QuasarPresetInterface& preset, int iSource, int iZone, ValuePair loopPlace,
                      SamplePlayer::Settings& settings)
{
    const WarpPoints* const pMarkers = preset.getZoneWarpMarkers(iSource, iZone);
    const int iLast = pMarkers ? pMarkers->getNumPoints() - 1 : -1;
    if (iLast < 0) {
        settings.m_fStart = 0.0f;
        settings.m_fEnd = float(settings.m_pFile->numFrames() / settings.m_pFile->samplerate());
        settings.m_eLoop = kLoopNone;
        return;
    }
    const double dFirst = pMarkers->getX(0), dSpan = pMarkers->getX(iLast) - dFirst;
    settings.m_fStart = float(dFirst);
    settings.m_fEnd = float(dFirst + dSpan);
    // With markers from 2 to 10 s and loopPlace 0.25 and 0.5, the loop starts at 4 s. It ends at 6
    // s if the second number is an end, or at 8 s if it is a length.
    if (settings.m_eLoop == kLoopStartEnd || settings.m_eLoop == kLoopStartLength) {
        const auto dStart = double(loopPlace.m_fStart), dEnd = double(loopPlace.m_fEnd);
        settings.m_dLoopStart = dFirst + dSpan * dStart;
        settings.m_dLoopEnd = dFirst + dSpan * (settings.m_eLoop == kLoopStartEnd ? dEnd : dStart + dEnd);
    } else {
        settings.m_dLoopStart = pMarkers->getX(std::clamp(preset.getZoneLoopStartMarker(iSource, iZone), 0, iLast));
        settings.m_dLoopEnd = pMarkers->getX(std::clamp(preset.getZoneLoopEndMarker(iSource, iZone), 0, iLast));
    }
    const float fXFade = preset.getZoneLoopXE(iSource, iZone) ? preset.getZoneLoopXF(iSource, iZone) : -1.0f;
    // A crossfade that isn't shorter than the loop is ignored, and m_fXFade keeps the caller's
    // value.
    if (settings.m_dLoopEnd - settings.m_dLoopStart > double(fXFade))
        settings.m_fXFade = fXFade;
}
}
