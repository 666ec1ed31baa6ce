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

static ErdPicture paintPicture(const ErdPictureOrder &order, const CancelToken &end)
{
    const QSizeF size = order.part.size() * order.scale;
    QImage image(int(std::lround(size.width())), int(std::lround(size.height())),
                 QImage::Format_RGB32);
    image.fill(order.painter->look().canvas);
    QPainter painter(&image);
    painter.scale(order.scale, order.scale);
    painter.translate(-order.part.topLeft());
    order.painter->paint(painter, order.part, order.scale, order.without, end);
    return {order, image};
}

void ErdPictures::start()
{
    m_isPainting = true;
    m_thread.start([this, order = *std::exchange(m_next, std::nullopt), end = m_end] {
        const ErdPicture picture = paintPicture(order, end);
        QMetaObject::invokeMethod(
            this, [this, picture] { take(picture); }, Qt::QueuedConnection);
    });
}

void ErdPictures::take(const ErdPicture &picture)
{
    m_isPainting = false;
    if (m_next)
        start();
    Q_EMIT made(picture);
}
