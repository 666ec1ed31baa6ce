#pragma once

#include <QProcess>
#include <QTemporaryDir>

// Servers that a script of this folder runs on free ports of 127.0.0.1. They end with the test
// program, also when that crashes: the script's input closes then.
class ServerScript
{
public:
    // Accounts of a server need root. The script gets its folder, `arguments` and the ports.
    enum Account { Root, Own };
    ServerScript(const QString &name, Account account, const QStringList &arguments, int portCount);
    ~ServerScript();
    ServerScript(const ServerScript &) = delete;
    ServerScript &operator=(const ServerScript &) = delete;

    quint16 port(int place) const { return m_ports[place]; }
    QString filePath(const QString &name) const { return m_folder.filePath(name); }

    // Gives the script a line and waits until it answers.
    void command(const QByteArray &line);
    // Throws std::runtime_error with the errors of the script when it has ended.
    void waitForPorts();

    static QString packages(); // where scripts unpack packages
    static QString password() { return QStringLiteral("s3cret-Pass"); } // of the account "tester"

private:
    void start();

    const QString m_name;
    const Account m_account;
    const QStringList m_arguments;
    QList<quint16> m_ports;
    QTemporaryDir m_folder;
    QProcess m_process;
};
