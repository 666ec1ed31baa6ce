#pragma once

#include <QString>

// Names and messages of servers, for a place with room for one line. Marks that turn the direction
// of writing go too: "gpj.exe" would be read as "exe.jpg".
inline QString onOneLine(QString text)
{
    const auto turnsDirection = [](QChar letter) {
        return (letter >= u'\u202a' && letter <= u'\u202e')
            || (letter >= u'\u2066' && letter <= u'\u2069');
    };
    for (QChar &letter : text) {
        if (letter.category() == QChar::Other_Control || letter == QChar::LineSeparator
            || letter == QChar::ParagraphSeparator || turnsDirection(letter))
            letter = u' ';
    }
    return text;
}
