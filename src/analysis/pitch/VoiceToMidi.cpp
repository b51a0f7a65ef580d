/*
 * Holds two separate ways from a voice to notes. The effect gathers the host's input into pieces
 * of fixed size, has a filter bank measure each semitone, and keeps the magnitudes that pass its
 * rules for other threads to read, while the sound goes through. The generator adds its two
 * inputs, high-passes the sum in place and hands it to a pitch tracker, which writes the outputs
 * itself.
 */
#include "analysis/pitch/VoiceToMidi.h"
#include "analysis/pitch/AKFPeriodicityAnalyzer.h"
#include "dsp/FiniteSound.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

CVoiceToMidiFX::CVoiceToMidiFX(float fFs, long lChannels, CBasicFXHost* pHost)
    : CBasicFX(fFs, lChannels, lChannels, pHost, 4096), m_ProcData(kPiece, fFs, kPiece),
      m_Bank(m_ProcData, long(kSemitones), long(TSettings().m_fTimeSlice), long(TSettings().m_fWindow), 1)
{
    m_Bank.SetInput(0, m_afIn);
    // An eighth of the tuning is three octaves below it: 440 Hz gives 55 Hz, and the 48th semitone
    // lies near 831 Hz.
    m_Bank.SetAllFreqsToSemitonesStartingAt(0.125f * m_Settings.m_fTuning);
}

void CVoiceToMidiFX::Set(TSettings const& s)
{
    if (s.m_fTuning != m_Settings.m_fTuning)
        m_Bank.SetAllFreqsToSemitonesStartingAt(0.125f * s.m_fTuning);
    if (s.m_fTimeSlice != m_Settings.m_fTimeSlice)
        m_Bank.SetTimeSlice(s.m_fTimeSlice);
    if (s.m_fWindow != m_Settings.m_fWindow)
        m_Bank.SetWindowTime(s.m_fWindow);
    // Comes last, because the tests above need the old values. The threshold and the two switches
    // need no call to the bank: TakeResults reads them here.
    m_Settings = s;
}

void CVoiceToMidiFX::Reset()
{
    m_Bank.Reset();
    m_lFill = 0;
    m_aSemitones.fill({});
}

long CVoiceToMidiFX::OnProcess(TProcessInfo* pInfo)
{
    if (float const* const pIn = pInfo->m_ppInputs[0])
        for (long l = 0, n; l < pInfo->m_lFrames; l += n) {
            // With 200 frames waiting and 128 arriving, 56 complete a piece and are measured, and
            // the other 72 begin the next one.
            n = std::min(kPiece - m_lFill, pInfo->m_lFrames - l);
            CopyFinite(pIn + l, m_afIn + m_lFill, n);
            m_lFill = (m_lFill + n) % kPiece;
            if (m_lFill != 0)
                continue;
            m_ProcData.BeginBlock(kPiece);
            m_Bank.Process();
            TakeResults();
        }
    Bypass(pInfo, -1);
    return pInfo->m_lFrames;
}

void CVoiceToMidiFX::TakeResults()
{
    float af[kSemitones];
    for (size_t i = 0; i < kSemitones; ++i)
        af[i] = std::sqrt(std::max(m_Bank.GetOutput(0)[i], 0.0f));
    for (size_t i = 0; i < kSemitones; ++i) {
        // Compares the raw magnitudes, not the filtered results, so the order doesn't matter: of
        // neighbours 20, 30 and 40 only 40 stays, although 30 is dropped itself. Equal ones both
        // stay. The bound covers i + 1 at the last semitone.
        const auto isWeaker = [&](size_t uFrom) { return uFrom < kSemitones && af[i] < af[uFrom]; };
        const bool bOctave = m_Settings.m_bNoOctaves && i >= 12 && isWeaker(i - 12);
        const bool bNeighbour = m_Settings.m_bNoNeighbours && (isWeaker(i + 1) || (i > 0 && isWeaker(i - 1)));
        m_aSemitones[i] = af[i] < m_Settings.m_fThreshold || bOctave || bNeighbour ? 0.0f : af[i];
    }
}

std::array<float, CVoiceToMidiFX::kSemitones> CVoiceToMidiFX::GetSemitones() const
{
    std::array<float, kSemitones> a;
    // The values are read one by one, so a reader on another thread can get some from one piece
    // and some from the next.
    std::copy(m_aSemitones.begin(), m_aSemitones.end(), a.begin());
    return a;
}

CVoiceToMidi::CVoiceToMidi(CProcData& procData)
    : CGen(procData), m_Sum(size_t(procData.m_lMaxFrames)), m_aHighPass{ { procData, 0.0f }, { procData, 0.0f } },
      m_Pitch(procData, 1)
{
    for (CBiquad& highPass : m_aHighPass) {
        highPass.SetType(eBQHighPass);
        highPass.SetFrequency(20.0f);
        // Both filters read and write m_Sum, so they work in series and Process must run them
        // before the tracker.
        highPass.SetInput(0, m_Sum.data());
        highPass.SetOutput(0, m_Sum.data());
    }
    m_Pitch.SetOrder(CAKF_PeriodicityAnalyzer::OrderForRate(procData.m_fFs));
    m_Pitch.SetMinFrequency(20.0f);
    m_Pitch.SetMaxFrequency(1000.0f);
    m_Pitch.SetQuantizeStrength(1.0f);
    m_Pitch.SetMedianFilterLength(16);
    m_Pitch.m_fDeviationThreshold = 1.0f;
    m_Pitch.SetInput(0, m_Sum.data());
    Reset();
}

void CVoiceToMidi::SetInput(long lIndex, float* pBuffer)
{
    if (lIndex == 0 || lIndex == 1)
        m_apInputs[lIndex] = In(pBuffer);
}

void CVoiceToMidi::Reset()
{
    for (CBiquad& highPass : m_aHighPass)
        highPass.Reset();
    m_Pitch.Reset();
}

void CVoiceToMidi::Process()
{
    Vec::Add(m_apInputs[0], m_apInputs[1], m_Sum.data(), Vec::TLen(m_pProcData.m_lFrames));
    for (CBiquad& highPass : m_aHighPass)
        highPass.Process();
    m_Pitch.Process();
}

std::string CVoiceToMidi::NoteName(int iNote)
{
    if (iNote < 0 || iNote >= kNotes)
        return {};
    // Note 0 gives 9, the pair "A " and octave 1. Note 3 gives 12, which is "C 2", and note 74
    // gives 83, which is "B 7".
    const int iFromC = iNote + 9; // semitones above the C of octave 1
    char const* const p = &"C C#D D#E F F#G G#A A#B "[iFromC % 12 * 2];
    return { p[0], p[1], char('1' + iFromC / 12) };
}
}
