#include "personality/pagesEdit.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <tuple>

namespace {

std::string contentOf(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

// With their comments and the end of the last one.
TextSpan linesOf(const std::string& text, const TextLine& line) {
    const size_t begin = text.rfind('\n', line.spans.front().begin);
    const size_t end = text.find('\n', line.spans.back().end);
    return {begin == std::string::npos ? 0 : begin + 1,
            end == std::string::npos ? text.size() : end + 1};
}

void insert(PagesEdit& pages, size_t page, size_t at, const std::string& text) {
    pages.edits.push_back({page, {at, at}, text});
}

}  // namespace

PagesEdit pagesEdit_Load(const std::vector<std::string>& paths) {
    PagesEdit pages{paths, {}, {}};
    for (const std::string& path : paths) pages.texts.push_back(contentOf(path));
    return pages;
}

std::string pagesEdit_Text(const PagesEdit& pages, const PageWord& word) {
    return pages.texts[word.page].substr(word.span.begin, word.span.end - word.span.begin);
}

void pagesEdit_Replace(PagesEdit& pages, const PageWord& word, const std::string& text) {
    const std::string& page = pages.texts[word.page];
    TextSpan span = word.span;
    size_t next = page.find_first_not_of(' ', span.end);
    if (next == std::string::npos || page[next] == '\n') next = span.end;  // the last one
    const size_t blanks = next - span.end;
    const size_t room = next - span.begin;
    const size_t wanted = blanks == 0 ? text.size() : std::max(room, text.size() + 1);
    span.end = next;
    pages.edits.push_back({word.page, span, text + std::string(wanted - text.size(), ' ')});
}

void pagesEdit_Append(PagesEdit& pages, size_t page, const TextLine& line,
                      const std::string& words) {
    insert(pages, page, line.spans.back().end, words);
}

void pagesEdit_AddLine(PagesEdit& pages, size_t page, const TextLine& before,
                       const std::string& text) {
    insert(pages, page, linesOf(pages.texts[page], before).end, text + '\n');
}

void pagesEdit_AddBlock(PagesEdit& pages, size_t page, const std::string& text) {
    insert(pages, page, pages.texts[page].size(), '\n' + text);
}

void pagesEdit_Remove(PagesEdit& pages, size_t page, const TextLine& line) {
    pages.edits.push_back({page, linesOf(pages.texts[page], line), ""});
}

void pagesEdit_Apply(PagesEdit& pages) {
    const auto place = [](const PageEdit& edit) {
        return std::tuple(edit.page, edit.span.begin, edit.span.end);
    };
    std::stable_sort(pages.edits.begin(), pages.edits.end(),
                     [&](const PageEdit& a, const PageEdit& b) { return place(a) < place(b); });
    for (auto edit = pages.edits.rbegin(); edit != pages.edits.rend(); edit++) {
        const TextSpan& span = edit->span;
        pages.texts[edit->page].replace(span.begin, span.end - span.begin, edit->text);
    }
    pages.edits.clear();
}

bool pagesEdit_Save(const PagesEdit& pages, const std::string& directory) {
    for (size_t page = 0; page < pages.paths.size(); page++) {
        const std::string& source = pages.paths[page];
        const std::string path = directory + source.substr(source.rfind('/'));
        if (contentOf(path) == pages.texts[page]) continue;
        const std::string unfinished = path + "~";
        std::ofstream file(unfinished, std::ios::binary);
        file << pages.texts[page];
        file.close();
        std::error_code error;
        if (file) std::filesystem::rename(unfinished, path, error);
        if (!file || error) return false;
    }
    return true;
}
