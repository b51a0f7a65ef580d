#include "quasar/PlayingThread.h"
#include "quasar/preset/modulation/SlotWalk.h"
#include <algorithm>

// The transform pad: eight snapshots in two rows of four, and a point that mixes them into the controls' values
namespace QuasarSharedLib2 {

// NaN becomes 0
static float Limited(float f) { return f > 0.0f ? std::min(f, 1.0f) : 0.0f; }

// Audio thread, too
void QuasarPreset::computePerformWeightsFromXY(float* pWeights, float fX, float fY)
{
    fX = Limited(fX);
    fY = Limited(fY);
    std::fill_n(pWeights, 8, 0.0f);
    // The columns are at thirds, which floats only come near to
    const double dX = fX == float(1.0 / 3.0) ? 1.0 / 3.0 : fX == float(2.0 / 3.0) ? 2.0 / 3.0 : double(fX);
    const int iColumn = std::min(int(3.0 * dX), 2);
    const float fRight = float((dX - iColumn / 3.0) * 3.0);
    const float fBottom = 1.0f - fY, fTop = 1.0f - fBottom;
    pWeights[iColumn] = fTop * (1.0f - fRight);
    pWeights[iColumn + 1] = fTop * fRight;
    pWeights[iColumn + 4] = fBottom * (1.0f - fRight);
    pWeights[iColumn + 5] = fBottom * fRight;
}

// The mix for one control, not limited to 0 to 1 yet. In mode 2 of SnapUpd, an edit lasts until the pad has left its
// snapshot.
float QuasarPreset::mixSnapshots(int iBlock)
{
    float aWeights[8];
    computePerformWeightsFromXY(aWeights, RemixX, RemixY);
    PerformValueBlock& block = performBlock(iBlock);
    float fSum = 0.0f;
    for (int i = 0; i < 8; ++i) {
        if (SnapUpd == 2 && iBlock != kVolumeBlock && m_aActiveSnapshot[iBlock] == i && aWeights[i] == 0.0f)
            block.snapshot[i] = block.pending;
        fSum += aWeights[i] * block.snapshot[i];
    }
    return fSum;
}

float QuasarPreset::getPerformValue(int iControl) { return Limited(mixSnapshots(iControl)); }

float QuasarPreset::getPerformVolumeValue() { return Limited(mixSnapshots(kVolumeBlock)); }

// Stores a value for good, unlike the edits of mode 2, which are taken back later
void QuasarPreset::writeSnapshot(int iBlock, int iSnapshot, float fValue)
{
    PerformValueBlock& block = performBlock(iBlock);
    block.snapshot[iSnapshot] = fValue;
    if (m_aActiveSnapshot[iBlock] == iSnapshot)
        block.pending = fValue;
}

void QuasarPreset::findNearestSnapshot()
{
    labelledSnapshot = PerCur = int(3.0f * Limited(RemixX) + 0.5f) + (Limited(RemixY) < 0.5f ? 4 : 0);
}

void QuasarPreset::updatePerformValues(int idTarget)
{
    for (int k = 0; k < kPerformSources; ++k)
        if (!locks[k] && (idTarget == -1 || idTarget == k + 1))
            performValues[k].current = getPerformValue(k);
    if (idTarget == -1 || idTarget == kPerVol)
        performVolume.current = getPerformVolumeValue();
}

void QuasarPreset::computePerCurFromXY(bool bUpdateValues, int idTarget)
{
    const CStoreLock lock(m_Mutex);
    findNearestSnapshot();
    if (bUpdateValues)
        updatePerformValues(idTarget);
}

void QuasarPreset::computePerXYFromCur(bool bUpdateValues, int idTarget)
{
    const CStoreLock lock(m_Mutex);
    const int iSnapshot = std::clamp<int>(PerCur, 0, 7);
    RemixY = iSnapshot > 3 ? 0.0f : 1.0f;
    RemixX = float(iSnapshot % 4) / 3.0f;
    if (bUpdateValues)
        updatePerformValues(idTarget);
}

// Called when a control was turned: changes the snapshot next to the pad's position so that the mix gives the control's
// value
void QuasarPreset::setRemixPadPerformValueFromCurrentValue(int iControl)
{
    const CStoreLock lock(m_Mutex);
    const int iBlock = iControl == kPerVol ? kVolumeBlock : iControl;
    const int iSnapshot = std::clamp<int>(PerCur, 0, 7);
    PerformValueBlock& block = performBlock(iBlock);
    if (SnapUpd == 2 && m_aActiveSnapshot[iBlock] != iSnapshot) {
        block.snapshot[m_aActiveSnapshot[iBlock]] = block.pending;
        m_aActiveSnapshot[iBlock] = iSnapshot;
        block.pending = block.snapshot[iSnapshot];
    }
    const float fMissing = block.current - mixSnapshots(iBlock);
    float aWeights[8];
    computePerformWeightsFromXY(aWeights, RemixX, RemixY);
    if (fMissing != 0.0f && aWeights[iSnapshot] > 0.0f)
        block.snapshot[iSnapshot] = block.snapshot[iSnapshot] + fMissing / aWeights[iSnapshot];
}

} // namespace QuasarSharedLib2
