/*
 * Replaces the machine's preferences, file dialogs, URL launcher and package information with
 * objects that touch nothing outside the test. A test sets the public fields that decide the
 * answers, lets the program run, and then reads what was recorded in the others.
 */
#pragma once

#include "platform/file_dialogs.h"
#include "platform/package_information.h"
#include "platform/preferences_store.h"
#include "platform/url_launcher.h"

#include <QHash>

// Stand-ins for what a test must not take from the machine.

struct StandInPreferences : PreferencesStore
{
    QVariant value(const QString &name) const override { return values.value(name); }
    QStringList names() const override { return values.keys(); }
    void setValue(const QString &name, const QVariant &value) override
    {
        // An invalid QVariant means removal, so names() never lists a preference without a value.
        if (value.isValid())
            values[name] = value;
        else
            values.remove(name);
    }
    QString save() override
    {
        ++saves;
        return error;
    }

    // Of a user who is past the program's introduction.
    QHash<QString, QVariant> values{{QStringLiteral("onboarding_completed"), true},
                                    {QStringLiteral("local_vault_welcome_completed"), true},
                                    {QStringLiteral("home_tutorial_shown"), true},
                                    {QStringLiteral("workspace_tutorial_shown"), true}};
    // It stays until the test changes it, so each later save() gives the same answer.
    QString error; // what the next saves answer
    int saves = 0;
};

// Answers before show() returns, so the test must set the answer beforehand. cancelAll() only
// counts and calls nobody back.
struct StandInFileDialogs : FileDialogs
{
    void show(const FileDialogRequest &request,
              std::function<void(FileDialogAnswer)> answered) override
    {
        requests.append(request);
        answered(answer);
    }

    void cancelAll() override { ++cancels; }

    FileDialogAnswer answer;
    QList<FileDialogRequest> requests;
    int cancels = 0;
};

// The address is recorded even when works is false, so a test can see what was tried.
struct StandInUrlLauncher : UrlLauncher
{
    bool open(const QUrl &address) override
    {
        opened.append(address);
        return works;
    }

    bool works = true;
    QList<QUrl> opened;
};

struct StandInPackageInformation : PackageInformation
{
    QString version() const override { return QStringLiteral("2.4.0"); }
    QString buildNumber() const override { return QStringLiteral("17"); }
};
