// Draws the palette's pictures: each kind of screen control, and each grouped control that comes with the program, as
// the stage shows it. To be run again when the look of a control has changed, or one has been added to Palette.plist or
// the templates. It needs a display.
//
//     cmake --build --preset release --target palettePictures
//     xvfb-run build/release/corvina/palettePictures corvina
#include <QApplication>
#include <QBuffer>
#include <QDir>
#include <QPainter>
#include <QTimer>
#include <cstdio>
#include <queue>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "corvina/Source/Workspace/Controls/Decoration/WsPBackgroundPlugin.h"
#include "corvina/Source/Workspace/Controls/Decoration/WsPImagePlugin.h"
#include "corvina/Source/Workspace/Controls/Keyboard/WsPKBPlugin.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerItem.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerPlugin.h"
#include "corvina/Source/Workspace/Controls/Themes/WsPluginThemeEngine.h"
#include "corvina/Source/Workspace/Palette/GroupedControl.h"
#include "corvina/Source/Workspace/Palette/WsPaletteController.h"
#include "corvina/Source/Workspace/Standard/Workspace/Drawing/WsStageView.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelfManager.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsViewState.h"
#include "corvina/Source/registerClasses.h"
#include "platform/model/application/EngineServices.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/archives/ClassRegistry.h"
#include "platform/model/files/PropertyListFile.h"

namespace {

constexpr int pictureSize = 144;  // twice that on the screen

void runEventLoop(int milliseconds)
{
    QEventLoop loop;
    QTimer::singleShot(milliseconds, &loop, &QEventLoop::quit);
    loop.exec();
}

QByteArray landscape()
{
    QImage image(400, 300, QImage::Format_RGB32);
    QLinearGradient sky(0, 0, 0, 220);
    sky.setColorAt(0, QColor(0x2B, 0x4F, 0x7E));
    sky.setColorAt(1, QColor(0xF2, 0xB5, 0x44));
    QPainter painter(&image);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.fillRect(image.rect(), sky);
    painter.setPen(Qt::NoPen);
    painter.setBrush(QColor(0xFF, 0xE3, 0xA8));
    painter.drawEllipse(QPoint(285, 130), 38, 38);
    painter.setBrush(QColor(0x2C, 0x3A, 0x55));
    painter.drawPolygon(QPolygon({{0, 300}, {0, 190}, {110, 90}, {250, 300}}));
    painter.setBrush(QColor(0x1D, 0x27, 0x3B));
    painter.drawPolygon(QPolygon({{130, 300}, {290, 170}, {400, 250}, {400, 300}}));
    painter.end();
    QByteArray data;
    QBuffer buffer(&data);
    image.save(&buffer, "PNG");
    return data;
}

bool differs(QRgb a, QRgb b)
{
    return std::abs(qRed(a) - qRed(b)) + std::abs(qGreen(a) - qGreen(b)) + std::abs(qBlue(a) - qBlue(b)) > 3;
}

// Makes the background transparent: all pixels that equal those of the empty stage and are connected with the corner. So
// dark parts inside the control remain.
QImage withoutGround(QImage picture, const QImage& ground)
{
    picture = picture.convertToFormat(QImage::Format_ARGB32);
    std::queue<QPoint> outside({QPoint(0, 0)});
    QImage seen(picture.size(), QImage::Format_Mono);
    seen.fill(0);
    while (!outside.empty()) {
        const auto point = outside.front();
        outside.pop();
        if (!picture.rect().contains(point) || seen.pixelIndex(point))
            continue;
        seen.setPixel(point, 1);
        if (differs(picture.pixel(point), ground.pixel(point)))
            continue;
        picture.setPixel(point, 0);
        for (const QPoint step : {QPoint(1, 0), {-1, 0}, {0, 1}, {0, -1}})
            outside.push(point + step);
    }
    return picture;
}

QImage fitted(const QImage& picture)
{
    QRect bounds;
    for (int y = 0; y < picture.height(); ++y)
        for (int x = 0; x < picture.width(); ++x)
            if (qAlpha(picture.pixel(x, y)))
                bounds |= QRect(x, y, 1, 1);
    const auto part = picture.copy(bounds).scaled(
        pictureSize, pictureSize, Qt::KeepAspectRatio, Qt::SmoothTransformation);
    QImage result(pictureSize, pictureSize, QImage::Format_ARGB32);
    result.fill(Qt::transparent);
    QPainter(&result).drawImage((pictureSize - part.width()) / 2, (pictureSize - part.height()) / 2, part);
    return result;
}

class Photographer {
public:
    Photographer()
    {
        m_view.resize(1400, 875);  // ten pixels a block
        m_view.show();
        if (!m_document.workspaceManager()->loadData() || !m_view.prepareOpenGL())
            qFatal("There is no OpenGL 2.1.");
        while (stage().frameCount() == 0)
            runEventLoop(1);
        m_document.switchToLayoutProxyNode();
        m_document.workspaceManager()->viewState()->setWindowMode(WsWindowMode::Layout);
        stage().setViewSize(stage().trueViewSize());
        m_ground = picture();
    }
    ~Photographer() { m_document.close(); }

    void add(const QString& className, const QRectF& rect, float value = 0.7F)
    {
        const auto control = WsPluginFactory::pluginOfClassNamed(className);
        const auto shelves = stage().shelfManager();
        const bool sitsOnShelf = control->sitsOnShelf();
        const auto shelf =
            sitsOnShelf ? shelves->createShelfAtRowWithRotation(int(rect.y()), 0.62F) : shelves->backingShelf();
        control->initWithRectInShelfStandardWorkspace(
            sitsOnShelf ? QRectF({rect.x(), 0}, rect.size()) : rect, shelf, stage());
        stage().addViewItems({control});
        if (const auto mixerControl = std::dynamic_pointer_cast<WsPMixerPlugin>(control)) {
            mixerControl->setShowParameterName(false);
            mixerControl->setShowParameterValue(className == "WsPMSTextParam");
            m_values.emplace_back(mixerControl, value);
        }
        if (const auto plate = std::dynamic_pointer_cast<WsPBackgroundPlugin>(control)) {
            plate->setShowCustomImage(true);
            plate->setImageResourceName("PanelBackgroundMedium");
        }
        if (const auto picture = std::dynamic_pointer_cast<WsPImagePlugin>(control))
            picture->setImageData(landscape());
        if (const auto keyboard = std::dynamic_pointer_cast<WsPKBPlugin>(control))
            keyboard->setKeyboardSize(25);
    }
    void add(const GroupedControl& group)
    {
        stage().setDraggingPlist(group.creation);
        for (const auto& control : stage().createItemAtLocationInShelf({700, 437}))
            if (const auto mixerControl = std::dynamic_pointer_cast<WsPMixerPlugin>(control)) {
                mixerControl->setShowParameterName(false);
                mixerControl->setShowParameterValue(false);
                m_values.emplace_back(mixerControl, 0.7F);
            }
        stage().setDraggingPlist({});
    }
    QImage take()
    {
        stage().removeAllKeyPluginElements();
        runEventLoop(300);  // pictures are decoded, and labels laid out
        for (const auto& [control, value] : m_values) {
            const auto item = control->mixerItem();
            item->setIsMappedToParameter(true);
            item->setNumValues(2);
            for (const int side : {0, 1})
                item->setValueAtIndex(value - 0.08F * float(side), side);
            item->setStringAndValueIsValueChanging("Piano", value, false);
            control->setNeedsCalculate();
        }
        for (int tick = 0; tick < 60; ++tick)
            stage().calculate();
        const auto shown = picture();
        m_values.clear();
        stage().removeViewItems(stage().selectableViewItems());
        return fitted(withoutGround(shown, m_ground));
    }

private:
    WsStandardWorkspace& stage() { return *m_document.workspaceManager()->standardWorkspace(); }
    QImage picture()
    {
        stage().calculate();
        stage().drawFromResize(true);
        return stage().snapshot();
    }

    WsDocument m_document;
    WsStageView m_view {&m_document};
    std::vector<std::pair<std::shared_ptr<WsPMixerPlugin>, float>> m_values;
    QImage m_ground;
};

QString classOf(const WsPluginTheme& theme, const QString& name)
{
    const auto* themed = theme.classForKey(name);
    return themed ? themed->name : WsPaletteController::classNameForName(name);
}

}  // namespace

int main(int argc, char** argv)
{
    const QApplication application(argc, argv);
    if (argc != 2)
        qFatal("usage: palettePictures FOLDER_OF_CORVINA");
    registerClasses();
    installEngineServices();
    WsPreferences::initialize();
    UserSettings::standard().registerDefaults({{"WantsMultisample", true}, {"MultisampleSamples", 4}});
    const QString program = QString::fromLocal8Bit(argv[1]);
    const QString folder = program + "/resources";
    QDir(folder).mkpath("Palette");
    const auto entries = readPropertyListFile(folder + "/Palette.plist").toList();
    if (entries.isEmpty())
        qFatal("%s cannot be read.", qPrintable(folder + "/Palette.plist"));

    const WsPluginThemeEngine themes;
    const auto& theme = *themes.themeForName("Default");
    Photographer photographer;
    for (const auto& entry : entries) {
        const auto name = entry.toMap()["Name"].toString();
        const auto className = classOf(theme, name);
        const auto sample = WsPluginFactory::pluginOfClassNamed(className);
        if (!sample)
            continue;
        const bool isText = name == "Text";  // whose letters do not grow with it
        const auto size = isText ? QSizeF(13, 5) : sample->prototypeUnitSize().scaled({64, 44}, Qt::KeepAspectRatio);
        photographer.add(className, {QPointF(70 - size.width() / 2, sample->sitsOnShelf() ? 30 : 20), size});
        const auto file = QString(name).replace("Mod/Pitch Wheel", "Wheel") + ".png";
        const bool isThemeable = entry.toMap()["Themeable"].toBool();
        photographer.take().save(folder + (isThemeable ? "/Themes/Default.pte/" : "/Palette/") + file);
    }
    photographer.add("WsPBackgroundPlugin", {45, 20, 50, 44});
    photographer.add("WsPGCHKnob", {47, 40, 22, 22}, 0.6F);
    photographer.add("WsPGCHKnob", {71, 40, 22, 22}, 0.8F);
    photographer.add("WsPMSButton", {47, 22, 22, 16}, 1);
    photographer.add("WsPMSVeskHFader", {71, 24, 22, 12}, 0.5F);
    photographer.take().save(folder + "/Palette/CustomGroupGeneric.png");
    for (const auto& group : GroupedControl::inFolder(GroupedControl::factoryFolders().last(), true)) {
        photographer.add(group);
        photographer.take().save(program + "/tools/templates/" + group.label() + ".png");
    }
}
