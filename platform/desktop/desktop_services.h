#pragma once

#include "platform/device_information.h"
#include "platform/displays.h"
#include "platform/file_dialogs.h"
#include "platform/package_information.h"
#include "platform/url_launcher.h"
#include "platform/window_manager.h"

#include <QDir>
#include <QPointer>
#include <QQuickWindow>

// The services that Qt itself has on every desktop.

class DesktopFileDialogs : public FileDialogs
{
public:
    explicit DesktopFileDialogs(QWindow *window)
        : m_window(window)
    { }
    void show(const FileDialogRequest &request,
              std::function<void(FileDialogAnswer)> answered) override;
    void cancelAll() override;

private:
    QPointer<QWindow> m_window;
    QList<QPointer<QObject>> m_open;
    // Where the last file was chosen. An open dialog may outlive this object.
    std::shared_ptr<QString> m_folder = std::make_shared<QString>(QDir::homePath());
};

class DesktopPackageInformation : public PackageInformation
{
public:
    QString version() const override;
    QString buildNumber() const override;
};

class DesktopDeviceInformation : public DeviceInformation
{
public:
    QString systemName() const override;
    QString computerName() const override;
};

class DesktopDisplays : public Displays
{
public:
    QRect visibleArea() const override;
};

class DesktopUrlLauncher : public UrlLauncher
{
public:
    bool open(const QUrl &address) override;
};

// Where the content of a window goes so that its frame lies within the area, too.
QRect placeWithFrame(const QRect &content, const QMargins &frame, const QRect &area);

class DesktopWindowManager : public WindowManager
{
public:
    explicit DesktopWindowManager(QQuickWindow &window)
        : m_window(window)
    { }
    void setTitle(const QString &title) override;
    void hideTitleBar() override;
    void restoreToNormal() override;
    void setPlace(const QRect &place, const QRect &visibleArea) override;
    void setMinimumSize(QSize size) override;
    void setBackground(const QColor &colour) override;
    void showActive() override;
    void watchHiding(std::function<void()> hidden) override;

private:
    QQuickWindow &m_window;
};
