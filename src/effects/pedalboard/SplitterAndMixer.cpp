/*
 * Opens a second bus on a board and closes it again. The splitter copies its input to both busses
 * or glides over to a split by a high-pass, where bus A gets what bus B lacks. The mixer first
 * delays the bus that arrives earlier, in the input buffers themselves, then sums both with levels
 * and pans. Both number their channels bus by bus, and each makes its processors in set-up before
 * it adds the parameters that steer them. A hidden splitter is held in its simple mode.
 */
#include "effects/pedalboard/SplitterAndMixer.h"
#include "platform/PlugInUsers.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <stdexcept>

inline namespace vxdsp {

using C = CCTRLController;

namespace {
enum ESplitterParam : int { kSplitMode = 2, kSplitFrequency };
// The order matters: set-up leaves out the rows from kPanA on when all is mono, and PedalChange
// takes the index minus kPanA as the bus, so that kPanB, 5 - 4, gives bus 1.
enum EMixerParam : int { kSelect = 2, kMix, kPanA, kPanB };
} // namespace

static constexpr TParamRow kSplitterParams[] = {
    // index            kind              name               short    unit  min max   positions preset format
    { kSplitMode,       EParamKind::Menu, "Split Mode",      "Mode",  "",   0,  0,    0,        0,     "%f", { .menu = { { "Simple" }, { "Frequency" } } } },
    { kSplitFrequency,  EParamKind::Log,  "Split Frequency", "Split", "Hz", 50, 5000, 127,      500 },
};
static constexpr TParamRow kMixerParams[] = {
    // index   kind                name      short     unit min   max  positions preset format
    { kSelect, EParamKind::Menu,   "Select", "Select", "",  0,    0,   0,        1,     "%f", { .menu = { { "A" }, { "AB Mix" }, { "B" } } } },
    { kMix,    EParamKind::Linear, "Mix",    "Mix",    "%", 0,    100, 100,      50 },
    { kPanA,   EParamKind::Linear, "Pan A",  "Pan A",  "%", -100, 100, 200,      0 },
    { kPanB,   EParamKind::Linear, "Pan B",  "Pan B",  "%", -100, 100, 200,      0 },
};

static constexpr tIOConfig kSplitMono = { 3, 1, { kBusMono }, 2, { kBusMono, kBusMono } },
                           kSplitStereo = { 10, 1, { kBusStereo }, 2, { kBusStereo, kBusStereo } },
                           kMixMono = { 3, 2, { kBusMono, kBusMono }, 1, { kBusMono } },
                           kMixStereo = { 10, 2, { kBusStereo, kBusStereo }, 1, { kBusStereo } };
// A nullptr ends the list.
tIOConfig const* const CStompBoxSplitter::s_aptConfigListSplit[] = { &kSplitMono, &kSplitStereo, nullptr };
tIOConfig const* const CStompBoxMixer::s_aptConfigListMix[] = { &kMixMono, &kMixStereo, nullptr };

// Splitter

long CStompBoxSplitter::SubclassSetup()
{
    const long lChannels = NumInputChannels();
    // The sound code reaches bus B at lChannels + c, which holds only if both busses are as wide
    // as the input.
    if (GetNumChannelsOnOutputBus(0) != lChannels || GetNumChannelsOnOutputBus(1) != lChannels)
        throw std::logic_error("CStompBoxSplitter: channel configuration issue");
    // PedalChange uses the filter without a test, so it has to exist before the parameters are
    // added.
    m_pFilter = std::make_unique<CBiquadChainFX>(GetSampleRate(), lChannels, GetMaxFrames(), 1, false);
    m_pFilter->GetChain()->SetType(-1, 0, eBQHighPass, false);
    m_pFilter->GetChain()->SetQ(-1, 0, 0.707f, -3.0f, false);
    m_pFilter->GetChain()->SetGlideTime(-1, 0, 20.0f);
    m_Split = CGlide(CGlide::Frames(20.0f, GetSampleRate()));
    AddControllers(kSplitterParams);
    return 0;
}

void CStompBoxSplitter::PedalChange(long lIndex, float fValue)
{
    // The menu value, 0 or 1, is the target of a glide, so a change of mode fades from one way of
    // splitting to the other.
    if (lIndex == kSplitMode)
        m_Split.Set(fValue);
    else
        m_pFilter->GetChain()->SetFrequency(-1, 0, fValue, true);
}

// Split by frequency, both busses add up to the input
void CStompBoxSplitter::SubclassExecute(TProcessInfo* pInfo)
{
    const long lChannels = NumInputChannels(), lFrames = pInfo->m_lFrames;
    const TRamp split = m_Split.Next(lFrames);
    // With the glide at rest on 0 the filter isn't needed. A buffer that is input and output at
    // once already holds its sound and isn't copied.
    if (split.Is(0.0f)) {
        for (long c = 0; c < lChannels; ++c)
            for (float* const pOut : { pInfo->m_ppOutputs[c], pInfo->m_ppOutputs[lChannels + c] })
                if (pOut != pInfo->m_ppInputs[c])
                    Vec::Copy(pInfo->m_ppInputs[c], pOut, Vec::TLen(lFrames));
        return;
    }
    // The high-pass writes straight into bus B. The loop below reads the input after that, so on
    // this path bus B needs buffers of its own, while bus A may share those of the input.
    TProcessInfo filter(pInfo->m_lPosition, lFrames, pInfo->m_ppInputs, pInfo->m_ppOutputs + lChannels);
    m_pFilter->Process(&filter);
    for (long c = 0; c < lChannels; ++c) {
        const float* const pIn = pInfo->m_ppInputs[c];
        float *const pA = pInfo->m_ppOutputs[c], *const pB = pInfo->m_ppOutputs[lChannels + c];
        for (long i = 0; i < lFrames; ++i) {
            // With an input of 1, a high part of 0.25 and the split at 1, B gets 0.25 and A 0.75,
            // together 1. At 0.5 B gets 0.625 and A 0.875; at 0 both get the full input.
            const float f = pIn[i], fHigh = split.At(i) * pB[i];
            pB[i] = fHigh + (1.0f - split.At(i)) * f;
            pA[i] = f - fHigh;
        }
    }
}

void CStompBoxSplitter::MakeOutBuffersDualMono(TProcessInfo* pInfo, bool)
{
    // In stereo the outputs are A left, A right, B left, B right, so 0 goes to 1 and 2 goes to 3.
    // Unlike in the base class, the flag plays no part and four buffers are needed.
    for (int c : { 0, 2 })
        Vec::Copy(pInfo->m_ppOutputs[c], pInfo->m_ppOutputs[c + 1], Vec::TLen(pInfo->m_lFrames));
}

void CStompBoxSplitter::SetVisibility(bool bVisible)
{
    // The flag must be stored first, since the next call reads it. Showing the box again doesn't
    // bring back the mode it had.
    m_bVisible = bVisible;
    StaySimpleWhileHidden();
}

void CStompBoxSplitter::ControlChange(long lIndex)
{
    CStompBoxBaseShell::ControlChange(lIndex);
    if (Local(lIndex) == kSplitMode && !SettingOperation()) // settings tell at their end whether the box is hidden
        StaySimpleWhileHidden();
}

void CStompBoxSplitter::StaySimpleWhileHidden()
{
    // The test for a value other than 0 also keeps this from setting the value again when the
    // change it made comes back through ControlChange.
    if (C* const p = GetController(kSplitMode); p && !m_bVisible && p->GetValue() != 0.0f)
        p->SetValue(0.0f);
}

// Mixer

long CStompBoxMixer::SubclassSetup()
{
    const long lChannels = NumOutputChannels();
    if (GetNumChannelsOnInputBus(0) != lChannels || GetNumChannelsOnInputBus(1) != lChannels)
        throw std::logic_error("CStompBoxMixer: configuration issue");
    // The mixer gets a reference to this data, so the data is made first.
    m_pData = std::make_unique<CProcData>(GetMaxFrames(), GetSampleRate(), 0.0004f);
    m_pMixer = std::make_unique<CMixer>(*m_pData, 2 * lChannels, lChannels, nullptr);
    m_pMixer->SetSmoothing(20.0f);
    m_pDelay = std::make_unique<CSampleDelay>(GetSampleRate(), false, 2 * lChannels, long(GetSampleRate()));
    // Without stereo there are no pan controllers at all, which is why IOConfigChanged tests for
    // them.
    for (TParamRow const& row : kMixerParams)
        if (lChannels == 2 || row.m_iIndex < kPanA)
            AddControllers({ &row, 1 });
    return 0;
}

void CStompBoxMixer::PedalChange(long lIndex, float fValue)
{
    const long lChannels = NumOutputChannels();
    const auto forBus = [&](int iBus, auto&& change) {
        // In stereo, bus 1 with channel 0 is mixer input 2.
        for (long c = 0; c < lChannels; ++c)
            change(iBus * lChannels + c, c);
    };
    if (lIndex == kSelect) {
        // Rounded to the nearest entry. 1 opens both busses; 0 equals 2 * b for bus A alone, 2 for
        // bus B alone.
        const long lSelect = long(fValue + 0.5f);
        for (int b : { 0, 1 })
            forBus(b, [&](long lInput, long) { m_pMixer->SetInputActivity(lInput, lSelect == 1 || lSelect == 2 * b); });
    } else if (lIndex == kMix) {
        // In the middle busses that carry the same sound add up to 3.5 dB more: songs rely on it
        const float fB = 0.01f * fValue, fA = 1.0f - fB;
        // Each level falls with the square of the other bus's share. At 50 both are 1 - 0.25 =
        // 0.75; at 25 A has 0.9375 and B 0.4375; at 0 A has 1 and B is silent.
        forBus(0, [&](long lInput, long) { m_pMixer->SetLevel(lInput, 1.0f - fB * fB); });
        forBus(1, [&](long lInput, long) { m_pMixer->SetLevel(lInput, 1.0f - fA * fA); });
    } else {
        // Panned to one side, the channel of the other side moves over there; the near one stays
        const float fPan = 0.01f * fValue,
                    aSides[2] = { std::max(2.0f * fPan, 0.0f) - 1.0f, std::min(2.0f * fPan, 0.0f) + 1.0f };
        forBus(lIndex - kPanA, [&](long lInput, long c) { m_pMixer->SetPan(lInput, aSides[c]); });
    }
}

void CStompBoxMixer::SubclassExecute(TProcessInfo* pInfo)
{
    // Read once, so that one block uses the same difference for both busses even if it is changed
    // meanwhile. With latencies of 100 for A and 40 for B it is 60: A gets no delay, B gets 60
    // frames.
    const long lChannels = NumOutputChannels(), lLate = m_lDelayDifference;
    for (long c = 0; c < lChannels; ++c) {
        m_pDelay->Coefficients(c, float(std::max(-lLate, 0L)));
        m_pDelay->Coefficients(lChannels + c, float(std::max(lLate, 0L)));
    }
    // The delayed sound replaces the input, and the mixer reads it from the same buffers below.
    TProcessInfo inPlace(pInfo->m_lPosition, pInfo->m_lFrames, pInfo->m_ppInputs, pInfo->m_ppInputs);
    m_pDelay->Process(&inPlace);
    m_pData->BeginBlock(pInfo->m_lFrames);
    for (long c = 0; c < 2 * lChannels; ++c)
        m_pMixer->SetInput(c, pInfo->m_ppInputs[c]);
    for (long c = 0; c < lChannels; ++c)
        m_pMixer->SetOutput(c, pInfo->m_ppOutputs[c]);
    m_pMixer->Process();
}

void CStompBoxMixer::OnReset()
{
    m_pMixer->Reset();
    m_pDelay->Reset();
}

void CStompBoxMixer::IOConfigChanged(long lMode)
{
    // Other modes leave the pans as they are; the property change is still told.
    if (lMode >= 0 && lMode <= 2) {
        m_bPansDisabled = lMode == 0;
        for (int i : { kPanA, kPanB })
            if (C* const p = GetController(i)) {
                m_bPansDisabled ? p->SetFlag(C::kFlagHidden) : p->ClrFlag(C::kFlagHidden);
                // A hidden pan would go on moving the sound, so it is centred. Leaving mode 0
                // shows the pans again but doesn't restore their values.
                if (m_bPansDisabled)
                    p->SetValue(0.0f);
            }
    }
    BroadcastPropertyChange(MakePropertyID(kPansDisabled), nullptr, false);
}

void const* CStompBoxMixer::OnGetProperty(void const* pID)
{
    return VXPropertyIDCpp(pID).GetMainID() == kPansDisabled ? KolxNumberWithBool(m_bPansDisabled)
                                                             : CPlugInShell::OnGetProperty(pID);
}
void const* CStompBoxMixer::GetPropertyInfo(void const* pID)
{
    return VXPropertyIDCpp(pID).GetMainID() == kPansDisabled
               ? static_cast<void const*>(VXPlugInUserDataCpp_PropertyInfo(false, true))
               : CPlugInShell::GetPropertyInfo(pID);
}
}

VXDSP_PEDAL_FOR_BOARDS(CStompBoxSplitter)
VXDSP_PEDAL_FOR_BOARDS(CStompBoxMixer)
