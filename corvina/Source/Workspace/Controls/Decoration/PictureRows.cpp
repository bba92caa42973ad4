/*
 * Adds an image well, a button and a check box to an inspector's form, and connects them so that a
 * picture dropped on or removed from the well is written to the form, while the button leaves the
 * choice of a file to the caller.
 */
#include "corvina/Source/Workspace/Controls/Decoration/PictureRows.h"

#include <QPushButton>

#include "corvina/Source/Workspace/Controls/Decoration/PictureFiles.h"
#include "corvina/Source/Workspace/Controls/Decoration/WsImageView.h"
#include "platform/ui/Form.h"

void addPictureRows(Form& form, const QString& enabledKey, std::function<void()> selectImage)
{
    auto* well = new WsImageView;
    // A value that is not a byte array shows as no picture.
    const auto show = [well](const QVariant& data) { well->showImageData(PictureFiles::dataOfSetting(data)); };
    form.field(WsImageView::tr("Image:"), "imageData", well, show).enabled(enabledKey);
    QObject::connect(
        well, &WsImageView::taken, &form, [&form](const QByteArray& data) { form.write("imageData", data); });

    auto* button = new QPushButton(WsImageView::tr("Select…"));
    button->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    // The button shares the well's key but has no value to show, hence the empty function.
    form.field({}, "imageData", button, [](const QVariant&) {}).enabled(enabledKey);
    QObject::connect(button, &QPushButton::clicked, &form, std::move(selectImage));
    form.checkBox(WsImageView::tr("Stretch to Fit"), "stretchToFit").enabled(enabledKey);
}
