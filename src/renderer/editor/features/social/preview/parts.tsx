import { type KeyboardEvent, type ReactNode, useState } from 'react'
import { intlLocale } from '../../../../../shared/i18n/index.ts'
import { LibraryImage } from '../../../../brands/Pictures.tsx'
import { Icon, showToast, tooltipProps, useT } from '../../../../design/index.ts'
import { useAssetThumbnail } from '../../../components/thumbnails.ts'
import { useEditor, useUi } from '../../../controller/hooks.ts'
import type { BoardPost } from '../../../social/board.ts'
import { type BrandProfile, postDate } from '../../../social/profile.ts'

/** Shows a post as an image, which is redrawn when the post changes. `size` is the length of its longer side in px. */
export function PostImage({ id, size }: { id: string; size: number }) {
  const ed = useEditor()
  const [canvas, setCanvas] = useState<HTMLCanvasElement | null>(null)
  useAssetThumbnail(ed, canvas, id, Math.round(size * Math.min(2, devicePixelRatio || 1)))
  return (
    <span className="phone-image">
      <canvas key={id} ref={setCanvas} />
    </span>
  )
}

/**
 * The brand's profile picture in a circle. A square image fills the circle, while a long logo is made small enough to
 * fit inside.
 */
export function BrandAvatar({ who: { brand, avatar, initial, name } }: { who: BrandProfile }) {
  const { width = 1, height = 1 } = brand?.logos.find(({ id }) => id === avatar?.imageId) ?? {}
  const isLong = Math.max(width, height) > 1.1 * Math.min(width, height)
  return (
    <span className="phone-avatar" data-long={isLong || undefined}>
      {avatar ? <LibraryImage {...avatar} alt={name} /> : <span>{initial}</span>}
    </span>
  )
}

export function DateBadge({ post, onMedia }: { post: BoardPost; onMedia?: boolean }) {
  const t = useT()
  const { kind, at } = postDate(post.data)
  const date =
    at === null
      ? ''
      : new Date(at).toLocaleString(intlLocale(), {
          day: 'numeric',
          month: 'short',
          year: 'numeric',
          hour: '2-digit',
          minute: '2-digit',
        } as Intl.DateTimeFormatOptions)
  const label =
    kind === 'published'
      ? t('Posted {date}', { date })
      : kind === 'scheduled'
        ? t('Scheduled {date}', { date })
        : t('Not scheduled')
  return (
    <span className="phone-date" data-kind={kind} data-on-media={onMedia || undefined}>
      <Icon name="16.recent" />
      {label}
    </span>
  )
}

interface EditableProps {
  value: string
  placeholder: string
  /** Label of the input field, for screen readers. */
  label: string
  multiline?: boolean
  maxLength?: number
  /** Whether to keep spaces at the start and end of the text. By default, they are removed. */
  raw?: boolean
  className?: string
  /** Why the text can't be edited. Null or unset if it can. */
  refusal?: string | null
  onCommit: (text: string) => void
  children?: ReactNode
}

/** A text that becomes an input field on a double-click. */
export function EditableField(props: EditableProps) {
  const {
    value,
    placeholder,
    label,
    multiline = false,
    maxLength,
    raw,
    className,
    refusal,
    onCommit,
    children,
  } = props
  const t = useT()
  const writes = !useUi((ui) => ui.viewOnly === true)
  const [text, setText] = useState<string | null>(null)
  if (text === null)
    return (
      <div
        className={className}
        data-placeholder={value ? undefined : ''}
        onDoubleClick={() => {
          if (refusal) showToast({ message: refusal })
          else if (writes) setText(value)
        }}
        {...(writes && tooltipProps(refusal ?? t('Double-click to edit')))}
      >
        <span>{value || placeholder}</span>
        {children}
      </div>
    )
  const commit = () => {
    setText(null)
    const [next, old] = raw ? [text, value] : [text.trim(), value.trim()]
    if (next !== old) onCommit(next)
  }
  const field = {
    'aria-label': label,
    className: 'phone-field',
    value: text,
    maxLength,
    autoFocus: true,
    onChange: (event: { target: { value: string } }) => setText(event.target.value),
    onBlur: commit,
    onKeyDown: (event: KeyboardEvent) => {
      event.stopPropagation()
      if (event.key === 'Escape') setText(null)
      else if (event.key === 'Enter' && !event.nativeEvent.isComposing) {
        if (multiline && !event.metaKey && !event.ctrlKey) return
        event.preventDefault()
        commit()
      }
    },
  }
  return multiline ? (
    <textarea {...field} rows={Math.max(2, text.split('\n').length)} />
  ) : (
    <input {...field} />
  )
}
