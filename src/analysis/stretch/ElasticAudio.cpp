/*
 * Builds the engine for a type number, after it has checked the limits that the engines' buffers
 * are made for. The caller owns the result and gives it back through DestroyElasticAudioObject, or
 * holds it in a TPtr that does so.
 */
#include "analysis/stretch/ElasticAudio.h"
#include "analysis/noteedit/PliantPitch.h"
#include "analysis/noteedit/PliantPitchPV.h"
#include "analysis/stretch/EAMonophonic.h"
#include "analysis/stretch/EAPhaseVocoder.h"
#include "analysis/stretch/EAResampler.h"
#include "analysis/stretch/EAVozaruziz.h"
#include "analysis/stretch/SFSlice.h"
#include "analysis/stretch/SFSliceDice.h"
#include <stdexcept>

inline namespace vxdsp {

CElasticAudio* CElasticAudio::CreateElasticAudioObject(eElasticAudioType eType, bool bFollow, int iChannels,
                                                       int iMaxFrames)
{
    // A negative count turns into a huge unsigned number, so one comparison refuses both -1 and
    // 129. Zero would pass it and is tested by itself.
    if (unsigned(iChannels) > unsigned(kMaxChannels) || !iChannels)
        throw std::logic_error("CreateElasticAudioObject: Issue with number of channels");
    // The same cast refuses negative sizes here, while a size of 0 is let through to the engine.
    if (unsigned(iMaxFrames) > unsigned(kMaxFrames))
        throw std::logic_error("CreateElasticAudioObject: Issue with buffer size");
    const unsigned uChannels = unsigned(iChannels), uMaxFrames = unsigned(iMaxFrames);
    switch (eType) {
    case eStretch: return new CSFStretch(eType, bFollow, uChannels, uMaxFrames);
    case eSlice: return new CSFSlice(eType, bFollow, uChannels, uMaxFrames);
    case eSliceDice: return new CSFSliceDice(eType, bFollow, uChannels, uMaxFrames);
    case eResample: return new CEAResampler(eType, iChannels, iMaxFrames);
    case eVozaruziz: return new CEAVozaruziz(eType, iChannels, iMaxFrames);
    case eMonophonic: return new CEAMonophonic(eType, iChannels, iMaxFrames);
    case ePhaseVocoder: return new CEAPhaseVocoder(eType, iChannels, iMaxFrames);
    case ePliantPitch: return new CEAPliantPitch(eType, uChannels, uMaxFrames);
    case ePliantPitch_PV: return new CEAPliantPitch_PV(eType, iChannels, iMaxFrames);
    default: return nullptr;
    }
}
}
