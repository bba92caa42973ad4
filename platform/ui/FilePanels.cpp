#include "platform/ui/FilePanels.h"

#include <QDialogButtonBox>
#include <QEventLoop>
#include <QFileInfo>
#include <QGridLayout>
#include <QLineEdit>
#include <QPointer>
#include <QPushButton>
#include <QRegularExpression>
#include <QSplitter>
#include <QTimer>
#include <algorithm>
#include <climits>

#include "platform/base/ReplaceFile.h"
#include "platform/model/application/Picture.h"
#include "platform/model/values/InOneLine.h"
#include "platform/ui/Alert.h"
#include "platform/ui/FileDialogs.h"

namespace {

using fileDialogs::IconsByName;

// Shows packages with the icon and the type of a document.
class PackageIcons : public IconsByName {
public:
    explicit PackageIcons(const PackageType& type) : m_type(type), m_icon(Picture::named(type.picture).icon()) {}

    bool isPackage(const QString& path) const
    {
        const auto ends = [&](const QString& extension) { return path.endsWith('.' + extension, Qt::CaseInsensitive); };
        return ends(m_type.extension) || std::ranges::any_of(m_type.otherExtensions, ends);
    }

    using IconsByName::icon;
    QIcon icon(const QFileInfo& file) const override
    {
        return isPackage(file.fileName()) && !m_icon.isNull() ? m_icon : IconsByName::icon(file);
    }
    QString type(const QFileInfo& file) const override
    {
        return isPackage(file.fileName()) ? m_type.name : IconsByName::type(file);
    }

private:
    const PackageType m_type;
    const QIcon m_icon;
};

// The icon provider is a base class, as it has to outlive the dialog, whose own thread uses it.
class PackagePanel : private PackageIcons, public QFileDialog {
public:
    PackagePanel(QWidget* parent, const QString& title, const QString& folder, const PackageType& type, AcceptMode mode,
        SavePanelOptions options = {})
        : PackageIcons(type),
          QFileDialog(parent, title, fileDialogs::startOf(folder)),
          m_extension('.' + type.extension),
          m_options(std::move(options)),
          m_view(m_options.view)
    {
        // The desktop's own dialogs would let the user open packages as folders.
        setOption(DontUseNativeDialog);
        setAcceptMode(mode);
        if (!m_options.action.isEmpty())
            setLabelText(Accept, m_options.action);
        setFileMode(mode == AcceptSave ? AnyFile : ExistingFile);
        QString patterns = '*' + m_extension;
        for (const auto& other : type.otherExtensions)
            patterns += " *." + other;
        setNameFilter(QStringLiteral("%1 (%2)").arg(type.pluralName, patterns));
        setIconProvider(this);
        // Qt only copies the names of files into the text field, not those of folders.
        connect(this, &QFileDialog::currentChanged, this, [this](const QString& current) {
            if (auto* field = findChild<QLineEdit*>("fileNameEdit"); field && isPackage(current) && !field->hasFocus())
                field->setText(QFileInfo(current).fileName());
        });
        connect(this, &QFileDialog::directoryEntered, this, [this](const QString& entered) {
            if (!isPackage(entered))
                return;
            const QFileInfo package(entered);
            setDirectory(package.path());
            selectFile(package.fileName());
            accept();
        });
        // For the name of a folder, Qt changes the button's title to "Open". Restore it for packages.
        if (const auto* field = findChild<QLineEdit*>("fileNameEdit"); field) {
            const auto keepAction = [this, action = labelText(Accept)](const QString& name) {
                if (isPackage(name))
                    setLabelText(Accept, action);
                auto* button = findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Save);
                if (button && !name.isEmpty())
                    button->setEnabled(true);  // also if there is a folder of that name
            };
            connect(field, &QLineEdit::textChanged, this, keepAction, Qt::QueuedConnection);
        }
        if (auto* grid = qobject_cast<QGridLayout*>(layout()); grid && m_options.view) {
            grid->addWidget(m_options.view, grid->rowCount(), 0, 1, -1);
            // When the view shows more, the dialog grows, instead of the list of files becoming too short.
            if (auto* files = findChild<QSplitter*>("splitter"))
                files->setMinimumHeight(200);
        }
    }
    QString path() const { return m_path; }

    void done(int result) override
    {
        if (m_view)
            m_view->setParent(nullptr);  // before its owner destroys it
        QFileDialog::done(result);
    }

protected:
    void accept() override
    {
        const auto chosen = QDir::cleanPath(chosenPath());
        const bool saves = acceptMode() == AcceptSave;
        const bool isFolder = QFileInfo(chosen).isDir() && !isPackage(chosen) && !(saves && isNewName(chosen));
        if (chosen.isEmpty() || isFolder) {
            if (isFolder)
                setDirectory(chosen);
            return;
        }
        m_path = saves && !isPackage(chosen) ? chosen + m_extension : chosen;
        const bool isNamed = !QFileInfo(m_path).completeBaseName().trimmed().isEmpty();
        if (saves && !(isNamed && isNamePossible()))
            return;
        const auto settled = m_options.accept ? m_options.accept(m_path) : std::optional(m_path);
        if (!settled)
            return;
        const bool isSettled = *settled != m_path;
        m_path = *settled;
        if (isSettled || (saves ? mayReplace() : QFileInfo::exists(m_path)))
            done(Accepted);
    }

private:
    // True if the user has entered just this name: "Gig" can be saved as "Gig.concert" beside a folder "Gig".
    bool isNewName(const QString& path) const
    {
        const auto* field = findChild<QLineEdit*>("fileNameEdit");
        const auto name = field ? field->text() : QString();
        return !name.isEmpty() && !name.contains('/') && path == directory().absoluteFilePath(name);
    }

    // If a name contains quotation marks, Qt would interpret it as a list of several names.
    QString chosenPath() const
    {
        const auto* field = findChild<QLineEdit*>("fileNameEdit");
        return field && field->text().contains('"') ? directory().absoluteFilePath(field->text())
                                                    : selectedFiles().value(0);
    }

    // A name with a slash, such as "AC/DC", refers to a folder that may not exist.
    bool isNamePossible() const
    {
        const QFileInfo file(m_path);
        const bool isTooLong = file.fileName().toUtf8().size() > NAME_MAX;
        const bool isHidden = file.fileName().startsWith('.');  // neither the panels nor the libraries would show it
        const auto folders = file.path().split('/');
        const auto package = std::ranges::find_if(folders, [this](const auto& folder) { return isPackage(folder); });
        if (!isTooLong && !isHidden && package == folders.end() && QFileInfo(file.path()).isDir())
            return true;
        if (isTooLong)
            Alert(Alert::Warning, Alert::tr("This name is too long.")).runModal();
        else if (isHidden)
            Alert(Alert::Warning, Alert::tr("A name cannot begin with a dot.")).runModal();
        else if (package != folders.end())
            Alert(Alert::Warning, Alert::tr("\"%1\" is not a folder to save in.").arg(*package)).runModal();
        else
            Alert(Alert::Warning, Alert::tr("There is no folder \"%1\" to save in.").arg(file.path()),
                Alert::tr("A name cannot contain a slash, which stands between folders."))
                .runModal();
        return false;
    }

    bool mayReplace() const
    {
        if (!QFileInfo::exists(m_path))
            return true;
        Alert question(Alert::Warning,
            Alert::tr("\"%1\" already exists. Do you want to replace it?").arg(fileNameInText(m_path)),
            QFileInfo(m_path).isDir() || isThrownAway(m_path.toStdString())
                ? Alert::tr("It goes to the trash. If there is none, it gets another name.")
                : Alert::tr("Replacing it deletes what it holds now."));
        question.setButtons(Alert::tr("Replace"), Alert::tr("Cancel"));
        return question.runModal() == Alert::Default;
    }

    const QString m_extension;
    const SavePanelOptions m_options;
    const QPointer<QWidget> m_view;
    QString m_path;
};

QString askWhereToSave(QWidget* parent, const QString& title, const QString& path, const PackageType& type,
    const SavePanelOptions& options)
{
    const QFileInfo suggested(path);
    const auto panel =
        fileDialogs::make<PackagePanel>(parent, title, suggested.path(), type, QFileDialog::AcceptSave, options);
    panel->selectFile(suggested.fileName().remove(QRegularExpression("^\\.+")));
    if (panel->exec() != QDialog::Accepted)
        return {};
    // Lets the dialog disappear and the window below be redrawn before saving, which may block this thread for long.
    QEventLoop loop;
    QTimer::singleShot(50, &loop, &QEventLoop::quit);
    loop.exec(QEventLoop::ExcludeUserInputEvents);
    return panel->path();
}

}  // namespace

QString askForPackage(const QString& title, const QString& folder, const PackageType& type, const QString& action)
{
    const auto panel = fileDialogs::make<PackagePanel>(
        nullptr, title, folder, type, QFileDialog::AcceptOpen, SavePanelOptions {.action = action});
    return panel->exec() == QDialog::Accepted ? panel->path() : QString();
}

QString askWhereToSavePackage(
    const QString& title, const QString& path, const PackageType& type, const SavePanelOptions& options)
{
    return askWhereToSave(nullptr, title, path, type, options);
}

QString askWhereToSaveFile(
    QWidget* parent, const QString& title, const QString& path, const QString& typeName, const QString& extension)
{
    return askWhereToSave(parent, title, path, {extension, typeName, typeName, {}}, {});
}
