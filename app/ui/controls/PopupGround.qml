import QtQuick
import Korvel.Ui

// The ground of what opens over a page: it stands out from the cards below it without a shadow.
Rectangle {
    radius: Theme.radiusControl
    color: AppPalette.isDark ? AppPalette.raisedSurface : AppPalette.surface
    border.color: AppPalette.isDark
        ? Qt.tint(AppPalette.border, AppPalette.pressTint) : AppPalette.border
}
