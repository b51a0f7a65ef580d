/*
 * Numbers an effect's parameters in sections with gaps between them, and gives those that a
 * modulator can aim at a second, dense numbering: their row in kZestTargets. ZestRow gets from the
 * first number to the second by searching that table, and indexing the table leads back. Inserting
 * a target anywhere but at the table's end changes the rows of those behind it.
 */
#pragma once

inline namespace vxdsp {

// Zest FX's parameters. Settings and automation store these numbers.
namespace Zest {
// A section starts at an explicit number and the names after it count on, so kDrive1 is 16. A name
// put into the middle moves those behind it, up to the next explicit number. kNumZestParams is one
// past the highest number, not a count of the names.
enum EZestParam : int {
    kBandPass = 1, kBandPassOn, kLowCutoff, kHighCutoff, kLowResonance, kHighResonance, kRejectMix, kBandPassType,
    kDistortion = 13, kDistortionOn, kDistortionType1, kDrive1, kDistortionType2, kDrive2, kDistortionType3, kDrive3,
    kFilter = 26, kFilterOn, kFilterType, kCutoff, kResonance, kFilterDrive, kFilterMix,
    kModFX = 37, kModFXOn, kModFXMix, kModFXRate, kModFXMode,
    kBass = 46, kBassOn, kBassAmount, kBassTune, kBassMode,
    kCompressor = 55, kCompressorOn, kCompressorAmount, kCompressorRelease, kCompressorMode,
    kMaster = 64, kInputGain, kMix, kOutput, kLimiter,
    kNoTarget = 73,
    kPad = 173, kXOn, kYOn, kX, kY, kXTarget1, kXDepth1, kXTarget2, kXDepth2,
    kYTarget1 = 194, kYDepth1, kYTarget2, kYDepth2,
    kEnvelope = 210, kEnvelopeOn, kEnvelopeTarget, kAttack, kRelease, kEnvelopeDepth, kInputScale,
    kLfo1 = 220, kLfo1On, kLfo1Target, kLfo1Shape, kLfo1Sync, kLfo1Rate, kLfo1Depth,
    kLfo2 = 230, kLfo2On, kLfo2Target, kLfo2Shape, kLfo2Sync, kLfo2Rate, kLfo2Depth,
    kOpacity = 240, kLifetime, kVelocity, kBirthrate, kHalo,
    kNumZestParams
};

// What modulators can aim at. The first stands for no target.
inline constexpr long kZestTargets[] = {
    kNoTarget, kLowCutoff, kHighCutoff, kLowResonance, kHighResonance, kRejectMix, kDrive1, kDrive2, kDrive3, kAttack,
    kRelease, kEnvelopeDepth, kCutoff, kResonance, kFilterDrive, kFilterMix, kModFXMix, kModFXRate, kBassAmount,
    kBassTune, kCompressorAmount, kCompressorRelease, kMix, kOutput, kLfo1Rate, kLfo1Depth, kLfo2Rate, kLfo2Depth
};
constexpr long ZestRow(long lParam) // the parameter's index in kZestTargets
{
    // Row 0 is kNoTarget, and kDrive1 gives 6. lParam has to be in the table, because finding it
    // is the loop's only end.
    long l = 0;
    while (kZestTargets[l] != lParam)
        ++l;
    return l;
}

// The modules' names for editors, by the numbers that settings store
inline constexpr char const* kZestModules[] = { "bandpass", "dist1",        "dist2",      "filter",    "modfx",
                                                "dist3",    "bassenhancer", "compressor", "bandreject" };
} // namespace Zest
}
