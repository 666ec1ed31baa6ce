/*
 * Types a folder into Qt's own file dialog as a user would and checks that exactly this folder is
 * answered. The dialog opens without blocking, so the test finds it as the active modal widget.
 */
#include "platform/desktop/desktop_services.h"

#include <QApplication>
#include <QFileDialog>
#include <QLineEdit>
#include <QTemporaryDir>
#include <QTest>

// What comes back from the dialogs of Qt, which desktops without their own get.
class TestFileDialogs : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void answersTheFolderThatWasTyped()
    {
        const QTemporaryDir home;
        const QString photos = home.filePath("photos");
        QVERIFY(QDir().mkdir(photos));
        DesktopFileDialogs dialogs(nullptr);
        std::optional<QStringList> answer;
        dialogs.show({.mode = FileDialogRequest::Folder, .usualFolder = home.path()},
                     [&answer](const FileDialogAnswer &given) { answer = given.paths; });
        auto *dialog = qobject_cast<QFileDialog *>(QApplication::activeModalWidget());
        QVERIFY(dialog && QTest::qWaitForWindowActive(dialog));
        auto *field = dialog->findChild<QLineEdit *>();
        field->clearFocus(); // as while completions are shown
        field->setText(home.path());
        field->setText(photos.chopped(1));
        // Only a real key press counts as editing by the user; setText() does not. Hence all but
        // the last letter is set, and the "s" of "photos" is typed.
        QTest::keyClick(field, photos.back().toLatin1());
        // accept() is protected in QFileDialog, but can be invoked by name as a slot.
        QMetaObject::invokeMethod(dialog, "accept");
        QTRY_VERIFY(answer);
        QCOMPARE(*answer, QStringList(photos));
    }
};

// Makes a QApplication, which widgets need.
QTEST_MAIN(TestFileDialogs)
#include "tst_file_dialogs.moc"
