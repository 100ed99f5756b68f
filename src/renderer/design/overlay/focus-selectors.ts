/**
 * CSS selectors that determine which part of the page handles a key press. Elements are matched by their role or by a
 * `data-` attribute.
 */

const WINDOW = '[role="dialog"]'
/** Windows that keep the keyboard focus. Those marked `data-leaves-focus` leave it to the canvas, as panels do. */
const FOCUS_KEEPING_WINDOW = `${WINDOW}:not([data-leaves-focus])`
/** Parts of the page that keep the keyboard focus although they aren't windows, such as a chat. */
const FOCUS_KEEPING_PART = '[data-holds-focus]'
const OVERLAYS = '#ds-overlays'
const MENU = '[role="menu"]'

/** Elements that the user types text into. */
export const TEXT_FIELDS = 'input, textarea, [contenteditable="true"]'

/** The text box for editing a text layer on the canvas. */
export const CANVAS_TEXT_BOX = '[data-canvas-text]'

/** Everything that keeps the keyboard focus, so that its keys don't reach the page behind it. */
export const FOCUS_KEEPERS = `${FOCUS_KEEPING_WINDOW}, ${FOCUS_KEEPING_PART}`

/** Overlays and menus. Using them doesn't count as leaving the window that opened them. */
export const OVERLAYS_AND_MENUS = `${OVERLAYS}, ${MENU}`

/** If the focus is in one of these elements, it stays there even if the user presses a floating window. */
export const KEEPS_FOCUS_ON_PRESS = `${FOCUS_KEEPERS}, ${OVERLAYS_AND_MENUS}, ${TEXT_FIELDS}`

/**
 * Parts of the page in which a menu's button gets the focus back when the menu closes. Elsewhere, the focus may return
 * to the canvas.
 */
export const RETURNS_FOCUS_TO_BUTTON = `${OVERLAYS}, ${WINDOW}, ${FOCUS_KEEPING_PART}`

/**
 * Elements in front of the editor. Keys pressed in them are never for the canvas. A chat isn't one of them: the canvas
 * stays in use next to it.
 */
export const IN_FRONT_OF_EDITOR = `${FOCUS_KEEPING_WINDOW}, ${OVERLAYS_AND_MENUS}, .transfers`

/** Elements that handle Enter and Escape before a tool that is open on the canvas. */
export const BEFORE_CANVAS_TOOLS = `${FOCUS_KEEPING_WINDOW}, ${MENU}, [role="listbox"]`

/** Elements in which key presses don't affect the selected files of the file browser. */
export const OUTSIDE_FILE_LIST = `${TEXT_FIELDS}, ${WINDOW}, ${OVERLAYS_AND_MENUS}, ${FOCUS_KEEPING_PART}`
