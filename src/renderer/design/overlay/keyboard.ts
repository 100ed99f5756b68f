/**
 * Who has the keyboard? What people work in says so by a role or a mark, and each question that is asked of these stands
 * here, as a selector.
 */

const WINDOW = '[role="dialog"]'
/** One with `data-leaves-focus` stands beside what people work on, as panels do. */
const OWN_WINDOW = `${WINDOW}:not([data-leaves-focus])`
/** No window, and yet it holds the keyboard like one: a chat, the transfers. */
const HOLDS = '[data-holds-focus]'
const OVERLAYS = '#ds-overlays'
const MENU = '[role="menu"]'

/** Where people type. */
export const TYPED_IN = 'input, textarea, [contenteditable="true"]'

/** The text that is written on a canvas. */
export const CANVAS_TEXT = '[data-canvas-text]'

/** Whatever people work in for a while, and whose keys reach nothing behind it. */
export const HOLDERS = `${OWN_WINDOW}, ${HOLDS}`

/** What floats over a window belongs to whoever opened it. */
export const FLOATS = `${OVERLAYS}, ${MENU}`

/** Whoever is here keeps the keyboard when something else is pressed. */
export const WORKED_IN = `${HOLDERS}, ${FLOATS}, ${TYPED_IN}`

/** Around a menu's button: there the keyboard is given back to it, not to the canvas. */
export const AROUND_OPENERS = `${OVERLAYS}, ${WINDOW}, ${HOLDS}`

/** Over the editor: no key there is for the canvas. A chat beside that leaves it in use. */
export const OVER_CANVAS = `${OWN_WINDOW}, ${FLOATS}, .transfers`

/** Has Enter and Escape before a tool that is open on the canvas. */
export const OVER_TOOLS = `${OWN_WINDOW}, ${MENU}, [role="listbox"]`

/** Beside a list of files: no key there is for what is selected in it. */
export const BESIDE_FILES = `${TYPED_IN}, ${WINDOW}, ${FLOATS}, ${HOLDS}`
