#pragma once

#include <QByteArray>

class QDateTime;
class QString;

// The sheet that a user prints or keeps as a PDF: one A4 page, in English for whoever finds it. The
// code is written as it is given.
QByteArray buildRecoveryPdf(const QDateTime &createdAt, const QString &code);
