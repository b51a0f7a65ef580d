/*
 * Keeps two sets of reverbs warm, so that one already rings when the effect comes in. Until then
 * Hear feeds both sets with a short reverb time. FXStart picks the set that heard the current
 * sound and gives it the long time; FXProcess leaves its input open for a moment, then closes it
 * as far as the mix asks. On leaving, the short time returns and the input fades to 0, from where
 * Hear opens it again.
 */
#include "effects/remix/FreezeReverb.h"
#include "framework/Interpolator.h"
#include "platform/VectorDSP.h"

inline namespace vxdsp {

static constexpr float kIdleTime = 2.0f; // seconds of reverberation while it isn't held
// The input fades in and out: a sound that begins or ends at once goes round as a click
static constexpr float kInputOpensMs = 20.0f, kInputClosesMs = 200.0f, kLeavesMs = 50.0f;

CLiveRemixerFX_FreezeReverb::CLiveRemixerFX_FreezeReverb(TRemixStage& stage)
    : CLiveRemixerFX(stage, true, 10.0f, kLeavesMs)
{
    for (TSet& set : m_aSets)
        BuildRooms(set);
    Forget();
}

// Channels with opposite azimuth and equal elevation, such as -30 and 30 degrees, share a stereo
// reverb; one without a partner gets a mono reverb. A room never has more than two channels, which
// RunRooms relies on.
void CLiveRemixerFX_FreezeReverb::BuildRooms(TSet& set)
{
    struct TSpeaker
    {
        long m_lChannel;
        float m_fAzimuth, m_fElevation;
    };
    const TAudioBusFormat eFormat = m_Stage.m_eFormat;
    std::vector<TSpeaker> vSpeakers;
    for (long c = 0; c < m_Stage.m_lChannels; ++c) {
        const int iSpeaker = ChannelIDsForFormat(eFormat)[c];
        vSpeakers.push_back(
            { c, GetAngleForChannel(eFormat, iSpeaker), GetElevationAngleForChannel(eFormat, iSpeaker) });
    }
    while (!vSpeakers.empty()) {
        // Copied and taken off the list before the search, since a speaker at azimuth 0 would
        // otherwise find itself.
        const TSpeaker first = vSpeakers.front();
        vSpeakers.erase(vSpeakers.begin());
        TRoom room{ { first.m_lChannel }, nullptr };
        const auto it = std::find_if(vSpeakers.begin(), vSpeakers.end(), [&](TSpeaker const& other) {
            return other.m_fAzimuth == -first.m_fAzimuth && other.m_fElevation == first.m_fElevation;
        });
        if (it != vSpeakers.end()) {
            room.m_vChannels.push_back(it->m_lChannel);
            vSpeakers.erase(it);
        }
        const long lChannels = long(room.m_vChannels.size());
        room.m_pReverb = std::make_unique<CJuniperVerb>(m_Stage.m_fFs, lChannels, lChannels, TRemixStage::kMaxFrames);
        set.m_vRooms.push_back(std::move(room));
    }
}

void CLiveRemixerFX_FreezeReverb::SetMix(float f)
{
    m_fMix = f;
    Apply();
}
void CLiveRemixerFX_FreezeReverb::SetReverbTime(float fSeconds)
{
    m_fTime = fSeconds;
    Apply();
}
void CLiveRemixerFX_FreezeReverb::SetTone(int iTone)
{
    // Other values keep the last tone, so m_iTone stays a valid index into kTones.
    if (iTone >= 0 && iTone <= 2)
        m_iTone = iTone;
    Apply();
}

// As the mix rises, first the reverb gets louder, then the sound itself softer, and at last the room takes no new sound
void CLiveRemixerFX_FreezeReverb::Apply()
{
    // At a mix of 0.5 the dry part is 100 %, the wet part 71 % and the input fully open. At 0.66
    // the dry part has gone. The input closes only above 0.9, where there is no dry part left that
    // it could make softer.
    static constexpr float kDryX[] = { 0.0f, 0.55f, 0.66f, 1.0f }, kDry[] = { 1.0f, 1.0f, 0.0f, 0.0f };
    static constexpr float kWetX[] = { 0.0f, 0.5f, 0.66f, 1.0f }, kWet[] = { 0.0f, 0.71f, 0.9f, 1.0f };
    static constexpr float kInputX[] = { 0.0f, 0.9f, 0.95f, 1.0f }, kInput[] = { 1.0f, 1.0f, 0.5f, 0.0f };
    struct TTone
    {
        float m_fHighCut, m_fLowLevel, m_fLowRatio; // Hz, dB, %
    };
    static constexpr TTone kTones[] = { { 2000.0f, 6.0f, 120.0f },
                                        { 5000.0f, 0.0f, 99.0f },
                                        { 10000.0f, -3.0f, 50.0f } };

    m_fInput = CInterpolator::GetInterpolatedValue(kInputX, kInput, 4, m_fMix);
    TTone const& tone = kTones[m_iTone];
    for (TSet& set : m_aSets) {
        // Only the played set gets the long time; the other one goes on listening with kIdleTime.
        const bool bFrozen = m_bFrozen && &set == &m_aSets[m_ePlayed];
        for (TRoom& room : set.m_vRooms)
            room.m_pReverb->Coefficients(
                { .m_fDry = 100.0f * CInterpolator::GetInterpolatedValue(kDryX, kDry, 4, m_fMix),
                  .m_fWet = 100.0f * CInterpolator::GetInterpolatedValue(kWetX, kWet, 4, m_fMix),
                  .m_fPreDelay = 18.0f,
                  .m_fInitialDelay = 0.0f,
                  .m_fRoomSize = 20.0f,
                  .m_fTime = bFrozen ? m_fTime : kIdleTime,
                  .m_fDensity = 100.0f,
                  .m_fLowRatio = tone.m_fLowRatio,
                  .m_fCrossover = 400.0f,
                  .m_fLowLevel = tone.m_fLowLevel,
                  .m_fBalance = 50.0f,
                  .m_fHighCut = tone.m_fHighCut,
                  .m_fSpread = 100.0f,
                  .m_fShape = 7.0f,
                  .m_fBase = 2.0f,
                  .m_fDiffusion = 100.0f });
    }
}

void CLiveRemixerFX_FreezeReverb::RunRooms(TSet& set, long lFrames)
{
    for (TRoom& room : set.m_vRooms) {
        float *apIn[2], *apOut[2];
        for (size_t i = 0; i < room.m_vChannels.size(); ++i) {
            apIn[i] = m_Stage.In(room.m_vChannels[i]);
            apOut[i] = m_Stage.Out(room.m_vChannels[i]);
        }
        TProcessInfo info(m_Stage.Now(), lFrames, apIn, apOut);
        room.m_pReverb->Process(&info);
    }
}

void CLiveRemixerFX_FreezeReverb::Forget()
{
    // Cleared before Apply, so that both sets return to kIdleTime. The constructor comes here too,
    // which gives the new reverbs their first coefficients.
    m_bFrozen = false;
    Apply();
    for (TSet& set : m_aSets) {
        for (TRoom& room : set.m_vRooms)
            room.m_pReverb->Reset();
        set.m_Input.Set(1.0f);
        set.m_Input.Jump();
    }
}

// Uses the stage's input and output buffers as working space, so their contents are lost when the
// rooms run.
void CLiveRemixerFX_FreezeReverb::Hear(EPlace ePlace, float* const* ppSound, long lFrames)
{
    TSet& set = m_aSets[ePlace];
    // FXProcess runs this set while the effect is in; a second run would put two sounds into it
    // per block.
    if (IsIn() && ePlace == m_ePlayed)
        return;
    if (!IsIn() && std::exchange(m_bFrozen, false)) // it has left without a fade
        Apply();
    const auto isSilent = [=](size_t c) { return Vec::MaxMagnitude(ppSound[c], Vec::TLen(lFrames)) == 0.0f; };
    long lSilent = 0;
    // Stops at the first channel with sound, so the count reaches m_lChannels only if all are
    // silent.
    while (lSilent < m_Stage.m_lChannels && isSilent(size_t(lSilent)))
        ++lSilent;
    set.m_lSilent = lSilent == m_Stage.m_lChannels ? set.m_lSilent + lFrames : 0;
    // That is 6 seconds, or 264600 frames at 44100 Hz. The first sound sets the count to 0, and
    // the rooms run again in that same block.
    if (float(set.m_lSilent) > 3.0f * kIdleTime * m_Stage.m_fFs) // the reverberation is over: the rooms rest
        return;
    set.m_Input.SetLength(CGlide::Frames(kInputOpensMs, m_Stage.m_fFs));
    // After the effect has left, the gain rises from where FXProcess faded it.
    const TRamp input = set.m_Input.To(1.0f, lFrames);
    for (long c = 0; c < m_Stage.m_lChannels; ++c)
        input.Scale(ppSound[c], m_Stage.In(c), lFrames);
    RunRooms(set, lFrames);
}

// Waits for the second half of a sixteenth
long CLiveRemixerFX_FreezeReverb::FXWaits(long)
{
    CLiveRemixerLFObank const& song = m_Stage.m_Song;
    const double dTicks = song.TicksOf(CLiveRemixerLFObank::k16th);
    CLiveRemixerLFObank::TPass sixteenth = song.PassAt(dTicks, m_Stage.Now());
    if (song.IsForNext(sixteenth))
        sixteenth = song.PassAt(dTicks, sixteenth.m_lTo);
    // For a sixteenth from frame 1000 to 6000 the middle is 3500, so at frame 1200 the wait is
    // 2300 frames.
    return (sixteenth.m_lFrom + sixteenth.m_lTo) / 2 - m_Stage.Now();
}

void CLiveRemixerFX_FreezeReverb::FXStart()
{
    m_ePlayed = m_Stage.m_pHeard == &m_Stage.m_Before ? kBefore : kBehind;
    // Hear doesn't count for the played set, so an old count would otherwise let its rooms rest
    // too early after the effect has left.
    m_aSets[m_ePlayed].m_lSilent = 0;
    m_bFrozen = true;
    Apply();
    // For 0.2 seconds, 8820 frames at 44100 Hz, the held reverb still takes in sound.
    m_lUntilHold = long(0.2f * m_Stage.m_fFs);
}

void CLiveRemixerFX_FreezeReverb::FXProcess()
{
    TSet& set = m_aSets[m_ePlayed];
    const long lFrames = m_Stage.Frames();
    // Soon the rooms get another sound: their input fades out, because a sudden change would be a click
    if (IsLeaving()) {
        // True only in the first block of leaving, so the coefficients are set once.
        if (std::exchange(m_bFrozen, false))
            Apply();
        set.m_Input.SetLength(CGlide::Frames(kLeavesMs, m_Stage.m_fFs));
        set.m_Input.Set(0.0f);
        m_lUntilHold = 0;
    }
    // The block is split where the open time ends: with 100 frames left and a block of 128, the
    // first 100 stay open and the last 28 begin to close.
    const long lOpen = std::min(m_lUntilHold, lFrames);
    m_lUntilHold -= lOpen;
    if (lOpen > 0) {
        const TRamp input = set.m_Input.To(1.0f, lOpen);
        for (long c = 0; c < m_Stage.m_lChannels; ++c)
            input.Scale(m_Stage.In(c), m_Stage.In(c), lOpen);
    }
    if (lOpen < lFrames) {
        // While leaving, the target must stay 0. Otherwise it is set in each block, so changes of
        // the mix are followed.
        if (m_bFrozen) {
            set.m_Input.SetLength(CGlide::Frames(kInputClosesMs, m_Stage.m_fFs));
            set.m_Input.Set(m_fInput);
        }
        const TRamp input = set.m_Input.Next(lFrames - lOpen);
        for (long c = 0; c < m_Stage.m_lChannels; ++c)
            input.Scale(m_Stage.In(c) + lOpen, m_Stage.In(c) + lOpen, lFrames - lOpen);
    }
    RunRooms(set, lFrames);
}
}
