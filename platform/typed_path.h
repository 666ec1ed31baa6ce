#pragma once

#include <QDir>

// The file that a typed path means. "~/" is the home folder, and relative paths begin there too:
// the folder in which the program was started says nothing to the user.
inline QString typedPath(const QString &path)
{
    if (path.isEmpty())
        return path;
    const QDir home = QDir::home();
    return path.startsWith(QLatin1String("~/")) ? home.absoluteFilePath(path.mid(2))
                                                : home.absoluteFilePath(path);
}
