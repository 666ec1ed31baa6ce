import QtQuick
import Korvel.Designer
import Korvel.Sessions
import Korvel.Ui

// The tables of a schema or database as a picture, with the lines that join them.
AppPage {
    id: root

    required property DatabaseSession session
    property string database
    property string schema

    readonly property bool showsDiagram: diagram.hasDiagram && diagram.tableCount > 0

    function openAppearance() {
        DialogService.show(Qt.resolvedUrl("ErdAppearanceDialog.qml"),
            {canvasText: diagram.background, themeId: diagram.themeId},
            chosen => {
                if (chosen !== undefined)
                    diagram.applyAppearance(chosen.canvasText, chosen.themeId);
            });
    }

    title: `${diagram.scopeLabel} ERD - ${diagram.baseName}`
    closesOnEscape: !diagram.hasMovedCards
    actions: [
        AppButton {
            visible: diagram.hasDiagram
            enabled: root.showsDiagram
            text: "Export Diagram"
            iconName: "download"
            onClicked: diagram.exportDiagram()
        },
        AppIconButton {
            visible: diagram.hasDiagram
            busy: diagram.loading
            iconName: "refresh"
            toolTip: "Reload Schema"
            onClicked: diagram.load()
        }
    ]
    Component.onCompleted: diagram.open()

    Keys.onPressed: event => {
        const control = event.modifiers === Qt.ControlModifier;
        if (event.key === Qt.Key_F5) {
            if (!event.isAutoRepeat)
                diagram.load();
        } else if (control && event.key === Qt.Key_0) {
            view.showWhole();
        } else if (control && event.key === Qt.Key_F && root.showsDiagram) {
            search.forceActiveFocus(Qt.ShortcutFocusReason);
            search.selectAll();
        } else {
            return;
        }
        event.accepted = true;
    }

    ErDiagramState {
        id: diagram

        session: root.session
        database: root.database
        schema: root.schema
    }

    Rectangle {
        anchors.fill: parent
        visible: root.showsDiagram
        color: diagram.canvas
    }

    ErdView {
        id: view

        anchors.fill: parent
        focus: true
        visible: root.showsDiagram
        diagram: diagram
        openArea: Qt.rect(Theme.spaceL, search.y + search.height + Theme.spaceL,
            (panel.visible ? panel.x : width) - 2 * Theme.spaceL,
            height - search.y - search.height - 2 * Theme.spaceL)
        Accessible.role: Accessible.Graphic
        Accessible.name: diagram.currentText || root.title
        Accessible.focusable: true

        Keys.onPressed: event => {
            const way = {[Qt.Key_Left]: [-1, 0], [Qt.Key_Right]: [1, 0],
                         [Qt.Key_Up]: [0, -1], [Qt.Key_Down]: [0, 1]}[event.key];
            if (way && event.modifiers & Qt.ControlModifier)
                diagram.moveCurrent(20 * way[0], 20 * way[1]);
            else if (way)
                panBy(-60 * way[0], -60 * way[1]);
            else if (event.key === Qt.Key_Plus || event.key === Qt.Key_Equal)
                zoomBy(1.2, middle());
            else if (event.key === Qt.Key_Minus)
                zoomBy(1 / 1.2, middle());
            else
                return;
            event.accepted = true;
        }

        PinchHandler {
            property real lastScale: 1

            target: null
            onActiveChanged: lastScale = 1
            onUpdated: {
                view.zoomBy(activeScale / lastScale, centroid.position);
                lastScale = activeScale;
            }
        }
        // The card that the keys speak to.
        Rectangle {
            x: view.currentArea.x - 4
            y: view.currentArea.y - 4
            width: view.currentArea.width + 8
            height: view.currentArea.height + 8
            visible: view.currentArea.width > 0
            color: "transparent"
            radius: 8 * view.zoom + 4
            border.width: 2
            border.color: AppPalette.faded(AppPalette.accent, view.activeFocus ? 1 : 0.5)

            Item {
                width: parent.width
                height: Math.min(parent.height, 38 * view.zoom)
                Accessible.role: Accessible.StaticText
                Accessible.name: "Card of " + diagram.currentName
            }
        }
        Item {
            x: view.hintArea.x
            y: view.hintArea.y
            width: view.hintArea.width
            height: view.hintArea.height

            HoverTip {
                text: view.hint
                wanted: view.hint !== ""
            }
        }
    }

    AppTextField {
        id: search

        x: Theme.spaceL
        y: notice.visible ? notice.height + Theme.spaceM : Theme.spaceL
        width: 320
        visible: root.showsDiagram
        iconName: "search"
        placeholderText: "Search tables..."
        text: diagram.search
        onEdited: diagram.search = text
        onAccepted: diagram.findNext()
        trailing: AppIconButton {
            visible: search.text !== ""
            implicitWidth: 28
            implicitHeight: 28
            iconName: "close"
            toolTip: "Clear"
            onClicked: search.leave()
        }
        Keys.onEscapePressed: leave()

        function leave() {
            replaceText("");
            diagram.search = "";
            view.forceActiveFocus(Qt.OtherFocusReason);
        }
    }

    ErdSelectionPanel {
        id: panel

        property bool wanted: true

        anchors { right: parent.right; rightMargin: Theme.spaceL; bottom: tools.top; bottomMargin: Theme.spaceL }
        visible: wanted && root.showsDiagram
        diagram: diagram
        onCloseWanted: {
            wanted = false;
            view.forceActiveFocus(Qt.OtherFocusReason);
        }
    }

    PopupGround {
        id: tools

        anchors { right: parent.right; bottom: parent.bottom; margins: Theme.spaceL }
        width: buttons.width + Theme.spaceS
        height: buttons.height + Theme.spaceS
        visible: root.showsDiagram

        Row {
            id: buttons

            anchors.centerIn: parent
            spacing: Theme.spaceXs

            AppIconButton {
                iconName: "table_chart"
                color: panel.wanted ? AppPalette.accentInk : AppPalette.secondaryText
                toolTip: "Table Selection"
                onClicked: panel.wanted = !panel.wanted
            }
            AppIconButton {
                iconName: "palette"
                toolTip: "Appearance Settings"
                onClicked: root.openAppearance()
            }
            AppIconButton {
                iconName: "grid_view"
                toolTip: "Reset Layout Grid"
                onClicked: diagram.resetLayout()
            }
            AppIconButton {
                iconName: "center_focus_strong"
                toolTip: "Reset View / Scale"
                onClicked: view.showWhole()
            }
        }
    }

    // What could not be read, while there is still something to see.
    Rectangle {
        id: notice

        width: parent.width
        height: Math.max(retry.height, noticeText.implicitHeight) + Theme.spaceS
        visible: diagram.hasDiagram && diagram.errorText !== "" && !diagram.loading
        color: Qt.tint(AppPalette.surface, AppPalette.faded(AppPalette.danger, 0.12))

        AppIcon {
            id: noticeIcon

            x: Theme.spaceL
            anchors.verticalCenter: parent.verticalCenter
            name: "error_outline"
            color: AppPalette.dangerInk
        }
        AppText {
            id: noticeText

            anchors { left: noticeIcon.right; leftMargin: Theme.spaceS; right: retry.left; rightMargin: Theme.spaceM }
            anchors.verticalCenter: parent.verticalCenter
            text: diagram.errorText
            wrapMode: Text.Wrap
            maximumLineCount: 3
        }
        AppButton {
            id: retry

            anchors { right: parent.right; rightMargin: Theme.spaceL; verticalCenter: parent.verticalCenter }
            text: "Retry"
            iconName: "refresh"
            dense: true
            onClicked: diagram.load()
        }
    }

    Timer {
        id: patience

        property bool isOver: false

        interval: 200
        running: diagram.loading && !diagram.hasDiagram
        onRunningChanged: if (running) isOver = false
        onTriggered: isOver = true
    }
    Column {
        anchors.centerIn: parent
        width: parent.width - 2 * Theme.spaceXl
        visible: diagram.loading && !diagram.hasDiagram && patience.isOver
        spacing: Theme.spaceS

        AppSpinner {
            anchors.horizontalCenter: parent.horizontalCenter
            size: 32
        }
        AppText {
            width: parent.width
            horizontalAlignment: Text.AlignHCenter
            text: `Generating diagram for ${diagram.scopeLabel.toLowerCase()}...`
            size: Theme.fontTitle
            weight: Font.DemiBold
        }
        AppText {
            width: parent.width
            horizontalAlignment: Text.AlignHCenter
            wrapMode: Text.Wrap
            text: "Analyzing tables, schemas, and foreign keys in "
                + (root.session ? root.session.engineName.toUpperCase() : "") + "..."
            size: Theme.fontSmall
            secondary: true
        }
    }
    Column {
        anchors.centerIn: parent
        width: Math.min(parent.width - 2 * Theme.spaceXl, 640)
        visible: !diagram.loading && !root.showsDiagram
        spacing: Theme.spaceS

        AppIcon {
            anchors.horizontalCenter: parent.horizontalCenter
            name: diagram.hasDiagram ? "table_chart" : "error_outline"
            size: 48
            color: diagram.hasDiagram ? AppPalette.secondaryText : AppPalette.dangerInk
        }
        AppText {
            width: parent.width
            horizontalAlignment: Text.AlignHCenter
            text: diagram.hasDiagram ? "No Tables Found" : "Failed to Load Diagram"
            size: Theme.fontTitle
            weight: Font.Bold
            Accessible.role: Accessible.Heading
        }
        AppText {
            width: parent.width
            horizontalAlignment: Text.AlignHCenter
            wrapMode: Text.Wrap
            text: diagram.hasDiagram
                ? `There are no tables in this ${diagram.scopeLabel.toLowerCase()} to visualize.`
                : diagram.errorText
        }
        AppButton {
            anchors.horizontalCenter: parent.horizontalCenter
            visible: !diagram.hasDiagram
            text: "Retry"
            iconName: "refresh"
            onClicked: diagram.load()
        }
    }
}
