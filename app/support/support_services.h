#pragma once

class AuthSessionController;
class SupportAttachmentUploader;

// What tickets are sent with. Both outlive every ticket.
struct SupportServices
{
    AuthSessionController &account;
    const SupportAttachmentUploader &uploader;
};
