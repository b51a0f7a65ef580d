/*
 * Runs the engine's steps one by one for a host, on buffers that the host hands in as bare
 * pointers. SetInput and SetOutput store the pointers, and ForInputs and WithInputs pass them to
 * the operations, which mostly change the samples in place. The engine's mode decides whether a
 * stage learns from the sound or applies what was learnt. m_uTape walks along the engine's tape,
 * so a host has to repeat its AmplifyTo calls in the same order when it applies as when it
 * analysed.
 */
#include "analysis/services/vocal/VocalEngineForHosts.h"
#include "dsp/Units.h"
#include "platform/VectorDSP.h"
#include <algorithm>

inline namespace vxdsp {

using E = CZaziVedFX;
static constexpr int kBoth = 2;

// Only 1 gives a mono engine; any other number of channels, such as 0 or 6, gives stereo.
CZaziVed::CZaziVed(CProcData& procData, int iChannels, int iMacros, int iPoints)
    : CGen(procData), m_Engine(procData.m_fFs, iChannels == 1 ? 1 : 2, long(procData.m_lMaxFrames), iMacros, iPoints)
{}
CZaziVed::~CZaziVed() = default;

void CZaziVed::SetInput(long lChannel, float* pBuffer)
{
    if (lChannel >= 0 && lChannel < m_Engine.GetNumInputs())
        m_apInputs[lChannel] = pBuffer;
}
void CZaziVed::SetOutput(long lChannel, float* pBuffer)
{
    if (lChannel >= 0 && lChannel < m_Engine.GetNumOutputs())
        m_apOutputs[lChannel] = pBuffer;
}

void CZaziVed::ResetProcessors()
{
    m_Engine.ResetProcessors();
    m_Engine.Reset(); // the next block starts without a fade
}

void CZaziVed::Reset()
{
    ResetProcessors();
    m_uTape = 0;
    for (auto& v : m_avStored)
        std::fill(v.begin(), v.end(), 0.0f);
    // Overwritten but not emptied: after ReInitAnalyzeBufferFromRecordingBuffer the inputs point
    // into these vectors, and clearing or resizing them could leave the pointers dangling.
    for (auto& v : m_Analysed)
        std::fill(v.begin(), v.end(), 0.0f);
}

void CZaziVed::Process()
{
    float* apInputs[2] = { In(m_apInputs[0]), In(m_apInputs[1]) };
    float* apOutputs[2] = { Out(m_apOutputs[0]), Out(m_apOutputs[1]) };
    TProcessInfo info(m_pProcData.m_lPosition, m_pProcData.m_lFrames, apInputs, apOutputs);
    // Set for each block, because ProcessMatchEQCorrectionAmount may have left the tilt with
    // another range.
    m_Engine.SetTilt(m_Engine.m_fBalance, E::kTiltRange);
    m_Engine.Process(&info);
}

void CZaziVed::SetPlaying(bool bPlaying) { m_Engine.SetPlaying(bPlaying); }
void CZaziVed::SetMacro(int iMacro, float fValue) { m_Engine.SetMacro(iMacro, fValue); }
float* CZaziVed::GetGraphData(int iGraph) { return m_Engine.GetGraphData(iGraph); }

// ---- Modes

int CZaziVed::SetMode(int iMode)
{
    if (iMode == E::kOriginal || iMode == E::kCapture || iMode == E::kAnalyze)
        m_Engine.SetMode(E::EMode(iMode));
    if (iMode == E::kCapture)
        Record(0);
    if (iMode == E::kAnalyze)
        return AnalyzeOffline();
    // Without a capture or an analysis the mode stays as it was, which the host sees from the
    // answer.
    if (iMode == E::kApply && (m_Engine.HasCapture() || m_Engine.HasAnalysis())) {
        m_Engine.SetMode(E::kApply);
        m_Engine.SetMatchEQMode(3);
        // Puts m_uTape back to 0, so that the first AmplifyTo reads the first gain. It also
        // silences the copied piece, so a host that works on that piece has to copy it again
        // afterwards.
        Reset();
    }
    return int(m_Engine.m_lMode);
}

int CZaziVed::AnalyzeOffline()
{
    m_Engine.Analyze();
    m_uTape = 0;
    return int(m_Engine.m_lMode);
}

// ---- The capture

int CZaziVed::Record(long long llFrames)
{
    if (llFrames <= 0) {
        m_Engine.m_lCaptured = 0;
        return kCleared;
    }
    TProcessInfo info(0, llFrames, m_apInputs, nullptr);
    m_Engine.Capture(&info);
    if (m_Engine.m_lCaptured == 0)
        return kWaiting;
    // Tested before HasCapture, which would hide a full buffer behind kEnough.
    if (size_t(m_Engine.m_lCaptured) == m_Engine.m_vCapture[0].size())
        return kFull;
    return m_Engine.HasCapture() ? kEnough : kTooLittle;
}

void CZaziVed::SetRecordingBuffer(CFileRef& file) { m_Engine.LoadCapture(file); }

long long CZaziVed::OptimizeRecordingBufferRange(long long& llFrames, int)
{
    // A negative length becomes 0, which FindLoudest takes as the whole capture. It also corrects
    // uFrames, so the caller gets back the length really used.
    auto uFrames = size_t(std::max(llFrames, 0LL));
    const size_t uFrom = m_Engine.FindLoudest(uFrames);
    llFrames = (long long)uFrames;
    return (long long)uFrom;
}

void CZaziVed::ReInitAnalyzeBufferFromRecordingBuffer(long long llFrom, long long llFrames)
{
    const long long llCaptured = m_Engine.m_lCaptured;
    llFrom = std::clamp(llFrom, 0LL, llCaptured);
    // With 1000 frames captured, a start of 900 and a length of 300 give 100 frames; a start of
    // 1200 becomes 1000 and leaves none.
    m_Analysed = m_Engine.CopyForAnalysis(size_t(llFrom), size_t(std::clamp(llFrames, 0LL, llCaptured - llFrom)));
    // These replace the host's own buffers until it calls SetInput again, and hold only until the
    // next copy replaces m_Analysed.
    for (size_t c = 0; c < m_Analysed.size(); ++c)
        m_apInputs[c] = m_Analysed[c].data();
}

// ---- Settings

int CZaziVed::SetMatchEQReferenceId(int iReference)
{
    m_Engine.SetMatchEQReferenceId(iReference);
    if (m_Engine.m_lMode != E::kCapture && m_Engine.m_lMode != E::kApply) // in those, the next analysis learns it
        m_Engine.LearnReference();
    return 1;
}
void CZaziVed::SetMatchEQReferenceFile(CFileRef& file) { m_Engine.SetMatchEQReferenceFile(file); }
char const* CZaziVed::MatchEQReferenceName(int iReference) { return E::MatchEQReferenceName(iReference); }
void CZaziVed::SetMatchEQMode(int iMode) { m_Engine.SetMatchEQMode(iMode); }
void CZaziVed::SetMatchEQFadeExtremes() { m_Engine.SetMatchEQFadeExtremes(); }
void CZaziVed::SetInternalPD(int iNumber, float fValue)
{
    // Takes the way through this class's own method, so that the reference is also learnt at once
    // where the mode permits it.
    if (iNumber == E::kReferenceId)
        SetMatchEQReferenceId(int(fValue));
    else
        m_Engine.SetInternalPD(iNumber, fValue);
}

// ---- Buffers

template <class F> void CZaziVed::ForInputs(int iChannels, F&& f)
{
    for (int c = 0; c < 2; ++c)
        if (m_apInputs[c] && (iChannels == kBoth || iChannels == c))
            f(c, m_apInputs[c]);
}

void CZaziVed::ProcessOriginal(long long llFrames)
{
    ForInputs(kBoth, [&](int c, float* p) {
        if (m_apOutputs[c] && m_apOutputs[c] != p)
            std::copy_n(p, llFrames, m_apOutputs[c]);
    });
}

template <class F> void CZaziVed::WithInputs(long long llFrames, F&& f)
{
    // A mono engine needs just the first buffer.
    if (llFrames > 0 && m_apInputs[0] && (m_apInputs[1] || m_Engine.GetNumInputs() == 1))
        f(E::TBuffers{ { m_apInputs[0], m_apInputs[1] }, size_t(llFrames) });
}

void CZaziVed::ProcessMainMasteringChain(long long llFrames)
{
    m_uTape = 0;
    WithInputs(llFrames, [&](E::TBuffers const& sound) {
        if (m_Engine.m_lMode == E::kAnalyze)
            m_Engine.AnalyzeStages(sound);
        if (m_Engine.m_lMode == E::kApply && m_Engine.HasAnalysis()) {
            m_Engine.SetTilt(m_Engine.m_fBalance, E::kTiltRange);
            // Apply gets at most kMaxFrames at a time: 2500 frames go through as 1024, 1024 and
            // 452.
            E::ForPieces(sound, [&](float** ppSound, long lFrames) { m_Engine.Apply(ppSound, lFrames); });
        }
    });
}

void CZaziVed::ProcessEQ(int iFilter, long long llFrames)
{
    WithInputs(llFrames, [&](E::TBuffers const& sound) {
        // The tilt runs with the balance and range of the latest SetTilt, whichever method called
        // it.
        m_Engine.RunFilter(iFilter == 0 ? m_Engine.m_LowCut : m_Engine.m_Tilt, sound);
    });
}

void CZaziVed::ProcessMatchEQ(long long llFrames)
{
    WithInputs(llFrames, [&](E::TBuffers const& sound) {
        if (m_Engine.m_lMode == E::kAnalyze)
            m_Engine.LearnAndMatch(sound);
        else
            m_Engine.RunInPlace(m_Engine.m_MatchEQ, sound);
    });
}

void CZaziVed::ProcessMatchEQCorrectionAmount(float fRangeDb, long long llFrames)
{
    m_Engine.SetTilt(m_Engine.m_fBalance, fRangeDb);
    ProcessEQ(1, llFrames);
}

float CZaziVed::ProcessCompressor(int iCompressor, long long llFrames)
{
    float fReduction = 0.0f;
    if (iCompressor >= 0 && iCompressor < 3)
        WithInputs(llFrames,
                   [&](E::TBuffers const& sound) { fReduction = m_Engine.RunCompressor(iCompressor, sound); });
    return fReduction;
}

float CZaziVed::AnalyzeLoudness(int iChannels, long long llFrames)
{
    E::TSound sound(size_t(m_Engine.GetNumInputs()), std::vector<float>(size_t(std::max(llFrames, 0LL))));
    // A mono engine measures its one channel whatever was asked, since sound has no second entry
    // to copy to. In stereo, channels left out stay silent in the copy.
    ForInputs(sound.size() == 1 ? 0 : iChannels,
              [&](int c, float* p) { std::copy_n(p, llFrames, sound[size_t(c)].begin()); });
    return m_Engine.MeasureLoudness(E::BuffersOf(sound));
}

void CZaziVed::AmplifyTo(float fLoudness, int iChannels, long long llFrames)
{
    const bool bAnalyze = m_Engine.m_lMode == E::kAnalyze;
    // Once the tape is used up, the sound stays unchanged.
    if (m_uTape == m_Engine.m_aTape.size() || (!bAnalyze && m_Engine.m_lMode != E::kApply))
        return;
    // A reference, so that a gain measured below lands on the tape. Gains carry no label: the
    // third call while applying reads what the third call wrote while analysing.
    float& fGain = m_Engine.m_aTape[m_uTape++];
    if (bAnalyze)
        fGain = E::GainTo(fLoudness, AnalyzeLoudness(iChannels, llFrames));
    AmplifyBy(fGain, iChannels, llFrames);
}

void CZaziVed::AmplifyBy(float fDb, int iChannels, long long llFrames)
{
    ForInputs(iChannels, [&](int, float* p) { Vec::Scale(p, GainFromDb(fDb), p, Vec::TLen(llFrames)); });
}

float CZaziVed::Peak(long long llFrames)
{
    float fPeak = 0.0f;
    ForInputs(kBoth, [&](int, float* p) { fPeak = std::max(fPeak, Vec::MaxMagnitude(p, Vec::TLen(llFrames))); });
    return fPeak;
}

float CZaziVed::NormalizePeak(float fDb, long long llFrames)
{
    static constexpr float kSilence = 1e-10f;
    const float fPeak = Peak(llFrames);
    // The logarithm of a zero peak would give an infinite gain, so silence is left alone.
    if (fPeak <= kSilence)
        return 0.0f;
    // A peak of 0.5 is about -6 dB, so a target of -1 dB gives a gain of about 5 dB. Both channels
    // get the same gain, which keeps their balance.
    const float fGain = fDb - DbFromGain(fPeak);
    AmplifyBy(fGain, kBoth, llFrames);
    return fGain;
}

void CZaziVed::StoreBuffers(long long llFrames)
{
    ForInputs(kBoth, [&](int c, float* p) { m_avStored[c].assign(p, p + llFrames); });
}

void CZaziVed::RestoreBuffers(long long llFrames)
{
    ForInputs(kBoth, [&](int c, float* p) {
        // With 1000 frames stored and 1500 asked for, the last 500 keep their present samples.
        std::copy_n(m_avStored[c].begin(), std::min(llFrames, (long long)(m_avStored[c].size())), p);
    });
}
}
