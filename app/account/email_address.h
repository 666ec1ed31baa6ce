#pragma once

#include <QRegularExpression>

// Whether a text could be an address. Only a mail that arrives proves it.
inline bool isEmailAddress(const QString &text)
{
    static const QRegularExpression form(QStringLiteral(R"(^[^@\s]+@[^@\s]+\.[^@\s]+$)"));
    return form.match(text).hasMatch();
}
