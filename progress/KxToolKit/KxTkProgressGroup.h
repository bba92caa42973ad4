// A group of progress bars, one above the other in one view. Main thread only.
//
//     KxTkProgressGroup group(KxTkToolkit::Pro);
//     layout->addWidget(group.progressGroupView());
//     const auto bar = group.createProgressBar();
//     group.setLabelForProgressBar(tr("Copying"), bar);
//     group.setVisibilityForProgressBar(true, bar);
//
// A new bar is hidden and indeterminate, has no texts and goes from 0 to 1. Functions for a bar that is not in the
// group do nothing and return false or nullopt.
#pragma once

#include <QPointer>
#include <QSize>
#include <QWidget>
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <vector>

#include "platform/base/NotificationName.h"
#include "platform/model/application/DelayedCalls.h"

class ProgressBar;
class QString;

using KxTkPBarID = uint32_t;
constexpr KxTkPBarID KxTkPBarInvalidID = 0;
constexpr const char* KxTkProgressBarIDQueryKey = "KxTkProgressBarIDQueryKey";

// The user has requested to abort. The sender is the bar or, if no specific bar is meant, a window.
struct KxTkProgressAbort {
    std::optional<KxTkPBarID> progressID;
};
constexpr NotificationName<KxTkProgressAbort> KxTkProgressAbortNotification {"KxTkProgressAbortNotification"};

enum class KxTkToolkit : int32_t {
    Pro = 0,  // small texts
    Standard = 1
};

// Implemented by the code that displays the view.
class KxTkProgressGroupClient {
public:
    virtual ~KxTkProgressGroupClient() = default;
    virtual void willChangeGroupViewSize() {}
    virtual void didChangeGroupViewSizeFromTo(QSize /*from*/, QSize /*to*/) {}
    virtual void didRemoveProgressBar(KxTkPBarID) {}
    virtual void didChangeProgressBarVisibility(KxTkPBarID) {}
};

class KxTkProgressGroup {
public:
    explicit KxTkProgressGroup(KxTkToolkit toolkit = KxTkToolkit::Standard);
    ~KxTkProgressGroup();
    KxTkProgressGroup(const KxTkProgressGroup&) = delete;
    KxTkProgressGroup& operator=(const KxTkProgressGroup&) = delete;

    // Destroyed with the group, or earlier with its window; all bars are then lost, and no new ones can be created. Its
    // height depends on the visible bars, which are shown in order of creation.
    QWidget* progressGroupView() const;
    // The client must outlive the group, or be reset to null.
    KxTkProgressGroupClient* client() const { return m_client; }
    void setClient(KxTkProgressGroupClient* client) { m_client = client; }

    // Identifiers are unique in the program.
    KxTkPBarID createProgressBar();
    // The bar stays visible until its minimum display time is over.
    bool removeProgressBar(KxTkPBarID bar);
    bool progressBarExists(KxTkPBarID bar) const { return find(bar); }
    // Whether new bars, in all groups, have a button that posts KxTkProgressAbortNotification.
    static void showAbortButtons(bool areShown);

    // Values are clamped to the range. Setting the minimum above the maximum, or vice versa, moves both.
    bool setProgressForProgressBar(double value, KxTkPBarID bar);
    bool setMinValueForProgressBar(double value, KxTkPBarID bar);
    bool setMaxValueForProgressBar(double value, KxTkPBarID bar);
    bool setIndeterminateForProgressBar(bool isIndeterminate, KxTkPBarID bar);
    bool setLabelForProgressBar(const QString& label, KxTkPBarID bar);
    // A second line, below the bar.
    bool setProgressInfoForProgressBar(const QString& info, KxTkPBarID bar);
    bool setAbortButtonEnabledForProgressBar(bool isEnabled, KxTkPBarID bar);
    bool setVisibilityForProgressBar(bool isVisible, KxTkPBarID bar);

    // The completed fraction, from 0 to 1.
    std::optional<double> getFractionalProgressForProgressBar(KxTkPBarID bar) const;
    std::optional<bool> getIsIndeterminateForProgressBar(KxTkPBarID bar) const;
    std::optional<bool> getVisibilityForProgressBar(KxTkPBarID bar) const;
    // In ascending order.
    std::vector<KxTkPBarID> getVisibleProgressBars() const;
    uint32_t countVisibleProgressBars() const { return uint32_t(getVisibleProgressBars().size()); }

    // ---- Offered: Corvina does not call these ----

    bool cancelAbortForProgressBar(KxTkPBarID bar);
    // Shows the bar when its progress is set the next time.
    bool setProgressBarVisibleOnNextUpdate(KxTkPBarID bar);
    std::optional<bool> getAbortedForProgressBar(KxTkPBarID bar) const;
    void removeAllProgressBars();
    // Seconds; 0 at first.
    void setMinimumDisplayTime(double time) { m_minimumDisplayTime = time; }
    std::optional<double> getProgressForProgressBar(KxTkPBarID bar) const;
    std::optional<double> getMinValueForProgressBar(KxTkPBarID bar) const;
    std::optional<double> getMaxValueForProgressBar(KxTkPBarID bar) const;
    std::optional<bool> getAbortButtonEnabledForProgressBar(KxTkPBarID bar) const;
    uint32_t countProgressBars() const { return uint32_t(m_bars.size()); }

private:
    struct Record;
    ProgressBar* find(KxTkPBarID bar) const;
    bool change(KxTkPBarID bar, const std::function<void(Record&)>& change);
    void finishRemoving(KxTkPBarID bar);
    void updateGroupViewContent();

    const KxTkToolkit m_toolkit;
    const QPointer<QWidget> m_view;
    std::map<KxTkPBarID, Record> m_bars;
    KxTkProgressGroupClient* m_client = nullptr;
    double m_minimumDisplayTime = 0;
    DelayedCalls m_delayed;
};
