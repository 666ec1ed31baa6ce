/*
 * Keeps questions and steps with guarded pointers to their owners, asks the questions one after
 * another until one refuses, and runs the steps side by side against a time limit.
 */
#include "ui/closing_steps.h"

#include "flow/answer.h"
#include "flow/flow.h"

#include <QTimer>

ClosingSteps::ClosingSteps(QObject *parent)
    : QObject(parent)
{ }

void ClosingSteps::addQuestion(const QObject *owner, std::function<QCoro::Task<bool>()> question)
{
    m_questions.append({owner, std::move(question)});
}

QCoro::Task<bool> ClosingSteps::askAll()
{
    // An index stays usable if a question is added during the wait.
    for (qsizetype i = 0; i < m_questions.size(); ++i) {
        // The pointer is null once the owner is destroyed.
        if (!m_questions.at(i).first)
            continue;
        const bool mayClose = co_await whileAlive(this, m_questions.at(i).second());
        if (!mayClose)
            co_return false;
    }
    co_return true;
}

void ClosingSteps::add(const QObject *owner, Step step)
{
    m_steps.append({owner, std::move(step)});
}

static QCoro::Task<void> runStep(ClosingSteps::Step step,
                                 [[maybe_unused]] std::shared_ptr<void> share)
{
    // The share lies in the coroutine's frame and is released with it, however the step ends.
    co_await step();
}

QCoro::Task<void> ClosingSteps::run(std::chrono::milliseconds longest)
{
    const Answer<bool> finished;
    QTimer::singleShot(longest, this, [finished] { finished.give(false); });
    {
        // Every running step holds a share, also one that fails; the last to let go answers.
        const std::shared_ptr<void> allDone(nullptr, [finished](void *) { finished.give(true); });
        for (const auto &[owner, step] : m_steps) {
            if (owner)
                startFlow("A closing step failed", runStep(step, allDone));
        }
    }
    // With no step to run, the share was released at the end of the block, so the answer is
    // already true.
    const bool isFinished = co_await finished.wait();
    if (!isFinished)
        qCWarning(flowLog, "The program ends although some work was not finished in time");
}
