/*
 * Builds a frameless dialog from a picture, a separator and a row of texts, and runs it until it
 * is closed. The button at the end of the row switches one label between two version texts, both
 * made in toggleAlternateVersion.
 */
#include "corvina/Source/Controllers/Help/WsAboutPanel.h"

#include <QBoxLayout>
#include <QLabel>
#include <QToolButton>

#include "corvina/Source/Controllers/Help/WsSplashView.h"
#include "corvina/Source/Controllers/WsApplication.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "frameworks/Tessel/theme.h"

// The panel lives on the stack for the duration of exec, so each call builds a new one.
void WsAboutPanel::showAboutPanel() { WsAboutPanel().exec(); }

WsAboutPanel::WsAboutPanel()
    : QDialog(QApplication::activeWindow(), Qt::Dialog | Qt::FramelessWindowHint), m_buildVersionText(new QLabel)
{
    setWindowTitle(tr("About Corvina"));
    auto* picture = new WsSplashView(true);
    connect(picture, &WsSplashView::clicked, this, &QDialog::accept);
    auto* version = new QLabel(tr("%1 %2").arg(WsPreferences::appDisplayName(), QCoreApplication::applicationVersion()));
    auto* alternate = new QToolButton;
    alternate->setText("…");
    // The visible text is only an ellipsis, which tells a screen reader nothing.
    alternate->setAccessibleName(tr("Version of the Widgets"));
    alternate->setAutoRaise(true);
    alternate->setCheckable(true);
    connect(alternate, &QToolButton::toggled, this, &WsAboutPanel::toggleAlternateVersion);
    // The button starts unchecked and sends no signal for that, so the first text is set directly.
    toggleAlternateVersion(false);

    auto* texts = new QHBoxLayout;
    texts->setContentsMargins(12, 6, 12, 6);
    texts->addWidget(version);
    texts->addStretch();
    texts->addWidget(m_buildVersionText);
    texts->addWidget(alternate);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
    layout->setSpacing(0);
    // The dialog follows the size hint of its layout, and so adapts when the button brings a
    // longer or shorter text.
    layout->setSizeConstraint(QLayout::SetFixedSize);
    layout->addWidget(picture);
    layout->addWidget(new WsSplashSeparator);
    layout->addLayout(texts);
}

void WsAboutPanel::toggleAlternateVersion(bool isOn)
{
    // One decimal is always shown: 3 becomes "3.0".
    m_buildVersionText->setText(isOn ? tr("Tessel %1, Qt %2").arg(TesselVersionNumber, 0, 'f', 1).arg(qVersion())
                                     : tr("Build %1").arg(WsApplication::versionCreditsString()));
}
