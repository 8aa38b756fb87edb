#include "sim/testing/simLists.h"

#include <algorithm>
#include <list>

#include "sim/testing/wholeRadio.h"

namespace {

constexpr uint8_t HOST_OF_TESTS = 9;

std::list<std::string> seen;

void note(const TaskMessageBody& body) {
    const bool isOfList = body.id >= ListOpenRequest::ID && body.id <= ListSelectAnswer::ID;
    if (isOfList && static_cast<const PersMessage&>(body).senderHost < HOST_OF_TESTS) return;
    seen.emplace_back(reinterpret_cast<const char*>(&body), body.length);
}

std::string wordsOf(const ListRow& row) {
    std::string text = row.text.text;
    std::ranges::replace(text, '\n', '/');
    return row.flags & LIST_ROW_MARKED ? text + "*" : text;
}

}  // namespace

SimLists::SimLists() {
    sim_StartRadio();
    sim_RunFor(2000);
    client = {baseLib_OwnUnitAddress(), HOST_OF_TESTS};
    sim_OverhearPers(note);
}

SimLists::SimLists(const Personality& radio) {
    sim_MakeRadio(radio);
    *this = SimLists();
}

uint8_t SimLists::open(ListOpenRequest request) {
    ask(request);
    return take<ListOpenAnswer>().value().slot;
}

std::string SimLists::read(ListReadRequest request) {
    ask(request);
    const auto answer = take<ListReadAnswer>();
    if (!answer) return "no answer";
    std::string text;
    if (request.move != 0)
        text = (answer->moved > 0 ? "+" : "") + std::to_string(answer->moved) + ": ";
    for (size_t i = 0; i < answer->rowCount; i++)
        text += (i > 0 ? ", " : "") + wordsOf(answer->rows[i]);
    return text;
}

std::string SimLists::search(uint8_t slot, const char* text, ListMatchMode mode) {
    ListReadRequest request{.slot = slot, .rows = LIST_MOST_ROWS, .matchMode = mode};
    request.search.set(text);
    return read(request);
}

std::string SimLists::items(ListOpenRequest request) {
    const uint8_t slot = open(request);
    if (slot == LIST_NO_SLOT) return "refused";
    const std::string all = items(slot);
    ask(ListCloseRequest{.slot = slot});
    return all;
}

std::string SimLists::items(uint8_t slot) {
    const auto moveBy = [&](int16_t move) {
        ask(ListReadRequest{.slot = slot, .move = move, .rows = 1});
        return take<ListReadAnswer>().value();
    };
    ListReadAnswer answer = moveBy(0);
    if (answer.rowCount == 0) return "";
    int16_t cursor = 0;
    for (; !(answer.rows[0].flags & LIST_ROW_FIRST); cursor++) answer = moveBy(-1);
    std::string all;
    for (int16_t index = 0;; index++, answer = moveBy(1)) {
        const std::string row = wordsOf(answer.rows[0]);
        all += (index > 0 ? ", " : "") + (index == cursor ? "[" + row + "]" : row);
        if (!(answer.rows[0].flags & LIST_ROW_LAST)) continue;
        moveBy(cursor - index);
        return all;
    }
}

bool SimLists::take(uint16_t id, void* message, size_t size) {
    const auto found = std::ranges::find_if(seen, [&](const std::string& bytes) {
        TaskMessageBody head;
        memcpy(&head, bytes.data(), sizeof head);
        return head.id == id;
    });
    if (found == seen.end()) return false;
    memcpy(message, found->data(), std::min(size, found->size()));
    seen.erase(found);
    return true;
}

void SimLists::forget() { seen.clear(); }
