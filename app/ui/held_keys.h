#pragma once

#include <QObject>

// Marks the repeats of a key that is held as what they are, for the whole program. X11 sends each
// as a release and a press of the same instant, and Qt takes many for a fresh press: it would run a
// statement once more.
class HeldKeys : public QObject
{
    Q_OBJECT

public:
    explicit HeldKeys(QObject *parent);

protected:
    bool eventFilter(QObject *receiver, QEvent *event) override;

private:
    int m_releasedKey = 0;
    quint64 m_releasedAt = 0; // by the clock of the display; 0 also where none is told
    bool m_isRepeat = false; // what is pressed now
};
