import QtQuick
import QtTest
import Korvel.Ui

Item {
    id: page

    property string path

    width: 800
    height: 600

    FilePathField {
        id: field

        width: 400
        label: "File"
        path: page.path
        onPicked: path => page.path = path
    }

    SignalSpy { id: picks; target: field; signalName: "picked" }

    TestCase {
        name: "FilePath"
        when: windowShown

        function initTestCase() {
            DialogService.setHost(page);
        }

        function init() {
            failOnWarning(/.?/);
            page.path = "";
            picks.clear();
            SnackBar.hide();
        }

        function browse() {
            field.browse();
        }

        function test_takesTheEndingOfAnotherFormat() {
            field.takeExtension("sql");
            compare(field.path, "");
            page.path = "/data.d/orders.csv";
            field.takeExtension("sql");
            compare(field.path, "/data.d/orders.sql");
        }

        function test_opening_data() {
            return [
                {tag: "key without extension", extensions: ["pem", "key", ""], file: "/k/id_ed25519",
                    taken: true},
                {tag: "any case", extensions: ["pem"], file: "/k/CA.PEM", taken: true},
                {tag: "no list takes all", extensions: [], file: "/k/a.b", taken: true},
                {tag: "wrong extension", extensions: ["pem", "key", ""], file: "/k/a.txt", taken: false,
                    message: "Invalid file format. Allowed formats: pem, key"},
                {tag: "cancelled", extensions: ["pem"], file: "", taken: false}
            ];
        }

        function test_opening(data) {
            field.mode = FilePathField.Open;
            field.extensions = data.extensions;
            machine.answerFileDialog(data.file);
            browse();
            if (data.taken)
                tryCompare(page, "path", data.file);
            else if (data.message)
                tryCompare(SnackBar, "text", data.message);
            wait(0);
            compare(picks.count, data.taken ? 1 : 0);
        }

        function test_savingNames_data() {
            return [
                {tag: "gets the extension", text: "", suggested: "export.csv", file: "/s/dump",
                    path: "/s/dump.csv"},
                {tag: "keeps its own", text: "/home/u/db/backup.sql", suggested: "backup.sql",
                    file: "/s/dump.SQL", path: "/s/dump.SQL"}
            ];
        }

        function test_savingNames(data) {
            field.mode = FilePathField.Save;
            field.extensions = ["csv", "sql"];
            page.path = data.text;
            machine.answerFileDialog(data.file);
            browse();
            tryCompare(page, "path", data.path);
            compare(machine.suggestedPath(), data.suggested);
        }

        // The system saw no clash with the name as it was typed.
        function test_replacing_data() {
            return [{tag: "no", key: Qt.Key_Escape}, {tag: "yes", key: Qt.Key_Tab}];
        }

        function test_replacing(data) {
            const existing = machine.makeFile("dump.sql");
            field.mode = FilePathField.Save;
            field.extensions = ["sql"];
            machine.answerFileDialog(existing.slice(0, -4));
            field.forceActiveFocus();
            browse();
            tryVerify(() => !field.activeFocus);
            compare(picks.count, 0);
            keyClick(data.key);
            if (data.tag === "yes") {
                keyClick(Qt.Key_Return);
                tryCompare(page, "path", existing);
            }
            tryVerify(() => field.activeFocus);
            compare(picks.count, data.tag === "yes" ? 1 : 0);
        }

        function test_aDialogThatFails() {
            machine.answerFileDialog("", "no portal");
            field.forceActiveFocus();
            browse();
            tryVerify(() => !field.activeFocus);
            keyClick(Qt.Key_Return);
            tryVerify(() => field.activeFocus);
            compare(picks.count, 0);
        }

        function test_clearing() {
            page.path = "C:\\keys\\id.pem";
            field.clear();
            compare(page.path, "");
            compare(picks.count, 1);
            page.path = "/again";
            compare(field.path, "/again");
        }
    }
}
