#pragma once

#include "testing/workspace_fixture.h"

#include <QQmlEngine>
#include <QQuickItem>
#include <QQuickView>

// The workspace in a window that is drawn by the processor, as on a machine without a graphics
// card.
class WorkspaceWindow
{
public:
    WorkspaceWindow()
    {
        QQuickWindow::setGraphicsApi(QSGRendererInterface::Software);
        view = std::make_unique<QQuickView>();
        view->engine()->addImportPath(QStringLiteral("qrc:/qt/qml"));
        workspace.ui.giveTo(view->engine());
        workspace.giveTo(view->engine());
        view->setResizeMode(QQuickView::SizeRootObjectToView);
        view->resize(1280, 800);
    }

    // Opens the tab of the profile and shows it.
    QueryEditorState &open(const ConnectionSettings &profile)
    {
        DatabaseSession *session = workspace.open(profile);
        if (session->status() != DatabaseSession::Connected)
            throw std::runtime_error("the session is not connected");
        view->setSource(moduleFile(u"Sessions", u"WorkspaceHostScreen"));
        if (!view->rootObject())
            throw std::runtime_error("the workspace cannot be shown");
        view->show();
        view->requestActivate();
        letRun(500);
        return *workspace.editors.editorOf(session);
    }

    static void letRun(int milliseconds)
    {
        QEventLoop loop;
        QTimer::singleShot(milliseconds, &loop, &QEventLoop::quit);
        loop.exec();
    }

    // Returns when the next frame has been drawn.
    void waitForFrame() const
    {
        QEventLoop loop;
        QObject::connect(view.get(), &QQuickWindow::frameSwapped, &loop, &QEventLoop::quit);
        QTimer::singleShot(10'000, &loop, [&loop] { loop.exit(1); });
        if (loop.exec() != 0)
            throw std::runtime_error("the window draws no frame");
    }

    WorkspaceFixture workspace;
    std::unique_ptr<QQuickView> view; // goes before what it shows
};
