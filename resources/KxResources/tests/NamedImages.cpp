/*
 * Tests the pictures against files made on the spot in a temporary folder. Frames and crops are
 * compared with what ImageMagick cuts out of the same file, so its convert command has to be
 * installed. Since a folder is listed when the object is constructed, files must be written before
 * pictures() is called; one test does it the other way round to show that later files are not
 * found.
 */
#include <gtest/gtest.h>

#include <QColorSpace>
#include <QImage>
#include <cstdlib>
#include <string>

#include "platform/base/Log.h"
#include "platform/testing/TemporaryFolder.h"
#include "resources/KxResources/KxResources.h"

namespace {

// A picture in which no two pixels are alike.
QImage gradient(int width, int height)
{
    // Red is the column and green the row, so a frame cut one pixel off would differ. This holds
    // up to 256 pixels each way, where the 8 bits of a channel run out.
    QImage image(width, height, QImage::Format_RGB32);
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            image.setPixel(x, y, qRgb(x, y, x ^ y));
    return image;
}

struct NamedImages : testing::Test {
    void add(const std::string& file, const QImage& image)
    {
        ASSERT_TRUE(image.save(QString::fromStdString(pathOf(file)), "PNG"));
    }
    std::string pathOf(const std::string& file) const { return folder.path() / file; }
    // What ImageMagick cuts out of a file, `area` being written as WIDTHxHEIGHT+X+Y.
    QImage cropped(const std::string& file, const std::string& area) const
    {
        const auto result = pathOf("cropped.png");
        const auto command = "convert " + pathOf(file) + " -crop " + area + " +repage " + result;
        EXPECT_EQ(std::system(command.c_str()), 0);
        // Equality of QImages also depends on the pixel format, so it is converted here; a colour
        // space read from the file is dropped.
        auto image = QImage(QString::fromStdString(result)).convertToFormat(QImage::Format_ARGB32_Premultiplied);
        image.setColorSpace({});
        return image;
    }
    KxResources pictures() const { return KxResources(QString::fromStdString(folder.path())); }

    TemporaryFolder folder;
};

TEST_F(NamedImages, FramesAreCountedFromTheTopAndFromTheLeft)
{
    // 44 lines make four frames of 11, the last at 33, so index 4 below is the first one too many.
    add("Lock.png", gradient(17, 44));
    add("CurlyBracket.png", gradient(8, 8));  // two rows of three, and two lines too many
    add("PAA_Prefs_ToolbarIcons.png", gradient(88, 22));
    auto images = pictures();
    struct {
        const char* name;
        int index;
        const char* area;
    } const cases[] {
        {"Lock", 0, "17x11+0+0"},
        {"Lock", 3, "17x11+0+33"},
        {"CurlyBracket", 0, "8x3+0+2"},
        {"CurlyBracket", 1, "8x3+0+5"},
        {"PAA_Prefs_ToolbarIcons", 0, "22x22+0+0"},
        {"PAA_Prefs_ToolbarIcons", 3, "22x22+66+0"},
    };
    for (const auto& [name, index, area] : cases) {
        const auto frame = images.image(name, index);
        EXPECT_EQ(frame.image(), cropped(name + std::string(".png"), area)) << name << " " << index;
        EXPECT_EQ(images.image(name, index), frame) << name << " " << index;
    }
    EXPECT_FALSE(images.image("Lock", 4));
    EXPECT_FALSE(images.image("Lock", -1));
}

TEST_F(NamedImages, StripsNeedAnIndexAndOthersHaveNone)
{
    add("Lock.png", gradient(17, 44));
    add("Icon_Set.png", gradient(18, 16));
    auto images = pictures();
    EXPECT_TRUE(images.image("Icon_Set"));
    EXPECT_EQ(images.image("Icon_Set"), images.image("Icon_Set"));
    // The name is not in the table of strips, so there is no frame size to cut by.
    EXPECT_FALSE(images.image("Icon_Set", 0));
    EXPECT_FALSE(images.image("Lock"));
    EXPECT_FALSE(images.image("Volume_Btn", 0)) << "a strip without a file";
}

TEST_F(NamedImages, FilesArePreferredByTheirKind)
{
    // The contents do not matter, as listing names and looking up paths does not open the files.
    for (const auto* file : {"Knob.png", "Knob.psd", "Knob.tif", "Knob.tiff", "Slot.psd", "Slot.png", "Wire.png",
             "Wire@2x.png", "Wire@3x.png"})
        folder.write(file);
    const auto images = pictures();
    EXPECT_EQ(images.path("Knob").toStdString(), pathOf("Knob.tiff"));
    EXPECT_EQ(images.path("Slot").toStdString(), pathOf("Slot.psd"));
    EXPECT_EQ(images.path("Wire").toStdString(), pathOf("Wire.png"));
    EXPECT_EQ(images.path("Wire@2x"), "");
    // By rank, then by name: tiff, tif, two psd files, and last the three png files without a
    // scale suffix.
    EXPECT_EQ(images.names(), QStringList({"Knob", "Knob", "Knob", "Slot", "Knob", "Slot", "Wire"}));
}

TEST_F(NamedImages, AFolderThatWasMissingStaysSo)
{
    // The folder does not exist yet, so an empty list is read and kept.
    auto images = KxResources(QString::fromStdString(pathOf("later")));
    std::filesystem::create_directory(pathOf("later"));
    add("later/Knob.png", gradient(4, 4));
    EXPECT_FALSE(images.image("Knob"));
    EXPECT_TRUE(images.names().isEmpty());
}

TEST_F(NamedImages, AreCroppedAtBothEdges)
{
    add("Panel.png", gradient(20, 10));
    const auto panel = pictures().image("Panel");
    const auto inner = PelionImageWithCroppedImage(panel, 2, 1);
    EXPECT_EQ(inner.image(), cropped("Panel.png", "16x8+2+1"));
    // At scale 2, the crop of 16x8 has twice the pixels each way.
    EXPECT_EQ(inner.image(2).size(), QSize(32, 16));
    LogCapture log;
    // 10 lines less 5 at either edge leave none, although 10 columns would remain.
    EXPECT_FALSE(PelionImageWithCroppedImage(panel, 5, 5));
    EXPECT_EQ(log.take(), "PelionImageWithCroppedImage called with crop-values larger than original image size!\n");
}

}  // namespace
