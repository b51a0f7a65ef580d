/*
 * Plays the voices in groups of four at once and sums them for the outputs. Setters store targets
 * or raise flags, and TakeChanges takes them over before a block, or before the first note after
 * silence: at once when nothing sounds, otherwise by gliding and fading. Process then advances the
 * common values and shared generators, collects the voices that are on, and lets Render take one
 * or two groups through controls, oscillators, mixer, filters and sum. All groups write the same
 * control lines one after another, so each has to refresh what routes or voices have added to
 * them. A group whose controls have settled gets stored values instead.
 */
#include "instruments/vela2/Vela2Backplane.h"
#include "dsp/oscillators/RovuDuviGenerator.h"
#include "platform/MidiControllers.h"
#include "platform/Random.h"
#include <stdexcept>

inline namespace vxdsp {

using V = CVela2Voice;

static constexpr float kKeyToMod = 0.016723806f; // modulation per semitone
static constexpr long kExpression = 11, kBrightnessControl = 74;

CVela2Backplane::CVela2Backplane(CProcData& procData, long lOutputs, long lInputs, float const* pfAngles)
    : CSynthBackplane(procData, lOutputs, lInputs), m_Lines(procData), m_MoreLines(procData),
      m_Common(procData), m_aMixers{ { procData, m_Lines, m_MoreLines }, { procData, m_Lines, m_Lines } },
      m_Lfo2(procData, false), m_Env1(procData), m_SideChain(procData), m_Random{ PlatformRandom32() }
{
    if (procData.m_lNumControlBlocks < 3)
        throw std::invalid_argument("control rate issue");
    // A local static: the table is made once and then shared by all voices of all instances.
    static const float* const s_pTable = CRovuDuviGenerator::CreateDigiOsc1Wavetable(CRovuDuviGenerator::kStandard);
    for (auto& p : m_avpVoices) {
        p = std::make_unique<V>(procData, m_Lines, lOutputs, pfAngles);
        for (V::TOsc& osc : p->m_aOscs)
            osc.m_Table.SetWavetable(s_pTable, CRovuDuviGenerator::kStandardWaves);
    }
    // Each frame has four places, one for each voice of a group. There are at least two sums,
    // since Add writes a left and a right one even for a single output.
    for (long c = 0; c < std::max(lOutputs, 2L); ++c)
        m_vSums.emplace_back(size_t(4 * procData.m_lMaxFrames));
    // The panners write straight into the sums, so these have to be allocated before and must not
    // be resized later.
    if (lOutputs > 2)
        ForVoices([&](V& v) {
            for (long c = 0; c < lOutputs; ++c)
                v.m_pSurround->SetOutput(c, m_vSums[c].data());
        });
    // A source that stays 1. It is filled only here, so nothing may write to it afterwards.
    std::fill_n(m_Lines[L::kOnes], 4 * procData.m_lNumControlBlocks, 1.0f);
    m_Lfo2.SetOutput(0, m_Lines[L::kLfo2]);
    m_Env1.SetOutput(0, m_Lines[L::kEnv1]);
    m_SideChain.SetOutput(0, m_Lines[L::kSideChain]);
    m_SideChain.SetAttack(10.0f);
    m_SideChain.SetRelease(200.0f);

    // Smoothing takes place once for each control block, so its weights need that rate: 48000 Hz
    // with an inverse of 1/16 makes 3000 steps per second.
    const float fRate = procData.m_fFs * procData.m_fInvControlRate;
    m_fOwnWeight = SmoothingWeight(20.0f, fRate);
    m_Common.m_Weights.fill(m_fOwnWeight);
    for (C::EValue e : { C::kBend, C::kBender, C::kCutoff1, C::kCutoff2 })
        m_Common.m_Weights[e] = SmoothingWeight(50.0f, fRate);
    // The values from kOscShare on get the setting 8, except those from kMin up to but without
    // kShare, which keep the 20 from above.
    for (size_t i = C::kOscShare; i < C::kNumValues; ++i)
        if (i < C::kMin || i >= C::kShare)
            m_Common.m_Weights[i] = SmoothingWeight(8.0f, fRate);
    Set(C::kDrive, 0.5f);
    // Room for one entry per line, so that ListFills can build its lists anew while playing
    // without allocating.
    m_vFills.reserve(L::kNumControls);
    m_vCleared.reserve(L::kNumControls);
    m_vOfGroup.reserve(L::kNumControls);
    Set(C::kVecMix, 1.0f);
    Set(C::kVecXY, 1.0f);
    // Comes last because it connects the voices to the lines and builds the fill lists from the
    // router and the waves.
    Rewire();
}

// Settings

void CVela2Backplane::SetOscOn(int i, bool bOn)
{
    // Only noted: a wave that sounds has to fade out first, which TakeWaves does over several
    // blocks.
    m_aOscs[i].m_bOn = bOn;
    m_bNewWaves = true;
}
void CVela2Backplane::SetOscWave(int i, float fValue)
{
    m_aOscs[i].m_fValue = fValue;
    m_bNewWaves = true;
}
void CVela2Backplane::SetOscTable(int i, long lWave)
{
    // Reaches the voices at once, without the fade that a new wave gets.
    ForVoices([=](V& v) { v.m_aOscs[i].m_Table.SetWaveform(lWave); });
}

bool CVela2Backplane::IsAssigned(long lController) const
{
    return std::find(m_alCtrlAssign, std::end(m_alCtrlAssign), lController) != std::end(m_alCtrlAssign);
}

// The slot begins at 0: else the old controller's value would stay for good
void CVela2Backplane::SetCtrlAssign(int iSlot, long lController)
{
    if (std::exchange(m_alCtrlAssign[iSlot], lController) != lController) {
        Set(C::EValue(C::kCtrlA + size_t(iSlot)), 0.0f);
        ForVoices([=](V& v) { v.m_OwnTo[1 + iSlot] = 0.0f; });
    }
    // An assigned expression controller no longer scales the volume, so the scaling goes back to
    // full; otherwise its last value would stay in force. This line also runs if the assignment is
    // the same as before.
    if (lController == kExpression)
        SetScalingByExpression(1.0f);
    // Controllers 7 and 10 give up their usual volume and pan while a slot uses them.
    EnableMidiVol(!IsAssigned(7));
    EnableMidiPan(!IsAssigned(10));
}

void CVela2Backplane::SetPan(long lVoices, float fWidth)
{
    // Spreads the voices evenly around 0.5: four voices and a width of 1 give 0, 1/3, 2/3 and 1. A
    // single voice is handled apart, as the formula would divide by 0.
    for (long v = 0; v < std::min(lVoices, kVoices); ++v)
        Voice(v).SetPlace(lVoices < 2 ? 0.5f
                                      : 0.5f + (float(v) - 0.5f * float(lVoices - 1)) * fWidth / float(lVoices - 1));
}
void CVela2Backplane::SetPanLeftRight(float fWidth)
{
    // The lower half of the voices goes to one side and the upper half to the other: a width of
    // 0.4 gives 0.3 and 0.7.
    for (long v = 0; v < kVoices; ++v)
        Voice(v).SetPlace(0.5f + (v < kVoices / 2 ? -0.5f : 0.5f) * fWidth);
}

void CVela2Backplane::TakeChanges(bool bSilent)
{
    // The brightness controller shifts a cutoff by up to 0.6 either way: 0.5 changes nothing, and
    // 1 adds 0.6. It is added anew to the stored cutoff each time, so shifts don't pile up.
    for (size_t i = 0; i < 2; ++i)
        Set(C::EValue(C::kCutoff1 + i),
            m_afCutoffs[i] + (m_abBrightness[i] ? (2.0f * m_fBrightness - 1.0f) * 0.6f : 0.0f));
    // Only a change in which lines are read or written needs new connections; Rewire also renews
    // the fill lists.
    if (m_Router.Update(m_Common, bSilent))
        Rewire();
    if (m_bNewWaves)
        TakeWaves(bSilent);
    if (m_bNewPoints)
        TakePoints(bSilent);
    // Has to follow all the steps above: their new targets become the current values as well, so
    // the first note hears no glide.
    if (bSilent)
        m_Common.m_From = m_Common.m_To;
}

void CVela2Backplane::TakeWaves(bool bSilent)
{
    // A new wave takes two stages. While the old sound is audible, its share goes to 0 and the
    // flag stays up, so that the next block asks again. Once it is gone, the voices get the new
    // wave and the share rises from 0.
    TVela2Wave aWanted[3];
    bool abNew[3], bFaded = true;
    for (int i = 0; i < 3; ++i) {
        const TOsc& osc = m_aOscs[i];
        aWanted[i] = osc.m_bOn ? TVela2Wave::FromValue(i, osc.m_fValue) : TVela2Wave{};
        // Compared with the wave that is heard, not with the last setting: going back during the
        // fade finds no difference, and the share returns to 1.
        abNew[i] = !aWanted[i].SoundsAs(osc.m_Heard);
    }
    // Whether one is heard through the other
    const auto isTied = [](TVela2Wave const& first, TVela2Wave const& second) {
        return first.m_eKind == TVela2Wave::kFM || second.m_bRing;
    };
    // If one of the first two is heard through the other, now or after the change, a switch in
    // either would click in both. So both fade.
    if ((abNew[0] || abNew[1]) && (isTied(aWanted[0], aWanted[1]) || isTied(m_aOscs[0].m_Heard, m_aOscs[1].m_Heard)))
        abNew[0] = abNew[1] = true;
    // An oscillator that changes but is off needs no fade. All that do change wait for the
    // slowest, so they switch together.
    for (size_t i = 0; i < 3; ++i) {
        const bool bSounds = m_aOscs[i].m_Heard.m_eKind != TVela2Wave::kOff;
        bFaded = bFaded && (!abNew[i] || !bSounds || m_Common.m_From[C::kOscShare + i] < C::kGone);
    }
    bFaded = bFaded || bSilent;
    m_bNewWaves = !bFaded;
    for (int i = 0; i < 3; ++i) {
        if (abNew[i] && !bFaded) {
            Set(C::EValue(C::kOscShare + size_t(i)), 0.0f);
            continue;
        }
        // The new wave fades in from 0, even if a little of the old share was left below kGone.
        if (abNew[i])
            m_Common.m_From[C::kOscShare + size_t(i)] = 0.0f;
        Set(C::EValue(C::kOscShare + size_t(i)), 1.0f);
        if (aWanted[i].m_eKind == TVela2Wave::kFM) {
            // The FM index glides as a common value while the wave stays FM. A wave that has just
            // become FM begins with its index in place.
            Set(C::kFMIndex, aWanted[i].m_fShape);
            if (abNew[i])
                m_Common.m_From[C::kFMIndex] = aWanted[i].m_fShape;
        }
        m_aOscs[i].m_Heard = aWanted[i];
        // Also for waves that count as unchanged, whose settings may still have moved without
        // needing a fade.
        ForVoices([&](V& v) { v.SetWave(i, aWanted[i]); });
    }
    ListFills();
}

// A voice that sounds goes on where it is, though its points have other numbers then
void CVela2Backplane::EditPoints(TVela2Points const& points)
{
    // The edit counter tells whether the voices know all inserts and deletes already.
    if (m_Points.m_uEdits == points.m_uEdits)
        return;
    // Replays the missed edits in order, the oldest first: with 5 known and 7 made, n = 2 reads
    // entry 5 and n = 1 entry 6, each modulo the ring's size. No more than kEdits can be replayed,
    // as older ones are overwritten. A negative fraction marks a deletion.
    for (uint32_t n = std::min(points.m_uEdits - m_Points.m_uEdits, TVela2Points::kEdits); n > 0; --n) {
        const TVela2Points::TEdit edit = points.m_aEdits[(points.m_uEdits - n) % TVela2Points::kEdits];
        ForVoices([=](V& v) {
            if (edit.m_fFraction < 0.0f)
                v.m_Vector.DeleteBreakpoint(edit.m_iPoint);
            else
                v.m_Vector.InsertBreakpoint(edit.m_iPoint, edit.m_fFraction);
        });
    }
    m_Points.m_aEdits = points.m_aEdits;
    m_Points.m_uEdits = points.m_uEdits;
    // All voices got the same edits, so the first one can tell what the points became. The stored
    // copy has to match the envelopes, because SetPoints and TakePoints compare against it.
    CSegEnvV const& envelope = m_avpVoices[0]->m_Vector;
    for (long i = 0; i < long(TVela2Points::kPoints); ++i)
        if (float const* const pLevels = envelope.GetLevel(i)) {
            std::copy_n(pLevels, TVela2Points::kDims, m_Points.m_aLevels[i].begin());
            m_Points.m_afTimes[i] = envelope.GetTime(i);
        } else { // behind the end, where edits may have left any values
            m_Points.m_aLevels[i] = points.m_aLevels[i];
            m_Points.m_afTimes[i] = points.m_afTimes[i];
            ForVoices([&](V& v) {
                v.m_Vector.SetLevel(i, points.m_aLevels[i].data());
                v.m_Vector.SetTime(i, points.m_afTimes[i], 0);
            });
        }
}

// Times count from the next segment on. Levels glide, because a voice may stand on a point that is being moved.
void CVela2Backplane::SetPoints(TVela2Points const& points)
{
    // Edits go first: times and levels below are compared point by point, which makes sense only
    // with equal numbering.
    EditPoints(points);
    for (long i = 1; i < long(TVela2Points::kPoints); ++i)
        if (const float f = points.m_afTimes[i]; f != m_Points.m_afTimes[i])
            ForVoices([=](V& v) { v.m_Vector.SetTime(i, f, 0); });
    m_Points.m_afTimes = points.m_afTimes;
    // The levels are only remembered as a target here; TakePoints moves towards them block by
    // block.
    m_PointsTo = points;
    m_bNewPoints = true;
}

void CVela2Backplane::TakePoints(bool bSilent)
{
    // The fixed levels are common values with a smoothing of their own, so they need only a
    // target.
    m_Points.m_aFixed = m_PointsTo.m_aFixed;
    static constexpr C::EValue kFixed[] = { C::kLevel1, C::kLevel2, C::kLevel3, C::kPadX, C::kPadY };
    for (size_t d = 0; d < TVela2Points::kDims; ++d)
        Set(kFixed[d], m_PointsTo.m_aFixed[d]);

    // This glide advances once per block, so its weight is computed from the block's length and
    // has to be taken anew each time. Silence gives 1, which reaches the target at once.
    const float fWeight = bSilent ? 1.0f : SmoothingWeight(20.0f, m_pProcData.m_fFs / float(m_pProcData.m_lFrames));
    for (size_t i = 0; i < TVela2Points::kPoints; ++i) {
        TVela2Points::TLevels& levels = m_Points.m_aLevels[i];
        TVela2Points::TLevels const& to = m_PointsTo.m_aLevels[i];
        if (levels == to)
            continue;
        // Each block covers a part of what is left: a weight of 0.25 from 0 to 1 gives 0.25, then
        // 0.4375. Less than 0.0001 away, the level takes the target exactly; otherwise the glide
        // would never end.
        const auto glide = [&](float const* pFrom) {
            TVela2Points::TLevels next = to;
            for (size_t d = 0; d < TVela2Points::kDims; ++d)
                if (const float fWay = to[d] - pFrom[d]; std::abs(fWay) >= 1e-4f)
                    next[d] = pFrom[d] + fWeight * fWay;
            return next;
        };
        // The stored copy decides when the glide is over. Once it has arrived, every voice gets
        // the target itself, whatever its own level was.
        levels = glide(levels.data());
        ForVoices([&](V& v) { // each from its own level: new notes begin with the levels as set
            float const* const pOwn = levels == to ? nullptr : v.m_Vector.GetLevel(long(i));
            v.m_Vector.SetLevel(long(i), (pOwn ? glide(pOwn) : to).data());
        });
    }
    // Stays up until all points have arrived, so that the next block continues.
    m_bNewPoints = m_Points != m_PointsTo;
}

// Connects nodes to the lines that routes write
void CVela2Backplane::Rewire()
{
    // A line that routes no longer write would keep its last values, so all of them are cleared
    // before the connections change.
    for (int e = L::kWave1; e <= L::kCurve; ++e)
        std::fill_n(m_Lines[L::EControl(e)], 4 * m_pProcData.m_lNumControlBlocks, 0.0f);
    // A node whose line no route writes gets a null pointer in place of a line of zeros.
    const auto line = [this](int e) { return m_Router.IsWritten(L::EControl(e)) ? m_Lines[L::EControl(e)] : nullptr; };
    ForVoices([&](V& v) {
        v.m_Lfo.SetModulation(0, line(L::kLfoRate));
        v.m_Lfo.SetModulation(1, line(L::kAsymmetry));
        v.m_Lfo.SetModulation(2, line(L::kCurve));
        for (int i = 0; i < 3; ++i) {
            v.m_aOscs[i].m_Table.SetModulation(1, line(L::kWave1 + i));
            v.m_aOscs[i].m_Table.SetModulation(2, line(L::kWaveB1 + i));
        }
        v.m_Noise.SetModulation(0, line(L::kWave3));
    });
    ListFills();
}

// Notes

void CVela2Backplane::Reset()
{
    ForVoices([](V& v) { v.Reset(); });
    ResetPhases();
    m_Lfo2.Reset();
    m_Env1.Reset();
    m_SideChain.Reset();
    ResetVoiceUsed();
    m_lNumVoicesInUse = 0;
    // The next note or block then takes all settings at once, without glides.
    m_bRests = true;
}

// Values of the sources that are known as a note starts
float CVela2Backplane::ValueAtStart(V const& voice, L::EControl e, float fPitch, float fVelocity, float fRandom1,
                                    float fRandom2)
{
    // Uses the targets rather than the gliding values, so the note starts with what the
    // controllers say now.
    const auto common = [this](C::EValue eValue) { return m_Common.m_To[eValue]; };
    const auto own = [&](int i) { return m_bOwnControllers ? voice.m_OwnTo[i] : 0.0f; };
    // The pressure of a voice that is off belongs to its former note and is left out.
    const float fWheel = common(C::kWheel) + own(0),
                fTouch = common(C::kTouch) + (voice.IsOn() ? voice.m_To[V::kPressure] : 0.0f);
    switch (e) {
    case L::kOnes: return 1.0f;
    // Key 60 is the centre with 0; key 72 gives 12 * 0.016723806, about 0.2.
    case L::kKeyboard: return (fPitch - 60.0f) * kKeyToMod;
    case L::kVelocity: return fVelocity;
    case L::kBender: return common(C::kBender);
    case L::kWheel: return fWheel;
    case L::kTouch: return fTouch;
    case L::kWheelTouch: return fWheel + fTouch;
    case L::kRandom1: return fRandom1;
    case L::kRandom2: return fRandom2;
    // These generators have run only up to the last block, so the last control block that was
    // reached is read. All four voices have the same value there, and the first one is enough.
    case L::kLfo2:
    case L::kSideChain: return m_Lines[e][4 * m_lReached];
    // Other sources, such as the envelopes and LFO 1, count as 0 when the note starts.
    default:
        return e >= L::kCtrlA && e <= L::kCtrlF
                   ? common(C::EValue(C::kCtrlA + size_t(e - L::kCtrlA))) + own(1 + e - L::kCtrlA)
                   : 0.0f;
    }
}

void CVela2Backplane::Start(long lVoice, float fTuning, float fPitch, float fVelocity, long lMode)
{
    // After silence the settings are taken over first, because the routes below already read them.
    if (m_bRests)
        TakeChanges(true);
    V& voice = Voice(lVoice);
    // A new note begins with the bend where the player holds it. The common bend therefore jumps
    // to its target, and what was left of its glide goes to every voice, so those that sound move
    // on smoothly. The new voice itself carries none. A voice that is still on has to glide like
    // the others, so nothing jumps for it.
    if (!voice.IsOn()) {
        ForVoices([fLeft = m_Common.Jump(C::kBend)](V& v) { v.m_fBendLeft += fLeft; });
        voice.m_fBendLeft = 0.0f;
    }
    // Drawn once and used twice: the routes at the note's start and the voice itself have to see
    // the same random values.
    const float fRandom1 = m_Random(), fRandom2 = m_Random();
    const auto mods = m_Router.AtNoteStart(
        [&](L::EControl e) { return ValueAtStart(voice, e, fPitch, fVelocity, fRandom1, fRandom2); });
    // A legato note glides to its detune; any other start sets it at once.
    SetNoteDetune(lVoice, fTuning, lMode != kStartLegato);
    // While levels are still gliding, a voice that was off begins with their targets. One that
    // sounds keeps its levels, as they would jump.
    for (size_t i = 0; i < TVela2Points::kPoints && m_bNewPoints && !voice.IsOn(); ++i)
        voice.m_Vector.SetLevel(long(i), m_PointsTo.m_aLevels[i].data());
    voice.Start(fPitch, fVelocity, lMode, fRandom1, fRandom2, GetGenericVoicePanOffset(), mods, m_fHeadStart);
    m_abVoiceInUse[lVoice] = true;
}

bool CVela2Backplane::SetNoteDetune(long lVoice, float fSemitones, bool bAtOnce)
{
    Voice(lVoice).Set(V::kDetune, fSemitones, bAtOnce);
    return true;
}

void CVela2Backplane::StartEnv1()
{
    // Tells Process that stored controls no longer hold. Time that the old run hadn't caught up
    // with is dropped, since the envelope begins anew.
    m_bTouched = true;
    m_fEnv1Behind = 0.0f;
    m_Env1.SetStart(0.0f, true);
    m_Env1.Start();
}
void CVela2Backplane::FirstVoiceOn(float, long)
{
    if (m_lEnv1Trigger == 1)
        StartEnv1();
}
void CVela2Backplane::AnyVoiceOn()
{
    if (m_lEnv1Trigger == 2)
        StartEnv1();
}
void CVela2Backplane::LastVoiceOff()
{
    // Envelope 1 may have been skipped while no route read it. It first makes up for that time, so
    // the release starts from the level it should have reached by now.
    m_bTouched = true;
    if (m_lEnv1Trigger >= 1) {
        m_Env1.CatchUp(std::exchange(m_fEnv1Behind, 0.0f));
        m_Env1.Stop();
    }
}

void CVela2Backplane::OnSetControlChange(long lController, float fValue)
{
    // The loop goes on after a match, since several slots may use the same controller.
    for (size_t i = 0; i < 6; ++i)
        if (m_alCtrlAssign[i] == lController)
            Set(C::EValue(C::kCtrlA + i), fValue);
    if (lController == kExpression && !IsAssigned(kExpression))
        SetScalingByExpression(fValue);
    // Only stored here; TakeChanges adds it to the cutoffs before the next block.
    if (lController == kBrightnessControl && (m_abBrightness[0] || m_abBrightness[1]))
        m_fBrightness = fValue;
}

void CVela2Backplane::OnSetVoiceControlChange(long lVoice, long lController, float fValue)
{
    // Place 0 belongs to the modulation wheel and places 1 to 6 to the assignable slots;
    // ValueAtStart and RunControls count the same way.
    V& voice = Voice(lVoice);
    if (lController == kCCModWheel)
        voice.m_OwnTo[0] = fValue;
    for (int i = 0; i < 6; ++i)
        if (m_alCtrlAssign[i] == lController)
            voice.m_OwnTo[1 + i] = fValue;
}

// Sound

void CVela2Backplane::Process(float** ppIn, float** ppOut)
{
    const long lFrames = m_pProcData.m_lFrames;
    // Leaves before any flag is taken, so an empty block loses no change.
    if (lFrames < 1)
        return;
    TakeChanges(m_bRests);
    m_Common.Begin(m_pProcData);
    m_Router.Begin(m_Common, m_Lines);
    // Lines filled with constant settings are valid only as long as no common value moves.
    if (!m_Common.IsAsBefore())
        m_lFilled = 0;
    // The exchange stands first, so the flag is cleared in any case. Any event or moving value
    // makes all groups compute their controls again.
    if (std::exchange(m_bTouched, false) || !m_Common.IsAsBefore())
        for (TResting& resting : m_aResting)
            resting.m_bRests = false;
    m_lGroup = 0;
    V* apOn[kVoices];
    long lOn = 0;
    ForVoicesInUse([&, this](long v) {
        V& voice = *m_avpVoices[v];
        // The assignment is meant: it frees voices that have ended and collects the others in one
        // pass.
        if ((m_abVoiceInUse[v] = voice.IsOn()))
            apOn[lOn++] = &voice;
    });
    m_lNumVoicesInUse = lOn;
    m_bRests = lOn == 0;
    RunShared(ppIn);
    if (lOn > 0) {
        m_bFirstGroup = true;
        long lWaiting = 0;
        // Two groups are held back so that their filters can run together: 12 voices make three
        // groups, the first two rendered as a pair and the third alone below.
        ForGroups(apOn, lOn, [&, this](TGroup const& group) {
            m_aGroups[lWaiting++] = group;
            if (lWaiting == 2 || m_lNumOutputs > 2) // surround has no second set of lines
                Render(std::exchange(lWaiting, 0));
        });
        if (lWaiting > 0)
            Render(lWaiting);
        // The four places of each frame become one sample per output. If no voice is on, this is
        // skipped and the outputs are not written.
        for (size_t c = 0; c < size_t(m_lNumOutputs); ++c)
            CompressInterleavedBuffer(m_vSums[c].data(), ppOut[c], 4, 4, lFrames);
    }
    m_Common.End(m_pProcData);
    // Remembers the last control block, where ValueAtStart reads LFO 2 and the side chain for
    // notes before the next block.
    m_lReached = m_pProcData.m_lNumSubBlocks - 1;
}

// Runs what is the same for all voices
void CVela2Backplane::RunShared(float** ppIn)
{
    // The shared generators write one value per control block; spreading gives it to all four
    // voices of a group.
    const auto spread = [this](L::EControl e) { SpreadBuffer(m_Lines[e], 4, 4, m_pProcData.m_lNumSubBlocks); };
    if (m_Router.IsRead(L::kLfo2)) {
        m_Lfo2.Process();
        spread(L::kLfo2);
    }
    if (m_Router.IsRead(L::kSideChain)) {
        m_SideChain.SetInput(0, m_lAuxCount > 0 ? ppIn[0] : nullptr);
        m_SideChain.Process();
        spread(L::kSideChain);
    }
    const bool bEnv1 = m_Router.IsRead(L::kEnv1);
    // May be a fraction: 100 frames with control blocks of 16 are 6.25. Envelopes that are skipped
    // catch up by this amount.
    m_fBlocks = float(m_pProcData.m_lFrames) / float(m_pProcData.m_lControlBlockSize);
    // One bit for each generator of a voice that is read now. Envelope 1 counts only with trigger
    // 0, as otherwise the shared one plays.
    m_uHeard = unsigned(bEnv1 && m_lEnv1Trigger == 0) << V::kEnv1 | unsigned(m_Router.IsRead(L::kEnv2)) << V::kEnv2 |
               unsigned(RunsVector()) << V::kVector | unsigned(m_Router.IsRead(L::kLfo1)) << V::kLfo;
    // While no route reads the shared envelope, only its time is added up, and CatchUp takes it
    // all when a route reads it again.
    if (m_lEnv1Trigger > 0 && !bEnv1) {
        m_fEnv1Behind += m_fBlocks;
    } else if (m_lEnv1Trigger > 0) {
        m_Env1.CatchUp(std::exchange(m_fEnv1Behind, 0.0f));
        m_Env1.Process();
        spread(L::kEnv1);
    }
}

void CVela2Backplane::ListFills()
{
    m_vFills.clear();
    m_vCleared.clear();
    m_lFilled = 0;
    // Notes whether the line has to be filled for each group again. Where routes write, the
    // previous group has left its modulation in it; elsewhere a constant can stay.
    const auto fill = [this](int eLine, size_t e, bool bAgain = false) {
        const auto line = L::EControl(eLine);
        m_vFills.push_back({ line, C::EValue(e), bAgain || m_Router.IsWritten(line) });
    };
    const bool bFM = m_aOscs[0].m_Heard.m_eKind == TVela2Wave::kFM;
    fill(L::kSineLevel, C::kSineLevel);
    fill(L::kCutoff1, C::kCutoff1);
    fill(L::kCutoff2, C::kCutoff2);
    fill(L::kReso1, C::kReso1);
    fill(L::kReso2, C::kReso2);
    fill(L::kFM, C::kFM);
    fill(L::kBlend, C::kBlend);
    // These lines have no setting of their own and start from 0 for each group. With FM the first
    // of the second wave lines is left out, because the FM index below is its base.
    for (int e = L::kWave1; e <= L::kCurve; ++e)
        if (m_Router.IsWritten(L::EControl(e)) && !(e == L::kWaveB1 && bFM))
            m_vCleared.push_back(L::EControl(e));
    if (bFM)
        fill(L::kWaveB1, C::kFMIndex);
    if (m_Router.IsRead(L::kBender))
        fill(L::kBender, C::kBender);
    // The sum of wheel and touch is built from the wheel's line, so that has to be filled even if
    // only the sum is read. It is always filled again, as the voices' own values are added to it.
    if (m_Router.IsRead(L::kWheel) || m_Router.IsRead(L::kWheelTouch))
        fill(L::kWheel, C::kWheel, true);
    for (int i = 0; i < 6; ++i)
        if (m_Router.IsRead(L::EControl(L::kCtrlA + i)))
            fill(L::kCtrlA + i, C::kCtrlA + size_t(i), true);

    // All lines that a group leaves with values of its own. Begin stores and restores them in this
    // order for a group at rest.
    m_vOfGroup = m_vCleared;
    for (L::EControl e :
         { L::kAmp, L::kPan, L::kPitch1, L::kLevel1, L::kLevel2, L::kLevel3, L::kSteps1, L::kSteps2, L::kSteps3 })
        m_vOfGroup.push_back(e);
    for (TFill const& f : m_vFills)
        if (f.m_bAgain && f.m_eLine >= L::kWave1)
            m_vOfGroup.push_back(f.m_eLine);
    // The stored values follow the old list, so no group may use them any more.
    m_bTouched = true;
}

void CVela2Backplane::Fill()
{
    const long lBlocks = m_pProcData.m_lNumSubBlocks;
    for (TFill const& fill : m_vFills) {
        // m_lFilled says how many control blocks already hold the constants. A longer block than
        // before fills its lines again.
        if (!fill.m_bAgain && m_lFilled >= lBlocks)
            continue;
        float* const pLine = m_Lines[fill.m_eLine];
        // Row 0 is the state before the block, so control block j takes row j + 1.
        for (long j = 0; j < lBlocks; ++j)
            Store4(pLine + 4 * j, Splat4(m_Common.Row(j + 1)[fill.m_eValue]));
    }
    for (L::EControl e : m_vCleared)
        std::fill_n(m_Lines[e], 4 * lBlocks, 0.0f);
    // While the values move, nothing counts as filled. At rest the longest fill so far counts: 4
    // blocks after 8 leave 8.
    m_lFilled = m_Common.Rests() ? std::max(m_lFilled, lBlocks) : 0;
}

// Fills a line with its setting, as far as the vector envelope doesn't play it
void CVela2Backplane::FillUnplayed(L::EControl eLine, C::EValue e, C::EValue ePlayed)
{
    // With the full share the envelope's own values stay untouched.
    if (m_Common.Stays(ePlayed, 1.0f))
        return;
    const bool bNone = m_Common.Stays(ePlayed, 0.0f); // the line may hold anything
    float* const pLine = m_Lines[eLine];
    for (long j = 0; j < m_pProcData.m_lNumSubBlocks; ++j) {
        CVela2Common::TRow const& row = m_Common.Row(j + 1);
        const TFloat4 vSet = Splat4(row[e]);
        // Mixes by the share: a setting of 0.2 and a played 0.8 with a share of 0.5 give 0.5.
        Store4(pLine + 4 * j, bNone ? vSet : vSet + row[ePlayed] * (Load4(pLine + 4 * j) - vSet));
    }
}

bool CVela2Backplane::RunsVector() const
{
    // The levels need the envelope as soon as their share isn't resting at 0; the pad's axes need
    // it only if a route reads them too.
    return !m_Common.Stays(C::kVecMix, 0.0f) ||
           (!m_Common.Stays(C::kVecXY, 0.0f) && (m_Router.IsRead(L::kPadX) || m_Router.IsRead(L::kPadY)));
}

// Whether the controls of a group, which have just run, stay the same until something is changed
bool CVela2Backplane::Rests(TGroup const& group)
{
    // m_bOwnRest comes from RunControls, so that has to run for the same group first. Controllers
    // of single voices rule out rest altogether.
    if (!m_Common.Rests() || !m_bOwnRest || m_bOwnControllers)
        return false;
    const bool bEnv1 = m_Router.IsRead(L::kEnv1), bEnv2 = m_Router.IsRead(L::kEnv2), bVector = RunsVector();
    for (long k = 0; k < group.m_lCount; ++k) {
        V const& voice = *group.m_apVoices[k];
        // An envelope that nothing reads may go on moving without being heard, so only those in
        // use are asked.
        if (!voice.m_Amp.Rests() || (bEnv1 && m_lEnv1Trigger == 0 && !voice.m_Env1.Rests()) ||
            (bEnv2 && !voice.m_Env2.Rests()) || (bVector && !voice.m_Vector.Rests()))
            return false;
    }
    if (bEnv1 && m_lEnv1Trigger > 0 && !m_Env1.Rests())
        return false;
    float const *const pLfo1 = m_Lines[L::kLfo1], *const pLfo2 = m_Lines[L::kLfo2],
                       *const pSideChain = m_Lines[L::kSideChain];
    // The LFOs and the side chain count as never resting, so the router is told which lines are
    // theirs; a route that follows one of them keeps the group from resting.
    return m_Router.Rests(m_Common, [=](float const* p) { return p == pLfo1 || p == pLfo2 || p == pSideChain; });
}

void CVela2Backplane::RunControls(TGroup const& group)
{
    const long lBlocks = m_pProcData.m_lNumSubBlocks;
    const auto isRead = [this](L::EControl e) { return m_Router.IsRead(e); };
    group.Run([](V& v) -> ICGen& { return v.m_Amp; });
    if (isRead(L::kEnv1) && m_lEnv1Trigger == 0)
        group.Run([](V& v) -> ICGen& { return v.m_Env1; });
    if (isRead(L::kEnv2))
        group.Run([](V& v) -> ICGen& { return v.m_Env2; });
    if (RunsVector())
        group.Run([](V& v) -> ICGen& { return v.m_Vector; });

    // Comes after the envelopes and before anything is added below.
    Fill(); // every group begins with the settings
    for (size_t i = 0; i < 3; ++i)
        FillUnplayed(L::EControl(L::kLevel1 + i), C::EValue(C::kLevel1 + i), C::kVecMix);
    for (size_t i = 0; i < 2; ++i)
        FillUnplayed(L::EControl(L::kPadX + i), C::EValue(C::kPadX + i), C::kVecXY);
    const bool bWheel = isRead(L::kWheel) || isRead(L::kWheelTouch);
    const TControlSteps steps(m_pProcData);
    // The voices' own controllers are added on top of the common values just filled in. The
    // wheel's line has to be complete here, because the sum with touch reads it further down.
    if (m_bOwnControllers) {
        const TFloat8 weight = Splat8(m_fOwnWeight), aWeights[] = { weight, weight, weight, weight };
        TVoiceControls<V> own(group, aWeights, &V::m_OwnNow, &V::m_OwnTo);
        for (long j = 0; j < lBlocks; ++j) {
            own.Step(steps.Share(j));
            const auto add = [&](L::EControl e, int i) {
                float* const p = m_Lines[e] + 4 * j;
                Store4(p, Load4(p) + own[i]);
            };
            if (bWheel)
                add(L::kWheel, 0);
            for (int i = 0; i < 6; ++i)
                if (isRead(L::EControl(L::kCtrlA + i)))
                    add(L::EControl(L::kCtrlA + i), 1 + i);
        }
        own.Keep(group);
    }
    const TFloat8 aWeights[] = { group.m_apVoices[0]->m_Weights, group.m_apVoices[1]->m_Weights,
                                 group.m_apVoices[2]->m_Weights, group.m_apVoices[3]->m_Weights };
    TVoiceControls<V> own(group, aWeights);
    TBendLeft<V> bendLeft(group);
    for (long j = 0, lTo; j < lBlocks; j = lTo) {
        own.Step(steps.Share(j));
        // The rest of a bend glides with the same weight as the common bend, so both move alike.
        bendLeft.Step(WeightOfShare(m_Common.m_Weights[C::kBend], steps.Share(j)));
        const bool bRest = own.Rests() && bendLeft.Rests();
        // As soon as nothing moves, this step's values are written to the end of the block and the
        // loop ends: at rest from step 2 of 8, it fills 2 to 7 at once.
        lTo = bRest && m_Common.Rests() ? lBlocks : j + 1; // mostly nothing changes any more
        // The first step decides: the targets don't change within a block, so what rests there
        // rests throughout. A first step with only a part of a control block doesn't count.
        if (j == 0)
            m_bOwnRest = bRest && steps.Share(0) == 1.0f;
        CVela2Common::TRow const& common = m_Common.Row(j + 1);
        const auto store = [=, this](L::EControl e, TFloat4 v) {
            float* const p = m_Lines[e];
            for (long i = j; i < lTo; ++i)
                Store4(p + 4 * i, v);
        };
        const auto storeRead = [&](L::EControl e, TFloat4 v) {
            if (isRead(e))
                store(e, v);
        };
        // The key without any bend serves the keyboard source, so bending moves the pitch but not
        // what follows the keyboard.
        const TFloat4 key = own[V::kDetune] + own[V::kPitch],
                      pitch = key + own[V::kBend] + bendLeft.Value() + common[C::kBend];
        const TFloat4 touch = own[V::kPressure] + common[C::kTouch];
        store(L::kPitch1, pitch);
        store(L::kPitch2, pitch);
        store(L::kPitch3, pitch);
        store(L::kPan, own[V::kPan]);
        storeRead(L::kKeyboard, kKeyToMod * (key - 60.0f));
        storeRead(L::kVelocity, own[V::kVelocity]);
        storeRead(L::kTouch, touch);
        storeRead(L::kRandom1, own[V::kRandom1]);
        storeRead(L::kRandom2, own[V::kRandom2]);
        for (long i = j; i < lTo && isRead(L::kWheelTouch); ++i)
            Store4(m_Lines[L::kWheelTouch] + 4 * i, touch + Load4(m_Lines[L::kWheel] + 4 * i));
    }
    own.Keep(group);
    bendLeft.Keep(group);

    // LFO 1 stands between two passes of the router: its rate, asymmetry and curve may be written
    // by routes, while other routes read its output.
    m_Router.Run(true, m_Common, lBlocks);
    if (isRead(L::kLfo1))
        group.Run([](V& v) -> ICGen& { return v.m_Lfo; });
    m_Router.Run(false, m_Common, lBlocks);
}

void CVela2Backplane::RunOscillators(TGroup const& group, bool bSine, bool bRests)
{
    using W = TVela2Wave;
    const bool bSync = m_aOscs[1].m_Heard.IsSynced() || m_aOscs[2].m_Heard.IsSynced();
    for (size_t i = 0; i < 3; ++i) {
        // With sync the first oscillator's pitch node runs for each voice on its own and even at
        // rest.
        if (i == 0 && bSync) {
            group.Run([](V& v) -> ICGen& { return v.m_aOscs[0].m_Pitch; });
        } else if (!bRests && (m_aOscs[i].m_Heard.m_eKind != W::kOff || (i == 0 && bSine))) {
            ICGen* const p = &group.m_apVoices[0]->m_aOscs[i].m_Pitch; // all voices have the same settings
            ICGen* ap[] = { p, p, p, p };
            p->Process(4, 4, ap);
        }
    }
    // Told to every voice in each block, whether the sine runs or not.
    for (V* p : group.m_apVoices)
        p->RunSine(bSine);
    if (bSine)
        group.Run([](V& v) -> ICGen& { return v.m_Sine; });
    for (size_t i : { size_t(2), size_t(1), size_t(0) }) // the second one may move the first one's phase
        switch (m_aOscs[i].m_Heard.m_eKind) {
        case W::kAnalog: group.Run([i](V& v) -> ICGen& { return v.m_aOscs[i].m_Analog; }); break;
        case W::kTable: group.Run([i](V& v) -> ICGen& { return v.m_aOscs[i].m_Table; }); break;
        case W::kFM: group.Run([](V& v) -> ICGen& { return v.m_FM; }); break;
        case W::kNoise: group.Run([](V& v) -> ICGen& { return v.m_Noise; }); break;
        case W::kOff: break;
        }
}

// Runs all that comes before the filters
void CVela2Backplane::Begin(TGroup const& group, CVela2Mixer& mixer)
{
    // Filters have to read the lines of the mixer that this group uses, and that may differ from
    // one block to the next.
    for (V* p : group.m_apVoices)
        p->WireFilters(mixer.Lines());
    // Only the voices that really play are advanced; the group may have been filled up to four.
    for (long k = 0; k < group.m_lCount; ++k)
        group.m_apVoices[k]->Follow(m_uHeard, m_fBlocks);
    const long lBlocks = m_pProcData.m_lNumSubBlocks;
    // The stored state belongs to the group's place in the block. It is used only if the same
    // voices are there again and the constants reach as far as this block.
    TResting& resting = m_aResting[m_lGroup++];
    const bool bRests = m_lFilled >= lBlocks && resting.m_bRests && resting.m_Group == group;
    if (bRests) {
        for (size_t i = 0; i < m_vOfGroup.size(); ++i) {
            float* const pLine = m_Lines[m_vOfGroup[i]];
            for (long j = 0; j < lBlocks; ++j)
                Store4(pLine + 4 * j, resting.m_aValues[i]);
        }
        if (m_Router.IsRead(L::kLfo1)) // goes on, though nothing is heard of it
            group.Run([](V& v) -> ICGen& { return v.m_Lfo; });
    } else {
        RunControls(group);
    }
    const bool bFM = IsHeard(L::kFM, C::kFM);
    CVela2Mixer::TParts parts{ {}, m_aOscs[1].m_Heard.m_bRing, IsHeard(L::kSineLevel, C::kSineLevel), bFM };
    for (int i = 0; i < 3; ++i)
        parts.m_abOscs[i] = m_aOscs[i].m_Heard.m_eKind != TVela2Wave::kOff;
    // The sine starts in phase with the first oscillator. If that is off, the sine runs on, heard or not.
    RunOscillators(group, parts.m_bSine || bFM || !parts.m_abOscs[0], bRests);
    // Asked only after the oscillators have run, because the step lines that they write are stored
    // too.
    if (!bRests && (resting.m_bRests = Rests(group))) {
        resting.m_Group = group;
        for (size_t i = 0; i < m_vOfGroup.size(); ++i)
            resting.m_aValues[i] = Load4(m_Lines[m_vOfGroup[i]] + 4 * (lBlocks - 1)); // where they came to rest
    }
    mixer.Begin(group, m_Common, m_Router, parts, bRests);
}

template <class F> void CVela2Backplane::RunFilters(long lGroups, bool (CVela2Mixer::*pUses)() const, F&& filter)
{
    // Has to choose the same mixers as Render: both for two groups, the second one for a single
    // group.
    CVela2Mixer const* const pMixers = m_aMixers + 2 - lGroups;
    // Two groups run together only if both use this filter; otherwise each is run or reset on its
    // own.
    if (lGroups == 2 && (pMixers[0].*pUses)() && (pMixers[1].*pUses)())
        return m_aGroups[0].RunWith(m_aGroups[1], filter);
    for (long g = 0; g < lGroups; ++g)
        if ((pMixers[g].*pUses)())
            m_aGroups[g].Run(filter);
        else
            for (V* p : m_aGroups[g].m_apVoices) // old sound in the filter would ring once it is heard again
                filter(*p).Reset();
}

void CVela2Backplane::Render(long lGroups)
{
    CVela2Mixer* const pMixers = m_aMixers + 2 - lGroups; // the last group can stay in the common lines
    // The second Begin overwrites the common lines. The first mixer therefore keeps what its group
    // still needs in the other set of lines.
    for (long g = 0; g < lGroups; ++g)
        Begin(m_aGroups[g], pMixers[g]);
    RunFilters(lGroups, &CVela2Mixer::UsesFirst, [](V& v) -> ICGen& { return v.m_Filter1; });
    // Stands between the filters, as the second one may take what the first one gives.
    for (long g = 0; g < lGroups; ++g)
        pMixers[g].Continue(m_Common);
    RunFilters(lGroups, &CVela2Mixer::UsesSecond, [](V& v) -> ICGen& { return v.m_Filter2; });
    for (long g = 0; g < lGroups; ++g)
        Add(m_aGroups[g], pMixers[g]);
}

void CVela2Backplane::Add(TGroup const& group, CVela2Mixer& mixer)
{
    float* const pSound = mixer.Finish();
    float const *const pAmp = mixer.Lines()[L::kAmp], *const pMod = mixer.Lines()[L::kAmpMod],
                       *const pPan = mixer.Lines()[L::kPan];
    // The modulation acts as a factor around 1: an amplitude of 0.8 with -0.5 gives 0.4, and -1
    // silences the voice.
    const auto amp = [=](long j) { return Load4(pAmp + 4 * j) * (1.0f + Load4(pMod + 4 * j)); };
    // The first group of a block overwrites the sums and later ones add to them, which saves
    // clearing them.
    const bool bFirst = std::exchange(m_bFirstGroup, false);
    // The panners add to the sums, so here the first group does have to clear them; for later
    // groups the length is 0. The voices go through a spare line to their panners, which spread
    // them over the outputs.
    if (m_lNumOutputs > 2) {
        for (auto& sum : m_vSums)
            std::fill_n(sum.data(), bFirst ? 4 * m_pProcData.m_lFrames : 0, 0.0f);
        const auto gains = [&](long j, TFloat4& mono, TFloat4& none) {
            mono = 0.5f * amp(j);
            none = TFloat4{};
        };
        // These lines are free by now
        AddVoices(group, m_pProcData, pSound, m_Lines[L::kMarks], m_Lines[L::kSine], true, gains);
        return group.Run([](V& v) -> ICGen& { return *v.m_pSurround; });
    }
    const auto gains = [&](long j, TFloat4& left, TFloat4& right) {
        // Routes can push the pan beyond its ends, hence the limits. The place is the share of the
        // left side: 0.25 gives left a quarter and right three quarters of the amplitude.
        const TFloat4 p = Min4(Max4(Load4(pPan + 4 * j), TFloat4{}), Splat4(1.0f)), a = amp(j);
        left = a * p;
        right = a * (1.0f - p);
    };
    AddVoices(group, m_pProcData, pSound, m_vSums[0].data(), m_vSums[1].data(), bFirst, gains, mixer.IsSteady());
}
}
