#pragma once

#include <QByteArray>

class QKeyEvent;
class QString;

// On macOS the Control key is Meta.
#ifdef Q_OS_MACOS
inline constexpr Qt::KeyboardModifier controlKey = Qt::MetaModifier;
#else
inline constexpr Qt::KeyboardModifier controlKey = Qt::ControlModifier;
#endif

// What a terminal sends for a key; empty when the key is none of the shell's. Programs choose with
// a mode which sequences the cursor keys have.
QByteArray mapTerminalKey(const QKeyEvent &event, bool hasApplicationCursorKeys);

// What a terminal sends for a pasted text: nothing in it can run a command in a program that marks
// pastes, and nothing but its lines elsewhere.
QByteArray pastedText(const QString &text, bool isBracketed);
