import QtQuick
import Korvel.Shell
import Korvel.Ui

// The root of the window's content: what frames every page.
Item {
    Loader {
        id: strip

        width: parent.width
        // Elsewhere the window keeps the title bar of its system.
        active: Qt.platform.os === "osx"
        sourceComponent: WindowTitleStrip { }
    }

    WindowLayers {
        anchors.fill: parent
        anchors.topMargin: strip.height

        StartupGate { anchors.fill: parent }
    }

    // Made when it first covers something.
    Loader {
        id: vaultCover

        anchors.fill: parent
        active: false
        source: "VaultCover.qml"

        Connections {
            target: StartupGateState
            function onPageChanged() {
                if (StartupGateState.isCovered)
                    vaultCover.active = true;
            }
        }
    }

    // Made at the first lock.
    Loader {
        id: lock

        function cover() {
            if (SecurityProvider.isCovering)
                active = true;
        }

        anchors.fill: parent
        active: false
        source: "AppLockScreen.qml"
        Component.onCompleted: cover()

        Connections {
            target: SecurityProvider
            function onChanged() { lock.cover(); }
        }
    }
}
