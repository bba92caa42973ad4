// Keywords in the user's language. Main thread only.
#pragma once

#include <functional>
#include <string>

namespace LocalizedString {

// The text itself when there is no translation.
std::string forKey(const std::string& key);

// The application knows the translations.
void setTranslator(std::function<std::string(const std::string& key)> translate);

}  // namespace LocalizedString
