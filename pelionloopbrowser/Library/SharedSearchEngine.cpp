/*
 * Holds the one search engine of the process, which is set up from the preferences when first
 * needed, and converts paths for it. Index folders and translator are static settings, made before
 * the engine is constructed. The two conversions belong together: enginePath() turns the result of
 * pathFromEngine() back into the same bytes.
 */
#include "pelionloopbrowser/Library/SharedSearchEngine.h"

#include <QFile>
#include <memory>

#include "kxloopmanagement/loop/LocalizedString.h"
#include "pelionloopbrowser/LBPreferences.h"
#include "pelionloopbrowser/LBResourceProvider.h"

static std::unique_ptr<DfSearchEngineWrapper> engine;

DfSearchEngineWrapper& sharedSEWrapper()
{
    if (engine)
        return *engine;
    const auto& preferences = LBPreferences::sharedPreferences();
    DfSearchEngineWrapper::setIndexDirectory(enginePath(preferences.factoryLoopIndexFolder()));
    DfSearchEngineWrapper::setOldIndexDirectory(enginePath(preferences.oldFactoryLoopIndexFolder()));
    DfSearchEngineWrapper::setUserIndexDirectory(enginePath(preferences.userLoopIndexFolder()));
    DfSearchEngineWrapper::setWebVelvosEnabled(false);
    LocalizedString::setTranslator([](const std::string& keyword) {
        return LBResourceProvider::localizedString(QString::fromStdString(keyword)).toStdString();
    });
    engine = std::make_unique<DfSearchEngineWrapper>();
    return *engine;
}

// References from sharedSEWrapper() dangle after this, so they must not be kept across the call.
void deleteSharedSEWrapper() { engine.reset(); }

// ---- Paths ---------------------------------------------------------------------------------------------------------

namespace {

constexpr char16_t firstByte = 0xEF00;  // each of the 256 characters from here on stands for a byte

bool isByte(QChar character) { return (character.unicode() & 0xFF00) == firstByte; }

}  // namespace

std::string enginePath(const QString& path)
{
    std::string bytes;
    qsizetype done = 0;
    for (qsizetype i = 0; i < path.size(); ++i) {
        if (!isByte(path[i]))
            continue;
        // Text between byte characters is encoded in one go. For "Caf", U+EFE9, ".wav", this
        // appends Caf and the byte E9 at i = 3 and sets done to 4; the last line then adds .wav.
        bytes += QFile::encodeName(path.mid(done, i - done)).toStdString() + char(path[i].unicode() & 0xFF);
        done = i + 1;
    }
    return bytes + QFile::encodeName(path.mid(done)).toStdString();
}

QString pathFromEngine(const std::string& path)
{
    // Encoding the text again shows whether anything was lost. That also catches a name that
    // really contains a character from U+EF00 to U+EFFF, which enginePath() would take for a byte;
    // its bytes are converted singly below.
    if (const auto text = QFile::decodeName(path.c_str()); enginePath(text) == path)
        return text;
    QString text;
    for (size_t i = 0, end = 0; i < path.size(); i = end) {
        end = i + 1;
        // Collects a lead byte and its continuation bytes, which have the form 10xxxxxx. An E9
        // before a full stop remains alone, fails the test below and becomes U+EFE9.
        while (uint8_t(path[i]) >= 0xC0 && end < path.size() && (path[end] & 0xC0) == 0x80)
            ++end;
        const auto bytes = path.substr(i, end - i);
        if (const auto character = QFile::decodeName(bytes.c_str()); enginePath(character) == bytes) {
            text += character;
        } else {
            for (const char byte : bytes)
                text += QChar(char16_t(firstByte + uint8_t(byte)));
        }
    }
    return text;
}
