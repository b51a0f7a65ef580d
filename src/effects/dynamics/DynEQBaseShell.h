#pragma once
#include "effects/dynamics/DynEQFX.h"
#include "effects/dynamics/SideChainLayouts.h"

inline namespace vxdsp {

// Base of the dynamic equalisers with one band and with many: the parameters below at the same indices, curves, meters,
// and a preview of the full gain while a control is held
class CDynEQBaseShell : public CPlugInShell
{
public:
    // Properties of Dynamic EQ and MB DynEQ: "y", 800 floats from 20 Hz to 20 kHz, evenly spaced in octaves
    enum EProperty : long {
        kDetectorCurve = 1000, // 0.5: 0 dB, 1: 42 dB, in MB DynEQ 24 dB
        kEQCurve,              // the gain at the moment, with the same scale; while a knob is held, the full one
        kSpectrum              // only of MB DynEQ, while "Analyzer" is on; else null. 0: -42 dB, 1: 0 dB
    };
    enum ECommand : long {
        kEditorSize = 1000, // does nothing
        kDragsGain,         // the new position of "Gain Max", whose handle is dragged in the picture
        kDragsThreshold     // the same of "Detector Threshold"
    };

    tIOConfig const* const* GetIOConfigList() const override { return kSideChainLayouts; }
    long GetNumControllers() const override { return 29; }
    bool SupportsEditorViewControllers() override { return true; }
    long GetProcessDelay() override;
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override;
    void ControlChange(long lIndex) override;
    void EngineChange(long lIndex, float fValue) override { Tell(*m_pFX, lIndex, fValue); }
    void Notify(long lCode, void const* pData) override;
    void const* OnGetProperty(void const* pID) override;
    void const* GetPropertyInfo(void const* pID) override;
    void const* GetSyncValueInfo(void const* pID) override;

protected:
    enum EParam : int {
        kMonitor = 1, kDetectQ = 4, kThreshold = 5, kEQType = 6, kGainRatio = 9, kGainMax = 10, kLookahead = 11,
        kRelease = 12, kZeroLatency = 18
    };
    static constexpr long kGraphPoints = 800;

    // fRange: dB at the upper end of the curves
    CDynEQBaseShell(char const* pName, char const* pShortName, EPlugInID eID, float fRange);
    void MakeCore(long lMaxBands);
    virtual void Tell(CDynEQFX& fx, long lIndex, float fValue); // passes one parameter on to a core
    void Redraw(long lProperty) { BroadcastPropertyChange(MakePropertyID(lProperty), nullptr, false); }
    void PreviewGain();
    static void const* MakeCurve(float const* pValues, float fScale, float fOffset);

    std::unique_ptr<CDynEQFX> m_pFX;
    std::unique_ptr<CDynEQFX> m_pShown;    // with the same parameters, to draw the curves; only for the main thread
    TShared<float> m_fPreviewGain{ 0.0f }; // 0: the curve shows the present gain
    TShared<bool> m_bTouched{ false };

private:
    const float m_fRange;
    CSyncValues m_Meters{ this };
};

// From 30 Hz to 15 kHz, finer at both ends
inline constexpr std::initializer_list<TParamPoint> kDynEQFreqs = { { 0, 30 },      { 150, 50 },   { 250, 100 },
                                                                    { 350, 200 },   { 500, 500 },  { 600, 1000 },
                                                                    { 700, 2000 },  { 850, 5000 }, { 950, 10000 },
                                                                    { 1050, 15000 } };
}
