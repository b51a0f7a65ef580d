/*
 * Joins the synthesizer's voice handling to its sound engine, the backplane. Set passes on a
 * complete sound and restarts the voices if their number has changed, ProcessAux ties the LFO to
 * the song, and ProcessFX applies the output level to the finished mono signal.
 */
#include "instruments/vela1/Vela1.h"
#include "dsp/Units.h"
#include <algorithm>
#include <utility>

inline namespace vxdsp {

static constexpr float kFade = 0.003f; // seconds in which a voice fades out when another note takes it

CVela1::CVela1(float fFs, long lInputs, CBasicFXHost* pHost, long lMaxFrames, ESynthType eType)
    : CSynth(fFs, lInputs, 1, pHost, std::min(lMaxFrames, kMaxFrames), 1.0f / fFs), m_LfoSync(fFs),
      m_Level(CGlide::Frames(10.0f, fFs))
{
    // Counted in frames, as a block is one frame for the backplane's Shutdown: 144 at 48 kHz.
    m_lShutdownBlocks = long(kFade * fFs);
    SetBackplane(new CVela1Backplane(m_ProcData, eType == kVela1));
    m_pBackplane->Setup();
    Set({});
    m_Level.Jump();
}

void CVela1::Set(TVela1Settings const& s)
{
    // A negative rate is the number of a synced note value, not a frequency. A negative bend range
    // downwards means the same range as upwards.
    if (s.m_fLfoRate < 0.0f)
        m_LfoSync.SetLfoRate(int(-s.m_fLfoRate), 1.0f);
    Backplane().Set(s);
    m_Level.Set(GainFromDb(s.m_fLevel));
    m_fBendUp = s.m_fBendUp;
    m_fBendDown = s.m_fBendDown < 0.0f ? s.m_fBendUp : s.m_fBendDown;
    m_fUnisonDetune = 0.01f * s.m_fAnalog;
    if (s.m_lVoices != m_lVoices)
        SetVoices(s.m_lVoices);
}

void CVela1::SetVoices(long lVoices)
{
    m_lVoices = lVoices;
    const auto set = [this](long lNumVoices, long lPolyphony, TKybdMode eMode) {
        m_lNumVoices = lNumVoices;
        m_lPolyphony = lPolyphony;
        m_eKybdMode = eMode;
    };
    // Up to 16, the value is the polyphony itself, with 16 voices to play it: 5 gives 16 voices
    // and 5 notes, 0 is raised to 1.
    switch (lVoices) {
    case kLegatoVoice: set(16, 1, kLegato); break;
    case kAllKeys: set(kMaxVoices, kMaxVoices, kKeyVoices); break;
    case kThirtyTwo: set(32, 32, kPoly); break;
    case kSixtyFour: set(64, 64, kPoly); break;
    default: set(16, std::clamp(lVoices, 1L, 16L), kPoly);
    }
    Backplane().m_bKeyVoices = lVoices == kAllKeys;
    RestartVoices();
    ResetControllers(); // with the voices, volume, pan and pedal begin anew, too
}

void CVela1::ProcessAux(long lFrames, long lPosition)
{
    if (lPosition == m_lWholePosition)
        Backplane().BeginBlock();
    const long lSync = m_LfoSync.GetSyncPosition(lPosition, lFrames);
    Backplane().FollowSong(m_LfoSync, lSync, lFrames);
}

void CVela1::ProcessFX(TProcessInfo* pInfo)
{
    if (!std::exchange(m_bSounded, GetNumVoicesInUse() > 0))
        m_Level.Jump(); // after a rest there is nothing to glide from
    m_Level.Next(pInfo->m_lFrames).Scale(pInfo->m_ppOutputs[0], pInfo->m_ppOutputs[0], pInfo->m_lFrames);
}
}
