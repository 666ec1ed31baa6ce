/*
 * Drives a real transfer queue against a store held in memory, whose transfers wait at a semaphore
 * until the test lets them go on. A run that reaches the gate raises a counter and then takes one
 * permit, so a test waits for the counter, acts while the runs stand still, and releases as many
 * as should end. The results come from other threads through the event loop, hence the many QTRY
 * checks. A string with one letter per item shows the whole queue at once. Most slots build their
 * own fixture and share nothing; the last one checks texts alone.
 */
#include "platform/whole_file.h"
#include "storage/transfers/transfer_lines.h"
#include "storage/transfers/transfer_texts.h"
#include "testing/fixtures/awaited.h"
#include "testing/fixtures/storage_fixture.h"
#include "testing/fixtures/view_window.h"

#include <QDir>
#include <QTest>
#include <QThreadPool>

#include <semaphore>

using namespace std::chrono_literals;

// A queue whose transfers wait until the test lets them go on.
struct QueueFixture : StorageFixture
{
    QueueFixture()
        : host(addHost())
    {
        // The hook holds its own share of the semaphore, not a reference to the fixture. It counts
        // before it waits: once begun is 5, five runs are at the gate, and none gets past without
        // a permit.
        memory.content().beforeTransfer = [held = m_held](const QString &) {
            ++held->begun;
            held->gate.acquire();
        };
    }
    // Runs still at the gate would never end by themselves. This body runs before the base with
    // its queue is destroyed, and 100 is more than the tests leave waiting.
    ~QueueFixture() { gate.release(100); }

    // The destination is the name unless another is given, which lets two transfers aim at the
    // same local file.
    TransferItem download(const QString &name, const QString &destination = {}) const
    {
        const QString path
            = folder.filePath("down/" + (destination.isEmpty() ? name : destination));
        TransferItem item = TransferItem::make(TransferType::download, "/" + name, path);
        item.hostId = host.id;
        item.totalBytes = 9; // as it was listed
        return item;
    }
    // The names count from 1, so the item at index 0 is file "1". A second call makes new items
    // for the same files.
    QList<TransferItem> downloads(int count) const
    {
        QList<TransferItem> items;
        for (int i = 1; i <= count; ++i)
            items << download(QString::number(i));
        return items;
    }

    // "aaaaaqq": a letter for the status of each item.
    QString states() const
    {
        QString text;
        // The status is the index into the letters, so they must follow the order of the enum. The
        // restart test below has the same string.
        for (const TransferItem &item : queue.items())
            text += "qapcfx"[int(item.status)];
        return text;
    }
    bool exists(const QString &name) const
    {
        return QFile::exists(folder.filePath("down/" + name));
    }

private:
    // The threads of the transfers may outlive the fixture.
    struct Held
    {
        // It starts without permits: the first run already has to wait.
        std::counting_semaphore<> gate{0};
        std::atomic_int begun = 0;
    };
    // Declared ahead of gate and begun, which refer into it, because members are initialised in
    // the order of their declaration.
    const std::shared_ptr<Held> m_held = std::make_shared<Held>();

public:
    const StorageHost host;
    std::counting_semaphore<> &gate = m_held->gate;
    std::atomic_int &begun = m_held->begun;
    TransferQueue &queue = storage.transfers;
};

class TestTransferQueue : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void runsFiveAtATimeInOrder()
    {
        QueueFixture fixture;
        TransferQueue &queue = fixture.queue;
        QCOMPARE(queue.enqueueAll(fixture.downloads(7)), 7);
        QCOMPARE(fixture.states(), "aaaaaqq");
        QCOMPARE(queue.enqueueAll(fixture.downloads(7).last(2)), 0); // those that wait, once more

        fixture.gate.release();
        // Any of the five threads may take the permit, so the place of the "c" is not known and
        // only the letters are counted: one has ended and five run.
        QTRY_COMPARE(fixture.states().count('a') + fixture.states().count('c'), 6);
        QTRY_COMPARE(fixture.states().count('a'), 5);
        // The sixth took the free place and the seventh still waits, which shows the order.
        QCOMPARE(fixture.states().right(2), "aq");
        // Six runs are left for seven permits; one over does no harm here.
        fixture.gate.release(7);
        QTRY_COMPARE(fixture.states(), "ccccccc");
        QVERIFY(fixture.exists("7") && !queue.hasPending());
        QCOMPARE(queue.items()[0].totalBytes, 0); // as it arrived

        TransferLines ended;
        ended.setProperty("ended", true);
        ended.setQueue(&queue);
        QCOMPARE(ended.count(), 7);
        QCOMPARE(ended.index(0, 0).data(TransferLines::SourceName), "7"); // the newest first
        // The lines were given the queue before this, so they have to follow its changes by
        // themselves.
        queue.clearCompleted();
        QCOMPARE(ended.count(), 0);
    }

    void cancelsAndTriesAgain()
    {
        QueueFixture fixture;
        TransferQueue &queue = fixture.queue;
        queue.enqueueAll(fixture.downloads(6));
        // Without this wait the cancel could come before the run has reached the gate, and the
        // case of a run that is under way would go untested.
        QTRY_COMPARE(fixture.begun, 5);
        // One that runs and one that waits. Both show as cancelled at once, though the thread of
        // the first still stands at the gate.
        queue.cancel(queue.items()[0].id);
        queue.cancel(queue.items()[5].id);
        QCOMPARE(fixture.states(), "xaaaax");
        // A retried item waits until its old run has left the file.
        queue.retry(queue.items()[0].id);
        QCOMPARE(fixture.states(), "qaaaax");
        // Five runs are held and the retried item makes a sixth. The item at index 5 never started
        // and needs no permit.
        fixture.gate.release(6);
        QTRY_COMPARE(fixture.states(), "cccccx");
        QVERIFY(!fixture.exists("6"));
        // A cancel is no failure, so it leaves no message.
        QVERIFY(queue.items()[5].errorMessage.isEmpty());
        queue.clearCompleted();
        QCOMPARE(fixture.states(), "x");
    }

    void sendsWhatWasCorrectedMeanwhile()
    {
        QueueFixture fixture;
        const QString path = fixture.folder.filePath("page");
        // QVERIFY and QCOMPARE return from this lambda only; the test itself goes on after a
        // failed check.
        const auto upload = [&](const QByteArray &content) {
            QFile file(path);
            QVERIFY(file.open(QFile::WriteOnly) && file.write(content) == content.size());
            TransferItem item = TransferItem::make(TransferType::upload, path, "/page");
            item.hostId = fixture.host.id;
            // A second upload of the same file is accepted while the first runs. An item that
            // still waits would be read later anyway, so there a duplicate is refused, as the
            // first test shows.
            QCOMPARE(fixture.queue.enqueueAll({item}), 1);
        };
        upload("with a typo");
        QTRY_COMPARE(fixture.begun, 1);
        upload("corrected");
        // Four places are free, yet the second waits: two runs at once could leave either content
        // on the server.
        QCOMPARE(fixture.states(), "aq");
        // More permits than transfers, because an upload whose source changed under it is tried a
        // second time.
        fixture.gate.release(4);
        QTRY_COMPARE(fixture.states(), "cc");
        QCOMPARE(fixture.memory.content().files["/page"], "corrected");
    }

    void staysWithItsServer()
    {
        QueueFixture fixture;
        QList<TransferItem> items = fixture.downloads(7);
        // Each item remembers the server it was made for, to be compared with the profile when it
        // starts.
        for (TransferItem &item : items)
            item.server = fixture.storage.connector.serverOf(fixture.host.id);
        fixture.queue.enqueueAll(items);
        QTRY_COMPARE(fixture.begun, 5);
        // A new password leads to the same server, so the sixth item may still start.
        fixture.store.storageHosts.changeFields(fixture.host.id, {{"Password", "new"}});
        fixture.gate.release();
        QTRY_COMPARE(fixture.begun, 6);
        // A new address is another server. The five runs at the gate go on, but the seventh has
        // not started and must not send its file there.
        fixture.store.storageHosts.changeFields(fixture.host.id, {{"Address", "live.example.com"}});
        fixture.gate.release(5);
        QTRY_COMPARE(fixture.states(), "ccccccf");
        QCOMPARE(fixture.queue.items()[6].errorMessage,
                 "The profile leads to another server now. Retry to use that one.");
        // The retry is the consent to the new server. The id is taken from the local list, as
        // enqueuing keeps it.
        fixture.queue.retry(items[6].id);
        fixture.gate.release();
        QTRY_COMPARE(fixture.states(), "ccccccc");
    }

    void remembersCancelsWhenTheListIsCleared()
    {
        QueueFixture fixture;
        fixture.queue.enqueueAll(fixture.downloads(2));
        QTRY_COMPARE(fixture.begun, 2);
        fixture.queue.cancel(fixture.queue.items()[0].id);
        // Both runs still stand at the gate when their lines disappear, so what was cancelled has
        // to be known outside the list.
        fixture.queue.clearAll();
        // The second goes on to its end, and nobody writes its file beside it.
        fixture.queue.enqueue(fixture.download("3", "2"));
        QCOMPARE(fixture.states(), "q");
        // Three permits: for the cancelled run, for the second and for the new one that waits for
        // its file.
        fixture.gate.release(3);
        QTRY_COMPARE(fixture.states(), "c");
        QVERIFY(fixture.exists("2") && !fixture.exists("1"));
    }

    void tellsOnceWhatFailed()
    {
        QueueFixture fixture;
        TransferQueue &queue = fixture.queue;
        QList<TransferItem> items = fixture.downloads(3);
        // No profile has this id, so the two fail without reaching the gate while the third is
        // held there.
        items[0].hostId = items[1].hostId = "gone";
        queue.enqueueAll(items);
        QTRY_COMPARE(fixture.states(), "ffa");
        QCOMPARE(queue.newFailures(), 2);
        QCOMPARE(fixture.ui.snackBar.text(), ""); // more may follow
        // With the last run the queue comes to rest, and one message counts both failures.
        fixture.gate.release(1);
        QTRY_VERIFY(fixture.ui.snackBar.text() == "2 transfers have failed.");

        TransferLines ended;
        ended.setProperty("ended", true);
        ended.setQueue(&queue);
        QStringList shown;
        for (int row = 0; row < ended.count(); ++row)
            shown << ended.index(row, 0).data(TransferLines::SourceName).toString();
        // By time alone the third would lead, as it ended last. Failures go ahead of what arrived,
        // the newest of them first.
        QCOMPARE(shown, QStringList({"2", "1", "3"}));

        // Failures that were seen no longer count, so the retry that fails again is told as 1 and
        // not as 3.
        queue.noteFailuresSeen();
        queue.retry(items[0].id);
        QTRY_VERIFY(fixture.ui.snackBar.text() == "1 transfer has failed.");
        QCOMPARE(queue.newFailures(), 1);
    }

    void leadsToWhatFailed()
    {
        QueueFixture fixture;
        ViewWindow window(fixture.ui);
        fixture.giveTo(window.view.engine());
        // An empty item instead of the queue's own screen: the message has to show wherever the
        // user is.
        window.show("QtQuick", "Item");
        QList<TransferItem> items = fixture.downloads(1);
        items[0].hostId = "gone";
        fixture.queue.enqueueAll(items);
        QTRY_VERIFY(window.shown("1 transfer has failed."));
        window.click("Transfers Queue");
        QTRY_VERIFY(window.shownType("TransferCard"));
        // Having the failures on screen is what marks them as seen.
        QTRY_COMPARE(fixture.queue.newFailures(), 0);
    }

    void dropsNothingThatWaitsWithoutAQuestion()
    {
        QueueFixture fixture;
        ViewWindow window(fixture.ui);
        fixture.giveTo(window.view.engine());
        window.show("Korvel.Storage", "TransferQueueScreen");
        fixture.queue.enqueueAll(fixture.downloads(7));
        QTRY_COMPARE(fixture.begun, 5);
        QVERIFY(window.press("Clear All"));
        QTRY_VERIFY(window.shown("Clear All Transfers?"));
        // The question alone changes nothing; the list is emptied by the answer.
        QCOMPARE(fixture.queue.count(), 7);
        window.choose("Cancel", "Clear All");
        QTRY_COMPARE(fixture.queue.count(), 0);
        // Five still run, and closing would stop them.
        auto asking = fixture.ui.closingSteps.askAll();
        QTRY_VERIFY(window.shown("Transfers Running"));
        QVERIFY(window.press("Keep Running"));
        QVERIFY(!awaited(std::move(asking)));
    }

    void asksOnlyWhileSomethingRuns()
    {
        QueueFixture fixture;
        ViewWindow window(fixture.ui);
        fixture.giveTo(window.view.engine());
        window.show("QtQuick", "Item");
        fixture.queue.enqueueAll(fixture.downloads(2));
        QTRY_COMPARE(fixture.begun, 2);
        auto asking = fixture.ui.closingSteps.askAll();
        QTRY_VERIFY(window.shown("Transfers Running"));
        // Once both runs end there is nothing left to lose: the question goes away and counts as
        // agreed, though nobody pressed a button.
        fixture.gate.release(2);
        QVERIFY(awaited(std::move(asking)));

        // The window stays where a failure has to be seen.
        fixture.memory.content().beforeTransfer = [&fixture](const QString &) {
            // The counter goes on from the two runs above, hence the 3 further down. The error is
            // thrown after the gate, so that it falls into the time of the open question.
            ++fixture.begun;
            fixture.gate.acquire();
            throw StorageError("Disk full");
        };
        fixture.queue.enqueue(fixture.download("3"));
        QTRY_COMPARE(fixture.begun, 3);
        asking = fixture.ui.closingSteps.askAll();
        QTRY_VERIFY(window.shown("Transfers Running"));
        fixture.gate.release();
        QVERIFY(!awaited(std::move(asking)));
        QTRY_VERIFY(!window.shown("Transfers Running"));
    }

    void asksNothingForAQueueThatIsGone()
    {
        // On the heap, so that the test can end them in the middle: the window first, as it uses
        // the ui of the fixture.
        auto fixture = std::make_unique<QueueFixture>();
        auto window = std::make_unique<ViewWindow>(fixture->ui);
        fixture->giveTo(window->view.engine());
        window->show("QtQuick", "Item");
        fixture->queue.enqueueAll(fixture->downloads(1));
        const auto asking = fixture->ui.closingSteps.askAll();
        QTRY_VERIFY(window->shown("Transfers Running"));
        Q_EMIT fixture->queue.runEnded(); // the question looks, later, whether it is still needed
        window.reset();
        fixture.reset();
        // The answer does not matter here, only that there is one. A future that never got ready
        // would leave the closing program waiting.
        QTRY_VERIFY(asking.isReady());
    }

    void showsNoNameAsAnother()
    {
        QueueFixture fixture;
        // The character U+202E turns the writing direction, so this would be shown as
        // "billexe.jpg" and pass for a picture. The line break could push part of a name out of
        // sight.
        const TransferItem item = fixture.download("bill\u202egpj.exe\n");
        fixture.queue.enqueue(item);
        TransferLines waiting;
        waiting.setQueue(&fixture.queue);
        const QModelIndex line = waiting.index(0, 0);
        QCOMPARE(line.data(TransferLines::SourceName), "bill gpj.exe ");
        QVERIFY(line.data(TransferLines::DestText).toString().endsWith("/bill gpj.exe "));
        // Only the shown texts are cleaned. The path keeps its characters, or it would name
        // another file.
        QCOMPARE(line.data(TransferLines::DestPath), item.destPath);
    }

    void leavesAServerTheConnectionsThatItTakes()
    {
        QueueFixture fixture;
        std::atomic_int open = 0;
        fixture.memory.content().beforeConnect = [&open] {
            // The count never goes down, so each connection after the second is refused. The six
            // files can arrive only if the two open ones are used again.
            if (++open > 2)
                throw StorageError("Too many connections");
        };
        fixture.queue.enqueueAll(fixture.downloads(6));
        QTRY_COMPARE(fixture.begun, 2);
        fixture.gate.release(6);
        // No item has failed: a refused connection sends its item back to wait as long as others
        // are open.
        QTRY_COMPARE(fixture.states(), "cccccc");
    }

    void keepsItsConnectionsWhenFilesFail()
    {
        QueueFixture fixture;
        std::atomic_int connections = 0;
        fixture.memory.content().beforeConnect = [&connections] { ++connections; };
        fixture.memory.content().beforeTransfer
            = [](const QString &) { throw StorageError("Permission denied"); };
        fixture.queue.enqueueAll(fixture.downloads(12));
        QTRY_COMPARE(fixture.states(), "ffffffffffff");
        // A refused file says nothing against the connection. Opening a new one after each failure
        // would make twelve instead of five.
        QCOMPARE(connections, 5);
    }

    void triesEachFileOnceWhereNobodyAnswers()
    {
        QueueFixture fixture;
        std::atomic_int connections = 0;
        // No connection ever opens here, so there is none to wait for, unlike with a server that
        // takes only two. Each item has to fail after its own single try, or the queue would go
        // round without end.
        fixture.memory.content().beforeConnect
            = [&connections] { throw StorageError(QString("No answer %1").arg(++connections)); };
        fixture.queue.enqueueAll(fixture.downloads(12));
        QTRY_COMPARE(fixture.states(), "ffffffffffff");
        QCOMPARE(connections, 12);
        QVERIFY(fixture.queue.items()[0].errorMessage.startsWith("No answer"));
    }

    void asksOnceForAServerThatIsNotTrusted_data()
    {
        QTest::addColumn<int>("kind");
        QTest::newRow("host key") << int(StorageError::NotTrusted);
        QTest::newRow("password") << int(StorageError::LoginRefused);
    }
    void asksOnceForAServerThatIsNotTrusted()
    {
        QFETCH(int, kind);
        QueueFixture fixture;
        std::atomic_int connections = 0;
        // An unknown host key or a refused login gives the next file the same answer. Trying on
        // for 50 files could get the account locked.
        fixture.memory.content().beforeConnect = [&connections, kind] {
            ++connections;
            throw StorageError("No trust", StorageError::Kind(kind));
        };
        fixture.queue.enqueueAll(fixture.downloads(50));
        QTRY_COMPARE(fixture.states().count('f'), 50);
        QVERIFY(connections <= 5); // those that were under way at the first answer
        // The last item most surely never connected; it fails with the words of the refusal that
        // the others met.
        QCOMPARE(fixture.queue.items().last().errorMessage, "No trust");
    }

    void failsWithWords()
    {
        QueueFixture fixture;
        // The file does not exist, and its name puts the word "Cancelled" into the message. The
        // item must still count as failed, so the outcome may not be read from the text.
        TransferItem upload = TransferItem::make(
            TransferType::upload, fixture.folder.filePath("Cancelled orders.csv"), "/orders.csv");
        upload.hostId = fixture.host.id;
        TransferItem orphan = fixture.download("a");
        orphan.hostId = "gone";
        fixture.queue.enqueueAll({upload, orphan});
        QTRY_COMPARE(fixture.states(), "ff");
        QCOMPARE(fixture.queue.items()[0].errorMessage,
                 "Local file not found for upload: " + upload.sourcePath);
        QCOMPARE(fixture.queue.items()[1].errorMessage, "Storage Host config not found");
    }

    void failsThousandsWhoseProfileIsGone()
    {
        QueueFixture fixture;
        QList<TransferItem> orphans = fixture.downloads(20'000);
        for (TransferItem &item : orphans)
            item.hostId = "gone";
        // Reading the list uses the shared threads as well and would be counted below as if it
        // were saving.
        QThreadPool::globalInstance()->waitForDone(); // the list is read
        fixture.queue.enqueueAll(orphans);
        // Saving them takes long, and the window would wait for the shared threads.
        int heldThreads = 0;
        const QString file = fixture.folder.filePath("transfer_queue.json");
        // Both conditions are needed: the items may have failed before the file is first written.
        // Each round sleeps until an event comes.
        while (fixture.queue.hasPending() || !QFile::exists(file)) {
            QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
            heldThreads = std::max(heldThreads, QThreadPool::globalInstance()->activeThreadCount());
        }
        QCOMPARE(fixture.states().count('f'), 20'000);
        QCOMPARE(heldThreads, 0);
    }

    void isThereAgainAfterARestart()
    {
        QTemporaryDir folder;
        StandInPreferences preferences;
        QueueFixture fixture;
        // Plays one run of the program: a new queue on the same folder reads the list, closes in
        // order and tells its states. With an empty expectation it closes at once, without waiting
        // for the list.
        const auto listAfterStart = [&](const char *expected) {
            // Made before the queue, which takes a reference to it, and so destroyed after it.
            ClosingSteps steps(nullptr);
            TransferQueue queue(fixture.storage.connector, folder.path(), preferences, steps);
            const auto isRead = [&] { return queue.count() == int(qstrlen(expected)); };
            if (*expected && !QTest::qWaitFor(isRead, 60'000))
                return QString("%1 items").arg(queue.count());
            awaited(steps.run());
            QString states;
            for (const TransferItem &item : queue.items())
                states += "qapcfx"[int(item.status)];
            return states;
        };
        QList<TransferItem> items = fixture.downloads(6);
        // Each status once, so the list starts as "qapcfx".
        for (int i = 0; i < 6; ++i)
            items[i].status = TransferStatus(i);
        // Earlier versions kept the list among the preferences.
        preferences.values["transfer_queue_data"] = QString::fromUtf8(storedItems(items));
        // What waited or ran cannot go on after a restart and becomes "x"; the other four stay as
        // they were.
        QCOMPARE(listAfterStart("xxpcfx"), "xxpcfx");
        QVERIFY(!preferences.values.contains("transfer_queue_data"));
        // The preferences are empty by now, so this list can only come from the file.
        QCOMPARE(listAfterStart("xxpcfx"), "xxpcfx");
        QCOMPARE(listAfterStart(""), "xxpcfx"); // closed before the list was read

        QFile file(folder.filePath("transfer_queue.json"));
        QVERIFY(file.open(QFile::ReadWrite) && file.readAll().contains("Interrupted (App closed)"));
        // Cut off after 100 bytes, the list can no longer be read as a whole.
        QVERIFY(file.resize(100));
        file.close();
        QCOMPARE(listAfterStart(""), "");
        // The unreadable file is put aside under another name, so that the next save does not
        // destroy what is left of it.
        QVERIFY(QFile::exists(file.fileName() + ".damaged"));
    }

    void writesNothingOverAListThatIsStillToBeRead()
    {
        QTemporaryDir folder;
        StandInPreferences preferences;
        QueueFixture fixture;
        // The call returns the error as a text; an empty one means that the file was written.
        QCOMPARE(writePrivateFile(folder.filePath("transfer_queue.json"),
                                  storedItems(fixture.downloads(3))),
                 "");
        std::counting_semaphore<> end{0};
        QThreadPool &threads = *QThreadPool::globalInstance();
        const int busy = threads.maxThreadCount();
        // One task for each shared thread: the reading of the list is queued behind them and
        // cannot begin.
        for (int i = 0; i < busy; ++i)
            threads.start([&end] { end.acquire(); });
        ClosingSteps steps(nullptr);
        TransferQueue queue(fixture.storage.connector, folder.path(), preferences, steps);
        fixture.gate.release();
        queue.enqueue(fixture.download("4"));
        QTest::qWait(1500); // the first write is due after a second
        end.release(busy);
        threads.waitForDone(); // or they would take from a semaphore that is gone
        // Three from the file and one that was added before they were read. A write in between
        // would have left only the new one.
        QTRY_COMPARE(queue.count(), 4);
        QTRY_VERIFY(!queue.hasPending());
    }

    void endsWithTheProgram()
    {
        QueueFixture fixture;
        QVERIFY(awaited(fixture.ui.closingSteps.askAll()));
        fixture.queue.enqueueAll(fixture.downloads(6));
        QTRY_COMPARE(fixture.begun, 5);
        // No window is there to ask, and silence must not count as consent to stop what runs.
        QVERIFY(!awaited(fixture.ui.closingSteps.askAll())); // nobody has agreed
        // The runs are let go only after closing has begun, so closing has to wait for them.
        // Released earlier, they might all have arrived.
        QTimer::singleShot(50, [&fixture] { fixture.gate.release(5); });
        awaited(fixture.ui.closingSteps.run(60s));
        // The sixth must not take a place that becomes free while the program closes.
        QCOMPARE(fixture.begun, 5);
        // What was under way counts as interrupted at the next start; some may have arrived before.
        QFile file(fixture.folder.filePath("transfer_queue.json"));
        QVERIFY(file.open(QFile::ReadOnly));
        const auto items = restoredItems(file.readAll());
        QVERIFY(items && items->size() == 6);
        // How many of the five still arrive is a race, so the test counts them instead of
        // expecting a number.
        qsizetype arrived = 0;
        for (const TransferItem &item : *items) {
            if (item.status == TransferStatus::completed)
                ++arrived;
            else
                QCOMPARE(item.errorMessage, "Interrupted (App closed)");
        }
        const QDir folder(fixture.folder.filePath("down"));
        // Hidden files count too: a half-written file or a temporary one left behind would make
        // the numbers differ.
        QCOMPARE(folder.entryList(QDir::Files | QDir::Hidden).size(), arrived);
    }

    void forgetsEverythingWhenWiped()
    {
        QueueFixture fixture;
        fixture.queue.enqueueAll(fixture.downloads(7));
        QTRY_COMPARE(fixture.begun, 5);
        // The file has to exist first, or its absence at the end would prove nothing.
        QTRY_VERIFY(QFile::exists(fixture.folder.filePath("transfer_queue.json")));
        fixture.gate.release(7);
        awaited(fixture.queue.wipe());
        QCOMPARE(fixture.states(), "");
        QVERIFY(!QFile::exists(fixture.folder.filePath("transfer_queue.json")));
        // The sixth was still waiting, and the places that became free during the wipe must not
        // have started it.
        QVERIFY(!fixture.exists("6"));
    }

    void saysHowFarItIs()
    {
        TransferItem item;
        item.status = TransferStatus::active;
        item.transferredBytes = 3500000;
        item.totalBytes = 10000000;
        QCOMPARE(transferStatusText(item), "Active - 35%");
        // The units are powers of 1024: 3500000 / 1048576 is 3.34 and 10000000 / 1048576 is 9.54.
        QCOMPARE(transferSizeText(item), "3.3 MB / 9.5 MB");
        QCOMPARE(formatTransferSpeed(1500000), "1.4 MB/s");
        // The unit is chosen before rounding: 1048575 bytes are one short of a megabyte and stay
        // in KB, where they round up to 1024.0. GB gets two decimals, the smaller units one, and
        // bytes none.
        for (const auto &[bytes, text] :
             {std::pair(1023LL, "1023 B"), std::pair(1024LL, "1.0 KB"),
              std::pair(1048575LL, "1024.0 KB"), std::pair(1073741824LL, "1.00 GB")})
            QCOMPARE(formatBytes(bytes), text);
    }
};

// Some of the tests show windows, so this needs an application with a GUI.
QTEST_MAIN(TestTransferQueue)
#include "tst_transfer_queue.moc"
