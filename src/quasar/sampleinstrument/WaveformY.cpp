#include "quasar/sampleinstrument/SampleQuasarPreset.h"

// "Waveform Y" is the height of a source's handle. In the middle it changes nothing: a constant in another slot takes
// back what it adds there
namespace QuasarSharedLib2 {

static constexpr int kWaveformY = 1; // in the menu of modulators

void SampleQuasarPreset::setMaxPropertyDepthForWaveformYModulator(ControlSignal* pSignal, int iSlot)
{
    constexpr int kMax = 16;
    const float fAmount = 2.0f * (pSignal->getSlotDepth(iSlot) - 0.5f);
    const int id = pSignal->m_iParamID, iMap = pSignal->getSlotOption(iSlot);
    const bool bVolume = id >= kAAmp && id <= kDAmp;
    const float fMiddle =
        iMap >= 1 && isControlSignalForPlayModeControl(pSignal) ? modMapCurves[iMap - 1].getCurveValueAt(0.5f) : 0.5f;
    const float fBack = bVolume ? 0.0f : -fAmount * fMiddle;
    editSignal(pSignal, [=](ControlSignal& signal) {
        signal.setSlotSelector(kMaxSlot, kModNoteProperty);
        signal.setSlotId(kMaxSlot, kMax);
        signal.setSlotDepth(kMaxSlot, float(double(fBack) * 0.5 + 0.5001));
    });
}

int SampleQuasarPreset::slotWithActiveWaveformYModulation()
{
    for (int i = 0; i < 4; ++i)
        if (quick.ModSource[i] == kWaveformY && getParamInt(QuasarModSlotParam(kMr1On, i), true))
            return i;
    return -1;
}

void SampleQuasarPreset::setOnForWaveformYMaxModulation(int iSource, int iRow, bool bOn)
{
    if (quick.ModSource[iRow] != kWaveformY)
        return;
    const DrivenSignals signals = isPlayModeControl(quick.SelectedParamID)
                                      ? getControlSignalsForPlayModeControl(iSource)
                                      : DrivenSignals{ { signalOf(CSCur) }, 1 };
    for (ControlSignal* pSignal : signals)
        switchSlot(pSignal, kMaxSlot, bOn);
}

} // namespace QuasarSharedLib2
