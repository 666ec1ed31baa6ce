/*
 * Drives the diagram page in a window by keys, mouse and calls, and checks the state, the exported
 * PDF and the stored preferences. openPage() closes the former page and gives the test a new
 * SQLite file; m_session and m_diagram belong to that page until the next call. The database is
 * changed from outside through the sqlite3 program, which has to be installed, as has pdftotext.
 * Ticking and loading take effect later, hence the QTRY checks after them, while a moved card has
 * its new place at once.
 */
#include "designer/erd/erd_appearance_form.h"
#include "designer/erd/erd_view.h"
#include "testing/fixtures/sessions_fixture.h"
#include "testing/fixtures/view_window.h"
#include "ui/module_file.h"

#include <QProcess>
#include <QRegularExpression>
#include <QTest>

// A diagram on the screen of its page, and what becomes of its arrangement.
class TestErDiagram : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void initTestCase();

    void keepsWhatWasArranged();
    void isUsedByKeyboard();
    void isUsedByMouse();
    void tellsNamesThatAreCutOff();
    void exportsAllOrWhatIsShown();
    void takesStoredColors_data();
    void takesStoredColors();
    void checksTypedColors();

private:
    void openPage(const QString &script);
    void closePage();
    QString byOthers(const QString &sql) const;
    int tableCalled(const QString &name) const;
    // The table must exist: for an unknown name tableCalled() gives -1, which is no index.
    QRectF areaOf(const QString &name) const
    {
        return m_diagram->painter()->layout().cards[tableCalled(name)].area;
    }
    QMap<QString, QPointF> places() const;
    void press(int key, Qt::KeyboardModifiers modifiers = {})
    {
        QTest::keyClick(&m_window.view, Qt::Key(key), modifiers);
    }

    // Stands before m_window, which is built from its ui and has to be destroyed first.
    SessionsFixture m_fixture;
    ViewWindow m_window{m_fixture.ui};
    DatabaseSession *m_session = nullptr;
    ErDiagramState *m_diagram = nullptr;
};

// "sale" refers to two tables and "setting" to none. The tests rely on these four names and joins.
static const char *const shop = "CREATE TABLE customer (id INTEGER PRIMARY KEY);"
                                "CREATE TABLE item (id INTEGER PRIMARY KEY);"
                                "CREATE TABLE sale (id INTEGER PRIMARY KEY,"
                                "customer INT REFERENCES customer, item INT REFERENCES item);"
                                "CREATE TABLE setting (name TEXT);";

void TestErDiagram::initTestCase()
{
    m_fixture.giveTo(m_window.view.engine());
    m_window.show("Korvel.Ui", "AppText");
}

void TestErDiagram::openPage(const QString &script)
{
    closePage();
    static int number = 0;
    // The running number gives each page a file of its own, so no tables are left over from the
    // test before.
    m_session = m_fixture.open(m_fixture.sqliteProfile(QString("shop%1").arg(++number)));
    // Has to follow the opening, as byOthers() takes the path of the file from m_session.
    QCOMPARE(byOthers(script), QString());
    m_fixture.ui.pages.show(moduleFile(u"Designer", u"ErDiagramScreen"),
                            {{"session", QVariant::fromValue(m_session)}});
    m_diagram = m_window.view.contentItem()->findChild<ErDiagramState *>();
    QVERIFY(m_diagram);
    // The helpers below follow this pointer without a check, so nothing goes on before it is set.
    QTRY_VERIFY(m_diagram->painter());
}

void TestErDiagram::closePage()
{
    m_diagram = nullptr;
    m_fixture.sessions.sessions.closeAll();
    // There is no such button while no page is open, as before the first test.
    if (QQuickItem *back = m_window.shown("Back"))
        QMetaObject::invokeMethod(back, "press");
    QTRY_COMPARE(m_fixture.ui.pages.depth(), 0);
}

// With another client, whose complaints are the answer.
QString TestErDiagram::byOthers(const QString &sql) const
{
    QProcess client;
    client.start("sqlite3", {"-batch", m_session->profile().database, sql});
    // Blocks until the client has ended, so the change is in the file when this returns. An empty
    // answer means that it succeeded.
    client.waitForFinished();
    return QString::fromUtf8(client.readAllStandardError());
}

int TestErDiagram::tableCalled(const QString &name) const
{
    const QList<ErdTable> &tables = m_diagram->painter()->model().tables;
    const auto found = std::find_if(tables.begin(), tables.end(),
                                    [&name](const ErdTable &one) { return one.name == name; });
    return found == tables.end() ? -1 : int(found - tables.begin());
}

// Of what is in sight.
QMap<QString, QPointF> TestErDiagram::places() const
{
    // Kept by name, because a table's number may change when the database is read again.
    QMap<QString, QPointF> places;
    const ErdPainter &painter = *m_diagram->painter();
    for (int table = 0; table < painter.model().tables.size(); ++table) {
        const ErdCard &card = painter.layout().cards[table];
        if (card.isInSight())
            places[painter.model().tables[table].name] = card.area.topLeft();
    }
    return places;
}

void TestErDiagram::keepsWhatWasArranged()
{
    openPage(shop);
    const QMap<QString, QPointF> first = places();
    QCOMPARE(first.size(), 4);
    // Takes the map by value, so the caller's expectation stays whole.
    const auto without = [](QMap<QString, QPointF> places, const QString &name) {
        places.remove(name);
        return places;
    };

    m_diagram->setTableShown(tableCalled("item"), false);
    QTRY_COMPARE(places(), without(first, "item"));
    m_diagram->setTableShown(tableCalled("item"), true);
    QTRY_COMPARE(places(), first); // laid out anew

    // This is a way in units of the canvas and not a new position.
    m_diagram->moveTable(tableCalled("sale"), {700, 90});
    QMap<QString, QPointF> arranged = first;
    arranged["sale"] += QPointF(700, 90);
    QCOMPARE(places(), arranged);
    // Now that a card has been moved by hand, hiding and showing another must leave the rest where
    // it is and bring "item" back to its old place.
    m_diagram->setTableShown(tableCalled("item"), false);
    QTRY_COMPARE(places(), without(arranged, "item"));
    m_diagram->setTableShown(tableCalled("item"), true);
    QTRY_COMPARE(places(), arranged);
    // Stays hidden from here on, so that loading again can be seen to keep the tick away.
    m_diagram->setTableShown(tableCalled("setting"), false);
    QTRY_COMPARE(places(), without(arranged, "setting"));

    QCOMPARE(byOthers("CREATE TABLE added (a INT REFERENCES item)"), QString());
    m_diagram->load();
    QTRY_VERIFY(places().contains("added"));
    QCOMPARE(without(places(), "added"), without(arranged, "setting")); // still hidden
    // A table that turns up later goes below the cards already there and pushes none of them
    // aside.
    for (const char *name : {"customer", "item", "sale"})
        QVERIFY(areaOf("added").top() > areaOf(name).bottom());

    const QMap<QString, QPointF> before = places();
    QProcess other;
    other.start("sqlite3", {m_session->profile().database});
    // The word comes out only after the lock has been taken, so waiting for output makes sure that
    // the next load meets a locked file.
    other.write("BEGIN EXCLUSIVE;\nSELECT 'held';\n");
    QVERIFY(other.waitForReadyRead());
    m_diagram->load();
    // The long limit leaves time for a reader that waits for the lock before it gives up.
    QTRY_VERIFY_WITH_TIMEOUT(!m_diagram->errorText().isEmpty(), 20'000);
    QVERIFY(m_window.shown("Retry"));
    // A load that fails keeps the diagram that was there.
    QCOMPARE(places(), before);
    // At the end of its input sqlite3 quits, which ends the open transaction and frees the file.
    other.closeWriteChannel();
    QVERIFY(other.waitForFinished());
    m_diagram->load();
    QTRY_VERIFY(m_diagram->errorText().isEmpty());
    QCOMPARE(places(), before);

    m_diagram->moveTable(tableCalled("sale"), {-5000, -5000});
    // However far it is pushed to the upper left, a card stops at this corner.
    QCOMPARE(areaOf("sale").topLeft(), QPointF(20, 20));
    QVERIFY(m_diagram->hasMovedCards());
    m_diagram->resetLayout();
    QTRY_VERIFY(!m_diagram->hasMovedCards());
    // There are five tables by now. "setting" is still hidden, so the reset drops the places but
    // not the ticks.
    QCOMPARE(places().size(), 4);
}

void TestErDiagram::isUsedByKeyboard()
{
    openPage(shop);
    press(Qt::Key_F, Qt::ControlModifier);
    // Capitals, to show that the search finds "sale" whatever the case.
    m_window.type("SAL");
    press(Qt::Key_Return);
    QCOMPARE(m_diagram->currentText(), "sale, joined to customer, item");
    // The first Escape ends the search and leaves the page open.
    press(Qt::Key_Escape);
    QVERIFY(m_diagram->search().isEmpty());
    const QPointF before = areaOf("sale").topLeft();
    // One press of an arrow moves the current card by 20 units of the canvas.
    press(Qt::Key_Right, Qt::ControlModifier);
    QCOMPARE(areaOf("sale").topLeft(), before + QPointF(20, 0));
    press(Qt::Key_Escape); // would take the arrangement along
    QCOMPARE(m_fixture.ui.pages.depth(), 1);

    QQuickItem *list = m_window.shownType("AppListView");
    QVERIFY(list);
    list->forceActiveFocus(Qt::TabFocusReason);
    press(Qt::Key_Space);
    // The last argument marks the event as a repeat. If repeats counted, the second one would tick
    // "customer" again.
    QTest::simulateEvent(&m_window.view, true, Qt::Key_Space, {}, " ", true); // held down
    QTRY_VERIFY(!places().contains("customer"));
    press(Qt::Key_Down);
    // Return chooses the row without changing its tick: of four tables only "customer" is missing.
    press(Qt::Key_Return);
    QCOMPARE(m_diagram->currentName(), "item");
    QCOMPARE(places().size(), 3);
    bool hasRead = false; // which may be over before the key press is
    connect(m_diagram, &ErDiagramState::changed, &m_window.view,
            [&] { hasRead = hasRead || m_diagram->isLoading(); });
    press(Qt::Key_F5);
    QTRY_VERIFY(hasRead && !m_diagram->isLoading());
    // The lambda holds a reference to the local hasRead, so it must not outlive this function.
    m_diagram->disconnect(&m_window.view);
}

void TestErDiagram::isUsedByMouse()
{
    openPage(shop);
    auto *view = m_window.view.contentItem()->findChild<ErdView *>();
    QVERIFY(view);
    // Takes a place in canvas units from the card's corner; at a zoom of 0.5, (120, 12) is 60 and
    // 6 away from it on the screen. The card is made current because currentArea() tells of that
    // one alone.
    const auto onScreen = [&](const QString &name, QPointF place) {
        m_diagram->setCurrentTable(tableCalled(name));
        const QRectF area = view->currentArea();
        return view->mapToScene(area.topLeft() + place * view->zoom()).toPoint();
    };
    const QPoint header = onScreen("sale", {120, 12});
    const double zoom = view->zoom();
    const QPointF before = areaOf("sale").topLeft();
    QTest::mousePress(&m_window.view, Qt::LeftButton, {}, header);
    // Goes far enough to count as a drag; the second move shows that later steps add to it.
    QTest::mouseMove(&m_window.view, header + QPoint(30, 0));
    QTest::mouseMove(&m_window.view, header + QPoint(60, 20));
    QTest::mouseRelease(&m_window.view, Qt::LeftButton, {}, header + QPoint(60, 20));
    const QPointF way = areaOf("sale").topLeft() - before;
    // The card's way is in canvas units; times the zoom it has to match that of the mouse, with
    // some slack for rounding.
    QVERIFY(QLineF(way * zoom, QPointF(60, 20)).length() < 1.5);

    // Beside the cards it is the view that moves.
    const QMap<QString, QPointF> places = this->places();
    // Left of and above the corner of "setting", where no card lies. The call also makes that card
    // current, so currentArea() can follow it below.
    const QPoint ground = onScreen("setting", {-20, -10});
    const QRectF shown = view->currentArea();
    QTest::mousePress(&m_window.view, Qt::LeftButton, {}, ground);
    QTest::mouseMove(&m_window.view, ground + QPoint(0, -25));
    QTest::mouseRelease(&m_window.view, Qt::LeftButton, {}, ground + QPoint(0, -25));
    QCOMPARE(view->currentArea().topLeft(), shown.topLeft() + QPointF(0, -25));
    // Panning changes what the view shows but no card's place in the layout.
    QCOMPARE(this->places(), places);

    // This place lies in the check box, so the click hides the card and starts no drag.
    QTest::mouseClick(&m_window.view, Qt::LeftButton, {}, onScreen("item", {14, 16}));
    QTRY_VERIFY(!this->places().contains("item"));
}

void TestErDiagram::tellsNamesThatAreCutOff()
{
    // 42 characters, more than a card has room for.
    const QString longName = QString("a_%1").arg(QString(40, 'x'));
    // SQLite takes any text as a type, so a long one can be had without a special column.
    openPage("CREATE TABLE short (id INT, " + longName
             + " INT, at 'TIMESTAMP WITHOUT ANY ZONE AT ALL');"
               "CREATE TABLE "
             + longName + " (id INT)");
    // Asks the painter directly, with a place measured from the card's corner, so neither window
    // nor mouse has a part in it.
    const auto hintAt = [this](const QString &table, QPointF place, double scale) {
        const auto cut = m_diagram->painter()->cutNameAt(areaOf(table).topLeft() + place, scale);
        return cut ? cut->name : QString();
    };
    QCOMPARE(hintAt("short", {100, 10}, 1), QString());
    // The rows are 24 units apart: 69 falls on "id", 93 on the long name and 117 on "at".
    QCOMPARE(hintAt("short", {100, 69}, 1), QString());
    QCOMPARE(hintAt("short", {100, 69 + 24}, 1), longName);
    // The name "at" would fit, but its type does not, so both are told.
    QCOMPARE(hintAt("short", {100, 69 + 48}, 1), "at: TIMESTAMP WITHOUT ANY ZONE AT ALL");
    QCOMPARE(hintAt(longName, {100, 10}, 1), longName);
    QCOMPARE(hintAt(longName, {100, 80}, 0.2), longName); // where cards show their names alone
    QCOMPARE(hintAt("short", {100, 80}, 0.2), QString());
}

void TestErDiagram::exportsAllOrWhatIsShown()
{
    openPage(shop);
    m_diagram->setTableShown(tableCalled("item"), false);
    QTRY_VERIFY(!places().contains("item"));
    // The search stays on during both exports, and the counts show that it leaves no table out of
    // the file.
    m_diagram->setSearch("setting");
    // Has no ending; the export adds ".pdf" itself.
    const QString path = m_fixture.folder.filePath("shop");
    m_fixture.fileDialogs.answer.paths = {path};
    const auto exported = [&](const QString &range) {
        m_diagram->exportDiagram();
        m_window.press(range);
        m_window.press("Export...");
        const QString success("ERD exported to shop.pdf (");
        // When another message stands there, it is returned, so the failed comparison shows what
        // went wrong.
        if (!QTest::qWaitFor([&] { return m_fixture.ui.snackBar.text().startsWith(success); }))
            return m_fixture.ui.snackBar.text();
        // Emptied so that the next export cannot be taken for done because of this message.
        m_fixture.ui.snackBar.show("");
        QProcess reader;
        reader.start("pdftotext", {path + ".pdf", "-"});
        reader.waitForFinished();
        // Removed so that the next round cannot read this round's file.
        QFile::remove(path + ".pdf");
        const QStringList words
            = QString::fromUtf8(reader.readAll()).split(QRegularExpression("\\s+"));
        QStringList tables;
        for (const char *table : {"customer", "item", "sale", "setting"})
            tables += QString("%1 %2").arg(table).arg(words.count(table));
        return tables.join(", ");
    };
    // Once as a table, and as a column of "sale".
    QCOMPARE(exported("Export Entire Diagram"), "customer 2, item 2, sale 1, setting 1");
    // Without its card, "item" is left once, as the column of "sale".
    QCOMPARE(exported("Export Selected Tables Only"), "customer 2, item 1, sale 1, setting 1");
    QVERIFY(m_fixture.fileDialogs.requests.last().suggestedPath.endsWith(".db_ERD.pdf"));

    // An answer without paths is how the fixture plays a dialog that was cancelled.
    m_fixture.fileDialogs.answer.paths.clear();
    m_diagram->exportDiagram();
    m_window.press("Export...");
    QTRY_COMPARE(m_fixture.ui.snackBar.text(), "Export cancelled.");
    QCOMPARE(m_fixture.ui.snackBar.kind(), SnackBar::Plain);
    // /dev/null is no folder, so no file can be made below it, whatever rights the test runs with.
    m_fixture.fileDialogs.answer.paths = {"/dev/null/shop.pdf"};
    m_diagram->exportDiagram();
    m_window.press("Export...");
    QTRY_VERIFY(m_fixture.ui.snackBar.text().startsWith("Failed to save file: "));
}

void TestErDiagram::takesStoredColors_data()
{
    QTest::addColumn<QVariant>("background");
    QTest::addColumn<QVariant>("themeId");
    QTest::addColumn<QColor>("canvas"); // on Midnight Navy
    QTest::addColumn<QString>("theme");
    QTest::newRow("nothing") << QVariant() << QVariant() << QColor("#0B0E14") << "default";
    QTest::newRow("good") << QVariant("#022c22") << QVariant("navy") << QColor("#022C22") << "navy";
    // Three digits are not read as a colour and no theme has this id, so both fall back.
    QTest::newRow("unknown") << QVariant("#FFF") << QVariant("sunset") << QColor("#0B0E14")
                             << "default";
    // An alpha of 0 lets the ground of the page through, which is the expected canvas here.
    QTest::newRow("clear") << QVariant("#00FFFFFF") << QVariant(7) << QColor("#171A34")
                           << "default";
}

void TestErDiagram::takesStoredColors()
{
    QFETCH(QVariant, background);
    QFETCH(QVariant, themeId);
    QFETCH(QColor, canvas);
    QFETCH(QString, theme);
    // Stored before the page opens, so that the diagram begins with these values.
    m_fixture.preferences.setValue("erd_bg_color", background);
    m_fixture.preferences.setValue("erd_theme", themeId);
    openPage(shop);
    QCOMPARE(m_diagram->painter()->look().canvas, canvas);
    QCOMPARE(m_diagram->painter()->look().theme.id, theme);

    // Light mode brings its own standard even over a stored choice such as "navy".
    m_fixture.ui.settings.setDarkMode(false);
    QCOMPARE(m_diagram->painter()->look().canvas, QColor(Qt::white));
    QCOMPARE(m_diagram->painter()->look().theme.id, "light");
    QCOMPARE(m_fixture.preferences.value("erd_theme"), themeId); // only what was chosen is kept
    m_fixture.ui.settings.setDarkMode(true);
    m_diagram->applyAppearance("#123456", "amber");
    QCOMPARE(m_fixture.preferences.value("erd_bg_color"), "#123456");
    QCOMPARE(m_fixture.preferences.value("erd_theme"), "amber");
    // The fixture serves all tests of the class, so what was chosen here must not colour later
    // pages.
    m_fixture.preferences.setValue("erd_bg_color", {});
    m_fixture.preferences.setValue("erd_theme", {});
}

void TestErDiagram::checksTypedColors()
{
    ErdAppearanceForm form;
    // One form takes all cases in turn, so their order matters: after "#12345" the background is
    // still that of the case before. Blanks around the digits are dropped and a missing "#" is
    // added.
    const struct
    {
        const char *typed;
        const char *background;
        const char *error;
    } cases[] = {{" ffffff ", "#ffffff", ""},
                 {"#12345", "#ffffff", "Invalid HEX format (e.g., FFFFFF)"},
                 {"", "#ffffff", "HEX code cannot be empty"},
                 {"#80AABBCC", "#80AABBCC", ""},
                 {"GGGGGG", "#80AABBCC", "Invalid HEX format (e.g., FFFFFF)"}};
    for (const auto &one : cases) {
        form.type(one.typed);
        QCOMPARE(form.background(), one.background);
        QCOMPARE(form.errorText(), one.error);
    }
}

// The class is declared in a .cpp file, so what moc makes of it has to be included at the end.
QTEST_MAIN(TestErDiagram)
#include "tst_er_diagram.moc"
