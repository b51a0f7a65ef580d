/*
 * Converts patterns to dictionaries and back. Writing also stores values that follow from others,
 * such as lengths and fades; reading ignores those and takes a default for an entry that is
 * missing or of another type. What ReadSlice() returns is still unlimited, so ReadPattern() passes
 * the whole list through SliceHandler::Repair(), which limits the values, drops slices without a
 * length and works out the fades.
 */
#include "effects/remix/slicer/PatternFile.h"
#include "effects/remix/slicer/SliceHandler.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

namespace Chopshop {

static constexpr int kVersion = 1;

// The UUID written is the argument, not pattern.m_sUUID, so a pattern can be stored under another
// one.
KolxRef<__KolxDictionary> MakePatternDictionary(Pattern const& pattern, std::string const& sUUID)
{
    auto p = KolxAdopt(__KolxDictionary::CreateMutable());
    p->Put("patternVersion", KolxNumberWithInt(kVersion));
    if (!pattern.m_sName.empty())
        p->Put("name", KolxStringCreate(pattern.m_sName));
    // An empty category is left out and reads back as Pattern::kNoCategory.
    if (!pattern.m_sCategory.empty())
        p->Put("category", KolxStringCreate(pattern.m_sCategory));
    p->Put("loopLength", KolxNumberWithFloat(pattern.m_fLoopLength));
    p->Put("clickReduction", KolxNumberWithFloat(pattern.m_fClickReduction));
    p->Put("UUID", KolxStringCreate(sUUID));
    const auto pSlices = KolxAdopt(__KolxArray::CreateMutable());
    for (size_t i = 0; i < pattern.m_vSlices.size(); ++i) {
        Slice const& slice = pattern.m_vSlices[i];
        const auto pSlice = KolxAdopt(__KolxDictionary::CreateMutable());
        pSlice->Put("offset", KolxNumberWithFloat(float(slice.Offset())));
        pSlice->Put("inputTimeStart", KolxNumberWithFloat(slice.m_fInputTimeStart));
        pSlice->Put("inputTimeSlope", KolxNumberWithFloat(slice.m_fInputTimeSlope));
        pSlice->Put("inputTimeCurve", KolxNumberWithFloat(slice.m_fInputTimeCurve));
        pSlice->Put("outputTime", KolxNumberWithDouble(slice.m_dOutputTime));
        // A slice lasts until the next one starts, the last until 1: with starts at 0, 0.25 and
        // 0.75 the lengths are 0.25, 0.5 and 0.25.
        pSlice->Put("len", KolxNumberWithDouble(EndOf(pattern.m_vSlices, i) - slice.m_dOutputTime));
        pSlice->Put("repetitions", KolxNumberWithInt(slice.m_iRepetitions));
        pSlice->Put("volumeStart", KolxNumberWithFloat(slice.m_fVolumeStart));
        pSlice->Put("volumeSlope", KolxNumberWithFloat(slice.m_fVolumeSlope));
        pSlice->Put("volumeCurve", KolxNumberWithFloat(slice.m_fVolumeCurve));
        pSlice->Put("fadeIn", KolxNumberWithInt(slice.m_bFadeIn));
        pSlice->Put("fadeOut", KolxNumberWithInt(slice.m_bFadeOut));
        pSlices->Append(pSlice.Get());
    }
    p->Set("slices", pSlices.Get());
    return p;
}

// Accepts a null dictionary, and so do the two functions below; ReadNumber() needs a real one.
static std::string ReadText(__KolxDictionary const* p, char const* pKey, char const* pElse = "")
{
    auto const* const pText = p ? KolxCast<__KolxString>(p->Get(pKey)) : nullptr;
    return pText ? pText->Text() : pElse;
}
std::string UUIDOfPattern(__KolxDictionary const* p) { return ReadText(p, "UUID"); }
std::string CategoryOfPattern(__KolxDictionary const* p) { return ReadText(p, "category"); }

static double ReadNumber(__KolxDictionary const* p, char const* pKey, double dElse)
{
    void const* const pNumber = p->Get(pKey);
    return KolxCast<__KolxNumber>(pNumber) ? DoubleFromKolxNumber(pNumber) : dElse;
}

// Moves a value to the nearer end of its range, so a loopLength of 20 becomes 16. NaN needs the
// check of its own, because std::clamp would let it through.
static float ReadLimited(__KolxDictionary const* p, char const* pKey, float fLow, float fHigh, float fElse)
{
    const float f = float(ReadNumber(p, pKey, double(fElse)));
    return std::isfinite(f) ? std::clamp(f, fLow, fHigh) : fElse;
}

// Lengths, offsets and fades follow from the rest
static Slice ReadSlice(__KolxDictionary const* p)
{
    Slice slice;
    slice.m_dOutputTime = ReadNumber(p, "outputTime", 0.0);
    slice.m_fInputTimeStart = float(ReadNumber(p, "inputTimeStart", 0.0));
    slice.m_fInputTimeSlope = float(ReadNumber(p, "inputTimeSlope", 1.0));
    slice.m_fInputTimeCurve = float(ReadNumber(p, "inputTimeCurve", 0.0));
    // Only the low eight bits count: 258 gives 2, and 256 gives 0, which Repair() raises to 1.
    slice.m_iRepetitions =
        KolxCast<__KolxNumber>(p->Get("repetitions")) ? int(LongFromKolxNumber(p->Get("repetitions")) & 0xFF) : 1;
    slice.m_fVolumeStart = float(ReadNumber(p, "volumeStart", 0.0));
    slice.m_fVolumeSlope = float(ReadNumber(p, "volumeSlope", 0.0));
    slice.m_fVolumeCurve = float(ReadNumber(p, "volumeCurve", 0.0));
    return slice;
}

Pattern ReadPattern(__KolxDictionary const* p, bool* pbRepaired)
{
    Pattern pattern;
    if (!p)
        return pattern;
    pattern.m_sName = ReadText(p, "name");
    pattern.m_sCategory = ReadText(p, "category", Pattern::kNoCategory);
    pattern.m_sUUID = UUIDOfPattern(p);
    pattern.m_fLoopLength = ReadLimited(p, "loopLength", 0.25f, 16.0f, pattern.m_fLoopLength);
    pattern.m_fClickReduction = ReadLimited(p, "clickReduction", 0.0f, 1.0f, pattern.m_fClickReduction);
    auto const* const pSlices = KolxCast<__KolxArray>(p->Get("slices"));
    // Without slices of this version the pattern keeps its one default slice, but also the name,
    // category, UUID and loop settings read so far. A missing patternVersion reads as 0 and ends
    // here too.
    if (!pSlices || ReadNumber(p, "patternVersion", 0.0) != double(kVersion))
        return pattern;
    // Takes the default slice out. If no entry turns out to be a dictionary, the list stays empty,
    // and Repair() puts one slice back without reporting it.
    pattern.m_vSlices.clear();
    for (long i = 0; i < pSlices->Count(); ++i)
        if (auto const* const pSlice = KolxCast<__KolxDictionary>(pSlices->At(i)))
            pattern.m_vSlices.push_back(ReadSlice(pSlice));
    // Repair() stands first because it has to run even when pbRepaired is null. The flag is set
    // but not cleared here, so the caller has to initialise it.
    if (SliceHandler(pattern.m_vSlices).Repair() && pbRepaired)
        *pbRepaired = true;
    return pattern;
}
}
}
