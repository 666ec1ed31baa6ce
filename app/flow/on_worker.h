#pragma once

#include "flow/answer.h"
#include "flow/loose_threads.h"

#include <QThreadPool>

// Runs straight-line code beside the UI thread and answers what it returns: for long texts and for
// files, which on a network drive may keep their reader waiting. The code may outlive its asker, so
// it owns what it uses, and it never throws.
template <typename Work> auto onWorker(Work work) -> QCoro::Task<decltype(work())>
{
    const Answer<decltype(work())> answer;
    QThreadPool::globalInstance()->start([answer, work] { answer.give(work()); });
    return answer.wait();
}

// The same on a thread of its own, for what takes seconds: Qt fills the areas of a window through
// the shared threads, and the window stands still while none is free.
template <typename Work> auto onOwnThread(Work work) -> QCoro::Task<decltype(work())>
{
    const Answer<decltype(work())> answer;
    LooseThreads::start([answer, work] { answer.give(work()); });
    return answer.wait();
}
