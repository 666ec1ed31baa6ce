#pragma once

#include <QDateTime>
#include <QJsonObject>
#include <QUuid>
#include <QVariantMap>

// What rows of the support service mean to views. A tone is "accent", "danger", "" for the colour
// of secondary text, or a colour.

// Ids are only compared and sent back; this is the text to compare.
QString supportId(const QJsonObject &row);

// Maps with id, title, description, submitted, label, iconName, statusText, statusTone, and for a
// ticket isFinished, priorityText, priorityTone and attachment; for an item of the roadmap tone and
// targetVersion.
QVariantMap describeTicket(const QJsonObject &row);
QVariantMap describeRoadmapItem(const QJsonObject &row);
// A map with isStaff, text, time and attachment.
QVariantMap describeMessage(const QJsonObject &row);
QString ticketStatusColor(const QString &status);
QString ticketPriorityColor(const QString &priority);
QString roadmapStatusColor(const QString &status);

// A map with kind, name and address. Only a "picture" is loaded by the program, only a "file" is a
// link, and "text" is neither: the address comes from outside. Without an address it is empty.
QVariantMap describeAttachment(const QString &address);

// What stands behind the last dot, in lower case; without a dot the whole name.
QString extensionOf(const QString &fileName);
bool isAllowedAttachment(const QString &fileName);
bool isImageFileName(const QString &fileName);
QString attachmentContentType(const QString &fileName);
// Below "supports/". The id keeps files of one name apart, and strangers from guessing.
QString attachmentKey(const QString &fileName, const QDateTime &time, const QUuid &id);
