#include "quasar/sampleinstrument/MotionRecorder.h"
#include "quasar/sampleinstrument/QuickParams.h"
#include "quasar/sampleinstrument/SampleQuasarPreset.h"
#include <algorithm>

// "Waveform Y" is the height of a source's handle. In the middle it changes nothing: a constant in another slot takes
// back what it adds there
namespace QuasarSharedLib2 {

static constexpr int kWaveformY = 1; // in the menu of modulators
static constexpr int kMax = 16;      // among the properties of notes

// Depths have fewer slots than parameters. There, the constant of the handle takes back the middle of the handle's
// motion, too
static bool hasSlotsForMotion(QuasarAudioLib2::ControlSignal const& signal) { return signal.m_uMaxModulators > 5; }

static int motionSlotOf(QuasarAudioLib2::ControlSignal const& signal) { return hasSlotsForMotion(signal) ? 5 : 1; }

void SampleQuasarPreset::setMaxPropertyDepthForWaveformYModulator(ControlSignal* pSignal, int iSlot)
{
    // Volumes and parameters that play modes drive count the height from its lowest place
    const bool bFromLowest = OfSources(pSignal->m_iParamID, kAAmp) || isControlSignalForPlayModeControl(pSignal);
    const float fMotion = hasSlotsForMotion(*pSignal) ? 0.0f : heightDriveOf(*pSignal).centre;
    const float fBack = fMotion - (bFromLowest ? 0.0f : pSignal->getSlotDepth(iSlot) - 0.5f);
    editSignal(pSignal, [=](ControlSignal& signal) {
        signal.setSlotSelector(kMaxSlot, kModNoteProperty);
        signal.setSlotId(kMaxSlot, kMax);
        signal.setSlotDepth(kMaxSlot, float(double(fBack) * 0.5 + 0.5001));
    });
}

int SampleQuasarPreset::slotWithActiveWaveformYModulation()
{
    ModRow aRows[4];
    const int iRows = rowsOfTarget(quick.SelectedParamID, aRows); // other rows still show an earlier target
    for (int i = 0; i < iRows; ++i)
        if (quick.ModSource[aRows[i].row] == kWaveformY && getParamInt(QuasarModSlotParam(kMr1On, aRows[i].slot), true))
            return aRows[i].row;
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

// Parameters that a handle's height drives are also driven by its recorded motion

SampleQuasarPreset::HeightDrive SampleQuasarPreset::heightDriveOf(ControlSignal const& signal)
{
    constexpr int kFirstHeight = kMotionY * kQuasarSources; // the numbers of controls are those of their curves
    HeightDrive drive;
    for (int j = 0; j < 4; ++j) {
        const int iFrom = signal.getSlotId(j);
        if (signal.getSlotSelector(j) != kModPerform || !OfSources(iFrom, kFirstHeight) || !hasMotion(iFrom))
            continue;
        const bool bControl = isControlSignalForPlayModeControl(&signal), bVolume = OfSources(signal.m_iParamID, kAAmp);
        const float fDepth = signal.getSlotDepth(bControl ? int(kHiddenDepthSlot) : j);
        drive = { iFrom, j, signal.isSlotActive(j), !m_bOldHeights && (bControl || bVolume) };
        drive.amount = 2.0f * (fDepth - 0.5f) * quick.RecordDepthY;
        if (drive.shares && bControl) {
            drive.amount = quick.RecordDepthY;
            drive.map = signal.getSlotOption(j);
        } else if (!bVolume)
            drive.centre = -drive.amount * MiddleOf(msegs[iFrom].envelope);
    }
    return drive;
}

// Volumes are products, and a play mode's control has a curve: there, handle and motion don't add up. So the handle
// leaves its share to the motion, by a constant in the slot of its own depth
static bool HasLeftShare(QuasarAudioLib2::ControlSignal& signal, int iSlot)
{
    QuasarAudioLib2::ControlSignal const* const pDepth = signal.getSlotSignal(iSlot);
    return pDepth && pDepth->getSlotSelector(0) == kModNoteProperty && pDepth->getSlotId(0) == kMax;
}

void SampleQuasarPreset::routeHeightMotion(ControlSignal& signal)
{
    const HeightDrive drive = heightDriveOf(signal);
    const bool bBoth = hasSlotsForMotion(signal);
    for (int j = 0; j < 4; ++j)
        if (drive.shares && j == drive.slot)
            connect(signal.getSlotSignal(j), 0, kModNoteProperty, kMax,
                    0.5f - quick.RecordDepthY * (signal.getSlotDepth(j) - 0.5f));
        else if (signal.getSlotSelector(j) != kModNone && HasLeftShare(signal, j))
            disconnect(signal.getSlotSignal(j), 0);
    const auto route = [&](int iSlot, ModType eType, int iFrom, float fAmount, int iModMap) {
        if (drive.curve == -1) {
            if (signal.getSlotSelector(iSlot) != kModNone)
                disconnect(&signal, iSlot);
            return;
        }
        connect(&signal, iSlot, eType, iFrom, 0.5f + 0.5f * fAmount, iModMap);
        switchSlot(&signal, iSlot, drive.active);
    };
    route(motionSlotOf(signal), kModMseg, drive.curve, drive.amount, drive.map);
    if (bBoth)
        return route(6, kModNoteProperty, kMax, drive.centre, 0);
    for (int j = 0; j < 4; ++j)
        if (signal.getSlotSelector(j) == kModPerform && OfSources(signal.getSlotId(j), 4))
            setMaxPropertyDepthForWaveformYModulator(&signal, j);
}

template <class F> void SampleQuasarPreset::forEachHeightTarget(F&& f) // f(ControlSignal&)
{
    for (int t = 0; t < kNumTargets; ++t) {
        const int id = getModulationTargets()[t];
        if (OfSources(id, kAPos)) // positions are driven by horizontal motion
            continue;
        if (isPlayModeControl(id)) {
            for (ControlSignal* pSignal : getControlSignalsForPlayModeControl(id - kXyPad1x))
                f(*pSignal);
            continue;
        }
        const int idTarget = IsSynthParam(id) ? int(getParamIDFromSynthID(id)) : id;
        if (ControlSignal* const pSignal = idTarget == kNoParam ? nullptr : signalOf(idTarget))
            f(*pSignal);
    }
}

// Called after each change of curves, of depths, or of the parameters that heights drive
void SampleQuasarPreset::assignMotionMSEGsToWaveformYTargets()
{
    forEachHeightTarget([this](ControlSignal& signal) { routeHeightMotion(signal); });
}

// After a take, and when modulators are changed by hand: from now on, handle and motion share their range
void SampleQuasarPreset::renewHeightRouting()
{
    if (!m_bCatchingUp)
        m_bOldHeights = false;
}

// A preset has this depth only in its routings
void SampleQuasarPreset::readDepthOfHeightMotion()
{
    m_bOldHeights = false;
    bool bOld = false;
    forEachHeightTarget([&](ControlSignal& signal) {
        const HeightDrive drive = heightDriveOf(signal);
        bOld |= drive.shares && signal.getSlotSelector(motionSlotOf(signal)) == kModMseg &&
                !HasLeftShare(signal, drive.slot);
    });
    m_bOldHeights = bOld;
    quick.RecordDepthY = 1.0f;
    float fDepth = 1.0f;
    forEachHeightTarget([&](ControlSignal& signal) {
        const HeightDrive drive = heightDriveOf(signal);
        const int iSlot = motionSlotOf(signal);
        if (drive.curve != -1 && drive.amount != 0.0f && signal.getSlotSelector(iSlot) == kModMseg)
            fDepth = (2.0f * signal.getSlotDepth(iSlot) - 1.0f) / drive.amount;
    });
    quick.RecordDepthY = std::clamp(fDepth, 0.0f, 1.0f);
}

} // namespace QuasarSharedLib2
