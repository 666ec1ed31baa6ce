#include "shell/licenses.h"
#include "shell/start_up.h"

#include <QRegularExpression>
#include <QTest>

struct StandInPushMessaging : PushMessaging
{
    std::optional<PushMessagingOptions> defaultApp() const override { return app; }
    void createDefaultApp(const PushMessagingOptions &options) override { app = options; }

    std::optional<PushMessagingOptions> app;
};

class TestStartUp : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void placesTheWindow_data()
    {
        QTest::addColumn<QRect>("visibleArea");
        QTest::addColumn<QRect>("place");
        // The free space is halved on both sides: (1920 - 1280) / 2 = 320, and 30 + (1050 - 800) /
        // 2 = 155.
        QTest::newRow("large display") << QRect(0, 30, 1920, 1050) << QRect(320, 155, 1280, 800);
        QTest::newRow("second display")
            << QRect(1920, 0, 1600, 1000) << QRect(2080, 100, 1280, 800);
        QTest::newRow("smaller display") << QRect(0, 20, 1024, 700) << QRect(0, 20, 1024, 700);
        // Each direction is cut by itself: the height shrinks to 728, while the width keeps 1280
        // and is centred at 43.
        QTest::newRow("low display") << QRect(0, 0, 1366, 728) << QRect(43, 0, 1280, 728);
    }
    void placesTheWindow()
    {
        QFETCH(QRect, visibleArea);
        QTEST(mainWindowPlace(visibleArea), "place");
    }

    void logsBackgroundMessages()
    {
        StandInPushMessaging platform;
        const PushMessagingOptions options{.apiKey = "a", .storageBucket = "b"};
        QTest::ignoreMessage(QtInfoMsg, "Background push message: 7 — Hello");
        pushMessageBackgroundHandler(platform, options, {"7", "Hello"});
        // A message without a text is logged as null, not as an empty string.
        QTest::ignoreMessage(QtInfoMsg, "Background push message: 8 — null");
        pushMessageBackgroundHandler(platform, options, {"8", {}});
        QVERIFY_EXCEPTION_THROWN(
            initMessagingApp(platform, {.apiKey = "other", .storageBucket = "b"}),
            std::runtime_error);
    }

    void partsLicencesIntoParagraphs()
    {
        // Twelve leading spaces make a centred heading, seven give indent 2 and two give 0. Lines
        // of one paragraph are joined with a single space, and a line holding just a space still
        // parts paragraphs.
        const QList<LicenseParagraph> expected{{"A LICENSE Version 3", 0, true},
                                               {"First line second line", 0, false},
                                               {"a) deep", 2, false}};
        QCOMPARE(licenseParagraphs("            A LICENSE\n             Version 3\n\n\n"
                                   "  First line\nsecond line\n \n       a) deep"),
                 expected);
    }

    void listsEveryLicence()
    {
        QTest::failOnWarning(QRegularExpression(".*"));
        const QList<LicensePackage> packages = loadLicenses(":/qt/qml/Korvel/Shell/licenses");
        QStringList names;
        for (const LicensePackage &package : packages) {
            names.append(package.name);
            QVERIFY2(!package.paragraphs.isEmpty(), qPrintable(package.name));
        }
        QVERIFY(names.contains("Qt"));
        QVERIFY(std::ranges::is_sorted(names));
    }
};

QTEST_GUILESS_MAIN(TestStartUp)
#include "tst_start_up.moc"
