/**
 * Selectors that decide which part of the page a key press is for. Elements declare themselves by a role or a `data-`
 * attribute.
 */

const WINDOW = '[role="dialog"]'
/** Windows that keep the keyboard focus. Those marked `data-leaves-focus` leave it to the canvas, as panels do. */
const FOCUS_KEEPING_WINDOW = `${WINDOW}:not([data-leaves-focus])`
/** Parts of the page that keep the keyboard focus although they aren't windows, such as a chat. */
const FOCUS_KEEPING_PART = '[data-holds-focus]'
const OVERLAYS = '#ds-overlays'
const MENU = '[role="menu"]'

/** Elements that the user types text into. */
export const TYPED_IN = 'input, textarea, [contenteditable="true"]'

/** The text box for editing a text layer on the canvas. */
export const CANVAS_TEXT = '[data-canvas-text]'

/** Everything that keeps the keyboard focus, so that its keys don't reach the page behind it. */
export const HOLDERS = `${FOCUS_KEEPING_WINDOW}, ${FOCUS_KEEPING_PART}`

/** Overlays and menus. Using them doesn't count as leaving the window that opened them. */
export const FLOATS = `${OVERLAYS}, ${MENU}`

/** Elements that keep the focus when the user presses something else. */
export const WORKED_IN = `${HOLDERS}, ${FLOATS}, ${TYPED_IN}`

/**
 * If a menu's button is inside one of these, the focus returns to the button when the menu closes. Otherwise it may
 * return to the canvas.
 */
export const AROUND_OPENERS = `${OVERLAYS}, ${WINDOW}, ${FOCUS_KEEPING_PART}`

/**
 * Elements in front of the editor. Keys pressed in them are never for the canvas. A chat isn't one of them: the canvas
 * stays in use next to it.
 */
export const OVER_CANVAS = `${FOCUS_KEEPING_WINDOW}, ${FLOATS}, .transfers`

/** Elements that handle Enter and Escape before a tool that is open on the canvas. */
export const OVER_TOOLS = `${FOCUS_KEEPING_WINDOW}, ${MENU}, [role="listbox"]`

/** Elements whose keys are not for the files that are selected in the file browser. */
export const BESIDE_FILES = `${TYPED_IN}, ${WINDOW}, ${FLOATS}, ${FOCUS_KEEPING_PART}`
