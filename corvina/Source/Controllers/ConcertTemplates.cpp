/*
 * Collects the concerts that can serve as templates and offers them in one window that does not
 * block its caller. The window takes its list from concertTemplates() while it is built, so
 * folders added later appear only in the next one. An answer reaches the caller's function before
 * the window closes; cancelling closes it without a call.
 */
#include "corvina/Source/Controllers/ConcertTemplates.h"

#include <QCoreApplication>
#include <QDialog>
#include <QDialogButtonBox>
#include <QDir>
#include <QListWidget>
#include <QPointer>
#include <QPushButton>
#include <QVBoxLayout>
#include <algorithm>
#include <utility>

#include "corvina/Source/Controllers/WsPreferences.h"

namespace {

constexpr const char* folderName = "Corvina Concerts";

QStringList concertsIn(const QDir& folder)
{
    QStringList concerts;
    for (const auto& entry : folder.entryInfoList({"*.concert"}, QDir::Dirs | QDir::NoDotAndDotDot, QDir::Name))
        concerts.append(entry.filePath());
    return concerts;
}

class TemplateList : public QDialog {
    Q_DECLARE_TR_FUNCTIONS(ConcertTemplates)
public:
    explicit TemplateList(std::function<void(const QString&)> take) : m_take(std::move(take))
    {
        // Applies to accept() and reject() too. g_list becomes null with the deletion, so the next
        // request builds a new list.
        setAttribute(Qt::WA_DeleteOnClose);
        setWindowTitle(tr("New Concert"));
        for (const auto& path : concertTemplates()) {
            auto* item = new QListWidgetItem(QFileInfo(path).completeBaseName(), m_list);
            item->setData(Qt::UserRole, path);
        }
        m_list->setCurrentRow(0);
        auto* buttons = new QDialogButtonBox(QDialogButtonBox::Cancel);
        auto* choose = buttons->addButton(tr("Choose"), QDialogButtonBox::AcceptRole);
        choose->setDefault(true);
        auto* open = buttons->addButton(tr("Open a Concert…"), QDialogButtonBox::ActionRole);
        auto* layout = new QVBoxLayout(this);
        layout->addWidget(m_list);
        layout->addWidget(buttons);
        connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
        connect(buttons, &QDialogButtonBox::accepted, this, &TemplateList::choose);
        connect(m_list, &QListWidget::itemActivated, this, &TemplateList::choose);
        connect(open, &QPushButton::clicked, this, [this] { answer({}); });
    }

private:
    void choose()
    {
        // With no templates there is no current item, and Choose leaves the window open.
        if (const auto* item = m_list->currentItem())
            answer(item->data(Qt::UserRole).toString());
    }

    void answer(const QString& path)
    {
        m_take(path);
        accept();  // only now: the program ends with its last window
    }

    std::function<void(const QString&)> m_take;
    // Made before the constructor's body, which fills it. The layout gives it the dialog as its
    // parent, which then deletes it.
    QListWidget* m_list = new QListWidget;
};

QPointer<TemplateList> g_list;

}  // namespace

QStringList concertTemplates()
{
    auto folders = WsPreferences::buildSupportFolderListWithDocumentCreateUserFolder(folderName, false, false);
    std::ranges::reverse(folders);
    QStringList templates;
    for (const QDir folder : folders) {
        templates += concertsIn(folder);
        for (const auto& category : folder.entryInfoList(QDir::Dirs | QDir::NoDotAndDotDot, QDir::Name)) {
            // A folder "Jazz" is searched, but "Jazz.concert" is itself a template and was added
            // above. Folders inside "Jazz" are not searched further.
            if (category.suffix() != "concert")
                templates += concertsIn(category.filePath());
        }
    }
    return templates;
}

void chooseConcertTemplate(std::function<void(const QString& path)> take)
{
    // While a window exists, the new `take` is dropped and the first one still gets the answer.
    if (!g_list)
        g_list = new TemplateList(std::move(take));
    g_list->show();
    g_list->raise();
    g_list->activateWindow();
}

void endChoiceOfConcertTemplate()
{
    if (g_list)
        g_list->close();
}
