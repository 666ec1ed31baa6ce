/*
 * Loads one remote folder into m_entries, narrows it by the search text to m_visible, and hands
 * one page of that, or all of it when it is short, to the model m_shown. Navigation and reload
 * enter this chain at loadFolder(), a changed search at filter() and paging at showPage(). Loads
 * and searches wait in coroutines, so each takes a number from a counter and drops its result once
 * a later one has raised that counter. Selection is kept by path in m_selected, which the model
 * reads by reference.
 */
#include "storage/browser/file_browser_state.h"

#include "flow/flow.h"
#include "flow/on_worker.h"
#include "storage/browser/entry_texts.h"
#include "store/profiles/storage_hosts_notifier.h"
#include "ui/one_line.h"

using namespace Qt::StringLiterals;

FileBrowserState::FileBrowserState(const StorageHost &host, const StorageConnector &connector,
                                   UiHolders &ui)
    : m_host(host)
    , m_connection(host.id, connector, ui)
    , m_path(host.isS3() ? QString() : u"/"_s)
{
    // Navigating to the same path, instead of only loading, also resets selection, search and
    // page.
    connect(&m_connection, &BrowserConnection::storeChanged, this, [this] { navigateTo(m_path); });
    const StorageHostsNotifier &profiles = connector.profiles();
    connect(&profiles, &StoredList::listChanged, this, [this, &profiles] { followName(profiles); });
    loadFolder();
}

void FileBrowserState::followName(const StorageHostsNotifier &profiles)
{
    // A profile that is no longer found leaves the last known name in place.
    const StorageHost *host = profiles.find(m_host.id);
    if (host && std::exchange(m_host.displayName, host->displayName) != host->displayName)
        Q_EMIT renamed();
}

QStringList FileBrowserState::shownSegments() const
{
    // Only these copies are put on one line. m_path keeps the true names, and navigateToSegment()
    // takes a count, so a changed name never finds its way into a path.
    QStringList names = pathSegments(m_path);
    for (QString &name : names)
        name = onOneLine(name);
    return names;
}

void FileBrowserState::loadFolder()
{
    startFlow("Loading a folder failed", load());
}

// Freeing many thousand names holds the window.
static void freeOnWorker(QList<RemoteEntry> &&entries)
{
    // The task does nothing but own the list, which goes when the pool destroys the task. While
    // m_visible or the model still shares the data, only a reference count falls here.
    QThreadPool::globalInstance()->start([entries = std::move(entries)] {});
}

QCoro::Task<void> FileBrowserState::load()
{
    const int number = ++m_loads;
    m_isLoading = true;
    m_errorText.clear();
    Q_EMIT changed();
    FolderListing listing;
    QString error;
    try {
        listing = co_await whileAlive(this, m_connection.list(m_path));
    } catch (const StorageError &thrown) {
        error = thrown.text();
    }
    // If load 1 still waits when load 2 starts, m_loads is 2 and load 1 leaves here. It must not
    // clear m_isLoading, which now speaks for load 2.
    if (number != m_loads)
        co_return;
    m_isLoading = false;
    m_errorText = error;
    if (error.isEmpty()) {
        freeOnWorker(std::exchange(m_entries, listing.entries));
        m_gap = listing.gap;
        deselectMissing();
    }
    // Needed after a failure too: this leads to showPage(), whose changed() tells views that
    // loading has ended and what the error is.
    filter();
}

// What others deleted would stay selected for ever: nothing shows it.
void FileBrowserState::deselectMissing()
{
    if (m_selected.isEmpty())
        return;
    QSet<QString> left;
    for (const RemoteEntry &entry : std::as_const(m_entries)) {
        if (m_selected.contains(entry.path))
            left.insert(entry.path);
    }
    // m_selectionOrder may keep the dropped paths, since selectedEntries() passes over what is not
    // in m_selected.
    m_selected = left;
    m_isSelectionMode = m_isSelectionMode && !left.isEmpty();
}

void FileBrowserState::navigateTo(const QString &path)
{
    // Nothing is emitted for these resets: load() emits changed() before it waits. The path must
    // be set first, because load() reads it.
    m_path = path;
    m_isSelectionMode = false;
    m_selected.clear();
    m_selectionOrder.clear();
    m_pageIndex = 0;
    m_isSearchMode = false;
    m_searchQuery.clear();
    loadFolder();
}

void FileBrowserState::navigateToSegment(int count)
{
    const QStringList all = pathSegments(m_path);
    // With three segments a count of 5 becomes 3, and -1 becomes 0, the root. The root is an empty
    // path for S3 and "/" for the others.
    navigateTo(pathOfSegments(all, std::clamp<qsizetype>(count, 0, all.size()), m_host.isS3()));
}

void FileBrowserState::goToParent()
{
    const auto depth = int(pathSegments(m_path).size());
    if (depth > 0)
        navigateToSegment(depth - 1);
}

// Searching

void FileBrowserState::setSearchMode(bool on)
{
    if (m_isSearchMode == on)
        return;
    m_isSearchMode = on;
    m_searchQuery.clear();
    filter();
}

void FileBrowserState::setSearchQuery(const QString &query)
{
    if (std::exchange(m_searchQuery, query) == query)
        return;
    // Before filter(), which shows the page at once when the query is empty.
    m_pageIndex = 0;
    filter();
}

static QList<RemoteEntry> matching(const QList<RemoteEntry> &entries, const QString &query)
{
    QList<RemoteEntry> found;
    for (const RemoteEntry &entry : entries) {
        if (entry.name.contains(query, Qt::CaseInsensitive))
            found.append(entry);
    }
    return found;
}

void FileBrowserState::filter()
{
    // Raised even for an empty query, else a search still on the worker would later replace the
    // full list.
    const int number = ++m_filters;
    if (m_searchQuery.isEmpty())
        return showEntries(m_entries);
    // Folders may hold many thousand names.
    const auto search
        = [entries = m_entries, query = m_searchQuery] { return matching(entries, query); };
    // The object and the number are parameters, not captures: a coroutine copies its parameters
    // into its frame, while captures would die with this lambda when filter() returns.
    const auto show = [](FileBrowserState *self, int number,
                         QCoro::Task<QList<RemoteEntry>> search) -> QCoro::Task<void> {
        const QList<RemoteEntry> found = co_await whileAlive(self, std::move(search));
        if (number == self->m_filters)
            self->showEntries(found);
    };
    startFlow("Searching a folder failed", show(this, number, onWorker(search)));
}

void FileBrowserState::finishSearch()
{
    if (m_searchQuery.isEmpty())
        return;
    // Makes a search on the worker stale, then matches on this thread, so the result stands when
    // this returns.
    ++m_filters;
    showEntries(matching(m_entries, m_searchQuery));
}

void FileBrowserState::showEntries(const QList<RemoteEntry> &visible)
{
    freeOnWorker(std::exchange(m_visible, visible));
    showPage();
}

// Pages

int FileBrowserState::pageCount() const
{
    // 250 entries at 100 a page give (250 + 99) / 100 = 3. An empty folder still counts one page,
    // which keeps the range of the clamp in showPage() valid.
    return std::max(1, (visibleCount() + m_pageSize - 1) / m_pageSize);
}

void FileBrowserState::showPage()
{
    // The list may have shrunk: index 4 becomes 2 when 250 entries are left at 100 a page.
    m_pageIndex = std::clamp(m_pageIndex, 0, pageCount() - 1);
    m_shown.show(isPaginated() ? m_visible.mid(qsizetype(m_pageIndex) * m_pageSize, m_pageSize)
                               : m_visible);
    Q_EMIT changed();
    const std::pair labelled(visibleCount(), m_pageSize);
    if (std::exchange(m_labelled, labelled) != labelled)
        Q_EMIT pagesChanged();
    // A reload of the same folder, page and search gives the same text, so shownAnew() is not
    // emitted and the view is not sent to its top.
    const QString place = m_path + u'\n' + QString::number(m_pageIndex) + u'\n' + m_searchQuery;
    if (std::exchange(m_shownPlace, place) != place)
        Q_EMIT shownAnew();
}

void FileBrowserState::setPageIndex(int index)
{
    m_pageIndex = index;
    showPage();
}

void FileBrowserState::setPageSize(int size)
{
    // A size of 0 would divide by zero in pageCount() and keep the loop of pageLabels() from
    // ending.
    m_pageSize = std::max(1, size);
    m_pageIndex = 0;
    showPage();
}

QJsonArray FileBrowserState::pageLabels() const
{
    QJsonArray labels;
    // 250 entries at 100 a page give "1-100", "101-200" and "201-250".
    for (int first = 0; isPaginated() && first < visibleCount(); first += m_pageSize) {
        labels << u"%1-%2"_s.arg(first + 1).arg(std::min(first + m_pageSize, visibleCount()));
    }
    return labels;
}

// Selection

void FileBrowserState::setSelectionMode(bool on)
{
    m_isSelectionMode = on;
    if (!on) {
        m_selected.clear();
        m_selectionOrder.clear();
        // The model cannot notice a change of the set it refers to, so each change of the
        // selection has to be followed by this call.
        m_shown.updateSelection();
    }
    Q_EMIT changed();
}

std::optional<RemoteEntry> FileBrowserState::entryAt(int row) const
{
    // The row counts within the page, not within m_visible. The entry is returned as a copy, so it
    // outlasts the next page.
    const QList<RemoteEntry> &shown = m_shown.shown();
    return row >= 0 && row < shown.size() ? std::optional(shown[row]) : std::nullopt;
}

QVariant FileBrowserState::keptEntry(int row) const
{
    const auto entry = entryAt(row);
    return entry ? QVariant::fromValue(*entry) : QVariant();
}

void FileBrowserState::toggleSelected(int row)
{
    const auto entry = entryAt(row);
    if (!entry)
        return;
    const QString path = entry->path;
    if (m_selected.contains(path))
        return deselect(path);
    m_isSelectionMode = true;
    m_selected.insert(path);
    m_selectionOrder.append(path);
    m_shown.updateSelection();
    Q_EMIT changed();
}

void FileBrowserState::selectAll()
{
    m_isSelectionMode = true;
    m_selected.reserve(m_visible.size()); // growing step by step takes twice the time
    m_selectionOrder.reserve(m_visible.size());
    for (const RemoteEntry &entry : std::as_const(m_visible)) {
        // QSet::insert() does not tell whether the path was new, but the size does. Paths already
        // selected keep their place in the order.
        const qsizetype before = m_selected.size();
        m_selected.insert(entry.path);
        if (m_selected.size() > before)
            m_selectionOrder.append(entry.path);
    }
    m_shown.updateSelection();
    Q_EMIT changed();
}

void FileBrowserState::deselect(const QString &path)
{
    m_selected.remove(path);
    if (m_selected.isEmpty()) {
        m_isSelectionMode = false;
        m_selectionOrder.clear();
    }
    m_shown.updateSelection();
    Q_EMIT changed();
}

QList<RemoteEntry> FileBrowserState::selectedEntries() const
{
    // Built from m_entries, so entries that the search hides are included. The pointers hold
    // because nothing changes that list before the return.
    QHash<QString, const RemoteEntry *> byPath;
    for (const RemoteEntry &entry : m_entries) {
        if (m_selected.contains(entry.path))
            byPath.insert(entry.path, &entry);
    }
    QList<RemoteEntry> entries;
    for (const QString &path : m_selectionOrder) {
        // Taken out, since a path that was selected twice stands in the order twice.
        if (const RemoteEntry *entry = byPath.take(path))
            entries.append(*entry);
    }
    return entries;
}

void FileBrowserState::setChanging(bool isChanging)
{
    // Kept apart from m_isLoading, so a load that ends during a change does not end the waiting.
    m_isChanging = isChanging;
    Q_EMIT changed();
}
