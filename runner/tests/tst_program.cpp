/*
 * Tests the main window with keys and mouse events that xdotool sends through the display server,
 * so focus, window manager and file dialogs take part as they do for a user. One test runs the
 * program as a process; the others that need a window build it here and read its state from the
 * QML engine and the tree of visible items. The private helpers find an item by its text, move the
 * real pointer to it and read the outcome. Events arrive some time after they were sent, so an
 * action is mostly followed by a check that keeps trying.
 */
#include "platform/desktop/desktop_services.h"
#include "runner/main_window.h"
#include "testing/fixtures/known_user.h"

#include <QApplication>
#include <QDir>
#include <QJsonDocument>
#include <QJsonObject>
#include <QProcess>
#include <QQmlEngine>
#include <QQmlProperty>
#include <QQuickItem>
#include <QRegularExpression>
#include <QScreen>
#include <QStandardPaths>
#include <QTemporaryDir>
#include <QTest>

// The program as its user meets it: a real window, and events from the display server.
class TestProgram : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void init()
    {
        // Holds for a single test function, which is why it is set again before each one.
        QTest::failOnWarning(QRegularExpression(".*"));
        // The process of the program, and the one of this test.
        for (const QString &name : {QString("korvel"), QCoreApplication::applicationName()})
            writeKnownUser(settings(), name);
    }

    void startsAndEndsAsProcess()
    {
        QProcess program;
        QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
        // Puts the kind before each message, as in "warning: text". The search in the log at the
        // end relies on these prefixes.
        environment.insert("QT_MESSAGE_PATTERN", "%{type}: %{message}");
        program.setProcessEnvironment(environment);
        program.start(KORVEL_PROGRAM, {});
        const QRgb background = 0xFF171A34;
        // Takes one pixel from the screen and not from a window: the process offers no other sign
        // here that it is up and has drawn itself.
        const auto middle = [] {
            QScreen *screen = QGuiApplication::primaryScreen();
            const QPoint point = screen->geometry().center() - QPoint(250, 0);
            return screen->grabWindow(0, point.x(), point.y(), 1, 1).toImage().pixel(0, 0);
        };
        QTRY_COMPARE_WITH_TIMEOUT(middle(), background, 60000);
        // The window manager may still be giving the focus to the window.
        while (program.state() != QProcess::NotRunning) {
            // The keys go to whichever window has the focus, so a press that comes too early is
            // lost and has to be repeated. qWait also runs the event loop, through which QProcess
            // learns that the program has ended.
            act({"key", "alt+F4"});
            QTest::qWait(500);
        }
        QCOMPARE(program.exitStatus(), QProcess::NormalExit);
        QCOMPARE(program.exitCode(), 0);
        const QString log = program.readAllStandardError();
        QVERIFY2(!log.contains("warning:") && !log.contains("critical:"), qPrintable(log));
    }

    void showsStoredSettingsInTheFirstFrame()
    {
        // Replaces the user written by init, before the window is made, so that its very first
        // frame can already follow these settings.
        writeKnownUser(settings(), QCoreApplication::applicationName(),
                       R"("activeThemeId": "classic_ice", "darkMode": false, "language": "id")");

        MainWindow window;
        QColor ground;
        QString heading;
        // With the window as context the lambda runs in the window's thread, even if the signal
        // comes from a render thread. The single shot ends the connection after the first frame,
        // so later frames cannot replace the two values.
        connect(
            &window, &QQuickWindow::afterRendering, &window,
            [&] {
                ground = holder(window, "AppPalette")->property("background").value<QColor>();
                heading = title(window);
            },
            Qt::SingleShotConnection);
        window.awake();
        // The heading is empty until a frame was drawn, so this wait also makes the colour valid.
        // "Database" is the Indonesian title; the English one is "Databases".
        QTRY_COMPARE(heading, "Database");
        QCOMPARE(ground, QColor(0xF5F7FB));
        QCOMPARE(window.color(), ground);
        QVERIFY(label(window, "Pengaturan"));
    }

    void walksThroughAllSections()
    {
        MainWindow window;
        QVERIFY(open(window));
        const QStringList menu{"Databases", "SSH Terminals", "Storage",
                               "Keys",      "Known Hosts",   "Cloud Synchronization",
                               "Settings",  "Support",       "Account & Profile"};
        for (const QString &entry : menu) {
            QVERIFY2(click(window, entry), qPrintable(entry));
            QTRY_COMPARE(title(window), entry == "Support" ? QString() : entry);
            // Whichever entry it is, the focus has to be in the menu after a click, or the arrow
            // keys below would go elsewhere.
            QVERIFY2(menu.contains(focusedName(window)), qPrintable(focusedName(window)));
        }
        // The focus is on the last entry now.
        for (auto entry = menu.crbegin() + 1; entry != menu.crend(); ++entry) {
            act({"key", "Up", "Return"});
            QTRY_COMPARE(title(window), *entry == "Support" ? QString() : *entry);
        }
        act({"key", "End", "space"});
        QTRY_COMPARE(title(window), "Account & Profile");
    }

    void keepsEverySettingOverARestart()
    {
        {
            MainWindow window;
            QVERIFY(open(window));
            QVERIFY(click(window, "Settings"));
            QVERIFY(click(window, "Dark Mode"));
            // Leaving the dark mode changes the theme as well. The colour checked next is the same
            // as in the test of the first frame.
            QTRY_COMPARE(setting(window, "activeThemeId"), "classic_ice");
            QCOMPARE(window.color(), QColor(0xF5F7FB));
            QVERIFY(click(window, "Minty Fresh"));
            QTRY_COMPARE(setting(window, "activeThemeId"), "minty_fresh");
            // The arrows move between the themes, and space or Return takes the one that was
            // reached: left of minty_fresh is minimal_ivory, and right leads back.
            act({"key", "Left", "space"});
            QTRY_COMPARE(setting(window, "activeThemeId"), "minimal_ivory");
            act({"key", "Right", "Return"});
            QTRY_COMPARE(setting(window, "activeThemeId"), "minty_fresh");

            QVERIFY(click(window, "English"));
            QVERIFY(click(window, "Bahasa Indonesia"));
            // From here the window speaks Indonesian, and the texts to look for change with it.
            QTRY_COMPARE(title(window), "Pengaturan");

            QQuickItem *page = scrollTo(window, "Batas Waktu Kueri Bawaan");
            QVERIFY(page);
            const QPoint timeout = centreOf(label(window, "Batas Waktu Kueri Bawaan"));
            const QPoint slider = centreOf(byType(window, "AppSlider"));
            act({"mousemove", QString::number(slider.x() - 50), QString::number(timeout.y() + 8),
                 "mousedown", "1"});
            // Eleven small moves from 40 pixels left of the centre to 60 right of it, with the
            // button held, so that the slider receives a drag and not one jump. The exact end
            // depends on the layout, hence the check below asks for a lower bound only.
            for (int step = -40; step <= 60; step += 10)
                act({"mousemove", QString::number(slider.x() + step), QString::number(slider.y())});
            act({"mouseup", "1"});
            QTRY_VERIFY(setting(window, "queryTimeout").toDouble() > 400);
            const double scrolled = page->property("contentY").toDouble();

            QVERIFY(click(window, "Database"));
            QTRY_COMPARE(title(window), "Database");
            QVERIFY(click(window, "Pengaturan"));
            QTRY_COMPARE(title(window), "Pengaturan");
            // The pointer from before is used again, so the page must have been kept while another
            // section was shown, together with its position.
            QCOMPARE(page->property("contentY").toDouble(), scrolled);

            scrollTo(window, "Lisensi Sumber Terbuka");
            QVERIFY(click(window, "Lihat Detail"));
            QTRY_VERIFY(label(window, "Versi 1.0.0 · Build 1"));
            act({"key", "Return"});
            QTRY_VERIFY(!label(window, "Versi 1.0.0 · Build 1"));
            QVERIFY(click(window, "Lisensi Sumber Terbuka"));
            QTRY_VERIFY(label(window, "FreeTDS"));
            // The depth counts the pages lying over the section: the licences make it 1, and
            // Escape brings it back to 0.
            QTRY_COMPARE(holder(window, "PageStack")->property("depth"), 1);
            act({"key", "Escape"});
            QTRY_COMPARE(holder(window, "PageStack")->property("depth"), 0);
            QVERIFY(label(window, "Lihat Detail"));

            // Closing stores what was changed last.
            scrollTo(window, "Format Otomatis saat Eksekusi");
            QVERIFY(click(window, "Format Otomatis saat Eksekusi"));
            QTRY_COMPARE(setting(window, "autoFormat"), false);
            // Closes right after the last change. The end of the block then destroys the window,
            // so the next one can take its values only from storage.
            act({"key", "alt+F4"});
            QTRY_VERIFY(!window.isVisible());
        }
        MainWindow window;
        QVERIFY(open(window));
        QCOMPARE(title(window), "Database");
        QCOMPARE(setting(window, "activeThemeId"), "minty_fresh");
        QCOMPARE(setting(window, "darkMode"), false);
        QCOMPARE(setting(window, "autoFormat"), false);
        QVERIFY(setting(window, "queryTimeout").toDouble() > 400);
    }

    void asksForFiles_data()
    {
        QTest::addColumn<int>("mode");
        QTest::addColumn<QString>("typed"); // nothing: Escape
        QTest::addColumn<QString>("answer");
        QTest::newRow("open") << int(FileDialogRequest::OpenFile) << "id_ed25519"
                              << "id_ed25519";
        // The name stays as typed: no "sql" is added, although it is among the extensions of the
        // request.
        QTest::newRow("save as typed") << int(FileDialogRequest::SaveFile) << "dump"
                                       << "dump";
        QTest::newRow("cancel") << int(FileDialogRequest::SaveFile) << ""
                                << "";
    }
    void asksForFiles()
    {
        QFETCH(int, mode);
        QFETCH(QString, typed);
        QFETCH(QString, answer);
        const QTemporaryDir folder;
        // Creates an empty file that is closed again at once. The open dialog needs one that
        // exists.
        QVERIFY(QFile(folder.filePath("id_ed25519")).open(QIODevice::WriteOnly));
        MainWindow window;
        QVERIFY(open(window));
        std::optional<FileDialogAnswer> given;
        // The suggested path leads the dialog into the folder, so a bare "dump" comes back as a
        // path in it. The object that shows the dialog is a temporary and ends with this
        // statement; the dialog must stay open without it and still give its answer.
        DesktopFileDialogs(&window).show({.mode = FileDialogRequest::Mode(mode),
                                          .title = "Choose",
                                          .extensions = {"sql", ""},
                                          .suggestedPath = folder.filePath("old.sql")},
                                         [&given](const FileDialogAnswer &got) { given = got; });
        // Qt names a focus window only among those of this process, so this waits for the dialog
        // itself. Keys sent earlier would go to the main window.
        QTRY_VERIFY(QGuiApplication::focusWindow() && QGuiApplication::focusWindow() != &window);
        if (typed.isEmpty()) {
            act({"key", "Escape"});
        } else {
            act({"key", "ctrl+a"});
            act({"type", typed});
            // The first may only close the list of names that fit.
            for (int presses = 0; presses < 3 && !given; ++presses) {
                act({"key", "Return"});
                QTest::qWait(500);
            }
        }
        QTRY_VERIFY(given);
        // Escape gives an answer too, one without paths, so that whoever asked is not left
        // waiting.
        QCOMPARE(given->paths,
                 answer.isEmpty() ? QStringList() : QStringList{folder.filePath(answer)});
    }

    void closesFileDialogsForACover()
    {
        MainWindow window;
        QVERIFY(open(window));
        std::optional<FileDialogAnswer> given;
        DesktopFileDialogs dialogs(&window);
        dialogs.show({}, [&given](const FileDialogAnswer &got) { given = got; });
        QTRY_VERIFY(QGuiApplication::focusWindow() && QGuiApplication::focusWindow() != &window);
        // Has to close the dialog and still call back, with the same empty answer as after Escape.
        dialogs.cancelAll();
        QTRY_VERIFY(given);
        QCOMPARE(given->paths, QStringList());
    }

    void hasEveryTextInEachLanguage()
    {
        static const QRegularExpression placeholder("\\{[A-Za-z]+\\}");
        // Sorted, because a translation may need another order: "{a} of {b}" and "{b}: {a}" count
        // as equal. Doubles are kept, so a name used twice must occur twice in the other language
        // as well.
        const auto placeholders = [](const QString &text) {
            QStringList names;
            for (const auto &match : placeholder.globalMatch(text))
                names.append(match.captured());
            names.sort();
            return names;
        };
        // Not every language has them.
        const auto withoutSingulars = [](QStringList keys) {
            keys.removeIf([](const QString &key) { return key.endsWith("_one"); });
            return keys;
        };
        const QDir modules(":/qt/qml/Korvel");
        // Gathers the languages of all modules before comparing. A module that lacks one of them
        // is noticed in this way: texts gives an empty object for the missing file, whose keys
        // then differ from the English ones.
        QSet<QString> languages;
        for (const QString &module : modules.entryList(QDir::Dirs)) {
            for (const QString &file :
                 QDir(modules.filePath(module + "/translations")).entryList({"*.json"}))
                languages.insert(file);
        }
        QVERIFY(languages.contains("en.json") && languages.contains("id.json"));
        for (const QString &module : modules.entryList(QDir::Dirs)) {
            const QString folder = modules.filePath(module + "/translations/");
            const QJsonObject english = texts(folder + "en.json");
            for (const QString &language : std::as_const(languages)) {
                const QJsonObject others = texts(folder + language);
                QCOMPARE(withoutSingulars(others.keys()), withoutSingulars(english.keys()));
                for (const QString &key : others.keys())
                    QVERIFY2(placeholders(english[key].toString())
                                 == placeholders(others[key].toString()),
                             qPrintable(folder + language + ": " + key));
            }
        }
        // Two empty objects compare as equal, so a wrong path would let the loops pass without
        // having seen a single text.
        QVERIFY(!texts(modules.filePath("Shell/translations/en.json")).isEmpty());
    }

private:
    static QString settings()
    {
        return QStandardPaths::writableLocation(QStandardPaths::GenericConfigLocation);
    }

    static QJsonObject texts(const QString &file)
    {
        QFile source(file);
        return source.open(QIODevice::ReadOnly) ? QJsonDocument::fromJson(source.readAll()).object()
                                                : QJsonObject();
    }

    // Returns when xdotool has ended, but this process handles the events only once its own event
    // loop runs again. The caller therefore has to wait for the effect.
    static void act(const QStringList &events) { QProcess::execute("xdotool", events); }

    static bool open(MainWindow &window)
    {
        // xdotool's keys reach only the active window, so no test may send any before this has
        // answered true.
        window.awake();
        return QTest::qWaitForWindowActive(&window, 60000);
    }

    static QObject *holder(MainWindow &window, const char *name)
    {
        // The engine must carry an object under this name, for setting reads from the result
        // straight away.
        return window.engine()->property(name).value<QObject *>();
    }

    static QVariant setting(MainWindow &window, const char *name)
    {
        return holder(window, "SettingsNotifier")->property(name);
    }

    template <typename Condition> static QQuickItem *find(QQuickItem *item, const Condition &fits)
    {
        // An invisible item ends the search in its whole branch, so what lies on hidden pages is
        // not found. This is why a missing label can count as closed. Parents come before their
        // children, and the first fit wins.
        if (!item->isVisible())
            return nullptr;
        if (fits(item))
            return item;
        for (QQuickItem *child : item->childItems()) {
            if (QQuickItem *found = find(child, fits))
                return found;
        }
        return nullptr;
    }

    // What a user can read in the window.
    static QQuickItem *label(MainWindow &window, const QString &text)
    {
        return find(window.contentItem(),
                    [&text](QQuickItem *item) { return item->property("text") == text; });
    }

    static QQuickItem *byType(MainWindow &window, const QByteArray &type)
    {
        return find(window.contentItem(), [&type](QQuickItem *item) {
            // Qt names types written in QML after the pattern AppSlider_QMLTYPE_12, with a running
            // number at the end, so only the beginning can be compared.
            return QByteArray(item->metaObject()->className()).startsWith(type + "_QMLTYPE");
        });
    }

    static QString focusedName(MainWindow &window)
    {
        QQuickItem *item = window.activeFocusItem();
        // The name belongs to an attached property, which is looked up through the item's own
        // context; a plain property() call would not find it.
        return item ? QQmlProperty(item, "Accessible.name", qmlContext(item)).read().toString()
                    : QString();
    }

    // The heading above the section's page, empty where the page has its own.
    static QString title(MainWindow &window)
    {
        const QQuickItem *heading = find(window.contentItem(), [](QQuickItem *item) {
            return item->objectName() == "sectionTitle";
        });
        return heading ? heading->property("text").toString() : QString();
    }

    static QPoint centreOf(QQuickItem *item)
    {
        return item->mapToGlobal(QPointF(item->width() / 2, item->height() / 2)).toPoint();
    }

    static bool click(MainWindow &window, const QString &text)
    {
        if (!QTest::qWaitFor([&] { return label(window, text) != nullptr; }))
            return false;
        QQuickItem *item = label(window, text);
        // Views place their items only when they draw.
        QPoint place;
        const auto rests = [&] {
            // 20 pixels in from the left, or the middle of a narrower item: a width of 300 gives
            // 20, a width of 30 gives 15.
            const QPointF inside(std::min(20.0, item->width() / 2), item->height() / 2);
            // exchange stores the new position and returns the one before, and the two are
            // compared. From (0, 0) to (120, 300) the item counts as moving; if the next reading
            // gives (120, 300) again, it rests.
            return place == std::exchange(place, item->mapToGlobal(inside).toPoint());
        };
        do
            QTest::qWait(50);
        while (!rests());
        act({"mousemove", QString::number(place.x()), QString::number(place.y()), "click", "1"});
        return true;
    }

    // Scrolls the page around a label to its end; answers the page's view.
    static QQuickItem *scrollTo(MainWindow &window, const QString &text)
    {
        const QQuickItem *found = label(window, text);
        QQuickItem *view = found ? found->parentItem() : nullptr;
        // Climbs from the label to the nearest view that can scroll. Without a label or such a
        // view the result is null and nothing moves.
        while (view && !view->inherits("QQuickFlickable"))
            view = view->parentItem();
        if (view) {
            // The distance of the label from the middle of the view. With a view 600 high, a label
            // at 700 and contentY at 100, top is 400 and contentY becomes 500, if the content is
            // long enough. The clamp stops at both ends of the page and needs content at least as
            // high as the view.
            const double top = found->mapToItem(view, {0, 0}).y() - view->height() / 2;
            const double lowest = view->property("contentHeight").toDouble() - view->height();
            view->setProperty("contentY",
                              std::clamp(view->property("contentY").toDouble() + top, 0.0, lowest));
        }
        return view;
    }
};

int main(int argc, char *argv[])
{
    QCoreApplication::setApplicationName("korvel");
    // One test closes its only window and then opens another. The application must not end in
    // between.
    QGuiApplication::setQuitOnLastWindowClosed(false);
    QApplication application(argc, argv);
    TestProgram test;
    return QTest::qExec(&test, argc, argv);
}
#include "tst_program.moc"
