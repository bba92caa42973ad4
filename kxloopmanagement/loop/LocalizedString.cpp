/*
 * Keeps one replaceable translation function for the whole program. Until one is set, and after an
 * empty one is set, keys come back unchanged.
 */
#include "kxloopmanagement/loop/LocalizedString.h"

namespace LocalizedString {
namespace {

std::function<std::string(const std::string&)>& translator()
{
    static std::function<std::string(const std::string&)> translate;
    return translate;
}

}  // namespace

std::string forKey(const std::string& key) { return translator() ? translator()(key) : key; }

void setTranslator(std::function<std::string(const std::string&)> translate) { translator() = std::move(translate); }

}  // namespace LocalizedString
