/*
 * Reads the DDL for one node of the schema tree through the session's adapter and hands it to the
 * page with the loaded signal. The page sets the properties and calls load, which starts the
 * coroutine that does the work. The whole script stays here for copying, while the page may get
 * only its beginning.
 */
#include "schema/ddl_viewer.h"

#include "editor/query_editors.h"
#include "flow/flow.h"
#include "flow/on_worker.h"
#include "sql/names.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QQmlEngine>

using namespace Qt::StringLiterals;

DdlViewer::~DdlViewer()
{
    // A read that is still running gave this token to the adapter.
    m_cancel.cancel();
}

void DdlViewer::load()
{
    // The flag is set before the first wait in read, so a call during a run does nothing.
    if (!m_loading)
        startFlow("Generating DDL failed", read());
}

static DdlScope scopeOf(const QString &kind, const QString &schema, const QString &name,
                        const QString &routineType)
{
    // An empty scope stands for the whole database.
    if (kind == "Database"_L1)
        return {};
    if (kind == "Schema"_L1)
        return {.schema = name};
    static const QHash<QString, ObjectKind> kinds{
        {u"Table"_s, ObjectKind::Table},
        {u"View"_s, ObjectKind::View},
        {u"Sequence"_s, ObjectKind::Sequence},
        {u"Routine"_s, ObjectKind::Routine},
    };
    const auto found = kinds.constFind(kind);
    // Thrown inside the try block of read, so it reaches the page as the error text.
    if (found == kinds.constEnd())
        throw EngineError(EngineError::NotSupported, u"Unknown object type: "_s + kind);
    const bool isUntyped = *found == ObjectKind::Routine && routineType.isEmpty();
    return {.object = SchemaObject{*found, schema, name, isUntyped ? u"FUNCTION"_s : routineType}};
}

QCoro::Task<void> DdlViewer::read()
{
    m_cancel = CancelToken();
    m_loading = true;
    m_errorText.clear();
    Q_EMIT changed();
    try {
        DdlScope scope = scopeOf(m_kind, m_schema, m_name, m_routineType);
        const QPointer<DatabaseAdapter> adapter = m_session ? m_session->adapter() : nullptr;
        if (!adapter)
            throw notConnectedError();
        // Shared with the lambda, so that the worker still has its text if the viewer goes while
        // it joins.
        const auto ddl = std::make_shared<DdlText>();
        *ddl = co_await whileAlive(this, adapter->ddl(m_database, std::move(scope), m_cancel));
        // Thousands of tables make a text that takes its time.
        const auto join = [ddl] { return ddl->takeText(); };
        m_text = co_await whileAlive(this, onWorker(join));
        m_missing = ddl->missing.join(QLatin1Char('\n'));
    } catch (const EngineError &error) {
        m_errorText = error.message;
    }
    m_loading = false;
    // After an error the page gets no loaded signal, only the error text.
    if (!m_errorText.isEmpty()) {
        Q_EMIT changed();
        co_return;
    }
    if (m_kind == "Database"_L1) {
        m_text.prepend(commentLine(u"DDL for database: "_s + m_name) + u"\n-- Generated at: "_s
                       + QDateTime::currentDateTime().toString(Qt::ISODate) + u"\n\n"_s);
    }
    // A long text is cut after a line break, so that no statement line is shown in half. With the
    // last break at index 1,048,500, the page gets 1,048,501 characters.
    m_isCut = m_text.size() > shownLength;
    Q_EMIT changed();
    Q_EMIT loaded(m_isCut ? m_text.left(m_text.lastIndexOf(QLatin1Char('\n'), shownLength) + 1)
                          : m_text);
}

void DdlViewer::copyAll()
{
    QGuiApplication::clipboard()->setText(m_text);
}

void DdlViewer::openInEditor()
{
    // A cut script is not opened, though copyAll still gives it whole.
    if (!m_session || m_isCut)
        return;
    engineObject<QueryEditors>(qmlEngine(this))
        ->editorOf(m_session)
        ->addTab(m_text, m_database, m_name);
}
