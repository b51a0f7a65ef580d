#pragma once
#include <functional>
#include <string>
#include <string_view>

bool ReadFileContent(const std::string& sPath, std::string& sContent);
// Has a file written beside the target and renames it, so that a failure leaves the old one as it was. What is no file,
// as /dev/null, is written to, and a link stays one.
bool ReplaceFile(const std::string& sPath, const std::function<bool(const std::string& sTemporary)>& write);
bool ReplaceFileContent(const std::string& sPath, std::string_view sContent);

std::string FileExtension(const std::string& sPath); // without its point
