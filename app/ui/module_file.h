#pragma once

#include <QUrl>

// The file of a QML type: moduleFile(u"Ssh", u"SshKeyForm") is
// qrc:/qt/qml/Korvel/Ssh/SshKeyForm.qml.
inline QUrl moduleFile(QStringView module, QStringView type)
{
    return QUrl(QStringLiteral("qrc:/qt/qml/Korvel/%1/%2.qml").arg(module, type));
}
