#pragma once

#include <QAbstractListModel>
#include <QPoint>
#include <QtQml/qqmlregistration.h>

class ProfileFolders;

// Where a list of profiles gets its cards from.
struct ProfileCardSource
{
    std::function<qsizetype()> count;
    std::function<QString(qsizetype)> folderId; // none: the page has no folders
    std::function<QVariantMap(qsizetype)> card; // what one card shows, with at least an id
};

// The cards of a holder's list(), each made of one of its records.
template <typename Holder, typename Card> ProfileCardSource cardsOf(const Holder &holder, Card card)
{
    return {[&holder] { return holder.list().size(); },
            {},
            [&holder, card](qsizetype index) { return card(holder.list().at(index)); }};
}

template <typename Holder, typename Card>
ProfileCardSource cardsInFoldersOf(const Holder &holder, Card card)
{
    ProfileCardSource source = cardsOf(holder, card);
    source.folderId = [&holder](qsizetype index) { return holder.list().at(index).folderId; };
    return source;
}

// The lines of a page that lists saved profiles: headers of folders, and as many cards in a line as
// the page has room for. A card is made when its line comes into sight, so that five thousand
// profiles cost no more than ten.
class ProfileLines : public QAbstractListModel
{
    Q_OBJECT
    QML_ANONYMOUS
    Q_PROPERTY(int columns READ columns WRITE setColumns NOTIFY columnsChanged)

public:
    enum Role {
        Kind = Qt::UserRole, // "folder", "cards", "emptyFolder" or "looseTitle"
        Folder, // {id, name, isExpanded, profileCount}; without id for profiles outside of folders
        Cards, // of this line, each with its folderId
        IsLast // of its folder
    };

    explicit ProfileLines(ProfileCardSource cards, const ProfileFolders *folders = nullptr);

    int columns() const { return m_columns; }
    void setColumns(int columns);

    // The ids of the profiles that the page shows in a folder, open or not.
    Q_INVOKABLE QStringList profilesIn(const QString &folderId) const;

    // The card of a profile: its line (y) and its place there (x). -1, -1 when none is shown.
    Q_INVOKABLE QPoint placeOf(const QString &profileId) const;

    // The profiles or folders have changed.
    void readAgain();
    // The cards show something new of the same profiles.
    void updateCards();

    int rowCount(const QModelIndex &parent = {}) const override;
    QVariant data(const QModelIndex &index, int role) const override;
    QHash<int, QByteArray> roleNames() const override;

Q_SIGNALS:
    void columnsChanged();
    // Cards may show other profiles afterwards.
    void aboutToMove();

private:
    struct Line
    {
        QLatin1StringView kind;
        QString folderId;
        int number = 0; // among the lines of cards of its folder

        bool operator==(const Line &) const = default;
    };

    void groupByFolder();
    QList<Line> layOut() const;
    void appendCards(QList<Line> &lines, const QString &folderId) const;
    void replaceLines(const QList<Line> &lines);
    QList<qsizetype> profilesOf(const Line &line) const;
    QVariantList cardsIn(const Line &line) const;
    QString idOf(qsizetype profile) const;

    const ProfileCardSource m_cards;
    const ProfileFolders *const m_folders;
    int m_columns = 1;
    QVariantList m_shownFolders;
    QHash<QString, QList<qsizetype>> m_members; // profiles by folder, "" for those outside
    QList<Line> m_lines;
};
