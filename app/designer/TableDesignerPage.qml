import QtQuick
import Korvel.Designer
import Korvel.Sessions
import Korvel.Ui

// The frame of the forms about one table: nothing can be edited or saved before it is read.
SchemaChangePage {
    id: root

    required property int task
    property string schema
    property string table
    property string column
    property alias designer: designer
    default property alias form: form.data

    // A hand edit that was run. What is left of it stays as it was written.
    property string handEdit
    property string rest

    statement: designer.script
    showsPreview: designer.loaded
    canConfirm: designer.loaded
    hasChanges: designer.touched
    busy: change.running || designer.counting

    function runChange(text: string) {
        handEdit = isEdited ? text : "";
        rest = "";
        designer.save(change, text);
    }

    onCancelWanted: designer.cancel()

    TableDesignerState {
        id: designer

        task: root.task
        session: root.session
        database: root.database
        schema: root.schema
        table: root.table
        column: root.column
        onNothingToDo: root.finished(undefined)
        onReloaded: {
            if (root.handEdit !== "" && root.rest !== "")
                root.showStatement(root.rest);
        }
        onNullsFound: count => DialogService.show(Qt.resolvedUrl("NullValuesDialog.qml"),
            {count: count}, proceed => {
                if (proceed)
                    designer.run(root.change, root.previewText());
            })
    }
    Connections {
        target: root.change

        function onRestLeft(sql: string) { root.rest = sql; }
    }

    ShimmerBlock {
        id: shimmer

        visible: false
        width: parent.width
        height: 96
        radius: Theme.radiusCard

        Timer {
            interval: 200
            running: !designer.loaded && designer.errorText === ""
            onTriggered: shimmer.visible = true
            onRunningChanged: {
                if (!running)
                    shimmer.visible = false;
            }
        }
    }
    FormNote {
        visible: text !== ""
        width: parent.width
        text: designer.errorText
        iconName: "error"
        tone: AppPalette.danger
    }
    AppButton {
        visible: designer.errorText !== ""
        text: "Retry"
        onClicked: designer.load()
    }
    Column {
        id: form

        visible: designer.loaded && designer.errorText === ""
        width: parent.width
        spacing: Theme.spaceM
    }
}
