// The dialog in which the user chooses the items of a tool bar and their order.
#include <QComboBox>
#include <QDialog>
#include <QDialogButtonBox>
#include <QLabel>
#include <QListWidget>
#include <QPushButton>
#include <QVBoxLayout>

#include "platform/ui/ToolBar.h"

namespace {

constexpr QLatin1StringView spacer("CenteringSpacer");

// The list widget holds the choice: show() fills it from a configuration, the user ticks and drags
// its rows, and chosen() turns them back into a configuration. The tool bar itself stays as it is
// until OK.
class ToolBarPalette : public QDialog {
public:
    // The dialog is a child of the tool bar's window and keeps a reference to the tool bar, which
    // must outlive it.
    explicit ToolBarPalette(ToolBar& toolBar) : QDialog(toolBar.window()), m_toolBar(toolBar)
    {
        setWindowTitle(ToolBar::tr("Customize Toolbar"));
        setAttribute(Qt::WA_DeleteOnClose);
        auto* column = new QVBoxLayout(this);
        column->addWidget(new QLabel(ToolBar::tr("Tick the items to show, and drag them into their order.")));
        m_list->setDragDropMode(QAbstractItemView::InternalMove);
        m_list->setAccessibleName(ToolBar::tr("Items"));
        m_list->setMinimumSize(340, 380);
        m_list->setIconSize({24, 24});
        column->addWidget(m_list);
        m_mode->addItem(ToolBar::tr("Icon and Text"), ToolBar::PicturesAndLabels);
        m_mode->addItem(ToolBar::tr("Icon Only"), ToolBar::Pictures);
        m_mode->addItem(ToolBar::tr("Text Only"), ToolBar::Labels);
        m_mode->setAccessibleName(ToolBar::tr("Show"));
        column->addWidget(m_mode);
        auto* buttons = new QDialogButtonBox(
            QDialogButtonBox::Ok | QDialogButtonBox::Cancel | QDialogButtonBox::RestoreDefaults);
        column->addWidget(buttons);
        connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
        connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
        // This button emits neither accepted nor rejected. It only refills the list, so Cancel
        // still leaves the tool bar unchanged.
        connect(buttons->button(QDialogButtonBox::RestoreDefaults), &QPushButton::clicked, this,
            [this] { show(m_toolBar.defaultConfiguration()); });
        connect(this, &QDialog::accepted, this, [this] { m_toolBar.setConfiguration(chosen()); });
        show(toolBar.configuration());
    }

private:
    // Ticked rows come first, in the configuration's order, then the unticked rest. Hides
    // QWidget::show() within this class.
    void show(const ToolBar::Configuration& configuration)
    {
        m_list->clear();
        for (const auto& identifier : configuration.identifiers)
            add(identifier, true);
        // Identifiers that begin with NSToolbar get an unticked row even if the configuration has
        // them already, so that another one can be added.
        for (const auto& identifier : m_toolBar.allowedIdentifiers())
            if (identifier.startsWith("NSToolbar") || !configuration.identifiers.contains(identifier))
                add(identifier, false);
        // findData() gives -1 for a mode that is not in the menu, which then falls back to the
        // first entry.
        m_mode->setCurrentIndex(std::max(m_mode->findData(configuration.displayMode), 0));
    }

    void add(const QString& identifier, bool isShown)
    {
        const auto title = m_toolBar.paletteLabel(identifier);
        if (title.isEmpty())
            return;  // spacers are not listed: they belong to the items between them
        auto icon = m_toolBar.paletteIcon(identifier);
        if (icon.isNull()) {
            QPixmap room(m_list->iconSize());
            room.fill(Qt::transparent);
            icon = room;
        }
        auto* item = new QListWidgetItem(icon, title, m_list);
        item->setData(Qt::UserRole, identifier);
        // Without Qt::ItemIsDropEnabled, a row can be dropped between others, but not onto one,
        // which would overwrite it.
        item->setFlags(Qt::ItemIsEnabled | Qt::ItemIsSelectable | Qt::ItemIsUserCheckable | Qt::ItemIsDragEnabled);
        item->setCheckState(isShown ? Qt::Checked : Qt::Unchecked);
    }

    // True if the item follows a spacer in the default configuration.
    bool isCentred(const QString& identifier) const
    {
        const auto identifiers = m_toolBar.defaultConfiguration().identifiers;
        // value() returns an empty string for an index out of range: -1 for the first item, -2 for
        // one that is not in the defaults.
        return identifiers.value(identifiers.indexOf(identifier) - 1) == spacer;
    }

    ToolBar::Configuration chosen() const
    {
        QStringList identifiers;
        for (int row = 0; row < m_list->count(); ++row) {
            const auto* item = m_list->item(row);
            const auto identifier = item->data(Qt::UserRole).toString();
            if (item->checkState() != Qt::Checked)
                continue;
            // Puts back the spacers that the list leaves out: with defaults A, spacer, B, spacer,
            // C, the ticked rows B, A give spacer, B, spacer, A.
            if (isCentred(identifier))
                identifiers << spacer << identifier << spacer;
            else
                identifiers << identifier;
        }
        return {identifiers, ToolBar::DisplayMode(m_mode->currentData().toInt())};
    }

    ToolBar& m_toolBar;
    QListWidget* const m_list = new QListWidget;
    QComboBox* const m_mode = new QComboBox;
};

}  // namespace

// open() returns at once; the dialog applies the choice itself and is deleted when it closes.
void ToolBar::runCustomizationPalette() { (new ToolBarPalette(*this))->open(); }
