#include "hdr/frames/light_tables.h"

#include <cmath>

namespace tov {
namespace {

double decode(double x) { return x <= 0.04045 ? x / 12.92 : std::pow((x + 0.055) / 1.055, 2.4); }
double encode(double x) { return x <= 0.0031308 ? x * 12.92 : 1.055 * std::pow(x, 1 / 2.4) - 0.055; }

template <class Table, class Curve>
void fill(Table& table, double top, Curve curve) {
    const double last = static_cast<double>(table.size() - 1);
    for (size_t i = 0; i < table.size(); ++i) {
        table[i] = static_cast<typename Table::value_type>(top * curve(static_cast<double>(i) / last) + 0.5);
    }
}

HdrLightTables make() {
    HdrLightTables t;
    fill(t.KME_Degamma_Table, 4095, decode);
    fill(t.KME_Degamma_Table10, 4095, decode);
    fill(t.KME_Gamma_Table8, 255, encode);
    return t;
}

}  // namespace

const HdrLightTables& hdrLightTables() {
    static const HdrLightTables tables = make();
    return tables;
}

}  // namespace tov
