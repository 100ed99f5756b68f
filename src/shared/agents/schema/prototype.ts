import {
  DIRECTIONS,
  EASING_TYPES,
  EXPRESSION_FUNCTIONS,
  MEDIA_ACTIONS,
  NAVIGATIONS,
  OVERLAY_POSITIONS,
  TRANSITION_TYPES,
  TRIGGER_DEVICES,
  TRIGGER_TYPES,
} from '../../prototype/reactions/index.ts'
import type { JsonSchema } from './schemas.ts'

/** JSON schemas of prototype interactions, in the form in which agents write them. */

const STRING: JsonSchema = { type: 'string' }
const NUMBER: JsonSchema = { type: 'number' }
const FLAG: JsonSchema = { type: 'boolean' }
const NAMED: JsonSchema = { type: ['string', 'null'] }
const POINT: JsonSchema = { type: 'object', properties: { x: NUMBER, y: NUMBER } }

const variableData: JsonSchema = {
  description: `A literal, {type: "VARIABLE_ALIAS", id (id or name)}, {type: BOOLEAN | FLOAT | STRING | COLOR, value} or {type: "EXPRESSION", value: {expressionFunction: ${EXPRESSION_FUNCTIONS.join(' | ')}, expressionArguments: [values]}}`,
}

const easingSchema: JsonSchema = {
  type: 'object',
  required: ['type'],
  properties: {
    type: { enum: EASING_TYPES },
    easingFunctionCubicBezier: {
      type: 'object',
      properties: { x1: NUMBER, y1: NUMBER, x2: NUMBER, y2: NUMBER },
      description: 'Only with CUSTOM_CUBIC_BEZIER',
    },
    easingFunctionSpring: {
      type: 'object',
      properties: { mass: NUMBER, stiffness: NUMBER, damping: NUMBER },
      description: 'Only with CUSTOM_SPRING',
    },
  },
}

const transitionSchema: JsonSchema = {
  type: ['object', 'null'],
  description: 'null: instant',
  properties: {
    type: { enum: TRANSITION_TYPES },
    direction: {
      enum: Object.keys(DIRECTIONS),
      description: 'MOVE_IN / MOVE_OUT / PUSH / SLIDE_IN / SLIDE_OUT',
    },
    matchLayers: FLAG,
    duration: { type: 'number', description: 'seconds, 0–10' },
    easing: easingSchema,
  },
}

const triggerSchema: JsonSchema = {
  type: 'object',
  required: ['type'],
  properties: {
    type: { enum: TRIGGER_TYPES },
    timeout: { type: 'number', description: 'AFTER_TIMEOUT: seconds, at most 10' },
    delay: { type: 'number', description: 'Mouse triggers: seconds, at most 10' },
    keys: { type: 'string', description: 'ON_KEY_DOWN: "Shift+K", "ArrowRight"' },
    keyCodes: { type: 'array', items: NUMBER },
    device: { enum: TRIGGER_DEVICES },
    mediaHitTime: { type: 'number', description: 'ON_MEDIA_HIT: seconds' },
  },
}

const TYPES = [
  ...['NODE', 'BACK', 'CLOSE', 'URL', 'SET_VARIABLE', 'SET_VARIABLE_MODE', 'CONDITIONAL'],
  ...['UPDATE_MEDIA_RUNTIME', 'NAVIGATE', 'CHANGE_TO', 'SCROLL_TO', 'OPEN_OVERLAY', 'SWAP_OVERLAY'],
]

export const actionSchema: JsonSchema = {
  type: 'object',
  required: ['type'],
  description:
    'What happens (Plugin API Action; run top to bottom). NODE {destinationId, navigation: NAVIGATE | CHANGE_TO | SCROLL_TO | OVERLAY | SWAP, transition, preserveScrollPosition, resetScrollPosition, resetInteractiveComponents, resetVideoPosition, overlayRelativePosition {x, y}, extraScrollOffset {x, y} (SCROLL_TO), overlay {position, background ("#RRGGBBAA" or null), closeOnClickOutside} (OVERLAY / SWAP: written to the destination frame, as Vuzir keeps them there)}; shorthands NAVIGATE, CHANGE_TO, SCROLL_TO, OPEN_OVERLAY, SWAP_OVERLAY take the same fields without navigation. BACK, CLOSE (close overlay) {transition?}. URL {url, openInNewTab}. SET_VARIABLE {variableId (id or name), variableValue (or value)}. SET_VARIABLE_MODE {variableCollectionId (id or name), variableModeId (id or mode name)} — e.g. a language switch TR → EN. CONDITIONAL {conditionalBlocks: [{condition: VariableData (BOOLEAN), actions}, …, {actions} (else, last)]}. UPDATE_MEDIA_RUNTIME {destinationId (a video layer), mediaAction: PLAY | PAUSE | TOGGLE_PLAY_PAUSE | MUTE | UNMUTE | TOGGLE_MUTE_UNMUTE | SKIP_FORWARD | SKIP_BACKWARD | SKIP_TO, amountToSkip s, newTimestamp s}.',
  properties: {
    type: { type: 'string', enum: TYPES },
    destinationId: NAMED,
    navigation: { enum: NAVIGATIONS },
    transition: transitionSchema,
    preserveScrollPosition: FLAG,
    resetScrollPosition: FLAG,
    resetInteractiveComponents: FLAG,
    resetVideoPosition: FLAG,
    overlayRelativePosition: POINT,
    extraScrollOffset: POINT,
    overlay: {
      type: 'object',
      properties: { position: { enum: OVERLAY_POSITIONS }, background: NAMED, closeOnClickOutside: FLAG },
    },
    url: STRING,
    openInNewTab: FLAG,
    variableId: STRING,
    variableValue: variableData,
    value: variableData,
    variableCollectionId: STRING,
    variableModeId: STRING,
    conditionalBlocks: {
      type: 'array',
      items: {
        type: 'object',
        properties: { condition: variableData, actions: { type: 'array', items: { type: 'object' } } },
      },
    },
    mediaAction: { enum: MEDIA_ACTIONS },
    amountToSkip: NUMBER,
    newTimestamp: NUMBER,
  },
}

export const reactionSchema: JsonSchema = {
  type: 'object',
  required: ['trigger'],
  description:
    'One interaction (Plugin API Reaction): a trigger and its actions. Reads add `id` and `index`; writes ignore them.',
  properties: {
    trigger: triggerSchema,
    actions: { type: 'array', items: actionSchema },
    action: actionSchema,
  },
}

export const deviceSchema: JsonSchema = {
  description:
    'The page\'s prototype device: null / "NONE" (no device), "PRESENTATION", a preset id ("IPHONE_16", "IPHONE_16_PRO", "GOOGLE_PIXEL_8", "IPAD_PRO_11", "MACBOOK_AIR", "DESKTOP" …), or {type: PRESET | CUSTOM | PRESENTATION | NONE, presetIdentifier, size {x, y}, rotation NONE | CCW_90}.',
}

const INTERACTIONS = 'A list of Reactions; set_properties replaces the whole list of each layer'

/**
 * Types for agents that aren't part of the document's schema, by their names in lower case. `describePropertyOrType`
 * describes them.
 */
export const PROTOTYPE_TYPES: Readonly<Record<string, { name: string; schema: JsonSchema; note: string }>> = {
  reaction: { name: 'Reaction', schema: reactionSchema, note: INTERACTIONS },
  action: { name: 'Action', schema: actionSchema, note: 'One of the actions of a Reaction' },
  trigger: { name: 'Trigger', schema: triggerSchema, note: 'What starts the actions of a Reaction' },
  transition: { name: 'Transition', schema: transitionSchema, note: 'How an action changes the screen' },
  easing: { name: 'Easing', schema: easingSchema, note: 'How a transition speeds up and slows down' },
  prototypeinteractions: {
    name: 'prototypeInteractions',
    schema: { type: 'array', items: reactionSchema },
    note: INTERACTIONS,
  },
}
