import QtQuick
import Korvel.Store
import Korvel.Ui

// A page for a recovery code that replaces another one. Only its button ends it: a code that nobody
// saved may not come into force.
AppPage {
    id: root

    required property string code
    required property string titleKey
    required property string descriptionKey

    hasBack: false
    hasUnsavedEntries: true // the password that belongs to the code
    title: Tr.text(titleKey)

    AppScrollView {
        anchors.fill: parent

        Item {
            width: parent.width
            implicitHeight: panel.height + 2 * Theme.spaceXxl

            RecoveryCodePanel {
                id: panel

                anchors.horizontalCenter: parent.horizontalCenter
                y: Theme.spaceXxl
                width: Math.min(560, parent.width - 2 * Theme.spaceXxl)
                code: root.code
                title: Tr.text(root.titleKey)
                description: Tr.text(root.descriptionKey)
                onFinished: root.finished(true)
            }
        }
    }
}
