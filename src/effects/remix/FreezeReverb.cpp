#include "effects/remix/FreezeReverb.h"
#include "framework/Interpolator.h"

static constexpr float kIdleTime = 2.0f; // seconds of reverberation before it is held
// The input fades in and out: a sound that begins or ends at once goes round as a click
static constexpr float kInputOpensMs = 20.0f, kInputClosesMs = 200.0f;

CLiveRemixerFX_FreezeReverb::CLiveRemixerFX_FreezeReverb(TRemixStage& stage) : CLiveRemixerFX(stage, true, 10.0f, 50.0f)
{
    BuildRooms();
    Apply(false);
}

void CLiveRemixerFX_FreezeReverb::BuildRooms()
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
        m_vRooms.push_back(std::move(room));
    }
}

void CLiveRemixerFX_FreezeReverb::SetMix(float f)
{
    m_fMix = f;
    Apply(m_bFrozen);
}
void CLiveRemixerFX_FreezeReverb::SetReverbTime(float fSeconds)
{
    m_fTime = fSeconds;
    Apply(m_bFrozen);
}
void CLiveRemixerFX_FreezeReverb::SetTone(int iTone)
{
    if (iTone >= 0 && iTone <= 2)
        m_iTone = iTone;
    Apply(m_bFrozen);
}

// More of the mix: more reverb, then less of the sound itself, at last nothing new in the room
void CLiveRemixerFX_FreezeReverb::Apply(bool bFrozen)
{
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

    m_bFrozen = bFrozen;
    m_Input.Set(bFrozen ? CInterpolator::GetInterpolatedValue(kInputX, kInput, 4, m_fMix) : 1.0f);
    TTone const& tone = kTones[m_iTone];
    for (TRoom& room : m_vRooms)
        room.m_pReverb->Coefficients({ .m_fDry = 100.0f * CInterpolator::GetInterpolatedValue(kDryX, kDry, 4, m_fMix),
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

void CLiveRemixerFX_FreezeReverb::RunRooms(long lFrames)
{
    for (TRoom& room : m_vRooms) {
        float *apIn[2], *apOut[2];
        for (size_t i = 0; i < room.m_vChannels.size(); ++i) {
            apIn[i] = m_Stage.In(room.m_vChannels[i]);
            apOut[i] = m_Stage.Out(room.m_vChannels[i]);
        }
        TProcessInfo info(m_Stage.Now(), lFrames, apIn, apOut);
        room.m_pReverb->Process(&info);
    }
}

// Hears what still reverberates, many times as fast as it came: in equal parts until the start
long CLiveRemixerFX_FreezeReverb::FXWaits(long lFrames)
{
    constexpr float kReadySeconds = 0.015f; // for each room: a twelfth of the processor's time
    const long lNow = m_Stage.Now(),
               lFirst = std::max(lNow - long(kIdleTime * m_Stage.m_fFs), m_Stage.m_pHeard->KnowsFrom());
    const bool bWasOff = lNow - m_lWaited > TRemixStage::kMaxFrames;
    m_lWaited = lNow;
    if (m_lHeard < lFirst || bWasOff) {
        Apply(false);
        for (TRoom& room : m_vRooms)
            room.m_pReverb->Reset();
        m_Input.SetLength(CGlide::Frames(kInputOpensMs, m_Stage.m_fFs));
        m_Input.JumpTo(0.0f);
        m_lHeard = lFirst;
        m_lReady = lFirst < lNow ? lNow + long(kReadySeconds * float(m_vRooms.size()) * m_Stage.m_fFs) : lNow;
        m_bMayStart = false;
    }
    long lStart = std::max(m_lReady, lNow);
    if (!m_bMayStart) {
        CLiveRemixerLFObank const& song = m_Stage.m_Song;
        const CLiveRemixerLFObank::TPass sixteenth = song.PassAt(song.TicksOf(CLiveRemixerLFObank::k16th), lNow);
        const long lMiddle = (sixteenth.m_lFrom + sixteenth.m_lTo) / 2;
        m_bMayStart = lNow >= lMiddle;
        lStart = std::max(lStart, lMiddle);
    }

    const long lBlocks = (lStart - lNow) / lFrames + 1;
    for (long lLeft = (lStart - m_lHeard) / lBlocks + 1, n; lLeft > 0 && m_lHeard < lNow; lLeft -= n) {
        n = std::min({ lLeft, lNow - m_lHeard, TRemixStage::kMaxFrames });
        const TRamp input = m_Input.Next(n);
        for (long c = 0; c < m_Stage.m_lChannels; ++c) {
            m_Stage.m_pHeard->Read(c, m_lHeard, n, m_Stage.In(c));
            input.Scale(m_Stage.In(c), m_Stage.In(c), n);
        }
        RunRooms(n);
        m_lHeard += n;
    }
    return lStart - lNow;
}

void CLiveRemixerFX_FreezeReverb::FXStart()
{
    Apply(true);
    m_Input.SetLength(CGlide::Frames(kInputClosesMs, m_Stage.m_fFs));
    m_Input.JumpTo(1.0f);
    m_lUntilHold = long(0.2f * m_Stage.m_fFs);
    m_lHeard = -1; // for the next time
}

void CLiveRemixerFX_FreezeReverb::FXProcess()
{
    const long lFrames = m_Stage.Frames(), lOpen = std::min(m_lUntilHold, lFrames);
    m_lUntilHold -= lOpen;
    if (lOpen < lFrames) {
        const TRamp input = m_Input.Next(lFrames - lOpen);
        for (long c = 0; c < m_Stage.m_lChannels; ++c)
            input.Scale(m_Stage.In(c) + lOpen, m_Stage.In(c) + lOpen, lFrames - lOpen);
    }
    RunRooms(lFrames);
}
