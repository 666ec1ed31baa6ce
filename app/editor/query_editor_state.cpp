/*
 * Keeps the SQL tabs of one database session as a list model, stores them and runs their texts
 * through m_results. A run goes from requestOf() through mayStart() and inTurn() to noteRun(),
 * which puts the result on its tab. The tabs share the session's transaction, so m_writers and
 * m_insiders remember whom to tell when it ends. Closing tabs asks about unapplied edits first and
 * then offers to undo. Dialogs and queries are awaited in coroutines, during which tabs can close,
 * so these hold them as QPointer.
 */
#include "editor/query_editor_state.h"

#include "editor/tab_titles.h"
#include "flow/flow.h"
#include "flow/on_worker.h"
#include "sessions/database_session.h"
#include "sql/script.h"
#include "sql/statement.h"
#include "ui/closing_steps.h"
#include "ui/dialog_service.h"
#include "ui/module_file.h"
#include "ui/settings_notifier.h"
#include "ui/snack_bar.h"

using namespace Qt::StringLiterals;

QueryEditorState::QueryEditorState(DatabaseSession &session, QueryResultsNotifier &results,
                                   EditorServices services)
    : QAbstractListModel(&session)
    , m_session(session)
    , m_results(results)
    , m_services(services)
    , m_store(services.store, services.encryption, session.profileId())
{
    // Each start() begins the half second anew, so a burst of changes leads to one save, 500 ms
    // after the last of them.
    m_saveDelay.setSingleShot(true);
    m_saveDelay.setInterval(500);
    connect(&m_saveDelay, &QTimer::timeout, this, &QueryEditorState::saveBeside);
    connect(&session, &DatabaseSession::stateChanged, this, &QueryEditorState::noteSessionState);
    connect(&session, &DatabaseSession::statusChanged, this, &QueryEditorState::noteSessionState);
    connect(&session, &DatabaseSession::profileChanged, this, &QueryEditorState::followProfile);
    connect(&results, &QueryResultsNotifier::transactionEnded, this,
            &QueryEditorState::noteTransactionEnd);
    connect(&results, &QueryResultsNotifier::transactionEndedByStatement, this,
            [this] { m_services.snackBar.show(u"The statement ended the open transaction."_s); });
    // The step saves at once and without waiting, so the tabs are handled when its task returns.
    services.closingSteps.add(this, [this]() -> QCoro::Task<void> {
        save();
        co_return;
    });
    restoreTabs();
}

QueryEditorState::~QueryEditorState()
{
    // The tabs are children of this object and are deleted after this body, so their texts can
    // still be read here.
    save();
}

void QueryEditorState::restoreTabs()
{
    const auto stored = m_store.load();
    if (!stored) {
        m_services.snackBar.show(u"Your saved tabs could not be read. They are kept "
                                 "and come back as soon as they can be."_s,
                                 SnackBar::Danger);
    }
    // After a failed load this loop has nothing to do, and the session begins with a fresh tab.
    // tabsToSave() tries the load again later.
    for (const StoredQueryTab &tab : stored.value_or(QList<StoredQueryTab>()))
        insertTab(count(), tab);
    if (m_tabs.isEmpty())
        insertTab(0, {.title = freshTitle(), .followsProfile = true});
    setCurrent(0);
}

// Gives the tabs in their present order, or nothing if the stored ones still cannot be read. It
// may insert tabs on the way, so it is more than a getter.
std::optional<QList<StoredQueryTab>> QueryEditorState::tabsToSave()
{
    m_saveDelay.stop();
    // The stored tabs have to join the list before it is written, or the list would lack them.
    // With two stored tabs and a fresh one shown, they become 0 and 1, and the fresh one moves to
    // 2 and stays current.
    if (!m_store.isLoaded()) {
        const auto stored = m_store.load();
        if (!stored)
            return std::nullopt;
        for (qsizetype i = 0; i < stored->size(); ++i)
            insertTab(int(i), stored->at(i));
        Q_EMIT currentChanged();
    }
    QList<StoredQueryTab> tabs;
    for (int i = 0; i < count(); ++i)
        tabs.append(m_tabs.at(i)->toStored(i));
    return tabs;
}

// Also true when nothing could be written but each tab is blank, since no text is lost then.
// mayForgetAll() relies on this to ask only when there is something to lose.
bool QueryEditorState::save()
{
    const auto tabs = tabsToSave();
    return (tabs && m_store.save(*tabs))
        || std::ranges::all_of(m_tabs, [](const QueryTab *tab) { return tab->isBlank(); });
}

void QueryEditorState::saveBeside()
{
    // One write at a time: the timer tries again half a second later, with the texts as they are
    // then.
    if (m_store.isSaving()) {
        m_saveDelay.start(); // there is more to write then
        return;
    }
    if (const auto tabs = tabsToSave())
        startFlow("Saving the tabs failed", m_store.saveBeside(*tabs));
}

// An ordinary MySQL account may not open the server's own database, and a SQLite session has one.
QString QueryEditorState::profileDatabase() const
{
    const EngineRow &engine = m_session.profile().engine.row();
    if (engine.isFile)
        return {};
    const QString named = m_session.profile().database.trimmed();
    // A name of nothing but spaces counts as none, and the engine's default takes its place.
    return named.isEmpty() ? QString::fromLatin1(engine.defaultDatabase) : named;
}

void QueryEditorState::followProfile()
{
    for (QueryTab *tab : std::as_const(m_tabs)) {
        if (tab->followsProfile())
            tab->followProfile(profileDatabase());
    }
}

QString QueryEditorState::freshTitle() const
{
    // The number is the place that a tab gets at the end of the list: with two tabs open, the next
    // is "Query 3".
    return u"Query %1"_s.arg(count() + 1);
}

Dialect QueryEditorState::dialect() const
{
    return m_session.dialect();
}

bool QueryEditorState::isTransactionOpen() const
{
    return m_session.hasOpenTransaction();
}

QString QueryEditorState::sessionDatabase() const
{
    return m_session.currentDatabase();
}

void QueryEditorState::noteSessionState()
{
    // The session may report the end of a transaction before noteTransactionEnd() is called. The
    // tabs that wrote are therefore moved to m_writers and not merely cleared, so that they can
    // still be told how it ended.
    if (!isTransactionOpen())
        forgetOpenChanges();
    Q_EMIT transactionChanged();
}

void QueryEditorState::forgetOpenChanges()
{
    for (QueryTab *tab : std::as_const(m_tabs)) {
        if (tab->hasOpenChanges())
            m_writers.append(tab);
        tab->setHasOpenChanges(false);
    }
}

// Tells the tabs how their shared transaction ended. After a commit the shown results hold, so the
// signal is enough. Otherwise the writers learn that their changes are undone, and the tabs that
// ran something inside learn that their rows may be out of date.
void QueryEditorState::noteTransactionEnd(TransactionEnd end)
{
    forgetOpenChanges();
    // Both lists are emptied before a signal goes out, so that the next transaction starts without
    // tabs of this one.
    const QList<QPointer<QueryTab>> writers = std::exchange(m_writers, {});
    const QList<QPointer<QueryTab>> insiders = std::exchange(m_insiders, {});
    if (end == TransactionEnd::Committed) {
        Q_EMIT committed();
        return;
    }
    // With an unknown end the tabs are still warned, in the words "may have been", but
    // rolledBack() is not emitted.
    const bool isCertain = end == TransactionEnd::RolledBack;
    if (end != TransactionEnd::Unknown)
        Q_EMIT rolledBack();
    for (const QPointer<QueryTab> &writer : writers) {
        if (writer)
            writer->noteUndone(isCertain ? u"Rolled back."_s : u"May have been rolled back."_s);
    }
    for (const QPointer<QueryTab> &tab : insiders) {
        if (tab)
            tab->noteChange(isCertain ? u"the transaction was rolled back"_s
                                      : u"the transaction may have been rolled back"_s);
    }
}

void QueryEditorState::insertTab(int index, const StoredQueryTab &stored)
{
    auto *tab = new QueryTab(stored, this);
    if (tab->followsProfile())
        tab->followProfile(profileDatabase());
    connect(tab->document(), &SqlDocument::settled, this, [this, tab] { titleAndSave(tab); });
    connect(tab, &QueryTab::changed, this, [this] { m_saveDelay.start(); });
    beginInsertRows({}, index, index);
    m_tabs.insert(index, tab);
    // Keeps the same tab current: if tab 2 is shown and another is inserted at 2, the shown one
    // becomes 3. This happens before endInsertRows(), at which views may read the model again.
    if (index <= m_current)
        ++m_current;
    endInsertRows();
    Q_EMIT countChanged();
}

void QueryEditorState::removeTab(int index)
{
    beginRemoveRows({}, index, index);
    QueryTab *tab = m_tabs.takeAt(index);
    // Its changes stay in the open transaction when the tab is gone. The entry in m_writers keeps
    // setAutoCommit() from committing them unasked.
    if (tab->hasOpenChanges())
        m_writers.append(tab);
    // The count is already the lower one here. Of three tabs with the last shown, removing it
    // leaves m_current at 2 and the count at 2, so it steps back to 1. Removing the shown tab
    // elsewhere lets the next one take its place. Callers have to emit currentChanged()
    // themselves.
    if (index < m_current || m_current == count())
        --m_current;
    endRemoveRows();
    tab->deleteLater(); // its view still lets go of the document
    Q_EMIT countChanged();
}

void QueryEditorState::titleAndSave(QueryTab *tab)
{
    tab->suggestTitle(
        suggestTabTitle(dialect(), tab->document()->text(), int(m_tabs.indexOf(tab)) + 1));
    saveBeside();
}

// Emits even if the number is the same, since another tab may stand there after insertions and
// removals. The index is not checked here, but selectTab() does so for its callers.
void QueryEditorState::setCurrent(int index)
{
    m_current = index;
    Q_EMIT currentChanged();
}

void QueryEditorState::selectTab(int index)
{
    if (index != m_current && index >= 0 && index < count())
        setCurrent(index);
}

void QueryEditorState::appendAndSelect(const StoredQueryTab &tab)
{
    insertTab(count(), tab);
    setCurrent(count() - 1);
    m_saveDelay.start();
}

void QueryEditorState::newTab()
{
    appendAndSelect({.title = freshTitle()});
}

void QueryEditorState::closeTab(int index)
{
    if (tab(index))
        startFlow("Closing a tab failed", closeTabs({tab(index)}));
}

void QueryEditorState::closeOtherTabs(int index)
{
    if (!tab(index))
        return;
    QList<QPointer<QueryTab>> others(m_tabs.begin(), m_tabs.end());
    // The copy has the order of m_tabs, so the same index names the tab to keep.
    others.removeAt(index);
    startFlow("Closing tabs failed", closeTabs(others));
}

void QueryEditorState::closeAllTabs()
{
    startFlow("Closing tabs failed", closeTabs({m_tabs.begin(), m_tabs.end()}));
}

// For the next editor of a connection whose session has ended.
static bool keepTabs(const EditorServices &services, const QString &connectionId,
                     const QList<StoredQueryTab> &tabs)
{
    QueryTabStore store(services.store, services.encryption, connectionId);
    // The stored tabs are read first because save() is given the whole list. If they cannot be
    // read, nothing is written and the caller reports the failure.
    const auto others = store.load();
    return others && store.save(*others + tabs);
}

void QueryEditorState::offerToReopen(const QList<StoredQueryTab> &tabs)
{
    const QString names
        = tabs.size() == 1 ? u"\"%1\""_s.arg(tabs.first().title) : u"%1 tabs"_s.arg(tabs.size());
    // The offer can outlast this editor, for instance when the connection is closed meanwhile. It
    // therefore holds a guarded pointer, and copies of all that keepTabs() needs without the
    // editor.
    const auto reopen = [editor = QPointer(this), services = m_services,
                         connectionId = m_session.profileId(), names, tabs] {
        if (editor)
            editor->reopenTabs(tabs);
        else if (keepTabs(services, connectionId, tabs))
            services.snackBar.show(names + u" will be there when you open the connection again."_s);
        else
            services.snackBar.show(names + u" could not be brought back."_s, SnackBar::Danger);
    };
    m_services.snackBar.showWithAction(u"Closed "_s + names, SnackBar::Success, u"Undo"_s, reopen,
                                       std::chrono::seconds(15)); // their texts are nowhere else
}

// Puts closed tabs back where they were. The list must not be empty, which closeTabs() sees to.
void QueryEditorState::reopenTabs(const QList<StoredQueryTab> &tabs)
{
    // The fresh one in the place of them all has done its work.
    const bool isReplaced = count() == 1 && currentTab()->isBlank();
    // The indexes were taken before any tab was removed. If 1 and 3 of four tabs were closed,
    // inserting at 1 and then at 3 restores the order. The limit helps when fewer tabs are left
    // than before.
    for (const StoredQueryTab &tab : tabs)
        insertTab(std::min(tab.index, count()), tab);
    // The restored tabs all have content, since closeTabs() leaves blank ones out, so the blank
    // one found here is the fresh one.
    if (isReplaced)
        removeTab(int(std::ranges::find_if(m_tabs, &QueryTab::isBlank) - m_tabs.begin()));
    // Blank tabs do not come back, so the first index may be too high by now: if a blank tab 0 and
    // a written tab 1 were closed, only one tab returns, at 0.
    setCurrent(std::min(tabs.first().index, count() - 1));
    m_saveDelay.start();
}

QCoro::Task<void> QueryEditorState::closeTabs(QList<QPointer<QueryTab>> tabs)
{
    const bool agreed = co_await whileAlive(this, mayForget(tabs));
    if (!agreed)
        co_return;
    // All tabs are stored before the first is removed, as each removal would shift the indexes of
    // those behind it.
    QList<StoredQueryTab> written;
    for (const QPointer<QueryTab> &tab : std::as_const(tabs)) {
        if (tab && !tab->isBlank())
            written.append(tab->toStored(int(m_tabs.indexOf(tab))));
    }
    for (const QPointer<QueryTab> &tab : std::as_const(tabs)) {
        // A tab may have been closed or deleted while the question was open, so its index is
        // looked up anew for each removal.
        if (const qsizetype index = tab ? m_tabs.indexOf(tab) : -1; index >= 0)
            removeTab(int(index));
    }
    if (!written.isEmpty())
        offerToReopen(written);
    // The editor is not left without a tab: several methods here use currentTab() without a check.
    if (m_tabs.isEmpty()) {
        appendAndSelect({.title = freshTitle(), .followsProfile = true});
        co_return;
    }
    // removeTab() may have changed which tab is current, but it does not say so.
    Q_EMIT currentChanged();
    m_saveDelay.start();
}

// Answers true without a dialog when no tab has unapplied edits. Otherwise one question lists them
// all, a line for each tab, such as "3 edited rows of orders are not applied."
QCoro::Task<bool> QueryEditorState::mayForget(QList<QPointer<QueryTab>> tabs)
{
    QStringList lines;
    for (const QPointer<QueryTab> &tab : std::as_const(tabs)) {
        if (!tab || tab->unappliedRows() == 0)
            continue;
        const int rows = tab->unappliedRows();
        // The last three texts go in together, so a table name that holds something like %4 is not
        // filled in by mistake.
        lines.append(u"%1 edited %2 of %3 %4 not applied."_s.arg(rows).arg(
            rows == 1 ? u"row"_s : u"rows"_s, tab->unappliedTable(),
            rows == 1 ? u"is"_s : u"are"_s));
    }
    if (lines.isEmpty())
        co_return true;
    const QString title = u"Unapplied Edits"_s;
    const QString discard = u"Discard"_s;
    co_return co_await m_services.dialogs.confirm(title, lines.join(QLatin1Char('\n')), discard,
                                                  DialogAction::Destructive);
}

// There can be two questions, first about texts that could not be saved and then about unapplied
// edits. A refusal of either gives false.
QCoro::Task<bool> QueryEditorState::mayForgetAll()
{
    if (!save()) {
        const QString title = u"Tabs Not Saved"_s;
        const QString text
            = u"The SQL in the tabs of %1 could not be saved. Closing loses what was "
              "typed since the last save."_s.arg(m_session.name());
        const QString discard = u"Discard"_s;
        const bool agreed = co_await whileAlive(
            this, m_services.dialogs.confirm(title, text, discard, DialogAction::Destructive));
        if (!agreed)
            co_return false;
    }
    const QList<QPointer<QueryTab>> tabs(m_tabs.begin(), m_tabs.end());
    co_return co_await mayForget(tabs);
}

void QueryEditorState::moveTab(int from, int to)
{
    if (from == to || from < 0 || from >= count() || to < 0 || to >= count())
        return;
    QueryTab *shown = currentTab();
    // Qt wants the row before which the moved one lands, counted before the move. From 0 to 2 that
    // is 3, while from 2 to 0 it is 0.
    beginMoveRows({}, from, from, {}, to > from ? to + 1 : to);
    m_tabs.move(from, to);
    // The shown tab stays current, whether it was moved itself or others moved past it.
    m_current = int(m_tabs.indexOf(shown));
    endMoveRows();
    Q_EMIT currentChanged();
    m_saveDelay.start();
}

void QueryEditorState::setActiveTabDatabase(const QString &name)
{
    if (currentTab())
        currentTab()->setDatabase(name);
}

void QueryEditorState::followProfileTo(const QString &database)
{
    currentTab()->followProfile(database);
}

void QueryEditorState::renameDatabase(const QString &before, const QString &now)
{
    for (QueryTab *tab : std::as_const(m_tabs))
        tab->renameDatabase(before, now);
    Q_EMIT databaseRenamed(before, now);
}

void QueryEditorState::leaveCreatedDatabase(const QString &name)
{
    const QString home = currentTab()->database();
    // The session is sent back to the tab's database only if it stands in the one named, whatever
    // the case of the letters. With no database to return to, or with a transaction open, it
    // stays.
    const bool isInside = sessionDatabase().compare(name, Qt::CaseInsensitive) == 0;
    if (m_session.adapter() && isInside && !home.isEmpty() && !isTransactionOpen())
        startFlow("Leaving a new database failed", m_session.adapter()->useDatabase(home));
}

void QueryEditorState::noteDropped(const QString &database)
{
    for (QueryTab *tab : std::as_const(m_tabs)) {
        if (tab->database() == database)
            tab->setDatabase(database); // from now on its own, wherever the profile leads
    }
}

void QueryEditorState::clearActiveEditor()
{
    if (!currentTab())
        return;
    currentTab()->document()->replaceText({});
    Q_EMIT textReplaced();
}

void QueryEditorState::addTab(const QString &text, const QString &database, const QString &title)
{
    const QString newTitle = title.isEmpty() ? freshTitle() : title;
    // A blank current tab is filled in place of opening another. A given title counts as the
    // user's own in both cases, by hasCustomTitle or by rename().
    if (!currentTab()->isBlank()) {
        appendAndSelect({.title = newTitle,
                         .text = text,
                         .database = database,
                         .hasCustomTitle = !title.isEmpty()});
        return;
    }
    currentTab()->setDatabase(database);
    if (title.isEmpty())
        currentTab()->suggestTitle(newTitle);
    else
        currentTab()->rename(newTitle);
    currentTab()->document()->replaceText(text);
}

void QueryEditorState::updateActiveTab(const QString &text, const QString &database)
{
    if (currentTab()->isBlank()) {
        currentTab()->setDatabase(database);
        currentTab()->document()->replaceText(text);
    } else {
        appendAndSelect({.title = freshTitle(), .text = text, .database = database});
    }
    // In both cases the tab with the text is current by now, which is the one that this runs.
    runActiveTab();
}

void QueryEditorState::renameTab(int index)
{
    if (tab(index))
        startFlow("Renaming a tab failed", askForTitle(tab(index)));
}

QCoro::Task<void> QueryEditorState::askForTitle(QPointer<QueryTab> tab)
{
    const QVariantMap properties{{u"currentTitle"_s, tab->title()}};
    const QVariant title = co_await whileAlive(
        this, m_services.dialogs.open(moduleFile(u"Editor", u"RenameTabDialog"), properties));
    // The tab may have been closed during the dialog. A blank answer leaves the title as it is.
    if (tab && !title.toString().trimmed().isEmpty())
        tab->rename(title.toString().trimmed());
}

void QueryEditorState::showHistory()
{
    // The tab is settled before the dialog opens, so the chosen query goes there even if another
    // tab is shown by then.
    startFlow("Showing the history failed", loadFromHistory(currentTab()));
}

QCoro::Task<void> QueryEditorState::loadFromHistory(QPointer<QueryTab> tab)
{
    const QVariant query = co_await whileAlive(
        this, m_services.dialogs.open(moduleFile(u"Editor", u"QueryHistoryPanel")));
    if (!tab || query.toString().isEmpty())
        co_return;
    tab->document()->replaceText(query.toString());
    Q_EMIT textReplaced();
}

QueryRequest QueryEditorState::requestOf(QueryTab &tab)
{
    const SqlDocument &document = *tab.document();
    QueryRequest request{
        .sql = document.text(), .database = tab.database(), .autoCommit = tab.autoCommit()};
    // Only the marked part is sent, together with its place in the document as line and column. If
    // it starts at 25 in a line that starts at 20, the column is 5.
    if (document.hasMarkedPart()) {
        const int start = document.markedStart();
        const int line = document.lineAt(start);
        request.sql = request.sql.sliced(start, document.markedEnd() - start);
        request.place = {line, start - document.lineStart(line)};
    }
    return request;
}

// Refuses a request while the same tab has one under way with the same text and the same kind of
// change. The same text from another tab may start. It has to be asked before inTurn(), which
// enters the request in m_asked.
bool QueryEditorState::mayStart(const QueryTab &tab, const QueryRequest &request)
{
    if (!m_asked.contains(Asked{&tab, request.sql, request.change})) {
        if (m_results.isRunningLong())
            m_services.snackBar.show(u"This runs when the statement before it has succeeded."_s);
        return true;
    }
    m_services.snackBar.show(u"This text is running already."_s);
    return false;
}

QCoro::Task<QueryResultState> QueryEditorState::inTurn(QPointer<QueryTab> tab, QueryRequest request)
{
    // Made before the request is moved away below. The entry stays in m_asked for as long as the
    // request waits or runs, so that mayStart() and setAutoCommit() can see it.
    const Asked asked{tab, request.sql, request.change};
    m_asked.append(asked);
    // cancel() names the tab to withdraw a request that has not been sent yet.
    request.asker = tab;
    const QueryResultState state = co_await whileAlive(this, m_results.execute(std::move(request)));
    m_asked.removeOne(asked);
    co_return state;
}

void QueryEditorState::runActiveTab()
{
    if (!currentTab() || currentTab()->isBlank())
        return;
    QueryRequest request = requestOf(*currentTab());
    // A part keeps its place among the lines around it.
    if (m_services.settings.autoFormat() && !currentTab()->document()->hasMarkedPart())
        request.change = QueryRequest::Format;
    if (mayStart(*currentTab(), request))
        startFlow("Running a query failed", run(currentTab(), std::move(request)));
}

QCoro::Task<void> QueryEditorState::run(QPointer<QueryTab> tab, QueryRequest request)
{
    co_await execute(tab, std::move(request));
    // A repeated run goes to execute() directly and does not emit this.
    Q_EMIT ran();
}

QCoro::Task<void> QueryEditorState::execute(QPointer<QueryTab> tab, QueryRequest request)
{
    // The text as sent is kept for a request that formats, since the request itself is moved away.
    // It stays empty for the others, which leaves their documents untouched.
    const QString typed = request.change == QueryRequest::Format ? request.sql : QString();
    const QueryResultState state = co_await inTurn(tab, std::move(request));
    // The tab may be closed, moved or no longer shown.
    if (!tab || state.isEmpty())
        co_return;
    noteRun(*tab, state);
    // The places in the result are those of the text that was sent.
    if (!typed.isEmpty() && state.sql() != typed && tab->document()->text() == typed)
        tab->document()->replaceLayout(state.sql());
}

void QueryEditorState::noteRun(QueryTab &tab, const QueryResultState &state)
{
    tab.setResult(state);
    // A tab that only read inside the transaction is noted as well, because its rows may show what
    // a rollback undoes.
    if (isTransactionOpen()) {
        if (!m_insiders.contains(&tab))
            m_insiders.append(&tab);
        // Once set, the mark stays through later reads until forgetOpenChanges() clears it.
        tab.setHasOpenChanges(tab.hasOpenChanges() || state.effects().mayHaveWritten);
    }
    // The tab follows a script that changed the database, so that its next run starts there.
    if (state.effects().usedDatabase && !state.database().isEmpty())
        tab.setDatabase(state.database());
    if (const QString place = state.effects().wentOnIn; !place.isEmpty())
        m_services.snackBar.show(
            u"The statements behind CREATE DATABASE ran in \"%1\"."_s.arg(place));
}

void QueryEditorState::explainActiveTab()
{
    if (!currentTab() || currentTab()->isBlank())
        return;
    QueryRequest request = requestOf(*currentTab());
    request.autoCommit = true;
    request.change = QueryRequest::Explain;
    if (mayStart(*currentTab(), request))
        startFlow("Explaining a query failed", explain(currentTab(), std::move(request)));
}

QCoro::Task<void> QueryEditorState::explain(QPointer<QueryTab> tab, QueryRequest request)
{
    // Copies the text before the request is moved into inTurn(). It is needed only if no result
    // comes back, and then the reason is worked out on a worker.
    const auto refusal
        = [dialect = dialect(), sql = request.sql] { return explainRefusal(dialect, sql); };
    const QueryResultState state = co_await inTurn(tab, std::move(request));
    if (state.isEmpty()) {
        const QString reason = co_await whileAlive(this, onWorker(refusal));
        m_services.snackBar.show(u"Explain failed: "_s + reason, SnackBar::Danger);
        co_return;
    }
    if (tab)
        noteRun(*tab, state);
    Q_EMIT ran();
}

// Runs the text that the shown result came from, not what the editor holds now, with its place and
// database. A plan is asked for as a plan again. Only the commit mode is the tab's present one.
void QueryEditorState::executeAgain()
{
    QueryTab *tab = currentTab();
    if (!tab || tab->result().sql().isEmpty()) {
        m_services.snackBar.show(u"No previous query to refresh"_s);
        return;
    }
    QueryRequest request{.sql = tab->result().sql(),
                         .place = tab->result().start().place,
                         .database = tab->result().start().database,
                         .autoCommit = tab->autoCommit(),
                         .explains = tab->result().outcome().isPlan};
    if (mayStart(*tab, request))
        startFlow("Running a query again failed", execute(tab, std::move(request)));
}

void QueryEditorState::cancel()
{
    // If the tab's own request still waits, taking it back is enough, and the statement of another
    // tab goes on. Only otherwise is the running one cancelled.
    if (m_results.withdraw(currentTab()))
        m_services.snackBar.show(u"This was not sent. The statement before it was left running."_s);
    else
        m_results.cancel();
}

static bool writesAnything(const Dialect &dialect, const QString &sql)
{
    // One statement is enough: a script of nine reads and one write counts as writing. Statements
    // that stand alone or control a transaction count too, and pieces that are no statements do
    // not.
    return std::ranges::any_of(splitScript(dialect, sql), [&](const SqlPiece &piece) {
        const QStringView text = QStringView(sql).sliced(piece.start, piece.length);
        const StatementInfo info = statementInfo(dialect, text);
        return piece.kind == PieceKind::Statement
            && (mayWrite(info) || info.role == StatementRole::Alone
                || info.role == StatementRole::Transaction);
    });
}

void QueryEditorState::refresh()
{
    startFlow("Running a query again failed", askAndExecuteAgain(currentTab()));
}

QCoro::Task<void> QueryEditorState::askAndExecuteAgain(QPointer<QueryTab> tab)
{
    const bool isPlan = tab && tab->result().outcome().isPlan; // there nothing stays
    // Splitting a long script takes time, so it happens on a worker with copies. Without a tab the
    // text is empty.
    const auto look = [dialect = dialect(), isPlan, sql = tab ? tab->result().sql() : QString()] {
        return !isPlan && writesAnything(dialect, sql);
    };
    const bool writes = co_await whileAlive(this, onWorker(look));
    if (writes) {
        const QString title = u"Run Again?"_s;
        const QString text = u"This runs the whole text once more, and it may change data."_s;
        const QString run = u"Run Again"_s;
        const bool agreed = co_await whileAlive(
            this, m_services.dialogs.confirm(title, text, run, DialogAction::Destructive));
        if (!agreed)
            co_return;
    }
    // executeAgain() takes whichever tab is current. After a switch during the wait it would run a
    // text that nobody was asked about.
    if (tab == currentTab())
        executeAgain();
}

// Turning the mode on commits what this tab has left open, but only if the transaction holds
// nothing of other tabs. If it may, the user has to decide, and the tab has the new mode all the
// same.
void QueryEditorState::setAutoCommit(bool autoCommit)
{
    QueryTab *const own = currentTab();
    if (!own)
        return;
    own->setAutoCommit(autoCommit);
    if (!autoCommit || !own->hasOpenChanges())
        return;
    const auto isOther = [own](const QueryTab *tab) { return tab != own && tab->hasOpenChanges(); };
    const auto runsElsewhere = [own](const Asked &asked) { return asked.tab != own; };
    // Other changes can come from three places: tabs that are closed by now, open tabs with
    // changes, and requests of other tabs that are still under way.
    const bool areClosed = !m_writers.isEmpty();
    if (areClosed || std::ranges::any_of(m_tabs, isOther)
        || std::ranges::any_of(m_asked, runsElsewhere))
        m_services.snackBar.show(u"The open transaction may also hold changes of another tab: "
                                 "commit it or roll it back."_s);
    else
        commitTransaction();
}

void QueryEditorState::commitTransaction()
{
    startFlow("Committing failed", endTransaction(Ending::Commit));
}

void QueryEditorState::rollbackTransaction()
{
    startFlow("Rolling back failed", endTransaction(Ending::Rollback));
}

QCoro::Task<void> QueryEditorState::endTransaction(Ending ending)
{
    // The tab is held from the start, as another may be shown when the server has answered. The
    // marks on the tabs are not cleared here but in noteTransactionEnd() and noteSessionState().
    const QPointer<QueryTab> tab(currentTab());
    const bool commits = ending == Ending::Commit;
    QCoro::Task<TransactionAnswer> end = commits ? m_results.commit() : m_results.rollback();
    const TransactionAnswer answer = co_await whileAlive(this, std::move(end));
    if (!answer.failure.isEmpty()) {
        m_services.snackBar.show(answer.failure, SnackBar::Danger);
        co_return;
    }
    if (commits) {
        m_services.snackBar.show(u"Transaction committed successfully"_s, SnackBar::Success);
    } else {
        const QString title = u"Transaction Rolled Back"_s;
        // A warning does not make it a failure: the rollback took place, and the dialog passes on
        // the server's words.
        const QString text = !answer.warning.isEmpty()
            ? u"The transaction was rolled back, but the server warns: %1"_s.arg(answer.warning)
            : u"The transaction has been successfully rolled back. All uncommitted changes have "
              u"been "
              "discarded, and the table data has been reverted to its original state."_s;
        co_await whileAlive(this, m_services.dialogs.tell(title, text));
    }
    co_await whileAlive(this, readIfHarmless(tab)); // the rows may be those of before
}

// Reads the tab's rows anew after edits were written. If that is not possible, the tab is told
// that its rows are from before. The answer says which of the two happened.
QCoro::Task<bool> QueryEditorState::readAgain(QPointer<QueryTab> tab)
{
    const bool isRead = co_await whileAlive(this, readIfHarmless(tab));
    if (!isRead && tab)
        tab->noteChange(u"edits were written"_s);
    co_return isRead;
}

// The first one that its columns come from.
static ColumnOrigin tableOf(const QueryResultState &result)
{
    for (const ResultColumn &column : result.table()->columns()) {
        ColumnOrigin table = column.origin;
        // Without the column's name and number, two columns of one table give equal origins, so
        // results can be compared by table.
        table.column.clear();
        table.columnNumber = 0;
        if (!table.isEmpty())
            return table;
    }
    return {};
}

// Repeats the statement behind the shown rows, but only if that can change neither data nor the
// session. False means that the old result is still the one shown.
QCoro::Task<bool> QueryEditorState::readIfHarmless(QPointer<QueryTab> tab)
{
    if (!tab || !tab->result().hasRows() || tab->result().outcome().isPlan)
        co_return false;
    const QueryResultState shown = tab->result();
    // From there the session could not come back.
    const QString place = sessionDatabase();
    // Rows from the session's own database pass in any case. Those of another need a database to
    // return to and no open transaction.
    if (shown.database() != place && (place.isEmpty() || isTransactionOpen()))
        co_return false;
    const StatementInfo info = statementInfo(shown.outcome().dialect, shown.statement());
    // The user did not ask for this run, so it must have no effects. A function may write even
    // inside a plain read, and is therefore ruled out.
    if (info.role != StatementRole::PlainRead || info.callsFunction || info.marksSession)
        co_return false;
    QueryRequest request{.sql = shown.statement(),
                         .database = shown.database(),
                         .autoCommit = tab->autoCommit(),
                         .keepInHistory = false,
                         .isUnasked = true};
    // This goes past inTurn() and leaves no entry in m_asked, so the user can start the same text
    // meanwhile without being refused.
    const QueryResultState state = co_await whileAlive(this, m_results.execute(std::move(request)));
    if (!tab || state.isEmpty())
        co_return false;
    if (state.failed()) {
        m_services.snackBar.show(u"Reading the rows again failed: "_s + state.error()->message,
                                 SnackBar::Danger);
        co_return false;
    }
    // All tabs share the session: by now the same text may mean the table of another schema.
    if (tableOf(state) != tableOf(shown))
        co_return false;
    noteRun(*tab, state);
    co_return true;
}

void QueryEditorState::noteEmptied(const QString &database, const QString &table)
{
    // If the catalog reads only where the session stands, a table of the same name elsewhere is
    // another one, and just the tabs with results from that database are told. Otherwise the
    // result's database does not tell them apart, and each tab is told.
    const bool seesAll
        = m_session.adapter() && !m_session.adapter()->catalog()->readsWhereItStands();
    for (QueryTab *tab : std::as_const(m_tabs)) {
        if (seesAll || tab->result().database() == database)
            tab->noteChange(u"%1 was emptied"_s.arg(table));
    }
}

int QueryEditorState::rowCount(const QModelIndex &parent) const
{
    return parent.isValid() ? 0 : count();
}

QVariant QueryEditorState::data(const QModelIndex &index, int role) const
{
    // A row out of range gives a null tab, as value() does not fail on it.
    return role == Tab ? QVariant::fromValue(m_tabs.value(index.row())) : QVariant();
}

QHash<int, QByteArray> QueryEditorState::roleNames() const
{
    return {{Tab, "tab"}};
}
