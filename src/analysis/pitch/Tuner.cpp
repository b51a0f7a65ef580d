/*
 * Passes the sound through with a gliding gain while two analysers listen to its mono sum. The
 * first finds the period and steers the search of the second, which measures the frequency more
 * finely. Every kReadingFrames samples a reading goes through the integrity check, and what the
 * check lets stand is put into m_Shown for display. Pauses are timed by the clock, readings by the
 * samples processed.
 */
#include "analysis/pitch/Tuner.h"
#include "platform/MainLoop.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

void CTunerIntegrityCheck::SetNewNoteAndCent(int iNote, int iCents, double dNow)
{
    m_dLast = dNow;
    std::rotate(m_aReadings.begin(), m_aReadings.begin() + 1, m_aReadings.end());
    m_aReadings.back() = { iNote, iCents };
    if (std::all_of(m_aReadings.begin(), m_aReadings.end(), [=](auto const& r) { return r.m_iNote == iNote; }))
        m_eState = kStable;
    else if (m_eState == kStable) {
        // After the shift the front still belongs to the agreed note: 69 69 69 69 followed by 70
        // leaves 69 in front. Further disagreement doesn't restart the hold, since the state is no
        // longer stable.
        m_Held = m_aReadings.front();
        m_dHoldStart = dNow;
        m_eState = kHolding;
    }
}

bool CTunerIntegrityCheck::NoteAndCent(int& iNote, int& iCents, double dNow)
{
    iNote = iCents = 0;
    if (m_eState == kHolding && dNow > m_dHoldStart + m_dHold)
        m_eState = kInvalid;
    // With a hold of 1 second, a note also goes away 1.5 seconds after the last reading, even if
    // the readings agreed.
    if (m_eState == kInvalid || dNow > m_dLast + m_dHold + 0.5)
        return false;
    TReading const& reading = m_eState == kHolding ? m_Held : m_aReadings.back();
    iNote = reading.m_iNote;
    iCents = reading.m_iCents;
    return true;
}

// Frames long enough for the lowest notes at any sample rate
static int PeriodOrder(float fFs) { return fFs >= 128000.0f ? 15 : fFs >= 64000.0f ? 14 : fFs >= 32000.0f ? 13 : 12; }

CTuner::CTuner(float fFs, long lChannels, long lMaxFrames)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, lMaxFrames), m_ProcData(lMaxFrames, fFs, 16L),
      m_Period(m_ProcData, 1), m_Fine(m_ProcData, 1), m_Mono(size_t(lMaxFrames)),
      m_Output(CGlide::Frames(15.0f, fFs), 1.0f)
{
    const int iOrder = PeriodOrder(fFs), iOverlap = fFs >= 32000.0f ? 2 : 1;
    m_Period.SetDiscrimination(0.9f);
    m_Period.SetMaxFrequency(10000.0f);
    m_Period.SetWindowMode(CPitchTrackerBase::kHann);
    m_Period.m_bIdentifyOnly = true;
    m_Period.SetOverlap(iOverlap);
    m_Period.SetOrder(iOrder);
    m_Fine.SetMaxFrequency(10000.0f);
    m_Fine.SetOverlap(iOverlap);
    // Twice the length of the period's frames halves the width of a bin.
    m_Fine.SetOrder(iOrder + 1);
    Reset();
}

void CTuner::Reset()
{
    Forget();
    m_Output.Jump();
}

void CTuner::Forget()
{
    // m_llDone runs on, so the times that the check compares don't jump backwards. The output gain
    // isn't touched either, as this also runs after a pause.
    m_Period.Reset();
    m_Fine.Reset();
    m_bPitch = false;
    m_Check.Reset();
    m_fFrequency = 0.0f;
    m_Shown = TShown{};
}

long CTuner::Coefficients(float fReferenceHz)
{
    if (!(fReferenceHz >= 400.0f && fReferenceHz <= 500.0f))
        return -1;
    m_Period.CreateQuantizeTable(fReferenceHz, nullptr);
    return 0;
}

long CTuner::OnProcess(TProcessInfo* pInfo)
{
    constexpr double kPause = 1.5; // seconds of pause after which the last note is forgotten
    const double dNow = MainLoop::CoarseNow();
    if (dNow > m_dLastBlock + kPause)
        Forget();
    m_dLastBlock = dNow;
    const long lFrames = pInfo->m_lFrames;
    const TRamp output = m_Output.Next(lFrames);
    Vec::Clear(m_Mono.data(), Vec::TLen(lFrames));
    for (long c = 0; c < m_lNumInputs; ++c) {
        float *const pIn = pInfo->m_ppInputs[c], *const pOut = pInfo->m_ppOutputs[c];
        if (!pIn || !pOut)
            continue;
        // Summing comes before scaling, so a muted tuner still hears the input if pIn and pOut are
        // the same buffer.
        Vec::Add(m_Mono.data(), pIn, m_Mono.data(), Vec::TLen(lFrames));
        output.Scale(pIn, pOut, lFrames);
    }
    for (long l = 0, n; l < lFrames; l += n) {
        // Blocks are cut where a reading is due. With 2048 left, a block of 3000 is split into
        // 2048 and 952, and 1096 remain until the next reading. The count is refilled at 0, so n
        // is at least 1.
        n = std::min(m_lToReading, lFrames - l);
        Analyze(m_Mono.data() + l, n);
        m_lToReading -= n;
        if (m_lToReading == 0) {
            TakeReading();
            m_lToReading = kReadingFrames;
        }
    }
    return lFrames;
}

void CTuner::Analyze(float* pMono, long lFrames)
{
    m_ProcData.BeginBlock(lFrames, long(m_llDone));
    m_llDone += lFrames;
    m_Period.SetInput(0, pMono);
    m_Period.Process();
    m_bPitch = m_Period.GetState() != CPitchTrackerBase::kNoPitch;
    // The period must be processed first, because its frequency centres this search; 0 would
    // search everywhere up to 4 kHz.
    m_Fine.SetSearchFrequency(m_Period.GetLastFrequency());
    m_Fine.SetInput(0, pMono);
    m_Fine.Process();
}

void CTuner::TakeReading()
{
    const float fFine = m_bPitch ? m_Fine.GetLastFrequency() : -1.0f; // -1 also if a tone has no fundamental
    const float fHz = fFine < 0.0f ? m_Period.GetLastFrequency() : fFine;
    const double dNow = double(m_llDone) / double(m_fFs);
    m_fFrequency = fHz;
    if (m_bPitch && fHz > 0.0f) {
        int iOctave, iNote, iCents;
        m_Period.IdentifyNote(fHz / m_fFs);
        m_Period.GetLastNote(iOctave, iNote, iCents);
        // Octave 3 and pitch class 9 become 45. The limits keep the number between -60 and 131, so
        // it fits 16 bits and stays positive after the 120 that Note and Octave add.
        m_Check.SetNewNoteAndCent(std::clamp(iNote, 0, 11) + 12 * std::clamp(iOctave, -5, 10), iCents, dNow);
    }
    const auto isNear = [=](float fMains) { return std::abs(fHz - fMains) < 0.1f; };
    int iNote, iCents;
    // Asked even without a pitch, so that a held note can run out.
    const bool bStands = m_Check.NoteAndCent(iNote, iCents, dNow);
    // Within 0.1 Hz of 50 or 60 Hz the tone is taken for mains hum and not shown. Validity, note
    // and cents are stored as one value, so they belong to the same reading.
    m_Shown = TShown{ bStands && !isNear(50.0f) && !isNear(60.0f), int16_t(iNote), int16_t(iCents) };
}
}
