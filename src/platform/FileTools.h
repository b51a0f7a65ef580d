#pragma once
#include <string>
#include <string_view>

bool ReadFileContent(const std::string& sPath, std::string& sContent);
// Writes beside the target and renames over it, so that the file is whole whatever happens
bool ReplaceFileContent(const std::string& sPath, std::string_view sContent);
