/*
 * Cuts incoming sound into overlapping frames, has each full frame analysed, and turns the
 * measured pitch into control outputs. Process collects the samples and calls Analysis; TakeResult
 * then corrects the pitch towards the allowed notes, directly through Quantize or averaged over
 * two histories in Smoothed, and Emit writes the glided result. Frequencies are in cycles per
 * sample throughout, also in the note table. SetOrder must have been called before Process does
 * anything, since it creates the window and the buffers.
 */
#include "analysis/pitch/PitchTrackerBase.h"
#include "framework/Smoothing.h"
#include "platform/Memory.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>
#include <limits>

inline namespace vxdsp {

// 39.86 is 12 / log10(2)
static float Semitones(float fFrequency) { return fFrequency > 0.0f ? 39.86313714f * std::log10(fFrequency) : -160.0f; }
static float CentsOf(float fRatio) { return fRatio > 0.0f ? 100.0f * Semitones(fRatio) : -16000.0f; }

// In samples: the shortest hop of analysers that correct the pitch. Their histories have room for a second.
static constexpr float kLeastHop = 256.0f;

// The inputs and outputs start on stand-by buffers, so unconnected ones need no test in Process.
// The note table is computed from the sample rate found here.
CPitchTrackerBase::CPitchTrackerBase(CProcData& procData, int iChannels)
    : CGen(procData), m_vInputs(size_t(iChannels), m_pNullBuf), m_vFrames(size_t(iChannels)),
      m_Pitches(long(procData.m_fFs / kLeastHop)), m_Quantized(long(procData.m_fFs / kLeastHop))
{
    m_apOutputs.fill(m_pDummyBuf);
    m_auNoteFlags.fill(kAllowed);
    SetMaxFrequency(4000.0f);
    SetMinFrequency(27.0f);
    SetMedianFilterLength(0);
    SetDeadzone(10.0f);
    CreateQuantizeTable(440.0f, nullptr);
}

void CPitchTrackerBase::SetInput(long lChannel, float* pBuffer)
{
    if (lChannel >= 0 && size_t(lChannel) < m_vInputs.size())
        m_vInputs[lChannel] = In(pBuffer);
}
void CPitchTrackerBase::SetOutput(long lIndex, float* pBuffer)
{
    if (lIndex >= 0 && size_t(lIndex) < m_apOutputs.size())
        m_apOutputs[lIndex] = Out(pBuffer);
}

// Frames

void CPitchTrackerBase::SetOrder(int iOrder)
{
    // An empty window means that no buffers exist yet, so the first call creates them even if the
    // order is the same.
    const bool bChanged = iOrder != m_iOrder || m_Window.empty();
    if (bChanged) {
        m_iOrder = iOrder;
        // Twice the length lets the frame slide forward by several hops before its samples must be
        // moved back.
        for (auto& frame : m_vFrames)
            frame = CAlignedBuffer<float>(size_t(2 * FrameLength()));
        m_lStart = 0;
        m_Sum = CAlignedBuffer<float>(size_t(FrameLength()));
        m_Window = CAlignedBuffer<float>(size_t(FrameLength()));
        m_lFill = FrameLength();
    }
    // Runs without a change of order too: SetWindowMode and SetWindowWidth come through here to
    // renew the window, and the collected sound is kept.
    MakeWindow();
    OnSetOrder(m_iOrder, bChanged);
}
void CPitchTrackerBase::SetWindowMode(eWindowMode eMode)
{
    m_eWindowMode = eMode;
    SetOrder(m_iOrder);
}
void CPitchTrackerBase::SetWindowWidth(float fShare)
{
    m_fWindowWidth = std::clamp(fShare, 0.0f, 1.0f);
    SetOrder(m_iOrder);
}
void CPitchTrackerBase::SetOverlap(int iOverlap)
{
    // Rounds down to a power of two from 1 to 16: 5 becomes 4, 40 becomes 16, and 0 or less
    // becomes 1.
    m_iOverlap = 1;
    while (m_iOverlap < 16 && 2 * m_iOverlap <= iOverlap)
        m_iOverlap *= 2;
}

void CPitchTrackerBase::MakeWindow()
{
    // A width of 0.5 in a frame of 1024 leaves 256 samples on either side and 512 in the middle. A
    // width of 0 leaves none.
    const long n = FrameLength(), lStart = long((0.5f - 0.5f * m_fWindowWidth) * float(n)), lWidth = n - 2 * lStart;
    Vec::Clear(m_Window.data(), Vec::TLen(n));
    const auto cosines = [&](double a0, double a1, double a2) {
        for (long i = 0; i < lWidth; ++i) {
            // Divided by lWidth and not lWidth - 1: the period's end point, which would repeat the
            // first value, is left out.
            const double x = 2.0 * M_PI * double(i) / double(lWidth);
            m_Window[lStart + i] = float(a0 - a1 * std::cos(x) + a2 * std::cos(2.0 * x));
        }
    };
    switch (m_eWindowMode) {
    case kRectangle: cosines(1.0, 0.0, 0.0); break;
    case kTriangle:
        for (long i = 0; i < lWidth; ++i)
            m_Window[lStart + i] = 1.0f - std::abs(2.0f * float(i) / float(lWidth) - 1.0f);
        break;
    case kHamming: cosines(0.54, 0.46, 0.0); break;
    case kBlackman: cosines(0.42, 0.5, 0.08); break;
    case kGauss:
        for (long i = lStart; i < n; ++i) {
            const float x = float(i - n / 2) / float(n / 8);
            m_Window[i] = std::exp(-0.5f * x * x);
        }
        break;
    default: cosines(0.5, 0.5, 0.0);
    }
}

void CPitchTrackerBase::TickleMemory()
{
    for (auto& frame : m_vFrames)
        TickleMemoryRange(frame.data(), frame.size() * sizeof(float));
    TickleMemoryRange(m_Sum.data(), m_Sum.size() * sizeof(float));
    TickleMemoryRange(m_Window.data(), m_Window.size() * sizeof(float));
}

float CPitchTrackerBase::MiddlePeak(float const* pFrame) const
{
    // Looks at one hop in the middle of the frame, samples 768 to 1279 for a length of 2048 and a
    // hop of 512. As frames advance by a hop, these parts follow each other without gap or
    // overlap.
    return Vec::MaxMagnitude(pFrame + (FrameLength() - GetHop()) / 2, Vec::TLen(GetHop()));
}

void CPitchTrackerBase::Reset()
{
    m_fIdentifiedRatio = 1.0f;
    m_LastQuantized = {};
    OnReset();
    m_lFill = FrameLength(); // the first block begins with a frame of silence
    m_fTarget = m_fGlide = m_fRaw = m_fDeviation = 0.0f;
    ClearHistories();
    // The whole buffers are cleared, so m_lStart can stay where it is.
    for (auto& frame : m_vFrames)
        std::fill(frame.begin(), frame.end(), 0.0f);
    SetLastPeak(0.0f);
}
void CPitchTrackerBase::ClearHistories()
{
    m_Pitches.Reset();
    m_Quantized.Reset();
}

void CPitchTrackerBase::Emit(long lFrames, long& lWritten)
{
    // Writes one value per control block, a partial one included: 64 frames at a block size of 16
    // give 4 values. lWritten runs on through the calls within one Process.
    for (long l = lFrames; l > 0; l -= m_pProcData.m_lControlBlockSize, ++lWritten) {
        // The small constant keeps the glide from fading into denormal numbers.
        m_fGlide += (m_fTarget - m_fGlide + 1e-10f) * m_fGlideWeight;
        const float af[] = { m_fGlide, m_fRaw, float(m_eState), GetLastPeak(), GetLastLevel() };
        for (size_t o = 0; o < m_apOutputs.size(); ++o)
            m_apOutputs[o][lWritten] = af[o];
    }
}

void CPitchTrackerBase::Process()
{
    if (!GetUsed() || m_Window.empty())
        return;
    const long lFrames = m_pProcData.m_lFrames, lLength = FrameLength(), lHop = GetHop();
    long lDone = 0, lWritten = 0;
    do {
        // Takes what the block still has or what the frame still lacks, whichever is less. After
        // Reset the frame is full, so the first pass takes 0 samples and analyses the silence.
        const long n = std::min(lFrames - lDone, lLength - m_lFill);
        for (size_t c = 0; c < m_vFrames.size(); ++c)
            std::copy_n(m_vInputs[c] + lDone, n, m_vFrames[c].data() + m_lStart + m_lFill);
        // Comes before the analysis, so these samples get the result of the frame before.
        Emit(n, lWritten);
        lDone += n;
        m_lFill += n;
        if (m_lFill < lLength)
            continue;
        // The channels are added without scaling, in a separate buffer: the frames' samples are
        // needed again by the next overlap.
        std::copy_n(ChannelFrame(0), lLength, m_Sum.data());
        for (int c = 1; c < NumChannels(); ++c)
            Vec::Add(m_Sum.data(), ChannelFrame(c), m_Sum.data(), Vec::TLen(lLength));
        const bool bPitch = Analysis(m_fRaw, m_Sum.data(), m_pProcData.m_lPosition + lDone - lLength) == 0;
        // A broken value becomes 0, which counts as no pitch below and can't enter the glide or
        // the histories.
        if (!std::isfinite(m_fRaw))
            m_fRaw = 0.0f;
        m_lFill = lLength - lHop;
        m_lStart += lHop;
        if (m_lStart > lLength) { // the next frame wouldn't fit
            // With a length of 2048 and a hop of 512, the start goes through 512, 1024, 1536 and
            // 2048 and is moved back at 2560. It is then beyond the length and fewer samples than
            // that are kept, so source and target don't overlap.
            for (auto& frame : m_vFrames)
                std::copy_n(frame.data() + m_lStart, m_lFill, frame.data());
            m_lStart = 0;
        }
        TakeResult(bPitch && m_fRaw > 0.0f);
    } while (lDone < lFrames);
}

// From the measured pitch to the outputs

void CPitchTrackerBase::SetGlide(float fMilliseconds)
{
    m_fGlideWeight = SmoothingWeight(fMilliseconds, m_pProcData.m_fFs * m_pProcData.m_fInvControlRate);
}
void CPitchTrackerBase::SetRetuneSpeed(float fMilliseconds)
{
    // The histories do the smoothing here, so the glide is switched off; a later SetGlide brings
    // it back.
    m_fGlideWeight = 1.0f;
    // At most a second, the room the histories have. 100 ms at 48 kHz and a hop of 512 are 9.375
    // frames, cut to 9.
    const float fSeconds = std::clamp(0.001f * fMilliseconds, 0.0f, 1.0f);
    const long lLength = long(fSeconds * m_pProcData.m_fFs / float(GetHop()));
    // Must come before the lengths are set, because filling sets them to 1.
    if (lLength > 0 && m_Pitches.GetLength() == 0)
        FillHistories();
    m_Pitches.SetLength(lLength);
    m_Quantized.SetLength(lLength);
}

// Fills the histories, which stay empty while they have no length: a note that is held keeps its correction.
void CPitchTrackerBase::FillHistories()
{
    SetMedianFilterLength(1);
    m_bNoteChanges = false;
    if (m_eState == kNoPitch)
        return;
    for (int i = 0; i < 2; ++i) { // Push answers the fill before its value: only the second finds them full
        m_Pitches.Push(Semitones(m_fRaw));
        // For ratio output the target is a ratio minus 1; this turns it back into a frequency:
        // 0.02 at a pitch of 0.01 gives 0.0102.
        m_Quantized.Push(m_bRatioOutput ? (1.0f + m_fTarget) * m_fRaw : m_fTarget);
    }
}

void CPitchTrackerBase::SetMedianFilterLength(int iFrames)
{
    m_Pitches.SetLength(iFrames);
    m_Quantized.SetLength(iFrames);
    ClearHistories();
}
// Kept as a frequency ratio: 10 cents are about 1.0058.
void CPitchTrackerBase::SetDeadzone(float fCents) { m_fDeadzone = std::exp2(fCents / 1200.0f); }

void CPitchTrackerBase::TakeResult(bool bPitch)
{
    const float f = m_fRaw;
    int iChanged = 0;
    // Stays true until a pitch is found; GetStateFlags sets it again.
    m_bSilent = m_bSilent && !bPitch;
    if (m_fStrength == 0.0f) {
        ClearHistories(); // or they would still hold earlier notes when the correction is back
        m_fTarget = m_bRatioOutput ? 0.0f : f;
    } else if (m_Pitches.GetLength() > 0) {
        m_fTarget = Smoothed(bPitch, iChanged);
    } else {
        m_fTarget = f;
        if (bPitch)
            iChanged = Quantize(m_fTarget);
        if (f > 0.0f) {
            const float fRatio = m_fTarget / f;
            m_fDeviation = CentsOf(fRatio);
            if (m_bRatioOutput)
                m_fTarget = fRatio - 1.0f;
        } else if (m_bRatioOutput) {
            m_fTarget = 0.0f;
        }
    }
    // The first pitch after none counts as a change, even if Quantize reports the same note.
    if (iChanged == 0 && (!bPitch || m_eState != kNoPitch))
        m_eState = bPitch ? kSteady : kNoPitch;
    else
        m_eState = kChange;
}

// A new note starts uncorrected, and the correction comes in while the histories fill
float CPitchTrackerBase::Smoothed(bool& bPitch, int& iChanged)
{
    const float f = m_fRaw, fUncorrected = m_bRatioOutput ? 0.0f : f;
    if (!bPitch) {
        ClearHistories();
        m_fDeviation = 0.0f;
        return fUncorrected;
    }
    m_Pitches.Push(Semitones(f));
    // The pitch varies too much for one note. The glide jumps to the uncorrected value, so the
    // output doesn't slide over from the old note. For ratio output the frame then counts as one
    // without pitch.
    if (m_Pitches.GetFill() > 0.0f && m_Pitches.GetDeviation() > m_fDeviationThreshold) {
        m_bNoteChanges = true;
        m_fGlide = fUncorrected;
        bPitch = !m_bRatioOutput;
        return fUncorrected;
    }
    // The pitch has settled: the histories restart with this frame, or the old note would pull on
    // the average.
    if (m_bNoteChanges) {
        m_bNoteChanges = false;
        ClearHistories();
        m_Pitches.Push(Semitones(f));
    }
    float fTarget = f;
    iChanged = Quantize(fTarget);
    const float w = m_Quantized.Push(fTarget);
    // w is the fill before this value, so the first frame gives f itself. With w = 0.25, an
    // average of 0.0102 and f = 0.01, the target is 0.01005.
    fTarget = w * m_Quantized.GetAverage() + (1.0f - w) * f;
    if (!m_bRatioOutput)
        return fTarget;
    // Both means are blended with the same w, so their ratio holds the correction of the average
    // pitch and leaves quick movements such as vibrato in the sound.
    const float fMean = w * std::exp2(m_Pitches.GetAverage() / 12.0f) + (1.0f - w) * f;
    const float fRatio = fMean > 0.0f ? fTarget / fMean : 1.0f;
    m_fDeviation = fMean > 0.0f ? CentsOf(fRatio) : 0.0f;
    return fRatio - 1.0f;
}

// Notes

void CPitchTrackerBase::SetNoteFlag(long lPitchClass, unsigned uFlag, bool bOn)
{
    if (lPitchClass < 0 || lPitchClass > 11)
        return;
    unsigned& u = m_auNoteFlags[lPitchClass];
    u = bOn ? u | uFlag : u & ~uFlag;
}

void CPitchTrackerBase::CreateQuantizeTable(float fReferenceHz, float const* pCents)
{
    // Entry 57 is the reference, and 12 entries further the frequency doubles. pCents is read from
    // index 12 on, so it must have 12 values more than the table.
    for (size_t i = 0; i < m_afNotes.size(); ++i) {
        const double dCents = pCents ? double(pCents[i + 12]) : 0.0;
        m_afNotes[i] = float(double(fReferenceHz) / double(m_pProcData.m_fFs) *
                             std::exp2((double(long(i) - 57) + 0.01 * dCents) / 12.0));
    }
}

void CPitchTrackerBase::IdentifyNote(float fFrequency)
{
    std::array<float, 12 * kOctaves> afApart;
    for (size_t i = 0; i < afApart.size(); ++i)
        afApart[i] = std::abs(fFrequency - m_afNotes[i]) / m_afNotes[i];
    const float fLeast = Vec::MinValue(afApart.data(), afApart.size());
    // The search stops before the last entry and falls back on it, so the index is valid even if
    // NaN matches nothing.
    const long lNearest = long(std::find(afApart.begin(), afApart.end() - 1, fLeast) - afApart.begin());
    m_fIdentifiedRatio = fFrequency / m_afNotes[lNearest];
    m_Identified = { lNearest / 12 - 1, lNearest % 12 };
}

int CPitchTrackerBase::Quantize(float& fFrequency)
{
    IdentifyNote(fFrequency);
    // The pitch stays as it is, and each call reports a change.
    if (m_bIdentifyOnly)
        return 1;
    if (!(fFrequency > 0.0f))
        return 0;
    // The allowed notes below and above
    long lBelow = -1, lAbove = -1;
    for (long lClass = 0; lClass < 12; ++lClass) {
        if (!(m_auNoteFlags[lClass] & kAllowed))
            continue;
        for (long i = lClass; i < long(m_afNotes.size()); i += 12) {
            const float f = m_afNotes[i];
            // A pitch that hits a note exactly takes it as the one above. Frequencies are
            // compared, not indices, since the cents can detune the notes.
            if (f < fFrequency && (lBelow < 0 || f > m_afNotes[lBelow]))
                lBelow = i;
            if (f >= fFrequency && (lAbove < 0 || f < m_afNotes[lAbove]))
                lAbove = i;
        }
    }
    // Beyond the lowest or highest allowed note the pitch isn't corrected.
    if (lBelow < 0 || lAbove < 0)
        return 0;
    const float fBelow = m_afNotes[lBelow], fAbove = m_afNotes[lAbove];
    const long lApart = lAbove - lBelow;
    // The zone widens with the gap between the notes, up to 7 semitones. With 10 cents, it reaches
    // 5 cents to either side of the middle for neighbouring semitones and 10 for a whole tone.
    const float fZone = std::pow(m_fDeadzone, float(lApart < 1 || lApart > 7 ? 7 : lApart));
    const float fMiddle = fBelow / fFrequency * (fAbove / fFrequency); // 1 midway between the two notes
    if (fMiddle > 1.0f / fZone && fMiddle < fZone) {
        // Too close to the middle to decide: the pitch stays and the nearest note of the table is
        // reported, allowed or not. Adding 1 undoes the octave shift of IdentifyNote.
        m_LastQuantized = { m_Identified.m_lOctave + 1, m_Identified.m_lNote };
        m_fQuantizedDeviation = m_fIdentifiedRatio - 1.0f;
        return 1;
    }
    const long lNote = fFrequency / fBelow < fAbove / fFrequency ? lBelow : lAbove;
    const float fNote = m_afNotes[lNote];
    const bool bChanged = lNote != 12 * m_LastQuantized.m_lOctave + m_LastQuantized.m_lNote;
    m_LastQuantized = { lNote / 12, lNote % 12 };
    m_fQuantizedDeviation = (fFrequency - fNote) / fNote;
    // The flags must equal kAllowed: a note with a further flag is still found and reported, but
    // doesn't pull the pitch.
    if (m_auNoteFlags[lNote % 12] == kAllowed && !m_bCorrectionOff)
        fFrequency += m_fStrength * (fNote - fFrequency);
    return bChanged;
}

static int RoundedCents(double dRatio)
{
    return dRatio > 0.0 ? int(std::lround(std::log10(dRatio) * CPitchTrackerBase::m_dLog10ToCents)) : 0;
}
// Numbers octaves one lower than GetLastQuantizedNote: table entry 57 is octave 3, note 9 here and
// octave 4, note 9 there.
void CPitchTrackerBase::GetLastNote(int& iOctave, int& iNote, int& iCents) const
{
    iOctave = int(m_Identified.m_lOctave);
    iNote = int(m_Identified.m_lNote);
    iCents = RoundedCents(double(m_fIdentifiedRatio));
}
void CPitchTrackerBase::ClearInputNote()
{
    m_fIdentifiedRatio = 1.0f;
    m_Identified = {};
}
void CPitchTrackerBase::GetLastQuantizedNote(int& iOctave, int& iNote, int& iCents) const
{
    iOctave = int(m_LastQuantized.m_lOctave);
    iNote = int(m_LastQuantized.m_lNote);
    // The deviation is stored as a ratio minus 1, so 0.01 gives 17 cents.
    iCents = RoundedCents(1.0 + double(m_fQuantizedDeviation));
}
// Reading has an effect: bSilent tells whether no pitch was found since the last call, so two
// readers would take the answer from each other.
void CPitchTrackerBase::GetStateFlags(bool& bSilent, bool& b2, bool& bNoteChanges, bool& b4, bool& b5)
{
    bSilent = m_bSilent;
    bNoteChanges = m_bNoteChanges;
    b2 = b4 = b5 = false;
    m_bSilent = true;
}
}
