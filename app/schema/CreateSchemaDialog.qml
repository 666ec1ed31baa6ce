import QtQuick
import Korvel.Schema
import Korvel.Sessions
import Korvel.Ui

// Creates a schema in one database.
SchemaChangePage {
    id: root

    readonly property string name: field.text.trim()
    readonly property string problem: FormStatements.nameProblem(session, name)
    readonly property bool isUser: FormStatements.schemasAreUsers(session)
    readonly property string passwordProblem: secretField.text.includes("\"")
        ? "A password cannot hold double quotes" : ""

    title: "Create Schema"
    confirmText: "Create"
    statement: FormStatements.createSchema(session, name || (isUser ? "NEW_USER" : "new_schema"))
    successText: isEdited ? "Executed successfully" : "Schema \"" + name + "\" created successfully"
    password: secretField.text
    hasChanges: field.text !== "" || secretField.text !== ""
    // A statement written by hand names its schema itself.
    canConfirm: (isEdited || problem === "") && passwordProblem === ""

    function confirm() {
        if (name === "" && !isEdited) {
            field.errorText = "Schema name is required";
            field.forceActiveFocus(Qt.TabFocusReason);
        } else if (isUser && secretField.text === "" && previewText().includes("<password>")) {
            secretField.errorText = "Password is required";
            secretField.forceActiveFocus(Qt.TabFocusReason);
        } else if (canConfirm && !busy) {
            confirmed(previewText());
        }
    }

    DialogSection {
        width: parent.width
        title: "Properties"

        AppTextField {
            id: field

            width: parent.width
            focus: true
            label: root.isUser ? "Schema / User Name" : "Schema Name"
            errorText: root.problem
            onEdited: errorText = Qt.binding(() => root.problem)
        }
        AppTextField {
            id: secretField

            visible: root.isUser
            width: parent.width
            label: "Password"
            secret: true
            errorText: root.passwordProblem
            onEdited: errorText = Qt.binding(() => root.passwordProblem)
        }
    }
}
