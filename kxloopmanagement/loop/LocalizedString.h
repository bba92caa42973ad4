// Keywords in the user's language. Main thread only.
#pragma once

#include <functional>
#include <string>

namespace LocalizedString {

// Returns the key itself if there is no translation.
std::string forKey(const std::string& key);

// Sets the function that translates keywords. The application provides it.
void setTranslator(std::function<std::string(const std::string& key)> translate);

}  // namespace LocalizedString
