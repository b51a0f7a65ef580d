/*
 * Runs the command that the first word names and turns its outcome into the exit status: 0 for
 * success, 1 for a failure or a plug-in's caution, 2 for wrong usage. Commands report failure by
 * throwing, and main catches and prints it. Alerts from plug-ins take another path, through a
 * handler that is set before any command runs. Both end in PrintError, which writes one line to
 * the error stream.
 */
#include "Arguments.h"
#include "Commands.h"
#include "Errors.h"
#include "ProgramHost.h"
#include "ResultFile.h"
#include "Texts.h"
#include "platform/Notifications.h"
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <exception>
#include <sstream>

// The usage lists the commands in this order, and main looks them up here by name.
static const TCommand* const kCommands[] = { &kListCommand,    &kShowCommand,    &kRenderCommand,  &kPlayCommand,
                                             &kAnalyzeCommand, &kStretchCommand, &kSeparateCommand };

static void PrintUsage(const TCommand* pOnly)
{
    // Only the first line shows "usage:"; the later ones pad an empty text to the same six
    // characters, so that the commands line up.
    const char* pBefore = "usage:";
    for (const TCommand* p : kCommands)
        if (!pOnly || p == pOnly) {
            std::printf("%-6s vxhost %-7s %s\n", pBefore, p->m_pName, p->m_pUsage);
            pBefore = "";
        }
    if (pOnly)
        std::printf("%s%s%s", *pOnly->m_pHelp ? "\n" : "", pOnly->m_pHelp, pOnly->m_pMoreHelp);
    // The general notes below follow the list of all commands, but a single command only if it has
    // more help.
    if (pOnly && !*pOnly->m_pMoreHelp)
        return;
    std::fputs(
        "\n"
        "PLUGIN is an identifier (154), identifier and sub-identifier (213:20) or a name (compressor).\n"
        "KEY is a parameter's index or name, VALUE a number in its unit or a menu entry; with @SECONDS it changes "
        "then.\n"
        "NOTES is a MIDI file, or notes as C3:0.0:0.5:100,E3:0.5:0.5:90 (note, start and length in seconds, "
        "velocity).\n"
        "--file answers a plug-in that asks for a file:\n"
        "  --plugin Quasar --file a.wav --set \"Source A File=Import Audio\"\n"
        "  --plugin \"Sample Quasar\" --file a.wav --set \"Sample Commands=Load Audio...\"\n"
        "  --plugin \"Space Jigsaw\" --file room.wav --set \"Load IR=Load IR...\"\n"
        "  --plugin Inkwell --file up.js         a script; src/midi/scripts/README.md shows how to write one\n"
        "Pedalboard takes pedals from its pool:\n"
        "  --plugin Pedalboard --set \"Pool Drag Source=Monster Fuzz\" --set \"Drop Target=Slot 1\" "
        "--set \"Drop Action=Insert from Pool\"\n"
        "vxhost COMMAND --help tells what its options do.\n",
        stdout);
}

static std::string OneLine(const std::string& sText)
{
    // Drops empty lines and joins the others with spaces: "a\n\nb" becomes "a b". Thus an alert of
    // several lines stays one line in a log.
    std::istringstream lines(sText);
    std::string s;
    for (std::string sLine; std::getline(lines, sLine);)
        if (!sLine.empty())
            s += (s.empty() ? "" : " ") + sLine;
    return s;
}

// Each error names the command's result, because a log of many runs has to tell which of them failed
static void PrintError(const std::string& sText)
{
    const std::string& sFile = CArguments::m_sLastFile;
    // An empty file name is found in any text, so nothing is put before the message then.
    const bool bNamed = sText.find(sFile) != std::string::npos;
    std::fprintf(stderr, "vxhost: %s\n", Printable(bNamed ? sText : sFile + ": " + sText).c_str());
}

int main(int iCount, char** ppWords)
{
    CatchSignals();
    // Skips the program's name and the command. Without a command the range is empty.
    const std::vector<std::string> vWords(ppWords + (iCount > 1 ? 2 : 1), ppWords + iCount);
    const std::string sCommand = iCount > 1 ? ppWords[1] : "";
    SetAlertHandler([](AlertRecord const& alert) { // prints what a plug-in tells its user
        const bool bName = !alert.header.empty() && !std::strchr(".:!?", alert.header.back()); // else it is a sentence
        // The header "Import failed" with the message "No file." gives "Import failed: No file.";
        // a header that ends in punctuation gets no colon. OneLine turns the line break into the
        // space.
        PrintError(OneLine(alert.header + (bName && !alert.message.empty() ? ":\n" : "\n") + alert.message));
        if (alert.message.find("need a project") != std::string::npos)
            std::fputs("vxhost: --project FOLDER gives it one\n", stderr);
        // The command goes on after a caution, but main then answers 1 even if nothing is thrown.
        if (alert.level == AlertLevel::Caution)
            CProgramHost::m_bWarned = true;
        return 0;
    });
    try {
        if (sCommand == "help" || sCommand == "--help" || sCommand == "-h") {
            PrintUsage(nullptr);
        } else {
            const TCommand* pFound = nullptr;
            for (const TCommand* p : kCommands)
                if (sCommand == p->m_pName)
                    pFound = p;
            if (!pFound)
                throw TUsageError((sCommand.empty() ? "no command" : "unknown command '" + sCommand + "'") +
                                  "; 'vxhost help' lists them");
            // --help anywhere among the words keeps the command from running.
            if (std::find(vWords.begin(), vWords.end(), "--help") != vWords.end())
                PrintUsage(pFound);
            else
                pFound->m_pRun(vWords);
        }
        // Output is buffered, so a full disk may only show when it is flushed. This has to happen
        // inside the try block for the failure to reach the exit status.
        if (std::fflush(stdout) != 0 || std::ferror(stdout))
            throw TFailure("can't write to standard output");
    } catch (const TUsageError& e) {
        PrintError(e.what());
        return 2;
    } catch (const std::exception& e) {
        // An exception without text sets the status but prints nothing.
        if (*e.what())
            PrintError(e.what());
        return 1;
    }
    return CProgramHost::m_bWarned ? 1 : 0;
}
