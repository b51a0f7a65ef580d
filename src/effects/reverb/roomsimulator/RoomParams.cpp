/*
 * Translates the flat list of user values into settings for the room. The mode comes first, since
 * it sets the number of loops and picks the menu from which patterns and room inputs are read. For
 * the outputs, common values are then combined with those of each block: levels and cutoffs
 * multiply, delays add. Settings are stored by bus channel, and a pair fills two of them.
 */
#include "effects/reverb/roomsimulator/RoomParams.h"
#include "dsp/Units.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

using namespace Room;

ERoomMode RoomMode(float fModel, float fMode)
{
    // QRS if fModel is not above 0; fMode is then ignored.
    return fModel > 0.0f ? ERoomMode(std::clamp(int(fMode), int(kRoomSimple), int(kRoomComplex))) : kRoomQRS;
}

static float Gain(float fDb) { return fDb < -30.0f ? 0.0f : GainFromDb(fDb); } // below is only "Mute"

static RoomSimulator::Parameter LoopParameters(std::span<const float, kNumRoomParams> values, ERoomMode eMode)
{
    RoomSimulator::Parameter p;
    p.m_fReverbTime = values[kReverbTime];
    p.m_fLowFactor = values[kLowFactor];
    p.m_fHighFactor = values[kHighFactor];
    p.m_fLowCrossover = values[kLowCrossover];
    p.m_fHighCrossover = 1000.0f * values[kHighCrossover];
    p.m_fDensity = values[kDensity];
    // The size becomes its rounded power of ten: 5000 gives 4, as its logarithm is 3.7. The lower
    // limit of 1 keeps the logarithm finite.
    p.m_iRoomSize = std::clamp(int(std::lround(std::log10(std::max(values[kRoomSize], 1.0f)))), 0, 6);
    p.m_iLoops = eMode == kRoomComplex ? 64 : eMode == kRoomMedium ? 32 : 16;
    p.m_bFreeze = values[kFreeze] > 0.0f;
    p.m_bSubsonic = values[kSubsonic] > 0.0f;
    p.m_bEnhance = eMode == kRoomQRS && values[kEnhance] > 0.0f;
    return p;
}

// The second channel of a pair gets the other side
static int Source(float fValue, bool bSecond) { return int(fValue) ^ int(bSecond); }

static TRoomOutput Output(std::span<const float, kNumRoomParams> values, ERoomMode eMode, size_t uBlock, bool bSecond)
{
    const auto value = [&](int iParam) { return values[OutputParam(uBlock, iParam)]; };
    TRoomOutput out;
    // Gains multiply as decibels add: -6 and -6 give -12. A mute on either side silences the
    // product.
    out.m_fDryLevel = Gain(values[kDryLevel]) * Gain(value(kOutDryLevel));
    out.m_iDrySource = Source(value(kOutDrySource), bSecond);
    out.m_fFirstLevel = Gain(values[kFirstLevel]) * Gain(value(kOutFirstLevel));
    if (value(kOutFirstInverted) > 0.0f)
        out.m_fFirstLevel = -out.m_fFirstLevel;
    out.m_fFirstDelay = values[kFirstDelay];
    // With delays of 20 and 5 and spreads of 2 and 1, the first channel gets 25 and the second 28.
    if (eMode != kRoomQRS) // the QRS has one delay for all
        out.m_fFirstDelay += value(kOutFirstDelay) + (bSecond ? value(kOutFirstSpread) + values[kFirstSpread] : 0.0f);
    out.m_iFirstSource = Source(value(kOutFirstSource), bSecond);
    out.m_fLevel = Gain(values[kReverbLevel]) * Gain(value(kOutLevel));
    out.m_fDelay = values[kReverbDelay] + value(kOutDelay);
    // The block's own cut is a factor: 10 and 0.5 give 5000 Hz.
    out.m_fCutHz = 1000.0f * values[kHighCut] * value(kOutHighCut);
    // Each menu has two neighbouring values, for the first and the second channel.
    out.m_iPattern = int(value(kOutPatterns + 2 * MenuOf(eMode) + bSecond));
    out.m_fCorrelation = value(kOutCorrelation);
    return out;
}

TRoomSettings MakeRoomSettings(std::span<const float, kNumRoomParams> values, std::span<const TRoomBlock> inputs,
                               std::span<const TRoomBlock> outputs)
{
    TRoomSettings settings;
    const ERoomMode eMode = settings.m_eMode = RoomMode(values[kModel], values[kMode]);
    settings.m_Loops = LoopParameters(values, eMode);
    settings.m_bClear = values[kClear] > 0.0f;
    settings.m_bAdd = values[kAdd] > 0.0f;
    settings.m_fBassGain = values[kBassGain];
    settings.m_fBassHz = values[kBassEdge];
    settings.m_bConverters = values[kConverters] > 0.0f;
    settings.m_fDrive = values[kDrive];

    for (size_t k = 0; k < outputs.size(); ++k) {
        const TRoomBlock& block = outputs[k];
        settings.m_aOutputs[block.m_iFirst] = Output(values, eMode, k, false);
        // Single channels keep the default m_iPartner.
        if (!block.IsPair())
            continue;
        settings.m_aOutputs[block.m_iSecond] = Output(values, eMode, k, true);
        settings.m_aOutputs[block.m_iFirst].m_iPartner = block.m_iSecond;
        settings.m_aOutputs[block.m_iSecond].m_iPartner = block.m_iFirst;
    }
    for (size_t k = 0; k < inputs.size(); ++k) {
        const auto value = [&](int iParam) { return values[InputParam(k, iParam)]; };
        const int iRoomInput = int(value(kInRoomInput + MenuOf(eMode)));
        TRoomInput in = { Gain(value(kInLevel)), value(kInDelay), 1000.0f * value(kInHighCut), iRoomInput };
        if (inputs[k].IsPair()) {
            // A pair's choice counts pairs: 3 means room inputs 6 and 7, while for a single
            // channel it is 3 itself.
            in.m_iRoomInput = 2 * iRoomInput + 1;
            settings.m_aInputs[inputs[k].m_iSecond] = in;
            in.m_iRoomInput = 2 * iRoomInput;
        }
        settings.m_aInputs[inputs[k].m_iFirst] = in;
    }
    return settings;
}
}
