/*
 * Stores the look of a plate for each node and draws it. A setter returns early if nothing
 * changes; otherwise it registers undo through the model, stores the value and asks for a new
 * calculation. The calculation reads the effective values, which may be inherited, chooses between
 * glass plate, coloured plate and picture, fills the render item to match and queues it. Image,
 * picture flag and stretching are overridden together, and the override of the image decides for
 * all three.
 */
#include "corvina/Source/Workspace/Controls/Decoration/WsPBackgroundPlugin.h"

#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Workspace/Controls/Decoration/NodeSettings.h"
#include "corvina/Source/Workspace/Controls/Decoration/PictureFiles.h"
#include "corvina/Source/Workspace/Controls/Decoration/PictureQuad.h"
#include "corvina/Source/Workspace/Controls/Decoration/WsPBackgroundController.h"
#include "corvina/Source/Workspace/Controls/Decoration/WsPBackgroundModel.h"
#include "corvina/Source/Workspace/Standard/Manipulation/WsPluginManipulate.h"
#include "corvina/Source/Workspace/Standard/Render/Items/StageMeasures.h"
#include "corvina/Source/Workspace/Standard/Render/Texture/WsGLTexture.h"
#include "corvina/Source/Workspace/Standard/Render/Texture/WsGLTextureChain.h"
#include "corvina/Source/Workspace/Standard/Render/Texture/WsGLTextureMipmap.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelf.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsViewState.h"

using namespace settingKeys;

namespace {

// Older concerts have it with the package's extension.
QString plateNameOfSetting(const QVariant& setting)
{
    const auto name = setting.typeId() == QMetaType::QString ? setting.toString() : QString();
    return name.endsWith(".rbx") ? name.chopped(4) : name;
}

bool isGlassPlate(const QString& name)
{
    // The default "PanelBackgroundDark" is glass, while names that go on with "Color" are coloured
    // plates, which need a texture chain. An empty name is not glass.
    return name.startsWith("PanelBackground") && !name.startsWith("PanelBackgroundColor");
}

float brightnessOfGlassPlate(const QString& name)
{
    return name.endsWith("Light") ? 2.5F : name.endsWith("Medium") ? 1.75F : 1.F;
}

// Clockwise from the upper left, then the middle.
std::array<WsQuad, 9> nineSlices(const QRectF& room, const WsGLTextureChain& plate)
{
    const auto border = [borders = plate.borderDict()](
                            const char* side) { return borders[side].toDouble() * measures::block; };
    // Y points up here, but QRectF calls its smaller y the top. So the bottom border is added to
    // top(), and row 0 is the lowest. The borders do not depend on the size of the room, so only
    // the middle column and row stretch.
    const QRectF inner = room.adjusted(border("Left"), border("Bottom"), -border("Right"), -border("Top"));
    const auto cell = [](const QRectF& whole, const QRectF& middle, size_t column, size_t row) {
        const std::array x {whole.left(), middle.left(), middle.right(), whole.right()};
        const std::array y {whole.top(), middle.top(), middle.bottom(), whole.bottom()};
        return QRectF(QPointF(x[column], y[row]), QPointF(x[column + 1], y[row + 1]));
    };
    const auto slice = [&](size_t column, size_t row) {
        return texturedQuad(
            cell(room, inner, column, row), cell(plate.textureBounds(), plate.marginBounds(), column, row));
    };
    return {slice(0, 2), slice(1, 2), slice(2, 2), slice(2, 1), slice(2, 0), slice(1, 0), slice(0, 0), slice(0, 1),
        slice(1, 1)};
}

// Texture matrices that keep the texture of a theme's plate undistorted while its pieces stretch.
WsNinePieces glassTextureMatrices(WsStretch stretch)
{
    constexpr float third = 1.F / 3;
    // The texture coordinates in the mesh at which the outer pieces join the middle one.
    constexpr float leftEdge = -5.994405F, rightEdge = 6.77258F, topEdge = 9.33041F, bottomEdge = -8.386175F;
    // The outer pieces are shifted so that their texture meets that of the middle piece. With an
    // xFactor of 2 the left join lies at -5.994 / 3 - 1.998 = -3.996 for the outer piece and at
    // -5.994 * 2 / 3 = -3.996 for the middle one. With a factor of 1 nothing is shifted.
    const float dx = (stretch.xFactor - 1) * third, dy = (stretch.yFactor - 1) * third;
    const float left = dx * leftEdge, right = dx * rightEdge, top = dy * topEdge, bottom = dy * bottomEdge;
    // A given offset marks a direction in which the piece keeps its size, so the scale stays at a
    // third. An empty one marks a direction in which it stretches, and the scale grows with it.
    const auto piece = [&](std::optional<float> u, std::optional<float> v) {
        return WsMatrix::scale(u ? third : third * stretch.xFactor, v ? third : third * stretch.yFactor, 1)
            .then(WsMatrix::translation(u.value_or(0), v.value_or(0)));
    };
    return {piece(left, top), piece(right, top), piece(left, bottom), piece(right, bottom), piece(left, {}),
        piece(right, {}), piece({}, top), piece({}, bottom), piece({}, {})};
}

}  // namespace

// ---- Life cycle ----------------------------------------------------------------------------------------------------

std::shared_ptr<WsPluginModel> WsPBackgroundPlugin::newModel() const { return make<WsPBackgroundModel>(); }

std::shared_ptr<WsPluginController> WsPBackgroundPlugin::newController()
{
    return make<WsPBackgroundController>(*this);
}

WsPBackgroundModel& WsPBackgroundPlugin::model() const { return static_cast<WsPBackgroundModel&>(*pluginModel()); }

void WsPBackgroundPlugin::didEnterWorkspace()
{
    WsPluginOpenGL::didEnterWorkspace();
    observeWorkspaceThread(WsCorvinaEngine::workspaceParameterUpdatedNotification, [this](const auto& update) {
        if (update.identity == identity())
            setNeedsCalculate();
    });
}

void WsPBackgroundPlugin::teardown()
{
    // The loader refers to this plugin, so it is stopped first. The render item is deleted only in
    // a workspace, which is needed to reach it.
    m_loader.cancel();
    if (isInWorkspace())
        standardWorkspace()->deleteRenderDrawItem(m_bgItem);
    WsPluginOpenGL::teardown();
}

// ---- Kind of control -----------------------------------------------------------------------------------------------

bool WsPBackgroundPlugin::sitsOnShelf() const
{
    // Without a model the answer is false. So it is for a plate on the background shelf.
    const auto shelf = pluginModel() ? this->shelf() : nullptr;
    return shelf && !shelf->isBackgroundShelf();
}

bool WsPBackgroundPlugin::constrainedResize() const { return model().constrainedResize(); }

void WsPBackgroundPlugin::setConstrainedResize(bool isConstrained) { model().setConstrainedResize(isConstrained); }

void WsPBackgroundPlugin::setInitialConstrainedResize(bool isConstrained)
{
    model().setInitialConstrainedResize(isConstrained);
}

int WsPBackgroundPlugin::renderOrder() const
{
    const auto shelf = this->shelf();
    return (shelf ? shelf->renderOrder() : 0) - 1;
}

QSizeF WsPBackgroundPlugin::minSize() const
{
    QSizeF least(4, 4);
    if (!pluginModel())
        return least;
    const auto action = manipulateAction();
    const bool isFlipped = action && action->flipConstrainedBehavior();
    // Grouping and flipping cancel each other: the limits of the controls count only if exactly
    // one of the two is true.
    if (constrainedResize() == isFlipped)
        return least;
    const QSizeF own = unitSize();
    // A control reaches its limit when the plate has shrunk in the same ratio. A control 4 wide
    // with a limit of 2, on a plate 12 wide, asks for at least 2 / 4 * 12 = 6. The largest demand
    // wins, separately for width and height.
    for (const auto& control : holdingPlugins()) {
        const QSizeF size = control->unitSize(), limit = control->minSize();
        least = least.expandedTo(
            {limit.width() / size.width() * own.width(), limit.height() / size.height() * own.height()});
    }
    return least;
}

QVariantMap WsPBackgroundPlugin::objectType() const
{
    auto type = WsPluginOpenGL::objectType();
    type[WsPluginObjectNameKey] = "Background";
    type[WsPluginImageNameKey] = "Background";
    type[WsPluginObjectPrimaryLookupKey] = imageKey;
    type[WsPluginObjectBackgroundTypeKey] = true;
    return type;
}

// ---- Settings ------------------------------------------------------------------------------------------------------

QVariant WsPBackgroundPlugin::image() const { return NodeSettings(performanceDict()).own(imageKey); }

QString WsPBackgroundPlugin::imageResourceName() const { return plateNameOfSetting(image()); }

QByteArray WsPBackgroundPlugin::imageData() const { return PictureFiles::dataOfSetting(image()); }

void WsPBackgroundPlugin::setImage(const QVariant& image)
{
    if (!performanceDict() || image == this->image())
        return;
    // Comes before the store, because the model reads the old image from this plate.
    model().setImage(image);
    const auto data = PictureFiles::dataOfSetting(image);
    storeSetting(data.isEmpty() ? image : PictureFiles::settingForData(data), imageKey);
}

bool WsPBackgroundPlugin::showImageInsteadOfPanel() const
{
    return NodeSettings(performanceDict()).own(showImageKey).toBool();
}

void WsPBackgroundPlugin::setShowImageInsteadOfPanel(bool shows)
{
    if (!performanceDict() || shows == showImageInsteadOfPanel())
        return;
    model().setShowImageInsteadOfPanel(shows);
    storeSetting(shows, showImageKey);
}

bool WsPBackgroundPlugin::stretchToFit() const { return NodeSettings(performanceDict()).own(stretchKey).toBool(); }

void WsPBackgroundPlugin::setStretchToFit(bool stretches)
{
    if (!performanceDict() || stretches == stretchToFit())
        return;
    model().setStretchToFit(stretches);
    storeSetting(stretches, stretchKey);
}

bool WsPBackgroundPlugin::showCustomImage() const { return NodeSettings(performanceDict()).overrides(imageKey); }

void WsPBackgroundPlugin::setShowCustomImage(bool shows)
{
    const NodeSettings settings(performanceDict());
    if (!settings || shows == showCustomImage())
        return;
    model().setShowCustomImage(shows);
    // A node that starts to override without an image of its own gets the default plate. This goes
    // straight to the settings and adds no step of undo.
    if (shows && !showImageInsteadOfPanel() && !image().isValid())
        settings.store(defaultPlateName(), imageKey);
    // Unticking only lifts the override. The node's own image stays stored and is in force again
    // after the next tick.
    settings.setOverrides(shows, imageKey);
    resetSettingsDict();
}

// The layout inspector has no check box for a custom image: an image that the layout stores is always in force.
void WsPBackgroundPlugin::storeSetting(const QVariant& value, const Key& key)
{
    const NodeSettings settings(performanceDict());
    settings.store(value, key);
    // The image is read after the store, so removing it also lifts the override. Outside the
    // layout state the override stays as it is.
    if (viewState()->isInLayoutState())
        settings.setOverrides(image().isValid(), imageKey);
    resetSettingsDict();
}

// A node with an image of its own does not inherit the other two settings, even if it has never set them.
void WsPBackgroundPlugin::resetSettingsDict()
{
    // Must run after the override of the image is set, because showCustomImage() reads it. A
    // setting that was never made becomes an explicit false.
    const NodeSettings settings(performanceDict());
    for (const char* key : {showImageKey, stretchKey}) {
        settings.store(settings.own(key).toBool(), key);
        settings.setOverrides(showCustomImage(), key);
    }
    setNeedsCalculate();
}

// ---- Drawing -------------------------------------------------------------------------------------------------------

void WsPBackgroundPlugin::calculateWithIntervalTransformMatrixRegenerate(double, const WsMatrix& drawMatrix, bool)
{
    // Comes first, as it decides between the two ways of drawing below and sets the stretching and
    // the texture chain that calculateImage() reads.
    chooseImage();
    // On a shelf the plate is turned over about the x axis and made four times as large before the
    // draw matrix applies.
    const auto matrix = sitsOnShelf()
        ? WsMatrix::rotationX(180 * measures::degrees).then(WsMatrix::scale(4)).then(drawMatrix)
        : drawMatrix;
    if (m_bgItem.isImage)
        calculateImage(matrix);
    else
        calculatePanel(matrix);
    m_bgItem.onBackgroundShelf = !sitsOnShelf();
    m_bgItem.isSelected = isSelectedPlugin();
    m_bgItem.forceRerenderSelection = m_bgItem.isSelected;
    queueRenderItem(m_bgItem, WsRenderClass::shelf());
}

// An image of the wrong kind shows nothing.
void WsPBackgroundPlugin::chooseImage()
{
    const NodeSettings settings(performanceDict());
    const auto image = settings.effective(imageKey);
    const bool isPicture = settings.effective(showImageKey).toBool();
    const auto picture = m_loader.textureForData(isPicture ? PictureFiles::dataOfSetting(image) : QByteArray());
    // Without a result the item keeps the look of the tick before.
    if (!picture)
        return;
    // A picture clears the name, and with it the texture chain of an earlier coloured plate, which
    // would otherwise be drawn instead.
    choosePlate(isPicture ? QString() : plateNameOfSetting(image));
    // True for coloured plates as well as pictures, since both are drawn as textured quads. Glass,
    // or no image at all, goes to calculatePanel().
    m_bgItem.isImage = image.isValid() && !isGlassPlate(m_plateName);
    m_bgItem.image.stretchToFit = settings.effective(stretchKey).toBool();
    m_bgItem.panel.brightness = brightnessOfGlassPlate(m_plateName);
    if (m_texChain)
        m_bgItem.setTexture(m_texChain->textureForKey(standardWorkspace()->contextKey()));
    else
        m_bgItem.setTexture(*picture);
}

void WsPBackgroundPlugin::choosePlate(const QString& name)
{
    // The new name is stored while the old one is compared, so a chain is looked up only when the
    // name changes. A name that is not found is not tried again until then.
    if (std::exchange(m_plateName, name) == name)
        return;
    m_texChain = nullptr;
    if (name.isEmpty() || isGlassPlate(name))
        return;
    // The bundle is searched first. The user's own plate is a path without its extension, which is
    // put back for the second search.
    m_texChain = WsGLTextureChain::textureChainForNameInBundle(name);
    if (!m_texChain)
        m_texChain = WsGLTextureChain::textureChainForPath(name + ".rbx");
}

void WsPBackgroundPlugin::calculateImage(const WsMatrix& matrix)
{
    const QSizeF size = unitSize() * measures::block;
    // Centred on the origin: a plate of 12 by 16 reaches from -6 to 6 blocks across and from -8 to
    // 8 upwards.
    const QRectF room({-size.width() / 2, -size.height() / 2}, size);
    auto& image = m_bgItem.image;
    image.displayMatrix = matrix;
    image.vertArray.cross = crossOver(room);
    // A coloured plate fills all nine quads, a picture only the first.
    if (m_texChain)
        image.vertArray.quads = nineSlices(room, *m_texChain);
    else
        image.vertArray.quads[0] = pictureQuad(room, image.tex.get(), image.stretchToFit);
    image.updateVBO = true;
    image.isInLayoutMode = viewState()->isInLayoutState();
}

void WsPBackgroundPlugin::calculatePanel(const WsMatrix& matrix)
{
    const QSizeF half = unitSize() * measures::block / 2;
    // One stretch serves the pieces, their textures and their lighting, so that the three stay in
    // step.
    const auto stretch = measures::glassPlate.stretchToHalfSize(float(half.width()), float(half.height()));
    auto& panel = m_bgItem.panel;
    panel.setPieces(measures::glassPlate.pieces(matrix, stretch));
    panel.textureMatrices = glassTextureMatrices(stretch);

    const auto shelf = this->shelf();
    const auto lighting = shelf ? shelf->backgroundLightingMatrix() : WsMatrix::identity();
    // The corners take the lighting unscaled. The other matrices scale after it, in both
    // directions, only in y or only in x. Without a shelf just the scaling remains.
    panel.cornerDispMatrix = lighting;
    panel.primaryDispMatrix = lighting.then(WsMatrix::scale(stretch.xFactor, stretch.yFactor, 1));
    panel.yDispMatrix = lighting.then(WsMatrix::scale(1, stretch.yFactor, 1));
    panel.xDispMatrix = lighting.then(WsMatrix::scale(stretch.xFactor, 1, 1));
}
