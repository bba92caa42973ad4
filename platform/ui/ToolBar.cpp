/*
 * Builds a tool bar from a dictionary and rebuilds it when the user's choice of items changes. The
 * choice lives in a preference: setConfiguration() only writes there, and the observer set up in
 * the constructor calls showItems(), which throws away the old contents and adds the items anew.
 * Actions and views made for the items hang on m_contents, so one delete removes them. Separately,
 * event() keeps the items between two spacers centred and clears the hover state of buttons that
 * missed a leave event.
 */
#include "platform/ui/ToolBar.h"

#include <QAction>
#include <QApplication>
#include <QBoxLayout>
#include <QCursor>
#include <QEvent>
#include <QLabel>
#include <QPainter>
#include <QToolButton>

#include "platform/base/Folders.h"
#include "platform/model/application/Picture.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/files/PropertyListFile.h"
#include "platform/ui/Commands.h"

namespace {

constexpr QLatin1StringView separator("NSToolbarSeparatorItemIdentifier");
constexpr QLatin1StringView space("NSToolbarSpaceItemIdentifier");
constexpr QLatin1StringView flexibleSpace("NSToolbarFlexibleSpaceItemIdentifier");
constexpr QLatin1StringView centeringSpacer("CenteringSpacer");
constexpr int narrowestSpacer = 5;
constexpr int gap = 2;  // beside each item

QVariantMap descriptionOf(const QString& name)
{
    return readPropertyListFile(resourceFolder() / (name.toStdString() + ".toolbar")).toMap();
}

QIcon iconOf(const QVariantMap& item)
{
    auto icon = Picture::named(item["image"].toString()).icon();
    if (const auto checked = Picture::named(item["imageAlt"].toString())) {
        // The second picture belongs to the checked state, with one pixmap for each of the three
        // sizes that pictures come in.
        for (const int scale : {1, 2, 3})
            icon.addPixmap(QPixmap::fromImage(checked.image(scale)), QIcon::Normal, QIcon::On);
    }
    return icon;
}

Qt::ToolButtonStyle styleOf(ToolBar::DisplayMode mode)
{
    // Default and unknown numbers also end up as text under the icon.
    return mode == ToolBar::Pictures ? Qt::ToolButtonIconOnly
        : mode == ToolBar::Labels    ? Qt::ToolButtonTextOnly
                                     : Qt::ToolButtonTextUnderIcon;
}

// The button that shows the items for which the window is too narrow. Qt's own arrows are black, also on dark windows.
void showArrowsOf(QToolButton& button)
{
    // The colour is copied out of the button, since the picture may be drawn later and on another
    // thread.
    const auto color = button.palette().color(QPalette::ButtonText);
    const auto arrows = Picture::drawn({10, 10}, [color](QPainter& painter) {
        painter.setRenderHint(QPainter::Antialiasing);
        painter.setPen(QPen(color, 1.5, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
        for (const qreal left : {1.5, 5.5})
            painter.drawPolyline(QPolygonF {{left, 2}, {left + 3, 5}, {left, 8}});
    });
    button.setIcon(arrows.icon());
}

bool isFlexible(const QWidget& view) { return view.sizePolicy().horizontalPolicy() == QSizePolicy::Expanding; }

}  // namespace

ToolBar::ToolBar(const QString& name, QWidget* parent, ViewMaker makeView)
    : ToolBar(name, descriptionOf(name), parent, std::move(makeView))
{
}

ToolBar::ToolBar(const QString& name, const QVariantMap& description, QWidget* parent, ViewMaker makeView)
    : QToolBar(parent), m_name(name), m_description(description), m_makeView(std::move(makeView))
{
    for (const auto& item : description["toolbar array"].toList())
        m_items.insert(item.toMap()["identifier"].toString(), item.toMap());
    // This is Qt's internal name for the button; should it not be found, the arrows stay as they
    // are.
    if (auto* more = findChild<QToolButton*>("qt_toolbar_ext_button"))
        showArrowsOf(*more);
    showItems();
    Commands::keepValidated(this);
    // Each window has a tool bar of this name.
    m_observation = UserSettings::standard().observe(preference(), [this](const auto&) {
        showItems();
        Commands::validateToolBars();
    });
}

// ---- The items -----------------------------------------------------------------------------------------------------

ToolBar::Configuration ToolBar::defaultConfiguration() const
{
    const auto mode = DisplayMode(m_description.value("DisplayMode", PicturesAndLabels).toInt());
    return {m_description["default set"].toStringList(), mode};
}

void ToolBar::setConfiguration(const Configuration& configuration)
{
    UserSettings::standard().setValue(
        QVariantMap {{"items", configuration.identifiers}, {"displayMode", int(configuration.displayMode)}},
        preference());
}

QStringList ToolBar::allowedIdentifiers() const
{
    QStringList identifiers;
    // Read from the list and not from m_items, as a hash does not keep the order of the
    // description.
    for (const auto& item : m_description["toolbar array"].toList())
        identifiers.append(item.toMap()["identifier"].toString());
    return identifiers << separator << space << flexibleSpace;
}

QString ToolBar::paletteLabel(const QString& identifier) const
{
    if (identifier == separator)
        return tr("Separator");
    if (identifier == space)
        return tr("Space");
    if (identifier == flexibleSpace)
        return tr("Flexible Space");
    // In this const method, [] gives an empty map for an unknown identifier and inserts nothing;
    // the label is then empty.
    const auto& item = m_items[identifier];
    if (const auto label = translated(item.value("paletteLabel", item["label"])); !label.isEmpty())
        return label;
    // An item without a label of its own is named after its segments, such as "Cut, Copy".
    QStringList segments;
    for (const auto& segment : item["segments"].toList())
        segments << translated(segment.toMap()["label"]);
    return segments.join(", ");
}

QIcon ToolBar::paletteIcon(const QString& identifier) const
{
    const auto& item = m_items[identifier];
    const auto segments = item["segments"].toList();
    return iconOf(segments.isEmpty() ? item : segments.first().toMap());
}

void ToolBar::showItems()
{
    const auto chosen = UserSettings::standard().value(preference()).toMap();
    m_configuration = chosen.isEmpty()
        ? defaultConfiguration()
        : Configuration {chosen["items"].toStringList(), DisplayMode(chosen["displayMode"].toInt())};
    // clear() only takes the actions out of the bar; deleting m_contents destroys them and their
    // views. The spacers then point to deleted widgets, so they are reset before any item is
    // added.
    clear();
    delete m_contents;
    m_contents = new QObject(this);
    std::ranges::fill(m_spacers, nullptr);
    setToolButtonStyle(styleOf(m_configuration.displayMode));
    for (const auto& identifier : m_configuration.identifiers)
        addItem(identifier);
}

void ToolBar::addView(QWidget* view)
{
    auto* action = addWidget(view);
    action->setParent(m_contents);  // which also deletes the view
}

void ToolBar::addItem(const QString& identifier)
{
    if (identifier == separator) {
        addSeparator()->setParent(m_contents);
        return;
    }
    if (identifier == flexibleSpace || identifier == space || identifier == centeringSpacer) {
        auto* view = new QWidget;
        view->setSizePolicy(
            identifier == flexibleSpace ? QSizePolicy::Expanding : QSizePolicy::Fixed, QSizePolicy::Preferred);
        if (identifier == space)
            view->setFixedWidth(16);
        // The first spacer goes to place 0, the next to place 1, so m_spacers[1] is set only if
        // both exist. centerItems() relies on this.
        if (identifier == centeringSpacer)
            m_spacers[m_spacers[0] ? 1 : 0] = view;
        return addView(view);
    }
    const auto found = m_items.constFind(identifier);
    // A stored choice can name items that the description does not have.
    if (found == m_items.constEnd())
        return;
    const auto command = found->value("action", identifier).toString();
    const auto segments = found->value("segments").toList();
    // A class comes first, then a single button. Labelled segments form a group, except when only
    // labels are shown: the small buttons of a group show icons alone, so each segment then
    // becomes a normal button.
    if (const auto className = found->value("class").toString(); !className.isEmpty()) {
        if (auto* view = m_makeView ? m_makeView(className) : nullptr)
            addView(view);
    } else if (segments.isEmpty()) {
        addAction(makeAction(*found, command, found->value("tag")));
    } else if (found->contains("label") && m_configuration.displayMode != Labels) {
        addSegments(*found, command);
    } else {
        for (int i = 0; i < segments.size(); ++i)
            addAction(makeAction(segments[i].toMap(), command, segments[i].toMap().value("tag", i)));
    }
}

QAction* ToolBar::makeAction(const QVariantMap& item, const QString& command, const QVariant& tag)
{
    auto* action = new QAction(iconOf(item), translated(item["label"]), m_contents);
    action->setToolTip(translated(item["help"]));
    action->setCheckable(item.contains("imageAlt"));
    action->setData(tag);
    Commands::connect(action, command);
    return action;
}

void ToolBar::addSegments(const QVariantMap& item, const QString& command)
{
    auto* group = new QWidget;
    auto* column = new QVBoxLayout(group);
    column->setContentsMargins(2, 3, 2, 4);
    column->setSpacing(0);
    auto* row = new QHBoxLayout;
    row->setSpacing(0);
    column->addLayout(row);
    int place = 0;
    for (const auto& segment : item["segments"].toList()) {
        auto* button = new QToolButton;
        button->setAutoRaise(true);
        button->setIconSize(iconSize());
        button->setFixedHeight(iconSize().height() + 2);  // in line with larger buttons
        button->setFocusPolicy(Qt::NoFocus);
        // `place` also counts segments that have a tag: three segments with no tag, tag 7 and no
        // tag get 0, 7 and 2.
        button->setDefaultAction(makeAction(segment.toMap(), command, segment.toMap().value("tag", place++)));
        row->addWidget(button);
    }
    // addItem() does not come here in the mode Labels, so only the modes with pictures are left to
    // tell apart.
    if (m_configuration.displayMode != Pictures) {
        auto* label = new QLabel(translated(item["label"]));
        label->setAlignment(Qt::AlignHCenter | Qt::AlignBottom);
        column->addWidget(label);
    }
    addView(group);
}

// ---- The middle ----------------------------------------------------------------------------------------------------

std::pair<int, int> ToolBar::centeringWidths(int left, int right)
{
    // The narrower side gets the difference: 100 and 160 give {65, 5}, and 100 + 65 = 160 + 5.
    return {narrowestSpacer + std::max(right - left, 0), narrowestSpacer + std::max(left - right, 0)};
}

bool ToolBar::event(QEvent* event)
{
    // Setting the widths of the spacers can request a layout again. As the spacers are not
    // measured, the next pass finds the same widths and nothing changes.
    if (event->type() == QEvent::LayoutRequest || event->type() == QEvent::Resize || event->type() == QEvent::Show)
        centerItems();
    // If a menu opens a dialog over a button, Qt does not send a leave event to the button.
    if (event->type() == QEvent::WindowDeactivate)
        leaveButtons([](const auto&) { return true; });
    else if (event->type() == QEvent::WindowActivate)
        qApp->installEventFilter(this);
    return QToolBar::event(event);
}

// Sees the events of the whole program from the activation of the window until a mouse move finds
// no button under the mouse. Until then, each move checks whether the pointer has really left a
// button.
bool ToolBar::eventFilter(QObject*, QEvent* event)
{
    const auto isElsewhere = [](const QWidget& button) {
        return !button.rect().contains(button.mapFromGlobal(QCursor::pos()));
    };
    if (event->type() == QEvent::MouseMove && !leaveButtons(isElsewhere))
        qApp->removeEventFilter(this);
    // False lets the event go on to its receiver.
    return false;
}

// Sends leave events to the buttons under the mouse for which `isLeft` is true. Returns whether one is still under the
// mouse.
bool ToolBar::leaveButtons(const std::function<bool(const QWidget&)>& isLeft)
{
    bool isPointedAt = false;
    for (auto* button : findChildren<QToolButton*>()) {
        if (button->underMouse() && isLeft(*button)) {
            QEvent leave(QEvent::Leave);
            QCoreApplication::sendEvent(button, &leave);
        }
        // Asked again after the leave event, which makes Qt clear this state.
        isPointedAt |= button->underMouse();
    }
    return isPointedAt;
}

void ToolBar::centerItems()
{
    if (!m_spacers[1])
        return;
    int widths[3] {};  // before, between and after the spacers
    int part = 0;
    // `part` goes up at each spacer, so that widths are added up before, between and after them.
    // Flexible spaces are left out, as they take whatever remains; hidden items take no room.
    for (auto* action : actions()) {
        const auto* view = widgetForAction(action);
        if (view == m_spacers[0] || view == m_spacers[1])
            ++part;
        else if (view && action->isVisible() && !isFlexible(*view))
            widths[part] += view->sizeHint().width() + gap;
    }
    auto [left, right] = centeringWidths(widths[0], widths[2]);
    // If there is not enough room, the items are left of the centre.
    const int room = std::max(width() - widths[0] - widths[1] - widths[2] - 8 * narrowestSpacer, narrowestSpacer);
    // With items of 100, 120 and 160 in a bar of 450, room is 450 - 380 - 40 = 30, so the left
    // spacer shrinks from 65 to 30 and the right one stays at 5. From a width of 485 on, the left
    // one has its full 65.
    m_spacers[0]->setFixedWidth(std::min(left, room));
    m_spacers[1]->setFixedWidth(std::min(right, room));
}

QString ToolBar::translated(const QVariant& text) const
{
    // A missing text stays empty, which paletteLabel() relies on to go on to the segments.
    return text.toString().isEmpty() ? QString()
                                     : QCoreApplication::translate(m_name.toUtf8(), text.toString().toUtf8());
}
