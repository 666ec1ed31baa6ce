/*
 * Answers the questions that forms for databases and schemas ask about a session's engine: which
 * statement to run, which fields make sense and whether a name will do. The object keeps no state,
 * so each answer rests on the arguments alone. A missing session gives an empty text or false,
 * except for the usual owner.
 */
#include "schema/form_statements.h"

#include "sql/schema_statements.h"

using namespace Qt::StringLiterals;

QString FormStatements::createSchema(DatabaseSession *session, const QString &name) const
{
    return session ? buildCreateSchemaSql(session->dialect(), name.trimmed()) : QString();
}

bool FormStatements::schemasAreUsers(DatabaseSession *session) const
{
    return session && isOracleType(session->dialect());
}

QString FormStatements::createDatabase(DatabaseSession *session, const QString &name,
                                       const QString &owner) const
{
    return session ? buildCreateDatabaseSql(session->dialect(), name.trimmed(), owner.trimmed())
                   : QString();
}

QString FormStatements::modifyDatabase(DatabaseSession *session, const QString &database,
                                       const QString &newName, const QString &owner) const
{
    // The typed names are trimmed, but the present one is taken exactly, as it must match what the
    // server has.
    return session
        ? buildModifyDatabaseSql(session->dialect(), database, newName.trimmed(), owner.trimmed())
        : QString();
}

QString FormStatements::engine(DatabaseSession *session) const
{
    return session ? QString::fromLatin1(session->profile().engine.row().engineType).toUpper()
                   : QString();
}

bool FormStatements::canRename(DatabaseSession *session) const
{
    // Covers the whole Postgres family, while the test for an owner below takes only Postgres
    // itself.
    return session
        && (isPostgresFamilyType(session->dialect()) || isSqlServerType(session->dialect()));
}

bool FormStatements::takesOwner(DatabaseSession *session) const
{
    return session
        && (session->dialect().engine == EngineId::Postgres || isSqlServerType(session->dialect()));
}

QString FormStatements::usualOwner(DatabaseSession *session) const
{
    // Any engine but SQL Server gets "postgres", as does a missing session.
    return session && isSqlServerType(session->dialect()) ? u"dbo"_s : u"postgres"_s;
}

bool FormStatements::isOneOf(const QString &typed, const QStringList &names) const
{
    // Both sides are simplified, so "  Sales   Data " matches "sales data". Blank input matches
    // nothing, even if the list holds an empty name.
    const QString wanted = typed.simplified();
    return !wanted.isEmpty() && std::ranges::any_of(names, [&wanted](const QString &name) {
        return name.simplified().compare(wanted, Qt::CaseInsensitive) == 0;
    });
}

QString FormStatements::nameProblem(DatabaseSession *session, const QString &name) const
{
    // Trimmed like the names in the statements, so that blanks around a name do not count.
    if (!session || !isNameTooLong(session->dialect(), name.trimmed()))
        return {};
    if (isSqlServerType(session->dialect()))
        return u"The server keeps 128 characters of a name"_s;
    // Bytes matter for the last text: 40 letters of two bytes each make 80 bytes.
    return isMySqlType(session->dialect()) ? u"The server keeps 64 characters of a name"_s
                                           : u"The server keeps 63 bytes of a name"_s;
}
