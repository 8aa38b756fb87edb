// Windows (Pw_): a tree of rectangles, the focus, and the events that reach them. A screen is the
// child of the one under it. The UIMMI_ENGINE task owns all of it.
#pragma once
#include <cstddef>
#include <cstdint>

#include "platform/osMsg.h"
#include "ui/window/pw_region.h"

struct PwDrawOps;
struct PwGc;
struct PwRoot;
struct PwWindow;

enum PwEventKind : uint32_t {
    PW_EVENT_KEY = 0,
    PW_EVENT_KEY_RELEASE = 1,
    PW_EVENT_REFRESH = 2,
    PW_EVENT_FOCUS_IN = 3,
    PW_EVENT_FOCUS_OUT = 4,
    PW_EVENT_DESTROY = 8,
    PW_EVENT_MESSAGE = 9,
    PW_EVENT_COLOURS = 10,
};

struct PwEvent {
    PwEventKind kind;
    PwWindow* window;  // whose handler is called
    uint32_t value;    // of a key: code, source and action
    uint32_t value2;
    const TaskMessageBody* message;  // PW_EVENT_MESSAGE
};

using PwHandler = bool (*)(const PwEvent& event);  // true: handled
using PwPaint = void (*)(PwGc& gc);

// A window is hidden by the siblings above it and above its ancestors, and by its focusable
// children. Its other children are its parts: they are painted after it, on top of it.
struct PwWindow {
    PwRoot* root;
    PwWindow* parent;  // still there when the window has been destroyed
    PwWindow* firstChild;
    PwWindow* nextSibling;  // lies above this one
    PwRect rect;            // on the display
    bool mapped;
    bool focusable;
    bool floats;         // set before it is mapped: above the siblings that don't, as the bars are
    bool batchesGlyphs;  // on the draw link, as the status bar does
    bool destroyed;
    PwHandler handler;
    PwPaint paint;
    void* record;  // its owner's; freed with the window
    PwWindow* nextDestroyed;
};

// What the screen layer gives the window system; it has to outlive the root.
struct PwRootOps {
    const PwDrawOps* draw;
    void (*requestRepaint)();
    void (*regionFailed)();       // a window is covered in too many places to paint all the rest
    void (*start)(PwRoot* root);  // opens the first windows
};

struct PwRoot {
    const PwRootOps* ops;
    PwWindow window;  // mapped, as large as the display
    PwWindow* focus;
};

PwRoot* IPw_RootWindowCreate(int width, int height, const PwRootOps* ops);
void IPw_RootWindowDestroy(PwRoot* root);
// What has been painted there has to reach the display: asks for a repaint.
void IPw_RootExpose(PwRoot* root, const PwRect& rect);

// Not mapped, above its siblings, with a zeroed record of that size (0: none).
PwWindow* Pw_WindowCreate(PwWindow* parent, const PwRect& rect, size_t recordSize);
// Its children go first; each gets PW_EVENT_DESTROY, once however often this is called. The focus
// falls to the nearest focusable ancestor. Window and record are freed when no event is under way.
void Pw_WindowDestroy(PwWindow* window);

// Both call the paint function of every window that comes to light, and ask for a repaint.
void Pw_WindowMap(PwWindow* window);
void Pw_WindowUnmap(PwWindow* window);
void Pw_WindowSetFocus(PwWindow* window);

PwRegion Pw_WindowRegion(const PwWindow* window);  // what can be seen of it
bool Pw_WindowIsVisible(const PwWindow* window);   // mapped, and its region isn't empty
// Calls its paint function if it is visible; withChildren: then theirs.
void Pw_WindowPaint(PwWindow* window, bool withChildren);

// These two go to the focus window and climb to its parents until one handles them.
bool Pw_SendKey(PwRoot* root, PwEventKind kind, uint32_t value);
bool Pw_SendMessage(PwRoot* root, const TaskMessageBody& message);
bool Pw_SendRefresh(PwWindow* window, uint32_t value, uint32_t value2);  // to this one alone
void Pw_SendColours(PwWindow* window);  // to it and all below it, parents first

// Counts as an event under way: a window that is destroyed meanwhile can still be read.
struct PwEventScope {
    PwEventScope();
    ~PwEventScope();
    PwEventScope(const PwEventScope&) = delete;
    PwEventScope& operator=(const PwEventScope&) = delete;
};
