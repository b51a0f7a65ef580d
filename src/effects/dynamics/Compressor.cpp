/*
 * Turns incoming audio into compressed audio, with linked channels sharing one gain. Setters may
 * run on other threads: plain settings go into shared values, while links and thresholds are
 * compiled into a TLinks snapshot that the audio thread fetches once per block. OnProcess first
 * carries gains over changes of group or circuit model, then lets each group's leader build a
 * common key and compute the gains in Detect, and finally multiplies them into every member in
 * Apply. What a channel remembers of the last block (leader, heard gain, auto gain) makes these
 * changes continue without a jump.
 */
#include "effects/dynamics/Compressor.h"
#include "dsp/FastMath.h"
#include "dsp/Units.h"
#include "dsp/blocks/dynamics/DownwardCompressor.h"
#include "effects/dynamics/CompressorDBX.h"
#include "effects/dynamics/FeedbackCompressor.h"
#include "effects/dynamics/TableCompressor.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>
#include <stdexcept>
#include <utility>

inline namespace vxdsp {

using Param = CCompressorBase;

// The initialisers run before the checks in the body, so they clamp a negative block size
// themselves: the buffers get 0 frames and m_ProcData 1, and the exception follows.
CCompressor::CCompressor(float fFs, long lSideChains, long lChannels, CBasicFXHost* pHost, long lMaxFrames,
                         bool bFixedKnee)
    : CBasicFX(fFs, lChannels, lChannels, pHost, lMaxFrames), m_ProcData(std::max(lMaxFrames, 1L), fFs, 1L),
      m_lNumSideChains(lSideChains), m_vChannels(size_t(lChannels)), m_vLinkTable(size_t(lChannels * lChannels)),
      m_vLinkModes(size_t(lChannels), TShared<signed char>(kLinkMaximum)), m_Dry(size_t(std::max(lMaxFrames, 0L))),
      m_Work(m_Dry.size())
{
    if (lMaxFrames < 1)
        throw std::logic_error("CCompressor: buffer size is zero?");
    // TLinks has fixed arrays of kMaxChannels entries and keeps channel numbers in signed chars,
    // so more channels would not fit.
    if (lChannels > kMaxChannels)
        throw std::logic_error("CCompressor: too many channels");
    m_lNumKeys = lSideChains;
    for (TChannel& channel : m_vChannels) {
        channel.m_Detector.Allocate(m_Dry.size());
        channel.m_Main.Allocate(m_Dry.size());
        channel.m_Gains.Allocate(m_Dry.size());
        // The filter writes into the channel's detector buffer. For a leader the same buffer then
        // becomes the group's key, in place.
        channel.m_pFilter = std::make_unique<CBiquadChain>(1, 1, m_ProcData, true, false);
        channel.m_pFilter->SetOutput(0, channel.m_Detector.data());
        // NaN marks a parameter as never set; Wake skips it, and the model keeps its own default.
        channel.m_afParams.fill(NAN);
        for (CGlide* p : { &channel.m_Wet, &channel.m_Dry, &channel.m_Bypassed, &channel.m_Listening })
            p->SetLength(CGlide::Frames(10.0f, fFs));
        auto& a = channel.m_apModels;
        a[eLP] = std::make_unique<CCompressorLP>(m_ProcData);
        a[eClassA1] = std::make_unique<CCompressorClassA>(m_ProcData, 1);
        a[eClassA0] = std::make_unique<CCompressorClassA>(m_ProcData, 0);
        a[eClassA2] = std::make_unique<CCompressorClassA>(m_ProcData, 2);
        a[eSSL] = std::make_unique<CCompressorSSL>(m_ProcData);
        a[eFET] = std::make_unique<CCompressorFET>(m_ProcData);
        a[eOpto] = std::make_unique<CCompressorOpto>(m_ProcData);
        a[eDownward] = std::make_unique<CDownwardCompressor>(m_ProcData);
        a[eDBX] = std::make_unique<CCompressorDBX>(m_ProcData, bFixedKnee);
        // All models of a channel share one detector buffer and one gain buffer, so a change of
        // type needs no rewiring. This holds because only the running type is processed.
        for (auto& pModel : a) {
            pModel->SetSCInput(channel.m_Detector.data());
            pModel->SetGRBuffer(channel.m_Gains.data());
        }
    }
    // OnProcess reads the snapshot unconditionally, so one has to exist before the first block.
    CompileLinkage();
}

template <class F> void CCompressor::ForChannels(long lChannel, F&& change)
{
    // -1 runs over all channels, another number over that one alone. Out of range the loop is
    // empty: with two channels, 5 gives the range 5 to 2, and -2 gives 0 to -1.
    for (long c = std::max(lChannel, 0L), lEnd = lChannel == -1 ? m_lNumOutputs : std::min(lChannel + 1, m_lNumOutputs);
         c < lEnd; ++c)
        change(m_vChannels[c], c);
}

void CCompressor::SetType(long lChannel, eCompType eType)
{
    if (lChannel < -1 || !m_lNumOutputs || eType < 0 || eType >= eNumTypes)
        return;
    // The model needs its parameters before m_iType changes, because the audio thread may pick up
    // the new type in its next block.
    Wake(eType);
    if (lChannel == -1)
        m_iGlobalType = eType;
    // A channel number past the end acts on the last channel; -1 passes through min unchanged, as
    // there is at least one channel here.
    ForChannels(std::min(lChannel, m_lNumOutputs - 1), [=](TChannel& channel, long) { channel.m_iType = eType; });
}

// Some models take long to compute a new parameter, so a model gets its parameters only when it is chosen for the first
// time. The auto gain comes last because it is computed from the others.
void CCompressor::Wake(eCompType eType)
{
    // fetch_or returns the mask from before, so only the first caller goes on. The bit is set
    // before the stored values are read: a parameter arriving meanwhile is either already stored
    // and found below, or its sender sees the bit and tells the model itself.
    if (m_uAwake.fetch_or(1u << eType, std::memory_order_acq_rel) >> eType & 1)
        return;
    for (TChannel& channel : m_vChannels) {
        const auto tell = [&](long lIndex) {
            TShared<float> const& fParam = channel.m_afParams[lIndex];
            // A stored NaN fails f == f and ends the loop at once. fTold starts as NaN, which
            // differs from every number, so a real value is told at least once.
            for (float f = fParam, fTold = NAN; f == f && f != fTold; f = fParam) { // again if it has changed meanwhile
                channel.m_apModels[eType]->Coefficients(lIndex, f);
                fTold = f;
            }
        };
        for (long i = 0; i < long(channel.m_afParams.size()); ++i)
            if (i != Param::kAutoGainPointDb)
                tell(i);
        tell(Param::kAutoGainPointDb);
    }
}

void CCompressor::CoefficientsForAll(long lChannel, long lIndex, float fValue)
{
    TChannel& channel = m_vChannels[lChannel];
    // With a type set for all channels, the value goes to that model alone and m_afParams stays as
    // it was.
    if (const int iType = m_iGlobalType; iType >= 0) {
        channel.m_apModels[iType]->Coefficients(lIndex, fValue);
        return;
    }
    // Store first, read the mask afterwards: in the other order, Wake could read the old value
    // while this call still takes the model for asleep, and the change would be lost. Indices from
    // kMixPercent on have no slot.
    if (lIndex >= 0 && lIndex < long(channel.m_afParams.size()))
        channel.m_afParams[lIndex] = fValue;
    // A model that is chosen for the first time later gets the stored value
    const unsigned uAwake = m_uAwake.fetch_add(0, std::memory_order_acq_rel);
    for (size_t i = 0; i < eNumTypes; ++i)
        if (uAwake >> i & 1)
            channel.m_apModels[i]->Coefficients(lIndex, fValue);
}

long CCompressor::Coefficients(long lChannel, long lIndex, float fValue)
{
    ForChannels(lChannel, [=, this](TChannel& channel, long c) {
        CBiquadChain& filter = *channel.m_pFilter;
        switch (lIndex) {
        case 0: break;
        case kBypass: channel.m_bBypass = fValue >= 1.0f; break;
        // The channel's own threshold is only noted here. The models get the group's mean, which
        // CalcThresholds works out below.
        case Param::kThresholdDb: channel.m_fThresholdDb = fValue; break;
        case kFilterState: channel.m_lFilterState = long(fValue); break;
        case kFilterType: filter.SetType(0, 0, long(fValue), true); break;
        // Frequency and Q become targets of the glide and reach the filter in FilterKey, block by
        // block; type and gain go to the filter directly.
        case kFilterFrequency: channel.m_FilterGlide.SetFreq(fValue); break;
        case kFilterQ: channel.m_FilterGlide.SetQ(fValue); break;
        // Gains within 0.001 dB of zero become exactly 0.
        case kFilterGainDb: filter.SetGaindB(0, 0, std::abs(fValue) < 0.001f ? 0.0f : fValue, true); break;
        case kStaticDistortion: channel.m_fStaticDistortion = fValue; break;
        case kDynamicDistortion: channel.m_fDynamicDistortion = fValue; break;
        case kOutputGainDb: channel.m_fOutputGain = GainFromDb(fValue); break;
        case kMixPercent: channel.m_fMix = 0.01f * fValue; break;
        default: CoefficientsForAll(c, lIndex, fValue); break;
        }
    });
    // Once, after all channels have their new value, since a group's mean depends on several of
    // them. Linked channels at -20 and -30 dB both give their models -25 dB.
    if (lIndex == Param::kThresholdDb)
        CalcThresholds();
    return 0;
}

void CCompressor::SetLinkTable(long a, long b, signed char cValue, bool bCompile)
{
    if (a < 0 || b < 0 || a >= m_lNumOutputs || b >= m_lNumOutputs)
        return;
    // Both halves of the square table are written, because MakeLinks looks up only the row of the
    // channel that is already a member.
    m_vLinkTable[a * m_lNumOutputs + b] = cValue;
    m_vLinkTable[b * m_lNumOutputs + a] = cValue;
    if (bCompile)
        CompileLinkage();
}

void CCompressor::ClearAllLinks()
{
    // Only the table changes; the groups stay as they are until the linkage is compiled again.
    for (auto& cLink : m_vLinkTable)
        cLink = 0;
}

void CCompressor::SetLinkMode(long lChannel, signed char cMode)
{
    if (cMode != kLinkMaximum && cMode != kLinkMean)
        return;
    // Each channel keeps a mode, but Detect uses only the leader's.
    ForChannels(lChannel, [=, this](TChannel&, long c) { m_vLinkModes[c] = cMode; });
    CompileLinkage();
}

// Channels that are linked, directly or through others, form a group, led by its first channel. The group's threshold
// is the mean of its channels' thresholds in dB.
CCompressor::TLinks CCompressor::MakeLinks() const
{
    TLinks links{};
    links.m_acLeader.fill(-1);
    for (long lLeader = 0; lLeader < m_lNumOutputs; ++lLeader) {
        // The channel already belongs to an earlier leader's group. So a leader is the lowest
        // channel of its group, and loops over members can start at it.
        if (links.m_acLeader[lLeader] >= 0)
            continue;
        std::array<signed char, kMaxChannels> aMembers;
        long lMembers = 0;
        const auto join = [&](long c) {
            links.m_acLeader[c] = static_cast<signed char>(lLeader);
            aMembers[lMembers++] = static_cast<signed char>(c);
        };
        join(lLeader);
        // The member list grows while it is walked, which finds indirect links: with 0-2 and 2-1
        // linked, 0 brings in 2, then 2 brings in 1. Channels below the leader all have a group by
        // now and needn't be tried.
        for (long i = 0; i < lMembers; ++i)
            for (long c = lLeader; c < m_lNumOutputs; ++c)
                if (links.m_acLeader[c] < 0 && m_vLinkTable[aMembers[size_t(i)] * m_lNumOutputs + c])
                    join(c);
        float fSum = 0.0f;
        for (long i = 0; i < lMembers; ++i)
            fSum += m_vChannels[aMembers[size_t(i)]].m_fThresholdDb;
        // Still in dB here; CalcThresholds sends this value to the models before it turns it into
        // a factor.
        for (long i = 0; i < lMembers; ++i)
            links.m_afGroup[aMembers[size_t(i)]] = fSum / float(lMembers);
    }
    return links;
}

void CCompressor::CalcThresholds()
{
    m_Links.Update([this] {
        TLinks links = MakeLinks();
        // Followers' models get the group's threshold too, so that they are ready when they have
        // to make a gain themselves.
        for (long c = 0; c < m_lNumOutputs; ++c)
            CoefficientsForAll(c, Param::kThresholdDb, links.m_afGroup[c]);
        for (size_t c = 0; c < m_vChannels.size(); ++c) {
            links.m_acMode[c] = m_vLinkModes[c];
            // Kept as the reciprocal, so that Detect can multiply: -20 dB is stored as 10, and a
            // key peak of 0.1 comes out as 1, just at the threshold.
            links.m_afThreshold[c] = GainFromDb(-m_vChannels[c].m_fThresholdDb);
            links.m_afGroup[c] = GainFromDb(-links.m_afGroup[c]);
        }
        return links;
    });
}

// 20 log10(f) written with a base 2 logarithm: 0.5 gives about -6.02 dB. The floor of -400 dB is
// the value at 1e-20 and keeps zero away from the logarithm.
float CCompressor::TodB(float f) { return f > 1e-20f ? 6.0206003f * ExactLog2(f) : -400.0f; }

// Reading also clears the peak, so two readers of one meter would each get only a part of the
// measurement.
float CCompressor::TPeak::Take() { return TodB(m_fPeak.Exchange(0.0f)); }

float CCompressor::GetSCAction(long lChannel)
{
    if (lChannel == m_lNumOutputs) {
        for (TChannel& channel : m_vChannels)
            channel.m_fKeyPeak = 0.0f;
        return -1.0f;
    }
    const TLinks links = MakeLinks();
    // The start for the largest is the smallest positive normal float, not a negative one, which
    // suffices for peaks that are never negative. It also keeps the division defined in silence:
    // all peaks 0 give 0 / min = 0.
    float fSmallest = std::numeric_limits<float>::max(), fLargest = std::numeric_limits<float>::min();
    for (size_t c = 0; c < m_vChannels.size(); ++c)
        if (links.m_acLeader[c] == links.m_acLeader[lChannel]) {
            fSmallest = std::min(fSmallest, m_vChannels[c].m_fKeyPeak.Get());
            fLargest = std::max(fLargest, m_vChannels[c].m_fKeyPeak.Get());
        }
    // Places the channel between the quietest and the loudest key of its group: with peaks of 0.5,
    // 1 and 2 the middle one gets 0.5 / 1.5, about 0.33. Equal peaks, as for an unlinked channel
    // with a signal, give 1.
    return fSmallest == fLargest ? 1.0f : (m_vChannels[lChannel].m_fKeyPeak - fSmallest) / (fLargest - fSmallest);
}

void CCompressor::ResetDisplays()
{
    for (TChannel& channel : m_vChannels) {
        channel.m_FilterGlide.Reset(); // the filter starts again, too
        // TakeOverGains then sees no change of type and carries no gain over from a model that ran
        // before.
        channel.m_iRunningType = channel.m_iType;
        channel.m_fKeyPeak = channel.m_Input.m_fPeak = channel.m_Output.m_fPeak = channel.m_Key.m_fPeak = 0.0f;
    }
}

void CCompressor::Reset()
{
    for (TChannel& channel : m_vChannels) {
        for (auto& pModel : channel.m_apModels)
            pModel->Reset();
        channel.m_AutoGain = {};
        // -1 means that there was no block yet, so nothing is continued, faded or smoothed from
        // before the reset.
        channel.m_lHeard = channel.m_lLeader = -1;
        // The shares jump to their targets instead of gliding there. Wet and dry add up to the
        // output gain: a mix of 0.25 and a gain of 2 give 0.5 and 1.5.
        channel.m_Wet.JumpTo(channel.m_fMix * channel.m_fOutputGain);
        channel.m_Dry.JumpTo((1.0f - channel.m_fMix) * channel.m_fOutputGain);
        channel.m_Bypassed.JumpTo(channel.m_bBypass);
        channel.m_Listening.JumpTo(channel.m_lFilterState == kFilterListen);
    }
    ResetDisplays();
}

// A channel that has left a group and makes its own gain again goes on from the group's gain
void CCompressor::LeaveGroups(TLinks const& links)
{
    for (size_t c = 0; c < m_vChannels.size(); ++c) {
        TChannel& channel = m_vChannels[c];
        // Only channels that lead themselves now but followed another one in the last block.
        if (links.m_acLeader[c] != long(c) || channel.m_lLeader < 0 || channel.m_lLeader == long(c))
            continue;
        TChannel const& old = m_vChannels[channel.m_lLeader];
        CCompressorBase& model = *channel.m_apModels[channel.m_iRunningType];
        const float fAutoGain = model.GetAutoGain();
        // Dividing by the own auto gain keeps the product of reduction and auto gain: 0.5 with a
        // heard auto gain of 2 becomes 0.25 if the own auto gain is 4, and both products are 1.
        model.SetCurrentAttenuation(old.m_apModels[old.m_iRunningType]->GetCurrentAttenuation() *
                                        model.GetHeardAutoGain() / fAutoGain,
                                    fAutoGain, model.GetHeardMakeUp());
    }
}

// A newly chosen model goes on from the loudness of the one before
void CCompressor::TakeOverGains(TLinks const& links)
{
    for (size_t c = 0; c < m_vChannels.size(); ++c) {
        TChannel& leader = m_vChannels[c];
        const int iType = leader.m_iType;
        if (iType == leader.m_iRunningType)
            continue;
        const auto uOld = size_t(leader.m_iRunningType), uNew = size_t(iType);
        const float fAutoGain = leader.m_apModels[uNew]->GetAutoGain();
        const float fGain =
            leader.m_apModels[uOld]->GetCurrentAttenuation() * leader.m_apModels[uOld]->GetHeardAutoGain() / fAutoGain;
        // Followers note their new type as well, but the gain is handed over only in groups whose
        // leader changed, as the leader's type decides which models are used.
        leader.m_iRunningType = iType;
        // Marks the auto gain as unknown, so that FollowAutoGain doesn't correct the gain a second
        // time for this change.
        leader.m_AutoGain = {};
        if (links.m_acLeader[c] == long(c))
            for (size_t j = c; j < m_vChannels.size(); ++j)
                if (links.m_acLeader[j] == long(c)) {
                    CCompressorBase const& old = *m_vChannels[j].m_apModels[uOld];
                    CCompressorBase& model = *m_vChannels[j].m_apModels[uNew];
                    const bool bJoins = j != c && m_vChannels[j].m_lLeader != long(c); // it had another gain before
                    // Every member needs this, not just the leader, because Apply uses each
                    // channel's own model of the leader's type for its make-up.
                    model.GoOnFrom(old);
                    model.SetCurrentAttenuation(fGain, bJoins ? old.GetHeardAutoGain() : fAutoGain,
                                                old.GetHeardMakeUp());
                }
    }
}

// A lower threshold raises the auto gain at once, but the reduction follows only with the attack: a burst. So the
// running gain takes back what the new curve adds to the auto gain, and the loudness goes on from where it was.
// Switching the auto gain, or choosing another level for it, is meant to change the loudness: then only the curve's
// part is taken back.
void CCompressor::FollowAutoGain(TLinks const& links, long lLeader)
{
    TChannel& leader = m_vChannels[lLeader];
    const auto uType = size_t(leader.m_iRunningType);
    CCompressorBase& model = *leader.m_apModels[uType];
    const auto old = leader.m_AutoGain;
    leader.m_AutoGain = { model.GetAutoGain(), model.GetMadeUp(), model.GetAutoGainPoint() };
    // Nothing to compare with in the first block or after a change of model, and nothing to take
    // back while the auto gain stays at 1.
    if (old.m_fMadeUp == 0.0f || (old.m_fGain == 1.0f && leader.m_AutoGain.m_fGain == 1.0f))
        return;
    // If the auto gain's level was changed, the new curve is evaluated at the old level, which
    // leaves just the curve's share of the difference.
    const float fOld = old.m_fMadeUp, fNew = leader.m_AutoGain.m_fPoint == old.m_fPoint
                                                 ? leader.m_AutoGain.m_fMadeUp
                                                 : model.MakeAutoGain(old.m_fPoint);
    if (fNew == fOld)
        return;
    // If the curve's auto gain rises from 2 to 4, the running gain is halved. Members that were in
    // the group in the last block, the leader included, get the inverse factor, 2; those just
    // joining come from another gain and are left out.
    model.ScaleGain(fOld / fNew);
    for (size_t c = size_t(lLeader); c < m_vChannels.size(); ++c)
        if (links.m_acLeader[c] == lLeader && m_vChannels[c].m_lLeader == lLeader)
            m_vChannels[c].m_apModels[uType]->ScaleOldAutoGain(fNew / fOld);
}

// The signal that a channel's detector listens to: its side chain, the first side chain, or the main input
float const* CCompressor::KeySource(TProcessInfo* pInfo, long lChannel) const
{
    // Side chains follow the main inputs: with two main inputs the first key is m_ppInputs[2]. The
    // test for m_lNumSideChains comes before ppKeys[0] is read, because without side chains that
    // entry need not exist.
    float** const ppKeys = pInfo->m_ppInputs + m_lNumInputs;
    if (m_bExternalSideChainOff || !m_lNumSideChains || !ppKeys[0])
        return pInfo->m_ppInputs[lChannel];
    // Channels without a side chain of their own, or with a null one, share the first.
    return lChannel < m_lNumSideChains && ppKeys[lChannel] ? ppKeys[lChannel] : ppKeys[0];
}

float const* CCompressor::FilterKey(TChannel& channel, float const* pSource)
{
    CFilterGlide& glide = channel.m_FilterGlide;
    // Noted before Step moves the glide, as the filter's reset below depends on the state at
    // entry.
    const bool bStarts = glide.IsReset();
    // The glide takes one step per block, so its smoothing weight is computed from the rate of
    // blocks, not of samples.
    if ((bStarts || glide.Moves()) && glide.Step(SmoothingWeight(30.0f, m_fFs / float(m_ProcData.m_lFrames)))) {
        channel.m_pFilter->SetQ(-1, 0, glide.Q(), -3.0f, false);
        channel.m_pFilter->SetFrequency(0, 0, glide.Freq(), true);
    }
    // After a pause the filter would otherwise go on from the signal it held when it was switched
    // off.
    if (bStarts)
        channel.m_pFilter->Reset();
    channel.m_pFilter->SetInput(0, const_cast<float*>(pSource));
    channel.m_pFilter->Process();
    return channel.m_Detector.data();
}

// The group's key: the loudest of its channels or the mean of their signals, each relative to its own threshold
void CCompressor::Detect(TProcessInfo* pInfo, TLinks const& links, long lLeader)
{
    const auto uFrames = Vec::TLen(pInfo->m_lFrames);
    const bool bMean = links.m_acMode[lLeader] == kLinkMean;
    const auto isMember = [&](long c) { return links.m_acLeader[c] == lLeader; };
    TChannel& leader = m_vChannels[lLeader];
    float* const pDetector = leader.m_Detector.data();

    long lCount = 1;
    if (bMean)
        for (long c = lLeader + 1; c < m_lNumOutputs; ++c)
            lCount += isMember(c) && !m_vChannels[c].Listens();
    // Together with m_afThreshold this rescales each key from its own threshold to the group's,
    // which the model uses. At -20 and -30 dB with a group at -25, the keys change by -5 and +5
    // dB, so each meets the model's threshold when it reaches its own. The mean also divides by
    // the number of channels that count.
    const float fScale = 1.0f / (float(lCount) * links.m_afGroup[lLeader]);

    long lFilters = 0;
    for (long c = lLeader; c < m_lNumOutputs; ++c) {
        if (!isMember(c))
            continue;
        TChannel& channel = m_vChannels[c];
        const bool bFilter = channel.Filters();
        lFilters += bFilter;
        // With the glide reset, the filter starts directly at its set frequency and Q when it is
        // switched on again.
        if (!bFilter)
            channel.m_FilterGlide.Reset();
        if (bFilter) { // the limiter then hears the main input
            if (c == lLeader)
                Vec::Copy(pInfo->m_ppInputs[c], leader.m_Main.data(), uFrames);
            else if (!channel.Listens())
                for (Vec::TLen i = 0; i < uFrames; ++i)
                    leader.m_Main[i] = std::max(std::abs(leader.m_Main[i]), std::abs(pInfo->m_ppInputs[c][i]));
        }
        // For a filtered leader, pKey is pDetector itself. The leader comes first in the loop and
        // scales it in place; the followers are then added to it or compared with it.
        float const* const pKey = bFilter ? FilterKey(channel, KeySource(pInfo, c)) : KeySource(pInfo, c);
        if (c != lLeader && channel.Listens()) // also while listening fades out: its detector's buffer is still heard
            continue;
        const float fThreshold = links.m_afThreshold[c], f = fThreshold * fScale;
        // Relative to the channel's own threshold, so that GetSCAction can compare channels with
        // different thresholds: 2 means 6 dB above it.
        const float fPeak = fThreshold * Vec::MaxMagnitude(pKey, uFrames);
        if (fPeak > channel.m_fKeyPeak)
            channel.m_fKeyPeak = fPeak;
        if (c == lLeader)
            Vec::Scale(pKey, f, pDetector, uFrames);
        else if (bMean)
            Vec::ScaleAdd(pKey, f, pDetector, pDetector, uFrames);
        else
            for (Vec::TLen i = 0; i < uFrames; ++i) {
                // The maximum works on magnitudes, whereas the mean above adds signed signals, so
                // opposite phases cancel there.
                const float a = std::abs(pDetector[i]), b = std::abs(f * pKey[i]);
                pDetector[i] = a > b ? a : b;
            }
    }
    if (m_bMetersShown)
        leader.m_Key.Add(Vec::MaxMagnitude(pDetector, uFrames));
    CCompressorBase& model = *leader.m_apModels[leader.m_iRunningType];
    // Before the first block the models start again, so that they begin with the present settings instead of gliding
    // there
    if (leader.m_lLeader < 0)
        for (size_t c = size_t(lLeader); c < m_vChannels.size(); ++c)
            if (isMember(long(c)))
                m_vChannels[c].m_apModels[leader.m_iRunningType]->Reset();
    // Before Process, so that the block is already computed from the corrected gain.
    FollowAutoGain(links, lLeader);
    // One number for the way the key is made: the lowest bit is the link mode, the rest the number
    // of filters, so one filter with the mean gives 3. If it differs from the last block's, the
    // key may jump and the model smooths over it.
    const long lHeard = 2 * lFilters + bMean;
    if (const long lOld = std::exchange(leader.m_lHeard, lHeard); lOld >= 0 && lOld != lHeard)
        model.SmoothNextBlock();
    model.SetLimitInput(leader.Filters() ? leader.m_Main.data() : pDetector);
    // Fills the leader's m_Gains, which Apply reads for every member.
    model.Process();
}

void CCompressor::Apply(TProcessInfo* pInfo, long lLeader, long lChannel)
{
    const long lFrames = pInfo->m_lFrames;
    const auto uFrames = Vec::TLen(lFrames);
    TChannel &leader = m_vChannels[lLeader], &channel = m_vChannels[lChannel];
    float const* const pIn = pInfo->m_ppInputs[lChannel];
    float* const pOut = pInfo->m_ppOutputs[lChannel];
    // Updated only here, so that the steps before Apply still see the leader of the last block.
    const long lOldLeader = std::exchange(channel.m_lLeader, lLeader);

    float const* pGains = leader.m_Gains.data(); // without make-up, which each channel adds by itself
    if (lOldLeader >= 0 && lOldLeader != lLeader && lLeader != lChannel) { // the channel joins another group
        const float fHeard = channel.m_fHeardGain * channel.m_apModels[leader.m_iRunningType]->ArriveAtMakeUp();
        // The difference to the gain heard last fades out linearly over the block: from 0.8 to a
        // group at 0.5 in 100 frames, the first frame still has 0.8 and the last is 0.003 above
        // the group.
        const float fJump = fHeard - pGains[0], fStep = fJump / float(lFrames);
        for (long i = 0; i < lFrames; ++i)
            m_Work[i] = pGains[i] + fJump - fStep * float(i);
        pGains = m_Work.data();
    }
    // Taken before the harmonics are mixed in, so that a later fade starts from the plain gain.
    channel.m_fHeardGain = pGains[lFrames - 1];
    const float fStatic = leader.m_fStaticDistortion, fDynamic = leader.m_fDynamicDistortion;
    // A second harmonic: a constant one, and one that grows with the reduction
    if (fStatic != 0.0f || fDynamic != 0.0f) {
        // The input is added to its own gain, which puts a squared term into the product below.
        // With a dynamic amount of 0.1 and a gain of 0.5, the output gets an extra 0.05 times the
        // input squared.
        for (Vec::TLen i = 0; i < uFrames; ++i)
            m_Work[i] = pGains[i] + pIn[i] * (fStatic + fDynamic * (1.0f - pGains[i]));
        pGains = m_Work.data();
    }

    const TRamp wet = channel.m_Wet.To(channel.m_fMix * channel.m_fOutputGain, lFrames);
    const TRamp dry = channel.m_Dry.To((1.0f - channel.m_fMix) * channel.m_fOutputGain, lFrames);
    const TRamp bypassed = channel.m_Bypassed.To(channel.m_bBypass, lFrames);
    const TRamp listening = channel.m_Listening.To(channel.m_lFilterState == kFilterListen, lFrames);
    if (!dry.Is(0.0f) || !bypassed.Is(0.0f))
        Vec::Copy(pIn, m_Dry.data(), uFrames); // pIn may be pOut
    Vec::Mul(pGains, pIn, pOut, uFrames);
    channel.m_apModels[leader.m_iRunningType]->PostProcess(pOut);
    // Bypass comes before the wet and dry shares. These add up to the output gain, so a bypassed
    // channel still gets that gain, whatever its mix.
    bypassed.Mix(pOut, m_Dry.data(), pOut, lFrames);
    wet.Scale(pOut, pOut, lFrames);
    dry.Add(m_Dry.data(), pOut, lFrames);
    // Last, so that the listened key replaces the finished output without mix or output gain. A
    // leader's buffer holds the scaled key of its group by now.
    listening.Mix(pOut, channel.m_Detector.data(), pOut, lFrames);
}

long CCompressor::OnProcess(TProcessInfo* pInfo)
{
    const long lFrames = pInfo->m_lFrames;
    if (lFrames < 1 || m_lNumOutputs < 1)
        return lFrames;
    // FilterKey moves the filter only once per block, so long blocks are cut while a filter
    // glides; otherwise it would move in coarse steps.
    if (lFrames > CFilterGlide::kMaxFrames && std::any_of(m_vChannels.begin(), m_vChannels.end(),
                                                          [](TChannel const& c) { return c.m_FilterGlide.Moves(); })) {
        ProcessPieces(pInfo, CFilterGlide::kMaxFrames);
        return lFrames;
    }
    const auto uFrames = Vec::TLen(lFrames);
    m_ProcData.BeginBlock(lFrames);
    // One snapshot serves the whole block, so a link changed meanwhile can't separate Detect from
    // Apply.
    TLinks const& links = m_Links.Latest();
    for (long c = 0; c < m_lNumOutputs && m_bMetersShown; ++c)
        m_vChannels[c].m_Input.Add(Vec::MaxMagnitude(pInfo->m_ppInputs[c], uFrames));
    // Before TakeOverGains, which switches m_iRunningType and reads the attenuation of the old
    // model, the very one that is set here.
    LeaveGroups(links);
    TakeOverGains(links);
    // All keys are made before any output is written: the buffers may be the same, and with the
    // groups {0, 2} and {1}, channel 0's output could otherwise overwrite what a later group
    // listens to.
    for (long c = 0; c < m_lNumOutputs; ++c)
        if (links.m_acLeader[c] == c)
            Detect(pInfo, links, c);
    for (long c = 0; c < m_lNumOutputs; ++c) {
        const long lLeader = links.m_acLeader[c];
        Apply(pInfo, lLeader, c);
        if (c != lLeader) {
            // A follower's model made no gain in this block. Its auto gain counts as unknown in
            // case it leads later, and its meter shows the leader's values.
            m_vChannels[c].m_AutoGain = {};
            const auto uType = size_t(m_vChannels[lLeader].m_iRunningType);
            m_vChannels[c].m_apModels[uType]->SetMeter(m_vChannels[lLeader].m_apModels[uType]->GetMeter());
        }
        if (m_bMetersShown)
            m_vChannels[c].m_Output.Add(Vec::MaxMagnitude(pInfo->m_ppOutputs[c], uFrames));
    }
    if (m_bMetersShown)
        Post(pInfo->m_lPosition + lFrames);
    return lFrames;
}

void CCompressor::Post(long lPosition)
{
    if (!m_Meters.m_SideChain && !m_Meters.m_aInput[0] && !m_Meters.m_Reduction && !m_Meters.m_ReductionDb)
        return;
    UISyncManager* const pManager = UISyncManager::SharedInstance(0);
    const auto post = [=](UISyncManager::TID id, double d) {
        pManager->SetValueAtSamplePosition(id, d, lPosition, 0.0);
    };
    const auto isShown = [](UISyncManager::TID id) { return id != 0; };
    // TMeters has places for two channels; further ones have no live values.
    for (size_t c = 0; c < std::min<size_t>(m_vChannels.size(), 2); ++c) {
        if (!isShown(m_Meters.m_aInput[c]) && !isShown(m_Meters.m_aGraph[c]) && !isShown(m_Meters.m_aOutput[c]))
            continue;
        // Read once for both displays, because reading clears the peak and a second call would
        // find it empty.
        const float fInput = GetInputLevel(long(c));
        post(m_Meters.m_aInput[c], fInput);
        post(m_Meters.m_aGraph[c], fInput);
        post(m_Meters.m_aOutput[c], GetOutputLevel(long(c)));
    }
    if (isShown(m_Meters.m_Limiter)) {
        const float fAction = GetLimiterAction(0);
        // Three states: 0 up to a factor of 1.0001, 0.5 up to 1.02, and 1 above, so 1.01 shows as
        // 0.5.
        post(m_Meters.m_Limiter, fAction <= 1.0001f ? 0.0 : fAction <= 1.02f ? 0.5 : 1.0);
    }
    if (isShown(m_Meters.m_Reduction))
        post(m_Meters.m_Reduction, -GetGainReduction(0));
    else if (isShown(m_Meters.m_ReductionDb))
        post(m_Meters.m_ReductionDb, GetGainReduction(0));
    // Keys are metered at the leaders only; channel 0 is the lowest and so leads its group.
    if (isShown(m_Meters.m_SideChain))
        post(m_Meters.m_SideChain, m_vChannels[0].m_Key.Take());
}
}
