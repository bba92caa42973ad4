// The mixer of a played concert on the screen, and the hands of its user.
#pragma once

#include <QLineEdit>
#include <QMenu>

#include "corvina/Source/Mixer/Views/Strip/WsChannelStripView.h"
#include "corvina/Source/Mixer/Views/WsMixerView.h"
#include "corvina/Source/Mixer/Views/WsMixerViewController.h"
#include "corvina/tests/Mixer/ConcertWithEffects.h"
#include "platform/testing/AlertAnswer.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/Screen.h"

// Puts a mixer pane for the test's document on the screen and works it with simulated mouse and
// key events. A part of a strip is looked up by its accessible name or tool tip, and the gestures
// aim at the middle of the part that was found. They finish by letting the event loop settle, so a
// test can read the result right after the call. Settings that a test changes go through
// setSetting(), which remembers their keys for the destructor.
inline namespace corvina_tests {

class ShownMixer : public ConcertWithEffects {
protected:
    using Channel = std::shared_ptr<WsAbstractChannel>;

    // This body runs after pane has been constructed but before SetUp() shows it. The list of keys
    // is ready by then too, though it is declared last.
    ShownMixer() { setSetting("channelStripVisibleMask_1", int(ChannelStripVisible::All)); }
    ~ShownMixer() override
    {
        // The keys are removed, not set back to what they held before the test.
        for (const auto& key : m_settings)
            UserSettings::standard().remove(key);
    }
    void SetUp() override
    {
        pane.resize(900, 760);
        showOnScreen(pane);
        // What the setup recorded is dropped, so the first undo in a test takes back the test's
        // own action.
        undo.removeAllActions();
    }
    void setSetting(const QString& key, const QVariant& value)
    {
        m_settings.append(key);
        UserSettings::standard().setValue(value, key);
    }

    WsChannelStripView& strip(size_t index = 0) { return *pane.view()->channelStripViews().at(index); }
    std::shared_ptr<Cell> part(const QString& name, size_t index = 0)
    {
        // The tool tip counts only for a cell without an accessible name. The first match wins.
        for (const auto& cell : strip(index).cells())
            if (cell->accessibleName == name || (cell->accessibleName.isEmpty() && cell->toolTip == name))
                return cell;
        ADD_FAILURE() << "The strip has no " << name.toStdString();
        return nullptr;
    }
    QString shown(const QString& name, size_t index = 0) { return part(name, index)->accessibleValue(); }
    QPoint middleOf(const QString& name, size_t index = 0) { return part(name, index)->frame().center().toPoint(); }
    QStringList names()
    {
        QStringList names;
        for (const auto* strip : pane.view()->channelStripViews())
            names.append(strip->accessibleName());
        return names;
    }

    void drag(const QString& name, int up, size_t index = 0)
    {
        Mouse mouse {strip(index)};
        const auto start = middleOf(name, index);
        mouse.press(start);
        // One pixel at a time. A positive number goes up, which is towards smaller y: -3 visits y
        // + 1, y + 2 and y + 3.
        for (int i = 1; i <= std::abs(up); ++i) {
            mouse.move(start - QPoint(0, up > 0 ? i : -i));
            settle();  // the event loop turns while the mouse is held
        }
        mouse.release(start - QPoint(0, up));
        settle();
    }
    void click(const QString& name, Qt::KeyboardModifiers modifiers = {}, size_t index = 0)
    {
        // The strip can be gone before the button is up again.
        Mouse {pane}.click(strip(index).mapTo(&pane, middleOf(name, index)), modifiers);
        settle();
    }
    // Double-clicks the part, and types into the field that opens.
    void type(const QString& name, const QString& text)
    {
        Mouse {strip()}.doubleClick(middleOf(name));
        auto* field = strip().findChild<QLineEdit*>();
        ASSERT_TRUE(field);
        // A null text confirms what the field already shows, while an empty one clears it.
        field->setText(text.isNull() ? field->text() : text);
        QTest::keyClick(field, Qt::Key_Return);
        settle();
    }

    QMenu* openMenu()
    {
        EXPECT_TRUE(eventually([] { return QApplication::activePopupWidget(); }));
        return qobject_cast<QMenu*>(QApplication::activePopupWidget());
    }
    // The item of the open menu that these titles lead to.
    QAction* item(const QStringList& path)
    {
        const auto* menu = openMenu();
        QAction* found = nullptr;
        // Each title opens the next level. An item without a submenu leaves menu null, so a
        // further title is searched for in an empty list and reported as missing.
        for (const auto& title : path) {
            found = nullptr;
            for (auto* each : menu ? menu->actions() : QList<QAction*>())
                if (each->isVisible() && each->text() == title)
                    found = each;
            if (!found) {
                ADD_FAILURE() << "The menu has no " << title.toStdString();
                return nullptr;
            }
            menu = found->menu();
        }
        return found;
    }
    void choose(const QStringList& path)
    {
        // Triggering an item may delete the menu. The guarded pointer is null then, and close() is
        // skipped.
        const QPointer<QMenu> menu = openMenu();
        if (auto* chosen = item(path))
            chosen->trigger();
        if (menu)
            menu->close();
        settle();
    }
    void choose(const QString& button, const QStringList& path, size_t index = 0)
    {
        click(button, {}, index);
        choose(path);
    }
    void selectStrips(const WsChannels& channels)
    {
        pane.setSelectedChannels(channels);
        settle();
    }

    WsMixerViewController pane {&document};

private:
    QStringList m_settings;
};

}  // namespace corvina_tests
