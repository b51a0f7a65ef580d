/*
 * Builds the controllers of a drum block in the shell, ties them together with dependency rules,
 * and moves their values to and from a setting, which is a flat array of floats. Setup has to run
 * before SetupDep for a block, because the sync rules fetch controllers that Setup adds. The shell
 * takes ownership of controllers and rules; m_aapLinks keeps plain pointers to the modulation
 * rules, through which the later methods exchange amounts and distances. A setting carries a
 * directory of tagged ranges: writing produces the one laid down here, reading follows the one it
 * finds.
 */
#include "instruments/drumlin/DS1VoiceFaders.h"
#include "instruments/drumlin/DS1Places.h"
#include "params/LinkRules.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

using namespace Place;

using C = CCTRLController;

void CDS1VoiceFaders::Add(long lBlock, TParamRow const& row, long lFirst, int iFlags)
{
    const long k = lFirst + row.m_iIndex;
    // The last voice starts with trigger mode 1, whatever the table says.
    const float fPreset = k == kTriggerMode && lBlock == kVoices - 1 ? 1.0f : row.m_fPreset;
    std::unique_ptr<C> pCtrl = MakeController(row, m_pShell);
    pCtrl->SetFlag(iFlags);
    if (k == kRate1 || k == kRate2)
        pCtrl->SetValue(fPreset, C::kSnap | C::kFilter);
    m_pShell->AddController(int(kFirst + Base(lBlock) + k), fPreset, std::move(pCtrl));
}

void CDS1VoiceFaders::Setup(long lBlock, bool bHostAccess, bool bModeMenu, bool bKeyTracking, bool bAsideTracking)
{
    constexpr int kHidden = C::kFlagHidden, kAside = C::kFlagTakenOver;
    // Without host access a block is neither saved nor shown. With it, the mirror block alone
    // stays visible.
    const int iFlags = !bHostAccess ? C::kFlagNotSaved | kHidden | kAside : lBlock == kMirror ? kAside : kHidden;
    for (TParamRow const& row : s_Params)
        switch (row.m_iIndex) {
        // Both tracking parameters exist only with bKeyTracking. bAsideTracking then hides the
        // filter's and takes the unrestricted flag from this one.
        case kKeyTracking:
            if (bKeyTracking)
                Add(lBlock, row, 0, C::kFlagSwitch | kAside | (bAsideTracking ? 0 : C::kFlagUnrestricted));
            break;
        case kFilterTracking:
            if (bKeyTracking)
                Add(lBlock, row, 0, C::kFlagUnrestricted | (bAsideTracking ? kHidden : 0));
            break;
        case kPlayMode:
            if (bModeMenu)
                Add(lBlock, row, 0, kAside);
            break;
        case kKeyOffset: Add(lBlock, row, 0, kHidden | kAside); break;
        default: Add(lBlock, row, 0, iFlags);
        }
    // One table serves four envelopes, each kEnvelopeBlock further on.
    for (long e = 0; e < 4; ++e)
        for (TParamRow const& row : s_Envelope)
            Add(lBlock, row, kFirstEnvelope + e * kEnvelopeBlock, iFlags);
    if (lBlock < kVoices)
        return;
    for (THeading const& heading : s_aHeadings) {
        auto pCtrl = std::make_unique<C>(heading.m_pName, m_pShell);
        pCtrl->SetFlag(kHidden | kAside);
        m_pShell->AddController(int(kFirst + Base(lBlock) + heading.m_iPlace), 0.0f, std::move(pCtrl));
    }
}

void CDS1VoiceFaders::SetupDep(long lBlock)
{
    // The position in this table is the link's number everywhere: in m_aapLinks, in WordOfLink and
    // in TDistances. Reordering the rows would attach stored amounts to other parameters. The last
    // row has one parameter for both mod and via.
    static constexpr struct { int m_iMain, m_iMod, m_iVia; } kAmounts[kLinks] = {
        { kLevel1, kLevel1 + kTo, kLevel1 + kViaTo },
        { kPitch1, kPitch1 + kTo, kPitch1 + kViaTo },
        { kAsym1, kAsym1 + kTo, kAsym1 + kViaTo },
        { kLevel2, kLevel2 + kTo, kLevel2 + kViaTo },
        { kPitch2, kPitch2 + kTo, kPitch2 + kViaTo },
        { kSat2, kSat2 + kTo, kSat2 + kViaTo },
        { kLevel3, kLevel3 + kTo, kLevel3 + kViaTo },
        { kDirt, kDirt + kTo, kDirt + kViaTo },
        { kNoiseCut, kNoiseCut + kTo, kNoiseCut + kViaTo },
        { kLevelR, kLevelR + kTo, kLevelR + kViaTo },
        { kCutoff, kCutoff + kTo, kCutoff + kViaTo },
        { kReso, kReso + kTo, kReso + kViaTo },
        { kLevel, kLevelVia, kLevelVia },
    };
    const long lFirst = kFirst + Base(lBlock);
    for (const auto& [lMode, lRate] : { std::pair(kSync1, kRate1), { kSync2, kRate2 } }) {
        auto pRule = std::make_unique<CDEPHandlePolySync>(m_pShell, lFirst + lMode);
        pRule->RegisterPolySync(m_pShell->GetController(int(lFirst + lRate)));
        m_pShell->NewDependency(std::move(pRule));
    }
    // Blocks beyond the voices get the sync rules alone, so they have no entry in m_aapLinks.
    if (lBlock >= kVoices)
        return;
    m_pShell->NewDependency(
        std::make_unique<CDEPDoubleSlider>(m_pShell, lFirst + kLayerMin, lFirst + kLayerMax, true, 0));
    for (long j = 0; j < kLinks; ++j) {
        auto pRule = std::make_unique<CDEPModulationSlider>(m_pShell, lFirst + kAmounts[j].m_iMain,
                                                            lFirst + kAmounts[j].m_iMod, lFirst + kAmounts[j].m_iVia);
        // The pointer has to be taken before the move below, which leaves pRule empty. It is valid
        // as long as the shell keeps the rule.
        m_aapLinks[lBlock][j] = pRule.get();
        m_pShell->NewDependency(std::move(pRule));
    }
}

void CDS1VoiceFaders::TakePositions(long lVoice)
{
    for (CDEPModulationSlider* p : m_aapLinks[lVoice])
        if (p)
            p->TakePositions();
}

void CDS1VoiceFaders::HandleLegacyDependency(long lIndex)
{
    if (lIndex < kFirst)
        return;
    const long k = (lIndex - kFirst) % kBlock, lFirst = lIndex - k;
    if (k != kAsym1 && k != kFM1)
        return;
    // Type 0 is the shaper, which uses kAsym1; the other types count as users of kFM1. Only a
    // change of the parameter in use is copied to the idle one. A change of the idle one does
    // nothing, so the copy can't set off another copy back.
    const bool bShaper = m_pShell->CtrlValue(lFirst + kType1) == 0.0f;
    C* const pOther = m_pShell->GetController(int(lFirst + (k == kFM1 ? kAsym1 : kFM1)));
    if (pOther && bShaper == (k == kAsym1))
        pOther->SetValue(m_pShell->CtrlValue(lIndex));
}

static float MenuValue(TParamRow const& row, size_t u)
{
    // An entry without a value of its own, marked by NaN, stands for its position in the menu.
    const float f = row.m_More.sharedMenu[u].value;
    return std::isnan(f) ? float(u) : f;
}

TParamRow const* CDS1VoiceFaders::Find(long lParam)
{
    // Places from 5 on within an envelope are looked up by their place, as the four envelopes
    // share those rows. The first five are looked up in s_Params under their full number.
    const long e = (lParam - kFirstEnvelope) % kEnvelopeBlock;
    const bool bCurve = lParam >= kFirstEnvelope && lParam < kFirstEnvelope + 4 * kEnvelopeBlock && e >= 5;
    const std::span<TParamRow const> rows = bCurve ? s_Envelope : s_Params;
    const auto it = std::find_if(rows.begin(), rows.end(),
                                 [=](TParamRow const& row) { return row.m_iIndex == (bCurve ? e : lParam); });
    return it != rows.end() ? &*it : nullptr;
}

float CDS1VoiceFaders::Preset(long lParam)
{
    TParamRow const* const p = Find(lParam);
    return p ? p->m_fPreset : 0.0f;
}

float CDS1VoiceFaders::ValueAt(long lParam, float fPart)
{
    TParamRow const* const p = Find(lParam);
    if (!p)
        return 0.0f;
    // Snaps to the parameter's steps first: with 4 positions, 0.6 gives position 2 and fAt 0.5.
    // From 0 to 10 that is 5 if linear and 2.5 if square; from 20 to 2000 it is 200 if
    // logarithmic.
    const float fPosition = std::floor(std::max(fPart, 0.0f) * float(p->m_lPositions)),
                fAt = std::min(fPosition / float(p->m_lPositions), 1.0f), fRange = p->m_fMax - p->m_fMin;
    switch (p->m_eKind) {
    case EParamKind::Linear: return p->m_fMin + fAt * fRange;
    case EParamKind::Square: return p->m_fMin + fAt * fAt * fRange;
    case EParamKind::Log: return p->m_fMin * std::pow(p->m_fMax / p->m_fMin, fAt);
    // The fourth power gives fine steps at the low end, and the linear hundredth keeps them from
    // vanishing there. Halfway, 0.005 + 0.0619 covers about 6.7% of the range.
    case EParamKind::PolySync: return p->m_fMin + (0.01f * fAt + 0.99f * fAt * fAt * fAt * fAt) * fRange;
    case EParamKind::Menu: return p->m_More.sharedMenu.empty() ? fPosition : MenuValue(*p, size_t(fPosition));
    default: return 0.0f;
    }
}

// Settings

namespace {
struct TSection
{
    long m_lTag, m_lFirst, m_lEnd; // range: a drum's parameters from 0 on; for kSteps words of the whole setting
};
} // namespace
// The ends are exclusive, and the sections join without gaps from 0 to 355. The last one lies
// beyond the 283 parameters that CDS1Voice takes.
static constexpr TSection kSections[] = {
    { 100, 0, 10 },    { 110, 10, 35 },   { 120, 35, 60 },   { 130, 60, 71 },   { 140, 71, 80 },
    { 150, 80, 103 },  { 160, 103, 111 }, { 170, 111, 121 }, { 180, 121, 130 }, { 190, 130, 153 },
    { 200, 153, 174 }, { 210, 174, 195 }, { 220, 195, 216 }, { 230, 216, 232 }, { 240, 232, 252 },
    { 250, 252, 267 }, { 260, 267, 283 }, { 500, 283, 355 }
};
static constexpr TSection kSteps = { 510, 9875, 29075 };
// Three words for each of the 18 sections and for kSteps: 37 + 3 * 19 = 94. A further section
// fails the assertion below until its number is adapted.
static constexpr long kDirectory = 37, kDirectoryEnd = kDirectory + 3 * (long(std::size(kSections)) + 1);
static_assert(kDirectoryEnd == 94);

void CDS1VoiceFaders::CreateVoiceChunkData(std::span<float> w)
{
    if (long(w.size()) < kDirectoryEnd)
        return;
    w[1] = 1.0f;
    w[3] = float(kWords);
    w[6] = float(kDirectory);
    w[7] = float(kDirectoryEnd);
    float* p = w.data() + kDirectory;
    const auto add = [&p](long lTag, long lFirst, long lEnd) {
        for (const long l : { lTag, lFirst, lEnd })
            *p++ = float(l);
    };
    // The ranges are those of voice 0; readers add kWords for each further voice.
    for (TSection const& section : kSections)
        add(section.m_lTag, kFirst + section.m_lFirst, kFirst + section.m_lEnd);
    add(kSteps.m_lTag, kSteps.m_lFirst, kSteps.m_lEnd);
}

void CDS1VoiceFaders::SetSettingDataFromFaders(std::span<float> w, long lVoice, bool bWithModData) const
{
    if (!HasRoomFor(w, lVoice))
        return;
    CreateVoiceChunkData(w);
    // Voices lie kWords apart in the setting, but their controllers follow Base, so the two
    // offsets must not be exchanged.
    for (long k = 0; k < kWords; ++k)
        w[kFirst + kWords * lVoice + k] = m_pShell->CtrlValue(kFirst + Base(lVoice) + k);
    if (lVoice == 0 && bWithModData)
        SetSettingDataFromModViaAmntData(w);
}

// Sections are found by their tags, wherever an older version has put them
bool CDS1VoiceFaders::SetVoiceDataFromSettingData(std::span<float, kBlock> out, std::span<float const> w, long lVoice)
{
    const long lSize = long(w.size());
    // Numbers outside the setting become -1 before the conversion, which would be undefined for
    // large ones.
    const auto whole = [=](float f) { return f >= 0.0f && f <= float(lSize) ? long(f) : -1L; }; // NaN as well
    // Later voices are found by a stride of kWords, so a setting with another stride can give
    // voice 0 only. A refusal here leaves out untouched; one further down leaves it zeroed.
    if (lSize < 8 || lVoice < 0 || (lVoice > 0 && w[3] != float(kWords)))
        return false;
    std::fill(out.begin(), out.end(), 0.0f);
    const long lFirst = whole(w[6]), lEnd = whole(w[7]);
    if (lFirst < 1 || lFirst >= lEnd)
        return false;
    for (long i = lFirst; i < lEnd && i + 2 < lSize; i += 3) {
        const long lTag = whole(w[i]), s = whole(w[i + 1]), e = whole(w[i + 2]);
        const auto* const pSection = std::find_if(std::begin(kSections), std::end(kSections),
                                                  [=](TSection const& section) { return section.m_lTag == lTag; });
        // Unknown tags are passed over, among them that of kSteps, which belongs to no single
        // drum.
        if (pSection == std::end(kSections) || s < 0 || e <= s)
            continue;
        // The shorter of the two lengths counts. If tag 130 is stored as 1060 to 1068, its 8 words
        // fill places 60 to 67, and 68 to 70 remain 0. A range that runs past the end of the
        // setting is dropped whole.
        const long n = std::min(pSection->m_lEnd - pSection->m_lFirst, e - s), lFrom = kWords * lVoice + s;
        if (lFrom + n <= lSize)
            std::transform(w.begin() + lFrom, w.begin() + lFrom + n, out.begin() + pSection->m_lFirst,
                           [](float f) { return std::abs(f) < 1e9f ? f : 0.0f; }); // else the value is damaged
    }
    return true;
}

bool CDS1VoiceFaders::SetFadersFromSettingData(std::span<float const> w, long lVoice, bool bWithModData)
{
    float afWords[kBlock];
    const bool bRead = SetVoiceDataFromSettingData(afWords, w, lVoice);
    // afWords may be uninitialised unless bRead is true. Controllers can be absent, such as the
    // tracking ones that Setup leaves out.
    for (long k = 0; bRead && k < kWords; ++k)
        if (C* const pCtrl = m_pShell->GetController(int(kFirst + Base(lVoice) + k)))
            pCtrl->SetValue(afWords[k]);
    if (lVoice == 0 && bWithModData)
        SetFadersFromModViaAmntData(w);
    return bRead;
}

void CDS1VoiceFaders::SetSettingDataFromModViaAmntData(std::span<float> w) const
{
    // Only voice 0 has these words, two neighbouring ones for each link. A setting without room
    // for that voice is left alone.
    for (long j = 0; j < kLinks && HasRoomFor(w, 0); ++j)
        if (m_aapLinks[0][j])
            m_aapLinks[0][j]->ModViaAmnt(w[WordOfLink(j)], w[WordOfLink(j) + 1]);
}

void CDS1VoiceFaders::SetFadersFromModViaAmntData(std::span<float const> w)
{
    // NaN and anything beyond a million become 0; fractions are cut off, so -2.7 gives -2.
    const auto whole = [](float f) { return std::abs(f) <= 1e6f ? long(f) : 0L; };
    for (long j = 0; j < kLinks && HasRoomFor(w, 0); ++j)
        if (m_aapLinks[0][j])
            m_aapLinks[0][j]->InitModViaAmnt(whole(w[WordOfLink(j)]), whole(w[WordOfLink(j) + 1]));
}

CDS1VoiceFaders::TDistances CDS1VoiceFaders::HiddenDistances(long lVoice) const
{
    // Links without a rule report zeros, so the array keeps the order of the links and can be
    // handed to TakeHiddenDistances for another voice.
    TDistances distances = {};
    for (long j = 0; j < kLinks; ++j)
        if (m_aapLinks[lVoice][j])
            distances[j] = m_aapLinks[lVoice][j]->HiddenDistances();
    return distances;
}

void CDS1VoiceFaders::TakeHiddenDistances(long lVoice, TDistances const& distances)
{
    for (long j = 0; j < kLinks; ++j)
        if (m_aapLinks[lVoice][j])
            m_aapLinks[lVoice][j]->TakeHiddenDistances(distances[j]);
}
}
