import QtQuick
import Korvel.Store
import Korvel.Ui

// Tells below a form why the key store does not do its work, with a way to ask it again.
Column {
    visible: StoreStatus.problemKey !== ""
    spacing: Theme.spaceXs

    AppText {
        width: parent.width
        text: StoreStatus.problemKey === "" ? ""
            : Tr.text(StoreStatus.problemKey, {path: StoreStatus.filePath})
        size: Theme.fontSmall
        secondary: true
        wrapMode: Text.Wrap
    }
    AppButton {
        kind: AppButton.Plain
        dense: true
        text: Tr.text("store_retry")
        onClicked: StoreStatus.retry()
    }
}
