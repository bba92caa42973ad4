/*
 * Gives screen readers a tree for the drawn stage: the view is the parent, and its parts are
 * either the tuner alone or the controls, followed by the plates in layout mode. Parts are named
 * by identity, and the state, place and words of a control are looked up at each call, so they
 * follow the current patch and window mode. The factory must be installed before Qt builds an
 * interface for the view. After that, a change of the selection is passed to the view's interface,
 * which sends a focus event for the active part.
 */
#include "corvina/Source/Workspace/Standard/Window/StageAccessibility.h"

#include <QPointer>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Window/SpokenTexts.h"
#include "corvina/Source/Mappings/WsController.h"
#include "corvina/Source/Mappings/WsMapping.h"
#include "corvina/Source/Mappings/WsParameterMapping.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Models/Dictionaries/WsMaskedDictionary.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginObjectKeys.h"
#include "corvina/Source/Workspace/Controls/Decoration/WsPTextPlugin.h"
#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPMIDIChannel.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerPlugin.h"
#include "corvina/Source/Workspace/Controls/Tuner/SpokenPitch.h"
#include "corvina/Source/Workspace/Standard/Window/WsPerformanceView.h"
#include "corvina/Source/Workspace/Standard/Window/WsStandardWorkspaceController.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"
#include "platform/ui/AccessibleWithParts.h"

namespace {

// A control with its state in the current patch. Screen readers cannot change it.
class AccessibleControl : public AccessiblePart, public QAccessibleValueInterface {
public:
    // Keeps the identity instead of the control itself, so that the object can outlive the control
    // and report itself invalid.
    AccessibleControl(WsPerformanceView* view, const Key& identity) : m_view(view), m_identity(identity) {}

    bool isValid() const override { return control() != nullptr; }
    // "Unknown" to screen readers; without a role it would be invalid to them.
    QAccessible::Role role() const override { return QAccessible::UserRole; }

    QAccessible::State state() const override
    {
        QAccessible::State state;
        state.invalid = !isValid();
        state.readOnly = true;
        // The active control counts as focused even if the view itself lacks the keyboard focus;
        // tellOfSelection() checks that separately.
        state.focused = isValid() && m_view->standardWorkspaceController().activePluginIdentity() == m_identity;
        return state;
    }

    QRect rect() const override
    {
        const auto shown = control();
        if (!shown)
            return {};
        // The stage counts pixels from the lower edge.
        const auto pixels = shown->extendedObjectType().value(WsPluginObjectViewRectKey).toRectF();
        // The stored rectangle is in device pixels, while Qt wants logical ones from the top. With
        // a scale of 2 and a view 400 high, a control from 100 to 200 pixels above the lower edge
        // gets its top at 400 - 200 / 2 = 300 and a height of 50.
        const double scale = m_view->devicePixelRatioF();
        const QPointF topLeft(pixels.left() / scale, m_view->height() - pixels.bottom() / scale);
        return {m_view->mapToGlobal(topLeft).toPoint(), (pixels.size() / scale).toSize()};
    }

    QString text(QAccessible::Text kind) const override
    {
        const auto shown = control();
        if (!shown)
            return {};
        switch (kind) {
        // While the layout is edited, the name tells what the control is assigned to; otherwise it
        // tells what the control does in the patch.
        case QAccessible::Name: return isInLayoutMode() ? assignment() : purposeOf(*shown);
        case QAccessible::Description: {
            // Begins with the value, because Qt does not pass QAccessible::Value on to screen readers on Linux.
            QStringList parts {
                valueText(), labelOf(*shown), shown->objectType().value(WsPluginImageNameKey).toString().toLower()};
            // Any of the three may be empty, and joining them as they are would leave stray
            // commas: without a label, "50%" and "knob" become "50%, knob".
            parts.removeAll(QString());
            return parts.join(", ");
        }
        case QAccessible::Value: return valueText();
        default: return {};
        }
    }

    void* interface_cast(QAccessible::InterfaceType type) override
    {
        // Offers numbers only for a control that is mapped to a parameter. Without this, valueOf()
        // would present unmapped controls as standing at 0 in a range from 0 to 0.
        return type == QAccessible::ValueInterface && parameterMapping() ? static_cast<QAccessibleValueInterface*>(this)
                                                                         : nullptr;
    }
    QVariant currentValue() const override { return valueOf(&WsParameterMapping::longValue); }
    QVariant minimumValue() const override { return valueOf(&WsParameterMapping::rangeLow); }
    QVariant maximumValue() const override { return valueOf(&WsParameterMapping::rangeHigh); }
    QVariant minimumStepSize() const override { return 1; }
    // Must exist for the interface, but stays empty because the state says read-only.
    void setCurrentValue(const QVariant&) override {}

private:
    QWidget* view() const override { return m_view; }
    // Null if the view is gone, no workspace is loaded, or the workspace has no control of this
    // identity. The other methods rely on this check before they use the view.
    std::shared_ptr<WsPluginFactory> control() const
    {
        const auto* stage = m_view ? m_view->standardWorkspaceController().standardWorkspace() : nullptr;
        if (!stage)
            return nullptr;
        auto found = m_found.lock();
        // The remembered control is searched for again once it has been deleted, belongs to
        // another workspace or has changed its identity. The weak pointer keeps this object from
        // prolonging the control's life.
        if (!found || found->standardWorkspace() != stage || found->identity() != m_identity)
            m_found = found = stage->pluginForIdentity(m_identity);
        return found;
    }
    WsWorkspaceManager& manager() const { return *m_view->standardWorkspaceController().workspaceManager(); }
    bool isInLayoutMode() const { return m_view->standardWorkspaceController().windowMode() == WsWindowMode::Layout; }

    std::shared_ptr<WsParameterMapping> parameterMapping() const
    {
        // isValid() has to come first, since manager() dereferences the view without a check.
        const auto node = isValid() ? manager().currentNode() : nullptr;
        const auto mappings = node ? node->effectiveParameterMappingsForPluginIdentity(m_identity) : WsMappings();
        // A control can have several mappings in a patch; the first one alone supplies the value,
        // the range and the purpose.
        return mappings.isEmpty() ? nullptr : mappings.first()->parameterMapping();
    }
    QString valueText() const
    {
        // Empty in layout mode, where the control is described by its assignment and not by what
        // it does in the patch.
        const auto mapping = isInLayoutMode() ? nullptr : parameterMapping();
        return mapping ? mapping->stringValue() : QString();
    }
    // Takes the getter as a member pointer, so that value, minimum and maximum share one lookup
    // and one fallback of 0.
    int valueOf(int32_t (WsParameterMapping::*value)() const) const
    {
        const auto mapping = parameterMapping();
        return mapping ? (*mapping.*value)() : 0;
    }

    QString assignment() const
    {
        // Used only if the control is not a listener, whose own name takes precedence. Without a
        // controller the name stays empty.
        const auto controller = manager().controllerForPluginIdentity(m_identity);
        // Keyboards and lamps have no message of their own, but a name that the user knows them by.
        if (const auto listener = std::dynamic_pointer_cast<WsPMIDIChannel>(control()))
            return listener->name();
        return controller ? controller->accessibilityDescription() : QString();
    }
    QString purposeOf(const WsPluginFactory& shown) const
    {
        // A text control is named by the text it shows, and a mixer control by its parameter.
        // Other kinds get no name here.
        if (dynamic_cast<const WsPTextPlugin*>(&shown))
            return shown.extendedObjectType().value(WsPluginObjectDescriptionKey).value<AttributedString>().string();
        const auto mapping = dynamic_cast<const WsPMixerPlugin*>(&shown) ? parameterMapping() : nullptr;
        return mapping ? mapping->accessibilityDescription() : QString();
    }

    // What the user calls it. The buttons of several songs have the same purpose, "Play in Playback".
    QString labelOf(const WsPluginFactory& shown) const
    {
        // The custom label comes from the patch's performance settings, which may be missing, and
        // is left out in layout mode.
        const auto settings = isInLayoutMode() ? nullptr : shown.performanceDict();
        return settings ? settings->effectiveObjectForKey("customLabel").toString() : QString();
    }

    QPointer<WsPerformanceView> m_view;
    Key m_identity;
    mutable std::weak_ptr<WsPluginFactory> m_found;  // searched only once: each call asks for all controls of the stage
};

// The tuner, which covers the controls while it is on.
class AccessibleTuner : public AccessiblePart {
public:
    explicit AccessibleTuner(WsPerformanceView* view) : m_view(view) {}

    bool isValid() const override { return m_view && isShown(*m_view); }
    QAccessible::Role role() const override { return QAccessible::StaticText; }
    QAccessible::State state() const override
    {
        QAccessible::State state;
        state.invalid = !isValid();
        state.readOnly = true;
        return state;
    }
    QRect rect() const override { return m_view ? QRect(m_view->mapToGlobal(QPoint()), m_view->size()) : QRect(); }
    QString text(QAccessible::Text kind) const override
    {
        if (kind == QAccessible::Name)
            return WsPerformanceView::tr("Tuner");
        // Also the description, because Qt does not pass QAccessible::Value on to screen readers on Linux.
        const bool isReading = kind == QAccessible::Value || kind == QAccessible::Description;
        // The words are made anew from the latest reading at each request. Once the tuner is
        // hidden the text is empty.
        return isReading && isValid() ? SpokenPitch::text(readingOf(*m_view)) : QString();
    }

    static bool isShown(const WsPerformanceView& view)
    {
        const auto* stage = view.standardWorkspaceController().standardWorkspace();
        return stage && stage->showingHUD();
    }

private:
    static TunerReading readingOf(const WsPerformanceView& view)
    {
        const auto* document = view.standardWorkspaceController().document();
        // Without a document or a detected note, an empty reading goes to SpokenPitch.
        const auto heard = document ? document->mixerModel()->getTunerNoteCentsOctave() : std::nullopt;
        return heard ? TunerReading {heard->note, heard->cents, heard->octave} : TunerReading();
    }
    QWidget* view() const override { return m_view; }

    QPointer<WsPerformanceView> m_view;
};

// The view's own interface. Its parts are keyed by control identity; parts() lists the keys,
// partCount() counts them and newInterface() builds the object for one of them.
class AccessibleStage : public AccessibleWithParts<Key> {
public:
    explicit AccessibleStage(WsPerformanceView* view) : AccessibleWithParts(view, QAccessible::Grouping) {}

    QString text(QAccessible::Text kind) const override
    {
        if (kind == QAccessible::Name)
            return WsPerformanceView::tr("Workspace");
        if (kind != QAccessible::Description)
            return QAccessibleWidget::text(kind);
        switch (view()->standardWorkspaceController().windowMode()) {
        case WsWindowMode::Layout: return WsPerformanceView::tr("Layout, assign and position objects.");
        case WsWindowMode::Edit: return WsPerformanceView::tr("Edit, map and setup patches.");
        case WsWindowMode::Perform: return WsPerformanceView::tr("Perform, play your gig.");
        case WsWindowMode::FullScreen: return WsPerformanceView::tr("Live, full screen.");
        case WsWindowMode::None: return WsPerformanceView::tr("Invalid, error has occurred.");
        }
        return QAccessibleWidget::text(kind);
    }

    void tellOfSelection()
    {
        // Without the keyboard focus nothing counts as active, so that a selection changed from
        // elsewhere does not pull the screen reader to the stage.
        auto* active = view()->hasFocus() ? focusChild() : nullptr;
        const auto id = active ? QAccessible::uniqueId(active) : 0;
        // The new id is stored even when nothing is said. A second call for the same control is
        // therefore silent, but a call made without focus stores 0, and the control is told again
        // once the focus is back.
        if (id == std::exchange(m_toldOf, id) || !active)
            return;
        // The event names the part, not the view, since the keyboard focus of the widget itself
        // does not move.
        QAccessibleEvent event(active, QAccessible::Focus);
        QAccessible::updateAccessibility(&event);
        const auto& stage = view()->standardWorkspaceController();
        const auto control = stage.standardWorkspace()->pluginForIdentity(stage.activePluginIdentity());
        // Comes after the focus event, so that the remark follows the control it is about. Only
        // edit mode has it.
        if (stage.windowMode() == WsWindowMode::Edit && control && !control->isMappedToParameter())
            announce(WsPerformanceView::tr("Moves nothing in this patch"));  // what its mark tells those who see it
    }

private:
    WsPerformanceView* view() const { return static_cast<WsPerformanceView*>(widget()); }

    // The tuner's key is empty.
    QList<Key> parts() const override
    {
        // While the tuner is on, it is the only part, so the covered controls cannot be reached.
        if (AccessibleTuner::isShown(*view()))
            return {Key()};
        QList<Key> identities;
        const auto* stage = view()->standardWorkspaceController().standardWorkspace();
        for (const auto& control : stage ? stage->viewObjectsInReadingOrder() : WsStandardWorkspace::Controls())
            identities.append(control->identity());
        // Plates follow all the controls, whatever their place on the stage.
        for (const auto& plate : selectablePlates())
            identities.append(plate->identity());
        return identities;
    }
    // Has to agree with the length of parts(), but avoids sorting into reading order. With 12
    // controls and 2 plates it gives 14 in layout mode, 12 in the other modes and 1 while the
    // tuner is on.
    int partCount() const override
    {
        const auto* stage = view()->standardWorkspaceController().standardWorkspace();
        return AccessibleTuner::isShown(*view()) ? 1
            : stage                              ? int(stage->viewObjects().size() + selectablePlates().size())
                                                 : 0;
    }
    // Glass Plates, to which Tab also leads while the layout is edited.
    WsStandardWorkspace::Controls selectablePlates() const
    {
        const auto& controller = view()->standardWorkspaceController();
        const auto* stage = controller.standardWorkspace();
        return stage && controller.windowMode() == WsWindowMode::Layout ? stage->backgroundObjects()
                                                                        : WsStandardWorkspace::Controls();
    }
    AccessiblePart* newInterface(const Key& identity) const override
    {
        // The counterpart of the empty key in parts(); a control must never have an empty
        // identity, or it would be taken for the tuner.
        if (identity == Key())
            return new AccessibleTuner(view());
        return new AccessibleControl(view(), identity);
    }
    bool listsWidgets() const override { return false; }  // they only draw the controls

    // The id of the part last told as focused, or 0 for none. It lasts between calls because Qt
    // keeps the interface of a widget for reuse.
    QAccessible::Id m_toldOf = 0;
};

}  // namespace

void showStageToScreenReaders()
{
    // A local static is initialised only once, so further calls do not install a second factory.
    static const bool isInstalled = [] {
        QAccessible::installFactory([](const QString& className, QObject* object) -> QAccessibleInterface* {
            // Qt asks the factory about objects of other classes, too. Null leaves those to other
            // factories.
            auto* view = className == "WsPerformanceView" ? qobject_cast<WsPerformanceView*>(object) : nullptr;
            return view ? new AccessibleStage(view) : nullptr;
        });
        return true;
    }();
    Q_UNUSED(isInstalled);
}

void tellScreenReadersOfSelection(WsPerformanceView& view)
{
    // Without a screen reader, no interface is created just for this.
    if (!QAccessible::isActive())
        return;
    // The cast gives null if Qt has no interface for the view or has one of another type.
    if (auto* stage = dynamic_cast<AccessibleStage*>(QAccessible::queryAccessibleInterface(&view)))
        stage->tellOfSelection();
}
