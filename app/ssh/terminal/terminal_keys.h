#pragma once

#include <QByteArray>

class QKeyEvent;
class QString;

// What a terminal sends for a key; empty when the key is none of the shell's. Programs choose with
// a mode which sequences the cursor keys have.
QByteArray mapTerminalKey(const QKeyEvent &event, bool hasApplicationCursorKeys);

// What a terminal sends for a pasted text: nothing in it can run a command in a program that marks
// pastes, and nothing but its lines elsewhere.
QByteArray pastedText(const QString &text, bool isBracketed);
