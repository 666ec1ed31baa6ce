#include "schema/form_statements.h"

#include "sql/schemastatements.h"

QString FormStatements::createSchema(DatabaseSession *session, const QString &name) const
{
    return session ? buildCreateSchemaSql(session->dialect(), name.trimmed()) : QString();
}

QString FormStatements::nameProblem(DatabaseSession *session, const QString &name) const
{
    if (!session || !isNameTooLong(session->dialect(), name.trimmed()))
        return {};
    return isMySqlType(session->dialect())
        ? QStringLiteral("The server keeps 64 characters of a name")
        : QStringLiteral("The server keeps 63 bytes of a name");
}
