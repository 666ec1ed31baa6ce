/*
 * Runs the account forms against the test service and checks what they show when a request fails,
 * and that the same form succeeds at the next try. A table pairs five requests with three faults,
 * and FormRequest hides the type of the form, so that one function serves all fifteen rows. The
 * other tests cover a login that has ended, the length of names, and odd data about users and
 * devices. The log is watched from the first test on, and the run fails at its end if a secret got
 * into it.
 */
#include "account/device_list.h"
#include "account/email_change.h"
#include "account/identity_check.h"
#include "account/profile_form.h"
#include "account/two_factor.h"
#include "authenticator.h"
#include "testing/backend/account_device.h"
#include "testing/backend/log_watch.h"

using namespace Qt::StringLiterals;

static const QString email = u"ann@example.com"_s;

// A form, what it asks of the service, and where the request goes.
struct FormRequest
{
    // Where the fault is placed. It has to be the path that send() makes the form use, or the
    // first try would succeed.
    QString path;
    std::function<std::unique_ptr<AccountForm>()> make;
    std::function<void(AccountForm &form)> send;
};

// make() and send() come from the same Form, which is what makes the static_cast right: a form
// must be passed to the send() of its own FormRequest.
template <typename Form> FormRequest requestOf(const QString &path, void (*send)(Form &form))
{
    return {path, [] { return std::make_unique<Form>(); },
            [send](AccountForm &form) { send(static_cast<Form &>(form)); }};
}

class TestAccountForms : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void initTestCase() { logs.start(); }
    // Runs after each row, also after one that failed half way, so no fault reaches the next.
    void cleanup() { backend.stopFailing(); }
    void cleanupTestCase() { QCOMPARE(logs.leakedSecret(), QString()); }

    void sayWhatWentWrongAndTryAgain_data();
    void sayWhatWentWrongAndTryAgain();
    void proveNothingOnceTheLoginHasEnded();
    void takeNoNameThatShutsItsUserOut();
    void takeOddDescriptionsOfAUser();
    void showDevicesWithOddTimes();

private:
    TestBackend &backend = TestBackend::instance();
    LogWatch logs;
    // Static, because the lambdas in the table become plain function pointers and can capture no
    // test object.
    static inline QString setupKey;
    // Each call moves one step of 30 seconds on: the first try sends the code of now, the next one
    // that of 30 seconds later. So the second try does not repeat a code.
    static inline int codesUsed = 0;
};

void TestAccountForms::sayWhatWentWrongAndTryAgain_data()
{
    QTest::addColumn<FormRequest>("request");
    QTest::addColumn<int>("fault");
    const std::pair<const char *, FormRequest> requests[]
        = {{"second factor",
            requestOf<CodeCheck>(
                u"/auth/factors"_s,
                [](CodeCheck &form) { form.verify(authenticatorCode(setupKey, codesUsed++)); })},
           {"proof",
            requestOf<IdentityCheck>(u"/auth/token"_s,
                                     [](IdentityCheck &form) { form.checkMfaStatus(); })},
           {"new address",
            requestOf<EmailChange>(
                u"/auth/user"_s,
                [](EmailChange &form) { form.sendNewEmailOtp(u"new@example.com"_s); })},
           {"profile",
            requestOf<ProfileForm>(u"/auth/user"_s,
                                   [](ProfileForm &form) {
                                       // Fills the form first, so that save() sends the name and
                                       // picture of the account.
                                       form.load();
                                       form.save();
                                   })},
           {"devices", requestOf<DeviceList>(u"/rest/active_devices"_s, [](DeviceList &form) {
                form.loadSessions();
            })}};
    const std::pair<const char *, TestBackend::Fault> faults[]
        = {{"refused", TestBackend::Status},
           {"a hotel's page", TestBackend::Html},
           {"cut before the work", TestBackend::CutBeforeTheWork}};
    for (const auto &[name, request] : requests) {
        for (const auto &[faultName, fault] : faults)
            QTest::addRow("%s, %s", name, faultName) << request << int(fault);
    }
}

void TestAccountForms::sayWhatWentWrongAndTryAgain()
{
    QFETCH(FormRequest, request);
    QFETCH(int, fault);
    AccountDevice device;
    const QString id = signInAnew(device.account, email);
    setupKey = backend.addFactor(id);
    codesUsed = 0;
    // The factor was added after the sign-in, so the session learns of it only by this refresh.
    // The forms get their factors from there.
    awaited(device.account.refreshUser());
    const std::unique_ptr<AccountForm> form = request.make();
    form->setAccount(&device.account);
    // Set by name because the type of the form is hidden here. On a form that declares no such
    // property, Qt merely adds a dynamic one.
    form->setProperty("factors", device.account.session()->user.authenticators);

    backend.fail(request.path, TestBackend::Fault(fault), 500, 9);
    request.send(*form);
    QTRY_VERIFY(!form->isBusy());
    // A refusal by status and a missing answer read differently; a page of HTML counts as no
    // answer, like a cut connection.
    QCOMPARE(form->errorText(),
             fault == TestBackend::Status ? "The service refuses this"
                                          : "The account service does not answer.");
    // The failed request has not signed the user out.
    QCOMPARE(device.account.email(), email);

    backend.stopFailing();
    request.send(*form);
    QTRY_VERIFY(!form->isBusy());
    QCOMPARE(form->errorText(), "");
    QCOMPARE(device.account.email(), email);
}

void TestAccountForms::proveNothingOnceTheLoginHasEnded()
{
    AccountDevice device;
    backend.addFactor(signInAnew(device.account, email));
    IdentityCheck check;
    check.setAccount(&device.account);
    check.checkMfaStatus();
    QTRY_COMPARE(check.way(), IdentityCheck::Authenticator);
    // The login ends between the choice of the way and the code, so the check fails for want of a
    // session, whatever the code is.
    awaited(device.account.signOut());
    check.verifyOtp(u"123456"_s);
    QTRY_COMPARE(check.errorText(), "Auth session missing!");
}

void TestAccountForms::takeNoNameThatShutsItsUserOut()
{
    AccountDevice device;
    signInAnew(device.account, email);
    ProfileForm form;
    form.setAccount(&device.account);
    form.load();
    const auto save = [&form](const QString &name) {
        form.setProperty("name", name);
        form.save();
        QTRY_VERIFY(!form.isBusy());
    };
    save(QString(2500, u'x'));
    QCOMPARE(form.errorText(), "A name has at most 100 characters.");
    // Exactly at the limit of 100 characters, which are 300 bytes in UTF-8. It has to pass, so the
    // limit counts characters and not bytes.
    const QString longest(100, u'語');
    save(longest);
    QCOMPARE(form.errorText(), "");
    QCOMPARE(device.account.userName(), longest);

    // Neither does the largest picture, nor a name from before there was a limit.
    AuthRequests &requests = device.account.requests();
    const QJsonObject photo{{u"avatar_url"_s, QString(4100, u'x')}};
    awaited(requests.updateMetadata(photo));
    const qsizetype length = awaited(device.account.refreshUser()).avatarAddress.size();
    QCOMPARE(length, 4100);
    // The address of the picture alone has 4100 characters, so a token below 1000 cannot contain
    // it.
    QVERIFY(device.account.session()->accessToken.size() < 1000);
    QCOMPARE(awaited(device.account.checkDeviceSessionValid()),
             AuthSessionController::DeviceState::Live);
    // One character too many, sent past the form: the service itself has to refuse it.
    const QJsonObject name{{u"full_name"_s, QString(101, u'x')}};
    QVERIFY_THROWS_EXCEPTION(BackendError, awaited(requests.updateMetadata(name)));
}

void TestAccountForms::takeOddDescriptionsOfAUser()
{
    // Values of the wrong type count as missing: a number as email, a list as name, a boolean as
    // preset. The 5 among the identities is skipped and the object behind it still gives the
    // provider.
    const AuthUser user = AuthUser::from(
        {{u"id"_s, u"1"_s},
         {u"email"_s, 5},
         {u"user_metadata"_s,
          QJsonObject{{u"full_name"_s, QJsonArray{1}}, {u"avatar_preset"_s, true}}},
         {u"identities"_s, QJsonArray{5, QJsonObject{{u"provider"_s, u"google"_s}}}},
         {u"factors"_s,
          QJsonArray{QJsonObject{{u"id"_s, u"phone"_s},
                                 {u"factor_type"_s, u"phone"_s},
                                 {u"status"_s, u"verified"_s}},
                     QJsonObject{{u"id"_s, u"app"_s},
                                 {u"factor_type"_s, u"totp"_s},
                                 {u"status"_s, u"verified"_s}}}}});
    QCOMPARE(user.shownName(), "");
    QCOMPARE(user.avatarPreset, "");
    QCOMPARE(user.provider, "Google");
    QCOMPARE(user.authenticators, QStringList{"app"}); // a phone is never asked for its code
    // Valid JSON, but a list instead of an object, so there is no session.
    QVERIFY(!AuthSession::fromText(u"[1]"_s, {}));
}

void TestAccountForms::showDevicesWithOddTimes()
{
    // A time that cannot be parsed is shown as it came, and an empty name gets a general one.
    const QVariantList shown = describeDevices({{u"1"_s, {}, u"yesterday"_s, false}});
    QCOMPARE(shown[0].toMap()[u"name"_s], "Device PC");
    QCOMPARE(shown[0].toMap()[u"lastActive"_s], "Last Active: yesterday");
}

QTEST_MAIN(TestAccountForms)
#include "tst_account_forms.moc"
