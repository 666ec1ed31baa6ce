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
        OtherSilent
    };
    // Waits for an owner that is just starting or ending. The activation is what the desktop gave
    // this process to come to the front with.
    Start start(const QByteArray &activation);
    // Which has the folder, where that is not this one.
    QString otherComputer() const;
    // The window is closing: who comes now waits for the folder.
    void stopAnswering();

Q_SIGNALS:
    // Somebody has started the program again.
    void windowWanted(const QByteArray &activation);

private:
    bool takeLocks() const;
    bool showOther(const QByteArray &activation) const;
    void listen();
    void answer();

    const QString m_folder;
    QList<int> m_locks;
    QString m_address;
    QLocalServer m_server;
};
