/*
 * Drives the vxhost program from outside, one shell command after another, and compares exit
 * statuses, messages and written files with what is expected. Many tests are tables: a loop runs
 * each row's words and looks at the results in the temporary folder. Because every Run overwrites
 * out.txt and err.txt, a check belongs directly after the Run it is about. In these tables status
 * 0 goes with a result, while 1 and 2 go with refusals.
 */
#include "Material.h"
#include "../../host/MidiFile.h"
#include "host/TemporaryFolder.h"
#include <doctest/doctest.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <cmath>
#include <csignal>
#include <cstdlib>
#include <limits>

TEST_CASE("vxhost sets parameters to what they show")
{
    const TFolder folder;
    folder.WriteWav("in.wav", 48000, std::vector<float>(2000, 0.5f));
    // The line ends with an option that lacks its value, so the word appended next is the name of
    // the settings file.
    const std::string sRender = "render in.wav out.wav --plugin 32764 --save-settings ";
    REQUIRE(folder.Run(sRender + "defaults") == 0);
    // Away from the default and back to it
    for (char const* pSet :
         { "--set Percentage=20 --set Percentage=50", "--set Key=C1 --set Key=C3", "--set Decibel=-6 --set Decibel=0",
           "--set Volume=Mute --set 'Volume=0.0 dB'", "--set 'Prefix=2 kHz' --set Prefix=1500" }) {
        CAPTURE(pSet);
        // Copies up to the second option. The text begins with \"--\" without a blank before it,
        // so the first \" --\" is where the second --set starts: the first row gives \"--set
        // Percentage=20\".
        const std::string sFirst(pSet, std::strstr(pSet, " --"));
        CHECK(folder.Run(sRender + "away " + sFirst) == 0);
        // Without this check the comparison further down would also hold if neither --set did
        // anything.
        CHECK(folder.Read("away") != folder.Read("defaults"));
        CHECK(folder.Run(sRender + "back " + pSet) == 0);
        CHECK(folder.Read("back") == folder.Read("defaults"));
    }
    CHECK(folder.Run(sRender + "none --set Percentage=200") == 2);
    CHECK(folder.Run("render in.wav out.wav --plugin 231 --set Length=2") == 0);  // seconds, and it begins at 50 ms
    CHECK(folder.Run("render in.wav out.wav --plugin 221 --set 'Slope=2'") == 0); // the menu says " 2 "
    // A scale that begins and ends in its middle
    CHECK(folder.Run("play C3:0:0.1:100 out.wav --plugin 222 --set 'LFO1 EG=-500'") == 0);
    // A command falls back at once
    CHECK(folder.Run("render in.wav out.wav --plugin 248 --set 704=0 --set 'CopyPasteAction=2 x delay time'") == 0);
    CHECK(folder.Run("render in.wav out.wav --plugin Reelspin --set 'Host Communication=5'") == 0);

    // Looks into the file as the latest Run has left it, so it has to follow that Run before
    // another one starts.
    const auto Says = [&](char const* pFile, char const* pText) {
        CAPTURE(pText);
        CHECK(folder.Read(pFile).find(pText) != std::string::npos);
    };
    // A value that another parameter rules out is refused with status 2, and the message names the
    // setting that has to come first. A value between two steps is accepted instead: it is
    // rounded, and a line on the error stream tells the result.
    CHECK(folder.Run("render in.wav out.wav --plugin 259 --set '5=30 ms'") == 2);
    Says("err.txt", "--set \"Unit=ms\" before it allows that");
    CHECK(folder.Run("render in.wav out.wav --plugin 288 --set 'LFO 1 Rate=2 Hz'") == 2);
    Says("err.txt", "--set \"LFO 1 Sync=Off\" before it allows that");
    CHECK(folder.Run("render in.wav out.wav --plugin 167 --set 'Frequency=1 kHz'") == 0);
    Says("err.txt", "Frequency is 920 Hz, the nearest to 1 kHz");
    CHECK(folder.Run("show Reelspin --set 'Fade Time=400 ms'") == 0); // in whole seconds
    Says("err.txt", "Fade Time is 0 s, the nearest to 400 ms");
    // A button that reads the same when it is pressed
    CHECK(folder.Run("show 'Tape Delay' --set 'Halve Time=Halve'") == 0);
    Says("out.txt", "250.0 ms");
    // An edited pattern stays what it is
    CHECK(folder.Run("show Chopshop --set 'Number of Slices=4' --set Patterns=Custom --json") == 0);
    Says("out.txt", "\"value_text\":\"4\"");
    // The text spans several neighbouring fields, so their order in the JSON output is checked
    // along with their values.
    CHECK(folder.Run("show Compressor --set Threshold=-30 --json") == 0);
    Says("out.txt", "\"default\":-20,\"default_text\":\"-20.0 dB\",\"value\":-30,\"value_text\":\"-30.0 dB\"");
    CHECK(folder.Run("show Quasar --json") == 0);
    Says("out.txt", "\"short_name\":\"Tune Coarse A\",\"group\":\"Source A:Basic\",\"unit\":\"st\"");
    // What a choice brings
    CHECK(folder.Run("show Quasar --set 'Master Effect 1 Type=Delay'") == 0);
    Says("out.txt", "FX M01 Delay L Feedback");
}

TEST_CASE("vxhost refuses what it can't use with one line, and leaves the output as it was")
{
    const TFolder folder;
    folder.WriteWav("in.wav", 48000, std::vector<float>(2000, 0.5f));
    // The whole file has 44 + 8000 bytes. With 30 it ends inside the format chunk, and with 4000
    // in the middle of the samples, while the header still promises all of them.
    folder.WriteWav("cut.wav", 48000, std::vector<float>(2000, 0.5f), 30);
    folder.WriteWav("half.wav", 48000, std::vector<float>(2000, 0.5f), 4000);
    folder.WriteWav("slow.wav", 1, std::vector<float>(2000, 0.5f));
    folder.WriteWav("nan.wav", 48000, std::vector<float>(2000, std::numeric_limits<float>::quiet_NaN()));
    struct TCase
    {
        char const* m_pWords;
        int m_iStatus;
    };
    // Only the first row names its type. The compiler deduces the type of the list from it and
    // then reads the plain braces as TCase too.
    for (const TCase c : { TCase{ "render missing.wav out.wav --plugin 350", 1 },
                           { "render . out.wav --plugin 350", 1 },
                           { "render cut.wav out.wav --plugin 350", 1 },
                           { "render half.wav out.wav --plugin 350", 1 },
                           { "render in.wav out.wav --plugin 32764 --set Adapting=Other", 2 },
                           { "render slow.wav out.wav --plugin 350", 1 },
                           { "render nan.wav out.wav --plugin 350", 1 },
                           { "stretch half.wav out.wav --ratio 2", 1 },
                           { "separate nan.wav stems", 1 },
                           { "analyze notes nan.wav", 1 },
                           { "render in.wav out.wav --plugin 9999", 2 },
                           { "render in.wav out.wav --plugin 350 --set Nothing=1", 2 },
                           { "render in.wav out.wav --plugin 350 --set 2=1.5", 2 },
                           { "render in.wav out.wav --plugin 32766 --set Type=Square", 2 },
                           { "render in.wav out.wav --plugin 'Brisk FX' --set 'XY Pad X Target 1=Filter Cutoff'", 2 },
                           { "render in.wav out.wav --plugin 288 --set 'XY Pad X Target 1=Bandpass Low Cutoff'", 2 },
                           { "render in.wav out.wav --plugin 350 --settings in.wav", 1 },
                           { "render in.wav out.wav --plugin 350 --settings .", 1 },
                           { "render in.wav out.wav --plugin 350 --block 0", 2 },
                           { "render in.wav nowhere/out.wav --plugin 350", 1 },
                           { "render in.wav out.wav --plugin 350 --save-settings nowhere/setting", 1 },
                           { "render in.wav out.wav --plugin 350 --save-settings .", 1 },
                           { "render in.wav out.flac --plugin 350", 2 },
                           { "render in.wav out.wav --plugin 350 --plugin 154", 2 },
                           { "render in.wav out.wav --plugin 350 --io 9999", 2 },
                           { "render in.wav out.wav --plugin 154 --set Ratio=1000@0.01", 2 },
                           { "render in.wav out.wav --plugin 334", 1 },   // an instrument
                           { "play C3:0:1:100 out.wav --plugin 234", 1 }, // no outputs
                           { "play C3:1e300:1:100 out.wav --plugin 334", 2 } }) {
        CAPTURE(c.m_pWords);
        // Written anew for each row, so that a row that did replace the file can't spoil the next
        // one.
        std::ofstream(folder.m_Path / "out.wav") << "old";
        CHECK(folder.Run(c.m_pWords) == c.m_iStatus);
        const std::string sError = folder.Read("err.txt");
        // The first line break has to be the last character, so a second line would fail here.
        CHECK(sError.find('\n') + 1 == sError.size());
        CHECK(folder.Read("out.wav") == "old");
        // Nothing is half-written
        CHECK(std::distance(fs::directory_iterator(folder.m_Path), fs::directory_iterator()) == 8);
    }
    // The # turns the redirections that Run appends into a shell comment, so those given here
    // hold. Writing to /dev/full fails as on a full disk, and the host must report this even for a
    // plain listing.
    CHECK(folder.Run("list >/dev/full 2>err.txt #") == 1);

    // Links and devices stay what they are
    fs::create_symlink("target.wav", folder.m_Path / "link.wav");
    // The link is made before its target exists. Afterwards the link must still be a link and the
    // target must have the sound: 1000 frames of 8 bytes and a header are more than 8000.
    std::ofstream(folder.m_Path / "target.wav") << "old";
    CHECK(folder.Run("render in.wav link.wav --plugin 350") == 0);
    CHECK(fs::is_symlink(folder.m_Path / "link.wav"));
    CHECK(folder.Read("target.wav").size() > 8000);
    REQUIRE(mkfifo((folder.m_Path / "pipe").c_str(), 0600) == 0);
    // Opening a pipe for writing alone waits for a reader. Open for both on Linux, this descriptor
    // is that reader and doesn't wait itself.
    const int iPipe = open((folder.m_Path / "pipe").c_str(), O_RDWR); // so that the writer finds a reader
    CHECK(folder.Run("render in.wav out.wav --plugin 350 --save-settings pipe") == 0);
    close(iPipe);
    CHECK(fs::is_fifo(folder.m_Path / "pipe"));
}

TEST_CASE("vxhost writes over results and settings, never over what it reads or over another kind of file")
{
    const TFolder folder;
    folder.WriteWav("take.wav", 48000, std::vector<float>(2000, 0.5f));
    folder.WriteWav("key.wav", 48000, std::vector<float>(2000, 0.5f));
    std::ofstream(folder.m_Path / "song.mid") << "no notes yet";
    // The same sound gets several names: a symbolic link, a hard link and, further down, its full
    // path. Comparing names as text wouldn't notice that they are one file.
    fs::create_symlink("take.wav", folder.m_Path / "link.wav");
    fs::create_hard_link(folder.m_Path / "take.wav", folder.m_Path / "second.wav");
    fs::create_directory(folder.m_Path / "stems");
    // separate writes a bass.wav into its folder, so through this link it would overwrite the
    // recording that it is reading. The target is relative to stems, hence the two dots.
    fs::create_symlink("../take.wav", folder.m_Path / "stems/bass.wav");
    const std::string sGain = " --plugin Gain", sPath = (folder.m_Path / "take.wav").string();
    // These two runs make the files that may be replaced later: a sound and settings from two
    // plug-ins. The file named setting is also part of Content, since a refused command must not
    // touch it.
    REQUIRE(folder.Run("render take.wav old.wav --save-settings setting --plugin Compressor") == 0);
    REQUIRE(folder.Run("play C3:0:0.1:90 old.wav --save-settings text --plugin Quasar") == 0);
    const auto Content = [&] { // of what may not change
        return folder.Read("take.wav") + folder.Read("key.wav") + folder.Read("song.mid") + folder.Read("setting");
    };
    const std::string sBefore = Content();
    // Each row must be refused with 2. Among them are a file that the host knows only as its
    // standard input, a side-chain and a --file that are also the output, and new.wav named twice
    // in different spellings, which doesn't exist yet and so can't be recognised by its identity
    // on disk.
    for (const std::string& s : std::vector<std::string>{
             "render take.wav take.wav" + sGain, "render take.wav " + sPath + sGain, "render take.wav link.wav" + sGain,
             "render take.wav second.wav" + sGain, "render - take.wav <take.wav" + sGain,
             "render take.wav key.wav --side-chain key.wav --plugin Compressor",
             "render take.wav key.wav --file key.wav --plugin 'Space Jigsaw' --set 'Load IR=Load IR...'",
             "render take.wav new.wav --save-settings take.wav" + sGain,
             "render key.wav new.wav --save-settings take.wav" + sGain,
             "render take.wav new.wav --save-settings ./new.wav" + sGain,
             "render take.wav setting --settings setting --plugin Compressor",
             "play song.mid song.mid --plugin Transposer", "stretch take.wav link.wav --ratio 2",
             "separate take.wav stems" }) {
        CAPTURE(s);
        CHECK(folder.Run(s) == 2);
        const std::string sError = folder.Read("err.txt");
        CHECK(sError.find('\n') + 1 == sError.size());
        CHECK(Content() == sBefore);
        CHECK_FALSE(fs::exists(folder.m_Path / "new.wav"));
    }
    // What remains allowed: saving settings over the ones just read, over those of another
    // plug-in, and naming /dev/null for both outputs, though that is the same path twice.
    for (const std::string& s : std::vector<std::string>{
             "render take.wav old.wav --settings setting --save-settings setting --plugin Compressor",
             "render take.wav old.wav --save-settings text" + sGain,
             "render take.wav /dev/null --save-settings /dev/null" + sGain }) {
        CAPTURE(s);
        CHECK(folder.Run(s) == 0);
    }
}

TEST_CASE("File names are bytes")
{
    const TFolder folder;
    std::vector<float> vSound(20000, 0.1f);
    vSound[0] = 0.9f;
    folder.WriteWav("a.wav", 48000, vSound);
    // The byte 0xFC alone isn't valid UTF-8. Both files hold the same sound, so any difference
    // between the two runs below comes from the name.
    folder.WriteWav("\xFC.wav", 48000, vSound); // as old archives have them
    const std::string sPlay = "play C3:0:1:90 out.wav --plugin ";
    for (const std::string& s : std::vector<std::string>{
             "analyze loudness $F", "stretch $F out.wav --ratio 2", "separate $F stems",
             "render $F out.wav --plugin Gain",
             "render a.wav out.wav --plugin 'Space Jigsaw' --set 'Load IR=Load IR...' --file $F",
             sPlay + "Quasar --project . --set 'Source A File=Import Audio' --file $F",
             sPlay + "Drumlin --set 'Load Sample=Load Sample' --save-settings setting --file $F" }) {
        CAPTURE(s);
        CHECK(folder.Run(s, "F=a.wav;") == 0);
        // Some commands answer in out.wav and others in out.txt, so both are compared. An out.wav
        // that doesn't exist yet reads as empty, and one left by an earlier row is the same in
        // both runs.
        const std::string sOut = folder.Read("out.wav") + folder.Read("out.txt");
        CHECK(folder.Run(s, "F=\xFC.wav;") == 0);
        CHECK(folder.Read("out.wav") + folder.Read("out.txt") == sOut);
    }
    // Relies on the last row of the loop: it has saved the setting and left the matching out.wav.
    // The setting alone, without --file, must bring back the same sound.
    const std::string sOut = folder.Read("out.wav");
    CHECK(folder.Run(sPlay + "Drumlin --settings setting") == 0);
    CHECK(folder.Read("out.wav") == sOut);

    std::string sLong = "x.wav"; // with 255 bytes
    // 125 letters of two bytes each and the five of x.wav make 255, the longest file name that
    // common Linux file systems take. A temporary name made by appending to it would be too long.
    for (int i = 0; i < 125; ++i)
        sLong.insert(0, "\xC3\xBC");
    CHECK(folder.Run("render a.wav " + sLong + " --plugin Gain") == 0);
}

TEST_CASE("vxhost writes nothing when a plug-in can't load its file, or isn't given one")
{
    const TFolder folder;
    folder.WriteWav("in.wav", 48000, std::vector<float>(2000, 0.5f));
    folder.WriteWav("cut.wav", 48000, std::vector<float>(2000, 0.5f), 30);
    const std::string sPlay = "play C3:0:1:100 out.wav --plugin ", sRender = "render in.wav out.wav --plugin ";
    fs::copy(folder.m_Path / "in.wav", folder.m_Path / "gone.wav");
    // Saves a setting that uses gone.wav, which is then deleted, so the setting can't find its
    // recording later.
    REQUIRE(folder.Run(sPlay + "'Sample Quasar' --set 'Sample Commands=Load Audio...' --file gone.wav "
                               "--save-settings setting") == 0);
    fs::remove(folder.m_Path / "gone.wav");
    // Ten commands run twice, with a damaged file and with none. Times such as @0.5 make the
    // failure come while the host is already rendering, and even then the old out.wav has to
    // survive.
    for (const std::string& sWords :
         { sPlay + "Quasar --set 'Source A File=Import Audio'", sPlay + "Quasar --set 'Source A File=Import Audio@0.5'",
           sPlay + "Quasar --set 'Source A File=Import Audio@2.95'",
           sPlay + "'Sample Quasar' --set 'Sample Commands=Load Audio...'",
           sPlay + "'Sample Quasar' --set 'Sample Commands=Load Audio...@0.5'",
           sPlay + "'Sample Quasar' --settings setting", sPlay + "Drumlin --set 'Load Sample=Load Sample'",
           sPlay +
               "Larkspur --set 'Oscillator Type=Table' --set 'Wavetable Action=Create Wavetable from Audio File ...'",
           sRender + "'Space Jigsaw' --set 'Load IR=Load IR...'",
           sRender + "'Space Jigsaw' --set 'IR Mode=Sampled IR'" })
        for (char const* pFile : { " --file cut.wav", "" }) {
            const std::string sAll = sWords + pFile;
            CAPTURE(sAll);
            std::ofstream(folder.m_Path / "out.wav") << "old";
            CHECK(folder.Run(sAll) == 1);
            const std::string sError = folder.Read("err.txt");
            CHECK(sError.find('\n') + 1 == sError.size());
            CHECK(folder.Read("out.wav") == "old");
        }
    CHECK(folder.Run(sRender + "Reelspin --set 'Action Menu=Clear Tape Loop'") == 0); // there is none, nor a question
    CHECK(folder.Run(sRender + "'Space Jigsaw' --set 'Load IR=Load IR...@0.01' --file in.wav --repeat 2") == 0);
    // Now the file is there again but holds no sound, so the setting must still fail. Loading a
    // good recording afterwards makes up for it, which means that the host can't give up as soon
    // as the setting has failed to load.
    std::ofstream(folder.m_Path / "gone.wav") << "no sound";
    const std::string sDamaged = sPlay + "'Sample Quasar' --settings setting";
    CHECK(folder.Run(sDamaged) == 1);
    CHECK(folder.Run(sDamaged + " --set 'Sample Commands=Load Audio...' --file in.wav") == 0); // replaces it
}

TEST_CASE("vxhost changes parameters while the sound plays")
{
    const TFolder folder;
    folder.WriteWav("in.wav", 48000, std::vector<float>(48000, 0.1f)); // half a second
    // A ratio of 1 compresses nothing, which leaves the gain as the only change. It falls by 20 dB
    // at 0.25 seconds, that is at frame 12000.
    REQUIRE(folder.Run("render in.wav out.wav --plugin compressor --set Ratio=1 --set 'Output Gain=-20@0.25'") == 0);
    const std::string s = folder.Read("out.wav");
    const auto sample = [&](size_t uFrame) {
        float f;
        // Counts from the end, at 8 bytes a frame, so the length of the header doesn't matter. The
        // result must have exactly 24000 frames, or the positions shift.
        std::memcpy(&f, &s[s.size() - 8 * (24000 - uFrame)], 4);
        return f;
    };
    // One frame lies before the change and one well after it. -20 dB is a factor of 0.1, so 0.1
    // becomes 0.01.
    CHECK(sample(11000) == doctest::Approx(0.1f).epsilon(0.01));
    CHECK(sample(20000) == doctest::Approx(0.01f).epsilon(0.01));
    CHECK(folder.Run("play C3:0:1:100 out.wav --plugin 'Sample Quasar' --set 'Pitch Bend=12@0.5'") == 0); // when idle
}

TEST_CASE("Settings before the song hear its tempo")
{
    const TFolder folder;
    folder.WriteWav("in.wav", 48000, std::vector<float>(2000, 0.5f));
    // A MIDI file without notes that brings only the tempo, as the other way to say 90.
    WriteMidiFile((folder.m_Path / "slow.mid").string(), {}, { { 0.0, 0.0, 90.0 } }, {}, 0.1);
    for (char const* pTempo : { "--tempo 90", "--notes slow.mid" }) {
        CAPTURE(pTempo);
        const std::string sEcho = std::string("render in.wav out.wav --plugin 'Real-Reel Delay' --tail 2 ") + pTempo;
        // At 90 beats a minute a quarter lasts 60 / 90 seconds, about 667 ms. The time is set once
        // as a note value after Sync and once in milliseconds before it. Both give the same echo
        // only if the plug-in knows the tempo while its settings arrive.
        REQUIRE(folder.Run(sEcho + " --set Sync=On --set Time=1/4") == 0);
        const std::string sOut = folder.Read("out.wav");
        CHECK(folder.Run(sEcho + " --set 'Time=667 ms' --set Sync=On") == 0);
        CHECK(folder.Read("out.wav") == sOut);
    }
}

TEST_CASE("vxhost says when a sound ends while it still rings")
{
    const TFolder folder;
    folder.WriteWav("in.wav", 48000, std::vector<float>(20000, 0.5f));
    const struct
    {
        char const *m_pWords, *m_pSays;
    } aCases[] = {
        { "render in.wav out.wav --plugin VelvetVerb --set 'Decay Time=10'", "--tail" },
        { "render in.wav out.wav --plugin VelvetVerb --set 'Decay Time=10' --tail 3", "--tail" },
        { "render in.wav out.wav --plugin VelvetVerb --set 'Decay Time=10' --tail 0", "" },    // as it was wanted
        { "render in.wav out.wav --plugin 'Tape Delay' --set Note=1/1 --tail 2.5", "--tail" }, // between two echoes
        { "render in.wav out.wav --plugin Finisher", "" },                                     // filters ring a little
        { "play C3:0:1:100 out.wav --plugin Vela1 --set Release=5000", "--seconds" },
        { "play C3:0:1:100 out.wav --plugin Vela1 --set Release=5000 --seconds 1", "" },
        { "play C3:0:1:100 out.wav --plugin Vela1", "" },
        { "play C3:0:1:100 out.wav --plugin 253:1", "" }, // never ends
    };
    for (auto const& c : aCases) {
        CAPTURE(c.m_pWords);
        CHECK(folder.Run(c.m_pWords) == 0);
        const std::string sError = folder.Read("err.txt");
        // An empty m_pSays means that nothing may be said of ringing. The line below holds for
        // such rows in any case, since an empty text is found everywhere.
        CHECK((sError.find("still rings") != std::string::npos) == (*c.m_pSays != '\0'));
        CHECK(sError.find(c.m_pSays) != std::string::npos);
    }
}

TEST_CASE("vxhost plays loops, also those of a setting")
{
    const TFolder folder;
    // The input is silent, so whatever sounds in the result comes from the loop.
    folder.WriteWav("in.wav", 48000, std::vector<float>(20000));
    folder.WriteWav("loop.wav", 48000, std::vector<float>(20000, 0.5f));
    const std::string sPlay = "render in.wav out.wav --plugin 276 --set 'Play/Stop (From Start)=Playing' ";
    CHECK(folder.Run(sPlay + "--file loop.wav --set 'Action Menu=Open File...' --save-settings loop.set") == 0);
    const std::string sOut = folder.Read("out.wav");
    // Counts bytes, not samples. A 0.5f is stored as 00 00 00 3F, so even a steady loop would have
    // three quarters of zeros, which is why the limit is nine tenths and not less.
    CHECK(std::count(sOut.begin(), sOut.end(), '\0') < long(sOut.size()) * 9 / 10);
    CHECK(folder.Run(sPlay + "--settings loop.set") == 0);
    CHECK(folder.Read("out.wav") == sOut);
    CHECK(folder.Run(sPlay + "--file loop.set --set 'Action Menu=Open File...'") == 1); // the plug-in warns
}

TEST_CASE("vxhost plays a recording over the keys, and what is set next comes after its import")
{
    const TFolder folder;
    std::vector<float> vTone; // half a second of C3, and one more harmonic
    // 0.0342474 * 48000 / 2π is 261.63 Hz. The sum equals 0.4 * sin x * (1 + cos x) and has the
    // sign of sin x, so the harmonic adds no zero crossings and each cycle counts once.
    for (int i = 0; i < 24000; ++i)
        vTone.insert(vTone.end(), 2, 0.4f * std::sin(0.0342474f * float(i)) + 0.2f * std::sin(0.0684948f * float(i)));
    folder.WriteWav("tone.wav", 48000, vTone);
    const struct
    {
        char m_aMode[12];
        float m_fTolerance; // grains that overlap cancel each other now and then
    } aCases[] = { { "Sampler", 0.01f }, { "Granular", 0.25f }, { "Spectral", 0.03f } };
    for (auto const& c : aCases)
        for (int iOctave : { 0, 1 }) {
            CAPTURE(c.m_aMode);
            CAPTURE(iOctave);
            const std::string sNotes = iOctave ? "C4:0:2:100" : "C3:0:2:100";
            // The note lasts two seconds and the recording half a second, so the last second can
            // only sound if the loop works.
            REQUIRE(folder.Run("play " + sNotes + " out.wav --plugin Quasar --set 'Import Mode=" + c.m_aMode +
                               "' --set 'Source A File=Import Audio' --set 'Loop A=Forward/Back' --file tone.wav "
                               "--seconds 2") == 0);
            const std::string s = folder.Read("out.wav");
            const auto sample = [&](size_t uFromEnd) {
                float f;
                std::memcpy(&f, &s[s.size() - 8 * uFromEnd], 4);
                return f;
            };
            int iCycles = 0; // in the last second but a little
            // i counts back from the end, so sample(i) comes just before sample(i - 1), and the
            // condition finds a rise through zero. The 48000 steps are one second, which makes
            // iCycles a frequency in Hz: about 262 for C3 and 523 for C4.
            for (size_t i = 50000; i > 2000; --i)
                iCycles += sample(i) < 0.0f && sample(i - 1) >= 0.0f;
            CHECK(std::abs(float(iCycles) / (261.63f * float(1 + iOctave)) - 1.0f) < c.m_fTolerance);
        }
    // The shell empties out.txt before the host starts, so the plug-in is given a file without any
    // sound.
    CHECK(folder.Run("play C3:0:2:100 out.wav --plugin Quasar --set 'Source A File=Import Audio' --file out.txt") == 1);
    CHECK(folder.Read("err.txt").starts_with("vxhost: out.wav: Quasar: "));
}

TEST_CASE("vxhost leaves nothing half-written when it is ended")
{
    const TFolder folder;
    folder.WriteWav("in.wav", 48000, std::vector<float>(48000, 0.1f));
    // The many repeats keep the host busy for longer than the half second it is given. With
    // --preserve-status, timeout hands on the status of the program it ended, here 128 + 15 = 143.
    CHECK(folder.Run("render in.wav out.wav --plugin compressor --repeat 10000",
                     "timeout --preserve-status --signal=TERM 0.5") == 128 + SIGTERM);
    // Looks for the name anywhere in the file name, so a temporary file called after out.wav
    // counts too.
    for (const auto& file : fs::directory_iterator(folder.m_Path))
        CHECK(file.path().filename().string().find("out.wav") == std::string::npos);
}

TEST_CASE("vxhost analyses recordings")
{
    const TFolder folder;
    // The generators give one channel, and WriteWav expects pairs, so each sample is written
    // twice.
    const auto WriteBoth = [&](char const* pName, std::vector<float> const& vSound) { // channels
        std::vector<float> v;
        for (const float f : vSound)
            v.insert(v.end(), { f, f });
        folder.WriteWav(pName, 48000, v);
    };
    WriteBoth("drums.wav", Drums(90.0, 48000.0f, { .m_dSeconds = 8.0 }).m_vSound);
    WriteBoth("voice.wav", Sung(1.0, 48000.0f, [](double) { return 220.0; }));
    // Two seconds in one channel, with two notes that are apart in time and must both be found.
    std::vector<float> vBass(96000);
    AddNote(vBass, 0.2, 0.6, 33, 48000.0f);
    AddNote(vBass, 0.9, 0.6, 28, 48000.0f);
    WriteBoth("bass.wav", vBass);
    std::vector<float> vBowed =
        Sung(3.0, 48000.0f, [](double t) { return 196.0 * std::exp2(0.025 * std::sin(35.0 * t)); });
    // The pitch swings by 0.025 octaves, or 0.3 semitones, around 196 Hz, which is note 55. The
    // level swings between 0.4 and 1.6 at the same pace of about 5.6 Hz. Neither may split the
    // note.
    for (size_t i = 0; i < vBowed.size(); ++i) // vibrato, and the level goes along
        vBowed[i] *= float(1.0 + 0.6 * std::sin(35.0 * double(i) / 48000.0));
    WriteBoth("bowed.wav", vBowed);
    folder.WriteWav("silence.wav", 48000, std::vector<float>(48000));
    const auto Says = [&](std::string const& sWords, std::string const& sText) {
        CAPTURE(sWords);
        CHECK(folder.Run("analyze " + sWords) == 0);
        CHECK(folder.Read("out.txt").find(sText) != std::string::npos);
    };
    Says("tempo drums.wav", " beats per minute, or 180.0");
    Says("tempo drums.wav --json", "{\"tempo\":90.0");
    Says("tempo drums.wav --json", ",\"double\":180.0");
    Says("tempo silence.wav --json", "{\"tempo\":null,\"double\":null}");
    Says("transients drums.wav --json", "[{\"time\":0.1");
    Says("transients silence.wav --json", "[]");
    Says("pitch voice.wav", "220.0");
    Says("pitch silence.wav --json", "\"frequency\":0,\"confidence\":0}");
    Says("notes bass.wav --json", "\"note\":33,");
    Says("notes bass.wav --json", "\"note\":28,");
    Says("notes bowed.wav --json", "\"note\":55,");
    // The first and the last place of the word are the same only if it occurs once. This reads the
    // output of the Says just above.
    CHECK(folder.Read("out.txt").find("\"start\"") == folder.Read("out.txt").rfind("\"start\"")); // one note
    Says("notes silence.wav --json", "[]");
    CHECK(folder.Run("analyze colour voice.wav") == 2);
    CHECK(folder.Run("analyze tempo missing.wav") == 1);
    CHECK(folder.Run("analyze loudness voice.wav bass.wav") == 2);
    CHECK(folder.Read("err.txt") == "vxhost: analyze takes one sound file at a time\n");
}

// As files have it, with a tone in one channel
static void WriteSurround(const TFolder& folder, char const* pName, size_t uChannel, uint32_t uMask,
                          size_t uChannels = 6)
{
    std::string s = "RIFF____WAVEfmt ";
    const auto Put = [&](auto value) { s.append(reinterpret_cast<char const*>(&value), sizeof value); };
    constexpr uint32_t kFrames = 48000;
    const uint32_t uBytes = uint32_t(uChannels) * 4 * kFrames;
    // The extensible form of the format chunk has 40 bytes: the usual 16, a count of 22 and those
    // 22 bytes, in which the speaker mask uMask stands.
    Put(uint32_t(40));
    Put(uint16_t(0xFFFE));
    Put(uint16_t(uChannels));
    Put(uint32_t(48000));
    Put(uint32_t(48000 * 4 * uChannels));
    Put(uint16_t(4 * uChannels));
    Put(uint16_t(32));
    Put(uint16_t(22));
    Put(uint16_t(32));
    Put(uMask);
    // The length is given since the text contains zero bytes, the first of which would otherwise
    // end it.
    s.append("\3\0\0\0\0\0\x10\0\x80\0\0\xAA\0\x38\x9B\x71", 16);
    s += "data";
    Put(uBytes);
    // One second of interleaved floats. Only uChannel has the tone, and all others are exactly
    // zero, so a test can tell where the tone went.
    for (uint32_t i = 0; i < kFrames; ++i)
        for (size_t c = 0; c < uChannels; ++c)
            Put(c == uChannel ? 0.1f * std::sin(0.13f * float(i)) : 0.0f);
    const uint32_t uAll = uint32_t(s.size() - 8);
    std::memcpy(&s[4], &uAll, 4);
    std::ofstream(folder.m_Path / pName, std::ios::binary) << s;
}

TEST_CASE("vxhost knows the speakers of surround files, and reads and writes pipes")
{
    const TFolder folder;
    constexpr uint32_t kUsual = 0x3F, kSurroundsBeside = 0x60F; // left, right, centre, LFE, surrounds
    for (const uint32_t uMask : { kUsual, kSurroundsBeside }) {
        // Channel 3 is the LFE, which loudness leaves out, so there is nothing to measure and the
        // value is null. The surround in channel 5 does count and gives a negative number.
        WriteSurround(folder, "lfe.wav", 3, uMask); // counts nothing
        WriteSurround(folder, "surround.wav", 5, uMask);
        CHECK(folder.Run("analyze loudness lfe.wav --json") == 0);
        CHECK(folder.Read("out.txt").find("\"integrated\":null") != std::string::npos);
        CHECK(folder.Run("separate surround.wav stems") == 1); // which has two at most
        CHECK(folder.Run("analyze loudness - --json", "cat surround.wav |") == 0);
        CHECK(folder.Read("out.txt").find("\"integrated\":-") != std::string::npos);
        CHECK(folder.Run("render - - --plugin Tuner", "cat surround.wav |") == 0);
        CHECK(folder.Read("out.txt").substr(0, 4) == "RIFF");
        // The sound is in out.txt because the host wrote it to standard output. Both masks use the
        // same name, hence the permission to overwrite.
        fs::copy_file(folder.m_Path / "out.txt", folder.m_Path / "through.wav", fs::copy_options::overwrite_existing);
        const std::string sIn = folder.Read("surround.wav"), sOut = folder.Read("through.wav");
        constexpr size_t kSound = 6 * 4 * 48000;
        REQUIRE(sOut.size() > kSound);
        // Compares the last 6 * 4 * 48000 = 1152000 bytes, which are all the samples, since the
        // two headers may differ in length. The Tuner must pass them on bit for bit.
        CHECK(sIn.substr(sIn.size() - kSound) == sOut.substr(sOut.size() - kSound));
    }

    // With as many channels the mask decides
    constexpr uint32_t kQuad = 0x33, kCentreAndBack = 0x107, kHeights = 0x503F, kFrontCentres = 0xFF;
    // Every mask here has as many bits set as there are channels and must come back unchanged. The
    // mask 0 names no speakers, and four channels are then taken for kQuad.
    const struct { uint32_t m_uMask, m_uExpected; size_t m_uChannels; } aCases[] = {
        { kQuad, kQuad, 4 },       { 0, kQuad, 4 },                         { kCentreAndBack, kCentreAndBack, 4 },
        { kHeights, kHeights, 8 }, { kFrontCentres, kFrontCentres, 8 },
    };
    for (auto const& c : aCases) {
        CAPTURE(c.m_uMask);
        WriteSurround(folder, "in.wav", 2, c.m_uMask, c.m_uChannels);
        REQUIRE(folder.Run("render in.wav out.wav --plugin 'Multichannel Gain'") == 0);
        uint32_t uMask;
        // Byte 76 is where the mask stands in the header that the host writes for more than two
        // channels. Another chunk ahead of the format would move it.
        std::memcpy(&uMask, &folder.Read("out.wav")[76], 4);
        CHECK(uMask == c.m_uExpected);
    }
    // Centre and LFE lie third and fourth, whether the mask knows all speakers or not
    WriteSurround(folder, "in.wav", 0, 0, 1);
    REQUIRE(folder.Run("render in.wav out.wav --plugin 'Surround Panner' --io 80 --set Radius=1 --set Diversity=0") ==
            0);
    const std::string sOut = folder.Read("out.wav");
    // The last frame of a result with 14 channels. The input ends at 0.1 * sin(0.13 * 47999),
    // about 0.06 and so not near a zero crossing, and only the third channel, the centre, may have
    // a value.
    float aLast[14];
    std::memcpy(aLast, &sOut[sOut.size() - sizeof aLast], sizeof aLast);
    for (size_t c = 0; c < 14; ++c)
        CHECK((aLast[c] != 0.0f) == (c == 2));
}

TEST_CASE("vxhost shows the parameters of a layout, those that hosts see first")
{
    const TFolder folder;
    WriteSurround(folder, "mono.wav", 0, 0, 1);
    // Gives the position of a text in the latest output, or kNowhere. The positions also serve to
    // compare the order of two rows.
    const auto Place = [&](char const* pText) { return folder.Read("out.txt").find(pText); };
    constexpr size_t kNowhere = std::string::npos;
    CHECK(folder.Run("show Gain") == 0); // as a stereo sound gets it
    CHECK(Place("Swap L/R") != kNowhere);
    CHECK(Place("Phase Invert") == kNowhere);
    // The file has one channel, so the plug-in runs in a layout without this parameter. The
    // message then names the command that lists the parameters that do exist.
    CHECK(folder.Run("render mono.wav out.wav --plugin Gain --set 'Swap L/R=Swap'") == 2);
    CHECK(folder.Read("err.txt").find("'vxhost show Gain --io 3' lists them") != std::string::npos);
    CHECK(folder.Run("show Gain --io 3") == 0);
    CHECK(Place("Swap L/R") == kNowhere);
    CHECK(Place("Phase Invert") != kNowhere);

    // A terminal gets only the first of many similar rows, a pipe or file all. Bare containers have no terminals.
    CHECK(folder.Run("show Drumlin") == 0);
    CHECK(Place("Mix 02 Pan") != kNowhere);
    // Tries whether script can open a terminal here at all, and skips the checks if it can't.
    if (std::system("script -qec true /dev/null >/dev/null 2>&1") == 0) {
        // Run puts the host and its words behind sh -c, where they become $0 and $*. script then
        // runs them on a terminal of its own and passes their output on to out.txt.
        CHECK(folder.Run("show Drumlin", "sh -c 'script -qec \"$0 $*\" /dev/null'") == 0);
        CHECK(Place("Mix 01 Pan") != kNowhere);
        CHECK(Place("Mix 02 Pan") == kNowhere);
    }

    CHECK(folder.Run("show 'Velocity Processor'") == 0);
    CHECK(Place("Make-Up") < Place("Hosts don't show"));
    CHECK(Place("  Range Min") > Place("Hosts don't show"));
    CHECK(folder.Run("show 'Velocity Processor' --json --set 'Mode=Value or Range'") == 0); // brings others
    const std::string sJson = folder.Read("out.txt");
    // Takes the first such field after the name. The 17 characters are the quoted word with 11,
    // the colon and the five of false.
    CHECK(sJson.substr(sJson.find("\"for_hosts\"", sJson.find("Make-Up")), 17) == "\"for_hosts\":false");
}

TEST_CASE("vxhost says what may come unexpected")
{
    const TFolder folder;
    folder.WriteWav("short.wav", 48000, std::vector<float>(2000, 0.1f));
    WriteSurround(folder, "mono.wav", 0, 0, 1);
    WriteMidiFile((folder.m_Path / "none.mid").string(), {}, { { 0.0, 0.0, 120.0 } }, {}, 0.1);
    // Two notes at the same time, 0x90 on channel 1 and 0x99 on channel 10.
    WriteMidiFile((folder.m_Path / "two.mid").string(), { { 0.0, { 0x90, 60, 90 } }, { 0.0, { 0x99, 36, 90 } } },
                  { { 0.0, 0.0, 120.0 } }, {}, 0.1);
    const struct { char const *m_pWords, *m_pSays; } aCases[] = {
        { "play none.mid out.wav --plugin Drumlin", "none.mid has no notes" },
        { "play two.mid out.wav --plugin Drumlin", "two.mid has notes on channels 1 and 10; all are played" },
        { "play two.mid out.mid --plugin Transposer", "" },
        { "play C2:0:1:90 out.mid --plugin 'Chord Trigger'", "out.mid is empty: Chord Trigger sends nothing" },
        { "play C3:0:1:90 out.wav --plugin 'Sample Quasar'", "out.wav is silent" }, // without a recording
        { "render mono.wav out.wav --plugin Tremolo", "the result has one channel; --io 7 gives two" },
        { "render mono.wav out.wav --plugin Tremolo --io 3", "" },
        { "render mono.wav out.wav --plugin Compressor --set Threshold=-29.50", "" },
        { "render mono.wav out.wav --plugin Compressor --set Threshold=-29.7@0.1 --set Threshold=-28.7@0.2 --repeat 2",
          "Threshold is -29.5 dB, the nearest to -29.7" },
        { "play C3:0:1:90 out.wav --plugin 'Drum Synth' --set 'EQ1 Gain=12@0.5' --set Volume=-3 --save-settings a.set",
          "a.set doesn't keep EQ1 Gain" },
        { "play C3:0:1:90 out.wav --plugin Vela2 --set 'Macro Cutoff=-0.3' --save-settings a.set", "" }, // moves others
        { "analyze loudness short.wav", "loudness is measured over 0.4 seconds, and this sound is shorter" },
    };
    for (auto const& c : aCases) {
        CAPTURE(c.m_pWords);
        CHECK(folder.Run(c.m_pWords) == 0);
        // Compares the whole error text, so a second warning or an unwanted one fails as well. An
        // empty m_pSays asks for silence.
        CHECK(folder.Read("err.txt") == (*c.m_pSays ? std::string("vxhost: ") + c.m_pSays + "\n" : ""));
    }
}

TEST_CASE("What a MIDI effect sends later belongs to its result, where every note ends")
{
    const TFolder folder;
    // The pedal goes down and a note starts, but neither is ever released in the file. The result
    // must do both.
    WriteMidiFile((folder.m_Path / "held.mid").string(), { { 0.0, { 0xB0, 64, 127 } }, { 0.0, { 0x90, 60, 90 } } },
                  { { 0.0, 0.0, 120.0 } }, {}, 0.1);
    std::ofstream(folder.m_Path / "late.js") << "function HandleMIDI(e) { e.send(); e.sendAfterMilliseconds(20000); }";
    // m_iNotes counts the played note too. The first row has it and 20 repeats; an end at 5.2 fits
    // repeats 0.25 seconds apart, as 20 * 0.25 + 0.2. With --seconds 0.6 those at 0, 0.25 and 0.5
    // remain, and the last one is ended at 0.6.
    const struct { char const* m_pWords; int m_iNotes; double m_dEnd; char const* m_pSays; } aCases[] = {
        { "C3:0:0.2:100 out.mid --plugin 'Note Repeater' --set Repeats=20", 21, 5.2, "" },
        { "C3:0:0.2:100 out.mid --plugin 'Note Repeater' --set Repeats=20 --seconds 0.6", 3, 0.6, "" },
        { "C3:0:0.2:100 out.mid --plugin Inkwell --file late.js", 2, 20.2, "" },
        { "C3:0:0.2:100 out.mid --plugin Arpeggiator --set Latch=On", 18, 2.2, "ends while notes still come" },
        { "held.mid out.mid --plugin Transposer", 1, 2.0, "" },
    };
    for (auto const& c : aCases) {
        CAPTURE(c.m_pWords);
        CHECK(folder.Run(std::string("play ") + c.m_pWords) == 0);
        const std::string sError = folder.Read("err.txt");
        CHECK((sError.find("vxhost: ") != std::string::npos) == (*c.m_pSays != 0));
        CHECK(sError.find(c.m_pSays) != std::string::npos);
        int iStarts = 0, iEnds = 0, iPedal = 0;
        const std::vector<TTimedEvent> vEvents = ReadMidiFile((folder.m_Path / "out.mid").string(), 0.0).m_vEvents;
        for (const TTimedEvent& event : vEvents) {
            iStarts += event.m_aBytes[0] == 0x90;
            iEnds += event.m_aBytes[0] == 0x80;
            // Keeps the value of the latest controller message on channel 1, or 0 if there is
            // none. At the end it has to be 0, so that no pedal stays down.
            iPedal = event.m_aBytes[0] == 0xB0 ? event.m_aBytes[2] : iPedal;
        }
        CHECK(iStarts == c.m_iNotes);
        // As many ends as starts: a note that the time limit cuts off still needs its end, or it
        // would hang in the program that plays the file.
        CHECK(iEnds == c.m_iNotes);
        CHECK(iPedal == 0);
        CHECK(vEvents.back().m_dTime == doctest::Approx(c.m_dEnd).epsilon(0.03));
    }
}

TEST_CASE("vxhost runs the user's script, and sets what a setting brings")
{
    const TFolder folder;
    std::ofstream(folder.m_Path / "up.js")
        << "var PluginParameters = [{ name: 'Up', maxValue: 12, numberOfSteps: 12 }];"
           "function HandleMIDI(e) { Trace('heard ' + e.pitch);"
           " e.pitch += GetParameter('Up'); e.send(); }";
    std::ofstream(folder.m_Path / "bad.js") << "function HandleMIDI(";
    const std::string sPlay = "play C3:0:0.5:100 out.mid --plugin Inkwell --file ";
    // The script itself declares Up, so it has to run before --set can find the parameter.
    CHECK(folder.Run(sPlay + "up.js --set Up=7") == 0);
    CHECK(folder.Read("err.txt").find("heard 60") != std::string::npos);
    // C3 is note 60, and 7 more make 67, which is 0x43 after the note-on byte 0x90.
    CHECK(folder.Read("out.mid").find("\x90\x43") != std::string::npos);
    CHECK(folder.Run(sPlay + "bad.js") == 1);
    CHECK(folder.Read("err.txt").find("SyntaxError") != std::string::npos);
    // A script that fails on its first notes gives status 1, one that fails only at the end of a
    // note still gives a result and a warning. The last row prints a text that looks like an error
    // and must not be taken for one; it appears twice, for the start and the end of the note.
    const struct { char const *m_pScript, *m_pSays; int m_iStatus; } aErrors[] = {
        { "function HandleMIDI(e) {\n e.sned(); }", "vxhost: out.mid: the script fails: line 2: TypeError: e.sned is not a function", 1 },
        { "function HandleMIDI(e) { if (e instanceof NoteOn) throw 'no'; }", "vxhost: out.mid: the script fails: no\n", 1 },
        { "function HandleMIDI(e) { e.send(); }\nfunction ProcessMIDI() { no(); }", "vxhost: out.mid: the script fails: line 2: ", 1 },
        { "function HandleMIDI(e) { e.send(); if (e instanceof NoteOff) no(); }", "vxhost: the script fails at times: line 1: ", 0 },
        { "// \xFC", "The script isn't stored as UTF-8.\n", 1 },
        { "function HandleMIDI(e) { e.send(); Trace('[JS Exception]'); }", "[JS Exception]\n[JS Exception]\n", 0 },
    };
    for (auto const& c : aErrors) {
        CAPTURE(c.m_pScript);
        std::ofstream(folder.m_Path / "error.js") << c.m_pScript;
        // Written before each row, so that the last check can tell whether the host has replaced
        // the file.
        std::ofstream(folder.m_Path / "out.mid") << "old";
        CHECK(folder.Run(sPlay + "error.js") == c.m_iStatus);
        const std::string sError = folder.Read("err.txt");
        CHECK(sError.find(c.m_pSays) != std::string::npos);
        // The first and the last place are the same if the host speaks at most once, however many
        // events make the script fail.
        CHECK(sError.find("vxhost: ") == sError.rfind("vxhost: "));
        // Ties both outcomes together: the old file stays exactly when the status isn't 0.
        CHECK((folder.Read("out.mid") == "old") == (c.m_iStatus != 0));
    }

    folder.WriteWav("in.wav", 48000, std::vector<float>(2000, 0.5f));
    CHECK(folder.Run("render in.wav out.wav --plugin Pedalboard --set '2002=Candy Fuzz' "
                     "--set 'Slot 1 Stompbox Select=Stompbox A' --set Level=-16") == 0);
}
