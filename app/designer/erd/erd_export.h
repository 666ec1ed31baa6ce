#pragma once

#include "designer/erd/erd_painter.h"

#include <QCoroTask>

#include <atomic>

class QQmlEngine;

struct ErdExport
{
    std::shared_ptr<const ErdPainter> painter; // with the look of a file
    QString baseName; // of the diagram
    QString format; // "pdf", "png" or "jpg"
};

// What a file shows: the cards in sight with some room around them.
QRectF erdExportArea(const ErdLayout &layout);
// How many pixels an image has for a unit: two, or what memory and formats allow.
double erdImageScale(const QSizeF &size);
// "sales data" as a PDF: "sales_data_ERD.pdf".
QString erdFileName(const QString &baseName, const QString &format);

// Lets a file be either finished or given up, whichever comes first.
class ErdFileGate
{
public:
    const CancelToken &cancelled() const { return m_cancelled; }
    bool finish() { return !m_isDecided.test_and_set(); }
    bool giveUp()
    {
        if (m_isDecided.test_and_set())
            return false;
        m_cancelled.cancel();
        return true;
    }

private:
    CancelToken m_cancelled;
    std::atomic_flag m_isDecided;
};

// Answers what went wrong; an empty text when the file is there or was given up. Until then the
// file of before stays as it is.
QString writeErdFile(const QString &path, const ErdExport &what, ErdFileGate &gate);

// Asks where a diagram is to go, writes it there while a dialog offers to cancel, and tells the
// result.
class ErdExportRunner
{
public:
    explicit ErdExportRunner(QQmlEngine *engine)
        : m_engine(engine)
    { }

    QCoro::Task<void> run(ErdExport what);

private:
    QCoro::Task<QString> askForPath(ErdExport what); // empty: cancelled

    QQmlEngine *m_engine;
};
