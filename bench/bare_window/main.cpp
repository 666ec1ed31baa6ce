// What the program's start is measured against: the least that Qt Quick can show.
#include <QGuiApplication>
#include <QQmlEngine>
#include <QQuickView>

using namespace Qt::StringLiterals;

int main(int argc, char *argv[])
{
    QGuiApplication app(argc, argv);
    QQuickView view;
    view.engine()->addImportPath(u"qrc:/qt/qml"_s);
    view.setResizeMode(QQuickView::SizeRootObjectToView);
    view.setGeometry(0, 0, 1280, 800);
    view.setSource(QUrl(u"qrc:/qt/qml/BareWindow/BareWindow.qml"_s));
    view.show();
    return QGuiApplication::exec();
}
