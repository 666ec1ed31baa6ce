#pragma once

#include "designer/erd/erd_painter.h"

#include <QImage>
#include <QThreadPool>

// What a picture of a part of a diagram is to show, and how.
struct ErdPictureOrder
{
    std::shared_ptr<const ErdPainter> painter;
    QRectF part; // in units of the canvas
    double scale = 1; // pixels of the image for a unit
    int without = -1; // the table that is being dragged
};

struct ErdPicture
{
    ErdPictureOrder order;
    QImage image;
};

// Paints pictures on a thread of its own, one after the other; only the newest order counts. The
// shared thread pool would do harm: Qt fills the areas of a window through it, and each of its
// threads would keep its own letters for every scale.
class ErdPictures : public QObject
{
    Q_OBJECT

public:
    ErdPictures();
    ~ErdPictures() override;

    void order(const ErdPictureOrder &order);

Q_SIGNALS:
    void made(const ErdPicture &picture);

private:
    void start();
    void take(const ErdPicture &picture);
    QImage imageFor(const ErdPictureOrder &order);

    QThreadPool m_thread;
    CancelToken m_end;
    std::optional<ErdPictureOrder> m_next;
    bool m_isPainting = false;
    // Used again as soon as nobody shows them: else the memory of each would be kept for a while.
    QList<QImage> m_images;
};
