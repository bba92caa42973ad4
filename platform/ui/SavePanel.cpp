/*
 * Asks for a path in a file dialog that completes the typed name before Qt looks at it. The
 * function at the end runs the panel modally and returns its first selected file.
 */
#include "platform/ui/SavePanel.h"

#include <QFileDialog>
#include <QLineEdit>

namespace {

// The dialog's own default suffix is left out after any dot in the name.
class SavePanel : public QFileDialog {
public:
    SavePanel(
        QWidget* parent, const QString& title, const QString& folder, const QString& typeName, const QString& extension)
        : QFileDialog(parent, title, folder, QStringLiteral("%1 (*.%2)").arg(typeName, extension)),
          m_extension('.' + extension)
    {
        setOption(DontUseNativeDialog);  // the desktop's own panel would not ask us
        setAcceptMode(AcceptSave);
    }

protected:
    void accept() override
    {
        const bool isFile = !QFileInfo(selectedFiles().value(0)).isDir();
        auto* field = findChild<QLineEdit*>("fileNameEdit");
        // "Pad.CST" passes unchanged, as case does not count. An empty name or a folder is left to
        // the dialog.
        if (field && isFile && !field->text().isEmpty() && !field->text().endsWith(m_extension, Qt::CaseInsensitive))
            field->setText(field->text() + m_extension);
        // Comes last, as it reads the field again: its question about replacing a file is then
        // about the completed name.
        QFileDialog::accept();
    }

private:
    const QString m_extension;
};

}  // namespace

QString askWhereToSaveFile(
    QWidget* parent, const QString& title, const QString& path, const QString& typeName, const QString& extension)
{
    const QFileInfo suggested(path);
    SavePanel panel(parent, title, suggested.path(), typeName, extension);
    panel.selectFile(suggested.fileName());
    return panel.exec() == QDialog::Accepted ? panel.selectedFiles().value(0) : QString();
}
