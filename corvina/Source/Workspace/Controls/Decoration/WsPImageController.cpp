/*
 * Edits a picture control and tells the user in words whose picture is on show. A new image
 * announces all keys, while the two switches announce only their own. A chosen file is read first
 * and set only if that worked, so cancelling or a failed read changes nothing. Both views share
 * the rows for the picture and differ in those around them.
 */
#include "corvina/Source/Workspace/Controls/Decoration/WsPImageController.h"

#include <QDir>

#include "corvina/Source/Engine/NodeTitle.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "corvina/Source/Workspace/Controls/Decoration/PictureFiles.h"
#include "corvina/Source/Workspace/Controls/Decoration/PictureRows.h"
#include "corvina/Source/Workspace/Controls/Decoration/WsPImagePlugin.h"
#include "platform/ui/Form.h"

WsPImagePlugin& WsPImageController::picture() const { return static_cast<WsPImagePlugin&>(*plugin()); }

QString WsPImageController::editNote() const
{
    const auto node = currentNode();
    if (!node)
        return {};
    const auto title = titleOf(*node->engineNode());
    // With inactive parameters the picture comes from another node, so the note names that node
    // and the setting to tick.
    if (!parametersActive()) {
        // The three values go in with one call, so that "%2" within a title is not taken for a
        // place to fill.
        return tr("“%1” shows the picture of “%2”. For a picture of its own, tick “%3”.")
            .arg(title, titleOf(*nodeInEffect()->engineNode()), overrideSettingText());
    }
    const auto note = node->isPatch() ? tr("Only “%1” shows what you choose here.")
                                      : tr("What you choose here replaces the pictures of all patches of “%1”.");
    return note.arg(title);
}

QByteArray WsPImageController::imageData() const { return picture().imageData(); }

void WsPImageController::setImageData(const QByteArray& data)
{
    willReloadValues();
    picture().setImageData(data);
    didReloadValues();
}

bool WsPImageController::stretchToFit() const { return picture().stretchToFit(); }

void WsPImageController::setStretchToFit(bool stretches)
{
    willChange("stretchToFit");
    picture().setStretchToFit(stretches);
    didChange("stretchToFit");
}

bool WsPImageController::hideBackground() const { return picture().hideBackground(); }

void WsPImageController::setHideBackground(bool hides)
{
    willChange("hideBackground");
    picture().setHideBackground(hides);
    didChange("hideBackground");
}

void WsPImageController::selectImage()
{
    // Keeps the inspector alive while the dialog is open. The plugin may be gone afterwards and is
    // checked before the image is set.
    const auto alive = self(this);
    const auto path = PictureFiles::ask(QDir::homePath());
    if (const auto data = path.isEmpty() ? std::nullopt : PictureFiles::read(path); data && plugin())
        setImageData(*data);
}

std::unique_ptr<QWidget> WsPImageController::newLayoutView()
{
    auto form = newForm();
    addPictureRows(*form, "parametersActive", [this] { selectImage(); });
    form->checkBox(tr("Hide Frame"), "hideBackground");
    return form;
}

WsPluginController::Views WsPImageController::newEditViews()
{
    auto form = newForm();
    addOverrideRow(*form);
    // The wording depends on whether the parameters are active, so the note stands right below the
    // row for the override.
    form->note("editNote");
    addPictureRows(*form, "parametersActive", [this] { selectImage(); });
    return {.attributes = std::move(form)};
}
