import QtQuick
import Korvel.Ui

AppPage {
    id: root

    property bool find: false

    title: "Orders"

    SqlDocument { id: sql }

    SqlTextEditor {
        id: editor

        width: parent.width
        height: 380
        document: sql
        showTopBorder: true
    }
    PanelResizeHandle {
        y: editor.height
        width: parent.width
    }

    Component.onCompleted: Qt.callLater(fill)

    function fill() {
        sql.replaceText("-- what did we sell last month, by customer?\n"
            + "SELECT c.name, count(*) AS orders, sum(o.total) AS revenue\nFROM orders o\n"
            + "JOIN customers c ON c.id = o.customer_id\n"
            + "WHERE o.placed_at >= date_trunc('month', now()) - interval '1 month'\n"
            + "GROUP BY c.name\nORDER BY revenue DESC;\n".repeat(find ? 20 : 1));
        editor.focusText();
        editor.cursorPosition = 120;
        if (find)
            editor.find("order");
    }
}
