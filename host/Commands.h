#pragma once
#include <string>
#include <vector>

// One function a command; each throws TUsageError or TFailure
void ListCommand(const std::vector<std::string>& vWords);
void ShowCommand(const std::vector<std::string>& vWords);
void RenderCommand(const std::vector<std::string>& vWords);
void PlayCommand(const std::vector<std::string>& vWords);
