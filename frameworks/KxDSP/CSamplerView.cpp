/*
 * Passes the window's requests on to the sampler's callbacks, and counts changes in m_revision,
 * which the window reads through revision() to learn that its positions are out of date.
 */
#include "frameworks/KxDSP/CSamplerView.h"

#include <algorithm>

#include "frameworks/KxDSP/CHost.h"

CSamplerView::CSamplerView(MakeCallbacks makeCallbacks, void* sampler, int32_t category, int32_t variant)
    : m_sampler(makeCallbacks(sampler)), m_showsFewControls(category != 0 && variant == 0)
{
}

KxDSPEditor* CSamplerView::MakeEditorNSView(int32_t)
{
    m_isOpen = true;
    return this;
}

// Makes the window read all positions again, as one control can move or rename others.
void CSamplerView::SetFaderPos(int32_t, int32_t)
{
    if (m_isOpen && m_numBlocks == 0)
        ++m_revision;
}

void CSamplerView::SetShellBlock(bool isBlocked)
{
    // Changes reported during a block do not raise the revision, so the end of the outermost block
    // raises it once. With two nested blocks, only the second call with false does.
    if ((m_numBlocks += isBlocked ? 1 : -1) == 0 && m_isOpen)
        ++m_revision;
}

int32_t CSamplerView::GetFaderFlags(int32_t control)
{
    // Controls of samplers for one kind of instrument: instrument, volume, attack, release and cutoff.
    constexpr int32_t kFewControls[] = {1, 4, 50, 54, 156};
    constexpr int32_t kHidden = 0x4;
    const bool isHidden = m_showsFewControls && std::ranges::count(kFewControls, control) == 0;
    return m_sampler->GetControlFlags(control) | (isHidden ? kHidden : 0);
}

std::string CSamplerView::text(int32_t control, int32_t position)
{
    return m_sampler->GetControlValueString(control, position);
}

std::optional<int32_t> CSamplerView::positionOfText(int32_t control, const std::string& text)
{
    return m_sampler->MapStringToFaderPosition(control, text);
}

void CSamplerView::move(int32_t control, int32_t position)
{
    // Set before the revision rises, so that a window that sees the new revision reads the new
    // position.
    m_sampler->SetControlValue(control, position);
    ++m_revision;
    m_sampler->SendAutomation(control, AutomationHint::UserMoved);
}
