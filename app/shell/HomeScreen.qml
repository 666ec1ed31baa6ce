import QtQuick
import Korvel.Shell
import Korvel.Store
import Korvel.Ui

// The side menu and the section that is selected in it.
FocusScope {
    id: root

    readonly property var section: HomeSections.all[HomeSections.current]

    // The tour shows controls of the first section, which stays once the saved data are open.
    readonly property bool isReady: StoreStatus.isOpen && HomeSections.current === 0

    function showTour() {
        if (!isReady)
            return;
        const steps = [
            {
                target: "refreshProfiles",
                title: Tr.text("showcase_sync_title"),
                description: Tr.text("showcase_sync_desc")
            },
            {
                target: "createFolder",
                title: Tr.text("showcase_folder_title"),
                description: Tr.text("showcase_folder_desc")
            },
            {
                target: "addProfile",
                title: Tr.text("showcase_add_title"),
                description: Tr.text("showcase_add_desc")
            }
        ];
        // Without an account there is nothing to sync, and no button for it.
        GuidedTours.showOnce("home_tutorial_shown", root,
            steps.filter(step => step.target !== "refreshProfiles" || ProfileSections.isSynced));
    }

    focus: true
    onIsReadyChanged: showTour()
    Component.onCompleted: Qt.callLater(showTour) // the first page has no window yet

    SideMenu {
        id: menu

        width: 260
        height: parent.height
        focus: true
    }

    FocusScope {
        anchors.fill: parent
        anchors.leftMargin: menu.width

        AppText {
            id: title

            objectName: "sectionTitle"

            // Not by `visible`, which goes while a page lies above: the section would scroll.
            readonly property bool isWanted: root.section.titleKey !== ""

            visible: isWanted
            x: Theme.spaceXl
            width: parent.width - 2 * Theme.spaceXl
            height: isWanted ? 64 : 0
            verticalAlignment: Text.AlignVCenter
            text: isWanted ? Tr.text(root.section.titleKey) : ""
            size: Theme.fontDisplay
            weight: Font.Bold
            Accessible.role: Accessible.Heading
        }

        Loader {
            id: banner

            y: title.height
            width: parent.width
            active: StoreStatus.isOpen // it has nothing to say before
            source: "HomeBanner.qml"
        }

        Repeater {
            model: HomeSections.all

            // A section is made at its first visit and then keeps its state.
            Loader {
                id: place

                required property var modelData
                readonly property bool isCurrent: modelData.index === HomeSections.current

                function visit() {
                    if (isCurrent)
                        active = true;
                }

                anchors.fill: parent
                anchors.topMargin: title.height + banner.height
                visible: isCurrent
                active: false
                onIsCurrentChanged: visit()
                Component.onCompleted: visit()

                sourceComponent: StoreGate {
                    focus: true
                    section: place.modelData.index
                    needsStore: HomeSections.profileEntries.includes(section)
                    unreadableCount: page.item?.unreadableCount ?? ProfileSections.unreadable[section] ?? 0

                    Loader {
                        id: page

                        anchors.fill: parent
                        focus: true
                        source: place.modelData.page
                    }
                }
            }
        }

        AddButton {
            objectName: "addProfile"
            anchors.right: parent.right
            anchors.bottom: parent.bottom
            anchors.margins: Theme.spaceXl
            visible: root.section.newItemPage.toString() !== ""
            enabled: StoreStatus.isOpen || !HomeSections.profileEntries.includes(HomeSections.current)
            toolTip: visible ? Tr.text(root.section.newItemKey) : ""
            onClicked: PageStack.show(root.section.newItemPage)
        }
    }
}
