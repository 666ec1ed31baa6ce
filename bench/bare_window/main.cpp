// What the program's start is measured against: the least that Qt Quick can show.
#include <QGuiApplication>
#include <QQmlEngine>
#include <QQuickView>

int main(int argc, char *argv[])
{
    QGuiApplication app(argc, argv);
    QQuickView view;
    view.engine()->addImportPath(QStringLiteral("qrc:/qt/qml"));
    view.setResizeMode(QQuickView::SizeRootObjectToView);
    view.setGeometry(0, 0, 1280, 800);
    view.setSource(QUrl(QStringLiteral("qrc:/qt/qml/BareWindow/BareWindow.qml")));
    view.show();
    return QGuiApplication::exec();
}
