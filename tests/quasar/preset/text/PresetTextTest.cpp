/*
 * Checks how the text of a preset is written and read. A QuasarSaveManager or a hand-made string
 * supplies the text, a QuasarSettingsLoader splits it into lines, and a QuasarLoadManager turns
 * these into values. Its read calls share one position in the text, so each test makes them in the
 * order of the lines. Damaged or foreign input gets as much room as good input, since a refusal
 * must leave the values that were there before untouched.
 */
#include "platform/Collections.h"
#include "quasar/audio/samples/FileIO.h"
#include "quasar/preset/parameters/ParameterTable.h"
#include "quasar/preset/text/LegacyNames.h"
#include "quasar/preset/text/SectionLines.h"
#include "quasar/EmptyShell.h"
#include <doctest/doctest.h>
#include <clocale>

using namespace QuasarSharedLib2;

namespace {
struct TPreset
{
    // Has to stand before m_p: the preset is built with a pointer to the shell, and members are
    // destroyed in reverse order, so the shell outlives it.
    EmptyShell m_Shell;
    std::unique_ptr<QuasarPreset> m_p = std::make_unique<QuasarPreset>(&m_Shell);
};

// A text that is read as a part of a preset, from its first line on
struct TReader
{
    // The initialisers use the member m_sText, not the parameter, which is already moved from.
    // This works because members are initialised in the order of their declaration: string, then
    // lines, then loader. Reordering them would hand out pointers into a string that isn't built
    // yet.
    TReader(QuasarPreset& preset, std::string sText, QuasarLoadMode eMode = kLoadModeEffect)
        : m_sText(std::move(sText)), m_Text(m_sText.data(), m_sText.size()), m_Loader("", &preset, eMode, 0)
    {
        m_eError = m_Loader.initialise(m_Text);
    }
    std::string m_sText;
    QuasarSettingsLoader m_Text;
    QuasarLoadManager m_Loader;
    // Kept rather than checked here, so that tests can also feed texts that must be refused.
    QuasarLoadError m_eError;
};
}

TEST_CASE("Preset text: lines")
{
    const struct
    {
        // An empty value still makes a parameter, as in "_Contrl1 =". In "  a-1=x = y" only the
        // first "=" separates, and the blanks around key and value go. A doubled "=", a leading
        // digit or a blank inside the key makes the line no parameter at all.
        char const *m_pLine, *m_pKey, *m_pValue; // no key: no parameter
    } aCases[] = {
        { "LfoTrig = 1\r\n", "LfoTrig", "1" },
        { "  a-1=x = y \t\r\n", "a-1", "x = y" },
        { "_Contrl1 =\n", "_Contrl1", "" },
        { "a == b", "", "" },
        { "1a = b", "", "" },
        { "= b", "", "" },
        { "a b = c", "", "" },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_pLine);
        QuasarSettingsLoader text(c.m_pLine, std::string_view(c.m_pLine).size());
        std::string_view sKey, sValue;
        CHECK(text.expectParam(sKey, sValue) == (*c.m_pKey != 0));
        // Holds for refused lines, too: both views must then be empty, not filled with half of the
        // line.
        CHECK(sKey == c.m_pKey);
        CHECK(sValue == c.m_pValue);
        CHECK(!text.getNextLine());
    }
}

TEST_CASE("Preset text: damaged chunks in front of it are refused")
{
    // Builds the binary head: seven bytes, one byte for the kind, then each further number as the
    // four bytes of an int in the machine's order. The explicit length of 4 is needed because the
    // literal contains zeros, at which a plain C string would end.
    const auto chunk = [](std::initializer_list<int> kindAndCounts, std::string sRest) {
        std::string s = std::string("qvr") + std::string("\xA6\0\0\0", 4);
        auto p = kindAndCounts.begin();
        s += char(*p);
        for (++p; p != kindAndCounts.end(); ++p)
            s.append(reinterpret_cast<char const*>(p), 4);
        return s + sRest;
    };
    const std::string sText = "<quasarpreset>\r\nVersion = 166\r\n";
    // Each file's length stands directly before its bytes. The first case puts the lengths 3 and 0
    // side by side instead: three zero bytes are then taken as the first file, and the last zero
    // with "abc" becomes a huge second length. In the endless text the literal is split because
    // "abc" would otherwise be read as more digits of the \x escape.
    const struct
    {
        char const* m_pWhat;
        std::string m_sText;
        bool m_bError;
    } aCases[] = {
        { "two files, the second one empty", chunk({ 1, 1, 2, 3, 0 }, "abc" + sText), true },
        { "five lists", chunk({ 1, 5 }, sText), true },
        { "more zones than there may be", chunk({ 1, 1, 5001 }, sText), true },
        { "a negative length", chunk({ 1, 1, 1, -1 }, sText), true },
        { "a file longer than everything", chunk({ 1, 1, 1, 1000000 }, sText), true },
        { "unknown kind", chunk({ 7 }, sText), true },
        { "an endless text",
          chunk({ 2, 17 }, "\x02"
                           "abc"),
          true },
        { "no lists", chunk({ 1, 0 }, sText), false },
        { "seven bytes are text", "qvr\xA6", false },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_pWhat);
        CHECK(QuasarSettingsLoader(c.m_sText.data(), c.m_sText.size()).hasError() == c.m_bError);
    }
    // The well-formed counterpart: length 3, "abc", length 0 and no bytes, then the text.
    std::string sFiles = chunk({ 1, 1, 2, 3 }, "abc");
    sFiles.append(4, '\0');
    sFiles += sText;
    const QuasarSettingsLoader text(sFiles.data(), sFiles.size());
    CHECK(text.getAnalysisFile(0, 0) == "abc");
    CHECK(text.getAnalysisFile(0, 1).empty());
    // There are just two files, so index 2 is out of range and gives an empty result like the
    // empty file does.
    CHECK(text.getAnalysisFile(0, 2).empty());
    CHECK(text.getVersion() == 166);
    // Lines are counted from the start of the text, without the chunk in front: the version stands
    // in the second one.
    CHECK(text.getLineNumber() == 2);
}

TEST_CASE("Preset text: modulated values come back with three levels of modulation, in any country")
{
    TPreset preset;
    ControlSignalCSD& signal = preset.m_p->sources[0].AdVol;
    signal.reset();
    signal.m_fValue = 0.25f;
    signal.m_fSmoothing = 0.1f;
    const auto modulate = [](ControlSignal& s, int iSlot, int iType, int iID, float fDepth) {
        s.setSlotActive(iSlot, true);
        s.setSlotSelector(iSlot, iType);
        s.setSlotId(iSlot, iID);
        s.setSlotDepth(iSlot, fDepth);
    };
    // Each level hangs on the signal of the slot above it, so the outer slot is set up before its
    // signal is asked for.
    modulate(signal, 0, kModLfo, 3, 0.75f);
    modulate(*signal.getSlotSignal(0), 0, kModAhdsr, 2, 0.9f);
    modulate(*signal.getSlotSignal(0)->getSlotSignal(0), 0, kModMseg, 1, 0.1f);
    signal.setSlotOption(0, 5);

    // German number format has a decimal comma. The locale belongs to the whole process, so it is
    // set back before anything is compared; the points in the expected text show that saving
    // doesn't follow it.
    std::setlocale(LC_ALL, "de_DE.UTF-8");
    QuasarSaveManager saver("", preset.m_p.get(), kSaveModeModulator, 0);
    saver.saveControlSignalParam(kSAdVol, signal, true);
    std::setlocale(LC_ALL, "C");
    // The last number of a signal's line tells how many modulators follow, each indented by two
    // more blanks. The innermost depth has none and is written as a bare 0.1000. The smoothing of
    // 0.1 appears as 0.0200, so the text doesn't hold the member's own number.
    CHECK(saver.getText() == "SAdVol = 0.2500 0.0200 1\r\n"
                             "  Type = 1\r\n  Id = 3\r\n  ModMap = 5\r\n"
                             "  Depth = 0.7500 0.0000 1\r\n"
                             "    Type = 2\r\n    Id = 2\r\n    ModMap = 0\r\n"
                             "    Depth = 0.9000 0.0000 1\r\n"
                             "      Type = 3\r\n      Id = 1\r\n      ModMap = 0\r\n      Depth = 0.1000\r\n");

    ControlSignalCSD read;
    // The extra line shows where reading stops: if the nested signal took one line too many or too
    // few, "Next" wouldn't be found below.
    TReader reader(*preset.m_p, saver.getText() + "Next = 1\r\n");
    reader.m_Loader.readControlSignalParam(read, kSAdVol);
    QuasarSaveManager again("", preset.m_p.get(), kSaveModeModulator, 0);
    again.saveControlSignalParam(kSAdVol, read, true);
    CHECK(again.getText() == saver.getText());
    int i = 0;
    CHECK(reader.m_Loader.readIntValue(i, "Next"));
}

TEST_CASE("Preset text: what doesn't fit is read over, what is missing gets its default")
{
    TPreset preset;
    // Announces twelve modulators, of which ten are kept. The lines of the other two must still be
    // consumed, or the parameters after them would be out of step.
    std::string sText = "SAdVol = 0.5 0 12\r\n";
    for (int n = 0; n < 12; ++n)
        sText += "  Type = 1\r\n  Id = " + std::to_string(n) + "\r\n  ModMap = 0\r\n  Depth = 0.6\r\n";
    sText += "AutoParm7 = 0.3 0 1\r\n  Type = 1\r\n  Id = 0\r\n  ModMap = 0\r\n  Depth = 0.5\r\n" // a retired one
             "LfoTrig = two\r\nLfoSync = 1\r\n";
    TReader reader(*preset.m_p, sText);
    ControlSignalCSD signal;
    reader.m_Loader.readControlSignalParam(signal, kSAdVol);
    CHECK(signal.m_uNumModulators == 10);
    // Starts with a value of its own, so that the default has to be written into it. "two" is no
    // number, yet the call succeeds, because the key was there.
    int iTrigger = 7;
    CHECK(reader.m_Loader.readIntParamValue(iTrigger, kLfoTrig));
    CHECK(iTrigger == getParameterInfoRecord(kLfoTrig)->defaultValue.m_i);
    float f = 0;
    CHECK(!reader.m_Loader.readFloatValue(f, "Missing"));
    CHECK(reader.m_Loader.readFloatParamValue(f, kSSTempo)); // another line stands there and stays
    bool bSync = false;
    CHECK(reader.m_Loader.readBoolParamValue(bSync, kLfoSync));
    CHECK(bSync);
}

TEST_CASE("Preset text: keys that mean the same")
{
    // A "2" may be appended or, in a key of eight characters, replace the last one: DelLRate
    // becomes DelLRat2. It works in both directions, but not for other digits or for a key as
    // short as "a".
    const struct
    {
        char const *m_pExpected, *m_pFound;
        bool m_bSame;
    } aCases[] = {
        { "DelMix", "DelMix2", true },
        { "DelMix2", "DelMix", true },
        { "DelLRate", "DelLRat2", true },
        { "DelLRate", "DelRRate", false },
        { "Del", "DelMix2", false },
        { "SAdEP2", "SAdEP3", false },
        { "a", "a2", false },
        { "LfoRate", "LfoRate1", false },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_pExpected);
        CHECK(QuasarLoadManager::paramNameMatches(c.m_pExpected, c.m_pFound) == c.m_bSame);
    }
    // The offset counts from zero while the key counts from one, so 2 gives S3.
    CHECK(legacyParamKey(kAAdVol + 2) == "S3AdVol");
    CHECK(isRetiredKey("NonAutoParm32"));
    CHECK(!isRetiredKey("AutoParm33"));
}

TEST_CASE("Preset text: curves and steps")
{
    TPreset preset;
    Envelope curve(2);
    curve.insert(0.0f, { 0.1f, 0.5f });
    curve.insert(1.5f, { 0.2f, 0.7f });
    QuasarSaveManager saver("", preset.m_p.get(), kSaveModeModulator, 0);
    saver.saveEnvelope("MsegEnv", curve);
    SequencerSettings& seq = preset.m_p->sequencers[2];
    seq.NStep = 3;
    seq.values[1] = 0.0625f;
    seq.ties[2] = true;
    saver.saveStepSeqData(seq);
    const std::string sText = saver.getText();

    Envelope read(2);
    TReader reader(*preset.m_p, sText);
    REQUIRE(reader.m_Loader.readEnvelope(read));
    REQUIRE(read.getNumPoints() == 2);
    // Compared exactly, without a tolerance: the text must carry enough digits to give back the
    // same float.
    CHECK(read.getX(1) == 1.5f);
    CHECK(read.getValue(1, 1) == 0.7f);
    // Empties the steps first, so that what is checked afterwards can only come from the text.
    seq.clearSteps();
    reader.m_Loader.readStepSeqData(seq);
    CHECK(seq.values[1] == 0.0625f);
    CHECK(seq.ties[2]);
    CHECK(!reader.m_Text.hasLine());

    // Counts in the header can't be believed before the lines are there: two billion must fail,
    // also next to a zero. "nan" isn't taken as a value either.
    for (char const* pBroken : { "MsegEnv = 3 2\r\n0 1\r\n0 1\r\n0 1\r\n", "MsegEnv = 0 2000000000\r\n\r\n",
                                 "MsegEnv = 2000000000 1\r\n", "MsegEnv = 2 2\r\n0 1\r\n0 nan\r\n0 1\r\n" }) {
        CAPTURE(pBroken);
        TReader broken(*preset.m_p, pBroken);
        CHECK(!broken.m_Loader.readEnvelope(read));
        CHECK(read.getNumPoints() == 2); // as it was
    }
}

TEST_CASE("Preset text: a file that isn't taken leaves the sound alone")
{
    // The version has to follow the heading at once, so a blank line between them already makes it
    // no preset. 166 is the highest version taken; raising it means changing the first and last
    // case.
    const struct
    {
        char const* m_pText;
        QuasarLoadError m_eError;
    } aCases[] = {
        { "<quasarpreset>\r\nVersion = 167\r\n", kLoadTooNew },
        { "<quasarpreset>\r\n\r\nVersion = 166\r\n", kLoadNoPreset },
        { "<lfo>\r\n", kLoadNoPreset },
        { "", kLoadNoPreset },
        { "qvr\x01\x01\x01\x01\x09....", kLoadDamagedChunk },
        { "<quasarpreset>\r\nVersion = 166\r\n", kLoadOK },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_pText);
        TPreset preset;
        preset.m_p->Comments = "mine";
        TReader reader(*preset.m_p, c.m_pText, kLoadModePresetFile);
        CHECK(reader.m_eError == c.m_eError);
        // Called after failures as well, since it is given the error and must then leave the
        // preset as it is. After success even a text without comments replaces "mine".
        reader.m_Loader.finalise(reader.m_eError);
        CHECK((preset.m_p->Comments == "mine") == (c.m_eError != kLoadOK));
    }
}

TEST_CASE("Preset text: steps of the host's undo history are a few parameters, and all or nothing")
{
    TPreset preset;
    preset.m_p->PerOctav = 1;
    const auto pContext = KolxAdopt(__KolxDictionary::CreateMutable());
    pContext->Put("SettingsContext", KolxNumberWithInt(12));
    // Must come before the change: the step remembers the value of this moment, the default, and
    // not the 0.25 set next.
    preset.m_p->createUndoParam(kVolume);
    preset.m_p->Volume.m_fValue = 0.25f;
    const auto save = [&] {
        return QuasarAudioLib2::WrittenBytes(
            [&](QuasarAudioLib2::FileIO& io) { return preset.m_p->saveToHost(io, pContext.Get()); });
    };
    const auto load = [&](std::string const& s) {
        QuasarAudioLib2::FileIO io;
        io.openReadMemory(s.data(), int(s.size()));
        return preset.m_p->loadFromHost(io, 0, pContext.Get());
    };
    const float fBefore = getParameterInfoRecord(kVolume)->defaultValue.m_f;
    std::string s = save();
    // Cutting off seven bytes damages the end only, and still nothing of the step may be applied.
    CHECK(load(s.substr(0, s.size() - 7)) == kLoadDamagedChunk);
    CHECK(preset.m_p->Volume.m_fValue == 0.25f);
    CHECK(load(s + "   ") == kLoadOK); // hosts get it padded
    CHECK(preset.m_p->Volume.m_fValue == fBefore);
}
