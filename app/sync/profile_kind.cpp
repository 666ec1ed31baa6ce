/*
 * Translates the entries of one table between three forms: the bytes of the columns here, a JSON
 * content, and the row for the account. contentOf() and valuesOf() go between bytes and content,
 * rowOf() and contentIn() between content and row, each by the form of the column. The SQL is
 * built from the same list of columns, so the values of a StoredEntry must keep its order. The
 * state of an entry lies in columns of the same row, which writeState() and noteSent() change
 * without touching the content.
 */
#include "sync/profile_kind.h"

#include "store/file/record_maps.h"
#include "store/file/sqlite.h"
#include "store/file/store_error.h"
#include "store/file/sync_columns.h"
#include "store/vault/encrypted_columns.h"
#include "store/vault/encryption_service.h"

#include <QJsonArray>
#include <QJsonDocument>

using namespace Qt::StringLiterals;

// The order matters: readState() reads these by position, and insert() binds the id and then
// bindState() in the same order.
static constexpr char stateColumns[]
    = "id, sync_dirty, sync_deleted, sync_last_local_change_at, sync_last_cloud_updated_at,"
      " sync_seen";
// Must equal the number of names above, since find() takes it as the position of the first column
// of the kind.
static constexpr int stateColumnCount = 6;

ProfileKind::ProfileKind(const Description &description)
    : SyncKind(description.cloudTable, description.list, description.switchKey)
    , m_is(description)
{
    // Each name brings its comma, so that the list can directly follow the state columns in find()
    // and insert(), even if it is empty.
    for (const SyncColumn &column : m_is.columns)
        m_selectColumns += QByteArray(", ") + column.name;
}

bool ProfileKind::isWanted(const AppSettings &settings) const
{
    return m_is.isWanted(settings);
}

// Takes out what belongs to this device. If the sync state stayed in the details, a change of the
// state alone would change the content and with it the fingerprint.
QJsonObject ProfileKind::withoutOwnKeys(QJsonObject details) const
{
    for (const QLatin1StringView key : m_is.ownKeys)
        details.remove(key);
    return without(std::move(details),
                   {"sync_dirty"_L1, "sync_deleted"_L1, "sync_last_local_change_at"_L1,
                    "sync_last_cloud_updated_at"_L1});
}

// Makes an empty and an absent text the same content, whether it comes from here or from the
// account.
static QJsonValue textUnlessEmpty(const QString &text)
{
    return text.isEmpty() ? QJsonValue(QJsonValue::Null) : QJsonValue(text);
}

// Other devices may have stored numbers and truth values.
static QJsonObject textsOf(const QJsonObject &fields)
{
    // Turns each value into a text: 22 becomes "22", true becomes "true", and a null becomes an
    // empty text instead of vanishing. Arrays and objects have no text as a QVariant and would be
    // lost, so they are kept as JSON.
    QJsonObject texts;
    for (auto field = fields.begin(); field != fields.end(); ++field) {
        const QJsonValue value = field.value();
        QString text = value.toVariant().toString();
        if (value.isArray())
            text = QString::fromUtf8(QJsonDocument(value.toArray()).toJson(QJsonDocument::Compact));
        else if (value.isObject())
            text = QString::fromUtf8(toJson(value.toObject()));
        texts[field.key()] = text.isNull() ? u""_s : text;
    }
    return texts;
}

static QString orElse(const QString &text, const QString &absent)
{
    return text.isEmpty() ? absent : text;
}

// These take the place of an empty value in contentOf() as well as in contentIn(), so that both
// sides arrive at the same content.
static const QString usualFolderType = u"connection"_s;
static const QString usualKeyType = u"RSA"_s;
// Is 4280391411, more than a signed 32-bit number holds, hence the wider type. It applies only
// where a row has no number as its colour.
static constexpr qint64 usualColour = 0xFF2196F3;

// Expects one value for each column, in their order. A deleted entry may come without values, so
// callers have to look at its state first. Sealed columns are opened with the key of the given
// service.
QJsonObject ProfileKind::contentOf(const QList<QByteArray> &values,
                                   const EncryptionService &encryption) const
{
    QJsonObject content;
    for (qsizetype place = 0; place < m_is.columns.size(); ++place) {
        const SyncColumn &column = m_is.columns[place];
        const QByteArray &value = values[place];
        QJsonValue result;
        switch (column.form) {
        case SyncColumn::Text:
            result = QString::fromUtf8(value);
            break;
        // Here a text that travels in the details is a plain column like any other; only rowOf()
        // and contentIn() treat it differently.
        case SyncColumn::OptionalText:
        case SyncColumn::TextInDetails:
            result = textUnlessEmpty(QString::fromUtf8(value));
            break;
        case SyncColumn::FolderType:
            result = orElse(QString::fromUtf8(value), usualFolderType);
            break;
        case SyncColumn::KeyType:
            result = orElse(QString::fromUtf8(value), usualKeyType);
            break;
        case SyncColumn::Colour:
            // The colour may be stored as a signed number. The cast brings both spellings
            // together: -14575885 and 4280391411 both give 4280391411.
            result = qint64(quint32(value.toLongLong()));
            break;
        case SyncColumn::Details:
            // Text that is no JSON object ends as an empty object here, not as an error.
            result
                = withoutOwnKeys(QJsonDocument::fromJson(encryption.decryptObject(value)).object());
            break;
        case SyncColumn::Fields:
            result = textsOf(
                withoutOwnKeys(QJsonDocument::fromJson(encryption.decryptObject(value)).object()));
            break;
        case SyncColumn::Secret:
            result = QString::fromUtf8(encryption.decrypt(value));
            break;
        case SyncColumn::OptionalSecret:
            // An empty value was never encrypted, so it must not go to decrypt(). An encrypted
            // empty text gives null as well.
            result = value.isEmpty()
                ? QJsonValue(QJsonValue::Null)
                : textUnlessEmpty(QString::fromUtf8(encryption.decrypt(value)));
            break;
        }
        content[QLatin1StringView(column.name)] = result;
    }
    return content;
}

// The way back from contentOf(), with one value for each column in their order. The value of a
// folder type is included too, although update() passes over it.
QList<QByteArray> ProfileKind::valuesOf(const QJsonObject &content,
                                        const EncryptionService &encryption) const
{
    QList<QByteArray> values;
    for (const SyncColumn &column : m_is.columns) {
        const QJsonValue value = content.value(QLatin1StringView(column.name));
        switch (column.form) {
        case SyncColumn::Colour:
            // Written in its unsigned form, whichever one the column had before. A content without
            // a number gives 0.
            values.append(QByteArray::number(value.toInteger()));
            break;
        case SyncColumn::Details:
        case SyncColumn::Fields:
            values.append(encryption.encrypt(toJson(value.toObject())));
            break;
        case SyncColumn::Secret:
        case SyncColumn::OptionalSecret:
            // Null and absent secrets become a null value, which contentOf() reads as null again
            // for an optional one.
            values.append(value.isString() ? encryption.encrypt(value.toString().toUtf8())
                                           : QByteArray());
            break;
        default:
            // A null text is stored as null, an empty one as it is.
            values.append(value.isString() ? QByteArray("") + value.toString().toUtf8()
                                           : QByteArray());
        }
    }
    return values;
}

// Builds the row in readable form; nothing is encrypted in this method, so secrets stand in it as
// they do in the content.
QJsonObject ProfileKind::rowOf(const QString &id, const QJsonObject &content) const
{
    QJsonObject row;
    QJsonObject intoDetails;
    // The order of the columns counts: texts for the details are collected until the details are
    // reached. One listed after them would be missing from the row.
    for (const SyncColumn &column : m_is.columns) {
        const QLatin1StringView name(column.name);
        const QJsonValue value = content.value(name);
        switch (column.form) {
        case SyncColumn::TextInDetails:
            // A null one is left out of the details, and contentIn() turns the missing key back
            // into null.
            if (value.isString())
                intoDetails[name] = value;
            break;
        case SyncColumn::Details:
        case SyncColumn::Fields:
            row[name] = textOfObject(id, overlaid(value.toObject(), intoDetails));
            break;
        default:
            row[name] = value;
        }
    }
    return row;
}

// The way back from rowOf(), for rows that another device may have written. Optional parts get a
// substitute, while a missing necessary one gives up the whole row with nullopt, so that no
// half-filled entry comes out.
std::optional<QJsonObject> ProfileKind::contentIn(const QJsonObject &row) const
{
    QJsonObject content;
    for (const SyncColumn &column : m_is.columns) {
        const QLatin1StringView name(column.name);
        const QJsonValue value = row.value(name);
        switch (column.form) {
        // An empty text is accepted, a missing one or another type is not.
        case SyncColumn::Text:
            if (!value.isString())
                return std::nullopt;
            content[name] = value;
            break;
        // A missing value or one that is no text reads as an empty text here, and so becomes null.
        case SyncColumn::OptionalText:
        case SyncColumn::OptionalSecret:
            content[name] = textUnlessEmpty(value.toString());
            break;
        case SyncColumn::FolderType:
            content[name] = orElse(value.toString(), usualFolderType);
            break;
        case SyncColumn::KeyType:
            content[name] = orElse(value.toString(), usualKeyType);
            break;
        // Numbers that were stored as text count too: "4280391411" gives the same colour as the
        // number. The cast removes a sign as in contentOf().
        case SyncColumn::Colour: {
            bool isNumber = false;
            const qint64 colour = value.toVariant().toLongLong(&isNumber);
            content[name] = isNumber ? qint64(quint32(colour)) : usualColour;
            break;
        }
        case SyncColumn::TextInDetails:
            break; // comes with the details
        case SyncColumn::Details: {
            const auto details = objectIn(row, name);
            if (!details)
                return std::nullopt;
            // Has to read the full details, before withoutOwnKeys() below, which may remove these
            // very keys. As it looks through all columns itself, their order does not matter here,
            // unlike in rowOf().
            for (const SyncColumn &inside : m_is.columns) {
                const QLatin1StringView key(inside.name);
                if (inside.form == SyncColumn::TextInDetails)
                    content[key] = textUnlessEmpty(details->value(key).toString());
            }
            content[name] = withoutOwnKeys(*details);
            break;
        }
        case SyncColumn::Fields: {
            const auto fields = objectIn(row, name);
            if (!fields)
                return std::nullopt;
            content[name] = textsOf(*fields);
            break;
        }
        // Anything that is no text reads as empty here and is refused as well.
        case SyncColumn::Secret:
            if (value.toString().isEmpty())
                return std::nullopt;
            content[name] = value;
            break;
        }
    }
    return content;
}

// The positions are those of stateColumns, which every query that ends here has to select first.
static EntryState readState(const SqliteStatement &row)
{
    return {row.text(0), row.integer(1) != 0, row.integer(2) != 0,
            row.text(3), row.text(4),         row.text(5)};
}

// Includes the deleted entries, which stay in the table with their mark until forgetDeleted(). For
// that reason the list of deleted queries is not needed.
QList<EntryState> ProfileKind::states(SqliteDatabase &database, const DeletedQueries &) const
{
    QList<EntryState> states;
    SqliteStatement rows
        = database.prepare(QByteArray("SELECT ") + stateColumns + " FROM " + m_is.table);
    while (rows.next())
        states.append(readState(rows));
    return states;
}

// One match is enough for the answer, so the query stops there instead of building all states.
bool ProfileKind::hasWaiting(SqliteDatabase &database, const DeletedQueries &) const
{
    return database.prepare("SELECT 1 FROM " + m_is.table + " WHERE " + waitsForSync + " LIMIT 1")
        .next();
}

std::optional<StoredEntry> ProfileKind::find(SqliteDatabase &database, const DeletedQueries &,
                                             const QString &id) const
{
    SqliteStatement row = database.prepare(QByteArray("SELECT ") + stateColumns + m_selectColumns
                                           + " FROM " + m_is.table + " WHERE id = ?");
    if (!row.bind(id).next())
        return std::nullopt;
    StoredEntry entry{readState(row), {}};
    for (int place = 0; place < m_is.columns.size(); ++place) {
        // The state takes 0 to 5, so the column at place 0 is read from 6 and the one at place 2
        // from 8.
        const int column = stateColumnCount + place;
        // Keeps null apart from empty, since write() binds the values as they stand here.
        entry.values.append(row.isNull(column) ? QByteArray() : row.bytes(column).toByteArray());
    }
    return entry;
}

// Looks for the row first instead of replacing it: a replacing insert would set the columns that
// stay on the device back to the values of a new row. A row marked as deleted counts as present
// and takes its mark from the given state.
void ProfileKind::write(SqliteDatabase &database, const StoredEntry &entry) const
{
    const bool isHere = database.prepare("SELECT 1 FROM " + m_is.table + " WHERE id = ?")
                            .bind(entry.state.id)
                            .next();
    if (isHere)
        update(database, entry);
    else
        insert(database, entry);
}

// The order is that of stateAssignments, and that of stateColumns after the id. All three have to
// change together.
static void bindState(SqliteStatement &statement, const EntryState &state)
{
    statement.bind(state.isDirty)
        .bind(state.isDeleted)
        .bind(state.changedAt)
        .bind(state.notedTime)
        .bind(state.seen);
}

// Leaves out the id, which the statements bind last, for their condition.
static constexpr char stateAssignments[]
    = "sync_dirty = ?, sync_deleted = ?, sync_last_local_change_at = ?,"
      " sync_last_cloud_updated_at = ?, sync_seen = ?";

// The placeholders are bound in the order of the text: columns, time of the update, state, id.
// Both loops must skip the same columns. With a folder type at place 1 of three, values 0 and 2
// are bound; if only one loop skipped it, all later values would land one column off.
void ProfileKind::update(SqliteDatabase &database, const StoredEntry &entry) const
{
    QByteArray sql = "UPDATE " + m_is.table + " SET ";
    for (const SyncColumn &column : m_is.columns) {
        if (column.form != SyncColumn::FolderType)
            sql += column.name + QByteArray(" = ?, ");
    }
    if (m_is.hasUpdateTime)
        sql += "updated_at = ?, ";
    SqliteStatement statement = database.prepare(sql + stateAssignments + " WHERE id = ?");
    for (qsizetype place = 0; place < m_is.columns.size(); ++place) {
        if (m_is.columns[place].form != SyncColumn::FolderType)
            statement.bind(entry.values[place]);
    }
    if (m_is.hasUpdateTime)
        statement.bind(entry.state.changedAt);
    bindState(statement, entry.state);
    statement.bind(entry.state.id).run();
}

// Unlike update() this writes every column, including the folder type, which gets its value only
// here.
void ProfileKind::insert(SqliteDatabase &database, const StoredEntry &entry) const
{
    QByteArray columns = QByteArray(stateColumns) + m_selectColumns;
    // Six places for the state columns and one for each column of the kind: with four of those
    // there are ten.
    QByteArray places = "?, ?, ?, ?, ?, ?" + QByteArray(", ?").repeated(m_is.columns.size());
    if (m_is.hasUpdateTime) {
        columns += ", updated_at";
        places += ", ?";
    }
    // A given value goes into the statement as SQL, so a text needs its own quotes. Null leaves a
    // placeholder, which the last loop fills with the time of the change.
    for (const auto &[name, value] : m_is.newRow) {
        columns += ", " + name;
        places += value ? QByteArray(", ") + value : QByteArray(", ?");
    }
    SqliteStatement statement = database.prepare("INSERT INTO " + m_is.table + " (" + columns
                                                 + ") VALUES (" + places + ')');
    statement.bind(entry.state.id);
    bindState(statement, entry.state);
    for (const QByteArray &value : entry.values)
        statement.bind(value);
    if (m_is.hasUpdateTime)
        statement.bind(entry.state.changedAt);
    // Must run in the order of the loop above and pass over the same entries, as only those with
    // null have a placeholder.
    for (const auto &[name, value] : m_is.newRow) {
        if (!value)
            statement.bind(entry.state.changedAt);
    }
    statement.run();
}

// Leaves the content and the time of the update alone. Does nothing if the entry is gone.
void ProfileKind::writeState(SqliteDatabase &database, const EntryState &state) const
{
    SqliteStatement statement
        = database.prepare("UPDATE " + m_is.table + " SET " + stateAssignments + " WHERE id = ?");
    bindState(statement, state);
    statement.bind(state.id).run();
}

// Clears the mark only if the entry is still the one that was sent. If it was changed at 10:00,
// sent, and changed again at 10:05, it stays dirty and goes out later, while the noted time and
// fingerprints move on. IS also matches null with null, which = would not.
void ProfileKind::noteSent(SqliteDatabase &database, const EntryState &sent) const
{
    database.run("UPDATE " + m_is.table
                     + " SET sync_last_cloud_updated_at = ?1, sync_seen = ?2, sync_dirty = CASE"
                       " WHEN sync_last_local_change_at IS ?3 THEN 0 ELSE sync_dirty END"
                       // Else it counts as never synced since, for another account.
                       " WHERE id = ?4 AND sync_seen IS NOT NULL",
                 sent.notedTime, sent.seen, sent.changedAt, sent.id);
}

void ProfileKind::remove(SqliteDatabase &database, const QString &id) const
{
    database.run("DELETE FROM " + m_is.table + " WHERE id = ?", id);
}

// The condition spares an entry that has lost its mark in the meantime, for instance because
// write() brought it back.
void ProfileKind::forgetDeleted(SqliteDatabase &database, const QStringList &ids) const
{
    for (const QString &id : ids)
        database.run("DELETE FROM " + m_is.table + " WHERE id = ? AND sync_deleted = 1", id);
}
