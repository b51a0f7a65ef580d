#include "Commands.h"
#include "Errors.h"
#include <cstdio>
#include <exception>

static const char kUsage[] =
    "usage: vxhost list   [--host main|live|desktop|mobile] [--all] [--json]\n"
    "       vxhost show   PLUGIN [--json]\n"
    "       vxhost render IN.wav OUT.wav --plugin PLUGIN [--set KEY=VALUE]... [--settings FILE] [--save-settings "
    "FILE]\n"
    "                     [--side-chain SC.wav] [--block 512] [--tail SECONDS] [--tempo 120] [--quality N] [--time] "
    "[--repeat N]\n"
    "       vxhost play   NOTES OUT.wav --plugin PLUGIN [--rate 48000] [--seconds N] [--set …]... [--time]\n"
    "PLUGIN is an identifier (154), identifier and sub-identifier (213:20) or a name (compressor).\n"
    "KEY is a parameter's index or name, VALUE a number in its unit or a menu entry.\n"
    "NOTES is a MIDI file, or notes as C3:0.0:0.5:100,E3:0.5:0.5:90 (note, start and length in seconds, velocity).\n";

int main(int iCount, char** ppWords)
{
    const std::vector<std::string> vWords(ppWords + (iCount > 1 ? 2 : 1), ppWords + iCount);
    const std::string sCommand = iCount > 1 ? ppWords[1] : "";
    try {
        if (sCommand == "list")
            ListCommand(vWords);
        else if (sCommand == "show")
            ShowCommand(vWords);
        else if (sCommand == "render")
            RenderCommand(vWords);
        else if (sCommand == "play")
            PlayCommand(vWords);
        else if (sCommand == "help" || sCommand == "--help" || sCommand == "-h")
            std::fputs(kUsage, stdout);
        else if (sCommand.empty())
            throw TUsageError("no command; 'vxhost help' lists them");
        else
            throw TUsageError("unknown command '" + sCommand + "'; 'vxhost help' lists them");
        if (std::fflush(stdout) != 0 || std::ferror(stdout))
            throw TFailure("can't write to standard output");
    } catch (const TUsageError& e) {
        std::fprintf(stderr, "vxhost: %s\n", e.what());
        return 2;
    } catch (const std::exception& e) {
        std::fprintf(stderr, "vxhost: %s\n", e.what());
        return 1;
    }
    return 0;
}
