#pragma once

#include "ssh/route/ssh_route.h"
#include "ui/test_step.h"

#include <QVariantList>

// One test of the way to an SSH server, as its dialog shows it: the same road as that of a
// terminal, with nothing to do at its end.
class RouteTest : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("The form starts tests")
    // One for the proxy and for each server on the way, with title, text and status.
    Q_PROPERTY(QVariantList rows READ rows NOTIFY changed)
    Q_PROPERTY(bool isRunning READ isRunning NOTIFY changed)
    Q_PROPERTY(bool hasFailed READ hasFailed NOTIFY changed)
    Q_PROPERTY(QString title READ title NOTIFY changed)
    Q_PROPERTY(QString text READ text NOTIFY changed) // how it ended

public:
    RouteTest(const RouteSpec &route, HostKeyVerifier &verifier, QObject *parent = nullptr);

    // Closes everything that is open; nothing is told any more.
    void cancel() { m_route.reset(); }

    QVariantList rows() const;
    bool isRunning() const { return m_isRunning; }
    bool hasFailed() const { return !m_error.isEmpty(); }
    QString title() const;
    QString text() const;

Q_SIGNALS:
    void changed();

private:
    struct Row
    {
        QString title;
        QString text;
        TestStep::Status status = TestStep::Pending;
    };

    qsizetype rowOf(RouteStep step) const;
    void begin(RouteStep step);
    void end(const std::optional<RouteError> &error);

    const bool m_hasProxy;
    QList<Row> m_rows;
    bool m_isRunning = true;
    QString m_error;
    std::unique_ptr<SshRoute> m_route;
};
