/*
 * Moves the tone of a recorded bass note to another plucking place and pickup, using two biquad
 * chains in series. Models and pickup bands are read from two user files, built aside and
 * published through hand-over objects, which the voice looks into when it sets up a note. For each
 * note the place code must be set before SetUp, and a Reset must come before SetUp for it to have
 * an effect. Process then runs the position chain, whose gains fade block by block, and mixes in
 * the pickup chain.
 */
#include "instruments/sampler/BrambleFilter.h"
#include "framework/Smoothing.h"
#include "params/NumberText.h"
#include "platform/FileRef.h"
#include "platform/PropertyLists.h"
#include "platform/SystemServices.h"
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <span>
#include <sstream>

inline namespace vxdsp {

static CFileRef UserFile(char const* pName)
{
    CFileRef file("~/Documents");
    file.AddToPath(pName);
    return file;
}
// Tested after narrowing, so a double too large for a float, such as 1e300, also becomes 0.
static float Finite(double d) { return std::isfinite(float(d)) ? float(d) : 0.0f; }

CBrambleFilter::CBrambleFilter(CProcData& procData)
    : ContentControlledFilter(1), m_ProcData(procData), m_Position(1, kPositionBands, procData, true, false),
      m_Pickup(1, kFirstPickupBand + kPickupBands, procData, false, false)
{
    // Setup only touches the bands from kFirstPickupBand on, so bands 0 to 7 stay off from here.
    for (int i = 0; i < kFirstPickupBand + kPickupBands; ++i)
        m_Pickup.SetActive(0, i, false, true);
    LoadBassModels();
    ImportCsvFile();
    CreatePrefWrapper();
}

// The user's files, read on whichever thread hears that they have changed

void CBrambleFilter::LoadBassModels()
{
    const auto pFile = KolxAdopt(static_cast<KolxObject const*>(
        KolxPListCreateFromPath(UserFile("BrambleFilterModel.plist").ExpandedPath(), false)));
    // Leaving before Publish keeps the models loaded earlier.
    __KolxDictionary const* const pAll = KolxCast<__KolxDictionary>(pFile.Get());
    if (!pAll)
        return;
    auto pModels = std::make_unique<TModels>();
    pAll->ForEach([&](void const* pKey, void const* pValue) {
        __KolxDictionary const* const p = KolxCast<__KolxDictionary>(pValue);
        __KolxString const* const pName = KolxCast<__KolxString>(pKey);
        if (!p || !pName)
            return;
        // A missing key gives fMissing, not the default in BassModel: without StringLength the
        // length is 0, not 84.2.
        const auto Number = [p](char const* pText, float fMissing = 0.0f) {
            void const* const pNumber = p->Get(pText);
            return pNumber ? Finite(DoubleFromKolxNumber(pNumber)) : fMissing;
        };
        BassModel m;
        m.m_bPlayingPos = Number("chkEnablePlayingPos", 1.0f) != 0.0f;
        m.m_bPickupSim = Number("chkEnablePickupSim", 1.0f) != 0.0f;
        struct TKey
        {
            char const* m_pKey;
            float& m_fValue;
            float m_fMissing = 0.0f;
        };
        for (TKey const& key : { TKey{ "StringLength", m.m_fStringLength },
                                 { "RefPlayingPos", m.m_fRefPlayingPos },
                                 { "MinPlayingPos", m.m_fMinPlayingPos, 2.0f },
                                 { "MaxPlayingPos", m.m_fMaxPlayingPos, 26.0f },
                                 { "CorrectQ", m.m_fCorrectQ },
                                 { "CorrectGain", m.m_fCorrectGain },
                                 { "ApplyQ", m.m_fApplyQ },
                                 { "ApplyGain", m.m_fApplyGain },
                                 { "LSFreq", m.m_fLSFreq },
                                 { "LSQ", m.m_fLSQ },
                                 { "LSGainPos", m.m_fLSGainPos },
                                 { "LSGainNeg", m.m_fLSGainNeg },
                                 { "HSFreq", m.m_fHSFreq },
                                 { "HSQ", m.m_fHSQ },
                                 { "HSGainPos", m.m_fHSGainPos },
                                 { "HSGainNeg", m.m_fHSGainNeg },
                                 { "GainD0", m.m_fGainD0 } })
            key.m_fValue = Number(key.m_pKey, key.m_fMissing);
        // Without this key both pickup positions stay 0, which keeps the pickup stage off.
        if (p->Get("RefPUPos")) {
            m.m_fRefPUPos = Number("RefPUPos");
            m.m_fSimPUPos = Number("SimPUPos");
            static constexpr char const* kKeys[] = { "PUCorrectQ", "PUCorrectGain", "PUApplyQ", "PUApplyGain",
                                                     "PULSFreq",   "PULSQ",         "PULSGain", "PUHSFreq",
                                                     "PUHSQ",      "PUHSGain" };
            for (size_t i = 0; i < std::size(kKeys); ++i)
                m.m_aPickup[i] = Number(kKeys[i]);
        }
        pModels->push_back({ pName->Text(), m });
    });
    // Only reported. The list is published all the same, and the voice then keeps the model it had
    // selected.
    if (std::none_of(pModels->begin(), pModels->end(), [](TNamedModel const& m) { return m.m_sName == "Default"; }))
        SystemLog(1, "SelectBassModel: model not found");
    // Keeps two reloading threads from publishing at once; the voice never takes this lock.
    const std::lock_guard lock(m_Reload);
    m_Models.Publish(std::move(pModels));
}

// Fields are separated by semicolons. A line of one or two fields opens a place, such as A3 for
// fret 3 on the A string, stored at 1 * 29 + 3 = 32. Lines of five or more fields are its bands:
// enabled, frequency, gain, Q, type.
long CBrambleFilter::ImportCsvFile()
{
    constexpr char const* kLetters = "EADG";
    const std::vector<unsigned char> vText = ReadWholeFile(UserFile("BrambleFilterModel.csv"));
    std::istringstream text(std::string(vText.begin(), vText.end()));
    auto pPickups = std::make_unique<TPickups>();
    std::string sLine, sKey;
    std::vector<EQParam> vBands;
    long lLine = 0, lPlaces = 0;
    while (std::getline(text, sLine)) {
        if (sLine.empty() || ++lLine <= 2) // two lines of headings
            continue;
        std::vector<std::string> vFields;
        std::istringstream line(sLine);
        for (std::string sField; std::getline(line, sField, ';');)
            vFields.push_back(sField);
        if (vFields.size() == 1 || vFields.size() == 2) {
            sKey = vFields[0];
            vBands.clear();
        } else if (vFields.size() >= 5) {
            const auto Number = [&](size_t i) {
                float f;
                ParseNumber(vFields[i].c_str(), f);
                return f;
            };
            // Clamped first, because converting a float beyond the range of long is undefined.
            const long lType = long(std::clamp(Number(4), -1.0f, 100.0f));
            // A band of unknown type is kept but disabled, so that the place still reaches its
            // full count of bands.
            const bool bKnown = lType >= eBQLowPass && lType <= eBQNotch;
            vBands.push_back(
                { bKnown && Number(0) != 0.0f, Number(1), Number(2), Number(3), bKnown ? lType : eBQPeak });
        }
        // A place is stored when its 20th band arrives. With fewer, the next key line discards
        // them; further bands have no key and are dropped too.
        if (sKey.empty() || vBands.size() != kPickupBands)
            continue;
        // strchr also finds the closing null, hence the test of *pString below. A letter without
        // digits gives fret 0, the open string.
        char const* const pString = std::strchr(kLetters, sKey[0]);
        const long lFret = std::strtol(sKey.c_str() + 1, nullptr, 10);
        if (pString && *pString && lFret >= 0 && lFret < kFrets) {
            std::vector<EQParam>& vPlace = (*pPickups)[(pString - kLetters) * kFrets + lFret];
            // The first description of a place wins, and repeats are not counted.
            if (vPlace.empty()) {
                vPlace = vBands;
                ++lPlaces;
            }
        }
        sKey.clear();
        vBands.clear();
    }
    // Unlike the models, the pickups are published even if no place was found; each note then gets
    // the fallback bands.
    const std::lock_guard lock(m_Reload);
    m_Pickups.Publish(std::move(pPickups));
    return lPlaces;
}

// The voice

void CBrambleFilter::TakeModels()
{
    // New models put the selection back to Default, replacing one made earlier or a model given to
    // SetBassModel.
    if (m_Models.HasNew() && m_Models.TakeNew())
        SelectBassModel("Default");
}

bool CBrambleFilter::SelectBassModel(char const* pName)
{
    // Taken first, so that the name is looked up in the newest list and a later TakeModels does
    // not undo this choice for the same news.
    TakeModels();
    if (TModels const* const pModels = m_Models.Playing())
        for (TNamedModel const& model : *pModels)
            if (pName && model.m_sName == pName) {
                m_Selected = model.m_Model;
                return true;
            }
    return false;
}

void CBrambleFilter::Reset()
{
    m_bSetUpPending = true;
    m_Position.Reset();
    m_Pickup.Reset();
}

// A band beyond Nyquist is off
void CBrambleFilter::SetBand(CBiquadChain& chain, int iBand, EQParam const& band)
{
    // A band at zero or below is off as well, and keeps its former settings.
    const bool bFits = band.m_fFrequency > 0.0f && band.m_fFrequency < 0.5f * m_ProcData.m_fFs;
    if (bFits) {
        chain.SetType(0, iBand, band.m_lType, false);
        chain.SetFrequency(0, iBand, band.m_fFrequency, false);
        chain.SetGaindB(0, iBand, std::abs(band.m_fGain) < 0.001f ? 0.0f : band.m_fGain, false);
        chain.SetQ(0, iBand, std::max(band.m_fQ, 0.01f), -3.0f, true);
    }
    chain.SetActive(0, iBand, bFits && band.m_bEnabled, true);
}

void CBrambleFilter::SetupBrambleFilter(float fPosition, bool)
{
    if (!m_bSetUpPending)
        return;
    m_bSetUpPending = false;
    TakeModels();
    // A copy, so selecting another model while the note sounds changes nothing until the next
    // setup.
    m_Active = m_Selected;
    BassModel const& m = m_Active;
    m_fDecay = SmoothingWeight(m.m_fGainD0, m_ProcData.m_fFs);

    static constexpr float kOpenStrings[kStrings] = { 41.203f, 55.0f, 73.416f, 97.999f };
    // Code 60 gives place 44, which is string 1, fret 15, or 55 * 2^(15/12) = 130.8 Hz.
    const int iPlace = std::clamp(int(m_uCode) - 16, 0, kStrings * kFrets - 1), iString = iPlace / kFrets;
    // Fretting shortens the string as much as it raises the note, so their product depends on the
    // string alone: 84.2 * 55 = 4631. At position 14 the comb starts at 4631 / 14 = 331 Hz on any
    // fret.
    const float fNote = kOpenStrings[iString] * std::exp2(float(iPlace % kFrets) / 12.0f),
                fLength = m.m_fStringLength * kOpenStrings[iString] / fNote;
    // Partials with a node where the string is plucked are missing
    const float fRange = m.m_fMaxPlayingPos - m.m_fMinPlayingPos,
                fNew = std::max(m.m_fMinPlayingPos + fPosition * fRange, 0.01f),
                fOldComb = m.m_fRefPlayingPos > 0.0f ? fNote * fLength / m.m_fRefPlayingPos : fNote,
                fNewComb = fNote * fLength / fNew;
    // Remembers the gain for the fade in Process. Bands beyond Nyquist are noted as 0, so the fade
    // skips them.
    const auto Colour = [&](int iBand, EQParam const& band) {
        m_aGain[iBand] = band.m_fFrequency < 0.5f * m_ProcData.m_fFs ? band.m_fGain : 0.0f;
        SetBand(m_Position, iBand, band);
    };
    // Multiples 1, 2, 4 and so on up to 14. Bands 0 to 7 fill the notches of the recorded
    // position, bands 8 to 15 cut those of the new one; with equal positions, default gains of +6
    // and -6 dB meet at the same frequencies.
    for (int i = 0; i < 8; ++i) {
        const float fPartial = i == 0 ? 1.0f : 2.0f * float(i);
        Colour(i, { true, fPartial * fOldComb, m.m_fCorrectGain, m.m_fCorrectQ, eBQPeak });
        Colour(8 + i, { true, fPartial * fNewComb, -m.m_fApplyGain, m.m_fApplyQ, eBQPeak });
    }
    // The recorded position on the 0 to 1 scale: (14 - 2) / 24 = 0.5. The clamp keeps both
    // divisors below above zero. fOff is 0 there and reaches about -1 and 1 at the ends.
    const float fRef = std::clamp((m.m_fRefPlayingPos - m.m_fMinPlayingPos) / (fRange != 0.0f ? fRange : 1.0f), 0.001f,
                                  0.999f),
                fOff = fPosition < fRef ? (fPosition - fRef) / fRef : (fPosition - fRef) / (1.0f - fRef);
    // Pos and Neg refer to the sign of the resulting gain. By default, position 0.75 gives fOff
    // 0.5, so lows get +3 dB and highs -4.5 dB; position 0.25 gives -3 and +4.5 dB.
    Colour(16, { true, m.m_fLSFreq, fOff * (fOff < 0.0f ? m.m_fLSGainNeg : m.m_fLSGainPos), m.m_fLSQ, eBQLowShelf1 });
    Colour(17, { true, m.m_fHSFreq, -fOff * (fOff < 0.0f ? m.m_fHSGainPos : m.m_fHSGainNeg), m.m_fHSQ, eBQHighShelf1 });

    TPickups const* const pPickups = m_Pickups.TakeNew();
    static constexpr EQParam kUnknown[] = { { true, 5000.0f, -10.0f, 0.1f, eBQHighPass },
                                            { true, 2000.0f, -10.0f, 0.6f, eBQLowPass } };
    std::span<EQParam const> bands = kUnknown;
    if (pPickups && !(*pPickups)[iPlace].empty())
        bands = (*pPickups)[iPlace];
    const bool bPickup = m.m_fRefPUPos != 0.0f && m.m_fSimPUPos != 0.0f;
    // Goes through all 20 bands even if fewer are in use, so that none is left over from the
    // previous note.
    for (int i = 0; i < kPickupBands; ++i)
        SetBand(m_Pickup, kFirstPickupBand + i,
                bPickup && size_t(i) < bands.size() ? bands[i] : EQParam{ false, 1000.0f, 0.0f, 1.0f, eBQPeak });
    m_Position.Reset();
    m_Pickup.Reset();
}

void CBrambleFilter::Process(double dDryShare, long lFrames)
{
    float *const pIn = InputForChannel(0), *const pOut = OutputForChannel(0), *const pTemp = TempBufferForChannel(0);
    if (!pIn || !pOut || !pTemp || lFrames < 1)
        return;
    m_ProcData.BeginBlock(lFrames);
    float* pSource = pIn;
    if (m_Active.m_bPlayingPos) {
        m_Position.SetInput(0, pIn);
        m_Position.SetOutput(0, pOut);
        m_Position.Process();
        pSource = pOut;
        // Raising to the block length makes the fade independent of how the note is cut into
        // blocks.
        const float fLeft = std::pow(1.0f - m_fDecay, float(lFrames)); // the colour fades with the note
        for (int i = 0; i < kPositionBands; ++i)
            if (m_aGain[i] != 0.0f) {
                // Below 0.01 dB the gain becomes exactly 0. That zero still reaches the filter in
                // the next line, after which the band is skipped.
                m_aGain[i] = std::abs(m_aGain[i]) < 0.01f ? 0.0f : m_aGain[i] * fLeft;
                m_Position.SetGaindB(0, i, std::abs(m_aGain[i]) < 0.001f ? 0.0f : m_aGain[i], true);
            }
    }
    if (m_Active.m_bPickupSim && m_Active.m_fRefPUPos != 0.0f && m_Active.m_fSimPUPos != 0.0f) {
        // Rendered into the temporary buffer, because the unprocessed source, which may be pOut
        // itself, is still needed for the mix.
        m_Pickup.SetInput(0, pSource);
        m_Pickup.SetOutput(0, pTemp);
        m_Pickup.Process();
        for (long i = 0; i < lFrames; ++i)
            pOut[i] = float(dDryShare) * pSource[i] + float(1.0 - dDryShare) * pTemp[i];
    } else if (pSource != pOut) {
        // Neither stage has written the output, so the input passes unchanged.
        std::copy_n(pIn, lFrames, pOut);
    }
}
}
