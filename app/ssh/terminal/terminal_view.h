#pragma once

#include "ssh/terminal/terminal_mouse.h"
#include "ssh/terminal/terminal_picture.h"
#include "ssh/terminal/terminal_session.h"

#include <QQuickPaintedItem>
#include <QTimer>

// Shows a terminal as a grid of characters, and takes the keys and the mouse for it.
class TerminalView : public QQuickPaintedItem
{
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(TerminalSession *session READ session WRITE setSession NOTIFY sessionChanged)
    // Both as parts of all lines.
    Q_PROPERTY(double scrollPosition READ scrollPosition NOTIFY scrolled)
    Q_PROPERTY(double scrollSize READ scrollSize NOTIFY scrolled)
    Q_PROPERTY(bool hasSelection READ hasSelection NOTIFY selectionChanged)
    // For those who have the screen read out.
    Q_PROPERTY(QStringList visibleLines READ visibleLines NOTIFY visibleLinesChanged)
    Q_PROPERTY(double rowHeight READ rowHeight NOTIFY visibleLinesChanged)
    // What an input method is composing, and where.
    Q_PROPERTY(QString composedText READ composedText NOTIFY composedTextChanged)
    Q_PROPERTY(QRectF cursorRectangle READ cursorRectangle NOTIFY composedTextChanged)

public:
    explicit TerminalView(QQuickItem *parent = nullptr);

    TerminalSession *session() const { return m_session; }
    void setSession(TerminalSession *session);

    double scrollPosition() const;
    double scrollSize() const;
    Q_INVOKABLE void scrollTo(double position);

    bool hasSelection() const { return !m_selection.isEmpty(); }
    Q_INVOKABLE void copy() const;
    Q_INVOKABLE void paste();

    QStringList visibleLines() const { return m_visibleLines; }
    double rowHeight() const;
    QString composedText() const { return m_composedText; }
    QRectF cursorRectangle() const;

    void paint(QPainter *painter) override;

Q_SIGNALS:
    void sessionChanged();
    void scrolled();
    void selectionChanged();
    void visibleLinesChanged();
    void composedTextChanged();
    void menuRequested(QPointF place);

protected:
    bool event(QEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override;
    void inputMethodEvent(QInputMethodEvent *event) override;
    QVariant inputMethodQuery(Qt::InputMethodQuery query) const override;
    void mousePressEvent(QMouseEvent *event) override;
    void mouseMoveEvent(QMouseEvent *event) override;
    void mouseReleaseEvent(QMouseEvent *event) override;
    void mouseUngrabEvent() override;
    void mouseDoubleClickEvent(QMouseEvent *event) override;
    void hoverMoveEvent(QHoverEvent *event) override;
    void wheelEvent(QWheelEvent *event) override;
    void focusInEvent(QFocusEvent *event) override;
    void focusOutEvent(QFocusEvent *event) override;
    void geometryChange(const QRectF &newGeometry, const QRectF &oldGeometry) override;
    void itemChange(ItemChange change, const ItemChangeData &value) override;
    void updatePolish() override;

private:
    // Why a key is none of the shell's.
    enum class OwnKey { None, Copy, Paste, PageUp, PageDown, Menu, Leave };
    OwnKey ownKey(const QKeyEvent &event) const;

    void updateAll();
    void fitGrid();
    void drawChanges();
    void scrollBy(int64_t lines);
    void showLine(std::optional<int64_t> line);
    void type(const QByteArray &bytes);
    TerminalPlace placeAt(QPointF point, bool roundsUp) const;
    bool isOwnMouse(const QInputEvent &event) const;
    TerminalPointer pointerOf(const QSinglePointEvent &event) const;
    // Answer whether the program wanted to hear of it.
    template <typename Report> bool tellProgram(Report report);
    bool tellPress(const QMouseEvent &event);
    void tellMove(const QSinglePointEvent &event);
    void selectTo(QPointF point);
    void select(const TerminalRange &range);
    void dropStaleSelection(const TerminalEmulator &emulator);
    void tellVisibleLines();

    QPointer<TerminalSession> m_session;
    std::unique_ptr<TerminalPicture> m_picture;
    double m_ratio = 0; // of the picture
    std::vector<TerminalRowLook> m_drawn;
    std::vector<std::u32string> m_accents; // a copy, for drawing without the emulator

    // What the emulator said at the last frame.
    int64_t m_firstLine = 0;
    int64_t m_screenLine = 0;
    int m_columns = 0;
    int m_rows = 0;
    int m_layout = 0;
    TerminalPlace m_cursor;

    std::optional<int64_t> m_readLine; // the first visible line of somebody who scrolled back
    double m_wheelRest = 0;
    TerminalMouse m_mouse; // as far as the program takes part

    TerminalRange m_selection;
    std::string m_selectedText;
    TerminalRange m_grabbed; // where a selection by mouse began: a place, a word or a line
    enum { Characters, Words, Lines } m_unit = Characters;
    QTimer m_dragScroll;
    QPointF m_dragPoint;
    qint64 m_lastDoubleClick = 0;

    QString m_composedText;
    QStringList m_visibleLines;
    QTimer m_readOut;
};
