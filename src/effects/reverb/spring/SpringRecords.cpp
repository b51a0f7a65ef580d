/*
 * Computes four spring responses from recipes at the first call, scales each to a common loudness
 * and keeps them for all later callers.
 */
#include "effects/reverb/spring/SpringRecords.h"
#include "datagen/Recipes.h"
#include "effects/reverb/convolution/EnergyCompensation.h"
#include "platform/Forever.h"
#include "platform/VectorDSP.h"
#include <array>

inline namespace vxdsp {

static TSpringRecord Record(char const* pCode, float fFs, size_t uFrames)
{
    const datagen::TSignal v = datagen::Spring(pCode, double(fFs), uFrames);
    TSpringRecord record{ fFs, { v.begin(), v.end() } };
    float* p = record.m_vSamples.data();
    // The gain is measured on the unscaled samples before Scale overwrites them. The recipe has to
    // deliver uFrames samples.
    Vec::Scale(p, CalcEnergyCompensation3(&p, 1, long(uFrames), fFs), p, uFrames);
    return record;
}

std::span<const TSpringRecord> BuiltInSprings()
{
    // The order matters: CSpringReverb::FeedFromStaticField loads each record into the slot of its
    // index.
    static const TForever s_aRecords = std::array{ Record("brsp", 22050.0f, 55126), Record("mesp", 22050.0f, 99995),
                                                   Record("visp", 22050.0f, 99995), Record("mcsp", 44100.0f, 99968) };
    return *s_aRecords;
}
}
