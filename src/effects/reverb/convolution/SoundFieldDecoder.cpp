/*
 * Turns the settings stored with a recorded sound field into four gains per output, and applies
 * them. MakeDecoders reads and limits the settings and computes one decoder for each speaker, in
 * output order. DecodeSoundField either stores these decoders in the response or mixes the
 * components with them at once. Both must be given the same speakers, since decoders are found by
 * output index.
 */
#include "effects/reverb/convolution/SoundFieldDecoder.h"
#include "dsp/Units.h"
#include "platform/SpeakerLayouts.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

// Larger numbers in a file would make the reverb send infinities. Real shares lie between 0 and 1, and trims are a few
// dB or silence a speaker.
static constexpr float kMostShare = 2.0f, kMostDb = 40.0f, kMost = 1e4f;

// A missing key or a number that is not finite gives the default. The test follows the narrowing
// to float, so it also catches what overflows there.
static float Value(__KolxDictionary const& description, char const* pKey, float fDefault, float fMost)
{
    void const* const p = description.Get(pKey);
    const auto f = float(DoubleFromKolxNumber(p));
    return p && std::isfinite(f) ? std::clamp(f, -fMost, fMost) : fDefault;
}

// Left angles are positive here
static char const* TrimOf(float fAngle)
{
    if (fAngle == 0.0f)
        return "BfCenterTrim";
    if (std::abs(fAngle) == 180.0f)
        return "BfRearTrim";
    if (fAngle > 0.0f && fAngle < 180.0f)
        return fAngle <= 90.0f ? "BfFrontLeftTrim" : "BfRearLeftTrim";
    return fAngle >= -90.0f && fAngle < 0.0f ? "BfFrontRightTrim" : "BfRearRightTrim";
}

std::vector<TResponse::TDecoder> MakeDecoders(__KolxDictionary const& d, TReverbSpeakers const& speakers)
{
    constexpr float kRadians = float(M_PI) / 180.0f;
    const float fZoom = Value(d, "BfZoom", 0.5f, kMostShare), fPattern = Value(d, "BfPattern", 0.5f, kMostShare);
    const float fTilt = kRadians * Value(d, "BfTilt", 0.0f, kMost), fRotate = Value(d, "BfRotate", 0.0f, kMost);
    // With a zoom of 0.5 the front level is 0.5 * (1 - 0.25) = 0.375 and the rear level 0.75. A
    // pattern of 0.5 halves the latter, so front and rear then match.
    const float fFrontLevel = 0.5f * (2.0f * fZoom - fZoom * fZoom), fRearLevel = 1.0f - fZoom * fZoom;
    std::vector<TResponse::TDecoder> vDecoders;
    for (TReverbSpeakers::TSpeaker const& speaker : speakers.m_vOut) {
        TResponse::TDecoder& decoder = vDecoders.emplace_back();
        // The LFE's entry is already added, which keeps decoders and outputs in step.
        if (speaker.m_iID == kSpeakerLFE)
            continue;
        const float fAngle = -speaker.m_fAngle;
        const bool bFront = fAngle > -90.0f && fAngle <= 90.0f;
        const float fWider = Value(d, bFront ? "BfFrontExt" : "BfRearExt", 0.0f, kMost);
        // Moves a speaker away from the centre on its own side: one at -30 becomes 30 here, and 40
        // with an extension of 10. A speaker at 0 stays.
        const float fWide = fAngle > 0.0f ? fAngle + fWider : fAngle < 0.0f ? fAngle - fWider : 0.0f;
        // Limited just upwards, so that a trim far below 0 dB can still silence a speaker.
        const float fGain = GainFromDb(std::min(Value(d, TrimOf(fWide), 0.0f, kMost), kMostDb));
        const float fOmni = bFront ? fFrontLevel : (1.0f - fPattern) * fRearLevel;
        const float fEight = fGain * (bFront ? fFrontLevel : fPattern * fRearLevel);
        const float a = kRadians * (fRotate + fWide), e = kRadians * speaker.m_fElevation;
        decoder = { fGain * fOmni, fEight * std::cos(fTilt) * std::cos(a) * std::cos(e),
                    fEight * std::sin(a) * std::cos(e), fEight * std::sin(fTilt) * std::cos(a) * std::sin(e) };
    }
    return vDecoders;
}

void DecodeSoundField(TResponse& response, std::vector<TResponse::TDecoder> const& vDecoders,
                      TReverbSpeakers const& speakers)
{
    if (speakers.Outputs() > 2) {
        response.m_vDecoders = vDecoders;
        return;
    }
    std::vector<TResponsePath> vDecoded;
    // Finds the path for this pair or adds a silent one. Adding may move the others, so the
    // reference holds just until the next call.
    const auto to = [&](long lSource, long lSink) -> std::vector<float>& {
        for (TResponsePath& path : vDecoded)
            if (path.m_lSource == lSource && path.m_lSink == lSink)
                return path.m_vSamples;
        return vDecoded.emplace_back(lSource, lSink, std::vector<float>(size_t(response.Length()))).m_vSamples;
    };
    for (TResponsePath const& component : response.m_vPaths)
        for (long j = 0; j < speakers.Outputs(); ++j) {
            // One source for all: each input plays on its own side
            std::vector<float>& v = to(response.m_bPerSource ? component.m_lSource : speakers.SourceOf(j), j);
            // The component's sink is its index in the decoder, and it must have at least as many
            // samples as the response is long.
            Vec::ScaleAdd(component.m_vSamples.data(), vDecoders[j][component.m_lSink], v.data(), v.data(), v.size());
        }
    response.m_vPaths = std::move(vDecoded);
}
}
