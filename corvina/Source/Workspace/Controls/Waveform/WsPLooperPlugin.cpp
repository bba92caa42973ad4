/*
 * Turns the mapped sound into two page textures and the quads that slide them past. Setters and
 * notifications only store settings, raise atomic flags and ask for a tick; the calculate method
 * then does the work. There followMapping finds the mapping, followSources observes its data,
 * updatePages paints the pages that are due, and layOut places them. A flag raised in one step is
 * consumed by a later step of the same tick, so the steps must keep their order.
 */
#include "corvina/Source/Workspace/Controls/Waveform/WsPLooperPlugin.h"

#include <cmath>

#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mappings/Lists/WsLooperDataMapping.h"
#include "corvina/Source/Workspace/Controls/Base/NodeColor.h"
#include "corvina/Source/Workspace/Controls/Waveform/WsPLooperController.h"
#include "corvina/Source/Workspace/Controls/Waveform/WsPLooperModel.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/WsRenderLooper.h"
#include "corvina/Source/Workspace/Standard/Render/Texture/WsGLTexture.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsViewState.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"
#include "platform/base/Log.h"

namespace {

// Textures of this kind are addressed in pixels, not from 0 to 1, so layOut gives the tape its
// texture areas in page pixels.
constexpr unsigned rectangleTexture = 0x84F5;

// A part of the control's width.
struct Span {
    // Fractions counted from the left edge; the default is the whole width.
    double from = 0;
    double to = 1;
};

WsSpaceQuad quadOf(const QRectF& place, Span span, const QRectF& texture, const WsMatrix& matrix)
{
    const auto vertex = [&](double part, double y, double s, double t) {
        const auto point = matrix * glPoint4f {float(place.x() + part * place.width()), float(y), 0, 1};
        return WsSpaceVertex {point.x, point.y, point.z, float(s), float(t)};
    };
    // The top of a QRectF is its smaller y, which layOut uses for the lower edge. The texture's
    // first row therefore lands at the bottom, which suits pages whose first row is the lowest.
    return {vertex(span.to, place.top(), texture.right(), texture.top()),
        vertex(span.to, place.bottom(), texture.right(), texture.bottom()),
        vertex(span.from, place.bottom(), texture.left(), texture.bottom()),
        vertex(span.from, place.top(), texture.left(), texture.top())};
}

}  // namespace

std::unique_ptr<WsRenderNode> WsPLooperPlugin::newRenderNodeInWorkspace(WsRenderHost& workspace)
{
    return std::make_unique<WsRenderLooper>(workspace);
}

std::shared_ptr<WsPluginModel> WsPLooperPlugin::newModel() const { return make<WsPLooperModel>(); }
std::shared_ptr<WsPluginController> WsPLooperPlugin::newController() { return make<WsPLooperController>(*this); }
WsPLooperModel& WsPLooperPlugin::model() const { return static_cast<WsPLooperModel&>(*pluginModel()); }

WsStageLayer WsPLooperPlugin::layer() const { return WsRenderLooper::layer; }

QVariantMap WsPLooperPlugin::objectType() const
{
    auto type = WsPluginOpenGL::objectType();
    type[WsPluginObjectNameKey] = "Waveform";
    type[WsPluginImageNameKey] = "Waveform";
    return type;
}

void WsPLooperPlugin::didEnterWorkspace()
{
    WsPluginOpenGL::didEnterWorkspace();
    observeWorkspaceThread(WsCorvinaEngine::workspaceEffectiveParameterChangedNotification, [this](const auto& change) {
        // The notification also comes for other controls.
        if (change.identity != identity())
            return;
        m_needsMapping = true;
        repaint();
    });
}

void WsPLooperPlugin::teardown()
{
    // Observations end first, so that no notification asks for work while the mapping and the
    // sources are released.
    m_mappingObservation = {};
    m_sourceObservations.clear();
    m_mapping.reset();
    m_dataSource.reset();
    m_markersSource.reset();
    if (isInWorkspace())
        standardWorkspace()->deleteRenderDrawItem(m_looperItem);
    WsPluginOpenGL::teardown();
}

// ---- Settings ----

void WsPLooperPlugin::repaint()
{
    // Raised before the tick is requested, so that the tick finds it.
    m_needsPages = true;
    setNeedsCalculate();
}

bool WsPLooperPlugin::hideRuler() const { return model().hideRuler(); }

void WsPLooperPlugin::setHideRuler(bool hides)
{
    model().setHideRuler(hides);
    // The ruler is part of the painted pages, so they have to be painted again.
    repaint();
}

QColor WsPLooperPlugin::objectColor() const { return nodeColor::ownColor(performanceDict()); }

void WsPLooperPlugin::setObjectColor(const QColor& color)
{
    if (nodeColor::setOwnColor(performanceDict(), color, [&] { model().setObjectColor(color); }, true))
        repaint();
}

bool WsPLooperPlugin::overrideObjectColor() const { return nodeColor::overrides(performanceDict()); }

void WsPLooperPlugin::setOverrideObjectColor(bool overrides)
{
    if (nodeColor::setOverrides(performanceDict(), overrides, [&] { model().setOverrideObjectColor(overrides); }, true))
        repaint();
}

void WsPLooperPlugin::loadPerformanceDataDict(WsMaskedDictionary&)
{
    // New settings can bring another mapping as well as another colour.
    m_needsMapping = true;
    repaint();
}

// ---- Contents ----

void WsPLooperPlugin::followMapping()
{
    // The flag is cleared before the mapping is read. A change that comes in meanwhile raises it
    // again and is handled in the next tick.
    if (!m_needsMapping.exchange(false))
        return;
    const auto first = workspaceManager().effectiveParameterMappingsForPluginIdentity(identity()).value(0);
    const auto mapping = objectIn<WsLooperDataMapping>(first);
    satisfied(mapping || !first.isValid(),
        "[looperDataMapping isKindOfClass:[WsLooperDataMapping class]] || !looperDataMapping");
    // Set even if the mapping is the same object, because its sources may be others by now.
    m_needsSources = true;
    if (mapping == std::exchange(m_mapping, mapping))
        return;
    m_mappingObservation = {};
    if (mapping)
        m_mappingObservation = NotificationCenter::defaultCenter().addObserver(
            WsLooperDataMapping::reconnectedNotification, mapping, [weak = std::weak_ptr(self(this))] {
                // The handler holds no ownership, so the control may be gone when it runs. It only
                // raises flags, and the calculate thread looks up the sources.
                if (const auto control = weak.lock()) {
                    control->m_needsSources = true;
                    control->repaint();
                }
            });
}

// Observes only the sources of its own mapping: each source posts whenever its plug-in starts or stops.
void WsPLooperPlugin::followSources()
{
    if (m_needsSources.exchange(false)) {
        const auto dataSource = m_mapping ? m_mapping->dataSource() : nullptr;
        const auto markersSource = m_mapping ? m_mapping->markersSource() : nullptr;
        // Observers are replaced only if a source is a different one; otherwise the present ones
        // stay valid.
        if (dataSource != m_dataSource || markersSource != m_markersSource) {
            m_dataSource = dataSource;
            m_markersSource = markersSource;
            m_sourceObservations.clear();
            const auto observe = [this](auto name, const KxDSPDataSource* source, bool isMarkers) {
                if (!source)
                    return;
                // Capturing this is possible because the control owns these observations and drops
                // them in teardown.
                auto& center = workspaceManager().corvinaEngine()->workspaceCenter();
                m_sourceObservations.push_back(
                    center.addObserver(name, NotificationSender::engineObject(source), [this, isMarkers] {
                        // Changed markers need a new lookup as well as new pages.
                        if (isMarkers)
                            m_needsMarkers = true;
                        repaint();
                    }));
            };
            observe(KxDSPWaveformDataSource::bufferChangedNotification, dataSource.get(), false);
            observe(KxDSPWaveformDataSource::transportChangedNotification, dataSource.get(), false);
            observe(KxDSPFileMarkersDataSource::fileChangedNotification, markersSource.get(), true);
            observe(KxDSPFileMarkersDataSource::markersChangedNotification, markersSource.get(), true);
        }
        // Also for unchanged sources, since a reconnected mapping may have other contents. The
        // flags are read later in this tick, so no further one is requested.
        m_needsMarkers = true;
        m_needsPages = true;
    }
    if (m_needsMarkers.exchange(false))
        m_tapeMachine.setMarkerLookup(m_mapping ? m_mapping->markerLookup() : nullptr);
}

bool WsPLooperPlugin::updateSize()
{
    const auto bounds = viewBoundsRect();
    const QSize size(int(std::lround(bounds.width())), int(std::lround(bounds.height())));
    // The size starts out invalid, so the first tick counts as a resize.
    return size != std::exchange(m_fillAreaSize, size);
}

// Whether anything has moved.
bool WsPLooperPlugin::updatePages(bool isNew)
{
    if (!m_dataSource || !m_dataSource->shouldProvideData() || m_dataSource->isEmpty()) {
        // The empty tape is painted once and then left alone until something asks for new pages.
        if (!isNew && m_isDisplayingEmpty)
            return false;
        showEmptyTape();
        return true;
    }
    const bool isRecording = m_dataSource->isRecording();
    // A recording grows, so its length is read in each tick; otherwise the length is kept until
    // the pages are renewed.
    if (isNew || isRecording)
        m_totalDuration = double(m_dataSource->length());
    if (m_totalDuration <= 0)
        return isNew;
    const double position = double(m_dataSource->currentPlaybackPosition());
    // After the empty tape both slots hold its picture, so the pages must start anew even if
    // nothing else asks for it.
    const bool wasEmpty = std::exchange(m_isDisplayingEmpty, false);
    const auto pages = m_pages.advance(position, m_totalDuration, isNew || wasEmpty, isRecording);
    for (const auto& page : pages) {
        // Slots without a value keep the texture they have.
        if (page)
            showPage(page->slot, textureImageStartingAtDuration(page->start, m_pages.duration()));
    }
    const bool hasMoved = position != std::exchange(m_lastPosition, position);
    // Keeps the ticks coming while the tape runs. After a jump in a stopped sound one more tick
    // follows, finds the position unchanged and requests no other.
    if (hasMoved || isRecording || m_dataSource->isPlaying())
        setNeedsCalculate();
    return hasMoved || pages[0].has_value();
}

QImage WsPLooperPlugin::textureImageStartingAtDuration(double start, double duration)
{
    std::vector<KxDSPWaveViewData> points;
    // One point for each column of pixels. Without a source or a duration there are no points, and
    // only the centre line is drawn.
    if (m_dataSource && duration > 0) {
        points.resize(size_t(std::max(m_fillAreaSize.width(), 1)));
        m_dataSource->overviewDataForIntervalStartingAt(float(start), float(duration), points);
    }
    m_tapeMachine.setHideRuler(hideRuler());
    m_tapeMachine.setWaveFormData(points, m_dataSource.get());
    const auto page = m_tapeMachine.textureFromBeatToBeatOfSize(start, start + duration, m_fillAreaSize);
    // The machine keeps just a span of the local points, so it must let go of them before they are
    // destroyed.
    m_tapeMachine.setWaveFormData({}, nullptr);
    return page;
}

void WsPLooperPlugin::showPage(unsigned slot, const QImage& page)
{
    m_looperItem.setRetainedObject(slot,
        page.isNull() ? nullptr : WsGLTexture::delayedLoadTextureForDataSizeTextureTarget(page, rectangleTexture));
}

void WsPLooperPlugin::showEmptyTape()
{
    m_isDisplayingEmpty = true;
    m_pages.showFirstSlot();
    // A duration of 0 leaves no room for a seam, so the tape is painted uncut. Both slots get the
    // same picture.
    const auto page = textureImageStartingAtDuration(0, 0);
    showPage(0, page);
    showPage(1, page);
}

// ---- Drawing ----

void WsPLooperPlugin::calculateWithIntervalTransformMatrixRegenerate(
    double /*interval*/, const WsMatrix& drawMatrix, bool regenerate)
{
    if (!regenerate && !performCalculate())
        return;
    followMapping();
    followSources();
    // On a line of its own, because behind the || it would be skipped whenever pages are needed,
    // and the old size would stay.
    const bool isResized = updateSize();
    const bool isNew = m_needsPages.exchange(false) || isResized;
    // The page flag is already cleared here, but nothing is lost: the change to a usable size
    // counts as a resize and renews the pages.
    if (m_fillAreaSize.isEmpty())
        return;
    if (isNew)
        m_tapeMachine.setColor(nodeColor::shownColor(performanceDict()));
    // updatePages stands first, so that it runs even when the other conditions already demand a
    // new layout.
    if (!updatePages(isNew) && !regenerate && !isNew)
        return;
    layOut(drawMatrix);
    m_looperItem.isSelected = isSelectedPlugin();
    queueRenderItem(m_looperItem, WsRenderClass::of<WsPLooperPlugin>());
}

void WsPLooperPlugin::layOut(const WsMatrix& drawMatrix)
{
    const auto size = this->size() / viewState()->scaling();
    // Takes fractions of the height, with the origin in the middle of the control: -0.5 is the
    // lower edge and 0.5 the upper one. The band fills the middle 90 percent, and the strips above
    // and below it 5 percent each.
    const auto bar = [&](double bottom, double height) {
        return QRectF(-size.width() / 2, bottom * size.height(), size.width(), height * size.height());
    };
    const auto band = bar(-0.45, 0.9), top = bar(0.45, 0.05), bottom = bar(-0.5, 0.05);
    // 1 for the proportions of the prototype, 48 by 12. A control of 96 by 12 gives 2, which
    // halves the fractions below, so that marks and edges keep their width in relation to the
    // height.
    const double aspect =
        unitSize().width() / unitSize().height() / (prototypeUnitSize().width() / prototypeUnitSize().height());
    const double halfMark = 0.04447 / aspect;
    const double edge = 0.0065 / aspect;
    const Span left {0, edge}, middle {0.5 - halfMark, 0.5 + halfMark}, right {1 - edge, 1};
    const auto quad = [&](const QRectF& place, Span span, const QRectF& texture) {
        return quadOf(place, span, texture, drawMatrix);
    };

    m_looperItem.verticesChanged = true;
    m_looperItem.displayMatrix = drawMatrix;
    m_looperItem.tapeOrder = m_pages.order();
    auto& quads = m_looperItem.looperArrayType;
    const double width = m_fillAreaSize.width(), height = m_fillAreaSize.height();
    const double passed = m_isDisplayingEmpty ? 0 : m_pages.percent();
    quads.background = quad(bar(-0.5, 1), {}, {0, 0, width, height});
    // The order maps screen position to slot, so each quad meets the texture that showPage stored
    // in its slot. With a width of 400 and 0.25 passed, the first page shows its pixels 100 to 400
    // on the left three quarters, and the second its pixels 0 to 100 on the rest.
    quads.tape[m_pages.order()[0]] = quad(band, {0, 1 - passed}, {passed * width, 0, (1 - passed) * width, height});
    quads.tape[m_pages.order()[1]] = quad(band, {1 - passed, 1}, {0, 0, passed * width, height});
    // The negative width mirrors the texture: the left shadow runs from 1 to 0.9, the right one
    // from 0.9 to 1.
    quads.shadows = {
        quad(band, middle, {0, 0, 0.8, 1}), quad(band, left, {1, 0, -0.1, 1}), quad(band, right, {0.9, 0, 0.1, 1})};
    const QRectF cornerAbove(0.85, 0.5, 0.15, 0.5), cornerBelow(0.85, 0, 0.15, 0.5);
    // The last quad is a line through the middle, a thousandth of the control's width.
    quads.looper = {quad(top, left, cornerAbove), quad(bottom, left, cornerBelow), quad(top, right, cornerAbove),
        quad(bottom, right, cornerBelow), quad(top, middle, {0.025, 0.5, 0.8, 0.5}),
        quad(bottom, middle, {0.025, 0, 0.8, 0.5}), quad(band, {0.4995, 0.5005}, {0, 0, 0.01, 1})};
}
