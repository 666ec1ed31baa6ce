/*
 * Puts the support centre into a window over a test account service and a file store on this
 * machine, so that a test can act as the user and then look at the rows. Signing in comes first,
 * then uploads are pointed at the test bucket and the QML engine gets its objects. A test adds its
 * tickets, calls open() and goes on from there.
 */
#pragma once

#include "support/support_center_state.h"
#include "testing/backend/account_device.h"
#include "testing/fixtures/view_window.h"
#include "testing/servers/file_servers.h"

inline SupportStore testSupportStore()
{
    return {QUrl(QStringLiteral("http://127.0.0.1:%1/%2")
                     .arg(S3Server::instance().port())
                     .arg(S3Server::bucket())),
            {S3Server::accessKey().toUtf8(), S3Server::secretKey().toUtf8(), "us-east-1"}};
}

// The support centre in a window, with a user who is signed in.
struct SupportWindow : AccountDevice, ViewWindow
{
    explicit SupportWindow(const QString &email)
        : ViewWindow(ui)
        , userId(signInAnew(account, email))
    {
        support.uploader().setStore(testSupportStore());
        store.giveTo(view.engine());
        setEngineObject(view.engine(), &account);
        setEngineObject(view.engine(), &support);
    }
    ~SupportWindow()
    {
        view.setSource(QUrl()); // the view goes before what it shows
    }

    void open() { show("Korvel.Support", "SupportCenterScreen"); }

    bool shows(const QString &text)
    {
        return QTest::qWaitFor([&] { return shown(text) != nullptr; }, 20'000);
    }

    // Answers the id.
    QString addTicket(const QString &title) const
    {
        // The title goes into the SQL unescaped, so it must hold no single quote. "VPN" gives the
        // description "About VPN".
        return TestBackend::instance()
            .query(QStringLiteral("INSERT INTO support_tickets (user_id, title, description) VALUES"
                                  " ('%1', '%2', 'About %2') RETURNING id")
                       .arg(userId, title))
            .trimmed();
    }

    // Only prepares the answer of the file dialog. The file is taken once something opens that
    // dialog.
    void pick(const QString &name, const QByteArray &content)
    {
        const QString path = ownFolder.filePath(name);
        QFile file(path);
        QVERIFY(file.open(QFile::WriteOnly) && file.write(content) == content.size());
        fileDialogs.answer.paths = {path};
    }

    // Made before userId, whose initialiser signs in, so the state is there when the user arrives.
    SupportCenterState support{account};
    const QString userId;
};
