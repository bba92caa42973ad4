#include "platform/ui/PackagePanel.h"

#include <QFileDialog>
#include <QFileInfo>

#include "platform/ui/Alert.h"

namespace {

class PackagePanel : public QFileDialog {
public:
    PackagePanel(const QString& title, const QString& folder, const QString& extension, AcceptMode mode)
        : QFileDialog(nullptr, title, folder), m_extension("." + extension)
    {
        // The desktop's own panels would let the user walk into the folder.
        setOption(DontUseNativeDialog);
        setAcceptMode(mode);
        setFileMode(mode == AcceptSave ? AnyFile : Directory);
        connect(this, &QFileDialog::directoryEntered, this, [this](const QString& entered) {
            if (!entered.endsWith(m_extension))
                return;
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
        const auto chosen = selectedFiles().value(0);
        const bool saves = acceptMode() == AcceptSave;
        const bool isFolder = QFileInfo(chosen).isDir() && !chosen.endsWith(m_extension);
        if (chosen.isEmpty() || isFolder) {
            if (isFolder)
                setDirectory(chosen);
            return;
        }
        m_path = saves && !chosen.endsWith(m_extension) ? chosen + m_extension : chosen;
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

QString askForPackage(const QString& title, const QString& folder, const QString& extension)
{
    PackagePanel panel(title, folder, extension, QFileDialog::AcceptOpen);
    return panel.exec() == QDialog::Accepted ? panel.path() : QString();
}

QString askWhereToSavePackage(const QString& title, const QString& path, const QString& extension)
{
    const QFileInfo suggested(path);
    PackagePanel panel(title, suggested.path(), extension, QFileDialog::AcceptSave);
    panel.selectFile(suggested.fileName());
    return panel.exec() == QDialog::Accepted ? panel.path() : QString();
}
