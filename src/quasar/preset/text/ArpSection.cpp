// The five arpeggiators. Old presets have a single one, which may stand in any of their places
#include "quasar/preset/text/PresetSections.h"
#include <algorithm>

namespace QuasarSharedLib2 {

// line() works both ways: it writes the value when saving and sets it when loading, so one list of
// lines serves for both.
static void SharedLines(SectionLines& text, QuasarPreset& preset)
{
    text.line(kArpAmp, preset.ArpAmp);
    text.line(kArpPan, preset.ArpPan);
    text.line(kArpTCrs, preset.ArpTCrs);
    text.line(kArpTFine, preset.ArpTFine);
}

static void ControlLines(SectionLines& text, ArpSettings& arp)
{
    text.line(kArpMode, arp.Mod);
    text.line(kArpOct, arp.Oct);
    text.line(kArpKVel, arp.KVl);
    text.line(kArpSplit, arp.Spl);
    text.line(kArpLatch, arp.Lat);
}

// A single arpeggiator's signals and triggers are written in all five places; quantisation and sync are each place's
static void TriggerLine(SectionLines& text, ArpSettings const& from, ArpSettings& arp, int iPattern)
{
    int iTrigger = from.Trig[iPattern];
    // In ZPM mode 1 is written as 2. The change is made to a copy, so saving leaves the preset as
    // it is.
    if (!text.isLoading() && text.saver()->getZPMMode() && iTrigger == 1)
        iTrigger = 2;
    text.line(kArpTrig, iTrigger);
    // The text may hold any number, so 9 becomes 7. Both fields are set, so that they agree after
    // loading.
    if (text.isLoading())
        arp.Trig[iPattern] = arp.storedTrig[iPattern] = std::clamp(iTrigger, 0, 7);
}

static void ArpLines(SectionLines& text, QuasarPreset& preset, int iArp)
{
    // arpIndex() says whose signals stand for this place; both references may mean the same
    // arpeggiator.
    ArpSettings &arp = preset.arps[iArp], &signals = preset.arps[preset.arpIndex(iArp)];
    for (int p = 0; p < (preset.LegV1Arp ? kQuasarArpPatterns : 1); ++p) {
        text.line(kArpRate, signals.Rat[p]);
        text.line(kArpShuff, signals.Shf[p]);
        text.line(kArpSustn, signals.Sus[p]);
        TriggerLine(text, signals, arp, p);
        text.line(kArpQuant, arp.Quant[p]);
    }
    ControlLines(text, signals);
    text.line(kArpCur, signals.Cur);
    text.line(kArpSync, arp.Sync);
}

// Versions 91 to 136
static void OldArpLines(SectionLines& text, QuasarPreset& preset, int iArp)
{
    ArpSettings& arp = preset.arps[iArp];
    ControlLines(text, arp);
    // Set first because texts before version 105 end after the control lines. Later ones replace
    // these values below.
    arp.Trig[0] = arp.storedTrig[0] = arp.Quant[0] = 0;
    arp.Sync = false;
    if (text.hadBefore(105))
        return;
    text.line(kArpCur, arp.Cur);
    text.line(kArpShuff, arp.Shf[0]);
    text.line(kArpSustn, arp.Sus[0]);
    text.line(kArpRate, arp.Rat[0]);
    text.line(kArpQuant, arp.Quant[0]);
    TriggerLine(text, arp, arp, 0);
    text.line(kArpSync, arp.Sync);
}

static void UseSingleArp(QuasarPreset& preset, int iArp)
{
    // The number can come from the text, and it has to be a valid index of an arpeggiator.
    preset.legacyArp = std::clamp(iArp, 0, kQuasarArps - 1);
    preset.LegV1Arp = true;
}

// Before version 91 there is one arpeggiator, and its patterns follow among the modulators
static void SingleArpLines(SectionLines& text, QuasarPreset& preset)
{
    // Texts this old lack most of the lines, so what the preset had before must go first.
    if (text.hadBefore(9)) {
        preset.clearArp();
        preset.ArpSourc = 0;
    }
    UseSingleArp(preset, 0);
    ArpSettings& arp = preset.arps[0];
    if (text.hadBefore(9)) {
        int iMode = 0;
        text.line(kArpMode, iMode);
        SharedLines(text, preset);
        text.line(kArpOct, arp.Oct);
        // The mode was a whole number and is now a signal from 0 to 1: 3 becomes 3/7, about 0.43,
        // and times 7 and rounded that is 3 again.
        arp.Mod.m_fValue = std::clamp(float(iMode) / 7.0f, 0.0f, 1.0f);
        return;
    }
    text.line(kArpMode, arp.Mod);
    SharedLines(text, preset);
    text.line(kArpOct, arp.Oct);
    text.line(kArpKVel, arp.KVl);
    text.line(kArpSplit, arp.Spl);
    text.line(kArpSrc, preset.ArpSrc);
    text.line(kArpLatch, arp.Lat);
}

// Versions 91 to 104: the current pattern is one number for all
static bool ReadCurrentPattern(QuasarLoadManager& loader, QuasarPreset& preset)
{
    int iPatterns, iCurrent;
    if (!loader.readIntValue(iPatterns, "arpNum") || !loader.readIntValue(iCurrent, "arpCur"))
        return false;
    // Spreads the patterns over 0 to 1: the third of four, number 2, gives 2/3. With fewer than
    // two patterns the divisor would be 0 or less, hence the plain 0.
    for (ArpSettings& arp : preset.arps)
        arp.Cur.m_fValue = iPatterns < 2 ? 0.0f : std::clamp(float(iCurrent) / float(iPatterns - 1), 0.0f, 1.0f);
    return true;
}

bool arpSection(SectionLines& text, QuasarPreset& preset)
{
    // Texts before version 107 have no line for this, and the value of the preset loaded before
    // must not stay.
    if (text.isLoading())
        preset.LegArpKl = false;
    if (!text.section(kSectionArp))
        return false;
    if (text.hadBefore(91)) {
        SingleArpLines(text, preset);
        return true;
    }
    SharedLines(text, preset);
    text.line(kArpSrc, preset.ArpSrc);
    if (text.hasSince(132))
        text.line(kArpSourc, preset.ArpSourc);
    if (text.hasSince(107))
        text.line(kLegArpKl, preset.LegArpKl);
    // Has to come before the loop, since ArpLines() asks LegV1Arp how many patterns to go through,
    // and after ArpSourc, which names the place of the single arpeggiator.
    if (text.hasSince(137)) {
        text.line(kLegV1Arp, preset.LegV1Arp);
        if (text.isLoading() && preset.LegV1Arp)
            UseSingleArp(preset, preset.ArpSourc);
    }
    for (int a = 0; a < kQuasarArps; ++a)
        text.hadBefore(137) ? OldArpLines(text, preset, a) : ArpLines(text, preset, a);
    return true;
}

bool QuasarPreset::saveArps(QuasarSaveManager& saver, bool bModulation)
{
    SectionLines text(saver, bModulation);
    arpSection(text, *this);
    // Pattern by pattern, in the same order as loadArps(). Note that saveArp() takes the
    // arpeggiator first, loadArp() the pattern.
    for (int p = 0; p < kQuasarArpPatterns; ++p)
        for (int a = 0; a < kQuasarArps; ++a)
            saveArp(saver, a, p);
    return true;
}

bool QuasarPreset::loadArps(QuasarLoadManager& loader)
{
    // Held until all patterns are read, also when loading stops early with false.
    const std::lock_guard lock(m_Mutex);
    SectionLines text(loader);
    if (!arpSection(text, *this))
        return false;
    if (loader.getVersion() < 91)
        return true;
    // In these versions OldArpLines() returns before the line for the current pattern, so Cur is
    // set here for all arpeggiators.
    if (loader.getVersion() < 105 && !ReadCurrentPattern(loader, *this))
        return false;
    for (int p = 0; p < kQuasarArpPatterns; ++p)
        for (int a = 0; a < kQuasarArps; ++a)
            if (!loadArp(loader, p, a))
                return false;
    return true;
}
}
