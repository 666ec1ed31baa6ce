#pragma once

#include "engines/catalog.h"
#include "sessions/database_session.h"

#include <QAbstractListModel>
#include <QQmlParserStatus>

// The columns of a table as the fields of a new row, and the INSERT that they make.
class InsertRowForm : public QAbstractListModel, public QQmlParserStatus
{
    Q_OBJECT
    QML_ELEMENT
    Q_INTERFACES(QQmlParserStatus)
    Q_PROPERTY(DatabaseSession *session MEMBER m_session REQUIRED)
    Q_PROPERTY(QString database MEMBER m_database REQUIRED)
    Q_PROPERTY(QString schema MEMBER m_schema REQUIRED)
    Q_PROPERTY(QString table MEMBER m_table REQUIRED)
    Q_PROPERTY(bool loading READ isLoading NOTIFY changed)
    Q_PROPERTY(QString errorText READ errorText NOTIFY changed)
    Q_PROPERTY(QString statement READ statement NOTIFY changed)
    Q_PROPERTY(bool ready READ isReady NOTIFY changed)
    Q_PROPERTY(bool touched READ isTouched NOTIFY changed)

public:
    enum Role {
        Name = Qt::UserRole,
        DataType,
        IsPrimaryKey,
        IsForeignKey,
        Included,
        Value,
        IsRaw,
        Hint // what to enter
    };

    using QAbstractListModel::QAbstractListModel;

    bool isLoading() const { return m_isLoading; }
    QString errorText() const { return m_errorText; } // why there are no columns
    QString statement() const;
    bool isReady() const; // a column is included
    bool isTouched() const { return m_isTouched; }

    // Where typing begins; the first row when no column is included.
    Q_INVOKABLE int firstIncluded() const;
    Q_INVOKABLE void setIncluded(int row, bool included);
    Q_INVOKABLE void setValue(int row, const QString &text);
    Q_INVOKABLE void setRaw(int row, bool isRaw);
    Q_INVOKABLE QStringList presets(int row) const;
    Q_INVOKABLE void applyPreset(int row, int preset); // by its place among them
    // Shows the beginning of the table, after the row is in.
    Q_INVOKABLE QString firstRowsStatement() const;

    int rowCount(const QModelIndex &parent = {}) const override;
    QVariant data(const QModelIndex &index, int role) const override;
    QHash<int, QByteArray> roleNames() const override;

    void classBegin() override { }
    void componentComplete() override;

Q_SIGNALS:
    void changed();

private:
    struct Field
    {
        ColumnSummary column;
        bool isIncluded = false;
        QString text;
        bool isRaw = false;
    };

    QCoro::Task<void> load();
    Dialect dialect() const;
    void noteChange(int row);

    QPointer<DatabaseSession> m_session;
    QString m_database;
    QString m_schema;
    QString m_table;
    QList<Field> m_fields;
    bool m_isLoading = true;
    bool m_isTouched = false;
    QString m_errorText;
};
