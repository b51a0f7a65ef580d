// To try the formant filter
#include "effects/filters/FormantFilterFX.h"
#include "framework/PlugInShell.h"

inline namespace vxdsp {

namespace {
enum EFormantParam : int { kVowel = 1, kOffset, kReso, kNumFilters, kMix, kNumParams };
} // namespace

// The vowels must stay in the order of the tables in CFormantFilterFX, where the menu's index is
// looked up. Num Filters has 3 steps from 1 to 4 and so gives whole numbers. Reso moves by 19.9 /
// 199 = 0.1.
static constexpr TParamRow kParams[] = {
    // index       kind                name           short      unit min   max  positions preset format
    { kVowel,      EParamKind::Menu,   "Vowel",       "Vowel",   "",  0,    0,   0,   0,  "%f",
        { .menu = { { "u" }, { "o" }, { "ae" }, { "a" }, { "oe" }, { "y" }, { "ee" }, { "e" }, { "i" } } } },
    { kOffset,     EParamKind::Linear, "Offset",      "Offset",  "",  -1,   1,   200, 0,  "%.2f", { .plus = true } },
    { kReso,       EParamKind::Linear, "Reso",        "Reso",    "",  0.1f, 20,  199, 12, "%.2f", { .plus = true } },
    { kNumFilters, EParamKind::Linear, "Num Filters", "NumFilt", "",  1,    4,   3,   2,  "%.2f", { .plus = true } },
    { kMix,        EParamKind::Linear, "Mix",         "Mix",     "%", 0,    100, 500, 40, "%.2f", { .plus = true } },
};

namespace {
// Hands each parameter change to one setter of CFormantFilterFX, where it becomes the target of a
// glide, and passes the audio blocks on to the same object.
class CFormantFilterShell final : public CPlugInShell
{
public:
    CFormantFilterShell() : CPlugInShell("Formant Filter", "FormantFilt", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(342), 0, s_pUnderDevelopmentPath, nullptr);
        m_pWhat = "makes a sound say vowels";
    }

    long GetNumControllers() const override { return kNumParams; }
    long OnSetup() override
    {
        // Made before the parameters are reset, since EngineChange uses m_pFX without a check for
        // null.
        m_pFX = std::make_unique<CFormantFilterFX>(GetSampleRate(), NumInputChannels(), GetMaxFrames());
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }
    // The setters return void, so each return just ends the call. An index without a case changes
    // nothing.
    void EngineChange(long lIndex, float fValue) override
    {
        switch (lIndex) {
        case kVowel: return m_pFX->SetMode(fValue);
        case kOffset: return m_pFX->SetFreqDev(fValue);
        case kReso: return m_pFX->SetReso(fValue);
        case kNumFilters: return m_pFX->SetNumFilt(long(fValue));
        case kMix: return m_pFX->SetMix(fValue);
        }
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

private:
    std::unique_ptr<CFormantFilterFX> m_pFX;
};
} // namespace
}

// The class sits in an unnamed namespace, so other files can make one only through this function.
// The caller owns the object.
CPlugInShell* NewInstanceCFormantFilterShell() { return new CFormantFilterShell; }
