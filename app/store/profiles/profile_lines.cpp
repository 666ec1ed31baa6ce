#include "store/profiles/profile_lines.h"

#include "store/profiles/profile_folders.h"

using namespace Qt::StringLiterals;

static constexpr auto folderKind = "folder"_L1;
static constexpr auto cardsKind = "cards"_L1;
static constexpr auto emptyFolderKind = "emptyFolder"_L1;
static constexpr auto looseTitleKind = "looseTitle"_L1;

ProfileLines::ProfileLines(ProfileCardSource cards, const ProfileFolders *folders)
    : m_cards(std::move(cards))
    , m_folders(folders)
{
    readAgain();
}

void ProfileLines::setColumns(int columns)
{
    columns = std::max(1, columns);
    if (m_columns == columns)
        return;
    Q_EMIT aboutToMove();
    m_columns = columns;
    replaceLines(layOut());
    Q_EMIT columnsChanged();
}

void ProfileLines::readAgain()
{
    Q_EMIT aboutToMove();
    groupByFolder();
    replaceLines(layOut());
}

void ProfileLines::groupByFolder()
{
    m_shownFolders = m_folders ? m_folders->all() : QVariantList();
    m_members = {{QString(), {}}};
    for (const QVariant &folder : m_shownFolders)
        m_members[folder.toMap()[u"id"_s].toString()];
    for (qsizetype index = 0; index < m_cards.count(); ++index) {
        const QString folderId = m_cards.folderId ? m_cards.folderId(index) : QString();
        // A folder that the page does not list must not swallow a profile.
        const auto members = m_members.find(folderId);
        (members == m_members.end() ? m_members[QString()] : *members).append(index);
    }
}

void ProfileLines::appendCards(QList<Line> &lines, const QString &folderId) const
{
    const qsizetype count = m_members[folderId].size();
    for (int number = 0; number * m_columns < count; ++number)
        lines.append({cardsKind, folderId, number});
}

QList<ProfileLines::Line> ProfileLines::layOut() const
{
    QList<Line> lines;
    for (const QVariant &entry : m_shownFolders) {
        const QVariantMap folder = entry.toMap();
        const QString id = folder[u"id"_s].toString();
        lines.append({folderKind, id});
        if (!folder[u"isExpanded"_s].toBool())
            continue;
        if (m_members[id].isEmpty())
            lines.append({emptyFolderKind, id});
        appendCards(lines, id);
    }
    if (!m_shownFolders.isEmpty() && !m_members[QString()].isEmpty())
        lines.append({looseTitleKind, {}});
    appendCards(lines, {});
    return lines;
}

// Lines that stay keep their cards in the view, and these the focus.
void ProfileLines::replaceLines(const QList<Line> &lines)
{
    const auto [oldFirst, newFirst]
        = std::mismatch(m_lines.cbegin(), m_lines.cend(), lines.cbegin(), lines.cend());
    const auto [oldLast, newLast]
        = std::mismatch(m_lines.crbegin(), std::reverse_iterator(oldFirst), lines.crbegin(),
                        std::reverse_iterator(newFirst));
    const int first = int(oldFirst - m_lines.cbegin());
    const int removed = int(oldLast.base() - oldFirst);
    const int added = int(newLast.base() - newFirst);
    if (removed > 0) {
        beginRemoveRows({}, first, first + removed - 1);
        m_lines.remove(first, removed);
        endRemoveRows();
    }
    if (added > 0) {
        beginInsertRows({}, first, first + added - 1);
        m_lines = lines;
        endInsertRows();
    }
    updateCards();
}

void ProfileLines::updateCards()
{
    if (!m_lines.isEmpty())
        Q_EMIT dataChanged(index(0), index(int(m_lines.size()) - 1));
}

QList<qsizetype> ProfileLines::profilesOf(const Line &line) const
{
    return line.kind == cardsKind
        ? m_members[line.folderId].mid(qsizetype(line.number) * m_columns, m_columns)
        : QList<qsizetype>();
}

QVariantList ProfileLines::cardsIn(const Line &line) const
{
    QVariantList cards;
    for (const qsizetype profile : profilesOf(line)) {
        QVariantMap card = m_cards.card(profile);
        card[u"folderId"_s] = line.folderId;
        cards.append(card);
    }
    return cards;
}

QString ProfileLines::idOf(qsizetype profile) const
{
    return m_cards.card(profile)[u"id"_s].toString();
}

QStringList ProfileLines::profilesIn(const QString &folderId) const
{
    QStringList ids;
    for (const qsizetype profile : m_members.value(folderId))
        ids.append(idOf(profile));
    return ids;
}

QPoint ProfileLines::placeOf(const QString &profileId) const
{
    for (int row = 0; row < m_lines.size(); ++row) {
        const QList<qsizetype> profiles = profilesOf(m_lines[row]);
        for (int column = 0; column < profiles.size(); ++column) {
            if (idOf(profiles[column]) == profileId)
                return {column, row};
        }
    }
    return {-1, -1};
}

int ProfileLines::rowCount(const QModelIndex &parent) const
{
    return parent.isValid() ? 0 : int(m_lines.size());
}

QVariant ProfileLines::data(const QModelIndex &index, int role) const
{
    if (!checkIndex(index, CheckIndexOption::IndexIsValid))
        return {};
    const Line &line = m_lines[index.row()];
    const qsizetype profileCount = m_members[line.folderId].size();
    switch (role) {
    case Kind:
        return QString(line.kind);
    case Folder:
        for (const QVariant &entry : m_shownFolders) {
            QVariantMap folder = entry.toMap();
            if (folder[u"id"_s] == line.folderId) {
                folder[u"profileCount"_s] = int(profileCount);
                return folder;
            }
        }
        return QVariantMap();
    case Cards:
        return cardsIn(line);
    case IsLast:
        return qsizetype(line.number + 1) * m_columns >= profileCount;
    }
    return {};
}

QHash<int, QByteArray> ProfileLines::roleNames() const
{
    return {{Kind, "kind"}, {Folder, "folder"}, {Cards, "cards"}, {IsLast, "isLast"}};
}
