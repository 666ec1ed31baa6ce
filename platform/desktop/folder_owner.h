#pragma once

#include <QLocalServer>

// Sees to it that one program at a time works with a data folder. Whoever comes second has the
// first show its window.
class FolderOwner : public QObject
{
    Q_OBJECT

public:
    explicit FolderOwner(const QString &folder);

    enum Start {
        Owns, // until the process ends
        OtherShown,
        OtherUnseen // it does not answer, or shows its window where this user is not
    };
    // Waits for an owner that is just starting or ending. The activation is what the desktop gave
    // this process to come to the front with.
    Start start(const QByteArray &activation);
    // Where the owner runs: another computer, or another desktop of this one. Else empty.
    QString otherPlace() const;
    // The window is closing: who comes now waits for the folder.
    void stopAnswering();

Q_SIGNALS:
    // Somebody has started the program again.
    void windowWanted(const QByteArray &activation);

private:
    bool takeLocks() const;
    bool showOther(const QByteArray &activation);
    void listen();
    void answer();

    const QString m_folder;
    QList<int> m_locks;
    QString m_address;
    QByteArray m_otherDisplay;
    QLocalServer m_server;
};
