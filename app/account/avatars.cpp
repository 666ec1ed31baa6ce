#include "account/avatars.h"

#include <QBuffer>
#include <QImageReader>
#include <QPainter>

using namespace Qt::StringLiterals;

static constexpr int photoSide = 96;
static constexpr int mostBytes = 3000;

const QVariantList &avatarPresets()
{
    const auto preset
        = [](const char *id, const char *name, const char *icon, const char *from, const char *to) {
              return QVariantMap{{u"id"_s, QString::fromLatin1(id)},
                                 {u"name"_s, QString::fromLatin1(name)},
                                 {u"iconName"_s, QString::fromLatin1(icon)},
                                 {u"from"_s, QString::fromLatin1(from)},
                                 {u"to"_s, QString::fromLatin1(to)}};
          };
    static const QVariantList presets{
        preset("db_admin", "DB Admin", "storage", "#F59E0B", "#D97706"),
        preset("backend", "Backend Dev", "dns", "#3B82F6", "#1D4ED8"),
        preset("frontend", "Frontend Dev", "code", "#EC4899", "#BE185D"),
        preset("devops", "DevOps Eng", "cloud_queue", "#10B981", "#047857"),
        preset("security", "Security Specialist", "security", "#EF4444", "#B91C1C"),
        preset("fullstack", "Fullstack Dev", "layers", "#8B5CF6", "#6D28D9")};
    return presets;
}

QString avatarFromPhoto(const QByteArray &bytes)
{
    QBuffer source;
    source.setData(bytes);
    QImageReader reader(&source);
    reader.setAutoTransform(true);
    const QImage photo = reader.read();
    if (photo.isNull())
        return {};
    const int side = std::min(photo.width(), photo.height());
    const QImage square
        = photo.copy((photo.width() - side) / 2, (photo.height() - side) / 2, side, side);
    QImage small(photoSide, photoSide, QImage::Format_RGB32);
    small.fill(Qt::white); // a JPEG has no transparent places
    QPainter(&small).drawImage(
        0, 0, square.scaled(photoSide, photoSide, Qt::IgnoreAspectRatio, Qt::SmoothTransformation));
    for (int quality = 85; quality >= 0; quality -= 5) {
        QByteArray jpeg;
        QBuffer target(&jpeg);
        if (!small.save(&target, "JPEG", quality))
            return {};
        if (jpeg.size() <= mostBytes)
            return u"data:image/jpeg;base64,"_s + QString::fromLatin1(jpeg.toBase64());
    }
    return {};
}
