/*
 * Filters a text's events so that, while it is read-only, it does not get to claim keys before the
 * shortcuts do.
 */
#include "ui/read_only_shortcuts.h"

void ReadOnlyShortcuts::setText(QQuickItem *text)
{
    m_text = text;
    text->installEventFilter(this);
}

bool ReadOnlyShortcuts::eventFilter(QObject *text, QEvent *event)
{
    if (event->type() != QEvent::ShortcutOverride || !text->property("readOnly").toBool())
        return false;
    event->ignore();
    return true;
}
