/*
 * Offers the entries of one page to views as a flat list, and works out texts and icons only when
 * a view asks for them. show() changes the number of rows only by the difference and reports the
 * rest as changed. The selection belongs to the owner of the set, who calls updateSelection()
 * after changing it.
 */
#include "storage/browser/file_entries.h"

#include "storage/browser/entry_texts.h"
#include "ui/one_line.h"

void FileEntries::show(const QList<RemoteEntry> &entries)
{
    // The rows in sight stay and show something else: making them anew holds the window.
    const int before = rowCount();
    const auto now = int(entries.size());
    if (now < before) {
        // From 100 entries to 40, rows 40 to 99 go and rows 0 to 39 are reported as changed below.
        beginRemoveRows({}, now, before - 1);
        m_entries = entries;
        endRemoveRows();
    } else if (now > before) {
        beginInsertRows({}, before, now - 1);
        m_entries = entries;
        endInsertRows();
    } else {
        m_entries = entries;
    }
    if (const int common = std::min(before, now); common > 0)
        Q_EMIT dataChanged(index(0), index(common - 1));
}

void FileEntries::updateSelection()
{
    // Naming the one role spares views from reading the others again. An empty list has no last
    // row to name.
    if (!m_entries.isEmpty())
        Q_EMIT dataChanged(index(0), index(rowCount() - 1), {IsSelected});
}

int FileEntries::rowCount(const QModelIndex &parent) const
{
    return parent.isValid() ? 0 : int(m_entries.size());
}

QVariant FileEntries::data(const QModelIndex &index, int role) const
{
    // Also turns away rows past the end, before the list is indexed.
    if (!checkIndex(index, CheckIndexOption::IndexIsValid))
        return {};
    const RemoteEntry &entry = m_entries[index.row()];
    switch (role) {
    case Name:
        return onOneLine(entry.name);
    case IsDirectory:
        return entry.isDirectory;
    case IsLink:
        return entry.isLink;
    case IconName:
        return entryIconFor(entry);
    case IconColor:
        return entryColorFor(entry);
    case SizeText:
        return entrySizeText(entry);
    case TimeText:
        return entryTimeText(entry);
    case IsSelected:
        return m_selected.contains(entry.path);
    }
    return {};
}

QHash<int, QByteArray> FileEntries::roleNames() const
{
    return {{Name, "name"},         {IsDirectory, "isDirectory"}, {IsLink, "isLink"},
            {IconName, "iconName"}, {IconColor, "iconColor"},     {SizeText, "sizeText"},
            {TimeText, "timeText"}, {IsSelected, "isSelected"}};
}
