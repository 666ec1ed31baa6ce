#pragma once

#include "flow/answer.h"

#include <QObject>

// Waits until an object emits a signal, or is gone. `qCoro(object, signal)` would go on once for
// each emission that was queued meanwhile, the second time in a flow that may have ended.
template <typename Object, typename Signal>
QCoro::Task<void> nextSignal(Object *object, Signal signal)
{
    const Answer<bool> answer;
    const QObject receiver;
    const auto goOn = [answer] { answer.give(true); };
    QObject::connect(object, signal, &receiver, goOn);
    QObject::connect(object, &QObject::destroyed, &receiver, goOn);
    co_await answer.wait();
}
