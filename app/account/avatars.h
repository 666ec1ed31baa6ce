#pragma once

#include <QByteArray>
#include <QString>
#include <QVariant>

// The pictures that a user can choose without a photo, for views: maps with id, name, iconName,
// from and to. The first one stands in for an unknown id.
const QVariantList &avatarPresets();

// A photo as it is kept among the user's data, as the address of an image. That travels in each
// request, so it is small. Empty when the bytes are no picture.
QString avatarFromPhoto(const QByteArray &bytes);
