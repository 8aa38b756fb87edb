#include "personality/schema.h"

namespace {

std::string upper(const std::string& name) {
    std::string text;
    for (const char c : name) {
        if (isupper(static_cast<unsigned char>(c))) text += '_';
        text += static_cast<char>(toupper(static_cast<unsigned char>(c)));
    }
    return text;
}

std::string capital(std::string name) {
    name[0] = static_cast<char>(toupper(static_cast<unsigned char>(name[0])));
    return name;
}

std::string hexId(uint32_t id) {
    char text[16];
    snprintf(text, sizeof text, "0x%06X", id);
    return text;
}

// A line of the header, with its comment where that fits.
std::string commented(std::string line, const std::string& comment) {
    if (!comment.empty() && line.size() + comment.size() < 96) line += "  // " + comment;
    return line + "\n";
}

std::string bytesOf(const std::string& list) {
    std::string text;
    for (const TextItem& item : text_Items(list)) text += (text.empty() ? "" : ", ") + item.text;
    return text;
}

void addCodes(std::string& text, const SchemaTable& table, const SchemaField& field) {
    text += "enum Param" + capital(table.name) + capital(field.name) + " : uint32_t {\n";
    for (const FieldCode& code : field.codes) {
        text += "    " + upper(table.name) + "_" + upper(field.name) + "_" + upper(code.name) +
                " = " + std::to_string(code.value) + ",\n";
    }
    text += "};\n";
}

void addFields(std::string& text, const SchemaTable& table) {
    const auto add = [&](const std::string& name, uint32_t id, const std::string& comment) {
        text += commented("constexpr ParamField " + name + "{" + hexId(id) + "};", comment);
    };
    text += "\n";
    add("table_" + table.name, table.id(), table.comment);
    for (size_t i = 0; i < table.fields.size(); i++) {
        const SchemaField& field = table.fields[i];
        if (!field.name.empty()) add(table.name + "_" + field.name, table.id(i), field.comment);
    }
    for (const SchemaField& field : table.fields) {
        if (!field.codes.empty()) addCodes(text, table, field);
    }
}

}  // namespace

std::string schema_Header(const Schema& schema, const std::string& part) {
    std::string text =
        "// Settings by name, and the codes that some of them hold. Written from "
        "personality/schema:\n"
        "// change it there.\n#pragma once\n#include \"storage/config/paramField.h\"\n";
    for (const SchemaTable& table : schema.tables) {
        if (!table.name.empty() && table.part == part) addFields(text, table);
    }
    return text;
}

std::string schema_Shapes(const Schema& schema) {
    std::string shapes, rows;
    for (uint8_t database = 0; database < 4; database++) {
        const std::string list = "paramDb_tables" + std::to_string(database);
        shapes += "inline constexpr ParamTableShape " + list + "[] = {\n";
        for (const SchemaTable& table : schema.tables) {
            if (table.database != database) continue;
            const std::string number = "0x" + hexId(table.number).substr(6);
            const std::string count = std::to_string(table.fields.size());
            shapes += commented("    {" + number + ", " + count + "},", table.name);
            if (!table.isHeader) continue;
            const std::string& identity = table.fields[1].initial;
            rows += "    {" + number + ", " + table.fields[0].initial + ", " +
                    (identity.empty() ? "\"\"" : identity) + ",\n     {" +
                    bytesOf(table.fields[2].initial) + "},\n     " + list + "},\n";
        }
        shapes += "};\n";
    }
    return R"(// What a parameter database must look like to be accepted. Written from personality/schema: change
// it there.
#pragma once
#include <cstdint>
#include <span>

struct ParamTableShape {
    uint8_t table;
    uint8_t fieldCount;
};

)" + shapes +
           R"(
struct ParamDbValidationRow {
    uint8_t headerTable;
    uint16_t schemaNumber;
    const char* identity;  // empty: any
    uint8_t digest[16];
    std::span<const ParamTableShape> tables;  // all of them, the header table too, by number
};

inline constexpr ParamDbValidationRow paramDb_validationRows[] = {  // by database
)" + rows + "};\n";
}
