#include "effects/analog/circuit/Netlist.h"
#include "effects/analog/circuit/RTSPassives.h"
#include "effects/analog/circuit/RTSPotentiometer.h"
#include "effects/analog/circuit/RTSSources.h"
#include <charconv>
#include <string_view>

inline namespace vxdsp {

// The white-space character that the text begins with: its length in bytes, 0 for any other
static size_t SpaceLength(std::string_view sText, bool& bEndsLine)
{
    static constexpr std::string_view kLineEnds[] = { "\n", "\r", "\xC2\x85", "\xE2\x80\xA8", "\xE2\x80\xA9" };
    static constexpr std::string_view kSpaces[] = {
        " ", "\t", "\v", "\f", "\xC2\xA0", "\xE1\x9A\x80", "\xE2\x80\xAF", "\xE2\x81\x9F", "\xE3\x80\x80",
    };
    for (std::string_view s : kLineEnds)
        if (sText.starts_with(s)) {
            bEndsLine = true;
            return s.size();
        }
    for (std::string_view s : kSpaces)
        if (sText.starts_with(s))
            return s.size();
    // U+2000 to 200A
    const bool bOther = sText.starts_with("\xE2\x80") && sText.size() > 2 && uint8_t(sText[2]) <= 0x8A;
    return bOther ? 3 : 0;
}

// Reads the number at the start of a field; characters behind it are ignored
static bool ReadNumber(std::string_view sField, double& dNumber)
{
    if (sField.starts_with('+'))
        sField.remove_prefix(1);
    const size_t uDigit = sField.starts_with('-');
    if (uDigit >= sField.size() || !(sField[uDigit] == '.' || (sField[uDigit] >= '0' && sField[uDigit] <= '9')))
        return false; // "inf", "nan"
    const auto result = std::from_chars(sField.data(), sField.data() + sField.size(), dNumber);
    if (result.ec == std::errc::result_out_of_range)
        dNumber = HUGE_VAL; // RTSElement::Create refuses it
    return result.ec != std::errc::invalid_argument;
}

static void FinishRow(KolxRef<__KolxArray>& pRow, __KolxArray& rows)
{
    if (pRow && pRow->Count() >= 4)
        rows.Append(KolxAdopt(__KolxArray::CreateCopy(pRow.Get())).Get());
    pRow = nullptr;
}

__KolxArray* RTSCreateValuesFromText(char const* pText)
{
    KolxRef<__KolxArray> pRows = KolxAdopt(__KolxArray::CreateMutable());
    std::string_view sRest = pText;
    if (!IsValidUTF8(sRest))
        return pRows.Detach();

    KolxRef<__KolxArray> pRow;
    bool bComment = false;
    while (!sRest.empty()) {
        bool bEndsLine = false;
        if (const size_t uSpace = SpaceLength(sRest, bEndsLine)) {
            sRest.remove_prefix(uSpace);
            if (bEndsLine) {
                FinishRow(pRow, *pRows);
                bComment = false;
            }
            continue;
        }
        size_t uLength = 1;
        while (uLength < sRest.size() && !SpaceLength(sRest.substr(uLength), bEndsLine))
            ++uLength;
        const std::string_view sField = sRest.substr(0, uLength);
        sRest.remove_prefix(uLength);

        bComment |= sField.starts_with(';');
        double dNumber = 0.0;
        if (bComment)
            continue;
        if (!pRow) {
            pRow = KolxAdopt(__KolxArray::CreateMutable());
            pRow->Append(KolxAdopt(KolxStringCreate(std::string(sField))).Get());
        } else if (ReadNumber(sField, dNumber)) {
            pRow->Append(KolxAdopt(KolxNumberWithDouble(dNumber)).Get());
        }
    }
    FinishRow(pRow, *pRows);
    return pRows.Detach();
}

template <class T> static RTSElement* New(__KolxString const* pName, const std::vector<double>& vNumbers)
{
    return new T(pName, vNumbers);
}

static constexpr struct
{
    char m_cLetter;
    size_t m_uNumbers; // the least; potentiometers need exactly as many
    RTSElement* (*m_pNew)(__KolxString const*, const std::vector<double>&);
} kKinds[] = {
    // letter, numbers                  nodes, then
    { 'R', 3, New<RTSResistor> },        // 2, ohms [, position]
    { 'C', 3, New<RTSCapacitor> },       // 2, farads [, position]
    { 'L', 3, New<RTSInductor> },        // 2, henries [, position]
    { 'Z', 5, New<RTSSerialRLC> },       // 2, ohms, henries, farads (0: none)
    { 'P', 5, New<RTSPotentiometer> },   // start, end, wiper, ohms, position
    { 'P', 6, New<RTSPotentiometerCt> }, // start, end, wiper, centre tap, ohms, position
    { 'O', 3, New<RTSIdealOpAmp> },      // inputs + and -, output
    { 'U', 3, New<RTSVoltageSrc> },      // + and -, volts [, position]
    { 'I', 3, New<RTSCurrentSrc> },      // from, to, amperes [, position]
    { 'E', 5, New<RTSVCVoltageSrc> },    // control + and -, output + and -, gain [, position]
    { 'G', 5, New<RTSVCCurrentSrc> },    // control + and -, output + and -, siemens [, position]
    { 'F', 5, New<RTSCCCurrentSrc> },    // sense + and -, output + and -, gain [, position]
    { 'H', 5, New<RTSCCVoltageSrc> },    // sense + and -, output + and -, ohms [, position]
    { 'D', 3, New<RTSDiode> },           // anode, cathode, value
};

RTSElement* RTSElement::Create(__KolxArray const* pRow)
{
    auto const* pName = KolxCast<__KolxString>(pRow ? pRow->At(0) : nullptr);
    const char cLetter = pName ? pName->Text().c_str()[0] : '\0';
    if (cLetter == '*')
        return nullptr;

    std::vector<double> vNumbers;
    for (long i = 1; pRow && i < pRow->Count(); ++i)
        vNumbers.push_back(DoubleFromKolxNumber(pRow->At(i)));

    bool bKnown = false;
    for (const auto& kind : kKinds) {
        if (kind.m_cLetter != cLetter)
            continue;
        bKnown = true;
        if (cLetter == 'P' ? vNumbers.size() != kind.m_uNumbers : vNumbers.size() < kind.m_uNumbers)
            continue;
        for (double d : vNumbers)
            if (!std::isfinite(d))
                throw std::logic_error("number out of range: " + pName->Text());
        return kind.m_pNew(pName, vNumbers);
    }
    throw std::logic_error(!bKnown          ? "unknown identifier"
                           : cLetter == 'P' ? "number of arguments doesn't match an potentiometer element"
                                            : "too few numbers: " + pName->Text());
}
}
