// A part of a channel strip that looks different while the strip is selected. Main thread only.
#pragma once

#include "corvina/Source/Mixer/Views/Strip/WsMixerResourceProvider.h"
#include "platform/ui/Cell.h"

class MixerCell : public Cell {
public:
    bool isHighlighted() const { return m_isHighlighted; }
    void setHighlighted(bool isHighlighted)
    {
        if (std::exchange(m_isHighlighted, isHighlighted) != isHighlighted)
            setNeedsDisplay();
    }

protected:
    const Picture& image(MixerImage id) const
    {
        return WsMixerResourceProvider::sharedInstance().imageWithID(id, m_isHighlighted);
    }
    static QColor color(MixerColor id) { return WsMixerResourceProvider::sharedInstance().colorWithID(id); }

private:
    bool m_isHighlighted = false;
};
