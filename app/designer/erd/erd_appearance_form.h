#pragma once

#include "designer/erd/erd_themes.h"

// The choice of colours for diagrams while it is not applied yet.
class ErdAppearanceForm : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(QString background READ background WRITE setBackground NOTIFY changed)
    Q_PROPERTY(QString themeId MEMBER m_themeId NOTIFY changed)
    Q_PROPERTY(QString errorText READ errorText NOTIFY changed)
    Q_PROPERTY(QColor canvas READ canvas NOTIFY changed)
    Q_PROPERTY(QList<ErdTheme> themes READ themes CONSTANT)

public:
    using QObject::QObject;

    QString background() const { return m_background; }
    void setBackground(const QString &background);
    QString errorText() const { return m_errorText; } // of the typed text
    QColor canvas() const;
    QList<ErdTheme> themes() const;

    // Text that is no colour leaves the background as it was.
    Q_INVOKABLE void type(const QString &text);

Q_SIGNALS:
    void changed();

private:
    QString m_background;
    QString m_themeId;
    QString m_errorText;
};
