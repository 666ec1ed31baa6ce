#pragma once

#include "editor/query_editor_state.h"

#include <QTest>

// Runs a text in the shown tab, as the user does, and waits for its end.
inline QueryResultState run(QueryEditorState &editor, const QString &sql)
{
    const auto waitForEnd = [&editor] {
        if (!QTest::qWaitFor([&editor] { return !editor.results()->isRunning(); }, 30000))
            qFatal("A statement does not end");
    };
    waitForEnd(); // rows may still be read anew behind a change
    editor.currentTab()->document()->replaceText(sql);
    editor.runActiveTab();
    waitForEnd();
    return editor.currentTab()->result();
}
