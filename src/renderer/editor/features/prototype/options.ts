/*
 * Holds the choices and defaults that the Prototype tab offers for text inputs, cursors, scrolling
 * and overlays. Each option pairs a value of the schema with a label. The types reject a value
 * that the schema doesn't know, but they don't notice a missing one, so a value added to the
 * schema must also be added here by hand.
 */
import type {
  OverlayBackgroundInteraction,
  OverlayPositionType,
  PrototypeCursor,
  PrototypeTextInputType,
  ScrollBehavior,
  ScrollDirection,
} from '../../../../shared/schema/index.ts'

/** Options of a dropdown in the Prototype tab. The labels are in English, and `t` translates them. */
type Options<Value> = readonly { value: Value; label: string }[]

export const TEXT_INPUT_TYPES: Options<PrototypeTextInputType> = [
  { value: 'TEXT', label: 'Single line' },
  { value: 'MULTI_LINE', label: 'Several lines' },
  { value: 'NUMBER', label: 'Number' },
  { value: 'EMAIL', label: 'Email address' },
  { value: 'PASSWORD', label: 'Password' },
]

/**
 * 'NONE' hides the cursor, while 'AUTO' and 'DEFAULT' are separate choices: automatic, and always
 * the arrow.
 */
export const PROTOTYPE_CURSORS: Options<PrototypeCursor> = [
  { value: 'AUTO', label: 'Automatic' },
  { value: 'DEFAULT', label: 'Arrow' },
  { value: 'POINTER', label: 'Pointing hand' },
  { value: 'TEXT', label: 'Text cursor' },
  { value: 'MOVE', label: 'Move' },
  { value: 'GRAB', label: 'Open hand' },
  { value: 'GRABBING', label: 'Closed hand' },
  { value: 'CROSSHAIR', label: 'Crosshair' },
  { value: 'NOT_ALLOWED', label: 'Not allowed' },
  { value: 'ZOOM_IN', label: 'Zoom in' },
  { value: 'ZOOM_OUT', label: 'Zoom out' },
  { value: 'NONE', label: 'Hidden' },
]

/**
 * The value for 'Fixed' names its condition: it's meant for a child of a frame that scrolls.
 */
export const SCROLL_POSITIONS: Options<ScrollBehavior> = [
  { value: 'SCROLLS', label: 'Scrolls with frame' },
  { value: 'FIXED_WHEN_CHILD_OF_SCROLLING_FRAME', label: 'Fixed' },
  { value: 'STICKY', label: 'Sticky' },
]

/**
 * 'NONE' is a real choice here, meaning that the frame doesn't scroll, and not a placeholder for a
 * missing value.
 */
export const OVERFLOW_OPTIONS: Options<ScrollDirection> = [
  { value: 'NONE', label: 'No scrolling' },
  { value: 'HORIZONTAL', label: 'Horizontal' },
  { value: 'VERTICAL', label: 'Vertical' },
  { value: 'BOTH', label: 'Both directions' },
]

export const OVERLAY_POSITIONS: Options<OverlayPositionType> = [
  { value: 'CENTER', label: 'Centered' },
  { value: 'TOP_LEFT', label: 'Top left' },
  { value: 'TOP_CENTER', label: 'Top center' },
  { value: 'TOP_RIGHT', label: 'Top right' },
  { value: 'BOTTOM_LEFT', label: 'Bottom left' },
  { value: 'BOTTOM_CENTER', label: 'Bottom center' },
  { value: 'BOTTOM_RIGHT', label: 'Bottom right' },
  { value: 'MANUAL', label: 'Manual' },
]

/**
 * The type annotation makes the compiler check the spelling against the schema.
 */
export const CLOSE_ON_OUTSIDE_CLICK: OverlayBackgroundInteraction = 'CLOSE_ON_CLICK_OUTSIDE'

/**
 * The default must stay between `min` and `max`.
 */
export const SCROLLBAR_WIDTH = { default: 6, min: 1, max: 40 }
/** Colour of a scrollbar on a light screen if the user hasn't chosen one. */
export const DEFAULT_SCROLLBAR_COLOR = { r: 0, g: 0, b: 0, a: 0.5 }
