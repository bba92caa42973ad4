// Names that somebody else may have chosen, such as those of files, in texts and titles. All texts are UTF-8.
#pragma once

#include <cstddef>
#include <string>

// Line feeds and other control characters become spaces, or vanish if they turn the direction of writing.
std::string inOneLine(std::string name);

// For a sentence of the program: longer, in several lines or with quotes, the name could read like a sentence of its own.
std::string nameInText(std::string name, size_t mostCharacters = 60);
