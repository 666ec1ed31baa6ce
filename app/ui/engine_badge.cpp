#include "ui/engine_badge.h"

#include "engines/engine_type.h"

#include <QImageReader>
#include <QPainter>

using namespace Qt::StringLiterals;

static const EngineRow &engineOf(const QString &typeKey)
{
    return typeKey.isEmpty() ? EngineType(EngineType::Unknown).row()
                             : EngineType::fromText(typeKey).row();
}

QString engineBadgeAsset(const QString &typeKey)
{
    const char *picture = engineOf(typeKey).picture;
    static constexpr std::pair<QLatin1StringView, const char *> others[] = {
        {"aurora"_L1, "amazon-aurora.svg"},
        {"s3"_L1, "s3.svg"},
        {"sftp"_L1, "sftp-icon.svg"},
    };
    for (const auto &[word, file] : others) {
        if (!picture && typeKey.contains(word, Qt::CaseInsensitive))
            picture = file;
    }
    return picture ? "assets/images/database/"_L1 + QLatin1StringView(picture) : QString();
}

QColor engineBadgeColor(const QString &typeKey)
{
    static const QHash<QString, QColor> others = {
        {u"aurora"_s, {255, 153, 0}}, {u"s3"_s, {224, 82, 67}},  {u"amazon s3"_s, {224, 82, 67}},
        {u"sftp"_s, {0, 176, 255}},   {u"ftp"_s, {255, 179, 0}}, {u"ssh"_s, {0, 230, 118}},
        {u"key"_s, {255, 214, 0}},
    };
    const auto other = others.constFind(typeKey.toLower());
    return other != others.cend() ? *other : QColor::fromRgba(engineOf(typeKey).badgeColor);
}

QString engineBadgeFallbackIcon(const QString &typeKey)
{
    const auto has = [&typeKey](QLatin1StringView word) {
        return typeKey.contains(word, Qt::CaseInsensitive);
    };
    if (has("key"_L1))
        return u"vpn_key"_s;
    if (has("ssh"_L1))
        return u"terminal"_s;
    return has("ftp"_L1) || has("s3"_L1) || has("storage"_L1) ? u"cloud"_s : u"dns"_s;
}

void EngineBadgePicture::setTypeKey(const QString &typeKey)
{
    if (std::exchange(m_typeKey, typeKey) == typeKey)
        return;
    Q_EMIT typeKeyChanged();
    update();
}

void EngineBadgePicture::setLightInk(const QColor &ink)
{
    if (std::exchange(m_lightInk, ink) == ink)
        return;
    Q_EMIT lightInkChanged();
    update();
}

void EngineBadgePicture::paint(QPainter *painter)
{
    const QString asset = engineBadgeAsset(m_typeKey);
    if (asset.isEmpty())
        return;
    const QRectF area = boundingRect();
    QImageReader reader(":/qt/qml/Korvel/Ui/"_L1 + asset);
    reader.setScaledSize(painter->transform().mapRect(area).size().toSize());
    QImage picture = reader.read().convertToFormat(QImage::Format_ARGB32_Premultiplied);
    if (m_lightInk.alpha() > 0 && asset.contains("_dark"_L1)) {
        QPainter tint(&picture);
        tint.setCompositionMode(QPainter::CompositionMode_SourceIn);
        tint.fillRect(picture.rect(), m_lightInk);
    }
    painter->setRenderHint(QPainter::SmoothPixmapTransform);
    painter->drawImage(area, picture);
}
