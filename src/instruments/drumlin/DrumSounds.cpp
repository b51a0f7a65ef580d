/*
 * Turns the short value lists of DrumDesigns into complete drum settings. MakeDrum lays a design's
 * values over shared defaults and presets and fills in the modulation words; FollowVelocity and
 * OpenWithVelocity work on the finished words, so they must come after it. For modules, MakeModule
 * applies the knobs first and packs the result into a chunk of kDrumModuleWords, while start drums
 * stay plain parameter values. Both tables are built once, on first use, and callers get spans
 * into them.
 */
#include "instruments/drumlin/DS1Voice.h"
#include "instruments/drumlin/DS1VoiceFaders.h"
#include "instruments/drumlin/DrumDesigns.h"
#include "platform/Forever.h"
#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

inline namespace vxdsp {

using namespace DrumDesigns;

using namespace Place;

// What most drums share: levels follow the velocity, all envelopes fall as struck things do
static constexpr TValue kStruck[] = {
    { kLevel, -40.0f }, { kLevel + 1, kByVelocity }, { kLevelVia, 0.0f }, { Env(1, kX1), 0.05f }, { Env(1, kY1), 0.3f }, { Env(1, kX2), 0.3f },
    { Env(1, kY2), 0.0f }, { Env(2, kX1), 0.05f }, { Env(2, kY1), 0.3f }, { Env(2, kX2), 0.3f }, { Env(2, kY2), 0.0f },
    { Env(3, kX1), 0.05f }, { Env(3, kY1), 0.3f }, { Env(3, kX2), 0.3f }, { Env(3, kY2), 0.0f }, { Env(4, kX1), 0.05f },
    { Env(4, kY1), 0.3f }, { Env(4, kX2), 0.3f }, { Env(4, kY2), 0.0f }, { kFilterOn, 0.0f }, { kEffect, 0.0f }
};

// A setting of the drum: its own values, else the presets. Modulation that it doesn't set has no effect.

namespace {
// Words that belong to one parameter: its value, the end of its modulation, and the end once the
// via source is added.
struct TFamily
{
    int m_iMain, m_iMod, m_iVia;
    float m_fScale; // fader positions per unit
};
} // namespace
// Row j belongs to link j, so the order must match WordOfLink. With a scale of 100, a difference
// of 0.08 is 8 fader positions. The last row names kLevelVia twice, so its two offsets come out
// equal.
static constexpr TFamily kFamilies[CDS1VoiceFaders::kLinks] = {
    { kLevel1, kLevel1 + kTo, kLevel1 + kViaTo, 1.0f },
    { kPitch1, kPitch1 + kTo, kPitch1 + kViaTo, 1.0f },
    { kAsym1, kAsym1 + kTo, kAsym1 + kViaTo, 100.0f },
    { kLevel2, kLevel2 + kTo, kLevel2 + kViaTo, 1.0f },
    { kPitch2, kPitch2 + kTo, kPitch2 + kViaTo, 1.0f },
    { kSat2, kSat2 + kTo, kSat2 + kViaTo, 100.0f },
    { kLevel3, kLevel3 + kTo, kLevel3 + kViaTo, 1.0f },
    { kDirt, kDirt + kTo, kDirt + kViaTo, 100.0f },
    { kNoiseCut, kNoiseCut + kTo, kNoiseCut + kViaTo, 100.0f },
    { kLevelR, kLevelR + kTo, kLevelR + kViaTo, 1.0f },
    { kCutoff, kCutoff + kTo, kCutoff + kViaTo, 100.0f },
    { kReso, kReso + kTo, kReso + kViaTo, 100.0f },
    { kLevel, kLevelVia, kLevelVia, 1.0f },
};

using TWords = std::array<float, CDS1VoiceFaders::kWords>;

static TWords MakeDrum(std::vector<TValue> const& vValues)
{
    TWords words{};
    bool abSet[CDS1VoiceFaders::kWords] = {};
    for (long k = 0; k < CDS1Voice::kNumParams; ++k)
        words[k] = CDS1VoiceFaders::Preset(k);
    // Later writes win: kStruck replaces presets, vValues replaces both, and within vValues the
    // last entry for a place counts.
    for (const std::span<TValue const> values : { std::span<TValue const>(kStruck), std::span<TValue const>(vValues) })
        for (TValue const& value : values) {
            words[value.m_iPlace] = value.m_fValue;
            abSet[value.m_iPlace] = true;
        }
    // Must come before the loop below, which derives the modulation of kAsym1 from its value.
    if (words[kType1] == 0.0f) // the two follow each other
        words[kFM1] = words[kAsym1];
    else
        words[kAsym1] = words[kFM1];
    // The via end falls back on m_iMod, not on m_iMain, so m_iMod has to be filled first. With
    // only a main value of -6, both ends become -6; with kTo set to 0 as well, the via end becomes
    // 0, and the via source adds nothing.
    for (TFamily const& f : kFamilies) {
        if (!abSet[f.m_iMod])
            words[f.m_iMod] = words[f.m_iMain];
        if (!abSet[f.m_iVia])
            words[f.m_iVia] = words[f.m_iMod];
    }
    return words;
}

// Harder hits are louder, and brighter: noise gains more than tones. Levels that an envelope raises are raised less by
// soft hits.
static void FollowVelocity(TWords& w)
{
    static constexpr struct
    {
        int m_iOn, m_iLevel;
        float m_fSoftest;
    } kSources[] = {
        { kOsc1, kLevel1, -14.0f }, { kOsc2, kLevel2, -14.0f }, { kNoise, kLevel3, -40.0f }, { kRing, kLevelR, -24.0f }
    };
    for (auto const& source : kSources) {
        float* const p = &w[source.m_iLevel];
        // A source that is off, or whose design already sets a via source, stays as it is.
        if (w[source.m_iOn] == 0.0f || p[kVia] != 0.0f)
            continue;
        // Has to be read before p[kTo] is lowered below.
        const bool bMoves = p[kTo] != p[0];
        p[kFrom] = bMoves ? p[kFrom] : float(kMax);
        p[kVia] = kByVelocity;
        // The old end moves to kViaTo before kTo is lowered. kOsc1 standing still at -6 gets the
        // ends -20 and -6. Noise rising from -30 to -6 would get -46, but the limit is its start
        // of -30, so a soft hit flattens the rise instead of turning it into a fall.
        p[kViaTo] = p[kTo];
        p[kTo] = std::max(p[kTo] + source.m_fSoftest, bMoves ? p[0] : -60.0f);
    }
}

// Softer hits are darker, too
static void OpenWithVelocity(TWords& w)
{
    const auto open = [&](int iPlace, float fSoftest) {
        float* const p = &w[iPlace];
        if (p[kTo] != p[0] || p[kViaTo] != p[0])
            return; // the drum modulates this parameter in its own way
        // p[kViaTo] needs no change, as the check above found it equal to p[0]. A kNoiseCut of
        // 0.05 gets the end 0, not -0.03.
        p[kFrom] = float(kMax);
        p[kTo] = std::max(p[0] + fSoftest, 0.0f);
        p[kVia] = kByVelocity;
    };
    if (w[kNoise] != 0.0f)
        open(kNoiseCut, -0.08f);
    // kFM1 can set the amount for kAsym1 because MakeDrum made the two equal. An FM of 0.4 gets an
    // end of 0.2.
    if (w[kOsc1] != 0.0f && w[kType1] == float(kFMType))
        open(kAsym1, -0.01f * std::round(50.0f * w[kFM1])); // half of the FM, in whole steps of the fader
}

static std::array<float, kDrumModuleWords> MakeModule(TDrumModule const& module)
{
    std::array<float, kDrumModuleWords> w{};
    // Comes first so that it can't overwrite the words set below.
    CDS1VoiceFaders::CreateVoiceChunkData(w);
    w[590] = float(module.m_Name.m_lCategory);
    w[591] = float(module.m_Name.m_lModule);
    std::vector<TValue> vValues = module.m_vValues;
    for (long m = 0; m < 8; ++m) {
        TKnob knob;
        // Knob 0 is pitch or unused and knob 7 is volume in every module; the design fills the six
        // between.
        if (m == 0)
            knob = { module.m_bPitch ? kPitchKnob : kUnused, module.m_fPitch };
        else if (m == 7)
            knob = { kVolume };
        else
            knob = module.m_aKnobs[m - 1];
        // A knob has its value and attribute in front, then eight targets of four words from its
        // word 3 on, which makes 35. The last knob ends at word 879.
        float* const p = w.data() + 600 + 35 * m;
        p[0] = knob.m_fValue;
        p[1] = float(knob.m_eAttribute);
        for (long t = 0; t < 8; ++t) {
            const TTarget target = t < 3 ? knob.m_aTargets[t] : TTarget();
            const bool bUsed = target.m_iPlace != 0;
            float* const pTarget = p + 3 + 4 * t;
            // The place is stored plus 1000, and 0 marks an empty slot, so place 0 can't be a
            // target.
            pTarget[0] = bUsed ? 1000.0f + float(target.m_iPlace) : 0.0f;
            pTarget[1] = target.m_fAt0;
            pTarget[2] = bUsed ? target.m_fAt1 : 1.0f;
            // Goes behind the design's own values, so a knob wins over them at the same place. A
            // knob at 0.25 between 0.2 and 0.8 passes 0.35 to ValueAt.
            if (bUsed) // the sound is what the knobs make of it
                vValues.push_back(
                    { target.m_iPlace,
                      CDS1VoiceFaders::ValueAt(target.m_iPlace,
                                               target.m_fAt0 + (target.m_fAt1 - target.m_fAt0) * knob.m_fValue) });
        }
    }
    TWords words = MakeDrum(vValues);
    OpenWithVelocity(words);
    std::copy_n(words.begin(), CDS1Voice::kNumParams, w.begin() + CDS1VoiceFaders::kFirst);
    // Both ends are stored as offsets from the main value, the via end too. This must follow
    // OpenWithVelocity, which moves them: kNoiseCut at 0.5 with its end at 0.42 gives -8 and 0.
    for (long j = 0; j < CDS1VoiceFaders::kLinks; ++j) {
        TFamily const& f = kFamilies[j];
        const auto offset = [&](int iPlace) { return std::round((words[iPlace] - words[f.m_iMain]) * f.m_fScale); };
        const size_t uWord = size_t(CDS1VoiceFaders::WordOfLink(j));
        w[uWord] = offset(f.m_iMod);
        w[uWord + 1] = offset(f.m_iVia);
    }
    return w;
}

std::span<TDrumModuleName const> GetDrumModuleNames()
{
    static const TForever s_vNames = [] {
        std::vector<TDrumModuleName> v;
        for (TDrumModule const& module : GetDrumDesigns())
            v.push_back(module.m_Name);
        return v;
    }();
    return *s_vNames;
}

std::span<float const> GetDrumModule(long lCategory, long lModule)
{
    static const TForever s_vData = [] {
        std::vector<std::array<float, kDrumModuleWords>> v;
        for (TDrumModule const& module : GetDrumDesigns())
            v.push_back(MakeModule(module));
        return v;
    }();
    // s_vData has the order of GetDrumDesigns(), so one index serves both. The first match wins.
    for (size_t i = 0; i < s_vData->size(); ++i)
        if (GetDrumDesigns()[i].m_Name.m_lCategory == lCategory && GetDrumDesigns()[i].m_Name.m_lModule == lModule)
            return (*s_vData)[i];
    return {};
}

char const* GetStartDrumName(long lDrum) { return GetStartDesigns()[lDrum].m_pName; }

// lDrum must be an index of GetStartDesigns().
std::span<float const> GetStartDrum(long lDrum)
{
    static const TForever s_vData = [] {
        std::vector<TWords> v;
        for (TStartDrum const& sound : GetStartDesigns()) {
            // Placed before the sound's own values, so these replace those of kStruck but the
            // sound can still replace them.
            std::vector<TValue> vValues = { { kLevel, -6.0f }, { kFilterOn, 1.0f } };
            vValues.insert(vValues.end(), sound.m_vValues.begin(), sound.m_vValues.end());
            v.push_back(MakeDrum(vValues));
            FollowVelocity(v.back());
            OpenWithVelocity(v.back());
        }
        return v;
    }();
    return std::span<float const>((*s_vData)[lDrum]).first(CDS1Voice::kNumParams);
}
}
