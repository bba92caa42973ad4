// The waveform: shows the sound of a Playback or Loopback plug-in as a tape that runs under a play line, with a ruler
// and the file's markers. What it shows comes from its first mapping, a WsLooperDataMapping. Without one the tape is
// empty.
#pragma once

#include "corvina/Source/Workspace/Controls/Base/WsPAttributesModel.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginOpenGL.h"
#include "corvina/Source/Workspace/Controls/Waveform/LoopPages.h"
#include "corvina/Source/Workspace/Controls/Waveform/WsPLTapeMachine.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRLooperItem.h"

class KxDSPFileMarkersDataSource;
class KxDSPWaveformDataSource;
class WsLooperDataMapping;
class WsPLooperModel;
class WsRenderHost;
class WsRenderNode;

class WsPLooperPlugin : public WsPluginOpenGL, public WsColoredControl {
public:
    static std::unique_ptr<WsRenderNode> newRenderNodeInWorkspace(WsRenderHost& workspace);

    // Main thread.
    bool hideRuler() const;
    void setHideRuler(bool hides);
    QColor objectColor() const override;
    void setObjectColor(const QColor& color) override;
    bool overrideObjectColor() const override;
    void setOverrideObjectColor(bool overrides) override;

    void didEnterWorkspace() override;
    void teardown() override;
    QSizeF prototypeUnitSize() const override { return {48, 12}; }
    QSizeF minSize() const override { return {6, 2}; }
    QVariantMap objectType() const override;
    WsStageLayer layer() const override;

    // One page of the sound, as a picture.
    QImage textureImageStartingAtDuration(double start, double duration);

    // ---- Offered: Corvina does not call these ----

    // State after the last tick. Read it on the calculate thread, or while that thread is paused.
    const WsRLooperItem& looperItem() const { return m_looperItem; }

protected:
    std::shared_ptr<WsPluginModel> newModel() const override;
    std::shared_ptr<WsPluginController> newController() override;
    void loadPerformanceDataDict(WsMaskedDictionary& settings) override;
    void calculateWithIntervalTransformMatrixRegenerate(
        double interval, const WsMatrix& drawMatrix, bool regenerate) override;

private:
    WsPLooperModel& model() const;
    void repaint();
    void followMapping();
    void followSources();
    bool updateSize();
    bool updatePages(bool isNew);
    void showPage(unsigned slot, const QImage& page);
    void showEmptyTape();
    void layOut(const WsMatrix& drawMatrix);

    std::atomic<bool> m_needsMapping = true;
    std::atomic<bool> m_needsSources = true;  // the mapping's sources may have changed
    std::atomic<bool> m_needsMarkers = true;
    std::atomic<bool> m_needsPages = true;

    // Used only by the calculate thread.
    std::shared_ptr<WsLooperDataMapping> m_mapping;
    Observation m_mappingObservation;
    std::shared_ptr<KxDSPWaveformDataSource> m_dataSource;
    std::shared_ptr<KxDSPFileMarkersDataSource> m_markersSource;
    std::vector<Observation> m_sourceObservations;
    WsPLTapeMachine m_tapeMachine;
    LoopPages m_pages;
    QSize m_fillAreaSize;  // pixels
    double m_totalDuration = 0;
    double m_lastPosition = 0;
    bool m_isDisplayingEmpty = false;
    WsRLooperItem m_looperItem;
};
