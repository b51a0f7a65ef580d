/*
 * Runs the steps from recording to mastering next to a player that fades between the delayed
 * original and the mastered sound. Record, Analyze, FinishAnalysis and Master follow each other,
 * or SetResult replaces the first three. m_eMode tells Process which step is on, and m_Findings
 * hands the results to the audio thread. Process writes the input into one delay line and reads it
 * twice, for the original and for the stages, so that both arrive at the output together.
 */
#include "effects/mastering/DaroVazudo.h"
#include "dsp/Units.h"
#include "effects/eq/channel/DEPGainQCoupling.h"
#include "platform/MusicalContext.h"
#include "platform/SystemServices.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>
#include <utility>

inline namespace vxdsp {

static constexpr float kRecordingTime = 600.0f, kShortestRecording = 0.5f; // seconds
static constexpr float kFadeTime = 100.0f, kCompareTime = 5.0f;            // ms
static constexpr float kSilence = 0.001f;                                  // a song begins when it is louder
static constexpr float kNothing = 1e-5f;                                   // never heard, however loud a song gets
static constexpr float kModelGain = 13.4f; // dB; the analog models are then as loud as the compressors

// Answers its delay
static long SetUp(CSaturationFX& saturation)
{
    saturation.Coefficients(CPassiveEQFX::kEQOn, 0.0f);
    saturation.SetDriveMode(COutputDrive::kSmooth);
    saturation.SetDrive(1.0f); // the maximum
    saturation.SetVolume(-1.0f);
    // The delay is asked for after the drive mode is set; the constructor needs it for
    // m_lModelDelay.
    return saturation.GetDelay();
}

// Members are initialised in the order of their declaration, and the delays depend on it: the
// processors come first, then m_lModelDelay, m_lDelay, m_lMemory and m_Input. m_lModelDelay is the
// longer of the two model delays, so the total stays the same whichever model plays.
CDaroVazudo::CDaroVazudo(float fFs, long lMaxFrames)
    : m_fFs(fFs), m_lCapacity(long(kRecordingTime * fFs)), m_ProcData(lMaxFrames, fFs, 16L), m_Stages(fFs, lMaxFrames),
      m_Saturation(fFs, 2, lMaxFrames),
      m_Analog(fFs, 2, lMaxFrames, kFadeTime), m_aUserEQ{ { 2, kNumBands, m_ProcData, true, false },
                                                          { 2, kNumBands, m_ProcData, true, false } },
      m_ShownEQ(2, kNumBands, m_ProcData, true, false),
      m_lModelDelay(std::max(SetUp(m_Saturation), m_Analog.GetDelay())), m_lDelay(m_Stages.GetDelay() + m_lModelDelay),
      m_lMemory(m_lDelay + CGlide::Frames(kFadeTime, fFs)), m_Input(m_ProcData, 2, m_lDelay + lMaxFrames, 2),
      m_vGraphHz(kGraphPoints), m_vGraphSines(4 * kGraphPoints), m_aWork{ CAlignedBuffer<float>(size_t(lMaxFrames)),
                                                                          CAlignedBuffer<float>(size_t(lMaxFrames)) },
      m_apWork{ m_aWork[0].data(), m_aWork[1].data() }
{
    m_Input.Set(0, m_lDelay);

    // The exponent goes from 0 to 3, so the first point is 20 Hz and the last 20 * 1000 = 20000
    // Hz.
    for (long i = 0; i < kGraphPoints; ++i)
        m_vGraphHz[i] = 20.0f * std::pow(10.0f, 3.0f * float(i) / float(kGraphPoints - 1));
    static constexpr struct
    {
        long m_lType;
        float m_fHz;
    } kBands[] = { { eBQLowShelf1, 100 }, { eBQPeak, 1000 }, { eBQHighShelf1, 10000 } };
    // The chain for drawing gets the same bands as the two that are heard, or its curves would
    // differ from the sound.
    for (CBiquadChain* pEQ : { &m_aUserEQ[0], &m_aUserEQ[1], &m_ShownEQ }) {
        for (int b = 0; b < kNumBands; ++b) {
            pEQ->SetType(-1, b, kBands[b].m_lType, false);
            pEQ->SetFrequency(-1, b, kBands[b].m_fHz, false);
            pEQ->SetQ(-1, b, 0.63f, -3.0f, false);
            pEQ->SetGlideTime(-1, b, 20.0f);
            pEQ->SetActive(-1, b, false, true);
        }
        pEQ->FillResponseLUT(kGraphPoints, m_vGraphHz.data(), m_vGraphSines.data());
        pEQ->SetSineTable(m_vGraphSines.data());
    }
    m_Analog.SetOutputGain(GainFromDb(kModelGain));
    SetFadeTime(kFadeTime);
    m_Fresh.SetLength(CGlide::Frames(kFadeTime, fFs));
    m_Original.JumpTo(1.0f);
    m_Stages.MatchEQ().Coefficients(CMatchEQFX::kMatch, 1.0f);
}

// Assigning an empty thread asks the old one to stop and joins it. This can't wait for the
// member's own destructor: m_NewResult, m_fProgress and the flags are declared after m_Analysis,
// so they would be destroyed while the thread still used them.
CDaroVazudo::~CDaroVazudo() { m_Analysis = {}; }

// The audio thread only writes while m_bInBlock is set
void CDaroVazudo::StopRecording()
{
    // The flag is cleared before the wait, while RecordBlock sets m_bInBlock before it reads the
    // flag. So a block either sees the stop or is waited for, and after the return the buffers can
    // be moved or freed.
    m_bRecords = false;
    while (m_bInBlock)
        std::this_thread::yield();
}

void CDaroVazudo::Collect()
{
    StopRecording();
    m_eMode = kCollect;
}

void CDaroVazudo::Record()
{
    const std::lock_guard lock(m_Taking);
    StopRecording();
    m_Analysis = {}; // ends an analysis that still runs
    m_bAnalysed = false;
    m_lRecorded = 0;
    // Set before the memory is requested, so that a std::bad_alloc leaves the mode at kCollect.
    m_eMode = kCollect;
    for (TRecording& p : m_apRecording)
        if (!p) { // the system gives the memory as the song gets longer
            p.reset(static_cast<float*>(std::calloc(size_t(m_lCapacity), sizeof(float))));
            if (!p)
                throw std::bad_alloc();
        }
    m_eMode = kRecord;
    // Comes last, as the audio thread may write from here on: buffers and count must be ready.
    m_bRecords = true;
}

void CDaroVazudo::RecordBlock(TProcessInfo const* pInfo)
{
    m_bInBlock = true;
    if (m_bRecords) {
        // At full capacity n becomes 0 and nothing more is written.
        const long lDone = m_lRecorded, n = std::min(long(pInfo->m_lFrames), m_lCapacity - lDone);
        // Silent blocks are skipped only before the first sound; later pauses belong to the song.
        // The first block is kept whole, including any silence at its start.
        bool bSounds = lDone > 0;
        for (int c = 0; c < 2 && !bSounds; ++c)
            bSounds = std::any_of(pInfo->m_ppInputs[c], pInfo->m_ppInputs[c] + n,
                                  [](float f) { return std::abs(f) >= kSilence; });
        if (bSounds) {
            for (int c = 0; c < 2; ++c)
                std::copy_n(pInfo->m_ppInputs[c], n, m_apRecording[c].get() + lDone);
            m_lRecorded = lDone + n;
        }
    }
    m_bInBlock = false;
}

bool CDaroVazudo::Analyze()
{
    const std::lock_guard lock(m_Taking);
    StopRecording();
    // At 48 kHz fewer than 24000 frames are too few. The buffers are then freed, and the next
    // Record requests them again.
    if (float(m_lRecorded) < kShortestRecording * m_fFs) {
        for (TRecording& p : m_apRecording)
            p.reset();
        return false;
    }
    m_eMode = kAnalyze;
    m_bFailed = false;
    m_fProgress = 0.0f;
    // The buffers move into the thread's function, so they live as long as the analysis reads them
    // and m_apRecording is empty for the next Record.
    m_Analysis = std::jthread(
        [this, left = std::move(m_apRecording[0]), right = std::move(m_apRecording[1])](std::stop_token stop) {
            BeginThread("Song analysis");
            m_NewResult = {};
            try {
                CSongAnalysis analysis(m_fFs, { { left.get(), right.get() }, m_lRecorded }, std::move(stop),
                                       [this](float f) { m_fProgress = f; });
                if (analysis.Run(m_NewResult)) {
                    m_fProgress = 1.0f;
                    // Set only after m_NewResult is complete. A stopped run leaves it false.
                    m_bAnalysed = true;
                }
            } catch (const std::bad_alloc&) {
                // An exception that left the thread would end the program, so FailAnalysis picks
                // up this flag instead.
                m_bFailed = true;
            }
        });
    return true;
}

bool CDaroVazudo::FailAnalysis()
{
    if (!m_bFailed.exchange(false))
        return false;
    Collect();
    return true;
}

bool CDaroVazudo::FinishAnalysis()
{
    const std::lock_guard lock(m_Taking);
    // The mode is tested first, so in another mode the flag isn't used up.
    if (m_eMode != kAnalyze || !m_bAnalysed.exchange(false))
        return false;
    // After the join nothing else touches m_NewResult, so it can be moved. SetResult locks
    // m_Taking again, which works because the mutex is recursive.
    m_Analysis.join();
    SetResult(std::move(m_NewResult));
    m_eMode = kAnalyzed;
    return true;
}

std::shared_ptr<CSongAnalysis::TResult const> CDaroVazudo::GetResult() const
{
    const std::lock_guard lock(m_Taking);
    return m_pResult;
}

void CDaroVazudo::SetResult(CSongAnalysis::TResult result)
{
    const std::lock_guard lock(m_Taking);
    m_Analysis = {}; // ends an analysis that still runs
    m_bAnalysed = false;
    // A new object replaces the old one, so whoever still holds a pointer from GetResult keeps
    // unchanged findings.
    m_pResult = std::make_shared<CSongAnalysis::TResult>(std::move(result));
    m_bHasResult = true;
    m_fProgress = 1.0f;
    m_Findings.Publish(m_pResult->m_Findings);
    CMatchEQFX& eq = m_Stages.MatchEQ();
    if (m_pResult->m_pSpectrum)
        eq.SetSpecData(CMatchEQFX::kCurrent, *m_pResult->m_pSpectrum);
    else
        eq.ClearSpecData(CMatchEQFX::kCurrent);
    eq.UpdateCoeffAndCaches();
}

bool CDaroVazudo::Master()
{
    const std::lock_guard lock(m_Taking);
    if (!m_bHasResult)
        return false;
    StopRecording();
    m_eMode = kMaster;
    return true;
}

void CDaroVazudo::SetMatchAmount(float fPercent)
{
    const float fMore = std::max(0.01f * fPercent - 1.0f, 0.0f);
    CMatchEQFX& eq = m_Stages.MatchEQ();
    eq.Suspend(true);
    // Up to 100 percent only the amount grows, to 50, with limits of 4 and 3. At 200 percent fMore
    // is 1, which gives limits of 7 and 6 and an amount of 100.
    eq.Coefficients(CMatchEQFX::kCutMax, 4.0f + 3.0f * fMore);
    eq.Coefficients(CMatchEQFX::kBoostMax, 3.0f + 3.0f * fMore);
    eq.Coefficients(CMatchEQFX::kAmount, 0.5f * fPercent);
    eq.Suspend(false);
}

void CDaroVazudo::GetMatchCurve(float* pOut)
{
    CMatchEQFX& eq = m_Stages.MatchEQ();
    std::vector<float> v(static_cast<size_t>(eq.GetNumGraphPoints()));
    const long n = eq.GetGraphData(CMatchEQFX::kGraphFilter, 0, v.data(), long(v.size()));
    for (long i = 0; i < kGraphPoints; ++i) {
        // Point 400 lies at 150.19, so it mixes 81 percent of value 150 with 19 percent of value
        // 151. The index ends at n - 2, so that its right neighbour exists.
        const float fAt = 300.0f * float(i) / float(kGraphPoints - 1); // 100 points a decade
        const long l = std::min(long(fAt), n - 2);
        pOut[i] = n < 2 ? 0.0f : std::lerp(v[l], v[l + 1], std::min(fAt - float(l), 1.0f)) / 12.0f;
    }
}

void CDaroVazudo::SetUserEQ(bool bOn, bool bFirst)
{
    // Element 1 is in front of the compressors, element 0 behind them. At most one is active, but
    // both get each frequency and gain, so the place can change without setting the bands again.
    for (int i = 0; i < 2; ++i)
        for (int b = 0; b < kNumBands; ++b)
            m_aUserEQ[i].SetActive(-1, b, bOn && i == int(bFirst), true);
}

void CDaroVazudo::SetUserFrequency(EUserEQ eBand, float fHz)
{
    for (CBiquadChain& eq : m_aUserEQ)
        eq.SetFrequency(-1, eBand, fHz, true);
}

static void SetGain(CBiquadChain& eq, CDaroVazudo::EUserEQ eBand, float fDB)
{
    // The bell's Q depends on its gain, so it is set anew with each gain. Drawing uses this
    // function too and gets the same width.
    if (eBand == CDaroVazudo::kBell)
        eq.SetQ(-1, eBand, 0.63f * CDEPGainQCoupling::GetQScaleFromGainAndStrength(fDB, 2.0f, 3.0f), -3.0f, false);
    eq.SetGaindB(-1, eBand, std::abs(fDB) < 0.001f ? 0.0f : fDB, true);
}

void CDaroVazudo::SetUserGain(EUserEQ eBand, float fDB)
{
    for (CBiquadChain& eq : m_aUserEQ)
        SetGain(eq, eBand, fDB);
}

void CDaroVazudo::GetUserCurve(TUserEQ const& eq, long lBand, float* pOut)
{
    for (int b = 0; b < kNumBands; ++b) {
        m_ShownEQ.SetActive(-1, b, eq.m_bOn, true);
        m_ShownEQ.SetFrequency(-1, b, eq.m_afHz[b], true);
        SetGain(m_ShownEQ, EUserEQ(b), eq.m_afDb[b]);
    }
    m_ShownEQ.GetGraphData(pOut, kGraphPoints, lBand, 6);
}

void CDaroVazudo::SetFadeTime(float fMs)
{
    m_Original.SetLength(CGlide::Frames(fMs, m_fFs));
    m_Mastered.SetLength(CGlide::Frames(fMs, m_fFs));
}

void CDaroVazudo::SetComparing(bool bOn)
{
    // The short fade stays until SetModel brings back the long one.
    SetFadeTime(kCompareTime);
    m_bCompares = bOn;
}

void CDaroVazudo::SetModel(int iCharacter, bool bExcited)
{
    SetFadeTime(kFadeTime);
    m_iWanted = 2 * iCharacter + bExcited;
}

void CDaroVazudo::LoadModel(int iCharacter, bool bExcited)
{
    static constexpr AMMCDeviceType kDevices[] = { kThermionicOff, kThermionicOn, kAPIOff, kAPIOn, kGMLOff, kGMLOn };
    if (const int i = 2 * iCharacter + bExcited; i >= kFirstAnalog && i != m_iLoaded) {
        // While the device changes, no analog model counts as loaded, so HasNewModel keeps the
        // audio thread from switching to it. An excited kPunch is 2 * 2 + 1 = 5 and takes device 5
        // - 2 = 3.
        m_iLoaded = -1;
        m_Analog.SetModel(kDevices[i - kFirstAnalog]);
        m_iLoaded = i;
    }
    m_Analog.Idle();
}

// Changes to the wanted model once the old one isn't heard any more
void CDaroVazudo::ChangeModel()
{
    // Process fades the mastered sound out as long as a new model waits, so this condition is met
    // after the fade. Clearing m_bPlays then makes Process reset the stages.
    if (!HasNewModel() || m_Mastered.Value() > 0.0f)
        return;
    m_iModel = m_iWanted;
    m_bPlays = false;
}

void CDaroVazudo::ResetStages()
{
    const long lDelay = m_iModel >= kFirstAnalog    ? m_Analog.GetDelay()
                        : m_iModel == kExcitedClean ? m_Saturation.GetDelay()
                                                    : 0;
    // The stages' input is delayed by what the model lacks. If the longest model delay is 64 and
    // this model has 24, the input waits 40 frames; without this the mastered sound would run
    // ahead of the original.
    m_Input.Set(1, m_lModelDelay - lDelay);
    m_Stages.Reset();
    m_Saturation.Reset();
    m_Analog.Reset();
    for (CBiquadChain& eq : m_aUserEQ)
        eq.Reset();
}

void CDaroVazudo::Reset() { m_bBegins = true; }

// Starts with the present settings, which may just have been automated for a song's first beat
void CDaroVazudo::Begin()
{
    if (HasNewModel())
        m_iModel = m_iWanted;
    // Counts as fully silent until a sound comes in, so a model chosen before that starts at once.
    m_lSilent = m_lMemory;
    m_Input.Reset();
    ResetStages();
    m_bPlays = m_eMode == kMaster;
    m_lWarmUp = 0;
    m_Fresh.JumpTo(1.0f);
    // The gains jump instead of gliding, or the first beat would be faded in.
    const bool bOriginal = !m_bPlays || m_bCompares;
    m_Original.JumpTo(bOriginal ? 1.0f : 0.0f);
    m_Mastered.JumpTo(bOriginal ? 0.0f : MatchedGain());
}

// Brings the mastered sound down to the loudness of the original. The mastered loudness is known for three loudness
// settings.
float CDaroVazudo::MatchedGain() const
{
    if (!m_bMatchesLevel)
        return 1.0f;
    // At a loudness of 0.5 the mastered level is taken halfway between kTarget and m_fLoudest;
    // negative settings go towards m_fSoftest. If that gives -14 and the original has -20, the
    // gain is -6 dB, about 0.5.
    const float fEnd = m_fLoudness > 0.0f ? m_Heard.m_fLoudest : m_Heard.m_fSoftest,
                fNow = std::lerp(CMasteringStages::kTarget, fEnd, std::abs(m_fLoudness));
    return GainFromDb(m_Heard.m_fOriginal - fNow);
}

void CDaroVazudo::PlayStages(long lFrames, long lPosition)
{
    const TRamp fresh = m_Fresh.To(1.0f, lFrames);
    // After a reset this fades the input in, so the cleared filters don't start on a sudden edge.
    for (int c = 0; c < 2; ++c)
        fresh.Scale(m_Input.Read(1, c, lFrames), m_apWork[c], lFrames);
    const auto equalize = [this](CBiquadChain& eq) {
        for (int c = 0; c < 2; ++c) {
            eq.SetInput(c, m_apWork[c]);
            eq.SetOutput(c, m_apWork[c]);
        }
        eq.Process();
    };
    m_Stages.BeginBlock(lFrames, lPosition);
    m_Stages.Widen(m_apWork);
    m_Stages.Match(m_apWork);
    m_Stages.Balance(m_apWork);
    equalize(m_aUserEQ[1]);
    // Analog models take the place of the compressors. Model 0 has only the compressors, and
    // kExcitedClean adds saturation behind them.
    if (m_iModel < kFirstAnalog)
        m_Stages.Compress(m_apWork);
    if (m_iModel > 0) {
        TProcessInfo block(lPosition, lFrames, m_apWork, m_apWork);
        m_Analog.KeepModel(m_iModel != m_iLoaded); // the next model may be loaded already
        (m_iModel == kExcitedClean ? static_cast<CBasicFX&>(m_Saturation) : m_Analog).Process(&block);
    }
    equalize(m_aUserEQ[0]);
    m_Stages.Clip(m_apWork);
    m_Stages.Limit(m_apWork);
}

void CDaroVazudo::Process(TProcessInfo* pInfo, float* const* ppHeard)
{
    const long n = pInfo->m_lFrames, lPosition = pInfo->m_lPosition;
    m_ProcData.BeginBlock(n, lPosition);
    if (m_Findings.HasNew()) {
        m_Heard = m_Findings.Latest();
        m_Stages.SetGains(m_Heard);
    }
    // Once the silence has lasted m_lMemory frames, no sound is left in the delays, and a new
    // model can start without a fade.
    if (std::exchange(m_bBegins, false) || (m_lSilent >= m_lMemory && HasNewModel()))
        Begin();
    // Read once, so the whole block follows one mode even if another thread changes it meanwhile.
    const AMMode eMode = m_eMode;
    if (eMode == kRecord && CMusicalContext(lPosition, n, m_fFs).bPlaying)
        RecordBlock(pInfo);
    m_lSilent += n;
    for (int c = 0; c < 2; ++c) {
        m_Input.Write(c, pInfo->m_ppInputs[c], n);
        if (Vec::MaxMagnitude(pInfo->m_ppInputs[c], Vec::TLen(n)) >= kNothing)
            m_lSilent = 0;
    }

    const bool bMasters = eMode == kMaster;
    if (!bMasters && m_Mastered.Value() == 0.0f) {
        m_bPlays = false;
        // Stages that start again while the original plays need this many frames to fill. With
        // 9000 frames and blocks of 512, the fade to the mastered sound begins in the 18th block,
        // when 18 * 512 = 9216 have gone in.
        m_lWarmUp = m_lMemory;
    }
    ChangeModel();
    const bool bStages = bMasters || m_Mastered.Value() > 0.0f;
    if (bStages) {
        if (!std::exchange(m_bPlays, true)) {
            ResetStages();
            m_Fresh.JumpTo(0.0f);
        }
        PlayStages(n, lPosition);
        m_lWarmUp = std::max(m_lWarmUp - n, 0L);
    }
    const bool bOriginal = !bMasters || m_bCompares || m_lWarmUp > 0, bClips = bMasters || eMode <= kRecord;
    // The two ramps make a crossfade. When only the model changes, the original stays at 0 while
    // the mastered sound goes down, so there is a short gap between the models.
    const TRamp original = m_Original.To(bOriginal ? 1.0f : 0.0f, n),
                mastered = m_Mastered.To(bOriginal || HasNewModel() ? 0.0f : MatchedGain(), n);
    for (int c = 0; c < 2; ++c) {
        float const* const pOriginal = m_Input.Read(0, c, n);
        float* const pOut = pInfo->m_ppOutputs[c];
        // Meters get the sound without fades and without the gain that matches the loudness.
        std::copy_n(bOriginal ? pOriginal : m_apWork[c], n, ppHeard[c]);
        // Scale overwrites the output and Add comes on top, so this order matters. The input is
        // already in the delay line, so writing here can't spoil it even if both share a buffer.
        original.Scale(pOriginal, pOut, n);
        if (bStages && !mastered.Is(0.0f))
            mastered.Add(m_apWork[c], pOut, n);
        if (bClips)
            for (long i = 0; i < n; ++i)
                pOut[i] = std::clamp(pOut[i], -1.0f, 1.0f);
    }
    // Moves the delay line on only after both of its reads for this block.
    m_Input.Update(n);
}
}
