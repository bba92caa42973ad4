// Plates, pictures and texts.
#include <dlfcn.h>
#include <gmock/gmock.h>
#include <unistd.h>

#include <QBuffer>
#include <QClipboard>
#include <QFileDialog>
#include <QFontDialog>
#include <QLineEdit>
#include <QMessageBox>
#include <QMimeData>
#include <QPushButton>
#include <QThreadPool>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <thread>

#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Engine/WsLayoutProxyEngine.h"
#include "corvina/Source/Models/Dictionaries/WsMaskedDictionary.h"
#include "corvina/Source/Patchlist/Models/WsSet.h"
#include "corvina/Source/Workspace/Controls/Decoration/PlateCatalog.h"
#include "corvina/Source/Workspace/Controls/Decoration/TextDefaults.h"
#include "corvina/Source/Workspace/Controls/Decoration/WsImageView.h"
#include "corvina/Source/Workspace/Controls/Decoration/WsMonoFontTextView.h"
#include "corvina/Source/Workspace/Controls/Decoration/WsPBackgroundController.h"
#include "corvina/Source/Workspace/Controls/Decoration/WsPBackgroundPlugin.h"
#include "corvina/Source/Workspace/Controls/Decoration/WsPImagePlugin.h"
#include "corvina/Source/Workspace/Controls/Decoration/WsPTextController.h"
#include "corvina/Source/Workspace/Controls/Decoration/WsPTextPlugin.h"
#include "corvina/Source/Workspace/Controls/Selector/WsPSSPlugin.h"
#include "corvina/Source/Workspace/Standard/Layout/LayoutPreview.h"
#include "corvina/Source/Workspace/Standard/Render/Texture/DecodePicture.h"
#include "corvina/Source/Workspace/Standard/Render/Texture/WsGLPixelData.h"
#include "corvina/Source/Workspace/Standard/Render/Texture/WsGLTexture.h"
#include "corvina/Source/Workspace/Standard/Render/Texture/WsGLTextureChain.h"
#include "corvina/tests/Workspace/ConcertWithLayout.h"
#include "corvina/tests/Workspace/RecordingControl.h"
#include "corvina/tests/Workspace/Renderers/ControlStage.h"
#include "platform/model/archives/KeyedArchiver.h"
#include "platform/model/archives/KeyedUnarchiver.h"
#include "platform/testing/LargestMemory.h"
#include "platform/testing/Screen.h"
#include "platform/testing/TemporaryFolder.h"
#include "platform/ui/Form.h"

namespace {

using testing::IsEmpty;

// Twice as wide as high; the upper half has the colour, the lower is blue.
QImage flag(Qt::GlobalColor color)
{
    QImage image(80, 40, QImage::Format_RGB32);
    image.fill(Qt::blue);
    QPainter(&image).fillRect(0, 0, 80, 20, color);
    return image;
}

// The format has to be given because a buffer has no file name from which Qt could derive it.
QByteArray fileOf(const QImage& image, const char* format = "png")
{
    QBuffer file;
    image.save(&file, format);
    return file.data();
}

// Runs a concert in its real main window with a patch selected. Tests change controls directly or
// through an inspector from inspect(), then look at the stage with shows(), which repeats
// picture() until the expected colour appears.
class Decorations : public testing::Test, protected ConcertWithLayout {
protected:
    Decorations()
    {
        select(patch);
        document.showWindows();
        // Tests send keys and take pictures of the stage, so the window has to be active and a
        // first frame drawn before they begin.
        EXPECT_TRUE(becomesActive(*document.mainWindowController()->window()));
        EXPECT_TRUE(eventually([&] { return stage().frameCount() > 0; }));
    }
    ~Decorations() override
    {
        // Done in the body, while the document, the stage and the other members still exist.
        if (m_inspected)
            m_inspected->destroyViews();
        // The style of a text becomes the default for new ones and is kept in the settings, which
        // outlive the fixture. Left there, it would change the defaults that the next test starts
        // with.
        for (const auto& key : UserSettings::standard().keysWithPrefix("Text Object"))
            UserSettings::standard().remove(key);
    }

    void goTo(const std::shared_ptr<WsAbstractNode>& node)
    {
        // Ends the action in progress first, so that the test's edits before and after the change
        // of node stay separate steps of undo.
        endAction();
        select(node);
        stage().calculate();
        settle();
    }
    void setMode(WsWindowMode mode)
    {
        document.mainWindowController()->setWindowMode(mode);
        settle();
        stage().calculate();
    }
    // In a window of its own. Selects the control, because if undo did, the main window would replace the inspector.
    template <typename Field>
    Field& inspect(const WsPluginFactory& control)
    {
        endAction();
        stage().setActivePluginIdentity(control.identity());
        // The controller is kept next to its views, as the destructor needs it. A second call
        // replaces both, so a field returned earlier must not be used after it.
        m_inspected = control.controller();
        pane = std::move(m_inspected->editInspectorViews().attributes);
        showOnScreen(*pane);
        // A form that names a key which its controller does not have would otherwise show up only
        // as a dead field.
        EXPECT_THAT(static_cast<Form&>(*pane).keysThatNoObjectHad(), IsEmpty());
        // Takes the first field of this type. The pane must contain one, since the result is
        // dereferenced unchecked.
        return *pane->findChild<Field*>();
    }
    QImage picture()
    {
        // Results from other threads arrive as tasks for the main thread, which run only here in a
        // test. They have to come before the calculation to be in the snapshot.
        mainThread.run();
        stage().calculate();
        return stage().snapshot();
    }
    // At a place in blocks.
    testing::AssertionResult shows(const QPointF& place, const QColor& color)
    {
        QColor seen;
        // Pictures are decoded in the background, so the colour is awaited. A colour that is there
        // already passes at once: such a check does not show that no later change is on its way.
        const bool isThere = eventually([&] {
            const auto image = picture();
            // Blocks count from the lower left, pixels from the upper left. If 140 blocks were
            // 1400 pixels wide and the image 875 high, the place {40, 45} would be the pixel x =
            // 400, y = 875 - 1 - 450 = 424.
            const auto scale = image.width() / stage().unitSize().width();
            seen = image.pixelColor(int(place.x() * scale), image.height() - 1 - int(place.y() * scale));
            return controls::IsAbout(glColor::from(color), 30).Matches(seen);
        });
        return testing::AssertionResult(isThere) << seen.name().toStdString();
    }
    // Imitates a drag from a file manager. The result says whether the target accepted the drag,
    // not whether the file could be read. The events only point to the data, which therefore lives
    // until both are handled.
    bool drop(QWidget& target, const QStringList& paths, Qt::DropActions actions = Qt::CopyAction)
    {
        QMimeData data;
        QList<QUrl> urls;
        for (const auto& path : paths)
            urls << QUrl::fromLocalFile(path);
        data.setUrls(urls);
        QDragEnterEvent enter({5, 5}, actions, &data, Qt::LeftButton, {});
        QDropEvent drop({5, 5}, actions, &data, Qt::LeftButton, {});
        QCoreApplication::sendEvent(&target, &enter);
        if (enter.isAccepted())
            QCoreApplication::sendEvent(&target, &drop);
        settle();
        return enter.isAccepted();
    }
    QString write(const QString& name, const QByteArray& data)
    {
        m_folder.write(name.toStdString(), data.toStdString());
        // The file lasts as long as the fixture, whose folder holds it.
        return QString::fromStdString(m_folder.path()) + '/' + name;
    }
    // How many alerts the action has shown.
    static int alertsOf(const std::function<void()>& action)
    {
        // An alert blocks the action in an event loop of its own. The timer fires inside that
        // loop, counts the box and accepts it, so that the action can go on. Another kind of modal
        // dialog would get no answer, and the action would not return.
        int count = 0;
        QTimer answer;
        QObject::connect(&answer, &QTimer::timeout, [&] {
            if (auto* box = qobject_cast<QMessageBox*>(QApplication::activeModalWidget()))
                ++count, box->accept();
        });
        answer.start(5);
        action();
        return count;
    }

    // The colour of the stage where nothing covers it, also beside a picture that does not fill
    // its control.
    const QColor dark {0x10, 0x14, 0x1A};
    // A second patch, to see whether a change stays on the one where it was made.
    std::shared_ptr<WsPatch> other = addPatch("Organ");
    std::unique_ptr<QWidget> pane;

private:
    TemporaryFolder m_folder;
    std::shared_ptr<WsPluginController> m_inspected;
};

TEST(TextEditor, addsLinesInTheSameStyle)
{
    // The size and the colour differ from those of a plain text, so a line that fell back to the
    // default style would break the single expected run into several.
    QFont font = TextAttributes().font;
    font.setPointSize(30);
    WsMonoFontTextView editor;
    editor.showText({{"Verse", font, Qt::green, TextAlignment::Center}}, {});
    editor.moveCursor(QTextCursor::End);
    QTest::keyClicks(&editor, "\r\rCoda");
    EXPECT_EQ(editor.attributedString(), AttributedString({{"Verse\n\nCoda", font, Qt::green, TextAlignment::Center}}));
}

bool g_failsToEncode = false;  // as without enough memory

}  // namespace

// Takes the place of the library's function.
extern "C" int opj_encode(void* codec, void* stream)
{
    // RTLD_NEXT finds the definition after this one in the order of loading, which is the
    // library's own. This works because the function has C linkage, is outside the unnamed
    // namespace and the library is linked dynamically. The lookup happens once.
    static const auto encode = reinterpret_cast<int (*)(void*, void*)>(dlsym(RTLD_NEXT, "opj_encode"));
    // OpenJPEG reports failure with 0.
    return g_failsToEncode ? 0 : encode(codec, stream);
}

TEST(LayoutPreview, isEncodedAgainAfterAFailure)
{
    const auto image = flag(Qt::yellow);
    g_failsToEncode = true;
    EXPECT_TRUE(encodeLayoutPreview(image).isEmpty());
    // The same picture is encoded again: the empty result from before must not be kept for it.
    g_failsToEncode = false;
    EXPECT_FALSE(encodeLayoutPreview(image).isEmpty());
}

TEST(DecodePicture, readsEveryAllowedFormatAndRefusesDamagedFiles)
{
    const auto image = flag(Qt::red);
    for (const auto& file : {fileOf(image), fileOf(image, "tiff"), fileOf(image, "bmp"), fileOf(image, "jpg"),
             encodeLayoutPreview(image)}) {
        const auto decoded = decodePicture(file);
        ASSERT_EQ(decoded.size(), image.size()) << file.left(8).toHex().data();
        // The tolerance allows for JPEG, which does not keep colours exactly. Row 5 lies in the
        // upper half of the 40 rows and row 35 in the lower.
        EXPECT_THAT(decoded.pixelColor(40, 5), controls::IsAbout({1, 0, 0}, 30));
        EXPECT_THAT(decoded.pixelColor(40, 35), controls::IsAbout({0, 0, 1}, 30));
        // The first 30 bytes still show the format but hold no whole picture. An incomplete file
        // must give a null image, not a partly filled one.
        EXPECT_TRUE(decodePicture(file.left(30)).isNull());
    }
    // Qt may have plug-ins for any others, and one for SVG opens the files that it names.
    EXPECT_TRUE(decodePicture(fileOf(image, "ppm")).isNull());
}

// A JPEG 2000 picture of one kilobyte has 8190 × 8190 equal pixels with four channels.
TEST(DecodePicture, takesNoMoreMemoryThanAllowedForAHugePicture)
{
    const auto file = qUncompress(QByteArray::fromBase64(
        "AAAEGXjaY2Bg4MkKUFDg5WrnYmBgEEkrqSzIKjBSALIZoLQukM4A0mKZGSlFDAzy/8CYhZ0dpIaBPzk/p4gRzBRgYGA+A1Sc/N//"
        "fyCDEUgIqhgO0Pgs7IyMcPQ/iIEHKMbIwMrCwsD4P4ZB2MHBwyMAGf1PYVBlYHQuSk0sSU1RSKpU8C9IzfMKcHVXKEstKs7Mz1Mw"
        "0jPVM/g/gQHkGQZmJ6A5k7//YK1nWA8mHoj+YdrfEP6B67+DNlDggDaSaIBgQMj6//UvOxPqBydr1B+j/qAFqwEL+H8TAONo1Fk="));
    // OpenJPEG holds each sample in 4 bytes, so the whole picture would need 8190 × 8190 × 4 × 4
    // bytes, about 1 GB. A growth below 300 MB means that it was reduced while decoding and not
    // afterwards.
    const auto before = largestMegabytes();
    EXPECT_EQ(decodePicture(file, 1000).size(), QSize(1000, 1000));
    EXPECT_LT(largestMegabytes(), before + 300);
}

// A decoder goes over the whole picture for each scan, so that a few kilobytes of empty ones take minutes.
TEST(DecodePicture, refusesAPictureOfThousandsOfScans)
{
    const auto start = qUncompress(QByteArray::fromBase64(
        "AAAISnja+3/j/wMGAS83TzcGRkYGBkYgZPh/m8EZyKMM/D/EwM3B/IL5BSOjIMP/IwwiIJNRAUhUAF30wf9bDByMGGpHwSgYBaNg"
        "FIyCUTBIQD20rma0B2IAjI0UKw=="));
    const auto scan = QByteArray::fromHex("ffda0008010100013f100001");
    // Closes the file with the marker for the end of a JPEG. Each scan has 12 bytes, so 2000 of
    // them add just 24 kB and the size of the file gives no hint. The limit has to lie between 10
    // and 2000.
    const auto withScans = [&](int count) { return start + scan.repeated(count) + QByteArray::fromHex("FFD9"); };
    EXPECT_EQ(decodePicture(withScans(10)).size(), QSize(1000, 1000));
    EXPECT_TRUE(decodePicture(withScans(2000)).isNull());
}

// Each can be unpacked to some ten megabytes.
TEST(DecodePicture, refusesAPictureOfManyPackedTexts)
{
    auto image = flag(Qt::red);
    // The image keeps its texts between the calls, but the same keys are set again, so the second
    // call writes 100 texts and not 104.
    const auto isRead = [&](int texts) {
        for (int i = 0; i < texts; ++i)
            image.setText("Text " + QString::number(i), QString(1000, 'a'));
        return !decodePicture(fileOf(image)).isNull();
    };
    EXPECT_TRUE(isRead(4)) << "as some programs write them";
    EXPECT_FALSE(isRead(100));
}

// It has no data, but promises two million parts. The decoder would take gigabytes for them.
TEST(DecodePicture, refusesAPictureOfMillionsOfParts)
{
    const auto file = QByteArray::fromHex(
        "0000000c6a5020200d0a870a00000014667479706a703220000000006a7032200000002d6a70326800000016696864720000"
        "09c4000009c40001070700000000000f636f6c72010000000000110000006e6a703263ff4fff5100290000000009c4000009"
        "c40000000000000000000009c4000009c400000000000000000001070101ff52001201000001000504040001111111111111"
        "ff5c00134040404040404040404040404040404040ff90000a00000000000e0001ff93ffd9");
    const auto before = largestMegabytes();
    EXPECT_TRUE(decodePicture(file).isNull());
    EXPECT_LT(largestMegabytes(), before + 300);
}

// The threads use static objects, such as those of Qt's picture formats, which are destroyed after the application.
TEST(DecodePicture, hasEndedWhenTheApplicationIsGone)
{
    // This style starts the test program anew for the child. A plain fork would copy a process
    // whose other threads are gone, while locks they held stay locked.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto quit = [] {
        static std::atomic<bool> hasEnded = false;
        // Static, so that the task can set it without a capture and it outlives the application
        // object.
        picturePool().start([] {
            std::this_thread::sleep_for(std::chrono::milliseconds(500));
            hasEnded = true;
        });
        // Destroys the application while the task still sleeps. The flag is set in time only if
        // the destruction waits for the pool.
        qApp->~QApplication();
        // Leaves without the usual cleanup, which would meet an application that is already
        // destroyed.
        _exit(hasEnded ? EXIT_SUCCESS : EXIT_FAILURE);
    };
    EXPECT_EXIT(quit(), testing::ExitedWithCode(EXIT_SUCCESS), "");
}

// A stage can have any number of large ones.
TEST(DecodePicture, fewAreDecodedAtOnceHoweverManyCoresThereAre)
{
    std::atomic<int> running = 0, most = 0;
    for (int i = 0; i < 20; ++i) {
        picturePool().start([&] {
            const int now = ++running;
            // Raises the maximum without a lock. If another thread was faster, the exchange fails
            // and loads its value into before. With most at 2 and now at 3, a thread that stores 4
            // meanwhile makes before 4, and the loop ends without lowering it.
            for (int before = most; before < now && !most.compare_exchange_weak(before, now);) {}
            // Long enough for the tasks to overlap. Without it each could end before the next
            // begins, and the maximum would say nothing.
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
            --running;
        });
    }
    // The tasks refer to the local counters, so they must have ended before the function returns.
    picturePool().waitForDone();
    EXPECT_LE(most, 4);
}

TEST(DecodePicture, scalesDownWhatNoStageShowsWhole)
{
    QImage large(9000, 4000, QImage::Format_ARGB32);
    large.fill(QColor(255, 0, 0, 128));
    const auto png = fileOf(large);
    const auto shown = WsGLTexture::cgImageDataFromSourceData(png, true);
    // The longer side is limited to 4096, and the other follows: 4000 × 4096 / 9000 = 1820.4, so
    // 1820.
    EXPECT_EQ(shown.size(), QSize(4096, 1820));
    EXPECT_EQ(shown.pixelColor(2000, 900).alpha(), 128);
    EXPECT_EQ(decodePicture(fileOf(large, "jpg"), 90).size(), QSize(90, 40));
    EXPECT_EQ(decodePicture(fileOf(flag(Qt::red), "bmp"), 20).size(), QSize(20, 10));
    QImage withPalette(40, 40, QImage::Format_Indexed8);
    // The transparency is in the colour table here and not in the pixels, so it is lost if the
    // picture is converted to a format without alpha before scaling.
    withPalette.setColorTable({qRgba(255, 0, 0, 128)});
    withPalette.fill(0);
    EXPECT_EQ(decodePicture(fileOf(withPalette), 10).pixelColor(5, 5).alpha(), 128);
    // The size is an upper limit: an 80 × 40 picture is not enlarged to reach it.
    EXPECT_EQ(decodePicture(fileOf(flag(Qt::red)), 20'000).size(), flag(Qt::red).size());
}

TEST(DecodePicture, readsALargePhotoWith16BitsPerColor)
{
    // Unpacked whole, it takes 6000 × 3000 × 8 bytes = 144 MB, as each pixel has four channels of
    // 16 bits.
    QImage photo(6000, 3000, QImage::Format_RGBX64);
    photo.fill(Qt::red);
    const auto shown = decodePicture(fileOf(photo), 600);
    EXPECT_EQ(shown.size(), QSize(600, 300));
    EXPECT_EQ(shown.pixelColor(300, 100), QColor(Qt::red));
}

TEST(DecodePicture, keepsTheColorsOfAPaletteWhenItScalesDown)
{
    for (const auto format : {QImage::Format_Mono, QImage::Format_Indexed8}) {
        QImage picture(400, 200, format);
        picture.setColorTable({qRgb(0, 0, 255), qRgb(255, 0, 0)});
        // All pixels have index 0, which is blue in this table. Scaling that loses the table, or
        // takes indexes for brightness, gives another colour.
        picture.fill(0);
        for (const char* type : {"png", "bmp"})
            EXPECT_EQ(decodePicture(fileOf(picture, type), 90).pixelColor(45, 20), QColor(Qt::blue)) << type << format;
    }
}

// A concert can bring plates with it.
TEST_F(Decorations, aPlateWaitsForNoPipe)
{
    const TemporaryFolder plate;
    // Opening a pipe for reading waits for a writer, and there is none. Code that opens the files
    // without looking at their type would therefore hang here instead of failing.
    for (const auto* name : {"Description", "w256x256.png"})
        ASSERT_EQ(mkfifo((plate.path() / name).c_str(), 0600), 0);
    const auto path = QString::fromStdString(plate.path());
    EXPECT_TRUE(WsGLTextureChain::textureChainForPath(path)->textureName().isEmpty());
    EXPECT_TRUE(WsGLLoadPNGPixelData(path + "/w256x256.png", WsGLAlpha::Straight).isNull());
}

TEST_F(Decorations, aPlateShowsNoPictureFromElsewhere)
{
    const TemporaryFolder folder;
    ASSERT_TRUE(flag(Qt::red).save(QString::fromStdString(folder.path() / "Scan.png")));
    // The link has a name of the kind that a plate uses. Its target is a good picture, as the
    // first check shows, so the refusal can only come from the link.
    create_symlink(folder.path() / "Scan.png", folder.path() / "w40x20.png");
    const auto isShown = [&](const char* name) {
        return !WsGLLoadPNGPixelData(QString::fromStdString(folder.path() / name), WsGLAlpha::Straight).isNull();
    };
    EXPECT_TRUE(isShown("Scan.png"));
    EXPECT_FALSE(isShown("w40x20.png"));
}

TEST_F(Decorations, aDroppedPictureShowsOnItsPatchOnlyAndABadFileChangesNothing)
{
    const auto control = addControl<WsPImagePlugin>({20, 20, 40, 40});
    auto& well = inspect<WsImageView>(*control);
    const auto path = write("flag.PNG", fileOf(flag(Qt::red)));
    // Two files at once, a drag that would move the file, and a file that is no picture by its
    // suffix are refused on entering. The capital suffix of the good file must not matter.
    EXPECT_FALSE(drop(well, {path, path}));
    EXPECT_FALSE(drop(well, {path}, Qt::MoveAction));
    EXPECT_FALSE(drop(well, {write("flag.txt", "")}));
    ASSERT_TRUE(drop(well, {path}));
    EXPECT_EQ(undo.undoActionName(), "Set Image");
    // The control covers 20 to 60 both ways. A picture twice as wide as high becomes 40 × 20 in
    // it, from 30 to 50 in height: 45 is in its red half, 35 in the blue one and 55 above it.
    EXPECT_TRUE(shows({40, 45}, Qt::red));
    EXPECT_TRUE(shows({40, 35}, Qt::blue));
    EXPECT_TRUE(shows({40, 55}, dark)) << "it keeps its proportions";

    // Neither the two files that cannot be read nor the same picture once more may add a step of
    // undo. Both bad names end in .png, so they pass the drag and fail only on reading, each with
    // an alert.
    const auto state = undo.state();
    EXPECT_EQ(alertsOf([&] { drop(well, {write("broken.png", "no picture")}), drop(well, {path + ".gone.png"}); }), 2);
    drop(well, {path});
    EXPECT_EQ(undo.state(), state);

    goTo(other);
    EXPECT_TRUE(shows({40, 45}, dark));
    goTo(patch);
    EXPECT_TRUE(shows({40, 45}, Qt::red));
    QTest::keyClick(&well, Qt::Key_Delete);
    EXPECT_EQ(undo.undoActionName(), "Remove Image");
    EXPECT_TRUE(shows({40, 45}, dark));
    undo.undo();
    EXPECT_TRUE(shows({40, 45}, Qt::red));
}

TEST_F(Decorations, aPictureIsOnlyForThePatchForWhichItsDialogWasOpened)
{
    const auto control = addControl<WsPImagePlugin>({20, 20, 40, 40});
    inspect<WsImageView>(*control);
    const auto path = write("flag.png", fileOf(flag(Qt::red)));
    const auto choose = [&](const std::function<void()>& meanwhile) {
        // The click below returns only when the dialog has closed, so the answer has to be queued
        // first. It then runs in the dialog's own event loop.
        QTimer::singleShot(0, pane.get(), [&] {
            auto* dialog = qobject_cast<QFileDialog*>(QApplication::activeModalWidget());
            ASSERT_TRUE(dialog);
            meanwhile();
            dialog->findChild<QLineEdit*>("fileNameEdit")->setText(path);
            // QFileDialog declares accept() as protected, but it can be called through the base
            // class.
            static_cast<QDialog*>(dialog)->accept();
        });
        pane->findChild<QPushButton*>()->click();
    };
    // The dialog belongs to the first patch but is accepted on the other. The file must then go to
    // neither, which the last check confirms for the first patch after the second choice has
    // worked on the other.
    choose([&] { goTo(other); });
    EXPECT_TRUE(control->imageData().isEmpty());
    choose([] {});
    EXPECT_FALSE(control->imageData().isEmpty());
    goTo(patch);
    EXPECT_TRUE(control->imageData().isEmpty());
}

TEST_F(Decorations, anInheritedPictureIsStretchedAsItsOwnerSays)
{
    const auto control = addControl<WsPImagePlugin>({20, 20, 40, 40});
    goTo(document.concert());
    control->setImageData(fileOf(flag(Qt::green)));
    control->setStretchToFit(true);
    goTo(patch);
    // Set to true and back, so that the patch really stores a value of its own. It has no picture
    // itself, so the owner's stretching counts: the green half reaches from 40 to 60. With its
    // proportions kept, the picture would end at 50 and the place at 55 would be dark.
    control->setStretchToFit(true);
    control->setStretchToFit(false);
    EXPECT_TRUE(shows({40, 55}, Qt::green));
}

// Moving the patch changes what it inherits without selecting it again, so the stage has to notice
// the new parent by itself, both on the way into the set and out of it.
TEST_F(Decorations, aPatchShowsThePictureOfTheSetThatItIsMovedTo)
{
    const auto control = addControl<WsPImagePlugin>({20, 20, 40, 40});
    const auto set = make<WsSet>(&document);
    document.concert()->addSet(set);
    goTo(set);
    control->setImageData(fileOf(flag(Qt::red)));
    goTo(patch);
    EXPECT_TRUE(shows({40, 45}, dark));
    document.concert()->moveChildToFolderAtIndex(patch, *set, 0);
    EXPECT_TRUE(shows({40, 45}, Qt::red));
    set->moveChildToFolderAtIndex(patch, *document.concert(), 0);
    EXPECT_TRUE(shows({40, 45}, dark));
}

TEST_F(Decorations, whatLiesOnAPictureShowsAlsoWhenItCameFirstOrTheConcertIsOpenedAgain)
{
    setMode(WsWindowMode::Layout);
    const auto addPicture = [&](const QRectF& place, Qt::GlobalColor color) {
        const auto picture = addControl<WsPImagePlugin>(place);
        // Square like the places where it is used, so that it fills them without stretching.
        QImage plain(20, 20, QImage::Format_RGB32);
        plain.fill(color);
        picture->setImageData(fileOf(plain));
        return picture;
    };
    const auto text = addControl<WsPTextPlugin>({22, 22, 20, 10});
    text->setText(AttributedString::styled("Verse", textDefaults::attributes()));
    text->setBackgroundColor(Qt::darkBlue);
    const auto selector = addControl<WsPSSPlugin>({62, 22, 14, 12});
    addPicture({62, 40, 10, 10}, Qt::green);
    // Added last although it covers the others, which must still appear in front of it.
    const auto large = addPicture({20, 20, 60, 60}, Qt::red);
    const auto checkAll = [&] {
        EXPECT_TRUE(shows({30, 60}, Qt::red));
        EXPECT_TRUE(shows({67, 45}, Qt::green));
        EXPECT_TRUE(shows({40, 24}, Qt::darkBlue));
        // The place is inside the selector's 62 to 76 by 22 to 34, over the red picture. Dark
        // means that the selector covers what lies behind it.
        EXPECT_TRUE(shows({75, 23}, dark)) << "the selector's ground";
    };
    checkAll();
    endAction();
    stage().removeViewItems({large});
    endAction();
    // Undo puts the large picture back as the newest item, so the order has to be found again and
    // not just kept from the first time.
    undo.undo();
    checkAll();
    ASSERT_TRUE(manager.loadData(manager.saveData()));
    document.corvinaEngine()->setCurrentNode(manager.proxyEngineNode());
    settle();
    checkAll();
}

TEST_F(Decorations, aPlateKeepsItsBordersAndCarriesItsControls)
{
    setMode(WsWindowMode::Layout);
    const auto plate = addControl<WsPBackgroundPlugin>({10, 10, 40, 40});
    plate->setImageResourceName("PanelBackgroundColor02");
    const auto corner = [&] {
        // The stage's own calculation is held off while the vertices are read, so they all belong
        // to the size that was just set.
        stage().pauseCalculate();
        stage().calculate();
        const auto quad = plate->bgItem().image.vertArray.quads[0];
        stage().unpauseCalculate();
        return QSizeF(quad[1].x - quad[3].x, quad[1].y - quad[3].y) / 0.005;
    };
    for (const QSizeF& size : {QSizeF(90, 8), QSizeF(40, 40)}) {
        plate->setUnitSize(size);
        // The corner measures 0.4 for a plate of 90 × 8 as for one of 40 × 40. If the picture were
        // simply stretched, its corners would grow with the plate and lose their proportions.
        EXPECT_NEAR(corner().width(), 0.4, 1e-3);
        EXPECT_NEAR(corner().height(), 0.4, 1e-3);
    }

    const auto knob = addControl<RecordingControl>({20, 20, 5, 2});
    // The knob lies within the plate's area but counts as held only after the regrouping and the
    // tasks that follow it.
    stage().regroupBackgroundObjects();
    mainThread.run();
    ASSERT_EQ(plate->holdsPluginCount(), 1);
    EXPECT_EQ(plate->minSize(), QSizeF(4, 4));
    endAction();
    plate->controller()->setValueForKey(true, "constrainInnerObjects");
    EXPECT_EQ(undo.undoActionName(), "Constrained Resize");
    // The inner control now shrinks in proportion with the plate of 40 × 40. The knob of 5 × 2
    // gets down to one block at 40 / 5 = 8 in width and 40 / 2 = 20 in height.
    EXPECT_EQ(plate->minSize(), QSizeF(8, 20));
    stage().setKeyPluginElement(plate);
    stage().moveSelectedObject({3, 1});
    // Only the plate was moved, by {3, 1}, and it took the knob from {20, 20} along.
    EXPECT_EQ(knob->renderLocation(), QPointF(23, 21));

    ASSERT_TRUE(manager.loadData(manager.saveData()));
    const auto read = std::dynamic_pointer_cast<WsPBackgroundPlugin>(stage().pluginForIdentity(plate->identity()));
    ASSERT_TRUE(read);
    EXPECT_TRUE(read->constrainedResize());
    EXPECT_EQ(read->holdsPluginCount(), 1);
}

TEST_F(Decorations, platesOfEveryKindShowOnThePanelAndOnAShelf)
{
    setMode(WsWindowMode::Layout);
    const auto shelf = stage().shelfManager()->createShelfAtRowWithRotation(30, 0.7F);
    const QStringList names {"PanelBackgroundMedium", "PanelBackgroundColor03"};
    for (int i = 0; i < 2; ++i) {
        addControl<WsPBackgroundPlugin>({10. + 70 * i, 50, 50, 20})->setImageResourceName(names[i]);
        // addControl() would put the plate on the backing shelf, so this one is made for the new
        // shelf by hand.
        const auto lying = WsPluginFactory::pluginWithRectInShelfStandardWorkspace<WsPBackgroundPlugin>(
            {10. + 70 * i, 1, 50, 30}, shelf, stage());
        stage().addViewItems({lying});
        lying->setImageResourceName(names[i]);
    }
    setMode(WsWindowMode::Perform);
    const auto image = picture();
    controls::keep(image, "plates");
    const auto brightness = [&](double x, double y) {
        return image.pixelColor(int(x / 140 * image.width()), int((1 - y / 87.5) * image.height())).value();
    };
    // The plates reach from 10 to 60 and from 80 to 130, so 35 and 105 are their centres and 70 is
    // the gap between them. Comparing within one row keeps the light of the stage out of the
    // result.
    for (const double y : {60, 22})
        for (const double x : {35, 105})
            EXPECT_GT(brightness(x, y), brightness(70, y) + 8) << x << ", " << y;
}

TEST_F(Decorations, aPatchWithItsOwnPlateInheritsNeitherBrightnessNorPicture)
{
    setMode(WsWindowMode::Layout);
    const auto plate = addControl<WsPBackgroundPlugin>({10, 10, 40, 40});
    const auto brightness = [&] {
        stage().pauseCalculate();
        stage().calculate();
        // The value -1 stands for a plate that shows a picture, so a picture inherited by mistake
        // fails the same comparison as a wrong brightness.
        const float value = plate->bgItem().isImage ? -1 : plate->bgItem().panel.brightness;
        stage().unpauseCalculate();
        return value;
    };
    plate->setImageResourceName("PanelBackgroundMedium.rbx");
    setMode(WsWindowMode::Edit);
    EXPECT_EQ(brightness(), 1.75F);
    // From here the patch has a plate of its own. It begins with the dark one at brightness 1, not
    // with the 1.75 of the layout's.
    plate->setShowCustomImage(true);
    EXPECT_EQ(plate->image(), QVariant("PanelBackgroundDark"));
    EXPECT_EQ(brightness(), 1);

    setMode(WsWindowMode::Layout);
    // The layout changes to a picture while the patch has its own plate. The patch must not notice
    // until it gives that plate up, and then shows the picture at once.
    plate->controller()->setValueForKey(fileOf(flag(Qt::red)), "imageData");
    setMode(WsWindowMode::Edit);
    EXPECT_EQ(brightness(), 1);
    plate->setShowCustomImage(false);
    EXPECT_TRUE(shows({30, 35}, Qt::red));
}

TEST_F(Decorations, thePlatesInspectorSwitchesBetweenPlateAndPictureAndLosesNeither)
{
    const auto plate = addControl<WsPBackgroundPlugin>({10, 10, 40, 40});
    auto& well = inspect<WsImageView>(*plate);
    auto& inspector = static_cast<WsPBackgroundController&>(*plate->controller());
    EXPECT_FALSE(inspector.isIconPickerEnabled());
    EXPECT_FALSE(well.isEnabled());
    inspector.setShowCustomImage(true);
    inspector.setImageResourceName("PanelBackgroundColor03");
    EXPECT_TRUE(inspector.isIconPickerEnabled());
    EXPECT_TRUE(eventually([&] { return well.isEnabled(); }));
    controls::keep(pane->grab().toImage(), "plate inspector");

    const auto file = fileOf(flag(Qt::red));
    endAction();
    inspector.takeImageAtPath(write("flag.png", file));
    EXPECT_EQ(undo.undoActionName(), "Set Image");
    EXPECT_EQ(alertsOf([&] { inspector.takeImageAtPath("/nowhere.png"); }), 1);
    EXPECT_TRUE(shows({30, 35}, Qt::red));
    // Switching only chooses what is shown. The name of the plate and the data of the picture are
    // both kept, so that each comes back unchanged.
    inspector.setShowImageInsteadOfPanel(false);
    EXPECT_EQ(plate->imageResourceName(), "PanelBackgroundColor03");
    inspector.setShowImageInsteadOfPanel(true);
    EXPECT_EQ(plate->imageData(), file);
    endAction();
    // Without a picture there is nothing to show in place of the plate, so removing it also
    // switches back to the plate.
    inspector.setImageData({});
    EXPECT_EQ(undo.undoActionName(), "Remove Image");
    EXPECT_FALSE(plate->showImageInsteadOfPanel());
    EXPECT_EQ(plate->image(), QVariant("PanelBackgroundColor03")) << "also if the layout has a picture";
}

TEST_F(Decorations, thePackageOfAPlateIsChosenLikeAFile)
{
    const auto plate = addControl<WsPBackgroundPlugin>({10, 10, 40, 40});
    plate->setShowCustomImage(true);
    inspect<WsImageView>(*plate);
    const TemporaryFolder folder;
    const auto name = QString::fromStdString(folder.path() / "Mine");
    // The package is a folder. An ordinary file dialog would enter it on accept instead of
    // choosing it.
    ASSERT_TRUE(QDir().mkdir(name + ".rbx"));
    QTimer::singleShot(0, pane.get(), [&] {
        auto* dialog = qobject_cast<QFileDialog*>(QApplication::activeModalWidget());
        ASSERT_TRUE(dialog);
        dialog->findChild<QLineEdit*>("fileNameEdit")->setText(name + ".rbx");
        static_cast<QDialog*>(dialog)->accept();
        // If the dialog has entered the folder, it is still open. Closing it lets the click
        // return, so the test fails at the last check instead of hanging.
        if (dialog->isVisible())
            dialog->reject();
    });
    pane->findChild<QPushButton*>()->click();
    // The suffix is not part of the stored name.
    EXPECT_EQ(plate->imageResourceName(), name);
}

TEST(PlateCatalog, furtherPlatesBeginOnANewRow)
{
    const PlateCatalog shipped;
    ASSERT_EQ(shipped.names().size(), 9);
    // The ninth entry, at index 8, has no icon.
    for (int index = 0; index < 9; ++index)
        EXPECT_EQ(bool(shipped.iconAtIndex(index)), index < 8) << index;

    const TemporaryFolder folder;
    const QDir plates(QString::fromStdString(folder.path()));
    for (int index = 0; index < 8; ++index)
        plates.mkdir(shipped.names()[index] + ".rbx"), plates.mkdir(QString("Mine%1.rbx").arg(index));
    const PlateCatalog catalog(plates.path());
    EXPECT_EQ(catalog.columns(), 4);
    // The eight plates fill two rows of four. The ninth entry is empty, and three more fill its
    // row up to index 11, so the first further plate stands at 12, the start of the next row.
    EXPECT_EQ(catalog.names().mid(7, 6), QStringList({"PanelBackgroundColor06", "", "", "", "", "Mine0"}));
}

TEST_F(Decorations, aBurstOfTypingIsOneStepOfUndoAndAnythingElseEndsIt)
{
    const auto control = addControl<WsPTextPlugin>({20, 20, 60, 20});
    auto& view = inspect<WsMonoFontTextView>(*control);
    view.setFocus();
    const auto type = [&](const QString& letters) {
        // Ends the action after each letter, as when each comes with an event of its own. The
        // letters must nevertheless join into one step.
        for (const auto letter : letters)
            QTest::keyClicks(&view, letter), endAction();
    };
    const auto afterUndo = [&] {
        // The shortcut reaches the text field only in an active window. The field and the control
        // are compared after each undo, since either could lag behind the other.
        pane->activateWindow();
        EXPECT_TRUE(becomesActive(*pane));
        QTest::keySequence(&view, QKeySequence::Undo);
        settle();
        EXPECT_EQ(view.toPlainText(), control->text().string());
        return control->text().string().toStdString();
    };
    type("abc");
    EXPECT_EQ(undo.undoActionName(), "Set Text");
    patch->setName("Another edit");
    endAction();
    type("de");
    // Leaving the field ends the burst, so "fg" is a step apart from "de" although nothing was
    // edited in between.
    view.clearFocus();
    view.setFocus();
    type("fg");
    // Marks the document as saved. If "h" joined the earlier step, the document would still count
    // as unchanged.
    document.updateChangeCount(WsDocument::ChangeKind::Cleared);
    type("h");
    EXPECT_TRUE(document.isDocumentEdited()) << "typing on after a save";

    EXPECT_EQ(afterUndo(), "abcdefg");
    EXPECT_EQ(afterUndo(), "abcde");
    type("xy");
    // The steps are "abc", the patch's name, "de" and now "xy". They are undone from the last:
    // first "xy", then "de". The third undo changes only the name and so leaves "abc", and the
    // fourth empties the text.
    EXPECT_EQ(afterUndo(), "abcde");
    EXPECT_EQ(afterUndo(), "abc");
    EXPECT_EQ(afterUndo(), "abc");
    EXPECT_EQ(afterUndo(), "");
    undo.redo();
    EXPECT_EQ(control->text().string(), "abc");
}

TEST_F(Decorations, aPastedTextLooksLikeATypedOne)
{
    const auto control = addControl<WsPTextPlugin>({20, 20, 100, 30});
    auto& view = inspect<WsMonoFontTextView>(*control);
    static_cast<WsPTextController&>(*control->controller()).setAlignmentSegment(2);
    QTest::keyClicks(&view, "a");
    const auto typed = control->text().begin()->attributes();
    auto data = std::make_unique<QMimeData>();
    data->setHtml("<p style='color: #202020; background: white; font-size: 40pt'>By the<br>harbour</p>");
    data->setText("By the\nharbour");
    // The clipboard takes ownership of the data, hence release().
    QGuiApplication::clipboard()->setMimeData(data.release());
    view.paste();
    QTest::keyClicks(&view, "b");
    EXPECT_EQ(control->text().string(), "aBy the\nharbourb");
    // The typed letter sets the style for the whole text, so the colour and size from the page
    // must not survive in any run, nor in the "b" typed after it.
    for (const auto& run : control->text())
        EXPECT_EQ(run.attributes(), typed) << run.text.toStdString();
    EXPECT_EQ(textDefaults::attributes().color, typed.color);

    const auto pasteOverAll = [&](const std::function<void(QMimeData&)>& fill) {
        auto copied = std::make_unique<QMimeData>();
        fill(*copied);
        QGuiApplication::clipboard()->setMimeData(copied.release());
        view.selectAll();
        view.paste();
        return view.toPlainText();
    };
    EXPECT_EQ(pasteOverAll([](auto& copied) { copied.setHtml("<b>Refrain</b>"); }), "Refrain");
    // A picture, or a page with nothing but one, has no text to paste. Although all is selected,
    // the old text must then stay instead of being replaced by nothing.
    EXPECT_EQ(pasteOverAll([](auto& copied) { copied.setImageData(QImage(4, 4, QImage::Format_RGB32)); }), "Refrain");
    EXPECT_EQ(pasteOverAll([](auto& copied) { copied.setHtml("<img src='harbour.png'>"); }), "Refrain");
}

// Qt's text fields hang when they get too high.
TEST_F(Decorations, anEndlessTextFromAWebPageOrAStrangersPatchIsCut)
{
    const auto control = addControl<WsPTextPlugin>({20, 20, 100, 30});
    auto& view = inspect<WsMonoFontTextView>(*control);
    const QString lines(10'000'000, '\n');
    QGuiApplication::clipboard()->setText(lines);
    view.paste();
    EXPECT_LT(control->text().string().size(), 200'000);

    auto large = textDefaults::attributes();
    large.font.setPointSize(1000);
    AttributedString text;
    // Two colours keep the runs apart, so the limit has to hold for the text as a whole: of 2 ×
    // 20,000 lines only 2000 are left, not 2000 of each run.
    for (const auto& color : {Qt::red, Qt::green})
        text.append(lines.first(20'000), {large.font, color});
    const auto stored = KeyedArchiver::archivedData(QVariant::fromValue(text));
    // Goes through the archive because a text in a concert file arrives that way and not through
    // the field, where pasting has a limit of its own.
    control->setText(KeyedUnarchiver::unarchivedObject(stored).value<AttributedString>());
    // Leaving the patch and coming back makes the field load the stored text.
    goTo(other);
    goTo(patch);
    EXPECT_EQ(view.toPlainText().size(), 2000);
    large.font.setPointSize(10'000);
    EXPECT_LT(TextAttributes::fontFromString(large.font.toString()).pointSize(), 100);
}

// As when several texts are selected.
TEST_F(Decorations, aStyleThatIsChosenWithoutTheTextFieldLeavesTheOthers)
{
    const auto control = addControl<WsPTextPlugin>({20, 20, 100, 30});
    auto small = textDefaults::attributes(), large = small;
    small.color = Qt::red;
    large.color = Qt::green;
    large.font.setPointSize(40);
    auto text = AttributedString::styled("Harbour", small);
    text.append("Lights", large);
    control->setText(text);
    static_cast<WsPTextController&>(*control->controller()).setAlignmentSegment(2);
    // The expected text is the old one with nothing but the alignment changed, so both runs must
    // keep their colour and size.
    for (auto& run : text)
        run.alignment = control->text().front().alignment;
    EXPECT_EQ(control->text(), text);
    // Guards the check above, which would prove nothing if the chosen alignment were the one that
    // the text already had.
    EXPECT_NE(control->text().front().alignment, small.alignment);
    static_cast<WsPTextController&>(*control->controller()).setTextColor(Qt::yellow);
    // Both runs are yellow now, but must stay apart because their sizes differ.
    EXPECT_EQ(control->text().size(), 2);
    EXPECT_EQ(control->text().back().font, large.font);
}

TEST_F(Decorations, aFontIsOnlyForThePatchForWhichItsDialogWasOpened)
{
    const auto control = addControl<WsPTextPlugin>({20, 20, 100, 30});
    for (const auto& node : {other, patch}) {
        goTo(node);
        // Both patches get a text of their own, so that each has a font which the dialog could
        // change. The loop ends on the first patch.
        control->setText(AttributedString::styled("Verse", textDefaults::attributes()));
    }
    inspect<WsMonoFontTextView>(*control);
    const auto usual = control->textAttributes().font;
    auto large = usual;
    large.setPointSize(70);
    auto* button = pane->findChild<QPushButton*>();
    const auto choose = [&](const std::function<void()>& meanwhile) {
        // Unlike the file dialog, this one lets the click return while it is open, so it can be
        // answered directly.
        button->click();
        auto* dialog = qobject_cast<QFontDialog*>(QApplication::activeModalWidget());
        ASSERT_TRUE(dialog);
        meanwhile();
        dialog->setCurrentFont(large);
        dialog->accept();
        settle();
    };
    // Opened for the first patch and accepted on the other: the font must not change on the patch
    // that is now shown. The last line checks the first patch too.
    choose([&] { goTo(other); });
    EXPECT_EQ(control->textAttributes().font, usual);
    choose([] {});
    EXPECT_EQ(control->textAttributes().font.pointSize(), 70);
    goTo(patch);
    EXPECT_EQ(control->textAttributes().font, usual);
}

TEST_F(Decorations, aStyledTextShowsOnItsPatchAndBecomesTheDefault)
{
    const auto control = addControl<WsPTextPlugin>({20, 20, 100, 30});
    auto& view = inspect<WsMonoFontTextView>(*control);
    auto& inspector = static_cast<WsPTextController&>(*control->controller());
    // No text has been entered yet, so the choice applies to the placeholder and must not become
    // the default for new texts.
    inspector.setAlignmentSegment(1);
    EXPECT_EQ(textDefaults::attributes().alignment, TextAlignment::Left) << "not for the placeholder";

    QTest::keyClicks(&view, "Harbour");
    QTest::keyClick(&view, Qt::Key_Return);
    QTest::keyClicks(&view, "Lights");
    auto large = inspector.font();
    large.setPointSize(70);
    inspector.setFont(large);
    inspector.backgroundColorDidChange(Qt::darkBlue);
    endAction();
    inspector.setAlignmentSegment(1);
    EXPECT_EQ(undo.undoActionName(), "Center Align Text");
    // The centre is segment 1 in the inspector but is stored as 2 in the settings.
    EXPECT_EQ(UserSettings::standard().intForKey("Text Object Default Justification"), 2);
    EXPECT_EQ(textDefaults::attributes(), control->textAttributes());
    // Close to the lower left corner, where the centred text does not reach and the background is
    // seen.
    EXPECT_TRUE(shows({23, 23}, Qt::darkBlue));
    EXPECT_EQ(controls::readText(picture()), "Harbour Lights");
    controls::keep(pane->grab().toImage(), "text inspector");
    controls::keep(picture(), "text");

    const auto stored = KeyedArchiver::archivedData(QVariant::fromValue(control->text()));
    EXPECT_TRUE(KeyedUnarchiver::unarchivedObject(stored).value<AttributedString>() == control->text());

    goTo(other);
    // The other patch has no text. It shows the placeholder while the concert is edited, but
    // nothing when it is performed.
    EXPECT_EQ(control->shownText().string(), "Your Text or Lyrics");
    setMode(WsWindowMode::Perform);
    EXPECT_EQ(controls::readText(picture()), "");
}

TEST_F(Decorations, aPatchShowsItsTextOnTheColourThatWasChosenForIt)
{
    const auto control = addControl<WsPTextPlugin>({20, 20, 100, 30});
    goTo(document.concert());
    control->setBackgroundColor(Qt::red);  // without a text, as in the templates
    goTo(patch);
    control->setText(AttributedString::styled("Verse", textDefaults::attributes()));
    control->setBackgroundColor(Qt::darkBlue);
    // The patch has both a text and a colour of its own, which go before the concert's red. The
    // other patch has neither and shows what it inherits.
    EXPECT_TRUE(shows({23, 23}, Qt::darkBlue));
    goTo(other);
    EXPECT_TRUE(shows({23, 23}, Qt::red));
}

TEST_F(Decorations, aNewTextLooksLikeTheOthersAlsoAfterTheConcertWasOpenedAgain)
{
    goTo(patch);
    auto style = textDefaults::attributes();
    style.font.setPointSize(40);
    addControl<WsPTextPlugin>({20, 20, 100, 30})->setText(AttributedString::styled("Verse", style));
    ASSERT_TRUE(manager.loadData(manager.saveData()));
    // Looks the control up again, because loading builds the stage's controls anew from the saved
    // data.
    const auto text = std::dynamic_pointer_cast<WsPTextPlugin>(stage().viewObjects().at(0));
    ASSERT_TRUE(text);
    goTo(other);
    text->reloadAttributeDictionary();
    // The other patch has no text of its own, so the 40 points can only come from the text that
    // was read with the concert.
    EXPECT_EQ(text->text().string(), "");
    EXPECT_EQ(text->textAttributes().font.pointSize(), 40);
}

TEST_F(Decorations, anOlderBackgroundColourIsTakenOver)
{
    const auto control = addControl<WsPTextPlugin>({20, 20, 60, 20});
    control->performanceDict()->setObjectForKey(QColor(Qt::red), "backgroundColor");
    // Reading the attributes moves the colour from its old key to the control's own property and
    // removes the key, so that a later change is not overridden by the old value.
    control->reloadAttributeDictionary();
    EXPECT_EQ(control->backgroundColor(), Qt::red);
    EXPECT_FALSE(control->performanceDict()->objectForKey("backgroundColor").isValid());
}
