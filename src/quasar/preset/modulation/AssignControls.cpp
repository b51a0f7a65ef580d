/*
 * Binds freed performance controls to signals of the preset, and adds an LFO, a filter or effects
 * where there is nothing to bind. QuasarPreset::autoAssignPerformControls makes one
 * PerformAssignment, which locks the preset and does its work in run. That first frees controls
 * and collects routings and candidate signals, then goes through the controls group by group, and
 * at last brings the snapshots up to date. The groups share m_aFree, and bind leaves controls
 * alone that aren't marked there. Their order counts, because an earlier group may take a control
 * or an LFO that a later one asks for.
 */
#include "platform/Paths.h"
#include "quasar/ElementModes.h"
#include "quasar/Morphing.h"
#include "quasar/preset/modulation/SlotWalk.h"
#include <algorithm>

// Assigns performance controls automatically: fixed preferences choose each control's targets among the parameters that
// the sound uses
namespace QuasarSharedLib2 {

// One run. Controls: 0 to 7 are four columns of two knobs, 8 to 11 the axes of two pads, 12 to 15 an envelope
class PerformAssignment
{
public:
    // Members are initialised in the order of their declaration, so the mutex is held from here
    // until the object is destroyed, except within aside.
    PerformAssignment(QuasarPreset& preset, bool bResetAll, int iTarget, bool bTremolo, bool bColumn)
        : m_Preset(preset), m_Lock(preset.m_Mutex), m_bResetAll(bResetAll), m_iTarget(iTarget), m_bTremolo(bTremolo),
          m_bColumn(bColumn)
    {}
    void run();

private:
    typedef std::vector<ControlSignal*> TSignals;
    struct TRouting
    {
        // Points into the preset, so a routing is valid only as long as the signal and the order
        // of its slots stay as they are.
        ControlSignalCSD* m_pSignal;
        int m_iSlot;
    };

    void clearControls();
    void findModulation();
    void findCandidates();
    void assignEnvelope();
    void assignTimbre();
    void assignFilter();
    void assignEffects();
    void assignModulation();
    void assignPads();
    void assignPadsOfElements();
    void finish();

    // Leaves m_aFree as it is, so a second call for the same control goes through as well.
    // assignFilter uses this to bind the filters of several racks to one knob.
    void bind(int iControl, const char* pLabel, TSignals const& vTargets, float fDepth = 1.0f)
    {
        if (m_aFree[iControl])
            m_Preset.assignPerformKnob(iControl, pLabel, vTargets, fDepth);
    }
    void bindFilter(FilterSettings& filter)
    {
        bind(1, "Cutoff", { &filter.Cut });
        bind(5, "Resonance", { &filter.Res });
    }
    // Each control is tested by itself, so one may be bound while the other keeps its old target.
    void bindPair(int iA, const char* pA, TSignals const& vA, int iB, const char* pB, TSignals const& vB,
                  float fDepthB = 1.0f)
    {
        bind(iA, pA, vA);
        bind(iB, pB, vB, fDepthB);
    }
    // Writes both the current snapshot and the value in use, so that the two agree at once.
    void setControl(int iControl, float fValue)
    {
        m_Preset.writeSnapshot(iControl, std::clamp<int>(m_Preset.PerCur, 0, 7), fValue);
        m_Preset.performValues[iControl].current = fValue;
    }
    // Runs f without the mutex, because it reads files or makes objects
    template <class F> void aside(F&& f)
    {
        // Gives up this object's own hold on the recursive mutex; a caller that holds it too keeps
        // it locked. Otherwise other threads may get at the preset while f runs.
        m_Lock.unlock();
        f();
        m_Lock.lock();
    }
    template <class F> void forEachEffect(EffectType eType, F&& f) // calls f with each effect's parameters
    {
        // Asks for the type alone, so effects that are switched off are included.
        for (int r = 0; r < kQuasarRacks; ++r)
            for (int s = 0; s < kQuasarRackSlots; ++s)
                if (m_Preset.SltType[r][s] == eType)
                    f(m_Preset.effectParams[r][s]);
    }

    int spareLfo(); // -1: there is none
    void modulate(ControlSignal& target, int iSlot, int iLfo, int iDepth, const char* pDepth, int iRate,
                  const char* pRate);
    bool addTremolo(int iDepth, int iRate);
    void addVibrato();
    void addDefaultEffects();

    QuasarPreset& m_Preset;
    std::unique_lock<std::recursive_mutex> m_Lock;
    const bool m_bResetAll;
    const int m_iTarget; // a control, from 1 on; -1: all
    const bool m_bTremolo, m_bColumn;

    // Marked by clearControls, and by run for the second knob of a column. addDefaultEffects takes
    // marks away again.
    bool m_aFree[kPerformSources] = {};
    int m_iSources = 0, m_iEffects = 0; // that are on
    bool m_bVolumeLfo = false;
    bool m_bPlainPads = true; // one pad is enough for morphing
    std::vector<TRouting> m_vRoutings;
    int m_iFirstLfo = -1, m_iFirstSequencer = -1;
    // Filled in pairs by findCandidates, so the two lists of a pair have the same length and
    // testing one of them for entries is enough.
    TSignals m_vAddSymmetry, m_vAddPartials, m_vAddEffect1, m_vAddEffect2, m_vSpecEffect1, m_vSpecEffect2,
        m_vFormantSize, m_vFormantCenter, m_vSymmetry, m_vOscillators, m_vGrainSize, m_vGrains, m_vPosition, m_vSpeed;
};

void PerformAssignment::run()
{
    QuasarPreset& p = m_Preset;
    // Has to be known before clearControls, which keeps an existing tremolo.
    for (int s = 0; s < p.Amp.m_uNumModulators; ++s)
        m_bVolumeLfo |= p.Amp.getSlotSelector(s) == kModLfo;
    m_bPlainPads =
        p.MorAll <= kMorphPad || !(p.getParamFloat(kASpOn, true) > 0.0f || p.getParamFloat(kAGrOn, true) > 0.0f);

    clearControls();
    // Targets count from 1 and controls from 0: target 2 is control 1, and 2 + 3 = 5 is the other
    // knob of that column.
    if (m_bColumn && m_iTarget >= 1 && m_iTarget <= 4)
        m_aFree[m_iTarget + 3] = true; // the caller has cleared it
    for (SourceSettings const& source : p.sources)
        m_iSources += source.On;
    for (auto const& rack : p.SltOn)
        m_iEffects += int(std::count(std::begin(rack), std::end(rack), true));
    // Comes after clearControls, because a depth can count as fixed once a freed control has been
    // taken off it.
    findModulation();
    findCandidates();

    assignEnvelope();
    assignTimbre();
    assignFilter();
    // Comes before the pads, since the default effects may claim controls 8 and 9.
    assignEffects();
    assignModulation();
    assignPads();
    finish();
}

void PerformAssignment::clearControls()
{
    QuasarPreset& p = m_Preset;
    const auto isUsed = [&](int i) {
        std::vector<SlotPlace> vPlaces;
        p.findRoutings(kModPerform, i, vPlaces);
        return !vPlaces.empty();
    };
    for (int i = 0; i < kPerformSources; ++i) {
        // A tremolo that was made here stays
        if (m_bVolumeLfo && m_bPlainPads &&
            ((i == 9 && p.labels[i] == "Tremolo") || (i == 8 && p.labels[i] == "Tremolo Rate")))
            continue;
        // With a single target, the other controls are passed over. With -1, a full reset frees
        // whatever gets here; otherwise a control in use is kept, unless it is one of the first 12
        // and has no label. isUsed comes last, as it searches the preset.
        if (m_iTarget == -1 ? !m_bResetAll && !(i < 12 && p.labels[i].empty()) && isUsed(i) : i != m_iTarget - 1)
            continue;
        m_aFree[i] = true;
        p.removeModulation(kModPerform, i, true);
        p.labels[i].clear();
        p.LblAto[i] = true;
    }
}

// Slots with a modulator that moves by itself and has a fixed depth
void PerformAssignment::findModulation()
{
    forEachSignal(m_Preset, [&](ControlSignalCSD& signal, int) {
        for (int s = 0; s < signal.m_uNumModulators; ++s) {
            const int iType = signal.getSlotSelector(s), iSource = signal.getSlotId(s);
            // Depths with modulators of their own are left out, because assignModulation moves the
            // fixed depth into a new slot and overwrites it.
            if (!signal.isSlotActive(s) || (iType != kModLfo && iType != kModMseg && iType != kModSequencer) ||
                signal.getSlotSignal(s)->m_uNumModulators)
                continue;
            if (iType == kModLfo) { // a synced ramp shapes notes, as an envelope does
                LfoSettings const& lfo = m_Preset.lfos[iSource];
                if (lfo.Sync && VXPathUtils::nameFromPath(lfo.shapePath) == "Ramp Up")
                    continue;
            }
            m_vRoutings.push_back({ &signal, s });
            // This is the first LFO in the order of the walk, which need not be the one with the
            // lowest number.
            if (iType == kModLfo && m_iFirstLfo == -1)
                m_iFirstLfo = iSource;
            if (iType == kModSequencer && m_iFirstSequencer == -1)
                m_iFirstSequencer = iSource;
        }
    });
}

void PerformAssignment::findCandidates()
{
    // Collects from each source that is on, so one control later moves the same parameter in all
    // of them.
    for (SourceSettings& source : m_Preset.sources) {
        if (!source.On)
            continue;
        const bool bGrains = source.GrOn && source.GrMode == kGranularGrains;
        const auto add = [](bool bIf, TSignals& vA, ControlSignal& a, TSignals& vB, ControlSignal& b) {
            if (bIf) {
                vA.push_back(&a);
                vB.push_back(&b);
            }
        };
        add(source.AdOn && !source.additiveShapeIsSine, m_vAddSymmetry, source.AdSym, m_vAddPartials, source.AdNOsc);
        // Effects and formants are offered only for a column. In exchange, assignTimbre leaves out
        // the position there.
        add(source.AdOn && m_bColumn, m_vAddEffect1, source.AdEP[1], m_vAddEffect2, source.AdEP[2]);
        add(source.SpOn && source.SpEOn[0] && m_bColumn, m_vSpecEffect1, source.SpEP[1], m_vSpecEffect2,
            source.SpEP[2]);
        add(source.SpOn && !source.SpEOn[0] && source.FmtAOn && m_bColumn, m_vFormantSize, source.FmtASi,
            m_vFormantCenter, source.FmtACe);
        add(source.VAOn, m_vSymmetry, source.VASym, m_vOscillators, source.VANOsc);
        add(bGrains, m_vGrainSize, source.GrSize, m_vGrains, source.GrDens);
        add((source.AdOn && source.AdMode) || bGrains || source.SpOn, m_vPosition, source.Pos, m_vSpeed, source.Strtch);
    }
}

void PerformAssignment::assignEnvelope()
{
    // Takes the first envelope only; the second one is left to assignModulation.
    AhdsrSettings& ahdsr = m_Preset.ahdsrs[0];
    bind(12, "Attack", { &ahdsr.Attck });
    bind(13, "Decay", { &ahdsr.Decay });
    bind(14, "Sustain", { &ahdsr.Sustn });
    bind(15, "Release", { &ahdsr.Relse });
}

// The fourth column
void PerformAssignment::assignTimbre()
{
    // The first list with entries wins, even if its controls turn out not to be free; later ones
    // aren't tried then. The number of oscillators gets a depth of 0.25 instead of 1, so the knob
    // moves it less far.
    if (!m_vAddSymmetry.empty())
        bindPair(3, "Symmetry", m_vAddSymmetry, 7, "Number Osc", m_vAddPartials, 0.25f);
    else if (!m_vAddEffect1.empty())
        bindPair(3, "Additive Eff 1", m_vAddEffect1, 7, "Additive Eff 2", m_vAddEffect2);
    else if (!m_vSpecEffect1.empty())
        bindPair(3, "Spectral Eff 1", m_vSpecEffect1, 7, "Spectral Eff 2", m_vSpecEffect2);
    else if (!m_vFormantSize.empty())
        bindPair(3, "Formant Size", m_vFormantSize, 7, "Formant Center", m_vFormantCenter);
    else if (!m_vSymmetry.empty())
        bindPair(3, "Symmetry", m_vSymmetry, 7, "Number Osc", m_vOscillators, 0.25f);
    else if (!m_vGrainSize.empty())
        bindPair(3, "Grain Size", m_vGrainSize, 7, "Grains", m_vGrains);
    else if (!m_vPosition.empty() && !m_bColumn)
        bindPair(3, "Start Pos", m_vPosition, 7, "Speed", m_vSpeed);
    else if (m_aFree[3] || m_aFree[7])
        addVibrato();
}

// The second column
void PerformAssignment::assignFilter()
{
    // Searches the main filters, then those of the sources, then the racks, and ends with the
    // first group that has a filter on. Only if none has one, and a knob is free for it, a main
    // filter is switched on.
    QuasarPreset& p = m_Preset;
    for (FilterSettings& filter : p.mainFilters)
        if (filter.On)
            return bindFilter(filter);
    for (SourceSettings& source : p.sources)
        for (FilterSettings& filter : source.F)
            if (filter.On)
                return bindFilter(filter);
    bool bFound = false; // the first one of each rack
    for (int r = 0; r < kQuasarRacks; ++r)
        for (int s = 0; s < kQuasarRackSlots; ++s)
            if (p.SltOn[r][s] && p.SltType[r][s] == kEffectFilter) {
                // There is no return here: the break ends the search in this rack only, and a
                // filter in the next rack is bound to the same knobs.
                bind(1, "Cutoff", { &p.effectParams[r][s][kFxFilCut] });
                bind(5, "Resonance", { &p.effectParams[r][s][kFxFilRes] });
                bFound = true;
                break;
            }
    if (bFound || !(m_aFree[1] || m_aFree[5]))
        return;
    constexpr int kLowPass12Clean = 4;
    FilterSettings& filter = p.mainFilters[0];
    filter.On = true;
    filter.Type = kLowPass12Clean;
    // With the cutoff at the top and no resonance, the added low pass takes away as little as it
    // can until a knob moves.
    resetSignal(filter.Cut, 1.0f);
    resetSignal(filter.Res, 0.0f);
    bindFilter(filter);
}

// The first column
void PerformAssignment::assignEffects()
{
    // If effects are on, the preset chooses among their parameters. Without them, grains get these
    // knobs, and without grains a delay and a reverb are added, though not for a column.
    if (m_iEffects > 0) {
        for (int i : { 0, 4 })
            if (m_aFree[i])
                m_Preset.autoAssignPerformEffectsParam(i);
    } else if (!m_vGrainSize.empty())
        bindPair(0, "Grain Size", m_vGrainSize, 4, "Grains", m_vGrains);
    else if ((m_aFree[0] || m_aFree[4]) && !m_bColumn)
        addDefaultEffects();
}

// The third column
void PerformAssignment::assignModulation()
{
    QuasarPreset& p = m_Preset;
    const bool bModulation = m_aFree[2] && !m_vRoutings.empty();
    bool bBound = false;
    if (bModulation) {
        p.labels[2] = "Modulation";
        // Starts fully turned up, because the depths below will hang on this control.
        p.writeSnapshot(2, std::clamp<int>(p.PerCur, 0, 7), 1.0f);
        for (TRouting const& routing : m_vRoutings) {
            ControlSignal& depth = *routing.m_pSignal->getSlotSignal(routing.m_iSlot);
            const int iSlot = depth.getFirstFreeSlot();
            bool bTaken = iSlot < 0;
            // addVibrato may have connected a collected depth to control 3 in the meantime, so the
            // slots are looked at again. Such a depth stays with its knob.
            for (int s = 0; s < depth.m_uMaxModulators; ++s)
                bTaken |= depth.getSlotSelector(s) == kModPerform;
            if (bTaken)
                continue;
            // The old depth moves to the control's slot, and the base becomes 0.5, which is no
            // modulation, so the control at 0 silences the routing. The value has to be read here
            // before the next line overwrites it.
            connectSlot(depth, iSlot, kModPerform, 2, depth.m_fValue);
            depth.m_fValue = 0.5f;
            bBound = true;
        }
    }

    // What control 6 gets depends on what the sound uses: the arpeggiator first, then an LFO, a
    // sequencer, the second envelope. Control 2 gets a partner to it only if there are no routings
    // to fade.
    ArpSettings& arp = p.arps[p.arpIndex(0)];
    AhdsrSettings& second = p.ahdsrs[1];
    const bool bNoRoutings = m_vRoutings.empty();
    // The setting is rounded to a mode from 0 to 7, and 0 counts as not in use: 0.05 gives
    // int(0.85) = 0, and 0.1 gives int(1.2) = 1.
    if (int(7.0f * arp.Mod.m_fValue + 0.5f) != 0) {
        bind(6, "Arp Mode", { &arp.Mod });
        if (bNoRoutings)
            bind(2, "Arp Octave", { &arp.Oct });
    } else if (m_iFirstLfo != -1)
        bind(6, "LFO Rate", { &p.lfos[m_iFirstLfo].Rate }, 0.5f);
    else if (m_iFirstSequencer != -1)
        bind(6, "Sequencer Sustain", { &p.sequencers[m_iFirstSequencer].Sustn });
    else if (p.AhdNum >= 2 && m_aFree[2] && bNoRoutings)
        bindPair(2, "Attack 2", { &second.Attck }, 6, "Release 2", { &second.Relse });
    else if (p.AhdNum >= 2)
        bind(6, "Attack 2", { &second.Attck });
    else if (!m_bTremolo) {
        // bBound tells whether control 2 has really got a routing; if so, it isn't given a second
        // task.
        if (!bBound)
            bind(2, "Arp Octave", { &arp.Oct });
        bind(6, "Arp Mode", { &arp.Mod });
    } else if (!(m_aFree[2] && m_aFree[6] && addTremolo(2, 6)) && !bBound)
        bind(2, "Attack 2", { &second.Attck });
}

// The pads

void PerformAssignment::assignPads()
{
    QuasarPreset& p = m_Preset;
    if (!m_bPlainPads)
        return assignPadsOfElements();
    // With one or two sources, two free axes are used for a tremolo, 9 for its depth and 8 for its
    // rate.
    if (m_iSources <= 2 && m_aFree[8] && m_aFree[9])
        addTremolo(9, 8);
    else {
        // X needs two sources and Y a third one. If the elements have positions of their own,
        // time, pitch and partials are moved together by one axis.
        const bool bFades = p.MorAll == kXFadeLine || p.MorAll == kXFadePad, bElements = p.MorAll > kMorphPad;
        if (m_iSources >= 2)
            bind(8, bFades ? "XFade X" : "Morph X",
                 bElements ? TSignals{ &p.MorTimeX, &p.MorPtchX, &p.MorAddX } : TSignals{ &p.MorAllX });
        if (m_iSources >= 3)
            bind(9, bFades ? "XFade Y" : "Morph Y",
                 bElements ? TSignals{ &p.MorTimeY, &p.MorPtchY, &p.MorAddY } : TSignals{ &p.MorAllY });
    }

    // An axis that an effect takes is no longer free for the sources
    bool aTaken[2];
    // Effects are asked only about free axes, as the call itself may bind the axis.
    for (int i = 0; i < 2; ++i)
        aTaken[i] = m_aFree[10 + i] && p.autoAssignPerformEffectsParam(10 + i);
    const auto bindRest = [&](const char* pX, TSignals const& vX, const char* pY, TSignals const& vY, float fDepthY) {
        if (!aTaken[0])
            bind(10, pX, vX);
        if (!aTaken[1])
            bind(11, pY, vY, fDepthY);
    };
    if (!m_vAddSymmetry.empty())
        bindRest("Symmetry", m_vAddSymmetry, "Number Osc", m_vAddPartials, 0.25f);
    else if (!m_vGrainSize.empty())
        bindRest("Grain Size", m_vGrainSize, "Grains", m_vGrains, 1.0f);
    else if (!m_vPosition.empty())
        bindRest("Start Pos", m_vPosition, "Speed", m_vSpeed, 1.0f);
}

// The elements of the sources are morphed separately: time, pitch and partials on the first pad, spectra and formants
// on the second one. Controls are taken whether they are free or not.
void PerformAssignment::assignPadsOfElements()
{
    QuasarPreset& p = m_Preset;
    const TSignals aFirst[2] = { { &p.MorTimeX, &p.MorPtchX, &p.MorAddX }, { &p.MorTimeY, &p.MorPtchY, &p.MorAddY } };
    const TSignals aSecond[2] = { { &p.MorSpecX, &p.MorFiltX }, { &p.MorSpecY, &p.MorFiltY } };
    const auto assign = [&](int iControl, TSignals const& vTargets) {
        // Even controls are X axes and odd ones Y: 8 and 10, 9 and 11. As on a plain pad, X needs
        // two sources and Y three.
        const int iAxis = iControl % 2;
        if (m_iSources >= 2 + iAxis)
            p.assignPerformKnob(iControl, iAxis ? "Morph Y" : "Morph X", vTargets, 1.0f);
    };
    if (m_iTarget == -1) {
        for (int iAxis = 0; iAxis < 2; ++iAxis) {
            assign(8 + iAxis, aFirst[iAxis]);
            assign(10 + iAxis, aSecond[iAxis]);
        }
        return;
    }
    const int iControl = m_iTarget - 1;
    if (iControl < 8 || iControl > 11)
        return;
    const auto isOn = [&](QuasarParamID id) { return p.getParamInt(id, true) != 0; };
    // The second pad gets the first set too if neither spectra nor grains are on, as there is then
    // no spectral position to move.
    if (isOn(kAAdOn) && (iControl < 10 || !(isOn(kASpOn) || isOn(kAGrOn))))
        return assign(iControl, aFirst[iControl % 2]);
    // What remains is the spectral position, if source 0 has spectra or grains, and the filter
    // position, if a filter is on, both for the axis of this control.
    TSignals vTargets;
    if (p.sources[0].SpOn || p.sources[0].GrOn)
        vTargets.push_back(aSecond[iControl % 2][0]);
    if (p.isAnySourceFilterOn(0))
        vTargets.push_back(aSecond[iControl % 2][1]);
    assign(iControl, vTargets);
}

// Modulation and effects that are added when there is nothing to control

int PerformAssignment::spareLfo()
{
    // Looks at the last LFO only. With LfoNum 2, index 1 is returned if nothing uses it; otherwise
    // LfoNum becomes 3 and index 2 is the new one. At kQuasarModulators there is no room for
    // another.
    QuasarPreset& p = m_Preset;
    if (p.LfoNum < 1)
        return -1;
    std::vector<SlotPlace> vPlaces;
    p.findRoutings(kModLfo, p.LfoNum - 1, vPlaces);
    if (vPlaces.empty())
        return p.LfoNum - 1;
    if (p.LfoNum >= kQuasarModulators)
        return -1;
    const int iNew = ++p.LfoNum - 1;
    aside([&] { p.clearLfo(iNew); });
    return iNew;
}

void PerformAssignment::modulate(ControlSignal& target, int iSlot, int iLfo, int iDepth, const char* pDepth, int iRate,
                                 const char* pRate)
{
    // Builds two levels: the LFO moves the target, and the control moves the depth of the LFO. The
    // slot is connected first, because its signal is what the control connects to. Depths of 0.75
    // lie above the neutral 0.5, so turning a control up raises what it moves.
    connectSlot(target, iSlot, kModLfo, iLfo, 0.5f); // silent until the control moves
    connectSlot(*target.getSlotSignal(iSlot), 0, kModPerform, iDepth, 0.75f);
    ControlSignal& rate = m_Preset.lfos[iLfo].Rate;
    rate.m_fValue = 0.35f;
    // Makes room for the control, which replaces whatever moved the rate through slot 0.
    rate.clearSlot(0);
    connectSlot(rate, 0, kModPerform, iRate, 0.75f);
    m_Preset.labels[iDepth] = pDepth;
    m_Preset.labels[iRate] = pRate;
    setControl(iDepth, 0.0f);
    setControl(iRate, 0.5f);
}

bool PerformAssignment::addTremolo(int iDepth, int iRate)
{
    ControlSignal& volume = m_Preset.Amp;
    // Refuses if an LFO already moved the volume at the start or no slot is left. assignModulation
    // then uses control 2 for something else.
    if (m_bVolumeLfo || volume.m_uNumModulators >= volume.m_uMaxModulators)
        return false;
    const int iLfo = spareLfo();
    // The number of modulators is also the index of the first slot behind them.
    if (iLfo >= 0)
        modulate(volume, volume.m_uNumModulators, iLfo, iDepth, "Tremolo", iRate, "Tremolo Rate");
    return iLfo >= 0;
}

void PerformAssignment::addVibrato()
{
    ControlSignal& tune = m_Preset.TuneFine;
    int iSlot = 0, iLfo = -1;
    // Looks for an LFO that already moves the tuning with a fixed depth. Its slot is reused, and
    // modulate sets its depth to 0.5, so this vibrato too is silent until the control goes up.
    // Other modulators alone rule out a vibrato. Without any, iSlot is still 0, the slot for a new
    // LFO.
    while (iSlot < tune.m_uNumModulators && !(tune.isSlotActive(iSlot) && tune.getSlotSelector(iSlot) == kModLfo &&
                                              !tune.getSlotSignal(iSlot)->m_uNumModulators))
        ++iSlot;
    if (iSlot < tune.m_uNumModulators)
        iLfo = m_Preset.LfoNum >= 1 ? tune.getSlotId(iSlot) : -1;
    else if (!tune.m_uNumModulators)
        iLfo = spareLfo();
    if (iLfo >= 0)
        modulate(tune, iSlot, iLfo, 3, "Vibrato", 7, "Vibrato Rate");
}

// A delay and a reverb, both silent until they are turned up
void PerformAssignment::addDefaultEffects()
{
    QuasarPreset& p = m_Preset;
    // Fills an empty slot of the first rack, then empties later slots of the same type in the
    // first iRacks racks. The search starts behind iSlot, so it spares the new effect. A slot that
    // has a type keeps it and is just switched on.
    const auto ensure = [&](int iSlot, EffectType eType, int iRacks) {
        p.SltOn[0][iSlot] = true;
        if (p.SltType[0][iSlot] != kEffectNone)
            return;
        aside([&] {
            p.setEffectType(0, iSlot, eType, false);
            for (int r = 0; r < iRacks; ++r)
                for (int s = iSlot + 1; s < kQuasarRackSlots; ++s)
                    if (p.SltType[r][s] == eType)
                        p.setEffectType(r, s, kEffectNone, false);
        });
    };
    const auto silence = [&](EffectType eType, int iPlace) {
        forEachEffect(eType, [&](ControlSignalCSD* pParams) { resetSignal(pParams[iPlace], 0.0f); });
    };
    const auto assign = [&](int iControl, const char* pLabel, EffectType eType, std::initializer_list<int> places) {
        forEachEffect(eType, [&](ControlSignalCSD* pParams) {
            TSignals vTargets;
            for (int iPlace : places)
                vTargets.push_back(&pParams[iPlace]);
            // This doesn't go through bind: the first effect takes the mark away, and bind would
            // then pass over further effects of the type. If there is no such effect, the control
            // stays free.
            p.assignPerformKnob(iControl, pLabel, vTargets, 1.0f);
            m_aFree[iControl] = false;
        });
    };
    ensure(0, kEffectDelay, kQuasarRacks);
    silence(kEffectDelay, kFxDelMix);
    ensure(1, kEffectAmbience, 1);
    silence(kEffectAmbience, kFxAcoMix);
    if (m_aFree[0])
        assign(0, "Reverb", kEffectAmbience, { kFxAcoMix });
    silence(kEffectAmbience, kFxAcoTime);
    if (m_aFree[4])
        assign(4, "Reverb Time", kEffectAmbience, { kFxAcoTime });
    // Without their marks, bind and the tremolo in assignPads leave these two axes to the delay.
    if (m_aFree[8] && m_aFree[9]) {
        assign(8, "Delay", kEffectDelay, { kFxDelMix });
        assign(9, "Delay Time", kEffectDelay, { kFxDelLRate, kFxDelRRate });
    }
}

void PerformAssignment::finish()
{
    QuasarPreset& p = m_Preset;
    // A partial assignment leaves PerModWl as it was. After a full reset, the label of control 2
    // is asked first, then that of control 5.
    if (m_bResetAll)
        p.PerModWl = p.labels[2] == "Modulation" ? 2 : !p.labels[5].empty() ? 1 : 12;
    bool aEmpty[8];
    // A snapshot counts as empty if it is 0 for all controls. This is found out before
    // initialiseSnapshots, which gets the result.
    for (int i = 0; i < 8; ++i)
        aEmpty[i] = std::all_of(std::begin(p.performValues), std::end(p.performValues),
                                [&](PerformValueBlock const& block) { return block.snapshot[i] == 0.0f; });
    p.initialiseSnapshots(m_bResetAll, m_aFree, aEmpty);
    p.computePerCurFromXY(true, m_iTarget);
    // Counts from 1, as m_iTarget does: for column 2, 2 + 4 = 6 means control 5, the one that run
    // has marked as free.
    if (m_bColumn && m_iTarget >= 1 && m_iTarget <= 4) // a column has two controls
        p.computePerCurFromXY(true, m_iTarget + 4);
    // Comes last, when the routings of the controls no longer change.
    p.updatePerformModulationCache();
}

void QuasarPreset::autoAssignPerformControls(bool bResetAll, int iTarget, bool bTremolo, bool bColumn)
{
    // The temporary lives until the end of this statement, so the lock is released once run has
    // returned.
    PerformAssignment(*this, bResetAll, iTarget, bTremolo, bColumn).run();
}

} // namespace QuasarSharedLib2
