#include "shell/app_context.h"
#include "testing/awaited.h"
#include "testing/standin_services.h"

#include <QTest>

class TestHome : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    // Another copy of the program may have trusted a host since the last visit.
    void readsKnownHostsAtEveryVisit()
    {
        AppContext program{standInServices()};
        awaited(program.store.vault.refresh());
        for (int visit = 1; visit <= 2; ++visit) {
            KnownHostRecord host;
            host.host = QString("host%1").arg(visit);
            host.fingerprint = "a";
            program.store.repositories.knownHosts.insert(host);
            program.homeSections.selectSection(HomeSections::KnownHosts);
            QCOMPARE(program.store.knownHosts.list().size(), visit);
        }
    }
};

QTEST_MAIN(TestHome)
#include "tst_home.moc"
