// An off-screen stage on which render items are placed as their screen controls place them. Places and sizes are
// blocks.
//
//     ControlStage stage;
//     auto knob = stage.knob({10, 10, 10, 10}, 0.5);
//     stage.put<WsRenderCHKnob>(knob);
//     const QImage picture = stage.draw();
#pragma once

#include <gmock/gmock.h>

#include <QProcess>
#include <QTemporaryDir>

#include "corvina/Source/Workspace/Standard/Render/GL/WsGLMesh.h"
#include "corvina/Source/Workspace/Standard/Render/Items/StageMeasures.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsPSNameItem.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRKeyTypeItem.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRKeyboardItem.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRLayerItem.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRLooperItem.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRTAbstractPad.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRTActivityItem.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRTBackgroundItem.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRTCHKnob.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRTDrawbar.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRTFader.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRTMeter.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRTPatchSelectorItem.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRTProgressIndicator.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRTSLightWheel.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRTSPushButton.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRTText.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRTTextItem.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRTVUMeter.h"
#include "corvina/Source/Workspace/Standard/Render/Overlays/WsOverlays.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/Mixer/WsRenderAbstractPad.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/Mixer/WsRenderCHKnob.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/Mixer/WsRenderDrawbar.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/Mixer/WsRenderFader.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/Mixer/WsRenderLabel.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/Mixer/WsRenderLevelMeter.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/Mixer/WsRenderProgressIndicator.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/Mixer/WsRenderSLightWheel.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/Mixer/WsRenderSPushButton.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/Mixer/WsRenderTextParam.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/Mixer/WsRenderVUMeter.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/WsRenderActivity.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/WsRenderKeyboard.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/WsRenderLooper.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/WsRenderSelector.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/WsRenderSimple.h"
#include "corvina/Source/Workspace/Standard/Render/Text/WsCoreTextRenderer.h"
#include "corvina/tests/Workspace/Render/OffscreenStage.h"

namespace controls {

constexpr glColor blue {0x5F / 255.F, 0xB4 / 255.F, 0xEE / 255.F, 1};
constexpr glColor paleSteel {0xA0 / 255.F, 0xB0 / 255.F, 0xC8 / 255.F, 1};
constexpr glColor amber {0xF2 / 255.F, 0xB5 / 255.F, 0x44 / 255.F, 1};
constexpr glColor green {0x7E / 255.F, 0xD5 / 255.F, 0x6F / 255.F, 1};
constexpr glColor red {0xF0 / 255.F, 0x65 / 255.F, 0x5F / 255.F, 1};
constexpr glColor violet {0xB9 / 255.F, 0x8A / 255.F, 0xF0 / 255.F, 1};
constexpr glColor teal {0x56 / 255.F, 0xD1 / 255.F, 0xC4 / 255.F, 1};

// The theme's key for the mesh of a kind of node, if it takes one.
template <typename Node>
constexpr const char* meshKey = nullptr;
// clang-format off
template <> inline constexpr const char* meshKey<WsRenderActivity> = "Activity";
template <> inline constexpr const char* meshKey<WsRenderButton> = "Button";
template <> inline constexpr const char* meshKey<WsRenderCHKnob> = "Directional Knob";
template <> inline constexpr const char* meshKey<WsRenderDrawbar> = "Organ Drawbar";
template <> inline constexpr const char* meshKey<WsRenderDrumPad> = "Drum Pad";
template <> inline constexpr const char* meshKey<WsRenderFader> = "Vertical Fader";
template <> inline constexpr const char* meshKey<WsRenderLevelMeter> = "Vertical Level Meter";
template <> inline constexpr const char* meshKey<WsRenderProgressIndicator> = "Progress Indicator";
template <> inline constexpr const char* meshKey<WsRenderRegularKnob> = "Round Knob";
template <> inline constexpr const char* meshKey<WsRenderSExpressionPedal> = "Foot Pedal";
template <> inline constexpr const char* meshKey<WsRenderSModWheel> = "Mod/Pitch Wheel";
template <> inline constexpr const char* meshKey<WsRenderSStompBox> = "Foot Switch";
template <> inline constexpr const char* meshKey<WsRenderSSustainPedal> = "Sustain";
template <> inline constexpr const char* meshKey<WsRenderTextParam> = "Parameter Text";
template <> inline constexpr const char* meshKey<WsRenderVUMeter> = "VU Meter";
// clang-format on

// Stands for the class of screen control that has this kind of node.
template <typename Node>
struct ControlWith {
    static std::unique_ptr<WsRenderNode> newRenderNodeInWorkspace(WsRenderHost& workspace)
    {
        if constexpr (meshKey<Node> != nullptr) {
            const QString path = workspace.meshPathInCurrentThemeForKey(meshKey<Node>);
            return std::make_unique<Node>(workspace, WsGLMesh::meshForPath(path));
        } else {
            return std::make_unique<Node>(workspace);
        }
    }
};

struct Keyboard {
    WsRKeyboardItem body;
    std::vector<WsRKeyTypeItem> keys;
    int firstNote;
    WsMatrix zoneMatrix;
    std::vector<float> keyStarts;  // and the end of the last key

    WsRKeyTypeItem& key(int note) { return keys.at(size_t(note - firstNote)); }
    void press(int note);
    // Over the notes from `low` up to, but without, `high`.
    WsRLayerItem zone(int low, int high, const QString& name, const glColor& color, float velocity = 0) const;
};

struct Selector {
    WsRTPatchSelectorItem frame;
    std::vector<WsPSNameItem> names;
};

// It starts in perform mode, and fails the test when anything is logged.
class ControlStage : public OffscreenStage {
public:
    // Shows that part of the stage.
    explicit ControlStage(const QRectF& part = {50, 24, 40, 40}, double pixelsPerBlock = 10, int samples = 0);
    ~ControlStage() override;

    template <typename Node>
    void put(auto&& item)
    {
        constexpr bool isMixerNode = std::is_base_of_v<WsRenderItem, Node>;
        add(item, WsRenderClass::of<ControlWith<Node>>(),
            isMixerNode ? WsRenderClass::of<ControlWith<WsRenderLabel>>() : WsRenderClass());
    }
    void put(Keyboard& keyboard);
    void put(Selector& selector);

    // Mapped mixer controls in blue, as large as fits the place, at a value from 0 to 1.
    WsRTCHKnob knob(const QRectF& place, float value, const glColor& color = blue) const;
    WsRTFader fader(const QRectF& place, float value, const glColor& color = blue) const;
    WsRTMeter meter(const QRectF& place, float left, std::optional<float> right = {}) const;
    WsRTButton button(const QRectF& place, bool isOn, const glColor& color = blue) const;
    WsRTDrumPad drumPad(const QRectF& place, float velocity, const glColor& color = blue) const;
    WsRTDrawbar drawbar(const QRectF& place, float position, const glColor& color = blue) const;
    WsRTVUMeter vuMeter(const QRectF& place, float value) const;
    WsRTProgressIndicator progress(const QRectF& place, float value, const glColor& color = blue) const;
    WsRTText parameterText(const QRectF& place, const QString& text, bool hasFrame) const;
    WsRTSLightWheel wheel(const QRectF& place, float value) const;
    WsRTSLightWheel footPedal(const QRectF& place, float value) const;
    WsRTSPushButton sustain(const QRectF& place, float value) const;
    WsRTSPushButton footSwitch(const QRectF& place, float value) const;
    // Gives the item a label; of several lines the last is the value.
    void label(WsRTMixerItem& item, const QRectF& place, const QString& text) const;

    WsRTActivityItem activity(const QRectF& place, const glColor& color) const;
    WsRTBackgroundItem plate(const QRectF& place) const;
    WsRTTextItem text(const QRectF& place, const QString& text, double points) const;
    // With two pages of tape, of which so much has gone by.
    WsRLooperItem looper(const QRectF& place, const QImage& first, const QImage& second, float percent) const;
    // Names that begin with a blank are patches.
    Selector selector(const QRectF& place, const QStringList& names, int current) const;
    Keyboard keyboard(const QRectF& place, int firstNote, int endNote) const;

    // The frame of nine pieces that fills the place.
    WsNinePieces frame(const QRectF& place, const WsFrameMeasures& measures) const;
    // The whole frame, with glow and halo.
    QImage drawWith(WsOverlays& overlays);
    std::shared_ptr<WsOverlays> overlays(WsOverlays::Setup setup = WsOverlays::Setup::DrawBuffers);

    QColor colorAt(const QImage& picture, const QPointF& place) const { return picture.pixelColor(pixelAt(place)); }
    // The colour where a point of a mesh is drawn with the matrix.
    QColor colorAt(const QImage& picture, const WsMatrix& matrix, const glPoint3f& point) const;

private:
    WsMatrix fitted(const QRectF& place, float width, float height) const;
    WsMatrix onShelf(const QRectF& place, float width) const;
    void aim(WsCoreTextRenderer& text, const QSizeF& size) const;

    double m_pixelsPerBlock;
    std::vector<std::shared_ptr<WsOverlays>> m_overlays;
    LogCapture m_log;
};

// Within so many of 255 steps in each component.
testing::Matcher<QColor> IsAbout(const glColor& color, int tolerance = 4);
testing::Matcher<QColor> IsBlack();
// Unlit, but not black.
testing::Matcher<QColor> IsDark();

int countPixels(const QImage& picture, const testing::Matcher<QColor>& matcher);
// The text that tesseract reads in the picture, with single blanks between the words.
QString readText(const QImage& picture);
// Writes NAME.png into the folder that CORVINA_PICTURES names, if it is set.
void keep(const QImage& picture, const QString& name);

}  // namespace controls

inline void PrintTo(const QColor& color, std::ostream* stream) { *stream << color.name().toStdString(); }
