/*
 * Starts coroutines that nobody awaits and turns their failures into warnings.
 */
#include "flow/flow.h"

Q_LOGGING_CATEGORY(flowLog, "korvel.flow")

static QCoro::Task<void> runLogged(const char *failureText, QCoro::Task<void> flow)
{
    // FlowAbandoned is no std::exception, so without a handler of its own catch (...) would log
    // it.
    try {
        co_await std::move(flow);
    } catch (const FlowAbandoned &) {
    } catch (const std::exception &error) {
        qCWarning(flowLog, "%s: %s", failureText, error.what());
    } catch (...) {
        qCWarning(flowLog, "%s", failureText);
    }
}

void startFlow(const char *failureText, QCoro::Task<void> flow)
{
    runLogged(failureText, std::move(flow));
}
