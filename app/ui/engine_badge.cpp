/*
 * Chooses the picture, colour and icon that stand for a type key, and draws the picture. The three
 * lookups are independent: each tries its own special words, the engine table and the storage
 * kinds in its own order. The painted item stores only the key and the ink, and asks for the asset
 * anew at each paint. Without an asset it draws nothing, and the icon name remains for the caller.
 */
#include "ui/engine_badge.h"

#include "engines/engine_type.h"
#include "engines/storage_kind.h"

#include <QImageReader>
#include <QPainter>

using namespace Qt::StringLiterals;

static const EngineRow &engineOf(const QString &typeKey)
{
    return typeKey.isEmpty() ? EngineType(EngineType::Unknown).row()
                             : EngineType::fromText(typeKey).row();
}

// Also for what only a newer version knows.
static const StorageKind *storeLike(const QString &typeKey)
{
    // A word anywhere in the key is enough, and the first kind in the list wins, so the order of
    // storageKinds() matters.
    for (const StorageKind &kind : storageKinds()) {
        if (typeKey.contains(kind.word, Qt::CaseInsensitive))
            return &kind;
    }
    return nullptr;
}

QString engineBadgeAsset(const QString &typeKey)
{
    QLatin1StringView picture(engineOf(typeKey).picture);
    // The engine's own picture comes first, then the one for Aurora, then that of a storage kind;
    // each step acts only while none is found.
    if (picture.isEmpty() && typeKey.contains("aurora"_L1, Qt::CaseInsensitive))
        picture = "amazon-aurora.svg"_L1;
    if (const StorageKind *store = storeLike(typeKey); store && picture.isEmpty())
        picture = store->picture;
    return picture.isEmpty() ? QString() : "assets/images/database/"_L1 + picture;
}

QColor engineBadgeColor(const QString &typeKey)
{
    static const QHash<QString, QColor> others = {
        {u"aurora"_s, {255, 153, 0}}, {u"s3"_s, {224, 82, 67}},  {u"ftp"_s, {255, 179, 0}},
        {u"ssh"_s, {0, 230, 118}},    {u"key"_s, {255, 214, 0}},
    };
    if (const auto other = others.constFind(typeKey.toLower()); other != others.cend())
        return *other;
    // Here the whole name must match, unlike in storeLike(): a key that merely contains a storage
    // word gets its engine's colour.
    for (const StorageKind &kind : storageKinds()) {
        if (typeKey.compare(kind.name, Qt::CaseInsensitive) == 0)
            return QColor::fromRgba(kind.badgeColor);
    }
    return QColor::fromRgba(engineOf(typeKey).badgeColor);
}

QString engineBadgeFallbackIcon(const QString &typeKey)
{
    const auto has = [&typeKey](QLatin1StringView word) {
        return typeKey.contains(word, Qt::CaseInsensitive);
    };
    // The order decides for a key with both words: "ssh_key" gets the key icon, not the terminal.
    if (has("key"_L1))
        return u"vpn_key"_s;
    if (has("ssh"_L1))
        return u"terminal"_s;
    return storeLike(typeKey) || has("storage"_L1) ? u"cloud"_s : u"dns"_s;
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
    // The picture is read at the size it takes on the device: an area of 24 by 24 under a scale of
    // 2 is read as 48 by 48 and stays sharp.
    reader.setScaledSize(painter->transform().mapRect(area).size().toSize());
    QImage picture = reader.read().convertToFormat(QImage::Format_ARGB32_Premultiplied);
    if (m_lightInk.alpha() > 0 && asset.contains("_dark"_L1)) {
        QPainter tint(&picture);
        // SourceIn keeps the picture's transparency and replaces its colours, so the shape is
        // filled with the ink.
        tint.setCompositionMode(QPainter::CompositionMode_SourceIn);
        tint.fillRect(picture.rect(), m_lightInk);
    }
    painter->setRenderHint(QPainter::SmoothPixmapTransform);
    painter->drawImage(area, picture);
}
