/*
 * Plays polyphonic sine notes in three layers: the instrument turns parameters into settings, the
 * backplane picks the voices that sound, and a voice runs its sources, envelope, oscillator and
 * mixer. For each call the backplane computes the shared bend and pressure, clears the output
 * lines, then runs the voices singly or in interleaved groups of four. All voices work in the same
 * control and audio lines, so what one leaves there lasts only until the next one runs; only the
 * output lines add up. A change to a voice's sources raises a flag, and while it is down a group
 * skips its sources and uses stored values.
 */
#include "synth/template/SynthTemplate.h"
#include "dsp/Units.h"
#include "platform/Convert.h"
#include "platform/Memory.h"
#include "platform/SystemServices.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

// A voice

CSynthTemplateVoice::CSynthTemplateVoice(CProcData& procData, float* pControl, float* pAudio, int iOutputs,
                                         float* pfAngles)
    : m_ProcData(procData), m_pControl(pControl), m_lLineLength(4 * procData.m_lNumControlBlocks),
      m_Velocity(procData, 0), m_Detune(procData, 0), m_Pitch(procData, 0), m_Bend(procData, 0),
      m_Pressure(procData, 0), m_Envelope(procData), m_Osc(procData), m_Mixer(procData, 1, iOutputs, pfAngles)
{
    m_Velocity.SetOutput(0, Line(kLineVelocity));
    // Detune has no input, so it overwrites the pitch line; pitch and bend then add to it.
    // ProcessSources has to keep that order, or sums from earlier calls would remain in the line.
    m_Detune.SetOutput(0, Line(kLinePitch));
    m_Detune.SetTime(10.0f);
    for (CSource* pSource : { &m_Pitch, &m_Bend }) { // each adds to what stands there
        pSource->SetInput(0, Line(kLinePitch));
        pSource->SetOutput(0, Line(kLinePitch));
    }
    m_Bend.SetTime(10.0f);
    m_Envelope.SetOutput(0, Line(kLineLevel));
    m_Envelope.SetAttack(10.0f);
    m_Envelope.SetMaxVeloAttack(10.0f);
    m_Envelope.SetDecay(100.0f);
    m_Envelope.SetSustain(0.5f);
    m_Envelope.SetRelease(100.0f);
    m_Envelope.SetStopOnSusNull(true);
    m_Pressure.SetOutput(0, Line(kLineVoicePressure));
    m_Pressure.SetTime(20.0f);
    // Not the pitch line: Process first adds the shared bend and writes the sum here.
    m_Osc.SetModulation(0, Line(kLineFrequency));
    m_Osc.SetStepBuffer(Line(kLineSteps)); // shared, so that four voices run side by side
    m_Osc.SetOutput(0, pAudio);
    m_Mixer.SetInput(0, pAudio);
    for (long c = 0; c < iOutputs; ++c)
        m_Mixer.SetOutput(c, pAudio + (c + 1) * 4 * procData.m_lMaxFrames);
    // When the mixer runs, this line holds more than the envelope: Process has already worked
    // velocity and pressure into it in place.
    m_Mixer.SetModulation(0, 0, Line(kLineLevel));
    m_Mixer.SetLevelModOffset(0, 0.0f);
    m_Mixer.SetLevelModScale(0, 1.0f);
    m_Mixer.SetImposeLevel(1.0f);
}

void CSynthTemplateVoice::Reset()
{
    for (CSource* pSource : { &m_Velocity, &m_Detune, &m_Pitch, &m_Bend, &m_Pressure })
        pSource->Reset();
    // m_vStill dates from before the reset; the flag makes the next call run the sources and renew
    // it.
    m_bMoves.Exchange(true);
    m_Envelope.Reset();
    m_Osc.Reset();
    m_Mixer.Reset();
}

// A legato start changes only velocity and pitch, while envelope and oscillator run on. Modes
// beyond legato do nothing. Only kStartAttack drops the pressure of the previous note.
void CSynthTemplateVoice::Start(float fPitch, float fVelocity, long lMode)
{
    if (lMode > kStartLegato)
        return;
    Set(m_Velocity, fVelocity, false);
    Set(m_Pitch, fPitch, false);
    if (lMode == kStartLegato)
        return;
    m_Bend.Reset();
    m_Mixer.SetStart(60.0f, false); // takes over the pan
    if (lMode == kStartAttack)
        Set(m_Pressure, 0.0f, true);
    // A restart of a voice that has already gone idle counts as a fresh start, oscillator
    // included.
    const bool bGoesOn = lMode == kStartRestart && GetSignal(); // from where it is: a jump would click
    m_Envelope.SetStart(fVelocity, !bGoesOn);
    m_Envelope.Start();
    if (!bGoesOn)
        m_Osc.Start();
}

// From three blocks on, the envelope gets one less: 8 becomes 7, but 2 stays 2.
long CSynthTemplateVoice::Shutdown(long lBlocks)
{
    m_Envelope.Shutdown(lBlocks >= 3 ? lBlocks - 1 : lBlocks);
    return 1;
}

// One kind of node for all voices of a group at once
template <class F> void CSynthTemplateVoice::Group(long lStride, long lCount, CSynthTemplateVoice** ppVoices, F&& node)
{
    // A stride of 1 means a voice on its own, and only the first pointer is read. Otherwise all
    // four are dereferenced whatever lCount says, so unused places must repeat a valid voice.
    if (lStride == 1)
        return node(*ppVoices[0]).Process();
    ICGen* apNodes[4] = { &node(*ppVoices[0]), &node(*ppVoices[1]), &node(*ppVoices[2]), &node(*ppVoices[3]) };
    apNodes[0]->Process(lStride, lCount, apNodes);
}

void CSynthTemplateVoice::ProcessSources(long lStride, long lCount, CSynthTemplateVoice** ppVoices)
{
    // Taken before the sources run: a Set that comes in later raises the flag again, so its change
    // is not missed.
    for (long i = 0; i < lCount; ++i)
        ppVoices[i]->m_bMoves.Take();
    for (auto source :
         { &CSynthTemplateVoice::m_Velocity, &CSynthTemplateVoice::m_Detune, &CSynthTemplateVoice::m_Pitch,
           &CSynthTemplateVoice::m_Bend, &CSynthTemplateVoice::m_Pressure })
        Group(lStride, lCount, ppVoices, [=](CSynthTemplateVoice& v) -> ICGen& { return v.*source; });
    for (long i = 0; i < lCount; ++i) {
        CSynthTemplateVoice& v = *ppVoices[i];
        // The first lane repeats the sum that the sources build in the pitch line: detune 0.1,
        // pitch 60 and bend 2 give 62.1. The last lane is only padding.
        v.m_vStill = TFloat4{ v.m_Detune.GetValue(false) + v.m_Pitch.GetValue(false) + v.m_Bend.GetValue(false),
                              v.m_Velocity.GetValue(false), v.m_Pressure.GetValue(false), 0.0f };
        // As long as one source still glides, the flag stays up and the next call comes back here.
        // Once all rest, m_vStill holds until the next Set or Reset.
        if (!v.m_Velocity.Rests() || !v.m_Detune.Rests() || !v.m_Pitch.Rests() || !v.m_Bend.Rests() ||
            !v.m_Pressure.Rests())
            v.m_bMoves = true;
    }
}

void CSynthTemplateVoice::Process(long lStride, long lCount, CSynthTemplateVoice** ppVoices)
{
    // Each step of four floats is one control block of four voices, or four control blocks of a
    // single voice. In the second case five blocks touch eight floats, which fits because a line
    // has room for four values per block.
    const long n = m_ProcData.m_lNumSubBlocks * lStride;
    const auto Combine = [=, this](auto&& pitch, auto&& velocity, auto&& pressure) {
        float const *const pBend = Line(kLineBend), *const pPressure = Line(kLinePressure);
        float *const pFrequency = Line(kLineFrequency), *const pLevel = Line(kLineLevel);
        // Shared lines have one value per control block even when voices are interleaved: at i = 8
        // all four lanes get value 2.
        const auto OfAll = [=](float const* p, long i) { return lStride == 1 ? Load4(p + i) : Splat4(p[i / 4]); };
        for (long i = 0; i < n; i += 4) {
            // A key may end while it is pressed: the pressure's share goes with the last quarter of the envelope
            const TFloat4 vEnvelope = Load4(pLevel + i), vPressure = pressure(i) + OfAll(pPressure, i);
            Store4(pFrequency + i, pitch(i) + OfAll(pBend, i));
            // With velocity 1 and pressure 0.2, an envelope of 0.5 gives 0.7, one of 0.1 gives 0.2
            // * 0.4 + 0.1 = 0.18, and 0 gives silence.
            Store4(pLevel + i, velocity(i) * (vPressure * Min4(4.0f * vEnvelope, Splat4(1.0f)) + vEnvelope));
        }
    };
    // Has to come before Combine, which reads the envelope from the level line and overwrites it
    // with the final level.
    Group(lStride, lCount, ppVoices, [](CSynthTemplateVoice& v) -> ICGen& { return v.m_Envelope; });
    // One moving voice is enough to send the whole group through its sources. A voice on its own
    // takes that path in any case.
    if (lStride == 4 && !ppVoices[0]->m_bMoves && !ppVoices[1]->m_bMoves && !ppVoices[2]->m_bMoves &&
        !ppVoices[3]->m_bMoves) {
        TFloat4 avStill[4] = { ppVoices[0]->m_vStill, ppVoices[1]->m_vStill, ppVoices[2]->m_vStill,
                               ppVoices[3]->m_vStill };
        // Turns a row per voice into a row per value: pitches, velocities, pressures. The source
        // lines are neither written nor read on this path.
        Transpose4(avStill);
        Combine([&](long) { return avStill[0]; }, [&](long) { return avStill[1]; }, [&](long) { return avStill[2]; });
    } else {
        ProcessSources(lStride, lCount, ppVoices);
        const auto Read = [this](long l) { return [p = Line(l)](long i) { return Load4(p + i); }; };
        Combine(Read(kLinePitch), Read(kLineVelocity), Read(kLineVoicePressure));
    }
    // The oscillator needs the frequencies from Combine, and the mixer needs the oscillator's
    // sound and the finished level.
    Group(lStride, lCount, ppVoices, [](CSynthTemplateVoice& v) -> ICGen& { return v.m_Osc; });
    Group(lStride, lCount, ppVoices, [](CSynthTemplateVoice& v) -> ICGen& { return v.m_Mixer; });
}

// All voices

CSynthTemplateBackplane::CSynthTemplateBackplane(CProcData& procData, long lOutputs)
    : CSynthBackplane(procData, lOutputs, 0), m_vControl(size_t(kNumLines * 4 * procData.m_lNumControlBlocks)),
      m_vAudio(size_t((lOutputs + 1) * 4 * procData.m_lMaxFrames)), m_lControlLine(4 * procData.m_lNumControlBlocks),
      m_lAudioLine(4 * procData.m_lMaxFrames), m_Bend(procData, 0), m_Pressure(procData, 0)
{
    m_Bend.SetTime(50.0f);
    m_Bend.SetOutput(0, m_vControl.data() + kLineBend * m_lControlLine);
    m_Pressure.SetTime(20.0f);
    m_Pressure.SetOutput(0, m_vControl.data() + kLinePressure * m_lControlLine);
    for (auto& pVoice : m_aVoices)
        pVoice =
            std::make_unique<CSynthTemplateVoice>(procData, m_vControl.data(), m_vAudio.data(), int(lOutputs), nullptr);
}

void CSynthTemplateBackplane::Reset()
{
    for (auto& pVoice : m_aVoices)
        pVoice->Reset();
    m_Bend.Reset(); // both stay where the player has them
    m_Pressure.Reset();
    ResetVoiceUsed();
    m_lNumVoicesInUse = 0;
}

void CSynthTemplateBackplane::TickleMemory()
{
    TickleMemoryRange(m_vControl.data(), m_vControl.size() * sizeof(float));
    TickleMemoryRange(m_vAudio.data(), m_vAudio.size() * sizeof(float));
}

// The mark lets Process pick the voice up, and Process removes it once the envelope is idle.
// Detune is set at once and apart from the pitch, so that only the pitch glides from note to note.
void CSynthTemplateBackplane::Start(long lVoice, float fTuning, float fPitch, float fVelocity, long lMode)
{
    m_abVoiceInUse[lVoice] = true;
    if (!SetNoteDetune(lVoice, fTuning, true))
        fPitch += fTuning;
    m_aVoices[lVoice]->Start(fPitch, fVelocity, lMode);
}

void CSynthTemplateBackplane::Process(float**, float** ppOut)
{
    const long lFrames = m_pProcData.m_lFrames;
    CSynthTemplateVoice* apUsed[kVoices + 3]; // the last group is filled up with its last voice
    long lUsed = 0;
    for (long v = 0; v < kVoices; ++v) {
        m_abVoiceInUse[v] = m_abVoiceInUse[v] && m_aVoices[v]->GetSignal();
        if (m_abVoiceInUse[v])
            apUsed[lUsed++] = m_aVoices[v].get();
    }
    m_lNumVoicesInUse = lUsed;
    // These run even when no voice sounds, so glides go on and the next note finds them where they
    // should be.
    m_Bend.Process();
    m_Pressure.Process();
    if (lUsed == 0 || lFrames < 1)
        return; // the outputs are silent already
    // Four lanes pay only from two voices on; a single one is rendered without interleaving.
    const long lLanes = lUsed > 1 && VUraDER::ID() != 2 ? 4 : 1;
    const auto Audio = [&](long l) { return m_vAudio.data() + l * m_lAudioLine; };
    for (long l = 1; l <= m_lNumOutputs; ++l)
        Vec::Clear(Audio(l), (unsigned long)(lLanes * lFrames));
    if (lLanes == 1) {
        for (long i = 0; i < lUsed; ++i)
            apUsed[i]->Process();
    } else {
        // With six voices, places 6 to 8 repeat the sixth. The second group then reads places 4 to
        // 7 but counts only two voices.
        std::fill_n(apUsed + lUsed, 3, apUsed[lUsed - 1]);
        for (long i = 0; i < lUsed; i += 4)
            apUsed[i]->Process(4, std::min(lUsed - i, 4L), apUsed + i);
    }
    for (long c = 0; c < m_lNumOutputs; ++c) {
        // Only lanes that carried a voice are folded into the output: two for two voices, all four
        // from four voices on.
        if (lLanes > 1)
            CompressInterleavedBuffer(Audio(c + 1), ppOut[c], 4, std::min(lUsed, 4L), lFrames);
        else
            std::copy_n(Audio(c + 1), lFrames, ppOut[c]);
    }
}

void CSynthTemplateBackplane::SetGlide(float fMilliseconds)
{
    for (auto& pVoice : m_aVoices)
        pVoice->SetGlide(fMilliseconds);
}
void CSynthTemplateBackplane::SetPolyVoiceSpread(float f)
{
    for (size_t v = 0; v < kVoices; ++v)
        m_aVoices[v]->SetPan(v < kVoices / 2 ? -f : f);
}
// Three voices and f = 1 give -1, 0 and 1. A single voice stays in the middle, which also avoids
// dividing by zero.
void CSynthTemplateBackplane::SetMonoVoiceSpread(long lVoices, float f)
{
    for (long v = 0; v < std::min(lVoices, kVoices); ++v)
        m_aVoices[v]->SetPan(lVoices > 1 ? f * (2.0f * float(v) / float(lVoices - 1) - 1.0f) : 0.0f);
}

// The instrument

CSynthTemplate::CSynthTemplate(float fFs, long lOutputs, CBasicFXHost* pHost, long lMaxFrames, long lVoices)
    : CSynth(fFs, 0, lOutputs, pHost, std::min(lMaxFrames, Stretch(fFs)), kControlTime)
{
    m_lNumVoices = std::min(lVoices, CSynthTemplateBackplane::kVoices);
    m_lPolyphony = m_lNumVoices;
    m_eKybdMode = kPolyReuse;
    // Backplane() casts without a check, so this type has to be in place before any parameter is
    // set.
    SetBackplane(new CSynthTemplateBackplane(m_ProcData, lOutputs));
    Reset();
}

// Depends on both keyboard mode and unison, so it has to run again after either changes.
void CSynthTemplate::Spread()
{
    const float fSpread = m_lUnison > 1 ? 1.0f : 0.0f;
    if (m_eKybdMode == kPolyReuse)
        Backplane().SetPolyVoiceSpread(fSpread);
    else
        Backplane().SetMonoVoiceSpread(2, fSpread);
}

void CSynthTemplate::Coefficients(long lParam, float fValue)
{
    switch (lParam) {
    case kVoices: {
        // 0 is legato, 1 is mono, and other values are polyphonic with that many voices, limited
        // to those available: 100 with 16 voices gives 16.
        const TKybdMode eMode = fValue == 0.0f ? kLegato : fValue == 1.0f ? kMono : kPolyReuse;
        if (GetNumVoicesInUse() > 0)
            RestartVoices();
        m_eKybdMode = eMode;
        m_lPolyphony = eMode == kPolyReuse ? std::clamp(long(ToInt32(fValue)), 1L, m_lNumVoices) : 1;
        Spread();
        break;
    }
    case kGlide: Backplane().SetGlide(fValue); break;
    case kUnison:
        if (GetNumVoicesInUse() > 0)
            RestartVoices();
        // The value counts additional voices: 1 gives a unison of 2, and 0 turns it off. The
        // detune is overwritten too, so a kDetune setting has to follow in order to last.
        m_lUnison = fValue > 0.0f ? long(ToInt32(fValue)) + 1 : 0;
        m_fUnisonDetune = fValue > 0.0f ? 0.2f : 0.01f;
        Spread();
        break;
    case kDetune: m_fUnisonDetune = fValue * 4.0f; break;
    case kTranspose: m_fTranspose = fValue; break;
    // In hundredths: 50 gives 0.5.
    case kTune: m_fTune = 0.01f * fValue; break;
    case kMainLevel:
        if (m_pHost)
            m_pHost->SetOutputGain(GainFromDb(fValue));
        break;
    // Any negative value selects 255 instead of a channel of its own.
    case kMidiMonoMode: SetBaseChannel(fValue >= 0.0f ? long(ToInt32(fValue)) : 255); break;
    case kMonoModeBendRange: m_fChannelBendRange = fValue; break;
    default: break;
    }
}
}
