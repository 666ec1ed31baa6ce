#pragma once

#include <QRegularExpression>

// Whether a text could be an address. Only a mail that arrives proves it. None is longer, and each
// request of its user will carry it.
inline bool isEmailAddress(const QString &text)
{
    static const QRegularExpression form(QStringLiteral(R"(^[^@\s]+@[^@\s]+\.[^@\s]+$)"));
    return text.size() <= 254 && form.match(text).hasMatch();
}
