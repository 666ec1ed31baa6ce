#include "engines/storage_kind.h"

#include <algorithm>

using namespace Qt::StringLiterals;

static StorageForm s3Form(const StorageField &endpoint, const StorageField &region)
{
    return {.sections = {{.title = u"S3 Credentials"_s,
                          .fields = {{.name = u"Access Key ID"_s,
                                      .label = u"Access Key ID"_s,
                                      .missingText = u"Access Key ID is required"_s},
                                     {.name = u"Secret Access Key"_s,
                                      .label = u"Secret Access Key"_s,
                                      .missingText = u"Secret Access Key is required"_s,
                                      .kind = StorageField::Secret}}},
                         {.title = u"S3 Configuration"_s,
                          .fields = {endpoint,
                                     region,
                                     {.name = u"Bucket Name"_s,
                                      .label = u"Bucket Name"_s,
                                      .missingText = u"Bucket Name is required"_s}}}},
            .testText = u"Test Storage Connection"_s,
            .testIcon = u"cloud"_s};
}

static StorageForm amazonS3Form()
{
    return s3Form(
        {.name = u"Endpoint URL"_s,
         .label = u"Endpoint URL"_s,
         .hint = u"e.g. https://s3.eu-west-1.amazonaws.com (Optional)"_s},
        {.name = u"Region"_s, .label = u"Region"_s, .missingText = u"Region is required"_s});
}

static StorageForm s3CompatibleForm()
{
    return s3Form(
        {.name = u"Endpoint URL"_s,
         .label = u"Endpoint URL"_s,
         .missingText = u"Endpoint URL is required"_s},
        {.name = u"Region"_s, .label = u"Region"_s, .hint = u"e.g. us-east-1 (Optional)"_s});
}

// Its profiles are made in the form of SSH clients.
static StorageForm sftpForm()
{
    return {};
}

static StorageForm ftpForm()
{
    return {.sections = {{.title = u"FTP Network Settings"_s,
                          .fields = {{.name = u"Address"_s,
                                      .label = u"Host Address"_s,
                                      .missingText = u"Address is required"_s},
                                     {.name = u"Port"_s,
                                      .label = u"Port"_s,
                                      .missingText = u"Port is required"_s,
                                      .kind = StorageField::Port,
                                      .initial = u"21"_s}}},
                         {.title = u"Authentication & Security"_s,
                          .fields = {{.name = u"Username"_s,
                                      .label = u"Username"_s,
                                      .missingText = u"Username is required"_s},
                                     {.name = u"Password"_s,
                                      .label = u"Password"_s,
                                      .missingText = u"Password is required"_s,
                                      .kind = StorageField::Secret}}}},
            .testText = u"Test FTP Connection"_s,
            .testIcon = u"public"_s};
}

static constexpr StorageKind kinds[] = {
    {.name = StorageKind::amazonS3,
     .label = "AWS S3"_L1,
     .description = "Connect directly to your AWS S3 buckets using access keys."_L1,
     .protocol = StorageProtocol::S3,
     .form = amazonS3Form,
     .picture = "s3.svg"_L1,
     .word = "s3"_L1,
     .badgeColor = 0xFFE05243,
     .cardColor = 0xFFFF9800},
    {.name = StorageKind::s3Compatible,
     .label = "S3"_L1,
     .description
     = "Cloudflare R2, DigitalOcean Spaces, MinIO, Wasabi, or other custom S3 endpoints."_L1,
     .protocol = StorageProtocol::S3,
     .form = s3CompatibleForm,
     .picture = "s3.svg"_L1,
     .word = "s3"_L1,
     .badgeColor = 0xFF4E5DFF,
     .cardColor = 0xFF448AFF},
    {.name = StorageKind::sftp,
     .label = "SFTP"_L1,
     .description
     = "Secure File Transfer Protocol. Connect over SSH with password or private key."_L1,
     .protocol = StorageProtocol::Sftp,
     .form = sftpForm,
     .picture = "sftp-icon.svg"_L1,
     .word = "sftp"_L1,
     .badgeColor = 0xFF00B0FF,
     .cardColor = 0xFF4CAF50},
    {.name = StorageKind::ftp,
     .label = "FTP"_L1,
     .description
     = "File Transfer Protocol. Supports plain FTP, implicit, or explicit FTPS modes."_L1,
     .protocol = StorageProtocol::Ftp,
     .form = ftpForm,
     .picture = ""_L1,
     .word = "ftp"_L1,
     .badgeColor = 0xFF4E5DFF,
     .cardColor = 0xFF009688},
};

std::span<const StorageKind> storageKinds()
{
    return kinds;
}

const StorageKind *storageKind(const QString &name)
{
    const auto kind = std::ranges::find_if(
        kinds, [&name](const StorageKind &one) { return name == QLatin1StringView(one.name); });
    return kind == std::end(kinds) ? nullptr : kind;
}
