/*
 * Declares the object that a path field sets up through properties and then asks to browse, with
 * the answer coming back as a signal.
 */
#pragma once

#include "platform/file_dialogs.h"

#include <QCoroTask>
#include <QObject>
#include <QStringList>
#include <QtQml/qqmlregistration.h>

// Lets the user choose the path of a FilePathField in the system's dialog.
class FilePathBrowser : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(bool saving MEMBER m_saving)
    Q_PROPERTY(QString title MEMBER m_title)
    Q_PROPERTY(QStringList extensions MEMBER m_extensions)
    Q_PROPERTY(QString defaultName MEMBER m_defaultName)
    Q_PROPERTY(QString usualFolder MEMBER m_usualFolder)

public:
    using QObject::QObject;

    // Returns before the user has chosen. The properties should be set by then, since the request
    // is built from them.
    Q_INVOKABLE void browse(const QString &currentPath);
    Q_INVOKABLE static QString fileName(const QString &path);
    Q_INVOKABLE static QString withExtension(const QString &path, const QString &extension);

Q_SIGNALS:
    // Emitted at most once for each browse(), with a path that has passed or been given an allowed
    // extension.
    void picked(const QString &path);

private:
    QCoro::Task<void> run(QString currentPath);
    FileDialogRequest request(const QString &currentPath) const;
    QString suggestedName(const QString &currentPath) const;

    bool m_saving = false;
    QString m_title;
    // Written without dots. The order counts when saving: the first that is not empty completes a
    // name.
    QStringList m_extensions;
    QString m_defaultName;
    QString m_usualFolder;
};
