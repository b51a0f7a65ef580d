/*
 * Ties parameter numbers to the fields that hold their values. The constructor runs the keep
 * functions group by group; each basic call puts the address of a field into the parameter's
 * storage record and sets the field to the default from the parameter table. Later,
 * getParamStorageRecord leads from a number to its field, so the fields must stay where they are
 * as long as the records are in use. State without a number, such as snapshots, step values and
 * paths, gets its start value by hand, and copies of defaults are made only after the keep calls
 * they depend on.
 */
#include "quasar/preset/settings/QuasarSettings.h"
#include "quasar/ShellInterface.h"
#include "quasar/audio/signals/RateSync.h"
#include "quasar/audio/zones/KAZoneGroup.h"
#include "quasar/preset/parameters/ParameterTable.h"
#include "quasar/preset/zones/KAZone.h"
#include <algorithm>
#include <cmath>
#include <functional>
#include <iterator>

namespace QuasarSharedLib2 {

namespace {
// The wave each LFO begins with. keepModulators assigns it directly, because shapePath isn't bound
// to a parameter there.
constexpr char kSineLfo[] = "Quasar/Libraries/WaveLfo/Basic/Sine.raw";

// The default has a member for each kind of value, and each keep overload reads the one that fits
// its field. The id must be in the parameter table, since the record is used without a test.
ParamDefault DefaultOf(int id) { return getParameterInfoRecord(id)->defaultValue; }
}

void QuasarSettings::keep(int id, ControlSignalCSD& cell)
{
    // getParamStorageRecord returns null for a number it doesn't know, and this isn't tested here
    // or in the other overloads. A new parameter therefore has to be in the table before it is
    // bound.
    QuasarSettings::getParamStorageRecord(id)->m_pStorage = &cell;
    cell.m_fValue = DefaultOf(id).m_f;
    // Unlike the plain values, a control signal also carries its own number, so it can be traced
    // back to its parameter without the record.
    cell.m_iParamID = id;
}
void QuasarSettings::keep(int id, TShared<bool>& b)
{
    QuasarSettings::getParamStorageRecord(id)->m_pStorage = &b;
    // Switches have their default in the table as an integer, and anything but 0 means on.
    b = DefaultOf(id).m_i != 0;
}
void QuasarSettings::keep(int id, TShared<int>& i)
{
    QuasarSettings::getParamStorageRecord(id)->m_pStorage = &i;
    i = DefaultOf(id).m_i;
}
void QuasarSettings::keep(int id, TShared<float>& f)
{
    QuasarSettings::getParamStorageRecord(id)->m_pStorage = &f;
    f = DefaultOf(id).m_f;
}
void QuasarSettings::keep(int id, std::string& s)
{
    QuasarSettings::getParamStorageRecord(id)->m_pStorage = &s;
    // Copies the text, so the field can change without touching the table. The default must not be
    // null, which std::string can't take.
    s = DefaultOf(id).m_p;
}

void QuasarSettings::keep(int id, CSharedText& s)
{
    QuasarSettings::getParamStorageRecord(id)->m_pStorage = &s;
    s = DefaultOf(id).m_p;
}

// For families: element i of the array holds parameter idFirst + i
template <class T, int N> void QuasarSettings::keep(int idFirst, T (&a)[N])
{
    // Relies on consecutive numbers in the table: element 2 of an array bound at idFirst gets
    // idFirst + 2. A number put in between would shift all later elements to the wrong parameters.
    for (int i = 0; i < N; ++i)
        keep(idFirst + i, a[i]);
}
template <class T, int N, class Member> void QuasarSettings::keep(int idFirst, T (&a)[N], Member&& member)
{
    // std::invoke accepts both a pointer to a member and a lambda. Either must yield the field
    // itself by reference, because its address is stored.
    for (int i = 0; i < N; ++i)
        keep(idFirst + i, std::invoke(member, a[i]));
}

// The keep functions come first, since the steps after them copy or override the defaults they
// set.
QuasarSettings::QuasarSettings(QuasarShellInterface* pShell) : m_pShell(pShell)
{
    keepPreset();
    keepOutput();
    keepSources();
    keepModulators();
    keepArps();
    keepEffects();

    // The assignment inside the call sets pending as well, so the current, pending and snapshot
    // values all start equal. Before keepPreset, current wouldn't hold its default yet.
    for (PerformValueBlock& block : performValues)
        std::fill(std::begin(block.snapshot), std::end(block.snapshot), block.pending = block.current);
    std::fill(std::begin(performVolume.snapshot), std::end(performVolume.snapshot), performVolume.current);
    performVolume.pending = performVolume.current;
    // Overrides the defaults that keepPreset has just read from the table for these switches.
    std::fill(std::begin(LblAto), std::end(LblAto), true);
    // Without a table of cents this gives equal temperament, so the note frequencies are filled
    // before anything asks for them.
    setTuning(nullptr);
    // Each source gets a group of its own that knows the index of the source.
    for (int s = 0; s < kQuasarSources; ++s)
        defaultGroups[s] = std::make_shared<KAZoneGroup>(s);
}

QuasarSettings::~QuasarSettings() = default;

// Apart from the pair that shares PerCur, the order of these calls doesn't matter, since each one
// touches just its own field and record.
void QuasarSettings::keepPreset()
{
    keep(kName, Name);
    keep(kProduct, Product);
    keep(kPrsetLoc, PrsetLoc);
    keep(kDataLoc, DataLoc);
    keep(kAuthor, Author);
    keep(kUserData, UserData);
    keep(kComments, Comments);
    keep(kSrchText, SrchText);
    keep(kBrowse1, Browse1);
    keep(kBrowse2, Browse2);
    keep(kPresetId, PresetId);
    keep(kStars, Stars);
    keep(kPrstSrt, PrstSrt);
    keep(kPresetMilestone, PresetMilestone);
    keep(kGuiMode, GuiMode);
    keep(kZPMAudioDataLimitMB, ZPMAudioDataLimitMB);
    keep(kTransformPadHeight, TransformPadHeight);
    keep(kATransformPadResizable, ATransformPadResizable);
    keep(kLegLogN, LegLogN);
    keep(kLegXfad, LegXfad);

    keep(kQuality, Quality);
    keep(kMaxPartials, MaxPartials);
    keep(kMobixMaxVoices, MobixMaxVoices);
    keep(kMobixStereoVoices, MobixStereoVoices);
    keep(kMobixFilterOversampling, MobixFilterOversampling);
    keep(kMobixAcousticReverbMaxQuality, MobixAcousticReverbMaxQuality);
    keep(kMobixGranularMaxDensity, MobixGranularMaxDensity);
    keep(kMobixGranularMaxTaps, MobixGranularMaxTaps);
    keep(kMobixPhaserMaxPoles, MobixPhaserMaxPoles);
    keep(kMobixThreeQuarterSR, MobixThreeQuarterSR);
    keep(kNmViKra3, NmViKra3);
    keep(kNmViKra4, NmViKra4);
    keep(kNmViVel1, NmViVel1);
    keep(kNmViVel2, NmViVel2);

    // Only current is bound to a parameter. The pending and snapshot values of a block have no
    // record and are filled by the constructor.
    for (int k = 0; k < 16; ++k)
        keep(kContrl1 + k, performValues[k].current);
    keep(kPerVol, performVolume.current);
    keep(kRemixX, RemixX);
    keep(kRemixY, RemixY);
    for (int k = 0; k < 16; ++k)
        keep(kCtl1Lock + k, locks[k]);
    // The limits of these loops have to match the number families in the table. A higher one would
    // run into the numbers of other parameters and redirect their records.
    for (int k = 0; k < 12; ++k) {
        keep(kLbl1Ato + k, LblAto[k]);
        keep(kCont1Lbl + k, labels[k]);
    }
    keep(kPAhdLbl1, PAhdLbl);
    keep(kPad1Lbl, PadLbl);
    keep(kPerTime, PerTime);
    keep(kRemxRate, RemxRate);
    keep(kModWheel, ModWheel);
    keep(kPerNum, PerNum);
    // Both records point to the same field, so a change through either is seen through both. Each
    // call writes a default, and that of kPerCur stays because it comes second.
    keep(kRemixCellNames, PerCur); // two parameters share one number
    keep(kPerCur, PerCur);
    keep(kSnapUpd, SnapUpd);
    keep(kPerOctav, PerOctav);
    keep(kRmOctKey, RmOctKey);
    keep(kPerModWl, PerModWl);
    keep(kLegModWl, LegModWl);

    keep(kSCur, SCur);
    keep(kCSCur, CSCur);
    keep(kCSCurDep, CSCurDep);
    keep(kCSCurDp2, CSCurDp2);
    keep(kImpMode, ImpMode);
    keep(kImpModeF, ImpModeF);
    keep(kImpTFAcc, ImpTFAcc);
    keep(kImpDetal, ImpDetal);
}

void QuasarSettings::keepOutput()
{
    keep(kOutputLimiterOn, OutputLimiterOn);
    keep(kVolume, Volume);
    keep(kAmp, Amp);
    keep(kPan, Pan);
    keep(kTuneCrs, TuneCrs);
    keep(kTuneFine, TuneFine);
    keep(kPorto, Porto);
    keep(kPerSrcVc, PerSrcVc);
    keep(kPlayMode, PlayMode);
    keep(kNmVoices, NmVoices);
    keep(kPriority, Priority);
    keep(kPortMode, PortMode);
    keep(kPbUp, PbUp);
    keep(kPbDown, PbDown);
    keep(kPbDownLk, PbDownLk);
    keep(kPolPB000, PolPB);
    keep(kMidiMonoMode, MidiMonoMode);
    keep(kMidiMonoPitchbendRange, MidiMonoPitchbendRange);
    keep(kMIDICtrlA, MIDICtrl);
    keep(kMIDICtrlBipolar, MIDICtrlBipolar);

    // The numbers of one filter property lie 4 apart from filter to filter: the second filter has
    // its switch at kF1On + 4 and its cutoff at kF1Cut + 4.
    for (int f = 0; f < 2; ++f) {
        FilterSettings& filter = mainFilters[f];
        keep(kF1On + 4 * f, filter.On);
        keep(kF1Type + 4 * f, filter.Type);
        keep(kF1Ver + 4 * f, filter.Ver);
        keep(kF1Fat + 4 * f, filter.Fat);
        keep(kF1Cut + 4 * f, filter.Cut);
        keep(kF1Res + 4 * f, filter.Res);
        keep(kF1Drive + 4 * f, filter.Drive);
        keep(kF1FxMix + 4 * f, filter.FxMix);
    }
    keep(kFSerMix, FSerMix);
    keep(kF1EfxRot, FEfxRot);
    keep(kFilterFreqNoteMode, FilterFreqNoteMode);

    keep(kLegPorta, LegPorta);
    keep(kLegAdGai, LegAdGai);
    keep(kLegAdOpt, LegAdOpt);
    keep(kLegSpGai, LegSpGai);
    keep(kLegSpVol, LegSpVol);
    keep(kLegGrFB, LegGrFB);
    keep(kLegBtRed, LegBtRed);
    keep(kLegClip, LegClip);
    keep(kLegMgGai, LegMgGai);
    keep(kLegSVFCu, LegSVFCu);

    keep(kMorAll, MorAll);
    keep(kMorLinMd, MorLinMd);
    keep(kMorLock, MorLock);
    keep(kMorAutoGain, MorAutoGain);
    keep(kMorTimeAlign, MorTimeAlign);
    keep(kEPXfade, EPXfade);
    keep(kLegMorph, LegMorph);
    keep(kLegPchMr, LegPchMr);
    keep(kLegMorphLinXF, LegMorphLinXF);
    keep(kMorAllX, MorAllX);
    keep(kMorAllY, MorAllY);
    keep(kMorTimeX, MorTimeX);
    keep(kMorTimeY, MorTimeY);
    keep(kMorPtchX, MorPtchX);
    keep(kMorPtchY, MorPtchY);
    keep(kMorAddX, MorAddX);
    keep(kMorAddY, MorAddY);
    keep(kMorSpecX, MorSpecX);
    keep(kMorSpecY, MorSpecY);
    keep(kMorFiltX, MorFiltX);
    keep(kMorFiltY, MorFiltY);
}

// Most calls here bind one property across the whole array of sources, so the number of a property
// for source s is its first number plus s.
void QuasarSettings::keepSources()
{
    typedef SourceSettings S;
    keep(kAOn, sources, &S::On);
    keep(kAStereo, sources, &S::Stereo);
    keep(kAMorph, sources, &S::Morph);
    keep(kS1MorOn, sources, &S::MorOn);
    keep(kS1Solo, sources, &S::Solo);
    keep(kAKeyTrk, sources, &S::KeyTrk);
    keep(kSAEfxRot, sources, &S::EfxRot);
    keep(kASSTempo, sources, &S::SSTempo);
    keep(kAFile, sources, &S::File);
    keep(kAAmp, sources, &S::Amp);
    keep(kAPan, sources, &S::Pan);
    keep(kATunCrs, sources, &S::TunCrs);
    keep(kATunFin, sources, &S::TunFin);
    keep(kAPos, sources, &S::Pos);
    keep(kAStrtch, sources, &S::Strtch);
    keep(kAWait, sources, &S::Wait);
    keep(kAEnd, sources, &S::End);
    keep(kAIntKSw, sources, &S::IntKSw);
    keep(kAFilMix, sources, &S::FilMix);
    keep(kS1Porta, sources, &S::Porta);

    // Identifiers of filters, effects and shapes run over the sources first
    for (int f = 0; f < 3; ++f) {
        // With 4 numbers per filter, the second filter of the third source has its switch at
        // kAF1On + 4 + 2. The lambda picks the filter, and the array overload adds the source.
        keep(kAF1On + 4 * f, sources, [f](S& s) -> TShared<bool>& { return s.F[f].On; });
        keep(kAF1Type + 4 * f, sources, [f](S& s) -> TShared<int>& { return s.F[f].Type; });
        keep(kAF1Ver + 4 * f, sources, [f](S& s) -> TShared<int>& { return s.F[f].Ver; });
        keep(kAF1Fat + 4 * f, sources, [f](S& s) -> TShared<bool>& { return s.F[f].Fat; });
        // Cut and Res advance by 8 from filter to filter, not by 4 as the other properties do.
        // With the common step they would land on numbers of other parameters.
        keep(kAF1Cut + 8 * f, sources, [f](S& s) -> ControlSignalCSD& { return s.F[f].Cut; });
        keep(kAF1Res + 8 * f, sources, [f](S& s) -> ControlSignalCSD& { return s.F[f].Res; });
        keep(kAF1Drv + 4 * f, sources, [f](S& s) -> ControlSignalCSD& { return s.F[f].Drive; });
    }
    keep(kAFiPar, sources, &S::FiPar);

    keep(kAAdOn, sources, &S::AdOn);
    keep(kAAdShMd, sources, &S::AdShMd);
    keep(kAAdPhLk, sources, &S::AdPhLk);
    keep(kAAdMode, sources, &S::AdMode);
    keep(kAAdDet, sources, &S::AdDet);
    keep(kAAdShpe, sources, &S::AdShpe);
    keep(kAAdAmpS, sources, &S::AdAmpS);
    keep(kAAdPanS, sources, &S::AdPanS);
    keep(kAAdPitS, sources, &S::AdPitS);
    keep(kAAdVol, sources, &S::AdVol);
    keep(kAAdSym, sources, &S::AdSym);
    keep(kAAdPVar, sources, &S::AdPVar);
    keep(kAAdNOsc, sources, &S::AdNOsc);
    keep(kAAdPtch, sources, &S::AdPtch);
    keep(kAAdAmp, sources, &S::AdAmp);
    keep(kAAdPan, sources, &S::AdPan);
    // Here too the source runs first and the slot e in steps of 4, so slot 1 of source 3 is found
    // at the first number plus 7.
    for (int e = 0; e < 3; ++e) {
        keep(kAAdE1On + 4 * e, sources, [e](S& s) -> TShared<bool>& { return s.AdEOn[e]; });
        keep(kAAdEfT1 + 4 * e, sources, [e](S& s) -> TShared<int>& { return s.AdEfT[e]; });
    }
    // These are numbered in one run across the slots, k from 0 to 11, again with 4 numbers for
    // each k.
    for (int k = 0; k < 12; ++k)
        keep(kAAdEP1 + 4 * k, sources, [k](S& s) -> ControlSignalCSD& { return s.AdEP[k]; });
    // The flag has no record of its own, so nothing sets it along with AdShpe. If the default
    // shape in the table changes, this value has to change too.
    for (S& s : sources)
        s.additiveShapeIsSine = 1; // as the default of AdShpe

    keep(kASpOn, sources, &S::SpOn);
    keep(kASpKtrk, sources, &S::SpKtrk);
    keep(kS1LegacySpectralNoiseGain, sources, &S::LegacySpectralNoiseGain);
    keep(kASpMode, sources, &S::SpMode);
    keep(kASpAmpS, sources, &S::SpAmpS);
    keep(kASpVol, sources, &S::SpVol);
    keep(kASpAmp, sources, &S::SpAmp);
    keep(kASpHp, sources, &S::SpHp);
    keep(kASpLp, sources, &S::SpLp);
    // Same scheme as for the partials, with two slots and eight values in place of three and
    // twelve.
    for (int e = 0; e < 2; ++e) {
        keep(kASpE1On + 4 * e, sources, [e](S& s) -> TShared<bool>& { return s.SpEOn[e]; });
        keep(kASpEfT1 + 4 * e, sources, [e](S& s) -> TShared<int>& { return s.SpEfT[e]; });
    }
    for (int k = 0; k < 8; ++k)
        keep(kASpEP1 + 4 * k, sources, [k](S& s) -> ControlSignalCSD& { return s.SpEP[k]; });

    keep(kAFmtAOn, sources, &S::FmtAOn);
    keep(kAFmtSOn, sources, &S::FmtSOn);
    keep(kAPCorOn, sources, &S::PCorOn);
    keep(kAPCorMd, sources, &S::PCorMd);
    // The return type is spelled out because a lambda would otherwise return a copy of the string,
    // and the record needs the address of the one in the source.
    for (int k = 0; k < 4; ++k)
        keep(kAFmtSS1 + 4 * k, sources, [k](S& s) -> std::string& { return s.FmtSS[k]; });
    keep(kAFmtASh, sources, &S::FmtASh);
    keep(kAFmtASi, sources, &S::FmtASi);
    keep(kAFmtASm, sources, &S::FmtASm);
    keep(kAFmtAKT, sources, &S::FmtAKT);
    keep(kAFmtACe, sources, &S::FmtACe);
    keep(kAFmtSSh, sources, &S::FmtSSh);
    keep(kAFmtSSi, sources, &S::FmtSSi);
    keep(kAFmtSCe, sources, &S::FmtSCe);
    keep(kAFmtSSe, sources, &S::FmtSSe);
    keep(kAPCorAm, sources, &S::PCorAm);
    keep(kAPCorSp, sources, &S::PCorSp);

    keep(kAGrOn, sources, &S::GrOn);
    keep(kAGrSRev, sources, &S::GrSRev);
    keep(kAGrMode, sources, &S::GrMode);
    keep(kAGrWind, sources, &S::GrWind);
    keep(kAGrVol, sources, &S::GrVol);
    keep(kAGrSize, sources, &S::GrSize);
    keep(kAGrDens, sources, &S::GrDens);
    keep(kAGrRTim, sources, &S::GrRTim);
    keep(kAGrRPan, sources, &S::GrRPan);
    keep(kAGrTaps, sources, &S::GrTaps);
    keep(kAGrSpac, sources, &S::GrSpac);
    keep(kAGrStOf, sources, &S::GrStOf);
    keep(kASampVl, sources, &S::SampVl);

    keep(kAVAOn, sources, &S::VAOn);
    keep(kAVAWideUnison, sources, &S::VAWideUnison);
    keep(kAVAShpe, sources, &S::VAShpe);
    keep(kAVAVol, sources, &S::VAVol);
    keep(kAVASym, sources, &S::VASym);
    keep(kAVANOsc, sources, &S::VANOsc);
    keep(kAVAPhas, sources, &S::VAPhas);
    keep(kAVAUnis, sources, &S::VAUnis);
    keep(kAVASync, sources, &S::VASync);
    keep(kANsOn, sources, &S::NsOn);
    keep(kANsShpe, sources, &S::NsShpe);
    keep(kANsVol, sources, &S::NsVol);
    keep(kANsTun, sources, &S::NsTun);
    keep(kANsLp, sources, &S::NsLp);
    keep(kANsHp, sources, &S::NsHp);
}

// Each kind of modulator has an array of its own, and a property's first number belongs to element
// 0. Start values for state without a parameter follow the calls of the same kind.
void QuasarSettings::keepModulators()
{
    keep(kLfoNum, LfoNum);
    keep(kLfoCur, LfoCur);
    keep(kCSLfoCur, CSLfoCur);
    keep(kLfo1Trig, lfos, &LfoSettings::Trig);
    keep(kLfo1BiPol, lfos, &LfoSettings::BiPol);
    keep(kLfo1Sync, lfos, &LfoSettings::Sync);
    keep(kLegLfo1RG, lfos, &LfoSettings::LegRG);
    keep(kLegLf1RGS, lfos, &LfoSettings::LegRGS);
    keep(kLfo1Rate, lfos, &LfoSettings::Rate);
    keep(kLfo1Delay, lfos, &LfoSettings::Delay);
    keep(kLfo1Attck, lfos, &LfoSettings::Attck);
    keep(kLfo1Phase, lfos, &LfoSettings::Phase);
    for (LfoSettings& lfo : lfos)
        lfo.shapePath = kSineLfo;

    keep(kAhdNum, AhdNum);
    keep(kAhdCur, AhdCur);
    keep(kCSAhdCur, CSAhdCur);
    keep(kAhd1Trig, ahdsrs, &AhdsrSettings::Trig);
    keep(kAhd1Sync, ahdsrs, &AhdsrSettings::Sync);
    keep(kAhd1AttcS, ahdsrs, &AhdsrSettings::AttcS);
    keep(kAhd1DecaS, ahdsrs, &AhdsrSettings::DecaS);
    keep(kAhd1RelsS, ahdsrs, &AhdsrSettings::RelsS);
    keep(kAhd1Attck, ahdsrs, &AhdsrSettings::Attck);
    keep(kAhd1Hold, ahdsrs, &AhdsrSettings::Hold);
    keep(kAhd1Decay, ahdsrs, &AhdsrSettings::Decay);
    keep(kAhd1Sustn, ahdsrs, &AhdsrSettings::Sustn);
    keep(kAhd1Relse, ahdsrs, &AhdsrSettings::Relse);

    keep(kMsgNum, MsgNum);
    keep(kMsgCur, MsgCur);
    keep(kMsg1Trig, msegs, &MsegSettings::Trig);
    keep(kMsg1Mode, msegs, &MsegSettings::Mode);
    keep(kMsg1Sync, msegs, &MsegSettings::Sync);
    keep(kMsg1Snap, msegs, &MsegSettings::Snap);
    keep(kMsg1Loop, msegs, &MsegSettings::Loop);
    keep(kMsg1LoopS, msegs, &MsegSettings::LoopS);
    keep(kMsg1LoopE, msegs, &MsegSettings::LoopE);
    keep(kMxyCurX, MxyCurX);
    keep(kMxyCurY, MxyCurY);
    keep(kMxyCurEn, MxyCurEn);

    keep(kSeqNum, SeqNum);
    keep(kSeqCur, SeqCur);
    keep(kCSSeqCur, CSSeqCur);
    keep(kSeq1Trig, sequencers, &SequencerSettings::Trig);
    keep(kSeq1Quant, sequencers, &SequencerSettings::Quant);
    keep(kSeq1Dur, sequencers, &SequencerSettings::Dur);
    keep(kSeq1NStep, sequencers, &SequencerSettings::NStep);
    keep(kSeq1Shuff, sequencers, &SequencerSettings::Shuff);
    keep(kSeq1Attck, sequencers, &SequencerSettings::Attck);
    keep(kSeq1Sustn, sequencers, &SequencerSettings::Sustn);
    keep(kSeq1Relse, sequencers, &SequencerSettings::Relse);
    // The step values aren't bound to parameters here, so no table default reaches them.
    for (SequencerSettings& seq : sequencers)
        seq.clearSteps();

    keep(kEfNum, EfNum);
    keep(kEfCur, EfCur);
    keep(kCSEfCur, CSEfCur);
    keep(kEf1Type, envFollowers, &EnvFollowerSettings::Type);
    keep(kEf1Src, envFollowers, &EnvFollowerSettings::Src);
    keep(kEf1Gain, envFollowers, &EnvFollowerSettings::Gain);
    keep(kEf1Attck, envFollowers, &EnvFollowerSettings::Attck);
    keep(kEf1Relse, envFollowers, &EnvFollowerSettings::Relse);

    keep(kMmpNum, MmpNum);
    keep(kMmpCur, MmpCur);
    keep(kMmp1SnapX, modMaps, &ModMapSettings::SnapX);
    keep(kMmp1SnapY, modMaps, &ModMapSettings::SnapY);
    keep(kMmp1Mode, modMaps, &ModMapSettings::Mode);
    // The layout is fixed before the curves receive any points, and code that inserts points has
    // to supply both values.
    for (Envelope& curve : modMapCurves)
        curve.setNumValuesPerPoint(2);
}

// Binds the properties an arp has once, then those kept per pattern, and finally copies the latter
// from the first pattern to the others.
void QuasarSettings::keepArps()
{
    keep(kSAArpSync, arps, &ArpSettings::Sync);
    keep(kSAArpCycleReset, arps, &ArpSettings::CycleReset);
    keep(kSAArpCur, arps, &ArpSettings::Cur);
    keep(kSAArpOct, arps, &ArpSettings::Oct);
    keep(kSAArpMod, arps, &ArpSettings::Mod);
    keep(kSAArpKVl, arps, &ArpSettings::KVl);
    keep(kSAArpSpl, arps, &ArpSettings::Spl);
    keep(kSAArpLat, arps, &ArpSettings::Lat);
    // The record leads to element 0 of the array, the first pattern. A change through this
    // parameter leaves the other patterns as they are.
    keep(kSAArpTrig, arps, [](ArpSettings& arp) -> TShared<int>& { return arp.Trig[0]; });
    keep(kSAArpQuant, arps, [](ArpSettings& arp) -> TShared<int>& { return arp.Quant[0]; });
    keep(kSAArpRat, arps, [](ArpSettings& arp) -> ControlSignalCSD& { return arp.Rat[0]; });
    keep(kSAArpShf, arps, [](ArpSettings& arp) -> ControlSignalCSD& { return arp.Shf[0]; });
    keep(kSAArpSus, arps, [](ArpSettings& arp) -> ControlSignalCSD& { return arp.Sus[0]; });
    for (int a = 0; a < kQuasarArps; ++a) {
        ArpSettings& arp = arps[a];
        keep(QuasarArpSteps(a, 0), arp.NStep);
        // Only the first pattern has parameters for these; the others begin with the same values
        std::fill(std::begin(arp.storedTrig), std::end(arp.storedTrig), arp.Trig[0]);
        // This has to follow the keep calls above, as Trig[0] and Quant[0] hold their defaults
        // only from then on.
        std::fill(std::begin(arp.Trig), std::end(arp.Trig), arp.Trig[0]);
        std::fill(std::begin(arp.Quant), std::end(arp.Quant), arp.Quant[0]);
        // Only the value is copied. The cells from pattern 1 on have no record and aren't given
        // the parameter number of the first one.
        for (int p = 1; p < kQuasarArpPatterns; ++p) {
            arp.Rat[p].m_fValue = arp.Rat[0].m_fValue;
            arp.Shf[p].m_fValue = arp.Shf[0].m_fValue;
            arp.Sus[p].m_fValue = arp.Sus[0].m_fValue;
        }
    }
    keep(kArpSourc, ArpSourc);
    keep(kCSArpCur, CSArpCur);
    keep(kArpStepViewMode, ArpStepViewMode);
    keep(kArpAmp, ArpAmp);
    keep(kArpPan, ArpPan);
    keep(kArpTCrs, ArpTCrs);
    keep(kArpTFine, ArpTFine);
    keep(kArpSrc, ArpSrc);
    keep(kLegV1Arp, LegV1Arp);
    keep(kLegArpKl, LegArpKl);
    keep(kLegArpSu, LegArpSu);
}

void QuasarSettings::keepEffects()
{
    // Walks through each slot of each rack; the helper functions turn rack and slot into a
    // parameter number, so no distances are written out here.
    for (int r = 0; r < kQuasarRacks; ++r)
        for (int s = 0; s < kQuasarRackSlots; ++s) {
            keep(QuasarSlotOn(r, s), SltOn[r][s]);
            keep(QuasarSlotType(r, s), SltType[r][s]);
            // The index 0 asks for the first number of the slot, and the remaining ones are
            // expected to follow without gaps.
            keep(QuasarEffectParam(r, s, 0), effectParams[r][s]);
            keep(QuasarEffectSetting(r, s, 0), effectSettings[r][s]);
        }
    keep(kEfxMastA, EfxMast);
    keep(kLegComp, LegComp);
    keep(kLegEfAmp, LegEfAmp);
    keep(kEffectRack, EffectRack);
    // Starts at -1, since 0 would already be the index of a slot.
    std::fill(std::begin(legacyEffectSlots), std::end(legacyEffectSlots), -1);
}

// Brings the four step arrays back to a neutral state. The number of steps, the rate and the other
// bound parameters keep their values, so this can also be called later on.
void SequencerSettings::clearSteps()
{
    std::fill(std::begin(values), std::end(values), 1.0f);
    std::fill(std::begin(lengths), std::end(lengths), 1.0f);
    std::fill(std::begin(swings), std::end(swings), 0.5f);
    std::fill(std::begin(ties), std::end(ties), false);
}

// Turns a parameter number into its place in m_aStorage. Numbers that lead outside the array give
// null, so callers with an arbitrary id have to test the result, as setParamModulatedDisplayValue
// does.
QuasarParamStorage* QuasarSettings::getParamStorageRecord(int id)
{
    const int i = ParameterIndex(id);
    return i >= 0 && i < int(std::size(m_aStorage)) ? &m_aStorage[i] : nullptr;
}

// Stores the value for display next to the parameter; the parameter's own field isn't touched.
void QuasarSettings::setParamModulatedDisplayValue(int id, float fValue)
{
    // The shell is asked on each call, so m_pShell must be set by then. If it has no such values,
    // the record keeps its old one.
    if (!m_pShell->hasModDisplayValues())
        return;
    if (QuasarParamStorage* pRecord = getParamStorageRecord(id))
        pRecord->m_fModulatedValue = fValue;
}

// Clears the names and paths of loaded module presets, while the settings of the modules stay as
// they are.
void QuasarSettings::forgetModuleNames()
{
    // Generic, since the arrays have different element types and share just the member presetName.
    const auto forget = [](auto& modules) {
        for (auto& module : modules)
            module.presetName.clear();
    };
    forget(lfos);
    forget(ahdsrs);
    forget(msegs);
    forget(sequencers);
    forget(envFollowers);
    forget(modMaps);
    // Arps and effects keep their names and paths in arrays of their own, outside the modules, so
    // the lambda can't reach them.
    for (std::string& sName : arpPresetNames)
        sName.clear();
    for (std::string& sPath : effectPresetPaths)
        sPath.clear();
}

// pCents holds an offset in cents for each of 128 notes, measured from equal temperament; null
// means no offsets. The table is written in place, one note after the other.
void QuasarSettings::setTuning(float const* pCents)
{
    constexpr double kNoteZero = 8.175798915643707; // Hz, when note 69 is 440 Hz
    for (int i = 0; i < 128; ++i) {
        // Note 69 without an offset gives 6900 cents, 5.75 octaves above note 0, which is 440 Hz.
        // An offset of 100 on note 60 gives 6100 cents, the pitch of note 61.
        const float fCents = 100.0f * float(i) + (pCents ? pCents[i] : 0.0f);
        noteFrequencies[i] = float(kNoteZero * std::exp2(double(fCents) / 1200.0));
    }
    // One entry more than there are notes, so that reading the neighbour above note 127, for
    // instance to interpolate, finds a valid frequency.
    noteFrequencies[128] = noteFrequencies[127];
}

} // namespace QuasarSharedLib2
