#include "quasar/StringTables.h"
#include <iterator>

inline namespace vxdsp {

// clang-format off
static char const* const s_aQualities[] = { "Mobile", "Draft", "Good", "Great", "Ultra" };
static char const* const s_aPlayModes[] = { "Always", "Retrigger", "Legato" };
static char const* const s_aPolyphonies[] = {
    "Legato", "Mono", "2", "3", "4", "5", "6", "7", "8", "9", "10", "11", "12", "13", "14", "15", "16", "Customized",
};
static char const* const s_aGlideModes[] = { "Rate", "Time" };
static char const* const s_aVoicePriorities[] = { "Newest", "Oldest", "Lowest", "Highest" };
static char const* const s_aPartialViews[] = { "Amplitude", "Pitch Offset", "Pan" };
static char const* const s_aAdditiveModes[] = { "VA", "Resynth" };
static char const* const s_aShapeModes[] = { "Sine", "Complex" };
static char const* const s_aSpectralModes[] = { "Pitch", "Noise" };
static char const* const s_aGranularModes[] = { "Granular", "Sampler" };
static char const* const s_aPitchCorrections[] = { "One Note", "Octaves", "Fifths", "Octaves & Fifths", "Chromatic" };
static char const* const s_aMorphModes[] = {
    "XFade Lin", "Morph All Lin", "XFade XY", "Morph All XY", "Morph Elements Lin", "Morph Elements XY",
};
static char const* const s_aMorphSources[] = { "A-B", "C-D", "A-B-C-D" };
static char const* const s_aLoopModes[] = {
    "None", "Continuous", "Sustain", "Forward/Back", "All", "Start/End", "Start/Length",
};
static char const* const s_aKeyTracking[] = { "Off", "Key+PB", "Key" };
static char const* const s_aFilterTypes[] = {
    "LP 12dB Smooth", "LP 12dB Edgy", "LP 12dB Rich", "LP 12dB Sharp", "LP 12dB Clean", "LP 12dB Gritty",
    "LP 24dB Edgy", "LP 24dB Rich", "LP 60dB Smooth", "BP 6dB Smooth", "BP 6dB Edgy", "BP 6dB Rich", "BP 6dB Sharp",
    "BP 6dB Clean", "BP 6dB Gritty", "BP 12dB Edgy", "BP 12dB Rich", "HP 12dB Smooth", "HP 12dB Edgy", "HP 12dB Rich",
    "HP 6dB Sharp", "HP 12dB Clean", "HP 12dB Gritty", "HP 24dB Edgy", "HP 24dB Rich", "HP 60dB Smooth", "Bitcrusher",
    "Comb PM", "Comb Neg", "Comb Pos", "Compressor", "FM", "Formant", "Mech", "Notch", "Peaking", "Ring Mod", "Tube",
    "Downsample",
};
static char const* const s_aAdditiveEffects[] = {
    "None", "Harmonic", "Pulse/Saw", "Amp-Bright", "Amp-5 Mul", "Beating", "Stretch", "Shift", "Magnet", "Pitch-Harm",
    "Pitch-DblOdd", "Pitch-Unison", "Pitch-1245", "Spread", "Auto Pan", "Pan-Bright", "Pan-OddEven", "Pan-Unison",
    "Saw+Noise", "Simplify", "Noise", "Strum", "EQ", "Comb", "Filter", "Ripples",
};
static char const* const s_aSpectralEffects[] = {
    "None", "Smear", "Freq Shift", "Blur", "Bloom", "Cloud", "Gate", "Glide", "Metallize", "Shimmer", "Shuffle",
    "Freq Stretch",
};
static char const* const s_aEffectTypes[] = {
    "None", "Delay", "Classic Reverb", "Mod FX", "Distortion", "Multimode Filter", "Bandpass Filter", "Zest Compressor",
    "Bass Enhancer", "Pan", "Amp", "Acoustic Reverb", "Three Band EQ", "Band Reject", "", "", "", "", "", "", "Phaser",
    "Convolution Reverb", "Vintage Compressor", "Waveshaper",
};
static char const* const s_aRacks[] = { "Main", "A", "B", "C", "D" };
static char const* const s_aRolloffs[] = {
    "24dB LP", "18dB LP", "12dB LP", "6dB LP", "Off", "6dB HP", "12dB HP", "18dB HP", "24dB HP",
};
static char const* const s_aSourceRouting[] = {
    "F1/F2", "F1/FX A", "F2/FX A", "F1/FX B", "F2/FX B", "F1/FX C", "F2/FX C", "F1/FX D", "F2/FX D",
};
static char const* const s_aFilterRouting[] = { "FX Main", "FX A", "FX B", "FX C", "FX D" };
static char const* const s_aPerformOctaves[] = {
    "Off", "C-2", "C-1", "C0", "C1", "C2", "C3", "C4", "C5", "C6", "C7", "C8",
};
static char const* const s_aZoneTriggers[] = { "Attack", "Release", "First", "Legato" };
static char const* const s_aFadeModes[] = { "Linear", "Power" };
static char const* const s_aStartTypes[] = { "Always", "Round Robin", "Random Round Robin", "Keyswitch", "Controller" };
static char const* const s_aStartLogic[] = { "And", "Or", "Not" };
static char const* const s_aStartControllers[] = {
    "Control 1", "Control 2", "Control 3", "Control 4", "Control 5", "Control 6", "Control 7", "Control 8", "XYPad 1X",
    "XYPad 1Y", "XYPad 2X", "XYPad 2Y", "Env Attack", "Env Decay", "Env Sustain", "Env Release",
};
static char const* const s_aStartKeys[] = {
    "SNAP 1", "SNAP 2", "SNAP 3", "SNAP 4", "SNAP 5", "SNAP 6", "SNAP 7", "SNAP 8", "KEYSW1", "KEYSW2", "KEYSW3",
    "KEYSW4", "KEYSW5", "KEYSW6", "KEYSW7", "KEYSW8", "KEYSW9", "KEYSW10",
};
static char const* const s_aImportModes[] = { "Additive", "Spectral", "Add+Spec", "Granular", "Sampler" };
static char const* const s_aImportMappings[] = {
    "Single sample", "Octaves", "Two per octave", "One layer", "Four layers", "Unlimited",
};
static char const* const s_aImportKinds[] = { "Pitch", "Drum" };
static char const* const s_aImportDetails[] = { "Low", "Medium", "High", "Ultra" };
static char const* const s_aImportAccuracies[] = { "BestFreq", "GoodFreq", "GoodTime", "BestTime" };
static char const* const s_aHarmonies[] = { "Off", "One Note", "One Note & Octaves", "Fifths & Octaves" };
static char const* const s_aModTypes[] = {
    "None", "LFO", "AHDSR", "MSEG", "Sequencer", "Note Property", "Perform", "Envelope Follower", "Arp Sequencer",
    "MIDI",
};
static char const* const s_aModulators[] = {
    "1", "2", "3", "4", "5", "6", "7", "8", "9", "10", "11", "12", "13", "14", "15", "16",
};
static char const* const s_aNoteProperties[] = {
    "Velocity", "Key Follow Fixed", "Key Follow", "Aftertouch", "Speed", "Held", "FlipFlop", "FlipFlop 2", "Stepped 4",
    "Stepped 8", "Stepped 16", "Random 1", "Random 2", "Random 3", "Random 4", "Pitch Bend", "Max", "Polyphony",
    "ArpMod A1", "ArpMod A2", "ArpMod B1", "ArpMod B2", "ArpMod C1", "ArpMod C2", "ArpMod D1", "ArpMod D2",
    "Key Follow Pitch Fixed", "Key Follow Pitch", "Stepped A2", "Stepped A3", "Stepped A4", "Playhead A", "Playhead B",
    "Playhead C", "Playhead D",
};
static char const* const s_aPerformControls[] = {
    "Control 1", "Control 2", "Control 3", "Control 4", "Control 5", "Control 6", "Control 7", "Control 8", "XYPad 1X",
    "XYPad 1Y", "XYPad 2X", "XYPad 2Y", "Mod Attack", "Mod Decay", "Mod Sustain", "Mod Release", "Mod Wheel",
};
static char const* const s_aModWheelTargets[] = {
    "Control 1", "Control 2", "Control 3", "Control 4", "Control 5", "Control 6", "Control 7", "Control 8", "XYPad 1X",
    "XYPad 1Y", "XYPad 2X", "XYPad 2Y", "Mod Attack", "Mod Decay", "Mod Sustain", "Mod Release", "Control 1 Inv",
    "Control 2 Inv", "Control 3 Inv", "Control 4 Inv", "Control 5 Inv", "Control 6 Inv", "Control 7 Inv",
    "Control 8 Inv", "XYPad 1X Inv", "XYPad 1Y Inv", "XYPad 2X Inv", "XYPad 2Y Inv", "Mod Attack Inv", "Mod Decay Inv",
    "Mod Sustain Inv", "Mod Release Inv", "None",
};
static char const* const s_aFollowerSources[] = {
    "Source A", "Source B", "Source C", "Source D", "Filter 1", "Filter 2", "Master PreFX", "Master PostFX",
    "SideChain",
};
static char const* const s_aMidiControls[] = { "Ctrl A", "Ctrl B", "Ctrl C", "Ctrl D" };
static char const* const s_aMidiControllers[] = {
    "Off", "-", "- Learn -", "-", "MIDI CCs", "2 Breath", "3", "4 Foot", "5 PrtTim", "6 Data", "7 Vol", "8 Balnce", "9",
    "10 Pan", "11 Exp", "12", "13", "14", "15", "16 GP1", "17 GP2", "18 GP3", "19 GP4", "20", "21", "22", "23", "24",
    "25", "26", "27", "28", "29", "30", "31", "32", "33", "34", "35", "36", "37", "38", "39", "40", "41", "42", "43",
    "44", "45", "46", "47", "48", "49", "50", "51", "52", "53", "54", "55", "56", "57", "58", "59", "60", "61", "62",
    "63", "64 Sustn", "65 Porta", "66 Sosten", "67 Soft", "68", "69", "70 SndVar", "71 HarCnt", "72 RelTim",
    "73 AttTim", "74 Bright", "75", "76", "77", "78", "79", "80 GP5", "81 GP6", "82 GP7", "83 GP8", "84 PrtCtr", "85",
    "86", "87", "88", "89", "90", "91 FX1", "92 FX2", "93 FX3", "94 FX4", "95 PhDpth", "96 DtaInc", "97 DtaDec",
    "98 NRPN L", "99 NRPN M", "100 RPN L", "101 RPN M", "102", "103", "104", "105", "106", "107", "108", "109", "110",
    "111", "112", "113", "114", "115", "116", "117", "118", "119",
};
static char const* const s_aMonoModes[] = { "Off", "On (Base Channel 1)", "On (Base Channel 16)" };
static char const* const s_aModTriggers[] = { "On", "Off", "Voice On/Effects Off" };
static char const* const s_aRates[] = {
    "64", "32", "16", "8", "6", "4", "3", "2", "7/4", "6/4", "5/4", "1", "3/4", "1/2", "1/4*", "1/4", "1/4T", "1/8*",
    "1/8", "1/8T", "1/16*", "1/16", "1/16T", "1/32*", "1/32", "1/32T", "1/64*", "1/64", "1/64T", "1/128*", "1/128",
    "1/128T",
};
static char const* const s_aLongRates[] = {
    "8", "6", "4", "3", "2", "7/4", "6/4", "5/4", "1", "3/4", "1/2", "1/4*", "1/4", "1/4T", "1/8*", "1/8", "1/8T",
    "1/16", "1/32", "1/64", "1/128", "1/256", "1/512",
};
static char const* const s_aMsegModes[] = { "Normal", "Slide", "Stretch" };
static char const* const s_aStepModes[] = { "Value", "Length", "Swing" };
static char const* const s_aArpModes[] = { "Off", "Up", "Down", "Up/Down", "Down/Up", "As Played", "Random", "Chord" };
static char const* const s_aArpTriggers[] = {
    "Off", "On", "Snap To Rate", "Snap To 1/16", "Snap To 1/8", "Snap To 1/4", "Snap To 1/2", "Snap To 1/1",
};
static char const* const s_aSimpleArpTriggers[] = {
    "On", "Snap To Rate", "Snap To 1/16", "Snap To 1/8", "Snap To 1/4", "Snap To 1/2", "Snap To 1/1", "Off",
    "Customized",
};
static char const* const s_aArpLatches[] = { "Off", "Hold", "Add" };
static char const* const s_aArpStepViews[] = { "Velocity", "Tune", "Pan", "Swing", "Length", "Arp Mod 1", "Arp Mod 2" };
static char const* const s_aArpSources[] = { "All", "A", "B", "C", "D" };
static char const* const s_aSnaps[] = {
    "Off", "1/1", "1/2", "1/3", "1/4", "1/5", "1/6", "1/7", "1/8", "1/9", "1/10", "1/11", "1/12", "1/13", "1/14",
    "1/15", "1/16", "1/17", "1/18", "1/19", "1/20", "1/21", "1/22", "1/23", "1/24", "1/25", "1/26", "1/27", "1/28",
    "1/29", "1/30", "1/31", "1/32", "1/33", "1/34", "1/35", "1/36", "1/40", "1/44", "1/48", "1/52", "1/56", "1/60",
    "1/64", "1/68", "1/72", "1/76", "1/80", "1/84", "1/88", "1/92", "1/96",
};
static char const* const s_aCategories[] = {
    "", "Perform", "Source A:Basic", "Source A:Additive", "Source A:Spectral", "Source A:Pitch", "Source A:Formant",
    "Source A:Granular", "Source A:Sampler", "Source A:VA", "Source A:Synthesis", "Source A:Filter 1",
    "Source A:Filter 2", "Source A:Filter 3", "Source B:Basic", "Source B:Additive", "Source B:Spectral",
    "Source B:Pitch", "Source B:Formant", "Source B:Granular", "Source B:Sampler", "Source B:VA", "Source B:Synthesis",
    "Source B:Filter 1", "Source B:Filter 2", "Source B:Filter 3", "Source C:Basic", "Source C:Additive",
    "Source C:Spectral", "Source C:Pitch", "Source C:Formant", "Source C:Granular", "Source C:Sampler", "Source C:VA",
    "Source C:Synthesis", "Source C:Filter 1", "Source C:Filter 2", "Source C:Filter 3", "Source D:Basic",
    "Source D:Additive", "Source D:Spectral", "Source D:Pitch", "Source D:Formant", "Source D:Granular",
    "Source D:Sampler", "Source D:VA", "Source D:Synthesis", "Source D:Filter 1", "Source D:Filter 2",
    "Source D:Filter 3", "Morph", "Filter 1", "Filter 2", "Master", "Voices", "LFO:LFO 1", "LFO:LFO 2", "LFO:LFO 3",
    "LFO:LFO 4", "LFO:LFO 5", "LFO:LFO 6", "LFO:LFO 7", "LFO:LFO 8", "LFO:LFO 9", "LFO:LFO 10", "LFO:LFO 11",
    "LFO:LFO 12", "LFO:LFO 13", "LFO:LFO 14", "LFO:LFO 15", "LFO:LFO 16", "AHDSR:AHDSR 1", "AHDSR:AHDSR 2",
    "AHDSR:AHDSR 3", "AHDSR:AHDSR 4", "AHDSR:AHDSR 5", "AHDSR:AHDSR 6", "AHDSR:AHDSR 7", "AHDSR:AHDSR 8",
    "AHDSR:AHDSR 9", "AHDSR:AHDSR 10", "AHDSR:AHDSR 11", "AHDSR:AHDSR 12", "AHDSR:AHDSR 13", "AHDSR:AHDSR 14",
    "AHDSR:AHDSR 15", "AHDSR:AHDSR 16", "Sequencer:Sequencer 1", "Sequencer:Sequencer 2", "Sequencer:Sequencer 3",
    "Sequencer:Sequencer 4", "Sequencer:Sequencer 5", "Sequencer:Sequencer 6", "Sequencer:Sequencer 7",
    "Sequencer:Sequencer 8", "Sequencer:Sequencer 9", "Sequencer:Sequencer 10", "Sequencer:Sequencer 11",
    "Sequencer:Sequencer 12", "Sequencer:Sequencer 13", "Sequencer:Sequencer 14", "Sequencer:Sequencer 15",
    "Sequencer:Sequencer 16", "EnvFollower:EnvFollower 1", "EnvFollower:EnvFollower 2", "EnvFollower:EnvFollower 3",
    "EnvFollower:EnvFollower 4", "EnvFollower:EnvFollower 5", "EnvFollower:EnvFollower 6", "EnvFollower:EnvFollower 7",
    "EnvFollower:EnvFollower 8", "EnvFollower:EnvFollower 9", "EnvFollower:EnvFollower 10",
    "EnvFollower:EnvFollower 11", "EnvFollower:EnvFollower 12", "EnvFollower:EnvFollower 13",
    "EnvFollower:EnvFollower 14", "EnvFollower:EnvFollower 15", "EnvFollower:EnvFollower 16", "Arp:Arp All",
    "Arp:Arp A", "Arp:Arp B", "Arp:Arp C", "Arp:Arp D", "Effects Main", "Effects Main:Slot 1", "Effects Main:Slot 2",
    "Effects Main:Slot 3", "Effects Main:Slot 4", "Effects Main:Slot 5", "Effects Main:Slot 6", "Effects Main:Slot 7",
    "Effects Main:Slot 8", "Effects Main:Slot 9", "Effects Main:Slot 10", "Effects Main:Slot 11",
    "Effects Main:Slot 12", "Effects Main:Slot 13", "Effects Main:Slot 14", "Effects Main:Slot 15",
    "Effects Main:Slot 16", "Effects A", "Effects A:Slot 1", "Effects A:Slot 2", "Effects A:Slot 3", "Effects A:Slot 4",
    "Effects A:Slot 5", "Effects A:Slot 6", "Effects A:Slot 7", "Effects A:Slot 8", "Effects A:Slot 9",
    "Effects A:Slot 10", "Effects A:Slot 11", "Effects A:Slot 12", "Effects A:Slot 13", "Effects A:Slot 14",
    "Effects A:Slot 15", "Effects A:Slot 16", "Effects B", "Effects B:Slot 1", "Effects B:Slot 2", "Effects B:Slot 3",
    "Effects B:Slot 4", "Effects B:Slot 5", "Effects B:Slot 6", "Effects B:Slot 7", "Effects B:Slot 8",
    "Effects B:Slot 9", "Effects B:Slot 10", "Effects B:Slot 11", "Effects B:Slot 12", "Effects B:Slot 13",
    "Effects B:Slot 14", "Effects B:Slot 15", "Effects B:Slot 16", "Effects C", "Effects C:Slot 1", "Effects C:Slot 2",
    "Effects C:Slot 3", "Effects C:Slot 4", "Effects C:Slot 5", "Effects C:Slot 6", "Effects C:Slot 7",
    "Effects C:Slot 8", "Effects C:Slot 9", "Effects C:Slot 10", "Effects C:Slot 11", "Effects C:Slot 12",
    "Effects C:Slot 13", "Effects C:Slot 14", "Effects C:Slot 15", "Effects C:Slot 16", "Effects D", "Effects D:Slot 1",
    "Effects D:Slot 2", "Effects D:Slot 3", "Effects D:Slot 4", "Effects D:Slot 5", "Effects D:Slot 6",
    "Effects D:Slot 7", "Effects D:Slot 8", "Effects D:Slot 9", "Effects D:Slot 10", "Effects D:Slot 11",
    "Effects D:Slot 12", "Effects D:Slot 13", "Effects D:Slot 14", "Effects D:Slot 15", "Effects D:Slot 16",
};
static char const* const s_aSources[] = { "A", "B", "C", "D" };
static char const* const s_aRippleGroups[] = {
    "All", "Odd", "Even", "Octaves", "No Octaves", "Low", "Mid", "High", "Random",
};
static char const* const s_aPresetCommands[] = { "Save Consolidated", "Initialize Preset", "-", "Refresh Library", "" };
static char const* const s_aSourceCommands[] = {
    "Import Audio", "Load Source", "Save Source", "Copy Source", "Paste Source", "Clear Source", "Randomize Source", "",
};
static char const* const s_aModuleCommands[] = {
    "Save", "Copy", "Paste", "Clear", "Randomize", "Import Velocity", "Import Note", "Import Ravuze", "Import MIDI", "",
};
static char const* const s_aPresetSections[] = {
    "", "quasarpreset", "quickquasarpreset", "perform", "filters", "master", "morph", "modulators", "lfo", "ahdsr",
    "mseg", "seq", "envfollow", "modmap", "arp", "effects", "convrevenv", "convrevfile", "waveshaperenv",
    "waveshapernegenv", "automationmap", "midimap", "source", "zone", "extensions", "quickquasar", "tagging",
};
static char const* const s_aPresetMilestones[] = {
    "", "HasMobileQualityMode", "HasExtraLoopAndTempoParameters", "ConvertedRingModMix", "HasSteppedNoteProperties",
    "HasModTriggerModes", "HasMidiModulators", "NormalisedLfos", "HasSyncedLfoAttackAndDelay", "NewAdditiveEffects",
    "NewAddMagnetRange", "LegacySpectralFX", "HasRescaledAcousticReverbGateAttack", "LegacyCRStartEnd",
    "SampleQuasarDottedTripletSyncRates", "HasMidiCC74AutoAssignment",
};

static char const* const s_aQuickSynthesis[] = { "Granular", "Additive", "Spectral" };
static char const* const s_aQuickAdditiveModes[] = {
    "Harmonic", "Pulse/Saw", "Partials", "Partials Lock", "Formant", "Formant Synth", "Pitch Beating", "Pitch Stretch",
    "Pitch Shift", "Autopan", "EQ", "Stereo Spread",
};
static char const* const s_aQuickSpectralModes[] = {
    "Formant", "Formant Synthesized", "Low/High Cut", "Bloom", "Blur", "Cloud", "Freq Stretch", "Gate", "Metalize",
    "Noise", "Noise Freq Stretch",
};
static char const* const s_aQuickGranularModes[] = { "Classic" };
static char const* const s_aQuickPlayModes[] = { "Classic", "Scrub", "Loop", "Bow", "Arp" };
static char const* const s_aQuickSnaps[] = { "Auto", "Off", "Transients", "Beat", "Fixed" };
static char const* const s_aQuickPitchModes[] = { "Note", "Note+Touch" };
static char const* const s_aQuickEditModes[] = { "Touch", "Trim" };
static char const* const s_aQuickLoopSmooth[] = { "0", "1/32", "1/16", "1/8", "1/4", "1/2", "1" };
static char const* const s_aQuickModSources[] = {
    "None", "Waveform Y", "-", "Velocity", "Key Follow", "Aftertouch", "Pitch Bend", "Mod Wheel", "-", "Held",
    "Flip Flop", "Random", "-", "Amp Envelope", "Mod Envelope", "LFO:LFO Sine 1", "LFO:LFO Sine 1/2",
    "LFO:LFO Sine 1/4", "LFO:LFO Sine 1/8", "LFO:LFO Sine 1/16", "LFO:LFO Random Glide 1", "MIDI:Ctrl A", "MIDI:Ctrl B",
    "MIDI:Ctrl C", "MIDI:Ctrl D",
};
static char const* const s_aQuickCommands[] = {
    "Sample Menu", "AmpMod Button", "More Menu", "Trim Start", "Trim End", "Record Clear", "Record Timeline",
    "Derive Tempo", "Mod Target", "Dudidava Speed", "Loop Speed", "Scrub Jitter", "Bow Rate", "Arp Rate",
    "Show in Ferret", "Load Audio File", "Create Quasar Track", "Edit Mode", "Touch Display", "Source Menu", "None",
};
static char const* const s_aQuickSampleCommands[] = {
    "-", "Show in Ferret", "Clear History", "Load Audio...", "Export Audio...", "",
};
static char const* const s_aQuickViews[] = { "Play", "Motion", "Trim" };

namespace {
struct TStringTable
{
    char const* const* m_ppTexts;
    int m_iCount;
};
} // namespace

template <int N> static constexpr TStringTable Table(char const* const (&aTexts)[N])
{
    return { aTexts, N };
}

static constexpr TStringTable s_aTables[] = {
    Table(s_aQualities), Table(s_aPlayModes), Table(s_aPolyphonies), Table(s_aGlideModes), Table(s_aVoicePriorities),
    Table(s_aPartialViews), Table(s_aAdditiveModes), Table(s_aShapeModes), Table(s_aSpectralModes),
    Table(s_aGranularModes), Table(s_aPitchCorrections), Table(s_aMorphModes), Table(s_aMorphSources),
    Table(s_aLoopModes), Table(s_aKeyTracking), Table(s_aFilterTypes), Table(s_aAdditiveEffects),
    Table(s_aSpectralEffects), Table(s_aEffectTypes), Table(s_aRacks), Table(s_aRolloffs), Table(s_aSourceRouting),
    Table(s_aFilterRouting), Table(s_aPerformOctaves), Table(s_aZoneTriggers), Table(s_aFadeModes),
    Table(s_aStartTypes), Table(s_aStartLogic), Table(s_aStartControllers), Table(s_aStartKeys),
    Table(s_aImportModes), Table(s_aImportMappings), Table(s_aImportKinds), Table(s_aImportDetails),
    Table(s_aImportAccuracies), Table(s_aHarmonies), Table(s_aModTypes), Table(s_aModulators),
    Table(s_aNoteProperties), Table(s_aPerformControls), Table(s_aModWheelTargets), Table(s_aFollowerSources),
    Table(s_aMidiControls), Table(s_aMidiControllers), Table(s_aMonoModes), Table(s_aModTriggers), Table(s_aRates),
    Table(s_aLongRates), Table(s_aMsegModes), Table(s_aStepModes), Table(s_aArpModes), Table(s_aArpTriggers),
    Table(s_aSimpleArpTriggers), Table(s_aArpLatches), Table(s_aArpStepViews), Table(s_aArpSources), Table(s_aSnaps),
    Table(s_aCategories), Table(s_aSources), Table(s_aRippleGroups), Table(s_aPresetCommands),
    Table(s_aSourceCommands), Table(s_aModuleCommands), Table(s_aPresetSections), Table(s_aPresetMilestones),
};
static_assert(std::size(s_aTables) == kNumStringTables);

static constexpr TStringTable s_aQuickTables[] = {
    Table(s_aQuickSynthesis), Table(s_aQuickAdditiveModes), Table(s_aQuickSpectralModes),
    Table(s_aQuickGranularModes), Table(s_aQuickPlayModes), Table(s_aQuickSnaps), Table(s_aQuickPitchModes),
    Table(s_aQuickEditModes), Table(s_aQuickLoopSmooth), Table(s_aQuickModSources), Table(s_aQuickCommands),
    Table(s_aQuickSampleCommands), Table(s_aQuickViews),
};
static_assert(std::size(s_aQuickTables) == kNumQuickStringTables);
// clang-format on

char const* const* getStringTable(StringTableType eTable, int& iCount)
{
    const bool bThere = eTable >= 0 && eTable < kNumStringTables;
    iCount = bThere ? s_aTables[eTable].m_iCount : 0;
    return bThere ? s_aTables[eTable].m_ppTexts : nullptr;
}

char const* const* getStringTable(QuickStringTableType eTable, int& iCount)
{
    const bool bThere = eTable >= 0 && eTable < kNumQuickStringTables;
    iCount = bThere ? s_aQuickTables[eTable].m_iCount : 0;
    return bThere ? s_aQuickTables[eTable].m_ppTexts : nullptr;
}
}
