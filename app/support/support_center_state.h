/*
 * Gives QML one object from which the support views read their list, chips and panel, and to which
 * they send what the user chooses. The prefix of m_panelFilterId decides which of the two lists is
 * shown, and m_detail with m_selectedId decides what the panel shows. Most other values are worked
 * out on reading, but m_entries is stored, so that its signal comes only when the content differs.
 */
#pragma once

#include "account/backend_client.h"
#include "support/new_ticket.h"
#include "support/support_attachment_uploader.h"
#include "support/support_rows.h"
#include "support/ticket_thread.h"
#include "ui/engine_objects.h"

#include <QHash>

// Both lists of the support centre, what of them is shown, and what the panel beside them shows.
class SupportCenterState : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON
    Q_PROPERTY(bool canAttach READ canAttach CONSTANT)
    Q_PROPERTY(QString panelFilterId READ panelFilterId NOTIFY changed)
    Q_PROPERTY(bool isRoadmap READ isRoadmap NOTIFY changed)
    Q_PROPERTY(QVariantList chips READ chips NOTIFY changed)
    Q_PROPERTY(QString searchText READ searchText WRITE setSearchText NOTIFY changed)
    Q_PROPERTY(QVariantList entries READ entries NOTIFY entriesChanged)
    Q_PROPERTY(ListState listState READ listState NOTIFY changed)
    Q_PROPERTY(QString listError READ listError NOTIFY changed)
    Q_PROPERTY(bool isLoading READ isLoading NOTIFY changed)
    Q_PROPERTY(Detail detail READ detail NOTIFY detailChanged)
    Q_PROPERTY(QString selectedId READ selectedId NOTIFY detailChanged)
    Q_PROPERTY(TicketThread *thread READ thread NOTIFY detailChanged)
    Q_PROPERTY(QVariantMap roadmapItem READ roadmapItem NOTIFY changed)
    Q_PROPERTY(NewTicket *newTicket READ newTicket NOTIFY newTicketChanged)

public:
    // Failed is given only when there are no rows to show; older rows stay There.
    enum class ListState { Loading, There, Failed };
    Q_ENUM(ListState)
    enum class Detail { None, Ticket, RoadmapItem, NewTicketForm, TicketSubmitted };
    Q_ENUM(Detail)

    explicit SupportCenterState(AuthSessionController &account);
    ~SupportCenterState() override;
    // QML calls this to get the singleton, as it could not supply the account that the constructor
    // needs.
    static SupportCenterState *create(QQmlEngine *, QJSEngine *engine)
    {
        return engineObject<SupportCenterState>(engine);
    }

    // The store is set through this. canAttach is declared constant, so that has to happen before
    // QML first reads it.
    SupportAttachmentUploader &uploader() { return m_uploader; }
    bool canAttach() const { return m_uploader.hasStore(); }
    // "roadmap_" or "tickets_" and a status or "all".
    QString panelFilterId() const { return m_panelFilterId; }
    // Any id without this prefix counts as one of the tickets.
    bool isRoadmap() const { return m_panelFilterId.startsWith(QLatin1String("roadmap_")); }
    QVariantList chips() const; // maps with id, label and count
    QString searchText() const { return m_searchText; }
    void setSearchText(const QString &text);
    // What passes filter and search: see describeTicket() and describeRoadmapItem().
    const QVariantList &entries() const { return m_entries; }
    ListState listState() const;
    QString listError() const { return shownRows().errorText(); }
    // True while either list is under way, even the one not shown, as refreshAll() loads both.
    bool isLoading() const { return m_tickets.isLoading() || m_roadmap.isLoading(); }
    Detail detail() const { return m_detail; }
    QString selectedId() const { return m_selectedId; }
    TicketThread *thread() const;
    QVariantMap roadmapItem() const;
    // Never null once the constructor is done, but replaced after a user has left, so views have
    // to follow newTicketChanged().
    NewTicket *newTicket() const { return m_newTicket.get(); }

    // Reads everything that is shown. Before the first call nothing is ever asked for.
    Q_INVOKABLE void refreshAll();
    // Closes the panel even when the filter stays the same.
    Q_INVOKABLE void selectFilter(const QString &id);
    // The id has to come from the list now shown, as isRoadmap() decides where it belongs.
    Q_INVOKABLE void openEntry(const QString &id);
    // Shows the same NewTicket again, with what was already written in it.
    Q_INVOKABLE void openNewTicketForm() { setDetail(Detail::NewTicketForm); }
    Q_INVOKABLE void closeDetailPanel() { setDetail(Detail::None); }

Q_SIGNALS:
    void changed();
    void entriesChanged();
    void detailChanged();
    void newTicketChanged();
    // Nothing of the one before may stay on the screen.
    void userChanged();

private:
    QCoro::Task<QJsonArray> read(ActFor who, const QString &table);
    const SupportRows &shownRows() const { return isRoadmap() ? m_roadmap : m_tickets; }
    void loadTickets();
    void tellFailure(const BackendError &error);
    void setDetail(Detail detail, const QString &id = {});
    void takeRows();
    void followUser();
    void startNewTicket();
    bool hasUnsentEntries() const;
    QCoro::Task<bool> mayClose();
    void showSubmitted();

    AuthSessionController &m_account;
    SupportAttachmentUploader m_uploader;
    SupportRows m_tickets;
    SupportRows m_roadmap;
    // Empty for nobody; kept to tell a change of user from other changes of the account.
    QString m_userId;
    // Set by the first refreshAll() that finds a backend, and not reset after that.
    bool m_isOpened = false;
    QString m_panelFilterId = QStringLiteral("roadmap_all");
    QString m_searchText;
    QVariantList m_entries;
    Detail m_detail = Detail::None;
    // Of a ticket or a roadmap item; empty for the other details.
    QString m_selectedId;
    // Made without a parent and owned here: the destructor and followUser() delete them.
    QHash<QString, TicketThread *> m_threads; // by ticket
    // The last member, so it is destroyed first, while the uploader is still there.
    std::unique_ptr<NewTicket> m_newTicket;
};
