/*
 * Keeps the font, colours and alignment for new texts in the user settings. Font and colours are
 * stored as archives, the alignment as a plain number, and each reader must match the form its
 * writer uses. Reading falls back to a default where an entry is missing or its archive is broken,
 * so callers need not handle errors.
 */
#include "corvina/Source/Workspace/Controls/Decoration/TextDefaults.h"

#include "corvina/Source/Foundation/WsColorSource.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/archives/KeyedArchiver.h"
#include "platform/model/archives/KeyedUnarchiver.h"

namespace textDefaults {

namespace {

constexpr char fontKey[] = "Text Object Default Font";
constexpr char colorKey[] = "Text Object Default Color";
constexpr char backgroundKey[] = "Text Object Default Background Color";
constexpr char justificationKey[] = "Text Object Default Justification";

// Returns an invalid value if the entry is missing, empty or cannot be unarchived.
QVariant unarchived(const char* key)
{
    const auto data = UserSettings::standard().value(key).toByteArray();
    try {
        return data.isEmpty() ? QVariant() : KeyedUnarchiver::unarchivedObject(data);
    } catch (const ArchiveError&) {
        return {};
    }
}

// An entry that holds something other than a colour converts to an invalid QColor, and so also
// gives `otherwise`.
QColor colorOr(const char* key, const QColor& otherwise)
{
    const auto color = unarchived(key).value<QColor>();
    return color.isValid() ? color : otherwise;
}

void archive(const QVariant& value, const char* key)
{
    UserSettings::standard().setValue(KeyedArchiver::archivedData(value), key);
}

}  // namespace

TextAttributes attributes()
{
    // An invalid value becomes an empty string here, so fontFromString() is what supplies the
    // default font.
    return {TextAttributes::fontFromString(unarchived(fontKey).toString()), colorOr(colorKey, Qt::white),
        TextAttributes::alignmentFromNumber(UserSettings::standard().intForKey(justificationKey))};
}

QColor backgroundColor() { return colorOr(backgroundKey, WsColorSource::defaultTextObjectBackgroundColor()); }

void rememberFontAndColor(const TextAttributes& attributes)
{
    // Stored as a string, since attributes() reads it back with fontFromString().
    archive(attributes.font.toString(), fontKey);
    archive(attributes.color, colorKey);
}

void rememberAlignment(TextAlignment alignment) { UserSettings::standard().setValue(int(alignment), justificationKey); }

void rememberBackgroundColor(const QColor& color) { archive(color, backgroundKey); }

}  // namespace textDefaults
