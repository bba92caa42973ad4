// Runs file dialogs on disks that may stop to answer, and in folders to which others can write. A QFileDialog waits for
// its disk when it is destroyed, and for the files that it opens to find their icons: the window would stand still as
// long. Main thread only.
//
//     const auto dialog = fileDialogs::make<QFileDialog>(window, tr("Open Image"), fileDialogs::startOf(folder));
//     if (dialog->exec() == QDialog::Accepted)
#pragma once

#include <QFileDialog>
#include <QFileIconProvider>
#include <memory>
#include <utility>

namespace fileDialogs {

// Hides the dialog, and destroys it when the disks of all folders that it has shown answer.
struct Deleter {
    void operator()(QFileDialog* dialog) const;
};

// Knows files by their names. Qt's own icons would open each file whose name does not tell what it is, and wait as long
// as somebody else who can write to the folder keeps it closed.
class IconsByName : public QFileIconProvider {
public:
    using QFileIconProvider::icon;
    QIcon icon(const QFileInfo& file) const override;
    QString type(const QFileInfo& file) const override;
};

// Has the dialog use these icons, unless it already has some that derive from them, and list USB sticks at its side.
void prepare(QFileDialog& dialog);

template <typename Dialog, typename... Arguments>
std::unique_ptr<Dialog, Deleter> make(Arguments&&... arguments)
{
    std::unique_ptr<Dialog, Deleter> dialog(new Dialog(std::forward<Arguments>(arguments)...));
    prepare(*dialog);
    return dialog;
}

// The folder to begin with: the home folder if the disk of the wanted one does not answer. Without a folder, that of
// the last dialog. Call it before each dialog is created.
QString startOf(const QString& folder = {});

// Like QDialog::open(). Deletes the dialog in the same way when the user has closed it.
void open(QFileDialog* dialog);

// Asks for an existing file. Returns an empty path if the user cancels.
QString askForFile(QWidget* parent, const QString& title, const QString& folder, const QString& filter = {});

}  // namespace fileDialogs
