// Changes the texts of pages: first all edits are noted, with places in the texts as they were
// read, then they are made at once.
#pragma once
#include "personality/pages.h"

struct PageEdit {
    size_t page;
    TextSpan span;
    std::string text;
};

struct PagesEdit {
    std::vector<std::string> paths;
    std::vector<std::string> texts;
    std::vector<PageEdit> edits;
};

PagesEdit pagesEdit_Load(const std::vector<std::string>& paths);
std::string pagesEdit_Text(const PagesEdit& pages, const PageWord& word);

// Columns stay in line as far as there is room.
void pagesEdit_Replace(PagesEdit& pages, const PageWord& word, const std::string& text);
void pagesEdit_Append(PagesEdit& pages, size_t page, const TextLine& line,
                      const std::string& words);
void pagesEdit_AddLine(PagesEdit& pages, size_t page, const TextLine& before,
                       const std::string& text);
void pagesEdit_AddBlock(PagesEdit& pages, size_t page, const std::string& text);
void pagesEdit_Remove(PagesEdit& pages, size_t page, const TextLine& line);

void pagesEdit_Apply(PagesEdit& pages);
// Writes each page under its own name. One that is there is the old or the new one, whatever
// happens.
[[nodiscard]] bool pagesEdit_Save(const PagesEdit& pages, const std::string& directory);
