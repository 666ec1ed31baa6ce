#pragma once

class QQuickItem;
class QQuickWindow;

// Screen readers can ask any item for its name and text, whether it is visible or not. From begin()
// to end() only the given item and what it holds answer them.
namespace SilencedItems {
void begin(QQuickWindow &window, QQuickItem &speaking);
void end();
} // namespace SilencedItems
