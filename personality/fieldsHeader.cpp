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

// The parts of the header, in the order of the page.
struct HeaderText {
    std::string fields;
    std::string codes;
    std::string shapes;
    std::string rows;

    void addFields(const SchemaTable& table) {
        fields += "\n" + commented("    table_" + table.name + " = " + hexId(table.id()) + ",",
                                   table.comment);
        for (size_t i = 0; i < table.fields.size(); i++) {
            const SchemaField& field = table.fields[i];
            if (field.name.empty()) continue;
            const std::string name = "    " + table.name + "_" + field.name;
            fields += commented(name + " = " + hexId(table.id(i)) + ",", field.comment);
            if (!field.codes.empty()) addCodes(table, field);
        }
    }

    void addCodes(const SchemaTable& table, const SchemaField& field) {
        codes += "\nenum Param" + capital(table.name) + capital(field.name) + " : uint32_t {\n";
        for (const FieldCode& code : field.codes) {
            codes += "    " + upper(table.name) + "_" + upper(field.name) + "_" + upper(code.name) +
                     " = " + std::to_string(code.value) + ",\n";
        }
        codes += "};\n";
    }

    void addDatabase(const Schema& schema, uint8_t database) {
        const std::string list = "paramDb_tables" + std::to_string(database);
        shapes += "inline constexpr ParamTableShape " + list + "[] = {\n";
        for (const SchemaTable& table : schema.tables) {
            if (table.database != database) continue;
            if (!table.name.empty()) addFields(table);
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
};

}  // namespace

std::string schema_Header(const Schema& schema) {
    HeaderText text;
    for (uint8_t database = 0; database < 4; database++) text.addDatabase(schema, database);
    return R"(// The fields of the parameter databases by name, the codes that some of them
// hold, and what a database must look like to be accepted. Written from personality/schema: change
// it there.
#pragma once
#include <cstdint>
#include <span>

// 0x00DDTTFF: database, table, field. A table's own name serves the operations on whole tables.
enum ParamField : uint32_t {)" +
           text.fields + "};\n" + text.codes + R"(
struct ParamTableShape {
    uint8_t table;
    uint8_t fieldCount;
};

)" + text.shapes +
           R"(
struct ParamDbValidationRow {
    uint8_t headerTable;
    uint16_t schemaNumber;
    const char* identity;  // empty: any
    uint8_t digest[16];
    std::span<const ParamTableShape> tables;  // all of them, the header table too, by number
};

inline constexpr ParamDbValidationRow paramDb_validationRows[] = {  // by database
)" + text.rows +
           "};\n";
}
