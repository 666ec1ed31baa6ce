#include "import_export/script_trail.h"

#include "sql/names.h"

using namespace Qt::StringLiterals;

bool ScriptTrail::takesAway(const StatementEffect &effect, qint64 end) const
{
    const bool mayTake
        = effect.kind == StatementEffect::Drops || effect.kind == StatementEffect::Changes;
    if (!m_isBroken || !mayTake)
        return false;
    const auto isLost = [&](const NamedObject &object) {
        const QString key = m_keys.keyOf(object);
        return !m_own.contains(key) && (m_lacksCopy || !m_look.isMadeAnew(key, end));
    };
    return effect.objects.isEmpty() || std::ranges::any_of(effect.objects, isLost);
}

void ScriptTrail::noteRun(const StatementEffect &effect)
{
    m_keys.follow(effect);
    const bool isOwn = effect.kind == StatementEffect::Drops
        || (effect.kind == StatementEffect::Makes && !effect.mayBeThere);
    for (const NamedObject &object : effect.objects) {
        m_touched.insert(object.name.toLower());
        if (!isOwn)
            continue;
        m_made.insert(object.name.toLower());
        m_own.insert(m_keys.keyOf(object));
    }
}

// It has others of the same names.
void ScriptTrail::enterDatabase()
{
    m_own.clear();
    m_touched.clear();
    m_made.clear();
}

void ScriptTrail::noteFilled(const QString &written)
{
    m_touched.insert(unquotedName(written.section(u'.', -1)).toLower());
}

void ScriptTrail::noteFailure(const StatementEffect &effect)
{
    m_isBroken = true;
    m_lacksCopy |= effect.copiesRows;
}

bool isNotThere(const Dialect &dialect, const EngineError &error)
{
    if (isPostgresFamilyType(dialect)) {
        static const QStringList states{u"3D000"_s, u"3F000"_s, u"42704"_s, u"42883"_s, u"42P01"_s};
        return states.contains(error.sqlState);
    }
    if (isSqliteType(dialect))
        return error.message.startsWith("no such "_L1);
    static const QList<int> mySqlNumbers{1008, 1051, 1091, 1305, 1360, 1539, 4091, 4092};
    static const QList<int> sqlServerNumbers{3701};
    static const QList<int> oracleNumbers{942, 1418, 1432, 1434, 2289, 4043, 4080, 12003};
    return (isMySqlType(dialect)           ? mySqlNumbers
                : isSqlServerType(dialect) ? sqlServerNumbers
                                           : oracleNumbers)
        .contains(error.number);
}
