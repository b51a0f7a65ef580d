/*
 * Turns a cabinet number into settings for the rotary speaker, using two constant tables. A model
 * cabinet sets the tubes, filters, mixes and crossover; a measured one picks responses out of
 * those that SetUpResponses has given to two CDynIR objects. SetCabinetType drives both: it stores
 * the number, applies the row, settles m_eProcess and ends with the balance, which may move the
 * crossover again. The microphone and mode setters store their choice and try to select a response
 * at once. Measured cabinets depend on m_bResponses, so SetUpResponses has to run before one is
 * chosen.
 */
#include "framework/BundleTools.h"
#include "instruments/organ/rotary/Leslie.h"

inline namespace vxdsp {

// A speaker that moves in tubes
struct CLeslie::TWaveCabinet
{
    // The filter at one end of a tube.
    struct TEnd
    {
        float m_fHz, m_fGain;
    };
    float m_afMicFactors[2];
    float m_fUWGain;
    TEnd m_UDRear;
    float m_fLWGain;
    float m_fLowerRadius; // m
    TEnd m_LDRear;
    float m_fHornPreset, m_fDrumPreset;
    // For SetUpperWDMix and SetLowerWDMix: 0.62 leans towards the sound through the cabinet.
    float m_fUpperMix, m_fLowerMix;
    float m_fXoverHz;
};

// Responses for the horn and the drum
struct CLeslie::TMeasuredCabinet
{
    // Values of EResponse. With kNone the horn keeps its earlier selection; the drum has kNone
    // only in the kRealCabinet row, where neither field is read.
    int m_iHorn, m_iDrum;
    float m_fXoverHz, m_fGap;
    EProcess m_eProcess;
};

namespace {
// Each value is a position in kResponses and also the number for SelectIR, so both lists must keep
// the same order.
enum EResponse : int {
    kDRRM, kDRUM, kDRV_, kDFRM, kDFUM, kDFVS, kHFPS, kHFSS, kHFVS, kHOPS, kHOSS, kHOVS, kHMPS, kHMSS, kHMVS, kNone = -1
};
} // namespace

// Measured responses. Drum or horn; from the front, the rear or the rear without deflector; dynamic, condenser or
// middle and side microphones
static constexpr struct
{
    char const* m_pName; // of the file: the code as a number
    float m_fLevel;
} kResponses[] = {
    { "1146245709", 0.14f }, { "1146246477", 0.371f }, { "1146246751", 1.68f }, { "1145459277", 0.42f },
    { "1145460045", 0.21f }, { "1145460307", 0.938f }, { "1212567635", 1.05f }, { "1212568403", 1.05f },
    { "1212569171", 2.1f },  { "1213157459", 1.19f },  { "1213158227", 1.05f }, { "1213158995", 1.47f },
    { "1213026387", 1.05f }, { "1213027155", 1.05f },  { "1213027923", 2.1f },
};

// By microphone, then by mode
static constexpr int kHornResponses[3][3] = { { kHFSS, kHMSS, kHOSS },
                                              { kHFPS, kHMPS, kHOPS },
                                              { kHFVS, kHMVS, kHOVS } };
static constexpr int kDrumResponses[3][2] = { { kDFRM, kDRRM }, { kDFUM, kDRUM }, { kDFVS, kDRV_ } };

// The players get bare pointers into m_aBuffers, so the buffers must be allocated before this
// runs.
void CLeslie::SetUpResponses()
{
    m_pHornIR = std::make_unique<CDynIR>(m_pProcData, int(m_lOutputs), true);
    m_pDrumIR = std::make_unique<CDynIR>(m_pProcData, int(m_lOutputs), false);
    m_pHornIR->SetInput(0, Buffer(kHornSound));
    m_pHornIR->SetModulation(0, Buffer(kHornAngle));
    m_pDrumIR->SetInput(0, Buffer(kEqualised));
    m_pDrumIR->SetModulation(0, Buffer(kDrumAngle));
    m_pDrumIR->SetInputInterleave(3);
    m_bResponses = true;
    // One missing file rules out the measured cabinets altogether. The loop still goes on, so that
    // later responses keep their index, and both players get the whole list, so that a number
    // means the same in each.
    for (const auto& response : kResponses) {
        CFileRef file;
        m_bResponses &= SetFileRefToDataFileInBundle(file, response.m_pName, "pdIR", nullptr);
        m_pHornIR->AddIR(file, response.m_fLevel);
        m_pDrumIR->AddIR(file, response.m_fLevel);
    }

    static constexpr struct
    {
        float m_fHz, m_fQ, m_fdB;
    } kBands[] = { { 76.0f, 1.0f, 6.5f }, { 132.0f, 1.8f, -2.5f }, { 400.0f, 0.8f, 5.5f } };
    for (int i = 0; i < 3; ++i) {
        m_InputEQ.SetType(0, i, eBQPeak, false);
        m_InputEQ.SetFrequency(0, i, kBands[i].m_fHz, false);
        m_InputEQ.SetQ(0, i, kBands[i].m_fQ, -3.0f, false);
        m_InputEQ.SetGaindB(0, i, kBands[i].m_fdB, true);
    }
}

void CLeslie::SetCabinetType(long lType)
{
    static constexpr TWaveCabinet kWaveCabinets[] = {
        { { 1.0f, 1.0f }, 0.63f, { 12600.0f, 0.8f },  0.75f, 0.18f, { 3300.0f, 0.89f }, -0.56f, 0.44f, 0.62f, 0.68f, 800.0f },
        { { 1.0f, 1.0f }, 0.39f, { 3300.0f, 0.62f },  0.3f,  0.18f, { 6600.0f, 0.65f }, 0.65f,  0.35f, 0.51f, 0.53f, 800.0f },
        { { 1.0f, 1.0f }, 0.74f, { 12600.0f, 0.85f }, 0.3f,  0.2f,  { 6600.0f, 0.65f }, 0.0f,   1.0f,  0.62f, 0.68f, 2800.0f },
        { { 0.3f, 1.1f }, 0.63f, { 12600.0f, 0.8f },  0.75f, 0.18f, { 3300.0f, 0.89f }, -0.56f, 0.44f, 0.62f, 0.68f, 800.0f },
    };
    // Types 5 to 7 borrow the settings of a model: kSplitHornIR is 7, entry 6 gives kSplit, which
    // is 4, and so row 3 applies.
    static constexpr int kWaveTypes[] = { kWood, kProline, kSingle, kSplit, kWood, kProline, kSplit };
    static constexpr long kFirstFixed = 12;
    // The row is the type less 12: type 14 takes row 2, kRealCabinet the last one, row 8.
    static constexpr TMeasuredCabinet kMeasuredCabinets[] = {
        { kHMSS, kDRRM, 800.0f,   1.167f, kMeasured },
        { kHMPS, kDRUM, 800.0f,   1.167f, kMeasured },
        { kHOSS, kDRRM, 800.0f,   1.167f, kMeasured },
        { kHOPS, kDRUM, 800.0f,   1.167f, kMeasured },
        { kHFSS, kDFRM, 800.0f,   1.167f, kMeasured },
        { kHFPS, kDFUM, 800.0f,   1.167f, kMeasured },
        { kNone, kDRRM, 15000.0f, 1.167f, kMeasuredDrum },
        { kNone, kDRUM, 15000.0f, 1.167f, kMeasuredDrum },
        { kNone, kNone, 400.0f,   0.5f,   kMeasured }, // kRealCabinet: as the microphones are set
    };

    // Choosing the same cabinet again keeps whatever the setters have changed since. A measured
    // cabinet without responses leaves the present one in place.
    if (lType == m_lCabinet || (IsDynIRCabinet(lType) && !m_bResponses))
        return;
    // Must be stored before Apply and SetDynIRBalance, which compare it with kRealCabinet.
    m_lCabinet = lType;
    m_eProcess = kTubes;
    if (lType >= kWood && lType < kFirstMeasured) {
        Apply(kWaveCabinets[kWaveTypes[lType - kWood] - kWood]);
        // Without a horn response these types stay with the tubes.
        if (lType >= kWoodHornIR && m_pHornResponse)
            m_eProcess = kHornResponse;
    } else if (lType >= kFirstFixed && lType <= kRealCabinet) {
        Apply(kMeasuredCabinets[lType - kFirstFixed]);
    }
    // Comes after the row, because for kRealCabinet it sets the crossover anew. It also replaces a
    // balance given to SetBalance directly.
    SetDynIRBalance(m_fIRBalance);
}

// Only the model is applied afresh; a repeated call for the measured cabinet changes nothing.
void CLeslie::SetMode(int iMode)
{
    if (iMode < 1)
        m_lCabinet = -1; // applies the cabinet again, if anything has been changed since
    SetCabinetType(iMode < 1 ? kWood : kRealCabinet);
}

void CLeslie::Apply(const TWaveCabinet& cabinet)
{
    // The factors have to be in place before SetMicLevels runs.
    std::copy_n(cabinet.m_afMicFactors, 2, m_afMicFactors);
    SetMicLevels();
    SetUW_InPosition(0.47f);
    SetUW_Frequency(13200.0f);
    SetUW_Gain(cabinet.m_fUWGain);
    SetUpperDepth(0.16f);
    SetUD_Frequency_front(10500.0f);
    SetUD_Gain_front(0.56f);
    SetUD_Frequency_rear(cabinet.m_UDRear.m_fHz);
    SetUD_Gain_rear(cabinet.m_UDRear.m_fGain);
    SetLW_InPosition(0.66f);
    SetLW_Frequency(6000.0f);
    SetLW_Gain(cabinet.m_fLWGain);
    SetLowerDepth(cabinet.m_fLowerRadius);
    SetLD_Frequency_front(6900.0f);
    SetLD_Gain_front(0.43f);
    SetLD_Frequency_rear(cabinet.m_LDRear.m_fHz);
    SetLD_Gain_rear(cabinet.m_LDRear.m_fGain);
    m_fHornPreset = cabinet.m_fHornPreset;
    m_fDrumPreset = cabinet.m_fDrumPreset;
    SetLowerAmpMod(0.23f);
    SetLowerAmpModAngle(0.0f);
    SetUpperWDMix(cabinet.m_fUpperMix);
    SetLowerWDMix(cabinet.m_fLowerMix);
    m_fHornQ = 0.777f;
    SetHornFrequency(4500.0f);
    // At 800 Hz the horn starts at 800 * 1.167 = 934 Hz and the drum ends at 800 / 1.167 = 686 Hz.
    SetXoverFrequency(cabinet.m_fXoverHz, 1.167f);
}

void CLeslie::Apply(const TMeasuredCabinet& cabinet)
{
    m_fHornPreset = 3.0f;
    m_fDrumPreset = -2.0f;
    SetXoverFrequency(cabinet.m_fXoverHz, cabinet.m_fGap);
    if (m_lCabinet == kRealCabinet) {
        SelectHornResponse();
        SelectDrumResponse();
    } else {
        if (cabinet.m_iHorn != kNone)
            m_pHornIR->SelectIR(cabinet.m_iHorn);
        m_pDrumIR->SelectIR(cabinet.m_iDrum);
    }
    m_eProcess = cabinet.m_eProcess;
}

void CLeslie::SelectHornResponse()
{
    // The tables have no entry for other values: such a choice stays stored, but the former
    // response remains selected. The defaults, microphone 1 and mode 0, give kHFPS.
    if (m_bResponses && m_iHornMode >= 0 && m_iHornMode < 3 && m_iHornMic >= 0 && m_iHornMic < 3)
        m_pHornIR->SelectIR(kHornResponses[m_iHornMic][m_iHornMode]);
}

void CLeslie::SelectDrumResponse()
{
    if (m_bResponses && m_iDrumMode >= 0 && m_iDrumMode < 2 && m_iDrumMic >= 0 && m_iDrumMic < 3)
        m_pDrumIR->SelectIR(kDrumResponses[m_iDrumMic][m_iDrumMode]);
}

// The choice is kept even if nothing can be selected now; Apply uses it when kRealCabinet is
// chosen.
void CLeslie::SetDynIRHornMode(int iMode)
{
    m_iHornMode = iMode;
    SelectHornResponse();
}

void CLeslie::SetDynIRHornMicType(int iMic)
{
    m_iHornMic = iMic;
    SelectHornResponse();
}

void CLeslie::SetDynIRDrumMode(int iMode)
{
    m_iDrumMode = iMode;
    SelectDrumResponse();
}

void CLeslie::SetDynIRDrumMicType(int iMic)
{
    m_iDrumMic = iMic;
    SelectDrumResponse();
}

void CLeslie::SetDynIRHornStereoWidth(float fWidth)
{
    if (m_bResponses)
        m_pHornIR->SetMSBasisWidth(fWidth);
}

void CLeslie::SetDynIRDrumStereoWidth(float fWidth)
{
    if (m_bResponses)
        m_pDrumIR->SetMSBasisWidth(fWidth);
}

void CLeslie::SetDynIRHornAngleOffset(float fDegrees)
{
    // Degrees become turns: 90 gives 0.25.
    if (m_bResponses)
        m_pHornIR->SetAngleOffset(fDegrees / 360.0f);
}

void CLeslie::SetDynIRDrumAngleOffset(float fDegrees)
{
    if (m_bResponses)
        m_pDrumIR->SetAngleOffset(fDegrees / 360.0f);
}

void CLeslie::SetDynIRBalance(float fPercent)
{
    m_fIRBalance = fPercent;
    SetBalance(fPercent);
    if (!m_bResponses)
        return;
    // SetBalance has to come first, since the levels are made from its weights.
    m_pHornIR->SetLevel(0.75f * m_fHornWeight);
    m_pDrumIR->SetLevel(0.75f * m_fDrumWeight);
    // Fixed measured cabinets and models keep the crossover of their row.
    if (m_lCabinet != kRealCabinet)
        return;
    // Only exactly 0 counts: the drum then reaches up to 15000 / 1.167, about 12850 Hz. Otherwise
    // the gap below 1 makes the ranges overlap, with the horn from 200 Hz and the drum up to 800
    // Hz.
    if (fPercent == 0.0f) // the drum alone plays everything
        SetXoverFrequency(15000.0f, 1.167f);
    else
        SetXoverFrequency(400.0f, 0.5f);
}
}
