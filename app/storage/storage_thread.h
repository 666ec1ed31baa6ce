#pragma once

#include "flow/answer.h"
#include "ssh/route/ssh_route.h"
#include "storage/adapters/storage_adapter.h"

#include <QPointer>

class AcceptedHostKeys;
class HostKeyVerifier;

// One connection to a file store, as the UI thread sees it: steps run one after the other on a
// thread of their own, behind the hops of an SFTP profile. The first step waits until the store is
// reached; when that fails, or the connection is lost, all steps fail, and a new thread is needed.
class StorageThread
{
public:
    StorageThread(const StorageHost &host, const MadeRouteSpec &route,
                  const QPointer<HostKeyVerifier> &verifier, const StoragePatience &patience = {},
                  const MakeStorageAdapter &makeAdapter = storageAdapterFor,
                  std::shared_ptr<AcceptedHostKeys> accepted = {});
    ~StorageThread(); // never waits
    StorageThread(const StorageThread &) = delete;
    StorageThread &operator=(const StorageThread &) = delete;

    // Runs the step with the connected adapter. It may outlive this object, so it owns what it
    // uses. The task throws the StorageError that the step throws.
    template <typename Step>
    auto run(Step step) -> QCoro::Task<std::invoke_result_t<Step, StorageAdapter &>>
    {
        using Result = std::invoke_result_t<Step, StorageAdapter &>;
        const Answer<Outcome<Result>> answer;
        add([answer, step = std::move(step)](StorageAdapter *adapter, const StorageError &end) {
            Outcome<Result> outcome;
            outcome.error = end;
            if (adapter) {
                try {
                    if constexpr (std::is_void_v<Result>)
                        step(*adapter);
                    else
                        outcome.value = step(*adapter);
                    outcome.error.reset();
                } catch (const StorageError &error) {
                    outcome.error = error;
                } catch (const std::exception &error) {
                    outcome.error = StorageError(QString::fromUtf8(error.what()));
                }
            }
            answer.give(outcome);
            return !outcome.error || outcome.error->kind != StorageError::Lost;
        });
        return valueOf(answer);
    }

    // Ends even a step that waits for the server.
    void close();
    // No further step can succeed.
    bool hasEnded() const;

private:
    template <typename Result> struct Outcome
    {
        std::optional<std::conditional_t<std::is_void_v<Result>, bool, Result>> value;
        std::optional<StorageError> error;
    };
    template <typename Result> static QCoro::Task<Result> valueOf(Answer<Outcome<Result>> answer)
    {
        const Outcome<Result> outcome = co_await answer.wait();
        if (outcome.error)
            throw *outcome.error;
        if constexpr (!std::is_void_v<Result>)
            co_return *outcome.value;
    }

    // False when the connection is lost. Without an adapter the error is why.
    using Work = std::function<bool(StorageAdapter *, const StorageError &)>;
    void add(Work work);

    struct State;
    class Job;
    const std::shared_ptr<State> m_state;
    std::unique_ptr<SshRoute> m_route;
};
