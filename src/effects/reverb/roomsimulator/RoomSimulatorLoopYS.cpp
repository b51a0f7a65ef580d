/*
 * Runs delay loops side by side in groups of eight, all in one ring where the places to read and
 * write move on by one frame each frame. Design computes target coefficients for each loop and
 * lets them glide; another room also gets new places and a reset. Process takes the groups from
 * last to first and cuts each block into pieces in which no delay reads what the piece itself
 * writes. For each piece it reads the ends of the loops, hands them out, filters them together
 * with the feeds and sends the result through the allpasses back into the ring.
 */
#include "effects/reverb/roomsimulator/RoomSimulatorLoopYS.h"
#include "dsp/Units.h"
#include "dsp/glide/Glide.h"
#include "platform/Memory.h"
#include <algorithm>
#include <climits>
#include <cmath>
#include <numeric>

inline namespace vxdsp {

// Frames at 48 kHz of the 64 loops in the largest room
static constexpr short kLoopFrames[64] = {
    16200, 17640, 18960, 21120, 23040, 25800, 29280, 30480,
    17160, 17880, 20400, 22440, 24240, 27480, 30120, 30600,
    16800, 17280, 19920, 23160, 24960, 27000, 29520, 30240,
    16920, 18120, 21600, 24360, 26280, 28440, 29760, 31200,
    17400, 19800, 23280, 25440, 27240, 29520, 30960, 31680,
    18360, 21480, 24120, 26040, 28800, 29880, 31440, 31800,
    17640, 18000, 19560, 20640, 23400, 25320, 27960, 31080,
    17760, 18480, 19920, 22200, 24000, 26160, 29640, 32040,
};

// Gains in dB, by steps of the reverb time from the room's shortest one on
static constexpr float kInputGains[RoomSimulatorLoops::kNumRoomSizes][41] = {
    { 0.5f, -0.8f, -1.9f, -3.0f, -4.0f, -5.0f, -6.0f, -6.9f, -7.7f, -8.4f, -9.2f, -9.9f, -10.6f, -11.3f,
      -12.0f, -12.7f, -13.4f, -14.0f, -14.6f, -15.2f, -15.8f, -16.4f, -17.0f, -17.6f, -18.2f, -18.7f, -19.3f, -19.9f,
      -20.4f, -21.0f, -21.5f, -22.0f, -22.6f, -23.1f, -23.6f, -24.2f, -24.7f, -25.1f, -25.7f, -26.2f, -26.8f },
    { 8.9f, 6.9f, 5.0f, 3.3f, 1.7f, 0.2f, -1.1f, -2.4f, -3.6f, -4.6f, -5.6f, -6.5f, -7.5f, -8.3f,
      -9.1f, -9.9f, -10.7f, -11.4f, -12.1f, -12.8f, -13.5f, -14.1f, -14.8f, -15.4f, -15.9f, -16.6f, -17.2f, -17.8f,
      -18.3f, -18.8f, -19.4f, -19.9f, -20.5f, -21.1f, -21.6f, -22.1f, -22.6f, -23.2f, -23.7f, -24.2f, -24.7f },
    { 11.9f, 9.5f, 7.3f, 5.4f, 3.5f, 1.9f, 0.4f, -1.0f, -2.2f, -3.4f, -4.6f, -5.6f, -6.5f, -7.5f,
      -8.3f, -9.2f, -10.0f, -10.7f, -11.4f, -12.1f, -12.8f, -13.4f, -14.0f, -14.7f, -15.3f, -15.9f, -16.5f, -17.1f,
      -17.6f, -18.2f, -18.8f, -19.3f, -19.8f, -20.4f, -20.9f, -21.4f, -21.9f, -22.5f, -23.0f, -23.5f, -24.0f },
    { 17.2f, 14.4f, 11.7f, 9.3f, 7.2f, 5.2f, 3.4f, 1.8f, 0.3f, -1.1f, -2.4f, -3.5f, -4.6f, -5.7f,
      -6.6f, -7.5f, -8.4f, -9.2f, -10.0f, -10.7f, -11.5f, -12.1f, -12.8f, -13.5f, -14.1f, -14.7f, -15.3f, -15.9f,
      -16.5f, -17.0f, -17.6f, -18.1f, -18.7f, -19.2f, -19.8f, -20.3f, -20.8f, -21.4f, -21.9f, -22.4f, -23.0f },
    { 17.3f, 14.4f, 11.8f, 9.3f, 7.2f, 5.2f, 3.4f, 1.8f, 0.3f, -1.1f, -2.4f, -3.5f, -4.6f, -5.7f,
      -6.6f, -7.5f, -8.4f, -9.2f, -10.0f, -10.8f, -11.5f, -12.1f, -12.8f, -13.4f, -14.0f, -14.6f, -15.2f, -15.8f,
      -16.5f, -17.0f, -17.6f, -18.1f, -18.7f, -19.2f, -19.8f, -20.3f, -20.8f, -21.4f, -21.9f, -22.4f, -23.0f },
    { 11.8f, 9.4f, 7.3f, 5.4f, 3.5f, 1.9f, 0.4f, -1.0f, -2.3f, -3.4f, -4.5f, -5.6f, -6.5f, -7.4f,
      -8.3f, -9.1f, -9.9f, -10.7f, -11.4f, -12.1f, -12.8f, -13.4f, -14.0f, -14.6f, -15.3f, -15.9f, -16.4f, -17.0f,
      -17.6f, -18.1f, -18.7f, -19.2f, -19.8f, -20.3f, -20.9f, -21.4f, -21.9f, -22.4f, -22.9f, -23.5f, -24.1f },
    { 11.8f, 9.4f, 7.3f, 5.4f, 3.5f, 1.9f, 0.4f, -1.0f, -2.3f, -3.4f, -4.5f, -5.6f, -6.5f, -7.4f,
      -8.3f, -9.1f, -9.9f, -10.7f, -11.4f, -12.1f, -12.8f, -13.4f, -14.0f, -14.6f, -15.3f, -15.9f, -16.4f, -17.0f,
      -17.6f, -18.1f, -18.7f, -19.2f, -19.8f, -20.3f, -20.9f, -21.4f, -21.9f, -22.4f, -22.9f, -23.5f, -24.1f },
};

// By room size: how many times its loops are shorter than in the largest room, the steps that this adds for RoundGain,
// and the step of the reverb time at which kInputGains begins
static constexpr short kShorter[] = { 240, 60, 20, 8, 4, 2, 1 };
// With 200 steps to a decade, loops 240 times shorter need 200 * log10(240), about 476 steps less;
// the first and last entries lie 475 apart.
static constexpr short kRoomOffsets[] = { -415, -295, -200, -120, -60, 0, 60 };
static constexpr short kFirstInputGains[] = { 0, 6, 14, 20, 26, 34, 40 };

// The gain of one round: ten steps more make the reverb time shorter by a twentieth of a decade
static float RoundGain(long lStep)
{
    // The exponent grows tenfold every 200 steps: step 600 gives exp(-0.511), about 0.6. Up to
    // step 0 nothing decays, and past 973 the gain would be below 1e-16, so it counts as 0.
    return lStep <= 0    ? 1.0f
           : lStep > 973 ? 0.0f
                         : float(std::exp(-0.00051108567 * std::pow(10.0, 0.005 * double(lStep))));
}

// Steps of RoundGain for a band's factor of the reverb time, 0.1 to 10
static long FactorSteps(float fFactor)
{
    static constexpr short kSteps[] = { 230, 190, 150, 110, 70, 0, -70, -110, -150, -190, -230 };
    // A factor of 2 gives lround(1.505) + 5 = 7, so -110 steps: fewer steps, more gain per round
    // and a longer decay.
    return kSteps[std::clamp(std::lround(5.0f * std::log10(fFactor)) + 5, 0L, 10L)];
}

static float AllpassGain(float fDensity)
{
    static constexpr struct { float m_fDensity, m_fGain; } kGains[] = {
        { 0.0f, 0.0f }, { 10.0f, 0.063f }, { 16.0f, 0.08f }, { 25.0f, 0.1f }, { 40.0f, 0.16f }, { 63.0f, 0.25f },
        { 100.0f, 0.4f }, { 125.0f, 0.5f }, { 160.0f, 0.63f }, { 200.0f, 0.707f },
    };
    // A density between two entries takes the higher one: 100 gives 0.4, 101 already gives 0.5.
    for (const auto& gain : kGains)
        if (fDensity <= gain.m_fDensity)
            return gain.m_fGain;
    return 0.707f;
}

static float PoleAt(float fHz, float fFs)
{
    // The tangent makes up for the warping of the bilinear transform, so that the crossover lies
    // where it was asked for. 4000 Hz at 48 kHz gives t = 0.268 and a pole of 0.577.
    const float t = std::tan(float(M_PI) * fHz / fFs);
    return (1.0f - t) / (1.0f + t);
}

// Lengths scale by whole factors only, so 44.1 kHz uses the same numbers of frames as 48 kHz.
// SetLoop corrects the gain for the longer time this takes.
static int RateFactor(float fFs) { return fFs <= 60000.0f ? 1 : fFs <= 120000.0f ? 2 : 4; }

RoomSimulatorLoopsYS::RoomSimulatorLoopsYS(float fFs)
    : m_fFs(fFs), m_iRateFactor(RateFactor(fFs)), m_vGroups(size_t(kMaxLoops / 8)),
      m_lGlide(CGlide::Frames(kGlideMs, fFs)), m_Silence(size_t(kMaxFrames + 8))
{
    // Enough for all 64 loops in the largest room, so a later change of room has nothing to
    // allocate.
    const long lLongest = m_iRateFactor * std::accumulate(kLoopFrames, std::end(kLoopFrames), 0L);
    m_Ring.Allocate(size_t(lLongest + kMaxFrames + 8)); // whole vectors are read at its end
    Design(true);
}

// The length of a part of the loop. Loops with different feeds come from different rows of the table.
long RoomSimulatorLoopsYS::NumFrames(long lLoop, double dPart) const
{
    // 16 loops use the last two rows, 32 the four from the third on, 64 all eight. With 64, loop 9
    // takes the second entry of the second row: 17880 frames, or 4470 in room size 4.
    const long lRows = m_Parameter.m_iLoops / 8, lFirst = lRows == 2 ? 48 : lRows == 4 ? 16 : 0;
    const long lFrames = kLoopFrames[lFirst + lLoop % lRows * 8 + lLoop / lRows];
    // Rounding comes before the rate factor, so lengths at 96 kHz are exactly twice those at 48
    // kHz.
    return m_iRateFactor * std::lround(dPart * double(lFrames) / double(kShorter[m_Parameter.m_iRoomSize]));
}

void RoomSimulatorLoopsYS::SetRoom()
{
    long lStart = 0, lLoop = 0;
    for (TGroup& group : Groups()) {
        group.m_lShortest = LONG_MAX;
        group.m_lLongest = 0;
        for (int l = 0; l < 8; ++l, ++lLoop) {
            const long lEnd = lStart + NumFrames(lLoop);
            // A first loop of 4050 frames has its places at 0, 2769, 3645 and 4050. That leaves
            // 2769 frames for the delay, 876 for the second allpass and 405 for the first.
            const long alPlaces[] = { lStart, lEnd - NumFrames(lLoop, std::sqrt(0.1)), lEnd - NumFrames(lLoop, 0.1),
                                      lEnd };
            for (int i = 0; i < kNumPlaces; ++i)
                group.m_aalPlaces[i][l] = alPlaces[i];
            // The shortest delay limits the pieces in NextPiece; the longest tells it when no
            // delay of the group reaches back beyond the last reset.
            for (int i = kOut; i < kIn; ++i) {
                group.m_lShortest = std::min(group.m_lShortest, alPlaces[i + 1] - alPlaces[i]);
                group.m_lLongest = std::max(group.m_lLongest, alPlaces[i + 1] - alPlaces[i]);
            }
            lStart = lEnd;
        }
    }
    m_lRing = lStart + kMaxFrames; // the last loop writes a block before the first one has read
}

void RoomSimulatorLoopsYS::SetLoop(long lLoop)
{
    // The reverb time in steps of a twentieth of a decade. Longer loops need less gain per round.
    const RoomSimulator::Parameter& parameter = m_Parameter;
    const int iSize = parameter.m_iRoomSize;
    // 2.5 s gives lround(20 * log10(250)) = 48.
    const long lTime =
        std::clamp(std::lround(20.0f * std::log10(100.0f * parameter.m_fReverbTime)), 0L, 81L) - parameter.m_bFreeze;
    const double dFirst = double(NumFrames(0)), dLonger = double(NumFrames(lLoop)) - dFirst;
    // More steps mean less gain. A round at 44.1 kHz lasts almost 9 % longer, hence the 8. In room
    // size 4 at 48 kHz and 2.5 s, loop 0 of 64 gets 1061 - 480 - 60 = 521 steps, a gain of about
    // 0.81; loop 63, nearly twice as long, gets 59 steps more.
    const long lGain = 1061 - 10 * lTime + (m_fFs == 44100.0f * float(m_iRateFactor) ? 8 : 0) + kRoomOffsets[iSize] +
                       long(std::ceil(60.0 * dLonger / dFirst - 0.5));
    // Flush goes before freeze. Under either one the three bands have equal gains, so kHighs and
    // kLows become 0 and the filters drop out of the sum.
    const auto gain = [&](long lSteps) {
        return parameter.m_bFlush ? 0.0f : parameter.m_bFreeze ? 1.0f : RoundGain(lGain + lSteps);
    };
    // With a negative sign the lowest tones come back inverted after each round and cancel instead
    // of adding up.
    const float fSign = iSize > 3 && !parameter.m_bSubsonic ? -1.0f : 1.0f, fMids = gain(0);
    const float fDesignFs = 48000.0f * float(m_iRateFactor);
    const float fHighPole = PoleAt(parameter.m_fHighCrossover, fDesignFs),
                fLowPole = PoleAt(parameter.m_fLowCrossover, fDesignFs);
    const float fAllpass = AllpassGain(parameter.m_fDensity);

    std::array<float, kNumCoeffs> a;
    // Step 48 in room size 4 reads entry 48 - 26 = 22, which is -12.8 dB. RoundGain is called
    // directly here, so freeze and flush do not shut off the feeds.
    a[kInput] = GainFromDb(kInputGains[iSize][std::clamp(lTime - kFirstInputGains[iSize], 0L, 40L)]) * RoundGain(lGain);
    a[kMids] = fSign * fMids;
    // Only the difference from the mids: well above the crossover the high pass has a gain of 1,
    // and the sum becomes the gain of the highs.
    a[kHighs] = fSign * (gain(FactorSteps(parameter.m_fHighFactor)) - fMids);
    a[kHighPassIn] = 0.5f * (1.0f + fHighPole);
    a[kHighPassBack] = fHighPole;
    a[kLows] = fSign * (gain(FactorSteps(parameter.m_fLowFactor)) - fMids);
    a[kLowPassIn] = 0.5f * (1.0f - fLowPole);
    a[kLowPassBack] = fLowPole;
    a[kFirstAllpass] = fAllpass;
    // Limited by the gain of the mids, so that flush turns the second allpass into a plain delay.
    a[kSecondAllpass] = -std::min(fMids, fAllpass);

    TGroup& group = m_vGroups[lLoop / 8];
    for (size_t k = 0; k < kNumCoeffs; ++k)
        group.m_avTarget[k][lLoop % 8] = a[k];
}

void RoomSimulatorLoopsYS::Design(bool bNewRoom)
{
    for (long i = 0; i < m_Parameter.m_iLoops; ++i)
        SetLoop(i);
    // Starting from the current values lets a change in the middle of a glide go on without a
    // jump. The targets must be set before this.
    for (TGroup& group : Groups())
        for (size_t k = 0; k < kNumCoeffs; ++k)
            group.m_avStep[k] = (group.m_avTarget[k] - group.m_avCurrent[k]) / float(m_lGlide);
    m_lGlideLeft = m_lGlide;
    // With new places the old sound in the ring no longer fits the loops. Reset also ends the
    // glide just prepared and jumps to the targets.
    if (bNewRoom) {
        SetRoom();
        Reset();
    }
}

void RoomSimulatorLoopsYS::Reset()
{
    for (TGroup& group : m_vGroups) {
        group.m_avCurrent = group.m_avTarget;
        group.m_vHighPass = group.m_vLowPass = TFloat8{};
    }
    // The ring itself is not cleared. An age of 0 makes NextPiece hand out silence until a place
    // comes to sound written since.
    m_lGlideLeft = m_lNow = m_lAge = 0;
}

void RoomSimulatorLoopsYS::TickleMemory() const { TickleMemoryRange(m_Ring.data(), size_t(m_lRing) * sizeof(float)); }

RoomSimulatorLoopsYS::TPiece RoomSimulatorLoopsYS::NextPiece(const TGroup& group, long lDone, long lFrames)
{
    TPiece piece;
    // Frames are read before the piece writes them. With a delay of 7 frames, the eighth frame
    // would already need what the first one writes.
    piece.m_lFrames = std::min(lFrames - lDone, group.m_lShortest);
    const long lNow = m_lNow + lDone, lAge = m_lAge + lDone;
    const bool bYoung = lAge < group.m_lLongest;
    for (int i = 0; i < kNumPlaces; ++i)
        for (int l = 0; l < 8; ++l) {
            long lPlace = group.m_aalPlaces[i][l] + lNow;
            while (lPlace >= m_lRing)
                lPlace -= m_lRing;
            piece.m_lFrames = std::min(piece.m_lFrames, m_lRing - lPlace);
            piece.m_aapWrite[i][l] = m_Ring.data() + lPlace;
            // At kIn a loop only writes; what lies there is read as kOut of the next loop.
            if (i == kIn)
                continue;
            piece.m_aapRead[i][l] = piece.m_aapWrite[i][l];
            const long lDelay = group.m_aalPlaces[i + 1][l] - group.m_aalPlaces[i][l];
            // A delay of 68 frames at an age of 64 has 4 silent frames left. The piece ends there,
            // so each of its reads is either all silence or all sound.
            if (bYoung && lAge < lDelay) {
                piece.m_lFrames = std::min(piece.m_lFrames, lDelay - lAge);
                piece.m_aapRead[i][l] = m_Silence.data();
            }
        }
    return piece;
}

template <bool kGlides>
void RoomSimulatorLoopsYS::Filter(TGroup& group, long lFrames, const TFloat8* pvIn, TFloat8* pvInOut)
{
    std::array<TFloat8, kNumCoeffs> av = group.m_avCurrent;
    TFloat8 vHighPass = group.m_vHighPass, vLowPass = group.m_vLowPass;
    for (long i = 0; i < lFrames; ++i) {
        // The gains of the allpasses are left out, as RunAllpasses glides them itself.
        if (kGlides)
            for (size_t k = 0; k < kFirstAllpass; ++k)
                av[k] += group.m_avStep[k];
        const TFloat8 x = pvInOut[i];
        // Each filter remembers one value per lane, taken before its zero: the difference of two
        // successive values is the high pass, their sum the low pass.
        const TFloat8 vHigh = av[kHighPassIn] * x + av[kHighPassBack] * vHighPass,
                      vLow = av[kLowPassIn] * x + av[kLowPassBack] * vLowPass;
        pvInOut[i] =
            av[kInput] * pvIn[i] + av[kMids] * x + av[kHighs] * (vHigh - vHighPass) + av[kLows] * (vLow + vLowPass);
        vHighPass = vHigh;
        vLowPass = vLow;
    }
    group.m_vHighPass = vHighPass;
    group.m_vLowPass = vLowPass;
    if (kGlides)
        std::copy_n(av.begin(), size_t(kFirstAllpass), group.m_avCurrent.begin());
}

// Runs the allpasses of one loop. Both delays are at least as long as the piece.
void RoomSimulatorLoopsYS::RunAllpasses(const TGroup& group, const TPiece& piece, long lLane, const float* pIn,
                                        long lGliding)
{
    const float* const pFirstEnd = piece.m_aapRead[kFirstEnd][lLane];
    const float* const pSecondEnd = piece.m_aapRead[kSecondEnd][lLane];
    float* const pFirstIn = piece.m_aapWrite[kIn][lLane];
    float* const pSecondIn = piece.m_aapWrite[kFirstEnd][lLane];
    float* const pDelayIn = piece.m_aapWrite[kSecondEnd][lLane];
    // These copies glide; Process moves m_avCurrent on after all lanes have run.
    float fFirst = group.m_avCurrent[kFirstAllpass][lLane], fSecond = group.m_avCurrent[kSecondAllpass][lLane];
    // Takes its inputs by value, since the writes may go over the very frames that were read.
    const auto run = [&](auto in, auto first, auto second, auto put, long i) {
        const auto a = in - fFirst * first, b = first + fFirst * a;
        const auto c = b - fSecond * second;
        put(pFirstIn + i, a);
        put(pSecondIn + i, c);
        put(pDelayIn + i, second + fSecond * c);
    };
    const auto store = [](float* p, float f) { *p = f; };
    const auto one = [&](long i) { run(pIn[i], pFirstEnd[i], pSecondEnd[i], store, i); };
    long i = 0;
    for (; i < lGliding; ++i) {
        fFirst += group.m_avStep[kFirstAllpass][lLane];
        fSecond += group.m_avStep[kSecondAllpass][lLane];
        one(i);
    }
    // A piece of 8 frames or more implies delays of at least 8, so no vector reads a frame that it
    // writes itself.
    for (; i + 8 <= piece.m_lFrames; i += 8)
        run(Load8(pIn + i), Load8(pFirstEnd + i), Load8(pSecondEnd + i), Store8, i);
    for (; i < piece.m_lFrames; ++i)
        one(i);
}

void RoomSimulatorLoopsYS::Process(std::span<float* const> feeds, float* const* ppOut, long lFrames)
{
    // As the number of feeds divides 8, lane l gets the same feed in every group, and one copy
    // serves them all.
    TFloat8 avFeeds[kMaxFrames];
    for (size_t l = 0; l < 8; ++l)
        for (long i = 0; i < lFrames; ++i)
            avFeeds[i][l] = feeds[l % feeds.size()][i];

    // The last loop first: each writes where the one behind it has just read
    for (size_t g = Groups().size(); g-- > 0;) {
        TGroup& group = m_vGroups[g];
        // Each group glides over the same frames, so the shared count changes only after the last
        // group.
        long lGlideLeft = m_lGlideLeft;
        for (long lDone = 0; lDone < lFrames;) {
            TPiece piece = NextPiece(group, lDone, lFrames);
            if (lGlideLeft > 0)
                piece.m_lFrames = std::min(piece.m_lFrames, lGlideLeft);
            const long n = piece.m_lFrames;

            TFloat8 avLoops[kMaxFrames];
            // Whole vectors write up to 7 frames too many into ppOut; the next piece overwrites
            // them, or they fall into the padding.
            for (long i = 0; i < n; i += 8) {
                for (size_t l = 0; l < 8; ++l) {
                    avLoops[i + long(l)] = Load8(piece.m_aapRead[kOut][l] + i);
                    Store8(ppOut[8 * g + l] + lDone + i, avLoops[i + long(l)]);
                }
                // From eight frames of one loop in each vector to one frame of eight loops, as
                // Filter needs it.
                Transpose8(avLoops + i);
            }
            if (lGlideLeft > 0)
                Filter<true>(group, n, avFeeds + lDone, avLoops);
            else
                Filter<false>(group, n, avFeeds + lDone, avLoops);
            alignas(32) float aafIn[8][kMaxFrames];
            for (long i = 0; i < n; i += 8) {
                Transpose8(avLoops + i);
                for (size_t l = 0; l < 8; ++l)
                    Store8(aafIn[l] + i, avLoops[i + long(l)]);
            }
            for (long l = 0; l < 8; ++l)
                RunAllpasses(group, piece, l, aafIn[l], lGlideLeft > 0 ? n : 0);

            if (lGlideLeft > 0) {
                lGlideLeft -= n;
                for (size_t k = kFirstAllpass; k < kNumCoeffs; ++k)
                    group.m_avCurrent[k] += float(n) * group.m_avStep[k];
                // Sums of rounded steps miss the target slightly, so the last frame sets it
                // exactly.
                if (lGlideLeft == 0)
                    group.m_avCurrent = group.m_avTarget;
            }
            lDone += n;
        }
    }
    m_lGlideLeft = std::max(m_lGlideLeft - lFrames, 0L);
    m_lAge += lFrames;
    // One subtraction is enough, as the ring is longer than a block.
    if ((m_lNow += lFrames) >= m_lRing)
        m_lNow -= m_lRing;
}
}
