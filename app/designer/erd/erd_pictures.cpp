/*
 * Turns orders into images on one worker thread and hands them back on the thread this object
 * lives in. An order that comes during painting waits in m_next, where a newer one replaces it.
 * When an image is done, take() passes it on and starts the waiting order.
 */
#include "designer/erd/erd_pictures.h"

#include <QPainter>

#include <cmath>

ErdPictures::ErdPictures()
{
    m_thread.setMaxThreadCount(1);
}

ErdPictures::~ErdPictures()
{
    m_end.cancel(); // the painter looks at it before each card
    m_thread.waitForDone();
}

void ErdPictures::order(const ErdPictureOrder &order)
{
    m_next = order;
    if (!m_isPainting)
        start();
}

QImage ErdPictures::imageFor(const ErdPictureOrder &order)
{
    const QSizeF pixels = order.part.size() * order.scale;
    const QSize size(int(std::lround(pixels.width())), int(std::lround(pixels.height())));
    m_images.removeIf([size](const QImage &image) { return image.size() != size; });
    for (qsizetype i = 0; i < m_images.size(); ++i) {
        // A detached image shares its pixels with nobody, so it can be painted over without a
        // copy.
        if (m_images[i].isDetached())
            return m_images.takeAt(i);
    }
    return QImage(size, QImage::Format_RGB32);
}

static void paintPicture(QImage &image, const ErdPictureOrder &order, const CancelToken &end)
{
    image.fill(order.painter->look().canvas);
    QPainter painter(&image);
    painter.scale(order.scale, order.scale);
    painter.translate(-order.part.topLeft());
    order.painter->paint(painter, order.part, order.scale, order.without, end);
}

void ErdPictures::start()
{
    m_isPainting = true;
    const ErdPictureOrder order = *std::exchange(m_next, std::nullopt);
    m_thread.start([this, order, image = imageFor(order), end = m_end]() mutable {
        paintPicture(image, order, end);
        const ErdPicture picture{order, std::move(image)};
        // take() runs where order() runs, so m_next, m_images and m_isPainting need no lock.
        QMetaObject::invokeMethod(
            this, [this, picture] { take(picture); }, Qt::QueuedConnection);
    });
}

void ErdPictures::take(const ErdPicture &picture)
{
    m_isPainting = false;
    m_images.append(picture.image);
    Q_EMIT made(picture);
    if (m_next)
        start();
}
