/*
 * A vocoder: it measures the levels of frequency bands in a voice and imposes them on a carrier,
 * which is a side chain, the inputs, the existing outputs or an oscillator that follows the voice.
 * OnProcess cuts the host's block into pieces that never cross a control block. BeginControlBlock
 * updates modulation and oscillator at each boundary, and Render then reads the sources, mixes in
 * unvoiced sound, filters and fades between the possible outputs. m_lDone carries the place in the
 * control block from one call to the next.
 */
#include "effects/vocoder/Murmur.h"
#include "dsp/FiniteSound.h"
#include "dsp/Units.h"
#include <stdexcept>

inline namespace vxdsp {

static constexpr float kControlTime = 0.0004f; // seconds
static constexpr float kFormantScale = 0.25f;
// Indices into m_apBuffers, in the order in which Render unpacks it. The constructor hands the
// first four to m_Unvoiced as consecutive outputs, so their order matters too.
enum { kLeftCarrier, kRightCarrier, kLeftCopy, kRightCopy, kLeftSum, kRightSum };

static long ControlBlockFor(float fFs) { return CProcData::ControlRateForFsAndTimeResolution(fFs, kControlTime); }

CMurmur::CMurmur(float fFs, long lInputs, long lKeys, long lOutputs, CBasicFXHost* pHost, long lMaxFrames)
    : CBasicFX(fFs, lInputs, lOutputs, pHost, lMaxFrames),
      m_ControlBlock(ControlBlockFor(fFs), fFs, ControlBlockFor(fFs)), m_Piece(m_ControlBlock),
      m_Analysis(fFs), m_aSynthesis{ CMurmurSynthesis(fFs, ControlBlockFor(fFs)),
                                     CMurmurSynthesis(fFs, ControlBlockFor(fFs)) },
      m_Lfo(m_ControlBlock, 0), m_Oscillator(m_ControlBlock), m_Unvoiced(m_Piece), m_Shift(m_ControlBlock, 0)
{
    // Two outputs are required. Without a side chain there must be one or two inputs; with one,
    // the number of inputs is not checked.
    if (lOutputs != 2 || (lKeys < 1 && lInputs != 1 && lInputs != 2))
        throw std::invalid_argument("configuration issue");
    m_lNumKeys = lKeys;
    const size_t uBlock = size_t(m_ControlBlock.m_lControlBlockSize);
    m_Voice.Allocate(uBlock);
    m_Levels.Allocate(uBlock * TMurmurBands::kLanes);
    // One allocation, cut into buffers of a control block each. That is enough, since no piece is
    // longer.
    m_Buffers.Allocate(uBlock * m_apBuffers.size());
    for (size_t i = 0; i < m_apBuffers.size(); ++i)
        m_apBuffers[i] = m_Buffers.data() + i * uBlock;
    for (long i = kLeftCarrier; i <= kRightCopy; ++i)
        m_Unvoiced.SetOutput(i, m_apBuffers[i]);
    m_Unvoiced.SetInput(1, m_Oscillator.Voicing());
    m_Shift.SetTime(200.0f);
    // The smoothed shift is written straight into a member, so this object must stay at its
    // address.
    m_Shift.SetOutput(0, &m_fShift);
    m_aOut.fill(CGlide(CGlide::Frames(10.0f, fFs)));
    // Reset jumps the gains to their targets, so the settings have to come first.
    Set({});
    Reset();
}

void CMurmur::Set(TSettings const& settings)
{
    const TSettings before = std::exchange(m_Settings, settings);
    TSettings& s = m_Settings;
    const bool bOscillator = s.m_eCarrier == kOscillator;
    // The oscillator has a single channel, so it is never stereo. In stereo the two filter banks
    // sit at 0 and 1, left and right; otherwise one bank sits in the middle.
    s.m_bStereo = s.m_bStereo && !bOscillator;
    s.m_Bands.m_fCentre = s.m_bStereo ? 0.0f : 0.5f;
    m_Analysis.Set({ s.m_Bands.m_lBands, s.m_Bands.m_fLow, s.m_Bands.m_fHigh }, s.m_fAttack, s.m_fRelease);
    m_Analysis.Freeze(s.m_bFreeze);
    if (m_GivenLevels.HasNew()) {
        const TLevels& levels = m_GivenLevels.Latest();
        // Given levels are applied only while the analysis is frozen, as it would otherwise
        // measure its own.
        for (size_t b = 0; b < levels.size() && s.m_bFreeze; ++b)
            m_Analysis.SetLevel(long(b), levels[b]);
    }
    m_aSynthesis[0].Set(s.m_Bands);
    CMurmurSynthesis::TSettings right = s.m_Bands;
    right.m_fCentre = 1.0f;
    m_aSynthesis[1].Set(right);
    // In mono the right bank does not run, so it still holds sound from its last use.
    if (s.m_bStereo && !before.m_bStereo)
        m_aSynthesis[1].Reset();

    m_Lfo.SetRate(s.m_fLfoRate);
    m_Lfo.SetWave(s.m_lLfoWave);
    m_Shift.SetValue(kFormantScale * s.m_fShift, false);
    if (bOscillator && before.m_eCarrier != kOscillator) {
        m_Oscillator.Reset();
        // Render plays silence until the next control block fetches new samples.
        m_pOscillator = nullptr;
    }
    m_Oscillator.Set(s.m_Oscillator);

    m_Unvoiced.SetUsed(s.m_eUnvoiced != kOff && !s.m_bFreeze);
    // The modes count from kNoise, so kOff must not get into the subtraction.
    if (s.m_eUnvoiced != kOff)
        m_Unvoiced.SetMode(s.m_eUnvoiced - kNoise);
    m_Unvoiced.SetSensivity(s.m_fSensitivity);
    m_Unvoiced.SetLevel(s.m_fUnvoicedLevel);
    m_Unvoiced.m_bFixedEnvelope = bOscillator;
    m_Unvoiced.SetRemote(bOscillator && s.m_Oscillator.m_eTracker != CTrackOscillator::kPeaks);

    const float fGain = GainFromDb(s.m_fLevel);
    // One output has a gain and the others go to 0, which makes a change of output a crossfade. A
    // level of +6 dB gives about 2 for the vocoder, but 0.5 for the carrier; the voice stays at 1.
    for (int i = 0; i < kNumOuts; ++i)
        m_aOut[i].Set(i != s.m_eOut ? 0.0f : i == kVocoder ? fGain : i == kCarrier ? std::min(fGain, 0.5f) : 1.0f);
}

void CMurmur::Reset()
{
    m_Analysis.Reset();
    for (CMurmurSynthesis& synthesis : m_aSynthesis)
        synthesis.Reset();
    m_Lfo.Reset();
    m_Oscillator.Reset();
    m_Unvoiced.Reset();
    m_Shift.Reset();
    JumpToLevel();
    m_Voice.Clear();
    // With 0 the next call starts with a new control block, instead of using up the rest of an old
    // one.
    m_lDone = m_lTime = 0;
}

void CMurmur::JumpToLevel()
{
    for (CGlide& out : m_aOut)
        out.Jump();
}

CMurmur::TLevels CMurmur::GetLevels() const
{
    TLevels levels;
    std::copy(m_aShownLevels.begin(), m_aShownLevels.end(), levels.begin());
    return levels;
}
void CMurmur::GiveLevels(TLevels const& levels)
{
    m_GivenLevels.Publish(levels);
    // Shown at once. OnProcess does not overwrite them with measured levels as long as new ones
    // are waiting.
    std::copy(levels.begin(), levels.end(), m_aShownLevels.begin());
}

// A missing right channel is the left one
CMurmur::TPair CMurmur::Source(TProcessInfo const& info, bool bSideChain) const
{
    // Side chain channels follow the inputs: with two inputs they begin at index 2. If they are
    // absent the inputs serve instead, and without inputs the sound already in the outputs.
    const bool bKeys = bSideChain && m_lNumKeys > 0 && info.m_ppInputs && info.m_ppInputs[m_lNumInputs];
    const bool bInputs = m_lNumInputs > 0 && info.m_ppInputs;
    float* const* const pp = bKeys ? info.m_ppInputs + m_lNumInputs : bInputs ? info.m_ppInputs : info.m_ppOutputs;
    const long lChannels = bKeys ? m_lNumKeys : bInputs ? m_lNumInputs : m_lNumOutputs;
    return { pp[0], lChannels > 1 && pp[1] ? pp[1] : pp[0] };
}

long CMurmur::OnProcess(TProcessInfo* pInfo)
{
    const long lFrames = pInfo->m_lFrames, lBlock = m_ControlBlock.m_lControlBlockSize;
    const TPair voice = Source(*pInfo, m_Settings.m_bVoiceFromSideChain);
    const TPair carrier = m_Settings.m_eCarrier == kOutputs ? TPair{ pInfo->m_ppOutputs[0], pInfo->m_ppOutputs[1] }
                                                            : Source(*pInfo, m_Settings.m_eCarrier == kSideChain);
    // The last argument is the distance to the next control block: with blocks of 16 and 6 frames
    // done, it is 10.
    m_Lfo.BeginBlock(m_lPosition, lFrames, m_lDone > 0 ? lBlock - m_lDone : 0);
    for (long l = 0; l < lFrames;) {
        if (m_lDone == 0)
            BeginControlBlock();
        // In the same example, a call with 40 frames is cut into 10, 16 and 14, and the next one
        // starts with 14 done.
        const long n = std::min(lBlock - m_lDone, lFrames - l);
        Render(voice, carrier, pInfo->m_ppOutputs, l, n);
        l += n;
        m_lDone = (m_lDone + n) % lBlock;
    }
    if (!m_GivenLevels.HasNew())
        for (size_t b = 0; b < m_aShownLevels.size(); ++b)
            m_aShownLevels[b] = m_Analysis.GetLevel(long(b));
    return lFrames;
}

void CMurmur::BeginControlBlock()
{
    m_ControlBlock.BeginBlock(m_ControlBlock.m_lControlBlockSize, m_lTime);
    m_lTime += m_ControlBlock.m_lControlBlockSize;
    const float fLfo = m_Lfo.Next();
    m_Shift.Process();
    const float fShift = m_fShift + kFormantScale * m_Settings.m_fLfoToFormant * fLfo;
    m_aSynthesis[0].Aim(fShift);
    if (m_Settings.m_bStereo)
        m_aSynthesis[1].Aim(fShift);
    // m_Voice still holds the previous control block here, as Render fills it afterwards. So the
    // oscillator follows the voice one block late.
    if (m_Settings.m_eCarrier == kOscillator)
        m_pOscillator = m_Oscillator.Next(m_Voice.data(), m_Settings.m_fVibrato * fLfo);
}

void CMurmur::Render(TPair voice, TPair carrier, float* const* ppOut, long lOffset, long lFrames)
{
    // Everything is read before the outputs are written: they may be the same
    const auto read = [=](float const* p, float* pTo) {
        if (p)
            CopyFinite(p + lOffset, pTo, lFrames);
        else
            std::fill_n(pTo, lFrames, 0.0f);
    };
    auto [pLeft, pRight, pLeftCopy, pRightCopy, pLeftSum, pRightSum] = m_apBuffers;
    float* const pVoice = m_Voice.data() + m_lDone;
    read(voice.m_pLeft, pVoice);
    // Equal pointers mean a mono voice. The right carrier buffer serves as scratch space here,
    // before the carrier is read into it.
    if (voice.m_pRight != voice.m_pLeft) {
        read(voice.m_pRight, pRight);
        for (long i = 0; i < lFrames; ++i)
            pVoice[i] = 0.5f * (pVoice[i] + pRight[i]);
    }
    if (m_Settings.m_eCarrier == kOscillator) {
        if (m_pOscillator)
            std::copy_n(m_pOscillator + m_lDone, lFrames, pLeft);
        else
            std::fill_n(pLeft, lFrames, 0.0f);
        std::copy_n(pLeft, lFrames, pRight);
    } else {
        read(carrier.m_pLeft, pLeft);
        read(carrier.m_pRight, pRight);
        // Without stereo just the left buffer counts from here on, for the filter bank as well as
        // the carrier output.
        if (!m_Settings.m_bStereo)
            for (long i = 0; i < lFrames; ++i)
                pLeft[i] = 0.5f * (pLeft[i] + pRight[i]);
    }
    // The length has to be set before m_Unvoiced runs. That needs both voice and carrier, and
    // writes to the carrier buffers and the copies, so it comes before the filters.
    m_Piece.BeginBlock(lFrames);
    m_Unvoiced.SetInput(0, pVoice);
    m_Unvoiced.Process();

    const bool bStereo = m_Settings.m_bStereo;
    std::array<TRamp, kNumOuts> aOut;
    // The glides move on in every piece, even for outputs that are silent.
    for (size_t i = 0; i < aOut.size(); ++i)
        aOut[i] = m_aOut[i].Next(lFrames);
    const bool bVocodes = !aOut[kVocoder].Is(0.0f);
    if (bVocodes && !m_bVocodes) { // the filters still hold old sound
        m_Analysis.Reset();
        for (CMurmurSynthesis& synthesis : m_aSynthesis)
            synthesis.Reset();
    }
    m_bVocodes = bVocodes;
    if (bVocodes) {
        // The synthesis adds to these sums, so they start with the unvoiced copy or with zeros.
        if (m_Settings.m_eUnvoiced == kBlend && !m_Settings.m_bFreeze) {
            const float fBanks = bStereo ? 2.0f : 1.0f; // the copy counts once for each filter bank
            Vec::Scale(pLeftCopy, fBanks, pLeftSum, Vec::TLen(lFrames));
            Vec::Scale(pRightCopy, fBanks, pRightSum, Vec::TLen(lFrames));
        } else {
            std::fill_n(pLeftSum, lFrames, 0.0f);
            std::fill_n(pRightSum, lFrames, 0.0f);
        }
        m_Analysis.Process(pVoice, lFrames, m_Levels.data());
        m_aSynthesis[0].Process(pLeft, m_Levels.data(), lFrames, pLeftSum, pRightSum);
        if (bStereo)
            m_aSynthesis[1].Process(pRight, m_Levels.data(), lFrames, pLeftSum, pRightSum);
    }
    for (size_t c = 0; c < 2; ++c) {
        float* const pOut = ppOut[c] ? ppOut[c] + lOffset : nullptr;
        if (!pOut)
            continue;
        // Scale overwrites the output and the other two add to it, so it has to be first.
        aOut[kVocoder].Scale(c ? pRightSum : pLeftSum, pOut, lFrames);
        aOut[kCarrier].Add(c && bStereo ? pRight : pLeft, pOut, lFrames);
        aOut[kVoice].Add(pVoice, pOut, lFrames);
    }
}
}
