// What nearly every source reads; only headers that hardly ever change.
#include <QtCore/QtCore>

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>
