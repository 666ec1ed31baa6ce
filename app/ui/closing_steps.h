#pragma once

#include <QCoroTask>
#include <QObject>

#include <chrono>
#include <functional>

// What must be finished before the process ends: holders with unwritten work register here, and the
// closing window runs all of it.
class ClosingSteps : public QObject
{
    Q_OBJECT

public:
    using Step = std::function<QCoro::Task<void>()>;

    explicit ClosingSteps(QObject *parent);

    // A question whose answer "no" keeps the window open. Asked only while its owner lives, before
    // any step runs.
    void addQuestion(const QObject *owner, std::function<QCoro::Task<bool>()> question);
    // True when the window may close.
    QCoro::Task<bool> askAll();

    // The step runs only while its owner lives.
    void add(const QObject *owner, Step step);
    // Starts all steps at once and comes back when they have finished or the time is up.
    QCoro::Task<void> run(std::chrono::milliseconds longest = std::chrono::seconds(2));

private:
    QList<std::pair<QPointer<const QObject>, std::function<QCoro::Task<bool>()>>> m_questions;
    QList<std::pair<QPointer<const QObject>, Step>> m_steps;
};
