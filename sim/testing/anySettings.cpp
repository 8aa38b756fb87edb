#include "sim/testing/anySettings.h"

namespace {

bool mayDiffer(const SchemaField& field, std::string_view kept) {
    const bool isNumber = !field.shape.isText && !field.shape.isDigits && field.links.empty();
    return isNumber && !field.name.empty() && !field.makesRecords() &&
           kept.find(" " + field.name + " ") == kept.npos;
}

uint32_t anyValue(const SchemaField& field, std::mt19937& chance) {
    if (!field.codes.empty()) return field.codes[chance() % field.codes.size()].value;
    if (field.shape.width == 1) return chance() % 2;
    const bool neverNone = field.name.starts_with("priority") || field.name == "gapMs";
    if (field.name.ends_with("Ms") && neverNone) return 50 + chance() % 300;
    const bool isLong = field.name.ends_with("Ms") && chance() % 2;
    return chance() % (isLong ? 300 : 5);
}

}  // namespace

std::string sim_ChangeSettings(Personality& pages, const AnySettings& any, std::mt19937 chance) {
    std::string changed;
    for (int left = any.count; left > 0;) {
        const SchemaTable& table = *pages.schema->find(any.tables[chance() % any.tables.size()]);
        const SchemaField& field = table.fields[chance() % table.fields.size()];
        if (!mayDiffer(field, any.kept)) continue;
        const uint32_t element = chance() % field.shape.count;
        const uint32_t value = anyValue(field, chance);
        const uint32_t id = table.id(&field - table.fields.data());
        for (size_t record = table.firstRecord; record < pages.of(table).size(); record++)
            pages.set(id, record, element, value);
        changed += table.name + "_" + field.name + "[" + std::to_string(element) +
                   "]=" + std::to_string(value) + " ";
        left--;
    }
    return changed;
}
