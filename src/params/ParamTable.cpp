/*
 * Turns one row of a parameter table into a controller that the caller owns. MakeKind picks the
 * class and hands it the fields its constructor takes; MakeController then applies the fields that
 * are common to all kinds. This order matters: constructors set defaults of their own, several
 * later steps replace them only where the row gives something, and the row's finish function comes
 * last.
 */
#include "params/ParamTable.h"
#include "params/CTRLMenu.h"
#include "params/CTRLMIDICtrlSelect.h"
#include "params/SyncControllers.h"
#include <cmath>
#include <cstring>
#include <stdexcept>

inline namespace vxdsp {

static std::unique_ptr<CCTRLController> MakeMenu(TParamRow const& r, CCTRLDelegate* p)
{
    // A row's own entries win over the shared table, which counts only when the row lists none.
    const std::span<TParamEntry const> entries =
        r.m_More.menu.size() ? std::span(r.m_More.menu.begin(), r.m_More.menu.size()) : r.m_More.sharedMenu;
    auto pMenu = std::make_unique<CCTRLMenu>(r.m_pName, r.m_pShortName, r.m_pUnit, long(entries.size()), p, 0, false);
    int i = 0;
    for (TParamEntry const& entry : entries) {
        // NaN marks a value that was left out, because 0 is a valid one. The third entry without a
        // value gets 2, its index.
        pMenu->SetSelectionName(i, entry.name, entry.shortName, entry.path,
                                std::isnan(entry.value) ? float(i) : entry.value, false);
        ++i;
    }
    return pMenu;
}

static std::unique_ptr<CCTRLController> MakeKind(TParamRow const& r, CCTRLDelegate* p)
{
    TParamMore const& m = r.m_More;
    switch (r.m_eKind) {
    case EParamKind::Linear:
        return std::make_unique<CCTRLLinear>(r.m_pName, r.m_pShortName, r.m_pUnit, r.m_fMin, r.m_fMax, r.m_lPositions,
                                             p, m.plus, r.m_pFormat, m.digits);
    case EParamKind::TwoLinear:
        return std::make_unique<CCTRL2Linear>(r.m_pName, r.m_pShortName, r.m_pUnit, r.m_fMin, m.breakValue, r.m_fMax,
                                              m.breakPosition, r.m_lPositions, p, m.plus, r.m_pFormat, m.digits);
    case EParamKind::Log:
        return std::make_unique<CCTRLLog>(r.m_pName, r.m_pShortName, r.m_pUnit, r.m_fMin, r.m_fMax, r.m_lPositions, p,
                                          m.plus, r.m_pFormat, m.digits);
    case EParamKind::Poly:
        // The conversion drops any fraction, so an exponent of 2.5 acts as 2 here; Poly2 below
        // gets the float itself.
        return std::make_unique<CCTRLPoly>(r.m_pName, r.m_pShortName, r.m_pUnit, r.m_fMin, r.m_fMax, long(m.exponent),
                                           r.m_lPositions, p, m.plus, r.m_pFormat, m.digits, m.linearShare);
    case EParamKind::Poly2:
        return std::make_unique<CCTRLPoly2>(r.m_pName, r.m_pShortName, r.m_pUnit, r.m_fMin, r.m_fMax, m.exponent,
                                            r.m_lPositions, m.reversePositive, m.reverseNegative, p, m.plus,
                                            r.m_pFormat, m.digits);
    case EParamKind::Square:
        return std::make_unique<CCTRLSquare>(r.m_pName, r.m_pShortName, r.m_pUnit, r.m_fMin, r.m_fMax, r.m_lPositions,
                                             p, m.plus, r.m_pFormat, m.digits);
    case EParamKind::Volume: {
        // The seven values are read by index below, so a list of any other length has to stop
        // here.
        if (m.scale.size() != 7)
            throw std::invalid_argument("A volume scale has seven values");
        float const* s = m.scale.begin();
        // "%f" is what a row holds when it names no format. It is passed as null, which lets
        // CCTRLVolume choose between whole decibels and one decimal.
        return std::make_unique<CCTRLVolume>(r.m_pName, r.m_pShortName, s[0], s[1], s[2], s[3], s[4], s[5], s[6], p,
                                             std::strcmp(r.m_pFormat, "%f") ? r.m_pFormat : nullptr);
    }
    case EParamKind::Points: {
        // The constructor takes positions and values as two parallel arrays, so the pairs are
        // split, in the row's order. A row needs at least one point: the first value becomes the
        // preset and the last position the end of the fader.
        std::vector<float> vPositions, vValues;
        for (TParamPoint const& point : m.points) {
            vPositions.push_back(point.position);
            vValues.push_back(point.value);
        }
        return std::make_unique<CCTRLInterpol>(r.m_pName, r.m_pShortName, r.m_pUnit, int(vValues.size()),
                                               vPositions.data(), vValues.data(), p, m.plus, r.m_pFormat, m.digits);
    }
    case EParamKind::Renard:
        return std::make_unique<CCTRLRenard>(r.m_pName, r.m_pShortName, r.m_pUnit, r.m_fMin, r.m_fMax,
                                             CCTRLRenard::type(m.series), m.seriesStep, p, m.plus, r.m_pFormat,
                                             m.digits);
    case EParamKind::Menu: return MakeMenu(r, p);
    case EParamKind::OnOff: return std::make_unique<CCTRLMenuOnOff>(r.m_pName, r.m_pShortName, p);
    case EParamKind::Sync: return std::make_unique<CCTRLMenuSync>(r.m_pName, r.m_pShortName, p);
    case EParamKind::Note: return std::make_unique<CCTRLMenuNoteSelection>(r.m_pName, r.m_pShortName, p);
    case EParamKind::RootNote: return std::make_unique<CCTRLMenuRootNoteSelection>(r.m_pName, r.m_pShortName, p);
    // The constant comes from the preset field; names, unit and range of the row are not used for
    // this kind.
    case EParamKind::Fix: return std::make_unique<CCTRLFix>(r.m_fPreset, p);
    case EParamKind::Plain: return std::make_unique<CCTRLController>(r.m_pName, p);
    case EParamKind::PolySync:
        return std::make_unique<CCTRLPolySync>(
            r.m_pName, r.m_pShortName, r.m_pUnit, r.m_fMin, r.m_fMax, long(m.exponent), r.m_lPositions, p, m.plus,
            r.m_pFormat, m.digits, m.linearShare, m.notes, m.noteTable, m.barValue, m.notesBackwards, m.synced);
    case EParamKind::SyncLfo:
        return std::make_unique<CCTRLSyncLfo>(r.m_pName, r.m_pShortName, r.m_pUnit, r.m_fMin, r.m_fMax, r.m_lPositions,
                                              p, r.m_pFormat, m.digits, m.scaledNotes);
    case EParamKind::MIDICtrl:
        return std::make_unique<CCTRLMIDICtrlSelect>(r.m_pName, r.m_pShortName, m.shortTexts, m.midiSet, p, 0,
                                                     m.volumeAndPan);
    }
    // Every enumerator returns or throws above, so only a number cast to EParamKind that names
    // none of them gets here.
    throw std::invalid_argument("Unknown kind of parameter");
}

std::unique_ptr<CCTRLController> MakeController(TParamRow const& row, CCTRLDelegate* pDelegate)
{
    TParamMore const& m = row.m_More;
    std::unique_ptr<CCTRLController> pCtrl = MakeKind(row, pDelegate);
    // Some constructors set flags themselves, such as kFlagSymmetric for a linear range from -12
    // to 12, so a row without flags makes no call at all.
    if (m.flags)
        pCtrl->SetFlag(m.flags);
    pCtrl->m_pPath = m.path;
    pCtrl->m_pNamePrefix = m.prefix;
    pCtrl->m_pShortNamePrefix = m.shortPrefix;
    // Without this condition a row that gives no text would wipe out the "Mute" of a volume or the
    // "Off" of a Poly2. Text and value are replaced together, so a row that brings its own text
    // must also give the value if it isn't 0.
    if (m.special) {
        pCtrl->m_pSpecialText = m.special;
        pCtrl->m_fSpecialValue = m.specialValue;
    }
    pCtrl->m_bSoftMute = m.softMute;
    // 0 leaves the mask that the constructor chose, as CCTRLFix does with kPlayersSetup.
    if (m.restriction)
        pCtrl->m_uRestrictionMask = m.restriction;
    // 0 is a common neutral value, so NaN stands for having none.
    if (!std::isnan(m.neutral))
        pCtrl->SetNeutralValue(m.neutral);
    // Runs after all other fields are set, so it can rely on them and has the last word on each.
    if (m.finish)
        m.finish(*pCtrl);
    return pCtrl;
}
}
