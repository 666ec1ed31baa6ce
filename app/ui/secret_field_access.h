#pragma once

#include <QPointer>
#include <QQmlParserStatus>
#include <QQuickItem>
#include <QtQml/qqmlregistration.h>

// Lets screen readers learn the name of an input with hidden text, and never the text: Qt would
// tell every program on the accessibility bus what is typed there, or keep the name back too.
class SecretText : public QObject, public QQmlParserStatus
{
    Q_OBJECT
    Q_INTERFACES(QQmlParserStatus)
    QML_ELEMENT
    Q_PROPERTY(QQuickItem *input MEMBER m_input REQUIRED)
    Q_PROPERTY(QString name READ name WRITE setName)

public:
    QString name() const { return m_name; }
    void setName(const QString &name);

    void classBegin() override;
    void componentComplete() override;

private:
    QPointer<QQuickItem> m_input;
    QString m_name;
};
