#pragma once
#include "effects/eq/channel/ChannelEQ.h"
#include "effects/eq/channel/ChannelEQParams.h"
#include "framework/PlugInShell.h"

inline namespace vxdsp {

// What distinguishes the plug-ins of the channel equaliser
struct TVariEQModel
{
    enum EVariant : long { kDesk, kMobile, kLinear, kTrack };

    char const *m_pName, *m_pShortName, *m_pWhat;
    long m_lID, m_lInfoFlags;
    EVariant m_eVariant;
    bool m_bHasAnalyzer;
    long m_lGridPoints; // of the curves
    float m_fGridFrom, m_fGridTo;
};

// Properties of Channel EQ, Linear Phase EQ and Track EQ. None can be set. Positions go from 0 to 1. Only kEQPropCurve
// and kEQPropAnalyzerLabels are announced: ask for the other grids and labels again after "EQ dB Scale Mode" has
// changed.
enum EVariEQProperty : long {
    kEQPropAllCurves = 1000, // all kEQPropCurve by their sub-identifiers
    // A curve; sub-identifier: a band from 0 to 7, or CVariEQBaseShell::EPath. While the analyzer is off, its curves
    // have no bytes.
    kEQPropCurve,
    kEQPropFreqGrid,  // kEQPropFreqGridLines and kEQPropFreqLabels by their identifiers
    kEQPropLevelGrid, // kEQPropLevelGridLines and both labels by their identifiers
    // Lines by Hz or dB: "position"; "priority", from 0 for the most important ones to 3; for dB also "weight". 2: the
    // line of 0 dB, 1: a thick one, 0: a thin one
    kEQPropFreqGridLines,
    kEQPropLevelGridLines,
    kEQPropFreqLabels,      // by their texts: "text" and "lineTag", the line's Hz
    kEQPropGainLabels,      // by dB as a text: "text", without a sign, and "lineTag", the line's dB
    kEQPropAnalyzerLabels,  // 13 by number as a text, from below: "text", dB without a sign, and "labelIndex"
    kEQPropZeroDBRelY,      // position of 0 dB
    kEQPropFreqRange,       // "min" and "max" in Hz
    kEQPropBandDefaultFreqs // Hz by parameter
};

// Base of the channel equaliser's plug-ins, with the editor's graph. Parameters, settings, graph and properties are
// files of their own.
class CVariEQBaseShell : public CPlugInShell
{
public:
    using enum ChannelEQ::EChannelEQParam;
    using enum ChannelEQ::EEQControl;

    explicit CVariEQBaseShell(TVariEQModel const& model);
    ~CVariEQBaseShell() override;

    long GetNumControllers() const override { return kNumEQParams; }
    long GetNumSavedControllers() const override { return kNumSavedEQParams; }
    bool SupportsEditorViewControllers() override { return true; }
    long GetProcessDelay() override;
    long OnSetup() override;
    void ControlChange(long lIndex) override;
    void ControllerChange(CCTRLController*) override;
    void OnReset() override;
    void OnExecute(TProcessInfo* pInfo) override;

    // Settings of all variants are alike; a mark behind the values tells which variant wrote them
    using CPlugInShell::CheckCompatibility;
    bool CheckCompatibility(tSetHeader const& header) override;
    bool CheckCompatibility(tSetHeader const& header, std::vector<TConvertAutoParam>* pConversions) override;
    CStoredSetting MakeSetting() override;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override;
    bool OnConvertLegacyAutomation(std::vector<TConvertAutoEvent>& vIn, std::vector<TConvertAutoEvent>& vOut,
                                   void const* pBlob, long lSize) override;

    // The graph: from 0 to 1 on both axes, which are 20 Hz to 20 kHz and the chosen range of levels
    static float Freq2RelX(float fHz);
    float dB2RelY(float fdB) const;
    float GetdBValueAtFreq(long lBand, float fHz) const; // -1: all bands; any thread
    float GetHandleY(long lBand) const { return dB2RelY(GetdBValueAtFreq(lBand, CtrlValue(EQParam(lBand, kEQFreq)))); }
    enum EPath : long { kPathOtherChannel = -3, kPathAnalyzer, kPathAll }; // or a band
    bool GetXYPath(long lPath, std::vector<float>& vX, std::vector<float>& vY);

    void const* OnGetProperty(void const* pID) override;
    void const* GetPropertyInfo(void const* pID) override;
    void UserIdle() override;

protected:
    enum EOrigin : long { kUnknown, kFromDesk, kFromOldDesk, kFromFourBands, kFromMobile, kFromTrack };
    virtual void ApplyFaderRestrictionsIfNeeded() {}
    virtual bool CheckFixedValuesIfNeeded(CStoredSetting const& setting, EOrigin eOrigin) { return true; }

private:
    TEQBand Band(long lBand) const;
    TEQBands Bands() const;
    float RealQ(long lBand, float fGain, float fQ) const; // the Q of a peak that is heard
    bool IsLinear() const { return m_Model.m_eVariant == TVariEQModel::kLinear; }
    double CurveRate() const; // sample rate of the filters whose curves are drawn
    float ShownGain() const;
    void SetBandDirty(long lBand);
    void SetAllBandsDirty();
    void TellProperty(long lProperty) { BroadcastPropertyChange(MakePropertyID(lProperty), nullptr, false); }

    bool MakeEQPath(long lBand, std::vector<float>& vX, std::vector<float>& vY);
    bool MakeAnalyzerPath(bool bOther, std::vector<float>& vX, std::vector<float>& vY);
    float GraphTop() const;
    float AnalyzerTop() const;
    KolxRef<__KolxDictionary> MakeCurve(long lPath);
    KolxRef<__KolxDictionary> MakeLevelGridLines() const;
    KolxRef<__KolxDictionary> MakeGainLabels() const;
    KolxRef<__KolxDictionary> MakeAnalyzerLabels() const;
    KolxRef<KolxObject const> MakeGraphProperty(long lProperty, long lSub);

    TVariEQModel const& m_Model;
    std::unique_ptr<CChannelEQ> m_pFX;
    std::unique_ptr<CSpectrumAnalyzerFX> m_pAnalyzer;
    std::unique_ptr<CEQGrid> m_pGrid; // only for the main thread

    TShared<bool> m_abBandDirty[kNumEQBands], m_bGraphDirty{ false }; // what the editor has to draw again
    long m_lQuietTicks = 0;
};
}
