/*
 * Writes a diagram to a PDF, PNG or JPEG file that the user names. `run` asks for the path, starts
 * `writeErdFile` on a thread of its own and waits for one answer, which comes either from that
 * thread or from the user cancelling in the progress dialog. Both sides share an ErdFileGate: the
 * writer calls `finish` on it before committing, the dialog `giveUp` before answering. PDF and
 * images use the same area around the diagram but work out their scales separately.
 */
#include "designer/erd/erd_export.h"

#include "flow/flow.h"
#include "flow/on_worker.h"
#include "platform/whole_file.h"
#include "ui/dialog_service.h"
#include "ui/file_paths.h"
#include "ui/file_picker.h"
#include "ui/module_file.h"
#include "ui/snack_bar.h"
#include "ui/translator.h"

#include <QCoroTimer>
#include <QDir>
#include <QFileInfo>
#include <QPainter>
#include <QPdfWriter>
#include <QRegularExpression>

#include <cmath>

using namespace Qt::StringLiterals;

QRectF erdExportArea(const ErdLayout &layout)
{
    constexpr double room = 60;
    const QRectF bounds = layout.bounds();
    // Adds 60 units on each side, but the left and top margins stop at 0: bounds starting at 100
    // give 40, and those starting at 20 give 0. Bounds that start at -10 stay there, with no
    // margin added.
    QRectF area = bounds.adjusted(-room, -room, room, room);
    // The canvas begins at its origin, but for lines that go around its uppermost cards.
    area.setLeft(std::min(bounds.left(), std::max(0.0, area.left())));
    area.setTop(std::min(bounds.top(), std::max(0.0, area.top())));
    return area;
}

double erdImageScale(const QSizeF &size)
{
    constexpr double best = 2;
    constexpr double mostPixels = 64e6;
    constexpr double longestSide = 65'500; // of a JPEG
    // The smallest limit wins. An area of 1,000 by 800 gets the full 2; 10,000 by 10,000 gets 0.8
    // from the pixel count; 100,000 by 100 gets 0.655 from its longer side.
    return std::min({best, std::sqrt(mostPixels / (size.width() * size.height())),
                     longestSide / size.width(), longestSide / size.height()});
}

QString erdFileName(const QString &baseName, const QString &format)
{
    static const QRegularExpression blanks(u"\\s+"_s);
    static const QRegularExpression unfit(u"[/\\\\\\x00-\\x1f\\x7f]"_s);
    QString name = baseName;
    // A run of blanks becomes one underscore, while each slash, backslash or control character
    // gets its own: `my  shop/eu` as pdf gives `my_shop_eu_ERD.pdf`.
    name.replace(blanks, u"_"_s).replace(unfit, u"_"_s);
    return name + u"_ERD."_s + format;
}

static bool writePdf(QIODevice &file, const ErdExport &what, const CancelToken &cancelled)
{
    const ErdPainter &diagram = *what.painter;
    const QRectF area = erdExportArea(diagram.layout());
    constexpr double pointsForUnit = 2;
    constexpr double longestSide = 14'400; // that readers show
    // Up to 7,200 units on the longer side the scale stays at 2 points; 10,000 units get 1.44.
    const double points
        = std::min(pointsForUnit, longestSide / std::max(area.width(), area.height()));
    QPdfWriter writer(&file);
    writer.setTitle(what.baseName);
    // An exact match keeps Qt from taking a standard paper size that is close. Page size and
    // margins have to be set before the painter begins, as they shape the first page.
    writer.setPageSize(
        QPageSize(area.size() * points, QPageSize::Point, {}, QPageSize::ExactMatch));
    writer.setPageMargins(QMarginsF());
    QPainter painter;
    if (!painter.begin(&writer))
        return false;
    // A point is 1/72 inch, and the resolution is in dots per inch, so this is device dots for
    // each diagram unit.
    const double scale = points * writer.resolution() / 72;
    painter.scale(scale, scale);
    painter.translate(-area.topLeft());
    painter.fillRect(area, diagram.look().canvas);
    diagram.paint(painter, area, scale, -1, cancelled);
    return painter.end();
}

static bool writeImage(QIODevice &file, const ErdExport &what, const CancelToken &cancelled)
{
    const ErdPainter &diagram = *what.painter;
    const QRectF area = erdExportArea(diagram.layout());
    const double scale = erdImageScale(area.size());
    const bool isPng = what.format == "png"_L1;
    // Cutting off the fractions keeps the image within the limits of the scale. Both formats take
    // four bytes a pixel, which the pieces below count on.
    QImage image(int(area.width() * scale), int(area.height() * scale),
                 isPng ? QImage::Format_ARGB32_Premultiplied : QImage::Format_RGB32);
    // The file has no error of its own then, and from that `writeErdFile` concludes that memory
    // ran out.
    if (image.isNull())
        return false;
    image.fill(diagram.look().canvas);
    // Qt draws nothing beyond 32,767 pixels, so each piece is an image for itself.
    constexpr int side = 8192;
    for (int top = 0; top < image.height(); top += side) {
        for (int left = 0; left < image.width(); left += side) {
            if (cancelled.isCancelled())
                return false;
            // Shares the memory of `image` without a copy, so painting goes straight into it. The
            // line length is that of the whole image, which makes each row of the piece start in
            // the right place. A width of 20,000 gives pieces of 8,192, 8,192 and 3,616.
            QImage piece(image.scanLine(top) + qsizetype(left) * 4,
                         std::min(side, image.width() - left), std::min(side, image.height() - top),
                         image.bytesPerLine(), image.format());
            QPainter painter(&piece);
            // Pixels become diagram units here: at scale 2 the second piece begins 4,096 units to
            // the right.
            const QPointF corner = area.topLeft() + QPointF(left, top) / scale;
            painter.scale(scale, scale);
            painter.translate(-corner);
            diagram.paint(painter, {corner, QSizeF(piece.size()) / scale}, scale, -1, cancelled);
        }
    }
    constexpr int jpegQuality = 90;
    return isPng ? image.save(&file, "PNG") : image.save(&file, "JPEG", jpegQuality);
}

QString writeErdFile(const QString &path, const ErdExport &what, ErdFileGate &gate)
{
    const QString folder = QFileInfo(path).absolutePath();
    if (!QDir().mkpath(folder))
        return folder + u" cannot be made."_s;
    // QSaveFile writes beside the target until it is committed, so each early return leaves an
    // existing file as it was.
    QSaveFile file(path);
    if (!file.open(QIODevice::WriteOnly))
        return file.errorString();
    const bool isWritten = what.format == "pdf"_L1 ? writePdf(file, what, gate.cancelled())
                                                   : writeImage(file, what, gate.cancelled());
    // A writer that stopped because of the cancellation has not failed, so no error is reported
    // for it.
    if (!isWritten && !gate.cancelled().isCancelled()) {
        return file.error() == QFileDevice::NoError
            ? u"There is not enough memory for this image."_s
            : file.errorString();
    }
    // If the user gave up first, nothing is committed. The empty string covers both that and
    // success; `run` tells them apart by the gate.
    return !gate.finish() || commitWhole(file) ? QString() : file.errorString();
}

QCoro::Task<QString> ErdExportRunner::askForPath(ErdExport what)
{
    QStringList extensions{what.format};
    if (what.format == "jpg"_L1)
        extensions.append(u"jpeg"_s);
    const FileDialogRequest request{.mode = FileDialogRequest::SaveFile,
                                    .title = u"Save Diagram Export"_s,
                                    .extensions = extensions,
                                    .suggestedPath = erdFileName(what.baseName, what.format)};
    const FileDialogAnswer answer = co_await engineObject<FilePicker>(m_engine)->pick(request);
    if (!answer.error.isEmpty())
        throw std::runtime_error(answer.error.toStdString());
    const QString path = answer.paths.value(0);
    // An empty path means that the user backed out, here or at the question about replacing a
    // file.
    if (path.isEmpty())
        co_return path;
    // The system has asked about the name as it was typed, not about the completed one.
    const QString complete = withAllowedExtension(path, extensions);
    if (complete != path) {
        const bool mayWrite = co_await mayReplaceFile(engineObject<DialogService>(m_engine),
                                                      engineObject<Translator>(m_engine), complete);
        if (!mayWrite)
            co_return QString();
    }
    co_return complete;
}

// The dialog closes when the file is written; its other end is the user's wish to cancel.
static QCoro::Task<void> offerToCancel(DialogService *dialogs, std::shared_ptr<ErdFileGate> gate,
                                       CancelToken isWritten, Answer<QString> answer)
{
    // Most files are there before anyone could read the dialog.
    constexpr std::chrono::milliseconds patience(200);
    co_await QCoro::sleepFor(patience);
    if (isWritten.isCancelled())
        co_return;
    const QVariantMap properties;
    co_await dialogs->open(moduleFile(u"Designer", u"ErdExportProgress"), properties, isWritten);
    // The dialog also returns when the file is written. Only if the user closed it and the gate
    // still lets go is the empty answer given, so that `run` need not wait for the thread.
    if (!isWritten.isCancelled() && gate->giveUp())
        answer.give(QString());
}

QCoro::Task<void> ErdExportRunner::run(ErdExport what)
{
    auto *snackBar = engineObject<SnackBar>(m_engine);
    auto *dialogs = engineObject<DialogService>(m_engine);
    QString path, error;
    // Shared, because the writing thread and the dialog's flow can both outlast this coroutine
    // after a cancellation.
    const auto gate = std::make_shared<ErdFileGate>();
    try {
        path = co_await askForPath(what);
        if (!path.isEmpty()) {
            const Answer<QString> answer;
            const CancelToken isWritten;
            LooseThreads::start(
                [path, what, gate, answer] { answer.give(writeErdFile(path, what, *gate)); });
            if (dialogs->hasWindow())
                startFlow("Showing an export failed",
                          offerToCancel(dialogs, gate, isWritten, answer));
            error = co_await answer.wait();
            // Closes the progress dialog, or keeps it from opening if the file was done within the
            // waiting time.
            isWritten.cancel();
        }
    } catch (const std::runtime_error &failure) {
        error = QString::fromUtf8(failure.what());
    }
    // The order matters: after a failed file dialog the path is empty too, and that must not pass
    // for a cancellation.
    if (!error.isEmpty()) {
        snackBar->show(u"Failed to save file: "_s + error, SnackBar::Danger);
    } else if (path.isEmpty() || gate->cancelled().isCancelled()) {
        snackBar->show(u"Export cancelled."_s);
    } else {
        // The size is read from the finished file: 1,536 bytes are shown as 1.5 KB.
        snackBar->show(u"ERD exported to %1 (%2 KB)"_s.arg(
                           fileNameOfPath(path),
                           QString::number(double(QFileInfo(path).size()) / 1024, 'f', 1)),
                       SnackBar::Success);
    }
}
