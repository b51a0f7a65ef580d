#include "quasar/AudioInterface.h"
#include "quasar/PlayingThread.h"
#include "quasar/ShellInterface.h"
#include "quasar/sampleinstrument/MotionRecorder.h"
#include "quasar/sampleinstrument/SampleQuasarPreset.h"
#include <cmath>

// Takes become curves that move the sources' positions, heights and volumes. The handle rests in the middle of its
// motion, the volume at its peak
namespace QuasarSharedLib2 {

static constexpr int kMotionSlot = 5, kCentreSlot = 6, kVolumeSlot = 8; // of the signals that motion drives
static constexpr int kConstant = 16;                                    // "Max", a note property that is always 1

bool SampleQuasarPreset::hasMotion(int iCurve) const
{
    return msegs[iCurve].envelope.getNumPoints() > 3; // a cleared curve has three
}

// The curve whose times count for all; -1: there is no motion
int SampleQuasarPreset::getFirstMotionCurve() const
{
    for (int i = 0; i < kMotionCurves; ++i)
        if (hasMotion(i))
            return i;
    return -1;
}

bool SampleQuasarPreset::motionRecordDataExists() { return getFirstMotionCurve() != -1; }

float SampleQuasarPreset::getMotionLength() const
{
    const int i = getFirstMotionCurve();
    return i == -1 ? 0.0f : msegs[i].envelope.maxX();
}

// Called after each change of curves: the display reads these shapes for each block
void SampleQuasarPreset::updateMotionShapes()
{
    MotionRecorder::Shape aShapes[kMotionCurves];
    for (int i = 0; i < kMotionCurves; ++i)
        if (hasMotion(i)) {
            Envelope const& curve = msegs[i].envelope;
            aShapes[i] = { true, curve.getMin(0) == curve.getMax(0), MiddleOf(curve) };
        }
    const std::lock_guard<std::recursive_mutex> lock(m_Mutex);
    std::copy(std::begin(aShapes), std::end(aShapes), m_pMotion->shapes);
}

// In the loop of a height, the end gets the level of the start, so they meet without a jump. LoopEnd keeps the end's
// own level
void SampleQuasarPreset::closeMotionLoop(int iCurve, Envelope& curve, int iStart, int iEnd)
{
    if (iCurve / kQuasarSources != kMotionY || curve.empty())
        return;
    quick.LoopEnd[iCurve % kQuasarSources] = curve.getValue(iEnd, 0);
    curve.setValue(iEnd, curve.getValue(iStart, 0), 0);
    curve.resetCache();
}

// Where there is motion already, only the parts during which the handle was held replace it
void SampleQuasarPreset::recordIntoCurve(int iCurve, std::vector<MotionFrame> const& vFrames, float fLength,
                                         bool bFirstTake)
{
    const int iKind = iCurve / kQuasarSources, s = iCurve % kQuasarSources;
    const bool bVolume = iKind == kMotionVolume, bOver = hasMotion(iCurve);
    MotionRecorder::Handle const& handle = m_pMotion->handles[bVolume][s];
    if (!bFirstTake && handle.held.empty())
        return;

    MsegSettings& mseg = msegs[iCurve];
    std::vector<std::pair<float, float>> vPoints;
    float fLoopStart = 0.0f, fLoopEnd = fLength;
    if (bOver) {
        Envelope const& old = mseg.envelope;
        const auto limited = [&](int iPoint) { return std::clamp(iPoint, 0, old.getNumPoints() - 1); };
        const int iLoopEnd = limited(mseg.LoopE);
        fLoopStart = old.getX(limited(mseg.LoopS));
        fLoopEnd = old.getX(iLoopEnd);
        // The old motion as it was heard when the take began: the handle may have moved since the last take. If the
        // handle was held from the start, its position from before counts
        MotionFrame const& then = handle.covers(0.0f) ? m_pMotion->before : vFrames[0];
        const float fMiddle = MiddleOf(old), fThen = then.values[iKind][s];
        for (int n = 0; n < old.getNumPoints(); ++n) {
            const bool bLoopEnd = iKind == kMotionY && n == iLoopEnd;
            const float f = bLoopEnd ? quick.LoopEnd[s].Get() : old.getValue(n, 0);
            if (!handle.covers(old.getX(n)))
                vPoints.emplace_back(old.getX(n), std::clamp(bVolume ? f * fThen : f - fMiddle + fThen, 0.0f, 1.0f));
        }
    }
    const int iLast = int(std::ceil(fLength * MotionRecorder::kFramesPerSecond));
    for (int n = 0; n <= iLast; ++n) {
        const float fTime = std::min(float(n) / MotionRecorder::kFramesPerSecond, fLength);
        if (!bOver || handle.covers(fTime))
            vPoints.emplace_back(fTime, vFrames[std::min(size_t(n), vFrames.size() - 1)].values[iKind][s]);
    }
    std::stable_sort(vPoints.begin(), vPoints.end(), [](auto const& a, auto const& b) { return a.first < b.first; });

    Envelope curve(2);
    curve.resize(int(vPoints.size()));
    for (auto const& [fTime, fValue] : vPoints)
        curve.insert(fTime, { fValue, 0.5f });
    const int iStart = curve.findNearest(fLoopStart), iEnd = curve.findNearest(fLoopEnd);
    closeMotionLoop(iCurve, curve, iStart, iEnd);
    const float fRest = bVolume ? curve.getMax(0) : MiddleOf(curve);
    if (bVolume)
        for (int n = 0; n < curve.getNumPoints(); ++n) // a curve that is silent throughout changes nothing
            curve.setValue(n, fRest > 0.0f ? curve.getValue(n, 0) / fRest : 1.0f, 0);
    {
        Envelope old(2); // deleted after the mutex is released
        const std::lock_guard<std::recursive_mutex> lock(m_Mutex);
        mseg.envelope.transfer(old);
        curve.transfer(mseg.envelope);
        mseg.LoopS = iStart;
        mseg.LoopE = iEnd;
        prepareMotionCurve(iCurve);
    }
    const int id = (bVolume ? kAAmp : iKind == kMotionY ? kContrl5 : kContrl1) + s;
    setFloat(id, fRest);
    notify(id);
}

// Makes a curve loop, in time with the host
void SampleQuasarPreset::prepareMotionCurve(int iCurve)
{
    constexpr int kStretch = 2;
    MsegSettings& mseg = msegs[iCurve];
    mseg.Loop = kLoopContinuous;
    mseg.Sync = true;
    mseg.Mode = kStretch;
    mseg.Trig = quick.PlayMode == kQuickArp; // there, motion goes on from note to note
}

void SampleQuasarPreset::storeMotionMSEGs()
{
    std::vector<MotionFrame> vFrames;
    {
        const CStoreLock lock(m_Mutex);
        vFrames.swap(m_pMotion->frames);
        vFrames.resize(size_t(std::exchange(m_pMotion->numFrames, 0)));
    }
    if (vFrames.empty())
        return;
    if (quick.RecordMode == kRecordTouch) {
        constexpr float kRate = MotionRecorder::kFramesPerSecond, kShortest = 4.0f / kRate;
        const bool bFirstTake = !motionRecordDataExists();
        float fLength = getMotionLength(); // of all takes
        if (bFirstTake) {
            fLength = float(vFrames.size()) / kRate;
            if (const float fRelease = m_pMotion->lastRelease; fRelease >= kShortest)
                fLength = std::min(fLength, std::round(fRelease * kRate) / kRate); // without the release of the notes
        }
        const OnlyHere guard(*this);
        for (int i = 0; i < kMotionCurves; ++i)
            recordIntoCurve(i, vFrames, fLength, bFirstTake);
    }
    renewHeightRouting();
    followMotionCurves();
    readMotionTimes();
    for (QuasarParamID id : { kQARecordLoopStart, kQARecordLoopEnd, kQARecordDuration })
        notify(id);
}

// Routings

void SampleQuasarPreset::routeMotionTo(ControlSignal* pPosition, int iSource)
{
    if (!hasMotion(iSource)) {
        switchSlot(pPosition, kMotionSlot, false);
        switchSlot(pPosition, kCentreSlot, false);
        return;
    }
    const float fDepth = 0.5f * quick.RecordDepthX;
    connect(pPosition, kMotionSlot, kModMseg, iSource, 0.5f + fDepth);
    connect(pPosition, kCentreSlot, kModNoteProperty, kConstant, 0.5f - fDepth * MiddleOf(msegs[iSource].envelope));
}

void SampleQuasarPreset::routeMotionToLoopEnds() // which are the handles of C and D
{
    for (int i = 0; i < 2; ++i)
        routeMotionTo(signalOf(kAEnd + i), 2 + i);
}

void SampleQuasarPreset::setDepthsOfMotionX()
{
    for (int s = 0; s < kQuasarSources; ++s)
        routeMotionTo(signalOf(kAPos + s), s);
    routeMotionToLoopEnds();
}

void SampleQuasarPreset::followMotionCurves()
{
    setDepthsOfMotionX();
    for (int s = 0; s < kQuasarSources; ++s) {
        const int iCurve = kMotionVolume * kQuasarSources + s;
        if (hasMotion(iCurve))
            connect(signalOf(kAAmp + s), kVolumeSlot, kModMseg, iCurve, 1.0f);
        else
            switchSlot(signalOf(kAAmp + s), kVolumeSlot, false);
    }
    assignMotionMSEGsToWaveformYTargets();
    updateMotionShapes();
}

// Clearing

void SampleQuasarPreset::clearMotionCurve(int iCurve)
{
    clearMseg(iCurve);
    const std::lock_guard<std::recursive_mutex> lock(m_Mutex);
    msegs[iCurve].LoopS = msegs[iCurve].LoopE = 0;
    prepareMotionCurve(iCurve);
}

void SampleQuasarPreset::clearMotionEnvelopes()
{
    for (int i = 0; i < kMotionCurves; ++i)
        clearMotionCurve(i);
    followMotionCurves();
}

// iWhich: three for each source, which are position, height, volume
void SampleQuasarPreset::clearMotionRecordingPartial(int iWhich)
{
    if (iWhich < 0 || iWhich >= kMotionCurves)
        return;
    clearMotionCurve(iWhich % kNumMotionKinds * kQuasarSources + iWhich / kNumMotionKinds);
    followMotionCurves();
    if (!motionRecordDataExists())
        setAndNotify(kQARecordingPresent, 0);
}

// Loop and length. The length's knob is a share of 64 beats, the loop's knobs are shares of the length

static constexpr float kMostBeats = 64.0f;

float SampleQuasarPreset::getMotionSeconds(float fDuration) { return fDuration * kMostBeats * 60.0f / getTempo(); }

void SampleQuasarPreset::readMotionTimes()
{
    const int i = getFirstMotionCurve();
    if (i == -1)
        return;
    MsegSettings const& mseg = msegs[i];
    const float fLength = mseg.envelope.maxX();
    const auto share = [&](int iPoint) {
        const float fTime = mseg.envelope.getX(std::clamp(iPoint, 0, mseg.envelope.getNumPoints() - 1));
        return std::clamp(fTime / fLength, 0.0f, 1.0f);
    };
    if (fLength <= 0.0f)
        return;
    const CStoreLock lock(m_Mutex);
    quick.RecordDuration = std::min(fLength / getMotionSeconds(1.0f), 1.0f);
    quick.RecordLoopStart = share(mseg.LoopS);
    quick.RecordLoopEnd = share(mseg.LoopE);
}

// After loading. Depths are only stored in the routings
void SampleQuasarPreset::readMotion()
{
    updateMotionShapes();
    readMotionTimes();
    for (int s = 0; s < kQuasarSources; ++s)
        if (ControlSignal const& position = sources[s].Pos;
            hasMotion(s) && position.isSlotActive(kMotionSlot) && position.getSlotSelector(kMotionSlot) == kModMseg) {
            quick.RecordDepthX = std::clamp(2.0f * position.getSlotDepth(kMotionSlot) - 1.0f, 0.0f, 1.0f);
            break;
        }
    readDepthOfHeightMotion();
    routeMotionToLoopEnds(); // old sounds don't have these routings
}

// f(MsegSettings&, the motion curve's number)
template <class F> void SampleQuasarPreset::editMotionLoops(F&& f)
{
    {
        const std::lock_guard<std::recursive_mutex> lock(m_Mutex);
        for (int i = 0; i < kMotionCurves; ++i)
            if (hasMotion(i))
                f(msegs[i], i);
    }
    updateMotionShapes();
}

void SampleQuasarPreset::setMSEGStartLoopFromParamValue(float fValue)
{
    const float fTime = fValue * getMotionLength();
    editMotionLoops([&](MsegSettings& mseg, int i) {
        mseg.LoopS = mseg.envelope.findNearest(fTime);
        moveMotionLoopEnd(i, mseg.LoopE);
    });
}

void SampleQuasarPreset::setMSEGEndLoopFromParamValue(float fValue)
{
    const float fTime = fValue * getMotionLength();
    editMotionLoops([&](MsegSettings& mseg, int i) { moveMotionLoopEnd(i, mseg.envelope.findNearest(fTime)); });
}

// The old end of the loop gets back its own level
void SampleQuasarPreset::moveMotionLoopEnd(int iCurve, int iEnd)
{
    MsegSettings& mseg = msegs[iCurve];
    const int iLast = mseg.envelope.getNumPoints() - 1;
    if (iCurve / kQuasarSources == kMotionY)
        mseg.envelope.setValue(std::clamp<int>(mseg.LoopE, 0, iLast), quick.LoopEnd[iCurve % kQuasarSources], 0);
    mseg.LoopE = std::clamp(iEnd, 0, iLast);
    closeMotionLoop(iCurve, mseg.envelope, std::clamp<int>(mseg.LoopS, 0, iLast), mseg.LoopE);
}

void SampleQuasarPreset::setMSEGDurationFromParamValue(float fValue)
{
    // Curves without a length couldn't be stretched again
    constexpr float kShortest = 1.0f / MotionRecorder::kFramesPerSecond;
    const float fLength = std::max(getMotionSeconds(fValue), kShortest);
    editMotionLoops([&](MsegSettings& mseg, int) {
        const float fFirst = mseg.envelope.minX();
        mseg.envelope.stretchPointsX(fFirst, mseg.envelope.maxX(), fFirst, fLength);
    });
    notify(kQARecordLoopStart);
    notify(kQARecordLoopEnd);
}

// Values that are drawn while motion plays; -1: none. Called on the audio thread, with the preset's mutex held

float SampleQuasarPreset::getMotionPosition(int iCurve, float fDepth, int iControl)
{
    MotionRecorder::Shape const* const p = m_pMotion->shapes;
    const int s = iCurve % kQuasarSources;
    MotionRecorder::Shape const &x = p[s], &y = p[kMotionY * kQuasarSources + s];
    QuasarAudioInterface* const pEngine = getShellInterface()->getAudio();
    if (!quick.RecordingPresent || quick.RecordEnable || !pEngine || !x.there || !y.there || (x.flat && y.flat))
        return -1.0f;
    const float fMoved = (pEngine->getCurrentModValue(kModMseg, iCurve) - p[iCurve].middle) * fDepth;
    return std::clamp(fMoved + performValues[iControl].current, 0.0f, 1.0f);
}

float SampleQuasarPreset::getMotionXPosForSource(int iSource)
{
    return getMotionPosition(iSource, quick.RecordDepthX, iSource);
}

float SampleQuasarPreset::getMotionYPosForSource(int iSource)
{
    return getMotionPosition(kMotionY * kQuasarSources + iSource, quick.RecordDepthY, 4 + iSource);
}

float SampleQuasarPreset::getMotionVolumeForSource(int iSource)
{
    QuasarAudioInterface* const pEngine = getShellInterface()->getAudio();
    if (!quick.RecordingPresent || quick.RecordEnable || !pEngine)
        return -1.0f;
    const float fLevel = pEngine->getCurrentModValue(kModMseg, kMotionVolume * kQuasarSources + iSource);
    return std::clamp(sources[iSource].Amp.m_fValue * fLevel, 0.0f, 1.0f);
}

// The playhead, on a time line of at least eight beats
float SampleQuasarPreset::getMotionDurationPos()
{
    const float fLength = std::max(getMotionSeconds(quick.RecordDuration), getMotionSeconds(8.0f / kMostBeats));
    if (isRecordingMotion())
        return m_pMotion->time / fLength;
    QuasarAudioInterface* const pEngine = getShellInterface()->getAudio();
    const float fTime = pEngine ? pEngine->getMsegTime() : 0.0f;
    return fTime >= getMotionLength() ? 0.0f : std::max(fTime / fLength, 0.0f);
}

} // namespace QuasarSharedLib2
