/*
 * Converts triggers in both directions between what callers give and the event that documents
 * store. On the way in, a name is put in capitals, replaced if it is an alias and checked; then
 * fields that don't belong to the type are reported and the type's own fields are read. Errors are
 * collected in a shared list and never stop the caller, so a returned event may hold rejected
 * values. On the way out, stored names that differ from the public ones are translated back, in a
 * form that can be written again.
 */
import type { EnginePrototypeEvent, InteractionType, TriggerDevice } from '../../schema/index.ts'
import { NAMED_KEYS } from '../key-triggers.ts'
import {
  DEFAULT_DELAY_SECONDS,
  delaySeconds,
  isMouseTrigger,
  mouseDelayOf,
  setMouseDelay,
} from '../triggers.ts'
import {
  type InputRecord,
  isInputRecord,
  isProvided,
  reportUnknownKeys,
  roundToFourDecimals,
  toJsonText,
  toUpperCaseText,
} from './read-values.ts'

export const TRIGGER_TYPES = [
  ...['ON_CLICK', 'ON_DOUBLE_CLICK', 'ON_HOVER', 'ON_PRESS', 'ON_DRAG', 'AFTER_TIMEOUT'],
  ...['MOUSE_ENTER', 'MOUSE_LEAVE', 'MOUSE_DOWN', 'MOUSE_UP', 'ON_KEY_DOWN', 'ON_MEDIA_HIT', 'ON_MEDIA_END'],
]
/**
 * Short names for callers. They are looked up after the name was put in capitals, so "click" works
 * too.
 */
const TRIGGER_ALIASES: ReadonlyMap<string, string> = new Map([
  ['CLICK', 'ON_CLICK'],
  ['DOUBLE_CLICK', 'ON_DOUBLE_CLICK'],
  ['HOVER', 'ON_HOVER'],
  ['PRESS', 'ON_PRESS'],
  ['DRAG', 'ON_DRAG'],
  ['AFTER_DELAY', 'AFTER_TIMEOUT'],
  ['KEY_DOWN', 'ON_KEY_DOWN'],
])

const MOUSE = ['MOUSE_ENTER', 'MOUSE_LEAVE', 'MOUSE_DOWN', 'MOUSE_UP']
/** The trigger fields that only some types of triggers have, each with those types. */
const TRIGGERS_WITH_FIELD: Readonly<Record<string, readonly string[]>> = {
  timeout: ['AFTER_TIMEOUT'],
  timeoutMs: ['AFTER_TIMEOUT'],
  delay: MOUSE,
  keyCodes: ['ON_KEY_DOWN'],
  keys: ['ON_KEY_DOWN'],
  device: ['ON_KEY_DOWN'],
  mediaHitTime: ['ON_MEDIA_HIT'],
}
/**
 * Built from the table above, so a field added there is also accepted as a known key.
 * `deprecatedVersion` isn't in the table and is therefore not reported for any type.
 */
const KEYS = ['type', ...Object.keys(TRIGGERS_WITH_FIELD), 'deprecatedVersion']
/**
 * The error message in `parseKeyTrigger` spells these names out, so a new device has to be added
 * there as well.
 */
export const TRIGGER_DEVICES: readonly TriggerDevice[] = [
  'KEYBOARD',
  'UNKNOWN_CONTROLLER',
  'XBOX_ONE',
  'PS4',
  'SWITCH_PRO',
]

/** Longest delay in seconds that agents and plugins may give to a new interaction. */
const MAX_TIMEOUT = 10
/**
 * Longest delay in seconds that the Prototype panel allows. Agents and plugins may use it for existing interactions, so
 * that they can write back the values that they read.
 */
export const MAX_STORED_TIMEOUT = 20

/**
 * `maxTimeout` limits only `AFTER_TIMEOUT`: a delay of 12 s is an error with the default of 10,
 * but passes with `MAX_STORED_TIMEOUT`.
 */
export function triggerToDocument(
  trigger: unknown,
  path: string,
  errors: string[],
  maxTimeout = MAX_TIMEOUT,
): EnginePrototypeEvent {
  // Null means that there is no trigger, and `triggerFromDocument` returns null for `NONE` in
  // turn. Undefined isn't treated this way and goes on to the check of the type.
  if (trigger === null) return { interactionType: 'NONE' }
  const given: InputRecord = isInputRecord(trigger) ? trigger : { type: trigger }
  reportUnknownKeys(given, KEYS, 'a trigger', path, errors)
  const name = toUpperCaseText(given.type)
  const type = TRIGGER_ALIASES.get(name) ?? name
  if (!TRIGGER_TYPES.includes(type)) {
    errors.push(`${path}.type: ${toJsonText(given.type)} is not a trigger (${TRIGGER_TYPES.join(', ')})`)
    // A placeholder to go with the error. Returning here avoids further errors about fields whose
    // owner isn't known.
    return { interactionType: 'ON_CLICK' }
  }
  // Reports misplaced fields, such as `delay` on `ON_CLICK`, but goes on, so that one call
  // collects as many errors as possible.
  for (const [key, owners] of Object.entries(TRIGGERS_WITH_FIELD))
    if (isProvided(given[key]) && !owners.includes(type))
      errors.push(`${path}.${key}: only for ${owners.join(' / ')} triggers`)

  const event: EnginePrototypeEvent = {
    interactionType: storedTriggerType(type, given.deprecatedVersion === true),
  }
  if (type === 'AFTER_TIMEOUT') {
    // `timeoutMs` wins over `timeout` and has to be a real number: 1500 gives 1.5. `timeout` is
    // converted, so "2" counts as 2 seconds.
    const seconds = isProvided(given.timeoutMs)
      ? typeof given.timeoutMs === 'number'
        ? given.timeoutMs / 1000
        : Number.NaN
      : Number(given.timeout ?? DEFAULT_DELAY_SECONDS)
    // Written as a negation so that NaN, which stands for an unreadable value, is reported too.
    // Zero is not allowed.
    if (!(seconds > 0 && seconds <= maxTimeout))
      errors.push(
        `${path}.timeout: seconds, more than 0 and at most ${maxTimeout} (or timeoutMs 1–${maxTimeout * 1000})`,
      )
    // The value is returned even if it was just reported, so it may be NaN or out of range when
    // `errors` has grown.
    return { ...event, transitionTimeout: seconds }
  }
  if (type === 'ON_KEY_DOWN') return { ...event, keyTrigger: parseKeyTrigger(given, path, errors) }
  if (type === 'ON_MEDIA_HIT') {
    const mediaHitTime = Number(given.mediaHitTime ?? 0)
    // NaN fails the first comparison and Infinity the second. A missing time counts as 0.
    if (!(mediaHitTime >= 0 && mediaHitTime < Infinity)) errors.push(`${path}.mediaHitTime: seconds ≥ 0`)
    return { ...event, mediaHitTime }
  }
  if (!isProvided(given.delay)) return event
  const delay = given.delay
  // Numbers in strings are not accepted here. A delay of 0 is valid and is passed on like any
  // other.
  if (typeof delay === 'number' && delay >= 0 && delay <= 10) return setMouseDelay(event, delay)
  errors.push(`${path}.delay: seconds 0–10`)
  return event
}

/**
 * Turns public names into stored ones. The older names are used only on request, which lets an
 * interaction that has them be written back unchanged. The cast holds because `triggerToDocument`
 * has checked the type against `TRIGGER_TYPES`.
 */
function storedTriggerType(type: string, isDeprecatedVersion: boolean): InteractionType {
  if (type === 'ON_DRAG') return 'DRAG'
  if (isDeprecatedVersion && type === 'MOUSE_ENTER') return 'MOUSE_IN'
  return isDeprecatedVersion && type === 'MOUSE_LEAVE' ? 'MOUSE_OUT' : (type as InteractionType)
}

/**
 * `keyCodes` wins over `keys`: names are read only if no codes are given, not if the codes are
 * invalid.
 */
function parseKeyTrigger(input: InputRecord, path: string, errors: string[]) {
  const codes = input.keyCodes
  const areCodes = Array.isArray(codes) && codes.every((code) => Number.isInteger(code) && code > 0)
  // Remembers the number of errors, so that the general message about missing keys appears only
  // when nothing more precise was reported. An empty `keyCodes` list passes the check above and
  // gets that message.
  const before = errors.length
  if (isProvided(codes) && !areCodes)
    errors.push(`${path}.keyCodes: a list of JavaScript keyCodes (65 = A, 39 = ArrowRight)`)
  const keyCodes = areCodes
    ? (codes as number[])
    : isProvided(codes)
      ? []
      : parseKeyNames(input.keys, `${path}.keys`, errors)
  if (keyCodes.length === 0 && errors.length === before)
    errors.push(`${path}: ON_KEY_DOWN needs keyCodes or keys`)
  const triggerDevice = toUpperCaseText(input.device ?? 'KEYBOARD') as TriggerDevice
  if (!TRIGGER_DEVICES.includes(triggerDevice))
    errors.push(`${path}.device: KEYBOARD, UNKNOWN_CONTROLLER, XBOX_ONE, PS4 or SWITCH_PRO`)
  return { keyCodes, triggerDevice }
}

/** Key codes by key name in capitals, such as "ARROWLEFT". Punctuation keys are named by their character. */
const KEY_NAMES: ReadonlyMap<string, number> = new Map([
  ...[...NAMED_KEYS].filter(([code]) => code > 185).map(([code, sign]) => [sign, code] as const),
  ...Object.entries({
    ARROWLEFT: 37,
    ARROWUP: 38,
    ARROWRIGHT: 39,
    ARROWDOWN: 40,
    LEFT: 37,
    UP: 38,
    RIGHT: 39,
    DOWN: 40,
    ENTER: 13,
    RETURN: 13,
    ESCAPE: 27,
    ESC: 27,
    SPACE: 32,
    TAB: 9,
    BACKSPACE: 8,
    DELETE: 46,
    HOME: 36,
    END: 35,
    PAGEUP: 33,
    PAGEDOWN: 34,
    INSERT: 45,
    SHIFT: 16,
    CONTROL: 17,
    CTRL: 17,
    ALT: 18,
    OPTION: 18,
    META: 91,
    COMMAND: 91,
    CMD: 91,
  }),
])

/** Converts keys such as "Shift+K" or ["Control", "K"] to key codes, in the same order. */
export function parseKeyNames(names: unknown, path: string, errors: string[]): number[] {
  // Flattens a single name or a list into separate keys: ["Shift+K", "Tab"] becomes Shift, K and
  // Tab. Empty pieces are dropped, and items that aren't strings are kept so that they are
  // reported below.
  const pieces = (Array.isArray(names) ? names : isProvided(names) ? [names] : []).flatMap(
    (name): unknown[] =>
      typeof name === 'string'
        ? name
            .split('+')
            .map((piece) => piece.trim())
            .filter(Boolean)
        : [name],
  )
  // An unreadable key is reported and left out, while the others keep their order.
  return pieces.flatMap((piece) => {
    if (typeof piece !== 'string') {
      errors.push(`${path}: key names as strings ("Shift+K", "ArrowRight")`)
      return []
    }
    const name = piece.toUpperCase()
    // The key codes of letters and digits equal the character codes of their capitals: K is 75 and
    // 7 is 55. A small k would give 107, hence the capitals.
    if (/^[A-Z\d]$/.test(name)) return [name.charCodeAt(0)]
    const f = /^F([1-9]|1[0-2])$/.exec(name)
    // F1 is 112 and F12 is 123. The pattern stops at 12, so "F13" is looked up by name and
    // reported.
    const code = f ? 111 + Number(f[1]) : KEY_NAMES.get(name)
    if (code) return [code]
    errors.push(
      `${path}: unknown key ${toJsonText(piece)} (A–Z, 0–9, F1–F12, ArrowLeft/Right/Up/Down, Enter, Escape, Space, Tab, Backspace, Delete, Shift, Control, Alt, Meta, punctuation)`,
    )
    return []
  })
}

/**
 * The reverse of `triggerToDocument`. A missing event or type is read as `ON_CLICK`.
 */
export function triggerFromDocument(event: EnginePrototypeEvent | undefined): InputRecord | null {
  const type = event?.interactionType ?? 'ON_CLICK'
  const delay = roundToFourDecimals(mouseDelayOf(event))
  if (type === 'NONE') return null
  // The stored names that differ from the public ones have to be handled before the general cases,
  // which return the type as it is.
  if (type === 'DRAG') return { type: 'ON_DRAG' }
  // The flag makes `storedTriggerType` choose `MOUSE_IN` again when the value is written back.
  if (type === 'MOUSE_IN') return { type: 'MOUSE_ENTER', delay, deprecatedVersion: true }
  if (type === 'MOUSE_OUT') return { type: 'MOUSE_LEAVE', delay, deprecatedVersion: true }
  if (isMouseTrigger(type)) return { type, delay }
  if (type === 'AFTER_TIMEOUT') return { type, timeout: roundToFourDecimals(delaySeconds(event)) }
  if (type === 'ON_MEDIA_HIT') return { type, mediaHitTime: roundToFourDecimals(event?.mediaHitTime ?? 0) }
  if (type !== 'ON_KEY_DOWN') return { type }
  const { triggerDevice = 'KEYBOARD', keyCodes = [] } = event?.keyTrigger ?? {}
  // Keys are given as codes, not names, which `parseKeyTrigger` accepts directly.
  return { type, device: triggerDevice, keyCodes }
}
