#pragma once

#include "designer/column_edits.h"
#include "sessions/schema_change.h"

#include <QAbstractListModel>
#include <QQmlParserStatus>

// The table behind a form: read from the server, edited column by column, and written as the
// statement that the form shows and runs. The rows of the model are the columns that the form is
// about.
class TableDesignerState : public QAbstractListModel, public QQmlParserStatus
{
    Q_OBJECT
    QML_ELEMENT
    Q_INTERFACES(QQmlParserStatus)
    Q_PROPERTY(Task task MEMBER m_task REQUIRED)
    Q_PROPERTY(DatabaseSession *session MEMBER m_session REQUIRED)
    Q_PROPERTY(QString database MEMBER m_database REQUIRED)
    Q_PROPERTY(QString schema MEMBER m_schema REQUIRED)
    Q_PROPERTY(QString table MEMBER m_table)
    Q_PROPERTY(QString column MEMBER m_column)
    Q_PROPERTY(bool loaded READ isLoaded NOTIFY changed)
    Q_PROPERTY(QString errorText READ errorText NOTIFY changed)
    Q_PROPERTY(QString script READ script NOTIFY changed)
    Q_PROPERTY(bool touched READ isTouched NOTIFY changed)
    Q_PROPERTY(QString tableName READ tableName WRITE setTableName NOTIFY changed)
    Q_PROPERTY(QString writtenTableName READ writtenTableName NOTIFY changed)
    Q_PROPERTY(QString comment READ comment WRITE setComment NOTIFY changed)
    Q_PROPERTY(bool hasComments READ hasComments NOTIFY changed)
    Q_PROPERTY(int keyColumnCount READ keyColumnCount NOTIFY changed)
    Q_PROPERTY(int columnCount READ columnCount NOTIFY changed)
    Q_PROPERTY(QString columnReference READ columnReference NOTIFY changed)
    Q_PROPERTY(QString sourceType READ sourceType NOTIFY changed)
    Q_PROPERTY(bool copiesRows READ copiesRows WRITE setCopiesRows NOTIFY changed)
    Q_PROPERTY(bool counting READ isCounting NOTIFY changed)

public:
    enum Task { CreateTable, ModifyTable, ModifyColumn, AddColumn, DuplicateColumn };
    Q_ENUM(Task)
    enum Role {
        Name = Qt::UserRole,
        TypeText, // without its parameter
        Parameter,
        ParameterLabel, // empty: the type takes none
        IsPrimaryKey,
        HasDefault,
        HasCheck,
        FlagsOn, // a bit for each ColumnFlag
        FlagsEnabled,
        DefaultText,
        CheckText,
        Reference, // empty: none
        IsRemoved
    };

    using QAbstractListModel::QAbstractListModel;
    ~TableDesignerState() override;

    bool isLoaded() const { return m_isLoaded; }
    QString errorText() const { return m_errorText; } // why there is nothing to edit
    QString script() const { return m_script; }
    bool isTouched() const;
    QString tableName() const { return m_draft.name; }
    void setTableName(const QString &name);
    QString writtenTableName() const { return m_draft.writtenName(); }
    QString comment() const { return m_draft.comment; }
    void setComment(const QString &comment);
    bool hasComments() const;
    int keyColumnCount() const;
    int columnCount() const; // that stay
    QString columnReference() const; // forms of one column
    QString sourceType() const;
    bool copiesRows() const;
    void setCopiesRows(bool copies);
    bool isCounting() const { return m_isCounting; }

    Q_INVOKABLE void load();

    Q_INVOKABLE void setName(int row, const QString &name);
    Q_INVOKABLE QString writtenName(int row) const;
    Q_INVOKABLE void setParameter(int row, const QString &parameter);
    Q_INVOKABLE void setFlag(int row, int flag, bool isOn);
    Q_INVOKABLE QString flagHint(int row, int flag) const;
    Q_INVOKABLE void setDefault(int row, const QString &text);
    Q_INVOKABLE void setCheck(int row, const QString &text);
    Q_INVOKABLE QStringList typeChoices(int row) const;
    Q_INVOKABLE QString markedType(int row) const;
    Q_INVOKABLE void pickType(int row, const QString &type);
    // What the dialog of a foreign key begins with, and what it ends with.
    Q_INVOKABLE QVariantMap reference(int row) const;
    Q_INVOKABLE void setReference(int row, const QVariantMap &reference);

    Q_INVOKABLE int addColumn(); // its row
    // A column that stands is only marked.
    Q_INVOKABLE void removeColumn(int row);
    Q_INVOKABLE void restoreColumn(int row);
    Q_INVOKABLE void moveColumn(int from, int to);

    // Runs the text of the preview, unless somebody has changed the table. Before a column becomes
    // NOT NULL it asks with nullsFound().
    Q_INVOKABLE void save(SchemaChange *change, const QString &text);
    Q_INVOKABLE void run(SchemaChange *change, const QString &text);
    Q_INVOKABLE void cancel() { m_cancel.cancel(); }

    int rowCount(const QModelIndex &parent = {}) const override;
    QVariant data(const QModelIndex &index, int role) const override;
    QHash<int, QByteArray> roleNames() const override;

    void classBegin() override { }
    void componentComplete() override;

Q_SIGNALS:
    void changed();
    void reloaded(); // with the edits on the table's new state
    void nothingToDo(); // the text says so itself
    void nullsFound(qint64 count);

private:
    struct Reading
    {
        TableDefinition table;
        bool checksForeignKeys = false;
        bool hasStatistics = false;
    };

    static Reading readTable(const EngineCatalog &catalog, EngineSession &session,
                             const TableName &table);
    QCoro::Task<void> read();
    void take(const Reading &reading);
    void begin();
    QCoro::Task<void> countNulls(QPointer<SchemaChange> change, QString text);
    ColumnEdits edits() const;
    // A view that goes with its row asks for row -1 once more.
    bool hasRow(int row) const { return row >= 0 && row < rowCount(); }
    ColumnDraft &columnAt(int row);
    const ColumnDraft &columnAt(int row) const;
    int placeOf(int row) const { return rowsAreColumns() ? row : m_place; }
    bool rowsAreColumns() const { return m_task == CreateTable || m_task == ModifyTable; }
    template <typename Edit> void edit(int row, Edit change);
    void noteChange();

    Task m_task = CreateTable;
    QPointer<DatabaseSession> m_session;
    QString m_database;
    QString m_schema;
    QString m_table;
    QString m_column;

    DesignedServer m_server;
    TableDefinition m_definition;
    TableDraft m_draft;
    TableDraft m_first; // as the form began
    int m_place = 0; // forms of one column: where it stands in the draft
    QString m_script;
    QString m_errorText;
    CancelToken m_cancel;
    bool m_isLoaded = false;
    bool m_isHalfDone = false; // the last change was ours
    bool m_isCounting = false;
};
