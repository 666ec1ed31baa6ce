/*
 * Carries out the platform services through Qt: file dialogs, texts about program and computer,
 * the usable screen area, opening addresses and handling the window. A file dialog does not block:
 * show() returns while it is open, and the callback gets the chosen paths later, or an empty list
 * after a cancel. A window is placed in two steps, since setPlace() sets the geometry at once and
 * leaves a filter behind that corrects it when the frame is known.
 */
#include "platform/desktop/desktop_services.h"

#include "platform/desktop/mac_window.h"

#include <QAbstractItemView>
#include <QCursor>
#include <QDesktopServices>
#include <QFileDialog>
#include <QGuiApplication>
#include <QLineEdit>
#include <QScreen>

#ifdef __linux__
#include <unistd.h>
#endif

using namespace Qt::StringLiterals;

static QStringList nameFilters(const QStringList &extensions)
{
    const QString allFiles = u"All files (*)"_s;
    QStringList patterns;
    for (const QString &extension : extensions) {
        if (!extension.isEmpty())
            patterns.append("*."_L1 + extension);
    }
    if (patterns.isEmpty())
        return {allFiles};
    // For sql and txt this gives "*.sql, *.txt (*.sql *.txt)": Qt takes the patterns from the
    // brackets, and the part before them is what the user reads.
    const QString allowed = u"%1 (%2)"_s.arg(patterns.join(", "_L1), patterns.join(u' '));
    // No pattern stands for "without extension": such files only show among all.
    return extensions.contains(QString()) ? QStringList{allFiles, allowed}
                                          : QStringList{allowed, allFiles};
}

// Who types a path passes by the names of others: the folder around it, or a shorter name. Qt's own
// dialog selects them on the way and may keep them, and what is selected counts, not what is typed.
static void forgetNamesOnTheWay(const QFileDialog &dialog)
{
    // These are the names of the parts in Qt's own dialog. textEdited comes only from typing, so a
    // click on a file, which fills the field by code, keeps its selection.
    const auto *field = dialog.findChild<QLineEdit *>(u"fileNameEdit"_s);
    auto *list = dialog.findChild<QAbstractItemView *>(u"listView"_s);
    if (field && list) // else the system has its own dialog
        QObject::connect(field, &QLineEdit::textEdited, list, &QAbstractItemView::clearSelection);
}

void DesktopFileDialogs::show(const FileDialogRequest &request,
                              std::function<void(FileDialogAnswer)> answered)
{
    auto *dialog = new QFileDialog(nullptr, request.title);
    dialog->setAttribute(Qt::WA_DeleteOnClose);
    dialog->setWindowModality(Qt::ApplicationModal);
    const bool saves = request.mode == FileDialogRequest::SaveFile;
    dialog->setAcceptMode(saves ? QFileDialog::AcceptSave : QFileDialog::AcceptOpen);
    switch (request.mode) {
    case FileDialogRequest::OpenFile:
        dialog->setFileMode(QFileDialog::ExistingFile);
        break;
    case FileDialogRequest::OpenFiles:
        dialog->setFileMode(QFileDialog::ExistingFiles);
        break;
    case FileDialogRequest::SaveFile:
        dialog->setFileMode(QFileDialog::AnyFile);
        break;
    case FileDialogRequest::Folder:
        dialog->setFileMode(QFileDialog::Directory);
        dialog->setOption(QFileDialog::ShowDirsOnly);
        break;
    }
    if (request.mode != FileDialogRequest::Folder) {
        dialog->setOption(QFileDialog::HideNameFilterDetails); // the names hold the patterns
        dialog->setNameFilters(nameFilters(request.extensions));
    }
    const bool isUsualPlace = QFileInfo(request.usualFolder).isDir();
    dialog->setDirectory(isUsualPlace ? request.usualFolder : *m_folder);
    // Has to follow setDirectory(), since a full path takes the dialog to its own folder.
    if (!request.suggestedPath.isEmpty())
        dialog->selectFile(request.suggestedPath);
    forgetNamesOnTheWay(*dialog);
    // Holds the shared folder instead of this object. A choice made in the usual folder of a
    // request does not change where the other dialogs start.
    const auto finish = [dialog, answered, isUsualPlace, folder = m_folder](int result) {
        if (result == QDialog::Accepted && !isUsualPlace)
            *folder = dialog->directory().path();
        answered({.paths = result == QDialog::Accepted ? dialog->selectedFiles() : QStringList()});
    };
    QObject::connect(dialog, &QFileDialog::finished, dialog, finish);
    dialog->winId(); // makes the window that can be tied to the program's own
    dialog->windowHandle()->setTransientParent(m_window);
    dialog->open();
    // Dialogs that were closed and deleted have left null pointers in the list.
    m_open.removeAll(nullptr);
    m_open.append(dialog);
}

void DesktopFileDialogs::cancelAll()
{
    // The list is emptied first, because reject() runs the callback at once, and that may call
    // show(), which changes m_open during the loop.
    for (const QPointer<QObject> &open : std::exchange(m_open, {})) {
        if (auto *dialog = qobject_cast<QFileDialog *>(open))
            dialog->reject();
    }
}

QString DesktopPackageInformation::version() const
{
    return QStringLiteral(KORVEL_VERSION);
}
QString DesktopPackageInformation::buildNumber() const
{
    return QStringLiteral(KORVEL_BUILD);
}

QString DesktopDeviceInformation::systemName() const
{
#ifdef Q_OS_MACOS
    return u"macOS"_s;
#else
    return u"Linux"_s;
#endif
}
QString DesktopDeviceInformation::computerName() const
{
    return QSysInfo::machineHostName();
}

QRect DesktopDisplays::visibleArea() const
{
    // The pointer may be on no screen. Without any screen at all the answer is an empty rectangle.
    const QScreen *screen = QGuiApplication::screenAt(QCursor::pos());
    if (!screen)
        screen = QGuiApplication::primaryScreen();
    return screen ? screen->availableGeometry() : QRect();
}

// On Linux the descriptors from 3 upwards are only marked to close in a started program; this
// process can go on using them.
bool DesktopUrlLauncher::open(const QUrl &address)
{
#ifdef __linux__
    // The program that is started would keep open whatever it inherits: a connection of a client
    // library that marks none of its own, with the transaction in it, would outlive its tab.
    close_range(STDERR_FILENO + 1, ~0U, CLOSE_RANGE_CLOEXEC);
#endif
    return QDesktopServices::openUrl(address);
}

void DesktopWindowManager::setTitle(const QString &title)
{
    m_window.setTitle(title);
}

void DesktopWindowManager::hideTitleBar()
{
#ifdef Q_OS_MACOS
    hideMacTitleBar(m_window);
#endif
}

void DesktopWindowManager::restoreToNormal()
{
    m_window.setWindowStates(Qt::WindowNoState);
}
// With an area of 1000x800 at 0,0 and a frame of 30 at the top, content of the same size and place
// would need 830 in height. It is cut to 800 with its frame and centred, which leaves content of
// 1000x770 at 0,30. What fits in size but sticks out is centred, too.
QRect placeWithFrame(const QRect &content, const QMargins &frame, const QRect &area)
{
    const QRect wanted = content.marginsAdded(frame);
    if (area.contains(wanted))
        return content;
    QRect place({}, wanted.size().boundedTo(area.size()));
    place.moveCenter(area.center());
    return place.marginsRemoved(frame);
}

// Nobody knows the frame before the window is shown.
class FrameWatch : public QObject
{
public:
    FrameWatch(QWindow &window, const QRect &visibleArea)
        : QObject(&window)
        , m_window(window)
        , m_visibleArea(visibleArea)
    { }

protected:
    bool eventFilter(QObject *, QEvent *event) override
    {
        if (event->type() != QEvent::Expose || !m_window.isExposed())
            return false;
        // Works once: the filter goes before setGeometry(), whose own expose events would
        // otherwise start another correction. The object is still running here, so it can only be
        // deleted later.
        m_window.removeEventFilter(this);
        deleteLater();
        const QMargins frame = m_window.frameMargins();
        const QRect place = placeWithFrame(m_window.geometry(), frame, m_visibleArea);
        if (place != m_window.geometry())
            m_window.setGeometry(place);
        return false;
    }

private:
    QWindow &m_window;
    const QRect m_visibleArea;
};

void DesktopWindowManager::setPlace(const QRect &place, const QRect &visibleArea)
{
    m_window.setGeometry(place);
    m_window.installEventFilter(new FrameWatch(m_window, visibleArea));
}
void DesktopWindowManager::setMinimumSize(QSize size)
{
    m_window.setMinimumSize(size);
}
void DesktopWindowManager::setBackground(const QColor &colour)
{
    m_window.setColor(colour);
}

void DesktopWindowManager::showActive()
{
    m_window.show();
    m_window.raise();
    m_window.requestActivate();
}

// A minimised window still counts as visible, so each signal covers a case that the other misses.
// The window is the context of both connections, which therefore last as long as it does.
void DesktopWindowManager::watchHiding(std::function<void()> hidden)
{
    QObject::connect(&m_window, &QWindow::windowStateChanged, &m_window,
                     [hidden](Qt::WindowState state) {
                         if (state == Qt::WindowMinimized)
                             hidden();
                     });
    QObject::connect(&m_window, &QWindow::visibleChanged, &m_window, [hidden](bool isVisible) {
        if (!isVisible)
            hidden();
    });
}
