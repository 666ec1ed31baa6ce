import QtQuick
import Korvel.Ui

// The ground that screens are drawn on.
Rectangle {
    color: AppPalette.background

    Component.onCompleted: {
        PageStack.setHost(this);
        DialogService.setHost(this);
    }
}
