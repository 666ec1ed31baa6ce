// Runs the Quick Tests of the shared controls on the holders that a page finds in the program.
#include "testing/fixtures/standins.h"
#include "ui/ui_holders.h"

#include <QDir>
#include <QQmlContext>
#include <QQmlEngine>
#include <QtQuickTest>

using namespace Qt::StringLiterals;

// What the tests in QML set on the machine and read back from it.
class Machine : public QObject
{
    Q_OBJECT

public:
    // The next file dialog answers this path; an empty one means cancelled.
    Q_INVOKABLE void answerFileDialog(const QString &path, const QString &error = {})
    {
        fileDialogs.answer = {path.isEmpty() ? QStringList() : QStringList{path}, error};
    }
    Q_INVOKABLE QString suggestedPath() const
    {
        return fileDialogs.requests.isEmpty() ? QString()
                                              : fileDialogs.requests.last().suggestedPath;
    }
    Q_INVOKABLE QString makeFile(const QString &name)
    {
        QFile file(QDir::home().filePath(name));
        if (!file.open(QFile::WriteOnly) || file.write("content") < 0)
            qFatal("%s cannot be written", qPrintable(file.fileName()));
        return file.fileName();
    }

    StandInPreferences preferences;
    StandInFileDialogs fileDialogs;
    StandInUrlLauncher urlLauncher;
};

class Setup : public QObject
{
    Q_OBJECT

public Q_SLOTS:
    void qmlEngineAvailable(QQmlEngine *engine)
    {
        engine->addImportPath(u"qrc:/qt/qml"_s);
        // What goes wrong while a test file loads comes before its tests can watch for it.
        connect(engine, &QQmlEngine::warnings, [](const QList<QQmlError> &warnings) {
            qFatal("%s", qPrintable(warnings.first().toString()));
        });
        m_holders.giveTo(engine);
        engine->rootContext()->setContextProperty(u"machine"_s, &m_machine);
    }

private:
    Machine m_machine;
    UiHolders m_holders{m_machine.preferences, &m_machine.fileDialogs, &m_machine.urlLauncher};
};

QUICK_TEST_MAIN_WITH_SETUP(controls, Setup)
#include "tst_controls.moc"
