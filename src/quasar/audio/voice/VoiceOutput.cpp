/*
 * Leads the sound of a voice from its filter buses to the engine's output. processMainFilters
 * takes a group of voices through both filters in step, and the first filter may feed the second
 * in between. processOutput then splits the result between effect racks and the direct way,
 * applies volume and pan, and moves the voice's time on. It needs the m_SerialMix that the filter
 * step stored. A bit in m_uFilled tells whether a bus holds sound, and buses without it are passed
 * over.
 */
#include "quasar/PresetInterface.h"
#include "quasar/audio/engine/VoiceShared.h"
#include "quasar/audio/voice/BlockGains.h"
#include "quasar/audio/voice/QuasarVoice.h"
#include <algorithm>
#include <bit>
#include <cmath>
#include <utility>

// The second and third step of a block: main filters, then level, pan and routing

namespace QuasarAudioLib2 {

static constexpr int kPoints = kQuasarBlockPoints;
static constexpr float kSilence = 3e-5f; // of the volume control; a released voice ends there

// Buses

void QuasarVoice::clear(int iBus) { ClearBlocks(Left(iBus), m_bMono ? 1 : 2); }

// With bFirst the target is overwritten, as it may still hold old samples. The gain stops one step
// short of m_fEnd, which is where the next block starts: from 0 to 1, the last factor is 1 - 1 /
// kQuasarBlock.
void QuasarVoice::mixFrames(int iFrom, int iTo, ValuePair gain, bool bFirst)
{
    const float fStep = (gain.m_fEnd - gain.m_fStart) / float(kQuasarBlock);
    for (int c = 0; c < (m_bMono ? 1 : 2); ++c) {
        const float* const pIn = Left(iFrom) + c * kQuasarBlock;
        float* const pOut = Left(iTo) + c * kQuasarBlock;
        if (bFirst)
            for (int i = 0; i < kQuasarBlock; ++i)
                pOut[i] = pIn[i] * (gain.m_fStart + float(i) * fStep);
        else
            for (int i = 0; i < kQuasarBlock; ++i)
                pOut[i] += pIn[i] * (gain.m_fStart + float(i) * fStep);
    }
}

void QuasarVoice::meter(const Context& c, int iMeter, int iBus)
{
    // Peaks are only for display. They come from every eighth sample and are stored squared, so
    // 0.5 becomes 0.25; an empty bus gives 0.
    if (!c.m_Block.m_bShown)
        return;
    float fPeak = 0.0f;
    for (int iSide = 0; isFilled(iBus) && iSide < (m_bMono ? 1 : 2); ++iSide)
        for (int i = 0; i < kQuasarBlock; i += 8)
            fPeak = std::max(fPeak, std::abs(Left(iBus)[iSide * kQuasarBlock + i]));
    m_aPeaks[iMeter] = fPeak * fPeak;
}

// Main filters

void QuasarVoice::processMainFilters(const EngineBlock& block, QuasarVoice* const* ppVoices, int iVoices)
{
    for (int i = 0; i < iVoices; ++i)
        ppVoices[i]->beforeFilter1(Context(block, *ppVoices[i]));
    runMainFilter(block, ppVoices, iVoices, 0);
    for (int i = 0; i < iVoices; ++i)
        ppVoices[i]->beforeFilter2(Context(block, *ppVoices[i]));
    runMainFilter(block, ppVoices, iVoices, 1);
}

void QuasarVoice::beforeFilter1(const Context& c)
{
    meter(c, 0, kBusFilter1);
    // The meter and the followers get the sound before it is clipped.
    followBus(c, kQuasarSources, kBusFilter1);
    if (c.m_Sound.m_bClipFilters)
        for (int iBus : { kBusFilter1, kBusFilter2 })
            for (int i = 0; isFilled(iBus) && i < (m_bMono ? kQuasarBlock : 2 * kQuasarBlock); ++i)
                Left(iBus)[i] = std::clamp(Left(iBus)[i], -0.99f, 0.99f);
}

void QuasarVoice::beforeFilter2(const Context& c)
{
    // Kept for sendFilters, which has to take the same share off the first filter's own output.
    m_SerialMix = render(c, kVoiceSerialMix);
    if (isFilled(kBusFilter1))
        mix(kBusFilter1, kBusFilter2, m_SerialMix);
    // Comes after the mix, so the meter and the followers of the second filter also get what the
    // first one passes on.
    meter(c, 1, kBusFilter2);
    followBus(c, kQuasarSources + 1, kBusFilter2);
}

// Each filter sends to a rack of effects; the rest goes past them. Sound that the first filter gives to the second is
// only sent by the second
void QuasarVoice::sendFilters(const Context& c)
{
    const auto Rest = [](ValuePair v) { return ValuePair{ 1.0f - v.m_fStart, 1.0f - v.m_fEnd }; };
    const auto Send = [&](int i, ValuePair gain) {
        const int iFrom = i ? kBusFilter2 : kBusFilter1;
        const auto Rack = [](int iRack) { return iRack ? kBusFxA + iRack - 1 : int(kBusSum); };
        const int iRack = c.m_Sound.m_aFilterSends[i], iOld = c.m_Sound.m_aOldFilterSends[i];
        // The old rack fades out while the new one fades in. In the first block nothing has gone
        // to the old rack yet, so the new one starts at full gain.
        if (iRack != iOld && m_dTime > 0.0) { // another rack takes over within a block
            mix(iFrom, Rack(iOld), gain * kFadesOut);
            gain = gain * kFadesIn;
        }
        mix(iFrom, Rack(iRack), gain);
    };
    const ValuePair send1 = render(c, kVoiceFilterSend1), send2 = render(c, kVoiceFilterSend2);
    // With a serial mix of 0.25 and a send of 0.6, the rack gets 0.45 and the direct way 0.3. The
    // remaining 0.25 is already in the second filter.
    const ValuePair own = Rest(m_SerialMix);
    // Both buses may hold sound from earlier steps. With their bits cleared, the first mix
    // replaces it instead of adding to it.
    m_uFilled &= ~(1u << kBusSum | 1u << kBusScratch1);
    if (isFilled(kBusFilter1)) {
        Send(0, send1 * own);
        mix(kBusFilter1, kBusScratch1, Rest(send1) * own);
    }
    if (isFilled(kBusFilter2)) {
        Send(1, send2);
        mix(kBusFilter2, kBusScratch1, Rest(send2));
    }
}

// Output

void QuasarVoice::processOutput(const EngineBlock& block)
{
    const Context c(block, *this);
    sendFilters(c);

    float aVolume[kPoints], aPan[kPoints];
    render(c, kVoiceVolume, aVolume, true);
    render(c, kVoicePan, aPan);
    if (isKilled())
        for (int k = 0; k < kPoints; ++k)
            aVolume[k] *= m_Fade.At(m_dTime + double(16.0f * float(k) / m_fSampleRate));
    if (m_fPanOffset != 0.0f)
        for (float& fPan : aPan)
            fPan += m_fPanOffset;
    const SideGains gains(aPan, aVolume, m_bMono, LevelGain);
    addOutput(block, gains.m_aLeft, gains.m_aRight);

    // Moves on only after the controls and the fade have been read, so that all steps of a block
    // share the same time.
    m_dTime += double(kQuasarBlock) / double(m_fSampleRate);
    // Where no envelope closes "Master Vol", a released note sounds on for ever: presets rely on it
    if (aVolume[0] < kSilence && aVolume[4] < kSilence && !isGateOpen())
        stopPlaying();
}

void QuasarVoice::addOutput(const EngineBlock& block, const float* pLeftPoints, const float* pRightPoints)
{
    // Past the effects, then to "FX Main" and "FX A" to "FX D"
    static constexpr int kFrom[6] = { kBusScratch1, kBusSum, kBusFxA, kBusFxA + 1, kBusFxA + 2, kBusFxA + 3 };
    // Sorts the bits of the buses into the order of kFrom: bit 0 is the direct way, bit 1 the sum,
    // and the effect buses follow from bit 2. These have to stay the highest bits of m_uFilled, or
    // a bus after them would appear as a seventh way.
    const unsigned uFilled =
        (m_uFilled >> kBusScratch1 & 1) | (m_uFilled >> kBusSum & 1) << 1 | m_uFilled >> kBusFxA << 2;
    // A way that is empty now is still visited if samples of the last block wait for it.
    for (unsigned uWays = uFilled | m_uLate; uWays; uWays &= uWays - 1) {
        const int iWay = std::countr_zero(uWays);
        const unsigned uBit = 1u << iWay;
        const bool bFilled = uFilled & uBit, bLate = m_uLate & uBit;
        float* const pRack = block.m_pBuses + 2 * (iWay - 1) * kQuasarBlock;
        if (m_bMono && m_iDelay == 0) {
            MulAddPoints(Left(kFrom[iWay]), pLeftPoints, iWay ? pRack : block.m_pLeft,
                         iWay ? pRack + kQuasarBlock : block.m_pRight);
            continue;
        }
        for (int c = 0; c < 2; ++c) {
            float* const pOut = iWay ? pRack + c * kQuasarBlock : c ? block.m_pRight : block.m_pLeft;
            // A mono voice has its left channel read for both sides; the gains alone place it.
            float* const pIn = Left(kFrom[iWay]) + (m_bMono ? 0 : c * kQuasarBlock);
            const float* const pPoints = c ? pRightPoints : pLeftPoints;
            if (m_iDelay == 0) {
                MulAddPoints(pIn, pPoints, pOut);
                continue;
            }
            // With a delay of 10, the 10 samples kept from the last block come first, aNow[0]
            // lands at pOut[10], and the last 10 samples of aNow wait for the next block. The old
            // ones have to be added before the copy replaces them.
            float* const pLate = m_aLate[iWay][c];
            if (bLate)
                for (int i = 0; i < m_iDelay; ++i)
                    pOut[i] += pLate[i];
            if (!bFilled)
                continue;
            float aNow[kQuasarBlock];
            MulPoints(pIn, pPoints, aNow);
            for (int i = m_iDelay; i < kQuasarBlock; ++i)
                pOut[i] += aNow[i - m_iDelay];
            std::copy(aNow + kQuasarBlock - m_iDelay, aNow + kQuasarBlock, pLate);
        }
        // Changed only after both channels are done. An empty way has now played its remainder, so
        // its bit goes.
        m_uLate = bFilled && m_iDelay ? m_uLate | uBit : m_uLate & ~uBit;
    }
}
}
