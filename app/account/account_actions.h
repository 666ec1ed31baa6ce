#pragma once

#include "account/account_form.h"

// What the last card of the account page does.
class AccountActions : public AccountForm
{
    Q_OBJECT
    QML_ELEMENT

public:
    using AccountForm::AccountForm;

    // Asks, signs out and erases what is saved on this device.
    Q_INVOKABLE void logOutAndErase();
    // Asks, and files a request to the support.
    Q_INVOKABLE void requestAccountDeletion();

private:
    // The hindrance kept an upload from sending everything.
    QCoro::Task<void> erase(QString hindrance = {});
    QCoro::Task<void> requestDeletion();
};
