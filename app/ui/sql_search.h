#pragma once

#include "ui/sql_document.h"

#include <QList>
#include <QVariant>

// Finds and replaces a text in a SqlDocument, letter case aside. Positions of the whole text are
// searched when they are needed, never at a key press.
class SqlSearch : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(SqlDocument *document READ document WRITE setDocument NOTIFY documentChanged)
    Q_PROPERTY(QString query READ query WRITE setQuery NOTIFY matchesChanged)
    Q_PROPERTY(int count READ count NOTIFY matchesChanged)
    Q_PROPERTY(int current READ current NOTIFY matchesChanged)

public:
    explicit SqlSearch(QObject *parent = nullptr);

    SqlDocument *document() const { return m_document; }
    void setDocument(SqlDocument *document);
    QString query() const { return m_query; }
    void setQuery(const QString &query);
    int count() const { return int(m_matches.size()); }
    int current() const { return m_current; } // -1: there is none

    Q_INVOKABLE void nextMatch();
    Q_INVOKABLE void previousMatch();
    Q_INVOKABLE void replaceCurrent(const QString &replacement);
    Q_INVOKABLE void replaceAll(const QString &replacement);
    // The start of the current match; -1 when there is none.
    Q_INVOKABLE int currentPosition() const;
    // Where matches begin in the given lines: what a view marks.
    Q_INVOKABLE QVariantList matchesInLines(int first, int last) const;

Q_SIGNALS:
    void documentChanged();
    void matchesChanged();

private:
    static QList<int> search(QStringView text, QStringView query);
    void searchWholeText();
    void searchAgainIfOld();
    void step(int by);

    QPointer<SqlDocument> m_document;
    QString m_query;
    QList<int> m_matches;
    int m_current = -1;
    bool m_isOld = false;
};
