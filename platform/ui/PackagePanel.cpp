/*
 * Lets folders with a certain extension be chosen like files. The two functions at the end build a
 * panel on the stack, run it modally and read path() once it was accepted. Entering a package is
 * turned into choosing it, and accept() then decides: it goes into plain folders, completes the
 * name, asks before replacing, and sets the path before it closes the dialog.
 */
#include "platform/ui/PackagePanel.h"

#include <QFileDialog>
#include <QFileIconProvider>
#include <QFileInfo>
#include <QLineEdit>

#include "platform/ui/Alert.h"
#include "platform/ui/Picture.h"

namespace {

// Gives packages the icon and the kind of a document.
class PackageIcons : public QFileIconProvider {
public:
    explicit PackageIcons(const PackageType& type) : m_type(type), m_icon(Picture::named(type.picture).icon()) {}

    // The dot belongs to the test: with the extension "concert", "Night.CONCERT" is a package, but
    // a folder named "concert" is not.
    bool isPackage(const QString& path) const { return path.endsWith('.' + m_type.extension, Qt::CaseInsensitive); }

    using QFileIconProvider::icon;
    QIcon icon(const QFileInfo& file) const override
    {
        return isPackage(file.fileName()) ? m_icon : QFileIconProvider::icon(file);
    }
    QString type(const QFileInfo& file) const override
    {
        return isPackage(file.fileName()) ? m_type.name : QFileIconProvider::type(file);
    }

private:
    const PackageType m_type;
    const QIcon m_icon;
};

// The icons are a base, as they have to outlive the dialog, whose own thread asks them.
class PackagePanel : private PackageIcons, public QFileDialog {
public:
    PackagePanel(const QString& title, const QString& folder, const PackageType& type, AcceptMode mode)
        : PackageIcons(type), QFileDialog(nullptr, title, folder), m_extension('.' + type.extension)
    {
        // The desktop's own panels would let the user walk into the folder.
        setOption(DontUseNativeDialog);
        setAcceptMode(mode);
        setFileMode(mode == AcceptSave ? AnyFile : ExistingFile);
        setNameFilter(QStringLiteral("%1 (*%2)").arg(type.pluralName, m_extension));
        setIconProvider(this);
        // The dialog only takes the names of files into its field.
        connect(this, &QFileDialog::currentChanged, this, [this](const QString& current) {
            // The text is left alone while the field has the focus, as the user may be typing
            // there.
            if (auto* field = findChild<QLineEdit*>("fileNameEdit"); field && isPackage(current) && !field->hasFocus())
                field->setText(QFileInfo(current).fileName());
        });
        connect(this, &QFileDialog::directoryEntered, this, [this](const QString& entered) {
            if (!isPackage(entered))
                return;
            // The dialog has already gone into the package. Going back to its parent and selecting
            // it there makes it the selected file when accept() runs.
            const QFileInfo package(entered);
            setDirectory(package.path());
            selectFile(package.fileName());
            accept();
        });
    }

    QString path() const { return m_path; }

protected:
    void accept() override
    {
        // value(0) gives an empty string when nothing is selected. cleanPath() drops a slash at
        // the end, which would hide the extension from isPackage().
        const auto chosen = QDir::cleanPath(selectedFiles().value(0));
        const bool saves = acceptMode() == AcceptSave;
        const bool isFolder = QFileInfo(chosen).isDir() && !isPackage(chosen);
        if (chosen.isEmpty() || isFolder) {
            if (isFolder)
                setDirectory(chosen);
            return;
        }
        // Saving as "Night" gives "Night.concert". When opening, the name is taken as it is, and
        // one that does not exist leaves the dialog open.
        m_path = saves && !isPackage(chosen) ? chosen + m_extension : chosen;
        // mayReplace() reads m_path, so it has to be set by now. done() is called instead of
        // QFileDialog::accept(), which would enter a package as a folder.
        if (saves ? mayReplace() : QFileInfo::exists(m_path))
            done(Accepted);
    }

private:
    bool mayReplace() const
    {
        if (!QFileInfo::exists(m_path))
            return true;
        Alert question(Alert::Warning,
            Alert::tr("\"%1\" already exists. Do you want to replace it?").arg(QFileInfo(m_path).fileName()),
            Alert::tr("Replacing it deletes what it holds now."));
        question.setButtons(Alert::tr("Replace"), Alert::tr("Cancel"));
        return question.runModal() == Alert::Default;
    }

    const QString m_extension;
    QString m_path;
};

}  // namespace

QString askForPackage(const QString& title, const QString& folder, const PackageType& type)
{
    PackagePanel panel(title, folder, type, QFileDialog::AcceptOpen);
    return panel.exec() == QDialog::Accepted ? panel.path() : QString();
}

QString askWhereToSavePackage(const QString& title, const QString& path, const PackageType& type)
{
    const QFileInfo suggested(path);
    PackagePanel panel(title, suggested.path(), type, QFileDialog::AcceptSave);
    panel.selectFile(suggested.fileName());
    return panel.exec() == QDialog::Accepted ? panel.path() : QString();
}
