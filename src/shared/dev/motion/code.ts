import { bezierControlPointsOf, type Easing, springToBounce } from '../../motion/easing.ts'
import {
  formatCssEasing,
  SPRING_PRESETS,
  type Spring,
  springOf,
  springSettlingTime,
} from '../../motion/easing-curves.ts'
import type { Playback } from '../../motion/keyframe-fields.ts'
import type { GuidText } from '../../schema/index.ts'
import { formatPercent, formatShortNumber } from '../numbers.ts'
import { convertCssLineUnits, type UnitSettings } from '../units.ts'
import {
  type AnimatedGroup,
  groupAnimatedProperties,
  isSingleSpring,
  type ResolvedLayer,
  type ResolvedMotion,
} from './groups.ts'

/** Converts an animation to code for developers: CSS, React components or JSON. */

export type MotionFormat = 'css' | 'react' | 'json'
export interface MotionSource {
  resolved: ResolvedMotion
  /** Ids of the text layers. Their fill is written as the colour of the text. */
  texts: ReadonlySet<GuidText>
}

export function generateMotionCode(format: MotionFormat, source: MotionSource, units: UnitSettings): string {
  // JSON contains the resolved data as it is, without a conversion of units.
  if (format === 'json') return JSON.stringify(source.resolved, null, 2)
  const code = format === 'react' ? generateMotionReact(source) : generateMotionCss(source)
  // In keyframes, a percentage comes before the declaration in the same line. Only the declaration is converted to the
  // chosen units.
  return code.replace(
    /^(\s*[\d.]+% \{ )?(.*)$/gm,
    (_, time: string | undefined, line: string) => (time ?? '') + convertCssLineUnits(line, units),
  )
}

/** Converts a layer's name to a CSS class: words in lower case, joined by hyphens. */
function toCssClassName(name: string): string {
  // A name without letters or digits becomes "layer". A class can't start with a plain digit, so
  // "2nd Card" becomes "layer-2nd-card".
  const words = name.toLowerCase().match(/[\p{L}\p{M}\p{N}]+/gu) ?? []
  const joined = words.join('-') || 'layer'
  return /^\p{N}/u.test(joined) ? `layer-${joined}` : joined
}

const originOf = ({ anchor }: ResolvedLayer) => `${formatPercent(anchor.x)} ${formatPercent(anchor.y)}`

// ---------------------------------------------------------------- CSS

const ITERATION: Readonly<Record<Playback, string>> = {
  ONCE: '1',
  LOOP: 'infinite',
  PING_PONG: 'infinite alternate',
}
const cssEasing = (easing: Easing) => (easing.type === 'LINEAR' ? 'linear' : formatCssEasing(easing))

export function generateMotionCss({ resolved, texts }: MotionSource): string {
  // The minimum of 1 prevents a division by zero when times are converted to fractions.
  const duration = Math.max(1, resolved.durationUs)
  const taken = new Set<string>()
  const written = new Map<string, string>()
  const blocks: string[] = []
  for (const layer of resolved.layers) {
    // The name is reserved before the layer is checked for content, so a layer without any output
    // still uses up its name.
    const name = reserveUniqueName(toCssClassName(layer.name), taken)
    const { animated, skipped } = groupAnimatedProperties(layer, texts.has(layer.node))
    if (!animated.length && !skipped.length) continue
    // JSON leaves out the functions of a group, so the signature compares the anchor, property
    // names, times, values and easings.
    const signature = JSON.stringify([layer.anchor, animated])
    // A layer that has only skipped tracks never counts as a twin, because its list of skipped
    // tracks has to be written.
    const twin = animated.length ? written.get(signature) : undefined
    if (twin) {
      blocks.push(`/* .${name}: the same motion as .${twin} */`)
      continue
    }
    if (animated.length) written.set(signature, name)
    // "linear" is the default between keyframes that set no timing function. "both" keeps the
    // first and last values before and after the animation.
    const entries = animated.map(
      ({ group }) =>
        `${name}-${group.key} ${formatShortNumber(duration / 1000)}ms linear ${ITERATION[resolved.playback]} both`,
    )
    const rule = [
      `.${name} {`,
      ...(animated.length
        ? [`  animation: ${entries.join(',\n    ')};`, `  transform-origin: ${originOf(layer)};`]
        : []),
      ...(skipped.length ? [`  /* Not in CSS: ${skipped.join(', ')} */`] : []),
      '}',
    ]
    blocks.push(rule.join('\n'), ...animated.map((each) => cssKeyframes(name, each, duration)))
  }
  return blocks.join('\n\n')
}

function reserveUniqueName(preferredName: string, takenNames: Set<string>): string {
  let name = preferredName
  // Repeated names are numbered from 2: "card", "card-2", "card-3".
  for (let n = 2; takenNames.has(name); n++) name = `${preferredName}-${n}`
  takenNames.add(name)
  return name
}

function cssKeyframes(
  name: string,
  { group, timesUs, values, easings }: AnimatedGroup,
  durationUs: number,
): string {
  // An easing is stored with the keyframe at the end of a change, but CSS expects it at the start.
  // Each stop therefore takes the easing of the following keyframe, and the last one has none.
  const stops = timesUs.map((time, i) => ({
    at: time / durationUs,
    values: values[i]!,
    next: easings[i + 1] as Easing | undefined,
  }))
  const [first, last] = [stops[0]!, stops.at(-1)!]
  // Without stops at 0% and 100%, CSS would animate from and to the element's own style. With
  // keyframes at 0.25 s and 0.75 s of 1 s, the stops are 0%, 25%, 75% and 100%, and the outer
  // values are repeated.
  if (first.at > 0) stops.unshift({ at: 0, values: first.values, next: { type: 'HOLD' } })
  if (last.at < 1) stops.push({ at: 1, values: last.values, next: undefined })
  const lines = stops.map(({ at, values, next }) => {
    const timing = next ? ` animation-timing-function: ${cssEasing(next)};` : ''
    return `  ${formatPercent(Math.min(1, at) * 100)} { ${group.property}: ${group.css(values)};${timing} }`
  })
  return [`@keyframes ${name}-${group.key} {`, ...lines, '}'].join('\n')
}

// ---------------------------------------------------------------- React components

const REPEAT: Readonly<Record<Playback, string>> = {
  ONCE: '',
  LOOP: ', repeat: Infinity, repeatType: "loop"',
  PING_PONG: ', repeat: Infinity, repeatType: "reverse"',
}

/**
 * Layers whose tracks are all skipped get no component here, whereas the CSS mentions them in a
 * comment.
 */
export function generateMotionReact({ resolved, texts }: MotionSource): string {
  const blocks = ['import { motion } from "motion/react";']
  for (const layer of resolved.layers) {
    const { animated, skipped } = groupAnimatedProperties(layer, texts.has(layer.node))
    if (!animated.length) continue
    // A group can set several properties, such as x and y for a translation, and each of them gets
    // its own transition.
    const props = animated.flatMap((each) => reactAnimationProps(each, resolved))
    // Line breaks in the layer's name would end the comment.
    const name = layer.name.replace(/\s+/g, ' ')
    const missing = skipped.length ? ` — not animated here: ${skipped.join(', ')}` : ''
    blocks.push(
      [
        `// ${name}${missing}`,
        '<motion.div',
        `  className="${toCssClassName(layer.name)}"`,
        `  style={{ transformOrigin: "${originOf(layer)}" }}`,
        `  animate={{ ${props.map(({ animate }) => animate).join(', ')} }}`,
        `  transition={{\n    ${props.map(({ transition }) => transition).join(',\n    ')}\n  }}`,
        '/>',
      ].join('\n'),
    )
  }
  return blocks.join('\n\n')
}

function reactAnimationProps(animated: AnimatedGroup, { durationUs, playback }: ResolvedMotion) {
  const { group, timesUs, values, easings } = animated
  const duration = Math.max(1, durationUs)
  const [from, to] = [timesUs[0]!, timesUs.at(-1)!]
  // Keyframes that don't cover the whole duration are padded with the first or last value, so that
  // loops keep their full length.
  const [early, late] = [from > 0, to < duration]
  const padded = <T>(list: readonly T[], first: T, last: T): T[] => [
    ...(early ? [first] : []),
    ...list,
    ...(late ? [last] : []),
  ]
  const seconds = (time: number) => formatShortNumber(time / 1_000_000)
  const repeat = REPEAT[playback]
  const spring = isSingleSpring(animated)
  const times = padded(
    timesUs.map((time) => formatShortNumber(time / duration)),
    '0',
    '1',
  )
  // There is one easing fewer than there are times. Two keyframes at 0.25 s and 0.75 s of 1 s give
  // the times 0, 0.25, 0.75 and 1, with three easings.
  const eases = padded(easings.slice(1).map(reactEasingCode), '"linear"', '"linear"')
  // A spring runs from its first keyframe to its second and is delayed until the first. In the
  // same example, it has a duration of 0.5 s and a delay of 0.25 s.
  const transition = spring
    ? `{ type: "spring", bounce: ${springBounceOf(easings[1]!)}, duration: ${seconds(to - from)}, delay: ${seconds(from)}${repeat} }`
    : `{ duration: ${seconds(duration)}, times: [${times.join(', ')}], ease: [${eases.join(', ')}]${repeat} }`
  const shown = values.map((each) => group.propValues(each))
  // `shown` is ordered by time and then by property. Index k picks one property's value at each
  // time.
  return group.props.map((prop, k) => {
    const literals = shown.map((each) => JSON.stringify(each[k]))
    // A spring only has a start and an end value. Keyframes at other times can't be added to it.
    const list = spring ? literals : padded(literals, literals[0]!, literals.at(-1)!)
    return { animate: `${prop}: [${list.join(', ')}]`, transition: `${prop}: ${transition}` }
  })
}

function springBounceOf({ type, easingFunctionSpring }: Easing): string {
  // Presets are converted to a bounce. A custom spring has its own, or else 0.25.
  const preset = SPRING_PRESETS[type]
  return formatShortNumber(preset ? springToBounce(preset) : (easingFunctionSpring?.bounce ?? 0.25))
}

/**
 * Tries the simplest form first: a keyword, a step, four Bézier numbers and then a spring
 * function. An easing that fits none of them becomes linear.
 */
export function reactEasingCode(easing: Easing): string {
  if (easing.type === 'LINEAR') return '"linear"'
  if (easing.type === 'HOLD') return '(p) => (p < 1 ? 0 : 1)'
  const bezier = bezierControlPointsOf(easing)
  if (bezier) return `[${bezier.map(formatShortNumber).join(', ')}]`
  const spring = springOf(easing)
  return spring ? springEasingCode(spring) : '"linear"'
}

/**
 * Returns a spring as an easing function. The animation library only supports springs between two values, not among
 * other keyframes.
 */
function springEasingCode(spring: Spring): string {
  const { mass, stiffness, damping } = spring
  // The progress p runs from 0 to 1 during the settling time, so the natural frequency is
  // multiplied by that time.
  const frequency = Math.sqrt(stiffness / mass) * springSettlingTime(spring)
  // For mass 1, stiffness 100 and damping 10, the ratio is 10 / (2 × 10) = 0.5, so the spring
  // overshoots. The lower limit of 0.03 below ensures that the swing always fades.
  const ratio = damping / (2 * Math.sqrt(stiffness * mass))
  // The formulas aren't defined for a damping ratio of exactly 1.
  const zeta = Math.abs(ratio - 1) < 0.001 ? 0.999 : Math.max(0.03, ratio)
  const pull = zeta * frequency
  const swing = frequency * Math.sqrt(Math.abs(1 - zeta ** 2))
  // Below a ratio of 1 the spring oscillates. Above it, the hyperbolic functions describe a
  // movement without oscillation.
  const [wave, push] = zeta < 1 ? ['cos', 'sin'] : ['cosh', 'sinh']
  // This is the remaining distance, which is 1 at p = 0. Some of it is left at the end, so the
  // function returns exactly 1 from p = 1.
  const rest = `Math.exp(${formatShortNumber(-pull)} * p) * (Math.${wave}(${formatShortNumber(swing)} * p) + ${formatShortNumber(pull / swing)} * Math.${push}(${formatShortNumber(swing)} * p))`
  return `(p) => (p < 1 ? 1 - ${rest} : 1)`
}
