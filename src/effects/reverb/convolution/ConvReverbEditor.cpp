// What editors of the convolution reverb read, draw and tell it
#include "dsp/filters/BiquadChainResponse.h"
#include "dsp/oscillators/envelopes/BezierEnv.h"
#include "effects/reverb/convolution/ConvReverbShell.h"
#include "params/CTRLMenu.h"
#include "params/NumberText.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

using TDictionary = KolxRef<__KolxDictionary>;

static TDictionary NewDictionary() { return KolxAdopt(__KolxDictionary::CreateMutable()); }
static void PutFloats(TDictionary const& d, char const* pKey, float const* pValues, long lCount)
{
    // A null pointer gives an entry of length 0, so the key is present even without values.
    d->Put(pKey, __KolxData::Create(pValues, pValues ? lCount * long(sizeof(float)) : 0));
}

// When the path can't be had, both keys are still put in, with no points. Readers need not test
// for missing keys.
TDictionary CConvReverbShell::MakeEQCurve(long lBand)
{
    long lCount = 0;
    float *pX = nullptr, *pY = nullptr;
    if (!m_pEQResponse->GetXYPath(lBand, lCount, &pX, &pY) || !pX || !pY)
        lCount = 0;
    const TDictionary curve = NewDictionary();
    PutFloats(curve, "curveX", pX, lCount);
    PutFloats(curve, "curveY", pY, lCount);
    return curve;
}

// The outline of an area: magnitudes on a logarithmic scale, closed on both sides
void const* CConvReverbShell::MakeEQResponse(long lBand)
{
    // The two extra points close the area at the left and right. The result holds 202 x values
    // followed by 202 y values.
    constexpr long kPoints = 200, kOutline = kPoints + 2;
    std::vector<float> vFreqs(kPoints), vMagnitudes(kPoints, 1.0f);
    // Equal ratios from 20 Hz at the first point to 20 kHz at the last, three decades in all.
    for (long k = 0; k < kPoints; ++k)
        vFreqs[k] = 20.0f * std::pow(1000.0f, float(k) / float(kPoints - 1));
    std::vector<double> vTable(4 * kPoints), vOutline(2 * kOutline);
    CBiquadChain& eq = m_pFX->GetEQ();
    eq.FillResponseLUT(kPoints, vFreqs.data(), vTable.data());
    // A negative band means the whole chain. A band past the last one leaves the magnitudes at 1,
    // which draws a flat line.
    if (lBand < 0)
        eq.FrequencyResponse(nullptr, vMagnitudes.data(), vTable.data(), kPoints);
    else if (lBand < eq.NumBands())
        eq.FrequencyResponse(0, int(lBand), nullptr, vMagnitudes.data(), vTable.data(), kPoints);
    // The closing points lie a little outside the range from 0 to 1. Their y values stay 0 from
    // the vector's construction, which is the line of unchanged gain.
    vOutline[0] = -0.1;
    vOutline[kOutline - 1] = 1.1;
    for (long k = 0; k < kPoints; ++k) {
        vOutline[size_t(k) + 1] = 0.005 * double(k);
        // A magnitude of 1 lands on 0 and one of 10, or 20 dB, on about 0.84. The lower limit
        // keeps the logarithm finite for a magnitude of 0.
        vOutline[size_t(kOutline + k) + 1] = 0.83582103 * std::log10(std::max(double(vMagnitudes[k]), 1e-20));
    }
    return VXPlugInUserDataCpp_Data(vOutline.data(), unsigned(vOutline.size() * sizeof(double)));
}

// Only the volume's decay falls here: the filter's levels have a scale of their own
TDictionary CConvReverbShell::MakeEnvelopeCurve(long lProperty, bool bDecay) const
{
    const bool bVolume = lProperty == kPropVolume, bFalls = bVolume && bDecay;
    // The loop below expects four controls in a row from here: X1, Y1, X2, Y2. The parameter enum
    // has to keep them together in that order.
    const int iFirst = bVolume ? (bDecay ? kVolDecayX1 : kVolAttackX1) : (bDecay ? kFilterDecayX1 : kFilterAttackX1);
    const size_t uPoints = bVolume ? 500 : 400;
    CBezier bezier;
    // The end points are fixed at 0 and 1, or the other way round for a falling curve; the
    // controls move just the two points in between.
    bezier.m_afY[0] = bFalls ? 1.0f : 0.0f;
    bezier.m_afY[3] = bFalls ? 0.0f : 1.0f;
    for (int k = 0; k < 2; ++k) {
        bezier.m_afX[k + 1] = CtrlValue(iFirst + 2 * k);
        bezier.m_afY[k + 1] = CtrlValue(iFirst + 2 * k + 1);
    }
    std::vector<float> vX(uPoints), vY(uPoints);
    for (size_t i = 0; i < uPoints; ++i) {
        vX[i] = float(i) / float(uPoints - 1);
        vY[i] = bezier.GetValue(vX[i], 0.0001f);
    }
    const TDictionary curve = NewDictionary();
    PutFloats(curve, "curveX", vX.data(), long(uPoints));
    PutFloats(curve, "curveY", vY.data(), long(uPoints));
    return curve;
}

TDictionary CConvReverbShell::MakeOverview(long lStage) const
{
    constexpr long kPoints = CResponseOverview::kPoints;
    std::vector<float> vX(kPoints);
    for (long k = 0; k < kPoints; ++k)
        vX[k] = float(k) / float(kPoints - 1);
    // Read once into a vector of its own, so both halves of the outline come from the same state.
    const std::vector<float> vRows = m_pLoader->Overview().Read();
    const TDictionary curve = NewDictionary();
    PutFloats(curve, "curveX", vX.data(), kPoints);
    // Each stage has two rows, the positive one first: stage 0 uses rows 0 and 1, stage 1 rows 2
    // and 3.
    PutFloats(curve, "curveYpos", vRows.data() + 2 * lStage * kPoints, kPoints);
    PutFloats(curve, "curveYneg", vRows.data() + (2 * lStage + 1) * kPoints, kPoints);
    return curve;
}

// Lines at round times, with their texts: milliseconds below a second
TDictionary CConvReverbShell::MakeTimeAxis() const
{
    const auto pLines = KolxAdopt(__KolxArray::CreateMutable());
    const TDictionary labels = NewDictionary(), axis = NewDictionary();
    // Places are fractions of the shown length. The same number object goes into the list of lines
    // and serves as the key of its label, so a reader can look up the text with the line.
    const auto add = [&](float fPlace, char const* pFormat, double dValue) {
        char aText[32];
        PrintNumber(aText, sizeof aText, pFormat, dValue);
        const auto pPlace = KolxAdopt(KolxNumberWithFloat(fPlace));
        pLines->Append(pPlace.Get());
        labels->Set(pPlace.Get(), KolxAdopt(KolxStringCreate(aText)).Get());
    };
    const double dSeconds = ResponseSeconds();
    // Written as a negation so that a length that is not a number ends up here too. The axis then
    // shows six marks from 0 to 1.
    if (!(dSeconds > 0.0)) {
        for (int i = 0; i < 6; ++i)
            add(0.2f * float(i), i == 0 ? "%g" : "%.1f", 0.2 * i);
    } else {
        const double dShown = dSeconds < 1.0 ? 1000.0 * dSeconds : dSeconds;
        const double dUnit = std::pow(10.0, std::floor(std::log10(dShown)));
        // The step is a power of ten, or a fifth of it when fewer than three would fit. A length
        // of 2.5 s gives steps of 0.2 s; 0.45 s is shown as 450 ms with steps of 100 ms.
        const double dStep = dShown < 3.0 * dUnit ? 0.2 * dUnit : dUnit;
        // Goes on to the first line at or past the end: for 450 ms the last one is at 500, at
        // place 1.11. The line at 0 is drawn in any case.
        for (int i = 0; i == 0 || dStep * (i - 1) < dShown; ++i)
            add(float(dStep * i / dShown), "%2.1f", dStep * i);
    }
    axis->Set("lines", pLines.Get());
    axis->Set("labels", labels.Get());
    return axis;
}

void const* CConvReverbShell::GetPropertyInfo(void const* pID)
{
    const long l = VXPropertyIDCpp(pID).GetMainID();
    // The range test relies on the order of the property constants, so a constant placed between
    // these two becomes readable as well.
    const bool bReadable = l == kPropMode || l == kPropFile || l == kPropOpen ||
                           (l >= kPropProgress && l <= kPropFilter) || l == kPropTimeAxis;
    return bReadable ? static_cast<void const*>(VXPlugInUserDataCpp_PropertyInfo(l == kPropMode, true))
                     : CPlugInShell::GetPropertyInfo(pID);
}

void const* CConvReverbShell::OnGetProperty(void const* pID)
{
    const VXPropertyIDCpp id(pID);
    switch (id.GetMainID()) {
    // Reports 0 for a sampled response and 1 otherwise.
    case kPropMode: return KolxLend(KolxNumberWithLong(IsSampled() ? 0 : 1));
    // A sound field takes precedence over a response per source when both flags are set.
    case kPropSoundField: return KolxLend(KolxNumberWithLong(m_News.m_bSoundField ? 1 : m_News.m_bPerSource ? 2 : 0));
    case kPropFile: {
        const TDictionary file = NewDictionary();
        file->Put("fileName", KolxStringCreate(m_sFileName));
        file->Put("fileLength", KolxNumberWithFloat(m_News.m_fSeconds));
        file->Put("fileMode", KolxStringCreate(m_News.m_sKind));
        return KolxLendRef(file);
    }
    case kPropEQResponse: return MakeEQResponse(id.GetSubID());
    case kPropProgress: return KolxLend(KolxNumberWithFloat(m_pLoader->Progress()));
    case kPropReverse: return KolxLend(KolxNumberWithBool(CtrlValue(kReverse) != 0.0f));
    case kPropLength: return KolxLend(KolxNumberWithFloat(ResponseSeconds()));
    case kPropCrossover: return KolxLend(KolxNumberWithFloat(CtrlValue(kCrossover)));
    case kPropEQCurves: {
        const TDictionary curves = NewDictionary();
        // Begins at -1, the key for the curve of all bands together, so the dictionary has one
        // entry more than there are bands.
        for (long b = -1; b < CConvReverb::kNumBands; ++b)
            curves->Set(KolxAdopt(KolxNumberWithLong(b)).Get(), MakeEQCurve(b).Get());
        return KolxLendRef(curves);
    }
    case kPropEQCurve: return KolxLendRef(MakeEQCurve(id.GetSubID()));
    case kPropVolume:
    // The sub-ID picks the half of the envelope: 0 for attack, anything else for decay.
    case kPropFilter: return KolxLendRef(MakeEnvelopeCurve(id.GetMainID(), id.GetSubID() != 0));
    case kPropRecordedResponse:
    // The difference serves as the stage, so the two constants must be neighbours with the
    // recorded one first.
    case kPropPlayedResponse: return KolxLendRef(MakeOverview(id.GetMainID() - kPropRecordedResponse));
    case kPropTimeAxis: return KolxLendRef(MakeTimeAxis());
    }
    return CPlugInShell::OnGetProperty(pID);
}

void CConvReverbShell::SetProperty(void const* pID, void const* pValue)
{
    const long lID = VXPropertyIDCpp(pID).GetMainID();
    if (!pValue || !m_pFX)
        return;
    if (lID == kPropMode) {
        const float fMode = float(LongFromKolxNumber(pValue));
        // Choosing mode 1 while it is already set triggers kCreate instead, so the same choice can
        // be made again to some effect. Choosing another mode that is already set changes nothing,
        // but the broadcast below still goes out.
        if (CtrlValue(kMode) != fMode)
            SetParam(kMode, fMode);
        else if (fMode == 1.0f)
            SetParam(kCreate, 1.0f);
        BroadcastPropertyChange(MakePropertyID(kPropMode), pValue, false);
    } else if (auto const* const pText = KolxCast<__KolxString>(pValue); lID == kPropOpen && pText) {
        // Text that can't be turned into a file is dropped without a message.
        CFileRef file;
        if (file.SetFromURLString(pText->Text()))
            TakeFile(file);
    }
}

void CConvReverbShell::EnableMenuEntry(__KolxDictionary const& entry)
{
    // The cast gives null when the ID belongs to no menu, and the request is then ignored.
    auto* const pMenu = dynamic_cast<CCTRLMenu*>(GetController(int(LongFromKolxNumber(entry.Get("parameterID")))));
    if (pMenu)
        pMenu->EnableValue(float(DoubleFromKolxNumber(entry.Get("item"))), BoolFromKolxNumber(entry.Get("enable")),
                           true, false);
}

// Takes the editor's messages. Before there is an effect they all go to the base class, as do
// codes not listed here.
void CConvReverbShell::Notify(long lCode, void const* pData)
{
    if (!m_pFX)
        return CPlugInShell::Notify(lCode, pData);
    switch (lCode) {
    case kNewsTouchBegins:
    case kNewsTouchEnds:
        // One flag for both codes: set when a touch begins and cleared when it ends. The base
        // class hears of it as well.
        m_bTouched = lCode == kNewsTouchBegins;
        CPlugInShell::Notify(lCode, pData);
        break;
    case kEnableEntry:
        if (auto const* const pEntry = KolxCast<__KolxDictionary>(pData))
            EnableMenuEntry(*pEntry);
        break;
    case kResetOneEnvelope:
        // Comes before the reset, so that the undo step holds the envelope as it was.
        TriggerFullSettingUndoStep();
        ResetEnvelope(LongFromKolxNumber(pData));
        break;
    case kResetAllEQ: ResetEQ(); break;
    case kBusy: m_bEditorBusy = LongFromKolxNumber(pData) > 0; break;
    case kOrderVolume: Order(kVolAttack, kVolDecay); break;
    case kOrderFilter: Order(kFilterAttack, kFilterDecay); break;
    case kShowFrequencies: ShowScales(); break;
    default: CPlugInShell::Notify(lCode, pData);
    }
}

// Passes on to the editor what has changed since the last idle call. Changes are gathered in flags
// and bits, so several in between lead to one message.
void CConvReverbShell::UserIdle()
{
    if (!m_pFX)
        return;
    if (m_bHostChanged.Take())
        Tell(kNewsHostChange);
    // Compared with the value told last, so that an unchanged progress sends nothing.
    if (const float f = m_pLoader->Progress(); f != m_fShownProgress) {
        m_fShownProgress = f;
        TellProperty(kPropProgress);
    }
    // The flag is cleared before the messages go out, so a response that is reported meanwhile is
    // not lost.
    if (std::exchange(m_bNewResponse, false)) {
        BroadcastParameterValueChange(kLength, nullptr, false);
        for (long l : { kPropRecordedResponse, kPropPlayedResponse, kPropMode, kPropFile })
            TellProperty(l);
        Tell(kNewsDefinition, m_News.m_bPerSource ? kKolxTrue : kKolxFalse);
    }
    // Takes and clears all bits in one go; a bit set during the loops below waits for the next
    // idle call. Bits 0 to 5 are the equaliser bands, and bits 6 to 9 are volume attack, volume
    // decay, filter attack and filter decay.
    const uint32_t uCurves = m_uCurvesChanged.Exchange(0);
    // In the order of EBand, since the band number picks the entry.
    static constexpr int kFreqs[] = { kLowCutFreq,  kLowShelfFreq,  kLowMidFreq,
                                      kHighMidFreq, kHighShelfFreq, kHighCutFreq };
    for (int b = 0; b < CConvReverb::kNumBands; ++b)
        if (uCurves >> b & 1) {
            // The gain shown for a band is read from its curve at the band's own frequency. The
            // shown gains must follow each other in the enum in band order.
            SetParam(kShownGains + b, m_pEQResponse->GetEQValueAtFreq(b, CtrlValue(kFreqs[b])));
            TellProperty(kPropEQCurve, b);
            // A change in one band changes the curve of the whole chain too.
            TellProperty(kPropEQCurve, -1);
        }
    for (int c = 0; c < 4; ++c)
        if (uCurves >> (CConvReverb::kNumBands + c) & 1)
            TellProperty(c < 2 ? kPropVolume : kPropFilter, c % 2);
}
}
