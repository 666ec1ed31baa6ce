#pragma once

#include "account/account_form.h"

#include <QVariant>

// The user's name and picture while they are edited. Both live only in the account.
class ProfileForm : public AccountForm
{
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(QString name MEMBER m_name NOTIFY edited)
    Q_PROPERTY(QString presetId READ presetId NOTIFY edited)
    Q_PROPERTY(QString photo READ photo NOTIFY edited)
    Q_PROPERTY(QVariantList presets READ presets CONSTANT)
    Q_PROPERTY(int longestName MEMBER longestName CONSTANT)

public:
    using AccountForm::AccountForm;

    // The service takes no longer one: other services send it along with each request.
    static constexpr int longestName = 100;

    QString presetId() const { return m_presetId; }
    QString photo() const { return m_photo; }
    QVariantList presets() const;

    // Fills the form with what the account has.
    Q_INVOKABLE void load();
    Q_INVOKABLE void choosePreset(const QString &id);
    // From a file that the user chooses.
    Q_INVOKABLE void pickAvatar();
    // Ends with done().
    Q_INVOKABLE void save();

Q_SIGNALS:
    void edited();

private:
    QCoro::Task<void> pick();
    QCoro::Task<void> send(QString name);
    void complain(const QString &text) const;

    QString m_name;
    QString m_presetId;
    QString m_photo;
};
