#pragma once

#include <QColor>
#include <QImage>
#include <QQuickPaintedItem>
#include <QtQml/qqmlregistration.h>

// What stands for a kind of profile: an engine, "ssh", "key" or a storage protocol.
QString engineBadgeAsset(const QString &typeKey); // empty: there is only an icon
QColor engineBadgeColor(const QString &typeKey);
QString engineBadgeFallbackIcon(const QString &typeKey);

// The picture of an EngineBadge.
class EngineBadgePicture : public QQuickPaintedItem
{
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(QString typeKey READ typeKey WRITE setTypeKey NOTIFY typeKeyChanged)
    Q_PROPERTY(bool isDark READ isDark WRITE setIsDark NOTIFY isDarkChanged)
    Q_PROPERTY(bool hasPicture READ hasPicture NOTIFY typeKeyChanged)
    Q_PROPERTY(QColor color READ color NOTIFY typeKeyChanged)
    Q_PROPERTY(QString iconName READ iconName NOTIFY typeKeyChanged)

public:
    using QQuickPaintedItem::QQuickPaintedItem;

    QString typeKey() const { return m_typeKey; }
    void setTypeKey(const QString &typeKey);
    bool isDark() const { return m_isDark; }
    void setIsDark(bool isDark);
    bool hasPicture() const { return !engineBadgeAsset(m_typeKey).isEmpty(); }
    QColor color() const { return engineBadgeColor(m_typeKey); }
    QString iconName() const { return engineBadgeFallbackIcon(m_typeKey); }

    void paint(QPainter *painter) override;

Q_SIGNALS:
    void typeKeyChanged();
    void isDarkChanged();

private:
    QString m_typeKey;
    bool m_isDark = true;
};
