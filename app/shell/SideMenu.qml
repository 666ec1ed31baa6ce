import QtQuick
import Korvel.Shell
import Korvel.Ui

// The column that leads to the sections. Tab enters it once; the arrows move inside it.
FocusScope {
    id: root

    readonly property var order: [...HomeSections.profileEntries, ...HomeSections.fixedEntries,
        HomeSections.Account]

    function entry(section: int): Item {
        for (const group of [profileEntries, fixedEntries]) {
            for (let i = 0; i < group.count; ++i) {
                if (group.itemAt(i).section === section)
                    return group.itemAt(i);
            }
        }
        return account;
    }

    function moveFocus(steps: int) {
        const now = order.findIndex(section => entry(section).activeFocus);
        const next = Math.max(0, Math.min(order.length - 1, now + steps));
        entry(order[next]).forceActiveFocus(Qt.TabFocusReason);
    }

    Accessible.role: Accessible.PageTabList

    Keys.onUpPressed: moveFocus(-1)
    Keys.onDownPressed: moveFocus(1)
    Keys.onPressed: event => {
        if (event.key !== Qt.Key_Home && event.key !== Qt.Key_End)
            return;
        event.accepted = true;
        moveFocus(event.key === Qt.Key_Home ? -order.length : order.length);
    }

    Rectangle {
        anchors.right: parent.right
        width: 1
        height: parent.height
        color: AppPalette.border
    }

    Row {
        id: header

        x: 20
        height: 80
        spacing: Theme.spaceM

        AppLogo {
            anchors.verticalCenter: parent.verticalCenter
            size: 36
        }
        AppText {
            anchors.verticalCenter: parent.verticalCenter
            text: "KORVEL"
            size: Theme.fontHeading
            weight: Font.Bold
            font.letterSpacing: 1
        }
    }

    Flickable {
        x: Theme.spaceM
        width: parent.width - 2 * Theme.spaceM
        anchors.top: header.bottom
        anchors.bottom: fixed.top
        anchors.bottomMargin: Theme.spaceM
        contentHeight: list.height
        interactive: contentHeight > height
        boundsBehavior: Flickable.StopAtBounds
        clip: true

        Column {
            id: list

            width: parent.width
            topPadding: Theme.spaceXs
            spacing: Theme.spaceXs

            Repeater {
                id: profileEntries

                model: HomeSections.profileEntries
                SideMenuEntry {
                    required property int modelData
                    section: modelData
                }
            }
        }
    }

    Column {
        id: fixed

        x: Theme.spaceM
        width: parent.width - 2 * Theme.spaceM
        anchors.bottom: parent.bottom
        anchors.bottomMargin: Theme.spaceM
        spacing: Theme.spaceXs

        Rectangle {
            width: parent.width
            height: 1
            color: AppPalette.border
        }
        Item { width: 1; height: Theme.spaceXs }
        Repeater {
            id: fixedEntries

            model: HomeSections.fixedEntries
            SideMenuEntry {
                required property int modelData
                section: modelData
            }
        }
        Item { width: 1; height: Theme.spaceXs }
        AccountCard { id: account }
    }
}
