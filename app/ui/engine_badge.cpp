#include "ui/engine_badge.h"

#include <QImageReader>
#include <QPainter>

using namespace Qt::StringLiterals;

QString engineBadgeAsset(const QString &typeKey)
{
    // "Amazon Aurora MySQL" has the picture of MySQL: the first word that occurs counts.
    static constexpr std::pair<QLatin1StringView, const char *> assets[] = {
        {"postgresql"_L1, "postgresql_dark.svg"},
        {"mysql"_L1, "mysql_dark.svg"},
        {"mariadb"_L1, "mariadb_dark.svg"},
        {"sqlite"_L1, "sqlite.svg"},
        {"mssql"_L1, "microsoft-sql-server_dark.svg"},
        {"sql server"_L1, "microsoft-sql-server_dark.svg"},
        {"oracle"_L1, "oracle_dark.svg"},
        {"cockroach"_L1, "cockroachdb_dark.svg"},
        {"yugabyte"_L1, "yugabytedb-logo.svg"},
        {"redshift"_L1, "amazon-redshift.png"},
        {"aurora"_L1, "amazon-aurora.svg"},
        {"s3"_L1, "s3.svg"},
        {"sftp"_L1, "sftp-icon.svg"},
    };
    for (const auto &[word, file] : assets) {
        if (typeKey.contains(word, Qt::CaseInsensitive))
            return "assets/images/database/"_L1 + QLatin1StringView(file);
    }
    return {};
}

QColor engineBadgeColor(const QString &typeKey)
{
    static const QHash<QString, QColor> colors = {
        {u"postgresql"_s, {51, 103, 145}},
        {u"mysql"_s, {0, 117, 143}},
        {u"mariadb"_s, {0, 53, 69}},
        {u"sqlite"_s, {0, 59, 87}},
        {u"mssql"_s, {204, 41, 43}},
        {u"microsoft sql server"_s, {204, 41, 43}},
        {u"oracle"_s, {248, 0, 0}},
        {u"cockroachdb"_s, {50, 130, 90}},
        {u"cockroach"_s, {50, 130, 90}},
        {u"yugabytedb"_s, {255, 110, 66}},
        {u"yugabyte"_s, {255, 110, 66}},
        {u"aws redshift"_s, {140, 79, 255}},
        {u"redshift"_s, {140, 79, 255}},
        {u"amazon aurora postgresql"_s, {255, 153, 0}},
        {u"amazon aurora mysql"_s, {255, 153, 0}},
        {u"aurora"_s, {255, 153, 0}},
        {u"s3"_s, {224, 82, 67}},
        {u"amazon s3"_s, {224, 82, 67}},
        {u"sftp"_s, {0, 176, 255}},
        {u"ftp"_s, {255, 179, 0}},
        {u"ssh"_s, {0, 230, 118}},
        {u"key"_s, {255, 214, 0}},
    };
    return colors.value(typeKey.toLower(), {78, 93, 255});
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

void EngineBadgePicture::setIsDark(bool isDark)
{
    if (std::exchange(m_isDark, isDark) == isDark)
        return;
    Q_EMIT isDarkChanged();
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
    // Its own colours were chosen for dark grounds.
    if (!m_isDark && asset.contains("_dark"_L1)) {
        QPainter tint(&picture);
        tint.setCompositionMode(QPainter::CompositionMode_SourceIn);
        tint.fillRect(picture.rect(), color());
    }
    painter->setRenderHint(QPainter::SmoothPixmapTransform);
    painter->drawImage(area, picture);
}
