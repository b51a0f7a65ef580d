/*
 * Turns arpeggiator rhythms into dictionaries and back, and files them under a name in a library.
 * MakeGrooveDict writes what ReadGrooveDict accepts: version 1, a number of active steps and an
 * array of steps. Reading is strict about this frame but lenient about a step, where missing or
 * odd values are replaced or limited. StoreGroove works on the dictionary as it is, without
 * checking its contents.
 */
#include "midi/arpeggiator/ArpGrooves.h"
#include <strings.h>
#include <algorithm>
#include <cmath>
#include <filesystem>

inline namespace vxdsp {

static constexpr char const* kTypes[] = { "Note", "Rest", "Chord" };
static constexpr int kSilentVelocity = 80; // velocity of a rest that becomes a note

KolxRef<__KolxDictionary> MakeGrooveDict(TArpGroove const& groove, int iActiveSteps, std::string const& sUUID)
{
    const auto pSteps = KolxAdopt(__KolxArray::CreateMutable());
    for (CArpStep const& step : groove) {
        const auto pStep = KolxAdopt(__KolxDictionary::CreateMutable());
        pStep->Put("Type", KolxStringCreate(kTypes[step.m_eType]));
        pStep->Put("Length", KolxNumberWithFloat(step.m_fLength));
        // A velocity of 0 is written as 80, so that the step sounds if it is later made a note.
        pStep->Put("Velocity", KolxNumberWithInt(step.m_ucVelocity ? step.m_ucVelocity : kSilentVelocity));
        pSteps->Append(pStep.Get());
    }
    auto pGroove = KolxAdopt(__KolxDictionary::CreateMutable());
    pGroove->Put("Version", KolxNumberWithInt(1));
    pGroove->Put("ActiveSteps", KolxNumberWithInt(iActiveSteps));
    if (!sUUID.empty())
        pGroove->Put("UUID", KolxStringCreate(sUUID));
    // Set and Append get objects that a KolxRef still holds, while Put is handed newly created
    // ones directly.
    pGroove->Set("Steps", pSteps.Get());
    return pGroove;
}

bool HasGrooveVersion(__KolxDictionary const* pGroove)
{
    return pGroove && KolxCast<__KolxNumber>(pGroove->Get("Version")) &&
           IntFromKolxNumber(pGroove->Get("Version")) == 1;
}

int ActiveStepsOfGroove(__KolxDictionary const* pGroove)
{
    // A stored -1 looks the same as a missing number, and ReadGrooveDict refuses both.
    return pGroove && KolxCast<__KolxNumber>(pGroove->Get("ActiveSteps"))
               ? IntFromKolxNumber(pGroove->Get("ActiveSteps"))
               : -1;
}

std::string UUIDOfGroove(__KolxDictionary const* pGroove)
{
    __KolxString const* const p = pGroove ? KolxCast<__KolxString>(pGroove->Get("UUID")) : nullptr;
    return p ? p->Text() : "";
}

static CArpStep ReadStep(__KolxDictionary const* pStep)
{
    constexpr int kLoudest = 127; // also for a step without a velocity
    CArpStep step = { .m_ucVelocity = kLoudest };
    // Upper and lower case are equal here, and an unknown type leaves the step a note.
    if (auto const* const pType = KolxCast<__KolxString>(pStep->Get("Type")))
        for (int i = CArpStep::kNote; i <= CArpStep::kChord; ++i)
            if (strcasecmp(pType->Text().c_str(), kTypes[i]) == 0)
                step.m_eType = CArpStep::EType(i);
    // Infinite and NaN lengths keep the default of 1 step. Others are limited: 200 becomes 128 and
    // -3 becomes 0.
    if (const double d = DoubleFromKolxNumber(pStep->Get("Length")); pStep->Get("Length") && std::isfinite(d))
        step.m_fLength = std::clamp(float(d), 0.0f, float(kMaxArpSteps));
    auto const* const pVelocity = KolxCast<__KolxNumber>(pStep->Get("Velocity"));
    // Just the low byte counts: 300 is read as 44.
    const int iVelocity = pVelocity ? IntFromKolxNumber(pVelocity) & 0xFF : 0;
    // A rest with velocity 0 or none gets 80. This has to come first, or a stored 0 would be
    // raised to 1 below. A note without a velocity keeps 127.
    if (step.m_eType == CArpStep::kRest && iVelocity == 0)
        step.m_ucVelocity = kSilentVelocity;
    else if (pVelocity)
        step.m_ucVelocity = uint8_t(std::clamp(iVelocity, 1, kLoudest));
    return step;
}

std::optional<TArpGroove> ReadGrooveDict(__KolxDictionary const* pGroove)
{
    auto const* const pSteps = pGroove ? KolxCast<__KolxArray>(pGroove->Get("Steps")) : nullptr;
    if (!HasGrooveVersion(pGroove) || ActiveStepsOfGroove(pGroove) == -1 || !pSteps)
        return std::nullopt;
    TArpGroove groove;
    // Entries that aren't dictionaries are left out, so the groove can be shorter than the array,
    // or empty.
    for (long i = 0; i < pSteps->Count(); ++i)
        if (auto const* const pStep = KolxCast<__KolxDictionary>(pSteps->At(i)))
            groove.push_back(ReadStep(pStep));
    return groove;
}

int CountGrooveSteps(TArpGroove const& groove)
{
    int i = 0;
    // Cutting after each step matters: two steps of 1.5 count 1 and then 2, although together they
    // last 3.
    for (CArpStep const& step : groove)
        i = int(float(i) + step.m_fLength);
    return i;
}

bool StoreGroove(CDictionaryFile& library, std::string const& sName, __KolxDictionary const* pGroove)
{
    namespace fs = std::filesystem;
    std::error_code error;
    if (!library.Read()) { // an unreadable file isn't ours to overwrite
        const fs::path path = library.Path();
        fs::path old = path;
        // The search starts with the file's own path, which is taken if the file exists, and goes
        // on to the first free number.
        for (int i = 1; fs::exists(old, error); ++i)
            old = path.parent_path() / ("ArpeggiatorGrooves unreadable " + std::to_string(i) + ".plist");
        fs::rename(path, old, error);
        // If the file can't be moved away, nothing is written, so its contents stay.
        if (error)
            return false;
    }
    return library.Change(sName, pGroove);
}
}
