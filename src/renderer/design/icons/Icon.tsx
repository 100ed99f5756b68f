import { type CSSProperties, memo, useId } from 'react'
import { cx } from '../cx.ts'
import './Icon.css'
import { ICONS, type IconName } from './icons.ts'
import { AGENT_LOGOS } from './logos.tsx'

interface IconProps {
  name: IconName | (string & {})
  /** Side length in px. By default that of the icon's own box, 16 or 24. */
  size?: number
  className?: string
  style?: CSSProperties
  /** Name for screen readers. Without it they skip the icon. */
  label?: string
}

const accessibilityProps = (label?: string) =>
  label ? { role: 'img', 'aria-label': label } : { 'aria-hidden': true as const }

/** Draws an icon by its name. Memoised, because most icons stay the same when a panel renders again. */
export const Icon = memo(function Icon({ name, size, className, style, label }: IconProps) {
  const entry = ICONS.get(name)
  if (!entry) return null
  const [box, mode, ...paths] = entry
  const stroked = typeof mode === 'string'
  const shift = stroked ? (Number(mode.slice(1)) - box) / 2 : 0
  return (
    <svg
      data-ds="Icon"
      className={cx('ds-icon', className)}
      style={style}
      width={size ?? box}
      height={size ?? box}
      viewBox={`${shift} ${shift} ${box} ${box}`}
      fill={stroked ? 'none' : 'currentColor'}
      stroke={stroked ? 'currentColor' : undefined}
      {...accessibilityProps(label)}
    >
      {paths.map((path) => (stroked ? renderStrokedPath(path) : renderFilledPath(path, mode === 1)))}
    </svg>
  )
})

const renderStrokedPath = (path: string) =>
  path.startsWith('f|') ? (
    <path key={path} d={path.slice(2)} fill="currentColor" stroke="none" />
  ) : (
    <path key={path} d={path} />
  )

function renderFilledPath(opacityAndPath: string, evenOdd: boolean) {
  const [, tone, shape = opacityAndPath] = /^([\d.]+)\|(.*)$/s.exec(opacityAndPath) ?? []
  const opacity = Number(tone ?? 0.9) / 0.9
  const rule = evenOdd ? 'evenodd' : undefined
  return (
    <path
      key={opacityAndPath}
      d={shape}
      fillOpacity={opacity < 1 ? opacity : undefined}
      fillRule={rule}
      clipRule={rule}
    />
  )
}

/** Draws the logo of an agent. Renders nothing for an agent without a logo; check with `hasAgentLogo` first. */
export function AgentLogo({
  id,
  size = 16,
  className,
  style,
  label,
}: Omit<IconProps, 'name'> & { id: string }) {
  const prefix = `agent-logo-${useId().replaceAll(':', '')}`
  if (!hasAgentLogo(id)) return null
  return (
    <svg
      data-ds="AgentLogo"
      data-agent-logo={id}
      className={cx('ds-icon', className)}
      style={style}
      width={size}
      height={size}
      viewBox="0 0 24 24"
      {...accessibilityProps(label)}
    >
      {AGENT_LOGOS[id]?.(prefix)}
    </svg>
  )
}

export const hasAgentLogo = (id: string): boolean => Object.hasOwn(AGENT_LOGOS, id)
