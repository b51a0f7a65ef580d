/*
 * Plays a drum synthesizer's voices from notes. Some parameters are kept here, where they steer
 * how notes start and stop, and the others go to all voices. A voice that has to make way fades
 * into m_Tails and is free at once; Process plays these tails, then adds the voices that still
 * have a signal. Preview requests become tagged note events in the MIDI queue, and MidiAction
 * checks the tag before the note is handled.
 */
#include "instruments/minnow/Minnow.h"
#include "instruments/drumlin/DS1Places.h"
#include "platform/Memory.h"
#include "platform/VectorDSP.h"
#include <algorithm>

inline namespace vxdsp {

static constexpr float kBendRange = 6.0f; // semitones of the drum for each semitone of the synth

CMinnowBackplane::CMinnowBackplane(CProcData& procData, long lOutputs, CDS1SampleROM const& builtIn)
    : CSynthBackplane(procData, lOutputs, 0),
      m_VoiceData(procData.m_lMaxFrames, procData.m_fFs, CDS1Voice::kControlTime), m_Lanes(m_VoiceData)
{
    // SetVoiceParam hands out addresses of these elements, so the vector must not grow later: that
    // could move them.
    for (CDS1SampleROM::TEntry const& entry : builtIn.GetEntries())
        m_vBuiltIn.push_back({ entry.m_Sample });
    for (long c = 0; c < 2; ++c) {
        m_aOut[c].Allocate(size_t(procData.m_lMaxFrames + m_VoiceData.m_lControlBlockSize));
        m_aTail[c].Allocate(size_t(CTailRing::kFrames));
    }
    for (long v = 0; v < kVoices; ++v) {
        m_aAudio[v].Allocate(size_t(CDS1Voice::kAudioLines * procData.m_lMaxFrames));
        m_aControl[v].Allocate(size_t(CDS1Voice::kControlLines * m_VoiceData.m_lNumControlBlocks));
        m_apVoice[v] =
            std::make_unique<CDS1Voice>(m_VoiceData, m_aAudio[v].data(), m_aControl[v].data(), nullptr, v, true);
        // All voices share one pair of output buffers. Process therefore has to add a voice's
        // sound to the output before it takes the next one.
        for (long c = 0; c < 2; ++c)
            m_apVoice[v]->SetOutput(c, m_aOut[c].data());
    }
    Reset();
}

void CMinnowBackplane::Reset()
{
    ResetVoiceUsed();
    m_lNumVoicesInUse = 0;
    m_Tails.Reset();
    for (auto& pVoice : m_apVoice)
        pVoice->Reset();
}

void CMinnowBackplane::TickleMemory()
{
    for (long v = 0; v < kVoices; ++v) {
        TickleMemoryRange(m_aAudio[v].data(), m_aAudio[v].size() * sizeof(float));
        TickleMemoryRange(m_aControl[v].data(), m_aControl[v].size() * sizeof(float));
        TickleMemoryRange(m_apVoice[v].get(), sizeof(CDS1Voice));
    }
}

// Parameters

void CMinnowBackplane::SetVoiceParam(long lParam, float fValue)
{
    // Cases that return are dealt with here; whatever reaches the end of the switch is passed to
    // the voices.
    const long k = lParam - CDS1Voice::kFirstParam, l = long(fValue);
    switch (k) {
    case Place::kKeyTracking: m_bKeyTracking = fValue > 1.0f; return;
    case Place::kPlayMode: m_lMode = l; return;
    case Place::kKeyOffset: m_fKeyOffset = fValue; return;
    case Place::kTriggerMode: m_bMulti = l != 0; return;
    case Place::kGate: m_bGated = l != 0; return;
    case Place::kSample:
        // Sounding notes are faded out while their voices still have the old sample. Values count
        // from 1; 0 or a number past the last sample registers null.
        ShutdownAllVoices();
        for (auto& pVoice : m_apVoice)
            pVoice->RegisterSI(l >= 1 && l <= long(m_vBuiltIn.size()) ? &m_vBuiltIn[l - 1] : nullptr);
        return;
    case Place::kNoiseSeed: m_lSeed = l; return ApplySeed();
    default: break;
    }
    if (CDS1Voice::EndsNote(k))
        ShutdownAllVoices();
    for (auto& pVoice : m_apVoice)
        pVoice->SetParam(lParam, fValue);
}

void CMinnowBackplane::ApplySeed()
{
    // A seed of 0 or less gives 0, whatever the module. Otherwise the two are added: module seed
    // 40 and seed 3 give 43.
    for (auto& pVoice : m_apVoice)
        pVoice->SetParam(CDS1Voice::kFirstParam + 100, m_lSeed > 0 ? float(m_lModuleSeed + m_lSeed) : 0.0f);
}

void CMinnowBackplane::NewModule(long lSeed)
{
    // The fade has to be taken from the voices before Reset clears them. The seed comes last,
    // since it depends on the new module seed.
    ShutdownAllVoices();
    for (auto& pVoice : m_apVoice)
        pVoice->Reset();
    m_lModuleSeed = lSeed;
    ApplySeed();
}

void CMinnowBackplane::SetPitchOffset(float fSemitones)
{
    for (auto& pVoice : m_apVoice)
        pVoice->SetPitchOffset(fSemitones);
}

void CMinnowBackplane::SetPitchbend(float fBend)
{
    for (auto& pVoice : m_apVoice)
        pVoice->SetPitchbend(fBend, kBendRange);
}

// Notes

void CMinnowBackplane::Start(long v, float, float fPitch, float fVelocity, long)
{
    // In multi trigger or poly mode only this voice gives way; otherwise a new note cuts all the
    // others too.
    if (m_bMulti || m_lMode == kPoly)
        PrepareShutdown(v); // a key that sounds begins again
    else
        ShutdownAllVoices();
    // A preview ignores the key and plays at the root key, as does a note without key tracking.
    // Keys below 1 are raised to 1.
    const float fKey = m_bKeyTracking && !m_bPreview ? m_fKeyOffset + fPitch : float(m_lRootKey);
    m_apVoice[v]->Start(std::max(fKey, 1.0f), fVelocity, 0.0f);
    m_abVoiceInUse[v] = true;
}

void CMinnowBackplane::Stop(long v, float)
{
    // The voice may have been cut by a later note before its key is released.
    if (!m_abVoiceInUse[v])
        return;
    // A gated note is faded out at once, while otherwise the voice's own Stop decides how it ends.
    if (m_bGated || m_lMode == kGate)
        PrepareShutdown(v);
    else
        m_apVoice[v]->Stop();
}

void CMinnowBackplane::PrepareShutdown(long v)
{
    float* const apWork[2] = { m_aTail[0].data(), m_aTail[1].data() };
    // A voice not in use adds nothing to the tails, so ShutdownAllVoices can call this for all of
    // them.
    if (m_abVoiceInUse[v])
        m_apVoice[v]->FadeInto(m_Tails, apWork, m_lNumOutputs > 1, 0, 1.0f);
    m_abVoiceInUse[v] = false;
}

void CMinnowBackplane::ShutdownAllVoices()
{
    for (long v = 0; v < kVoices; ++v)
        PrepareShutdown(v);
}

void CMinnowBackplane::Process(float**, float** ppOut)
{
    const long lFrames = m_pProcData.m_lFrames;
    const bool bStereo = m_lNumOutputs > 1;
    if (lFrames < 1)
        return;
    // Comes before the return for no voices, because tails sound on after their voices have been
    // freed.
    m_Tails.Play(ppOut, m_lNumOutputs, lFrames);
    CDS1Voice* apVoices[kVoices];
    long lCount = 0;
    // Packs the sounding voices to the front of apVoices. The index that the callback below
    // receives refers to this array and is not a voice number.
    for (long v = 0; v < kVoices; ++v)
        if ((m_abVoiceInUse[v] = m_abVoiceInUse[v] && m_apVoice[v]->GetSignal()))
            apVoices[lCount++] = m_apVoice[v].get();
    m_lNumVoicesInUse = lCount;
    if (lCount == 0)
        return;
    CDS1Voice::Play({ apVoices, size_t(lCount) }, lFrames, m_pProcData.m_lPosition, m_Lanes, [&](long i) {
        apVoices[i]->TakeSound(bStereo, lFrames);
        // bStereo counts as 0 or 1, so mono adds channel 0 and stereo adds 0 and 1.
        for (long c = 0; c <= long(bStereo); ++c)
            Vec::Add(m_aOut[c].data(), ppOut[c], ppOut[c], Vec::TLen(lFrames));
    });
}

CMinnow::CMinnow(float fFs, long lOutputs, CBasicFXHost* pHost, CDS1SampleROM const& builtIn)
    : CSynth(fFs, 0, lOutputs, pHost, kMaxFrames, 0.0f)
{
    m_lNumVoices = m_lPolyphony = CMinnowBackplane::kVoices;
    m_eKybdMode = kPolyRestart;
    SetBackplane(new CMinnowBackplane(m_ProcData, lOutputs, builtIn));
    Reset();
}

void CMinnow::ProcessAux(long, long lPosition)
{
    // If both requests are waiting, the note-on is queued before the note-off; the reverse order
    // would leave the preview note held.
    for (const bool bOn : { true, false })
        if ((bOn ? m_bPreviewOn : m_bPreviewOff).Take()) {
            TEvent event(lPosition, bOn ? 0x90 : 0x80, 60, 64);
            event.m_lTag = kPreviewTag;
            m_MidiQueue.In(event, false);
        }
}

void CMinnow::MidiAction()
{
    TEvent event;
    // The flag has to be set before CSynth::MidiAction, as Start reads it to choose the key. An
    // ordinary event clears it again.
    Backplane().SetIsPreview(m_MidiQueue.Out(event, false) == CMidiEventQueue::kDone && event.m_lTag == kPreviewTag);
    CSynth::MidiAction();
}
}
