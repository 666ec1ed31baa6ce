#pragma once

#include <QList>
#include <QString>

#include <span>

// What a file store speaks: each has an adapter.
enum class StorageProtocol { S3, Sftp, Ftp };

struct StorageField
{
    enum Kind { Plain, Secret, Port };

    QString name; // as profiles store it
    QString label;
    QString missingText; // empty: the field may be blank
    QString hint;
    Kind kind = Plain;
    QString initial; // in a new profile
};

struct StorageSection
{
    QString title;
    QList<StorageField> fields;
};

// What stands in the form of a file store below its name.
struct StorageForm
{
    QList<StorageSection> sections;
    QString testText; // of the button that tries to connect
    QString testIcon;
};

// A fact that no row may leave out: without it, the row does not compile.
template <typename Fact> class Needed
{
public:
    constexpr Needed(Fact fact)
        : m_fact(fact)
    { }
    constexpr operator Fact() const { return m_fact; }

private:
    Fact m_fact;
};

// One kind of file store and all that sets it apart.
struct StorageKind
{
    static constexpr QLatin1StringView amazonS3{"Amazon S3"};
    static constexpr QLatin1StringView s3Compatible{"S3 Compatible"};
    static constexpr QLatin1StringView sftp{"SFTP"};
    static constexpr QLatin1StringView ftp{"FTP / FTPS"};

    Needed<QLatin1StringView> name; // as profiles store it and the user reads it
    Needed<QLatin1StringView> label; // short enough for a badge
    Needed<QLatin1StringView> description; // where the user chooses among the kinds
    Needed<StorageProtocol> protocol;
    Needed<StorageForm (*)()> form;

    // Its looks. Colours are 0xAARRGGBB.
    Needed<QLatin1StringView> picture; // in app/ui/assets/images/database; empty: there is none
    Needed<QLatin1StringView> word; // names that hold it have the same picture
    Needed<quint32> badgeColor;
    Needed<quint32> cardColor;
};

// In the order in which the user chooses among them.
std::span<const StorageKind> storageKinds();
// Null for what only a newer version knows.
const StorageKind *storageKind(const QString &name);
