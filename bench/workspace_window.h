#pragma once

#include "testing/fixtures/workspace_fixture.h"
#include "ui/dialog_service.h"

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
        dialogs().setHost(view->rootObject());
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

    DialogService &dialogs() const { return *engineObject<DialogService>(view->engine()); }

    // Returns when the next frame has been drawn.
    void waitForFrame() const
    {
        if (!comes(view.get(), &QQuickWindow::frameSwapped))
            throw std::runtime_error("the window draws no frame");
    }

    template <typename Sender, typename Signal>
    static bool comes(const Sender *sender, Signal signal)
    {
        QEventLoop loop;
        QObject::connect(sender, signal, &loop, &QEventLoop::quit);
        QTimer::singleShot(10'000, &loop, [&loop] { loop.exit(1); });
        return loop.exec() == 0;
    }

    WorkspaceFixture workspace;
    std::unique_ptr<QQuickView> view; // goes before what it shows
};
