// The inspector of a knob, fader, button, meter, pedal or pad. In layout mode it shows the control's type, assignment
// and looks; in edit mode its settings on the current node, a table of all its mappings, and the details of the current
// mapping.
//
// One form serves all types: rows that do not apply to a type are hidden.
#pragma once

#include "corvina/Source/Workspace/Controls/Inspectors/WsPAssignmentController.h"

class WsPMixerItem;
class WsPMixerPlugin;

class WsPMixerController : public WsPAssignmentController {
    Q_GADGET
    Q_PROPERTY(bool canHaveColor READ canHaveColor)
    Q_PROPERTY(QStringList pluginTypes READ pluginTypes)
    Q_PROPERTY(QString pluginType READ pluginType WRITE setPluginType)
    Q_PROPERTY(bool hasPluginType READ hasPluginType)
    Q_PROPERTY(QStringList pluginThemes READ pluginThemes)
    Q_PROPERTY(QString pluginTheme READ pluginTheme WRITE setPluginTheme)
    Q_PROPERTY(bool hasPluginThemes READ hasPluginThemes)
    Q_PROPERTY(QString objectName READ objectName WRITE setObjectName)
    Q_PROPERTY(bool showObjectName READ showObjectName WRITE setShowObjectName)
    Q_PROPERTY(int textOptionsPopup READ textOptionsPopup WRITE setTextOptionsPopup)
    Q_PROPERTY(int textAlignment READ textAlignment WRITE setTextAlignment)
    Q_PROPERTY(bool invertDisplay READ invertDisplay WRITE setInvertDisplay)
    Q_PROPERTY(bool invertDisplayEnabled READ invertDisplayEnabled)
    Q_PROPERTY(bool useCustomLabel READ useCustomLabel WRITE setUseCustomLabel)
    Q_PROPERTY(QString customLabel READ customLabel WRITE setCustomLabel)
    Q_PROPERTY(QColor labelColor READ labelColor WRITE setLabelColor)
    Q_PROPERTY(bool overrideLabelColor READ overrideLabelColor WRITE setOverrideLabelColor)
    Q_PROPERTY(bool showInputValue READ showInputValue WRITE setShowInputValue)
    Q_PROPERTY(int patchChangeBehavior READ patchChangeBehavior WRITE setPatchChangeBehavior)
    Q_PROPERTY(QString patchChangeLabelText READ patchChangeLabelText)
    Q_PROPERTY(QString patchChangeDescription READ patchChangeDescription)
    Q_PROPERTY(int controllerBehavior READ controllerBehavior WRITE setControllerBehavior)
    Q_PROPERTY(QString controllerBehaviorDescription READ controllerBehaviorDescription)
    Q_PROPERTY(bool canSetControllerBehavior READ canSetControllerBehavior)
    Q_PROPERTY(QString controllerBehaviorTooltip READ controllerBehaviorTooltip)

    Q_PROPERTY(bool isMappedToNote READ isMappedToNote)
    Q_PROPERTY(bool enableSegmentedControls READ enableSegmentedControls)
    Q_PROPERTY(bool canEditRange READ canEditRange)
    Q_PROPERTY(bool canEditYRange READ canEditYRange)
    Q_PROPERTY(bool showsRangeFields READ showsRangeFields)
    Q_PROPERTY(bool showsRangeMenus READ showsRangeMenus)
    Q_PROPERTY(QString rangeLowLabel READ rangeLowLabel)
    Q_PROPERTY(QString rangeHighLabel READ rangeHighLabel)
    Q_PROPERTY(QString rangeIsFlippedStatusTooltip READ rangeIsFlippedStatusTooltip)
    Q_PROPERTY(bool momentaryType READ momentaryType WRITE setMomentaryType)
    Q_PROPERTY(bool enableMomentaryCheckBox READ enableMomentaryCheckBox)
    Q_PROPERTY(bool canBeMomentary READ canBeMomentary)
    Q_PROPERTY(bool hasVelocityOffset READ hasVelocityOffset)
    Q_PROPERTY(int velocityOffset READ velocityOffset WRITE setVelocityOffset)
    Q_PROPERTY(bool canFollowFirstMapping READ canFollowFirstMapping)
    Q_DECLARE_TR_FUNCTIONS(WsPMixerController)
public:
    using WsPAssignmentController::WsPAssignmentController;
    const QMetaObject& keys() const override { return staticMetaObject; }

    // ---- The layout's settings -------------------------------------------------------------------------------------

    bool isDisplayOnly() const override;
    bool canHaveColor() const;
    // The display names of the types that the control can be converted to; its own is empty if it is none of these. A
    // conversion replaces this inspector a little later.
    QStringList pluginTypes() const;
    QString pluginType() const;
    void setPluginType(const QString& name);
    bool hasPluginType() const { return !pluginType().isEmpty(); }
    QStringList pluginThemes() const;
    QString pluginTheme() const;
    void setPluginTheme(const QString& name);
    bool hasPluginThemes() const { return pluginThemes().size() > 1; }

    QString objectName() const;
    void setObjectName(const QString& name);
    bool showObjectName() const;
    void setShowObjectName(bool shows);
    // Which texts of the mapping the label shows: a tag of the menu, or -1 if there is none.
    int textOptionsPopup() const;
    void setTextOptionsPopup(int tag);
    int textAlignment() const;
    void setTextAlignment(int alignment);
    bool invertDisplay() const;
    void setInvertDisplay(bool inverts);
    // True only for organ drawbars.
    bool invertDisplayEnabled() const;

    // The rows of the layout's inspector for the hardware label.
    static void addHardwareLabelRows(Form& form);
    static constexpr char hardwareLabelField[] = "hardwareLabelField";  // the object name of its text field

    // ---- The node's settings ---------------------------------------------------------------------------------------

    bool useCustomLabel() const;
    void setUseCustomLabel(bool uses);
    QString customLabel() const;
    void setCustomLabel(const QString& label);
    QColor labelColor() const;
    // Also switches the label colour on.
    void setLabelColor(const QColor& color);
    bool overrideLabelColor() const;
    void setOverrideLabelColor(bool overrides);
    bool showInputValue() const;
    void setShowInputValue(bool shows);

    // The numbers are explained in WsPMixerPlugin.h. The description functions explain them to the user.
    int patchChangeBehavior() const;
    void setPatchChangeBehavior(int behavior);
    QString patchChangeLabelText() const;
    QString patchChangeDescription() const { return patchChangeDescriptionForBehavior(patchChangeBehavior()); }
    QString patchChangeDescriptionForBehavior(int behavior) const;
    int controllerBehavior() const;
    void setControllerBehavior(int behavior);
    QString controllerBehaviorDescription() const { return controllerBehaviorDescriptionForTag(controllerBehavior()); }
    static QString controllerBehaviorDescriptionForTag(int behavior);
    // True for a controller of type Absolute, which reports its position.
    bool canSetControllerBehavior() const;
    QString controllerBehaviorTooltip() const;

    // ---- The current mapping: WsPMixerControllerMappings.cpp -------------------------------------------------------

    bool supportsMultimappings() const override { return true; }
    virtual bool isMappedToNote() const { return false; }
    // True if the target has a range that can be limited, inverted and curved.
    static bool enableSegmentedControlsForMapping(const WsParameterMapping& mapping);
    // False if that range cannot be limited: that of the current patch goes from the first to the last one.
    static bool canLimitRangeOfMapping(const WsParameterMapping& mapping);
    bool enableSegmentedControls() const;
    bool canEditRange() const;
    bool canEditYRange() const override;
    bool canOpenGraph() const override;
    static QString rangeIsFlippedStatusTooltipForMapping(const WsParameterMapping& mapping);
    QString rangeIsFlippedStatusTooltip() const;

    bool showsRangeFields() const { return !isMappedToNote() && enableSegmentedControls() && !usePopupRange(); }
    bool showsRangeMenus() const { return !isMappedToNote() && enableSegmentedControls() && usePopupRange(); }
    // Titles for the ends of the range, which are swapped while the range is inverted.
    QString rangeLowLabel() const { return rangeLabels()[rangeIsFlipped() ? 1 : 0]; }
    QString rangeHighLabel() const { return rangeLabels()[rangeIsFlipped() ? 0 : 1]; }

    bool momentaryType() const;
    void setMomentaryType(bool isMomentary);
    bool enableMomentaryCheckBox() const;
    // False for targets that each press moves by a step.
    bool canBeMomentary() const;
    virtual bool hasVelocityOffset() const { return false; }
    int velocityOffset() const;
    void setVelocityOffset(int offset);
    // True if the current mapping is not the first one, and so can derive its graph from it.
    bool canFollowFirstMapping() const;

protected:
    std::unique_ptr<QWidget> newLayoutView() override;
    Views newEditViews() override;
    void awakeEditInspector() override;
    void parameterMappingChanged(bool isNewMapping) override;
    // In edit mode a colour that was chosen for a node is shown only if the user switches it on.
    bool choosingColorShowsIt() const override { return mode() != Mode::Edit; }
    WsPMixerPlugin& control() const;

private:
    std::shared_ptr<WsPMixerItem> item() const;
    QStringList pluginTypeKeys() const;
    QStringList rangeLabels() const;

    std::unique_ptr<QWidget> newNodeView();
    std::unique_ptr<Form> newLooksForm();
    std::unique_ptr<Form> newBehaviorForm();
    std::unique_ptr<Form> newMappingForm();
};
