#pragma once

#include "import_export/transfer_notes.h"

#include <deque>

// Tells from the figures of a run how far it is and how long it will take.
class TransferMeter
{
public:
    // The time is that since the beginning of the run, in milliseconds.
    void note(qint64 time, const TransferFigures &figures);

    double fraction() const; // from 0 to 1; -1: unknown
    // "118 of 500 MB · 1,204,000 rows · 41 MB/s · 9 s left"
    QString text() const;

private:
    struct Sample
    {
        qint64 time;
        qint64 done;
        qint64 bytes;
    };

    TransferFigures m_figures;
    std::deque<Sample> m_samples; // of the last five seconds
    qint64 m_lastStep = 0; // when something was last done
};

// "1 row", "1,204,000 rows"
QString rowsText(qint64 count);
