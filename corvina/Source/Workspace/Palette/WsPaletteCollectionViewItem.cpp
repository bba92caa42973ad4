/*
 * Holds one GroupedControl and passes edits on to the disk, with observers told before and after.
 * Each setter lets GroupedControl store the value, copies it into m_control only if no error came
 * back, and closes its willChange() with a didChange() in either case. setRepresentedObject() goes
 * the other way: it takes over values already read and writes nothing.
 */
#include "corvina/Source/Workspace/Palette/WsPaletteCollectionViewItem.h"

#include <QPainter>

#include "platform/ui/Alert.h"

WsPaletteCollectionViewItem::WsPaletteCollectionViewItem(
    const QString& label, const QImage& icon, const QVariantMap& creation)
    : m_control {.displayName = label, .icon = icon, .creation = creation}
{
}

void WsPaletteCollectionViewItem::setRepresentedObject(const GroupedControl& control)
{
    // One assignment replaces all three values, so every key is announced before it and closed
    // after it.
    const char* const keys[] = {"displayName", "toolTip", "icon"};
    for (const auto* key : keys)
        willChange(key);
    m_control = control;
    for (const auto* key : keys)
        didChange(key);
}

void WsPaletteCollectionViewItem::tellFailure(const QString& message, const std::error_code& error)
{
    Alert(Alert::Warning, message, QString::fromStdString(error.message())).runModal();
}

// ---- Editing ----

void WsPaletteCollectionViewItem::setDisplayName(const QString& typed)
{
    const auto name = typed.trimmed();
    willChange("displayName");
    if (isEditable() && !name.isEmpty() && name != displayName()) {
        // An empty m_control.displayName stands for the label. A name equal to the label is
        // therefore held as an empty string, and displayName() still returns it.
        if (const auto error = GroupedControl::rename(m_control.path, name))
            tellFailure(tr("The grouped control cannot be renamed."), error);
        else
            m_control.displayName = name == m_control.label() ? QString() : name;
    }
    didChange("displayName");  // the field shows the old name again
}

void WsPaletteCollectionViewItem::setToolTip(const QString& text)
{
    if (!isEditable() || text == toolTip())
        return;
    willChange("toolTip");
    if (const auto error = GroupedControl::setDescription(path(), text))
        tellFailure(tr("The description cannot be stored."), error);
    else
        m_control.description = text;
    didChange("toolTip");
}

void WsPaletteCollectionViewItem::setIcon(const QImage& icon)
{
    // A null image, such as checkAndResizeImage() returns for a picture that could not be decoded,
    // leaves the present icon as it is.
    if (!isEditable() || icon.isNull() || icon == this->icon())
        return;
    willChange("icon");
    if (const auto error = GroupedControl::setIcon(path(), icon))
        tellFailure(tr("The icon cannot be stored."), error);
    else
        m_control.icon = icon;
    didChange("icon");
}

QImage WsPaletteCollectionViewItem::checkAndResizeImage(const QImage& image)
{
    constexpr QSize size(48, 48);
    if (image.isNull())
        return {};
    // A new QImage has undefined pixels, so it is cleared before the picture is centred on it. A
    // picture of 96 x 48 is scaled to 48 x 24 and drawn at (0, 12), with transparent bands above
    // and below.
    QImage resized(size, QImage::Format_ARGB32);
    resized.fill(Qt::transparent);
    // Qt scales pictures with a palette without their transparency.
    const auto scaled = image.convertToFormat(QImage::Format_ARGB32_Premultiplied)
                            .scaled(size, Qt::KeepAspectRatio, Qt::SmoothTransformation);
    QPainter painter(&resized);
    painter.drawImage((size.width() - scaled.width()) / 2, (size.height() - scaled.height()) / 2, scaled);
    return resized;
}

bool WsPaletteCollectionViewItem::deleteObject()
{
    if (!isEditable())
        return false;
    // The entry stays in the palette's lists until the caller reads the folders again.
    if (GroupedControl::moveToTrash(path()))
        return true;
    Alert alert(Alert::Critical,
        tr("The Grouped Control you have chosen to delete can not be deleted. Please check your file permissions and "
           "try again."));
    alert.setButtons(tr("OK"));
    alert.runModal();
    return false;
}
