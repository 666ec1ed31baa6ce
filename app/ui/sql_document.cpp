#include "ui/sql_document.h"

#include "ui/line_layout.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QQuickItem>
#include <QTextBlock>
#include <QTextCursor>
#include <QTextDocument>

#include <algorithm>

using namespace Qt::StringLiterals;

SqlDocument::SqlDocument(QObject *parent)
    : SqlDocument(QString(), parent)
{ }

SqlDocument::SqlDocument(const QString &text, QObject *parent)
    : QObject(parent)
    , m_text(text)
{
    m_settling.setSingleShot(true);
    m_settling.setInterval(500);
    connect(&m_settling, &QTimer::timeout, this, &SqlDocument::settled);
}

SqlDocument::~SqlDocument() = default;

QString SqlDocument::text() const
{
    if (m_textIsOld && m_document) {
        // toPlainText() would turn non-breaking spaces into blanks and so change literals.
        m_text = m_document->toRawText();
        m_text.replace(QChar::ParagraphSeparator, u'\n');
        m_textIsOld = false;
    }
    return m_text;
}

int SqlDocument::lineCount() const
{
    return m_document ? m_document->blockCount() : int(m_text.count(u'\n')) + 1;
}

int SqlDocument::length() const
{
    // A document counts the end of its last line too.
    return m_document ? m_document->characterCount() - 1 : int(m_text.size());
}

int SqlDocument::lineAt(int position) const
{
    return m_document ? qMax(0, m_document->findBlock(position).blockNumber())
                      : int(QStringView(m_text).left(position).count(u'\n'));
}

int SqlDocument::lineStart(int line) const
{
    if (m_document)
        return m_document->findBlockByNumber(line).position();
    return line > 0 ? int(m_text.section(u'\n', 0, line - 1).size()) + 1 : 0;
}

QString SqlDocument::textOfLines(int first, int last) const
{
    if (!m_document)
        return m_text.section(u'\n', first, last);
    QString text;
    QTextBlock line = m_document->findBlockByNumber(first);
    for (int number = first; number <= last && line.isValid(); ++number, line = line.next()) {
        if (number > first)
            text += u'\n';
        text += line.text();
    }
    return text;
}

int SqlDocument::markedStart() const
{
    return m_document && m_view ? m_view->property("selectionStart").toInt() : 0;
}

int SqlDocument::markedEnd() const
{
    return m_document && m_view ? m_view->property("selectionEnd").toInt() : 0;
}

// Asked while the mark is drawn over the text, so it reads no more than it must.
bool SqlDocument::hasMarkedPart() const
{
    const auto hasInk = [this](int from, int to) {
        while (from < to && m_document->characterAt(from).isSpace())
            ++from;
        return from < to;
    };
    const int start = markedStart();
    const int end = markedEnd();
    return hasInk(start, end) && (hasInk(0, start) || hasInk(end, length()));
}

void SqlDocument::copy(int start, int end) const
{
    QGuiApplication::clipboard()->setText(text().sliced(start, end - start));
}

void SqlDocument::paste(int start, int end)
{
    if (const QString text = QGuiApplication::clipboard()->text(); !text.isEmpty())
        replaceRange(start, end - start, text);
}

void SqlDocument::indent(int start, int end, bool deeper)
{
    constexpr qsizetype width = 4;
    QTextCursor cursor(m_document);
    cursor.beginEditBlock();
    // A mark that ends at a line's beginning has nothing of that line.
    const QTextBlock last = m_document->findBlock(qMax(start, end - 1));
    for (QTextBlock line = m_document->findBlock(start);
         line.isValid() && line.blockNumber() <= last.blockNumber(); line = line.next()) {
        cursor.setPosition(line.position());
        const QString text = line.text();
        if (deeper && !text.isEmpty()) {
            cursor.insertText(u"\t"_s);
        } else if (!deeper) {
            qsizetype blanks = text.startsWith(u'\t') ? 1 : 0;
            while (!text.startsWith(u'\t') && blanks < qMin(width, text.size())
                   && text.at(blanks) == u' ')
                ++blanks;
            cursor.setPosition(line.position() + int(blanks), QTextCursor::KeepAnchor);
            cursor.removeSelectedText();
        }
    }
    cursor.endEditBlock();
}

void SqlDocument::replaceText(const QString &text)
{
    if (!m_document) {
        m_text = text;
        noteChange();
        return;
    }
    QTextCursor cursor(m_document);
    cursor.select(QTextCursor::Document);
    cursor.insertText(text);
    Q_EMIT cursorWanted(0);
}

// Where a place of the old text lies in the new one, which differs in white space only.
static int placeInLayout(QStringView before, int place, QStringView now)
{
    const auto isInk = [](QChar character) { return !character.isSpace(); };
    if (place == before.size())
        return int(now.size());
    auto inkLeft = std::count_if(before.begin(), before.begin() + place, isInk);
    int found = 0;
    for (; inkLeft > 0 && found < now.size(); ++found)
        inkLeft -= isInk(now.at(found));
    return found;
}

void SqlDocument::replaceLayout(const QString &text)
{
    const QString before = this->text();
    const int start = markedStart();
    const int end = markedEnd();
    const bool isCursorAtStart = m_view && m_view->property("cursorPosition") == start;
    int from = placeInLayout(before, start, text);
    const int to = end == start ? from : placeInLayout(before, end, text);
    while (from < to && text.at(from).isSpace()) // a mark begins with its word
        ++from;
    replaceText(text);
    if (m_view)
        QMetaObject::invokeMethod(m_view, "select", Q_ARG(int, isCursorAtStart ? to : from),
                                  Q_ARG(int, isCursorAtStart ? from : to));
}

void SqlDocument::replaceRange(int start, int length, const QString &text)
{
    if (!m_document) {
        replaceText(m_text.replace(start, length, text));
        return;
    }
    QTextCursor cursor(m_document);
    cursor.setPosition(start);
    cursor.setPosition(start + length, QTextCursor::KeepAnchor);
    cursor.insertText(text);
    Q_EMIT cursorWanted(cursor.position());
}

void SqlDocument::attach(QQuickTextDocument *document, qreal lineHeight)
{
    m_document = document->textDocument();
    m_view = qobject_cast<QQuickItem *>(document->parent());
    // A TextEdit draws only the lines in sight when its own `text` is set to a long one. Filled
    // through its document it would draw all of them anew at every key press.
    m_view->setFlag(QQuickItem::ItemObservesViewport);
    // Such an item draws lines above a selection twice, unless all in sight are drawn anew.
    connect(m_view, SIGNAL(selectedTextChanged()), m_view, SLOT(updateWholeDocument()));
    connect(m_view, SIGNAL(selectionStartChanged()), this, SIGNAL(markChanged()));
    connect(m_view, SIGNAL(selectionEndChanged()), this, SIGNAL(markChanged()));
    if (m_document->defaultTextOption().wrapMode() == QTextOption::NoWrap) {
        m_lines = new LineLayout(m_document, *m_view, lineHeight);
        connect(m_lines, &LineLayout::widestLineChanged, this, &SqlDocument::widestLineChanged);
        m_document->setDocumentLayout(m_lines);
    } else {
        m_lineFormat.setLineHeight(lineHeight, QTextBlockFormat::FixedHeight);
        connect(m_document, &QTextDocument::contentsChange, this, &SqlDocument::keepLineHeight);
    }
    fill();
    connect(m_document, &QTextDocument::contentsChanged, this, &SqlDocument::noteChange);
}

// Lines that the view takes from a drag or a middle click bring a format of their own.
void SqlDocument::keepLineHeight(int start, int, int added)
{
    const QTextBlock end = m_document->findBlock(start + added).next();
    for (QTextBlock line = m_document->findBlock(start); line.isValid() && line != end;
         line = line.next()) {
        if (line.blockFormat().lineHeightType() == QTextBlockFormat::FixedHeight)
            continue;
        QTextCursor cursor(m_document);
        cursor.setPosition(start);
        cursor.setPosition(qMin(start + added, length()), QTextCursor::KeepAnchor);
        cursor.joinPreviousEditBlock(); // Undo takes back both
        cursor.setBlockFormat(m_lineFormat);
        cursor.endEditBlock();
        return;
    }
}

qreal SqlDocument::widestLine() const
{
    return m_lines ? m_lines->widestLine() : 0;
}

void SqlDocument::fill()
{
    m_filling = true;
    m_document->setUndoRedoEnabled(false);
    QTextCursor cursor(m_document);
    // Set on the empty document: all later text takes it over, at no cost.
    cursor.setBlockFormat(m_lineFormat);
    cursor.insertText(m_text);
    m_document->setUndoRedoEnabled(true);
    m_filling = false;
}

void SqlDocument::detach()
{
    text();
    if (m_document)
        disconnect(m_document, nullptr, this, nullptr);
    m_document = nullptr;
}

void SqlDocument::noteChange()
{
    if (m_filling)
        return;
    m_textIsOld = m_document != nullptr;
    m_settling.start();
    Q_EMIT edited();
}
