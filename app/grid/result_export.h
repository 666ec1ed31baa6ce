#pragma once

#include "grid/row_edits.h"
#include "grid/row_file.h"

// Writes the rows of a result to a file of the user's choice: the selected ones, else all. They are
// those of the moment when its dialog opens, whatever the grid shows later.
class ResultExport : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(QueryEditorState *editor READ editor WRITE setEditor REQUIRED)
    Q_PROPERTY(ResultModel *rows READ rows WRITE setRows REQUIRED)
    Q_PROPERTY(bool running READ isRunning NOTIFY changed)

public:
    using QObject::QObject;
    ~ResultExport() override;

    QueryEditorState *editor() const { return m_editor; }
    void setEditor(QueryEditorState *editor);
    ResultModel *rows() const { return m_rows; }
    void setRows(ResultModel *rows);
    bool isRunning() const { return m_stop != nullptr; }

    // A new name in the user's folder for documents; empty when there is none.
    Q_INVOKABLE static QString freshPath(const QString &format);
    // The path with the extension of the format in place of its own.
    Q_INVOKABLE static QString withFormat(const QString &path, const QString &format);
    // What will be in the file: "12 rows will be exported".
    Q_INVOKABLE QString countText(bool moreExist) const;
    Q_INVOKABLE QString editsText() const;

    // `askedFor` is the path that the system's dialog has already asked about.
    Q_INVOKABLE void start(const QString &path, const QString &askedFor, const QString &format,
                           const QString &delimiter, bool hasHeaders);
    Q_INVOKABLE void cancel();

Q_SIGNALS:
    void changed();
    void finished(qint64 rows, const QString &path);
    void failed(const QString &message);
    void cancelled();

private:
    QCoro::Task<void> run(QString path, QString askedFor, RowFileOptions options);

    QPointer<QueryEditorState> m_editor;
    Dialect m_dialect;
    QPointer<ResultModel> m_rows;
    ShownCells m_cells;
    RowOrder m_exported;
    bool m_isAll = true;
    qsizetype m_editedRows = 0; // among them
    std::shared_ptr<std::atomic_bool> m_stop;
};
