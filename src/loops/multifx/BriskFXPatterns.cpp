// The step modulators' patterns: their libraries and menus, and what can be done with them
#include "loops/multifx/BriskFXShell.h"
#include "params/CTRLMenu.h"
#include "params/DEPValueString.h"
#include "platform/Random.h"
#include <strings.h>
#include <cmath>
#include <cstdio>
#include <cstring>

inline namespace vxdsp {

using namespace Brisk;

static constexpr char const* kDeleteText = "Delete Selected User Pattern";
static constexpr float kCustom = 0.0f; // in the pattern menu
namespace {
// These are also the values in the pattern menu, so they start at 1, after kCustom. The order is
// that of kShapes and of aValues in WriteLFO, and ChoosePattern relies on the random shapes coming
// last.
enum EShape : int { kSine = 1, kTriangle, kRampUp, kRampDown, kSquare, kRandomSquare, kRandomTriangle };
} // namespace
static constexpr char const* kShapes[] = { "Sine",   "Triangle",      "Ramp Up",        "Ramp Down",
                                           "Square", "Random Square", "Random Triangle" };
namespace {
// The missing numbers 2, 5 and 7 belong to the separators of the file menu, and 8 is the blank
// entry on which it starts.
enum EFileAction : int { kSaveAs = 0, kRecallDefault = 1, kCopy = 3, kPaste = 4, kDelete = 6, kNoFileAction = 8 };
enum EEdit : int {
    kNoEdit, kRandomFull, kRandomDeviation, kShiftLeft, kShiftRight, kDoubleLength, kReverse, kInvert,
    kAppendDuplicate, kAppendReverse
};
} // namespace

// The shift leaves 31 bits, whose largest value is the divisor, so 1 itself can come out. The
// division is done in double because a float can't hold 2147483647 exactly.
static float Random() { return float(double(PlatformRandom32() >> 1) / 2147483647.0); } // 0 to 1

// Gives each step modulator its file menu and pattern menu, then adds the edit and browse menus
// that all of them share. Within the loop the order matters: the string server and its user need
// both controllers, and KeepChoice needs these and m_pDeleteName.
void CBriskFXShell::AddPatternParams()
{
    constexpr int kMenuFlags = C::kFlagCommand | C::kFlagTakenOver | C::kFlagHidden | C::kFlagNotSaved;
    for (int i = 0; i < kLanes; ++i) {
        TLane& lane = m_aLanes[i];
        std::snprintf(lane.m_aDeleteText, sizeof lane.m_aDeleteText, "%s", kDeleteText);
        AddController(kFile + i, float(kNoFileAction),
                      std::make_unique<CCTRLMenu>(
                          "File Menu", "FileMenu", "", this, kMenuFlags | C::kFlagMomentary,
                          std::vector<std::pair<char const*, float>>{ { "Save As...", kSaveAs },
                                                                      { "Recall Default", kRecallDefault },
                                                                      { "-", 2.0f },
                                                                      { "Copy", kCopy },
                                                                      { "Paste", kPaste },
                                                                      { "-", 5.0f },
                                                                      { lane.m_aDeleteText, kDelete },
                                                                      { "-", 7.0f },
                                                                      { "", kNoFileAction } }));
        AddController(kPattern + i, kCustom, MakeLibraryMenu());
        auto pName = std::make_unique<CDEPValueString>(this);
        lane.m_pDeleteName = pName.get();
        lane.m_pDeleteName->RegisterStringServer(GetController(kPattern + i), kDeleteText, " (", ")",
                                                 lane.m_aDeleteText, sizeof lane.m_aDeleteText);
        lane.m_pDeleteName->RegisterStringUser(GetController(kFile + i));
        NewDependency(std::move(pName));
        KeepChoice(i);
    }
    AddController(kEdit, 0.0f,
                  std::make_unique<CCTRLMenu>(
                      "Step Mod Menu", "StepMod Menu", "", this, kMenuFlags | C::kFlagMomentary,
                      std::vector<std::pair<char const*, float>>{ { "Random Full", kRandomFull },
                                                                  { "Random Deviation", kRandomDeviation },
                                                                  { "Shift Left", kShiftLeft },
                                                                  { "Shift Right", kShiftRight },
                                                                  { "Double Note Length", kDoubleLength },
                                                                  { "Reverse", kReverse },
                                                                  { "Invert", kInvert },
                                                                  { "Append Duplicate", kAppendDuplicate },
                                                                  { "Append Reverse Duplicate", kAppendReverse },
                                                                  { "", kNoEdit } }));
    AddController(kBrowse, 2.0f,
                  std::make_unique<CCTRLMenu>("Step Mod Preset Browse", "Step Mod Preset Browse", "", this, kMenuFlags,
                                              std::vector<char const*>{ "Left", "Right", "" }));
}

// The libraries' menu

std::unique_ptr<CCTRLMenu> CBriskFXShell::MakeLibraryMenu()
{
    const auto vEntries = m_Library.Entries();
    constexpr long kBuiltIn = 1 + long(std::size(kShapes));
    // Unlike the file and edit menus, this one isn't flagged kFlagNotSaved, as its choice belongs
    // to the settings; LoadChoice starts from it.
    auto pMenu = std::make_unique<CCTRLMenu>(
        "Step Mod Select Menu", "Step Mod Select Menu", "", kBuiltIn + long(vEntries.size()), this,
        C::kFlagCommand | C::kFlagTakenOver | C::kFlagHidden | C::kFlagMomentary, true);
    int iEntry = 0;
    const auto add = [&](char const* pName, char const* pPath, float fValue) {
        pMenu->SetSelectionName(iEntry++, pName, nullptr, pPath, fValue, false);
    };
    add("Custom", nullptr, kCustom);
    // iEntry is 1 at the first shape, so the values come out as those of EShape.
    for (char const* pShape : kShapes)
        add(pShape, "LFO", float(iEntry));
    for (auto const& entry : vEntries)
        add(entry.m_sName.c_str(), entry.m_sSubmenu.c_str(), entry.m_fValue);
    return pMenu;
}

// Rebuilds the menus of all step modulators, which show the same libraries. Each keeps its choice, but iLane takes the
// new pattern.
void CBriskFXShell::RefreshLibraryMenus(int iLane, std::string const& sNewUUID)
{
    for (int i = 0; i < kLanes; ++i) {
        // Read before the swap, since the new controller starts at kCustom.
        const float fChoice = CtrlValue(kPattern + i);
        {
            const CSettingOperation operation(this); // the audio thread leaves parameters alone
            ReplaceControllerAtID(kPattern + i, kCustom, MakeLibraryMenu());
        }
        // Custom and the shapes have fixed values. A library pattern's value can change with the
        // library, so it is looked up again by its UUID, and becomes kCustom if it is gone.
        SetParam(kPattern + i, fChoice < kFirstFactoryPattern ? fChoice : ChoiceOfUUID(UUIDOf(m_aLanes[i].m_pPattern)),
                 C::kSnap | C::kFilter);
        KeepChoice(i);
        if (i == iLane)
            SetParam(kPattern + i, ChoiceOfUUID(sNewUUID));
        AutomationCallback(kPattern + i, kHintDescriptionsChanged, -1, kSourceLibrary);
    }
}

// Call it after every change of the pattern menu. Only the user's own patterns can be deleted.
void CBriskFXShell::KeepChoice(int iLane)
{
    // ChoosePattern later goes back to this value for its undo step, when the menu itself already
    // shows the new choice.
    m_aLanes[iLane].m_fChoice = CtrlValue(kPattern + iLane);
    const bool bUser = m_aLanes[iLane].m_fChoice >= kFirstUserPattern;
    m_aLanes[iLane].m_pDeleteName->EnableStringServer(GetController(kPattern + iLane), bUser);
    static_cast<CCTRLMenu*>(GetController(kFile + iLane))->EnableValue(float(kDelete), bUser, true, false);
}

// Empty for "Custom". Otherwise it is the menu's own text for the present position, by which
// ChoosePattern finds the pattern in its library.
std::string CBriskFXShell::ChosenName(int iLane) const
{
    C* const p = GetController(kPattern + iLane);
    char aName[256] = "";
    if (p->GetValue() != kCustom)
        p->MapFaderPosToString(aName, sizeof aName, p->GetPosition());
    return aName;
}

// The first entry with this UUID wins. An empty sUUID matches nothing, so patterns without one
// aren't taken for each other.
float CBriskFXShell::ChoiceOfUUID(std::string const& sUUID) const
{
    for (auto const& entry : m_Library.Entries())
        if (!sUUID.empty() && UUIDOf(TPattern(entry.m_pPattern)) == sUUID)
            return entry.m_fValue;
    return kCustom;
}

// A null pattern, a missing UUID and one that isn't a string all give the empty text, which
// ChoiceOfUUID answers with kCustom.
std::string CBriskFXShell::UUIDOf(TPattern const& pPattern)
{
    auto const* const p = pPattern ? KolxCast<__KolxString>(pPattern->Get("UUID")) : nullptr;
    return p ? p->Text() : "";
}

// A null pPattern stands for deletion: the menus are then rebuilt without a new choice for iLane,
// as -1 matches no step modulator. If ChangeOrAlert returns false, the menus stay as they are.
void CBriskFXShell::ChangeLibrary(int iLane, std::string const& sName, TPattern const& pPattern)
{
    if (m_Library.ChangeOrAlert(this, sName, pPattern.Get()))
        RefreshLibraryMenus(pPattern ? iLane : -1, UUIDOf(pPattern));
}

// Steps and patterns

std::vector<CBriskFXShell::TStep> CBriskFXShell::ReadSteps(int iLane) const
{
    // Only the active steps are read; what the parameters after them hold is left out of patterns
    // and edits.
    std::vector<TStep> vSteps;
    const auto at = [=, this](int iFirst, int i) { return CtrlValue(Of(iLane, iFirst + i)); };
    for (int i = 0; i < int(CtrlValue(Of(iLane, kNumSteps))); ++i)
        vSteps.push_back({ at(kStepValue, i), at(kStepLength, i), at(kStepTie, i) > 0.0f, at(kStepRest, i) > 0.0f });
    return vSteps;
}

// iActive is separate from the number of steps given, so that inactive steps can be set too. Steps
// past kMaxSteps are dropped, and parameters after the last given step keep their values.
void CBriskFXShell::WriteSteps(int iLane, std::vector<TStep> const& vSteps, int iActive)
{
    SetParam(Of(iLane, kNumSteps), float(iActive));
    for (int i = 0; i < int(std::min(vSteps.size(), size_t(kMaxSteps))); ++i) {
        TStep const& step = vSteps[i];
        SetParam(Of(iLane, kStepValue + i), step.m_fValue);
        SetParam(Of(iLane, kStepTie + i), step.m_bTied);
        SetParam(Of(iLane, kStepRest + i), step.m_bRest);
        SetParam(Of(iLane, kStepLength + i), step.m_fLength);
    }
}

void CBriskFXShell::WriteEnvelope(int iLane, float fAttack, float fHold, float fRelease)
{
    SetParam(Of(iLane, kAttack), fAttack);
    SetParam(Of(iLane, kHold), fHold);
    SetParam(Of(iLane, kRelease), fRelease);
}

// The place in this list is 2 for a rest plus 1 for a tie: a tied note is 1, a plain rest 2.
// ReadPattern and WritePattern both count on it.
static constexpr char const* kStepTypes[] = { "Note", "NoteWithTie", "Rest", "RestWithTie" };
static constexpr std::pair<char const*, int> kEnvelopeKeys[] = { { "Attack", kAttack },
                                                                 { "AttackCurve", kAttackCurve },
                                                                 { "Hold", kHold },
                                                                 { "Release", kRelease },
                                                                 { "ReleaseCurve", kReleaseCurve } };

// Turns the step modulator's present parameters into a dictionary that WritePattern can read. The
// caller decides on the identity: a fresh UUID for new contents, the existing one where the
// pattern still is a library's.
CBriskFXShell::TPattern CBriskFXShell::ReadPattern(int iLane, std::string const& sUUID) const
{
    const std::vector<TStep> vSteps = ReadSteps(iLane);
    const auto pSteps = KolxAdopt(__KolxArray::CreateMutable(long(vSteps.size())));
    for (TStep const& step : vSteps) {
        const auto pStep = KolxAdopt(__KolxDictionary::CreateMutable());
        pStep->Put("Type", KolxStringCreate(kStepTypes[2 * step.m_bRest + step.m_bTied]));
        pStep->Put("Length", KolxNumberWithFloat(step.m_fLength));
        pStep->Put("Value", KolxNumberWithFloat(step.m_fValue));
        // The fraction is cut off, so 0.5 becomes 63. WritePattern takes the level from "Value"
        // and doesn't read this.
        pStep->Put("Velocity", KolxNumberWithInt(int(127.0f * step.m_fValue)));
        pSteps->Append(pStep.Get());
    }
    const auto pPattern = KolxAdopt(__KolxDictionary::CreateMutable());
    pPattern->Set("Steps", pSteps.Get());
    pPattern->Put("UUID", KolxStringCreate(sUUID));
    pPattern->Put("ActiveSteps", KolxNumberWithInt(int(vSteps.size())));
    pPattern->Put("MaxNumberOfSteps", KolxNumberWithInt(kMaxSteps));
    for (const auto& [pKey, iParam] : kEnvelopeKeys)
        pPattern->Put(pKey, KolxNumberWithFloat(CtrlValue(Of(iLane, iParam))));
    pPattern->Put("Version", KolxNumberWithInt(1));
    pPattern->Put("Name", KolxStringCreate("UserGenerated"));
    return TPattern(pPattern.Get());
}

// What is missing goes to the lower end of its range; a missing curve stays
void CBriskFXShell::WritePattern(int iLane, __KolxDictionary const& pattern)
{
    // -1 marks a number that is missing or of another type. It can't be mistaken for a curve,
    // whose range is -0.5 to 0.5.
    const auto number = [](__KolxDictionary const& from, char const* pKey) {
        void const* const p = from.Get(pKey);
        return KolxCast<__KolxNumber>(p) ? float(DoubleFromKolxNumber(p)) : -1.0f;
    };
    auto const* const pSteps = KolxCast<__KolxArray>(pattern.Get("Steps"));
    if (!pSteps)
        return;
    for (const auto& [pKey, iParam] : kEnvelopeKeys)
        if (const float f = number(pattern, pKey); f != -1.0f || (iParam != kAttackCurve && iParam != kReleaseCurve))
            SetParam(Of(iLane, iParam), f);
    SetParam(Of(iLane, kNumSteps), std::floor(number(pattern, "ActiveSteps")));
    for (int i = 0; i < int(std::min(pSteps->Count(), long(kMaxSteps))); ++i) {
        auto const* const pStep = KolxCast<__KolxDictionary>(pSteps->At(i));
        // An entry of another type leaves this step as it was, but still uses up its place.
        if (!pStep)
            continue;
        char const* const pType = KolxStringUTF8(KolxCast<__KolxString>(pStep->Get("Type")));
        // Searches backwards, ignoring case, and ends at 0 without a match, so a missing or
        // unknown type is a plain note. Bit 0 of the result is the tie and bit 1 the rest.
        int iType = 3;
        while (iType > 0 && (!pType || strcasecmp(pType, kStepTypes[iType])))
            --iType;
        SetParam(Of(iLane, kStepValue + i), number(*pStep, "Value"));
        SetParam(Of(iLane, kStepTie + i), float(iType & 1));
        SetParam(Of(iLane, kStepRest + i), float(iType >> 1));
        SetParam(Of(iLane, kStepLength + i), number(*pStep, "Length"));
    }
}

// Replaces the steps by a built-in shape, with an envelope to suit. A number outside the shapes
// changes only the two curves, which become 0.
void CBriskFXShell::WriteLFO(int iLane, int iShape, long lSteps)
{
    if (iShape >= kSine && iShape <= kRandomTriangle) {
        const long n = std::clamp(lSteps, 1L, long(kMaxSteps));
        std::vector<TStep> vSteps;
        for (long i = 0; i < n; ++i) {
            // fPhase stops short of 1 because the next cycle starts there, while fRamp has to
            // reach its end: at step 15 of 16, counted from 0, they are 0.9375 and 1. The lower
            // limit of 1 avoids a division by zero with a single step.
            const float fPhase = float(i) / float(n), fRamp = float(i) / float(std::max(n - 1, 1L));
            // One value per shape in the order of EShape, of which one is picked below. At step 4
            // of 16 the sine gives 1 and the triangle 0.5.
            const float aValues[] = { 0.5f + 0.5f * std::sin(6.2831853f * fPhase),
                                      1.0f - std::abs(1.0f - 2.0f * fPhase),
                                      fRamp,
                                      1.0f - fRamp,
                                      i < n / 2 ? 1.0f : 0.0f,
                                      Random(),
                                      Random() };
            // Steps before a jump stay untied: all those of the random square, and in a square of
            // 16 steps number 7, before the fall, and 15, before the rise of the next cycle. The
            // other shapes are tied throughout.
            const bool bJumps = iShape == kRandomSquare || (iShape == kSquare && (i == n / 2 - 1 || i == n - 1));
            vSteps.push_back({ aValues[iShape - kSine], 1.0f, !bJumps, false });
        }
        WriteSteps(iLane, vSteps, int(vSteps.size()));
        if (iShape == kRampUp)
            WriteEnvelope(iLane, 1.0f, 0.0f, 0.0f);
        else if (iShape == kRampDown)
            WriteEnvelope(iLane, 0.0f, 0.0f, 1.0f);
        else if (iShape == kSquare || iShape == kRandomSquare)
            WriteEnvelope(iLane, 0.0f, 1.0f, 0.0f);
        else
            WriteEnvelope(iLane, 0.5f, 0.0f, 0.5f);
    }
    SetParam(Of(iLane, kAttackCurve), 0.0f);
    SetParam(Of(iLane, kReleaseCurve), 0.0f);
}

// Scales attack, hold and release down in proportion when they add up to more than 1: 0.5, 0.5 and
// 1 become 0.25, 0.25 and 0.5. The sum is taken before anything is written, and smaller sums are
// left alone.
void CBriskFXShell::NormalizeEnvelopes()
{
    for (int iLane = 0; iLane < kLanes; ++iLane) {
        const int aParams[] = { Of(iLane, kAttack), Of(iLane, kHold), Of(iLane, kRelease) };
        float fSum = 0.0f;
        for (int iParam : aParams)
            fSum += CtrlValue(iParam);
        for (int iParam : aParams)
            if (fSum > 1.0f)
                SetParam(iParam, CtrlValue(iParam) / fSum, C::kSnap | C::kFilter);
    }
}

// Takes a snapshot under a fresh UUID, so it isn't matched to a library's pattern. Choosing
// "Custom" later writes this snapshot back.
void CBriskFXShell::KeepSteps(int iLane) { m_aLanes[iLane].m_pPattern = ReadPattern(iLane, MakeUUID()); }

// Shapes and the libraries' patterns are chosen again, but the steps stay as they were saved
void CBriskFXShell::LoadChoice(int iLane, std::string const& sUUID)
{
    // The saved number of a library's pattern may now belong to another, so the UUID decides. A
    // shape's number is fixed and stays.
    if (const float f = CtrlValue(kPattern + iLane); f == kCustom || f >= kFirstFactoryPattern)
        SetParam(kPattern + iLane, ChoiceOfUUID(sUUID), C::kSnap | C::kFilter);
    m_aLanes[iLane].m_pPattern = ReadPattern(iLane, sUUID.empty() ? MakeUUID() : sUUID);
    KeepChoice(iLane);
}

// What the user does with patterns

void CBriskFXShell::ChoosePattern(int iLane)
{
    const float fChoice = CtrlValue(kPattern + iLane);
    SetParam(kPattern + iLane, m_aLanes[iLane].m_fChoice, C::kSnap | C::kFilter); // so that undo brings it back
    TriggerFullSettingUndoStep();
    SetParam(kPattern + iLane, fChoice, C::kSnap | C::kFilter);
    // For "Custom" this stays the pattern last kept, which is then written back.
    TPattern pPattern = m_aLanes[iLane].m_pPattern;
    // ChosenName reads the menu, so this has to come after the new choice is set again.
    if (fChoice >= kFirstFactoryPattern)
        pPattern = TPattern(m_Library.FileOf(fChoice).Find(ChosenName(iLane)));
    if (fChoice > kCustom && fChoice < kFirstFactoryPattern)
        WriteLFO(iLane, int(fChoice), fChoice < float(kRandomSquare) ? 16 : kMaxSteps);
    else if (pPattern)
        WritePattern(iLane, *pPattern);
    if (fChoice >= kFirstFactoryPattern && pPattern) // keeps its UUID, by which settings find it again
        m_aLanes[iLane].m_pPattern = ReadPattern(iLane, UUIDOf(pPattern));
    else if (fChoice != kCustom)
        KeepSteps(iLane);
    KeepChoice(iLane);
}

void CBriskFXShell::DoFileAction(int iLane, int iAction)
{
    const auto keepAsCustom = [=, this] {
        KeepSteps(iLane);
        SetParam(kPattern + iLane, kCustom, C::kSnap | C::kFilter);
        KeepChoice(iLane);
    };
    switch (iAction) {
    case kSaveAs: {
        // The name comes later, through Notify, so the pattern is kept as it is now together with
        // its step modulator; changes made while the question is open aren't saved.
        m_pToSave = ReadPattern(iLane, MakeUUID());
        m_iToSave = iLane;
        const std::string sChosen = ChosenName(iLane);
        std::string sName = sChosen.empty() ? "untitled" : sChosen;
        const float fChoice = CtrlValue(kPattern + iLane);
        if (fChoice == kCustom || fChoice >= kFirstUserPattern)
            sName = m_Library.FreeName(sName);
        BroadcastNotification(kAskPatternName, KolxAdopt(KolxStringCreate(sName)).Get(), false);
        break;
    }
    case kRecallDefault: {
        const float fValue = CtrlValue(Of(iLane, kTarget)) == float(kPan) ? 0.5f : 0.0f;
        // All 128 steps are reset though only 16 are active, so a longer pattern later shows no
        // old values.
        WriteSteps(iLane, std::vector<TStep>(kMaxSteps, TStep{ fValue, 1.0f, false, false }), 16);
        WriteEnvelope(iLane, 0.0f, 0.5f, 0.0f);
        keepAsCustom();
        break;
    }
    case kCopy: m_pClipboard = ReadPattern(iLane, MakeUUID()); break;
    // An empty clipboard writes nothing, yet the choice still turns to "Custom".
    case kPaste:
        if (m_pClipboard)
            WritePattern(iLane, *m_pClipboard);
        keepAsCustom();
        break;
    case kDelete:
        if (CtrlValue(kPattern + iLane) >= kFirstUserPattern)
            ChangeLibrary(iLane, ChosenName(iLane), nullptr);
        break;
    default: break;
    }
}

void CBriskFXShell::BrowsePatterns(int iLane, int iDirection)
{
    C* const p = GetController(kPattern + iLane);
    const long lEntries = p->GetMaxPosition() + 1;
    // Goes left by adding lEntries - 1, which keeps the number from falling below 0: with 9
    // entries, left from 0 gives 8, and right from 8 gives 0. A position below 0 counts as 0.
    if (iDirection == 0 || iDirection == 1)
        p->SetFaderPosition((std::max(p->GetPosition(), 0L) + (iDirection ? 1 : lEntries - 1)) % lEntries);
}

void CBriskFXShell::EditPattern(int iLane, int iAction)
{
    if (iAction == kNoEdit)
        return;
    std::vector<TStep> vSteps = ReadSteps(iLane);
    const std::vector<TStep> vOld = vSteps;
    switch (iAction) {
    case kRandomFull:
        for (TStep& step : vSteps)
            step = { Random(), step.m_fLength, Random() > 0.5f, false };
        break;
    case kRandomDeviation:
        // Moves each value by at most 0.05 up or down.
        for (TStep& step : vSteps)
            step.m_fValue = std::clamp(step.m_fValue + 0.1f * Random() - 0.05f, 0.0f, 1.0f);
        break;
    // Num Steps is at least 1, so there is a first step to rotate by.
    case kShiftLeft: std::rotate(vSteps.begin(), vSteps.begin() + 1, vSteps.end()); break;
    case kShiftRight: std::rotate(vSteps.begin(), vSteps.end() - 1, vSteps.end()); break;
    case kDoubleLength: // a step's length is 1 at most, so each becomes two
        vSteps.clear();
        for (TStep const& step : vOld) {
            // A length of 0.75 doubles to 1.5: a full step tied to one of 0.5. A length of 0.5 or
            // less fits into the first step, and the second is then a full step with value 0.
            const float fLength = 2.0f * step.m_fLength, fRest = fLength - 1.0f;
            vSteps.push_back({ step.m_fValue, std::min(fLength, 1.0f), true, step.m_bRest });
            vSteps.push_back(
                { fRest > 0.0f ? step.m_fValue : 0.0f, fRest > 0.0f ? fRest : 1.0f, step.m_bTied, step.m_bRest });
        }
        break;
    case kReverse: std::reverse(vSteps.begin(), vSteps.end()); break;
    case kInvert:
        for (TStep& step : vSteps)
            step.m_fValue = 1.0f - step.m_fValue;
        break;
    case kAppendDuplicate: vSteps.insert(vSteps.end(), vOld.begin(), vOld.end()); break;
    // The last step comes twice in a row: 1 2 3 becomes 1 2 3 3 2 1.
    case kAppendReverse: vSteps.insert(vSteps.end(), vOld.rbegin(), vOld.rend()); break;
    default: break;
    }
    KeepSteps(iLane); // the steps before the edit, to which "Custom" goes back
    WriteSteps(iLane, vSteps, int(vSteps.size()));
    SetParam(kPattern + iLane, kCustom, C::kSnap | C::kFilter);
    KeepChoice(iLane);
}

// Handles the editor's questions and answers. A pattern's name may have a placeholder, like %d, for the number of user
// patterns plus 1.
void CBriskFXShell::Notify(long lCode, void const* pData)
{
    char const* const pText = KolxStringUTF8(KolxCast<__KolxString>(pData));
    if (lCode == kPatternTurned) {
        const long lLane = KolxCast<__KolxNumber>(pData) ? LongFromKolxNumber(pData) : -1;
        if (lLane < 0 || lLane >= kLanes || !m_pFX)
            return;
        KeepSteps(int(lLane));
        SetParam(kPattern + int(lLane), kCustom, C::kSnap | C::kFilter);
        KeepChoice(int(lLane));
    } else if (lCode == kSavePattern) {
        if (!pText || !*pText || !m_pToSave)
            return;
        std::string sName = pText;
        // The first placeholder found in this order is replaced, once: with 4 user patterns, "Bass
        // %d" becomes "Bass 5".
        for (char const* pPlace : { "%ld", "%li", "%d", "%i" })
            if (const size_t u = sName.find(pPlace); u != sName.npos) {
                sName.replace(u, std::strlen(pPlace), std::to_string(m_Library.m_User.All().Count() + 1));
                break;
            }
        // The exchange empties m_pToSave, so a second answer saves nothing more.
        ChangeLibrary(m_iToSave, sName, std::exchange(m_pToSave, nullptr));
    } else if (lCode == kAskFileName) {
        if (pText)
            BroadcastNotification(kFileName, KolxAdopt(KolxStringCreate(SanitizeFileName(pText))).Get(), false);
    } else {
        CPlugInShell::Notify(lCode, pData);
    }
}
}
