#pragma once

#include "ui/dialog_service.h"

#include <QCoroTask>
#include <QObject>
#include <QTimer>
#include <QtQml/qqmlregistration.h>

class TransferQueue;
struct UiHolders;

// What the user is told and asked about his transfers, wherever in the program he is.
class TransferNotices : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON

public:
    TransferNotices(TransferQueue &queue, UiHolders &ui);
    static TransferNotices *create(QQmlEngine *, QJSEngine *engine)
    {
        return engineObject<TransferNotices>(engine);
    }

    // Asks first while something is under way or waits.
    Q_INVOKABLE void clearAll();

private:
    QCoro::Task<void> askAndClearAll();
    QCoro::Task<bool> mayStop();
    bool isAtRest() const;
    QCoro::Task<bool> askUntilAtRest(DialogQuestion question);
    void tellOfFailures();

    TransferQueue &m_queue;
    UiHolders &m_ui;
    QTimer m_soon; // the end of one transfer may be the end of thousands
    int m_told = 0; // of the failures that were not seen yet
};
