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
    // For a picture whose own colours were chosen for dark grounds; transparent where it keeps
    // them.
    Q_PROPERTY(QColor lightInk READ lightInk WRITE setLightInk NOTIFY lightInkChanged)
    Q_PROPERTY(bool hasPicture READ hasPicture NOTIFY typeKeyChanged)
    Q_PROPERTY(QColor color READ color NOTIFY typeKeyChanged)
    Q_PROPERTY(QString iconName READ iconName NOTIFY typeKeyChanged)

public:
    using QQuickPaintedItem::QQuickPaintedItem;

    QString typeKey() const { return m_typeKey; }
    void setTypeKey(const QString &typeKey);
    QColor lightInk() const { return m_lightInk; }
    void setLightInk(const QColor &ink);
    bool hasPicture() const { return !engineBadgeAsset(m_typeKey).isEmpty(); }
    QColor color() const { return engineBadgeColor(m_typeKey); }
    QString iconName() const { return engineBadgeFallbackIcon(m_typeKey); }

    void paint(QPainter *painter) override;

Q_SIGNALS:
    void typeKeyChanged();
    void lightInkChanged();

private:
    QString m_typeKey;
    QColor m_lightInk = Qt::transparent;
};
