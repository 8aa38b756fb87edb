#include "ui/window/pw_window.h"

#include "platform/osHeap.h"
#include "platform/sysErr.h"
#include "ui/window/monoGc.h"
#include "ui/window/pw_draw.h"

namespace {

constexpr int ERROR_NO_ROOT = 518;

constinit struct {
    uint32_t eventsUnderWay;
    PwWindow* destroyed;  // wait for the end of those events
} self{};

bool deliver(PwWindow* window, PwEvent event) {
    const PwEventScope scope;
    event.window = window;
    return window->handler != nullptr && window->handler(event);
}

bool climb(PwRoot* root, const PwEvent& event) {
    if (root == nullptr) {
        sysErr_Record(ERROR_NO_ROOT, event.kind);
        return false;
    }
    const PwEventScope scope;
    for (PwWindow* window = root->focus; window != nullptr; window = window->parent) {
        if (!window->destroyed && deliver(window, event)) return true;
    }
    return false;
}

bool isWithin(const PwWindow* window, const PwWindow* ancestor) {
    while (window != nullptr && window != ancestor) window = window->parent;
    return window != nullptr;
}

bool liesAbove(const PwWindow* sibling, const PwWindow* window, bool isYounger) {
    return sibling->floats == window->floats ? isYounger : sibling->floats;
}

// A handler may destroy any window, which keeps its link to the next one until it is freed.
template <class Visit>
void forEachChild(PwWindow* window, Visit visit) {
    const PwEventScope scope;
    for (PwWindow* child = window->firstChild; child != nullptr; child = child->nextSibling) {
        if (!child->destroyed) visit(child);
    }
}

void paintWithin(PwWindow* window, const PwRect& rect, bool withChildren) {
    if (!window->mapped) return;
    const PwEventScope scope;
    PwGc gc = Pw_GcOf(window);
    const bool shows = Pw_RegionTouches(gc.region, rect);
    if (shows && window->paint != nullptr) window->paint(gc);
    if (!withChildren) return;
    // It has painted all of itself, and so over all its parts.
    const PwRect spoilt = shows && window->paint != nullptr ? window->rect : rect;
    forEachChild(window, [&](PwWindow* child) {
        paintWithin(child, child->focusable ? rect : spoilt, true);
    });
}

void uncover(const PwWindow* window) {
    if (window->root->window.destroyed) return;
    paintWithin(&window->root->window, window->rect, true);
    IPw_RootExpose(window->root, window->rect);
}

void unlink(PwWindow* window) {
    if (window->parent == nullptr) return;
    PwWindow** link = &window->parent->firstChild;
    while (*link != window) link = &(*link)->nextSibling;
    *link = window->nextSibling;
}

void destroyTree(PwWindow* window) {
    window->destroyed = true;
    window->mapped = false;
    unlink(window);
    if (window->root->focus == window) {
        window->root->focus = nullptr;
        deliver(window, {.kind = PW_EVENT_FOCUS_OUT});
    }
    while (window->firstChild != nullptr) destroyTree(window->firstChild);
    deliver(window, {.kind = PW_EVENT_DESTROY});
    window->nextDestroyed = self.destroyed;
    self.destroyed = window;
}

void release(PwWindow* window) {
    if (window->record != nullptr) osHeap_Free(window->record);
    if (window->parent == nullptr) {
        osHeap_Free(window->root);
    } else {
        osHeap_Free(window);
    }
}

}  // namespace

PwEventScope::PwEventScope() { self.eventsUnderWay++; }

PwEventScope::~PwEventScope() {
    if (--self.eventsUnderWay != 0) return;
    while (PwWindow* window = self.destroyed) {
        self.destroyed = window->nextDestroyed;
        release(window);
    }
}

PwRoot* IPw_RootWindowCreate(int width, int height, const PwRootOps* ops) {
    const PwEventScope scope;
    monoGc_RegisterOps();
    PwRoot* root = osHeap_New<PwRoot>();
    root->ops = ops;
    root->window = {.root = root, .rect = Pw_Rect(0, 0, width, height), .mapped = true};
    if (ops->start != nullptr) ops->start(root);
    return root;
}

void IPw_RootWindowDestroy(PwRoot* root) { Pw_WindowDestroy(&root->window); }

void IPw_RootExpose(PwRoot* root, const PwRect& rect) {
    if (Pw_RectIsEmpty(Pw_RectIntersection(root->window.rect, rect))) return;
    if (root->ops->requestRepaint != nullptr) root->ops->requestRepaint();
}

PwWindow* Pw_WindowCreate(PwWindow* parent, const PwRect& rect, size_t recordSize) {
    // What is opened over a screen that has just closed stands over the one below.
    while (parent != nullptr && parent->destroyed) parent = parent->parent;
    if (parent == nullptr) sysErr_FatalStop();
    PwWindow* window = osHeap_New<PwWindow>();
    *window = {.root = parent->root, .parent = parent, .rect = rect};
    if (recordSize != 0) window->record = osHeap_Calloc(1, recordSize);
    PwWindow** link = &parent->firstChild;
    while (*link != nullptr) link = &(*link)->nextSibling;
    *link = window;
    return window;
}

void Pw_WindowDestroy(PwWindow* window) {
    if (window->destroyed) return;
    const PwEventScope scope;
    const bool wasMapped = window->mapped;
    const bool hadFocus = isWithin(window->root->focus, window);
    destroyTree(window);
    if (wasMapped) uncover(window);
    if (!hadFocus || window->root->focus != nullptr) return;
    PwWindow* heir = window->parent;
    while (heir != nullptr && (heir->destroyed || !heir->focusable)) heir = heir->parent;
    if (heir != nullptr) Pw_WindowSetFocus(heir);
}

void Pw_WindowMap(PwWindow* window) {
    if (window->mapped || window->destroyed) return;
    window->mapped = true;
    paintWithin(window, window->rect, true);
    IPw_RootExpose(window->root, window->rect);
}

void Pw_WindowUnmap(PwWindow* window) {
    if (!window->mapped) return;
    window->mapped = false;
    uncover(window);
}

void Pw_WindowSetFocus(PwWindow* window) {
    PwRoot* root = window->root;
    PwWindow* before = root->focus;
    if (before == window || window->destroyed) return;
    const PwEventScope scope;
    root->focus = window;
    if (before != nullptr) deliver(before, {.kind = PW_EVENT_FOCUS_OUT});
    if (root->focus == window) deliver(window, {.kind = PW_EVENT_FOCUS_IN});
}

PwRegion Pw_WindowRegion(const PwWindow* window) {
    PwRect rect = window->rect;
    for (const PwWindow* frame = window; frame != nullptr; frame = frame->parent) {
        if (!frame->mapped) return {};
        rect = Pw_RectIntersection(rect, frame->rect);
    }
    PwRegion region = Pw_RegionOf(rect);
    bool whole = true;
    for (const PwWindow* child = window->firstChild; child != nullptr; child = child->nextSibling) {
        if (child->mapped && child->focusable) whole &= Pw_RegionSubtract(region, child->rect);
    }
    for (const PwWindow* level = window; level->parent != nullptr; level = level->parent) {
        bool isYounger = false;
        for (const PwWindow* sibling = level->parent->firstChild; sibling != nullptr;
             sibling = sibling->nextSibling) {
            if (sibling == level) {
                isYounger = true;
            } else if (sibling->mapped && liesAbove(sibling, level, isYounger)) {
                whole &= Pw_RegionSubtract(region, sibling->rect);
            }
        }
    }
    if (!whole && window->root->ops->regionFailed != nullptr) window->root->ops->regionFailed();
    return region;
}

bool Pw_WindowIsVisible(const PwWindow* window) { return Pw_WindowRegion(window).count != 0; }

void Pw_WindowPaint(PwWindow* window, bool withChildren) {
    paintWithin(window, window->rect, withChildren);
}

bool Pw_SendKey(PwRoot* root, PwEventKind kind, uint32_t value) {
    return climb(root, {.kind = kind, .value = value});
}

bool Pw_SendMessage(PwRoot* root, const TaskMessageBody& message) {
    return climb(root, {.kind = PW_EVENT_MESSAGE, .message = &message});
}

bool Pw_SendRefresh(PwWindow* window, uint32_t value, uint32_t value2) {
    return !window->destroyed &&
           deliver(window, {.kind = PW_EVENT_REFRESH, .value = value, .value2 = value2});
}

void Pw_SendColours(PwWindow* window) {
    const PwEventScope scope;
    deliver(window, {.kind = PW_EVENT_COLOURS});
    forEachChild(window, Pw_SendColours);
}
