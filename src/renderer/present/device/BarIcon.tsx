/*
 * Turns the sign of a bar item into markup. Signs found in one of the two glyph tables become an
 * SVG, a few others have their own case, and the rest fall back to a plain disc. `small` affects
 * browser glyphs and discs only.
 */
import {
  BROWSER_ICONS,
  STATUS_ICONS,
  type StatusIcon,
} from '../../../shared/prototype/device-ui/bar-icons.ts'
import type { BarSign as Sign } from '../../../shared/prototype/device-ui/bars.ts'

/**
 * `Object.hasOwn` ignores inherited names, and the type predicate lets the narrowed sign index the
 * table without a cast.
 */
const isBarGlyph = (sign: Sign): sign is keyof typeof BROWSER_ICONS => Object.hasOwn(BROWSER_ICONS, sign)
const isStatusGlyph = (sign: Sign): sign is keyof typeof STATUS_ICONS => Object.hasOwn(STATUS_ICONS, sign)

/**
 * An icon in the bars of the simulated device or its browser. `small` is for icons inside the browser's address field.
 */
export function BarIcon({ sign: icon, small = false }: { sign: Sign; small?: boolean }) {
  if (isBarGlyph(icon))
    return (
      <svg
        className="device-glyph"
        viewBox="0 0 24 24"
        data-small={small ? '' : undefined}
        // the Forward button is grey, because there is no page to go forward to
        data-dimmed={icon === 'FORWARD' ? '' : undefined}
      >
        <path d={BROWSER_ICONS[icon]} />
      </svg>
    )
  if (isStatusGlyph(icon)) return <StatusBarIcon glyph={STATUS_ICONS[icon]} />
  switch (icon) {
    case 'WINDOW_BUTTONS':
      return (
        <span className="device-window-buttons">
          <i />
          <i />
          <i />
        </span>
      )
    case 'TAB_COUNT':
      return <span className="device-tab-count">1</span>
    case 'CONTROL_CENTER':
      return <StatusBarIcon glyph={SWITCHES} />
    default:
      return <i className="device-disc" data-small={small ? '' : undefined} />
  }
}

/**
 * Has the form of a status glyph, so `StatusBarIcon` can draw it. The two tracks are 6 units high
 * and start at 0 and 8, which fills the box's height of 14 with a gap of 2.
 */
const SWITCHES: StatusIcon = {
  box: [16, 14],
  shapes: [
    ['M3 0h10a3 3 0 0 1 0 6H3a3 3 0 0 1 0-6zM3 1.2a1.8 1.8 0 1 0 0 3.6h10a1.8 1.8 0 1 0 0-3.6z', 1],
    ['M12.9 1.9a1.1 1.1 0 1 1 0 2.2 1.1 1.1 0 1 1 0-2.2z', 1],
    ['M3 8h10a3 3 0 0 1 0 6H3a3 3 0 0 1 0-6zM3.1 9.9a1.1 1.1 0 1 0 0 2.2 1.1 1.1 0 1 0 0-2.2z', 1],
  ],
}

/**
 * The box sets both the size and the `viewBox`, so one path unit is one device pixel unless the
 * styles resize it. Paths serve as keys and must differ within a glyph.
 */
function StatusBarIcon({ glyph: { box, shapes } }: { glyph: StatusIcon }) {
  const [width, height] = box
  return (
    <svg className="device-status-glyph" width={width} height={height} viewBox={`0 0 ${width} ${height}`}>
      {shapes.map(([path, opacity]) => (
        <path key={path} d={path} opacity={opacity} />
      ))}
    </svg>
  )
}
