#pragma once

#include <QSaveFile>

// Puts the new file in the place of the old one if it is whole. QSaveFile alone does so even when
// the disk had no room for its last piece, which is all of a small file.
inline bool commitWhole(QSaveFile &file)
{
    // Where a part of the piece had room, only the second try finds out why the rest has none.
    return (file.flush() || file.flush()) && file.commit();
}
