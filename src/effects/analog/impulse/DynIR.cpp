/*
 * Convolves a signal with responses that change from sample to sample, by adding a scaled copy of
 * two neighbouring responses to a running sum for each input sample. Process takes over a new set
 * if one is ready, makes room in the sums, lets Convolve add the block's samples, then copies the
 * finished frames out and mixes them to stereo. Files are read on the loader's thread, which
 * publishes sets through m_Sets and deletes those that come back. m_lRead, m_lSounding and m_lNext
 * carry the state from block to block; beyond the sounding frames the sums must be 0, because the
 * convolution only adds to them.
 */
#include "effects/analog/impulse/DynIR.h"
#include "framework/Interpolator.h"
#include "platform/Hardware.h"
#include "platform/Lanes.h"
#include "platform/VectorDSP.h"

inline namespace vxdsp {

// 1e-4 is -80 dB.
static constexpr float kInaudible = 1e-4f;

CDynIR::CDynIR(CProcData& procData, int iOutputs, bool bAdd, char const* pLoaderName)
    : CGen(procData), m_bAdd(bAdd), m_lMaxResponse(CResponseSet::MaxFrames(procData.m_fFs)),
      m_vOutputs(size_t(std::clamp(iOutputs, 1, 2))), m_StereoMixer(procData, 2, 20.0f, false),
      m_DirectionMixer(procData, 20.0f, false),
      m_Loader(pLoaderName ? pLoaderName : "CDynIR::LoadIR", [this] { Work(); })
{
    const size_t uFrames = size_t(procData.m_lMaxFrames);
    for (TOutput& output : m_vOutputs) {
        output.m_pBuffer = m_pDummyBuf;
        // The factor 4 makes moves in MakeRoom rare. If a block had 512 frames and response plus
        // margin 4608, the buffer would hold 20480 frames and m_lRead could reach 15360, which is
        // 30 blocks, before the sums have to move.
        output.m_Sums.Allocate(4 * (uFrames + size_t(m_lMaxResponse + CResponseSet::kMargin)));
        // Needed only for adding: the mixers work in place, which would destroy what the output
        // already holds.
        if (bAdd)
            output.m_Scratch.Allocate(uFrames);
    }
    SetInputInterleave(1);
}

void CDynIR::SetOutput(long lChannel, float* pBuffer)
{
    if (lChannel >= 0 && lChannel < long(m_vOutputs.size()))
        m_vOutputs[lChannel].m_pBuffer = Out(pBuffer);
}

void CDynIR::SetInputInterleave(int iStep)
{
    m_lInterleave = std::max(iStep, 1);
    m_pAddWide = HasWideLanes() ? WideAddResponse(m_lInterleave) : nullptr;
    // The share of the remaining distance that a glide covers per convolved sample. 2300 / 1000 is
    // about ln 10, so a tenth is left after 20 ms. At 48000 Hz this gives about 0.0024, and with
    // an interleave of 3 about 0.0072, as steps are then three times rarer.
    m_fSmoothing = 1.0f - std::exp(-2300.0f / (20.0f * m_pProcData.m_fFs / float(m_lInterleave)));
}

void CDynIR::SetMSBasisWidth(float fWidth)
{
    m_bWidthChanged |= m_fWidth != fWidth;
    m_fWidth = fWidth;
}

void CDynIR::Reset()
{
    m_Loader.WaitOffline();
    if (m_Sets.HasNew()) {
        m_Sets.TakeNew();
        m_Loader.Request(); // deletes the old one
        // The mixer settings depend on the set's stereo mode as well as on the width.
        m_bWidthChanged = true;
    }
    for (TOutput& output : m_vOutputs)
        output.m_Sums.Clear();
    m_lNext = m_lRead = m_lSounding = 0;
    m_StereoMixer.Reset();
    m_DirectionMixer.Reset();
    const CResponseSet* const pSet = m_Sets.Playing();
    // Level and offset start at their targets, so there is no fade after a plain Reset. TakeSet
    // sets the level back to 0 because it wants one.
    m_fPlayedLevel = pSet ? m_fLevel * pSet->m_fGain : 0.0f;
    m_fPlayedOffset = pSet ? AngleOffset(*pSet) : 0.0f;
}

// The loader's thread
void CDynIR::Work()
{
    m_Sets.DeleteReturned();
    if (m_bLoad.Take())
        LoadIRThread();
    if (m_bTickle.Take() && m_pNewest)
        m_pNewest->TickleMemory();
}

int CDynIR::AddIR(const CFileRef& file, float fLevel)
{
    // The loader reads this list too, and adding may move its elements. Entries are never removed,
    // so numbers stay valid. A file that is already there keeps its number and its first level.
    const std::lock_guard lock(m_SourceMutex);
    for (size_t i = 0; i < m_vSources.size(); ++i)
        if (m_vSources[i].m_File == file)
            return int(i);
    m_vSources.push_back({ file, fLevel });
    return int(m_vSources.size()) - 1;
}

void CDynIR::SelectIR(int iFile)
{
    if (m_iSource.Exchange(iFile) != iFile)
        TriggerLoadIR();
}

void CDynIR::LoadIRThread()
{
    TSource source;
    {
        const std::lock_guard lock(m_SourceMutex);
        // The initial -1 becomes a huge unsigned number, so the test below covers it too. In that
        // case nothing is published and the current set plays on.
        const size_t i = size_t(m_iSource.Get());
        if (i >= m_vSources.size())
            return;
        // Copied so that the lock is released before the file is read; AddIR would otherwise wait
        // for that.
        source = m_vSources[i];
    }
    std::unique_ptr<CResponseSet> pSet = CResponseSet::Load(source.m_File, m_pProcData.m_fFs);
    // A convolution sums more products per second of response at a higher rate, which this evens
    // out: at 88200 Hz the factor is 0.5.
    if (pSet)
        pSet->m_fGain = source.m_fLevel * 44100.0f / m_pProcData.m_fFs;
    Publish(std::move(pSet)); // a file that cannot be used is silent
}

// The newest set, once the one before has faded out
const CResponseSet* CDynIR::TakeSet()
{
    // While a new set waits, Convolve steers the level to 0 and the old set plays on. From level 1
    // down to 1e-4 takes four times 20 ms, about 80 ms, rounded up to a block. With nothing
    // playing, the new set is taken at once.
    if (!m_Sets.HasNew() || (m_Sets.Playing() && std::abs(m_fPlayedLevel) > kInaudible))
        return m_Sets.Playing();
    Reset();
    m_fPlayedLevel = 0.0f;
    return m_Sets.Playing();
}

float CDynIR::AngleOffset(const CResponseSet& set) const
{
    // Middle and side have to come from the same place on the cycle, or they could not be decoded
    // together.
    if (set.m_eStereoMode >= CResponseSet::kMidSide)
        return 0.0f;
    // Both outputs read the same channel of such a set, so only different places make them differ.
    // Width 0.5 puts them an eighth of a turn apart.
    return m_fAngleOffset + (set.NumChannels() == 1 ? 0.25f * m_fWidth : 0.0f);
}

void CDynIR::SetMixerLevels(const CResponseSet& set)
{
    m_bWidthChanged = false;
    if (set.m_eStereoMode >= CResponseSet::kMidSide) {
        m_DirectionMixer.SetInputMode(CMixWithDirection::eInputMode(set.m_eStereoMode));
        m_DirectionMixer.SetDirection(set.m_fDirection * std::clamp(m_fWidth, 0.0f, 1.0f));
        m_DirectionMixer.SetBasisWidth(m_fWidth);
        return;
    }
    // Narrow pairs lean on the left channel: two microphones that hear the same would comb-filter each other
    static constexpr float kWidths[5] = { 0.0f, 0.25f, 0.5f, 0.75f, 1.0f };
    // One column per width. At 0 only the first row is heard, at 3 dB in the centre; from 0.5 on
    // both have 0 dB and only the pans move apart, from 50 to 100.
    static constexpr float kLevels[2][5] = { { 3.0f, 1.5f, 0.0f, 0.0f, 0.0f }, { -100.0f, -3.0f, 0.0f, 0.0f, 0.0f } };
    static constexpr float kPans[2][5] = { { 0, -15, -50, -75, -100 }, { 40, 50, 50, 75, 100 } };
    // Exchanges the rows and mirrors the pans, so that channel 1 dominates when narrow. At width
    // 0.25 channel 0 then gets -3 dB at -50 and channel 1 gets 1.5 dB at 15. At full width the
    // result is the same as without it.
    const bool bSwap = set.m_eStereoMode == CResponseSet::kRightLeft;
    for (int c = 0; c < 2; ++c) {
        const float fPan = CInterpolator::GetInterpolatedValue(kWidths, kPans[c ^ bSwap], 5, m_fWidth);
        m_StereoMixer.SetLeveldBForChannel(
            c, CInterpolator::GetInterpolatedValue(kWidths, kLevels[c ^ bSwap], 5, m_fWidth));
        m_StereoMixer.SetPanForChannel(c, bSwap ? -fPan : fPan);
    }
}

void CDynIR::IRForChannelAndIdx(const CResponseSet& set, const float* pPlaces, TBlends& blends, long lCount) const
{
    const int iResponses = int(set.NumResponses());
    for (long k = 0; k < lCount; ++k) {
        // Places are not negative, so the cast rounds down. With 8 responses, place 7.25 blends
        // response 7 with response 0 at a share of 0.25, as the cycle closes. A single response is
        // blended with itself.
        const int i = int(pPlaces[k]);
        blends.m_aiFrom[k] = i;
        blends.m_aiTo[k] = i + 1 < iResponses ? i + 1 : 0;
        blends.m_afShares[k] = pPlaces[k] - float(i);
    }
}

// The sums lie in one buffer; they are moved to its start when its end is reached
void CDynIR::MakeRoom(long lFrames)
{
    // Reckons with the longest response and not the current one, so Convolve needs no check of its
    // own.
    const long lNeeded = m_lRead + lFrames + m_lMaxResponse + CResponseSet::kMargin;
    if (lNeeded <= long(m_vOutputs[0].m_Sums.size()))
        return;
    for (TOutput& output : m_vOutputs) {
        float* const p = output.m_Sums.data();
        std::copy_n(p + m_lRead, m_lSounding, p);
        // Clears what the move left behind. With m_lRead 1000 and 300 sounding frames, 0 to 299
        // now hold the sums and 300 to 1299 become 0.
        std::fill(p + m_lSounding, p + m_lRead + m_lSounding, 0.0f);
    }
    m_lRead = 0;
}

// The frame at which the responses to samples that lie lStep frames apart are over, rounded up for loops
static long EndOfRun(long lCount, long lStep, long lFrames) { return (lFrames + (lCount - 1) * lStep + 15) & ~15L; }

// Adds the responses to several samples, which lie lStep frames apart and blend the same two responses. The levels of
// four samples stay in registers, so that each eight values cost one memory access.
static void AddResponses(float* pSums, const float* pFrom, const float* pTo, const float* pFromLevels,
                         const float* pToLevels, long lCount, long lStep, long lFrames)
{
    constexpr long kTogether = 4;
    const long lEnd = EndOfRun(lCount, lStep, lFrames);
    for (long lFirst = 0; lFirst < lCount; lFirst += kTogether) {
        TFloat8 avFrom[kTogether], avTo[kTogether];
        long alLate[kTogether];
        for (long k = 0; k < kTogether; ++k) {
            // An incomplete group repeats the last sample at level 0, so that no read goes further
            // than the real ones. With six samples the second group uses samples 4, 5, 5, 5 and
            // the last two add nothing.
            const long j = std::min(lFirst + k, lCount - 1);
            const bool bThere = j == lFirst + k;
            avFrom[k] = Splat8(bThere ? pFromLevels[j] : 0.0f);
            avTo[k] = Splat8(bThere ? pToLevels[j] : 0.0f);
            alLate[k] = j * lStep;
        }
        for (long t = 0; t < lEnd; t += 8) {
            TFloat8 vFrom = Load8(pSums + t), vTo = {};
            for (long k = 0; k < kTogether; ++k) {
                // Reads up to (lCount - 1) * lStep values ahead of the response and, through the
                // rounding, some beyond its end. The surroundings of a response must therefore be
                // readable and 0.
                vFrom += avFrom[k] * Load8(pFrom + t - alLate[k]);
                vTo += avTo[k] * Load8(pTo + t - alLate[k]);
            }
            Store8(pSums + t, vFrom + vTo);
        }
    }
}

// Adds one response to eight samples, which lie STEP frames apart, and up to eight more. These need the values that the
// first eight have read STEP vectors before, so each value that is read serves both.
template <long STEP>
static void AddToTwice8(float* pSums, const float* pResponse, const float* pLevels, long lCount, long lFrames)
{
    // Expects 9 to 16 samples and 16 levels, with zeros for those that are missing.
    const long lEnd = EndOfRun(8, STEP, lFrames), lSecondEnd = EndOfRun(lCount - 8, STEP, lFrames);
    for (long lFirst = 0; lFirst < 8; lFirst += 4) {
        TFloat8 avFirst[4], avSecond[4], avLater[STEP] = {}; // sums of the second eight
        for (long k = 0; k < 4; ++k) {
            avFirst[k] = Splat8(pLevels[lFirst + k]);
            avSecond[k] = Splat8(pLevels[lFirst + k + 8]);
        }
        const auto add = [&](long t, long i) {
            TFloat8 v = Load8(pSums + t) + avLater[i], vLater = {};
            for (long k = 0; k < 4; ++k) {
                // Volatile, or the compiler reads it anew for each use
                const TFloat8 vResponse =
                    *reinterpret_cast<const volatile TFloat8U*>(pResponse + t - (lFirst + k) * STEP);
                v += avFirst[k] * vResponse;
                vLater += avSecond[k] * vResponse;
            }
            Store8(pSums + t, v);
            // Slot i is used again 8 * STEP frames later, which is just how much later sample k +
            // 8 is than sample k. After the second eight have ended it must be 0, or stale values
            // would be added.
            avLater[i] = t < lSecondEnd ? vLater : TFloat8{};
        };
        long t = 0;
        for (; t + 8 * STEP <= lEnd; t += 8 * STEP)
            for (long i = 0; i < STEP; ++i)
                add(t + 8 * i, i);
        // Finishes the incomplete round and empties the slots. With STEP 3 and lEnd 64, whole
        // rounds stop at 48; vectors 48 and 56 are still added and their slots go to 72 and 80,
        // while the third slot, left from the round before, goes to 64.
        for (long i = 0; i < STEP; ++i) {
            const bool bLeft = t + 8 * i < lEnd;
            if (bLeft)
                add(t + 8 * i, i);
            float* const p = pSums + t + 8 * (bLeft ? i + STEP : i);
            Store8(p, Load8(p) + avLater[i]);
        }
    }
}

void CDynIR::ConvolveOutputs(const CResponseSet& set, int iOutput, int iEnd, long lFirst, const float* pLevels,
                             const float* pPlaces, long lCount)
{
    constexpr long kRun = 8;
    const auto addToTwice8 = m_lInterleave == 1 ? AddToTwice8<1> : m_lInterleave == 3 ? AddToTwice8<3> : nullptr;
    // Without a special routine the run is limited so that its last sample starts at most kMargin
    // - 16 frames after the first; with up to 15 frames of rounding, reads stay inside the margin.
    const long lRun = m_pAddWide    ? kChunk
                      : addToTwice8 ? 2 * kRun
                                    : std::clamp((CResponseSet::kMargin - 16) / m_lInterleave + 1, 1L, kRun);
    const long lFrames = std::min(set.NumAudibleFrames(), m_lMaxResponse);
    TBlends blends;
    IRForChannelAndIdx(set, pPlaces, blends, lCount);
    float aFrom[kChunk], aTo[kChunk];
    for (long i = 0, n; i < lCount; i += n) {
        const int iFrom = blends.m_aiFrom[i], iTo = blends.m_aiTo[i];
        const long lMost = std::min(lCount - i, lRun);
        // A run ends where the pair of responses changes: places 2.9 and 2.95 share one, 3.0
        // starts the next.
        for (n = 1; n < lMost && blends.m_aiFrom[i + n] == iFrom && blends.m_aiTo[i + n] == iTo;)
            ++n;
        // Silent input costs nothing and doesn't extend m_lSounding, so Process can come to rest.
        if (std::all_of(pLevels + i, pLevels + i + n, [](float f) { return f == 0.0f; }))
            continue;
        for (long k = 0; k < n; ++k) {
            // Level 0.8 with a share of 0.25 gives 0.2 to the second response and 0.6 to the
            // first.
            aTo[k] = pLevels[i + k] * blends.m_afShares[i + k];
            aFrom[k] = pLevels[i + k] - aTo[k];
        }
        const auto add = m_pAddWide ? m_pAddWide : n > kRun ? addToTwice8 : nullptr;
        // The special routines read levels in full groups: 13 samples get 3 zeros in either case.
        const long lZeros = add ? (m_pAddWide ? (n + 7) & ~7L : 2 * kRun) - n : 0;
        std::fill_n(aFrom + n, lZeros, 0.0f);
        std::fill_n(aTo + n, lZeros, 0.0f);
        for (int c = iOutput; c < iEnd; ++c) {
            float* const pSums = m_vOutputs[c].m_Sums.data() + m_lRead + lFirst + i * m_lInterleave;
            const float *const pFrom = set.Response(c % set.NumChannels(), iFrom), *const pTo = set.Response(
                                                                                       c % set.NumChannels(), iTo);
            if (add) {
                add(pSums, pFrom, aFrom, n, lFrames);
                add(pSums, pTo, aTo, n, lFrames);
            } else {
                AddResponses(pSums, pFrom, pTo, aFrom, aTo, n, m_lInterleave, lFrames);
            }
        }
        // Must not be too low: MakeRoom moves only these frames, and Process stops when none are
        // left.
        m_lSounding = std::max(m_lSounding, lFirst + (i + n) * m_lInterleave + lFrames + CResponseSet::kMargin - 16);
    }
}

void CDynIR::Convolve(const CResponseSet& set, long lFrames)
{
    const float fLevel = m_Sets.HasNew() ? 0.0f : m_fLevel * set.m_fGain, fOffset = AngleOffset(set),
                fResponses = float(set.NumResponses()), fSmoothing = m_fSmoothing;
    const int iOutputs = int(m_vOutputs.size());
    float aLevels[kChunk], aPlaces[kChunk], aSecondPlaces[kChunk];
    const auto place = [=](float fTurns) {
        // Keeps the fraction of a turn, so any number of turns is valid: with 8 responses, 1.25
        // gives place 2 and -0.25 gives 6. A tiny negative value can round up to a full turn,
        // which the next line turns into 0.
        const float f = (fTurns - std::floor(fTurns)) * fResponses;
        return f >= 0.0f && f < fResponses ? f : 0.0f; // also for NaN
    };
    const auto next = [=](float f, float fTo) { return f + fSmoothing * (fTo - f); };
    while (m_lNext < lFrames) {
        // Rounds up, as a sample at the last frame still counts. With an interleave of 3 and 64
        // frames, 22 samples bring m_lNext to 66, and the next block starts at frame 2.
        const long lFirst = m_lNext, n = std::min((lFrames - lFirst + m_lInterleave - 1) / m_lInterleave, kChunk);
        const float *const pIn = m_pInput + lFirst, *const pTurns = m_pModulation + lFirst;
        float fPlayed = m_fPlayedLevel;
        // Near its target the step gets too small to change the float; the level is then constant
        // for the whole chunk.
        const bool bSteady = next(fPlayed, fLevel) == fPlayed;
        for (long i = 0; i < n; ++i) {
            fPlayed = bSteady ? fPlayed : next(fPlayed, fLevel);
            const float fIn = pIn[i * m_lInterleave];
            // A NaN or infinity would spoil the sums for the length of a response.
            aLevels[i] = std::isfinite(fIn) ? fPlayed * fIn : 0.0f;
            aPlaces[i] = place(pTurns[i * m_lInterleave]);
        }
        m_fPlayedLevel = fPlayed;
        // The played offset has to be 0 too, or the second output would jump while it still glides
        // back.
        const bool bTogether = iOutputs == 1 || (fOffset == 0.0f && m_fPlayedOffset == 0.0f);
        ConvolveOutputs(set, 0, bTogether ? iOutputs : 1, lFirst, aLevels, aPlaces, n);
        if (!bTogether) {
            for (long i = 0; i < n; ++i) {
                m_fPlayedOffset = next(m_fPlayedOffset, fOffset);
                aSecondPlaces[i] = place(pTurns[i * m_lInterleave] + m_fPlayedOffset);
            }
            ConvolveOutputs(set, 1, 2, lFirst, aLevels, aSecondPlaces, n);
        }
        m_lNext += n * m_lInterleave;
    }
    m_lNext -= lFrames;
}

void CDynIR::Process()
{
    const long lFrames = long(m_pProcData.m_lFrames);
    m_Loader.WaitOffline();
    const CResponseSet* const pSet = TakeSet();
    if (pSet) {
        if (m_bWidthChanged)
            SetMixerLevels(*pSet);
        MakeRoom(lFrames);
        Convolve(*pSet, lFrames);
    }
    // Nothing is left to play. When adding, the outputs stay as they are.
    if (m_lSounding == 0) {
        for (TOutput& output : m_vOutputs)
            if (!m_bAdd)
                Vec::Clear(output.m_pBuffer, Vec::TLen(lFrames));
        return;
    }

    float* apSounds[2] = {};
    for (size_t c = 0; c < m_vOutputs.size(); ++c) {
        apSounds[c] = m_bAdd ? m_vOutputs[c].m_Scratch.data() : m_vOutputs[c].m_pBuffer;
        std::copy_n(m_vOutputs[c].m_Sums.data() + m_lRead, lFrames, apSounds[c]);
    }
    m_lRead += lFrames;
    m_lSounding = std::max(m_lSounding - lFrames, 0L);
    if (m_vOutputs.size() == 2) {
        // pSet is not null here: only Convolve raises m_lSounding, and Reset, which changes the
        // set, makes it 0. A single output skips the mixers and plays the set's first channel.
        CMixNtoM* const pMixer =
            pSet->m_eStereoMode >= CResponseSet::kMidSide ? static_cast<CMixNtoM*>(&m_DirectionMixer) : &m_StereoMixer;
        pMixer->SetInputBuffers(apSounds);
        pMixer->SetOutputBuffers(apSounds);
        pMixer->Process();
    }
    for (size_t c = 0; m_bAdd && c < m_vOutputs.size(); ++c)
        Vec::Add(apSounds[c], m_vOutputs[c].m_pBuffer, m_vOutputs[c].m_pBuffer, Vec::TLen(lFrames));
}
}
