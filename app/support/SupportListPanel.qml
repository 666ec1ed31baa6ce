import QtQuick
import Korvel.Account
import Korvel.Support
import Korvel.Ui

// The roadmap or the user's tickets, with filter and search.
FocusScope {
    id: root

    readonly property bool needsSignIn: !SupportCenterState.isRoadmap && !AuthSessionController.isSignedIn
    readonly property bool isPanelOpen: SupportCenterState.detail !== SupportCenterState.None

    function signIn() {
        PageStack.show("qrc:/qt/qml/Korvel/Account/SignInPage.qml");
    }

    component CreateButton: AppButton {
        kind: AppButton.Filled
        iconName: "add"
        text: "Create Ticket"
        onClicked: SupportCenterState.openNewTicketForm()
    }

    Column {
        id: top

        x: Theme.spaceL
        y: Theme.spaceL
        width: parent.width - 2 * x
        spacing: Theme.spaceM

        Item {
            width: parent.width
            height: Theme.controlHeight

            AppIcon {
                id: icon

                anchors.verticalCenter: parent.verticalCenter
                name: "support_agent"
                size: 24
                color: AppPalette.accentInk
            }
            AppText {
                anchors.left: icon.right
                anchors.leftMargin: Theme.spaceS
                anchors.right: buttons.left
                anchors.verticalCenter: parent.verticalCenter
                text: Tr.text("support_center")
                size: Theme.fontHeading
                weight: Font.Bold
                Accessible.role: Accessible.Heading
            }
            Row {
                id: buttons

                anchors.right: parent.right
                anchors.verticalCenter: parent.verticalCenter
                spacing: Theme.spaceS

                RefreshActionButton {
                    anchors.verticalCenter: parent.verticalCenter
                    toolTip: "Refresh"
                    busy: SupportCenterState.isLoading
                    onClicked: SupportCenterState.refreshAll()
                }
                CreateButton {
                    anchors.verticalCenter: parent.verticalCenter
                    visible: !root.isPanelOpen
                    dense: true
                }
            }
        }
        Rectangle {
            width: parent.width
            height: 36
            radius: Theme.radiusControl + 2
            color: AppPalette.raisedSurface

            Row {
                anchors.fill: parent
                anchors.margins: 2

                // As wide as their texts ask for: equal halves would cut one of them.
                ChoiceChip {
                    id: roadmap

                    width: parent.width * implicitWidth / (implicitWidth + tickets.implicitWidth)
                    filled: true
                    text: "Roadmap & Features"
                    isCurrent: SupportCenterState.isRoadmap
                    onClicked: SupportCenterState.selectFilter("roadmap_all")
                }
                ChoiceChip {
                    id: tickets

                    width: parent.width - roadmap.width
                    filled: true
                    text: "Support Tickets"
                    isCurrent: !SupportCenterState.isRoadmap
                    onClicked: SupportCenterState.selectFilter("tickets_all")
                }
            }
        }
        Flickable {
            id: chipView

            width: parent.width
            height: 32
            contentWidth: chips.width
            clip: true
            flickableDirection: Flickable.HorizontalFlick
            boundsBehavior: Flickable.StopAtBounds

            Row {
                id: chips

                spacing: Theme.spaceS

                Repeater {
                    // By number: a chip that was pressed keeps the focus.
                    model: SupportCenterState.chips.length

                    ChoiceChip {
                        id: chip

                        required property int index
                        readonly property var choice: SupportCenterState.chips[index] ?? ({})

                        text: choice.label ?? ""
                        count: choice.count ?? 0
                        isCurrent: choice.id === SupportCenterState.panelFilterId
                        onClicked: {
                            if (!isCurrent)
                                SupportCenterState.selectFilter(choice.id);
                        }
                        onActiveFocusChanged: {
                            if (activeFocus)
                                chipView.contentX = Math.max(0, Math.min(x, chips.width - chipView.width));
                        }
                    }
                }
            }
        }
        AppTextField {
            id: search

            width: parent.width
            placeholderText: "Search..."
            text: SupportCenterState.searchText
            onEdited: SupportCenterState.searchText = text
            trailing: AppIconButton {
                implicitWidth: 28
                implicitHeight: 28
                enabled: search.text !== ""
                iconName: search.text !== "" ? "close" : "search"
                toolTip: "Clear search"
                onClicked: {
                    SupportCenterState.searchText = "";
                    search.focusText();
                }
            }
        }
        Rectangle {
            width: parent.width
            height: 1
            color: AppPalette.border
        }
    }

    AppListView {
        id: list

        anchors.top: top.bottom
        anchors.topMargin: Theme.spaceM
        anchors.bottom: create.visible ? create.top : parent.bottom
        anchors.bottomMargin: Theme.spaceM
        x: Theme.spaceL
        width: parent.width - 2 * x
        visible: !root.needsSignIn && count > 0
        focus: true
        spacing: Theme.spaceS
        model: SupportCenterState.entries.length
        Accessible.name: SupportCenterState.isRoadmap ? "Roadmap & Features" : "Support Tickets"
        onActivated: index => SupportCenterState.openEntry(SupportCenterState.entries[index].id)
        delegate: SupportCard {
            width: list.width
            onPressed: {
                list.forceActiveFocus(Qt.MouseFocusReason);
                list.currentIndex = index;
                list.activated(index);
            }
        }
    }

    Column {
        anchors.centerIn: list
        width: list.width
        visible: !list.visible
        spacing: Theme.spaceM

        readonly property bool isFailed: !root.needsSignIn
            && SupportCenterState.listState === SupportCenterState.Failed
        readonly property bool isLoading: !root.needsSignIn
            && SupportCenterState.listState === SupportCenterState.Loading

        AppSpinner {
            anchors.horizontalCenter: parent.horizontalCenter
            visible: parent.isLoading
            size: 32
        }
        AppIcon {
            anchors.horizontalCenter: parent.horizontalCenter
            visible: !parent.isLoading && !parent.isFailed
            name: root.needsSignIn ? "lock" : SupportCenterState.isRoadmap ? "lightbulb" : "forum"
            size: 40
        }
        AppText {
            width: parent.width
            visible: !parent.isLoading && !parent.isFailed
            horizontalAlignment: Text.AlignHCenter
            text: root.needsSignIn ? "Authentication Required"
                : SupportCenterState.isRoadmap ? "No features found" : "No tickets found"
            weight: Font.Bold
        }
        AppText {
            width: parent.width
            visible: root.needsSignIn
            horizontalAlignment: Text.AlignHCenter
            text: "Sign in to view and submit support tickets."
            secondary: true
            wrapMode: Text.Wrap
        }
        AppButton {
            anchors.horizontalCenter: parent.horizontalCenter
            visible: root.needsSignIn
            text: "Sign In"
            onClicked: root.signIn()
        }
        RetryNote {
            width: parent.width
            visible: parent.isFailed
            text: SupportCenterState.listError
            buttonText: "Retry"
            onRetryWanted: SupportCenterState.refreshAll()
        }
    }

    CreateButton {
        id: create

        anchors.bottom: parent.bottom
        anchors.bottomMargin: Theme.spaceL
        x: Theme.spaceL
        width: parent.width - 2 * x
        visible: root.isPanelOpen
    }
}
