/*
 * Tests the file browser of one store through its real window, with a store in memory in place of
 * a server. BrowserFixture opens a session and keeps its browser state and actions; a test fills
 * the store, shows a folder, acts by calls, keys or clicks, and then looks at the store, the
 * transfers or the texts on screen. Listings and transfers end later, so results are awaited with
 * the QTRY macros. Hooks such as beforeList and beforeConnect run on the store's thread, where
 * they can fail, block or count, and semaphores fix the order between that thread and the test.
 */
#include "storage/browser/entry_texts.h"
#include "testing/fixtures/storage_fixture.h"
#include "testing/fixtures/view_window.h"
#include "ui/module_file.h"

#include <QDir>
#include <QThread>

#include <fstream>
#include <semaphore>

// The browser of one store in its window, with files in memory.
struct BrowserFixture : StorageFixture
{
    // The order matters: the session has to be open before its tab id can be used to look up the
    // browser and the actions, and the page is registered before the window shows the screen that
    // hosts it.
    explicit BrowserFixture(const QString &protocol = StorageHost::sftp)
    {
        giveTo(window.view.engine());
        const StorageHost host = addHost(protocol);
        sessions.openers.openStorageSession(host.id);
        const QString tab = sessions.sessions.sessions().first().id;
        browser = storage.browsers.browserOf(tab);
        actions = storage.browsers.actionsOf(tab);
        ui.pageRegistry.add("workspace.storage", moduleFile(u"Storage", u"FileBrowserScreen"));
        window.show("Korvel.Sessions", "WorkspaceHostScreen");
    }

    // A path that ends in a slash makes a folder. Each entry gets the content "old", while
    // localFile writes "new" by default, so a test can tell afterwards whether a file was
    // replaced.
    void addFiles(const QStringList &paths)
    {
        // The thread of the store works on the same content, hence the lock.
        const std::lock_guard lock(memory.content().mutex);
        for (const QString &path : paths)
            memory.content().files.insert(path, "old");
    }
    QStringList files() const
    {
        const std::lock_guard lock(memory.content().mutex);
        return memory.content().files.keys();
    }
    // Waits for the end of loading, not for success: a failed listing ends it too, so a test that
    // expects entries has to check them.
    void show(const QString &path)
    {
        browser->navigateTo(path);
        QTRY_VERIFY(!browser->isLoading());
    }
    // Returns -1 for a name that is not shown, so a test can wait for a row to appear with
    // rowOf(name) >= 0.
    int rowOf(const QString &name) const
    {
        const QList<RemoteEntry> &shown = browser->shownEntries()->shown();
        for (int row = 0; row < shown.size(); ++row) {
            if (shown[row].name == name)
                return row;
        }
        return -1;
    }
    // Sets what the file dialog will answer, so it has to come before the action that opens the
    // dialog.
    void pick(const QStringList &paths) { fileDialogs.answer = {paths}; }
    // Makes the parent folders as well, so "pics/a/b.png" works at once. A failure ends the whole
    // test program, since the test would mean nothing without its file.
    QString localFile(const QString &name, const QByteArray &content = "new") const
    {
        const QString path = folder.filePath(name);
        QDir().mkpath(QFileInfo(path).path());
        QFile file(path);
        if (!file.open(QFile::WriteOnly) || file.write(content) < 0)
            qFatal("%s cannot be written", qPrintable(path));
        return path;
    }

    // The ui comes from the base, which is built before this member and destroyed after it.
    ViewWindow window{ui};
    // Both are looked up by tab in the constructor and are not deleted here.
    FileBrowserState *browser = nullptr;
    FileBrowserActions *actions = nullptr;
};

// Each private slot is a test, and one that ends in _data supplies the rows for its namesake.
// Tests that need a store build their own fixture, so no files, hooks or selection pass from one
// to the next.
class TestFileBrowser : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void findsItsWay_data()
    {
        QTest::addColumn<QString>("protocol");
        QTest::addColumn<QStringList>("ways"); // up from a folder, to the root
        // The first path is where the walk starts, each further one is expected after one more
        // step up. The root stands twice at the end because going up from it must change nothing.
        // For S3 the root is the empty path, and "photos/2024/" leads to "photos" without a slash.
        QTest::newRow("server") << "FTP / FTPS"
                                << QStringList{"/srv/www/app", "/srv/www", "/srv", "/", "/"};
        QTest::newRow("S3") << "Amazon S3" << QStringList{"photos/2024/", "photos", "", ""};
    }
    void findsItsWay()
    {
        QFETCH(QString, protocol);
        QFETCH(QStringList, ways);
        BrowserFixture fixture(protocol);
        fixture.browser->navigateTo(ways.takeFirst());
        for (const QString &way : ways) {
            fixture.browser->goToParent();
            QCOMPARE(fixture.browser->currentPath(), way);
        }
    }

    void showsLargeFoldersInPages()
    {
        BrowserFixture fixture;
        QStringList files;
        // Padding to three digits makes the order by name the order by number, "000" to "449". The
        // third page of 200 therefore starts with "400", although its label counts from 1 and says
        // 401.
        for (int i = 0; i < 450; ++i)
            files << QString("/d/%1").arg(i, 3, 10, QChar('0'));
        fixture.addFiles(files);
        fixture.show("/d");
        FileBrowserState &browser = *fixture.browser;
        browser.setPageSize(200);
        QCOMPARE(browser.pageLabels(), QJsonArray({"1-200", "201-400", "401-450"}));
        browser.setPageIndex(2);
        QCOMPARE(browser.entryAt(0)->name, "400");
        // A new page size leads back to the first page, as index 2 would now mean other files.
        browser.setPageSize(25);
        QCOMPARE(browser.pageIndex(), 0);
        browser.setSearchMode(true);
        // Fifteen names contain "39": 039, 139, 239, 339 and 439, and the ten from 390 to 399.
        // They fit on one page of 25, so the paging disappears.
        browser.setSearchQuery("39");
        QTRY_COMPARE(browser.visibleCount(), 15);
        QVERIFY(!browser.isPaginated());
    }

    void deletesOnlyWhatIsSelected()
    {
        BrowserFixture fixture;
        fixture.addFiles({"/d/a.tmp", "/d/b.tmp", "/d/keep.txt", "/d/c.tmp"});
        fixture.show("/d");
        fixture.browser->setSearchMode(true);
        // The search ignores case and leaves keep.txt out, so selectAll must take the three
        // visible files and not all four.
        fixture.browser->setSearchQuery("TMP");
        QTRY_COMPARE(fixture.browser->visibleCount(), 3);
        fixture.browser->selectAll();
        QCOMPARE(fixture.browser->selectedCount(), 3);

        // One goes from under our hands: the others stay selected, and the next try does the rest.
        fixture.memory.content().files.remove("/d/b.tmp");
        QVERIFY(fixture.window.press("Delete Selected"));
        fixture.window.choose("Cancel", "Delete");
        QTRY_COMPARE(fixture.ui.snackBar.text(), "Failed to delete selected: There is no b.tmp");
        // The work stops at the first failure: a.tmp is deleted, b.tmp fails and c.tmp is not
        // tried. That leaves c.tmp and keep.txt as the 2 entries, with c.tmp alone still selected,
        // because b.tmp has gone from the list.
        QTRY_COMPARE(fixture.browser->entryCount(), 2);
        QCOMPARE(fixture.browser->selectedCount(), 1);
        fixture.actions->deleteSelected();
        fixture.window.choose("Cancel", "Delete");
        QTRY_COMPARE(fixture.files(), QStringList("/d/keep.txt"));
        QTRY_VERIFY(!fixture.browser->isSelectionMode());
    }

    // Also when the server has done the last step already.
    void deletesNothingMoreOnceCancelled()
    {
        BrowserFixture fixture;
        fixture.addFiles({"/d/a", "/d/b", "/d/c"});
        fixture.show("/d");
        FileBrowserState &browser = *fixture.browser;
        browser.selectAll();
        // The selection shrinks from 3 to 2 when the first deletion is reported, and loading shows
        // that the work still goes on. Cancelling at that moment must spare b and c.
        connect(&browser, &FileBrowserState::changed, &browser, [&browser] {
            if (browser.selectedCount() == 2 && browser.isLoading())
                browser.cancel();
        });
        fixture.actions->deleteSelected();
        fixture.window.choose("Cancel", "Delete");
        QTRY_COMPARE(browser.entryCount(), 2);
        QCOMPARE(fixture.files(), QStringList({"/d/b", "/d/c"}));

        // What was shown may not be what lies there.
        fixture.actions->deleteSelected();
        // The profile changes while the question is open. The store in memory stays the same
        // whatever the address is, so a deletion that went through after all would show in
        // files().
        fixture.store.storageHosts.changeFields(browser.host().id, {{"Address", "other"}});
        fixture.window.choose("Cancel", "Delete");
        QTRY_VERIFY(!browser.isLoading());
        QCOMPARE(fixture.files(), QStringList({"/d/b", "/d/c"}));
    }

    void asksBeforeItReplaces_data()
    {
        QTest::addColumn<QString>("answer");
        QTest::addColumn<QByteArray>("first");
        QTest::addColumn<int>("queued");
        // Only a exists in the store; b is new. Skipping therefore queues 1 transfer and replacing
        // 2, while cancelling drops b as well. The column "first" is the content that a must have
        // in the end.
        QTest::newRow("cancel") << "Cancel" << QByteArray("old") << 0;
        QTest::newRow("skip") << "Skip Existing" << QByteArray("old") << 1;
        QTest::newRow("replace") << "Replace" << QByteArray("new") << 2;
    }
    void asksBeforeItReplaces()
    {
        QFETCH(QString, answer);
        QFETCH(int, queued);
        BrowserFixture fixture;
        fixture.addFiles({"/d/a"});
        fixture.show("/d");
        fixture.pick({fixture.localFile("a"), fixture.localFile("b")});
        fixture.actions->uploadFiles();
        QTRY_VERIFY(fixture.window.shown("1 of 2 files exist already, a among them."));
        fixture.window.choose("Cancel", answer);
        QTRY_COMPARE(fixture.storage.transfers.count(), queued);
        // The content of a may be read only after the transfers have ended; before that, "old"
        // would prove nothing.
        QTRY_VERIFY(!fixture.storage.transfers.hasPending());
        QTEST(fixture.memory.content().files["/d/a"], "first");
    }

    void replacesNothingThatItCouldNotSee()
    {
        BrowserFixture fixture;
        fixture.addFiles({"/d/a"});
        fixture.show("/d");
        // The folder is on screen already, so the browser knows of a. The upload still lists anew
        // before it asks, and when that fails it must queue nothing rather than rely on the old
        // view.
        fixture.memory.content().beforeList = [] { throw StorageError("Slow down"); };
        fixture.pick({fixture.localFile("a")});
        fixture.actions->uploadFiles();
        QTRY_COMPARE(fixture.ui.snackBar.text(), "Failed to prepare upload: Slow down");
        QCOMPARE(fixture.storage.transfers.count(), 0);
    }

    void sendsNothingToAServerThatWasNotMeant()
    {
        BrowserFixture fixture;
        fixture.addFiles({"/d/a"});
        fixture.show("/d");
        fixture.pick({fixture.localFile("a")});
        fixture.actions->uploadFiles();
        QTRY_VERIFY(fixture.window.shown("a exists already."));
        // The question was about a file on the first server. Once the address has changed, even
        // the answer "Replace" must not send anything.
        fixture.store.storageHosts.changeFields(fixture.browser->host().id,
                                                {{"Address", "live.example.com"}});
        fixture.window.choose("Cancel", "Replace");
        QTRY_COMPARE(fixture.ui.snackBar.text(),
                     "Nothing was sent: the profile leads to another server now.");
        QCOMPARE(fixture.storage.transfers.count(), 0);
    }

    void saysWhatTheServerDoesNotList()
    {
        BrowserFixture fixture;
        fixture.addFiles({"/d/", "/d/a", "/d/b"});
        // b lies in the store but is missing from its listings, and gap is the reason that the
        // server gives. Uploading b must still ask, so a name that the listing lacks does not
        // count as free.
        fixture.memory.content().hidden = {"b"};
        fixture.memory.content().gap = "Output truncated";
        fixture.show("/d");
        QTRY_VERIFY(fixture.window.shown(
            "The server does not list all that is in this folder: Output truncated"));
        fixture.pick({fixture.localFile("b")});
        fixture.actions->uploadFiles();
        QTRY_VERIFY(fixture.window.shown("b exists already."));
        fixture.window.choose("Cancel", "Cancel");

        // Now nothing in the folder is listed. The view must say that the server shows nothing, as
        // calling the folder empty would be wrong.
        fixture.memory.content().hidden = {"a", "b"};
        fixture.browser->loadFolder();
        QTRY_VERIFY(fixture.window.shown("The server does not show what is in this folder"));
        QVERIFY(!fixture.window.shown("This folder is empty"));
        fixture.browser->goToParent();
        QTRY_VERIFY(fixture.rowOf("d") >= 0);
        fixture.pick({fixture.folder.path()});
        // A folder with a gap is refused as a whole: a download of the listed part would pass for
        // a complete copy.
        fixture.actions->downloadEntry(fixture.rowOf("d"));
        QTRY_COMPARE(fixture.ui.snackBar.text(),
                     "Failed to download folder: The server does not list all of /d: Output "
                     "truncated");
        QCOMPARE(fixture.storage.transfers.count(), 0);
    }

    void movesWholeFolders()
    {
        BrowserFixture fixture;
        fixture.addFiles({"/srv/"});
        fixture.show("/srv");
        fixture.localFile("pics/a/b.png");
        fixture.localFile("pics/.hidden");
        QVERIFY(QDir().mkpath(fixture.folder.filePath("pics/empty")));
        // The link leads back to the folder that holds pics, so a walk that followed it would go
        // round in circles. It is left out and reported.
        QVERIFY(QFile::link(fixture.folder.path(), fixture.folder.filePath("pics/around")));
        // A lone byte E9 is not valid UTF-8, so no QString can carry this name. The file is
        // therefore made, and later removed, by its raw bytes.
        const QByteArray latin1 = QFile::encodeName(fixture.folder.filePath("pics")) + "/caf\xe9";
        std::ofstream(latin1.constData()) << "new";
        fixture.pick({fixture.folder.filePath("pics")});
        fixture.actions->uploadFolder();
        // The two are .hidden and a/b.png. The third file, whose name is no text, turns up as the
        // one new failure below.
        QTRY_VERIFY(fixture.ui.snackBar.text().startsWith("Enqueued 2 files for upload."));
        QVERIFY(fixture.ui.snackBar.text().endsWith("1 link to a folder was left out."));
        QTRY_VERIFY(!fixture.storage.transfers.hasPending());
        QCOMPARE(fixture.storage.transfers.newFailures(), 1); // the name that is no text
        std::remove(latin1.constData()); // Qt does not see it
        // Folders are created on the store in their own right, so even the empty one arrives.
        QCOMPARE(fixture.files(),
                 QStringList({"/srv/", "/srv/pics/", "/srv/pics/.hidden", "/srv/pics/a/",
                              "/srv/pics/a/b.png", "/srv/pics/empty/"}));

        QTRY_VERIFY(fixture.rowOf("pics") >= 0);
        // A folder beside pics, so the download cannot be mistaken for the files that were
        // uploaded from there.
        const QString target = fixture.folder.filePath("target");
        QVERIFY(QDir().mkpath(target));
        fixture.pick({target});
        fixture.actions->downloadEntry(fixture.rowOf("pics"));
        QTRY_VERIFY(QFile::exists(target + "/pics/a/b.png"));
        QTRY_VERIFY(QFile::exists(target + "/pics/.hidden"));
        QTRY_VERIFY(QFile::exists(target + "/pics/empty"));
    }

    // A server may list what it likes.
    void writesOnlyWhereTheUserSaid()
    {
        BrowserFixture fixture;
        fixture.addFiles({"/d/good"});
        for (const char *name : {"../../.ssh/authorized_keys", "..", "/etc/passwd"})
            fixture.memory.content().extraEntries.append({QString("/d/") + name, name});
        // A folder this time: a name with a slash in it must be refused for folders as well as for
        // files.
        fixture.memory.content().extraEntries.append({"/d/a/b", "a/b", true});
        fixture.show("/d");
        QCOMPARE(fixture.browser->entryCount(), 5);
        // Two levels deep on purpose: "../../.ssh" from here would land in the fixture's own
        // folder, where the last check looks for it.
        const QString target = fixture.folder.filePath("deep/target");
        QVERIFY(QDir().mkpath(target));
        fixture.pick({target});
        fixture.browser->selectAll();
        fixture.actions->downloadSelected();
        // All five entries get a row in the transfers. The four with bad names fail there, each
        // with its message, and only good is written.
        QTRY_COMPARE(fixture.storage.transfers.count(), 5);
        QTRY_VERIFY(!fixture.storage.transfers.hasPending());
        int failed = 0;
        for (const TransferItem &item : fixture.storage.transfers.items())
            failed += item.status == TransferStatus::failed
                && item.errorMessage.endsWith("cannot be used on this device");
        QCOMPARE(failed, 4);
        // Hidden files are listed too, so that a stray name with a leading dot would be noticed.
        QCOMPARE(QDir(target).entryList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot),
                 QStringList("good"));
        QVERIFY(!QFile::exists(fixture.folder.filePath(".ssh")));
    }

    void connectsAgainToListButNotToChange()
    {
        BrowserFixture fixture;
        fixture.addFiles({"/d/a"});
        fixture.show("/d");
        // Counts the listings that still have to fail. With 1, the first attempt loses the
        // connection and the second succeeds, so the user sees no error. The counter runs on below
        // zero, which is why each part sets it anew.
        std::atomic_int lost = 1;
        fixture.memory.content().beforeList = [&lost] {
            if (lost-- > 0)
                throw StorageError("gone", StorageError::Lost);
        };
        fixture.browser->loadFolder();
        QTRY_VERIFY(!fixture.browser->isLoading());
        QCOMPARE(fixture.browser->errorText(), "");

        lost = 1; // as after a rest
        fixture.pick({fixture.localFile("b")});
        // The listing that looks for existing files meets the lost connection, is repeated on a
        // new one, and the upload then goes ahead.
        fixture.actions->uploadFiles();
        QTRY_COMPARE(fixture.files(), QStringList({"/d/a", "/d/b"}));

        // Now the repeated attempt fails too. The browser stops after that one retry and shows the
        // error until the user tries again.
        lost = 2;
        fixture.browser->loadFolder();
        QTRY_COMPARE(fixture.browser->errorText(), "gone");
        QVERIFY(fixture.window.press("Try Again"));
        QTRY_COMPARE(fixture.browser->errorText(), "");
        QTRY_COMPARE(fixture.browser->entryCount(), 2);
    }

    void connectsAgainOnceForAllWhoWait()
    {
        BrowserFixture fixture;
        fixture.addFiles({"/d/a"});
        fixture.show("/d");
        std::atomic_int connections = 0;
        // Set after the first connection, so only new ones count. The sleep of 100 ms keeps the
        // first reconnection busy while both listings want it; a needless second one would take
        // 200 ms and raise the count.
        fixture.memory.content().beforeConnect
            = [&connections] { QThread::msleep(100 * ++connections); };
        std::binary_semaphore bothWait(0);
        std::atomic_bool isLost = true;
        fixture.memory.content().beforeList = [&] {
            // Only the first listing finds the flag set. It holds the thread until both calls are
            // made, so the second is waiting when the connection is lost.
            if (!isLost.exchange(false))
                return;
            bothWait.acquire();
            throw StorageError("gone", StorageError::Lost);
        };
        fixture.browser->loadFolder();
        fixture.browser->loadFolder();
        bothWait.release();
        QTRY_VERIFY(!fixture.browser->isLoading());
        QCOMPARE(fixture.browser->errorText(), "");
        QCOMPARE(connections, 1);
    }

    // However long the server takes for the folder that it was asked for.
    void isFreeAsSoonAsAWalkIsCancelled()
    {
        BrowserFixture fixture;
        fixture.addFiles({"/d/sub/", "/d/sub/a"});
        fixture.show("/d");
        // Shared with the hook, because a StorageThread never waits for its step when it is
        // destroyed: a step may still be blocked here when the test has moved on.
        const auto silence = std::make_shared<std::counting_semaphore<>>(0);
        std::atomic_bool isSilent = true;
        fixture.memory.content().beforeList = [&isSilent, silence] {
            if (!isSilent.exchange(false))
                return;
            silence->acquire();
            throw StorageError("Cancelled", StorageError::Cancelled); // as a closed link does
        };
        fixture.pick({fixture.folder.path()});
        fixture.actions->downloadEntry(0);
        QTRY_VERIFY(fixture.window.shown("Scanning remote folder..."));
        // The flag falls when the hook is entered, so Escape surely meets a listing that is under
        // way.
        QTRY_VERIFY(!isSilent);
        fixture.window.key(Qt::Key_Escape);
        // The old step still hangs in its semaphore, and its thread runs one step at a time. The
        // folder can only appear if the browser no longer depends on that thread.
        fixture.show("/d/sub");
        QCOMPARE(fixture.browser->entryCount(), 1);

        std::atomic_int connections = 0;
        fixture.memory.content().beforeConnect = [&connections] { ++connections; };
        isSilent = true;
        fixture.browser->loadFolder();
        QVERIFY(fixture.window.press("Cancel"));
        // Two steps hang by now, the one of the cancelled walk and the one of this listing; each
        // needs its own release.
        silence->release(2);
        QTRY_COMPARE(fixture.browser->errorText(), "Cancelled");
        QVERIFY(fixture.window.press("Try Again"));
        QTRY_COMPARE(fixture.browser->errorText(), "");
        QTRY_VERIFY(!fixture.browser->isLoading());
        // The cancelled listing gave up its connection, and trying again made exactly one new one.
        QCOMPARE(connections, 1);
    }

    // The window may hear of both at once.
    void canBeCancelledJustAsItIsConnected()
    {
        StorageFixture fixture;
        const StorageHost host = fixture.addHost();
        BrowserConnection connection(host.id, fixture.storage.connector, fixture.ui);
        std::binary_semaphore isConnected(0);
        fixture.memory.content().beforeList = [&isConnected] { isConnected.release(); };
        QString firstEnd;
        // Both parameters refer to variables of the test, so the flows must have ended before it
        // returns; the two waits at the end see to that.
        const auto list = [](BrowserConnection &from, QString &end) -> QCoro::Task<void> {
            try {
                co_await from.list("/");
                end = "listed";
            } catch (const StorageError &error) {
                end = error.text();
            }
        };
        startFlow("Listing failed", list(connection, firstEnd));
        QString secondEnd;
        startFlow("Listing failed", list(connection, secondEnd));
        // Blocks the UI thread without running its event loop. The store is connected by then and
        // at work on the listing, but that news cannot have been handled yet when cancel is
        // called.
        isConnected.acquire();
        connection.cancel();
        QTRY_COMPARE(firstEnd, "Cancelled");
        // Either outcome will do for the second listing, as long as it ends and does not wait
        // forever.
        QTRY_VERIFY(!secondEnd.isEmpty());
    }

    // Its last answer may have come just then.
    void queuesNothingOfACancelledWalk()
    {
        BrowserFixture fixture;
        fixture.addFiles({"/d/sub/", "/d/sub/a"});
        fixture.show("/d");
        const auto answer = std::make_shared<std::binary_semaphore>(0);
        std::atomic_bool isAsked = false;
        fixture.memory.content().beforeList = [&isAsked, answer] {
            // Only the first listing after a reset waits. Unlike a closed link it then answers
            // normally, so the walk gets a valid result after it was cancelled.
            if (!isAsked.exchange(true))
                answer->acquire();
        };
        fixture.pick({fixture.folder.path()});
        fixture.actions->downloadEntry(0);
        QTRY_VERIFY(fixture.window.shown("Scanning remote folder...") && isAsked);
        fixture.window.key(Qt::Key_Escape);
        QTRY_VERIFY(!fixture.window.shown("Scanning remote folder..."));
        answer->release();
        // Loading another folder keeps the event loop running, which gives the late answer its
        // chance to queue something before the count is read.
        fixture.show("/d/sub");
        QCOMPARE(fixture.storage.transfers.count(), 0);

        // Arms the hook again for the same race in an upload, where the listing looks for existing
        // files and the Cancel button stands in for Escape.
        isAsked = false;
        fixture.pick({fixture.localFile("a")});
        fixture.actions->uploadFiles();
        QTRY_VERIFY(isAsked);
        QVERIFY(fixture.window.press("Cancel"));
        answer->release();
        QTRY_VERIFY(!fixture.browser->isLoading());
        QCOMPARE(fixture.storage.transfers.count(), 0);
    }

    void followsItsProfile()
    {
        BrowserFixture fixture;
        fixture.addFiles({"/d/a"});
        fixture.show("/d");
        std::atomic_int connections = 0;
        fixture.memory.content().beforeConnect = [&connections] { ++connections; };
        fixture.browser->selectAll();
        const QString id = fixture.browser->host().id;
        // This field does not change which server is meant, so the selection stays. The address
        // does: it clears the selection and connects anew. The count of 1 after both shows that
        // the first change made no connection.
        fixture.store.storageHosts.changeFields(id, {{"FtpCertificate", "AB"}});
        QCOMPARE(fixture.browser->selectedCount(), 1);
        fixture.store.storageHosts.changeFields(id, {{"Address", "other.example.com"}});
        QCOMPARE(fixture.browser->selectedCount(), 0);
        QTRY_VERIFY(!fixture.browser->isLoading());
        QCOMPARE(connections, 1);

        StorageHost renamed = *fixture.store.storageHosts.find(id);
        renamed.displayName = "Renamed";
        // A new name has to reach the tab, the window and the browser, but must not cost a
        // connection.
        fixture.store.storageHosts.updateHost(id, renamed);
        const WorkspaceSessionsNotifier &tabs = fixture.sessions.sessions;
        QCOMPARE(tabs.index(0).data(WorkspaceSessionsNotifier::Name).toString(), "Renamed");
        QVERIFY(fixture.window.shown("Renamed"));
        QCOMPARE(fixture.browser->hostName(), "Renamed");
        QCOMPARE(connections, 1);
    }

    void opensOneFolderAtATime()
    {
        BrowserFixture fixture;
        fixture.addFiles({"/d/a/", "/d/a/b/", "/d/a/b/c/"});
        fixture.show("/d");
        ViewWindow &window = fixture.window;
        QTRY_VERIFY(window.shown("a"));
        // Taken once, before the first click, because the later clicks have to hit the same spot
        // whatever row lies there by then.
        const QPointF place = window.shown("a")->mapToScene({5, 5});
        // The clicks carry made-up times, so the result does not depend on how fast the test runs.
        // Each event adds 50 ms: the first press is at 10050, the second at 10150, close enough
        // for a double click. The extra 1000 puts the third at 11250, a click of its own that
        // opens b.
        ulong time = 10'000;
        const auto click = [&] {
            for (const auto type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease}) {
                const Qt::MouseButton held
                    = type == QEvent::MouseButtonPress ? Qt::LeftButton : Qt::NoButton;
                qt_handleMouseEvent(&window.view, place, window.view.mapToGlobal(place), held,
                                    Qt::LeftButton, type, {}, int(time += 50));
            }
            qApp->processEvents();
        };
        // The second half of a double click finds the next folder at the same place.
        click();
        QTRY_VERIFY(window.shown("b"));
        click();
        QTRY_VERIFY(!fixture.browser->isLoading());
        QCOMPARE(fixture.browser->currentPath(), "/d/a");
        time += 1000;
        click();
        QTRY_COMPARE(fixture.browser->currentPath(), "/d/a/b");
    }

    void isWalkedByKeyboard()
    {
        BrowserFixture fixture;
        fixture.addFiles({"/d/sub/", "/d/a", "/d/b"});
        // Folders come first, so the rows are sub, a and b, numbered 0 to 2.
        fixture.show("/d");
        ViewWindow &window = fixture.window;
        QTRY_VERIFY(window.shownType("FileView"));
        window.shownType("FileView")->forceActiveFocus(Qt::TabFocusReason);
        window.key(Qt::Key_Return);
        QTRY_COMPARE(fixture.browser->currentPath(), "/d/sub");
        QTRY_VERIFY(window.shown("This folder is empty"));
        window.key(Qt::Key_Backspace);
        QTRY_COMPARE(fixture.browser->currentPath(), "/d");
        QTRY_VERIFY(window.shownType("FileView"));
        QTRY_COMPARE(window.shownType("FileView")->property("currentRow"), 0);
        // All three rows fit into the view, so a page down goes as far as End, and a page up as
        // far as Home.
        for (const auto &[key, row] :
             {std::pair(Qt::Key_End, 2), std::pair(Qt::Key_Home, 0), std::pair(Qt::Key_PageDown, 2),
              std::pair(Qt::Key_PageUp, 0)}) {
            window.key(key);
            QCOMPARE(window.shownType("FileView")->property("currentRow"), row);
        }
        // The last argument marks the key as repeated by being held; such an F5 must not start a
        // reload.
        QTest::simulateEvent(&window.view, true, Qt::Key_F5, {}, {}, true); // held down
        QVERIFY(!fixture.browser->isLoading());
        // From row 0 down to a, which Space then selects. Delete must take that one file and leave
        // b and sub.
        window.key(Qt::Key_Down);
        window.key(Qt::Key_Space);
        QTRY_VERIFY(window.shown("1 selected"));
        window.key(Qt::Key_Delete);
        window.choose("Cancel", "Delete");
        QTRY_COMPARE(fixture.files(), QStringList({"/d/b", "/d/sub/"}));
    }

    void offersItsMenuInEachFolder()
    {
        BrowserFixture fixture;
        // Opens the menu by key, then by right click two folders later. The empty folder in
        // between leaves no rows at all, so a menu tied to its first row would not open again.
        fixture.addFiles({"/d/sub/", "/e/a"});
        ViewWindow &window = fixture.window;
        fixture.show("/d");
        QTRY_VERIFY(window.shownType("FileView"));
        window.shownType("FileView")->forceActiveFocus(Qt::TabFocusReason);
        window.key(Qt::Key_Menu);
        QTRY_VERIFY(window.shown("Download"));
        window.key(Qt::Key_Escape);
        fixture.show("/d/sub"); // the row that had the menu is gone
        fixture.show("/e");
        QTRY_VERIFY(window.shown("a"));
        QTest::mouseClick(&window.view, Qt::RightButton, {},
                          window.shown("a")->mapToScene({5, 5}).toPoint());
        QTRY_VERIFY(window.shown("Download"));
    }

    void keepsTheFileThatItsMenuWasOpenedFor()
    {
        BrowserFixture fixture;
        fixture.addFiles({"/d/b", "/d/c"});
        ViewWindow &window = fixture.window;
        fixture.show("/d");
        QTRY_VERIFY(window.shown("b"));
        QTest::mouseClick(&window.view, Qt::RightButton, {},
                          window.shown("b")->mapToScene({5, 5}).toPoint());
        QTRY_VERIFY(window.shown("Delete"));
        // The new file sorts before b and takes row 0, where the menu was opened, while b moves to
        // row 1. Delete must still ask about b, so the menu has to remember the entry and not the
        // row.
        fixture.addFiles({"/d/a"});
        fixture.browser->loadFolder();
        QTRY_COMPARE(fixture.browser->entryCount(), 3);
        window.click("Delete");
        QTRY_VERIFY(window.shown("Are you sure you want to delete \"b\"?"));
    }

    void givesTheKeysBackToTheFiles()
    {
        BrowserFixture fixture;
        fixture.addFiles({"/d/a/", "/d/b/"});
        fixture.show("/d");
        ViewWindow &window = fixture.window;
        QTRY_VERIFY(window.shownType("FileView"));
        QVERIFY(window.press("Add"));
        QTRY_VERIFY(window.shown("New Folder"));
        window.click("New Folder");
        QTRY_VERIFY(window.shown("Create Folder"));
        // Closing the dialog has to hand the focus back to the files, or the keys that follow
        // would go nowhere.
        window.key(Qt::Key_Escape);
        QTRY_VERIFY(window.shownType("FileView")->hasActiveFocus());
        QTest::keyClick(&window.view, Qt::Key_F, Qt::ControlModifier);
        window.type("b");
        QTRY_COMPARE(fixture.browser->visibleCount(), 1);
        window.key(Qt::Key_Escape);
        QTRY_COMPARE(fixture.browser->visibleCount(), 2);
        // The search is closed, so a typed letter must no longer reach its field.
        window.type("x");
        QCOMPARE(fixture.browser->searchQuery(), "");
        // Selects the current row and so brings up the selection bar. After its button is pressed,
        // Down and Return must work on the files again and open b.
        window.key(Qt::Key_Space);
        QVERIFY(window.press("Exit Selection Mode"));
        window.key(Qt::Key_Down);
        window.key(Qt::Key_Return);
        QTRY_COMPARE(fixture.browser->currentPath(), "/d/b");
        QTRY_COMPARE(fixture.browser->visibleCount(), 0);
        window.key(Qt::Key_Backspace);
        QTRY_COMPARE(fixture.browser->visibleCount(), 2);
        QTest::keyClick(&window.view, Qt::Key_F, Qt::ControlModifier);
        window.type("b"); // and goes on before it is found
        window.key(Qt::Key_Down);
        // Return must open the match even if the list still shows both folders when the keys
        // arrive.
        window.key(Qt::Key_Return);
        QTRY_COMPARE(fixture.browser->currentPath(), "/d/b");
    }

    // It would cover its neighbours, or pass for another one.
    void showsEachNameOnOneLine()
    {
        BrowserFixture fixture;
        // The second name starts with the right-to-left override, after which "gpj.exe" would be
        // drawn as "exe.jpg". Both that character and the line break are shown as a space, in the
        // list as well as in the path.
        fixture.addFiles({"/d/a\nb", QString("/d/") + QChar(0x202e) + "gpj.exe"});
        fixture.show("/d");
        const FileEntries *shown = fixture.browser->shownEntries();
        QCOMPARE(shown->index(0).data(FileEntries::Name), "a b");
        QCOMPARE(shown->index(1).data(FileEntries::Name), " gpj.exe");
        fixture.browser->navigateTo("/d/a\nb");
        QCOMPARE(fixture.browser->shownSegments(), QStringList({"d", "a b"}));
    }

    void drawsEntriesByTheirKind()
    {
        // Being a folder outweighs the ending .zip, and the size of 5 is not shown for it.
        const RemoteEntry folder{"/photos.zip", "photos.zip", true, 5};
        QCOMPARE(entryIconFor(folder), "folder");
        QCOMPARE(entrySizeText(folder), "");
        QCOMPARE(entryTimeText(folder), "--"); // the server told none
        // The ending is compared without regard to case. A name without one, such as Makefile,
        // falls back to the general file icon.
        QCOMPARE(entryIconFor({"/a", "archive.tar.GZ"}), "archive");
        QCOMPARE(entryColorFor({"/a", "logo.PNG"}), QColor(0xE040FB));
        QCOMPARE(entryColorFor({"/a", "logo.svg"}), QColor(Qt::transparent));
        QCOMPARE(entryIconFor({"/a", "Makefile"}), "insert_drive_file");
    }
};

// The class with Q_OBJECT stands in a .cpp, so its moc output has to be included here, after the
// class.
QTEST_MAIN(TestFileBrowser)
#include "tst_file_browser.moc"
