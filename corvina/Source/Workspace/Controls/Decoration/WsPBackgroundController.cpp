/*
 * Lets the user give a plate a named look or a picture, and switch between the two without losing
 * either. Setters that touch the look run inside change(), which notes the plate and the picture
 * before the edit, so that the getters and the switch can fall back on them; a full reload drops
 * both notes. The rows of the form do not call the setters themselves but write a key and a value
 * through the form.
 */
#include "corvina/Source/Workspace/Controls/Decoration/WsPBackgroundController.h"

#include <QFileInfo>
#include <QPointer>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "corvina/Source/UI/Views/WsIconPicker.h"
#include "corvina/Source/Workspace/Controls/Decoration/PictureFiles.h"
#include "corvina/Source/Workspace/Controls/Decoration/PictureRows.h"
#include "corvina/Source/Workspace/Controls/Decoration/PlateCatalog.h"
#include "corvina/Source/Workspace/Controls/Decoration/WsPBackgroundModel.h"
#include "corvina/Source/Workspace/Controls/Decoration/WsPBackgroundPlugin.h"
#include "platform/ui/Form.h"

WsPBackgroundPlugin& WsPBackgroundController::plate() const { return static_cast<WsPBackgroundPlugin&>(*plugin()); }

// Drops the remembered plate and picture, so that after a reload they cannot stand in for values
// the node does not have.
void WsPBackgroundController::willReloadValues()
{
    m_currentPanelImagePath.clear();
    m_currentSelectedImage.clear();
    WsPluginController::willReloadValues();
}

// Notifies observers of all keys, but still remembers the other picture or plate.
void WsPBackgroundController::change(const std::function<void()>& edit)
{
    // The base version is called by name, since the override in this class would clear the two
    // members filled next.
    WsPluginController::willReloadValues();
    // Both are read before the edit. If plate "X" shows and the user chooses a picture, "X" is
    // kept here; unticking the picture stores "X" again and keeps the bytes of the picture for the
    // next tick.
    m_currentPanelImagePath = imageResourceName();
    m_currentSelectedImage = imageData();
    edit();
    didReloadValues();
}

// ---- The values ----

QString WsPBackgroundController::imageResourceName() const
{
    // The plate's own name is empty while it stores a picture. Then the remembered name counts,
    // and after it the default, so the result is never empty.
    for (const auto& name : {plate().imageResourceName(), m_currentPanelImagePath})
        if (!name.isEmpty())
            return name;
    return WsPBackgroundPlugin::defaultPlateName();
}

void WsPBackgroundController::setImageResourceName(const QString& name)
{
    change([&] {
        plate().setShowImageInsteadOfPanel(false);
        plate().setImageResourceName(name);
    });
}

QByteArray WsPBackgroundController::imageData() const
{
    const auto data = plate().imageData();
    return data.isEmpty() ? m_currentSelectedImage : data;
}

// The image comes last, as it names the step of undo.
void WsPBackgroundController::setImageData(const QByteArray& data)
{
    change([&] {
        // change() has just remembered the old picture. Without this line imageData() would go on
        // returning it after a removal.
        m_currentSelectedImage.clear();
        plate().setShowImageInsteadOfPanel(!data.isEmpty());
        if (!data.isEmpty())
            return plate().setImageData(data);
        if (plate().imageData().isEmpty())
            return;
        plate().setImageResourceName(imageResourceName());  // or the picture of the set or layout would be taken
        // Storing the name of a plate registers the step as "Set Image", so it is renamed
        // afterwards.
        document()->undoManager()->setActionName(WsPBackgroundModel::tr("Remove Image"));
    });
}

bool WsPBackgroundController::showImageInsteadOfPanel() const { return plate().showImageInsteadOfPanel(); }

// Ticking without a remembered picture only sets the flag. The flag comes last here, so that the
// step of undo is named after the check box.
void WsPBackgroundController::setShowImageInsteadOfPanel(bool shows)
{
    change([&] {
        if (!shows)
            plate().setImageResourceName(m_currentPanelImagePath);
        else if (!m_currentSelectedImage.isEmpty())
            plate().setImageData(m_currentSelectedImage);
        plate().setShowImageInsteadOfPanel(shows);
    });
}

bool WsPBackgroundController::stretchToFit() const { return plate().stretchToFit(); }

void WsPBackgroundController::setStretchToFit(bool stretches)
{
    change([&] { plate().setStretchToFit(stretches); });
}

bool WsPBackgroundController::showCustomImage() const { return plate().showCustomImage(); }

void WsPBackgroundController::setShowCustomImage(bool shows)
{
    change([&] { plate().setShowCustomImage(shows); });
}

bool WsPBackgroundController::constrainInnerObjects() const { return plate().constrainedResize(); }

// Not wrapped in change(), as the model announces this change itself.
void WsPBackgroundController::setConstrainInnerObjects(bool constrains) { plate().setConstrainedResize(constrains); }

bool WsPBackgroundController::constrainInnerObjectsEnabled() const { return plate().holdsPluginCount() > 0; }

bool WsPBackgroundController::isImageEditable() const
{
    return mode() != Mode::Edit || (showCustomImage() && parametersActive());
}

// ---- Files ----

namespace {

// The key and the value for a file. If the file cannot be read, the user is told and the key is empty.
std::pair<QString, QVariant> settingOfFile(const QString& path)
{
    constexpr int suffixLength = 4;
    // A plate is a folder, named by its path without the last four characters: "/a/Wood.rbx" gives
    // "/a/Wood". Any other folder gives an empty key.
    if (const QFileInfo item(path); item.isDir())
        return item.suffix() == "rbx" ? std::pair("imageResourceName", path.chopped(suffixLength))
                                      : std::pair<QString, QVariant>();
    const auto data = PictureFiles::read(path);
    return data ? std::pair<QString, QVariant>("imageData", *data) : std::pair<QString, QVariant>();
}

}  // namespace

void WsPBackgroundController::selectImage(Form& form)
{
    // The plugin and the form can go away while the dialog is open, so the inspector is held here
    // and the other two are checked afterwards.
    const auto alive = self(this);
    const QPointer<Form> shown(&form);
    const auto path = PictureFiles::ask(WsPreferences::currentOpenPanelDirectoryForType("plates"), true);
    if (path.isEmpty() || !plugin())
        return;
    WsPreferences::setCurrentOpenPanelDirectoryForType(QFileInfo(path).path(), "plates");
    if (const auto [key, value] = settingOfFile(path); shown && !key.isEmpty())
        shown->write(key, value);
}

void WsPBackgroundController::takeImageAtPath(const QString& path)
{
    // Going by key lets one call serve both kinds of file.
    if (const auto [key, value] = settingOfFile(path); !key.isEmpty())
        setValueForKey(value, key);
}

// ---- The panes ----

void WsPBackgroundController::addImageRows(Form& form)
{
    constexpr int wellSize = 60, iconSize = 48;
    const auto inspector = self(this);  // kept alive by the rows: the form may refer to another inspector
    const auto catalog = std::make_shared<PlateCatalog>();
    auto* picker = new WsIconPicker;
    picker->setAccessibleName(tr("Panel"));
    picker->setFixedSize(wellSize, wellSize);
    auto& popUp = picker->popUp();
    popUp.numberOfVisibleRows = popUp.numberOfVisibleColumns = catalog->columns();
    // Cells are 56 wide, which leaves an inset of 4 around an icon of 48.
    popUp.cellSize = QSize(wellSize - 4, wellSize - 4);
    popUp.iconInset = (popUp.cellSize - QSize(iconSize, iconSize)) / 2;
    popUp.dataSource = {
        .numberOfIcons = [catalog] { return int(catalog->names().size()); },
        .iconAtIndex = [catalog](int index) { return catalog->iconAtIndex(index); },
        .selectedIndex =
            [inspector, catalog] {
                // A plate that is not in the catalog gives -1 from indexOf and so selects the
                // first icon.
                return inspector->plugin() ? std::max(int(catalog->names().indexOf(inspector->imageResourceName())), 0)
                                           : 0;
            },
    };
    form.field(tr("Panel:"), "imageResourceName", picker, [picker](const QVariant&) { picker->reloadData(); })
        .enabled("isIconPickerEnabled");
    // The form is the context of the connection, which therefore ends with it, and the captured
    // reference is not used afterwards.
    QObject::connect(picker, &JxIconPicker::picked, &form, [&form, picker, catalog](int index) {
        if (const auto name = catalog->names().value(index); !name.isEmpty())
            form.write("imageResourceName", name);
        picker->reloadData();
    });

    form.checkBox(tr("Show Image Instead of Panel"), "showImageInsteadOfPanel").enabled("isImageEditable");
    addPictureRows(form, "isImageEditable", [inspector, &form] { inspector->selectImage(form); });
}

void WsPBackgroundController::addPanelRows(Form& form)
{
    addImageRows(form);
    form.checkBox(tr("Group with the controls on it"), "constrainInnerObjects")
        .enabled("constrainInnerObjectsEnabled");
}

std::unique_ptr<QWidget> WsPBackgroundController::newLayoutView()
{
    auto form = newForm();
    addPanelRows(*form);
    return form;
}

WsPluginController::Views WsPBackgroundController::newEditViews()
{
    auto form = newForm();
    addOverrideRow(*form);
    // In Edit mode isImageEditable() depends on this box, so it stands above the rows that it
    // enables.
    form->checkBox(tr("Custom Image"), "showCustomImage").enabled("parametersActive");
    addImageRows(*form);
    return {.attributes = std::move(form)};
}

void WsPBackgroundController::awakeLayoutInspector()
{
    WsPluginController::awakeLayoutInspector();
    reloadValues();  // some depend on the mode
}
