/*
 * Lets the user pick an image file, reads it and turns its bytes into the value a node stores.
 * ask() runs the dialog and returns a path, read() loads that file and proves by a trial decoding
 * that it is a picture, and settingForData() swaps the bytes for a shared copy from the texture
 * store. One list of file types serves both the dialog's filter and hasAllowedType().
 */
#include "corvina/Source/Workspace/Controls/Decoration/PictureFiles.h"

#include <QApplication>
#include <QFileInfo>

#include "corvina/Source/Workspace/Controls/Decoration/PatchWatch.h"
#include "corvina/Source/Workspace/Standard/Render/Texture/DecodePicture.h"
#include "corvina/Source/Workspace/Standard/Render/Texture/WsGLTextureStore.h"
#include "platform/model/files/DiskWork.h"
#include "platform/model/files/FileContents.h"
#include "platform/model/values/InOneLine.h"
#include "platform/ui/Alert.h"
#include "platform/ui/FileDialogs.h"

namespace {

QStringList allowedPictureTypes() { return {"tiff", "tif", "bmp", "jpeg", "jpg", "gif", "png", "jp2"}; }

class PicturePanel : public QFileDialog {
public:
    using QFileDialog::QFileDialog;

protected:
    // Qt enters a folder that is accepted, but reports only those that are entered by a double click.
    void accept() override
    {
        // Read before the base class runs, because accepting a folder moves the dialog into it and
        // changes the selection.
        const QFileInfo chosen(selectedFiles().value(0));
        QFileDialog::accept();
        if (chosen.isDir())
            emit directoryEntered(chosen.filePath());
    }
};

}  // namespace

bool PictureFiles::hasAllowedType(const QString& path)
{
    return allowedPictureTypes().contains(QFileInfo(path).suffix(), Qt::CaseInsensitive);
}

QString PictureFiles::ask(const QString& folder, bool orPlate)
{
    // join() puts its separator only between the types, so the first "*." is added by hand:
    // "*.tiff *.tif" and so on.
    const auto panel = fileDialogs::make<PicturePanel>(QApplication::activeWindow(), tr("Open Image"),
        fileDialogs::startOf(folder), tr("Images (%1)").arg("*." + allowedPictureTypes().join(" *.")));
    panel->setOption(QFileDialog::DontUseNativeDialog, orPlate);  // native dialogs do not report entered folders
    panel->setFileMode(QFileDialog::ExistingFile);
    panel->setLabelText(QFileDialog::Accept, tr("Choose Image"));
    QString plate;
    QObject::connect(panel.get(), &QFileDialog::directoryEntered, [&](const QString& path) {
        // Entering a package counts as choosing it. reject() ends exec() without an accepted file,
        // so `plate` is returned below; after a plain cancel it is still empty.
        if (orPlate && path.endsWith(".rbx", Qt::CaseInsensitive)) {
            plate = path;
            panel->reject();
        }
    });
    // Must exist before exec(), whose event loop can deliver a patch change while the dialog is
    // open.
    const PatchWatch patch;
    const auto path = panel->exec() == QDialog::Accepted ? panel->selectedFiles().value(0) : plate;
    return patch.hasChanged() ? QString() : path;
}

std::optional<QByteArray> PictureFiles::read(const QString& path)
{
    // Preset for the case that the disk does not answer: contentsOfFile() is then skipped, and the
    // alert reports a timeout.
    auto error = std::make_error_code(std::errc::timed_out);
    const auto data = doesDiskAnswer(path) ? contentsOfFile(path, WsGLTextureStore::largestFile, &error) : std::nullopt;
    constexpr int enoughToSeeThatItIsWhole = 64;
    // The small decoded picture is only a test and is dropped; the caller gets the file's original
    // bytes.
    if (data && !decodePicture(*data, enoughToSeeThatItIsWhole).isNull())
        return data;
    const auto reason = error ? QString::fromStdString(error.message()) + '.' : tr("It is damaged, too large, or not an image.");
    Alert(Alert::Warning, tr("The image “%1” could not be opened.").arg(fileNameInText(path)), reason).runModal();
    return std::nullopt;
}

QVariant PictureFiles::settingForData(const QByteArray& data)
{
    const auto shared = WsGLTextureStore::textureStore().textureResourceForData(data);
    return shared ? shared->data : QVariant();
}
