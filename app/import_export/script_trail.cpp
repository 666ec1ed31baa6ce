/*
 * Follows a script statement by statement and answers whether the next one would hit what was
 * there before. The questions are asked before a statement runs; afterwards noteRun or noteFailure
 * takes it in, and later answers rest on that. Besides the objects that the script made, it tracks
 * whether old rows were copied, whether a copy failed, and what was emptied or dropped and has yet
 * to come back. Where a statement names nothing, the answers lean towards old data being at stake.
 */
#include "import_export/script_trail.h"

#include "sql/names.h"

using namespace Qt::StringLiterals;

bool ScriptTrail::changesOld(const StatementEffect &effect, qint64 end) const
{
    if (effect.kind != StatementEffect::Drops && effect.kind != StatementEffect::Changes)
        return false;
    // The order matters: once rows may have been copied, even a table that the script made itself
    // may hold old ones, so that test comes before isNew().
    const auto isSafe = [&](const NamedObject &object) {
        if (m_objects.isTemporary(object) && !m_objects.isView(object))
            return true; // it would go with the session
        if (object.schema == "pg_catalog"_L1)
            return true; // settings of the server
        const bool holdsRows = object.type == "TABLE" || object.type == "DATABASE";
        if (m_copiesRows && holdsRows)
            return false;
        // With the last drop at byte 500 and the last make at 620, a statement that ends at 500 is
        // harmless, as 500 >= 500 and 620 > 500. One that ends at 560 is not, since no later drop
        // shows that the object was to go anyway. After a failed copy this excuse no longer holds
        // for tables and databases.
        return isNew(object)
            || (!(m_lacksCopy && holdsRows) && m_look.isMadeAnew(m_objects.keyOf(object), end));
    };
    return effect.dropsMore || effect.objects.isEmpty()
        || !std::ranges::all_of(effect.objects, isSafe);
}

// It came by the script, or into a place where nothing was.
bool ScriptTrail::isNew(const NamedObject &object) const
{
    return m_objects.isOwn(object)
        || (object.type == "TABLE" && !m_objects.isView(object)
            && m_objects.schemaOf(object) == m_newPlace);
}

// Partitions that dumps attach hold no old rows, whatever the tables are called.
bool ScriptTrail::altersNew(const StatementEffect &effect) const
{
    const bool isAltered
        = effect.kind == StatementEffect::Extends || effect.kind == StatementEffect::Changes;
    return isAltered && !effect.objects.isEmpty()
        && std::ranges::all_of(effect.objects + effect.others,
                               [this](const NamedObject &object) { return isNew(object); });
}

bool ScriptTrail::fillsOld(const StatementEffect &effect) const
{
    // If a statement without names has emptied something, any table may be the one that gets its
    // rows back, so no copying fill counts as adding to old rows.
    const bool mayBringBack = effect.copiesRows && m_emptied.contains(QString()); // who knows what
    return effect.kind == StatementEffect::Fills && !mayBringBack
        && std::ranges::any_of(effect.objects, [this](const NamedObject &object) {
               return !isNew(object) && !m_objects.isTemporary(object)
                   && !m_emptied.contains(m_objects.keyOf(object));
           });
}

// One without a name stands for whatever it may be.
QSet<QString> ScriptTrail::keysOf(const StatementEffect &effect) const
{
    QSet<QString> keys;
    for (const NamedObject &object : effect.objects)
        keys.insert(m_objects.keyOf(object));
    return keys.isEmpty() ? QSet{QString()} : keys;
}

void ScriptTrail::noteRun(const StatementEffect &effect, qint64 end)
{
    // With the last make at byte 350, a drop that ends at 200 leaves the object owed, as 350 >
    // 201. A statement on it that ends at 350 settles the debt, as 350 > 351 is false.
    for (const NamedObject &object : effect.objects) {
        const QString key = m_objects.keyOf(object);
        const bool comesAgain = m_look.fates.value(key).made > end + 1;
        if (!comesAgain)
            m_owed.remove(key);
        else if (effect.kind == StatementEffect::Drops || effect.makesView)
            m_owed.insert(key);
    }
    // Needs m_copiesRows as earlier statements left it, so it has to stand before the updates
    // below. The 0 lets anything but tables and databases pass if it is made anew anywhere in the
    // script.
    if (m_hasTemporary && m_copiesRows && changesOld(effect, 0))
        m_emptied += keysOf(effect);
    else if (effect.kind == StatementEffect::Fills && effect.copiesRows)
        m_emptied -= keysOf(effect);
    // Once set, this stays set for the rest of the run, even in another database.
    m_copiesRows |= effect.copiesRows && !altersNew(effect);
    m_objects.follow(effect);
    m_hasTemporary |= !effect.objects.isEmpty() && m_objects.isTemporary(effect.objects.first());
    // With IF NOT EXISTS and the like the old object may still be there, so its name counts as
    // touched but not as made.
    const bool isOwn = effect.kind == StatementEffect::Drops
        || (effect.kind == StatementEffect::Makes && !effect.mayBeThere);
    for (const NamedObject &object : effect.objects) {
        m_touched.insert(object.name.toLower());
        if (isOwn)
            m_made.insert(object.name.toLower());
    }
}

// It has others of the same names.
void ScriptTrail::enterDatabase(const QString &place, bool isEmpty)
{
    // What was copied, emptied or is still owed is kept on purpose: mustGoOn() has to hold across
    // the change of database.
    m_objects = ScriptObjects(place);
    m_newPlace = isEmpty ? std::optional(place) : std::nullopt;
    m_touched.clear();
    m_made.clear();
}

void ScriptTrail::noteFilled(const QString &written)
{
    // Only the last part counts: shop.Orders is noted as orders. Rows alone do not make the table
    // the script's own, so m_made stays as it is.
    m_touched.insert(unquotedName(written.section(u'.', -1)).toLower());
}

void ScriptTrail::noteFailure(const StatementEffect &effect)
{
    m_isBroken = true;
    if (effect.kind == StatementEffect::Makes)
        m_owed -= keysOf(effect); // nothing more can be expected
    // A change that names nothing may have been the one that was to save the old rows, so it
    // counts as a failed copy.
    const bool isUnknown = effect.kind == StatementEffect::Changes && effect.objects.isEmpty();
    m_lacksCopy |= effect.copiesRows || isUnknown;
}

bool isNotThere(const Dialect &dialect, const EngineError &error)
{
    if (isPostgresFamilyType(dialect)) {
        static const QStringList states{u"3D000"_s, u"3F000"_s, u"42704"_s, u"42883"_s, u"42P01"_s};
        return states.contains(error.sqlState);
    }
    // SQLite reports a missing table under its general error code, so only the text tells it
    // apart.
    if (isSqliteType(dialect))
        return error.message.startsWith("no such "_L1);
    static const QList<int> mySqlNumbers{1008, 1051, 1091, 1305, 1360, 1539, 4091, 4092};
    static const QList<int> sqlServerNumbers{3701};
    static const QList<int> oracleNumbers{942, 1418, 1432, 1434, 2289, 4043, 4080, 12003};
    // The same number can mean different things on different servers, so the lists must not be
    // merged.
    return (isMySqlType(dialect)           ? mySqlNumbers
                : isSqlServerType(dialect) ? sqlServerNumbers
                                           : oracleNumbers)
        .contains(error.number);
}
