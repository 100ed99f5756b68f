/** Small components that only show something: avatars, dividers, badges, keys, placeholders and empty states. */
import type { ComponentProps, CSSProperties, ReactNode } from 'react'
import type { radius as radii } from '../../../shared/design/tokens.ts'
import { cx } from '../cx.ts'
import { Icon } from '../icons/Icon.tsx'
import type { IconName } from '../icons/icons.ts'
import { Button } from './Button.tsx'
import './Small.css'

/** Returns the initials of a name: the first letters of its first and last word. */
export function initialsOf(name: string, count = 2): string {
  const words = name.trim().split(/\s+/).filter(Boolean)
  const letters = words.length > 1 && count > 1 ? [words[0], words.at(-1)] : [words[0]]
  return letters
    .map((word) => Array.from(word ?? '')[0] ?? '')
    .join('')
    .toLocaleUpperCase()
}

interface AvatarProps {
  name: string
  src?: string | null
  size?: number
  /** Background colour behind the initials. Set it where each user has their own colour. */
  color?: string
}

export function Avatar({ name, src, size = 24, color }: AvatarProps) {
  return (
    <span
      data-ds="Avatar"
      role="img"
      aria-label={name}
      className="ds-avatar"
      style={{
        width: size,
        height: size,
        fontSize: Math.max(8, Math.round(size * 0.42)),
        ...(color && !src && { background: color }),
      }}
    >
      {src ? <img src={src} alt="" draggable={false} /> : initialsOf(name, size <= 16 ? 1 : 2)}
    </span>
  )
}

interface EmptyStateProps {
  icon?: IconName
  title: string
  body?: string
  action?: { label: string; onClick: () => void }
  size?: 'panel' | 'page'
  /** More content below the text, where a single button isn't enough. */
  children?: ReactNode
}

export function EmptyState({ icon, title, body, action, size = 'panel', children }: EmptyStateProps) {
  return (
    <div data-ds="EmptyState" data-size={size} className="ds-empty">
      {icon && <Icon name={icon} size={size === 'page' ? 48 : undefined} />}
      <strong>{title}</strong>
      {body && <p>{body}</p>}
      {action && <Button onClick={action.onClick}>{action.label}</Button>}
      {children}
    </div>
  )
}

interface DividerProps {
  orientation?: 'horizontal' | 'vertical'
  /** Space in pixels at both ends of the line. */
  inset?: number
  className?: string
}

export function Divider({ orientation = 'horizontal', inset = 0, className }: DividerProps) {
  return (
    <hr
      data-ds="Divider"
      aria-orientation={orientation}
      className={cx('ds-divider', className)}
      style={orientation === 'horizontal' ? { marginInline: inset } : { marginBlock: inset }}
    />
  )
}

interface KeyCapProps extends ComponentProps<'kbd'> {
  icon?: IconName
  lit?: boolean
  recording?: boolean
  size?: 'default' | 'small'
}

/** A single key, drawn as on a keyboard. */
export function KeyCap({
  icon,
  lit,
  recording,
  size = 'default',
  className,
  children,
  ...rest
}: KeyCapProps) {
  return (
    <kbd
      data-ds="KeyCap"
      data-size={size}
      data-lit={lit ? '' : undefined}
      data-recording={recording ? '' : undefined}
      className={cx('ds-key', className)}
      {...rest}
    >
      {icon && <Icon name={icon} size={16} />}
      {children}
    </kbd>
  )
}

/** A keyboard shortcut within a text. */
export const Kbd = ({ children }: { children: ReactNode }) => (
  <kbd data-ds="Kbd" className="ds-kbd">
    {children}
  </kbd>
)

interface SkeletonProps extends ComponentProps<'span'> {
  width?: number | string
  height?: number | string
  radius?: keyof typeof radii
  style?: CSSProperties
}

/** A grey placeholder for content that is still loading. */
export function Skeleton({
  width,
  height = 16,
  radius = 'medium',
  className,
  style,
  ...rest
}: SkeletonProps) {
  return (
    <span
      data-ds="Skeleton"
      aria-hidden
      className={cx('ds-skeleton', className)}
      style={{ width, height, borderRadius: `var(--ds-radius-${radius})`, ...style }}
      {...rest}
    />
  )
}

interface BadgeProps extends ComponentProps<'span'> {
  tone?: 'default' | 'brand' | 'success' | 'warning' | 'danger' | 'component'
}

export function Badge({ tone = 'default', className, ...rest }: BadgeProps) {
  return <span data-ds="Badge" data-tone={tone} className={cx('ds-badge', className)} {...rest} />
}
