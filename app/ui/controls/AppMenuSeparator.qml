import QtQuick
import QtQuick.Templates as T
import Korvel.Ui

// Parts the entries of an AppMenu.
T.MenuSeparator {
    implicitWidth: 1
    implicitHeight: 2 * Theme.spaceXs + 1
    topPadding: Theme.spaceXs
    bottomPadding: Theme.spaceXs
    contentItem: Rectangle {
        implicitHeight: 1
        color: AppPalette.border
    }
}
