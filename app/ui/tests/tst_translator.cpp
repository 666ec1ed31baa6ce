#include "testing/fixtures/standins.h"
#include "ui/settings_notifier.h"
#include "ui/translator.h"

#include <QRegularExpression>
#include <QSignalSpy>
#include <QTest>

class TestTranslator : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void translates_data()
    {
        QTest::addColumn<QString>("language");
        QTest::addColumn<QString>("key");
        QTest::addColumn<QVariantMap>("values");
        QTest::addColumn<QString>("text");
        const QVariantMap none;
        QTest::newRow("English") << "en"
                                 << "cancel" << none << "Cancel";
        QTest::newRow("Indonesian") << "id"
                                    << "cancel" << none << "Batal";
        QTest::newRow("unknown language") << "fr"
                                          << "cancel" << none << "Cancel";
        // No table matches "ID", as the case counts, and the text falls back to English.
        QTest::newRow("codes are exact") << "ID"
                                         << "cancel" << none << "Cancel";
        QTest::newRow("value") << "en"
                               << "link_not_opened" << QVariantMap{{"link", "ftp://a"}}
                               << "Could not open ftp://a";
        // The link brings in "{path}", and a value for path is given too, yet it must not be
        // filled a second time.
        QTest::newRow("a value that looks like a placeholder")
            << "en"
            << "link_not_opened" << QVariantMap{{"link", "{path}"}, {"path", "/etc"}}
            << "Could not open {path}";
        QTest::newRow("no value for the placeholder")
            << "en"
            << "link_not_opened" << QVariantMap{{"path", "/etc"}} << "Could not open {link}";
        // A key without a text serves as the text itself and is filled like one; the last brace
        // never closes and stays.
        QTest::newRow("unknown key") << "en"
                                     << "{n} of {n}, {" << QVariantMap{{"n", 2}} << "2 of 2, {";
    }
    void translates()
    {
        QFETCH(QString, language);
        QFETCH(QString, key);
        QFETCH(QVariantMap, values);
        StandInPreferences preferences;
        preferences.values["language"] = language;
        const SettingsNotifier settings(preferences, nullptr);
        const Translator translator(settings, nullptr);
        // Only a key that English lacks too is reported, since English is tried after the chosen
        // language.
        if (!Translator::table("en").contains(key))
            QTest::ignoreMessage(QtWarningMsg, qPrintable("No text for " + key));
        QTEST(translator.translate(key, values), "text");
    }

    void followsTheLanguage()
    {
        StandInPreferences preferences;
        SettingsNotifier settings(preferences, nullptr);
        const Translator translator(settings, nullptr);
        QSignalSpy changed(&translator, &Translator::languageChanged);
        // Another setting changes here, which must not pass for a change of language.
        settings.setAutoFormat(false);
        QCOMPARE(changed.count(), 0);
        settings.setLanguage("id");
        QCOMPARE(changed.count(), 1);
        QCOMPARE(translator.translate("close"), "Tutup");
    }
};

QTEST_GUILESS_MAIN(TestTranslator)
#include "tst_translator.moc"
