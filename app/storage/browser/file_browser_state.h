#pragma once

#include "storage/browser/browser_connection.h"
#include "storage/browser/file_entries.h"

#include <QJsonArray>

class TransferQueue;

// One open file store: the folder that it shows, what is searched and selected in it, and the page
// of a large folder. Lives as long as its tab.
class FileBrowserState : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("FileBrowsers has them")
    Q_PROPERTY(QString hostName READ hostName NOTIFY renamed)
    Q_PROPERTY(QString protocol READ protocol CONSTANT)
    Q_PROPERTY(bool isLoading READ isLoading NOTIFY changed)
    Q_PROPERTY(QString errorText READ errorText NOTIFY changed)
    // What the server says of entries that it left out.
    Q_PROPERTY(QString gap READ gap NOTIFY changed)
    Q_PROPERTY(QStringList segments READ shownSegments NOTIFY changed)
    Q_PROPERTY(FileEntries *entries READ shownEntries CONSTANT)
    Q_PROPERTY(int entryCount READ entryCount NOTIFY changed)
    Q_PROPERTY(int visibleCount READ visibleCount NOTIFY changed)

    Q_PROPERTY(bool isGridView MEMBER m_isGridView NOTIFY changed)
    Q_PROPERTY(bool isSearchMode READ isSearchMode WRITE setSearchMode NOTIFY changed)
    Q_PROPERTY(QString searchQuery READ searchQuery WRITE setSearchQuery NOTIFY changed)
    Q_PROPERTY(bool isSelectionMode READ isSelectionMode WRITE setSelectionMode NOTIFY changed)
    Q_PROPERTY(int selectedCount READ selectedCount NOTIFY changed)

    Q_PROPERTY(bool isPaginated READ isPaginated NOTIFY changed)
    Q_PROPERTY(int pageIndex READ pageIndex WRITE setPageIndex NOTIFY changed)
    Q_PROPERTY(int pageSize READ pageSize WRITE setPageSize NOTIFY changed)
    // "1-100", "101-200". JSON, since QML would fetch a list of C++ anew for each label it reads.
    Q_PROPERTY(QJsonArray pageLabels READ pageLabels NOTIFY pagesChanged)

public:
    FileBrowserState(const StorageHost &host, const StorageConnector &connector, UiHolders &ui);

    const StorageHost &host() const { return m_host; }
    QString hostName() const { return m_host.displayName; }
    QString protocol() const { return m_host.protocol; }
    BrowserConnection &connection() { return m_connection; }

    bool isLoading() const { return m_isLoading || m_isChanging; }
    QString errorText() const { return m_errorText; }
    QString gap() const { return m_gap; }
    QString currentPath() const { return m_path; }
    QStringList shownSegments() const;
    FileEntries *shownEntries() { return &m_shown; }
    int entryCount() const { return int(m_entries.size()); }
    int visibleCount() const { return int(m_visible.size()); }

    // Reads the folder again.
    Q_INVOKABLE void loadFolder();
    // Ends the load or the change that runs.
    Q_INVOKABLE void cancel() { m_connection.cancel(); }
    void navigateTo(const QString &path);
    Q_INVOKABLE void navigateToSegment(int count);
    Q_INVOKABLE void goToParent();

    bool isSearchMode() const { return m_isSearchMode; }
    void setSearchMode(bool on);
    QString searchQuery() const { return m_searchQuery; }
    void setSearchQuery(const QString &query);
    // For keys that follow a search at once: they mean what it finds.
    Q_INVOKABLE void finishSearch();

    bool isSelectionMode() const { return m_isSelectionMode; }
    void setSelectionMode(bool on);
    int selectedCount() const { return int(m_selected.size()); }
    Q_INVOKABLE void toggleSelected(int row);
    // All that the search leaves, on all pages.
    Q_INVOKABLE void selectAll();
    void deselect(const QString &path);
    // In the order of the selection; what the folder no longer holds is missing.
    QList<RemoteEntry> selectedEntries() const;
    // None for a row that was shown a moment ago.
    std::optional<RemoteEntry> entryAt(int row) const;
    // For a view that means this entry later, when the row may show another one.
    Q_INVOKABLE QVariant keptEntry(int row) const;

    bool isPaginated() const { return m_visible.size() >= 200; }
    int pageIndex() const { return m_pageIndex; }
    void setPageIndex(int index);
    int pageSize() const { return m_pageSize; }
    void setPageSize(int size);
    QJsonArray pageLabels() const;

    // While a change runs, the folder waits.
    void setChanging(bool isChanging);

Q_SIGNALS:
    void renamed();
    void changed();
    void pagesChanged();
    // Another folder, page or search: the view begins at its top.
    void shownAnew();

private:
    void followName(const StorageHostsNotifier &profiles);
    QCoro::Task<void> load();
    void deselectMissing();
    void filter();
    void showEntries(const QList<RemoteEntry> &visible);
    void showPage();
    int pageCount() const;

    StorageHost m_host;
    BrowserConnection m_connection;
    QString m_path;
    QList<RemoteEntry> m_entries;
    QList<RemoteEntry> m_visible;
    QString m_errorText;
    QString m_gap;
    bool m_isLoading = false;
    bool m_isChanging = false;
    int m_loads = 0; // an answer to an older one is dropped
    int m_filters = 0;

    bool m_isGridView = false;
    bool m_isSearchMode = false;
    QString m_searchQuery;
    bool m_isSelectionMode = false;
    QSet<QString> m_selected;
    QStringList m_selectionOrder; // may hold paths that were deselected again
    FileEntries m_shown{m_selected};
    QString m_shownPlace;
    int m_pageIndex = 0;
    int m_pageSize = 100;
    std::pair<int, int> m_labelled; // the count and page size that the labels were told for
};
