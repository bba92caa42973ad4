#include "corvina/tools/galleryPages.h"

#include <QComboBox>
#include <QGroupBox>
#include <QPaintEvent>
#include <QPainter>
#include <QPushButton>
#include <QScrollArea>
#include <QStandardItemModel>
#include <QTableView>
#include <QThread>
#include <QVBoxLayout>
#include <vector>

#include "frameworks/KxCore/ui/DfBrowserControl.h"
#include "frameworks/KxCore/ui/DfDragMatrix.h"
#include "frameworks/KxCore/ui/DfProgressPanelController.h"
#include "frameworks/KxCore/ui/JxFavoriteTableCell.h"
#include "frameworks/KxCore/ui/JxTimer.h"
#include "frameworks/KxCore/ui/ProgressBarManager.h"
#include "frameworks/Tessel/theme.h"
#include "pelionloopbrowser/LBResourceProvider.h"
#include "platform/ui/Alert.h"
#include "resources/KxResources/KxResources.h"

namespace {

// Pictures in rows, each above its name.
class Sheet : public QWidget {
public:
    Sheet()
    {
        for (const auto& name : PelionImageNames())
            add(name, PelionImageFromName(name));
        for (const auto& strip : KxResources::strips()) {
            for (int i = 0; const auto frame = PelionImageFromNameIndexed(strip.name, i); ++i)
                add(QStringLiteral("%1 %2").arg(strip.name).arg(i), frame);
        }
        setFixedSize(width, m_next.y() + m_rowHeight);
    }

    void setGround(const QColor& ground)
    {
        m_ground = ground;
        update();
    }

protected:
    void paintEvent(QPaintEvent* event) override
    {
        QPainter painter(this);
        painter.fillRect(event->rect(), m_ground);
        painter.setFont(theme::font(9));
        painter.setPen(m_ground.lightness() > 128 ? Qt::black : Qt::white);
        for (const auto& [name, picture, frame] : m_pictures) {
            if (!event->rect().intersects(frame))
                continue;
            picture.draw(painter, QRect(frame.topLeft(), shownSize(picture)));
            painter.drawText(frame, Qt::AlignLeft | Qt::AlignBottom, name);
        }
    }

private:
    static constexpr int width = 1240;
    static constexpr int largest = 400;
    static constexpr int lineHeight = 14;
    static constexpr int gap = 12;

    static QSize shownSize(const Picture& picture)
    {
        const auto size = picture.size();
        return size.width() > largest ? size.scaled(largest, largest, Qt::KeepAspectRatio) : size;
    }

    void add(const QString& name, const Picture& picture)
    {
        if (!picture)
            return;
        const auto size = shownSize(picture);
        const int textWidth = QFontMetrics(theme::font(9)).horizontalAdvance(name);
        QRect frame(m_next, QSize(std::max(size.width(), textWidth), size.height() + lineHeight));
        if (frame.right() > width) {
            m_next = QPoint(gap, m_next.y() + m_rowHeight);
            m_rowHeight = 0;
            frame.moveTopLeft(m_next);
        }
        m_pictures.push_back({name, picture, frame});
        m_next.rx() = frame.right() + gap;
        m_rowHeight = std::max(m_rowHeight, frame.height() + gap);
    }

    struct Entry {
        QString name;
        Picture picture;
        QRect frame;
    };
    std::vector<Entry> m_pictures;
    QPoint m_next {gap, gap};
    int m_rowHeight = 0;
    QColor m_ground = theme::color("paneBackgroundColor");
};

QWidget* keywordMatrix()
{
    auto* matrix = new DfDragMatrix;
    matrix->setColumns(4);
    matrix->setCellSize(Picture::named("Keyword0N").size(), {2, 2});
    for (const auto* title : {"Reset", "Drums", "Bass", "Guitars", "Favorites", "Piano", "Electric Piano", "Organ",
             "All", "Strings", "Horn", "Woodwind", "Vocals", "Percussion", "Mallets", ""}) {
        auto button = matrix->addButton();
        setUpJxButtonCell(*button, JxButtonStyle::Toggle, LBImage::KeywordButton);
        button->setTitle(title);
        button->toolTip = "Drag with Ctrl to move";
        button->disabledAlpha = 0.5;
    }
    const auto& buttons = matrix->buttons();
    buttons[0]->rightImageID = LBImage::KeywordReset;
    buttons[4]->rightImageID = LBImage::KeywordFavorites;
    buttons[15]->contentImageID = LBImage::MoreGlyph;
    for (const auto fixed : {0, 4, 8, 15})
        buttons[size_t(fixed)]->isMovable = false;
    buttons[5]->setOn(true);
    buttons[12]->setEnabled(false);
    matrix->setFixedSize(matrix->sizeHint());
    return matrix;
}

QWidget* keywordBrowser()
{
    static const QMap<QString, QStringList> keywords {
        {"By Genres", {"Cinematic", "Country", "Electronic", "Jazz", "Rock/Blues"}},
        {"By Instruments", {"Bass", "Drums", "Guitars", "Keyboards", "Strings", "Vocals"}},
        {"By Moods", {"Acoustic", "Cheerful", "Dark", "Relaxed"}},
    };
    auto* browser = new DfBrowserControl;
    browser->setMinimumColumnCount(3);
    browser->titleForColumn = [](int column) { return QStringList {"Category", "Keyword", "Matches"}.value(column); };
    browser->createRows = [browser](int column) {
        const auto titles = column == 0 ? keywords.keys()
            : column == 1 ? keywords[browser->selectedRows(0).front()->title]
                          : QStringList {"Clean (12)", "Ensemble (4)", "Grooving (31)", "Single (8)"};
        DfBrowserControl::Rows rows;
        for (const auto& title : titles) {
            rows.push_back(std::make_shared<JxBrowserCell>(title, PelionImageFromName("Icon_Folder")));
            rows.back()->isLeaf = column == 2;
        }
        return rows;
    };
    browser->setSelectionMode(2, QAbstractItemView::ExtendedSelection);
    browser->loadColumnZero();
    browser->selectRow(1, 0);
    browser->selectRow(3, 1);
    return browser;
}

QWidget* favoritesTable()
{
    auto* table = new QTableView;
    auto* model = new QStandardItemModel(4, 2, table);
    model->setHorizontalHeaderLabels({"Fav", "Name"});
    for (int row = 0; row < model->rowCount(); ++row) {
        model->setData(model->index(row, 0), row == 1 ? Qt::Checked : Qt::Unchecked, Qt::CheckStateRole);
        model->setData(model->index(row, 1), QString("Loop %1").arg(row + 1));
    }
    table->setModel(model);
    table->setItemDelegateForColumn(0, new JxFavoriteTableCell(LBImage::CheckBox, table));
    table->setSelectionBehavior(QAbstractItemView::SelectRows);
    table->selectRow(2);
    return table;
}

// A task of a few seconds under the sheet.
void showProgressSheet(QWidget* window)
{
    static DfProgressPanelController panel("Adding Loops");
    static JxTimer timer(std::chrono::milliseconds(50), [] {
        panel.setIncreasedValueForNumber(int(panel.doubleValue()) + 1);
        if (panel.canceled() || panel.doubleValue() >= 100) {
            panel.closeProgressSheet();
            timer.stop();
        }
    });
    panel.setLowerText("Importing Loops");
    panel.setCancelButtonDisabled(false);
    panel.openProgressSheetForWindow(window);
    timer.start();
}

// The program is busy meanwhile, as it is while a concert loads.
void showProgressBar()
{
    auto& progress = ProgressBarManager::sharedManager();
    const auto bar = progress.createProgressBar();
    progress.setLabelForProgressBarUpdateWindow("Loading Concert...", bar, true);
    for (int i = 0; i <= 20; ++i) {
        progress.setProgressInfoForProgressBarUpdateWindow(QString("Patch %1").arg(i), bar, false);
        progress.setProgressForProgressBarUpdateWindow(i / 20.0, bar, true);
        QThread::msleep(100);
    }
    progress.removeProgressBar(bar);
}

void showAlert()
{
    Alert alert(Alert::Warning, "Confirm Channel Delete",
        "Channel \"Grand Piano\" has 2 aliases.  Are you sure you want to delete it?");
    alert.setButtons("Yes", "No", "Yes to All");
    alert.setDontWarnDefaultsKey("dontWarnAgain_gallery", Alert::Default);
    alert.runModal();
}

QWidget* titled(const QString& title, QWidget* content)
{
    auto* box = new QGroupBox(title);
    (new QVBoxLayout(box))->addWidget(content);
    return box;
}

}  // namespace

QWidget* picturesPage()
{
    auto* page = new QWidget;
    auto* sheet = new Sheet;
    auto* ground = new QComboBox;
    ground->addItem("On a pane", theme::color("paneBackgroundColor"));
    ground->addItem("On a channel strip", QColor(190, 190, 190));
    ground->addItem("On white", QColor(Qt::white));
    QObject::connect(ground, &QComboBox::currentIndexChanged, sheet,
        [=](int index) { sheet->setGround(ground->itemData(index).value<QColor>()); });
    auto* scrolled = new QScrollArea;
    scrolled->setFrameShape(QFrame::NoFrame);
    scrolled->setWidget(sheet);
    auto* layout = new QVBoxLayout(page);
    layout->addWidget(ground, 0, Qt::AlignLeft);
    layout->addWidget(scrolled);
    return page;
}

QWidget* frameworkPage()
{
    LBResourceProvider::initialize();
    auto* page = new QWidget;
    auto* buttons = new QHBoxLayout;
    const auto add = [&](const QString& title, auto act) {
        auto* button = new QPushButton(title);
        QObject::connect(button, &QPushButton::clicked, page, act);
        buttons->addWidget(button);
    };
    add("Progress Sheet", [page] { showProgressSheet(page); });
    add("Progress Bar", showProgressBar);
    add("Alert", showAlert);
    buttons->addStretch();
    auto* upper = new QHBoxLayout;
    upper->addWidget(titled("Buttons", keywordMatrix()), 0);
    upper->addWidget(titled("Check Boxes", favoritesTable()), 1);
    auto* layout = new QVBoxLayout(page);
    layout->addLayout(buttons);
    layout->addLayout(upper);
    layout->addWidget(titled("Browser", keywordBrowser()), 1);
    return page;
}
