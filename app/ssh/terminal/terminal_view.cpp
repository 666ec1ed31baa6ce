/*
 * Draws a session's character grid and turns keys, input methods, clipboard and mouse into bytes
 * for the program, or into scrolling and selecting in the view itself. Changes ask for a polish;
 * updatePolish then fits the grid, copies rows and line numbers out of the emulator and redraws
 * the rows that differ, and paint shows the finished picture. Between frames the event handlers
 * work with the line numbers of the last frame. Lines are counted through scrollback and screen
 * together, and an empty m_readLine means that the view follows the live screen.
 */
#include "ssh/terminal/terminal_view.h"

#include "ssh/terminal/terminal_keys.h"
#include "ssh/terminal/terminal_text.h"

#include <QAccessible>
#include <QClipboard>
#include <QGuiApplication>
#include <QPainter>
#include <QQuickWindow>
#include <QStyleHints>

using namespace std::chrono_literals;

// The margin on each side, in the item's units and not in device pixels. Drawing, fitting and the
// mapping of the mouse must all use the same one, or clicks would miss their characters.
static constexpr int inset = 8;

TerminalView::TerminalView(QQuickItem *parent)
    : QQuickPaintedItem(parent)
{
    setFlags(ItemHasContents | ItemAcceptsInputMethod | ItemIsFocusScope);
    setAcceptedMouseButtons(Qt::LeftButton | Qt::MiddleButton | Qt::RightButton);
    setAcceptHoverEvents(true);
    // Qt need not clear what lies beneath, so paint has to cover the whole rectangle itself.
    setOpaquePainting(true);
    setActiveFocusOnTab(true);
    setCursor(Qt::IBeamCursor);
    m_dragScroll.setInterval(50ms);
    // Runs while a drag is held above or below the view. A resting pointer sends no moves, so the
    // last point is used again, at 20 lines a second. Scrolling comes first, because the same
    // point then stands for a new line.
    connect(&m_dragScroll, &QTimer::timeout, this, [this] {
        scrollBy(m_dragPoint.y() < 0 ? -1 : 1);
        selectTo(m_dragPoint);
    });
    m_readOut.setSingleShot(true);
    m_readOut.setInterval(200ms);
    connect(&m_readOut, &QTimer::timeout, this, &TerminalView::tellVisibleLines);
}

void TerminalView::setSession(TerminalSession *session)
{
    if (m_session == session)
        return;
    // Also drops the lambda below, as it was connected with this view as its context.
    if (m_session)
        m_session->disconnect(this);
    m_session = session;
    m_mouse = {};
    // With no rows remembered, the next frame counts as new and draws every row.
    m_drawn.clear();
    if (m_session) {
        connect(m_session, &TerminalSession::changed, this, &QQuickItem::polish);
        connect(m_session, &TerminalSession::stateChanged, this, [this] {
            if (m_session->state() == TerminalSession::Connecting)
                showLine(std::nullopt); // whoever connects again wants to go on there
            polish();
        });
    }
    polish();
    Q_EMIT sessionChanged();
}

void TerminalView::geometryChange(const QRectF &newGeometry, const QRectF &oldGeometry)
{
    QQuickPaintedItem::geometryChange(newGeometry, oldGeometry);
    updateAll();
    polish();
}

void TerminalView::itemChange(ItemChange change, const ItemChangeData &value)
{
    QQuickPaintedItem::itemChange(change, value);
    // updatePolish does nothing while the view is hidden or without a window, so what was missed
    // must be asked for again here.
    if (change == ItemVisibleHasChanged || change == ItemDevicePixelRatioHasChanged
        || change == ItemSceneChange)
        polish();
}

// An update without an area would be forgotten as soon as one with an area follows it.
void TerminalView::updateAll()
{
    update(boundingRect().toAlignedRect());
}

// Once a frame at most: so often the server hears of a new size, and so often changes are drawn.
void TerminalView::updatePolish()
{
    if (!m_session || !window() || !isVisible())
        return;
    // Must come before drawChanges, which needs the picture made here and should read the grid in
    // its new size.
    fitGrid();
    drawChanges();
}

void TerminalView::fitGrid()
{
    const double ratio = window()->effectiveDevicePixelRatio();
    // The ratio starts at 0, so the first frame always makes a picture. Later a window on another
    // screen gets a new one, since cells are measured in device pixels.
    if (m_ratio != ratio) {
        m_ratio = ratio;
        m_picture = std::make_unique<TerminalPicture>(ratio);
        m_drawn.clear();
    }
    // A view of 816 by 496 at ratio 2 leaves 1600 by 960 device pixels; cells of 16 by 32 then
    // give 100 columns and 30 rows. A remainder smaller than a cell stays empty.
    const QSizeF room = QSizeF(width() - 2 * inset, height() - 2 * inset) * m_ratio;
    const QSize cell = m_picture->cellSize();
    const TerminalSize size{int(room.width()) / cell.width(), int(room.height()) / cell.height()};
    // During layout a view may have no width at all, which makes the room negative. The session
    // then keeps the size it had.
    if (size.columns >= 2 && size.rows >= 1)
        m_session->resize(size);
}

void TerminalView::drawChanges()
{
    m_session->terminal().noteSeen();
    std::vector<TerminalRowLook> rows;
    // Copies all that drawing needs, so that the slower work on the picture is done after the
    // emulator is released from this call.
    m_session->terminal().use([&](const TerminalEmulator &emulator) {
        // The empty range given to select keeps it from entering use a second time from in here.
        if (std::exchange(m_layout, emulator.layout()) != emulator.layout()) {
            // Lines have other numbers now.
            select({});
            m_readLine.reset();
        }
        m_firstLine = emulator.firstLine();
        m_screenLine = emulator.screenLine();
        m_rows = emulator.rows();
        m_cursor = emulator.cursor();
        m_columns = emulator.columns();
        if (m_readLine && *m_readLine >= m_screenLine)
            m_readLine.reset();
        if (m_readLine)
            m_readLine = std::max(*m_readLine, m_firstLine);
        // Needs the line numbers taken above, and must come before the rows are filled, or a
        // selection that is gone would be painted once more.
        dropStaleSelection(emulator);

        const auto &accents = emulator.accents();
        m_accents.insert(m_accents.end(), accents.begin() + std::ptrdiff_t(m_accents.size()),
                         accents.end());
        // Relies on the order of the session's states: those after Connected have no cursor.
        const bool showsCursor
            = emulator.isCursorVisible() && m_session->state() <= TerminalSession::Connected;
        const int64_t top = m_readLine.value_or(m_screenLine);
        rows.resize(size_t(m_rows));
        for (int i = 0; i < m_rows; ++i) {
            TerminalRowLook &look = rows[size_t(i)];
            const int64_t line = top + i;
            look.row = emulator.row(line);
            // Part of each row's look, so that a switch makes every row differ and be redrawn.
            look.isInverse = emulator.isInverse();
            if (line >= m_selection.begin.line && line <= m_selection.end.line
                && !m_selection.isEmpty()) {
                look.selectedFrom = line == m_selection.begin.line ? m_selection.begin.column : 0;
                look.selectedTo = line == m_selection.end.line ? m_selection.end.column : m_columns;
            }
            // When scrolled back far enough, no visible row matches and no cursor is drawn.
            if (showsCursor && line == m_cursor.line) {
                look.cursorColumn = m_cursor.column;
                look.cursor = hasActiveFocus() ? TerminalRowLook::Block : TerminalRowLook::Frame;
            }
        }
    });

    const QSize before = m_picture->image().size();
    m_picture->resize(m_columns, m_rows);
    // A changed number of rows or size of the image makes the old comparison worthless. Rows
    // cleared by setSession or fitGrid end up here too.
    const bool isNew = m_drawn.size() != rows.size() || before != m_picture->image().size();
    QRect changed;
    for (int i = 0; i < m_rows; ++i) {
        // isNew has to be asked first: m_drawn may be shorter than the rows then.
        if (!isNew && m_drawn[size_t(i)] == rows[size_t(i)])
            continue;
        m_picture->drawRow(i, rows[size_t(i)], m_accents);
        const double top = inset + i * rowHeight();
        // Rounded outwards, as rows can end between whole units: 25 pixels at ratio 1.5 are 16.67
        // high, so row 1 reaches from 24.67 to 41.33 and 24 to 42 is updated. Several changed rows
        // are united to one rectangle with all between them.
        changed |= QRectF(0, top, width(), rowHeight()).toAlignedRect();
    }
    m_drawn = std::move(rows);
    if (isNew)
        updateAll();
    else if (!changed.isEmpty())
        update(changed);
    if (isNew || !changed.isEmpty()) {
        // A running timer is left alone. Were it restarted by each change, steady output would put
        // off the reading for as long as it lasts.
        if (QAccessible::isActive() && !m_readOut.isActive())
            m_readOut.start();
        Q_EMIT scrolled();
    }
}

void TerminalView::paint(QPainter *painter)
{
    painter->fillRect(boundingRect(), QColor(ordinaryGround));
    // Until a first frame with a session there is no picture, and the plain ground is all that
    // shows.
    if (!m_picture)
        return;
    QImage image = m_picture->image();
    // Makes an image 1600 pixels wide at ratio 2 cover 800 units, pixel for pixel.
    image.setDevicePixelRatio(m_ratio);
    painter->drawImage(QPointF(inset, inset), image);
}

double TerminalView::rowHeight() const
{
    return m_picture ? m_picture->cellSize().height() / m_ratio : 0;
}

double TerminalView::scrollPosition() const
{
    // All lines from the oldest to the foot of the screen. With the oldest at 100, the screen at
    // 1060 and 40 rows these are 1000; following the screen gives 0.96 here and 0.04 in
    // scrollSize, together 1.
    const double lines = double(m_screenLine + m_rows - m_firstLine);
    return lines > 0 ? double(m_readLine.value_or(m_screenLine) - m_firstLine) / lines : 0;
}

double TerminalView::scrollSize() const
{
    const double lines = double(m_screenLine + m_rows - m_firstLine);
    return lines > 0 ? m_rows / lines : 1;
}

void TerminalView::scrollTo(double position)
{
    const double lines = double(m_screenLine + m_rows - m_firstLine);
    showLine(m_firstLine + std::llround(position * lines));
}

void TerminalView::scrollBy(int64_t lines)
{
    showLine(m_readLine.value_or(m_screenLine) + lines);
}

void TerminalView::showLine(std::optional<int64_t> line)
{
    // Raised to the oldest line first and compared with the screen after that. Without any
    // scrollback both are the same line, and the view goes on following.
    if (line)
        line = std::max(*line, m_firstLine);
    if (line && *line >= m_screenLine)
        line.reset();
    m_readLine = line;
    polish();
}

// Shared by event and keyPressEvent, so that a key claimed from the shortcuts is also the one
// acted on.
TerminalView::OwnKey TerminalView::ownKey(const QKeyEvent &event) const
{
    const bool hasShell = m_session && m_session->state() <= TerminalSession::Connected;
    // Keys of the number pad carry this modifier and would fail the exact comparisons below.
    const Qt::KeyboardModifiers held = event.modifiers() & ~Qt::KeypadModifier;
#ifdef Q_OS_MACOS
    const Qt::KeyboardModifiers clipboardKeys = Qt::ControlModifier; // Command
#else
    // With Shift, because Control and C alone must reach the shell.
    const Qt::KeyboardModifiers clipboardKeys = Qt::ControlModifier | Qt::ShiftModifier;
#endif
    switch (event.key()) {
    case Qt::Key_C:
        return held == clipboardKeys ? OwnKey::Copy : OwnKey::None;
    case Qt::Key_V:
        return held == clipboardKeys ? OwnKey::Paste : OwnKey::None;
    case Qt::Key_Insert:
        return held == Qt::ShiftModifier ? OwnKey::Paste : OwnKey::None;
    case Qt::Key_PageUp:
        return held == Qt::ShiftModifier ? OwnKey::PageUp : OwnKey::None;
    case Qt::Key_PageDown:
        return held == Qt::ShiftModifier ? OwnKey::PageDown : OwnKey::None;
    case Qt::Key_Tab:
    case Qt::Key_Backtab:
        // A shell needs Tab for itself. Control frees it, and so does the lack of a shell;
        // otherwise the keyboard could not leave the view.
        return !hasShell || held & controlKey ? OwnKey::Leave : OwnKey::None;
    case Qt::Key_Menu:
        return OwnKey::Menu;
    }
    return OwnKey::None;
}

bool TerminalView::event(QEvent *event)
{
    // Else Escape would close the workspace, and shortcuts of the window would take keys away.
    if (event->type() == QEvent::ShortcutOverride) {
        const auto &key = static_cast<const QKeyEvent &>(*event);
        // Asks just whether the key gives bytes at all; keyPressEvent looks up the real mode of
        // the cursor keys.
        if (ownKey(key) != OwnKey::None || !mapTerminalKey(key, false).isEmpty()) {
            event->accept();
            return true;
        }
    }
    return QQuickPaintedItem::event(event);
}

void TerminalView::keyPressEvent(QKeyEvent *event)
{
    switch (ownKey(*event)) {
    case OwnKey::Copy:
        return copy();
    case OwnKey::Paste:
        return paste();
    case OwnKey::PageUp:
        // One row less than the screen, so that a line stays in sight: 23 of 24. At least 1, for a
        // grid of a single row.
        return scrollBy(-std::max(1, m_rows - 1));
    case OwnKey::PageDown:
        return scrollBy(std::max(1, m_rows - 1));
    case OwnKey::Menu:
        Q_EMIT menuRequested(cursorRectangle().bottomLeft());
        return;
    case OwnKey::Leave: {
        const bool isForward = event->key() == Qt::Key_Tab;
        nextItemInFocusChain(isForward)->forceActiveFocus(isForward ? Qt::TabFocusReason
                                                                    : Qt::BacktabFocusReason);
        return;
    }
    case OwnKey::None:
        break;
    }
    const bool hasApplicationCursorKeys
        = m_session && m_session->terminal().use([](const TerminalEmulator &emulator) {
              return emulator.hasApplicationCursorKeys();
          });
    const QByteArray bytes = mapTerminalKey(*event, hasApplicationCursorKeys);
    if (bytes.isEmpty())
        event->ignore();
    else
        type(bytes);
}

// Keys, pasted text and input methods all pass through here and bring the view back to the live
// screen. Mouse reports go through tellProgram and leave it where it is.
void TerminalView::type(const QByteArray &bytes)
{
    if (!m_session || bytes.isEmpty())
        return;
    showLine(std::nullopt);
    m_session->type(bytes);
}

// Dead keys and input methods bring their characters here.
void TerminalView::inputMethodEvent(QInputMethodEvent *event)
{
    // Empty while something is still being composed; type then returns before it scrolls.
    type(event->commitString().toUtf8());
    if (std::exchange(m_composedText, event->preeditString()) != event->preeditString())
        Q_EMIT composedTextChanged();
}

QVariant TerminalView::inputMethodQuery(Qt::InputMethodQuery query) const
{
    switch (query) {
    case Qt::ImEnabled:
        return true;
    case Qt::ImHints:
        // Passwords are typed here as well, so a keyboard should neither learn nor alter the text.
        return int(Qt::ImhNoPredictiveText | Qt::ImhNoAutoUppercase | Qt::ImhSensitiveData);
    case Qt::ImCursorRectangle:
        return cursorRectangle();
    default:
        return QQuickPaintedItem::inputMethodQuery(query);
    }
}

QRectF TerminalView::cursorRectangle() const
{
    if (!m_picture)
        return {};
    const QSizeF cell = QSizeF(m_picture->cellSize()) / m_ratio;
    // Counted from the first visible line, so it can lie below the view for somebody who scrolled
    // back.
    const int64_t row = m_cursor.line - m_readLine.value_or(m_screenLine);
    return {inset + m_cursor.column * cell.width(), inset + double(row) * cell.height(),
            cell.width(), cell.height()};
}

void TerminalView::copy() const
{
    // Takes the text kept since the selection was made, without asking the emulator again.
    if (hasSelection())
        QGuiApplication::clipboard()->setText(QString::fromStdString(m_selectedText));
}

void TerminalView::paste()
{
    if (!m_session)
        return;
    const bool isBracketed = m_session->terminal().use(
        [](const TerminalEmulator &emulator) { return emulator.hasBracketedPaste(); });
    const QString text = QGuiApplication::clipboard()->text();
    if (!text.isEmpty())
        type(pastedText(text, isBracketed));
}

// Rounding up finds the gap nearest to the pointer, for selecting; otherwise it is the cell under
// it. In cells 8 wide, x = 37 is 3.625 cells in: column 3, or 4 when rounded up. The row is held
// to the visible ones, the column has no upper limit.
TerminalPlace TerminalView::placeAt(QPointF point, bool roundsUp) const
{
    if (!m_picture)
        return {};
    const QSizeF cell = QSizeF(m_picture->cellSize()) / m_ratio;
    const auto row = int64_t(std::floor((point.y() - inset) / cell.height()));
    const double column = (point.x() - inset) / cell.width() + (roundsUp ? 0.5 : 0);
    return {m_readLine.value_or(m_screenLine) + std::clamp<int64_t>(row, 0, m_rows - 1),
            std::max(0, int(std::floor(column)))};
}

// Shift keeps the mouse from the program, and so does a look at what has scrolled out: there is
// nothing that the program could point to.
bool TerminalView::isOwnMouse(const QInputEvent &event) const
{
    return !m_session || m_readLine || event.modifiers() & Qt::ShiftModifier;
}

TerminalPointer TerminalView::pointerOf(const QSinglePointEvent &event) const
{
    const TerminalPlace place = placeAt(event.position(), false);
    // Programs count from the top of their screen. A release may come while the view is scrolled
    // back, and its negative row becomes 0.
    return {std::clamp(place.column, 0, std::max(0, m_columns - 1)),
            int(std::max<int64_t>(0, place.line - m_screenLine)), event.modifiers()};
}

template <typename Report> bool TerminalView::tellProgram(Report report)
{
    if (!m_session)
        return false;
    // The report sees which mouse events the program wants at this moment. No bytes mean that it
    // wants none, and the caller may act itself.
    const QByteArray bytes = m_session->terminal().use(report);
    m_session->send(bytes);
    return !bytes.isEmpty();
}

bool TerminalView::tellPress(const QMouseEvent &event)
{
    return !isOwnMouse(event) && tellProgram([&](const TerminalEmulator &emulator) {
        return m_mouse.press(event.button(), pointerOf(event), emulator);
    });
}

void TerminalView::tellMove(const QSinglePointEvent &event)
{
    tellProgram(
        [&](const TerminalEmulator &emulator) { return m_mouse.move(pointerOf(event), emulator); });
}

void TerminalView::mousePressEvent(QMouseEvent *event)
{
    forceActiveFocus(Qt::MouseFocusReason);
    if (!m_session)
        return;
    if (tellPress(*event))
        return select({});
    if (event->button() == Qt::MiddleButton)
        return event->ignore();
    if (event->button() == Qt::RightButton) {
        Q_EMIT menuRequested(event->position());
        return;
    }
    // Qt knows no triple click, so it is told by time: with an interval of 400 ms, a press 250 ms
    // after the double click takes the line. The time is then zeroed, so that one double click
    // leads to one such line.
    const bool isThirdClick = qint64(event->timestamp()) - m_lastDoubleClick
        < QGuiApplication::styleHints()->mouseDoubleClickInterval();
    if (m_lastDoubleClick != 0 && isThirdClick) {
        m_lastDoubleClick = 0;
        m_unit = Lines;
        m_grabbed = m_session->terminal().use([&](const TerminalEmulator &emulator) {
            return lineAt(emulator, placeAt(event->position(), false));
        });
        return select(m_grabbed);
    }
    m_unit = Characters;
    const TerminalPlace place = placeAt(event->position(), true);
    // An empty range at the gap; selectTo stretches it from there.
    m_grabbed = {place, place};
    select({});
}

void TerminalView::mouseDoubleClickEvent(QMouseEvent *event)
{
    if (tellPress(*event) || !m_session || event->button() != Qt::LeftButton)
        return;
    m_lastDoubleClick = qint64(event->timestamp());
    m_unit = Words;
    m_grabbed = m_session->terminal().use([&](const TerminalEmulator &emulator) {
        return wordAt(emulator, placeAt(event->position(), false));
    });
    select(m_grabbed);
}

void TerminalView::mouseMoveEvent(QMouseEvent *event)
{
    // A button that the program was told of stays the program's until its release, even if Shift
    // is pressed meanwhile.
    if (m_mouse.isHeld())
        return tellMove(*event);
    // The button for the menu is held by a hand that moves a little too.
    if (!(event->buttons() & Qt::LeftButton))
        return;
    m_dragPoint = event->position();
    if (m_dragPoint.y() < 0 || m_dragPoint.y() > height())
        m_dragScroll.start();
    else
        m_dragScroll.stop();
    selectTo(m_dragPoint);
}

void TerminalView::hoverMoveEvent(QHoverEvent *event)
{
    event->ignore(); // what lies behind hears of it too
    if (!isOwnMouse(*event))
        tellMove(*event);
}

void TerminalView::mouseReleaseEvent(QMouseEvent *event)
{
    m_dragScroll.stop();
    // Doesn't ask isOwnMouse: a program that heard of the press must hear of the release too, with
    // Shift held or not.
    tellProgram([&](const TerminalEmulator &emulator) {
        return m_mouse.release(event->button(), pointerOf(*event), emulator);
    });
}

// A dialog that opens meanwhile takes the mouse, and no release comes.
void TerminalView::mouseUngrabEvent()
{
    m_dragScroll.stop();
    tellProgram([this](const TerminalEmulator &emulator) { return m_mouse.releaseAll(emulator); });
}

void TerminalView::selectTo(QPointF point)
{
    if (!m_session)
        return;
    TerminalRange here;
    if (m_unit == Characters) {
        here.begin = here.end = placeAt(point, true);
    } else {
        here = m_session->terminal().use([&](const TerminalEmulator &emulator) {
            const TerminalPlace place = placeAt(point, false);
            return m_unit == Words ? wordAt(emulator, place) : lineAt(emulator, place);
        });
    }
    // The grabbed piece stays selected whichever way the drag goes: from a word at 10 to 15 back
    // to one at 2 to 6, the selection is 2 to 15.
    select({std::min(m_grabbed.begin, here.begin), std::max(m_grabbed.end, here.end)});
}

void TerminalView::select(const TerminalRange &range)
{
    if (m_selection == range)
        return;
    m_selection = range;
    m_selectedText.clear();
    // The text is kept for copy and for dropStaleSelection to compare with. A range that isn't
    // empty needs a session, which the callers make sure of.
    if (!range.isEmpty())
        m_selectedText = m_session->terminal().use(
            [&range](const TerminalEmulator &emulator) { return textIn(emulator, range); });
    polish();
    Q_EMIT selectionChanged();
}

// What has scrolled out of the screen can no longer change, only go.
void TerminalView::dropStaleSelection(const TerminalEmulator &emulator)
{
    if (m_selection.isEmpty())
        return;
    const bool isGone = m_selection.begin.line < m_firstLine;
    // Text is compared only if the selection reaches into the screen, where programs can still
    // overwrite it.
    if (isGone
        || (m_selection.end.line >= m_screenLine
            && textIn(emulator, m_selection) != m_selectedText)) {
        m_selection = {};
        m_selectedText.clear();
        // Queued, since this runs inside use and in the middle of a frame; listeners hear of it
        // afterwards.
        QMetaObject::invokeMethod(this, &TerminalView::selectionChanged, Qt::QueuedConnection);
    }
}

void TerminalView::wheelEvent(QWheelEvent *event)
{
    const int rowsPerNotch = std::max(1, QGuiApplication::styleHints()->wheelScrollLines());
    // A notch is 120, so with 3 lines set it adds 3 rows. Touchpads give pixels: 10 of them on
    // rows 20 high add half a row, kept until a whole one is reached.
    m_wheelRest += event->pixelDelta().isNull()
        ? event->angleDelta().y() / 120.0 * rowsPerNotch
        : event->pixelDelta().y() / std::max(1.0, rowHeight());
    int times = 0;
    const bool isTold = tellProgram([&](const TerminalEmulator &emulator) {
        const bool isOwn = isOwnMouse(*event);
        // Programs scroll by some rows each time that they hear of the wheel.
        const bool isReported = !isOwn && emulator.mouseReports().events != MouseReports::None;
        const int rowsEach = isReported ? rowsPerNotch : 1;
        // Cut towards zero, so both directions work alike: 7.5 rows at 3 each are 2 reports, and
        // 1.5 remain.
        times = int(m_wheelRest / rowsEach);
        m_wheelRest -= times * rowsEach;
        return isOwn ? QByteArray() : TerminalMouse::turnWheel(times, pointerOf(*event), emulator);
    });
    if (!isTold && times != 0)
        scrollBy(-times);
}

void TerminalView::focusInEvent(QFocusEvent *event)
{
    QQuickPaintedItem::focusInEvent(event);
    // The cursor is a block with focus and a frame without.
    polish();
}

void TerminalView::focusOutEvent(QFocusEvent *event)
{
    QQuickPaintedItem::focusOutEvent(event);
    polish();
}

void TerminalView::tellVisibleLines()
{
    if (!m_session)
        return;
    QStringList lines;
    m_session->terminal().use([&](const TerminalEmulator &emulator) {
        const int64_t top = m_readLine.value_or(m_screenLine);
        for (int64_t line = top; line < top + m_rows; ++line) {
            lines << QString::fromStdString(textOfRow(emulator, line));
        }
    });
    // Told only when the text differs, so that redrawn colours or a moved cursor don't have the
    // same lines read again.
    if (std::exchange(m_visibleLines, lines) != lines)
        Q_EMIT visibleLinesChanged();
}
