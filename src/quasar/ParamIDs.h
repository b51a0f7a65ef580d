/*
 * Gives parameters their fixed numbers and converts between a number and what it belongs to: a
 * source, an arpeggiator, a modulation slot or a place in an effect rack. The functions add
 * offsets to the first member of a family, so they depend on the order and spacing of the lists
 * and on the counts in quasar/Types.h. Parameters of the racks have no enumerators: rack, slot and
 * place make up the number, and QuasarEffectPlaceOf takes it apart again. The range constants say
 * which stretches are in use, and the categories at the end are laid out by the same kind of
 * arithmetic.
 */
#pragma once
#include "quasar/Types.h"

inline namespace vxdsp {

// Every parameter, named after its key in preset files. Hosts, presets and motion recordings store these numbers.
//
// Members of a family follow each other, so a family is its first member and an offset: `kAOn + iSource`,
// `kLfo1Rate + iLfo`, `kPlayMode + iArp` (0 of all sources, 1 to 4 of A to D). Where the step isn't 1, or for the
// 5120 parameters of the effect racks, there are functions below.

namespace QuasarParams {
// clang-format off
enum QuasarParamID : int {
    // Lies outside all ranges below, so Has is false for it and QuasarEffectPlaceOf finds no rack.
    // 0 has no name either: the numbers begin at 1.
    kNoParam = -1,
    // Performance controls, and the effects of old presets
    kContrl1 = 1, kContrl2, kContrl3, kContrl4, kContrl5, kContrl6, kContrl7, kContrl8,
    // Rows begin with an explicit number, which limits the harm of a slip but also hides it. One
    // more name after kXyPad1y would move kDelLRate from 19 to 20, the number of kDelLRat2 in the
    // next row, and the compiler accepts two enumerators with one value.
    kXyPad1x = 9, kXyPad1y, kXyPad2x, kXyPad2y, kEnvAtt, kEnvDec, kEnvSust, kEnvRel, kRemixX, kRemixY, kDelLRate,
    // Some of these have a twin with the next number, others have none, so the distance from one
    // control to the next varies: kDelLRate 19, its twin 20 and kDelRRate 21, but kRevSize 45 and
    // kRevMix 46. A loop with a fixed step can't walk through them.
    kDelLRat2 = 20, kDelRRate, kDelRRat2, kDelLOff, kDelLOff2, kDelROff, kDelROff2, kDelFback, kDelFbac2, kDelFbaR,
    kDelFbaR2 = 30, kDelF1Cut, kDelF1Cu2, kDelF2Cut, kDelF2Cu2, kDelF1Res, kDelF1Re2, kDelF2Res, kDelF2Re2, kDelMix,
    kDelMix2 = 40, kDelCross, kDelCros2, kDelIPan, kDelIPan2, kRevSize, kRevMix, kRevDamp, kRevDelay, kRevLoCut,
    kRevHiCut = 50, kModDelay, kModDela2, kModDepth, kModDept2, kModRate, kModRate2, kModFback, kModFbac2, kModMix,
    kModMix2 = 60, kModSte, kModSte2, kDisCrush, kDisCrus2, kDisMech, kDisMech2, kDisTube, kDisTube2, kDisXcita,
    kDisXcit2 = 70, kDisPGain, kDisPGai2, kFilCut, kFilRes, kFilDrive, kFilMix, kBpfLoCut, kBpfLoCu2, kBpfHiCut,
    kBpfHiCu2 = 80, kBpfLoRes, kBpfLoRe2, kBpfHiRes, kBpfHiRe2, kBpfBRMix, kBpfBRMi2, kBEnhAmnt, kBEnhTune, kComAmnt,
    kComRelse = 90, kPanPan, kAmpAmp, kAcoQual, kAcoVar, kAcoHold, kAcoSize, kAcoPreDe, kAcoWidth, kAcoGtAm, kAcoGtAt,
    kAcoGtRel = 101, kAcoTime, kAcoDiffu, kAcoEqLoF, kAcoEqLoG, kAcoEqHiF, kAcoEqHiG, kAcoMix, kAcoDmpLF, kAcoDmpLA,
    kAcoDmpHF = 111, kAcoDmpHA, kEq3LoGai, kEq3LoGa2, kEq3MiGai, kEq3MiGa2, kEq3HiGai, kEq3HiGa2, kEq3LoFrq, kEq3LoFr2,
    kEq3MiFrq = 121, kEq3MiFr2, kEq3HiFrq, kEq3HiFr2, kEq3LoBw, kEq3LoBw2, kEq3MiBw, kEq3MiBw2, kEq3HiBw, kEq3HiBw2,
    // Sources A to D
    kAAmp = 131, kBAmp, kCAmp, kDAmp,
    // From kAAmp 131 to kDF3Res 250 there are 30 families of four without a gap. For an id in this
    // stretch, (id - 131) % 4 is the source and the rest leads to the family: 230 gives 99, so
    // source 3 (D), and 131 + 96 = 227, which is kAF1Cut.
    kAPan = 135, kBPan, kCPan, kDPan,
    kATunCrs = 139, kBTunCrs, kCTunCrs, kDTunCrs,
    kATunFin = 143, kBTunFin, kCTunFin, kDTunFin,
    kAPos = 147, kBPos, kCPos, kDPos,
    kAStrtch = 151, kBStrtch, kCStrtch, kDStrtch,
    kAFilMix = 155, kBFilMix, kCFilMix, kDFilMix,
    kAAdVol = 159, kBAdVol, kCAdVol, kDAdVol,
    kAAdSym = 163, kBAdSym, kCAdSym, kDAdSym,
    kAAdPVar = 167, kBAdPVar, kCAdPVar, kDAdPVar,
    kAAdNOsc = 171, kBAdNOsc, kCAdNOsc, kDAdNOsc,
    kAAdPtch = 175, kBAdPtch, kCAdPtch, kDAdPtch,
    kAAdAmp = 179, kBAdAmp, kCAdAmp, kDAdAmp,
    kAAdPan = 183, kBAdPan, kCAdPan, kDAdPan,
    kAAdDet = 187, kBAdDet, kCAdDet, kDAdDet,
    kASpVol = 191, kBSpVol, kCSpVol, kDSpVol,
    kASpAmp = 195, kBSpAmp, kCSpAmp, kDSpAmp,
    kASpHp = 199, kBSpHp, kCSpHp, kDSpHp,
    kASpLp = 203, kBSpLp, kCSpLp, kDSpLp,
    kAGrVol = 207, kBGrVol, kCGrVol, kDGrVol,
    kAGrSize = 211, kBGrSize, kCGrSize, kDGrSize,
    kAGrDens = 215, kBGrDens, kCGrDens, kDGrDens,
    kAGrRTim = 219, kBGrRTim, kCGrRTim, kDGrRTim,
    kAGrRPan = 223, kBGrRPan, kCGrRPan, kDGrRPan,
    // Cut and Res alternate, so the same value of the next filter is 8 further on, not 4: kAF1Cut
    // + 8 * filter + source, and Res is 4 above Cut. Filter 1 (the second) of source C has its Res
    // at 231 + 8 + 2 = 241, kCF2Res.
    kAF1Cut = 227, kBF1Cut, kCF1Cut, kDF1Cut,
    kAF1Res = 231, kBF1Res, kCF1Res, kDF1Res,
    kAF2Cut = 235, kBF2Cut, kCF2Cut, kDF2Cut,
    kAF2Res = 239, kBF2Res, kCF2Res, kDF2Res,
    kAF3Cut = 243, kBF3Cut, kCF3Cut, kDF3Cut,
    kAF3Res = 247, kBF3Res, kCF3Res, kDF3Res,
    // Morphing, main filters and output
    kMorAllX = 251, kMorAllY, kMorTimeX, kMorTimeY, kMorAddX, kMorAddY, kMorSpecX, kMorSpecY, kMorGranX, kMorGranY,
    // X and Y are neighbours here, so a pair is its X and that plus 1. The main filters that
    // follow are two blocks of four: kF1Cut 263 to kF1FxMix 266, then kF2Cut 267 to kF2FxMix 270.
    // Adding 4 to a member of the first gives that of the second.
    kMorFiltX = 261, kMorFiltY, kF1Cut, kF1Res, kF1Drive, kF1FxMix, kF2Cut, kF2Res, kF2Drive, kF2FxMix, kFSerMix, kAmp,
    kPan = 273, kTuneCrs, kTuneFine, kPorto, kVolume,
    // Old arpeggiator, bends of single notes
    kArpMode = 278, kArpAmp, kArpPan, kArpTCrs, kArpTFine, kArpOct, kArpKVel, kArpSplit, kArpSrc, kArpLatch, kDsPrGain,
    // Together with kDsPrGain 288 this is a pair like those of the old effects. It lies between
    // the arpeggiator and the bends, so the stretch from kArpMode up to here isn't all
    // arpeggiator.
    kDsPrGai2 = 289,
    // Names count from 0 here, so the number in the name is the offset: kPolPB000 + 60 is
    // kPolPB060, 350. There are 128 members; an offset of 128 would already be kLfo1Rate, 418.
    kPolPB000 = 290, kPolPB001, kPolPB002, kPolPB003, kPolPB004, kPolPB005, kPolPB006, kPolPB007, kPolPB008, kPolPB009,
    kPolPB010 = 300, kPolPB011, kPolPB012, kPolPB013, kPolPB014, kPolPB015, kPolPB016, kPolPB017, kPolPB018, kPolPB019,
    kPolPB020 = 310, kPolPB021, kPolPB022, kPolPB023, kPolPB024, kPolPB025, kPolPB026, kPolPB027, kPolPB028, kPolPB029,
    kPolPB030 = 320, kPolPB031, kPolPB032, kPolPB033, kPolPB034, kPolPB035, kPolPB036, kPolPB037, kPolPB038, kPolPB039,
    kPolPB040 = 330, kPolPB041, kPolPB042, kPolPB043, kPolPB044, kPolPB045, kPolPB046, kPolPB047, kPolPB048, kPolPB049,
    kPolPB050 = 340, kPolPB051, kPolPB052, kPolPB053, kPolPB054, kPolPB055, kPolPB056, kPolPB057, kPolPB058, kPolPB059,
    kPolPB060 = 350, kPolPB061, kPolPB062, kPolPB063, kPolPB064, kPolPB065, kPolPB066, kPolPB067, kPolPB068, kPolPB069,
    kPolPB070 = 360, kPolPB071, kPolPB072, kPolPB073, kPolPB074, kPolPB075, kPolPB076, kPolPB077, kPolPB078, kPolPB079,
    kPolPB080 = 370, kPolPB081, kPolPB082, kPolPB083, kPolPB084, kPolPB085, kPolPB086, kPolPB087, kPolPB088, kPolPB089,
    kPolPB090 = 380, kPolPB091, kPolPB092, kPolPB093, kPolPB094, kPolPB095, kPolPB096, kPolPB097, kPolPB098, kPolPB099,
    kPolPB100 = 390, kPolPB101, kPolPB102, kPolPB103, kPolPB104, kPolPB105, kPolPB106, kPolPB107, kPolPB108, kPolPB109,
    kPolPB110 = 400, kPolPB111, kPolPB112, kPolPB113, kPolPB114, kPolPB115, kPolPB116, kPolPB117, kPolPB118, kPolPB119,
    kPolPB120 = 410, kPolPB121, kPolPB122, kPolPB123, kPolPB124, kPolPB125, kPolPB126, kPolPB127,
    // Modulators
    kLfo1Rate = 418, kLfo2Rate, kLfo3Rate, kLfo4Rate, kLfo5Rate, kLfo6Rate, kLfo7Rate, kLfo8Rate, kLfo9Rate, kLfo10Rate,
    // From kLfo1Rate 418 to kSeq16Relse 625 lie 13 families of sixteen: four for Lfo, five for
    // Ahd, four for Seq. Names count from 1, offsets from 0. Id 534 is 116 above 418, so family 7,
    // which starts at 418 + 112 = 530 (kAhd1Sustn), and member 4, kAhd5Sustn.
    kLfo11Rate = 428, kLfo12Rate, kLfo13Rate, kLfo14Rate, kLfo15Rate, kLfo16Rate,
    kLfo1Delay = 434, kLfo2Delay, kLfo3Delay, kLfo4Delay, kLfo5Delay, kLfo6Delay, kLfo7Delay, kLfo8Delay, kLfo9Delay,
    kLfo10Delay = 443, kLfo11Delay, kLfo12Delay, kLfo13Delay, kLfo14Delay, kLfo15Delay, kLfo16Delay,
    kLfo1Attck = 450, kLfo2Attck, kLfo3Attck, kLfo4Attck, kLfo5Attck, kLfo6Attck, kLfo7Attck, kLfo8Attck, kLfo9Attck,
    kLfo10Attck = 459, kLfo11Attck, kLfo12Attck, kLfo13Attck, kLfo14Attck, kLfo15Attck, kLfo16Attck,
    kLfo1Phase = 466, kLfo2Phase, kLfo3Phase, kLfo4Phase, kLfo5Phase, kLfo6Phase, kLfo7Phase, kLfo8Phase, kLfo9Phase,
    kLfo10Phase = 475, kLfo11Phase, kLfo12Phase, kLfo13Phase, kLfo14Phase, kLfo15Phase, kLfo16Phase,
    kAhd1Attck = 482, kAhd2Attck, kAhd3Attck, kAhd4Attck, kAhd5Attck, kAhd6Attck, kAhd7Attck, kAhd8Attck, kAhd9Attck,
    kAhd10Attck = 491, kAhd11Attck, kAhd12Attck, kAhd13Attck, kAhd14Attck, kAhd15Attck, kAhd16Attck,
    kAhd1Hold = 498, kAhd2Hold, kAhd3Hold, kAhd4Hold, kAhd5Hold, kAhd6Hold, kAhd7Hold, kAhd8Hold, kAhd9Hold, kAhd10Hold,
    kAhd11Hold = 508, kAhd12Hold, kAhd13Hold, kAhd14Hold, kAhd15Hold, kAhd16Hold,
    kAhd1Decay = 514, kAhd2Decay, kAhd3Decay, kAhd4Decay, kAhd5Decay, kAhd6Decay, kAhd7Decay, kAhd8Decay, kAhd9Decay,
    kAhd10Decay = 523, kAhd11Decay, kAhd12Decay, kAhd13Decay, kAhd14Decay, kAhd15Decay, kAhd16Decay,
    kAhd1Sustn = 530, kAhd2Sustn, kAhd3Sustn, kAhd4Sustn, kAhd5Sustn, kAhd6Sustn, kAhd7Sustn, kAhd8Sustn, kAhd9Sustn,
    kAhd10Sustn = 539, kAhd11Sustn, kAhd12Sustn, kAhd13Sustn, kAhd14Sustn, kAhd15Sustn, kAhd16Sustn,
    kAhd1Relse = 546, kAhd2Relse, kAhd3Relse, kAhd4Relse, kAhd5Relse, kAhd6Relse, kAhd7Relse, kAhd8Relse, kAhd9Relse,
    kAhd10Relse = 555, kAhd11Relse, kAhd12Relse, kAhd13Relse, kAhd14Relse, kAhd15Relse, kAhd16Relse,
    kSeq1Shuff = 562, kSeq2Shuff, kSeq3Shuff, kSeq4Shuff, kSeq5Shuff, kSeq6Shuff, kSeq7Shuff, kSeq8Shuff, kSeq9Shuff,
    kSeq10Shuff = 571, kSeq11Shuff, kSeq12Shuff, kSeq13Shuff, kSeq14Shuff, kSeq15Shuff, kSeq16Shuff,
    kSeq1Attck = 578, kSeq2Attck, kSeq3Attck, kSeq4Attck, kSeq5Attck, kSeq6Attck, kSeq7Attck, kSeq8Attck, kSeq9Attck,
    kSeq10Attck = 587, kSeq11Attck, kSeq12Attck, kSeq13Attck, kSeq14Attck, kSeq15Attck, kSeq16Attck,
    kSeq1Sustn = 594, kSeq2Sustn, kSeq3Sustn, kSeq4Sustn, kSeq5Sustn, kSeq6Sustn, kSeq7Sustn, kSeq8Sustn, kSeq9Sustn,
    kSeq10Sustn = 603, kSeq11Sustn, kSeq12Sustn, kSeq13Sustn, kSeq14Sustn, kSeq15Sustn, kSeq16Sustn,
    kSeq1Relse = 610, kSeq2Relse, kSeq3Relse, kSeq4Relse, kSeq5Relse, kSeq6Relse, kSeq7Relse, kSeq8Relse, kSeq9Relse,
    kSeq10Relse = 619, kSeq11Relse, kSeq12Relse, kSeq13Relse, kSeq14Relse, kSeq15Relse, kSeq16Relse,
    // Arpeggiators: of all sources, then of A to D
    kSAArpCur = 626, kS1ArpCur, kS2ArpCur, kS3ArpCur, kS4ArpCur,
    // Nine families of five fill 626 to 670. The first member is that of all sources, so a source
    // from 0 to 3 needs an offset one higher: source C is 3, and kSAArpShf + 3 is kS3ArpShf, 639.
    // The next number, 671, is the first of the effect racks, so no tenth family fits.
    kSAArpRat = 631, kS1ArpRat, kS2ArpRat, kS3ArpRat, kS4ArpRat,
    kSAArpShf = 636, kS1ArpShf, kS2ArpShf, kS3ArpShf, kS4ArpShf,
    kSAArpSus = 641, kS1ArpSus, kS2ArpSus, kS3ArpSus, kS4ArpSus,
    kSAArpOct = 646, kS1ArpOct, kS2ArpOct, kS3ArpOct, kS4ArpOct,
    kSAArpMod = 651, kS1ArpMod, kS2ArpMod, kS3ArpMod, kS4ArpMod,
    kSAArpKVl = 656, kS1ArpKVl, kS2ArpKVl, kS3ArpKVl, kS4ArpKVl,
    kSAArpSpl = 661, kS1ArpSpl, kS2ArpSpl, kS3ArpSpl, kS4ArpSpl,
    kSAArpLat = 666, kS1ArpLat, kS2ArpLat, kS3ArpLat, kS4ArpLat,
    // Parameters that can be modulated, continued
    kEfxMastA = 3231, kEfxMastB, kEfxMastC, kEfxMastD,
    // Not to be confused with kArpCur, which is 9229 and a plain parameter, or with kSAArpCur at
    // 626. The names count from 1: kArpCur11 is kArpCur01 + 10, 3245.
    kArpCur01 = 3235, kArpCur02, kArpCur03, kArpCur04, kArpCur05, kArpCur06, kArpCur07, kArpCur08, kArpCur09, kArpCur10,
    kArpCur11 = 3245, kArpCur12, kArpCur13, kArpCur14, kArpCur15, kArpCur16,
    // Families of four go on from here to kDPCorSp 3298, with the source as (id - 3251) % 4. The
    // two numbers of kMorPtchX and kMorPtchY then break the rhythm.
    kAVAVol = 3251, kBVAVol, kCVAVol, kDVAVol,
    kAVASym = 3255, kBVASym, kCVASym, kDVASym,
    kAVAPhas = 3259, kBVAPhas, kCVAPhas, kDVAPhas,
    kAVAUnis = 3263, kBVAUnis, kCVAUnis, kDVAUnis,
    kAVANOsc = 3267, kBVANOsc, kCVANOsc, kDVANOsc,
    kANsVol = 3271, kBNsVol, kCNsVol, kDNsVol,
    kANsLp = 3275, kBNsLp, kCNsLp, kDNsLp,
    kANsHp = 3279, kBNsHp, kCNsHp, kDNsHp,
    kAGrTaps = 3283, kBGrTaps, kCGrTaps, kDGrTaps,
    kAGrStOf = 3287, kBGrStOf, kCGrStOf, kDGrStOf,
    kAPCorAm = 3291, kBPCorAm, kCPCorAm, kDPCorAm,
    kAPCorSp = 3295, kBPCorSp, kCPCorSp, kDPCorSp,
    kMorPtchX = 3299, kMorPtchY,
    // Families of four start again, but shifted by two against those before the morphing pair:
    // counted from 3251, kS1Porta would have the remainder 2 and pass for source C. From here on,
    // count from 3301; this holds up to kDNsTun 3472.
    kS1Porta = 3301, kS2Porta, kS3Porta, kS4Porta,
    // Twelve families in a row, with the source running fastest: kASpEP1 + 4 * n + source, where n
    // is 0 to 11. kCSpEP7 is 3305 + 24 + 2 = 3331, and the last, kDSpEP12, is 3305 + 44 + 3 =
    // 3352. The list from kAAdEP1 3413 to kDAdEP12 3460 is built in the same way.
    kASpEP1 = 3305, kBSpEP1, kCSpEP1, kDSpEP1, kASpEP2, kBSpEP2, kCSpEP2, kDSpEP2, kASpEP3, kBSpEP3, kCSpEP3, kDSpEP3,
    kASpEP4 = 3317, kBSpEP4, kCSpEP4, kDSpEP4, kASpEP5, kBSpEP5, kCSpEP5, kDSpEP5, kASpEP6, kBSpEP6, kCSpEP6, kDSpEP6,
    kASpEP7 = 3329, kBSpEP7, kCSpEP7, kDSpEP7, kASpEP8, kBSpEP8, kCSpEP8, kDSpEP8, kASpEP9, kBSpEP9, kCSpEP9, kDSpEP9,
    kASpEP10 = 3341, kBSpEP10, kCSpEP10, kDSpEP10, kASpEP11, kBSpEP11, kCSpEP11, kDSpEP11, kASpEP12, kBSpEP12, kCSpEP12,
    kDSpEP12 = 3352,
    kASampVl = 3353, kBSampVl, kCSampVl, kDSampVl,
    kAGrSpac = 3357, kBGrSpac, kCGrSpac, kDGrSpac,
    kAFmtASh = 3361, kBFmtASh, kCFmtASh, kDFmtASh,
    kAFmtASi = 3365, kBFmtASi, kCFmtASi, kDFmtASi,
    kAFmtASm = 3369, kBFmtASm, kCFmtASm, kDFmtASm,
    kAFmtSSh = 3373, kBFmtSSh, kCFmtSSh, kDFmtSSh,
    kAFmtSSi = 3377, kBFmtSSi, kCFmtSSi, kDFmtSSi,
    kAFmtSCe = 3381, kBFmtSCe, kCFmtSCe, kDFmtSCe,
    kAFmtSSe = 3385, kBFmtSSe, kCFmtSSe, kDFmtSSe,
    kAFmtAKT = 3389, kBFmtAKT, kCFmtAKT, kDFmtAKT,
    kAFmtACe = 3393, kBFmtACe, kCFmtACe, kDFmtACe,
    kAIntKSw = 3397, kBIntKSw, kCIntKSw, kDIntKSw,
    // Unlike Cut and Res, Drv has nothing between its filters, so the step from filter to filter
    // is 4: kCF2Drv is 3401 + 4 + 2 = 3407.
    kAF1Drv = 3401, kBF1Drv, kCF1Drv, kDF1Drv, kAF2Drv, kBF2Drv, kCF2Drv, kDF2Drv, kAF3Drv, kBF3Drv, kCF3Drv, kDF3Drv,
    kAAdEP1 = 3413, kBAdEP1, kCAdEP1, kDAdEP1, kAAdEP2, kBAdEP2, kCAdEP2, kDAdEP2, kAAdEP3, kBAdEP3, kCAdEP3, kDAdEP3,
    kAAdEP4 = 3425, kBAdEP4, kCAdEP4, kDAdEP4, kAAdEP5, kBAdEP5, kCAdEP5, kDAdEP5, kAAdEP6, kBAdEP6, kCAdEP6, kDAdEP6,
    kAAdEP7 = 3437, kBAdEP7, kCAdEP7, kDAdEP7, kAAdEP8, kBAdEP8, kCAdEP8, kDAdEP8, kAAdEP9, kBAdEP9, kCAdEP9, kDAdEP9,
    kAAdEP10 = 3449, kBAdEP10, kCAdEP10, kDAdEP10, kAAdEP11, kBAdEP11, kCAdEP11, kDAdEP11, kAAdEP12, kBAdEP12, kCAdEP12,
    kDAdEP12 = 3460,
    kAVASync = 3461, kBVASync, kCVASync, kDVASync,
    kAWait = 3465, kBWait, kCWait, kDWait,
    kANsTun = 3469, kBNsTun, kCNsTun, kDNsTun,
    // Three families of sixteen interrupt those of four. The steps between them are 16, so
    // kEf1Gain + 32 is kEf1Relse, 3505. The Type and Src of the same modulators can't be modulated
    // and are far away, at 9420 and 9436.
    kEf1Gain = 3473, kEf2Gain, kEf3Gain, kEf4Gain, kEf5Gain, kEf6Gain, kEf7Gain, kEf8Gain, kEf9Gain, kEf10Gain,
    kEf11Gain = 3483, kEf12Gain, kEf13Gain, kEf14Gain, kEf15Gain, kEf16Gain,
    kEf1Attck = 3489, kEf2Attck, kEf3Attck, kEf4Attck, kEf5Attck, kEf6Attck, kEf7Attck, kEf8Attck, kEf9Attck,
    kEf10Attck = 3498, kEf11Attck, kEf12Attck, kEf13Attck, kEf14Attck, kEf15Attck, kEf16Attck,
    kEf1Relse = 3505, kEf2Relse, kEf3Relse, kEf4Relse, kEf5Relse, kEf6Relse, kEf7Relse, kEf8Relse, kEf9Relse,
    kEf10Relse = 3514, kEf11Relse, kEf12Relse, kEf13Relse, kEf14Relse, kEf15Relse, kEf16Relse,
    // kDEnd, 3524, is the last number of kModulatedParams. A parameter added behind it belongs to
    // no range until that range gets a new last member.
    kAEnd = 3521, kBEnd, kCEnd, kDEnd,
    // Sources A to D: switches, modes and files
    kAOn = 8192, kBOn, kCOn, kDOn,
    // From kAOn 8192 to kDFmtSS4 8427 there are 59 families of four. As 8192 is divisible by 4,
    // the source is simply id % 4: 8290 leaves 2, so it is the member of source C, kCSpMode.
    kAFile = 8196, kBFile, kCFile, kDFile,
    kAKeyTrk = 8200, kBKeyTrk, kCKeyTrk, kDKeyTrk,
    kAMorph = 8204, kBMorph, kCMorph, kDMorph,
    kAStereo = 8208, kBStereo, kCStereo, kDStereo,
    kALoop = 8212, kBLoop, kCLoop, kDLoop,
    kAAdOn = 8216, kBAdOn, kCAdOn, kDAdOn,
    kAAdMode = 8220, kBAdMode, kCAdMode, kDAdMode,
    kAAdShpe = 8224, kBAdShpe, kCAdShpe, kDAdShpe,
    kAAdShMd = 8228, kBAdShMd, kCAdShMd, kDAdShMd,
    kAAdAmpS = 8232, kBAdAmpS, kCAdAmpS, kDAdAmpS,
    kAAdPanS = 8236, kBAdPanS, kCAdPanS, kDAdPanS,
    kAAdPitS = 8240, kBAdPitS, kCAdPitS, kDAdPitS,
    // Three effects for each of four sources, with the source running fastest: kAAdE1On + 4 *
    // effect + source. The third effect of source B is 8244 + 8 + 1 = 8253, kBAdE3On. The types
    // below and the same lists for Sp follow this pattern.
    kAAdE1On = 8244, kBAdE1On, kCAdE1On, kDAdE1On, kAAdE2On, kBAdE2On, kCAdE2On, kDAdE2On, kAAdE3On, kBAdE3On, kCAdE3On,
    kDAdE3On = 8255,
    kAAdEfT1 = 8256, kBAdEfT1, kCAdEfT1, kDAdEfT1, kAAdEfT2, kBAdEfT2, kCAdEfT2, kDAdEfT2, kAAdEfT3, kBAdEfT3, kCAdEfT3,
    kDAdEfT3 = 8267,
    kAVAOn = 8268, kBVAOn, kCVAOn, kDVAOn,
    kAVAShpe = 8272, kBVAShpe, kCVAShpe, kDVAShpe,
    kANsOn = 8276, kBNsOn, kCNsOn, kDNsOn,
    kANsShpe = 8280, kBNsShpe, kCNsShpe, kDNsShpe,
    kASpOn = 8284, kBSpOn, kCSpOn, kDSpOn,
    kASpMode = 8288, kBSpMode, kCSpMode, kDSpMode,
    kASpKtrk = 8292, kBSpKtrk, kCSpKtrk, kDSpKtrk,
    kASpAmpS = 8296, kBSpAmpS, kCSpAmpS, kDSpAmpS,
    kASpE1On = 8300, kBSpE1On, kCSpE1On, kDSpE1On, kASpE2On, kBSpE2On, kCSpE2On, kDSpE2On, kASpE3On, kBSpE3On, kCSpE3On,
    kDSpE3On = 8311,
    kASpEfT1 = 8312, kBSpEfT1, kCSpEfT1, kDSpEfT1, kASpEfT2, kBSpEfT2, kCSpEfT2, kDSpEfT2, kASpEfT3, kBSpEfT3, kCSpEfT3,
    kDSpEfT3 = 8323,
    kAGrOn = 8324, kBGrOn, kCGrOn, kDGrOn,
    kAGrMode = 8328, kBGrMode, kCGrMode, kDGrMode,
    kAGrWind = 8332, kBGrWind, kCGrWind, kDGrWind,
    kAGrSRev = 8336, kBGrSRev, kCGrSRev, kDGrSRev,
    kAFiOn = 8340, kBFiOn, kCFiOn, kDFiOn,
    kAFiPar = 8344, kBFiPar, kCFiPar, kDFiPar,
    // On, Type, Ver and Fat are blocks of twelve, each with three filters of four sources. The
    // step between filters is therefore 4 and not 8 as for Cut and Res. kBF3On is 8348 + 8 + 1 =
    // 8357, and its Type is 12 higher, 8369.
    kAF1On = 8348, kBF1On, kCF1On, kDF1On, kAF2On, kBF2On, kCF2On, kDF2On, kAF3On, kBF3On, kCF3On, kDF3On,
    kAF1Type = 8360, kBF1Type, kCF1Type, kDF1Type, kAF2Type, kBF2Type, kCF2Type, kDF2Type, kAF3Type, kBF3Type, kCF3Type,
    kDF3Type = 8371,
    kAF1Ver = 8372, kBF1Ver, kCF1Ver, kDF1Ver, kAF2Ver, kBF2Ver, kCF2Ver, kDF2Ver, kAF3Ver, kBF3Ver, kCF3Ver, kDF3Ver,
    kAF1Fat = 8384, kBF1Fat, kCF1Fat, kDF1Fat, kAF2Fat, kBF2Fat, kCF2Fat, kDF2Fat, kAF3Fat, kBF3Fat, kCF3Fat, kDF3Fat,
    kAPCorOn = 8396, kBPCorOn, kCPCorOn, kDPCorOn,
    kAPCorMd = 8400, kBPCorMd, kCPCorMd, kDPCorMd,
    kAFmtAOn = 8404, kBFmtAOn, kCFmtAOn, kDFmtAOn,
    kAFmtSOn = 8408, kBFmtSOn, kCFmtSOn, kDFmtSOn,
    // Four families in a row: kAFmtSS1 + 4 * n + source, with n from 0 to 3. kDFmtSS3 is 8412 + 8
    // + 3 = 8423.
    kAFmtSS1 = 8412, kBFmtSS1, kCFmtSS1, kDFmtSS1, kAFmtSS2, kBFmtSS2, kCFmtSS2, kDFmtSS2, kAFmtSS3, kBFmtSS3, kCFmtSS3,
    kDFmtSS3 = 8423, kAFmtSS4, kBFmtSS4, kCFmtSS4, kDFmtSS4,
    // Performance and voices; 8454 to 8488: of all sources, then of A to D
    kCont1Lbl = 8428, kCont2Lbl, kCont3Lbl, kCont4Lbl, kCont5Lbl, kCont6Lbl, kCont7Lbl, kCont8Lbl,
    // The main filters keep their four settings together: kF1On 8445, Type, Ver and Fat, then
    // kF2On at 8449 in the same order. A setting of the second filter is that of the first plus 4.
    // The filters of the sources are ordered the other way round, by setting first.
    kXy1xLbl = 8436, kXy1yLbl, kXy2xLbl, kXy2yLbl, kPerNum, kPerCur, kPerOctav, kPerTime, kPerModWl, kF1On, kF1Type,
    kF1Ver = 8447, kF1Fat, kF2On, kF2Type, kF2Ver, kF2Fat, kPerSrcVc, kPlayMode,
    kS1PlayMd = 8455, kS2PlayMd, kS3PlayMd, kS4PlayMd,
    // In these families of five the member of all sources has a name without a number and stands
    // in a row of its own. It still must come right before the other four: kNmVoices + 3 is 8462,
    // kS3NmVoc.
    kNmVoices = 8459,
    kS1NmVoc = 8460, kS2NmVoc, kS3NmVoc, kS4NmVoc,
    kPriority = 8464,
    kS1Priori = 8465, kS2Priori, kS3Priori, kS4Priori,
    kPortMode = 8469,
    kS1PortMd = 8470, kS2PortMd, kS3PortMd, kS4PortMd,
    kPbUp = 8474,
    kS1PbUp = 8475, kS2PbUp, kS3PbUp, kS4PbUp,
    kPbDown = 8479,
    kS1PbDown = 8480, kS2PbDown, kS3PbDown, kS4PbDown,
    kPbDownLk = 8484,
    kS1PbDLk = 8485, kS2PbDLk, kS3PbDLk, kS4PbDLk,
    // These two interrupt the families of five: from here to kMorLinMd 8496, (id - 8454) % 5 no
    // longer tells the source.
    kTunFile = 8489, kMorAll,
    kS1MorOn = 8491, kS2MorOn, kS3MorOn, kS4MorOn,
    kMorLock = 8495, kMorLinMd,
    // Slots of the effect racks: QuasarSlotOn and QuasarSlotType
    kSlt1On = 8497, kSlt1Type, kSlt2On, kSlt2Type, kSlt3On, kSlt3Type, kSlt4On, kSlt4Type, kSlt5On, kSlt5Type, kSlt6On,
    // On and Type alternate, so the slots are 2 apart and the racks 32. Names without a last digit
    // belong to rack 0, those with 1 to 4 at the end to the other racks, and the spelling of Type
    // shrinks as the names grow. kSlt10Tp2 is slot 9 of rack 2: 8498 + (2 * 16 + 9) * 2 = 8580.
    kSlt6Type = 8508, kSlt7On, kSlt7Type, kSlt8On, kSlt8Type, kSlt9On, kSlt9Type, kSlt10On, kSlt10Typ, kSlt11On,
    kSlt11Typ = 8518, kSlt12On, kSlt12Typ, kSlt13On, kSlt13Typ, kSlt14On, kSlt14Typ, kSlt15On, kSlt15Typ, kSlt16On,
    kSlt16Typ = 8528, kSlt1On1, kSlt1Typ1, kSlt2On1, kSlt2Typ1, kSlt3On1, kSlt3Typ1, kSlt4On1, kSlt4Typ1, kSlt5On1,
    kSlt5Typ1 = 8538, kSlt6On1, kSlt6Typ1, kSlt7On1, kSlt7Typ1, kSlt8On1, kSlt8Typ1, kSlt9On1, kSlt9Typ1, kSlt10On1,
    kSlt10Tp1 = 8548, kSlt11On1, kSlt11Tp1, kSlt12On1, kSlt12Tp1, kSlt13On1, kSlt13Tp1, kSlt14On1, kSlt14Tp1, kSlt15On1,
    kSlt15Tp1 = 8558, kSlt16On1, kSlt16Tp1, kSlt1On2, kSlt1Typ2, kSlt2On2, kSlt2Typ2, kSlt3On2, kSlt3Typ2, kSlt4On2,
    kSlt4Typ2 = 8568, kSlt5On2, kSlt5Typ2, kSlt6On2, kSlt6Typ2, kSlt7On2, kSlt7Typ2, kSlt8On2, kSlt8Typ2, kSlt9On2,
    kSlt9Typ2 = 8578, kSlt10On2, kSlt10Tp2, kSlt11On2, kSlt11Tp2, kSlt12On2, kSlt12Tp2, kSlt13On2, kSlt13Tp2, kSlt14On2,
    kSlt14Tp2 = 8588, kSlt15On2, kSlt15Tp2, kSlt16On2, kSlt16Tp2, kSlt1On3, kSlt1Typ3, kSlt2On3, kSlt2Typ3, kSlt3On3,
    kSlt3Typ3 = 8598, kSlt4On3, kSlt4Typ3, kSlt5On3, kSlt5Typ3, kSlt6On3, kSlt6Typ3, kSlt7On3, kSlt7Typ3, kSlt8On3,
    kSlt8Typ3 = 8608, kSlt9On3, kSlt9Typ3, kSlt10On3, kSlt10Tp3, kSlt11On3, kSlt11Tp3, kSlt12On3, kSlt12Tp3, kSlt13On3,
    kSlt13Tp3 = 8618, kSlt14On3, kSlt14Tp3, kSlt15On3, kSlt15Tp3, kSlt16On3, kSlt16Tp3, kSlt1On4, kSlt1Typ4, kSlt2On4,
    kSlt2Typ4 = 8628, kSlt3On4, kSlt3Typ4, kSlt4On4, kSlt4Typ4, kSlt5On4, kSlt5Typ4, kSlt6On4, kSlt6Typ4, kSlt7On4,
    kSlt7Typ4 = 8638, kSlt8On4, kSlt8Typ4, kSlt9On4, kSlt9Typ4, kSlt10On4, kSlt10Tp4, kSlt11On4, kSlt11Tp4, kSlt12On4,
    kSlt12Tp4 = 8648, kSlt13On4, kSlt13Tp4, kSlt14On4, kSlt14Tp4, kSlt15On4, kSlt15Tp4, kSlt16On4, kSlt16Tp4,
    // Switches of old effects
    kDelSync = 8657, kDelSyn2, kDelF1On, kDelF1On2, kDelF2On, kDelF2On2, kDelF1Typ, kDelF1Ty2, kDelF2Typ, kDelF2Ty2,
    // Pairs again, as in the old effects above: kDelMono 8667 and its twin 8668. The last three,
    // kFilType, kComZest and kBEnhZest, have no twins.
    kDelMono = 8667, kDelMono2, kFilType, kComZest, kBEnhZest,
    // The current source: each stands for one of A to D
    kSCur = 8672, kSOn, kSFile, kSKeyTrk, kSMorph, kSStereo, kSLoop, kSFmtAOn, kSFmtSOn,
    kSFmtSS1 = 8681, kSFmtSS2, kSFmtSS3, kSFmtSS4,
    kSAdOn = 8685, kSAdMode, kSAdShpe, kSAdShMd, kSAdAmpS, kSAdPanS, kSAdPitS, kSAdE1On, kSAdE2On, kSAdE3On, kSAdEfT1,
    kSAdEfT2 = 8696, kSAdEfT3, kSVAOn, kSVAShpe, kSNsOn, kSNsShpe, kSSpOn, kSSpMode, kSSpKtrk, kSSpAmpS, kSSpE1On,
    kSSpE2On = 8707, kSSpE3On, kSSpEfT1, kSSpEfT2, kSSpEfT3, kSGrOn, kSGrMode, kSGrWind, kSGrSRev, kSFiOn, kSFiPar,
    // One source is left out of the count here, so the filters are 1 apart and the settings 3:
    // kSF2Type is 8721 + 1 = 8722. In the families of A to D these steps are 4 and 12.
    kSF1On = 8718, kSF2On, kSF3On, kSF1Type, kSF2Type, kSF3Type, kSF1Ver, kSF2Ver, kSF3Ver, kSF1Fat, kSF2Fat, kSF3Fat,
    kSAmp = 8730, kSPan, kSTunCrs, kSTunFin, kSPos, kSStrtch, kSFilMix, kSFmtASh, kSFmtASi, kSFmtASm, kSFmtSSh,
    kSFmtSSi = 8741, kSFmtSCe, kSFmtSSe, kSFmtAKT, kSFmtACe, kSAdVol, kSAdSym, kSAdPVar, kSAdNOsc, kSAdPtch, kSAdAmp,
    kSAdPan = 8752, kSAdDet,
    kSAdEP1 = 8754, kSAdEP2, kSAdEP3, kSAdEP4, kSAdEP5, kSAdEP6, kSAdEP7, kSAdEP8, kSAdEP9, kSAdEP10, kSAdEP11,
    kSAdEP12 = 8765,
    kSVAVol = 8766, kSVASym, kSVAPhas, kSVAUnis, kSVANOsc, kSVASync, kSNsVol, kSNsTun, kSNsLp, kSNsHp, kSSpVol, kSSpAmp,
    kSSpHp = 8778, kSSpLp,
    kSSpEP1 = 8780, kSSpEP2, kSSpEP3, kSSpEP4, kSSpEP5, kSSpEP6, kSSpEP7, kSSpEP8, kSSpEP9, kSSpEP10, kSSpEP11,
    kSSpEP12 = 8791,
    kSGrVol = 8792, kSGrSize, kSGrDens, kSGrRTim, kSGrRPan, kSGrTaps, kSGrSpac, kSGrStOf, kSSampVl, kSF1Cut, kSF1Res,
    // Cut, Res and Drv of a filter are neighbours here, so the filters are 3 apart: kSF3Res is
    // 8802 + 6 = 8808. In the families of A to D, Drv lies far from the other two.
    kSF1Drv = 8803, kSF2Cut, kSF2Res, kSF2Drv, kSF3Cut, kSF3Res, kSF3Drv, kSPCorAm, kSPCorSp, kSPCorOn, kSPCorMd,
    kSEfxRout = 8814, kSIntKSw, kSWait,
    // The current zone, group and start condition
    kZnNum = 8817, kZnCur, kZnFile, kZnKey, kZnLoKey, kZnHiKey, kZnLoVel, kZnHiVel, kZnFadeL, kZnFadeR, kZnFadeT,
    // Zones have no numbers of their own: these are shared by all, and kZnCur is part of the same
    // block. The block isn't complete, as more follow at kZnSmpOff 12210 and kZnFileSrc 12252.
    // Mind the order of kZnTunFin 8831 and kZnTunCrs 8832, which is the reverse of that in the
    // sources.
    kZnFadeB = 8828, kZnFadMod, kZnVolume, kZnTunFin, kZnTunCrs, kZnPan, kZnSeqPos, kZnSwLast, kZnTrig, kZnLoopMd,
    kZnPage = 8838, kZnGroup, kZnMaskOn, kZnLoopS, kZnLoopE, kZnLoopXE, kZnLoopXF, kZnWarpMk, kZnSlceMk, kZnLegSp,
    kGpNum = 8848, kGpName, kGpTrig, kGpFadTim, kGpPoly, kStNum, kStType, kStLgcOp, kStRRPos, kStKSFrom, kStKSTo,
    kStCtlID = 8859, kStCtlFrm, kStCtlTo,
    // The preset, and the modulation slots of the current target
    kAuthor = 8862, kName, kCSCur, kCSCurDep, kCSCurDp2, kCSLfoCur, kCSAhdCur, kCSArpCur, kCSSeqCur, kCSEfCur,
    // From kMr1On 8873 on, each slot has five numbers in the order On, Type, Id, ModMp, Depth.
    // QuasarModSlotParam relies on this order and step. The tenth slot drops a letter of the name
    // but keeps the rhythm: kM10Depth is 8877 + 9 * 5 = 8922.
    kModSmoth = 8872, kMr1On, kMr1Type, kMr1Id, kMr1ModMp, kMr1Depth, kMr2On, kMr2Type, kMr2Id, kMr2ModMp, kMr2Depth,
    kMr3On = 8883, kMr3Type, kMr3Id, kMr3ModMp, kMr3Depth, kMr4On, kMr4Type, kMr4Id, kMr4ModMp, kMr4Depth, kMr5On,
    kMr5Type = 8894, kMr5Id, kMr5ModMp, kMr5Depth, kMr6On, kMr6Type, kMr6Id, kMr6ModMp, kMr6Depth, kMr7On, kMr7Type,
    kMr7Id = 8905, kMr7ModMp, kMr7Depth, kMr8On, kMr8Type, kMr8Id, kMr8ModMp, kMr8Depth, kMr9On, kMr9Type, kMr9Id,
    kMr9ModMp = 8916, kMr9Depth, kM10On, kM10Type, kM10Id, kM10ModMp, kM10Depth,
    // Modulators: the current one, then all
    kLfoNum = 8923, kLfoCur, kLfoTrig, kLfoBiPol, kLfoShape, kLfoSync, kLfoRate, kLfoDelay, kLfoAttck, kLfoPhase,
    kLegLfoRG = 8933, kLegLfRGS,
    kLfo1Trig = 8935, kLfo2Trig, kLfo3Trig, kLfo4Trig, kLfo5Trig, kLfo6Trig, kLfo7Trig, kLfo8Trig, kLfo9Trig,
    kLfo10Trig = 8944, kLfo11Trig, kLfo12Trig, kLfo13Trig, kLfo14Trig, kLfo15Trig, kLfo16Trig,
    kLfo1BiPol = 8951, kLfo2BiPol, kLfo3BiPol, kLfo4BiPol, kLfo5BiPol, kLfo6BiPol, kLfo7BiPol, kLfo8BiPol, kLfo9BiPol,
    kLfo10BiPol = 8960, kLfo11BiPol, kLfo12BiPol, kLfo13BiPol, kLfo14BiPol, kLfo15BiPol, kLfo16BiPol,
    kLfo1Sync = 8967, kLfo2Sync, kLfo3Sync, kLfo4Sync, kLfo5Sync, kLfo6Sync, kLfo7Sync, kLfo8Sync, kLfo9Sync,
    kLfo10Sync = 8976, kLfo11Sync, kLfo12Sync, kLfo13Sync, kLfo14Sync, kLfo15Sync, kLfo16Sync,
    kLegLfo1RG = 8983, kLegLfo2RG, kLegLfo3RG, kLegLfo4RG, kLegLfo5RG, kLegLfo6RG, kLegLfo7RG, kLegLfo8RG, kLegLfo9RG,
    kLegLfo10RG = 8992, kLegLfo11RG, kLegLfo12RG, kLegLfo13RG, kLegLfo14RG, kLegLfo15RG, kLegLfo16RG,
    kLegLf1RGS = 8999, kLegLf2RGS, kLegLf3RGS, kLegLf4RGS, kLegLf5RGS, kLegLf6RGS, kLegLf7RGS, kLegLf8RGS, kLegLf9RGS,
    kLegLf10RGS = 9008, kLegLf11RGS, kLegLf12RGS, kLegLf13RGS, kLegLf14RGS, kLegLf15RGS, kLegLf16RGS,
    kAhdNum = 9015, kAhdCur, kAhdTrig, kAhdSync, kAhdAttck, kAhdHold, kAhdDecay, kAhdSustn, kAhdRelse, kAhdAttcS,
    kAhdDecaS = 9025, kAhdRelsS,
    kAhd1Trig = 9027, kAhd2Trig, kAhd3Trig, kAhd4Trig, kAhd5Trig, kAhd6Trig, kAhd7Trig, kAhd8Trig, kAhd9Trig,
    kAhd10Trig = 9036, kAhd11Trig, kAhd12Trig, kAhd13Trig, kAhd14Trig, kAhd15Trig, kAhd16Trig,
    kAhd1Sync = 9043, kAhd2Sync, kAhd3Sync, kAhd4Sync, kAhd5Sync, kAhd6Sync, kAhd7Sync, kAhd8Sync, kAhd9Sync,
    kAhd10Sync = 9052, kAhd11Sync, kAhd12Sync, kAhd13Sync, kAhd14Sync, kAhd15Sync, kAhd16Sync,
    kAhd1AttcS = 9059, kAhd2AttcS, kAhd3AttcS, kAhd4AttcS, kAhd5AttcS, kAhd6AttcS, kAhd7AttcS, kAhd8AttcS, kAhd9AttcS,
    kAhd10AttcS = 9068, kAhd11AttcS, kAhd12AttcS, kAhd13AttcS, kAhd14AttcS, kAhd15AttcS, kAhd16AttcS,
    kAhd1DecaS = 9075, kAhd2DecaS, kAhd3DecaS, kAhd4DecaS, kAhd5DecaS, kAhd6DecaS, kAhd7DecaS, kAhd8DecaS, kAhd9DecaS,
    kAhd10DecaS = 9084, kAhd11DecaS, kAhd12DecaS, kAhd13DecaS, kAhd14DecaS, kAhd15DecaS, kAhd16DecaS,
    kAhd1RelsS = 9091, kAhd2RelsS, kAhd3RelsS, kAhd4RelsS, kAhd5RelsS, kAhd6RelsS, kAhd7RelsS, kAhd8RelsS, kAhd9RelsS,
    kAhd10RelsS = 9100, kAhd11RelsS, kAhd12RelsS, kAhd13RelsS, kAhd14RelsS, kAhd15RelsS, kAhd16RelsS,
    kMsgNum = 9107, kMsgCur, kMsgTrig, kMsgMode, kMsgSync, kMsgSnap, kMsgLoop, kMsgLoopS, kMsgLoopE,
    kMsg1Trig = 9116, kMsg2Trig, kMsg3Trig, kMsg4Trig, kMsg5Trig, kMsg6Trig, kMsg7Trig, kMsg8Trig, kMsg9Trig,
    kMsg10Trig = 9125, kMsg11Trig, kMsg12Trig, kMsg13Trig, kMsg14Trig, kMsg15Trig, kMsg16Trig,
    kMsg1Mode = 9132, kMsg2Mode, kMsg3Mode, kMsg4Mode, kMsg5Mode, kMsg6Mode, kMsg7Mode, kMsg8Mode, kMsg9Mode,
    kMsg10Mode = 9141, kMsg11Mode, kMsg12Mode, kMsg13Mode, kMsg14Mode, kMsg15Mode, kMsg16Mode,
    kMsg1Sync = 9148, kMsg2Sync, kMsg3Sync, kMsg4Sync, kMsg5Sync, kMsg6Sync, kMsg7Sync, kMsg8Sync, kMsg9Sync,
    kMsg10Sync = 9157, kMsg11Sync, kMsg12Sync, kMsg13Sync, kMsg14Sync, kMsg15Sync, kMsg16Sync,
    kMsg1Snap = 9164, kMsg2Snap, kMsg3Snap, kMsg4Snap, kMsg5Snap, kMsg6Snap, kMsg7Snap, kMsg8Snap, kMsg9Snap,
    kMsg10Snap = 9173, kMsg11Snap, kMsg12Snap, kMsg13Snap, kMsg14Snap, kMsg15Snap, kMsg16Snap,
    kMsg1Loop = 9180, kMsg2Loop, kMsg3Loop, kMsg4Loop, kMsg5Loop, kMsg6Loop, kMsg7Loop, kMsg8Loop, kMsg9Loop,
    kMsg10Loop = 9189, kMsg11Loop, kMsg12Loop, kMsg13Loop, kMsg14Loop, kMsg15Loop, kMsg16Loop,
    kMsg1LoopS = 9196, kMsg2LoopS, kMsg3LoopS, kMsg4LoopS, kMsg5LoopS, kMsg6LoopS, kMsg7LoopS, kMsg8LoopS, kMsg9LoopS,
    kMsg10LoopS = 9205, kMsg11LoopS, kMsg12LoopS, kMsg13LoopS, kMsg14LoopS, kMsg15LoopS, kMsg16LoopS,
    kMsg1LoopE = 9212, kMsg2LoopE, kMsg3LoopE, kMsg4LoopE, kMsg5LoopE, kMsg6LoopE, kMsg7LoopE, kMsg8LoopE, kMsg9LoopE,
    kMsg10LoopE = 9221, kMsg11LoopE, kMsg12LoopE, kMsg13LoopE, kMsg14LoopE, kMsg15LoopE, kMsg16LoopE,
    kArpNum = 9228, kArpCur, kArpTrig, kArpQuant, kArpRate, kArpNStep, kArpShuff, kArpSustn, kArpSync, kArpSourc,
    kArpCycleReset = 9238,
    kSAArpTrig = 9239, kS1ArpTrig, kS2ArpTrig, kS3ArpTrig, kS4ArpTrig,
    kSAArpQuant = 9244, kS1ArpQuant, kS2ArpQuant, kS3ArpQuant, kS4ArpQuant,
    // A table of five arpeggiators by sixteen patterns in which the pattern runs fastest. Adding
    // an arpeggiator's number to the first member, as in the families around it, would therefore
    // pick another pattern of the same arpeggiator. QuasarArpSteps does it right. The 80 numbers
    // end at 9328.
    kSAArp1NStep = 9249, kSAArp2NStep, kSAArp3NStep, kSAArp4NStep, kSAArp5NStep, kSAArp6NStep, kSAArp7NStep,
    kSAArp8NStep = 9256, kSAArp9NStep, kSAArp10NStep, kSAArp11NStep, kSAArp12NStep, kSAArp13NStep, kSAArp14NStep,
    kSAArp15NStep = 9263, kSAArp16NStep, kS1Arp1NStep, kS1Arp2NStep, kS1Arp3NStep, kS1Arp4NStep, kS1Arp5NStep,
    kS1Arp6NStep = 9270, kS1Arp7NStep, kS1Arp8NStep, kS1Arp9NStep, kS1Arp10NStep, kS1Arp11NStep, kS1Arp12NStep,
    kS1Arp13NStep = 9277, kS1Arp14NStep, kS1Arp15NStep, kS1Arp16NStep, kS2Arp1NStep, kS2Arp2NStep, kS2Arp3NStep,
    kS2Arp4NStep = 9284, kS2Arp5NStep, kS2Arp6NStep, kS2Arp7NStep, kS2Arp8NStep, kS2Arp9NStep, kS2Arp10NStep,
    kS2Arp11NStep = 9291, kS2Arp12NStep, kS2Arp13NStep, kS2Arp14NStep, kS2Arp15NStep, kS2Arp16NStep, kS3Arp1NStep,
    kS3Arp2NStep = 9298, kS3Arp3NStep, kS3Arp4NStep, kS3Arp5NStep, kS3Arp6NStep, kS3Arp7NStep, kS3Arp8NStep,
    kS3Arp9NStep = 9305, kS3Arp10NStep, kS3Arp11NStep, kS3Arp12NStep, kS3Arp13NStep, kS3Arp14NStep, kS3Arp15NStep,
    kS3Arp16NStep = 9312, kS4Arp1NStep, kS4Arp2NStep, kS4Arp3NStep, kS4Arp4NStep, kS4Arp5NStep, kS4Arp6NStep,
    kS4Arp7NStep = 9319, kS4Arp8NStep, kS4Arp9NStep, kS4Arp10NStep, kS4Arp11NStep, kS4Arp12NStep, kS4Arp13NStep,
    kS4Arp14NStep = 9326, kS4Arp15NStep, kS4Arp16NStep,
    kSAArpSync = 9329, kS1ArpSync, kS2ArpSync, kS3ArpSync, kS4ArpSync,
    kSAArpCycleReset = 9334, kS1ArpCycleReset, kS2ArpCycleReset, kS3ArpCycleReset, kS4ArpCycleReset,
    kSeqNum = 9339, kSeqCur, kSeqTrig, kSeqQuant, kSeqDur, kSeqNStep, kSeqShuff, kSeqAttck, kSeqSustn, kSeqRelse,
    kSeq1Trig = 9349, kSeq2Trig, kSeq3Trig, kSeq4Trig, kSeq5Trig, kSeq6Trig, kSeq7Trig, kSeq8Trig, kSeq9Trig,
    kSeq10Trig = 9358, kSeq11Trig, kSeq12Trig, kSeq13Trig, kSeq14Trig, kSeq15Trig, kSeq16Trig,
    kSeq1Quant = 9365, kSeq2Quant, kSeq3Quant, kSeq4Quant, kSeq5Quant, kSeq6Quant, kSeq7Quant, kSeq8Quant, kSeq9Quant,
    kSeq10Quant = 9374, kSeq11Quant, kSeq12Quant, kSeq13Quant, kSeq14Quant, kSeq15Quant, kSeq16Quant,
    kSeq1Dur = 9381, kSeq2Dur, kSeq3Dur, kSeq4Dur, kSeq5Dur, kSeq6Dur, kSeq7Dur, kSeq8Dur, kSeq9Dur, kSeq10Dur,
    kSeq11Dur = 9391, kSeq12Dur, kSeq13Dur, kSeq14Dur, kSeq15Dur, kSeq16Dur,
    kSeq1NStep = 9397, kSeq2NStep, kSeq3NStep, kSeq4NStep, kSeq5NStep, kSeq6NStep, kSeq7NStep, kSeq8NStep, kSeq9NStep,
    kSeq10NStep = 9406, kSeq11NStep, kSeq12NStep, kSeq13NStep, kSeq14NStep, kSeq15NStep, kSeq16NStep,
    kEfNum = 9413, kEfCur, kEfType, kEfSrc, kEfGain, kEfAttck, kEfRelse,
    // Only Type and Src have their families here. kEfGain, kEfAttck and kEfRelse stand for members
    // of those at 3473, 3489 and 3505.
    kEf1Type = 9420, kEf2Type, kEf3Type, kEf4Type, kEf5Type, kEf6Type, kEf7Type, kEf8Type, kEf9Type, kEf10Type,
    kEf11Type = 9430, kEf12Type, kEf13Type, kEf14Type, kEf15Type, kEf16Type,
    kEf1Src = 9436, kEf2Src, kEf3Src, kEf4Src, kEf5Src, kEf6Src, kEf7Src, kEf8Src, kEf9Src, kEf10Src, kEf11Src,
    kEf12Src = 9447, kEf13Src, kEf14Src, kEf15Src, kEf16Src,
    kMmpNum = 9452, kMmpCur, kMmpSnapX, kMmpSnapY, kMmpMode,
    // There are 32 of these, not 16, and X and Y are families of their own instead of neighbours.
    // The Y that belongs to an X is 32 higher: kMmp18SnapX is 9457 + 17 = 9474 and kMmp18SnapY is
    // 9506. The Mode is another 32 higher.
    kMmp1SnapX = 9457, kMmp2SnapX, kMmp3SnapX, kMmp4SnapX, kMmp5SnapX, kMmp6SnapX, kMmp7SnapX, kMmp8SnapX, kMmp9SnapX,
    kMmp10SnapX = 9466, kMmp11SnapX, kMmp12SnapX, kMmp13SnapX, kMmp14SnapX, kMmp15SnapX, kMmp16SnapX, kMmp17SnapX,
    kMmp18SnapX = 9474, kMmp19SnapX, kMmp20SnapX, kMmp21SnapX, kMmp22SnapX, kMmp23SnapX, kMmp24SnapX, kMmp25SnapX,
    kMmp26SnapX = 9482, kMmp27SnapX, kMmp28SnapX, kMmp29SnapX, kMmp30SnapX, kMmp31SnapX, kMmp32SnapX,
    kMmp1SnapY = 9489, kMmp2SnapY, kMmp3SnapY, kMmp4SnapY, kMmp5SnapY, kMmp6SnapY, kMmp7SnapY, kMmp8SnapY, kMmp9SnapY,
    kMmp10SnapY = 9498, kMmp11SnapY, kMmp12SnapY, kMmp13SnapY, kMmp14SnapY, kMmp15SnapY, kMmp16SnapY, kMmp17SnapY,
    kMmp18SnapY = 9506, kMmp19SnapY, kMmp20SnapY, kMmp21SnapY, kMmp22SnapY, kMmp23SnapY, kMmp24SnapY, kMmp25SnapY,
    kMmp26SnapY = 9514, kMmp27SnapY, kMmp28SnapY, kMmp29SnapY, kMmp30SnapY, kMmp31SnapY, kMmp32SnapY,
    kMmp1Mode = 9521, kMmp2Mode, kMmp3Mode, kMmp4Mode, kMmp5Mode, kMmp6Mode, kMmp7Mode, kMmp8Mode, kMmp9Mode,
    kMmp10Mode = 9530, kMmp11Mode, kMmp12Mode, kMmp13Mode, kMmp14Mode, kMmp15Mode, kMmp16Mode, kMmp17Mode, kMmp18Mode,
    kMmp19Mode = 9539, kMmp20Mode, kMmp21Mode, kMmp22Mode, kMmp23Mode, kMmp24Mode, kMmp25Mode, kMmp26Mode, kMmp27Mode,
    kMmp28Mode = 9548, kMmp29Mode, kMmp30Mode, kMmp31Mode, kMmp32Mode,
    // XY modulator, import, metadata and how older versions behaved
    kMxyTrig = 9553, kMxyCurX, kMxyCurY, kMxyCurEn, kMxySync, kMxyLoop, kMxyMode, kMxyLoopS, kMxyLoopE, kImpMode,
    kImpModeF = 9563, kImpKey, kImpRange, kImpTFAcc, kImpDetal, kDataLoc, kProduct, kLegMorph, kPerVol, kPrsetLoc,
    kEPXfade = 9573, kLegSpGai, kLegBtRed, kLegComp, kLegPorta, kLegClip, kLegSpVol, kLegArpSu, kLegAdGai, kLegSpEng,
    kLegEfAmp = 9583, kPresetId, kAttribs, kTags, kComments, kStars, kSrchAttr, kSrchText, kNmViKra3, kNmViKra4,
    kNmViVel1 = 9593, kNmViVel2, kLegSVFCu, kLegMgGai,
    kLbl1Ato = 9597, kLbl2Ato, kLbl3Ato, kLbl4Ato, kLbl5Ato, kLbl6Ato, kLbl7Ato, kLbl8Ato, kLbl9Ato, kLbl10Ato,
    kLbl11Ato = 9607, kLbl12Ato,
    kUserData = 9609, kLegLogN, kLegXfad, kLegGrFB, kPrstSrt, kSrchCols,
    kPad1Lbl = 9615, kPad2Lbl, kPad3Lbl, kPad4Lbl, kPad5Lbl, kPad6Lbl, kPad7Lbl, kPad8Lbl,
    // The last number before the settings of the effect racks, which start at 9624 and end at
    // 12183. A plain parameter can't be added here; the list goes on behind the racks, at 12184.
    kLegPchMr = 9623,
    // Settings that came later
    kSAEfxRot = 12184, kSBEfxRot, kSCEfxRot, kSDEfxRot,
    // Mind the prefix in the row above: SA to SD are four equal members there, while in the
    // arpeggiator families SA comes before the four numbered ones. An offset of 1 gives kSBEfxRot
    // there, but kS1ArpRat from kSAArpRat.
    kF1EfxRot = 12188, kF2EfxRot,
    kPAhdLbl1 = 12190, kPAhdLbl2, kPAhdLbl3, kPAhdLbl4,
    // These locks run parallel to kContrl1 to kXyPad2y, and the labels from kCont1Lbl to kXy2yLbl
    // do so too. One offset from 0 to 11 picks the matching member of all three: 8 gives kXyPad1x
    // 9, kXy1xLbl 8436 and kXy1xLock 12202.
    kCtl1Lock = 12194, kCtl2Lock, kCtl3Lock, kCtl4Lock, kCtl5Lock, kCtl6Lock, kCtl7Lock, kCtl8Lock,
    kXy1xLock = 12202, kXy1yLock, kXy2xLock, kXy2yLock, kAtkLock, kDcyLock, kSusLock, kRelLock, kZnSmpOff, kZnSmpEnd,
    kLegArpKl = 12212, kLegV1Arp, kQuality, kRemxRate, kModWheel, kLegModWl, kLegAdOpt, kSnapUpd, kBrowse1, kBrowse2,
    kGuiMode = 12222, kIsArpeggiated, kRemixCellNames, kRmOctKey, kMidiMonoMode, kMidiMonoPitchbendRange, kMIDICtrlA,
    kMIDICtrlB = 12229, kMIDICtrlC, kMIDICtrlD, kMorAutoGain, kMorTimeAlign,
    kS1LegacySpectralNoiseGain = 12234, kS2LegacySpectralNoiseGain, kS3LegacySpectralNoiseGain,
    kS4LegacySpectralNoiseGain = 12237,
    kLegMorphLinXF = 12238, kPresetMilestone, kIsLayered, kMaxPartials, kZPMAudioDataLimitMB, kOutputLimiterOn,
    kMobixMaxVoices = 12244, kMobixStereoVoices, kMobixFilterOversampling, kMobixAcousticReverbMaxQuality,
    kMobixGranularMaxDensity = 12248, kMobixGranularMaxTaps, kMobixPhaserMaxPoles, kMobixThreeQuarterSR, kZnFileSrc,
    kZnPitchLk = 12253, kZnReverse, kZnPitched, kSEnd, kSSTempo,
    kASSTempo = 12258, kBSSTempo, kCSSTempo, kDSSTempo,
    kAdPhLk = 12262,
    kAAdPhLk = 12263, kBAdPhLk, kCAdPhLk, kDAdPhLk,
    kTransformPadHeight = 12267, kATransformPadResizable, kVAWideUnison,
    kAVAWideUnison = 12270, kBVAWideUnison, kCVAWideUnison, kDVAWideUnison,
    kFilterFreqNoteMode = 12274, kEffectRack, kArpStepViewMode, kPresetFile,
    kS1SourceFile = 12278, kS2SourceFile, kS3SourceFile, kS4SourceFile,
    // Three blocks of eight with the same order inside: Factory from 12282, User from 12290, and
    // those without an ending from 12298. Adding 8 or 16 leads to the same entry of another block:
    // kModSeqFileFactory 12286, kModSeqFileUser 12294, kModSeqFile 12302.
    kEffectFileFactory = 12282, kModLfoFileFactory, kModAhdFileFactory, kModMsgFileFactory, kModSeqFileFactory,
    kModEfFileFactory = 12287, kModMmpFileFactory, kModArpFileFactory, kEffectFileUser, kModLfoFileUser,
    kModAhdFileUser = 12292, kModMsgFileUser, kModSeqFileUser, kModEfFileUser, kModMmpFileUser, kModArpFileUser,
    kEffectFile = 12298, kModLfoFile, kModAhdFile, kModMsgFile, kModSeqFile, kModEfFile, kModMmpFile, kModArpFile,
    kSimplePolyphony = 12306, kSimpleArpTrig, kSSolo,
    kS1Solo = 12309, kS2Solo, kS3Solo, kS4Solo,
    // The last member of kPlainParams. Numbers from 12314 on belong to no range until that
    // constant names a new last member.
    kMIDICtrlBipolar = 12313,
    // Sample instrument
    kQAS1SynthModeParam1 = 15359, kQAS2SynthModeParam1, kQAS3SynthModeParam1, kQAS4SynthModeParam1,
    // Four parameters of four sources, with the source running fastest: the second one of source C
    // is 15359 + 4 + 2 = 15365. These sixteen make up kSynthModeParams; the modes that follow at
    // 15615 belong to the next range.
    kQAS1SynthModeParam2 = 15363, kQAS2SynthModeParam2, kQAS3SynthModeParam2, kQAS4SynthModeParam2,
    kQAS1SynthModeParam3 = 15367, kQAS2SynthModeParam3, kQAS3SynthModeParam3, kQAS4SynthModeParam3,
    kQAS1SynthModeParam4 = 15371, kQAS2SynthModeParam4, kQAS3SynthModeParam4, kQAS4SynthModeParam4,
    kQAS1SynthMode = 15615, kQAS2SynthMode, kQAS3SynthMode, kQAS4SynthMode,
    kQAS1SynthModeAdd = 15619, kQAS2SynthModeAdd, kQAS3SynthModeAdd, kQAS4SynthModeAdd,
    kQAS1SynthModeSpec = 15623, kQAS2SynthModeSpec, kQAS3SynthModeSpec, kQAS4SynthModeSpec,
    kQAS1SynthModeGran = 15627, kQAS2SynthModeGran, kQAS3SynthModeGran, kQAS4SynthModeGran,
    kQAPlayMode = 15631, kQAHorizontalSnap,
    kQAModSource1 = 15633, kQAModSource2, kQAModSource3, kQAModSource4,
    kQAFilterGlobalMode = 15637,
    kQAS1FilterType = 15638, kQAS2FilterType, kQAS3FilterType, kQAS4FilterType,
    kQAFilterType = 15642, kQARecordEnable, kQASelectedParamID, kQARecordingPresent, kQARecordTrigger, kQARecordMode,
    kQALoopSmooth = 15648, kQAAllSources, kQARecordLoopStart, kQARecordLoopEnd, kQARecordDepthX, kQARecordDepthY,
    kQAPreview = 15654, kQARecordDuration, kQASamplePreviewRootKey, kQARootKey, kQAPitchLock,
    kQAS1Edit = 15659, kQAS2Edit, kQAS3Edit, kQAS4Edit,
    kQASampleLock = 15663, kQASampleReverse, kQASplitSize, kQASplitResizable,
    kQAS1LoopEnd = 15667, kQAS2LoopEnd, kQAS3LoopEnd, kQAS4LoopEnd,
    kQAShowMixer = 15671, kQAShowModMatrix, kQACurrentTarget, kQASampleCommands, kQASelectSource,
    kQAS1SpeedSync = 15676, kQAS2SpeedSync, kQAS3SpeedSync, kQAS4SpeedSync,
    kQAS1LoopSpeedSync = 15680, kQAS2LoopSpeedSync, kQAS3LoopSpeedSync, kQAS4LoopSpeedSync,
    // kQAZoomSampleEnd, 15688, closes kSampleInstrumentParams, so an addition behind it must also
    // move the end of that range.
    kQAViewMode = 15684, kQACurrentSample, kQAShowZoom, kQAZoomSampleStart, kQAZoomSampleEnd,
    // State of the editor
    kGuiPageCur = 17454, kGuiSourceEditMode, kGuiModCur, kGuiPerfCur, kGuiSourceCur, kGuiSourceType, kGuiZoneName,
    kGuiParamDisplay = 17461, kGuiVersionDisplay, kGuiNameDisplay, kGuiGuiMode, kGuiCurrPreset, kGuiRandomPreset,
    kGuiRandomAmount = 17467, kGuiMainSourceFile, kGuiMainSourceEnvelopeEditor, kGuiAdditiveFile, kGuiAdditiveSync,
    kGuiAdditivePage = 17472, kGuiAdditiveIntervals, kGuiAdditiveSelect, kGuiAdditivePartialFile,
    kGuiAdditivePartialClear = 17476, kGuiAdditivePartialSnap, kGuiAdditiveBreakpoint, kGuiAdditiveEnvelopeEditor,
    kGuiAdditiveHarmonicEditor = 17480, kGuiAdditiveOverallMode, kGuiAdditiveBrightnessMode, kGuiAdditivePalette,
    kGuiSpectralEditMode = 17484, kGuiSpectralBrushShape, kGuiSpectralBrushSize, kGuiSpectralBrushColor,
    kGuiSpectralFile = 17488, kGuiSpectralEditor, kGuiSpectralDrawMode, kGuiSpectralStereoMode, kGuiSpectralUndo,
    kGuiSpectralClear = 17493, kGuiSpectralMaskMode, kGuiSourceOn, kGuiSourceSolo, kGuiSourcePageSolo, kGuiSourceEdit,
    kGuiSourceEditing = 17499, kGuiSAdOn, kGuiSSpOn, kGuiSourceFileMenu, kGuiSourceMenu, kGuiZnName,
    kGuiS1ZnName = 17505, kGuiS2ZnName, kGuiS3ZnName, kGuiS4ZnName,
    kGuiSGrOn = 17509, kGuiSGrMode, kGuiSGrSize, kGuiSGrDens, kGuiSGrWind, kGuiSGrRTim, kGuiSGrRPan, kGuiZoneMenu,
    kGuiZoneAdd = 17517, kGuiZoneDel, kGuiEnvFile, kGuiEffectFile, kGuiMainFile, kGuiModLfoFile, kGuiModAhdFile,
    kGuiModMsgFile = 17524, kGuiModSeqFile, kGuiModEfFile, kGuiModMxyFile, kGuiMmpFile, kGuiArpFile,
    kGuiMod1Menu = 17530, kGuiMod2Menu, kGuiMod3Menu, kGuiMod4Menu, kGuiMod5Menu, kGuiMod6Menu, kGuiMod7Menu,
    kGuiMod8Menu = 17537, kGuiMod9Menu, kGuiMod10Menu,
    kGuiCurrentModTarget = 17540, kGuiModTarget, kGuiModBack, kGuiMod15, kGuiMod610, kGuiImportAnalyze,
    kGuiImportCancel = 17546, kGuiImportBrowserFile, kGuiImportSearchList, kGuiImportBrowser, kGuiImportDropzone,
    kGuiImportPathNavigator = 17551, kGuiImportLocations, kGuiImportParentFolder, kGuiImportSearchField,
    kGuiImportSearchButton = 17555, kGuiImportSearchCancelButton, kGuiImportPreview, kGuiImportKeyswitch,
    kGuiImportMaxVelocities = 17559, kGuiImportMaxRoundRobins, kGuiImportSfzFileSize, kGuiImportMapping,
    kGuiImportMaxSize = 17563, kGuiImportClose, kGuiImportNumDropFiles, kGuiMorphMode, kGuiMorphType, kGuiArpType,
    kGuiArpMode = 17569, kGuiArpLatch, kGuiArpKeyVel, kGuiArpSplit, kGuiArpTCrs, kGuiArpOct, kGuiArpAmp, kGuiArpPan,
    kGuiArpStepSequencer = 17577, kGuiArpEditMode, kGuiSeqDur, kGuiSeqNStep, kGuiSeqShuff, kGuiSeqSustn, kGuiSeqTrig,
    kGuiSeqQuant = 17584, kGuiSeqFile, kGuiSeqCur, kGuiSeqEditMode, kGuiPresetSelect, kGuiPresetReset, kGuiPresetSave,
    kGuiPresetSaveAs = 17591, kGuiPresetLoad, kGuiMissingFilename, kGuiMissingFolder, kGuiMissingFile, kGuiMissingSkip,
    kGuiEffectsRackMain = 17597,
    // The main rack's member has a name of its own and the number just before, so
    // kGuiEffectsRackMain + iRack works for racks 0 to 4, and so does kGuiEffectsSlotsMain +
    // iRack.
    kGuiEffectsRack1 = 17598, kGuiEffectsRack2, kGuiEffectsRack3, kGuiEffectsRack4,
    kGuiEffectsSlotsMain = 17602,
    kGuiEffectsSlots1 = 17603, kGuiEffectsSlots2, kGuiEffectsSlots3, kGuiEffectsSlots4,
    kGuiMsegEditor = 17607, kGuiAhdEditor, kGuiPerformSquare1, kGuiPerformSquare2, kGuiStepSequencer, kGuiModMapEditor,
    kGuiXYMsegSquare = 17613, kGuiXYMsegEnvEditor, kGuiPerfSquare, kGuiPerformFile, kGuiReverbFile,
    // From kGuiReverbFile 17617 to kGuiVCompFile 18497 the names are 80 apart, which is as many as
    // five racks of sixteen have slots. The 79 numbers after each have no names, yet kEditorParams
    // includes them. So kGuiDelayFile + 1 is not kGuiModFXFile, and these names don't form a
    // family with step 1.
    kGuiDelayFile = 17697, kGuiModFXFile = 17777, kGuiKestrelverbFile = 17857, kGuiConvRevWaveform = 17937,
    kGuiConvRevFileMenu = 18017, kGuiConvRevIRFileMenu = 18097, kGuiConvRevMsegEditor = 18177,
    kGuiWaveshaperMsegEditor = 18257, kGuiWaveshaperFile = 18337, kGuiPhaserFile = 18417, kGuiVCompFile = 18497,
    // These ten are 1 apart, unlike the slots' parameters, so they need kMr1Edit + iSlot.
    // QuasarModSlotParam would be wrong for them: for slot 3 it would give 18592, kGuiBrowserTag2,
    // instead of kMr4Edit, 18580.
    kMr1Edit = 18577, kMr2Edit, kMr3Edit, kMr4Edit, kMr5Edit, kMr6Edit, kMr7Edit, kMr8Edit, kMr9Edit, kMr10Edit,
    kGuiSpectralScale = 18587, kGuiSpectralPalette, kGuiBrowserCategory, kGuiBrowserSubCategory,
    kGuiBrowserTag1 = 18591, kGuiBrowserTag2, kGuiBrowserTag3, kGuiBrowserTag4,
    kGuiBrowserPresetList = 18595,
    kGuiBrowserTag1Select = 18596, kGuiBrowserTag2Select, kGuiBrowserTag3Select, kGuiBrowserTag4Select,
    kGuiBrowserSearchField = 18600, kGuiBrowserCancelButton, kGuiBrowserSearchButton, kGuiBrowserTags,
    kGuiBrowserComments = 18604, kGuiBrowserLibrary, kGuiBrowserEdit, kGuiBrowserImage, kGuiBrowserPreset,
    kGuiBrowserRating = 18609, kGuiBrowserNumPresets, kGuiBrowserTagsMenu, kGuiBrowserPresetListDropDown,
    kGuiImportRefresh = 18613, kGuiEffectRackShown, kGuiArpEditShown, kGuiMainSourceKeymapEditor, kGuiGroupAdd,
    kGuiGroupList = 18618, kGuiSourceGroupPanel,
    // 80 members whose names count from 1: number n is at 18620 + n - 1, so the last is 18699 and
    // kGuiZoneCur follows directly.
    kGuiGroupStarts001 = 18620, kGuiGroupStarts002, kGuiGroupStarts003, kGuiGroupStarts004, kGuiGroupStarts005,
    kGuiGroupStarts006 = 18625, kGuiGroupStarts007, kGuiGroupStarts008, kGuiGroupStarts009, kGuiGroupStarts010,
    kGuiGroupStarts011 = 18630, kGuiGroupStarts012, kGuiGroupStarts013, kGuiGroupStarts014, kGuiGroupStarts015,
    kGuiGroupStarts016 = 18635, kGuiGroupStarts017, kGuiGroupStarts018, kGuiGroupStarts019, kGuiGroupStarts020,
    kGuiGroupStarts021 = 18640, kGuiGroupStarts022, kGuiGroupStarts023, kGuiGroupStarts024, kGuiGroupStarts025,
    kGuiGroupStarts026 = 18645, kGuiGroupStarts027, kGuiGroupStarts028, kGuiGroupStarts029, kGuiGroupStarts030,
    kGuiGroupStarts031 = 18650, kGuiGroupStarts032, kGuiGroupStarts033, kGuiGroupStarts034, kGuiGroupStarts035,
    kGuiGroupStarts036 = 18655, kGuiGroupStarts037, kGuiGroupStarts038, kGuiGroupStarts039, kGuiGroupStarts040,
    kGuiGroupStarts041 = 18660, kGuiGroupStarts042, kGuiGroupStarts043, kGuiGroupStarts044, kGuiGroupStarts045,
    kGuiGroupStarts046 = 18665, kGuiGroupStarts047, kGuiGroupStarts048, kGuiGroupStarts049, kGuiGroupStarts050,
    kGuiGroupStarts051 = 18670, kGuiGroupStarts052, kGuiGroupStarts053, kGuiGroupStarts054, kGuiGroupStarts055,
    kGuiGroupStarts056 = 18675, kGuiGroupStarts057, kGuiGroupStarts058, kGuiGroupStarts059, kGuiGroupStarts060,
    kGuiGroupStarts061 = 18680, kGuiGroupStarts062, kGuiGroupStarts063, kGuiGroupStarts064, kGuiGroupStarts065,
    kGuiGroupStarts066 = 18685, kGuiGroupStarts067, kGuiGroupStarts068, kGuiGroupStarts069, kGuiGroupStarts070,
    kGuiGroupStarts071 = 18690, kGuiGroupStarts072, kGuiGroupStarts073, kGuiGroupStarts074, kGuiGroupStarts075,
    kGuiGroupStarts076 = 18695, kGuiGroupStarts077, kGuiGroupStarts078, kGuiGroupStarts079, kGuiGroupStarts080,
    kGuiZoneCur = 18700, kGuiZoneSelectMIDI, kGuiZoneRootLearn, kGuiMainSourcePlayback, kGuiMainSourceShowMarkers,
    kGuiMainSourceExternalEdit = 18705, kGuiGroupName, kGuiGroupTrig, kGuiGroupFade, kGuiGroupPoly, kGuiMorphSquare,
    kGuiMorphElementsMode = 18711, kGuiRealTimeViewer, kGuiEnvWaveformViewer, kGuiGranWaveformViewer,
    kGuiSampWaveformViewer = 18715, kGuiVAWaveformViewer, kGuiLfoWaveformViewer, kGuiEnvFollowRealTimeViewer,
    kGuiEnvFollowLegacy = 18719, kGuiFilterNum, kGuiArpStepViewMode, kGuiSampOn, kGuiMorAdditiveMarker,
    kGuiMorSpectralMarker = 18724, kGuiMorPitchMarker, kGuiMorFormantMarker, kGuiMorEnvelopeMarker, kGuiCancelImport,
    kGuiPrefDefaultMode = 18729, kGuiPrefSkin, kGuiPrefRemixOct, kGuiPrefImportClick, kGuiPrefMobixRemote,
    kGuiPrefExtEditor = 18734, kGuiPrefExtEditorBrowse, kGuiPrefKnob, kGuiPrefSetPresetDefault, kGuiPrefScanPresets,
    kGuiPrefSFZMaxSize = 18739, kGuiPrefSFZC4Note, kGuiPrefHostChunkSize, kGuiPrefStartupName, kGuiPrefUserDetails,
    kGuiPrefPresetDetails = 18744, kGuiPrefClose, kGuiUserTagText, kGuiUserTagCancel, kGuiUserTagOK, kGuiCurModTargets,
    kGuiBrowserCloseButton = 18750, kGuiParamEntry,
};

// An effect's parameters: their places among the 32 of each sort (modulated or not) that a slot of a rack has
enum QuasarEffectPlace : int {
    // Parameters that can be modulated: QuasarEffectParam
    kFxAmpAmp = 0,
    // Each effect starts again at 0, so a place means nothing without the type of effect in the
    // slot: 1 is kFxComRelse in one and kFxCoPRelse in another. When the type of a slot changes,
    // the same parameter numbers take on another meaning.
    kFxComAmnt = 0, kFxComRelse,
    kFxCoPAttck = 0, kFxCoPRelse, kFxCoPThrsh, kFxCoPRatio, kFxCoPIGain, kFxCoPOGain,
    // The order is a new one and not that of the old parameters with similar names: kFxDelMix is
    // 4, while kDelMix comes after the filters. In slot 2 of rack 1 it has the number 671 + (16 +
    // 2) * 32 + 4 = 1251.
    kFxDelLRate = 0, kFxDelRRate, kFxDelLOff, kFxDelROff, kFxDelMix, kFxDelFback, kFxDelFbaR, kFxDelCross, kFxDelF1Cut,
    kFxDelF2Cut, kFxDelF1Res, kFxDelF2Res, kFxDelIPan,
    kFxDisCrush = 0, kFxDisMech, kFxDisTube, kFxDisXcita, kFxDisPGain, kFxDsPrGain,
    kFxBEnhAmnt = 0, kFxBEnhTune,
    kFxEq3LoGai = 0, kFxEq3MiGai, kFxEq3HiGai, kFxEq3LoFrq, kFxEq3MiFrq, kFxEq3HiFrq, kFxEq3LoBw, kFxEq3MiBw,
    kFxEq3HiBw,
    kFxBpfLoCut = 0, kFxBpfHiCut, kFxBpfLoRes, kFxBpfHiRes,
    kFxBpfBRMix = 0,
    kFxFilCut = 0, kFxFilRes, kFxFilDrive, kFxFilMix,
    kFxModDelay = 0, kFxModDepth, kFxModRate, kFxModFback, kFxModMix, kFxModSte,
    kFxPanPan = 0,
    kFxPhaRate = 0, kFxPhaDepth, kFxPhaFreq, kFxPhaFeedb, kFxPhaSpred, kFxPhaMix, kFxPhaPoles,
    // The longest list: its 17 places, 0 to 16, leave room below the limit of 32. A place of 32 or
    // more would be a parameter of the next slot.
    kFxAcoHold = 0, kFxAcoPreDe, kFxAcoWidth, kFxAcoGtAm, kFxAcoGtAt, kFxAcoGtRel, kFxAcoTime, kFxAcoDiffu,
    kFxAcoEqLoF, kFxAcoEqLoG, kFxAcoEqHiF, kFxAcoEqHiG, kFxAcoMix, kFxAcoDmpLF, kFxAcoDmpLA, kFxAcoDmpHF, kFxAcoDmpHA,
    kFxRevSize = 0, kFxRevMix, kFxRevDamp, kFxRevDelay, kFxRevLoCut, kFxRevHiCut,
    kFxCRWet = 0, kFxCRFlt1Ct, kFxCRFlt1Rs, kFxCRFlt2Ct, kFxCRFlt2Rs, kFxCRSpread, kFxCRDry,
    kFxWSMix = 0, kFxWSPrGain, kFxWSPrFreq, kFxWSPoGain, kFxWSPoFreq,
    // Settings, which can't be modulated: QuasarEffectSetting
    kFxComZest = 0,
    // Settings count from 0 as well, so place 0 exists twice in a slot. What tells the two apart
    // is the function used: for slot 0 of rack 0, QuasarEffectParam gives 671 and
    // QuasarEffectSetting 9624. The compiler can't notice a mix-up, as both sorts are in one enum.
    kFxCoPBasMd = 0,
    kFxDelSync = 0, kFxDelF1On, kFxDelF2On, kFxDelF1Typ, kFxDelF2Typ, kFxDelMono, kFxDelF1Ver, kFxDelF2Ver,
    kFxDelF1Fat, kFxDelF2Fat,
    kFxBEnhZest = 0,
    kFxFilType = 0, kFxFilVer, kFxFilFat,
    kFxPhaSync = 0,
    kFxAcoQual = 0, kFxAcoVar, kFxAcoSize,
    kFxCRFlt1Tp = 0, kFxCRFlt2Tp, kFxCRStart, kFxCRPreDly, kFxCREnd, kFxCRStrtch, kFxCRRevrse, kFxCRFlt1En,
    kFxCRFlt2En, kFxCREnvEn, kFxCRSync, kFxCRF1Ver, kFxCRF2Ver,
    kFxWSPrRoll = 0, kFxWSPoRoll, kFxWsBipolr,
};
// clang-format on

// The ranges of numbers that are in use
struct TQuasarParamRange
{
    // Both ends belong to the range.
    int m_iFirst, m_iLast;
    // Takes a long, so that where long is wider than int, a large number is compared as it is and
    // not cut down first.
    constexpr bool Has(long id) const { return id >= m_iFirst && id <= m_iLast; }
    constexpr int Count() const { return m_iLast - m_iFirst + 1; }
};
// Has no gaps: 1 to 3524, with the modulated parameters of the effect racks at 671 to 3230 in the
// middle.
constexpr TQuasarParamRange kModulatedParams{ kContrl1, kDEnd }; // hosts record these
// 8192 to 12313, with the settings of the effect racks at 9624 to 12183 in between.
constexpr TQuasarParamRange kPlainParams{ kAOn, kMIDICtrlBipolar };
constexpr TQuasarParamRange kSynthModeParams{ kQAS1SynthModeParam1, kQAS4SynthModeParam4 }; // recorded, too
constexpr TQuasarParamRange kSampleInstrumentParams{ kQAS1SynthMode, kQAZoomSampleEnd };
// Contains unnamed numbers, so Has being true doesn't mean that there is an enumerator.
constexpr TQuasarParamRange kEditorParams{ kGuiPageCur, kGuiParamEntry }; // hosts don't know them
// In ascending order and without overlap, so a number is in at most one of them. The counts are
// 3524, 4122, 16, 74 and 1298, together 9034. Whoever walks through this list sees a new range
// only if it is added here.
constexpr TQuasarParamRange kQuasarParamRanges[] = { kModulatedParams, kPlainParams, kSynthModeParams,
                                                     kSampleInstrumentParams, kEditorParams };

// A family has its members one after the other.
int QuasarParamSource(int id); // the parameter's source, A to D (0 to 3); -1: none
// Without this overload the sum of an unscoped enum and a number would be an int, which doesn't
// convert back by itself. The cast inside keeps the operator from calling itself. The enum must be
// on the left: iSource + kAOn is still an int. Nothing checks the end of a family, so kDOn + 1 is
// kAFile.
constexpr QuasarParamID operator+(QuasarParamID eFirst, int iOffset) { return QuasarParamID(int(eFirst) + iOffset); }
// For loops over neighbouring numbers. It steps to the next number, whether or not that has a
// name.
constexpr QuasarParamID& operator++(QuasarParamID& e) { return e = e + 1; }

// Effect racks: 0 is the main one, 1 to 4 belong to the buses A to D. Slots and places count from 0.
constexpr int kQuasarSlotParams = 32;
// 5 racks * 16 slots * 32 places = 2560 of each sort. The enumerators leave just this much room,
// so raising any of the three counts would make rack parameters collide with others.
constexpr int kQuasarRackParams = kQuasarRacks * kQuasarRackSlots * kQuasarSlotParams;
// Up to 3230, right before kEfxMastA.
constexpr int kEffectParams = 671;    // the first that can be modulated
// Up to 12183, right before kSAEfxRot.
constexpr int kEffectSettings = 9624; // the first that can't

// Rack, slot and place are digits of one number, with the place running fastest. The arguments
// aren't checked. The highest valid ones, 4, 15 and 31, give 671 + 79 * 32 + 31 = 3230. The sum is
// an int because kEffectParams is one, hence the conversion.
constexpr QuasarParamID QuasarEffectParam(int iRack, int iSlot, int iPlace)
{
    return QuasarParamID(kEffectParams + (iRack * kQuasarRackSlots + iSlot) * kQuasarSlotParams + iPlace);
}
// The same layout from another start: kFxDelMono, place 5, in slot 1 of rack 0 is 9624 + 32 + 5 =
// 9661.
constexpr QuasarParamID QuasarEffectSetting(int iRack, int iSlot, int iPlace)
{
    return QuasarParamID(kEffectSettings + (iRack * kQuasarRackSlots + iSlot) * kQuasarSlotParams + iPlace);
}
// On and Type take turns, hence the 2. Slot 0 of rack 1 comes after 16 pairs: 8497 + 32 = 8529,
// kSlt1On1.
constexpr QuasarParamID QuasarSlotOn(int iRack, int iSlot) { return kSlt1On + (iRack * kQuasarRackSlots + iSlot) * 2; }
constexpr QuasarParamID QuasarSlotType(int iRack, int iSlot)
{
    return kSlt1Type + (iRack * kQuasarRackSlots + iSlot) * 2;
}
// The end is excluded: 3230 is the last that passes. The switch and type of a slot don't count as
// effect parameters, here or in the next function.
constexpr bool IsQuasarEffectParam(int id) { return id >= kEffectParams && id < kEffectParams + kQuasarRackParams; }
constexpr bool IsQuasarEffectSetting(int id)
{
    return id >= kEffectSettings && id < kEffectSettings + kQuasarRackParams;
}

// The place of a rack's parameter; m_iRack is -1 for all other parameters
struct TQuasarEffectPlace
{
    // Slot and place are 0 also when there is no rack, which looks like a valid place. Test
    // m_iRack first.
    int m_iRack = -1, m_iSlot = 0, m_iPlace = 0;
    // Tells which of the two functions leads back to the number, as both sorts use the same
    // places.
    bool m_bParam = false; // can be modulated
};
// The inverse of QuasarEffectParam and QuasarEffectSetting. It accepts any number, including
// kNoParam.
constexpr TQuasarEffectPlace QuasarEffectPlaceOf(int id)
{
    const bool bParam = IsQuasarEffectParam(id);
    if (!bParam && !IsQuasarEffectSetting(id))
        return {};
    // The two blocks are laid out alike, so after taking off the start one calculation serves
    // both. The test above guarantees that i is from 0 to 2559.
    const int i = id - (bParam ? kEffectParams : kEffectSettings);
    // Takes the digits apart: for 1251, i is 580, so the rack is 580 / 512 = 1, the slot 580 / 32
    // % 16 = 18 % 16 = 2 and the place 580 % 32 = 4. Without the remainder the slot would count
    // through all racks.
    return { i / (kQuasarRackSlots * kQuasarSlotParams), i / kQuasarSlotParams % kQuasarRackSlots,
             i % kQuasarSlotParams, bParam };
}

// One of the ten modulation slots of the current target; eFirst is that of slot 0, such as kMr1Depth
constexpr QuasarParamID QuasarModSlotParam(QuasarParamID eFirst, int iSlot) { return eFirst + iSlot * 5; }

// Steps of an arpeggiator's pattern; glide. 0: of all sources, 1 to 4: of A to D
constexpr QuasarParamID QuasarArpSteps(int iArp, int iPattern)
{
    // Arpeggiator 2 and pattern 10 give 9249 + 2 * 16 + 10 = 9291. That is kS2Arp11NStep, because
    // patterns count from 0 and names from 1.
    return kSAArp1NStep + (iArp * kQuasarArpPatterns + iPattern);
}
// The member for all sources is far from the other four, 276 against 3301 to 3304, so this family
// needs a choice instead of a plain offset. kPorto + 1 would be kVolume.
constexpr QuasarParamID QuasarGlide(int iArp) { return iArp ? kS1Porta + (iArp - 1) : kPorto; }
} // namespace QuasarParams
}

namespace QuasarAudioLib2 {
using namespace QuasarParams;
}
namespace QuasarSharedLib2 {
using namespace QuasarParams;
}

inline namespace vxdsp {

// Groups under which host and editor show parameters
enum QuasarParamCategory : int {
    // 0, so a value-initialized category means none.
    kCategoryNone,
    kCategoryPerform,
    // Four sources take 2 to 49, so source C, number 2, starts at 2 + 2 * 12 = 26. The explicit 50
    // that follows must move if a source gets more groups.
    kCategorySource, // 12 for each source
    kCategoryMorph = 50,
    kCategoryFilter1,
    kCategoryFilter2,
    kCategoryMaster,
    kCategoryVoices,
    // Starts at 55. Four kinds follow each other 16 apart, in the order Lfo, Ahdsr, Sequencer,
    // EnvFollower, up to 118. The third Ahdsr is 71 + 2 = 73.
    kCategoryLfo, // 16 of each kind of modulator
    kCategoryAhdsr = 71,
    kCategorySequencer = 87,
    kCategoryEnvFollower = 103,
    // Five groups, 119 to 123, with the same index as the arpeggiator families of the parameters:
    // kCategoryArp + iArp.
    kCategoryArp = 119,     // of all sources, then of A to D
    // The rack's own group comes first, so a slot needs one more: slot 3 of rack 2 is 124 + 2 * 17
    // + 1 + 3 = 162.
    kCategoryEffects = 124, // 17 for each rack: itself and its slots
    // One past the last group: 124 + 5 * 17 = 209. It depends on the numbers of racks and slots
    // and must be changed together with them.
    kNumQuasarCategories = 209
};
}
