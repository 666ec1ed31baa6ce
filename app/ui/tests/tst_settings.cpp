/*
 * Checks the settings and what hangs on them without a display: colour texts are parsed, presets
 * are measured for contrast, stored values are loaded and changes are written back. The settings
 * tests fill a StandInPreferences before they build a SettingsNotifier on it, because the stored
 * values must be there when it loads them. The last two tests run closing steps, which are
 * coroutines and need a running event loop to finish.
 */
#include "testing/fixtures/standins.h"
#include "ui/app_palette.h"
#include "ui/closing_steps.h"
#include "ui/settings_notifier.h"

#include <QCoroTimer>
#include <QSignalSpy>
#include <QTest>

using namespace Qt::StringLiterals;

class TestSettings : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void readsColours_data()
    {
        QTest::addColumn<QString>("text");
        QTest::addColumn<QString>("colour"); // #AARRGGBB, empty for none
        QTest::newRow("with number sign") << "#0B0E14"
                                          << "#ff0b0e14";
        QTest::newRow("lower case, without") << "0b0e14"
                                             << "#ff0b0e14";
        QTest::newRow("alpha first") << "#80FF0000"
                                     << "#80ff0000";
        QTest::newRow("three digits") << "#FFF"
                                      << "";
        QTest::newRow("no digits") << "#GGGGGG"
                                   << "";
        // Six characters, like a colour without its number sign, so only the check of each
        // character can refuse it.
        QTest::newRow("a sign is no digit") << "+12345"
                                            << "";
        QTest::newRow("empty") << ""
                               << "";
    }
    void readsColours()
    {
        QFETCH(QString, text);
        QFETCH(QString, colour);
        const auto parsed = parseHexColor(text);
        QCOMPARE(parsed ? parsed->name(QColor::HexArgb) : QString(), colour);
    }

    void keepsTextReadableInEveryPreset()
    {
        for (const ThemePreset &preset : themePresets()) {
            // readableTextOn() picks the better of navy and white, so this fails only for a colour
            // on which neither reaches 4.
            for (const QColor &area : {preset.accent, preset.danger})
                QVERIFY2(contrastRatio(area, readableTextOn(area)) >= 4, qPrintable(preset.id));
            StandInPreferences preferences;
            preferences.values["activeThemeId"] = preset.id;
            // The notifier is a temporary and ends with this statement, so the reads below must
            // get by on what the palette holds itself.
            const AppPalette palette(SettingsNotifier(preferences, nullptr), nullptr);
            for (const QColor &ink :
                 {palette.secondaryText(), palette.accentInk(), palette.dangerInk(),
                  palette.letterInk(palette.green()), palette.letterInk(palette.orange()),
                  palette.letterInk(palette.blue()), palette.letterInk(Qt::yellow)})
                for (const QColor &ground :
                     {preset.background, preset.surface, preset.raisedSurface})
                    QVERIFY2(contrastRatio(ink, ground) >= 4.5, qPrintable(preset.id));
        }
    }

    void startsWithDefaults()
    {
        StandInPreferences preferences;
        const SettingsNotifier notifier(preferences, nullptr);
        QVERIFY(notifier.settings() == AppSettings());
    }

    void loadsWhatIsStored_data()
    {
        QTest::addColumn<QString>("name");
        QTest::addColumn<QVariant>("stored");
        QTest::addColumn<QVariant>("loaded");
        QTest::addColumn<QString>("warning");
        const QString wrongType = u"Error loading %1 setting: it is stored as %2"_s;
        // Converted, the text would give false here and 90 in the next row; the expected true and
        // 120 show that a wrong type is refused instead.
        QTest::newRow("text for a truth value") << "darkMode" << QVariant("false") << QVariant(true)
                                                << wrongType.arg("darkMode", "QString");
        QTest::newRow("text for a number") << "queryTimeout" << QVariant("90") << QVariant(120.0)
                                           << wrongType.arg("queryTimeout", "QString");
        // 0 comes back as 10 and a day as 600: a time-out out of range moves to the nearer limit
        // instead of being dropped.
        QTest::newRow("time-out of 0") << "queryTimeout" << QVariant(0.0) << QVariant(10.0) << "";
        QTest::newRow("time-out of a day")
            << "queryTimeout" << QVariant(86400.0) << QVariant(600.0) << "";
        QTest::newRow("fraction") << "queryTimeout" << QVariant(125.5) << QVariant(125.5) << "";
        QTest::newRow("unknown theme stays")
            << "activeThemeId" << QVariant("neon") << QVariant("neon") << "";
        QTest::newRow("retired theme")
            << "activeThemeId" << QVariant("retired_theme") << QVariant("midnight_navy") << "";
        QTest::newRow("language") << "language" << QVariant("id") << QVariant("id") << "";
    }
    void loadsWhatIsStored()
    {
        QFETCH(QString, name);
        QFETCH(QVariant, stored);
        QFETCH(QVariant, loaded);
        QFETCH(QString, warning);
        StandInPreferences preferences;
        // The second entry must load whatever becomes of the first, so that one bad value does not
        // cost the others.
        preferences.values = {{name, stored}, {"autoFormat", false}};
        // Announced before the notifier is built, as the warning comes during loading; the test
        // also fails if it does not come.
        if (!warning.isEmpty())
            QTest::ignoreMessage(QtWarningMsg, qPrintable(warning));
        const SettingsNotifier notifier(preferences, nullptr);
        QCOMPARE(notifier.property(qPrintable(name)), loaded);
        QVERIFY(!notifier.autoFormat());
    }

    void movesBetweenTheKindsOfThemes()
    {
        StandInPreferences preferences;
        preferences.values["activeThemeId"] = "rose_quartz";
        preferences.values["darkMode"] = false;
        SettingsNotifier notifier(preferences, nullptr);
        const AppPalette palette(notifier, nullptr);
        QCOMPARE(palette.accent(), QColor(0xD81B60));

        notifier.setDarkMode(true);
        QCOMPARE(notifier.activeThemeId(), "midnight_navy");
        notifier.setTheme("sunset_amber");
        // The earlier light theme is not remembered: from sunset_amber this goes to the first
        // light preset, not back to rose_quartz.
        notifier.setDarkMode(false);
        QCOMPARE(notifier.activeThemeId(), "classic_ice");
        // The palette may take a while to reach the new accent, so this waits with the event loop
        // running.
        QTRY_COMPARE(palette.accent(), QColor(0x3F51B5));
        QVERIFY(!palette.isDark());
        notifier.setTheme("no such theme");
        QCOMPARE(notifier.activeThemeId(), "midnight_navy");
        QVERIFY(notifier.darkMode());
    }

    void writesOnceAndOnlyWhatChanged()
    {
        StandInPreferences preferences;
        const qsizetype before = preferences.values.size();
        SettingsNotifier notifier(preferences, nullptr);
        for (int seconds = 130; seconds <= 300; seconds += 10)
            notifier.setQueryTimeout(seconds);
        // Eighteen calls, from 130 to 300, and nothing is written yet: saving waits for the event
        // loop, which QTRY_COMPARE runs, and then stores the last value once.
        QCOMPARE(preferences.saves, 0);
        QTRY_COMPARE(preferences.saves, 1);
        QCOMPARE(preferences.values.size(), before + 1);
        QCOMPARE(preferences.values["queryTimeout"], QVariant(300.0));
    }

    void triesAgainAfterAFailedWrite()
    {
        StandInPreferences preferences;
        preferences.error = "disk full";
        SettingsNotifier notifier(preferences, nullptr);
        notifier.setAutoFormat(false);
        QTest::ignoreMessage(QtWarningMsg, "Error in _saveSettings: disk full");
        notifier.saveSettings();
        preferences.error.clear();
        // Nothing was set in between, so this writes only if the failed attempt left the change
        // pending. The count below includes the failed attempt.
        notifier.saveSettings();
        QCOMPARE(preferences.saves, 2);
    }

    void finishesWorkBeforeTheEnd()
    {
        ClosingSteps steps(nullptr);
        QObject owner;
        auto gone = std::make_unique<QObject>();
        QStringList done;
        steps.add(&owner, [&done] { return finishLater(&done, u"one"_s); });
        steps.add(&owner, [&done] { return finishLater(&done, u"two"_s); });
        steps.add(gone.get(), [&done] { return finishLater(&done, u"gone"_s); });
        // The step of a dead owner must be left out, so "gone" is missing from the expected list.
        gone.reset();
        QCoro::waitFor(steps.run());
        QCOMPARE(done, QStringList({"one", "two"}));
    }

    void doesNotWaitForEverAtTheEnd()
    {
        ClosingSteps steps(nullptr);
        // An hour against a limit of 10 ms: run() must give up, warn and return.
        steps.add(this, [] { return QCoro::sleepFor(std::chrono::hours(1)); });
        QTest::ignoreMessage(QtWarningMsg,
                             "The program ends although some work was not finished in time");
        QCoro::waitFor(steps.run(std::chrono::milliseconds(10)));
    }

private:
    // Takes the name by value since the coroutine reads it after its sleep, when a temporary bound
    // by reference would be gone. The list must outlive the wait.
    static QCoro::Task<void> finishLater(QStringList *done, QString name)
    {
        co_await QCoro::sleepFor(std::chrono::milliseconds(1));
        done->append(name);
    }
};

QTEST_GUILESS_MAIN(TestSettings)
#include "tst_settings.moc"
