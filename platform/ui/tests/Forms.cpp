/*
 * Tests forms whose rows show and write the properties of an object by key. A Channel logs each
 * write that comes through setValueForKey(), so a test can tell what the form wrote from what the
 * test assigned directly. The fixture builds one form with a row of each common kind and shows one
 * or several channels in it as a Selection. Changes reach the fields when the event loop runs, so
 * tests call wait() or settle() between a change and the check of what is shown.
 */
#include "platform/ui/Form.h"

#include <gtest/gtest.h>

#include <QCheckBox>
#include <QColorDialog>
#include <QComboBox>
#include <QHBoxLayout>
#include <QLabel>
#include <QPushButton>
#include <QScrollArea>
#include <QSlider>
#include <algorithm>

#include "platform/model/undo/UndoManager.h"
#include "platform/model/values/Object.h"
#include "platform/testing/Screen.h"
#include "platform/ui/ColorWell.h"
#include "platform/ui/FormColumns.h"
#include "platform/ui/Offered/Selection.h"
#include "platform/ui/TextField.h"

namespace {

class Channel : public Object, public Observable {
    // The properties have no change signals; a form learns of changes through willChange() and
    // didChange(). The generated code for this macro is included at the end of the file.
    Q_GADGET
    Q_PROPERTY(QString name READ name WRITE setName)
    Q_PROPERTY(double tempo MEMBER tempo)
    Q_PROPERTY(int pan MEMBER pan)
    Q_PROPERTY(bool muted MEMBER muted)
    Q_PROPERTY(QColor color MEMBER color)
    Q_PROPERTY(int device MEMBER device)
    Q_PROPERTY(QStringList devices READ devices)
    Q_PROPERTY(bool locked MEMBER locked)

public:
    explicit Channel(const QString& name = {}) : m_name(name) {}
    const QMetaObject& keys() const override { return staticMetaObject; }
    // Logs the key, then writes between the two notices. Assigning a member directly does neither,
    // which lets a test change values silently and send didChange() when it wants.
    bool setValueForKey(const QVariant& value, const QString& key) override
    {
        writes += key + " ";
        willChange(key);
        const bool isTaken = Observable::setValueForKey(value, key);
        didChange(key);
        return isTaken;
    }

    QString name() const { return m_name; }
    // An empty name is ignored and blanks around others are cut: " Grand " becomes "Grand". What
    // is shown after a write can thus differ from what was typed.
    void setName(const QString& name)
    {
        if (!name.isEmpty())
            m_name = name.trimmed();
    }
    QStringList devices() const
    {
        ++deviceReads;
        // The device property is an index into this list, and each entry counts: 1 is "All" and 4
        // is "Piano".
        return {"None", "All", "-", "-Gone", "Piano", "!Other"};
    }

    double tempo = 120;
    int pan = 0;
    bool muted = false;
    QColor color = Qt::red;
    int device = 1;
    bool locked = false;
    QString writes;
    // Counted in a const getter, hence mutable. It shows how often a form fetches the list.
    mutable int deviceReads = 0;

private:
    QString m_name;
};

// Shares the properties of Channel but admits to two keys, so a form must treat the others as
// missing.
class Bus : public Channel {
public:
    using Channel::Channel;
    bool hasKey(const QString& key) const override { return key == "name" || key == "muted"; }
};

struct Forms : testing::Test {
    // The rows after "Playing" all use keys that a Bus lacks, while those after "Channel" use keys
    // it has. The tests of dropped rows and titles rely on this.
    void SetUp() override
    {
        form.title("Channel");
        name = field<TextField>(form.text("Name:", "name").enabled("!locked"));
        muted = field<QCheckBox>(form.checkBox("Mute", "muted"));
        form.title("Playing");
        tempo = field<NumberField>(form.number("Tempo:", "tempo", {.minimum = 5, .maximum = 990, .decimals = 1}));
        pan = field<QSlider>(form.slider("Pan:", "pan", -64, 63).shown("muted"));
        device = field<QComboBox>(form.popUp("Device:", "device", "devices"));
        color = field<ColorWell>(form.color("Color:", "color"));
        form.resize(300, 260);
    }

    // The cast is unchecked: T has to be the type of field that the row really made.
    template <typename T>
    static T* field(FormRow& row)
    {
        return static_cast<T*>(row.field());
    }
    // Even a single channel is wrapped in a Selection, so the tests that use this go the same way
    // as with several objects.
    void edit(std::vector<std::shared_ptr<Channel>> channels)
    {
        form.setObject(std::make_shared<Selection>(listOf(channels)));
        showOnScreen(form);
    }
    // The keys go to the window and not to a certain field, so the one with the focus gets them. A
    // test has to set the focus first.
    void type(const char* keys)
    {
        for (const char* key = keys; *key; ++key)
            QTest::keyClick(form.windowHandle(), *key);
    }
    static void wait() { settle(); }

    // Declared before the form and thus destroyed after it, so that the form does not outlive the
    // channels it shows.
    std::shared_ptr<Channel> piano = std::make_shared<Channel>("Piano"), organ = std::make_shared<Channel>("Organ");
    Form form;
    TextField* name;
    QCheckBox* muted;
    NumberField* tempo;
    QSlider* pan;
    QComboBox* device;
    ColorWell* color;
};

TEST_F(Forms, ListTheKeysThatNoObjectHad)
{
    // Both keys are misspelled on purpose; no object here has them.
    form.checkBox("Solo", "sloo").enabled("!lcoked");
    form.setObject(std::make_shared<Bus>());
    // A key is listed until some object has it. "tempo" is listed after the Bus, goes when the
    // piano is shown, and does not come back with the second Bus. What remains is sorted, and
    // without the "!".
    EXPECT_TRUE(form.keysThatNoObjectHad().contains("tempo"));
    form.setObject(piano);
    form.setObject(std::make_shared<Bus>());
    EXPECT_EQ(form.keysThatNoObjectHad(), (QStringList {"lcoked", "sloo"}));
}

TEST_F(Forms, ShowAndFollowTheObjectWithoutWritingToIt)
{
    form.setObject(piano.get());
    showOnScreen(form);
    EXPECT_EQ(name->text(), "Piano");
    EXPECT_EQ(tempo->text(), "120.0");
    EXPECT_EQ(device->currentText(), "All");
    EXPECT_TRUE(pan->isHidden());
    // Assigned directly, so nothing is logged and the form does not know yet. The notices follow
    // in the loop below.
    piano->muted = true;
    piano->tempo = 90.5;
    piano->pan = -10;
    piano->device = 4;
    const int reads = piano->deviceReads;
    // "devices" is announced twice, yet the list may be read just once more: the form gathers the
    // changes and reads when the event loop runs.
    for (const auto* key : {"muted", "tempo", "pan", "devices", "devices", "locked"})
        piano->didChange(key);
    // Set after its notice was sent. The form still shows it, as it reads the values later, in
    // wait().
    piano->locked = true;
    wait();
    EXPECT_TRUE(muted->isChecked());
    EXPECT_EQ(tempo->text(), "90.5");
    EXPECT_FALSE(pan->isHidden());
    EXPECT_EQ(pan->value(), -10);
    EXPECT_EQ(device->currentText(), "Piano") << "a new list can move what is chosen";
    EXPECT_EQ(piano->deviceReads, reads + 1);
    EXPECT_FALSE(name->isEnabled());
    EXPECT_EQ(piano->writes, "");
    EXPECT_TRUE(isUpToDate(form));
}

TEST_F(Forms, WriteWhatTheUserChooses)
{
    edit({piano});
    muted->click();
    // One step up adds 1 to the tempo, 120 to 121.
    QTest::keyClick(tempo, Qt::Key_Up);
    wait();
    pan->setValue(12);
    device->setFocus();
    // Moves from index 1, "All", to index 0, "None".
    QTest::keyClick(device, Qt::Key_Up);
    wait();
    EXPECT_EQ(piano->writes, "muted tempo pan device ");
    EXPECT_TRUE(piano->muted);
    EXPECT_EQ(piano->tempo, 121);
    EXPECT_EQ(piano->pan, 12);
    EXPECT_EQ(piano->device, 0);
}

TEST_F(Forms, WriteTextsWhenTheyAreFinished)
{
    edit({piano});
    name->setFocus();
    name->selectAll();
    type(" Grand ");
    // A notice for the very key that is being typed must not replace the unfinished text.
    piano->didChange("name");
    wait();
    EXPECT_EQ(name->text(), " Grand ") << "typed text is never overwritten";
    EXPECT_EQ(piano->writes, "");
    QTest::keyClick(form.windowHandle(), Qt::Key_Return);
    wait();
    EXPECT_EQ(piano->name(), "Grand");
    EXPECT_EQ(name->text(), "Grand") << "shown as the object took it";
    // The second Return and the move to another field find the text unchanged and must not log
    // another "name".
    QTest::keyClick(form.windowHandle(), Qt::Key_Return);
    tempo->setFocus();
    wait();
    EXPECT_EQ(piano->writes, "name ") << "unchanged texts are not written";

    tempo->selectAll();
    type("77");
    // Takes the typed text without Return and without moving the focus, as the next checks show.
    commitEditing();
    EXPECT_EQ(piano->tempo, 77);
    EXPECT_TRUE(tempo->hasFocus());

    name->setFocus();
    name->selectAll();
    type("Bright");
    // The form gets another object while "Bright" is still unfinished. The text must be written to
    // the old object before the new one is shown.
    edit({organ});
    EXPECT_EQ(piano->name(), "Bright") << "typed for the object that was shown";
    EXPECT_EQ(organ->name(), "Organ");
    EXPECT_EQ(name->text(), "Organ");
}

TEST_F(Forms, RestoreWithEscapeWhatWasThereBeforeTyping)
{
    edit({piano});
    // Types into the field, changes the tempo from outside and presses Escape. The log is cleared
    // because that outside change goes through setValueForKey() too; leaving the field afterwards
    // must add nothing.
    const auto typeAndEscape = [&](QWidget* field) {
        field->setFocus();
        type("7");
        piano->setValueForKey(90, "tempo");
        wait();
        QTest::keyClick(form.windowHandle(), Qt::Key_Escape);
        piano->writes.clear();
        muted->setFocus();
        wait();
        EXPECT_EQ(piano->writes, "");
    };
    typeAndEscape(name);
    EXPECT_EQ(name->text(), "Piano");
    typeAndEscape(tempo);
    EXPECT_EQ(tempo->text(), "90.0") << "changed meanwhile";

    organ->tempo = 60;
    edit({piano, organ});
    // The piano now has 90 and the organ 60, so there is no common number to go back to, and the
    // field is empty.
    typeAndEscape(tempo);
    EXPECT_EQ(tempo->text(), "") << "several numbers";
}

TEST_F(Forms, TakeTheNearestNumberInTheRangeForATypedOne)
{
    const NumberRange range {.minimum = 5, .maximum = 990, .decimals = 1, .unit = " BPM"};
    auto* number = field<NumberField>(form.number("Tempo:", "tempo", range));
    edit({piano});
    number->setFocus();
    // The cases run in order on one object. 5000 and 2 go to the ends of the range, a comma serves
    // as decimal point, and the minus has no effect as the minimum is positive. "80.55" loses its
    // second decimal, and "abc" leaves the 80.5 of the case before.
    const struct {
        const char* typed;
        double taken;
    } cases[] = {{"5000", 990}, {"2", 5}, {"104,5", 104.5}, {"-60", 60}, {"80.55", 80.5}, {"abc", 80.5}};
    for (const auto& [typed, taken] : cases) {
        number->selectAll();
        type(typed);
        QTest::keyClick(form.windowHandle(), Qt::Key_Return);
        wait();
        EXPECT_EQ(piano->tempo, taken) << typed;
        EXPECT_EQ(number->text(), QString::number(taken, 'f', 1) + " BPM") << typed;
    }
    // Full-width and Arabic digits, sent as an input method would commit them, because keyClick()
    // takes plain characters. The tempo is reset each time so that the second text cannot pass
    // with the result of the first.
    for (const char* typed : {"１２０．５", "١٢٠٫٥"}) {
        piano->tempo = 90;
        number->selectAll();
        QInputMethodEvent event;
        event.setCommitString(typed);
        QApplication::sendEvent(number->findChild<QLineEdit*>(), &event);
        QTest::keyClick(form.windowHandle(), Qt::Key_Return);
        wait();
        EXPECT_EQ(piano->tempo, 120.5) << typed;
    }
}

TEST_F(Forms, SelectANumberWithItsSignByADoubleClick)
{
    auto* number = field<NumberField>(form.number("Tempo:", "tempo", {.minimum = -90, .unit = " dB"}));
    piano->tempo = -12;
    edit({piano});
    auto* text = number->findChild<QLineEdit*>();
    // Clicks just past "-1", thus on the last digit. A plain word selection would leave out the
    // sign; the field must take it in and leave out the unit.
    QTest::mouseDClick(text, Qt::LeftButton, {}, {text->fontMetrics().horizontalAdvance("-1") + 2, text->height() / 2});
    EXPECT_EQ(text->selectedText(), "-12");
}

TEST_F(Forms, EditSeveralObjectsAtOnce)
{
    // The organ now differs from the piano in every value checked below, so each field has to show
    // its mixed state: no text, no chosen item, or a half-checked box.
    organ->muted = true;
    organ->tempo = 60;
    organ->device = 0;
    organ->color = Qt::blue;
    edit({piano, organ});
    EXPECT_EQ(name->text(), "");
    EXPECT_EQ(name->placeholderText(), "Multiple Selected");
    EXPECT_EQ(tempo->text(), "");
    EXPECT_EQ(device->currentIndex(), -1);
    EXPECT_EQ(muted->checkState(), Qt::PartiallyChecked);
    name->setFocus();
    tempo->setFocus();
    name->setFocus();
    wait();
    // Types a letter and deletes it again. The text is as empty as before, and writing it would
    // replace two different names.
    type("x\b");
    tempo->setFocus();
    wait();
    EXPECT_EQ(piano->writes + organ->writes, "") << "passing through the fields changes nothing";

    muted->click();
    tempo->setFocus();
    // 120 is what the piano has and the organ has not. The field was empty, so this counts as a
    // change and goes to both.
    type("120\r");
    wait();
    EXPECT_TRUE(piano->muted && organ->muted);
    EXPECT_EQ(muted->checkState(), Qt::Checked);
    EXPECT_EQ(organ->tempo, 120) << "though the first one had it already";
    EXPECT_TRUE(name->isEnabled());
    // These go through setValueForKey(), which tells the form. The tempos differ again, so the
    // number disappears.
    organ->setValueForKey(30, "tempo");
    organ->setValueForKey(true, "locked");
    wait();
    EXPECT_EQ(tempo->text(), "");
    EXPECT_FALSE(name->isEnabled()) << "one of them is locked";
}

TEST_F(Forms, DropRowsAndTitlesThatTheObjectHasNoUseFor)
{
    // Looks at the first label with this text. Both a hidden label and none at all count as not
    // shown.
    const auto isShown = [&](const char* text) {
        for (const auto* label : form.findChildren<QLabel*>()) {
            if (label->text() == text)
                return label->isVisible();
        }
        return false;
    };
    edit({piano});
    EXPECT_TRUE(isShown("Playing"));
    EXPECT_TRUE(isShown("Tempo:"));
    // A row stays if all selected objects have its key. The Bus lacks the four keys under
    // "Playing", so the title goes with its rows, while "Channel" keeps its two.
    edit({piano, std::make_shared<Bus>("Bus")});
    EXPECT_TRUE(isShown("Channel"));
    EXPECT_FALSE(isShown("Playing"));
    EXPECT_FALSE(isShown("Tempo:"));
    EXPECT_TRUE(isUpToDate(form));
    // With nothing selected even the first title goes.
    edit({});
    EXPECT_FALSE(isShown("Channel"));
}

TEST_F(Forms, ShowARowOnlyWhileAllItsKeysAreTrue)
{
    // The second call adds a condition and does not replace the first: the row needs "muted" true
    // and "locked" false.
    auto* row = form.text("Reason:", "name").shown("muted").shown("!locked").field();
    edit({piano});
    for (const auto& [isMuted, isLocked] : {std::pair(true, false), {false, false}, {true, true}, {false, true}}) {
        piano->setValueForKey(isMuted, "muted");
        piano->setValueForKey(isLocked, "locked");
        wait();
        EXPECT_EQ(row->isVisible(), isMuted && !isLocked);
    }
}

TEST_F(Forms, FillAMenuAnewOnlyWithOtherItems)
{
    edit({piano});
    int numFillings = 0;
    // Counts insertions into the menu. The organ offers the same list as the piano, so showing it
    // must not fill the menu again.
    QObject::connect(device->model(), &QAbstractItemModel::rowsInserted, &form, [&] { ++numFillings; });
    edit({organ});
    EXPECT_EQ(numFillings, 0) << "screen readers are told of each item";
    EXPECT_EQ(device->currentIndex(), 1);
}

TEST_F(Forms, GiveRowsThatTakeTurnsTheirFullHeight)
{
    // The menus depend on "muted" and the numbers on "locked", so that one pair can take the place
    // of the other.
    QList<QWidget*> menus, numbers;
    for (int i = 0; i < 2; ++i)
        menus.append(form.popUp("Menu:", "device", "devices").shown("muted").field());
    for (int i = 0; i < 2; ++i)
        numbers.append(form.number("Number:", "pan").shown("locked").field());
    form.resize(300, 500);
    edit({piano});
    const auto choose = [&](bool showsMenus, bool showsNumbers) {
        piano->setValueForKey(showsMenus, "muted");
        piano->setValueForKey(showsNumbers, "locked");
        settle();
    };
    // Twice each way, with and without a step at which neither is shown.
    for (const auto& [showsMenus, showsNumbers] : {std::pair {false, true}, {true, false}, {false, false},
             {false, true}, {false, false}, {true, false}, {false, true}, {true, false}}) {
        choose(showsMenus, showsNumbers);
        for (const auto* field : showsMenus ? menus : showsNumbers ? numbers : QList<QWidget*>()) {
            EXPECT_TRUE(field->isVisible());
            // A row that appears where others were hidden must not be squeezed into the space they
            // left.
            EXPECT_GE(field->height(), field->minimumSizeHint().height());
        }
    }
}

TEST_F(Forms, ShowLongTextsWholeInNarrowPanes)
{
    const auto* box = field<QCheckBox>(form.checkBox("Silence all that sounds before it", "muted"));
    const auto channel = make<Channel>("Bass");
    edit({channel});
    form.resize(form.minimumSizeHint().width(), 400);
    settle();
    // The form is at its least width here. If the box stood beside the column of labels, the form
    // would need more than these 60 extra pixels.
    EXPECT_LT(form.width(), box->sizeHint().width() + 60) << "it needs no room for labels";
    EXPECT_GE(box->width(), box->sizeHint().width());
}

TEST_F(Forms, TellScreenReadersTheTitleThatAFieldHasNow)
{
    // The title of this row comes from the object's "name", so the accessible name has to follow
    // the object and not the fixed "Color:".
    auto* named = field<ColorWell>(form.color("Color:", "color").titleFrom("name"));
    edit({piano});
    EXPECT_EQ(named->accessibleName(), "Piano");
}

TEST_F(Forms, ShareOneColorPanel)
{
    edit({piano});
    auto* other = field<ColorWell>(form.color("Text:", "color"));
    // Shows green in this well without choosing it, so the panel would reveal it if it took its
    // color from the wrong well.
    other->showColor(Qt::green);
    color->click();
    auto* panel = form.findChild<QColorDialog*>();
    ASSERT_TRUE(panel && panel->isVisible());
    EXPECT_EQ(panel->currentColor(), QColor(Qt::red));
    EXPECT_EQ(piano->writes, "") << "opening the panel chooses nothing";
    panel->setCurrentColor(Qt::yellow);
    EXPECT_EQ(piano->color, QColor(Qt::yellow));
    // A change from outside has to reach the open panel as well as the well.
    piano->setValueForKey(QColor(Qt::cyan), "color");
    wait();
    EXPECT_EQ(panel->currentColor(), QColor(Qt::cyan));

    int taken = 0;
    QObject::connect(other, &ColorWell::taken, [&] { ++taken; });
    // From here the panel works for the other well. Both wells write the same key, so a single
    // "color " in the log proves that the first one no longer takes part.
    other->click();
    EXPECT_EQ(form.findChildren<QColorDialog*>().size(), 1);
    piano->writes.clear();
    panel->setCurrentColor(Qt::white);
    EXPECT_EQ(taken, 1);
    EXPECT_EQ(piano->writes, "color ");
}

TEST_F(Forms, PassTheColorPanelOnToTheNextInspector)
{
    edit({piano});
    color->click();
    auto* panel = form.findChild<QColorDialog*>();
    // The first button stands for all the controls in the panel: it shows whether a color can be
    // chosen.
    const auto* choice = panel->findChild<QPushButton*>();
    color->hide();
    EXPECT_TRUE(eventually([&] { return !choice->isEnabled(); })) << "its changes would not be seen";
    // A child of the first form, so the panel that is already open can serve it too.
    Form next(&form);
    next.color("Color:", "color");
    next.setObject(organ);
    next.show();
    EXPECT_TRUE(eventually([&] { return choice->isEnabled(); }));
    // The panel has changed hands, so the organ takes the color and the piano keeps its red.
    panel->setCurrentColor(Qt::green);
    EXPECT_EQ(organ->color, QColor(Qt::green));
    EXPECT_EQ(piano->color, QColor(Qt::red));
    // Disabling the whole form has the same effect on the panel as hiding the well had.
    next.setEnabled(false);
    EXPECT_TRUE(eventually([&] { return !choice->isEnabled(); }));
    QTest::keyClick(panel->windowHandle(), Qt::Key_Escape);
    EXPECT_FALSE(panel->isVisible()) << "its window still takes keys";
}

TEST_F(Forms, TakeTheShownColorWhenItIsClickedInTheColorPanel)
{
    piano->color = Qt::white;
    edit({piano});
    color->click();
    auto* panel = form.findChild<QColorDialog*>();
    const auto children = panel->findChildren<QWidget*>();
    // The class of the table of colors is private to Qt, so it is found by a signal that it has.
    auto* table = *std::ranges::find_if(
        children, [](auto* child) { return child->metaObject()->indexOfSignal("selected(int,int)") >= 0; });
    // The last cell, at the lower right, is white; the first one, at the upper left, is black.
    const QPoint white(table->width() - 5, table->height() - 5);
    // White is shown already, so the panel's current color does not change. The click must count
    // as a choice nevertheless.
    Mouse(*table).click(white);
    settle();
    EXPECT_EQ(piano->writes, "color ") << "parts of a text can have another color";
    Mouse(*table).click({5, 5});
    settle();
    EXPECT_EQ(piano->color, QColor(Qt::black));
    EXPECT_EQ(piano->writes, "color color ");
    // With its well disabled the open panel must write nothing more, so the log stays at two
    // entries.
    color->setEnabled(false);
    settle();
    Mouse(*table).click({5, 5});
    settle();
    EXPECT_EQ(piano->writes, "color color ");
}

TEST_F(Forms, TakeOnlyTheColorThatIsClickedOnTheScreen)
{
    edit({piano});
    color->click();
    auto* panel = form.findChild<QColorDialog*>();
    const auto buttons = panel->findChildren<QPushButton*>();
    // Finds the button by its English text, so the test needs Qt without a translation.
    auto* pick = *std::ranges::find_if(buttons, [](auto* button) { return button->text().contains("Pick"); });
    pick->click();
    // While a color is picked from the screen the dialog holds the mouse, so the events below go
    // to the panel.
    ASSERT_EQ(QWidget::mouseGrabber(), panel);
    Mouse mouse(*panel);
    // Passing over other colors is a preview. Nothing may be written before the click, and then
    // one color alone.
    for (const int x : {40, 80, 5}) {
        mouse.move({x, 40});
        settle();
    }
    EXPECT_EQ(piano->writes, "");
    mouse.click({5, 40});
    settle();
    EXPECT_EQ(piano->writes, "color ");
    EXPECT_EQ(piano->color, panel->currentColor());

    pick->click();
    // The well is disabled while picking is under way. The click that ends it must not bring the
    // button back to life.
    color->setEnabled(false);
    mouse.click({5, 40});
    settle();
    EXPECT_FALSE(pick->isEnabled());
}

TEST_F(Forms, GiveNotesTheRoomThatTheirTextNeeds)
{
    const QString shorter = "When the patch changes, keep the value.";
    const QString longer = "When the patch changes, use the behavior that is defined in the preferences of Corvina.";
    QWidget window;
    auto* columns = new QHBoxLayout(&window);
    // Makes nine forms, 120 to 280 pixels wide, so that the same text breaks into lines in
    // different ways.
    for (int width = 120; width < 300; width += 20) {
        auto* column = new Form;
        column->setFixedWidth(width);
        column->note("name");
        column->note("name");
        column->checkBox("Mute", "muted");
        column->setObject(piano);
        columns->addWidget(column, 0, Qt::AlignTop);
    }
    showOnScreen(window);
    // The long text comes back at the end, because a note that has shrunk must also be able to
    // grow again.
    for (const auto& text : {longer, shorter, longer}) {
        piano->setValueForKey(text, "name");
        wait();
        // Compares the height each label got with the height its text needs at the width it really
        // has.
        for (const auto* note : window.findChildren<QLabel*>())
            EXPECT_GE(note->height(), note->heightForWidth(note->width())) << note->width() << " pixels wide";
    }
}

TEST(NumberFields, areTypedAnewAfterAClickOrADoubleClick)
{
    QWidget window;
    auto* other = new QLineEdit(&window);
    auto* field = new NumberField({.minimum = -24, .maximum = 24}, &window);
    field->setGeometry(0, 40, 120, 25);
    showOnScreen(window);
    other->setFocus();
    auto* text = field->findChild<QLineEdit*>();
    // Types without selecting first. The result is right only if the click before it made the new
    // digits replace the old ones.
    const auto typeAndTake = [&](const char* number) {
        QTest::keyClicks(field, number);
        QTest::keyClick(field, Qt::Key_Return);
        return field->value();
    };
    // The click lands at the right end of the field. If it just placed the cursor there, the
    // second number would be added to the first.
    for (const int number : {-12, -5}) {
        QTest::mouseClick(text, Qt::LeftButton, {}, {text->width() - 3, 8});
        EXPECT_EQ(typeAndTake(QByteArray::number(number)), number);
    }
    QTest::mouseDClick(text, Qt::LeftButton, {}, {8, 8});
    EXPECT_EQ(typeAndTake("-7"), -7);
    QTest::mouseDClick(text, Qt::LeftButton, {}, {8, 8});
    // Follows the double click at once and so makes a third click, which must not undo the
    // selection.
    QTest::mouseClick(text, Qt::LeftButton, {}, {8, 8});
    EXPECT_EQ(typeAndTake("-9"), -9) << "three clicks";
    QTest::keyClicks(field, "3");
    QTest::keyClick(field, Qt::Key_Escape);
    // Escape leaves the focus in the field, and a click must still start anew. The last argument
    // waits 1000 ms, so that this click is not joined to the earlier ones.
    QTest::mouseClick(text, Qt::LeftButton, {}, {text->width() - 3, 8}, 1000);
    EXPECT_EQ(typeAndTake("-4"), -4) << "after Escape";
    commitEditing();
    QTest::mouseClick(text, Qt::LeftButton, {}, {text->width() - 3, 8}, 1000);
    EXPECT_EQ(typeAndTake("-3"), -3) << "after a command";
}

TEST_F(Forms, AreNotTurnedByScrollingPastThem)
{
    edit({piano});
    // Gives the focus to the check box, so that none of the fields scrolled first has it.
    muted->setFocus();
    const auto scroll = [&](QWidget* field) {
        const QPointF at = field->rect().center();
        // One notch of the wheel downwards, which would lower a number by one step.
        QWheelEvent event(at, field->mapToGlobal(at), {}, {0, -120}, {}, {}, Qt::NoScrollPhase, false);
        QCoreApplication::sendEvent(field, &event);
    };
    // A number field inside a plain widget, connected by hand: if the wheel turned it,
    // form.write() would show up in the log.
    auto* inRow = new QWidget;
    auto* number = new NumberField({}, inRow);
    number->showNumber(5);
    QObject::connect(number, &NumberField::taken, [&](double value) { form.write("tempo", value); });
    form.field("Tempo:", "tempo", inRow, [](const QVariant&) {});
    edit({piano});
    for (auto* field : std::initializer_list<QWidget*> {tempo, device, number})
        scroll(field);
    // A menu ignores the wheel even with the focus, while the number field below then follows it,
    // 120 to 119.
    device->setFocus();
    scroll(device);
    EXPECT_EQ(piano->writes, "");
    tempo->setFocus();
    scroll(tempo);
    EXPECT_EQ(piano->tempo, 119);
}

TEST_F(Forms, StandBelowEachOtherWhereTheyWouldCutTheirWords)
{
    // Declared before the pane and so destroyed after it, as the forms in the pane refer to it.
    Channel channel;
    QScrollArea pane;
    auto* view = new QWidget;
    auto* columns = new FormColumns(view);
    QList<QCheckBox*> boxes;
    for (const auto* title : {"Deferred Patch Change", "Instantly Silence Previous Patch"}) {
        auto* column = new Form;
        column->number("Tempo:", "tempo");
        boxes.append(qobject_cast<QCheckBox*>(column->checkBox(title, "muted").field()));
        column->setObject(&channel);
        columns->addWidget(column, 0, Qt::AlignTop);
    }
    columns->addStretch();
    view->setMinimumWidth(1);  // as in an inspector
    pane.setWidgetResizable(true);
    pane.setWidget(view);
    pane.show();
    const auto place = [&](int i) { return boxes[i]->mapTo(view, QPoint()); };
    // The narrow width has room for the wider box and some more, but not for two columns side by
    // side.
    const int wide = 1000, narrow = boxes[1]->sizeHint().width() + 150;
    // Goes back to the wide pane at the end, as the columns must also return to standing side by
    // side.
    for (const int width : {wide, narrow, wide}) {
        pane.resize(width, 60);
        // Equal heights mean side by side, which is expected exactly at the wide width. The layout
        // needs some events to get there.
        EXPECT_TRUE(QTest::qWaitFor([&] { return (place(0).y() == place(1).y()) == (width == wide); })) << width;
        for (const auto* box : boxes)
            EXPECT_GE(box->width(), box->sizeHint().width()) << width << qPrintable(box->text());
        // The pane is just 60 pixels high, so the view has to reach down to the end of the second
        // box for it to be scrolled into sight.
        EXPECT_GE(view->height(), place(1).y() + boxes[1]->height()) << "all can be scrolled to";
    }
}

}  // namespace

#include "Forms.moc"
