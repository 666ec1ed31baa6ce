import QtQuick
import Korvel.Support
import Korvel.Ui

// Asks for what the support needs to know. What was entered stays until the ticket was submitted.
FocusScope {
    id: root

    readonly property var ticket: SupportCenterState.newTicket
    readonly property var attachment: ticket.attachment
    readonly property bool hasFile: attachment.name !== ""

    function submit() {
        ticket.submit();
        form.revealFirstProblem();
    }

    DetailHeader {
        id: header

        width: parent.width
        title: "Create Support Ticket"
        iconName: "add"
    }
    AppScrollView {
        id: form

        anchors.top: header.bottom
        anchors.bottom: parent.bottom
        width: parent.width

        Item {
            width: parent.width
            implicitHeight: column.height + 2 * Theme.spaceXl

            Column {
                id: column

                x: Theme.spaceXl
                y: Theme.spaceXl
                width: parent.width - 2 * x
                spacing: Theme.spaceL

                AppText {
                    width: parent.width
                    text: "Tell us what went wrong or suggest a new feature. We will get back to you as soon as possible."
                    secondary: true
                    wrapMode: Text.Wrap
                    lineHeight: 1.4
                }
                AppComboBox {
                    width: parent.width
                    enabled: !root.ticket.isSubmitting
                    label: "Category"
                    model: root.ticket.categories
                    currentValue: root.ticket.category
                    onChosen: value => root.ticket.category = value
                }
                AppComboBox {
                    width: parent.width
                    enabled: !root.ticket.isSubmitting
                    label: "Priority Level"
                    model: root.ticket.priorities
                    currentValue: root.ticket.priority
                    onChosen: value => root.ticket.priority = value
                }
                AppTextField {
                    width: parent.width
                    focus: true
                    enabled: !root.ticket.isSubmitting
                    label: "Subject / Title"
                    placeholderText: "Brief summary of the issue"
                    errorText: root.ticket.titleError
                    text: root.ticket.title
                    onEdited: root.ticket.title = text
                    onAccepted: root.submit()
                }
                AppTextArea {
                    width: parent.width
                    enabled: !root.ticket.isSubmitting
                    label: "Description"
                    placeholderText: "Explain the details of your issue..."
                    errorText: root.ticket.descriptionError
                    text: root.ticket.description
                    onEdited: root.ticket.description = text
                }
                Column {
                    width: parent.width
                    visible: SupportCenterState.canAttach
                    spacing: Theme.spaceXs

                    AppText {
                        text: "Attachment (Optional)"
                        size: Theme.fontSmall
                        weight: Font.Medium
                        secondary: true
                    }
                    AppCard {
                        width: parent.width
                        visible: !root.hasFile
                        enabled: !root.ticket.isSubmitting
                        interactive: true
                        Accessible.name: "Upload Attachment File"
                        Accessible.description: limits.text
                        onClicked: root.attachment.pick()

                        Column {
                            width: parent.width
                            spacing: Theme.spaceXs

                            AppIcon {
                                anchors.horizontalCenter: parent.horizontalCenter
                                name: "cloud_upload"
                                size: 28
                                color: AppPalette.accentInk
                            }
                            AppText {
                                width: parent.width
                                horizontalAlignment: Text.AlignHCenter
                                text: "Upload Attachment File"
                                weight: Font.Bold
                                Accessible.ignored: true
                            }
                            AppText {
                                id: limits

                                width: parent.width
                                horizontalAlignment: Text.AlignHCenter
                                text: "Support Image (JPG, PNG, GIF) or TXT (Max 5MB)"
                                size: Theme.fontSmall
                                secondary: true
                                wrapMode: Text.Wrap
                                Accessible.ignored: true
                            }
                        }
                    }
                    AppCard {
                        width: parent.width
                        visible: root.hasFile
                        padding: Theme.spaceM
                        Accessible.name: root.attachment.name

                        Item {
                            width: parent.width
                            implicitHeight: 54

                            Rectangle {
                                id: thumbnail

                                width: 54
                                height: 54
                                color: AppPalette.raisedSurface

                                AppIcon {
                                    anchors.centerIn: parent
                                    visible: picture.status !== Image.Ready
                                    name: root.attachment.isImage ? "image" : "description"
                                    size: 24
                                }
                                Image {
                                    id: picture

                                    anchors.fill: parent
                                    asynchronous: true
                                    source: root.attachment.isImage ? root.attachment.file : ""
                                    sourceSize: Qt.size(108, 108)
                                    fillMode: Image.PreserveAspectCrop
                                }
                            }
                            Column {
                                anchors.left: thumbnail.right
                                anchors.leftMargin: Theme.spaceM
                                anchors.right: remove.left
                                anchors.verticalCenter: parent.verticalCenter

                                AppText {
                                    width: parent.width
                                    text: root.attachment.name
                                    weight: Font.Bold
                                }
                                AppText {
                                    width: parent.width
                                    text: root.attachment.details
                                    size: Theme.fontSmall
                                    secondary: true
                                }
                            }
                            AppIconButton {
                                id: remove

                                anchors.right: parent.right
                                anchors.verticalCenter: parent.verticalCenter
                                iconName: "delete"
                                color: AppPalette.dangerInk
                                toolTip: "Remove attachment"
                                onClicked: root.attachment.remove()
                            }
                        }
                    }
                    AppText {
                        width: parent.width
                        text: "Anyone who has the link can open the file."
                        size: Theme.fontSmall
                        secondary: true
                        wrapMode: Text.Wrap
                    }
                }
                Row {
                    visible: root.attachment.isUploading
                    spacing: Theme.spaceS

                    AppSpinner { size: 16 }
                    AppText { text: "Uploading file..." }
                }
                AppButton {
                    width: parent.width
                    implicitHeight: 48
                    kind: AppButton.Filled
                    text: "Submit Ticket"
                    busy: root.ticket.isSubmitting
                    onClicked: root.submit()
                }
            }
        }
    }
}
