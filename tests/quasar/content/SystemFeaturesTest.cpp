/*
 * Checks where a plug-in finds its content, how stored paths become real ones, how folder trees
 * and MIDI files are read, and when MIDI learn accepts a controller. Tests that touch files set up
 * a CTestHome first, and the features are built after it, since their user folders are expected
 * below its Path(). Where a resolved path is expected, the tests pass the home through
 * canonical(), as it may itself lie behind a link.
 */
#include "TestHome.h"
#include "platform/ContentFolders.h"
#include "platform/FileTools.h"
#include "quasar/content/KATree.h"
#include "quasar/content/QuasarMidiFileIterator.h"
#include "quasar/content/QuasarSystemFeatures.h"
#include "quasar/shell/QuasarMidiLearnHandler.h"
#include <doctest/doctest.h>

using F = QuasarSystemFeatures;

TEST_CASE("System features: all of the user's content lies below the home folder, and by instrument")
{
    const CTestHome home("x");
    const F quasar(0, false), sampler(366, true);
    // The bound is inclusive, so kContentAny itself must give a folder in the home as well.
    for (int i = 0; i <= kContentAny; ++i)
        CHECK(quasar.directoryForUserContent(ContentType(i)).starts_with(home.Path() + "/"));
    CHECK(quasar.m_userTempFolder.starts_with(home.Path() + "/"));
    CHECK(quasar.directoryForUserContent(kContentPresets).ends_with("/Plug-In Settings/Quasar"));
    CHECK(sampler.directoryForUserContent(kContentPresets).ends_with("/Plug-In Settings/Sample Quasar"));
    CHECK(sampler.m_reproducibleOutput);
    CHECK(sampler.m_assetCacheSizeMB == 0);
    // For this value the legacy folder is the root itself, with no subfolder added.
    CHECK(quasar.directoryForLegacyContent(ContentType(7)) == quasar.m_legacyContentRoot);
}

TEST_CASE("System features: where a path lies, also behind a link")
{
    const CTestHome home("real");
    const F features(0, false);
    const std::string sSample = features.directoryForFactoryContent(kContentSamples) + "/Pad/a.wav";
    CHECK(features.isInFactoryLocation(sSample, kContentSamples));
    // Loops count as samples here, although they have a folder of their own.
    CHECK(features.isInFactoryLocation(features.m_factoryLoopsFolder + "/a.wav", kContentSamples));
    CHECK_FALSE(features.isInFactoryLocation(home.Path() + "/a.wav", kContentSamples));
    CHECK(features.isInUserLocation(features.m_userContentRoot + "/Quasar Samples/a.wav", kContentSamples));

    std::filesystem::create_directory_symlink(home.Path() + "/real", home.Path() + "/link");
    // The file is named by its real path and the folder by the link. Comparing the text alone
    // would fail, so links have to be resolved.
    CHECK(F::isPathInDir(std::filesystem::canonical(home.Path()).string() + "/real/a.wav", home.Path() + "/link"));

    // One classifier serves three paths in turn, so each classify() must replace what the last one
    // found.
    VXPathClassifier c;
    c.classify(features.directoryForFactoryContent(kContentPresets) + "/Pad.pst");
    CHECK(F::isQuasarFactoryContent(c, kContentPresets));
    c.classify(features.m_dspQuasarResources + "/WaveOsc/Basic/Saw.raw");
    CHECK(F::isQuasarFactoryResource(c));
    c.classify(features.m_legacyContentRoot + "/Patches/a");
    CHECK_FALSE(F::isQuasarLegacyContent(c, kContentPatches));
}

TEST_CASE("System features: stored references find their way home")
{
    const CTestHome home("Music");
    CHECK(F::savedFileReference(home.Path() + "/Music/a.wav", true) == "~/Music/a.wav");
    const std::string sShared = GetPlatformConfig().sharedContent + "/Samples/a.wav";
    CHECK(F::savedFileReference(sShared, true) == "TESSERA_CONTENT/Samples/a.wav");
    CHECK(F::savedFileReference(sShared, false).ends_with("/Samples/a.wav"));
    // The file is written only on the next line, so the conversion can't depend on its existence.
    CHECK(F::convertFileReference("~\\Music\\a.wav") == home.Path() + "/Music/a.wav");
    ReplaceFileContent(home.Path() + "/Music/a.wav", "x");
    // The success below fills s and the failure after it must empty it again, so a caller can't go
    // on with an old path.
    std::string s;
    CHECK(F::doesPathExist(home.Path() + "/Music/./a.wav", s, false, false));
    CHECK(s == std::filesystem::canonical(home.Path()).string() + "/Music/a.wav");
    CHECK_FALSE(F::doesPathExist(home.Path() + "/Music/b.wav", s, false, false));
    CHECK(s.empty());
}

TEST_CASE("System features: trees number files in the order of the flat list, and links don't lead round for ever")
{
    const CTestHome home("Sounds/A");
    const std::string sRoot = home.Path() + "/Sounds";
    for (char const* p : { "/A/1.raw", "/A/2.raw", "/A/no.txt", "/b.raw" })
        ReplaceFileContent(sRoot + p, p);
    // This link leads from A back to the root. A walk that followed it would find the same files
    // again as A/up/A/1 and so on.
    std::filesystem::create_directory_symlink(sRoot, sRoot + "/A/up");
    KATree tree;
    // The count takes in 1.raw, 2.raw and b.raw; no.txt has the wrong extension.
    CHECK(F::getDirectoryTree(sRoot, tree, { "raw" }, true) == 3);
    std::vector<std::string> v;
    F::getFlatListFromDirectoryTree(tree, v);
    CHECK(v == std::vector<std::string>{ "A/1", "A/2", "b" });
    const KATree copy = tree;
    REQUIRE(copy.children.size() == 2);
    // A copied tree must point to its own nodes. A parent that still led to the source would
    // dangle once that is gone.
    CHECK(copy.children[0]->parent == &copy);
    // The files in A have the numbers 0 and 1, so b gets 2, its place in the flat list.
    CHECK(copy.children[1]->fileIndex == 2);
}

TEST_CASE("System features: kinds of files and lists of words")
{
    CHECK(F::subdirectoryForResourceType(kResourceLfo, false) == "Subsettings/Lfo");
    CHECK(F::subdirectoryForResourceType(kResourceFormant, false) == "Formant");
    CHECK(F::subdirectoryForResourceType(kNumResourceTypes, false).empty());
    // Starts with an entry, to show that the list is replaced and not added to; an unknown type
    // leaves it empty.
    std::vector<std::string> v = { "old" };
    F::fileExtensionsForResourceType(kResourceOscillatorPitch, v);
    CHECK(v == std::vector<std::string>{ "csv", "csv2" });
    F::fileExtensionsForResourceType(ResourceType(30), v);
    CHECK(v.empty());
    // Two kinds at once have no single extension.
    CHECK(F::fileExtensionForFileType(eAudioFileTypeMask(kFileLfo | kFileArp)).empty());

    std::set<std::string> tokens;
    // Spaces around a word go and those within it stay; empty words and repeated ones are dropped.
    F::parseTokenSet(tokens, KolxAdopt(KolxStringCreate(" a b ,, c,a b")).Get());
    CHECK(tokens == std::set<std::string>{ "a b", "c" });
}

TEST_CASE("MIDI files: the notes of the first track that has any")
{
    const CTestHome home("x");
    using namespace std::string_literals;
    // The s suffix keeps the length, so the zero bytes don't end the string early. This track has
    // no notes and must be passed over.
    const std::string sTempo = "MTrk\0\0\0\x0B\0\xFF\x51\x03\x07\xA1\x20\0\xFF\x2F\0"s;
    // The first note lasts from tick 0 to 48 + 24 + 24 = 96, beat 1; the second starts at 48, beat
    // 0.5.
    const std::string sNotes = "MTrk\0\0\0\x17"s   // 96 ticks a beat
                               "\0\x99\x3C\x64"s   // channel 10
                               "\x30\x40\x64"s     // half a beat later
                               "\x18\xB0\x01\x10"s // a controller
                               "\x18\x89\x3C\0"s   // both end at beat 1
                               "\0\x99\x40\0"s
                               "\0\xFF\x2F\0"s;
    ReplaceFileContent(home.Path() + "/a.mid", "MThd\0\0\0\x06\0\x01\0\x02\0\x60"s + sTempo + sNotes);
    QuasarMidiFileIterator notes(home.Path() + "/a.mid");
    QuasarMidiEvent event;
    for (int i = 0; i < 2; ++i) {
        REQUIRE(notes.hasNextEvent());
        CHECK(notes.getNextNoteEventAndBeatPos(event) == std::pair(0.0, 1.0));
        CHECK(event.status == 0x90);
        CHECK(event.channel == 0);
        CHECK(event.data1 == 60);
        CHECK(notes.getNextNoteEventAndBeatPos(event) == std::pair(0.5, 1.0));
        // Past the last note both beats are zero, and the event keeps what the note before put
        // there.
        CHECK(notes.getNextNoteEventAndBeatPos(event) == std::pair(0.0, 0.0));
        CHECK(event.data1 == 64);
        CHECK(notes.rewind());
    }
    CHECK_FALSE(QuasarMidiFileIterator(home.Path() + "/missing.mid").hasNextEvent());
}

TEST_CASE("MIDI learn: a controller counts once its values have spread")
{
    QuasarMidiLearnHandler handler(10);
    // This 127 must not widen the range of the other controller below, which would then count at
    // its first value.
    CHECK_FALSE(handler.registerCtrl(MidiCtrlType(7), 127));
    // From 60 to 70 the spread is 10, which isn't yet more than the limit; 71 makes it 11.
    for (int i : { 60, 65, 70 })
        CHECK_FALSE(handler.registerCtrl(MidiCtrlType(1), uint8_t(i)));
    CHECK(handler.registerCtrl(MidiCtrlType(1), 71));
}
