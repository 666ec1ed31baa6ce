#pragma once

#include <QObject>
#include <QPointer>
#include <QQuickItem>
#include <QQuickTextDocument>
#include <QTextBlockFormat>
#include <QTimer>
#include <qqmlregistration.h>

class LineLayout;
class QTextDocument;

// The text of one SQL editor. It belongs to the editor's owner and lives on without a view; while a
// view shows it, the text is that of the view's own document.
class SqlDocument : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(int lineCount READ lineCount NOTIFY edited)
    Q_PROPERTY(int length READ length NOTIFY edited)
    // In pixels, of the lines that a view has shown so far.
    Q_PROPERTY(qreal widestLine READ widestLine NOTIFY widestLineChanged)
    Q_PROPERTY(bool hasMarkedPart READ hasMarkedPart NOTIFY markChanged)

public:
    explicit SqlDocument(QObject *parent = nullptr);
    explicit SqlDocument(const QString &text, QObject *parent = nullptr);
    ~SqlDocument() override;

    // Exactly as it was typed, with line feeds for line ends.
    Q_INVOKABLE QString text() const;
    int lineCount() const;
    int length() const; // without reading the text
    qreal widestLine() const;
    Q_INVOKABLE int lineAt(int position) const;
    int lineStart(int line) const;
    // What stands in these lines, without reading the rest of the text.
    QString textOfLines(int first, int last) const;

    // Whether the user has marked some of the text in its view. All of it, or blanks, are no part.
    bool hasMarkedPart() const;
    int markedStart() const;
    int markedEnd() const;

    // To the clipboard, exactly as it was typed.
    Q_INVOKABLE void copy(int start, int end) const;
    // The clipboard's text takes the place of what stands there.
    Q_INVOKABLE void paste(int start, int end);

    // Moves the lines of this part to the right by one tab, or back, as one step for Undo.
    Q_INVOKABLE void indent(int start, int end, bool deeper);

    // As one step that Undo takes back. The cursor goes to the given place of the new text.
    Q_INVOKABLE void replaceText(const QString &text);
    // The same for a text that differs in white space only: the cursor stays behind its word.
    Q_INVOKABLE void replaceLayout(const QString &text);
    void replaceRange(int start, int length, const QString &text);

    // The view's document takes the text over; detach() takes it back before the view goes.
    Q_INVOKABLE void attach(QQuickTextDocument *document, qreal lineHeight);
    Q_INVOKABLE void detach();

Q_SIGNALS:
    void edited();
    void widestLineChanged();
    void markChanged();
    // Half a second after the last change: for all that reads the whole text.
    void settled();
    // The view puts its cursor there.
    void cursorWanted(int position);

private:
    void noteChange();
    void fill();
    void keepLineHeight(int start, int removed, int added);

    QPointer<QTextDocument> m_document;
    QPointer<QQuickItem> m_view; // knows the cursor
    QPointer<LineLayout> m_lines; // of a view that does not wrap them
    QTextBlockFormat m_lineFormat; // of one that does
    mutable QString m_text;
    mutable bool m_textIsOld = false;
    bool m_filling = false;
    QTimer m_settling;
};
