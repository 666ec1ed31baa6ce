import QtQuick
import Korvel.Account
import Korvel.Ui

// A user's photo or, without one, the picture of a preset. Whoever is signed out has neither.
Item {
    id: root

    property string address
    property string presetId
    property int size: 40
    property bool isSignedIn: true
    // Where there are no accounts at all.
    property bool isPlain: false

    readonly property var preset: AuthSessionController.avatarPresets.find(preset => preset.id === presetId)
        ?? AuthSessionController.avatarPresets[0]
    // Anything else could be a file of this machine.
    readonly property bool isPicture: /^(data:image\/|https?:)/.test(address)
    readonly property bool hasPhoto: photo.isReady

    implicitWidth: size
    implicitHeight: size
    Accessible.role: Accessible.Graphic
    Accessible.ignored: true

    Rectangle {
        anchors.fill: parent
        radius: root.size / 2
        visible: !root.hasPhoto && !root.isPlain
        rotation: -45 // the colours run from corner to corner
        gradient: Gradient {
            GradientStop { position: 0; color: root.isSignedIn ? root.preset.from : AppPalette.raisedSurface }
            GradientStop { position: 1; color: root.isSignedIn ? root.preset.to : AppPalette.border }
        }
    }
    Rectangle {
        anchors.fill: parent
        radius: root.size / 2
        visible: root.isPlain
        color: AppPalette.faded(AppPalette.accent, 0.15)
    }
    AppIcon {
        anchors.centerIn: parent
        visible: !root.hasPhoto
        name: root.isPlain ? "person" : root.isSignedIn ? root.preset.iconName : "person_outline"
        size: root.isPlain ? 20 : Math.round(root.size * 0.45)
        color: root.isPlain ? AppPalette.accentInk : root.isSignedIn ? "white" : AppPalette.secondaryText
    }
    Loader {
        id: photo

        readonly property bool isReady: item?.isReady ?? false

        anchors.fill: parent
        active: root.isSignedIn && root.isPicture // few ever have one, and a canvas takes its time
        sourceComponent: Canvas {
            id: circle

            readonly property bool isReady: picture.status === Image.Ready

            visible: isReady
            onPaint: {
                const context = getContext("2d");
                context.reset();
                if (!isReady)
                    return;
                const side = Math.min(picture.implicitWidth, picture.implicitHeight);
                context.beginPath();
                context.arc(width / 2, height / 2, width / 2, 0, 2 * Math.PI);
                context.clip();
                context.drawImage(picture, (picture.implicitWidth - side) / 2,
                    (picture.implicitHeight - side) / 2, side, side, 0, 0, width, height);
            }

            Image {
                id: picture

                visible: false
                source: root.address
                sourceSize: Qt.size(192, 192)
                asynchronous: true
                cache: false
                onStatusChanged: circle.requestPaint()
            }
        }
    }
}
